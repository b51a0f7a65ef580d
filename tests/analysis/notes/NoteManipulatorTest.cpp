/*
 * Builds the pitch curve of an analysis by calculation, lets the manipulator find its notes, edits
 * them and checks the pitch, gain and formant shift that result. TRegion holds the recorded events
 * and the manipulator, and its At() adds the edits to the recorded pitch. Positions and lengths
 * are in samples, while At() takes seconds. The settings for finding notes are shared by all
 * regions and outlast a test, so tests that change them put them back.
 */
#include "analysis/notes/NoteManipulator.h"
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

static constexpr float kFs = 44100.0f;
// Samples between two frames of the analysis, about 5.8 ms.
static constexpr long long kHop = 256;

// Notes of half a second with a vibrato, each a tone higher, as the events of an analysis
struct TRegion
{
    explicit TRegion(long lNotes = 2, double dVibrato = 0.3)
    {
        // Each note has 22050 samples. Two notes make 44100, which gives 173 frames and 519
        // events.
        for (long long ll = 0; ll < 22050 * lNotes; ll += kHop) {
            const double dTime = double(ll) / double(kFs);
            // The floor steps up by 2 semitones every half second: 60, 62, 64. Around that the
            // vibrato swings five times per second, by dVibrato semitones.
            const float fPitch =
                float(60.0 + 2.0 * std::floor(2.0 * dTime) + dVibrato * std::sin(2.0 * M_PI * 5.0 * dTime));
            // Three events per frame with the pitch first. At() relies on this order and on there
            // being no others.
            m_Events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindPitch, fPitch));
            m_Events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindConfidence, 0.9f));
            m_Events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindEnergy, -20.0f));
        }
        // Made when the events are complete, as it looks for notes in them right away.
        m_pNotes = std::make_unique<CPliantManipulatorConcrete>(&m_Events, -1, -1, kFs, nullptr, true);
    }
    // The list holds plain pointers, so its events must be deleted here. m_pNotes is destroyed
    // after this, and its destructor mustn't read them.
    ~TRegion() { DeleteEvents(m_Events); }
    CPliantPitchEvents& Notes() { return m_pNotes->DataForKind(CPliantPitchEvent::eKindNote); }
    // Looks the note up anew each time, as inserting and deleting can make older iterators
    // invalid. u must be less than the number of notes if the result is to be read.
    CPliantManipulator::iterator Note(size_t u) { return Notes().begin() + long(u); }
    // Pitch as it will sound, gain and formant shift at a time
    struct TSounds
    {
        float m_fPitch, m_fGain, m_fFormant;
    };
    // The time must lie within the recorded events, as the index below isn't checked.
    TSounds At(double dTime) const
    {
        TSounds s;
        m_pNotes->FillOffsetBuffer(&s.m_fPitch, &s.m_fGain, &s.m_fFormant, 1, dTime * double(kFs), 1.0);
        // Adds the recorded pitch, as the manipulator gives an offset only. Dividing by 3 and
        // multiplying again rounds down to the pitch of a frame: 0.24 seconds are sample 10584, 3
        // * 10584 / 256 is 124, which becomes 123, the pitch of frame 41.
        s.m_fPitch += m_Events[size_t(3 * (long long)(dTime * double(kFs)) / kHop) / 3 * 3]->Value();
        return s;
    }
    CPliantPitchEvents m_Events;
    std::unique_ptr<CPliantManipulatorConcrete> m_pNotes;
};

TEST_CASE("Note edits reach every frame of their note, and no other")
{
    TRegion region;
    REQUIRE(region.Notes().size() == 2);
    // Near the top of the vibrato, at about 60.28, so it shows later on whether the vibrato is
    // gone.
    const float fRecorded = region.At(0.24).m_fPitch;
    CHECK(fRecorded > 60.1f);

    region.m_pNotes->SetTranspose(3.0f, region.Note(0));
    CHECK(region.At(0.24).m_fPitch == doctest::Approx(fRecorded + 3.0f));
    CHECK(region.At(0.8).m_fPitch < 62.5f);
    // These positions are samples: 1000 lies in the first note, 40000 in the second, which wasn't
    // edited.
    CHECK(region.m_pNotes->TransposeAtRange(1000, 10) == 3.0f);
    CHECK(region.m_pNotes->TransposeAtRange(40000, 10) == 0.0f);

    // -1 takes the vibrato away entirely. What remains is the value of the note and the 3
    // semitones from before.
    region.m_pNotes->SetVibratoIntensity(-1.0f, region.Note(0));
    for (const double dTime : { 0.1, 0.2, 0.24, 0.3 })
        CHECK(region.At(dTime).m_fPitch == doctest::Approx((*region.Note(0))->Value() + 3.0f));

    region.m_pNotes->SetVolume_dB(-6.0f, region.Note(0));
    region.m_pNotes->SetFormantShift(2.0f, region.Note(0));
    // -6 dB are a factor of 10 to the power of -6 / 20, about 0.501.
    CHECK(region.At(0.25).m_fGain == doctest::Approx(0.501).epsilon(0.001));
    CHECK(region.At(0.25).m_fFormant == 2.0f);
    CHECK(region.At(0.8).m_fGain == 1.0f);

    region.m_pNotes->SetDrift(1.0f, region.Note(1), 1);
    // The drift grows along the note, so close to its end nearly the whole semitone must be there.
    // The index is frame 170 times 3 events.
    CHECK(region.At(0.99).m_fPitch > region.m_Events[size_t(0.99 * 44100.0 / 256.0) * 3]->Value() + 0.9f);

    // Edits go with their note
    CHECK(region.m_pNotes->DeleteNoteAt((*region.Note(0))->Position()));
    // Equal without tolerance: no trace of the edits may remain.
    CHECK(region.At(0.24).m_fPitch == fRecorded);
    CHECK(!region.m_pNotes->DeleteNoteAt(123));
}

TEST_CASE("A glide between two notes follows both")
{
    TRegion region;
    auto* const pFirst = *region.Note(0);
    // The glide runs from 0.454 to 0.544 seconds, around the border of the notes at 0.5.
    pFirst->SetValueForKey(kKey_PN_HasSlur, 1LL);
    pFirst->SetValueForKey(kKey_PN_SlurStart, 20000LL);
    pFirst->SetValueForKey(kKey_PN_SlurStop, 24000LL);
    // The first note goes down to 55, so the glide has to climb 7 semitones to 62.
    region.m_pNotes->SetTranspose(-5.0f, region.Note(0));
    float fBefore = region.At(0.44).m_fPitch;
    for (double dTime = 0.45; dTime < 0.56; dTime += 0.005) {
        const float f = region.At(dTime).m_fPitch;
        // The pitch may waver with the vibrato but not fall back by half a semitone within 5 ms,
        // as it would if the glide followed only one of the notes.
        CHECK(f - fBefore > -0.5f);
        fBefore = f;
    }
    CHECK(fBefore > 61.5f);
}

TEST_CASE("Notes are kept when others don't fit, when a region rests, and as data")
{
    TRegion region;
    // Far behind the end of the region at 44100.
    CPliantPitchEvents far{ CPliantPitchEvent::CreateNote(1000000, 100, 60.0f, 0.0f) };
    CHECK(!region.m_pNotes->ReplaceNotes(far));
    CHECK(far.size() == 1);
    // The list was refused and still owns its note, so it is deleted here.
    DeleteEvents(far);
    REQUIRE(region.Notes().size() == 2);

    // Without an iterator this applies to all notes, which the last check of this test relies on.
    region.m_pNotes->SetTranspose(2.0f);
    const float fEdited = region.At(0.24).m_fPitch;
    region.m_pNotes->JettisonPitchData();
    // Starts with values that differ from those expected, so it shows that the buffers are filled
    // even though the call returns false.
    float fOffset = 1.0f, fGain = 0.0f, fFormant = 1.0f;
    CHECK(!region.m_pNotes->FillOffsetBuffer(&fOffset, &fGain, &fFormant, 1, 1000.0, 1.0));
    CHECK(fOffset == 0.0f);
    CHECK(fGain == 1.0f);
    region.m_pNotes->RestorePitchData(&region.m_Events);
    CHECK(region.At(0.24).m_fPitch == fEdited);

    // Must be taken before the note is deleted. The data carries the edits along, so the
    // transposition is there again at the end.
    const std::vector<char> vData = region.m_pNotes->DataOfNote(region.Note(1));
    CHECK(region.m_pNotes->DeleteNoteAt((*region.Note(1))->Position()));
    CHECK(region.m_pNotes->InsertNoteFromData(vData));
    REQUIRE(region.Notes().size() == 2);
    CHECK(region.m_pNotes->TransposeAt(region.Note(1)) == 2.0f);
}

TEST_CASE("A note that was away sounds as before, and so do those around it")
{
    TRegion region(3);
    REQUIRE(region.Notes().size() == 3);
    CPliantManipulatorConcrete& notes = *region.m_pNotes;
    const auto glide = [&] { return notes.NoteHasSlur(*region.Note(0)); };
    // The sounding pitch every 5 ms, so that value 110 is the one at 0.55 seconds.
    const auto curve = [&] {
        std::vector<float> v;
        for (double d = 0.0; d < 1.49; d += 0.005)
            v.push_back(region.At(d).m_fPitch);
        return v;
    };
    // Lifts the middle note from 62 to 67. The glides at both of its ends now depend on this edit
    // and would give a different curve if either were lost.
    notes.SetTranspose(5.0f, region.Note(1));
    const std::vector<float> vBefore = curve();
    const std::vector<char> vData = notes.DataOfNote(region.Note(1));
    const long long llPosition = (*region.Note(1))->Position();
    REQUIRE(glide());
    // The vibrato is at its lowest here, so 66.7 is expected.
    REQUIRE(region.At(0.75).m_fPitch > 66.5f);
    bool bWhole = true; // a subcase that returns would hide those behind it

    // Doctest runs the test from the top for each subcase, with a new region. It can't take an
    // expression with && apart, hence the second pair of parentheses.
    SUBCASE("deleted, and back") { REQUIRE((notes.DeleteNoteAt(llPosition) && notes.InsertNoteFromData(vData))); }
    SUBCASE("back while the region rests")
    {
        REQUIRE(notes.DeleteNoteAt(llPosition));
        notes.JettisonPitchData();
        REQUIRE(notes.InsertNoteFromData(vData));
        notes.RestorePitchData(&region.m_Events);
        const std::vector<float> vAfter = curve();
        // Compares 0.55 to 0.945 seconds only, which is the inside of the middle note without its
        // borders.
        CHECK(std::equal(&vAfter[110], &vAfter[190], &vBefore[110]));
        bWhole = false;
    }
    SUBCASE("deleted, and back, all while the region rests")
    {
        notes.JettisonPitchData();
        REQUIRE((notes.DeleteNoteAt(llPosition) && notes.InsertNoteFromData(vData)));
        notes.RestorePitchData(&region.m_Events);
    }
    SUBCASE("all put in one by one while the region rests, as from a song")
    {
        std::vector<std::vector<char>> vAll;
        for (size_t u = 0; u < 3; ++u)
            vAll.push_back(notes.DataOfNote(region.Note(u)));
        notes.JettisonPitchData();
        while (!region.Notes().empty())
            REQUIRE(notes.DeleteNoteAt((*region.Note(0))->Position()));
        // The middle note comes last, when both of its neighbours are there already.
        for (size_t u : { 0, 2, 1 })
            REQUIRE(notes.InsertNoteFromData(vAll[u]));
        notes.RestorePitchData(&region.m_Events);
    }
    SUBCASE("put in as a list")
    {
        // A copy, made before the original is deleted. It takes the edits of the note along.
        CPliantPitchEvents list{ new CPliantPitchEventConcrete(
            static_cast<CPliantPitchEventConcrete const&>(**region.Note(1))) };
        REQUIRE((notes.DeleteNoteAt(llPosition) && notes.InsertNotes(list)));
    }
    SUBCASE("another one was measured, but never put in")
    {
        // Measuring may write to this note but must leave the region as it is. The note was never
        // handed over, so it is deleted here.
        const std::unique_ptr<CPliantPitchEvent> pNew(CPliantPitchEvent::CreateNote(5000, 5000, 0.0f, 0.0f));
        REQUIRE(notes.AnalyzeNote(pNew.get()));
    }
    SUBCASE("without a note behind there is nothing to glide to")
    {
        REQUIRE((notes.DeleteNoteAt((*region.Note(2))->Position()) && notes.DeleteNoteAt(llPosition)));
        CHECK(!glide());
        bWhole = false;
    }
    SUBCASE("glides are looked for as it was chosen last, in whatever file")
    {
        TRegion other;
        const CNoteIdentifier::TSettings usual = CNoteIdentifier::ChosenSettings();
        // Searching in another region also sets what counts as chosen for this one. The frames
        // have a confidence of 0.9, so 0.95 is out of reach.
        other.m_pNotes->IdentifyNotes(usual.m_fGracePeriod, usual.m_fSearchInterval, usual.m_fSearchStep, 0.95f, true);
        REQUIRE((notes.DeleteNoteAt(llPosition) && notes.InsertNoteFromData(vData)));
        CHECK(!glide()); // none is that sure
        CNoteIdentifier::ChooseSettings(usual);
        bWhole = false;
    }
    if (bWhole) {
        CHECK(glide());
        // Equal in every value, including the glides to both neighbours.
        CHECK(curve() == vBefore);
    }
}

TEST_CASE("A range that begins with a note goes with that note")
{
    TRegion region(4);
    REQUIRE(region.Notes().size() == 4);
    // Neighbours have different values, so an answer taken from the wrong note shows.
    const float afSemitones[] = { 0.0f, 5.0f, -3.0f, 2.0f };
    for (size_t u = 0; u < 4; ++u)
        region.m_pNotes->SetTranspose(afSemitones[u], region.Note(u));
    for (size_t u = 0; u < 4; ++u) {
        CPliantPitchEvent const& note = **region.Note(u);
        // The range begins right where the note before it may end, and must not get the value of
        // that one.
        CHECK(region.m_pNotes->TransposeAtRange(note.Position(), note.Length()) == afSemitones[u]);
        CHECK(region.m_pNotes->TransposeAtRange(note.Position() + 1000, 10) == afSemitones[u]); // between two frames
    }
}

TEST_CASE("A note that is put into another one takes the rest of it")
{
    TRegion region;
    // Kept now, because inserting shortens the first note.
    const long long llEnd = (*region.Note(0))->End();
    // The length of 0 leaves it to the manipulator how far the note goes: here to the end of the
    // one it was put into.
    CHECK(region.m_pNotes->InsertNoteAt(10000, 0));
    CHECK(region.m_pNotes->AnalyzeNote(*region.Note(1)));
    CHECK((*region.Note(0))->End() == 10000);
    CHECK((*region.Note(1))->End() == llEnd);
    // The tolerance is relative, about 0.3 semitones at 60, which is the depth of the vibrato.
    CHECK((*region.Note(1))->Value() == doctest::Approx(60.0).epsilon(0.005));

    // 0.1 seconds are sample 4410, before the cut at 10000, and 0.4 seconds are sample 17640,
    // behind it.
    const float fFirst = region.At(0.1).m_fPitch, fRest = region.At(0.4).m_fPitch;
    region.m_pNotes->SetTranspose(3.0f, region.Note(1));
    CHECK(region.At(0.1).m_fPitch == fFirst);
    CHECK(region.At(0.4).m_fPitch == doctest::Approx(fRest + 3.0f));
    CHECK(region.m_pNotes->DeleteNoteAt(10000));
    CHECK(region.At(0.4).m_fPitch == fRest);
}

TEST_CASE("A note that reaches into the next one leaves that one where it is")
{
    for (const double dVibrato : { 0.0, 0.3 }) {
        TRegion region(3, dVibrato);
        REQUIRE(region.Notes().size() == 3);
        auto* const pFirst = static_cast<CPliantPitchEventConcrete*>(*region.Note(0));
        const float fSecond = region.At(0.75).m_fPitch, fThird = region.At(1.25).m_fPitch;
        // Makes the first note reach 50 ms into the second one.
        pFirst->SetDuration((*region.Note(1))->Position() + 2205);
        CHECK(region.m_pNotes->AnalyzeNote(pFirst));
        region.m_pNotes->SetTranspose(5.0f, region.Note(0));
        // At the top of the vibrato 65.3 is expected. With no vibrato it is 65.
        CHECK(region.At(0.25).m_fPitch > 64.5f);
        CHECK(region.At(0.75).m_fPitch == fSecond);
        CHECK(region.At(1.25).m_fPitch == fThird);
    }
}

TEST_CASE("All of a note moves, also where it was cut")
{
    TRegion region(2, 0.0);
    CHECK(region.m_pNotes->InsertNoteAt(10000, 0));
    CHECK(region.m_pNotes->AnalyzeNote(*region.Note(1)));
    region.m_pNotes->SetTranspose(3.0f);
    // Starts at 100 so that the positions lie between frames, also around the cut, where 9828 is
    // followed by 10084.
    for (long long ll = 100, llFrom, llTo; ll < 43000; ll += kHop)
        CHECK(region.m_pNotes->OffsetAtPosWithValidity(double(ll), llFrom, llTo) == 3.0f);
}

TEST_CASE("No notes are left when a search finds none")
{
    TRegion region;
    const CNoteIdentifier::TSettings usual = CNoteIdentifier::ChosenSettings();
    const auto search = [&](float fConfidence) {
        region.m_pNotes->IdentifyNotes(usual.m_fGracePeriod, usual.m_fSearchInterval, usual.m_fSearchStep, fConfidence,
                                       true);
        return region.Notes().size();
    };
    CHECK(search(0.95f) == 0);
    // The edits must be gone with the notes, not just the list of them.
    CHECK(region.m_pNotes->TransposeAtRange(1000, 10) == 0.0f);
    // Also puts the usual settings back for the tests that follow.
    CHECK(search(usual.m_fConfidenceThreshold) == 2);
}

TEST_CASE("Transients outside of notes are sounds without a pitch")
{
    CPliantPitchEvents events{ CPliantPitchEvent::CreateNote(5000, 3000, 60.0f, 0.0f) };
    for (long long ll = 0; ll < 20000; ll += kHop)
        events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindPitch, 60.0f));
    // One before the note, which goes from 5000 to 8000, one inside it and one behind it. The one
    // inside belongs to the note and must not be told.
    const CTransients onsets{ { .m_llPosition = 1000 }, { .m_llPosition = 6000 }, { .m_llPosition = 9000 } };
    const CPliantManipulatorConcrete notes(&events, -1, -1, kFs, &onsets, false);
    CPliantPitchEvents sounds;
    notes.IdentifyNonTonalEvents(sounds);
    REQUIRE(sounds.size() == 2);
    CHECK(sounds[0]->Position() == 1000);
    CHECK(sounds[0]->End() == 5000); // where the note begins
    CHECK(sounds[1]->Position() == 9000);
    // The sounds are new events that belong to the caller.
    DeleteEvents(sounds);
    DeleteEvents(events);
}

TEST_CASE("Edits are heard while an editor asks for them too")
{
    TRegion region;
    region.m_pNotes->SetTranspose(3.0f, region.Note(0));
    std::atomic<bool> bDone{ false };
    std::thread editor([&] {
        // Has its own llFrom and llTo, so the two threads share nothing but the region and bDone.
        for (long long llFrom = 0, llTo = 0; !bDone;)
            region.m_pNotes->OffsetAtPosWithValidity(10000.0, llFrom, llTo);
    });
    int iMissed = 0;
    // Asks for the same note as the other thread does. A query that gave up because the other one
    // was busy would return something other than 3.
    for (int i = 0; i < 100000; ++i)
        iMissed += region.m_pNotes->TransposeAtRange(10000, 10) != 3.0f;
    // Has to come before join(), which would otherwise wait forever.
    bDone = true;
    editor.join();
    CHECK(iMissed == 0);
}

TEST_CASE("A region that becomes longer keeps its edits and takes notes in its new part")
{
    TRegion region;
    // A second manipulator on the same events. Its range ends at 15000, within the first note, so
    // it finds just that one.
    CPliantManipulatorConcrete notes(&region.m_Events, 0, 15000, kFs, nullptr, true);
    CPliantPitchEvents& list = notes.DataForKind(CPliantPitchEvent::eKindNote);
    REQUIRE(list.size() == 1);
    notes.SetTranspose(3.0f, list.begin());
    CPliantPitchEvents late{ CPliantPitchEvent::CreateNote(35000, 5000, 62.0f, 0.0f) };
    // The note lies at 35000, outside of the range. It stays in the list and is offered again when
    // the range has grown.
    CHECK(!notes.InsertNotes(late));
    notes.InitWithRange(&region.m_Events, 0, 44100);
    CHECK(notes.InsertNotes(late));
    // The list is in order of time, so the new note comes second.
    notes.SetTranspose(-2.0f, list.begin() + 1);
    CHECK(notes.TransposeAtRange(1000, 10) == 3.0f);
    CHECK(notes.TransposeAtRange(36000, 10) == -2.0f);
}

TEST_CASE("How a host wants notes to be found holds for all files")
{
    TRegion first;
    first.m_pNotes->IdentifyNotes(0.1f, 1.0f, 0.2f, 0.95f, false); // clearer than any of these
    // Made after the search in the first region, and finds nothing because it uses the confidence
    // chosen there.
    TRegion second;
    CHECK(second.Notes().empty());
    // Back to the default settings, or the regions of later tests would have no notes.
    CNoteIdentifier::ChooseSettings({});
    CHECK(TRegion().Notes().size() == 2);
}
