/*
 * Supplies the stages that surround a model's gain curve. Setters store targets, while the m_fOld
 * members remember what the last block used, so that PostProcess and RampLimiter can glide from
 * one to the other. ProcessLimiter expects the model's gains in m_pGains and lowers them where
 * needed; PostProcess then works on the audio itself. Gain jumps that come from the curve are
 * marked in m_bSmooth and evened out by FinishBlock.
 */
#include "dsp/blocks/dynamics/CompressorBase.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

void CCompressorBase::Reset()
{
    // Old values start at their targets, so the first block after a reset has nothing to glide.
    m_fOldMakeUp = m_fMakeUp;
    m_fOldAutoGain = m_fAutoGain;
    m_bSmooth = false;
    m_fLimiter = m_fLastGain = 1.0f;
    m_fOldLimiterGain = m_fLimiterGain;
    m_lOldClipMode = m_lClipMode;
    OnReset();
}

void CCompressorBase::GoOnFrom(CCompressorBase const& old)
{
    m_fLimiter = 1.0f;
    m_fOldLimiterGain = old.m_fOldLimiterGain;
    m_lOldClipMode = old.m_lOldClipMode;
}

bool CCompressorBase::SetCommonCoefficient(long lIndex, float fValue)
{
    switch (lIndex) {
    case kMakeUpDb:
        m_fMakeUp = GainFromDb(fValue);
        m_bSmooth = true;
        return true;
    case kAutoGainPointDb: SetAutoGainPoint(fValue); return true;
    case kClipMode: SetClipMode(long(fValue)); return true;
    // Negating the decibels gives 1 / threshold: -6 dB becomes about 2. m_bSmooth isn't needed
    // here, because RampLimiter glides to the new value.
    case kLimiterThresholdDb: m_fLimiterGain = GainFromDb(-fValue); return true;
    case kLimiterOn:
        m_bLimiter = fValue > 0.0f;
        m_bSmooth = true;
        return true;
    default: return false;
    }
}

void CCompressorBase::SetClipMode(long lMode)
{
    if (lMode >= 0 && lMode <= 3)
        m_lClipMode = lMode;
}

void CCompressorBase::SetAutoGainPoint(float fDB)
{
    const bool bOn = fDB <= 0.0f;
    // Switching off keeps the last point, for which CalcAutoGain goes on working out m_fMadeUp.
    const float fPoint = bOn ? GainFromDb(fDB) : m_fAutoGainPoint.Get();
    const bool bSwitched = m_bAutoGain.Exchange(bOn) != bOn, bMoved = m_fAutoGainPoint.Exchange(fPoint) != fPoint;
    if (bSwitched || bMoved)
        m_bSmooth = true;
    CalcAutoGain();
}

// Two threads, such as a fader's and automation's, may change two parameters of the auto gain at once: the last result
// has to follow both
void CCompressorBase::CalcAutoGain()
{
    m_NewAutoGain.Run([this] {
        m_fMadeUp = MakeAutoGain(m_fAutoGainPoint);
        m_fAutoGain = m_bAutoGain ? m_fMadeUp.Get() : 1.0f;
    });
}

float CCompressorBase::MakeAutoGain(float fLevel)
{
    // With a count of 1, Scale answers 1, so a curve that uses it leaves out the auto gain that is
    // just being worked out. If the curve reduces the level to half, the answer is 2.
    float fGain = 1.0f;
    GainRedCurve(&fGain, &fLevel, 1);
    return 1.0f / fGain;
}

void CCompressorBase::CalcRelease()
{
    m_NewWeights.Run([this] {
        m_fRelease = SmoothingWeight(m_fReleaseMs, m_pProcData.m_fFs);
        m_fFastRelease = SmoothingWeight(m_fReleaseMs * m_fReleaseFactor, m_pProcData.m_fFs);
    });
}

// Soft and hard curves have a slope of 0 where they reach 1
static void Clip(float* pSignal, long lMode, Vec::TLen uFrames)
{
    if (!lMode)
        return;
    // Has to come before the shaping, because beyond 1 both polynomials bend down again. They also
    // lift quiet signals, by 1.5 in mode 1 and 7/6 in mode 2; in mode 1, 0.5 becomes 0.6875.
    Vec::Clip(pSignal, -1.0f, 1.0f, pSignal, uFrames);
    if (lMode == 1)
        for (Vec::TLen i = 0; i < uFrames; ++i)
            pSignal[i] *= 1.5f - 0.5f * pSignal[i] * pSignal[i];
    else if (lMode == 2)
        for (Vec::TLen i = 0; i < uFrames; ++i) {
            const float f2 = pSignal[i] * pSignal[i];
            pSignal[i] *= (7.0f - f2 * f2 * f2) / 6.0f;
        }
}

void CCompressorBase::PostProcess(float* pSignal)
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    const float fMakeUp = m_fMakeUp, fAutoGain = m_fAutoGain;
    const float fTo = fMakeUp * fAutoGain, fFrom = m_fOldMakeUp * m_fOldAutoGain;
    if (fMakeUp == m_fOldMakeUp && fAutoGain == m_fOldAutoGain) {
        if (fTo != 1.0f)
            Vec::Scale(pSignal, fTo, pSignal, uFrames);
    } else if (uFrames) {
        const float fStep = (fTo - fFrom) / float(uFrames);
        // The ramp begins one step in, so that its last sample has the target: from 1 to 2 over 4
        // samples it is 1.25, 1.5, 1.75, 2. An empty block leaves the old values alone and the
        // glide waits.
        float fFirst = fFrom + fStep;
        Vec::RampMul(pSignal, fFirst, fStep, pSignal, uFrames);
        m_fOldMakeUp = fMakeUp;
        m_fOldAutoGain = fAutoGain;
        if (m_bLimiter) // because the limiter's gains were made for the new factor
            Vec::Clip(pSignal, -1.0f, 1.0f, pSignal, uFrames);
    }
    const long lClip = m_lClipMode;
    if (lClip == m_lOldClipMode) {
        Clip(pSignal, lClip, uFrames);
        return;
    }
    const long lOld = std::exchange(m_lOldClipMode, lClip); // cross-fades
    const float fWeight = uFrames ? 1.0f / float(uFrames) : 0.0f;
    for (Vec::TLen i = 0; i < uFrames; ++i) {
        // Taken before the new mode overwrites the sample, since both modes need the unclipped
        // value.
        float fFromOld = pSignal[i];
        Clip(&fFromOld, lOld, 1);
        Clip(pSignal + i, lClip, 1);
        pSignal[i] = fFromOld + fWeight * float(i + 1) * (pSignal[i] - fFromOld);
    }
}

void CCompressorBase::MeterBlock(float fMinGain)
{
    m_fMinGain = std::min(m_fMinGain.Get(), fMinGain);
    m_fShownGain = m_fMinGain.Get();
    m_bMeterNew = true;
}

void CCompressorBase::MeterLargest(float fMaxGain)
{
    m_fMinGain = std::max(m_fMinGain.Get(), fMaxGain);
    m_fShownGain = m_fMinGain.Get();
    m_bMeterNew = true;
}

void CCompressorBase::ResetMeters()
{
    // SetMeter also reports a new measurement, so the flag is cleared after it.
    SetMeter(kRest);
    m_bMeterNew = false;
    m_fMaxAction = kRest;
}

float CCompressorBase::GetGainReduction_dB(bool bRestart)
{
    // Restarts just the running minimum. m_fShownGain keeps the last reading until another block
    // is measured.
    if (bRestart)
        m_fMinGain = kRest;
    return DbFromGain(m_fShownGain);
}

float CCompressorBase::GetLimiterAction(bool bRestart)
{
    return bRestart ? m_fMaxAction.Exchange(kRest) : m_fMaxAction.Get();
}

CCompressorBase::TLimiterRamp CCompressorBase::RampLimiter()
{
    // The limiter sees the level before make-up and auto gain, so both are included here. With a
    // threshold of 1 and a make-up of 2, a level of 0.8 counts as 1.6 and gets the gain 0.625,
    // which brings the output back to 1.
    const float fNew = m_fLimiterGain, fOld = std::exchange(m_fOldLimiterGain, fNew), fFactor = m_fAutoGain * m_fMakeUp;
    return { fOld * fFactor, (fNew - fOld) * fFactor / float(m_pProcData.m_lFrames) };
}

void CCompressorBase::ProcessLimiter()
{
    TLimiterRamp scale = RampLimiter();
    const float fRelease = m_fRelease;
    float fLimiter = m_fLimiter, fMin = 1.0f, fAction = 1.0f;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        const float fTarget = LimiterTarget(std::abs(m_pLimitIn[i] + 1e-10f) * scale.Next());
        // Falls at once and rises with the model's release. The result is a total gain that
        // replaces the model's where it is lower, not a further factor: 0.4 against 0.8 gives 0.4
        // and an action of 2.
        fLimiter = fTarget < fLimiter ? fTarget : fLimiter + fRelease * (fTarget - fLimiter + 1e-10f);
        if (fLimiter < m_pGains[i]) {
            fAction = std::max(fAction, m_pGains[i] / fLimiter);
            m_pGains[i] = fLimiter;
        }
        fMin = std::min(fMin, m_pGains[i]);
    }
    m_fLimiter = fLimiter;
    MeterAction(fAction);
    MeterBlock(fMin);
}

void CCompressorBase::LimiterGainRedCurve(float* pGains, float* pLevels, long lCount) const
{
    // The gains already contain fScale, so the limit has to as well: scale 2, threshold 1 and
    // level 0.8 allow 2 / 1.6 = 1.25.
    const float fScale = Scale(lCount), fLimit = m_bLimiter && lCount != 1 ? fScale * m_fLimiterGain : 0.0f;
    for (long i = 0; i < lCount; ++i)
        pGains[i] = std::min(pGains[i], fScale / std::max(1.0f, fLimit * pLevels[i]));
}

void CCompressorBase::DoSmoothGR(float fFrom, float fTo)
{
    const float fStep = (fTo - fFrom) / float(m_pProcData.m_lFrames);
    Vec::Ramp(fFrom + fStep, fStep, m_pGains, Vec::TLen(m_pProcData.m_lFrames));
}

void CCompressorBase::TakeOver(float fGain, float fAutoGain, float fMakeUp)
{
    m_fLastGain = fGain;
    m_fOldAutoGain = fAutoGain;
    m_fOldMakeUp = fMakeUp;
    m_bSmooth = true;
}

void CCompressorBase::FinishBlock()
{
    // Needs at least one frame. It is read before the ramp overwrites the gains; the ramp ends on
    // this same value, so the next block joins on.
    const float fGain = m_pGains[m_pProcData.m_lFrames - 1];
    if (m_bSmooth.Take())
        DoSmoothGR(m_fLastGain, fGain);
    m_fLastGain = fGain;
    if (!m_bLimiter) { // when switched on again, it starts from here
        m_fLimiter = 1.0f;
        m_fOldLimiterGain = m_fLimiterGain;
    }
}
}
