// What players expect of every instrument. They are taken from the library's own list, so a new one is covered.
#include "../Player.h"
#include "framework/DSPLibLoader.h"
#include "framework/SettingOf.h"
#include <doctest/doctest.h>

using C = CCTRLController;

static const std::vector<TTestNote> kChord = { { 0.0, 3.0, 48 }, { 0.0, 3.0, 55 }, { 0.0, 3.0, 64 } };

template <class F> static void ForInstruments(F&& test)
{
    static const long s_lCount = CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::TDSPLibType(1));
    REQUIRE(s_lCount > 0);
    for (const auto& row : CDSPLibLoader::ExportedPlugs()) {
        const std::unique_ptr<CPlugInShell> p(row.m_pFactory ? row.m_pFactory() : nullptr);
        if (!p || p->GetPlugInType() != kPlugInInstrument)
            continue;
        const std::string sName = p->GetNameText();
        CAPTURE(sName);
        test(row.m_pFactory);
    }
}

static void Control(CTestPlugIn& plugIn, uint8_t uStatus, int iFirst, int iSecond)
{
    CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, uStatus, iFirst, iSecond);
    plugIn->MidiEvent(&event);
}

// Levels in dB of the semitones from key 36 to 96
static std::vector<double> Levels(const TSound& sound, double dFrom, double dTo, double dFs)
{
    std::vector<double> v;
    for (int iKey = 36; iKey <= 96; ++iKey) {
        const double f = 440.0 * std::exp2((iKey - 69) / 12.0) / dFs;
        double d = 1e-12;
        for (const auto& channel : sound)
            d += std::norm(Partial(channel.data() + long(dFrom * dFs), long((dTo - dFrom) * dFs), f));
        v.push_back(10.0 * std::log10(d));
    }
    return v;
}
static double Loudness(const std::vector<float>& v, double dFrom, double dTo, double dFs) // dB
{
    double d = 0.0;
    for (size_t i = size_t(dFrom * dFs); i < size_t(dTo * dFs); ++i)
        d += double(v[i]) * double(v[i]);
    return 10.0 * std::log10(d / ((dTo - dFrom) * dFs) + 1e-12);
}

TEST_CASE("After a reset, bender and wheel are where the player has them")
{
    ForInstruments([](auto* pFactory) {
        const auto play = [&](bool bBent, bool bReset) {
            CTestPlugIn plugIn(pFactory());
            if (bBent) {
                Control(plugIn, 0xE0, 127, 127);
                Control(plugIn, 0xB0, 1, 127);
            }
            PlayNotes(plugIn, {}, 0.3);
            if (bReset)
                plugIn->Reset();
            return Levels(PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 1.0), 0.3, 0.9, 48000.0);
        };
        const auto away = [](const std::vector<double>& a, const std::vector<double>& b) {
            double d = 0.0;
            for (size_t i = 0; i < a.size(); ++i)
                d += std::abs(std::max(a[i], -70.0) - std::max(b[i], -70.0));
            return d / double(a.size());
        };
        const auto vKept = play(true, true), vBent = play(true, false), vPlain = play(false, true);
        CHECK(away(vKept, vBent) <= 0.5 * away(vPlain, vBent) + 1.0);
    });
}

TEST_CASE("Notes are as loud, and die away as fast, at every rate")
{
    ForInstruments([](auto* pFactory) {
        double aaLevels[3][2];
        for (const auto& [i, fFs] : { std::pair(0, 48000.0f), { 1, 8000.0f }, { 2, 96000.0f } }) {
            CTestPlugIn plugIn(pFactory(), 1, fFs);
            const TSound sound = PlayNotes(plugIn, { { 0.0, 2.0, 48 } }, 2.0);
            for (int iTime : { 0, 1 })
                aaLevels[i][iTime] = Loudness(sound[0], 0.1 + 1.1 * iTime, 0.7 + 1.1 * iTime, double(fFs));
        }
        for (int i : { 1, 2 })
            for (int iTime : { 0, 1 }) {
                CAPTURE(i);
                if (aaLevels[0][iTime] > -50.0) // at 8 kHz the highest partials are missing
                    CHECK(std::abs(aaLevels[i][iTime] - aaLevels[0][iTime]) < (i == 1 ? 6.0 : 3.0));
            }
    });
}

TEST_CASE("The same settings again aren't heard under a chord")
{
    ForInstruments([](auto* pFactory) {
        if (std::unique_ptr<CPlugInShell>(pFactory())->GetPlugInID() == EPlugInID(238))
            return; // a new kit ends its drums
        TSound aSounds[2];
        for (const bool bLoads : { false, true }) {
            CTestPlugIn plugIn(pFactory());
            const std::vector<char> v = SettingOf(*plugIn);
            PlayNotes(plugIn, kChord, 0.8);
            if (bLoads)
                plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
            aSounds[bLoads] = PlayNotes(plugIn, {}, 0.4);
        }
        const double dKept = Loudness(aSounds[0][0], 0.05, 0.35, 48000.0),
                     dLoaded = Loudness(aSounds[1][0], 0.05, 0.35, 48000.0);
        if (dKept > -70.0)
            CHECK(std::abs(dLoaded - dKept) < 3.0);
        CHECK(LargestBend(aSounds[1][0]) < 2.0f * LargestBend(aSounds[0][0]) + 1e-3f);
    });
}

TEST_CASE("Switches and levels turned from and to 0 under a chord make no step")
{
    ForInstruments([](auto* pFactory) {
        CTestPlugIn probe(pFactory());
        for (long i = 1; i < std::min(probe->GetNumControllers(), 1000L); ++i) {
            C* const pCtrl = probe->GetController(int(i));
            if (!pCtrl || probe->CtrlGetRange(i) == 0 || pCtrl->CheckFlag(C::kFlagHidden) ||
                pCtrl->CheckFlag(C::kFlagFixed))
                continue;
            float fLowest = 1.0f;
            pCtrl->MapFaderPosToValue(0, fLowest);
            if (fLowest != 0.0f)
                continue;
            CTestPlugIn plugIn(pFactory());
            const long lNow = plugIn->CtrlGetFaderPosition(i), lOther = lNow == 0 ? plugIn->CtrlGetRange(i) : 0;
            PlayNotes(plugIn, kChord, 0.4);
            float fMusic = 0.0f, fStep = 0.0f;
            for (long lTo : { lNow, lOther, lNow }) {
                plugIn->CtrlSetFaderPosition(i, lTo, kSourceUser);
                const TSound sound = PlayNotes(plugIn, {}, 0.3);
                for (const auto& v : sound) {
                    KeepLargest(fMusic, LargestJump(v, 4800));
                    KeepLargest(fStep, LargestJump(v, 1, 4800));
                }
            }
            CAPTURE(i);
            CHECK(fStep < 2.5f * fMusic + 1e-3f);
        }
    });
}
