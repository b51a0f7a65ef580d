#pragma once
#include "framework/BasicFX.h"
#include "platform/Lanes.h"
#include <vector>

inline namespace vxdsp {

// Widens the image by frequency: the sum of both sides goes through a row of resonant bands, which lean to the left and
// to the right in turn. The sum of both sides stays as it is. Changes glide for 20 ms.
class CStereoSpread : public CBasicFX
{
public:
    // Throws std::invalid_argument for more inputs than outputs and for more than two outputs
    CStereoSpread(float fFs, long lInputs, long lOutputs, long lMaxBands);

    // Hz, Hz, how many bands, and how far the first and the last one lean, in %. Values out of range are clamped and
    // reported.
    long Coefficients(float fLowHz, float fHighHz, float fBands, float fLowIntensity, float fHighIntensity);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512, kLanes = 8;

    // Eight parallel bands. Each is a filter of two integrators, which bears moving coefficients.
    struct TBands
    {
        struct TCoeffs
        {
            TFloat8 m_vG{}, m_vDamping{}, m_vGain{}; // tangent of half the centre's angle, 1 / Q, how far it leans
        };
        void Add(const float* pIn, float* pSum, long lMoving, long lFrames);

        TCoeffs m_Now, m_Step, m_Target;
        TFloat8 m_vBand{}, m_vLow{};
    };

    void SetBand(long lBand, double dHz, double dQ, double dGain);

    const long m_lMaxBands;
    std::vector<TBands> m_vBands;
    bool m_bChanged = false, m_bJump = true;
    long m_lMoving = 0; // frames until the coefficients have arrived
    float m_aSum[kMaxFrames], m_aLean[kMaxFrames];
};
}
