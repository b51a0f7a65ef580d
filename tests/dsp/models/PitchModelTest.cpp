/*
 * Feeds the pitch network made signals, from tones and noise to constants and values that are no
 * numbers, and reads a pitch and a confidence from its 360 activations. Two of the tests hand over
 * single frames of 1024 samples, the third a long signal that gives many rows. PitchOf turns a row
 * into Hz for all of them.
 */
#include "Sound.h"
#include "dsp/models/PitchModel.h"
#include <doctest/doctest.h>

// The pitch in Hz as trackers read it: the mean of the values around the largest, by their weight
static float PitchOf(float const* pActivations, float& fConfidence)
{
    const long lTop = std::max_element(pActivations, pActivations + 360) - pActivations;
    fConfidence = pActivations[lTop];
    float fSum = 0.0f, fCents = 0.0f;
    // One value stands for 20 cents and the first for 32.7 Hz, so a peak around value 60 is 1200
    // cents up, 65.4 Hz. The window of nine is cut at both ends of the row.
    for (long i = std::max(lTop - 4, 0L); i < std::min(lTop + 5, 360L); ++i) {
        fSum += pActivations[i];
        fCents += 20.0f * float(i) * pActivations[i];
    }
    return fSum > 0.0f ? 32.7f * std::exp2(fCents / fSum / 1200.0f) : 0.0f;
}

TEST_CASE("Pitch model: tones of all pitches, plain, rich and noisy")
{
    const struct
    {
        char m_aWhat[40];
        int m_iPartials;
        float m_fNoise, m_fMeanCents;
    } aCases[] = {
        { "sine", 1, 0.0f, 1.0f },
        { "rich tone", 8, 0.0f, 1.0f },
        { "rich tone in noise", 8, 0.15f, 4.0f },
    };
    CPitchActivations model;
    float aActivations[360], fConfidence = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        float fSum = 0.0f;
        int iCount = 0;
        // The factor is about 119 cents, not a whole number of 20-cent values, so the tones fall
        // at changing places between them.
        for (float fHz = 41.0f; fHz < 1900.0f; fHz *= 1.071f, ++iCount) {
            CAPTURE(fHz);
            std::vector<float> v = Noise(1024, c.m_fNoise, uint32_t(iCount + 1));
            for (int k = 1; k <= c.m_iPartials && fHz * float(k) < 7000.0f; ++k)
                v = Sum(v, Sine(1024, fHz * float(k), 0.5f / float(k), 16000.0f));
            model.Compute(v.data(), aActivations);
            const float fCents = 1200.0f * std::log2(PitchOf(aActivations, fConfidence) / fHz);
            CHECK(fConfidence > 0.5f);
            CHECK(std::abs(fCents) < 20.0f);
            fSum += std::abs(fCents);
        }
        CHECK(fSum / float(iCount) < c.m_fMeanCents);
    }
}

TEST_CASE("Pitch model: noise, silence and what is no number have no pitch")
{
    CPitchActivations model;
    float aActivations[360], fConfidence = 0.0f;
    int iVoiced = 0;
    for (uint32_t i = 1; i <= 300; ++i) {
        model.Compute(Noise(1024, 0.5f, i).data(), aActivations);
        PitchOf(aActivations, fConfidence);
        iVoiced += fConfidence >= 0.2f;
    }
    CHECK(iVoiced < 3);
    for (float f : { 0.0f, 0.7f, NAN, INFINITY }) {
        std::vector<float> v(1024, f);
        model.Compute(v.data(), aActivations);
        PitchOf(aActivations, fConfidence);
        CHECK(fConfidence == 0.0f);
    }
}

TEST_CASE("Pitch model: a file's rows lie 160 samples apart")
{
    PT model{ MLModelConfig() };
    // 16224 samples are 95 steps of 160 and one frame of 1024, which makes 96 rows. Row 43 covers
    // samples 6880 to 7903, before the sine starts at 8000; row 95 covers 15200 to 16223, all
    // sine.
    const auto pIn = MLArray::Create({ 1, 1, 16224, 1 }), pOut = MLArray::Create({ 96, 360 });
    for (long i = 8000; i < 16224; ++i)
        pIn->Data()[i] = float(std::sin(0.1 * double(i)));
    CHECK_FALSE(model.Predict(*pIn, { { { "Other", pOut.get() } } }));
    REQUIRE(model.Predict(*pIn, { { { "Identity", pOut.get() } } }));
    float fConfidence = 0.0f;
    PitchOf(pOut->Data() + 360 * 43, fConfidence); // ends at sample 7904
    CHECK(fConfidence == 0.0f);
    const float fHz = PitchOf(pOut->Data() + 360 * 95, fConfidence);
    CHECK(fConfidence > 0.9f);
    // 0.1 radians per sample at 16000 Hz is about 254.6 Hz.
    CHECK(std::abs(fHz - 1600.0f / 2.0f / 3.14159f) < 0.3f);
}
