/*
 * Plays the chosen bass amplifier's preamp and then a fixed high pass, in place on the preamp's
 * outputs. Coefficients() stores the settings and notes what they call for; at the start of the
 * next block Voice() copies the amplifier's voicing, changes it by gain, master and switches, and
 * sets the preamp and its tone section. Reset() just sets a flag, and OnProcess() clears the
 * filters after Voice().
 */
#include "effects/amps/bass/BassAmp2FX.h"
#include "effects/amps/bass/BassAmp2Params.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

CBassAmp2FX::CBassAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Preamp(m_ProcData, lChannels), m_Output(int(lChannels), 1, m_ProcData, true, false)
{
    const TChainStage output[] = { MakeStage(eBQHighPass, 20.0f) };
    TChainStage applied[1];
    ApplyStages(m_Output, output, applied);
}

void CBassAmp2FX::Coefficients(long lParam, float fValue)
{
    // Refusing an unknown model here lets Voice() use the pointer from FindBassAmp() without a
    // test.
    if (lParam == kModel && !FindBassAmp(long(fValue)))
        return;
    // The |= keeps a reset that is already waiting when a later setting asks for none.
    m_bReset |= (lParam == kModel || lParam == kToneOn) && fValue != m_afParams[lParam];
    m_afParams[lParam] = fValue;
    m_bChanged = true;
}

// Translates the amplifier's mid range, which has three positions, into that of the tone section's switch
float CBassAmp2FX::MidSwitch() const
{
    // Positions 0, 1, 2 become 1, 2, 3 for the modern pair and 0, 2, 4 for the classic one, and
    // stay as they are for the rest.
    const float f = m_afParams[kMidRange];
    switch (long(m_afParams[kModel])) {
    case BassAmp2::kModernAmp:
    case BassAmp2::kModernAmp + 1: return f + 1.0f;
    case BassAmp2::kClassicAmp:
    case BassAmp2::kClassicAmp + 1: return 2.0f * f;
    default: return f;
    }
}

static float MasterDb(float fKnob)
{
    static constexpr float kKnob[] = { 0.0f, 2.5f, 5.0f, 7.5f, 10.0f }, kDb[] = { -60.0f, -10.0f, 0.0f, 4.0f, 12.0f };
    return CInterpolator::GetInterpolatedValue(kKnob, kDb, std::size(kKnob), fKnob);
}

void CBassAmp2FX::Voice()
{
    const TBassAmp* pAmp = FindBassAmp(long(m_afParams[kModel]));
    // Indexed by the amplifier's ESwitch below, so the order has to follow that enum.
    const bool aOn[] = { false, m_afParams[kBright] != 0.0f, m_afParams[kLow] == -1.0f, m_afParams[kHigh] != 0.0f };
    // A copy, so that the changes below start from the table's values in each call instead of
    // piling up.
    TAmpVoicing voicing = pAmp->m_Voicing;
    FollowGain(pAmp->m_aFollowers, m_afParams[kGain], voicing);
    // The master knob adds 0 dB at 5 and 12 dB at 10.
    voicing.m_aStages[2].m_fGaindB += MasterDb(m_afParams[kMaster]);
    for (int b = 0; b < TAmpVoicing::kBands; ++b)
        if (const TBassAmp::ESwitch eSwitch = pAmp->m_aSwitches[b]; eSwitch != TBassAmp::kNone)
            voicing.m_aBands[b].m_bOn = aOn[eSwitch];
    if (m_afParams[kLow] == 1.0f)
        voicing.m_aStages[0].m_eHighPass = EAmpHighPass::Soft; // at 200 Hz
    m_Preamp.Set(voicing, {});

    // Knobs from 0 to 10 become -1 to 1: 5 gives 0 and 7.5 gives 0.5.
    const auto Level = [this](EParam eParam) { return 0.2f * m_afParams[eParam] - 1.0f; };
    CModelEQ& tone = m_Preamp.ToneStack();
    tone.SetUsed(m_afParams[kToneOn] == 1.0f);
    tone.SetParam(CModelEQ::kModel, float(pAmp->m_eToneStack), false);
    tone.SetParam(CModelEQ::kMidSwitch, MidSwitch(), false);
    tone.SetParam(CModelEQ::kLow, Level(kBass), false);
    tone.SetParam(CModelEQ::kMid, Level(kMids), false);
    tone.SetParam(CModelEQ::kHigh, Level(kTreble), true);
}

long CBassAmp2FX::OnProcess(TProcessInfo* pInfo)
{
    if (m_bChanged)
        Voice();
    if (m_bReset) {
        m_Preamp.Reset();
        m_Output.Reset();
    }
    m_bChanged = m_bReset = false;
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    m_Preamp.Process(pInfo->m_ppInputs, pInfo->m_ppOutputs);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Output.SetInput(c, pInfo->m_ppOutputs[c]);
        m_Output.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    m_Output.Process();
    return pInfo->m_lFrames;
}
}
