#include "analysis/notes/ZuzeZavavService.h"
#include "platform/AudioFileIO.h"
#include <algorithm>

VXDSPZuzeZavavService::VXDSPZuzeZavavService(float fFs) { Setup(fFs); }

VXDSPZuzeZavavService::VXDSPZuzeZavavService(CFileRef const& file)
{
    CAudioFileIO reader;
    if (reader.Open(file, 0) == 0)
        Setup(float(reader.GetSampleRate()));
}

void VXDSPZuzeZavavService::Setup(float fFs)
{
    m_pTuner.reset();
    m_pProcData = std::make_unique<CProcData>(kBlock, fFs, 0.0004f);
    m_pTuner = std::make_unique<CZuzeZavav>(*m_pProcData);
}

float* VXDSPZuzeZavavService::GetTuneResult(float const* pMono, long long llFrames)
{
    if (!m_pTuner)
        return nullptr;
    for (long long ll = 0; pMono && ll < llFrames; ll += kBlock) {
        m_pProcData->BeginBlock(long(std::min<long long>(kBlock, llFrames - ll)), long(ll));
        m_pTuner->SetInput(0, const_cast<float*>(pMono + ll));
        m_pTuner->Process();
    }
    return m_pTuner->GetTuneResultPointer();
}

float* VXDSPZuzeZavavService::GetTuneResult(CFileRef const& file)
{
    CAudioFileIO reader;
    if (reader.Open(file, 0) != 0)
        return nullptr;
    long long llFrames = 0;
    const std::unique_ptr<float[]> pMono(reader.CreateMonoBuffer(llFrames, 0, 0));
    if (!pMono)
        return nullptr;
    if (!m_pProcData || m_pProcData->m_fFs != float(reader.GetSampleRate()))
        Setup(float(reader.GetSampleRate()));
    return GetTuneResult(pMono.get(), llFrames);
}
