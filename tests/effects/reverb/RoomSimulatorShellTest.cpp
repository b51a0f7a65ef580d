/*
 * Runs the room simulator as a host would, through its controls, saved settings and property
 * calls, and checks what reaches the outputs. TRoomPlugIn makes a plug-in for a layout ID. The
 * cases set controls by index and read them back after the plug-in has limited or switched them;
 * for sound they fill m_vIn, call Run and read m_vOut. The starting settings go in before Reset,
 * and Reset comes before the sound that is measured.
 */
#include "Sound.h"
#include "effects/reverb/roomsimulator/RoomParams.h"
#include "framework/TestHost.h"
#include "platform/PlugInUsers.h"
#include <doctest/doctest.h>

using namespace Room;

CPlugInShell* NewInstanceRoomSimulatorShell();
using C = CCTRLController;

struct TRoomPlugIn : CTestPlugIn
{
    explicit TRoomPlugIn(long lLayoutID) : CTestPlugIn(NewInstanceRoomSimulatorShell(), Index(lLayoutID)) {}
    // Walks the table until the ID matches or a null entry ends it, so an unknown ID gives the
    // number of entries, not an error. The null test must stay first, as the second one reads
    // through the pointer.
    static long Index(long lID)
    {
        long l = 0;
        while (kRoomLayouts[l] && kRoomLayouts[l]->id != lID)
            ++l;
        return l;
    }
    C& Ctrl(int i) { return *m_pPlugIn->GetController(i); }
    void Set(int i, float f) { m_pPlugIn->CtrlSetValue(i, f); }
    float Get(int i) { return m_pPlugIn->CtrlValue(i); }
    std::vector<unsigned char> Save() { return SettingOf<unsigned char>(*m_pPlugIn); }
    // Passes on the plug-in's own result, which the cases below take as 0 for accepted and
    // anything else for refused.
    long Load(const std::vector<unsigned char>& v)
    {
        return m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
    }
};

TEST_CASE("Room simulator: every output hears its own input, dry and reflected")
{
    const struct { long m_lLayout; int m_iInput; std::vector<int> m_vHeard; } aCases[] = {
        { 10, 0, { 0 } }, { 10, 1, { 1 } }, { 7, 0, { 0, 1 } }, { 29, 2, { 2 } }, { 29, 4, { 4 } }, { 83, 9, { 9 } },
        { 16, 1, { 1, 3 } }, { 28, 1, { 1, 3, 4 } }, // stereo into quad, and into 5.1, whose centre hears both sides
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lLayout);
        CAPTURE(c.m_iInput);
        for (const bool bReflected : { false, true }) {
            TRoomPlugIn t(c.m_lLayout);
            // The result isn't checked, since a stereo setting can be refused, as the settings
            // case below shows for layout 83; the routing must hold either way.
            t.Load(TRoomPlugIn(10).Save()); // a stereo setting leaves it so
            // The reverb is muted in both passes, so that what arrives is either the dry sound or
            // the first reflections.
            t.Set(kReverbLevel, kMute);
            t.Set(kDryLevel, bReflected ? kMute : 0.0f);
            t.Set(kFirstLevel, bReflected ? 0.0f : kMute);
            t->Reset();
            t.m_vIn[size_t(c.m_iInput)][3] = 1.0f;
            t.Run(512);
            for (int o = 0; o < int(t.m_vOut.size()); ++o) {
                const bool bHeard = std::find(c.m_vHeard.begin(), c.m_vHeard.end(), o) != c.m_vHeard.end();
                // Works both ways: an output in the list must pass 0.1, and one outside it must
                // not. For layout 16 and input 1 that means sound in 1 and 3 and nothing of that
                // size elsewhere.
                CHECK((Peak(t.m_vOut[size_t(o)]) > 0.1f) == bHeard);
            }
        }
    }
}

TEST_CASE("Room simulator: what can be set follows the unit, its mode, and a frozen room")
{
    TRoomPlugIn t(29);
    const auto shown = [&](int i) { return !t.Ctrl(i).CheckFlag(C::kFlagHidden); };
    const auto enabled = [&](int i) { return !t.Ctrl(i).CheckFlag(C::kFlagDisabled); };
    CHECK(shown(kEnhance));
    CHECK_FALSE(shown(kBassGain));
    t.Set(kHighFactor, 10.0f); // too much for the QRS
    CHECK(t.Get(kHighFactor) == 1.0f);
    // Enhance locks the reverb time, and Freeze in turn switches Enhance off, so these steps build
    // on each other and can't be reordered.
    t.Set(kEnhance, 1.0f);
    CHECK_FALSE(enabled(kReverbTime));
    t.Set(kFreeze, 1.0f);
    CHECK(t.Get(kEnhance) == 0.0f);
    CHECK(enabled(kAdd));
    CHECK_FALSE(enabled(kRoomSize));

    // Changing the unit ends Freeze and swaps the controls on show: Enhance goes and the bass gain
    // comes.
    t.Set(kModel, 1.0f);
    CHECK(t.Get(kFreeze) == 0.0f);
    CHECK_FALSE(shown(kEnhance));
    CHECK(shown(kBassGain));
    CHECK(shown(OutputParam(1, kOutPatterns + 4))); // complex
    CHECK_FALSE(shown(OutputParam(1, kOutPatterns)));
    t.Set(kMode, 1.0f);
    CHECK(shown(OutputParam(1, kOutPatterns)));
    for (int i : { 0, 1 })
        t.Set(OutputParam(1, kOutPatterns + i), 16.0f);
    CHECK_FALSE(enabled(OutputParam(1, kOutLevel))); // both patterns are off
    // Nothing here sets the two patterns back, so the level must be judged by the mode as well as
    // by the patterns.
    t.Set(kMode, 3.0f);
    CHECK(enabled(OutputParam(1, kOutLevel)));
    t.Set(InputParam(1, kInRoomInput + 2), 8.0f);
    CHECK_FALSE(enabled(InputParam(1, kInLevel)));

    const struct
    {
        float m_fRoomSize, m_fAsked, m_fTime;
    } aTimes[] = { { 1e6f, 100.0f, 100.0f }, { 1.0f, 0.01f, 0.01f }, { 1e4f, 0.01f, 0.2f } };
    for (const auto& c : aTimes) {
        // The size goes first because the shortest time depends on it: 0.01 stays as asked at size
        // 1, but is raised to 0.2 at size 10000.
        t.Set(kRoomSize, c.m_fRoomSize);
        t.Set(kReverbTime, c.m_fAsked);
        CHECK(t.Get(kReverbTime) == doctest::Approx(c.m_fTime));
        // Asked for anew in each round, as the reported range must include the present position
        // after every change of size.
        const VXPlugInUserDataCpp_ParameterInfo info(t->GetParameterInfo(kReverbTime));
        CHECK(info.GetMinPosition() <= t.Ctrl(kReverbTime).GetPosition());
        CHECK(info.GetMaxPosition() >= t.Ctrl(kReverbTime).GetPosition());
    }
}

TEST_CASE("Room simulator: a change that mutes leaves no click in the room")
{
    const struct { float m_fModel; int m_iChanged; float m_fTo; } aCases[] = {
        { 1.0f, kEnhance, 1.0f }, // nothing to this unit
        { 0.0f, kMode, 1.0f },
        { 1.0f, kRoomSize, 1000.0f },
        { 1.0f, kModel, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iChanged);
        TRoomPlugIn t(10);
        t.Set(kModel, c.m_fModel);
        t.Set(kDryLevel, kMute);
        t->Reset();
        const std::vector<float> vTone = Sine(480, 200.0f, 0.3f); // whole periods
        std::vector<float> vOut;
        // 300 blocks of 480 frames are three seconds at 48 kHz, with the change falling between
        // two blocks halfway through.
        for (int i = 0; i < 300; ++i) {
            if (i == 150)
                t.Set(c.m_iChanged, c.m_fTo);
            for (auto& v : t.m_vIn)
                std::copy(vTone.begin(), vTone.end(), v.begin());
            t.Run(480);
            vOut.insert(vOut.end(), t.m_vOut[0].begin(), t.m_vOut[0].begin() + 480);
        }
        // The yardstick is the larger bend of two settled stretches, blocks 100 to 149 before the
        // change and 250 onwards after it. Blocks 150 and 151, the first 960 frames after the
        // change, belong to no range.
        const float fSteady = std::max(LargestBend(vOut, 100 * 480, 150 * 480), LargestBend(vOut, 250 * 480));
        CHECK(LargestBend(vOut, 152 * 480, 250 * 480) < 2.0f * fSteady);
    }
}

TEST_CASE("Room simulator: a macro moves the outputs by where they stand, on top of their own settings")
{
    const int iCentre = OutputParam(0, kOutLevel), iFront = OutputParam(1, kOutLevel),
              iBack = OutputParam(2, kOutLevel), iLFE = OutputParam(3, kOutLevel);
    TRoomPlugIn t(29);
    t.Set(iFront, -6.0f);
    t.Set(kMacroLevel, 1.0f);
    CHECK(t.Get(iFront) == 0.0f); // 0.15 of 41 positions more
    CHECK(t.Get(iBack) < -25.0f);
    CHECK(t.Get(iLFE) == 0.0f);
    // Set while the macro is up, so the 6 dB that it adds must come off to find the output's own
    // level: -3 - 6 = -9, which shows once the macro is back at 0.
    t.Set(iFront, -3.0f);
    const auto vSetting = t.Save();
    t.Set(kMacroLevel, 0.0f);
    CHECK(t.Get(iFront) == -9.0f);
    CHECK(t.Get(iBack) == 0.0f);
    CHECK(t.Get(iCentre) == 0.0f);

    TRoomPlugIn same(29), other(41);
    CHECK(same.Load(vSetting) == 0);
    CHECK(same.Get(iFront) == -3.0f);
    same.Set(kMacroLevel, 0.0f);
    CHECK(same.Get(iFront) == -9.0f);
    CHECK(same.Get(iBack) == 0.0f);

    CHECK(other.Load(vSetting) == 0); // only the macro counts there, and each output has its own input
    // The 6 dB of the macro on top of an own level of 0, as the -9 isn't carried over to another
    // layout.
    CHECK(other.Get(iFront) == 6.0f);
    CHECK(other.Get(OutputParam(4, kOutDrySource)) == 7.0f);
    CHECK(other.Get(OutputParam(4, kOutPatterns + 4)) == 64.0f);
}

TEST_CASE("Room simulator: settings keep the times that only the YardStick has, and refuse what isn't whole")
{
    TRoomPlugIn t(10), fresh(10), surround(83);
    t.Set(kModel, 1.0f);
    // Unit and room come before the times because both limit them: the other unit cuts the high
    // factor to 1, and a large room raises a short reverb time.
    t.Set(kRoomSize, 1.0f);
    t.Set(kReverbTime, 0.02f);
    t.Set(kHighFactor, 6.3f);
    auto vSetting = t.Save();
    CHECK(vSetting.size() == 2836);
    CHECK(fresh.Load(vSetting) == 0);
    CHECK(fresh.Get(kReverbTime) == doctest::Approx(0.02));
    CHECK(fresh.Get(kHighFactor) == doctest::Approx(6.3));
    CHECK(surround.Load(vSetting) != 0); // no way into this layout is known
    vSetting.resize(1000);
    CHECK(fresh.Load(vSetting) != 0);
}

TEST_CASE("Room simulator: editors hear which channels a parameter is for")
{
    TRoomPlugIn t(29);
    const KolxReleaseScope scope;
    const auto ask = [&](char const* pKey) {
        return VXPlugInUserDataCpp_Dictionary(t->GetValueForKey(KolxAdopt(KolxStringCreate(pKey)).Get()));
    };
    // Collects the numbers from lFrom to the end, and gives an empty list if lFrom lies beyond it.
    // The mapping entries are read from 1, which leaves out their first item.
    const auto channels = [](void const* pArray, long lFrom) {
        std::vector<long> v;
        for (VXPlugInUserDataCpp_Array a(pArray); lFrom < a.Count(); ++lFrom)
            v.push_back(LongFromKolxNumber(a.At(lFrom)));
        return v;
    };
    CHECK(channels(ask("OutputPairs").GetObject(2L), 0) == std::vector<long>{ 2, 3 });
    const auto mapping = ask("OutputMapping");
    CHECK(channels(mapping.GetObject(long(OutputParam(0, kOutLevel))), 1) == std::vector<long>{ 4 });
    CHECK(channels(mapping.GetObject(long(OutputParam(1, kOutLevel))), 1) == std::vector<long>{ 0, 1 });
    // A parameter of a stereo output can belong to one side only: this spread is for channel 1,
    // while the level above is for 0 and 1.
    CHECK(channels(mapping.GetObject(long(OutputParam(1, kOutFirstSpread))), 1) == std::vector<long>{ 1 });
    CHECK(channels(mapping.GetObject(long(OutputParam(2, kOutPatterns + 1))), 1) == std::vector<long>{ 3 });
    CHECK(t->GetValueForKey(nullptr) == kKolxNull);
}
