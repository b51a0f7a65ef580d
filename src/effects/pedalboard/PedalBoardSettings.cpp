// Settings: the board's parameters, then a chunk for each pedal with its own setting. Pedals of other boards' settings
// can be taken over.
#include "effects/pedalboard/PedalBoardShell.h"
#include "framework/FileError.h"
#include "platform/SystemServices.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

static constexpr uint32_t kPedalTag = 0x53426F78, kFullHost = 0x545A3039, kSmallHost = 0x53583039; // SBox TZ09 SX09

namespace {
struct TStoredPedal
{
    // The setting is a copy of the record's bytes behind a shared pointer, so it can outlast the
    // stored setting it came from.
    uint32_t m_uModule, m_uType;
    CPedalBoardShell::TSetting m_pSetting;
};
} // namespace

// Leaves out pedals whose settings are longer than their record. Fields that a short record lacks are 0.
static std::vector<TStoredPedal> PedalsOf(CStoredSetting const& setting)
{
    std::vector<TStoredPedal> vPedals;
    for (CChunkReader records = setting.Records(); records.FindNextChunk(kPedalTag);) {
        const auto uModule = uint32_t(records.ReadInt32());
        records.ReadInt32(); // its category
        // The type is read before the length, since the first declarator is complete before the
        // second begins. The order of all four reads has to match that in MakeSetting.
        const auto uType = uint32_t(records.ReadInt32()), uLength = uint32_t(records.ReadInt32());
        if (long(uLength) > records.GetBytesLeft())
            continue;
        unsigned char const* const p = records.GetReadPointer();
        vPedals.push_back({ uModule, uType, std::make_shared<std::vector<char>>(p, p + uLength) });
    }
    return vPedals;
}

CPedalBoardShell::TSetting CPedalBoardShell::SettingOf(CStompBoxBaseShell& pedal)
{
    // The first call, without a buffer, asks for the size and the second fills the buffer. A
    // negative answer counts as 0, as it would otherwise become an enormous size.
    std::vector<char> v(size_t(std::max(0L, pedal.GetSettings(nullptr, nullptr))));
    pedal.GetSettings(v.data(), nullptr);
    return std::make_shared<std::vector<char>>(std::move(v));
}

CStoredSetting CPedalBoardShell::MakeSetting()
{
    IdleUpdateStompBoxConfig(true); // pedals that were just put in are part of it
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    for (long m = 0; m < m_lSlots; ++m) {
        CStompBoxBaseShell* const pPedal = GetStompBoxForModuleSlot(m);
        // A pedal may still be in place although its type menu already says none; it is left out
        // then.
        if (!pPedal || GetStompboxTypeForModuleSlot(m) < 0)
            continue;
        // The pedal is asked for its type rather than the menu, because OnSetSettings shows a
        // secondary phaser as the primary one there.
        const ESBBaseStompBoxType eType = pPedal->GetStompBoxType();
        const TSetting pPedalSetting = SettingOf(*pPedal);
        setting.AddRecord(kPedalTag);
        setting.AddInt32(int32_t(m));
        setting.AddInt32(int32_t(CStompBoxFactory::GetCategoryForStompBoxType(eType)));
        setting.AddInt32(int32_t(eType));
        setting.AddInt32(int32_t(pPedalSetting->size()));
        setting.Add(pPedalSetting->data(), pPedalSetting->size());
    }
    // The closing record tells which kind of board wrote the setting. IsValidSetting looks for it
    // so that a simple host turns down settings from a full board.
    setting.AddRecord(m_bSimplifyPlugInsForSXMobix ? kSmallHost : kFullHost);
    return setting;
}

// Valid settings have no more pedals than this board has room for; in simple hosts they can't come from a full one.
// Only an import may contain unknown pedals, which it leaves out.
bool CPedalBoardShell::IsValidSetting(CStoredSetting const& setting, bool bImport)
{
    if (!CheckCompatibility(setting.Header()) || !setting.IsWhole())
        return false;
    const std::vector<TStoredPedal> vPedals = PedalsOf(setting);
    long lRegular = 0;
    for (TStoredPedal const& pedal : vPedals) {
        if (!bImport && !IsValidStompboxType(long(pedal.m_uType)))
            return false;
        // Splitters and mixers add 0, so ten regular pedals with a splitter and a mixer between
        // them still pass the limit below.
        lRegular += pedal.m_uType != uint32_t(eSBBaseTypeSplitter) && pedal.m_uType != uint32_t(eSBBaseTypeMixer);
    }
    return long(vPedals.size()) <= m_lSlots &&
           (m_bSimplifyPlugInsForSXMobix ? !setting.HasRecord(kFullHost) : lRegular <= 10);
}

void CPedalBoardShell::LoadController(CStoredSetting const& setting, int iID)
{
    // Parameters marked as not saved keep their present value, whatever the setting contains at
    // their place.
    if (C const* const p = GetController(iID); p && !p->CheckFlag(C::kFlagNotSaved))
        LoadValue(iID, setting.Get(iID));
}

bool CPedalBoardShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!IsValidSetting(setting, false))
        return false;
    if (GetRestrictionMask() == C::kLoadsPlayersPart) // the pedals belong to the sound
        return CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
    BroadcastNotification(kImportBegins, nullptr, false);
    // While this is set, ControlChange doesn't put splitters and mixers around slots that go to
    // bus B, as the setting brings its own, and AutomationCallback holds back its delay updates.
    m_bLoads = true;
    SetParam(kImportMode, 0.0f);
    for (int i = 1; i < GetNumSavedControllers(); ++i)
        LoadController(setting, i);
    // All modules are emptied first, because the records name just those that hold a pedal.
    for (long m = 0; m < m_lSlots; ++m)
        SetParam(Module(kModuleType, m), -1.0f);
    for (TStoredPedal const& pedal : PedalsOf(setting)) {
        // Records for modules this board lacks are passed over, such as module 7 on a board with
        // five.
        if (long(pedal.m_uModule) >= m_lSlots)
            continue;
        const auto eType = ESBBaseStompBoxType(pedal.m_uType);
        // The type menu gets the primary phaser type in place of the secondary one; the pedal's
        // setting is queued unchanged.
        SetParam(Module(kModuleType, pedal.m_uModule),
                 float(eType == eSBBaseTypePhaserSecondary ? eSBBaseTypePhaser : eType), C::kModeHost);
        EnqueueSetting(long(pedal.m_uModule), pedal.m_pSetting, false);
    }
    m_bRequested = true;
    // Has to run before the macros are loaded again: their targets are parameters of pedals, which
    // are put in here.
    IdleUpdateStompBoxConfig(lFlags & kLoadSound);
    for (int k = 0; k < kMacros; ++k) // their pedals are there now
        LoadController(setting, kMacroTarget + 2 * k);
    m_bLoads = false;
    BroadcastNotification(kImportChanged, nullptr, false);
    // Makes up for the updates held back during loading, once for the whole chain.
    UpdateProcessDelayForCompensation();
    return true;
}

// The settings of single pedals aren't swapped here, as they tell their byte order themselves
void CPedalBoardShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    const long lValues = std::min(long(sizeof(tSetHeader)) + 4 * long(ReadSetHeader(pTo).count), lSize);
    CPlugInShell::SwapSettingsData(pTo, pFrom, lValues);
    CopyAndSwapChunks(pTo + lValues, pFrom + lValues, lSize - lValues, [](CChunkSwapper& swapper, unsigned uTag, int) {
        // Swaps the four integers in front of a pedal's setting: module, category, type and
        // length.
        for (int i = 0; uTag == kPedalTag && i < 4; ++i)
            swapper.ReadAndSwapInt32();
    });
}

// Import

bool CPedalBoardShell::SettingImportFileDialog()
{
    if (m_bMustSuppressDialogs || !GetHost())
        return false;
    // A copy, so that m_Bank keeps naming the last imported file if the user cancels or the import
    // fails.
    CFileRef file = m_Bank;
    BroadcastNotification(kImportChanged, nullptr, false);
    if (!GetHost()->OpenFileDialog(4096, 32, "Select Import Setting", PreviewImport, this, &file)) {
        // Cancelling ends the preview, so the pool's own pedals show again. If nothing was ever
        // imported, import mode goes off too, as there would be nothing to drag.
        m_bPreview = false;
        if (ImportDataIsEmpty())
            SetParam(kImportMode, 0.0f);
        BroadcastNotification(kImportChanged, nullptr, false);
        return false;
    }
    if (!ImportSettings(ReadSettingFile(file), false)) {
        // ImportSettings also refuses when import mode was switched off in the meantime, which is
        // no fault of the file and gets no message.
        if (m_bImportMode)
            FileError(*this, file);
        return false;
    }
    m_Bank = file;
    BroadcastNotification(kImportChanged, nullptr, false);
    return true;
}

int CPedalBoardShell::PreviewImport(void* pContext, CFileRef* pFile, eAudioFileDialogFlags eFlags)
{
    constexpr int kStop = 16;
    // The dialog passes the board back as its context. Files that can't be imported change nothing
    // in the return value, which is 0 in every case.
    if (pContext && pFile && !(eFlags & kStop)) {
        auto& board = *static_cast<CPedalBoardShell*>(pContext);
        board.ImportSettings(board.ReadSettingFile(*pFile), true);
    }
    return 0;
}

CStoredSetting CPedalBoardShell::ReadSettingFile(CFileRef const& file)
{
    const std::vector<unsigned char> v = ReadWholeFile(file);
    return CStoredSetting::FromOutside(*this, v.data(), long(v.size()));
}

// Takes the pedals in the order of the other board's chain, without splitters and mixers
bool CPedalBoardShell::ImportSettings(CStoredSetting const& setting, bool bPreview)
{
    // Set before the checks, so that even a failed final import ends the preview.
    m_bPreview = bPreview;
    if (!IsValidSetting(setting, true) || !m_bImportMode)
        return false;
    BroadcastNotification(kImportBegins, nullptr, false);
    // Collected by module first, since the records know nothing of the order in the chain; the
    // slots' module choices bring that in below.
    std::array<TPoolEntry, kMaxSlots> aModules;
    for (TStoredPedal const& pedal : PedalsOf(setting)) {
        // Type 0 in a setting counts as the phaser.
        const auto eType = ESBBaseStompBoxType(pedal.m_uType == 0 ? uint32_t(eSBBaseTypePhaser) : pedal.m_uType);
        if (pedal.m_uModule < kMaxSlots && eType != eSBBaseTypeSplitter && eType != eSBBaseTypeMixer &&
            IsValidStompboxType(eType))
            aModules[pedal.m_uModule] = { eType, pedal.m_pSetting };
    }
    std::array<TPoolEntry, kPool> aPool;
    size_t uCount = 0;
    // If slot 0 chooses module 2 and slot 1 module 0, the pool starts with the pedals of modules 2
    // and 0. The comparison with Count ends the loop early for settings with fewer values.
    for (long s = 0; s < kMaxSlots && Slot(kSlotModule, s) < setting.Count() && uCount < aPool.size(); ++s) {
        const float fModule = setting.Get(Slot(kSlotModule, s));
        // The upper limit lies half a step below kMaxSlots, so the rounded index stays inside
        // aModules. Slots without a module hold -1 and fail the first test.
        if (fModule >= 0.0f && fModule < kMaxSlots - 0.5f && aModules[size_t(fModule + 0.5f)].m_eType > 0)
            aPool[uCount++] = aModules[size_t(fModule + 0.5f)];
    }
    // A preview changes the displayed types and leaves the pool with its settings alone, so
    // cancelling can return to it.
    if (!bPreview)
        m_aImportPool = aPool;
    for (size_t i = 0; i < aPool.size(); ++i)
        m_aePreview[i] = aPool[i].m_eType;
    BroadcastNotification(kImportChanged, nullptr, false);
    return true;
}

ESBBaseStompBoxType CPedalBoardShell::GetStompboxTypeForImportPoolSlot(long lPosition) const
{
    // Positions outside the pool give -1. During a preview the types come from the file chosen in
    // the dialog, otherwise from the imported pool.
    return lPosition < 0 || lPosition >= kPool ? ESBBaseStompBoxType(-1)
           : m_bPreview                        ? m_aePreview[size_t(lPosition)]
                                               : m_aImportPool[size_t(lPosition)].m_eType;
}

__KolxString* CPedalBoardShell::CopyImportSettingName() const
{
    return ImportDataIsEmpty() ? KolxStringCreate("- No Setting Loaded -") : m_Bank.CopyFileName();
}
}
