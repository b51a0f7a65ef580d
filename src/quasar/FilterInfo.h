#pragma once

constexpr int kNumFilterTypes = 39, kNumLegacyFilterTypes = 79; // both are stored in presets

// The last of the types, as their menu has them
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

// Those that ring or sing at their cutoff, so that it is a note
inline bool isTuned(int type)
{
    return type == kFilterCombPM || type == kFilterCombNeg || type == kFilterCombPos || type == kFilterFM ||
           type == kFilterRingMod;
}

// Those whose resonance has two sides, and does nothing in the middle
inline bool isResonanceTwoSided(int type)
{
    return type == kFilterCombPM || type == kFilterFormant || type == kFilterPeaking;
}

// What stands behind a filter type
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
    kModelStateVarOld, // these four are what the later ones are, under older numbers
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

// The devices that can't oversample limit the resonance of these to 0.8
inline bool isResonanceLimited(int type)
{
    const int iModel = getFilterInfo(type).m_model;
    return iModel == kModelOTAOld || iModel == kModelLadderOld || iModel == kModelLadder || iModel == kModelOTA;
}
