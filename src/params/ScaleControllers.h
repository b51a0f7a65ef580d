#pragma once
#include "framework/Interpolator.h"
#include "params/CTRLController.h"

inline namespace vxdsp {

// The numeric parameters: each kind is a scale between fader positions and values. Until the owner sets a preset, it is
// the first value of the scale, but 0 for Poly2, Volume and Table.

// Straight, rising or falling
class CCTRLLinear : public CCTRLController
{
public:
    CCTRLLinear(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, long lMaxPosition,
                CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_fMin, m_fMax, m_fStep;
    bool m_bInteger; // ends and step are whole numbers
};

// Two straight segments that meet at the break position
class CCTRL2Linear : public CCTRLController
{
public:
    CCTRL2Linear(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fBreak, float fMax,
                 long lBreakPosition, long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat,
                 long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_fMin, m_fMax, m_fBreak;
    long m_lBreakPosition;
    float m_fLowerStep, m_fUpperStep;
};

class CCTRLLog : public CCTRLController
{
public:
    CCTRLLog(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, long lMaxPosition,
             CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_fMin, m_fMax, m_fK;
};

// Position to the power of an exponent, mixed with a linear share
class CCTRLPoly : public CCTRLController
{
public:
    CCTRLPoly(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, long lExponent,
              long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits,
              float fLinearShare);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

protected:
    float m_fMin, m_fMax;
    long m_lExponent;
    float m_fLinearShare;
};

// A power curve to both sides of 0. A reversed half has its largest values beside the centre.
class CCTRLPoly2 : public CCTRLController
{
public:
    CCTRLPoly2(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, float fExponent,
               long lMaxPosition, bool bReversePositive, bool bReverseNegative, CCTRLDelegate* pDelegate,
               bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_fMin, m_fMax, m_fExponent;
    long m_lCentre;
    bool m_bReversePositive, m_bReverseNegative;
};

// Even steps of the square root
class CCTRLSquare : public CCTRLController
{
public:
    CCTRLSquare(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, long lMaxPosition,
                CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_fMin, m_fRootMin, m_fMax, m_fK;
};

// Decibels: mute, then segments with steps of 2, 1, 0.5, 0.2 and 0.1 dB that start at s1 to s5 and end at s6
class CCTRLVolume : public CCTRLController
{
public:
    CCTRLVolume(char const* pName, char const* pShortName, float s0, float s1, float s2, float s3, float s4, float s5,
                float s6, CCTRLDelegate* pDelegate, char const* pFormat);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    float m_aStarts[7];
    long m_aPositions[6]; // where segments 1 to 5 begin
};

// A curve through points
class CCTRLInterpol : public CCTRLController
{
public:
    CCTRLInterpol(char const* pName, char const* pShortName, char const* pUnit, int iPoints, float* pPositions,
                  float* pValues, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;

private:
    CInterpolator m_Forward, m_Inverse;
};

// A hidden constant
class CCTRLFix : public CCTRLController
{
public:
    CCTRLFix(float fValue, CCTRLDelegate* pDelegate);
    void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                          bool bFlag) override;
    bool MapFaderPosToValue(long, float& fValue) const override
    {
        fValue = m_fValue;
        return true;
    }
    bool MapValueToFaderPos(float, long& lPosition) const override
    {
        lPosition = 0;
        return true;
    }
    bool SetFlag(int) override { return false; }
    bool ClrFlag(int) override { return false; }

private:
    float m_fValue;
};

// Preferred numbers
class CCTRLRenard : public CCTRLController
{
public:
    enum type : int { R5, R10, R20, R40, Ra10, Ra20, Ra40, Raa5, Raa10, Raa20 };
    CCTRLRenard(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, type eType,
                int iStep, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits);
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    static std::vector<float> Series(float fMin, float fMax, type eType, int iStep);

private:
    std::vector<float> m_vValues;
    float m_fTolerance;
};

// A table of rising values. A value that is set but not in it shows exactly, at the next higher entry, until the fader
// moves.
class CCTRLTable : public CCTRLController
{
public:
    CCTRLTable(char const* pName, char const* pShortName, char const* pUnit, long lMaxPosition,
               CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, std::vector<float>& vTable,
               float fSampleRate);
    void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                          bool bFlag) override;
    bool SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) override;
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    void CheckForSpecialValue(float fValue, long& lPosition);

    static CCTRLTable* CreateTestOscTable(CCTRLDelegate* pDelegate, float fSampleRate);
    static CCTRLTable* CreateAutoFilterTable(CCTRLDelegate* pDelegate, float fSampleRate);

private:
    std::vector<float> m_vTable;
    TShared<long> m_lOverridePosition{ -1 }; // -1: none
    TShared<float> m_fOverride{ 0.0f };
    TShared<bool> m_bNewValue{ false }; // the fader's position now has another value
    float m_fLimit;                     // typed values stay below Nyquist
};
}
