// Settings: a header and one float per parameter. Plug-ins that store more append it or use the dictionary.
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/SongFiles.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>

// Turns the parameters into a block of bytes and back. GetSettings has the block written;
// SetSettings queues a block until the plug-in is set up, and after that LoadSetting checks it,
// brings it into native byte order and narrows m_uRestrictionMask to the part that the flags
// allow. OnSetSettings and ReadSetting then compare the block with the plug-in and hand each value
// to LoadValue. Each load must put the old mask back, because later loads take it as their
// starting point.
inline namespace vxdsp {

static constexpr uint32_t kMagic1 = 0x564F524E, kMagic2 = 0x50505354; // 'VORN', 'PPST'
static constexpr long kMaxSwapped = 1048576;
static constexpr long kSpareBytes = 4; // a host may hand over a little more than was written

static bool HoldsItsValues(tSetHeader const& header)
{
    // Calculated in 64 bits, because a count of 0x40000000 times 4 would be 0 in 32 bits and would
    // pass. With a header of 24 bytes, 10 values need a size of at least 64.
    return header.size >= sizeof header && sizeof header + 4 * uint64_t(header.count) <= header.size;
}

bool CPlugInShell::SwapSettingsHeader(unsigned char* pTo, unsigned char const* pFrom)
{
    // memmove, since source and target may be the same memory.
    std::memmove(pTo, pFrom, sizeof(tSetHeader));
    // Byte 6 is not 0 if the header has the other byte order. A single byte reads the same in both
    // orders, so it can be tested before swapping.
    if (!pTo[6])
        return false;
    static constexpr int kWidths[] = { 4, 2, 1, 1, 4, 4, 4, 4 };
    SwapData(pTo, kWidths, 8);
    // Marks the header as native, so that passing it through here again doesn't swap it back.
    pTo[6] = 0;
    return true;
}

void CPlugInShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    const long lHeader = long(sizeof(tSetHeader));
    // Only whole words of 4 bytes are handled: 6 bytes after the header give one word, and the
    // last 2 are not written to pTo.
    if (lSize > lHeader)
        PSwapCopyInt32(pTo + lHeader, pFrom + lHeader, (lSize - lHeader) / 4);
}

uint32_t CPlugInShell::GetPlugInIDFromSetting(void const* pBlob)
{
    tSetHeader header;
    // All bits set means that the block is null or has another format. No size is passed, so the
    // caller must make sure that a whole header is there.
    if (!pBlob)
        return ~0u;
    SwapSettingsHeader(reinterpret_cast<unsigned char*>(&header), static_cast<unsigned char const*>(pBlob));
    return header.magic1 == kMagic1 && header.magic2 == kMagic2 ? header.plugInID : ~0u;
}

bool CPlugInShell::CheckCompatibility(tSetHeader const& header)
{
    // Expects a header in native byte order, since the magic numbers are compared as they are.
    return CheckSettingVersion(short(header.version)) && header.magic1 == kMagic1 && header.magic2 == kMagic2 &&
           header.plugInID == uint32_t(GetPlugInID());
}

bool CPlugInShell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions)
{
    tSetHeader header;
    if (!pBlob || lSize < long(sizeof header))
        return false;
    SwapSettingsHeader(reinterpret_cast<unsigned char*>(&header), static_cast<unsigned char const*>(pBlob));
    return CheckCompatibility(header, pConversions);
}

bool CPlugInShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    // The size in the header must cover the values, and lSize must cover that size; only then does
    // an index below the count lie inside the block. On failure fValue keeps its content.
    if (!HoldsItsValues(header) || long(header.size) > lSize || !CheckCompatibility(header) || lIndex < 0 ||
        lIndex >= long(header.count))
        return false;
    // Copied by bytes, since the block may start at an address that doesn't suit a float. Index 3
    // lies 12 bytes after the header.
    std::memcpy(&fValue, static_cast<char const*>(pBlob) + sizeof header + 4 * lIndex, 4);
    return true;
}

CStoredSetting CPlugInShell::NewSetting(long lValues)
{
    const auto uVersion = uint16_t(GetCurrentSettingsVersion());
    // Seven bits, so that the number stays positive when OnSetSettings reads it as int8_t.
    const auto uSubType = uint8_t(GetPlugInSubID() & 127);
    return { { 0, uVersion, 0, uSubType, 0, kMagic1, kMagic2, uint32_t(GetPlugInID()) }, lValues };
}

CStoredSetting CPlugInShell::PlainSetting(float fNoParameter)
{
    CStoredSetting setting = NewSetting(GetNumSavedControllers());
    // Index 0 is no parameter and isn't filled here. If fNoParameter isn't 0, it marks the gaps in
    // the numbering; with 0, CtrlValue answers for them too.
    for (long i = 1; i < setting.Count(); ++i)
        setting.Set(i, fNoParameter != 0.0f && !GetController(int(i)) ? fNoParameter : CtrlValue(i));
    return setting;
}

long CPlugInShell::WriteSetting(void* pBuffer, CStoredSetting setting)
{
    // A host first calls without a buffer to learn the size, then again with one of that size. If
    // the setting still has this size, the newer values are written. If it has changed, the
    // measured setting is written, because the buffer was made for it.
    if (!pBuffer || (m_Measured && m_Measured->Size() == setting.Size()))
        m_Measured = std::move(setting);
    CStoredSetting const& written = m_Measured ? *m_Measured : setting; // some hosts never measure
    if (pBuffer)
        std::memcpy(pBuffer, written.Data(), size_t(written.Size()));
    return written.Size();
}

void CPlugInShell::LoadValue(long lIndex, float fValue)
{
    // An exact comparison works here, because the mark is stored and read back without any
    // calculation.
    if (fValue == CStoredSetting::kMissing)
        ResetControllerToDefaultValue(lIndex);
    else
        SetParam(lIndex, fValue, CCTRLController::kModeLoad);
}

long CPlugInShell::GetSettings(void* pBuffer, __KolxDictionary* pDictionary)
{
    CheckThread("GetSettings");
    if (!m_bSetUp) {
        if (!m_pWaitingSetting)
            return 0;
        // The order matters: the dictionary on top comes second and replaces equal keys of the
        // first.
        for (auto const& p : { m_pWaitingSetting, m_pWaitingDictionary })
            if (pDictionary && p && p->m_pDictionary)
                p->m_pDictionary->ForEach(
                    [=](void const* pKey, void const* pValue) { pDictionary->Set(pKey, pValue); });
        std::vector<char> const* const pBlob = m_pWaitingSetting->m_pBlob.get();
        if (pBuffer && pBlob)
            std::copy(pBlob->begin(), pBlob->end(), static_cast<char*>(pBuffer));
        return pBlob ? long(pBlob->size()) : 0;
    }
    const CHold hold(this);
    const long lSize = OnGetSettings(pBuffer, pDictionary);
    // Measuring alone leaves the mark, because nothing has been stored yet.
    if (pBuffer)
        SetSettingDirty(false);
    return lSize;
}

namespace {
// The parameters that a load may change, by the host's flags
struct TLoadScope
{
    uint64_t m_uMask; // CCTRLController::ERestriction
    bool m_bFull;
};
} // namespace
static TLoadScope ScopeOf(long lFlags, uint64_t uOldMask)
{
    using C = CCTRLController;
    using enum VXDSPPlugIn::ELoadFlags;
    // The first case that applies wins. No flags at all, or only kLoadWhole, means everything, and
    // so do kLoadAsDefault and kLoadUpdate whatever else is set. If nothing below applies either,
    // the mask in force stays.
    if (!(lFlags & ~kLoadWhole) || lFlags & (kLoadAsDefault | kLoadUpdate))
        return { C::kLoadsWhole, true };
    if (lFlags & kLoadPlayersPart)
        return { C::kLoadsPlayersPart, true };
    if (lFlags & kLoadSoundAndControllers)
        return { C::kLoadsSoundAndControllers, false };
    return { lFlags & kLoadSound ? uint64_t(C::kLoadsSound) : uOldMask, false };
}

static bool IsCutOff(void const* pBlob, long lSize)
{
    tSetHeader header;
    if (lSize < long(sizeof header))
        return true;
    CPlugInShell::SwapSettingsHeader(reinterpret_cast<unsigned char*>(&header),
                                     static_cast<unsigned char const*>(pBlob));
    return header.magic1 == kMagic1 && long(header.size) > lSize; // other formats tell their size elsewhere
}

long CPlugInShell::SetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    CheckThread("SetSettings");
    if (!pBlob && !pDictionary)
        return kErrSetting;
    if (!m_bSetUp) { // the setting waits for the set-up
        if (pBlob && lSize < 0)
            return kErrSetting;
        char const* const p = static_cast<char const*>(pBlob);
        // Copies the block and the dictionary, since the caller's memory need not outlast this
        // call. The copy is shared between the queue and the members that GetSettings reads.
        const auto pSetting = std::make_shared<TWaitingSetting const>(
            TWaitingSetting{ p ? std::make_unique<std::vector<char>>(p, p + lSize) : nullptr,
                             KolxAdopt(pDictionary ? __KolxDictionary::CreateMutableCopy(pDictionary) : nullptr) });
        const bool bWhole = ScopeOf(lFlags, m_uRestrictionMask).m_uMask == CCTRLController::kLoadsWhole;
        const bool bKnown = CheckCompatibility(pBlob, lSize, nullptr) || TakesNonPSTSettings(pBlob, lSize, pDictionary);
        const bool bFits = bKnown && !(pBlob && IsCutOff(pBlob, lSize)); // else the set-up will refuse it
        if (bWhole && bFits && pBlob)
            m_vWaiting.clear(); // this setting replaces everything that the waiting calls would set
        // Decides what GetSettings returns until the set-up. A load of just the player's part
        // doesn't count, and a setting that will be refused counts only if none is waiting yet.
        if ((bWhole || !(lFlags & kLoadPlayersPart)) && (bFits || !m_pWaitingSetting)) {
            // A dictionary alone leaves the rest of the waiting setting as it is
            const bool bOnTop = !pBlob && m_pWaitingSetting && m_pWaitingSetting->m_pBlob;
            m_pWaitingDictionary = bOnTop ? pSetting : nullptr;
            m_pWaitingSetting = bOnTop ? m_pWaitingSetting : pSetting;
        }
        // Calls this method again, so the queue must run only after m_bSetUp is true; otherwise
        // the call would put itself back into the queue.
        m_vWaiting.emplace_back([this, pSetting, lFlags] {
            std::vector<char> const* const pBytes = pSetting->m_pBlob.get();
            SetSettings(pBytes ? pBytes->data() : nullptr, pBytes ? long(pBytes->size()) : 0, lFlags,
                        pSetting->m_pDictionary.Get());
        });
        // Means accepted, not loaded. The status of the later load doesn't reach this caller.
        return 0;
    }
    m_bSettingChangedPending = false;
    OnSettingWillChange();
    long lStatus;
    try {
        // Ends with the try block, so the hold is over before OnSettingDidChange. Exceptions are
        // caught, so each OnSettingWillChange has its counterpart.
        const CHold hold(this);
        lStatus = LoadSetting(pBlob, lSize, lFlags, pDictionary);
    } catch (...) {
        lStatus = 1;
    }
    OnSettingDidChange();
    // Reads and clears the mark in one step, so that however many changes were noted during the
    // load, the host is told once.
    if (m_bSettingChangedPending.Exchange(false))
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    return lStatus;
}

// list: adds the files to vFiles, which may hold those of other plug-ins already, or replaces them
template <class F> static long ListForSong(std::vector<CFileRef>& vFiles, F const& list)
{
    const std::vector<CFileRef> vBefore = vFiles;
    const long lFiles = list();
    // Files up to the first difference from the old list were there before and aren't judged
    // again. If A, B becomes A, B, C, D, only C and D are checked; if D may not join, a count of 2
    // from list becomes 1.
    const auto itNew = std::mismatch(vFiles.begin(), vFiles.end(), vBefore.begin(), vBefore.end()).first;
    std::map<std::string, bool> known; // thousands of zones may play parts of one file, and the drive may be slow
    // Keeps the accepted files in their order and moves the refused ones to the end, where they
    // are cut off. MayJoinSong is asked once per path.
    const auto itOut = std::stable_partition(itNew, vFiles.end(), [&](CFileRef const& file) {
        const auto [it, bNew] = known.emplace(file.ExpandedPath(), true);
        if (bNew)
            it->second = MayJoinSong(file);
        return it->second;
    });
    const long lOut = vFiles.end() - itOut;
    vFiles.erase(itOut, vFiles.end());
    return lFiles - lOut;
}

long CPlugInShell::GetUsedFiles(std::vector<CFileRef>& vFiles)
{
    return ListForSong(vFiles, [&] { return OnGetUsedFiles(vFiles); });
}

long CPlugInShell::GetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    return ListForSong(vFiles, [&] { return OnGetUsedFiles(pSetting, vFiles); });
}

long CPlugInShell::SetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld, bool b)
{
    if (m_bSetUp)
        return OnSetUsedFiles(vNew, vOld, b);
    // Captures copies of both lists, because the references may be gone when the queue runs.
    m_vWaiting.emplace_back([=, this] { OnSetUsedFiles(vNew, vOld, b); });
    return 0;
}

static bool HasPlayersPart(CPlugInShell const& shell)
{
    for (int i = 1; i < shell.GetNumSavedControllers(); ++i)
        if (CCTRLController const* const p = shell.GetController(i);
            p && p->m_uRestrictionMask & CCTRLController::kLoadsPlayersPart)
            return true;
    return false;
}

long CPlugInShell::LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    const long lHeader = long(sizeof(tSetHeader));
    if (!pBlob || UsesNonPSTSettings())
        return OnSetNonPSTSettings(pBlob, lSize, lFlags, pDictionary);
    if (lSize < lHeader)
        return kErrSetting;

    tSetHeader header;
    // Lives until the end of the method, because pBlob points into it after swapping.
    std::vector<unsigned char> vSwapped;
    const bool bSwapped =
        SwapSettingsHeader(reinterpret_cast<unsigned char*>(&header), static_cast<unsigned char const*>(pBlob));
    // Tested before the sizes, since in another format those fields would have no meaning.
    if (header.magic1 != kMagic1)
        return OnSetNonPSTSettings(pBlob, lSize, lFlags, pDictionary);
    // A native block with a header size of 100 may arrive with 100 to 104 bytes, a swapped one
    // with exactly 100 and never with more than kMaxSwapped.
    if (!HoldsItsValues(header) || long(header.size) > lSize ||
        lSize > long(header.size) + (bSwapped ? 0 : kSpareBytes) || (bSwapped && lSize > kMaxSwapped))
        return kErrSetting;
    if (bSwapped) {
        vSwapped.resize(size_t(lSize));
        // The header is native already, so it is copied, and only the data behind it is swapped.
        std::memcpy(vSwapped.data(), &header, sizeof header);
        SwapSettingsData(vSwapped.data(), static_cast<unsigned char const*>(pBlob), lSize);
        pBlob = vSwapped.data();
    }

    // No flags means that ScopeOf chooses a load of everything.
    if (m_bSimplifyPlugInsForSXMobix)
        lFlags = 0;
    const uint64_t uOldMask = m_uRestrictionMask;
    const TLoadScope scope = ScopeOf(lFlags, uOldMask);
    // Returns before the mask is changed, so there is nothing to put back. A setting of another
    // plug-in is still reported as an error.
    if (scope.m_uMask == CCTRLController::kLoadsPlayersPart && !HasPlayersPart(*this))
        return CheckCompatibility(header) ? 0 : long(kErrSetting); // everything belongs to the sound, which stays
    m_uRestrictionMask = scope.m_uMask;
    long lStatus = kErrSetting;
    {
        const CSettingOperation operation(this);
        try {
            if (OnSetSettings(pBlob, lSize, lFlags, pDictionary))
                lStatus = 0;
            // Runs after the values have been loaded, so the new values become the presets.
            if (lFlags & kLoadAsDefault)
                for (long i = 1; i < GetNumSavedControllers(); ++i)
                    if (CCTRLController* p = ControllerAt(i); p && p->m_bLoadSetsPreset)
                        p->SetPresetValue(p->GetValue());
            if (!(lFlags & kLoadSoundAndControllers) && lFlags & (kLoadAsDefault | kLoadSound) && m_bIsOnBus)
                SetControlsForBusUsage();
        } catch (...) {
            lStatus = 1;
        }
        // Reached after success, refusal and exceptions alike, because the handler above lets
        // nothing through.
        m_uRestrictionMask = uOldMask;
        m_bFullSettingLoaded = m_bFullSettingLoaded || (scope.m_bFull && lStatus == 0);
    }
    if (lStatus == 0)
        m_bDirty = false;
    return lStatus;
}

bool CPlugInShell::OnSetSettings(void const* pBlob, long, long)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header))
        return false;
    // 0 on either side fits everything. A plug-in with the sub-identifier 3 takes settings with 0
    // and 3 and refuses 5.
    if (GetPlugInSubID() != 0 && header.subType != 0 && GetPlugInSubID() != int8_t(header.subType))
        return false;
    // At least one element, so that data() is a real address even if the count is 0. The copy also
    // gives ReadSetting floats that are properly aligned.
    std::vector<float> vValues(std::max(header.count, 1u));
    std::memcpy(vValues.data(), static_cast<char const*>(pBlob) + sizeof header, 4 * size_t(header.count));
    return ReadSetting(header, vValues.data());
}

bool CPlugInShell::ReadSetting(tSetHeader const& header, float const* pValues)
{
    const long lStored = long(header.count), lSaved = GetNumSavedControllers(), lCount = std::min(lStored, lSaved);

    // A variant (with a sub-identifier) takes only settings with at least four fifths of its fixed values
    const float fTolerance = m_fSameSettingTolerance;
    long lCompared = 0, lDifferent = 0;
    for (long i = 1; i < lCount; ++i) {
        CCTRLController const* p = ControllerAt(i);
        if (!NeedsFixedValueCheck(p))
            continue;
        const float fNow = p->GetValue(), fDifference = std::abs(pValues[i] - fNow);
        ++lCompared;
        // Equal means within the tolerance, either relative to the larger amount or absolute,
        // which helps near 0. With 0.01, the values 100 and 100.5 are equal, as are 0 and 0.005.
        // The negation makes a stored value that is not a number count as different.
        lDifferent +=
            !(fDifference <= fTolerance * std::max(std::abs(pValues[i]), std::abs(fNow)) || fDifference <= fTolerance);
    }
    // With 10 compared values, 2 may differ and 3 are too many; with none compared, the setting
    // passes. Refusing comes before the first change, so the current sound stays whole.
    if (0.2f * float(lCompared) < float(lDifferent) && GetPlugInSubID() != 0)
        return false;

    // Starts at 1 even if the setting holds no values, because index 0 is no parameter.
    for (long i = std::max(lStored, 1L); i < lSaved; ++i) // parameters that are newer than the setting
        ResetController(i, CCTRLController::kModeReset);
    std::vector<int> vFirst;
    GetSyncCtrlIDs(vFirst);
    // These controllers get their values before all others, and the loop below leaves them out so
    // that none is loaded twice. Identifiers at or above lCount have no stored value to load.
    for (int i : vFirst)
        if (i >= 0 && i < lCount)
            LoadValue(i, pValues[i]);
    for (long i = 1; i < lCount; ++i)
        if (std::find(vFirst.begin(), vFirst.end(), int(i)) == vFirst.end())
            LoadValue(i, pValues[i]);
    // Called once after the last value, when the parameters fit together again.
    ControllerChanged();
    return true;
}
}
