/*
 * Measures filtering effects against responses worked out by hand or by formula, mostly through
 * Gain, which plays a tone through a 64-sample stereo process and returns its level change in dB.
 * Other tests look for what a level can't show: bangs when frequencies jump, clicks when a phase
 * jumps, feedback that builds up and NaN that stays. The early tests drive the effect classes
 * directly, while the last one goes through NewEffect and a preset, using its own Rig.
 */
#include "../filters/FilterResponse.h"
#include "quasar/ParamIDs.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/effects/BPFilter.h"
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/effects/Phaser.h"
#include "quasar/audio/effects/Reverb.h"
#include "quasar/audio/effects/ThreeBandEQ.h"
#include "quasar/audio/effects/VOriv.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <doctest/doctest.h>
#include <functional>
#include <string>

using namespace QuasarAudioLib2;

static constexpr double kFs = 48000.0;

// Left as well as right, and they have to come out alike
template <class F> static double Gain(double f, F&& process, float fLevel = 0.01f, double dSeconds = 0.5)
{
    bool bAlike = true;
    const double dGain = ResponseAt(
        kFs, f,
        [&](float* p) {
            float aRight[64];
            std::copy_n(p, 64, aRight);
            process(p, aRight);
            bAlike &= std::equal(p, p + 64, aRight);
        },
        fLevel, dSeconds);
    CHECK(bAlike);
    return ToDb(dGain);
}

TEST_CASE("Quasar effects: equaliser, cuts and bass enhancer have their responses")
{
    const float aGains[] = { 6.0f, 0.0f, -12.0f }, aFrequencies[] = { 100.0f, 1500.0f, 8000.0f },
                aWidths[] = { 1.5f, 1.5f, 0.5f };
    for (const auto& [f, dDb] : { std::pair(100.0, 6.0), std::pair(1500.0, 0.0), std::pair(8000.0, -12.0) }) {
        CAPTURE(f);
        ThreeBandEQ eq;
        eq.reset(float(kFs));
        // Each tone sits on the centre of one band, where that band's full gain is expected.
        const double dGot = Gain(f, [&](float* l, float* r) { eq.process(aGains, aFrequencies, aWidths, 64, l, r); });
        CHECK(std::abs(dGot - dDb) < 0.3);
    }

    // Two sections of second order on either side, 1.6 octaves wide below and with a Q of 0.25 above
    for (const double f : { 50.0, 250.0, 1000.0, 4000.0, 10000.0 }) {
        CAPTURE(f);
        BPFilter filter;
        filter.reset(float(kFs));
        // Works out the analogue section at the frequency that the bilinear transform maps f to,
        // so s is exactly j at f0. A power of 2 makes it a low cut and a power of 0 a high cut.
        // std::norm is the squared magnitude, which is the gain of two equal sections in a row: at
        // f0 with a damping of 4 one section gives 1/4 and the pair 1/16, or -24 dB.
        const auto section = [f](double f0, double dDamping, double dPower) {
            const std::complex<double> s(0.0, std::tan(M_PI * f / kFs) / std::tan(M_PI * f0 / kFs));
            return std::norm(std::pow(s, dPower) / (s * s + dDamping * s + 1.0));
        };
        // The damping of the low cut comes from its width: 2 sinh(0.8 ln 2) is about 1.167, so the
        // pair is 2.7 dB down at 250 Hz.
        const double dWanted = ToDb(section(250.0, 2.0 * std::sinh(0.8 * M_LN2), 2.0) * section(4000.0, 4.0, 0.0));
        const double dGot = Gain(f, [&](float* l, float* r) { filter.process(250.0f, 4000.0f, 0.0f, 0.0f, l, r); });
        CHECK(std::abs(dGot - dWanted) < 0.1);
    }

    for (const auto& [f, dDb] : { std::pair(100.0, 10.0), std::pair(1000.0, 0.0), std::pair(15.0, -14.0) }) {
        CAPTURE(f);
        VOriv enhancer;
        enhancer.reset(float(kFs));
        const double dGot = Gain(f, [&](float* l, float* r) { enhancer.process(100.0f, 1.0f, 1.0f, false, l, r); });
        CHECK(std::abs(dGot - dDb) < 2.0);
    }
    VOriv limiter;
    limiter.reset(float(kFs));
    float aaBad[2][64] = { { NAN, INFINITY } }; // it limits afterwards, too
    limiter.process(100.0f, 1.0f, 1.0f, false, aaBad[0], aaBad[1]);
    // The same tone that gained about 10 dB when quiet has to stay near its own level at full
    // scale. NaN would fail both checks below, since it compares false with everything.
    const double dLimited = Gain(
        100.0, [&](float* l, float* r) { limiter.process(100.0f, 1.0f, 1.0f, false, l, r); }, 1.0f, 1.0);
    CHECK(dLimited < 0.5);
    CHECK(dLimited > -1.5);
}

TEST_CASE("Quasar effects: frequencies that jump don't bang")
{
    BPFilter low, high;
    ThreeBandEQ eq;
    Reverb reverb;
    Reverb::TSettings wet;
    wet.m_fMix = 1.0f;
    const float aGains[3] = { 0.0f, 9.0f, 0.0f }, aWidths[3] = { 1.5f, 1.5f, 1.5f };
    // The lambdas hold references to the effects and to wet, so state runs on through all blocks
    // of a case.
    const struct
    {
        char m_aWhat[32];
        std::function<void(float, float*, float*)> m_Process; // with a frequency
    } aCases[] = {
        { "low cut", [&](float f, float* l, float* r) { low.process(f, 2e4f, 0.35f, 0.35f, l, r); } },
        { "high cut", [&](float f, float* l, float* r) { high.process(16.0f, f, 0.35f, 0.35f, l, r); } },
        { "equaliser",
          [&](float f, float* l, float* r) {
              const float aFrequencies[3] = { 100.0f, f, 8000.0f };
              eq.process(aGains, aFrequencies, aWidths, 64, l, r);
          } },
        { "reverb",
          [&](float f, float* l, float* r) {
              wet.m_fLowCut = f;
              reverb.process(wet, l, r);
          } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        float fPeak = 0.0f;
        for (int b = 0; b < 2000; ++b) {
            float aaf[2][64];
            for (int i = 0; i < 64; ++i)
                aaf[0][i] = aaf[1][i] = 0.25f * float(std::sin(2.0 * M_PI * 1760.0 / kFs * (64 * b + i)));
            // The frequency flips every 100 blocks, about 0.13 s, starting at 10000 Hz. Each flip
            // carries it across the 1760 Hz tone, so the cuts go from passing the tone to removing
            // it or back.
            c.m_Process(b / 100 % 2 ? 20.0f : 10000.0f, aaf[0], aaf[1]);
            for (const float f : aaf[0])
                fPeak = std::max(fPeak, std::abs(f));
        }
        CHECK(fPeak < 0.8f); // 9 dB above the tone are 0.7
    }
}

TEST_CASE("Quasar effects: phaser notches lie where the all-passes turn by half a cycle")
{
    // Four stages of 45 degrees each at f, two at the second one
    for (const auto& [iStages, dRatio] : { std::pair(4, std::tan(M_PI / 8.0)), std::pair(4, std::tan(3.0 * M_PI / 8.0)),
                                           std::pair(2, 1.0), std::pair(6, 1.0) }) {
        CAPTURE(iStages);
        CAPTURE(dRatio);
        Phaser phaser;
        phaser.reset(float(kFs));
        Phaser::TSettings s;
        s.m_iStages = iStages;
        s.m_fCentre = 500.0f;
        s.m_fMixFrom = s.m_fMixTo = 0.5f;
        // A first-order all-pass turns by 2 atan(f / centre). At tan(pi/8) of the centre, 207 Hz,
        // that is 45 degrees, and four stages make 180. At tan(3 pi/8), 1207 Hz, four times 135
        // make 540, again half a cycle. Mixed half and half with the dry sound, this cancels.
        CHECK(Gain(500.0 * dRatio, [&](float* l, float* r) { phaser.process(s, 64, l, r); }) < -35.0);
        // At a hundredth of the centre a stage turns by about 1.1 degrees, so even six of them
        // hardly weaken the sum.
        CHECK(Gain(5.0, [&](float* l, float* r) { phaser.process(s, 64, l, r); }) > -0.2);
    }
}

TEST_CASE("Quasar effects: a phaser in step with the song doesn't click where that jumps")
{
    Phaser phaser;
    Phaser::TSettings s;
    phaser.reset(float(kFs));
    s.m_iStages = 6;
    s.m_fRate = 0.5f;
    s.m_fOctaves = 4.0f;
    s.m_fFeedback = 0.8f;
    s.m_fMixFrom = s.m_fMixTo = 0.5f;
    float aLast[4] = {}, fSharpest = 0.0f; // of fourth differences
    for (int b = 0; b < 400; ++b) {
        // Block 200 moves the phase on by half a cycle, from about 0.13 to 0.63, and fmod keeps it
        // below 1.
        s.m_dPhase = std::fmod(0.5 * 64.0 / kFs * b + (b < 200 ? 0.0 : 0.5), 1.0);
        float aaf[2][64];
        for (auto& af : aaf)
            for (int i = 0; i < 64; ++i)
                af[i] = 0.25f * float(std::sin(2.0 * M_PI * 150.0 / kFs * (64 * b + i)));
        phaser.process(s, 64, aaf[0], aaf[1]);
        for (float f : aaf[0]) {
            for (float& fLast : aLast)
                f -= std::exchange(fLast, f);
            // Counting begins with block 101, so the onset of the tone is left out but the jump is
            // not. The differences themselves run on through all blocks.
            fSharpest = b > 100 ? std::max(fSharpest, std::abs(f)) : 0.0f;
        }
    }
    CHECK(fSharpest < 0.001f);
}

TEST_CASE("Quasar effects: those that filter read their parameters, and no sample spoils them")
{
    // An effect with a preset of its own. The effect is given the address of m_Preset, which is
    // declared first so that it is destroyed last.
    struct Rig
    {
        explicit Rig(EffectType eType) : m_pEffect(NewEffect(eType, float(kFs)))
        {
            m_pEffect->setPresetInterface(&m_Preset);
            // Slot 3 rather than 0, so an effect that ignored its index would read parameters that
            // Set never wrote.
            m_pEffect->setEffectIndex(3);
            m_pEffect->reset(float(kFs));
        }
        void Set(int iParam, float f)
        {
            m_Preset.Set(QuasarParamID(kEffectParams + 3 * kQuasarSlotParams + iParam), f);
        }
        void Process(float* l, float* r)
        {
            const float* apValues[kNumModTypes] = {};
            static constexpr bool kBipolar[kQuasarModulators] = {};
            // Built anew for each block from the preset as it stands.
            const ModSources mods(m_Preset, float(kFs), apValues, kBipolar);
            m_pEffect->process(l, r, 64, { mods, m_aScratch[0], m_aScratch[1] }, 120.0f, 0.0);
        }
        StandInPreset m_Preset;
        std::unique_ptr<KAEffect> m_pEffect;
        float m_aScratch[2][64];
    };

    Rig filter(kEffectFilter); // "LP 12dB Smooth"
    filter.Set(0, 0.475f);     // 440 Hz
    filter.Set(1, 0.0f);
    filter.Set(2, 0.0f);
    filter.Set(3, 1.0f);
    CHECK(std::abs(Gain(440.0, [&](float* l, float* r) { filter.Process(l, r); }) + 6.9) < 0.3);
    // With parameter 3 at zero the dry sound remains. 4400 Hz, a decade above the cutoff, would
    // otherwise be far down.
    filter.Set(3, 0.0f);
    CHECK(std::abs(Gain(4400.0, [&](float* l, float* r) { filter.Process(l, r); })) < 0.01);

    // A band reject gives back what the filter in front took
    Rig band(kEffectBandPass), reject(kEffectBandReject);
    band.Set(0, 0.4f);
    band.Set(1, 0.6f);
    reject.Set(0, 1.0f);
    reject.m_pEffect->setBPFilter(band.m_pEffect.get(), false);
    // The band pass has to run first, as the reject adds back what it took from this same block.
    const auto both = [&](float* l, float* r) {
        band.Process(l, r);
        reject.Process(l, r);
    };
    for (const double f : { 50.0, 600.0, 5000.0 })
        CHECK(std::abs(Gain(f, both)) < 0.01);

    // In front of the filter it gives back what that took from the last block, and nothing builds up
    band.m_pEffect->reset(float(kFs));
    reject.m_pEffect->setBPFilter(band.m_pEffect.get(), true);
    float fPeak = 0.0f;
    for (int b = 0; b < 1000; ++b) {
        float aaf[2][64];
        for (auto& af : aaf)
            for (int i = 0; i < 64; ++i)
                af[i] = 0.1f * std::sin(0.05f * float(64 * b + i)) + 0.1f * std::sin(0.7f * float(64 * b + i));
        // The order is turned round here, so the reject works with what the band pass took one
        // block earlier.
        reject.Process(aaf[0], aaf[1]);
        // std::max would pass over NaN, so anything not finite is turned into a value that fails
        // the upper limit.
        for (const float f : aaf[0])
            fPeak = std::max(fPeak, std::isfinite(f) ? std::abs(f) : 1e9f);
        band.Process(aaf[0], aaf[1]);
    }
    // The two tones together reach at most 0.2, so a peak above 0.25 shows that something was
    // added, and one below 0.5 that it doesn't pile up.
    CHECK(fPeak > 0.25f);
    CHECK(fPeak < 0.5f);

    for (const EffectType eType : { kEffectDelay, kEffectReverb, kEffectFlanger, kEffectDistortion, kEffectFilter,
                                    kEffectBandPass, kEffectCompressor, kEffectBassEnhancer, kEffectAmbience,
                                    kEffectThreeBandEQ, kEffectPhaser, kEffectPowerCompressor, kEffectWaveshaper }) {
        CAPTURE(int(eType));
        Rig rig(eType);
        for (int i = 0; i < kQuasarSlotParams; ++i)
            rig.Set(i, 0.5f);
        bool bFinite = true;
        float fHeard = 0.0f;
        // One NaN goes into the last sample of block 3 on both sides. Blocks 4 to 10 are left for
        // recovery, and from block 11 the output has to be finite.
        for (int b = 0; b < 40; ++b) {
            float aaf[2][64];
            for (auto& af : aaf)
                for (int i = 0; i < 64; ++i)
                    af[i] = b == 3 && i == 63 ? NAN : 0.1f * std::sin(0.05f * float(64 * b + i));
            rig.Process(aaf[0], aaf[1]);
            for (const float f : aaf[1])
                if (b > 10) {
                    bFinite &= std::isfinite(f);
                    fHeard = std::max(fHeard, std::abs(f));
                }
        }
        CHECK(bFinite);
        // Without this an effect that fell silent for good after the NaN would pass.
        CHECK(fHeard > 0.01f);
    }
}
