/*
 * Cuts a band out of the sound and lets the part that was cut be mixed in again later. The band
 * pass copies its input, lets the crossfade base run the filters, and writes the difference to the
 * reject buffers. The mixer adds these buffers to its output with a ramped level, so it has to run
 * after the band pass within the same block.
 */
#include "loops/multifx/ZestFXBPFilter.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// The index is the mode. m_iStages must not exceed the two elements of m_aStages.
static constexpr struct { int m_iStages; long m_lHighPass, m_lLowPass; } kModes[] = {
    { 2, eType_HP2_BQ_BW, eType_LP2_BQ_BW },
    { 1, eType_HP2_SVF,   eType_LP2_SVF },
    { 1, eType_HP2_XP,    eType_LP2_XP },
    { 1, eType_HP2_MG,    eType_LP2_MG },
    { 1, eType_HP2_K20,   eType_LP2_K20 },
    { 1, eType_HP2_Bee,   eType_LP2_Bee },
};

CZestFXBPFilter::TStage::TStage(CProcData& procData, long lChannels)
    : m_HighPass(procData, lChannels, eType_HP2_BQ_BW), m_LowPass(procData, lChannels, eType_LP2_BQ_BW)
{}

CZestFXBPFilter::CZestFXBPFilter(CProcData& procData, long lChannels, float** ppWork, float fFadeInMs, float fFadeOutMs)
    : CGenXFade(procData, int(lChannels), int(lChannels), ppWork, fFadeInMs, fFadeOutMs),
      m_lChannels(lChannels), m_aStages{ TStage(procData, lChannels), TStage(procData, lChannels) },
      m_vLowEdge(size_t(procData.m_lNumControlBlocks)), m_vHighEdge(m_vLowEdge.size())
{
    // m_avDry and the pointer arrays have two elements, so lChannels must be 1 or 2.
    for (long c = 0; c < lChannels; ++c)
        m_avDry[c].Allocate(size_t(procData.m_lMaxFrames));
    for (TStage& stage : m_aStages) {
        // The filters keep reading these buffers, which OnProcess fills, so they must not be
        // reallocated.
        stage.m_HighPass.SetModulation(0, m_vLowEdge.data());
        stage.m_LowPass.SetModulation(0, m_vHighEdge.data());
    }
    // Counting down ends in mode 0, which agrees with the initial two stages.
    for (long lMode = long(std::size(kModes)); lMode-- > 0;) // creates every model, so that the audio thread needn't
        SetMode(lMode);
}

void CZestFXBPFilter::SetMode(long lMode)
{
    // A number outside the table selects mode 0: -1 and 6 both do.
    const auto& mode = kModes[lMode > 0 && size_t(lMode) < std::size(kModes) ? lMode : 0];
    m_iStages = mode.m_iStages;
    for (TStage& stage : m_aStages) {
        stage.m_HighPass.SetTypeAndMode(mode.m_lHighPass);
        stage.m_LowPass.SetTypeAndMode(mode.m_lLowPass);
    }
}

void CZestFXBPFilter::SetModulation(long lIndex, float* pBuffer)
{
    // The cutoffs are only remembered, because OnProcess has to compare them first; the resonances
    // go straight to the filters.
    if (lIndex == 0)
        m_pLow = pBuffer;
    else if (lIndex == 1)
        m_pHigh = pBuffer;
    else if (lIndex == 2 || lIndex == 3)
        for (TStage& stage : m_aStages)
            (lIndex == 2 ? stage.m_HighPass : stage.m_LowPass).SetModulation(1, pBuffer);
}

void CZestFXBPFilter::SetInput(long lChannel, float* pBuffer)
{
    m_apIn[lChannel] = In(pBuffer);
    CGenXFade::SetInput(lChannel, pBuffer);
}
void CZestFXBPFilter::SetOutput(long lChannel, float* pBuffer)
{
    m_apOut[lChannel] = Out(pBuffer);
    CGenXFade::SetOutput(lChannel, pBuffer);
}

// What is taken away is the difference between input and output, so it fades with the module
void CZestFXBPFilter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    // Must precede the base's Process: input and output may share a buffer, and the dry sound
    // would be overwritten.
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Copy(m_apIn[c], m_avDry[c].data(), uFrames);
    CGenXFade::Process(lStride, lOffset, ppNodes);
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Sub(m_avDry[c].data(), m_apOut[c], m_apReject[c], uFrames);
}

void CZestFXBPFilter::OnSetInput(long lChannel, float* pBuffer)
{
    // Both stages are connected even if the mode uses one, so SetMode needn't connect anything.
    // The filters form a series only if OnSetOutput gets the same buffer, as each then reads what
    // the one before it wrote.
    for (TStage& stage : m_aStages) {
        stage.m_HighPass.SetInput(lChannel, pBuffer);
        stage.m_LowPass.SetInput(lChannel, pBuffer);
    }
}
void CZestFXBPFilter::OnSetOutput(long lChannel, float* pBuffer)
{
    for (TStage& stage : m_aStages) {
        stage.m_HighPass.SetOutput(lChannel, pBuffer);
        stage.m_LowPass.SetOutput(lChannel, pBuffer);
    }
}

void CZestFXBPFilter::OnReset()
{
    for (TStage& stage : m_aStages) {
        stage.m_HighPass.Reset();
        stage.m_LowPass.Reset();
    }
}

void CZestFXBPFilter::OnProcess(long, long, ICGen**)
{
    // Unless both cutoffs are connected, the edges keep their last values. Low 0.6 with high 0.4
    // gives 0.6 for both.
    for (long k = 0; m_pLow && m_pHigh && k < m_pProcData.m_lNumSubBlocks; ++k) {
        m_vLowEdge[k] = m_pLow[k];
        m_vHighEdge[k] = std::max(m_pLow[k], m_pHigh[k]); // a narrow band rather than nothing
    }
    for (int i = 0; i < m_iStages; ++i)
        m_aStages[i].m_HighPass.Process();
    for (int i = 0; i < m_iStages; ++i)
        m_aStages[i].m_LowPass.Process();
}

void CBandRejectMix::Process()
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const int n = int(std::min(lBlock, lFrames - lFrom));
        // A negative m_fLevel starts at the target without a ramp. From 0 to 1 over 32 frames the
        // step is 1/32: the first frame gets 1/32, the last exactly 1.
        const float fTo = std::clamp(m_pLevel[k], 0.0f, 1.0f), fFrom = m_fLevel < 0.0f ? fTo : m_fLevel,
                    fStep = (fTo - fFrom) / float(n);
        // Stored before the skip below, so the level follows its knob while the band pass is
        // inactive and doesn't ramp from an outdated value afterwards.
        m_fLevel = fTo;
        if (!m_BandPass.GetActive() || (fFrom == 0.0f && fTo == 0.0f))
            continue;
        for (int c = 0; c < 2 && m_apOut[c]; ++c)
            for (int i = 0; i < n; ++i)
                m_apOut[c][lFrom + i] += (fFrom + fStep * float(i + 1)) * m_apReject[c][lFrom + i];
    }
}
}
