/*
 * Runs effects made by NewEffect block by block on sine tones, with a StandInPreset holding their
 * parameters. One test turns a single parameter from end to end under a playing tone and compares
 * the roughness that Sharpness gathers with that of the steady stretches before and after. The
 * other plays an effect, lets it rest, changes its parameters and compares what follows with a run
 * that had those values from the start. Effects get the preset's address, so each preset is built
 * first and outlives its effect.
 */
#include "platform/Denormals.h"
#include "quasar/ParamIDs.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <string>

using namespace QuasarAudioLib2;

// Peak of a sound, and of its fourth difference, which a click raises and a low tone doesn't
struct Sharpness
{
    // Each pass of the inner loop takes off that stage's previous input, so four passes give the
    // fourth difference. A step of height h comes out as h, -3h, 3h, -h and so counts 3h, while a
    // 150 Hz tone of 0.25 at 48 kHz leaves only about 4e-8.
    void Add(const float* p)
    {
        for (int i = 0; i < kQuasarBlock; ++i) {
            m_fPeak = std::max(m_fPeak, std::abs(p[i]));
            float f = p[i];
            for (float& fLast : m_aLast)
                f -= std::exchange(fLast, f);
            m_fSharp = std::max(m_fSharp, std::abs(f));
        }
    }
    // m_aLast stays as it is: clearing it would make the next sample look like a jump from zero.
    void Restart() { m_fPeak = m_fSharp = 0.0f; }
    float m_aLast[4] = {}, m_fPeak = 0.0f, m_fSharp = 0.0f;
};

// The result of NewEffect is used unchecked, so callers must pass a type that it can build.
static std::unique_ptr<KAEffect> NewEffectIn(StandInPreset& preset, EffectType eType)
{
    // Static because the effect is handed its address and goes on working after this function has
    // returned.
    static const Envelope s_Line = [] {
        Envelope line(2);
        line.insert(0.0f, { 0.0f, 0.5f });
        line.insert(1.0f, { 1.0f, 0.5f });
        return line;
    }();
    auto pEffect = NewEffect(eType, 48000.0f);
    pEffect->setPresetInterface(&preset);
    pEffect->setEffectIndex(0);
    pEffect->reset(48000.0f);
    pEffect->setEnvelope(&s_Line, true);
    return pEffect;
}

TEST_CASE("Quasar effects: no knob clicks, however fast it is turned")
{
    const CFlushDenormals flush;
    for (const EffectType eType : { kEffectDelay, kEffectReverb, kEffectFlanger, kEffectFilter, kEffectBandPass,
                                    kEffectBassEnhancer, kEffectPanner, kEffectAmplifier, kEffectAmbience,
                                    kEffectThreeBandEQ, kEffectPhaser, kEffectPowerCompressor, kEffectWaveshaper })
        for (int iParam = 0; iParam < kQuasarSlotParams; ++iParam)
            for (const float fFrom : { 0.0f, 1.0f }) {
                StandInPreset preset;
                // Settings and parameters start from their defaults, so the parameter under test
                // is the only one that differs between the stretches compared.
                for (int i = 0; i < kQuasarSlotParams; ++i)
                    for (const bool bParam : { false, true })
                        if (auto const* pInfo = QuasarSharedLib2::getEffectParameterInfo(eType, bParam, i))
                            preset.Set(QuasarParamID((bParam ? kEffectParams : kEffectSettings) + i),
                                       pInfo->defaultValue);
                auto const* const pInfo = QuasarSharedLib2::getEffectParameterInfo(eType, true, iParam);
                if (!pInfo)
                    continue;
                CAPTURE(std::string(pInfo->key));
                CAPTURE(fFrom);
                const auto pEffect = NewEffectIn(preset, eType);

                const float* apValues[kNumModTypes] = {};
                const bool aBipolar[kQuasarModulators] = {};
                const ModSources mods(preset, 48000.0f, apValues, aBipolar);
                alignas(32) float aaScratch[2][kQuasarBlock], aaf[2][kQuasarBlock];
                Sharpness sharpness;
                // Blocks are numbered from the start of the case, so the tone keeps its phase from
                // one call to the next. A restarted sine would click by itself.
                const auto run = [&](int iFirst, int iEnd) {
                    for (int b = iFirst; b < iEnd; ++b) {
                        for (int i = 0; i < kQuasarBlock; ++i) {
                            const double t = double(kQuasarBlock * b + i);
                            // The tone fades in over 9600 samples, 0.2 s, so that its start is no
                            // edge either.
                            aaf[0][i] = aaf[1][i] =
                                float(0.25 * std::min(t / 9600.0, 1.0) * std::sin(2.0 * M_PI * 150.0 / 48000.0 * t));
                        }
                        pEffect->process(aaf[0], aaf[1], kQuasarBlock, { mods, aaScratch[0], aaScratch[1] }, 120.0f,
                                         0.0);
                        sharpness.Add(aaf[1]);
                    }
                    return sharpness.m_fSharp;
                };
                preset.Set(QuasarParamID(kEffectParams + iParam), fFrom);
                run(0, 500);
                // The first 500 blocks only let the effect settle, and what they gathered is
                // dropped.
                sharpness.Restart();
                const float fBefore = run(500, 600);
                sharpness.Restart();
                preset.Set(QuasarParamID(kEffectParams + iParam), 1.0f - fFrom);
                // fPeak is initialised after the run, so it is the peak of the turn itself. The
                // floor of 0.1 keeps the allowance at 0.002 or more when the effect is nearly
                // silent.
                const float fTurned = run(600, 800), fPeak = std::max(sharpness.m_fPeak, 0.1f);
                run(800, 1200);
                sharpness.Restart();
                const float fAfter = run(1200, 1300);
                // Some effects roughen the tone even when nothing moves, so the rougher of the two
                // steady stretches is the base. With a peak of 0.25 the allowance is 0.005, which
                // a step of about 0.0017 uses up.
                CHECK(fTurned < std::max(fBefore, fAfter) + 0.02f * fPeak);
            }
}

TEST_CASE("Quasar effects: the first note after a rest has what was set meanwhile")
{
    const CFlushDenormals flush;
    for (int iType = 1; iType <= kEffectWaveshaper; ++iType) {
        const EffectType eType = EffectType(iType);
        // Types are walked by number, and those for which NewEffect gives nothing are passed over.
        if (!NewEffect(eType, 48000.0f))
            continue;
        CAPTURE(iType);
        const auto played = [&](float fBefore) {
            StandInPreset preset;
            // The two filter switches are turned on for delay and convolution only. For other
            // types the same two settings of the convolution's numbering get 0.
            const bool bDelay = eType == kEffectDelay, bFilters = bDelay || eType == kEffectConvolution;
            for (const int i :
                 { bDelay ? int(kFxDelF1On) : int(kFxCRFlt1En), bDelay ? int(kFxDelF2On) : int(kFxCRFlt2En) })
                preset.Set(QuasarParamID(kEffectSettings + i), int(bFilters));
            const auto pEffect = NewEffectIn(preset, eType);
            const float* apValues[kNumModTypes] = {};
            const bool aBipolar[kQuasarModulators] = {};
            const ModSources mods(preset, 48000.0f, apValues, aBipolar);
            std::vector<float> v;
            // The sine starts at phase zero on every call, so the last stretch has the same input
            // whatever was played before.
            const auto run = [&](int iBlocks, float fValue, float fLevel) {
                for (int i = 0; i < kQuasarSlotParams; ++i)
                    if (QuasarSharedLib2::getEffectParameterInfo(eType, true, i))
                        preset.Set(QuasarParamID(kEffectParams + i), fValue);
                for (int b = 0; b < iBlocks; ++b) {
                    alignas(32) float aaScratch[2][kQuasarBlock], aaf[2][kQuasarBlock];
                    for (int i = 0; i < kQuasarBlock; ++i)
                        aaf[0][i] = aaf[1][i] = fLevel * std::sin(0.05f * float(kQuasarBlock * b + i));
                    pEffect->process(aaf[0], aaf[1], kQuasarBlock, { mods, aaScratch[0], aaScratch[1] }, 120.0f, 0.0);
                    v.insert(v.end(), aaf[0], aaf[0] + kQuasarBlock);
                    v.insert(v.end(), aaf[1], aaf[1] + kQuasarBlock);
                }
            };
            run(200, fBefore, 0.3f);
            // The silence still has the old values and lets tails die away, as a remnant of them
            // would differ between the two runs compared.
            run(9400, fBefore, 0.0f); // 12.5 s
            pEffect->csReset();
            pEffect->rest();
            v.clear();
            // The new values arrive only after rest(), so an effect that glides to them from the
            // old ones would differ from the reference run.
            run(40, 0.6f, 0.3f);
            return v;
        };
        const std::vector<float> vTurned = played(0.3f), vAsBefore = played(0.6f);
        float fPeak = 0.0f, fDifference = 0.0f;
        for (size_t i = 0; i < vTurned.size(); ++i) {
            fPeak = std::max(fPeak, std::abs(vAsBefore[i]));
            fDifference = std::max(fDifference, std::abs(vTurned[i] - vAsBefore[i]));
        }
        // The limit is 60 dB below the peak, and equality counts as a pass for an effect that is
        // silent in both runs.
        CHECK(fDifference <= 0.001f * fPeak);
    }
}
