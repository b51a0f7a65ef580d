#pragma once
#include "dsp/RandomSequence.h"
#include "platform/SpeakerLayouts.h"
#include <cstddef>
#include <vector>

inline namespace vxdsp {

// Spreads the phases of a modulator over a layout's speakers
class CSurroundPhase
{
public:
    enum TPhaseMode : int32_t { ePhaseCircular, ePhaseRandom, ePhaseLeftRight, ePhaseFrontRear, ePhaseNone };

    explicit CSurroundPhase(TAudioBusFormat eFormat);
    // Degrees; both may be null for up to two channels. Throws std::invalid_argument for more without azimuths.
    CSurroundPhase(long lChannels, float const* pfAzimuths, float const* pfElevations);

    void SetPhaseMode(TPhaseMode eMode);
    void SetPhaseSpreadDegree(float fDegrees);
    void SetRandomSeed(long lSeed);
    long GetRandomSeed() const { return m_lSeed; }
    float GetChannelPhaseOffset(long lChannel) const // in half cycles
    {
        return lChannel >= 0 && size_t(lChannel) < m_vOffsets.size() ? m_vOffsets[lChannel] : 0.0f;
    }
    void CalculatePhaseOffsets();

private:
    void DrawRandomValues();
    float Depth(size_t c, bool bFrontRear) const; // of a speaker along an axis: 1 right or front, -1 left or rear

    TPhaseMode m_eMode = ePhaseCircular;
    float m_fSpread = 0.0f;
    long m_lSeed = 0;
    std::vector<float> m_vAzimuths, m_vElevations, m_vOffsets, m_vRandom;
};

TAudioBusFormat FormatForChannelCount(long lChannels); // the usual layout; 0 when there is none

// How far left a speaker stands, from 1 at the left front speaker to 0 at the right one. fLeft and fRight: azimuths of
// these two, which must not be 0.
float LeftShareOfAngle(float fAzimuth, float fLeft, float fRight);
}
