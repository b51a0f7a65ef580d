#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Base of plug-ins whose editor shows a graph, which it reads as a property
class CGraphShell : public CPlugInShell
{
public:
    // Properties of Bitcrusher, Bitcrusher II, Exciter and Fat EQ
    enum EProperty : long {
        // Bitcrushers: a sine behind the effect, 135 floats from -1 to 1
        // Exciter: an int32 for each point from 20 Hz to 20 kHz, 5 - offset - 2 dB of its filter. The command with the
        // same number asks for it, with two int32: how many points, and the offset.
        // Fat EQ: 349 int32. The first 24 are 0; the others go from 20 Hz to 20 kHz and are -2.33 dB. The command with
        // the same number asks for it.
        kGraph = 1000
    };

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
    TShared<bool> m_bNewGraph{ false }; // set when the graph has changed: editors are told at the next idle

private:
    virtual void const* Graph() const = 0; // the property's value
    static bool IsGraph(void const* pID) { return VXPropertyIDCpp(pID).GetMainID() == kGraph; }
};
}
