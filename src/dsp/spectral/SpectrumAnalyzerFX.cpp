/*
 * Feeds each block to a spectrum analyser it owns, which needs the context's block begun and the
 * inputs set before it processes.
 */
#include "dsp/spectral/SpectrumAnalyzerFX.h"

inline namespace vxdsp {

CSpectrumAnalyzerFX::CSpectrumAnalyzerFX(float fFs, long lChannels, long lMaxFrames, long lGraphPoints, int iMaxOrder)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Analyzer(m_ProcData, lChannels, lGraphPoints, iMaxOrder)
{}

long CSpectrumAnalyzerFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(int(pInfo->m_lFrames), m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c)
        m_Analyzer.SetInput(c, pInfo->m_ppInputs[c]);
    m_Analyzer.Process();
    // Only ever sets the mark: it stays until ClearDirty.
    if (m_Analyzer.HasAnalysed())
        m_bDirty = true;
    return 0;
}
}
