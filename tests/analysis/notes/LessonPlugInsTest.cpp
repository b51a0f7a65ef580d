/*
 * Drives two lesson plug-ins as a host and an editor would. The editor's side writes reference
 * notes into a view data source, the host's side feeds audio in blocks of 512, and the verdict
 * comes back through a callback or as flags on the detected events. Both tests release the data
 * source when they are done with it.
 */
#include "Material.h"
#include "analysis/notes/NoteFinderBaseShell.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kAnalysis = 1, kNextChord };

CPlugInShell* NewInstanceCChordTrainerShell();
CPlugInShell* NewInstanceCTUTAssessmentShell();

TEST_CASE("Chord trainer: an editor shows a chord and hears when it was played")
{
    CTestPlugIn trainer(NewInstanceCChordTrainerShell());
    auto* const pSource = static_cast<VXDSPNoteFinderViewDataSource*>(trainer->MakeViewDataSource({}));
    pSource->setShouldProvideData(true);
    std::vector<long> vResults;
    *pSource->getChordDetectedCallbackContextHandle() = &vResults;
    *pSource->getChordDetectedCallbackHandle() = [](void* pContext, VXDSPEvents*, long lResult) {
        if (lResult < 5) // 5: there are other events
            static_cast<std::vector<long>*>(pContext)->push_back(lResult);
    };

    // The reference chord stays 48, 52, 55 whatever is played. Returns how often result 2 was
    // reported, which the checks below expect once for the right chord and not at all for a wrong
    // one.
    const auto play = [&](std::vector<double> const& vNotes) {
        const std::vector<float> v = Chord(vNotes, 2.5, 48000.0f);
        vResults.clear();
        pSource->getReferenceEventsPointer()->clear();
        for (int iNote : { 48, 52, 55 }) {
            VXDSPEvent event;
            event.m_u8Data1 = uint8_t(iNote);
            pSource->getReferenceEventsPointer()->push_back(event);
        }
        // The reference notes must be in place before the next chord is asked for. The parameter
        // falls back to zero by itself.
        trainer->CtrlSetValue(kNextChord, 1.0f);
        CHECK(trainer->CtrlValue(kNextChord) == 0.0f); // a button
        // Plays whole blocks: of 120000 frames 234 blocks go in, and the last 192 are left out.
        for (size_t u = 0; u + 512 <= v.size(); u += 512) {
            for (auto& channel : trainer.m_vIn)
                std::copy_n(v.begin() + long(u), 512, channel.begin());
            trainer.Run(512);
        }
        return std::count(vResults.begin(), vResults.end(), 2L);
    };
    CHECK(play({ 48, 52, 55 }) == 0); // not yet listening
    trainer->CtrlSetValue(kAnalysis, 1.0f);
    CHECK(play({ 48, 52, 55 }) == 1);
    // 2.5 s of silence, so that the right chord isn't still sounding when the wrong one begins.
    play({}); // the chord dies away
    CHECK(play({ 50, 53, 57 }) == 0);
    pSource->Release();
}

TEST_CASE("Assessment: judges a lesson that an editor writes while the analysis is on")
{
    CTestPlugIn assessment(NewInstanceCTUTAssessmentShell());
    assessment->CtrlSetValue(kAnalysis, 1.0f); // as songs store it
    // One block runs with the analysis on before any data source exists, so the lesson arrives at
    // a plug-in that is already at work.
    assessment.Run(512);
    auto* const pSource = static_cast<VXDSPNoteFinderViewDataSource*>(assessment->MakeViewDataSource({}));
    pSource->setShouldProvideData(true);
    VXDSPEvent event;
    // A MIDI note-on for note 57, expected half a second into the song.
    event.m_u16Status = 0x90;
    event.m_u8Data1 = 57;
    event.m_llPosition = 24000;
    pSource->getReferenceEventsPointer()->push_back(event);
    assessment->Reset();
    std::vector<float> v = Chord({ 57.0 }, 2.0, 48000.0f);
    // Half a second of silence in front puts the note at frame 24000, where the lesson expects it.
    v.insert(v.begin(), 24000, 0.0f);
    for (size_t u = 0; u + 512 <= v.size(); u += 512) {
        for (auto& channel : assessment.m_vIn)
            std::copy_n(v.begin() + long(u), 512, channel.begin());
        assessment.Run(512);
    }
    VXDSPEvents const& events = *pSource->getEventsPointer();
    // One detected event that carries the matched flag is enough.
    CHECK(std::any_of(events.begin(), events.end(),
                      [](VXDSPEvent const& e) { return e.m_u32Flags & VXDSPEvent::kMatched; }));
    pSource->Release();
}
