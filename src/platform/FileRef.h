#pragma once
#include "platform/Bundles.h"
#include "platform/Collections.h"
#include <string>

inline namespace vxdsp {

enum tPathStyle : int { kPosixPath = 0 };
enum tCFileRefPListCreationType : int { kFilePListPlain = 1 };

// A path to a file or folder, which need not exist. "~" is expanded when the reference is used. Not for the audio
// thread.
class CFileRef
{
public:
    CFileRef() = default;
    CFileRef(char const* pPath) { Set(pPath); }
    CFileRef(__KolxURL const* pURL) { Set(pURL); }
    void Init() { m_sPath.clear(); }
    void Invalidate() { m_sPath.clear(); }
    bool operator==(CFileRef const& other) const; // compares the paths, with "~" expanded

    bool Set(char const* pPath, bool bIsFolder = false);
    bool Set(__KolxString const* pPath, tPathStyle, bool bIsFolder = false)
    {
        return Set(KolxStringUTF8(pPath), bIsFolder);
    }
    bool Set(__KolxURL const* pURL) { return Set(pURL ? pURL->Path().c_str() : nullptr); }
    bool Set(CFileRef const& other)
    {
        m_sPath = other.m_sPath;
        return IsValid();
    }
    bool SetFromURLString(std::string const& sText); // "file://...", or a plain path
    bool AddToPath(char const* pName, bool bIsFolder = false);
    bool AddToPath(__KolxString const* pName, bool bIsFolder = false)
    {
        return AddToPath(KolxStringUTF8(pName), bIsFolder);
    }

    bool IsValid() const { return !m_sPath.empty(); }
    bool Exists() const;
    bool IsFile() const;
    bool IsFolder() const;
    bool HasValidName() const;
    char const* GetPath() const { return m_sPath.empty() ? nullptr : m_sPath.c_str(); }
    std::string ExpandedPath() const;                                // the path for the system, with "~" expanded
    __KolxString* CopyFileSystemPath(tPathStyle = kPosixPath) const; // new, or null
    bool GetFileName(char* pBuffer, long lSize) const;
    __KolxString* CopyFileName() const; // new; an empty text for an empty reference
    __KolxString* CopyFileNameWithoutExtension() const;
    bool ReplaceExtensionBy(char const* pExtension);
    std::string Extension() const; // without its dot
    CFileRef Parent() const;
    __KolxURL* CreateURL() const; // new, or null

    // A binary property list of the path, and of its place below the home folder, so that a setting finds its file in
    // another home folder, too
    __KolxData* CreateBinaryPList(tCFileRefPListCreationType = kFilePListPlain) const;
    bool SetFromBinaryPList(__KolxData const* pData, bool b);

private:
    std::string m_sPath;
};

bool CFileUtilIsShowInScoutAllowed(CFileRef const& file);
void RevealFile(CFileRef const& file); // there is no desktop here, so the request is only recorded
std::vector<std::string> TakeRevealedFiles();
short CFileUtilDelete(CFileRef const& file, void* = nullptr, void* = nullptr, bool = true); // 0 also for a missing file
short CFileUtilCreateDir(CFileRef const& folder, int iMode);                                // with its parent folders
short PosixErrorToOSErr();                                                                  // for the current errno
std::string SanitizeFileName(std::string sName);

// Finds a standard folder. Domain 0, kind 3: the host's user data; 2, 3: factory content; 1, 0: the first of both that
// has the sub-path; 1, 1: audio content. The folder is not created.
bool StandardFolder(int iDomain, int iKind, char const* pSubPath, CFileRef& out);

// Raw bytes of a file. Status 0 is success, -39 the end of the file.
class CFileIO : public CFileRef
{
public:
    CFileIO() = default;
    CFileIO(CFileRef const& file, unsigned uMode); // 0 or 2 read, 1 create or empty for writing
    ~CFileIO() { Close(); }
    CFileIO(CFileIO const&) = delete;
    CFileIO& operator=(CFileIO const&) = delete;
    short OpenRead(CFileRef const& file);
    short OpenReadWrite(CFileRef const& file); // creates a missing file
    long GetEOF() const;
    short Read(void* pBytes, long lBytes, long lOffset = -1); // lOffset -1: goes on where the last call ended
    short Write(void const* pBytes, long lBytes, long lOffset = -1);
    short ReadAt(void* pBytes, long lBytes, long lOffset) const; // several threads may call this at once
    void Close();
    bool IsOpen() const { return m_iFile >= 0; }

private:
    short Open(CFileRef const& file, int iFlags);
    int m_iFile = -1;
};
std::vector<unsigned char> ReadWholeFile(CFileRef const& file); // empty if it can't be read
}
