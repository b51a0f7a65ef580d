/*
 * Runs up to four band passes per channel side by side and mixes their sum with the dry sound. The
 * setters for vowel, offset, resonance and count only give new targets to the sources. In each
 * block OnProcess first lets the sources write their curves, one value per control block, which
 * the filters then read as modulation. All filters share one input and one output buffer, so
 * channels and formants have to be processed one after another.
 */
#include "effects/filters/FormantFilterFX.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// The lowest formant of each vowel and how far apart they are, in Hz
static constexpr float kLowest[CFormantFilterFX::kNumVowels] = { 320, 500, 700, 1000, 500, 320, 700, 500, 320 };
// Formant k lies at kLowest + k * kSpacing: for the first vowel at 320, 800, 1280 and 1760 Hz.
static constexpr float kSpacing[CFormantFilterFX::kNumVowels] = { 480, 500, 450, 400, 1000, 1330, 1100, 1800, 2180 };

// The source keeps the pointer to the buffer, so the buffer must not be resized afterwards.
static void Glide(CSource& source, CAlignedBuffer<float>& vOutput)
{
    source.SetMode(true);
    source.SetTime(20.0f);
    source.SetOutput(0, vOutput.data());
}

CFormantFilterFX::TFormant::TFormant(CProcData& procData)
    : m_Cutoff(procData, 0), m_Level(procData, 0), m_vCutoff(size_t(procData.m_lNumControlBlocks)),
      m_vLevel(size_t(procData.m_lNumControlBlocks))
{
    Glide(m_Cutoff, m_vCutoff);
    Glide(m_Level, m_vLevel);
}

CFormantFilterFX::CFormantFilterFX(float fFs, long lChannels, long)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 0.0004f),
      m_Resonance(m_ProcData, 0), m_vResonance(size_t(m_ProcData.m_lNumControlBlocks)), m_vDry(size_t(kMaxFrames)),
      m_vBand(size_t(kMaxFrames)), m_Mix(CGlide::Frames(20.0f, fFs))
{
    Glide(m_Resonance, m_vResonance);
    for (int k = 0; k < kNumFormants; ++k) {
        m_vFormants.push_back(std::make_unique<TFormant>(m_ProcData));
        TFormant& formant = *m_vFormants.back();
        for (long c = 0; c < lChannels; ++c) {
            formant.m_vFilters.push_back(std::make_unique<CStateVarTV>(m_ProcData, 1));
            CStateVarTV& filter = *formant.m_vFilters.back();
            filter.SetMode(CStateVarTV::kBandPass);
            filter.SetQMode(2);
            filter.SetQ(0.0f);
            filter.SetLevel(0.0f);
            filter.SetModulation(0, formant.m_vCutoff.data());
            filter.SetModulation(1, m_vResonance.data());
            filter.SetModulation(2, formant.m_vLevel.data());
            filter.SetInput(m_vDry.data());
            filter.SetOutput(m_vBand.data());
        }
    }
    SetReso(1.0f);
    SetNumFilt(m_lCount);
    UpdateFilters();
}

void CFormantFilterFX::SetMode(float fVowel)
{
    // Keeps the index within both tables: 8.9 gives 8, -3 gives 0.
    m_iVowel = std::clamp(int(fVowel), 0, kNumVowels - 1);
    UpdateFilters();
}

void CFormantFilterFX::SetFreqDev(float f)
{
    m_fOffset = f;
    UpdateFilters();
}

void CFormantFilterFX::SetReso(float f) { m_Resonance.SetValue(f, false); }

void CFormantFilterFX::SetNumFilt(long lCount)
{
    m_lCount = lCount;
    // The first formant stays on even for a count of 0. With 2, formants 0 and 1 go to level 1 and
    // the others to 0.
    for (int k = 0; k < kNumFormants; ++k)
        m_vFormants[k]->m_Level.SetValue(k < std::max(lCount, 1L) ? 1.0f : 0.0f, false);
}

void CFormantFilterFX::UpdateFilters()
{
    // Nearer to Nyquist the filters ring far too loud. At 96 kHz this is 20 kHz.
    const float fHighest = std::min(std::log10(m_ProcData.m_fFs * (5.0f / 24.0f) / 20.0f) / 3.0f, 1.0f);
    for (int k = 0; k < kNumFormants; ++k) {
        const float fHz = kLowest[m_iVowel] + float(k) * kSpacing[m_iVowel];
        // The cutoff scale spans three decades: 20 Hz is 0, 200 Hz is 1/3, 20 kHz is 1. So 320 Hz
        // gives log10(16) / 3 = 0.401, and at a sample rate of 48 kHz the upper limit is 10 kHz,
        // or 0.9.
        m_vFormants[k]->m_Cutoff.SetValue(std::clamp(m_fOffset + std::log10(fHz / 20.0f) / 3.0f, 0.0f, fHighest),
                                          false);
    }
}

void CFormantFilterFX::Reset()
{
    m_Resonance.Reset();
    m_Mix.Jump();
    for (auto& pFormant : m_vFormants) {
        pFormant->m_Cutoff.Reset();
        pFormant->m_Level.Reset();
        for (auto& pFilter : pFormant->m_vFilters)
            pFilter->Reset();
    }
}

long CFormantFilterFX::OnProcess(TProcessInfo* pInfo)
{
    // Rounded up so that a last partial control block counts: with 16 frames per step, 100 frames
    // would give 115 / 16 = 7 steps.
    const long lFrames = pInfo->m_lFrames,
               lSteps = (lFrames + m_ProcData.m_lControlBlockSize - 1) / m_ProcData.m_lControlBlockSize;
    if (lFrames < 1)
        return 0;
    m_ProcData.BeginBlock(lFrames, m_lPosition);
    m_Resonance.Process();
    for (auto& pFormant : m_vFormants) {
        TFormant& f = *pFormant;
        f.m_Cutoff.Process();
        f.m_Level.Process();
        // A formant that comes back begins without the old state of its filters
        const bool bRests = Vec::MaxMagnitude(f.m_vLevel.data(), Vec::TLen(lSteps)) < 1e-5f;
        // exchange stores the new state and returns the old one, so the filters are reset only on
        // the step from rest to sound.
        if (std::exchange(f.m_bRests, bRests) && !bRests)
            for (auto& pFilter : f.m_vFilters)
                pFilter->Reset();
    }
    // Taken once, before the loop, so that all channels get the same ramp.
    const TRamp mix = m_Mix.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float* const pOut = pInfo->m_ppOutputs[c];
        // Copied before the output is cleared, in case input and output are the same buffer.
        std::copy_n(pInfo->m_ppInputs[c], lFrames, m_vDry.data());
        std::fill_n(pOut, lFrames, 0.0f);
        for (auto& pFormant : m_vFormants) {
            if (pFormant->m_bRests)
                continue;
            pFormant->m_vFilters[c]->Process();
            Vec::Add(m_vBand.data(), pOut, pOut, Vec::TLen(lFrames));
        }
        mix.Mix(m_vDry.data(), pOut, pOut, lFrames);
    }
    return 0;
}
}
