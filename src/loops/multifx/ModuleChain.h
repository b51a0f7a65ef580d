#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "loops/multifx/ModuleOrder.h"

inline namespace vxdsp {

// The modules of a multi-effect, in series and in place, in an order that the user chooses. The order and a module's
// type can't change smoothly, so the change waits until the modules concerned have faded to their input. The others go
// on: echoes at the end don't stop when modules before them change places. For the audio thread only.
class CModuleChain
{
public:
    void Add(CGen& module); // in the order of the modules' numbers; a CGenXFade fades before it changes
    void SetOrder(CModuleOrder order);
    // Changes a setting of a module (also of one outside the chain) that can only be applied while the module is faded
    // out: the newest value counts. A value that is already applied causes no fade, because people load settings while
    // echoes fade away.
    void Change(long lID, float fValue, CGenXFade& module);
    // Call it once a block, before Process. It calls apply(lID, fValue) for every change whose module has faded out;
    // with bAtOnce, before Reset, for all changes.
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
        CGenXFade* m_pFading; // null: the module can't fade
    };
    struct TSetting
    {
        long m_lID;
        float m_fValue;
        CGenXFade* m_pModule;
        bool m_bWaits; // until m_pModule has faded out
    };
    bool IsMoverHeard() const;
    bool Moves(CGenXFade const& module) const;
    void Release();

    std::vector<TModule> m_vModules;
    std::vector<TSetting> m_vSettings; // one for every m_lID, with memory reserved for all
    bool m_bChangesWait = false;
    CModuleOrder m_Order, m_Wanted;
    unsigned m_uMoving = 0; // a bit for each module that stands between the first and the last changed place
};
}
