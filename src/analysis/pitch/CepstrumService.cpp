/*
 * Offers pitch detection for single frames through plain C functions: create a service, let it
 * analyse frames, delete it. Analyze() tries the cepstrum first and falls back on the strongest
 * partial.
 */
#include "analysis/pitch/CepstrumService.h"
#include <algorithm>
#include <exception>

inline namespace vxdsp {

CCepstrumService::CCepstrumService(int iFrames, float fFs, int iOrder)
    : m_ProcData(1L << iOrder, fFs, 1L), m_Analyzer(m_ProcData, 1),
      m_uFrames(size_t(std::clamp(iFrames, 0, 1 << iOrder))), m_vFrame(size_t(1) << iOrder), m_vWork(m_vFrame.size())
{
    m_Analyzer.SetOrder(iOrder);
    m_Analyzer.SetMaxFrequency(10000.0f);
    m_Analyzer.m_fCepstrumMargin = 13.5f;
}

int CCepstrumService::Analyze(float& fFrequency, float* pFrame)
{
    std::copy_n(pFrame, m_uFrames, m_vFrame.begin());
    // Analysis() overwrites what it is given, while FFT_Search() needs the samples themselves.
    // Behind m_uFrames the frame keeps the zeros it was built with.
    m_vWork = m_vFrame;
    if (m_Analyzer.Analysis(fFrequency, m_vWork.data(), 0) == 0)
        return 0;
    return m_Analyzer.FFT_Search(fFrequency, m_vFrame.data(), true, -1.0f, -1.0f); // for sounds with few partials
}

int VXDSPCepstrumServiceGetBestOrder() { return 13; }

CCepstrumService* VXDSPCepstrumServiceCreate(int iFrames, int iOrder, float fFs)
{
    static constexpr int kLeastOrder = 3, kMostOrder = 13; // nodes work on at most 8192 frames
    // Order 3 means 8 frames, the fewest that CCepstrumAnalyzer::Analysis() works on.
    if (iOrder < kLeastOrder || iOrder > kMostOrder)
        return nullptr;
    try {
        // Exceptions have to end here, as a C caller couldn't catch them.
        return new CCepstrumService(iFrames, fFs, iOrder);
    } catch (std::exception const&) {
        return nullptr;
    }
}

void VXDSPCepstrumServiceDelete(CCepstrumService* pService) { delete pService; }

int VXDSPCepstrumServiceAnalyze(CCepstrumService* pService, float* pfFrequency, float* pFrame)
{
    return pService ? pService->Analyze(*pfFrequency, pFrame) : 1;
}
}
