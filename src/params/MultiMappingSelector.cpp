/*
 * Turns the movements of a pad and its buttons into amounts for the slots of a shared row.
 * UpdateRequest first handles what both modes have in common, namely selection, reset and a moved
 * slot parameter, and then passes the rest to the Z or XY variant. Amounts from the pad and from
 * motion go through SetSlot, which moves the targets and the slot's parameter together. Lock,
 * motion and last amount live in the row and are shared with its other selectors, while the
 * selected slot belongs to this object. Since most steps act on m_iSlot, whatever concerns the old
 * slot must be done before a new one is selected.
 */
#include "params/MultiMappingSelector.h"
#include "framework/PlugInShell.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

// The indices in m_aIDs stand in the order of ERole, and the Watch loop follows the same order, so
// that a role finds both its index and its controller. A new role must be added in all these
// places. The presence of a motion axis alone decides between the two modes, for the whole life of
// the object.
CDEPMultiMappingSelector::CDEPMultiMappingSelector(CPlugInShell* pShell, long lPad, long lSelect, long lLock,
                                                   long lReset, long lMotion, long lMotionAxis,
                                                   CSharedMultiMapping& row, long lPlay)
    : CDEPDependency(Need(pShell)), m_aIDs{ lPad, lSelect, lLock, lReset, lMotion, lMotionAxis, lPlay },
      m_bXY(lMotionAxis > 0), m_Row(row)
{
    Need(lPad);
    // Absent parameters are passed to Watch as well, to keep the later roles at their numbers. The
    // row's controllers come after the roles for the same reason.
    for (int i = 0; i < kNumRoles; ++i)
        Watch(pShell->GetController(int(m_aIDs[i])),
              i == kPad || i == kPlay ? C::kUpdateRules | C::kMouseRules : long(C::kUpdateRules),
              C::kFlagLeads | C::kFlagTakenOver);
    if (Watched(kSelect))
        m_iSlot = int(Watched(kSelect)->GetValue());
    m_Row.InitWithDependency(this);
    for (int i = 0; i < int(m_Row.Count()); ++i)
        // So that this rule leaves the controllers' lists by itself, even after the row is gone
        Watch(m_Row.Controller(i), 0, 0);
    for (CMultiMapping& mapping : m_Row.Mappings())
        mapping.FindTargets(*pShell);
}

void CDEPMultiMappingSelector::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    CDEPDependency::ControllerReplaced(pOld, pNew);
    m_Row.ControllerReplaced(pOld, pNew);
}

void CDEPMultiMappingSelector::SetEmitterProperty(int iProperty)
{
    m_pEmitter = KolxAdopt<__KolxNumber const>(KolxNumberWithInt(iProperty));
}
void CDEPMultiMappingSelector::SetMotionProperty(int iProperty)
{
    m_pMotion = KolxAdopt<__KolxNumber const>(KolxNumberWithInt(iProperty));
}

void CDEPMultiMappingSelector::Tell(KolxRef<__KolxNumber const> const& pProperty, bool b)
{
    if (pProperty)
        m_pShell->SetValueForKey(pProperty.Get(), b ? kKolxTrue : kKolxFalse);
}

// A role without a parameter is passed over, so callers needn't check for optional buttons. The
// kUpdate bit is taken out, in contrast to EndTouch, whose write has to reach other pads.
void CDEPMultiMappingSelector::Set(ERole eRole, long lPosition, TRequest const& r)
{
    if (Watched(eRole))
        Watched(eRole)->SetFaderPosition(lPosition, r.m_lMode & ~long(C::kUpdate), this, r.m_lIndex, r.m_eSource,
                                         false);
}

void CDEPMultiMappingSelector::SetTargets(int iSlot, float x, TRequest const& r)
{
    if (size_t(iSlot) < m_Row.Mappings().size())
        m_Row.Mappings()[iSlot].SetPositions(x, r.m_lMode, this, r.m_lIndex, r.m_eSource);
}

void CDEPMultiMappingSelector::SetSlot(int iSlot, float x, TRequest const& r)
{
    // Targets and display get the same rounded amount. For a switch, 0.2 becomes 1; with 7 steps,
    // 0.3 becomes 2/7, which SetSCR_Position turns into position 2. Without a controller the
    // targets get x as it is.
    if (C const* const p = m_Row.Controller(iSlot))
        x = ShownAmount(x, p->GetMaxPosition());
    SetTargets(iSlot, x, r);
    m_Row.SetSCR_Position(iSlot, x, r.m_lMode & ~long(C::kUpdate), this, r.m_lIndex, r.m_eSource);
}

float CDEPMultiMappingSelector::Amount(ERole eRole, long lPosition) const
{
    return Watched(eRole) ? float(lPosition) / float(std::max(Watched(eRole)->GetMaxPosition(), 1L)) : 0.0f;
}

bool CDEPMultiMappingSelector::CheckAllUnlocked(long lCause, long lMode, EventSource eSource)
{
    if (!m_Row.AllAreUnlocked())
        return false;
    Set(kReset, 0, { lCause, lMode, eSource });
    // A pad that isn't at rest may still sound its slot although nothing is locked, so the plug-in
    // hears the end only with the pad at 0.
    if (Watched(kPad) && Watched(kPad)->GetValue() == 0.0f)
        Tell(m_pEmitter, false);
    return true;
}

bool CDEPMultiMappingSelector::MouseRequest(long, bool bDown)
{
    m_Row.MouseRequest(m_iSlot, bDown);
    return false;
}

void CDEPMultiMappingSelector::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const TRequest r{ lIndex, lMode, eSource };
    int iSlot;
    if (lIndex == m_aIDs[kSelect]) {
        Select(lPosition, r);
    } else if (lIndex == m_aIDs[kReset]) {
        if (lPosition == 0)
            Reset(r);
    } else if (m_Row.IdxIsSCRIndex(int(lIndex), iSlot)) {
        // The slot's parameter has moved by itself, so only the targets follow and it isn't
        // written again. The pad is brought along if it shows this very slot; the stored last
        // amount stays as it was.
        const float x = float(lPosition) / float(std::max(m_Row.Controller(iSlot)->GetMaxPosition(), 1L));
        SetTargets(iSlot, x, r);
        if (iSlot == m_iSlot && Watched(kPad)) {
            Set(kPad, PositionOfShare(x, Watched(kPad)->GetMaxPosition()), r);
            Tell(m_pEmitter, x > 0.0f);
        }
    } else if (m_bXY) {
        UpdateRequest_XY(lPosition, r);
    } else {
        UpdateRequest_Z(lPosition, r);
    }
}

void CDEPMultiMappingSelector::EndTouch(TRequest const& r)
{
    const unsigned s = unsigned(m_iSlot);
    // An inactive slot has no touch to end, and a locked one keeps its amount after the touch.
    if (m_Row.IsLocked(s) || !m_Row.IndexIsActive(s))
        return;
    m_Row.DeActivateIndex(s);
    SetTargets(m_iSlot, 0.0f, r);
    // With all updates, because another pad may show this slot by now
    m_Row.SetSCR_Position(m_iSlot, 0.0f, r.m_lMode, this, r.m_lIndex, r.m_eSource);
}

void CDEPMultiMappingSelector::Select(long lPosition, TRequest const& r)
{
    // A number without a mapping is ignored before anything has changed, so the old selection
    // stays whole.
    if (lPosition < 0 || size_t(lPosition) >= m_Row.Mappings().size())
        return;
    if (m_Row.IndexIsMotionEnabledNoLock(unsigned(m_iSlot))) { // motion ends with the selection of another slot
        // The request is rebuilt with the motion button's index, so the writes look as if that
        // button had been switched off. It must run while m_iSlot still names the old slot.
        SwitchMotion(0, { m_aIDs[kMotion], r.m_lMode, r.m_eSource });
        if (!m_bXY)
            Set(kMotion, 0, r);
    }
    if (!m_bXY && lPosition != m_iSlot)
        EndTouch(r); // a touch ends then, too
    // If the pad is held during the change, the old slot's parameter is let go and the new one
    // touched, so that every touch gets its release on the same parameter.
    const bool bHeld = Watched(kPad) && Watched(kPad)->IsMouseDown();
    if (bHeld)
        m_Row.MouseRequest(m_iSlot, false);
    m_iSlot = int(lPosition);
    if (bHeld)
        m_Row.MouseRequest(m_iSlot, true);
    const unsigned s = unsigned(m_iSlot);
    if (!m_bXY) {
        // The buttons now show the new slot's state. In XY mode the pad jumps to the slot's last
        // amount instead: 0.5 of 127 gives position 63. A slot at -1 has none, and the pad stays
        // where it is.
        Set(kLock, m_Row.IsLocked(s), r);
        Set(kMotion, m_Row.IndexIsMotionEnabledWithLock(s), r);
    } else if (Watched(kPad) && m_Row.PreviousPositionForIndex(s) >= 0.0f) {
        Set(kPad, PositionOfShare(m_Row.PreviousPositionForIndex(s), Watched(kPad)->GetMaxPosition()), r);
    }
    Tell(m_pEmitter, m_Row.IndexIsMotionEnabledWithLock(s) || m_Row.IndexIsActive(s));
}

void CDEPMultiMappingSelector::Reset(TRequest const& r)
{
    bool bSelectedWasLatched = false;
    for (unsigned i = 0; i < m_Row.Count(); ++i) {
        // Read before the lines below clear the motion that it depends on. Only slots with both
        // lock and motion lose their lock; a slot that is just locked stays locked but becomes
        // inactive.
        const bool bLatched = m_Row.IndexIsMotionEnabledWithLock(i);
        SetSlot(int(i), 0.0f, r);
        m_Row.DeActivateIndex(i);
        if (bLatched) {
            m_Row.Unlock(i);
            bSelectedWasLatched = bSelectedWasLatched || int(i) == m_iSlot;
        }
        m_Row.SetMotionEnableForIndex(i, false);
        Set(kMotion, 0, r);
    }
    // The lock button shows the selected slot, so it goes off only if that slot was unlocked in
    // the loop.
    if (bSelectedWasLatched)
        Set(kLock, 0, r);
    Tell(m_pEmitter, false);
    Tell(m_pMotion, false);
}

void CDEPMultiMappingSelector::MovePad(long lPosition, TRequest const& r)
{
    const unsigned s = unsigned(m_iSlot);
    // Motion has taken over the slot, so the pad has no effect on it until motion ends.
    if (m_Row.IndexIsMotionEnabled(s))
        return;
    float x = Amount(kPad, lPosition);
    if (m_bXY) {
        m_Row.SetPreviousPositionForIndex(s, x);
        SetSlot(m_iSlot, x, r);
        return;
    }
    // Say a locked slot holds 0.6. A pad at 0.8 raises it to 0.8; a pad at 0.4 lands in the last
    // branch, where x goes back to 0.6 and the reset button is lit. Unlocked, the slot simply
    // follows the pad and becomes inactive at 0. A locked slot without an amount is at -1, so the
    // first x is accepted.
    if (!m_Row.IsLocked(s) && lPosition == 0) {
        m_Row.DeActivateIndex(s);
    } else if (!m_Row.IsLocked(s) || x > m_Row.PreviousPositionForIndex(s)) {
        m_Row.SetPreviousPositionForIndex(s, x);
    } else { // the amount of a locked slot only rises
        x = m_Row.PreviousPositionForIndex(s);
        if (Watched(kReset) && Watched(kReset)->GetPosition() <= 0)
            Set(kReset, 1, r);
        if (lPosition == 0) // when the pad is let go, the slot stays as it is: if the song has stopped, it stays off
            return;
    }
    SetSlot(m_iSlot, x, r);
    Tell(m_pEmitter, x > 0.0f);
}

void CDEPMultiMappingSelector::SwitchMotion(long lPosition, TRequest const& r)
{
    const unsigned s = unsigned(m_iSlot);
    const bool bMotion = m_Row.IndexIsMotionEnabled(s);
    if (m_bXY) {
        // The slot takes the axis's present value at once and needn't wait for its next movement.
        // Switching off leaves the last amount in place.
        if (lPosition >= 1 && !bMotion && Watched(kMotionAxis))
            SetSlot(m_iSlot, Watched(kMotionAxis)->GetValue(), r);
        m_Row.SetMotionEnableForIndex(s, lPosition >= 1);
        return;
    }
    // Both conditions read the old motion state, so they must come before SetMotionEnableForIndex.
    // A repeated "on" does nothing to the amount, and a locked slot keeps its full amount when
    // motion goes off.
    if (lPosition > 0 && !bMotion)
        SetSlot(m_iSlot, 1.0f, r);
    else if (lPosition <= 0 && m_Row.IndexIsMotionEnabledNoLock(s))
        SetSlot(m_iSlot, 0.0f, r);
    const bool bAny = m_Row.SetMotionEnableForIndex(s, lPosition >= 1);
    Set(kReset, lPosition > 0 && WatchedPosition(kLock) > 0, r);
    // Runs after the new motion state is stored, because that may have been the last thing that
    // held an effect.
    CheckAllUnlocked(r.m_lIndex, r.m_lMode, r.m_eSource);
    Tell(m_pEmitter, lPosition > 0);
    Tell(m_pMotion, bAny);
}

void CDEPMultiMappingSelector::UpdateRequest_Z(long lPosition, TRequest const& r)
{
    const unsigned s = unsigned(m_iSlot);
    if (r.m_lIndex == m_aIDs[kPad]) {
        MovePad(lPosition, r);
    } else if (r.m_lIndex == m_aIDs[kLock]) {
        if (lPosition <= 0 && m_Row.IsLocked(s)) { // the pad's resting position counts again
            // Unlocking comes first, as MovePad would otherwise keep the held amount. With 0.8
            // held and the pad at 0, the slot now goes to 0 and becomes inactive. A slot in motion
            // isn't touched by this.
            m_Row.Unlock(s);
            MovePad(WatchedPosition(kPad), { m_aIDs[kPad], r.m_lMode, r.m_eSource });
        }
        m_Row.SetLockForIndex(s, lPosition >= 1);
        if (lPosition >= 1 && m_Row.IndexIsMotionEnabled(s))
            Set(kReset, 1, r);
        CheckAllUnlocked(r.m_lIndex, r.m_lMode, r.m_eSource);
    } else if (r.m_lIndex == m_aIDs[kMotion]) {
        SwitchMotion(lPosition, r);
    } else if (r.m_lIndex == m_aIDs[kPlay]) {
        // Stopping sets the targets to 0 but leaves the slots' parameters alone. Their positions
        // then tell, at the next start, which slots have to come on again.
        for (int i = 0; i < int(m_Row.Count()); ++i)
            if (lPosition == 0) {
                SetTargets(i, 0.0f, r);
            } else if (m_Row.SCR_PositionOfIndex(i) >= 1) {
                SetTargets(i, 1.0f, r);
                if (i == m_iSlot)
                    Tell(m_pEmitter, true);
            }
        if (lPosition == 0)
            Tell(m_pEmitter, false);
    }
}

void CDEPMultiMappingSelector::UpdateRequest_XY(long lPosition, TRequest const& r)
{
    const bool bMotion = m_Row.IndexIsMotionEnabled(unsigned(m_iSlot));
    if (r.m_lIndex == m_aIDs[kMotion]) {
        SwitchMotion(lPosition, r);
    } else if (r.m_lIndex == m_aIDs[kMotionAxis]) {
        const float x = Amount(kMotionAxis, lPosition);
        // While the selected slot is in motion, the axis moves only that one. Otherwise it moves
        // all slots that were left in motion with a lock.
        if (bMotion)
            SetSlot(m_iSlot, x, r);
        else
            for (unsigned i = 0; i < m_Row.Count(); ++i)
                if (m_Row.IndexIsMotionEnabledWithLock(i))
                    SetSlot(int(i), x, r);
    } else if (r.m_lIndex == m_aIDs[kPad]) {
        MovePad(lPosition, r);
    } else if (r.m_lIndex == m_aIDs[kLock] && !bMotion) {
        m_Row.Lock(unsigned(m_iSlot));
    }
}
}
