#include "dsp/oscillators/SinCos.h"
#include "dsp/Units.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include <algorithm>

CSinCos::CSinCos(CProcData& procData)
    : CGen(procData), m_apOutputs{ m_pDummyBuf, m_pDummyBuf, m_pDummyBuf }, m_fCrawl(0.325f * procData.m_fInvFs)
{}

void CSinCos::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex <= 2)
        m_apOutputs[lIndex] = Out(pBuffer);
}

void CSinCos::Reset()
{
    m_dAngle = AdvancePhase(m_fStopPosition);
    m_fFrequency = m_fTarget;
}

void CSinCos::SetStopAtPosition(bool bStop)
{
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

float CSinCos::SineFromOsc(float fAngle) { return SineOfHalfTurns(std::abs(2.0f * fAngle - 1.0f) - 0.5f); }

void CSinCos::Put(long i, double dAngle)
{
    const float fAngle = std::min(float(dAngle), 0.99999994f);
    const float fAmplitude = m_fAmplitude;
    m_apOutputs[0][i] = fAmplitude * CosineFromOsc(fAngle);
    m_apOutputs[1][i] = fAmplitude * SineFromOsc(fAngle);
    m_apOutputs[2][i] = fAngle;
}

static double ShorterWay(double dCycles) { return dCycles - std::round(dCycles); }

void CSinCos::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    const float fTarget = m_fTarget, fSmoothing = m_fSmoothing, fCrawl = m_fCrawl, fStop = m_fStopPosition;
    const bool bToPosition = m_bStopAtPosition && fTarget < fCrawl;
    const float fSettling = bToPosition ? SmoothingWeight(50.0f, m_pProcData.m_fFs) : 0.0f;
    float fFrequency = m_fFrequency;
    double dAngle = m_dAngle;
    for (long i = 0; i < lFrames; ++i) {
        if (bToPosition && m_bStopping) { // caught: the last bit to the end of the window
            dAngle = AdvancePhase(dAngle + fSettling * ShorterWay(double(fStop) + fCrawl - dAngle));
            Put(i, dAngle);
            continue;
        }
        Put(i, dAngle);
        fFrequency += fSmoothing * (fTarget - fFrequency);
        if (bToPosition && fFrequency < fCrawl) {
            if (std::abs(ShorterWay(dAngle - fStop)) < 1.001f * fCrawl) { // told again to stop, it stands on the edge
                m_bStopping = true;
                fFrequency = 0.0f;
                for (; i < lFrames; ++i) // holds for this block
                    Put(i, dAngle);
                break;
            }
            fFrequency = fCrawl; // creeps on until it gets there
        }
        dAngle = AdvancePhase(dAngle + fFrequency);
    }
    m_dAngle = dAngle;
    m_fFrequency = fFrequency;
}
