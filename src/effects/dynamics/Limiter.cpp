/*
 * Keeps a set of channels below a ceiling with one gain for all of them. Process stores the input
 * after the input gain, merges the channels' peaks into one history and turns them into gains in
 * m_Gains, which are multiplied with the delayed signal before the clip and the ceiling. Mode 1
 * and above plans each fall to be complete when the peak plays; below that an envelope follower is
 * used, which may come late and relies on the clip. Histories, gain and envelope carry over from
 * block to block until Reset.
 */
#include "effects/dynamics/Limiter.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "dsp/blocks/dynamics/MaxWindow.h"
#include "platform/LaneLimits.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <limits>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kPeakMargin = 1.0050251f; // the gain aims this much lower, at 0.995 of the ceiling
static constexpr float kTruePeakMargin = 1.022f; // larger, because a moving gain can raise peaks between the samples

CLimiter::CLimiter(CProcData& procData, int iChannels, bool bAllowTruePeak)
    : CGen(procData), m_vChannels(size_t(iChannels)), m_lMaxDelay(long(0.01f * procData.m_fFs) + 1 + CTruePeak::kDelay),
      m_bTruePeakCapable(bAllowTruePeak && procData.m_fFs < 100000.0f), m_TruePeak(procData.m_fFs, CTruePeak::kToLimit),
      m_fGlide(SmoothingWeight(20.0f, procData.m_fFs)), m_fEnvelopeRelease(SmoothingWeight(160.0f, procData.m_fFs))
{
    const long lMaxFrames = long(procData.m_lMaxFrames);
    if (lMaxFrames <= 0)
        throw std::logic_error("CLimiter: buffer size issue");
    const long lHistory = m_lMaxDelay + CTruePeak::kTaps;
    for (TChannel& channel : m_vChannels) {
        channel.m_History = CHistoryBuffer(lHistory, lMaxFrames);
        channel.m_pOut = m_pDummyBuf;
    }
    m_Peaks = CHistoryBuffer(lHistory, lMaxFrames);
    m_Gains.Allocate(size_t(lMaxFrames + lHistory + CHistoryBuffer::kPadding));
    m_Ramp.Allocate(size_t(lMaxFrames));
    Coefficients(eCoeffRelease, 2.0f);
    Coefficients(eCoeffLookahead, 2.0f);
    // Comes last because it starts the delay with m_lDelay, which depends on the look-ahead set
    // above.
    Reset();
}

// Values outside the range are limited and still take effect; the result is then kOutOfRange
// instead of 0.
long CLimiter::Coefficients(eCoeffIndex eIndex, float fValue)
{
    const float fFs = m_pProcData.m_fFs;
    float fClamped = fValue;
    const auto clamp = [&](float fMin, float fMax) { return fClamped = std::clamp(fValue, fMin, fMax); };
    switch (eIndex) {
    case eCoeffInputGain: m_fInputGain = GainFromDb(clamp(-100.0f, 100.0f)); break;
    case eCoeffLookahead:
        clamp(0.0f, 10.0f);
        m_fAttack = SmoothingWeight(0.5f * fClamped, fFs);
        m_lLookAhead = LookAheadFrames(fClamped);
        UpdateDelay();
        break;
    case eCoeffSoftKnee: m_bSoftKnee = clamp(0.0f, 1.0f) == 1.0f; break;
    case eCoeffRelease: {
        const float fRelease = SmoothingWeight(clamp(0.0f, 2000.0f), fFs);
        m_fRelease = fRelease;
        // Ten times the release: 2 ms at 44.1 kHz give 882 frames, which is 20 ms.
        m_lRegionGate = long(fClamped * fFs / 100.0f);
        // Close to a gain of 1, a release step gets smaller than a float can resolve and the gain
        // stops rising. This is the reduction where that happens, about 0.1 dB for a weight of
        // 0.00001.
        m_fReductionFloor = -FastLinToDB(1.0f - std::numeric_limits<float>::epsilon() / fRelease);
        break;
    }
    case eCoeffReleaseAux: clamp(0.0f, 2000.0f); break;
    case eCoeffOutputCeiling: m_fCeiling = GainFromDb(clamp(-100.0f, 100.0f)); break;
    case eCoeffTruePeak:
        m_bTruePeak = fValue > 0.0f;
        UpdateDelay();
        break;
    case eCoeffMode:
        m_lMode = long(fValue);
        UpdateDelay();
        break;
    }
    return fClamped == fValue ? 0 : kOutOfRange;
}

// Always the whole look-ahead, so that the latency stays the same. At least one sample, which the gain needs to come
// down; with true peaks more, because a fast gain would raise the signal between the samples.
long CLimiter::DelayFor(long lLookAhead, bool bTruePeak) const
{
    constexpr long kGentle = 24;
    return std::clamp(lLookAhead, bTruePeak ? CTruePeak::kDelay + kGentle : 1, m_lMaxDelay);
}

long CLimiter::DelayWith(float fLookaheadMs, bool bTruePeak, long lMode) const
{
    return DelayFor(LookAheadFrames(fLookaheadMs), m_bTruePeakCapable && bTruePeak && lMode >= 1);
}

void CLimiter::Reset()
{
    for (TChannel& channel : m_vChannels) {
        channel.m_History.Reset();
        channel.m_fPeak = 0.0f;
    }
    m_Peaks.Reset();
    m_InputGlide.Reset();
    m_CeilingGlide.Reset();
    m_fGain = m_fRatio = m_fStep = 1.0f;
    m_fEnvelope = 0.0f;
    m_Delay.Reset(m_lDelay);
    m_fBlockMinGain = m_fHeldMinGain = 1.0f;
    m_Stereo.Reset();
}

void CLimiter::TakeInputs(long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    const bool bMoves = m_InputGlide.Run(m_fInputGain, m_fGlide, m_Ramp.data(), lFrames);
    // Peaks and channels are appended in equal steps, so the same distance from the newest block
    // means the same frame in all of them. The new peaks must start at 0, as RaisePeaks can't
    // lower them.
    m_pNewPeaks = m_Peaks.Append(lFrames);
    Vec::Clear(m_pNewPeaks, uFrames);
    for (TChannel& channel : m_vChannels) {
        float* pNew = channel.m_pNew = channel.m_History.Append(lFrames);
        if (bMoves)
            Vec::Mul(channel.m_pIn, m_Ramp.data(), pNew, uFrames);
        else
            Vec::Scale(channel.m_pIn, m_InputGlide.Value(), pNew, uFrames);
    }
}

// Raises pPeaks to the magnitudes of pIn where these are larger, and returns the highest magnitude
// of pIn alone: -0.9 over a peak of 0.5 leaves 0.9. It takes eight samples at a time, then the
// rest singly.
static float RaisePeaks(const float* pIn, float* pPeaks, long lFrames)
{
    TFloat8 vHighest = {};
    long i = 0;
    for (; i + 8 <= lFrames; i += 8) {
        TFloat8 v = Load8(pIn + i);
        v = Max8(v, -v);
        vHighest = Max8(v, vHighest);
        Store8(pPeaks + i, Max8(v, Load8(pPeaks + i)));
    }
    float fHighest = 0.0f;
    for (int k = 0; k < 8; ++k)
        fHighest = std::max(fHighest, vHighest[k]);
    for (; i < lFrames; ++i) {
        const float f = std::abs(pIn[i]);
        fHighest = std::max(fHighest, f);
        pPeaks[i] = std::max(pPeaks[i], f);
    }
    return fHighest;
}

// After a switch between true and sample peaks: moves the peaks that haven't played yet to where the new detection puts
// them
void CLimiter::AlignPeaks(bool bTruePeak)
{
    constexpr long kLater = CTruePeak::kDelay;
    float *const pEnd = m_pNewPeaks, *const pFirst = pEnd - m_lMaxDelay;
    if (bTruePeak) {
        // True peaks are found kDelay samples later, so the old ones move to later places. The
        // ranges overlap, and copying from the end keeps values from being overwritten before they
        // are read.
        std::copy_backward(pFirst - kLater, pEnd - kLater, pEnd);
    } else {
        std::copy(pFirst + kLater, pEnd, pFirst);
        // The newest kDelay places have no old peaks to take over, so they are measured again from
        // the stored samples.
        std::fill(pEnd - kLater, pEnd, 0.0f);
        for (TChannel& channel : m_vChannels)
            RaisePeaks(channel.m_pNew - kLater, pEnd - kLater, kLater);
    }
    m_bPeaksAreTrue = bTruePeak;
}

// Finds the gain that every sample of the block needs for the peaks within the look-ahead. False: all are 1.
bool CLimiter::FindTargets(long lFrames, bool bTruePeak, long lAttack)
{
    // A peak counts up to the sample that plays it; one between two samples counts for both
    const long lWindow = lAttack + 1 + bTruePeak, lPast = lWindow - 1;
    // Starts before the block, because peaks from there are still waiting to play. With lAttack 88
    // and sample peaks, the window is 89: the gain for a sample looks at its own peak and the 88
    // before it.
    const float *pFirst = m_pNewPeaks - lPast, fMargin = bTruePeak ? kTruePeakMargin : kPeakMargin;
    if (Vec::MaxValue(pFirst, Vec::TLen(lFrames + lPast)) * fMargin <= 1.0f)
        return false;
    float* pTargets = m_Gains.data();
    std::copy_n(pFirst, lFrames + lPast, pTargets);
    // Replaces each value by the highest of the lWindow values from it on; as pTargets starts
    // lPast early, these end at the sample itself.
    MaxWindow(pTargets, lFrames, lWindow);
    for (long i = 0; i < lFrames; ++i) {
        const float x = fMargin * pTargets[i];
        pTargets[i] = 1.0f / (x > 1.0f ? x : 1.0f);
    }
    return true;
}

// Turns the targets in m_Gains into gains: down on a straight line in dB that ends after lAttack samples, up
// exponentially
void CLimiter::FollowTargets(long lFrames, long lAttack)
{
    float* pGains = m_Gains.data();
    const float fRelease = m_fRelease, fKeep = 1.0f - fRelease, fSlope = 1.0f / float(lAttack);
    float g = m_fGain, fRatio = m_fRatio, fStep = m_fStep, fMin = 1.0f;
    for (long i = 0; i < lFrames; ++i) {
        const float t = pGains[i];
        if (t < g) {
            if (t < g * fRatio) { // the present line wouldn't get there in time
                // A fall from 1 to 0.5 with lAttack 4 gives a step of about 0.841 for each sample.
                // fRatio keeps what a whole line covers, so a later target needs a new line only
                // if it lies deeper than that below the present gain.
                fRatio = t / g;
                fStep = std::exp(std::log(fRatio) * fSlope);
            }
            g *= fStep;
            g = g > t ? g : t;
        } else {
            g = fKeep * g + fRelease * t;
            // With a ratio of 1, the next lower target starts a new line.
            fRatio = fStep = 1.0f;
        }
        pGains[i] = g;
        fMin = g < fMin ? g : fMin;
    }
    m_fGain = g;
    m_fRatio = fRatio;
    m_fStep = fStep;
    m_fBlockMinGain = fMin;
}

// Works in three passes over m_Gains: first the envelope, then the gain it asks for, then that
// gain smoothed. As the smoothing lags behind, peaks can exceed the limit until WriteOutputs clips
// them.
void CLimiter::FollowEnvelope(const float* pPeaks, long lFrames, bool bSoftKnee)
{
    float* pGains = m_Gains.data();
    const float fEnvelopeRelease = m_fEnvelopeRelease, fAttack = m_fAttack, fRelease = m_fRelease;
    float fEnvelope = m_fEnvelope, g = m_fGain, fMin = 1.0f;
    for (long i = 0; i < lFrames; ++i) {
        const float p = pPeaks[i], fFalling = fEnvelope + fEnvelopeRelease * (p - fEnvelope);
        pGains[i] = fEnvelope = p > fEnvelope ? p : fFalling;
    }
    for (long i = 0; i < lFrames; ++i) {
        const float e = pGains[i];
        float t = 1.0f / (e > 1.0f ? e : 1.0f);
        if (bSoftKnee) {
            // The knee starts at an envelope of about 0.63. At 1 it gives about 0.865 instead of
            // 1; at 2 it would give 0.533, so the plain 0.5 wins.
            const float x = 1.58f * e, u = 1.0f - 1.0f / (x > 1.0f ? x : 1.0f), fKnee = 1.0f - u * u;
            t = fKnee < t ? fKnee : t;
        }
        pGains[i] = t;
    }
    for (long i = 0; i < lFrames; ++i) {
        const float t = pGains[i];
        g += (t < g ? fAttack : fRelease) * (t - g);
        pGains[i] = g;
        fMin = g < fMin ? g : fMin;
    }
    m_fEnvelope = fEnvelope < 1e30f ? fEnvelope : 0.0f; // NaN or infinity must not stay
    m_fGain = g;
    m_fBlockMinGain = fMin;
}

void CLimiter::WriteOutputs(long lFrames, float fMargin, bool bReduces)
{
    const auto uFrames = Vec::TLen(lFrames);
    const bool bMoves = m_CeilingGlide.Run(m_fCeiling, m_fGlide, m_Ramp.data(), lFrames);
    const float fCeiling = m_CeilingGlide.Value();
    const float* pGains = m_Gains.data();
    for (TChannel& channel : m_vChannels) {
        float* pOut = channel.m_pOut;
        const float* pIn = m_Delay.Read(channel.m_pNew, pOut, lFrames);
        // Without reduction the samples pass unclipped. During a fade pIn isn't copied, so Read
        // must have left the faded signal in pOut.
        if (!bReduces && !m_Delay.Fades()) {
            Vec::Copy(pIn, pOut, uFrames);
        } else {
            if (bReduces)
                Vec::Mul(pIn, pGains, pOut, uFrames);
            Vec::Clip(pOut, -fMargin, fMargin, pOut, uFrames);
        }
        // The ceiling comes after the clip: with a steady ceiling of 0.5 and a margin of 0.995,
        // the output stays within 0.4975.
        if (bMoves)
            Vec::Mul(pOut, m_Ramp.data(), pOut, uFrames);
        else if (fCeiling != 1.0f)
            Vec::Scale(pOut, fCeiling, pOut, uFrames);
    }
    // Stands after the loop, as all channels read from the same delay state.
    m_Delay.End(lFrames);
}

void CLimiter::Process()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    if (lFrames <= 0 || m_vChannels.empty())
        return;
    m_Delay.Begin(m_lDelay, long(0.01f * m_pProcData.m_fFs));
    const bool bPrecision = m_lMode >= 1, bTruePeak = UsesTruePeak();
    TakeInputs(lFrames);
    if (m_bPeaksAreTrue != bTruePeak)
        AlignPeaks(bTruePeak);
    for (TChannel& channel : m_vChannels) {
        const float* pPeaks = channel.m_pNew;
        if (bTruePeak) {
            // Borrowed as scratch space: the gains are written after this loop.
            float* pOwn = m_Gains.data();
            Vec::Clear(pOwn, Vec::TLen(lFrames));
            m_TruePeak.Process(channel.m_pNew, pOwn, lFrames);
            pPeaks = pOwn;
        }
        const float fPeak = RaisePeaks(pPeaks, m_pNewPeaks, lFrames);
        if (fPeak > channel.m_fPeak)
            channel.m_fPeak = fPeak;
    }
    if (!bPrecision) {
        FollowEnvelope(m_pNewPeaks, lFrames, m_bSoftKnee);
        WriteOutputs(lFrames, 0.999999f, true);
        return;
    }
    // A true peak is known kDelay samples late, which leaves that much less time for the fall.
    // FollowTargets divides by the result, hence at least 1.
    const long lAttack = std::max(m_Delay.Delay() - (bTruePeak ? CTruePeak::kDelay : 0), 1L);
    const bool bTargets = FindTargets(lFrames, bTruePeak, lAttack);
    // At a release weight of 0.001, for example, a gain above 0.99988 is set to 1, which ends the
    // reduction.
    if (!bTargets && m_fGain > 1.0f - 1.2e-7f / m_fRelease)
        m_fGain = 1.0f; // rounding keeps the release from coming closer
    const bool bReduces = bTargets || m_fGain < 1.0f;
    if (bReduces) {
        // No peak needs reducing, but the gain is still on its way up to 1.
        if (!bTargets)
            Vec::Fill(1.0f, m_Gains.data(), Vec::TLen(lFrames));
        FollowTargets(lFrames, lAttack);
    } else {
        m_fBlockMinGain = m_fRatio = m_fStep = 1.0f;
    }
    WriteOutputs(lFrames, 1.0f / kPeakMargin, bReduces);
    m_fEnvelope = m_fGain < 1.0f ? 1.0f / m_fGain : 0.0f; // where "Legacy" goes on if it is chosen
    m_fHeldMinGain = std::min(float(m_fHeldMinGain), float(m_fBlockMinGain));
}

// Ignores mode, input gain and ceiling. Two channels go through m_Stereo, which works in place,
// hence the copy; other counts share one gain from the envelope follower, without the knee.
void CLimiter::MobixProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const auto uFrames = Vec::TLen(lFrames);
    if (lFrames <= 0)
        return;
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        SetInput(long(c), pInfo->m_ppInputs[c]);
        SetOutput(long(c), pInfo->m_ppOutputs[c]);
    }
    if (m_vChannels.size() == 2) {
        for (TChannel& channel : m_vChannels)
            Vec::Copy(channel.m_pIn, channel.m_pOut, uFrames);
        m_Stereo.Process(m_vChannels[0].m_pOut, m_vChannels[1].m_pOut, (unsigned long)lFrames);
        return;
    }
    m_pNewPeaks = m_Peaks.Append(lFrames);
    Vec::Clear(m_pNewPeaks, uFrames);
    for (TChannel& channel : m_vChannels) {
        channel.m_pNew = channel.m_History.Append(lFrames);
        Vec::Copy(channel.m_pIn, channel.m_pNew, uFrames);
        RaisePeaks(channel.m_pNew, m_pNewPeaks, lFrames);
    }
    FollowEnvelope(m_pNewPeaks, lFrames, false);
    for (TChannel& channel : m_vChannels) {
        Vec::Mul(channel.m_pNew - m_lDelay, m_Gains.data(), channel.m_pOut, uFrames);
        Vec::Clip(channel.m_pOut, -1.0f, 32767.0f / 32768.0f, channel.m_pOut, uFrames);
    }
}
}
