/*
 * Crossfades the dry sound with four banks, low-pass and high-pass of the state-variable and the
 * analog kind. Choose sets the sweep and the target levels; FXProcess runs the sweep and the drive
 * first, because the banks read their curves. Each audible bank then writes all channels to
 * m_vFiltered and is added to the output before the next one overwrites that buffer. Restart and
 * Run hide that the two kinds are stored differently.
 */
#include "effects/remix/Filter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kGlideMs = 50.0f, kAnalogLowGain = 1.5848932f; // +4 dB

CLiveRemixerFX_Filter::CLiveRemixerFX_Filter(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_Sweep(stage.m_ProcData), m_Drive(stage.m_ProcData, 0),
      m_vDrive(size_t(stage.m_ProcData.m_lNumControlBlocks)),
      m_LowPasses(stage.m_ProcData, stage.m_lChannels, CStateVarTV::kLowPass, 1),
      m_HighPasses(stage.m_ProcData, stage.m_lChannels, CStateVarTV::kHighPass, 1), m_vFiltered(stage.m_vOut),
      m_Dry(CGlide::Frames(kGlideMs, stage.m_fFs), 1.0f)
{
    m_Drive.SetOutput(0, m_vDrive.data());
    m_Drive.SetTime(kGlideMs);
    for (CGlide& level : m_aLevels)
        level.SetLength(CGlide::Frames(kGlideMs, stage.m_fFs));
    // The analog filters get these addresses below, so the buffers must not be resized later.
    for (auto& buffer : m_vFiltered)
        m_vpFiltered.push_back(buffer.data());
    for (int i = 0; i < 2; ++i)
        for (long c = 0; c < stage.m_lChannels; ++c) {
            auto& pFilter = m_avAnalog[i].emplace_back(
                CMMFilterType::createFilter(CMMFilterType::kOTA, stage.m_ProcData, 1, 20.0f, 20000.0f, false, 0));
            pFilter->SetMode(i == 0 ? 3 : 5);     // four poles
            pFilter->SetCutoff(0.01f * float(c)); // as in CSweptFilters
            pFilter->SetInput(0, stage.In(c));
            pFilter->SetOutput(0, m_vpFiltered[c]);
            pFilter->SetModulation(0, i == 0 ? m_Sweep.Low() : m_Sweep.High());
            pFilter->SetModulation(1, m_Sweep.Resonance());
            pFilter->SetModulation(2, m_vDrive.data());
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
void CLiveRemixerFX_Filter::Choose()
{
    const bool bLow = m_fCutoff < 0.0f;
    const bool bHigh = m_fCutoff > 0.0f;
    // The sweep gets the position whatever the mode is, so both kinds follow the same cutoff and a
    // change of mode is only a crossfade.
    m_Sweep.Set(m_fCutoff);
    m_Dry.Set(float(!bLow && !bHigh));
    m_aLevels[kLow].Set(float(bLow && !m_bAnalog));
    m_aLevels[kHigh].Set(float(bHigh && !m_bAnalog));
    m_aLevels[kAnalogLow].Set(bLow && m_bAnalog ? kAnalogLowGain : 0.0f);
    m_aLevels[kAnalogHigh].Set(float(bHigh && m_bAnalog));
}

void CLiveRemixerFX_Filter::FXStart()
{
    m_Sweep.Reset();
    m_Drive.Reset();
    m_Dry.Jump();
    for (int iSort = 0; iSort < kNumSorts; ++iSort) {
        m_aLevels[iSort].Jump();
        m_abRuns[iSort] = false;
    }
}

void CLiveRemixerFX_Filter::Restart(int iSort)
{
    if (iSort == kLow)
        return m_LowPasses.Reset();
    if (iSort == kHigh)
        return m_HighPasses.Reset();
    // kAnalogLow becomes index 0 and kAnalogHigh index 1, so the order in ESort must match
    // m_avAnalog.
    for (auto& pFilter : m_avAnalog[iSort - kAnalogLow])
        pFilter->Reset();
}

void CLiveRemixerFX_Filter::Run(int iSort)
{
    if (iSort == kLow || iSort == kHigh)
        return (iSort == kLow ? m_LowPasses : m_HighPasses)
            .Process(m_Stage.m_vpIn.data(), m_vpFiltered.data(), iSort == kLow ? m_Sweep.Low() : m_Sweep.High(),
                     m_Sweep.Resonance());
    for (auto& pFilter : m_avAnalog[iSort - kAnalogLow])
        pFilter->Process();
}

void CLiveRemixerFX_Filter::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    m_Sweep.Process();
    m_Drive.Process();
    const TRamp dry = m_Dry.Next(lFrames);
    // Replaces the old output; the banks below add to it.
    for (long c = 0; c < m_Stage.m_lChannels; ++c)
        dry.Scale(m_Stage.In(c), m_Stage.Out(c), lFrames);
    for (int iSort = 0; iSort < kNumSorts; ++iSort) {
        // Levels advance for silent banks too, or they could never fade in.
        const TRamp level = m_aLevels[iSort].Next(lFrames);
        const bool bRuns = !level.Is(0.0f);
        // A bank that rested still holds the state of its last use, which would be heard as it
        // fades in.
        if (bRuns && !m_abRuns[iSort])
            Restart(iSort);
        m_abRuns[iSort] = bRuns;
        if (!bRuns)
            continue;
        Run(iSort);
        // NaN that has got into a recursive filter stays there, so the last frame is enough to
        // tell. It needs a block of at least one frame.
        const auto isDamaged = [=](float const* p) { return !std::isfinite(p[lFrames - 1]); };
        // NaN and infinite sound must not stay in the filters
        if (std::any_of(m_vpFiltered.begin(), m_vpFiltered.end(), isDamaged)) {
            // One damaged channel drops the whole bank for this block. m_abRuns stays true, so the
            // bank simply goes on in the next one.
            Restart(iSort);
            continue;
        }
        for (long c = 0; c < m_Stage.m_lChannels; ++c)
            level.Add(m_vpFiltered[c], m_Stage.Out(c), lFrames);
    }
}
}
