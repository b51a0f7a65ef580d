/*
 * Drives the phase vocoder by hand, without an engine around it. Play cuts frames from a source,
 * has the vocoder turn their phases in place and adds the results up at a fixed output hop of
 * 1024. Only the input position depends on the stretch, so each case is a different relation
 * between the two hops. The tests compare the sum with the source itself or measure single
 * partials in it.
 */
#include "Sound.h"
#include "analysis/stretch/PhaseVocoderProcessor.h"
#include <doctest/doctest.h>

static constexpr long kSize = 4096, kHop = kSize / 4;

struct TPlayed
{
    double m_dStretch = 1.0;
    double m_dTranspose = 1.0;
    long m_lFreezeAt = -1; // the last frame that moves on
};

// Frames every quarter of their size, added up
static TSound Play(const TSound& source, long lFrames, const TPlayed& how)
{
    CEAPhaseVocoderProcessor vocoder(unsigned(source.size()));
    unsigned uSize = kSize;
    vocoder.SetFFTSizeAndSamplerate(uSize, 48000.0);
    vocoder.SetWindowType(CEAPhaseVocoderProcessor::kHann);
    vocoder.SetHopFraction(0.25f);
    vocoder.SetTranspose(how.m_dTranspose);
    TSound out(source.size(), std::vector<float>(size_t(lFrames + kSize))), frames(source.size());
    long lBefore = 0;
    for (long lOut = 0; lOut < lFrames; lOut += kHop) {
        const bool bFrozen = how.m_lFreezeAt >= 0 && lOut / kHop > how.m_lFreezeAt;
        // The source has to reach kSize frames beyond the last position read. At a stretch of 0.5
        // the last frame at 71680 reads from 143360, well inside 200000.
        const long lIn = bFrozen ? lBefore : long(double(lOut) / how.m_dStretch);
        std::vector<float*> vp;
        for (size_t c = 0; c < source.size(); ++c) {
            // Copied anew each time, since PhaseAdjust overwrites the frames and neighbouring
            // frames share three quarters of their samples.
            frames[c].assign(source[c].begin() + lIn, source[c].begin() + lIn + kSize);
            vp.push_back(frames[c].data());
        }
        // Holding begins one frame before the position stops: frame m_lFreezeAt still reads new
        // input but already reports a hop of 0.
        const bool bHeld = how.m_lFreezeAt >= 0 && lOut / kHop >= how.m_lFreezeAt;
        vocoder.PhaseAdjust(vp.data(), bHeld ? 0.0 : double(lIn - lBefore), double(kHop), unsigned(vp.size()), 0.0f);
        for (size_t c = 0; c < source.size(); ++c)
            for (size_t i = 0; i < kSize; ++i)
                out[c][size_t(lOut) + i] += frames[c][i];
        lBefore = lIn;
    }
    for (auto& v : out)
        v.resize(size_t(lFrames));
    return out;
}

TEST_CASE("Phase vocoder: equal hops return the input, from its first sample on")
{
    const TSound source = { Noise(60000, 0.3f, 1), Noise(60000, 0.3f, 2) };
    const TSound out = Play(source, 48000, {});
    for (size_t c = 0; c < 2; ++c)
        CHECK(Largest(0, 48000, [&](size_t i) { return out[c][i] - source[c][i]; }) < 2e-5f);
}

TEST_CASE("Phase vocoder: partials keep frequency and level, whatever the hops")
{
    const struct
    {
        char m_acWhat[30];
        TPlayed m_How;
        double m_dHz, m_dTolerance;
    } aCases[] = {
        { "slower", { .m_dStretch = 1.7 }, 440.0, 0.01 },
        { "much faster", { .m_dStretch = 0.5 }, 440.0, 0.01 },
        { "an octave lower", { .m_dTranspose = 0.5 }, 220.0, 0.04 },
        { "frozen", { .m_lFreezeAt = 10 }, 440.0, 0.01 },
    };
    const TSound source = { Sum(Sine(200000, 440.0f, 0.5f), Sine(200000, 3000.0f, 0.2f)) };
    for (const auto& c : aCases) {
        CAPTURE(c.m_acWhat);
        const TSound out = Play(source, 72000, c.m_How);
        // How far the phase is off after half a second, in cycles
        const auto a = Partial(&out[0][24000], 8192, c.m_dHz / 48000.0);
        const auto b = Partial(&out[0][48000], 8192, c.m_dHz / 48000.0);
        CHECK(std::abs(std::abs(a) - 0.5) < c.m_dTolerance);
        CHECK(std::abs(std::abs(b) - 0.5) < c.m_dTolerance);
        // Half a second turns a partial by pi times its frequency, which the polar factor takes
        // back out. What remains is the error, here at most 0.02 cycles for a tolerance of 0.01.
        CHECK(std::abs(std::arg(b / a * std::polar(1.0, -M_PI * c.m_dHz))) / (2.0 * M_PI) < 2.0 * c.m_dTolerance);
    }
}
