/*
 * Saves presets, sources, zones, modulators, arpeggiator patterns and effects as files, and reads
 * all but whole presets back. SaveFile() and LoadFile() hold what is common: opening, flags,
 * locks, checks and the end of the work; a callback from each method writes or reads the module
 * itself. A path on the clipboard changes the flags in both directions, so copying is saving to
 * such a path. If a callback fails to read, LoadFile() puts the envelope followers back, and
 * loadSource() has already read its old source again from a text in memory. Snapshots go round
 * both templates with a few plain lines of their own.
 */
#include "platform/FileTools.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <atomic>
#include <optional>

// Presets and their parts as files of their own: libraries and clipboards. A file is written when all of it is there,
// and a module is replaced when all of its file could be read.
namespace QuasarSharedLib2 {

using QuasarAudioLib2::FileIO;

static constexpr int kUsualSize = 200 * 1024;

// Whether a file is on the clipboard, which is for this process alone
static bool IsInClipboard(QuasarPreset& preset, std::string const& sPath)
{
    QuasarSystemFeatures const* const pFeatures = preset.getShellInterface()->getSystemFeatures();
    // Without system features no path counts as the clipboard, and files get the ordinary flags.
    return pFeatures && pFeatures->isInClipboard(sPath);
}

// The callback gets the saver and tells whether it could write everything. The result is true when
// the callback, finalise() and close() have all succeeded; after a failure in one of them
// bringBackFiles() is called.
template <class F>
static bool SaveFile(QuasarPreset& preset, std::string const& sPath, QuasarSaveMode eMode, uint32_t uFlags, F&& write)
{
    FileIO file;
    if (!file.openWrite(sPath, kUsualSize))
        return false;
    if (IsInClipboard(preset, sPath))
        uFlags |= kSaveFlagNewEnvFollowers;
    // Optional, because the saver has to be made under the locks below but is still needed when
    // they are released, for bringBackFiles() and showWarnings().
    std::optional<QuasarSaveManager> saver;
    bool bSaved;
    {
        // One state for all of it; the engine plays on
        const std::scoped_lock groups(preset.m_GroupMutex);
        // Taken after m_GroupMutex, as in TextOfSource(). Two threads that took the two in
        // opposite orders could wait for each other forever.
        const std::scoped_lock zones(preset.m_EditMutex);
        saver.emplace(sPath, &preset, eMode, uFlags);
        bSaved = write(*saver);
        // finalise() stands on the left of && so that it also runs when the callback has failed;
        // its third argument tells it so. The right side keeps that failure even if finalise()
        // succeeds.
        bSaved = saver->finalise(file, nullptr, !bSaved) && bSaved;
    }
    // Done without the locks. Data may fail to reach the disk as late as here, so a failed close
    // counts like a failed write.
    bSaved = bSaved && file.close();
    if (!bSaved)
        saver->bringBackFiles();
    // Shown after success and failure alike, and with no lock held while it takes its time.
    saver->showWarnings();
    return bSaved;
}

// eSection: the section that the file has to begin with; kSectionNone: any
template <class F>
static bool LoadFile(QuasarPreset& preset, std::string const& sPath, QuasarLoadMode eMode, QVR_SECTION_ID eSection,
                     F&& read, uint32_t uFlags = 0)
{
    FileIO file;
    if (!file.openRead(sPath))
        return false;
    // The file is declared before the text that is made from its bytes, so it is destroyed after
    // it.
    QuasarSettingsLoader text(file.peek(), size_t(file.getRemaining()));
    if (IsInClipboard(preset, sPath))
        uFlags |= kLoadFlagNewEnvFollowers;
    QuasarLoadManager loader(sPath, &preset, eMode, uFlags);
    QuasarLoadError eError = loader.initialise(text);
    // An error of initialise() stays as it is; the section is compared only if there was none. A
    // file that begins with an LFO, given to loadZone(), ends with kLoadNoPreset, and the callback
    // never runs.
    if (eError == kLoadOK && eSection != kSectionNone && text.getHeader() != eSection)
        eError = kLoadNoPreset;
    if (eError == kLoadOK) {
        // Reading modulation may need new followers
        const int iFollowers = preset.EfNum;
        // All of the array is kept, not just the first EfNum entries: envFollowerForSource() may
        // clear and reuse an idle follower below EfNum, or raise EfNum and take the next one.
        const std::vector<EnvFollowerSettings> vFollowers(std::begin(preset.envFollowers),
                                                          std::end(preset.envFollowers));
        if (!read(loader)) {
            eError = kLoadBadText;
            // The count and the settings go back under one lock, so nobody who holds m_Mutex sees
            // one without the other.
            const std::lock_guard lock(preset.m_Mutex);
            preset.EfNum = iFollowers;
            std::copy(vFollowers.begin(), vFollowers.end(), preset.envFollowers);
        }
        // Also needed after a failed read, as the callback may have changed modulation before it
        // gave up, and the followers have just been put back.
        preset.updatePerformModulationCache();
        preset.prepareSpectra();
    }
    // Called for each outcome once the loader exists, also if the callback never ran.
    loader.finalise(eError);
    return eError == kLoadOK;
}

// --- Whole presets

bool QuasarPreset::save(std::string const& sPath, bool bFactory, bool bKeepAnalysisInPlace, bool bStampAuthor)
{
    // bFactory sets two flags at once, so a factory preset keeps references although
    // kSaveFlagCopySamples is there as well. The other saves in this file leave
    // kSaveFlagConvertSamples out.
    const uint32_t uFlags =
        kSaveFlagConvertSamples | kSaveFlagCopySamples | (bFactory ? kSaveFlagFactory | kSaveFlagKeepReferences : 0u) |
        (bKeepAnalysisInPlace ? kSaveFlagKeepAnalysisInPlace : 0u) | (bStampAuthor ? kSaveFlagStampAuthor : 0u);
    return SaveFile(*this, sPath, kSaveModePresetFile, uFlags,
                    [this](QuasarSaveManager& saver) { return save(saver); });
}

// --- Sources and zones

// Copying leaves sounds where they are. Only analyses that no file has yet come with the clipboard
static uint32_t FlagsForSounds(QuasarPreset& preset, std::string const& sPath)
{
    return IsInClipboard(preset, sPath) ? kSaveFlagKeepReferences | kSaveFlagKeepAnalysisInPlace : kSaveFlagCopySamples;
}

bool QuasarPreset::saveSource(int iSource, std::string const& sPath, bool bModulation)
{
    return SaveFile(*this, sPath, kSaveModeSource, FlagsForSounds(*this, sPath), [&](QuasarSaveManager& saver) {
        // Files are chosen for all zones before the text of the source is written. This runs in
        // the callback, so numZones is read under the locks of SaveFile(). iSource isn't checked
        // and has to be a valid index.
        for (int z = 0; z < numZones[iSource]; ++z)
            chooseZoneFile(saver, iSource, z);
        return saveSource(iSource, saver, bModulation);
    });
}

// Sources are read in place. If that fails, this text brings the old one back.
static std::string TextOfSource(QuasarPreset& preset, int iSource)
{
    // Locks of its own, because LoadFile(), from whose callback this is called, holds neither of
    // them.
    const std::scoped_lock groups(preset.m_GroupMutex);
    const std::scoped_lock zones(preset.m_EditMutex);
    // There is no path, as the text stays in memory. kSaveFlagNewEnvFollowers has its counterpart
    // in the kLoadFlagNewEnvFollowers with which loadSource() reads this text again.
    QuasarSaveManager saver("", &preset, kSaveModeSource,
                            kSaveFlagTextOnly | kSaveFlagKeepReferences | kSaveFlagNewEnvFollowers);
    for (int z = 0; z < preset.numZones[iSource]; ++z)
        chooseZoneFile(saver, iSource, z);
    preset.saveSource(iSource, saver, true);
    return saver.getText();
}

// Works in three steps: keep what the source is now, read the file over it, and on failure undo
// that from what was kept. Returning false from the callback then makes LoadFile() put the
// envelope followers back and report kLoadBadText.
bool QuasarPreset::loadSource(int iSource, std::string const& sPath, bool bSearchDataLocation)
{
    const auto read = [&](QuasarLoadManager& loader) {
        // Text, sounds and m_auSounds have to be taken before endSolo() and the reading, which
        // change what they describe.
        const std::string sBefore = TextOfSource(*this, iSource);
        const std::vector<AudioAssetRef> vSounds = soundsOf(*this, iSource);
        const unsigned uSound = m_auSounds[iSource];
        const int iAlone = endSolo(); // the new sound has its own switch
        // Reading replaces the effects, but joinMorphedEffects() needs the types from before it.
        const EffectTypes effects = getEffectTypes(iSource);
        // A unique_lock, because it is held for the copy, released while reading, which may lock
        // m_Mutex itself as envFollowerForSource() does, and taken again if the values have to go
        // back.
        std::unique_lock lock(m_Mutex);
        const EffectValues given = m_aGivenEffects[iSource];
        lock.unlock();
        // A noise that comes now has today's level, unless it is a copy or another source still has the old one
        const bool bOldNoise = LegSpVol, bCopy = IsInClipboard(*this, sPath);
        bool bStays = false;
        // The source that is replaced counts only for a copy. With LegSpVol set and noise on in
        // source 0 alone, a library file for source 0 clears LegSpVol, while a copy keeps it;
        // noise that is on in source 2 would keep it in both cases.
        for (int s = 0; s < kQuasarSources; ++s)
            bStays |= sources[s].On && sources[s].NsOn && (s != iSource || bCopy);
        LegSpVol = LegSpVol && bStays;
        // A text that broke off is a failure even if the part before the break could be read.
        if (loadSource(loader, iSource, nullptr, false) == kLoadOK && !loader.getText().brokeOff()) {
            // The new source plays no noise, so there was no reason to change the level, and the
            // flag goes back.
            if (!sources[iSource].NsOn)
                LegSpVol = bOldNoise;
            tuneToSemitones(*this);
            bool bMorphed;
            updateMorphingWarpMarkers(bMorphed); // other zones may have more markers
            joinMorphedEffects(iSource, effects);
            return true;
        }
        // The old source is read like a file, over whatever the failed one left behind. The kept
        // sounds, m_auSounds, LegSpVol and given effects follow after it, so that they win over
        // anything that this reading sets.
        QuasarSettingsLoader text(sBefore.data(), sBefore.size());
        QuasarLoadManager old("", this, kLoadModeSource, kLoadFlagNewEnvFollowers);
        if (old.initialise(text) == kLoadOK)
            loadSource(old, iSource, nullptr, false);
        bringBackSounds(*this, iSource, vSounds);
        m_auSounds[iSource] = uSound;
        LegSpVol = bOldNoise;
        lock.lock();
        m_aGivenEffects[iSource] = given;
        lock.unlock();
        old.finalise(kLoadOK);
        // endSolo() gave the index of the source that was alone, counted from kS1Solo, or a
        // negative number if there was none. It is switched on again only when the old source is
        // back.
        if (iAlone >= 0)
            setParamInt(kS1Solo + iAlone, 1, true, kSourceLibrary);
        return false;
    };
    return LoadFile(*this, sPath, kLoadModeSource, kSectionSource, read,
                    bSearchDataLocation ? kLoadFlagDataLocation : 0u);
}

bool QuasarPreset::saveZone(int iSource, int iZone, std::string const& sPath)
{
    return SaveFile(*this, sPath, kSaveModeZone, FlagsForSounds(*this, sPath), [&](QuasarSaveManager& saver) {
        QuasarZone* pZone = findZone(*this, iSource, iZone);
        // If there is no such zone, SaveFile() ends like after any other failed write and reports
        // false.
        if (!pZone)
            return false;
        chooseZoneFile(saver, iSource, iZone);
        const bool bSaved = saveZoneAudio(saver, iSource, iZone);
        // The namespace is needed: inside the class, the members called saveZone hide the free
        // function. The text is written even if the audio failed, but the result is that of the
        // audio.
        QuasarSharedLib2::saveZone(saver, *pZone, iSource, iZone);
        return bSaved;
    });
}

bool QuasarPreset::loadZone(int iSource, int iZone, std::string const& sPath)
{
    return LoadFile(
        *this, sPath, kLoadModeZone, kSectionZone,
        [&](QuasarLoadManager& loader) {
            const bool bLoaded = loadZone(loader, iSource, iZone, false) == kLoadOK;
            bool bMorphed;
            // Runs before the result is returned, so after a failed read too. What comes back in
            // bMorphed isn't needed here.
            updateMorphingWarpMarkers(bMorphed);
            return bLoaded;
        },
        kLoadFlagDataLocation);
}

// --- Modulators

template <class F> static bool SaveModulator(QuasarPreset& preset, std::string const& sPath, F&& write)
{
    // Modulators are saved with kSaveFlagCopySamples on the clipboard as well; only sources and
    // zones ask FlagsForSounds().
    return SaveFile(preset, sPath, kSaveModeModulator, kSaveFlagCopySamples, write);
}

template <class F>
static bool LoadModulator(QuasarPreset& preset, std::string const& sPath, QVR_SECTION_ID eSection, F&& read)
{
    // No flags are given, so the only one that can be set is the one LoadFile() adds for the
    // clipboard.
    return LoadFile(preset, sPath, kLoadModeModulator, eSection, read);
}

bool QuasarPreset::saveLfo(int i, std::string const& sPath, bool bModulation)
{
    return SaveModulator(*this, sPath, [&](QuasarSaveManager& saver) { return saveLfo(saver, i, bModulation, false); });
}

bool QuasarPreset::loadLfo(int i, std::string const& sPath, float& fPeak)
{
    // Set first, so the caller gets 0 also when the file can't be opened or begins with another
    // section and loadLfo() is never reached.
    fPeak = 0;
    return LoadModulator(*this, sPath, kSectionLfo,
                         [&](QuasarLoadManager& loader) { return loadLfo(loader, i, fPeak, true, 0); });
}

bool QuasarPreset::saveAhdsr(int i, std::string const& sPath, bool bModulation)
{
    return SaveModulator(*this, sPath, [&](QuasarSaveManager& saver) { return saveAhdsr(saver, i, bModulation); });
}

bool QuasarPreset::loadAhdsr(int i, std::string const& sPath)
{
    return LoadModulator(*this, sPath, kSectionAhdsr, [&](QuasarLoadManager& loader) { return loadAhdsr(loader, i); });
}

bool QuasarPreset::saveMseg(int i, std::string const& sPath)
{
    return SaveModulator(*this, sPath, [&](QuasarSaveManager& saver) { return saveMseg(saver, i, false); });
}

bool QuasarPreset::loadMseg(int i, std::string const& sPath)
{
    return LoadModulator(*this, sPath, kSectionMseg, [&](QuasarLoadManager& loader) { return loadMseg(loader, i); });
}

bool QuasarPreset::saveSeq(int i, std::string const& sPath, bool bModulation)
{
    return SaveModulator(*this, sPath, [&](QuasarSaveManager& saver) { return saveSeq(saver, i, bModulation, false); });
}

bool QuasarPreset::loadSeq(int i, std::string const& sPath)
{
    return LoadModulator(*this, sPath, kSectionSeq, [&](QuasarLoadManager& loader) { return loadSeq(loader, i); });
}

bool QuasarPreset::saveEnvFollower(int i, std::string const& sPath, bool bModulation)
{
    return SaveModulator(*this, sPath,
                         [&](QuasarSaveManager& saver) { return saveEnvFollower(saver, i, bModulation); });
}

bool QuasarPreset::loadEnvFollower(int i, std::string const& sPath)
{
    return LoadModulator(*this, sPath, kSectionEnvFollow, [&](QuasarLoadManager& loader) {
        if (!loadEnvFollower(loader, i))
            return false;
        // The file may name a modulator that this preset doesn't have; its Src becomes 0 then. All
        // followers are checked, not just this one. After a failure there is no need, since
        // LoadFile() puts the old ones back.
        validateEnvFollowerSources();
        return true;
    });
}

bool QuasarPreset::saveModMap(int i, std::string const& sPath)
{
    return SaveModulator(*this, sPath, [&](QuasarSaveManager& saver) { return saveModMap(saver, i); });
}

bool QuasarPreset::loadModMap(int i, std::string const& sPath)
{
    return LoadModulator(*this, sPath, kSectionModMap,
                         [&](QuasarLoadManager& loader) { return loadModMap(loader, i); });
}

// Patterns of the arpeggiator that is shown
bool QuasarPreset::saveArp(int iPattern, std::string const& sPath)
{
    return SaveFile(*this, sPath, kSaveModeArpeggiator, kSaveFlagCopySamples,
                    [&](QuasarSaveManager& saver) { return saveArp(saver, ArpSourc, iPattern); });
}

bool QuasarPreset::loadArp(int iPattern, std::string const& sPath)
{
    // Mind the order: loadArp() takes the pattern before the source, saveArp() the source before
    // the pattern. Both are numbers, so the compiler wouldn't notice a swap.
    return LoadFile(*this, sPath, kLoadModeArpeggiator, kSectionNone,
                    [&](QuasarLoadManager& loader) { return loadArp(loader, iPattern, ArpSourc); });
}

// --- Effects

bool QuasarPreset::saveEffects(std::string const& sPath, bool bModulation, bool bModulators, int iRack)
{
    return SaveFile(*this, sPath, kSaveModeEffectRack, kSaveFlagCopySamples,
                    [&](QuasarSaveManager& saver) { return saveEffects(saver, bModulation, bModulators, iRack); });
}

bool QuasarPreset::loadEffects(std::string const& sPath, int iRack, float fTempo)
{
    return LoadFile(*this, sPath, kLoadModeEffectRack, kSectionEffects, [&](QuasarLoadManager& loader) {
        // Starts with zeros, and a peak that stays 0 leaves the depths of its LFO alone below.
        float aPeaks[kQuasarModulators] = {};
        QuasarPresetSummary const& summary = loader.getSummary();
        const bool bSyncedTimes = summary.has(QuasarPresetSummary::kSyncedLfoAttackAndDelay);
        // Files with effect slots have a reader of their own. Either reader ends the callback when
        // it fails, before any depth is changed.
        if (summary.has(QuasarPresetSummary::kHasEffectSlots)
                ? !loadEffectsCompatibility(loader, aPeaks, iRack, bSyncedTimes, fTempo)
                : !loadEffects(loader, aPeaks, iRack, true, bSyncedTimes, fTempo))
            return false;
        // Depths were meant for shapes that may not reach the limits
        const std::lock_guard lock(m_Mutex);
        // The factor is the peak that the shape reaches: an LFO with a peak of 0.8 has its depths
        // changed by 0.8. Texts with normalised LFOs skip the loop entirely.
        for (int i = 0; i < LfoNum && !summary.has(QuasarPresetSummary::kNormalisedLfos); ++i)
            if (aPeaks[i] > 0)
                applyFactorToDepthOfModulation(kModLfo, i, aPeaks[i], true);
        return true;
    });
}

bool QuasarPreset::saveEffect(int iRack, int iSlot, std::string const& sPath, bool bModulation)
{
    return SaveFile(*this, sPath, kSaveModeEffect, kSaveFlagCopySamples, [&](QuasarSaveManager& saver) {
        saveEffect(saver, iRack, iSlot, bModulation);
        // The type in the slot decides which curves there are, and the result of the whole save is
        // that of the curves.
        return saveEffectCurves(saver, iRack, iSlot, SltType[iRack][iSlot]);
    });
}

// Old files have the parameters only
static bool IsOldEffect(QuasarSettingsLoader& text, EffectType eType)
{
    std::string_view sKey, sValue;
    if (!text.expectParam(sKey, sValue))
        return false;
    // The first parameter decides, together with the type that the caller expects: a text that
    // begins with RevSize is old for a reverb, but goes to loadEffect() if a delay is expected.
    // Types without a case here always do.
    switch (primaryEffectType(eType)) {
    case kEffectDelay: return sKey == "DelLRate";
    case kEffectReverb: return sKey == "RevSize";
    case kEffectFlanger: return sKey == "ModDelay";
    case kEffectAmbience: return sKey == "AcoQual";
    default: return false;
    }
}

bool QuasarPreset::loadEffect(int iRack, int iSlot, bool bSetType, std::string const& sPath, EffectType eType)
{
    // Any first section is accepted, as old files have none to compare. Mind the order of the
    // arguments: loadLegacyEffect() takes the rack before the slot, loadEffect() the slot before
    // the rack.
    return LoadFile(*this, sPath, kLoadModeEffect, kSectionNone, [&](QuasarLoadManager& loader) {
        return IsOldEffect(loader.getText(), eType) ? loadLegacyEffect(loader, eType, iRack, iSlot)
                                                    : loadEffect(loader, bSetType, iSlot, iRack);
    });
}

// --- Snapshots: a text of their own

static constexpr int kCurrentValues = 8, kPendingValues = 9; // behind the snapshots

// 0 to 7 are snapshots, 8 and 9 the two other values of the block. Callers have to check the
// range, since any other number would index past the snapshots.
static TShared<float>* ValueIn(PerformValueBlock& block, int iSnapshot)
{
    return iSnapshot == kCurrentValues   ? &block.current
           : iSnapshot == kPendingValues ? &block.pending
                                         : &block.snapshot[iSnapshot];
}

bool QuasarPreset::saveSnapshot(int iSnapshot, std::string const& sPath)
{
    if (iSnapshot < 0 || iSnapshot > kPendingValues)
        return false;
    std::string sText;
    const auto add = [&](std::string const& sName, PerformValueBlock& block) {
        sText += "Per" + sName + " = ";
        // Six decimals, with a point in any locale: 0.5 in the first block gives the line "Per0 =
        // 0.500000".
        appendNumber(sText, *ValueIn(block, iSnapshot), 6);
        sText += "\r\n";
    };
    for (int c = 0; c < kPerformSources; ++c)
        add(std::to_string(c), performValues[c]);
    add("Vol", performVolume);
    return ReplaceFileContent(sPath, sText);
}

// Values go by the order of the lines; the names before " = " aren't compared. Everything is
// parsed into local variables first, so a bad file leaves the preset as it was.
bool QuasarPreset::loadSnapshot(int iSnapshot, std::string const& sPath)
{
    std::string sContent;
    if (iSnapshot < 0 || iSnapshot > kPendingValues || !ReadFileContent(sPath, sContent))
        return false;
    std::string_view sText = sContent;
    const auto readValue = [&](float& f) {
        const size_t uEnd = sText.find('\n');
        std::string_view sLine = sText.substr(0, uEnd);
        sText.remove_prefix(uEnd == sText.npos ? sText.size() : uEnd + 1);
        const size_t uValue = sLine.find(" = ");
        // A line counts only with its line end. If a file is cut off inside "0.512", the remaining
        // "0.5" is refused instead of being taken for the value.
        if (uEnd == sLine.npos || uValue == sLine.npos)
            return false;
        sLine.remove_prefix(uValue + 3);
        if (!takeNumber(sLine, f))
            return false;
        // 1.2 becomes 1. Infinite values and NaN don't get here, as takeNumber() refuses them.
        f = std::clamp(f, 0.0f, 1.0f);
        return true;
    };
    float aValues[kPerformSources], fVolume = performVolume.current;
    if (!std::all_of(std::begin(aValues), std::end(aValues), readValue))
        return false;
    // The result doesn't matter: without a readable line for the volume, fVolume keeps the current
    // volume that it began with.
    readValue(fVolume);
    const std::lock_guard lock(m_Mutex);
    // Each value goes to the chosen place and to pending too, whichever snapshot is loaded.
    for (int c = 0; c < kPerformSources; ++c)
        *ValueIn(performValues[c], iSnapshot) = performValues[c].pending = aValues[c];
    *ValueIn(performVolume, iSnapshot) = performVolume.pending = fVolume;
    return true;
}

// --- Clipboards are files

std::string QuasarPreset::clipboardFilename(std::string const& sExtension)
{
    // Without system features there is no folder for it; the empty result tells the caller so, and
    // copySource() gives up on it.
    QuasarSystemFeatures const* pFeatures = getShellInterface()->getSystemFeatures();
    if (!pFeatures)
        return {};
    VXFSUtils::createDirectory(pFeatures->m_userTempFolder, true);
    const std::string sPath = VXPathUtils::addPathComponent(pFeatures->m_userTempFolder,
                                                            VXPathUtils::addFilenameExtension("clipboard", sExtension));
    std::string sResolved;
    // If the path can't be resolved, it is used as it was put together.
    return VXFSUtils::resolvePath(sPath, sResolved, false, true, true, 2) ? sResolved : sPath;
}

// Instances have a folder each: they remember more of the source than the file holds, and analyses come beside it
bool QuasarPreset::copySource(int iSource)
{
    // Shared by all instances in the process and atomic, so two that copy for the first time at
    // once still get different numbers.
    static std::atomic<unsigned> s_uFolders;
    // The folder is made at the first copy, and later copies replace the same file. If there is no
    // path yet, the member stays empty and the next copy tries again.
    if (m_sSourceClipboard.empty()) {
        const std::string sShared = clipboardFilename("src");
        if (sShared.empty())
            return false;
        // The number goes between folder and filename: the first instance that copies gets "1",
        // then "clipboard.src" inside it.
        const std::string sFolder =
            VXPathUtils::addPathComponent(VXPathUtils::deleteLastPathComponent(sShared), std::to_string(++s_uFolders));
        VXFSUtils::createDirectory(sFolder, true);
        m_sSourceClipboard = VXPathUtils::addPathComponent(sFolder, VXPathUtils::lastPathComponent(sShared));
    }
    return saveSource(iSource, m_sSourceClipboard, true);
}
}
