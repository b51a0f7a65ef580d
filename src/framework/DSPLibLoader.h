#pragma once
#include "platform/PlugInTypes.h"
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

inline namespace vxdsp {

class CFileRef;
class CPlugInShell;

// The host's way in: the host says which kind it is, gets its list of plug-ins and creates them. Main thread.
class CDSPLibLoader
{
public:
    enum TDSPLibType : int {
        kMainHost = 1,
        kLiveHost = 8,         // the only one with loopers
        kHostWithoutSong = 16, // has no side chains either, and no plug-ins
        kSimpleDesktopHost = 32,
        kSimpleMobileHost = 64,
        kMainHostToo = 128,     // as kMainHost
        kLiveHostToo = 256,     // as kLiveHost
        kMainHostWithMore = 512 // as kMainHost: no plug-in has this bit
    };
    struct TPlugInRow
    {
        uint64_t m_uHosts;
        CPlugInShell* (*m_pFactory)(); // null: this build lacks the plug-in
        EPlugInID m_eID;
        long m_lSubID;
    };
    static std::span<TPlugInRow const> const m_sPlugTab;

    static long InitPlugInsForHost(TDSPLibType eType); // answers the number of plug-ins
    static void UnInitPlugIns();
    static std::vector<TPlugInRow>& ExportedPlugs(); // in list order

    static EPlugInID GetPlugInIDByIndex(long lIndex) { return ExportedPlugs()[lIndex].m_eID; }
    static long GetPlugInSubIDByIndex(long lIndex) { return ExportedPlugs()[lIndex].m_lSubID; }
    static char const* GetPlugInClassByIndex(long lIndex);
    // eID below 128: a sub-identifier; else finds the plug-in whose sub-identifier is 0. -1: none
    static long GetPlugInIndexByIDOrSubID(EPlugInID eID);
    static long GetPlugInIndexByIDAndSubID(EPlugInID eID, long lSubID);
    static CPlugInShell* NewPlugInByIndex(long lIndex); // the caller owns it; null: none
    static CPlugInShell* NewPlugInByIDOrSubID(EPlugInID eID)
    {
        return NewPlugInByIndex(GetPlugInIndexByIDOrSubID(eID));
    }
    static CPlugInShell* NewPlugInByIDAndSubID(EPlugInID eID, long lSubID)
    {
        return NewPlugInByIndex(GetPlugInIndexByIDAndSubID(eID, lSubID));
    }
    static std::vector<CFileRef> GetFilesUsedInSetting(void const* pSetting);
};
}
