// Quasar's analog element: nanoseconds for each oscillator and block of 64 frames
#include "../tests/quasar/audio/sources/analog/Waves.h"
#include "Timing.h"
#include "platform/Random.h"
#include "quasar/audio/sources/analog/VAVoice.h"
#include <cstdio>

using namespace QuasarAudioLib2;

// Times one block of the analog voice's oscillators with a saw, for one and for sixteen
// oscillators, in mono and stereo, with unequal halves and with synchronisation. One voice and one
// random source serve all cases in turn, after a single reset.
int main()
{
    const SynthWaveform saw = MakeWave(SawShape);
    const NoiseTable aNoNoise[kQuasarSources] = {};
    VXRandomnessSource random("Bench", 1, true);
    VAVoice voice;
    voice.reset(48000.0f, aNoNoise, random);
    alignas(32) float aLeft[kQuasarBlock] = {}, aRight[kQuasarBlock] = {};
    // A null pRight selects the mono case.
    const auto measure = [&](char const* pWhat, float fCount, float fSymmetry, float fSync, float* pRight) {
        VAVoice::Settings settings;
        settings.m_pWave = &saw;
        settings.m_Count = { fCount, fCount };
        settings.m_Gain = { 0.1f, 0.1f };
        settings.m_Hz = { 261.6f, 261.6f };
        settings.m_Symmetry = { fSymmetry, fSymmetry };
        settings.m_Sync = { fSync, fSync };
        const double dTime = Nanoseconds([&] { voice.processOscillators(0, settings, aLeft, pRight, random); });
        // Divided by the count, so that sixteen oscillators compare directly with one.
        std::printf("%-32s %6.0f ns\n", pWhat, dTime / double(fCount));
    };
    measure("one, mono", 1, 0.5f, 0, nullptr);
    measure("one, stereo", 1, 0.5f, 0, aRight);
    measure("sixteen, stereo", 16, 0.5f, 0, aRight);
    measure("sixteen, unequal halves", 16, 0.3f, 0, aRight);
    measure("sixteen, synchronised", 16, 0.5f, 0.4f, aRight);
    // Making the exit code depend on a sample keeps the compiler from treating the rendered output
    // as unused.
    return aLeft[0] == 1e9f;
}
