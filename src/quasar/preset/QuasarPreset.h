#pragma once
#include "quasar/preset/partials/QuasarAdditiveUtils.h"
#include "quasar/preset/settings/QuasarSettings.h"
#include "quasar/preset/zones/DataProviders.h"
#include <array>
#include <mutex>
#include <span>
#include <utility>

inline namespace vxdsp {
class AudioAssetRef;
class QuasarProgressBar;
class QuasarProgressBarDrawer;
class __KolxDictionary;
struct ZoneKeyMarkers;
enum AudioAssetType : int;
enum ContentType : int;
enum KAZoneStartControllerID : int;
enum KAZoneTrigger : int;
}

namespace QuasarAudioLib2 {
class FileIO;
class QsaFile;
}

namespace QuasarSharedLib2 {

class PerformAssignment;
class QuasarLoadManager;
class QuasarSaveManager;
class QuasarZone;
struct ConvolutionWaveformInfo;
struct EffectParameterInfo;
struct PresetLoad;
struct ShapeData;
struct SlotPlace;
enum QuasarLoadError : int; // 0: none
typedef std::vector<std::vector<int>> RoutingList;

// A parameter as it was before an edit
struct ChunkParamEntry
{
    enum EKind : uint8_t { kInt, kFloat, kText };
    uint32_t m_uID = 0;
    EKind m_eKind = kInt;
    int m_i = 0;
    float m_f = 0;
    std::string m_sText;
};

// The choices of the simple page; their numbers are those of the menus
enum SimplePolyphonyMode : int { kPolyphonyLegato, kPolyphonyMono, kPolyphonyCustomized = 17 }; // 2 to 16: voices
enum SimpleArpTriggerMode : int { kSimpleArpOn, kSimpleArpOff = 7, kSimpleArpCustomized };
enum ArpStepModes : int;

// What clear resets besides the sound
struct ClearOptions
{
    bool m_bPerformOctave = false;
    bool m_bSearch = false;        // in the preset browser
    bool m_bDefaultGroups = false; // zones join their source's default group
    bool m_bSnapshotMode = false;
    bool m_bRefresh = false; // shell and host show all parameters anew
    bool m_bMidi = false;
    bool m_bQuality = false;
};

// A preset: the sound, and everything that edits, loads, saves and names it. One class with many operations; each
// subject has its section here and its .cpp files in a folder of its own.
//
// Hold m_Mutex to change data that the engine reads. The instrument is silent meanwhile: prepare new data aside, hold
// the mutex for the exchange only, and free the old data afterwards. Order of the mutexes: m_GroupMutex, m_EditMutex,
// m_Mutex.
class QuasarPreset : public QuasarSettings,
                     public QuasarAdditiveUtils,
                     public ZoneDataReader,
                     public ZoneDataWriter,
                     public WarpMarkerDataProvider,
                     public SpectralDataProvider
{
public:
    typedef QuasarAudioLib2::Envelope Envelope;
    typedef QuasarAudioLib2::WarpPoints WarpPoints;
    typedef QuasarAudioLib2::ZoneAdditiveData ZoneAdditiveData;
    typedef QuasarAudioLib2::ZoneSpectralData ZoneSpectralData;

    explicit QuasarPreset(QuasarShellInterface* pShell); // on the heap: it takes more than half a megabyte
    ~QuasarPreset() override;

    mutable std::recursive_mutex m_GroupMutex; // zones' groups
    mutable std::recursive_mutex m_EditMutex;  // zones and their analysis
    mutable std::recursive_mutex m_Mutex;      // data that the engine reads; the shell tries to lock it for each block

    // Takes m_EditMutex and m_Mutex, in their order
    struct EditLock
    {
        explicit EditLock(QuasarPreset const& preset) : m_Edit(preset.m_EditMutex), m_Audio(preset.m_Mutex) {}
        std::unique_lock<std::recursive_mutex> m_Edit, m_Audio;
    };
    struct FullLock // all three
    {
        explicit FullLock(QuasarPreset const& preset) : m_Group(preset.m_GroupMutex), m_Rest(preset) {}
        std::unique_lock<std::recursive_mutex> m_Group;
        EditLock m_Rest;
    };

    // --- The whole preset: QuasarPreset.cpp, modulation/ClearPreset.cpp
    virtual void clear(ClearOptions const& options);
    void clearToInitialState() override;
    int getPlugInSubID() const { return m_iPlugInSubID; }
    // Whether the sound that was loaded last was made in the sample instrument; true only once for each sound
    bool takeOfSampleInstrument() { return std::exchange(m_bOfSampleInstrument, false); }
    virtual void importToAllSources(std::string const&, bool, long, long) override {}
    virtual void postSetSettings(std::string const&) override {}

    void readSystemFeatures(); // copies the features that the preset needs
    void purgeUnusedAssets();
    void prepareSpectra(); // before new sounds are played; not on the audio thread

    // --- Names and menus of parameters: parameters/
    // bDisplay: the name that is shown; otherwise the key, or for parameters of effects a name that depends on the
    // effect. bContext: with the effect's slot, the filter and the source
    std::string getParamName(int id, bool bDisplay, bool bShort, bool bContext) override;
    std::string getPrefixAndRemoveFromName(std::string& sName) override;
    std::string getParamCSDisplayName(int id, int iSlot) override;
    std::string getParamLabel(int id) override;
    std::string getUnmodifiedParamName(int id);
    std::string getLabelStringWithFilterCheck(int id);
    std::string getCategoryName(QuasarParamCategory eCategory) override;
    void setCategoryName(QuasarParamCategory eCategory, std::string const& sName);
    void setEffectCategoryName(int iRack, int iSlot, std::string const& sEffect);
    // The names in the menu of modulation targets, by identifier. They are made anew each time, because they depend on
    // filters and effects.
    std::vector<std::string> getModulatableParameterNames();
    void updateModulatableParameterNames(); // tells editors that the names have changed
    std::string getAutoGeneratedName(int iLabel);
    void updateHostParameterList();
    bool isParamHidden(QuasarParamID id) override;
    bool isParamItemEnabled(QuasarParamID id, int iItem) override;
    bool isParamItemVisible(QuasarParamID id, int iItem) override;
    void getParamMinMax(int id, float& fMin, float& fMax, bool bMaster) override;
    virtual int getParamStringTable(QuasarParamID id, char const* const** ppTable);
    void getParamItemValues(QuasarParamID id, std::vector<std::string>& vItems) override;
    virtual int getValueCount(QuasarParamID id);
    virtual bool getQuickHelpID(QuasarParamID id, unsigned short& uTable, unsigned short& uGroup,
                                unsigned short& uEntry, std::string& sFilter);
    void createQuickHelpFilterExtension(QuasarParamID id, std::string& sExtension);
    int mapParamPosToVal(QuasarParamID, int iPosition) override { return iPosition; }
    int mapParamValToPos(QuasarParamID, int iValue) override { return iValue; }

    // --- Values of parameters: parameters/. The first ones limit nothing and apply no rules, but they load files,
    // exchange effects and run the commands of menus. False: there is no such value
    virtual bool getIntParamValue(QuasarParamID id, int* pValue);
    virtual bool getBoolParamValue(QuasarParamID id, bool* pValue);
    virtual bool getFloatParamValue(QuasarParamID id, float* pValue);
    virtual bool getStringParamValue(QuasarParamID id, std::string* pValue);
    virtual void setIntParamValue(QuasarParamID id, int iValue);
    virtual void setBoolParamValue(QuasarParamID id, bool bValue);
    virtual void setFloatParamValue(QuasarParamID id, float fValue);
    virtual void setStringParamValue(QuasarParamID id, std::string const& sValue);
    int getIntParamValue(QuasarParamID id) override;
    bool getBoolParamValue(QuasarParamID id) override;
    float getFloatParamValue(QuasarParamID id) override;
    float getParamDefaultFloat(QuasarParamID id) override;
    void setParamToDefault(QuasarParamID idFirst, QuasarParamID idLast = QuasarParamID(0)); // 0: only the first
    void setIntViaFileList(QuasarParamID id, int iIndex, bool bWithPrefix);
    int getIntFromFileList(QuasarParamID id, bool bWithPrefix);
    int placeInFileList(QuasarParamID id, std::string sFile, bool bWithPrefix);
    // For hosts and editors. Setting a value limits it, applies the parameter's rule and marks the setting changed
    float getParamFloat(int id, bool bMaster) override;
    void setParamFloat(int id, float fValue, bool bMaster, EventSource eSource) override;
    int getParamInt(int id, bool bMaster) override;
    void setParamInt(int id, int iValue, bool bMaster, EventSource eSource) override;
    std::string getParamString(QuasarParamID id, float fValue, bool bMaster) override; // -1: the current value
    void setParamString(QuasarParamID id, std::string const& sText, bool bMaster, EventSource eSource) override;
    float convertStringToValue(QuasarParamID id, std::string const& sText) override; // -1: the text can't be read
    float getParamModulatedDisplayValue(int id, bool bWithoutVoices) override;
    QuasarParamID getParamIDResolvingCurrSource(QuasarParamID id, bool bMorphMaster);
    virtual void postSetParam(QuasarParamID id, bool bChanged);
    void displayDepth(float fValue, std::string& sText, std::string& sUnit);
    float convertDepth(float fNumber);
    void displayPerformValue(int iControl, float fValue, std::string& sText, std::string& sUnit);
    // The position at which the control shows sText, or the nearest
    float convertPerformValue(int iControl, std::string const& sText);
    float convertParamToAhdsrLfoTimeWithSync(float fValue, float fBPM) override;
    float getMappedFrequencyFromMidiPitch(float fPitch);

    // --- Control signals of parameters: parameters/
    ControlSignal* getCSParamValue(QuasarParamID id, bool bTarget); // bTarget: CS…Cur decide which modulator is meant
    ControlSignal* getCSParamValue(QuasarParamID id) override;
    // iIndex: number of the modulator; -1: the current one. iSlot, iSubSlot: goes on to the depth of this slot, and to
    // the depth of a slot of that depth; -1: no further, or with bTarget and without bNoNesting to the depth that is
    // being edited. Null: there is no such signal.
    virtual ControlSignal* getControlSignal(QuasarParamID id, bool bTarget, int iIndex, int iSlot, int iSubSlot,
                                            bool bNoNesting);
    ControlSignal* getEffectControlSignal(int id);
    QuasarParamID getParamIDResolvingCurrMod(QuasarParamID id);
    QuasarParamID checkModulationIndex(QuasarParamID id, int& iIndex);
    int getCurrentParamIndex(QuasarParamID id, bool bTarget);
    void setCurrentParamIndex(QuasarParamID id, int iIndex, bool bTarget);
    void updateAllIndexedParams();
    bool isModBiPolar(int iType, int iIndex) const;
    void getMidiCtrlBiPolar(bool* pFlags) const override;
    bool isEffectParmAControlSignal(QuasarParamID id);
    int getCurrentModulationTarget() override { return CSCur; }

    // --- Filters and effects as their knobs show them: parameters/
    int getFilterTypeForParam(int id, bool& bFilterOn); // -1: it belongs to no filter
    std::string getFilterDisplayName(std::string& sName, int id, bool bKeepPrefix, bool bWithSource);
    void getFilterParamString(int id, float fValue, std::string& sText, int iFilterType);
    float convertFilterParamString(int id, float fNumber, std::string const& sText, int iFilterType);
    std::string getEffectParamString(bool bAuto, int iRack, int iSlot, int iPlace, float fValue);
    float convertEffectParamValue(bool bAuto, int iRack, int iSlot, int iPlace, std::string const& sText);
    std::string getEffectParamDisplayName(bool bAuto, int iRack, int iSlot, int iPlace, bool bWithPrefix);
    std::string getAdditiveEffectParamName(AdditiveEffectType eType, int iPlace, int iSource, bool bWithPrefix,
                                           bool bWithSource) override;
    std::string getSpectralEffectParamName(SpectralEffectType eType, int iPlace, int iSource, bool bWithPrefix,
                                           bool bWithSource) override;
    float getAdditiveEffectParamDefaultValue(int iSource, int iParam, int iType) const; // type -1: the slot's
    float getSpectralEffectParamDefaultValue(int iSource, int iParam, int iType) const;

    // --- Undo of edits: parameters/
    bool beginEdit(int id) override;
    bool endEdit(int id) override;
    void createUndoParam(QuasarParamID id);
    void addUndoParam(QuasarParamID id);
    void saveUndoStep();
    bool hasUndoParamChanged();
    void forgetUndo();
    void saveUndoParamChunk(QuasarAudioLib2::FileIO& io);
    bool restoreUndoParams(std::vector<ChunkParamEntry> const& vEntries);

    // --- Modulation slots: modulation/Routings.cpp
    int addNewModulator(ModType eType); // its index; -1: there is no room
    bool modulatorExists(ModType eType, int iIndex);
    int modSlotsForCurrentCSLevel();
    // A signal is given by its parameter, the number of the modulator that has it (iIndex), and the slots whose depths
    // lead to it (-1: none). Answers the slot; -1: there is none.
    int setModulatorType(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, ModType eType, int iSource, int iSlot);
    void removeModulatorFromCS(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, ModType eType, int iSource);
    // While a depth is being edited, -1 for iIndex and iSlot0 means that depth, unless bNoNesting is set
    bool getModulationSettings(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, int iSlot, bool& bActive,
                               ModType& eType, int& iSource, float& fDepth, int& iModMap, bool bNoNesting);
    void setModmapForModulator(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, int iSlot, int iModMap);
    void clearModulation(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, bool bUpdateCache);
    int swapModulator(ModType eTypeA, int iSourceA, ModType eTypeB, int iSourceB);
    // Entries: parameter, number of its modulator (always -1), the two slots that lead to the depth (-1: none), slot.
    // Type or source -1: any.
    int getModulatedParams(ModType eType, int iSource, RoutingList& vEntries);
    int getModulatedParams(ModType eType, int iSource, std::vector<std::pair<int, int>>& vParams);
    void findRoutings(int iType, int iSource, std::vector<SlotPlace>& vPlaces); // adds them to vPlaces
    int getModMapParams(int iModMap, RoutingList& vEntries); // maps count from 1 here; entries have no last slot
    void getAllControlSignals(std::vector<ControlSignal*>& vSignals);
    void getModulatorDisplayData(ModType eType, int iSource, float* pValues, float* pInputs);
    void updatePerformModulationCache(); // also counts the uses of envelope followers; call it after each edit of slots
    void updateEnvFollowerUse() { updatePerformModulationCache(); }
    RoutingList performModulation(int iControl) const; // what the control drives
    bool isEnvFollowerOn(int iFollower) override;
    bool isEnvFollowerInUse(int iFollower) override;
    unsigned getModulatingArpPatterns() override { return m_uModulatingArpPatterns; }

    // --- Removing modulation, modulation maps: modulation/RemoveModulation.cpp, modulation/ModMaps.cpp
    // bFold: targets keep the value that a control gave them
    void removeModulation(ModType eType, int iSource, bool bFold);
    bool deleteLastModulatorOfType(ModType eType);
    void copyModulation(ControlSignal* pFrom, ControlSignal* pTo, bool bDepths, bool bClearSurplus);
    void applyFactorToDepthOfModulation(ModType eType, int iSource, float fFactor, bool bBipolar);
    float getModMapValue(int iModMap, float f) const; // iModMap counts from 1
    void setModMap(int iModMap, Envelope const& curve);
    void clearModMap(int iModMap);
    void removeModMap(int iModMap); // from all slots; iModMap counts from 1
    bool deleteLastModMap();
    void removeUnreferencedModulators(ModType eType);
    int countModMapUsers(int iModMap); // slots, and sources whose partials or spectra it shapes; counts from 1
    void removeUnreferencedModMaps();
    void removeUnusedModulation();

    // --- Modulators: modulation/Modulators.cpp
    void clearLfo(int iLfo);
    void clearAhdsr(int iAhdsr);
    void clearMseg(int iMseg);
    void clearSeq(int iSeq);
    void clearEnvFollower(int iFollower);
    void clearArp(int iArp);
    void clearArp();
    void clearArpSteps(int iArp, int iPattern, int iSteps);
    void setMsegEnv(int iMseg, Envelope const& curve);
    void setSeqValue(int iSeq, int iStep, float fValue, SeqMode eMode);
    void setSeqTie(int iSeq, int iStep, bool bTie);
    bool isArpeggiated();
    bool resetPolyPB(int iNote) override;
    SimplePolyphonyMode getSimplePolyphonyMode();
    void setSimplePolyphonyMode(SimplePolyphonyMode eMode);
    SimpleArpTriggerMode getSimpleArpTriggerMode();
    void setSimpleArpTriggerMode(SimpleArpTriggerMode eMode);

    // --- Effect racks: modulation/EffectRacks.cpp. bLegacy: parameters as presets before version 109 have them
    void setEffectType(int iRack, int iSlot, EffectType eType, bool bLegacy);
    // After the engine has prepared it; with m_Mutex held
    void insertEffect(int iRack, int iSlot, EffectType eType, bool bLegacy);
    // Call it before new amplifiers are inserted. Amplifiers of old sounds have another law for their gain (LegEfAmp),
    // which all amplifiers and their automation share. It ends here, unless an old amplifier is left. iRack, iSlot:
    // where the new ones replace old ones; -1: everywhere. bFit: the new ones fit into the old law, so it also stays
    // for the ones that they replace.
    void beforeNewAmplifiers(int iRack, int iSlot, bool bFit);
    void setEffectParamsToDefault(int iRack, int iSlot, bool bLegacy);
    void clearEffect(int iRack, int iSlot);
    void clearEffects();
    void clearEffects(int iRack);
    void swapEffects(int iRack, int iSlotA, int iSlotB);
    void copyEffectParams(int iRack, int iFrom, int iTo);
    void randomizeEffects(int iRack);
    void setConvRevEnv(int iRack, int iSlot, Envelope const& curve);
    void getConvRevEnv(int iRack, int iSlot, Envelope& curve);
    void clearConvRevEnv(int iRack, int iSlot);
    void setWaveshaperEnv(int iRack, int iSlot, Envelope const& curve, bool bReset);
    void getWaveshaperEnv(int iRack, int iSlot, Envelope& curve);
    void clearWaveshaperEnv(int iRack, int iSlot);

    // --- Performance controls and snapshots: modulation/PerformControls.cpp, PerformValues.cpp, AssignControls.cpp,
    // Snapshots.cpp
    bool assignPerformKnob(int iControl, char const* pLabel, std::vector<ControlSignal*> vTargets, float fDepth);
    bool assignPerformKnob(int iControl, char const* pLabel, ControlSignal& target, float fDepth);
    bool isPerformKnobLabel(std::string const& sText);
    bool isAssignedToPerformKnob(ControlSignalCSD const* pSignal);
    void autoAssignPerformControls(bool bResetAll, int iTarget, bool bTremolo, bool bColumn);
    bool autoAssignPerformEffectsParam(int iControl);
    void autoAssignMidiCtrlToLPFilters(int iController, float fAmount);
    int findSuitableMidiCtrlIndexForController(int iController);
    bool addMidiCtrlModToCS(ControlSignal* pSignal, int iSource, float fDepth, bool bSigned);
    void computePerformWeightsFromXY(float* pWeights, float fX, float fY) override;
    float getPerformValue(int iControl);
    float getPerformVolumeValue();
    void computePerCurFromXY(bool bUpdateValues, int idTarget); // -1: all; else a control's parameter or kPerVol
    void computePerXYFromCur(bool bUpdateValues, int idTarget);
    void setRemixPadPerformValueFromCurrentValue(int iControl); // iControl: a control, or kPerVol
    void initialiseSnapshots(bool bRandomise, bool const* pControls, bool const* pSnapshots);
    void storeSnapshot(int iSnapshot); // -1: the current one
    void swapSnapshots(int iA, int iB);
    float getMaxValueForSnapshotOne(ControlSignal* pSignal, bool bBipolar) const;
    void clearPerform(bool bResetOctave, bool bFold, bool bRestoreMode);
    void invertPerformKnob(int iControl);
    void swapPerformKnobs(int idA, int idB);
    void updatePerformControlsInSampleQuasarPreset() override;

    // --- Morphing and random changes: modulation/Morph.cpp, Chance.cpp, Randomize.cpp
    void clearMorph();
    void randomizeMorph(std::string& sDescription);
    double gaussian(); // mean 0, deviation 1, from m_uRandom
    uint32_t nextRandom();
    float uniform(); // 0 to 1, without 1
    int randomIndex(int iCount);
    float vary(float fValue, float fDeviation, float fMin = 0.0f, float fMax = 1.0f);
    void randomize(std::string& sCategory);
    void randomizeCS(ControlSignal& signal, float fDeviation);
    void randomizeLfo(int iLfo);
    void randomizeAhdsr(int iAhdsr);
    void randomizeEnvFollower(int iFollower);
    void randomizeMseg(int iMseg);
    void randomizeSeq(int iSeq);
    void randomizeArp(int iPattern, ArpStepModes eLane);
    void randomizeSource(int iSource);

    // --- Zone groups and start conditions: zones/
    int getNumGroups(int iSource) const;
    std::shared_ptr<KAZoneGroup> getGroup(int iSource, int iGroup) const;
    int getGroupIndex(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup) const;
    int getZoneGroupIndex(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup) const;
    int getZoneGroupIndex(int iSource, int iZone) const;
    void setZoneGroupIndex(int iSource, int iZone, int iGroup);
    void setZoneGroup(int iSource, int iZone, std::shared_ptr<KAZoneGroup> const& pGroup);
    std::shared_ptr<KAZoneGroup> addGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup);
    std::shared_ptr<KAZoneGroup> getDefaultGroup(int iSource);
    std::shared_ptr<KAZoneGroup> createNewGroup(int iSource, KAZoneTrigger eTrigger, int iRoundRobin, int iKeyswitch);
    std::shared_ptr<KAZoneGroup> getGroupMatching(int iSource, KAZoneTrigger eTrigger, int iRoundRobin, int iKeyswitch);
    void removeGroup(int iSource, int iGroup);
    void clearGroups(int iSource);
    void clearZones(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup, bool bWholePreset);
    bool hasIntKeyswitches(int iSource) const;
    void getMIDIKeyswitches(int iSource, std::vector<int>& vNotes);
    void setZoneSeqPosition(int iSource, int iZone, int iPosition);
    void setZoneSwitchLast(int iSource, int iZone, int iNote);
    void setZoneController(int iSource, int iZone, KAZoneStartControllerID eController, float fFrom, float fTo);

    // --- Zones of a source: zones/
    // vZones gets the old zones in return: free them later
    void replaceZones(int iSource, std::vector<std::shared_ptr<KAZone>>& vZones);
    void keepForNotes(int iSource, std::span<std::shared_ptr<KAZone> const> zones); // zones that are being deleted
    void setNumZones(int iSource, int iCount, bool bEqualise);
    void ensureAtLeastOneZone(int iSource);
    void clearZone(int iSource, int iZone, std::shared_ptr<KAZoneGroup> const& pGroup, bool bWholePreset);
    void deleteZone(int iSource, int iZone);
    std::shared_ptr<QuasarZone> getCurrentZone(); // of the current source
    std::string getZoneName(int iSource, int iZone);
    std::string getZoneDisplayName(int iSource, int iZone);
    void updateZoneEndPoint(int iSource, int iZone, bool bFullLoop, bool bFitMarkers, bool bFromZero);
    int getZoneLoopStartIndex(int iSource, int iZone);
    int getZoneLoopEndIndex(int iSource, int iZone);
    int getZoneLoopStartMarker(int iSource, int iZone) override { return getZoneLoopStartIndex(iSource, iZone); }
    int getZoneLoopEndMarker(int iSource, int iZone) override { return getZoneLoopEndIndex(iSource, iZone); }
    void setZoneLoopStartIndex(int iSource, int iZone, int iMarker);
    void setZoneLoopEndIndex(int iSource, int iZone, int iMarker);
    void setZoneLoopMode(int iSource, int iZone, LoopMode eMode);
    void setZoneLoopXFade(int iSource, int iZone, float fLength);
    void setZoneLoopXFadeEnable(int iSource, int iZone, bool bOn);
    int getSourceLoopMode(int iSource) const override;
    void setSourceLoopMode(int iSource, LoopMode eMode);
    int findSourceWithZones();
    void fixAllLoopMarkers();
    void updateSoloState(int iSource, bool bSolo);
    void updateSoloStatesFromSourceEnable(QuasarParamID id);
    void resetSoloStates();
    int endSolo();                                // sources are on as before. Answers the one that was alone; -1: none
    bool switchBehindSolo(int iSource, bool bOn); // takes effect when the solo ends; false: there is none
    bool isLayered();
    void setPerSourceVoiceMode(int iMode) { PerSrcVc = iMode; }

    // --- Sound and analysis of zones: zones/
    std::shared_ptr<ZoneAdditiveData> getZoneAdditiveData(int iSource, int iZone) override;
    int getZoneAdditiveNumPartials(int iSource, int iZone) const override;
    Envelope* getZoneAdditivePartial(int iSource, int iZone, int iPartial) const override;
    float getZoneAdditiveStartPhase(int iSource, int iZone, int iPartial) const override;
    int getZoneAdditiveAnalysisPitch(int iSource, int iZone) const override;
    float getZoneAnalysisCents(int iSource, int iZone) const override;
    Envelope* getZonePitchOffset(int iSource, int iZone) const override;
    Envelope* getZoneOriginalPitchOffset(int iSource, int iZone) const override;
    std::shared_ptr<ZoneSpectralData> getZoneSpectralData(int iSource, int iZone) override;
    bool isZoneLegacySpectral(int iSource, int iZone) override;
    Envelope* getZoneFormants(int iSource, int iZone, float** ppData) override;
    QuasarAudioLib2::AudioFile* getGranularData(int iSource, int iZone) override;
    void setZonePitchOffset(int iSource, int iZone, Envelope const& envelope);
    void setZoneOriginalPitchOffset(int iSource, int iZone, Envelope const& envelope);
    void setZoneSoundIsPitched(int iSource, int iZone, bool bPitched);
    void setZoneAdditiveStartPhase(int iSource, int iZone, int iPartial, float fPhase);
    void setZoneAdditivePartial(int iSource, int iZone, int iPartial, Envelope const& envelope);
    void setZoneAdditiveNumPartials(int iSource, int iZone, int iPartials);
    Envelope* getZoneAdditivePartials(int iSource, int iZone); // all 600
    float getZoneAdditiveDuration(int iSource, int iZone) const;
    void createEmptyAdditivePartials(int iSource, int iZone, int iCount, float fLevel);
    void clearZoneAdditiveData(int iSource, int iZone, bool bClearPitch);
    void setZoneSpectralData(int iSource, int iZone, std::shared_ptr<ZoneSpectralData>& pData, bool bAddSpec,
                             bool bLeaveEditedFlag);
    bool hasSpectralData(int iSource);
    bool hasAdditiveData(int iSource);
    bool hasMissingData(int iSource);
    bool sourceHasAlignableAudio(int iSource);
    int refreshTimeAlignStatus();
    std::string getZoneSourceSampleFilename(int iSource, int iZone) override;
    bool getZoneSampleDetails(int iSource, int iZone, std::string& sPath, std::vector<long long>& vPositions) override;
    bool getZoneSamplePositions(int iSource, int iZone, long& lStart, long& lEnd, long& lFrames) override;
    bool setZoneSamplePositions(int iSource, int iZone, long lStart, long lEnd) override;
    float inferSampleTempo(int iSource) override;
    float unfoldTempo(float fCounted);
    AudioAssetRef getZoneSampleAsset(int iSource, int iZone, bool bNoSearch);
    float getZoneSampleRate(int iSource, int iZone);
    float getSoundDuration(int iSource, int iZone);
    double getZoneLength(int iSource, int iZone);
    void trimZone(int iSource, int iZone, double dStart, double dEnd);
    float getSourcePitchOffset(int iSource);
    void setAudioAsset(int iSource, int iZone, AudioAssetRef asset);
    void setMissingAudioAsset(int iSource, int iZone, std::string const& sPath, AudioAssetType eType);
    void setZoneAudioAssetFlag(int iSource, int iZone);
    void setZoneFilename(int iSource, int iZone, std::string const& sPath);
    void setZoneTransform(int iSource, int iZone, std::string const& sPath, PitchLockImportMode eMode, bool bReverse);
    std::string getZoneNameForAudioAsset(AudioAssetRef asset);
    std::string getZoneAudioFilename(int iSource, int iZone);
    std::string importedQSAFilename(int iSource, int iZone, std::string const& sPath);
    std::string getQsaSourceFilename(int iSource, int iZone);
    void setQsaSourceFilename(int iSource, int iZone, std::string const& sName);
    float getZoneOverallEnvelope(int iSource, int iZone, Envelope& envelope, float fStart, float fSpan, float fStep,
                                 float fEnd, float& fDuration, bool bAlways);
    void previewAudioFile(std::string const& sPath);
    void previewAudio(float const* pLeft, float const* pRight, int iFrames);
    void previewZonesStart(int iSource, std::vector<int> const& vZones, float fNote, int iVelocity);
    void previewZonesEnd();

    // --- Warp markers: zones/
    WarpPoints* getZoneWarpMarkers(int iSource, int iZone) override;
    int addZoneWarpMarker(int iSource, int iZone, double dTime);
    void equaliseZoneWarpMarkers(int iSource, int iZone);
    void setZoneWarpMarkers(int iSource, int iZone, WarpPoints const& markers);
    // Mirrors the markers for a sound that was reversed
    void reverseZoneWarpMarkers(int iSource, int iZone, WarpPoints const& markers, double dLength);
    void setWarpMarkersToNDivisions(int iDivisions);
    void computeWarpMarkers(int iSource, int iZone, ZoneKeyMarkers const& keys);
    bool needsFourMarkers(int iSource); // for a new zone: those that it may be morphed with have four
    void computeOtherWarpMarkers(int iSource, int iZone, bool bReset);
    void updateMorphingWarpMarkers(bool& bAnyMorphing);
    // Set by automation. The shell's OnCatchUp then updates morphed markers and effects, or calls
    // updatePerformModulationCache
    std::atomic<bool> m_bMorphDue{ false }, m_bRoutingsDue{ false };
    void resetMorphingWarpMarkers();

    // --- Sources: zones/
    void clearSource(int iSource, bool bWholePreset, bool bDefaultGroup, bool bClearGroups);
    void clearAdditive(int iSource);
    void initVATables(int iSource);
    bool initAdditiveForSource(int iSource, int iPartials, bool bRaiseOnly, bool bForceRaise, bool bSpare,
                               bool bKeepParams, bool bKeepZones, bool bSwitchOn);
    bool initSpectralForSource(int iSource, bool bSpare, bool bKeepParams, bool bLowerVolume, bool bKeepZones,
                               bool bSwitchOn);
    void initSourceForAnalysisType(TImportAnalysisType eType, bool bFormants, int iSource, bool bBoostSpectral,
                                   bool bFreshSource);
    virtual TImportAnalysisType analysisTypeForSource(int iSource, bool& bFormants);
    void setAdditiveEffectType(int iSource, int iSlot, AdditiveEffectType eType, bool bSkipSlaves);
    void setSpectralEffectType(int iSource, int iSlot, SpectralEffectType eType);
    void setAdditiveEffectToDefaults(int iSource, int iSlot, int iType);
    void setSpectralEffectToDefaults(int iSource, int iSlot, int iType);
    void updateMorphAdditiveEffectSlaveControls(int iSlot);
    void updateMorphSpectralEffectSlaveControls(int iSlot);
    // Slots of all effects that a source has of its own: three on partials, two on spectra
    static constexpr int kAdditiveSlots = 3, kSpectralSlots = 2, kEffectSlots = kAdditiveSlots + kSpectralSlots;
    typedef std::array<int, kEffectSlots> EffectTypes;
    typedef std::array<std::array<float, 4>, kEffectSlots> EffectValues;
    EffectTypes getEffectTypes(int iSource) const;
    void joinMorphedEffects();
    void joinMorphedEffects(int iSource, EffectTypes const& before);
    void outdateEffectValues(int iSource, int iSlot);
    void findGivenEffects(int iSource, bool bMorphed);
    bool isAdditiveEffectTypeInUse(int iType) const;
    void setSpectralFormantModmap(int iModMap);
    void setAdditiveFormantModmap(int iModMap);
    void resampleNoiseShapes();

    // --- Waves, tables and curves that the engine reads: zones/, text/ShapeFiles.cpp
    QuasarAudioLib2::SynthWaveform* getAdditiveShapeWaveform(int iSource) override;
    QuasarAudioLib2::SynthWaveform* getVAWaveform(int iSource) override;
    QuasarAudioLib2::SynthWaveform* getLfoWaveform(int iLfo) override;
    Envelope* getAdditiveEnvelope(int iSource) override;
    Envelope* getSpectralEnvelope(int iSource) override;
    float* getFormantCurve(int iSource, int iCurve) override;
    float* getGranularParams(int iSource) override;
    float* getVATableA(int iSource, int iIndex) override;
    float* getVATableB(int iSource, int iIndex) override;
    float* getVATableC(int iSource, int iIndex) override;
    void getVANoise(int iSource, float*& pLeft, float*& pRight, int& iFrames) override;
    void getAdditiveEffectAmpA(float** ppRows) override;
    void getAdditiveEffectAmpB(float** ppRows) override;
    void getAdditiveEffectPanA(float** ppRows) override;
    void getAdditiveEffectPanB(float** ppRows) override;
    void getAdditiveEffectPitchA(float** ppRows) override;
    void getAdditiveEffectPitchB(float** ppRows) override;
    void initAdditiveEffectTables();
    bool loadAdditiveOption(std::string const& sResource, float (*pTable)[600]);
    bool loadAdditiveShape(int iSource, std::string const& sPath);
    bool loadAdditiveAmpOption(int iSource, std::string const& sPath);
    bool loadAdditivePitchOption(int iSource, std::string const& sPath);
    bool loadAdditivePanOption(int iSource, std::string const& sPath);
    bool loadVAShape(int iSource, std::string const& sPath);
    bool loadNoiseShape(int iSource, std::string const& sPath);
    bool loadSpectralAmpOption(int iSource, std::string const& sPath);
    bool loadGranularWindow(int iSource, std::string const& sPath);
    bool loadFormantShape(int iSource, int iShape, std::string const& sPath);
    bool loadLfoShape(int iLfo, std::string const& sPath, float& fPeak);
    AudioAssetRef findLfoShape(std::string const& sPath); // a sine when there is no such file
    // With m_Mutex held. Answers the peak; the caller frees the old shape
    float setLfoShape(int iLfo, AudioAssetRef& shape);
    int computeLfoShapeMode(int iLfo);
    static bool loadCsv(std::string const& sPath, float* pValues, int iMaxCount);
    ConvolutionWaveformInfo* getConvolutionWaveformInfo(int iRack, int iSlot);
    bool convolutionWaveformLoad(int iRack, int iSlot, std::string const& sPath, std::string const& sReference);
    void convolutionWaveformUnload(int iRack, int iSlot, bool bNotify);
    void swapConvolutionWaveforms(int iRack, int iSlotA, int iSlotB);
    void convolutionUpdatePreRender(int iRack, int iSlot);
    bool getRealTimeDisplayData(int iSource, int* pSpectral, float const** ppSpectral, int* pAdditive, float* pFirst,
                                float* pSecond);

    // --- What editors see of the current source and zone: zones/CurrentZone.cpp
    int getCurrentSource() override { return QuasarSettings::getCurrentSource(); }
    bool isSourceBeingMorphed(int iSource, bool bRequireOn) const override
    {
        return QuasarSettings::isSourceBeingMorphed(iSource, bRequireOn);
    }
    using QuasarSettings::getCurrentZoneIndex;
    using QuasarSettings::getNumZones;
    using QuasarSettings::getZoneCoarseTune;
    using QuasarSettings::getZoneFineTune;
    using QuasarSettings::getZoneLoopMode;
    using QuasarSettings::getZonePan;
    using QuasarSettings::getZoneVolume;
    bool initAdditiveForSource(int iPartials, bool bRaiseOnly, bool bForceRaise, bool bKeepParams) override;
    void clearZoneAdditiveData(bool bClearPitch) override;
    bool isAdditiveResynthOn() override;
    void setSourceStereo(bool bStereo) override;
    void createEmptyAdditivePartials(int iCount, float fValue) override;
    void updateZoneEndPoint(bool bFullLoop, bool bFitMarkers, bool bFromZero) override;
    void setZoneImportImageFilename(std::string const& sName) override;
    void setZoneAudioAssetFlag() override;
    void setZoneAdditiveDataEdited() override;
    int getZoneAdditiveNumPartials() const override;
    void setZoneAdditiveNumPartials(int iPartials) override;
    Envelope* getZoneAdditivePartial(int iPartial) const override;
    void setZoneAdditivePartial(int iPartial, Envelope const& envelope) override;
    float getZoneAdditiveStartPhase(int iPartial) const override;
    void setZoneAdditiveStartPhase(int iPartial, float fPhase) override;
    Envelope* getZonePitchOffset() const override;
    void setZonePitchOffset(Envelope const& envelope) override;
    int getNumZones() override;
    int getCurrentZoneIndex() override;
    bool isCurrSourceVAOrAddVA() override;
    KAZone* copyZone(int iZone) const override;
    int getZoneRootKey(int iZone) override;
    int getZoneLowKey(int iZone) override;
    int getZoneHighKey(int iZone) override;
    int getZoneLowVelocity(int iZone) override;
    int getZoneHighVelocity(int iZone) override;
    float getZoneVolume(int iZone) override;
    float getZoneFineTune(int iZone) override;
    float getZoneCoarseTune(int iZone) override;
    float getZonePan(int iZone) override;
    int getZoneLoopMode(int iZone) override;
    int getZoneGroupIndex(int iZone) override;
    void callZoneDataReaderFunctor(ZoneDataReaderFunctor& functor) const override;
    void setCurrentZone(int iZone) override;
    void insertZone(KAZone const* pZone, int iGroup) override;
    void deleteZone(int iZone) override;
    void setZoneRootKey(int iZone, int iKey) override;
    void setZoneLowKey(int iZone, int iKey) override;
    void setZoneHighKey(int iZone, int iKey) override;
    void setZoneLowVelocity(int iZone, int iVelocity) override;
    void setZoneHighVelocity(int iZone, int iVelocity) override;
    void setZoneVolume(int iZone, float fVolume) override;
    void setZoneFineTune(int iZone, float fTune) override;
    void setZoneCoarseTune(int iZone, float fTune) override;
    void setZonePan(int iZone, float fPan) override;
    void setZoneLoopMode(int iZone, int iMode) override;
    void setZoneGroup(int iZone, int iGroup) override;
    void callZoneDataWriterFunctor(ZoneDataWriterFunctor& functor) override;
    int getMorphWarpMarkerSource(int iSource) override;
    WarpPoints* getCurrentZoneWarpMarkers() override;
    WarpPoints* getZoneWarpMarkers() const override;
    WarpPoints* getZoneWarpMarkers(int iSource) override;
    void setZoneWarpMarkers(WarpPoints const& markers) override;
    int addZoneWarpMarker(double dTime) override;
    void deleteZoneWarpMarker(int iMarker) override;
    int getZoneLoopStartIndex() override;
    void setZoneLoopStartIndex(int iMarker) override;
    int getZoneLoopEndIndex() override;
    void setZoneLoopEndIndex(int iMarker) override;
    bool getZoneLoopCrossfadeOn() override;
    void setZoneLoopCrossfadeOn(bool bOn) override;
    float getZoneLoopCrossfade() override;
    void setZoneLoopCrossfade(float fLength) override;
    void callWarpMarkerDataReaderFunctor(WarpMarkerDataFunctor& functor) const override;
    void callWarpMarkerDataWriterFunctor(WarpMarkerDataFunctor& functor) override;
    bool initSpectralForSource(bool bKeepParams) override;
    bool currentSourceHasSpectralData() override;
    bool hasStandardSpectralMode() override;
    std::shared_ptr<ZoneSpectralData> createNewSpectralData() override;
    std::shared_ptr<ZoneSpectralData> getZoneSpectralData(int iSource) override;
    std::shared_ptr<ZoneSpectralData> copySpectralData(std::shared_ptr<ZoneSpectralData> const& pData) override;
    void setZoneSpectralData(std::shared_ptr<ZoneSpectralData>& pData) override;

    // --- Presets as files and host chunks: text/
    QuasarLoadError load(std::string const& sPath, bool bForRandomizer, QuasarProgressBarDrawer* pDrawer);
    QuasarLoadError load(QuasarLoadManager& loader, QuasarProgressBarDrawer* pDrawer);
    bool save(std::string const& sPath, bool bFactory, bool bKeepAnalysisInPlace, bool bStampAuthor);
    bool save(QuasarSaveManager& saver);
    virtual int loadCustom(QuasarLoadManager&) { return 0; }
    virtual void preSaveCustom() {}
    virtual void saveCustom(QuasarSaveManager&) {}
    bool saveToHost(QuasarAudioLib2::FileIO& io, __KolxDictionary* pDictionary);
    QuasarLoadError loadFromHost(QuasarAudioLib2::FileIO& io, int64_t iHostFlags, __KolxDictionary* pDictionary);
    std::string getEffectivePresetName(std::string const& sName, std::string const& sPath) const;
    void validatePresetForSave(QuasarSaveManager& saver);
    // Numbers of a modulation slot's source
    static int convertControlSignalIDForSaveOrDisplay(int iType, int iID);
    static int convertControlSignalIDForLoadOrSet(int iType, int iID, bool bConvert);
    void getAllFilePaths(std::vector<std::string>& vPaths);
    bool setAllFilePaths(std::vector<std::string> const& vNew, std::vector<std::string> const& vOld, bool bRenameOnly);
    void parsePresetPath(std::string const& sPath, std::string& sName, std::string& sParent, std::string& sGrandparent,
                         std::string& sRoot);
    bool isInFactoryOrLegacyLocation(std::string const& sPath, ContentType eType) const;

    // --- Parts of presets, as files and as sections of a text: text/
    bool saveSource(int iSource, std::string const& sPath, bool bModulation);
    bool loadSource(int iSource, std::string const& sPath, bool bSearchDataLocation);
    bool saveEffects(std::string const& sPath, bool bModulation, bool bModulators, int iRack);
    bool loadEffects(std::string const& sPath, int iRack, float);
    bool saveEffect(int iRack, int iSlot, std::string const& sPath, bool bModulation);
    bool loadEffect(int iRack, int iSlot, bool bSetType, std::string const& sPath, EffectType eType);
    bool saveLfo(int iLfo, std::string const& sPath, bool bModulation);
    bool loadLfo(int iLfo, std::string const& sPath, float& fPeak);
    bool saveAhdsr(int iAhdsr, std::string const& sPath, bool bModulation);
    bool loadAhdsr(int iAhdsr, std::string const& sPath);
    bool saveMseg(int iMseg, std::string const& sPath);
    bool loadMseg(int iMseg, std::string const& sPath);
    bool saveSeq(int iSeq, std::string const& sPath, bool bModulation);
    bool loadSeq(int iSeq, std::string const& sPath);
    bool saveEnvFollower(int iFollower, std::string const& sPath, bool bModulation);
    bool loadEnvFollower(int iFollower, std::string const& sPath);
    bool saveModMap(int iModMap, std::string const& sPath);
    bool loadModMap(int iModMap, std::string const& sPath);
    bool saveArp(int iPattern, std::string const& sPath);
    bool loadArp(int iPattern, std::string const& sPath);
    bool saveZone(int iSource, int iZone, std::string const& sPath);
    bool loadZone(int iSource, int iZone, std::string const& sPath);
    bool saveSnapshot(int iSnapshot, std::string const& sPath);
    bool loadSnapshot(int iSnapshot, std::string const& sPath);
    std::string clipboardFilename(std::string const& sExtension); // shared by instances of one kind
    bool copySource(int iSource);                                 // to this instance's own: m_sSourceClipboard
    bool importMidiToSeq(std::string const& sPath, int iSeq, bool bVelocity, bool bNote);
    bool importMidiToArp(std::string const& sPath, int iPattern);
    int zpmMaxWrittenPartials(int iSource);

    bool saveSource(int iSource, QuasarSaveManager& saver, bool bModulation);
    QuasarLoadError loadSource(QuasarLoadManager& loader, int iSource, QuasarProgressBar* pBar, bool bLegacy);
    bool saveGroup(QuasarSaveManager& saver, std::shared_ptr<KAZoneGroup> const& pGroup);
    bool loadGroup(QuasarLoadManager& loader, int iSource, KAZoneGroup& group); // false: no line of it is there
    QuasarLoadError loadZone(QuasarLoadManager& loader, int iSource, int iZone, bool bLegacy);
    bool saveLfo(QuasarSaveManager& saver, int iLfo, bool bModulation, bool);
    bool loadLfo(QuasarLoadManager& loader, int iLfo, float& fPeak, bool bSyncedTimes, float);
    bool saveAhdsr(QuasarSaveManager& saver, int iAhdsr, bool bModulation);
    bool loadAhdsr(QuasarLoadManager& loader, int iAhdsr);
    bool saveMseg(QuasarSaveManager& saver, int iMseg, bool);
    bool loadMseg(QuasarLoadManager& loader, int iMseg);
    bool saveSeq(QuasarSaveManager& saver, int iSeq, bool bModulation, bool);
    bool loadSeq(QuasarLoadManager& loader, int iSeq);
    bool saveEnvFollower(QuasarSaveManager& saver, int iFollower, bool bModulation);
    bool loadEnvFollower(QuasarLoadManager& loader, int iFollower);
    bool saveModMap(QuasarSaveManager& saver, int iModMap);
    bool loadModMap(QuasarLoadManager& loader, int iModMap);
    bool saveArp(QuasarSaveManager& saver, int iArp, int iPattern);
    bool loadArp(QuasarLoadManager& loader, int iPattern, int iArp);
    // The whole section of modulators, behind the sources. pLfoPeaks: of the LFOs' shapes; iOldPatterns: how many
    // patterns of arpeggiators texts before version 105 announce here
    void saveModulators(QuasarSaveManager& saver);
    bool loadModulators(QuasarLoadManager& loader, float* pLfoPeaks, int& iOldPatterns);
    bool saveArps(QuasarSaveManager& saver, bool bModulation);
    bool loadArps(QuasarLoadManager& loader);
    bool saveEffects(QuasarSaveManager& saver, bool bModulation, bool bModulators, int iRack); // -1: all
    bool loadEffects(QuasarLoadManager& loader, float* pLfoPeaks, int iRack, bool bClearFirst, bool bSyncedTimes,
                     float);
    void saveEffect(QuasarSaveManager& saver, int iRack, int iSlot, bool bModulation);
    bool loadEffect(QuasarLoadManager& loader, bool bSetType, int iSlot, int iRack);
    bool saveConvRevEnv(QuasarSaveManager& saver, int iRack, int iSlot);
    bool loadConvRevEnv(QuasarLoadManager& loader, int iRack, int iSlot);
    bool saveConvRevFile(QuasarSaveManager& saver, int iRack, int iSlot);
    bool loadConvRevFile(QuasarLoadManager& loader, int iRack, int iSlot);
    bool saveWaveshaperEnv(QuasarSaveManager& saver, int iRack, int iSlot);
    bool loadWaveshaperEnv(QuasarLoadManager& loader, int iRack, int iSlot);

    // --- Old presets: legacy/
    void updateOldPreset(PresetLoad& load); // between its modulators and its extensions
    // Called while a source loads, at the points named here
    void updateOldSourceValues(QuasarLoadManager& loader, int iSource, bool bFilters); // before its groups
    void updateOldSourceElements(QuasarLoadManager& loader, int iSource);              // before its zones
    void updateOldSourceShapes(QuasarLoadManager& loader, int iSource);                // after its shapes
    void updateOldSourceEffects(QuasarLoadManager& loader, int iSource);               // before the engine gets them
    bool loadEffectsCompatibility(QuasarLoadManager& loader, float* pLfoPeaks, int iRack, bool bSyncedTimes, float);
    bool loadLegacyEffect(QuasarLoadManager& loader, EffectType eType, int iRack, int iSlot); // only its parameters
    void updateLegacySVFCutoff();
    void updateLegacyMoogGain();
    void updateSpectralLegacyFlags();
    void updateLegacyNoiseVolume();
    void switchOffLegacyArpMode();
    void switchArpLegacySource(int iArp);
    float getCSValueInInitialState(ControlSignal* pSignal);
    bool loadLegacyArp(QuasarLoadManager& loader, int iPattern, int iArp);
    bool loadFakeSeq(QuasarLoadManager& loader, bool);
    bool loadAutomationMaps(QuasarLoadManager& loader);
    bool loadMIDIMaps(QuasarLoadManager& loader);
    void setupLegacyArps(int iArp);
    int findMasterArp(ControlSignal* pSignal, float& fDepth);
    // Returns the patterns that the switches choose from
    std::vector<int> findArpSwitches(int iArp, ControlSignal* pSignal, float& fDepth);
    void convertRingModMixParameters();
    int envFollowerForSource(int iSource);
    void validateEnvFollowerSources();
    bool hasNewEnvFollowers();

    // --- Operations of the sample instrument, which do nothing here
    float calculateDisplayValueForPlayModeControl(QuasarParamID) override { return -1.0f; }
    void recalculateHandlePositions() override {}
    void clearSourcesAndModulation() override {}
    void clearMotionRecordingPartial(int) override {}
    float getMotionXPosForSource(int) override { return -1.0f; }
    float getMotionYPosForSource(int) override { return -1.0f; }
    float getMotionVolumeForSource(int) override { return -1.0f; }
    float getMotionDurationPos() override { return -1.0f; }
    int getModulatedParamID(int) override { return 0; }
    void notifyTouchedNote(bool, int) override {}
    void notifyTouchedAmp(bool, int) override {}
    void notifyMIDINote() override {}
    void releaseRecordMotion() override {}
    void stopRecordMotion() override {}
    bool isRecordingMotion() override { return false; }
    bool isMotionControlParam(int) override { return false; }
    void recordMotion() override {}
    float getMotionDurationScaled() override { return 0.0f; }
    void copyCurrentSourceToAll() override {}
    void clearCurrentSource() override {}
    void setDefaultSynthParamsForCurrentSource() override {}
    void copyCurrentSource() override {}
    void pasteCurrentSource() override {}
    std::vector<std::string> getSynthParamQuickHelpIDs() override { return std::vector<std::string>(4); }
    std::vector<std::string> getFilterParamQuickHelpIDs() override { return std::vector<std::string>(2); }

    // Expires with the preset, so that tasks for the main thread can tell whether it still exists
    std::shared_ptr<void> const m_pLifeSign = std::make_shared<char>();

    // === Data, by subject. Data that the engine reads only changes with m_Mutex held

    // The whole preset
    std::string m_sArtist;        // author of new presets
    uint32_t m_uRandom;           // state of the generator for all random numbers, which are drawn in a fixed order
    bool m_bReproducible = false; // always the same random numbers
    bool m_bMobileHost = false;
    // Another preset is partly loaded. The loader will tell the host what has changed
    TShared<bool> m_bLoading{ false };
    uint8_t m_uOtherElements = 0;   // of an old song: kMadeAnalog, kMadeNoise (OldPresets.h)
    int m_iDefaultSnapshotMode = 1; // of SnapUpd
    int m_iTimeAlignStatus = 0;     // 0 to 3
    // Each source's sound has a number: an import that was started for an earlier sound is dropped
    TShared<unsigned> m_auSounds[kQuasarSources] = {};
    TShared<bool> m_bImportAsksHost{ false }; // an import waits for the host's answer
    int m_iLegacyArps = 1;
    TShared<bool> m_aOnBeforeSolo[kQuasarSources] = {};
    EffectValues m_aGivenEffects[kQuasarSources] = {}; // values that count as never set; with m_Mutex held

    // The edit that is under way, with the parameters that chose the object that it edits; and files that commands
    // remember
    std::vector<ChunkParamEntry> m_vUndo;
    QuasarParamID m_eUndoParam = QuasarParamID(0);
    std::string m_sSourceClipboard, m_sCopiedSourceFile, m_sSeqMidiFolder, m_sArpMidiFolder;

    // Names of parameters
    CSharedText m_aCategoryNames[kNumQuasarCategories]; // empty: as in the table

    // Modulation
    RoutingList m_aPerformModulation[kPerformSources];       // what each control drives; changes with m_Mutex held
    TShared<int> m_aEnvFollowerUses[kQuasarModulators] = {}; // active slots; while a text loads, others, too
    TShared<unsigned> m_uModulatingArpPatterns{ 0 };
    TShared<bool> m_aEnvFollowerOn[kQuasarModulators] = {};
    TShared<bool> m_bEditorShowsFollower = false; // true: the current follower runs
    // SnapUpd 2: the snapshot that `pending` belongs to; the last is the volume's
    TShared<int> m_aActiveSnapshot[kPerformSources + 1] = {};
    TShared<int> m_iSongSnapshot = -1; // snapshot that automation chose last; -1: none yet
    std::string m_sToldAtLoad;         // the alert of the host's last load; empty: there was none

private:
    friend class PerformAssignment;

    // Parameters whose place doesn't depend on what is being edited: parameters/PresetValues.cpp
    struct TPlace;
    static TPlace const* places();
    // eType: a ParamType; null: none of these, or of another type
    template <class T> T* inPlace(int id, int eType) const;
    TPlace const* const m_pPlaces = places();

    std::unique_ptr<ShapeData> m_pShapes; // waves, windows and tables, as they were loaded

    // Zones. Lists and groups are made aside and exchanged; the caller frees what it gets back
    QuasarAudioLib2::QsaFile* qsaOf(int iSource, int iZone) const; // null: no analysis
    void replaceGroup(KAZone& zone, std::shared_ptr<KAZoneGroup> pGroup);
    void appendGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup);

    // Impulse responses of the convolution reverbs, latest first
    std::mutex m_WaveformMutex;
    std::vector<std::unique_ptr<ConvolutionWaveformInfo>> m_vConvolutionWaveforms;

    // Onsets in the sample that was last asked for
    struct OnsetList
    {
        std::string m_sFile;
        int64_t m_llFileTime = -1;
        unsigned m_uFrames = 0;
        std::vector<long long> m_vFrames;
    };
    std::mutex m_OnsetMutex;
    OnsetList m_Onsets;

    // Curves of the effects; the engine has copies of its own
    struct SlotCurves
    {
        std::shared_ptr<Envelope const> m_pConvRev, m_pWaveshaper;
    };
    SlotCurves slotCurves(int iRack, int iSlot);
    std::mutex m_CurveMutex; // held for the exchange of a pointer only
    SlotCurves m_aSlotCurves[kQuasarRacks][kQuasarRackSlots];

    ControlSignal* findSignal(QuasarParamID id, int iIndex, int iSlot0, int iSlot1);
    void replaceCurve(Envelope& curve, Envelope&& by); // for curves that the engine reads

    static constexpr int kVolumeBlock = kPerformSources;
    PerformValueBlock& performBlock(int i) { return i == kVolumeBlock ? performVolume : performValues[i]; }
    float mixSnapshots(int iBlock);
    void writeSnapshot(int iBlock, int iSnapshot, float fValue);
    void findNearestSnapshot();
    void updatePerformValues(int idTarget);

    int m_iPlugInSubID = 0;
    bool m_bOfSampleInstrument = false;
};

} // namespace QuasarSharedLib2
