#pragma once
#include "quasar/QuasarProperties.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/sampleinstrument/SampleQuasarSettings.h"
#include <atomic>
#include <utility>

namespace QuasarSharedLib2 {

struct MotionFrame;
struct MotionRecorder;
struct SampleImport;

// The sample instrument's sound: a whole preset, and a few knobs that each set many of its parameters. One recording
// plays in four sources; a play mode decides what moves them. It edits the preset as a user would, through the same
// setters, so the order of its steps matters: each reads what those before it wrote.
//
// Everything runs on the main thread, except for the setters of single values, the recorder's sampling, the values that
// the shell displays, and catchUp in a bounce. Signals and curves are written with the preset's mutex held (editSignal,
// setModMap).
class SampleQuasarPreset final : public QuasarPreset
{
public:
    explicit SampleQuasarPreset(QuasarShellInterface* pShell);
    ~SampleQuasarPreset() override;

    SampleQuasarSettings quick;
    QuasarParamStorage* getParamStorageRecord(int id) override;

    // --- The whole sound: SampleQuasarPreset.cpp, RestoredSettings.cpp
    void clear(ClearOptions const& options) override;
    void setDefaultConfiguration();
    void setDefaultConfigurationForSource(int iSource);
    void postSetSettings(std::string const& sReplacementFile) override; // after each load

    // --- Descriptions: Descriptions.cpp, Menus.cpp
    using QuasarPreset::getBoolParamValue;
    using QuasarPreset::getFloatParamValue;
    using QuasarPreset::getIntParamValue;
    std::string getParamName(int id, bool bDisplay, bool bShort, bool bWithSource) override;
    std::string getParamLabel(int id) override;
    void getParamMinMax(int id, float& fMin, float& fMax, bool bMaster) override;
    std::string getParamString(QuasarParamID id, float fValue, bool bMaster) override;
    float convertStringToValue(QuasarParamID id, std::string const& sText) override;
    std::string getCategoryName(QuasarParamCategory eCategory) override;
    bool isParamHidden(QuasarParamID id) override;
    bool getQuickHelpID(QuasarParamID id, unsigned short& uTable, unsigned short& uGroup, unsigned short& uEntry,
                        std::string& sFilter) override;
    std::vector<std::string> getSynthParamQuickHelpIDs() override;
    std::vector<std::string> getFilterParamQuickHelpIDs() override;
    int getParamStringTable(QuasarParamID id, char const* const** ppTable) override;
    void getParamItemValues(QuasarParamID id, std::vector<std::string>& vItems) override;
    int mapParamPosToVal(QuasarParamID id, int iPosition) override;
    int mapParamValToPos(QuasarParamID id, int iValue) override;
    int getValueCount(QuasarParamID id) override;
    bool isParamItemVisible(QuasarParamID id, int iItem) override;
    bool isParamItemEnabled(QuasarParamID id, int iItem) override;
    static int quickFilterType(int iPosition); // the type behind an item of the short menu
    static int quickFilterPosition(int iType); // -1: none of them
    // For a play mode's control: the signal that the current source's control drives
    ControlSignal* getControlSignal(QuasarParamID id, bool bTarget, int iIndex, int iSlot, int iSubSlot,
                                    bool bNoNesting) override;
    float calculateDisplayValueForPlayModeControl(QuasarParamID id) override;
    void getPlayModeParamMinMax(int id, float& fMin, float& fMax);
    QuasarParamID getParamIDFromSynthID(int id); // the parameter that a synth parameter stands for; kNoParam: none

    // --- Setting values: Setters.cpp, Commands.cpp, PlayModes.cpp
    void setIntParamValue(QuasarParamID id, int iValue) override;
    void setBoolParamValue(QuasarParamID id, bool bValue) override;
    void setFloatParamValue(QuasarParamID id, float fValue) override;
    void setParamFloat(int id, float fValue, bool bMaster, EventSource eSource) override;
    void postSetParam(QuasarParamID id, bool bChanged) override;
    // Does what has to follow changes from the audio thread. In a bounce, the thread that renders calls it
    void catchUp();
    void tellWhatFollowed(); // the main thread's part: takes that have ended, menus, commands
    // Held while more than one value is changed or read, except by the thread that plays. Locked before the other
    // mutexes
    std::recursive_mutex m_ChangeMutex;

    // --- Play modes: PlayModes.cpp. Each source has a control (9 to 12), which drives one signal, or two. The
    // arpeggiator has one control for all
    struct DrivenSignals
    {
        ControlSignal* signals[2] = {};
        int count = 0;
        ControlSignal* const* begin() const { return signals; }
        ControlSignal* const* end() const { return signals + count; }
    };
    DrivenSignals getControlSignalsForPlayModeControl(int iSource);
    bool isControlSignalForPlayModeControl(ControlSignal const* pSignal);
    bool isPlayModeControlModulated(int id);
    static constexpr int kPlayModeModSlot = 2; // a modulator that the user gives the control
    static constexpr int kHiddenDepthSlot = 3; // how far that modulator moves it
    static constexpr int kMaxSlot = 4;         // keeps "Waveform Y" around the middle
    QuasarParamID getPerformControlForPlayMode(int iSource) const;
    QuasarParamID getModulatedParamIDForPlayModeControl();
    void assignModmapToPlayModeControlModulation(int iSource);
    void ensureHiddenDepthForPlayModeControlIsEnabled(int iSource);
    void storePlayModeControlModulation();
    void clearPlayModeControlModulation(int iSource);
    void recallPlayModeControlModulation();
    void setLabelForPlayModeControl(int iSource);
    void setDepthIndexIfNeeded();

    // --- Modulation maps of the play modes: PlayModeMaps.cpp
    enum QuickModMap : int { // as modulation slots store them
        kMapClassic = 1,
        kMapScrub,
        kMapLfoRate,
        kMapLfoDepth,
        kMapLfoRateSync,
        kMapLfoDepthSync,
        kMapArpStep,
        kMapApplied = 11,
        kMapArpRateSync = 19,
        kMapTrimFade,
        kMapClassicSync,
        kNumQuickMaps = 21
    };
    void calculateClassicModMap();
    void calculateClassicSyncModMap();
    void calculateScrubModMap();
    void calculateTrimFadeModMap();
    void calculateLFORateModMap();
    void calculateLFODepthModMap();
    void calculateLFORateSyncModMap();
    void calculateLFODepthSyncModMap();
    void calculateArpRateSyncModMap();
    void calculateArpSteppedModMaps();
    Envelope calculateOldArpRateSyncModMap() const; // of presets that knew six rates
    static void computeModMapForModulatorAppliedToPlayModeControl(Envelope const& map, float fControl, float fDepth,
                                                                  bool bBipolar, bool bBipolarTarget, Envelope& result);

    // --- Arpeggiator, LFOs, tempo, and the recording's transform: ArpAndTempo.cpp
    void recalculateArp();
    void setDefaultLFOSettings();
    void setLFOTriggerMode(int iMode);
    void recalculateTempoBasedInfo();
    void followTempo(); // the same, and the maps of modulators
    void followPlayModeMaps();
    void enableSpeedSyncControl(bool bEnable);
    void enablePitchLockControl(bool bEnable);
    void setSampleTransform(PitchLockImportMode eMode, bool bReverse);
    float getTempo(); // beats per minute; 120 when the recording has none

    // --- Synth modes: SynthModes.cpp. A source's four knobs stand for parameters that depend on mode and effect
    struct SynthTargets
    {
        int ids[4]; // -1: the knob does nothing
    };
    SynthTargets getQuickQuasarSynthIDs(int iSource, int iMode) const;
    SynthTargets getQuickQuasarSynthIDs(int iSource) const
    {
        return getQuickQuasarSynthIDs(iSource, quick.SynthMode[iSource]);
    }
    // iEffect -1: stays as it is; iSource -1: all that are edited, or off and untouched
    void changeSynthMode(QuickSynthMode eMode, int iEffect, int iSource);
    void postChangeSynthMode(unsigned uChanged, unsigned uModeChanged, bool bAnalysed);
    void completeSynthModes(); // after loading
    void setSynthMode(QuickSynthMode eMode, int iSource);
    void setSynthModeType(QuickSynthMode eMode, int iEffect, int iSource);
    void initStoredSynthModeValues(int iSource);
    void storeSynthModeValue(int iSource, int iKnob, float fValue);
    void storeSynthModeValues(int iSource); // from the parameters that its knobs stand for
    void setSynthModeValuesToPreviousOrDefault(int iSource);
    void setDefaultSynthParamsForSource(int iSource);
    void setDefaultSynthParamsForCurrentSource() override;
    void storeSynthControlModulationData(int iSource, int iMode, bool bToClipboard);
    void forgetSynthControls(int iSource);
    void clearSynthControlModulationData(int iSource, int iMode);
    void recallSynthControlModulationData(int iSource, int iMode, int iFrom); // iFrom -1: what the source stored
    void copySynthControlValuesAndModulation(int iSource, int iMode, bool bToClipboard);
    void pasteSynthControlValuesAndModulation(int iSource, int iMode, int iFrom);
    void setAllQQValuesFromSynthParams();
    void setQQValueFromSynthParam(int iSource, int iKnob);
    void setSynthParamFromQQValue(int iSource, int iKnob);
    void setAllSynthParamsFromQQValue();
    int mapQuasarFilterToQuickQuasar(QuasarParamID idType, QuasarParamID idQuick);
    static constexpr int kSynthClipboard = 4;

    // --- Targets of modulation, their rows, editing several sources: ModTargets.cpp
    static constexpr int kNumTargets = 50, kNumModulatedParams = 14;
    static int const* getModulationTargets();     // 50 parameters
    static int getTargetPosition(int id);         // -1: none of them
    static int getSourceForTarget(int iPosition); // -1: the main filter
    void setControlSignalFromParamID(int id);
    void setCurrentCSFromQQSynthParam(int id);
    ControlSignal* getSynthControlSignalForSource(int iSource);
    void updateModSlotsFromCurrentCS();
    void buildTargetsToSourceMap();
    void selectTargetFromModSource(int iItem);
    int getTargetIndexForModSource(int iItem);
    void setSelectedTargetFromSelectedParam(int id);
    void switchCurrentSelectedParameterToNewSource(int iPrevious);
    void setModulatedParamIDs();
    void updateModulationIDsAndArcs();
    int getIndexForModulatedParam(int id) const;
    int getModulatedParamID(int i) override { return m_aModulatedParamIDs[i]; }
    void assignPerformYAxisToFirstSynthParam(int iSource);
    void checkForApplyToMultipleSources(int id, float fValue);

    // --- Whole sources: Sources.cpp
    using QuasarPreset::clearSource;
    void clearSource(int iSource, bool bClearModulation);
    void clearQuickQuasarSourceParameters(int iSource);
    void clearCurrentSource() override;
    void clearSourcesAndModulation() override;
    void copyCurrentSource() override;
    void pasteCurrentSource() override;
    void copyCurrentSourceToAll() override;
    void adoptHeights(int iSource); // after copying: its own height moves it, not another source's
    void reassignVelocityToSourceAmps();
    void setTrimFadeModulation(int iSource);
    void setCurrentSourceToFirstActive(bool bClearLaterEditFlags);
    int getNumActiveSources() const;
    bool sourceOffAndUnchangedFromDefault(int iSource) const;
    double getHandlePosition(int iSource) const { return m_adHandlePositions[iSource]; } // seconds of the recording
    void saveSamplePositionOfTouchHandle(int iSource);
    void recalculateHandlePositions() override; // handles stay where they are when markers move
    void selectAppropriateHandles(int iSource);

    // --- Recordings: SampleImports.cpp. One job at a time; its end is handled on the main thread, or on a bounce's
    void importToAllSources(std::string const& sPath, bool bFresh, long lStart, long lEnd) override;
    void awaitNewRecording();
    std::string getRecording(); // path; during an import, that of the new one
    void awaitImport();         // waits for any import
    TImportAnalysisType analysisTypeForSource(int iSource, bool& bFormants) override;
    bool isPartOfSample(long lStart, long lEnd); // frames of the first zone's recording
    void postImportNewFile(bool bRefreshModMaps, bool bReapplyPlayMode, bool bAnnounceEffects);

    // --- Recorded motion: MotionRecording.cpp, MotionCurves.cpp, WaveformY.cpp
    static bool isMotionControl(int id) { return (id >= kContrl1 && id <= kContrl8) || (id >= kAAmp && id <= kDAmp); }
    bool isMotionControlParam(int id) override { return isMotionControl(id); }
    float getMotionDurationScaled() override { return quick.RecordDuration * 64.0f; } // beats
    bool armMotionRecorder(bool bArm);           // after RecordEnable has changed. True: there is a take to be stored
    void notifyMotionControlMoved(int iControl); // 0 to 7; on any thread
    void notifyTouchedNote(bool bTouched, int iSource) override;
    void notifyTouchedAmp(bool bTouched, int iSource) override;
    void notifyMIDINote() override;
    void releaseRecordMotion() override;
    void stopRecordMotion() override;
    bool isRecordingMotion() override;
    void recordMotion() override;
    void startRecordMotion();
    bool motionRecordDataExists();
    void storeMotionMSEGs();
    void clearMotionEnvelopes();
    void clearMotionRecordingPartial(int iWhich) override;
    void setDepthsOfMotionX();
    void assignMotionMSEGsToWaveformYTargets();
    int slotWithActiveWaveformYModulation();
    void setOnForWaveformYMaxModulation(int iSource, int iRow, bool bOn);
    void setMaxPropertyDepthForWaveformYModulator(ControlSignal* pSignal, int iSlot);
    void setMSEGStartLoopFromParamValue(float fValue);
    void setMSEGEndLoopFromParamValue(float fValue);
    void setMSEGDurationFromParamValue(float fValue);
    float getMotionXPosForSource(int iSource) override;
    float getMotionYPosForSource(int iSource) override;
    float getMotionVolumeForSource(int iSource) override;
    float getMotionDurationPos() override;

    // --- Its section of a preset's text: SampleSection.cpp
    int loadCustom(QuasarLoadManager& loader) override;
    void preSaveCustom() override;
    void saveCustom(QuasarSaveManager& saver) override;

    // --- Used by all of these
    class HistoryStep // all that changes in its scope is undone together; those within another one open none
    {
    public:
        explicit HistoryStep(SampleQuasarPreset& preset);
        ~HistoryStep();

    private:
        SampleQuasarPreset& m_Preset;
    };
    void set(int id, int iValue) { setParamInt(id, iValue, true, kSourceLibrary); }
    void setFloat(int id, float fValue) { setParamFloat(id, fValue, true, kSourceLibrary); }
    void notify(int id);
    void setAndNotify(int id, int iValue)
    {
        set(id, iValue);
        notify(id);
    }
    void refreshList(); // unless a preset is being loaded
    class QuietEdit     // as if a preset was being loaded
    {
    public:
        explicit QuietEdit(SampleQuasarPreset& preset);
        ~QuietEdit();

    private:
        SampleQuasarPreset& m_Preset;
        const bool m_bWasLoading;
    };
    void tellProperty(long lProperty, long lSub = -1);
    bool isLoading();
    bool isPlayModeControl(int id) const { return id >= kXyPad1x && id <= kXyPad2y; }
    ControlSignal* signalOf(int id)
    {
        return QuasarPreset::getControlSignal(QuasarParamID(id), false, -1, -1, -1, false);
    }
    ControlSignal* depthSignalOf(int id, int iSlot)
    {
        return QuasarPreset::getControlSignal(QuasarParamID(id), false, -1, iSlot, -1, false);
    }
    template <class F> void editSignal(ControlSignal* pSignal, F&& f) // f(ControlSignal&)
    {
        if (!pSignal)
            return;
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        f(*pSignal);
    }
    void connect(ControlSignal* pSignal, int iSlot, ModType eType, int iSource, float fDepth, int iModMap = 0);
    void disconnect(ControlSignal* pSignal, int iSlot); // off and without modulator; the depth stays
    void switchSlot(ControlSignal* pSignal, int iSlot, bool bOn);

private:
    class OnlyHere // changes aren't repeated on other sources
    {
    public:
        explicit OnlyHere(SampleQuasarPreset& preset)
            : m_bFlag(preset.m_bRepeating), m_bBefore(std::exchange(m_bFlag, true))
        {}
        ~OnlyHere() { m_bFlag = m_bBefore; }

    private:
        bool& m_bFlag;
        const bool m_bBefore;
    };
    struct StoredSlot
    {
        bool active = false;
        int type = kModNone, source = 0;
        float depth = 0.5f;

        int sourceIn(int iSource) const // heights are those of the source itself
        {
            return type == kModPerform && source >= 4 && source <= 7 ? 4 + iSource : source;
        }
    };
    struct SynthControls
    {
        int target = -1;
        float value = 0.0f;
        StoredSlot slots[5];
    };
    struct StoredValues // of a knob, by mode and effect; -1: none
    {
        TShared<float> granular, additive[kNumQuickAdditive], spectral[kNumQuickSpectral];
    };
    TShared<float>* storedValue(int iSource, int iKnob);

    void assignEnvelopeControls();
    void guessFromSynthesizer();
    void convertOldSyncRates();

    // Descriptions
    bool isHiddenHere(QuasarParamID id);
    std::string playModeValueText(int id, float fValue, bool bMaster);
    float convertPlayModeNumber(std::string const& sText);

    // Setters
    void storeQuick(QuasarParamID id, int iValue);
    void setPlayMode(int iMode);
    void routePlayMode(int iMode);
    void setModSource(int iRow, int iValue);
    void runSampleCommand(int iCommand);
    void exportSample();
    void setCurrentSample(int iPosition);
    bool loadAllButRecording(int iSource, std::string const& sPath);
    void shareRecording(int iSource);
    void setCurrentSource(int iSource);
    void setSlotOn(int iSlot, bool bOn);
    void setFilterGlobalMode(bool bGlobal);
    void followSourceSwitch(int iSource, bool bOn);
    void followLfoSync(int iSource, bool bOn);
    void snapCutoffToNote(int id);
    void followFloat(int id, float fValue);
    void followLater(int id);
    void followSlotDepth(int iSlot, float fValue);
    void keepHeightInMiddle(int iSlot);
    void announceRange(int id);
    void repeatModRow(int id, float fValue);

    struct ModRow
    {
        int row, slot;
    };
    int rowsOfTarget(int id, ModRow (&aRows)[4]) const;
    static int modSourceOfSlot(ControlSignal const& signal, int iSlot); // -1: none that the menu has

    // Motion
    bool hasMotion(int iCurve) const;
    int getFirstMotionCurve() const;
    float getMotionLength() const; // seconds at 120 beats a minute; 0: none
    float getMotionSeconds(float fDuration);
    void catchUpMotion();
    MotionFrame getMotionFrame() const;
    void recordIntoCurve(int iCurve, std::vector<MotionFrame> const& vFrames, float fLength, bool bFirstTake);
    void prepareMotionCurve(int iCurve);
    void clearMotionCurve(int iCurve);
    void closeMotionLoop(int iCurve, Envelope& curve, int iStart, int iEnd);
    void moveMotionLoopEnd(int iCurve, int iEnd);
    template <class F> void editMotionLoops(F&& f);
    void followMotionCurves();
    void routeMotionTo(ControlSignal* pPosition, int iSource);
    void routeMotionToLoopEnds();
    void readMotionTimes();
    void readMotion();
    void updateMotionShapes();
    struct HeightDrive // how a source's height drives a signal
    {
        int curve = -1; // of the height's motion; -1: none drives it
        int slot = 0;   // in which the handle drives it
        bool active = false, shares = false;
        float amount = 0.0f, centre = 0.0f; // depth of the motion; constant that takes back its middle
        int map = 0;
    };
    HeightDrive heightDriveOf(ControlSignal const& signal);
    void routeHeightMotion(ControlSignal& signal);
    template <class F> void forEachHeightTarget(F&& f);
    void readDepthOfHeightMotion();
    void renewHeightRouting();
    bool m_bOldHeights = false; // handle and motion add up everywhere, as they did when the song was made
    float getMotionPosition(int iCurve, float fDepth, int iControl);
    std::shared_ptr<MotionRecorder> const m_pMotion;

    // Imports
    void startImport(std::shared_ptr<SampleImport> const& pImport);
    float getEndOfPart(SampleImport const& import);
    double getLengthOfRecording();
    void endImport(std::shared_ptr<SampleImport> const& pImport);
    std::shared_ptr<SampleImport> finishPendingImport();
    void analyseStaleSources(std::shared_ptr<SampleImport> const& pUnfinished);
    void endSynthModeChanges(unsigned uSources); // a bit for each
    bool lacksSoundOfMode(int iSource);          // though the recording is there
    bool shareAnalysis(int iSource);
    bool isSoundPitched(int iSource) const;
    void abandonImport();
    struct BeforeImport;
    BeforeImport readBeforeImport(SampleImport const& import);
    void applyImport(SampleImport& import);
    void bringBack(int iSource, SampleImport const& import, BeforeImport const& before);
    void readRootKey();
    void playPart(long lStart, long lEnd);
    void followNewTempo(SampleImport const& import);
    void readTransform();

    bool m_aLoopSavedSourceOn[kQuasarSources] = { true, false, false, false };
    struct
    {
        float control = 0.0f;
        StoredSlot modulation; // of that control
        int synthMode = 0, additive = 0, spectral = 0;
    } m_SourceClipboard;
    // By source, kept while its mode changes; the last is the clipboard
    SynthControls m_aSynthControls[kQuasarSources + 1][4];
    StoredValues m_aStoredValues[kQuasarSources][4];
    StoredSlot m_aPlayModeModulation[kQuasarSources];
    bool m_aSavedFilterOn[kQuasarSources + 1] = {}; // the last is the main filter
    double m_adHandlePositions[kQuasarSources] = {};
    int m_aModulatedParamIDs[kNumModulatedParams];
    std::vector<std::pair<int, int>> m_avTargets[kNumTargets]; // its modulators, and their numbers in the menu of all
    std::string m_sExportFolder;

    int m_iQuiet = 0, m_iHistorySteps = 0;
    bool m_bRepeating = false;        // set by OnlyHere
    bool m_bApplyingToSource = false; // the source at hand counts, not that of the selected volume
    bool m_bApplyingStoredValues = false;
    bool m_bEndingImport = false; // hosts don't record what an import changes
    bool m_bCatchingUp = false;   // in catchUp: a song's changes are meant for one source
    bool m_bTargetsDue = false;   // the menus of targets have to be renewed
    // From the audio thread, for catchUp. m_uMoved: a bit for each number that has moved. m_auLater: menus, and numbers
    // that wait for them, with their identifier in the upper half; 0: nothing
    std::atomic<uint32_t> m_uMoved{ 0 };
    std::atomic<uint64_t> m_auLater[40] = {};
    bool setLater(int id, int iValue); // true: this is the audio thread
    bool waitsForMenu(int id) const;
    bool bringsNewMode(int idMenu, int iValue, int iSource) const;
    void setWhatSounds(int id, int iValue);

    std::shared_ptr<SampleImport> m_pImport; // the one that runs
    std::string m_sImportPath;
    unsigned m_uStaleSources = 0;                // a bit for each source whose mode needs another analysis
    unsigned m_uChanged = 0, m_uModeChanged = 0; // sources whose new mode or effect comes when the import ends
};

} // namespace QuasarSharedLib2
