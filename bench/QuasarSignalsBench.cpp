// Quasar's control signals: nanoseconds for each signal and block of 64 frames, as a voice renders them
#include "Timing.h"
#include "../tests/quasar/EmptyPreset.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <cstdio>

using namespace QuasarAudioLib2;

int main()
{
    constexpr int kSignals = 300, kVoices = 32;
    EmptyPreset preset;
    std::vector<ControlSignalCSD> vSignals(kSignals);
    std::vector<ControlSignalRenderer> vRenderers(kSignals * kVoices);
    static float aValues[35 * 5];
    const float* apValues[kNumModTypes];
    std::fill_n(apValues, int(kNumModTypes), static_cast<const float*>(aValues));
    const bool aLfoBipolar[16] = {};
    const ModSources sources(preset, 48000, apValues, aLfoBipolar);
    float fSum = 0;

    const auto measure = [&](char const* pWhat) {
        const double dTime = Nanoseconds(
            [&] {
                for (int iVoice = 0; iVoice < kVoices; ++iVoice)
                    for (int i = 0; i < kSignals; ++i) {
                        float aPoints[kQuasarBlockPoints];
                        vRenderers[iVoice * kSignals + i].getValues(sources, vSignals[i], aPoints);
                        fSum += aPoints[4];
                    }
            },
            20);
        std::printf("%-40s %6.2f ns\n", pWhat, dTime / (kSignals * kVoices));
    };
    measure("settled, unmodulated");
    for (ControlSignalCSD& signal : vSignals) {
        signal.setSlotSelector(0, kModLfo);
        signal.setSlotActive(0, true);
    }
    measure("one modulator");
    for (ControlSignalCSD& signal : vSignals) {
        ControlSignal& depth = *signal.getSlotSignal(0);
        depth.setSlotSelector(0, kModPerform);
        depth.setSlotActive(0, true);
    }
    measure("one modulator, its depth modulated");
    return fSum == 1;
}
