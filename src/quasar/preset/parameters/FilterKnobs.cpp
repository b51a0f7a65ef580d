/*
 * Recognises parameters that turn a filter's knobs and works out what such a knob is called and
 * how its value reads. filterKnobOf handles the sources' and main filters by identifier,
 * effectFilterKnobOf handles filters inside effects by place. The knob they answer, together with
 * the filter's type, then selects the name, form and unit. filterKnobUnit asks filterKnobForm
 * first, so unit and form follow the same distinctions by type.
 */
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/FilterInfo.h"

namespace QuasarSharedLib2 {

TFilterKnob filterKnobOf(int id)
{
    static constexpr struct
    {
        QuasarParamID m_aFirst[3]; // of filters 1 to 3
        EFilterKnob m_eKnob;
    } kOfSources[] = {
        { { kAF1Cut, kAF2Cut, kAF3Cut }, kCutoffKnob },
        { { kAF1Res, kAF2Res, kAF3Res }, kResonanceKnob },
        { { kAF1Drv, kAF2Drv, kAF3Drv }, kDriveKnob },
    };
    // One knob's identifiers must be consecutive across the sources, so that the distance from the
    // first is the source, counted from 0. kAF2Res + 2 gives the resonance knob, source 2, filter
    // 1.
    for (const auto& family : kOfSources)
        for (int iFilter = 0; iFilter < 3; ++iFilter)
            if (const int i = id - family.m_aFirst[iFilter]; i >= 0 && i < kQuasarSources)
                return { family.m_eKnob, i, iFilter };
    // A main filter's cutoff, resonance and drive must be consecutive and in the order of
    // EFilterKnob, because the distance is cast straight to the knob.
    for (int iFilter = 0; iFilter < 2; ++iFilter)
        if (const int i = id - (iFilter ? kF2Cut : kF1Cut); i >= 0 && i < 3)
            return { EFilterKnob(i), -1, iFilter };
    return {};
}

TFilterKnob effectFilterKnobOf(int iEffectType, int iPlace)
{
    switch (iEffectType) {
    case kEffectDelay:
        // The second filter's place must directly follow the first's: the difference, 0 or 1, is
        // both the filter's number and the step from the first type setting to the second.
        if (iPlace == kFxDelF1Cut || iPlace == kFxDelF2Cut)
            return { kCutoffKnob, -1, iPlace - kFxDelF1Cut, kFxDelF1Typ + iPlace - kFxDelF1Cut };
        if (iPlace == kFxDelF1Res || iPlace == kFxDelF2Res)
            return { kResonanceKnob, -1, iPlace - kFxDelF1Res, kFxDelF1Typ + iPlace - kFxDelF1Res };
        return {};
    case kEffectFilter:
        // The cast needs these places to have the same numbers as the knobs, 0 to 2.
        if (iPlace >= kFxFilCut && iPlace <= kFxFilDrive)
            return { EFilterKnob(iPlace), -1, 0, kFxFilType };
        return {};
    case kEffectConvolution:
        if (iPlace >= kFxCRFlt1Ct && iPlace <= kFxCRFlt2Rs) {
            // Places alternate between cutoff and resonance, filter by filter. Distance 3 is thus
            // knob 1, the resonance, of filter 1, the second one. There is no drive here.
            const int i = iPlace - kFxCRFlt1Ct;
            return { EFilterKnob(i % 2), -1, i / 2, kFxCRFlt1Tp + i / 2 };
        }
        return {};
    default: return {};
    }
}

bool isEffectNonAutoParamAFilter(EffectType eType, int iPlace)
{
    switch (eType) {
    case kEffectDelay: return iPlace == kFxDelF1Typ || iPlace == kFxDelF2Typ;
    case kEffectFilter: return iPlace == kFxFilType;
    case kEffectConvolution: return iPlace == kFxCRFlt1Tp || iPlace == kFxCRFlt2Tp;
    default: return false;
    }
}

char const* filterKnobName(int iType, EFilterKnob eKnob)
{
    // Rows must follow the filter types from kFilterBitcrusher to kFilterDownsample without gaps,
    // since the type indexes them.
    static constexpr char const* kNames[][3] = {
        { "Amount", "Mix", "PreGain" },     // Bitcrusher
        { "Note", "Feedback", "Damp" },     // Comb PM
        { "Note", "Feedback", "Damp" },     // Comb Neg
        { "Note", "Feedback", "Damp" },     // Comb Pos
        { "Thresh", "Ratio", "Gain" },      // Compressor
        { "Note", "Mod", "Feedback" },      // FM
        { "Cutoff", "Amount", "Drive" },    // Formant
        { "Amount", "Mix", "PreGain" },     // Mech
        { "Center Freq", "Amount", "Drive" }, // Notch
        { "Center Freq", "Gain", "BW" },    // Peaking
        { "Freq", "Mix", "Weird" },         // Ring Mod
        { "Amount", "Mix", "PreGain" },     // Tube
        { "Freq", "Mix", "Drive" },         // Downsample
    };
    static constexpr char const* kUsual[] = { "Cutoff", "Res", "Drive" };
    // kNoFilterKnob is -1 and would index before the start of the arrays.
    if (eKnob < kCutoffKnob)
        return "";
    return iType >= kFilterBitcrusher && iType <= kFilterDownsample ? kNames[iType - kFilterBitcrusher][eKnob]
                                                                    : kUsual[eKnob];
}

TValueForm filterKnobForm(int iType, EFilterKnob eKnob, bool bNotes)
{
    switch (eKnob) {
    case kCutoffKnob:
        switch (iType) {
        case kFilterCombPM:
        case kFilterCombNeg:
        case kFilterCombPos:
        case kFilterFM:
        case kFilterRingMod: return { kShowHzOrNote, 0, 0, bNotes };
        case kFilterBitcrusher:
        case kFilterMech:
        case kFilterTube: return { kShowPercent };
        case kFilterCompressor: return { kShowThreshold };
        default: return { kShowHz };
        }
    case kResonanceKnob:
        if (iType == kFilterCompressor)
            return { .m_eKind = kShowRangeLog, .m_fMin = 1.1f, .m_fMax = 10, .m_fBase = 200 };
        return { iType == kFilterCombPM || iType == kFilterPeaking ? kShowBipolar : kShowPercent };
    // Also reached by kNoFilterKnob, which therefore reads as a percentage.
    default:
        if (eKnob == kDriveKnob && iType == kFilterPeaking) // octaves
            return { .m_eKind = kShowRangeLog, .m_fMin = 0.25f, .m_fMax = 4, .m_fBase = 16 };
        return { kShowPercent };
    }
}

char const* filterKnobUnit(int iType, EFilterKnob eKnob, bool bNotes)
{
    switch (filterKnobForm(iType, eKnob, bNotes).m_eKind) {
    // An empty unit differs from null: it suppresses the parameter's own unit, because a note name
    // takes none.
    case kShowHzOrNote: return bNotes ? "" : "Hz";
    case kShowThreshold: return "dB";
    case kShowRangeLog: return "";
    case kShowPercent: return eKnob == kCutoffKnob ? "%" : nullptr;
    default: return nullptr;
    }
}
}
