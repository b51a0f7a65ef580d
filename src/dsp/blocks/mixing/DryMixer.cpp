/*
 * Keeps a map from outputs to inputs and turns it into levels of the mixing matrix, which adds the
 * result to the outputs with 20 ms glides. A route's level is its output's trim times the dry
 * level times 0 or 1 for the mute. When one of these factors changes, the mapped routes are set
 * again. Nothing is heard until a level is set.
 */
#include "dsp/blocks/mixing/DryMixer.h"
#include <algorithm>

inline namespace vxdsp {

CDryMixer::CDryMixer(CProcData& procData, TAudioBusFormat eFormat, unsigned uInputs, unsigned uOutputs, bool&)
    : CMixNtoM(procData, uInputs, uOutputs, 20.0f, true), m_vMap(uOutputs), m_vOffsets(uOutputs, 1.0f)
{
    if (uInputs == 2) {
        int const* pIDs = ChannelIDsForFormat(eFormat);
        for (unsigned j = 0; j < uOutputs && pIDs[j] != -1; ++j) {
            const float fAngle = GetAngleForChannel(eFormat, pIDs[j]);
            // The map starts at 0, so an LFE, a mono bus or an output behind the ID -1 keeps the
            // first input. Angles of -30, 110 and 0 give 0, 1 and kBoth.
            if (!IsLFEChannel(fAngle) && eFormat != kBusMono)
                m_vMap[j] = fAngle < 0.0f ? 0 : fAngle > 0.0f && fAngle < 180.0f ? 1 : kBoth;
        }
    } else if (uInputs == uOutputs) {
        for (unsigned j = 0; j < uOutputs; ++j)
            m_vMap[j] = j;
    }
}

void CDryMixer::SetLevel(float fLevel)
{
    for (unsigned j = 0; j < NumOutputs(); ++j) {
        const float fGain = m_vOffsets[j] * fLevel;
        if (m_vMap[j] == kBoth) {
            SetLevelForInOut(0.5f * fGain, 0, j, 0.0f);
            SetLevelForInOut(0.5f * fGain, 1, j, 0.0f);
        } else {
            SetLevelForInOut(fGain, m_vMap[j], j, 0.0f);
        }
    }
}

void CDryMixer::SetDryLevel(float fLevel)
{
    m_fDryLevel = fLevel;
    SetLevel(m_fMute * m_fDryLevel);
}

void CDryMixer::SetMute(bool bMute)
{
    m_fMute = bMute ? 0.0f : 1.0f;
    SetLevel(m_fMute * m_fDryLevel);
}

void CDryMixer::SetChannelMask(std::span<int const> inputs)
{
    if (inputs.size() != NumOutputs())
        return;
    for (unsigned j = 0; j < NumOutputs(); ++j)
        m_vMap[j] = unsigned(std::clamp(inputs[j], 0, int(NumInputs()) - 1));
    // SetLevel reaches only mapped routes: without this, an input that the new map drops would go
    // on feeding its output.
    SetAllLevels(0.0f);
    SetLevel(m_fMute * m_fDryLevel);
}

void CDryMixer::SetChannelOffsets(std::span<float const> gains)
{
    if (gains.size() != NumOutputs())
        return;
    m_vOffsets.assign(gains.begin(), gains.end());
    SetLevel(m_fMute * m_fDryLevel);
}

void CDryMixer::Process()
{
    CMixNtoM::Process();
    // A dry level of 0 leaves the matrix inactive too, hence the look at the mute.
    m_bSilent = m_fMute == 0.0f && !IsActive();
}
}
