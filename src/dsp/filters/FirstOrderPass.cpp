/*
 * Turns a frequency, an order and a glide time into a chain of equal first-order sections and runs
 * audio through it. Coefficients moves the corner so that the sections together meet the set
 * frequency, and publishes it as a target. OnProcess picks up the newest target and glides towards
 * it block by block. FrequencyResponse works from the corner and order that Coefficients keeps, so
 * it shows the target, not the present state of the glide.
 */
#include "dsp/filters/FirstOrderPass.h"
#include "dsp/RangeCheck.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up
static constexpr int kMaxOrder = 12, kPairs = kMaxOrder / 2;

// Ratio between the corner of the sections and that of the whole, by their number: about 1 / sqrt(2^(1/n) - 1)
static constexpr float kCorner[kMaxOrder] = { 1.0f,  1.55f, 1.95f, 2.3f,  2.55f, 2.83f,
                                              3.05f, 3.26f, 3.47f, 3.65f, 3.82f, 4.0f };
static constexpr float kHighPassCorner12 = 4.1f;

CFirstOrderPass::CFirstOrderPass(float fFs, long lInputs, long lOutputs, bool bHighPass)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_bHighPass(bHighPass),
      m_ProcData(kMaxFrames, fFs, 0.0004f),
      m_Chain(int(std::min(lInputs, lOutputs)), kPairs + 1, m_ProcData, true, false)
{
    for (int b = 0; b <= kPairs; ++b) {
        m_Chain.SetActive(-1, b, false, false);
        m_Chain.SetAiBi(-1, b, 2.0f, 1.0f, false);
        m_Chain.SetType(-1, b,
                        b < kPairs ? (bHighPass ? eBQHighPass : eBQLowPass) : (bHighPass ? eBQHighPass1 : eBQLowPass1),
                        true);
    }
}

long CFirstOrderPass::Coefficients(float fFreq, float fOrder, float fTime)
{
    if (fFreq == m_aLast[0] && fOrder == m_aLast[1] && fTime == m_aLast[2])
        return 0;
    // Kept as they came in, before any clamping, so that a repeated out-of-range value counts as
    // unchanged too.
    m_aLast[0] = fFreq;
    m_aLast[1] = fOrder;
    m_aLast[2] = fTime;
    if (m_lPosition == 0)
        fTime = 0.0f;
    CRangeCheck clamp;
    const double dNyquist = 0.5 * m_fFs;
    const double F = std::min(double(clamp(fFreq, 20.0f, 20000.0f)), 0.98 * dNyquist);
    const int iOrder = int(clamp(fOrder, 1.0f, float(kMaxOrder)));
    const float fSeconds = 0.001f * clamp(fTime, 10.0f, 50000.0f);

    // The correction fades out towards Nyquist, where the bilinear transform squeezes all frequencies together
    const double dCorner = m_bHighPass && iOrder == kMaxOrder ? kHighPassCorner12 : kCorner[iOrder - 1];
    double dFreq;
    if (m_bHighPass) {
        // The divisor falls from the full correction at 0 Hz to 1 at Nyquist. Order 2 at 1200 Hz,
        // Nyquist 24000: 1 + 0.55 * 0.95 = 1.5225, a corner of about 788 Hz.
        dFreq = F / (1.0 + (dCorner - 1.0) * (1.0 - F / dNyquist));
    } else {
        // Order 2 at 12500 Hz, Nyquist 24000: the fade is 0.5, the factor 1 + 0.55 * 0.25 =
        // 1.1375, the corner about 14219 Hz.
        const double dFade = F < 1000.0 ? 1.0 : (F - dNyquist) / (1000.0 - dNyquist);
        dFreq = F * (1.0 + (dCorner - 1.0) * dFade * dFade);
    }
    m_fSectionFreq = float(dFreq);
    m_iOrder = iOrder;
    // The steeper the filter, the sooner it arrives
    const float fConstant = std::max(2.0f * fSeconds / float(std::max(iOrder, 2)), 0.01f);
    // After 4.6 time constants about 1 % of the way is left, which the glide's last block jumps.
    m_Target.Publish({ float(dFreq), iOrder, 1.0f / (m_fFs * fConstant), long(fConstant * 4.6f * m_fFs) });
    return clamp.Status();
}

long CFirstOrderPass::FrequencyResponse(float* pIn, float* pOut, float* pfSinCos, long lCount)
{
    const int iOrder = m_iOrder; // 0 before the first design
    const double K = 1.0 / std::tan(M_PI * std::clamp(double(m_fSectionFreq / m_fFs), 1e-7, 0.49));
    const double a = m_bHighPass ? K / (K + 1.0) : 1.0 / (K + 1.0), b = (1.0 - K) / (1.0 + K);
    for (long i = 0; i < lCount; ++i) {
        const double s = pfSinCos[i], c = m_bHighPass ? -pfSinCos[lCount + i] : pfSinCos[lCount + i],
                     d = b + pfSinCos[lCount + i];
        // Squared magnitude of one bilinear section; the high pass differs in the numerator by the
        // cosine's sign. Hence half the order as exponent below, and order 0 leaves pIn as it is.
        const double dPower = a * a * (s * s + (1.0 + c) * (1.0 + c)) / (s * s + d * d);
        pOut[i] = pIn[i] * float(std::pow(dPower, 0.5 * iOrder));
    }
    return 0;
}

void CFirstOrderPass::Reset()
{
    m_bJump = true;
    m_Chain.Reset();
}

void CFirstOrderPass::SetSections(int iOrder, float fFreq)
{
    for (int b = 0; b <= kPairs; ++b) {
        // Order 5 runs bands 0 and 1 as pairs and band 6 as the single section.
        const bool bOn = b < kPairs ? b < iOrder / 2 : iOrder % 2 == 1;
        if (bOn)
            m_Chain.SetFrequency(-1, b, fFreq, true);
        m_Chain.SetActive(-1, b, bOn, false);
    }
}

long CFirstOrderPass::OnProcess(TProcessInfo* pInfo)
{
    const bool bNew = m_Target.HasNew();
    const TTarget& target = m_Target.Latest();
    if (bNew)
        m_lGlideLeft = target.m_lGlide;
    // Must follow the pick-up of a new target, which would otherwise start its glide again after a
    // reset.
    if (m_bJump && m_bJump.Exchange(false))
        m_lGlideLeft = 0;
    float fFreq = target.m_fFreq;
    if (m_lGlideLeft > pInfo->m_lFrames) // the chain draws the line between the blocks
        fFreq -= (target.m_fFreq - m_fFreq) * std::exp(-target.m_fRate * float(pInfo->m_lFrames));
    m_lGlideLeft = std::max(m_lGlideLeft - pInfo->m_lFrames, 0L);
    if (fFreq != m_fFreq || target.m_iOrder != m_iRunningOrder)
        SetSections(target.m_iOrder, fFreq);
    m_fFreq = fFreq;
    m_iRunningOrder = target.m_iOrder;

    Node_Processing(pInfo, m_ProcData, m_Chain);
    return pInfo->m_lFrames;
}
}
