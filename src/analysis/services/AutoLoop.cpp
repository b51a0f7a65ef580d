/*
 * Finds loop points in two stages. Spectra of the search range are compared to find a rough pair
 * of positions, then Refine shifts both points, first coarsely and then frame by frame, to where
 * the waveforms behind them agree. Ranges too short for spectra go straight to Refine and get no
 * score. The two other entry points run only Refine, around a loop that the caller supplies. All
 * of them work on the first channel.
 */
#include "analysis/services/AutoLoop.h"
#include "analysis/services/LoopSpectra.h"
#include "platform/TaskQueue.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <mutex>
#include <tuple>

inline namespace vxdsp {

static constexpr long kWindow = 2048, kHop = 1024;
static constexpr long kWave = 1000;        // frames that are compared behind both points
static constexpr float kScoreScale = 2.8f; // scales scores so that below 0.07 a sound loops well: callers rely on it
static constexpr float kLongest = 300.0f;  // seconds
static constexpr float kLongestMatch = 240.0f; // seconds compared at most with all bins; less with fewer bins

namespace {
struct TMatch
{
    float m_fLikeness = -1e37f;
    long m_lStart = 0, m_lEnd = 0;
    bool IsBetterThan(TMatch const& other) const // the earlier one of equals, whichever thread found it first
    {
        return std::tuple(-m_fLikeness, m_lStart, m_lEnd) <
               std::tuple(-other.m_fLikeness, other.m_lStart, other.m_lEnd);
    }
};
} // namespace

// Finds the two points behind which the waveforms are most alike, and loud. Both move by at most lRange, the start in
// steps of lStep, and stay from lLow to lHigh.
static TMatch Refine(const float* pSound, TMatch from, long lRange, long lStep, long lLow, long lHigh,
                     long lLeastLength)
{
    // No room for a start or an end, for example in a sound shorter than the compared wave: the
    // points stay as they were.
    if (lHigh < lLow)
        return from;
    // Callers pass a likeness of -1e37, so the first real pair beats it.
    TMatch best = from;
    std::mutex mutex;
    TaskGroup group;
    long lLast = -1;
    for (long o = -lRange; o < lRange; o += lStep) {
        const long a = std::clamp(from.m_lStart + o, lLow, lHigh);
        // Near the limits several offsets are clamped to the same start, which needs only one
        // task. -1 matches no start, as lLow is never negative.
        if (a == lLast)
            continue;
        lLast = a;
        // The start is copied because the loop goes on while the task runs. The rest is taken by
        // reference, which holds because Wait comes before the return.
        group.Async(TaskQueue::Global(), [&, a] {
            TMatch mine = from; // stays if no pair is far enough apart
            const long lFirst = std::clamp(from.m_lEnd - lRange, lLow, lHigh),
                       lEnd = std::clamp(from.m_lEnd + lRange - 1, lLow, lHigh);
            for (long b = std::max(lFirst, a + lLeastLength); b <= lEnd; ++b) {
                // Reads kWave frames from each point, so lHigh must leave that many before the end
                // of the sound. The product isn't divided by the energies, which is why louder
                // places win among equally similar ones.
                const TMatch match{ Vec::Dot(pSound + a, pSound + b, kWave) / float(kWave), a, b };
                if (match.IsBetterThan(mine))
                    mine = match;
            }
            const std::lock_guard lock(mutex);
            // Tasks finish in any order, but IsBetterThan also ranks equal likenesses by position,
            // so the result is the same each time.
            if (mine.IsBetterThan(best))
                best = mine;
        });
    }
    group.Wait();
    return best;
}

// The first channel: pSound itself if there is only one, otherwise a copy in vMono
static float* FirstChannel(float* pSound, int iChannels, int iFrames, std::vector<float>& vMono)
{
    if (iChannels < 2)
        return pSound;
    vMono.resize(size_t(std::max(iFrames, 0)));
    Vec::Copy(pSound, iChannels, vMono.data(), 1, vMono.size());
    return vMono.data();
}

float ZAZA7AutoLoopLowRes(float* pSound, int iChannels, int iFrames, float fFs, float fLeastShare, int iSearchStart,
                          int iSearchEnd, int& iLoopStart, int& iLoopEnd, std::function<bool(float)> const& fnProgress)
{
    const long s = std::clamp(iSearchStart, 0, std::max(iFrames, 0)),
               e = std::clamp(iSearchEnd, 0, std::max(iFrames, 0));
    // Set before the first return, so that a caller gets the clamped search range if no loop is
    // sought.
    iLoopStart = int(s);
    iLoopEnd = int(e);
    const long lSpan = e - s, lLeast = long(float(lSpan) * fLeastShare);
    if (!pSound || iChannels < 1 || lSpan <= 0 || float(lSpan) > fFs * kLongest)
        return 0.0f;
    std::vector<float> vMono;
    pSound = FirstChannel(pSound, iChannels, iFrames, vMono);

    float fScore = 0.0f;
    TMatch match{ -1e37f, s, e };
    // Below 4096 frames, or with a least length of up to 512, hops of 1024 are too coarse.
    if (lLeast <= kHop / 2 || lSpan < kWindow + 2 * kHop) {
        const long lHigh = std::min<long>(e, iFrames - kWave - 1);
        // The first pass looks for a long loop, the second may shorten it: with a share of 0.25 of
        // 4000 frames the least lengths are 3000 and then 400.
        match = Refine(pSound, match, 1024, 4, s, lHigh, long((1.0 - double(fLeastShare)) * double(lSpan)));
        match.m_fLikeness = -1e37f;
        match = Refine(pSound, match, 1024, 1, s, lHigh, long(0.4 * double(fLeastShare) * double(lSpan)));
    } else {
        const auto isStopped = [&](float f) { return fnProgress && fnProgress(f); };
        // Until the search has an answer the pair is empty.
        match.m_lEnd = s;
        if (!isStopped(0.0f)) {
            CLoopSpectra spectra(pSound + s, 1, lSpan, kWindow, kHop, fnProgress);
            const long lFrames = spectra.NumFrames(), lLeastFrames = lLeast / kHop + 1;
            if (spectra.IsComplete()) {
                spectra.Select(0, lFrames, 0, kWindow / 2, CLoopSpectra::kFoursOrFewer);
                const float fBins = float(spectra.NumSelected()) / float(spectra.NumBins());
                // The limit shrinks with the share of bins: half of them at 44100 Hz give 5167
                // spectra, rounded down to 5152, a multiple of 16 like the lengths below.
                const long lLongestMatch = std::max(long(fBins * fFs * kLongestMatch / float(kHop)) / 16 * 16, 1L);
                const CLoopSpectra::TRange range{ 0, std::max(lFrames - lLeastFrames, 0L) };
                // Short comparisons score better. If the sound is long enough for pairs with kEnough frames behind
                // them, only these count.
                constexpr long kEnough = 64;
                // With a least length of 10 spectra this takes 64 <= lFrames - 66, so at least 130
                // spectra.
                const bool bEnough =
                    std::max(kEnough, lLeastFrames) <= lFrames - std::max(kEnough + 2, lLeastFrames + 1);
                const auto rows = [&](long a, long b) -> long {
                    // A comparison may reach neither past the loop's end nor past the last
                    // spectra.
                    const long lThere = std::min(b - a, lFrames - b - 2);
                    if (b < a || (bEnough && lThere < kEnough))
                        return 0;
                    // About a quarter of the frames there: 200 give 3 * 16 = 48 if there is
                    // enough, while in a short sound 30 give 7.
                    return std::min(bEnough ? lThere / kEnough * 16 : std::max(lThere / 4, 1L), lLongestMatch);
                };
                const CLoopSpectra::TPair best = spectra.Search(range, range, lLeastFrames, rows, fnProgress);
                fScore = float(best.m_dScore);
                if (best.m_lEnd > best.m_lStart) // relative to the average, so that the level doesn't matter
                    fScore = kScoreScale * float(best.m_dScore / spectra.Average());
                match.m_lStart = s + kHop * best.m_lStart;
                // At least one hop after the start, so that the refinement has a length to work
                // with.
                match.m_lEnd = s + kHop * std::max(best.m_lEnd, best.m_lStart + 1);
            }
        }
        const long lLength = match.m_lEnd - match.m_lStart;
        if (!isStopped(1.0f)) {
            const long lHigh = std::min<long>(e, iFrames - 2 * kWave);
            // Neither range reaches the other point's: a loop of 3072 frames lets each move by
            // 706, one of 4000 or more by 1000. The second pass then tries each start within 30
            // frames, which closes the gaps of 10.
            match = Refine(pSound, match, lLength >= 4000 ? 1000 : long(0.23 * double(lLength)), 10, s, lHigh, 0);
            match.m_fLikeness = -1e37f;
            match = Refine(pSound, match, 30, 1, s, lHigh, 0);
        }
    }
    iLoopStart = int(std::clamp(match.m_lStart, s, e));
    iLoopEnd = int(std::clamp(match.m_lEnd, s, e));
    return fScore;
}

void AutoLoopFineTune(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iRange, int iStep,
                      int* piStart, int* piEnd)
{
    std::vector<float> vMono;
    const TMatch match =
        Refine(FirstChannel(pSound, iChannels, iFrames, vMono), { -1e37f, iStart, std::min(iEnd, iFrames) },
               std::min(iRange, 2048), std::max(iStep, 1), 0, iFrames - 2 * kWave, 0);
    *piStart = int(match.m_lStart);
    *piEnd = int(match.m_lEnd);
}

void AutoLoopShortSearch(float* pSound, int iChannels, int iFrames, int iStart, int iEnd, int iLeastLength, int iStep,
                         int* piStart, int* piEnd, int iLow, int iHigh)
{
    std::vector<float> vMono;
    const long lStart = std::clamp(iStart, 0, std::max(iFrames, 0)),
               lEnd = std::clamp<long>(iEnd, lStart, std::max<long>(iFrames, lStart));
    const TMatch match =
        Refine(FirstChannel(pSound, iChannels, iFrames, vMono), { -1e37f, lStart, lEnd }, 1024, std::max(iStep, 1),
               std::max(iLow, 0), std::min<long>(iHigh, iFrames - kWave - 1), iLeastLength);
    *piStart = int(match.m_lStart);
    *piEnd = int(match.m_lEnd);
}
}
