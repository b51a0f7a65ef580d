/*
 * Feeds synthetic voices, sines, noise and silence to the pitch trackers and compares what they
 * report with the frequency that was put in. Many cases let Stream() cut a sound into blocks,
 * announce each block to the shared CProcData, run the node and hand control to a lambda that
 * reads the result. A frequency on a node's output is a fraction of the sample rate, so the tests
 * multiply by kFs to get Hz, while GetLastFrequency() is compared in Hz directly. In several cases
 * the first part of a sound is not judged.
 */
#include "DecimalComma.h"
#include "Material.h"
#include "analysis/pitch/AKFAnalyzer.h"
#include "analysis/pitch/MultiPeakAKF.h"
#include "analysis/pitch/NeuralAnalyzer.h"
#include "analysis/pitch/PitchTracker.h"
#include "analysis/pitch/SpectralPeakAnalyzers.h"
#include "analysis/pitch/UnvDetector.h"
#include "analysis/pitch/ZeroCrossCounter.h"
#include <doctest/doctest.h>
#include <functional>
#include <memory>

static constexpr float kFs = 48000.0f;
static const bool s_bDecimalComma = UseDecimalComma(); // from the start: tables are read once

// Runs a node over a sound in blocks and calls look(frames so far) after each
template <class F> static void Stream(CProcData& data, CGen& node, std::vector<float> v, long lBlock, F&& look)
{
    // The sound is taken by value, so a node that writes into its input can't alter the caller's.
    // An incomplete block at the end is dropped: 28800 samples in blocks of 256 give 112 calls and
    // leave 128 samples unused.
    for (long l = 0; l + lBlock <= long(v.size()); l += lBlock) {
        data.BeginBlock(lBlock, l);
        node.SetInput(0, v.data() + l);
        node.Process();
        look(l + lBlock);
    }
}

// Positive when a lies above b: 450 against 440 Hz gives about 39. A frequency of 0 for a gives
// minus infinity, which no limit on the magnitude lets through.
static float Cents(double a, double b) { return float(1200.0 * std::log2(a / b)); }

TEST_CASE("Pitch analysers: tones of a voice are measured within a few cents, in every country")
{
    // Without the comma in force the measurements below would say nothing about such a locale, so
    // the case stops here instead of passing.
    REQUIRE(s_bDecimalComma);
    struct TCase
    {
        std::string m_sName;
        // A factory and not a tracker, because each tone gets a new CProcData and a tracker built
        // on it, with nothing left over from the tone before.
        std::function<std::unique_ptr<CPitchTrackerBase>(CProcData&)> m_fnMake;
        float m_fTolerance; // cents
        // Tones below this are skipped for the method: with 80, the cepstrum isn't asked for 65.4
        // Hz.
        double m_dLowest;   // Hz
    };
    const TCase aCases[] = {
        { "autocorrelation", [](CProcData& d) { return std::make_unique<CAKF_Analyzer>(d, 1); }, 3, 60 },
        { "cepstrum",
          [](CProcData& d) {
              auto p = std::make_unique<CCepstrumAnalyzer>(d, 1);
              p->SetOrder(12);
              return p;
          },
          30, 80 },
        { "yin", [](CProcData& d) { return std::make_unique<CPYinPitchTracker>(d, 1, 0.3f, CPitchTrackerBase::kHann); },
          3, 60 },
        { "model", [](CProcData& d) { return std::make_unique<CNeuralAnalyzer>(d, 1); }, 5, 60 },
        { "autocorrelation with the model",
          [](CProcData& d) { return std::make_unique<CAKF_Analyzer>(d, 1, CAKF_Analyzer::kNeural); }, 1, 60 },
    };
    for (TCase const& c : aCases)
        for (double dHz : { 65.4, 110.0, 196.0, 440.0, 700.0 }) {
            if (dHz < c.m_dLowest)
                continue;
            CAPTURE(c.m_sName);
            CAPTURE(dHz);
            CProcData data(512, kFs, 32L);
            const auto pTracker = c.m_fnMake(data);
            pTracker->Reset();
            pTracker->SetOverlap(4);
            float fWorst = 0.0f;
            Stream(data, *pTracker, Sung(0.6, kFs, [=](double) { return dHz; }), 256, [&](long lDone) {
                // Half a second is left for settling. Of the 112 blocks, the 19 that end at 24064
                // to 28672 frames count.
                if (lDone > 24000)
                    KeepLargest(fWorst, Cents(double(pTracker->GetLastFrequency()), dHz));
            });
            CHECK(fWorst < c.m_fTolerance);
        }
}

TEST_CASE("Autocorrelation: a glide with vibrato is followed, noise and silence have no pitch")
{
    CProcData data(512, kFs, 32L);
    CAKF_Analyzer analyser(data, 1);
    analyser.SetOverlap(8);
    std::vector<float> vState(64);
    analyser.SetOutput(2, vState.data());
    // Starts at 150 Hz and climbs half an octave a second, to about 424 Hz after 3 s. The vibrato
    // swings 0.03 octaves, or 36 cents, to either side, five times a second.
    const auto pitch = [](double t) { return 150.0 * std::exp2(0.5 * t + 0.03 * std::sin(2.0 * M_PI * 5.0 * t)); };
    long lRight = 0, lAll = 0;
    Stream(data, analyser, Sung(3.0, kFs, pitch, 0.3f, 0.01f), 512, [&](long lDone) {
        // The reading belongs to a moment in the past: the analyser's latency and half a block of
        // 512 go off the frames done. This matters, as the pitch moves by up to 600 + 1131 = 1731
        // cents a second, so 29 ms of misplaced time would use up the 50 cents allowed.
        const double t = double(lDone - analyser.Latency() - 256) / double(kFs);
        if (t < 0.2)
            return;
        ++lAll;
        lRight += std::abs(Cents(double(analyser.GetLastFrequency()), pitch(t))) < 50.0f;
    });
    // Strictly greater, so the check also fails if no block was counted at all.
    CHECK(double(lRight) > 0.97 * double(lAll));
    for (float fLevel : { 0.0f, 0.3f }) {
        // The glide before, or the silence of the first round, must not count as a pitch here. Of
        // the 93 blocks in a second, at most 4 may report one.
        analyser.Reset();
        long lPitched = 0;
        Stream(data, analyser, Noise(48000, fLevel), 512, [&](long) { lPitched += analyser.GetState() != 0; });
        CHECK(lPitched < 5);
    }
}

TEST_CASE("Notes: correction pulls to the allowed ones, and leaves the middle between two alone")
{
    CProcData data(512, kFs, 32L);
    CPitchTrackerBase tracker(data, 1);
    tracker.SetQuantizeStrength(1.0f);
    const auto corrected = [&](double dHz) {
        // Quantize() takes the frequency as a fraction of the sample rate and corrects it in
        // place: 450 Hz goes in as 0.009375 and comes back as 440 / 48000.
        float f = float(dHz) / kFs;
        tracker.Quantize(f);
        return double(f * kFs);
    };
    CHECK(corrected(450.0) == doctest::Approx(440.0));
    int iOctave, iNote, iCents;
    // Tells the note as it was before the correction, hence the 39 cents above A. The two getters
    // count octaves differently: the same A is in octave 3 here and in octave 4 for the quantized
    // note.
    tracker.GetLastNote(iOctave, iNote, iCents);
    CHECK(iOctave == 3);
    CHECK(iNote == 9);
    CHECK(iCents == 39);
    tracker.GetLastQuantizedNote(iOctave, iNote, iCents);
    CHECK(iOctave == 4);
    for (long i = 0; i < 12; ++i)
        tracker.SetQuantizeNote(i, i == 0 || i == 4);   // C and E
    // From 450 Hz it is 261 cents up to C, but 539 down to E.
    CHECK(corrected(450.0) == doctest::Approx(523.25)); // C is nearer than E below
    // D lies two semitones from both C and E. A factor of 1.005 is 9 cents off this middle and
    // passes unchanged, while 1.05, or 84 cents, is far enough to be pulled to E.
    const double dMiddle = NoteHz(62.0);
    CHECK(corrected(dMiddle * 1.005) == doctest::Approx(dMiddle * 1.005));
    tracker.GetLastQuantizedNote(iOctave, iNote, iCents);
    CHECK(iOctave == 4); // counted as for a note that pulls
    CHECK(corrected(dMiddle * 1.05) == doctest::Approx(NoteHz(64.0)));
    // E stays the nearest note but no longer pulls, and the pitch isn't sent to C instead.
    tracker.SetQuantizeBypass(4, true);
    CHECK(corrected(dMiddle * 1.05) == doctest::Approx(dMiddle * 1.05));
}

TEST_CASE("A correction comes in over its time, and anew with each note")
{
    CProcData data(512, kFs, 32L);
    CAKF_Analyzer analyser(data, 1);
    analyser.SetQuantizeStrength(1.0f);
    analyser.SetOverlap(16);
    analyser.SetRetuneSpeed(200.0f);
    analyser.m_fDeviationThreshold = 0.5f;
    analyser.m_bRatioOutput = true;
    std::vector<float> vRatio(64);
    analyser.SetOutput(0, vRatio.data());
    std::vector<float> vOver;
    const double dSharp = 450.0;
    // In this mode the output holds the ratio minus 1, so 1 is added. From 450 to 440 Hz the ratio
    // must end at 0.978.
    Stream(data, analyser, Sung(1.0, kFs, [=](double) { return dSharp; }), 256,
           [&](long) { vOver.push_back(vRatio[0] + 1.0f); });
    CHECK(vOver.back() == doctest::Approx(440.0 / dSharp).epsilon(0.001));
    // Index 18, the block that ends after about 0.1 s. By then the ratio must still be above
    // 0.983, which shows that the correction is under way and not complete.
    const size_t uHeard = size_t(0.1 * 48000 / 256);
    CHECK(vOver[uHeard] > 440.0f / float(dSharp) + 0.005f);
    // The whole way is only 0.022, so this limit rules out a correction that arrives in one step.
    CHECK(LargestJump(vOver, 1) < 0.01f);
}

TEST_CASE("A held note stays corrected when its time is turned up from 0")
{
    for (const bool bRatio : { false, true }) {
        CAPTURE(bRatio);
        CProcData data(512, kFs, 32L);
        CAKF_Analyzer analyser(data, 1);
        analyser.SetQuantizeStrength(1.0f);
        analyser.m_fDeviationThreshold = 1.0f;
        analyser.m_bRatioOutput = bRatio;
        std::vector<float> vOut(64);
        analyser.SetOutput(0, vOut.data());
        // The analyser isn't reset between calls, so each note starts from the state the one
        // before left behind. The last two calls depend on it, as they sing the same note.
        const auto sing = [&](double dNote, double dMost) {
            const double dHz = NoteHz(dNote);
            Stream(data, analyser, Sung(0.6, kFs, [=](double) { return dHz; }), 256, [&](long lFrames) {
                // Brings both kinds of output to Hz: the ratio is applied to the sung frequency,
                // the other is a frequency already.
                const double dOut = bRatio ? dHz * (1.0 + double(vOut[0])) : double(vOut[0] * kFs);
                if (lFrames > 9600)
                    CHECK(std::abs(Cents(dOut, NoteHz(std::round(dNote)))) < dMost);
            });
        };
        analyser.SetRetuneSpeed(300.0f);
        sing(57.0, 5.0);
        analyser.SetRetuneSpeed(0.0f);
        sing(64.35, 3.0);
        analyser.SetRetuneSpeed(300.0f);
        // The note is 35 cents above 64 and was fully corrected at speed 0. Had the longer time
        // started the correction anew, it would show as an error after the 0.2 s that are skipped.
        sing(64.35, 3.0);
    }
}

TEST_CASE("Partials: measured near the expected frequency, or anywhere")
{
    CProcData data(512, kFs, 32L);
    const std::vector<float> vTone = Sum(Sine(16384, 110.4f, 0.2f), Sine(16384, 659.0f, 0.5f));
    std::vector<float> v = vTone;
    float f = 0.0f;
    GaussFFT_Analyzer gauss(data, 1);
    gauss.SetSearchFrequency(110.0f);
    CHECK(gauss.Analysis(f, v.data(), 0) == 1);
    CHECK(gauss.GetLastFrequency() == doctest::Approx(110.4).epsilon(2e-4));
    gauss.SetSearchFrequency(0.0f);
    // Analysis() gets a writable buffer, so each measurement starts from a new copy of the tone.
    v = vTone;
    gauss.Analysis(f, v.data(), 0);
    // With a search frequency of 0 the stronger partial wins, 0.5 against 0.2.
    CHECK(gauss.GetLastFrequency() == doctest::Approx(659.0).epsilon(1e-4));
    ComplexQuadraticPeakInterpolator complex(data, 1);
    complex.m_fSearchHz = 655.0f;
    v = vTone;
    // The return values of the two analysers differ: here 0 goes with a partial that was found and
    // 1 with a refusal, while the one above returned 1 for its find.
    CHECK(complex.Analysis(f, v.data(), 0) == 0);
    CHECK(complex.GetLastFrequency() == doctest::Approx(659.0).epsilon(1e-3));
    complex.m_fSearchHz = 0.0f; // no room below
    CHECK(complex.Analysis(f, v.data(), 0) == 1);
}

TEST_CASE("Several candidates: the period first, then its multiples; a hum doesn't hide it")
{
    CProcData data(512, kFs, 32L);
    CMultiPeakAKF analyser(data);
    analyser.SetOrder(12);
    std::vector<CMultiPeakData> v;
    for (float fHum : { 0.0f, 0.6f }) {
        CAPTURE(fHum);
        v.clear();
        analyser.Reset();
        const auto vSound = Sum(Sung(0.5, kFs, [](double) { return 200.0; }), Sine(24000, 12.0f, fHum));
        for (long l = 0; l + 512 <= 24000; l += 512) {
            data.BeginBlock(512, l);
            analyser.SetInput(0, const_cast<float*>(vSound.data()) + l);
            // Appends its results to v, several for a block: the 46 blocks must yield more than
            // 80. That is why v is cleared for each hum level.
            analyser.ProcessStreaming(v);
        }
        // Must stop the case on failure, since v[0] and v.back() need an entry.
        REQUIRE(v.size() > 80);
        CHECK(v[0].m_fClarity == -1.0f); // silence
        // The lag is in samples: 48000 / 200 = 240. A multiple such as 480 in first place would be
        // an octave too low.
        CHECK(v.back().m_aCandidates[0].m_fLag == doctest::Approx(240.0).epsilon(0.002));
        CHECK(v.back().m_fClarity > 0.8f);
        CHECK(v.back().m_iCount == 4);
    }
}

TEST_CASE("Without frames: the period from peak to peak, and from zero to zero")
{
    CProcData data(512, kFs, 32L);
    for (double dHz : { 90.0, 220.0, 500.0 }) {
        CAPTURE(dHz);
        CPitchTracker tracker(data);
        tracker.Reset();
        std::vector<float> vOut(512);
        tracker.SetOutput(0, vOut.data());
        CZeroCrossCounter counter(data);
        counter.Reset();
        const auto vSound = Sung(1.0, kFs, [=](double) { return dHz; });
        Stream(data, tracker, vSound, 100, [](long) {});
        CHECK(Cents(double(vOut[50]) * double(kFs), dHz) == doctest::Approx(0.0).epsilon(20.0));
        Stream(data, counter, Sine(48000, float(dHz), 0.5f), 100, [](long) {});
        CHECK(counter.Frequency() == doctest::Approx(dHz).epsilon(1e-3));
        // The ninth harmonic is stronger than the tone itself and adds zero crossings of its own.
        // The counter has to be told roughly where to look before it hears this sound, and the
        // tolerance is ten times wider than for the plain sine.
        std::vector<float> vDisturbed = Sine(48000, 9.0f * float(dHz), 0.5f);
        Vec::Add(vDisturbed.data(), Sine(48000, float(dHz), 0.3f).data(), vDisturbed.data(), vDisturbed.size());
        counter.SetFrequencyEstimate(float(dHz), 5.0f);
        Stream(data, counter, vDisturbed, 100, [](long) {});
        CHECK(counter.Frequency() == doctest::Approx(dHz).epsilon(1e-2));
    }
}

TEST_CASE("Without frames: a glide of half a second takes a 16th of it, as songs know it")
{
    CProcData data(480, kFs, 16L);
    CPitchTracker tracker(data);
    tracker.SetGlide(500.0f);
    tracker.Reset();
    std::vector<float> vOut(480), vPitch, vSound = Sine(48000, 220.0f, 0.5f);
    for (float f : Sine(48000, 440.0f, 0.5f))
        vSound.push_back(f);
    tracker.SetOutput(0, vOut.data());
    // Reads a full 480 samples from u without checking the end, so the length must be a multiple
    // of 480. Here 96000 samples make 200 blocks.
    for (size_t u = 0; u < vSound.size(); u += 480) {
        data.BeginBlock(480, long(u));
        tracker.SetInput(0, &vSound[u]);
        tracker.Process();
        vPitch.insert(vPitch.end(), vOut.begin(), vOut.end());
    }
    // The octave leap comes at sample 48000. A 16th of 500 ms is about 31 ms, or 1500 samples:
    // after 480 the pitch is still on its way, after 2400 it has nearly arrived. A glide over the
    // full 24000 samples would miss the second limit.
    CHECK(vPitch[48000 + 480] * kFs < 350.0f);
    CHECK(vPitch[48000 + 2400] * kFs > 425.0f);
}

TEST_CASE("Consonants bring noise, vowels don't")
{
    CProcData data(512, kFs, 32L);
    for (const bool bConsonant : { false, true }) {
        CUnvDetector detector(data);
        detector.SetMode(CUnvDetector::kNoise);
        detector.SetLevel(50.0f);
        detector.SetSensivity(20.0f);
        std::vector<float> vLeft, vRight, vAll;
        std::vector<float> vSound = Sung(0.3, kFs, [](double) { return 150.0; });
        if (bConsonant) {
            const auto vNoise = Noise(vSound.size(), 0.3f);
            // The difference of neighbouring samples weakens the low frequencies of the noise and
            // leaves the hiss of a consonant. It starts at 1 because it needs a sample before.
            for (size_t i = 1; i < vSound.size(); ++i)
                vSound[i] = vNoise[i] - vNoise[i - 1];
        }
        const auto vCarrier = Sine(vSound.size(), 300.0f, 0.5f);
        for (size_t u = 0; u + 512 <= vSound.size(); u += 512) {
            // The output buffers already hold the carrier when the detector runs, so what differs
            // from it afterwards is the detector's doing.
            vLeft.assign(vCarrier.begin() + long(u), vCarrier.begin() + long(u) + 512);
            vRight = vLeft;
            data.BeginBlock(512, long(u));
            detector.SetInput(0, vSound.data() + u);
            detector.SetOutput(0, vLeft.data());
            detector.SetOutput(1, vRight.data());
            detector.Process();
            vAll.insert(vAll.end(), vLeft.begin(), vLeft.end());
        }
        const float fChanged = Largest(8000, vAll.size(), [&](size_t i) { return vAll[i] - vCarrier[i]; });
        // One check for both rounds: the consonant must change the carrier by more than 0.1, the
        // vowel must not.
        CHECK((fChanged > 0.1f) == bConsonant);
    }
}

TEST_CASE("Autocorrelation: low tones without overtones are in tune, too")
{
    for (float fHz : { 82.41f, 110.0f, 220.0f }) {
        CAPTURE(fHz);
        CProcData data(512, kFs, 32L);
        CAKF_Analyzer tracker(data, 1);
        tracker.Reset();
        float fWorst = 0.0f;
        Stream(data, tracker, Sine(48000, fHz, 0.5f, kFs), 256, [&](long lDone) {
            if (lDone > 24000)
                KeepLargest(fWorst, Cents(double(tracker.GetLastFrequency()), double(fHz)));
        });
        CHECK(fWorst < 2.0f);
    }
}
