/*
 * Lets a parameter present a time or rate on a free scale or in note values. In TSynced one flag
 * decides who answers: each conversion looks at m_bSynced and goes either to the note table or to
 * the free base class. Switch flips that flag and carries the value and the default across. The
 * LFO rate needs no switch, because the sign of its value tells the kinds apart: negative ones are
 * note values, 0 is DC and positive ones are free rates.
 */
#include "params/SyncControllers.h"
#include "params/NumberText.h"
#include <strings.h>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

// Expects a value from the scale that was just left, since m_bSynced already names the new one: if
// it is true, f is still a free value.
template <class TFree> float TSynced<TFree>::Converted(float f, CNoteValues::TTempo const& tempo) const
{
    char const* const pUnit = CCTRLController::GetUnitString(); // the unit itself, even if the last text shown had none
    return m_bSynced ? m_Notes.FromFree(f, pUnit, tempo) : m_Notes.ToFree(f, pUnit, tempo);
}

// If there is no tempo, the default and the remembered pair stay as they are.
template <class TFree> void TSynced<TFree>::TakePreset(float fBefore)
{
    CNoteValues::TTempo tempo;
    if (!CNoteValues::GetTempo(*this->GetDelegate(), tempo))
        return;
    const float fMade = Converted(fBefore, tempo);
    m_fPresetBefore = fBefore;
    m_fMadePreset = fMade;
    this->SetPresetValue(fMade);
}

template <class TFree> void TSynced<TFree>::SetFreePreset(float fPreset)
{
    m_bSynced ? TakePreset(fPreset) : this->SetPresetValue(fPreset);
}

template <class TFree> void TSynced<TFree>::Switch(bool bSynced, bool bConvert)
{
    // Value and position have to be read before the flag changes, because the mappings follow it.
    const float fValue = this->GetValue(), fPreset = this->GetPresetValue();
    const long lPosition = this->GetPosition(), lBefore = m_lPositionBefore;
    m_bSynced = bSynced;
    this->InvalidateValue();
    this->GetDelegate()->AutomationCallback(this->GetIndex(), kHintDescriptionsChanged, -1, kSourceLibrary);
    CNoteValues::TTempo tempo;
    if (bConvert && CNoteValues::GetTempo(*this->GetDelegate(), tempo)) {
        // A remembered position is better than a conversion: free position 40, switched to note
        // values and back without being touched, is 40 again, however coarse the note values are.
        if (lBefore < 0)
            this->SetValue(Converted(fValue, tempo), CCTRLController::kModeHostText);
        else
            this->SetFaderPosition(lBefore, CCTRLController::kModeHostText);
        // Stored only now, because SetFaderPosition resets it to -1.
        m_lPositionBefore = lPosition;
    } else {
        m_lPositionBefore = -1;
    }
    // m_fMadePreset starts as NAN, which differs from every number, so the first switch gets here,
    // too.
    if (fPreset != m_fMadePreset) { // the first switch, or somebody has set another default since
        TakePreset(fPreset);
        return;
    }
    // Swaps the two defaults without converting. If a free 500 had become 0.25, switching back
    // keeps 0.25 as the one before and sets 500 again.
    m_fMadePreset = m_fPresetBefore.Exchange(fPreset);
    this->SetPresetValue(m_fMadePreset);
}

template <class TFree> bool TSynced<TFree>::GetUnitString(char* pBuffer, unsigned long uSize)
{
    return m_bSynced ? CopyText(pBuffer, uSize, "") : TFree::GetUnitString(pBuffer, uSize);
}

template <class TFree> bool TSynced<TFree>::MapFaderPosToValue(long p, float& fValue) const
{
    if (!m_bSynced)
        return TFree::MapFaderPosToValue(p, fValue);
    fValue = m_Notes.At(p, this->GetMaxPosition()).value;
    return true;
}

template <class TFree> bool TSynced<TFree>::MapValueToFaderPos(float fValue, long& p) const
{
    if (!m_bSynced)
        return TFree::MapValueToFaderPos(fValue, p);
    p = m_Notes.Position(fValue, this->GetMaxPosition());
    return true;
}

template <class TFree> bool TSynced<TFree>::MapStringToFaderPos(char const* pText, long& p)
{
    return m_bSynced ? m_Notes.PositionOfText(pText, this->GetMaxPosition(), p) : TFree::MapStringToFaderPos(pText, p);
}

// A position outside the table gives an empty text and false.
template <class TFree> bool TSynced<TFree>::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    if (!m_bSynced)
        return TFree::MapFaderPosToString(pBuffer, uSize, p);
    const bool bInside = p >= 0 && p <= this->GetMaxPosition();
    CopyText(pBuffer, uSize, bInside ? m_Notes.At(p, this->GetMaxPosition()).name : "");
    return bInside;
}

// The member templates are defined in this source file, so a further base class needs its own line
// here to link.
template class TSynced<CCTRLForward>;
template class TSynced<CCTRLPoly>;

// The base class copies its settings from pFree before m_pFree takes it over, so pFree must not be
// null. The name stands in for a missing short name.
CCTRLForward::CCTRLForward(CCTRLController* pFree)
    : CCTRLController(pFree->m_pName, pFree->m_pShortName ? pFree->m_pShortName : pFree->m_pName,
                      pFree->GetUnitString(), pFree->GetMaxPosition(), pFree->GetDelegate(), pFree->ShowsPlusSign(),
                      pFree->GetFormat(), 0),
      m_pFree(pFree)
{}

void CCTRLForward::SetIndex(long lIndex)
{
    CCTRLController::SetIndex(lIndex);
    m_pFree->SetIndex(lIndex);
}

// True only after a change from note values to free; a call that changes nothing returns false and
// has no side effects.
bool CCTRLSync::SetSync(bool bSynced, bool bConvert)
{
    if (bSynced == IsSynced())
        return false;
    Switch(bSynced, bConvert);
    ShowAgain();
    return !bSynced;
}

// Unlike CCTRLSync, it returns the state before the call in any case, and it announces and shows
// the parameter even if nothing was switched.
bool CCTRLPolySync::SetSync(bool bSynced, bool bConvert)
{
    const bool bBefore = IsSynced();
    if (bSynced != bBefore)
        Switch(bSynced, bConvert);
    if (GetIndex() != -1)
        GetDelegate()->ParameterInfoChanged(GetIndex(), nullptr, false);
    ShowAgain();
    return bBefore;
}

// With 100 scaled free positions the scale runs from 0 to 200 and DC begins at 100; unscaled it
// runs from 0 to 134 and DC is 35.
CCTRLSyncLfo::CCTRLSyncLfo(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                           long lFreePositions, CCTRLDelegate* pDelegate, char const* pFormat, long lDigits,
                           bool bScaled)
    : CCTRLController(pName, pShortName, pUnit,
                      bScaled && lFreePositions >= kNotes ? 2 * lFreePositions : lFreePositions + kNotes - 1, pDelegate,
                      false, pFormat, lDigits),
      m_fMin(fMin), m_fMax(fMax), m_lScale(bScaled && lFreePositions >= kNotes ? lFreePositions : 0)
{
    m_pSpecialText = "DC";
    SetNeutralValue(0.0f);
    SetPresetValue(fMin);
}

// The table begins with the shortest note, the fader with the longest: position 0 of an unscaled
// fader has the value -35 and so shows entry 35, "32 Bars".
void CCTRLSyncLfo::ValueString(int iNote, char const*& pText)
{
    static char const* const s_aNotes[kNotes] = {
        "1/64t", "1/64", "1/64d", "1/32t", "1/32", "1/32d", "1/16t", "1/16", "1/16d", "1/8t", "1/8", "1/8d", "1/4t", "1/4", "1/4d", "1/2t", "1/2", "1/2d",
        "1/1t", "1/1", "1/1d", "1 Bar", "2 Bars", "3 Bars", "4 Bars", "5 Bars", "6 Bars", "8 Bars", "10 Bars", "12 Bars", "16 Bars", "20 Bars", "24 Bars",
        "28 Bars", "32 Bars"
    };
    pText = iNote >= 1 && iNote <= kNotes ? s_aNotes[iNote - 1] : "void";
}

bool CCTRLSyncLfo::GetFaderPosEnabled(long p) const { return m_bSyncPositions || Step(p) >= kNotes; }

bool CCTRLSyncLfo::MapFaderPosToValue(long p, float& fValue) const
{
    if (Step(p) <= kNotes) {
        fValue = float(Step(p) - kNotes);
        return true;
    }
    const long lFirst = LastNoteEnd() + 1, lSteps = GetMaxPosition() - lFirst;
    // The free rates grow exponentially, so equal steps multiply the rate by equal factors. The
    // clamp keeps rounding from leaving the range, and a single free position avoids the division
    // by zero.
    fValue = std::clamp(
        RoundValue(lSteps > 0 ? m_fMin * std::pow(m_fMax / m_fMin, float(p - lFirst) / float(lSteps)) : m_fMin),
        std::min(m_fMin, m_fMax), std::max(m_fMin, m_fMax));
    return true;
}

bool CCTRLSyncLfo::MapValueToFaderPos(float fValue, long& p) const
{
    const long lFirst = LastNoteEnd() + 1, lMax = GetMaxPosition();
    // Written as a negation so that NAN comes here as well; std::max then turns it into position
    // 0.
    if (!(fValue > 0.0f)) {
        const float fWidth = float(LastNoteEnd()) / float(kNotes); // positions of a note value; p is the middle one
        p = long(std::max(0.0f, fWidth * (fValue + float(kNotes)) + 0.5f * fWidth));
        // With 40 positions for the notes, -34 gives 1.71 and thus position 1, which still belongs
        // to -35; the next one is right.
        if (float(Step(p) - kNotes) < fValue) // for a note value with a single position
            ++p;
    } else if (fValue > m_fMax || !(m_fMax > m_fMin)) {
        p = lMax;
    } else {
        const float y = std::log(std::max(fValue, m_fMin) / m_fMin) / std::log(m_fMax / m_fMin) * float(lMax - lFirst) +
                        float(lFirst);
        // Takes whichever neighbour has the closer value, measured in the rate itself and not on
        // the logarithmic scale.
        p = long(y);
        float fFloor, fCeil;
        MapFaderPosToValue(p, fFloor);
        MapFaderPosToValue(p + 1, fCeil);
        if (p < lMax && std::abs(fCeil - fValue) < std::abs(fFloor - fValue))
            ++p;
        // With a scale of 100, DC covers 100 to 102, so fMin, which is computed as 101, ends up at
        // 103.
        while (p < lMax && Step(p) <= kNotes) // a free rate never becomes DC
            ++p;
    }
    return true;
}

bool CCTRLSyncLfo::GetUnitString(char* pBuffer, unsigned long uSize)
{
    // The remembered position serves one request only; after that the unit follows the current
    // position again.
    const long lShown = m_lShown.Exchange(-1);
    return Step(lShown >= 0 ? lShown : std::max(GetPosition(), 0L)) <= kNotes
               ? CopyText(pBuffer, uSize, "")
               : CCTRLController::GetUnitString(pBuffer, uSize);
}

bool CCTRLSyncLfo::MapFaderPosToString(char* pBuffer, unsigned long uSize, long p)
{
    float fValue;
    MapFaderPosToValue(p, fValue);
    m_lShown = p;
    if (fValue < 0.0f) {
        char const* pNote;
        ValueString(int(-fValue), pNote);
        CopyText(pBuffer, uSize, pNote);
    } else {
        MakeValueString(pBuffer, uSize, fValue);
    }
    return true;
}

bool CCTRLSyncLfo::MapStringToFaderPos(char const* pText, long& p)
{
    p = 0;
    if (!pText)
        return false;
    // Plain numbers go to the base class first, so that "4" isn't taken for a part of "1/4".
    if (std::strspn(pText, "0123456789.e+-") == std::strlen(pText) && CCTRLController::MapStringToFaderPos(pText, p))
        return true;
    // Whole names come first: a search for parts alone would find "1/4t" before "1/4", because the
    // loop runs from DC down to the longest note.
    for (const bool bWhole : { true, false })
        for (long i = LastNoteEnd() + (m_lScale ? m_lScale / (2 * kNotes) : 0); i >= 0; --i) {
            char aText[32];
            MapFaderPosToString(aText, sizeof aText, i);
            if (bWhole ? strcasecmp(aText, pText) == 0 : strcasestr(aText, pText) != nullptr) {
                p = i;
                return true;
            }
        }
    return CCTRLController::MapStringToFaderPos(pText, p);
}
}
