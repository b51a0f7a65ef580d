/*
 * Runs one sung note and one drum pattern through the analyses at four sample rates and expects
 * the same musical answers each time. Times are given in seconds and turned into samples with the
 * rate, so the expected values don't depend on it. Sound starts after 0.6 s of silence, which each
 * start time found has to reflect. The last part puts the voice on the right channel of a file,
 * with nothing on the left.
 */
#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/notes/NoteFinderService.h"
#include "analysis/notes/TuningEstimator.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/pitch/PitchStreaming.h"
#include "analysis/pitch/Tuner.h"
#include "analysis/services/AutoLoop.h"
#include "analysis/services/FilterBank.h"
#include "analysis/services/LoudnessMeasure.h"
#include "analysis/services/SamplerZoneAnalyser.h"
#include "analysis/services/SimilarityAnalyzer.h"
#include "analysis/transients/BPMCounterService.h"
#include "analysis/transients/TransientService.h"
#include "framework/TestHost.h"
#include "platform/Transients.h"
#include <doctest/doctest.h>
#include <iterator>

CPlugInShell* NewInstanceCTransientDetectShell();

// Key 57 is the A at 220 Hz, an octave below the 440 Hz used for tuning.
static constexpr int kNote = 57;

// One note of this pitch, and where it begins
static void CheckNotes(CPliantPitchEvents const& events, double dStart, float fFs)
{
    std::vector<CPliantPitchEvent const*> vNotes;
    // The list can hold other kinds of events, so only the notes are counted.
    std::copy_if(events.begin(), events.end(), std::back_inserter(vNotes),
                 [](auto* p) { return p->IsKind(CPliantPitchEvent::eKindNote); });
    // Stops the test here, since the next lines read the first note.
    REQUIRE(vNotes.size() == 1);
    CHECK(std::lround(vNotes[0]->Value()) == kNote);
    // Compared in seconds: 0.07 s is 560 samples at 8 kHz, but 13440 at 192 kHz.
    CHECK(std::abs(double(vNotes[0]->Position()) / double(fFs) - dStart) < 0.07);
}

TEST_CASE("All analyses hear the same at any sample rate, on the right channel and after digital silence")
{
    for (const float fFs : { 8000.0f, 22050.0f, 32000.0f, 192000.0f }) {
        CAPTURE(fFs);
        const double dStart = 0.6, dEnd = 3.2;
        // A frequency of zero stands for silence before and after the note.
        std::vector<float> vVoice =
            Sung(3.4, fFs, [=](double t) { return t >= dStart && t < dEnd ? NoteHz(kNote) : 0.0; });
        std::vector<float> vDrums = Drums(120.0, fFs, { .m_dStart = dStart }).m_vSound;
        const auto llVoice = (long long)vVoice.size();

        CPliantPitchEvents events;
        CTransients onsets;
        bool bCancelled;
        CHECK(VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vVoice.data(), llVoice, &events, true, &onsets,
                                                     nullptr, fFs, 440.0f));
        CheckNotes(events, dStart, fFs);
        // These events belong to the caller and have to be freed for each rate.
        DeleteEvents(events);
        // The same analysis as a stream: prepare, feed, finalize, and only then read the list. It
        // is checked before the stream is destroyed, and its events aren't deleted here.
        void* const pStream = VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare(fFs, 440.0f, false, true, false);
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(pStream, vVoice.data(), vVoice.size());
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Finalize(pStream, true, nullptr);
        CheckNotes(*VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetEventList(pStream), dStart, fFs);
        VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Destroy(pStream);
        CHECK(VXDSPTuningEstimator(vVoice.data(), llVoice, fFs).Analysis() == doctest::Approx(440.0f).epsilon(0.002));

        std::vector<float> vPluck(vVoice.size());
        // A plucked note instead of the voice, in a buffer of the same length.
        AddNote(vPluck, dStart, 1.5, kNote, fFs, 0.4f);
        const VXDSPEvents notes = VXDSPNoteFinderService(vPluck.data(), unsigned(llVoice), fFs, 512).compileEvents();
        REQUIRE(notes.size() == 1);
        CHECK(notes[0].m_u8Data1 == kNote);
        CTuner tuner(fFs, 1, 512);
        // Stops at 3.0 s, while the note still sounds until 3.2 s, so the tuner's last reading is
        // of the note and not of silence.
        for (float* p = vVoice.data(); p + 512 <= &vVoice[size_t(3.0f * fFs)]; p += 512) {
            TProcessInfo info(0, 512, &p, &p);
            tuner.Process(&info);
        }
        // Octaves are counted from key 24: note 9 in octave 2 is 9 + 24 + 24 = 57.
        CHECK(tuner.Note() + 12.0f * tuner.Octave() + 24.0f == float(kNote));

        float fConfidence;
        CHECK(VXDSPBPMCounterService(long(vDrums.size()), fFs, vDrums.data(), nullptr, 1024)
                  .GetMostConfidentBPM(fConfidence) == doctest::Approx(120.0f).epsilon(0.002));
        // Once without bands and once with eight; both have to find 37 to 39 hits, the strongest
        // with a weight of 1.
        for (const long lBands : { 0L, 8L }) {
            VXDSPTransientService transients(fFs, lBands, 1.0f, 12000.0f, true, false);
            transients.Init();
            transients.ProcessAll(vDrums.data(), (long long)vDrums.size());
            CTransients hits = transients.GetList();
            CHECK(std::abs(long(hits.size()) - 38) <= 1);
            CHECK(transients.MaxWeightFromList(hits) == doctest::Approx(1.0f));
        }
        CTestPlugIn detector(NewInstanceCTransientDetectShell(), 0, fFs);
        // The plug-in takes its sound from its own input buffer, so each block is copied there
        // before it runs.
        for (size_t u = 0; u + 512 <= vDrums.size(); u += 512) {
            std::copy_n(&vDrums[u], 512, detector.m_vIn[0].begin());
            detector.Run(512);
        }

        // The top band lies at 16 kHz, beyond half the rate at 8 and 22.05 kHz. Filters set up
        // there must not run away, so the output has to stay small.
        VXDSPFilterBank bank(fFs, 40, 10, 10, 100.0f, 16000.0f);
        float const* const pPeaks = bank.Process(Noise(40 * 1024).data(), 40);
        CHECK(Largest(0, 400, [=](size_t i) { return pPeaks[i]; }) < 2.0f);
        CProcData procData(1000, fFs, 1L);
        CSimilarityAnalyzer similarity(procData, true, 8, 12);
        // A sound compared with itself has to score 1 by peaks, bands and resonators together.
        similarity.SetBufferInfo(vVoice.data(), vVoice.data(), 0.25f, llVoice);
        CHECK(similarity.CalcComplete() == doctest::Approx(1.0f));
        VXDSPLoudnessMeasure loudness(fFs, VXDSPLoudnessMeasure::kMono, 1024);
        loudness.Analyze(vVoice.data(), llVoice);
        CHECK(loudness.Loudness() == doctest::Approx(-14.7f).epsilon(0.03));
        int iStart, iEnd, iKey;
        // The range from 0.8 to 3.0 s lies within the note, so neither its beginning nor its end
        // can spoil the loop. Behind it, 0.4 s of sound remain for the comparison.
        ZAZA7AutoLoopLowRes(vVoice.data(), 1, int(llVoice), fFs, 0.3f, int(0.8f * fFs), int(3.0f * fFs), iStart, iEnd,
                            nullptr);
        CHECK(Largest(0, 100, [&](size_t i) { return vVoice[size_t(iEnd) + i] - vVoice[size_t(iStart) + i]; }) < 0.05f);

        std::vector<float> vRight;
        // The left channel stays silent, so an analysis that heard only that one would find no
        // note.
        for (const float f : vVoice)
            vRight.insert(vRight.end(), { 0.0f, f });
        TTempSoundFile file(vRight, long(fFs), 2);
        VXDSPSamplerZoneAnalyser zone;
        REQUIRE(zone.AnalyseZone(file.m_Ref, VXDSPSamplerZoneAnalyser::kAnalysedOrFile, true, 0.4f, 0, 0, 0.0f, 0.0f));
        float fCents;
        zone.GetPitchAndDetune(iKey, fCents);
        zone.GetSampleStartAndEnd(iStart, iEnd);
        CHECK(iKey == kNote);
        CHECK(zone.GetLoopOn());
        CHECK(std::abs(double(iStart) / double(fFs) - dStart) < 0.1);
    }
}
