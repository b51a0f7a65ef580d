#pragma once
#include "platform/Folders.h"
#include "platform/FormattedLog.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAsset.h"
#include "quasar/preset/text/SectionNames.h"
#include <map>

inline namespace vxdsp {
class QuasarSystemFeatures;
}

namespace QuasarAudioLib2 {
struct QsaMarkers;
}

namespace QuasarSharedLib2 {

struct QuasarSavedFile;

enum QuasarSaveMode : int {
    kSaveModeZone,
    kSaveModeSource,
    kSaveModeModulator,
    kSaveModeArpeggiator,
    kSaveModeEffect,
    kSaveModeEffectRack,
    kSaveModePresetFile,
    kSaveModeHostFile,    // the host saves: one file,
    kSaveModeHostPatch,   // a patch,
    kSaveModeHostProject, // a project folder,
    kSaveModeHostData     // or whatever else
};

enum QuasarSaveFlags : uint32_t {
    kSaveFlagEmbedFiles = 0x1,        // files may go to the host in memory
    kSaveFlagEmbedAnalysisOnly = 0x2, // analysis files do, in front of the text; samples stay
    kSaveFlagLinkSamples = 0x4,
    kSaveFlagKeepAnalysisInPlace = 0x8,
    kSaveFlagPreventOverwrite = 0x10,
    kSaveFlagKeepReferences = 0x20, // the preset goes on using the files that it had
    kSaveFlagCopySamples = 0x40,
    kSaveFlagIncludeFactoryAssets = 0x80,
    kSaveFlagNamedDataFolder = 0x100,
    kSaveFlagStampAuthor = 0x200,
    kSaveFlagNewEnvFollowers = 0x400, // slots name followers, not their inputs; set when the preset needs it
    kSaveFlagUseZoneSampleName = 0x800,
    kSaveFlagFactory = 0x1000,
    kSaveFlagFactoryFolder = 0x2000,
    kSaveFlagValidate = 0x4000,
    kSaveFlagSampleInstrument = 0x8000,
    kSaveFlagConvertSamples = 0x10000,
    kSaveFlagTextOnly = 0x20000 // no files: the reader of the text still has the sounds
};

// Writes one preset, or a part of one, as text, and the files that it uses. Made, written to, finalised and thrown
// away, all on one thread.
class QuasarSaveManager
{
public:
    typedef QuasarAudioLib2::WarpPoints WarpPoints;

    QuasarSaveManager(std::string const& sPath, QuasarPreset* pPreset, QuasarSaveMode eMode, uint32_t uFlags);
    ~QuasarSaveManager();

    static QuasarSaveMode settingsContextToSaveModeAndFlags(int iContext, uint32_t& uFlags);
    static uint32_t defaultFlagsForMode(QuasarSaveMode eMode);
    static std::string fileNameFrom(std::string sText); // as one component of a path, whatever the text says

    QuasarPreset& getPreset() const { return *m_pPreset; }
    QuasarSaveMode getMode() const { return m_eMode; }
    bool hasFlag(QuasarSaveFlags eFlag) const { return m_uFlags & eFlag; }
    std::string const& getPresetPath() const { return m_sPresetPath; }
    std::string const& getSaveName() const { return m_sSaveName; }
    bool isNameFromTime() const { return m_bNameFromTime; }      // there was no name
    std::string const& getDataDir() const { return m_sDataDir; } // where its files go
    std::string const& getCategoryDir() const { return m_sCategoryDir; }

    // --- Lines: SaveLines.cpp. A section ends where the next one begins
    void pushSection(QVR_SECTION_ID eID);
    void saveString(std::string_view sLine);
    void saveBoolValue(std::string_view sKey, bool b) { saveStringValue(sKey, b ? "1" : "0"); }
    void saveIntValue(std::string_view sKey, int i);
    void saveUIntValue(std::string_view sKey, uint32_t u);
    void saveFloatValue(std::string_view sKey, float f, int iDecimals);
    void saveStringValue(std::string_view sKey, std::string_view sValue); // line breaks become blanks
    void saveSummaryFlag(QVR_CAPABILITY_KEY eKey, bool b) { saveBoolValue(capabilityName(eKey), b); }
    void saveBoolParamValue(QuasarParamID id, bool b) { saveBoolValue(keyOf(id), b); }
    void saveIntParamValue(QuasarParamID id, int i) { saveIntValue(keyOf(id), i); }
    void saveUIntParamValue(QuasarParamID id, uint32_t u) { saveUIntValue(keyOf(id), u); }
    void saveFloatParamValue(QuasarParamID id, float f, int iDecimals);
    void saveStringParamValue(QuasarParamID id, std::string_view s) { saveStringValue(keyOf(id), s); }

    // --- Values of several lines: SaveSignals.cpp
    void saveControlSignal(std::string_view sKey, ControlSignalCSD const& shared, bool bModulation);
    void saveControlSignalParam(QuasarParamID id, ControlSignalCSD const& signal, bool bModulation)
    {
        saveControlSignal(keyOf(id), signal, bModulation);
    }
    void saveEnvelope(std::string_view sKey, Envelope const& shared);
    void saveEnvelopeParam(QuasarParamID id, Envelope const& envelope) { saveEnvelope(keyOf(id), envelope); }
    void saveWarpPoints(std::string_view sKey, WarpPoints const& points);
    void saveWarpPointsParam(QuasarParamID id, WarpPoints const& points) { saveWarpPoints(keyOf(id), points); }
    void saveStepSeqData(SequencerSettings const& seq);
    void saveArpStepData(ArpStep const* pSteps, int iCount);

    // --- Files that the preset uses. An effect's file is found by rack and slot, a zone's by source and the zone's
    // number from 1 on; 0 is the source's own. What becomes of each file is decided once: SavedFiles.cpp
    std::shared_ptr<QuasarSavedFile> computeSavedFile(int iFirst, int iSecond, bool bZone, AudioAssetRef const& asset,
                                                      std::string const& sOrigin, std::string const& sZoneName,
                                                      std::string const& sRememberedName);
    std::shared_ptr<QuasarSavedFile> getSavedFile(int iFirst, int iSecond, bool bZone) const;
    // Writes the file as it was decided: WriteFiles.cpp. The preset then uses the written one, unless
    // kSaveFlagKeepReferences is set or others play the sound, too. False: this or one it was made from wasn't written.
    bool saveAudio(std::shared_ptr<QuasarSavedFile> const& pFile, QuasarAudioLib2::QsaMarkers const* pMarkers);
    // The names of the files in the text, after they were written. Empty: there is none.
    std::string referenceFilename(std::shared_ptr<QuasarSavedFile> const& pFile);
    std::string referenceOriginFilename(std::shared_ptr<QuasarSavedFile> const& pFile);
    std::string convertSavedFilename(std::string const& sPath) const; // of any other file

    // --- The end. Writes the chunk with files in memory, if any, and then the text to the output. False: the host
    // doesn't get all files; or bFailed was set, and nothing is written
    bool finalise(QuasarAudioLib2::FileIO& output, __KolxDictionary* pDictionary, bool bFailed);
    std::string const& getText() const { return m_sText; }
    void bringBackFiles(); // when the text couldn't be written: the old text needs the old files
    void addValidationWarning(std::string const& sWarning, bool bInvalid = false);
    void showWarnings(); // a dialog: not while the preset is locked

    // --- Presets for small devices: ReducedContent.cpp. No host asks for them here
    uint32_t getZPMMode() const { return m_uZPMMode; } // 0: a usual preset
    // vZones gets copies of the few zones around a note that are enough, vIndices their indices, from 0 on. False: all
    // zones are to be saved.
    bool filterSourceZonesForZPM(int iSource, int iNote, std::vector<std::shared_ptr<QuasarZone>>& vZones,
                                 std::vector<int>& vIndices);
    // The same path in the other layout of sample folders; empty: the path is in none of these folders
    static std::string mapDirPrefix(std::string const& sPath, bool bToOldLayout);

private:
    static std::string_view keyOf(QuasarParamID id);
    void beginLine(std::string_view sKey);
    void endLine() { m_sText += "\r\n"; }

    void completeFlags();
    void chooseDataDir();
    void listFactoryFiles();
    std::string findCategory() const;
    void writeQsaFilesToChunk(QuasarAudioLib2::FileIO& output) const;
    bool writeFilesToSettingsDictionary(__KolxDictionary* pDictionary) const;

    void computeSavedQsaFile(QuasarSavedFile& file, std::string const& sZoneName);
    void computeQsaFilename(QuasarSavedFile& file, std::string const& sZoneName);
    std::string ownFilename(std::string const& sPath, AudioAsset const* pAsset); // a name that no other analysis has
    void computeSavedSampleFile(QuasarSavedFile& file, std::string const& sZoneName);
    // Empty: the file stays where it is
    std::string targetForOrigin(QuasarSavedFile const& file, std::string const& sPath) const;
    bool isSavedFileInDataDir(std::string const& sPath) const;
    bool isSavedFileInCorrectLocation(std::string const& sPath, bool bStrict) const;
    bool isOnlyOnClipboard(std::string const& sPath) const;
    void saveSignalLevel(std::string_view sKey, ControlSignal& signal, int iLevel, bool bModulation);
    bool isInFactorySampleDir(std::string const& sPath) const;
    bool isNamedByFile() const { return m_eMode >= kSaveModePresetFile && m_eMode <= kSaveModeHostPatch; }
    bool isFactorySave() const { return hasFlag(kSaveFlagFactory) && hasFlag(kSaveFlagFactoryFolder); }
    std::string referenceTo(std::string const& sPath, bool bInMemory);

    bool saveQsa(QuasarSavedFile& file, QuasarAudioLib2::QsaMarkers const* pMarkers);
    bool replaceQsa(QuasarSavedFile& file, std::string const& sData);
    bool isUsedElsewhere(AudioAssetRef const& asset) const;
    bool saveSample(QuasarSavedFile& file);
    bool putFile(std::string const& sSource, std::string& sTarget, bool bConvert, AudioAsset* pAsset);

    void beginReducedContent();
    void endReducedContent();
    size_t isInSharedPresets(std::string const& sPath) const; // 0: no, otherwise the position behind their folder
    std::string convertFactoryPathForZPM(std::string const& sName, std::string const& sSource) const;
    int64_t estimateMemoryForZPM(QuasarSavedFile const& file) const;
    std::vector<int> filterZPMZones(int iSource, std::vector<std::shared_ptr<QuasarZone>>& vZones, int iNote,
                                    bool bNeighbours);
    bool chooseReducedSample(QuasarSavedFile& file);
    bool usesAudioData(int iSource) const;

    QuasarPreset* const m_pPreset;
    QuasarSystemFeatures* const m_pFeatures;
    const QuasarSaveMode m_eMode;
    uint32_t m_uFlags;
    std::string m_sPresetPath, m_sSaveName, m_sDataDir, m_sCategoryDir;
    bool m_bNameFromTime = false;

    std::string m_sText;
    std::vector<std::shared_ptr<QuasarSavedFile>> m_aZoneFiles[kQuasarSources];
    std::shared_ptr<QuasarSavedFile> m_aEffectFiles[kQuasarRacks][kQuasarRackSlots];
    std::vector<VXDirEntry> m_vFactoryFiles;     // for factory presets: files that exist already
    std::map<std::string, std::string> m_Copies; // paths of copied samples, by their source
    std::map<std::string, AudioAsset const*> m_AnalysisFiles;
    // Overwritten analyses; their old files lie beside them
    std::vector<std::pair<std::string, AudioAssetRef>> m_vReplaced;
    std::vector<std::string> m_vWarnings;

    static VXFormattedLog s_zpmLogFile;
    uint32_t m_uZPMMode = 0;
    std::string m_sLibraryDir;
    bool m_bValid = true;
    int64_t m_llFileBytes = 0, m_llMemory = 0; // of all files that were saved
};
}
