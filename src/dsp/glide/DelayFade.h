#pragma once
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Reads delayed streams; when the delay changes, the old and the new one cross-fade. Several streams may share one
// object: in each block call Begin, then Read for each stream, then End.
class CDelayFade
{
public:
    enum ECurve { kLinear, kEqualPower }; // equal power: for sounds that aren't correlated
    explicit CDelayFade(ECurve eCurve = kLinear) : m_eCurve(eCurve) {}

    void Reset(long lDelay) { m_lPlaying = m_lTo = lDelay; }
    void Begin(long lDelay, long lFadeFrames) // during a fade a further change waits until it is done
    {
        if (m_lPlaying == m_lTo && m_lTo != lDelay) {
            m_lTo = lDelay;
            m_lLength = std::max(lFadeFrames, 1L);
            m_lDone = 0;
        }
    }
    bool Fades() const { return m_lPlaying != m_lTo; }
    long Delay() const { return m_lTo; }
    long OldDelay() const { return m_lPlaying; }
    long ShorterDelay() const { return std::min(m_lTo, m_lPlaying); }

    // Answers the sound Delay() frames before pNew: a place in the stream, or during a fade pFaded, which then holds
    // both delays' sound
    const float* Read(const float* pNew, float* pFaded, long lFrames) const
    {
        if (!Fades())
            return pNew - m_lTo;
        Mix(pNew - m_lPlaying, pNew - m_lTo, pFaded, lFrames);
        return pFaded;
    }
    // Cross-fades between what was made from the stream with the old delay and with the new one. pOut may be pTo.
    void Mix(const float* pOld, const float* pTo, float* pOut, long lFrames) const
    {
        const float fStep = 1.0f / float(m_lLength);
        const long lFading = std::min(lFrames, m_lLength - m_lDone);
        if (m_eCurve == kLinear)
            for (long i = 0; i < lFading; ++i)
                pOut[i] = pOld[i] + fStep * float(m_lDone + i) * (pTo[i] - pOld[i]);
        else
            for (long i = 0; i < lFading; ++i) {
                const float f = fStep * float(m_lDone + i), g = 1.0f - f; // g^2 (1 + 2f) + f^2 (1 + 2g) is 1
                pOut[i] = g * std::sqrt(1.0f + 2.0f * f) * pOld[i] + f * std::sqrt(1.0f + 2.0f * g) * pTo[i];
            }
        if (pOut != pTo)
            std::copy_n(pTo + lFading, lFrames - lFading, pOut + lFading);
    }
    void End(long lFrames)
    {
        m_lDone += lFrames;
        if (m_lDone >= m_lLength)
            m_lPlaying = m_lTo;
    }

private:
    ECurve m_eCurve;
    long m_lPlaying = 0, m_lTo = 0, m_lLength = 1, m_lDone = 0;
};
}
