#include "../engine/EngineRig.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

// A sound of one oscillator, without what the engine adds for the sake of the ear
struct VoiceRig : EngineRig<>
{
    VoiceRig()
    {
        m_Preset.Set(kOutputLimiterOn, 0);
        m_Preset.Set(kAVAPhas, 0.0f);
        m_Preset.Set(kAhd1Attck, 0.0f);
    }
    // The fundamental of what has been played since a frame
    float Hz(size_t uFrom) const
    {
        int iCycles = -1;
        size_t uFirst = 0, uLast = 0;
        for (size_t i = uFrom + 1; i < m_vLeft.size(); ++i)
            if (m_vLeft[i] >= 0.0f && m_vLeft[i - 1] < 0.0f) {
                if (++iCycles == 0)
                    uFirst = i;
                uLast = i;
            }
        return iCycles > 0 ? 48000.0f * float(iCycles) / float(uLast - uFirst) : 0.0f;
    }
    float PeakOf(const std::vector<float>& v, size_t uFrom) const
    {
        float f = 0.0f;
        for (size_t i = uFrom; i < v.size(); ++i)
            f = std::max(f, std::abs(v[i]));
        return f;
    }
};

static float NoteHz(float fNote) { return 440.0f * std::exp2((fNote - 69.0f) / 12.0f); }

TEST_CASE("Quasar voice: pitch")
{
    const struct
    {
        char m_aWhat[40];
        QuasarParamID m_eParam;
        float m_fValue;
        float m_fNote;
    } aCases[] = {
        { "as played", kNoParam, 0.0f, 69.0f },
        { "tuned an octave down", kTuneCrs, 0.5f - 12.0f / 96.0f, 57.0f },
        { "fine, half a semitone", kTuneFine, 0.75f, 69.5f },
        { "the source's own tuning", kATunCrs, 0.5f + 7.0f / 96.0f, 76.0f },
        { "a bend of this key alone", kPolPB069, 0.5f + 3.0f / 24.0f, 72.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VoiceRig rig;
        if (c.m_eParam != kNoParam)
            rig.m_Preset.Set(c.m_eParam, c.m_fValue);
        rig.NoteOn(69);
        rig.Run(1000);
        CHECK(std::abs(rig.Hz(500 * kQuasarBlock) / NoteHz(c.m_fNote) - 1.0f) < 0.001f);
    }

    VoiceRig rig;
    rig.NoteOn(69);
    rig.Send(0xe0, 0, 0); // the wheel, all the way down
    rig.Run(1000);
    CHECK(std::abs(rig.Hz(500 * kQuasarBlock) / NoteHz(67.0f) - 1.0f) < 0.001f);
    rig.m_Preset.Set(kAKeyTrk, 0); // now the zone's root key
    rig.Run(1000);
    CHECK(std::abs(rig.Hz(1500 * kQuasarBlock) / NoteHz(60.0f) - 1.0f) < 0.001f);
}

TEST_CASE("Quasar voice: a note begins at its frame and ends after its release")
{
    VoiceRig first, later;
    first.NoteOn(60);
    later.Send(0x90, 60, 100, 37);
    first.Run(50);
    later.Run(50);
    for (size_t i = 0; i + 37 < first.m_vLeft.size(); ++i)
        REQUIRE(std::abs(first.m_vLeft[i] - later.m_vLeft[i + 37]) < 1e-6f);
    CHECK(later.PeakOf(later.m_vLeft, 0) > 0.05f);
    CHECK(std::abs(later.m_vLeft[36]) == 0.0f);

    later.Run(200);
    CHECK(later.m_Audio.getNumUsedVoices() == 1);
    later.NoteOff(60);
    later.RunSeconds(1.0f);
    CHECK(later.m_Audio.getNumUsedVoices() == 0);
    const size_t uEnd = later.m_vLeft.size();
    later.Run(10);
    CHECK(later.PeakOf(later.m_vLeft, uEnd) < 1e-5f);
}

TEST_CASE("Quasar voice: a voice that is taken away fades without a click")
{
    VoiceRig rig;
    rig.m_Preset.Set(kAVAPhas, 0.25f);
    rig.NoteOn(90);
    rig.Run(100);
    rig.Send(0xb0, 120, 0); // all sound off
    const size_t uFrom = rig.m_vLeft.size();
    rig.Run(8);
    CHECK(rig.PeakOf(rig.m_vLeft, uFrom + 300) < 1e-3f);
    CHECK(rig.m_Audio.getNumUsedVoices() == 0);
}

TEST_CASE("Quasar voice: pan and level")
{
    const struct
    {
        char m_aWhat[40];
        float m_fMaster, m_fSource;
        float m_fLeft, m_fRight;
    } aCases[] = {
        { "centre", 0.5f, 0.5f, 1.0f, 1.0f },
        { "right", 1.0f, 0.5f, 0.0f, 1.4125f },
        { "left by the source", 0.5f, 0.0f, 1.4125f, 0.0f },
        { "against each other", 1.0f, 0.0f, 0.0f, 0.0f },
    };
    float fCentre = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VoiceRig rig;
        rig.m_Preset.Set(kPan, c.m_fMaster);
        rig.m_Preset.Set(kAPan, c.m_fSource);
        rig.NoteOn(60);
        rig.Run(100);
        const float fLeft = rig.PeakOf(rig.m_vLeft, 3000), fRight = rig.PeakOf(rig.m_vRight, 3000);
        if (fCentre == 0.0f)
            fCentre = fLeft;
        CHECK(std::abs(fLeft / fCentre - c.m_fLeft) < 0.01f);
        CHECK(std::abs(fRight / fCentre - c.m_fRight) < 0.01f);
    }
}
