/*
 * Applies one amount and one release time to up to two channels, either through a CCompressor or
 * through a limiter of its own. OnProcess goes through the block in control blocks, adds the
 * modulation to both controls, and hands the values to Compress or Limit, depending on the mode.
 * m_Old keeps the values of the previous control block: Tell compares with it, and Limit ramps
 * from it. SetMode and OnReset raise m_bFirst, which makes the next call start without a ramp.
 */
#include "effects/dynamics/ZestCompressor.h"

inline namespace vxdsp {

using Param = CCompressorBase;

// No more than two channels, because the buffer pointers are arrays of two. m_lChannels is
// declared before m_Compressor and so has its value when the compressor is built with it.
CZestCompressor::CZestCompressor(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs),
      m_lChannels(std::min(lChannels, 2L)),
      m_Compressor(procData.m_fFs, 0, m_lChannels, nullptr, procData.m_lMaxFrames, true)
{
    if (m_lChannels == 2)
        m_Compressor.SetLink(0, 1, true);
    // Threshold and release are only starting values, which Tell replaces in the first block of a
    // circuit. The others stay as they are here.
    static constexpr std::pair<long, float> kSettings[] = {
        { Param::kThresholdDb, 0.0f }, { Param::kRatio, 4.0f }, { Param::kRatioPosition, 0.424f }, { Param::kAttackMs, 20.0f }, { Param::kReleaseMs, 100.0f },
        { Param::kMakeUpDb, 0.0f }, { Param::kKnee, 0.7f }, { Param::kDetector, 1.0f }, { Param::kAutoGainPointDb, 0.0f }, { Param::kClipMode, 1.0f }
    };
    for (auto const& [lParam, fValue] : kSettings)
        m_Compressor.Coefficients(-1, lParam, fValue);
    m_Compressor.SetType(-1, CCompressor::eLP);
    m_Compressor.m_bExternalSideChainOff = true;
    m_Compressor.m_bMetersShown = false;
}

void CZestCompressor::SetMode(long lMode)
{
    // From kJuniper on
    static constexpr CCompressor::eCompType kTypes[] = { CCompressor::eLP,      CCompressor::eClassA1,
                                                         CCompressor::eClassA0, CCompressor::eDBX,
                                                         CCompressor::eSSL,     CCompressor::eFET,
                                                         CCompressor::eOpto };
    m_lMode = lMode;
    // The table is indexed from kJuniper, so kVintageVCA (6) takes entry 4, eSSL. The two limiter
    // modes leave the type alone, as they don't run the compressor.
    if (lMode >= kJuniper && lMode <= kVintageOpto)
        m_Compressor.SetType(-1, kTypes[lMode - kJuniper]);
    // In the limiter modes m_Old moves on without the compressor being told. A change back to a
    // circuit therefore needs the restart, which sends both values again.
    m_bFirst = true;
}

void CZestCompressor::SetModulation(long lIndex, float* pBuffer)
{
    // A null buffer switches the modulation off, and other indices are ignored.
    if (lIndex == 0)
        m_pAmountMod = pBuffer;
    else if (lIndex == 2)
        m_pReleaseMod = pBuffer;
}

void CZestCompressor::OnReset()
{
    m_fGain = m_fDrive = 1.0f;
    m_fRecovery = m_fEnvelope = 0.0f;
    m_Compressor.Reset();
    m_bFirst = true;
}

void CZestCompressor::OnProcess(long lStride, long lOffset, ICGen** ppNodes)
{
    RunGroup(lStride, lOffset, ppNodes);
    const bool bFirst = m_bFirst.Take();
    const long lMode = m_lMode;
    for (long b = 0; b < m_pProcData.m_lNumSubBlocks; ++b) {
        // The last control block may be shorter: 100 frames in blocks of 32 give 32, 32, 32 and 4.
        const long lFrom = b * m_pProcData.m_lControlBlockSize,
                   lFrames = std::min<long>(m_pProcData.m_lControlBlockSize, m_pProcData.m_lFrames - lFrom);
        // The limit of 0.99 keeps the logarithm in Tell finite: it gives a threshold of -40 dB,
        // where 1.0 would ask for the logarithm of 0.
        const TValues values{ std::clamp(m_fAmount + (m_pAmountMod ? m_pAmountMod[b] : 0.0f), 0.0f, 0.99f),
                              std::clamp(m_fReleaseUnit + (m_pReleaseMod ? m_pReleaseMod[b] : 0.0f), 0.0f, 1.0f) };
        if (bFirst && b == 0) {
            // Both clamped values are at least 0, so -1 differs from either and Tell passes on
            // both.
            m_Old = { -1.0f, -1.0f };
            if (lMode >= kJuniper) { // begin with the new values instead of gliding from the old ones
                Tell(values);
                m_Compressor.Reset();
            }
            m_Old = values;
        }
        lMode >= kJuniper ? Compress(values, lFrom, lFrames)
                          : Limit(values, lFrom, lFrames, lStride, lMode == kClassic);
        m_Old = values;
    }
}

void CZestCompressor::Tell(TValues const& values)
{
    // An amount of 0 gives 0 dB, and 0.5 gives about -6 dB.
    if (values.m_fAmount != m_Old.m_fAmount)
        m_Compressor.Coefficients(-1, Param::kThresholdDb, 20.0f * std::log10(1.0f - values.m_fAmount));
    if (values.m_fRelease != m_Old.m_fRelease)
        m_Compressor.Coefficients(-1, Param::kReleaseMs, ConvertReleaseUnitToMs(values.m_fRelease));
}

void CZestCompressor::Compress(TValues const& values, long lFrom, long lFrames)
{
    Tell(values);
    float *apIn[2] = { m_apIn[0] + lFrom, m_apIn[1] + lFrom }, *apOut[2] = { m_apOut[0] + lFrom, m_apOut[1] + lFrom };
    TProcessInfo info(m_pProcData.m_lPosition + lFrom, lFrames, apIn, apOut);
    m_Compressor.Process(&info);
}

// Leaves driven levels up to 0.31 as they are and reduces higher ones so that full scale comes out at full scale,
// whatever the drive
void CZestCompressor::Limit(TValues const& values, long lFrom, long lFrames, long lStride, bool bSmoothed)
{
    constexpr float kKnee = 0.31f;
    const float fFs = m_pProcData.m_fFs, fRise = 1.0f / (0.03f * fFs), fFall = 1.0f / (0.08f * fFs),
                fStep = 1.0f / float(lFrames);
    const float fRelax = 1.0f - 1.0f / (0.005f * fFs); // a drive that falls at once would click
    const float fReleaseFrames = 0.001f * fFs * ConvertReleaseUnitToMs(0.5f * (m_Old.m_fRelease + values.m_fRelease));
    for (long i = 0; i < lFrames; ++i) {
        const long lFrame = (lFrom + i) * lStride;
        // The drive is 1 at amount 0 and about 1.98 at 0.5. It rises at once but falls no faster
        // than fRelax allows. It never goes below 1, so the division by fDrive - kKnee is safe
        // from zero.
        const float fAmount = m_Old.m_fAmount + float(i + 1) * fStep * (values.m_fAmount - m_Old.m_fAmount),
                    fDrive = std::max(1.0f / (1.0f - 0.99f * fAmount), m_fDrive * fRelax);
        m_fDrive = fDrive;
        float fPeak = 0.0f;
        for (long c = 0; c < m_lChannels; ++c)
            fPeak = std::max(fPeak, std::abs(m_apIn[c][lFrame]));
        const float fFallen = m_fEnvelope - fFall;
        // The rise is counted from the fallen value, so the net gain per frame is fRise - fFall.
        // From 0 to full scale that takes 48 ms, and the way back 80 ms.
        m_fEnvelope = bSmoothed ? std::max(0.0f, fFallen + std::clamp(fPeak - fFallen, 0.0f, fRise)) : fPeak;
        const float fLevel = fDrive * m_fEnvelope;
        if (fLevel > kKnee) {
            // At the knee t² is 0.5 and the output 0.31; at full scale t is 0 and the output 0.69
            // + 0.31 = 1. In between, with drive 2 and level 1.155, t² is 0.125, the output 0.8275
            // and the gain about 0.72. Levels beyond the drive are held at an output of 1.
            const float t = 0.707107f * (1.0f - (std::min(fLevel, fDrive) - kKnee) / (fDrive - kKnee));
            const float fTarget = ((0.5f - t * t) * 1.38f + kKnee) / fLevel;
            if (fTarget < m_fGain) {
                m_fGain = fTarget;
                // A straight way back: whatever the depth, the gain returns to 1 in the release
                // time unless a lower target comes.
                m_fRecovery = (1.0f - fTarget) / fReleaseFrames;
            }
        }
        for (long c = 0; c < m_lChannels; ++c)
            m_apOut[c][lFrame] = m_apIn[c][lFrame] * fDrive * m_fGain;
        // Recovers only after the frame is written, so the peak that set the gain gets the full
        // reduction.
        m_fGain = std::min(m_fGain + m_fRecovery, 1.0f);
    }
}
}
