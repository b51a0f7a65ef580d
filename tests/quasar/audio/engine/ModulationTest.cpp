/*
 * Checks what the engine's modulators are worth as players, hosts and presets move them: MIDI
 * controllers, perform controls, snapshots, envelope followers, LFOs, envelopes and sequencers. In
 * many tests a Probe lets one modulator scale the output level and reads back the level that the
 * preset is shown; others look at the values in a voice, where the points of a block lie in a row
 * for one modulator after another. Since values may glide, the number of blocks run before a look
 * is part of what is tested.
 */
#include "quasar/audio/engine/EngineRig.h"
#include <doctest/doctest.h>
#include <cmath>
#include <tuple>

using namespace QuasarAudioLib2;
using doctest::Approx;

namespace {
struct ModPreset : StandInPreset
{
    float Shown(QuasarParamID id) { return Find(id)->m_fShown; }
    // Of the four controllers just the second, B, goes both ways.
    void getMidiCtrlBiPolar(bool* p) const override
    {
        for (int k = 0; k < 4; ++k)
            p[k] = k == 1;
    }

    // Snapshot k has all controls at k / 8, except for a locked one
    void getPerformControlData(TShared<float> const** ppRecords, TShared<float> const** ppVolumes,
                               TShared<bool> const** ppLocks) override
    {
        // Ten records for each of 16 controls: i / 10 is the control, i % 10 the snapshot.
        // Snapshot 2 has 2 / 8 = 0.25, and record 8 holds 0.9, which a locked control is expected
        // to keep when a snapshot is chosen.
        for (int i = 0; i < 16 * 10; ++i)
            m_aRecords[i] = i % 10 == 8 ? 0.9f : float(i % 10) / 8;
        *ppRecords = m_aRecords;
        *ppVolumes = m_aRecords;
        m_aLocks[1] = true;
        *ppLocks = m_aLocks;
    }
    void computePerformWeightsFromXY(float* pWeights, float fX, float fY) override
    {
        // The pad has two rows of four snapshots, 0 to 3 where fY is 1 and 4 to 7 where it is 0.
        // Across, a weight falls in a straight line to 0 at the next snapshot: fX = 0.5 gives 3 *
        // 0.5 = 1.5, so columns 1 and 2 share the weight equally. With fX and fY from 0 to 1 the
        // weights add up to 1.
        for (int k = 0; k < 8; ++k)
            pWeights[k] = std::max(1 - std::abs(3 * fX - float(k % 4)), 0.0f) * (k < 4 ? fY : 1 - fY);
    }
    SynthWaveform* getLfoWaveform(int) override { return getVAWaveform(0); } // falls from 1 to 0
    bool isEnvFollowerInUse(int i) override { return i == 0; }
    int getEnvFollowerType(int) override { return m_iFollowerType; }
    int getEnvFollowerSource(int) override { return m_iFollowerSource; }
    int m_iFollowerType = 0, m_iFollowerSource = 0;
    TShared<float> m_aRecords[160];
    TShared<bool> m_aLocks[16] = {};
};

// The output level is scaled by one modulator, so what it is shown at is the modulator's value from 0 to 1
struct Probe : EngineRig<ModPreset>
{
    Probe(ModType eType, int i)
    {
        ControlSignal& volume = *m_Preset.getCSParamValue(kVolume);
        // Control and depth are both at 1, so that a modulator at 0.5 shows as 0.5.
        volume.m_fValue = 1;
        volume.setSlotSelector(0, eType);
        volume.setSlotId(0, i);
        volume.setSlotDepth(0, 1);
        volume.setSlotActive(0, true);
        m_Preset.Set(kRemxRate, 1.0f);
    }
    // Sixty blocks are enough for a changed value to settle; tests that follow a glide pass their
    // own number.
    float Value(int iBlocks = 60)
    {
        Run(iBlocks);
        return m_Preset.Shown(kVolume);
    }
};
}

// Bend has 14 bits with the upper seven in data2: 127, 127 is 16383 and the top, 0, 64 is 8192 and
// the centre. Controller B at 64 has to be 0.5 as a true centre, since 64 / 127 = 0.504 would fail
// the check. 0xd1 has a channel in its low bits, where the engine expects none, so it has to be
// ignored.
TEST_CASE("Quasar engine: what players move is there as modulator")
{
    const struct
    {
        char m_aWhat[40];
        ModType m_eType;
        int m_iSource, m_iStatus, m_iData1, m_iData2, m_iChannel;
        float m_fValue;
    } aCases[] = {
        { "bend up", kModNoteProperty, kNotePitchBend, 0xe0, 127, 127, 0, 1 },
        { "no bend", kModNoteProperty, kNotePitchBend, 0xe0, 0, 64, 0, 0.5f },
        { "bend down", kModNoteProperty, kNotePitchBend, 0xe0, 0, 0, 5, 0 },
        { "pressure", kModNoteProperty, kNoteAftertouch, 0xd0, 127, 0, 0, 1 },
        { "controller A", kModMidi, 0, 0xb0, 20, 127, 0, 1 },
        { "controller B goes both ways", kModMidi, 1, 0xb0, 21, 64, 0, 0.5f },
        { "controller B at its top", kModMidi, 1, 0xb0, 21, 127, 0, 1 },
        { "another controller", kModMidi, 0, 0xb0, 22, 127, 0, 0 },
        { "no MIDI status", kModNoteProperty, kNoteAftertouch, 0xd1, 127, 0, 0, 0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Probe probe(c.m_eType, c.m_iSource);
        // The parameter is one below the controller's number: 19 listens to controller 20, and 20
        // to 21.
        probe.m_Preset.Set(kMIDICtrlA, 19);
        probe.m_Preset.Set(kMIDICtrlB, 20);
        probe.m_Preset.Set(kMidiMonoMode, 0); // all channels alike
        probe.Run();
        probe.Send(c.m_iStatus, c.m_iData1, c.m_iData2, 0, c.m_iChannel);
        CHECK(probe.Value() == Approx(c.m_fValue).scale(1));
    }
}

TEST_CASE("Quasar engine: what moves all notes goes to rest when its channel gets notes of its own")
{
    for (const bool bOwnNotes : { false, true })
        for (const auto& [eType, iSource, iStatus, fRest] :
             { std::tuple{ kModNoteProperty, int(kNotePitchBend), 0xe0, 0.5f },
               { kModNoteProperty, int(kNoteAftertouch), 0xd0, 0.0f },
               { kModMidi, 0, 0xb0, 0.0f } }) {
            Probe probe(eType, iSource);
            // Means controller 127, so that the same data bytes, 127 and 127, are full bend, full
            // pressure and this controller at its top.
            probe.m_Preset.Set(kMIDICtrlA, 126);
            probe.m_Preset.Set(kMidiMonoMode, 0);
            probe.Run();
            probe.Send(iStatus, 127, 127);
            CHECK(probe.Value() == Approx(1));
            // The event came on channel 0. With 16 that channel gets notes of its own and the
            // value has to go to rest, 0.5 for bend and 0 for the others; with 1 it has to stay.
            probe.m_Preset.Set(kMidiMonoMode, bOwnNotes ? 16 : 1);
            CHECK(probe.Value() == Approx(bOwnNotes ? fRest : 1.0f).scale(1));
        }
}

TEST_CASE("Quasar engine: a controller that is chosen counts from where it is, and the old one no longer")
{
    for (const int iMonoMode : { 0, 1 }) {
        Probe probe(kModMidi, 0);
        probe.m_Preset.Set(kMIDICtrlA, 19);
        probe.m_Preset.Set(kMidiMonoMode, iMonoMode);
        probe.NoteOn(60);
        probe.Send(0xb0, 20, 127, 0, 3);
        probe.Send(0xb0, 30, 0, 0, 15); // as hosts do on all channels
        // The last event for a controller counts, whatever its channel: 30 ends at 32, not at the
        // 0 from channel 15.
        probe.Send(0xb0, 30, 32, 0, 3);
        CHECK(probe.Value() == Approx(1));
        // Neither 0 nor 50 leads to a controller that was sent, so the value falls to 0. Going
        // back to 19 finds the 127 of controller 20 again, though it isn't sent a second time.
        for (const auto& [iChosen, fValue] :
             { std::pair{ 0, 0.0f }, { 29, 32.0f / 127 }, { 50, 0.0f }, { 19, 1.0f } }) {
            CAPTURE(iChosen);
            probe.m_Preset.Set(kMIDICtrlA, iChosen);
            CHECK(probe.Value() == Approx(fValue).scale(1));
        }
    }
}

TEST_CASE("Quasar engine: perform controls, the wheel and what it turns")
{
    // Control 16 is the wheel, and the target is what it turns: 32 is nothing, 3 the fourth
    // control upwards, 19 (16 + 3) the same one downwards. With both at 0.5 that is 0.5 + 0.5 *
    // 0.5 = 0.75 and 0.5 - 0.5 * 0.5 = 0.25. The fifth control and the wheel itself stay at 0.5.
    const struct
    {
        int m_iControl, m_iTarget;
        float m_fExpected;
    } aCases[] = { { 3, 32, 0.5f }, { 3, 3, 0.75f }, { 3, 19, 0.25f }, { 4, 3, 0.5f }, { 16, 3, 0.5f } };
    for (const auto& c : aCases) {
        Probe probe(kModPerform, c.m_iControl);
        probe.m_Preset.Set(kPerModWl, c.m_iTarget);
        // The note sounds before the controls move, so they have to glide; in the next test they
        // come together with the first note and have to jump.
        probe.NoteOn(60);
        CHECK(probe.Value(1) == Approx(0).scale(1));
        probe.m_Preset.Set(kContrl4, 0.5f);
        probe.m_Preset.Set(kContrl5, 0.5f);
        probe.m_Preset.Set(kModWheel, 0.5f);
        CHECK(probe.Value(1) < 0.2f); // within 15 ms, since a note sounds
        CHECK(probe.Value() == Approx(c.m_fExpected));
    }
}

TEST_CASE("Quasar engine: what is held when a song begins is there with its first note")
{
    Probe bend(kModNoteProperty, kNotePitchBend), wheel(kModPerform, 16), control(kModMidi, 0);
    control.m_Preset.Set(kMIDICtrlA, 19);
    // Each probe gets all three events, but its level follows just one modulator. A single block
    // has to be enough to reach the top, as no note has sounded that a jump could disturb.
    for (Probe* const p : { &bend, &wheel, &control }) {
        p->m_Preset.Set(kMidiMonoMode, 0);
        p->Run(); // events come with the second block
        p->m_Preset.Set(kModWheel, 1.0f);
        p->Send(0xe0, 127, 127);
        p->Send(0xb0, 20, 127);
        p->NoteOn(60);
        CHECK(p->Value(1) == Approx(1));
    }
}

TEST_CASE("Quasar engine: snapshots glide from where the pad is")
{
    Probe probe(kModPerform, 0);
    probe.m_Preset.Set(kRemxRate, 15.5f / 32); // a beat: half a second
    // The caller gives the control value that belongs to the pad's place, k / 8 at snapshot k;
    // nothing here works it out.
    const auto movePad = [&](float fX, float fY, float fControl) {
        probe.m_Preset.Set(kRemixX, fX);
        probe.m_Preset.Set(kRemixY, fY);
        probe.m_Preset.Set(kContrl1, fControl);
    };
    // Snapshot 2 is at fX = 2 / 3 and fY = 1 with 2 / 8 = 0.25. The event carries the snapshot
    // plus one, as 0 is the message for the pad's own place.
    const auto select = [&](int iSnapshot) { // the preset is there at once
        movePad(float(iSnapshot % 4) / 3, iSnapshot < 4 ? 1.0f : 0.0f, float(iSnapshot) / 8);
        probe.Send(0xf0, 0x7d, iSnapshot + 1);
    };
    movePad(0, 1, 0);
    CHECK(probe.Value() == 0);
    select(2);
    // The preset holds 0.25 by now, but the modulator has to start from the old 0. Halfway through
    // the beat it is near 0.125, and the last 30 blocks take it past the end of the glide, to
    // 0.25.
    CHECK(probe.Value(1) < 0.001f);
    CHECK(probe.Value(187) == Approx(0.125).epsilon(0.1));
    CHECK(probe.Value(185) == Approx(0.25).epsilon(0.1));
    CHECK(probe.Value(30) == Approx(0.25));
    movePad(0, 0, 0.5f); // by hand
    CHECK(probe.Value() == Approx(0.5));
    // The way is from 0.5 to 7 / 8 = 0.875, so the middle of the glide is (0.5 + 0.875) / 2, about
    // 0.69.
    select(7);
    CHECK(probe.Value(1) == Approx(0.5).epsilon(0.01));
    CHECK(probe.Value(187) == Approx(0.69).epsilon(0.05));
    probe.Send(0xf0, 0x7d, 0); // where the preset has the pad
    CHECK(probe.Value() == Approx(0.875));
    select(1);
    // Twenty blocks are a small part of the beat. Clearing the notes has to drop the glide, or the
    // modulator would still be on its way after the next 60 blocks instead of at 0.5.
    probe.Run(20);
    probe.m_Audio.clearNotes(&probe.m_Preset); // another sound is loaded
    movePad(0, 0, 0.5f);
    CHECK(probe.Value() == Approx(0.5));

    Probe locked(kModPerform, 1);
    locked.m_Preset.Set(kRemxRate, 0.0f);
    locked.Run();
    // Control 1 is the locked one: snapshot 2 would give it 0.25, yet the 0.9 of record 8 is
    // expected.
    locked.m_Audio.switchToSnapshot(2);
    CHECK(locked.Value() == Approx(0.9));
}

TEST_CASE("Quasar engine: envelope followers hear other modulators")
{
    Probe probe(kModEnvFollower, 0);
    probe.m_Preset.Set(kEfNum, 1);
    probe.m_Preset.m_iFollowerType = kModPerform;
    // Perform control 2 is kContrl3, which is moved below.
    probe.m_Preset.m_iFollowerSource = 2;
    probe.m_Preset.Set(kEf1Gain, 1.0f);
    probe.m_Preset.Set(kEf1Attck, 0.0f);
    probe.m_Preset.Set(kEf1Relse, 0.5f);
    probe.m_Preset.Set(kContrl3, 0.8f);
    CHECK(probe.Value() == Approx(0.8));
    probe.m_Preset.Set(kContrl3, 0.0f);
    CHECK(probe.Value(40) > 0.5f); // lets go slowly
    // With nothing left to hear, the follower has to release to 0 and not stay at its last value.
    probe.m_Preset.m_iFollowerType = kModNone;
    CHECK(probe.Value(3000) < 0.01f);
}

TEST_CASE("Quasar engine: followers reach no further than other modulators, and begin with their note")
{
    // With kModEnvFollower as its type the follower hears a sound source, 0 being A; with another
    // type it hears that modulator.
    const auto start = [](Probe& probe, int iType, int iSource) {
        probe.m_Preset.Set(kEfNum, 1);
        probe.m_Preset.Set(kPerSrcVc, 0);
        probe.m_Preset.Set(kEf1Gain, 1.0f);
        probe.m_Preset.m_iFollowerType = iType;
        probe.m_Preset.m_iFollowerSource = iSource;
    };
    // Asks for the newest voice on each call, as a later note may have another one, so a voice has
    // to exist. The pointer leads to the first follower's kQuasarBlockPoints values.
    const auto points = [](Probe& probe) {
        return probe.m_Audio.getVoices().getNewestVoice()->getModValues(kModEnvFollower);
    };
    Probe loud(kModEnvFollower, 0);
    start(loud, kModEnvFollower, 0);
    loud.m_Preset.Set(kEf1Attck, 0.0f);
    // Three notes together with the gain at 1 are there to drive the follower up; its points still
    // have to stay within 1.
    for (int iNote : { 40, 47, 52 })
        loud.NoteOn(iNote);
    for (int i = 0; i < 100; ++i) {
        loud.Run();
        CHECK(*std::max_element(points(loud), points(loud) + kQuasarBlockPoints) <= 1.0f);
    }

    Probe slow(kModEnvFollower, 0);
    start(slow, kModNoteProperty, kNoteVelocity);
    slow.m_Preset.Set(kEf1Attck, 0.5f);
    // The second note starts while the first is held with its follower up. Its own follower has to
    // begin near 0 all the same, and then rises towards its velocity, 100 / 127 = 0.79.
    for (int iNote : { 40, 47 }) {
        slow.NoteOn(iNote);
        slow.Run();
        CHECK(points(slow)[0] < 0.01f);
        slow.RunSeconds(2.0f);
        CHECK(points(slow)[0] > 0.5f);
    }
}

TEST_CASE("Quasar engine: followers let go of what has ended, as slowly as they are set to")
{
    const struct
    {
        char m_aWhat[40];
        int m_iPerSource, m_iHeard;
        // Lambdas without captures turn into plain function pointers, so the way to end the sound
        // fits into the table.
        void (*m_pEnd)(Probe&);
        bool m_bAtOnce;
    } aCases[] = {
        { "its source is switched off", 0, 0, [](Probe& p) { p.m_Preset.Set(kAOn, 0); }, false },
        { "the last note ends", 0, 0, [](Probe& p) { p.NoteOff(60); }, false },
        { "each source has its voices", 1, 0, [](Probe& p) { p.NoteOff(60); }, false },
        { "the same, of another source", 1, 1, [](Probe& p) { p.NoteOff(60); }, false },
        { "another sound is loaded", 0, 0, [](Probe& p) { p.m_Audio.clearNotes(&p.m_Preset); }, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Probe probe(kModEnvFollower, 0);
        probe.m_Preset.m_iFollowerType = kModEnvFollower;
        probe.m_Preset.m_iFollowerSource = c.m_iHeard;
        probe.m_Preset.Set(kPerSrcVc, c.m_iPerSource);
        probe.m_Preset.Set(kBOn, 1);
        probe.m_Preset.Set(kEfNum, 1);
        probe.m_Preset.Set(kEf1Gain, 1.0f);
        probe.m_Preset.Set(kEf1Attck, 0.0f);
        probe.m_Preset.Set(kEf1Relse, 0.65f); // 1.6 s
        // The note itself stops as soon as it is released, so the slow fade that is measured is
        // the follower's.
        probe.m_Preset.Set(kAhd1Sustn, 1.0f);
        probe.m_Preset.Set(kAhd1Relse, 0.0f);
        probe.NoteOn(60);
        const float fHeard = probe.Value(400);
        CHECK(fHeard > 0.5f);
        c.m_pEnd(probe);
        // After 40 blocks the value may be gone just where another sound is loaded; in the other
        // rows it must still be falling. After 4000 more it has to be below a tenth of what it
        // was.
        CHECK((probe.Value(40) < 0.01f) == c.m_bAtOnce);
        CHECK(probe.Value(4000) < 0.1f * fHeard);
    }
}

TEST_CASE("Quasar engine: where chance is to be the same, it is in each bounce, whoever looks on")
{
    struct Shell : EmptyShell
    {
        bool isTestHost() const override { return true; }
    };
    struct Preset : StandInPreset
    {
        LfoShapeMode getLfoShapeMode(int) override { return kLfoRandomHold; }
    };
    Shell shell;
    Preset preset;
    QuasarAudio audio(&shell, 48000.0f);
    preset.Set(kLfoNum, 2);
    preset.Set(kLfo1Rate, 0.8f); // of an effect
    ControlSignal& pan = *preset.getCSParamValue(kPan);
    // The pan follows the second LFO; no slot set here uses the first.
    pan.setSlotSelector(0, kModLfo);
    pan.setSlotId(0, 1);
    pan.setSlotActive(0, true);
    pan.resizeNumModulators();
    std::vector<float> avLeft[2];
    for (std::vector<float>& vLeft : avLeft) { // the second time nobody does any more
        // An editor counts as present for a while at first, so the first pass begins with somebody
        // looking on and the second doesn't. Reset has to bring chance back to the same beginning,
        // as the two outputs must agree sample by sample.
        audio.reset(48000.0f, &preset);
        for (int i = 0; i < 1500; ++i) {
            float aLeft[kQuasarBlock], aRight[kQuasarBlock];
            QuasarMidiEvent note = { .status = 0x90, .data1 = 60, .data2 = 100 };
            // The comparison serves as the number of events: 1 in blocks 1, 101, 201 and so on,
            // otherwise 0.
            audio.process(preset, kQuasarBlock, i % 100 == 1, &note, 120.0f, false, 0.0, true, nullptr, nullptr, aLeft,
                          aRight);
            vLeft.insert(vLeft.end(), aLeft, aLeft + kQuasarBlock);
        }
    }
    CHECK(avLeft[0] == avLeft[1]);
}

TEST_CASE("Quasar engine: LFOs of effects begin with their own note's phase")
{
    Probe probe(kModLfo, 0);
    probe.m_Preset.Set(kLfoNum, 1);
    // At this rate the LFO hardly moves, so its value tells its phase. The wave falls from 1 to 0:
    // velocity 30 gives phase 0.24 and a value of about 0.76, velocity 100 gives 0.79 and about
    // 0.21.
    probe.m_Preset.Set(kLfo1Rate, 0.0f);
    ControlSignal& phase = *probe.m_Preset.getCSParamValue(kLfo1Phase);
    phase.m_fValue = 0.0f;
    phase.setSlotSelector(0, kModNoteProperty);
    phase.setSlotId(0, kNoteVelocity);
    phase.setSlotDepth(0, 1.0f);
    phase.setSlotActive(0, true);
    float aValues[3];
    for (int i = 0; i < 3; ++i) {
        // The third note has the velocity of the first and has to get its value again, whatever
        // the second one did to the phase.
        probe.NoteOn(60 + i, i == 1 ? 100 : 30);
        aValues[i] = probe.Value(2);
    }
    CHECK(std::abs(aValues[1] - aValues[0]) > 0.2f);
    CHECK(aValues[2] == Approx(aValues[0]).epsilon(0.05));
}

TEST_CASE("Quasar engine: while the editor is open, a modulator is where it should be in all notes of a chord")
{
    EngineRig<> rig;
    // No slot set here uses the second envelope; it is there for the editor to show. The three
    // notes begin in the same block, so their values have to be equal and not just close.
    rig.m_Preset.Set(kAhdNum, 2);
    rig.m_Preset.Set(kAhd2Attck, 0.5f);
    for (const int iNote : { 50, 54, 57 })
        rig.NoteOn(iNote);
    rig.Run(100);
    // The last point of the second envelope, whose points follow those of the first.
    const auto Value = [](QuasarVoice* p) { return p->getModValues(kModAhdsr)[2 * kQuasarBlockPoints - 1]; };
    const auto& vVoices = rig.m_Audio.getVoices().usedVoices();
    REQUIRE(vVoices.size() == 3);
    CHECK(Value(vVoices[2]) > 0.1f);
    CHECK(Value(vVoices[0]) == Value(vVoices[2]));
}

TEST_CASE("Quasar engine: synchronised LFOs follow the song, those of voices begin with their notes")
{
    struct Preset : StandInPreset
    {
        bool isLfoSynced(int) override { return true; }
        int getLfoTrigger(int) override { return m_iTrigger; }
        SynthWaveform* getLfoWaveform(int) override { return getVAWaveform(0); } // falls from 1 to 0
        int m_iTrigger = 0;
    };
    const struct
    {
        char m_aWhat[30];
        int m_iTrigger;
        // Nine beats are 9 / 4 = 2.25 bars, so an LFO that follows the song is at phase 0.25 and
        // has fallen to 0.75. One that begins with its note is still at 1.
        float m_fFirst;
    } aCases[] = {
        { "On", 0, 1 },
        { "Off", 1, 0.75f },
        { "Voice On/Effects Off", 2, 1 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig<Preset> rig;
        rig.m_Preset.Set(kLfoNum, 1);
        rig.m_Preset.Set(kLfo1Rate, 11.5f / 31); // a bar
        rig.m_Preset.Set(kLfo1Phase, 0.3f);
        // Runs the LFO with another phase first; after clearNotes nothing of it may show in the
        // note that is measured.
        rig.NoteOn(50); // another sound
        rig.Run();
        rig.m_Audio.clearNotes(&rig.m_Preset);
        rig.m_Preset.Set(kLfo1Phase, 0.0f);
        rig.m_Preset.m_iTrigger = c.m_iTrigger;
        ControlSignal& pan = *rig.m_Preset.getCSParamValue(kPan);
        pan.setSlotSelector(0, kModLfo);
        pan.setSlotActive(0, true);
        rig.m_bRunning = true;
        rig.m_dSong = 9.0; // a quarter of it has passed
        rig.Run();
        rig.NoteOn(60);
        rig.Run();
        // Index 4 is the first LFO's last point in the block in which the note begins.
        CHECK(rig.m_Audio.getVoices().getNewestVoice()->getModValues(kModLfo)[4] == Approx(c.m_fFirst).epsilon(0.01));
    }
}

TEST_CASE("Quasar engine: steps that close the level keep it closed from the first note on")
{
    struct Preset : StandInPreset
    {
        int getSeqTrigger(int) override { return 1; } // "Off": notes don't restart it
        float getSeqStepBeats(int) override { return 4; }
        int getSeqNumSteps(int) override { return 1; }
        // Values and lengths share one number, so the single step is at 1 for its whole length.
        float* getSeqStepValues(int) override { return &m_fOpen; }
        float* getSeqStepLengths(int) override { return &m_fOpen; }
        float* getSeqStepSwings(int) override { return &m_fStraight; }
        bool* getSeqStepTies(int) override { return &m_bTied; }
        float m_fOpen = 1.0f, m_fStraight = 0.5f;
        bool m_bTied = false;
    };
    for (const ModType eType : { kModSequencer, kModArpSequencer }) {
        CAPTURE(eType);
        EngineRig<Preset> rig;
        rig.m_Preset.Set(kSeqNum, 1);
        rig.m_Preset.Set(kSeq1Attck, 0.0f);
        rig.m_Preset.Set(kSeq1Sustn, 1.0f);
        rig.m_Preset.Set(kArpMode, 1.0f / 7);
        rig.m_Preset.Set(kArpSplit, 1.0f);
        ControlSignal& level = *rig.m_Preset.getCSParamValue(kAmp);
        level.setSlotSelector(1, eType);
        // Depth 0 is what makes a step at 1 close the level. Slot 0 stays as the preset has it.
        level.setSlotDepth(1, 0.0f);
        level.setSlotActive(1, true);
        // The sequencer runs before the note comes, and the note doesn't restart it.
        rig.Run(10);
        rig.NoteOn(60);
        rig.Run(4);
        // Makes sure that the silence isn't for want of a voice. The peak is then taken from the
        // very first sample, so a short burst at the start of the note would fail, too.
        CHECK(rig.m_Audio.getVoices().getNewestVoice());
        CHECK(rig.Peak() < 0.0001f);
    }
}

TEST_CASE("Quasar engine: what is switched on while a note sounds finds its modulators where the note has them")
{
    for (const auto& [idOn, idCutoff] : { std::pair{ kF1On, kF1Cut }, { kAF1On, kAF1Cut }, { kBOn, kBAmp } }) {
        CAPTURE(idOn);
        float aLevels[2];
        // First comes the reference, switched on from the start, then the same note with the
        // switch turned half a second later. Both have to find the second envelope equally far
        // into its attack of a second.
        for (const bool bLater : { false, true }) {
            EngineRig rig;
            rig.m_Preset.Set(kAhdNum, 2);
            rig.m_Preset.Set(kAhd2Attck, 0.6f); // a second
            ControlSignal& cutoff = *rig.m_Preset.getCSParamValue(idCutoff);
            cutoff.setSlotSelector(0, kModAhdsr);
            cutoff.setSlotId(0, 1);
            cutoff.setSlotActive(0, true);
            cutoff.resizeNumModulators();
            rig.m_Preset.Set(idOn, !bLater);
            // With an editor present, modulators that nothing uses are worked out as well, which
            // would hide the case tested here.
            rig.Run(1001); // until no editor watches
            rig.NoteOn(60);
            rig.RunSeconds(0.5f);
            rig.m_Preset.Set(idOn, 1);
            rig.Run(2);
            aLevels[bLater] = rig.m_Audio.getVoices().getNewestVoice()->getModValues(kModAhdsr)[kQuasarBlockPoints];
        }
        CHECK(aLevels[0] > 0.2f);
        CHECK(aLevels[1] == Approx(aLevels[0]));
    }
}
