/*
 * Reduces lists of transients in order of position to one record per event, and scales, thins out
 * and measures them. MakeBundles walks a list through NextBundle or NextBundleV1, whose place is
 * kept in two indices of the caller, so a walk can go on when the list has grown at its end. It
 * then shortens events that reach too near the next one, and scales the strengths if the service
 * normalises. The judgement of the material rests on one measurement of strength, length and slice
 * offset.
 */
#include "analysis/transients/TransientService.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Makes one transient for each event from those that all bands find, and judges the material by them

static constexpr float kLeastStrength = 1e-6f;

// Neighbours from uStart to before the answer lie closer to each other than the distance
static unsigned EndOfBundle(CTransients const& list, unsigned uStart, long long llDistance)
{
    // Each one is compared with its direct predecessor, so a bundle can be longer than the
    // distance: with a distance of 100, positions 0, 90 and 180 belong together and 280 starts the
    // next.
    unsigned uEnd = uStart + 1;
    while (uEnd < list.size() && list[uEnd].m_llPosition < list[uEnd - 1].m_llPosition + llDistance)
        ++uEnd;
    return uEnd;
}

static int64_t EndOf(CTransient const& transient) { return transient.m_llPosition + transient.m_uLength; }

bool VXDSPTransientService::NextBundle(CTransients& list, CTransient& out, unsigned& uStart, unsigned& uNext,
                                       long long llDistance)
{
    if (uStart >= list.size())
        return false;
    // Both indices are equal after a call. A caller starts with zeros and passes them back
    // unchanged, and records before them must stay in place.
    uStart = std::max(uStart, uNext);
    uNext = EndOfBundle(list, uStart, llDistance);
    // One that was found in the whole sound stands for all, and counts twice
    const auto from = list.begin() + uStart, to = list.begin() + uNext;
    const auto whole = std::find_if(from, to, [](CTransient const& t) { return t.m_fFrequency == 0.0f; });
    const auto chosen = whole == to ? from : whole;
    // The loop below adds every strength once, so starting with that of the whole sound doubles
    // it: 0.2 from a band and 0.3 from the whole sound give 0.8.
    float fSum = whole == to ? 0.0f : whole->m_fStrength, fPeak = 0.0f;
    int64_t llEnd = 0;
    for (auto t = from; t != to; ++t) {
        fSum += t->m_fStrength;
        fPeak = std::max(fPeak, +t->m_fPeak);
        llEnd = std::max(llEnd, EndOf(*t));
    }
    out = *chosen;
    out.m_fStrength = fSum;
    out.m_fPeak = whole != to && whole->m_fPeak != 0.0f ? +whole->m_fPeak : fPeak;
    out.m_uLength = uint32_t(std::max<int64_t>(1, llEnd - chosen->m_llPosition));
    // The slice is kept from reaching back beyond the preceding record, even one of the same
    // bundle, or beyond frame 0. At position 1000 with an offset of 300 and a neighbour at 800,
    // the offset becomes 200.
    const int64_t llBefore = chosen == list.begin() ? 0 : +(chosen - 1)->m_llPosition;
    out.m_iSliceOffset = int32_t(std::min<int64_t>(chosen->m_iSliceOffset, chosen->m_llPosition - llBefore));
    uStart = uNext;
    return true;
}

// The older rule: the lowest band that is stronger than those before it stands for all
bool VXDSPTransientService::NextBundleV1(CTransients& list, CTransient& out, unsigned& uStart, unsigned& uNext,
                                         long long llDistance)
{
    // Kept before the call, because NextBundle moves both indices past the bundle.
    const unsigned uFirst = std::max(uStart, uNext);
    if (!NextBundle(list, out, uStart, uNext, llDistance))
        return false;
    const CTransient* pChosen = &list[uFirst];
    float fFrequency = 20000.0f, fStrongest = 0.0f, fSum = 0.0f, fPeak = 0.0f, fWholePeak = 0.0f;
    int64_t llEnd = 0;
    for (unsigned u = uFirst; u < uNext; ++u) {
        const CTransient& t = list[u];
        // A candidate must be both lower and stronger than the one held so far. Of 400 Hz with
        // 0.3, 200 Hz with 0.2 and 100 Hz with 0.5, the last is chosen. If no strength is above 0,
        // the first record stays.
        if (t.m_fFrequency < fFrequency && t.m_fStrength > fStrongest) {
            pChosen = &t;
            fFrequency = t.m_fFrequency;
            fStrongest = t.m_fStrength;
        }
        const bool bWhole = t.m_fFrequency == 0.0f;
        fSum += bWhole ? 2.0f * t.m_fStrength : +t.m_fStrength;
        fWholePeak = bWhole ? +t.m_fPeak : fWholePeak;
        fPeak = std::max(fPeak, +t.m_fPeak);
        llEnd = std::max(llEnd, EndOf(t));
    }
    out = *pChosen;
    out.m_fStrength = fSum;
    out.m_fPeak = fWholePeak != 0.0f ? fWholePeak : fPeak;
    out.m_uLength = uint32_t(llEnd - pChosen->m_llPosition);
    const int64_t llBefore = pChosen == list.data() ? 0 : +pChosen[-1].m_llPosition;
    out.m_iSliceOffset = int32_t(std::min<int64_t>(pChosen->m_iSliceOffset, pChosen->m_llPosition - llBefore));
    return true;
}

CTransients VXDSPTransientService::MakeBundles(CTransients& list, unsigned uDistance, TNextBundle next)
{
    if (list.size() <= 1)
        return list;
    CTransients bundles;
    CTransient bundle;
    unsigned uStart = 0, uNext = 0;
    while ((this->*next)(list, bundle, uStart, uNext, uDistance))
        bundles.push_back(bundle);
    for (size_t i = 0; i + 1 < bundles.size(); ++i) {
        // Leaves uDistance - 1 frames between the end of an event and the next one: positions 1000
        // and 9000 with a distance of 6000 allow a length of 2001.
        const int64_t llFree = bundles[i + 1].m_llPosition - bundles[i].m_llPosition - uDistance + 1;
        bundles[i].m_uLength = uint32_t(std::min<int64_t>(bundles[i].m_uLength, std::max<int64_t>(1, llFree)));
    }
    if (m_bNormalise)
        NormalizeWeights(bundles, kLeastStrength, 1.0f);
    return bundles;
}

CTransients VXDSPTransientService::BundleList(CTransients& list, unsigned uDistance)
{
    return MakeBundles(list, uDistance, &VXDSPTransientService::NextBundle);
}

CTransients VXDSPTransientService::BundleListV1(CTransients& list, unsigned uDistance)
{
    return MakeBundles(list, uDistance, &VXDSPTransientService::NextBundleV1);
}

void VXDSPTransientService::FilterList(CTransients& list)
{
    // Hidden ones have to go first, or they would add their strength to a bundle or join two that
    // lie apart.
    std::erase_if(list, [](CTransient const& t) { return !t.IsVisible(); });
    list = BundleList(list, unsigned(m_lTimeLock));
}

void VXDSPTransientService::FilterHearing(CTransients& list, float fMs, float fdB)
{
    const int64_t llWindow = int64_t(0.001f * fMs * m_fFs);
    const float fRatio = std::pow(10.0f, std::abs(fdB) / 20.0f);
    // erase_if moves records while it runs, so the comparison needs a copy. With it, one that is
    // itself removed still drowns others, whatever the order.
    const CTransients all = list;
    std::erase_if(list, [&](CTransient const& quiet) {
        return std::any_of(all.begin(), all.end(), [&](CTransient const& loud) {
            return std::abs(loud.m_llPosition - quiet.m_llPosition) <= llWindow &&
                   loud.m_fPeak > fRatio * quiet.m_fPeak;
        });
    });
}

// ---- Levels

float VXDSPTransientService::MaxWeightFromList(CTransients& list)
{
    float fLargest = 0.0f;
    for (const CTransient& t : list)
        fLargest = std::max(fLargest, +t.m_fStrength);
    return fLargest;
}

float VXDSPTransientService::NormalizeWeights(CTransients& list, float fLeast, float fLargest)
{
    m_fNormalisation = 1.0f;
    const float fMax = MaxWeightFromList(list);
    // Nothing is touched here, not even by fLeast. Otherwise the largest becomes fLargest: 4 and 1
    // turn into 1 and 0.25 for an fLargest of 1.
    if (!(fMax > 0.0f) || fMax == fLargest)
        return 1.0f;
    m_fNormalisation = fLargest / fMax;
    for (CTransient& t : list) {
        t.m_fStrength = std::max(m_fNormalisation * t.m_fStrength, fLeast);
        t.m_fVisibility = kLeastStrength;
    }
    return m_fNormalisation;
}

float VXDSPTransientService::NormalizeAmplitudes(CTransients& list, float fLeast, float fLargest)
{
    float fMax = 0.0f;
    for (const CTransient& t : list)
        fMax = std::max(fMax, +t.m_fPeak);
    if (!(fMax > 0.0f) || fMax == fLargest)
        return 1.0f;
    for (CTransient& t : list)
        t.m_fPeak = std::max(fLargest / fMax * t.m_fPeak, fLeast);
    return fLargest / fMax;
}

// Counts strengths in equal steps up to the largest. The threshold is half their mean for an fFraction of 0, else the
// emptiest step near that share of the largest, given as a share, too.
void VXDSPTransientService::CreateHistogram(CTransients& list, unsigned& uBins, float& fThreshold, float fFraction)
{
    static constexpr double kAround = 1.3;
    if (list.empty())
        return;
    if (uBins != 0) {
        uBins = std::min(uBins, kMaxBins);
        std::fill(std::begin(m_auHistogram), std::end(m_auHistogram), 0u);
        // If no strength is above 0 the width is 0, but then nothing is divided by it. With 10
        // bins up to 1.0, a strength of 0.25 is 2.5 widths and lands in bin 2, the largest in bin
        // 9.
        const float fWidth = MaxWeightFromList(list) / float(uBins);
        for (const CTransient& t : list)
            if (t.m_fStrength > 0.0f)
                ++m_auHistogram[std::clamp(long(std::ceil(t.m_fStrength / fWidth)) - 1, 0L, long(uBins) - 1)];
    }
    if (fFraction == 0.0f) {
        float fSum = 0.0f;
        for (const CTransient& t : list)
            fSum += t.m_fStrength;
        fThreshold = 0.5f * fSum / float(list.size());
    } else if (uBins != 0) {
        // For 100 bins and a share of 0.05 the centre is bin 5, and bins 4 to 7 are searched. Only
        // an emptier bin replaces the centre, so equal counts leave it in place. If bin 6 is
        // chosen, the threshold is 0.06.
        const double dCentre = std::round(double(uBins) * double(fFraction));
        const long lLast = std::min(std::lround(dCentre * kAround), long(uBins) - 1);
        long lBest = std::min(long(dCentre), lLast);
        for (long l = std::lround(dCentre / kAround); l <= lLast; ++l)
            if (m_auHistogram[l] < m_auHistogram[lBest])
                lBest = l;
        fThreshold = float(lBest) / float(uBins);
    }
}

float VXDSPTransientService::HistogramAction(CTransients& list, int iUseStored)
{
    // Also the fallback for an empty list, for which CreateHistogram sets nothing. A newly
    // computed threshold is returned but not stored.
    float fThreshold = m_fHistogramThreshold;
    unsigned uBins = kMaxBins;
    if (!iUseStored)
        CreateHistogram(list, uBins, fThreshold, 0.05f);
    return fThreshold;
}

// ---- Material

// Hits are strong and short, and they rise fast
VXDSPTransientService::TPercussion VXDSPTransientService::MeasurePercussion(CTransients const& list) const
{
    TPercussion sum;
    for (const CTransient& t : list) {
        const float fHold = float(m_lHold);
        // Long ones count less: a length of 0 keeps the full strength, one of three times m_lHold
        // halves it.
        sum.m_fStrength += t.m_fStrength * (m_lHold > 0 ? std::sqrt(fHold / (fHold + float(t.m_uLength))) : 1.0f);
        sum.m_fAttackMs += 1000.0f * float(t.m_iSliceOffset) / m_fFs;
    }
    // Makes an empty list give 0 for both means instead of dividing by zero.
    const float fCount = float(std::max<size_t>(list.size(), 1));
    return { sum.m_fStrength / fCount, sum.m_fAttackMs / fCount };
}

int VXDSPTransientService::CompileMaterialType()
{
    return m_List.m_iMaterial = IsPercussive(m_List) ? CTransients::kPercussive : CTransients::kNotPercussive;
}

bool VXDSPTransientService::IsPercussive(CTransients& list)
{
    return list.size() < 2 || MeasurePercussion(list).IsPercussive();
}

float VXDSPTransientService::Percussiveness(CTransients& list, float& fAttackMs)
{
    const TPercussion percussion = MeasurePercussion(list);
    fAttackMs = percussion.m_fAttackMs;
    return list.size() == 1 ? 1.0f : percussion.m_fStrength;
}

float VXDSPTransientService::AverageAttackTime(CTransients& list) { return MeasurePercussion(list).m_fAttackMs; }

// ---- Other lists

// The strings of a strummed chord follow each other fast: the last one counts
CTransients VXDSPTransientService::CreateStrumBundledList(float fSeconds)
{
    if (fSeconds == 0.0f || m_List.size() <= 1)
        return m_List;
    const int64_t llGap = int64_t(m_fFs * fSeconds);
    m_Strums.clear();
    // With a gap of 2400 frames, positions 0, 1000, 2000 and 9000 leave 2000 and 9000.
    for (size_t i = 0; i < m_List.size(); ++i)
        if (i + 1 == m_List.size() || m_List[i + 1].m_llPosition - m_List[i].m_llPosition >= llGap)
            m_Strums.push_back(m_List[i]);
    return m_Strums;
}

CTransients VXDSPTransientService::MergeLists(long lFirst, long lLast)
{
    // lFirst must be a valid index and is taken whatever lLast is; lLast itself is left out.
    CTransients merged = m_vBandLists[lFirst];
    for (long l = lFirst + 1; l < std::min(lLast, NumDetectors()); ++l)
        merged.insert(merged.end(), m_vBandLists[l].begin(), m_vBandLists[l].end());
    merged.SortByPos();
    return merged;
}

void VXDSPTransientService::TimeScaleList()
{
    if (m_dTimeScale == 1.0)
        return;
    // Positions are rounded down and offsets up, so a cut doesn't move behind its exact place: a
    // scale of 1.5 turns 101 and 3 into 151 and 5, a cut at 146 instead of 147.
    for (CTransient& t : m_List) {
        t.m_llPosition = int64_t(std::floor(m_dTimeScale * double(t.m_llPosition)));
        t.m_iSliceOffset = int32_t(std::ceil(m_dTimeScale * double(t.m_iSliceOffset)));
    }
}
}
