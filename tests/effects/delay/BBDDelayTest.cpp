/*
 * Tests the bucket brigade on three levels: the bare CBBDDelayLine, the CBBDDelay effect around it
 * with feedback, drive and tempo, and the finished plug-in with its controllers. Through runs a
 * line at a constant clock, while Play runs the effect and can change settings on the way. Much of
 * the checking is about time: when an echo may first be heard, and whether a change of length,
 * tempo or drive passes without a jump.
 */
#include "RunDelay.h"
#include "effects/delay/BBDDelay.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCBBDDelayShell();

static std::vector<float> Through(CBBDDelayLine& line, float fStep, const std::vector<float>& vIn, long lBlock)
{
    std::vector<float> v(vIn.size()), vSteps(size_t(lBlock), fStep);
    for (size_t u = 0; u < v.size(); u += size_t(lBlock)) {
        const long n = std::min(lBlock, long(v.size() - u));
        // Read comes before Write, so a block only gets what earlier blocks put in. That suits
        // delays longer than a block: the shortest in the first test is 1000 / 3.7 = 270 frames,
        // against blocks of 100 at most.
        line.Read(vSteps.data(), v.data() + u, n);
        line.Write(vIn.data() + u, n);
    }
    return v;
}

TEST_CASE("Bucket brigade: late by its buckets over its clock, faster or slower than the samples")
{
    for (float fStep : { 0.31f, 0.5f, 1.0f, 3.7f })
        for (long lBlock : { 7L, 100L }) {
            CAPTURE(fStep);
            CBBDDelayLine line;
            line.SetBuckets(1000);
            const std::vector<float> vIn = Sine(12000, 100.0f, 0.5f), v = Through(line, fStep, vIn, lBlock);
            // At a step of 0.5 the 1000 buckets take 2000 frames, and 4 more are added, so the
            // sound is due at 2004 and up to 2001 there must be exact silence.
            const double dLate = 1000.0 / double(fStep) + 4.0;
            CHECK(Peak(v, 0, size_t(dLate) - 3) == 0.0f);
            // Each value is held for a tick, in the mean half a one late
            CHECK(Largest(size_t(dLate) + 10, 12000, [&](size_t i) {
                      const double t = double(i) - dLate - 0.5 / double(fStep);
                      return v[i] - 0.5f * float(std::sin(2.0 * M_PI * 100.0 * t / 48000.0));
                  }) < 0.015f);
            // After a reset nothing of the sine may be left in the buckets.
            line.Reset();
            CHECK(Peak(Through(line, fStep, std::vector<float>(5000), lBlock)) == 0.0f);
        }
    CBBDDelayLine line;
    line.SetBuckets(100);
    // 100 buckets at 0.3 take about 333 frames, so at 900 the constant has long arrived, and it
    // must be exact, without ripple or loss.
    CHECK(Through(line, 0.3f, std::vector<float>(1000, 1.0f), 50)[900] == 1.0f);
}

TEST_CASE("Bucket brigade delay: echoes on time, about as loud as they came, and softer each time")
{
    for (float fLevel : { 0.01f, 0.3f })
        for (float fMs : { 15.0f, 122.0f, 1000.0f }) {
            CAPTURE(fMs);
            CBBDDelay delay(48000.0f, 1, 1);
            delay.Set(
                { .m_fDry = 0.0f, .m_fWet = 100.0f, .m_afTime = { fMs }, .m_fFeedback = 50.0f, .m_fNoise = -100.0f });
            const auto uTime = size_t(48.0f * fMs);
            std::vector<float> vIn = Sine(4 * uTime, 500.0f, fLevel);
            // The sound lasts for one delay time, followed by three of silence, so the echoes
            // don't overlap: the first fills the second quarter, the next one the third.
            std::fill(vIn.begin() + long(uTime), vIn.end(), 0.0f);
            const std::vector<float> v = Play(delay, { vIn }, 512)[0];
            CHECK(Peak(v, 0, uTime) < 0.01f * fLevel);
            const float fFirst = Peak(v, uTime + 100, 2 * uTime);
            CHECK(fFirst > 0.3f * fLevel); // the compander needs a while
            CHECK(fFirst < 1.1f * fLevel);
            // The first 5000 frames of the second echo are left out. At 15 ms that window would
            // start at 6440 and end at 2160, so only the longest time is checked.
            if (fMs == 1000.0f)
                CHECK(Peak(v, 2 * uTime + 5000, 3 * uTime) == doctest::Approx(0.45f * fFirst).epsilon(0.15));
        }
}

TEST_CASE("Bucket brigade delay: any setting stays within bounds, and a new time bends the sound but doesn't click")
{
    TSound in(2, Noise(480000, 0.5f));
    // Neither bad sample may upset the sound, although the feedback of 200 would keep it going
    // round.
    in[0][100] = NAN;
    in[1][200] = INFINITY;
    CBBDDelay loud(48000.0f, 2, 2);
    CBBDDelay::TSettings settings = { .m_fDry = 0.0f, .m_fWet = 100.0f, .m_fFeedback = 200.0f, .m_fDrive = 20.0f,
                                      .m_fRate = 30.0f, .m_fDepth = 100.0f, .m_eWave = CPolyLfo::kSampleAndHold,
                                      .m_bLevelled = false };
    loud.Set(settings);
    CHECK(Peak(Play(loud, in, 512)) < 3.0f);

    const std::vector<float> vIn = Sine(96000, 200.0f, 0.25f);
    for (long lBlock : { 16L, 1000L }) {
        CBBDDelay delay(48000.0f, 1, 2);
        // Synced times are divided by the tempo: 12000 / 120 is 100 ms or 4800 frames, while
        // 900000 / 120 would be 7.5 s and is held at one second.
        settings = { .m_fDry = 0.0f, .m_fWet = 100.0f, .m_afTime = { 1.2e4f, 9e5f }, .m_bSynced = true };
        const TSound out = Play(delay, { vIn, vIn }, lBlock, [&](size_t uFrame) {
            delay.Set(settings);
            // At frame 60000 the tempo goes from the assumed 120 to 90, which moves the left echo
            // from 4800 to 6400 frames; the jump check further down covers this glide.
            delay.SetTempo(uFrame < 60000 ? 0.0f : 90.0f);
        });
        CHECK(Peak(out[0], 0, 4800) < 0.001f); // 120 until there is a tempo
        CHECK(Peak(out[0], 4800, 5200) > 0.05f);
        CHECK(Peak(out[1], 0, 48000) < 0.001f); // a second at most
        CHECK(Peak(out[1], 48000, 48500) > 0.05f);
        CHECK(LargestJump(out[0], 10000) < 2.0f * LargestJump(vIn));
    }
}

TEST_CASE("Bucket brigade delay: the drive keeps the level of both echoes, free and synced")
{
    for (bool bSynced : { false, true })
        for (float fRight : { 125.0f, 500.0f }) {
            CAPTURE(bSynced);
            CAPTURE(fRight);
            CBBDDelay delay(48000.0f, 1, 2);
            // Synced times are 120 times as large, so at tempo 120 they come out the same: 30000 /
            // 120 = 250 ms.
            const float fScale = bSynced ? 120.0f : 1.0f;
            CBBDDelay::TSettings settings = { .m_fDry = 0.0f, .m_fWet = 100.0f,
                                              .m_afTime = { 250.0f * fScale, fRight * fScale },
                                              .m_bSynced = bSynced, .m_fNoise = -100.0f, .m_fLevelDelay = 250.0f };
            const std::vector<float> vIn = Sine(144000, 500.0f, 0.1f);
            const TSound out = Play(delay, { vIn, vIn }, 512, [&](size_t uFrame) {
                // The drive jumps while the sound plays. The right echo is once shorter and once
                // longer than m_fLevelDelay, so the level can't fit both channels by chance.
                settings.m_fDrive = uFrame < 60000 ? 0.0f : 20.0f;
                delay.Set(settings);
                delay.SetTempo(120.0f);
            });
            for (size_t c : { 0u, 1u }) {
                const float fBefore = Peak(out[c], 50000, 60000), fAfter = Peak(out[c], 134000);
                // Each tenth of a second between the two steady stretches is checked, so that a
                // short dip or surge can't hide in a longer peak.
                for (size_t u = 60000; u < 134000; u += 4800) {
                    CHECK(Peak(out[c], u, u + 4800) > 0.7f * std::min(fBefore, fAfter));
                    CHECK(Peak(out[c], u, u + 4800) < 1.8f * std::max(fBefore, fAfter));
                }
            }
        }
}

TEST_CASE("Bucket brigade delay as a plug-in: mono and stereo, and a rate in time with the song")
{
    // Places in the plug-in's list of controllers; names without a number count on from the one
    // before, so kTimeL is 3 and kRate 24. They must change along with that list.
    enum { kSync = 2, kTimeL, kNoteL, kDoubleL = 7, kTimeR = 9, kLfoSync = 23, kRate, kLevelDelay = 39 };
    CTestPlugIn mono(NewInstanceCBBDDelayShell(), 0), stereo(NewInstanceCBBDDelayShell(), 1);
    const auto turn = [](CTestPlugIn& plugIn, int i, float f) {
        plugIn->GetController(i)->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    };
    // The mono plug-in has no right side, so its place there is empty.
    CHECK(!mono->GetController(kTimeR));
    CHECK(stereo->GetController(kTimeR));
    for (CTestPlugIn* p : { &mono, &stereo }) {
        // The steps build on each other: 250 is doubled to 500, and once synced, the note chosen
        // brings it back to 250.
        turn(*p, kTimeL, 250.0f);
        CHECK((*p)->CtrlValue(kLevelDelay) == 250.0f);
        turn(*p, kDoubleL, 1.0f);
        CHECK((*p)->CtrlValue(kTimeL) == 500.0f);
        turn(*p, kSync, 1.0f);
        turn(*p, kNoteL, 8.0f);
        CHECK((*p)->CtrlValue(kTimeL) == 250.0f);
        turn(*p, kLfoSync, 1.0f);
        CHECK((*p)->CtrlValue(kRate) != 0.05f);
        (*p).Run(512);
        CHECK(std::isfinite(Peak((*p).m_vOut)));
    }
}

TEST_CASE("Bucket brigade: another length keeps the sound, and doesn't click")
{
    for (long lBuckets : { 500L, 4000L }) {
        CAPTURE(lBuckets);
        CBBDDelayLine line;
        line.SetBuckets(2000);
        const std::vector<float> vIn = Sine(12000, 100.0f, 0.5f);
        // 12000 frames fill all 2000 buckets with sound before the length changes.
        Through(line, 1.0f, vIn, 100);
        line.SetBuckets(lBuckets);
        // Only silence goes in from here, so what comes out is the sound kept from before, up to
        // the very end of the new length.
        const std::vector<float> v = Through(line, 1.0f, std::vector<float>(size_t(lBuckets)), 100);
        // The last 480 frames are one period of 100 Hz, so its peak must be among them.
        CHECK(Peak(v, size_t(lBuckets) - 480) > 0.45f);
        CHECK(LargestJump(v) < 3.0f * LargestJump(vIn));
    }
    CBBDDelayLine dragged; // one change after the other
    const std::vector<float> vIn = Sine(20000, 333.0f, 0.5f);
    std::vector<float> vOut;
    for (long i = 0; i < 200; ++i) {
        // After 50 blocks the length changes with each block, going round 1000, 3000, 5000, 2000
        // and 4000, so a new change comes 100 frames after the last.
        dragged.SetBuckets(i < 50 ? 4000 : 1000 + 1000 * (i * 7 % 5));
        const std::vector<float> v = Through(dragged, 1.0f, { &vIn[100 * i], &vIn[100 * i] + 100 }, 100);
        vOut.insert(vOut.end(), v.begin(), v.end());
    }
    CHECK(Peak(vOut) > 0.45f);
    CHECK(LargestJump(vOut) < 3.0f * LargestJump(vIn));

    CBBDDelayLine line; // what has left doesn't come back when buckets are added
    line.SetBuckets(1000);
    Through(line, 1.0f, Sine(2000, 100.0f, 0.5f), 100);
    // 1100 frames of silence are more than the 1000 buckets, so the sine has left completely.
    Through(line, 1.0f, std::vector<float>(1100), 100);
    line.SetBuckets(4000);
    // 2000 frames at a step of 4 are 8000 ticks, enough to bring out the contents of all 4000
    // buckets.
    CHECK(Peak(Through(line, 4.0f, std::vector<float>(2000), 100)) < 1e-6f);
}
