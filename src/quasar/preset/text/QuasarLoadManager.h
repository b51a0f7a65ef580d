#pragma once
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAsset.h"
#include "quasar/preset/text/QuasarPresetSummary.h"
#include "quasar/preset/text/QuasarSettingsLoader.h"

inline namespace vxdsp {
class QuasarSystemFeatures;
}

namespace QuasarSharedLib2 {

enum QuasarLoadError : int {
    kLoadOK,
    kLoadDamagedChunk,
    kLoadNoFile,
    kLoadNoPreset, // the header or the version is missing
    kLoadBadText,  // something is missing further down
    kLoadTooNew,
    kLoadNotCleared
};

enum QuasarLoadMode : int {
    kLoadModeZone,
    kLoadModeSource,
    kLoadModeModulator,
    kLoadModeArpeggiator,
    kLoadModeEffect,
    kLoadModeEffectRack,
    kLoadModePresetFile,
    kLoadModeHostFile,
    kLoadModeHostPatch,
    kLoadModeHostProject
};

enum QuasarLoadFlags : uint32_t {
    kLoadFlagInstance = 0x1, // also loads what belongs to the instance: its quality, keys for snapshots
    kLoadFlagFromHost = 0x4, // the host knows that it loads
    kLoadFlagRandomizer = 0x10,
    kLoadFlagUpdating = 0x20,        // the progress bar says "Updating"
    kLoadFlagParameters = 0x40,      // only some parameters: an undo step
    kLoadFlagDataLocation = 0x80,    // samples without a folder are looked for in DataLoc first
    kLoadFlagNewEnvFollowers = 0x100 // slots name followers, though the text has none
};

// Reads one preset, or a part of one: line by line, each read naming the parameter that it expects. Where another one
// stands, the parameter gets its default and the line waits for the next read. Old texts are translated on the way.
class QuasarLoadManager
{
public:
    typedef QuasarAudioLib2::WarpPoints WarpPoints;

    QuasarLoadManager(std::string const& sPath, QuasarPreset* pPreset, QuasarLoadMode eMode, uint32_t uFlags,
                      __KolxDictionary* pDictionary = nullptr);
    ~QuasarLoadManager();
    QuasarLoadManager(QuasarLoadManager const&) = delete;
    QuasarLoadManager& operator=(QuasarLoadManager const&) = delete;

    static QuasarLoadMode settingsContextAndFlagsToLoadModeAndFlags(int iContext, int64_t iHostFlags, bool bSongLoading,
                                                                    std::string const& sPath, uint32_t& uFlags);
    static uint32_t defaultFlagsForMode(QuasarLoadMode eMode);

    // First call initialise. Read the sections only if it answers kLoadOK, and call finalise in any case. For a whole
    // preset, its mutexes are held in between; the caller needn't hold them before.
    QuasarLoadError initialise(QuasarSettingsLoader& text);
    void finalise(QuasarLoadError eError);
    void forgetOldPreset();                  // when everything was read
    void addAlert(std::string const& sText); // shown once at the end of a good load

    QuasarPreset& getPreset() const { return *m_pPreset; }
    QuasarSettingsLoader& getText() const { return *m_pText; }
    QuasarPresetSummary const& getSummary() const { return m_Summary; }
    int getVersion() const { return m_iVersion; } // kPresetVersion for all but whole presets
    QuasarLoadMode getMode() const { return m_eMode; }
    bool hasFlag(QuasarLoadFlags eFlag) const { return m_uFlags & eFlag; }
    uint32_t getZPMMode() const { return m_uZPMMode; }
    std::string const& getDocumentPath() const { return m_sDocumentPath; }
    __KolxDictionary* getDictionary() const { return m_pDictionary; }
    bool getQsaFileBuffer(QuasarAudioLib2::FileIO& io, int iSource, int iZone) const; // false: it has no file here

    std::vector<AudioAssetRef> m_vAssets; // stay alive until the end

    // --- Lines: LoadLines.cpp. sKey: the key that is expected; empty: the parameter's
    bool readSection(QVR_SECTION_ID eID);
    bool readString(std::string& sLine);
    std::string getNextCSNameInPreset(); // the key of a number; empty: another line, which is skipped
    bool readBoolValue(bool& b, std::string_view sKey) { return readBoolParamValue(b, QuasarParamID(0), sKey, false); }
    bool readIntValue(int& i, std::string_view sKey) { return readIntParamValue(i, QuasarParamID(0), sKey, false); }
    bool readFloatValue(float& f, std::string_view sKey)
    {
        return readFloatParamValue(f, QuasarParamID(0), sKey, false);
    }
    bool readStringValue(std::string& s, std::string_view sKey)
    {
        return readStringParamValue(s, QuasarParamID(0), sKey, false);
    }
    // False only if the line is missing and there is no default (bDefault off, or no id); then the value stays
    bool readBoolParamValue(bool& b, QuasarParamID id, std::string_view sKey = {}, bool bDefault = true);
    bool readIntParamValue(int& i, QuasarParamID id, std::string_view sKey = {}, bool bDefault = true);
    bool readUIntParamValue(uint32_t& u, QuasarParamID id, std::string_view sKey = {}, bool bDefault = true);
    bool readFloatParamValue(float& f, QuasarParamID id, std::string_view sKey = {}, bool bDefault = true);
    bool readStringParamValue(std::string& s, QuasarParamID id, std::string_view sKey = {}, bool bDefault = true);
    bool readPathParamValue(std::string& sPath, QuasarParamID id, std::string_view sKey = {});
    bool readAndVerifySummaryFlag(QVR_CAPABILITY_KEY eKey); // true: the line was there

    std::string_view getParamName(QuasarParamID id) const; // its key in this text
    static bool paramNameMatches(std::string_view sExpected, std::string_view sFound);
    bool isDeprecatedParam(std::string_view sKey); // also skips the lines of a deprecated one

    // --- Values of several lines: LoadSignals.cpp
    // iEffectType: of the effect that the parameter belongs to; -1: the one that is in the slot
    void readControlSignalParam(ControlSignal& signal, QuasarParamID id, std::string_view sKey = {},
                                int iEffectType = -1);
    int notePropertyType(int iID, bool& bBipolarAftertouch, bool& bPolyAftertouch, bool bBipolar, int iVersion) const;
    void handleLegacyBipolarAftertouch(ControlSignal& signal, int iSlot, int iVersion);
    // False, and the curve as it was, when numbers are missing or a point has more values than this curve's
    bool readEnvelope(Envelope& envelope);
    bool readWarpPoints(WarpPoints& points);
    void readStepSeqData(SequencerSettings& seq);
    void readArpStepData(ArpStep* pSteps, int iCount, bool bFromSequencer);

    // --- Where files are now: LoadPaths.cpp
    std::string convertSamplePath(std::string const& sPath, bool bImpulseResponse) const;
    std::string findAudioFile(std::string const& sPath, bool bImpulseResponse, bool bInstrument) const;
    std::string convertLibraryPath(std::string const& sPath, bool bBundle) const;
    std::string legacyLibraryFilename(std::string const& sPath, QuasarParamID id) const;
    float dBAdjustmentForLegacyWaveNoise(std::string const& sPath) const;

private:
    bool takeValue(QuasarParamID id, std::string_view sKey, std::string_view& sValue); // also goes on to the next line
    void openFiles();                                                                  // OpenFiles.cpp
    void beginWholePreset();
    void keepOldPreset();
    bool bringBackOldPreset();
    void showAlerts(QuasarLoadError eError) const;
    void readCSVals(ControlSignal& signal, int iSlots, int iLevel, bool bByPitch, float fSmoothing);
    struct StoredSlot;
    void translateSlot(StoredSlot& slot, bool bByPitch);

    QuasarPreset* const m_pPreset;
    QuasarSettingsLoader* m_pText = nullptr;
    QuasarSystemFeatures* m_pFeatures = nullptr;
    __KolxDictionary* const m_pDictionary;
    QuasarPresetSummary m_Summary;
    int m_iVersion = -1;
    std::string m_sDocumentPath;
    const QuasarLoadMode m_eMode;
    uint32_t m_uFlags;
    uint32_t m_uZPMMode = 0;

    // The preset before a file took its place, in case the file breaks off
    struct
    {
        std::string m_sText, m_sPrsetLoc, m_sDataLoc;
        std::vector<AudioAssetRef> m_avSounds[kQuasarSources];
        TShared<unsigned> m_auSounds[kQuasarSources];
        int m_iPresetId = 0;
        bool m_bLimiter = false, m_bThreeQuarterSR = false;
    } m_Before;
    std::vector<std::string> m_vAlerts;
    std::unique_lock<std::recursive_mutex> m_aLocks[3]; // groups, zones, what the engine reads
};
}
