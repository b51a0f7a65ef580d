/*
 * Adds a low-passed copy of the input to the input delayed by one sample; a negative copy makes it
 * a cut. Set rounds gain and edge to fixed steps and starts a glide of both coefficients. All
 * channels share the coefficients, while each keeps its own last input and low-pass value.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorBassBoost.h"
#include "dsp/glide/Glide.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

RoomSimulatorBassBoost::RoomSimulatorBassBoost(float fFs, long lChannels)
    : m_fFs(fFs), m_lGlide(CGlide::Frames(10.0f, fFs)), m_vStates(size_t(lChannels))
{}

void RoomSimulatorBassBoost::Set(float fGainDb, float fEdgeHz)
{
    static constexpr float kEdges[] = { 25.0f, 40.0f, 63.0f, 100.0f, 160.0f, 250.0f, 400.0f, 630.0f, 1000.0f };
    // Takes the first edge that reaches the wanted one within 20 %: 120 gives 100, and 121 gives
    // 160. The search leaves out the last edge, which is thus the answer when none fits.
    const float* const pEdge =
        std::find_if(kEdges, std::end(kEdges) - 1, [=](float fHz) { return 1.2f * fHz >= fEdgeHz; });
    // 6 dB gives ceil(2.5) = 3 steps and 5 dB gives 2. Three steps double the level, so fBoost is
    // then 1, the share added to the input.
    const float fSteps = std::ceil(0.5f * (std::clamp(fGainDb, -20.0f, 20.0f) - 1.0f)); // of 2 dB
    const float fBoost = std::exp2(fSteps / 3.0f) - 1.0f;
    const float t = std::tan(float(M_PI) * *pEdge / m_fFs);

    std::array<float, 2> a{};
    if (fBoost != 0.0f) {
        a[0] = std::copysign(t / (1.0f + t), fBoost);
        // At low frequencies the added part settles at 2 * a[0] / (1 - a[1]), which is exactly
        // fBoost.
        a[1] = 1.0f - 2.0f * t / (1.0f + t) / std::abs(fBoost);
    }
    if (a == m_aTarget)
        return;
    m_aTarget = a;
    m_lGlideLeft = m_lGlide;
}

void RoomSimulatorBassBoost::Reset()
{
    std::fill(m_vStates.begin(), m_vStates.end(), TState());
    m_aCurrent = m_aTarget;
    m_lGlideLeft = 0;
}

void RoomSimulatorBassBoost::Process(float* const* ppInOut, long lFrames)
{
    if (lFrames == 0)
        return;
    const long lGliding = std::min(m_lGlideLeft, lFrames);
    const float fPerFrame = m_lGlideLeft > 0 ? 1.0f / float(m_lGlideLeft) : 0.0f;
    const float fStep0 = fPerFrame * (m_aTarget[0] - m_aCurrent[0]),
                fStep1 = fPerFrame * (m_aTarget[1] - m_aCurrent[1]);
    for (size_t c = 0; c < m_vStates.size(); ++c) {
        auto [x1, u] = m_vStates[c];
        float* const p = ppInOut[c];
        if (lGliding == 0 && m_aTarget[0] == 0.0f) { // no boost, only the delay
            const float fLast = p[lFrames - 1];
            std::copy_backward(p, p + lFrames - 1, p + lFrames);
            // The low pass still holds its last value after a glide to zero; it sounds for one
            // frame and is then cleared.
            p[0] = x1 + u;
            m_vStates[c] = { fLast, 0.0f };
            continue;
        }
        const auto run = [&](long i, float c0, float c1) {
            const float x = p[i], fNew = c0 * x + c1 * u;
            p[i] = x1 + u + fNew;
            x1 = x;
            u = fNew;
        };
        for (long i = 0; i < lGliding; ++i)
            run(i, m_aCurrent[0] + fStep0 * float(i + 1), m_aCurrent[1] + fStep1 * float(i + 1));
        const auto [c0, c1] = m_aTarget;
        for (long i = lGliding; i < lFrames; ++i)
            run(i, c0, c1);
        m_vStates[c] = { x1, u };
    }
    // Only now, since each channel had to start from the same m_aCurrent.
    m_lGlideLeft -= lGliding;
    if (m_lGlideLeft == 0)
        m_aCurrent = m_aTarget;
    else
        m_aCurrent = { m_aCurrent[0] + fStep0 * float(lGliding), m_aCurrent[1] + fStep1 * float(lGliding) };
}
}
