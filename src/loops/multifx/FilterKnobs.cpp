/*
 * Derives from a filter's type how its knobs are named and shown, and how long it rings on.
 * FilterKnobs is the one source for names, use and range; CFilterKnobDisplay asks it at each
 * conversion, so the text follows the type without being told of a change.
 */
#include "loops/multifx/FilterKnobs.h"
#include "dsp/RingFrames.h"
#include "params/CTRLMenu.h"

inline namespace vxdsp {

// A separator is known by its negative value. The loop's index serves as the menu's position, so
// the menu must hold kFilterTypes in the table's order.
void DisableLines(CCTRLController& types)
{
    for (int i = 0; i < int(std::size(kFilterTypes)); ++i)
        if (kFilterTypes[i].value < 0.0f)
            static_cast<CCTRLMenu&>(types).EnableSelection(i, false, false);
}

TFilterKnobs FilterKnobs(long lType)
{
    static constexpr TFilterKnob kCutoff = { "Cutoff", "Filter Cutoff", "Filt Cut" },
                                 kFrequency = { "Freq", "Filter Frequency", "Filt Freq" },
                                 kAmount = { "Amount", "Filter Amount", "Filt Amt" },
                                 kResonance = { "Resonance", "Filter Resonance", "Filt Res" },
                                 kFeedback = { "F-Back", "Filter Feedback", "Filt F-back" },
                                 kGain = { "Gain", "Filter Gain", "Filt Gain" },
                                 kDrive = { "Drive", "Filter Drive", "Filt Drive" },
                                 kDamping = { "Damp", "Filter Damp", "Filt Damp" },
                                 kBandwidth = { "BW", "Filter Bandwidth", "Filt BW" },
                                 kNoResonance = { "Resonance", "[Filter Resonance]", "[Filt Res]", false },
                                 kNoDrive = { "Drive", "[Filter Drive]", "[Filt Drive]", false },
                                 kNoBandwidth = { "BW", "[Filter Drive]", "[Filt Drive]", false };
    // The flags after the knobs are m_bAmount, then m_bBipolar. Types without a case of their own
    // share the default's cutoff, resonance and drive.
    switch (lType) {
    case eType_LP2_BQ:
    case eType_BP2_BQ_ZestFX:
    case eType_HP2_BQ:
    case eType_BP2_BQ: return { { kCutoff, kResonance, kNoDrive } };
    case eType_Bitcrusher:
    case eType_Mech:
    case eType_Tube: return { { kAmount, kNoResonance, kNoDrive }, true };
    case eType_Comb_PM: return { { kFrequency, kFeedback, kDamping }, false, true };
    case eType_Comb_Neg:
    case eType_Comb_Pos: return { { kFrequency, kFeedback, kDamping } };
    case eType_Formant: return { { kCutoff, kAmount, kNoDrive } };
    case eType_Notch: return { { kCutoff, kGain, kNoBandwidth } };
    case eType_Peaking: return { { kCutoff, kGain, kBandwidth }, false, true };
    case eType_RingMod:
    case eType_Downsample: return { { kFrequency, kNoResonance, kNoDrive } };
    default: return { { kCutoff, kResonance, kDrive } };
    }
}

long FilterTail(long lType, float fResonance, float fFs)
{
    constexpr float kLowestMs = 50.0f; // a comb at 20 Hz
    switch (lType) {
    case eType_Comb_PM: // the filter's own way from the knob to the feedback
        // The middle of the knob is no feedback: 0.5 gives 1 - 0.0001^0 = 0. Both 0.25 and 0.75
        // give 1 - 0.0001^0.5 = 0.99, and the two ends 0.9999.
        return RingFrames(kLowestMs, 1.0f - std::pow(0.0001f, std::abs(2.0f * fResonance - 1.0f)), fFs);
    case eType_Comb_Neg:
    case eType_Comb_Pos: return RingFrames(kLowestMs, fResonance, fFs);
    // Half a second for the rest, 24000 frames at 48 kHz.
    default: return long(0.5f * fFs);
    }
}

// Only the pointer to the type's controller is kept, so that controller must outlive this display.
CFilterKnobDisplay::CFilterKnobDisplay(CCTRLController* pKnob, CCTRLController const* pType, bool bCutoff)
    : m_pType(pType), m_bCutoff(bCutoff), m_Hertz(pKnob), m_Percent(pKnob, 0.0f, 100.0f),
      m_BipolarPercent(pKnob, -100.0f, 100.0f)
{
    m_Hertz.SetMinRepresentationValue(20.0f);
    m_Hertz.SetMaxRepresentationValue(20000.0f);
}

// A first knob that is an amount reads in percent instead of hertz. The bipolar range applies to
// the resonance alone, never to the cutoff.
CCTRLFaderposStringMapper& CFilterKnobDisplay::Chosen()
{
    const TFilterKnobs knobs = FilterKnobs(long(m_pType->GetValue()));
    if (m_bCutoff && !knobs.m_bAmount)
        return m_Hertz;
    return !m_bCutoff && knobs.m_bBipolar ? m_BipolarPercent : m_Percent;
}
}
