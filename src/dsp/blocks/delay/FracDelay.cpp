/*
 * Each sample goes into a ring that is written downwards; the output is read at a whole-sample tap
 * and passes an allpass that adds the fraction. SetDelay splits a length into tap and coefficient
 * and installs them at once, or leaves them to ReadFading, which blends towards them and installs
 * them when the fade ends. After Forget, BeginBlock has to prepare the cells that the next samples
 * touch.
 */
#include "dsp/blocks/delay/FracDelay.h"
#include "platform/Memory.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

CFracDelay::CFracDelay(long lLength) : m_Ring(std::bit_ceil(size_t(std::max(lLength, 2L)))), m_uMask(m_Ring.size() - 1)
{
    SetDelay(float(lLength - 1), 0);
}

void CFracDelay::SetDelay(float fSamples, long lFadeFrames)
{
    if (m_bFading && lFadeFrames > 0) { // a second fade from the middle of the first would click
        m_fNextDelay = fSamples;
        m_lNextFade = lFadeFrames;
        return;
    }
    m_fNewDelay = std::clamp(fSamples, 0.1f, GetMaxDelay());
    m_lNewTap = long(m_fNewDelay);
    float fFraction = m_fNewDelay - float(m_lNewTap);
    // A delay of 5.05 becomes tap 4 with fraction 1.05 and coefficient -0.05 / 2.05, about -0.024;
    // 5.5 keeps tap 5 and gets 0.5 / 1.5, about 0.333.
    if (fFraction < 0.1f) { // keeps the allpass away from ringing at Nyquist
        --m_lNewTap;
        fFraction += 1.0f;
    }
    m_fNewCoeff = (1.0f - fFraction) / (1.0f + fFraction);
    m_fNextDelay = -1.0f;
    if (lFadeFrames > 0) {
        m_bFading = true;
        m_lFade = lFadeFrames;
        m_lFadePos = 0;
        m_fNewState = m_fState;
        return;
    }
    m_bFading = false;
    m_lTap = m_lNewTap;
    m_fDelay = m_fNewDelay;
    if (m_fCoeff != m_fNewCoeff) {
        m_fCoeff = m_fNewCoeff;
        ClearOld(m_lTap, 1);
        // For a constant input f the state s settles where s = f - c * s, which is f / (1 + c);
        // the output c * s + s is then f again.
        m_fState = Tap(m_lTap + 1) / (1.0f + m_fCoeff); // a constant signal goes on without a step
    }
}

void CFracDelay::SetMaxDelay(long lSamples)
{
    const size_t uOld = m_uMask + 1, uNew = std::min(std::bit_ceil(size_t(std::max(lSamples, 0L)) + 2), m_Ring.size());
    if (uNew == uOld)
        return;
    float* const pRing = m_Ring.Use(0, m_Ring.size());
    // With the newest sample in cell 0, shrinking cuts off only the oldest ones, and writing goes
    // on at uNew - 1, which is next to cell 0 round the ring.
    std::rotate(pRing, pRing + m_uWrite + 1, pRing + uOld); // the newest first
    if (uNew > uOld)
        std::fill(pRing + uOld, pRing + uNew, 0.0f);
    m_uWrite = m_uMask = uNew - 1;
    if (std::max(m_fDelay, m_fNewDelay) > GetMaxDelay())
        SetDelay(m_fNewDelay, 0);
}

void CFracDelay::Reset()
{
    Forget();
    m_Ring.Use(0, m_Ring.size());
}

// What the next lFrames samples write, or read lAgo samples behind that
void CFracDelay::ClearOld(long lAgo, long lFrames)
{
    // The range may wrap: with 8 cells, write index 1, lAgo 0 and 2 frames it is cell 7, then
    // cells 0 to 2.
    const size_t uSize = m_uMask + 1, uFrom = (m_uWrite + size_t(lAgo - lFrames)) & m_uMask,
                 uCount = std::min(size_t(lFrames) + 2, uSize), uFirst = std::min(uCount, uSize - uFrom);
    m_Ring.Use(uFrom, uFirst);
    m_Ring.Use(0, uCount - uFirst);
}

void CFracDelay::BeginBlock(long lFrames)
{
    if (m_Ring.HasOld())
        for (long lTap : { 0L, m_lTap, m_lNewTap, long(std::clamp(m_fNextDelay, 0.0f, GetMaxDelay())) })
            ClearOld(lTap, lFrames + 1); // the next delay's tap may be one sample nearer
}

void CFracDelay::Forget()
{
    m_Ring.Clear();
    m_uWrite = 0;
    m_fState = m_fNewState = 0.0f;
    if (m_bFading) {
        m_bFading = false;
        SetDelay(m_fNextDelay >= 0.0f ? m_fNextDelay : m_fNewDelay, 0);
    }
}

void CFracDelay::PreloadAPInput(float f)
{
    m_fState = m_fNewState = f / (1.0f + m_fCoeff);
    m_bFading = false;
}

void CFracDelay::TickleMemory() const { TickleMemoryRange(m_Ring.data(), m_Ring.size() * sizeof(float)); }

float CFracDelay::ReadFading()
{
    // In a fade of 100 frames the tap blends during the first 80, and the new allpass comes in
    // from frame 50 with 1/50 to frame 99 with 50/50, so that nothing jumps when the new values
    // are installed.
    const long lTapFade = m_lFade * 4 / 5, lWait = m_lFade / 2;
    float f = Tap(m_lNewTap);
    if (m_lFadePos < lTapFade) {
        const float fOld = Tap(m_lTap);
        f = fOld + float(m_lFadePos) / float(lTapFade) * (f - fOld);
    }
    const float fMix = m_lFadePos < lWait ? 0.0f : float(m_lFadePos - lWait + 1) / float(m_lFade - lWait);
    const float fOut = (1.0f - fMix) * Allpass(f, m_fCoeff, m_fState) + fMix * Allpass(f, m_fNewCoeff, m_fNewState);
    if (++m_lFadePos >= m_lFade) {
        m_bFading = false;
        m_lTap = m_lNewTap;
        m_fDelay = m_fNewDelay;
        m_fCoeff = m_fNewCoeff;
        m_fState = m_fNewState;
        if (m_fNextDelay >= 0.0f)
            SetDelay(m_fNextDelay, m_lNextFade);
    }
    return fOut;
}

void CFracDelay::AddDisplacement(float* pShape, long lCount)
{
    for (long i = 0; i < lCount; ++i) {
        m_Ring.data()[(m_uWrite + 1 + size_t(i)) & m_uMask] += pShape[i];
        m_Ring.data()[(m_uWrite + 1 + size_t(m_lTap - i)) & m_uMask] -= pShape[i];
    }
}
}
