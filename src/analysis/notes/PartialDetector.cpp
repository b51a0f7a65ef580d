/*
 * Runs the partial tracker in history mode with fixed thresholds and turns lasting partials into
 * transients. Process stops at each spectrum, because a partial has the age kAge in one spectrum
 * only and Report would miss it if several passed between calls. The transients collect in
 * m_Transients until Reset.
 */
#include "analysis/notes/PartialDetector.h"
#include <algorithm>

inline namespace vxdsp {

CPartialDetector::CPartialDetector(CProcData& procData, long lChannels, long lMaxPartials,
                                   CTimeToFreqSetup const& setup)
    : CPartialTracker(procData, lChannels, setup,
                      { .m_lMaxPartials = lMaxPartials, .m_bHistory = true, .m_lHistoryLength = kAge })
{
    static constexpr size_t kRoom = 10000;
    SetMaxPeakFreq(5000.0f);
    SetGlobalThreshold(-70.0f);
    SetUseAbsoluteThresh(true);
    SetLocalThreshold(-16.0f);
    SetMinEnergyPercentage(0.05f);
    SetPeakSelectionMode(CSpectralPeakDetector::kIntermediate);
    m_Transients.reserve(kRoom);
}

void CPartialDetector::Reset()
{
    CPartialTracker::Reset();
    m_Transients.clear();
}

void CPartialDetector::Process()
{
    if (!m_lUsed)
        return;
    for (long lDone = 0; lDone < m_pProcData.m_lFrames;) {
        lDone += ProcessToNextSpectrum(lDone);
        if (GetHasNewData())
            Report();
    }
}

void CPartialDetector::Report()
{
    static constexpr float kMinLevel = -50.0f;
    for (CPartialTrackerPeak const& p : *GetHist(0, 0)) {
        if (p.m_lAge != kAge || p.m_fLevelMax <= kMinLevel || p.m_lAgeAtLevelMax >= kAge)
            continue;
        CTransient transient;
        // Half the time from birth to the loudest spectrum is added: born at 4800 with a hop of
        // 480 and loudest at age 4, the transient lies at 4800 + 480 * 4 / 2 = 5760.
        transient.m_llPosition = p.m_lBirthPos + GetHopSize() * p.m_lAgeAtLevelMax / 2;
        transient.m_fStrength = p.m_fLevelMax + 100.0f;
        transient.m_fFrequency = p.m_fFreq;
        const bool bKnown = std::any_of(m_Transients.begin(), m_Transients.end(),
                                        [&](CTransient const& t) { return t.m_llPosition == transient.m_llPosition; });
        // Stopping at the reserved capacity means that no memory is allocated while processing.
        if (!bKnown && m_Transients.size() < m_Transients.capacity())
            m_Transients.push_back(transient);
    }
}
}
