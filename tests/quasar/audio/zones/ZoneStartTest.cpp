/*
 * Checks which zone groups start for a note. A group joins its conditions, and these ask managers
 * for round robin position, key switch and controllers, which the tests feed with notes and
 * controller changes first. Round robin conditions count in their manager for as long as they
 * exist, so the tests also watch that number fall back to zero. The last test edits a group in one
 * thread while another asks it.
 */
#include "platform/Random.h"
#include "quasar/EmptyPreset.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include <atomic>
#include <stdexcept>
#include <doctest/doctest.h>
#include <thread>

using namespace QuasarParams;

namespace {
// Notes below 24 are key switches, control 3 stands at 0.25 and the snapshot is whatever the test
// sets.
struct Preset : EmptyPreset
{
    bool hasMatchingKeyswitch(int, int iNote) const override { return iNote < 24; }
    int getIntParamValue(QuasarParamID id) override { return id == kPerCur ? m_iSnapshot : 0; }
    float getFloatParamValue(QuasarParamID id) override { return id == kContrl3 ? 0.25f : 0.0f; }
    int m_iSnapshot = 0;
};

struct Rig
{
    // Both managers have to hear the note before matches is asked, as the conditions only look at
    // what the managers hold by then.
    void Play(int iNote = 60)
    {
        m_pRoundRobin->noteOn(iNote, 100, m_Random);
        m_pKeyswitch->noteOn(iNote, 100, m_Random);
    }
    std::shared_ptr<KAZoneStartInterface> Keyswitch(int iFrom, int iTo)
    {
        return std::make_shared<KAZoneStartKeyswitch>(m_pKeyswitch, iFrom, iTo);
    }
    // Counts controllers from 0, so 2 is control 3; the table below uses 17 for the wheel.
    std::shared_ptr<KAZoneStartInterface> Controller(int i, float fFrom, float fTo)
    {
        return std::make_shared<KAZoneStartController>(m_pController, KAZoneStartControllerID(i), fFrom, fTo);
    }
    std::shared_ptr<KAZoneStartInterface> RoundRobin(int iPosition)
    {
        return std::make_shared<KAZoneStartRoundRobin>(m_pRoundRobin, iPosition);
    }

    // Declared before the managers, which get its address, and so destroyed after them.
    Preset m_Preset;
    VXRandomnessSource m_Random{ "Test", 1, true };
    std::shared_ptr<KARoundRobinManager> m_pRoundRobin = std::make_shared<KARoundRobinManager>();
    std::shared_ptr<KAKeyswitchManager> m_pKeyswitch = std::make_shared<KAKeyswitchManager>(&m_Preset, 0);
    std::shared_ptr<KAControllerManager> m_pController = std::make_shared<KAControllerManager>(&m_Preset);
};

// A note start event carries two bits, so a group can wait for either kind of note or just one.
const KAZoneTrigger kFirst = KAZoneTrigger(kTriggerNoteStart | kTriggerFirstNote);
const KAZoneTrigger kLegato = KAZoneTrigger(kTriggerNoteStart | kTriggerLegatoNote);
}

TEST_CASE("Zone groups: round robin takes each position in turn, however often it is used")
{
    // Positions are played in ascending order whatever the order of adding, and a position used
    // twice gets one turn: 1, 2, 1 plays as 1, 2, 1, 2. With none at all the position stays 0.
    const struct { std::vector<int> m_vPositions, m_vPlayed; } aCases[] = {
        { { 3, 1, 2 }, { 1, 2, 3, 1, 2 } },
        { { 1, 2, 1 }, { 1, 2, 1, 2 } },
        { { 5 }, { 5, 5 } },
        { {}, { 0, 0 } },
    };
    for (const auto& c : aCases) {
        Rig rig;
        std::vector<std::shared_ptr<KAZoneStartInterface>> vStarts;
        for (int i : c.m_vPositions)
            vStarts.push_back(rig.RoundRobin(i));
        for (int iRound = 0; iRound < 2; ++iRound) { // a reset starts over
            rig.m_pRoundRobin->reset();
            for (int iPlayed : c.m_vPlayed) {
                rig.Play();
                CHECK(rig.m_pRoundRobin->getCurrentRoundRobinPosition() == iPlayed);
                for (size_t i = 0; i < vStarts.size(); ++i)
                    CHECK(vStarts[i]->matches(60, 0) == (c.m_vPositions[i] == iPlayed));
            }
        }
        // The vector holds the last references, so clearing it destroys the conditions and takes
        // their positions out of the manager.
        vStarts.clear();
        CHECK(rig.m_pRoundRobin->getNumRoundRobinPositions() == 0);
    }
}

TEST_CASE("Zone groups: each note draws one of the random conditions")
{
    Rig rig;
    std::vector<std::shared_ptr<KAZoneStartInterface>> vStarts;
    for (int i = 0; i < 3; ++i)
        vStarts.push_back(std::make_shared<KAZoneStartRandomRoundRobin>(rig.m_pRoundRobin));
    // A clone draws as a condition of its own, which makes four of them and not three with one
    // counted twice.
    vStarts.push_back(vStarts[0]->clone());
    int aHits[4] = {};
    for (int iNote = 0; iNote < 4000; ++iNote) {
        rig.Play();
        int iHits = 0;
        for (int i = 0; i < 4; ++i)
            if (vStarts[size_t(i)]->matches(60, 0))
                ++aHits[i], ++iHits;
        REQUIRE(iHits == 1);
    }
    // With four equal chances the spread is about 27 hits, so 150 leaves more than five times
    // that.
    for (int iHits : aHits)
        CHECK(std::abs(iHits - 1000) < 150);
}

TEST_CASE("Zone groups: conditions and how they are joined")
{
    Rig rig;
    rig.m_Preset.m_iSnapshot = 4;
    rig.m_pController->controllerChanged(1, 127);
    rig.m_pController->controllerChanged(200, 5); // no such controller
    const auto pAlways = std::make_shared<KAZoneStartAlways>();
    // The upper bound is left out, so a range from 0 to 0 holds no value. Only at the very top
    // does it count, as the wheel at 127 shows.
    const auto pNever = rig.Controller(0, 0.0f, 0.0f);
    // Each operation joins its condition to the one after it, so the last one has no effect. Key
    // switch numbers run through three ranges: low ones are snapshots, 10 means the source's key
    // switch 2 and 11 to 17 mean 3 to 9, and 18 to 145 are the 128 notes. The last case tells
    // strict order from precedence: (always or never) and never is false, while always or (never
    // and never) would be true.
    const struct { char m_aWhat[50]; std::vector<std::pair<std::shared_ptr<KAZoneStartInterface>, int>> m_vStarts; bool m_bStarts; } aCases[] = {
        { "no condition", {}, true },
        { "snapshot 4 lies in 3 to 5", { { rig.Keyswitch(3, 5), 0 } }, true },
        { "snapshot 4 isn't 5", { { rig.Keyswitch(5, 5), 0 } }, false },
        { "the source's key switch is 2", { { rig.Keyswitch(10, 10), 0 } }, true },
        { "the source's key switch isn't 3", { { rig.Keyswitch(11, 17), 0 } }, false },
        { "no key switch was played yet", { { rig.Keyswitch(18, 145), 0 } }, false },
        { "control 3 is 0.25", { { rig.Controller(2, 0.2f, 0.3f), 0 } }, true },
        { "the larger bound isn't part of the range", { { rig.Controller(2, 0.25f, 0.1f), 0 } }, false },
        { "the wheel's top is", { { rig.Controller(17, 0.5f, 1.0f), 0 } }, true },
        { "never or always", { { pNever, kStartOr }, { pAlways, 0 } }, true },
        { "always and never", { { pAlways, kStartAnd }, { pNever, 0 } }, false },
        { "always, but not always", { { pAlways, kStartAndNot }, { pAlways, 0 } }, false },
        { "an operation nobody knows changes nothing", { { pAlways, 7 }, { pNever, 0 } }, true },
        { "from left to right", { { pAlways, kStartOr }, { pNever, kStartAnd }, { pNever, 0 } }, false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        KAZoneGroup group(0);
        // A new group already has a condition that always holds, which would otherwise come first
        // in every row.
        group.clear();
        for (const auto& [pStart, iOp] : c.m_vStarts)
            group.addStart(pStart, KAZoneStartLogicOp(iOp));
        CHECK(group.matches(60, kFirst, 2) == c.m_bStarts);
        CHECK(KAZoneGroup(1, std::make_shared<KAZoneGroup>(0)).matches(60, kFirst, 2));
    }
    // Here -1 stands for no round robin position, leaving key switch 20 as what the group waits
    // for.
    KAZoneGroup group(0, kTriggerNoteStart, -1, 20, rig.m_pRoundRobin, rig.m_pKeyswitch);
    CHECK(!group.matches(60, kFirst, 0));
    rig.Play(20);
    rig.Play(60); // no key switch: the last one stays
    CHECK(group.matches(60, kFirst, 0));
}

TEST_CASE("Zone groups: the trigger decides which events start them")
{
    // A group starts when its trigger and the event have a bit in common, so kTriggerNoteStart
    // takes first and legato notes alike and 0 takes nothing.
    const struct { int m_iTrigger; bool m_bFirst, m_bLegato, m_bRelease; } aCases[] = {
        { 0, false, false, false },
        { kTriggerNoteStart, true, true, false },
        { kTriggerFirstNote, true, false, false },
        { kTriggerLegatoNote, false, true, false },
        { kTriggerRelease, false, false, true },
    };
    for (const auto& c : aCases) {
        const KAZoneGroup group(0, KAZoneTrigger(c.m_iTrigger), 0.0f, 0);
        CHECK(group.matches(60, kFirst, 0) == c.m_bFirst);
        CHECK(group.matches(60, kLegato, 0) == c.m_bLegato);
        CHECK(group.matches(60, kTriggerRelease, 0) == c.m_bRelease);
    }
}

TEST_CASE("Zone groups: an imported zone finds the group made for its position and key switch, and no other")
{
    Rig rig;
    // The pair 40, 3 is there to catch position and key switch being swapped. A group with both
    // numbers must not be found by one of them alone.
    const int aNumbers[][2] = { { 3, -1 }, { -1, 40 }, { 3, 40 }, { 4, -1 }, { -1, 41 }, { 40, 3 } };
    for (const auto& made : aNumbers)
        for (const auto& wanted : aNumbers) {
            const KAZoneGroup group(0, kTriggerNoteStart, made[0], made[1], rig.m_pRoundRobin, rig.m_pKeyswitch);
            const bool bSame = made[0] == wanted[0] && made[1] == wanted[1];
            CHECK(group.matchesOnly(kTriggerNoteStart, wanted[0], wanted[1]) == bSame);
            // The trigger has to be equal here; sharing the note start bit, which is enough for
            // matches, doesn't do.
            CHECK(!group.matchesOnly(kFirst, wanted[0], wanted[1]));
        }
}

TEST_CASE("Zone groups: conditions change while notes ask")
{
    Rig rig;
    KAZoneGroup group(0);
    // With this operation the result is true whatever follows, so a false answer below can only
    // come from a half-finished edit.
    group.setLogicOp(0, kStartOr); // always, or whatever else there is
    std::atomic<bool> bDone{ false };
    std::thread editor([&] {
        for (int i = 0; i < 2000; ++i) {
            const auto p = group.addStart(rig.RoundRobin(i % 5), kStartOr);
            group.replaceStart(p, rig.RoundRobin(1));
            // Takes away what this round added, so the group is back to one condition before the
            // next round.
            CHECK(group.removeStart(group.getNumStarts() - 1));
        }
        bDone = true;
    });
    while (!bDone) {
        rig.Play();
        // A REQUIRE would throw past the running thread, and destroying a std::thread that wasn't
        // joined ends the program.
        CHECK(group.matches(60, kFirst, 0));
    }
    editor.join();
    CHECK(group.getNumStarts() == 1);
    CHECK_THROWS_AS(group.getStart(1), std::out_of_range);
    group.removeStart(0);
    // Proves that the conditions swapped out by replaceStart were released too, not just the
    // removed ones.
    CHECK(rig.m_pRoundRobin->getNumRoundRobinPositions() == 0);
}
