#pragma once
#include "quasar/ParamIDs.h"
#include <string>

// What every parameter is: key, names, kind of value, default. Constant, so any thread may read it.
namespace QuasarSharedLib2 {

enum ParamType : uint16_t {
    kParamInt,       // menu item, count or number
    kParamBool,
    kParamFloat,     // 0 to 1
    kParamModulated, // 0 to 1, with a control signal
    kParamText,
    kParamEditor     // state of the editor
};

// How a value is shown; the texts are in ValueTexts.h. kShowRange and its variants are for effects and filters,
// kShowHzOrNote is for some knobs of filters.
// clang-format off
enum ParamDisplay : uint16_t {
    kShowByType, kShowList, kShowPercent, kShowFrom50, kShowBipolar, kShowPercentPlain, kShowDB, kShowLevelDB,
    kShowZoneDB, kShowDistortionGain, kShowAmplifierGain, kShowCompressorGain, kShowThreshold, kShowWaveshaperGain,
    kShowTime, kShowTimeMs, kShowGrainSize, kShowDuration, kShowBeats, kShowTempo, kShowNote, kShowHz, kShowOctaves,
    kShowCoarseTune, kShowCoarseTuneFine, kShowFormantShift, kShowSync, kShowRate, kShowArpRate, kShowArpLength,
    kShowGlide, kShowRemixRate, kShowDelayTime, kShowPhaserRate, kShowWait, kShowPhase, kShowSpeed, kShowFormantSize,
    kShowVowel, kShowPartials, kShowOscillators, kShowDepth, kShowPerform, kShowMorph, kShowFilter,
    kShowAdditiveEffect, kShowSpectralEffect, kShowEffect, kShowEffectSetting, kShowRange, kShowRangeInt,
    kShowRangeLog, kShowHzOrNote
};
// clang-format on

enum ParamFlags : uint16_t {
    kParamHasRule = 0x0001,    // postSetParam does something after it was set
    kParamFromOne = 0x0002,    // integers are stored from 1 on
    kParamLevel = 0x0004,      // modulation reaches down to 0
    kParamCutoff = 0x0008,     // follows keys by their pitch
    kParamModDepth = 0x0010,   // depth of a modulation slot of the current target
    kParamVersion = 0x0020,    // version of a filter: 0 in presets that have none
    kParamHidden = 0x0040,
    kParamMidi = 0x0080,
    kParamLimit = 0x0100,      // a limit for small devices
    kParamNumber = 0x0200,     // a number, no menu
    kParamOfModulator = 0x0400, // stands for the current modulator's, not the current source's
    kParamSampleInstrument = 0x0800
};

union ParamDefault
{
    constexpr ParamDefault(int i = 0) : m_i(i) {}
    constexpr ParamDefault(float f) : m_f(f) {}
    constexpr ParamDefault(char const* p) : m_p(p) {}
    int m_i;         // integers, booleans, editor
    float m_f;       // both kinds of floats
    char const* m_p; // texts
};

struct ParameterInfoRecord
{
    char const* key = "";  // in preset files; empty: never stored
    char const* name = ""; // may be empty
    char const* unit = "";
    uint16_t id = 0;
    // For a parameter that stands for one of the current source or modulator: that of source A or of modulator 1.
    // 0: for all others
    uint16_t currentSourceBaseID = 0;
    ParamType type = kParamEditor;
    ParamDisplay displayKind = kShowByType;
    uint16_t category = 0;
    int16_t source = -1; // -1: none
    uint16_t flags = 0;
    uint16_t valueCount = 0; // 0: continuous, or no fixed number
    ParamDefault defaultValue;
    uint32_t quickHelpID = 0; // 0: no help
};

constexpr int kNumQuasarParams = 9034;
struct TParameterTable
{
    ParameterInfoRecord m_aRecords[kNumQuasarParams]; // by ParameterIndex
    constexpr ParameterInfoRecord const& operator[](int i) const { return m_aRecords[i]; }
};
extern const TParameterTable g_parameterInfo;

// Identifiers have gaps, the table has none. -1: no parameter
constexpr int ParameterIndex(int id)
{
    int iBefore = 0;
    for (TQuasarParamRange const& range : kQuasarParamRanges) {
        if (range.Has(id))
            return iBefore + id - range.m_iFirst;
        iBefore += range.Count();
    }
    return -1;
}

inline ParameterInfoRecord const* getParameterInfoRecord(int id) // null: no parameter
{
    const int i = ParameterIndex(id);
    return i < 0 ? nullptr : &g_parameterInfo[i];
}

inline ParamType getParameterType(int id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord ? pRecord->type : kParamFloat;
}

QuasarParamID getParamIDByName(std::string const& sKey); // 0: there is none

// A parameter of an effect. The effect in a slot decides what the slot's places mean (QuasarEffectPlace).
struct EffectParameterInfo
{
    char const* key;
    char const* name;
    char const* unit;
    ParamType type;
    ParamDisplay displayKind;
    uint16_t flags;
    uint16_t valueCount;
    float defaultValue;
    float minValue, maxValue;
    float logBase = 0; // of kShowRangeLog
};

// Numbers the kinds of effects, without the second instances that old presets have
enum EffectTypeIndex : int { kNumEffectKinds = 17 };
EffectTypeIndex getEffectTypeIndex(int iEffectType); // 1 to 17; 0: no effect

// Null and 0: there is no such effect. An effect without such parameters has a pointer and 0.
EffectParameterInfo const* getEffectAutoParamsByIndex(EffectTypeIndex eIndex, int& iCount);
EffectParameterInfo const* getEffectNonAutoParamsByIndex(EffectTypeIndex eIndex, int& iCount);
EffectParameterInfo const* getEffectParameterInfo(int iEffectType, bool bAuto, int iPlace); // null: no such place

EffectType primaryEffectType(EffectType eType);                // 14 to 19 are second instances of others
int firstLegacyEffectAutoParam(EffectType eType, int& iCount); // 0: none
int firstLegacyEffectNonAutoParam(EffectType eType, int& iCount);
EffectType effectTypeForLegacyEffectParam(int id);  // kEffectNone: it isn't one
int placeOfLegacyEffectParam(int id, bool& bParam); // in a slot today; bParam: can be modulated. -1: it isn't one

// The kind of files that a parameter's menu lists; kNumResourceTypes: it lists none
ResourceType fileListParamToResourceType(int id);

// A parameter, together with the row of the effect in its slot
struct QuasarParameterInfo
{
    QuasarParameterInfo(int id, int iEffectType) // iEffectType: of the slot; anything outside the racks
        : record(getParameterInfoRecord(id))
    {
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
        if (place.m_iRack >= 0)
            effectInfo = getEffectParameterInfo(iEffectType, place.m_bParam, place.m_iPlace);
    }

    ParamType type() const { return effectInfo ? effectInfo->type : record ? record->type : kParamFloat; }
    int flags() const { return (record ? record->flags : 0) | (effectInfo ? effectInfo->flags : 0); }

    ParameterInfoRecord const* record = nullptr;
    EffectParameterInfo const* effectInfo = nullptr;
};
}
