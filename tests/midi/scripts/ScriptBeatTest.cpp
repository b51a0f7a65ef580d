/*
 * Runs small scripts on played notes and compares what they send with expected beats, lengths and
 * event times. The first test works through a table: it feeds notes block by block into a
 * CScripted, whose transport runs with or without a cycle, and Played turns the recorded events
 * into text in hundredths of a beat, so that one text holds for four tempos and two block sizes.
 * The other tests look at event times, counts or keys instead, while the tempo glides, the metre
 * changes or a script places its own steps. A note has to be handed over before the block that
 * holds it is run.
 */
#include "midi/scripts/Scripted.h"
#include <doctest/doctest.h>
#include <cmath>
#include <map>

// What an instrument with one voice for each key plays, as "key@beat+length ", in hundredths of a beat
static std::string Played(CScripted& run, double dFramesPerBeat)
{
    struct TNote
    {
        // Both are in frames, and equal until something ends the note.
        long m_lStart, m_lEnd;
    };
    std::map<std::pair<long, int>, TNote> notes; // in the order of their beats
    // Points into the map above, whose entries stay at their addresses while it grows. A second
    // start of one key in the same hundredth of a beat takes over the entry of the first.
    std::map<int, TNote*> sounding;
    // At 120 a beat is 24000 frames, so frame 36000 gives 150. One hundredth is 240 frames there,
    // and smaller shifts can vanish in the rounding.
    const auto beats = [&](long l) { return std::lround(100.0 * double(l) / dFramesPerBeat); };
    for (auto const& e : run.m_pEventSink->m_vEvents) {
        // With one voice for each key, a new start ends the sounding note just as an end does. An
        // end for a silent key finds null and changes nothing, so a surplus end doesn't show in
        // the text.
        if (TNote*& p = sounding[e.GetData1()])
            std::exchange(p, nullptr)->m_lEnd = e.m_lTime;
        // A note that nothing ends keeps the length 0, and its key is also listed as hanging.
        if (e.Kind() == 0x90)
            sounding[e.GetData1()] = &(notes[{ beats(e.m_lTime), e.GetData1() }] = { e.m_lTime, e.m_lTime });
    }
    std::string s;
    for (auto const& [place, note] : notes)
        s += std::to_string(place.second) + "@" + std::to_string(place.first) + "+" +
             std::to_string(beats(note.m_lEnd - note.m_lStart)) + " ";
    // Null stands for a key whose last note has ended.
    for (auto const& [iKey, pNote] : sounding)
        s += pNote ? std::to_string(iKey) + " hangs " : "";
    return s;
}

TEST_CASE("Scripts are in time on the beat itself, at any tempo and wherever blocks begin")
{
    // The table, the transport and the played text count beats from 0, but beatPos and sendAtBeat
    // in the scripts count from 1. Take the notes that end where they are moved to: key 60 at 0
    // has beatPos 1, Math.ceil(1 / 2) * 2 is 2, and so it starts at 100. Its end, played at beat
    // 1, has beatPos 2, goes to 2 as well, and the text is "60@100+0".
    const struct
    {
        // A start that the script moves behind its end must not hang. Where the start is sent
        // after 1.5 beats and the end at once, the end of a key at 0 is due at 1 and the start at
        // 1.5, and the note is expected as "60@150+0".
        char const *m_pWhat, *m_pScript;
        // The beat where the cycle ends, or 0 for none. With 4 and a key at 2.5, a stroke two
        // beats later would be at 4.5, behind the cycle's end, and is left out. A stroke exactly
        // on the end is played, as the next pass begins. Sending in milliseconds isn't bound by
        // the cycle: 150000 / tempo is 2.5 beats at any tempo, and that echo comes at 5.
        double m_dCycle;
        // These beats run on through the passes: with a cycle of 2, a key at 4.5 is played half a
        // beat into the third pass. A start sent to a beat that has passed waits for the next pass
        // and takes its end along: the key at 0.3 with a cycle of 4 starts at 4 and ends at 6.
        std::vector<std::pair<int, double>> m_vNotes; // key and beat; each lasts a beat
        char const* m_pPlayed;
    } aCases[] = {
        { "ends that are sent ahead",
          "if (on) { e.send(); new NoteOff(e).sendAfterBeats(1); }",
          0.0,
          { { 60, 0 }, { 60, 1 }, { 60, 2 } },
          "60@0+100 60@100+100 60@200+100 " },
        { "an echo where the played note ends",
          "e.send(); e.sendAfterBeats(1);",
          0.0,
          { { 60, 0 }, { 62, 3 }, { 62, 4 } },
          "60@0+100 60@100+100 62@300+100 62@400+100 62@500+100 " },
        { "echoes that last until the next one",
          "e.send(); for (var i = 1; i < 4; ++i) e.sendAfterBeats(i);",
          0.0,
          { { 60, 0 } },
          "60@0+100 60@100+100 60@200+100 60@300+100 " },
        { "an echo where the cycle ends, and the played note with it",
          "e.send(); e.sendAfterBeats(1);",
          2.0,
          { { 60, 1 }, { 62, 4.5 } },
          "60@100+100 60@200+100 62@450+100 62@550+100 " },
        { "quantised notes that are in time",
          "e.sendAtBeat(Math.ceil(e.beatPos - (on ? 0 : 0.5)) + (on ? 0 : 0.5));",
          0.0,
          { { 60, 0 }, { 61, 1 }, { 62, 2 }, { 63, 2.8 } },
          "60@0+150 61@100+150 62@200+150 63@300+150 " },
        { "notes as long as the cycle",
          "if (on) { e.send(); new NoteOff(e).sendAtBeat(e.beatPos + 2); }",
          2.0,
          { { 60, 0 }, { 60, 2 }, { 60, 4 } },
          "60@0+200 60@200+200 60@400+200 " },
        { "notes that begin where the cycle ends",
          "if (on) { e.sendAtBeat(e.beatPos + 1); new NoteOff(e).sendAtBeat(e.beatPos + 1.5); }",
          2.0,
          { { 60, 0 }, { 61, 1 }, { 62, 3 } },
          "60@100+50 61@200+50 62@400+50 " },
        { "notes that end where they are moved to",
          "e.sendAtBeat(Math.ceil(e.beatPos / 2) * 2);",
          0.0,
          { { 60, 0 }, { 60, 4 } },
          "60@100+0 60@500+0 " },
        { "starts alone that are moved behind the ends",
          "if (on) e.sendAfterBeats(1.5); else e.send();",
          0.0,
          { { 60, 0 }, { 60, 3 } },
          "60@150+0 60@450+0 " },
        { "a note that is moved to the next pass",
          "e.sendAtBeat(on ? Math.floor(e.beatPos) : Math.ceil(e.beatPos));",
          4.0,
          { { 60, 0.3 } },
          "60@400+200 " },
        { "a greatest length, and an echo",
          "e.send(); if (on) new NoteOff(e).sendAfterBeats(3); e.sendAfterBeats(2);",
          0.0,
          { { 60, 0 } },
          "60@0+100 60@200+100 " },
        { "a greatest length, and another key's echo where the note ends",
          "if (e.pitch > 60) { e.pitch = 60; e.sendAfterMilliseconds(60000 / GetTimingInfo().tempo); }"
          "else { e.send(); if (on) new NoteOff(e).sendAfterBeats(3); }",
          0.0,
          { { 60, 0 }, { 62, 0 } },
          "60@0+100 60@100+100 " },
        { "a greatest length, and a short note that is moved",
          "e.sendAtBeat(Math.ceil(e.beatPos / 2) * 2); if (on) new NoteOff(e).sendAfterBeats(4);",
          0.0,
          { { 60, 0 } },
          "60@100+0 " },
        { "a greatest length, and a short note whose start alone is late",
          "if (on) { e.sendAfterBeats(1.5); new NoteOff(e).sendAfterBeats(4); } else e.send();",
          0.0,
          { { 60, 0 } },
          "60@150+250 " },
        { "two strokes for each key, the second one behind its end",
          "if (on) { e.send(); new NoteOff(e).sendAfterBeats(0.5); e.sendAfterBeats(1.5); } else e.send();",
          0.0,
          { { 60, 0 } },
          "60@0+50 60@150+0 " },
        { "a played note beside an echo of the octave below",
          "e.send(); e.pitch += 12; e.sendAfterBeats(2);",
          0.0,
          { { 60, 0 }, { 72, 0.5 } },
          "60@0+100 72@50+100 72@200+100 84@250+100 " },
        { "strings that are damped before they are struck",
          "if (on) { new NoteOff(e).send(); e.sendAfterMilliseconds(45000 / GetTimingInfo().tempo);"
          "new NoteOff(e).sendAfterBeats(2); }",
          0.0,
          { { 60, 0 }, { 62, 0 }, { 62, 0.5 } },
          "60@75+125 62@75+50 62@125+75 " },
        { "a roll that goes on when its key is up",
          "if (on) for (var i = 0; i < 3; ++i) { e.sendAfterBeats(0.75 * i);"
          " new NoteOff(e).sendAfterBeats(0.75 * i + 0.2); } else e.send();",
          0.0,
          { { 60, 0 } },
          "60@0+20 60@75+20 60@150+20 " },
        { "echoes that ring longer than their key",
          "for (var i = 0; i < 2; ++i) e.sendAfterBeats(3 * i + (on ? 0 : 1.6));",
          0.0,
          { { 60, 0 } },
          "60@0+260 60@300+260 " },
        { "keys that are damped and struck at one beat",
          "if (on) new NoteOff(e).sendAfterBeats(1.5); e.sendAfterBeats(1.5);",
          0.0,
          { { 60, 0 }, { 60, 1 } },
          "60@150+100 60@250+100 " },
        { "starts that are moved, with a length from now on",
          "if (on) { e.sendAtBeat(Math.ceil(e.beatPos / 4) * 4); new NoteOff(e).sendAfterBeats(0.5); }",
          0.0,
          { { 60, 0 } },
          "60@300+0 " },
        { "a long note, and a short one whose start is moved behind its end",
          "if (on) { e.sendAtBeat(Math.ceil(e.beatPos)); new NoteOff(e).sendAfterBeats(e.beatPos < 2 ? 3 : 0.5); }",
          0.0,
          { { 60, 0.9 }, { 60, 2.1 } },
          "60@100+160 60@300+10 " },
        { "keys that are struck later and damped now",
          "if (on) { e.sendAfterBeats(1.5); new NoteOff(e).send(); } else e.sendAfterBeats(1.5);",
          0.0,
          { { 60, 0 }, { 60, 2 } },
          "60@150+50 60@350+100 " },
        { "strokes as a key comes up, while the last one sounds",
          "if (on) e.send(); else { var n = new NoteOn(e); n.velocity = 50; new NoteOff(n).sendAfterBeats(2.5);"
          " n.sendAfterBeats(1.5); e.send(); }",
          0.0,
          { { 60, 0 }, { 60, 2 } },
          "60@0+100 60@200+50 60@250+50 60@450+100 " },
        { "chords for a script that plays one note at a time",
          "if (on) { if (this.last) new NoteOff(last).send(); last = e; e.send(); }"
          "else if (e.pitch == last.pitch) e.send();",
          0.0,
          { { 60, 0 }, { 62, 0 }, { 60, 2 }, { 62, 2 } },
          "60@0+0 62@0+100 60@200+0 62@200+100 " },
        { "starts alone that are moved behind the ends, of keys that share a pitch",
          "for (var i = 0; i < 2; ++i) { if (on) e.sendAfterBeats(1.5 * i); else e.send(); e.pitch += 2; }",
          0.0,
          { { 60, 0 }, { 62, 0 } },
          "60@0+100 62@0+100 62@150+0 64@150+0 " },
        { "an echo in beats, and a later one in milliseconds",
          "e.send(); e.sendAfterBeats(1.5); e.sendAfterMilliseconds(120000 / GetTimingInfo().tempo);",
          0.0,
          { { 60, 0 }, { 60, 1 } },
          "60@0+100 60@100+50 60@150+50 60@200+50 60@250+50 60@300+50 " },
        { "a stroke on a later beat, sent before the played note",
          "e.sendAtBeat(Math.ceil(e.beatPos / 4) * 4); e.send();",
          0.0,
          { { 60, 0 } },
          "60@0+100 60@300+0 " },
        { "ends that are sent in another order than their starts, behind a controller",
          "if (!on) { new ControlChange().send(); e.sendAfterBeats(1.5); } e.send(); if (on) e.sendAfterBeats(1.5);",
          0.0,
          { { 60, 0 } },
          "60@0+100 60@150+100 " },
        { "a stroke that the cycle leaves out, and one end for both",
          "if (on) e.sendAtBeat(e.beatPos + 2); e.send();",
          4.0,
          { { 60, 2.5 } },
          "60@250+100 " },
        { "a played note, and an echo with its end that the cycle leaves out",
          "e.send(); if (on) { e.sendAtBeat(e.beatPos + 2); new NoteOff(e).sendAtBeat(e.beatPos + 2.5); }",
          4.0,
          { { 60, 2.5 } },
          "60@250+100 " },
        { "an echo in milliseconds, and an earlier one that the cycle leaves out",
          "e.sendAtBeat(e.beatPos + 2); e.sendAfterMilliseconds(150000 / GetTimingInfo().tempo);",
          4.0,
          { { 60, 2.5 } },
          "60@500+100 " },
        { "the same, and one end for both",
          "if (on) e.sendAtBeat(e.beatPos + 2); e.sendAfterMilliseconds(150000 / GetTimingInfo().tempo);",
          4.0,
          { { 60, 2.5 } },
          "60@500+100 " },
        { "echoes that overlap, each with its end; the cycle leaves out all but the first",
          "if (on) for (var i = 1; i < 4; ++i) { e.sendAtBeat(e.beatPos + i);"
          " new NoteOff(e).sendAtBeat(e.beatPos + i + 1.5); }",
          4.0,
          { { 60, 2.5 } },
          "60@350+150 " },
        { "echoes in milliseconds that touch",
          "e.send(); for (var i = 1; i < 3; ++i) e.sendAfterMilliseconds(i * 60000 / GetTimingInfo().tempo);",
          0.0,
          { { 60, 0 } },
          "60@0+100 60@100+100 60@200+100 " },
    };
    // Eight runs for each case, with one expected text. At 120 a beat is 50 blocks of 480 frames
    // but 46.875 blocks of 512, so beats fall on the edges of blocks in some runs and inside them
    // in others. At 140 a beat has no whole number of frames, about 20571.4.
    for (auto const& c : aCases)
        for (double dTempo : { 120.0, 90.0, 128.0, 140.0 })
            for (long lFrames : { 480, 512 }) {
                CAPTURE(c.m_pWhat);
                CAPTURE(dTempo);
                CAPTURE(lFrames);
                // The case's script becomes the body of HandleMIDI, which is called for starts and
                // ends alike; "on" tells them apart.
                CScripted run("var NeedsTimingInfo = true;"
                              "function HandleMIDI(e) { var on = e instanceof NoteOn; " +
                              std::string(c.m_pScript) + " }");
                run.m_Transport.SetTempo(dTempo);
                run.m_Transport.SetCycle(0.0, c.m_dCycle);
                run.m_Transport.Play();
                // Frames in a beat, at 48000 frames a second: 32000 at 90, 22500 at 128.
                const double dBeat = 48000.0 * 60.0 / dTempo;
                // The last block ends before beat 8, so what a case expects has to be over by
                // then.
                while (run.m_lPosition < std::lround(8.0 * dBeat) - lFrames) {
                    // Ends go in before starts. Where a key is struck again on the beat on which
                    // its last note ends, the other order would end the new note at once.
                    for (int iVelocity : { 0, 100 })
                        for (auto const& [iKey, dStart] : c.m_vNotes) {
                            const long lTime = std::lround((dStart + (iVelocity ? 0.0 : 1.0)) * dBeat);
                            // The block's end is left out, so a time on an edge belongs to one
                            // block alone, the one that begins there.
                            if (lTime >= run.m_lPosition && lTime < run.m_lPosition + lFrames)
                                run.Note(lTime, iKey, iVelocity);
                        }
                    run.Run(lFrames);
                }
                CHECK(Played(run, dBeat) == c.m_pPlayed);
            }
}

TEST_CASE("Notes that a script holds by beats last as long while the tempo changes")
{
    for (double dCycle : { 0.0, 3.0 })
        for (double dPerBlock : { -0.32, 0.32 }) { // 15 a second
            CAPTURE(dCycle);
            CAPTURE(dPerBlock);
            CScripted run("var NeedsTimingInfo = true;"
                          "function HandleMIDI(e) { e.send(); new NoteOff(e).sendAfterBeats(0.9); }",
                          1024);
            run.m_Transport.SetCycle(0.0, dCycle);
            run.m_Transport.Play();
            double dTempo = 120.0, dBeat = 0.0, dStart = 0.0;
            for (int i = 0; i < 200; ++i) {
                // 50 blocks last about 1.07 seconds. Even in the slowest stretch, from 72 down to
                // 56, that is more than 1.1 beats, so a note held for 0.9 has ended before the
                // next one strikes.
                const bool bStrikes = i % 50 == 0;
                if (bStrikes) {
                    run.Note(run.m_lPosition, 60, 100);
                    dStart = dBeat;
                }
                // The tempo that the block reaches at its end, so it has to be set before the
                // block is run.
                run.m_Transport.GlideTo(dTempo + dPerBlock);
                // Leaves only the events of the coming block to be counted below.
                run.m_pEventSink->m_vEvents.clear();
                run.Run(1024);
                // The tempo changes evenly, so its mean gives the block's length in beats: 1024
                // frames at 120.16 are about 0.0427.
                const double dBlock = 1024.0 / 48000.0 / 60.0 * (dTempo + 0.5 * dPerBlock);
                dTempo += dPerBlock;
                dBeat += dBlock;
                // True for one block of each note, also if the end falls on an edge. No key is
                // released here, so the script's NoteOff is the only end there can be.
                const bool bEnds = dBeat > dStart + 0.9 && dBeat - dBlock <= dStart + 0.9;
                CHECK(run.m_pEventSink->m_vEvents.size() == size_t(bStrikes + bEnds));
            }
        }
}

TEST_CASE("Echoes last as long as their notes where a metre with other beats begins")
{
    CScripted run("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAfterBeats(2); }");
    run.m_Transport.Play();
    while (run.m_lPosition < 96000) {
        // Blocks of 480 frames reach 24000 exactly, after 50 of them; with a length that doesn't
        // divide it, the metre would never change.
        if (run.m_lPosition == 24000)
            run.m_Transport.SetMetre(6, 8);
        for (auto [lTime, iKey, iVelocity] :
             { std::tuple(18000L, 60, 100), { 30000, 60, 0 }, { 40000, 62, 100 }, { 46000, 62, 0 } })
            if (lTime >= run.m_lPosition && lTime < run.m_lPosition + 480)
                run.Note(lTime, iKey, iVelocity);
        run.Run(480);
    }
    // Key 60 starts in the old metre, where two beats are 48000 frames: 18000 becomes 66000. Its
    // end at 30000 comes when beats are only 12000 frames long, but it has to keep the delay of
    // its start and goes to 78000; with 24000 it would come at 54000, before the start. Key 62
    // lies wholly in the new metre, and both its events move by 24000.
    CHECK(run.Sent() == "64000:91,62,100 66000:91,60,100 70000:81,62,0 78000:81,60,0 ");
}

TEST_CASE("Steps between the ends of blocks are played once, with the chord that begins on them")
{
    // A step is a quarter of a beat. At 100 it is 7200 frames, exactly 15 blocks, so steps fall on
    // edges; at 90 it is 8000 frames or 16.67 blocks, and at 125 it is 5760 frames or 5.76 blocks.
    for (auto [dTempo, lFrames] : { std::pair{ 100.0, 480L }, { 90.0, 480L }, { 125.0, 1000L } }) {
        CAPTURE(dTempo);
        // The loop takes a step on the block's start and leaves one on its end to the next block,
        // so none comes twice or gets lost. The played note itself isn't sent; it only sets the
        // key, and HandleMIDI must have done so before ProcessMIDI sends the step on the same
        // beat.
        CScripted run(R"(var NeedsTimingInfo = true, key = 0;
                         function HandleMIDI(e) { key = e.pitch; }
                         function ProcessMIDI() {
                             var info = GetTimingInfo(), step = new NoteOn;
                             for (var b = Math.ceil(info.blockStartBeat * 4) / 4; b < info.blockEndBeat; b += 0.25) {
                                 step.pitch = key;
                                 step.sendAtBeat(b);
                             }
                         })",
                      1000);
        run.m_Transport.SetTempo(dTempo);
        run.m_Transport.Play();
        std::string sKeys, sExpected;
        for (int iBeat = 0; iBeat < 25; ++iBeat) {
            const long lTime = std::lround(iBeat * 48000.0 * 60.0 / dTempo);
            // Runs the blocks that end at or before the note. The note then lies in the block that
            // comes next, which must not run before it is handed over.
            while (run.m_lPosition + lFrames <= lTime)
                run.Run(lFrames);
            run.Note(lTime, iBeat, 100);
            // Four steps for each key. Beat 24 only makes the loop above play the steps up to it;
            // no block runs after that, so its own key isn't expected.
            for (int i = 0; i < 4 && iBeat < 24; ++i)
                sExpected += std::to_string(iBeat) + " ";
        }
        for (auto const& e : run.m_pEventSink->m_vEvents)
            sKeys += std::to_string(e.GetData1()) + " ";
        CHECK(sKeys == sExpected);
    }
}
