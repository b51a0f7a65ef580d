/*
 * Feeds hand-made frames to spectral effects, one effect at a time, and compares the resulting
 * levels with worked-out numbers. A test sets bins in the input spectrum, runs some frames and
 * then reads the output spectrum through level, bin list or power. The input stays as it was until
 * a test changes it, while the effect keeps its own state from frame to frame. Frame counts and
 * the order of parameter changes are therefore part of what is tested.
 */
#include <doctest/doctest.h>
#include "quasar/audio/sources/spectral/SpectralEffect.h"
#include "quasar/audio/sources/spectral/SpectralEffectManager.h"
#include <algorithm>
#include <cmath>
#include <vector>

using namespace QuasarAudioLib2;

namespace {
// An effect alone, at full strength. Levels are those that it works with: a sine at full scale is 0.5 high
struct Effect
{
    Effect(SpectralEffectType eType, float fA, float fB, float fC, int iBins = 1024)
        : m_iBins(iBins), m_aParams{ 1.0f, fA, fB, fC }, m_pEffect(m_pManager->createNewEffect(eType, m_Random))
    {
        m_pEffect->reset(iBins);
    }
    // Parts are stored times the number of bins, and At divides by it again, so a level means the
    // same at all frame sizes. With 1024 bins, 0.1 is stored as 102.4.
    void Set(int iBin, float fRe, float fIm = 0.0f)
    {
        m_In.m_aRe[iBin] = fRe * float(m_iBins);
        m_In.m_aIm[iBin] = fIm * float(m_iBins);
    }
    void Run(int iFrames = 1)
    {
        for (int i = 0; i < iFrames; ++i) {
            // process works in place, so it gets a fresh copy of the input. Otherwise the effect
            // would be fed its own output from the second frame on.
            m_Out = m_In;
            m_pEffect->process(m_Out, m_aParams, m_fPitchHz, 120.0f);
        }
    }
    float At(int iBin) const { return std::hypot(m_Out.m_aRe[iBin], m_Out.m_aIm[iBin]) / float(m_iBins); }
    std::vector<int> Bins() const // that sound
    {
        std::vector<int> v;
        for (int k = 0; k < m_iBins; ++k)
            if (At(k) > 1e-9f)
                v.push_back(k);
        return v;
    }
    // The sum of squared levels: one bin at 0.2 gives 0.04.
    float Power() const
    {
        float f = 0.0f;
        for (int k = 0; k < m_iBins; ++k)
            f += At(k) * At(k);
        return f;
    }

    // The order of these members matters: m_pEffect is made from m_Random and m_pManager, so it
    // has to be declared after both. It is also destroyed before them.
    int m_iBins;
    float m_aParams[4], m_fPitchHz = 440.0f;
    VXRandomnessSource m_Random{ "Test", 7, true };
    std::shared_ptr<SpectralEffectManager> m_pManager = SpectralEffectManager::get();
    SpectralEffectPtr m_pEffect;
    Spectrum m_In{}, m_Out{};
};
}

TEST_CASE("Spectral effects: none at all leaves a frame as it was, and types that there aren't have no effect")
{
    VXRandomnessSource random("Test", 1, true);
    for (int i : { -1, 0, 12 })
        CHECK(SpectralEffectManager::get()->createNewEffect(SpectralEffectType(i), random) == nullptr);
    for (int i = 1; i < kNumSpectralEffects; ++i) {
        CAPTURE(i);
        for (int iBins : { 32, 256, 1024 }) {
            Effect effect(SpectralEffectType(i), 0.9f, 0.7f, 0.6f, iBins);
            for (int k = 0; k < iBins; ++k)
                effect.Set(k, 0.3f / float(1 + k % 7), 0.1f);
            // Parameter 0 is the strength. At zero the real parts have to match exactly, without
            // any tolerance, even after 50 frames of effect state.
            effect.m_aParams[0] = 0.0f;
            effect.Run(50);
            for (int k = 0; k < iBins; ++k)
                REQUIRE(effect.m_Out.m_aRe[k] == effect.m_In.m_aRe[k]);
            effect.m_aParams[0] = 1.0f;
            // A long run at full strength gives feedback time to build up. Power adds up all bins,
            // so a single infinite or NaN bin makes the sum fail.
            effect.Run(3000);
            CHECK(std::isfinite(effect.Power()));
        }
    }
}

TEST_CASE("Spectral effects: what a note has left in their memory isn't heard")
{
    const auto pManager = SpectralEffectManager::get(); // keeps the memory
    const auto Play = [](int iType) {
        Effect effect(SpectralEffectType(iType), 0.6f, 0.4f, 0.7f);
        for (int k = 0; k < 1024; ++k)
            effect.Set(k, 0.2f / float(1 + k % 5));
        std::vector<float> v;
        for (int i = 0; i < 300; ++i) {
            effect.Run();
            v.push_back(effect.Power());
        }
        return v;
    };
    for (int i = 1; i < kNumSpectralEffects; ++i) {
        CAPTURE(i);
        const auto vFirst = Play(i);
        {
            // Fills the memory of an effect with NaN and gives it back at the end of the block. If
            // the next effect read any of it, its power would become NaN, which equals nothing,
            // not even itself.
            Effect smear(kSpectralSmear, 1.0f, 1.0f, 1.0f);
            for (int k = 0; k < 1024; ++k)
                smear.Set(k, NAN, NAN);
            smear.Run(601);
        }
        // The comparison can be exact because the random source of an Effect starts from the same
        // seed each time.
        CHECK(Play(i) == vFirst);
    }
}

TEST_CASE("Smear: the mean of the last frames, which leaves nothing behind")
{
    Effect effect(kSpectralSmear, 0.0f, 0.0f, 0.0f); // 20 frames
    effect.Set(50, 0.1f);
    effect.Run(10);
    // Only 10 of the 20 frames in the mean have sound yet, hence the factor 0.5. The 2 is the gain
    // at full strength that other effects here show as well.
    CHECK(effect.At(50) == doctest::Approx(0.1 * 0.5 * 2 * 15.848933));
    effect.Run(100);
    CHECK(effect.At(50) == doctest::Approx(0.1 * 2 * 15.848933));
    effect.m_aParams[1] = 0.1f; // 78 frames
    effect.Run(3);
    // The window grows from 20 to 78 frames, but 110 frames of the same level have gone by, so the
    // longer mean is the same at once.
    CHECK(effect.At(50) == doctest::Approx(0.1 * 2 * 15.848933));
    effect.m_aParams[3] = 1.0f; // random phases
    effect.Run();
    // Random phases turn the real and imaginary parts but keep their length, which is what At
    // reads.
    CHECK(effect.At(50) == doctest::Approx(0.1 * 2 * 15.848933));
    effect.Set(50, 0.0f);
    effect.m_aParams[1] = 0.05f; // 49
    // 60 silent frames outlast the window of 49, which has also shrunk from 78 on the way.
    // Whatever is left over after that would be an error that stays.
    effect.Run(60);
    CHECK(effect.At(50) < 1e-9f);
}

TEST_CASE("Smear: brightness raises high bins by up to 38 dB")
{
    Effect effect(kSpectralSmear, 0.0f, 1.0f, 0.0f);
    effect.Set(0, 0.1f);
    effect.Set(1023, 0.1f);
    effect.Run(20);
    CHECK(effect.At(1023) / effect.At(1) > 1.0f);
    // 38 dB come from a factor of 56.2 (35 dB) and the root of 2 (3 dB). The 20 frames before this
    // fill the window, so the mean has its full height.
    CHECK(effect.At(1023) == doctest::Approx(0.1 * 2 * 15.848933 * std::sqrt(2.0) * 56.2).epsilon(0.01));
}

TEST_CASE("Freq Shift: each copy is as far from the one before, and softer")
{
    Effect effect(kSpectralFreqShift, 0.525f, 0.5f, 1.0f); // 10 bins up
    effect.Set(100, 0.1f);
    effect.Run();
    CHECK(effect.Bins() == std::vector<int>{ 110, 120, 130, 140, 150, 160, 170 });
    CHECK(effect.At(110) == doctest::Approx(0.2));
    // Bin 130 holds the third copy, which went through the factor 0.495 twice: 0.2 * 0.245 =
    // 0.049.
    CHECK(effect.At(130) == doctest::Approx(0.2 * 0.495 * 0.495));
    effect.m_aParams[1] = 0.475f; // down
    // Without feedback only the first copy remains. A shift of 0.5 would be none, so 0.475 goes as
    // far down as 0.525 went up.
    effect.m_aParams[2] = 0.0f;
    effect.Run();
    CHECK(effect.Bins() == std::vector<int>{ 90 });
    effect.m_aParams[3] = 0.1f; // nothing from bin 51 on
    effect.Run();
    CHECK(effect.Bins().empty());
}

TEST_CASE("Freq Stretch: peaks take their surroundings along")
{
    Effect effect(kSpectralFreqStretch, 0.5f, 0.75f, 0.0f); // 1.25 times as far, less a quarter of the half
    for (int iPeak : { 300, 600 }) {
        effect.Set(iPeak - 1, 0.05f);
        effect.Set(iPeak, 0.1f);
        effect.Set(iPeak + 1, 0.05f);
    }
    effect.Run();
    // Where a peak lands: bin 300 gives 502.6 and so goes to 503, bin 600 gives 877.3 and goes to
    // 878.
    const auto Place = [](int i) { return int(std::ceil((1.25 * (2.0 * i / 1025.0 + 1.0) - 1.0) * 512.0)); };
    for (int i : { 300, 600 }) {
        CHECK(effect.At(Place(i)) == doctest::Approx(0.2));
        CHECK(effect.At(Place(i) + 1) == doctest::Approx(0.1));
    }
    // Two peaks of three bins each: the neighbours keep their distance of one bin instead of being
    // stretched apart.
    CHECK(effect.Bins().size() == 6);
}

TEST_CASE("Metallize: bands at the pitch and at multiples of half of it; feedback rings, but never grows for ever")
{
    Effect effect(kSpectralMetallize, 0.0f, 1.0f, 0.0f);
    for (int k = 0; k < 1024; ++k)
        effect.Set(k, 0.1f);
    effect.Run();
    const auto vBins = effect.Bins();
    const std::vector<int> vFirst(vBins.begin(), vBins.begin() + 5);
    // A bin is 44100 / 2048 = 21.53 Hz wide, so half of 440 Hz is 10.22 bins. Its multiples 10.2,
    // 20.4, 30.7, 40.9 and 51.1 are rounded to these.
    CHECK(vFirst == std::vector<int>{ 10, 20, 31, 41, 51 });
    effect.m_aParams[3] = 1.0f;
    effect.Run(3000);
    // A level that keeps 0.99 of itself and gains 0.2 per frame settles at 0.2 / 0.01 = 20. After
    // 3000 frames nothing is missing any more.
    CHECK(effect.At(20) == doctest::Approx(0.2 / 0.01).epsilon(0.01));
}

TEST_CASE("Glide: narrow bands that move")
{
    Effect effect(kSpectralGlide, 1.0f, 0.2f, 0.5f);
    for (int k = 0; k < 1024; ++k)
        effect.Set(k, 0.1f);
    effect.Run(20);
    const auto vBefore = effect.Bins();
    CHECK(vBefore.size() > 50);
    CHECK(vBefore.size() < 800);
    // The input is the same as before, so a different set of bins can only come from the movement
    // of the bands.
    effect.Run(20);
    CHECK(effect.Bins() != vBefore);
}

TEST_CASE("Blur: bins go in straight lines")
{
    Effect effect(kSpectralBlur, 0.0f, 0.0f, 0.0f); // a tenth of a second, as it counts: 2 frames
    effect.Set(50, 0.1f);
    effect.Run(10);
    CHECK(effect.At(50) == doctest::Approx(0.2));
    effect.m_aParams[1] = 1.0f; // ten seconds: 215 frames
    effect.Set(50, 0.0f);
    effect.Run(3);
    std::vector<float> v;
    for (int i = 0; i < 100; ++i) {
        effect.Run();
        v.push_back(effect.At(50));
    }
    // After 3 + 100 of 215 frames, a straight line from 0.2 to 0 is at 0.2 * (1 - 103 / 215) =
    // 0.104.
    CHECK(v[99] < 0.12f);
    CHECK(v[99] > 0.08f);
    // Both differences span 50 frames. A straight line falls by the same amount in both, an
    // exponential fade would fall less in the second.
    CHECK(v[50] - v[0] == doctest::Approx(v[99] - v[49]).epsilon(0.01));
    effect.Set(60, 0.01f);
    effect.m_aParams[1] = 0.0f;
    effect.m_aParams[3] = 1.0f; // what is softer than -36 dB goes
    effect.Run(300);
    CHECK(effect.At(60) == 0.0f);
}

TEST_CASE("Shuffle: groups of bins change places, and nothing is lost on average")
{
    Effect effect(kSpectralShuffle, 1.0f, 0.5f, 0.0f);
    effect.Set(500, 0.1f);
    float fPower = 0.0f;
    int iMoved = 0;
    for (int i = 0; i < 400; ++i) {
        effect.Run();
        fPower += effect.Power() / 400.0f;
        iMoved += effect.At(500) == 0.0f;
    }
    // The bin alone has a power of 0.2 * 0.2 = 0.04. Single frames may differ from that, so the
    // mean of 400 frames is compared, with room for chance.
    CHECK(fPower == doctest::Approx(0.04).epsilon(0.2));
    CHECK(iMoved > 100);
}

TEST_CASE("Shimmer: each bin comes later by a delay of its own")
{
    Effect effect(kSpectralShimmer, 0.0f, 0.0f, 0.0f);
    effect.Set(512, 0.1f);
    effect.Run();
    // Bin 512 is about halfway up, which gives 0.2 * 0.681 = 0.136.
    CHECK(effect.At(512) == doctest::Approx(0.2 * (0.25 + 0.75 * (0.15 + 0.85 * 512 / 1025))));
    effect.m_aParams[2] = 1.0f; // up to 250 frames
    const int iBins[] = { 256, 512, 768 };
    for (int k : iBins)
        effect.Set(k, 0.1f);
    // One frame with sound and then silence: the delay of a bin is the number of the last frame in
    // which it is heard. A bin that has no delay comes out in this very frame and keeps 0 below.
    effect.Run();
    for (int k : iBins)
        effect.Set(k, 0.0f);
    int aFrames[3] = {};
    for (int i = 1; i <= 260; ++i) {
        effect.Run();
        for (int b = 0; b < 3; ++b)
            if (effect.At(iBins[b]) > 0.01f)
                aFrames[b] = i;
    }
    // The three delays fit 250 * (0.5 + 0.5 * sin(2 pi k / 1024)): 250 at bin 256, 125 at bin 512
    // and 0 at bin 768.
    CHECK(aFrames[0] == doctest::Approx(250).epsilon(0.02)); // a quarter of a sine
    CHECK(aFrames[1] == doctest::Approx(125).epsilon(0.02));
    CHECK(aFrames[2] <= 1);
    CHECK(effect.Power() == 0.0f);
}

TEST_CASE("Gate: loud bins hold, fade out and start again")
{
    Effect effect(kSpectralGate, 0.5f, 0.0f, 0.2f); // from 10^-2.9 on; a second of release
    effect.Set(50, 0.1f);
    // 10^-2.9 is 0.00126, so this bin stays just below the threshold and must be silent in all
    // frames.
    effect.Set(60, 0.001f);
    std::vector<float> v;
    for (int i = 0; i < 100; ++i) {
        effect.Run();
        v.push_back(effect.At(50));
        CHECK(effect.At(60) == 0.0f);
    }
    CHECK(v[0] == doctest::Approx(0.2));
    CHECK(v[4] == doctest::Approx(0.2 * std::pow(0.984375, 4)));
    // Five frames of hold, then a squared fade over 87 frames, on top of a loss of 1/64 per frame.
    // Here that is 0.2 * 0.47 * 0.256 = 0.024.
    CHECK(v[5 + 43] == doctest::Approx(0.2 * std::pow(0.984375, 48) * std::pow(1.0 - 43.0 / 87.0, 2)));
    CHECK(v[5 + 87] == 0.0f);
    // The fade reaches zero at frame 92, and the bin starts again at full level one frame later,
    // though its input never paused.
    CHECK(v[5 + 88] == doctest::Approx(0.2));
}

TEST_CASE("Bloom: bins start with what is a hundred bins below")
{
    Effect effect(kSpectralBloom, 0.0f, 0.0f, 1.0f);
    effect.Set(50, 0.1f);
    float fMost = 0.0f;
    for (int i = 0; i < 60; ++i) { // each bin waits for up to 0.4 s
        effect.Run();
        // The wait differs from bin to bin, so the highest level over all frames is kept instead
        // of that of a certain frame.
        fMost = std::max(fMost, effect.At(150));
        // Nothing lies a hundred bins below bin 50, so it has nothing to start with.
        CHECK(effect.At(50) == 0.0f);
    }
    CHECK(fMost == doctest::Approx(0.2));
}

TEST_CASE("Cloud: the loudest bins become soft long tones, the others stay")
{
    Effect effect(kSpectralCloud, 0.02f, 0.0f, 0.0f); // the loudest one
    effect.Set(50, 0.3f);
    effect.Set(60, 0.2f);
    effect.Run(60);
    CHECK(effect.At(60) == doctest::Approx(0.4));
    // Left alone, this bin would be at 0.6, as bin 60 is at twice its input. The lower bound makes
    // sure that it was softened and not just removed.
    CHECK(effect.At(50) < 0.021f);
    CHECK(effect.At(50) > 0.001f);
}
