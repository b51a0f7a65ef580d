#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <map>

using namespace QuasarSharedLib2;

namespace {
// The preset is given the address of this shell, so the flags stand before m_p: members are
// initialised in order, and a virtual call from the preset's constructor finds them set. On
// destruction the preset goes first.
struct Settings : EmptyShell
{
    bool m_bRenderQualityOne = false, m_bShowsModulation = false;
    bool isRenderQualityOne() override { return m_bRenderQualityOne; }
    bool hasModDisplayValues() const override { return m_bShowsModulation; }

    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(this);
    QuasarPreset* operator->() { return m_p.get(); }
};

// Parameters that stand for others, were never used, or are answered from elsewhere
bool HasNoPlace(int id)
{
    // Both ends belong to a range, and a single id is written twice. The ranges follow the order
    // of the enum, so a parameter inserted inside one of them counts as having no place.
    constexpr int kRanges[][2] = {
        { kDelLRate, kEq3HiBw2 }, { kMorGranX, kMorGranY }, { kArpMode, kArpMode }, { kArpOct, kArpSplit },
        { kArpLatch, kDsPrGai2 }, { kArpCur01, kArpCur16 }, { kASpEP9, kDSpEP12 }, { kALoop, kDLoop },
        { kASpE3On, kDSpE3On }, { kASpEfT3, kDSpEfT3 }, { kAFiOn, kDFiOn }, { kTunFile, kTunFile },
        { kDelSync, kBEnhZest }, { kSOn, kStCtlTo }, { kModSmoth, kM10Depth }, { kLfoTrig, kLegLfRGS },
        { kAhdTrig, kAhdRelsS }, { kMsgTrig, kMsgLoopE }, { kArpNum, kArpSync }, { kArpCycleReset, kArpCycleReset },
        { kSeqTrig, kSeqRelse }, { kEfType, kEfRelse }, { kMmpSnapX, kMmpMode }, { kMxyTrig, kMxyTrig },
        { kMxySync, kMxyLoopE }, { kImpKey, kImpRange }, { kLegSpEng, kLegSpEng }, { kAttribs, kTags },
        { kSrchAttr, kSrchAttr }, { kSrchCols, kSrchCols }, { kZnSmpOff, kZnSmpEnd }, { kIsArpeggiated, kIsArpeggiated },
        { kIsLayered, kIsLayered }, { kZnFileSrc, kSSTempo }, { kAdPhLk, kAdPhLk }, { kVAWideUnison, kVAWideUnison },
        { kPresetFile, kSSolo },
    };
    return std::any_of(std::begin(kRanges), std::end(kRanges), [=](auto& a) { return a[0] <= id && id <= a[1]; });
}
}

TEST_CASE("Quasar settings: each parameter has a place of its own, of its kind and with its default")
{
    Settings settings;
    std::map<void*, int> places;
    for (int id = -1; id < 20000; ++id) {
        CAPTURE(id);
        QuasarParamStorage* pRecord = settings->getParamStorageRecord(id);
        // The walk goes past both blocks of ids on either side, so 0, 3525, 8191 and 12314 must
        // give no record. New parameters at the end of a block need new bounds here.
        REQUIRE((pRecord != nullptr) == ((id >= 1 && id <= 3524) || (id >= 8192 && id <= 12313)));
        if (!pRecord)
            continue;
        void* p = pRecord->m_pStorage;
        // Works both ways: an id listed above that has storage fails just like an unlisted one
        // without.
        REQUIRE((p == nullptr) == HasNoPlace(id));
        if (!p)
            continue;
        CHECK((places.emplace(p, id).second || id == kRemixCellNames)); // another face of kPerCur
        const ParameterInfoRecord& info = *getParameterInfoRecord(id);
        // The storage comes as void*, so the cast is valid only once the type has said that a
        // signal lies there.
        if (info.type == kParamModulated)
            CHECK(static_cast<ControlSignalCSD*>(p)->m_iParamID == id);
    }
}

TEST_CASE("Quasar settings: who is morphed with whom, and whose settings count")
{
    Settings settings;
    for (SourceSettings& source : settings->sources)
        source.On = source.AdOn = true;
    const struct
    {
        int m_iMode, m_iPair;
        // One character for each source, and one for the terminating zero. With mode 1 and pair 1,
        // "0011" expects sources 2 and 3 to be morphed.
        char m_aMorphed[5];
    } aCases[] = {
        { 0, 2, "0000" }, { 1, 0, "1100" }, { 1, 1, "0011" }, { 4, 2, "1111" }, { 2, 2, "0000" }, { 5, 0, "1111" },
    };
    for (const auto& c : aCases)
        for (int s = 0; s < 4; ++s) {
            settings->MorAll = c.m_iMode;
            settings->MorLinMd = c.m_iPair;
            CAPTURE(c.m_iMode);
            CAPTURE(s);
            CHECK(settings->isSourceBeingMorphed(s, true) == (c.m_aMorphed[s] == '1'));
        }

    // The last row above left mode 5 set, in which all four morph; the master sources below depend
    // on that.
    settings->sources[2].AdMode = 1; // resynthesis leads
    CHECK(settings->getParamIDForMasterSource(kAAdShpe) == kCAdShpe);
    CHECK(settings->getParamIDForMasterSource(kDF3Type) == kAF3Type);
    CHECK(settings->getParamIDForMasterSource(kDF1Ver) == kDF1Ver); // each its own

    // The first that plays what a setting is for
    settings->sources[0].VAOn = false;
    // Sources 1 and 3 both have SpOn, so the lower one answers for kDSpE2On; NsOn is set for
    // source 3 alone, so even kANsShpe leads there.
    settings->sources[1].VAOn = settings->sources[1].SpOn = settings->sources[3].SpOn = settings->sources[3].NsOn =
        true;
    for (const auto& [id, idMaster] : { std::pair(kDVAShpe, kBVAShpe),
                                        { kANsShpe, kDNsShpe },
                                        { kDSpE2On, kBSpE2On },
                                        { kASpMode, kBSpMode },
                                        { kAPCorMd, kCPCorMd },
                                        { kBGrWind, kBGrWind } }) {
        CAPTURE(int(id));
        CHECK(settings->getParamIDForMasterSource(id) == idMaster);
    }

    for (int s = 1; s < 4; ++s)
        settings->sources[s].On = false;
    CHECK_FALSE(settings->isSourceBeingMorphed(0, true)); // nobody is left
    CHECK(settings->isSourceBeingMorphed(0, false));
}

TEST_CASE("Quasar settings: parameters of old effects are found in the slots that took their place")
{
    Settings settings;
    CHECK(settings->convertLegacyEffectParam(kAcoQual) == 0);
    // Indexed by the type of effect, with the slot in rack 0 as value; 0 from the conversion means
    // that nothing was found.
    settings->legacyEffectSlots[kEffectAmbience] = 3;
    settings->legacyEffectSlots[kEffectOldDelay] = 15;
    CHECK(settings->convertLegacyEffectParam(kAcoQual) == QuasarEffectSetting(0, 3, 0));
    CHECK(settings->convertLegacyEffectParam(kAcoDmpHA) == QuasarEffectParam(0, 3, 16));
    CHECK(settings->convertLegacyEffectParam(kDelLRat2) == QuasarEffectParam(0, 15, 0));
    CHECK(settings->convertLegacyEffectParam(kDelMono2) == QuasarEffectSetting(0, 15, 5));
    CHECK(settings->convertLegacyEffectParam(kDelLRate) == 0);
    CHECK(settings->convertLegacyEffectParam(kAAmp) == 0);
}

TEST_CASE("Quasar settings: the quality sets limits, a final rendering takes them from the preset")
{
    Settings settings;
    settings->Quality = 1;
    settings->MaxPartials = 300;
    CHECK(settings->getMobixAdditiveMaxPartials() == 32);
    CHECK(settings->isMobixFilterOversamplingOff());
    settings->Quality = 99; // from a broken file
    CHECK(settings->getMobixAdditiveMaxPartials() == 0);
    // Quality is still 99 here, yet the preset's own 300 counts.
    settings.m_bRenderQualityOne = true;
    CHECK(settings->getMobixAdditiveMaxPartials() == 300);
}

TEST_CASE("Quasar settings: tuning in cents, and zones that aren't there")
{
    Settings settings;
    float aCents[128] = {};
    // 100 cents are a semitone, so key 60 must sound exactly like the untouched key 61.
    aCents[60] = 100.0f;
    settings->setTuning(aCents);
    CHECK(settings->getNoteFrequencyTable()[60] == settings->getNoteFrequencyTable()[61]);
    // Null brings back the standard tuning, with key 69 at 440 Hz.
    settings->setTuning(nullptr);
    CHECK(settings->getNoteFrequencyTable()[69] == 440.0f);
    CHECK(settings->getZoneKey(3, 4000) == 60);
    CHECK(settings->getZone(3, -1) == nullptr);
}
