/*
 * Holds paths as plain text and turns them into file system calls, names, URLs and property lists;
 * CFileIO adds reading and writing through a descriptor. The text keeps a leading "~", and
 * ExpandedPath resolves it just before the system is asked, so a reference follows the configured
 * home folder. System errors take one route: the cause is in errno, and PosixErrorToOSErr turns it
 * into the negative status that callers get. An empty path marks an invalid reference.
 */
#include "platform/FileRef.h"
#include "platform/FileTools.h"
#include "platform/PlatformConfig.h"
#include "platform/PropertyLists.h"
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <mutex>

inline namespace vxdsp {

namespace fs = std::filesystem;

bool CFileRef::operator==(CFileRef const& other) const
{
    // Compares text only: "/a/./b" equals "/a/b", but a symbolic link doesn't equal its target,
    // and two empty references are equal.
    return fs::path(ExpandedPath()).lexically_normal() == fs::path(other.ExpandedPath()).lexically_normal();
}

bool CFileRef::Set(char const* pPath, bool)
{
    if (!pPath || !*pPath) {
        m_sPath.clear();
        return false;
    }
    m_sPath = pPath;
    // "/music/" and "/music" become the same text; the size test keeps the root "/" from turning
    // into an empty, invalid path.
    while (m_sPath.size() > 1 && m_sPath.back() == '/')
        m_sPath.pop_back();
    return true;
}

bool CFileRef::SetFromURLString(std::string const& sText)
{
    const auto pURL = KolxAdopt(__KolxURL::CreateFromText(sText.c_str()));
    return pURL ? Set(pURL.Get()) : Set(sText.c_str());
}

bool CFileRef::AddToPath(char const* pName, bool)
{
    if (!IsValid() || !pName || !*pName)
        return false;
    m_sPath += (m_sPath.ends_with("/") ? "" : "/") + std::string(pName);
    return true;
}

std::string CFileRef::ExpandedPath() const
{
    // Cutting only the "~" keeps the slash: with the home "/home/u", "~/a" becomes "/home/u/a". A
    // name such as "~b" is left as it is.
    return m_sPath == "~" || m_sPath.starts_with("~/") ? GetPlatformConfig().home + m_sPath.substr(1) : m_sPath;
}
bool CFileRef::Exists() const
{
    std::error_code e;
    return IsValid() && fs::exists(ExpandedPath(), e);
}
bool CFileRef::IsFile() const { return IsValid() && vxdsp::IsFile(ExpandedPath()); }
bool CFileRef::IsFolder() const
{
    std::error_code e;
    return IsValid() && fs::is_directory(ExpandedPath(), e);
}
bool CFileRef::HasValidName() const { return !fs::path(m_sPath).filename().empty(); }

__KolxString* CFileRef::CopyFileSystemPath(tPathStyle) const
{
    return IsValid() ? KolxStringCreate(ExpandedPath()) : nullptr;
}

// The name for people: file names are bytes, and those that aren't UTF-8 are read as Latin-1, which old archives
// contain
static std::string Readable(fs::path const& name) { return UTF8FromUTF16(UTF16FromUTF8(name.native())); }

bool CFileRef::GetFileName(char* pBuffer, long lSize) const
{
    if (!IsValid() || !pBuffer || lSize <= 0)
        return false;
    utf8_strlcpy(pBuffer, Readable(fs::path(m_sPath).filename()).c_str(), size_t(lSize));
    return true;
}
__KolxString* CFileRef::CopyFileName() const { return KolxStringCreate(Readable(fs::path(m_sPath).filename())); }
__KolxString* CFileRef::CopyFileNameWithoutExtension() const
{
    return KolxStringCreate(Readable(fs::path(m_sPath).stem()));
}
bool CFileRef::ReplaceExtensionBy(char const* pExtension)
{
    if (!IsValid())
        return false;
    // The dot is added if pExtension lacks it; null or an empty text removes the extension.
    m_sPath = fs::path(m_sPath).replace_extension(pExtension ? pExtension : "").string();
    return true;
}
std::string CFileRef::Extension() const { return FileExtension(m_sPath); }
CFileRef CFileRef::Parent() const { return CFileRef(fs::path(m_sPath).parent_path().c_str()); }
__KolxURL* CFileRef::CreateURL() const { return __KolxURL::CreateFromPath(ExpandedPath().c_str(), IsFolder()); }

// The bytes for a property list: a text if they are valid UTF-8
static KolxObject* MakeStored(std::string const& s)
{
    if (KolxObject* const p = KolxStringCreate(s))
        return p;
    return __KolxData::Create(s.data(), long(s.size()));
}
static std::string ReadStored(void const* p)
{
    if (__KolxData const* const pData = KolxCast<__KolxData>(p))
        return { static_cast<char const*>(pData->Bytes()), size_t(pData->Length()) };
    __KolxString const* const pText = KolxCast<__KolxString>(p);
    return pText ? pText->Text() : "";
}

__KolxData* CFileRef::CreateBinaryPList(tCFileRefPListCreationType) const
{
    if (!IsValid())
        return nullptr;
    const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    // The slash at the end of sHome keeps "/home/ute" from counting as a place below "/home/u".
    const std::string sPath = ExpandedPath(), sHome = GetPlatformConfig().home + "/";
    pDictionary->Put("path", MakeStored(sPath));
    if (sPath.starts_with(sHome))
        pDictionary->Put("home", MakeStored(sPath.substr(sHome.size())));
    return KolxPListCreateData(pDictionary.Get(), kPListBinary);
}

bool CFileRef::SetFromBinaryPList(__KolxData const* pData, bool)
{
    const auto pList = pData ? ReadPList(pData->Bytes(), pData->Length()) : nullptr;
    __KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(pList.Get());
    if (!pDictionary || !pDictionary->Get("path"))
        return false;
    const CFileRef stored(ReadStored(pDictionary->Get("path")).c_str());
    // The stored path wins if it exists. Otherwise "/home/a/x.wav" with the "home" entry "x.wav"
    // is looked for as "/home/b/x.wav" when the home folder is now "/home/b". If that is missing
    // too, the stored path is kept, so the reference still tells which file was meant.
    if (const std::string sInHome = ReadStored(pDictionary->Get("home")); !sInHome.empty() && !stored.Exists()) {
        const CFileRef moved((GetPlatformConfig().home + "/" + sInHome).c_str());
        if (moved.Exists())
            return Set(moved);
    }
    return Set(stored);
}

static std::mutex s_Mutex;
static std::vector<std::string> s_vRevealed;
bool CFileUtilIsShowInScoutAllowed(CFileRef const& file) { return file.Exists(); }
void RevealFile(CFileRef const& file)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    s_vRevealed.push_back(file.ExpandedPath());
}
std::vector<std::string> TakeRevealedFiles()
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // Emptied under the same lock, so each request is handed out once.
    return std::exchange(s_vRevealed, {});
}

static short Status(std::error_code const& error)
{
    // The filesystem functions report through error, but PosixErrorToOSErr reads errno, so the
    // value is copied over first.
    errno = error.value();
    return error ? PosixErrorToOSErr() : short(0);
}
short CFileUtilDelete(CFileRef const& file, void*, void*, bool)
{
    std::error_code error;
    // An empty reference leaves error clear and answers 0, whereas CFileUtilCreateDir answers -50
    // for one.
    if (file.IsValid())
        fs::remove_all(file.ExpandedPath(), error);
    return Status(error);
}
short CFileUtilCreateDir(CFileRef const& folder, int)
{
    std::error_code error;
    if (!folder.IsValid())
        return -50;
    fs::create_directories(folder.ExpandedPath(), error);
    return Status(error);
}
short PosixErrorToOSErr()
{
    // Must run before another call can change errno. Errors without a number of their own share
    // -36.
    switch (errno) {
    case 0: return 0;
    case ENOSPC: return -34;
    case ENOENT: return -43;
    case EACCES:
    case EPERM: return -54;
    case ENOMEM: return -108;
    default: return -36;
    }
}

std::string SanitizeFileName(std::string s)
{
    // Without the cast, the bytes of UTF-8 characters would be negative where char is signed, and
    // each would become "-".
    for (char& c : s)
        if (c == '/' || c == ':' || static_cast<unsigned char>(c) < 32 || c == 127)
            c = '-';
    // "..a/b" ends as "a-b". For a name of dots alone the search answers npos, which min turns
    // into the whole length, so the result is empty.
    s.erase(0, std::min(s.find_first_not_of('.'), s.size()));
    char aName[256];
    utf8_strlcpy(aName, s.c_str(), sizeof aName);
    return aName;
}

bool StandardFolder(int iDomain, int iKind, char const* pSubPath, CFileRef& out)
{
    const auto In = [&](std::string const& sRoot) {
        CFileRef ref(sRoot.c_str());
        if (pSubPath && *pSubPath)
            ref.AddToPath(pSubPath, true);
        return ref;
    };
    const std::string sUser = HostDataFolder(), &sShared = GetPlatformConfig().sharedContent;
    if (iDomain == 1 && iKind == 0) {
        out.Invalidate();
        // The user's folder comes first, so content there hides shared content with the same
        // sub-path.
        for (std::string const& sRoot : { sUser, sShared })
            if (const CFileRef ref = In(sRoot); ref.Exists()) {
                out = ref;
                return true;
            }
        return false;
    }
    out = In(iDomain == 0 ? sUser : iDomain == 1 ? sShared + "/Audio" : sShared);
    return true;
}

CFileIO::CFileIO(CFileRef const& file, unsigned uMode)
{
    Open(file, uMode == 1 ? O_RDWR | O_CREAT | O_TRUNC : O_RDONLY);
}
short CFileIO::Open(CFileRef const& file, int iFlags)
{
    // Closing first keeps an earlier descriptor from leaking. The reference is set even if opening
    // then fails, so IsOpen, not IsValid, tells whether there is a file to read.
    Close();
    Set(file);
    m_iFile = open(file.ExpandedPath().c_str(), iFlags | O_CLOEXEC, 0666);
    return m_iFile >= 0 ? 0 : PosixErrorToOSErr();
}
short CFileIO::OpenRead(CFileRef const& file) { return Open(file, O_RDONLY); }
// Without O_TRUNC the content of an existing file stays, unlike with mode 1 of the constructor.
short CFileIO::OpenReadWrite(CFileRef const& file) { return Open(file, O_RDWR | O_CREAT); }
void CFileIO::Close()
{
    if (m_iFile >= 0)
        close(m_iFile);
    m_iFile = -1;
}
long CFileIO::GetEOF() const
{
    struct stat info;
    return m_iFile >= 0 && fstat(m_iFile, &info) == 0 ? long(info.st_size) : 0;
}
short CFileIO::Read(void* pBytes, long lBytes, long lOffset)
{
    if (m_iFile < 0 || lBytes < 0)
        return -50;
    if (lOffset >= 0)
        lseek(m_iFile, lOffset, SEEK_SET);
    for (long lDone = 0; lDone < lBytes;) {
        // A call may deliver less than was asked for, hence the loop. With 10 bytes left and 16
        // wanted, the first round gets 10 and the next 0, which gives -39 with those 10 already in
        // the buffer.
        const ssize_t n = read(m_iFile, static_cast<char*>(pBytes) + lDone, size_t(lBytes - lDone));
        if (n == 0)
            return -39;
        if (n < 0)
            return PosixErrorToOSErr();
        lDone += n;
    }
    return 0;
}
short CFileIO::ReadAt(void* pBytes, long lBytes, long lOffset) const
{
    if (m_iFile < 0 || lBytes < 0 || lOffset < 0)
        return -50;
    for (long lDone = 0; lDone < lBytes;) {
        // pread takes its own offset and leaves alone the file position that Read and Write move,
        // so parallel calls don't disturb each other.
        const ssize_t n = pread(m_iFile, static_cast<char*>(pBytes) + lDone, size_t(lBytes - lDone), lOffset + lDone);
        if (n == 0)
            return -39;
        if (n < 0)
            return PosixErrorToOSErr();
        lDone += n;
    }
    return 0;
}
short CFileIO::Write(void const* pBytes, long lBytes, long lOffset)
{
    if (m_iFile < 0 || lBytes < 0)
        return -50;
    if (lOffset >= 0)
        lseek(m_iFile, lOffset, SEEK_SET);
    for (long lDone = 0; lDone < lBytes;) {
        const ssize_t n = write(m_iFile, static_cast<char const*>(pBytes) + lDone, size_t(lBytes - lDone));
        if (n <= 0)
            return PosixErrorToOSErr();
        lDone += n;
    }
    return 0;
}

std::vector<unsigned char> ReadWholeFile(CFileRef const& file)
{
    std::string s;
    // An empty file gives the same result as one that can't be read.
    if (!file.IsFile() || !ReadFileContent(file.ExpandedPath(), s))
        return {};
    return { s.begin(), s.end() };
}
}
