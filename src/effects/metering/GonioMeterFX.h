#pragma once
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "framework/BasicFX.h"
#include "platform/AlignedBuffer.h"
#include <array>
#include <atomic>
#include <vector>

inline namespace vxdsp {

// Passes 2 to 8 channels through and draws them as points: their common part points up, their differences point to the
// sides. Only points that moved are kept.
class CGonioMeterFX final : public CBasicFX
{
public:
    CGonioMeterFX(float fFs, long lChannels, long lMaxFrames, long lMaxPoints);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void SetAngle(long lChannel, float fDegrees); // 0 is up, left negative
    void SetActive(long lChannel, bool bOn);      // any other number stands for all channels
    void SelectPair(long lLeft, long lRight);     // shows these two alone

    // For one reader at a time: the newest points that haven't been read yet, mostly from 0 to 1
    long GetXYPathNumPoints() const;
    long GetXYPath(long lPoints, float* pX, float* pY);
    float* GetXYPath(long lPoints); // x values, then as many y values; valid until the next call

    TShared<float> m_fAutoGain{ 0.0f };  // 1: quiet sounds fill the picture too
    TShared<float> m_fThreshold{ 0.1f }; // share of its distance from the centre that a point has to move

private:
    static constexpr unsigned kPoints = 256;
    static constexpr long kMaxChannels = 8;

    CProcData m_ProcData;
    CEnvFollower m_Follower;
    CAlignedBuffer<float> m_Envelope;
    std::vector<float> m_vPath;
    std::array<TShared<float>, kMaxChannels> m_afX{}, m_afY{};
    std::array<TShared<bool>, kMaxChannels> m_abActive{};
    std::array<TShared<float>, kPoints> m_afPointsX{}, m_afPointsY{}; // a ring
    std::atomic<uint64_t> m_uWritten{ 0 }, m_uRead{ 0 };              // points since the start
    float m_fLastX = 0.0f, m_fLastY = 0.0f;
    const long m_lMaxPoints;
};
}
