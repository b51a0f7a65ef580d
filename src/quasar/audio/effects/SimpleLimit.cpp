/*
 * Measures the louder channel of each frame, derives a gain from it and applies that gain to sound
 * that has passed through a ring of m_iHold frames, so the gain starts to fall before the peak
 * comes out. When nothing exceeds the threshold and no earlier peak lingers, process only delays.
 */
#include "quasar/audio/effects/SimpleLimit.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

// After the given time 0.01 of a step is left: 1 ms at 44100 Hz is 44.1 frames, so the coefficient
// is about 0.901.
void SimpleLimit::FastEnvelope::setCoef() { m_dCoef = std::pow(0.01, 1000.0 / (m_dMilliseconds * m_dSampleRate)); }

SimpleLimit::SimpleLimit() { setAttack(1.0); }

void SimpleLimit::setThresh(double dDB)
{
    m_dThresholdDB = dDB;
    m_dThreshold = float(std::pow(10.0, dDB / 20.0));
}

void SimpleLimit::setAttack(double dMilliseconds)
{
    // process writes a whole block before it reads the delayed one, so both must fit in the ring:
    // 1023 + 1024 < 2048. The least is 1, as m_iHold is a divisor.
    m_iHold = std::clamp(int(dMilliseconds * 0.001 * getSampleRate()), 1, int(kRing) - kMaxFrames - 1);
    m_Attack.setTc(dMilliseconds);
    m_dInTime = std::pow(0.01, 1.0 / double(m_iHold));
}

void SimpleLimit::setSampleRate(double dSampleRate)
{
    m_Attack.setSampleRate(dSampleRate);
    m_Release.setSampleRate(dSampleRate);
}

void SimpleLimit::initRuntime()
{
    m_iHoldTimer = 0;
    m_dPeak = m_dLastPeak = m_dEnvelope = m_dThreshold;
    m_uWrite = 0;
    std::fill_n(&m_aRing[0][0], 2 * kRing, 0.0f);
    m_iSilence = m_iHold;
}

void SimpleLimit::computeGains(const float* pLeft, const float* pRight, int iFrames, float* pGains)
{
    const double dThreshold = m_dThreshold, dRelease = m_Release.getCoef();
    // After a change to a higher sample rate, the delay may be shorter than the attack
    const double dAttack = std::min(m_Attack.getCoef(), m_dInTime);
    const int iHold = m_iHold;
    double dPeak = m_dPeak, dLastPeak = m_dLastPeak, dEnvelope = m_dEnvelope;
    int iTimer = m_iHoldTimer;
    for (int i = 0; i < iFrames; ++i) {
        const float fPeak = std::max(std::abs(pLeft[i]), std::abs(pRight[i]));
        // Ignores NaN and huge samples
        const double dKey = fPeak > dThreshold && fPeak < 1e15f ? double(fPeak) : dThreshold;
        // With an m_iHold of 44, two stretches hold a peak for 45 to 88 frames, its own included,
        // so it still counts when it leaves the delay on the 45th.
        if (++iTimer >= iHold) {
            iTimer = 0;
            dLastPeak = std::exchange(dPeak, dThreshold);
        }
        // dKey is never below the threshold, so once peaks are forgotten exactly the threshold
        // remains, for which process tests.
        dPeak = std::max(dPeak, dKey);
        const double dHeld = std::max(dPeak, dLastPeak);
        dEnvelope = dHeld + (dHeld > dEnvelope ? dAttack : dRelease) * (dEnvelope - dHeld);
        pGains[i] = float(dThreshold / dEnvelope);
    }
    m_dPeak = dPeak;
    m_dLastPeak = dLastPeak;
    m_dEnvelope = dEnvelope;
    m_iHoldTimer = iTimer;
}

void SimpleLimit::process(float* pLeft, float* pRight, int iFrames)
{
    const float fLoudest = std::max(Vec::MaxMagnitude(pLeft, iFrames), Vec::MaxMagnitude(pRight, iFrames));
    // Nothing to limit and nothing left of earlier peaks: only the delay remains
    const bool bIdle =
        fLoudest <= m_dThreshold && std::max(m_dPeak, m_dLastPeak) == m_dThreshold && m_dEnvelope - m_dThreshold < 1e-9;
    alignas(32) float aGains[kMaxFrames];
    if (bIdle) {
        m_dEnvelope = m_dThreshold;
        // Moves the timer as computeGains would; both peaks are at the threshold, so there is
        // nothing to hand over.
        m_iHoldTimer = (m_iHoldTimer + iFrames) % m_iHold;
        if (fLoudest == 0.0f && m_iSilence >= m_iHold)
            return; // all that is delayed is silent, too
    } else {
        computeGains(pLeft, pRight, iFrames, aGains);
    }

    m_iSilence = fLoudest == 0.0f ? std::min(m_iSilence + iFrames, m_iHold) : 0;

    float* const apChannels[2] = { pLeft, pRight };
    for (int c = 0; c < 2; ++c) {
        float* const p = apChannels[c];
        float* const pRing = m_aRing[c];
        ForEachPiece(m_uWrite, iFrames,
                     [&](uint32_t uPlace, int i, int iCount) { std::copy_n(p + i, iCount, pRing + uPlace); });
        ForEachPiece(m_uWrite - uint32_t(m_iHold), iFrames,
                     [&](uint32_t uPlace, int i, int iCount) { std::copy_n(pRing + uPlace, iCount, p + i); });
        if (!bIdle)
            Vec::Mul(p, aGains, p, iFrames);
    }
    m_uWrite += uint32_t(iFrames);
}

// Calls f(place in the ring, frame of the block, frames) for the one or two pieces of the ring in which a block lies
template <class F> void SimpleLimit::ForEachPiece(uint32_t uFrom, int iFrames, F&& f)
{
    // 2048 divides 2^32, so the remainder stays right when m_uWrite overflows or m_iHold is
    // subtracted from 0: with 44 this gives 2004, and a block of 64 splits into 44 and 20.
    const uint32_t uPlace = uFrom % kRing;
    const int iFirst = std::min(iFrames, int(kRing - uPlace));
    f(uPlace, 0, iFirst);
    if (iFirst < iFrames)
        f(0, iFirst, iFrames - iFirst);
}
}
