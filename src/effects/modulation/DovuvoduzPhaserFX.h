#pragma once
#include "dsp/spectral/Oversampler.h"
#include "dsp/synthfilters/MMFilter.h"
#include "effects/modulation/SweepLfo.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A phaser of eight stages behind a resonant peak filter that sweeps with them; in high quality at twice the sample
// rate. Both channels are mixed: the first output has the phased sound, the second one the sound between peak filter
// and stages.
class CDovuvoduzPhaserFX final : public CBasicFX
{
public:
    // kOffset: -1 to 1, kRate: Hz, kStereoWidth: cycles, the others 0 to 1; switches are on above 0
    enum EParam : long { kOffset, kIntensity, kRate, kRange, kStereoWidth, kManual, kResonance, kHighQuality };

    CDovuvoduzPhaserFX(float fFs, long lChannels, long lMaxFrames); // one or two channels; with others it does nothing

    void Coefficients(long lParam, float fValue);
    void SetLfoSyncPoint(long lFrame, bool bRecorded) { m_Lfo.SetSyncPoint(lFrame, bRecorded); }
    static long LatencyOf(bool bHighQuality) { return bHighQuality ? COversampler::LatencyOf(2) : 0; }
    long GetProcessDelay() override { return LatencyOf(m_bHighQuality); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256, kStages = 8;

    // The filters at one of the two sample rates
    struct TSection
    {
        TSection(float fFs, long lChannels, long lMaxFrames);
        void Reset();
        void Run(float* const* ppChannels, long lChannels, const float* const* ppPlaces, const float* pResonance,
                 float* pPeak, float* pPhased, long lFrames);

        CProcData m_ProcData;
        CMMFilter m_Peak;
        CAlignedBuffer<float> m_vCutoff;
        TFloat4 m_avState[kStages] = {};
    };
    void FindPlaces(long lFrames);

    CSweepLfo m_Lfo;
    TSection m_Normal, m_High;
    COversampler m_Oversampler;
    CAlignedBuffer<float> m_avWork[2], m_avPlace[2], m_vResonance, m_avOut[2]; // twice a piece, for the high rate
    float m_aLastPlace[2] = {}, m_fLastResonance = 0.0f;
    float m_fIntensity = 0.0f, m_fResonance = 0.0f;
    bool m_bManual = false, m_bHighQuality = false, m_bPlaysHigh = false, m_bStarts = true;
    CGlide m_IntensityGlide, m_ResonanceGlide, m_ManualGlide;
};
}
