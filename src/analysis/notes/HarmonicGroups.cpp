/*
 * Sorts partials into harmonic series, follows these groups from spectrum to spectrum and picks
 * the tones among them. For each spectrum the order is TakePartials, Find, Track, since each works
 * on what the one before has left. Track's history feeds back into Find through Lives, so that a
 * known group needs fewer partials than a new one. The searches, the matching and the overtone
 * test walk upwards and rely on lists in ascending frequency.
 */
#include "analysis/notes/HarmonicGroups.h"
#include <cmath>
#include <algorithm>

inline namespace vxdsp {

static constexpr float kQuarterTone = 1.0293022f; // as a ratio

// Within a quarter tone
static bool IsNear(float fHz, float fOther) { return fHz > fOther / kQuarterTone && fHz < fOther * kQuarterTone; }

// At a tuning of 440 Hz, 880 Hz gives 12 * 1 + 69 = 81.
int CHarmonicGroups::Note(float fHz) const { return int(std::lround(12.0f * std::log2(fHz / m_fTuning) + 69.0f)); }
float CHarmonicGroups::NoteFrequency(int iNote) const { return m_fTuning * std::exp2(float(iNote - 69) / 12.0f); }
float CHarmonicGroups::Detune(float fHz, int iNote) const { return 12.0f * std::log2(fHz / NoteFrequency(iNote)); }

// m_iLatest may stay as it is, because both lists of the history are emptied.
void CHarmonicGroups::Reset()
{
    m_aPartials.clear();
    m_Candidates.clear();
    m_Tones.clear();
    for (TGroups& groups : m_aHistory)
        groups.clear();
}

void CHarmonicGroups::TakePartials()
{
    m_aPartials.clear();
    for (CPartialTrackerPeak const& peak : *m_Tracker.GetHist(0, 0))
        if (peak.m_lAge >= m_Tracker.GetPeakMinAgeFrames())
            m_aPartials.push_back(peak);
}

bool CHarmonicGroups::Lives(float fHz) const
{
    // Until Track has run, this is the list of the spectrum before.
    TGroups const& groups = m_aHistory[m_iLatest];
    return std::any_of(groups.begin(), groups.end(), [=](TGroup const& g) { return IsNear(fHz, g.m_fHz); });
}

// Walks up from a partial and gathers harmonics until there are enough. Two in a row may be missing. Each one found
// corrects the place of the next.
bool CHarmonicGroups::Collect(size_t uFirst, bool bOctaveDown, long lNeeded, TCandidate& group) const
{
    static constexpr float kLowest = 72.0f; // Hz
    // In units of the first partial. From a second harmonic at 200 Hz the steps are 100 Hz, so the
    // next one is expected at 300, a factor of 1.5.
    const float f = m_aPartials[uFirst].m_fFreq, fStep = bOctaveDown ? 0.5f : 1.0f;
    float fHarmonic = 1.0f + fStep;
    // Octave down, the fundamental is counted in advance; Find has HasFundamental confirm it.
    long lFound = bOctaveDown ? 2 : 1, lMisses = 0;
    for (size_t j = uFirst + 1; j < m_aPartials.size() && lFound < lNeeded;) {
        const float fExpected = f * fHarmonic, fReach = fExpected * Tolerance(fHarmonic);
        const float fPartial = m_aPartials[j].m_fFreq;
        if (fPartial < fExpected - fReach)
            ++j;
        else if (fPartial < fExpected + fReach) {
            group.m_Partials.push_back(&m_aPartials[j++]);
            ++lFound;
            lMisses = 0;
            // Goes on from the measured place: with partials at 100 and 202 Hz the third is
            // expected at 302, not at 300.
            fHarmonic = fPartial / f + fStep;
        } else {
            // The partial lies above the window, so j stays and the same partial is tried against
            // the next harmonic.
            if (++lMisses > 2)
                break;
            fHarmonic += fStep;
        }
    }
    // The limit holds for the first partial; octave down, the fundamental may thus be as low as 36
    // Hz.
    return lFound >= lNeeded && f > kLowest;
}

// Looks for the fundamental of a group that was found from its second harmonic on: a partial, or just some energy
bool CHarmonicGroups::HasFundamental(size_t uFirst, TCandidate& group) const
{
    for (size_t i = uFirst; i-- > 0;) {
        const float fHz = m_aPartials[i].m_fFreq;
        if (fHz > 0.971f * group.m_fHz && fHz < 1.029f * group.m_fHz) {
            // Find has already put the second harmonic in front, so inserting the fundamental
            // before it keeps the order of frequency.
            group.m_Partials.insert_front(&m_aPartials[i]);
            return true;
        }
    }
    // No partial there, so energy alone decides, and the group's list stays without a fundamental.
    float fLevel = 0.0f;
    return m_Tracker.HasEnergyAtFreq(0, group.m_fHz, fLevel);
}

void CHarmonicGroups::Find(bool bOctaveDown)
{
    const float fHighest = bOctaveDown ? 5000.0f : 2500.0f;
    m_Candidates.clear();
    // Signed, so that fewer partials than the minimum give a negative limit and no pass at all.
    for (size_t i = 0; long(i) <= long(m_aPartials.size()) - m_lMinLivingPartials; ++i) {
        const float f = m_aPartials[i].m_fFreq;
        if (f >= fHighest || m_Candidates.full())
            break;
        TCandidate group;
        // By default a living group needs 2 partials and a new one 3 + 2 = 5.
        if (!Collect(i, bOctaveDown, Lives(f) ? m_lMinLivingPartials : m_lMinPartials + m_lExtraPartials, group))
            continue;
        group.m_fHz = bOctaveDown ? 0.5f * f : f;
        group.m_Partials.insert_front(&m_aPartials[i]);
        if (bOctaveDown && !HasFundamental(i, group))
            continue;
        group.m_fLevel = -1000.0f;
        group.m_llOnset = group.m_Partials[0]->m_lBirthPos;
        // Fixed before the loop, so that onsets can't creep back from partial to partial. At 48
        // kHz, with the first born at 10000, one born at 7000 moves the onset there, but one at
        // 4000 is ignored.
        const int64_t llFirst = group.m_llOnset - m_llTogether; // older partials ring from earlier notes
        for (CPartialTrackerPeak const* p : group.m_Partials) {
            group.m_fLevel = std::max(group.m_fLevel, p->m_fLevelAvg);
            if (p->m_lBirthPos > llFirst)
                group.m_llOnset = std::min(group.m_llOnset, p->m_lBirthPos);
        }
        m_Candidates.push_back(group);
    }
}

CHarmonicGroups::TLoudest CHarmonicGroups::Loudest() const
{
    TLoudest loudest;
    for (CPartialTrackerPeak const& peak : m_aPartials)
        if (peak.m_fLevelAvg > loudest.m_fLevel)
            loudest = { peak.m_fLevelAvg, peak.m_lBirthPos };
    return loudest;
}

bool CHarmonicGroups::IsAt(float fHz, bool bOctaveDown, bool bLenient, TLoudest& loudest) const
{
    const float fFirst = bOctaveDown ? 2.0f * fHz : fHz, fHighest = bOctaveDown ? 5000.0f : 2500.0f;
    for (size_t i = 0; long(i) < long(m_aPartials.size()) - m_lMinLivingPartials; ++i) {
        const float f = m_aPartials[i].m_fFreq;
        if (!IsNear(f, fFirst))
            continue;
        TCandidate unused;
        // The first partial near the frequency settles the answer; without one, loudest keeps what
        // the caller had in it.
        loudest = Loudest();
        return f < fHighest &&
               Collect(i, bOctaveDown, Lives(f) ? m_lMinLivingPartials : m_lMinPartials - bLenient, unused);
    }
    return false;
}

// Both lists are in order of frequency. A group old enough for a tone stays for a while when it isn't heard any more.
void CHarmonicGroups::Track()
{
    // Must be taken before the index flips; the flip makes the older list the one to fill.
    TGroups const& before = m_aHistory[m_iLatest];
    m_iLatest ^= 1;
    TGroups& now = m_aHistory[m_iLatest];
    now.clear();
    for (size_t a = 0, b = 0; a < m_Candidates.size() || b < before.size();) {
        const bool bNew = a < m_Candidates.size(), bOld = b < before.size();
        if (bNew && bOld && IsNear(m_Candidates[a].m_fHz, before[b].m_fHz)) {
            // Copying to a TGroup drops the pointers to partials, which would go stale when
            // TakePartials refills its list. The misses start again at 0.
            TGroup group = m_Candidates[a++];
            group.m_llOnset = std::min(group.m_llOnset, before[b].m_llOnset);
            group.m_lAge = before[b].m_lAge + 1;
            group.m_lPredecessor = long(b++);
            now.push_back(group);
        } else if (bNew && (!bOld || m_Candidates[a].m_fHz < before[b].m_fHz)) {
            TGroup group = m_Candidates[a++];
            group.m_lAge = 1;
            now.push_back(group);
        } else {
            TGroup group = before[b];
            // By default a group older than 12 survives four spectra unheard, and its age goes on
            // counting. Once dropped, it comes back as new with age 1.
            if (group.m_lMisses < m_lSecondChanceTime && group.m_lAge > m_lAgeThreshold) {
                ++group.m_lAge;
                ++group.m_lMisses;
                group.m_lPredecessor = long(b);
                now.push_back(group);
            }
            ++b;
        }
    }
    TakeTones(now, before);
}

bool CHarmonicGroups::MayBeOvertone(float fHz, float fFundamental)
{
    // At 17 a quarter tone reaches about 17 * 0.029 = 0.5 to either side, so beyond it every ratio
    // would pass.
    static constexpr float kLastHarmonic = 17.0f;
    const float fRatio = fHz / fFundamental, fHarmonic = std::round(fRatio);
    return fHarmonic >= 2.0f && fHarmonic <= kLastHarmonic && IsNear(fRatio, fHarmonic);
}

// A group is no tone where it may be an overtone of a lower tone
void CHarmonicGroups::TakeTones(TGroups const& now, TGroups const& before)
{
    std::array<bool, kMaxGroups> abOvertone{};
    m_Tones.clear();
    for (size_t i = 0; i < now.size(); ++i) {
        // Lower groups come first, so the marks are complete here. Only tones set them: a group
        // that is too young or an overtone itself hides nothing.
        if (abOvertone[i] || now[i].m_lAge <= m_lAgeThreshold)
            continue;
        TGroup tone = now[i];
        // The predecessor is an index into the list before, so that list must still be unchanged.
        tone.m_iNoteChange = tone.m_lPredecessor >= 0 ? Note(tone.m_fHz) - Note(before[tone.m_lPredecessor].m_fHz) : 0;
        m_Tones.push_back(tone);
        for (size_t j = i + 1; j < now.size(); ++j)
            abOvertone[j] |= MayBeOvertone(now[j].m_fHz, tone.m_fHz);
    }
}
}
