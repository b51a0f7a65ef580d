/*
 * Notes the shell's block count and the coarse time; the moment lasts while the count is unchanged
 * and under a second has passed.
 */
#include "params/SentMoment.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

void CSentMoment::Set(CPlugInShell const& shell)
{
    m_uBlock = shell.GetNumBlocks();
    m_dTime = MainLoop::CoarseNow();
}

bool CSentMoment::IsNow(CPlugInShell const& shell) const
{
    return m_dTime >= 0.0 && m_uBlock == shell.GetNumBlocks() && MainLoop::CoarseNow() < m_dTime + 1.0;
}
}
