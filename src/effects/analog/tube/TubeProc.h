#pragma once
#include "dsp/filters/Biquad.h"
#include "effects/analog/tube/TubeOversampling.h"
#include "effects/analog/tube/TubeCurves.h"
#include "framework/BasicFX.h"
#include <span>

inline namespace vxdsp {

// A preamplifier of two triodes with coupling capacitors, at four times the sample rate, for up to eight channels.
// Instead of the tubes it can send the sound through one curve. Setters and processing belong to the audio thread.
class CTubeProc final : public CGen
{
public:
    // The curve's points lie evenly from -1 to 1; without them the tubes play. Throws std::invalid_argument above eight
    // channels.
    CTubeProc(CProcData& procData, long lChannels, std::span<const float> curve = {});

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    long GetLatency() override { return m_Oversampling.GetLatency(); }

    void SetDrive(float fdB, bool bAtOnce);
    void SetBias(float fBias, bool bAtOnce); // of the second grid, 0 to 1; the sign does not count
    void SetLevel(float fdB, bool bAtOnce);

private:
    struct TControl
    {
        float m_fValue, m_fTarget;
        void Set(float f, bool bAtOnce)
        {
            m_fTarget = f;
            if (bAtOnce)
                m_fValue = f;
        }
        float Move(float fShare) { return m_fValue += (m_fTarget - m_fValue) * fShare; }
    };
    struct TState // voltages of the coupling capacitors
    {
        float m_fFirst = 0.0f, m_fSecond = 0.0f;
    };
    struct TChannel
    {
        explicit TChannel(CProcData& procData) : m_HighPassIn(procData, 20.0f), m_HighPassOut(procData, 20.0f) {}
        CBiquad m_HighPassIn, m_HighPassOut;
        float* m_pOutput = nullptr;
        TState m_State;
    };

    void RunTubes(TState& state, TControl& drive, TControl& bias, float* pSound, long lFrames) const;
    void RunCurve(TControl& drive, TControl& bias, float* pSound, long lFrames) const;

    CTubeOversampling m_Oversampling;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    const float m_fCoupling, m_fSmoothing; // weights per frame, of the coupling capacitors and of gliding controls
    TState m_Rest;
    float m_fRestOutput = 0.0f;
    TControl m_Drive{ 1.0f, 1.0f }, m_Bias{ 0.0f, 0.0f }, m_Level{ 1.0f, 1.0f };
    std::vector<CCubicCurve> m_vCurve; // one, or none
};

class CTubeProcFX final : public CBasicFX
{
public:
    CTubeProcFX(float fFs, long lChannels, long lMaxFrames, std::span<const float> curve = {});
    long GetProcessDelay() override { return m_Proc.GetLatency(); }
    void Reset() override { m_Proc.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    CTubeProc& Proc() { return m_Proc; }

private:
    CProcData m_Data;
    CTubeProc m_Proc;
};
}
