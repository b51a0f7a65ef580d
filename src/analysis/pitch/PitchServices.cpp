/*
 * Turns mono sound from a buffer or a file into a pitch track, then into events and the chunks
 * that a file keeps. Both entries share one path: Analyse resamples the sound piece by piece and
 * runs the model on it, FramesOf gives the frames positions and periods in samples of the source,
 * and PeriodsOf puts the periods on the chunk's own grid. An empty track means that there is no
 * result, and the callers test for it before they use the frames.
 */
#include "analysis/pitch/PitchServices.h"
#include "analysis/pitch/MonoSound.h"
#include "analysis/pitch/PitchInference.h"
#include "dsp/spectral/WavekitSRC.h"
#include "platform/AudioConverter.h"
#include "platform/AudioFileIO.h"
#include "platform/Denormals.h"
#include "platform/FileRef.h"
#include "platform/Preferences.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <chrono>
#include <cmath>

inline namespace vxdsp {

static constexpr long kFramesPerSecond = kInferenceRate / kInferenceHop;

// ---- Sound at the model's rate

namespace {
// Reads the sound for a rate converter, with silence before and behind it
class CSoundFeed final : public CWavekitSRC_DataSource
{
public:
    CSoundFeed(TMonoSound const& sound, long lFrom) : m_Sound(sound), m_lFrom(lFrom) {}
    unsigned int ChannelCount() override { return 1; }
    // What lies inside the sound is read, the rest stays 0. Asked for 256 frames from -100, it
    // reads frames 0 to 155 into the buffer from index 100 on. Wholly outside, both ends clamp to
    // one value and nothing is read.
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        const long lStart = std::clamp(m_lFrom, 0L, m_Sound.m_lFrames);
        const long lEnd = std::clamp(m_lFrom + long(uFrames), lStart, m_Sound.m_lFrames);
        std::fill_n(vBuffers[0].begin(), uFrames, 0.0f);
        if (lEnd > lStart)
            m_Sound.m_fnRead(vBuffers[0].data() + (lStart - m_lFrom), lStart, lEnd - lStart);
        m_lFrom += long(uFrames);
        return uFrames;
    }

private:
    TMonoSound const& m_Sound;
    long m_lFrom;
};
} // namespace

static std::vector<float> Resample(TMonoSound const& sound, long lFrom, long lFrames)
{
    const double dFrom = double(lFrom) * double(sound.m_fFs) / double(kInferenceRate);
    // The start is split into a whole sample and a phase from 0 up to 1. It can be negative, so
    // floor is needed: -2.75 becomes sample -3 and phase 0.25, where a plain cast would give -2.
    CSoundFeed feed(sound, long(std::floor(dFrom)));
    CWavekitSRC converter(double(sound.m_fFs), double(kInferenceRate), &feed, kConverterComplexityNormal, 64);
    converter.SetInitialPhase(dFrom - std::floor(dFrom));
    std::vector<float> v(size_t(std::max(lFrames, 0L)));
    converter.RenderOutput(v.data(), v.size());
    return v;
}

// ---- Analysis

// Long recordings go in pieces that overlap, so that memory is bounded and every frame is decoded with those before it
static TPitchTrack Analyse(TMonoSound const& sound, std::function<bool(float)> const& fnProgress)
{
    static constexpr long kPiece = 600 * kFramesPerSecond, kOverlap = 2 * kFramesPerSecond;
    const CFlushDenormals flush;
    // Frame 0 sits at position 0, hence the one more: a second of sound has frames 0 to 100.
    const long lFrames = long(double(sound.m_lFrames) / double(sound.m_fFs) * double(kFramesPerSecond)) + 1;
    TPitchTrack track;
    for (long lDone = 0; lDone < lFrames;) {
        // From the second piece on, 200 frames are analysed again as a lead-in: at lDone 60000 the
        // sound starts with frame 59800. FramesOf takes the time from the index alone, so the
        // lead-in must not enter the track twice.
        const long lBefore = std::min(lDone, kOverlap), lCount = std::min(lFrames - lDone, kPiece);
        // A frame's position is the middle of the sound that it covers
        const std::vector<float> vSound = Resample(sound, (lDone - lBefore) * kInferenceHop - kInferenceFrame / 2,
                                                   (lBefore + lCount - 1) * kInferenceHop + kInferenceFrame);
        const TPitchTrack piece = pitchInferenceFixedSequenceLength(vSound, [&](float fShare) {
            return fnProgress && fnProgress((float(lDone) + fShare * float(lCount)) / float(lFrames));
        });
        if (piece.Frames() == 0)
            return {};
        track.Append(piece, size_t(lBefore));
        lDone += lCount;
    }
    return track;
}

// Each position comes from the index, so rounding errors don't add up: frame 3 at 22050 Hz is
// 661.5 and becomes 662. A negative frequency gives a negative period.
static std::vector<TAnalysedFrame> FramesOf(TPitchTrack const& track, float fFs)
{
    std::vector<TAnalysedFrame> vFrames;
    for (size_t u = 0; u < track.Frames(); ++u)
        vFrames.push_back({ std::llround(double(u) * double(fFs) / double(kFramesPerSecond)),
                            track.m_vHz[u] != 0.0f ? fFs / track.m_vHz[u] : 0.0f, track.m_vVoicing[u],
                            track.m_vLevels[u] });
    return vFrames;
}

// Frames in the chunk are a whole number of samples apart: each takes the period of the nearest analysed frame
static std::unique_ptr<CEAPitchChunk> PeriodsOf(std::vector<TAnalysedFrame> const& vFrames, float fFs)
{
    static constexpr float kNoPeriod = 100.0f;
    // At 22050 Hz the hop is 220 samples instead of 220.5, so dStep is about 0.9977 and the chunk
    // gets slightly more entries than there are frames: entries 220 and 221 both take frame 220.
    const long lHop = std::max(long(fFs) / kFramesPerSecond, 1L);
    const double dStep = double(lHop) * double(kFramesPerSecond) / double(fFs);
    const auto uDates = unsigned(std::ceil(double(vFrames.size()) / dStep));
    auto pChunk = CEAPitchChunk::Create(true, uDates, unsigned(lHop));
    for (unsigned u = 0; u < uDates; ++u) {
        const auto uFrame = std::min(size_t(std::lround(double(u) * dStep)), vFrames.size() - 1);
        const float fPeriod = vFrames[uFrame].m_fPeriod;
        pChunk->SetPeriodForIdx(fPeriod != 0.0f ? fPeriod : kNoPeriod, u);
    }
    return pChunk;
}

// ---- A buffer

bool VXDSPServiceAnalyzePitchForAudioBuffer(bool& bCancelled, float const* pSound, long long llFrames,
                                            CPliantPitchEvents* pEvents, bool bDeleteFrameEvents, CTransients* pOnsets,
                                            CAKFAnalysisResults* pResults, float fFs, float fReference)
{
    bCancelled = false;
    return AnalyzePitchOfBuffer(bCancelled, pSound, llFrames, pEvents, bDeleteFrameEvents, pOnsets, pResults, fFs,
                                fReference);
}

bool AnalyzePitchOfBuffer(bool const& bCancelled, float const* pSound, long long llFrames, CPliantPitchEvents* pEvents,
                          bool bDeleteFrameEvents, CTransients* pOnsets, CAKFAnalysisResults* pResults, float fFs,
                          float fReference)
{
    // Silence leaves the caller's list untouched. A successful analysis replaces it without
    // freeing the events that it held.
    if (!pEvents || !pSound || llFrames < 1 || Vec::MaxMagnitude(pSound, Vec::TLen(llFrames)) == 0.0f)
        return false;
    const TMonoSound sound = SoundOfBuffer(pSound, long(llFrames), fFs);
    // The flag is a plain bool that another thread may write, so it is read atomically; no other
    // data depend on it, so relaxed order will do.
    const TPitchTrack track = Analyse(sound, [&](float) { return __atomic_load_n(&bCancelled, __ATOMIC_RELAXED); });
    if (track.Frames() == 0)
        return false;
    const std::vector<TAnalysedFrame> vFrames = FramesOf(track, fFs);
    *pEvents = MakeFrameEvents(vFrames, fFs, fReference);
    // Notes are found first because they are made from the frame events, which may be freed next.
    const CPliantPitchEvents notes = pOnsets ? FindNotes(*pEvents, fFs, pOnsets) : CPliantPitchEvents();
    if (bDeleteFrameEvents)
        DeleteEvents(*pEvents);
    pEvents->insert(pEvents->end(), notes.begin(), notes.end());
    if (pResults)
        pResults->Fill(*PeriodsOf(vFrames, fFs), *pEvents, fReference);
    return true;
}

// ---- A file

namespace {
// Writes how long an analysis took to the console, where the user's preferences ask for it
class CAnalysisLog
{
public:
    CAnalysisLog()
    {
        if (m_bOn)
            ConsoleLog("Start Pliant Analyzing");
    }
    ~CAnalysisLog()
    {
        if (!m_bOn)
            return;
        const auto tTook = std::chrono::steady_clock::now() - m_tStart;
        ConsoleLog("Analysis Duration: %lld [ms]",
                   (long long)(std::chrono::duration_cast<std::chrono::milliseconds>(tTook).count()));
        ConsoleLog("End Pliant Analyzing");
    }

private:
    static bool IsWanted()
    {
        bool bExists = false;
        // The call comes first, since it sets bExists; a setting that isn't there counts as off.
        return PrefsGetBool("UsePliantPitchAutomationLogs", bExists) && bExists;
    }
    const bool m_bOn = IsWanted();
    const std::chrono::steady_clock::time_point m_tStart = std::chrono::steady_clock::now();
};
} // namespace

bool VXDSPServiceAnalyzePitchForFile(bool& bCancelled, CFileRef const& file, bool bForce, CAKFAnalysisResults* pResults,
                                     CTransients* pOnsets, bool bWriteChunks, bool bShowProgress,
                                     CPitchFile::TProgress const& fnProgress, float, float fReference)
{
    const CAnalysisLog log;
    bCancelled = fnProgress && fnProgress(file, 0.0f);
    CAudioFileIO io;
    if (bCancelled || io.Open(file, 0) != 0 || io.GetNumFrames() < 1)
        return false;
    const CPitchFile stored(file, fReference, { CEAPitchChunk::kAutocorrelation, CEAPitchChunk::kModel });
    if (!bForce && stored.Reuse(pResults))
        return true;

    // Made only now, so that reused chunks don't bring up an indicator.
    const CAnalysisIndicator indicator(file, bShowProgress);
    bool bFailed = false;
    const TPitchTrack track = Analyse(SoundOfFile(io, &bFailed), [&](float fShare) {
        // The answer is stored and returned in one step, so bCancelled tells the caller why there
        // is no track. Once the indicator says stop, fnProgress isn't asked.
        return bCancelled = indicator.Show(fShare) || (fnProgress && fnProgress(file, fShare));
    });
    if (track.Frames() == 0 || bFailed) // else the file would keep a wrong pitch
        return false;
    const float fFs = float(io.GetSampleRate());
    const std::vector<TAnalysedFrame> vFrames = FramesOf(track, fFs);
    indicator.Say("Identification of Notes");
    return stored.Complete(*PeriodsOf(vFrames, fFs), vFrames, fFs, pOnsets, bWriteChunks, pResults);
}
}
