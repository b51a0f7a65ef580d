// Building blocks against a plain memcpy or multiply-add of the same size, in blocks of 512 frames
#include "Timing.h"
#include "dsp/blocks/delay/DelayFilter.h"
#include "dsp/blocks/delay/SimpleDelay.h"
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/blocks/dynamics/NoisegateFX.h"
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "platform/Denormals.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <cstdio>
#include <vector>

// Times each building block on 512 frames and prints its cost as a multiple of a plain copy or
// multiply-add. The plain operations are measured first, because each later figure is divided by
// them. The blocks share one set of static input, output and modulation buffers, which main fills
// before anything is timed. Only the time matters, so outputs are overwritten from one test to the
// next.
static constexpr long kFrames = 512;
static CProcData s_ProcData(kFrames, 48000.0f, 32L);
alignas(64) static float s_aIn[8][kFrames], s_aOut[2][kFrames], s_aMod[kFrames];

// dPlain is the plain cost of the same amount of work: callers scale it by the number of copies or
// paths before passing it.
template <class F> static void Print(const char* pName, double dPlain, F&& block)
{
    const double d = Nanoseconds(block);
    std::printf("%-44s %7.1f ns a block, %5.2f times the plain one\n", pName, d, d / dPlain);
}

// Out of line, as in the system: otherwise the surroundings decide what the compiler makes of them
[[gnu::noinline]] static void MulAdd(const float* pIn, float fGain, float* pOut, long n)
{
    Vec::ScaleAdd(pIn, fGain, pOut, pOut, Vec::TLen(n));
}
[[gnu::noinline]] static void RampMulAdd(const float* pIn, float fGain, float fStep, float* pOut, long n)
{
    Vec::RampMulAdd(pIn, fGain, fStep, pOut, Vec::TLen(n));
}

// Hands the node pointers into the static buffers, so it has to run before Process. lInputs may be
// at most 8 and lOutputs at most 2, the rows those arrays have.
static void Wire(CGen& node, long lInputs, long lOutputs)
{
    for (long i = 0; i < lInputs; ++i)
        node.SetInput(i, s_aIn[i]);
    for (long i = 0; i < lOutputs; ++i)
        node.SetOutput(i, s_aOut[i]);
}

static void InterpolatedReads(double dMulAdd)
{
    CInterpolatedDelayLine between(4096);
    // The deepest modulation: 2.3 ms to either side, here where an LFO is steepest
    static float s_aSwing[3][kFrames];
    // Phase starts at 0, where a sine is steepest. With a depth of 109 frames, or 2.27 ms, the 440
    // Hz swing moves by up to 0.0576 * 109 = 6.3 frames per frame, the 1 Hz one by only 0.014.
    for (int i = 0; i < int(kFrames); ++i)
        for (int k = 0; k < 3; ++k)
            s_aSwing[k][i] = std::sin(6.2831853f / 48000.0f * (k == 0 ? 1.0f : k == 1 ? 5.0f : 440.0f) * float(i));
    for (int iKind = 0; iKind < 3; ++iKind) {
        static constexpr const char* kNames[] = { "linear read", "quadratic read", "Hermite read" };
        static constexpr const char* kSwings[] = { "swinging at 1 Hz", "at 5 Hz", "at 440 Hz" };
        // The kind doubles as the index into kNames, so the names must stay in the order of the
        // interpolation numbers.
        between.m_iInterpolation = iKind;
        // s_aMod stays between 0.5 and 0.506, so this is the nearly still case to hold the
        // swinging ones against.
        Print(kNames[iKind], dMulAdd, [&] { between.ReadMoving(100, s_aMod, 50.0f, s_aOut[0], kFrames); });
        for (int k = 0; k < 3; ++k) {
            char aName[40];
            std::snprintf(aName, sizeof aName, "%s, %s", kNames[iKind], kSwings[k]);
            Print(aName, dMulAdd, [&] { between.ReadMoving(1000, s_aSwing[k], 109.0f, s_aOut[0], kFrames); });
        }
    }
}

int main()
{
    const CFlushDenormals flush;
    // One call serves every node below, since they all process blocks of this same length.
    s_ProcData.BeginBlock(kFrames);
    for (long i = 0; i < kFrames; ++i) {
        // A ramp from -0.5 to 0.49 that repeats every 100 frames, the same in all eight inputs.
        for (auto& aIn : s_aIn)
            aIn[i] = float(i % 100) / 100.0f - 0.5f;
        s_aMod[i] = 0.5f + 0.001f * float(i % 7);
    }
    const double dCopy = Nanoseconds([] {
        // Tells the compiler that memory may have changed, so that it can't drop or hoist the copy
        // of an array that stays the same.
        __asm__ volatile("" ::: "memory");
        Vec::Copy(s_aIn[0], s_aOut[0], kFrames);
    });
    const double dMulAdd = Nanoseconds([] { MulAdd(s_aIn[0], 0.5f, s_aOut[0], kFrames); });
    std::printf("copy %.1f ns, multiply-add %.1f ns a block\n", dCopy, dMulAdd);

    CDelayLine line(4096, 1000);
    // Writing and reading each move a whole block, hence two copies as the yardstick.
    Print("delay line: write and read, per copy", 2.0 * dCopy, [&] {
        line.Write(s_aIn[0], kFrames);
        line.Read(s_aOut[0], kFrames);
    });
    InterpolatedReads(dMulAdd);

    // The gain climbs from 0.5 to 0.5511 at the last frame.
    Print("ramped multiply-add", dMulAdd, [] { RampMulAdd(s_aIn[0], 0.5f, 0.0001f, s_aOut[0], kFrames); });
    for (long lInputs : { 2L, 8L }) {
        char aName[48];
        for (bool bMoving : { false, true }) {
            CMixer mixer(s_ProcData, lInputs, 2, nullptr);
            Wire(mixer, lInputs, 2);
            if (bMoving)
                for (long i = 0; i < lInputs; ++i)
                    mixer.SetModulation(i, 0, s_aMod);
            std::snprintf(aName, sizeof aName, "mixer %ld to 2%s, per path", lInputs, bMoving ? ", gains moving" : "");
            // Every input has a path to both outputs: 8 to 2 is held against 16 multiply-adds.
            Print(aName, 2.0 * double(lInputs) * dMulAdd, [&] { mixer.Process(); });
        }
        CMixNtoM matrix(s_ProcData, unsigned(lInputs), 2, 20.0f, false);
        Wire(matrix, lInputs, 2);
        matrix.SetAllLevels(0.5f);
        std::snprintf(aName, sizeof aName, "matrix mixer %ld to 2, per path", lInputs);
        Print(aName, 2.0 * double(lInputs) * dMulAdd, [&] { matrix.Process(); });
    }

    CSimpleDelay delay(s_ProcData, 48000, 1);
    Wire(delay, 1, 1);
    delay.SetDry(0.0f);
    delay.SetWet(1.0f);
    delay.SetDelayTime(10000);
    Print("simple delay, per copy", 2.0 * dCopy, [&] { delay.Process(); });
    delay.SetPeakMode(true);
    // The same delay object goes on in peak mode. The windows span three orders of magnitude to
    // show whether the cost depends on their length; the longest still fits the 48000 frames given
    // above.
    for (long lDelay : { 10L, 1000L, 40000L }) {
        delay.SetDelayTime(lDelay);
        char aName[40];
        std::snprintf(aName, sizeof aName, "peak within %ld frames", lDelay);
        Print(aName, dMulAdd, [&] { delay.Process(); });
    }
    for (auto eMode : { CDelayFilter::kDelay, CDelayFilter::kAllpass }) {
        CDelayFilter filter(s_ProcData, 100.0f, 1);
        Wire(filter, 1, 1);
        filter.SetFilterMode(eMode);
        filter.SetDelayTime(1000, -1);
        Print(eMode ? "filtered delay, allpass" : "filtered delay, plain", dMulAdd, [&] { filter.Process(); });
    }
    CEnvFollower follower(s_ProcData);
    Wire(follower, 2, 1);
    Print("envelope follower, 2 inputs", dMulAdd, [&] { follower.Process(); });
    CNoisegateFX gate(48000.0f, 0, 2, kFrames, false);
    float *apIn[] = { s_aIn[0], s_aIn[1] }, *apOut[] = { s_aOut[0], s_aOut[1] };
    // The gate gets its buffers through this structure and not through Wire, so the two pointer
    // arrays must live as long as it is processed.
    TProcessInfo info(0, kFrames, apIn, apOut);
    Print("gate, stereo", dMulAdd, [&] { gate.Process(&info); });
}
