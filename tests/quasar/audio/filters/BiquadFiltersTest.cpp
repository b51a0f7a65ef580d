/*
 * Measures the gain of KAFilterBiquad with steady sines and compares it with analog prototypes,
 * then checks peaking bands, gliding cutoffs, fast modulation and recovery from NaN. ResponseAt
 * drives a filter block by block through a lambda and returns a linear gain, which ToDb makes
 * comparable in decibels. Where a fixed cutoff is measured, the setters come first and
 * clearHistory() after them, so that the filter starts there and not on a glide towards it. Blocks
 * hold 64 samples throughout, as cutoffs move per block.
 */
#include "FilterResponse.h"
#include "quasar/audio/filters/KAFilterBiquad.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

// The analog prototypes, at s in units of the cutoff
static std::complex<double> Prototype(unsigned uMode, std::complex<double> s, double q, double dWidthTerm)
{
    // Band-pass and notch take their damping from a bandwidth, low-pass and high-pass from 1 / q.
    const auto d = s * s + dWidthTerm * s + 1.0;
    switch (uMode) {
    case KAFilterBiquad::kLowPass: return 1.0 / (s * s + s / q + 1.0);
    case KAFilterBiquad::kHighPass: return s * s / (s * s + s / q + 1.0);
    case KAFilterBiquad::kBandPass: return dWidthTerm * s / d;
    case KAFilterBiquad::kNotch: return (s * s + 1.0) / d;
    default: return 1.0; // all-pass
    }
}

TEST_CASE("Biquads: responses follow their prototypes at every rate")
{
    for (const double dFs : { 44100.0, 96000.0 })
        for (const unsigned uMode : { 0u, 1u, 2u, 3u, 5u })
            for (const double dNote : { 45.0, 69.0, 105.0 })
                for (const float r : { 0.0f, 0.5f }) {
                    CAPTURE(dFs);
                    CAPTURE(uMode);
                    CAPTURE(dNote);
                    CAPTURE(r);
                    // Resonance 0 gives q = 1 and 0.5 gives q = 4; w0 is the cutoff in radians per
                    // sample.
                    const double f0 = NoteHz(dNote), w0 = 2.0 * M_PI * f0 / dFs, q = 1.0 + 6.0 * double(r);
                    // The same q is a width in octaves for band-pass and notch, the notch being
                    // 0.99 narrower: 0.01 octaves without resonance.
                    const double dWidth = uMode == KAFilterBiquad::kNotch ? q - 0.99 : q;
                    // Turns octaves into 1 / Q; w0 / sin(w0) makes up for the way the bilinear
                    // transform squeezes bands at high frequencies.
                    const double dWidthTerm = 2.0 * std::sinh(0.5 * M_LN2 * dWidth * w0 / std::sin(w0));
                    for (const double dRatio : { 0.25, 0.9, 2.0 }) {
                        KAFilterBiquad filter;
                        filter.setSampleRate(float(dFs));
                        filter.setMode(uMode);
                        filter.setCutoff(float(dNote));
                        filter.setResonance(r);
                        filter.clearHistory();
                        const double f = f0 * dRatio;
                        // Bilinear warping, scaled so that f = f0 lands on s = i exactly, whatever
                        // the rate.
                        const std::complex<double> s(0.0, std::tan(M_PI * f / dFs) / std::tan(0.5 * w0));
                        const double dWanted = ToDb(std::abs(Prototype(uMode, s, q, dWidthTerm)));
                        const double dGot = ToDb(ResponseAt(dFs, f, [&](float* p) { filter.process(p, 64); }));
                        CHECK(std::abs(dGot - dWanted) < 0.1);
                    }
                }
}

TEST_CASE("Biquads: peaks have their height and bandwidth, cuts undo boosts")
{
    const double dFs = 48000.0;
    for (const double f0 : { 100.0, 2000.0, 12000.0 }) {
        CAPTURE(f0);
        KAFilterBiquad boost, cut;
        boost.setSampleRate(float(dFs));
        cut.setSampleRate(float(dFs));
        boost.makePeakingEQFilterMZTi(float(dFs), float(f0), 1.0f, 12.0f, false);
        cut.makePeakingEQFilterMZTi(float(dFs), float(f0), 1.0f, -12.0f, false);
        const auto gain = [&](KAFilterBiquad& filter, double f) {
            return ToDb(ResponseAt(dFs, f, [&](float* p) { filter.process(p, 64); }));
        };
        CHECK(std::abs(gain(boost, f0) - 12.0) < 0.3);
        // One octave wide means half the decibels at half an octave from the centre: 6 of 12.
        CHECK(std::abs(gain(boost, f0 * M_SQRT1_2) - 6.0) < 0.3);
        CHECK(std::abs(gain(boost, f0 * 0.01)) < 0.1);
        // Reciprocal responses add up to 0 dB, on the flanks as well as at the centre.
        for (const double f : { 0.5 * f0, f0, 1.5 * f0 })
            CHECK(std::abs(gain(boost, f) + gain(cut, f)) < 0.05);
    }
}

TEST_CASE("Biquads: a cutoff falls by an octave a block and arrives")
{
    for (const unsigned uMode : { 0u, 4u, 7u, 8u }) {
        CAPTURE(uMode);
        KAFilterBiquad filter, wanted;
        for (KAFilterBiquad* p : { &filter, &wanted }) {
            p->setSampleRate(48000.0f);
            p->setMode(uMode);
            p->setDrive(0.5f);
        }
        filter.setCutoff(117.0f); // four octaves above
        filter.clearHistory();
        // No clearHistory() after this one, so the filter has to glide down from note 117.
        filter.setCutoff(69.0f);
        for (int b = 0; b < 4; ++b) {
            float af[64] = { 1.0f };
            filter.process(af, 64);
            // Expected notes are 105, 93, 81 and 69, one per processed block. Comparing
            // coefficients shows the cutoff directly, without a measurement that would itself move
            // it on.
            wanted.updateFilter(float(NoteHz(117 - 12 * (b + 1))), 0.0f);
            CHECK(std::abs(filter.coeffs().a1 - wanted.coeffs().a1) < 1e-5f);
            CHECK(std::abs(filter.coeffs().b0 - wanted.coeffs().b0) < 1e-5f);
        }
    }
}

TEST_CASE("Biquads: a cutoff that moves fast doesn't pump the filter up")
{
    for (const unsigned uMode : { KAFilterBiquad::kLowPass, KAFilterBiquad::kHighPass }) {
        CAPTURE(uMode);
        KAFilterBiquad filter{ int(uMode) };
        filter.setSampleRate(48000.0f);
        filter.setResonance(0.7f);
        float fPeak = 0.0f;
        for (int b = 0; b < 3000; ++b) {
            // A 220 Hz sine read once per block advances 0.29 of a period each time, so the cutoff
            // leaps by up to nearly 13 notes between blocks.
            filter.setCutoff(45.0f + 8.0f * std::sin(2.0f * float(M_PI) * 220.0f * float(64 * b) / 48000.0f));
            float af[64];
            for (int i = 0; i < 64; ++i)
                af[i] = 0.25f * std::sin(2.0f * float(M_PI) * float((64 * b + i) % 960) / 960.0f);
            filter.process(af, 64);
            for (const float f : af)
                fPeak = std::max(fPeak, std::abs(f));
        }
        // Four times the input's peak of 0.25.
        CHECK(fPeak < 1.0f);
    }
}

TEST_CASE("Biquads: what is no number doesn't stay")
{
    KAFilterBiquadBP filter;
    filter.setSampleRate(48000.0f);
    filter.setCutoff(69.0f);
    filter.setResonance(0.5f);
    for (int b = 0; b < 6; ++b) {
        float af[64];
        for (int i = 0; i < 64; ++i)
            af[i] = b == 0 && i > 60 ? NAN : 0.1f;
        filter.process(af, 64);
        // NaN sits in the last three samples of block 0; block 1 may still carry it, later ones
        // may not.
        if (b > 1)
            for (const float f : af)
                CHECK(std::isfinite(f));
    }
}
