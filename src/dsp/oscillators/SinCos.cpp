/*
 * Turns a rotor at a speed that glides towards a target, and writes its angle and two cosines of
 * it. ChooseSpeed sets the target and the rate of the glide. Process works in short pieces: Turn
 * computes their angles, from which the outputs are made. Angle and frequency are kept from piece
 * to piece, in cycles and cycles per frame.
 */
#include "dsp/oscillators/SinCos.h"
#include "dsp/Units.h"
#include "dsp/oscillators/LaneGroup.h"
#include <algorithm>

inline namespace vxdsp {

// All outputs start at the dummy buffer, since Process writes to them without a check. The crawl
// is half of the default slow speed, as SetSlowFrequency would set it.
CSinCos::CSinCos(CProcData& procData)
    : CGen(procData), m_apOutputs{ m_pDummyBuf, m_pDummyBuf, m_pDummyBuf }, m_fCrawl(0.325f * procData.m_fInvFs)
{}

void CSinCos::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex <= 2)
        m_apOutputs[lIndex] = Out(pBuffer);
}

// Jumps to the stop position and at once to the target speed, without a glide.
void CSinCos::Reset()
{
    m_dAngle = AdvancePhase(m_fStopPosition);
    m_fFrequency = m_fTarget;
}

void CSinCos::SetStopAtPosition(bool bStop)
{
    // A rotor that hardly moves goes straight to the position instead of creeping there.
    m_bStopAtPosition = bStop;
    if (m_fFrequency < 1e-5f)
        m_bStopping = true;
}

float CSinCos::Smoothing(float fSeconds) const
{
    return SmoothingWeight(fSeconds * 1000.0f * m_fTimeScale, m_pProcData.m_fFs);
}

void CSinCos::ChooseSpeed(long lSpeed)
{
    const float fTarget = lSpeed == kSlow   ? m_fSlowHz * m_pProcData.m_fInvFs
                          : lSpeed == kFast ? m_fFastHz * m_pProcData.m_fInvFs
                                            : 0.0f;
    // Slow may mean either direction: from 6.2 Hz down to 0.65 Hz uses the deceleration, from a
    // standstill the acceleration.
    const bool bSlower = lSpeed == kSlow ? fTarget < m_fFrequency : lSpeed != kFast;
    m_fTarget = fTarget;
    m_fSmoothing = Smoothing(bSlower ? m_fDeceleration : m_fAcceleration);
    m_bStopping = false;
    m_lSpeed = lSpeed;
}

void CSinCos::SetSlowFrequency(float fHz)
{
    m_fSlowHz = fHz;
    SetCrawlToStopFrequency(0.5f * fHz);
    if (m_lSpeed == kSlow)
        ChooseSpeed(kSlow);
}

void CSinCos::SetFastFrequency(float fHz)
{
    m_fFastHz = fHz;
    if (m_lSpeed == kFast)
        ChooseSpeed(kFast);
}

// The difference between two angles, at most half a cycle either way: 0.9 becomes -0.1.
static double ShorterWay(double dCycles) { return dCycles - std::round(dCycles); }

void CSinCos::Turn(float* pAngles, long lFrames)
{
    const float fTarget = m_fTarget, fSmoothing = m_fSmoothing, fCrawl = m_fCrawl, fStop = m_fStopPosition;
    // Stopping applies to targets below the crawl. The slow speed normally lies above it, so the
    // rotor runs through the position.
    const bool bToPosition = m_bStopAtPosition && fTarget < fCrawl;
    const float fSettling = bToPosition ? SmoothingWeight(50.0f, m_pProcData.m_fFs) : 0.0f;
    float fFrequency = m_fFrequency;
    double dAngle = m_dAngle;
    // At a steady speed all angles are known at once
    const double dEnd = dAngle + double(fFrequency) * double(lFrames);
    // The speed is steady once a smoothing step no longer changes the float. With the end below 2
    // the angle wraps at most once, so one subtraction is enough.
    if (!bToPosition && fFrequency + fSmoothing * (fTarget - fFrequency) == fFrequency && dAngle >= 0.0 &&
        dAngle < 1.0 && dEnd >= dAngle && dEnd < 2.0) {
        for (int i = 0; i < int(lFrames); ++i) {
            const double d = dAngle + double(fFrequency) * double(i);
            pAngles[i] = float(d < 1.0 ? d : d - 1.0);
        }
        m_dAngle = dEnd < 1.0 ? dEnd : dEnd - 1.0;
        return;
    }
    for (long i = 0; i < lFrames; ++i) {
        if (bToPosition && m_bStopping) { // at the stop position: settles at the end of the window around it
            dAngle = AdvancePhase(dAngle + fSettling * ShorterWay(double(fStop) + fCrawl - dAngle));
            pAngles[i] = float(dAngle);
            continue;
        }
        pAngles[i] = float(dAngle);
        fFrequency += fSmoothing * (fTarget - fFrequency);
        // The window reaches one crawl step to either side of the position, so a rotor creeping at
        // that step can't jump over it.
        if (bToPosition && fFrequency < fCrawl) {
            // 1.001: after a stop the angle rests just on the window's edge
            if (std::abs(ShorterWay(dAngle - fStop)) < 1.001f * fCrawl) {
                m_bStopping = true;
                fFrequency = 0.0f;
                continue;
            }
            fFrequency = fCrawl; // creeps on until it gets there
        }
        dAngle += fFrequency;
        if (!(dAngle >= 0.0 && dAngle < 1.0))
            dAngle = AdvancePhase(dAngle);
    }
    m_dAngle = dAngle;
    m_fFrequency = fFrequency;
}

void CSinCos::Process()
{
    constexpr long kPiece = 64;
    alignas(32) float aAngles[kPiece];
    const float fAmplitude = m_fAmplitude;
    for (long lDone = 0; lDone < m_pProcData.m_lFrames; lDone += kPiece) {
        const long n = std::min(long(m_pProcData.m_lFrames) - lDone, kPiece);
        Turn(aAngles, n);
        // An angle just below 1 can round up to 1 as a float; this is the largest float below 1.
        for (long i = 0; i < n; ++i)
            aAngles[i] = std::min(aAngles[i], 0.99999994f);
        // At angle 0 this output is 0 and the next one is the full amplitude. The angle itself
        // isn't scaled.
        for (long i = 0; i < n; ++i)
            m_apOutputs[0][lDone + i] = fAmplitude * CosineFromOsc(aAngles[i]);
        for (long i = 0; i < n; ++i)
            m_apOutputs[1][lDone + i] = fAmplitude * SineFromOsc(aAngles[i]);
        std::copy_n(aAngles, n, m_apOutputs[2] + lDone);
    }
}
}
