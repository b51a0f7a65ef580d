/*
 * Plays one of six models over a copy of the input, then applies the gain, a high pass and, after
 * a long silence, plain zeros. SetModel and Idle look after the models from idle calls, while
 * OnProcess plays through the same manager. The constructor picks a model itself, so the first
 * SetModel from outside already replaces one.
 */
#include "effects/mastering/MasteringChainFX.h"
#include "effects/mastering/ModelEngine.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr long kMemory = 41000; // frames after which nothing of the last sound is left

CAnalogModelingMasteringChainFX::CAnalogModelingMasteringChainFX(float fFs, unsigned long uChannels, long lMaxFrames,
                                                                 float fFadeMs)
    : CBasicFX(fFs, long(uChannels), long(uChannels), nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 32L),
      m_HighPass(fFs, long(uChannels), lMaxFrames, 4, false, false),
      m_Manager(m_ProcData, long(uChannels), fFadeMs, ModelsFromTo(10, 15)), m_vpInputs(uChannels),
      m_Gain(CGlide::Frames(20.0f, fFs), 1.0f)
{
    m_Gain.Set(1.0f);
    for (unsigned long c = 0; c < uChannels; ++c)
        m_vInputs.emplace_back(size_t(lMaxFrames));
    for (int b = 0; b < 4; ++b) { // an eighth-order filter
        m_HighPass.SetType(-1, b, eBQHighPass, false);
        m_HighPass.SetFrequency(-1, b, 20.0f, false);
        m_HighPass.SetQ_VariButtN(-1, b, 0.71f, 8, b + 1);
    }
    SetModel(kThermionicOn);
}

void CAnalogModelingMasteringChainFX::SetModel(AMMCDeviceType eDevice)
{
    // Follows the order of AMMCDeviceType, not that of the model numbers: kAPIOn, position 2, is
    // model 14 and kGMLOn, position 4, is model 12. A value outside the enum gets model 10.
    static constexpr int kModels[] = { 10, 11, 14, 15, 12, 13 };
    m_Manager.UpdateModelsOnMainThread(VAVozivuzOvuzadov::RealtimeFXModel(
        eDevice >= kThermionicOn && eDevice <= kGMLOff ? kModels[eDevice] : kModels[0]));
}

void CAnalogModelingMasteringChainFX::Reset()
{
    m_Manager.Reset();
    m_HighPass.Reset();
    m_Gain.Jump();
    m_lSilent = 0;
}

long CAnalogModelingMasteringChainFX::OnProcess(TProcessInfo* pInfo)
{
    const long n = pInfo->m_lFrames;
    m_ProcData.BeginBlock(n, pInfo->m_lPosition);
    bool bSilent = true;
    for (size_t c = 0; c < m_vpInputs.size(); ++c) {
        const float* const pIn = pInfo->m_ppInputs[c];
        m_vpInputs[c] = m_vInputs[c].data();
        std::copy_n(pIn, n, m_vpInputs[c]);
        bSilent = bSilent && std::all_of(pIn, pIn + n, [](float f) { return f == 0.0f; });
    }
    // The cap keeps the count from growing without end, yet leaves it above kMemory. With blocks
    // of 512 frames, 81 silent ones make 41472, so the 81st is the first to be blanked.
    m_lSilent = bSilent ? std::min(m_lSilent + n, kMemory + n) : 0;
    const std::span<float*> played = m_Manager.ProcessModel(m_vpInputs, int(n));
    const TRamp gain = m_Gain.Next(n);
    for (size_t c = 0; c < m_vpInputs.size(); ++c)
        gain.Scale(played[c], pInfo->m_ppOutputs[c], n);
    TProcessInfo outputs(pInfo->m_lPosition, n, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_HighPass.Process(&outputs);
    // Model and filter have run all the same, so sound after a pause meets their up-to-date state.
    for (size_t c = 0; c < m_vpInputs.size() && m_lSilent > kMemory; ++c)
        std::fill_n(pInfo->m_ppOutputs[c], n, 0.0f);
    return n;
}
}
