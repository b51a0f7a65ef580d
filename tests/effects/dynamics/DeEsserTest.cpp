/*
 * Feeds pure tones and noise to the two de-essers and compares the level of single frequencies
 * before and after. LevelAt does the measuring on the later part of a run, when detectors and
 * filters have settled; the cases about moving parameters look at the whole run instead, since
 * that is where trouble would show. Coefficients followed by Reset sets a starting point, and a
 * further Coefficients call without Reset makes the parameters glide.
 */
#include "dsp/Units.h"
#include "effects/dynamics/DeEsser.h"
#include "effects/dynamics/DeEsserLegacy.h"
#include "Run.h"
#include <doctest/doctest.h>

// The level of one frequency, in dB
static float LevelAt(const std::vector<float>& v, float fHz, size_t uFrom)
{
    // The frequency is taken relative to 48000 Hz, so a signal at another rate needs its frequency
    // converted first. Callers compare two of these levels, so a constant factor in the
    // measurement cancels out. uFrom must be less than the length, as the subtraction is unsigned.
    return float(20.0 * std::log10(std::abs(Partial(v.data() + uFrom, long(v.size() - uFrom), fHz / 48000.0))));
}

TEST_CASE("De-esser: what is taken off the voice and the sibilance")
{
    using D = CDeEsser;
    // The last two columns are the expected changes in dB at the low and the high tone. The two
    // rows with m_bAbsolute off differ only in level, by 40 dB, and expect the same cut: there the
    // band is judged against the whole signal, so loudness must not matter.
    const struct { char m_aWhat[40]; float m_fMax, m_fThreshold; bool m_bWide, m_bAbsolute; D::eFilterMode m_eMode; float m_fLevel, m_fLow, m_fHigh; } aCases[] = {
        { "below the threshold",           -12, 20,   false, true,  D::kShelving, 1.0f,  0,   0 },
        { "the band alone",                -12, -60,  false, true,  D::kShelving, 1.0f,  0,   -12 },
        { "everything",                    -12, -60,  true,  true,  D::kShelving, 1.0f,  -12, -12 },
        { "no reduction allowed",          0,   -60,  true,  true,  D::kShelving, 1.0f,  0,   0 },
        { "against the whole, loud",       -25, -30,  false, false, D::kBandStop, 1.0f,  0,   -25 },
        { "against the whole, quiet",      -25, -30,  false, false, D::kBandStop, 0.01f, 0,   -25 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        D fx(48000.0f, 2, 2, nullptr, 512);
        CHECK(fx.Coefficients({ .m_fMaxReduction = c.m_fMax,
                                .m_fThreshold = c.m_fThreshold,
                                .m_fFrequency = 6000,
                                .m_bWide = c.m_bWide,
                                .m_eMode = c.m_eMode,
                                .m_bAbsolute = c.m_bAbsolute },
                              48000.0f) == 0);
        fx.Reset();
        std::vector<float> v = Sine(48000, 100.0f, 0.4f * c.m_fLevel), vHigh = Sine(48000, 6000.0f, 0.4f * c.m_fLevel);
        if (c.m_eMode == D::kShelving)
            vHigh = Sine(48000, 18000.0f, 0.4f * c.m_fLevel); // well inside the shelf
        for (size_t i = 0; i < v.size(); ++i)
            v[i] += vHigh[i];
        const float fHighHz = c.m_eMode == D::kShelving ? 18000.0f : 6000.0f;
        // Both channels get the same signal and the second one is measured. The 77 makes blocks
        // end at odd places.
        const std::vector<float> out = Run(fx, { v, v }, { 512, 77 })[1];
        // Half a second is skipped for settling. The remaining 24000 samples hold whole periods of
        // all the tones used, so the strong low tone doesn't spill into the reading of the high
        // one.
        CHECK(LevelAt(out, 100.0f, 24000) - LevelAt(v, 100.0f, 24000) == doctest::Approx(c.m_fLow).epsilon(0.02));
        CHECK(std::abs(LevelAt(out, fHighHz, 24000) - LevelAt(v, fHighHz, 24000) - c.m_fHigh) < 1.0f);
    }
}

TEST_CASE("Older de-esser: cuts where told while the band stands out, each channel for itself")
{
    const CDeEsserLegacy::TValues values = { .m_fSuppression = -20,
                                             .m_fSensitivity = 50,
                                             .m_fSuppressorHz = 6000,
                                             .m_fDetectorHz = 6000,
                                             .m_fSmoothing = 10,
                                             .m_fMonitor = 0 };
    CDeEsserLegacy fx(48000.0f, 2, 2, nullptr, 512);
    CHECK(fx.Coefficients(values, 48000.0f) == 0);
    fx.Reset();
    const std::vector<float> vLow = Sine(48000, 200.0f, 0.5f), vHigh = Sine(48000, 6000.0f, 0.5f);
    // Each channel has one tone: the first lies outside the band and must stay as it is, while the
    // second is in the band and is cut by 20 dB. If the channels shared a detector or a gain, the
    // first would be affected by the second.
    const TSound out = Run(fx, { vLow, vHigh }, { 512, 77 });
    CHECK(LevelAt(out[0], 200.0f, 24000) == doctest::Approx(LevelAt(vLow, 200.0f, 24000)).epsilon(0.01));
    CHECK(LevelAt(out[1], 6000.0f, 24000) == doctest::Approx(LevelAt(vHigh, 6000.0f, 24000) - 20.0f).epsilon(0.01));
    CHECK(fx.GetActivity());

    const CDeEsserLegacy::TDesign design = CDeEsserLegacy::Design(values, 48000.0f);
    // The response is asked for at an angle in radians per sample, here a quarter of pi. With true
    // it has to show the cut, with false a flat 0 dB.
    const float fAngle = 2.0f * float(M_PI) * 6000.0f / 48000.0f;
    CHECK(CDeEsserLegacy::GetResponse(design, true, fAngle) == doctest::Approx(-20.0f).epsilon(0.01));
    CHECK(std::abs(CDeEsserLegacy::GetResponse(design, false, fAngle)) < 0.01f);

    // The same frequency at eight times the rate
    CDeEsserLegacy fast(384000.0f, 1, 1, nullptr, 512);
    CHECK(fast.Coefficients(values, 384000.0f) == 0);
    fast.Reset();
    // 750 / 48000 equals 6000 / 384000, so this is a 6000 Hz tone at the higher rate, written in
    // the terms that Sine and LevelAt use.
    const std::vector<float> vFast = Sine(48000, 750.0f, 0.5f);
    CHECK(LevelAt(Run(fast, { vFast })[0], 750.0f, 24000) ==
          doctest::Approx(LevelAt(vFast, 750.0f, 24000) - 20.0f).epsilon(0.01));
}

TEST_CASE("Older de-esser: a cut that moves stays a cut")
{
    CDeEsserLegacy fx(48000.0f, 1, 1, nullptr, 512);
    fx.Coefficients({ .m_fSuppression = -10,
                      .m_fSensitivity = 50,
                      .m_fSuppressorHz = 100,
                      .m_fDetectorHz = 6000,
                      .m_fSmoothing = 10,
                      .m_fMonitor = CDeEsserLegacy::kSuppressor },
                    48000.0f);
    fx.Reset();
    const std::vector<float> v = Sine(48000, 500.0f, 0.5f);
    // This run only lets the filter settle at 100 Hz. On its way to 8000 Hz it then passes the 500
    // Hz tone.
    Run(fx, { v });
    fx.Coefficients({ .m_fSuppression = -10,
                      .m_fSensitivity = 50,
                      .m_fSuppressorHz = 8000,
                      .m_fDetectorHz = 6000,
                      .m_fSmoothing = 10,
                      .m_fMonitor = CDeEsserLegacy::kSuppressor },
                    48000.0f);
    // The whole run is searched, as an overshoot would come right after the change. The tone has
    // 0.5, so a moving cut may add at most a fifth.
    CHECK(Peak(Run(fx, { v })[0]) < 0.6f);

    // Nor does what the detector hears get louder with its sensitivity
    fx.Coefficients({ .m_fSuppression = -10,
                      .m_fSensitivity = 1000,
                      .m_fSuppressorHz = 8000,
                      .m_fDetectorHz = 500,
                      .m_fSmoothing = 10,
                      .m_fMonitor = CDeEsserLegacy::kDetector },
                    48000.0f);
    Run(fx, { v });
    fx.Coefficients({ .m_fSuppression = -10,
                      .m_fSensitivity = 0,
                      .m_fSuppressorHz = 8000,
                      .m_fDetectorHz = 500,
                      .m_fSmoothing = 10,
                      .m_fMonitor = CDeEsserLegacy::kDetector },
                    48000.0f);
    CHECK(Peak(Run(fx, { v })[0]) < 0.6f);
}

TEST_CASE("De-essers: parameters glide alike in blocks of any length")
{
    const std::vector<float> v = Noise(9600, 0.5f);
    // Both de-essers are built anew for each block length, so all runs start alike. The first
    // setting is made before Reset and holds at once; the second comes after sound has been played
    // and has to glide. Only the run with the glide is returned.
    const auto play = [&](std::vector<long> vBlocks) {
        CDeEsser fx(48000.0f, 1, 1, nullptr, 1024);
        CDeEsserLegacy older(48000.0f, 1, 1, nullptr, 1024);
        // The threshold goes to CDeEsser alone; the older one just moves its frequency.
        const auto set = [&](float fHz, float fThreshold) {
            fx.Coefficients({ .m_fMaxReduction = -20,
                              .m_fThreshold = fThreshold,
                              .m_fFrequency = fHz,
                              .m_fFilterSolo = 1,
                              .m_eMode = CDeEsser::kBandStop,
                              .m_bAbsolute = true },
                            48000.0f);
            older.Coefficients({ .m_fSuppression = -20,
                                 .m_fSensitivity = 50,
                                 .m_fSuppressorHz = fHz,
                                 .m_fDetectorHz = 6000,
                                 .m_fSmoothing = 10,
                                 .m_fMonitor = CDeEsserLegacy::kSuppressor },
                               48000.0f);
        };
        set(12000.0f, 0.0f);
        fx.Reset();
        older.Reset();
        Run(fx, { v }, vBlocks);
        Run(older, { v }, vBlocks);
        set(1200.0f, -50.0f);
        return TSound{ Run(fx, { v }, vBlocks)[0], Run(older, { v }, vBlocks)[0] };
    };
    const TSound sound = play({ 1024 });
    CHECK(Difference(play({ 32 }), sound) < 0.02f);
    // 17 divides neither 1024 nor 9600, so a glide that advanced by whole blocks would end up
    // elsewhere and show in the difference.
    CHECK(Difference(play({ 17 }), sound) < 0.02f);
}
