#pragma once
#include "platform/Shared.h"
#include <cstdint>

inline namespace vxdsp {

class CPlugInShell;

// When a host last sent a parameter something. Everything that it sends before the same block counts as one moment,
// because it may come in any order.
class CSentMoment
{
public:
    void Set(CPlugInShell const& shell);
    void Forget() { m_dTime = -1.0; }
    bool IsNow(CPlugInShell const& shell) const;

private:
    TShared<uint32_t> m_uBlock{ 0 };
    // Seconds; a moment ends after a second, because a host may have stopped processing blocks
    TShared<double> m_dTime{ -1.0 };
};
}
