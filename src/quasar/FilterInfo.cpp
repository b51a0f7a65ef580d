#include "quasar/FilterInfo.h"

inline namespace vxdsp {

// Model, mode, oversampling, saturation
static constexpr TFilterInfo kFilters[kNumFilterTypes] = {
    { 17, 0, 2, 0 }, // LP 12dB Smooth
    { 18, 3, 2, 0 }, // LP 12dB Edgy
    { 15, 3, 2, 0 }, // LP 12dB Rich
    { 16, 0, 2, 0 }, // LP 12dB Sharp
    { 0, 0, 1, 1 },  // LP 12dB Clean
    { 23, 0, 2, 0 }, // LP 12dB Gritty
    { 18, 0, 2, 0 }, // LP 24dB Edgy
    { 15, 0, 2, 0 }, // LP 24dB Rich
    { 20, 0, 2, 0 }, // LP 60dB Smooth
    { 17, 1, 2, 0 }, // BP 6dB Smooth
    { 18, 4, 2, 0 }, // BP 6dB Edgy
    { 15, 4, 2, 0 }, // BP 6dB Rich
    { 16, 1, 2, 0 }, // BP 6dB Sharp
    { 1, 0, 1, 1 },  // BP 6dB Clean
    { 23, 1, 2, 0 }, // BP 6dB Gritty
    { 18, 1, 2, 0 }, // BP 12dB Edgy
    { 15, 1, 2, 0 }, // BP 12dB Rich
    { 17, 2, 2, 0 }, // HP 12dB Smooth
    { 18, 5, 2, 0 }, // HP 12dB Edgy
    { 15, 5, 2, 0 }, // HP 12dB Rich
    { 16, 2, 2, 0 }, // HP 6dB Sharp
    { 0, 2, 1, 1 },  // HP 12dB Clean
    { 23, 2, 2, 0 }, // HP 12dB Gritty
    { 18, 2, 2, 0 }, // HP 24dB Edgy
    { 15, 2, 2, 0 }, // HP 24dB Rich
    { 20, 1, 2, 0 }, // HP 60dB Smooth
    { 14, 0, 2, 0 }, // Bitcrusher
    { 21, 4, 2, 0 }, // Comb PM
    { 21, 1, 1, 0 }, // Comb Neg
    { 21, 0, 1, 0 }, // Comb Pos
    { 22, 0, 1, 0 }, // Compressor
    { 19, 1, 2, 0 }, // FM
    { 0, 6, 1, 0 },  // Formant
    { 13, 0, 2, 0 }, // Mech
    { 0, 8, 1, 1 },  // Notch
    { 0, 7, 1, 0 },  // Peaking
    { 7, 0, 2, 1 },  // Ring Mod
    { 12, 0, 2, 0 }, // Tube
    { 24, 0, 1, 0 }, // Downsample
};

// Filter types of presets before version 129
static constexpr TFilterInfo kLegacyFilters[kNumLegacyFilterTypes] = {
    // clang-format off
    {  0, 0, 1, 1 }, {  2, 0, 1, 2 }, {  1, 0, 1, 1 }, {  3, 0, 1, 2 }, {  0, 2, 1, 1 }, {  4, 2, 1, 2 },
    {  0, 6, 1, 0 }, {  0, 4, 1, 1 }, {  0, 3, 1, 1 }, {  5, 0, 1, 1 }, {  6, 0, 1, 1 }, {  7, 0, 2, 1 },
    { 12, 0, 2, 0 }, { 13, 0, 2, 0 }, { 14, 0, 2, 0 }, {  8, 0, 2, 0 }, {  9, 0, 1, 0 }, { 10, 3, 2, 0 },
    { 11, 3, 2, 0 }, { 10, 0, 2, 0 }, { 11, 0, 2, 0 }, {  8, 1, 2, 0 }, {  9, 1, 1, 0 }, { 10, 4, 2, 0 },
    { 11, 4, 2, 0 }, { 10, 1, 2, 0 }, { 11, 1, 2, 0 }, {  8, 2, 2, 0 }, {  9, 2, 1, 0 }, { 10, 5, 2, 0 },
    { 11, 5, 2, 0 }, { 10, 2, 2, 0 }, { 11, 2, 2, 0 }, {  8, 0, 1, 0 }, {  9, 0, 1, 0 }, { 10, 3, 1, 0 },
    { 11, 3, 1, 0 }, { 10, 0, 1, 0 }, { 11, 0, 1, 0 }, {  8, 1, 1, 0 }, {  9, 1, 1, 0 }, { 10, 4, 1, 0 },
    { 11, 4, 1, 0 }, { 10, 1, 1, 0 }, { 11, 1, 1, 0 }, {  8, 2, 1, 0 }, {  9, 2, 1, 0 }, { 10, 5, 1, 0 },
    { 11, 5, 1, 0 }, { 10, 2, 1, 0 }, { 11, 2, 1, 0 }, { 17, 0, 2, 0 }, { 16, 0, 2, 0 }, { 18, 3, 2, 0 },
    { 15, 3, 2, 0 }, { 18, 0, 2, 0 }, { 15, 0, 2, 0 }, { 17, 1, 2, 0 }, { 16, 1, 2, 0 }, { 18, 4, 2, 0 },
    { 15, 4, 2, 0 }, { 18, 1, 2, 0 }, { 15, 1, 2, 0 }, { 17, 2, 2, 0 }, { 16, 2, 2, 0 }, { 18, 5, 2, 0 },
    { 15, 5, 2, 0 }, { 18, 2, 2, 0 }, { 15, 2, 2, 0 }, {  0, 7, 1, 0 }, { 19, 0, 2, 0 }, { 20, 0, 2, 0 },
    { 20, 1, 2, 0 }, { 21, 0, 1, 0 }, { 21, 1, 1, 0 }, { 21, 2, 1, 0 }, { 21, 3, 1, 0 }, { 19, 1, 2, 0 },
    { 22, 0, 1, 0 },
    // clang-format on
};

const TFilterInfo& getFilterInfo(int type) { return kFilters[unsigned(type) < kNumFilterTypes ? type : 0]; }
const TFilterInfo& getLegacyFilterInfo(int type)
{
    return kLegacyFilters[unsigned(type) < kNumLegacyFilterTypes ? type : 0];
}
}
