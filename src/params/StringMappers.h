#pragma once
#include "framework/Interpolator.h"
#include "params/CTRLController.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Shows and reads a controller's values in another range or form

class CCTRLFaderposStringMapperImpl : public CCTRLFaderposStringMapper
{
public:
    explicit CCTRLFaderposStringMapperImpl(CCTRLController* pController) : m_pController(pController) {}

protected:
    CCTRLController* m_pController;
};

// Shows values on another range, linearly
class CCTRLMapperRangeDisplay : public CCTRLFaderposStringMapperImpl
{
public:
    explicit CCTRLMapperRangeDisplay(CCTRLController* pController); // the controller's own range
    CCTRLMapperRangeDisplay(CCTRLController* pController, float fMin, float fMax, char const* pFormat = nullptr);
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    void SetMaxRepresentationValue(float f) override { m_fShownMax = f; }
    void SetMinRepresentationValue(float f) override { m_fShownMin = f; }

protected:
    TShared<float> m_fShownMin, m_fShownMax;
    float m_fFirst = 0.0f, m_fLast = 0.0f; // values at both ends of the fader
    char const* m_pFormat = nullptr;
};

// 0 to 100 %, or -100 to 100 % for a symmetric range
class CCTRLMapperDisplayPercentage : public CCTRLMapperRangeDisplay
{
public:
    explicit CCTRLMapperDisplayPercentage(CCTRLController* pController)
        : CCTRLMapperDisplayPercentage(pController, 0.0f, 100.0f)
    {}
    CCTRLMapperDisplayPercentage(CCTRLController* pController, float fMin, float fMax);
};

// Hertz on a logarithmic scale
class CCTRLMapperLogRangeDisplay : public CCTRLFaderposStringMapperImpl
{
public:
    explicit CCTRLMapperLogRangeDisplay(CCTRLController* pController);
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    void SetMaxRepresentationValue(float f) override { m_fShownMax = f; }
    void SetMinRepresentationValue(float f) override { m_fShownMin = f; }

private:
    TShared<float> m_fShownMin{ 0.1f }, m_fShownMax{ 1.0f };
    float m_fLast = 0.0f;
};

// Three significant digits with a metric prefix: "1.50 k"
class CCTRLMapperFloatDisplay : public CCTRLFaderposStringMapperImpl
{
public:
    using CCTRLFaderposStringMapperImpl::CCTRLFaderposStringMapperImpl;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
};

// Shows values through a curve from controller values to shown values
class CCTRLMapperInterpolator : public CCTRLFaderposStringMapperImpl
{
public:
    CCTRLMapperInterpolator(CCTRLController* pController, float const* pValues, float const* pShown, int iPoints,
                            char const* pFormat);
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    CInterpolator m_Forward, m_Inverse;
    char const* m_pFormat;
};

// Moves a metric prefix into the unit: 1500 is "1.50", unit "kHz"
class CCTRLPrefixNumberFormatter : public CCTRLValueStringFormatter
{
public:
    CCTRLPrefixNumberFormatter(char const* pUnit, float fScale, int iDigits);
    bool UnitString(char* pBuffer, unsigned long uSize) override;
    char const* UnitString() override { return m_aUnit; }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue) override;
    bool ReadValue(char const* pText, float& fValue) override;

private:
    char const* m_pUnit;
    char m_aUnit[16]; // for the value shown last
    float m_fScale;
    int m_iDigits;
};

// Note names: 60 is "C3 (60)", or "C4 (60)" where the host counts that way. Reads that, a name alone, and a number.
class CCTRLNoteNumberFormatter : public CCTRLValueStringFormatter
{
public:
    explicit CCTRLNoteNumberFormatter(bool bSharpSign);
    bool UnitString(char* pBuffer, unsigned long uSize) override;
    char const* UnitString() override { return ""; }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue) override;
    bool ReadValue(char const* pText, float& fValue) override;

private:
    std::string m_aNames[128];
};

// Decibels relative to a reference
class CCTRLDecibelNumberFormatter : public CCTRLValueStringFormatter
{
public:
    explicit CCTRLDecibelNumberFormatter(float fReference) : m_fReference(fReference) {}
    bool UnitString(char* pBuffer, unsigned long uSize) override;
    char const* UnitString() override { return "dB"; }
    void MakeValueString(char* pBuffer, unsigned long uSize, float fValue) override;
    bool ReadValue(char const* pText, float& fValue) override; // the text is in decibels, too
    float Value(float fValue) const;

private:
    float m_fReference;
};
}
