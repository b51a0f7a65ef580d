/*
 * Plays synthetic recordings through the two spectral voices and measures the level of single
 * partials, RMS and peaks. Analyse or OldData makes the data, a SpectralRig holds it with the
 * settings and the playing time, and Run returns the next stretch of sound, going on where the
 * last Run stopped. Settings and data are changed in place between runs; Reset starts afresh.
 * Where a steady level is wanted, a first run is thrown away.
 */
#include <doctest/doctest.h>
#include "Recording.h"
#include "quasar/audio/sources/formant/FormantFilters.h"
#include "quasar/audio/sources/spectral/LegacySpectralVoice.h"
#include <algorithm>
#include <utility>

using namespace QuasarAudioLib2;

static constexpr float kFramesGain = 0.375f; // what overlapping frames make of a recording's level

namespace {
// Hands out the same two tables of 1024 gains whatever the arguments are. They have no initial
// values, so both must be filled before a rig runs with them, and the object must outlive that
// use.
struct Formants : FormantFilters
{
    int getMaxWeightSource() override { return 0; }
    int getFrameOffset(int) override { return 0; }
    float* getInverseFilterAtFrame(int, int) override { return m_aInverse; }
    float* getSynthFilterAtFrame(int, int) override { return m_aSynth; }
    float m_aInverse[1024], m_aSynth[1024];
};
}

TEST_CASE("Spectral voice: a recording comes back at any pitch, speed and rate")
{
    const auto pData = Analyse(Tone(kMiddleC, 3.0f));
    // Ratio and speed are independent: the ratio moves the tone that is expected, the speed only
    // the way through the recording. 0.6674 is 2 to the power of -7/12, seven semitones down.
    const struct
    {
        char m_aWhat[40];
        float m_fRate, m_fRatio, m_fSpeed;
    } aCases[] = {
        { "as it was", 48000, 1.0f, 1.0f },        { "at its own rate", 44100, 1.0f, 1.0f },
        { "at a low rate", 8000, 1.0f, 1.0f },     { "an octave higher", 48000, 2.0f, 1.0f },
        { "a fifth lower", 48000, 0.6674f, 1.0f }, { "at a quarter of speed", 48000, 1.0f, 0.25f },
        { "backwards", 96000, 1.0f, -1.0f },       { "standing still", 48000, 1.0f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        SpectralRig rig(pData, c.m_fRate);
        rig.m_Settings.m_aSources[0].m_fHz *= c.m_fRatio;
        // From 1.5 s there is room both ways: one second of sound ends at 2.5 s forwards and at
        // 0.5 s backwards, inside the 3 s recorded.
        rig.m_fTime = 1.5f;
        // Thrown away, as overlapping frames need a while to build up to their steady level.
        rig.Run(0.2f, c.m_fSpeed);
        const auto v = rig.Run(0.8f, c.m_fSpeed);
        CHECK(ToneError(v, c.m_fRate, kMiddleC * c.m_fRatio, 0.25f * kFramesGain) < 0.09f);
        CHECK(Rms(v) == doctest::Approx(0.1).epsilon(0.05)); // and nothing else
    }
}

TEST_CASE("Spectral voice: no false tones sound between those of chords and low notes on other keys")
{
    // Unused places stay 0 and add only sin(0) = 0. Bins are 22050 / 1024 = 21.53 Hz wide, so
    // 226.45 Hz lies at bin 10.5 and, a fifth lower, 151.1 Hz at bin 7.0: the tone moves by no
    // whole number of bins.
    const struct
    {
        char m_aWhat[24];
        float m_aHz[6];
    } aCases[] = {
        { "C E G", { 261.6f, 329.6f, 392.0f } },
        { "a low C", { 65.4f, 130.8f, 196.2f, 261.6f, 327.0f, 392.4f } }, // three bins from one to the next
        { "half-way between bins", { 226.45f } },                         // where a fifth lower lies
    };
    for (const auto& c : aCases) {
        std::vector<float> vSound(3 * 44100);
        // The frequency also serves as the starting phase, so the tones of a chord don't all begin
        // at the same point of their cycle.
        for (const float fHz : c.m_aHz)
            for (size_t n = 0; n < vSound.size(); ++n)
                vSound[n] += 0.1f * float(std::sin(2.0 * M_PI * double(fHz) * double(n) / 44100.0 + double(fHz)));
        const auto pData = Analyse(vSound);
        for (const float fKeys : { -7.0f, -2.0f, 5.0f, 9.0f })
            for (const float fSpeed : { 1.0f, 0.3f }) {
                CAPTURE(c.m_aWhat);
                CAPTURE(fKeys);
                CAPTURE(fSpeed);
                const float fRatio = std::exp2(fKeys / 12.0f);
                SpectralRig rig(pData);
                rig.m_Settings.m_aSources[0].m_fHz *= fRatio;
                rig.Run(0.2f, fSpeed);
                const auto v = rig.Run(1.0f, fSpeed);
                float fFalse = 0.0f;
                // Looks every 2 Hz but leaves out 8 Hz on either side of a wanted tone, where that
                // tone itself would be measured. The rest must stay below 3 percent of one tone:
                // 0.03 * 0.1 * 0.375 = 0.0011.
                for (float fHz = 20.0f; fHz < 800.0f; fHz += 2.0f)
                    if (std::none_of(std::begin(c.m_aHz), std::end(c.m_aHz),
                                     [&](float f) { return f > 0.0f && std::abs(f * fRatio - fHz) < 8.0f; }))
                        fFalse = std::max(fFalse, LevelAt(v, 48000.0f, fHz));
                CHECK(fFalse < 0.03f * 0.1f * kFramesGain);
            }
    }
}

TEST_CASE("Spectral voice: vibrato stays vibrato at other pitches, and doesn't change the level")
{
    std::vector<float> vSung(2 * 44100); // its peak wanders over three bins
    double dPhase = 0.0;
    for (size_t n = 0; n < vSung.size(); ++n) {
        // The phase is summed frame by frame because the pitch moves; a sine of the momentary
        // frequency times n would swing further off the longer it lasts. From 1320 to 1380 Hz the
        // tone goes from bin 61.3 to 64.1.
        dPhase += 2.0 * M_PI * (1350.0 + 30.0 * std::sin(2.0 * M_PI * 4.0 * double(n) / 44100.0)) / 44100.0;
        vSung[n] = 0.25f * float(std::sin(dPhase));
    }
    const auto pData = Analyse(vSung);
    for (const float fRatio : { 0.5f, 0.75f, 2.0f, 4.0f }) {
        CAPTURE(fRatio);
        SpectralRig rig(pData);
        rig.m_Settings.m_aSources[0].m_fHz *= fRatio;
        rig.Run(0.2f);
        const auto v = rig.Run(1.0f);
        // Pieces of 10 ms are short against the quarter second of a vibrato cycle, so each shows
        // the level at one point of it. A steady sine would have 0.25 * 0.375 * 0.7071 = 0.066.
        for (size_t n = 0; n + 480 < v.size(); n += 480)
            CHECK(Rms({ v.begin() + long(n), v.begin() + long(n) + 480 }) ==
                  doctest::Approx(0.25 * double(kFramesGain) * std::sqrt(0.5)).epsilon(0.2));
    }
}

TEST_CASE("Spectral voice: noise keeps its colour, and changes places with tones without a gap")
{
    std::vector<float> vBand(3 * 44100); // 1600 to 2500 Hz
    // 90 sines, 10.03 Hz apart, reach up to 2493 Hz. Phases that grow with i * i keep them from
    // peaking together.
    for (int i = 0; i < 90; ++i)
        for (size_t n = 0; n < vBand.size(); ++n)
            vBand[n] +=
                0.02f * float(std::sin(2.0 * M_PI * (1600.0 + 10.03 * i) * double(n) / 44100.0 + double(i * i)));
    SpectralRig rig(Analyse(vBand));
    rig.m_Settings.m_bNoise = true;
    auto v = rig.Run(1.0f);
    // Adds up 201 levels, 1 Hz apart, of whatever run v holds at the time, since v is taken by
    // reference. The band around 2067 Hz lies inside the noise, the one around 3100 Hz wholly
    // above it.
    const auto Share = [&](float fHz) { // of a band of 200 Hz
        float f = 0.0f;
        for (float fAt = fHz - 100.0f; fAt <= fHz + 100.0f; fAt += 1.0f)
            f += LevelAt(v, 48000.0f, fAt);
        return f;
    };
    CHECK(Share(2067.0f) > 20.0f * Share(3100.0f));
    const float fNoise = Rms(v, 4800);
    CHECK(fNoise > 0.02f);
    CHECK(fNoise < 0.3f);
    rig.m_Settings.m_bLegacyNoiseGain = true;
    CHECK(Rms(rig.Run(0.5f), 4800) == doctest::Approx(0.25 * fNoise).epsilon(0.15));
    rig.m_Settings.m_bNoise = false;
    v = rig.Run(0.1f);
    // Windows of 20 ms overlap by half, so a silence between the last noise and the first tones
    // would show in one of them.
    for (size_t n = 0; n + 960 < v.size(); n += 480)
        CHECK(Rms({ v.begin() + long(n), v.begin() + long(n) + 960 }) > 0.005f);
}

TEST_CASE("Spectral voice: each tone has its noise, also lower, and what was erased has none")
{
    float fFirst = 0.0f;
    for (int i = 0; i < 12; ++i) {
        const float fHz = kMiddleC * std::exp2(float(i) / 12.0f);
        CAPTURE(fHz);
        std::vector<float> v;
        for (int n = 0; n < 44100; ++n)
            v.push_back(0.25f * std::sin(float(std::fmod(2.0 * M_PI * double(fHz) * n / 44100.0, 2.0 * M_PI))));
        SpectralRig rig(Analyse(v));
        rig.m_Settings.m_bNoise = true;
        const float fNoise = Rms(rig.Run(0.9f), 4800);
        // The first tone, middle C, sets the level that the later ones are held against.
        fFirst = i ? fFirst : fNoise;
        CHECK(fNoise == doctest::Approx(fFirst).epsilon(0.2));
        rig.m_Settings.m_aSources[0].m_fHz *= 0.5f;
        rig.Reset();
        CHECK(Rms(rig.Run(0.9f), 4800) > 0.5f * fNoise);

        rig.m_pData->hasMask = true;
        // This comes before the fills, which go by the mask's size. A bit stands for a bin: 4
        // cleared bytes are 32 bins of 21.53 Hz, or 689 Hz, and the highest tone here has 494 Hz.
        // The data is made anew for each tone, so no mask is carried over.
        rig.m_pData->setupMaskData(rig.m_pData->numFrames);
        std::fill(rig.m_pData->mask.begin(), rig.m_pData->mask.end(), uint8_t(255));
        for (size_t u = 0; u < rig.m_pData->mask.size(); u += ZoneSpectralData::kMaskBytes)
            std::fill_n(rig.m_pData->mask.begin() + long(u), 4, uint8_t(0)); // up to 689 Hz
        rig.Reset();
        CHECK(Rms(rig.Run(0.9f), 4800) < 0.05f * fNoise);
    }
}

TEST_CASE("Spectral voice: two channels stay apart, mono has half of each, and one is on both sides")
{
    const auto vLow = Tone(300.0f, 1.5f), vHigh = Tone(410.0f, 1.5f);
    SpectralRig rig(Analyse(vLow, &vHigh));
    rig.m_bStereo = true;
    rig.Run(0.2f);
    auto v = rig.Run(0.6f);
    CHECK(ToneError(v, 48000.0f, 300.0f, 0.25f * kFramesGain) < 0.09f);
    CHECK(ToneError(rig.m_vRight, 48000.0f, 410.0f, 0.25f * kFramesGain) < 0.09f);
    // 410 isn't a multiple of 300, so a level here could only have come across from the other
    // channel.
    CHECK(LevelAt(v, 48000.0f, 410.0f) < 1e-3f);

    rig.m_bStereo = false;
    rig.Reset();
    rig.Run(0.2f);
    v = rig.Run(0.6f);
    for (const float fHz : { 300.0f, 410.0f })
        CHECK(ToneError(v, 48000.0f, fHz, 0.125f * kFramesGain) < 0.09f);
    rig.m_Settings.m_bNoise = true;
    const auto noise = [&](bool bStereo) {
        rig.m_bStereo = bStereo;
        rig.Reset();
        rig.Run(0.2f);
        return Rms(rig.Run(0.8f));
    };
    CHECK(noise(false) == doctest::Approx(noise(true)).epsilon(0.1)); // as loud as each of them

    SpectralRig one(Analyse(vLow));
    one.m_bStereo = true;
    v = one.Run(0.3f);
    CHECK(v == one.m_vRight);
}

TEST_CASE("Spectral voice: morphed sources sound in one spectrum, each at its own pitch")
{
    const auto vSide = Tone(410.0f, 1.5f);
    const auto pLow = Analyse(Tone(300.0f, 1.5f)), pHigh = Analyse(vSide, &vSide);
    for (const bool bStereo : { false, true }) {
        SpectralRig rig(pLow);
        rig.m_bStereo = bStereo;
        auto& other = rig.m_Settings.m_aSources[2];
        // The copy comes first, as it overwrites all that is set below. m_pData gets a plain
        // pointer, so pHigh has to outlive the rig. 410 Hz becomes 820 Hz, no harmonic of 300 Hz,
        // and a quarter of the weight makes it 0.25 * 0.25 * 0.375 = 0.023.
        other = rig.m_Settings.m_aSources[0];
        other.m_pData = pHigh.get();
        other.m_fHz *= 2.0f;
        other.m_fWeightStart = other.m_fWeightEnd = 0.25f;
        rig.Run(0.2f);
        const auto v = rig.Run(0.6f);
        CHECK(LevelAt(v, 48000.0f, 300.0f) == doctest::Approx(0.25 * kFramesGain).epsilon(0.05));
        CHECK(LevelAt(v, 48000.0f, 820.0f) == doctest::Approx(0.25 * 0.25 * kFramesGain).epsilon(0.09));
        if (bStereo)
            CHECK(LevelAt(rig.m_vRight, 48000.0f, 300.0f) == doctest::Approx(0.25 * kFramesGain).epsilon(0.05));
    }
}

TEST_CASE("Spectral voice: sharp sounds begin sharply, and all end")
{
    SpectralRig rig(Analyse(Tone(kMiddleC, 0.5f)));
    rig.m_pData->analysisFileFlag = false;
    const float fSoft = Rms(rig.Run(0.01f));
    rig.m_pData->analysisFileFlag = true;
    rig.Reset();
    const auto v = rig.Run(0.01f);
    CHECK(Rms(v) > 5.0f * fSoft);
    CHECK(Rms(v, 240) == doctest::Approx(0.1).epsilon(0.5));
    rig.Run(0.2f);
    rig.m_fTime = 0.0f; // a loop: it begins again, and its end makes room
    // Frames from before the jump still ring while new ones start at full level. The steady level
    // is 0.1; both in full could reach 0.2, which is over the limit.
    for (int i = 0; i < 8; ++i)
        CHECK(Rms(rig.Run(0.01f)) < 0.16f);
    // The place is now well past the half second recorded, so not even a rest may sound.
    rig.Run(0.7f);
    CHECK(Rms(rig.Run(0.2f)) == 0.0f);

    rig.Reset();
    rig.Run(0.2f);
    rig.m_Settings.m_aSources[0].m_pData = nullptr; // somebody took it away
    rig.Run(0.1f);
    CHECK(Rms(rig.Run(0.1f)) == 0.0f);
}

TEST_CASE("Spectral voice: a sharp start comes back with each loop, but not where the recording turns round")
{
    auto vHit = Tone(kMiddleC, 0.5f);
    // Struck at 0 and again after 11025 frames, 0.25 s, falling to 1/e within 34 ms. The first two
    // loops turn back at about 0.09 s and 0.24 s, before the second stroke.
    for (size_t n = 0; n < vHit.size(); ++n)
        vHit[n] *= std::exp(-float(n % 11025) / 1500.0f); // and a second one
    SpectralRig hit(Analyse(vHit));
    hit.m_pData->analysisFileFlag = true;
    const float fStart = Rms(hit.Run(0.04f));
    for (const float fLoop : { 0.05f, 0.2f }) {
        hit.Run(fLoop);
        hit.m_fTime = 0.0f;
        CHECK(Rms(hit.Run(0.04f)) > 0.6f * fStart); // it comes with the next frame
    }
    // A jump that takes a while or a single block; frames fall anywhere on its way
    for (const auto& [fBlocks, fSpeed] : { std::pair(3.0f, 1.0f), { 1.0f, 1.0f }, { 1.0f, 4.0f } })
        for (int i = 0; i < 40; ++i) {
            CAPTURE(fBlocks);
            CAPTURE(fSpeed);
            hit.Run(0.055f + 0.00134f * float(i % 9), fSpeed);
            // Goes back to the start within fBlocks blocks, of which there are 750 in a second.
            // From 0.1 s in 3 blocks, the speed is -25 for 4 ms. Setting the time to 0 afterwards
            // removes what rounding left.
            hit.Run(0.00134f * fBlocks, -750.0f * hit.m_fTime / fBlocks);
            hit.m_fTime = 0.0f;
            CHECK(Rms(hit.Run(0.04f, fSpeed)) > 0.6f * fStart);
        }

    SpectralRig tone(Analyse(Tone(321.4f, 0.5f))); // three periods in each piece below
    tone.m_pData->analysisFileFlag = true;
    tone.Run(0.2f);
    // A piece is 7 blocks of 64 frames, and 448 frames hold 3.0 periods, so its RMS doesn't depend
    // on the phase. doctest adds 1 to the larger value before it applies epsilon; raising 0.1 to 1
    // keeps that margin near 2 percent.
    for (int i = 0; i < 42; ++i)
        CHECK(10.0f * Rms(tone.Run(0.01f, i < 21 ? -1.0f : 1.0f)) == doctest::Approx(1.0).epsilon(0.01));

    SpectralRig swung(Analyse(Tone(321.4f, 2.0f))); // by a sine of 3 Hz: fast, but not where it turns
    swung.m_pData->analysisFileFlag = true;
    swung.m_fTime = 1.75f;
    swung.Run(0.04f);
    // The speed's sine carries the place from about 1.79 s down to about 0.02 s and back, so it
    // stays within the 2 s recorded.
    for (int i = 0; i < 100; ++i)
        CHECK(10.0f * Rms(swung.Run(0.01f, -17.9f * std::sin(0.188496f * float(i)))) ==
              doctest::Approx(1.0).epsilon(0.04));
}

TEST_CASE("Spectral voice: at other pitches and with formants, sharp sounds don't begin with a bang")
{
    std::vector<float> vBass(44100);
    // Thirty partials, up to 1962 Hz; the higher ones are softer and die sooner, so the sound is
    // brightest as it starts.
    for (int i = 1; i <= 30; ++i)
        for (size_t n = 0; n < vBass.size(); ++n) {
            const double t = double(n) / 44100.0;
            vBass[n] += float(0.3 * std::exp(-t * (2.0 + 1.5 * i)) / i * std::sin(2.0 * M_PI * 65.4 * i * t + i * i));
        }
    const auto pBass = Analyse(vBass);
    // The flag isn't forced here: the analysis itself has to find this start sharp, or the runs
    // below would miss the case they are for.
    REQUIRE(pBass->analysisFileFlag);
    Formants formants; // a narrow one goes from 500 to 700 Hz
    for (int i = 0; i < 1024; ++i) {
        // 21 at its middle, falling off quickly. At index 33 the two tables together give 21 / 1.2
        // = 17.5, at index 23 only 1.2 / 21 = 0.06.
        const auto Peak = [&](int iAt) { return 1.0f + 20.0f / (1.0f + float((i - iAt) * (i - iAt))); };
        formants.m_aInverse[i] = 1.0f / Peak(23);
        formants.m_aSynth[i] = Peak(33);
    }
    float fRecorded = 0.0f;
    for (const bool bFormants : { false, true })
        for (const float fRatio : { 1.0f, 0.5f, 0.75f, 1.5f, 3.0f }) {
            CAPTURE(bFormants);
            CAPTURE(fRatio);
            SpectralRig rig(pBass, 44100.0f);
            rig.m_Settings.m_pFormants = bFormants ? &formants : nullptr;
            rig.m_Settings.m_aSources[0].m_fHz *= fRatio;
            const auto Peak = [&](float fSeconds) {
                float fPeak = 0.0f;
                for (const float f : rig.Run(fSeconds))
                    fPeak = std::max(fPeak, std::abs(f));
                return fPeak;
            };
            // The order matters, as each call plays on: the peak of the first 10 ms, 20 ms
            // skipped, then the peak of the next 40 ms to divide by.
            float fStart = Peak(0.01f);
            rig.Run(0.02f);
            fStart /= Peak(0.04f); // formants may make all of it louder
            // The first pass, at the recorded pitch and without formants, sets the measure for the
            // others.
            if (fRecorded == 0.0f)
                fRecorded = fStart;
            CHECK(fStart < 1.5f * fRecorded);
            CHECK(fStart > 0.5f * fRecorded);
        }
}

TEST_CASE("Spectral voice: what shapes the spectrum")
{
    Formants formants;
    const auto HzOf = [](int i) { return float(i + 1) * 22050.0f / 1024.0f; };
    for (int i = 0; i < 1024; ++i) {
        formants.m_aInverse[i] = 0.5f;
        formants.m_aSynth[i] = HzOf(i) < 1000.0f ? 1.0f : 3.0f;
    }
    // Two points at 0.5 make a step. 0.7937 cubed is 0.5, the gain expected above it: 300 Hz
    // passes whole, 600 and 1800 Hz are halved.
    Envelope curve(2); // 6 dB less above 523 Hz, its middle
    curve.insert(0.0f, { 1.0f, 0.5f });
    curve.insert(0.5f, { 1.0f, 0.5f });
    curve.insert(0.5f, { 0.7937f, 0.5f });
    const struct
    {
        char m_aWhat[40];
        float m_fLowCut, m_fHighCut;
        bool m_bFormants, m_bCurve;
        float m_aGains[3];
    } aCases[] = {
        { "nothing", 0.0f, 22050.0f, false, false, { 1.0f, 1.0f, 1.0f } },
        { "cuts", 400.0f, 1500.0f, false, false, { 0.0f, 1.0f, 0.0f } },
        { "formants", 0.0f, 22050.0f, true, false, { 0.5f, 0.5f, 1.5f } },
        { "a curve", 0.0f, 22050.0f, false, true, { 1.0f, 0.5f, 0.5f } },
    };
    const auto pData = Analyse(Tone(300.0f, 1.0f));
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        SpectralRig rig(pData);
        rig.m_Settings.m_fLowCutHz = c.m_fLowCut;
        rig.m_Settings.m_fHighCutHz = c.m_fHighCut;
        rig.m_Settings.m_pFormants = c.m_bFormants ? &formants : nullptr;
        rig.m_Settings.m_aSources[0].m_pCurve = c.m_bCurve ? &curve : nullptr;
        rig.Run(0.2f);
        const auto v = rig.Run(0.5f);
        const int aHarmonics[3] = { 1, 2, 6 };
        for (int i = 0; i < 3; ++i) {
            // Dividing by what the harmonic has when nothing shapes it leaves the gain alone; the
            // sixth is recorded at a sixth of the first.
            const float fWhole = 0.25f * kFramesGain / (aHarmonics[i] == 6 ? 6.0f : 1.0f);
            CHECK(LevelAt(v, 48000.0f, 300.0f * float(aHarmonics[i])) / fWhole ==
                  doctest::Approx(double(c.m_aGains[i])).epsilon(0.1));
        }
    }
}

TEST_CASE("Old spectra: frames of any size play, in mono, and end")
{
    for (const int iBins : { 64, 256, 1024 }) {
        CAPTURE(iBins);
        const float fSeconds = 1.0f;
        // Frames follow each other by half their bins at 44100 Hz, so one second takes 88200 /
        // iBins of them: 1378, 344 or 86.
        SpectralRig<LegacySpectralVoice> rig(OldData(2000.0f, iBins, int(fSeconds * 88200.0f) / iBins));
        rig.m_bStereo = true;
        rig.m_Settings.m_aSources[0].m_fHz *= 1.5f;
        rig.Run(0.2f);
        auto v = rig.Run(0.5f);
        CHECK(v == rig.m_vRight);
        const float fLevel = LevelAt(v, 48000.0f, 3000.0f);
        CHECK(fLevel > 0.03f);
        CHECK(fLevel < 0.12f);
        // A lone sine has an RMS of 0.7071 times its level; anything more comes from other tones,
        // which get little room here.
        CHECK(Rms(v) < 1.6f * fLevel * 0.7071f);
        rig.m_Settings.m_bLegacyGain = true;
        rig.Run(0.05f);
        CHECK(Rms(rig.Run(0.1f)) == doctest::Approx(2.0 * double(Rms(v))).epsilon(0.15));
        // The runs now add up to 1.15 s, more than the second of data.
        rig.Run(0.3f);
        CHECK(Rms(rig.Run(0.1f)) == 0.0f);
    }
    SpectralRig<LegacySpectralVoice> odd(OldData(2000.0f, 48, 100)); // there is no transform for it
    CHECK(Rms(odd.Run(0.2f)) == 0.0f);
}
