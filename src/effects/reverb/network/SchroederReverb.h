#pragma once
#include "effects/reverb/network/Reverb.h"
#include "framework/Gen.h"

inline namespace vxdsp {

enum SchroederReverbMode : int {
    kReverbDefault, kReverbRoom, kReverbHall, kReverbAmbience, kReverbChamber, kReverbPlate, kReverbSpring,
    kReverbReverse, kReverbSpace, kNumReverbModes
};

// The reverb network as a node for one or two channels, with nine ready rooms. Starts fully wet. Its setters belong to
// the audio thread.
class CSchroederReverb final : public CGen
{
public:
    // Throws std::invalid_argument above 2 channels
    CSchroederReverb(CProcData& procData, long lChannels, const TReverbLimits& limits = {});

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override { m_Reverb.Reset(); }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;

    void SetMode(SchroederReverbMode eMode); // sets all but levels, decay time, quality, and the early and late filters

    void SetDry(float fGain) { m_Reverb.SetDry(fGain); }
    void SetWet(float fGain) { m_Reverb.SetWet(fGain); }
    void SetMix(float fMix);                                      // 0 dry; 1 wet, with half of the dry sound
    void SetSize(float fSize) { SetDecayTime(DecayTime(fSize)); } // 0 to 1: 0.2 to 20 s
    static float DecayTime(float fSize)
    {
        return fSize <= 0.75f ? fSize * 6.4f + 0.2f : (fSize - 0.75f) * 60.0f + 5.0f;
    }
    void SetDecayTime(float fSeconds) { m_Reverb.SetDecayTime(fSeconds); }
    void SetRoomType(int iType) { m_Reverb.SetRoomType(iType); }
    void SetPreDelay(float fMs) { m_Reverb.SetPreDelay(fMs); }
    void SetAttack(float f) { m_Reverb.SetAttack(f); }
    void SetSpread(float f) { m_Reverb.SetSpread(f); }
    void SetRoomSize(float f) { m_Reverb.SetRoomSize(f); }
    void SetRoomWidth(float f) { m_Reverb.SetRoomWidth(f); }
    void SetDiffusion(float f) { m_Reverb.SetDiffusion(f); }
    void SetDensity(float f) { m_Reverb.SetDensity(f); }
    void SetQuality(int iQuality) { m_Reverb.SetQuality(iQuality); }
    void SetEarlyLevel(float fGain) { m_Reverb.SetEarlyLevel(fGain); }
    void SetLateLevel(float fGain) { m_Reverb.SetLateLevel(fGain); }
    void SetEarlyLateMix(float f) { m_Reverb.SetEarlyLateMix(f); }

    // Low cuts at 20 Hz and high cuts at 20 kHz are off
    void SetOutputEQLowCutFreq(float fHz) { SetCut(kOutput, 0, fHz); }
    void SetOutputEQHighCutFreq(float fHz) { SetCut(kOutput, 1, fHz); }
    void SetEarlyLowCutFreq(float fHz) { SetCut(kEarly, 0, fHz); }
    void SetEarlyHighCutFreq(float fHz) { SetCut(kEarly, 1, fHz); }
    void SetLateLowCutFreq(float fHz) { SetCut(kLate, 0, fHz); }
    void SetLateHighCutFreq(float fHz) { SetCut(kLate, 1, fHz); }

    // The network takes these values, and the output's two cuts, in groups. After SetMode, setting one also restores
    // the others of its group.
    void SetCrossLoMidFreq(float fHz) { SetDamping(m_fLowMidHz, fHz); }
    void SetCrossMidHiFreq(float fHz) { SetDamping(m_fMidHighHz, fHz); }
    void SetDampingLoRatio(float f) { SetDamping(m_fLow, f); }
    void SetDampingMidRatio(float f) { SetDamping(m_fMid, f); }
    void SetDampingHiRatio(float f) { SetDamping(m_fHigh, f); }
    void SetEchoIntensity(float f) { m_Reverb.SetEcho(m_fEchoIntensity = f, m_fEchoSize); }
    void SetEchoSize(float fMs) { m_Reverb.SetEcho(m_fEchoIntensity, m_fEchoSize = fMs); }
    void SetModulationAmount(float f) { m_Reverb.SetModulation(m_fModAmount = f, m_fModHz, 1.0f); }
    void SetModulationFreq(float fHz) { m_Reverb.SetModulation(m_fModAmount, m_fModHz = fHz, 1.0f); }

private:
    enum ECuts { kEarly, kLate, kOutput };
    void SetCut(ECuts eCuts, int iHigh, float fHz);
    void SetDamping(float& fValue, float f);

    const long m_lChannels;
    float* m_apIn[2];
    float* m_apOut[2];
    CReverb<float> m_Reverb;
    float m_aaCuts[3][2] = { { 20.0f, 20000.0f }, { 20.0f, 20000.0f }, { 20.0f, 20000.0f } };
    float m_fLowMidHz = 100.0f, m_fMidHighHz = 500.0f, m_fLow = 1.0f, m_fMid = 1.0f, m_fHigh = 0.6f;
    float m_fEchoIntensity = 1.0f, m_fEchoSize = 1.0f, m_fModHz = 1.0f, m_fModAmount = 0.0f;
};
}
