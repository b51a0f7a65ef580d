// Versions 1 to 25. Effects are updated when they are read: OldEffects.cpp
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/ElementModes.h"
#include "quasar/Morphing.h"

namespace QuasarSharedLib2 {

// The 28 old rates spread over 32 places; the new 4, 6, 14 and 16 had no counterpart. Old 4
// becomes 5, old 13 becomes 17, and numbers outside the table take its nearest end.
int rateOfVersion17(int iRate)
{
    static constexpr int kNew[] = { 0,  1,  2,  3,  5,  7,  8,  9,  10, 11, 12, 13, 15, 17,
                                    18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31 };
    return kNew[std::clamp(iRate, 0, int(std::size(kNew)) - 1)];
}

// --- Voices, morphing and filter types, to version 6

static void UpdatePlayMode(QuasarPreset& preset)
{
    // Old modes 1 and 2 both end as 2; what still tells them apart is that old 2 is held to one
    // voice.
    switch (preset.PlayMode[0]) {
    case 0: preset.Porto.m_fValue = 0.0f; break;
    case 1: preset.PlayMode[0] = 2; break;
    case 2: preset.NmVoices[0] = 1; break;
    default: break;
    }
    ControlSignalCSD& tune = preset.TuneFine;
    if (tune.m_uNumModulators && tune.getSlotDepth(0) == 0.0f) {
        tune.setSlotDepth(0, 0.5f);
        tune.getSlotSignal(0)->setSlotDepth(0, 0.625f);
    }
}

static void AddMorphingAndArp(QuasarPreset& preset)
{
    // Morphing needs at least two sources that take part; with fewer, its settings are cleared and
    // the pad goes back to crossfading.
    int iMorphed = 0;
    for (SourceSettings const& source : preset.sources)
        iMorphed += source.Morph;
    if (iMorphed < 2) {
        preset.clearMorph();
        preset.MorAll = kXFadePad;
    } else
        preset.MorAll = preset.MorAll == 1 ? kMorphPad : kMorphElementsPad;

    // SeqNum is also the index of the first free sequencer: with 2 in use, number 2 is cleared and
    // the count becomes 3. If all are taken, the clamp makes the last one give way.
    const int iSeq = std::clamp<int>(preset.SeqNum, 0, kQuasarModulators - 1); // a new sequencer for the arpeggiator
    preset.clearArp();
    preset.clearSeq(iSeq);
    if (preset.ArpAmp.modData())
        preset.ArpAmp.setSlotId(0, iSeq);
    preset.SeqNum = iSeq + 1;
    for (QuasarParamID id : { kPerNum, kPerCur, kPerOctav, kPerModWl, kPerTime })
        preset.setParamToDefault(id);
}

static void UpdateFilterTypes(QuasarPreset& preset)
{
    // Sources had fewer types than the main filters
    static constexpr int kOfSources[] = { 0, 1, 0, 0, 0, 0, 0, 0, 2, 3, 2, 2,  2,  2,  2,  2, 4,
                                          5, 4, 4, 4, 4, 4, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14 };
    for (FilterSettings& filter : preset.mainFilters)
        filter.Type = filterTypeOfVersion6(filter.Type);
    for (SourceSettings& source : preset.sources)
        for (FilterSettings& filter : source.F)
            filter.Type = kOfSources[std::clamp<int>(filter.Type, 0, int(std::size(kOfSources)) - 1)];
}

// --- Arpeggiators were driven by sequencers, and synced rates lacked some note lengths

static void TakeStepsOfSequencer(QuasarPreset& preset)
{
    ControlSignalCSD& volume = preset.ArpAmp;
    // Has to be bound before the slot is redirected below, since the slot's ID is what names the
    // sequencer. The caller has checked that the slot's selector is kModSequencer.
    SequencerSettings const& seq = preset.sequencers[volume.getSlotId(0)];
    ArpSettings& arp = preset.arps[preset.arpIndex(0)];
    volume.setSlotSelector(0, kModArpSequencer);
    volume.setSlotId(0, 0);
    arp.Trig[0] = arp.storedTrig[0] = seq.Trig;
    arp.Quant[0] = seq.Quant;
    arp.NStep[0] = seq.NStep;
    // Still the old rate number, only scaled to 0 to 1; UpdateRates turns it back into a number
    // and converts it.
    arp.Rat[0].m_fValue = limit01(float(seq.Dur) / 31.0f);
    copySignal(arp.Shf[0], seq.Shuff);
    copySignal(arp.Sus[0], seq.Sustn);
    for (int j = 0; j < kQuasarSteps; ++j) {
        arp.steps[0][j].Tie = seq.ties[j];
        arp.steps[0][j].Amp = seq.values[j];
    }
}

// A control that sets the rate of an LFO, and nothing else
struct RateControl
{
    int m_iControl, m_iLfo, m_iRate;
    float m_fDepth;
};

// Works out the rate that each such control produces at present, so it must run while the LFO
// rates still have their old scale.
static std::vector<RateControl> FindRateControls(QuasarPreset& preset)
{
    std::vector<RateControl> vControls;
    for (int k = 0; k < kPerformSources; ++k) {
        if (preset.labels[k] != "Lfo Rate")
            continue;
        std::vector<SlotPlace> vPlaces;
        preset.findRoutings(kModPerform, k, vPlaces);
        // A control with several targets is left alone, as moving it would change the others too.
        // The subtraction turns the parameter ID into an LFO index, which the next test bounds.
        const int iLfo = vPlaces.size() == 1 ? vPlaces[0].m_iParamID - kLfo1Rate : -1;
        if (iLfo < 0 || iLfo >= kQuasarModulators)
            continue;
        // A stored depth of 0.5 means none, so 0.75 gives 0.5 and 1.0 gives 1.0.
        const float fDepth = 2.0f * (vPlaces[0].m_pSignal->getSlotDepth(vPlaces[0].m_iSlot) - 0.5f);
        const float fRate = fDepth * preset.performValues[k].current + preset.lfos[iLfo].Rate.m_fValue;
        // UpdateRates divides by this depth, so zero must not get through.
        if (fDepth > 0.0f && vPlaces[0].m_iSlot0 < 0)
            vControls.push_back({ k, iLfo, int(fRate * 27.0f), fDepth });
    }
    return vControls;
}

static void UpdateRates(QuasarPreset& preset)
{
    const std::vector<RateControl> vControls = FindRateControls(preset);
    // Only synced rates are numbers in a list. A value of 0.5 is old number int(13.5) = 13, which
    // becomes 17 and is stored as 17 / 31, about 0.55.
    for (int i = 0; i < preset.LfoNum; ++i)
        if (LfoSettings& lfo = preset.lfos[i]; lfo.Sync)
            lfo.Rate.m_fValue = float(rateOfVersion17(int(lfo.Rate.m_fValue * 27.0f))) / 31.0f;
    for (int i = 0; i < preset.SeqNum; ++i)
        preset.sequencers[i].Dur = rateOfVersion17(preset.sequencers[i].Dur);
    ControlSignalCSD& arpRate = preset.arps[preset.arpIndex(0)].Rat[0];
    // This value was stored as a number divided by 31, so adding 0.5 before truncating finds that
    // number again.
    arpRate.m_fValue = float(rateOfVersion17(int(arpRate.m_fValue * 31.0f + 0.5f))) / 31.0f;
    // These controls go on giving the rates that they gave
    for (RateControl const& control : vControls) {
        PerformValueBlock& block = preset.performValues[control.m_iControl];
        const float fRate = limit01(float(rateOfVersion17(control.m_iRate)) / 30.0f);
        // Solves rate = depth * control + LFO rate for the control, with the LFO rate as converted
        // above. The snapshot is set as well because the step for versions before 20 refills
        // current from the snapshots.
        block.snapshot[0] = block.current =
            limit01((fRate - preset.lfos[control.m_iLfo].Rate.m_fValue) / control.m_fDepth);
    }
}

// --- Steps

static void ResetLengths(QuasarPreset& preset)
{
    for (SequencerSettings& seq : preset.sequencers) {
        std::fill(std::begin(seq.lengths), std::end(seq.lengths), 1.0f);
        std::fill(std::begin(seq.swings), std::end(seq.swings), 0.5f);
    }
    for (ArpSettings& arp : preset.arps)
        for (auto& pattern : arp.steps)
            for (ArpStep& step : pattern) {
                step.Length = 1.0f;
                step.Swing = 0.5f;
            }
}

// Of several tied steps the last one was marked, too; it isn't any more
template <class Tie> static void ShortenTies(int iSteps, Tie&& tie)
{
    // Going upwards, a step sees the next one before that is changed: 1 1 1 0 becomes 1 1 0 0.
    // With no steps the loop doesn't run, so there is no modulo by zero.
    for (int j = 0; j < iSteps; ++j)
        tie(j) = tie(j) && tie((j + 1) % iSteps);
}

static void UpdateTies(QuasarPreset& preset)
{
    for (SequencerSettings& seq : preset.sequencers)
        ShortenTies(seq.NStep, [&](int j) -> bool& { return seq.ties[j]; });
    for (int p = 0; p < kQuasarArpPatterns; ++p)
        for (int a = 0; a < kQuasarArps; ++a) { // if there is only one, this shortens it five times
            ArpSettings& arp = preset.arps[preset.arpIndex(a)];
            ShortenTies(arp.NStep[p], [&](int j) -> bool& { return arp.steps[p][j].Tie; });
        }
}

// --- Filters

static void UpdateFilterKnobs(QuasarPreset& preset, int iVersion)
{
    // The types compared here are the new numbers, so UpdateFilterTypes must have run before. In
    // the sources just the resonance value is set, and its modulation stays.
    if (iVersion < 24) {
        for (FilterSettings& filter : preset.mainFilters)
            if (filter.Type == kOldRingModulator)
                resetSignal(filter.Drive, 1.0f);
        for (SourceSettings& source : preset.sources)
            for (FilterSettings& filter : source.F)
                if (filter.Type == kOldRingModulator)
                    filter.Res.m_fValue = 1.0f;
    }
    for (FilterSettings& filter : preset.mainFilters)
        if (isOctaveTooLow(filter.Type))
            filter.Cut.m_fValue = octaveHigher(filter.Cut.m_fValue);
}

// Changes the loaded preset in place. The steps run from oldest to newest and each handles all
// versions below its limit, so a preset of version 2 passes through every one. A step may count on
// the results of those before it; keep the order when adding one.
void updateFirstVersions(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    const int iVersion = load.version;
    if (iVersion > 25)
        return;
    if (iVersion < 3)
        for (PerformValueBlock& block : preset.performValues)
            block.snapshot[0] = limit01(block.snapshot[0] - 0.5f);
    if (iVersion < 4)
        UpdatePlayMode(preset);
    if (iVersion < 6)
        AddMorphingAndArp(preset);
    if (iVersion < 7)
        UpdateFilterTypes(preset);
    // Modes 0 and 1 trade places for presets with one voice. Before version 4, mode 1 has already
    // become 2 above, so there only mode 0 is affected.
    if (iVersion < 14 && preset.NmVoices[0] == 1 && (preset.PlayMode[0] == 0 || preset.PlayMode[0] == 1))
        preset.PlayMode[0] = 1 - preset.PlayMode[0];
    if (iVersion < 16 && load.oldPatterns == 1 && preset.ArpAmp.getSlotSelector(0) == kModSequencer)
        TakeStepsOfSequencer(preset);
    if (iVersion < 18)
        UpdateRates(preset);
    if (iVersion < 19)
        ResetLengths(preset);
    if (iVersion < 20) {
        for (SourceSettings& source : preset.sources)
            if (source.AdMode == kAdditiveVA)
                resetSignal(source.AdPVar, 1.0f);
        for (int i = 0; i < preset.AhdNum; ++i)
            preset.ahdsrs[i].Attck.m_fValue = std::max<float>(preset.ahdsrs[i].Attck.m_fValue, 0.008f);
        // Edits that earlier steps made to the snapshots alone, such as the shift for versions
        // before 3, reach the playing values here.
        for (PerformValueBlock& block : preset.performValues)
            block.current = block.pending = block.snapshot[preset.PerCur];
        std::fill(std::begin(preset.m_aActiveSnapshot), std::end(preset.m_aActiveSnapshot), preset.PerCur);
        ArpSettings& arp = preset.arps[preset.arpIndex(0)];
        // Needs the step count that TakeStepsOfSequencer may have put into the first pattern, and
        // comes before UpdateTies, which goes through each pattern up to its own count.
        std::fill(std::begin(arp.NStep) + 1, std::end(arp.NStep), arp.NStep[0]);
    }
    if (iVersion < 22)
        UpdateTies(preset);
    UpdateFilterKnobs(preset, iVersion);
}
}
