/*
 * Chops the sound, and noise mixed into it, with a gate that follows the song. The gate curve is
 * written first. The noise is then made and filtered in the output buffers, which serve as working
 * space, and added to the input. The product of input and gate comes last, because it overwrites
 * those buffers and has to cut the noise too.
 */
#include "effects/remix/Gater.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr float kGlideMs = 20.0f;

CLiveRemixerFX_Gater::CLiveRemixerFX_Gater(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Ramp(stage.m_fFs), m_Closed(CGlide::Frames(kGlideMs, stage.m_fFs)),
      m_Edge(CGlide::Frames(kGlideMs, stage.m_fFs)), m_NoiseLevel(CGlide::Frames(kGlideMs, stage.m_fFs)),
      m_NoiseCutoff(stage.m_ProcData, 0), m_vGate(size_t(stage.kMaxFrames)),
      m_vCutoff(size_t(stage.m_ProcData.m_lNumControlBlocks)),
      m_NoiseFilters(stage.m_ProcData, stage.m_lChannels, CStateVarTV::kLowPass, 2, 10.0f)
{
    m_NoiseCutoff.SetOutput(0, m_vCutoff.data());
    m_NoiseCutoff.SetTime(100.0f);
    m_vNoises.reserve(size_t(stage.m_lChannels));
    for (long c = 0; c < stage.m_lChannels; ++c)
        m_vNoises.emplace_back(stage.m_ProcData).SetOutput(0, stage.Out(c));
}

void CLiveRemixerFX_Gater::SetNoiseLevel(float f)
{
    // 0.5 gives -30 dB and 1 gives 0 dB. At 0 the gain is exactly 0 rather than -60 dB, which lets
    // FXProcess skip the noise.
    m_fNoiseLevel = f > 0.0f ? GainFromDb(60.0f * (f - 1.0f)) : 0.0f;
    // Passes the new level on without ending a mute.
    SetNoiseMute(m_bNoiseMuted);
}
void CLiveRemixerFX_Gater::SetNoiseMute(bool b)
{
    m_bNoiseMuted = b;
    m_NoiseLevel.Set(b ? 0.0f : m_fNoiseLevel);
}

void CLiveRemixerFX_Gater::FXStart()
{
    m_Ramp.Reset();
    for (CGlide* p : { &m_Closed, &m_Edge, &m_NoiseLevel })
        p->Jump();
    m_NoiseCutoff.Reset();
    for (size_t c = 0; c < m_vNoises.size(); ++c) {
        // Different seeds keep the channels from getting the same noise.
        m_vNoises[c].Seed(long(c) + 100);
        m_vNoises[c].Reset();
    }
    m_NoiseFilters.Reset();
}

void CLiveRemixerFX_Gater::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    const TRamp closed = m_Closed.Next(lFrames), edge = m_Edge.Next(lFrames), noise = m_NoiseLevel.Next(lFrames);
    // Open from the beginning of each period until the edge, and again shortly before its end
    m_Ramp.Write(m_Stage.m_Song, m_vGate.data(), lFrames, [&](float x, long i) {
        // With the edge at 0 the first term falls from 1 at x = 0.1 to 0 at x = -0.1. The second
        // rises from 0 at -0.9 to 1 at -1, so the gate is open again when the next period begins.
        const float fOpen = std::max(5.0f * (x - edge.At(i)) + 0.5f, -10.0f * (x + 0.9f)), fClosed = closed.At(i);
        // fClosed is the gain that remains when shut: at 0.25 a half-open gate gives 0.625.
        return fClosed + (1.0f - fClosed) * std::clamp(fOpen, 0.0f, 1.0f);
    });
    if (!noise.Is(0.0f)) {
        m_NoiseCutoff.Process();
        for (CNoiseGen& source : m_vNoises)
            source.Process();
        m_NoiseFilters.Process(m_Stage.m_vpOut.data(), m_Stage.m_vpOut.data(), m_vCutoff.data(), nullptr);
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            noise.Add(m_Stage.Out(c), m_Stage.In(c), lFrames);
    }
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        Vec::Mul(m_Stage.In(c), m_vGate.data(), m_Stage.Out(c), Vec::TLen(lFrames));
}
}
