/*
 * Raises the level and holds the result within full scale. OnProcess amplifies each channel into
 * its own history, takes the loudest channel per frame as the peak, and reads the signal back late
 * by the look-ahead. FindGains turns the peaks into one gain curve, which is applied last, because
 * it needs the peaks of all channels. Blocks may not be longer than the lMaxFrames given at
 * construction.
 */
#include "effects/distortion/Energizer.h"
#include "dsp/Units.h"
#include "dsp/blocks/dynamics/MaxWindow.h"
#include <algorithm>

inline namespace vxdsp {

// The maximum look-ahead is set first, as the buffer sizes depend on it. The reductions keep one
// frame more of history than the peaks, because the running sum takes away the value a whole
// window back, and a window is the look-ahead plus 1.
CEnergizerFX::CEnergizerFX(float fFs, long lChannels, long lMaxFrames, float fMaxLookahead)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_lMaxLookahead(LookaheadFrames(fMaxLookahead, fFs)),
      m_Gain(CGlide::Frames(20.0f, fFs), 1.0f),
      m_vSignals(size_t(lChannels), CHistoryBuffer(m_lMaxLookahead, lMaxFrames)), m_Peaks(m_lMaxLookahead, lMaxFrames),
      m_Reductions(m_lMaxLookahead + 1, lMaxFrames), m_Work(size_t(m_lMaxLookahead + lMaxFrames + 8)),
      m_Gains(size_t(lMaxFrames)), m_Loudest(size_t(lMaxFrames)), m_Faded(size_t(lMaxFrames))
{}

void CEnergizerFX::Coefficients(long lParameter, float fValue)
{
    switch (lParameter) {
    case kInputGain: m_Gain.Set(GainFromDb(fValue)); break;
    case kLookahead: m_lLookahead = std::clamp(LookaheadFrames(fValue, m_fFs), 0L, m_lMaxLookahead); break;
    case kAttack: m_fAttack = fValue; break;
    case kRelease: m_fRelease = fValue; break;
    }
    m_fAttackWeight = SmoothingWeight(m_fAttack, m_fFs);
    // Recovery takes both times together, so it is never set shorter than the attack.
    m_fReleaseWeight = SmoothingWeight(m_fAttack + m_fRelease, m_fFs);
}

void CEnergizerFX::Reset()
{
    m_Gain.Jump();
    m_Delay.Reset(m_lLookahead);
    for (CHistoryBuffer& signal : m_vSignals)
        signal.Reset();
    m_Peaks.Reset();
    m_Reductions.Reset();
    m_dReduction = 0.0;
    m_fEnvelope = 1.0f;
}

// The mean of the gains that the loudest samples within the look-ahead need, or the envelope with attack and release
// where that is lower
void CEnergizerFX::FindGains(const float* pPeaks, float* pGains, long lFrames)
{
    // A peak lowers the gain in as many steps as the window has frames. With a look-ahead of 3, a
    // single peak of 2 needs a reduction of 0.5 in 4 frames: the gain goes 0.875, 0.75, 0.625 and
    // 0.5, and the peak leaves the delay at 0.5.
    const long lWindow = m_lLookahead + 1;
    std::copy_n(pPeaks - m_lLookahead, m_lLookahead + lFrames, m_Work.data());
    MaxWindow(m_Work.data(), lFrames, lWindow);
    float* const pReductions = m_Reductions.Append(lFrames);
    for (long i = 0; i < lFrames; ++i)
        pReductions[i] = 1.0f - 1.0f / std::max(m_Work[i], 1.0f);

    // The running sum fits one window length only, so a new look-ahead needs a fresh sum from the
    // history. So does a sum that isn't finite, as adding and subtracting would never mend it.
    if (m_lSummed != lWindow || !std::isfinite(m_dReduction)) {
        m_lSummed = lWindow;
        m_dReduction = 0.0;
        for (long i = -lWindow; i < 0; ++i)
            m_dReduction += double(pReductions[i]);
    }
    double dSum = m_dReduction;
    const double dScale = 1.0 / double(lWindow);
    for (long i = 0; i < lFrames; ++i) {
        dSum += double(pReductions[i]) - double(pReductions[i - lWindow]);
        pGains[i] = float(1.0 - dScale * dSum);
    }
    m_dReduction = dSum;

    float e = m_fEnvelope;
    for (long i = 0; i < lFrames; ++i) {
        // The smaller of the two gains wins below, so a slow attack can't let a peak through; the
        // envelope only holds the gain down for longer.
        e += (pGains[i] < e ? m_fAttackWeight : m_fReleaseWeight) * (pGains[i] - e);
        pGains[i] = std::min(pGains[i], e);
    }
    m_fEnvelope = std::isfinite(e) ? e : 1.0f;
}

long CEnergizerFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp gain = m_Gain.Next(lFrames);
    float* const pPeaks = m_Peaks.Append(lFrames);
    std::fill_n(pPeaks, lFrames, 0.0f);
    m_Delay.Begin(m_lLookahead, long(0.02f * m_fFs));
    // Starting at 1 keeps the later division from raising quiet frames or dividing by zero.
    std::fill_n(m_Loudest.data(), lFrames, 1.0f);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float* const pSignal = m_vSignals[c].Append(lFrames);
        float* const pOut = pInfo->m_ppOutputs[c];
        gain.Scale(pInfo->m_ppInputs[c], pSignal, lFrames);
        const float* const pLate = m_Delay.Read(pSignal, m_Faded.data(), lFrames);
        for (long i = 0; i < lFrames; ++i) {
            pPeaks[i] = std::max(pPeaks[i], std::abs(pSignal[i]));
            m_Loudest[i] = std::max(m_Loudest[i], std::abs(pLate[i]));
            pOut[i] = pLate[i];
        }
    }
    m_Delay.End(lFrames);
    FindGains(pPeaks, m_Gains.data(), lFrames);
    for (long i = 0; i < lFrames; ++i) // while the look-ahead changes, the gains belong to another one
        m_Gains[i] = std::min(m_Gains[i], 1.0f / m_Loudest[i]);
    for (long c = 0; c < m_lNumOutputs; ++c)
        Vec::Mul(pInfo->m_ppOutputs[c], m_Gains.data(), pInfo->m_ppOutputs[c], Vec::TLen(lFrames));
    return lFrames;
}
}
