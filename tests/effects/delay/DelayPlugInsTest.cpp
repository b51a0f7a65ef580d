// What the delay plug-ins make of their parameters, and of the settings and automation that older ones wrote
#include "../OldSetting.h"
#include "Sound.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <tuple>

// Parameters, by the numbers that songs store
enum : int { kEchoTime = 17, kEchoFeedback };
// An enumerator without a value counts on from the one before: kStereoNoteL is 12 and
// kStereoLowCutR 26. Inserting a name in between would shift those after it away from the stored
// numbers.
enum : int {
    kStereoTimeL = 3, kStereoTimeR, kStereoOldHighCut = 9, kStereoSync = 11, kStereoNoteL, kStereoDeviationL,
    kStereoNoteR, kStereoHighCutL = 23,
    kStereoLowCutL, kStereoHighCutR, kStereoLowCutR
};
// The names with Old stand for parameters that are used here only to build older settings and
// events. Their sound is looked for in others, such as kTapeTime or kTapeWet.
enum : int {
    kTapeOldMix = 1, kTapeOldCoarse, kTapeOldFine, kTapeFeedback, kTapeNote = 8, kTapeDeviation, kTapeTempo = 16,
    kTapeDry = 20, kTapeWet, kTapeTime = 23, kTapeSpread
};

CPlugInShell* NewInstanceCBBDDelayShell();
CPlugInShell* NewInstanceCMultiHeadTapeDelayShell();
CPlugInShell* NewInstanceCStereoDelayShell();
CPlugInShell* NewInstanceCTapeDelayShell();
CPlugInShell* NewInstanceCEchoShell_33();
CPlugInShell* NewInstanceCSampleDelayShell();

// Goes through the fader position, as a hand or an automation lane would, so the value that
// arrives is one the fader can reach. The source matters: a linked partner follows the user but
// not automation, and a time turned during sync counts only under certain conditions. A value
// without a position ends the test case.
static void Turn(CTestPlugIn& plugIn, long lIndex, float fValue, EventSource eSource = kSourceUser)
{
    long lPosition = 0;
    REQUIRE(plugIn->CtrlMapValueToFaderPos(lIndex, fValue, lPosition));
    plugIn->CtrlSetFaderPosition(lIndex, lPosition, eSource);
}

TEST_CASE("Delay times: note, deviation and time agree whichever was turned, and whatever the tempo does")
{
    // Halve, double and length are controls beyond the sound parameters. They act on note,
    // deviation and time, which are read back here.
    enum { kSync = 7, kNote, kDeviation, kTime = 23, kHalve = 52, kDouble, kLength };
    CTestPlugIn tape(NewInstanceCTapeDelayShell());
    const auto check = [&](float fNote, float fDeviation, float fMs) {
        CAPTURE(fNote);
        CHECK(tape->CtrlValue(kNote) == doctest::Approx(fNote));
        CHECK(tape->CtrlValue(kDeviation) == doctest::Approx(fDeviation).epsilon(0.001));
        CHECK(tape->CtrlValue(kTime) == doctest::Approx(fMs).epsilon(0.001));
    };
    // The values are read only after Idle has followed the new tempo.
    const auto tempo = [&](float fBPM) {
        tape->SetBPM(fBPM);
        tape->Idle();
    };
    // Notes are given by their denominator, so the time is 240000 / tempo / note: 240000 / 120 / 8
    // = 250 ms.
    Turn(tape, kNote, 8.0f); // no tempo yet: 120
    check(8.0f, 0.0f, 250.0f);
    Turn(tape, kNote, 4.0f);
    tempo(60.0f);
    check(4.0f, 0.0f, 1000.0f);
    Turn(tape, kTime, 300.0f); // the note is in charge
    check(4.0f, 0.0f, 1000.0f);
    // Switching sync off must not move the time. The 300 ms turned before were dropped and don't
    // come back here.
    Turn(tape, kSync, 0.0f);
    check(4.0f, 0.0f, 1000.0f);
    // Without sync the time stays and the note is worked out anew: 240000 / 120 / 1000 = 2, a half
    // note.
    tempo(120.0f);
    check(2.0f, 0.0f, 1000.0f);
    // The nearest note is 3, which lasts 240000 / 120 / 3 = 666.7 ms. 600 ms are 10 % less, hence
    // the deviation of -10.
    Turn(tape, kTime, 600.0f);
    check(3.0f, -10.0f, 600.0f);
    // Doubling halves the note's number and keeps the deviation: 240000 / 120 / 1.5 = 1333.3 ms,
    // less 10 % is 1200 ms.
    Turn(tape, kDouble, 1.0f);
    check(1.5f, -10.0f, 1200.0f);
    Turn(tape, kSync, 1.0f);
    check(1.5f, -10.0f, 1200.0f);
    // A length is a fraction of a whole note, so 0.25 is a quarter. It also clears the deviation,
    // although the source is automation.
    tape->GetController(kLength)->SetValue(0.25f, CCTRLController::kModeHost, nullptr, -1, kSourceAutomation);
    check(4.0f, 0.0f, 500.0f);
    Turn(tape, kHalve, 1.0f);
    check(8.0f, 0.0f, 250.0f);
    // Here the time arrives while sync is still on, when it would count for nothing by itself. The
    // switch that follows before the next block makes it valid.
    Turn(tape, kTime, 600.0f, kSourceAutomation); // together with the switch it counts, in either order
    Turn(tape, kSync, 0.0f, kSourceAutomation);
    check(3.0f, -10.0f, 600.0f);
    // Processing a block parts the two groups of events, so that the time above isn't taken as
    // belonging to the switch below.
    tape.Run(16);
    // The same in the other direction: note and deviation come while the time is free, and must
    // win once sync is on.
    Turn(tape, kNote, 4.0f, kSourceAutomation);
    Turn(tape, kDeviation, 0.0f, kSourceAutomation);
    Turn(tape, kSync, 1.0f, kSourceAutomation);
    check(4.0f, 0.0f, 500.0f);
    tape.Run(16);
    Turn(tape, kSync, 0.0f);
    // 30 ms would be the note 240000 / 120 / 30 = 67. Whatever sync makes of that, a note turned
    // afterwards must count in full.
    Turn(tape, kTime, 30.0f); // shorter than any note
    Turn(tape, kSync, 1.0f);
    Turn(tape, kNote, 4.0f);
    check(4.0f, 0.0f, 500.0f);
}

TEST_CASE("Delays: the echo comes on its frame at every sample rate")
{
    // One row for each plug-in: how to make it, the parameters for sync and time, and what
    // separates the first echo from the time shown. The multi-head delay is expected at four times
    // the time, at 400 ms for 100.
    const struct
    {
        CPlugInShell* (*m_pFactory)();
        int m_iSync, m_iTime;
        float m_fTimes, m_fLate; // of the nearest head, and ms that its filters take
    } aCases[] = { { NewInstanceCTapeDelayShell, 7, kTapeTime, 1.0f, 0.0f },
                   { NewInstanceCStereoDelayShell, kStereoSync, kStereoTimeL, 1.0f, 0.0f },
                   { NewInstanceCBBDDelayShell, 2, 3, 1.0f, 0.45f },
                   { NewInstanceCMultiHeadTapeDelayShell, 6, 3, 4.0f, 0.0f } };
    for (const auto& c : aCases)
        for (const float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
            CAPTURE(c.m_iTime);
            CAPTURE(fFs);
            CTestPlugIn delay(c.m_pFactory(), 1, fFs, 48000);
            // Sync has to go first, because the time doesn't count while a note is in charge.
            delay->CtrlSetValue(c.m_iSync, 0.0f);
            delay->CtrlSetValue(c.m_iTime, 100.0f);
            // Starts the delay at the new time, so that no glide from the default time shifts the
            // echo.
            delay->Reset();
            for (auto& v : delay.m_vIn)
                v[0] = 0.5f;
            delay.Run(48000);
            const auto& v = delay.m_vOut[0];
            // The first 1000 frames are skipped for the dry impulse. The earliest echo is due at
            // frame 4410, 100 ms at 44.1 kHz. If there is none, the search ends at the end of the
            // sound, and the check fails.
            const auto itEcho = std::find_if(v.begin() + 1000, v.end(), [](float f) { return std::abs(f) > 1e-4f; });
            // The time is read back, since the parameter may not have taken 100 exactly. At 48 kHz
            // the case with the late filters expects 48 * 100.45 = 4822 frames, the multi-head
            // delay 19200.
            const float fExpected = 0.001f * fFs * (c.m_fTimes * delay->CtrlValue(c.m_iTime) + c.m_fLate);
            // A filtered echo rises gradually, so its first audible frame is known less exactly
            // than that of an unfiltered one.
            CHECK(std::abs(float(itEcho - v.begin()) - fExpected) <= (c.m_fLate > 0.0f ? 10.0f : 1.0f));
        }
}

TEST_CASE("Delays show the song's tempo, whatever it was when they were made or their setting was saved")
{
    const struct
    {
        CPlugInShell* (*m_pFactory)();
        int m_iSync, m_iTime;
    } aCases[] = { { NewInstanceCTapeDelayShell, 7, kTapeTime },
                   { NewInstanceCStereoDelayShell, kStereoSync, kStereoTimeR },
                   { NewInstanceCBBDDelayShell, 2, 3 },
                   { NewInstanceCMultiHeadTapeDelayShell, 6, 3 } };
    // The flag is static and so shared with the other tests. The old value is kept and put back
    // after the loop.
    const bool bOld = std::exchange(CRuntimeFeatures::m_bMusicalContextIsProvided, true);
    for (const auto& c : aCases) {
        CTestPlugIn other(c.m_pFactory());
        CAPTURE(c.m_iTime);
        other->CtrlSetValue(c.m_iSync, 1.0f);
        other->SetBPM(120.0f);
        other->Idle();
        // The setting is saved at 120 bpm and holds the time that belongs to it. Loaded into a
        // song at 90, that time must be replaced.
        const float fTime = other->CtrlValue(c.m_iTime);
        const std::vector<char> vSetting = SettingOf(*other);

        CPlugInShell* const pNew = c.m_pFactory();
        pNew->SetBPM(90.0f); // hosts may tell it before the set-up
        CTestPlugIn song(pNew);
        song->Idle();
        // At 90 bpm the same note lasts 120 / 90 times as long, which is 1 / 0.75: 500 ms become
        // 666.7.
        const auto check = [&] { CHECK(song->CtrlValue(c.m_iTime) == doctest::Approx(fTime / 0.75f).epsilon(0.01)); };
        // Before the setting is loaded, the time depends on the tempo only if the plug-in starts
        // with sync on.
        if (song->CtrlValue(c.m_iSync) != 0.0f)
            check();
        song->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        song->Idle();
        check();
    }
    CRuntimeFeatures::m_bMusicalContextIsProvided = bOld;
}

TEST_CASE("Delays: a free time that no note comes near is there again when the song's switch was only tried")
{
    enum { kLink = 27 };
    // m_iTimeR is 0 for plug-ins with a single time. The right side is then neither turned nor
    // checked.
    const struct
    {
        CPlugInShell* (*m_pFactory)();
        int m_iSync, m_iTime, m_iTimeR, m_iNote;
    } aCases[] = { { NewInstanceCTapeDelayShell, 7, kTapeTime, 0, kTapeNote },
                   { NewInstanceCStereoDelayShell, kStereoSync, kStereoTimeL, kStereoTimeR, kStereoNoteL },
                   { NewInstanceCBBDDelayShell, 2, 3, 9, 4 },
                   { NewInstanceCMultiHeadTapeDelayShell, 6, 3, 0, 4 } };
    const bool bOld = std::exchange(CRuntimeFeatures::m_bMusicalContextIsProvided, true);
    for (const auto& c : aCases)
        for (const EventSource eSource : { kSourceUser, kSourceAutomation }) {
            CAPTURE(c.m_iTime);
            CTestPlugIn delay(c.m_pFactory());
            const auto tempo = [&](float fBPM) {
                delay->SetBPM(fBPM);
                delay->Idle();
            };
            const auto check = [&](float fLeft, float fRight) {
                CHECK(delay->CtrlValue(c.m_iTime) == doctest::Approx(fLeft).epsilon(0.001));
                if (c.m_iTimeR)
                    CHECK(delay->CtrlValue(c.m_iTimeR) == doctest::Approx(fRight).epsilon(0.001));
            };
            // At 90 bpm 60 ms would be the note 240000 / 90 / 60 = 44. Switching to sync and back
            // would therefore lose the time if it were only worked out from the nearest note.
            tempo(90.0f);
            Turn(delay, c.m_iSync, 0.0f);
            Turn(delay, c.m_iTime, 60.0f);
            if (c.m_iTimeR)
                Turn(delay, c.m_iTimeR, 50.0f);
            // Only the stereo delay has its sync switch at this number. The link follows after
            // both times are set, since a linked side would have been dragged along by the other.
            if (c.m_iSync == kStereoSync)
                delay->GetController(kLink)->SetValue(1.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
            for (const float fBPM : { 90.0f, 77.0f }) { // the tempo may change meanwhile
                // A full try of the switch: on, perhaps a new tempo, the note told once more, and
                // off. Telling a note that already stands there is no change and must not discard
                // the remembered free time.
                Turn(delay, c.m_iSync, 1.0f, eSource);
                tempo(fBPM);
                Turn(delay, c.m_iNote, delay->CtrlValue(c.m_iNote), eSource); // a lane may tell what stands there
                Turn(delay, c.m_iSync, 0.0f, eSource);
                check(60.0f, 50.0f);
            }
            tempo(120.0f);
            // A setting with sync on and an eighth, made in a plug-in of its own that has heard of
            // no tempo. That counts as 120 bpm, so its time is 240000 / 120 / 8 = 250 ms.
            const std::vector<char> vSynced = [&] {
                CTestPlugIn other(c.m_pFactory());
                Turn(other, c.m_iSync, 1.0f);
                Turn(other, c.m_iNote, 8.0f);
                return SettingOf(*other);
            }();
            // The setting is loaded while the switch is on and 60 ms are remembered. Loading must
            // forget them, or switching off would bring back a time from before the load.
            Turn(delay, c.m_iSync, 1.0f, eSource);
            CHECK(delay->SetSettings(vSynced.data(), long(vSynced.size()), 0, nullptr) == 0);
            Turn(delay, c.m_iSync, 0.0f, eSource);
            CHECK(delay->CtrlValue(c.m_iTime) == doctest::Approx(250.0f).epsilon(0.001)); // the other song's
        }
    CRuntimeFeatures::m_bMusicalContextIsProvided = bOld;
}

TEST_CASE("Stereo delay: linked sides move together by hand, automation moves each alone")
{
    enum { kMixL = 1, kMixR, kLink = 27 };
    CTestPlugIn delay(NewInstanceCStereoDelayShell());
    const auto mixes = [&](float fLeft, float fRight) {
        CHECK(delay->CtrlValue(kMixL) == fLeft);
        CHECK(delay->CtrlValue(kMixR) == fRight);
    };
    // The sides aren't linked yet, so the left one keeps its 30.
    Turn(delay, kMixR, 50.0f);
    mixes(30.0f, 50.0f);
    delay->GetController(kLink)->SetValue(1.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    // The partner moves by the same amount, not in proportion: 30 to 40 takes 50 to 60. In the
    // next step 60 to 100 takes 40 to 80.
    Turn(delay, kMixL, 40.0f);
    mixes(40.0f, 60.0f);
    Turn(delay, kMixR, 100.0f);
    mixes(80.0f, 100.0f);
    // A lane holds the values of its own side only. If the partner followed, playing back two
    // lanes would make each disturb the other.
    Turn(delay, kMixR, 90.0f, kSourceAutomation);
    mixes(80.0f, 90.0f);

    // Both are let go, also if the song has parted them
    delay.m_Host.TakeReports();
    // A report is the parameter's number with 0 for taking hold and 1 for letting go. Taking hold
    // of the left mix also takes the right one, which is reported first. TakeReports empties the
    // list, so calls without a check discard what came before.
    delay->GetController(kMixL)->ChangeMouseState(true, nullptr, -1);
    CHECK(delay.m_Host.TakeReports() == "2:0 1:0 ");
    // The link goes off while the hand still holds the left mix. The right one was taken along and
    // must be let go too, or the host would think it held for good.
    delay->CtrlSetFaderPosition(kLink, 0, kSourceAutomation);
    delay.m_Host.TakeReports();
    delay->GetController(kMixL)->ChangeMouseState(false, nullptr, -1);
    CHECK(delay.m_Host.TakeReports() == "2:1 1:1 ");
    // Each side is now held by its own hand, and the link is off. Letting go of the left must not
    // release the right.
    for (int i : { kMixL, kMixR }) // two hands
        delay->GetController(i)->ChangeMouseState(true, nullptr, -1);
    delay.m_Host.TakeReports();
    delay->GetController(kMixL)->ChangeMouseState(false, nullptr, -1);
    CHECK(delay.m_Host.TakeReports() == "1:1 ");
    delay->GetController(kMixR)->ChangeMouseState(false, nullptr, -1);
    delay->GetController(kLink)->SetValue(1.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);

    // Notes move the times, too: free ones go on from there, 5 or 10 ms a step
    const auto sync = [&](float f) {
        delay->GetController(kStereoSync)->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    };
    sync(1.0f);
    // Automation sets each side alone, to 500 ms on the left and 250 on the right at 120 bpm.
    Turn(delay, kStereoNoteL, 4.0f, kSourceAutomation);
    Turn(delay, kStereoNoteR, 8.0f, kSourceAutomation);
    // By hand the linked right side goes along: the left doubles from a quarter to a half note,
    // the right from an eighth to a quarter, which is 500 ms.
    Turn(delay, kStereoNoteL, 2.0f);
    sync(0.0f);
    CHECK(delay->CtrlValue(kStereoTimeR) == 500.0f);
    // Linked times move by steps, not by milliseconds: one step takes the left from 1000 to 1010,
    // and one step takes the right from 500 to 505.
    Turn(delay, kStereoTimeL, 1010.0f);
    CHECK(delay->CtrlValue(kStereoTimeR) == 505.0f);
}

TEST_CASE("Stereo delay: a routing shares out the feedback, and is recognised")
{
    enum { kFeedbackL = 5, kFeedbackR, kLR, kRL, kInputL = 16, kInputR, kPhaseR = 19, kPhaseLR, kRouting = 59 };
    CTestPlugIn delay(NewInstanceCStereoDelayShell());
    const auto route = [&](float f) {
        delay->GetController(kRouting)->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    };
    // The arguments stand in the order left, left to right, right to left, right, and last the
    // routing shown. 0 means that the values match none.
    const auto check = [&](float fL, float fLR, float fRL, float fR, float fRouting) {
        CHECK(delay->CtrlValue(kFeedbackL) == fL);
        CHECK(delay->CtrlValue(kLR) == fLR);
        CHECK(delay->CtrlValue(kRL) == fRL);
        CHECK(delay->CtrlValue(kFeedbackR) == fR);
        CHECK(delay->CtrlValue(kRouting) == fRouting);
    };
    check(40.0f, 10.0f, 10.0f, 40.0f, 0.0f);
    // The sum of all feedback stays: 40 + 10 + 10 + 40 = 100, shared by the two straight paths as
    // 50 each.
    route(1.0f); // straight
    check(50.0f, 0.0f, 0.0f, 50.0f, 1.0f);
    // Unequal sides aren't the straight routing any more. Once the right is turned to 60 as well,
    // it is recognised without having been chosen.
    Turn(delay, kFeedbackL, 60.0f);
    check(60.0f, 0.0f, 0.0f, 50.0f, 0.0f);
    Turn(delay, kFeedbackR, 60.0f);
    check(60.0f, 0.0f, 0.0f, 60.0f, 1.0f);
    // This routing uses three paths, so 60 + 60 = 120 is shared out as 40 each. It also sets the
    // inputs and phases.
    route(9.0f); // rotate to the left
    check(0.0f, 40.0f, 40.0f, 40.0f, 9.0f);
    CHECK(delay->CtrlValue(kInputL) == 0.0f);
    CHECK(delay->CtrlValue(kInputR) == 3.0f);
    CHECK(delay->CtrlValue(kPhaseLR) == -1.0f);
    CHECK(delay->CtrlValue(kPhaseR) == -1.0f);
    for (float f = 1.0f; f <= 10.0f; ++f) { // also from a song, which has whole percents
        CTestPlugIn loaded(NewInstanceCStereoDelayShell());
        // Each routing starts from the same straight paths with 50 + 60 = 110 in all. That doesn't
        // divide evenly by three: 36.7 each has to be rounded when saved, and the routing must be
        // recognised all the same.
        route(1.0f);
        Turn(delay, kFeedbackL, 50.0f);
        Turn(delay, kFeedbackR, 60.0f);
        route(f);
        const std::vector<char> v = SettingOf(*delay);
        CHECK(loaded->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        CHECK(loaded->CtrlValue(kRouting) == f);
    }
}

TEST_CASE("Sample delay: both units show the same delay, cut to whole samples")
{
    enum { kSamplesL = 1, kSamplesR, kLink, kUnit, kMsL, kMsR };
    CTestPlugIn delay(NewInstanceCSampleDelayShell(), 2, 96000.0f, 48000);
    // 960 samples at 96 kHz are 960 / 96 = 10 ms.
    Turn(delay, kSamplesL, 960.0f);
    CHECK(delay->CtrlValue(kMsL) == 10.0f);
    // Linking takes the left value over to the right.
    Turn(delay, kLink, 1.0f);
    CHECK(delay->CtrlValue(kSamplesR) == 960.0f);
    Turn(delay, kUnit, 1.0f);
    // 200 ms at 96 kHz are 19200 samples. The sample parameter ends at 10000 and shows that, while
    // the sound below follows the milliseconds.
    Turn(delay, kMsR, 200.0f); // further than the samples go
    CHECK(delay->CtrlValue(kMsL) == 200.0f);
    CHECK(delay->CtrlValue(kSamplesL) == 10000.0f);
    delay.m_vIn[0][0] = 1.0f;
    delay.Run(48000);
    CHECK(delay.m_vOut[0][19200] == 1.0f);

    // A look at the other unit changes nothing, and a host may recall the delays in any order
    for (float fFs : { 44100.0f, 192000.0f }) {
        CAPTURE(fFs);
        CTestPlugIn aligned(NewInstanceCSampleDelayShell(), 2, fFs);
        // 443 samples at 44.1 kHz are 10.045 ms. Shown as 10.0 ms and converted back they would be
        // 441, so the unit switch must not go by a rounded value.
        Turn(aligned, kSamplesL, 443.0f);
        Turn(aligned, kUnit, 1.0f);
        const auto vSetting = SettingOf(*aligned);
        Turn(aligned, kUnit, 0.0f);
        CHECK(aligned->CtrlValue(kSamplesL) == 443.0f);
        // The setting was saved with milliseconds as the unit. Switching back after loading must
        // still give the exact 443.
        CHECK(aligned->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        Turn(aligned, kUnit, 0.0f);
        CHECK(aligned->CtrlValue(kSamplesL) == 443.0f);
        Turn(aligned, kUnit, 1.0f);
        // Once the milliseconds are really turned, the samples follow: 2205 at 44.1 kHz, 9600 at
        // 192 kHz, both within the range.
        Turn(aligned, kMsL, 50.0f);
        CHECK(aligned->CtrlValue(kSamplesL) == doctest::Approx(0.05f * fFs));
        // The samples arrive before the unit that makes them count, as in a recall by the host.
        // They must not be lost to the 50 ms that were in force.
        Turn(aligned, kSamplesL, 441.0f);
        Turn(aligned, kUnit, 0.0f);
        CHECK(aligned->CtrlValue(kSamplesL) == 441.0f);
    }
}

TEST_CASE("Tape echoes: what still echoes doesn't chirp when a setting with another time is loaded")
{
    const auto newPedal = [] {
        return static_cast<CPlugInShell*>(CStompBoxFactory::CreateStompBox(eSBBaseTypeEcho, true));
    };
    constexpr long kPedalTime = 3;
    // The plug-in, the parameter that sets its time, and a value that differs from the one it
    // starts with.
    const std::tuple<CPlugInShell* (*)(), long, float> aCases[] = { { NewInstanceCEchoShell_33, kEchoTime, 11.0f },
                                                                    { NewInstanceCTapeDelayShell, kTapeNote, 11.0f },
                                                                    { newPedal, kPedalTime, 100.0f } };
    for (const auto& [pfnNew, lTime, fTime] : aCases) {
        CAPTURE(lTime);
        CTestPlugIn echo(pfnNew(), 1, 48000.0f, 48000), other(pfnNew());
        Turn(other, lTime, fTime);
        // The other plug-in only serves to make a setting with the new time. The echo under test
        // never has its own parameter turned.
        const std::vector<char> vSetting = SettingOf(*other);
        for (auto& v : echo.m_vIn)
            std::ranges::copy(Sine(48000, 200.0f, 0.25f), v.begin());
        // The first run fills the tape, the second gives the steady sound whose largest bend is
        // the measure. 200 Hz make 200 whole cycles in 48000 frames, so runs with the same input
        // join without a jump.
        echo.Run(48000);
        echo.Run(48000);
        const float fBend = LargestBend(echo.m_vOut[0]);
        const std::vector<char> vBefore = SettingOf(*echo);
        // If the head slid to the new time, the old echoes would change pitch on the way. That
        // shows as bends well above those of the steady sound.
        echo->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        echo.Run(48000);
        CHECK(LargestBend(echo.m_vOut[0]) < 2.0f * fBend);
        echo->SetSettings(vBefore.data(), long(vBefore.size()), 0, nullptr);
        // 480 frames are 10 ms, after which a third setting interrupts the change that the second
        // one began.
        echo.Run(480); // it still fades over when the next one comes
        echo->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        echo.Run(48000);
        CHECK(LargestBend(echo.m_vOut[0]) < 2.0f * fBend);
    }
}

TEST_CASE("Older settings of the delays keep their sound")
{
    // The sample delay knew no milliseconds, and before that no unit
    for (const std::vector<float>& vStored :
         { std::vector{ 0.0f, 480.0f, 960.0f, 0.0f }, { 0.0f, 480.0f, 960.0f, 0.0f, 1.0f } }) {
        CTestPlugIn samples(NewInstanceCSampleDelayShell(), 2);
        // Moves the delay away from the stored 480, so that the checks can't pass on values left
        // from before.
        Turn(samples, 1, 4800.0f);
        const auto vOld = Setting(*samples, vStored);
        CHECK(samples->SetSettings(vOld.data(), long(vOld.size()), 0, nullptr) == 0);
        // The milliseconds must have been derived from the samples on loading: 480 / 48 = 10 and
        // 960 / 48 = 20.
        Turn(samples, 4, 1.0f);
        CHECK(samples->CtrlValue(5) == 10.0f);
        CHECK(samples->CtrlValue(6) == 20.0f);
        CHECK(samples->CtrlValue(1) == 480.0f);
    }

    // The tape delay's feedback was cubed; deviations were a groove around 50 %
    std::vector<float> v(24);
    // Feedback 50, sync on, a quarter note, and a groove of 55.
    v[4] = 50.0f;
    v[7] = 1.0f;
    v[8] = 4.0f;
    v[9] = 55.0f;
    CTestPlugIn tape(NewInstanceCTapeDelayShell());
    auto vBlob = Setting(*tape, v);
    CHECK(tape->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(tape->CtrlValue(kTapeFeedback) == 75.0f);
    // The groove's distance from its middle counts twice: (55 - 50) * 2 = 10 %. With a quarter of
    // 500 ms this gives the 550 ms checked next.
    CHECK(tape->CtrlValue(kTapeDeviation) == 10.0f);
    CHECK(tape->CtrlValue(kTapeTime) == doctest::Approx(550.0f));
    // The spread has number 24, just past the 24 stored values. A parameter that the old setting
    // lacks must be set so that it changes nothing.
    CHECK(tape->CtrlValue(kTapeSpread) == 0.0f);
    // The free time was the sum of two
    v.resize(20);
    // 20 values end before kTapeTime, so the time has to come from these two: 330 + 4.5 = 334.5
    // ms. With sync on they don't count, and the note gives 550 again.
    v[kTapeOldCoarse] = 330.0f;
    v[kTapeOldFine] = 4.5f;
    for (bool bSynced : { false, true }) {
        v[7] = bSynced;
        vBlob = Setting(*tape, v);
        CHECK(tape->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
        CHECK(tape->CtrlValue(kTapeTime) == doctest::Approx(bSynced ? 550.0f : 334.5f).epsilon(0.001));
    }

    // The stereo delay had one pair of filters
    v = std::vector<float>(16, 50.0f);
    // Numbers 9 and 10 hold the one high cut and the one low cut, 11 switches sync off. Each
    // filter value must reach both sides.
    v[9] = 3000.0f;
    v[10] = 200.0f;
    v[11] = 0.0f;
    CTestPlugIn stereo(NewInstanceCStereoDelayShell());
    vBlob = Setting(*stereo, v);
    CHECK(stereo->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    for (long i : { kStereoHighCutL, kStereoHighCutR })
        CHECK(stereo->CtrlValue(i) == doctest::Approx(3000.0f).epsilon(0.05));
    for (long i : { kStereoLowCutL, kStereoLowCutR })
        CHECK(stereo->CtrlValue(i) == doctest::Approx(200.0f).epsilon(0.03));

    // The echo's settings carry its number: it takes no others, and the tape delay doesn't take them
    CTestPlugIn echo(NewInstanceCEchoShell_33());
    // A result other than 0 means that the setting was refused. The two blobs differ only in the
    // number given to Setting, so that number alone decides.
    vBlob = Setting(*echo, std::vector<float>(28, 7.0f));
    CHECK(echo->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) != 0);
    vBlob = Setting(*echo, std::vector<float>(28, 7.0f), 33);
    CHECK(echo->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(echo->CtrlValue(kEchoTime) == 7.0f);
    CHECK(tape->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) != 0);
}

TEST_CASE("Automation of the older delays is translated")
{
    using TEvents = std::vector<std::pair<long, long>>;
    const struct
    {
        CPlugInShell* (*m_pNew)();
        // How many values the old setting has, and the number that it carries. Both are needed to
        // build a blob like those that came with the old events.
        long m_lCount, m_lSubType;
        // Decides what a note event means: with sync it stays a note, without it becomes a time.
        bool m_bSynced;
        // Pairs of parameter and fader position. One old event can give several new ones: a mix of
        // 30 becomes wet 30 and dry 100 - 30 = 70, one high cut becomes two. Others give none,
        // such as the tempo. Coarse and fine time were added, so the translation has to remember
        // the last coarse value: fine 50 after coarse 2000 gives 2050.
        TEvents m_vOld, m_vNew;
    } aCases[] = {
        { NewInstanceCTapeDelayShell,
          24,
          0,
          true,
          { { kTapeOldMix, 30 }, { kTapeDeviation, 63 }, { kTapeNote, 2 }, { kTapeTempo, 100 } },
          { { kTapeWet, 30 }, { kTapeDry, 70 }, { kTapeDeviation, 126 }, { kTapeNote, 8 } } },
        { NewInstanceCTapeDelayShell,
          24,
          0,
          true,
          { { kTapeOldCoarse, 19 }, { kTapeOldFine, 50 }, { kTapeFeedback, 50 } },
          { { kTapeTime, 2000 }, { kTapeTime, 2050 }, { kTapeFeedback, 75 } } },
        // Free: a groove of 50 % of a 1/4 at 100 bpm is 600 ms. A new note steps there from the old time.
        { NewInstanceCTapeDelayShell,
          24,
          0,
          false,
          { { kTapeNote, 3 } },
          { { kTapeTime, 5999 }, { kTapeTime, 2999 } } },
        { NewInstanceCStereoDelayShell,
          16,
          0,
          true,
          { { kStereoOldHighCut, 60 }, { kStereoDeviationL, 63 }, { kStereoNoteL, 1 }, { kStereoTimeL, 49 } },
          { { kStereoHighCutL, 60 },
            { kStereoHighCutR, 60 },
            { kStereoDeviationL, 126 },
            { kStereoNoteL, 8 },
            { kStereoTimeL, 370 } } },
        { NewInstanceCEchoShell_33, 24, 33, true, { { kEchoTime, 7 }, { kEchoFeedback, 3 } }, { { kEchoTime, 8 } } },
    };
    for (const auto& c : aCases) {
        CTestPlugIn plugIn(c.m_pNew());
        std::vector<float> v(size_t(c.m_lCount));
        // For the tape delay these are sync, a quarter note and a groove of 50, which is no
        // deviation.
        v[7] = float(c.m_bSynced);
        v[8] = 4.0f;
        v[9] = 50.0f;
        // This is the tempo of 100 bpm. A setting of 16 values has no number 16, so it goes into
        // the last one.
        v[c.m_lCount > 16 ? 16 : 15] = 100.0f;
        const auto vBlob = Setting(*plugIn, v, c.m_lSubType);
        std::vector<TConvertAutoEvent> vIn, vOut;
        for (const auto& [lIndex, lPosition] : c.m_vOld)
            vIn.push_back({ lIndex, lPosition });
        // The events alone don't tell whether sync was on or what the other values were, so the
        // old setting goes in with them.
        CHECK(plugIn->ConvertLegacyAutomation(vIn, vOut, vBlob.data(), long(vBlob.size())));
        // Both lists become text, which compares their order and length as well and shows them
        // whole if they differ.
        std::string sNew, sExpected;
        for (const TConvertAutoEvent& event : vOut)
            sNew += std::to_string(event.index) + ":" + std::to_string(event.position) + " ";
        for (const auto& [lIndex, lPosition] : c.m_vNew)
            sExpected += std::to_string(lIndex) + ":" + std::to_string(lPosition) + " ";
        CHECK(sNew == sExpected);
    }
}
