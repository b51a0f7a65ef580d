#pragma once

inline namespace vxdsp {

constexpr int kNumFilterTypes = 39, kNumLegacyFilterTypes = 79; // both are stored in presets

// The types in the last part of the menu, in its order
enum EFilterType : int {
    kFilterBitcrusher = 26,
    kFilterCombPM,
    kFilterCombNeg,
    kFilterCombPos,
    kFilterCompressor,
    kFilterFM,
    kFilterFormant,
    kFilterMech,
    kFilterNotch,
    kFilterPeaking,
    kFilterRingMod,
    kFilterTube,
    kFilterDownsample
};

// Types that ring or sing at their cutoff, which therefore is a note
inline bool isTuned(int type)
{
    return type == kFilterCombPM || type == kFilterCombNeg || type == kFilterCombPos || type == kFilterFM ||
           type == kFilterRingMod;
}

// Types whose resonance has two sides and is neutral in the middle
inline bool isResonanceTwoSided(int type)
{
    return type == kFilterCombPM || type == kFilterFormant || type == kFilterPeaking;
}

// How a filter type is made
struct TFilterInfo
{
    int m_model;        // code of the filter model, see EFilterModel
    int m_mode;         // the model's response
    int m_oversampling; // 1 or 2
    int m_saturation;
};

enum EFilterModel : int {
    kModelBiquad,
    kModelBandPass,
    kModelComb = 5,
    kModelCombNeg,
    kModelRingMod,
    kModelStateVarOld, // these four are older numbers of the later models with the same names
    kModelMS20Old,
    kModelOTAOld,
    kModelLadderOld,
    kModelTube,
    kModelMech,
    kModelBitRed,
    kModelLadder,
    kModelMS20,
    kModelStateVar,
    kModelOTA,
    kModelFM,
    kModelSteep,
    kModelCombDamp,
    kModelCompressor,
    kModelBee,
    kModelDownsample
};

const TFilterInfo& getFilterInfo(int type);       // 0 to 38; anything else is type 0
const TFilterInfo& getLegacyFilterInfo(int type); // 0 to 78

// Without oversampling, the resonance of these types is limited to 0.8
inline bool isResonanceLimited(int type)
{
    const int iModel = getFilterInfo(type).m_model;
    return iModel == kModelOTAOld || iModel == kModelLadderOld || iModel == kModelLadder || iModel == kModelOTA;
}
}
