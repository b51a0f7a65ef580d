#pragma once
#include "dsp/synthfilters/MMFilterCache.h"
#include "params/ParamTable.h"
#include "params/StringMappers.h"

inline namespace vxdsp {

// The types of filter that people choose from
inline constexpr TParamEntry kFilterTypes[] = {
    { "LP 12dB Sharp", eType_LP2_K20 }, { "LP 12dB Smooth", eType_LP2_SVF }, { "LP 12dB Edgy", eType_LP2_XP },
    { "LP 12dB Rich", eType_LP2_MG }, { "LP 12dB Clean", eType_LP2_BQ }, { "LP 12dB Gritty", eType_LP2_Bee },
    { "LP 24dB Edgy", eType_LP4_XP }, { "LP 24dB Rich", eType_LP4_MG }, { "-", -1 },
    { "BP 6dB Sharp", eType_BP2_K20 }, { "BP 6dB Smooth", eType_BP2_SVF }, { "BP 6dB Edgy", eType_BP2_XP },
    { "BP 6dB Rich", eType_BP2_MG }, { "BP 6dB Clean", eType_BP2_BQ_ZestFX }, { "BP 6dB Gritty", eType_BP2_Bee },
    { "BP 12dB Edgy", eType_BP4_XP }, { "BP 12dB Rich", eType_BP4_MG }, { "-", -1 },
    { "HP 6dB Sharp", eType_HP2_K20 }, { "HP 12dB Smooth", eType_HP2_SVF }, { "HP 12dB Edgy", eType_HP2_XP },
    { "HP 12dB Rich", eType_HP2_MG }, { "HP 12dB Clean", eType_HP2_BQ }, { "HP 12dB Gritty", eType_HP2_Bee },
    { "HP 24dB Edgy", eType_HP4_XP }, { "HP 24dB Rich", eType_HP4_MG }, { "-", -1 }, { "Comb Neg", eType_Comb_Neg },
    { "Comb PM", eType_Comb_PM }, { "Comb Pos", eType_Comb_Pos }, { "Notch", eType_Notch },
    { "Peaking", eType_Peaking }, { "-", -1 }, { "Bit Crusher", eType_Bitcrusher }, { "Dirt", eType_Tube },
    { "Downsampler", eType_Downsample }, { "Grit", eType_Mech }, { "Ring Mod", eType_RingMod }
};
void DisableLines(CCTRLController& types); // the separators, "-", can't be chosen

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
    bool m_bAmount = false;  // the first knob is an amount, not a frequency
    bool m_bBipolar = false; // the resonance goes from -100 to 100 %
};
TFilterKnobs FilterKnobs(long lType);
long FilterTail(long lType, float fResonance, float fFs); // frames that it rings on, whatever its cutoff

// Shows a cutoff or a resonance as text, in the range of the chosen filter type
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
}
