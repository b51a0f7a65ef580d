#include <doctest/doctest.h>
#include "../additive/AdditivePreset.h"
#include "../spectral/Recording.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/audio/sources/formant/FormantVoice.h"

using namespace QuasarAudioLib2;

namespace {
constexpr float kFormantHz = 8 * kMiddleC;

// Line spectral pairs of a sound with one formant: two of them lie close together there
void AddFrames(Envelope& formants, float fHz, int iFrames)
{
    constexpr int kPairs = 58;
    formants.setNumValuesPerPoint(kPairs);
    const float fFormant = fHz / 44100.0f;
    for (int f = 0; f < iFrames; ++f) {
        const int n = formants.insertEvenIfExists(float(f + 2) * 512.0f / 44100.0f);
        for (int k = 0; k < kPairs; ++k)
            formants.setValue(n, 0.5f * float(k + 1) / float(kPairs + 1), k);
        int iBefore = 0;
        while (formants.getValue(n, iBefore + 1) < fFormant)
            ++iBefore;
        formants.setValue(n, fFormant - 0.0005f, iBefore);
        formants.setValue(n, fFormant + 0.0005f, iBefore + 1);
    }
}

struct FormantPreset : AdditivePreset
{
    FormantPreset()
    {
        AddFrames(m_Formants, kFormantHz, 100);
        computeInverseFilterCompressed(m_Formants, m_vInverse);
        for (int i = 0; i < 4; ++i)
            for (int k = 0; k < kFormantPoints; ++k)
                m_aaVowels[i][k] = k / 100 == i ? 1.0f : 0.1f; // each has another band of 2150 Hz
        m_Pitch.insertEvenIfExists(0.0f);
        auto pData = std::make_shared<ZoneAdditiveData>(); // 40 partials that are louder at the formant
        pData->numPartials = 40;
        for (int i = 0; i < 40; ++i) {
            Envelope& partial = pData->partialEnvelopes[size_t(i)];
            partial.setNumValuesPerPoint(3);
            partial.insertEvenIfExists(0.0f);
            partial.setValue(0, 0.02f * FormantGain(kMiddleC * float(i + 1)), 0);
            partial.setValue(0, 0.5f, 2);
        }
        Play(0, pData);
        Set(kAAdNOsc, 1.0f);
    }
    float FormantGain(float fHz) const
    {
        size_t u = 0;
        while (float(InverseFilterPoint(int(u))) < fHz / 44100.0f * 2048.0f)
            ++u;
        return 1.0f / m_vInverse[u];
    }

    int getZoneAdditiveAnalysisPitch(int, int) const override { return 60; }
    Envelope* getZoneOriginalPitchOffset(int, int) const override { return const_cast<Envelope*>(&m_Pitch); }
    bool isFormantAnalysisOn(int iSource) override { return getBoolParamValue(kAFmtAOn + iSource); }
    bool isFormantSynthesisOn(int iSource) override { return getBoolParamValue(kAFmtSOn + iSource); }
    float* getFormantCurve(int, int iCurve) override { return m_aaVowels[iCurve]; }
    Envelope* getZoneFormants(int, int, float** ppData) override
    {
        *ppData = m_vInverse.data();
        return &m_Formants;
    }

    Envelope m_Formants, m_Pitch;
    std::vector<float> m_vInverse;
    float m_aaVowels[4][kFormantPoints];
};
typedef EngineRig<FormantPreset> Rig;

// The loudest harmonic of a note, in hertz; the lowest are loud in any sound
float Peak(Rig& rig, int iNote)
{
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.NoteOn(iNote);
    rig.RunSeconds(0.1f);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    rig.RunSeconds(0.4f);
    float fBest = 0.0f, fBestHz = 0.0f;
    const float fHz = 440.0f * std::exp2(float(iNote - 69) / 12.0f);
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
    Rig rig;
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
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        rig.m_Preset.Set(kAFmtAOn, c.m_bOn);
        rig.m_Preset.Set(kAFmtASh, c.m_fShift);
        rig.m_Preset.Set(kAFmtAKT, c.m_fKeyTrack);
        CHECK(Peak(rig, c.m_iNote) == doctest::Approx(double(c.m_fTimes * kFormantHz)).epsilon(0.01));
    }
}
