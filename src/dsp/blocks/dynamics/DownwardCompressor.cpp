/*
 * Turns the side chain into gains in three steps: a peak detector, a power curve below the
 * threshold, and attack and release smoothing of the gain. Process keeps detector and gain between
 * blocks, then hands the gains to the base class for metering and a possible glide. GainRedCurve
 * is the same curve without the time behaviour, used for drawing and auto gain.
 */
#include "dsp/blocks/dynamics/DownwardCompressor.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

CDownwardCompressor::CDownwardCompressor(CProcData& procData)
    : CCompressorBase(procData), m_fDetectorRelease(SmoothingWeight(100.0f, procData.m_fFs))
{}

void CDownwardCompressor::OnReset()
{
    m_fGain = 1.0f;
    m_fDetector = 0.0f;
    ResetMeters();
}

long CDownwardCompressor::Coefficients(long lIndex, float fValue)
{
    switch (lIndex) {
    case kThresholdDb:
        m_fInvThreshold = GainFromDb(-fValue);
        CalcAutoGain();
        m_bSmooth = true;
        break;
    case kRatio:
        // Ratio 2 gives 0.5 and lifts, ratio 0.5 gives -1 and lowers; ratio 1 gives 0 and changes
        // nothing.
        m_fSlope = 1.0f - 1.0f / fValue;
        CalcAutoGain();
        m_bSmooth = true;
        break;
    case kAttackMs: m_fAttack = SmoothingWeight(fValue, m_pProcData.m_fFs); break;
    case kReleaseMs:
        m_fReleaseMs = std::max(fValue, 5.0f);
        CalcRelease();
        break;
    case kReleaseFactor:
        m_fReleaseFactor = fValue;
        CalcRelease();
        break;
    case kMakeUpDb:
    case kAutoGainPointDb: SetCommonCoefficient(lIndex, fValue); break;
    default: break;
    }
    return 0;
}

void CDownwardCompressor::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    const float fScale = Scale(lCount), fSlope = m_fSlope, fInvThreshold = m_fInvThreshold;
    // The clamp to 1 leaves levels above the threshold alone, and kFloor keeps the power finite at
    // level 0. With slope 0.5, a quarter of the threshold gives 0.25^-0.5 = 2, and the floor
    // limits the lift to 100.
    for (long i = 0; i < lCount; ++i)
        pGains[i] = fScale * std::pow(std::clamp(fInvThreshold * pLevels[i], kFloor, 1.0f), -fSlope);
    if (m_bLimiter)
        LimiterGainRedCurve(pGains, pLevels, lCount);
}

void CDownwardCompressor::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    // FinishBlock reads the last gain, so an empty block must not get there.
    if (lFrames < 1)
        return;
    const float fSlope = m_fSlope, fInvThreshold = m_fInvThreshold, fAttack = m_fAttack, fRelease = m_fRelease;
    float fDetector = m_fDetector, fGain = m_fGain, fMin = 1.0f;
    for (long i = 0; i < lFrames; ++i) {
        const float x = std::abs(m_pSideChain[i] + 1e-10f);
        fDetector = x > fDetector ? x : fDetector + m_fDetectorRelease * (x - fDetector);
        const float fLevel = fInvThreshold * fDetector;
        // A NaN or infinite level fails the comparison and gets the target 1, so m_fGain stays
        // finite.
        const float fTarget = fLevel < 1.0f ? std::pow(fLevel > kFloor ? fLevel : kFloor, -fSlope) : 1.0f;
        fGain += (fTarget < fGain ? fAttack : fRelease) * (fTarget - fGain);
        fMin = std::min(fMin, fGain);
        m_pGains[i] = fGain;
    }
    m_fDetector = fDetector < 1e30f ? fDetector : 0.0f; // NaN or infinite input must not stay
    m_fGain = fGain;
    MeterBlock(fMin);
    FinishBlock();
}
}
