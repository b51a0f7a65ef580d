/*
 * Finds the files, texts and functions that belong to a folder on disk, and turns paths and file
 * URLs into objects. Resource lookups go to the folder's "Resources" and, when they find nothing,
 * let CheckLibraryFiles decide whether the whole installation is missing. Localized texts are read
 * at the first request and kept by the bundle. One mutex guards both these texts and the map of
 * registered bundles, so code that holds it must not call LocalizedText or the registry functions.
 */
#include "platform/Bundles.h"
#include "platform/FileTools.h"
#include "platform/Forever.h"
#include "platform/PlatformConfig.h"
#include "platform/SystemServices.h"
#include <dlfcn.h>
#include <algorithm>
#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>

inline namespace vxdsp {

namespace fs = std::filesystem;

__KolxURL* __KolxURL::CreateFromPath(char const* pPath, bool bIsFolder)
{
    if (!pPath || !*pPath)
        return nullptr;
    std::string sPath = pPath;
    // Paths are kept without a slash at the end, so that "/a/b/" and "/a/b" are equal. The root
    // "/" stays as it is.
    while (sPath.size() > 1 && sPath.back() == '/')
        sPath.pop_back();
    return new __KolxURL(sPath, bIsFolder);
}

__KolxURL* __KolxURL::CreateFromText(char const* pText)
{
    std::string_view s = pText ? pText : "";
    if (!s.starts_with("file://"))
        return nullptr;
    s.remove_prefix(7);
    // Ten characters are matched but nine removed: the slash is the start of the path.
    if (s.starts_with("localhost/"))
        s.remove_prefix(9);
    std::string sPath;
    const auto Hex = [](char c) {
        return c >= '0' && c <= '9'   ? c - '0'
               : c >= 'a' && c <= 'f' ? c - 'a' + 10
               : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                      : -1;
    };
    for (size_t i = 0; i < s.size(); ++i) {
        // "%20" becomes 2 * 16 + 0 = 32, a space. A percent sign without two hex digits behind it
        // is taken literally.
        if (s[i] == '%' && i + 2 < s.size() && Hex(s[i + 1]) >= 0 && Hex(s[i + 2]) >= 0) {
            sPath += char(Hex(s[i + 1]) * 16 + Hex(s[i + 2]));
            i += 2;
        } else {
            sPath += s[i];
        }
    }
    // An escaped zero byte would cut the path short at c_str(), so such a text is refused. The
    // slash at the end is looked up in s, as CreateFromPath removes it from the path.
    return sPath.find('\0') == std::string::npos ? CreateFromPath(sPath.c_str(), s.ends_with("/")) : nullptr;
}

bool __KolxURL::Equals(const KolxObject& other) const
{
    // Whether it is a folder doesn't count, in keeping with Hash, which uses the path alone.
    return other.Type() == KolxType::URL && static_cast<__KolxURL const&>(other).m_sPath == m_sPath;
}
std::string __KolxURL::Extension() const { return FileExtension(m_sPath); }
__KolxURL* __KolxURL::AppendComponent(char const* pName, bool bIsFolder) const
{
    return CreateFromPath((m_sPath + (m_sPath.ends_with("/") ? "" : "/") + (pName ? pName : "")).c_str(), bIsFolder);
}

static std::mutex s_Mutex;

// Reads lines of "key" = "text"; with backslash escapes. Other lines are skipped.
static void ReadTexts(__KolxDictionary& texts, const std::string& s)
{
    size_t u = 0;
    // Reads a quoted text at u and leaves u behind the closing quote. False if there is no opening
    // quote or the text ends before the closing one.
    const auto Quoted = [&](std::string& sOut) {
        sOut.clear();
        if (u >= s.size() || s[u] != '"')
            return false;
        for (++u; u < s.size() && s[u] != '"'; ++u) {
            if (s[u] == '\\' && u + 1 < s.size())
                sOut += s[++u] == 'n' ? '\n' : s[u] == 't' ? '\t' : s[u];
            else
                sOut += s[u];
        }
        return u++ < s.size();
    };
    const auto Space = [&] {
        while (u < s.size() && (s[u] == ' ' || s[u] == '\t' || s[u] == '\r' || s[u] == '\n'))
            ++u;
    };
    while (Space(), u < s.size()) {
        std::string sKey, sText;
        if (s.compare(u, 2, "/*") == 0) {
            // For an unclosed comment find answers npos, so the minimum is size() - 2 and u ends
            // up at the end. The subtraction can't wrap, as two characters have just matched.
            u = std::min(s.find("*/", u), s.size() - 2) + 2;
            continue;
        }
        if (Quoted(sKey) && (Space(), u < s.size() && s[u] == '=') && (++u, Space(), Quoted(sText)))
            texts.Put(sKey.c_str(), KolxStringCreate(sText));
        // Goes to the line's end after a success too, which skips the semicolon. So a line gives
        // at most one entry, and a malformed one costs only itself.
        u = std::min(s.find('\n', u), s.size());
    }
}

__KolxString const* __KolxBundle::LocalizedText(const std::string& sKey) const
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // The dictionary is made before the file is read, so a bundle without texts doesn't look for
    // the file again at each request.
    if (!m_pTexts) {
        m_pTexts = KolxAdopt(__KolxDictionary::CreateMutable());
        std::string sContent;
        if (ReadFileContent(m_sPath + "/Resources/Localizable.strings", sContent))
            ReadTexts(*m_pTexts, sContent);
    }
    return KolxCast<__KolxString>(m_pTexts->Get(sKey.c_str()));
}

__KolxBundle const* KolxBundleMain()
{
    static const TForever s_pBundle = KolxAdopt(new __KolxBundle(GetPlatformConfig().hostBundle));
    return s_pBundle->Get();
}

__KolxBundle const* KolxBundleLibrary()
{
    static const TForever s_pBundle = KolxAdopt(new __KolxBundle(GetPlatformConfig().bundleRoot));
    return s_pBundle->Get();
}

static std::atomic<bool> s_bMissed{ false };

void CheckLibraryFiles(__KolxBundle const* pBundle)
{
    std::error_code error;
    // The exchange comes last, so that the flag is set only when the folder is really missing, and
    // just one of several threads writes the log. A null bundle isn't dereferenced, as the
    // comparison fails first.
    if (pBundle == KolxBundleLibrary() && !fs::is_directory(pBundle->Path() + "/Resources", error) &&
        !s_bMissed.exchange(true))
        SystemLog(1, "VXDSP's data is missing: it belongs in %s", pBundle->Path().c_str());
}
bool LibraryFilesAreMissed() { return s_bMissed; }

static std::map<std::string, KolxRef<__KolxBundle const>>& Registered()
{
    // Made at the first use, so bundles can be registered while other files' statics are still
    // being set up. Callers hold s_Mutex.
    static TForever<std::map<std::string, KolxRef<__KolxBundle const>>> s_Bundles;
    return *s_Bundles;
}
__KolxBundle const* KolxBundleWithIdentifier(char const* pIdentifier)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    const auto it = Registered().find(pIdentifier ? pIdentifier : "");
    return it == Registered().end() ? nullptr : it->second.Get();
}
void KolxBundleRegister(char const* pIdentifier, __KolxBundle const* pBundle)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // Registering an identifier again replaces the earlier bundle.
    Registered()[pIdentifier] = KolxRef<__KolxBundle const>(pBundle);
}

__KolxBundle* KolxBundleCreate(__KolxURL const* pURL)
{
    std::error_code error;
    return pURL && fs::is_directory(pURL->Path(), error) ? new __KolxBundle(pURL->Path()) : nullptr;
}

__KolxURL* KolxBundleCopyResourceURL(__KolxBundle const* pBundle, char const* pName, char const* pExtension,
                                     char const* pSubFolder)
{
    if (!pBundle || !pName)
        return nullptr;
    fs::path path = fs::path(pBundle->Path()) / "Resources";
    if (pSubFolder && *pSubFolder)
        path /= pSubFolder;
    path /= std::string(pName) + (pExtension && *pExtension ? "." + std::string(pExtension) : "");
    std::error_code error;
    if (fs::exists(path, error))
        return __KolxURL::CreateFromPath(path.c_str(), fs::is_directory(path, error));
    CheckLibraryFiles(pBundle);
    return nullptr;
}

__KolxArray* KolxBundleCopyResourceURLs(__KolxBundle const* pBundle, char const* pExtension)
{
    std::vector<fs::path> vPaths;
    std::error_code error;
    // With the dot, as extension() answers it: "wav" is compared as ".wav", with case.
    const std::string sEnd = pExtension && *pExtension ? "." + std::string(pExtension) : "";
    if (pBundle)
        for (fs::directory_iterator it(fs::path(pBundle->Path()) / "Resources", error), end; !error && it != end;
             it.increment(error))
            if (sEnd.empty() || it->path().extension() == sEnd)
                vPaths.push_back(it->path());
    if (vPaths.empty())
        CheckLibraryFiles(pBundle);
    // The file system lists a folder in no particular order; sorting gives the same result on each
    // machine.
    std::sort(vPaths.begin(), vPaths.end());
    __KolxArray* pArray = __KolxArray::CreateMutable(long(vPaths.size()));
    for (const fs::path& path : vPaths)
        pArray->Append(KolxAdopt(__KolxURL::CreateFromPath(path.c_str(), fs::is_directory(path, error))).Get());
    return pArray;
}

__KolxString* KolxBundleLocalizedText(__KolxBundle const* pBundle, char const* pKey, char const* pDefault)
{
    __KolxString const* pText = pBundle && pKey ? pBundle->LocalizedText(pKey) : nullptr;
    // Makes a new string even for a known key, because the caller releases the answer while the
    // bundle keeps its own text.
    return pText ? KolxStringCreate(pText->Text()) : KolxStringCreate(pDefault ? pDefault : pKey);
}

void* KolxBundleFunction(__KolxBundle const* pBundle, char const* pName)
{
    if (!pBundle || !pName)
        return nullptr;
    const fs::path path(pBundle->Path());
    // For "/x/Foo.bundle" this opens "/x/Foo.bundle/Foo.so". RTLD_NOW makes unresolved symbols
    // fail here rather than in a later call. The handle stays open, as closing it could unload the
    // function that is answered.
    void* pLibrary = dlopen((path / (path.stem().string() + ".so")).c_str(), RTLD_NOW | RTLD_LOCAL);
    return pLibrary ? dlsym(pLibrary, pName) : nullptr;
}

__KolxString* VXCreateLocalizedKolxString(__KolxBundle const* pBundle, char const* pKey, char const*)
{
    // The empty default makes an unknown key give an empty text, where null would give the key
    // itself.
    return pBundle ? KolxBundleLocalizedText(pBundle, pKey, "") : nullptr;
}
__KolxString const* VXLocalizedKolxStringWithDefaultValue(char const* pKey, char const* pDefault,
                                                          __KolxBundle const* pBundle)
{
    return static_cast<__KolxString const*>(
        KolxLend(pBundle ? KolxBundleLocalizedText(pBundle, pKey, pDefault) : KolxStringCreate("")));
}
__KolxString const* VXLocalizedKolxString(char const* pKey)
{
    return VXLocalizedKolxStringWithDefaultValue(pKey, nullptr);
}
}
