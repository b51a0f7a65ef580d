/*
 * Writes and reads the part of a preset that holds its modulators: the counts first, then a
 * section for each modulator, kind by kind. saveModulators and loadModulators have to keep the
 * same order, including the surplus sequencer that SaveSurplusSequencer writes and loadFakeSeq
 * skips. The sections themselves go through the functions for single modulators. The functions for
 * automation and MIDI maps read values only to move on in the text.
 */
#include "quasar/preset/text/ModulatorSections.h"
#include <algorithm>

// The section of a preset's modulators: how many there are of each kind, then all of them
namespace QuasarSharedLib2 {

// Old programs expect one more sequencer than there are
static void SaveSurplusSequencer(QuasarSaveManager& saver)
{
    SequencerSettings seq{};
    seq.NStep = 16;
    seq.Dur = 21;
    seq.Sustn.m_fValue = 0.5f;
    seq.clearSteps();
    // Written without modulation, which suits loadFakeSeq: it reads one line for each parameter.
    SectionLines text(saver, false);
    modulatorSection(text, seq);
}

void QuasarPreset::saveModulators(QuasarSaveManager& saver)
{
    const bool bFollowers = saver.hasFlag(kSaveFlagNewEnvFollowers);
    saver.pushSection(kSectionModulators);
    saver.saveIntParamValue(kLfoNum, LfoNum);
    saver.saveIntParamValue(kAhdNum, AhdNum);
    saver.saveIntParamValue(kMsgNum, MsgNum);
    saver.saveIntParamValue(kSeqNum, SeqNum);
    if (bFollowers)
        saver.saveIntParamValue(kEfNum, EfNum);
    saver.saveIntParamValue(kMmpNum, MmpNum);
    for (int i = 0; i < LfoNum; ++i)
        saveLfo(saver, i, true, false);
    for (int i = 0; i < AhdNum; ++i)
        saveAhdsr(saver, i, true);
    for (int i = 0; i < MsgNum; ++i)
        saveMseg(saver, i, false);
    for (int i = 0; i < SeqNum; ++i)
        saveSeq(saver, i, true, false);
    // SeqNum doesn't count this one, so it must stand between the real sequencers and the
    // followers, where loadModulators expects it.
    SaveSurplusSequencer(saver);
    for (int i = 0; bFollowers && i < EfNum; ++i)
        saveEnvFollower(saver, i, true);
    for (int i = 0; i < MmpNum; ++i)
        saveModMap(saver, i);
}

bool QuasarPreset::loadModulators(QuasarLoadManager& loader, float* pLfoPeaks, int& iOldPatterns)
{
    const int iVersion = loader.getVersion();
    const bool bFollowers = loader.getSummary().has(QuasarPresetSummary::kHasEnvFollowers);
    if (!loader.readSection(kSectionModulators))
        return false;
    // There is always one of each, also if the text has none
    const auto readCount = [&](QuasarParamID id, auto& iNumber, int iMost) {
        // Gives two numbers: iNumber, at least 1, for the preset, and the returned one, which may
        // be 0, for the sections to read. A stored 0 sets LfoNum to 1 but reads no LFO; a missing
        // line counts as 0.
        int iCount = 0;
        loader.readIntParamValue(iCount, id);
        iNumber = std::clamp(iCount, 1, iMost);
        return std::clamp(iCount, 0, iMost);
    };
    const int iLfos = readCount(kLfoNum, LfoNum, kQuasarModulators);
    const int iAhdsrs = readCount(kAhdNum, AhdNum, kQuasarModulators);
    const int iMsegs = readCount(kMsgNum, MsgNum, kQuasarModulators);
    const int iSeqs = readCount(kSeqNum, SeqNum, kQuasarModulators);
    const int iFollowers = bFollowers ? readCount(kEfNum, EfNum, kQuasarModulators) : 0;
    const int iMaps = readCount(kMmpNum, MmpNum, kQuasarModMaps);
    int iIgnored;
    // Only the returned number matters here. Versions 13 to 91 have the patterns in this section,
    // see below; for 92 to 104 just their count is read and passed to the caller.
    iOldPatterns = iVersion >= 13 && iVersion <= 104 ? readCount(kArpNum, iIgnored, kQuasarArpPatterns) : 0;

    const auto all = [](int iCount, auto&& load) {
        for (int i = 0; i < iCount; ++i)
            if (!load(i))
                return false;
        return true;
    };
    const bool bSyncedTimes = loader.getSummary().has(QuasarPresetSummary::kSyncedLfoAttackAndDelay);
    // The order is that of saveModulators, and the first failure ends it. Modulators loaded before
    // that have already taken their places, as have the counts.
    if (!all(iLfos, [&](int i) { return loadLfo(loader, i, pLfoPeaks[i], bSyncedTimes, 0); }) ||
        !all(iAhdsrs, [&](int i) { return loadAhdsr(loader, i); }) ||
        !all(iMsegs, [&](int i) { return loadMseg(loader, i); }) ||
        !all(iSeqs, [&](int i) { return loadSeq(loader, i); }))
        return false;
    if (iVersion >= 13 && iVersion <= 91) {
        m_iLegacyArps = iOldPatterns;
        if (!all(iOldPatterns, [&](int i) { return loadLegacyArp(loader, i, ArpSourc); }))
            return false;
    }
    // The surplus sequencer may be missing: loadFakeSeq returns true either way.
    if (!loadFakeSeq(loader, false) || !all(iFollowers, [&](int i) { return loadEnvFollower(loader, i); }) ||
        !all(iMaps, [&](int i) { return loadModMap(loader, i); }))
        return false;
    MxyCurX = 0;
    // 1 if there is a second MSEG, otherwise 0, and so below MsgNum in both cases.
    MxyCurY = MsgNum > 1;
    return true;
}

// --- Sections that are skipped

bool QuasarPreset::loadFakeSeq(QuasarLoadManager& loader, bool)
{
    if (!loader.readSection(kSectionSeq))
        return true;
    float f;
    for (QuasarParamID id : { kSeqTrig, kSeqQuant, kSeqDur, kSeqShuff, kSeqAttck, kSeqSustn, kSeqRelse, kSeqNStep })
        loader.readFloatParamValue(f, id);
    // Values, ties, lengths and swings have a line each, as in readStepSeqData.
    for (int i = 0; i < 4; ++i)
        loader.getText().getNextLine();
    return true;
}

bool QuasarPreset::loadAutomationMaps(QuasarLoadManager& loader)
{
    int iIgnored;
    if (!loader.readSection(kSectionAutomationMap))
        return false;
    // Lines come in pairs, from Automation1 and Index1 to Automation417 and Index417. A single
    // missing one fails the section.
    for (int n = 1; n <= 417; ++n)
        if (const std::string s = std::to_string(n);
            !loader.readIntValue(iIgnored, "Automation" + s) || !loader.readIntValue(iIgnored, "Index" + s))
            return false;
    return true;
}

bool QuasarPreset::loadMIDIMaps(QuasarLoadManager& loader)
{
    int iIgnored;
    if (!loader.readSection(kSectionMidiMap))
        return false;
    // Counts from 0, unlike the automation: MIDI0 to MIDI127.
    for (int n = 0; n < 128; ++n)
        if (!loader.readIntValue(iIgnored, "MIDI" + std::to_string(n)))
            return false;
    return true;
}
}
