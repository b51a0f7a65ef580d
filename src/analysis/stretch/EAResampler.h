#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/SFResampler.h"

inline namespace vxdsp {

// Like a tape: each range plays at the speed that fits it into its place, and the pitch changes with the speed
class CEAResampler final : public CEAPropertyCtrl, private CSFResamplerClient
{
public:
    CEAResampler(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetSamplerate(double) override {}
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override { m_Source.SetSource(pProvider); }
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override { m_Source.SetMap(pProvider); }
    void SetTransposeAndTempo(double, float, eElasticPreRenderMode) override {}
    void SetTransposeAndStretchfactor(double, double, eElasticPreRenderMode) override {}

private:
    int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) override;
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;

    const unsigned m_uChannels;
    CMappedSource m_Source;
    CSFResampler m_Resampler;
    std::vector<float*> m_vpOut;
    bool m_bPlays = false; // false: the next sound begins anew, as behind a rest
    int64_t m_iRead = 0;   // the next frame of the cut recording, some frames ahead of what is heard
};
}
