#include "quasar/audio/signals/StepSequencer.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

typedef StepSequencer::Pattern Pattern;

void StepSequencer::trigger(int iOffset, bool bSnap)
{
    m_dPhase = 0;
    m_bFirstRound = true;
    m_iOffset = iOffset;
    m_bSnap = bSnap;
    m_fLate = 0;
}

double StepSequencer::computePhaseFromPpq(double dPosition, double dLength)
{
    const double dCycles = dPosition / dLength;
    return dCycles - std::floor(dCycles);
}

// Sets the phase at the block's start as the trigger mode wants it
void StepSequencer::StartOnTime(float fSampleRate, float fTempo, bool bRunning, double dSongPosition,
                                ArpTriggerMode eTrigger, const Pattern& pattern, double dBeats)
{
    const float fStepBeats = pattern.m_fStepBeats;
    const double dBeatsPerFrame = fTempo / 60.0 / fSampleRate;
    const float aGrid[] = { 0, 0, fStepBeats, 0.25f, 0.5f, 1, 2, 4 };
    if (eTrigger == kTriggerOff) {
        m_dPhase = computePhaseFromPpq(dSongPosition, dBeats);
    } else if (eTrigger == kTriggerOn) {
        m_dPhase -= m_iOffset * dBeatsPerFrame / dBeats;
    } else if (eTrigger <= kTriggerWhole && m_bSnap && bRunning) {
        const double dGrid = aGrid[eTrigger], dRest = std::fmod(dSongPosition, dGrid);
        const double dBehind = dRest < 0 ? dRest + dGrid : dRest; // a count-in lies before 0
        // Keys are never exactly on the beat: one that comes just behind a line is meant for it, and the second step is
        // on time again. Straight notes between triplets, and triplets between sixteenths, lie a twelfth behind a line
        // on purpose
        const double dMost = eTrigger != kTriggerRate ? 0.1 : pattern.m_bSynced ? 0.08 : 0.0;
        const double dMeant = std::min({ dMost, 0.24 * dGrid, fStepBeats / 2.0 });
        const double dNear = std::max(dMeant, kQuasarBlock * dBeatsPerFrame);
        m_dPhase += (dBehind > dNear ? dBehind - dGrid : dBehind) / dBeats;
        m_fLate = dBehind > dNear ? 0.0f : float(dBehind) / fStepBeats;
    }
    m_iOffset = 0;
    m_bSnap = false;
}

// The step that plays, and how far it has come
struct StepPlace
{
    StepPlace(const Pattern& pattern, float fSteps) // fSteps: since the pattern's start
    {
        const int iSteps = pattern.m_iSteps;
        const bool bRoundedUp = fSteps >= float(iSteps);
        if (bRoundedUp)
            fSteps = 0;
        int i = int(fSteps);
        float u = std::max(fSteps - float(i), 0.0f);
        if (pattern.m_fSwing > 0) { // two steps share their time
            const float fLonger = 0.5f + 0.5f * pattern.m_fSwing;
            const int iPair = i / 2;
            const float v = fSteps / 2 - float(iPair);
            const bool bFirst = v < fLonger || 2 * iPair + 1 >= iSteps;
            i = 2 * iPair + !bFirst;
            u = std::max(bFirst ? v / fLonger : (v - fLonger) / (1 - fLonger), 0.0f);
        }
        const auto before = [=](int iStep) { return iStep > 0 ? iStep - 1 : iSteps - 1; };
        const auto after = [=](int iStep) { return iStep + 1 < iSteps ? iStep + 1 : 0; };

        // Steps may begin earlier or later than their turn
        const float fLate = pattern.Late(i), fNextLate = pattern.Late(after(i));
        if (u >= 1 + fNextLate) {
            m_iStep = after(i);
            m_fPart = (u - 1 - fNextLate) / (1 - fNextLate + pattern.Late(after(m_iStep)));
        } else if (u < fLate) {
            m_iStep = before(i);
            m_fPart = (u + 1 - pattern.Late(m_iStep)) / (1 - pattern.Late(m_iStep) + fLate);
            m_bOfLastRound = i == 0 && !bRoundedUp;
        } else {
            m_iStep = i;
            m_fPart = (u - fLate) / (1 - fLate + fNextLate);
        }
        m_iPrev = before(m_iStep);
        m_iNext = after(m_iStep);
    }

    int m_iStep;
    float m_fPart; // of the step, 0 to 1
    int m_iPrev, m_iNext;
    bool m_bOfLastRound = false; // the first step is late
};

// The value of the first lane in a step
struct Pulse
{
    // fShortest: no pulse of an arpeggiator is shorter, or its note would be missed. fLate: where the first step began
    Pulse(const Pattern& pattern, const StepPlace& place, float fShortest, float fLate)
        : m_Pattern(pattern), m_Place(place), m_fValue(pattern.Value(0, place.m_iStep))
    {
        const float fLength = pattern.Length(place.m_iStep);
        const float fScale = fLength / std::max(pattern.m_fAttack + pattern.m_fHold + pattern.m_fRelease, 1.0f);
        m_fAttack = pattern.m_fAttack * fScale;
        m_fRelease = pattern.m_fRelease * fScale;
        m_fHold = pattern.m_fHold * fScale;
        if (pattern.m_iLanes != 1 && m_fAttack + m_fHold + m_fRelease < fShortest)
            m_fHold = fShortest - m_fAttack - m_fRelease;
        if (fLate > 0 && place.m_iStep == 0)
            m_fHold = std::max(m_fHold, fLate + m_fHold / 2);
        m_fReleaseStart = m_fAttack + m_fHold;
    }
    // Whether the value is the same from one part of the step to the other. A step may also follow itself, so that fTo
    // is smaller
    bool IsFlat(float fFrom, float fTo) const
    {
        return fFrom <= fTo && ((fFrom >= m_fAttack && fTo <= m_fReleaseStart) ||
                                (fFrom > m_fReleaseStart + m_fRelease && !m_Pattern.IsTied(m_Place.m_iStep)));
    }
    // Whether a step goes on into the next one. Rests of an arpeggiator don't: the next note would begin in them
    bool Glides(int iFrom, int iTo) const
    {
        return m_Pattern.IsTied(iFrom) && m_Pattern.Value(0, iTo) > 0 &&
               (m_Pattern.Value(0, iFrom) > 0 || m_Pattern.m_iLanes == 1);
    }
    float Value() const
    {
        const float u = m_Place.m_fPart;
        const auto glide = [&](float fFrom, float fTo, float fSince) {
            const float f = std::clamp(fSince / (1 - m_fHold), 0.0f, 1.0f);
            return (1 - f) * fFrom + f * fTo;
        };
        if (u < m_fAttack)
            return Glides(m_Place.m_iPrev, m_Place.m_iStep)
                       ? glide(m_Pattern.Value(0, m_Place.m_iPrev), m_fValue, u + 1 - m_fReleaseStart)
                       : u * m_fValue / m_fAttack;
        if (u <= m_fReleaseStart)
            return m_fValue;
        if (Glides(m_Place.m_iStep, m_Place.m_iNext))
            return glide(m_fValue, m_Pattern.Value(0, m_Place.m_iNext), u - m_fReleaseStart);
        return u > m_fReleaseStart + m_fRelease ? 0.0f : m_fValue * (1 - (u - m_fReleaseStart) / m_fRelease);
    }

    const Pattern& m_Pattern;
    const StepPlace& m_Place;
    const float m_fValue;
    float m_fAttack, m_fHold, m_fRelease, m_fReleaseStart; // shares of the step
};

// Steps are long: mostly all points lie in one, at the same value. False: not in this block
static bool FillFlat(const Pattern& pattern, double dPhase, double dStep, float fLate, bool bFirstRound,
                     float* const* ppPoints, int& iActive)
{
    if (dPhase < 0 || pattern.m_iSteps <= 0 || dPhase + 4 * dStep >= 1)
        return false;
    const StepPlace first(pattern, float(dPhase * pattern.m_iSteps));
    const StepPlace last(pattern, float((dPhase + 4 * dStep) * pattern.m_iSteps));
    const Pulse pulse(pattern, first, float(dStep * pattern.m_iSteps * 10), fLate);
    if (first.m_iStep != last.m_iStep || !pulse.IsFlat(first.m_fPart, last.m_fPart) ||
        (bFirstRound && first.m_bOfLastRound))
        return false;
    iActive = first.m_iStep;
    std::fill_n(ppPoints[0], kQuasarBlockPoints, pulse.Value());
    for (int iLane = 1; iLane < pattern.m_iLanes; ++iLane)
        std::fill_n(ppPoints[iLane], kQuasarBlockPoints, pattern.Value(iLane, iActive));
    return true;
}

int StepSequencer::advance(float fSampleRate, float fTempo, bool bRunning, double dSongPosition,
                           ArpTriggerMode eTrigger, const Pattern& pattern, float* const* ppPoints)
{
    const int iSteps = pattern.m_iSteps;
    const double dBeats = double(iSteps) * pattern.m_fStepBeats;
    double dStep = 0; // a pattern without length stands still
    bool bFirstRound = false;
    if (dBeats > 0) {
        StartOnTime(fSampleRate, fTempo, bRunning, dSongPosition, eTrigger, pattern, dBeats);
        // Until a late first step, an arpeggiator then plays nothing. A modulator always has a value
        bFirstRound = eTrigger != kTriggerOff && pattern.m_iLanes != 1 && m_bFirstRound;
        dStep = std::min(16 * fTempo / 60.0 / fSampleRate / dBeats, 1.0);
    }

    int iActive = -1;
    if (pattern.m_iLanes > 0 && !FillFlat(pattern, m_dPhase, dStep, m_fLate, bFirstRound, ppPoints, iActive)) {
        int aSteps[kQuasarBlockPoints]; // -1: before the first
        double dPhase = m_dPhase;
        for (int k = 0; k < kQuasarBlockPoints; ++k) {
            if (dPhase < 0 || iSteps <= 0 ||
                (bFirstRound && StepPlace(pattern, float(dPhase * iSteps)).m_bOfLastRound)) {
                aSteps[k] = -1;
                ppPoints[0][k] = pattern.m_pBefore[0];
            } else {
                const StepPlace place(pattern, float(dPhase * iSteps));
                aSteps[k] = place.m_iStep;
                if (k + 1 < kQuasarBlockPoints)
                    iActive = place.m_iStep;
                ppPoints[0][k] = Pulse(pattern, place, float(dStep * iSteps * 10), m_fLate).Value();
            }
            dPhase += dStep;
            if (dPhase >= 1) {
                dPhase -= 1;
                bFirstRound = false;
            }
        }
        for (int iLane = 1; iLane < pattern.m_iLanes; ++iLane)
            for (int k = 0; k < kQuasarBlockPoints; ++k)
                ppPoints[iLane][k] = aSteps[k] < 0 ? pattern.m_pBefore[iLane] : pattern.Value(iLane, aSteps[k]);
    }
    m_dPhase += 4 * dStep;
    if (m_dPhase >= 1) {
        m_dPhase -= std::floor(m_dPhase);
        m_bFirstRound = false;
        m_fLate = 0;
    }
    return iActive;
}
}
