#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Base of plug-ins whose editor shows a graph, which it reads as a property
class CGraphShell : public CPlugInShell
{
public:
    // Properties of Bitcrusher, Bitcrusher II, Exciter and Fat EQ
    enum EProperty : long {
        // Bitcrusher: a sine behind the effect, 135 floats from -1 to 1.
        // Bitcrusher II: the same sine in pixels, counted downwards, as 141 int32: three times 0, -55 times each value,
        // and three times 0.
        // Exciter: its filter's response from 20 Hz to 20 kHz in pixels, counted downwards, an int32 for each point: 5
        // - offset - 2 * dB. It is null until the command with the same number has told two int32: how many points, and
        // the offset.
        // Fat EQ: 349 int32. The first 24 are 0; then comes the response from 20 Hz to 18 kHz in pixels, counted
        // downwards: -2.33 * dB.
        // Those of Exciter and Fat EQ are only announced after this command. Send it, or ask, again after parameters
        // have changed.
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
