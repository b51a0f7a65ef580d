// Quasar's effects as the engine runs them, parameters and all: nanoseconds a frame, in blocks of 64
#include "Timing.h"
#include "quasar/ParamIDs.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <cstdio>
#include <vector>

using namespace QuasarAudioLib2;

// Runs one second of synthetic sound through each effect in a table and prints the time per stereo
// frame. Every table entry gets a fresh preset, filled with the effect's default values and then
// with the entry's own. The effect is created, connected to that preset and reset before it
// processes blocks of 64 frames in place.
int main()
{
    // Something like music: three gliding tones and a little noise
    constexpr int kFrames = 64 * 750;
    std::vector<float> av[2] = { std::vector<float>(kFrames), std::vector<float>(kFrames) };
    unsigned uSeed = 1;
    for (size_t i = 0; i < kFrames; ++i)
        for (size_t c = 0; c < 2; ++c) {
            const double t = double(i) / 48000.0;
            // In radians per second: 700 is 111 Hz, the second tone glides from 477 to 1432 Hz,
            // and 20000 is 3183 Hz, a radian apart between the channels. The seed advances for
            // every sample of every channel, so the noise differs between left and right.
            av[c][i] = float(0.2 * std::sin(700.0 * t) + 0.1 * std::sin(3000.0 * t * (1.0 + t)) +
                             0.05 * std::sin(20000.0 * t + double(c))) +
                       0.02f * float(int(uSeed = uSeed * 1664525u + 1013904223u)) * 0x1p-31f;
        }

    const struct
    {
        EffectType m_eType;
        char m_aName[40];
        struct
        {
            int m_iParam; // from kSetting on: settings
            // 0 marks an unused entry, as the rest of the array is zero-initialised. A parameter
            // therefore can't be set to 0 from this table.
            float m_fValue;
        } m_aSet[8];
    } aEffects[] = {
        { kEffectAmplifier, "amplifier", {} },
        { kEffectPanner, "panner", {} },
        { kEffectThreeBandEQ, "equaliser", { { kFxEq3LoGai, 0.7f }, { kFxEq3MiGai, 0.3f }, { kFxEq3HiGai, 0.6f } } },
        { kEffectBandPass, "band-pass", { { kFxBpfLoCut, 0.3f }, { kFxBpfHiCut, 0.8f } } },
        { kEffectBassEnhancer, "bass enhancer", { { kFxBEnhAmnt, 0.5f } } },
        { kEffectCompressor, "compressor", { { kFxComAmnt, 0.5f } } },
        { kEffectPowerCompressor, "power compressor", { { kFxCoPThrsh, 0.3f }, { kFxCoPRatio, 0.5f } } },
        { kEffectDistortion,
          "distortion, all stages",
          { { kFxDisCrush, 0.5f }, { kFxDisMech, 0.5f }, { kFxDisTube, 0.5f }, { kFxDisXcita, 0.5f } } },
        { kEffectDistortion, "distortion, tube", { { kFxDisTube, 0.5f } } },
        { kEffectWaveshaper, "waveshaper", {} },
        { kEffectDelay, "delay", { { kFxDelFback, 0.5f }, { kFxDelFbaR, 0.5f } } },
        { kEffectFlanger, "flanger", {} },
        { kEffectPhaser, "phaser, 4 stages", {} },
        { kEffectPhaser, "phaser, 32 stages", { { kFxPhaPoles, 1.0f } } },
        { kEffectReverb, "classic reverb", {} },
        { kEffectAmbience, "ambience reverb", {} },
    };
    for (const auto& effect : aEffects) {
        StandInPreset preset;
        // Asks for every index as a setting and as a parameter; those that the effect lacks give
        // null and are skipped.
        for (int i = 0; i < kQuasarSlotParams; ++i)
            for (const bool bParam : { false, true })
                if (const auto* const pInfo = QuasarSharedLib2::getEffectParameterInfo(effect.m_eType, bParam, i))
                    preset.Set(QuasarParamID((bParam ? kEffectParams : kEffectSettings) + i), pInfo->defaultValue);
        // Has to follow the defaults, which would otherwise overwrite these values.
        for (const auto& set : effect.m_aSet)
            if (set.m_fValue != 0.0f)
                preset.Set(QuasarParamID(kEffectParams + set.m_iParam), set.m_fValue);
        const auto pEffect = NewEffect(effect.m_eType, 48000.0f);
        pEffect->setPresetInterface(&preset);
        pEffect->setEffectIndex(0);
        pEffect->reset(48000.0f);
        // Rises from 0 at 0 to 1 at 1. Every effect is handed it, whether or not it is a
        // waveshaper.
        Envelope line(2);
        line.insert(0.0f, { 0.0f, 0.5f });
        line.insert(1.0f, { 1.0f, 0.5f });
        pEffect->setEnvelope(&line, true);

        // No modulator supplies any values here, so the effects run on the preset's values alone.
        const float* apValues[kNumModTypes] = {};
        const bool aBipolar[kQuasarModulators] = {};
        const ModSources mods(preset, 48000.0f, apValues, aBipolar);
        alignas(32) float aaScratch[2][kQuasarBlock], aaf[2][kQuasarBlock];
        const SProcessParams params{ mods, aaScratch[0], aaScratch[1] };
        size_t uAt = 0;
        const double dTime = Nanoseconds(
            [&] {
                // The effect overwrites its buffers, so each block is copied in anew; otherwise it
                // would be fed its own output. The copy is part of the measured time.
                for (size_t c = 0; c < 2; ++c)
                    std::copy_n(av[c].data() + uAt, kQuasarBlock, aaf[c]);
                // The sound is exactly 750 blocks long, so the position returns to 0 after the
                // last one and no copy runs past the end.
                uAt = (uAt + kQuasarBlock) % kFrames;
                pEffect->process(aaf[0], aaf[1], kQuasarBlock, params, 120.0f, 0.0);
            },
            750);
        std::printf("%-26s %6.1f ns\n", effect.m_aName, dTime / kQuasarBlock);
    }
}
