#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/SFResampler.h"

class CAudioDataProvider;

// Like a tape: each range plays at the speed that fits it into its place, and the pitch changes with the speed
class CEAResampler final : public CEAPropertyCtrl, private CSFResamplerClient
{
public:
    CEAResampler(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetSamplerate(double) override {}
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override { m_pSource = pProvider; }
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override { m_pMap = pProvider; }
    void SetTransposeAndTempo(double, float, eElasticPreRenderMode) override {}
    void SetTransposeAndStretchfactor(double, double, eElasticPreRenderMode) override {}
    void reset() override;
    int renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs) override;

private:
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;

    const unsigned m_uChannels;
    CAudioDataProvider* m_pSource = nullptr;
    WarpMarkerProvider* m_pMap = nullptr;
    CSFResampler m_Resampler;
    std::vector<float*> m_vpOut, m_vpRead;
    tMarkerRange m_ReadRange; // what is being read, some frames ahead of what is heard
    int64_t m_iRead = 0;      // the source's next frame
    bool m_bStarted = false;  // false: reading starts where the map says
};
