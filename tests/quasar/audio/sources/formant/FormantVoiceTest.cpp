/*
 * Checks where formants end up, how loud they are and whether they move without steps. The first
 * cases play notes through the engine with a made-up recording of middle C whose partials, or
 * spectra, follow one known resonance, and look for the loudest harmonic or compare levels. The
 * last three drive a FormantVoice themselves: recording first, then process, then the filter at a
 * time. Formants are placed on harmonics of the notes played, because a note can only be measured
 * there.
 */
#include <doctest/doctest.h>
#include "../additive/AdditivePreset.h"
#include "../spectral/Recording.h"
#include "dsp/spectral/FloatMatrix.h"
#include "dsp/spectral/LSPFormants.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/audio/sources/formant/FormantVoice.h"

using namespace QuasarAudioLib2;

namespace {
// The eighth harmonic of middle C, about 2093 Hz, and the fourth of the note an octave higher.
constexpr float kFormantHz = 8 * kMiddleC;

// Line spectral pairs of a sound with one formant
void AddFrames(Envelope& formants, float fHz, int iFrames)
{
    constexpr int kPairs = 58;
    CFloatMatrix resonance(kPairs + 1, 1);
    resonance(0) = 1.0;
    // A pair of poles with radius 0.97 at the angle of fHz: 1 - 2 r cos(w) z^-1 + r^2 z^-2. Only
    // these coefficients are set, so there is a single resonance although the order is 58.
    resonance(1) = -2.0 * 0.97 * std::cos(2.0 * M_PI * double(fHz) / 44100.0);
    resonance(2) = 0.97 * 0.97;
    const CFloatMatrix pairs = CLSPFormants::LPCToLSP(resonance);
    formants.setNumValuesPerPoint(kPairs);
    for (int f = 0; f < iFrames; ++f) {
        // Frames are 512 samples at 44100 Hz apart, 11.6 ms, and the first is at two frames, 23.2
        // ms.
        const int n = formants.insertEvenIfExists(float(f + 2) * 512.0f / 44100.0f);
        for (int k = 0; k < kPairs; ++k)
            formants.setValue(n, float(pairs(size_t(k))), k);
    }
}

// Recordings of middle C with 40 partials that are louder at a formant: that of source B is a third higher
struct FormantPreset : AdditivePreset
{
    FormantPreset()
    {
        for (int s = 0; s < 2; ++s) {
            // The inverse filter has to be there before LevelOf, which reads it to give the
            // partials their levels. The formant of B is at the tenth harmonic.
            AddFrames(m_aFormants[s], kFormantHz * (1.0f + 0.25f * float(s)), 200);
            computeInverseFilterCompressed(m_aFormants[s], m_avInverse[s]);
            auto pData = std::make_shared<ZoneAdditiveData>();
            pData->numPartials = 40;
            for (int i = 0; i < 40; ++i) {
                Envelope& partial = pData->partialEnvelopes[size_t(i)];
                partial.setNumValuesPerPoint(3);
                partial.insertEvenIfExists(0.0f);
                partial.setValue(0, LevelOf(s, i + 1), 0);
                partial.setValue(0, 0.5f, 2);
            }
            Play(s, pData);
        }
        // Play has switched on both sources; tests that want B switch it on again.
        Set(kBOn, 0);
        for (int i = 0; i < 4; ++i)
            for (int k = 0; k < kFormantPoints; ++k)
                m_aaVowels[i][k] = k / 100 == i ? 1.0f : 0.1f; // each has another band of 2150 Hz
        m_Pitch.insertEvenIfExists(0.0f);
        Set(kAAdNOsc, 1.0f);
    }
    // Level of harmonic n on the resonance: the reciprocal of the inverse filter at the first
    // point that isn't below it. Harmonic 1 is at 261.6 / 44100 * 2048 = 12.15 steps of the
    // spectrum. Only the first frame is read, which will do as the constructor makes all frames of
    // a source alike.
    float LevelOf(int iSource, int n) const
    {
        size_t u = 0;
        while (float(InverseFilterPoint(int(u))) < kMiddleC * float(n) / 44100.0f * 2048.0f)
            ++u;
        return 0.001f / m_avInverse[iSource][u];
    }
    void PlaySpectra(int iStep = 1) // instead of partials; of every second one, the sound is an octave higher
    {
        std::vector<float> v(2 * 44100);
        // The phase n * n differs between harmonics and keeps their peaks from piling up.
        for (int n = iStep; n <= 40; n += iStep)
            for (size_t i = 0; i < v.size(); ++i)
                v[i] += 2.0f * LevelOf(0, n) *
                        float(std::sin(2.0 * M_PI * double(kMiddleC) * n * double(i) / 44100.0 + n * n));
        m_pSpectra = Analyse(v);
        Set(kAAdOn, 0);
        Set(kASpOn, 1);
        Set(kQuality, 4);
    }

    int getZoneAdditiveAnalysisPitch(int, int) const override { return 60; }
    Envelope* getZoneOriginalPitchOffset(int, int) const override { return const_cast<Envelope*>(&m_Pitch); }
    bool isFormantAnalysisOn(int iSource) override { return getBoolParamValue(kAFmtAOn + iSource); }
    bool isFormantSynthesisOn(int iSource) override { return getBoolParamValue(kAFmtSOn + iSource); }
    float* getFormantCurve(int, int iCurve) override { return m_aaVowels[iCurve]; }
    Envelope* getZoneFormants(int iSource, int, float** ppData) override
    {
        *ppData = m_avInverse[iSource].data();
        return &m_aFormants[iSource];
    }
    bool isSpectralOn(int iSource) override { return getBoolParamValue(kASpOn + iSource); }
    std::shared_ptr<ZoneSpectralData> getZoneSpectralData(int, int) override { return m_pSpectra; }

    Envelope m_aFormants[2], m_Pitch;
    std::vector<float> m_avInverse[2];
    float m_aaVowels[4][kFormantPoints];
    std::shared_ptr<ZoneSpectralData> m_pSpectra;
};
typedef EngineRig<FormantPreset> Rig;

void Play(Rig& rig, int iNote)
{
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.NoteOn(iNote);
    rig.RunSeconds(0.1f);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    rig.RunSeconds(0.4f);
}

// The loudest harmonic of a note, in hertz; the lowest are loud in any sound
float Peak(Rig& rig, int iNote)
{
    Play(rig, iNote);
    float fBest = 0.0f, fBestHz = 0.0f;
    const float fHz = 440.0f * std::exp2(float(iNote - 69) / 12.0f);
    // Starts at the first harmonic above 1000 Hz, for middle C the fourth at 1046.5, which is just
    // where a formant an octave down belongs. It stops at 14 kHz, where high partials begin to
    // fade.
    for (int n = int(1000.0f / fHz) + 1; float(n) * fHz < 14000.0f; ++n)
        if (const float f = LevelAt(rig.m_vLeft, 48000.0f, fHz * float(n)); f > fBest) {
            fBest = f;
            fBestHz = fHz * float(n);
        }
    return fBestHz;
}
}

TEST_CASE("Formants: they move along with the pitch, stay, or go where they are sent")
{
    // A shift of 0.5 is none, and the whole range is 72 semitones, so 12 / 72 is an octave.
    // m_fTimes counts in kFormantHz: an octave higher, partials take the formant along to twice
    // the frequency unless it is held.
    const struct
    {
        char m_aWhat[40];
        bool m_bOn;
        float m_fShift, m_fKeyTrack;
        int m_iNote;
        float m_fTimes; // where the formant is
    } aCases[] = {
        { "as recorded", false, 0.5f, 0, 60, 1 },
        { "without formants, they move along", false, 0.5f, 0, 72, 2 },
        { "they stay", true, 0.5f, 0, 72, 1 },
        { "also at their own pitch", true, 0.5f, 0, 60, 1 },
        { "with key tracking they move again", true, 0.5f, 1, 72, 2 },
        { "an octave up", true, 0.5f + 12 / 72.0f, 0, 60, 2 },
        { "an octave down", true, 0.5f - 12 / 72.0f, 0, 60, 0.5f },
    };
    for (const bool bSpectral : { false, true }) {
        Rig rig;
        if (bSpectral)
            rig.m_Preset.PlaySpectra();
        for (const auto& c : aCases) {
            CAPTURE(bSpectral);
            CAPTURE(c.m_aWhat);
            rig.m_Preset.Set(kAFmtAOn, c.m_bOn);
            rig.m_Preset.Set(kAFmtASh, c.m_fShift);
            rig.m_Preset.Set(kAFmtAKT, c.m_fKeyTrack);
            // One percent is about 21 Hz, far less than the distance between harmonics, so it has
            // to be the right one.
            CHECK(Peak(rig, c.m_iNote) == doctest::Approx(double(c.m_fTimes * kFormantHz)).epsilon(0.01));
        }
    }
}

TEST_CASE("Formants: with neither shift nor size, a sound stays as it was")
{
    Rig rig;
    Play(rig, 60);
    const std::vector<float> vPlain = rig.m_vLeft;
    rig.m_Preset.Set(kAFmtAOn, 1);
    Play(rig, 60);
    for (int n = 1; n <= 20; ++n)
        CHECK(LevelAt(rig.m_vLeft, 48000.0f, kMiddleC * float(n)) / LevelAt(vPlain, 48000.0f, kMiddleC * float(n)) ==
              doctest::Approx(1).epsilon(0.1));
}

TEST_CASE("Formants: where they move along with the pitch, recordings sound as without; harmonics get them")
{
    for (const bool bHarmonics : { false, true }) {
        CAPTURE(bHarmonics);
        std::vector<float> av[2];
        for (const int bOn : { 0, 1 }) {
            // A fresh rig for each run, so that both start alike; the recordings have to agree
            // sample by sample.
            Rig rig;
            rig.m_Preset.Set(kAAdMode, !bHarmonics);
            rig.m_Preset.Set(kAAdNOsc, 0.25f);
            rig.m_Preset.Set(kAVAPhas, 0.0f);
            rig.m_Preset.Set(kAFmtAOn, bOn);
            rig.m_Preset.Set(kAFmtAKT, 1.0f);
            Play(rig, 67);
            av[bOn] = rig.m_vLeft;
        }
        // What the formants do to harmonic n of note 67. Moved by seven semitones, the formant is
        // at 2093 * 1.498 = 3136 Hz, again the eighth harmonic.
        const auto Share = [&](int n) {
            return LevelAt(av[1], 48000.0f, 392.0f * n) / LevelAt(av[0], 48000.0f, 392.0f * n);
        };
        if (bHarmonics)
            CHECK(Share(8) > 4.0f * Share(12)); // the formant, and what lies above it
        else
            CHECK(av[0] == av[1]);
    }
}

TEST_CASE("Formants: a note that is corrected keeps its vowel")
{
    struct CorrectedPreset : FormantPreset
    {
        CorrectedPreset()
        {
            // Partial i + 1 of a voice an octave up is at the place of harmonic 2 (i + 1) of
            // middle C and gets its level, so the fourth is on the formant. Twenty are changed,
            // which goes up to harmonic 40.
            for (int i = 0; i < 20; ++i)
                m_apData[0]->partialEnvelopes[size_t(i)].setValue(0, LevelOf(0, 2 * (i + 1)), 0);
            m_Pitch.clear();
            m_Pitch.insert(0.0f, 12.0f); // it was sung an octave too high
        }
        bool isDezodArirectionOn(int) override { return true; }
        Envelope* getZonePitchOffset(int, int) const override { return const_cast<Envelope*>(&m_Pitch); }
    };
    for (const bool bSpectral : { false, true }) {
        CAPTURE(bSpectral);
        EngineRig<CorrectedPreset> rig;
        if (bSpectral)
            rig.m_Preset.PlaySpectra(2);
        for (QuasarParamID id : { kAPCorAm, kAPCorSp, kAAdPVar, kAFmtAKT })
            rig.m_Preset.Set(id, 1.0f);
        rig.m_Preset.Set(kAFmtAOn, 1);
        rig.NoteOn(60);
        rig.RunSeconds(0.5f);
        const auto Level = [&](int n) { return LevelAt(rig.m_vLeft, 48000.0f, kMiddleC * float(n)); };
        // Once corrected, the fourth partial is at 1046 Hz. If the formant went with it, the
        // fourth harmonic would be the loud one; staying at 2093 Hz, it lifts the eighth.
        CHECK(Level(8) > 1.5f * Level(4));
    }
}

TEST_CASE("Formants: four vowels, and what lies between")
{
    Rig rig;
    const auto Levels = [&](int n) { return LevelAt(rig.m_vLeft, 48000.0f, kMiddleC * float(n)); };
    Play(rig, 60);
    const float fLow = Levels(5), fHigh = Levels(12); // 1308 and 3139 Hz
    rig.m_Preset.Set(kAFmtSOn, 1);
    const struct
    {
        float m_fVowel, m_fLow, m_fHigh;
    } aCases[] = { { 0.0f, 1.0f, 0.1f }, { 1 / 6.0f, 0.55f, 0.55f }, { 1 / 3.0f, 0.1f, 1.0f }, { 1.0f, 0.1f, 0.1f } };
    // 0, 1/3 and 1 pick the first, second and last vowel. The fifth harmonic is in the band of the
    // first and the twelfth in that of the second; halfway, at 1/6, both get (1 + 0.1) / 2 = 0.55.
    // The last vowel has its band elsewhere, so 0.1 twice.
    for (const auto& c : aCases) {
        CAPTURE(c.m_fVowel);
        rig.m_Preset.Set(kAFmtSSe, c.m_fVowel);
        Play(rig, 60);
        CHECK(Levels(5) / fLow == doctest::Approx(double(c.m_fLow)).epsilon(0.02));
        CHECK(Levels(12) / fHigh == doctest::Approx(double(c.m_fHigh)).epsilon(0.02));
    }
}

TEST_CASE("Formants: they morph as such: one formant moves from the first place to the second")
{
    Rig rig;
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kBOn, 1);
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorLinMd, 0);
    for (int s = 0; s < 2; ++s) {
        rig.m_Preset.Set(kAFmtAOn + s, 1);
        rig.m_Preset.Set(kAFmtAKT + s, 0.0f);
    }
    for (const float fPlace : { 0.0f, 0.5f, 1.0f }) {
        rig.m_Preset.Set(kMorAllX, fPlace);
        // Note 48 has harmonics 130.8 Hz apart, so the places 1, 1.125 and 1.25 fall on its 16th,
        // 18th and 20th. Mixing two fixed formants would instead leave peaks at the 16th and 20th.
        const float fHz = Peak(rig, 48);
        CAPTURE(fPlace);
        CAPTURE(fHz);
        CHECK(fHz == doctest::Approx(double(kFormantHz * (1.0f + 0.25f * fPlace))).epsilon(0.01));
    }
}

TEST_CASE("Formants: they stay when a sound is morphed into one that has neither partials nor spectra")
{
    Rig rig;
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorLinMd, 0);
    rig.m_Preset.Set(kMorAllX, 0.5f);
    rig.m_Preset.Set(kBOn, 1);
    // B takes part in the morph with a silent oscillator, so the partials of A are all there is to
    // hear.
    rig.m_Preset.Set(kBAdOn, 0);
    rig.m_Preset.Set(kBVAOn, 1);
    rig.m_Preset.Set(kBVAVol, 0.0f);
    float aLevels[2];
    for (const int bOn : { 0, 1 }) {
        rig.m_Preset.Set(kAFmtAOn, bOn);
        Play(rig, 60);
        aLevels[bOn] = LevelAt(rig.m_vLeft, 48000.0f, kFormantHz);
    }
    CHECK(aLevels[0] > 0.001f);
    CHECK(aLevels[1] / aLevels[0] == doctest::Approx(1).epsilon(0.02));
}

TEST_CASE("Formants: with automatic gain, a recording that is morphed into harmonics doesn't get louder than both")
{
    Rig rig;
    rig.m_Preset.PlaySpectra();
    // B plays plain harmonics and has no formant points of its own, while A plays spectra and has
    // them.
    rig.m_Preset.m_aFormants[1].clear();
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorLinMd, 0);
    rig.m_Preset.Set(kBOn, 1);
    rig.m_Preset.Set(kBAdMode, 0);
    rig.m_Preset.Set(kAFmtAOn, 1);
    rig.m_Preset.Set(kBAdNOsc, 0.1f);
    rig.m_Preset.Set(kMorAutoGain, 1);
    float aPeaks[3];
    for (int i = 0; i < 3; ++i) {
        rig.m_Preset.Set(kMorAllX, 0.5f * float(i));
        Play(rig, 60);
        aPeaks[i] = rig.Peak();
    }
    // The middle is compared with the louder end; the lower limit rules out a pass by silence.
    CHECK(aPeaks[1] < 1.5f * std::max(aPeaks[0], aPeaks[2]));
    CHECK(aPeaks[1] > 0.01f);
}

TEST_CASE("Formants: automatic gain leaves the vowels of morphed harmonics as loud as they are")
{
    Rig rig;
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorLinMd, 0);
    rig.m_Preset.Set(kMorAllX, 0.5f);
    // With vowels ten times quieter, a gain that made up for the loss would show as a difference
    // between the two peaks.
    for (auto& aVowel : rig.m_Preset.m_aaVowels)
        for (float& f : aVowel)
            f *= 0.1f;
    for (int s = 0; s < 2; ++s) {
        rig.m_Preset.Set(kAOn + s, 1);
        rig.m_Preset.Set(kAAdMode + s, 0);
        rig.m_Preset.Set(kAFmtSOn + s, 1);
    }
    float aPeaks[2];
    for (const int bOn : { 0, 1 }) {
        rig.m_Preset.Set(kMorAutoGain, bOn);
        Play(rig, 60);
        aPeaks[bOn] = rig.Peak();
    }
    CHECK(aPeaks[1] == doctest::Approx(double(aPeaks[0])).epsilon(0.1));
}

TEST_CASE("Formants: they move from frame to frame without steps, at any rate")
{
    Envelope formants;
    AddFrames(formants, 1000.0f, 1);
    Envelope others;
    AddFrames(others, 1100.0f, 1);
    // Odd frames copy the only frame of others, even ones the first frame of formants itself, so
    // the formant goes from 1000 to 1100 Hz and back.
    for (int f = 1; f < 100; ++f) { // to and fro
        const int n = formants.insertEvenIfExists(float(f + 2) * 512.0f / 44100.0f);
        for (int k = 0; k < formants.getNumValuesPerPoint(); ++k)
            formants.setValue(n, (f % 2 ? others : formants).getValue(0, k), k);
    }
    std::vector<float> vInverse;
    computeInverseFilterCompressed(formants, vInverse);
    const float* const apVowels[4] = {};
    const auto pWork = std::make_unique<FormantWork>();
    for (const float fRate : { 44100.0f, 48000.0f, 96000.0f }) {
        CAPTURE(fRate);
        const auto pVoice = std::make_unique<FormantVoice>(*pWork);
        pVoice->reset(0);
        FormantSettings settings;
        settings.m_bAnalysis = true;
        const float fBlock = 64.0f / fRate;
        const int iPoint = 46; // 990 Hz
        float fLast = 0.0f, fLeast = 1e9f, fMost = 0.0f, fStep = 0.0f;
        for (int i = 0; float(i) * fBlock < 0.5f; ++i) {
            pVoice->setRecording(0, &formants, vInverse.data(), apVowels);
            pVoice->process(0, settings, fBlock);
            const float aTimes[kQuasarSources] = { float(i) * fBlock };
            bool aWhitened[kQuasarSources];
            const float f = pVoice->getFiltersAtTime(0, aTimes, aWhitened)[iPoint];
            fStep = std::max(fStep, i ? std::abs(f - fLast) : 0.0f);
            fLeast = std::min(fLeast, f);
            fMost = std::max(fMost, f);
            fLast = f;
        }
        // A filter that stood still would pass the next check, so it has to be seen moving.
        CHECK(fMost > 1.1f * fLeast);
        // From one frame to the next it may cross its whole range, but evenly: a block of 64
        // samples at 48000 Hz is 0.115 of a frame, so it may take 0.115 of the range, plus a
        // tenth.
        CHECK(fStep < 1.1f * (fMost - fLeast) * fBlock * 44100.0f / 512.0f);
    }
}

TEST_CASE("Formants: morphed recordings get those of each frame, from the first one on")
{
    constexpr int kFrames = 6;
    Envelope formants;
    for (int f = 0; f < kFrames; ++f) { // each a good deal higher
        // An envelope of its own for each frame, because every call of AddFrames starts at the
        // same time.
        Envelope one;
        AddFrames(one, 600.0f + 300.0f * float(f), 1);
        formants.setNumValuesPerPoint(one.getNumValuesPerPoint());
        const int n = formants.insertEvenIfExists(float(f + 2) * 512.0f / 44100.0f);
        for (int k = 0; k < one.getNumValuesPerPoint(); ++k)
            formants.setValue(n, one.getValue(0, k), k);
    }
    std::vector<float> vInverse;
    computeInverseFilterCompressed(formants, vInverse);
    const float* const apVowels[4] = {};
    const auto pWork = std::make_unique<FormantWork>();
    FormantSettings settings;
    settings.m_bAnalysis = true;
    for (int iFrame = 0; iFrame < kFrames - 1; ++iFrame) {
        CAPTURE(iFrame);
        std::vector<float> avCurves[2];
        for (const bool bMorph : { false, true }) {
            const auto pVoice = std::make_unique<FormantVoice>(*pWork);
            for (int s = 0; s < 2; ++s) {
                pVoice->reset(s);
                pVoice->setRecording(s, &formants, vInverse.data(), apVowels);
            }
            const bool aIn[kQuasarSources] = { true, true };
            // Both sources have the same recording, so a blend should equal either of them; a
            // difference would point to another frame being taken.
            const float aWeights[kQuasarSources] = { 0.6f, 0.4f };
            if (bMorph)
                pVoice->processMorph(aIn, aWeights, settings, 64.0f / 48000.0f);
            else
                pVoice->process(0, settings, 64.0f / 48000.0f);
            // Just past a whole number of frames: for the first, 1.01 frames or 11.7 ms, which is
            // before the first point of the envelope.
            const float fTime = (float(iFrame) + 1.01f) * 512.0f / 44100.0f;
            const float aTimes[kQuasarSources] = { fTime, fTime };
            bool aWhitened[kQuasarSources];
            const float* const p = pVoice->getFiltersAtTime(0, aTimes, aWhitened);
            // Copied, since the voice that returned the curve ends with this pass.
            avCurves[bMorph].assign(p, p + kFormantPoints);
        }
        for (int i = 20; i < 200; i += 20)
            CHECK(avCurves[1][size_t(i)] == doctest::Approx(double(avCurves[0][size_t(i)])).epsilon(0.02));
    }
}

TEST_CASE("Formants: settings that move are followed without steps, also where spectra follow them, too")
{
    Envelope formants;
    AddFrames(formants, 1000.0f, 100);
    std::vector<float> vInverse;
    computeInverseFilterCompressed(formants, vInverse);
    const float* const apVowels[4] = {};
    const auto pWork = std::make_unique<FormantWork>();
    for (const float fRate : { 44100.0f, 48000.0f })
        for (const bool bSpectra : { false, true }) {
            CAPTURE(fRate);
            CAPTURE(bSpectra);
            const auto pVoice = std::make_unique<FormantVoice>(*pWork);
            pVoice->reset(0);
            FormantSettings settings;
            settings.m_bAnalysis = true;
            float fFirst = 0.0f, fLast = 0.0f, fStep = 0.0f, fFrame = -64.0f / fRate;
            constexpr int kBlocks = 200;
            for (int i = 0; i < kBlocks; ++i) {
                // Down by 0.1 of 72 semitones in all, about seven, while the time in the recording
                // stays put, so that the shift alone changes the filter.
                settings.m_fShift = 0.5f - 0.1f * float(i) / float(kBlocks);
                pVoice->setRecording(0, &formants, vInverse.data(), apVowels);
                pVoice->process(0, settings, 64.0f / fRate);
                const float aTimes[kQuasarSources] = { 0.5f }; // it stands still
                fFrame += 64.0f / fRate;
                // Asks for the filters of spectra once per frame of 512 samples at 44100 Hz,
                // whatever the output rate. At 44100 Hz eight blocks are exactly one frame, and
                // 511.9 keeps rounding from delaying it by a block. The rest is carried over,
                // because at 48000 Hz a frame is 8.7 blocks.
                if (bSpectra && fFrame > 511.9f / 44100.0f) {
                    fFrame -= 512.0f / 44100.0f;
                    // Frame 43 is the one at the time used above: 0.5 * 44100 / 512 = 43.07.
                    pVoice->getInverseFilterAtFrame(0, 43);
                    pVoice->getSynthFilterAtFrame(0, 43);
                }
                bool aWhitened[kQuasarSources];
                const float f = pVoice->getFiltersAtTime(0, aTimes, aWhitened)[80]; // 1720 Hz, above the formant
                // Steps count only after block 20; until then fFirst is overwritten, so it ends up
                // as the value of that block.
                if (i > 20)
                    fStep = std::max(fStep, std::abs(f - fLast));
                else
                    fFirst = f;
                fLast = f;
            }
            CHECK(fLast < 0.8f * fFirst);
            // Four times the average step allows for a bend in the curve. A filter that only moved
            // once per frame would take steps of about eight times the average.
            CHECK(fStep < 4.0f * (fFirst - fLast) / float(kBlocks));
        }
}
