#include "analysis/notes/ZuzeZavavService.h"
#include "platform/AudioFileIO.h"
#include <algorithm>

VXDSPZuzeZavavService::VXDSPZuzeZavavService(float fFs) { Setup(fFs); }

VXDSPZuzeZavavService::VXDSPZuzeZavavService(CFileRef& file)
{
    if (CreateMonoBufferFromFile(file))
        Setup(m_fFileFs);
}

float* VXDSPZuzeZavavService::CreateMonoBufferFromFile(CFileRef& file)
{
    m_pMono.reset();
    CAudioFileIO reader;
    if (reader.Open(file, 0) == 0) {
        m_fFileFs = float(reader.GetSampleRate());
        m_llFrames = 0;
        m_pMono.reset(reader.CreateMonoBuffer(m_llFrames, 0, 0));
    }
    return m_pMono.get();
}

void VXDSPZuzeZavavService::Setup(float fFs)
{
    m_pTuner.reset();
    m_pProcData = std::make_unique<CProcData>(kBlock, fFs, 0.0004f);
    m_pTuner = std::make_unique<CZuzeZavav>(*m_pProcData);
}

float* VXDSPZuzeZavavService::GetTuneResult(float* pMono, long long llFrames)
{
    if (!m_pTuner)
        return nullptr;
    for (long long ll = 0; pMono && ll < llFrames; ll += kBlock) {
        m_pProcData->BeginBlock(long(std::min<long long>(kBlock, llFrames - ll)), long(ll));
        m_pTuner->SetInput(0, pMono + ll);
        m_pTuner->Process();
    }
    return m_pTuner->GetTuneResultPointer();
}

float* VXDSPZuzeZavavService::GetTuneResult(CFileRef& file)
{
    if (!CreateMonoBufferFromFile(file))
        return nullptr;
    if (!m_pProcData || m_pProcData->m_fFs != m_fFileFs)
        Setup(m_fFileFs);
    return GetTuneResult(m_pMono.get(), m_llFrames);
}

unsigned VXDSPZuzeZavavService::GetStringsDetected() const { return m_pTuner ? m_pTuner->GetStringsDetected() : 0; }
VXDSPZuzeZavavService::~VXDSPZuzeZavavService() = default;
