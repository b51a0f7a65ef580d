/*
 * Opens and closes the load of a preset or a part of it. The constructor tells the host that a
 * load begins; initialise checks header and version, then locks and empties a whole preset; after
 * the sections are read, finalise completes or undoes the load, unlocks, and tells the host and
 * the user. Before a file replaces a preset, its text and sounds are kept, and a second manager
 * loads them again if the file breaks off. The third lock also marks that the preset was touched.
 */
#include "quasar/preset/text/QuasarLoadManager.h"
#include "platform/Host.h"
#include "platform/Paths.h"
#include "platform/VXDSPPlugIn.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/ZoneAudio.h"
#include <algorithm>
#include <exception>
#include <utility>

namespace QuasarSharedLib2 {

// Both tests rest on the order of QuasarLoadMode, so a new mode must be put on the right side of
// kLoadModePresetFile and kLoadModeHostFile. A preset file is a whole preset, but not from a song.
static bool IsFromSong(QuasarLoadMode eMode) { return eMode >= kLoadModeHostFile; }
static bool IsWholePreset(QuasarLoadMode eMode) { return eMode >= kLoadModePresetFile; }

QuasarLoadManager::QuasarLoadManager(std::string const& sPath, QuasarPreset* pPreset, QuasarLoadMode eMode,
                                     uint32_t uFlags, __KolxDictionary* pDictionary)
    : m_pPreset(pPreset), m_pFeatures(pPreset->getShellInterface()->getSystemFeatures()), m_pDictionary(pDictionary),
      m_sDocumentPath(sPath), m_eMode(eMode), m_uFlags(uFlags)
{
    std::string sRelocated;
    if (m_pFeatures && m_pFeatures->isRelocatedContentPath(sPath, sRelocated))
        m_sDocumentPath = sRelocated;
    if (m_pFeatures && m_pFeatures->m_zpmMode == 2)
        m_uZPMMode = 2;
    if (CHost* pHost = pPreset->getShellInterface()->getHost()) {
        // finalise sends the matching ends under the same two conditions, so the host's begins and
        // ends stay paired.
        if (!hasFlag(kLoadFlagFromHost))
            pHost->PluginLoadBegins();
        if (!IsFromSong(eMode))
            pHost->LoadBegins();
    }
}

QuasarLoadManager::~QuasarLoadManager() = default;

uint32_t QuasarLoadManager::defaultFlagsForMode(QuasarLoadMode eMode)
{
    // Modulators, arpeggiators, effects and racks get no flag; zones, sources and whole presets
    // do.
    return eMode >= kLoadModeModulator && eMode <= kLoadModeEffectRack ? 0u : uint32_t(kLoadFlagDataLocation);
}

QuasarLoadMode QuasarLoadManager::settingsContextAndFlagsToLoadModeAndFlags(int iContext, int64_t iHostFlags,
                                                                            bool bSongLoading, std::string const& sPath,
                                                                            uint32_t& uFlags)
{
    uFlags = kLoadFlagDataLocation | kLoadFlagFromHost;
    if (iHostFlags & VXDSPPlugIn::kLoadAsDefault)
        uFlags |= kLoadFlagInstance;
    if (iHostFlags & VXDSPPlugIn::kLoadUpdate)
        uFlags |= kLoadFlagUpdating;

    if (bSongLoading || iContext == 11)
        return kLoadModeHostProject;
    if (iContext == 5)
        return VXPathUtils::filenameExtension(sPath) == "patch" ? kLoadModeHostPatch : kLoadModeHostFile;
    // In context 0, a host flag other than kLoadWhole turns the project into a preset file, which
    // keeps the old preset as a way back.
    return iContext == 0 && !(iHostFlags & ~VXDSPPlugIn::kLoadWhole) ? kLoadModeHostProject : kLoadModePresetFile;
}

QuasarLoadError QuasarLoadManager::initialise(QuasarSettingsLoader& text)
{
    m_pText = &text;
    QuasarShellInterface& shell = *m_pPreset->getShellInterface();
    const bool bParameters = text.getChunk() == QuasarSettingsLoader::kParameters;
    // Parameter chunks skip the header, the locks and clear(), and the flag makes finalise treat
    // them as less than a whole preset.
    if (bParameters)
        m_uFlags |= kLoadFlagParameters;
    if (text.hasError())
        return kLoadDamagedChunk;

    m_iVersion = kPresetVersion; // parts of presets are read as today's, whatever they say
    if (!bParameters) {
        const QVR_SECTION_ID eHeader = text.getHeader();
        // These checks come before anything is locked or cleared, so a file that is refused leaves
        // the playing preset as it was. Of the parts, only arpeggiators and effects may come
        // without a header.
        if (IsWholePreset(m_eMode)) {
            if ((eHeader != kSectionQuasarPreset && eHeader != kSectionQuickQuasarPreset) || text.getVersion() < 0)
                return kLoadNoPreset;
            if (text.getVersion() > kPresetVersion)
                return kLoadTooNew;
            m_iVersion = text.getVersion();
        } else if (eHeader == kSectionNone && m_eMode != kLoadModeArpeggiator && m_eMode != kLoadModeEffect)
            return kLoadNoPreset;
        m_Summary.load(text);
        // The summary has already gone through the text, so reading starts again behind the
        // header.
        text.rewind();
        text.skipHeaderAndVersion();
        if (IsWholePreset(m_eMode) || m_eMode == kLoadModeSource)
            openFiles();
        if (IsWholePreset(m_eMode)) {
            // This has to precede clear(), because it saves what clear() wipes.
            beginWholePreset();
            shell.setValueBroadcastSuppressed(true);
            // MIDI controllers belong to the player, and clear() would take one for the filter of the empty sound
            const std::vector<int> vControllers(std::begin(m_pPreset->MIDICtrl), std::end(m_pPreset->MIDICtrl));
            try {
                m_pPreset->clear({});
                std::copy(vControllers.begin(), vControllers.end(), m_pPreset->MIDICtrl);
            } catch (std::exception const&) {
                return kLoadNotCleared;
            }
        }
    }

    if (m_eMode == kLoadModeHostProject)
        shell.setSampleSearchBudget(-1); // songs look for all their samples
    shell.enableInteractiveSampleSearch();
    // Missing samples are reported only for presets and patches in the factory folders; finalise
    // turns this off again.
    if (m_pFeatures && m_pFeatures->m_checkFactoryLocationOnLoad && !m_sDocumentPath.empty() &&
        (m_eMode == kLoadModePresetFile || m_eMode == kLoadModeHostPatch)) {
        const ContentType eType = m_eMode == kLoadModePresetFile ? kContentPresets : kContentPatches;
        if (QuasarSystemFeatures::isPathInDir(m_sDocumentPath, m_pFeatures->directoryForFactoryContent(eType)))
            shell.setReportMissingSample(true);
    }
    return kLoadOK;
}

// The engine plays on until the old preset is put away
void QuasarLoadManager::beginWholePreset()
{
    // The mutexes are taken in the order groups, zones, engine, and released in reverse. They are
    // recursive, so the second manager in bringBackOldPreset can lock them again on the same
    // thread.
    m_aLocks[0] = std::unique_lock(m_pPreset->m_GroupMutex);
    m_aLocks[1] = std::unique_lock(m_pPreset->m_EditMutex);
    if (!IsFromSong(m_eMode))
        keepOldPreset();
    m_aLocks[2] = std::unique_lock(m_pPreset->m_Mutex);
    // finalise compares with these two, so the shell is told only of a real change.
    m_Before.m_bLimiter = m_pPreset->OutputLimiterOn;
    m_Before.m_bThreeQuarterSR = m_pPreset->isMobixThreeQuarterSR();
    m_pPreset->m_bLoading = true;
}

void QuasarLoadManager::keepOldPreset()
{
    m_Before.m_sPrsetLoc = m_pPreset->PrsetLoc; // saving changes these
    m_Before.m_sDataLoc = m_pPreset->DataLoc;
    m_Before.m_iPresetId = m_pPreset->PresetId;
    std::copy(std::begin(m_pPreset->m_auSounds), std::end(m_pPreset->m_auSounds), m_Before.m_auSounds);
    // The text comes without audio; the references in m_avSounds keep the sounds alive through
    // clear(). If saving fails, m_sText stays empty and there is no way back.
    QuasarSaveManager saver("", m_pPreset, kSaveModeHostProject, kSaveFlagTextOnly | kSaveFlagKeepReferences);
    if (m_pPreset->save(saver))
        m_Before.m_sText = saver.getText();
    for (int s = 0; s < kQuasarSources; ++s)
        m_Before.m_avSounds[s] = soundsOf(*m_pPreset, s);
}

void QuasarLoadManager::forgetOldPreset()
{
    // After this, bringBackOldPreset answers false, and these references no longer hold the old
    // sounds.
    m_Before.m_sText.clear();
    for (auto& vSounds : m_Before.m_avSounds)
        vSounds.clear();
}

bool QuasarLoadManager::bringBackOldPreset()
{
    if (m_Before.m_sText.empty())
        return false;
    QuasarSettingsLoader text(m_Before.m_sText.data(), m_Before.m_sText.size());
    // A project counts as coming from a song, so this second manager doesn't keep an old preset of
    // its own, and with kLoadFlagFromHost it tells the host nothing. Its locks end with it, while
    // the outer manager still holds its own.
    QuasarLoadManager loader("", m_pPreset, kLoadModeHostProject, kLoadFlagInstance | kLoadFlagFromHost);
    QuasarLoadError eError = loader.initialise(text);
    if (eError == kLoadOK)
        eError = m_pPreset->load(loader, nullptr); // this manager's finalise does the rest
    // Sounds and locations are put back even if the text couldn't be read completely.
    for (int s = 0; s < kQuasarSources; ++s)
        bringBackSounds(*m_pPreset, s, m_Before.m_avSounds[s]);
    m_pPreset->PrsetLoc = m_Before.m_sPrsetLoc;
    m_pPreset->DataLoc = m_Before.m_sDataLoc;
    m_pPreset->PresetId = m_Before.m_iPresetId;
    std::copy(std::begin(m_Before.m_auSounds), std::end(m_Before.m_auSounds), m_pPreset->m_auSounds);
    return eError == kLoadOK;
}

void QuasarLoadManager::addAlert(std::string const& sText)
{
    if (std::find(m_vAlerts.begin(), m_vAlerts.end(), sText) == m_vAlerts.end()) // zones may share a file
        m_vAlerts.push_back(sText);
}

void QuasarLoadManager::showAlerts(QuasarLoadError eError) const
{
    std::string sText;
    if (eError == kLoadBadText && !hasFlag(kLoadFlagFromHost) && m_pText && m_pText->getLineNumber() > 0)
        sText = "Error found in preset file at line " + std::to_string(m_pText->getLineNumber()) + ".";
    else if ((eError == kLoadNoPreset || eError == kLoadDamagedChunk) && !hasFlag(kLoadFlagFromHost))
        sText = "This file is damaged, or it is no preset.";
    else if (eError == kLoadTooNew)
        sText = "The preset you are attempting to load was created with a newer version of Quasar than you have "
                "installed, so it cannot be loaded.";
    else if (eError == kLoadOK) {
        for (std::string const& s : m_vAlerts)
            sText += (sText.empty() ? "" : "\n") + s;
        // exchange stores the new text and returns the one from the last load. The same alerts
        // twice in a row are shown once; a load without alerts stores an empty text, after which
        // they appear again.
        if (IsFromSong(m_eMode) && std::exchange(m_pPreset->m_sToldAtLoad, sText) == sText)
            return; // an undo has loaded it again
    }
    if (!sText.empty())
        m_pPreset->getShellInterface()->showAlert(sText.c_str(), false);
}

void QuasarLoadManager::finalise(QuasarLoadError eError)
{
    QuasarShellInterface& shell = *m_pPreset->getShellInterface();
    const bool bWholePreset = IsWholePreset(m_eMode) && !hasFlag(kLoadFlagParameters);
    // Only beginWholePreset takes this lock, so a text refused earlier counts as untouched. It
    // must be asked before the locks are released below.
    const bool bTouched = m_aLocks[2].owns_lock(), bHalfLoaded = bTouched && eError != kLoadOK;
    bool bNewDelay = false, bNewRate = false;
    // A song that is too new ends in the initial state although nothing was touched, whereas
    // kLoadNoFile alone leaves its preset as it is. Limiter and rate are compared afterwards, so
    // they describe the preset that finally stays.
    if (bWholePreset) {
        // If a file can't be loaded, the old sound comes back; a song has none to go back to
        if ((bHalfLoaded && !bringBackOldPreset()) ||
            (IsFromSong(m_eMode) && eError != kLoadOK && eError != kLoadNoFile))
            m_pPreset->clearToInitialState();
        bNewDelay = bTouched && m_pPreset->OutputLimiterOn != m_Before.m_bLimiter;
        bNewRate = bTouched && m_pPreset->isMobixThreeQuarterSR() != m_Before.m_bThreeQuarterSR;
        shell.setValueBroadcastSuppressed(false);
        if (bTouched)
            m_pPreset->m_bLoading = false;
    }
    for (int i = 2; i >= 0; --i)
        m_aLocks[i] = {};

    // Without the mutexes, because hosts may ask back from another thread
    if (bTouched)
        m_pPreset->updateHostParameterList();
    if (bNewDelay)
        shell.setProcessDelayChanged();
    if (bNewRate)
        shell.reset(false);
    if (CHost* pHost = shell.getHost()) {
        if (!IsFromSong(m_eMode))
            pHost->LoadEnds();
        if (!hasFlag(kLoadFlagFromHost))
            pHost->PluginLoadEnds();
    }
    shell.setReportMissingSample(false);
    shell.setSampleSearchBudget(-1);
    // Parts of presets fail silently unless alerts were collected.
    if (bWholePreset || !m_vAlerts.empty())
        showAlerts(eError);
}

bool QuasarLoadManager::getQsaFileBuffer(QuasarAudioLib2::FileIO& io, int iSource, int iZone) const
{
    // False if initialise hasn't set a text yet, if the text holds no analysis for this zone, or
    // if io can't open it.
    const std::string_view sFile = m_pText ? m_pText->getAnalysisFile(iSource, iZone) : std::string_view();
    return !sFile.empty() && io.openReadMemory(sFile.data(), int(sFile.size()));
}
}
