// Quasar's control signals and modulators: nanoseconds for each of them and block of 64 frames, as voices run them
#include "Timing.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/signals/PresetModulators.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include "platform/Random.h"
#include <cstdio>

using namespace QuasarAudioLib2;

namespace {
// The getters hand out pointers into this object, so it has to outlive the ModSources made from
// it.
struct BenchPreset : StandInPreset
{
    BenchPreset()
    {
        float aCycle[2048];
        // A rising sawtooth, from -1 to 1023 / 1024.
        for (int i = 0; i < 2048; ++i)
            aCycle[i] = float(i) / 1024 - 1;
        m_Wave.generate(aCycle);
        // Points 0 to 19 lie 0.1 apart and alternate between 0 and 1, so the curve never rests.
        // The loop's end, 19, is the index of the last one.
        for (int i = 0; i < 20; ++i)
            m_Mseg.insert(0.1f * float(i), { float(i % 2), 0.3f });
        for (int i = 0; i < kQuasarSteps; ++i) {
            // The steps go 0, 0.5, 1 and start again, so that neighbours always differ.
            m_aValues[i] = float(i % 3) / 2;
            m_aLengths[i] = 1;
            m_aSwings[i] = 0.5f;
        }
    }
    SynthWaveform* getLfoWaveform(int) override { return &m_Wave; }
    int getMsegLoop(int) override { return kLoopContinuous; }
    int getMsegLoopEnd(int) override { return 19; }
    float getSeqStepBeats(int) override { return 0.25f; }
    int getSeqNumSteps(int) override { return 16; }
    float* getSeqStepValues(int) override { return m_aValues; }
    float* getSeqStepLengths(int) override { return m_aLengths; }
    float* getSeqStepSwings(int) override { return m_aSwings; }
    bool* getSeqStepTies(int) override { return m_aTies; }

    SynthWaveform m_Wave;
    float m_aValues[kQuasarSteps], m_aLengths[kQuasarSteps], m_aSwings[kQuasarSteps];
    bool m_aTies[kQuasarSteps] = {};
};

// What one voice owns: 16 modulators of each kind, but a single follower that serves 16 slots in
// turn. The points have room for 16 times 5 values.
struct VoiceModulators
{
    explicit VoiceModulators(VoiceShared& shared) : m_Follower(shared) {}
    PresetLfo m_aLfos[16];
    PresetAhdsr m_aAhdsrs[16];
    PresetMseg m_aMsegs[16];
    PresetSequencer m_aSequencers[16];
    PresetFollower m_Follower;
    float m_aPoints[80];
};
}

static void Modulators(const ModSources& sources)
{
    // Declared before the voices, because their followers are built from it; so it is also
    // destroyed after them.
    VoiceShared shared(nullptr);
    shared.SetSampleRate(48000);
    VXRandomnessSource random("bench", 1, true);
    std::vector<std::unique_ptr<VoiceModulators>> vVoices;
    for (int i = 0; i < 8; ++i)
        vVoices.push_back(std::make_unique<VoiceModulators>(shared));
    const auto measure = [&](char const* pWhat, auto&& advance) {
        const double dTime = Nanoseconds(
            [&] {
                // One call advances 16 modulators in each of 8 voices, and the result is divided
                // by these 128. Modulator 15 gets points 75 to 79, the end of m_aPoints.
                for (auto& pVoice : vVoices)
                    for (int i = 0; i < 16; ++i)
                        advance(*pVoice, i, pVoice->m_aPoints + 5 * i);
            },
            20);
        std::printf("%-40s %6.2f ns\n", pWhat, dTime / (8 * 16));
    };
    measure("LFO", [&](VoiceModulators& v, int i, float* p) {
        v.m_aLfos[i].advance(sources, i, 120, nullptr, false, p, random);
    });
    measure("AHDSR", [&](VoiceModulators& v, int i, float* p) { v.m_aAhdsrs[i].advance(sources, i, 120, false, p); });
    measure("MSEG", [&](VoiceModulators& v, int i, float* p) { v.m_aMsegs[i].advance(sources, i, 120, p); });
    measure("sequencer",
            [&](VoiceModulators& v, int i, float* p) { v.m_aSequencers[i].advance(sources, i, 120, false, p); });
    measure("follower of a modulator", [&](VoiceModulators& v, int i, float* p) {
        // The voice's one follower still has the parameters of the slot before, so they are read
        // again for each slot.
        v.m_Follower.readParams(sources, i, false);
        v.m_Follower.followModulator(sources, i, p);
    });
}

int main()
{
    constexpr int kSignals = 300, kVoices = 32;
    BenchPreset preset;
    std::vector<ControlSignalCSD> vSignals(kSignals);
    // Voices share the 300 signals, but each has renderers of its own: signal i of voice v is at v
    // * 300 + i. These persist from one measurement to the next.
    std::vector<ControlSignalRenderer> vRenderers(kSignals * kVoices);
    static float aValues[35 * 5];
    const float* apValues[kNumModTypes];
    // Every modulator type reads the same array, which is zero because it is static. The modulated
    // cases thus take the time of modulation while the modulators stay at 0.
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
                        // Adds up one point of each result and lets main return a comparison with
                        // the sum, so that the work counts as used.
                        fSum += aPoints[4];
                    }
            },
            20);
        std::printf("%-40s %6.2f ns\n", pWhat, dTime / (kSignals * kVoices));
    };
    Modulators(sources);
    // The cases build on each other: the slots that are switched on below stay on, so their order
    // can't be changed.
    measure("settled, unmodulated");
    for (ControlSignalCSD& signal : vSignals) {
        signal.setSlotSelector(0, kModLfo);
        signal.setSlotActive(0, true);
    }
    measure("one modulator");
    for (ControlSignalCSD& signal : vSignals) {
        // The depth of a slot is a control signal with slots of its own. This puts a second
        // modulator on the depth of the first.
        ControlSignal& depth = *signal.getSlotSignal(0);
        depth.setSlotSelector(0, kModPerform);
        depth.setSlotActive(0, true);
    }
    measure("one modulator, its depth modulated");
    return fSum == 1;
}
