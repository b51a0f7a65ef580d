/*
 * Runs whole pitch analyses on a known melody, from a buffer, from a file, as a stream and as
 * text, and then the autocorrelation service below them by itself. Melody gives the true frequency
 * at a time, so results can be compared with it at their own positions. Streaming has a fixed
 * order: prepare, process piece by piece, finalize, read the list, destroy. The simulated drive
 * and memory failures are switches outside the cases, so each case that sets one puts it back.
 */
#include "FailingDrive.h"
#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/pitch/AKFAnalysisService.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/pitch/PitchStreaming.h"
#include "platform/AudioFileIO.h"
#include "platform/Progress.h"
#include "platform/SystemServices.h"
#include "platform/Transients.h"
#include <doctest/doctest.h>
#include <fstream>

// A melody with vibrato; 0 is a rest
static double Melody(double t)
{
    // Each entry lasts half a second and sounds for 0.46 s of it; at 1.2 s the index is 2 and the
    // note 64. The limit of 3.0 s is tested before the lookup, which keeps the index at 5 or
    // below.
    static constexpr double kNotes[] = { 60.0, 62.0, 64.0, 0.0, 72.0, 60.0 };
    const double dNote = t < 3.0 && std::fmod(t, 0.5) < 0.46 ? kNotes[int(t / 0.5)] : 0.0;
    return dNote > 0.0 ? NoteHz(dNote + 0.3 * std::sin(2.0 * M_PI * 5.0 * t)) : 0.0;
}

static std::vector<int> NotesOf(const CPliantPitchEvents& events)
{
    std::vector<int> v;
    for (CPliantPitchEvent const* p : events)
        if (p->IsKind(CPliantPitchEvent::eKindNote))
            v.push_back(int(std::lround(p->Value())));
    return v;
}

TEST_CASE("Pitch of a buffer: a melody is followed and its notes are found, at any sample rate")
{
    for (const float fFs : { 22050.0f, 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        const std::vector<float> vSound = Sung(3.2, fFs, Melody, 0.3f, 0.003f);
        CPliantPitchEvents events;
        CTransients onsets;
        // Starts as true: the call has to clear it and not take it for a cancel of its own.
        bool bCancelled = true; // of an analysis before
        REQUIRE(VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vSound.data(), (long long)(vSound.size()), &events,
                                                       false, &onsets, nullptr, fFs, 440.0f));
        float fWorst = 0.0f;
        for (CPliantPitchEvent const* p : events) {
            // Frames within 50 ms of a note's start, or later than 0.41 s into it, are left out,
            // because their windows can mix the note with the pause. The rest are compared in
            // semitones, where 69 is 440 Hz.
            const double dTime = double(p->Position()) / double(fFs), dInNote = std::fmod(dTime, 0.5);
            if (p->IsKind(CPliantPitchEvent::eKindPitch) && Melody(dTime) > 0.0 && dInNote > 0.05 && dInNote < 0.41)
                KeepLargest(fWorst, p->Value() - float(69.0 + 12.0 * std::log2(Melody(dTime) / 440.0)));
        }
        CHECK(fWorst < 0.06f);
        // The rest in the fourth half second adds no entry.
        CHECK(NotesOf(events) == std::vector<int>{ 60, 62, 64, 72, 60 });
        DeleteEvents(events);
    }
}

TEST_CASE("Pitch of a buffer: the pauses of a bass hold no notes")
{
    static constexpr float kRate = 44100.0f;
    std::vector<float> v(size_t(6.0f * kRate));
    // The pitches run 28, 33, 38, 31 and so on, from 28 to 39, as % binds before +. Each note
    // sounds for 0.25 s and leaves a pause of 0.05 s; the last one ends at 5.55 s.
    for (int i = 0; i < 18; ++i)
        AddNote(v, 0.2 + 0.3 * i, 0.25, 28 + 5 * i % 12, kRate, 0.4f);
    CPliantPitchEvents events;
    CTransients onsets;
    bool bCancelled;
    REQUIRE(VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, v.data(), (long long)(v.size()), &events, true, &onsets,
                                                   nullptr, kRate, 440.0f));
    // With true for the argument before the onsets the list holds notes alone, so its size is the
    // number of notes.
    CHECK(events.size() == 18);
    for (CPliantPitchEvent const* p : events)
        CHECK(p->Value() > 27.0f);
    DeleteEvents(events);
}

TEST_CASE("Pitch of a file: chunks are made once, and only whole")
{
    const TTempSoundFile file(Sung(3.2, 48000.0f, Melody));
    bool bCancelled = false;
    // Shares bCancelled and the file between the runs, so each one meets the chunks that the run
    // before has left.
    const auto Run = [&](bool bForce, CAKFAnalysisResults* pResults, const CPitchFile::TProgress& fnProgress,
                         float fReference = 440.0f) {
        return VXDSPServiceAnalyzePitchForFile(bCancelled, file.m_Ref, bForce, pResults, nullptr, true, false,
                                               fnProgress, 0.0f, fReference);
    };
    int iAsked = 0;
    // Returning false lets the analysis go on; true would cancel it.
    const auto Count = [&](CFileRef const&, float) { return ++iAsked, false; };
    CHECK(Run(false, nullptr, Count));
    CHECK(iAsked > 1);
    const auto pPeriods = CEAPitchChunk::CreateFromFile(file.m_Ref);
    REQUIRE(pPeriods);
    // 480 samples are 10 ms at 48000.
    CHECK(pPeriods->HopSize() == 480);
    // Sample 12000 is 0.25 s, where the vibrato is at its top: 60.3, or about 266 Hz, so a period
    // near 180 samples.
    CHECK(pPeriods->PeriodForFrame(12000) == doctest::Approx(48000.0 / Melody(0.25)).epsilon(0.02));

    iAsked = 0; // another run takes what is there
    CAKFAnalysisResults results;
    CHECK(Run(false, &results, Count));
    CHECK(iAsked == 1);
    CHECK(results.m_pNoteChunk);

    // Cancelled while it makes new ones, it leaves the old ones
    CHECK(!Run(true, nullptr, [](CFileRef const&, float fShare) { return fShare > 0.0f; }));
    // The function agreed to stop only once the share was above 0, so the work was already under
    // way.
    CHECK(bCancelled);
    s_lDriveFails = 100000;
    CHECK(!Run(true, nullptr, nullptr)); // it hasn't heard all
    // Has to come before the checks below, which read the file themselves.
    s_lDriveFails = kNeverFails;
    // Two forced runs have ended early, yet the chunk for 440 is still valid: a new one takes its
    // place only when it is complete.
    CHECK(CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 440.0f));
    CHECK(!CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 442.0f));
    // Not forced, but the stored notes belong to 440, so they are made again.
    CHECK(Run(false, nullptr, nullptr, 442.0f)); // another reference needs other notes
    CHECK(CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 442.0f));
}

TEST_CASE("Streamed pitch: asking for results on the way changes nothing in the end")
{
    const std::vector<float> vSound = Sung(3.2, 44100.0f, Melody, 0.3f, 0.003f);
    // Kept across both passes: the one with results on the way must end with as many events as the
    // one without. 0 means that there is no first pass to compare with yet.
    size_t uFrameEvents = 0;
    CTransients onsets;
    // Five onsets for five notes, each 5 ms after the start of its note; the rest at 1.5 s has
    // none.
    for (const double dTime : { 0.005, 0.505, 1.005, 2.005, 2.505 })
        onsets.push_back({ .m_llPosition = (long long)(dTime * 44100.0), .m_fStrength = 0.8f });
    for (const bool bKeepLastNote : { false, true }) {
        CAPTURE(bKeepLastNote);
        void* const p =
            VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare(44100.0f, 440.0f, true, false, bKeepLastNote);
        for (size_t u = 0; u < vSound.size(); u += 7000) {
            // The sound has 141120 samples, so the last piece is 1120 long and must not be read as
            // 7000.
            VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(p, &vSound[u],
                                                                 std::min<size_t>(7000, vSound.size() - u));
            // Asks after every fourth piece, so notes are often still sounding when they are asked
            // for.
            if (bKeepLastNote && u % 28000 == 0)
                VXDSPAKFAnalysisServiceAnalyzePitchStreaming_IntermediateResults(p, true, &onsets);
        }
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Finalize(p, true, &onsets);
        // The list belongs to the service, so everything that is read from it has to be read
        // before the destroy call.
        const CPliantPitchEvents& events = *VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetEventList(p);
        CHECK(NotesOf(events) == std::vector<int>{ 60, 62, 64, 72, 60 });
        size_t uNote = 0;
        // Other kinds of events stand between the notes, so uNote counts on for notes alone and
        // pairs them with the onsets in order. 1500 samples are 34 ms.
        for (CPliantPitchEvent const* pEvent : events)
            if (pEvent->IsKind(CPliantPitchEvent::eKindNote) && uNote < onsets.size())
                CHECK(std::abs(pEvent->Position() - onsets[uNote++].m_llPosition) < 1500);
        CHECK((uFrameEvents == 0 || uFrameEvents == events.size()));
        uFrameEvents = events.size();
        const auto pPeriods =
            CEAPitchChunk::Create(*VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetResults(p)->m_pPitchChunk);
        REQUIRE(pPeriods);
        CHECK(pPeriods->PeriodForFrame(11025) == doctest::Approx(44100.0 / Melody(0.25)).epsilon(0.02));
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Destroy(p);
    }
    CHECK(!VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(nullptr, nullptr, 0));
}

TEST_CASE("Streamed pitch: after leaps, too, notes begin where they do in one go")
{
    static constexpr float kRate = 44100.0f;
    // Notes 50 and 66 take turns every 0.4 s, which makes 15 notes in 6 s with leaps of 16
    // semitones.
    const std::vector<float> vSound =
        Sung(6.0, kRate, [](double t) { return std::fmod(t, 0.4) < 0.37 ? NoteHz(int(t / 0.4) % 2 ? 66 : 50) : 0.0; });
    CTransients onsets;
    for (int i = 0; i < 15; ++i)
        onsets.push_back({ .m_llPosition = (long long)(0.4 * i * kRate), .m_fStrength = 0.8f });
    // Each run has a service of its own, so nothing is carried from one to the other. 264600
    // samples are exactly 60 pieces of 4410.
    const auto starts = [&](bool bOnTheWay) {
        void* const p = VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare(kRate, 440.0f, false, true, true);
        for (size_t u = 0; u < vSound.size(); u += 4410) {
            VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(p, &vSound[u], 4410);
            // Asks every 0.5 s while notes come every 0.4 s, so the requests fall at different
            // places within the notes.
            if (bOnTheWay && u % 22050 == 0)
                VXDSPAKFAnalysisServiceAnalyzePitchStreaming_IntermediateResults(p, true, &onsets);
        }
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Finalize(p, true, &onsets);
        std::vector<long long> vStarts;
        for (CPliantPitchEvent const* pNote : *VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetEventList(p))
            vStarts.push_back(pNote->Position());
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Destroy(p);
        return vStarts;
    };
    const std::vector<long long> vInOneGo = starts(false), vOnTheWay = starts(true);
    REQUIRE(vInOneGo.size() == 15);
    REQUIRE(vOnTheWay.size() == 15);
    // 500 samples are 11 ms.
    for (size_t i = 0; i < 15; ++i)
        CHECK(std::abs(vOnTheWay[i] - vInOneGo[i]) < 500);
}

TEST_CASE("Pitch of a buffer: however short, it has ten frames")
{
    // 2205 samples are 50 ms, about five hops of 10 ms, so the ten expected frames come from a
    // lower limit and not from the length.
    const std::vector<float> v = Sine(2205, 440.0f, 0.3f, 44100.0f);
    CPliantPitchEvents events;
    bool bCancelled = false;
    REQUIRE(VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, v.data(), (long long)(v.size()), &events, false, nullptr,
                                                   nullptr, 44100.0f, 440.0f));
    CHECK(std::count_if(events.begin(), events.end(),
                        [](auto const* p) { return p->IsKind(CPliantPitchEvent::eKindPitch); }) == 10);
    DeleteEvents(events);
}

TEST_CASE("Pitch of a buffer: memory may be refused")
{
    const std::vector<float> v = Sine(44100, 440.0f, 0.3f, 44100.0f);
    CPliantPitchEvents events;
    bool bCancelled = false;
    // CHECK goes on after a failed comparison, so the switch is put back even then and later cases
    // get their memory.
    SimulateLowMemory(true);
    CHECK(!VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, v.data(), (long long)(v.size()), &events, false, nullptr,
                                                  nullptr, 44100.0f, 440.0f));
    SimulateLowMemory(false);
    // Frees whatever the refused analysis may have left in the list.
    DeleteEvents(events);
}

TEST_CASE("Pitch as text: one frequency for each 128 samples")
{
    for (const int iFs : { 44100, 22050 }) {
        CAPTURE(iFs);
        const TTempSoundFile file(Sung(3.2, float(iFs), Melody, 0.3f, 0.003f), iFs);
        const std::string sCSV = file.m_sPath + ".csv";
        const auto write = [&] {
            bool bCancelled = false;
            return VXDSPAKFAnalysisServiceAnalyzePitchForFileAndWriteToCSV(
                bCancelled, file.m_Ref, sCSV, 0.0f, 440.0f, false, nullptr, true, false, nullptr, nullptr);
        };
        s_lDriveFails = 100000;
        CHECK(!write()); // it hasn't heard all
        s_lDriveFails = kNeverFails;
        CHECK(write());
        std::ifstream csv(sCSV);
        // At 44100 the sound has 141120 samples. With 1024 and 127 added that is 142271, or 1111
        // hops, and less 6 it makes 1105 lines.
        long lLine = 0, lWrong = 0;
        double dHz = 0.0;
        // Takes a number and the one character after it per round, and counts the line only when
        // both are there.
        for (char c; csv >> dHz >> c; ++lLine) {
            const double dTime = double(lLine) * 128.0 / double(iFs), dInNote = std::fmod(dTime, 0.5);
            // 4 percent are about 0.7 semitones, so a slip by an octave counts as wrong but the
            // vibrato within a window doesn't.
            if (Melody(dTime) > 0.0 && dInNote > 0.06 && dInNote < 0.4)
                lWrong += std::abs(dHz / Melody(dTime) - 1.0) > 0.04;
        }
        // Windows of 2048 samples reach back by 6 hops
        CHECK(lLine == (long(3.2 * double(iFs)) + 1024 + 127) / 128 - 6);
        CHECK(lWrong == 0);
        CHECK(CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 440.0f));
        std::filesystem::remove(sCSV);
    }
}

TEST_CASE("Autocorrelation: short stretches an octave off return to their neighbours")
{
    for (const float fFactor : { 2.0f, 0.5f, 3.0f }) {
        CAPTURE(fFactor);
        CAKFAnalysisService service(4096, 44100, 11, 1.0f);
        CAKFAnalysisService::TRecords records(200);
        for (size_t u = 0; u < records.size(); ++u) {
            // Eight records of 200 are off by the factor, and a little less clear than the others.
            // 200.5 instead of 200 keeps them from being exact multiples.
            const bool bOff = u >= 100 && u < 108;
            records[u].m_fClarity = bOff ? 0.8f : 0.9f;
            records[u].m_aCandidates[0] = { bOff ? 200.5f * fFactor : 200.0f, records[u].m_fClarity };
            records[u].m_iCount = 1;
        }
        // A null pointer makes the service use its own records and their number. The 7 has to be
        // ignored: with it the repair would end long before record 100.
        if (fFactor == 3.0f) { // without records: the service's own
            service.m_pResults = records.data();
            service.m_lNumResults = long(records.size());
            service.CorrectOctaveJumps(nullptr, 7);
        } else {
            service.CorrectOctaveJumps(records.data(), long(records.size()));
        }
        for (CMultiPeakData const& record : records)
            CHECK(record.m_aCandidates[0].m_fLag == doctest::Approx(200.0f).epsilon(0.01));
    }
    // Second candidates take over between a jump and the one back
    CAKFAnalysisService service(4096, 44100, 11, 1.0f);
    // The first candidate jumps from 200 to 400 and back while the second one holds 201. That the
    // result is 201 and not 200 shows that the second candidate was taken over, and not the first
    // one halved. Outside the stretch the 100 must stay second.
    CAKFAnalysisService::TRecords records(30);
    for (size_t u = 0; u < records.size(); ++u) {
        const bool bOff = u >= 10 && u < 20;
        records[u].m_aCandidates[0].m_fLag = bOff ? 400.0f : 200.0f;
        records[u].m_aCandidates[1].m_fLag = bOff ? 201.0f : 100.0f;
    }
    service.CheckSegment(records.data(), records.data() + records.size());
    for (size_t u = 0; u < records.size(); ++u)
        CHECK(records[u].m_aCandidates[0].m_fLag == (u >= 10 && u < 20 ? 201.0f : 200.0f));
}

TEST_CASE("Autocorrelation for hosts: whole sounds, pieces, clearer records of longer windows")
{
    static constexpr long kFrames = 40000;
    const std::vector<float> vSound = Sine(kFrames, 110.0f, 0.3f, 44100.0f);
    // Both channels carry the same samples, so adding them doubles the level.
    std::vector<float> vStereo;
    for (const float f : vSound)
        vStereo.insert(vStereo.end(), { f, f });
    const TTempSoundFile file(vStereo, 44100, 2);
    CAudioFileIO io;
    REQUIRE(io.Open(file.m_Ref, 0) == 0);

    // The two differ in the third number: 11 gives windows of 2048 samples, 12 gives windows twice
    // as long.
    CAKFAnalysisService service(4096, 44100, 11, 1.0f), longer(4096, 44100, 12, 1.0f);
    HVTimeMarker marker;
    std::vector<ThreadInfo> threads(2);
    service.Process(vSound.data(), kFrames, marker, kVXProgressIndicatorEmptyID, threads);
    // A record every 128 samples, with half a window added: 41151 / 128 gives 321.
    const long lRecords = (kFrames + 1024 + 127) / 128;
    REQUIRE(service.m_lNumResults == lRecords);
    // A copy, because the next run of the service writes its own records.
    const CAKFAnalysisService::TRecords buffer(service.m_pResults, service.m_pResults + lRecords);
    // Eight hops of 128 are 1024, half a window, so the ninth record is the first whose middle
    // isn't before the sound.
    CHECK(buffer[8].m_lPosition == 0); // the middle of its window
    CHECK(buffer[150].m_aCandidates[0].m_fLag == doctest::Approx(44100.0 / 110.0).epsilon(0.02));

    // Again, from a file and in pieces: the same, and nothing of the sound before
    service.Process(io, marker, kVXProgressIndicatorEmptyID, threads);
    REQUIRE(service.m_lNumResults == lRecords);
    // The pieces of 2500 samples are longer than the 1000 that this service is made for, so it has
    // to divide them itself.
    CAKFAnalysisService pieces(1000, 44100, 11, 1.0f), single(4096, 44100, 11, 1.0f);
    CAKFAnalysisService::TRecords streamed, given(9);
    for (long l = 0; l < kFrames; l += 2500)
        pieces.ProcessStreaming(&vSound[size_t(l)], streamed, l, 2500);
    single.Process(vSound.data(), given.data(), given.data() + given.size(), 0, 4096);
    // Compares 300 of the 321 records and leaves out the tail. The same samples must give exactly
    // the same clarity in pieces, while the file has twice the amplitude, so its lags are compared
    // approximately.
    for (size_t u = 0; u < 300; ++u) {
        CHECK(service.m_pResults[u].m_aCandidates[0].m_fLag == doctest::Approx(buffer[u].m_aCandidates[0].m_fLag));
        CHECK(streamed[u].m_fClarity == buffer[u].m_fClarity);
        CHECK((u >= given.size() || given[u].m_fClarity == buffer[u].m_fClarity));
    }
    CHECK(service.m_pResults[150].m_fLevel == doctest::Approx(buffer[150].m_fLevel + 6.02f).epsilon(0.001)); // a sum

    // A window that hears more periods is clearer where the other one is told that it hears none
    longer.ProcessNoProgressBar(vSound.data(), kFrames, threads);
    // Lowered by hand, so that the record of the longer window is the clearer one here and the
    // merge has to take it.
    service.m_pResults[150].m_fClarity = 0.1f;
    REQUIRE(service.CheckForMerge());
    service.Merge(longer);
    CHECK(service.m_pResults[150].m_fClarity > 0.5f);

    // Who is cancelled stops the others
    threads[1].m_bCorrectOctaveJumps = true;
    // Drops what the earlier runs have left in the marker, so this run starts as the first one
    // did.
    marker = {};
    service.SetProgressBlockAndFileRef([](CFileRef const&, float) { return true; }, file.m_Ref);
    service.Process(io, marker, kVXProgressIndicatorEmptyID, threads);
    // One refusal reaches both threads, and it also takes back the order to correct octaves, which
    // needs finished records.
    CHECK((threads[0].m_bCancel && threads[1].m_bCancel && !threads[1].m_bCorrectOctaveJumps));
    CHECK(service.m_lNumResults == lRecords);
    // The records keep their full number after a cancel, and -1 marks those that were not
    // analysed.
    CHECK(service.m_pResults[150].m_fClarity == -1.0f);
    // The threads still carry their cancel flags, so this run does no work either, though nobody
    // cancels it anew.
    longer.ProcessNoProgressBar(vSound.data(), kFrames, threads);
    CHECK(longer.m_pResults[150].m_fClarity == -1.0f);

    // An indicator that the user has cancelled is heard beside the function
    const unsigned long uIndicator = VXAcquireProgressIndicator(nullptr, 3);
    CancelProgressIndicator(uIndicator);
    // New threads, because the old ones are still marked as cancelled.
    threads = std::vector<ThreadInfo>(1);
    marker = {};
    // This function always says go on, so the cancel can come only from the indicator.
    service.SetProgressBlockAndFileRef([](CFileRef const&, float) { return false; }, file.m_Ref);
    service.Process(io, marker, uIndicator, threads);
    CHECK(threads[0].m_bCancel);
    VXReleaseProgressIndicator(uIndicator);
}

TEST_CASE("Autocorrelation for hosts: window, overlap and what they make of lengths")
{
    // The hops fit the window of 2048 divided by the overlap and raised to a power of two: 2048 /
    // 15 is 136, so 256, and 2048 / 3 is 682, so 1024. An overlap of 100 stops at the smallest
    // hop, 128, and 0 takes the whole window.
    static constexpr struct
    {
        long m_lOverlap, m_lHop;
    } kCases[] = { { 100, 128 }, { 15, 256 }, { 12, 256 }, { 3, 1024 }, { 0, 2048 } };
    CAKFAnalysisService service(4096, 44100, 11, 1.0f);
    // Half of the 2048 samples of a window.
    CHECK(service.Latency() == 1024);
    for (const auto& c : kCases) {
        service.SetAnalyzerOverlap(c.m_lOverlap);
        CHECK(service.HopSize() == c.m_lHop);
        // What remains is the length plus the latency of 1024, modulo the hop. For a hop of 1024
        // the length is 2053, and 3077 is three hops and 5. For the small hops the length given is
        // negative, and the remainder must still be 5.
        CHECK(service.CheckForOptimalNumFrames(3 * c.m_lHop - 1024 + 5) == 5);
    }
}
