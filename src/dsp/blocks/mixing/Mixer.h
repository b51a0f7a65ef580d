#pragma once
#include "dsp/glide/LinearRamp.h"
#include "dsp/blocks/mixing/MixFrames.h"
#include "dsp/blocks/mixing/SurroundGain.h"
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Mixes any number of inputs into one to eight outputs, each input with a level, a pan position and, in surround, a
// spread. The gains are computed once per control block and glide in between. The outputs may be the inputs' buffers.
// Setters may run on any thread; Start, SetStart, Shutdown and the wiring belong to the processing one.
class CMixer : public CGen
{
public:
    // pfAzimuths: directions of the outputs in degrees (361 or more: LFE). Three or more outputs need them and are
    // silent without. Throws std::invalid_argument for no inputs and for outputs outside 1 to 8.
    CMixer(CProcData& procData, long lInputs, long lOutputs, float const* pfAzimuths);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetUsed(bool bUsed) override
    {
        CGen::SetUsed(bUsed);
        Changed();
    }
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override { Start(); }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppNodes) override;
    using CGen::SetModulation;
    // Kind 0 level, 1 pan, 2 diversity: a value per control block
    void SetModulation(long lInput, long lKind, float* pBuffer);

    void SetLevel(long lInput, float fLevel)
    {
        m_vInputs[lInput].m_fLevel = fLevel;
        Changed();
    }
    void SetLeveldB(long lInput, float fDB, bool bInvert);
    // The level is multiplied by offset + scale * modulation
    void SetLevelModOffset(long lInput, float f)
    {
        m_vInputs[lInput].m_fModOffset = f;
        Changed();
    }
    void SetLevelModScale(long lInput, float f)
    {
        m_vInputs[lInput].m_fModScale = f;
        Changed();
    }
    void SetPan(long lInput, float fPan);    // -1 left, 1 right; beyond that only in full-circle surround
    void SetKeyPan(long lInput, float fPan); // pan added for each 60 keys above key 60; lInput below 0: all inputs
    void SetPanOffset(float fPan);
    void SetCompensated(bool bOn);   // stereo: the centre plays at full level; surround: 3 dB louder
    void SetPanAngle(float fDegrees) // surround: the angle of a pan of 1
    {
        m_fPanAngle = fDegrees;
        Changed();
    }
    void SetDiversity(long lInput, float fDiversity); // 0 a point, 1 all speakers
    void SetMasterLevel(float fLevel)
    {
        m_fMasterLevel = fLevel > 0.0f ? fLevel : 0.0f;
        Changed();
    }
    void SetMasterLeveldB(float fDB);
    void SetImposeLevel(float fLevel);       // share of the outputs' old content that stays under the mix, -1 to 1
    void SetStart(float fKey, bool bFadeIn); // call it before a voice starts; a fade-in takes one control block
    bool GetSignal();                        // false once the mix has ended
    void Shutdown(long lControlBlocks);      // fades everything out
    // The input's part of the pan that SetStart has computed from the key and the pan offset
    float GetStartPan(long lInput) const { return m_vInputs[lInput].m_fKeyPanStart; }
    void ResetAndEnableFades()
    {
        Start();
        m_bJump = false;
    }
    void SetInputActivity(long lInput, bool bOn)
    {
        m_vInputs[lInput].m_bActive = bOn;
        Changed();
    }
    void Start() override; // the next block starts at its levels instead of gliding there

    void SetSmoothing(float fMilliseconds); // how long levels, pans and diversities glide
    void SetSmoothingSamples(long lSamples) { m_lSmoothing = lSamples; }
    bool IsInputActive(long lInput) const { return m_vInputs[lInput].m_bActive; }
    bool IsInputFadingOut(long lInput) const // no longer active, but still heard
    {
        return !m_vInputs[lInput].m_bActive && m_vInputs[lInput].m_eState != kSilent;
    }
    bool AppliesChangesAtOnce() const { return m_bJump; }
    void TickleMemory();

    // Surround; nothing happens without azimuths
    void SetRouteToLfeOnly(long lInput, bool bOn) { SetForPanner(m_vInputs[lInput].m_bLfeOnly, bOn); }
    void SetLfeLevel(float fLevel) { SetForPanner(m_fLfeLevel, fLevel); }
    void SetCenterLevel(float fLevel) { SetForPanner(m_fCenterLevel, fLevel); }
    void SetLevelMode(CSurroundGain::TLevelMode eMode) { SetForPanner(m_eLevelMode, int(eMode)); }
    void SetSeparationActivity(bool bOn) { SetForPanner(m_bSeparation, bOn); }
    void SetSeparationXF(float f) { SetForPanner(m_fSeparationFront, f); }
    void SetSeparationXR(float f) { SetForPanner(m_fSeparationRear, f); }
    void SetSeparationY(float f) { SetForPanner(m_fSeparationDepth, f); }
    void SetOutputActivityMask(long lMask) { SetForPanner(m_lOutputMask, lMask); }
    void SetEnableCenter(bool bOn);

private:
    static constexpr long kMaxOutputs = 8;
    static constexpr long kRun = 16; // control blocks whose gains are computed at a time
    enum EState { kSilent, kFading, kOn };

    struct TInput
    {
        // Settings
        TShared<float> m_fLevel{ 1.0f }, m_fModOffset{ 1.0f }, m_fModScale{ 1.0f };
        TShared<float> m_fPan{ 0.0f }, m_fKeyPan{ 0.0f }, m_fDiversity{ 0.0f };
        TShared<bool> m_bActive{ true }, m_bLfeOnly{ false };
        // Wiring
        float* m_pBuffer = m_pNullBuf;
        float *m_pLevelMod = m_pNullBuf, *m_pPanMod = m_pNullBuf, *m_pDiversityMod = m_pNullBuf;
        // Carried from block to block
        TLinearRamp m_Level, m_Pan, m_Diversity; // in frames
        float m_fKeyPanStart = 0.0f;
        EState m_eState = kOn;
        long m_lFadeLeft = 0; // frames
        float m_aaGain[kMaxOutputs]
                      [1 + kRun] = {};           // the present gains, and those at the ends of the next control blocks
        float m_aAimedGains[kMaxOutputs] = {};   // for the azimuth, diversity and panner version below
        float m_aGlidingGains[kMaxOutputs] = {}; // the same, but they glide when the panner's settings change
        float m_fLastAzimuth = 0.0f, m_fLastDiversity = -1.0f;
        unsigned m_uPannerVersion = 0;
    };

    void Rewired();
    void PannerChanged() { m_bPannerChanged.Exchange(true); }
    template <class T> void SetForPanner(TShared<T>& setting, T value)
    {
        if (setting.Exchange(value) != value)
            PannerChanged();
    }
    void Changed() { m_Still.m_bChanged.Exchange(true); } // after a setting that the gains depend on
    bool UpdatePanner();                                  // true when there was a change
    float WrapPan(float fPan) const;
    bool TakeChanges(TInput& in, long lGlide); // true while anything moves
    void AimStereo(TInput& in, long lFrames, long lBlock, long lStride, long lModIndex);
    void AimSurround(TInput& in, long lFrames, long lBlock, long lStride, long lModIndex);
    void CalcSurround(TInput& in, float fPan, float fDiversityMod);
    void Render(long lFrom, long lFrames, long lBlock, long lStride, long lOffset);
    bool Rests() const; // silent, and no input is active
    bool BeginCall();
    void AimGains(long lFrames, long lBlock, long lStride, long lModIndex);
    void ArriveAtGains(long lBlocks);
    void EndCall();
    bool IsLaneGroup(long lCount, ICGen** ppNodes) const;
    void FindStill();
    template <bool kFull> void ProcessGroup(long lCount, ICGen** ppNodes);
    void ProcessMoving(long lStride, long lCount, ICGen** ppNodes);
    void ProcessLanes(long lCount, ICGen** ppNodes);

    std::vector<TInput> m_vInputs;
    std::vector<float*> m_vOutputs;
    std::unique_ptr<CSurroundGain> m_pPanner;   // three or more outputs with azimuths
    std::vector<TInput*> m_vMixed;              // inputs that sound in the present block
    std::vector<TMixInput> m_vHeard;            // inputs among these that are mixed into some output
    bool m_bRewired = true, m_bInPlace = false; // some output is some input's buffer

    TShared<float> m_fMasterLevel{ 1.0f }, m_fCompensation{ 1.0f }, m_fImpose{ 0.0f }, m_fPanOffset{ 0.0f },
        m_fPanAngle{ 90.0f };
    TShared<long> m_lSmoothing; // frames
    TShared<float> m_fLfeLevel{ 0.0f }, m_fCenterLevel{ 1.0f };
    TShared<float> m_fSeparationFront{ 1.0f }, m_fSeparationRear{ 1.0f }, m_fSeparationDepth{ 1.0f };
    TShared<bool> m_bSeparation{ false }, m_bCompensated{ false }, m_bPannerChanged{ true };
    TShared<long> m_lOutputMask{ -1 };
    TShared<int> m_eLevelMode{ CSurroundGain::kConstantPower };

    TLinearRamp m_Master;
    unsigned m_uPannerVersion = 0;
    long m_lPannerGlide = 0;   // frames until the inputs' gains have arrived at the panner's new settings
    long m_lShutdownLeft = -1; // frames; -1 once it has ended
    bool m_bShuttingDown = false, m_bSounding = true;
    bool m_bJump = true, m_bFadeIn = false, m_bGainsJump = false;
    bool m_bInputsMove = true; // false: the inputs' settings needn't be read until one changes

    // While only the level's modulation moves the gains, a group call reads only the first cache line of this record
    // for each voice
    struct alignas(64) TStill
    {
        float m_aaGain[2][4] = {}; // per output: the present gain, and [1] + [2] * modulation for the next one
        long m_lWiring = 0;        // m_lWiring of the mixer; 0: not still, and the present gains are in TInput
        TShared<bool> m_bChanged{ true };
        struct TBuffers
        {
            float *m_pIn, *m_pLevelMod, *m_pLeft, *m_pRight;
        } m_Buffers = {}; // m_pRight: null for a single output
    };
    TStill m_Still;
    long m_lWiring = 0; // mixers with the same number have the same buffers
};
}
