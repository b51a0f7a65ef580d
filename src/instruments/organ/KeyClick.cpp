/*
 * Makes key clicks in two ways. CContactClick writes the path of one contact between two levels as
 * a ramp with hum and noise: Start sets it up, then Render continues it over successive blocks
 * until its frames are used up. CManualClick instead shapes noise from the caller with an envelope
 * that Press and Release steer, and Process adds the result to the buffer.
 */
#include "instruments/organ/KeyClick.h"
#include "dsp/oscillators/SineShape.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CContactClick::Start(const TContactClicks& clicks, float fVelocity, float fFrom, float fTo, int iContact,
                          float fFs)
{
    const bool bCloses = fTo > fFrom;
    const float s = std::min(clicks.m_fSensitivity, 1.0f), v = (1.0f - s) * 0.70866f + s * fVelocity;
    // Force shortens the move: at v = 0.5 about 55 % of the set length remains, at v = 1 about 10
    // %.
    m_iLength = m_iLeft = std::max(int32_t(float(clicks.m_iLength) * (1.0f - 0.9f * v)), 1);
    m_fFrom = fFrom;
    m_fChange = fTo - fFrom;
    const float fWeight = bCloses ? v * v : v, fLevel = bCloses ? clicks.m_fClosing : clicks.m_fOpening;
    // Contact 9 starts at -0.5, and Render holds its level at m_fFrom until the ramp passes 0.
    m_fStart = float(iContact) / -18.0f; // contacts with higher numbers begin further below, and move later
    m_fSlope = (2.0f * fWeight + 2.0f) / float(std::max(m_iLength - 1, 1));
    m_fNoise = fWeight * fLevel;
    m_uRandom = 1664525u * m_uRandom + 1013904223u;
    m_fHum = fWeight * fLevel * (bCloses ? 0.3f : 1.0f);
    m_iNoiseLength = std::max(int32_t(fFs / 44100.0f), 1);
    // The top five random bits give 0 to 31, so the hum lies between 400 and about 691 Hz.
    m_fHumStep = (400.0f + 9.375f * float(m_uRandom >> 27)) / fFs;
}

long CContactClick::Render(float* pLevels, long lStride, long lFrames)
{
    const int32_t n = int32_t(std::min(lFrames, long(m_iLeft))), iDone = m_iLength - m_iLeft, iHalf = m_iLength / 2;
    uint32_t u = m_uRandom;
    // Resumes a noise value that the last block left half held: with length 2 and 3 frames done,
    // one more frame is due.
    int32_t iNoiseLeft = iDone % m_iNoiseLength ? m_iNoiseLength - iDone % m_iNoiseLength : 0;
    for (int32_t i = 0; i < n; ++i) {
        const float fAt = float(iDone + i), fTurn = fAt * m_fHumStep + 0.25f, fPhase = fTurn - float(int32_t(fTurn));
        const float fHum = SineOfHalfTurns(0.5f - std::abs(2.0f * fPhase - 1.0f));
        if (iNoiseLeft-- == 0) {
            u = 1664525u * u + 1013904223u;
            iNoiseLeft = m_iNoiseLength - 1;
        }
        float f = m_fStart + m_fSlope * fAt + m_fHum * fHum + m_fNoise * float(int32_t(u)) * 0x1p-31f;
        // The ceiling falls in the second half: for noise 2 and length 100 it is 2 at frame 50 and
        // 1.5 at frame 75.
        if (m_fNoise > 1.0f && iDone + i >= iHalf) // louder than the tone itself, but not to the end
            f = std::min(f, m_fNoise + (1.0f - m_fNoise) * (fAt - float(iHalf)) / float(m_iLength - iHalf));
        pLevels[i * lStride] = m_fFrom + m_fChange * std::clamp(f, 0.0f, std::max(m_fNoise, 1.0f));
    }
    m_uRandom = u;
    m_iLeft -= n;
    return n;
}

CManualClick::CManualClick(float fFs) : m_fWeight(SmoothingWeight(1.0f, fFs)) {}

float CManualClick::Loudness(float fVelocity) const
{
    // The cap bounds x at about 0.118, so the velocity part reaches at most about 0.22, close to
    // the fixed 0.25.
    const float x = std::pow(std::min(fVelocity, 0.7f), 6.0f);
    return (1.0f - m_fVelocityAmount) * 0.25f + m_fVelocityAmount * (2.0f * x - x * x);
}

void CManualClick::Press(float fVelocity)
{
    m_bOn = m_bAttacks = true;
    // At least 1, because Process divides by it.
    m_iLeft = std::max(int32_t(fVelocity * m_fShortest + (1.0f - fVelocity) * m_fLongest), 1);
    m_fTarget = m_fOnLevel * Loudness(fVelocity);
}

void CManualClick::Release(float fVelocity)
{
    m_bOn = m_bAttacks = false;
    m_iLeft = std::max(int32_t(fVelocity * m_fShortest + (1.0f - fVelocity) * m_fLongest), 1);
    m_fTarget = m_fOffLevel * Loudness(fVelocity);
}

void CManualClick::Process(const float* pNoise, float* pInOut, long lFrames)
{
    float f = m_fLevel;
    for (long i = 0; i < lFrames; ++i) {
        if (m_bAttacks) {
            f += m_fWeight * (m_fTarget - f);
            // Smoothing only creeps towards the target, so 90 % counts as reached. The fall then
            // takes m_iLeft frames from there.
            if (f >= 0.9f * m_fTarget) {
                m_fFall = f / float(m_iLeft);
                m_bAttacks = false;
            }
        } else if (m_bOn) {
            f = std::max(f - m_fFall, 0.0f);
            m_iLeft = f > 0.0f ? m_iLeft : 0;
        } else {
            // After a release the level heads for the target while frames are left, then for zero.
            f += m_fWeight * ((m_iLeft > 0 ? m_fTarget : 0.0f) - f);
            m_iLeft = std::max(m_iLeft - 1, 0);
        }
        pInOut[i] += f * pNoise[i];
    }
    m_fLevel = f;
}
}
