#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/PhaseVocoderProcessor.h"
#include "analysis/stretch/SFResampler.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include "dsp/blocks/SumBuffer.h"
#include "platform/Shared.h"

class CAudioDataProvider;

// Stretches any music by phase vocoder. Around transients the source plays as it is, so that they stay sharp and where
// they belong. Without a time map it follows the stretch factor.
class CEAPhaseVocoder final : public CEAPropertyCtrl, private CSFResamplerClient
{
public:
    CEAPhaseVocoder(eElasticAudioType eType, int iChannels, int iMaxFrames);

    void SetSamplerate(double dFs) override;
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override { m_Source.SetSource(pProvider); }
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override;
    void SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode) override;
    void SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode) override;
    void reset() override;
    int renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs) override;

private:
    enum EControl : int { kFFTSize = 0, kWindow = 1, kLamination = 3, kComplex = 4 };

    void OnControlChange(long lIndex) override;
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;

    struct TPlace
    {
        int64_t m_iSource; // where the frame begins there
        float m_fReset;    // how far its phases start anew
    };
    TPlace PlaceFrame(int64_t iCentre);
    void RenderFrame(int64_t iPosition);
    void StartAt(int64_t iPosition);
    void SetFFTSize(unsigned uSize);
    unsigned Hop() const { return unsigned(m_fHopFraction * float(m_Processor.FFTSize())); }

    const unsigned m_uChannels;
    CEAPhaseVocoderProcessor m_Processor;
    CSumBuffer m_Sums;
    CSFResampler m_Resampler;
    CRealTimeWarpMarkerProvider m_RealTime;
    CMappedSource m_Source; // in the client time of the resampler
    std::vector<CAlignedBuffer<float>> m_vFrame;
    std::vector<float*> m_vpFrame, m_vpOut;

    double m_dFs = 44100.0, m_dStretch = 1.0;
    float m_fHopFraction = 0.25f;
    TShared<bool> m_bTransients{ true };

    // Positions of the client's time, but for the source's
    bool m_bStarted = false;
    int64_t m_iPlayed = 0;                       // what comes next
    int64_t m_iFrame = 0;                        // where the next frame begins
    int64_t m_iLastSource = 0, m_iLastFrame = 0; // the source's as if played in one go
    bool m_bNearEnd = false;                     // the last frame was in the stretch before a transient
};
