// From spectra to filters. All of it runs under the lock.
#include "dsp/Units.h"
#include "dsp/filters/BiquadDesign.h"
#include "effects/eq/match/MatchEQ.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

// Turns learnt spectra into the filters of a match EQ, with one curve in dB per channel on the
// points of m_Grid. Set() mostly stores settings and raises flags. Update() then works in a fixed
// order: it smooths the spectra, finds their difference, sums up the filter curves and loads new
// responses, each step reading what the one before it made or flagged. A modification, drawn with
// a bell or handed in, is a third set of curves that is added to the difference.
inline namespace vxdsp {

static constexpr float kSilence = -140.0f; // dB; lower levels count as not learnt

// Needs at least one curve, as it divides by their number. The mean must not be one of the curves,
// because it is cleared first.
void CMatchEQFX::Average(TCurves const& curves, TCurve& mean)
{
    std::fill(mean.begin(), mean.end(), 0.0f);
    for (TCurve const& curve : curves)
        Vec::Add(mean.data(), curve.data(), mean.data(), mean.size());
    Vec::Scale(mean.data(), 1.0f / float(curves.size()), mean.data(), mean.size());
}

void CMatchEQFX::Set(EParam eParam, float f)
{
    TSettings& s = m_Settings;
    const bool bOn = f != 0.0f;
    switch (eParam) {
    case kAnalyzer: m_bAnalyzer = bOn; break;
    case kAnalyzerBehind: m_bAnalyzerBehind = bOn; break;
    case kLearn: SetLearn(ELearn(f)); break;
    case kMatch: SetMatch(bOn); break;
    case kLink: s.m_fLink = f; break;
    case kSmoothing:
        // Only a changed width costs a new smoothing. Update() starts from the raw spectra again,
        // so widths don't pile up.
        if (f != s.m_fSmoothing)
            m_abSmooth[kReference] = m_abSmooth[kCurrent] = true;
        s.m_fSmoothing = f;
        break;
    case kAmount: s.m_fAmount = 0.01f * f; break;
    case kPhase:
        // Another phase leaves the curves alone, so the flag for new responses is raised directly;
        // MakeFilterCurves() wouldn't see a change.
        if (const long lPhase = std::clamp(std::lround(f), 0L, 2L); m_lPhase.Exchange(lPhase) != lPhase)
            m_bNewResponses = true;
        break;
    case kTrim:
        m_bNewResponses |= f != s.m_fTrim;
        s.m_fTrim = f;
        break;
    // Can't be switched on while the modification is flat or absent.
    case kUseModification: s.m_bModification = bOn && m_bHasModification; break;
    case kSelectedChannel:
        // -1 selects all channels. Anything outside the range keeps the old selection.
        if (f >= -1.0f && f < float(m_lNumInputs))
            s.m_lSelected = long(f);
        break;
    case kModify: Modify(EModify(f)); break;
    case kBellFreq:
        s.m_fBellHz = f;
        MoveBell();
        break;
    case kBellQ:
        s.m_fBellQ = f;
        MoveBell();
        break;
    case kBellGain:
        // Tiny gains become exactly zero, which CommitModification() takes as nothing to add.
        s.m_fBellGain = std::abs(f) < 0.001f ? 0.0f : f;
        MoveBell();
        break;
    case kFadeExtremes:
        m_bNewDifference |= bOn != s.m_bFade;
        s.m_bFade = bOn;
        break;
    case kEaseInLow:
    case kEaseInHigh:
    case kEaseOutLow:
    case kEaseOutHigh: {
        // The outer points snap to the grid's ends, so that the slopes there count as touching
        // them. At 48 kHz, 23760 Hz and above give Count(), one past the last point.
        const long lPoint = eParam == kEaseInLow && f <= 20.0f              ? 0
                            : eParam == kEaseOutHigh && f >= 0.495f * m_fFs ? m_Grid.Count()
                                                                            : m_Grid.IndexAt(f);
        // Count() is valid only for the upper end, which FindFadeWeights() uses as an exclusive
        // bound. Other points beyond the grid are ignored.
        if (lPoint < m_Grid.Count() || eParam == kEaseOutHigh)
            s.m_aEase[eParam - kEaseInLow] = lPoint;
        m_bNewDifference = true;
        break;
    }
    // From here on no flag is needed: MakeFilterCurves() runs at each Update() that isn't
    // suspended and compares its result with the old curves.
    case kBypassLFE: m_bBypassLFE = bOn; break;
    case kLimitBoost: s.m_bLimitBoost = bOn; break;
    case kBoostMax: s.m_fBoostMax = f; break;
    case kBoostKnee: s.m_fBoostKnee = f; break;
    case kLimitCut: s.m_bLimitCut = bOn; break;
    case kCutMax: s.m_fCutMax = f; break;
    case kCutKnee: s.m_fCutKnee = f; break;
    }
}

// The modification belongs to the match: it is switched off and on with it
void CMatchEQFX::SetMatch(bool bOn)
{
    TSettings& s = m_Settings;
    if (bOn == s.m_bMatch)
        return;
    s.m_bMatch = bOn;
    // Parked in the meantime is whether the modification was on; it returns only if there still is
    // one.
    if (bOn)
        s.m_bModification |= m_bParkedModification && m_bHasModification;
    else
        m_bParkedModification = std::exchange(s.m_bModification, false);
}

void CMatchEQFX::SetLearn(ELearn eLearn)
{
    const long lSpectrum = eLearn == kLearnReference ? long(kReference) : eLearn == kLearnCurrent ? long(kCurrent) : -1;
    if (lSpectrum == m_lLearning)
        return;
    // Switching straight from one spectrum to the other must store the first before the analyzer
    // starts averaging anew.
    FinishLearning();
    if (lSpectrum < 0)
        return;
    m_bHasLearnt = false;
    m_Analyzer.StartAveraging();
    m_lLearning = lSpectrum;
}

void CMatchEQFX::FinishLearning()
{
    // Taking the number and resetting it in one step means that a second call finds -1 and does
    // nothing.
    const long lSpectrum = m_lLearning.Exchange(-1);
    if (lSpectrum < 0)
        return;
    m_Analyzer.StopAveraging();
    float* apBins[kMaxChannels];
    std::transform(m_Bins.begin(), m_Bins.end(), apBins, [](TCurve& bins) { return bins.data(); });
    const long lBins = long(m_Bins[0].size());
    // With nothing learnt, or another number of bins than expected, the old spectrum stays.
    if (!m_bHasLearnt || m_Analyzer.GetAveragedSpectrum_dB(lBins, apBins) != lBins)
        return;
    for (size_t c = 0; c < m_Bins.size(); ++c) {
        TCurve& spectrum = m_aSpectra[lSpectrum][c];
        CMatchEQGrid::FromBins(apBins[c], m_lOrder, m_fFs, m_Grid.Hz(), spectrum.data(), m_Grid.Count());
        // The floor keeps differences and means finite, even for a level of minus infinity, and
        // lets FindDifference() recognize silent channels.
        for (float& f : spectrum)
            f = std::max(f, kSilence);
    }
    m_abChanged[lSpectrum] = true;
    m_abSmooth[lSpectrum] = m_bSpectrumLearned = true;
    TellGraph(kGraphReference + lSpectrum);
}

// A spectrum or modification that is handed in replaces the one that is being learnt or drawn
void CMatchEQFX::Accept(long lSet)
{
    // Reset directly, not by FinishLearning(), which would write the averaged spectrum over the
    // one just handed in.
    if (m_lLearning == (lSet == kReference ? kReference : kCurrent))
        m_lLearning = -1;
    if (lSet != kModification) {
        m_abSmooth[lSet] = m_bSpectrumLearned = true;
        TellGraph(kGraphReference + lSet);
        return;
    }
    // With m_bModifies off, a later kModifyEnd commits nothing. The fresh flag keeps
    // FindDifference() from deleting this modification because of spectra learnt before it.
    m_bModifies = false;
    m_bFreshModification = true;
    FindModification();
}

// Has to follow each change of the modification's curves that isn't just a clearing, since the
// mean and m_bHasModification are derived from them.
void CMatchEQFX::FindModification()
{
    float const* apCurves[kMaxChannels];
    std::transform(m_aSpectra[kModification].begin(), m_aSpectra[kModification].end(), apCurves,
                   [](TCurve const& curve) { return curve.data(); });
    Average(m_aSpectra[kModification], m_MeanModification);
    m_bHasModification = IsNonZero(apCurves, m_lNumInputs, m_Grid.Count());
}

// Users drag a bell on the curve. At the end it becomes part of the modification.

void CMatchEQFX::Modify(EModify eModify)
{
    switch (eModify) {
    case kModifyNothing: break;
    case kModifyStart:
        m_Settings.m_fBellGain = 0.0f;
        // If the modification was off, the first move starts from a flat curve. Clearing waits
        // until then, so a start without a move loses nothing.
        m_bFirstMoveClears = !m_Settings.m_bModification;
        m_bModifies = true;
        break;
    case kModifyEnd:
        if (m_bModifies)
            CommitModification();
        [[fallthrough]];
    case kModifyAbort: m_bModifies = false; break;
    }
    // Only now, as CommitModification() still reads the bell.
    std::fill(m_Bell.begin(), m_Bell.end(), 0.0f);
    TellGraph(kGraphBell);
}

// Adds the bell to the modification so that it sounds as it did while it was dragged, whatever link and amount are
void CMatchEQFX::CommitModification()
{
    TSettings& s = m_Settings;
    TCurves& curves = m_aSpectra[kModification];
    // The shares are divided by the amount, so with an amount near zero the bell is dropped.
    if (s.m_fBellGain != 0.0f && std::abs(s.m_fAmount) > 0.001f) {
        // Makes up for what the link mixes in later. With two channels, link 0.5 and amount 1,
        // fOthers is 0.25: the selected channel gets 1.25 bells and the other 0.25, their mean
        // being 0.75. MakeFilterCurves() then yields 0.5 * 1.25 + 0.5 * 0.75 = 1 and 0.5 * 0.25 +
        // 0.5 * 0.75 = 0.5, the same as during the drag.
        const float fOthers = s.m_fLink * float(m_lNumInputs - 1) / float(m_lNumInputs);
        for (long c = 0; c < m_lNumInputs; ++c) {
            const float fShare = s.m_lSelected < 0 ? 1.0f : s.m_lSelected == c ? 1.0f + fOthers : fOthers;
            for (size_t i = 0; i < m_Bell.size(); ++i)
                curves[c][i] += fShare / s.m_fAmount * m_Bell[i];
        }
    }
    FindModification();
    s.m_bModification = m_bHasModification;
    m_abChanged[kModification] = true;
}

void CMatchEQFX::MoveBell()
{
    if (!m_bModifies)
        return;
    TSettings& s = m_Settings;
    // Set even while the stored curves are still flat; CommitModification() finds the true state
    // at the end.
    s.m_bModification = m_bHasModification = true;
    if (std::exchange(m_bFirstMoveClears, false)) {
        for (TCurve& curve : m_aSpectra[kModification])
            std::fill(curve.begin(), curve.end(), 0.0f);
        std::fill(m_MeanModification.begin(), m_MeanModification.end(), 0.0f);
    }
    double dFs = double(m_fFs); // at least 80 kHz, so that the bell keeps its shape
    // 44100 becomes 88200 and 48000 becomes 96000. The rate must be above zero, or the loop never
    // ends.
    while (dFs < 80000.0)
        dFs *= 2.0;
    TBiquadParams bell;
    bell.m_lType = eBQPeak;
    bell.m_dFreq = double(s.m_fBellHz) / dFs;
    bell.m_dQ = double(s.m_fBellQ);
    bell.m_dGaindB = double(s.m_fBellGain);
    const TCoreCoeffs design = DesignBiquad(bell);
    for (size_t i = 0; i < m_Bell.size(); ++i) {
        double aSines[4];
        float fMagnitude = 1.0f;
        FillSineTable(dFs, m_Grid.Hz() + i, 1, aSines);
        ApplyMagnitude(design, aSines, &fMagnitude, &fMagnitude, 1);
        // A Q of zero means gain only: the whole curve moves, without a bell.
        m_Bell[i] = s.m_fBellQ == 0.0f ? s.m_fBellGain : 20.0f * std::log10(fMagnitude);
    }
    TellGraph(kGraphBell);
}

// Smoothing: means over a width that may end between two points

float CMatchEQFX::AverageAround(float const* pIn, long lCount, long i, float fHalf)
{
    // Adding 0.9999 rounds up. For i = 10 and fHalf = 2.5 the whole points are 8 to 12, and points
    // 7 and 13 count half each, which makes a weight of 6.
    const long lLow = long(float(i) - fHalf + 0.9999f), lHigh = long(float(i) + fHalf);
    // Point 0 is left out of the means: it is 0 Hz and has no place on the logarithmic scale.
    const long lFirst = std::max(lLow, 1L), lLast = std::min(lHigh, lCount - 1);
    float fSum = 0.0f, fWeight = float(lLast - lFirst + 1);
    for (long k = lFirst; k <= lLast; ++k)
        fSum += pIn[k];
    if (lLow > 1) {
        const float fEdge = float(lFirst) - (float(i) - fHalf);
        fSum += fEdge * pIn[lFirst - 1];
        fWeight += fEdge;
    }
    // At the top there is no point beyond the last, so the mean becomes one-sided and the weight
    // shrinks with it.
    if (lLast < lCount - 1) {
        const float fEdge = float(i) + fHalf - float(lLast);
        fSum += fEdge * pIn[lLast + 1];
        fWeight += fEdge;
    }
    return fSum / fWeight;
}

// The width is in semitones and becomes points here. pOut must not be pIn, as each mean also reads
// points below i.
void CMatchEQFX::Smooth(float fWidth, long lCount, float const*, float const* pIn, float* pOut) const
{
    pOut[0] = pIn[0];
    for (long i = 1; i < lCount; ++i)
        pOut[i] = AverageAround(pIn, lCount, i, 0.5f * PerSemitone() * fWidth);
}

// Narrower at low frequencies: half the width up to 500 Hz, three quarters at 750 Hz and all of it
// from 1 kHz on.
void CMatchEQAMFX::Smooth(float fWidth, long lCount, float const* pHz, float const* pIn, float* pOut) const
{
    pOut[0] = pIn[0];
    for (long i = 1; i < lCount; ++i)
        pOut[i] =
            AverageAround(pIn, lCount, i, 0.5f * PerSemitone() * fWidth * std::clamp(pHz[i] / 1000.0f, 0.5f, 1.0f));
}

void CMatchEQFX::Update()
{
    // The flags stay raised and are worked off at the first update after the suspension.
    if (m_bSuspended)
        return;
    if (std::exchange(m_bFreshModification, false)) {
        m_bSpectrumLearned = false; // the modification was made for the present spectra
        // A modification that arrives while the match is off is parked, so that SetMatch()
        // switches it on with the match.
        m_bParkedModification = !m_Settings.m_bMatch && !m_Settings.m_bModification;
    }
    const long n = m_Grid.Count();
    for (const long lSet : { kReference, kCurrent }) {
        if (!std::exchange(m_abSmooth[lSet], false))
            continue;
        // Two passes of half the width weight near points more than far ones, where a single mean
        // would treat them alike.
        for (size_t c = 0; c < m_Filters.size(); ++c) {
            Smooth(0.5f * m_Settings.m_fSmoothing, n, m_Grid.Hz(), m_aSpectra[lSet][c].data(), m_Scratch.data());
            Smooth(0.5f * m_Settings.m_fSmoothing, n, m_Grid.Hz(), m_Scratch.data(), m_aSmoothed[lSet][c].data());
        }
        m_bNewDifference = true;
    }
    // The test of m_bMatch comes first: while the match is off, the flag is kept and the
    // difference is found once it is on.
    if (m_Settings.m_bMatch && std::exchange(m_bNewDifference, false))
        FindDifference();
    MakeFilterCurves();
    // Asked last, because MakeFilterCurves() may just have raised it.
    if (std::exchange(m_bNewResponses, false))
        LoadResponses();
}

void CMatchEQFX::FindDifference()
{
    TSettings& s = m_Settings;
    // The old modification was made for another difference
    if (std::exchange(m_bSpectrumLearned, false) && m_bHasModification) {
        for (TCurve& curve : m_aSpectra[kModification])
            std::fill(curve.begin(), curve.end(), 0.0f);
        std::fill(m_MeanModification.begin(), m_MeanModification.end(), 0.0f);
        m_bHasModification = s.m_bModification = false;
        m_abChanged[kModification] = m_bModificationCleared = true;
    }
    // A silent channel has nothing to compare: it gets the mean of the other channels
    const auto IsSilent = [&](size_t c) {
        // One silent spectrum of the two is enough. The margin of 1 dB catches levels just above
        // the floor.
        return std::any_of(std::begin(m_aSmoothed), std::end(m_aSmoothed), [&](TCurves const& curves) {
            return Vec::MaxValue(curves[c].data(), curves[c].size()) <= kSilence + 1.0f;
        });
    };
    std::fill(m_MeanDifference.begin(), m_MeanDifference.end(), 0.0f);
    float fHeard = 0.0f;
    for (size_t c = 0; c < m_Difference.size(); ++c) {
        Vec::Sub(m_aSmoothed[kReference][c].data(), m_aSmoothed[kCurrent][c].data(), m_Difference[c].data(),
                 m_Difference[c].size());
        if (!IsSilent(c)) {
            Vec::Add(m_MeanDifference.data(), m_Difference[c].data(), m_MeanDifference.data(), m_MeanDifference.size());
            ++fHeard;
        }
    }
    // If all channels are silent, the sum is zero and the divisor 1 keeps it so.
    Vec::Scale(m_MeanDifference.data(), 1.0f / std::max(fHeard, 1.0f), m_MeanDifference.data(),
               m_MeanDifference.size());
    // Needs a second loop, as the mean is complete only after the first.
    for (size_t c = 0; c < m_Difference.size(); ++c)
        if (IsSilent(c))
            m_Difference[c] = m_MeanDifference;

    // The spectra's levels don't matter, only their shapes
    m_fMeanLevel = Vec::Mean(m_MeanDifference.data(), Vec::TLen(m_Grid.CountUpTo20k()));
    if (!s.m_bFade)
        return;
    // Fades towards the mean level, not towards 0 dB, since MakeFilterCurves() subtracts that
    // level later. With a level of 6, a value of 10 and a weight of 0.5 the result is 8, which is
    // 2 dB in the filter. The mean has to be found again from the faded curves.
    FindFadeWeights();
    for (TCurve& curve : m_Difference)
        for (size_t i = 0; i < curve.size(); ++i)
            curve[i] = m_fMeanLevel + m_Fade[i] * (curve[i] - m_fMeanLevel);
    Average(m_Difference, m_MeanDifference);
}

// A slope inside the grid is a raised cosine; one that touches its end is steeper, a quarter of a sine
void CMatchEQFX::FindFadeWeights()
{
    const long n = m_Grid.Count(), a = m_Settings.m_aEase[0], b = m_Settings.m_aEase[1], c = m_Settings.m_aEase[2],
               d = m_Settings.m_aEase[3];
    // Points in the wrong order are tolerated. Slopes that would overlap meet halfway: b = 60 and
    // c = 40 both become 50.
    const long lLow = std::min(a, b), lHigh = std::max(c, d);
    const long lIn = b < c ? b : (b + c) / 2, lOut = b < c ? c : (b + c) / 2;
    const float fNear = std::floor(3.0f * PerSemitone());
    // 1 at the grid's end, falling to 0 three semitones away. The first case also avoids 0 / 0
    // when fNear is 0.
    const auto AtEnd = [&](long lFromEnd) {
        return lFromEnd < 1 ? 1.0f : std::max(1.0f - float(lFromEnd) / fNear, 0.0f);
    };
    const auto Slope = [](float x, float fEnd) {
        return fEnd * std::sin(float(M_PI_2) * x) + (1.0f - fEnd) * (0.5f - 0.5f * std::cos(float(M_PI) * x));
    };
    // Neither division can be by zero: a slope is only evaluated for points inside it, so its
    // length is at least 1.
    for (long i = 0; i < n; ++i)
        m_Fade[i] = i < lLow || i >= lHigh ? 0.0f
                    : i < lIn              ? Slope(float(i - lLow) / float(lIn - lLow), AtEnd(lLow))
                    : i < lOut             ? 1.0f
                                           : Slope(1.0f - float(i - lOut) / float(lHigh - lOut), AtEnd(n - lHigh));
}

// Bends values above a knee softly towards a maximum
static float Soften(float f, float fKnee, float fMax)
{
    // Keeps the divisor at 0.1 or more when the knee lies at or above the maximum. With knee 6 and
    // maximum 12, a value of 12 becomes 6 + 6 * tanh(1), about 10.6, and 12 is never exceeded.
    fKnee = std::min(fKnee, fMax - 0.1f);
    return f > fKnee ? fKnee + (fMax - fKnee) * std::tanh((f - fKnee) / (fMax - fKnee)) : f;
}

void CMatchEQFX::Limit(TCurve& curve) const
{
    TSettings const& s = m_Settings;
    for (float& f : curve) {
        if (s.m_bLimitBoost)
            f = Soften(f, s.m_fBoostKnee, s.m_fBoostMax);
        // Mirrored, so the knee and maximum of the cut are positive depths here.
        if (s.m_bLimitCut)
            f = -Soften(-f, s.m_fCutKnee, s.m_fCutMax);
    }
}

void CMatchEQFX::MakeFilterCurves()
{
    TSettings const& s = m_Settings;
    const float fOwn = s.m_fAmount * (1.0f - s.m_fLink), fMean = s.m_fAmount * s.m_fLink;
    for (size_t c = 0; c < m_Filters.size(); ++c) {
        TCurve& curve = m_Scratch;
        std::fill(curve.begin(), curve.end(), 0.0f);
        // The weights of own and mean curve add up to the amount, so the level is taken off with
        // the full amount. At link 1 only the mean remains.
        const auto Add = [&](TCurve const& own, TCurve const& mean, float fLevel) {
            for (size_t i = 0; i < curve.size(); ++i)
                curve[i] += fOwn * own[i] + fMean * mean[i] - s.m_fAmount * fLevel;
        };
        if (s.m_bMatch)
            Add(m_Difference[c], m_MeanDifference, m_fMeanLevel);
        if (s.m_bModification && m_bHasModification)
            Add(m_aSpectra[kModification][c], m_MeanModification, 0.0f);
        if (m_bModifies) {
            // The bell is what the user sees under the mouse, so it isn't scaled by the amount.
            const float fShare = s.m_lSelected < 0 || s.m_lSelected == long(c) ? 1.0f : s.m_fLink;
            for (size_t i = 0; i < curve.size(); ++i)
                curve[i] += fShare * m_Bell[i];
        }
        Limit(curve);
        // Comes after everything else, so the LFE stays flat whatever was added.
        if (m_bBypassLFE && m_abLFE[c])
            std::fill(curve.begin(), curve.end(), 0.0f);
        // An exact comparison spares new responses, and the graph's update, for channels that
        // didn't change.
        if (curve == m_Filters[c])
            continue;
        m_Filters[c] = curve;
        m_bNewResponses = true;
        TellGraph(kGraphFilter);
    }
}

void CMatchEQFX::LoadResponses()
{
    const bool bDirect = m_lPhase == kZeroLatency;
    const long lBins = m_Design.NumBins(), n = m_Grid.Count();
    float const* const pHz = m_Grid.Hz();
    float* apResponses[kMaxChannels];
    // Stays raised until all channels are loaded. bDirect is read once, so raising and lowering
    // match.
    if (bDirect)
        ++m_FIRFilter.m_lUpdateLock;
    for (size_t c = 0; c < m_Filters.size(); ++c) {
        TCurve& response = m_Responses[c];
        // The pointer is kept for the call after the loop, so the responses must have equal sizes:
        // copying a neighbour's must not move the buffer.
        apResponses[c] = response.data();
        if (c > 0 && m_Filters[c] == m_Filters[c - 1]) {
            response = m_Responses[c - 1];
        } else {
            // Both frequencies only rise, so i never has to go back. Above the last point the
            // clamp holds its value.
            for (long k = 0, i = 1; k < lBins; ++k) { // straight lines in dB between the grid's points
                const float fHz = 0.5f * m_fFs * float(k) / float(lBins - 1);
                while (i < n - 1 && pHz[i] < fHz)
                    ++i;
                const float fWay = std::clamp((fHz - pHz[i - 1]) / (pHz[i] - pHz[i - 1]), 0.0f, 1.0f);
                const float fdB = m_Filters[c][i - 1] + fWay * (m_Filters[c][i] - m_Filters[c][i - 1]);
                m_Magnitudes[k] = FastGainFromDb(fdB);
            }
            std::copy_n(m_lPhase == kLinear ? m_Design.LinearPhase(m_Magnitudes.data())
                                            : m_Design.MinimumPhase(m_Magnitudes.data()),
                        response.size(), response.begin());
        }
        if (bDirect) {
            // The trim is relative to the response's peak: -80 dB and a peak of 0.5 give 0.00005.
            // Quieter samples are cut off the end, but one always remains.
            const float fThreshold =
                GainFromDb(m_Settings.m_fTrim) * Vec::MaxMagnitude(response.data(), response.size());
            long lLength = long(response.size());
            while (lLength > 1 && std::abs(response[lLength - 1]) <= fThreshold)
                --lLength;
            m_FIRFilter.SetIR(long(c), long(c), lLength, 0, response.data(), 1.0f);
        }
    }
    if (bDirect)
        --m_FIRFilter.m_lUpdateLock;
    else
        m_FFTFilter.SetIR(m_lNumInputs, long(m_Responses[0].size()), apResponses, false);
}

void CMatchEQFX::FadeExtremesFromCurrent(float fThreshold, float* pHz, float fOuter, float fInner) const
{
    // Takes the lock itself, so the caller must not hold it.
    const std::lock_guard<std::mutex> lock(m_Mutex);
    float fHighest = -10000.0f;
    for (TCurve const& curve : m_aSpectra[kCurrent])
        fHighest = std::max(fHighest, Vec::MaxValue(curve.data(), curve.size()));
    const long n = m_Grid.Count();
    TCurve mean(static_cast<size_t>(n));
    Average(m_aSmoothed[kCurrent], mean);
    // The threshold is added to the highest level of all channels, so it is negative: -60 with a
    // peak of -20 makes everything above -80 loud.
    const auto IsLoud = [=](float f) { return f > fHighest + fThreshold; };
    const auto itLow = std::find_if(mean.begin(), mean.end(), IsLoud);
    // The search from the top stops before point 0. If nothing is loud, the grid's ends are used.
    const auto itHigh = std::find_if(mean.rbegin(), mean.rend() - 1, IsLoud);
    const long lLow = itLow == mean.end() ? 0 : itLow - mean.begin();
    const long lHigh = itHigh == mean.rend() - 1 ? n - 1 : mean.rend() - itHigh - 1;
    const auto Point = [&](float fPoint) { return m_Grid.Hz()[std::clamp(long(fPoint), 0L, n - 1)]; };
    // In the order of m_aEase. With the lower edge at point 20, 2.5 points per semitone, fOuter 4
    // and fInner 2, the slope runs from point 10 to point 25.
    pHz[0] = Point(float(lLow) - PerSemitone() * fOuter);
    pHz[1] = Point(float(lLow) + PerSemitone() * fInner);
    pHz[2] = Point(float(lHigh) - PerSemitone() * fInner);
    pHz[3] = Point(float(lHigh) + PerSemitone() * fOuter);
}
}
