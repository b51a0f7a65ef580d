/*
 * Drives four kinds of envelope and checks when they reach their levels, that they don't jump and
 * that groups equal single voices. The usual control block is 48 frames at 48 kHz and gives one
 * value, so an index is a time in milliseconds: value i is the level at the end of block i, hence
 * 10 ms are over at index 9. BeginBlock has to come before Process, because the number of values
 * is read from the CProcData that the envelope was built with. Levels and times are mostly set
 * before the start; Stop then begins the release, which later calls play out.
 */
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/envelopes/BezierEnv.h"
#include "dsp/oscillators/envelopes/SegEnv.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

static constexpr float kFs = 48000.0f;
static constexpr long kBlock = 48; // a control block is a millisecond

static CProcData Context() { return CProcData(512, kFs, kBlock); }

// Runs so many frames in calls of one length; answers all values
template <class Env> static std::vector<float> Run(Env& env, CProcData& data, long lFrames, long lCall = kBlock)
{
    // The last call may run past lFrames by up to lCall - 1 frames: 4800 in calls of 7 become
    // 4802. A call adds as many values as it has control blocks.
    std::vector<float> v, vOut(64);
    env.SetOutput(0, vOut.data());
    for (long l = 0; l < lFrames; l += lCall) {
        data.BeginBlock(lCall);
        ICGen* aNodes[] = { &env };
        if constexpr (std::is_same_v<Env, CBezierEnv>)
            env.Process(1, 0, aNodes);
        else
            env.Process();
        v.insert(v.end(), vOut.begin(), vOut.begin() + data.m_lNumSubBlocks);
    }
    return v;
}

TEST_CASE("ADSR: stages end where and when they should")
{
    CProcData data(512, 44100.0f, 32L);
    CADSRrc env(data);
    env.SetAttack(10.0f);
    env.SetMaxVeloAttack(10.0f);
    env.SetDecay(20.0f);
    env.SetSustain(0.5f);
    env.SetRelease(50.0f);
    // The answer is the attack in control blocks: 441 frames / 32 = 13.78, so value 12, after 13
    // blocks, is still below the top and value 13 is the first that can be on it.
    CHECK(env.SetStart(1.0f, true) == doctest::Approx(13.78125f));
    env.Start();
    std::vector<float> v = Run(env, data, 32 * 1000, 32);
    CHECK(v[12] < 1.0f);
    CHECK(v[13] == 1.0f);
    CHECK(v[14] < 1.0f);
    CHECK(v.back() == doctest::Approx(0.5f).epsilon(1e-4));
    env.Stop();
    v = Run(env, data, 32 * 69, 32); // 50 ms: 90 % of the way
    CHECK(v.back() == doctest::Approx(0.05f).epsilon(0.02));

    env.SetStart(1.0f, true);
    env.Start();
    Run(env, data, 32 * 200, 32);
    env.Shutdown(4);
    env.Stop(); // doesn't stop the fade
    v = Run(env, data, 32 * 5, 32);
    // The fade is a straight line over four blocks: 0.75, 0.5, 0.25 and 0 of the level at its
    // beginning. Dividing by 0.75 finds that level again, so the check needn't know it.
    CHECK(v[1] == doctest::Approx(0.5f * v[0] / 0.75f).epsilon(1e-3));
    CHECK(v[3] == 0.0f);
    CHECK(v[4] == 0.0f);
    CHECK(env.GetStage() == CADSRrc::kIdle);
}

TEST_CASE("ADSR: a sustain level of 0 is silence")
{
    CProcData data = Context();
    CADSRrc env(data);
    env.SetDecay(20.0f);
    env.SetSustain(0.0f);
    env.SetStart(1.0f, true);
    env.Start();
    CHECK(Run(env, data, 48000).back() == 0.0f);
}

TEST_CASE("ADSR: without a decay time a note keeps its level")
{
    CProcData data = Context();
    CADSRrc env(data);
    env.SetStart(1.0f, true);
    env.Start();
    CHECK(Run(env, data, 4800).back() == 1.0f);
}

TEST_CASE("ADSR: a softer note over a loud one, and a sustain that is raised, don't jump")
{
    CProcData data = Context();
    CADSRrc env(data);
    for (auto set : { &CADSRrc::SetAttack, &CADSRrc::SetMaxVeloAttack, &CADSRrc::SetDecay, &CADSRrc::SetRelease })
        (env.*set)(100.0f);
    env.SetVeloToLevel(1.0f);
    env.SetSustain(0.5f);
    env.SetSusTime(1000.0f);
    env.SetStart(1.0f, true);
    env.Start();
    std::vector<float> v = Run(env, data, 110 * kBlock);
    const auto go = [&] {
        for (float f : Run(env, data, 100 * kBlock))
            v.push_back(f);
    };
    env.SetSustain(0.95f);
    go();
    for (float fVelocity : { 0.3f, 0.0f }) {
        env.SetStart(fVelocity, false);
        env.Start();
        go();
    }
    // The limit lies between a smooth course, about 0.01 a block for a full rise over 100 blocks,
    // and a jump to a softer note, which would be some tenths at once.
    for (size_t i = 1; i < v.size(); ++i)
        REQUIRE(std::abs(v[i] - v[i - 1]) < 0.03f);
    CHECK(v.back() < 0.4f);
}

TEST_CASE("ADSR: times hold at any block length")
{
    float afLevel[3];
    int i = 0;
    for (long lCall : { kBlock, 100L, 7L }) {
        CProcData data = Context();
        CADSRrc env(data);
        // At 100 ms of a 300 ms attack the level still depends on the time gone by; after its end
        // the runs would agree at the top whatever their timing.
        env.SetAttack(300.0f);
        env.SetMaxVeloAttack(300.0f);
        env.SetStart(0.0f, true);
        env.Start();
        afLevel[i++] = Run(env, data, 4800, lCall).back();
    }
    CHECK(afLevel[1] == doctest::Approx(afLevel[0]).epsilon(0.01));
    CHECK(afLevel[2] == doctest::Approx(afLevel[0]).epsilon(0.01));
}

TEST_CASE("Envelopes that rested while nobody listened catch up, wherever they are by then")
{
    CProcData data = Context();
    // make is called twice for equal twins. steady plays through lBlocks while apart gets them in
    // a single CatchUp; the next three values then have to match, so the state behind the level
    // must be right as well, not just the level.
    const auto check = [&](auto&& make) {
        // The block counts hit the inside and the edges of stages: with the ADSR's attack of 20
        // ms, 7 lies inside it, 20 at its end, 21 just behind it and 5000 far beyond. With bStops
        // the counts begin at a release, 30 ms after the start.
        for (const bool bStops : { false, true })
            for (long lBlocks : { 1, 7, 20, 21, 60, 200, 5000 }) {
                CAPTURE(bStops);
                CAPTURE(lBlocks);
                auto apart = make(), steady = make();
                if (bStops) {
                    for (auto* p : { &apart, &steady }) {
                        Run(*p, data, 30 * kBlock);
                        p->Stop();
                    }
                }
                Run(steady, data, lBlocks * kBlock);
                apart.CatchUp(float(lBlocks));
                for (int i = 0; i < 3; ++i)
                    CHECK(Run(apart, data, kBlock)[0] ==
                          doctest::Approx(Run(steady, data, kBlock)[0]).epsilon(0.01).scale(1.0));
            }
    };
    for (const float fSustainTime : { 0.0f, -300.0f }) {
        CAPTURE(fSustainTime);
        check([&] {
            CADSRrc env(data);
            env.SetAttack(20.0f);
            env.SetMaxVeloAttack(20.0f);
            env.SetDecay(80.0f);
            env.SetSustain(0.4f);
            env.SetSusTime(fSustainTime);
            env.SetRelease(150.0f);
            env.SetStart(1.0f, true);
            env.Start();
            return env;
        });
    }
    for (const long lLoop : { CSegEnv::kNoLoop, CSegEnv::kForward }) {
        CAPTURE(lLoop);
        check([&] {
            CSegEnv env(data, 5);
            for (long i = 0; i < 5; ++i) {
                env.SetLevel(i, i % 2 ? 1.0f : 0.2f);
                env.SetTime(i, 15.0f + 10.0f * float(i), 0);
            }
            env.SetSustainSeg(3);
            env.SetLoopSeg(1);
            env.SetLoopMode(lLoop);
            env.SetStart(1.0f);
            env.Start();
            return env;
        });
    }
}

TEST_CASE("ADSR: groups give what single envelopes give, whatever happens to one of them")
{
    for (long lCount : { 1L, 2L, 3L, 4L }) {
        CAPTURE(lCount);
        CProcData data = Context();
        std::vector<float> vGroup(64), vSingle(64);
        std::vector<CADSRrc> vEnvs(8, CADSRrc(data)); // the last four are the single ones
        for (size_t i = 0; i < 8; ++i) {
            CADSRrc& env = vEnvs[i];
            env.SetOutput(0, i < 4 ? vGroup.data() : vSingle.data());
            env.SetAttack(5.0f + 7.0f * float(i % 4));
            env.SetMaxVeloAttack(3.0f);
            env.SetDecay(20.0f);
            env.SetSustain(0.6f);
            env.SetSusTime(i % 4 == 1 ? -50.0f : 0.0f); // falls to its end
            env.SetStopOnSusNull(true);
            env.SetRelease(30.0f);
            env.SetVeloToLevel(0.5f);
        }
        // Each voice goes through the same round of 24 calls, 5 calls apart from its neighbour:
        // voice 0 starts at call 0, voice 3 at 9, voice 2 at 14 and voice 1 at 19. So a change
        // hits one voice while the others are elsewhere in their course. Each passes it to both
        // twins, which keeps them comparable.
        const auto Change = [&](long lCall, size_t i) {
            const long lRound = lCall / 24;
            const auto Each = [&](auto change) {
                change(vEnvs[i]);
                change(vEnvs[i + 4]);
            };
            switch ((lCall + 5 * long(i)) % 24) {
            case 0:
                return Each([=](CADSRrc& env) {
                    env.SetStart(0.2f + 0.2f * float(i), lRound % 2 == 0);
                    env.Start();
                });
            case 6: return Each([](CADSRrc& env) { env.SetSustain(0.4f); });
            case 8:
                return Each([](CADSRrc& env) {
                    env.SetTimeMod(0.2f);
                    env.SetDecayMod(-0.3f);
                });
            case 10: return Each([=](CADSRrc& env) { env.SetUsed(lRound % 5 != 0); });
            case 12: return Each([](CADSRrc& env) { env.SetUsed(true); });
            case 14: return Each([=](CADSRrc& env) { lRound % 3 == 0 ? env.Shutdown(9) : env.Stop(); });
            case 16: return Each([=](CADSRrc& env) { lRound % 3 == 1 ? env.Reset() : env.SetRelease(10.0f); });
            }
        };
        for (long lCall = 0; lCall < 600; ++lCall) {
            CAPTURE(lCall);
            // Seven lengths against rounds of 24 calls: the two numbers have no common factor, so
            // within 168 calls each step of the round meets each length.
            const long alFrames[] = { 48, 100, 7, 480, 96, 500, 1 };
            data.BeginBlock(alFrames[lCall % 7]);
            // The same fill on both sides lets the whole buffers be compared: places that nobody
            // writes stay equal, and a write that only one side makes shows up.
            std::fill(vGroup.begin(), vGroup.end(), -1.0f);
            std::fill(vSingle.begin(), vSingle.end(), -1.0f);
            ICGen* apNodes[4] = {};
            for (size_t i = 0; i < size_t(lCount); ++i) {
                Change(lCall, i);
                apNodes[i] = &vEnvs[i];
                vEnvs[i + 4].Process(4, long(i), nullptr);
            }
            apNodes[0]->Process(4, lCount, apNodes);
            REQUIRE(std::equal(vGroup.begin(), vGroup.end(), vSingle.begin(),
                               [](float a, float b) { return std::abs(a - b) < 1e-4f; }));
            for (size_t i = 0; i < size_t(lCount); ++i)
                REQUIRE(vEnvs[i].GetStage() == vEnvs[i + 4].GetStage());
        }
    }
}

TEST_CASE("Bezier envelope: straight curves are linear in time; it holds, releases and ends")
{
    CProcData data = Context();
    CBezierEnv env(data, 0);
    env.Start();
    std::vector<float> v = Run(env, data, kBlock * 1200);
    CHECK(v[50] == doctest::Approx(0.5f).epsilon(0.03));
    CHECK(v[600] == doctest::Approx(0.5f).epsilon(0.01));
    CHECK(v.back() == 0.0f);
    CHECK_FALSE(env.GetSignal());

    // Without the free run it waits at its sustain level of 0.1 until Stop; the release is then
    // halfway, at 0.05, after 50 ms.
    env.m_lFreeRunning = 0;
    env.Start();
    v = Run(env, data, kBlock * 3000);
    CHECK(v.back() == doctest::Approx(0.1f).epsilon(0.02));
    CHECK(env.GetSustainLevel() == doctest::Approx(0.1f).epsilon(0.02));
    env.Stop();
    v = Run(env, data, kBlock * 110);
    CHECK(v[50] == doctest::Approx(0.05f).epsilon(0.05));
    CHECK(v.back() == 0.0f);

    // A cubic from 0 to 1 has the slope 3 * (1 - P2x) at its end and 3 * P1x at its start; these
    // values make the first 0 in one stage and the second 0 in the other. A search that divides by
    // the slope finds no hold there, yet the envelope must still come to its end.
    env.m_afP1x[0] = env.m_afP2x[0] = 1.0f; // stands still in time at the end
    env.m_afP1x[1] = env.m_afP2x[1] = 0.0f; // and at the start
    env.Start();
    env.Stop();
    Run(env, data, kBlock * 3000);
    CHECK_FALSE(env.GetSignal());

    const CBezier bezier;
    CHECK(bezier.GetValue(0.3f, 0.0f) == doctest::Approx(0.3f));
    CHECK(bezier.GetValue(NAN, 0.0f) == 0.0f);
}

// 0, 1 after 10 ms, 0.5 after 20 more, held there, 0 after 40 more
static void SetUp(CSegEnv& env)
{
    const float afLevels[] = { 0.0f, 1.0f, 0.5f, 0.0f }, afTimes[] = { 0.0f, 10.0f, 20.0f, 40.0f };
    for (long i = 0; i < 4; ++i) {
        env.SetLevel(i, afLevels[i]);
        // Time i is that of the way to point i, so the first one moves nothing; the unit 0 means
        // milliseconds.
        env.SetTime(i, afTimes[i], 0);
    }
    env.SetStart(1.0f);
}

TEST_CASE("Segment envelope: every kind of segment lands on its point; the sustain holds until the note ends")
{
    for (long lMode : { 0L, 1L, 2L, 4L }) {
        CAPTURE(lMode);
        CProcData data = Context();
        CSegEnv env(data, 4);
        SetUp(env);
        env.SetMode(lMode);
        env.Start();
        std::vector<float> v = Run(env, data, kBlock * 100);
        CHECK(v[9] == doctest::Approx(1.0f));
        CHECK(v[8] < 1.0f);
        CHECK(v[29] == doctest::Approx(0.5f));
        CHECK(v[99] == 0.5f);
        env.SetStop();
        env.Stop();
        v = Run(env, data, kBlock * 50);
        CHECK(v[38] > 0.0f);
        CHECK(v[39] == doctest::Approx(0.0f));
        CHECK_FALSE(env.GetSignal());
    }
}

TEST_CASE("Segment envelope: blocks of any length give the same times, and holds never overshoot")
{
    for (long lCall : { 1L, 7L, 32L, 100L }) {
        CAPTURE(lCall);
        CProcData data = Context();
        CSegEnv env(data, 4);
        SetUp(env);
        env.Start();
        std::vector<float> v = Run(env, data, kBlock * 20, lCall);
        // 20 ms are 10 into the fall from 1 to 0.5 that takes 20, so 0.75. Calls of 100 frames run
        // on to 1000 frames, which the tolerance of 0.07 covers.
        CHECK(v.back() == doctest::Approx(0.75f).epsilon(0.04));
        Run(env, data, kBlock * 50, lCall);
        // The hold moves to 0.2 * 0.5 = 0.1 and may pass neither end on its way. The second pair
        // of brackets below is needed since CHECK can't take apart an expression with &&.
        env.SetRelSustain(0.2f);
        for (float f : Run(env, data, kBlock * 4, lCall))
            CHECK((f >= 0.0999f && f <= 0.5f));
    }
}

TEST_CASE("Segment envelope: loops run their count and follow the tempo")
{
    CProcData data = Context();
    CSegEnv env(data, 4);
    SetUp(env);
    env.SetLoopMode(1);
    env.SetLoopSeg(0);
    // A pass lasts 10 + 20 ms plus 5 for the way back, 35 in all, which puts the tops at values 9,
    // 44 and 79.
    env.SetLoopCnt(2);
    env.SetLoopTime(5.0f);
    env.Start();
    std::vector<float> v = Run(env, data, kBlock * 200);
    int iPeaks = 0;
    for (size_t i = 1; i + 1 < v.size(); ++i)
        iPeaks += v[i] > 0.99f && v[i] > v[i + 1];
    CHECK(iPeaks == 3);                    // once, and two times again
    CHECK(v[34] == doctest::Approx(0.0f)); // back at the loop's start after its time
    CHECK(v.back() == 0.5f);

    env.SetLoopCnt(-1);
    // The pass of 35 ms is stretched by two. With a count of -1 the loop goes on until Stop, which
    // still has to lead to 0.
    env.SetDesLoopDur(70.0f); // twice as slow
    env.Start();
    v = Run(env, data, kBlock * 700);
    long lLast = -1;
    for (size_t i = 100; i + 1 < v.size(); ++i)
        if (v[i] > 0.99f && v[i] > v[i + 1]) {
            if (lLast >= 0)
                CHECK(long(i) - lLast == 70);
            lLast = long(i);
        }
    env.Stop();
    CHECK(Run(env, data, kBlock * 100).back() == 0.0f);
}

TEST_CASE("Segment envelope: a loop in the release lasts as long as wanted, and a time scale goes with its input")
{
    CProcData data = Context();
    CSegEnv env(data, 5);
    std::vector<float> vScale(64, 1.0f); // ten times as long
    for (long i = 1; i < 5; ++i) {
        env.SetLevel(i, i == 3 ? 1.0f : 0.0f);
        env.SetTime(i, 10.0f, 0);
    }
    env.SetDualLoop(true);
    env.SetSustainSeg(1);
    env.SetRLoopSeg(3);
    env.SetRLoopMode(CSegEnv::kAlternating); // there and back: 40 ms
    env.SetDesRLoopDur(60.0f);
    env.SetModulation(1, vScale.data());
    env.SetStart(1.0f);
    env.Start();
    Run(env, data, kBlock * 50);
    // The input goes away halfway through a segment that it has made 100 ms long. If its scale
    // stayed, the release would be ten times as long too and its first top far behind value 29.
    env.SetModulation(1, nullptr);
    Run(env, data, kBlock * 100);
    env.Stop();
    const std::vector<float> v = Run(env, data, kBlock * 400);
    std::vector<size_t> vPeaks;
    for (size_t i = 1; i + 1 < v.size(); ++i)
        if (v[i] > 0.99f && v[i] > v[i + 1])
            vPeaks.push_back(i);
    REQUIRE(vPeaks.size() > 3);
    // Point 3 is two segments of 10 ms after the sustain point; stretched by 60 / 40 they take 30
    // ms, which is value 29.
    CHECK(vPeaks[0] == 29);
    CHECK(vPeaks[2] - vPeaks[1] == 60);
}

TEST_CASE("Segment envelope: a loop point that moves while the loop runs backwards doesn't jump")
{
    CProcData data = Context();
    CSegEnv env(data, 6);
    for (long i = 0; i < 6; ++i) {
        env.SetLevel(i, 0.2f * float(i));
        env.SetTime(i, 20.0f, 0);
    }
    env.SetLoopSeg(1);
    env.SetLoopMode(CSegEnv::kAlternating);
    env.SetStart(1.0f);
    env.Start();
    float fLast = Run(env, data, 90 * kBlock).back(); // on the way back from point 4
    CHECK(fLast == doctest::Approx(0.7f));
    env.SetLoopSeg(5);
    for (float f : Run(env, data, 200 * kBlock)) {
        // A segment moves by 0.2 in 20 ms, so 0.01 a block is the normal speed and 0.011 leaves
        // room for rounding only.
        REQUIRE(std::abs(f - fLast) < 0.011f);
        fLast = f;
    }
}

TEST_CASE("Segment envelope: what is left of a segment is stretched, without a jump, for straight and curved ones")
{
    for (long lMode : { 0L, 1L, 4L }) {
        CAPTURE(lMode);
        CProcData data = Context();
        CSegEnv env(data, 4);
        env.SetLevel(1, 1.0f);
        env.SetWholeNoteDuration(400.0f);
        env.SetTime(1, 0.25f, 1); // 100 ms
        env.SetMode(lMode);
        env.SetStart(1.0f);
        env.Start();
        const float fHalf = Run(env, data, kBlock * 50).back();
        env.SetWholeNoteDuration(400.0f); // as owners do in every block
        // Half of the 100 ms is over; the remaining 50 ms become 100 with the doubled note, so the
        // top comes at value 99 of the new run.
        env.SetWholeNoteDuration(800.0f);
        const std::vector<float> v = Run(env, data, kBlock * 100);
        CHECK(v[0] > fHalf);
        CHECK(v[0] - fHalf < 0.02f);
        CHECK(v[98] < 1.0f);
        CHECK(v[99] == doctest::Approx(1.0f));
    }
}

TEST_CASE("Segment envelope: points are put in and taken out with all that belongs to them")
{
    CProcData data = Context();
    CSegEnv env(data, 4);
    SetUp(env);
    env.SetShape(2, CSegEnv::kArched);
    // Splits the way from point 1 to 2 at a quarter: 1 - 0.25 * 0.5 = 0.875, and 20 ms become 5
    // and 15. The points behind move up by one and the sustain with them; the arched shape stays
    // with the later part.
    REQUIRE(env.InsertBreakpoint(1, 0.25f));
    CHECK(*env.GetLevel(2) == doctest::Approx(0.875f));
    CHECK(env.GetTime(2) == 5.0f);
    CHECK(env.GetTime(3) == 15.0f);
    CHECK(env.GetShape(3) == CSegEnv::kArched);
    CHECK(env.GetSustainSeg() == 3);
    REQUIRE(env.DeleteBreakpoint(2));
    CHECK(env.GetTime(2) == 20.0f);
    CHECK(*env.GetLevel(2) == 0.5f);
    CHECK(env.GetSustainSeg() == 2);
    CHECK_FALSE(env.DeleteBreakpoint(3));

    CSegEnv full(data, 20); // what lies behind the end stays within the points
    full.SetRLoopSeg(19);
    full.SetEndSeg(17);
    CHECK(full.InsertBreakpoint(2, 0.5f));
    CHECK(full.GetRLoopSeg() == 19);

    std::vector<float> v(201, -1.0f);
    const long lCount = env.GetGraphData(v.data(), 200, -1);
    CHECK(lCount > 60);
    CHECK(v[size_t(lCount) - 1] == doctest::Approx(0.0f));
    CHECK(v[200] == -1.0f);
    std::vector<float> vShort(3, -1.0f);
    CHECK(env.GetGraphData(vShort.data(), 2, -1) <= 2);
    CHECK(vShort[2] == -1.0f);
}

TEST_CASE("Vector envelope: all values move together")
{
    CProcData data = Context();
    CSegEnvV env(data, 3, 2);
    // Only the first value moves on the way to point 1 and only the second on the way to point 2,
    // so mixed-up dimensions or segments would be seen.
    const float aaf[3][2] = { { 0.0f, 0.0f }, { 1.0f, 0.0f }, { 1.0f, 1.0f } };
    for (long i = 0; i < 3; ++i) {
        env.SetLevel(i, aaf[i]);
        env.SetTime(i, 10.0f, 0);
    }
    env.SetSustainSeg(2);
    float af[2][64];
    env.SetOutput(0, af[0]);
    env.SetOutput(1, af[1]);
    env.SetStart(1.0f);
    env.Start();
    data.BeginBlock(480);
    env.Process();
    CHECK(af[0][4] == doctest::Approx(0.5f));
    CHECK(af[0][9] == 1.0f);
    CHECK(af[1][9] == 0.0f);
    data.BeginBlock(480);
    env.Process();
    CHECK(af[0][4] == 1.0f);
    CHECK(af[1][4] == doctest::Approx(0.5f));
}

TEST_CASE("Vector envelope: a group sounds like its voices one by one, while it moves and while it holds")
{
    CProcData data = Context();
    std::vector<CSegEnvV> vEnvs(8, CSegEnvV(data, 3, 5));
    std::vector<float> vGroup(5 * 64, -1.0f), vSingle(5 * 64, -1.0f);
    const auto each = [&](size_t i, auto&& change) {
        change(vEnvs[i]);
        change(vEnvs[i + 4]);
    };
    for (size_t i = 0; i < 8; ++i)
        for (long d = 0; d < 5; ++d)
            vEnvs[i].SetOutput(d, (i < 4 ? vGroup : vSingle).data() + 64 * d);
    ICGen* apNodes[3];
    for (size_t i = 0; i < 3; ++i) {
        apNodes[i] = &vEnvs[i];
        each(i, [=](CSegEnvV& env) {
            for (long p = 0; p < 3; ++p) {
                const float f = float(p) + 0.1f * float(i), af[] = { f, 0.5f * f, 1.0f - f, 0.2f, f * f };
                env.SetLevel(p, af);
                env.SetTime(p, 20.0f + 5.0f * float(i), 0);
            }
            env.SetSustainSeg(1);
            env.SetStart(1.0f);
            env.Start();
        });
    }
    for (long l = 0; l < 60; ++l) {
        CAPTURE(l);
        // About 121 ms in, the voices have long reached point 1, after 20 to 30 ms, and hold; a
        // held level must follow the change too. Voice 2 leaves the hold later, while the others
        // stay in it.
        if (l == 20)
            each(1, [](CSegEnvV& env) {
                const float af[] = { 0.3f, 0.4f, 0.5f, 0.6f, 0.7f };
                env.SetLevel(1, af);
            });
        if (l == 30)
            each(2, [](CSegEnvV& env) {
                env.SetStop();
                env.Stop();
            });
        data.BeginBlock(l % 2 == 0 ? 480 : 100);
        apNodes[0]->Process(4, 3, apNodes);
        for (long k = 0; k < 3; ++k)
            vEnvs[size_t(k + 4)].Process(4, k, nullptr);
        // Compared exactly, unlike the ADSR groups, and with the fourth lane included, which has
        // no voice and began at -1 on both sides.
        REQUIRE(vGroup == vSingle);
    }
}
