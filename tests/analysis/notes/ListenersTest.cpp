// What listens to several tones at once: partials, tuning, music that starts and stops, strings
#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/notes/MusicAnalysis.h"
#include "analysis/notes/PartialTracker.h"
#include "analysis/notes/TuningEstimator.h"
#include "analysis/notes/ZuzeZavavService.h"
#include <doctest/doctest.h>

static constexpr float kFs = 48000.0f;

// Windows of 2^13 = 8192 frames, with 32 of them overlapping, give a hop of 256 frames.
static CTimeToFreqSetup FineSetup(const CProcData& data)
{
    CTimeToFreqSetup setup(data);
    setup.m_lLog2Size = 13;
    setup.m_lWindowType = CTimeToFreqSetup::kKaiser;
    setup.m_lOverlap = 32;
    return setup;
}

TEST_CASE("Partial tracker: measures partials, follows them and lets them go, whatever the block")
{
    // Amplitudes of 0.5 and 0.05 are 20 dB apart, which is the difference in level checked below.
    // The second half, added next, is silent.
    std::vector<float> v = Sum(Sine(48000, 440.0f, 0.5f), Sine(48000, 1234.5f, 0.05f));
    v.resize(96000);
    for (bool bHistory : { false, true })
        for (long lBlock : { 64L, 256L, 1000L, 4096L }) {
            CAPTURE(bHistory);
            CAPTURE(lBlock);
            CProcData data(lBlock, kFs, 16L);
            CPartialTracker tracker(data, 1, FineSetup(data), { .m_lMaxPartials = 16, .m_bHistory = bHistory });
            tracker.SetPeakSelectionMode(CSpectralPeakDetector::kIntermediate);
            long lGone = -1;
            for (long l = 0; l + lBlock <= long(v.size()); l += lBlock) {
                data.BeginBlock(lBlock, l);
                tracker.SetInput(0, v.data() + l);
                tracker.Process();
                std::vector<CPartialTrackerPeak> vPartials;
                for (CPartialTrackerPeak const& p : *tracker.GetCurrentPeaks(0))
                    if (p.IsValid())
                        vPartials.push_back(p);
                // Sorted by frequency, so that index 0 is the partial at 440 Hz and index 1 the
                // one at 1234.5 Hz.
                std::sort(vPartials.begin(), vPartials.end(), CPartialTrackerHist::ComparePeaksValidityAndFreq);
                // By frame 12000 a window of 8192 frames is filled with the sines, and the blocks
                // that start before 44000 end before the sines do.
                if (l > 12000 && l < 44000) {
                    REQUIRE(vPartials.size() == 2);
                    CHECK(std::abs(vPartials[0].m_fFreq - 440.0f) < 0.1f);
                    CHECK(std::abs(vPartials[1].m_fFreq - 1234.5f) < 0.3f);
                    CHECK(std::abs(vPartials[0].m_fLevel - vPartials[1].m_fLevel - 20.0f) < 0.3f);
                }
                if (vPartials.empty() && l > 48000 && lGone < 0)
                    lGone = l;
            }
            CHECK(lGone > 50000);
            // The window needs 8192 frames to leave the sines behind. Four hops and one block are
            // granted on top, as the result is looked at once per block. If the partials never
            // went, lGone would still be -1 and fail the check above.
            CHECK(lGone < 48000 + 8192 + 4 * 256 + lBlock);
        }
}

TEST_CASE("Tuning estimator: within a cent")
{
    for (double dHz : { 432.0, 436.8, 440.0, 445.0 }) {
        CAPTURE(dHz);
        // The distance from 440 Hz in semitones, added to each note: 432 Hz gives about -0.318.
        const double dShift = 12.0 * std::log2(dHz / 440.0);
        std::vector<float> v(size_t(6.0f * kFs));
        const std::vector<std::vector<int>> vChords = {
            { 57, 61, 64 }, { 50, 57, 66 }, { 52, 59, 68 }, { 57, 64, 73 }
        };
        for (size_t i = 0; i < vChords.size(); ++i)
            for (int iNote : vChords[i])
                AddNote(v, 0.2 + 1.4 * double(i), 1.3, iNote + dShift, kFs, 0.15f);
        TTempSoundFile file(v);
        VXDSPTuningEstimator estimator(file.m_Ref);
        const double dFound = double(estimator.Analysis());
        CHECK(std::abs(1200.0 * std::log2(dFound / dHz)) < 1.0);
    }
    std::vector<float> vSilence(48000);
    // Silence has no tuning, and the answer is zero.
    CHECK(VXDSPTuningEstimator(vSilence.data(), 48000, kFs).Analysis() == 0.0f);
}

TEST_CASE("Polyphonic tuner: tells how each of six strings is tuned")
{
    static constexpr double kNotes[] = { 64, 59, 55, 50, 45, 40 }, kCents[] = { 5, -12, 0, 20, -8, 3 };
    std::vector<float> v(size_t(6.0f * kFs));
    // Cents are hundredths of a semitone, so string 0 sounds at note 64.05.
    for (size_t i = 0; i < 6; ++i)
        AddNote(v, 0.1, 5.8, kNotes[i] + 0.01 * kCents[i], kFs, 0.1f, 1);
    VXDSPZuzeZavavService service(kFs);
    float const* const p = service.GetTuneResult(v.data(), (long long)v.size());
    // One bit for each string: 63 is six ones.
    CHECK(service.GetStringsDetected() == 63);
    for (size_t i = 0; i < 6; ++i) {
        CAPTURE(i);
        // The results are ratios of the frequency to that of the string in tune: 5 cents sharp is
        // about 1.0029.
        CHECK(std::abs(1200.0 * std::log2(double(p[i])) - kCents[i]) < 1.5);
    }
}

static std::vector<float> Strum(std::vector<int> const& vNotes, float fFs = kFs)
{
    std::vector<float> v(size_t(6.0f * fFs));
    for (int iNote : vNotes)
        AddNote(v, 0.1, 4.0, iNote, fFs, 0.1f, 1);
    return v;
}

TEST_CASE("Polyphonic tuner: a file says nothing of the one before it, or of the live sound")
{
    const std::vector<int> vOpen = { 64, 59, 55, 50, 45, 40 };
    TTempSoundFile file(Strum(vOpen)), silence(std::vector<float>(48000));
    std::vector<float> vLive = Strum(vOpen, 44100.0f);
    VXDSPZuzeZavavService service(44100.0f);
    // The file's notes are made for 48000 Hz while the service runs at 44100, so the ratio comes
    // out right only if the service's rate isn't applied to the file.
    float const* const p = service.GetTuneResult(file.m_Ref);
    CHECK(std::abs(p[0] - 1.0f) < 0.001f);
    // A measured value isn't exactly 1, which tells it from the 1 that silence must leave behind.
    CHECK(p[0] != 1.0f);
    CHECK(service.GetTuneResult(silence.m_Ref) == p); // hosts keep it
    CHECK(p[0] == 1.0f);
    // The results stay at the same address, so p already shows those of the live sound.
    service.GetTuneResult(vLive.data(), (long long)vLive.size());
    CHECK(std::abs(p[0] - 1.0f) < 0.001f);
}

TEST_CASE("Music analysis: all six strings ask for the tuner, three don't, even after it was left")
{
    VXDSPMusicAnalysis analysis(kFs, false, true, false);
    // The first case comes back as the third, right after the tuner was asked for, to show that
    // ResetState leaves nothing of that gesture.
    const struct
    {
        std::vector<int> m_vNotes;
        bool m_bAsks;
    } aCases[] = { { { 64, 55, 45 }, false }, { { 64, 59, 55, 50, 45, 40 }, true }, { { 64, 55, 45 }, false } };
    for (auto const& c : aCases) {
        std::vector<float> v = Strum(c.m_vNotes);
        for (size_t u = 0; u + 512 <= v.size(); u += 512)
            analysis.Process(v.data() + u, 512);
        CHECK((analysis.State() == VXDSPMusicAnalysis::kTuningGesture) == c.m_bAsks);
        analysis.ResetState();
    }
}

TEST_CASE("Music analysis: tells when music starts and stops")
{
    // Faint noise runs through the whole 30 s, so the pauses aren't digital silence.
    std::vector<float> v = Noise(size_t(30.0f * kFs), 0.0005f);
    // Twenty chords, half a second apart from 5.0 s on, move up by 0, 2 or 4 semitones in groups
    // of four. The last one starts at 14.5 s and ends at 15.1 s.
    for (int i = 0; i < 20; ++i)
        for (int iNote : { 48, 55, 64 })
            AddNote(v, 5.0 + 0.5 * i, 0.6, iNote + 2 * (i / 4 % 3), kFs, 0.15f);
    for (long lBuffer : { 12L, 512L, 5000L }) {
        CAPTURE(lBuffer);
        VXDSPMusicAnalysis analysis(kFs, true, false, true);
        double dStart = 0.0, dStop = 0.0;
        for (long l = 0; l + lBuffer <= long(v.size()); l += lBuffer) {
            // The position of the change is read only when Process reports one.
            if (!analysis.Process(v.data() + l, lBuffer))
                continue;
            const double dPosition = double(analysis.StateChangePos()) / double(kFs);
            if (analysis.State() == VXDSPMusicAnalysis::kPlaying)
                dStart = dPosition;
            // Keeps the first stop, while dStart above keeps the last start. A break that was
            // heard between two chords would therefore fail the checks.
            if (analysis.State() == VXDSPMusicAnalysis::kStopped && dStop == 0.0)
                dStop = dPosition;
        }
        CHECK(std::abs(dStart - 4.9) < 0.05); // a tenth of a second before the first note
        CHECK(dStop > 15.0);
        CHECK(dStop < 18.0);
    }
}
