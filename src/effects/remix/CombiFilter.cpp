/*
 * Crossfades the dry sound with four banks of filters, each with one filter per channel. The
 * setters only move targets, and Choose turns the cutoff position and the mode into two cutoffs
 * and five levels. In a block the three control sources run first, because the filters read their
 * curves; then the dry sound is written and the audible banks are added. All filters share the
 * output buffer m_vFiltered, so each result must be added before the next filter runs.
 */
#include "effects/remix/CombiFilter.h"

static constexpr float kGlideMs = 50.0f, kAnalogLowGain = 1.5848932f; // +4 dB

CLiveRemixerFX_Filter::CLiveRemixerFX_Filter(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_LowCutoff(stage.m_ProcData, 0), m_HighCutoff(stage.m_ProcData, 0),
      m_Resonance(stage.m_ProcData, 0), m_vLowCutoff(size_t(stage.m_ProcData.m_lNumControlBlocks)),
      m_vHighCutoff(m_vLowCutoff.size()), m_vResonance(m_vLowCutoff.size()), m_vFiltered(size_t(stage.kMaxFrames)),
      m_Dry(CGlide::Frames(kGlideMs, stage.m_fFs), 1.0f)
{
    for (CGlide& level : m_aLevels)
        level.SetLength(CGlide::Frames(kGlideMs, stage.m_fFs));
    m_LowCutoff.SetOutput(0, m_vLowCutoff.data());
    m_HighCutoff.SetOutput(0, m_vHighCutoff.data());
    m_Resonance.SetOutput(0, m_vResonance.data());
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->SetTime(kGlideMs);

    for (int iSort = 0; iSort < kNumSorts; ++iSort)
        for (long c = 0; c < stage.m_lChannels; ++c) {
            const bool bHigh = iSort == kHigh || iSort == kAnalogHigh;
            const float fOffset = 0.01f * float(c); // no channel is quite like the others
            std::unique_ptr<CGen> pFilter;
            if (iSort == kLow || iSort == kHigh) {
                auto p = std::make_unique<CStateVarTV>(stage.m_ProcData, 3);
                p->SetMode(bHigh ? CStateVarTV::kHighPass : CStateVarTV::kLowPass);
                p->SetQMode(1);
                p->SetCutoff(fOffset);
                pFilter = std::move(p);
            } else {
                // The bank takes ownership through pFilter; m_vpAnalog keeps a plain pointer, just
                // to reach SetDrive.
                CMMFilterType* const p = CMMFilterType::createFilter(CMMFilterType::kOTA, stage.m_ProcData, 1, 20.0f,
                                                                     20000.0f, false, 0);
                p->SetMode(bHigh ? 5 : 3); // four poles
                p->SetCutoff(fOffset);
                pFilter.reset(p);
                m_vpAnalog.push_back(p);
            }
            pFilter->SetInput(0, stage.In(c));
            pFilter->SetOutput(0, m_vFiltered.data());
            pFilter->SetModulation(0, (bHigh ? m_vHighCutoff : m_vLowCutoff).data());
            pFilter->SetModulation(1, m_vResonance.data());
            // Pushed in channel order, because Filter() uses the channel as index.
            m_aavpFilters[size_t(iSort)].push_back(std::move(pFilter));
        }
}

void CLiveRemixerFX_Filter::SetCutoff(float f)
{
    m_fCutoff = f;
    Choose();
}
void CLiveRemixerFX_Filter::SetMode(bool bAnalog)
{
    m_bAnalog = bAnalog;
    Choose();
}
void CLiveRemixerFX_Filter::SetDrive(float f)
{
    for (CMMFilterType* p : m_vpAnalog)
        p->SetDrive(f);
}

void CLiveRemixerFX_Filter::Choose()
{
    const bool bLow = m_fCutoff < 0.0f, bHigh = m_fCutoff > 0.0f;
    // At -0.25 the low-pass cutoff goes to 0.75 and the high-pass cutoff to 0. A side that isn't
    // in use glides back to its open end, so the next sweep on that side starts from there.
    m_LowCutoff.SetValue(bLow ? 1.0f + m_fCutoff : 1.0f, false);
    m_HighCutoff.SetValue(bHigh ? m_fCutoff : 0.0f, false);
    // Dry sound is wanted at exactly 0 only; elsewhere one bank replaces it, and the glides make
    // the crossfade.
    m_Dry.Set(float(!bLow && !bHigh));
    m_aLevels[kLow].Set(float(bLow && !m_bAnalog));
    m_aLevels[kHigh].Set(float(bHigh && !m_bAnalog));
    m_aLevels[kAnalogLow].Set(bLow && m_bAnalog ? kAnalogLowGain : 0.0f);
    m_aLevels[kAnalogHigh].Set(float(bHigh && m_bAnalog));
}

void CLiveRemixerFX_Filter::FXStart()
{
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->Reset();
    m_Dry.Jump();
    for (int iSort = 0; iSort < kNumSorts; ++iSort) {
        m_aLevels[iSort].Jump();
        m_abRuns[iSort] = false;
    }
}

void CLiveRemixerFX_Filter::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    for (CSource* p : { &m_LowCutoff, &m_HighCutoff, &m_Resonance })
        p->Process();
    const TRamp dry = m_Dry.Next(lFrames);
    // Overwrites the output, so this must come before the banks, which add to it.
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        dry.Scale(m_Stage.In(c), m_Stage.Out(c), lFrames);
    for (int iSort = 0; iSort < kNumSorts; ++iSort) {
        // Called for silent banks too, otherwise their levels would never glide up.
        const TRamp level = m_aLevels[iSort].Next(lFrames);
        // A bank that becomes audible again is reset first, so that what it kept from its last use
        // isn't heard.
        const bool bRuns = !level.Is(0.0f), bStarts = bRuns && !m_abRuns[iSort];
        m_abRuns[iSort] = bRuns;
        for (long c = 0; bRuns && c < m_Stage.m_lChannels; ++c) {
            CGen& filter = Filter(iSort, c);
            if (bStarts)
                filter.Reset();
            filter.Process();
            level.Add(m_vFiltered.data(), m_Stage.Out(c), lFrames);
        }
    }
}
