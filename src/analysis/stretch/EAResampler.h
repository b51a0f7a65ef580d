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

    static constexpr int64_t kNowhere = -(int64_t(1) << 40);

    const unsigned m_uChannels;
    CMappedSource m_Source;
    CSFResampler m_Resampler;
    std::vector<float*> m_vpOut;
    int64_t m_iPlayed = kNowhere; // the end of what was heard last
    int64_t m_iRead = 0;          // the next frame of the cut recording, some frames ahead of that
};
}
