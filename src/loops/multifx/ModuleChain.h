#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "loops/multifx/ModuleOrder.h"

// The modules of a multi-effect, one behind the other in place, in an order that people choose. What can't change
// smoothly, the order and a module's type, waits until the modules concerned have faded to what goes into them. The
// others go on: echoes at the end don't stop when something before them changes places. The audio thread's.
class CModuleChain
{
public:
    void Add(CGen& module); // in the order of their numbers; those that can fade do
    void SetOrder(CModuleOrder order);
    // For a setting of a module (also of one outside the chain) that is applied in silence: the newest value counts.
    // One that is there already changes nothing: people load settings while echoes fade away.
    void Change(long lID, float fValue, CGenXFade& module);
    // Once a block, before Process: apply(lID, fValue) for every change whose time has come. At once: before Reset.
    template <class F> void Update(F&& apply, bool bAtOnce = false)
    {
        if (!m_bChangesWait && m_Wanted == m_Order)
            return;
        const bool bOrderWaits = !bAtOnce && IsMoverHeard();
        m_bChangesWait = false;
        for (TSetting& setting : m_vSettings) {
            if (!setting.m_bWaits)
                continue;
            if (!bAtOnce && setting.m_pModule->GetActive()) {
                m_bChangesWait = true;
                continue;
            }
            setting.m_bWaits = false;
            apply(setting.m_lID, setting.m_fValue);
            if (!bOrderWaits || !Moves(*setting.m_pModule))
                setting.m_pModule->SetActiveInternal(true);
        }
        if (m_Wanted != m_Order && !bOrderWaits) {
            m_Order = m_Wanted;
            m_uMoving = 0;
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
    struct TSetting
    {
        long m_lID;
        float m_fValue;
        CGenXFade* m_pModule;
        bool m_bWaits; // for silence
    };
    bool IsMoverHeard() const;
    bool Moves(CGenXFade const& module) const;
    void Release();

    std::vector<TModule> m_vModules;
    std::vector<TSetting> m_vSettings; // one for every identifier, with room for all
    bool m_bChangesWait = false;
    CModuleOrder m_Order, m_Wanted;
    unsigned m_uMoving = 0; // by module, a bit each: from the first that changes places to the last
};
