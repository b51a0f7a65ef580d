#pragma once
#include "platform/Lanes.h"
#include "quasar/Types.h"

namespace QuasarAudioLib2 {
class SynthWaveform;

// A value for each partial. Loops may run to the next multiple of kLanes, so there is room for some more.
struct PartialRow
{
    static constexpr int kMost = 600, kLanes = 32;
    static constexpr int Padded(int iCount) { return (iCount + kLanes - 1) / kLanes * kLanes; }

    float& operator[](int i) { return m_a[i]; }
    float operator[](int i) const { return m_a[i]; }
    float m_a[(kMost + kLanes - 1) / kLanes * kLanes];
};

// Levels, frequencies and pans of partials at one moment. Up to the padded count, partials that don't sound have level
// 0 and a valid frequency.
struct Partials
{
    PartialRow m_Levels, m_Hz, m_Pans; // pans: 0 (left) to 1
};

// Renders partials that go from one moment to another within a block. Phases are integers, 2^32 being a cycle.
struct PartialBlock
{
    const Partials& m_From;
    const Partials& m_To;
    int m_iCount;
    float m_fSampleRate;
    bool m_bSilentStand; // partials that don't sound keep their phases
    bool m_bHoldPitch;   // in mono, sines keep the block's first pitch until its end

    // Both add to pLeft and pRight, and advance the phases. pRight may be null
    void AddSines(uint32_t* pPhases, float* pLeft, float* pRight) const;
    // Each partial is a copy of the wave. fSymmetry: how much of the cycle the wave's first half takes
    void AddWaves(const SynthWaveform& wave, float fSymmetry, uint32_t* pPhases, float* pLeft, float* pRight) const;
};
}
