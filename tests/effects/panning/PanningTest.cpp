/*
 * Checks how a direction becomes one gain for each speaker, first in VBAP, which can refuse a set
 * of speakers, then in CSpatialPanning, which has to give gains for each set tried, and last in
 * the surround panner plug-in. SpeakersOf turns a bus format into direction vectors, and GainsOf
 * hands them to VBAP, with SetSpeakers ahead of GetGains. The plug-in tests load the setting of
 * one layout into another and compare parameters, or change a parameter between two blocks and
 * measure the output.
 */
#include "../OldSetting.h"
#include "Sound.h"
#include "effects/panning/SpatialPanning.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

using namespace SpatialPosition;

static std::vector<Cartesian> SpeakersOf(TAudioBusFormat eFormat, long lMask = -1)
{
    // Mask bits count the channels of the bus, LFE included, but the result is packed. Behind the
    // LFE or a masked channel, the index of a speaker is therefore lower than its channel number.
    // The default of -1 has all bits set.
    std::vector<Cartesian> v;
    for (long c = 0; c < NumChannelsForFormat(eFormat); ++c)
        if (const int i = ChannelIDsForFormat(eFormat)[c]; i != kSpeakerLFE && (lMask >> c & 1))
            v.push_back(Polar{ GetAngleForChannel(eFormat, i), GetElevationAngleForChannel(eFormat, i) }.ToCartesian());
    return v;
}

static std::vector<float> GainsOf(std::vector<Cartesian> const& vSpeakers, Polar const& source)
{
    VBAP vbap;
    vbap.SetSpeakers(vSpeakers);
    // Where GetGains writes nothing, the -1 remains; the table below uses this to expect a
    // refusal.
    std::vector<float> v(vSpeakers.size(), -1.0f);
    vbap.GetGains(source.ToCartesian(), v.data());
    return v;
}

TEST_CASE("Amplitude panning: what is known of some speakers")
{
    const auto ring = [](std::vector<float> const& vAzimuths, float fElevation) {
        std::vector<Cartesian> v;
        for (float f : vAzimuths)
            v.push_back(Polar{ f, fElevation }.ToCartesian());
        return v;
    };
    // The squares of the gains add up to 1, so two equal speakers get 0.7071 each and four get
    // 0.5.
    const float h = std::sqrt(0.5f);
    // Positions are azimuth, then elevation, in degrees, with the right side positive. 0 and 360
    // are the same direction, so that pair spans nothing to pan across. The 7.1.4 rows have 11
    // gains for 12 channels, because the LFE is left out.
    const struct
    {
        char m_aWhat[40];
        std::vector<Cartesian> m_vSpeakers;
        Polar m_Source;
        std::vector<float> m_vGains;
    } aCases[] = {
        { "one speaker", ring({ 10 }, 0), { -120, 30 }, { 1 } },
        { "opposed, between them", ring({ 0, 180 }, 0), { 90, 0 }, { h, h } },
        { "opposed, at one", ring({ 0, 180 }, 0), { 0, 0 }, { 1, 0 } },
        { "in one place: refused", ring({ 0, 360 }, 0), { 0, 0 }, { -1, -1 } },
        { "stereo, in the middle", ring({ -30, 30 }, 0), { 0, 0 }, { h, h } },
        { "stereo, at the right", ring({ -30, 30 }, 0), { 30, 0 }, { 0, 1 } },
        { "raised ring, from above", ring({ -135, -45, 45, 135 }, 20), { 0, 90 }, { 0.5f, 0.5f, 0.5f, 0.5f } },
        { "upright plane (Lm Rm Ltm Rtm)", { SpeakersOf(kBus712, 0x330) }, { -90, 0 }, { 1, 0, 0, 0 } },
        { "7.1.4, at the top left front", SpeakersOf(kBus714), { -45, 45 }, { 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0 } },
        { "7.1.4, from above", SpeakersOf(kBus714), { 0, 90 }, { 0, 0, 0, 0, 0, 0, 0, 0.5f, 0.5f, 0.5f, 0.5f } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CHECK(Difference(GainsOf(c.m_vSpeakers, c.m_Source), c.m_vGains) < 1e-4f);
    }
}

TEST_CASE("Amplitude panning: speakers that didn't play are not missed")
{
    constexpr long kSurrounds = 0xc; // of 5.1.2
    const Polar frontRight{ 30, 30 };
    std::vector<float> vAll = GainsOf(SpeakersOf(kBus512), frontRight);
    // Only if the surrounds are silent for this source can the gains of the others be expected to
    // stay the same without them.
    CHECK(vAll[2] + vAll[3] == 0.0f);
    // Removing indices 2 and 3 matches mask bits 2 and 3 only as long as no LFE channel stands in
    // front of them.
    vAll.erase(vAll.begin() + 2, vAll.begin() + 4);
    CHECK(Difference(GainsOf(SpeakersOf(kBus512, ~kSurrounds), frontRight), vAll) < 1e-4f);
}

TEST_CASE("Panning between any speakers is heard from everywhere, and hardly ever jumps")
{
    long lRefused = 0, lJumps = 0, lSets = 0;
    // Counts through the enum, so the loop and the comparison with kBus712 depend on the order of
    // its values. Smaller formats go through each subset of their channels, larger ones through
    // every 37th mask: of the 4095 masks of 7.1.4 that leaves 111.
    for (TAudioBusFormat eFormat = kBus512; eFormat <= kBus716; ++eFormat)
        for (long lMask = 1; lMask < 1L << NumChannelsForFormat(eFormat); lMask += eFormat < kBus712 ? 1 : 37) {
            const std::vector<Cartesian> vSpeakers = SpeakersOf(eFormat, lMask);
            // A mask that selects the LFE alone gives no speaker at all.
            if (vSpeakers.empty())
                continue;
            CSpatialPanning panning;
            panning.SetSpeakers(vSpeakers, false);
            VBAP vbap;
            vbap.SetSpeakers(vSpeakers);
            std::vector<float> v(vSpeakers.size()), vBefore;
            float fLeast = 1.0f, fMost = 0.0f, fJump = 0.0f;
            bool bRefused = false;
            for (float fElevation : { 0.0f, 30.0f, 70.0f }) {
                // Without this, the step from azimuth 180 on one elevation to -180 on the next
                // would count as a jump.
                vBefore.clear();
                for (float fAzimuth = -180.0f; fAzimuth <= 180.0f; fAzimuth += 2.0f) {
                    const Cartesian source = Polar{ fAzimuth, fElevation }.ToCartesian();
                    // VBAP is asked only whether it refuses. Its gains are overwritten in the next
                    // line, so power and jumps are those of CSpatialPanning.
                    bRefused |= !vbap.GetGains(source, v.data());
                    panning.GetGains(source, v.data());
                    float fPower = 0.0f;
                    for (float f : v)
                        fPower += f * f;
                    // std::min keeps its first argument when the second is NaN, which would hide a
                    // broken gain; counted as 0 it fails the check below.
                    fLeast = std::min(fLeast, std::isnan(fPower) ? 0.0f : fPower);
                    fMost = std::max(fMost, fPower);
                    if (!vBefore.empty())
                        fJump = std::max(fJump, Difference(v, vBefore));
                    vBefore = v;
                }
            }
            CAPTURE(int(eFormat));
            CAPTURE(lMask);
            ++lSets;
            // Counts sets, not directions: one refusal among the 543 directions is enough.
            lRefused += bRefused;
            CHECK(fLeast > 0.99f);
            CHECK(fMost < 1.01f);
            lJumps += fJump > 0.7f;
        }
    // Few odd sets need their distances somewhere, or change over between two triangles
    CHECK(lRefused < lSets / 50);
    // At most half a percent of the sets may change by more than 0.7 within 2 degrees.
    CHECK(lJumps < lSets / 200);
}

CPlugInShell* NewInstanceCSurroundPanShell();

TEST_CASE("Surround Panner: what the other layout lacked keeps its preset")
{
    enum { kRadius = 1, kAngle, kSpread, kLFELevel = 10 };
    // Mono, stereo into 5.1
    CTestPlugIn quad(NewInstanceCSurroundPanShell(), 0), surround(NewInstanceCSurroundPanShell(), 14);
    quad->CtrlSetValue(kRadius, 0.5f);
    quad->CtrlSetValue(kAngle, -90.0f);
    // Both are moved to other values first, so the 90 and -84 found after loading can't simply
    // have been there before.
    surround->CtrlSetValue(kSpread, 10.0f);
    surround->CtrlSetValue(kLFELevel, 0.0f);
    std::vector<char> v = SettingOf(*quad);
    CHECK(surround->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(surround->CtrlValue(kRadius) == 0.5f);
    CHECK(surround->CtrlValue(kAngle) == -90.0f);
    CHECK(surround->CtrlValue(kSpread) == 90.0f);
    CHECK(surround->CtrlValue(kLFELevel) == -84.0f);

    // A balancer has an amount instead of the radius
    enum { kDiversity = 4 };
    for (long lInput : { 0, 1 }) {
        CTestPlugIn panner(NewInstanceCSurroundPanShell(), lInput ? 14 : 2);
        CTestPlugIn balancer(NewInstanceCSurroundPanShell(), 26);
        v = SettingOf(*balancer);
        CHECK(panner->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        // Radius and diversity add up to 1 here, 0.7 and 0.3 or the reverse, depending on the
        // input format.
        CHECK(panner->CtrlValue(kRadius) == doctest::Approx(lInput ? 0.7f : 0.3f));
        CHECK(panner->CtrlValue(kDiversity) == doctest::Approx(lInput ? 0.3f : 0.7f));
        CHECK(panner->CtrlValue(kLFELevel) == panner->GetController(kLFELevel)->GetPresetValue());
        panner->CtrlSetValue(kRadius, 1.0f); // the diversity is 0 then, as in older settings of a balancer
        v = SettingOf(*panner);
        // Set to something other than 0, so that the angle of 0 checked below has to come from the
        // loaded setting.
        balancer->CtrlSetValue(kAngle, 30.0f);
        CHECK(balancer->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        for (int i : { kRadius, kAngle, kLFELevel })
            CHECK(balancer->CtrlValue(i) == 0.0f);
        // Diversity is 0 in this setting as in the one before, yet the amount must follow the
        // stored 0.5. A diversity of 0 by itself therefore doesn't decide that the amount is 0.
        std::vector<float> vOld(12); // 0 stands for what it lacks
        vOld[kRadius] = 0.5f;
        v = Setting(*balancer, vOld);
        CHECK(balancer->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        CHECK(balancer->CtrlValue(kRadius) == 0.5f);
    }
}

TEST_CASE("Surround Panner: levels and speakers that change while it plays glide")
{
    enum { kRadius = 1, kSpeakers = 9, kLFELevel, kCenterLevel };
    for (const auto& [iParam, fTo] :
         { std::pair(kSpeakers, 65519.0f), { kLFELevel, 0.0f }, { kCenterLevel, -84.0f } }) {
        CAPTURE(iParam);
        CTestPlugIn panner(NewInstanceCSurroundPanShell(), 2); // mono into 5.1, all of it in the centre
        panner->CtrlSetValue(kRadius, 1.0f);
        panner->Reset();
        // With a constant input of 1 each output channel shows its gain directly.
        std::fill(panner.m_vIn[0].begin(), panner.m_vIn[0].end(), 1.0f);
        // Brings the panner to rest, so the next block holds nothing but the change of iParam.
        panner.Run(512);
        panner->CtrlSetValue(iParam, fTo);
        panner.Run(512);
        const TSound& out = panner.m_vOut;
        // Some channel has to move by more than 0.9 within the block, or the check for small steps
        // would pass on a change that never came. Below 0.01 a frame, that takes more than 90
        // frames.
        CHECK(Largest(0, out.size(), [&](size_t c) { return out[c][511] - out[c][0]; }) > 0.9f);
        CHECK(Largest(0, out.size(), [&](size_t c) { return LargestJump(out[c]); }) < 0.01f);
    }
}
