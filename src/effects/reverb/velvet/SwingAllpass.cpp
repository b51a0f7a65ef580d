#include "effects/reverb/velvet/SwingAllpass.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Lanes.h"
#include <cmath>
#include <cstring>

// Lanes of frames, or a single one
template <class V> static V Load(const float* p)
{
    V v;
    std::memcpy(&v, p, sizeof(V));
    return v;
}
template <class V> static void Store(float* p, V v) { std::memcpy(p, &v, sizeof(V)); }

void CSwingAllpass::Process(size_t uNow, long lOld, long lNow, float fOldGain, float fNewGain,
                            const TPlanShare<float>& share, const TSwing& swing, float fRange, const float* pIn,
                            float* pOut, long lFrames)
{
    if (swing.Rests())
        return RunAllpass(m_Line, uNow, lOld, lNow, fOldGain, fNewGain, share, pIn, pOut, lFrames);
    const bool bFades = share.Moves() && (lOld != lNow || fOldGain != fNewGain);
    const float fLargest = std::min(std::max(std::abs(swing.m_fFrom), std::abs(swing.From(lFrames).m_fFrom)), 1.0f);
    const auto nearest = [&](long lDelay) { return lDelay - long(fLargest * Range(lDelay, fRange)) - 1; };
    long lStep = std::clamp((bFades ? std::min(nearest(lOld), nearest(lNow)) : nearest(lNow)) - 1, 1L, kMaxFrames);
    if (lStep > 8)
        lStep &= -8;
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lStep);
        const size_t uThen = uNow + size_t(lDone);
        const TSwing now = swing.From(lDone).Times(Range(lNow, fRange)),
                     old = swing.From(lDone).Times(Range(lOld, fRange));
        const auto step = [&](auto in, auto read, auto gain, float* pNew, long i) {
            const auto out = read - gain * in;
            Store(pNew + i, in + gain * out);
            Store(pOut + lDone + i, out);
        };
        m_Line.Fill(uThen, n, [&](float* pNew) {
            if (!bFades)
                return Read(uThen, lNow, now, n, [&](long i, auto read) {
                    step(Load<decltype(read)>(pIn + lDone + i), read, fNewGain, pNew, i);
                });
            float aNow[kMaxFrames], aOld[kMaxFrames];
            Read(uThen, lNow, now, n, [&](long i, auto read) { Store(aNow + i, read); });
            Read(uThen, lOld, old, n, [&](long i, auto read) { Store(aOld + i, read); });
            for (long i = 0; i < n; ++i)
                step(pIn[lDone + i], share.Mix(aOld[i], aNow[i], lDone + i), share.Mix(fOldGain, fNewGain, lDone + i),
                     pNew, i);
        });
    }
}

// Between the samples, in stretches that have the same neighbours. Tells hear(i, sound) of eight frames or a single
// one.
template <class F> void CSwingAllpass::Read(size_t uNow, long lDelay, const TSwing& swing, long lFrames, F&& hear) const
{
    const float fStep = swing.m_fStep;
    for (long i = 0, lEnd; i < lFrames; i = lEnd) {
        const float fPlace = -swing.From(i).m_fFrom, fBefore = std::floor(fPlace), f = fPlace - fBefore;
        lEnd = lFrames;
        if (const float fLast = f - fStep * float(int(lFrames - 1 - i)); fLast < 0.0f || fLast >= 1.0f)
            lEnd = i + long(std::min((fStep > 0.0f ? f : f - 1.0f) / fStep, float(int(lFrames - 1 - i)))) + 1;
        float aRead[kMaxFrames + 3];
        const float* const p = m_Line.Read(uNow + size_t(i), lDelay + 1 - long(fBefore), aRead, lEnd - i + 3) - i;
        for (TFloat8 v = f - fStep * (kCountTo8 - 1.0f); i + 8 <= lEnd; i += 8, v -= 8.0f * fStep)
            hear(i, Hermite(Load8(p + i), Load8(p + i + 1), Load8(p + i + 2), Load8(p + i + 3), v));
        for (; i < lEnd; ++i)
            hear(i, Hermite(p[i], p[i + 1], p[i + 2], p[i + 3], -swing.From(i).m_fFrom - fBefore));
    }
}
