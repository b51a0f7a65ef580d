#pragma once
#include "platform/MusicalContext.h"
#include "platform/VXDSPPlugIn.h"
#include <cmath>
#include <utility>

// The song that a plug-in plays along with: it plays, stops, jumps and cycles, at song positions in quarter notes.
// Plug-ins hear of it once a test has called one of the functions that change it.
class CTestTransport
{
public:
    CTestTransport() = default;
    CTestTransport(const CTestTransport&) = delete;
    CTestTransport& operator=(const CTestTransport&) = delete;
    ~CTestTransport()
    {
        if (m_bUsed)
            ResetTransportState();
    }

    void Play() { Change().bPlaying = true; }
    void Stop() { Change().bPlaying = false; }
    void JumpTo(double dQuarters)
    {
        Change();
        m_dJump += dQuarters - m_dQuarters;
        m_dQuarters = dQuarters;
    }
    void SetTempo(double dQuartersPerMinute) { Change().lTempo = std::lround(1000.0 * dQuartersPerMinute); }
    void GlideTo(double dQuartersPerMinute) // within the next block, which hears of the old tempo
    {
        Change();
        m_lGoal = std::lround(1000.0 * dQuartersPerMinute);
    }
    void SetMetre(long lNumerator, long lDenominator)
    {
        Change().lNumerator = lNumerator;
        m_State.lDenominator = lDenominator;
    }
    // The block that reaches the end runs past it, and the next one goes on behind the start. An end before the start:
    // the song skips what lies between. Both at one place: no cycle.
    void SetCycle(double dStart, double dEnd)
    {
        Change().bCycling = dEnd != dStart;
        m_State.lCycleStart = Units(m_dCycleStart = dStart);
        m_State.lCycleEnd = Units(m_dCycleEnd = dEnd);
    }
    double Position() const { return m_dQuarters; } // of the next block

    // Around each block (CTestPlugIn::Run does it). The sample position runs on while the song stands or cycles, and
    // jumps with it.
    void BeginBlock(VXDSPPlugIn& plugIn, long& lPosition)
    {
        if (!m_bUsed)
            return;
        m_dPerFrame = double(m_State.lTempo) / (60000.0 * double(plugIn.GetSampleRate()));
        lPosition += std::lround(m_dJump / m_dPerFrame);
        m_dJump = 0.0;
        const double dBar = 4.0 * double(m_State.lNumerator) / double(m_State.lDenominator);
        m_State.lPosition = lPosition;
        m_State.lSongPosition = Units(m_dQuarters);
        m_State.lBarStart = Units(std::floor(m_dQuarters / dBar) * dBar);
        SetTransportState(m_State);
        plugIn.SetBPM(float(m_State.lTempo) / 1000.0f);
    }
    void EndBlock(long lFrames)
    {
        if (const long lGoal = std::exchange(m_lGoal, 0L)) {
            m_dPerFrame *= 0.5 * (1.0 + double(lGoal) / double(m_State.lTempo));
            m_State.lTempo = lGoal;
        }
        if (!m_State.bPlaying)
            return;
        const double dBefore = m_dQuarters;
        m_dQuarters += m_dPerFrame * double(lFrames);
        if (m_State.bCycling && dBefore < m_dCycleEnd && m_dQuarters >= m_dCycleEnd)
            m_dQuarters = m_dCycleStart + std::fmod(m_dQuarters - m_dCycleEnd, m_dCycleEnd - m_dCycleStart);
    }

private:
    static long Units(double dQuarters) { return std::llround(dQuarters * kSongUnitsPerQuarter); }
    TransportState& Change()
    {
        m_bUsed = true;
        return m_State;
    }

    TransportState m_State;
    double m_dQuarters = 0.0, m_dCycleStart = 0.0, m_dCycleEnd = 0.0;
    double m_dJump = 0.0; // since the last block
    double m_dPerFrame = 0.0;
    long m_lGoal = 0; // a tempo on its way
    bool m_bUsed = false;
};
