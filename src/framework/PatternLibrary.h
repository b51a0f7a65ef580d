#pragma once
#include "platform/DictionaryFile.h"

class CPlugInShell;

// Values of the first factory and the first user pattern in a menu; those of the others follow
constexpr float kFirstFactoryPattern = 10000.0f, kFirstUserPattern = 20000.0f;

// The patterns that came with a plug-in, and the user's own. Larkspur's are wavetables.
class CPatternLibrary
{
public:
    struct TEntry // of a menu
    {
        std::string m_sName, m_sPath;
        float m_fValue;
        __KolxDictionary const* m_pPattern; // valid until the library changes
    };

    // Opens the host's factory file or, if it has none, ours, which is in pOurFolder; with bUser, the user's file, too
    void Open(char const* pFolder, char const* pName, char const* pOurFolder, bool bUser = true);
    // Leaves out entries for which pIsPattern answers false
    std::vector<TEntry> Entries(char const* pFactoryPath = "App Patterns",
                                bool (*pIsPattern)(void const*) = nullptr) const;
    // Adds, replaces or, with null, removes a user pattern. False: the file can't be read or written; an alert says so.
    bool Change(CPlugInShell* pShell, std::string const& sName, __KolxDictionary const* pPattern);
    CDictionaryFile const& FileOf(float fValue) const { return fValue < kFirstUserPattern ? m_Factory : m_User; }

    CDictionaryFile m_Factory, m_User;
};
