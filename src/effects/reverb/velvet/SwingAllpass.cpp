#include "effects/reverb/velvet/SwingAllpass.h"
#include "dsp/CubicInterpolation.h"
#include <cmath>

void CSwingAllpass::Process(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain,
                            const TPlanShare<float>& share, const TSwing& swing, float fRange, const float* pIn,
                            float* pOut, long lFrames)
{
    if (swing.Rests())
        return RunAllpass(m_Line, uNow, lOld, lNow, fOldGain, fNewGain, share, pIn, pOut, lFrames);
    const bool bFades = lOld != lNow && share.Moves();
    const float fLargest = std::min(std::max(std::abs(swing.m_fFrom), std::abs(swing.From(lFrames).m_fFrom)), 1.0f);
    const auto nearest = [&](long lDelay) { return lDelay - long(std::ceil(fLargest * Range(lDelay, fRange))); };
    const long lStep =
        std::clamp((bFades ? std::min(nearest(lOld), nearest(lNow)) : nearest(lNow)) - 1, 1L, kMaxFrames);
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lStep);
        float aRead[kMaxFrames], aOld[kMaxFrames], aNew[kMaxFrames];
        Read(uNow + size_t(lDone), lNow, swing.From(lDone).Times(Range(lNow, fRange)), aRead, n);
        if (bFades) {
            Read(uNow + size_t(lDone), lOld, swing.From(lDone).Times(Range(lOld, fRange)), aOld, n);
            for (long i = 0; i < n; ++i)
                aRead[i] = share.Mix(aOld[i], aRead[i], lDone + i);
        }
        const bool bGlides = fOldGain != fNewGain && share.Moves();
        for (long i = 0; i < n; ++i) {
            const float g = bGlides ? share.Mix(fOldGain, fNewGain, lDone + i) : fNewGain;
            const float fIn = pIn[lDone + i], fOut = aRead[i] - g * fIn;
            aNew[i] = fIn + g * fOut;
            pOut[lDone + i] = fOut;
        }
        m_Line.Write(uNow + size_t(lDone), aNew, n);
    }
}

// Between the samples, in stretches that have the same neighbours
void CSwingAllpass::Read(size_t uNow, long lDelay, const TSwing& swing, float* pOut, long lFrames) const
{
    const float fTo = swing.From(lFrames - 1).m_fFrom;
    const long lFarthest = lDelay + long(std::ceil(std::max(swing.m_fFrom, fTo))) + 2;
    const long lSpan = lFarthest - lDelay - long(std::floor(std::min(swing.m_fFrom, fTo))) + 2;
    float aRead[kMaxFrames + long(kMaxSlope * float(kMaxFrames)) + 8];
    const float* const p = m_Line.Read(uNow, lFarthest, aRead, lFrames + lSpan);
    const float fStep = swing.m_fStep;
    for (long i = 0, n; i < lFrames; i += n) {
        const float fPlace = float(lFarthest - lDelay) - swing.From(i).m_fFrom; // frames behind p[i]
        const long k = long(fPlace);
        const float f = fPlace - float(k);
        n = lFrames - i;
        if (fStep != 0.0f)
            n = long(std::min((fStep > 0.0f ? f : f - 1.0f) / fStep, float(n - 1))) + 1;
        const float* const q = p + i + k;
        for (int32_t j = 0; j < int32_t(n); ++j)
            pOut[i + j] = Hermite(q[j - 1], q[j], q[j + 1], q[j + 2], f - fStep * float(j));
    }
}
