/*
 * Checks what the engine tells its editor: times, modulation values and levels of the newest note,
 * and -1, false, null or 0 when nothing sounds. The getters are read after whole blocks have run.
 */
#include "quasar/audio/engine/SamplePreset.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;
using doctest::Approx;

TEST_CASE("Quasar engine: what the editor draws of the newest note, and of silence")
{
    EngineRig rig;
    QuasarAudio& audio = rig.m_Audio;
    float aValues[5], aInputs[5];
    // Starts at 7 so that the 0 below is known to have been written.
    int iCount = 7;
    rig.Run();
    CHECK(audio.getAhdsrTime() == -1);
    CHECK(audio.getCurrentVoiceTime(0) == -1);
    CHECK(audio.getCurrentModValue(kModAhdsr, 0) == -1);
    CHECK(!audio.getModulatorDisplayData(kModLfo, 0, aValues, aInputs));
    CHECK(audio.getSpectralDisplayData(0, iCount) == nullptr);
    CHECK(iCount == 0);
    CHECK(audio.getSignalLevel(6) == 0);

    rig.NoteOn(60, 64);
    rig.RunSeconds(0.1f);
    rig.NoteOn(67, 127);
    rig.RunSeconds(0.05f);
    CHECK(audio.getCurrentModValue(kModNoteProperty, kNoteVelocity) == 1);
    // The time of the second note, 50 ms, not the 150 ms since the first.
    CHECK(audio.getAhdsrTime() == Approx(0.05).epsilon(0.1));
    CHECK(audio.getModulatorDisplayData(kModNoteProperty, kNoteKeyFollow, aValues, aInputs));
    // Key follow counts from key 60: (67 - 60) / 120.
    CHECK(aValues[4] == Approx(7 / 120.0));
    const float fLevel = audio.getSignalLevel(2); // of source A
    CHECK(fLevel > 0);

    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.Run();
    CHECK(audio.getCurrentModValue(kModNoteProperty, kNoteVelocity) == -1);
    // The level is log2(1 + x); x itself falls to three quarters.
    CHECK(std::exp2(audio.getSignalLevel(2)) - 1 == Approx(0.75 * (std::exp2(fLevel) - 1))); // falls slowly
}

TEST_CASE("Quasar engine: the editor sees every source, also where each has voices of its own")
{
    for (const bool bPerSource : { false, true }) {
        CAPTURE(bPerSource);
        SampleRig rig;
        rig.m_Preset.Set(kPerSrcVc, bPerSource);
        rig.m_Preset.Set(kBOn, 1);
        rig.m_Preset.SetMode(1, 1);
        rig.NoteOn(60);
        rig.RunSeconds(0.3f);
        for (int s : { 0, 1 })
            CHECK(rig.m_Audio.getCurrentVoiceTime(s) == Approx(0.3).epsilon(0.02));
        // The third source wasn't switched on, so it has no voice to show.
        CHECK(rig.m_Audio.getCurrentVoiceTime(2) == -1);
    }
}
