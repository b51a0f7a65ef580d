/*
 * Changes the gain of a filter according to how far a detected level exceeds a threshold.
 * ProcessDetect measures the level, lets FollowPeak turn it into an envelope in dB above the
 * threshold, and maps that to a gain through the curve. ProcessTarget then delays the input by the
 * lookahead and filters it with this gain, so it belongs after ProcessDetect in each block.
 * Threshold, ratio and range are only stored by SetParam and take effect together at the start of
 * a control step.
 */
#include "effects/dynamics/DynEQ.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// From 20 Hz to 20 kHz, evenly in octaves
static std::vector<float> GraphFreqs(int iPoints)
{
    std::vector<float> v;
    // Four points, for example, give 20, 200, 2000 and 20000 Hz. The lower limit of 1 avoids
    // dividing by zero for a single point.
    for (int i = 0; i < iPoints; ++i)
        v.push_back(20.0f * std::pow(10.0f, 3.0f * float(i) / float(std::max(iPoints - 1, 1))));
    return v;
}

CDynEQ::CDynEQ(CProcData& procData, int iChannels, int iGraphPoints)
    : CGen(procData), m_iChannels(std::clamp(iChannels, 1, 2)),
      m_vFreqs(GraphFreqs(iGraphPoints)), m_vaCurves{ std::vector<float>(size_t(iGraphPoints)),
                                                      std::vector<float>(size_t(iGraphPoints)) },
      m_vSineTable(size_t(4 * iGraphPoints)),
      m_Detector(procData, m_iChannels, iGraphPoints ? m_vSineTable.data() : nullptr),
      m_Target(procData, m_iChannels, iGraphPoints ? m_vSineTable.data() : nullptr), m_apOut{ m_pDummyBuf,
                                                                                              m_pDummyBuf },
      m_vPeaks(size_t(procData.m_fFs * 0.001f * kMaxLookahead) + 2),
      m_fGlide(SmoothingWeight(20.0f, procData.m_fFs * procData.m_fInvControlRate))
{
    // The detector and the target already hold pointers into this table, so it is filled in place
    // and must not be resized later.
    if (iGraphPoints)
        CBiquadChain(1, 1, procData, false, false).FillResponseLUT(iGraphPoints, m_vFreqs.data(), m_vSineTable.data());
    for (int c = 0; c < m_iChannels; ++c) {
        m_aHistory[c] = CHistoryBuffer(long(procData.m_fFs * 0.001f * kMaxLookahead) + 1, long(procData.m_lMaxFrames));
    }
    m_Detector.SetType(CDynDetect::kLowPass);
    m_Detector.SetFreq(1000.0f);
    m_Target.SetType(CDynTarget::kLowShelf);
    m_Target.SetFreq(1000.0f);
    SetParam(kLookahead, 10.0f);
    SetParam(kRelease, 100.0f);
    Reset();
}

// In stereo, inputs 0 and 1 are the signal and 2 and 3 feed the detector alone. The signal's
// inputs also go to the detector, so a side chain has to be set after them; a null side chain
// leaves the detector on the signal.
void CDynEQ::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_iChannels) {
        m_apIn[lIndex] = In(pBuffer);
        m_Detector.SetInput(lIndex, pBuffer);
    } else if (lIndex >= m_iChannels && lIndex < 2 * m_iChannels && pBuffer) {
        m_Detector.SetInput(lIndex - m_iChannels, pBuffer);
    }
}

void CDynEQ::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < m_iChannels)
        m_apOut[lIndex] = Out(pBuffer);
}

void CDynEQ::Reset()
{
    m_Detector.Reset();
    m_Target.Reset();
    for (int c = 0; c < m_iChannels; ++c)
        m_aHistory[c].Reset();
    m_Delay.Reset(m_lDelay);
    m_fGain = 0.0f;
    m_uPeaks = m_uFirst = 0;
    m_lInStep = 0;
    m_fEnvelope = m_fHeld = 0.0f;
    m_iFalling = -1;
    // Taking the present settings here keeps the first step from seeing a change and fading from
    // an old gain.
    m_Curve = { m_fThreshold, m_fRatio, m_fRange };
    m_fOldShare = 0.0f;
}

// Zero latency removes only the delay. The envelope still rises over the attack, so the gain then
// lags behind the signal.
void CDynEQ::UpdateDelay() { m_lDelay = m_bZeroLatency ? 0L : long(m_lLookahead); }

void CDynEQ::SetZeroLatency(bool bOn)
{
    m_bZeroLatency = bOn;
    UpdateDelay();
}

void CDynEQ::SetParam(int iID, float fValue)
{
    const auto frames = [this](float fMilliseconds) { return Frames(m_pProcData.m_fFs, fMilliseconds); };
    switch (iID) {
    case kMonitor: m_bMonitor = fValue > 0.0f; break;
    case kDetectorType: m_Detector.SetType(int(fValue)); break;
    case kDetectorFreq: m_Detector.SetFreq(fValue); break;
    case kDetectorQ: m_Detector.SetQ(fValue); break;
    case kThreshold: m_fThreshold = fValue; break;
    case kTargetType: m_Target.SetType(int(fValue)); break;
    case kTargetFreq: m_Target.SetFreq(fValue); break;
    case kTargetQ: m_Target.SetQ(fValue); break;
    case kRatio: m_fRatio = fValue; break;
    case kRange: m_fRange = fValue; break;
    case kLookahead:
        // The history and the queue of peaks were allocated for kMaxLookahead, so a longer attack
        // wouldn't fit.
        m_lAttack = frames(std::min(fValue, kMaxLookahead));
        m_lLookahead = m_lAttack.Get();
        UpdateDelay();
        break;
    case kRelease:
        m_lRelease = frames(fValue);
        m_Detector.SetRelease(fValue);
        break;
    }
}

float CDynEQ::GetParam(int iID) const
{
    switch (iID) {
    case kHeldLevel: return m_Detector.GetHeldLevel();
    case kThreshold: return m_fThreshold;
    case kCurrentGain: return m_fGain;
    case kRange: return m_fRange;
    default: return 0.0f;
    }
}

// Finds the highest recent level with a queue whose levels fall from front to back, so the front
// is the maximum. The envelope rises by a share of the held peak per frame: 8 dB over the
// threshold with an attack of 4 frames gives 2, 4, 6 and 8 dB. With a release of 16 frames it then
// falls by 0.5 dB per frame.
void CDynEQ::FollowPeak(float fLevel, int64_t llUntil)
{
    const int64_t llFrames = m_pProcData.m_lFrames;
    const long lAttack = m_lAttack;
    const float fRise = 1.0f / float(lAttack), fFall = -1.0f / float(m_lRelease);
    const float fThreshold = m_Curve.m_fThreshold;
    const size_t uSize = m_vPeaks.size();
    // An earlier peak that isn't higher will never be the highest
    while (m_uPeaks && m_vPeaks[(m_uFirst + m_uPeaks - 1) % uSize].m_fLevel <= fLevel)
        --m_uPeaks;
    if (m_uPeaks == uSize)
        --m_uPeaks;
    m_vPeaks[(m_uFirst + m_uPeaks++) % uSize] = { fLevel, llUntil };
    float e = m_fEnvelope, t = m_fHeld;
    int iFalling = m_iFalling;
    for (const int64_t llEnd = m_llNow + llFrames; m_llNow < llEnd; ++m_llNow) {
        // The queue can't run empty here: the entry just added lasts at least to the end of this
        // block, given an attack of 1 frame or more.
        while (m_vPeaks[m_uFirst].m_llUntil <= m_llNow) {
            m_uFirst = (m_uFirst + 1) % uSize;
            --m_uPeaks;
        }
        const float p = std::max(m_vPeaks[m_uFirst].m_fLevel - fThreshold, 0.0f);
        const int iNow = p < e;
        if (iNow == iFalling)
            t = std::max(p, t);
        else if (!iNow)
            t = p;
        iFalling = iNow;
        e += (iFalling ? fFall : fRise) * t;
        if (!iFalling)
            e = std::min(e, t);
        if (e < 0.0f) {
            e = t = 0.0f;
            iFalling = -1;
        }
    }
    m_fEnvelope = e;
    m_fHeld = t;
    m_iFalling = iFalling;
}

void CDynEQ::ProcessDetect()
{
    // lLeft reaches to the end of the control step. With steps of 64 and blocks of 16 frames it is
    // 64, 48, 32 and 16, so levels from one step expire together.
    const long lFrames = long(m_pProcData.m_lFrames), lStep = long(m_pProcData.m_lControlBlockSize),
               lLeft = std::max(lStep - m_lInStep, lFrames);
    const float fLevel = m_Detector.Calc();
    if (m_lInStep == 0) {
        m_fStepLevel = kSilence;
        const TDynEQGain old = std::exchange(m_Curve, { m_fThreshold, m_fRatio, m_fRange });
        if (m_Curve != old) {
            m_fEnvelope = m_Curve.Over(m_fEnvelope, old);
            m_fOldGain = m_fGain;
            // The old gain fades out instead of jumping: with a share of 0.5, an old gain of -6 dB
            // and a new one of -2 dB give -4 dB. The share shrinks once per control step and is
            // set to 0 when it gets below 1e-4.
            m_fOldShare = 1.0f;
        }
        m_fOldShare = m_fOldShare > 1e-4f ? (1.0f - m_fGlide) * m_fOldShare : 0.0f;
    }
    m_fStepLevel = std::max(m_fStepLevel, fLevel);
    FollowPeak(m_fStepLevel, m_llNow + lLeft + m_lAttack - 1);
    m_lInStep = (m_lInStep + lFrames) % lStep;
    const float fGain = m_Curve.Gain(m_fEnvelope);
    m_fGain = fGain + m_fOldShare * (m_fOldGain - fGain);
}

void CDynEQ::ReadDelayed()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    m_Delay.Begin(m_lDelay, long(0.01f * m_pProcData.m_fFs));
    const float* apNew[2] = {};
    for (int c = 0; c < m_iChannels; ++c) { // read all inputs before writing an output: the buffers may be the same
        float* pNew = m_aHistory[c].Append(lFrames);
        Vec::Copy(m_apIn[c], pNew, Vec::TLen(lFrames));
        apNew[c] = pNew;
    }
    for (int c = 0; c < m_iChannels; ++c)
        Vec::Copy(m_Delay.Read(apNew[c], m_apOut[c], lFrames), m_apOut[c], Vec::TLen(lFrames));
    m_Delay.End(lFrames);
}

void CDynEQ::ProcessTarget()
{
    ReadDelayed();
    for (int c = 0; c < m_iChannels; ++c) {
        m_Target.SetInput(c, m_apOut[c]);
        m_Target.SetOutput(c, m_apOut[c]);
    }
    m_Target.Calc(m_fGain);
    // The monitor signal replaces the output only after the target has run, so the target's filter
    // keeps up with the signal meanwhile.
    if (m_bMonitor)
        m_Detector.CopyMonitor(m_apOut, long(m_pProcData.m_lFrames));
}

// The pointer leads into a member buffer that the next call for the same curve overwrites. A
// preview gain of 0 selects the gain presently applied.
float* CDynEQ::GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB)
{
    std::vector<float>& vCurve = m_vaCurves[iWhich != 0];
    iCount = std::min(iCount, int(vCurve.size()));
    if (iWhich == 0)
        m_Detector.GetGraphData(vCurve.data(), iCount, fScale);
    else
        m_Target.GetGraphData(vCurve.data(), iCount, fScale, fPreviewGaindB != 0.0f ? fPreviewGaindB : m_fGain.Get());
    Vec::Scale(vCurve.data(), fScale, vCurve.data(), Vec::TLen(iCount));
    return vCurve.data();
}
}
