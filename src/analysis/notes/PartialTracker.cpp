/*
 * Turns spectra into partials that persist over time. ProcessToNextSpectrum feeds the transform
 * and, when a spectrum is complete, sets the positions and calls Analysis, which computes power,
 * threshold curve and peaks for each channel in that order. The peaks then go to BasicTracking,
 * which updates m_Current in place, or in history mode to PeakMatching, which builds a new list in
 * m_New and copies it to m_Current and to a ring of past lists. All channels share m_New, so they
 * are handled one after another.
 */
#include "analysis/notes/PartialTracker.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kQuarterTone = 1.0293022f; // as a ratio
// Must differ from -1, which Born gives to partials without a predecessor.
static constexpr int64_t kTaken = -2;             // marks a detection that continues a partial

static long MaxPartials(CTimeToFreq const& timeToFreq, TPartialTrackerSettings const& settings)
{
    return settings.m_lMaxPartials >= 0 ? settings.m_lMaxPartials : timeToFreq.FrameLength();
}

CPartialTracker::TChannel::TChannel(CTimeToFreq const& timeToFreq, long lMaxPartials,
                                    TPartialTrackerSettings const& settings)
    : m_Detector(timeToFreq.GetNumBins(), lMaxPartials), m_Threshold(timeToFreq),
      m_vHistory(settings.m_bHistory ? size_t(std::max(settings.m_lHistoryLength, 2L)) : 0),
      m_Power(size_t(timeToFreq.GetNumBins()))
{
    m_Detector.m_fMainLobeBandwidth = timeToFreq.Get6dBMainLobeBandwidth();
    // Twice the number of peaks, since partials that wait for a second chance stand beside those
    // just detected.
    m_Current.Reserve(2 * lMaxPartials);
    for (CPartialTrackerHist& list : m_vHistory)
        list.Reserve(2 * lMaxPartials);
}

CPartialTracker::CPartialTracker(CProcData& procData, long lChannels, CTimeToFreqSetup const& setup,
                                 TPartialTrackerSettings const& settings)
    : CGen(procData), m_TimeToFreq(procData, lChannels, setup), m_lDecimation(settings.m_lDecimation),
      m_bHistory(settings.m_bHistory), m_lHistoryLength(std::max(settings.m_lHistoryLength, 2L)),
      m_lAnalysedBins(m_TimeToFreq.GetNumBins())
{
    const long lMaxPartials = MaxPartials(m_TimeToFreq, settings);
    const size_t uChannels = size_t(std::clamp(lChannels, 1L, CTimeToFreq::kMaxChannels));
    m_vChannels.reserve(uChannels);
    while (m_vChannels.size() < uChannels)
        m_vChannels.emplace_back(m_TimeToFreq, lMaxPartials, settings);
    m_New.Reserve(2 * lMaxPartials);
    m_vSorted.reserve(size_t(2 * lMaxPartials));
}

// Empties the partials but leaves the thresholds and other settings alone. The ring index may stay
// where it is, as all its lists are empty.
void CPartialTracker::Reset()
{
    m_TimeToFreq.Reset();
    for (TChannel& channel : m_vChannels) {
        channel.m_Current.Reset();
        for (CPartialTrackerHist& list : channel.m_vHistory)
            list.Reset();
    }
}

void CPartialTracker::Process()
{
    m_bNewData = false;
    if (!m_lUsed)
        return;
    bool bAny = false;
    // Each call overwrites m_bNewData, so the results are gathered in bAny; otherwise a block
    // whose last part completes no spectrum would hide an earlier one.
    for (long lDone = 0; lDone < m_pProcData.m_lFrames; bAny |= m_bNewData)
        lDone += ProcessToNextSpectrum(lDone);
    m_bNewData = bAny;
}

long CPartialTracker::ProcessToNextSpectrum(long lOffset)
{
    const long lFrames = m_TimeToFreq.ProcessToNextSpectrum(lOffset);
    m_bNewData = m_TimeToFreq.HasNewData();
    if (m_bNewData) {
        // The window covers the older part of the frame; a partial is found once it fills a tenth of the window
        const double dLength = double(m_TimeToFreq.FrameLength()),
                     dWindow = std::ldexp(dLength, -int(std::min(m_TimeToFreq.Setup().m_lZeroPadLog2, 60L)));
        // For a frame of 4096 padded to twice the window, the window is 2048 and this is 4096 -
        // 1843.2, cut to 2252 samples, at a decimation of 1.
        const long lBack = long((dLength - 0.9 * dWindow) * double(m_lDecimation));
        m_lHopPos = long(m_pProcData.m_lPosition) + (lOffset + lFrames - GetHopSize()) * m_lDecimation;
        // Near the start of the stream the result would be negative, hence the limit at 0.
        m_lSpectrumPos = std::max(m_lHopPos - lBack, 0L);
        Analysis();
    }
    return lFrames;
}

void CPartialTracker::Analysis()
{
    // Moved once per spectrum, ahead of the loop, so that all channels write to the same place in
    // the ring.
    m_lHistoryIndex = (m_lHistoryIndex + 1) % m_lHistoryLength;
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = m_vChannels[c];
        channel.m_Current.UpdatePeaks();
        CTimeToFreq::TTimeToFreqSpectrum s;
        m_TimeToFreq.GetSpectrum(long(c), s);
        float const *re = s.m_tSpectrum.re, *im = s.m_tSpectrum.im;
        // Adding im[0] squared, as the loop does for the other bins, would mix the highest
        // frequency into bin 0.
        channel.m_Power[0] = re[0] * re[0]; // im[0] holds the Nyquist bin
        for (long i = 1; i < s.m_lNumBins; ++i)
            channel.m_Power[i] = re[i] * re[i] + im[i] * im[i];
        channel.m_Threshold.Compute(channel.m_Power.data(), m_lAnalysedBins);
        channel.m_Detector.PeaksFromSpectrum(
            { m_lAnalysedBins, s.m_fFreqMin, s.m_fFreqRes, channel.m_Power.data(), s.m_tSpectrum },
            channel.m_Threshold.Curve());
        m_bHistory ? PeakMatching(channel) : BasicTracking(channel);
    }
}

CPartialTrackerPeak CPartialTracker::Born(CPartialTrackerPeak const& detection) const
{
    CPartialTrackerPeak born = detection;
    born.m_lBirthPos = m_lSpectrumPos;
    born.m_lAge = born.m_lAgeAtLevelMax = 1;
    born.m_lPrevIndex = -1;
    return born;
}

// Each detection continues the first partial within one percent, or is a new one. A partial survives two spectra
// without it.
void CPartialTracker::BasicTracking(TChannel& channel)
{
    static constexpr int64_t kValidity = 3, kMaxRise = 20;
    static constexpr float kOnset = -float(M_PI_2); // a phase that turns faster: the sound begins late in the window
    CPartialTrackerHist& current = channel.m_Current;
    for (CPartialTrackerPeak const& d : channel.m_Detector.Peaks()) {
        CPartialTrackerPeak* const p = std::find_if(current.begin(), current.end(), [&](auto const& c) {
            return c.IsValid() && std::abs(d.m_fFreq - c.m_fFreq) < 0.01f * std::abs(d.m_fFreq);
        });
        if (p == current.end()) {
            CPartialTrackerPeak born = Born(d);
            born.m_lValidity = kValidity;
            // Reuses the place of a partial that has ended, which keeps the list short and leaves
            // the indices of living partials unchanged.
            CPartialTrackerPeak* const pFree =
                std::find_if(current.begin(), current.end(), [](auto const& c) { return !c.IsValid(); });
            if (pFree != current.end())
                *pFree = born;
            else
                current.AddPeak(born);
            continue;
        }
        // Needs the partial's old level and phase gradient, so it must come before they are
        // replaced below.
        const float fRise = d.m_fLevel - p->m_fLevel;
        const bool bRises = fRise > 1.0f || (fRise > 0.1f && p->m_fPhaseGrad <= kOnset && d.m_fPhaseGrad <= kOnset);
        // A spectrum without a rise takes back two with one: a count of 5 becomes 6 or 3, never
        // leaving 0 to 20.
        p->m_lRiseCount = std::clamp<int64_t>(p->m_lRiseCount + (bRises ? 1 : -2), 0, kMaxRise);
        p->m_lAgeAtLevelMax = d.m_lAgeAtLevelMax;
        // Moves halfway to the detection: 440 Hz followed by 444 becomes 442.
        p->m_fFreq += 0.5f * (d.m_fFreq - p->m_fFreq);
        p->m_fEnergy += 0.5f * (d.m_fEnergy - p->m_fEnergy);
        p->m_fLevel = d.m_fLevel;
        p->m_fLevelMax = d.m_fLevelMax;
        p->m_fPhaseGrad = d.m_fPhaseGrad;
        p->m_lValidity = kValidity;
        ++p->m_lAge;
    }
}

// The detection nearest to a partial within a quarter tone. Of several, those nearer to the next partial are left to
// that.
CPartialTrackerPeak* CPartialTracker::FindMatch(CPartialTrackerPeak const& partial, CPartialTrackerPeak const* pNext,
                                                CPartialTrackerHist& detections) const
{
    const float fFrom = partial.m_fFreq / kQuarterTone, fTo = partial.m_fFreq * kQuarterTone;
    CPartialTrackerPeak* pBest = nullptr;
    for (CPartialTrackerPeak& d : detections) {
        // Detections are in order of frequency, so nothing further on can fit either.
        if (d.m_fFreq > fTo)
            break;
        if (d.m_fFreq < fFrom)
            continue;
        const float fDistance = std::abs(d.m_fFreq - partial.m_fFreq);
        // Applies only once there is a candidate. For partials at 440 and 446 Hz and detections at
        // 430 and 444, the first partial gets 430, although 444 is nearer, because 444 is nearer
        // still to the second.
        if (pBest && pNext && std::abs(d.m_fFreq - pNext->m_fFreq) < fDistance)
            break;
        if (!pBest || fDistance < std::abs(pBest->m_fFreq - partial.m_fFreq))
            pBest = &d;
    }
    return pBest;
}

CPartialTrackerPeak CPartialTracker::Continued(CPartialTrackerPeak const& c, CPartialTrackerPeak const& d) const
{
    CPartialTrackerPeak next = d;
    next.m_lBirthPos = c.m_lBirthPos;
    next.m_fLevelMax = std::max(c.m_fLevelMax, d.m_fLevel);
    next.m_lAge = c.m_lAge + 1;
    // The age moves only with a jump of more than 1 dB over the old maximum, while the maximum
    // itself takes any increase. After -40 dB, a level of -39.5 raises the maximum but keeps the
    // age; -38 changes both.
    next.m_lAgeAtLevelMax = d.m_fLevel > c.m_fLevelMax + 1.0f ? next.m_lAge : c.m_lAgeAtLevelMax;
    next.m_fLevelAvg = m_fAverage * c.m_fLevelAvg + (1.0f - m_fAverage) * d.m_fLevel;
    next.m_fFreqGrad = d.m_fFreq - c.m_fFreq;
    return next;
}

// Both lists in order of frequency. A partial old enough gets a second chance when nothing continues it.
void CPartialTracker::PeakMatching(TChannel& channel)
{
    CPartialTrackerHist &detections = channel.m_Detector.Peaks(), &current = channel.m_Current;
    detections.SortByFreqAndValidity();
    m_New.Reset();
    // Finds the first valid partial from p on, or the end, so invalid entries are passed over both
    // as partials and as neighbours.
    const auto valid = [&](CPartialTrackerPeak* p) {
        return std::find_if(p, current.end(), [](auto const& c) { return c.IsValid(); });
    };
    for (CPartialTrackerPeak *c = valid(current.begin()), *pNext; c != current.end(); c = pNext) {
        pNext = valid(c + 1);
        CPartialTrackerPeak* const d = FindMatch(*c, pNext != current.end() ? pNext : nullptr, detections);
        // A partial ends here if its best detection was already taken by a lower one, or if it has
        // none and is too young. It is simply not copied to m_New.
        if (d ? d->m_lPrevIndex == kTaken : c->m_lAge < m_lMinAge)
            continue;
        CPartialTrackerPeak next = *c;
        if (d) {
            next = Continued(*c, *d);
            next.m_lValidity = m_lSecondChance;
            d->m_lPrevIndex = kTaken;
        } else {
            ++next.m_lAge;
            // With no detection to measure, the threshold at its frequency stands in for the
            // level. The validity is carried over rather than renewed.
            next.m_fLevelAvg =
                m_fAverage * c->m_fLevelAvg + (1.0f - m_fAverage) * channel.m_Threshold.AtFrequency(c->m_fFreq);
            next.m_fFreqGrad = 0.0f;
        }
        // Refers to the list as it is before the copy at the end of this method, so it must be
        // taken before that.
        next.m_lPrevIndex = c - current.begin();
        m_New.AddPeak(next);
    }
    for (CPartialTrackerPeak const& d : detections) {
        if (d.m_lPrevIndex == kTaken)
            continue;
        CPartialTrackerPeak born = Born(d);
        born.m_lValidity = m_lSecondChance;
        // The average starts at the threshold, not at the partial's own level. With the default
        // share of 0.5, a threshold of -70 and a steady -30 dB, the next spectra give -50 and then
        // -40.
        born.m_fLevelAvg = channel.m_Threshold.AtFrequency(d.m_fFreq);
        m_New.AddPeak(born);
    }
    // New partials were appended behind the continued ones; the next spectrum's matching needs
    // them in order of frequency.
    m_New.SortByFreqAndValidity();
    for (CPartialTrackerHist* pList : { &current, &channel.m_vHistory[m_lHistoryIndex] }) {
        pList->m_lNumPeaks = m_New.m_lNumPeaks;
        // Copies into room reserved at construction, where these lists were given the same size as
        // m_New.
        std::copy(m_New.begin(), m_New.end(), pList->begin());
    }
}
}
