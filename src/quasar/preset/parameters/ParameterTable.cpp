/*
 * Builds the constant table of all parameters at compile time and answers questions about it.
 * MakeTable merges three origins: the written rows, generated rows for the places in the effect
 * racks, and the editor's own state. Rack rows carry no names or defaults, because these come from
 * the row of the effect in the slot, found by way of getEffectTypeIndex. The second half
 * translates the fixed effect parameters of old presets into an effect type and a place in a slot.
 * Nothing here changes after construction, apart from the key lookup that getParamIDByName fills
 * at its first call.
 */
#include "quasar/preset/parameters/ParameterRows.h"
#include "platform/Forever.h"
#include <algorithm>
#include <string_view>
#include <unordered_map>

namespace QuasarSharedLib2 {

// "Eff00001" to "Eff02560", "Efn00001" to "Efn02560"
struct TRackKeys
{
    // Eight characters and the terminating zero. The first index is 0 for parameters that can be
    // modulated and 1 for settings.
    char m_aKeys[2][kQuasarRackParams][9];
};

static constexpr TRackKeys MakeRackKeys()
{
    // Zeroing everything also supplies the terminators, which the loops never write.
    TRackKeys keys{};
    for (int b = 0; b < 2; ++b)
        for (int i = 0; i < kQuasarRackParams; ++i) {
            char* pKey = keys.m_aKeys[b][i];
            pKey[0] = 'E';
            pKey[1] = 'f';
            pKey[2] = b ? 'n' : 'f';
            // Writes five digits from the right, with leading zeros. For i = 41, n starts at 42
            // and the key becomes "Eff00042".
            for (int d = 7, n = i + 1; d > 2; --d, n /= 10)
                pKey[d] = char('0' + n % 10);
        }
    return keys;
}

// The table's records point into these arrays, so they need static storage and must not be a
// temporary of MakeTable.
static constexpr TRackKeys kRackKeys = MakeRackKeys();

// The table's row for a place of the racks, whatever effect is there
static constexpr ParameterInfoRecord RackRow(int id)
{
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    const int i = id - (place.m_bParam ? kEffectParams : kEffectSettings);
    // Each rack takes up one category more than it has slots. Slots of rack 0 begin at
    // kCategoryEffects + 1, those of rack 1 at kCategoryEffects + kQuasarRackSlots + 2.
    const int iCategory = place.m_bParam ? kCategoryEffects + 1 + place.m_iRack * (kQuasarRackSlots + 1) + place.m_iSlot
                                         : int(kCategoryNone);
    return { kRackKeys.m_aKeys[!place.m_bParam][i],
             "",
             "",
             uint16_t(id),
             0,
             place.m_bParam ? kParamModulated : kParamFloat,
             place.m_bParam ? kShowEffect : kShowEffectSetting,
             uint16_t(iCategory),
             -1,
             uint16_t(place.m_bParam ? 0 : kParamHasRule),
             0,
             0.0f,
             0 };
}

static constexpr TParameterTable MakeTable()
{
    TParameterTable table;
    // An identifier outside all ranges has index -1. As the table is a constant expression, such a
    // row stops the build instead of writing out of bounds.
    for (ParameterInfoRecord const& row : kParameterRows)
        table.m_aRecords[ParameterIndex(row.id)] = row;
    for (int i = 0; i < kQuasarRackParams; ++i) {
        table.m_aRecords[ParameterIndex(kEffectParams + i)] = RackRow(kEffectParams + i);
        table.m_aRecords[ParameterIndex(kEffectSettings + i)] = RackRow(kEffectSettings + i);
    }

    // kEditorRows must be sorted by identifier. pNext advances only on a match, so a row out of
    // order would keep itself and all rows behind it from being applied.
    TEditorRow const* pNext = kEditorRows;
    int iWithoutKey = 0;
    for (int id = kGuiPageCur; id <= kGuiParamEntry; ++id) {
        ParameterInfoRecord& record = table.m_aRecords[ParameterIndex(id)];
        record.id = uint16_t(id);
        if (pNext != std::end(kEditorRows) && pNext->m_uID == id) {
            record.key = pNext->m_pKey;
            record.quickHelpID = pNext->m_uHelp;
            iWithoutKey = id + 1;
            ++pNext;
        } else
            record.quickHelpID = uint32_t(iWithoutKey);
    }
    return table;
}

// The extern declaration in the header gives the table external linkage, which constexpr alone
// would not.
constexpr TParameterTable g_parameterInfo = MakeTable();

QuasarParamID getParamIDByName(std::string const& sKey)
{
    // Filled once, at the first call; the language makes other threads wait until it is complete.
    // The views in it stay valid because the keys are string literals or lie in kRackKeys.
    static const TForever s_IDs = [] {
        std::unordered_map<std::string_view, uint16_t> ids;
        ids.reserve(kNumQuasarParams);
        for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
            if (record.key[0])
                ids.emplace(record.key, record.id);
        return ids;
    }();
    const auto it = s_IDs->find(sKey);
    return QuasarParamID(it == s_IDs->end() ? 0 : it->second);
}

EffectTypeIndex getEffectTypeIndex(int iEffectType)
{
    // Indexed by effect type. Second instances share the number of their primary effect, as types
    // 1 and 14 both give 4. Types outside the array give 0, for which EffectRows has no rows.
    static constexpr uint8_t kIndex[] = { 0, 4, 15, 11, 5, 10, 8, 2, 6,  12, 1, 14,
                                          7, 9, 4,  11, 5, 8,  7, 9, 13, 16, 3, 17 };
    return EffectTypeIndex(iEffectType >= 0 && iEffectType < int(std::size(kIndex)) ? kIndex[iEffectType] : 0);
}

static EffectParameterInfo const* EffectRows(EffectTypeIndex eIndex, bool bAuto, int& iCount)
{
    iCount = 0;
    if (eIndex < 1 || eIndex > kNumEffectKinds)
        return nullptr;
    // Index 0 is no effect, so the lists begin at 1. Each pair holds the first row in kEffectRows
    // and the number of rows.
    TEffectRows const& rows = kEffectLists[eIndex - 1];
    iCount = bAuto ? rows.m_aAuto[1] : rows.m_aNonAuto[1];
    return kEffectRows + (bAuto ? rows.m_aAuto[0] : rows.m_aNonAuto[0]);
}

EffectParameterInfo const* getEffectAutoParamsByIndex(EffectTypeIndex eIndex, int& iCount)
{
    return EffectRows(eIndex, true, iCount);
}

EffectParameterInfo const* getEffectNonAutoParamsByIndex(EffectTypeIndex eIndex, int& iCount)
{
    return EffectRows(eIndex, false, iCount);
}

EffectParameterInfo const* getEffectParameterInfo(int iEffectType, bool bAuto, int iPlace)
{
    int iCount;
    EffectParameterInfo const* pRows = EffectRows(getEffectTypeIndex(iEffectType), bAuto, iCount);
    // Without an effect the count is 0, so no place passes and the null pointer is not used.
    return iPlace >= 0 && iPlace < iCount ? pRows + iPlace : nullptr;
}

EffectType primaryEffectType(EffectType eType)
{
    switch (eType) {
    case kEffectOldDelay: return kEffectDelay;
    case kEffectOldFlanger: return kEffectFlanger;
    case kEffectOldDistortion: return kEffectDistortion;
    case kEffectOldBandPass: return kEffectBandPass;
    case kEffectOldThreeBandEQ: return kEffectThreeBandEQ;
    case kEffectOldBandReject: return kEffectBandReject;
    default: return eType;
    }
}

// Parameters that old presets have for a fixed set of effects. Those of two instances alternate.
struct TOldEffect
{
    EffectType m_eType;
    // The count is that of one instance. With m_bTwo its identifiers lie at distances 0, 2, 4 and
    // so on, and the odd ones between them belong to the other instance.
    int m_iFirst, m_iCount;
    bool m_bTwo; // every second identifier
};
static constexpr TOldEffect kOldEffects[] = {
    { kEffectDelay, kDelLRate, 13, true },
    { kEffectOldDelay, kDelLRat2, 13, true },
    { kEffectReverb, kRevSize, 6, false },
    { kEffectFlanger, kModDelay, 6, true },
    { kEffectOldFlanger, kModDela2, 6, true },
    { kEffectDistortion, kDisCrush, 6, true }, // the sixth is kDsPrGain
    { kEffectOldDistortion, kDisCrus2, 6, true },
    { kEffectFilter, kFilCut, 4, false },
    { kEffectBandPass, kBpfLoCut, 4, true },
    { kEffectOldBandPass, kBpfLoCu2, 4, true },
    { kEffectBandReject, kBpfBRMix, 1, true },
    { kEffectOldBandReject, kBpfBRMi2, 1, true },
    { kEffectBassEnhancer, kBEnhAmnt, 2, false },
    { kEffectCompressor, kComAmnt, 2, false },
    { kEffectPanner, kPanPan, 1, false },
    { kEffectAmplifier, kAmpAmp, 1, false },
    { kEffectAmbience, kAcoQual, 20, false },
    { kEffectThreeBandEQ, kEq3LoGai, 9, true },
    { kEffectOldThreeBandEQ, kEq3LoGa2, 9, true },
};
static constexpr TOldEffect kOldEffectSwitches[] = {
    { kEffectDelay, kDelSync, 6, true },        { kEffectOldDelay, kDelSyn2, 6, true },
    { kEffectFilter, kFilType, 1, false },      { kEffectCompressor, kComZest, 1, false },
    { kEffectBassEnhancer, kBEnhZest, 1, false },
};

template <size_t N> static int FirstOldParam(TOldEffect const (&aEffects)[N], EffectType eType, int& iCount)
{
    for (TOldEffect const& effect : aEffects)
        if (effect.m_eType == eType) {
            iCount = effect.m_iCount;
            return effect.m_iFirst;
        }
    // Clears the count and answers 0 in one step.
    return iCount = 0;
}

int firstLegacyEffectAutoParam(EffectType eType, int& iCount) { return FirstOldParam(kOldEffects, eType, iCount); }

int firstLegacyEffectNonAutoParam(EffectType eType, int& iCount)
{
    return FirstOldParam(kOldEffectSwitches, eType, iCount);
}

EffectType effectTypeForLegacyEffectParam(int id)
{
    // These two lie apart from the other distortion parameters, so the search by range below can't
    // find them.
    if (id == kDsPrGain || id == kDsPrGai2)
        return id == kDsPrGain ? kEffectDistortion : kEffectOldDistortion;
    const auto find = [id](auto const& aEffects) {
        for (TOldEffect const& effect : aEffects) {
            const int i = id - effect.m_iFirst, iStep = effect.m_bTwo ? 2 : 1;
            // Leaves out the sixth distortion parameter, which the count includes but the range
            // doesn't. Five remain, at distances 0 to 8.
            const int iHere = effect.m_iCount - (effect.m_iFirst == kDisCrush || effect.m_iFirst == kDisCrus2);
            if (i >= 0 && i < iHere * iStep && i % iStep == 0)
                return effect.m_eType;
        }
        return kEffectNone;
    };
    // Identifiers from kDelSync on are looked up only among the switches, so every range in
    // kOldEffects has to end before it. The ambience effect has all its 20 parameters there, even
    // the three that kPlaces lists as settings.
    return id < kDelSync ? find(kOldEffects) : find(kOldEffectSwitches);
}

// The places that an effect's old parameters have in a slot: first those that can be modulated, then the settings. 0:
// unused.
struct Places
{
    int m_iType;
    // The index in each array is the place in the slot, so the order of entries decides where old
    // values end up.
    int m_aParams[17];
    int m_aSettings[6];
};
static constexpr Places kPlaces[] = {
    { kEffectDelay,
      { kDelLRate, kDelRRate, kDelLOff, kDelROff, kDelMix, kDelFback, kDelFbaR, kDelCross, kDelF1Cut, kDelF2Cut,
        kDelF1Res, kDelF2Res, kDelIPan },
      { kDelSync, kDelF1On, kDelF2On, kDelF1Typ, kDelF2Typ, kDelMono } },
    { kEffectOldDelay,
      { kDelLRat2, kDelRRat2, kDelLOff2, kDelROff2, kDelMix2, kDelFbac2, kDelFbaR2, kDelCros2, kDelF1Cu2,
        kDelF2Cu2, kDelF1Re2, kDelF2Re2, kDelIPan2 },
      { kDelSyn2, kDelF1On2, kDelF2On2, kDelF1Ty2, kDelF2Ty2, kDelMono2 } },
    { kEffectReverb, { kRevSize, kRevMix, kRevDamp, kRevDelay, kRevLoCut, kRevHiCut }, {} },
    { kEffectFlanger, { kModDelay, kModDepth, kModRate, kModFback, kModMix, kModSte }, {} },
    { kEffectOldFlanger, { kModDela2, kModDept2, kModRate2, kModFbac2, kModMix2, kModSte2 }, {} },
    { kEffectDistortion, { kDisCrush, kDisMech, kDisTube, kDisXcita, kDisPGain, kDsPrGain }, {} },
    { kEffectOldDistortion, { kDisCrus2, kDisMech2, kDisTube2, kDisXcit2, kDisPGai2, kDsPrGai2 }, {} },
    { kEffectFilter, { kFilCut, kFilRes, kFilDrive, kFilMix }, { kFilType } },
    { kEffectBandPass, { kBpfLoCut, kBpfHiCut, kBpfLoRes, kBpfHiRes }, {} },
    { kEffectOldBandPass, { kBpfLoCu2, kBpfHiCu2, kBpfLoRe2, kBpfHiRe2 }, {} },
    { kEffectBandReject, { kBpfBRMix }, {} },
    { kEffectOldBandReject, { kBpfBRMi2 }, {} },
    { kEffectBassEnhancer, { kBEnhAmnt, kBEnhTune }, { kBEnhZest } },
    { kEffectCompressor, { kComAmnt, kComRelse }, { kComZest } },
    { kEffectPanner, { kPanPan }, {} },
    { kEffectAmplifier, { kAmpAmp }, {} },
    { kEffectAmbience,
      { kAcoHold, kAcoPreDe, kAcoWidth, kAcoGtAm, kAcoGtAt, kAcoGtRel, kAcoTime, kAcoDiffu, kAcoEqLoF, kAcoEqLoG,
        kAcoEqHiF, kAcoEqHiG, kAcoMix, kAcoDmpLF, kAcoDmpLA, kAcoDmpHF, kAcoDmpHA },
      { kAcoQual, kAcoVar, kAcoSize } },
    { kEffectThreeBandEQ,
      { kEq3LoGai, kEq3MiGai, kEq3HiGai, kEq3LoFrq, kEq3MiFrq, kEq3HiFrq, kEq3LoBw, kEq3MiBw, kEq3HiBw },
      {} },
    { kEffectOldThreeBandEQ,
      { kEq3LoGa2, kEq3MiGa2, kEq3HiGa2, kEq3LoFr2, kEq3MiFr2, kEq3HiFr2, kEq3LoBw2, kEq3MiBw2, kEq3HiBw2 },
      {} },
};

// Determines the effect first, then searches only that effect's row. kDelMix is at index 4 of the
// parameters, so it gives 4 with bParam true; kDelF2Typ is found among the settings and gives 4
// with bParam false. bParam is written only if the effect has a row, so test the result for -1
// before using it.
int placeOfLegacyEffectParam(int id, bool& bParam)
{
    const int iType = effectTypeForLegacyEffectParam(id);
    for (Places const& places : kPlaces) {
        if (places.m_iType != iType)
            continue;
        // Generic because the two arrays differ in length.
        const auto find = [id](auto const& a) {
            const auto p = std::find(std::begin(a), std::end(a), id);
            return p == std::end(a) ? -1 : int(p - std::begin(a));
        };
        const int iParam = find(places.m_aParams);
        bParam = iParam >= 0;
        return bParam ? iParam : find(places.m_aSettings);
    }
    return -1;
}

ResourceType fileListParamToResourceType(int id)
{
    static constexpr struct
    {
        int m_iFirst, m_iLast;
        ResourceType m_eType;
    } kLists[] = {
        { kAAdShpe, kDAdShpe, kResourceWaveOsc }, { kAVAShpe, kDVAShpe, kResourceWaveOsc },
        { kAGrWind, kDGrWind, kResourceWindow },  { kANsShpe, kDNsShpe, kResourceWaveNoise },
        { kAFmtSS1, kDFmtSS4, kResourceFormant }, { kLfoShape, kLfoShape, kResourceWaveLfo },
    };
    for (const auto& list : kLists)
        if (id >= list.m_iFirst && id <= list.m_iLast)
            return list.m_eType;

    // Presets of single modules, of the library and then the user's
    static constexpr ResourceType kPickers[] = {
        kResourceEffects,   kResourceLfo,       kResourceAhdsr,  kResourceMseg,
        kResourceSequencer, kResourceEnvFollow, kResourceModMap, kResourceArp
    };
    // Both groups must have the eight kinds in the order of kPickers. Distance 9 is the second of
    // the user's group, and 9 % 8 = 1 gives kResourceLfo.
    if (id >= kEffectFileFactory && id <= kModArpFileUser)
        return kPickers[(id - kEffectFileFactory) % 8];
    return kNumResourceTypes;
}
}

inline namespace vxdsp {

int QuasarParams::QuasarParamSource(int id)
{
    // An unknown identifier answers -1, just like a parameter that belongs to no source.
    const auto* pRecord = QuasarSharedLib2::getParameterInfoRecord(id);
    return pRecord ? pRecord->source : -1;
}
}
