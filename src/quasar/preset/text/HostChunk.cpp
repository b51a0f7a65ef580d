/*
 * Writes a preset into the data that a host stores, and reads it back. Both directions start from
 * THostSettings, whose context chooses the mode and flags, and then run the preset's own save or
 * load with a QuasarSaveManager or QuasarLoadManager, which is finalised afterwards. A step of the
 * undo history can take a shorter way with parameters alone. At the end the editor, if there is
 * one, is told under the shell's shared mutex.
 */
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/HostDictionaries.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/shell/EditorFramework.h"
#include <optional>
#include <shared_mutex>

// The sound as hosts keep it: the preset's text, after the analyses that aren't in any file. Steps of the hosts' undo
// history may be a few parameters instead.
namespace QuasarSharedLib2 {

// Does nothing without an editor. The mutex, if the shell has one, stays locked for reading while
// f runs, so f must not lock it for writing.
template <class F> static void WithEditor(QuasarShellInterface& shell, F&& f)
{
    std::shared_lock<std::shared_mutex> lock;
    if (std::shared_mutex* pMutex = shell.getSharedMutex())
        lock = std::shared_lock(*pMutex);
    if (auto* const pEditor = static_cast<Quasar2EditorInterface*>(shell.getEditorInterface()))
        f(*pEditor);
}

// The context alone isn't enough for the short form: with an empty m_vUndo, saveToHost writes the
// whole text even for these two.
static bool IsUndoStep(int iContext) { return iContext == 12 || iContext == 13; }

bool QuasarPreset::saveToHost(QuasarAudioLib2::FileIO& io, __KolxDictionary* pDictionary)
{
    QuasarShellInterface& shell = *getShellInterface();
    const THostSettings host(pDictionary);
    bool bKeptReferences = false;
    if (IsUndoStep(host.m_iContext) && !m_vUndo.empty())
        saveUndoParamChunk(io);
    else {
        uint32_t uFlags;
        const QuasarSaveMode eMode = QuasarSaveManager::settingsContextToSaveModeAndFlags(host.m_iContext, uFlags);
        if (host.m_iContext >= 7 && host.m_iContext <= 9) {
            // Copying factory samples includes copying samples, so that setting alone sets both
            // flags.
            if (host.m_bCopySamples || host.m_bCopyFactorySamples)
                uFlags |= kSaveFlagCopySamples;
            if (host.m_bCopyFactorySamples)
                uFlags |= kSaveFlagIncludeFactoryAssets;
        }
        // Saving as a preset file may register it and change PresetId. If the references are to be
        // kept, the old number is put back below.
        const int iPresetId = PresetId;
        bool bText, bAllFiles;
        // Optional, because the saver must be made under the locks but is still needed for its
        // warnings after they are released.
        std::optional<QuasarSaveManager> saver;
        {
            // Nothing may change until all is written; the engine plays on
            const std::scoped_lock groups(m_GroupMutex);
            const std::scoped_lock zones(m_EditMutex);
            saver.emplace(host.m_sDataLocation, this, eMode, uFlags);
            bAllFiles = save(*saver);
            bText = !saver->getText().empty(); // none while a preset is being loaded
            // With &= the saver is finalised even if save has failed; && would skip it.
            bAllFiles &= saver->finalise(io, pDictionary, !bText);
        }
        bKeptReferences = saver->hasFlag(kSaveFlagKeepReferences);
        if (eMode == kSaveModePresetFile && bKeptReferences)
            PresetId = iPresetId;
        saver->showWarnings();
        if (!bText)
            return false;
        // Missing audio files cause an alert, but the save still counts as successful. Only an
        // empty text returns false.
        if (!bAllFiles)
            shell.showAlert("Some of the audio files that this sound uses could not be written.", false);
    }
    if (shell.hasPresetBrowser())
        WithEditor(shell, [&](Quasar2EditorInterface& editor) {
            if (editor.isActive() && !editor.isBusy() && (editor.hostSaved(uint32_t(PresetId)) || bKeptReferences))
                editor.setPresetSaved(true);
        });
    return true;
}

QuasarLoadError QuasarPreset::loadFromHost(QuasarAudioLib2::FileIO& io, int64_t iHostFlags,
                                           __KolxDictionary* pDictionary)
{
    QuasarShellInterface& shell = *getShellInterface();
    const THostSettings host(pDictionary);
    const std::string sPath = pDictionary ? host.m_sDataLocation : shell.projectDirectory(kProjectFolder);
    uint32_t uFlags;
    const QuasarLoadMode eMode = QuasarLoadManager::settingsContextAndFlagsToLoadModeAndFlags(
        host.m_iContext, iHostFlags, host.m_bSongLoading, sPath, uFlags);

    // Without any data this stays kLoadOK: nothing is loaded, but solo is still ended and the
    // editor told.
    QuasarLoadError eError = kLoadOK;
    bool bUndoStep = false;
    if (io.getRemaining() > 0) {
        QuasarSettingsLoader text(io.peek(), size_t(io.getRemaining()));
        QuasarLoadManager loader(sPath, this, eMode, uFlags, pDictionary);
        bUndoStep = text.getChunk() == QuasarSettingsLoader::kParameters;
        if (bUndoStep) {
            eError = loader.initialise(text);
            // Parameters that can't be restored are reported as a damaged chunk, since the text
            // itself could be read.
            if (eError == kLoadOK && !restoreUndoParams(text.getParameters()))
                eError = kLoadDamagedChunk;
        } else {
            eError = loader.initialise(text);
            if (eError == kLoadOK)
                eError = load(loader, nullptr);
        }
        // Also runs after an error, so the loader learns the outcome in every case.
        loader.finalise(eError);
    }
    endSolo(); // also after an undo
    m_iSongSnapshot = -1;

    WithEditor(shell, [&](Quasar2EditorInterface& editor) {
        // Keeps the shell from broadcasting values while the editor catches up. It must be
        // switched off again before f ends, so an early return in between would leave it on.
        shell.setValueBroadcastSuppressed(true);
        if (!bUndoStep && shell.hasPresetBrowser())
            editor.prepareHostLoad();
        if (editor.isActive())
            editor.hostLoaded(eMode == kLoadModePresetFile, uFlags & kLoadFlagUpdating, !bUndoStep);
        if (shell.hasPresetBrowser())
            editor.setHostPresetLocation(sPath, uint32_t(PresetId));
        shell.setValueBroadcastSuppressed(false);
    });
    return eError;
}

std::string QuasarPreset::getEffectivePresetName(std::string const& sName, std::string const& sPath) const
{
    // "#init" and "#default" are names with a meaning, not for display. A "#default" in neither
    // the user's nor the factory's location ends as "Default", like an empty name.
    if (sName == "#init")
        return "Initialized";
    if (sName == "#default")
        if (QuasarSystemFeatures const* pFeatures =
                const_cast<QuasarPreset*>(this)->getShellInterface()->getSystemFeatures()) {
            if (pFeatures->isInUserLocation(sPath, kContentPresets))
                return "User Default";
            if (pFeatures->isInFactoryLocation(sPath, kContentPresets))
                return "Default Preset";
        }
    return sName.empty() || sName == "#default" ? "Default" : sName;
}
}
