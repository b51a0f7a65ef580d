#include "dsp/synthfilters/MMFilterTypeWrapperBase.h"
#include <algorithm>

CMMFilterTypeWrapperBase::CMMFilterTypeWrapperBase(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff)
    : CMMFilterType(procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, 0), m_vIn(size_t(lChannels)), m_vOut(size_t(lChannels)),
      m_vDriven(size_t(lChannels * procData.m_lMaxFrames)), m_vDriveGain(size_t(procData.m_lNumControlBlocks))
{
    if (!IsGrouped())
        return;
    m_vInterleavedIn.resize(size_t(4 * procData.m_lMaxFrames));
    m_vInterleavedOut.resize(m_vInterleavedIn.size());
    for (TModulation& modulation : m_aModulations)
        modulation.m_vLanes.resize(size_t(4 * procData.m_lNumControlBlocks));
}

void CMMFilterTypeWrapperBase::AddEngine(std::unique_ptr<CGen> pEngine)
{
    if (IsGrouped()) {
        pEngine->SetInput(0, m_vInterleavedIn.data());
        pEngine->SetOutput(0, m_vInterleavedOut.data());
    }
    m_vEngines.push_back(std::move(pEngine));
}

void CMMFilterTypeWrapperBase::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lNumChannels)
        m_vIn[size_t(lChannel)] = pBuffer;
}

void CMMFilterTypeWrapperBase::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lNumChannels)
        return;
    m_vOut[size_t(lChannel)] = pBuffer;
    if (!IsGrouped())
        m_vEngines[size_t(lChannel)]->SetOutput(0, pBuffer);
}

void CMMFilterTypeWrapperBase::SetModulation(long lIndex, float* pBuffer)
{
    CMMFilterType::SetModulation(lIndex, pBuffer);
    const long lEngineIndex = GetSpecificModulationMode(lIndex);
    if (lIndex < 0 || lIndex > 1 || lEngineIndex < 0)
        return;                                         // the drive's is read here
    TModulation& modulation = m_aModulations[lIndex];
    modulation.m_pSource = pBuffer;
    for (auto& pEngine : m_vEngines)
        pEngine->SetModulation(lEngineIndex, pBuffer && IsGrouped() ? modulation.m_vLanes.data() : pBuffer);
}

void CMMFilterTypeWrapperBase::Reset()
{
    for (auto& pEngine : m_vEngines)
        pEngine->Reset();
}

void CMMFilterTypeWrapperBase::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    for (auto& pEngine : m_vEngines)
        pEngine->Process(lStride, lOffset, ppNodes);
}

// A gain for each control block, and the shaped input of each channel
void CMMFilterTypeWrapperBase::Drive(long lFrames)
{
    const float* pMod = m_pfMod[2];
    const long lBlock = m_pProcData.m_lControlBlockSize;
    for (long k = 0; k * lBlock < lFrames; ++k)
        m_vDriveGain[size_t(k)] = 0.5f + 4.0f * (pMod ? std::clamp(m_fDrive + pMod[k], 0.0f, 1.0f) : m_fDrive);
    for (long c = 0; c < m_lNumChannels; ++c) {
        const float* pIn = m_vIn[size_t(c)];
        float* pOut = m_vDriven.data() + c * m_pProcData.m_lMaxFrames;
        for (long lStart = 0; pIn && lStart < lFrames; lStart += lBlock) {
            const float fGain = m_vDriveGain[size_t(lStart / lBlock)];
            for (long i = lStart; i < std::min(lStart + lBlock, lFrames); ++i) {
                const float u = std::clamp(pIn[i] * fGain, -1.0f, 1.0f);
                pOut[i] = u * (1.5f - 0.5f * u * u);
            }
        }
    }
}

void CMMFilterTypeWrapperBase::TakeDriveBack(long lFrames)
{
    const long lBlock = m_pProcData.m_lControlBlockSize;
    for (float* pOut : m_vOut)
        for (long lStart = 0; pOut && lStart < lFrames; lStart += lBlock) {
            const float fGain = m_vDriveGain[size_t(lStart / lBlock)];
            for (long i = lStart; fGain < 1.0f && i < std::min(lStart + lBlock, lFrames); ++i)
                pOut[i] /= fGain;
        }
}

void CMMFilterTypeWrapperBase::Process()
{
    const long lFrames = m_pProcData.m_lFrames, lChannels = m_lNumChannels;
    const bool bDrive = m_fDrive != 0.0f || m_pfMod[2];
    if (bDrive)
        Drive(lFrames);
    const auto Input = [&](long c) {
        float* pIn = m_vIn[size_t(c)];
        return bDrive && pIn ? m_vDriven.data() + c * m_pProcData.m_lMaxFrames : pIn;
    };

    if (IsGrouped()) {
        for (long c = 0; c < lChannels; ++c)
            if (const float* pIn = Input(c))
                for (long i = 0; i < lFrames; ++i)
                    m_vInterleavedIn[size_t(4 * i + c)] = pIn[i];
        for (TModulation& modulation : m_aModulations)
            for (long k = 0; modulation.m_pSource && k < m_pProcData.m_lNumSubBlocks; ++k)
                std::fill_n(modulation.m_vLanes.begin() + 4 * k, 4, modulation.m_pSource[k]);
        ICGen* apEngines[4];
        for (long j = 0; j < 4; ++j)
            apEngines[j] = m_vEngines[size_t(std::min(j, lChannels - 1))].get();
        apEngines[0]->Process(4, lChannels, apEngines);
        for (long c = 0; c < lChannels; ++c)
            if (float* pOut = m_vOut[size_t(c)])
                for (long i = 0; i < lFrames; ++i)
                    pOut[i] = m_vInterleavedOut[size_t(4 * i + c)];
    } else {
        for (long c = 0; c < lChannels; ++c) {
            m_vEngines[size_t(c)]->SetInput(0, Input(c));
            m_vEngines[size_t(c)]->Process();
        }
    }
    if (bDrive)
        TakeDriveBack(lFrames);
}
