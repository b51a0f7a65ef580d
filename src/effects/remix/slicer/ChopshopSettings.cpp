// What settings keep of the beat slicer, and what its editor reads and sends
#include "effects/remix/slicer/ChopshopShell.h"
#include "effects/remix/slicer/PatternFile.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

inline namespace vxdsp {

using namespace Chopshop;

// Behind the values: a record that tells the format, and the patterns
static constexpr uint32_t kFormatTag = 0x30303031, kPatternsTag = 0x5054524E;
static constexpr char const* kPatternsKey = "patterns";

CStoredSetting ChopshopShell::MakeSetting()
{
    // Brings the patterns up to date with the song's turns before they are stored. Without an
    // engine there are none to follow.
    if (m_pFX)
        FollowSong(m_ToEngine.Count());
    // NaN marks a parameter without a stored value. OnSetSettings resets such a parameter to its
    // default.
    CStoredSetting setting = PlainSetting(std::numeric_limits<float>::quiet_NaN());
    setting.AddRecord(kFormatTag);
    // If no data can be made, the setting goes without this record, and OnSetSettings then reads
    // it as one that has plain values alone.
    if (const auto pData = KolxAdopt(KolxPListCreateData(MakePatternSettings().Get(), kPListBinary)))
        setting.AddRecord(kPatternsTag, pData->Bytes(), size_t(pData->Length()));
    return setting;
}

// The identity of a pattern that is none of the library's. It is always the same, because hosts compare settings by
// their bytes.
static std::string OwnUUID(int iPattern)
{
    char aText[40];
    // Pattern 3 gets 00000000-0000-4000-8000-000000000003. These 36 characters and the closing
    // zero fit into the 40.
    std::snprintf(aText, sizeof aText, "00000000-0000-4000-8000-%012d", iPattern);
    return aText;
}

// Ten entries, each with its pattern under its name
KolxRef<__KolxDictionary> ChopshopShell::MakePatternSettings()
{
    const auto pPatterns = KolxAdopt(__KolxArray::CreateMutable());
    // Slot 0 is off and isn't stored, so slot i stands at place i - 1. LoadPatterns counts the
    // same way.
    for (int i = 1; i < kNumPatterns; ++i) {
        Pattern const& pattern = m_aPatterns[i];
        const auto pEntry = KolxAdopt(__KolxDictionary::CreateMutable());
        // A library pattern keeps its identity, by which FindLibraryEntries finds it again after a
        // load.
        const std::string sUUID = pattern.m_sUUID.empty() ? OwnUUID(i) : pattern.m_sUUID;
        pEntry->Set(pattern.m_sName.c_str(), MakePatternDictionary(pattern, sUUID).Get());
        pPatterns->Append(pEntry.Get());
    }
    auto pSettings = KolxAdopt(__KolxDictionary::CreateMutable());
    pSettings->Set(kPatternsKey, pPatterns.Get());
    return pSettings;
}

void ChopshopShell::LoadPatterns(__KolxArray const& patterns)
{
    // Runs over the slots, not over the stored entries, so a short list leaves no old pattern
    // behind: a slot without an entry is read from a null dictionary.
    for (int i = 1; i < kNumPatterns; ++i) {
        auto const* const pEntry = KolxCast<__KolxDictionary>(patterns.At(i - 1));
        const bool bHas = pEntry && pEntry->Count() > 0;
        Pattern& pattern = m_aPatterns[i];
        // m_bRepaired gathers over the patterns whether one had to be repaired. SetValueForKey
        // picks it up later.
        pattern = ReadPattern(bHas ? KolxCast<__KolxDictionary>(pEntry->ValueAt(0)) : nullptr, &m_bRepaired);
        auto const* const pKey = bHas ? KolxCast<__KolxString>(pEntry->KeyAt(0)) : nullptr;
        // The name comes from the pattern itself, else from the entry's key, else from the slot's
        // number.
        if (pattern.m_sName.empty())
            pattern.m_sName = pKey && !pKey->Text().empty() ? pKey->Text() : "Pattern " + std::to_string(i);
    }
}

bool ChopshopShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;

    // Settings that can't be read change nothing
    KolxRef<KolxObject const> pTree;
    // Points into pTree, which stands outside the block below so that it lives until LoadPatterns
    // is done.
    __KolxArray const* pPatterns = nullptr;
    if (setting.HasRecord(kPatternsTag)) {
        const std::span<unsigned char const> record = setting.Record(kPatternsTag);
        pTree = ReadPList(record.data(), long(record.size()));
        auto const* const pSettings = KolxCast<__KolxDictionary>(pTree.Get());
        pPatterns = pSettings ? KolxCast<__KolxArray>(pSettings->Get(kPatternsKey)) : nullptr;
        // A record that can't be read refuses the setting before anything was changed. A setting
        // without the record goes on with its plain values.
        if (!pPatterns)
            return false;
    }

    const bool bStays = !(GetController(kLength)->m_uRestrictionMask & GetRestrictionMask()); // if the host wants it
    if (pPatterns && !bStays)
        LoadPatterns(*pPatterns);
    for (int i = 1; i < std::min(long(kNumSavedParams), setting.Count()); ++i) {
        C* const p = GetController(i);
        const bool bOfPattern = i == kLength || i == kDeclick; // fixed only while patterns are off
        // Length and de-click come from the patterns if the setting has them, and from the plain
        // values if not. Actions and the library's choice are both momentary and not saved, so
        // they are passed over; the view, which isn't momentary, is not.
        if (!p || (bOfPattern ? pPatterns != nullptr : p->CheckFlag(C::kFlagFixed)) ||
            (p->CheckFlag(C::kFlagNotSaved) && p->CheckFlag(C::kFlagMomentary)))
            continue;
        const float fValue = setting.Get(i);
        if (std::isnan(fValue))
            ResetControllerToDefaultValue(i);
        else
            p->SetValue(fValue, C::kModeLoad);
    }
    if (bStays)
        return true;
    m_bTurned = false;
    // -1 means that no action waits. 0 wouldn't do, as it stands for kSave in slot 0.
    m_iAction = -1;
    // The loop above has set kSlot by now, and ActivePattern below depends on m_iSlot.
    m_iSlot = int(CtrlValue(kSlot));
    // Without stored patterns, the plain values of length and de-click go into the selected one,
    // before ShowPattern shows it.
    if (!pPatterns && m_iSlot > 0) {
        ActivePattern().m_fLoopLength = CtrlValue(kLength);
        ActivePattern().m_fClickReduction = CtrlValue(kDeclick);
    }
    ShowNames();
    ShowPattern();
    ShowLibraryChoice();
    m_uKnownTurns = m_pFX->Turns(); // the turns until now were for the old patterns
    for (int i = 1; i < kNumPatterns; ++i)
        ForgetTurns(i);
    PatternChanged();
    return true;
}

// The patterns have no byte order
void ChopshopShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    const long lValues = std::min(long(sizeof(tSetHeader)) + 4 * long(ReadSetHeader(pTo).count), lSize);
    // The base class gets the header and the values of four bytes each: 302 values make 1208 bytes
    // behind the header. The limit to lSize keeps a count that is too large within the data.
    CPlugInShell::SwapSettingsData(pTo, pFrom, lValues);
    CopyAndSwapChunks(pTo + lValues, pFrom + lValues, lSize - lValues, [](CChunkSwapper&, unsigned, int) {});
}

// Hosts clean patterns after a load, and store the setting again when there was something to clean
static bool IsCleanKey(void const* pKey)
{
    auto const* const pText = KolxCast<__KolxString>(pKey);
    return pText && pText->Text() == "CleanPatterns";
}
void ChopshopShell::SetValueForKey(void const* pKey, void const* pValue)
{
    CPlugInShell::SetValueForKey(pKey, pValue);
    // The exchange clears m_bRepaired, so cleaning again without another repair in between reports
    // that there was nothing to do.
    if (IsCleanKey(pKey) && KolxBoolIsTrue(pValue))
        m_bCleaned = std::exchange(m_bRepaired, false);
}
void const* ChopshopShell::GetValueForKey(void const* pKey)
{
    return IsCleanKey(pKey) && m_bCleaned ? kKolxTrue : kKolxFalse;
}

// The editor

void const* ChopshopShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // Takes the slicer's properties as one unbroken range, with the graphs first and the two
    // sounds at its end. OnGetProperty needs the same order.
    return lID >= kPropInputTime && lID <= kPropOutputSound ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                            : CPlugInShell::GetPropertyInfo(pID);
}

void const* ChopshopShell::OnGetProperty(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kPropInputTime || lID > kPropOutputSound)
        return CPlugInShell::OnGetProperty(pID);
    VXPlugInUserDataCpp_Array answer;
    if (lID >= kPropInputSound) {
        // The answer is the address and the number of samples, not the samples. The memory still
        // belongs to m_Pictures, and the address means something within this process alone.
        std::vector<float> const& vSound =
            m_pFX->m_Pictures.Look(lID == kPropInputSound ? CLoopPictures::kInput : CLoopPictures::kOutput);
        answer.Append(KolxAdopt(KolxNumberWithLong(long(vSound.data()))).Get());
        answer.Append(KolxAdopt(KolxNumberWithLong(long(vSound.size()))).Get());
        return answer;
    }
    // Held while the graphs are made, as they are computed from the slices of the active pattern.
    const CHold hold(this);
    std::vector<Slice> const& vSlices = ActivePattern().m_vSlices;
    for (size_t i = 0; i < vSlices.size(); ++i) {
        // The distance from kPropInputTime is the kind of graph, so EGraph and the property
        // numbers have to run in the same order. The answer has one curve for each slice.
        const std::vector<float> vGraph = MakeGraph(vSlices, i, EGraph(lID - kPropInputTime));
        const auto pCurve = KolxAdopt(__KolxDictionary::CreateMutable());
        pCurve->Put("y", __KolxData::Create(vGraph.data(), long(vGraph.size() * sizeof(float))));
        answer.Append(pCurve.Get());
    }
    return answer;
}

void ChopshopShell::TellGraphs()
{
    if (NumPlugInUsers() == 0)
        return;
    const KolxReleaseScope scope;
    // Ends at kPropPan, because UserIdle reports the two sounds.
    for (long l = kPropInputTime; l <= kPropPan; ++l)
        BroadcastPropertyChange(MakePropertyID(l), nullptr, false);
}

void ChopshopShell::UserIdle()
{
    if (!m_pFX)
        return;
    if (!HasPlugInUser())
        return m_pFX->m_Pictures.StopDrawing();
    const KolxReleaseScope scope;
    const bool bProcesses = m_pFX->SecondsSinceProcess() < 0.1;
    // Clears the pictures once, when processing stops. If the last block was 0.05 seconds ago at
    // one call and 0.12 at the next, the second call clears them, and later calls find
    // m_bProcessed false already.
    if (std::exchange(m_bProcessed, bProcesses) && !bProcesses)
        m_pFX->m_Pictures.Clear();
    for (long l : { kPropInputSound, kPropOutputSound })
        BroadcastPropertyChange(MakePropertyID(l), nullptr, false);
}

void ChopshopShell::Notify(long lCode, void const* pData)
{
    if (lCode != kSplit && lCode != kMerge && lCode != kSaveAs && lCode != kRename && lCode != kReplace)
        return CPlugInShell::Notify(lCode, pData);
    const VXPlugInUserDataCpp_Dictionary values(pData);
    if (!values.IsValid() || !m_pFX)
        return;
    if (lCode == kSplit || lCode == kMerge) {
        if (m_iSlot == 0) // pattern 0 is off, and can't be changed
            return;
        TriggerFullSettingUndoStep();
        const CHold hold(this);
        // The song's turns go first, so that the change is made to the pattern that holds now.
        FollowSong(m_ToEngine.Count());
        // A split is given by a value, a merge by the number of a slice. If neither changes
        // anything, the pattern keeps its tie to the library, but ShowSlices still runs.
        if (lCode == kSplit ? Slices().SplitSlice(double(values.GetFloat("SliceValue")))
                            : Slices().MergeSlice(int(values.GetLong("SliceIndex")))) {
            ForgetLibraryPattern();
            PatternChanged();
        }
        return ShowSlices();
    }
    __KolxString const* const pName = values.GetString("Pattern");
    if (!pName || pName->Text().empty())
        return;
    const CHold hold(this);
    // A name that the user's library has already leads to a question first. The answer comes back
    // as kReplace, which passes this test and saves.
    if (lCode == kSaveAs && m_Library.m_User.Read() && m_Library.m_User.Find(pName->Text()))
        return BroadcastNotification(kAskReplace, pName, false);
    // Has to come before SavePattern, which stores the active pattern under the name it has then.
    RenamePattern(pName->Text());
    if (lCode != kRename)
        SavePattern();
}
}
