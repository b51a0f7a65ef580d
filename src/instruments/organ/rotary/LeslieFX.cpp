/*
 * Averages the inputs into one private mono buffer, then has the rotary speaker render that buffer
 * into at most two output channels, one block per call.
 */
#include "instruments/organ/rotary/LeslieFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CLeslieFX::CLeslieFX(long lMaxFrames, float fFs, long lInputs, long lOutputs, bool bResponses)
    : CBasicFX(fFs, std::max(lInputs, 1L), lOutputs, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 1L),
      m_Leslie(m_ProcData, 2, bResponses), m_Input(size_t(lMaxFrames))
{
    // Bound once for good: each block refills this buffer in place, so it must not be reallocated.
    m_Leslie.SetInput(0, m_Input.data());
}

long CLeslieFX::OnProcess(TProcessInfo* pInfo)
{
    const Vec::TLen n = Vec::TLen(pInfo->m_lFrames);
    std::copy_n(pInfo->m_ppInputs[0], n, m_Input.data());
    if (m_lNumInputs > 1) {
        for (long c = 1; c < m_lNumInputs; ++c)
            Vec::Add(m_Input.data(), pInfo->m_ppInputs[c], m_Input.data(), n);
        Vec::Scale(m_Input.data(), 1.0f / float(m_lNumInputs), m_Input.data(), n);
    }
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    // With a single output, only speaker channel 0 gets a destination.
    for (long c = 0; c < std::min(m_lNumOutputs, 2L); ++c)
        m_Leslie.SetOutput(c, pInfo->m_ppOutputs[c]);
    m_Leslie.Process();
    return pInfo->m_lFrames;
}
}
