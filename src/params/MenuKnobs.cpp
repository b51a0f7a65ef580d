/*
 * Sorts out automation that sends a menu and its knobs at the same moment, in whatever order they
 * arrive. Each parameter remembers what it was sent and where it stood before. When a menu really
 * changes, knobs already sent get their old positions back, the menu is set, and then the sent
 * positions are applied again.
 */
#include "params/MenuKnobs.h"
#include "framework/PlugInShell.h"
#include <algorithm>

inline namespace vxdsp {

CMenuKnobs::CMenuKnobs(CPlugInShell& shell, std::vector<long> const& vMenus, std::vector<long> const& vKnobs, TSet pSet)
    : m_Shell(shell), m_pSet(pSet)
{
    const auto isKnob = [&](long l) { return std::ranges::find(vKnobs, l) != vKnobs.end(); };
    // A parameter in both lists gets a single entry with both marks, and the menus keep their
    // order.
    for (long l : vMenus)
        m_vParams.push_back({ .m_lIndex = l, .m_bMenu = true, .m_bKnob = isKnob(l) });
    for (long l : vKnobs)
        if (std::ranges::find(vMenus, l) == vMenus.end())
            m_vParams.push_back({ .m_lIndex = l, .m_bMenu = false, .m_bKnob = true });
}

void CMenuKnobs::SetController(CPlugInShell& shell, long lIndex, long lPosition, EventSource eSource)
{
    // The qualified name calls the base version directly; an override that leads back here would
    // never end.
    shell.CPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
}

std::vector<long> CMenuKnobs::Row(long lFirst, long lCount, long lStep)
{
    std::vector<long> v;
    for (long l = 0; l < lCount; ++l)
        v.push_back(lFirst + lStep * l);
    return v;
}

void CMenuKnobs::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    const auto set = [=, this](long l, long lTo) { m_pSet(m_Shell, l, lTo, eSource); };
    const auto pEnd = m_vParams.end(), pParam = std::ranges::find(m_vParams, lIndex, &TParam::m_lIndex);
    if (eSource != kSourceAutomation || pParam == pEnd)
        return set(lIndex, lPosition);
    const long lBefore = m_Shell.CtrlGetFaderPosition(lIndex);
    // Only the first position of a moment notes the old one, so repeated sending can't overwrite
    // it.
    if (!pParam->m_Moment.IsNow(m_Shell))
        pParam->m_lBefore = lBefore;
    pParam->m_lSent = lPosition;
    pParam->m_Moment.Set(m_Shell);
    // Clamped first, as a position out of range may mean the entry that is already selected.
    if (!pParam->m_bMenu || std::clamp(lPosition, 0L, m_Shell.CtrlGetRange(lIndex)) == lBefore)
        return set(lIndex, lPosition);

    // The entry before gets back what it had. The knobs come first, because menus behind this one change them, too.
    const auto isSent = [this](TParam const& param) { return param.m_bKnob && param.m_Moment.IsNow(m_Shell); };
    for (auto p = pEnd; --p != pParam;)
        if (isSent(*p))
            set(p->m_lIndex, p->m_lBefore);
    set(lIndex, lPosition);
    for (auto p = pParam + 1; p != pEnd; ++p)
        if (isSent(*p)) {
            // The new entry's own value becomes the one to give back if the menu changes again in
            // this moment.
            p->m_lBefore = m_Shell.CtrlGetFaderPosition(p->m_lIndex);
            set(p->m_lIndex, p->m_lSent);
        }
}
}
