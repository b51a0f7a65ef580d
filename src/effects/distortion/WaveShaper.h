#pragma once
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// Sends one or two channels through a curve, with a gain before it, a compensation that keeps the loudness at a
// reference level, a mix with the dry signal, and twice the sample rate on request
class CWaveShaper : public CGen
{
public:
    enum eWSType : long {
        kOff, kTanh, kSine, kLinCube, kTube, kSine2, kSquared, kDiode, k5thSoftClip, k9thSoftClip, k13thSoftClip,
        kZestTube, kZestMech, kZestBit, kZestBit2, kLinear, kOverdrive, kVariKnee, kQuantec, kNumWSTypes
    };

    static constexpr long kLatency = 5; // with oversampling: half the length of its filters

    explicit CWaveShaper(CProcData& procData);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;   // with a second output it is stereo
    void SetModulation(long lIndex, float* pBuffer) override; // 0 input scale, 1 shape: a value per control block
    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    long GetLatency() override { return m_bOversampling || m_bKeepsLatency ? kLatency : 0; }

    virtual void SetType(eWSType eType)
    {
        if (eType >= kOff && eType < kNumWSTypes)
            m_eType = eType;
    }
    virtual void SetInputScale(float f) { m_InputScale.Set(f); } // -1 to 1: the gain is (f + 1)^3
    virtual void SetShape(float f) { m_Shape.Set(f); }
    virtual void SetReferenceLevel(float f) { m_fReferenceLevel = f; } // at which the loudness stays the same
    virtual void EnableLevelComp(bool bOn) { m_fCompAmount = bOn ? 1.0f : 0.0f; }
    virtual void SetLevelCompAmount(float f) { m_fCompAmount = f > 1.0f ? 1.0f : f > 0.0f ? f : 0.0f; }
    virtual void SetDryScale(float f) { m_Dry.Set(f); }
    virtual void SetWetScale(float f) { m_Wet.Set(f); }

    // Both take effect with the next block
    void SetOversampling(long lFactor) { m_bOversampling = lFactor > 1; } // 1 or 2
    void SetKeepsLatency(bool bKeeps) { m_bKeepsLatency = bKeeps; }       // as late without oversampling as with it

    // Shapes one sample, for graphs; fGain: as for SetInputScale
    static float Evaluate(eWSType eType, float x, float fGain, float fShape);

private:
    // Everything that glides
    struct TState
    {
        float m_fGain = 1.0f, m_fShape = 0.0f, m_fOffset = 0.0f, m_fComp = 1.0f, m_fDry = 0.0f, m_fWet = 1.0f;
    };
    struct TKey
    {
        float m_fGain = -1e11f, m_fShape = 0.0f, m_fLevel = 0.0f, m_fAmount = 0.0f;
        bool operator==(const TKey&) const = default;
    };

    template <class F> static auto WithCurve(eWSType eType, F&& f);
    template <class C> TState Target(const C& curve, float fGain, float fShape, float fDry, float fWet);
    template <class C>
    void Render(C curve, const float* pIn, float* pOut, long lFrames, long lStride, const TState& from,
                const TState& to) const;
    template <class C>
    void RunLate(C curve, long lFrom, long lFrames, long lStride, const TState& from, const TState& to);

    float* m_apIn[2] = { m_pNullBuf, m_pNullBuf };
    float* m_apOut[2];
    float* m_apMod[2] = {};
    long m_lChannels = 1;
    eWSType m_eType = kOff;
    float m_fReferenceLevel = 0.05f, m_fCompAmount = 1.0f;
    bool m_bReset = true, m_bOversampling = false, m_bKeepsLatency = false;
    CGlide m_InputScale, m_Shape, m_Dry, m_Wet;
    eWSType m_eRunning = kOff;
    TState m_State;
    TKey m_Measured; // the settings for which m_State's offset and compensation were found

    // With latency: the last samples of each channel before the current block. These are the input, and both halves of
    // the curve's output at twice the rate.
    long m_lRunningRate = 0; // 0: no latency, 1: latency, 2: latency and twice the rate
    float m_aaafPast[2][3][kLatency] = {};
    CAlignedBuffer<float> m_aRow[3];
};
}
