#pragma once
#include "dsp/glide/Glide.h"
#include "effects/delay/CrossfeedDelayMod.h"
#include "effects/modulation/ModFlanger.h"
#include "framework/BasicFX.h"
#include "loops/multifx/BriskFXGate.h"
#include "loops/multifx/BriskFXModReverb.h"
#include "loops/multifx/BriskFXPan.h"
#include "loops/multifx/MixStage.h"
#include "loops/multifx/ModulationRows.h"
#include "loops/multifx/ModuleChain.h"
#include "loops/multifx/StepSequencer.h"
#include "loops/multifx/ZestDistortion.h"

inline namespace vxdsp {

// Eight effects in any order, modulated by three step modulators and an XY pad. Mono, stereo, or mono to stereo.
class CBriskFX final : public CBasicFX
{
public:
    // Indexed by the modules' numbers, which settings store
    static constexpr char const* kModuleNames[] = { "gate", "pan",   "filter", "exciter",
                                                    "tube", "modfx", "delay",  "reverb" };

    // Throws std::invalid_argument for other numbers of channels
    CBriskFX(float fFs, long lInputs, long lOutputs, long lMaxFrames);

    void Coefficients(long lParam, float fValue); // by the numbers of BriskFXParams.h; others are ignored
    void SetDSPOrder(CModuleOrder order) { m_Chain.SetOrder(order); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void TickleMemory() override;

    // For editors: values at the end of the last block
    float GetModulation(int iLane) const { return m_aLanes[iLane]->m_fLast; }
    long GetStep() const { return m_aLanes[m_lShownLane]->m_Steps.GetStep(); }
    float GetValue(long lParam) { return m_Rows.LastValue(m_Rows.RowOf(lParam)); } // lParam can be modulated
    float GetPeak(bool bOutput, long lChannel) const { return m_aafPeaks[bOutput][lChannel]; } // since ResetPeaks
    void ResetPeaks() { std::fill_n(m_aafPeaks[0], 4, 0.0f); }

private:
    struct TLane
    {
        TLane(CProcData& procData, CModulationRows& rows, int iLane);
        CStepSequencer m_Steps;
        CAlignedBuffer<float> m_vSteps, m_vScaled;
        CModulationAim m_Aim, m_PanAim;
        long m_lDepthRow, m_lTarget = 0;
        bool m_bOn = false;
        float m_fLast = 0.0f, m_fLastStep = 0.0f; // with and without its depth applied
    };
    void LaneCoefficient(int iLane, long lParam, float fValue);
    void Aim(int iLane);
    bool IsTarget(long lParam) const;
    void UpdateUsed();
    void ApplyInSilence(long lParam, float fValue);
    void Modulate();
    void ProcessPart(TProcessInfo* pInfo, long lFrom, long lFrames);
    void SetDelayTimes();

    CProcData m_ProcData;
    CAlignedBuffer<float> m_vBuffers;
    // m_apSound: the sound, which the modules process in place. m_apWork: buffers that they share for their fades.
    float *m_apSound[2], *m_apWork[2];
    CModulationRows m_Rows;
    CModulationPad m_Pad;
    std::array<std::unique_ptr<TLane>, 3> m_aLanes;
    long m_lShownLane = 0;
    CWholeControlBlocks m_Blocks{ m_Rows };

    CBriskFXGate m_Gate;
    CBriskFXPan m_Pan;
    CMMFilter m_Filter;
    CZestDistortion m_Exciter, m_Tube;
    CModFlanger m_ModFX;
    CCrossfeedDelayMod m_Delay;
    CBriskFXModReverb m_Reverb;
    CModuleChain m_Chain;
    CGlide m_InputGain;
    CMixStage m_MixStage;
    // Modulation rows. Those in m_apLimited are clipped here, because their module takes them as they are.
    float *m_pMix, *m_pOutput, *m_apLimited[2];

    CTimeSync m_Tempo;
    bool m_bDelaySynced = true;
    float m_afDelayTimes[2] = { 0.25f, 0.25f };
    bool m_bFilterOn = false, m_bDistortionOn = false, m_bUsedMayChange = true;
    long m_lFilterType = 0;
    float m_fCutoff = 0.0f, m_fExciter = 0.0f, m_fDirt = 0.0f;
    float m_aafPeaks[2][2] = {}; // of the input and the output
};
}
