/*
 * Finds the mastering settings for a whole stereo song and changes the song in memory on the way.
 * Run fades the ends, then finds width, tone, channel gains and limiter gain in this order, and
 * finally measures the softest and the loudest setting. Width and tone are written back into the
 * song, so later steps measure the corrected sound, while dynamics work on copies of its blocks.
 * The passes go through ForBlocks, which reports progress and throws TStopped on a stop request;
 * Run turns that into false.
 */
#include "effects/mastering/SongAnalysis.h"
#include "effects/metering/CorrelationMeter.h"
#include "effects/metering/LoudnessMeter.h"
#include "platform/Denormals.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using F = TMasteringFindings;

static constexpr double kRuns = 16.0; // runs over the whole song, about: for the progress

namespace {
struct TStopped
{};
} // namespace

// m_ap is filled with the addresses of the two buffers in m_aBlock, so m_aBlock has to be declared
// before it.
CSongAnalysis::CSongAnalysis(float fFs, TSong song, std::stop_token stop, std::function<void(float)> progress)
    : m_fFs(fFs), m_Song(song), m_Stop(std::move(stop)), m_Progress(std::move(progress)), m_Stages(fFs, kMaxFrames),
      m_ProcData(kMaxFrames, fFs, 16L),
      m_aBlock{ CAlignedBuffer<float>(kMaxFrames), CAlignedBuffer<float>(kMaxFrames) }, m_ap{ m_aBlock[0].data(),
                                                                                              m_aBlock[1].data() }
{}

template <class F> void CSongAnalysis::ForBlocks(long lFrames, F&& f)
{
    for (long i = 0; i < lFrames; i += kMaxFrames) {
        if (m_Stop.stop_requested())
            throw TStopped();
        const long n = std::min(kMaxFrames, lFrames - i);
        m_ProcData.BeginBlock(n, i);
        m_Stages.BeginBlock(n, i);
        f(i, n);
        m_dDone += double(n) / double(m_Song.m_lFrames);
        // The real number of runs depends on how soon the searches end and can reach 21. Eight
        // runs report 0.5, and the limit keeps a longer analysis at 0.99.
        m_Progress(float(std::min(m_dDone / kRuns, 0.99)));
    }
}

static void Take(const CSongAnalysis::TSong& song, long lFirst, long lFrames, float** pp)
{
    for (int c = 0; c < 2; ++c) {
        // Frames past the end of the song become silence: with 100 frames left and 512 wanted, 100
        // are copied and 412 filled with zeros.
        const long n = std::clamp(song.m_lFrames - lFirst, 0L, lFrames);
        std::copy_n(song.m_ap[c] + lFirst, n, pp[c]);
        std::fill(pp[c] + n, pp[c] + lFrames, 0.0f);
    }
}

// The loudness of the song after treat has worked on each block in m_ap
template <class F> float CSongAnalysis::Loudness(const TSong& song, F&& treat)
{
    // A new meter for every call, so that no earlier run counts in the result.
    CLoudnessMeter meter(m_ProcData, 2);
    ForBlocks(song.m_lFrames, [&](long i, long n) {
        Take(song, i, n, m_ap);
        treat(i, n);
        for (long c = 0; c < 2; ++c)
            meter.SetInput(c, m_ap[c]);
        meter.Process();
    });
    return meter.GetIntegrated();
}

void CSongAnalysis::FadeEnds()
{
    const long n = CGlide::Frames(100.0f, m_fFs);
    // The two fades would overlap in a shorter song, so it stays as it is.
    if (m_Song.m_lFrames < 2 * n)
        return;
    for (float* p : m_Song.m_ap)
        for (long i = 0; i < n; ++i) {
            const float f = float(i) / float(n);
            p[i] *= f;
            p[m_Song.m_lFrames - 1 - i] *= f;
        }
}

// The correlation that the song reaches for four fifths of the time
float CSongAnalysis::Correlation(float fWidth)
{
    const TWidthGains width(fWidth);
    CCorrelationMeter meter(m_ProcData);
    std::vector<float> v;
    ForBlocks(m_Song.m_lFrames, [&](long i, long n) {
        for (long k = 0; k < n; ++k) {
            const float a = m_Song.m_ap[0][i + k], b = m_Song.m_ap[1][i + k];
            const float fMid = width.m_fMid * (a + b), fSide = width.m_fSide * (a - b);
            // The width is only tried on a copy in m_ap; the song itself stays unchanged until Run
            // widens it.
            m_ap[0][k] = 0.5f * (fMid + fSide);
            m_ap[1][k] = 0.5f * (fMid - fSide);
        }
        for (long c = 0; c < 2; ++c)
            meter.SetInput(c, m_ap[c]);
        meter.Process();
        v.push_back(meter.GetCorrelation());
    });
    // With 100 values this is the one at index 20 in sorted order, so 80 values are at least as
    // high. There is at least one value, because FindWidth returns early for an empty song.
    const auto it = v.begin() + long(v.size() / 5);
    std::nth_element(v.begin(), it, v.end());
    return *it;
}

float CSongAnalysis::FindWidth()
{
    constexpr float kWanted = 0.75f, kNarrowEnough = 0.4f, kNarrowest = -1.0f / 3.0f, kWidest = 0.25f;
    float fDifference = 0.0f;
    for (long i = 0; i < m_Song.m_lFrames; ++i)
        fDifference = std::max(fDifference, std::abs(m_Song.m_ap[0][i] - m_Song.m_ap[1][i]));
    // Both sides are the same, so there are no side signals that a width could change.
    if (fDifference < 1e-10f)
        return 0.0f;
    const float fFound = Correlation(0.0f);
    if (fFound >= kNarrowEnough && fFound <= kWanted)
        return 0.0f;
    float fOff = kWanted - fFound, fWidth = 0.0f;
    for (int i = 0; i < 7 && std::abs(fOff) > 0.01f; ++i) {
        // A wider sound correlates less, hence the minus. A correlation of 0.95 is 0.2 above the
        // wanted one, so the first try is a width of 0.2, and each later try adds what is still
        // off.
        const float fNext = fWidth - fOff;
        fWidth = std::clamp(fNext, kNarrowest, kWidest);
        if (fWidth != fNext) // as far as it goes
            break;
        fOff = kWanted - Correlation(fWidth);
    }
    // Narrowing is applied only by half: a width of -1/3 becomes about -0.17. Widening stays as
    // found.
    return fWidth < 0.0f ? std::max(0.5f * fWidth, -0.2f) : fWidth;
}

// Learns how the song is balanced, and then corrects it
void CSongAnalysis::Match()
{
    using M = CMatchEQFX;
    M& eq = m_Stages.MatchEQ();
    // The first run only learns, with the correction turned down to 0, and the second one applies
    // what was learned.
    eq.Coefficients(M::kMatch, 0.0f);
    eq.Coefficients(M::kLearn, M::kLearnCurrent);
    ForBlocks(m_Song.m_lFrames, [&](long i, long n) {
        Take(m_Song, i, n, m_ap);
        m_Stages.Match(m_ap);
    });
    eq.Coefficients(M::kLearn, M::kLearnNothing);
    eq.Coefficients(M::kMatch, 1.0f);
    // Keeps the sound of the learning run from running into the second one.
    eq.Reset();
    const long lDelay = eq.GetDelay();
    ForBlocks(m_Song.m_lFrames + lDelay, [&](long i, long n) {
        Take(m_Song, std::min(i, m_Song.m_lFrames), n, m_ap);
        m_Stages.Match(m_ap);
        // The output comes lDelay frames late, so that many are dropped at the start and the run
        // goes on as long past the end. With a delay of 700 and blocks of 512, the first block is
        // dropped, and the second skips 188 and writes to the start of the song. Writing stays
        // behind reading, so it can work in place.
        const long lSkip = std::clamp(lDelay - i, 0L, n);
        for (int c = 0; c < 2; ++c)
            std::copy(m_ap[c] + lSkip, m_ap[c] + n, m_Song.m_ap[c] + i + lSkip - lDelay);
    });
}

// Finds a gain for each side that brings it to the level at which the compressors work
void CSongAnalysis::FindGains(TMasteringFindings& findings)
{
    constexpr float kWorkingLevel = -28.0f; // LUFS
    CLoudnessMeter aMeters[2] = { { m_ProcData, 1 }, { m_ProcData, 1 } };
    ForBlocks(m_Song.m_lFrames, [&](long i, long) {
        for (int c = 0; c < 2; ++c) {
            aMeters[c].SetInput(0, m_Song.m_ap[c] + i);
            aMeters[c].Process();
        }
    });
    const float afLoudness[2] = { aMeters[0].GetIntegrated(), aMeters[1].GetIntegrated() };
    for (int c = 0; c < 2; ++c) { // a side that is silent now may not be so later
        // If the left side has -20 LUFS and the right one is silent, both get -8 dB, within
        // kMaxGain. If both are silent, the gain is 0.
        const float f = afLoudness[c] > kNoLoudness ? afLoudness[c] : afLoudness[1 - c];
        findings.m_afGains[F::kLeftGain + c] =
            f > kNoLoudness ? std::clamp(kWorkingLevel - f, -kMaxGain, kMaxGain) : 0.0f;
    }
}

// Turns the limiters up until the song has the target loudness
void CSongAnalysis::FindLimiterGain(TMasteringFindings& findings)
{
    constexpr float kCloseEnough = 0.2f; // LU
    const size_t uFrames = size_t(m_Song.m_lFrames);
    CAlignedBuffer<float> left(uFrames), right(uFrames);
    // Keeps the song as it is in front of the limiters, so that each try below only has to repeat
    // the limiters.
    const TSong compressed = { { left.data(), right.data() }, m_Song.m_lFrames };
    m_Stages.Reset();
    float fOff = CMasteringStages::kTarget - Loudness(m_Song, [&](long i, long n) {
                     m_Stages.Balance(m_ap);
                     m_Stages.Compress(m_ap);
                     m_Stages.Clip(m_ap);
                     for (int c = 0; c < 2; ++c)
                         std::copy_n(m_ap[c], n, compressed.m_ap[c] + i);
                 });
    float fGain = 0.0f;
    // The first try also runs when the song is already close, since the limiters themselves may
    // change the loudness. A song at -17 LUFS starts with 3 dB; if that gives -14.5, the next try
    // has 3.5 dB. It ends within 0.2 LU or after five tries.
    for (int i = 0; i < 5 && std::abs(fOff) > (i == 0 ? 0.0f : kCloseEnough); ++i) {
        fGain = std::clamp(fGain + fOff, -kMaxGain, kMaxGain);
        m_Stages.SetLimiterGain(fGain);
        // Lets the new gain apply from the first frame and gives every try the same start.
        m_Stages.Reset();
        fOff = CMasteringStages::kTarget - Loudness(compressed, [&](long, long) { m_Stages.Limit(m_ap); });
    }
    findings.m_afGains[F::kLimiterGain] = fGain;
}

float CSongAnalysis::LoudnessAt(float fMacro)
{
    // Needs the gains and the limiter gain that the earlier steps left in the stages, as it runs
    // everything from Balance to Limit.
    m_Stages.SetLoudness(fMacro);
    m_Stages.Reset();
    return Loudness(m_Song, [&](long, long) {
        m_Stages.Balance(m_ap);
        m_Stages.Compress(m_ap);
        m_Stages.Clip(m_ap);
        m_Stages.Limit(m_ap);
    });
}

// When stopped, the result may be partly filled and the song already changed, so neither should be
// used after false.
bool CSongAnalysis::Run(TResult& result)
{
    const CFlushDenormals flush;
    F& findings = result.m_Findings;
    try {
        FadeEnds();
        findings.m_fOriginal = Loudness(m_Song, [](long, long) {});
        findings.m_fWidth = FindWidth();
        m_Stages.SetWidth(findings.m_fWidth);
        // Makes the width jump, or the start of the song would be written back with a width that
        // is still gliding.
        m_Stages.Reset();
        ForBlocks(m_Song.m_lFrames, [&](long i, long) {
            float* ap[2] = { m_Song.m_ap[0] + i, m_Song.m_ap[1] + i };
            m_Stages.Widen(ap);
        });
        Match();
        result.m_pSpectrum = m_Stages.MatchEQ().GetSpecData(CMatchEQFX::kCurrent, true);
        FindGains(findings);
        // Balance takes its gains from the stages, so they must be set before the limiter gain is
        // searched.
        m_Stages.SetGains(findings);
        FindLimiterGain(findings);
        findings.m_fSoftest = LoudnessAt(-1.0f);
        findings.m_fLoudest = LoudnessAt(1.0f);
    } catch (const TStopped&) {
        return false;
    }
    return true;
}
}
