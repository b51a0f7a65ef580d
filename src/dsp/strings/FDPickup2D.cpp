/*
 * Turns the displacements that the pickup has read into sound, in place: each becomes a field
 * strength, and the output is its change from frame to frame. The last displacement is carried
 * over between calls to Hear.
 */
#include "dsp/strings/FDPickup2D.h"
#include "dsp/FastMath.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

static constexpr float kGain = 30.0f / 44100.0f; // times the sample rate: gain of the field's change per frame

// At most 1, where the string touches the pickup
static float Field(float fDisplacement, float fSlope, float fRest)
{
    return ExactExp2(std::min(fSlope * fDisplacement + fRest, 0.0f));
}

CFDPickup2D::CFDPickup2D(CProcData& procData)
    : CFDPickup(procData), m_Distance(CGlide::Frames(kGlideMs, procData.m_fFs), 1.0f),
      m_Sigma(CGlide::Frames(kGlideMs, procData.m_fFs), 2.5f)
{}

void CFDPickup2D::Reset()
{
    m_fLast = 0.0f;
    m_Distance.Jump();
    m_Sigma.Jump();
}

void CFDPickup2D::Hear(float* pBuffer, long lFrames)
{
    const TRamp distance = m_Distance.Next(lFrames), sigma = m_Sigma.Next(lFrames);
    const float fGain = kGain * m_pProcData.m_fFs;
    float fLast = m_fLast;
    // Continues the first two values backwards, as there is no valid one before them: 0.3 and 0.5
    // give 0.1, so the sound starts without a jump.
    if (std::exchange(m_bJoins, false) && lFrames > 1)
        fLast = 2.0f * pBuffer[0] - pBuffer[1];
    if (!distance.Moves() && !sigma.Moves()) {
        // The factor is -1 / ln 2, so the field is exp(-sigma * (displacement + distance)).
        const float fSlope = -1.44269504f * sigma.m_fTo, fRest = fSlope * distance.m_fTo;
        float fField = Field(fLast, fSlope, fRest);
        // Has to be kept before the loop overwrites the displacements with fields.
        m_fLast = pBuffer[lFrames - 1];
        for (long i = 0; i < lFrames; ++i)
            pBuffer[i] = Field(pBuffer[i], fSlope, fRest);
        for (long i = 0; i < lFrames; ++i)
            pBuffer[i] = fGain * (pBuffer[i] - std::exchange(fField, pBuffer[i]));
        return;
    }
    for (long i = 0; i < lFrames; ++i) { // the glide itself isn't heard
        // Both fields use this frame's values, so only the string's movement makes a difference.
        const float fSlope = -1.44269504f * sigma.At(i), fRest = fSlope * distance.At(i);
        const float fField = Field(pBuffer[i], fSlope, fRest) - Field(fLast, fSlope, fRest);
        fLast = std::exchange(pBuffer[i], fGain * fField);
    }
    m_fLast = fLast;
}
}
