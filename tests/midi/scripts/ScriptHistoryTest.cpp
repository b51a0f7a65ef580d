/*
 * Saves and loads the settings of scripts that change their own sliders, then looks at what
 * becomes of events sent ahead when a song repeats, jumps or stops. For the sliders, Choose turns
 * one, Settle runs blocks and idle time until the script has stopped asking for new parameters,
 * and Values shows the result. Some tests leave Settle out on purpose, to see the state before the
 * script has made its sliders. The tests of sent events compare frame positions, which follow the
 * transport when it jumps.
 */
#include "midi/scripts/Scripted.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>

// How many sliders there are is the first one's choice; what is in "tail" comes behind them. Notes play all of them.
static constexpr char kChord[] = R"(
    var Count = { name: "Count", minValue: 0, maxValue: 8, numberOfSteps: 8, defaultValue: 1 };
    var PluginParameters = [Count].concat(tail);
    function ParameterChanged(i, value) {
        if (i > 0) return;
        PluginParameters = [Count];
        for (var n = 1; n <= value; ++n)
            PluginParameters.push({ name: "Key " + n, minValue: 0, maxValue: 127, numberOfSteps: 127, defaultValue: 64 });
        PluginParameters = PluginParameters.concat(tail);
        UpdatePluginParameters();
    }
    function HandleMIDI(e) {
        for (var n = 1; n < PluginParameters.length - tail.length; ++n) {
            e.pitch = GetParameter(n % 2 ? n : "Key " + n);
            e.send();
        }
    })";

// Goes on to the first missing controller, so the text shows how many parameters there are as well
// as their values, without decimals.
static std::string Values(CScripted& run)
{
    std::string s;
    for (long l = kFirst; run->GetController(int(l)); ++l)
        s += std::to_string(long(run->CtrlValue(l))) + " ";
    return s;
}
static void Settle(CScripted& run)
{
    // A script that asks for new parameters waits for its turn, 20 times as long as the last one took. Some never stop.
    const auto turns = [&] {
        // Counts the host's reports of changed descriptions, as a sign that the script has had its
        // turn.
        return std::ranges::count_if(run.m_Host.m_vReports, [](CTestHost::TReport const& report) {
            return report.m_lID == -1 && report.m_eHint == kHintDescriptionsChanged;
        });
    };
    // Eight more turns are enough for a script that asks again and again; without this limit the
    // loop might not end for it.
    const auto lLast = turns() + 8;
    for (int i = 0; i < 6 && turns() < lLast; ++i) {
        run.Run(64);
        run.Idle();
        // Starts the count of quiet rounds again, so five more follow the last one in which the
        // flag was set.
        if (run.Shell().Script()->m_bReconfigured)
            i = 0; // behind its turn, the script also needs blocks to hear of the new parameters
        // Real time has to pass, as the wait for a turn depends on how long the last one took.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}
// Counts from the script's first parameter, and sets the value as a user would in the host.
static void Choose(CScripted& run, int iParameter, float fValue)
{
    run->GetController(kFirst + iParameter)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
}

TEST_CASE("A song brings back the parameters that its script makes, with their values and targets")
{
    for (bool bTarget : { true, false }) {
        CAPTURE(bTarget);
        // The tail is empty or holds one target, which moves back as sliders are made in front of
        // it: with four keys it is parameter 5.
        CScripted saved((bTarget ? "var tail = [{ name: 'To', type: 'target' }];" : "var tail = [];") +
                        std::string(kChord));
        Settle(saved);
        Choose(saved, 0, 4);
        // The four keys have to exist before they can be turned.
        Settle(saved);
        for (int i = 0; i < 4; ++i)
            Choose(saved, 1 + i, float(20 + 30 * i));
        if (bTarget) {
            saved->SetFaderEventDict(0, Knob(7).Get());
            Choose(saved, 5, 140);
        }
        const std::string sValues = Values(saved);
        CHECK(sValues == (bTarget ? "4 20 50 80 110 140 " : "4 20 50 80 110 "));
        const std::vector<char> v = SettingOf(*saved);

        const auto load = [&](CScripted& run) {
            run.m_Host.TakeReports();
            REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
            // The sliders of the song needn't exist yet, but saving must not lose their values.
            CHECK(SettingOf(*run) == v); // saved again before it has played
            run.Sent();
            const std::string sTime = std::to_string(run.m_lPosition);
            run.Note(run.m_lPosition, 1, 1);
            run.Run(64);
            // The chord has to be complete in the first block after loading, before Settle: the
            // script must have made its four sliders, with the song's values, when HandleMIDI asks
            // for them by number and by name.
            CHECK(run.Sent() == sTime + ":91,20,1 " + sTime + ":91,50,1 " + sTime + ":91,80,1 " + sTime + ":91,110,1 ");
            Settle(run);
            CHECK(Values(run) == sValues);
            CHECK(SettingOf(*run) == v);
            CHECK(!Has(run.m_Host.TakeReports(), ":13 ")); // automation stays
        };
        Choose(saved, 1, 99);
        load(saved); // the host undoes that
        // Starts without the chord script, which therefore has to come from the setting.
        load(*std::make_unique<CScripted>());
        const std::string sScript = saved.Shell().GetScript();
        // The first text has a brace too many and can't be compiled. The values have to outlast
        // that and be there when the right text follows.
        for (std::string const& sText : { sScript + "}", sScript }) { // a typing error
            saved.Shell().UpdateFromScript(sText, false);
            Settle(saved);
        }
        CHECK(Values(saved) == sValues);

        if (bTarget)
            continue;
        CScripted run; // more sliders, before it has played
        REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        // The song's values go to the first four keys, though the count changes before the script
        // has made them; keys 5 and 6 begin at their default of 64.
        Choose(run, 0, 6);
        Settle(run);
        CHECK(Values(run) == "6 20 50 80 110 64 64 ");
    }
}

TEST_CASE("What a song holds is for its own sliders, not for those that are made later in their places")
{
    // Idle asks for new parameters each time it is called, so Settle ends here by its limit of
    // turns.
    const std::string sScript = "function Idle() { UpdatePluginParameters(); } var tail = [{ name: 'Last', minValue: 0,"
                                " maxValue: 50, numberOfSteps: 50, defaultValue: 5 }];";
    CScripted run(sScript + kChord);
    Settle(run);
    // Parameters are Count, Key 1 and Last, so this turns Last to 40.
    Choose(run, 2, 40);
    const std::vector<char> v = SettingOf(*run);
    REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(SettingOf(*run) == v); // though "Last" stands in the key's place, and can't show its value
    Settle(run);
    Choose(run, 0, 3);
    Settle(run);
    // Key 2 now stands where Last stood when the song was saved. It must get its default of 64 and
    // not the 40, which goes with Last to the new place behind Key 3.
    CHECK(Values(run) == "3 64 64 64 40 ");
}

TEST_CASE("A slider that takes another one's place has its own value, whenever that happens")
{
    // The second slider is Speed or Velocity, depending on Mode, and the script always begins with
    // Speed. HandleMIDI sends its value as the velocity, so the played note tells which value the
    // script saw.
    constexpr char kModes[] = R"(
        var Mode = { name: "Mode", type: "menu", valueStrings: ["A", "B"], defaultValue: 0 };
        var Swing = { name: "Swing", minValue: 0, maxValue: 9, numberOfSteps: 9, defaultValue: 0 };
        var Speed = { name: "Speed", minValue: 0, maxValue: 127, numberOfSteps: 127, defaultValue: 1 };
        var Velocity = { name: "Velocity", minValue: 0, maxValue: 127, numberOfSteps: 127, defaultValue: 100 };
        var PluginParameters = [Mode, Speed, Swing];
        function ParameterChanged(i) {
            if (i > 0) return;
            PluginParameters = [Mode, GetParameter("Mode") ? Velocity : Speed, Swing];
            UpdatePluginParameters();
        }
        function HandleMIDI(e) { e.velocity = GetParameter(1); e.send(); })";
    // In each case the second slider is saved at 33. If Mode was 0 and is turned to 1 before the
    // first block, Velocity comes in for Speed and must play its own default of 100. If Mode was
    // saved as 1, the 33 is Velocity's and must reach it, although Speed stands there at first.
    const struct
    {
        int m_iSavedMode, m_iTurned; // before the first block, a parameter to 1
        char const *m_pPlayed, *m_pValues;
    } aCases[] = {
        { 0, -1, "0:91,60,33 ", "0 33 0 " }, { 0, 0, "0:91,60,100 ", "1 100 0 " }, { 0, 2, "0:91,60,33 ", "0 33 1 " },
        { 1, -1, "0:91,60,33 ", "1 33 0 " }, { 1, 2, "0:91,60,33 ", "1 33 1 " },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_iSavedMode);
        CAPTURE(c.m_iTurned);
        CScripted saved(kModes), run;
        Choose(saved, 0, float(c.m_iSavedMode));
        Settle(saved);
        Choose(saved, 1, 33);
        const std::vector<char> v = SettingOf(*saved);
        REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        if (c.m_iTurned >= 0)
            Choose(run, c.m_iTurned, 1);
        // The note comes in the very first block, so the right slider must be in place before
        // HandleMIDI runs; its own velocity of 50 is replaced.
        run.Note(0, 60, 50);
        run.Run(64);
        CHECK(run.Sent() == c.m_pPlayed);
        Settle(run);
        CHECK(Values(run) == c.m_pValues);
    }
}

TEST_CASE("Sliders that a script makes: from older songs, and when it is run again")
{
    CScripted run(std::string("var tail = [];") + kChord);
    Choose(run, 0, 3);
    std::vector<char> v = SettingOf(*run); // the sliders are still to be made
    // Changes values in the saved bytes by their exact bit pattern. It looks at 1020 floats from
    // byte 24 on, so the setting must have at least 4104 bytes.
    const auto replace = [&](float fOld, float fNew) {
        for (size_t u = 24; u < 24 + 4 * 1020; u += 4)
            if (std::memcmp(&v[u], &fOld, 4) == 0)
                std::memcpy(&v[u], &fNew, 4);
    };
    replace(1e30f, 0.0f); // older versions had no mark for that
    REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    Settle(run);
    // The zeros put in for the marks must not be taken for values: the new keys have their default
    // of 64.
    CHECK(Values(run) == "3 64 64 64 ");

    Choose(run, 1, 0); // a value like any other
    v = SettingOf(*run);
    replace(1e30f, 0.0f);
    REQUIRE(run->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    Settle(run);
    // Here the 0 of Key 1 was chosen by the user, and has to come back as 0, unlike the zeros
    // before.
    CHECK(Values(run) == "3 0 64 64 ");

    const std::string sScript = run.Shell().GetScript();
    // Both the same text and one that differs only in a remark must leave the values alone.
    for (bool bSame : { true, false }) {
        run.m_Host.TakeReports();
        run.Shell().UpdateFromScript(bSame ? sScript : sScript + "// a remark", false);
        Settle(run);
        CHECK(Values(run) == "3 0 64 64 ");
        CHECK(!Has(run.m_Host.TakeReports(), ":13 ")); // automation stays
    }
    Choose(run, 0, 1);
    Settle(run);
    // Two of the three keys go away here. That such reports do come now gives their absence above
    // its meaning.
    CHECK(Has(run.m_Host.TakeReports(), "23:13 23:14 "));
}

TEST_CASE("Repeated notes come at their beats in every pass of a cycle")
{
    // With 64 and 1024 frames the cycle ends inside a block, with 500 on an edge, after 24 blocks.
    for (long lFrames : { 64, 500, 1024 }) { // the cycle lasts 12000 frames
        CAPTURE(lFrames);
        // A kept event whose beat lies before the block is looked for half a beat later, in the
        // next pass. The counter goes up only when an event falls in the block. Its first two hits
        // are the start and the end in the pass in which they were played; HandleMIDI has sent
        // those already, so sending begins with the third.
        CScripted run(R"(var NeedsTimingInfo = true, kept = [], passes = 0;
                         function HandleMIDI(e) { kept.push(e); e.send(); }
                         function ProcessMIDI() {
                             var info = GetTimingInfo();
                             kept.forEach(function(e) {
                                 var beat = e.beatPos + (e.beatPos < info.blockStartBeat ? 0.5 : 0);
                                 if (beat >= info.blockStartBeat && beat < info.blockEndBeat && passes++ > 1)
                                     e.sendAtBeat(e.beatPos);
                             });
                         })",
                      1024);
        run.m_Transport.SetCycle(0.0, 0.5);
        run.m_Transport.Play();
        while (run.m_lPosition < 36000) {
            // The start at 2000 goes in before the end at 2500, each with the block that holds it.
            for (long l : { 2000, 2500 })
                if (run.m_lPosition <= l && run.m_lPosition + lFrames > l)
                    run.Note(l, 60, l == 2000 ? 100 : 0);
            run.Run(lFrames);
        }
        CHECK(run.Sent() == "2000:91,60,100 2500:81,60,0 14000:91,60,100 14500:81,60,0 26000:91,60,100 26500:81,60,0 ");
    }
}

TEST_CASE("What a jump leaves behind comes in the order of its beats, and what is due together as it was sent")
{
    CScripted run("var NeedsTimingInfo = true; function HandleMIDI() { var b = new PitchBend; b.sendAtBeat(4);"
                  "b.value = -6000; b.sendAtBeat(3); b.value = -3000; b.sendAtBeat(3.5); }");
    run.m_Transport.Play();
    run.Note(0, 60, 100);
    run.Run(512);
    run.m_Transport.JumpTo(8.0);
    run.Run(512);
    // The jump passes all three beats, so the bends come together at 192000, but by beat: 3, 3.5,
    // 4. Each has the value that b had when it was sent: -6000 is 8192 - 6000 = 2192, or 17 * 128
    // + 16, hence 16,17.
    CHECK(run.Sent() == "192000:E1,16,17 192000:E1,72,40 192000:E1,0,64 ");

    // A pedal that goes down as a key comes up, and keys that are tied, also where others are played on that beat
    CScripted tied("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAfterBeats(1); }");
    tied.m_Transport.Play();
    tied.Note(0, 60, 100);
    while (tied.m_lPosition < 60000) {
        // These three are all due at 48000 and must keep this order. With the end of 60 in front,
        // the keys would no longer be tied.
        if (tied.m_lPosition == 24000) {
            tied.Note(24000, 62, 100);
            tied.Send(24000, 0xB0, 64, 127);
            tied.Note(24000, 60, 0);
        }
        // Played on the beat on which the others are due; its own echo would come at 72000, after
        // the loop has ended.
        if (tied.m_lPosition == 48000)
            tied.Note(48000, 64, 100);
        tied.Run(500);
    }
    CHECK(tied.Sent() == "24000:91,60,100 48000:91,62,100 48000:B1,64,127 48000:81,60,0 ");

    // A pedal that waits to come up does so where the song stops or jumps. What goes down later waits, with its end.
    for (bool bStops : { true, false }) {
        CAPTURE(bStops);
        CScripted lifted("var NeedsTimingInfo = true; function HandleMIDI(e) { e.sendAfterBeats(1); }");
        lifted.m_Transport.Play();
        lifted.Send(0, 0xB0, 64, 127);
        for (int i = 0; i < 200; ++i) {
            // Block 60 begins at frame 30000. One beat later makes these due at 54000, 54100 and
            // 54200, so all of them still wait at block 72.
            if (i == 60)
                for (auto [lTime, iValue] : { std::pair{ 30000L, 0 }, { 30100, 127 }, { 30200, 0 } })
                    lifted.Send(lTime, 0xB0, 64, iValue);
            if (i == 72)
                bStops ? lifted.m_Transport.Stop() : lifted.m_Transport.JumpTo(0.5);
            if (i == 80)
                lifted.m_Transport.Play();
            lifted.Run(500);
        }
        // The pedal is down since 24000, so the waiting lift comes at once, at 36000 or, after the
        // jump, at 12000. The next press and its lift keep their beats. Eight stopped blocks of
        // 500 frames put them off by 4000, to 58100 and 58200; after the jump they come at 54100
        // and 54200.
        CHECK(lifted.Sent() == (bStops ? "24000:B1,64,127 36000:B1,64,0 58100:B1,64,127 58200:B1,64,0 "
                                       : "24000:B1,64,127 12000:B1,64,0 54100:B1,64,127 54200:B1,64,0 "));
    }

    // It does so before what the script sends from there on, also for a beat that has passed
    CScripted bars("var NeedsTimingInfo = true, bar; function ProcessMIDI() { var p = new ControlChange, b = "
                   "Math.floor((GetTimingInfo().blockStartBeat - 1) / 4) * 4; if (b == bar) return; bar = b;"
                   " p.number = 64; p.value = 127; p.sendAtBeat(b + 1); p.value = 0; p.sendAtBeat(b + 4); }");
    bars.m_Transport.Play();
    bars.Run(500);
    // By now the script, which counts from 1, has sent a lift for its beat 4, frame 72000. The
    // jump passes that beat, so the lift comes at 120000. The press that the script then sends,
    // for its beat 5, is late too and must come behind it, or the pedal would be up until the next
    // press.
    bars.m_Transport.JumpTo(5.0);
    while (bars.m_lPosition < 180000)
        bars.Run(500);
    CHECK(bars.Sent() == "0:B1,64,127 120000:B1,64,0 120000:B1,64,127 168000:B1,64,0 ");

    // One press ends where the next begins, but the two beats are computed in different ways, as
    // beat + 1 / 3 and 1.3 + k / 3, and may differ in the last digit. The lift must still come
    // before the press.
    CScripted pedal("var NeedsTimingInfo = true; function HandleMIDI() { var p = new ControlChange;"
                    "for (var k = 0; k < 32; ++k) { var beat = 1.3 + k / 3;"
                    " p.value = 127; p.sendAtBeat(beat); p.value = 0; p.sendAtBeat(beat + 1 / 3); } }");
    pedal.m_Transport.SetTempo(97.0);
    pedal.m_Transport.Play();
    pedal.Note(0, 60, 100);
    while (pedal.m_lPosition < 400000)
        pedal.Run(512);
    std::string sPedal, sExpected;
    // Only the order counts here: a value above 0 is a press, 0 a lift.
    for (auto const& event : pedal.m_pEventSink->m_vEvents)
        sPedal += event.GetData2() ? "+" : "-";
    for (int i = 0; i < 32; ++i)
        sExpected += "+-";
    CHECK(sPedal == sExpected);
}
