#pragma once
#include "params/DEPDependency.h"
#include "params/Mapping.h"
#include <cmath>

inline namespace vxdsp {

class CArchiver;
class CUnArchiver;

// The fader position for a share x from 0 to 1, rounded down. Rounding errors of x don't cost a step.
inline long PositionOfShare(float x, long lMaxPosition) { return long(x * float(lMaxPosition) + 0.001f); }

// A control's amount x from 0 to 1, rounded to the positions of the parameter that shows and records it: the sound
// follows the rounded amount. A switch is on from the softest touch.
inline float ShownAmount(float x, long lMaxPosition)
{
    return lMaxPosition <= 1 ? float(x > 0.0f) : std::round(x * float(lMaxPosition)) / float(lMaxPosition);
}

// A named list of mappings that follow one control together
class CMultiMapping
{
public:
    CMultiMapping(__KolxArray const* pMappings, __KolxString const* pName);

    bool operator==(__KolxString const* pName) const;
    void RetrieveRequiredCtrls(CMapping::TControllers& controllers) const;
    bool SetController(CMapping::TControllers& controllers); // false: some target is missing
    void FindTargets(CPlugInShell& shell);
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew);
    CMapping* MappingForIndex(unsigned long uIndex); // the first for a wrong number; null: there are none
    void SetPositions(float x, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) const;
    void SelectAlternateMapping(int iSet);
    // Set an end of the first mapping with this name; false if there is none. pName null: of all mappings, and false.
    bool SetMinimumForMappingWithName(float fValue, __KolxString const* pName)
    {
        return SetEnd(fValue, pName, &CMapping::SetMinimum);
    }
    bool SetMaximumForMappingWithName(float fValue, __KolxString const* pName)
    {
        return SetEnd(fValue, pName, &CMapping::SetMaximum);
    }
    __KolxDictionary const* GridDictionary() const; // the first mapping's that has one

private:
    bool SetEnd(float fValue, __KolxString const* pName, void (CMapping::*pSet)(float));

    KolxRef<__KolxString const> m_pName;
    std::vector<CMapping> m_vMappings;
};

// A row of multi-mappings ("slots") that several selectors play. The parameter of a slot shows its amount and saves it;
// lock, last amount and motion are kept here.
class CSharedMultiMapping
{
public:
    CSharedMultiMapping(std::vector<CMultiMapping> vMappings, std::vector<CCTRLController*> vpControllers);

    void InitWithDependency(CDEPDependency* pRule); // the first rule creates the slots' state
    void RemoveDependencies(CDEPDependency* pRule);
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew);
    void StoreInArchiver(CArchiver& archiver) const;
    void InitWithUnArchiver(CUnArchiver& archiver);

    unsigned long Count() const { return m_vpControllers.size(); }
    std::vector<CMultiMapping>& Mappings() { return m_vMappings; }
    CCTRLController* Controller(int iSlot) const
    {
        return size_t(iSlot) < m_vpControllers.size() ? m_vpControllers[iSlot] : nullptr;
    }
    bool IdxIsSCRIndex(int iController, int& iSlot) const;
    void SetSCR_Position(int iSlot, float x, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource);
    long SCR_PositionOfIndex(int iSlot) const;
    bool SelectAlternativeMappingForIdx(unsigned int uSet, unsigned int uSlot);
    __KolxDictionary const* GridDictionary(int iSlot) const;
    void MouseRequest(int iSlot, bool bDown); // a touch of the slot's parameter

    // A slot that doesn't exist counts as locked and inactive
    void SetLockForIndex(unsigned int u, bool bLocked)
    {
        if (u < m_vSlots.size())
            m_vSlots[u].m_bLocked = bLocked;
    }
    void Lock(unsigned int u) { SetLockForIndex(u, true); }
    void Unlock(unsigned int u) { SetLockForIndex(u, false); }
    bool IsLocked(unsigned int u) const { return u >= m_vSlots.size() || m_vSlots[u].m_bLocked; }
    bool IndexIsActive(unsigned int u) const { return u < m_vSlots.size() && m_vSlots[u].m_fPrevious >= 0.0f; }
    float PreviousPositionForIndex(unsigned int u) const
    {
        return u < m_vSlots.size() ? m_vSlots[u].m_fPrevious.Get() : 0.0f;
    }
    void SetPreviousPositionForIndex(unsigned int u, float x)
    {
        if (u < m_vSlots.size() && x >= 0.0f)
            m_vSlots[u].m_fPrevious = x;
    }
    void DeActivateIndex(unsigned int u)
    {
        if (u < m_vSlots.size())
            m_vSlots[u].m_fPrevious = kInactive;
    }
    bool SetMotionEnableForIndex(unsigned int u, bool bMotion); // answers whether any slot is in motion then
    bool IndexIsMotionEnabled(unsigned int u) const { return u < m_vSlots.size() && m_vSlots[u].m_bMotion; }
    bool IndexIsMotionEnabledWithLock(unsigned int u) const { return IndexIsMotionEnabled(u) && m_vSlots[u].m_bLocked; }
    bool IndexIsMotionEnabledNoLock(unsigned int u) const { return IndexIsMotionEnabled(u) && !m_vSlots[u].m_bLocked; }
    bool CheckIfAnyMotionEnabled() const;
    bool AllAreUnlocked() const; // no slot holds its effect

private:
    static constexpr float kInactive = -1.0f;
    struct TSlot
    {
        TShared<bool> m_bLocked{ false };
        TShared<float> m_fPrevious{ kInactive };
        TShared<bool> m_bMotion{ false };
    };

    std::vector<CMultiMapping> m_vMappings;
    std::vector<CCTRLController*> m_vpControllers;
    std::vector<TSlot> m_vSlots;
};

// Couples a performance control A with the parameter B that shows its amount, and drives a multi-mapping with both. A
// trigger C, if the plug-in has one, switches the amount on and off.
class CDEPMultiMapping : public CDEPDependency
{
public:
    CDEPMultiMapping(CPlugInShell* pShell, long lA, long lB, CMultiMapping& mapping, long lC);
    ~CDEPMultiMapping() override;
    void SetEmitterProperty(int iProperty); // the key by which the plug-in hears whether the effect sounds
    bool SetMinForName(float fValue, __KolxString const* pName)
    {
        return m_Mapping.SetMinimumForMappingWithName(fValue, pName);
    }
    bool SetMaxForName(float fValue, __KolxString const* pName)
    {
        return m_Mapping.SetMaximumForMappingWithName(fValue, pName);
    }
    void SelectAlternateMapping(int iSet) { m_Mapping.SelectAlternateMapping(iSet); }
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;

private:
    enum { kA, kB, kC };
    CMultiMapping m_Mapping;
    KolxRef<__KolxNumber const> m_pEmitter;
};
}
