#include "dsp/filters/BiquadDesign.h"
#include "dsp/models/EffectModels.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace VAVozivuzOvuzadov;

static constexpr int kStrings = 6, kTaps = 251, kHop = 16;
static constexpr double kRate = 44100.0, kScale = 0.648; // metres of string
static constexpr double kOpenStrings[kStrings] = { 82.41, 110.0, 146.83, 196.0, 246.94, 329.63 };

namespace {
// Where the coils sit, in metres from the bridge (two are heard together), and the coil's resonance
struct TPickup
{
    double m_aPlaces[2];
    float m_fHz, m_fQ;
};
} // namespace
static constexpr TPickup kPickups[] = {
    { { 0.160, 0.160 }, 2600.0f, 1.5f }, // neck
    { { 0.160, 0.040 }, 3300.0f, 1.8f }, // both
    { { 0.040, 0.040 }, 3800.0f, 2.2f }, // bridge
    { { 0.160, 0.160 }, 3600.0f, 2.2f }, // a second guitar: neck
    { { 0.160, 0.100 }, 4200.0f, 2.0f }, //   neck and middle
    { { 0.100, 0.100 }, 4000.0f, 2.5f }, //   middle
    { { 0.100, 0.040 }, 4600.0f, 2.0f }, //   middle and bridge
    { { 0.040, 0.040 }, 5000.0f, 3.0f }, //   bridge
};

namespace {
// A coil hears a string where it sits: the wave on its way to the bridge and, inverted, on its way back. There is one
// response for each string; 266 frames of all strings side by side give the newest 16 frames.
class CPickupModel final : public IRealtimeModel
{
public:
    explicit CPickupModel(const TPickup& pickup)
    {
        TBiquadParams coil;
        coil.m_lType = eBQLowPass;
        coil.m_dFreq = pickup.m_fHz / kRate;
        coil.m_Proto = { 1.0 / pickup.m_fQ, 1.0 };
        const TCoreCoeffs c = DesignBiquad(coil);
        for (int s = 0; s < kStrings; ++s) {
            double aWaves[kTaps + 1] = { 1.0 };
            for (double dPlace : pickup.m_aPlaces) {
                const double dDelay = kRate * dPlace / (kScale * kOpenStrings[s]); // there and back
                const int i = int(dDelay);
                aWaves[i] -= 0.5 * (1.0 - (dDelay - i));
                aWaves[i + 1] -= 0.5 * (dDelay - i);
            }
            double z1 = 0.0, z2 = 0.0;
            for (int k = 0; k < kTaps; ++k) {
                const double w = aWaves[k] - c.a1 * z1 - c.a2 * z2;
                const double y = c.direct * aWaves[k] + c.b0 * w + c.b1 * z1 + c.b2 * z2;
                z2 = z1;
                z1 = w;
                m_aResponse[(kTaps - 1 - k) * kStrings + s] = float(y);
            }
        }
    }

    float* Process(float const* pStrings, int iCount) override
    {
        constexpr int kLength = kTaps * kStrings, kWhole = kLength / 8 * 8;
        if (iCount < kLength + (kHop - 1) * kStrings)
            return m_aOut;
        for (int i = 0; i < kHop; i += 4) { // four frames share what is read of the response
            float const* const p = pStrings + i * kStrings;
            TFloat8 aSums[4] = {};
            for (int k = 0; k < kWhole; k += 8)
                for (int n = 0; n < 4; ++n)
                    aSums[n] += Load8(m_aResponse + k) * Load8(p + n * kStrings + k);
            for (int n = 0; n < 4; ++n) {
                float fSum = 0.0f;
                for (int k = kWhole; k < kLength; ++k)
                    fSum += m_aResponse[k] * p[n * kStrings + k];
                for (int k = 0; k < 8; ++k)
                    fSum += aSums[n][k];
                m_aOut[i + n] = fSum;
            }
        }
        return m_aOut;
    }
    float* Process(float const* pIn, float const*, int iCount) override { return Process(pIn, iCount); }
    void Allocate() override {}
    void Clear() override {}
    void Free() override {}
    long Query() const override { return 0; }

private:
    float m_aResponse[kTaps * kStrings]; // interleaved like the frames, the last tap first
    float m_aOut[kHop] = {};
};
} // namespace

std::unique_ptr<IRealtimeModel> VAVozivuzOvuzadov::CreatePickupModel(int iPickup)
{
    return std::make_unique<CPickupModel>(kPickups[std::clamp(iPickup, 0, 7)]);
}
}
