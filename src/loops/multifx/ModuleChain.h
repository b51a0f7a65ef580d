#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "loops/multifx/ModuleOrder.h"

// The modules of a multi-effect, one behind the other in place, in an order that people choose. What can't change
// smoothly, the order and a module's type, waits until the modules concerned have faded to what goes into them. The
// audio thread's.
class CModuleChain
{
public:
    void Add(CGen& module); // in the order of their numbers; those that can fade do
    void SetOrder(CModuleOrder order);
    // For a setting of a module (also of one outside the chain) that is applied in silence: the newest value counts
    void Change(long lID, float fValue, CGenXFade& module);
    // Once a block, before Process: apply(lID, fValue) for every change whose time has come. At once: before Reset.
    template <class F> void Update(F&& apply, bool bAtOnce = false)
    {
        if (m_vChanges.empty() && m_Wanted == m_Order)
            return;
        const bool bOrderWaits = !bAtOnce && m_Wanted != m_Order && IsActive();
        for (size_t i = 0; i < m_vChanges.size();) {
            const TChange change = m_vChanges[i];
            if (!bAtOnce && change.m_pModule->GetActive()) {
                ++i;
                continue;
            }
            m_vChanges[i] = m_vChanges.back();
            m_vChanges.pop_back();
            apply(change.m_lID, change.m_fValue);
            if (!bOrderWaits || !Has(*change.m_pModule))
                change.m_pModule->SetActiveInternal(true);
        }
        if (m_Wanted != m_Order && !bOrderWaits) {
            m_Order = m_Wanted;
            Release();
        }
    }
    void Process();
    void Reset(); // the modules

private:
    struct TModule
    {
        CGen* m_pModule;
        CGenXFade* m_pFading; // null: it can't
    };
    struct TChange
    {
        long m_lID;
        float m_fValue;
        CGenXFade* m_pModule;
    };
    bool IsActive() const; // any module that can fade is heard
    bool Has(CGenXFade const& module) const;
    void Release();

    std::vector<TModule> m_vModules;
    std::vector<TChange> m_vChanges; // one for every identifier, with room for all
    CModuleOrder m_Order, m_Wanted;
};
