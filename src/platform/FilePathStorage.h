#pragma once
#include "platform/FileRef.h"

// A file that a setting names: a reference, and the path as a text of its own
class CFilePathStorage : public CFileRef
{
public:
    CFilePathStorage() = default;
    explicit CFilePathStorage(CFileRef const& file, char const* pText = nullptr)
        : CFileRef(file), m_sText(pText ? pText : "")
    {}
    // The map leads from old paths, of files or folders, to new ones; the longest that fits counts
    static CFilePathStorage TranslateAccordingToMap(CFileRef const& file, __KolxDictionary const* pMap);

    __KolxDictionary* CreatePList(int iType) const; // new
    bool SetFromPList(void const* pList);           // false and unchanged when it is none
    char const* PathText() const { return m_sText.c_str(); }
    bool HasPathText() const { return !m_sText.empty(); }

private:
    std::string m_sText;
};
