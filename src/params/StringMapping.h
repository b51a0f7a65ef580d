#pragma once

inline namespace vxdsp {

// Classes that may take over a controller's texts; a controller owns at most one object of each.

// Both directions between fader position and text
class CCTRLFaderposStringMapper
{
public:
    virtual ~CCTRLFaderposStringMapper() = default;
    virtual bool MapStringToFaderPos(char const* pText, long& lPosition) = 0;
    virtual bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) = 0;
    virtual void SetMaxRepresentationValue(float) {}
    virtual void SetMinRepresentationValue(float) {}
};

// The text of a value and the unit that people see behind it. The unit is empty if the text includes it, as in "4.0:1".
class CCTRLValueStringFormatter
{
public:
    virtual ~CCTRLValueStringFormatter() = default;
    virtual bool UnitString(char* pBuffer, unsigned long uSize) = 0;
    virtual char const* UnitString() = 0;
    virtual void MakeValueString(char* pBuffer, unsigned long uSize, float fValue) = 0;
    // What a typed text stands for: the number that it begins with. A formatter that shows prefixes ("1.50 kHz") reads
    // them, too.
    virtual bool ReadValue(char const* pText, float& fValue);
};
}
