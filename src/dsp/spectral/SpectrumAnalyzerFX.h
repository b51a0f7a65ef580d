#pragma once
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The spectrum analyser as a block effect that writes no output, with a mark that tells editors of new curves
class CSpectrumAnalyzerFX final : public CBasicFX
{
public:
    CSpectrumAnalyzerFX(float fFs, long lChannels, long lMaxFrames, long lGraphPoints, int iMaxOrder);

    void Reset() override { m_Analyzer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

    CSpectrumAnalyzer* GetAnalyzer() { return &m_Analyzer; }
    float* GetSpectrumGraph(long lChannel, unsigned long uPoints) // channel -2: the averages; null on failure
    {
        return m_Analyzer.GetSpectrumGraph(long(uPoints), lChannel);
    }
    bool GetDirty() const { return m_bDirty; }
    bool SetDirty() { return m_bDirty.Exchange(true); } // both answer the state before
    bool ClearDirty() { return m_bDirty.Exchange(false); }

private:
    CProcData m_ProcData;
    CSpectrumAnalyzer m_Analyzer;
    TShared<bool> m_bDirty{ true };
};
}
