#pragma once
#include "dsp/blocks/dynamics/EnvFollower.h"

namespace QuasarAudioLib2 {
struct VoiceShared;

// Follows the level of sound, or another modulator: four points a block. Times in seconds
class EnvelopeFollowerBlock
{
public:
    explicit EnvelopeFollowerBlock(VoiceShared& shared);

    void reset() { m_pLast = nullptr; }
    // 64 frames; null: silence
    void processStereo64(float* pPoints, const float* pLeft, const float* pRight, float fGain, float fAttack,
                         float fRelease);
    // Points 1 to 4 of a modulator
    void processMono4(float* pPoints, const float* pInput, float fGain, float fAttack, float fRelease);

    // The peaks of a block's quarters, as the mean of both channels. Right null: mono; left null: silence
    static void MeasureLevels(const float* pLeft, const float* pRight, float* pPoints);

private:
    struct Follower
    {
        explicit Follower(CProcData& context) : m_Context(context), m_Follower(context) {}
        CProcData& m_Context;
        CEnvFollower m_Follower;
        float m_fAttack = -1.0f, m_fRelease = -1.0f; // as set in m_Follower
    };
    void Run(Follower& follower, long lFrames, float* pPoints, float fGain, float fAttack, float fRelease);

    Follower m_Audio, m_Points;
    const Follower* m_pLast = nullptr; // the one that ran last; the other one would begin anew
};
}
