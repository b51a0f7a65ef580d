// Quasar's additive element: nanoseconds a frame for eight notes of an engine, and what effects add
#include "EngineTiming.h"
#include "quasar/audio/sources/additive/AdditivePreset.h"
#include "quasar/preset/parameters/PartialEffects.h"
#include <cstdio>

// Measures the additive element with eight notes held, first plain, then with one effect at a
// time, and at last with another wave and with partials from a recording. All cases share one rig
// and its preset, so a setting stays in force until it is changed back, and the order of the cases
// matters. Measure starts the notes afresh each time.
typedef EngineRig<AdditivePreset> Rig;

static double Measure(Rig& rig, int iNote = 36) // C2
{
    rig.m_Audio.clearNotes(&rig.m_Preset);
    for (int i = 0; i < 8; ++i)
        rig.NoteOn(iNote);
    return NanosecondsAFrame(rig, 100);
}

int main()
{
    Rig rig;
    rig.m_Preset.Set(kNmVoices, 8);
    // C2 is 65.41 Hz, so partial 229 lies at 14978 Hz and the next would pass 15 kHz.
    rig.m_Preset.Set(kAAdNOsc, 0.5f + (229.0f - 60.0f) / 1080.0f); // as many as lie below 15 kHz
    std::printf("%-32s %6.1f\n", "eight notes", Measure(rig));
    std::printf("%-32s %6.1f\n", "three octaves higher", Measure(rig, 72));
    rig.m_Preset.Set(kAStereo, 1);
    std::printf("%-32s %6.1f\n", "stereo", Measure(rig));
    // Taken in stereo, which stays on for the loop, so the differences show the effect alone.
    const double dPlain = Measure(rig);
    for (int i = 1; i < kNumAdditiveEffects; ++i) {
        // Picks the slot by the effect's kind, relying on the order of the enumeration; the noise
        // and simplify entries lie outside their ranges and are named singly.
        const int iSlot = i <= kAdditiveAmp5Mul || i == kAdditiveAmpNoise || i == kAdditiveAmpSimplify ? 0
                          : i <= kAdditiveDiss1245 || i == kAdditiveDissNoise                          ? 1
                                                                                                       : 2;
        // Four parameters per slot, each four IDs apart: slot 1, k = 2 lands 24 after kAAdEP1.
        for (int k = 0; k < 4; ++k)
            rig.m_Preset.Set(kAAdEP1 + 4 * (4 * iSlot + k), 0.4f);
        rig.m_Preset.Set(kAAdE1On + 4 * iSlot, 1);
        rig.m_Preset.Set(kAAdEfT1 + 4 * iSlot, i);
        std::printf("  %-30s %+6.1f\n", QuasarSharedLib2::getAdditiveEffect(i)->m_pLabel, Measure(rig) - dPlain);
        // Off again, or the next effects in other slots would be measured on top of this one.
        rig.m_Preset.Set(kAAdE1On + 4 * iSlot, 0);
    }

    rig.m_Preset.Set(kAStereo, 0);
    rig.m_Preset.m_bSine = false;
    std::printf("%-32s %6.1f\n", "another wave", Measure(rig));
    rig.m_Preset.m_bSine = true;
    auto pData = std::make_shared<QuasarAudioLib2::ZoneAdditiveData>();
    pData->numPartials = 229;
    for (int i = 0; i < 229; ++i) {
        QuasarAudioLib2::Envelope& partial = pData->partialEnvelopes[size_t(i)];
        partial.setNumValuesPerPoint(3);
        for (int n = 0; n < 200; ++n)
            partial.insertEvenIfExists(float(n) * 0.05f);
        // Values are set by point index, so all 200 points, 0.05 apart, are inserted first.
        for (int n = 0; n < 200; ++n) {
            partial.setValue(n, 0.1f / float(1 + (n + i) % 7), 0);
            partial.setValue(n, 0.001f * float(n % 5), 1);
            partial.setValue(n, 0.5f, 2);
        }
    }
    rig.m_Preset.Play(0, pData);
    rig.m_Preset.Set(kAStrtch, 0.05f);
    std::printf("%-32s %6.1f\n", "a recording's partials", Measure(rig));
    rig.m_Preset.Set(kAStereo, 1);
    std::printf("%-32s %6.1f\n", "stereo, where their pitch moves", Measure(rig));
}
