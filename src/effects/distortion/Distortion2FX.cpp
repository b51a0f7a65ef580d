/*
 * Runs one of two kinds of distortion, a node per channel or a tube amplifier for all channels,
 * and adds the wet and dry sound at separate levels. SetType picks the kind through m_pTubes,
 * where null stands for the nodes. Tone, drive and gain go to both kinds, so a change of type
 * needs no new settings. Both write to m_aWet, and the dry sound passes through a history from
 * which it can be read with a delay.
 */
#include "effects/distortion/Distortion2FX.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

// Called while the base class is being constructed, so it throws before any buffer is sized with
// 0.
static long Checked(long lMaxFrames)
{
    if (lMaxFrames == 0)
        throw std::logic_error("CDistortion2FX: buffer size is zero");
    return lMaxFrames;
}

// Both amplifiers are built with the same arguments, so the latency of m_Hard stands for both.
CDistortion2FX::CDistortion2FX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, Checked(lMaxFrames)),
      m_ProcData(lMaxFrames, fFs, 1L), m_aNodes{ CVariDistortion(m_ProcData), CVariDistortion(m_ProcData) },
      m_Hard(m_ProcData, int(lChannels), 4, 7), m_Soft(m_ProcData, int(lChannels), 4, 7),
      m_lTubeLatency(m_Hard.GetLatency()), m_Wet(CGlide::Frames(20.0f, fFs)), m_Dry(CGlide::Frames(20.0f, fFs))
{
    const auto setUp = [](CTubePowerAmp& tubes, CTubePowerAmp::eMode eMode, float fInterstageDrive, int iKey) {
        tubes.SetPhaseSplitter(eMode);
        tubes.SetPowerStage(eMode);
        tubes.SetInterstageDrive(fInterstageDrive);
        tubes.CalcResetValues(iKey);
    };
    setUp(m_Soft, CTubePowerAmp::eV3, 4.0f, kTubesSoft);
    setUp(m_Hard, CTubePowerAmp::eV1, 2.0f, kTubesHard);
    // The arrays have kChannels entries, hence the bound. All engines can share m_aWet because one
    // kind runs per block.
    for (long c = 0; c < std::min(lChannels, kChannels); ++c) {
        m_aDry[c] = CHistoryBuffer(m_lTubeLatency, lMaxFrames);
        m_aWet[c].Allocate(size_t(lMaxFrames));
        m_aNodes[c].SetOutput(0, m_aWet[c].data());
        m_Hard.SetOutput(c, m_aWet[c].data());
        m_Soft.SetOutput(c, m_aWet[c].data());
    }
}

void CDistortion2FX::SetType(long lType)
{
    m_pTubes = lType == kTubesSoft ? &m_Soft : lType == kTubesHard ? &m_Hard : nullptr;
    if (m_pTubes)
        m_pTubes->Reset(); // it still holds old sound
    else
        for (CVariDistortion& node : m_aNodes)
            node.SetType(lType);
    m_Wet.JumpTo(0.0f); // and fades in after this
}

void CDistortion2FX::SetPreGain(float fDB)
{
    m_fPreGain = fDB;
    for (CVariDistortion& node : m_aNodes)
        node.SetPreGain(fDB);
    SetTubeDrive();
}
void CDistortion2FX::SetDrive(float fDrive)
{
    m_fDrive = fDrive;
    for (CVariDistortion& node : m_aNodes)
        node.SetDrive(fDrive);
    SetTubeDrive();
}
void CDistortion2FX::SetTubeDrive()
{
    // The drive depends on two settings, so SetPreGain and SetDrive each store theirs and come
    // here. From m_fDrive 0 to 1 the drive rises from 18 below the pre-gain up to it, while the
    // post drive falls from 6 to 1 and offsets part of the loudness.
    for (CTubePowerAmp* p : { &m_Hard, &m_Soft }) {
        p->SetDrive(m_fPreGain + 18.0f * m_fDrive - 18.0f);
        p->SetPostDrive(6.0f - 5.0f * m_fDrive);
    }
}
void CDistortion2FX::SetTone(float fDB)
{
    for (CVariDistortion& node : m_aNodes)
        node.SetTone(fDB);
    m_Hard.SetTone(fDB);
    m_Soft.SetTone(fDB);
}
void CDistortion2FX::SetLevels(float fWet, float fDry)
{
    m_Wet.Set(fWet);
    m_Dry.Set(fDry);
}

void CDistortion2FX::Reset()
{
    m_Wet.Jump();
    m_Dry.Jump();
    for (CVariDistortion& node : m_aNodes)
        node.Reset();
    // Clears both amplifiers, including the one not in use.
    m_Hard.Reset();
    m_Soft.Reset();
    for (CHistoryBuffer& dry : m_aDry)
        dry.Reset();
}

long CDistortion2FX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // Has to come before any engine runs, since all of them were built on m_ProcData.
    m_ProcData.BeginBlock(lFrames, m_lPosition);
    float* apDry[kChannels];
    for (long c = 0; c < m_lNumOutputs; ++c) {
        apDry[c] = m_aDry[c].Append(lFrames);
        std::copy_n(pInfo->m_ppInputs[c], lFrames, apDry[c]);
        if (m_pTubes) {
            // Here the amplifier just gets its inputs; it runs once after the loop, when all
            // channels are in place. The nodes handle one channel each and run at once.
            m_pTubes->SetInput(c, apDry[c]);
        } else {
            m_aNodes[c].SetInput(0, apDry[c]);
            m_aNodes[c].Process();
        }
    }
    if (m_pTubes)
        m_pTubes->Process();
    const TRamp wet = m_Wet.Next(lFrames), dry = m_Dry.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // Scale overwrites the output and Add builds on it, so their order matters. By then the
        // input has been copied, which allows processing in place.
        wet.Scale(m_aWet[c].data(), pInfo->m_ppOutputs[c], lFrames);
        dry.Add(apDry[c] - GetProcessDelay(), pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}
}
