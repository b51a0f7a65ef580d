/*
 * Measures by how much the watched parameters' sum exceeds 1 and takes that from them, last to
 * first.
 */
#include "loops/multifx/DEPNormalize.h"

inline namespace vxdsp {

CBriskFXShell::CDEPNormalize::CDEPNormalize(CPlugInShell* pShell, std::vector<long> const& vParams)
    : CDEPDependency(Need(pShell))
{
    std::vector<C*> vp;
    for (long lParam : vParams)
        vp.push_back(Need(lParam));
    for (C* p : vp)
        m_iLast = Watch(p, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
}

void CBriskFXShell::CDEPNormalize::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    // A setting's values arrive one by one. What automation took from the others would be missing when it goes back.
    if (C::IsLoading(lMode) || eSource == kSourceAutomation)
        return;
    // Starting at -1 makes the sum the excess itself; a parameter that is gone counts as 0.
    float fExcess = -1.0f;
    for (int i = 0; i <= m_iLast; ++i)
        fExcess += Watched(i) ? Watched(i)->GetValue() : 0.0f;
    // With 0.5, 0.9 and 0.1, the second just raised, the excess is 0.5: the last gives 0.1, the
    // second takes back the other 0.4 and ends at 0.5, and the first is never reached.
    for (int i = m_iLast; i >= 0 && fExcess > 0.0f; --i) {
        C* const p = Watched(i);
        if (!p)
            continue;
        const bool bChanged = p->GetIndex() == lIndex;
        const float fValue = p->GetValue(), fTaken = bChanged ? fExcess : std::min(fValue, fExcess);
        p->SetValue(fValue - fTaken, C::kModeHost, this, -1, kSourceLibrary);
        if (bChanged)
            return;
        fExcess -= fTaken;
    }
}
}
