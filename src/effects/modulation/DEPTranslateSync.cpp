/*
 * Keeps a switch and an LFO rate in step. The sign of the rate tells its kind: above 0 it is in
 * Hertz, below 0 it is the negated number of a note value. A change of the rate sets the switch,
 * and a turn of the switch converts the rate or brings back the position it had before.
 */
#include "effects/modulation/DEPTranslateSync.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "framework/PlugInShell.h"
#include "params/NoteValues.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

CDEPTranslateSync::CDEPTranslateSync(CPlugInShell* pShell, long lSwitch, long lRate) : CDEPDependency(Need(pShell))
{
    C *const pSwitch = Need(lSwitch), *const pRate = Need(lRate);
    Watch(pSwitch, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagTakenOver);
    Watch(pRate, C::kUpdateRules, C::kFlagLed);
}

// Note values counted in bars use the length of the bar, the others a part of the 4/4 bar: with
// dFourFourMs at 2000, multiplier 1 and divisor 4 the period is 0.5 s.
static double PeriodOfNote(int iNote, CNoteValues::TTempo const& tempo) // seconds
{
    float fDivisor, fMultiplier;
    bool bBars;
    CLfoSync::ValueForRate(iNote, fDivisor, fMultiplier, bBars);
    return 0.001 *
           (bBars ? tempo.dBarMs * double(fDivisor) : tempo.dFourFourMs * double(fMultiplier) / double(fDivisor));
}

// Hertz into the nearest note value, or a note value into Hertz
static float Converted(float fRate, CNoteValues::TTempo const& tempo)
{
    if (fRate < 0.0f)
        return float(1.0 / PeriodOfNote(int(-fRate), tempo));
    // The answer if none of the notes 1 to 34 comes closer than 1e10 s, as at a rate of 0, whose
    // period is infinite.
    int iNearest = 35;
    double dNearest = 1e10;
    for (int i = 1; i < 35; ++i)
        if (const double d = std::abs(PeriodOfNote(i, tempo) - 1.0 / double(fRate)); d < dNearest) {
            dNearest = d;
            iNearest = i;
        }
    return -float(iNearest);
}

void CDEPTranslateSync::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    C *const pSwitch = Watched(kSwitch), *const pRate = Watched(kRate);
    if (!pSwitch || !pRate)
        return;
    const float fRate = pRate->GetValue();
    if (IsWatched(kRate, lIndex)) {
        // The remembered position belongs to a rate that has now been replaced.
        m_lPositionBefore = -1;
        pSwitch->SetFaderPosition(fRate <= 0.0f, lMode, this, lIndex, eSource, false);
        return;
    }
    if (C::IsLoading(lMode)) // loaded settings contain the rate itself
        return;
    CNoteValues::TTempo tempo;
    const bool bOn = lPosition != 0;
    if (!IsWatched(kSwitch, lIndex) || bOn == (fRate < 0.0f) || !CNoteValues::GetTempo(*pRate->GetDelegate(), tempo))
        return;
    // Exchange stores the present position and hands back the former one. The first turn finds -1
    // and converts; the next finds the old position and restores it without rounding, leaving the
    // converted one for the turn after.
    if (const long lBefore = m_lPositionBefore.Exchange(pRate->GetPosition()); lBefore < 0)
        pRate->SetValue(Converted(fRate, tempo), lMode, this, lIndex, eSource);
    else
        pRate->SetFaderPosition(lBefore, lMode, this, lIndex, eSource, false);
}

bool CDEPTranslateSync::MouseRequest(long lIndex, bool bDown)
{
    if (!IsWatched(kSwitch, lIndex) || !Watched(kRate))
        return true;
    Watched(kRate)->ChangeMouseState(bDown, this, lIndex);
    return false;
}
}
