#pragma once
#include "dsp/filters/OnePole.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Adds overtones: sound above a frequency goes through a curve at eight times the sample rate, and a high-pass takes
// away what the curve has made below this frequency
class CExciter final : public CBasicFX
{
public:
    CExciter(float fFs, long lInputs, long lOutputs);

    // Hz (20 to 20000), 0 or 1, % (0 to 1000), 0 or 1. Values out of range are clamped and reported.
    long Coefficients(float fFrequency, float fColor, float fHarmonics, float fDry);
    // For the editor's graph, in dB: 1 less the low-pass's magnitude at an angle per sample. That is lower than the
    // high-pass's response. fWeight: COnePole's weight for the frequency.
    static float GetResponse(float fWeight, float fAngle);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512;
    static constexpr int kOver = 8;

    struct TChannel
    {
        COnePole m_Input, m_Output;
        float m_fLast = 0.0f;       // the last input of the low-pass before the curve
        float m_aStates[2][2] = {}; // of the low-passes before and behind the curve
    };
    template <class F> void Shape(TChannel& channel, float* pSound, long lFrames, F&& curve) const;

    std::vector<TChannel> m_vChannels;
    bool m_bSymmetric = false;
    CGlide m_Weight, m_Harmonics, m_Dry; // m_Weight: for the frequency; the others are gains

    // The low-passes do eight steps at once: states and outputs are weighted sums of the states and inputs before
    float m_aaBefore[kOver][4]; // each sample from both states, the last and the new input
    float m_aaBeforeStates[2][4];
    float m_aaBehind[3][2 + kOver]; // the last sample and both states from the states and the eight inputs
};
}
