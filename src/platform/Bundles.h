#pragma once
#include "platform/Collections.h"

inline namespace vxdsp {

class __KolxURL final : public KolxObject
{
public:
    static __KolxURL* CreateFromPath(char const* pPath, bool bIsFolder); // null for an empty path
    static __KolxURL* CreateFromText(char const* pText);                 // "file://..." with percent escapes
    KolxType Type() const override { return KolxType::URL; }
    bool Equals(const KolxObject& other) const override;
    size_t Hash() const override { return std::hash<std::string>()(m_sPath); }
    std::string Describe(int) const override { return "file://" + m_sPath; }
    const std::string& Path() const { return m_sPath; }
    bool IsFolder() const { return m_bIsFolder; }
    std::string Extension() const;
    __KolxURL* AppendComponent(char const* pName, bool bIsFolder) const; // answers a new one
private:
    __KolxURL(std::string sPath, bool bIsFolder) : m_sPath(std::move(sPath)), m_bIsFolder(bIsFolder) {}
    std::string m_sPath;
    bool m_bIsFolder;
};

// A folder with "Resources", an identifier and, where needed, a loaded shared object
class __KolxBundle final : public KolxObject
{
public:
    explicit __KolxBundle(std::string sPath) : m_sPath(std::move(sPath)) {}
    KolxType Type() const override { return KolxType::Bundle; }
    std::string Describe(int) const override { return m_sPath; }
    const std::string& Path() const { return m_sPath; }
    // From "Localizable.strings", which has lines of "key" = "text"; null for an unknown key
    __KolxString const* LocalizedText(const std::string& sKey) const;

private:
    std::string m_sPath;
    mutable KolxRef<__KolxDictionary> m_pTexts;
};

__KolxBundle const* KolxBundleMain();                                  // the host's folder
__KolxBundle const* KolxBundleLibrary();                               // this library's own
__KolxBundle const* KolxBundleWithIdentifier(char const* pIdentifier); // only registered bundles; null: unknown
void KolxBundleRegister(char const* pIdentifier, __KolxBundle const* pBundle);
__KolxBundle* KolxBundleCreate(__KolxURL const* pURL); // null when the folder is missing

// Called when a file of the bundle is missing: if none of this library's own files are installed, the log says so, once
void CheckLibraryFiles(__KolxBundle const* pBundle);
bool LibraryFilesAreMissed(); // whether the log has said so

// The caller releases the answer; null: missing. pExtension and pSubFolder may be null or empty.
__KolxURL* KolxBundleCopyResourceURL(__KolxBundle const* pBundle, char const* pName, char const* pExtension,
                                     char const* pSubFolder);
__KolxArray* KolxBundleCopyResourceURLs(__KolxBundle const* pBundle, char const* pExtension); // sorted by name
// pDefault null: answers the key for an unknown one
__KolxString* KolxBundleLocalizedText(__KolxBundle const* pBundle, char const* pKey, char const* pDefault);
void* KolxBundleFunction(__KolxBundle const* pBundle, char const* pName); // null when absent

// Texts by their keys. The caller releases the answer of the first function only.
__KolxString* VXCreateLocalizedKolxString(__KolxBundle const* pBundle, char const* pKey, char const* pComment);
__KolxString const* VXLocalizedKolxStringWithDefaultValue(char const* pKey, char const* pDefault,
                                                          __KolxBundle const* pBundle = KolxBundleLibrary());
__KolxString const* VXLocalizedKolxString(char const* pKey);
}
