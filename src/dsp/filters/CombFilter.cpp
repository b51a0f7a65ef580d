#include "dsp/filters/CombFilter.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <map>
#include <mutex>
#include <stdexcept>

inline namespace vxdsp {

std::shared_ptr<const float[]> CCombFilter::DelayCurve(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::map<float, std::weak_ptr<const float[]>>> s_Curves; // the last comb of a rate frees its curve

    const std::lock_guard<std::mutex> lock(s_Mutex);
    auto& pShared = (*s_Curves)[fFs];
    if (auto pCurve = pShared.lock())
        return pCurve;
    std::shared_ptr<float[]> pCurve(new float[kCurveSize]);
    for (long i = 0; i < kCurveSize; ++i)
        pCurve[i] = fFs / std::min(20.0f * std::pow(10.0f, 3.0f * float(i) / float(kCurveSize - 1)), 0.5f * fFs);
    pShared = pCurve;
    return pCurve;
}

CCombFilter::CCombFilter(CProcData& procData)
    : CGen(procData), m_pCurve(DelayCurve(procData.m_fFs)),
      m_vLine(std::bit_ceil(size_t(std::max(m_pCurve[0], 1.0f)) + 4)), m_vDelay(size_t(procData.m_lMaxFrames))
{
    if (procData.m_lMaxFrames < 1)
        throw std::invalid_argument("buffer size required");
}

void CCombFilter::Reset()
{
    m_fMixNow = m_fMix;
    m_fFeedbackNow = m_fFeedback;
    m_lWrite = 0;
    m_vLine.Clear();
    m_bLineClear = true;
}

void CCombFilter::Process()
{
    const long lFrames = m_pProcData.m_lFrames, lMask = long(m_vLine.size()) - 1;
    const float fMixTo = m_fMix, fFeedbackTo = m_fFeedback;
    if (fMixTo == 0.0f && m_fMixNow < 1e-5f) {
        if (!m_bLineClear) // or it would play old sound when the mix comes up again
            m_vLine.Clear();
        m_bLineClear = true;
        Vec::Copy(m_pIn, m_pOut, (unsigned long)lFrames);
        return;
    }
    m_bLineClear = false;
    Vec::TableLookup(m_pMod, float(kCurveSize), 0.0f, m_pCurve.get(), kCurveSize, m_vDelay.data(),
                     (unsigned long)lFrames);

    float* pLine = m_vLine.data();
    float fMix = m_fMixNow, fFeedback = m_fFeedbackNow, fSum = 0.0f;
    long lWrite = m_lWrite;
    for (long i = 0; i < lFrames; ++i) {
        // r is the later of the two frames around the delay plus 1
        const long lDelay = long(m_vDelay[i]) + 1, r = lWrite - lDelay;
        const float d = Lagrange(pLine[(r - 2) & lMask], pLine[(r - 1) & lMask], pLine[r & lMask],
                                 pLine[(r + 1) & lMask], float(lDelay) - m_vDelay[i]);
        fMix += 0.001f * (fMixTo - fMix + 1e-10f);
        fFeedback += 0.001f * (fFeedbackTo - fFeedback + 1e-10f);
        const float u = m_pIn[i] + 1e-10f, fNew = u + fFeedback * d;
        m_pOut[i] = u + fMix * (d - u);
        pLine[lWrite & lMask] = fNew;
        fSum += fNew;
        ++lWrite;
    }
    m_fMixNow = fMix;
    m_fFeedbackNow = fFeedback;
    m_lWrite = lWrite & lMask;
    if (!std::isfinite(fSum)) // NaN and infinity would go round for ever
        m_vLine.Clear();
}
}
