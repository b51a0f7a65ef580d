/*
 * Drives the mixing nodes with constant inputs, so that an output sample is directly the gain in
 * force at that frame. Most helpers rest on this: Run wires a node, renders one block and returns
 * its outputs, and LargestStep finds the biggest jump between neighbouring frames, including the
 * one from the block before. Cases that compare two ways of rendering use sines or random changes
 * instead and expect equal buffers. Glides last a fixed time, not a number of blocks, so the tests
 * render past that time before they read a settled gain. Nodes share their CProcData, and
 * BeginBlock has to set its frame count before they are processed.
 */
#include "Sound.h"
#include "dsp/blocks/mixing/DryMixer.h"
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/blocks/mixing/Scaler.h"
#include "dsp/blocks/mixing/StereoMixer.h"
#include "dsp/blocks/mixing/Xfader.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <doctest/doctest.h>
#include <functional>
#include <vector>

using TBuffer = std::vector<float>;

// A constant 1 on each input; answers one block per output
static std::vector<TBuffer> Run(CGen& node, CProcData& procData, long lInputs, long lOutputs, long lFrames)
{
    // The input buffer lives only as long as this call, so the node is wired anew each time.
    // Processing it afterwards without new inputs would read freed memory. The outputs start at
    // zero.
    const auto uFrames = size_t(lFrames);
    TBuffer vOne(uFrames, 1.0f);
    std::vector<TBuffer> vOut(size_t(lOutputs), TBuffer(uFrames, 0.0f));
    for (long i = 0; i < lInputs; ++i)
        node.SetInput(i, vOne.data());
    for (long j = 0; j < lOutputs; ++j)
        node.SetOutput(j, vOut[size_t(j)].data());
    procData.BeginBlock(lFrames);
    node.Process();
    return vOut;
}

static float LargestStep(const TBuffer& v, float fBefore)
{
    // The first difference is taken against fBefore, the last sample of the previous block, so a
    // click at a block border counts as well.
    float fStep = 0.0f;
    for (float f : v) {
        KeepLargest(fStep, f - fBefore);
        fBefore = f;
    }
    return fStep;
}

TEST_CASE("Mixer: stereo gains")
{
    // The gains follow 1 - s², where s is the distance from a side as a share of the width: 1 -
    // 0.25 = 0.75 in the middle, and 1 and 0 at the ends. A pan of 3 is held at 1. Down by 6 dB
    // and inverted, the centre gives -0.5 * 0.75 = -0.375. An octave above with a key pan of 0.5
    // moves the pan to 0.1, so s becomes 0.55 and 0.45.
    const struct { const char* m_pWhat; std::function<void(CMixer&)> set; float m_fL, m_fR; } aCases[] = {
        { "centre", [](CMixer&) {}, 0.75f, 0.75f },
        { "compensated centre", [](CMixer& m) { m.SetCompensated(true); }, 1.0f, 1.0f },
        { "left", [](CMixer& m) { m.SetPan(0, -1.0f); }, 1.0f, 0.0f },
        { "beyond right", [](CMixer& m) { m.SetPan(0, 3.0f); }, 0.0f, 1.0f },
        { "inverted, 6 dB down", [](CMixer& m) { m.SetLeveldB(0, -6.0206f, true); }, -0.375f, -0.375f },
        { "an octave above the middle", [](CMixer& m) { m.SetKeyPan(0, 0.5f); m.SetStart(72.0f, false); }, 1.0f - 0.55f * 0.55f, 1.0f - 0.45f * 0.45f },
        { "switched off", [](CMixer& m) { m.SetInputActivity(0, false); }, 0.0f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        CProcData procData(512, 48000.0f, 32L);
        CMixer mixer(procData, 1, 2, nullptr);
        c.set(mixer);
        mixer.Start();
        const auto vOut = Run(mixer, procData, 1, 2, 100);
        // The first and the last frame must agree: after Start the gains are there at once,
        // without a glide.
        for (size_t i : { 0u, 99u }) {
            CHECK(vOut[0][i] == doctest::Approx(c.m_fL));
            CHECK(vOut[1][i] == doctest::Approx(c.m_fR));
        }
    }
    CProcData procData(64, 48000.0f, 32L);
    CHECK_THROWS_AS(CMixer(procData, 0, 2, nullptr), std::invalid_argument);
    CHECK_THROWS_AS(CMixer(procData, 1, 9, nullptr), std::invalid_argument);
}

TEST_CASE("Mixer: changes glide, whatever the blocks are")
{
    // The pairs cover blocks that are multiples of the control block, blocks one frame longer,
    // blocks shorter than one and blocks that end in the middle of one.
    for (const auto& [lControl, lFrames] : { std::pair(32L, 512L), std::pair(32L, 33L), std::pair(32L, 7L),
                                             std::pair(512L, 512L), std::pair(64L, 441L) }) {
        CAPTURE(lControl);
        CAPTURE(lFrames);
        CProcData procData(512, 48000.0f, lControl);
        CMixer mixer(procData, 2, 2, nullptr);
        // The second input is switched off before the first block, so the mixer starts with it
        // silent and only one voice at 0.75.
        mixer.SetInputActivity(1, false);
        float fLast = Run(mixer, procData, 2, 2, lFrames)[0].back();
        CHECK(fLast == 0.75f);
        const auto settle = [&](float fTarget) { // 10 ms, or a control block if that is longer
            // Renders the glide plus two control blocks and one block, since a change may have to
            // wait for the next control block before it begins. With 32 and 7 frames the loop goes
            // on to 553 frames, past the limit of 551.
            const long lGlide = std::max(480L, lControl);
            for (long lDone = 0; lDone < lGlide + 2 * lControl + lFrames; lDone += lFrames) {
                const auto vOut = Run(mixer, procData, 2, 2, lFrames);
                CHECK(LargestStep(vOut[0], fLast) < 0.0033f); // a pan moves 0.75 / 480 a frame at most
                fLast = vOut[0].back();
            }
            CHECK(fLast == doctest::Approx(fTarget));
        };
        mixer.SetPan(0, -1.0f);
        settle(1.0f);
        mixer.SetMasterLevel(0.5f);
        settle(0.5f);
        mixer.SetInputActivity(0, false);
        settle(0.0f);
        // Only after the fade has ended may the mixer report that it has no signal. Its caller
        // could otherwise drop a voice that is still sounding.
        CHECK_FALSE(mixer.GetSignal());
        // The master level is still 0.5, and this input was never panned: 0.5 * 0.75 = 0.375.
        mixer.SetInputActivity(1, true);
        settle(0.375f);
        CHECK(mixer.GetSignal());
    }
}

TEST_CASE("Mixer: a level that was set in silence comes back alike in blocks of any length")
{
    // Renders four stretches of 512 frames and returns the last: playing, switched off, master
    // level changed while off, switched on again. 512 frames are longer than the 480 of a glide,
    // so each change is finished before the next. The block length has to divide 512, or the two
    // results would differ in size.
    const auto play = [](long lFrames) {
        CProcData procData(512, 48000.0f, 32L);
        CMixer mixer(procData, 1, 1, nullptr);
        const auto run = [&] {
            TBuffer all;
            for (long lDone = 0; lDone < 512; lDone += lFrames) {
                const auto vOut = Run(mixer, procData, 1, 1, lFrames);
                all.insert(all.end(), vOut[0].begin(), vOut[0].end());
            }
            return all;
        };
        run();
        mixer.SetInputActivity(0, false);
        run();
        mixer.SetMasterLevel(0.1f);
        run();
        mixer.SetInputActivity(0, true);
        return run();
    };
    // One long block and 16 short ones must give the same fade-in. A mixer that left its master
    // glide unfinished while silent would come back at a level that depends on the number of
    // calls.
    CHECK(Difference(play(512), play(32)) < 1e-6f);
}

TEST_CASE("Mixer: a voice that starts, and one that is shut down")
{
    CProcData procData(512, 48000.0f, 32L);
    CMixer mixer(procData, 1, 1, nullptr);
    // The second argument asks for a fade-in, which spans one control block: 1/32 at the first
    // frame, 1 at frame 31.
    mixer.SetStart(60.0f, true);
    mixer.Start();
    auto vOut = Run(mixer, procData, 1, 1, 64);
    CHECK(vOut[0][0] == doctest::Approx(1.0f / 32.0f)); // up within the first control block
    CHECK(vOut[0][31] == doctest::Approx(1.0f));
    // The argument is the length of the fade-out in control blocks. With 3 it reaches zero at
    // frame 95; 0 is treated like 1 and gets there at frame 31, still without a jump.
    for (long lBlocks : { 3L, 0L }) {
        // The second round begins with a mixer that has been shut down, so it has to be started
        // and brought back to full level first.
        mixer.Start();
        Run(mixer, procData, 1, 1, 64);
        mixer.Shutdown(lBlocks);
        // Shutdown only begins the fade. The mixer must report a signal until the block with the
        // fade has been rendered.
        CHECK(mixer.GetSignal());
        vOut = Run(mixer, procData, 1, 1, 128);
        CHECK(LargestStep(vOut[0], 1.0f) < 1.01f / 32.0f);
        CHECK(vOut[0][size_t(std::max(lBlocks, 1L) * 32 - 1)] == doctest::Approx(0.0f));
        CHECK_FALSE(mixer.GetSignal());
        CHECK(Run(mixer, procData, 1, 1, 32)[0] == TBuffer(32, 0.0f));
    }
}

TEST_CASE("Mixer: imposed, in place and interleaved mixes equal plain ones")
{
    constexpr long kFrames = 300;
    CProcData procData(512, 48000.0f, 32L);
    TBuffer vA(kFrames), vB(kFrames);
    for (size_t i = 0; i < kFrames; ++i) {
        vA[i] = std::sin(0.1f * float(i));
        vB[i] = std::cos(0.07f * float(i));
    }
    // Mixers from here have identical settings, so whatever differs between two results comes from
    // the way they were rendered.
    const auto make = [&] {
        auto p = std::make_unique<CMixer>(procData, 2, 2, nullptr);
        p->SetPan(0, -0.3f);
        p->SetPan(1, 0.8f);
        p->ResetAndEnableFades();
        return p;
    };
    // 300 frames are nine control blocks of 32 and a rest of 12, so an incomplete control block is
    // part of each comparison. doctest runs the case from the top for each subcase, which gives
    // every one fresh vA and vB even though some of them overwrite these.
    procData.BeginBlock(kFrames);
    TBuffer vL(kFrames), vR(kFrames);
    const auto pPlain = make();
    pPlain->SetInput(0, vA.data());
    pPlain->SetInput(1, vB.data());
    pPlain->SetOutput(0, vL.data());
    pPlain->SetOutput(1, vR.data());
    pPlain->Process();

    SUBCASE("outputs are the inputs, crossed")
    {
        // Output 0 lands in the buffer of input 1 and the other way round. Writing one output
        // before both inputs have been read would destroy what the other output needs.
        const auto pMixer = make();
        pMixer->SetInput(0, vA.data());
        pMixer->SetInput(1, vB.data());
        pMixer->SetOutput(0, vB.data());
        pMixer->SetOutput(1, vA.data());
        pMixer->Process();
        for (size_t i = 0; i < kFrames; ++i) {
            CHECK(vB[i] == doctest::Approx(vL[i]));
            CHECK(vA[i] == doctest::Approx(vR[i]));
        }
    }
    SUBCASE("four speakers, two of them in the inputs")
    {
        const float aAzimuths[] = { -30.0f, 30.0f, -110.0f, 110.0f };
        const auto mix = [&](std::vector<float*> vpOut) {
            CMixer mixer(procData, 2, 4, aAzimuths);
            mixer.SetDiversity(0, 1.0f);
            mixer.SetDiversity(1, 0.5f);
            mixer.SetInput(0, vA.data());
            mixer.SetInput(1, vB.data());
            for (size_t j = 0; j < 4; ++j)
                mixer.SetOutput(long(j), vpOut[j]);
            mixer.Process();
        };
        std::vector<TBuffer> vOut(4, TBuffer(kFrames)), vRear(2, TBuffer(kFrames));
        // The plain mix has to come first, because the second one overwrites its own inputs vA and
        // vB. The rear outputs have buffers of their own and still depend on the inputs as they
        // were.
        mix({ vOut[0].data(), vOut[1].data(), vOut[2].data(), vOut[3].data() });
        mix({ vA.data(), vB.data(), vRear[0].data(), vRear[1].data() });
        for (size_t i = 0; i < kFrames; ++i) {
            CHECK(vA[i] == doctest::Approx(vOut[0][i]));
            CHECK(vRear[1][i] == doctest::Approx(vOut[3][i]));
        }
    }
    SUBCASE("half of what the outputs held stays")
    {
        TBuffer vL2(kFrames, 2.0f), vR2(kFrames, -2.0f);
        const auto pMixer = make();
        // Half of the 2 and -2 that the buffers held remains under the mix, hence +1 and -1.
        pMixer->SetImposeLevel(0.5f);
        pMixer->SetInput(0, vA.data());
        pMixer->SetInput(1, vB.data());
        pMixer->SetOutput(0, vL2.data());
        pMixer->SetOutput(1, vR2.data());
        pMixer->Process();
        for (size_t i = 0; i < kFrames; ++i) {
            CHECK(vL2[i] == doctest::Approx(vL[i] + 1.0f));
            CHECK(vR2[i] == doctest::Approx(vR[i] - 1.0f));
        }
    }
    SUBCASE("three mixers share interleaved buffers, each with its own modulation")
    {
        // Frame i of mixer j is at 3 * i + j. The modulation is interleaved in the same way but
        // has one value per control block: 300 frames need 10 of them for each mixer.
        TBuffer vInA(3 * kFrames), vInB(3 * kFrames), vOutL(3 * kFrames), vOutR(3 * kFrames), vMod(3 * 10);
        for (size_t i = 0; i < kFrames; ++i)
            for (size_t j = 0; j < 3; ++j) {
                vInA[3 * i + j] = vA[i];
                vInB[3 * i + j] = vB[i];
            }
        for (size_t k = 0; k < vMod.size(); ++k)
            vMod[k] = float(k % 3); // levels 1, 2 and 3
        std::vector<std::unique_ptr<CMixer>> vMixers;
        std::vector<ICGen*> vNodes;
        for (int j = 0; j < 3; ++j) {
            vMixers.push_back(make());
            vNodes.push_back(vMixers.back().get());
            for (long i : { 0L, 1L })
                vMixers.back()->SetModulation(i, 0, vMod.data());
            // All three get the same base pointers. Their place in the array that is passed to
            // Process decides which lane each one uses.
            vNodes[size_t(j)]->SetInput(0, vInA.data());
            vNodes[size_t(j)]->SetInput(1, vInB.data());
            vNodes[size_t(j)]->SetOutput(0, vOutL.data());
            vNodes[size_t(j)]->SetOutput(1, vOutR.data());
        }
        // The call to the first node renders all three. With an array the arguments are stride and
        // number of nodes; with a null pointer the second one is the lane of a single node. The
        // levels of 1, 2 and 3 show whether a lane got the modulation of another.
        vNodes[0]->Process(3, 3, vNodes.data());
        for (size_t i = 0; i < kFrames; ++i)
            for (size_t j = 0; j < 3; ++j) {
                CHECK(vOutL[3 * i + j] == doctest::Approx(vL[i] * float(j + 1)));
                CHECK(vOutR[3 * i + j] == doctest::Approx(vR[i] * float(j + 1)));
            }
    }
}

// Voices that add to one mix are rendered together. Whatever happens to them, and however their groups change as notes
// end, each has to sound as it would alone.
TEST_CASE("Mixer: four voices side by side sound like one after the other")
{
    const auto vRandom = Noise(20000); // -1 to 1
    size_t uRandom = 0;
    // Reads through a fixed noise table and starts over at its end, so a run with the same table
    // makes the same changes.
    const auto random = [&] { return vRandom[uRandom++ % vRandom.size()]; };
    for (const bool bModulated : { false, true }) {
        CAPTURE(bModulated);
        CProcData procData(512, 48000.0f, 32L);
        // The buffers hold four lanes of up to 512 frames. The outputs start at 1 and not at 0,
        // because the mixers add to what is there: an impose level of 0.5 would go unnoticed on
        // zeros.
        TBuffer vIn(2048, 1.0f), vMod(2048, 0.3f), avOut[2][2];
        std::unique_ptr<CMixer> apMixers[2][4];
        size_t auOrder[4] = { 0, 1, 2, 3 };
        // Set 0 is rendered in groups and set 1 voice by voice. Voice k of both sets has the same
        // wiring apart from the output buffers.
        for (int s = 0; s < 2; ++s)
            for (int k = 0; k < 4; ++k) {
                apMixers[s][k] = std::make_unique<CMixer>(procData, 1, 2, nullptr);
                apMixers[s][k]->SetImposeLevel(1.0f);
                apMixers[s][k]->SetInput(0, vIn.data());
                apMixers[s][k]->SetModulation(0, 0, bModulated ? vMod.data() : nullptr);
                for (long j = 0; j < 2; ++j) {
                    avOut[s][j].assign(2048, 1.0f);
                    apMixers[s][k]->SetOutput(j, avOut[s][j].data());
                }
            }
        for (int b = 0; b < 2000; ++b) {
            for (int k = 0; k < 4 && b % 8 == 0; ++k) { // in between they come to rest
                // Drawn once per voice and applied to both sets. Separate draws would let them
                // drift apart for reasons that have nothing to do with grouping.
                const float fWhat = random(), fValue = random();
                for (auto& apMixer : apMixers) {
                    CMixer& mixer = *apMixer[k];
                    // The first threshold that fWhat exceeds picks the change, and at 0.05 or
                    // below the voice is left alone. A value of 0.4 moves the modulation if there
                    // is one, and otherwise falls through to the impose level.
                    if (fWhat > 0.9f)
                        mixer.SetLevel(0, fValue);
                    else if (fWhat > 0.8f)
                        mixer.SetPan(0, fValue);
                    else if (fWhat > 0.6f)
                        mixer.SetInputActivity(0, fValue > 0.0f);
                    else if (fWhat > 0.5f)
                        mixer.SetStart(60.0f, fValue > 0.0f), mixer.Start();
                    else if (fWhat > 0.45f)
                        mixer.Shutdown(4);
                    else if (fWhat > 0.35f && bModulated) // else a single voice glides through its whole call
                        mixer.SetLevelModOffset(0, fValue), mixer.SetLevelModScale(0, 1.0f - fValue);
                    else if (fWhat > 0.25f)
                        mixer.SetImposeLevel(fValue > -0.5f ? 1.0f : 0.5f);
                    else if (fWhat > 0.15f)
                        mixer.SetMasterLevel(1.0f + fValue);
                    else if (fWhat > 0.05f)
                        mixer.SetUsed(fValue > -0.5f);
                }
            }
            // New modulation values every fourth block; in between they stay the same and a glide
            // can end.
            for (float& f : vMod)
                f = b % 4 ? f : random();
            // Anything from 1 to 511 frames, so blocks rarely end on a border of the control
            // block.
            procData.BeginBlock(1 + long(255.0f * (1.0f + random())));
            // Exchanges two places in the order, which puts voices into other lanes and beside
            // other neighbours. The index stays within 0 to 3, since 2 + 1.99 * random() lies
            // between 0.01 and 3.99.
            std::swap(auOrder[b % 4], auOrder[size_t(2.0f + 1.99f * random())]);
            // In three of 16 blocks the group shrinks to between one and four voices, as it does
            // when notes end. Those left out aren't rendered in either set and have to resume
            // alike later.
            const long lCount = b % 16 > 12 ? 1 + long(1.99f * (1.0f + random())) : 4;
            if (b % 64 == 63) { // alone, not side by side
                // Without stride and lane the voice writes its frames one after the other, and
                // both sets do the same. It then returns to a group with a state that was left by
                // another way of rendering.
                for (auto& apMixer : apMixers)
                    apMixer[auOrder[0]]->Process();
            } else {
                ICGen* apGroup[4] = {};
                for (long i = 0; i < lCount; ++i) {
                    // Place i in the group is also the lane, so the single voice in set 1 is given
                    // i as its offset and reads the same input and modulation lane.
                    apGroup[i] = apMixers[0][auOrder[i]].get();
                    if (apGroup[0]->GetUsed()) // else the whole group is silent
                        apMixers[1][auOrder[i]]->Process(4, i, nullptr);
                }
                apGroup[0]->Process(4, lCount, apGroup);
            }
            float fWorst = 0.0f;
            for (int j = 0; j < 2; ++j)
                for (size_t i = 0; i < 2048; ++i) {
                    // Compares the whole buffers, not just the frames of this block, so a write
                    // into a foreign lane or past the end shows up too. Both are then set back to
                    // 1, or the added mixes would pile up from block to block.
                    KeepLargest(fWorst, avOut[0][j][i] - avOut[1][j][i]);
                    avOut[0][j][i] = avOut[1][j][i] = 1.0f;
                }
            REQUIRE(fWorst < 1e-4f);
        }
    }
}

TEST_CASE("Mixer: a voice that was rewired keeps its own modulation among the others")
{
    CProcData procData(32, 48000.0f, 32L);
    procData.BeginBlock(32);
    TBuffer vIn(128, 1.0f), vLow(4, 0.25f), vHigh(4, 0.5f), vOut(128);
    CMixer first(procData, 1, 1, nullptr), second(procData, 1, 1, nullptr);
    ICGen* apBoth[] = { &first, &second };
    for (CMixer* p : { &first, &second }) {
        p->SetImposeLevel(1.0f);
        p->SetInput(0, vIn.data());
        p->SetOutput(0, vOut.data());
        p->SetModulation(0, 0, vLow.data());
    }
    // Renders the two as a group once, while both still read vLow. Anything the group remembers
    // about its modulation is out of date after the next line.
    first.Process(4, 2, apBoth);
    second.SetModulation(0, 0, vHigh.data());
    for (int i = 0; i < 2; ++i) // each comes to rest by itself
        for (ICGen*& p : apBoth)
            p->Process(4, 1, &p);
    // Clears what the calls above have added, since an impose level of 1 keeps the old content.
    std::fill(vOut.begin(), vOut.end(), 0.0f);
    first.Process(4, 2, apBoth);
    // A level of 1 plus the modulation gives 1.25 in lane 0 and 1.5 in lane 1. With the old
    // pointer lane 1 would also be at 1.25.
    CHECK(vOut[0] == doctest::Approx(1.25f));
    CHECK(vOut[1] == doctest::Approx(1.5f));
}

TEST_CASE("Mixer: surround")
{
    // Left, right, centre, LFE, surround left and right
    const float aAngles[] = { -30.0f, 30.0f, 0.0f, 1000.0f, -110.0f, 110.0f };
    CProcData procData(512, 48000.0f, 32L);
    CMixer mixer(procData, 1, 6, aAngles);
    // Makes a pan of 1 mean 180 degrees. A pan of -110/180 then points exactly at the left
    // surround speaker, and -1 straight behind.
    mixer.SetPanAngle(180.0f);
    mixer.SetCompensated(true);
    // Takes the last frame of 512, when a glide of 480 frames has ended. A call therefore also
    // finishes a change that was made just before it.
    const auto gains = [&] {
        std::vector<float> v;
        for (const TBuffer& vOut : Run(mixer, procData, 1, 6, 512))
            v.push_back(vOut.back());
        return v;
    };
    const auto power = [](const std::vector<float>& v) {
        float f = 0.0f;
        for (float g : v)
            f += g * g;
        return f;
    };

    for (float fPan : { -1.0f, -110.0f / 180.0f, -0.1f, 0.0f, 0.3f, 0.9f }) {
        CAPTURE(fPan);
        mixer.SetPan(0, fPan);
        mixer.Start();
        const auto v = gains();
        // Compensated, the squares of the gains add up to 1 wherever the source is. The LFE stays
        // out of the panning, for its angle of 1000 is no place on the circle.
        CHECK(power(v) == doctest::Approx(1.0f).epsilon(0.001));
        CHECK(v[3] == 0.0f);
        if (fPan == 0.0f)
            CHECK(v[2] == doctest::Approx(1.0f)); // alone, since both neighbours are away by their whole angle
    }
    // From right behind to left behind by the shorter way: the front stays silent
    mixer.SetPan(0, 0.9f);
    mixer.Start();
    gains();
    // From 162 to -162 degrees it is 36 degrees across the back, but 324 through the front.
    // Gliding the pan value itself would take the long way and be heard in front.
    mixer.SetPan(0, -0.9f);
    // Three blocks of 200 frames cover the entire glide, so the peaks catch a passing sound and
    // not only the end.
    for (int i = 0; i < 3; ++i) {
        const auto vOut = Run(mixer, procData, 1, 6, 200);
        for (long j : { 0L, 1L, 2L })
            CHECK(Peak(vOut[size_t(j)]) < 1e-6f);
    }
    CHECK(gains()[4] > gains()[5]);

    mixer.SetDiversity(0, 1.0f); // in the middle of the ring all five play alike
    mixer.Start();
    // Five equal gains whose squares add up to 1 are sqrt(1/5), about 0.447.
    for (size_t j : { 0u, 1u, 2u, 4u, 5u })
        CHECK(gains()[j] == doctest::Approx(std::sqrt(0.2f)).epsilon(0.001));

    mixer.SetEnableCenter(false);
    CHECK(gains()[2] == 0.0f);
    mixer.SetLfeLevel(0.5f);
    CHECK(gains()[3] == doctest::Approx(0.5f));
    // Routed to the LFE only, the input leaves the ring and plays there at full gain, no longer at
    // the 0.5 set above.
    mixer.SetRouteToLfeOnly(0, true);
    CHECK(gains() == std::vector<float>{ 0.0f, 0.0f, 0.0f, 1.0f, 0.0f, 0.0f });
}

TEST_CASE("Surround gains: a source between two speakers moves evenly, also where speakers stand above each other")
{
    const float aAngles[] = { -30.0f, 30.0f, -110.0f, 110.0f, -30.0f, 30.0f }; // the last two are high
    CSurroundGain panner(aAngles, nullptr, 6, false, true);
    float aLast[6] = {}, aGains[6];
    // Two whole turns, in steps of one degree, cross the seam at 180 degrees in both halves. A
    // jump there or at a speaker would exceed 0.03.
    for (int a = -360; a <= 360; ++a) {
        panner.SetAzimuth(float(a));
        // The result tells whether the gains had to be calculated again: true for a new azimuth,
        // false when nothing has changed since, as the call after the loop checks.
        REQUIRE(panner.CalcSurroundGain(1.0f, aGains));
        for (int c = 0; c < 6; ++c) {
            if (a > -360)
                CHECK(std::abs(aGains[c] - aLast[c]) < 0.03f);
            aLast[c] = aGains[c];
        }
        // Speakers 0 and 4 share an azimuth and differ in height only, so they must get exactly
        // the same gain.
        CHECK(aGains[0] == aGains[4]);
    }
    CHECK_FALSE(panner.CalcSurroundGain(1.0f, aGains));
    panner.SetSeparation(true, 0.0f, 0.0f, 1.0f); // both sides alike
    panner.SetAzimuth(-90.0f);
    panner.CalcSurroundGain(1.0f, aGains);
    CHECK(aGains[2] == doctest::Approx(aGains[3]));
}

TEST_CASE("Matrix mixer: a change glides exactly as long as set, after its delay")
{
    CProcData procData(256, 48000.0f, 32L);
    CMixNtoM mixer(procData, 1, 1, 20.0f, false);
    // Renders one block at the initial level of zero, so that the change meets a mixer that is
    // already running.
    Run(mixer, procData, 1, 1, 256);
    // The delay is given in milliseconds: 300 / 48 = 6.25 ms are 300 frames. The fade of 20 ms
    // takes another 960 and ends at frame 1260. Block 3 ends at 1024, still fading, and block 4 at
    // 1280, when it is over.
    mixer.SetLevelForInOut(1.0f, 0, 0, 300.0f / 48.0f);
    TBuffer v;
    for (int i = 0; i < 6; ++i) {
        const auto vOut = Run(mixer, procData, 1, 1, 256);
        v.insert(v.end(), vOut[0].begin(), vOut[0].end());
        CHECK(mixer.IsFading() == (i < 4));
    }
    CHECK(v[300] == 0.0f);
    CHECK(v[300 + 480] == doctest::Approx(0.5f));
    CHECK(v[300 + 960] == 1.0f);
    // A linear fade moves by 1/960 a frame. A larger step would mean that it started late or made
    // up for lost time.
    CHECK(LargestStep(v, 0.0f) < 1.01f / 960.0f);
}

TEST_CASE("Matrix mixer: channels change places in their own buffers")
{
    CProcData procData(64, 48000.0f, 32L);
    CMixNtoM mixer(procData, 3, 3, 0.0f, false);
    TBuffer av[] = { TBuffer(64, 1.0f), TBuffer(64, 2.0f), TBuffer(64, 3.0f) };
    for (unsigned i = 0; i < 3; ++i) {
        mixer.SetInput(long(i), av[i].data());
        mixer.SetOutput(long(i), av[i].data());
        // Input i goes to output i + 1, and the last one to output 0. As each buffer is input and
        // output at once, the mixer has to keep the inputs before it writes: buffer 0 ends with
        // the 3 from buffer 2.
        mixer.SetLevelForInOut(1.0f, i, (i + 1) % 3, 0.0f);
    }
    mixer.SetAllLevelsToTargetLevel();
    procData.BeginBlock(64);
    mixer.Process();
    CHECK(av[0] == TBuffer(64, 3.0f));
    CHECK(av[1] == TBuffer(64, 1.0f));
    CHECK(av[2] == TBuffer(64, 2.0f));
}

// Doubles the signal and counts
class CDoubler final : public CGenXFade
{
public:
    CDoubler(CProcData& procData, float fFadeMs) : CGenXFade(procData, 1, 1, nullptr, fFadeMs, fFadeMs) {}
    void OnSetInput(long, float* p) override { m_pIn = p; }
    void OnSetOutput(long, float* p) override { m_pOut = p; }
    void OnReset() override { ++m_iResets; }
    // Passes through the other overload, so m_iRuns counts both kinds of call.
    void OnProcess() override { OnProcess(1, 0, nullptr); }
    void OnProcess(long, long, ICGen**) override
    {
        for (long i = 0; i < m_pProcData.m_lFrames; ++i)
            m_pOut[i] = 2.0f * m_pIn[i];
        ++m_iRuns;
    }
    float *m_pIn = nullptr, *m_pOut = nullptr;
    int m_iResets = 0, m_iRuns = 0;
};

TEST_CASE("Switchable node: fades out, rests, and fades in again at any moment")
{
    for (long lFrames : { 480L, 1000L, 37L }) { // also a block that is as long as the fade
        CAPTURE(lFrames);
        CProcData procData(1000, 48000.0f, 32L);
        CDoubler node(procData, 10.0f);
        float fLast = Run(node, procData, 1, 1, lFrames)[0].back();
        CHECK(fLast == 2.0f);
        const auto run = [&](int iBlocks) {
            // Stops as soon as the node is no longer used, the way an owner would skip it. fLast
            // then holds the last sample that was heard.
            for (int i = 0; i < iBlocks && node.GetUsed(); ++i) {
                const auto vOut = Run(node, procData, 1, 1, lFrames);
                CHECK(LargestStep(vOut[0], fLast) < 0.0063f); // at most 3 / 480: the wet part fades twice
                fLast = vOut[0].back();
            }
        };
        node.SetUsed(false);
        // Even where this block is as long as the fade or longer, switching on again must win: no
        // reset, and the sound returns to 2.
        run(1);
        node.SetUsed(true); // changed its mind within the fade
        run(40);
        CHECK(fLast == 2.0f);
        CHECK(node.GetUsed());
        CHECK(node.m_iResets == 0);
        node.SetUsed(false);
        run(40);
        // Switched off, the node passes its input, so the output rests at 1 and not at 0. The
        // state is cleared once, when the fade is over.
        CHECK(fLast == 1.0f);
        CHECK_FALSE(node.GetUsed());
        CHECK(node.m_iResets == 1);
        node.SetUsed(true);
        run(40);
        CHECK(fLast == 2.0f);
        // SetActive overrules SetUsed: although the owner asks for the node again, it fades to the
        // plain input and isn't rendered any more.
        node.SetActive(false); // held off, whatever the owner says
        node.SetUsed(false);
        node.SetUsed(true);
        run(40);
        CHECK(fLast == 1.0f);
        const int iRuns = node.m_iRuns;
        run(5);
        CHECK(node.m_iRuns == iRuns);
        node.Reset(); // lets go of it, without a fade
        CHECK(Run(node, procData, 1, 1, lFrames)[0] == TBuffer(size_t(lFrames), 2.0f));
    }
    CProcData procData(64, 48000.0f, 32L);
    // With a fade time of 0 there's nothing to render first, so the node is unused right after the
    // call.
    CDoubler plain(procData, 0.0f);
    CHECK(Run(plain, procData, 1, 1, 64)[0][0] == 2.0f);
    plain.SetUsed(false);
    CHECK_FALSE(plain.GetUsed());
}

TEST_CASE("Dry mixer: stereo goes to the speakers of its side; a mute is silent when it has faded")
{
    CProcData procData(512, 48000.0f, 32L);
    bool bUnused = false;
    CDryMixer mixer(procData, 5, 2, 6, bUnused); // 5.1
    mixer.SetDryLevel(1.0f);
    TBuffer vL(512, 1.0f), vR(512, 3.0f);
    std::vector<TBuffer> vOut(6, TBuffer(512));
    // Sets the buffers to zero and wires them again for each block, so a result can't be left over
    // from the one before.
    const auto run = [&] {
        mixer.SetInput(0, vL.data());
        mixer.SetInput(1, vR.data());
        for (size_t j = 0; j < 6; ++j) {
            vOut[j].assign(512, 0.0f);
            mixer.SetOutput(long(j), vOut[j].data());
        }
        procData.BeginBlock(512);
        mixer.Process();
    };
    run();
    // Outputs 0 and 2 carry the left input, 1 and 3 the right one, and output 4 the mean of 1 and
    // 3.
    const float aExpected[] = { 1.0f, 3.0f, 1.0f, 3.0f, 2.0f, 1.0f };
    for (size_t j = 0; j < 6; ++j)
        CHECK(vOut[j][511] == aExpected[j]);
    mixer.SetMute(true);
    run();
    // After 512 of the 960 frames the fade is still on its way; the second block passes its end.
    // IsSilent must not answer yes before that.
    CHECK(vOut[0][511] > 0.0f);
    CHECK_FALSE(mixer.IsSilent()); // 20 ms are 960 frames
    run();
    CHECK(mixer.IsSilent());
    mixer.SetMute(false);
    // Numbers that name no input, like -1 and 99, leave the usual routing in place: outputs 0 and
    // 1 still get 1 and 3. The valid 0 sends the left input to output 3, which had the right one
    // before.
    const int aMap[] = { -1, 99, 0, 0, 0, 0 };
    mixer.SetChannelMask(aMap);
    // Reset skips the fade back from the mute, so the first frame is at full level.
    mixer.Reset();
    run();
    CHECK(vOut[0][0] == 1.0f);
    CHECK(vOut[1][0] == 3.0f);
    CHECK(vOut[3][0] == 1.0f);
}

TEST_CASE("Stereo mixer: level, pan and polarity of a channel")
{
    const struct
    {
        // The pan runs from -100 to 100 with the same gain curve as in CMixer. A phase of 0 counts
        // as not inverted; only the negative value turns the sign.
        float m_fPan, m_fPhase, m_fL, m_fR;
    } aCases[] = {
        { 0.0f, 1.0f, 0.75f, 0.75f },
        { -100.0f, 1.0f, 1.0f, 0.0f },
        { 100.0f, 0.0f, 0.0f, 1.0f },
        { 0.0f, -1.0f, -0.75f, -0.75f },
    };
    for (const auto& c : aCases) {
        CProcData procData(64, 48000.0f, 32L);
        CStereoMixer mixer(procData, 2, 10.0f, false);
        mixer.SetLeveldBForChannel(0, 0.0f);
        mixer.SetPanForChannel(0, c.m_fPan);
        mixer.SetPhaseForChannel(0, c.m_fPhase);
        // Run feeds both channels with 1. The expected values are those of channel 0 alone, so a
        // channel whose level was never set must stay silent.
        const auto vOut = Run(mixer, procData, 2, 2, 64);
        CHECK(vOut[0][0] == doctest::Approx(c.m_fL));
        CHECK(vOut[1][0] == doctest::Approx(c.m_fR));
    }
}

TEST_CASE("Cross-fader and scaler follow their control signals")
{
    CProcData procData(300, 48000.0f, 128L);
    procData.BeginBlock(300);
    // Input A is 1 and B is 3, so a position of 0, 0.5 or 1 gives 1, 2 or 3. The -9 marks samples
    // that weren't written.
    TBuffer vA(600, 1.0f), vB(600, 3.0f), vPos(600, 0.5f), vOut(600, -9.0f);
    vPos[0] = 0.0f;
    vPos[1] = 1.0f;
    CXfader fader(procData);
    fader.SetInput(0, vA.data());
    fader.SetInput(1, vB.data());
    fader.SetModulation(0, vPos.data());
    fader.SetOutput(0, vOut.data());
    // Mode 0 writes one value per control block, three for 300 frames of 128. Mode 1 writes all
    // frames but takes a new position only every 128, so B begins at frame 128 and the middle at
    // 256. Mode 2 reads a position for each frame. With stride 2 and lane 1 frame 0 is at index 1
    // and reads its position there, too. Mode 3 writes nothing.
    const struct { long m_lMode, m_lStride, m_lOffset; std::vector<std::pair<size_t, float>> m_vExpected; } aCases[] = {
        { 0, 1, 0, { { 0, 1.0f }, { 1, 3.0f }, { 2, 2.0f }, { 3, -9.0f } } },
        { 1, 1, 0, { { 127, 1.0f }, { 128, 3.0f }, { 255, 3.0f }, { 299, 2.0f }, { 300, -9.0f } } },
        { 2, 1, 0, { { 0, 1.0f }, { 1, 3.0f }, { 299, 2.0f }, { 300, -9.0f } } },
        { 2, 2, 1, { { 0, -9.0f }, { 1, 3.0f }, { 599, 2.0f } } },
        { 3, 1, 0, { { 0, -9.0f } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lMode);
        vOut.assign(600, -9.0f);
        fader.SetMode(c.m_lMode);
        fader.Process(c.m_lStride, c.m_lOffset, nullptr);
        for (const auto& [i, f] : c.m_vExpected)
            CHECK(vOut[i] == doctest::Approx(f));
    }

    CScaler scaler(procData);
    // One modulation value for each of the three control blocks.
    TBuffer vFactor(3, 8.0f), vDivisor(3, 2.0f), vSecond(3, 5.0f);
    scaler.SetInput(0, vA.data());
    scaler.SetOutput(0, vOut.data());
    scaler.Process();
    CHECK(vOut[63] == doctest::Approx(0.5f)); // up within the first control block
    CHECK(vOut[128] == 1.0f);
    scaler.SetModulation(0, vFactor.data());
    scaler.SetModulation(1, vDivisor.data());
    scaler.SetModulation(2, vSecond.data());
    scaler.SetDepth(0.5f);
    scaler.Process();
    // 8 / 2 * 5 * 0.5 = 10: factor times second factor times depth, divided by the divisor, on an
    // input of 1. The last frame is read so that the gain has had time to get there.
    CHECK(vOut[299] == doctest::Approx(10.0f));
}
