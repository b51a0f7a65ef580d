/*
 * Renders known notes into sample buffers, lets the note finders listen and compares the events
 * they tell with what was played. A list of TPlayed describes the sound in seconds. Play() turns
 * it into samples, and References() turns it into the note events that a finder is told to expect.
 * The service gets its sound in calls of its own, while the finders are fed by Listen() in blocks
 * of 256 samples, after SetAnalysis() and SetAprioriEvents(). Events count in samples, so the
 * checks divide positions by kFs before they compare them with seconds.
 */
#include "Material.h"
#include "analysis/notes/NoteFinderBlind.h"
#include "analysis/notes/NoteFinderMatch.h"
#include "analysis/notes/NoteFinderService.h"
#include <doctest/doctest.h>
#include <set>

static constexpr float kFs = 48000.0f;

struct TPlayed
{
    // Both in seconds, and shared by all of m_vNotes, which sound together as one chord.
    double m_dTime, m_dLength;
    std::vector<int> m_vNotes;
};

// The buffer is exactly dSeconds long, so callers choose it to hold their last note. A chord
// shares a level of 0.4 among its notes: four notes get 0.1 each. An entry without notes adds
// nothing, and the division by its size isn't reached.
static std::vector<float> Play(std::vector<TPlayed> const& vPlayed, double dSeconds, float fFs = kFs)
{
    std::vector<float> v(size_t(dSeconds * double(fFs)));
    for (TPlayed const& played : vPlayed)
        for (int iNote : played.m_vNotes)
            AddNote(v, played.m_dTime, played.m_dLength, iNote, fFs, 0.4f / float(played.m_vNotes.size()));
    return v;
}

// Whether a note could be an overtone of another one: an octave, a twelfth or two octaves above
static bool IsHidden(int iNote, std::set<int> const& notes)
{
    // Looks downwards only: in { 45, 57 } the 57 is hidden, because 57 - 12 is there, but the 45
    // isn't.
    return notes.count(iNote - 12) || notes.count(iNote - 19) || notes.count(iNote - 24);
}

// Chords between A2 and D5, one every 1.5 seconds
static std::vector<TPlayed> RandomChords(int iCount, size_t uNotes)
{
    std::vector<TPlayed> v;
    // A fixed seed gives the same chords on each run, so the limits in the tests below can be
    // tight. The unsigned product wraps around at 32 bits, which is well defined.
    uint32_t u = 1;
    while (int(v.size()) < iCount) {
        std::set<int> notes;
        while (notes.size() < uNotes) {
            u = u * 1664525u + 1013904223u;
            // The lowest bits of such a generator repeat after a few steps, hence the shift. The
            // remainder is 0 to 29, which gives notes 45 to 74. A note drawn twice doesn't make
            // the set grow, so the loop goes on until uNotes different ones are there.
            notes.insert(45 + int((u >> 10) % 30));
        }
        // A chord with a hidden note is dropped as a whole and drawn anew. Times follow the number
        // of chords kept, so a dropped one leaves no gap: the 40th begins at 0.5 + 1.5 * 39 = 59
        // seconds and ends at 60.
        if (std::none_of(notes.begin(), notes.end(), [&](int iNote) { return IsHidden(iNote, notes); }))
            v.push_back({ 0.5 + 1.5 * double(v.size()), 1.0, { notes.begin(), notes.end() } });
    }
    return v;
}

TEST_CASE("Note finder: finds the notes of chords, whatever the block")
{
    const struct
    {
        size_t m_uNotes;
        float m_fFound, m_fFalse; // least and most, as shares of what was played
    } aCases[] = { { 1, 1.0f, 0.0f }, { 2, 1.0f, 0.02f }, { 3, 1.0f, 0.02f }, { 4, 0.96f, 0.03f } };
    // With four notes per chord 160 are played, so at least 154 must be found and at most 4 may be
    // false. With one note per chord there is no tolerance at all.
    for (auto const& c : aCases) {
        CAPTURE(c.m_uNotes);
        const std::vector<TPlayed> vChords = RandomChords(40, c.m_uNotes);
        std::vector<float> v = Play(vChords, 61.0);
        // Makes a new service for each block size, so that nothing learned in one run can help the
        // next.
        const auto notes = [&](unsigned uBlock) {
            return VXDSPNoteFinderService(v.data(), unsigned(v.size()), kFs, uBlock).compileEvents();
        };
        // 1000 isn't a power of two and doesn't divide the length of the buffer's chords evenly,
        // so onsets fall anywhere within a block. The comparison with 4096 asks for equal events,
        // not just for equal notes.
        const VXDSPEvents events = notes(1000);
        if (c.m_uNotes == 2)
            CHECK(notes(4096) == events);
        int iFound = 0, iFalse = 0;
        for (TPlayed const& chord : vChords) {
            // Chords are 1.5 seconds apart, so an event within 0.2 seconds of one can't belong to
            // another. The set counts a note once, even if it was told twice.
            std::set<int> found;
            for (VXDSPEvent const& e : events)
                if (std::abs(double(e.m_llPosition) / double(kFs) - chord.m_dTime) < 0.2)
                    found.insert(e.m_u8Data1);
            // erase() returns 1 for a note that was found and takes it out, so whatever is left in
            // the set afterwards was never played in this chord.
            for (int iNote : chord.m_vNotes)
                iFound += int(found.erase(iNote));
            iFalse += int(found.size());
        }
        const float fPlayed = float(40 * c.m_uNotes);
        CHECK(float(iFound) / fPlayed >= c.m_fFound);
        CHECK(float(iFalse) / fPlayed <= c.m_fFalse);
    }
}

TEST_CASE("Note finder: onsets and ends")
{
    const std::vector<TPlayed> vPlayed = {
        { 0.5, 1.0, { 57 } }, { 1.8, 0.4, { 60 } }, { 2.5, 0.3, { 48 } }, { 3.2, 1.5, { 69 } }
    };
    std::vector<float> v = Play(vPlayed, 4.7); // the last note sounds to the end
    const VXDSPEvents events = VXDSPNoteFinderService(v.data(), unsigned(v.size()), kFs, 512).compileEvents();
    // The loop below uses one index for both lists, so it must not run if their sizes differ.
    REQUIRE(events.size() == vPlayed.size());
    for (size_t i = 0; i < events.size(); ++i) {
        CAPTURE(i);
        CHECK(events[i].m_u8Data1 == vPlayed[i].m_vNotes[0]);
        CHECK(std::abs(double(events[i].m_llPosition) / double(kFs) - vPlayed[i].m_dTime) < 0.01);
        // Ends get more room than onsets, 120 ms instead of 10 ms.
        CHECK(std::abs(double(events[i].m_llLength) / double(kFs) - vPlayed[i].m_dLength) < 0.12);
    }
}

TEST_CASE("Note finder: notes that ring into each other begin at their own onsets")
{
    std::vector<TPlayed> vPlayed;
    // The notes of a chord enter 0.3 seconds apart and end together: the third begins at 0.6 and
    // lasts 1.3 - 0.6 = 0.7 seconds. The next chord starts 0.2 seconds after that end. As the
    // notes come from a set, the lowest one enters first.
    for (TPlayed const& chord : RandomChords(40, 3))
        for (size_t i = 0; i < 3; ++i)
            vPlayed.push_back({ chord.m_dTime + 0.3 * double(i), 1.3 - 0.3 * double(i), { chord.m_vNotes[i] } });
    std::vector<float> v = Play(vPlayed, 61.0);
    const VXDSPEvents events = VXDSPNoteFinderService(v.data(), unsigned(v.size()), kFs, 512).compileEvents();
    // Counts played notes, not events. If a note is told twice, the second event adds to the
    // difference that is limited below.
    const long lFound = std::count_if(vPlayed.begin(), vPlayed.end(), [&](TPlayed const& played) {
        return std::any_of(events.begin(), events.end(), [&](VXDSPEvent const& e) {
            return e.m_u8Data1 == played.m_vNotes[0] &&
                   std::abs(double(e.m_llPosition) / double(kFs) - played.m_dTime) < 0.01;
        });
    });
    CHECK(lFound > 110); // of 120
    CHECK(long(events.size()) - lFound < 12);
}

TEST_CASE("Note finder: finds the same notes whatever else is asked for, and tells nothing of overtones")
{
    std::vector<TPlayed> vPlayed = RandomChords(10, 3);
    for (int i = 0; i < 9; ++i) { // legato, up by an octave, a twelfth and two octaves
        // The chords are over at 15 seconds, so the leaps stand apart from them. Each upper note
        // begins when its lower one ends, and is the very note that could be taken for its
        // overtone: 45 goes to 57, 47 to 66, 49 to 73.
        const double dTime = 16.0 + double(i);
        const int iNote = 45 + 2 * i, aLeaps[] = { 12, 19, 24 };
        vPlayed.push_back({ dTime, 0.5, { iNote } });
        vPlayed.push_back({ dTime + 0.5, 0.5, { iNote + aLeaps[i % 3] } });
    }
    std::vector<float> v = Play(vPlayed, 26.0);
    for (const bool bOffs : { false, true })
        for (const bool bPitch : { false, true }) {
            CAPTURE(bOffs);
            CAPTURE(bPitch);
            VXDSPNoteFinderService service(v.data(), unsigned(v.size()), kFs, 512);
            service.setTypeOfEventsCollected(true, bOffs, bPitch);
            std::set<int> sounding;
            long lNotes = 0, lOffs = 0, lPitches = 0, lStrays = 0;
            for (VXDSPEvent const& e : service.compileEvents()) {
                // These are the MIDI status bytes for note on, note off and polyphonic pressure.
                // The last one is what arrives when pitches are asked for.
                lNotes += e.m_u16Status == 0x90;
                lOffs += e.m_u16Status == 0x80;
                lPitches += e.m_u16Status == 0xA0;
                // The order of these steps matters. A note counts as sounding before its own note
                // on is tested, and until after its note off was tested. An event that comes
                // before the one or after the other is a stray.
                if (e.m_u16Status == 0x90)
                    sounding.insert(e.m_u8Data1);
                lStrays += !sounding.contains(e.m_u8Data1);
                if (e.m_u16Status == 0x80)
                    sounding.erase(e.m_u8Data1);
            }
            // 10 chords of 3 notes and 9 leaps of 2 make 48, and up to 2 more or fewer are
            // accepted.
            CHECK(std::abs(lNotes - 48) < 3);
            CHECK(lOffs == (bOffs ? lNotes : 0));
            // Compares two truths: with pitches there must be more than a hundred of them per
            // note, without them there mustn't be.
            CHECK((lPitches > 100 * lNotes) == bPitch);
            CHECK(lStrays == 0);
        }
}

TEST_CASE("Note finder: finds a region again that it has heard before")
{
    // The last note sounds on where the region ends
    std::vector<float> v = Play({ { 0.3, 0.5, { 50 } }, { 0.8, 0.5, { 57 } }, { 1.4, 2.0, { 53 } } }, 2.6);
    for (const bool bOffs : { false, true }) {
        CAPTURE(bOffs);
        // Has no samples of its own. They come with each call of compileNextEvents() instead.
        VXDSPNoteFinderService service(nullptr, 0, kFs, 512);
        service.setTypeOfEventsCollected(true, bOffs, false);
        // Taken once, before the first call, so the list has to stay the same object while events
        // are added to it.
        VXDSPEvents const& events = *service.NoteEventsPointer();
        for (int i = 0; i < 3; ++i)
            service.compileNextEvents(v.data(), 48000, (long long)v.size());
        service.compileNextEvents(v.data(), 48000, 512); // the third time is over
        // The three passes add to one list, so each has a third of it. With 4 events per pass,
        // event 9 is compared with event 1 of the first pass.
        const size_t uEach = events.size() / 3;
        REQUIRE(uEach >= 3);
        for (size_t i = 0; i < events.size(); ++i) {
            CHECK(events[i] == events[i % uEach]);
            CHECK(events[i].m_llLength > 1); // as overtones have
        }
    }
}

TEST_CASE("Note finder: a service that is asked again answers for its new settings")
{
    std::vector<float> v = Play({ { 0.3, 1.0, { 57 } }, { 1.5, 1.0, { 60 } } }, 3.0);
    VXDSPNoteFinderService used(v.data(), unsigned(v.size()), kFs, 512), fresh(v.data(), unsigned(v.size()), kFs, 512);
    // Makes this service work once with the old tuning. If it kept anything of that, its second
    // answer would differ from that of the fresh one.
    CHECK(used.compileEvents().size() == 2);
    for (VXDSPNoteFinderService* p : { &used, &fresh })
        p->setTuning(466.16f); // a semitone up
    CHECK(used.compileEvents() == fresh.compileEvents());
}

// Makes one note on per note, so the notes of a chord share a position. Lengths aren't passed on:
// the finders get only when and what to expect.
static VXDSPEvents References(std::vector<TPlayed> const& vPlayed)
{
    VXDSPEvents events;
    for (TPlayed const& played : vPlayed)
        for (int iNote : played.m_vNotes) {
            VXDSPEvent e;
            e.m_llPosition = int64_t(played.m_dTime * double(kFs));
            e.m_u16Status = 0x90;
            e.m_u8Data1 = uint8_t(iNote);
            events.push_back(e);
        }
    return events;
}

// Plays to a finder, from where it stands, and calls look() after each block
template <class F> static void Listen(CProcData& data, CNoteFinderAlgo& finder, std::vector<float> v, F&& look)
{
    // Plays whole blocks only. 1.5 seconds are 72000 samples, which makes 281 blocks, and the last
    // 64 samples are left out.
    for (long l = 0; l + 256 <= long(v.size()); l += 256) {
        // Has to come before ProcessBuffer(), which gets a bare pointer and no length. The
        // position is taken from data and not from l, so a second call of Listen() goes on in time
        // instead of starting over.
        data.BeginBlock(256, long(data.m_lPosition) + 256);
        finder.ProcessBuffer(v.data() + l);
        look();
    }
}

TEST_CASE("Chord check: the right chord passes once, wrong and missing notes are told")
{
    // The finder works with this object, so data is declared first and thus outlives it. The same
    // holds in the tests below.
    CProcData data(256, kFs, 1L);
    CNoteFinderBlind finder(data, 4, true);
    finder.SetAnalysis(true);
    finder.SetAprioriEvents(References({ { 0.0, 1.0, { 48, 52, 55 } } }));

    const struct
    {
        char m_acWhat[32];
        std::vector<int> m_vNotes;
        std::vector<long> m_vResults; // in order, without repetitions
    } aCases[] = {
        { "errors at first", { 48, 54, 57 }, { 1 } },
        { "played", { 48, 52, 55 }, { 1, 4, 2, 0 } },
        { "a wrong note", { 48, 53, 57 }, { 1, 3, 1 } },
        { "a note is missing", { 48, 55 }, { 1, 4, 1 } },
        { "a note below", { 43, 52, 55 }, { 1, 3, 1 } },
        { "played with a doubled note", { 48, 52, 55, 60 }, { 1, 4, 2, 0 } },
    };
    // The cases share one finder and run in this order, so each also shows that the one before has
    // left nothing behind.
    for (auto const& c : aCases) {
        CAPTURE(c.m_acWhat);
        std::vector<long> vResults;
        // Asks for the chord anew. The result has gone to 0 after a chord that passed, yet the
        // next case must begin with 1 again.
        finder.CheckForNextEvents();
        Listen(data, finder, Play({ { 0.2, 1.5, c.m_vNotes } }, 5.0), [&] {
            const long lResult = finder.ChordAnalysis();
            // Keeps changes only, as there is one result per block: 1 1 1 4 4 2 0 0 becomes 1 4 2
            // 0. How long a result lasts doesn't matter, but its place in the order does.
            if (vResults.empty() || vResults.back() != lResult)
                vResults.push_back(lResult);
        });
        std::string s;
        for (long l : vResults)
            s += std::to_string(l) + " ";
        CAPTURE(s);
        CHECK(vResults == c.m_vResults);
    }

    // Leaves a check open that a wrong note didn't satisfy. Once the list of expected notes is
    // empty, the result must be 0 after every block, although a note sounds.
    finder.CheckForNextEvents();
    Listen(data, finder, Play({ { 0.2, 0.5, { 43 } } }, 1.0), [&] { finder.ChordAnalysis(); });
    finder.SetAprioriEvents({}); // the editor shows no chord any more
    Listen(data, finder, Play({ { 0.2, 1.0, { 48 } } }, 1.5), [&] { CHECK(finder.ChordAnalysis() == 0); });
}

TEST_CASE("Chord check: accepts chords of rich tones, whose overtones show first")
{
    const std::vector<int> aChords[] = { { 46, 49, 53 }, { 48, 53, 57 },     { 46, 53 },         { 51, 54 },
                                         { 58, 62, 65 }, { 50, 54, 57, 60 }, { 48, 51, 55, 58 }, { 47, 50, 55 } };
    for (std::vector<int> const& vNotes : aChords) {
        CProcData data(256, kFs, 1L);
        CNoteFinderBlind finder(data, 4, true);
        finder.SetAnalysis(true);
        finder.SetAprioriEvents(References({ { 0.0, 1.0, vNotes } }));
        finder.CheckForNextEvents();
        // Filled by AddNote() directly, because Play() doesn't pass on the last argument. Each
        // note has a level of 0.15 here, however many the chord has.
        std::vector<float> v(size_t(1.5f * kFs));
        for (int iNote : vNotes)
            AddNote(v, 0.1, 1.4, iNote, kFs, 0.15f, 16);
        bool bPassed = false;
        // Collects over all blocks, because the pass is told for a while only and would be gone at
        // the end of the sound.
        Listen(data, finder, v, [&] { bPassed |= finder.ChordAnalysis() == CNoteFinderBlind::kPassed; });
        CAPTURE(vNotes[0]);
        CHECK(bPassed);
    }
}

TEST_CASE("Assessment: notes that were played are matched, others are extra")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderMatch finder(data, 4, true);
    finder.SetAnalysis(true);
    const std::vector<TPlayed> vLesson = { { 1.0, 0.8, { 48 } },
                                           { 2.0, 0.8, { 52, 55 } },
                                           { 3.0, 0.8, { 57 } },
                                           { 4.0, 0.8, { 60 } },
                                           { 5.0, 0.8, { 50, 57, 62 } } };
    std::vector<TPlayed> vPlayed = vLesson;
    // The lesson has 57 here. The 58 must be told as extra, and nothing may be told for the 57.
    vPlayed[2].m_vNotes = { 58 };
    finder.SetAprioriEvents(References(vLesson));
    Listen(data, finder, Play(vPlayed, 7.0), [] {});

    // A list to tick off: each event takes its note out, so a note told twice fails at the second
    // attempt, and whatever is left at the end was missed.
    std::vector<TPlayed> vMissing = vPlayed;
    for (VXDSPEvent const& e : *finder.GetAllEventsPointer()) {
        CAPTURE(int(e.m_u8Data1));
        const double dTime = double(e.m_llPosition) / double(kFs);
        const auto chord = std::find_if(vMissing.begin(), vMissing.end(),
                                        [=](TPlayed const& p) { return std::abs(p.m_dTime - dTime) < 0.01; });
        REQUIRE(chord != vMissing.end());
        CHECK(std::erase(chord->m_vNotes, int(e.m_u8Data1)) == 1);
        // Looks at the two lowest bits only, so other flags may be set as well.
        CHECK((e.m_u32Flags & 3) == (e.m_u8Data1 == 58 ? VXDSPEvent::kExtraNote : VXDSPEvent::kMatched));
    }
    for (TPlayed const& p : vMissing)
        CHECK(p.m_vNotes.empty());
}

TEST_CASE("Assessment: tells how early or late notes are played")
{
    for (const double dLate : { -0.1, -0.05, 0.0, 0.05, 0.1 }) {
        CAPTURE(dLate);
        CProcData data(256, kFs, 1L);
        CNoteFinderMatch finder(data, 4, true);
        finder.SetAnalysis(true);
        std::vector<TPlayed> vLesson, vPlayed;
        for (int i = 0; i < 6; ++i) {
            // The six notes differ, 48 to 58 in whole tones, so the pitch alone tells which played
            // note an event belongs to.
            vLesson.push_back({ 1.0 + 0.8 * i, 0.6, { 48 + 2 * i } });
            vPlayed.push_back({ vLesson.back().m_dTime + dLate, 0.6, vLesson.back().m_vNotes });
        }
        finder.SetAprioriEvents(References(vLesson));
        Listen(data, finder, Play(vPlayed, 7.0), [] {});
        long lMatched = 0;
        for (VXDSPEvent const& e : *finder.GetAllEventsPointer())
            for (TPlayed const& p : vPlayed)
                if (p.m_vNotes[0] == e.m_u8Data1 && e.m_u32Flags & VXDSPEvent::kMatched) {
                    // Measured from the time of playing, not from that of the lesson. An event put
                    // where the lesson has the note would be 0.1 seconds off for the latest notes
                    // and fail.
                    CHECK(std::abs(double(e.m_llPosition) / double(kFs) - p.m_dTime) < 0.015);
                    ++lMatched;
                }
        // Exactly six, so a note that is matched twice fails as well.
        CHECK(lMatched == 6);
    }
}

TEST_CASE("Assessment: chords are told where they were played, also if the lesson spreads them")
{
    // The latter: from each note of the lesson to the next
    for (auto const& [dLate, dSpread] : { std::pair(-0.04, 0.0), { 0.13, 0.015 } }) {
        CAPTURE(dLate);
        CAPTURE(dSpread);
        CProcData data(256, kFs, 1L);
        CNoteFinderMatch finder(data, 4, true);
        finder.SetAnalysis(true);
        std::vector<TPlayed> vLesson, vPlayed;
        for (int i = 0; i < 6; ++i) {
            const double dTime = 1.0 + i;
            // The product comes before the remainder, so the lowest notes are 48, 50, 52, 54, 49
            // and 51. The middle note is 7 or 6 semitones above, in turns.
            const int iNote = 48 + 2 * i % 7;
            vPlayed.push_back({ dTime + dLate, 0.8, { iNote, iNote + 7 - i % 2, iNote + 16 } });
            // The lesson has the three notes at 0, 15 and 30 ms if they are spread, while they are
            // always played at once.
            for (size_t k = 0; k < 3; ++k)
                vLesson.push_back({ dTime + dSpread * double(k), 0.8, { vPlayed.back().m_vNotes[k] } });
        }
        finder.SetAprioriEvents(References(vLesson));
        Listen(data, finder, Play(vPlayed, 7.0), [] {});
        VXDSPEvents const& events = *finder.GetAllEventsPointer();
        REQUIRE(events.size() == 18);
        // Three events per chord, in order of time, so events 6 to 8 belong to chord 2.
        for (size_t i = 0; i < events.size(); ++i)
            CHECK(std::abs(double(events[i].m_llPosition) / double(kFs) - vPlayed[i / 3].m_dTime) < 0.03);
    }
}

TEST_CASE("Assessment: a repeated note that is left out isn't told as played")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderMatch finder(data, 4, true);
    finder.SetAnalysis(true);
    std::vector<TPlayed> vLesson, vPlayed;
    for (int i = 0; i < 16; ++i) { // eighths at 120 BPM
        vLesson.push_back({ 1.0 + 0.25 * i, 0.2, { 57 } });
        // Leaves out every fourth note, which makes 12 of 16. The others are early and late by 20
        // ms in turns, so an event placed at the lesson's time would miss the 15 ms allowed below.
        if (i % 4 != 3)
            vPlayed.push_back({ vLesson.back().m_dTime + (i % 2 ? 0.02 : -0.02), 0.2, { 57 } });
    }
    finder.SetAprioriEvents(References(vLesson));
    Listen(data, finder, Play(vPlayed, 6.0), [] {});
    VXDSPEvents const& events = *finder.GetAllEventsPointer();
    REQUIRE(events.size() == vPlayed.size());
    for (size_t i = 0; i < events.size(); ++i)
        CHECK(std::abs(double(events[i].m_llPosition) / double(kFs) - vPlayed[i].m_dTime) < 0.015);
}

TEST_CASE("Assessment: a wrong note is told, and only once")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderMatch finder(data, 4, true);
    finder.SetAnalysis(true);
    std::vector<TPlayed> vLesson;
    std::vector<float> v(size_t(11.0f * kFs));
    std::string sPlayed, sTold;
    for (int iNote : { 64, 64, 51, 64, 64, 53, 64, 64, 54, 64, 64, 55, 64, 64, 56, 64, 64, 58, 64 }) {
        // The size is read before the note is added, so the first one is at 1.0 and the 19th at
        // 10.0 seconds. The lesson has 64 throughout, whatever is played.
        vLesson.push_back({ 1.0 + 0.5 * double(vLesson.size()), 0.45, { 64 } }); // quarters at 120 BPM
        AddNote(v, vLesson.back().m_dTime, 0.45, iNote, kFs, 0.4f, 16);
        if (iNote != 64)
            sPlayed += std::to_string(iNote) + " ";
    }
    finder.SetAprioriEvents(References(vLesson));
    Listen(data, finder, v, [] {});
    for (VXDSPEvent const& e : *finder.GetAllEventsPointer())
        if (e.m_u32Flags & VXDSPEvent::kExtraNote)
            sTold += std::to_string(e.m_u8Data1) + " ";
    // Comparing the texts checks notes, order and number at once: a wrong note told twice, or an
    // overtone told as extra, would make sTold differ.
    CHECK(sTold == sPlayed);
}

TEST_CASE("Assessment: a short note that comes again is told")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderMatch finder(data, 4, true);
    finder.SetAnalysis(true);
    const std::vector<TPlayed> vLesson = { { 1.0, 0.1, { 64 } }, { 1.5, 0.1, { 64 } } };
    std::vector<float> v(size_t(2.5f * kFs));
    for (TPlayed const& played : vLesson)
        for (int i = 1; i <= 6; ++i) // partials of a damped string
            AddHit(v, played.m_dTime, kFs, 0.4f / float(i), float(i * NoteHz(64)), 0.0f, 0.03, 1);
    finder.SetAprioriEvents(References(vLesson));
    Listen(data, finder, v, [] {});
    CHECK(finder.GetAllEventsPointer()->size() == 2);
}

TEST_CASE("Assessment: short chords that come again are told, and a wrong last note")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderMatch finder(data, 4, true);
    finder.SetAnalysis(true);
    std::vector<TPlayed> vLesson;
    // The same chord comes four times, then moves up a semitone, as i / 4 drops the remainder: 60
    // 64 67 at first, 63 67 70 at last.
    for (int i = 0; i < 16; ++i)
        vLesson.push_back({ 1.0 + 0.4 * i, 0.1, { 60 + i / 4, 64 + i / 4, 67 + i / 4 } });
    vLesson.push_back({ 8.0, 0.5, { 60 } });
    finder.SetAprioriEvents(References(vLesson));
    // Changed only after the references were taken: the finder expects 60 at 8.0 but hears 57 at
    // 8.05 seconds.
    vLesson.back() = { 8.05, 0.5, { 57 } };
    Listen(data, finder, Play(vLesson, 9.5), [] {});
    VXDSPEvents const& events = *finder.GetAllEventsPointer();
    // 16 chords of 3 notes and the last one make 49.
    REQUIRE(events.size() == 49);
    CHECK(events.back().m_u8Data1 == 57);
}

TEST_CASE("Note finder: goes on when its list has been full for hours")
{
    CProcData data(256, kFs, 1L);
    CNoteFinderBlind finder(data, 4, true);
    finder.SetAnalysis(true);
    Listen(data, finder, std::vector<float>(512), [] {});
    VXDSPEvents& events = *finder.GetAllEventsPointer();
    VXDSPEvent const* const pMemory = events.data();
    // Fills the list up to its capacity, which doesn't move it. One more event would now make a
    // plain vector take new memory, so the finder has to make room first.
    events.resize(events.capacity());
    Listen(data, finder, Play({ { 0.2, 1.0, { 57 } } }, 2.0), [] {});
    CHECK(events.back().m_u8Data1 == 57);
    CHECK(events.data() == pMemory); // editors read there
}
