/*
 * Rounds each channel to few steps and adds the rounding error to the dry sound, through a
 * low-pass and a high-pass that fade into each other when the cutoff changes sign. The control
 * values are smoothed for the whole block first. Then the channels are done one after another,
 * since they share m_vError and m_vFiltered. The constructor wires each filter to these buffers
 * and to the cutoff and resonance values.
 */
#include "effects/remix/BitReducer.h"
#include "dsp/FastMath.h"
#include <cmath>

static constexpr float kGlideMs = 50.0f;

CLiveRemixerFX_BitCrusher::CLiveRemixerFX_BitCrusher(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Bits(CGlide::Frames(kGlideMs, stage.m_fFs), 24.0f),
      m_Low(CGlide::Frames(kGlideMs, stage.m_fFs), 1.0f), m_High(CGlide::Frames(kGlideMs, stage.m_fFs)),
      m_LowCutoff(stage.m_ProcData, 0), m_HighCutoff(stage.m_ProcData, 0), m_Resonance(stage.m_ProcData, 0),
      m_vLowCutoff(size_t(stage.m_ProcData.m_lNumControlBlocks)), m_vHighCutoff(m_vLowCutoff.size()),
      m_vResonance(m_vLowCutoff.size()), m_vSteps(size_t(stage.kMaxFrames)), m_vError(m_vSteps.size()),
      m_vFiltered(m_vSteps.size())
{
    m_LowCutoff.SetOutput(0, m_vLowCutoff.data());
    m_HighCutoff.SetOutput(0, m_vHighCutoff.data());
    m_Resonance.SetOutput(0, m_vResonance.data());
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->SetTime(kGlideMs);
    const auto add = [&](std::vector<CStateVarTV>& vFilters, long lMode, CAlignedBuffer<float>& vCutoff) {
        // Room for all channels at once, so that adding a filter doesn't move those already wired.
        vFilters.reserve(size_t(stage.m_lChannels));
        for (long c = 0; c < stage.m_lChannels; ++c) {
            CStateVarTV& filter = vFilters.emplace_back(stage.m_ProcData, 3);
            filter.SetMode(lMode);
            filter.SetQMode(1);
            filter.SetCutoff(0.01f * float(c)); // no channel is quite like the others
            filter.SetInput(0, m_vError.data());
            filter.SetOutput(0, m_vFiltered.data());
            filter.SetModulation(0, vCutoff.data());
            filter.SetModulation(1, m_vResonance.data());
        }
    };
    add(m_vLowPasses, CStateVarTV::kLowPass, m_vLowCutoff);
    add(m_vHighPasses, CStateVarTV::kHighPass, m_vHighCutoff);
}

void CLiveRemixerFX_BitCrusher::SetCutoff(float f)
{
    const bool bHigh = f > 0.0f;
    // -0.4 sets the low-pass to 0.6 and leaves the high-pass at 0; 0.4 opens the low-pass to 1 and
    // sets the high-pass to 0.4.
    m_LowCutoff.SetValue(bHigh ? 1.0f : 1.0f + f, false);
    m_HighCutoff.SetValue(bHigh ? f : 0.0f, false);
    m_Low.Set(float(!bHigh));
    m_High.Set(float(bHigh));
}

void CLiveRemixerFX_BitCrusher::FXStart()
{
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->Reset();
    // Bits and levels start at their goals, without a fade from what was set before.
    for (CGlide* p : { &m_Bits, &m_Low, &m_High })
        p->Jump();
    for (size_t c = 0; c < m_vLowPasses.size(); ++c) {
        m_vLowPasses[c].Reset();
        m_vHighPasses[c].Reset();
    }
}

void CLiveRemixerFX_BitCrusher::FXProcess()
{
    constexpr float kSilence = 1e-6f; // stays as it is
    const long lFrames = m_Stage.Frames();
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->Process();
    const TRamp low = m_Low.Next(lFrames), high = m_High.Next(lFrames);
    m_Bits.Next(lFrames).Write(m_vSteps.data(), lFrames);
    // The ramp glides in bits and becomes a number of steps here: 3 bits are 8 steps.
    for (long i = 0; i < lFrames; ++i)
        m_vSteps[size_t(i)] = ExactExp2(m_vSteps[size_t(i)]); // to 1

    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float *const pIn = m_Stage.In(c), *const pOut = m_Stage.Out(c);
        for (long i = 0; i < lFrames; ++i) {
            const float f = pIn[i], fSteps = m_vSteps[size_t(i)];
            // With 8 steps, 0.2 becomes 1.5 / 8 = 0.1875, an error of -0.0125. A sample of 0 would
            // become half a step, so near silence the error is 0.
            m_vError[size_t(i)] = std::abs(f) > kSilence ? (std::floor(f * fSteps) + 0.5f) / fSteps - f : 0.0f;
        }
        // The dry sound has to be in place first, as the filters' results are added to it.
        std::copy_n(pIn, lFrames, pOut);
        const auto add = [&](CStateVarTV& filter, TRamp const& level) {
            if (level.Is(0.0f))
                return;
            // Both filters write to m_vFiltered, so each result is added before the next filter
            // runs.
            filter.Process();
            level.Add(m_vFiltered.data(), pOut, lFrames);
        };
        add(m_vLowPasses[size_t(c)], low);
        add(m_vHighPasses[size_t(c)], high);
    }
}
