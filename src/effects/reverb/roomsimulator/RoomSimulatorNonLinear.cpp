/*
 * Shapes each channel with a fixed polynomial scaled to a gliding range, and blends the result
 * with the input by a gliding share.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorNonLinear.h"
#include <algorithm>

inline namespace vxdsp {

RoomSimulatorNonLinear::RoomSimulatorNonLinear(float fFs)
    : m_Share(CGlide::Frames(20.0f, fFs)), m_Range(CGlide::Frames(20.0f, fFs), 1.0f)
{}

void RoomSimulatorNonLinear::Reset()
{
    m_Share.Jump();
    m_Range.Jump();
}

// The measured curve, from the highest power down
static float Curve(float x)
{
    // The last coefficient cancels against the offset added at the end, so silence stays silent.
    static constexpr float kPowers[] = { 5.3427453f,     0.0225737952f, -9.51390839f,    -0.0446221642f,
                                         6.56005621f,    0.0293695573f, -2.79783535f,    -0.00812830031f,
                                         0.605061293f,   0.00232031941f, 0.590545893f,   -0.00048207317f };
    float y = 0.0f;
    for (float f : kPowers)
        y = y * x + f;
    return 2.35855198f * y + 0.00113699457f;
}

bool RoomSimulatorNonLinear::Process(float* const* ppInOut, long lChannels, long lFrames)
{
    // Both glides advance before the early return, so the range keeps moving while the share is 0.
    const TRamp share = m_Share.Next(lFrames), range = m_Range.Next(lFrames);
    if (share.Is(0.0f))
        return false;
    for (long c = 0; c < lChannels; ++c)
        for (int i = 0; i < int(lFrames); ++i) {
            // An input as large as the range reaches the clamp, beyond which the polynomial would
            // run away. The range must not be 0.
            const float fRange = range.At(i), x = ppInOut[c][i],
                        y = fRange * Curve(std::clamp(0.804478645f * x / fRange, -0.804478645f, 0.803410172f));
            ppInOut[c][i] = x + share.At(i) * (y - x);
        }
    return true;
}
}
