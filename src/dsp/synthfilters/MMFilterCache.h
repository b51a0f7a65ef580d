#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include <optional>
#include <vector>

inline namespace vxdsp {

// The filter choices that a musician sees: a model and its mode. Settings store the numbers.
enum TypeAndMode : long {
    eType_LP2_SVF, eType_LP2_XP, eType_LP2_MG, eType_LP2_K20, eType_LP2_BQ, eType_LP2_BQ_BW, eType_LP2_Bee,
    eType_LP4_XP, eType_LP4_MG, eType_LP10_SVF, eType_BP2_SVF, eType_BP2_XP, eType_BP2_MG, eType_BP2_K20,
    eType_BP2_BQ_ZestFX, eType_BP2_Bee, eType_BP4_XP, eType_BP4_MG, eType_HP2_SVF, eType_HP2_XP, eType_HP2_MG,
    eType_HP2_K20, eType_HP2_BQ, eType_HP2_BQ_BW, eType_HP2_Bee, eType_HP4_XP, eType_HP4_MG, eType_HP10_SVF,
    eType_Bitcrusher, eType_Comb_PM, eType_Comb_Neg, eType_Comb_Pos, eType_Compressor, eType_FM, eType_Formant,
    eType_Mech, eType_Notch, eType_Peaking, eType_RingMod, eType_Tube, eType_Downsample, eType_BP2_BQ,
    eType_Quasar_BitRed, eType_Quasar_BitRedLegacy, eType_Quasar_Mech, eType_Quasar_Tube,
    eType_Quasar_Peaking_Legacy, eType_Quasar_Notch_Legacy, eType_4poleTV_LP6dB, eType_4poleTV_LP12dB,
    eType_4poleTV_LP18dB, eType_4poleTV_LP24dB, eType_4poleTV_LP6dB_fat, eType_4poleTV_LP12dB_fat,
    eType_4poleTV_LP18dB_fat, eType_4poleTV_LP24dB_fat, eType_StateVarTV_BP, eType_StateVarTV_HP,
    eType_StateVarTV_LP, eType_StateVarTV_Peak, eType_StateVarTV_Notch,
    kNumTypeAndModes
};

struct FilterSpec
{
    char const* name; // as menus show it; empty when no menu does
    char const* enumName;
    CMMFilterType::Type type;
    long mode;
    float resonanceGainComp;
};

// Keeps one model per type for its owner, so that switching back and forth creates no new ones. For control threads;
// the audio thread may only ask for models that exist, and use the look-ups of the table.
class CMMFilterCache
{
public:
    // The model for a choice, made when there is none of its type yet; null when the choice is unknown. A model
    // keeps the context, channels and range of the call that made it.
    CMMFilterType* GetFilter(long lTypeAndMode, CProcData& procData, long lChannels, float fFreqMin, float fFreqMax,
                             bool bLinearCutoff, long lCompatMode);
    // Takes ownership, and replaces the type's earlier model
    bool AddFilter(CMMFilterType* pFilter, CMMFilterType::Type eType);

    static FilterSpec const* GetFilterSpec(long lTypeAndMode);   // null when unknown
    static CMMFilterType::Type GetFilterType(long lTypeAndMode); // all ones when unknown
    static char const* GetName(long lTypeAndMode);               // "###" when unknown or without a name
    static char const* GetEnumName(long lTypeAndMode);           // "" when unknown
    static bool FilterNeedsBias(CMMFilterType::Type eType) { return CMMFilterType::NeedsBias(eType); }

private:
    CMMFilterType* m_apFilters[CMMFilterType::kNumTypes] = {};
    std::vector<std::unique_ptr<CMMFilterType>> m_vOwned; // replaced ones too: the audio thread may still run them
};
}
