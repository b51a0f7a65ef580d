#pragma once
#include "quasar/audio/filters/KAFilterBiquad.h"
#include "quasar/audio/sources/analog/ValuePair.h"

inline namespace vxdsp {
class VXRandomnessSource;
}

namespace QuasarAudioLib2 {

// A recorded noise. The samples belong to the preset
struct NoiseTable
{
    const float* m_pLeft = nullptr;  // null: silence
    const float* m_pRight = nullptr; // null: as the left one
    int m_iFrames = 0;
};

// Plays a recorded noise in a loop from a random position, through a high cut and a low cut
class VANoise
{
public:
    struct Settings
    {
        ValuePair m_Gain;
        ValuePair m_Rate = { 1.0f, 1.0f };            // frames of the table for each of output
        float m_fHighCut = 135.0762f, m_fLowCut = 12; // notes
    };

    void reset(float fSampleRate, const NoiseTable& table, VXRandomnessSource& random);
    // Adds a block. pRight null: mono
    void process(const Settings& settings, const NoiseTable& table, float* pLeft, float* pRight,
                 VXRandomnessSource& random);

private:
    void StartAnywhere(int iFrames, VXRandomnessSource& random);
    void SetCutoffs(float fHighCut, float fLowCut);

    KAFilterBiquad m_aHighCuts[2]{ KAFilterBiquad(KAFilterBiquad::kLowPass), KAFilterBiquad(KAFilterBiquad::kLowPass) };
    KAFilterBiquad m_aLowCuts[2]{ KAFilterBiquad(KAFilterBiquad::kHighPass),
                                  KAFilterBiquad(KAFilterBiquad::kHighPass) };
    float m_fHighCut = -1.0f, m_fLowCut = -1.0f; // as set in the filters; -1: not set since the reset
    const float* m_pTable = nullptr;             // the table's left channel, to see when the table changes
    double m_dPosition = 0.0;
};
}
