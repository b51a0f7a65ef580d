/*
 * Filters the sound with a serial chain and, for some models, three parallel branches whose sum
 * replaces the chain's result. SetParam collects the knobs, and CalcVariEQCoeffs turns them into
 * filter stages. The output buffer also carries the sound from the serial chain to the branches.
 */
#include "effects/amps/ModelEQ.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr int kStages = TModelEQVoicing::kStages;

CModelEQ::CModelEQ(CProcData& procData, long lChannels)
    : CGen(procData), m_lChannels(std::min(lChannels, 2L)), m_Serial(int(m_lChannels), kStages, procData, true, false),
      m_aBranches{ { int(m_lChannels), kStages, procData, true, false },
                   { int(m_lChannels), kStages, procData, true, false },
                   { int(m_lChannels), kStages, procData, true, false } },
      m_apOutputs{ m_pDummyBuf, m_pDummyBuf }
{
    ClearStages(m_Serial);
    for (CBiquadChain& branch : m_aBranches)
        ClearStages(branch);
    for (long c = 0; c < m_lChannels; ++c)
        for (int b = 0; b < kBranches; ++b) {
            // Each branch needs a buffer of its own: all three read the output buffer, so none may
            // write there before the others have run.
            m_aaBuffers[c][b].Allocate(size_t(procData.m_lMaxFrames));
            m_aBranches[b].SetOutput(c, m_aaBuffers[c][b].data());
        }
}

void CModelEQ::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_Serial.SetInput(lChannel, In(pBuffer));
}

// The serial chain's output is also the input of the branches, so all of them have to be moved
// together.
void CModelEQ::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return;
    m_apOutputs[lChannel] = Out(pBuffer);
    m_Serial.SetOutput(lChannel, m_apOutputs[lChannel]);
    for (CBiquadChain& branch : m_aBranches)
        branch.SetInput(lChannel, m_apOutputs[lChannel]);
}

void CModelEQ::Reset()
{
    m_Serial.Reset();
    for (CBiquadChain& branch : m_aBranches)
        branch.Reset();
}

void CModelEQ::SetParam(long lParam, float fValue, bool bCalc)
{
    if (lParam < 0 || lParam >= kNumParams)
        return;
    // Adds to the flag rather than setting it, so that changes made earlier with bCalc false
    // aren't lost. Several knobs can thus be set with one calculation at the end.
    m_bChanged |= m_aParams[lParam] != fValue;
    m_aParams[lParam] = fValue;
    if (bCalc)
        CalcVariEQCoeffs();
}

void CModelEQ::CalcVariEQCoeffs()
{
    if (!m_bChanged)
        return;
    m_bChanged = false;
    const float* p = m_aParams;
    const TModelEQKnobs knobs = { p[kLow],          p[kLowMid],  p[kLowMidFreq],  p[kMid],  p[kMidFreq],
                                  p[kMidQ],         p[kHighMid], p[kHighMidFreq], p[kHigh], long(p[kMidSwitch]),
                                  m_pProcData.m_fFs };
    TModelEQVoicing voicing;
    // An unknown model leaves the filters as they were. The flag is already cleared, so the next
    // attempt waits for another change.
    if (!VoiceModelEQ(long(p[kModel]), knobs, voicing))
        return;

    ApplyStages(m_Serial, voicing.m_aaStages[TModelEQVoicing::kS], m_Voicing.m_aaStages[TModelEQVoicing::kS]);
    for (int b = 0; b < kBranches; ++b)
        ApplyStages(m_aBranches[b], voicing.m_aaStages[b + 1], m_Voicing.m_aaStages[b + 1]);
    // Applies just when going from serial to parallel; branches that are already running keep
    // their state and play on without a break.
    if (voicing.m_bParallel && !m_Voicing.m_bParallel)
        for (CBiquadChain& branch : m_aBranches)
            branch.Reset(); // their state is old, because they haven't run
    m_Voicing.m_bParallel = voicing.m_bParallel;
}

void CModelEQ::Process()
{
    if (!m_lUsed)
        return;
    m_Serial.Process();
    // For a serial model the output is complete at this point.
    if (!m_Voicing.m_bParallel)
        return;
    for (CBiquadChain& branch : m_aBranches)
        branch.Process();
    const long lFrames = m_pProcData.m_lFrames;
    for (long c = 0; c < m_lChannels; ++c) {
        const float *pX = m_aaBuffers[c][0].data(), *pY = m_aaBuffers[c][1].data(), *pZ = m_aaBuffers[c][2].data();
        float* pOut = m_apOutputs[c];
        for (long i = 0; i < lFrames; ++i)
            pOut[i] = pX[i] + pY[i] + pZ[i];
    }
}

void CModelEQ::TickleMemory()
{
    m_Serial.TickleMemory();
    for (CBiquadChain& branch : m_aBranches)
        branch.TickleMemory();
}
}
