#pragma once
#include "params/MultiMapping.h"

inline namespace vxdsp {

// Plays a row of multi-mappings from a touch pad. A menu selects the slot, the pad's axis sets its amount. Without a
// motion axis ("Z mode") a locked slot keeps the highest amount, and motion holds it at full amount; with one ("XY
// mode") a slot in motion follows that axis instead of the pad.
class CDEPMultiMappingSelector : public CDEPDependency
{
public:
    // Indices of the parameters, 0 for none; only the pad is required. The row belongs to the plug-in and may be
    // deleted together with it.
    CDEPMultiMappingSelector(CPlugInShell* pShell, long lPad, long lSelect, long lLock, long lReset, long lMotion,
                             long lMotionAxis, CSharedMultiMapping& row, long lPlay);

    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;
    // Switches the reset button off if no slot holds its effect
    bool CheckAllUnlocked(long lCause, long lMode, EventSource eSource);
    // Keys by which the plug-in hears whether an effect sounds, and whether any slot is in motion
    void SetEmitterProperty(int iProperty);
    void SetMotionProperty(int iProperty);

private:
    enum ERole { kPad, kSelect, kLock, kReset, kMotion, kMotionAxis, kPlay, kNumRoles };
    struct TRequest
    {
        long m_lIndex, m_lMode;
        EventSource m_eSource;
    };

    void UpdateRequest_Z(long lPosition, TRequest const& request);
    void UpdateRequest_XY(long lPosition, TRequest const& request);
    void MovePad(long lPosition, TRequest const& request);
    void SwitchMotion(long lPosition, TRequest const& request);
    void Select(long lPosition, TRequest const& request);
    void EndTouch(TRequest const& request); // unless the slot is locked
    void Reset(TRequest const& request);
    void Set(ERole eRole, long lPosition, TRequest const& request);
    void SetTargets(int iSlot, float x, TRequest const& request);
    // Moves the targets, and the parameter that shows the amount
    void SetSlot(int iSlot, float x, TRequest const& request);
    void Tell(KolxRef<__KolxNumber const> const& pProperty, bool b);
    float Amount(ERole eRole, long lPosition) const; // lPosition as a share of the parameter's range

    long m_aIDs[kNumRoles];
    TShared<int> m_iSlot{ 0 };
    bool m_bXY;
    CSharedMultiMapping& m_Row;
    KolxRef<__KolxNumber const> m_pEmitter, m_pMotion;
};
}
