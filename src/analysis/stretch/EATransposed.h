#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/SFResampler.h"
#include "analysis/stretch/WarpMarkerProviders.h"

inline namespace vxdsp {

// The base of engines whose output is transposed by a resampler. Without a time map they follow the stretch factor.
class CEATransposed : public CEAPropertyCtrl, protected CSFResamplerClient
{
public:
    CEATransposed(eElasticAudioType eType, int iChannels, int iMaxFrames);

    void SetSamplerate(double dFs) override;
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override;
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override;
    void SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode) override;
    void SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode) override;
    void reset() override;

protected:
    int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) override;
    // True: the engine has to start at iPosition, because it played something else before. In the client's time.
    bool StartsAt(int64_t iPosition);
    void Advance(unsigned uFrames) { m_iPlayed += uFrames; }
    void StartAgain() { m_bStarted = false; }
    int64_t Played() const { return m_iPlayed; } // the end of what was played
    void Read(float** ppTo, int64_t iSource, unsigned uFrames);
    void IgnoreNotes() { m_Resampler.SetFollowsNotes(false); }

    const unsigned m_uChannels;
    double m_dFs = 44100.0;
    CMappedSource m_Source; // in the client's time

private:
    void SetFactor();

    CSFResampler m_Resampler;
    CRealTimeWarpMarkerProvider m_RealTime;
    double m_dTranspose = 0.0, m_dStretch = 1.0;
    bool m_bStarted = false;
    int64_t m_iPlayed = 0;
};
}
