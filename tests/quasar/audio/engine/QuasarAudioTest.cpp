/*
 * Plays notes and raw sounds through a fresh engine for each case and measures silence, latency,
 * length, level and how long echoes last. Parameters are set on the rig's preset, the rig renders
 * a span of time, and the checks read the recorded channels by frame number at 48 kHz.
 */
#include "quasar/audio/engine/EngineRig.h"
#include <doctest/doctest.h>

TEST_CASE("Quasar engine: without notes there is silence, whatever is switched on")
{
    for (int iLimiter : { 0, 1 }) {
        EngineRig rig;
        rig.m_Preset.Set(kOutputLimiterOn, iLimiter);
        rig.Run(20);
        CHECK(rig.Peak() == 0.0f);
        CHECK(rig.m_Audio.getLatency(&rig.m_Preset) == (iLimiter ? 44 : 0));
    }
    CHECK(CreateQuasarAudioEngine(nullptr, 48000.0f) == nullptr);
    EmptyShell shell;
    DeleteQuasarAudioEngine(CreateQuasarAudioEngine(&shell, 44100.0f));
}

TEST_CASE("Quasar engine: a sound is tried out at its own speed, and as long as there is room")
{
    const struct { char m_aWhat[40]; bool m_bStereo; float m_fSeconds, m_fPlayed; } aCases[] = {
        { "short and mono", false, 0.5f, 0.5f },
        { "short and stereo", true, 0.5f, 0.5f },
        { "too long", false, 8.0f, 5.0f },
        { "nothing", false, 0.0f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig rig;
        // One frame more than is passed on, so that data() points at real memory even when the
        // length is 0.
        const std::vector<float> vLeft(size_t(44100 * c.m_fSeconds) + 1, 0.4f), vRight(vLeft.size(), -0.2f);
        // Without a right channel the left one is heard on both sides, hence 0.1 on the right for
        // mono.
        rig.m_Audio.previewAudio(vLeft.data(), c.m_bStereo ? vRight.data() : nullptr, int(44100 * c.m_fSeconds));
        rig.RunSeconds(9.0f);
        size_t uPlayed = rig.m_vLeft.size();
        // Walks back from the end to the last audible frame: 22050 samples at 44.1 kHz should end
        // near frame 24000. With nothing played it reaches 0, and the level checks are skipped.
        while (uPlayed > 0 && std::abs(rig.m_vLeft[uPlayed - 1]) < 1e-5f)
            --uPlayed;
        CHECK(std::abs(float(uPlayed) / 48000.0f - c.m_fPlayed) < 0.01f);
        if (uPlayed) {
            // An input of 0.4 comes out as 0.1, a quarter; frame 10000 lies well inside the half
            // second.
            CHECK(std::abs(rig.m_vLeft[10000] - 0.1f) < 1e-5f);
            CHECK(std::abs(rig.m_vRight[10000] - (c.m_bStereo ? -0.05f : 0.1f)) < 1e-5f);
        }
    }
}

TEST_CASE("Quasar engine: a source is as loud on each way through the racks")
{
    const struct { char m_aWhat[40]; int m_iRouting; float m_fSend, m_fMainSend; } aCases[] = {
        { "past them", 0, 0.0f, 0.0f },
        { "through FX A, then past the main one", 1, 1.0f, 0.0f },
        { "through FX A and the main one", 1, 1.0f, 1.0f },
        { "half through FX A", 1, 0.5f, 0.3f },
        { "through FX D", 7, 1.0f, 0.5f },
    };
    float fFirst = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig rig;
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kSAEfxRot, c.m_iRouting);
        rig.m_Preset.Set(kAFilMix, c.m_fSend);
        // Set for all four, so that one loop serves the cases through A and through D.
        for (int i = 0; i < 4; ++i)
            rig.m_Preset.Set(kEfxMastA + i, c.m_fMainSend);
        rig.NoteOn(60);
        rig.RunSeconds(1.0f);
        const float fPeak = rig.Peak(24000);
        // The first case, past the racks, becomes the reference; 0 marks it as not yet taken.
        if (fFirst == 0.0f)
            fFirst = fPeak;
        CHECK(fPeak > 0.01f);
        CHECK(std::abs(fPeak / fFirst - 1.0f) < 0.02f);
    }
}

TEST_CASE("Quasar engine: echoes last, also those that go past the main rack")
{
    for (const float fSend : { 1.0f, 0.0f }) {
        CAPTURE(fSend);
        EngineRig rig;
        rig.m_Preset.Set(kF1EfxRot, 1);
        rig.m_Preset.Set(kF2EfxRot, 1);
        rig.m_Preset.Set(kEfxMastA, fSend);
        rig.m_Preset.Set(QuasarSlotOn(1, 0), 1);
        rig.m_Audio.insertEffect(1, 0, kEffectDelay, 0);
        for (const int iPlace : { kFxDelLRate, kFxDelRRate, kFxDelMix, kFxDelIPan }) // 3/4 s
            rig.m_Preset.Set(QuasarEffectParam(1, 0, iPlace), 0.5f);
        for (const int iPlace : { kFxDelFback, kFxDelFbaR })
            rig.m_Preset.Set(QuasarEffectParam(1, 0, iPlace), 0.99f);
        rig.NoteOn(60);
        rig.RunSeconds(0.3f);
        rig.NoteOff(60);
        rig.RunSeconds(14.0f);
        // Cutting the routes after 14 s, some 18 rounds of 3/4 s, means that the last second holds
        // stored echoes and not the note itself.
        rig.m_Preset.Set(kF1EfxRot, 0); // nothing new goes there
        rig.m_Preset.Set(kF2EfxRot, 0);
        const size_t uFrom = rig.m_vLeft.size();
        rig.RunSeconds(1.0f);
        CHECK(rig.Peak(uFrom) > 0.01f);
    }
}
