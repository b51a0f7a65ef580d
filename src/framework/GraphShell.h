#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Base of plug-ins whose editor shows a graph, which it reads as a property
class CGraphShell : public CPlugInShell
{
public:
    using CPlugInShell::CPlugInShell;

    void UserIdle() override
    {
        if (m_bNewGraph.Take())
            BroadcastPropertyChange(MakePropertyID(kGraph), nullptr, false);
    }
    void const* GetPropertyInfo(void const* pID) override
    {
        return IsGraph(pID) ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                            : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        return IsGraph(pID) ? Graph() : CPlugInShell::OnGetProperty(pID);
    }

protected:
    static constexpr long kGraph = 1000; // the property
    TShared<bool> m_bNewGraph{ false };  // set when the graph has changed: editors are told at the next idle

private:
    virtual void const* Graph() const = 0; // the property's value
    static bool IsGraph(void const* pID) { return VXPropertyIDCpp(pID).GetMainID() == kGraph; }
};
}
