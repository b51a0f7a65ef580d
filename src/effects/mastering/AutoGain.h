#pragma once
#include "analysis/transients/TransientDetect.h"
#include "effects/dynamics/Limiter.h"
#include "framework/BasicFX.h"
#include <memory>

inline namespace vxdsp {

// Finds where a fader should stand so that the sound keeps its level. The position rises only while something is
// played. The sound itself passes unchanged.
class CAutoGain final : public CBasicFX
{
public:
    CAutoGain(float fFs, long lChannels);

    // Target (linear) and times in ms
    void SetTarget(float fLevel) { m_fTarget = fLevel; }
    void SetGainAttack(float fMs) { m_fGainAttack = fMs; }
    void SetGainRelease(float fMs) { m_fGainRelease = fMs; }
    void SetEnvAttack(float fMs) { m_fEnvAttack = fMs; }
    void SetEnvRelease(float fMs) { m_fEnvRelease = fMs; }
    // How long a transient lets the position rise
    void SetTrHoldTime(float fMs) { m_lHold = long(0.001f * m_fFs * fMs); }
    float GetGainPosition() const { return m_fPosition; } // 0 to 1, any thread

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr float kFloor = 0.007f;
    static constexpr long kStep = 512; // frames between moves, whatever the host's blocks

    void Move();

    CProcData m_Data;
    CTransientDetect m_Transients;
    float m_fTarget = 1.0f, m_fGainAttack = 16000.0f, m_fGainRelease = 6000.0f, m_fEnvAttack = 50.0f,
          m_fEnvRelease = 6000.0f;
    float m_fPeak = 0.0f, m_fEnvelope = kFloor;
    TShared<float> m_fPosition{ 0.75f };
    long m_lHold, m_lStep = 0, m_lNow = 0, m_lTransient = -1; // frames; -1: none
};

// Brings a recorded voice to a level, with a limiter. For hosts; one thread.
class VXDSPAutoGain
{
public:
    explicit VXDSPAutoGain(float fFs);
    void SetLookAhead(long long llSamples);
    void Reset();
    void SetInputGaindB(float fdB);
    // In place; bAnalyse: pSound is the whole sound, which gets one gain
    void Process(float* pSound, long long llFrames, bool bAnalyse);
    void Analyze(float* pSound, long long llFrames);

private:
    static constexpr long kPiece = 1024;
    void Limit(float* pSound, long lFrames);

    float m_fFs;
    CProcData m_Data;
    CLimiter m_Limiter;
    float m_fWeight = 0.0f, m_fEnvelope = 0.0f, m_fHighest = -1000.0f, m_fGain = 0.0f;
};
}
