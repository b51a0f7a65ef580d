/*
 * Small scripts are run inside a MIDI plug-in, and what leaves it is compared with expected text.
 * A case builds a CScripted, hands it events at frame numbers, runs blocks of frames, and then
 * reads Sent(), which also empties the list of events, and often Console(). Time is counted at 48
 * kHz and 120 beats a minute, so a beat is 24000 frames and a millisecond 48. Blocks run on the
 * test's own thread deliver at once; cases that need a live audio thread start one, and hold the
 * script's lock to play a busy main thread. Settings, parameters, the console, the editor and the
 * ready-made processors are tested in the same way towards the end.
 */
#include "midi/scripts/Scripted.h"
#include "platform/Clocks.h"
#include "platform/Preferences.h"
#include <doctest/doctest.h>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstring>
#include <thread>

// The patience is static, so it holds for the engines of the whole program while an object of this
// type lives. The destructor puts back kPatience and not the value it found, so an inner object
// would also end the effect of an outer one.
struct TImpatience // scripts that hang are stopped sooner
{
#if defined(__SANITIZE_THREAD__) // others are slow in checked builds, here most of all
    // This is asked first, so a build with both the sanitizer and VXDSP_DEBUG gets the longer
    // time.
    TImpatience() { CScriptEngine::s_dPatience = 2.0; }
#elif defined(VXDSP_DEBUG)
    TImpatience() { CScriptEngine::s_dPatience = 0.5; }
#else
    TImpatience() { CScriptEngine::s_dPatience = 0.1; }
#endif
    ~TImpatience() { CScriptEngine::s_dPatience = kPatience; }
};

// Sent() writes an event as frame, kind as a hex digit, channel counted from 1 in decimal, and the
// two data bytes. A raw 0x91 at frame 10 is thus "10:92,60,1", 0xEF ends up as E16, and the system
// message 0xF8, whose low digit is 8, as F9.
TEST_CASE("Scripts change what comes in")
{
    // As soon as a script has a HandleMIDI, what it doesn't send is lost, notes and controllers
    // alike, so passing things on takes this much.
    constexpr char kPass[] = "function HandleMIDI(e) { e.send(); }";
    // The status is the raw byte with its channel counted from 0, while scripts and the expected
    // text count from 1.
    struct TIn
    {
        uint8_t m_uStatus;
        int m_iData1, m_iData2;
    };
    const struct
    {
        // Some numbers behind the cases: 300 written to a data byte reads back as 300 - 256 = 44,
        // -1 as 255, and 60.9 is cut to 60. A velocity of 200 is kept until it is halved, hence
        // 100 and not 63. The bend bytes 0 and 96 make 96 * 128 - 8192 = 4096, which is half of
        // the way up.
        char const *m_pWhat, *m_pScript;
        std::vector<TIn> m_vIn;           // at frame 10
        // Sent text has to match in full, order included, while for the console a part is enough.
        // In the case with milliseconds, 5 ms are 240 frames, so the copy leaves at 10 + 240 =
        // 250, and a negative delay counts as none: that one leaves at 10.
        char const *m_pSent, *m_pConsole; // the console holds this
    } aCases[] = {
        { "without HandleMIDI everything passes",
          "var x",
          { { 0x91, 60, 1 }, { 0xE1, 5, 70 } },
          "10:92,60,1 10:E2,5,70 ",
          "success" },
        { "all kinds pass unchanged",
          kPass,
          { { 0x90, 60, 9 },
            { 0x80, 60, 3 },
            { 0xA2, 1, 2 },
            { 0xB3, 7, 8 },
            { 0xC4, 9, 0 },
            { 0xD5, 6, 0 },
            { 0xEF, 1, 2 } },
          "10:91,60,9 10:81,60,3 10:A3,1,2 10:B4,7,8 10:C5,9,0 10:D6,6,0 10:E16,1,2 ",
          "" },
        { "a note-on of velocity 0 is a note-off",
          "function HandleMIDI(e) { Trace(e instanceof NoteOff); e.send(); }",
          { { 0x90, 60, 0 } },
          "10:81,60,64 ",
          "true" },
        { "system messages pass, and come as null",
          "function HandleMIDI(e) { Trace(e); }",
          { { 0xF8, 0, 0 } },
          "10:F9,0,0 ",
          "null" },
        { "classes, copies and properties",
          "function HandleMIDI(e) { var n = new NoteOn(e); n.pitch += 12; n.velocity = 200; n.velocity /= 2; n.channel "
          "= 3;"
          " Trace([n instanceof Note, e.status, new Note instanceof NoteOn, e.beatPos].join()); n.send(); }",
          { { 0x95, 40, 1 } },
          "10:93,52,100 ",
          "true,144,true,0" },
        { "numbers are cut to bytes",
          "function HandleMIDI(e) { e.data1 = 300; var a = e.data1; e.data1 = -1; Trace(a + ',' + e.data1); e.data1 = "
          "60.9; e.send(); }",
          { { 0xB0, 1, 1 } },
          "10:B1,60,1 ",
          "44,255" },
        { "bends have a sign",
          "function HandleMIDI(e) { Trace(String(e)); e.value = -8192; e.send(); }",
          { { 0xE0, 0, 96 } },
          "10:E1,0,0 ",
          "value:4096 [+50%]" },
        { "milliseconds count from the event",
          "function HandleMIDI(e) { SendMIDIEventAfterMilliseconds(e, 5); e.sendAfterMilliseconds(-5) }",
          { { 0x90, 60, 9 } },
          "10:91,60,9 250:91,60,9 ",
          "" },
        { "what is malformed stays",
          "function HandleMIDI(e) { e.sendAfterMilliseconds(NaN); e.sendAfterMilliseconds(1/0); e.channel = 17; "
          "e.send(); SendMIDIEventNow(5); SendMIDIEventNow(); }",
          { { 0x90, 60, 9 } },
          "",
          "few arguments\n" },
        { "beats need the song",
          "function HandleMIDI(e) { e.sendAfterBeats(1); }",
          { { 0x90, 60, 9 } },
          "",
          "hint: add 'var NeedsTimingInfo = true'" },
        { "an exception is told, and doesn't stop the script",
          "function HandleMIDI(e)\n{\n e.send();\n nothing.x;\n}",
          { { 0x90, 1, 1 }, { 0x90, 2, 2 } },
          "10:91,1,1 10:91,2,2 ",
          "Exception calling HandleMIDI() function:\n[JS Exception] ReferenceError: Can't find variable: nothing "
          "line:4" },
        { "what is promised comes at once",
          "function HandleMIDI(e) { Promise.resolve(e).then(function(x) { x.pitch = 5; x.send(); }); e.send(); }",
          { { 0x90, 60, 9 } },
          "10:91,60,9 10:91,5,9 ",
          "" },
        { "arrays of numbers work, but not one that takes gigabytes",
          "function HandleMIDI(e) { var a = new Uint8Array([1, 2]); e.pitch = a[1] + (a instanceof Uint8Array); "
          "e.send(); "
          "new Uint8Array(4e9).sort(); }",
          { { 0x90, 60, 9 } },
          "10:91,3,9 ",
          "RangeError: Out of memory line:0" },
        { "a huge array's size may be an object",
          "function HandleMIDI(e) { e.send(); new ArrayBuffer({ valueOf: function() { return 1e8; } }); }",
          { { 0x90, 60, 9 } },
          "10:91,60,9 ",
          "RangeError: Out of memory line:0" },
        { "how far an array may grow is read once",
          "function HandleMIDI(e) { var n = 0; var most = { get maxByteLength() { return n++ ? 1e9 : 8; } }; "
          "e.pitch = new ArrayBuffer(8, most).maxByteLength; e.send(); }",
          { { 0x90, 60, 9 } },
          "10:91,8,9 ",
          "" },
        { "names of notes and controllers",
          "function HandleMIDI(e) { Trace(String(e)); }",
          { { 0xB0, 64, 127 } },
          "",
          "[ControlChange channel:1 number:64 [Sustain] value:127]" },
        { "a target's long name is cut between letters",
          "function HandleMIDI(e) { var t = new TargetEvent; t.value = 1;"
          " t.target = 'Our ' + 'Gr\u00F6\u00DFe '.repeat(9); t.trace(); }",
          { { 0xB0, 1, 1 } },
          "",
          "\u00DFe Gr value:1" },
        { "parameters can be read as soon as they are made",
          "var PluginParameters = []; function HandleMIDI(e) { PluginParameters = [61, 62].map(function(pitch) {"
          " return { name: 'K' + pitch, maxValue: 127, defaultValue: pitch }; }); UpdatePluginParameters();"
          " [0, 1, 'K62', 2].forEach(function(i) { e.pitch = GetParameter(i); e.send(); }); }",
          { { 0x90, 1, 9 } },
          "10:91,61,9 10:91,62,9 10:91,62,9 10:91,0,9 ",
          "GetParameter() called with an argument that is neither" },
        { "and for as long as they are there",
          "var PluginParameters = [61, 62].map(function(pitch) {"
          " return { name: 'K' + pitch, maxValue: 127, numberOfSteps: 127, defaultValue: pitch }; });"
          "function HandleMIDI(e) { PluginParameters.pop(); UpdatePluginParameters();"
          " [0, 1, 'K62'].forEach(function(i) { e.pitch = GetParameter(i); e.send(); }); }",
          { { 0x90, 1, 9 } },
          "10:91,61,9 10:91,62,9 10:91,62,9 ",
          "" },
        { "what stood before the failure counts",
          "function HandleMIDI(e) { e.number = 5; e.send(); }\nfail;",
          { { 0xB0, 64, 127 } },
          "10:B1,5,127 ",
          "Script failed to evaluate:\n[JS Exception]" },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWhat);
        // A new plug-in for each case, so that no script, sounding note or console text is left
        // from the case before.
        CScripted run(c.m_pScript);
        for (TIn const& in : c.m_vIn)
            run.Send(10, in.m_uStatus, in.m_iData1, in.m_iData2);
        // One block has to hold everything that is expected: the latest event is due at frame 250,
        // well before 512.
        run.Run(512);
        CHECK(run.Sent() == c.m_pSent);
        run.Idle();
        const std::string sConsole = run.Console();
        CAPTURE(sConsole);
        CHECK(Has(sConsole, c.m_pConsole));
    }
}

// Scripts count beats from 1, so beat b lies at frame (b - 1) * 24000. The transport's own calls,
// SetCycle() and JumpTo(), count from 0 instead: JumpTo(8.0) goes to frame 192000, which is beat 9
// for a script.
TEST_CASE("What is due at a beat leaves at its frame, whatever the blocks")
{
    // At 120 a minute and 48 kHz a quarter note lasts 24000 frames
    constexpr char kScript[] = R"(var NeedsTimingInfo = true;
        function HandleMIDI(e) {
            e.send();
            if (!(e instanceof NoteOn)) return;
            var off = new NoteOff(e);
            off.sendAfterBeats(1 / 3);
            e.pitch = 1; e.sendAtBeat(2.25);
            e.pitch = 2; e.sendAtBeat(e.beatPos + 0.5);
        }
        var last = 0;
        function ProcessMIDI() {
            var info = GetTimingInfo();
            if (info.playing && info.blockStartBeat < 3 && info.blockEndBeat >= 3) {
                var on = new NoteOn; on.pitch = 3; on.sendAtBeat(3);
            }
        })";
    // The lengths in a list are used in turn, over and over. The uneven ones put beats and events
    // at ever different places within a block, and 4800, the longest, is also what the plug-in is
    // made with below.
    for (const std::vector<long>& vBlocks : { std::vector<long>{ 512 }, { 64 }, { 7, 441, 100, 1 }, { 4800 } }) {
        CAPTURE(vBlocks[0]);
        CScripted run(kScript, 4800);
        run.m_Transport.Play();
        for (long b = 0; run.m_lPosition < 60000; ++b) {
            const long lFrames = vBlocks[size_t(b) % vBlocks.size()];
            // The interval is half open, so exactly one block takes the note, whatever the lengths
            // are. It has to be handed over before that block is run.
            if (run.m_lPosition <= 1000 && run.m_lPosition + lFrames > 1000)
                run.Note(1000, 60, 100);
            if (run.m_lPosition <= 48010 && run.m_lPosition + lFrames > 48010)
                run.Send(48010, 0xB0, 7, 9); // in the same block as beat 3
            run.Run(lFrames);
        }
        // The note at 1000 has beatPos 1 + 1000 / 24000. A third of a beat later is 1000 + 8000 =
        // 9000, half a beat later 13000, beat 2.25 is 1.25 * 24000 = 30000 and beat 3 is 48000.
        // The events were sent in another order than this, so they have to be sorted by frame, and
        // the controller at 48010 must stay behind the note of beat 3.
        CHECK(run.Sent() == "1000:91,60,100 9000:81,60,100 13000:91,2,100 30000:91,1,100 48000:91,3,100 48010:B1,7,9 ");
    }
}

TEST_CASE("Notes that end by beats end when the song stops, jumps or cycles")
{
    constexpr char kScript[] = "var NeedsTimingInfo = true;"
                               "function HandleMIDI(e) { e.send(); new NoteOff(e).sendAfterBeats(1); }";
    // The change is offered twice: as stage 0 before the note, and as stage 1 after ten blocks, at
    // frame 4800. A callback does its work at one of them and nothing at the other. In total 110 *
    // 480 = 52800 frames are run, enough for an end that is due at 24100.
    const auto play = [&](auto&& change) {
        CScripted run(kScript);
        // A cycle whose ends are equal doesn't repeat anything, so the song runs straight on
        // unless a callback sets another one.
        run.m_Transport.SetCycle(0.0, 0.0);
        run.m_Transport.Play();
        change(run, 0);
        run.Note(100, 60, 100);
        for (int i = 0; i < 10; ++i)
            run.Run(480);
        change(run, 1);
        for (int i = 0; i < 100; ++i)
            run.Run(480);
        return run.Sent();
    };
    CHECK(play([](CScripted&, int) {}) == "100:91,60,100 24100:81,60,100 ");
    // The song stops at 4800, long before the end at 24100. The note is ended at the first frame
    // of the next block, because the beat that it waits for may not come. The cast gives both
    // branches of the conditional the type void.
    CHECK(play([](CScripted& run, int i) { i ? run.m_Transport.Stop() : (void)0; }) == "100:91,60,100 4800:81,60,100 ");
    // The jump goes to 8 * 24000 = 192000, and that is the frame at which the note ends. The frame
    // count follows such a jump.
    CHECK(play([](CScripted& run, int i) { i ? run.m_Transport.JumpTo(8.0) : (void)0; }) ==
          "100:91,60,100 192000:81,60,100 ");
    // In a song that stands still from the start, beats are still counted at the tempo, so the end
    // comes at its usual time.
    CHECK(play([](CScripted& run, int i) { i ? (void)0 : run.m_Transport.Stop(); }) ==
          "100:91,60,100 24100:81,60,100 ");
    // The cycle lasts 12000 frames and the note 24000, so it sounds across the cycle's end without
    // being cut. Unlike a jump, the cycle doesn't set the frame count back: it goes on to 24100.
    CHECK(play([](CScripted& run, int i) { i ? (void)0 : run.m_Transport.SetCycle(0.0, 0.5); }) ==
          "100:91,60,100 24100:81,60,100 ");

    // An echo that waits behind the cycle's end doesn't begin in a song that has stopped before
    CScripted echo("var NeedsTimingInfo = true; function HandleMIDI(e) { e.send(); e.sendAfterBeats(1); }");
    // The cycle is 48000 frames long. The echo of the note at 36000 is due at 60000, in the second
    // pass, and the song stops at 54000, so the echo has to be dropped.
    echo.m_Transport.SetCycle(0.0, 2.0);
    echo.m_Transport.Play();
    // Blocks of 500 frames hit 36000 and 54000 exactly, which the comparisons for equality below
    // depend on. Running up to 96000 leaves time for a wrong echo to show.
    while (echo.m_lPosition < 96000) {
        if (echo.m_lPosition == 36000)
            echo.Note(36000, 60, 100);
        if (echo.m_lPosition == 54000)
            echo.m_Transport.Stop();
        echo.Run(500);
    }
    CHECK(echo.Sent() == "36000:91,60,100 ");
    // Those that are on their way as the song starts end, too
    CScripted early("var NeedsTimingInfo = true;"
                    "function HandleMIDI(e) { e.send(); e.sendAfterBeats(1); e.sendAfterBeats(2); }");
    // The key goes down while the song stands still, comes up while it plays, and the song stops
    // again before the echoes. The echoes begin all the same at 24000 and 48000, so the ends at
    // 500 + 24000 and 500 + 48000 have to be kept too, or the notes would hang.
    early.m_Transport.Stop();
    early.Note(0, 60, 100);
    early.Run(500);
    early.m_Transport.Play();
    // Note() with velocity 0 is a key that comes up: it leaves as 81,60,0.
    early.Note(500, 60, 0);
    early.Run(500);
    early.m_Transport.Stop();
    while (early.m_lPosition < 60000)
        early.Run(500);
    CHECK(early.Sent() == "0:91,60,100 500:81,60,0 24000:91,60,100 24500:81,60,0 48000:91,60,100 48500:81,60,0 ");

    // A short one that is moved to the cycle's end ends there, also when its key comes up in the block that jumps
    CScripted quantised("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAtBeat(Math.ceil(e.beatPos)); }");
    // The cycle ends at frame 24000, which is beat 2. At 23400 and 23700 beatPos is 1.975 and
    // 1.9875, and both are rounded up to 2. So start and end fall on one frame, the very frame of
    // the jump, and have to leave in the order in which they were sent.
    quantised.m_Transport.SetCycle(0.0, 1.0);
    quantised.m_Transport.Play();
    quantised.Note(23400, 60, 100);
    quantised.Note(23700, 60, 0);
    while (quantised.m_lPosition < 48000)
        quantised.Run(500);
    CHECK(quantised.Sent() == "24000:91,60,100 24000:81,60,0 ");

    // A key may go down twice before it comes up
    const auto playKey = [](char const* pScript, std::vector<std::pair<double, int>> const& vBeats) {
        // The argument is the body of HandleMIDI. The cycle is 96000 frames long and one and a
        // half passes are played, so strokes near its end can have echoes in the next pass.
        CScripted run("var NeedsTimingInfo = true; function HandleMIDI(e) { " + std::string(pScript) + " }");
        run.m_Transport.SetCycle(0.0, 4.0);
        run.m_Transport.Play();
        while (run.m_lPosition < 144000) {
            // These beats count from 0, unlike those in scripts: 3.5 is frame 84000. Each block
            // looks through the whole list and takes what falls into its own 500 frames, so a
            // stroke is handed over once, also when two of them share a block.
            for (auto [dBeat, iVelocity] : vBeats)
                if (const long l = std::lround(dBeat * 24000.0); l >= run.m_lPosition && l < run.m_lPosition + 500)
                    run.Note(l, 60, iVelocity);
            run.Run(500);
        }
        // In the first use below, the stroke at 3.5 asks for an echo at beat 5.5, behind the
        // cycle's end at beat 5, and it is left out. The first key-up, at 102000, then has no echo
        // to end, so its own copy at 126000 must go as well. If it were sent, it would cut the
        // echo that began at 120000, whose end is due at 132000.
        return run.Sent();
    };
    // Each stroke has its own end, also where the cycle leaves out the first one's echo
    CHECK(playKey("e.send(); e.sendAtBeat(e.beatPos + 1);", { { 3.5, 90 }, { 4.0, 100 }, { 4.25, 0 }, { 4.5, 0 } }) ==
          "84000:91,60,90 96000:91,60,100 102000:81,60,0 108000:81,60,0 120000:91,60,100 132000:81,60,0 ");
    // Where it comes up only once, the strokes after that still have theirs
    CHECK(playKey("e.sendAtBeat(Math.ceil(e.beatPos));",
                  { { 0.1, 90 }, { 0.2, 90 }, { 0.6, 0 }, { 1.1, 100 }, { 1.6, 0 } }) ==
          "24000:91,60,90 24000:91,60,90 24000:81,60,0 48000:91,60,100 48000:81,60,0 ");
    // In a legato line of one pitch, each note ends a moment after the next one begins
    std::vector<std::pair<double, int>> vLegato = { { 0.1, 90 } };
    // Adds a note shortly after each of the beats 1 to 3, and 0.05 beats later the key-up of the
    // note before. For i = 1 that is a start at 1.1 * 24000 = 26400 and an end at 27600.
    for (int i : { 1, 2, 3 })
        vLegato.insert(vLegato.end(), { { i + 0.1, 90 + i }, { i + 0.15, 0 } });
    vLegato.push_back({ 3.5, 0 });
    // Starts wait for the next quarter of a beat and ends pass at once. The second note, played at
    // 26400, waits until 30000, so the end at 27600 arrives when the script has already sent that
    // start. It has to end the first note, which sounds, and not the one that is still waiting.
    CHECK(playKey("if (e instanceof NoteOn) e.sendAtBeat(Math.ceil(e.beatPos * 4) / 4); else e.send();", vLegato) ==
          "6000:91,60,90 27600:81,60,0 30000:91,60,91 51600:81,60,0 54000:91,60,92 75600:81,60,0 78000:91,60,93 "
          "84000:81,60,0 ");

    // An echo that the song has left out: its end isn't for a key that is held at its pitch
    CScripted lower("var NeedsTimingInfo = true;"
                    "function HandleMIDI(e) { e.send(); if (e.pitch > 60) { e.pitch = 60; e.sendAfterBeats(1); } }");
    // Key 62 sends itself and an echo one beat later at pitch 60. Key 60 is then held by hand, so
    // two different notes share that pitch.
    lower.m_Transport.Play();
    lower.Note(0, 62, 100);
    lower.Note(100, 60, 100);
    lower.Run(500);
    // Stopping here drops the start of the echo at 24000. The end that key 62 sends for it
    // afterwards must vanish too, because at pitch 60 it could hit the key that is held by hand.
    lower.m_Transport.Stop();
    lower.Note(500, 62, 0);
    lower.Note(600, 60, 0);
    while (lower.m_lPosition < 48000)
        lower.Run(500);
    CHECK(lower.Sent() == "0:91,62,100 100:91,60,100 500:81,62,0 600:81,60,0 ");

    // An end may be sent before its start: it goes with that where the song stops, and the next note has its own
    CScripted reversed("var NeedsTimingInfo = true; function HandleMIDI(e) {"
                       " if (e instanceof NoteOn) { new NoteOff(e).sendAfterBeats(1); e.sendAfterBeats(0.5); } }");
    // Each note sends its end first, for one beat later, and its start second, for half a beat
    // later.
    while (reversed.m_lPosition < 96000) {
        const long l = reversed.m_lPosition;
        // The song stands still for the block that begins at 1000 and plays in the others. The
        // first note's start at 12000 and end at 24000 are dropped together. If its end were left
        // over, it might be taken for one of the next note, which starts at 36000 and ends at
        // 48000.
        l == 1000 ? reversed.m_Transport.Stop() : reversed.m_Transport.Play();
        if (l == 0 || l == 24000 || l == 60000)
            reversed.Note(l, 60, 100);
        reversed.Run(500);
    }
    CHECK(reversed.Sent() == "36000:91,60,100 48000:81,60,100 72000:91,60,100 84000:81,60,100 ");

    // By milliseconds it takes them, wherever the song goes
    CScripted jumping("function HandleMIDI(e) { e.send(); new NoteOff(e).sendAfterMilliseconds(10); }");
    // Ten milliseconds are 480 frames. The note begins at 192480, and 240 of them pass before the
    // song goes back to 0, so the other 240 are counted from there and the end leaves at frame
    // 240.
    jumping.m_Transport.Play();
    jumping.m_Transport.JumpTo(8.0);
    jumping.Run(480);
    jumping.Note(jumping.m_lPosition, 60, 100);
    jumping.Run(240);
    jumping.m_Transport.JumpTo(0.0);
    jumping.Run(480);
    CHECK(jumping.Sent() == "192480:91,60,100 240:81,60,100 ");
    // What waits for the script stays in front of what comes after the jump
    jumping.Shell().UpdateFromScript("var x", false);
    jumping.m_Transport.JumpTo(8.0);
    jumping.Run(480);
    // Holding the lock keeps the script from the block, so the note at 192480 has to wait. REQUIRE
    // ends the case if the lock can't be had, since without it nothing would wait.
    REQUIRE(jumping.Shell().TryLock());
    jumping.Note(jumping.m_lPosition, 60, 100);
    jumping.Run(480);
    jumping.Shell().Unlock();
    // The waiting note carries a frame from before the jump, far behind the new position. It
    // leaves at the first frame of the next block, 0, and thus still in front of its end at 5.
    // Sorting by the old number would turn them round.
    jumping.m_Transport.JumpTo(0.0);
    jumping.Note(5, 60, 0);
    jumping.Run(480);
    CHECK(jumping.Sent() == "0:91,60,100 5:81,60,0 ");
    // So is one that a script remembers
    CScripted remembering("var NeedsTimingInfo = true, last; function HandleMIDI(e) { if (e instanceof NoteOn) {"
                          " if (last) new NoteOff(last).send(); last = e; e.send(); } }");
    remembering.m_Transport.Play();
    remembering.m_Transport.JumpTo(8.0);
    // Between the two notes the song goes from 192480 back to 0 and plays up to 480. The NoteOff
    // made from the remembered note has the old time in it, but send() means now: it has to leave
    // at 480, in front of the new note.
    for (auto [lTime, iKey] : { std::pair{ 192100L, 60 }, { 480L, 64 } }) {
        remembering.Note(lTime, iKey, 100);
        remembering.Run(480);
        remembering.m_Transport.JumpTo(0.0);
        remembering.Run(480);
    }
    CHECK(remembering.Sent() == "192100:91,60,100 480:81,60,100 480:91,64,100 ");
    // An end that a script has kept since before the jump isn't for the note that begins there
    CScripted keeping(R"(var NeedsTimingInfo = true, ends = [];
                         function ProcessMIDI() {
                             var info = GetTimingInfo(), beat = Math.ceil(info.blockStartBeat);
                             if (beat < info.blockEndBeat) {
                                 new NoteOn().sendAtBeat(beat);
                                 ends.push(beat + 0.5);
                             }
                             while (ends[0] < info.blockEndBeat)
                                 new NoteOff().sendAtBeat(ends.shift());
                         })");
    // The first note begins at frame 0, and the script keeps 1.5 as the beat of its end. After the
    // jump to beat 9, that end is sent together with the new note, for a beat that lies far
    // behind. The jump has ended the first note at 192000, so this late end is for nothing that
    // sounds, and the new note lasts until beat 9.5, at 204000.
    keeping.m_Transport.Play();
    keeping.Run(480);
    keeping.m_Transport.JumpTo(8.0);
    for (int i = 0; i < 30; ++i)
        keeping.Run(480);
    CHECK(keeping.Sent() == "0:91,60,100 192000:81,60,64 192000:91,60,100 204000:81,60,64 ");
    // A key that is held while the song goes back is let go when it is
    jumping.m_Transport.JumpTo(8.0);
    // In the first round the key goes down just before the jump back, and in the second it comes
    // up at 480. The jump itself must not end the note, as a held key has its end still to come.
    for (auto [lTime, iVelocity] : { std::pair{ 192100L, 100 }, { 480L, 0 } }) {
        jumping.Note(lTime, 60, iVelocity);
        jumping.Run(480);
        jumping.m_Transport.JumpTo(0.0);
        jumping.Run(480);
    }
    CHECK(jumping.Sent() == "192100:91,60,100 480:81,60,0 ");

    // The next pass of a cycle of 12000 frames, whose end lies within a block
    for (bool bMissed : { false, true }) { // the main thread has the script during that block
        // Beat 1.01 is frame 240 of the cycle. When the note is played, in its first pass, that
        // place has already gone by, so the note is meant for the second pass, at 12000 + 240 =
        // 12240.
        CScripted run("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAtBeat(1.01); }");
        run.m_Transport.SetCycle(0.0, 0.5);
        run.m_Transport.Play();
        // Blocks grow by one frame each so that the cycle's end falls inside one. The note is
        // played at 18 * 500 + 153 = 9153, and block 23 runs from 11753 to 12276, which holds both
        // 12000 and 12240. All 40 blocks end at 20780, before a third pass could play the note
        // again.
        for (int i = 0; i < 40; ++i) {
            if (i == 18)
                run.Note(run.m_lPosition, 60, 100);
            // TryLock() comes last in the condition, so the lock is taken in this one block and
            // nowhere else. The flag remembers whether it was got, as just that may be given back.
            const bool bLocked = bMissed && i == 23 && run.Shell().TryLock();
            run.Run(500 + i);
            if (bLocked)
                run.Shell().Unlock();
        }
        // With the script locked away, what was due at 12240 comes at the start of the block
        // after, 12276. It is late, but neither lost nor kept for another pass.
        CHECK(run.Sent() == (bMissed ? "12276:91,60,100 " : "12240:91,60,100 "));
    }

    // A key that goes down behind a beat, in the same block: what ends there isn't the note that begins there
    CScripted retriggering(R"(var NeedsTimingInfo = true, last;
                              function HandleMIDI() {}
                              function ProcessMIDI() {
                                  var info = GetTimingInfo(), beat = Math.ceil(info.blockStartBeat);
                                  if (beat >= info.blockEndBeat) return;
                                  if (last) new NoteOff(last).sendAtBeat(beat);
                                  (last = new NoteOn).sendAtBeat(beat);
                              })");
    // At a beat the script sends the end of its last note and then the next start, both for the
    // same frame and pitch. They have to leave in this order, or the new note would be ended at
    // once.
    retriggering.m_Transport.Play();
    while (retriggering.m_lPosition < 60000) {
        // The script swallows this key. It is here because an event at 24300 reaches the script in
        // the same block as beat 2 at 24000, and mustn't change how the end and the start at that
        // beat belong together.
        if (retriggering.m_lPosition == 24000)
            retriggering.Note(24300, 62, 100);
        retriggering.Run(500);
    }
    CHECK(retriggering.Sent() == "0:91,60,100 24000:81,60,100 24000:91,60,100 48000:81,60,100 48000:91,60,100 ");

    // An end that is moved back, where the song has just been, is for the note that sounds, and not for the next pass
    CScripted back("var NeedsTimingInfo = true; function HandleMIDI(e) { if (e instanceof NoteOn) e.send();"
                   " else e.sendAtBeat(Math.floor(e.beatPos * 4) / 4); e.sendAfterBeats(1); }");
    // The key comes up at 19200, where beatPos is 1.8. Rounded down to a quarter that is 1.75,
    // frame 18000, which has just gone by. The end leaves at once, at 19200, instead of waiting
    // for 18000 in the next pass, and its echo follows one beat later at 43200.
    back.m_Transport.SetCycle(0.0, 4.0);
    back.m_Transport.Play();
    back.Note(2400, 60, 100);
    while (back.m_lPosition < 72000) {
        if (back.m_lPosition == 19200)
            back.Note(19200, 60, 0);
        back.Run(480);
    }
    CHECK(back.Sent() == "2400:91,60,100 19200:81,60,0 26400:91,60,100 43200:81,60,0 ");

    // The cycle ends twice while the main thread has the script
    CScripted busy(
        "var NeedsTimingInfo = true; function HandleMIDI(e) { e.send(); new NoteOff(e).sendAfterBeats(2); }");
    // The cycle is 12000 frames long and the note lasts four passes of it, 48000 frames.
    busy.m_Transport.SetCycle(0.0, 0.5);
    busy.m_Transport.Play();
    busy.Note(100, 60, 100);
    while (busy.m_lPosition < 96000) {
        // The script is out of reach from 10000 to 26000, so the cycle's ends at 12000 and 24000
        // are both missed. The two passes still have to be counted, or the end wouldn't come at
        // 100 + 48000.
        const bool bLocked = busy.m_lPosition >= 10000 && busy.m_lPosition < 26000 && busy.Shell().TryLock();
        busy.Run(500);
        if (bLocked)
            busy.Shell().Unlock();
    }
    CHECK(busy.Sent() == "100:91,60,100 48100:81,60,100 ");

    // A song that skips what lies between the cycle's ends
    CScripted skipping("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAfterBeats(0.5); }");
    // The cycle's left end lies behind its right one here. Half a beat is counted in frames
    // played, 12000, also across the place where the song skips: 18000 gives 30000, and 42000
    // gives 54000.
    skipping.m_Transport.SetCycle(4.0, 1.0);
    skipping.m_Transport.Play();
    skipping.Note(18000, 60, 100);
    skipping.Note(42000, 60, 0);
    for (int i = 0; i < 120; ++i)
        skipping.Run(500);
    CHECK(skipping.Sent() == "30000:91,60,100 54000:81,60,0 ");
}

// For a script a cycle block can reach beyond the right end, so the script itself turns such a
// beat into one at the start: in a cycle from 0 to 2, the right end is beat 3 and is sent as beat
// 1. The hair of 1e-9 takes up rounding, so that a beat on the border of two blocks is neither
// skipped nor played in both.
TEST_CASE("In a cycle every beat is played once, wherever blocks begin")
{
    constexpr char kScript[] = R"(var NeedsTimingInfo = true;
        function ProcessMIDI() {
            var info = GetTimingInfo(), length = info.rightCycleBeat - info.leftCycleBeat, hair = 1e-9;
            for (var beat = Math.ceil(info.blockStartBeat - hair); beat < info.blockEndBeat - hair; ++beat)
                new NoteOn().sendAtBeat(beat > info.rightCycleBeat - hair ? beat - length : beat);
        })";
    // The first cycle starts with the song, and the others are entered from before them. 24000
    // frames are a whole number of blocks of 64 and of 1000 but not of 512, so beats fall on the
    // borders of blocks as well as inside them.
    for (auto [dStart, dEnd] : { std::pair{ 0.0, 2.0 }, { 3.0, 4.0 }, { 1.0, 3.0 } })
        for (long lFrames : { 64, 512, 1000 }) {
            CAPTURE(dStart);
            CAPTURE(lFrames);
            CScripted run(kScript, 1000);
            run.m_Transport.SetCycle(dStart, dEnd);
            run.m_Transport.Play();
            while (run.m_lPosition < 600000)
                run.Run(lFrames);
            long lExpected = 0;
            // std::exchange() hands back the frame expected now and steps on to the next one. A
            // note that is missing or doubled therefore makes this and what follows fail.
            for (auto const& e : run.m_pEventSink->m_vEvents)
                CHECK(e.m_lTime == std::exchange(lExpected, lExpected + 24000));
            // The loop above checks just the notes that are there. This makes sure that there were
            // enough: 25 of them, from 0 to 576000, bring the number to 600000.
            CHECK(lExpected >= 600000);
        }
}

TEST_CASE("A script hears of the whole song, also of blocks that were played without it")
{
    // The script compares the start of a block with the end it was told last time. A false
    // comparison adds 0, and in the first call last is undefined, so there is no gap to find yet.
    CScripted run("var NeedsTimingInfo = true, gaps = 0, last;"
                  "function ProcessMIDI() { var info = GetTimingInfo();"
                  " gaps += last > 0 && Math.abs(info.blockStartBeat - last) > 1e-6; last = info.blockEndBeat; }");
    run.m_Transport.Play();
    for (int i = 0; i < 6; ++i) {
        // Blocks 1 and 4 are played while the script is locked away. The next call has to begin
        // where the last one that the script heard of ended.
        const bool bLocked = i % 3 == 1 && run.Shell().TryLock();
        run.Run(480);
        if (bLocked)
            run.Shell().Unlock();
    }
    run.Shell().EvaluateCommand("[gaps, last.toFixed(3)].join()");
    run.Idle();
    // No gaps, and six blocks of 480 frames are 2880 / 24000 = 0.12 beats, counted from beat 1.
    CHECK(Has(run.Console(), "0,1.120"));
}

TEST_CASE("A script that takes too much is stopped; events pass, and what it plays ends")
{
    // Scripts that aren't stopped at once behave at first: they play 12 higher, and run away when
    // that gives pitch 84, from key 72. The others hang while they are loaded or in their first
    // block, before they have handled a note.
    const struct
    {
        char const *m_pScript, *m_pWhy;
        bool m_bAtOnce; // before the first event
    } aCases[] = {
        { "function HandleMIDI(e) { e.pitch += 12; e.send(); while (e.pitch == 84) {} }", "it takes too long", false },
        { "function HandleMIDI(e) { e.pitch += 12; e.send(); while (e.pitch == 84) try { while (true) {} } catch (x) "
          "{} }",
          "it takes too long", false },
        { "function HandleMIDI(e) { e.pitch += 12; do e.send(); while (e.pitch == 84); }", "it sends too many events",
          false },
        { "function HandleMIDI(e) { e.pitch += 12; e.send(); for (var i = 1; e.pitch == 84; ++i) "
          "e.sendAfterMilliseconds(1e4 + i); }",
          "it sends too many events", false },
        { "var a = []; function HandleMIDI(e) { e.pitch += 12; e.send(); while (e.pitch == 84) a.push(new "
          "Float64Array(1e6).fill(1)); }",
          "it takes too", false },
        { "var a = [1]; function ProcessMIDI() { while (a.push(a)) {} }", "it takes too", true },
        { "while (true) {}", "it takes too long", true },
        { "function Initialize() { while (true) {} }", "it takes too long", true },
        { "function next() { Promise.resolve().then(next); } next();", "it takes too long", true },
        { "(async function() { while (true) await 0; })(); throw 1;", "it takes too long", true },
        { "function HandleMIDI(e) { e.pitch += 12; e.send(); if (e.pitch == 84) (async function() { while (true) await "
          "0; })(); }",
          "it takes too long", false },
        { "while (true) /^(a+)+$/.test('a'.repeat(40) + 'b');", "it takes too long", true },
        { "var PluginParameters = [{ get name() { while (true) {} } }];", "it takes too long", true },
        { "Trace('\u00E9'.repeat(4e8));", "it takes too", true },
    };
    // Made before the first plug-in, because some of the scripts hang already as they are loaded.
    const TImpatience impatience;
    for (auto const& c : aCases) {
        CAPTURE(c.m_pScript);
        CScripted run(c.m_pScript);
        run.Note(0, 60, 100);
        run.Run(512);
        // Key 60 comes out as 72 where the script still works, and unchanged where it has been
        // stopped already.
        CHECK(Has(run.Sent(), c.m_bAtOnce ? "0:91,60,100 " : "0:91,72,100 "));
        // 72 + 12 = 84, the pitch that sets off the endless part.
        run.Note(600, 72, 100);
        run.Run(512);
        const std::string sSent = run.Sent();
        if (!c.m_bAtOnce) {
            CAPTURE(sSent);
            CHECK(Has(sSent, ":81,72,64 ")); // both notes it has played
            // Whether the 84 got out before the stop depends on the script and on timing. If it
            // did, it must have an end, and if it didn't, that is fine as well.
            CHECK((Has(sSent, ":81,84,64 ") || !Has(sSent, ":91,84")));
        }
        run.Note(1100, 61, 100);
        run.Run(512);
        // With the script stopped, the key passes as it is, and the exact comparison shows that
        // nothing sent before the stop follows, such as the thousands of delayed copies in one of
        // the cases.
        CHECK(run.Sent() == "1100:91,61,100 ");
        const std::string sConsole = run.Console();
        CHECK(Has(sConsole, "Script stopped: "));
        // On a busy machine the time may be up before there are too many events
        CHECK((Has(sConsole, c.m_pWhy) || (Has(c.m_pWhy, "events") && Has(sConsole, "it takes too long"))));
        // A stop holds for the script, not for the plug-in: a new one works at once, which the
        // velocity of 1 proves.
        run.Shell().UpdateFromScript("function HandleMIDI(e) { e.velocity = 1; e.send(); }", false);
        run.Note(2000, 62, 100);
        run.Run(512);
        CHECK(Has(run.Sent(), "2000:91,62,1 "));
    }
}

TEST_CASE("A script may let go of all keys again and again")
{
    // These are ends for keys that don't sound, 127 in a block and 600 * 127 = 76200 in total.
    // They must not add up over the blocks until the script is stopped for sending too many.
    CScripted run(
        "function ProcessMIDI() { var off = new NoteOff; for (var i = 1; i < 128; ++i) { off.pitch = i; off.send(); } }"
        "function HandleMIDI(e) { e.send(); }");
    for (int i = 0; i < 600; ++i) {
        run.m_pEventSink->m_vEvents.clear();
        run.Run(64);
    }
    // The list is emptied before each block, so this is the count of the last one: the script is
    // still running, and its ends are let through although no note was on.
    CHECK(run.m_pEventSink->m_vEvents.size() == 127);
}

TEST_CASE("Scripts reach nothing outside")
{
    // An empty list turns into no text, so "found::refused" says that none of the names is known
    // and that the import was turned down. Had neither callback run before the note, the end of it
    // would read "undefined".
    CScripted run(
        R"(var names = ["require", "load", "read", "fetch", "XMLHttpRequest", "WebSocket", "Worker", "process",
            "SharedArrayBuffer", "WebAssembly", "$vm", "print", "quit"];
        var found = names.filter(function(name) { return name in globalThis; }), answer;
        import("/etc/hostname").then(function() { answer = "imported"; }, function() { answer = "refused"; });
        function HandleMIDI(e) { Trace("found:" + found + ":" + answer); })");
    run.Note(0, 60, 100);
    run.Run(64);
    run.Idle();
    CHECK(Has(run.Console(), "found::refused"));
}

TEST_CASE("The host's signals stay its own, and the engine can still stop threads to collect garbage")
{
    // Each call leaves 100000 dead objects, so that the collector has work to do.
    CScripted run("function Idle() { for (var i = 0; i < 100000; ++i) ({}); }"
                  "function HandleMIDI(e) { Idle(); e.send(); }");
    // Asked after the plug-in is made, when the engine has had its chance to install handlers.
    // With nullptr as the new action, sigaction() reads the setting and changes nothing.
    for (int iSignal : { SIGUSR1, SIGUSR2, SIGRTMIN, SIGRTMAX }) {
        struct sigaction action;
        REQUIRE(sigaction(iSignal, nullptr, &action) == 0);
        // The inner parentheses make this a plain bool for doctest, which would otherwise take the
        // comparison of function pointers apart.
        CHECK((action.sa_handler == SIG_DFL));
    }
    for (int i = 0; i < 100; ++i) { // on the script's thread and on this one
        run.Note(run.m_lPosition, 60, 100);
        run.Run(64);
        run.Idle();
    }
    // One event for each note, so no block lost or doubled any while garbage was collected.
    CHECK(run.m_pEventSink->m_vEvents.size() == 100);
}

// What the audio thread does while a script hangs, and while the main thread keeps the script for itself
TEST_CASE("The audio thread waits for no script")
{
    CScripted run;
    run.m_Transport.Play();
    // Starts above the limit so that there is a first try. Later ones follow only if a block took
    // more than 0.05 seconds.
    double dLongest = 1.0;
    for (int iTry = 0; iTry < 5 && dLongest > 0.05; ++iTry) { // a busy machine may hold it up itself
        // Loaded anew in each try, because the script of the try before hangs and is stopped.
        run.Shell().UpdateFromScript("function HandleMIDI(e) { e.send(); while (e.pitch == 1) {} }", false);
        dLongest = 0.0;
        // A thread of its own stands for the audio thread, as the test's own thread may wait for
        // scripts. It is joined before dLongest is read, so the number needs no lock.
        std::thread([&] {
            run.Note(run.m_lPosition, 1, 100);
            for (int i = 0; i < 8; ++i) {
                const double dStart = RealMonotonicSeconds();
                run.Run(64);
                dLongest = std::max(dLongest, RealMonotonicSeconds() - dStart);
            }
        }).join();
    }
    CHECK(dLongest < 0.05); // it hangs for 0.1
    run.Note(run.m_lPosition, 2, 100);
    // Pitch 2 was handed over while the script may still hang on pitch 1, so it comes after an
    // unknown number of blocks.
    while (!Has(run.Sent(), "91,2,100")) // comes when the script is stopped
        run.Run(64);

    REQUIRE(run.Shell().TryLock());
    run.Note(run.m_lPosition, 3, 100);
    run.Run(64);
    CHECK(run.Sent() == "");
    run.Shell().Unlock();
    const long lStart = run.m_lPosition;
    run.Run(64);
    // The note was played in the block before, while the lock was held. It leaves at the first
    // frame of the block after the lock is given back, not at its own frame, which has gone by.
    CHECK(run.Sent() == std::to_string(lStart) + ":91,3,100 ");
}

TEST_CASE("Played live, events leave one block later, at the same place in it")
{
    CScripted run("function HandleMIDI(e) { e.pitch += 12; e.send(); }");
    bool bInTime = false;
    std::thread([&] {
        // One block of 128 frames in roughly live conditions. The pause gives the script's thread
        // time to finish before the next block collects what it has sent.
        const auto play = [&] {
            run.Run(128);
            std::this_thread::sleep_for(std::chrono::milliseconds(5)); // as a clock would
            return run.Sent();
        };
        for (int iTry = 0; iTry < 50 && !bInTime; ++iTry) { // a busy machine may hold the script up
            // Takes away what an earlier try has left, so that sNow and sLater hold nothing but
            // this try's note.
            play();
            const long lStart = run.m_lPosition;
            run.Note(lStart + 37, 60, 100);
            // The two are run from left to right: the block that holds the note, and the one
            // behind it. The note at place 37 is then expected at lStart + 128 + 37.
            const std::string sNow = play(), sLater = play();
            bInTime = sNow.empty() && sLater == std::to_string(lStart + 128 + 37) + ":91,72,100 ";
            play();
        }
        // A short block behind a long one: the note still begins before it ends
        run.Note(run.m_lPosition + 120, 60, 100);
        play();
        run.Note(run.m_lPosition + 1, 60, 0);
        // Much shorter than the 128 frames of delay. The end is played one frame into this block,
        // and its start, from place 120 of the block before, must still leave first.
        run.Run(16);
        std::string sSent = run.Sent();
        for (int i = 0; i < 10000 && !Has(sSent, ":81,72,"); ++i)
            sSent += play();
        CAPTURE(sSent);
        CHECK(sSent.find(":91,72,") < sSent.find(":81,72,"));
        run->Reset(); // as hosts do when the song starts, maybe with a short block
        run.Run(16);
        // The delay stays at the longest block seen, also when the first block after a reset has
        // just 16 frames.
        CHECK(run->GetProcessDelay() == 128);
        // This note is left waiting on purpose when the thread ends. The offline part below has to
        // deal with it.
        run.Note(run.m_lPosition + 100, 60, 100);
        run.Run(128);
    }).join();
    CHECK(bInTime);
    CHECK(run->GetProcessDelay() == 128);
    run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    // A render can wait for the script, so the delay goes at once, without a block being run.
    CHECK(run->GetProcessDelay() == 0);
    // What is left of that isn't later than what is rendered
    const std::string sStart = std::to_string(run.m_lPosition), sEnd = std::to_string(run.m_lPosition + 20);
    run.Sent();
    run.Note(run.m_lPosition + 20, 60, 0);
    run.Run(128);
    // The waiting start has lost its place and goes to the first frame of the block, while the
    // key-up keeps its own at 20. So the order stays right across the change from live to offline.
    CHECK(run.Sent() == sStart + ":91,72,100 " + sEnd + ":81,72,0 ");
    run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxFalse);
    run->Reset(); // the song starts again
    std::thread([&] { run.Run(16); }).join();
    // Live again, a block of 16 frames is enough to bring the delay back to the 128 known from
    // before.
    CHECK(run->GetProcessDelay() == 128);
}

TEST_CASE("A reset ends what sounds, and what the script sends in it is dropped")
{
    // The script tries to play a note of its own while it is being reset, which would sound with
    // no key behind it.
    CScripted run("function Reset() { new NoteOn().send(); }"
                  "function HandleMIDI(e) { e.send(); new NoteOff(e).sendAfterMilliseconds(100); }");
    run.Run(64);
    run.Note(64, 60, 100);
    run.Run(64);
    run->Reset();
    run.Run(64);
    // The note from 64 is ended at 128, the first frame after the reset, instead of at its planned
    // end 4800 frames after its start. The note sent in Reset() doesn't appear.
    CHECK(run.Sent() == "64:91,60,100 128:81,60,0 ");
}

TEST_CASE("A program and its bank go to the port that they came for")
{
    CScripted run("function HandleMIDI(e) { e.send(); }");
    CMidiEvent<ZeroExtension> program(0, 0xC2, 5, 0);
    // The bank goes in two bytes of the value, 3 in the upper and 4 in the lower one. They come
    // out as controllers 0 and 32 in front of the program, which itself is 5 on channel 3.
    program.value |= 3 << 8 | 4;
    program.wordA = 1;
    program.m_uPort = 1;
    program.m_bRealtime = true;
    run->MidiEvent(&program);
    run.Run(64);
    // The port and the flag aren't in the text of Sent(), so they are looked at in the raw events.
    // This has to come before Sent(), which takes the events away.
    for (auto const& event : run.m_pEventSink->m_vEvents) {
        CHECK(event.m_uPort == 1);
        CHECK(event.m_bRealtime);
    }
    CHECK(run.Sent() == "0:B3,0,3 0:B3,32,4 0:C3,5,0 ");
}

TEST_CASE("A render waits for the script, whoever has it")
{
    CScripted run("function HandleMIDI(e) { e.send(); }");
    run->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    // The test keeps the script, as the main thread might, while another thread renders.
    REQUIRE(run.Shell().TryLock());
    std::thread render([&] {
        run.Note(7, 60, 100);
        run.Run(64);
    });
    // Time for the render to get as far as the lock. The lock has to be given back before join(),
    // or both threads would wait for each other.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    run.Shell().Unlock();
    render.join();
    // Offline the note keeps its own frame: the block waited rather than passing it on late.
    CHECK(run.Sent() == "7:91,60,100 ");
}

TEST_CASE("What a script has sent for later doesn't begin when another one has taken its place")
{
    // The two notes sound at once on one pitch, and a third is due at 480 when the script is
    // replaced at 64.
    CScripted run("function HandleMIDI(e) { e.send(); e.send(); e.sendAfterMilliseconds(10); }");
    run.Note(0, 60, 100);
    run.Run(64);
    run.Shell().UpdateFromScript("function HandleMIDI(e) { e.send(); }", false);
    run.Run(512);
    run.Run(512);
    // Both sounding notes are ended at 64, one end for each start. The blocks run on to 1088, far
    // beyond 480, so the third would have shown if it had still begun.
    CHECK(run.Sent() == "0:91,60,100 0:91,60,100 64:81,60,64 64:81,60,64 "); // an end for each
}

TEST_CASE("A delayed note ends when another script takes over before the next, overlapping one of its pitch begins")
{
    // The notes are put off to 480 and 880 and the one key-up to 890. The first has begun when the
    // script is replaced at 512 and the second hasn't, so the second is dropped, and the end at
    // 890 has to serve the first.
    CScripted run("function HandleMIDI(e) { e.sendAfterMilliseconds(10); }"); // 480 frames
    run.Note(0, 60, 100);
    run.Note(400, 60, 90);
    run.Note(410, 60, 0);
    run.Run(512);
    run.Shell().UpdateFromScript("function HandleMIDI(e) { e.send(); }", false);
    run.Run(512);
    CHECK(run.Sent() == "480:91,60,100 890:81,60,0 ");
}

// The list mixes proper entries with malformed ones, which keep their places: "Letters" is entry
// 10 whatever is wrong before it. In "Mode" the 5 is no text and is left out, so the choices are A
// and B and the default 1 means B.
static char const* const kParameters = R"(var PluginParameters = [
    { name: "Amount", type: "lin", minValue: 0, maxValue: 10, numberOfSteps: 100, defaultValue: 5 },
    { name: "Tone", type: "LOG", minValue: 0, maxValue: 100, numberOfSteps: 99.5, defaultValue: 10, unit: "Hz" },
    { name: "On", type: "checkbox", defaultValue: 1, disableAutomation: true },
    { name: "Mode", type: "menu", valueStrings: ["A", 5, "B"], defaultValue: 1 },
    { name: "Go", type: "momentary" },
    { name: "To", type: "target" },
    { type: "linear", minValue: 1, maxValue: Infinity, numberOfSteps: -2, defaultValue: 0, hidden: true, readOnly: true },
    7,
    { name: "Empty", type: "menu", valueStrings: [] },
    { name: "Huge", type: "menu", valueStrings: { length: 1e9 } },
    { name: "Letters", type: "menu", valueStrings: "ABC", defaultValue: 1 },
];
function ParameterChanged(i, value) { Trace("changed " + i + "=" + value); }
)";

TEST_CASE("Scripts declare parameters, hear of changes and make some")
{
    CScripted run(std::string(kParameters) + "function HandleMIDI(e) { Trace([GetParameter('Amount'), "
                                             "GetParameter(2.5), GetParameter(-1), GetParameter('No')].join());"
                                             " SetParameter('Amount', e.pitch / 10); SetParameter(0); }");
    // Name and displayed value of a control at its present position, joined for easy comparison.
    const auto text = [&](long l) {
        char acName[64], acValue[64];
        run->CtrlGetNameNoAccessCheck(l, acName, sizeof acName);
        run->CtrlGetValueString(l, acValue, sizeof acValue, run->CtrlGetFaderPosition(l));
        return std::string(acName) + "=" + acValue;
    };
    const struct
    {
        long m_lID;
        char const* m_pText;
        long m_lRange;
        int m_iFlags; // of hidden, taken over and fixed
    } aExpected[] = {
        { kFirst, "Amount=5.0", 100, 0 },
        { kFirst + 1, "Tone=10.0", 100, 0 },
        { kFirst + 2, "On=On", 1, 0x80 },
        { kFirst + 3, "Mode=B", 1, 0 },
        { kFirst + 4, "Go=Go", 1, 0x80 },
        { kFirst + 5, "To=Off", run->CtrlGetRange(kFirst + 5), 0x80 },
        { kFirst + 6, "Parameter 6=", 0, 0xB0 },
        { kFirst + 7, "=", 0, 0xB0 },
        { kFirst + 8, "=", 0, 0xB0 },
        { kFirst + 9, "=", 0, 0xB0 },
        { kFirst + 10, "Letters=B", 2, 0 },
        { kFirst + 11, "=", 0, 0xB0 },
    };
    for (auto const& e : aExpected) {
        CAPTURE(e.m_lID);
        CHECK(text(e.m_lID) == e.m_pText);
        CHECK(run->CtrlGetRange(e.m_lID) == e.m_lRange);
        // The mask leaves just the three flags in question, so others that a control may have
        // don't disturb the comparison.
        CHECK((run->CtrlGetFlags(e.m_lID) & 0xB0) == e.m_iFlags);
    }
    run.Console();
    run.View()->consoleTextView->clearConsoleText();
    run.Run(64);
    // After loading, the script is told the starting values in its first block, though nobody has
    // turned anything yet.
    CHECK(Has(run.Console(), "changed 0=5\nchanged 1=10\nchanged 2=1\n"));
    // Position 20 of 100 steps between 0 and 10 is the value 2, and that is what the script is
    // told.
    run->CtrlSetFaderPosition(kFirst, 20, kSourceUser);
    run->CtrlSetFaderPosition(kFirst + 4, 1, kSourceUser); // goes back by itself, of which the script hears nothing
    CHECK(run->CtrlGetFaderPosition(kFirst + 4) == 0);
    run.Note(run.m_lPosition, 70, 1);
    run.Run(64);
    // The script sets 70 / 10 = 7, which is position 70 on the control.
    CHECK(run->CtrlGetFaderPosition(kFirst) == 70);
    const std::string sConsole = run.Console();
    CAPTURE(sConsole);
    // The changes are told before the note of the same block is handled, so the script reads 2 for
    // "Amount". Index 2.5 is cut to 2, which is "On" with 1, -1 counts as 0 and gives 2 again, and
    // the unknown name adds nothing behind the last comma.
    CHECK(Has(sConsole, "changed 0=2\nchanged 4=1\n2,1,2,\n"));
    CHECK(Has(sConsole, "GetParameter() called with an argument: (No) that does not equal"));
    CHECK(Has(sConsole, "SetParameter() called with too few arguments.\n"));
    // The script hears of the value that it has set itself one block later, and not from within
    // its own call.
    run.Run(64);
    CHECK(Has(run.Console(), "changed 0=7\n"));
}

TEST_CASE("Parameters that stay the same keep their values when the script changes")
{
    // Each letter of the names makes one parameter. Small letters reach up to 2 and capitals up to
    // 1, so a changed letter stands for a parameter that isn't the same any more.
    const auto script = [](std::string const& sNames, char const* pMore = "") {
        std::string s = "var PluginParameters = [";
        for (char c : sNames)
            s += std::string("{ name: '") + c + "', type: 'lin', minValue: 0, maxValue: " + (c < 'a' ? "1" : "2") +
                 ", numberOfSteps: 100, defaultValue: 0 },";
        return s + "];" + pMore;
    };
    CScripted run(script("ABC"));
    // The positions of the first four controls, with a dash for one that has no range and so isn't
    // in use.
    const auto values = [&] {
        std::string s;
        for (long l = kFirst; l < kFirst + 4; ++l)
            s += run->CtrlGetRange(l) ? std::to_string(run->CtrlGetFaderPosition(l)) + " " : "- ";
        return s;
    };
    // Gives each control its own number as its position. kFirst is 20, so A, B and C start with
    // 20, 21 and 22 and can be followed by these as they move.
    for (long l = kFirst; l < kFirst + 3; ++l)
        run->CtrlSetFaderPosition(l, l, kSourceUser);
    const struct
    {
        std::string m_sScript;
        char const *m_pValues, *m_pConsole, *m_pReports; // to the host, of automation
    } aSteps[] = {
        { script("ABC") + "}", "- - - - ", "SyntaxError", "" },
        { script("ABC"), "20 21 22 - ", "Script evaluated successfully!", "" },
        { script("ACB"), "20 22 21 - ", "Parameters were rearranged. This may have affected", "" },
        { script("AC"), "20 22 - - ", "Number of plugin parameters reduced.", "22:13 22:14 " },
        { script("Ac"), "20 0 - - ", "Parameters were changed.", "" },
        { script("AcB", "ResetParameterDefaults = true"), "0 0 0 - ", "success", "" },
    };
    // The steps build on one another. The script that fails to load shows no parameters, but their
    // values are remembered and come back with the next good one. Then values follow their names
    // when the order changes, and "c", with another range than "C", starts from its default.
    for (auto const& step : aSteps) {
        CAPTURE(step.m_pValues);
        // Takes away what was reported before, so that the check at the end sees this step alone.
        run.m_Host.TakeReports();
        run.Shell().UpdateFromScript(step.m_sScript, false);
        CHECK(values() == step.m_pValues);
        CHECK(Has(run.Console(), step.m_pConsole));
        CHECK(Has(run.m_Host.TakeReports(), step.m_pReports));
    }
    run.Shell().UpdateFromScript(script("AAB"), false); // two groups, say
    // There are two parameters called A, and this is the second. In the next script it is the
    // third entry, and the value 30 moves there: those of equal name are matched in their order.
    run->CtrlSetFaderPosition(kFirst + 1, 30, kSourceUser);
    run.Shell().UpdateFromScript(script("ABA"), false);
    CHECK(values() == "0 0 30 - ");
    run->CtrlSetFaderPosition(kFirst, 50, kSourceUser);
    run.Shell().UpdateFromScript(
        script("A", "function HandleMIDI(e) { if (e instanceof Note) PluginParameters[1] = { name: 'D', maxValue: 3 };"
                    "UpdatePluginParameters(); }"),
        false);
    CHECK(values() == "50 - - - ");
    // The note makes the script add "D" while it is running. The new control comes with its
    // default, and A keeps its 50.
    run.Note(run.m_lPosition, 1, 1);
    run.Run(64);
    run.Idle();
    CHECK(values() == "50 0 - - ");

    const TImpatience impatience;
    // The script asks for an update and then hangs in the same call, so it is stopped between
    // asking and being idle.
    run.Shell().UpdateFromScript(script("A", "function HandleMIDI(e) { UpdatePluginParameters(); while (true) {} }"),
                                 false);
    run.Note(run.m_lPosition, 1, 1);
    run.Run(64);
    run.Idle();
    CHECK(values() == "50 - - - "); // it is stopped, which is no reason to lose automation
}

TEST_CASE("A script may build its parameters anew when one of them changes")
{
    // Setting "Count" makes the script build its whole list anew, with one level for each unit.
    // The list holds the same Count again, and if that made ParameterChanged() run once more, the
    // script would never stop building.
    CScripted run(
        "var builds = 0, Count = { name: 'Count', minValue: 0, maxValue: 8, numberOfSteps: 8, defaultValue: 1 };"
        "var PluginParameters = [Count];"
        "function ParameterChanged(i, value) { if (i == 0) { ++builds; PluginParameters = [Count];"
        " while (value-- > 0) PluginParameters.push({ name: 'Level ' + value }); UpdatePluginParameters(); } }");
    // One block for the script to hear of changes, one idle turn, and a pause in case updates may
    // not follow each other too closely.
    const auto idle = [&] {
        run.Run(64);
        run.Idle();
        std::this_thread::sleep_for(std::chrono::milliseconds(5)); // it may ask again by then
    };
    const auto play = [&] {
        for (int i = 0; i < 10; ++i)
            idle();
        run.Shell().EvaluateCommand("'builds ' + builds");
        run.Idle();
        return run.Console();
    };
    // The default of 1 is told in the first block, which is the one build so far.
    CHECK(Has(play(), "builds 1"));
    // Count at 3 adds three levels, so the controls are kFirst to kFirst + 3 and there is none at
    // kFirst + 4. That makes one more build, the second.
    run->CtrlSetFaderPosition(kFirst, 3, kSourceUser);
    for (int i = 0; i < 2000 && !run->GetController(kFirst + 3); ++i) // after a slow build the next one waits longer
        idle();
    CHECK(Has(play(), "builds 2"));
    CHECK(run->CtrlGetFaderPosition(kFirst) == 3);
    CHECK(run->GetController(kFirst + 3) != nullptr);
    CHECK(run->GetController(kFirst + 4) == nullptr);
}

TEST_CASE("Targets turn what they are aimed at")
{
    CScripted run("var PluginParameters = [{ name: 'To', type: 'target' }];"
                  "function HandleMIDI(e) { var t = new TargetEvent; t.target = 'To'; t.value = e.velocity / 100; "
                  "t.channel = 2; t.send(); }");
    const auto play = [&](float fTarget) {
        // Fetched again in each call, as the controls may be other ones after a script has
        // changed.
        CCTRLController* const p = run->GetController(kFirst);
        REQUIRE(p->SetValue(fTarget, CCTRLController::kModeHost, nullptr, -1, kSourceUser));
        run.Note(run.m_lPosition, 60, 50);
        run.Run(100);
        std::string s = run.Sent();
        // Cuts off the frame in front of the colon. If nothing was sent there is no colon, and
        // npos + 1 wraps round to 0, so substr() starts at a valid place.
        return s.substr(std::min(s.size(), s.find(':') + 1));
    };
    CHECK(play(-1) == "");
    // Velocity 50 gives the value 0.5, and 0.5 * 127 = 63.5 is cut to 63.
    CHECK(play(1) == "B2,1,63 ");
    CHECK(play(130) == "D2,63,0 ");
    // A bend uses 14 bits: 0.5 * 16383 is cut to 8191, which is 63 * 128 + 127. The low part comes
    // first, hence 127,63.
    CHECK(play(131) == "E2,127,63 ");
    CHECK(play(142) == ""); // still to be learned

    // A knob of another plug-in, which the host names
    CHECK(run.Shell().GetFaderEventDictCount() == 1);
    const auto pKnob = KolxAdopt(__KolxDictionary::CreateMutable());
    pKnob->Put("FaderEventID", KolxNumberWithInt(0x42));
    pKnob->Put("FaderEventCtrlIndex", KolxNumberWithInt(7));
    // The index counts the target parameters of the script, and this is its single one.
    run->SetFaderEventDict(0, pKnob.Get());
    REQUIRE(run->GetController(kFirst)->SetValue(140, CCTRLController::kModeHost, nullptr, -1, kSourceUser));
    run.Note(run.m_lPosition, 60, 25);
    run.Run(100);
    REQUIRE(run.m_pEventSink->m_vEvents.size() == 1);
    CHECK(run.m_pEventSink->m_vEvents[0].status == 0x42);
    CHECK(run.m_pEventSink->m_vEvents[0].m_uFaderTarget == 7);
    // Such a knob gets the value as a fraction, 25 / 100, and not cut to a MIDI byte.
    CHECK(run.m_pEventSink->m_vEvents[0].m_fFaderValue == 0.25f);
    // A script that doesn't load has no targets, so there is nothing to ask for at 0. The knob is
    // remembered all the same, as the next script shows.
    run.Shell().UpdateFromScript("a typing error", false);
    CHECK(run->GetFaderEventDict(0) == nullptr);
    // "To" is now the second target. The knob goes with the name, so it is found at 1 and the new
    // parameter in front of it has none.
    run.Shell().UpdateFromScript(
        "var PluginParameters = [{ name: 'New', type: 'target' }, { name: 'To', type: 'target' }];", false);
    CHECK(run->GetFaderEventDict(0) == nullptr);
    CHECK(run->GetFaderEventDict(1) == pKnob.Get());

    // The last of very many
    CScripted many("var PluginParameters = []; for (var i = 0; i < 300; ++i) PluginParameters.push({ name: 'T' + i, "
                   "type: 'target' });"
                   "function HandleMIDI(e) { var t = new TargetEvent; t.target = 'T299'; t.value = 0.5; t.send(); }");
    // The last of 300 targets, to see that neither the knob nor the name lookup stops at some
    // smaller number.
    many->SetFaderEventDict(299, pKnob.Get());
    REQUIRE(many->GetController(kFirst + 299)->SetValue(140, CCTRLController::kModeHost, nullptr, -1, kSourceUser));
    many.Note(many.m_lPosition, 60, 25);
    many.Run(100);
    REQUIRE(many.m_pEventSink->m_vEvents.size() == 1);
    CHECK(many.m_pEventSink->m_vEvents[0].m_uFaderTarget == 7);
}

TEST_CASE("Settings keep the script, its values, what was typed and whether the editor is open")
{
    CScripted saved(kParameters);
    saved->CtrlSetFaderPosition(kFirst, 33, kSourceUser);
    // The editor now holds another text than the script that runs, and the settings have to keep
    // both apart.
    saved.View()->scriptTextView->setSource(u"// not run yet \u00E9");
    std::vector<char> v = SettingOf(*saved);

    for (long lFlags : { 0L, long(CPlugInShell::kLoadSound) }) {
        CScripted run;
        // Closed first, so that the window is visible afterwards only if SetSettings() has opened
        // it.
        run.m_Host2.m_pLastWindow->Close();
        REQUIRE(run->SetSettings(v.data(), long(v.size()), lFlags, nullptr) == 0);
        CHECK(run.Shell().GetScript() == kParameters);
        CHECK(run->CtrlGetFaderPosition(kFirst) == 33);
        // The settings were saved with the editor open. That is followed with no flags, but
        // loading a sound doesn't make a window appear.
        CHECK(run.m_Host2.m_pLastWindow->IsVisible() == (lFlags == 0));
        CHECK(run.m_Host2.m_iOpened == 1); // the same window again
        run.Shell().OpenScriptInEditor("");
        CHECK(run.View()->scriptTextView->source() == u"// not run yet \u00E9");
        // Saved again, the settings are the same byte for byte, so nothing is lost or added by a
        // round trip.
        CHECK(SettingOf(*run) == v);
    }

    // A script is no player's part
    CScripted other;
    const std::vector<char> vOther = SettingOf(*other);
    // The call succeeds, but with this flag the script, its values and the typed text stay as they
    // were.
    REQUIRE(saved->SetSettings(vOther.data(), long(vOther.size()), CPlugInShell::kLoadPlayersPart, nullptr) == 0);
    CHECK(SettingOf(*saved) == v);

    // As long as nobody opens the editor, too
    saved.m_Host2.m_pLastWindow->Close();
    // Saved anew with the window closed. This is also what the damaged and the old settings below
    // are made from.
    v = SettingOf(*saved);
    CTestPlugIn closed(new CMidiJavaScriptShell, 0);
    REQUIRE(closed->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(SettingOf(*closed) == v);

    // Damaged: what is whole counts, and nothing beyond the end is read
    const size_t uChunks = 24 + 4 * 1020;
    // The values end at 24 + 4 * 1020 = 4104, and the length of the first piece behind them is at
    // 4108. It is made negative, too short, and far longer than the data.
    for (auto [uAt, iLength] : { std::pair{ uChunks + 4, -5 }, { uChunks + 4, 3 }, { uChunks + 4, 1 << 30 } }) {
        std::vector<char> vBad = v;
        std::memcpy(vBad.data() + uAt, &iLength, 4);
        CScripted run;
        const std::string sBefore = run.Shell().GetScript();
        run->SetSettings(vBad.data(), long(vBad.size()), 0, nullptr);
        // The plug-in keeps the script that it had instead of taking a broken one.
        CHECK(run.Shell().GetScript() == sBefore);
    }

    // From before there were as many parameters
    std::vector<char> vOld(24 + 4 * 21);
    // The header of 24 bytes and the first 21 values. As kFirst is 20, just one value of the
    // script's parameters is among them.
    std::memcpy(vOld.data(), v.data(), vOld.size());
    vOld.insert(vOld.end(), v.begin() + long(uChunks), v.end());
    // Total size and number of values stand at bytes 0 and 8 of the header and have to agree with
    // the shortened data.
    const uint32_t uSize = uint32_t(vOld.size()), uCount = 21;
    std::memcpy(vOld.data(), &uSize, 4);
    std::memcpy(vOld.data() + 8, &uCount, 4);
    CScripted run;
    REQUIRE(run->SetSettings(vOld.data(), long(vOld.size()), 0, nullptr) == 0);
    CHECK(run->CtrlGetFaderPosition(kFirst) == 33);
    CHECK(run->CtrlValue(kFirst + 2) == 1.0f); // its default
}

TEST_CASE("The console takes commands and keeps what is being typed")
{
    // Idle() counts x up, so later results show whether the script lives, but x has no fixed value
    // when it is asked for.
    CScripted run("var x = 2; function Idle() { x += 1; }");
    JavaScriptMIDIConsoleTextView* const pConsole = run.View()->consoleTextView;
    // Without a line break rfind() gives npos, and npos + 1 is 0, so a single line comes back
    // whole.
    const auto line = [&] { // the last one
        const std::string s = UTF8FromUTF16(pConsole->string());
        return s.substr(s.rfind('\n') + 1);
    };
    run.Idle();
    Press(pConsole, KitKey::Up);
    CHECK(line() == ">Trace('hello world');");
    // Return runs the command that Up has fetched. No block has been played yet, hence the error.
    TypeText(pConsole, "\n");
    CHECK(Has(run.Console(), "error: plugin is not running. try starting the transport\n"));
    run.Run(64);
    TypeText(pConsole, " x + 0.5 \n");
    // How often Idle() has run isn't certain, so only the fraction is checked, and that a new
    // prompt follows.
    CHECK(Has(run.Console(), ".5\n>"));
    TypeText(pConsole, "half a com");
    // The result is printed while a command is half typed. It must go in front of that line, which
    // stays the last one and can be typed on.
    run.Shell().EvaluateCommand("'from elsewhere'");
    run.Idle();
    run.Idle();
    CHECK(line() == ">half a com");
    TypeText(pConsole, "mand");
    CHECK(line() == ">half a command");
    Press(pConsole, KitKey::Left, KitEvent::kCommand);
    Press(pConsole, KitKey::Delete); // not the prompt
    CHECK(line() == ">half a command");
    // Position 3 is in the old output, which can't be edited. The first key there just moves the
    // insertion point to the end, and the one after it is typed.
    pConsole->SetSelectedRange({ 3, 0 });
    TypeText(pConsole, "!"); // goes to the end instead
    CHECK(line() == ">half a command");
    TypeText(pConsole, "?");
    CHECK(line() == ">half a command?");
    TypeText(pConsole, "\nclear\n");
    CHECK(pConsole->string() == u"");

    // Commands are kept without the blanks around them, "clear" among them. Up stays at the oldest
    // one. As a single Down then leads to "x + 0.5", the greeting is in the list once, although it
    // was there from the start and was run too.
    for (auto [eKey, pLine] : { std::pair{ KitKey::Up, "clear" },
                                { KitKey::Up, "half a command?" },
                                { KitKey::Up, "x + 0.5" },
                                { KitKey::Up, "Trace('hello world');" },
                                { KitKey::Up, "Trace('hello world');" },
                                { KitKey::Down, "x + 0.5" } }) {
        Press(pConsole, eKey);
        CHECK(line() == pLine);
    }
}

TEST_CASE("The script view runs, checks and marks the script")
{
    CScripted run;
    JavaScriptMIDISourceTextView* const pText = run.View()->scriptTextView;
    pText->setSource(u"");
    TypeText(pText, "var a = 1;\n\tvar b = ;\n");
    CHECK(pText->source() == u"var a = 1;\n\tvar b = ;\n\t"); // indented like the line before
    // The check waits for a pause in typing, so the clock is moved on and the plug-in gets an idle
    // turn.
    MainLoop::Advance(0.6);
    run.Idle();
    const KitColor error = *KitColor::Named(nullptr, "error");
    // The first line takes up places 0 to 10, so 15 is in the second line, where the value is
    // missing, and 5 is in the one without an error.
    CHECK(pText->AttributesAt(15).backgroundColor == error);
    CHECK_FALSE(pText->AttributesAt(5).backgroundColor);
    pText->setSource(u"function HandleMIDI(e) { e.velocity = 7; e.send(); }");
    MainLoop::Advance(0.6);
    run.Idle();
    CHECK_FALSE(pText->AttributesAt(15).backgroundColor);
    // Option and Return run what the editor holds; the velocity of 7 below shows that it is the
    // new script.
    Press(pText, KitKey::Return, KitEvent::kOption);
    run.Note(5, 60, 100);
    run.Run(64);
    CHECK(run.Sent() == "5:91,60,7 ");
    pText->setErrorLine(1); // left from the run before
    Press(pText, KitKey::Return, KitEvent::kOption);
    run.Idle();
    // A successful run clears the mark that was set by hand.
    CHECK_FALSE(pText->AttributesAt(5).backgroundColor);

    // Shutting the window keeps what was typed for the next time
    pText->setSource(u"// later");
    run.m_Host2.m_pLastWindow->Close();
    constexpr int kScriptEditing = 2; // opens the window, and goes back
    // The control works like a button: setting it opens the window, and it reads 0 again straight
    // away.
    run->CtrlSetFaderPosition(kScriptEditing, 1, kSourceUser);
    CHECK(run->CtrlGetFaderPosition(kScriptEditing) == 0);
    CHECK(run.m_Host2.m_pLastWindow->IsVisible());
    CHECK(pText->source() == u"// later");
}

TEST_CASE("Source code: colours, indenting, numbers and size")
{
    using V = JavaScriptSourceTextView;
    const auto kinds = [](std::u16string const& s) { // c code, s text, r remark, p preprocessor, n number
        // The question marks would stay where parseSource() leaves a character out, and then fail
        // the comparison.
        std::string sKinds(s.size(), '?');
        V::parseSource(s, [&](V::EKind eKind, KitRange range) {
            // Seven kinds share five letters: two of them are written as s and two as r.
            for (long i = range.location; i < range.End(); ++i)
                sKinds[size_t(i)] = "cssrrpn"[eKind];
        });
        return sKinds;
    };
    const struct
    {
        char16_t const* m_pText;
        // One letter for each character of the text. In "x1 5" the 1 belongs to the name and is
        // code, while the 5 is a number. The line break after a remark is code, but the one after
        // a preprocessor line still belongs to that.
        char const* m_pKinds;
    } aCases[] = {
        { u"var a = 10; // x\nb", "ccccccccnnccrrrrcc" }, // the line's end is code again
        { u"x1 5", "cccn" },
        { u"5 a", "ccc" },
        { u"'a\\'b' c", "sssssscc" },
        { u"\"a'b\"+'c'", "ssssscsss" },
        { u"/* a */ b", "rrrrrrrcc" },
        { u"a\n#if 1\nb", "ccppppppc" },
        { u"a = 1\n// b", "ccccncrrrr" },
        { u"//", "rr" },
    };
    for (auto const& c : aCases) {
        CAPTURE(UTF8FromUTF16(c.m_pText));
        CHECK(kinds(c.m_pText) == c.m_pKinds);
    }
    // A null callback is refused even before a text of one letter is parsed.
    CHECK_THROWS_AS(V::parseSource(u"a", nullptr), KitException);

    // The font size set below is saved as a preference, and this keeps it out of the user's own
    // ones.
    PrefsUseMemoryStore();
    const auto pScroll = KitNew<KitScrollView>(KitRect{ 0, 0, 300, 120 });
    const auto pText = KitNew<JavaScriptMIDISourceTextView>();
    pScroll->SetDocumentView(pText.Get());
    pText->setSource(u"a\n\tb\nc\n");
    // Five characters reach just up to the start of the third line, which is thus not part of the
    // selection and isn't indented.
    pText->SetSelectedRange({ 0, 5 });
    Press(pText.Get(), u']', KitEvent::kCommand);
    CHECK(pText->source() == u"\ta\n\t\tb\nc\n");
    pText->Undo().Undo();
    CHECK(pText->source() == u"a\n\tb\nc\n");
    CHECK(pText->SelectedRange() == KitRange{ 0, 5 });
    // Takes one tab from the lines that have one; the first line has none and stays as it is.
    Press(pText.Get(), u'[', KitEvent::kCommand);
    CHECK(pText->source() == u"a\nb\nc\n");
    Press(pText.Get(), u'+', KitEvent::kOption);
    CHECK(pText->fontSize() == 12.0);
    // A view made afterwards starts with the new size, so it was stored and not just set on the
    // one view.
    CHECK(KitNew<JavaScriptMIDISourceTextView>()->fontSize() == 12.0);
    MainLoop::Advance(0.6);

    auto* const pRuler = static_cast<JavaScriptSourceRulerView*>(pScroll->VerticalRuler());
    REQUIRE(pRuler);
    // Four lines need one digit, but the ruler has room for two at least. With 99 line breaks
    // there are 100 lines, and it grows to three.
    CHECK(pRuler->requiredThickness() == 2 * 12.0);
    pText->setSource(std::u16string(99, u'\n'));
    CHECK(pRuler->requiredThickness() == 3 * 12.0);
    pScroll->ScrollToEnd();
    std::string sNumbers;
    const KitCanvas canvas = pRuler->Display();
    for (auto const& mark : canvas.Marks())
        if (mark.kind == KitCanvas::TMark::kText)
            sNumbers += mark.text + " ";
    CHECK(sNumbers == "92 93 94 95 96 97 98 99 100 101 "); // 120 points of lines 14.4 high, and a little
}

CPlugInShell* NewInstanceCMidiTranslatedScriptsShell();
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_3();
CPlugInShell* NewInstanceCMidiTranslatedScriptsShell_4();

TEST_CASE("The library's own processors: chosen, fixed, and in settings")
{
    constexpr int kProcessor = 2;
    CTestPlugIn horns(NewInstanceCMidiTranslatedScriptsShell_3()), strings(NewInstanceCMidiTranslatedScriptsShell_4()),
        any(NewInstanceCMidiTranslatedScriptsShell());
    // Plays a key down and up and returns the pitches, with the velocity behind those that begin.
    // In between, the first control, if there is one, is set to 0, so the end can't be right by
    // merely computing the pitch again.
    const auto play = [](CTestPlugIn& run) {
        run.Note(run.m_lPosition + 5, 60, 50);
        run.Run(64);
        if (run->GetController(kFirst))
            run->CtrlSetFaderPosition(kFirst, 0, kSourceUser); // a note ends at the pitch at which it began
        run.Note(run.m_lPosition, 60, 0);
        run.Run(64);
        std::string s;
        for (auto const& e : run.m_pEventSink->m_vEvents)
            s += std::to_string(e.GetData1()) + (e.Kind() == 0x90 ? ":" + std::to_string(e.GetData2()) : "") + " ";
        run.m_pEventSink->m_vEvents.clear();
        return s;
    };
    CHECK(play(any) == "60:50 60 ");
    horns->GetController(kFirst)->SetValue(12.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    horns->GetController(kFirst + 7)->SetValue(200.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    // Taken before play(), which sets the first control back to 0; the settings have to hold the
    // 12.
    const auto v = SettingOf(*horns);
    // 60 + 12 = 72, and 50 at 200 per cent is 100.
    CHECK(play(horns) == "72:100 72 ");

    CHECK(strings->SetSettings(v.data(), long(v.size()), 0, nullptr) != 0); // those of another one
    // The plug-in that can be any of them takes the choice of processor from the settings along
    // with the values, and so plays like the one that they came from.
    REQUIRE(any->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(play(any) == "72:100 72 ");
    // Another processor brings other controls: those of the one before are gone, and its own begin
    // at another number.
    any->GetController(kProcessor)->SetValue(39.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    CHECK(any->GetController(kFirst) == nullptr);
    CHECK(any->GetController(kFirst + 100) != nullptr);
    const auto vPiano = SettingOf(*any);
    CTestPlugIn again(NewInstanceCMidiTranslatedScriptsShell());
    REQUIRE(again->SetSettings(vPiano.data(), long(vPiano.size()), 0, nullptr) == 0);
    CHECK(again->CtrlValue(kFirst + 370) == 100.0f);

    // A note that sounds while another one takes over, or none, or the key is pressed once more
    const auto choose = [&](long l, float f) {
        // The block that follows lets the change take hold before the next note is played.
        again->GetController(int(l))->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
        again.Run(64);
    };
    again.m_pEventSink->m_vEvents.clear();
    for (float f : { 12.0f, 0.0f, 39.0f }) {
        // The first round transposes by 12, the second chooses no processor, and the third goes
        // back to 39. The key is pressed again in each round and never comes up.
        choose(f == 12.0f ? kFirst + 100 : kProcessor, f);
        again.Note(again.m_lPosition, 60, 100);
        again.Run(64);
    }
    choose(kFirst + 100, 1.0f);
    again.Note(again.m_lPosition, 60, 100);
    again.Run(64);
    std::string s;
    for (auto const& e : again.m_pEventSink->m_vEvents)
        s += (e.Kind() == 0x90 ? "+" : "-") + std::to_string(e.GetData1()) + " ";
    // Each new stroke is preceded by the end of the one before, at the pitch that this one really
    // had: 72 although the processor is gone by then, and 60 although the last stroke goes to 61.
    CHECK(s == "+72 -72 +60 -60 +60 -60 +61 ");

    // Pressure goes where the key's note went, and before there is one where it would go
    for (int iKey : { 60, 64 }) {
        // Key 60 sounds at 61 from the transposition by 1, so pressure goes there although 2 is
        // set now. Key 64 has no note yet, so the present setting counts: 64 + 12 = 76.
        choose(kFirst + 100, iKey == 60 ? 2.0f : 12.0f);
        CMidiEvent<ZeroExtension> pressure(again.m_lPosition, 0xA0, iKey, 50);
        again->MidiEvent(&pressure);
        again.Run(64);
        CHECK(again.m_pEventSink->m_vEvents.back().GetData1() == (iKey == 60 ? 61 : 76));
    }
}

TEST_CASE("Scripts and their parameters change while they are played and automated")
{
    CScripted run(kParameters);
    std::atomic<bool> bStop{ false };
    run.m_Transport.Play();
    // Plays, turns controls and empties the list of events without a pause. The main thread leaves
    // that list alone while this one runs.
    std::thread audio([&] {
        for (long i = 0; !bStop; ++i) {
            // Goes through twelve numbers, also while a script with two parameters is loaded, so
            // that controls are set which may vanish or come back at that moment.
            run->CtrlSetFaderPosition(kFirst + i % 12, i % 50, kSourceAutomation);
            run.Note(run.m_lPosition, int(i % 128), 100);
            run.Run(64);
            run.m_pEventSink->m_vEvents.clear();
        }
    });
    // Twenty changes between two scripts with different parameters. The last round is i = 19, an
    // odd one, so kParameters is what remains.
    for (int i = 0; i < 20; ++i) {
        run.Shell().UpdateFromScript(
            i % 2 ? kParameters
                  : "var PluginParameters = [{ name: 'Amount' }, { name: 'Go', type: 'momentary' }];"
                    "function HandleMIDI(e) { SetParameter(0, e.pitch); UpdatePluginParameters(); }",
            false);
        for (int k = 0; k < 5; ++k)
            run.Idle();
    }
    // Set before join(), which would otherwise wait for ever. The controls are looked at when the
    // other thread has ended.
    bStop = true;
    audio.join();
    CHECK(run->GetController(kFirst + 3) != nullptr);
    CHECK(run->GetController(kFirst + 12) == nullptr);
}
