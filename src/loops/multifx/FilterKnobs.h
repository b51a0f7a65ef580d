#pragma once
#include "params/ParamTable.h"
#include "params/StringMappers.h"

// The types of filter that people choose from, as TypeAndMode
inline constexpr TParamEntry kFilterTypes[] = {
    { "LP 12dB Sharp", 3 }, { "LP 12dB Smooth", 0 }, { "LP 12dB Edgy", 1 }, { "LP 12dB Rich", 2 },
    { "LP 12dB Clean", 4 }, { "LP 12dB Gritty", 6 }, { "LP 24dB Edgy", 7 }, { "LP 24dB Rich", 8 }, { "-", -1 },
    { "BP 6dB Sharp", 13 }, { "BP 6dB Smooth", 10 }, { "BP 6dB Edgy", 11 }, { "BP 6dB Rich", 12 },
    { "BP 6dB Clean", 14 }, { "BP 6dB Gritty", 15 }, { "BP 12dB Edgy", 16 }, { "BP 12dB Rich", 17 }, { "-", -1 },
    { "HP 6dB Sharp", 21 }, { "HP 12dB Smooth", 18 }, { "HP 12dB Edgy", 19 }, { "HP 12dB Rich", 20 },
    { "HP 12dB Clean", 22 }, { "HP 12dB Gritty", 24 }, { "HP 24dB Edgy", 25 }, { "HP 24dB Rich", 26 }, { "-", -1 },
    { "Comb Neg", 30 }, { "Comb PM", 29 }, { "Comb Pos", 31 }, { "Notch", 36 }, { "Peaking", 37 }, { "-", -1 },
    { "Bit Crusher", 28 }, { "Dirt", 39 }, { "Downsampler", 40 }, { "Grit", 35 }, { "Ring Mod", 38 }
};
void DisableLines(CCTRLController& types); // the lines between them can't be chosen

// What a filter's knobs do, by its type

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
long FilterTail(long lType, float fResonance, float fFs); // frames that it rings on, wherever its cutoff goes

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
