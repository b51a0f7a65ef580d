/*
 * Tells which open strings sound by matching tracked partials with six fixed fundamentals. Process
 * runs the tracker on the buffer last given to SetInput, then TakePartials renews a hold time of
 * one second for each string it finds, and the share of sounding strings follows from the hold
 * times. SetInput has to come first, since Process does nothing without a buffer.
 */
#include "analysis/notes/ZuzeZavav.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static CTimeToFreqSetup TrackerSetup(const CProcData& procData)
{
    CTimeToFreqSetup setup(procData);
    setup.m_lLog2Size = 16;
    setup.m_lWindowType = CTimeToFreqSetup::kKaiser;
    setup.m_lOverlap = 1;
    return setup;
}

CZuzeZavav::CZuzeZavav(CProcData& procData)
    : CGen(procData), m_Tracker(procData, 1, TrackerSetup(procData),
                                { .m_lMaxPartials = 20, .m_bHistory = true, .m_lHistoryLength = 2 })
{
    m_Tracker.SetLocalThreshold(-16.0f);
    m_Tracker.SetMinEnergyPercentage(0.1f);
    m_Tracker.SetPeakSelectionMode(CSpectralPeakDetector::kIntermediate);
    m_Tracker.SetMaxPeakFreq(m_fMaxBaseFreq);
    m_Tracker.SetPeakMinAgeFrames(10);
    m_afTuneResults.fill(1.0f);
}

void CZuzeZavav::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel == 0)
        m_pInput = pBuffer;
}

void CZuzeZavav::Reset()
{
    m_Tracker.Reset();
    m_alHold.fill(0);
    m_fSounding = 0.0f;
}

void CZuzeZavav::Process()
{
    if (!m_pInput)
        return;
    m_Tracker.SetInput(0, m_pInput);
    m_Tracker.Process();
    TakePartials();
    const long lFrames = long(m_pProcData.m_lFrames);
    // Counts the strings that still have time left after this block.
    const auto lSounding = std::count_if(m_alHold.begin(), m_alHold.end(), [=](long l) { return l > lFrames; });
    for (long& lHold : m_alHold)
        lHold = std::max(lHold - lFrames, 0L);
    m_fSounding = float(lSounding) / float(kStrings);
}

// A partial belongs to the string whose fundamental it is within a tenth
void CZuzeZavav::TakePartials()
{
    static constexpr float kReach = 0.1f;
    unsigned uDetected = 0;
    for (CPartialTrackerPeak const& partial : *m_Tracker.GetCurrentPeaks(0)) {
        if (!partial.IsValid() || partial.m_fFreq < m_fMinBaseFreq)
            continue;
        // The ranges don't overlap, so the order of the search doesn't matter: the 110 Hz string
        // takes 99 to 121 Hz, and the next one starts at about 132.
        const auto string = std::find_if(m_pStringDefaultBaseFreq.begin(), m_pStringDefaultBaseFreq.end(),
                                         [&](float fHz) { return std::abs(partial.m_fFreq / fHz - 1.0f) < kReach; });
        if (string == m_pStringDefaultBaseFreq.end())
            continue;
        const size_t i = size_t(string - m_pStringDefaultBaseFreq.begin());
        m_alHold[i] = long(m_pProcData.m_fFs);
        // The reference counts only here: with A at 442 Hz, the 110 Hz string is expected at
        // 110.5.
        m_afTuneResults[i] = partial.m_fFreq / (*string * m_fTuning);
        uDetected |= 1u << i;
    }
    m_uDetected = uDetected;
}
}
