/*
 * Renders previews through a rig and measures the recorded output from chosen frames on. Zone
 * previews run as grains and as sampler, and are started, ended or cleared directly on the engine,
 * without any notes. Positions are taken from the size of the left channel before rendering goes
 * on.
 */
#include "SamplePreset.h"
#include <doctest/doctest.h>

TEST_CASE("Quasar previews: a zone is heard while its key is down")
{
    for (int iMode : { 0, 1 }) {
        CAPTURE(iMode);
        SampleRig rig;
        rig.m_Preset.SetMode(0, iMode);
        rig.m_Audio.previewZonesStart(0, { 0 }, 72.0f, 127);
        rig.RunSeconds(2.0f);
        CHECK(rig.m_Audio.getNumUsedVoices() == 0);
        CHECK(std::abs(rig.Hz(48000) / (2.0f * SamplePreset::kToneHz) - 1.0f) < 0.03f);
        // The recording lasts one second, so what is heard from frame 48000 on comes from its
        // loop.
        const float fLoud = rig.Peak(48000);
        CHECK(fLoud > 0.05f);

        rig.m_Audio.previewZonesEnd();
        const size_t uEnd = rig.m_vLeft.size();
        rig.Run(10);
        // A 524.6 Hz sine moves by up to 0.069 of its peak per frame, so 0.1 admits the tone and
        // little more.
        CHECK(rig.LargestStep(uEnd) < 0.1f * fLoud); // no click
        CHECK(rig.Peak(uEnd + 240) < 1e-5f);
        CHECK(rig.Peak(uEnd) > 0.5f * fLoud);

        // Quieter, and two at once
        rig.m_Audio.previewZonesStart(0, { 0, 0 }, 60.0f, 0);
        const size_t uSecond = rig.m_vLeft.size();
        rig.RunSeconds(1.0f);
        CHECK(rig.Peak(uSecond) < 0.5f * fLoud);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        const size_t uCleared = rig.m_vLeft.size();
        rig.Run(10);
        CHECK(rig.Peak(uCleared) == 0.0f);
    }
}

TEST_CASE("Quasar previews: a zone without a loop ends where its recording does")
{
    struct Preset : SamplePreset
    {
        int getZoneLoopMode(int, int) override { return kLoopNone; }
    };
    for (int iMode : { 0, 1 }) {
        CAPTURE(iMode);
        EngineRig<Preset> rig;
        rig.m_Preset.SetMode(0, iMode);
        rig.m_Audio.previewZonesStart(0, { 0 }, 60.0f, 127);
        rig.RunSeconds(1.5f);
        // At its own key the recording ends near frame 48000; the two checks together place the
        // last sound between 40000 and 50000.
        CHECK(rig.Peak(40000) > 0.05f);
        CHECK(rig.Peak(50000) < 1e-5f);
    }
}

TEST_CASE("Quasar previews: a sound that is too long fades")
{
    const std::vector<float> vSound(220500, 1.0f); // what is left of it
    EngineRig rig;
    rig.m_Audio.previewAudio(vSound.data(), nullptr, int(vSound.size()));
    rig.RunSeconds(5.0f);
    CHECK(rig.Peak() == doctest::Approx(0.25f));
    CHECK(rig.Peak(rig.m_vLeft.size() - 480) < 0.01f);
}

TEST_CASE("Quasar previews: zones that aren't there, or have no sound, are silent")
{
    SampleRig rig;
    for (int iZone : { -1, 1, 1000 }) {
        rig.m_Audio.previewZonesStart(0, { iZone }, 60.0f, 100);
        rig.Run(10);
    }
    rig.m_Audio.previewZonesStart(0, {}, 60.0f, 100);
    // Without markers even zone 0, which played in the tests above, has to stay silent.
    rig.m_Preset.m_Markers.clear();
    rig.m_Audio.previewZonesStart(0, { 0 }, 60.0f, 100);
    rig.Run(10);
    CHECK(rig.Peak() == 0.0f);
}
