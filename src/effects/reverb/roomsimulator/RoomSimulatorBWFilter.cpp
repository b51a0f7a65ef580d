/*
 * Runs each sample through two second-order sections that share one set of coefficients. SetCutoff
 * picks the set from a table and starts a glide, which Process spreads over the following frames
 * and blocks. "Everything passes" is itself a set, a pure delay of one sample in each section, so
 * the latency stays the same and the filter can glide in and out. Once that set is reached, Pass
 * moves the samples instead of calculating them.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorBWFilter.h"
#include "dsp/glide/Glide.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
// Gain and feedback from one and from two samples before, by cutoff and by sample rate: up to 48, 96 and 192 kHz
struct TLowPass
{
    float m_fGain, m_fBack1, m_fBack2;
};
} // namespace
// The rows must rise in frequency, as SetCutoff takes the first that fits. In each entry the gain
// is a quarter of 1 - back1 - back2, which keeps low frequencies at their level: for 10000 Hz at
// the lowest rate, 4 x 0.3549 = 1 + 0.3250 + 0.0947.
static constexpr struct { float m_fHz; TLowPass m_aAtRate[3]; } kLowPasses[] = {
    { 2500.0f, { { 0.0544124842f, 1.14304924f, -0.360699177f }, { 0.0167967193f, 1.53519189f, -0.602378726f }, { 0.0046996614f, 1.75796163f, -0.776760221f } } },
    { 3150.0f, { { 0.0791101903f, 0.95624119f, -0.272681922f }, { 0.0251324736f, 1.42742372f, -0.527953565f }, { 0.00720952684f, 1.69892251f, -0.727760613f } } },
    { 4000.0f, { { 0.11134962f, 0.748913884f, -0.194312379f }, { 0.0377388895f, 1.29248953f, -0.443445057f }, { 0.0112337498f, 1.6221242f, -0.667059183f } } },
    { 5000.0f, { { 0.152176142f, 0.522440553f, -0.131145105f }, { 0.0544124842f, 1.14304924f, -0.360699177f }, { 0.0167967193f, 1.53519189f, -0.602378726f } } },
    { 6300.0f, { { 0.205431402f, 0.265330017f, -0.0870556235f }, { 0.0791101903f, 0.95624119f, -0.272681922f }, { 0.0251324736f, 1.42742372f, -0.527953565f } } },
    { 8000.0f, { { 0.275939196f, -0.0317418911f, -0.072014913f }, { 0.11134962f, 0.748913884f, -0.194312379f }, { 0.0377388895f, 1.29248953f, -0.443445057f } } },
    { 10000.0f, { { 0.354926795f, -0.325003594f, -0.0947036296f }, { 0.152176142f, 0.522440553f, -0.131145105f }, { 0.0544124842f, 1.14304924f, -0.360699177f } } },
    { 12500.0f, { { 0.457507342f, -0.662535489f, -0.16749385f }, { 0.203723535f, 0.27306518f, -0.0879593343f }, { 0.0770093352f, 0.970981896f, -0.279019237f } } },
    { 16000.0f, { { 0.598783195f, -1.07057905f, -0.324553847f }, { 0.275939196f, -0.0317418911f, -0.072014913f }, { 0.11134962f, 0.748913884f, -0.194312379f } } },
};

RoomSimulatorBWFilter::RoomSimulatorBWFilter(float fFs)
    : m_fFs(fFs), m_lGlide(CGlide::Frames(20.0f, fFs)), m_aTarget(kPass), m_aCurrent(kPass)
{}

void RoomSimulatorBWFilter::SetCutoff(float fHz)
{
    const size_t uRate = m_fFs <= 48000.0f ? 0 : m_fFs <= 96000.0f ? 1 : 2;
    // The first column is used as if it ran at 48 kHz, so at lower rates the cutoff is scaled up:
    // 5000 Hz at a rate of 20000 becomes 12000 and takes the row of 12500.
    if (m_fFs < 44100.0f)
        fHz *= 48000.0f / m_fFs;
    TCoeffs a = fHz > 0.0f ? kPass : TCoeffs{};
    if (fHz > 0.0f)
        for (const auto& lowPass : kLowPasses)
            if (lowPass.m_fHz * 1.12f >= fHz) {
                const TLowPass& c = lowPass.m_aAtRate[uRate];
                a = { c.m_fGain, 2.0f * c.m_fGain, c.m_fGain, c.m_fBack1, c.m_fBack2 };
                break;
            }
    // Setting the same cutoff again must not restart a running glide.
    if (a == m_aTarget)
        return;
    m_aTarget = a;
    m_lGlideLeft = m_lGlide;
}

void RoomSimulatorBWFilter::Reset()
{
    m_aCurrent = m_aTarget;
    m_lGlideLeft = 0;
    m_aState = {};
}

void RoomSimulatorBWFilter::Pass(float* p, long lFrames)
{
    const float* const pLast = p + lFrames - 1;
    // The state that the two sections would have left, taken before the samples are overwritten.
    // It reaches back to the fourth sample from the end, hence the minimum of four frames in
    // Process.
    const std::array<float, 6> aState = { pLast[0], pLast[-1], pLast[-1], pLast[-2], pLast[-2], pLast[-3] };
    std::copy_backward(p, p + lFrames - 2, p + lFrames);
    // The first two outputs come from the block before: the older one was already between the
    // sections, the other was the last input.
    p[0] = m_aState[2];
    p[1] = m_aState[0];
    m_aState = aState;
}

void RoomSimulatorBWFilter::Process(float* pInOut, long lFrames)
{
    if (m_lGlideLeft == 0 && m_aTarget == kPass && lFrames >= 4)
        return Pass(pInOut, lFrames);
    TCoeffs a = m_aCurrent, aStep{};
    auto [x1, x2, u1, u2, y1, y2] = m_aState;
    for (long i = 0; i < lFrames;) {
        long lEnd = lFrames;
        if (m_lGlideLeft > 0) {
            lEnd = std::min(i + m_lGlideLeft, lFrames);
            // The step is taken anew from what is left, so a glide may span blocks: of 960 frames,
            // a block of 512 leaves 448 for the next.
            for (size_t k = 0; k < a.size(); ++k)
                aStep[k] = (m_aTarget[k] - a[k]) / float(m_lGlideLeft);
            m_lGlideLeft -= lEnd - i;
        }
        for (; i < lEnd; ++i) {
            for (size_t k = 0; k < a.size(); ++k)
                a[k] += aStep[k];
            const float x = pInOut[i], u = a[0] * x + a[1] * x1 + a[2] * x2 + a[3] * u1 + a[4] * u2,
                        y = a[0] * u + a[1] * u1 + a[2] * u2 + a[3] * y1 + a[4] * y2;
            x2 = x1, x1 = x;
            u2 = u1, u1 = u;
            y2 = y1, y1 = y;
            pInOut[i] = y;
        }
        if (m_lGlideLeft == 0) {
            // Lands exactly on the target, without the rounding errors of the added steps.
            a = m_aTarget;
            aStep = {};
        }
    }
    m_aCurrent = a;
    m_aState = { x1, x2, u1, u2, y1, y2 };
}
}
