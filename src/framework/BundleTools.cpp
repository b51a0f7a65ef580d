/*
 * Chooses the bundle that resources come from, converts between file references and the old
 * fixed-size name record, and reads and writes property-list dictionaries. One override bundle is
 * shared behind s_OverrideMutex: GetCurrentBundle prefers it, and so does
 * SetFileRefToDataFileInBundle, which asks there, while VXDSPFrameworkBundle ignores it.
 */
#include "framework/BundleTools.h"
#include "platform/Clocks.h"
#include "platform/Forever.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cstring>
#include <mutex>

inline namespace vxdsp {

static std::mutex s_OverrideMutex;
static TForever<KolxRef<__KolxBundle>> s_pOverride;

__KolxBundle const* VXDSPFrameworkBundle() { return KolxBundleLibrary(); }
__KolxBundle const* VXDSPFrameworkBundleRef() { return KolxBundleLibrary(); }

void SetOverrideBundle(__KolxBundle* pBundle)
{
    const std::lock_guard<std::mutex> lock(s_OverrideMutex);
    *s_pOverride = KolxRef<__KolxBundle>(pBundle);
}

void VXDSPSetOverrideBundle(void* pBundle) { SetOverrideBundle(static_cast<__KolxBundle*>(pBundle)); }

__KolxBundle const* GetCurrentBundle()
{
    const std::lock_guard<std::mutex> lock(s_OverrideMutex);
    return *s_pOverride ? s_pOverride->Get() : KolxBundleLibrary();
}

bool SetFileRefToDataFileInBundle(CFileRef& file, char const* pName, char const* pExtension, char const* pSubFolder)
{
    const auto pURL = KolxAdopt(KolxBundleCopyResourceURL(GetCurrentBundle(), pName, pExtension, pSubFolder));
    return pURL && file.Set(pURL.Get()) && file.Exists();
}

bool ConvertToSpecFromRef(TFSSpec* pSpec, CFileRef const* pFile)
{
    // Room for 63 characters and the terminating zero; m_acName takes the same 63 without the
    // zero, since m_u8Length says where the name ends.
    char acName[64];
    if (!pFile->GetFileName(acName, sizeof acName))
        return false;
    *pSpec = {};
    pSpec->m_i16Volume = 32767;
    pSpec->m_i32Folder = -1;
    pSpec->m_u8Length = uint8_t(std::strlen(acName));
    std::memcpy(pSpec->m_acName, acName, pSpec->m_u8Length);
    return true;
}

bool ConvertToRefFromSpec(CFileRef* pFile, TFSSpec const* pSpec)
{
    // The length byte can hold up to 255 but the array has 63 characters: a stored 200 is cut to
    // 63, so the read stays within the record.
    const std::string sName(pSpec->m_acName, std::min<size_t>(pSpec->m_u8Length, sizeof pSpec->m_acName));
    const auto pName = KolxAdopt(KolxStringCreate(sName));
    return pName && pFile->Set(pName.Get(), kPosixPath, false);
}

int PlatformID(int) { return 0; }
uint64_t VXDSP_Microseconds() { return uint64_t(double(MonotonicTicksApprox()) * absTimeToNsFactor() * 0.001); }
void MySwapFunction(void*, long, unsigned char) {}

__KolxDictionary* KolxDictionaryTools::CreateDictionaryFromDisk(__KolxURL const* pURL)
{
    if (void const* p = KolxPListCreateFromFile(pURL, true)) {
        if (__KolxDictionary const* pDictionary = KolxCast<__KolxDictionary>(p))
            return const_cast<__KolxDictionary*>(pDictionary);
        // A list whose root is no dictionary, such as an array, is given up here, and the caller
        // gets a new empty dictionary as after a failed read.
        KolxRelease(p);
    }
    return __KolxDictionary::CreateMutable();
}

void KolxDictionaryTools::SaveDictionaryToDisk(__KolxDictionary const* pDictionary, __KolxURL const* pURL)
{
    if (pDictionary)
        KolxPListWriteFile(pDictionary, pURL, kPListXML);
}
}
