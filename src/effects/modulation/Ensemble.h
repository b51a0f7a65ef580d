#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/blocks/mixing/SurroundGain.h"
#include "dsp/glide/Glide.h"
#include "effects/modulation/ChannelLanes.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// A chorus: up to eight voices read one delay line and are spread over the speakers. Two triangles and noise put each
// voice a little out of tune.
class CEnsemble final : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fMix = 0.0f;                         // %
        float m_fVolume = 0.0f;                      // of the voices, dB, -20 to 20
        float m_fVoices = 1.0f;                      // 1 to 8
        float m_fRate1 = 1.0f, m_fIntensity1 = 0.0f; // Hz, 0.1 to 10, and %
        float m_fRate2 = 1.0f, m_fIntensity2 = 0.0f;
        float m_fRandomRate = 1.0f, m_fRandomIntensity = 0.0f; // Hz, 1 to 10, and %
        float m_fPhase = 0.0f;                                 // between the voices, -100 to 100 %
        float m_fSpread = 0.0f;                                // of the voices over the speakers, 0 to 200 %
    };

    // pfAngles: degrees, one for every output; may be null for up to two. Throws std::invalid_argument for layouts that
    // it can't serve.
    CEnsemble(float fFs, long lInputs, long lOutputs, long lMaxFrames, float const* pfAngles);

    long Coefficients(const TSettings& settings);          // kOutOfRange: something had to be clamped
    long RegionGate() const { return long(0.5f * m_fFs); } // frames that it may ring on
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256, kVoices = 8;
    enum ESource { kLeft, kRight, kBoth, kNone };
    void SetVoiceGains(float fVoices, float fLevel, float fSpread);
    void MoveVoices(long lFrames);

    CProcData m_ProcData;
    CInterpolatedDelayLine m_Line;
    CMixNtoM m_Mixer; // voices, then the dry sources: left, right, both
    std::unique_ptr<CSurroundGain> m_pPanner;
    CChannelLanes m_Delays; // of the voices, samples
    CAlignedBuffer<float> m_avDelay[kVoices], m_avVoice[kVoices], m_vSmooth, m_avDry[3];
    std::vector<ESource> m_vDrySource;
    float m_fScale; // factor for the depths, which count in samples at 44.1 or 48 kHz: 1 there, 2 at twice the rate

    double m_aPhase[2] = {}, m_aStep[2] = {}; // cycles
    float m_aDepth[2] = {};                   // samples
    TFloat4 m_avOffset[2] = {};               // of the voices' phases, the same for both oscillators
    struct TRandom
    {
        double m_dIn = 0.0, m_dBack1 = 0.0, m_dBack2 = 0.0;
        float m_fOffset = 0.0f;
    } m_Random;
    TUInt4 m_avSeed[2] = {};
    TDouble4 m_aavNoise[2][2] = {}; // the last two values of each voice's noise
    TFloat4 m_avReached[2] = {};    // smoothed delays of the voices, samples
    float m_aLast[2] = {};          // the last two input samples, for the smoothing in front of the line
    long m_lWrite = 0;
    bool m_bStarts = true;
};
}
