// Main filters, output and voices, morphing
#include "quasar/ShellInterface.h"
#include "quasar/Morphing.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>
#include <climits>

namespace QuasarSharedLib2 {

// One function for both directions: each line is written or read, depending on what the text was
// made for. False if the section isn't there.
bool filtersSection(SectionLines& text, QuasarPreset& preset)
{
    if (!text.section(kSectionFilters))
        return false;
    // The ids of the second filter are 4 behind those of the first, so kF1Cut + 4 is its cutoff.
    // New parameters have to keep that distance.
    for (int f = 0; f < 2; ++f) {
        FilterSettings& filter = preset.mainFilters[f];
        text.line(kF1On + 4 * f, filter.On);
        text.line(kF1Type + 4 * f, filter.Type);
        // Older texts have no such line, and nothing here sets a value instead.
        if (text.hasSince(109))
            text.line(kF1Ver + 4 * f, filter.Ver);
        if (text.hasSince(133))
            text.line(kF1Fat + 4 * f, filter.Fat);
        text.line(kF1Cut + 4 * f, filter.Cut);
        text.line(kF1Res + 4 * f, filter.Res);
        text.line(kF1Drive + 4 * f, filter.Drive);
        text.line(kF1FxMix + 4 * f, filter.FxMix);
    }
    text.line(kFSerMix, preset.FSerMix);
    if (text.hasSince(75))
        text.lines(kF1EfxRot, preset.FEfxRot);
    return true;
}

// --- Output and voices

// Most of these exist once for all sources and, since version 103, once for each of them
template <class T> static void VoiceLines(SectionLines& text, QuasarParamID idFirst, T (&a)[5], int iSince = 0)
{
    // Texts before 103 fill a[0] only. iSince is for parameters that came later: Priority has 104,
    // so a text of version 103 has no line for it at all.
    for (int i = 0; i < (text.hasSince(103) ? 5 : 1); ++i)
        if (text.hasSince(iSince))
            text.line(idFirst + i, a[i]);
}

// How many voices four small devices may have: all four limits are set, or none. Only some texts have the parameters'
// keys for them.
static void DeviceLines(SectionLines& text, QuasarPreset& preset)
{
    // The order has to match aLimits and the ids from kNmViKra3 on, as one index serves all three.
    static constexpr char const* kKeys[] = { "NmVZoCall3", "NmVZoCall4", "NmVZoSlate1", "NmVZoSlate2" };
    TShared<int>* const aLimits[] = { &preset.NmViKra3, &preset.NmViKra4, &preset.NmViVel1, &preset.NmViVel2 };
    bool bAll = true;
    for (int i = 0; i < 4; ++i) {
        int iLimit = *aLimits[i];
        if (text.saver())
            text.saver()->saveIntValue(kKeys[i], iLimit);
        // Saving ends at the first operand. Loading tries the key of its own first, then the key
        // of the parameter.
        const bool bThere =
            text.saver() || text.loader()->readIntValue(iLimit, kKeys[i]) || text.lineIfThere(kNmViKra3 + i, iLimit);
        *aLimits[i] = iLimit;
        bAll &= bThere && iLimit != -1;
    }
    // With 8 voices, limits of 4, 4, 16 and 2 become 4, 4, 8 and 2. If one is missing or -1, all
    // four become -1. NmVoices isn't limited yet at this point, so max() keeps the upper bound
    // from falling below 1, which std::clamp needs.
    if (text.isLoading())
        for (TShared<int>* p : aLimits)
            *p = bAll ? std::clamp<int>(*p, 1, std::max<int>(preset.NmVoices[0], 1)) : -1;
}

static void LimitVoices(QuasarPreset& preset)
{
    const int iMaxVoices = preset.getShellInterface()->getMaxVoices();
    // All five are limited, also those that an older text has no line for.
    for (TShared<int>& i : preset.NmVoices)
        i = std::clamp<int>(i, 1, iMaxVoices);
}

// Pitch bend ranges are positive upwards and negative downwards; texts may have either sign
static void BendLines(SectionLines& text, QuasarPreset& preset, QuasarParamID idFirst, TShared<int> (&a)[5])
{
    for (int i = 0; i < (text.hasSince(103) ? 5 : 1); ++i) {
        // A range that the text doesn't have gets its default, which then goes through the same
        // steps for sign and limits.
        if (!text.lineIfThere(idFirst + i, a[i]))
            preset.setParamToDefault(idFirst + i);
        if (text.isLoading()) {
            // INT_MIN has no positive counterpart, so std::abs would overflow. Otherwise 2 and -2
            // both become 2 here, and the next line makes that -2 for the downward ranges.
            const int iRange = a[i] == INT_MIN ? 0 : std::abs(a[i].Get());
            a[i] = limitParamInt(preset, *getParameterInfoRecord(idFirst + i), isBendDown(idFirst) ? -iRange : iRange);
        }
    }
}

bool masterSection(SectionLines& text, QuasarPreset& preset)
{
    if (!text.section(kSectionMaster))
        return false;
    if (text.hasSince(103))
        text.line(kPerSrcVc, preset.PerSrcVc);
    VoiceLines(text, kPlayMode, preset.PlayMode);
    VoiceLines(text, kNmVoices, preset.NmVoices);
    // Has to come after NmVoices, whose first entry is the upper bound for these limits.
    DeviceLines(text, preset);
    if (text.isLoading())
        LimitVoices(preset);
    VoiceLines(text, kPriority, preset.Priority, 104);
    VoiceLines(text, kPortMode, preset.PortMode, 4);
    BendLines(text, preset, kPbUp, preset.PbUp);
    BendLines(text, preset, kPbDown, preset.PbDown);
    VoiceLines(text, kPbDownLk, preset.PbDownLk, 150);
    std::string sTuning = "Quasar/Libraries/Tuning/Basic/Default.tun"; // there is no choice any more
    // Saving writes this fixed path; what loading reads ends in the local variable and is dropped.
    text.line(kTunFile, sTuning);
    text.line(kAmp, preset.Amp);
    text.line(kPan, preset.Pan);
    text.line(kTuneCrs, preset.TuneCrs);
    text.line(kTuneFine, preset.TuneFine);
    text.line(kPorto, preset.Porto);
    if (text.hasSince(103))
        text.ofSources(kS1Porta, preset, &SourceSettings::Porta);
    text.line(kVolume, preset.Volume);
    return true;
}

// --- Morphing

bool morphSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad)
{
    if (!text.section(kSectionMorph))
        return false;
    text.line(kMorAll, preset.MorAll);
    if (text.hasSince(101))
        text.ofSources(kS1MorOn, preset, &SourceSettings::MorOn);
    if (text.hasSince(100))
        text.line(kMorLock, preset.MorLock);
    if (text.hasSince(124))
        text.line(kMorLinMd, preset.MorLinMd);
    text.line(kMorAllX, preset.MorAllX);
    text.line(kMorAllY, preset.MorAllY);
    text.line(kMorTimeX, preset.MorTimeX);
    text.line(kMorTimeY, preset.MorTimeY);
    if (text.hasSince(99)) {
        text.line(kMorPtchX, preset.MorPtchX);
        text.line(kMorPtchY, preset.MorPtchY);
    }
    text.line(kMorAddX, preset.MorAddX);
    text.line(kMorAddY, preset.MorAddY);
    text.line(kMorSpecX, preset.MorSpecX);
    text.line(kMorSpecY, preset.MorSpecY);
    // These two have no place in the preset any more. They are read into pLoad, for texts before
    // 164 only.
    if (pLoad && text.hadBefore(164)) {
        text.line(kMorGranX, pLoad->granularX);
        text.line(kMorGranY, pLoad->granularY);
    }
    text.line(kMorFiltX, preset.MorFiltX);
    text.line(kMorFiltY, preset.MorFiltY);
    text.line(kLegLogN, preset.LegLogN);
    text.line(kLegXfad, preset.LegXfad);
    if (text.hasSince(32))
        text.line(kLegMorph, preset.LegMorph);
    if (text.hasSince(99))
        text.line(kLegPchMr, preset.LegPchMr);
    if (text.hasSince(46))
        text.line(kEPXfade, preset.EPXfade);

    // Settings that a text is too old to have are derived here, after MorAll was read. A text of
    // version 50 has LegMorph and EPXfade, but gets LegPchMr from MorAll: off for both crossfade
    // modes, on for the others. One of version 20 gets all three.
    const bool bCrossfade = preset.MorAll == kXFadeLine || preset.MorAll == kXFadePad;
    if (text.hadBefore(32))
        preset.LegMorph = true; // also if a song morphs later
    if (text.hadBefore(46))
        preset.EPXfade = false;
    if (text.hadBefore(99))
        preset.LegPchMr = !bCrossfade;
    return true;
}
}
