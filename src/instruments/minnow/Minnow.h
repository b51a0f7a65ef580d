#pragma once
#include "instruments/drumlin/DS1Voice.h"
#include "platform/AlignedBuffer.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

// One drum sound on four voices that are set alike, so that hits can ring on while others begin
class CMinnowBackplane final : public CSynthBackplane
{
public:
    static constexpr long kVoices = CDS1Voice::kMaxGroup;

    CMinnowBackplane(CProcData& procData, long lOutputs, CDS1SampleROM const& builtIn);
    void Reset() override;
    void Setup() override {}
    void TickleMemory() override;
    using CSynthBackplane::Start;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float fRelease) override;
    long Shutdown(long lVoice, long) override
    {
        PrepareShutdown(lVoice);
        return 0;
    }
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fBend) override;
    void ShutdownAllVoices();

    void SetVoiceParam(long lParam, float fValue); // with the numbers of CDS1VoiceFaders
    void SetPitchOffset(float fSemitones);
    void NewModule(long lSeed);                   // notes fade out with the old parameters, before the new ones come
    void SetIsPreview(bool b) { m_bPreview = b; } // for the current event: a preview sounds at the root key

    TShared<long> m_lRootKey{ 60 }; // played by all keys without key tracking; any thread

private:
    enum EMode : long { kMono, kPoly, kGate };
    void PrepareShutdown(long lVoice);
    void ApplySeed();

    CProcData m_VoiceData; // the voices' own control blocks
    CFilterLanes m_Lanes;
    CAlignedBuffer<float> m_aAudio[kVoices], m_aControl[kVoices], m_aOut[2], m_aTail[2];
    std::unique_ptr<CDS1Voice> m_apVoice[kVoices];
    CTailRing m_Tails;
    std::vector<TSampleList> m_vBuiltIn; // built-in samples, each a list of its own

    float m_fKeyOffset = 0.0f;
    bool m_bKeyTracking = false, m_bPreview = false;
    long m_lMode = kMono;
    bool m_bMulti = false, m_bGated = false; // same effect as kPoly and kGate, by parameters of their own
    long m_lModuleSeed = 0, m_lSeed = 0;
};

// The compact drum synthesizer. Events take effect at their exact frame.
class CMinnow final : public CSynth
{
public:
    CMinnow(float fFs, long lOutputs, CBasicFXHost* pHost, CDS1SampleROM const& builtIn);
    CMinnowBackplane& Backplane() { return static_cast<CMinnowBackplane&>(*m_pBackplane); }
    void ProcessAux(long lFrames, long lPosition) override;
    void ShutdownAllVoices() override { Backplane().ShutdownAllVoices(); }
    void MidiAction() override;

    void Preview(bool bOn) { (bOn ? m_bPreviewOn : m_bPreviewOff) = true; } // any thread

private:
    static constexpr long kMaxFrames = 512, kPreviewTag = 1;
    TShared<bool> m_bPreviewOn{ false }, m_bPreviewOff{ false };
};
}
