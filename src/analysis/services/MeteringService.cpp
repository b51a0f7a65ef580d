/*
 * Measures loudness and true peaks of a sound that arrives in calls of any length. Process cuts
 * each call into blocks, gives the channels to one common loudness meter and to a peak meter each,
 * then stores the results. The getters only read these stored values. The flags decide which
 * meters exist; values without a meter stay at their starting levels.
 */
#include "analysis/services/MeteringService.h"
#include "platform/AudioConverter.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// The index is the number of channels, so it must not exceed 8; the constructor limits it.
static TAudioBusFormat FormatFor(unsigned uChannels)
{
    static constexpr TAudioBusFormat kFormats[] = { kBusNone, kBusMono, kBusStereo, kBusNone, kBusQuad,
                                                    kBusNone, kBus51,   kBus61,     kBus71 };
    return kFormats[uChannels];
}

// Without kLoudness only kTruePeak survives: kIntegrated with kTruePeak, 10, becomes 8.
VXDSPMeteringService::VXDSPMeteringService(unsigned uChannels, float fFs, long lMaxFrames, unsigned uFlags)
    : m_uChannels(std::min(uChannels, kMaxChannels)), m_uFlags(uFlags & kLoudness ? uFlags : uFlags & kTruePeak),
      m_ProcData(std::clamp(lMaxFrames, 1L, CGen::kMaxFrames), fFs, 1L)
{
    Initialize();
}

void VXDSPMeteringService::Initialize()
{
    m_pLoudness.reset();
    m_vPeakMeters.clear();
    if (m_uFlags & kLoudness) {
        m_pLoudness = std::make_unique<CLoudnessMeter>(m_ProcData, FormatFor(m_uChannels));
        m_pLoudness->m_bIntegrates = (m_uFlags & kIntegrated) != 0;
        m_pLoudness->m_bRanges = (m_uFlags & kRange) != 0;
    }
    // Without kTruePeak the list stays empty, which Process notices by its size.
    for (unsigned c = 0; c < m_uChannels && m_uFlags & kTruePeak; ++c) {
        m_vPeakMeters.push_back(std::make_unique<CLevelMeter>(m_ProcData, 1, true));
        m_vPeakMeters.back()->SetISP(true);
    }
    // Not part of Reset, so that the last result can still be read after it.
    m_fIntegrated = kNoLoudness;
    // Also gives the members without initialisers their first values.
    Reset();
}

void VXDSPMeteringService::Reset()
{
    m_fMomentary = m_fMaxMomentary = m_fShortTerm = m_fMaxShortTerm = kNoLoudness;
    m_fRange = 0.0f;
    m_afLastPeaks.fill(kNoPeak);
    m_afMaxPeaks.fill(kNoPeak);
    if (m_pLoudness)
        m_pLoudness->Reset();
    for (auto& pMeter : m_vPeakMeters)
        pMeter->Reset();
}

float VXDSPMeteringService::Process(float** ppChannels, long lChannels, long lFrames)
{
    const size_t uChannels = size_t(std::clamp(lChannels, 0L, long(m_uChannels)));
    m_afLastPeaks.fill(kNoPeak);
    for (long l = 0; l < lFrames; l += m_ProcData.m_lMaxFrames) {
        m_ProcData.BeginBlock(std::min<long>(lFrames - l, m_ProcData.m_lMaxFrames), l);
        for (size_t c = 0; c < m_uChannels; ++c) {
            // Missing channels are silent for the loudness meter, while their peak meters do not
            // run and report kNoPeak. Surplus channels are ignored.
            float* const pInput = c < uChannels ? ppChannels[c] + l : CGen::m_pNullBuf;
            if (m_pLoudness)
                m_pLoudness->SetInput(long(c), pInput);
            if (c < uChannels && c < m_vPeakMeters.size()) {
                m_vPeakMeters[c]->SetInput(0, pInput);
                m_vPeakMeters[c]->Process();
                // Taking the peak also clears it, so the maximum is formed here: blocks with -6,
                // -3 and -9 dB give -3 for the call.
                m_afLastPeaks[c] = std::max(m_afLastPeaks[c], m_vPeakMeters[c]->GetAndResetPeak());
            }
        }
        // Runs once per block, after all channels have their input.
        if (m_pLoudness)
            m_pLoudness->Process();
    }
    for (size_t c = 0; c < m_uChannels; ++c)
        m_afMaxPeaks[c] = std::max(m_afMaxPeaks[c], m_afLastPeaks[c]);
    // Read after the last block only, so the maxima compare the values at the ends of calls.
    if (m_pLoudness) {
        m_fMomentary = m_pLoudness->GetMomentary();
        m_fMaxMomentary = std::max(m_fMaxMomentary, m_fMomentary);
        m_fShortTerm = m_pLoudness->GetShortTerm();
        m_fMaxShortTerm = std::max(m_fMaxShortTerm, m_fShortTerm);
        if (m_uFlags & kIntegrated)
            m_fIntegrated = m_pLoudness->GetIntegrated();
        if (m_uFlags & kRange)
            m_fRange = m_pLoudness->GetRange();
    }
    return m_fMomentary;
}

// Each buffer of the list is taken as one channel of floats; interleaved data is not taken apart.
float VXDSPMeteringService::Process(AudioBufferList const& list, unsigned uFrames)
{
    float* apChannels[kMaxChannels];
    const unsigned uChannels = std::min(list.count, m_uChannels);
    for (unsigned c = 0; c < uChannels; ++c)
        apChannels[c] = static_cast<float*>(list.buffers[c].data);
    return Process(apChannels, uChannels, uFrames);
}

void VXDSPMeteringService::GetLastTruePeakValues(float* pOut) const
{
    // pOut needs room for m_uChannels values, however many channels the last call had.
    std::copy_n(m_afLastPeaks.begin(), m_uChannels, pOut);
}

void VXDSPMeteringService::GetMaxTruePeakValues(float* pOut) const
{
    std::copy_n(m_afMaxPeaks.begin(), m_uChannels, pOut);
}

float VXDSPMeteringService::GetMaxTruePeakValueOfAllChannels() const
{
    // Searches all eight entries; those beyond m_uChannels stay at kNoPeak and cannot exceed a
    // measured peak.
    return *std::max_element(m_afMaxPeaks.begin(), m_afMaxPeaks.end());
}
}
