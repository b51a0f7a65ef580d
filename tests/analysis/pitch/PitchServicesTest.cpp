#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/pitch/PitchServices.h"
#include "platform/Transients.h"
#include <doctest/doctest.h>

// A melody with vibrato; 0 is a rest
static double Melody(double t)
{
    static constexpr double kNotes[] = { 60.0, 62.0, 64.0, 0.0, 72.0, 60.0 };
    const double dNote = t < 3.0 && std::fmod(t, 0.5) < 0.46 ? kNotes[int(t / 0.5)] : 0.0;
    return dNote > 0.0 ? NoteHz(dNote + 0.3 * std::sin(2.0 * M_PI * 5.0 * t)) : 0.0;
}

TEST_CASE("Pitch of a buffer: a melody is followed and its notes are found, at any sample rate")
{
    for (const float fFs : { 22050.0f, 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        const std::vector<float> vSound = Sung(3.2, fFs, Melody, 0.3f, 0.003f);
        CPliantPitchEvents events;
        CTransients onsets;
        bool bCancelled = false;
        REQUIRE(VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vSound.data(), (long long)(vSound.size()), &events,
                                                       false, &onsets, nullptr, fFs, 440.0f));
        std::vector<int> vNotes;
        float fWorst = 0.0f;
        for (CPliantPitchEvent const* p : events) {
            const double dTime = double(p->Position()) / double(fFs), dInNote = std::fmod(dTime, 0.5);
            if (p->IsKind(CPliantPitchEvent::eKindNote))
                vNotes.push_back(int(std::lround(p->Value())));
            if (p->IsKind(CPliantPitchEvent::eKindPitch) && Melody(dTime) > 0.0 && dInNote > 0.05 && dInNote < 0.41)
                KeepLargest(fWorst, p->Value() - float(69.0 + 12.0 * std::log2(Melody(dTime) / 440.0)));
        }
        CHECK(fWorst < 0.06f);
        CHECK(vNotes == std::vector<int>{ 60, 62, 64, 72, 60 });
        DeleteEvents(events);
    }
}

TEST_CASE("Pitch of a file: chunks are made once, and only whole")
{
    const TTempSoundFile file(Sung(3.2, 48000.0f, Melody));
    bool bCancelled = false;
    const auto Run = [&](bool bForce, CAKFAnalysisResults* pResults, const CPitchFile::TProgress& fnProgress,
                         float fReference = 440.0f) {
        return VXDSPServiceAnalyzePitchForFile(bCancelled, file.m_Ref, bForce, pResults, nullptr, true, false,
                                               fnProgress, 0.0f, fReference);
    };
    int iAsked = 0;
    const auto Count = [&](CFileRef const&, float) { return ++iAsked, false; };
    CHECK(Run(false, nullptr, Count));
    CHECK(iAsked > 1);
    const auto pPeriods = CEAPitchChunk::CreateFromFile(file.m_Ref);
    REQUIRE(pPeriods);
    CHECK(pPeriods->HopSize() == 480);
    CHECK(pPeriods->PeriodForFrame(12000) == doctest::Approx(48000.0 / Melody(0.25)).epsilon(0.02));

    iAsked = 0; // another run takes what is there
    CAKFAnalysisResults results;
    CHECK(Run(false, &results, Count));
    CHECK(iAsked == 1);
    CHECK(results.m_pNoteChunk);

    // Cancelled while it makes new ones, it leaves the old ones
    CHECK(!Run(true, nullptr, [](CFileRef const&, float fShare) { return fShare > 0.0f; }));
    CHECK(bCancelled);
    CHECK(CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 440.0f));
    CHECK(!CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 442.0f));
    CHECK(Run(false, nullptr, nullptr, 442.0f)); // another reference needs other notes
    CHECK(CPliantPitchEventConcrete::VerifyChunkInFile(file.m_Ref, 442.0f));
}
