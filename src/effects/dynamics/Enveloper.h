#pragma once
#include "dsp/glide/DelayFade.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/SoftGlide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Raises or lowers the attack and the decay of every sound. A fast peak follower is compared with one that rises
// slowly, which tells an onset, and with one that falls slowly, which tells a decay. Stereo channels share one gain.
class CEnveloper final : public CBasicFX
{
public:
    CEnveloper(float fFs, long lInputs, long lOutputs);

    // Units: ms, ms, %, %, dB, ms, dB, Hz. Answers kOutOfRange when a value was out of range and was clamped.
    long Coefficients(float fAttack, float fRelease, float fAttackGain, float fReleaseGain, float fThreshold,
                      float fLookahead, float fLevel, float fFs);
    static long LookaheadFrames(float fMilliseconds, float fFs) { return long(double(fFs) * 0.001 * fMilliseconds); }
    long RegionGate() const { return 2 * m_lLookahead; }
    long GetProcessDelay() override { return m_lLookahead; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    using CBasicFX::Core;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;
    void Core(float* pInL, float* pInR, float* pOutL, float* pOutR, long lFrames) override;

private:
    static constexpr long kChunk = 512;

    struct TChannel
    {
        float m_fAttack = 0.0f, m_fRelease = 0.0f, m_fPeak = 0.0f, m_fGain = 1.0f;
        CHistoryBuffer m_History;
        CDelayFade m_Delay;
        CSoftGlide m_Level;
    };
    void Run(float* const* ppIn, float* const* ppOut, long lCount, long lFrames, long lChannel);
    void FindGains(TChannel& detector, const float* pLevels, long lFrames);

    long m_lLookahead = 0;
    float m_fAttackWeight = 1.0f, m_fReleaseWeight = 1.0f, m_fGainWeight = 1.0f, m_fThreshold = 0.0f, m_fLevel = 1.0f;
    float m_fAttackAmount = 0.0f, m_fReleaseAmount = 0.0f; // -1 to 1
    const float m_fPeakWeight, m_fGlide, m_fQuietKeep;
    std::vector<TChannel> m_vChannels;
    float m_aPeaks[kChunk], m_aAttacks[kChunk], m_aReleases[kChunk], m_aGains[kChunk], m_aLevels[kChunk];
};
}
