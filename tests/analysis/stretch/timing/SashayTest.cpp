/*
 * Checks the swing plug-in on hits, on a voice and on two channels with different content.
 * PlayAlong applies the settings, resets, plays at 120 beats a minute and cuts off the reported
 * latency, so output and input share the same sample index. Lateness then finds where a given
 * eighth rises, and the tests compare that with the delay the swing setting asks for. The last
 * test drives the plug-in directly, because it needs stereo input or a setting that changes during
 * play.
 */
#include "Material.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <tuple>

CPlugInShell* NewInstanceCSashayShell();

static constexpr long kFs = 48000;
enum : long { kSwing = 1, kGrid, kAccent, kGrainSize, kMaterial };

struct TPlayed
{
    std::vector<float> m_vSound; // without the latency
    long m_lLatency;
};

static TPlayed PlayAlong(const std::vector<float>& v, std::vector<std::pair<long, float>> vSettings, long lBlock = 512)
{
    CTestPlugIn plugIn(NewInstanceCSashayShell(), 0);
    for (auto [lIndex, fValue] : vSettings)
        plugIn->CtrlSetValue(lIndex, fValue);
    plugIn->Reset();
    plugIn.m_Transport.SetTempo(120.0);
    plugIn.m_Transport.Play();
    // Asked for only after the settings and the reset, so that the value belongs to the state that
    // plays.
    TPlayed played{ {}, plugIn->GetProcessDelay() };
    for (size_t u = 0; u + size_t(lBlock) <= v.size(); u += size_t(lBlock)) {
        std::copy_n(v.begin() + long(u), lBlock, plugIn.m_vIn[0].begin());
        plugIn.Run(lBlock);
        played.m_vSound.insert(played.m_vSound.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + lBlock);
    }
    played.m_vSound.erase(played.m_vSound.begin(), played.m_vSound.begin() + played.m_lLatency);
    return played;
}

// Milliseconds from an eighth, by its number, to where it rises above a level
static double Lateness(const std::vector<float>& v, int iEighth, float fLevel)
{
    // An eighth at 120 beats a minute is 0.25 s, or 12000 samples at 48 kHz.
    const long lAt = iEighth * 12000;
    long l = lAt - 1500;
    // The search runs from 31.25 ms before the eighth to 187.5 ms after it. A hit that never
    // reaches the level is reported as 187.5, which fails the comparisons.
    while (l < lAt + 9000 && std::abs(v[size_t(l)]) < fLevel)
        ++l;
    return double(l - lAt) * 1000.0 / double(kFs);
}

TEST_CASE("Sashay: every second hit comes late, in time with the song, and may be louder")
{
    std::vector<float> v(size_t(5 * kFs));
    for (int i = 1; i < 19; ++i)
        AddHit(v, i * 0.25, float(kFs), 0.4f, 800.0f, 0.2f, 0.02, 7);
    const float fRise = 0.1f;
    const TPlayed straight = PlayAlong(v, { { kMaterial, 1.0f } });
    CHECK(Largest(0, size_t(4 * kFs), [&](size_t i) { return straight.m_vSound[i] - v[i]; }) < 1e-5f);
    for (float fSwing : { 60.0f, 75.0f })
        for (long lBlock : { 512L, 77L }) {
            const TPlayed swung = PlayAlong(v, { { kMaterial, 1.0f }, { kSwing, fSwing } }, lBlock);
            for (int i = 4; i < 16; ++i) {
                // Swing is the percentage of a quarter, 500 ms here, at which its second eighth
                // falls: 50 is straight, 60 comes 50 ms late and 75 comes 125 ms late.
                const double dLate = i % 2 ? 500.0 * (double(fSwing) * 0.01 - 0.5) : 0.0;
                // The lateness of the input is subtracted because a hit takes some time to rise to
                // the level even when nothing is moved.
                CHECK(std::abs(Lateness(swung.m_vSound, i, fRise) - Lateness(v, i, fRise) - dLate) < 2.0);
            }
        }
    const TPlayed loud = PlayAlong(v, { { kMaterial, 1.0f }, { kAccent, 12.0f } });
    const TPlayed loudSecond = PlayAlong(v, { { kMaterial, 1.0f }, { kAccent, -12.0f } });
    // Eighth 8 starts at sample 96000 and is the first of its pair, eighth 9 at 108000 the second.
    // A positive accent raises the first and a negative one the second, while the other keeps its
    // level. 12 dB is a factor of about 3.98.
    CHECK(Peak(loud.m_vSound, 95900, 98000) == doctest::Approx(3.9 * Peak(v, 95900, 98000)).epsilon(0.05));
    CHECK(Peak(loudSecond.m_vSound, 95900, 98000) == doctest::Approx(Peak(v, 95900, 98000)).epsilon(0.05));
    CHECK(Peak(loudSecond.m_vSound, 107900, 110000) == doctest::Approx(3.9 * Peak(v, 107900, 110000)).epsilon(0.05));
}

TEST_CASE("Sashay: a voice swings and keeps its pitch")
{
    // A tone for the first 0.1 s of each eighth, then a pause.
    const std::vector<float> v = Sung(6.0, float(kFs), [](double t) { return std::fmod(t, 0.25) < 0.1 ? 220.0 : 0.0; });
    const TPlayed swung = PlayAlong(v, { { kSwing, 75.0f } });
    for (int i = 6; i < 18; ++i) {
        CAPTURE(i);
        CHECK(std::abs(Lateness(swung.m_vSound, i, 0.08f) - Lateness(v, i, 0.08f) - (i % 2 ? 125.0 : 0.0)) < 15.0);
    }
    // Eighth 8 is not delayed, so its tone is still found here. 4800 samples hold 22 whole cycles
    // of 220 Hz.
    CHECK(std::abs(Partial(&swung.m_vSound[96000 + 500], 4800, 220.0 / kFs)) > 0.05);
}

TEST_CASE("Sashay: hats above a bass swing, whichever channel they are on, and changes don't click")
{
    std::vector<float> vBass(size_t(5 * kFs)), vHats(vBass.size());
    for (int i = 1; i < 9; ++i) {
        AddNote(vBass, i * 0.5, 0.48, 33 + 5 * (i % 3), float(kFs), 0.4f);
        // The hats fall on the odd eighths, 2 * i + 1, and sound only on the right, while the bass
        // on the left marks the beats.
        AddHit(vHats, i * 0.5 + 0.25, float(kFs), 0.1f, 0.0f, 1.0f, 0.015, uint32_t(9 + i));
    }
    CTestPlugIn plugIn(NewInstanceCSashayShell(), 1);
    plugIn->CtrlSetValue(kMaterial, 1.0f);
    plugIn->CtrlSetValue(kSwing, 75.0f);
    plugIn->Reset();
    plugIn.m_Transport.SetTempo(120.0);
    plugIn.m_Transport.Play();
    std::vector<float> vLeft, vRight;
    for (size_t u = 0; u + 512 <= vBass.size(); u += 512) {
        std::copy_n(&vBass[u], 512, plugIn.m_vIn[0].begin());
        std::copy_n(&vHats[u], 512, plugIn.m_vIn[1].begin());
        plugIn.Run(512);
        vRight.insert(vRight.end(), plugIn.m_vOut[1].begin(), plugIn.m_vOut[1].begin() + 512);
    }
    vRight.erase(vRight.begin(), vRight.begin() + plugIn->GetProcessDelay());
    for (int i = 5; i < 16; i += 2)
        CHECK(std::abs(Lateness(vRight, i, 0.03f) - 125.0) < 3.0);

    const std::vector<float> vSine = Sine(48000, 100.0f, 0.5f);
    for (auto [lIndex, fFrom, fTo] : { std::tuple(long(kMaterial), 1.0f, 0.0f), { long(kAccent), -12.0f, 12.0f } }) {
        CAPTURE(lIndex);
        CTestPlugIn changing(NewInstanceCSashayShell(), 0);
        // Swing stays at the straight 50 for the accent case, so that only the level changes
        // there.
        changing->CtrlSetValue(kSwing, lIndex == kMaterial ? 75.0f : 50.0f);
        changing->CtrlSetValue(kMaterial, 1.0f);
        changing->CtrlSetValue(lIndex, fFrom);
        changing->Reset();
        changing.m_Transport.Play();
        std::vector<float> vOut;
        for (size_t u = 0; u + 512 <= vSine.size(); u += 512) {
            std::copy_n(&vSine[u], 512, changing.m_vIn[0].begin());
            if (u == 60 * 512)
                changing->CtrlSetValue(lIndex, fTo);
            changing.Run(512);
            vOut.insert(vOut.end(), changing.m_vOut[0].begin(), changing.m_vOut[0].begin() + 512);
        }
        // The sine itself moves by at most 0.0065 from sample to sample, and by 0.026 when raised
        // by 12 dB. A larger step than 0.05 has to come from the change.
        CHECK(LargestJump(vOut, 20000) < 0.05f);
        // 480 samples are one full period of 100 Hz, so each such window contains a crest unless
        // sound is missing.
        for (size_t u = 20000; u + 480 <= vOut.size(); u += 480) // nor is there a hole
            CHECK(Peak(vOut, u, u + 480) > 0.15f);
    }
}
