#include "quasar/preset/parameters/ParameterMenus.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <doctest/doctest.h>
#include <set>
#include <string>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar parameters: every record lies where its identifier is looked up, and its key leads back to it")
{
    std::set<std::string> keys;
    int iWithoutKey = 0;
    for (int i = 0; i < kNumQuasarParams; ++i) {
        ParameterInfoRecord const& record = g_parameterInfo[i];
        CAPTURE(i);
        // The addresses are compared, so a copy or a second record with the same identifier would
        // fail.
        REQUIRE(getParameterInfoRecord(record.id) == &record);
        if (!record.key[0]) {
            ++iWithoutKey;
            continue;
        }
        // A failed insertion means that two records share a key, and one of them couldn't be found
        // by name.
        CHECK(keys.insert(record.key).second);
        CHECK(getParamIDByName(record.key) == record.id);
    }
    CHECK(iWithoutKey == 948);
    // These identifiers lie below, between or beyond the records, and must give null rather than a
    // neighbour.
    for (int id : { -1, 0, 3525, 8191, 12314, 15358, 15375, 15614, 15689, 17453, 18752 })
        CHECK(getParameterInfoRecord(id) == nullptr);
    CHECK(getParamIDByName("") == 0);
    CHECK(getParamIDByName("a-amp") == 0);
    // Racks, slots and places count from 0 and the key counts from 1: (4 * 16 + 15) * 32 + 31 + 1
    // = 2560.
    CHECK(getParamIDByName("Efn02560") == QuasarEffectSetting(4, 15, 31));
}

TEST_CASE("Quasar parameters: what stands for the current source or modulator has the type of what it stands for")
{
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
        if (record.currentSourceBaseID) {
            CAPTURE(std::string(record.key));
            ParameterInfoRecord const* pBase = getParameterInfoRecord(record.currentSourceBaseID);
            REQUIRE(pBase);
            CHECK(pBase->type == record.type);
            CHECK(pBase->valueCount == record.valueCount);
            CHECK(pBase->displayKind == record.displayKind);
        }
}

TEST_CASE("Quasar parameters: effects describe the places of their slot")
{
    const struct
    {
        EffectType m_eType;
        bool m_bAuto;
        int m_iPlace;
        char const* m_pKey; // null: nothing there
    } aCases[] = {
        { kEffectDelay, false, 3, "DelF1Typ" },
        { kEffectDelay, true, 3, "DelROff" },
        { kEffectOldDelay, true, 0, "DelLRate" },
        { kEffectPanner, true, 5, nullptr },
        { kEffectNone, true, 0, nullptr },
        { kEffectWaveshaper, false, kFxWsBipolr, "WsBipolr" },
        { kEffectConvolution, false, 12, "CRF2Ver" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_eType);
        EffectParameterInfo const* pInfo = getEffectParameterInfo(c.m_eType, c.m_bAuto, c.m_iPlace);
        // A string can't be made from null, so "-" stands for a missing record on both sides.
        CHECK(std::string(pInfo ? pInfo->key : "-") == (c.m_pKey ? c.m_pKey : "-"));
    }
    int iCount = -1;
    // An effect without such parameters gives a count of 0 but still a pointer, while an index
    // without an effect gives null.
    CHECK(getEffectNonAutoParamsByIndex(EffectTypeIndex(1), iCount) != nullptr);
    CHECK(iCount == 0);
    CHECK(getEffectAutoParamsByIndex(EffectTypeIndex(18), iCount) == nullptr);
}

TEST_CASE("Quasar parameters: old effect parameters belong to the effect whose list they stand in")
{
    for (int e = kEffectDelay; e <= kEffectOldBandReject; ++e) {
        CAPTURE(e);
        int iCount, iOwn = 0;
        const int iFirst = firstLegacyEffectAutoParam(EffectType(e), iCount);
        CHECK(effectTypeForLegacyEffectParam(iFirst) == e);
        // Counting the owner of each identifier up to 299 finds both gaps in a list and parameters
        // claimed by two effects.
        for (int id = 0; id < 300; ++id)
            iOwn += effectTypeForLegacyEffectParam(id) == e;
        CHECK(iOwn == iCount);
    }
    CHECK(effectTypeForLegacyEffectParam(kDelMono2) == kEffectOldDelay);
    CHECK(effectTypeForLegacyEffectParam(kComZest) == kEffectCompressor);
    CHECK(effectTypeForLegacyEffectParam(kAAmp) == kEffectNone);
    CHECK(fileListParamToResourceType(kANsOn) == kNumResourceTypes);
    CHECK(fileListParamToResourceType(kModArpFileUser) == kResourceArp);
}

TEST_CASE("Quasar parameters: menus have as many items as their parameter has values")
{
    const std::set<int> others = { kStKSFrom,  kStKSTo,    kStCtlID,   kMidiMonoMode, // numbers follow the items
                                   kMIDICtrlA, kMIDICtrlB, kMIDICtrlC, kMIDICtrlD };
    int iMenus = 0;
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords) {
        int iItems;
        // The order matters: iItems is used only after getMenuTexts has returned a menu.
        if (!getMenuTexts(record.id, iItems) || record.type == kParamEditor || others.count(record.id))
            continue;
        ++iMenus;
        CAPTURE(std::string(record.key));
        CHECK(iItems == record.valueCount);
    }
    // Without this the test would also pass if no menu were found at all.
    CHECK(iMenus > 400);
}
