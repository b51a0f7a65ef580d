#pragma once
#include "dsp/glide/Glide.h"
#include "effects/vocoder/MurmurLfo.h"
#include "effects/vocoder/MurmurSynthesis.h"
#include "framework/BasicFX.h"
#include "framework/Source.h"

inline namespace vxdsp {

// A filter bank with two sets of levels that are set by hand; a fader and an LFO fade between them. The sound is the
// same in blocks of any length.
class CMurmurFB final : public CBasicFX
{
public:
    struct TSet
    {
        std::array<float, TMurmurBands::kMax> m_aLevels{}; // 0 to 1
        float m_fBoost = 0.0f;                             // dB
    };
    struct TLfo
    {
        float m_fRate = 1.0f; // see CMurmurLfo
        long m_lWave = 0;
        float m_fDepth = 0.0f;
    };
    struct TSettings
    {
        std::array<TSet, 2> m_aSets;
        float m_fFade = 0.0f;                // 0 the first set, 1 the second
        CMurmurSynthesis::TSettings m_Bands; // Set replaces the centre
        bool m_bStereo = false;              // left and right stay apart
        float m_fShift = 0.0f;               // of the bands: 1 is two and a half octaves up
        TLfo m_ToShift, m_ToFade;
        float m_fLevel = 0.0f; // dB
    };

    CMurmurFB(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    void Set(TSettings const& settings);
    void Reset() override;
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    using TLanes = std::array<TFloat8, TMurmurBands::kGroups>;
    void BeginControlBlock();
    void Render(TProcessInfo const& info, long lOffset, long lFrames);

    CProcData m_ControlBlock;
    TSettings m_Settings;
    std::array<CMurmurSynthesis, 2> m_aSynthesis; // left and right
    CMurmurLfo m_ToShift, m_ToFade;
    CSource m_Shift, m_Fade;
    float m_fShift = 0.0f, m_fFade = 0.0f; // the outputs of m_Shift and m_Fade
    CGlide m_Level;
    const float m_fLevelWeight;
    std::array<TLanes, 2> m_aTargets{}, m_aLevels{}; // of the two sets
    TLanes m_Now{}, m_Step{};                        // the mix of both that is heard, and its step a frame
    bool m_bJumps = true;
    long m_lDone = 0; // frames of the control block
    CAlignedBuffer<float> m_Levels, m_Left, m_Right, m_LeftSum, m_RightSum;
};
}
