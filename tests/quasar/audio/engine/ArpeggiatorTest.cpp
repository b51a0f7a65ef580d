#include "quasar/audio/engine/EngineRig.h"
#include <doctest/doctest.h>
#include <sstream>

using namespace QuasarAudioLib2;

namespace {
enum { kUp = 1, kDown, kUpDown, kDownUp, kAsPlayed, kRandom, kChord };

struct ArpPreset : StandInPreset
{
    ArpStep* getArpStepData(int, int iPattern) override
    {
        return iPattern == kQuasarArpPatterns - 1 ? m_aLastPattern : m_aArpSteps;
    }
    bool isArpCycleReset(int) override { return m_bCycleReset; }
    int getArpTrigger(int, int) override { return m_eTrigger; }
    ArpTriggerMode m_eTrigger = kTriggerOn;
    ArpStep m_aLastPattern[kQuasarSteps];
    bool m_bCycleReset = false;
};

// Steps of an eighth of a second, half of which sounds
struct ArpRig : EngineRig<ArpPreset>
{
    explicit ArpRig(int iMode, int iOctaves = 1)
    {
        m_Preset.Set(kArpMode, float(iMode) / 7);
        m_Preset.Set(kArpOct, float(iOctaves - 1) / 3);
        m_Preset.Set(kArpSplit, 1.0f);
        m_Preset.Set(kArpLatch, 0.0f);
        m_Preset.Set(kArpSourc, 0); // the one of all sources
        m_Preset.Set(kNmVoices, 8);
        m_Preset.Set(kPlayMode, 0);
    }

    // What sounds in the middle of each pulse; "." is silence, a chord is joined by commas
    std::string Play(int iSteps)
    {
        std::ostringstream result;
        for (int i = 0; i < iSteps; ++i) {
            RunTo(m_fNow + 0.03f);
            const std::vector<int> vNotes = Notes();
            result << (i ? " " : "") << (vNotes.empty() ? "." : "");
            for (size_t k = 0; k < vNotes.size(); ++k)
                result << (k ? "," : "") << vNotes[k];
            RunTo(m_fNow + 0.095f);
        }
        return result.str();
    }
    void RunTo(float fSeconds)
    {
        m_fNow = fSeconds;
        while (float(m_vLeft.size()) / 48000 < fSeconds - 1e-4f)
            Run();
    }
    float m_fNow = 0;
};
}

TEST_CASE("Quasar arpeggiator: the order of keys")
{
    const struct
    {
        char m_aWhat[40];
        int m_iMode, m_iOctaves;
        std::vector<int> m_vKeys;
        char m_aNotes[80];
    } aCases[] = {
        { "up", kUp, 1, { 67, 60, 64 }, "60 64 67 60 64" },
        { "up two octaves", kUp, 2, { 60, 64, 67 }, "60 64 67 72 76 79 60" },
        { "down", kDown, 2, { 60, 64 }, "76 72 64 60 76" },
        { "up and down", kUpDown, 1, { 60, 64, 67 }, "60 64 67 64 60 64" },
        { "up and down two octaves", kUpDown, 2, { 60, 64, 67 }, "60 64 67 72 76 79 76 72 67 64 60 64" },
        { "up and down with one key", kUpDown, 1, { 60 }, "60 60 60 60" },
        { "down and up", kDownUp, 1, { 60, 64, 67 }, "67 64 60 64 67 64" },
        { "as played", kAsPlayed, 1, { 67, 60, 64 }, "67 60 64 67" },
        { "chord", kChord, 2, { 64, 60 }, "60,64 72,76 60,64" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        ArpRig rig(c.m_iMode, c.m_iOctaves);
        for (int iKey : c.m_vKeys)
            rig.NoteOn(iKey);
        const std::string sExpected = c.m_aNotes;
        const int iSteps = 1 + int(std::count(sExpected.begin(), sExpected.end(), ' '));
        CHECK(rig.Play(iSteps) == sExpected);
        for (int iKey : c.m_vKeys)
            rig.NoteOff(iKey);
        CHECK(rig.Play(2) == ". .");
    }
}

TEST_CASE("Quasar arpeggiator: keys that come and go, pedal, latch and split")
{
    ArpRig rig(kUp);
    rig.NoteOn(64);
    rig.NoteOn(67);
    CHECK(rig.Play(1) == "64");
    rig.NoteOn(60); // below those that had their turn
    CHECK(rig.Play(3) == "67 60 64");
    rig.Pedal(true);
    rig.NoteOff(67);
    CHECK(rig.Play(3) == "67 60 64");
    rig.Pedal(false);
    CHECK(rig.Play(4) == "67 60 64 60"); // the first one had begun

    rig.m_Preset.Set(kArpLatch, 0.5f); // until others come
    rig.Run(12);
    rig.NoteOff(60);
    rig.NoteOff(64);
    CHECK(rig.Play(9) == "64 60 64 60 64 60 64 60 64");
    rig.NoteOn(70);
    rig.NoteOff(70);
    CHECK(rig.Play(3) == "70 70 70");
    rig.m_Preset.Set(kArpLatch, 0.0f);
    CHECK(rig.Play(2) == ". .");

    rig.m_Preset.Set(kArpSplit, 59.0f / 127); // higher keys are played as they are
    rig.Run();
    rig.NoteOn(72);
    rig.NoteOn(50);
    rig.NoteOn(55);
    CHECK(rig.Play(3) == "50,72 55,72 50,72");
    rig.m_Preset.Set(kArpMode, 0.0f); // all keys go over to plain voices, and back
    CHECK(rig.Play(1) == "50,55,72");
    rig.m_Preset.Set(kArpMode, 1 / 7.0f);
    rig.Play(1);
    CHECK(rig.Play(2) == "55,72 50,72");
    rig.Send(0xb0, 123, 0);
    CHECK(rig.Play(2) == ". .");
}

TEST_CASE("Quasar arpeggiator: a key that comes up while it is switched off doesn't hang")
{
    for (int iBlocks = 0; iBlocks < 12; ++iBlocks) { // the switch takes some
        CAPTURE(iBlocks);
        ArpRig rig(kUp);
        rig.NoteOn(60);
        rig.Run(10);
        rig.m_Preset.Set(kArpMode, 0.0f);
        rig.Run(iBlocks);
        rig.NoteOff(60);
        rig.Run(20);
        CHECK(rig.Notes().empty());
    }
}

TEST_CASE("Quasar arpeggiator: latched keys end when the split leaves them behind")
{
    ArpRig rig(kUp);
    rig.m_Preset.Set(kArpLatch, 1.0f);
    rig.Run();
    rig.NoteOn(60);
    rig.NoteOn(72);
    rig.Run();
    rig.NoteOff(72);
    rig.Run();
    rig.m_Preset.Set(kArpSplit, 65.0f / 127);
    rig.RunTo(0.25f);
    CHECK(rig.Play(3) == "60 60 60");
}

TEST_CASE("Quasar arpeggiator: steps transpose, tie and rest")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_aArpSteps[1].Tune = 0.5f + 7 / 96.0f;
    rig.m_Preset.m_aArpSteps[2].Amp = 0;
    rig.m_Preset.m_aArpSteps[3].Amp = 0.5f;
    rig.NoteOn(60, 100);
    CHECK(rig.Play(5) == "60 67 . 60 60");
    rig.m_Preset.m_aArpSteps[0].Tie = true; // goes over into the second step's pitch
    CHECK(rig.Play(3) == "67 . 60");
    rig.RunTo(rig.m_fNow + 0.1f); // beyond the gate's length
    CHECK(rig.Notes() == std::vector<int>{ 60 });
    rig.RunTo(rig.m_fNow + 0.05f);
    CHECK(rig.Notes() == std::vector<int>{ 67 });
}

TEST_CASE("Quasar arpeggiator: a tied note ends when the pattern begins anew")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_bCycleReset = true;
    rig.m_Preset.m_aArpSteps[3].Tie = true;
    rig.NoteOn(60);
    rig.NoteOn(64);
    rig.RunTo(1.53f);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
}

TEST_CASE("Quasar arpeggiator: a pattern that was chosen in silence plays from the first key on")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_aLastPattern[0].Tune = 0.5f + 7 / 96.0f;
    rig.NoteOn(60);
    rig.Run(12);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.m_Preset.Set(kArpCur, 1.0f);
    rig.Run(20);
    rig.NoteOn(60);
    rig.Run(2);
    CHECK(rig.Notes() == std::vector<int>{ 67 });
}

TEST_CASE("Quasar arpeggiator: waits for the next beat of a song that was started after the instrument")
{
    ArpRig rig(kUp);
    rig.m_Preset.m_eTrigger = kTrigger4th;
    rig.Run(20);
    rig.m_bRunning = true;
    rig.m_dSong = 3.2;
    rig.Run();
    rig.NoteOn(60); // 400 ms before the beat
    rig.RunSeconds(0.38f);
    CHECK(rig.Notes().empty());
    rig.RunSeconds(0.04f);
    CHECK(rig.Notes() == std::vector<int>{ 60 });
}
