/*
 * Adds the error of rounding to few steps, filtered, to the sound. The error is computed for all
 * channels first; then each filter set in use writes to the output buffers, and its result is
 * mixed into the input buffers. Only at the end are the inputs copied to the outputs, which are
 * scratch space until then. The stage's inputs are therefore changed.
 */
#include "effects/remix/BitCrusher.h"
#include "dsp/FastMath.h"
#include <cmath>

inline namespace vxdsp {

static constexpr float kGlideMs = 50.0f;

CLiveRemixerFX_BitCrusher::CLiveRemixerFX_BitCrusher(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Bits(CGlide::Frames(kGlideMs, stage.m_fFs), 24.0f),
      m_Low(CGlide::Frames(kGlideMs, stage.m_fFs), 1.0f), m_High(CGlide::Frames(kGlideMs, stage.m_fFs)),
      m_Sweep(stage.m_ProcData), m_vSteps(size_t(stage.kMaxFrames)), m_vError(stage.m_vOut),
      m_LowPasses(stage.m_ProcData, stage.m_lChannels, CStateVarTV::kLowPass, 1),
      m_HighPasses(stage.m_ProcData, stage.m_lChannels, CStateVarTV::kHighPass, 1)
{
    for (auto& buffer : m_vError)
        m_vpError.push_back(buffer.data());
}

void CLiveRemixerFX_BitCrusher::SetCutoff(float f)
{
    const bool bHigh = f > 0.0f;
    m_Sweep.Set(f);
    // The two levels cross over in a glide when the cutoff changes sign, so for a while both
    // filter sets are heard.
    m_Low.Set(float(!bHigh));
    m_High.Set(float(bHigh));
}

void CLiveRemixerFX_BitCrusher::FXStart()
{
    m_Sweep.Reset();
    for (CGlide* p : { &m_Bits, &m_Low, &m_High })
        p->Jump();
    m_LowPasses.Reset();
    m_HighPasses.Reset();
}

void CLiveRemixerFX_BitCrusher::FXProcess()
{
    constexpr float kSilence = 1e-6f; // softer samples stay as they are
    const long lFrames = m_Stage.Frames();
    m_Sweep.Process();
    const TRamp low = m_Low.Next(lFrames), high = m_High.Next(lFrames);
    m_Bits.Next(lFrames).Write(m_vSteps.data(), lFrames);
    for (long i = 0; i < lFrames; ++i)
        m_vSteps[i] = ExactExp2(m_vSteps[i]); // steps from 0 to 1

    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float const* const pIn = m_Stage.In(c);
        for (long i = 0; i < lFrames; ++i) {
            const float f = pIn[i], fSteps = m_vSteps[i];
            // Rounds to the middle of a step: with 4 steps, 0.3 becomes 1.5 / 4 = 0.375, an error
            // of 0.075. Without the threshold, silence would become 0.125, a constant offset.
            m_vpError[c][i] = std::abs(f) > kSilence ? (std::floor(f * fSteps) + 0.5f) / fSteps - f : 0.0f;
        }
    }
    const auto add = [&](CSweptFilters& filters, float const* pCutoff, TRamp const& level) {
        if (level.Is(0.0f))
            return;
        filters.Process(m_vpError.data(), m_Stage.m_vpOut.data(), pCutoff, m_Sweep.Resonance());
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            level.Add(m_Stage.Out(c), m_Stage.In(c), lFrames);
    };
    add(m_LowPasses, m_Sweep.Low(), low);
    add(m_HighPasses, m_Sweep.High(), high);
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        std::copy_n(m_Stage.In(c), lFrames, m_Stage.Out(c));
}
}
