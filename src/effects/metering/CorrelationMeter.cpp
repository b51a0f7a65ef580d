/*
 * Keeps three decaying sums, the energy of each channel and their cross product, and derives the
 * correlation and the balance from them. The setters turn times into weights per sample, which
 * Process reads once per block. Restarts are requested through flags, and TakeRestarts carries
 * them out before Process loads its state, so the sums do not change under a running loop.
 */
#include "effects/metering/CorrelationMeter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Hold tests for this value before it counts down, so such a hold never runs out.
static constexpr long kForEver = 0x7FFFFFFFFFFFFFFF;

CCorrelationMeter::CCorrelationMeter(CProcData& procData) : CGen(procData), m_pLeft(m_pNullBuf), m_pRight(m_pNullBuf)
{
    SetRMSDecay(400.0f);
    SetHoldTime(600.0f);
    SetHoldDecay(800.0f);
}

void CCorrelationMeter::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel == 0)
        m_pLeft = In(pBuffer);
    else if (lChannel == 1)
        m_pRight = In(pBuffer);
}

static float DecayOver(float fMilliseconds, float fFs) // to a tenth
{
    // At 48000 Hz, 400 ms are 19200 samples, so the weight is 10^(-1/19200), about 0.99988, and
    // 19200 such steps leave a tenth. The lower limit keeps a time of 0 from dividing by zero.
    return std::pow(10.0f, -1000.0f / (fFs * std::max(fMilliseconds, 1e-3f)));
}
void CCorrelationMeter::SetRMSDecay(float fMilliseconds) { m_fDecay = DecayOver(fMilliseconds, m_pProcData.m_fFs); }
void CCorrelationMeter::SetHoldDecay(float fMilliseconds)
{
    m_fRelease = 1.0f - DecayOver(fMilliseconds, m_pProcData.m_fFs);
}
void CCorrelationMeter::SetHoldTime(float fMilliseconds)
{
    const double d = double(m_pProcData.m_fFs) * 0.001 * double(fMilliseconds);
    // 600 ms at 48000 Hz give 28800 frames. Negative, NaN and huge times fail the test, which also
    // keeps the conversion to long within range.
    m_lHold = d >= 0.0 && d < 9e18 ? long(d) : kForEver;
}

void CCorrelationMeter::Reset()
{
    m_bRestart = m_bRestartHold = true;
    TakeRestarts();
}
void CCorrelationMeter::ResetNoProcess()
{
    m_fNow = m_fHoldMin = m_fHoldMax = 0.0f; // for the display; the sums follow with the next block
    m_bRestart.Exchange(true);
}

void CCorrelationMeter::TakeRestarts()
{
    const bool bRestart = m_bRestart.Take();
    if (bRestart) {
        // With energies of 1 and no cross product the correlation starts at 0 and drifts to the
        // measured value; from empty sums, the first loud sample would throw it to 1 or -1.
        m_fLeft = m_fRight = 1.0f;
        m_fCross = m_fNow = 0.0f;
    }
    // Comes after m_fNow is cleared, so that after a full restart the extremes begin at 0 and not
    // at the old reading.
    if (bRestart || m_bRestartHold) {
        m_lLeftMin = m_lLeftMax = m_lHold;
        m_fHoldMin = m_fHoldMax = m_fNow;
    }
    if (m_bRestartHold) { // a pause keeps the lowest value
        m_fLongTimeMin = m_fNow;
        m_bRestartHold.Exchange(false);
    }
}

// A held extreme that the value passes is held anew; when its time is over it moves to the value
static inline void Hold(float& fHeld, long& lLeft, bool bPassed, float fValue, long lHold, float fRelease)
{
    if (bPassed) {
        fHeld = fValue;
        lLeft = lHold;
    } else if (lHold != kForEver && lLeft-- <= 1) {
        fHeld += fRelease * (fValue - fHeld) + 1e-10f;
    }
}

void CCorrelationMeter::Process()
{
    if (!GetUsed())
        return;
    TakeRestarts();
    const long lFrames = m_pProcData.m_lFrames, lHold = m_lHold;
    const float fDecay = m_fDecay, fRelease = m_fRelease;
    float fLeft = m_fLeft, fRight = m_fRight, fCross = m_fCross, fNow = m_fNow;
    const auto add = [&](long i) {
        fLeft = fDecay * fLeft + m_pLeft[i] * m_pLeft[i];
        fRight = fDecay * fRight + m_pRight[i] * m_pRight[i];
        fCross = fDecay * fCross + m_pLeft[i] * m_pRight[i];
    };
    const auto correlation = [&] {
        const float fEnergies = fLeft * fRight;
        // Gives the squared correlation with its sign: energies 4 and 1 with a cross product of -1
        // give -0.25, which Root turns into -0.5. Near silence counts as 0 instead of dividing by
        // almost nothing.
        return fEnergies > 1e-10f ? fCross * std::abs(fCross) / fEnergies : 0.0f;
    };
    // Extremes need the correlation at each sample; without them it is enough to work it out once,
    // at the end of the block.
    if (m_bHolds) {
        float fMin = m_fHoldMin, fMax = m_fHoldMax, fLongTimeMin = m_fLongTimeMin;
        // A hold time that was shortened meanwhile also cuts the holds already running.
        long lLeftMin = std::min(m_lLeftMin, lHold), lLeftMax = std::min(m_lLeftMax, lHold);
        for (long i = 0; i < lFrames; ++i) {
            add(i);
            fNow = correlation();
            fLongTimeMin = std::min(fLongTimeMin, fNow);
            Hold(fMin, lLeftMin, fNow < fMin, fNow, lHold, fRelease);
            Hold(fMax, lLeftMax, fNow > fMax, fNow, lHold, fRelease);
        }
        m_fHoldMin = fMin;
        m_fHoldMax = fMax;
        m_fLongTimeMin = fLongTimeMin;
        m_lLeftMin = lLeftMin;
        m_lLeftMax = lLeftMax;
    } else {
        for (long i = 0; i < lFrames; ++i)
            add(i);
        fNow = correlation();
    }
    if (!std::isfinite(fLeft + fRight + fCross + fNow)) { // one NaN or infinite sample must not stay
        m_bRestart = true;
        return TakeRestarts();
    }
    m_fLeft = fLeft;
    m_fRight = fRight;
    m_fCross = fCross;
    m_fNow = fNow;
}

float CCorrelationMeter::Root(float f) { return f >= 0.0f ? std::sqrt(f) : -std::sqrt(-f); }

float CCorrelationMeter::GetBalance() const
{
    const float fEnergy = GetEnergy();
    if (!(fEnergy > 0.0f))
        return 0.0f;
    // Energies of 1 left and 3 right give 0.5, and the signed square makes that 0.25.
    const float f = 2.0f * m_fRight / fEnergy - 1.0f;
    return f * std::abs(f);
}

float CCorrelationMeter::GetCorrForBalance() const
{
    const float f = GetCorrelation(), fSide = std::abs(GetBalance());
    // The last hundredth blends towards 1: at a side of 0.995 a correlation of 0 becomes about
    // 0.5.
    return fSide > 0.99f ? f + (1.0f - f) * (fSide - 0.99f) * (1.0f / (1.0f - 0.99f)) : f;
}
}
