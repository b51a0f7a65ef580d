/*
 * Describes each kind of modulator once, as an ordered list of lines that SectionLines either
 * reads or writes, and uses these lists to load and save single modulators. Loading follows one
 * path: copy the modulator, read the text into the copy, check that nothing failed or broke off,
 * then take m_Mutex and put the copy in place, so a failed load leaves the preset as it was. A
 * line's place in the code is its place in the text, so lines that only newer texts have need a
 * version check. Arpeggiator patterns use the loader and saver directly and carry extra values in
 * old versions.
 */
#include "quasar/preset/text/ModulatorSections.h"
#include "quasar/ControlScales.h"
#include <algorithm>
#include <cmath>

namespace QuasarSharedLib2 {

// --- The sections. Their order of lines is the format

bool modulatorSection(SectionLines& text, LfoSettings& lfo)
{
    text.section(kSectionLfo);
    text.line(kLfoTrig, lfo.Trig);
    text.line(kLfoBiPol, lfo.BiPol);
    text.path(kLfoShape, lfo.shapePath);
    text.line(kLfoSync, lfo.Sync);
    text.line(kLfoRate, lfo.Rate);
    text.line(kLfoDelay, lfo.Delay);
    text.line(kLfoAttck, lfo.Attck);
    text.line(kLfoPhase, lfo.Phase);
    // Files of single LFOs tell no version: old ones end earlier
    const bool bOldGlide = !text.hasSince(49), bOldRestart = !text.hasSince(57);
    // Set before the lines are tried, so that a text ending here doesn't leave the flags of the
    // LFO that is being replaced. Version 50 starts with LegRG false, which its line may change,
    // and ends with LegRGS true.
    if (text.isLoading()) {
        lfo.LegRG = bOldGlide;
        lfo.LegRGS = bOldRestart;
    }
    if (!bOldGlide && text.expectMore())
        text.line(kLegLfoRG, lfo.LegRG);
    if (!bOldRestart && text.expectMore())
        text.line(kLegLfRGS, lfo.LegRGS);
    return true;
}

bool modulatorSection(SectionLines& text, AhdsrSettings& ahdsr)
{
    text.section(kSectionAhdsr);
    text.line(kAhdTrig, ahdsr.Trig);
    // The copy starts out with the settings of the modulator it will replace, so without a line of
    // its own Sync must be set here.
    if (text.hasSince(122))
        text.line(kAhdSync, ahdsr.Sync);
    else
        ahdsr.Sync = false;
    text.line(kAhdAttck, ahdsr.Attck);
    text.line(kAhdHold, ahdsr.Hold);
    text.line(kAhdDecay, ahdsr.Decay);
    text.line(kAhdSustn, ahdsr.Sustn);
    text.line(kAhdRelse, ahdsr.Relse);
    text.line(kAhdAttcS, ahdsr.AttcS);
    text.line(kAhdDecaS, ahdsr.DecaS);
    text.line(kAhdRelsS, ahdsr.RelsS);
    return true;
}

bool modulatorSection(SectionLines& text, MsegSettings& mseg)
{
    text.section(kSectionMseg);
    text.line(kMsgTrig, mseg.Trig);
    text.line(kMsgSync, mseg.Sync);
    text.line(kMsgSnap, mseg.Snap);
    text.line(kMsgLoop, mseg.Loop);
    text.line(kMsgLoopS, mseg.LoopS);
    text.line(kMsgLoopE, mseg.LoopE);
    if (!text.curve("MsegEnv", mseg.envelope))
        return false;
    // Saving ends here; the limits below are for values that come from a text.
    if (!text.isLoading())
        return true;
    // The loop's ends come before the curve in the text, so they can be checked only now. With 4
    // points, a LoopS of 5 and a LoopE of 2 both become 3. Without points, both become 0.
    const int iLast = std::max(mseg.envelope.getNumPoints() - 1, 0);
    mseg.LoopS = std::clamp<int>(mseg.LoopS, 0, iLast);
    mseg.LoopE = std::clamp<int>(mseg.LoopE, mseg.LoopS, iLast);
    for (int n = 0; n < mseg.envelope.getNumPoints(); ++n)
        for (int k = 0; k < mseg.envelope.getNumValuesPerPoint(); ++k)
            mseg.envelope.setValue(n, std::min(mseg.envelope.getValue(n, k), 1.0f), k);
    // Comes after the last setValue, since what was cached before would not match the limited
    // values.
    mseg.envelope.resetCache();
    return true;
}

bool modulatorSection(SectionLines& text, SequencerSettings& seq)
{
    if (!text.section(kSectionSeq))
        return false;
    if (text.isLoading())
        seq.clearSteps(); // the text only has the steps that are played
    text.line(kSeqTrig, seq.Trig);
    text.line(kSeqQuant, seq.Quant);
    text.line(kSeqDur, seq.Dur);
    text.line(kSeqShuff, seq.Shuff);
    text.line(kSeqAttck, seq.Attck);
    text.line(kSeqSustn, seq.Sustn);
    text.line(kSeqRelse, seq.Relse);
    // NStep has to come before the steps: readStepSeqData takes from it how many values to expect
    // in a line.
    text.line(kSeqNStep, seq.NStep);
    text.steps(seq);
    return true;
}

bool modulatorSection(SectionLines& text, EnvFollowerSettings& follower)
{
    text.section(kSectionEnvFollow);
    text.line(kEfType, follower.Type);
    text.line(kEfSrc, follower.Src);
    text.line(kEfGain, follower.Gain);
    text.line(kEfAttck, follower.Attck);
    text.line(kEfRelse, follower.Relse);
    return true;
}

bool modulatorSection(SectionLines& text, ModMap& map)
{
    if (!text.section(kSectionModMap))
        return false;
    text.line(kMmpSnapX, map.m_Settings.SnapX);
    text.line(kMmpSnapY, map.m_Settings.SnapY);
    if (text.hasSince(81))
        text.line(kMmpMode, map.m_Settings.Mode);
    return text.curve("MmpMap", map.m_Curve);
}

// --- LFOs have a wave, too

// Turns a time control's value (0 to 1) into that of the nearest note length, from the shortest to the longest
static float SyncedTime(float f)
{
    // The place in this table counts, not the size: 2/3 stands before 0.75, and sorting the table
    // would change the results.
    static constexpr float kBeats[] = { 32,       24,    16,     12,      8,        7,         6,         5,
                                        4,        3,     2,      1.5,     1,        2 / 3.0f,  0.75f,     0.5f,
                                        1 / 3.0f, 0.25f, 0.125f, 0.0625f, 0.03125f, 0.015625f, 0.0078125f };
    const float fSeconds = SecondsOfControl(f);
    // At 2 beats a second this is half of the shortest length. Anything below becomes 0, which no
    // entry of the table gives.
    if (fSeconds < 1.0f / 512.0f)
        return 0;
    const auto distance = [=](float fBeats) { return std::abs(fBeats - 2 * fSeconds); }; // at 120 BPM
    // Of two lengths equally near, the earlier entry wins: 1.75 seconds are 3.5 beats, between 4
    // and 3, and become 4.
    const auto p = std::min_element(std::begin(kBeats), std::end(kBeats),
                                    [&](float a, float b) { return distance(a) < distance(b); });
    const auto n = std::size(kBeats);
    // The first of the 23 entries gives 1 and the last gives 1/23. One second is 2 beats, at index
    // 10, so it becomes 13/23.
    return float(n - size_t(p - kBeats)) / float(n);
}

bool readLfo(QuasarPreset& preset, QuasarLoadManager& loader, LoadedLfo& lfo, bool bSyncedTimes)
{
    SectionLines text(loader);
    if (!modulatorSection(text, lfo.m_Settings) || loader.getText().brokeOff())
        return false;
    // Free LFOs keep their times. For synced ones only the base values are converted; the slots
    // that modulate them stay as read.
    if (lfo.m_Settings.Sync && !bSyncedTimes)
        for (ControlSignalCSD* p : { &lfo.m_Settings.Attck, &lfo.m_Settings.Delay })
            p->m_fValue = SyncedTime(p->m_fValue);
    // Looked up here, before loadLfo takes m_Mutex, so the search doesn't hold up others who wait
    // for it.
    lfo.m_Shape = preset.findLfoShape(lfo.m_Settings.shapePath);
    return true;
}

bool QuasarPreset::saveLfo(QuasarSaveManager& saver, int iLfo, bool bModulation, bool)
{
    SectionLines text(saver, bModulation);
    return modulatorSection(text, lfos[iLfo]);
}

bool QuasarPreset::loadLfo(QuasarLoadManager& loader, int iLfo, float& fPeak, bool bSyncedTimes, float)
{
    LoadedLfo lfo{ lfos[iLfo], {} };
    if (!readLfo(*this, loader, lfo, bSyncedTimes))
        return false;
    // Settings and wave change under one lock, so nobody else who holds m_Mutex meets new settings
    // with the old wave. setLfoShape therefore runs with the mutex held.
    const std::lock_guard lock(m_Mutex);
    lfos[iLfo] = lfo.m_Settings;
    fPeak = setLfoShape(iLfo, lfo.m_Shape);
    return true;
}

// --- The other modulators

template <class T> static bool Save(QuasarSaveManager& saver, T& modulator, bool bModulation)
{
    // The modulator can't be const, although it is only being saved, because modulatorSection
    // serves both ways.
    SectionLines text(saver, bModulation);
    return modulatorSection(text, modulator);
}

template <class T> static bool Load(QuasarPreset& preset, QuasarLoadManager& loader, T& modulator)
{
    // Starting from a copy, what the text doesn't mention keeps its present value.
    T read = modulator;
    SectionLines text(loader);
    if (!modulatorSection(text, read) || loader.getText().brokeOff())
        return false;
    const std::lock_guard lock(preset.m_Mutex);
    // After the swap, read holds the old modulator. The lock is declared later and so goes first,
    // which means the old contents are freed when the mutex is already released.
    std::swap(modulator, read);
    return true;
}

bool QuasarPreset::saveAhdsr(QuasarSaveManager& saver, int i, bool bModulation)
{
    return Save(saver, ahdsrs[i], bModulation);
}
bool QuasarPreset::saveMseg(QuasarSaveManager& saver, int i, bool) { return Save(saver, msegs[i], false); }
bool QuasarPreset::saveSeq(QuasarSaveManager& saver, int i, bool bModulation, bool)
{
    return Save(saver, sequencers[i], bModulation);
}
bool QuasarPreset::saveEnvFollower(QuasarSaveManager& saver, int i, bool bModulation)
{
    return Save(saver, envFollowers[i], bModulation);
}
bool QuasarPreset::saveModMap(QuasarSaveManager& saver, int i)
{
    // The preset keeps settings and curve in two arrays, while modulatorSection wants them
    // together. copyOfModMap takes both under one lock, so they belong to each other.
    ModMap map = copyOfModMap(*this, i);
    return Save(saver, map, false);
}

bool QuasarPreset::loadAhdsr(QuasarLoadManager& loader, int i) { return Load(*this, loader, ahdsrs[i]); }
bool QuasarPreset::loadMseg(QuasarLoadManager& loader, int i) { return Load(*this, loader, msegs[i]); }
bool QuasarPreset::loadSeq(QuasarLoadManager& loader, int i) { return Load(*this, loader, sequencers[i]); }
bool QuasarPreset::loadEnvFollower(QuasarLoadManager& loader, int i) { return Load(*this, loader, envFollowers[i]); }

bool QuasarPreset::loadModMap(QuasarLoadManager& loader, int i)
{
    ModMap map = copyOfModMap(*this, i);
    // This only fills the local map; the preset changes further down.
    if (!Load(*this, loader, map))
        return false;
    // copyOfModMap and Load each lock m_Mutex for themselves and have released it by now. Taking
    // it any earlier would lock it twice.
    const std::lock_guard lock(m_Mutex);
    modMaps[i] = map.m_Settings;
    modMapCurves[i] = map.m_Curve;
    return true;
}

// --- Patterns of arpeggiators. They have no section of their own

static bool IsNewStep(ArpStep const& step)
{
    // The same default step that loadArp fills in when ArpDefault is set, so leaving such steps
    // out of the text loses nothing.
    const ArpStep fresh;
    return !step.Tie && step.Length == fresh.Length && step.Swing == fresh.Swing && step.Amp == fresh.Amp &&
           step.Tune == fresh.Tune && step.Pan == fresh.Pan && step.ArpMod1 == fresh.ArpMod1 &&
           step.ArpMod2 == fresh.ArpMod2 && step.StrmRat == fresh.StrmRat;
}

bool QuasarPreset::saveArp(QuasarSaveManager& saver, int iArp, int iPattern)
{
    ArpSettings const& arp = arps[arpIndex(iArp)];
    ArpStep const* pSteps = arp.steps[iPattern];
    // Limited because pSteps + iCount has to stay within the pattern.
    const int iCount = std::clamp<int>(arp.NStep[iPattern], 0, kQuasarSteps);
    // Also true for 0 steps, as all_of holds for an empty range; no step lines follow then.
    const bool bNew = std::all_of(pSteps, pSteps + iCount, IsNewStep);
    saver.saveIntValue("arpNumSteps", iCount);
    saver.saveBoolValue("ArpDefault", bNew);
    if (!bNew)
        saver.saveArpStepData(pSteps, iCount);
    return true;
}

// Up to version 91, each value of a step had its own line
static bool ReadOldSteps(QuasarLoadManager& loader, ArpStep* pSteps, int iCount)
{
    // In the order of the lines. With arpTie before them, a step takes nine lines.
    static constexpr std::pair<char const*, float ArpStep::*> kValues[] = {
        { "arpLength", &ArpStep::Length }, { "arpSwing", &ArpStep::Swing },       { "arpAmp", &ArpStep::Amp },
        { "arpTune", &ArpStep::Tune },     { "arpPan", &ArpStep::Pan },           { "arpMod1", &ArpStep::ArpMod1 },
        { "arpMod2", &ArpStep::ArpMod2 },  { "arpStrumRate", &ArpStep::StrmRat },
    };
    ArpStep surplus;
    for (int i = 0; i < iCount; ++i) {
        // iCount is the number from the text, not the limited one. Steps past kQuasarSteps go to
        // surplus, so that their lines are passed as well.
        ArpStep& step = i < kQuasarSteps ? pSteps[i] : surplus;
        if (!loader.readBoolValue(step.Tie, "arpTie"))
            return false;
        for (const auto& [pKey, pMember] : kValues)
            if (!loader.readFloatValue(step.*pMember, pKey))
                return false;
    }
    return true;
}

namespace {
// Values that each pattern had up to version 104
struct OldPattern
{
    int m_iTrigger = 0;
    bool m_bFree = false;
    ControlSignalCSD m_Rate, m_Swing, m_Length;

    bool Read(QuasarLoadManager& loader, int iPattern)
    {
        if (!loader.readIntValue(m_iTrigger, "arpTrig") || !loader.readBoolValue(m_bFree, "arpDurFree"))
            return false;
        // Versions 92 to 104 have three modulated values more. If one of these is missing, it gets
        // a default and the read goes on, whereas the two lines above are required.
        if (loader.getVersion() < 92)
            return true;
        // The ID moves on with the pattern, while swing and length use the same one for each
        // pattern.
        loader.readControlSignalParam(m_Rate, kArpCur01 + iPattern);
        loader.readControlSignalParam(m_Swing, kArpShuff);
        loader.readControlSignalParam(m_Length, kArpSustn);
        return true;
    }
};
}

bool QuasarPreset::loadArp(QuasarLoadManager& loader, int iPattern, int iArp)
{
    const int iVersion = loader.getVersion();
    OldPattern old;
    // These lines come before the steps, so they are read first and wait in old until the lock is
    // taken.
    if (iVersion <= 104 && !old.Read(loader, iPattern))
        return false;
    ArpSettings& arp = arps[arpIndex(iArp)];
    ArpStep aSteps[kQuasarSteps];
    // Steps past the stored count keep what they have now.
    std::copy(std::begin(arp.steps[iPattern]), std::end(arp.steps[iPattern]), aSteps);
    int iCount;
    bool bNew = false;
    // ArpDefault came with version 92. For older texts bNew stays false, which leads to
    // ReadOldSteps below.
    if (!loader.readIntValue(iCount, "arpNumSteps") || (iVersion >= 92 && !loader.readBoolValue(bNew, "ArpDefault")))
        return false;
    const int iSteps = std::clamp(iCount, 0, kQuasarSteps);
    if (bNew)
        std::fill_n(aSteps, iSteps, ArpStep());
    else if (iVersion >= 92)
        loader.readArpStepData(aSteps, iSteps, false);
    else if (!ReadOldSteps(loader, aSteps, iCount))
        return false;
    if (loader.getText().brokeOff())
        return false;

    // Nothing in the preset has changed up to here, so each return above leaves the pattern as it
    // was.
    const std::lock_guard lock(m_Mutex);
    std::copy(std::begin(aSteps), std::end(aSteps), arp.steps[iPattern]);
    arp.NStep[iPattern] = iSteps;
    if (iVersion > 104)
        return true;
    arps[iArp].Trig[iPattern] = arps[iArp].storedTrig[iPattern] = std::clamp(old.m_iTrigger, 0, 7);
    // Sync, rate, swing and length are taken from pattern 0. For the other patterns they were read
    // only to get past their lines.
    if (iPattern != 0)
        return true;
    arps[iArp].Sync = !old.m_bFree;
    // Older patterns bring no such values, and copying would put empty signals over the present
    // ones.
    if (iVersion >= 92)
        for (auto [pTo, pFrom] : { std::pair{ &arp.Rat[0], &old.m_Rate }, std::pair{ &arp.Shf[0], &old.m_Swing },
                                   std::pair{ &arp.Sus[0], &old.m_Length } }) {
            // Gives the source the target's ID first, so that the target still has its own after
            // the assignment.
            pFrom->m_iParamID = pTo->m_iParamID;
            *pTo = *pFrom;
        }
    return true;
}
}
