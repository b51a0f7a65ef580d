/*
 * Maps the filter choices that settings store as numbers to a filter model and its mode, and keeps
 * the models made so far. A choice is the row number in kSpecs, so the rows must stay in step with
 * the enum TypeAndMode. The look-ups go through GetFilterSpec, which does the range check, and
 * they read constant data alone. GetFilter goes from choice to type to the slot in m_apFilters,
 * and fills an empty slot through createFilter and AddFilter. Setting the mode and the resonance
 * compensation from the row is left to the caller.
 */
#include "dsp/synthfilters/MMFilterCache.h"

inline namespace vxdsp {

// In the order of TypeAndMode
static constexpr FilterSpec kSpecs[kNumTypeAndModes] = {
    { "LP 12dB Smooth",      "eType_LP2_SVF",                CMMFilterType::kBee,                3, 0.0f },
    { "LP 12dB Edgy",        "eType_LP2_XP",                 CMMFilterType::kOTA,                0, 1.0f },
    { "LP 12dB Rich",        "eType_LP2_MG",                 CMMFilterType::kLadder,             0, 0.0f },
    { "LP 12dB Sharp",       "eType_LP2_K20",                CMMFilterType::kMS20,               0, 0.0f },
    { "LP 12dB Clean",       "eType_LP2_BQ",                 CMMFilterType::kBiquad,             0, 0.0f },
    { "",                    "eType_LP2_BQ_BW",              CMMFilterType::kBiquad,             1, 0.0f },
    { "LP 12dB Gritty",      "eType_LP2_Bee",                CMMFilterType::kBee,                0, 0.0f },
    { "LP 24dB Edgy",        "eType_LP4_XP",                 CMMFilterType::kOTA,                3, 1.0f },
    { "LP 24dB Rich",        "eType_LP4_MG",                 CMMFilterType::kLadder,             3, 0.0f },
    { "",                    "eType_LP10_SVF",               CMMFilterType::kSteep,              0, 0.0f },
    { "BP 6dB Smooth",       "eType_BP2_SVF",                CMMFilterType::kBee,                4, 0.0f },
    { "BP 6dB Edgy",         "eType_BP2_XP",                 CMMFilterType::kOTA,                1, 1.0f },
    { "BP 6dB Rich",         "eType_BP2_MG",                 CMMFilterType::kLadder,             1, 0.0f },
    { "BP 6dB Sharp",        "eType_BP2_K20",                CMMFilterType::kMS20,               1, 0.0f },
    { "BP 6dB Clean",        "eType_BP2_BQ_ZestFX",          CMMFilterType::kBandPassPair,       0, 0.0f },
    { "BP 6dB Gritty",       "eType_BP2_Bee",                CMMFilterType::kBee,                1, 0.0f },
    { "BP 12dB Edgy",        "eType_BP4_XP",                 CMMFilterType::kOTA,                4, 1.0f },
    { "BP 12dB Rich",        "eType_BP4_MG",                 CMMFilterType::kLadder,             4, 0.0f },
    { "HP 12dB Smooth",      "eType_HP2_SVF",                CMMFilterType::kBee,                5, 0.0f },
    { "HP 12dB Edgy",        "eType_HP2_XP",                 CMMFilterType::kOTA,                2, 1.0f },
    { "HP 12dB Rich",        "eType_HP2_MG",                 CMMFilterType::kLadder,             2, 0.0f },
    { "HP 6dB Sharp",        "eType_HP2_K20",                CMMFilterType::kMS20,               2, 0.0f },
    { "HP 12dB Clean",       "eType_HP2_BQ",                 CMMFilterType::kBiquad,             3, 0.0f },
    { "",                    "eType_HP2_BQ_BW",              CMMFilterType::kBiquad,             4, 0.0f },
    { "HP 12dB Gritty",      "eType_HP2_Bee",                CMMFilterType::kBee,                2, 0.0f },
    { "HP 24dB Edgy",        "eType_HP4_XP",                 CMMFilterType::kOTA,                5, 1.0f },
    { "HP 24dB Rich",        "eType_HP4_MG",                 CMMFilterType::kLadder,             5, 0.0f },
    { "",                    "eType_HP10_SVF",               CMMFilterType::kSteep,              1, 0.0f },
    { "Bit Crusher",         "eType_Bitcrusher",             CMMFilterType::kWaveShaper,        14, 0.0f },
    { "Comb PM",             "eType_Comb_PM",                CMMFilterType::kComb,               0, 0.0f },
    { "Comb Neg",            "eType_Comb_Neg",               CMMFilterType::kComb,               2, 0.0f },
    { "Comb Pos",            "eType_Comb_Pos",               CMMFilterType::kComb,               1, 0.0f },
    { "",                    "eType_Compressor",             CMMFilterType::kCompressor,         0, 0.0f },
    { "",                    "eType_FM",                     CMMFilterType::kFM,                 1, 0.0f },
    { "BQ Formant",          "eType_Formant",                CMMFilterType::kBiquad,             9, 0.0f },
    { "Grit",                "eType_Mech",                   CMMFilterType::kWaveShaper,         3, 0.0f },
    { "BQ Notch",            "eType_Notch",                  CMMFilterType::kBiquad,            11, 0.0f },
    { "BQ Peaking",          "eType_Peaking",                CMMFilterType::kBiquad,            10, 0.0f },
    { "Ring Mod",            "eType_RingMod",                CMMFilterType::kRingMod,            0, 0.0f },
    { "Dirt",                "eType_Tube",                   CMMFilterType::kWaveShaper,         4, 0.0f },
    { "Downsampler",         "eType_Downsample",             CMMFilterType::kDownsample,         0, 0.0f },
    { "### BP 6dB Clean",    "eType_BP2_BQ",                 CMMFilterType::kBiquad,             2, 0.0f },
    { "",                    "eType_Quasar_BitRed",          CMMFilterType::kQuasarWaveShaper,   2, 0.0f },
    { "",                    "eType_Quasar_BitRedLegacy",    CMMFilterType::kQuasarWaveShaper,   3, 0.0f },
    { "",                    "eType_Quasar_Mech",            CMMFilterType::kQuasarWaveShaper,   0, 0.0f },
    { "",                    "eType_Quasar_Tube",            CMMFilterType::kQuasarWaveShaper,   1, 0.0f },
    { "",                    "eType_Quasar_Peaking_Legacy",  CMMFilterType::kBiquad,             7, 0.0f },
    { "",                    "eType_Quasar_Notch_Legacy",    CMMFilterType::kBiquad,             5, 0.0f },
    { "LP 6dB Lush",         "eType_4poleTV_LP6dB",          CMMFilterType::kFourPole,           0, 0.0f },
    { "LP 12dB Lush",        "eType_4poleTV_LP12dB",         CMMFilterType::kFourPole,           1, 0.0f },
    { "LP 18dB Lush",        "eType_4poleTV_LP18dB",         CMMFilterType::kFourPole,           2, 0.0f },
    { "LP 24dB Lush",        "eType_4poleTV_LP24dB",         CMMFilterType::kFourPole,           3, 0.0f },
    { "LP 6dB Lush (Fat)",   "eType_4poleTV_LP6dB_fat",      CMMFilterType::kFourPole,           4, 0.0f },
    { "LP 12dB Lush (Fat)",  "eType_4poleTV_LP12dB_fat",     CMMFilterType::kFourPole,           5, 0.0f },
    { "LP 18dB Lush (Fat)",  "eType_4poleTV_LP18dB_fat",     CMMFilterType::kFourPole,           6, 0.0f },
    { "LP 24dB Lush (Fat)",  "eType_4poleTV_LP24dB_fat",     CMMFilterType::kFourPole,           7, 0.0f },
    { "BP 6dB Creamy",       "eType_StateVarTV_BP",          CMMFilterType::kStateVariable,      0, 0.0f },
    { "HP 12dB Creamy",      "eType_StateVarTV_HP",          CMMFilterType::kStateVariable,      1, 0.0f },
    { "LP 12dB Creamy",      "eType_StateVarTV_LP",          CMMFilterType::kStateVariable,      2, 0.0f },
    { "Peak Creamy",         "eType_StateVarTV_Peak",        CMMFilterType::kStateVariable,      3, 0.0f },
    { "BR 6dB Creamy",       "eType_StateVarTV_Notch",       CMMFilterType::kStateVariable,      4, 0.0f },
};

// The result points into a static table, so it stays valid for the life of the program and needs
// no release. Choice 3, for example, gives the row with kMS20 and mode 0, while -1 and
// kNumTypeAndModes both give null.
FilterSpec const* CMMFilterCache::GetFilterSpec(long lTypeAndMode)
{
    // The number is signed and may come from stored settings, so both ends are checked before it
    // is used as an index.
    return lTypeAndMode >= 0 && lTypeAndMode < kNumTypeAndModes ? &kSpecs[lTypeAndMode] : nullptr;
}

// Several choices share a type: 3, 13 and 21 all give kMS20 and differ in their mode alone. Two
// choices of equal type therefore end up at the same model in GetFilter.
CMMFilterType::Type CMMFilterCache::GetFilterType(long lTypeAndMode)
{
    FilterSpec const* pSpec = GetFilterSpec(lTypeAndMode);
    // Type is unsigned, so the value with all bits set lies above kNumTypes. Callers can thus
    // reject an unknown choice with the single test against kNumTypes that GetFilter and AddFilter
    // use.
    return pSpec ? pSpec->type : CMMFilterType::Type(~0u);
}

// The result is never null, so it can be shown as it is. To tell an unknown choice from one that
// just has no menu name, use GetFilterSpec.
char const* CMMFilterCache::GetName(long lTypeAndMode)
{
    FilterSpec const* pSpec = GetFilterSpec(lTypeAndMode);
    // The null test must come first, as the second test reads the first character of the name.
    // Choice 5, eType_LP2_BQ_BW, has a row but an empty name and so gives the same "###" as choice
    // -1.
    return pSpec && *pSpec->name ? pSpec->name : "###";
}

// Unlike GetName this has a real text for each row, also for those that no menu shows, so an empty
// result does mean an unknown choice.
char const* CMMFilterCache::GetEnumName(long lTypeAndMode)
{
    FilterSpec const* pSpec = GetFilterSpec(lTypeAndMode);
    return pSpec ? pSpec->enumName : "";
}

// The other arguments matter only when the slot of the type is empty; a later call with another
// range or channel count gets the existing model unchanged. The model is also shared by all
// choices of its type, so after a switch from choice 3 to 13 it still has the mode that was last
// set on it. The cache keeps ownership, and the caller must not delete the result.
CMMFilterType* CMMFilterCache::GetFilter(long lTypeAndMode, CProcData& procData, long lChannels, float fFreqMin,
                                         float fFreqMax, bool bLinearCutoff, long lCompatMode)
{
    const CMMFilterType::Type eType = GetFilterType(lTypeAndMode);
    // Catches the all-ones value of an unknown choice before it can index m_apFilters.
    if (eType >= CMMFilterType::kNumTypes)
        return nullptr;
    // Making a model allocates memory and may wait for the lock around the cutoff tables, which is
    // why the audio thread may come here only when the slot is filled.
    if (!m_apFilters[eType])
        AddFilter(
            CMMFilterType::createFilter(eType, procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, lCompatMode),
            eType);
    // Read again from the slot, not from the result of createFilter: had that been null, AddFilter
    // would have refused it, the slot would still be null, and the next call would try once more.
    return m_apFilters[eType];
}

// When this returns false nothing was taken over, and the pointer still belongs to the caller. A
// model may be handed over only once, since each entry in m_vOwned deletes its pointer when the
// cache goes.
bool CMMFilterCache::AddFilter(CMMFilterType* pFilter, CMMFilterType::Type eType)
{
    if (!pFilter || eType >= CMMFilterType::kNumTypes)
        return false;
    // The vector only grows here, so a replaced model costs its memory until the cache is
    // destroyed.
    m_vOwned.emplace_back(pFilter);
    m_apFilters[eType] = pFilter;
    return true;
}
}
