/*
 * Synthesizes sounds whose pitch, level, place and timing are known in advance and checks what
 * AudioAnalyser measures in them. Sound() turns functions of time into 16-bit audio files; a test
 * hands such a file, a range of frames, an analysis rate and a stereo flag to an analyser and
 * compares its results with the formula that made the sound. Some tests chain steps whose order
 * counts: loop markers are first set from the level of the samples and later adjusted to the level
 * of the spectra. The last test hands over a stopped worker and expects the analyses it calls to
 * give up.
 */
#include "analysis/transients/TransientService.h"
#include "dsp/spectral/FloatMatrix.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/audio/samples/InverseFilter.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>

using namespace QuasarAudioLib2;

// Samples the functions at i / dRate seconds. They must stay within -1 to 1, as 32767 times their
// value has to fit into a short. Without a right function the file is mono.
static AudioFile Sound(double dSeconds, std::function<double(double)> const& left,
                       std::function<double(double)> const& right = nullptr, double dRate = 44100.0)
{
    std::vector<short> av[2];
    for (int i = 0; i < int(dSeconds * dRate); ++i) {
        av[0].push_back(short(32767.0 * left(i / dRate)));
        if (right)
            av[1].push_back(short(32767.0 * right(i / dRate)));
    }
    // For a mono sound the second vector is empty, and its pointer goes with a channel count of 1.
    short const* ap[] = { av[0].data(), av[1].data() };
    AudioFile file;
    REQUIRE(file.assign(ap, right ? 2 : 1, int(av[0].size()), float(dRate), 0.0f, false));
    return file;
}

static double Sine(double dHz, double t) { return std::sin(2.0 * M_PI * dHz * t); }

TEST_CASE("Partials: level, deviation and place of each harmonic")
{
    // The third is sharp, the fifth on the right, the ninth is only there in the second half
    const auto tone = [](double t, double dFifth) {
        // The third partial lies at 3.03 times the fundamental, so its deviation from the harmonic
        // is 0.03, counted in fundamentals.
        return 0.2 * Sine(220.0, t) + 0.1 * Sine(440.0, t) + 0.1 * Sine(3.03 * 220.0, t) +
               dFifth * Sine(5.0 * 220.0, t) + (t > 0.5 ? 0.05 * Sine(9.0 * 220.0, t) : 0.0);
    };
    const AudioFile file = Sound(
        1.0, [&](double t) { return tone(t, 0.05); }, [&](double t) { return tone(t, 0.15); });
    for (const bool bSingle : { false, true }) {
        CAPTURE(bSingle);
        AudioAnalyser analyser(file, { 0, 44100 }, 44100.0f, true, {});
        auto pData = std::make_unique<ZoneAdditiveData>();
        REQUIRE(analyser.analyseAdditive(*pData, { 220.0f, bSingle, 220.0f, false }, Envelope()));
        // Harmonics count from 1 but envelopes from 0, hence h - 1. The index k picks one of three
        // values: 0 is the level, 1 the deviation, 2 the place from left (0) to right (1).
        const auto at = [&](int h, double t, int k) {
            float a[3];
            pData->partialEnvelopes[size_t(h) - 1].getValueAt(float(t), a);
            return double(a[k]);
        };
        const double dFirst = at(1, 0.5, 0);
        CHECK(at(2, 0.5, 0) / dFirst == doctest::Approx(0.5).epsilon(0.1));
        CHECK(std::abs(at(2, 0.5, 1)) < 0.02);
        CHECK(at(3, 0.5, 1) == doctest::Approx(0.03).epsilon(0.2));
        // The fifth has 0.05 on the left and 0.15 on the right. The difference of 0.1 over the sum
        // of 0.2 moves it from the centre at 0.5 to 0.75, which is also the share of the right
        // side.
        CHECK(at(5, 0.5, 2) == doctest::Approx(0.5 + 0.5 * 0.1 / 0.2).epsilon(0.05));
        CHECK(at(2, 0.5, 2) == doctest::Approx(0.5).epsilon(0.01));
        // The ninth starts at 0.5 s, so it is looked for well before and well after that. Its 0.05
        // against the 0.2 of the first gives the ratio of 0.25 expected at 0.8 s.
        CHECK(at(9, 0.2, 0) < 0.01 * dFirst);
        CHECK(at(9, 0.8, 0) / dFirst == doctest::Approx(0.25).epsilon(0.1));
        CHECK(at(4, 0.5, 0) < 0.01 * dFirst);
        CHECK(at(1, 2.0, 0) == 0.0);
    }
    // Four bins of the shortest frames: its phase stands still, so nothing changes but at the ends
    const double dStill = 4.0 * 22050.0 / 256.0;
    const AudioFile still = Sound(1.0, [&](double t) { return 0.2 * Sine(dStill, t); });
    AudioAnalyser analyser(still, { 0, 44100 }, 44100.0f, false, {});
    auto pData = std::make_unique<ZoneAdditiveData>();
    REQUIRE(analyser.analyseAdditive(*pData, { float(dStill), false, 440.0f, false }, Envelope()));
    // A partial that doesn't change must not get a point for each analysis frame, so a second of
    // it has to do with a handful.
    CHECK(pData->partialEnvelopes[0].getNumPoints() < 12);
}

TEST_CASE("Spectra: peaks, onsets and their phases")
{
    const AudioFile file =
        Sound(1.0, [](double t) { return t < 0.5 ? 0.01 * Sine(1000.0, t) : 0.5 * Sine(1000.0, t); });
    AudioAnalyser analyser(file, { 0, 44100 }, 0.0f, true, {});
    ZoneSpectralData data;
    // The level jumps to 50 times its value at 0.5 s without a change of frequency, so only the
    // level can give the onset away.
    REQUIRE(analyser.analyseSpectral(data, Envelope(), 0.0f, false));
    CHECK(data.numFrames == 88);
    // Stereo was asked for, but the file has one channel, and that decides.
    CHECK_FALSE(data.stereo);
    uint8_t const* p = data.record(60, 0);
    const auto& vPeaks = data.peakBins[0][60];
    // The position in the list of peaks is wanted, not the bin itself, because the deviations are
    // stored in the order of the peaks.
    const auto i = size_t(
        std::max_element(vPeaks.begin(), vPeaks.end(), [&](int a, int b) { return data.amp(p, a) < data.amp(p, b); }) -
        vPeaks.begin());
    // A byte from 0 to 255 stands for a deviation from -2 to 2 bins. With bins of 21.533 Hz, 1000
    // Hz lies at 46.44: peak 46 and byte 156 give 46 + 2.447 - 2 = 46.447, or 1000.1 Hz.
    const double dBin = vPeaks[i] + 4.0 * p[size_t(data.freqDevOffset) + i] / 255.0 - 2.0;
    CHECK(dBin * double(data.binHz) == doctest::Approx(1000.0).epsilon(0.002));
    REQUIRE(data.onsetPhases.getNumPoints() >= 2);
    CHECK(data.onsetPhases.getX(1) == doctest::Approx(0.5).epsilon(0.1));

    // Noise and tones apart
    std::atomic<uint32_t> u{ 1 };
    const AudioFile mixed = Sound(1.0, [&](double t) {
        // The unsigned arithmetic wraps, which the generator needs. The upper 23 bits divided by
        // 2^22 run from 0 to just under 2, so after subtracting 1 the noise spans -1 to 1. The
        // fixed seed makes it the same in each run.
        u = u * 196314165u + 907633515u;
        return 0.3 * Sine(440.0, t) + 0.1 * (double(u >> 9) / 4194304.0 - 1.0);
    });
    AudioAnalyser other(mixed, { 0, 44100 }, 0.0f, false, {});
    ZoneSpectralData noise;
    // 69 is the key of the 440 Hz tone, by which tone and noise can be told apart.
    REQUIRE(other.analyseSpectral(noise, Envelope(), 69.0f, true));
    // Bin 10 is near 215 Hz, below the tone, and must be empty. Bin 20 is near 431 Hz, where the
    // tone was, and may keep only a trace. The total shows that the noise itself has not been
    // removed along with it.
    CHECK(noise.amp(noise.record(30, 0), 10) == 0.0f);
    CHECK(noise.amp(noise.record(30, 0), 20) < 5.0f); // of 150
    CHECK(noise.getAmpTotal(30, 0) > 500.0f);
}

TEST_CASE("Spectra: a file above full scale keeps its level")
{
    AudioFile file = Sound(0.5, [](double t) { return Sine(1000.0, t) < 0.0 ? -1.0 : 1.0; });
    // Each call sets the gain anew on the shared file, so the order in which the two calls below
    // are evaluated doesn't matter.
    const auto loudest = [&](float fGain) {
        file.setGain(fGain);
        AudioAnalyser analyser(file, { 0, 22050 }, 0.0f, false, {});
        ZoneSpectralData data;
        REQUIRE(analyser.analyseSpectral(data, Envelope(), 0.0f, false));
        return data.getMaxAmpValueFloat();
    };
    // Clipping anywhere between the gain and the spectra would make the louder result less than
    // 15.9 times the other.
    CHECK(loudest(15.9f) == doctest::Approx(15.9f * loudest(1.0f)));
}

TEST_CASE("Analysis of a sample: what is only there on the right has a pitch, too")
{
    const AudioFile file = Sound(
        1.0, [](double) { return 0.0; }, [](double t) { return 0.3 * Sine(220.0, t) + 0.2 * Sine(440.0, t); });
    for (const bool bStereo : { false, true }) {
        // The silent left side must not hide the right one, even when the analyser is asked for
        // mono.
        AudioAnalyser analyser(file, { 0, 44100 }, 44100.0f, bStereo, {});
        bool bPitched;
        int iRoot;
        float fCents;
        REQUIRE(analyser.analysePitch(bPitched, iRoot, fCents));
        CHECK(bPitched);
        // 220 Hz is an octave below key 69 at 440 Hz, so 69 - 12 = 57.
        CHECK(iRoot == 57);
    }
}

TEST_CASE("Analysis of a sample: at another rate, cymbals stay what they are")
{
    const AudioFile file = Sound(
        0.5, [](double t) { return 0.5 * Sine(15000.0, t); }, nullptr, 48000.0);
    // The range counts frames of the file at 48000 Hz, so 24000 is the whole half second, while
    // the analysis runs at 44100 Hz.
    AudioAnalyser analyser(file, { 0, 24000 }, 44100.0f, false, {});
    ZoneSpectralData spectra;
    REQUIRE(analyser.analyseSpectral(spectra, Envelope(), 0.0f, false));
    const auto level = [&](double dHz) { return spectra.amp(spectra.record(20, 0), int(dHz / 21.533 + 0.5)); };
    CHECK(level(15000.0) > 100.0f);
    // An image of the tone at 48000 - 15000 = 33000 Hz would fold down to 11100 Hz if the change
    // of rate didn't filter it.
    CHECK(level(11100.0) < 0.1f); // 44100 - (48000 - 15000)
}

TEST_CASE("Analysis of a sample: the lowest and highest notes of a piano have their keys")
{
    for (const int iKey : { 21, 23, 33, 84, 96, 100, 108 }) {
        CAPTURE(iKey);
        // Twelve keys double the frequency: key 21 is 27.5 Hz and key 108 about 4186 Hz, whose
        // third harmonic at 12558 Hz is still below half the rate.
        const double dHz = 440.0 * std::exp2(double(iKey - 69) / 12.0);
        const AudioFile file = Sound(1.0, [=](double t) {
            return std::exp(-2.0 * t) * (0.4 * Sine(dHz, t) + 0.2 * Sine(2.0 * dHz, t) + 0.1 * Sine(3.0 * dHz, t));
        });
        AudioAnalyser analyser(file, { 0, 44100 }, 44100.0f, false, {});
        bool bPitched;
        int iRoot;
        float fCents;
        REQUIRE(analyser.analysePitch(bPitched, iRoot, fCents));
        CHECK(bPitched);
        // Taking a harmonic for the fundamental would show here as a wrong key, 12 too high for
        // the second one.
        CHECK(iRoot == iKey);
        CHECK(std::abs(fCents) < 20.0f);
    }
}

TEST_CASE("Analysis of a sample: pitch, tempo, level and loop")
{
    const AudioFile file = Sound(
        2.0,
        [](double t) { return std::exp(-t) * (0.5 * Sine(221.0, t) + 0.2 * Sine(442.0, t) + 0.1 * Sine(663.0, t)); },
        nullptr, 48000.0);
    AudioAnalyser analyser(file, { 0, 96000 }, 44100.0f, false, {});
    // 96000 frames at 48000 Hz are 2 s, which makes 88200 samples at the analysis rate.
    CHECK(analyser.getNumSamples() == 88200);
    bool bPitched;
    int iRoot;
    float fCents, fBeats;
    REQUIRE(analyser.analysePitch(bPitched, iRoot, fCents));
    CHECK(bPitched);
    CHECK(iRoot == 57);
    // 1200 * log2(221 / 220) = 7.85 cents above key 57. The pitch curve further down counts in
    // keys, so the same pitch is 57.08 there.
    CHECK(fCents == doctest::Approx(7.85).epsilon(0.4));
    CHECK(analyser.getPitchCurve().size() > 150);
    CHECK(analyser.getPitchCurve().size() <= 200);
    CHECK(analyser.getPitchCurve()[100] == doctest::Approx(57.08).epsilon(0.002));
    // Nothing in a single fading note repeats, so no particular tempo can be expected.
    CHECK(analyser.getTempo(fBeats) >= 0.0f);

    Envelope level;
    CHECK(AudioAnalyser::setEnvShapeFromAudioFile(level, file, 64.0f / 44100.0f, false, 0, 0, 96000));
    CHECK(level.getValueAt(1.0f) == doctest::Approx(0.7 * std::exp(-1.0)).epsilon(0.3));
    LoopMode eMode;
    CHECK(analyser.analyseLoopMarkers(eMode, level, level.getMax(0), true));
    // A note that fades away gets no loop, but its loop end is set all the same: exp(-t) is down
    // to 1/4 at ln 4 = 1.386 s.
    CHECK(eMode == kLoopNone);
    // A quarter of the attack
    CHECK(analyser.getKeyMarkers().m_dLoopEnd == doctest::Approx(std::log(4.0)).epsilon(0.1));

    Envelope late; // of a region in the second half
    CHECK(AudioAnalyser::setEnvShapeFromAudioFile(late, file, 0.01f, false, 0, 60000, 96000));
    // Frames 60000 to 96000 last 0.75 s at the file's 48000 Hz. With a point every 0.01 s that
    // makes about 75.
    CHECK(late.getNumPoints() > 70);

    Envelope formants;
    REQUIRE(analyser.extractFormants(formants));
    REQUIRE(formants.getNumValuesPerPoint() == 58);
    CHECK(formants.getX(0) == doctest::Approx(1024.0 / 44100.0));
    std::vector<float> v;
    computeInverseFilterCompressed(formants, v);
    // The filter has 254 values for each point of the envelope; this goes to those of the middle
    // point.
    const float* p = v.data() + 254 * (formants.getNumPoints() / 2);
    // The filter is inverse, so it is small where the sound is strong.
    CHECK(p[10] < 0.3f * p[60]); // the sound lies at 221 Hz, nothing at 1300
}

TEST_CASE("Analysis of a sample: spectra are held where they sound, not in the fade at the end")
{
    const struct
    {
        double m_dLevel, m_dAttack, m_dFade;
    } aNotes[] = { { 0.5, 0.0, 0.05 }, { 0.02, 0.0, 0.05 }, { 0.5, 0.8, 0.4 } }; // seconds
    for (auto const& note : aNotes) {
        CAPTURE(note.m_dLevel);
        CAPTURE(note.m_dAttack);
        const auto sung = [=](double t) {
            // The lowest of fade, attack and 1 wins. The 1e-9 keeps 0 / 0 from arising at t = 0
            // when there is no attack.
            const double dShape = std::min({ (2.0 - t) / note.m_dFade, t / (note.m_dAttack + 1e-9), 1.0 });
            return dShape * (0.85 + 0.15 * Sine(9.0, t)) * note.m_dLevel *
                   (0.6 * Sine(221.0, t) + 0.4 * Sine(884.0, t));
        };
        const AudioFile file = Sound(2.0, sung);
        AudioAnalyser analyser(file, { 0, 88200 }, 44100.0f, false, {});
        Envelope level;
        LoopMode eMode;
        AudioAnalyser::setEnvShapeFromAudioFile(level, file, 64.0f / 44100.0f, false, 0, 0, 88200);
        REQUIRE(analyser.analyseLoopMarkers(eMode, level, level.getMax(0), true));
        ZoneSpectralData spectra;
        REQUIRE(analyser.analyseSpectral(spectra, Envelope(), 0.0f, false));
        // The envelope is used again: the markers were found on the level of the samples and are
        // now adjusted to that of the spectra, so the old points have to go first.
        level.clear();
        AudioAnalyser::computeAmpEnvFromSpectralData(level, spectra, 1024);
        analyser.adjustLoopMarkers(level);
        const auto fEnd = float(analyser.getKeyMarkers().m_dLoopEnd);
        // The tremolo swings between 0.7 and 1.0 and stands at 0.85 at 1 s, so even its trough
        // passes the limit of 0.7 * 0.85 = 0.595. The note with the long fade is given more room.
        CHECK(level.getValueAt(fEnd) > (note.m_dFade > 0.1 ? 0.2f : 0.7f) * level.getValueAt(1.0f));
    }
}

TEST_CASE("Analysis of a sample: a loop that came with it stays")
{
    const AudioFile file = Sound(3.0, [](double t) { return 0.178 * (0.8 + 0.2 * Sine(5.0, t)) * Sine(220.5, t); });
    AudioAnalyser analyser(file, { 0, 132300 }, 44100.0f, false, {});
    // Markers set before the analysis count as the sample's own. Between them lie 220.5 cycles of
    // the tone, so the ends are half a cycle apart, and still they must not be moved.
    analyser.getKeyMarkers().m_dLoopStart = 1.0;
    analyser.getKeyMarkers().m_dLoopEnd = 2.0;
    Envelope level;
    LoopMode eMode;
    AudioAnalyser::setEnvShapeFromAudioFile(level, file, 64.0f / 44100.0f, false, 0, 0, 132300);
    REQUIRE(analyser.analyseLoopMarkers(eMode, level, level.getMax(0), true));
    CHECK(eMode == kLoopContinuous);
    CHECK(analyser.getKeyMarkers().m_dLoopStart == 1.0);
    CHECK(analyser.getKeyMarkers().m_dLoopEnd == 2.0);
}

TEST_CASE("Analysis: markers go where the same is heard")
{
    // The same five hits, with other times between them
    const double aA[] = { 0.1, 0.5, 0.9, 1.3, 1.7 }, aB[] = { 0.1, 0.58, 0.95, 1.4, 1.75 };
    const auto hits = [](double const* p, double t) {
        double d = 0.0;
        // Each hit has its own pitch, from 200 to 1000 Hz, by which it can be recognized. After
        // 0.4 s it is down to exp(-6), so hits hardly overlap.
        for (int i = 0; i < 5; ++i)
            if (t >= p[i])
                d += 0.5 * std::exp(-(t - p[i]) * 15.0) * Sine(200.0 * (i + 1.0), t - p[i]);
        return d;
    };
    CFloatMatrix a, b;
    std::shared_ptr<VXDSPTransientService> pA, pB;
    const AudioFile fileA = Sound(2.0, [&](double t) { return hits(aA, t); }),
                    fileB = Sound(2.0, [&](double t) { return hits(aB, t); });
    // The analyser is gone after this statement; the features and the shared transient service
    // carry its results on.
    REQUIRE(AudioAnalyser(fileA, { 0, 88200 }, 44100.0f, false, {}).computeTimeAlignFeatures(a, pA));
    REQUIRE(AudioAnalyser(fileB, { 0, 88200 }, 44100.0f, false, {}).computeTimeAlignFeatures(b, pB));
    WarpPoints markersA, markersB;
    for (double d : aA)
        markersA.insert(d);
    REQUIRE(AudioAnalyser::timeAlignWarpMarkers(a, *pA, markersA, 2.0, b, *pB, markersB, 2.0));
    // The tolerance of 0.03 s below is less than the smallest shift of a moved hit, 0.05 s, so
    // markers merely copied from the first sound would fail.
    REQUIRE(markersB.getNumPoints() == 5);
    for (int i = 0; i < 5; ++i)
        CHECK(std::abs(markersB.getX(i) - aB[i]) < 0.03);
}

TEST_CASE("Analysis: it can be stopped")
{
    const AudioFile file = Sound(5.0, [](double t) { return 0.3 * Sine(220.0, t); });
    VXWorkerThread worker("stopped");
    // The stop is requested before any analysis begins, so each one called below has to notice it
    // by itself and return false.
    worker.joinThread(false, true);
    REQUIRE(worker.stopRequested());
    AudioAnalyser analyser(file, { 0, 5 * 44100 }, 44100.0f, true, { &worker, nullptr });
    ZoneSpectralData spectral;
    auto pAdditive = std::make_unique<ZoneAdditiveData>();
    Envelope formants;
    bool bPitched;
    int iRoot;
    float f;
    CHECK_FALSE(analyser.analysePitch(bPitched, iRoot, f));
    CHECK_FALSE(analyser.analyseSpectral(spectral, Envelope(), 0.0f, false));
    CHECK(spectral.numFrames == 0);
    CHECK_FALSE(analyser.analyseAdditive(*pAdditive, { 220.0f, false, 220.0f, false }, Envelope()));
    CHECK_FALSE(analyser.extractFormants(formants));
}
