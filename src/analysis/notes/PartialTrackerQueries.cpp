// Settings and queries
#include "analysis/notes/PartialTracker.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The detector keeps a fraction, so 5 percent arrives there as 0.05. Like the other settings that
// loop over m_vChannels, this one reaches the channels that exist at the time of the call and
// isn't remembered here for later ones.
void CPartialTracker::SetMinEnergyPercentage(float fPercent)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Detector.m_fMinEnergy = 0.01f * fPercent;
}
void CPartialTracker::SetMinFreq(float fHz)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Detector.m_fMinFreq = fHz;
}
void CPartialTracker::SetPeakSelectionMode(ePeakSelectionMode eMode)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Detector.SetPeakSelectionMode(eMode);
}
void CPartialTracker::SetLocalThreshold(float fDB)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Detector.m_fLocalThreshold = fDB;
}
void CPartialTracker::SetMainLobeBandwidth(float fBins)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Detector.m_fMainLobeBandwidth = fBins;
}
void CPartialTracker::SetGlobalThreshold(float fDB)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Threshold.SetGlobalThreshold(fDB);
}
void CPartialTracker::SetUseAbsoluteThresh(bool bOn)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Threshold.SetUseAbsoluteThresh(bOn);
}
void CPartialTracker::SetUseFreqDepThreshold(bool bOn, float fLastBinDB)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Threshold.SetUseFreqDepThreshold(bOn, fLastBinDB);
}
void CPartialTracker::SetUseNoiseFloor(bool bOn)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Threshold.SetUseNoiseFloor(bOn);
}
// The threshold gets its time in samples: 2 seconds at a rate of 48000 become 96000.
void CPartialTracker::PollBestThresholdAlgo(float fSeconds)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Threshold.StartPollThresholdAlgo(fSeconds * m_pProcData.m_fFs);
}

// Turns a frequency into a number of bins, in proportion to the top frequency of the transform.
// With a size of 2049 bins up to 24000 Hz, 6000 Hz gives 512.25, which the cast cuts to 512. The
// clamp keeps the result between 0 and the full spectrum.
void CPartialTracker::SetMaxPeakFreq(float fHz)
{
    const float fMax = m_TimeToFreq.Setup().m_fFreqMax;
    m_lAnalysedBins = long(std::clamp(fHz, 0.0f, fMax) * float(GetMaxSpectrumSize()) / fMax);
}

// Maps 0 to 99 percent onto 0.75 to 0.9975; 50 gives 0.875. The limit of 99 keeps the factor below
// 1, which 100 would reach.
void CPartialTracker::SetAvgAmntPercentage(float fPercent)
{
    m_fAverage = 0.75f + 0.0025f * std::clamp(fPercent, 0.0f, 99.0f);
}

void CPartialTracker::SetSecondChanceTime(float fMilliseconds)
{
    const long lHop = GetHopSize();
    // Rounds up, so that a hop that has begun counts in full. Without a hop there is nothing to
    // divide by, and the time counts as 0.
    const float fSpectra = lHop > 0 ? std::ceil(fMilliseconds / HopMilliseconds()) : 0.0f;
    // The limit of 1e6 comes before the cast because a float outside the range of long has no
    // defined conversion. The result is at least 2: with a hop of 10 ms, 25 ms are 3 spectra and
    // give 4, while 0 ms gives 2.
    m_lSecondChance = 1 + std::max(long(std::min(fSpectra, 1e6f)), 1L);
}

// The range check for the queries by channel: they test the result for null instead of checking
// the number themselves.
CPartialTracker::TChannel const* CPartialTracker::Channel(long lChannel) const
{
    return lChannel >= 0 && lChannel < long(m_vChannels.size()) ? &m_vChannels[lChannel] : nullptr;
}

// The list still belongs to the tracker. The pointer leads into m_vChannels and becomes invalid
// when that vector moves its elements.
CPartialTrackerHist* CPartialTracker::GetCurrentPeaks(long lChannel)
{
    return Channel(lChannel) ? &m_vChannels[lChannel].m_Current : nullptr;
}

// A valid partial, or null
static CPartialTrackerPeak const* ValidPeak(CPartialTrackerHist const* pPeaks, long lIndex)
{
    return pPeaks && lIndex >= 0 && lIndex < pPeaks->m_lNumPeaks && (*pPeaks)[lIndex].IsValid() ? &(*pPeaks)[lIndex]
                                                                                                : nullptr;
}

// -1 stands for an unknown channel, for an index outside the list and for a peak that isn't valid.
float CPartialTracker::GetPeakFreq(long lChannel, long lIndex) const
{
    TChannel const* const pChannel = Channel(lChannel);
    CPartialTrackerPeak const* const p = pChannel ? ValidPeak(&pChannel->m_Current, lIndex) : nullptr;
    return p ? p->m_fFreq : -1.0f;
}
float CPartialTracker::GetPeakLevel(long lChannel, long lIndex) const
{
    TChannel const* const pChannel = Channel(lChannel);
    CPartialTrackerPeak const* const p = pChannel ? ValidPeak(&pChannel->m_Current, lIndex) : nullptr;
    return p ? p->m_fLevel : -1000.0f;
}
float CPartialTracker::GetPeakLevelMax(long lChannel, long lIndex) const
{
    TChannel const* const pChannel = Channel(lChannel);
    CPartialTrackerPeak const* const p = pChannel ? ValidPeak(&pChannel->m_Current, lIndex) : nullptr;
    return p ? p->m_fLevelMax : -1000.0f;
}

// Ages are in milliseconds: a peak of age 10 at a hop of 5 ms passes a fMinAge of 50. pIndices
// needs room for lMax entries; they are set to -1 first, so that unused places can be recognised
// even if the channel doesn't exist.
long CPartialTracker::GetStrongestPeaks(long lChannel, long lMax, long* pIndices, float fMinAge) const
{
    std::fill_n(pIndices, std::max(lMax, 0L), -1L);
    TChannel const* const pChannel = Channel(lChannel);
    if (!pChannel)
        return 0;
    // m_vSorted is a member that GetPeaks_FreqOrdered uses as well. It saves an allocation per
    // call, but two such calls on one tracker must not overlap, although both are const.
    m_vSorted.clear();
    for (CPartialTrackerPeak const& p : pChannel->m_Current)
        if (long(m_vSorted.size()) < lMax && p.IsValid() && p.m_fLevel > -1000.0f &&
            float(p.m_lAge) * HopMilliseconds() >= fMinAge)
            m_vSorted.emplace_back(p.m_fLevel, &p - pChannel->m_Current.begin());
    // Pairs compare by level first, then by index, so the louder peak comes first and of two equal
    // levels the one with the higher index.
    std::sort(m_vSorted.begin(), m_vSorted.end(), std::greater<>());
    for (auto const& [fLevel, lIndex] : m_vSorted)
        *pIndices++ = lIndex;
    return long(m_vSorted.size());
}

// Keeps the order of the peak list and, unlike the sorted queries, leaves the unused places of
// pIndices as they were. A rise count of 0 means that the peak isn't rising. The age limit is
// exclusive: 4 hops of 5 ms pass for a fMaxAge of 21, but not for 20.
long CPartialTracker::GetRisingPeaks(long lChannel, long lMax, long* pIndices, float fMinEnergy, float fMaxAge) const
{
    TChannel const* const pChannel = Channel(lChannel);
    long lFound = 0;
    if (!pChannel)
        return 0;
    for (CPartialTrackerPeak const& p : pChannel->m_Current)
        if (lFound < lMax && p.IsValid() && p.m_lRiseCount && p.m_fEnergy >= 0.01f * fMinEnergy &&
            float(p.m_lRiseCount) * HopMilliseconds() < fMaxAge)
            pIndices[lFound++] = &p - pChannel->m_Current.begin();
    return lFound;
}

// fMinEnergy is a percentage, while peaks hold fractions. A peak that isn't rising has a rise time
// of 0 and so passes whenever fMaxAge is above 0.
long CPartialTracker::GetPeaks_FreqOrdered(long lChannel, long lMax, long* pIndices, float fMinEnergy,
                                           float fMaxAge) const
{
    std::fill_n(pIndices, std::max(lMax, 0L), -1L);
    TChannel const* const pChannel = Channel(lChannel);
    if (!pChannel)
        return 0;
    m_vSorted.clear();
    for (CPartialTrackerPeak const& p : pChannel->m_Current)
        if (p.IsValid() && p.m_fEnergy >= 0.01f * fMinEnergy && float(p.m_lRiseCount) * HopMilliseconds() < fMaxAge)
            m_vSorted.emplace_back(p.m_fFreq, &p - pChannel->m_Current.begin());
    // Sorting comes before the cut to lMax, so the lowest frequencies are the ones written.
    std::sort(m_vSorted.begin(), m_vSorted.end());
    for (long i = 0; i < std::min(lMax, long(m_vSorted.size())); ++i)
        pIndices[i] = m_vSorted[i].second;
    return long(m_vSorted.size());
}

// Adds up the matches of all channels. Validity is tested here first, so the conditions passed in
// needn't do it.
template <class F> long CPartialTracker::CountIf(F&& counts) const
{
    long lCount = 0;
    for (TChannel const& channel : m_vChannels)
        lCount += std::count_if(channel.m_Current.begin(), channel.m_Current.end(),
                                [&](auto const& p) { return p.IsValid() && counts(p); });
    return lCount;
}

// Measures the time since the rise began, and a peak exactly at fMinAge counts. GetNumPeaks
// compares the whole age of the peak instead.
long CPartialTracker::GetNumRisingPeaks(float fMinEnergy, float fMinAge) const
{
    return CountIf([&](CPartialTrackerPeak const& p) {
        return p.m_lRiseCount && p.m_fEnergy >= 0.01f * fMinEnergy &&
               float(p.m_lRiseCount) * HopMilliseconds() >= fMinAge;
    });
}

long CPartialTracker::GetNumPeaks(float fMinEnergy, float fMinAge) const
{
    return CountIf([&](CPartialTrackerPeak const& p) {
        return p.m_fEnergy >= 0.01f * fMinEnergy && float(p.m_lAge) * HopMilliseconds() >= fMinAge;
    });
}

// Takes no length, so pPower must have room for the channel's whole power spectrum. An unknown
// channel leaves it untouched.
long CPartialTracker::GetMagPowerSpectrum(long lChannel, float* pPower) const
{
    TChannel const* const pChannel = Channel(lChannel);
    if (!pChannel)
        return 0;
    Vec::Copy(pChannel->m_Power.data(), pPower, Vec::TLen(pChannel->m_Power.size()));
    return long(pChannel->m_Power.size());
}

// fLevel has twice the decibels of a partial's level
bool CPartialTracker::HasEnergyAtFreq(long lChannel, float fHz, float& fLevel) const
{
    CTimeToFreqSetup const& s = m_TimeToFreq.Setup();
    TChannel const* const pChannel = Channel(lChannel);
    // Written as a negated range so that NaN, for which both comparisons fail, is turned away too.
    if (!pChannel || !(fHz > 0.0f && fHz < s.m_fFreqMax))
        return false;
    const float fBin = (fHz - s.m_fFreqMin) / s.m_fFreqRes;
    const long lBin = std::lround(fBin);
    // The interpolation reads one bin on either side, so the first and the last bin can't be the
    // centre.
    if (lBin < 1 || lBin >= GetMaxSpectrumSize() - 1)
        return false;
    float const* const p = pChannel->m_Power.data() + lBin;
    const float a = FastLinToDB(p[-1]), b = FastLinToDB(p[0]), c = FastLinToDB(p[1]), fShift = fBin - float(lBin);
    // Puts a parabola through the three levels and reads it fShift bins from the middle, at most
    // half a bin away. For levels -40, -20 and -30 and a shift of 0.25 this is -20 + 0.25 * (5 -
    // 3.75), about -19.7.
    fLevel = b + fShift * (0.5f * (c - a) + fShift * (0.5f * (a + c) - b));
    return fLevel > GetGlobalThreshold_dB();
}

CPartialTrackerHist const* CPartialTracker::GetHist(long lChannel, long lBack) const
{
    TChannel const* const pChannel = Channel(lChannel);
    if (!pChannel || !m_bHistory || lBack < 0 || lBack > m_lHistoryLength)
        return nullptr;
    // The history is a ring. Adding its length first keeps the dividend from going negative: with
    // length 8, index 2 and 5 steps back, (2 + 8 - 5) % 8 is 5.
    return &pChannel->m_vHistory[(m_lHistoryIndex + m_lHistoryLength - lBack) % m_lHistoryLength];
}

long CPartialTracker::GetHistNumPeaks(long lChannel, long lFrames, long* pCounts) const
{
    // Checks channel and history once, so the loop can use its results without testing for null.
    if (!GetHist(lChannel, 0))
        return 0;
    // At least one count is written, even when lFrames is 0 or less.
    lFrames = std::clamp(lFrames, 1L, m_lHistoryLength);
    for (long i = 0; i < lFrames; ++i)
        pCounts[i] = GetHist(lChannel, i)->m_lNumPeaks;
    return lFrames;
}

// Follows one partial back through the history and writes a value per list, starting with the list
// at step 0. The answer is the number of values written, which may be fewer than asked for.
template <class F> long CPartialTracker::Follow(long lChannel, long lFrames, long lIndex, float* pOut, F&& value) const
{
    CPartialTrackerHist const* pList = GetHist(lChannel, 0);
    if (!pList || lIndex < 0 || lIndex >= pList->m_lNumPeaks)
        return 0;
    // A partial has no past beyond its age: at age 3, a request for 10 frames yields no more than
    // 3 values.
    lFrames = std::min(long((*pList)[lIndex].m_lAge), std::clamp(lFrames, 1L, m_lHistoryLength));
    for (long i = 0; i < lFrames; ++i) {
        pList = GetHist(lChannel, i);
        if (lIndex < 0 || lIndex >= pList->m_lNumPeaks)
            return i;
        pOut[i] = value((*pList)[lIndex]);
        // A partial's place may differ from list to list. This index belongs to the list one step
        // further back, which the next round fetches; an index outside that list ends the trail.
        lIndex = long((*pList)[lIndex].m_lPrevIndex);
    }
    return lFrames;
}

long CPartialTracker::GetHistPeakFreq(long lChannel, long lFrames, long lIndex, float* pOut) const
{
    return Follow(lChannel, lFrames, lIndex, pOut, [](auto const& p) { return p.m_fFreq; });
}
long CPartialTracker::GetHistPeakLevel_dB(long lChannel, long lFrames, long lIndex, float* pOut) const
{
    return Follow(lChannel, lFrames, lIndex, pOut, [](auto const& p) { return p.m_fLevel; });
}
long CPartialTracker::GetHistPeakPhaseGrad(long lChannel, long lFrames, long lIndex, float* pOut) const
{
    return Follow(lChannel, lFrames, lIndex, pOut, [](auto const& p) { return p.m_fPhaseGrad; });
}
long CPartialTracker::GetHistPeakEnergyPrc(long lChannel, long lFrames, long lIndex, float* pOut) const
{
    return Follow(lChannel, lFrames, lIndex, pOut, [](auto const& p) { return 100.0f * p.m_fEnergy; });
}
}
