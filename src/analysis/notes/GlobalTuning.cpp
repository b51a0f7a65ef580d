/*
 * Gathers the louder partials of successive spectra into at most 21 weighted frequencies and turns
 * the heaviest into a tuning. The public Add picks the peaks of one spectrum and passes them one
 * by one to the private Add, which merges or inserts them. Near only reads the list.
 */
#include "analysis/notes/GlobalTuning.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CGlobalTuning::Add(std::span<CPartialTrackerPeak const> peaks)
{
    static constexpr float kMaxHz = 4000.0f;
    float fSum = 0.0f, fMax = -1000.0f;
    long lCount = 0;
    for (CPartialTrackerPeak const& peak : peaks) {
        if (peak.m_fFreq > kMaxHz)
            continue;
        fSum += peak.m_fLevel;
        fMax = std::max(fMax, peak.m_fLevel);
        ++lCount;
    }
    // The gate lies halfway between the loudest and the mean: levels of -10, -30 and -50 dB give
    // -20, so only the first passes. The count of at least 1 avoids a division by zero when no
    // peak qualifies.
    const float fGate = 0.5f * (fMax + fSum / float(std::max(lCount, 1L)));
    for (CPartialTrackerPeak const& peak : peaks)
        if (peak.m_fFreq <= kMaxHz && peak.m_fLevel >= fGate)
            Add(peak);
}

// Joins a candidate within two percent, or takes the place of the lightest one when there are too many
void CGlobalTuning::Add(CPartialTrackerPeak const& peak)
{
    const float f = peak.m_fFreq, fWeight = 1.0f - 0.01f * peak.m_fLevel;
    TCandidate *const pBegin = m_aCandidates.data(), *const pEnd = pBegin + m_lCount;
    TCandidate* p =
        std::find_if(pBegin, pEnd, [=](auto const& c) { return f > 0.98f * c.m_fHz && f < 1.02f * c.m_fHz; });
    if (p != pEnd) {
        // A closer match adds more weight. The candidate moves a fifth of the way: 440 Hz joined
        // by 445 becomes 441.
        const float fRatio = std::min(p->m_fHz / f, f / p->m_fHz);
        p->m_fWeight += fWeight * fRatio * fRatio;
        p->m_fHz += 0.2f * (f - p->m_fHz);
        return;
    }
    // Nothing matched, so p is pEnd, the first free place while there is room.
    if (m_lCount < long(m_aCandidates.size()))
        ++m_lCount;
    else
        p = std::min_element(pBegin, pEnd, [](auto const& a, auto const& b) { return a.m_fWeight < b.m_fWeight; });
    *p = { f, fWeight };
}

float CGlobalTuning::Near(float fReferenceHz) const
{
    if (!m_lCount)
        return 0.0f;
    const auto heaviest = std::max_element(m_aCandidates.begin(), m_aCandidates.begin() + m_lCount,
                                           [](auto const& a, auto const& b) { return a.m_fWeight < b.m_fWeight; });
    const float fSemitones = 12.0f * std::log2(heaviest->m_fHz / fReferenceHz);
    // Both neighbours of the reference, a semitone apart; the closer one wins. 660 Hz against 440
    // is 7.02 semitones, which leaves 0.02 and gives about 440.5 Hz.
    const float fAbove = std::exp2((fSemitones - std::floor(fSemitones)) / 12.0f),
                fBelow = fAbove / std::exp2(1.0f / 12.0f);
    return fReferenceHz * (1.0f - fBelow <= fAbove - 1.0f ? fBelow : fAbove);
}
}
