/*
 * Holds the ambience reverb against a slow reference of its delay network, and measures from
 * outside how it decays, changes, rests and wakes. The network test gives one plan, the same
 * filter rows and one all-pass value to the worker and to a frame-by-frame loop in doubles, then
 * compares what both put out on the left. The tests of the whole effect run it in place in blocks
 * of 64 frames and reduce the left channel to a decay time, the sharpest bend or an energy. The
 * effect keeps state from block to block, so the order of runs matters.
 */
#include "quasar/audio/effects/AmbienceReverb.h"
#include <cmath>
#include <doctest/doctest.h>
#include <vector>

using namespace QuasarAudioLib2;

// Steps the caller's state and reads it as a signed number, which the factor brings to between -1
// and 1. The same start value repeats the same noise.
static float Noise(unsigned& u) { return float(int(u = u * 1664525u + 1013904223u)) * 0x1p-31f; }

// All lines frame by frame, as they are meant; the worker runs them one after another
static void RunPlainly(const Worker::Plan& plan, const Worker::FilterRow* pRows, float fAllPass, const float* pLeft,
                       const float* pRight, double* pOut, int iFrames)
{
    // One ring serves all lines: a place reads and then overwrites its cell, which is next read by
    // the place with the next lower position. With positions 0 and 69 in a length of 89, what
    // place 4 writes reaches place 0 after 69 frames, and what place 0 writes reaches place 4
    // after 20.
    std::vector<double> vRing(size_t(plan.m_iLength));
    std::vector<double> vStates(3 * Worker::kMaxLines);
    for (int t = 0; t < iFrames; ++t) {
        double adRead[Worker::kMaxLines] = {};
        const auto at = [&](int p) -> double& { return vRing[size_t((plan.m_aiPositions[p] + t) % plan.m_iLength)]; };
        // All reads of a frame come before its writes, since a place also needs its partner p ^ 4
        // as it was: in a single loop, place 4 would find the cell of place 0 overwritten. Places
        // without a line keep their 0.
        for (int p = 0; p < Worker::kLanes * plan.m_iRows; ++p)
            if (plan.m_aiPositions[p] >= 0)
                adRead[p] = std::clamp(at(p), -1.0, 1.0);
        pOut[t] = 0.0;
        for (int p = 0; p < Worker::kLanes * plan.m_iRows; ++p) {
            if (plan.m_aiPositions[p] < 0)
                continue;
            const auto value = [&](int k) { return double(pRows[p / Worker::kLanes].m_av[k][p % Worker::kLanes]); };
            const double dIn = double(p & 4 ? pRight[t] : pLeft[t]);
            double w = adRead[p] + double(plan.m_afMix[p]) * adRead[p ^ 4] + dIn;
            double* const pdStates = &vStates[size_t(3 * p)];
            // Two first-order filters in a row. The output needs the old state as well as the new
            // one, so pdStates[s] is replaced last.
            for (int s = 0; s < 2; ++s) {
                const double dNew = w * value(3 * s) + value(3 * s + 1) * pdStates[s];
                w = dNew + (value(3 * s + 2) - value(3 * s + 1)) * pdStates[s];
                pdStates[s] = dNew;
            }
            // An all-pass over one frame, which has to use its state before replacing it. With
            // 0.4, a w of 1 on an empty state writes -0.4 and leaves 1 - 0.16 = 0.84, which the
            // next frame writes if its w is 0.
            at(p) = pdStates[2] - double(fAllPass) * w;
            pdStates[2] = w + double(fAllPass) * at(p);
            pOut[t] += double(plan.m_afLeft[p]) * adRead[p];
        }
    }
}

TEST_CASE("Quasar ambience: the network is what its lines make of the input, however close they are")
{
    const struct
    {
        int m_iPairs;
        float m_fSize;
        int m_iSeed;
    } aCases[] = {
        { 1, 1.0f, 1000 }, { 5, 0.1f, 1 }, { 33, 12.0f, 3966889 }, { 33, 0.2f, 7 }, { 64, 0.1f, 8 }, { 64, 5.0f, 9 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iPairs);
        CAPTURE(c.m_fSize);
        Worker worker(44100.0f);
        ClickFreePlanner planner(44100.0f, worker);
        AmbienceSettings settings;
        settings.m_iPairs = c.m_iPairs;
        settings.m_fSize = c.m_fSize;
        settings.m_iSeed = c.m_iSeed;
        planner.Set(settings);
        // The first pass below makes no setPlan() call, so it counts on this to have given the
        // worker the plan.
        planner.snap();
        if (c.m_iSeed == 1000) { // rooms of stored sounds stay as they are
            CHECK(planner.GetPlan().m_iLength == 89);
            CHECK(planner.GetPlan().m_aiPositions[0] == 0);
            CHECK(planner.GetPlan().m_aiPositions[4] == 69);
        }

        unsigned uSeed = 5;
        Worker::FilterRow aRows[Worker::kMaxRows];
        for (auto& row : aRows)
            for (int l = 0; l < Worker::kLanes; ++l)
                for (int s = 0; s < 2; ++s) {
                    row.m_av[3 * s][l] = 0.6f;
                    row.m_av[3 * s + 1][l] = 0.3f * Noise(uSeed);
                    row.m_av[3 * s + 2][l] = row.m_av[3 * s + 1][l] + 0.3f * Noise(uSeed);
                }
        worker.filterChange(aRows, 0.4f, 0);
        worker.gainChange(1.0f, 1.0f, 0);

        constexpr int kFrames = 64 * 300;
        std::vector<float> vLeft(kFrames), vRight(kFrames), vOut(kFrames), vOutRight(kFrames);
        std::vector<double> vWanted(kFrames);
        for (size_t i = 0; i < kFrames; ++i) {
            vLeft[i] = 0.1f * Noise(uSeed);
            vRight[i] = 0.1f * Noise(uSeed);
        }
        double dError = 0.0, dSum = 0.0;
        for (const bool bAgain : { false, true }) { // after a clear nothing is left of what was there
            CAPTURE(bAgain);
            if (bAgain)
                worker.setPlan(planner.GetPlan());
            RunPlainly(planner.GetPlan(), aRows, 0.4f, vLeft.data(), vRight.data(), vWanted.data(), kFrames);
            for (size_t i = 0, n; i < kFrames; i += n) {
                // Gives blocks of 61, 64 and 64 frames in turn, as 0, 61 and 125 leave 0, 1 and 2
                // when divided by 3; the last block has 50. Blocks thus also start off the
                // multiples of 64.
                n = std::min<size_t>(i % 3 ? 64 : 61, kFrames - i);
                worker.process(int(n), &vLeft[i], &vRight[i], &vOut[i], &vOutRight[i]);
            }
            for (size_t i = 0; i < kFrames; ++i) {
                dError = std::max(dError, std::abs(double(vOut[i]) - vWanted[i]));
                dSum = std::max(dSum, std::abs(vWanted[i]));
            }
            CHECK(dSum > 0.0);
            CHECK(dError < 1e-4 * dSum);
        }
    }
}

// The impulse response without the dry sound; with a frequency, only what is near it
static std::vector<double> Response(float fFs, const AmbienceReverb::TSettings& settings, double dSeconds,
                                    double f = 0.0)
{
    AmbienceReverb reverb;
    reverb.reset(fFs);
    std::vector<double> v;
    for (int b = 0; double(v.size()) < dSeconds * double(fFs); ++b) {
        float aLeft[64] = {}, aRight[64] = {};
        aLeft[0] = b == 0 ? 1.0f : 0.0f;
        reverb.process(settings, 64, aLeft, aRight);
        v.insert(v.end(), aLeft, aLeft + 64);
    }
    // A band-pass with a gain of 1 at f. Four passes over the whole response steepen its flanks,
    // each from empty states; a frequency of 0 leaves the full band.
    const double w = 2.0 * M_PI * f / double(fFs), dWidth = 0.3 * std::sin(w);
    for (int iPass = 0; f > 0.0 && iPass < 4; ++iPass) {
        double x1 = 0.0, x2 = 0.0, y1 = 0.0, y2 = 0.0;
        for (double& x : v) {
            const double y = (dWidth * (x - x2) + 2.0 * std::cos(w) * y1 - (1.0 - dWidth) * y2) / (1.0 + dWidth);
            x2 = std::exchange(x1, x);
            y2 = std::exchange(y1, y);
            x = y;
        }
    }
    return v;
}

// Seconds to -60 dB, from where the energy that is still to come has lost 5 and 35 dB
static double DecayTime(const std::vector<double>& v, float fFs)
{
    double dAll = 0.0;
    for (const double d : v)
        dAll += d * d;
    double dLeft = dAll, dFrom = 0.0;
    for (size_t i = 0; i < v.size(); ++i) {
        dLeft -= v[i] * v[i];
        // The factors are 10 to the power of -0.5 and -3.5. The 30 dB between them are doubled to
        // make 60, so a fall of 0.5 s gives 1 s. A silent response, or one that doesn't get so far
        // down, gives -1, which fails the caller's bound.
        if (dFrom == 0.0 && dLeft < dAll * 0.31623)
            dFrom = double(i);
        if (dLeft < dAll * 0.00031623)
            return 2.0 * (double(i) - dFrom) / double(fFs);
    }
    return -1.0;
}

TEST_CASE("Quasar ambience: rooms decay in the times that are set, at any sample rate")
{
    for (const float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
        AmbienceReverb::TSettings s;
        s.m_fMix = 1.0f;
        s.m_Room.m_iPairs = 33;
        s.m_Room.m_fSize = 20.0f;
        s.m_Room.m_iSeed = 4000000;
        s.m_Room.m_fTime = 1000.0f;
        s.m_Room.m_fLowCorner = 250.0f;
        s.m_Room.m_fHighCorner = 4000.0f;
        const struct
        {
            float m_fLow, m_fHigh;
            double m_dFrequency, m_dTime;
        } aCases[] = {
            { 1.0f, 1.0f, 0.0, 1.0 },       { 2.0f, 0.25f, 1000.0, 1.0 }, { 2.0f, 0.25f, 60.0, 1.9 },
            { 2.0f, 0.25f, 15000.0, 0.26 }, { 0.3f, 1.5f, 60.0, 0.3 },    { 0.3f, 1.5f, 15000.0, 1.5 },
        };
        for (const auto& c : aCases) {
            s.m_Room.m_fLowTime = c.m_fLow;
            s.m_Room.m_fHighTime = c.m_fHigh;
            const double dTime = DecayTime(Response(fFs, s, 3.0, c.m_dFrequency), fFs);
            INFO(fFs, " Hz, at ", c.m_dFrequency, " Hz: ", dTime, " s");
            CHECK(std::abs(dTime / c.m_dTime - 1.0) < 0.15);
        }
    }
}

TEST_CASE("Quasar ambience: without a mix nothing changes, and nothing clicks while it plays")
{
    AmbienceReverb reverb;
    reverb.reset(48000.0f);
    AmbienceReverb::TSettings s;
    s.m_Room.m_iPairs = 33;
    s.m_Room.m_fSize = 20.0f;
    s.m_fMix = 0.0f;
    double dPhase = 0.0;
    float aLeft[64], aRight[64], fLast = 0.0f, fBefore = 0.0f;
    const auto run = [&](int iBlocks) { // answers the sharpest bend
        float fBend = 0.0f;
        for (; iBlocks > 0; --iBlocks) {
            for (int i = 0; i < 64; ++i)
                aLeft[i] = aRight[i] = float(0.3 * std::sin(dPhase += 0.02));
            reverb.process(s, 64, aLeft, aRight);
            for (const float f : aLeft) {
                // The second difference of three samples, kept across blocks and runs so that a
                // jump between them counts too. The bare sine bends by about 0.3 * 0.02 * 0.02 =
                // 0.00012, a jump of 0.01 by about 0.01.
                fBend = std::max(fBend, std::abs(f - 2.0f * fLast + fBefore));
                fBefore = std::exchange(fLast, f);
            }
        }
        return fBend;
    };
    run(10);
    CHECK(std::abs(fLast - 0.3 * std::sin(dPhase)) < 1e-7);
    s.m_fMix = 1.0f;
    run(500);
    const float fUsual = run(100);
    const struct
    {
        char m_aWhat[20];
        void (*m_pChange)(AmbienceReverb::TSettings&);
    } aChanges[] = {
        { "size", [](auto& t) { t.m_Room.m_fSize = 50.0f; } },
        { "quality", [](auto& t) { t.m_Room.m_iPairs = 10; } },
        { "variation", [](auto& t) { t.m_Room.m_iSeed = 5; } },
        { "time", [](auto& t) { t.m_Room.m_fTime = 500.0f; } },
        { "predelay", [](auto& t) { t.m_fPredelay = 0.1f; } },
        { "width", [](auto& t) { t.m_fWidth = 0.0f; } },
        { "shelf", [](auto& t) { t.m_fLowGain = -12.0f; } },
        { "gate", [](auto& t) { t.m_fGate = 0.03f; } }, // as far as a turned knob gets in a block
    };
    for (const auto& change : aChanges) {
        CAPTURE(change.m_aWhat);
        // Changes pile up, as s isn't put back: "time" is already heard with the new size, pairs
        // and seed. The run after the check lets one change settle before the next.
        change.m_pChange(s);
        const float fBend = run(100);
        INFO(fBend, ", usually ", fUsual);
        CHECK(fBend < 5.0f * fUsual + 1e-4f);
        run(500);
    }
}

TEST_CASE("Quasar ambience: places without a line don't sound, whatever was in the memory")
{
    alignas(ClickFreePlanner) unsigned char aMemory[sizeof(ClickFreePlanner)];
    // Filled before the constructor runs, so that a gain it leaves unset shows: these bytes read
    // as a float are about 1.5e16, where fresh memory might happen to hold 0.
    std::fill_n(aMemory, sizeof aMemory, 0x5a);
    Worker worker(48000.0f);
    ClickFreePlanner& planner = *new (aMemory) ClickFreePlanner(48000.0f, worker);
    planner.Set({ .m_fSize = 20.0f, .m_iPairs = 33 });
    planner.snap();
    const Worker::Plan& plan = planner.GetPlan();
    for (int i = 0; i < Worker::kLanes * plan.m_iRows; ++i)
        if (plan.m_aiPositions[i] < 0)
            CHECK((plan.m_afLeft[i] == 0.0f && plan.m_afRight[i] == 0.0f));
}

TEST_CASE("Quasar ambience: rests in silence, and wakes up as it was")
{
    AmbienceReverb::TSettings s;
    s.m_fMix = 1.0f;
    s.m_Room.m_iPairs = 33;
    s.m_Room.m_fSize = 20.0f;
    s.m_Room.m_fTime = 300.0f;
    s.m_fGate = 0.5f; // what can't be heard any more may still be there
    AmbienceReverb reverb;
    reverb.reset(48000.0f);
    const auto energy = [&](int iBlocks) {
        double d = 0.0;
        for (int b = 0; b < iBlocks; ++b) {
            float aLeft[64] = {}, aRight[64] = {};
            // An impulse starts each of the first 100 blocks, then 2900 silent ones follow, almost
            // 4 s for a room set to 300. The second call must find the reverb ready for the same
            // input: leftover sound or a late start would shift its energy.
            aLeft[0] = b < 100 ? 1.0f : 0.0f;
            reverb.process(s, 64, aLeft, aRight);
            for (const float f : aLeft)
                d += double(f * f);
        }
        return d;
    };
    const double dFirst = energy(3000), dAgain = energy(3000);
    CHECK(dFirst > 0.01);
    CHECK(std::abs(dAgain / dFirst - 1.0) < 0.05);
}
