/*
 * Tests the formant filter on its impulse response, on noise at several sample rates, and on a
 * sine while settings change. Play() does not reset the effect, so successive calls form one
 * continuous sound.
 */
#include "Sound.h"
#include "effects/filters/FormantFilterFX.h"
#include <doctest/doctest.h>

// The length has to be a multiple of 100 frames.
static std::vector<float> Play(CFormantFilterFX& fx, std::vector<float> v)
{
    for (size_t i = 0; i < v.size(); i += 100) {
        float* p = &v[i];
        TProcessInfo info(long(i), 100, &p, &p, nullptr);
        fx.Process(&info);
    }
    return v;
}

TEST_CASE("Formant filter: as many formants as wished, where the vowel has them")
{
    const float aHz[] = { 320, 2500, 4680, 6860 }; // "i"
    for (int iCount = 1; iCount <= 4; ++iCount) {
        CFormantFilterFX fx(48000.0f, 1, 512);
        fx.SetMode(8);
        fx.SetReso(20.0f);
        fx.SetNumFilt(iCount);
        fx.SetMix(100.0f);
        fx.Reset();
        std::vector<float> v(48000);
        v[0] = 1.0f;
        v = Play(fx, v);
        for (int k = 0; k < 4; ++k) {
            CAPTURE(iCount);
            CAPTURE(k);
            const double dLevel = std::abs(ResponseAt(v, aHz[k] / 48000.0f));
            // With a resonance of 20, the formants in use stand out by a factor of about 20, and
            // those beyond iCount must not.
            CHECK((k < iCount ? dLevel > 15.0 && dLevel < 25.0 : dLevel < 2.0));
        }
    }
}

TEST_CASE("Formant filter: formants moved out of reach are as loud at every sample rate")
{
    const auto peak = [](float fFs) {
        CFormantFilterFX fx(fFs, 1, 512);
        fx.SetFreqDev(0.7f);
        fx.SetReso(12.0f);
        fx.SetMix(100.0f);
        fx.Reset();
        return Peak(Play(fx, Noise(20000)));
    };
    for (float fFs : { 32000.0f, 44100.0f, 48000.0f }) {
        CAPTURE(fFs);
        CHECK(peak(fFs) == doctest::Approx(peak(96000.0f)).epsilon(0.2));
    }
}

TEST_CASE("Formant filter: vowels, formants and mix change without clicks, and what comes in again is silent at first")
{
    CFormantFilterFX fx(48000.0f, 1, 512);
    fx.SetReso(12.0f);
    fx.SetMix(40.0f);
    fx.Reset();
    // 9600 frames are 20 whole periods, so repeated passes join without a jump.
    const std::vector<float> vSine = Sine(9600, 100.0f, 0.1f);
    for (int i = 0; i < 6; ++i) {
        CAPTURE(i);
        const std::vector<float> v = Play(fx, vSine);
        CHECK(LargestBend(v) < 2e-4f); // the sine's own bend: 2e-5
        // Each change is judged by the next round's check; round 0 shows the untouched state and
        // round 5 the last change.
        switch (i) {
        case 0: fx.SetMode(3); break;
        case 1: fx.SetNumFilt(4); break;
        case 2: fx.SetMix(100.0f); break;
        case 3: fx.SetReso(2.0f); break;
        case 4: fx.SetNumFilt(1); break;
        }
    }
    // Lets the remaining formant fade out. The other three return afterwards and must not bring
    // back old ringing.
    Play(fx, std::vector<float>(24000));
    fx.SetNumFilt(4);
    CHECK(Peak(Play(fx, std::vector<float>(4800))) < 1e-6f);
}
