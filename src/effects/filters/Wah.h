#pragma once
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/blocks/mixing/Scaler.h"
#include "dsp/filters/Biquad.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/ModShaper.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "framework/Source.h"
#include <memory>

inline namespace vxdsp {

// A wah for one or two channels: the pedal, and for the auto wah the sound's level, move two filters along curves.
// Unless off, it is silent until SetFxLeveldB has been called. Everything runs on the processing thread.
class CWah final : public CGen
{
public:
    enum eWahType : int32_t {
        eOff = -1,                                      // lets everything through
        eRidoroRoz, eOptoWah1, eOptoWah2, eResonantLP, eResonantHP, ePeak, eZavuzuzIvo, eRetroWah, eRetroWah2,
        kNumTypes
    };

    CWah(CProcData& procData, long lChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override; // the channels; set after them, 2 and 3 control the auto wah
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Start() override { m_Pedal.Reset(); } // the pedal's value jumps to its position
    void Process() override;

    void SetWahType(eWahType eType) // fades while it plays
    {
        if (eType >= eOff && eType < kNumTypes)
            m_eWanted = eType;
    }
    void SetWahTypeInUse(eWahType eType); // at once

    // The curves are read at offset + range * pedal, from -0.5 to 1.5
    void SetPedalPosition(float f)
    {
        m_fPosition = f;
        MovePedal();
    }
    void SetPosOffset(float f)
    {
        m_fOffset = f;
        MovePedal();
    }
    void SetRangeScale(float f)
    {
        m_fRange = f;
        MovePedal();
    }
    void SetWah(bool bJump);                   // to the pedal's position again; bJump: at once
    void SetQScale(float f) { m_fQScale = f; } // above 1: more resonance

    void SetFxLeveldB(float fDB);
    void SetAutoGainDepth(float f); // 1: as loud as the input, 0: as the filters make it
    void SetAutoWahDepth(float f);  // how far a full-scale level moves the pedal
    void SetAutoWahAttack(float fMilliseconds) { m_WahLevel.SetAttack(fMilliseconds); }
    void SetAutoWahRelease(float fMilliseconds) { m_WahLevel.SetRelease(fMilliseconds); }

private:
    static constexpr long kPoints = 9;
    static constexpr long kUnused = -1;
    struct TType
    {
        float m_fHighPassHz; // 0: none
        long m_lFirstMode, m_lSecondMode;
        float m_aaCurves[6][kPoints];
        float m_aParallel[kPoints] = {}; // level of the input's lows, which pass beside the filters
    };
    static const TType kTypes[kNumTypes];

    enum EControl {
        kLevel1, kCutoff1, kQ1, kLevel2, kCutoff2, kQ2, kParallel, // the curves
        kPedal, kWahLevel, kWahDepth, kInputLevel, kOutputLevel, kAutoGain, kFxLevel, kNumControls
    };
    struct TChannel
    {
        TChannel(CProcData& procData);
        CStateVarTV m_First, m_Second;
        CBiquad m_HighPass, m_Parallel;
        CAlignedBuffer<float> m_Lows;
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
    };

    float* Control(EControl e) { return &m_Controls[size_t(e) * size_t(m_pProcData.m_lNumControlBlocks)]; }
    void ResetFilters();
    void MovePedal();
    void LoadResonance();
    void AddLows();
    void AutoGain();

    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    CAlignedBuffer<float> m_Controls; // one value for each control block
    CSource m_Pedal, m_FxLevel, m_WahDepth, m_AutoGainDepth;
    CEnvFollower m_WahLevel, m_InputLevel, m_OutputLevel;
    CScaler m_Output;
    CModShaper m_Curves;
    CGlide m_Fade;                            // around a change of the type
    float m_fLows = 0.0f, m_fAutoGain = 1.0f; // gains at the end of the last block

    eWahType m_eWanted = eOff, m_eType = kNumTypes;
    float m_fPosition = 0.0f, m_fOffset = 0.0f, m_fRange = 1.0f;
    float m_fQScale = 1.0f, m_fLoadedQScale = 0.0f; // 0: none
    bool m_bFresh = true;
};
}
