// Quasar's spectral element: nanoseconds a frame for one note, what its effects add, and for eight notes of an engine
#include "EngineTiming.h"
#include "quasar/audio/sources/spectral/SpectralPreset.h"
#include <cstdio>

using namespace QuasarAudioLib2;

static double Measure(SpectralRig<>& rig)
{
    constexpr float kSeconds = 0.25f;
    return Nanoseconds(
               [&] {
                   // Back to the same place before each run, so that every call renders the same
                   // quarter of a second.
                   rig.m_fTime = 0.2f;
                   rig.Run(kSeconds);
               },
               2) /
           double(kSeconds * rig.m_fRate);
}

int main()
{
    std::vector<float> vTone = Tone(261.6f, 1.0f), vOther;
    VXRandomnessSource random("Bench", 1, true);
    for (float& f : vTone) // rooms and breath fill all bins
        f += 0.02f * random.Bipolar();
    // The right channel is the left one backwards: as loud, but different in its course.
    vOther.assign(vTone.rbegin(), vTone.rend());
    SpectralRig mono(Analyse(vTone)), stereo(Analyse(vTone, &vOther));
    stereo.m_bStereo = true;
    std::printf("%-24s %6.1f\n", "tones, mono", Measure(mono));
    std::printf("%-24s %6.1f\n", "tones, stereo", Measure(stereo));
    mono.m_Settings.m_bNoise = true;
    std::printf("%-24s %6.1f\n", "noise, mono", Measure(mono));
    // Everything below uses this rig again, so each change to it is taken back before the next
    // measurement.
    mono.m_Settings.m_bNoise = false;
    static const char* const kNames[] = { "none", "Smear", "Freq Shift", "Blur",    "Bloom",   "Cloud",
                                          "Gate", "Glide", "Metallize",  "Shimmer", "Shuffle", "Freq Stretch" };
    // Set before the plain measurement, so that the differences show the effects and not these
    // parameters.
    std::fill_n(mono.m_Settings.m_aaEffectParams[0], 4, 0.5f);
    const double dPlain = Measure(mono);
    Envelope curve(2);
    // Eleven points from 0 to 1 that alternate between 0.8 and 1, so the level keeps moving.
    for (int i = 0; i <= 10; ++i)
        curve.insert(0.1f * float(i), { i % 2 ? 1.0f : 0.8f, 0.3f });
    mono.m_Settings.m_aSources[0].m_pCurve = &curve;
    std::printf("  %-22s %+6.1f\n", "a level curve", Measure(mono) - dPlain);
    mono.m_Settings.m_aSources[0].m_pCurve = nullptr;
    // Each effect replaces the one before in the first slot, so they don't add up. kNames is
    // indexed by the effect's number and has to follow the order of SpectralEffectType.
    for (int i = 1; i < kNumSpectralEffects; ++i) {
        mono.m_Settings.m_aEffects[0] = SpectralEffectType(i);
        std::printf("  %-22s %+6.1f\n", kNames[i], Measure(mono) - dPlain);
    }

    EngineRig<SpectralPreset> rig;
    rig.m_Preset.Set(kNmVoices, 8);
    for (const bool bStereo : { false, true }) {
        rig.m_Preset.Play(0, bStereo ? stereo.m_pData : mono.m_pData, 1.0);
        rig.m_Preset.Set(kAStereo, bStereo);
        // Ends the mono notes; otherwise they would still hold the eight voices when the stereo
        // notes start.
        rig.m_Audio.clearNotes(&rig.m_Preset);
        for (int i = 0; i < 8; ++i)
            rig.NoteOn(48 + 3 * i);
        std::printf("%-24s %6.1f\n", bStereo ? "eight notes, stereo" : "eight notes, mono", NanosecondsAFrame(rig));
    }
}
