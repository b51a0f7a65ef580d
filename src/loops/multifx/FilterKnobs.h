#pragma once
#include "params/StringMappers.h"

// What the knobs of a synthesizer filter do, by its type (TypeAndMode)

struct TFilterKnob
{
    char const* m_pName;                    // of the parameter
    char const *m_pTarget, *m_pShortTarget; // in menus of targets
    bool m_bUsed = true;
};
struct TFilterKnobs
{
    TFilterKnob m_aKnobs[3]; // cutoff, resonance, drive
    bool m_bAmount = false;  // the cutoff is no frequency
    bool m_bBipolar = false; // the resonance has its middle
};
TFilterKnobs FilterKnobs(long lType);

// The texts of a cutoff or of a resonance: each type has its own range
class CFilterKnobDisplay : public CCTRLFaderposStringMapper
{
public:
    CFilterKnobDisplay(CCTRLController* pKnob, CCTRLController const* pType, bool bCutoff);
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        return Chosen().MapStringToFaderPos(pText, lPosition);
    }
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        return Chosen().MapFaderPosToString(pBuffer, uSize, lPosition);
    }

private:
    CCTRLFaderposStringMapper& Chosen();

    CCTRLController const* m_pType;
    bool m_bCutoff;
    CCTRLMapperLogRangeDisplay m_Hertz;
    CCTRLMapperRangeDisplay m_Percent, m_BipolarPercent;
};
