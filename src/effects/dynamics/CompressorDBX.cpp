/*
 * Turns the level of a side chain into gains. The detector writes its voltage into m_pGains, an
 * offset moves the threshold to 0 dB, and the curve then replaces each voltage by a gain in the
 * same buffer. A change of ratio or knee computes a new table aside, which a later block takes
 * over. Gain() is the one formula behind the table, the drawn curve and the search for a detector
 * level, so these agree.
 */
#include "effects/dynamics/CompressorDBX.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <cmath>

inline namespace vxdsp {

CCompressorDBX::CdbxGainRedCurve::CdbxGainRedCurve(CProcData& procData, float fMinDb, float fMaxDb, float fVoltsPerDb)
    : CHermiteTableLookUp(procData, kPoints, 1), m_fMin(fMinDb), m_fMax(fMaxDb), m_fScale(1.0f / (fMaxDb * fVoltsPerDb))
{
    CalcCurve();
}

// The last of the points lies one step below the highest level
float CCompressorDBX::CdbxGainRedCurve::Gain(float fDb) const
{
    const double dPoint = std::clamp((double(fDb) / m_fMax + 1.0) * 0.5 * (kPoints - 1), 0.0, kPoints - 1.0),
                 dKnee = m_fKnee;
    // Far above 0 dB the reduction comes near (1 - 1/ratio) * x dB, far below it is almost none.
    // With ratio 2 and knee 0.37, x = 20 gives about 10 dB and x = 0 about 1.9 dB. Ratio 1 gives
    // gain 1 throughout.
    const double dBend = (1.0 - 1.0 / m_fRatio) * dKnee, x = m_fMin + double(m_fMax - m_fMin) * dPoint / kPoints;
    return float(
        std::pow(10.0, (std::log1p(std::exp(dBend * m_fMin)) - std::log1p(std::exp(dBend * x))) / (20.0 * dKnee)));
}

void CCompressorDBX::CdbxGainRedCurve::CalcCurve()
{
    m_Gains.Update([this] {
        std::array<float, kPoints> aGains;
        for (int i = 0; i < kPoints; ++i)
            aGains[i] = Gain(m_fMax * (2.0f * float(i) / float(kPoints - 1) - 1.0f));
        return aGains;
    });
}

void CCompressorDBX::CdbxGainRedCurve::Process()
{
    if (m_Gains.HasNew()) {
        int iSize;
        Vec::Copy(m_Gains.Latest().data(), Table(iSize, 0), kPoints);
        FinalizeTable();
    }
    Vec::Scale(m_pInput, m_fScale, m_pInput, Vec::TLen(m_pProcData.m_lFrames));
    CHermiteTableLookUp::Process();
}

CCompressorDBX::CCompressorDBX(CProcData& procData, bool bFixedKnee)
    : CCompressorBase(procData), m_Curve(procData, -50.0f, 50.0f, CRmsLevelDetector::Sensivity()), m_Detector(procData),
      m_bFixedKnee(bFixedKnee)
{
    m_fReleaseMs = 100.0f; // only for the limiter
    CalcRelease();
}

long CCompressorDBX::Coefficients(long lIndex, float fValue)
{
    switch (lIndex) {
    case kThresholdDb: m_fOffset = -fValue * CRmsLevelDetector::Sensivity(); break;
    case kRatio:
        m_Curve.m_fRatio = fValue;
        m_Curve.CalcCurve();
        break;
    case kKnee:
        // 0 gives 2.72, 0.5 gives 1 and 1 gives 0.37; a fixed knee stays at 0.37 whatever is sent.
        m_Curve.m_fKnee = std::exp(m_bFixedKnee ? -1.0f : 1.0f - 2.0f * fValue);
        m_Curve.CalcCurve();
        break;
    default: SetCommonCoefficient(lIndex, fValue); break;
    }
    CalcAutoGain();
    m_bSmooth = true;
    return 0;
}

void CCompressorDBX::SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp)
{
    TakeOver(fGain, fAutoGain, fMakeUp);
    float fLow = -50.0f, fHigh = 50.0f; // searches the level that has this gain
    // The gain falls as the level rises, so a gain that is still too large moves the lower end up.
    // Twelve halvings of 100 dB leave about 0.02 dB; gain 1 ends at -50.
    for (int i = 0; i < 12; ++i) {
        const float fMiddle = 0.5f * (fLow + fHigh);
        (m_Curve.Gain(fMiddle) > fGain ? fLow : fHigh) = fMiddle;
    }
    // Takes the threshold back out: at -20, a curve level of 10 is a detector level of -10 dB.
    m_Detector.SetLevel(fLow - m_fOffset / CRmsLevelDetector::Sensivity());
}

void CCompressorDBX::OnReset()
{
    ResetMeters();
    m_Detector.Reset();
}

void CCompressorDBX::Process()
{
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    if (!uFrames)
        return;
    m_Detector.SetInput(m_pSideChain);
    m_Detector.SetOutput(m_pGains);
    m_Detector.Process();
    Vec::AddScalar(m_pGains, m_fOffset, m_pGains, uFrames);
    m_Curve.SetInput(m_pGains);
    m_Curve.SetOutput(m_pGains);
    m_Curve.Process();
    // Read before the limiter runs, so this minimum is the compressor's own.
    MeterBlock(Vec::MinValue(m_pGains, uFrames));
    if (m_bLimiter)
        ProcessLimiter();
    FinishBlock();
}

void CCompressorDBX::GainRedCurve(float* pGains, float* pLevels, long lCount)
{
    for (long i = 0; i < lCount; ++i)
        pGains[i] = Scale(lCount) * m_Curve.Gain(20.0f * std::log10(std::clamp(pLevels[i], 1e-6f, 1e6f)) +
                                                 m_fOffset / CRmsLevelDetector::Sensivity());
    if (m_bLimiter && lCount != 1)
        LimiterGainRedCurve(pGains, pLevels, lCount);
}
}
