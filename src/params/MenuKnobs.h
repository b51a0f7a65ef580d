#pragma once
#include "params/SentMoment.h"
#include "platform/PlugInTypes.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

class CPlugInShell;

// A menu that gives knobs values of its own, such as an effect's type. If a song sends the knobs together with another
// entry, they are meant for that one, even if they come first, and the entry before keeps what it had.
class CMenuKnobs
{
public:
    // Sets a parameter in the plug-in's usual way
    using TSet = void (*)(CPlugInShell& shell, long lIndex, long lPosition, EventSource eSource);
    // Takes indices. A menu that another one before it sets is among the knobs, too.
    CMenuKnobs(CPlugInShell& shell, std::vector<long> const& vMenus, std::vector<long> const& vKnobs,
               TSet pSet = SetController);
    static std::vector<long> Row(long lFirst, long lCount, long lStep = 1); // of knobs
    // For the plug-in's function of this name; takes its other parameters, too
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource);

private:
    static void SetController(CPlugInShell& shell, long lIndex, long lPosition, EventSource eSource);

    struct TParam
    {
        long m_lIndex;
        bool m_bMenu, m_bKnob;
        TShared<long> m_lSent{ 0 }, m_lBefore{ 0 }; // positions
        CSentMoment m_Moment{};
    };
    CPlugInShell& m_Shell;
    const TSet m_pSet;
    std::vector<TParam> m_vParams; // first the menus
};
}
