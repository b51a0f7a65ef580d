#pragma once
#include "platform/DictionaryFile.h"

inline namespace vxdsp {

class CPlugInShell;

// Values of the first factory and the first user pattern in a menu; each further one has the next number
constexpr float kFirstFactoryPattern = 10000.0f, kFirstUserPattern = 20000.0f;

// The patterns that came with a plug-in, and the user's own. Larkspur's are wavetables.
class CPatternLibrary
{
public:
    struct TEntry // of a menu
    {
        std::string m_sName, m_sSubmenu;
        float m_fValue;
        __KolxDictionary const* m_pPattern; // valid until its file is read or changed again
    };

    // pName: of both files, without ".plist". The factory file is the host's in pFolder or, if there is none, ours in
    // pOurFolder (null: at the top). bUser false: without the user's file, so that none can be saved, either
    void Open(char const* pFolder, char const* pName, char const* pOurFolder, bool bUser = true);
    // The factory patterns, then the user's, both sorted by name. pIsPattern: false leaves an entry out
    std::vector<TEntry> Entries(char const* pFactorySubmenu = "App Patterns",
                                bool (*pIsPattern)(void const*) = nullptr) const;
    // The value of a user pattern; fNone: there is none with this name
    static float ValueOfUserPattern(std::vector<TEntry> const& vEntries, std::string const& sName, float fNone);
    std::string FreeName(std::string const& sName) const; // it, or with a number if a user pattern has it already
    // Adds, replaces or, with null, removes a user pattern. If the file can't be read or written, it shows an alert and
    // answers false.
    bool ChangeOrAlert(CPlugInShell* pShell, std::string const& sName, __KolxDictionary const* pPattern);
    CDictionaryFile const& FileOf(float fValue) const { return fValue < kFirstUserPattern ? m_Factory : m_User; }

    CDictionaryFile m_Factory, m_User;
};
}
