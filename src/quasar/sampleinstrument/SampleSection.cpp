/*
 * Writes and reads the instrument's own part of a preset's text. QuickLines and ZoomLines serve
 * both directions, since SectionLines is built from a saver or a loader, so a line added there is
 * saved and loaded alike. Settings of the instance pass through InstanceLines, and loadCustom lets
 * them into quick depending on the load mode. A preset without the section gets its modes from the
 * state of its sources, and controls of old sync rates are converted after that, because the
 * conversion depends on the play mode.
 */
#include "quasar/preset/text/SectionLines.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// The instrument's own section of a preset's text
namespace QuasarSharedLib2 {

// Settings that belong to the instance and not to the sound
struct InstanceLines
{
    bool preview, sampleLock, splitResizable, showMixer, showModMatrix;
    int splitSize;
};

static void QuickLines(SectionLines& text, SampleQuasarSettings& quick, InstanceLines& instance)
{
    text.lines(kQAS1SynthMode, quick.SynthMode);
    text.lines(kQAS1SynthModeAdd, quick.SynthModeAdd);
    text.lines(kQAS1SynthModeSpec, quick.SynthModeSpec);
    text.lines(kQAS1SynthModeGran, quick.SynthModeGran);
    text.line(kQAPlayMode, quick.PlayMode);
    text.line(kQAHorizontalSnap, quick.HorizontalSnap);
    text.line(kQAFilterGlobalMode, quick.FilterGlobalMode);
    text.line(kQAPreview, instance.preview);
    text.line(kQASamplePreviewRootKey, quick.SamplePreviewRootKey);
    text.line(kQASampleLock, instance.sampleLock);
    text.line(kQASplitSize, instance.splitSize);
    text.line(kQASplitResizable, instance.splitResizable);
    text.lines(kQAS1LoopEnd, quick.LoopEnd);
    text.line(kQAShowMixer, instance.showMixer);
    text.line(kQAShowModMatrix, instance.showModMatrix);
    text.lines(kQAS1SpeedSync, quick.SpeedSync);
}

static void ZoomLines(SectionLines& text, SampleQuasarSettings& quick)
{
    text.capability(kCapSampleQuasarDottedTripletSyncRates, true);
    text.line(kQAShowZoom, quick.ShowZoom);
    text.line(kQAZoomSampleStart, quick.ZoomSampleStart);
    text.line(kQAZoomSampleEnd, quick.ZoomSampleEnd);
}

void SampleQuasarPreset::preSaveCustom() // all snapshots hold the same sound here
{
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    const auto fill = [](PerformValueBlock& block) {
        // The first snapshot is the one that counts; its value overwrites the others.
        std::fill(std::begin(block.snapshot), std::end(block.snapshot), block.snapshot[0]);
    };
    std::for_each(std::begin(performValues), std::end(performValues), fill);
    fill(performVolume);
}

void SampleQuasarPreset::saveCustom(QuasarSaveManager& saver)
{
    SectionLines text(saver, true);
    text.section(kSectionQuickQuasar);
    // The order is that of the struct and not of QuickLines: the five switches, then the size.
    InstanceLines instance = { quick.Preview,   quick.SampleLock,    quick.SplitResizable,
                               quick.ShowMixer, quick.ShowModMatrix, quick.SplitSize };
    QuickLines(text, quick, instance);
    ZoomLines(text, quick);
}

int SampleQuasarPreset::loadCustom(QuasarLoadManager& loader)
{
    SectionLines text(loader);
    // Used as they are when the section is missing: a preset file then still gets a resizable
    // split of size 0.
    InstanceLines instance = { true, false, true, false, false, 0 };
    const bool bThere = text.section(kSectionQuickQuasar);
    if (bThere)
        QuickLines(text, quick, instance);
    else
        guessFromSynthesizer();
    ZoomLines(text, quick);
    for (TShared<float>& f : quick.LoopEnd)
        f = std::clamp<float>(f, 0.0f, 1.0f);
    if (!loader.getSummary().has(QuasarPresetSummary::kDottedTripletSyncRates))
        convertOldSyncRates();

    // Without the section there is nothing to restore, so the instance keeps its switches.
    if (loader.getMode() == kLoadModeHostProject && bThere) {
        quick.Preview = instance.preview;
        quick.ShowMixer = instance.showMixer;
        quick.ShowModMatrix = instance.showModMatrix;
        quick.SampleLock = instance.sampleLock;
    }
    if (loader.getMode() >= kLoadModePresetFile) {
        quick.SplitSize = instance.splitSize;
        quick.SplitResizable = instance.splitResizable;
    }
    return kLoadOK;
}

// A sound that was made in the synthesizer. The first source that is on tells the play mode
void SampleQuasarPreset::guessFromSynthesizer()
{
    // The order of the tests decides: a ramp LFO on the position wins over an arpeggiator, and
    // both win over the loop mode. Without a loop between start and end, a stretch of 0 gives
    // kQuickScrub and 0.5 gives kQuickClassic.
    const auto playMode = [this](int s) {
        ControlSignal const& position = sources[s].Pos;
        for (int i = 0; i < 3; ++i)
            if (position.isSlotActive(i) && position.getSlotSelector(i) == kModLfo &&
                lfos[position.getSlotId(i)].shapePath == "Quasar/Libraries/WaveLfo/Basic/Ramp Up.raw")
                return kQuickBow;
        if (getParamInt(kSAArpMod, true) || getParamInt(kS1ArpMod + s, true))
            return kQuickArp;
        return getSourceLoopMode(s) == kLoopStartEnd ? kQuickLoop
               : sources[s].Strtch.m_fValue <= 0.0f  ? kQuickScrub
                                                     : kQuickClassic;
    };
    int iFirst = 0;
    // Going down leaves the lowest source that is on: with B and D on, iFirst becomes 3 and then
    // 1. With none on it stays 0.
    for (int s = kQuasarSources - 1; s >= 0; --s) {
        SourceSettings const& source = sources[s];
        quick.SynthMode[s] = source.AdOn ? kQuickAdditive : source.SpOn ? kQuickSpectral : kQuickGranular;
        if (source.AdOn)
            quick.SynthModeAdd[s] = kQuickHarmonic;
        else if (source.SpOn)
            quick.SynthModeSpec[s] = kQuickSpecFormant;
        if (source.On)
            iFirst = s;
    }
    quick.PlayMode = playMode(iFirst);
}

// Controls of synchronised rates had six steps. They move to the place that the same rate has now
void SampleQuasarPreset::convertOldSyncRates()
{
    calculateLFORateSyncModMap();
    calculateLFODepthSyncModMap();
    calculateArpRateSyncModMap();
    const Envelope before = calculateOldArpRateSyncModMap();
    for (int s = 0; s < kQuasarSources; ++s) {
        // One arpeggiator serves all sources, so its first pad is enough, while the LFOs have a
        // pad each.
        const bool bArp = quick.PlayMode == kQuickArp && s == 0, bBow = quick.PlayMode == kQuickBow && lfos[s].Sync;
        if (!bArp && !bBow)
            continue;
        Envelope const& now = modMapCurves[(bArp ? kMapArpRateSync : kMapLfoRateSync) - 1];
        const float fRate = before.getCurveValueAt(performValues[8 + s].current);
        // Rates are compared exactly; a rate that the new curve lacks leaves the control where it
        // is.
        for (int n = 0; n < now.getNumPoints(); ++n)
            if (now.getValue(n, 0) == fRate) {
                // The small addition puts the control just inside the step: a point at 0.25 gives
                // 0.2501, which can't round down into the step before.
                setFloat(kXyPad1x + s, now.getX(n) + 0.0001f);
                break;
            }
    }
}

} // namespace QuasarSharedLib2
