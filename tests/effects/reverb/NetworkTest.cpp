/*
 * Tests the reverb network at several levels: the ring buffer CReverbLine alone, the network
 * through CReverbBase and CReverb, and then the node, the synthesizer's reverb and two plug-ins.
 * Most network cases set a reverb up, send an impulse, noise or a sine through the local Run, and
 * judge the returned sound by decay time, bends or the difference between two runs. Run keeps no
 * state of its own, so a reverb played twice goes on from where it was.
 */
#include "effects/reverb/Decay.h"
#include "effects/reverb/network/QuasarReverb.h"
#include "effects/reverb/network/ReverbLine.h"
#include "effects/reverb/network/SchroederReverbFX.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <functional>
#include <memory>

// Works in place on its own copy of the sound, which must have two channels of equal length. The
// block lengths are used in turn, over and over, and have to be above 0 or the loop would not move
// on. The callback gets the number of the block, not of the frame, and is called before that block
// is processed.
static TSound Run(CReverbBase& reverb, TSound sound, std::vector<long> vBlocks = { 512 },
                  const std::function<void(long)>& before = {})
{
    const long lTotal = long(sound[0].size());
    for (long i = 0, k = 0, n; i < lTotal; i += n, ++k) {
        // The last block is cut to what is left.
        n = std::min(vBlocks[size_t(k) % vBlocks.size()], lTotal - i);
        if (before)
            before(k);
        float* ap[2] = { sound[0].data() + i, sound[1].data() + i };
        reverb.Process(ap, ap, n, 1);
    }
    return sound;
}

static TSound Impulse(size_t uFrames)
{
    std::vector<float> v(uFrames);
    v[0] = 1.0f;
    return { v, v };
}

// Declared by hand, so these lines must keep matching the definitions the linker finds.
CPlugInShell* NewInstanceCVelvetVerbShell();
CPlugInShell* NewInstanceRoomSimulatorShell();

TEST_CASE("Delay line: what is read is what was written, silence before its begin, wherever the ring ends")
{
    CReverbLine<float> line;
    line.Allocate(150, 3);
    const std::vector<float> v = Noise(5000);
    const long lBegin = 1777;
    // The frames before lBegin are written with noise as well, yet have to read as silence once
    // Begin was called.
    const auto at = [&](long i) { return i < lBegin ? 0.0f : v[size_t(i)]; };
    bool bRight = true;
    for (long lNow = 0, k = 0, n; lNow + 64 < long(v.size()); lNow += n, ++k) {
        // Every third block has 64 frames, the others between 1 and 64, such as 38 for k = 1 and
        // 11 for k = 2. Before lBegin a block is cut so that one ends exactly there; otherwise the
        // comparison below could step over 1777 and Begin would never be called.
        n = std::min(k % 3 == 0 ? 64L : 1 + 37 * k % 64, lNow < lBegin ? lBegin - lNow : 64L);
        if (lNow == lBegin)
            line.Begin(size_t(lNow));
        line.Fill(size_t(lNow), n, [&](float* p) {
            // What lies 100 frames back must stand directly before the place being written,
            // without a break at the ring's end. This is asked only once 100 frames have come in
            // since the begin.
            const float* const pBefore = line.ReadInRow(size_t(lNow), 100);
            bRight = bRight && (lNow < lBegin + 100 || pBefore + 100 == p); // so an allpass can go on in what it writes
            std::copy_n(v.data() + lNow, n, p);
        });
        // Reading comes after Fill, so delay 0 must give the block just written, and 150 is the
        // longest delay that was allocated for.
        for (long lDelay = 0; lNow >= lBegin && lDelay <= 150; ++lDelay)
            for (long i = 0; i < n; ++i)
                bRight = bRight && line.Read(size_t(lNow), lDelay)[i] == at(lNow - lDelay + i);
    }
    CHECK(bRight);
}

TEST_CASE("Reverb network: the decay time is what is set, at every rate, quality and precision")
{
    const struct { float m_fFs, m_fSeconds; int m_iQuality; BitDepth_t m_eDepth; int m_iRoomType; float m_fSize; } aCases[] = {
        { 44100.0f,  0.5f, 1, kSinglePrecision, 4,  0.6f },
        { 48000.0f,  2.0f, 1, kSinglePrecision, 0,  0.2f },
        { 48000.0f,  2.0f, 2, kDoublePrecision, 6,  0.9f },
        { 96000.0f,  5.0f, 0, kSinglePrecision, 12, 0.5f },
        { 192000.0f, 1.0f, 1, kDoublePrecision, 8,  0.4f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fFs);
        CReverbBase* pReverb = nullptr;
        // REQUIRE ends the case if creation fails, before the pointer is used. From the next line
        // on the unique_ptr deletes the reverb at the end of each round.
        REQUIRE(CReverbBase::CreateAndInit(&pReverb, c.m_fFs, 512, c.m_iQuality, c.m_eDepth));
        const std::unique_ptr<CReverbBase> owner(pReverb);
        pReverb->SetRoomType(c.m_iRoomType);
        pReverb->SetRoomSize(c.m_fSize);
        pReverb->SetDecayTime(c.m_fSeconds);
        // Equal ratios make all bands decay alike, so the whole sound can be measured without
        // filtering.
        pReverb->SetCrossoverAndDamping(200.0f, 4000.0f, 1.0f, 1.0f, 1.0f);
        pReverb->SetEarlyLateMix(1.0f);
        pReverb->Reset();
        // One and a half decay times are enough, as the measurement ends where the remaining
        // energy has fallen by 30 dB, about half a decay time in.
        const TSound out = Run(*pReverb, Impulse(size_t(1.5f * c.m_fFs * c.m_fSeconds)));
        CHECK(DecayTime(out[0], double(c.m_fFs)) == doctest::Approx(c.m_fSeconds).epsilon(0.04));
        CHECK(DecayTime(out[1], double(c.m_fFs)) == doctest::Approx(c.m_fSeconds).epsilon(0.04));
    }
}

TEST_CASE("Reverb network: bands decay by their own ratios")
{
    CReverb<float> reverb;
    reverb.SetRoomType(4);
    reverb.SetRoomSize(0.6f);
    reverb.SetDecayTime(2.0f);
    reverb.SetEarlyLateMix(1.0f);
    // The ratios go from high to low: 0.5 above 3000 Hz, 1 between, 1.5 below 300 Hz. With 2 s
    // set, that makes the 1, 2 and 3 s expected below.
    reverb.SetCrossoverAndDamping(300.0f, 3000.0f, 0.5f, 1.0f, 1.5f);
    reverb.Reset();
    // No rate was set on this reverb, so the case relies on 44100 Hz being the one it starts with.
    const TSound out = Run(reverb, Impulse(4 * 44100));
    CProcData procData(512, 44100.0f, 1L);
    for (const auto& [fHz, dSeconds] : { std::pair{ 60.0f, 3.0 }, { 1000.0f, 2.0 }, { 15000.0f, 1.0 } }) {
        CAPTURE(fHz);
        CBiquadChain band(1, 2, procData, false, false);
        // A fresh copy for each band, because the filters overwrite it.
        std::vector<float> v = out[0];
        for (int i = 0; i < 2; ++i) {
            band.SetType(0, i, eBQBandPass, false);
            band.SetQ(0, i, 2.0f, -3.0f, false);
            band.SetFrequency(0, i, fHz, true);
        }
        for (size_t i = 0; i < v.size(); i += 512) {
            // The block length has to be known before Process; of the 176400 frames the last block
            // gets only 272.
            procData.BeginBlock(std::min(512L, long(v.size() - i)));
            band.SetInput(0, v.data() + i);
            band.SetOutput(0, v.data() + i);
            band.Process();
        }
        CHECK(DecayTime(v, 44100.0) == doctest::Approx(dSeconds).epsilon(0.12));
    }
}

TEST_CASE("Reverb network: the same sound for every block length, also between two rates and while it changes")
{
    // Builds a new reverb each time, so that two runs differ in nothing but their blocks. There is
    // no Reset after the setters, unlike in the cases above, so the settings may still be on their
    // way when the noise starts.
    const auto play = [](int iQuality, std::vector<long> vBlocks) {
        CReverb<float> reverb;
        reverb.SetQuality(iQuality);
        reverb.SetSampleRate(48000.0f);
        reverb.SetRoomType(2);
        reverb.SetAutoModulation(0.5f);
        reverb.SetDry(0.5f);
        reverb.SetRoomSize(0.8f);
        reverb.SetDensity(1.0f);
        return Run(reverb, { Noise(30000), Noise(30000, 1.0f, 2) }, std::move(vBlocks));
    };
    for (int iQuality : { 0, 1, 2 })
        CHECK(Difference(play(iQuality, { 512 }), play(iQuality, { 1, 33, 4096, 2, 3 })) < 1e-4f);
}

TEST_CASE("Reverb network: nothing that is turned clicks, quality included")
{
    CReverb<float> reverb;
    reverb.SetSampleRate(48000.0f);
    reverb.SetDecayTime(1.0f);
    reverb.SetRoomType(4);
    std::vector<float> v = Sine(48000 * 12, 110.0f, 0.3f);
    // Fades the sine in over 0.2 s, from 0 through a half at frame 4800, so that its start is no
    // bend itself.
    for (size_t i = 0; i < 9600; ++i)
        v[i] *= 0.5f - 0.5f * float(std::cos(M_PI * double(i) / 9600.0));
    // Each turn maps f, from 0 to just below 1, to its own range: room types 0 to 21, qualities 0
    // to 2. A turn added here is picked up by std::size, but then each one comes round less often.
    static const std::function<void(CReverbBase&, float)> s_aTurns[] = {
        [](auto& r, float f) { r.SetRoomSize(f); },
        [](auto& r, float f) { r.SetDensity(f); },
        [](auto& r, float f) { r.SetRoomWidth(f); },
        [](auto& r, float f) { r.SetDecayTime(0.3f + 3.0f * f); },
        [](auto& r, float f) { r.SetAttack(f); },
        [](auto& r, float f) { r.SetSpread(f); },
        [](auto& r, float f) { r.SetDiffusion(f); },
        [](auto& r, float f) { r.SetEcho(f, 50.0f + 700.0f * f); },
        [](auto& r, float f) { r.SetPreDelay(200.0f * f); },
        [](auto& r, float f) { r.SetRoomType(int(22.0f * f)); },
        [](auto& r, float f) { r.SetAutoModulation(f); },
        [](auto& r, float f) { r.SetRandomSeed(1000.0f * f); },
        [](auto& r, float f) { r.SetQuality(int(2.9f * f)); },
        [](auto& r, float f) { r.SetEarlyLateMix(f); },
        [](auto& r, float f) { r.SetWet(f); },
        [](auto& r, float f) { r.SetOutputEQEnable(f > 0.5f, f < 0.5f); },
    };
    uint32_t uSeed = 1;
    const TSound out = Run(reverb, { v, v }, { 256 }, [&](long k) {
        // The first turn comes at block 240 and is number 6, diffusion; the last of the 2250
        // blocks to bring one is 2240. That makes 51 turns, so each of the 16 comes at least three
        // times.
        if (k > 200 && k % 40 == 0) {
            uSeed = uSeed * 1664525u + 1013904223u;
            // The upper 24 bits fit a float exactly, so f never reaches 1. The fixed seed makes
            // every run turn the same way.
            s_aTurns[size_t(k / 40) % std::size(s_aTurns)](reverb, float(uSeed >> 8) / 16777216.0f);
        }
    });
    float fBend = 0.0f;
    size_t uWorst = 0;
    // The comparison is written with a negation so that a NaN is taken over too, where f > fBend
    // would pass it by.
    for (size_t k = 201; k < v.size() / 256 - 1; ++k)
        if (const float f = LargestBend(out[0], k * 256, (k + 1) * 256); !(f <= fBend)) {
            fBend = f;
            // Names the turn in whose 40 blocks the bend lies, so a failure points to an entry of
            // the table. Blocks 201 to 239 give 5 though nothing was turned yet.
            uWorst = k / 40 % std::size(s_aTurns);
        }
    CAPTURE(uWorst);
    CHECK(fBend < 0.003f);
}

TEST_CASE("Reverb node: all rooms sound, on both sides, and end")
{
    for (int iMode = 0; iMode < kNumReverbModes; ++iMode) {
        CAPTURE(iMode);
        CSchroederReverbFX fx(48000.0f, 1, 2);
        CProcData procData(512, 48000.0f, 1L);
        CSchroederReverb node(procData, 2);
        node.SetMode(SchroederReverbMode(iMode));
        node.SetDecayTime(1.0f);
        node.Reset();
        TSound in = Impulse(48000 * 5), out = in;
        for (size_t i = 0; i < in[0].size(); i += 512) {
            procData.BeginBlock(std::min(512L, long(in[0].size() - i)));
            for (long c = 0; c < 2; ++c) {
                // The pointers move on with every block, so they are set again before each
                // Process.
                node.SetInput(c, in[size_t(c)].data() + i);
                node.SetOutput(c, out[size_t(c)].data() + i);
            }
            node.Process();
        }
        for (const auto& v : out) {
            CHECK(Peak(v, 0, 48000) > 0.01f);
            CHECK(Peak(v, 0, 48000) < 2.0f);
            // Four seconds are four times the decay time set.
            CHECK(Peak(v, 48000 * 4) < 1e-4f);
        }
        CHECK(Difference(out[0], out[1]) > 0.01f);
    }
}

TEST_CASE("Synthesizer reverb: its shelves come after the reverb")
{
    schroederReverb* const p = schroederReverb::CreateReverb(2, 512, 48000.0f);
    TSound sound = Impulse(512), out = sound;
    for (int k = 0; k < 40; ++k) {
        float *apIn[2] = { sound[0].data(), sound[1].data() }, *apOut[2] = { out[0].data(), out[1].data() };
        p->process(512, apIn, apOut, 2.0f, 0.02f, 0.5f, 0.8f, 1.0f, 200.0f, 1.0f, 4000.0f, 0.8f, 100.0f, -20.0f, 100.0f,
                   -20.0f, 1.0f, 34.0f);
        // The two shelves at -20 dB make a tenth. For this ratio, process has to leave the sound
        // from before the shelves in its input buffers, since they go in silent from the second
        // block on.
        if (k == 39)
            CHECK(Peak(out[0]) / Peak(sound[0]) == doctest::Approx(0.1f).epsilon(0.25));
        // Only the first block brings the impulse; each later one starts from new zeros, whatever
        // process left in the buffers.
        sound = TSound(2, std::vector<float>(512));
    }
    schroederReverb::DestroyReverb(p);
}

TEST_CASE("Reverb network: the first sound has its reflections in full")
{
    CReverb<float> reverb;
    reverb.SetRoomType(4);
    reverb.SetRoomSize(0.1f);
    reverb.SetEarlyLateMix(0.0f);
    reverb.Reset();
    // The two are played in this order on the same reverb with no Reset between, so the second
    // impulse meets a network that has already run.
    const TSound first = Run(reverb, Impulse(48000)), later = Run(reverb, Impulse(48000));
    CHECK(Peak(later[0], 0, 1000) > 0.0f);
    CHECK(Largest(0, 1000, [&](size_t i) { return first[0][i] - later[0][i]; }) < 0.05f * Peak(later[0], 0, 1000));
}

TEST_CASE("Reverbs tell how long they sound on, and that a frozen one doesn't end")
{
    const struct
    {
        CPlugInShell* (*m_pNew)();
        // The numbers of the controls for decay time and freeze differ between the plug-ins and
        // must follow their lists of controls.
        int m_iTime, m_iFreeze;
    } aCases[] = { { NewInstanceCVelvetVerbShell, 6, 16 }, { NewInstanceRoomSimulatorShell, 4, 9 } };
    for (const auto& c : aCases) {
        CTestPlugIn plugIn(c.m_pNew(), 2);
        plugIn->CtrlSetValue(c.m_iTime, 5.0f);
        plugIn.Run(512);
        // The time is counted in frames at 48000 Hz: at least the 5 s set, but less than a second
        // more.
        CHECK(plugIn->GetRegionGate() >= 5 * 48000);
        CHECK(plugIn->GetRegionGate() < 6 * 48000);
        // In the second round the freeze is set right after Reset, so the block that follows must
        // not clear it again.
        for (int i = 0; i < 2; ++i) { // also with the first block after a reset, which lets go of it
            plugIn->CtrlSetValue(c.m_iFreeze, 1.0f);
            plugIn.Run(512);
            CHECK(plugIn->GetRegionGate() > 1L << 60);
            plugIn->Reset();
            CHECK(plugIn->CtrlValue(c.m_iFreeze) == 0.0f);
        }
    }
}
