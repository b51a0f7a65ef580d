/*
 * Runs the tuner over sound in blocks of 1024 and copies its answers into m_afResults, so that the
 * pointer callers get doesn't depend on the tuner used. Live sound goes to m_pLive, which keeps
 * its state between calls, while each file gets a tuner that ends with the call. Both overwrite
 * the same results and detected strings.
 */
#include "analysis/notes/ZuzeZavavService.h"
#include "platform/AudioFileIO.h"
#include <algorithm>

inline namespace vxdsp {

VXDSPZuzeZavavService::VXDSPZuzeZavavService(float fFs) : m_pLive(std::make_unique<TTuner>(fFs)) {}

VXDSPZuzeZavavService::VXDSPZuzeZavavService(CFileRef& file)
{
    if (CreateMonoBufferFromFile(file))
        m_pLive = std::make_unique<TTuner>(m_fFileFs);
}

float* VXDSPZuzeZavavService::CreateMonoBufferFromFile(CFileRef& file)
{
    // Frees the buffer of the file before, so a pointer handed out earlier ends here, even if the
    // new file can't be read.
    m_pMono.reset();
    CAudioFileIO reader;
    if (reader.Open(file, 0) == 0) {
        m_fFileFs = float(reader.GetSampleRate());
        m_llFrames = 0;
        m_pMono.reset(reader.CreateMonoBuffer(m_llFrames, 0, 0));
    }
    return m_pMono.get();
}

void VXDSPZuzeZavavService::Listen(TTuner& tuner, float* pMono, long long llFrames)
{
    for (long long ll = 0; ll < llFrames; ll += kBlock) {
        tuner.m_ProcData.BeginBlock(long(std::min<long long>(kBlock, llFrames - ll)), long(ll));
        tuner.m_Tuner.SetInput(0, pMono + ll);
        tuner.m_Tuner.Process();
    }
    std::copy_n(tuner.m_Tuner.GetTuneResultPointer(), m_afResults.size(), m_afResults.begin());
    m_uDetected = tuner.m_Tuner.GetStringsDetected();
}

float* VXDSPZuzeZavavService::GetTuneResult(float* pMono, long long llFrames)
{
    if (!m_pLive)
        return nullptr;
    // Null or empty sound leaves the latest results as they are.
    if (pMono && llFrames > 0)
        Listen(*m_pLive, pMono, llFrames);
    return m_afResults.data();
}

float* VXDSPZuzeZavavService::GetTuneResult(CFileRef& file)
{
    if (!CreateMonoBufferFromFile(file))
        return nullptr;
    TTuner tuner(m_fFileFs);
    Listen(tuner, m_pMono.get(), m_llFrames);
    return m_afResults.data();
}

unsigned VXDSPZuzeZavavService::GetStringsDetected() const { return m_uDetected; }
VXDSPZuzeZavavService::~VXDSPZuzeZavavService() = default;
}
