/*
 * Carries out the items of the preset, source and module menus. runParamCommand routes a menu's id
 * to one of three functions, which ask for a path where they need one, call the preset's operation
 * and show an alert if it fails. Modules share one table, kKinds, that maps a menu to its resource
 * type and file type, and currentModule decides which module of that type is meant. After source
 * and module commands, values that depend on the sound are brought up to date and the host is
 * told; the preset menu returns before that.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "platform/Paths.h"
#include <algorithm>

// Menus of presets, sources, effects and modulators. Choosing an item runs it; they always show their last, empty item.
// No lock is held here: the operations take them for as long as they need, and the instrument plays on while a dialog
// is open.
namespace QuasarSharedLib2 {

// Two ranges of ids, with other parameters allowed in between. runParamCommand relies on this
// test, because it treats any id above kS4SourceFile as a module menu.
bool isParamCommand(int id)
{
    return (id >= kPresetFile && id <= kS4SourceFile) || (id >= kEffectFile && id <= kModArpFile);
}

// True only if the dialog was confirmed and gave a path. sName is a proposal for saving and plays
// no part in loading.
static bool AskForFile(QuasarPreset& preset, bool bSave, std::string& sPath, eAudioFileTypeMask eTypes,
                       std::string const& sFolder, std::string const& sName = {})
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    return (bSave ? shell.fileSaveDialog(sPath, eTypes, sFolder, sName)
                  : shell.fileLoadDialog(sPath, eTypes, sFolder)) &&
           !sPath.empty();
}

static void Tell(QuasarPreset& preset, bool bOK, char const* pFailure)
{
    if (!bOK)
        preset.getShellInterface()->showAlert(pFailure, false);
}

static constexpr char kNotSaved[] = "The file could not be saved.";

// The file query, with null for all its results, serves as a test for existence. It picks the text
// before Tell looks at bOK, so it runs after a successful load, too.
static void TellLoaded(QuasarPreset& preset, bool bOK, std::string const& sPath)
{
    Tell(preset, bOK,
         VXFSUtils::fileSizeAndTimes(sPath, nullptr, nullptr, nullptr)
             ? "The file could not be loaded: it is damaged, or of another kind."
             : "There is nothing to load: the file does not exist.");
}

static void RunPresetCommand(QuasarPreset& preset, int iItem)
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    std::string sPath;
    switch (iItem) {
    case 0: { // Save Consolidated
        QuasarSystemFeatures const* pSystem = shell.getSystemFeatures();
        if (AskForFile(preset, true, sPath, kFilePreset,
                       pSystem ? pSystem->directoryForUserContent(kContentPresets) : std::string(), preset.Name))
            Tell(preset, preset.save(sPath, true, false, true), kNotSaved);
        break;
    }
    case 1: { // Initialize Preset
        shell.clearNotes();
        preset.clearToInitialState();
        break;
    }
    case 3: // Refresh Library
        shell.enumerateResources();
        break;
    default: break;
    }
}

static void RunSourceCommand(QuasarPreset& preset, int iSource, int iItem)
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    const QuasarParamID idFile = kAFile + iSource;
    std::string sPath;
    switch (iItem) {
    case 0: // Import Audio
        if (AskForFile(preset, false, sPath, kFileImport, preset.getParamString(idFile, -1, true)))
            startAudioImport(preset, iSource, sPath);
        break;
    case 1: // Load Source
        if (!AskForFile(preset, false, sPath, kFileSource, userLibraryFolder(preset, "Source")))
            break;
        shell.clearNotes();
        // Back to the first zone before loading, since the selected number may not exist in the
        // new source.
        preset.setParamInt(kZnCur, 0, true, kSourceLibrary);
        TellLoaded(preset, preset.loadSource(iSource, sPath, true), sPath);
        break;
    case 2: // Save Source
        if (AskForFile(preset, true, sPath, kFileSource, userLibraryFolder(preset, "Source")))
            Tell(preset, preset.saveSource(iSource, sPath, false), kNotSaved);
        break;
    case 3: { // Copy Source
        // Remembers which file the sound came from, for Paste to show later. A source without a
        // file of its own falls back on the audio file of its current zone.
        preset.m_sCopiedSourceFile = preset.getParamString(idFile, -1, true);
        if (preset.m_sCopiedSourceFile.empty())
            preset.m_sCopiedSourceFile = preset.getZoneAudioFilename(iSource, preset.currentZones[iSource]);
        Tell(preset, preset.copySource(iSource), kNotSaved);
        break;
    }
    case 4: { // Paste Source
        if (preset.m_sSourceClipboard.empty())
            break;
        const bool bLoaded = preset.loadSource(iSource, preset.m_sSourceClipboard, false);
        TellLoaded(preset, bLoaded, preset.m_sSourceClipboard);
        if (!bLoaded)
            break;
        // Follows the load, so a failed paste never labels the source with the copied file's name.
        if (!preset.m_sCopiedSourceFile.empty())
            preset.setParamString(idFile, preset.m_sCopiedSourceFile, false, kSourceLibrary);
        break;
    }
    // Both replace the sound, so both silence the notes first; clearing also ends a solo before
    // the source is emptied.
    case 5:   // Clear Source
    case 6: { // Randomize Source
        shell.clearNotes();
        if (iItem == 5) {
            preset.endSolo();
            preset.clearSource(iSource, false, true, true);
        } else
            preset.randomizeSource(iSource);
        break;
    }
    default: break;
    }
}

// Effect racks and modulators: the current one of each kind

int currentModule(QuasarPreset& preset, ResourceType eType)
{
    // moduleName uses the result as an array index, so a selection outside the range moves to the
    // nearest end: with 16 modulators, 20 gives 15 and -1 gives 0.
    const auto within = [](int i, int iCount) { return std::clamp(i, 0, iCount - 1); };
    switch (eType) {
    case kResourceEffects: return within(preset.EffectRack, kQuasarRacks);
    case kResourceLfo: return within(preset.LfoCur, kQuasarModulators);
    case kResourceAhdsr: return within(preset.AhdCur, kQuasarModulators);
    case kResourceMseg: return within(preset.MsgCur, kQuasarModulators);
    case kResourceSequencer: return within(preset.SeqCur, kQuasarModulators);
    case kResourceEnvFollow: return within(preset.EfCur, kQuasarModulators);
    case kResourceModMap: return within(preset.MmpCur, kQuasarModMaps);
    default: return preset.getParamInt(kArpCur, true);
    }
}

static bool SaveModule(QuasarPreset& preset, int id, int i, std::string const& sPath, bool bClipboard)
{
    // Only the effects distinguish the clipboard from a file; the other kinds write the same
    // either way. The default is the arpeggiator, so id has to be one of the menus in kKinds.
    switch (id) {
    case kEffectFile: return preset.saveEffects(sPath, bClipboard, false, i);
    case kModLfoFile: return preset.saveLfo(i, sPath, false);
    case kModAhdFile: return preset.saveAhdsr(i, sPath, false);
    case kModMsgFile: return preset.saveMseg(i, sPath);
    case kModSeqFile: return preset.saveSeq(i, sPath, false);
    case kModEfFile: return preset.saveEnvFollower(i, sPath, false);
    case kModMmpFile: return preset.saveModMap(i, sPath);
    default: return preset.saveArp(i, sPath);
    }
}

bool loadModule(QuasarPreset& preset, ResourceType eType, std::string const& sPath)
{
    float fPeak;
    const int i = currentModule(preset, eType);
    bool bLoaded = false;
    switch (eType) {
    case kResourceEffects: bLoaded = preset.loadEffects(sPath, i, preset.getShellInterface()->getBPM()); break;
    case kResourceLfo: bLoaded = preset.loadLfo(i, sPath, fPeak); break;
    case kResourceAhdsr: bLoaded = preset.loadAhdsr(i, sPath); break;
    case kResourceMseg: bLoaded = preset.loadMseg(i, sPath); break;
    case kResourceSequencer: bLoaded = preset.loadSeq(i, sPath); break;
    case kResourceEnvFollow: bLoaded = preset.loadEnvFollower(i, sPath); break;
    case kResourceModMap: bLoaded = preset.loadModMap(i, sPath); break;
    case kResourceArp: bLoaded = preset.loadArp(i, sPath); break;
    default: break;
    }
    // An unknown type never gets here with bLoaded set, so moduleName has a name to point to.
    // After a failure the old name stays.
    if (bLoaded)
        moduleName(preset, eType)->clear(); // callers that load from the library set it again
    TellLoaded(preset, bLoaded, sPath);
    return bLoaded;
}

static void ClearModule(QuasarPreset& preset, int id, int i)
{
    switch (id) {
    case kEffectFile: preset.clearEffects(i); break;
    case kModLfoFile: preset.clearLfo(i); break;
    case kModAhdFile: preset.clearAhdsr(i); break;
    case kModMsgFile: preset.clearMseg(i); break;
    case kModSeqFile: preset.clearSeq(i); break;
    case kModEfFile: preset.clearEnvFollower(i); break;
    case kModMmpFile: preset.clearModMap(i); break;
    default: preset.clearArpSteps(preset.arpIndex(preset.ArpSourc), i, 16); break;
    }
}

static void RandomizeModule(QuasarPreset& preset, int id, int i)
{
    // kModLfoFile and kModMmpFile have no case and change nothing; isParamItemVisible hides the
    // item in their menus.
    switch (id) {
    case kEffectFile: preset.randomizeEffects(i); break;
    case kModAhdFile: preset.randomizeAhdsr(i); break;
    case kModMsgFile: preset.randomizeMseg(i); break;
    case kModSeqFile: preset.randomizeSeq(i); break;
    case kModEfFile: preset.randomizeEnvFollower(i); break;
    case kModArpFile: preset.randomizeArp(i, ArpStepModes(preset.ArpStepViewMode.Get())); break;
    default: break;
    }
}

static void RunModuleCommand(QuasarPreset& preset, int id, int iItem)
{
    // In the order of the menus
    static constexpr struct
    {
        ResourceType m_eType;
        eAudioFileTypeMask m_eFile;
    } kKinds[] = {
        { kResourceEffects, kFileEffects },     { kResourceLfo, kFileLfo },
        { kResourceAhdsr, kFileAhdsr },         { kResourceMseg, kFileMseg },
        { kResourceSequencer, kFileSequencer }, { kResourceEnvFollow, kFileEnvFollower },
        { kResourceModMap, kFileModMap },       { kResourceArp, kFileArp },
    };
    // No range check: the rows must stay in the order of the ids from kEffectFile on, so that
    // kEffectFile finds row 0 and kModArpFile row 7.
    const auto& kind = kKinds[id - kEffectFile];
    const std::string sFolder =
        userLibraryFolder(preset, QuasarSystemFeatures::subdirectoryForResourceType(kind.m_eType, true));
    // Copy and paste both build the clipboard's file name from this, which is how a paste finds
    // what was copied from a module of the same kind.
    const std::string sExtension = QuasarSystemFeatures::fileExtensionForFileType(kind.m_eFile);
    const int i = currentModule(preset, kind.m_eType);
    QuasarShellInterface& shell = *preset.getShellInterface();
    std::string sPath;
    switch (iItem) {
    case 0: // Save
        if (!AskForFile(preset, true, sPath, kind.m_eFile, sFolder))
            break;
        Tell(preset, SaveModule(preset, id, i, sPath, false), kNotSaved);
        // The list is read again before the menus are told, so they pick up the new file. The user
        // menus follow the same order as the module menus, hence the shared offset.
        shell.reenumerateResource(kind.m_eType, true);
        shell.broadcastParameterMenuItemsChange(kEffectFileUser + (id - kEffectFile));
        break;
    case 1: Tell(preset, SaveModule(preset, id, i, preset.clipboardFilename(sExtension), true), kNotSaved); break;
    case 2: loadModule(preset, kind.m_eType, preset.clipboardFilename(sExtension)); break;
    case 3:
        ClearModule(preset, id, i);
        moduleName(preset, kind.m_eType)->clear();
        break;
    case 4: RandomizeModule(preset, id, i); break;
    case 5: // Import velocities, notes, or only the swing
    case 6:
    case 7:
        if (id != kModSeqFile || !AskForFile(preset, false, sPath, kFileMidi, preset.m_sSeqMidiFolder))
            break;
        // Item 5 passes true and false, item 6 false and true, and item 7 false twice, which
        // leaves only the swing.
        TellLoaded(preset, preset.importMidiToSeq(sPath, i, iItem == 5, iItem == 6), sPath);
        // Kept for the next dialog, even if the import failed. The arpeggiator has a folder of its
        // own.
        preset.m_sSeqMidiFolder = VXPathUtils::deleteLastPathComponent(sPath);
        break;
    case 8:
        if (id != kModArpFile || !AskForFile(preset, false, sPath, kFileMidi, preset.m_sArpMidiFolder))
            break;
        TellLoaded(preset, preset.importMidiToArp(sPath, i), sPath);
        preset.m_sArpMidiFolder = VXPathUtils::deleteLastPathComponent(sPath);
        break;
    default: break;
    }
}

// Expects an id that isParamCommand accepts. Items without a case do nothing.
void runParamCommand(QuasarPreset& preset, QuasarParamID id, int iItem)
{
    if (id == kPresetFile)
        return RunPresetCommand(preset, iItem);
    if (id <= kS4SourceFile)
        RunSourceCommand(preset, id - kS1SourceFile, iItem);
    else
        RunModuleCommand(preset, id, iItem);
    // The refresh follows each source and module command, also one that was cancelled or failed.
    // bAny is a result that isn't read here.
    bool bAny;
    preset.updateMorphingWarpMarkers(bAny); // a source may be on now
    preset.updatePerformModulationCache();
    preset.getShellInterface()->notifyParameterListChanged(-1);
}
}
