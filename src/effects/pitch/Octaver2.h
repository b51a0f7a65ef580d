#pragma once
#include "dsp/filters/Biquad.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/Oversampler.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Adds one and two octaves below a single voice, as a circuit does: a comparator whose thresholds follow the peaks, two
// flip-flops, and stages whose resistors and polarity the flip-flops switch
class COctaver2FX : public CBasicFX
{
public:
    enum ELevel : long { kDirect, kOctave1, kOctave2, kNumLevels }; // linear, at first 0

    COctaver2FX(float fFs, long lChannels, long lMaxFrames);

    long Coefficients(long lIndex, float fLevel);
    long GetProcessDelay() override { return m_Oversampler.GetLatency(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 512; // frames of the host

    // A resistor and a capacitor behind a diode: the more the diode conducts, the faster the capacitor charges
    struct TStage
    {
        float m_fCharge = 0.0f, m_fLast = 0.0f;
        void Process(float const* pIn, float* pSwitch, float fGain, float fBend, float fFs, long lFrames);
    };
    struct TChannel
    {
        explicit TChannel(CProcData& procData);
        void Reset();
        void Compare(long lFrames, float fRate);

        CBiquad m_aIn[3], m_Shelf, m_aFirst[2], m_aSecond[2];
        CAlignedBuffer<float> m_Heard, m_Threshold, m_First, m_Second;
        float m_fUpper = 0.0f, m_fLower = 0.0f;
        bool m_bLow = false, m_bFirst = false, m_bSecond = false;
        TStage m_FirstStage, m_SecondStage;
    };
    void ProcessPiece(float const* pIn, float* pOut, long lFrames, size_t uChannel, TRamp const* pLevels);

    COversampler m_Oversampler;
    CProcData m_High;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    CGlide m_aLevels[kNumLevels];
};
}
