#pragma once
#include "platform/Shared.h"
#include <cstdint>

class CPlugInShell;

// When a host last sent a parameter something. What it sends before one block belongs together, in whatever order it
// comes.
class CSentMoment
{
public:
    void Set(CPlugInShell const& shell);
    void Forget() { m_dTime = -1.0; }
    bool IsNow(CPlugInShell const& shell) const;

private:
    TShared<uint32_t> m_uBlock{ 0 };
    TShared<double> m_dTime{ -1.0 }; // a host that stands still may process no blocks
};
