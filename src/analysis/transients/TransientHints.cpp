/*
 * Turns times given by the caller into markers by looking for the attack in a window around each,
 * and searches samples for quiet places to cut. For each hint, ProcessWithTimeHints gets the
 * window from ProvideHintBorders, and TransientFromHint follows the envelope there to the onset
 * and lets FindSlicePosFromMax step back to a good cut. The sound may come in blocks, in order,
 * with bLast set for the final one. Between blocks m_uHint, m_llConsumed and m_vHintHistory carry
 * the state, so a new sound needs them reset.
 */
#include "analysis/transients/TransientService.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Transients where the caller knows that something happens, and places in the sound where a cut doesn't click

namespace {
// The quietest sample of an interval, and levels between its magnitude and a louder one
struct TQuietest
{
    // Of equally quiet samples the first wins. An empty interval still reads pIn[lFrom] and
    // answers lFrom.
    TQuietest(const float* pIn, long lFrom, long lTo, float fLoud) : m_lIndex(lFrom), m_fLoud(std::abs(fLoud))
    {
        for (long l = lFrom + 1; l < lTo; ++l)
            if (std::abs(pIn[l]) < std::abs(pIn[m_lIndex]))
                m_lIndex = l;
        m_fLeast = std::abs(pIn[m_lIndex]);
    }
    // With a least magnitude of 0.1 and a loud one of 0.6, a share of 0.2 gives 0.2.
    float Level(float fShare) const { return m_fLeast + fShare * (m_fLoud - m_fLeast); }

    long m_lIndex;
    float m_fLeast, m_fLoud;
};
} // namespace

static long FirstAtOrAbove(const float* pIn, long lFrom, long lTo, float fLevel)
{
    // Answers lTo if the level isn't reached.
    while (lFrom < lTo && std::abs(pIn[lFrom]) < fLevel)
        ++lFrom;
    return lFrom;
}

// Searches down from lEnd - 1, at most to the quietest sample
static long LastAtOrBelow(const float* pIn, long lEnd, const TQuietest& quietest, float fShare)
{
    long l = lEnd - 1;
    while (l > quietest.m_lIndex && std::abs(pIn[l]) > quietest.Level(fShare))
        --l;
    return l;
}

// ---- Hints

long long VXDSPTransientService::ProcessWithTimeHints(float* pIn, long long llFrames, std::vector<double>& vHints,
                                                      bool bLast)
{
    long long llFrom, llTo;
    // m_uHint is a member, so a hint whose window isn't complete yet is tried again with the next
    // block. It also holds up those behind it, so hints should be in rising order.
    for (; m_uHint < vHints.size(); ++m_uHint) {
        if (!ProvideHintBorders(pIn, llFrames, vHints, bLast, llFrom, llTo))
            break;
        if (llTo <= llFrom)
            continue; // behind the end of the sound
        CTransient found;
        // The block itself has enough sound before the window, or it is the first block and there
        // is nothing earlier to add.
        if (llFrom >= m_lHintPrefix || m_llConsumed == 0) {
            found = TransientFromHint(pIn, llFrom, llTo);
            found.m_llPosition += m_llConsumed;
        } else { // it also needs the end of the sound of the call before
            std::vector<float> vSound = m_vHintHistory;
            vSound.insert(vSound.end(), pIn, pIn + std::max(llTo, 0LL));
            const long long llKept = (long long)(m_vHintHistory.size());
            // Indices shift by the history's length: with 500 frames kept, a window from -100 to
            // 200 becomes 400 to 700. The lower limits keep the window inside the buffer and at
            // least one frame long.
            found = TransientFromHint(vSound.data(), std::max(llKept + llFrom, 0LL), std::max(llKept + llTo, 1LL));
            // The joined buffer starts llKept frames before the block: with 4096 consumed and 500
            // kept, index 450 is frame 4046.
            found.m_llPosition += m_llConsumed - llKept;
        }
        m_List.push_back(found);
    }
    KeepForHints(pIn, llFrames);
    // Moved on after the hints are done, as their positions are counted from the start of this
    // block.
    m_llConsumed += llFrames;
    if (bLast)
        NormalizeWeights(m_List, 1e-6f, 1.0f);
    return llFrames;
}

void VXDSPTransientService::KeepForHints(float const* pIn, long long llFrames)
{
    // A hint that has to wait ends its window behind the block, so the window starts less than two
    // half windows before the block's end. The envelope wants m_lHintPrefix more frames before
    // that.
    const size_t uKeep = size_t(m_lHintPrefix + 2 * m_lHintHalfWindow);
    // Adds no more than the last uKeep frames of a block. Blocks shorter than that pile up until
    // the history is full.
    m_vHintHistory.insert(m_vHintHistory.end(), pIn + std::max(0LL, llFrames - (long long)(uKeep)), pIn + llFrames);
    if (m_vHintHistory.size() > uKeep)
        m_vHintHistory.erase(m_vHintHistory.begin(), m_vHintHistory.end() - long(uKeep));
}

bool VXDSPTransientService::ProvideHintPosition(long long& llPosition, std::vector<double>& vHints)
{
    if (m_uHint >= vHints.size())
        return false;
    // Seconds become a frame within the block: 0.5 s at 44100 is 22050, and after 20480 consumed
    // frames that is 1570. It is negative for a hint that lies in an earlier block.
    llPosition = (long long)(vHints[m_uHint] * double(m_fFs) - double(m_llConsumed));
    return true;
}

bool VXDSPTransientService::ProvideHintBorders(float*, long long llFrames, std::vector<double>& vHints, bool bClip,
                                               long long& llFrom, long long& llTo)
{
    long long llPosition;
    if (!ProvideHintPosition(llPosition, vHints))
        return false;
    llTo = llPosition + m_lHintHalfWindow;
    // The window isn't complete, and more sound will come. With bClip it is cut at the end
    // instead, which can leave it empty.
    if (llTo > llFrames && !bClip)
        return false;
    llTo = std::min(llTo, llFrames);
    llFrom = llPosition - m_lHintHalfWindow;
    // In later blocks a negative start is wanted, as it reaches into the history.
    if (m_llConsumed == 0)
        llFrom = std::max(llFrom, 0LL);
    return true;
}

CTransient VXDSPTransientService::TransientFromHint(float* pIn, long long llFrom, long long llTo)
{
    CTransient found;
    // ProcessEnv starts from 0, so it runs through up to m_lHintPrefix earlier frames first. The
    // envelope at llFrom then includes the decay of what sounded before.
    const long long llBefore = std::min<long long>(m_lHintPrefix, llFrom);
    std::vector<float> vEnvelope(size_t(llTo - llFrom + llBefore));
    ProcessEnv(pIn + llFrom - llBefore, vEnvelope.data(), (long long)(vEnvelope.size()));
    const float* pEnv = vEnvelope.data() + llBefore;
    const long lTop = std::max_element(pEnv, pEnv + (llTo - llFrom)) - pEnv;
    if (lTop == 0) { // nothing rises here
        found.m_llPosition = llFrom;
        return found;
    }
    // The lowest point before the top, so the range measures the rise that leads to it.
    const long lFoot = std::min_element(pEnv, pEnv + lTop) - pEnv;
    const float fLow = pEnv[lFoot], fHigh = pEnv[lTop], fRange = fHigh - fLow;

    // Where the attack leaves its foot
    long lSteep = lTop;
    // Goes back from the top to the last point at or below 80 % of the rise. From 0.1 to 0.6 that
    // is a level of 0.5, and the onset is then the first frame from the foot that reaches 20 %, or
    // 0.2.
    while (lSteep > 0 && pEnv[lSteep] > fHigh - 0.2f * fRange)
        --lSteep;
    ++lSteep;
    const long lOnset = lSteep > lFoot ? FirstAtOrAbove(pEnv, lFoot, lSteep, fLow + 0.2f * fRange) : lFoot;
    const long long llOnset = std::max(llFrom + lOnset - 1, 0LL);
    const long long llSearch = std::min<long long>(llOnset, m_lHintPrefix);
    // The search sees the onset at index llSearch, and its answer counts from llOnset - llSearch:
    // onset 5000, 300 frames of search and an answer of 280 give 4980.
    found.m_llPosition = llOnset - llSearch + FindSlicePosFromMax(pIn + llOnset - llSearch, llSearch);
    found.m_fPeak = std::min(fHigh, 1.0f);
    // Compares top and foot, scaled so that a rise from 0 to 1 gives exactly 1; from 0.1 to 0.4 it
    // gives about 0.33. The added 0.2 avoids a division by 0 and keeps faint sounds from scoring
    // high.
    found.m_fStrength = std::min(0.2f * (fHigh + 0.2f) / (fLow + 0.2f) / 1.2f, 1.0f);
    found.m_uLength = 1;
    return found;
}

// ---- Envelopes

void VXDSPTransientService::ProcessEnv(float* pIn, float* pOut, long long llFrames)
{
    float fEnvelope = 0.0f;
    for (long long ll = 0; ll < llFrames; ++ll) {
        // Jumps up to a louder sample at once and falls by a share of the distance: with a release
        // of 0.1, silence after 1.0 gives 0.9, then 0.81. The tiny addition keeps the decay out of
        // denormal numbers, which are slow.
        const float fStep = std::abs(pIn[ll]) - fEnvelope;
        pOut[ll] = fEnvelope += fStep < 0.0f ? m_fEnvelopeRelease * fStep + 1e-10f : fStep;
    }
}

void VXDSPTransientService::SquashEnvIndices(float* pEnv, unsigned& uStart, unsigned& uEnd, float fFraction)
{
    // Both levels are read before the indices move. With a fraction of 0.2 and an envelope from 0
    // to 1, the end moves back to where it passes 0.8 for the last time and the start to just
    // before it reaches 0.2.
    const float fLow = pEnv[uStart], fHigh = pEnv[uEnd], fMargin = fFraction * (fHigh - fLow);
    unsigned k = uEnd;
    while (k > 0 && pEnv[k] > fHigh - fMargin)
        --k;
    uEnd = k + 1;
    unsigned j = uStart;
    while (j < uEnd && pEnv[j] < fLow + fMargin)
        ++j;
    // The max keeps the unsigned index from wrapping below 0.
    uStart = std::max(j, 1u) - 1;
}

// The knee: where the envelope lies farthest below a straight rise from 0 to 1
unsigned VXDSPTransientService::AttackIndex(float* pEnv, unsigned uStart, unsigned uEnd)
{
    const unsigned uFrames = uEnd - uStart;
    unsigned uBest = 0;
    float fBest = -INFINITY;
    for (unsigned k = 0; k < uFrames; ++k) {
        // Expects an envelope scaled to 0 to 1. For 0, 0.1, 0.2, 1 the distances are 0, 0.23, 0.47
        // and 0, so the third frame is the knee. A single frame would divide by 0, hence the fixed
        // 1.
        const float fBelow = (uFrames > 1 ? float(k) / float(uFrames - 1) : 1.0f) - pEnv[uStart + k];
        if (fBelow > fBest) {
            fBest = fBelow;
            uBest = k;
        }
    }
    return uStart + uBest;
}

// ---- Where to cut

long long VXDSPTransientService::NextMinMagnitudeIndex(float* pIn, unsigned uFrames, float fFraction)
{
    if (uFrames == 0)
        return 0;
    // Reads pIn[uFrames] as the loud sample, so the buffer needs one more than uFrames. Magnitudes
    // 0.5, 0.1, 0.4, 0.15 before a 0.9, with a fraction of 0.25, give a level of 0.3: this method
    // answers 1, the frame before the first rise, and PrevMinMagnitudeIndex answers 3, the last
    // quiet frame.
    const TQuietest quietest(pIn, 0, uFrames, pIn[uFrames]);
    return std::max(FirstAtOrAbove(pIn, quietest.m_lIndex, uFrames, quietest.Level(fFraction)) - 1, 0L);
}

long long VXDSPTransientService::PrevMinMagnitudeIndex(float* pIn, unsigned uFrames, float fFraction)
{
    return uFrames == 0 ? 0 : LastAtOrBelow(pIn, uFrames, TQuietest(pIn, 0, uFrames, pIn[uFrames]), fFraction);
}

long long VXDSPTransientService::PrevZeroCrossing(float* pIn, long long llFrames)
{
    if (llFrames == 0)
        return 0;
    // Starts with the pair that includes pIn[llFrames], so that sample must exist. Of the two
    // beside the crossing the quieter one is the answer, and -1 means there is no crossing.
    for (long long k = llFrames; k > 0; --k)
        if ((pIn[k - 1] >= 0.0f && pIn[k] < 0.0f) || (pIn[k - 1] <= 0.0f && pIn[k] > 0.0f))
            return std::abs(pIn[k]) < std::abs(pIn[k - 1]) ? k : k - 1;
    return -1;
}

long long VXDSPTransientService::NextZeroCrossing(float* pIn, long long llFrames)
{
    // An upward crossing wins even if a downward one comes earlier. The answer is the frame before
    // the sign changes.
    for (const float fSign : { 1.0f, -1.0f }) // upwards, if there is one
        for (long long k = 0; k + 1 < llFrames; ++k)
            if (fSign * pIn[k] <= 0.0f && fSign * pIn[k + 1] > 0.0f)
                return k;
    return -1;
}

unsigned VXDSPTransientService::FindSlicePosFromMax(float* pIn, long long llMax)
{
    if (llMax <= 0)
        return 0;
    const auto Frames = [&](float fSeconds) { return long(fSeconds * m_fFs); };
    // The quietest sample in the lRise frames before lFrom
    const auto QuietBefore = [&](long lFrom, long lRise) {
        // With a rise of 0 frames the interval is empty and the answer is lFrom itself.
        return lFrom <= lRise ? 0 : TQuietest(pIn, lFrom - lRise, lFrom, 0.0f).m_lIndex;
    };
    const long lMax = long(llMax), lCrossing = long(PrevZeroCrossing(pIn, llMax));
    if (lCrossing >= 0) {
        // The crossing is at the loud sample itself, so there is no rise between them to measure.
        if (lCrossing == lMax)
            return unsigned(lCrossing);
        const TQuietest quietest(pIn, lCrossing, lMax, pIn[lMax]);
        const auto RiseTo = [&](float fShare) {
            return std::max(FirstAtOrAbove(pIn, quietest.m_lIndex, lMax, quietest.Level(fShare)) - 1, lCrossing);
        };
        const long lHigh = RiseTo(0.2f), lLow = RiseTo(0.1f);
        // Within 2 ms, or 88 frames at 44100, the crossing is close enough to the attack to cut
        // there.
        if (lHigh - lCrossing < Frames(0.002f))
            return unsigned(lCrossing);
        // If getting from 10 % to 20 % takes 1 ms or more, the attack is slow and the cut can sit
        // at the higher point. A faster one is cut at the quietest sample just before it.
        return unsigned(lHigh - lLow >= Frames(0.001f) ? lHigh : QuietBefore(lLow, lHigh - lLow));
    }
    // Without a crossing the sound stays on one side of 0, so the cut goes by level alone,
    // searched back from the loud sample.
    const long lHigh = LastAtOrBelow(pIn, lMax, TQuietest(pIn, 0, lMax, pIn[lMax]), 0.2f);
    if (lHigh == 0)
        return 0;
    const long lLow = LastAtOrBelow(pIn, lHigh, TQuietest(pIn, 0, lHigh, pIn[lHigh]), 0.5f);
    return unsigned(lHigh - lLow >= Frames(0.0005f) ? lHigh : QuietBefore(lLow, lHigh - lLow));
}
}
