#pragma once
#include "platform/FileRef.h"

inline namespace vxdsp {

// A file that a setting names: a reference, and the path as a text of its own
class CFilePathStorage : public CFileRef
{
public:
    CFilePathStorage() = default;
    explicit CFilePathStorage(CFileRef const& file, char const* pText = nullptr)
        : CFileRef(file), m_sText(pText ? pText : "")
    {}
    // pMap leads from old paths of files or folders to new ones; the longest path that fits is used
    static CFilePathStorage TranslateAccordingToMap(CFileRef const& file, __KolxDictionary const* pMap);

    __KolxDictionary* CreatePList(int iType) const; // answers a new one
    bool SetFromPList(void const* pList);           // false, and unchanged, if pList isn't such a list
    char const* PathText() const { return m_sText.c_str(); }
    bool HasPathText() const { return !m_sText.empty(); }

private:
    std::string m_sText;
};
}
