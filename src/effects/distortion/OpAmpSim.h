#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/spectral/Oversampler.h"
#include "framework/BasicFX.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

// An operational amplifier with feedback, at eight times the sample rate: its input stage saturates, its output has a
// limited slew rate, and the supply limits its voltage
class COpAmpSim final : public CBasicFX
{
public:
    enum EParameter : int {
        kInputGain = 0,         // dB
        kDiffVoltage,           // V, at which the input stage saturates
        kInputCutoff,           // kHz
        kSlewRate = 5,          // V per microsecond
        kCommonModeCutoff,      // kHz
        kSlewAsymmetry,         // 0 to 1
        kGain,                  // dB, of the whole stage
        kSupply,                // V
        kOutputGain             // dB
    };

    COpAmpSim(float fFs, long lChannels, long lMaxFrames); // one or two channels
    void Coefficients(int iParameter, float fValue);       // unknown numbers do nothing
    static long LatencyFrames() { return COversampler::LatencyOf(kOver); }
    long GetProcessDelay() override { return LatencyFrames(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kOver = 8, kMaxChannels = 2;
    struct TFactors;
    template <class V> struct TState;

    static TFactors FactorsAt(const TRamp* pSettings, long lFrame);
    void Run(float* const* ppHigh, long lFrom, long lTo, const TFactors& f);
    long RunParts(float* const* ppHigh, long lFrom, long lTo, const TFactors& f);

    COversampler m_Oversampler;
    CGlide m_aSettings[kOutputGain + 1];            // gains, volts, weights and steps at the high rate
    TFloat4 m_vDifference{}, m_vCommon{}, m_vOut{}; // volts, a channel in each of two lanes
    CAlignedBuffer<float> m_aInput[kMaxChannels];   // at the high rate
};
}
