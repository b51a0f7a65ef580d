/*
 * Moves several target parameters together from one amount between 0 and 1, either for a single
 * control or for a row of slots. Mappings are built from dictionaries, get their target
 * controllers through FindTargets, and then receive amounts through SetPositions. The row adds
 * lock, last amount and motion for each slot, which exist only once a first rule has called
 * InitWithDependency, so that call has to come before saved state is loaded. The coupling rule
 * keeps a control and the parameter that shows it in step, and both drive the rule's own copy of
 * the mapping. The text formatters hung on controllers read these mappings, so they are dropped or
 * renewed whenever a controller or the coupling rule goes.
 */
#include "params/MultiMapping.h"
#include "framework/Archiver.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

// Array elements that aren't dictionaries are skipped, so the numbers used by MappingForIndex
// count the accepted mappings and not the array's places. The array itself must not be null.
CMultiMapping::CMultiMapping(__KolxArray const* pMappings, __KolxString const* pName) : m_pName(pName)
{
    for (long i = 0; i < pMappings->Count(); ++i)
        if (__KolxDictionary const* pMapping = KolxCast<__KolxDictionary>(pMappings->At(i)))
            m_vMappings.emplace_back(pMapping);
}

bool CMultiMapping::operator==(__KolxString const* pName) const { return KolxEqual(m_pName.Get(), pName); }

void CMultiMapping::RetrieveRequiredCtrls(CMapping::TControllers& controllers) const
{
    for (CMapping const& mapping : m_vMappings)
        mapping.RetrieveRequiredCtrl(controllers);
}

bool CMultiMapping::SetController(CMapping::TControllers& controllers)
{
    bool bAll = true;
    // The call stands to the left of && on purpose: with bAll first, the mappings after one with a
    // missing target would never get their controllers.
    for (CMapping& mapping : m_vMappings)
        bAll = mapping.SetController(controllers) && bAll;
    return bAll;
}

// Works in two passes over one map: the mappings first enter the indices they need, then the
// shell's controller is filled in for each, and the same map is handed back to them. The result is
// dropped, so a missing target doesn't stop the caller.
void CMultiMapping::FindTargets(CPlugInShell& shell)
{
    CMapping::TControllers controllers;
    RetrieveRequiredCtrls(controllers);
    for (auto& [iIndex, pController] : controllers)
        pController = shell.GetController(iIndex);
    SetController(controllers);
}

void CMultiMapping::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    for (CMapping& mapping : m_vMappings)
        mapping.ControllerReplaced(pOld, pNew);
}

CMapping* CMultiMapping::MappingForIndex(unsigned long u)
{
    // A number out of range falls back to the first mapping, so callers need to test for null only
    // because the list may be empty.
    return m_vMappings.empty() ? nullptr : &m_vMappings[u < m_vMappings.size() ? u : 0];
}

void CMultiMapping::SetPositions(float x, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) const
{
    for (CMapping const& mapping : m_vMappings)
        mapping.SetPosition(x, lMode, pSender, lCause, eSource);
}

void CMultiMapping::SelectAlternateMapping(int iSet)
{
    for (CMapping& mapping : m_vMappings)
        mapping.SetMappingIdx(iSet);
}

bool CMultiMapping::SetEnd(float fValue, __KolxString const* pName, void (CMapping::*pSet)(float))
{
    for (CMapping& mapping : m_vMappings)
        if (!pName || KolxEqual(mapping.Name(), pName)) {
            (mapping.*pSet)(fValue);
            // Names may occur more than once, and only the first match is changed. Without a name
            // the loop runs through all mappings and ends in the false below, so false doesn't
            // mean there that nothing was set.
            if (pName)
                return true;
        }
    return false;
}

__KolxDictionary const* CMultiMapping::GridDictionary() const
{
    for (CMapping const& mapping : m_vMappings)
        if (__KolxDictionary const* pGrid = mapping.GridDictionary())
            return pGrid;
    return nullptr;
}

CSharedMultiMapping::CSharedMultiMapping(std::vector<CMultiMapping> vMappings,
                                         std::vector<CCTRLController*> vpControllers)
    : m_vMappings(std::move(vMappings)), m_vpControllers(std::move(vpControllers))
{
    // The two lists may differ in length; slots without a partner get no formatter. The formatter
    // is given the mapping inside m_vMappings, not the moved-from argument, so that vector mustn't
    // be reordered or resized while formatters are in use.
    for (size_t i = 0; i < std::min(m_vMappings.size(), m_vpControllers.size()); ++i)
        if (CMapping* pFirst = m_vMappings[i].MappingForIndex(0); pFirst && m_vpControllers[i])
            m_vpControllers[i]->m_pStringMapper =
                std::make_unique<CMappingStringFormatter>(m_vpControllers[i], *pFirst);
}

// Called by each selector of the row. Only the first finds m_vSlots empty and sets kFlagLeads;
// later ones keep the locks and amounts already there, because resizing to the same count changes
// nothing.
void CSharedMultiMapping::InitWithDependency(CDEPDependency* pRule)
{
    const bool bFirst = m_vSlots.empty();
    m_vSlots.resize(m_vpControllers.size());
    for (C* p : m_vpControllers)
        if (p) {
            p->AddDependency(pRule, C::kUpdateRules);
            if (bFirst)
                p->SetFlag(C::kFlagLeads);
        }
}

void CSharedMultiMapping::RemoveDependencies(CDEPDependency* pRule)
{
    for (C* p : m_vpControllers)
        if (p)
            p->RemoveDependency(pRule);
}

void CSharedMultiMapping::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    for (CMultiMapping& mapping : m_vMappings)
        mapping.ControllerReplaced(pOld, pNew);
    // The loop doesn't stop at a match, since one controller may stand in several slots. The test
    // of pOld keeps a null from matching the empty slots. When another selector forwards the same
    // replacement, no slot holds pOld any more and this part does nothing.
    for (size_t i = 0; i < m_vpControllers.size(); ++i)
        if (pOld && m_vpControllers[i] == pOld) {
            m_vpControllers[i] = pNew;
            pOld->m_pStringMapper.reset(); // the mapper reads this row
            if (CMapping* pFirst = i < m_vMappings.size() ? m_vMappings[i].MappingForIndex(0) : nullptr; pFirst && pNew)
                pNew->m_pStringMapper = std::make_unique<CMappingStringFormatter>(pNew, *pFirst);
        }
}

// The state travels in saved settings: version, number of slots, then each slot
static constexpr int kStateVersion = 1;
static constexpr float kSlotEnd = 4711.0f;

void CSharedMultiMapping::StoreInArchiver(CArchiver& archiver) const
{
    // The order and the types here must match the reads in InitWithUnArchiver exactly, as nothing
    // in the data tells the fields apart. A changed layout needs a new kStateVersion.
    archiver << kStateVersion << int(m_vSlots.size());
    for (TSlot const& slot : m_vSlots)
        archiver << (unsigned char)slot.m_bLocked << slot.m_fPrevious.Get() << (unsigned char)slot.m_bMotion
                 << kSlotEnd;
}

void CSharedMultiMapping::InitWithUnArchiver(CUnArchiver& archiver)
{
    int iVersion, iCount;
    archiver >> iVersion;
    // With another version the slots keep their present state and the rest of the data stays
    // unread.
    if (iVersion != kStateVersion)
        return;
    archiver >> iCount;
    // The state of slots that this row doesn't have is read and dropped, as far as there is data
    for (int i = 0; i < iCount && (size_t(i) < m_vSlots.size() || archiver.Size() > 0); ++i) {
        unsigned char uLocked, uMotion;
        float fPrevious, fEnd;
        // All four values are read even for a slot that is dropped, so that the next one starts at
        // the right place. With 8 stored slots and a row of 6, slots 6 and 7 pass through here
        // without effect; with 4 stored, slots 4 and 5 keep what they had. An amount that is
        // infinite or not a number makes the slot inactive.
        archiver >> uLocked >> fPrevious >> uMotion >> fEnd;
        if (size_t(i) < m_vSlots.size())
            m_vSlots[i] = { uLocked != 0, std::isfinite(fPrevious) ? fPrevious : kInactive, uMotion != 0 };
    }
}

// iSlot is written only when the answer is true. If a controller stands in several slots, the
// first one counts.
bool CSharedMultiMapping::IdxIsSCRIndex(int iController, int& iSlot) const
{
    for (size_t i = 0; i < m_vpControllers.size(); ++i)
        if (m_vpControllers[i] && m_vpControllers[i]->GetIndex() == iController) {
            iSlot = int(i);
            return true;
        }
    return false;
}

void CSharedMultiMapping::SetSCR_Position(int iSlot, float x, long lMode, CDEPDependency* pSender, long lCause,
                                          EventSource eSource)
{
    // Rounds to the nearest position, unlike PositionOfShare, which rounds down: 0.5 of 127 gives
    // 64 here and 63 there. Amounts that went through ShownAmount land exactly on their step. A
    // slot without a controller is passed over.
    if (C* p = Controller(iSlot))
        p->SetFaderPosition(std::lround(x * float(p->GetMaxPosition())), lMode, pSender, lCause, eSource, false);
}

long CSharedMultiMapping::SCR_PositionOfIndex(int iSlot) const
{
    return Controller(iSlot) ? std::max(Controller(iSlot)->GetPosition(), 0L) : 0;
}

bool CSharedMultiMapping::SelectAlternativeMappingForIdx(unsigned int uSet, unsigned int uSlot)
{
    if (uSlot >= m_vMappings.size())
        return false;
    m_vMappings[uSlot].SelectAlternateMapping(int(uSet));
    return true;
}

__KolxDictionary const* CSharedMultiMapping::GridDictionary(int iSlot) const
{
    // The cast turns a negative slot into a huge number, so one comparison covers both ends of the
    // range.
    return size_t(iSlot) < m_vMappings.size() ? m_vMappings[iSlot].GridDictionary() : nullptr;
}

void CSharedMultiMapping::MouseRequest(int iSlot, bool bDown)
{
    if (C* p = Controller(iSlot))
        p->ChangeMouseState(bDown, nullptr, -1);
}

bool CSharedMultiMapping::SetMotionEnableForIndex(unsigned int u, bool bMotion)
{
    if (u >= m_vSlots.size())
        return false;
    m_vSlots[u].m_bMotion = bMotion;
    return CheckIfAnyMotionEnabled();
}

bool CSharedMultiMapping::CheckIfAnyMotionEnabled() const
{
    return std::any_of(m_vSlots.begin(), m_vSlots.end(), [](TSlot const& slot) { return slot.m_bMotion; });
}

bool CSharedMultiMapping::AllAreUnlocked() const
{
    return std::none_of(m_vSlots.begin(), m_vSlots.end(), [](TSlot const& slot) {
        // A lock alone holds nothing: a locked slot at -1 is ignored, while one at 0.4 counts, and
        // so does any slot in motion. An unlocked slot that is merely being touched doesn't count
        // either.
        return slot.m_bMotion || (slot.m_bLocked && slot.m_fPrevious >= 0.0f);
    });
}

CDEPMultiMapping::CDEPMultiMapping(CPlugInShell* pShell, long lA, long lB, CMultiMapping& mapping, long lC)
    : CDEPDependency(Need(pShell)), m_Mapping(mapping)
{
    C *pA = Need(lA), *pB = Need(lB);
    // The three calls follow the order of kA, kB and kC, by which Watched finds the controllers
    // later. The trigger is fetched without Need because it may be absent.
    Watch(pA, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagTakenOver);
    Watch(pB, C::kUpdateRules, C::kFlagLeads);
    Watch(pShell->GetController(int(lC)), C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagTakenOver);
    // m_Mapping is this rule's copy, so its targets have to be found here, whatever was done with
    // the mapping passed in.
    m_Mapping.FindTargets(*pShell);
    if (CMapping* pFirst = m_Mapping.MappingForIndex(0))
        pB->m_pStringMapper = std::make_unique<CMappingStringFormatter>(pB, *pFirst);
}

CDEPMultiMapping::~CDEPMultiMapping()
{
    if (Watched(kB))
        Watched(kB)->m_pStringMapper.reset(); // the mapper reads this rule's mapping
}

void CDEPMultiMapping::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    // This comes before the call of the base class, because afterwards kB may already stand for
    // pNew and the comparison would miss.
    if (pOld && pOld == Watched(kB)) {
        pOld->m_pStringMapper.reset();
        if (CMapping* pFirst = m_Mapping.MappingForIndex(0); pFirst && pNew)
            pNew->m_pStringMapper = std::make_unique<CMappingStringFormatter>(pNew, *pFirst);
    }
    CDEPDependency::ControllerReplaced(pOld, pNew);
    m_Mapping.ControllerReplaced(pOld, pNew);
}

void CDEPMultiMapping::SetEmitterProperty(int iProperty)
{
    m_pEmitter = KolxAdopt<__KolxNumber const>(KolxNumberWithInt(iProperty));
}

void CDEPMultiMapping::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const auto Amount = [](C* p, long l) { return float(l) / float(std::max(p->GetMaxPosition(), 1L)); };
    const bool bFromA = IsWatched(kA, lIndex);
    if (bFromA || IsWatched(kB, lIndex)) {
        float x = Amount(Watched(bFromA ? kA : kB), lPosition);
        // The amount is rounded before the targets get it, so they match what B shows and records.
        // With A at 64 of 127 and B having 10 steps, 0.504 becomes 0.5: the targets get 0.5 and B
        // gets position 5. Coming from B, the amount needs no rounding.
        if (bFromA && Watched(kB))
            x = ShownAmount(x, Watched(kB)->GetMaxPosition());
        m_Mapping.SetPositions(x, lMode, this, lIndex, eSource);
        if (C* pOther = Watched(bFromA ? kB : kA))
            pOther->SetFaderPosition(PositionOfShare(x, pOther->GetMaxPosition()), lMode & ~long(C::kUpdate), this,
                                     lIndex, eSource, false);
    } else if (IsWatched(kC, lIndex)) {
        // The trigger takes its amount from B and leaves B where it is, so the same amount is
        // there for the next trigger. Position 0 sends 0 to the targets.
        const float x = lPosition != 0 && Watched(kB) ? Amount(Watched(kB), WatchedPosition(kB)) : 0.0f;
        if (lPosition != 0 && x == 0.0f) // the control holds no amount, so the targets aren't moved
            return;
        m_Mapping.SetPositions(x, lMode, this, lIndex, eSource);
    } else {
        return;
    }
    if (m_pEmitter)
        m_pShell->SetValueForKey(m_pEmitter.Get(), lPosition > 0 ? kKolxTrue : kKolxFalse);
}

bool CDEPMultiMapping::MouseRequest(long, bool bDown)
{
    if (Watched(kB))
        Watched(kB)->ChangeMouseState(bDown, nullptr, -1);
    return false;
}
}
