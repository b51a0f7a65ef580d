/*
 * Keeps the preferences in memory and merges them with a file that others may write, too. The
 * first access loads the file into s_pValues. PrefsSet changes that dictionary at once and notes
 * the change in s_pChanges, and PrefsSynchronize reads the file again, applies the noted changes
 * and writes the result. One mutex guards all of this state, so nothing is saved until
 * PrefsSynchronize is called.
 */
#include "platform/Preferences.h"
#include "platform/Forever.h"
#include "platform/PlatformConfig.h"
#include "platform/PropertyLists.h"
#include <strings.h>
#include <filesystem>
#include <mutex>

inline namespace vxdsp {

static std::mutex s_Mutex;
static TForever<KolxRef<__KolxDictionary>> s_Values, s_Changes;
static constinit auto &s_pValues = *s_Values, &s_pChanges = *s_Changes; // a kKolxNull among the changes removes its key
static bool s_bMemory;

static std::string StorePath() { return HostDataFolder() + "/Preferences.plist"; }

// Call it with s_Mutex held. It replaces all values, including unsaved ones, which then exist only
// in s_pChanges.
static void Load()
{
    const auto pStored = KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromPath(StorePath(), true)));
    s_pValues = KolxAdopt(__KolxDictionary::CreateMutableCopy(KolxCast<__KolxDictionary>(pStored.Get())));
}

static void const* CopyLocked(char const* pKey)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    if (!s_pValues)
        Load();
    // Retained while the lock is held, because a PrefsSet on another thread could release the
    // value right after it.
    return KolxRetain(s_pValues->Get(pKey));
}

void const* PrefsCopyValue(char const* pKey) { return CopyLocked(pKey); }

bool PrefsGetBool(char const* pKey, bool& bExists)
{
    const auto pValue = KolxAdopt(static_cast<KolxObject const*>(CopyLocked(pKey)));
    __KolxString const* pText = KolxCast<__KolxString>(pValue.Get());
    const bool bYes = pText && strcasecmp(pText->Text().c_str(), "yes") == 0;
    // The case of the letters doesn't matter: "YES" exists and is true, "no" exists and is false,
    // "maybe" doesn't exist.
    bExists = KolxTypeOf(pValue.Get()) == KolxType::Boolean || bYes ||
              (pText && strcasecmp(pText->Text().c_str(), "no") == 0);
    return bYes || KolxBoolIsTrue(pValue.Get());
}

double PrefsGetDouble(char const* pKey, bool& bExists)
{
    const auto pValue = KolxAdopt(static_cast<KolxObject const*>(CopyLocked(pKey)));
    bExists = KolxTypeOf(pValue.Get()) == KolxType::Number;
    return bExists ? DoubleFromKolxNumber(pValue.Get()) : 0.0;
}

long PrefsGetInt(char const* pKey, bool& bExists)
{
    const auto pValue = KolxAdopt(static_cast<KolxObject const*>(CopyLocked(pKey)));
    bExists = KolxTypeOf(pValue.Get()) == KolxType::Number;
    return bExists ? LongFromKolxNumber(pValue.Get()) : 0;
}

void PrefsSet(char const* pKey, void const* pValue)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    if (!s_pValues)
        Load();
    if (!s_pChanges)
        s_pChanges = KolxAdopt(__KolxDictionary::CreateMutable());
    s_pValues->Set(pKey, pValue);
    // A removal has to be noted as well, or the next Load would bring the key back from the file.
    s_pChanges->Set(pKey, pValue ? pValue : kKolxNull);
}

bool PrefsSynchronize()
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    if (s_bMemory)
        return true;
    // Reading first keeps what others have saved meanwhile; for a key that both have changed, ours
    // wins.
    Load();
    if (!s_pChanges)
        return true;
    s_pChanges->ForEach(
        [](void const* pKey, void const* pValue) { s_pValues->Set(pKey, pValue == kKolxNull ? nullptr : pValue); });
    std::error_code error;
    // An error is not examined here, since the write below fails then.
    std::filesystem::create_directories(HostDataFolder(), error);
    if (!KolxPListWritePath(s_pValues.Get(), StorePath(), kPListXML))
        return false; // the changes are kept for the next try
    s_pChanges = nullptr;
    return true;
}

void PrefsUseMemoryStore()
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    s_bMemory = true;
    // A dictionary that exists, though empty, keeps the other functions from loading the file.
    s_pValues = KolxAdopt(__KolxDictionary::CreateMutable());
    s_pChanges = nullptr;
}
}
