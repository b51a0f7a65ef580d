// Settings: the board's parameters, then a chunk for each pedal with its own setting. Pedals of other boards' settings
// can be taken over.
#include "effects/pedalboard/PedalBoardShell.h"
#include "framework/FileError.h"
#include "framework/SettingChunks.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstring>

using C = CCTRLController;

static constexpr uint32_t kPedalChunk = 0x53426F78, kFullHost = 0x545A3039, kSmallHost = 0x53583039; // SBox TZ09 SX09
static constexpr float kNoValue = 1e30f; // stored for parameters that the board doesn't have

namespace {
struct TPedalChunk
{
    uint32_t tag, size;
    uint32_t module, category, type, length; // the pedal's setting follows
};
} // namespace
static_assert(sizeof(TPedalChunk) == 24);

static long ChunksBegin(tSetHeader const& header) { return long(sizeof header) + 4 * long(header.count); }

// Calls f(chunk, its first byte) for each chunk until one is damaged. Fields that a short chunk lacks are 0.
template <class F> static void ForEachChunk(void const* pBlob, F&& f)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const char* const pBytes = static_cast<const char*>(pBlob);
    for (long i = ChunksBegin(header), lEnd = long(header.size); i + 8 <= lEnd;) {
        TPedalChunk chunk{};
        std::memcpy(&chunk, pBytes + i, 8);
        if (chunk.size < 8 || long(chunk.size) > lEnd - i)
            return;
        std::memcpy(&chunk, pBytes + i, std::min(size_t(chunk.size) / 4 * 4, sizeof chunk)); // whole fields
        if (chunk.tag != kPedalChunk || chunk.size < sizeof chunk || chunk.length <= chunk.size - sizeof chunk)
            f(chunk, pBytes + i);
        i += long(chunk.size);
    }
}

static CPedalBoardShell::TSetting SettingIn(TPedalChunk const& chunk, const char* pChunk)
{
    return std::make_shared<std::vector<char>>(pChunk + std::min(size_t(chunk.size), sizeof chunk),
                                               pChunk + std::min(size_t(chunk.size), sizeof chunk) + chunk.length);
}

long CPedalBoardShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer)
        return WriteSetting(pBuffer, m_vSetting, [this] { OnGetSettings(nullptr); });
    IdleUpdateStompBoxConfig(true); // pedals that were just put in are part of it
    m_vSetting.assign(size_t(CPlugInShell::OnGetSettings(nullptr)), 0);
    CPlugInShell::OnGetSettings(m_vSetting.data());
    for (int i = 1; i < GetNumSavedControllers(); ++i)
        if (!GetController(i))
            std::memcpy(m_vSetting.data() + sizeof(tSetHeader) + 4 * i, &kNoValue, 4);
    const auto append = [this](void const* p, size_t u) {
        m_vSetting.insert(m_vSetting.end(), static_cast<const char*>(p), static_cast<const char*>(p) + u);
    };
    for (long m = 0; m < m_lSlots; ++m) {
        CStompBoxBaseShell* const pPedal = GetStompBoxForModuleSlot(m);
        if (!pPedal || GetStompboxTypeForModuleSlot(m) < 0)
            continue;
        std::vector<char> v(size_t(std::max(0L, pPedal->GetSettings(nullptr, nullptr))));
        v.resize(size_t(std::max(0L, pPedal->GetSettings(v.data(), nullptr))));
        const ESBBaseStompBoxType eType = pPedal->GetStompBoxType();
        const TPedalChunk chunk = { kPedalChunk,     uint32_t(sizeof chunk + v.size()),
                                    uint32_t(m),     uint32_t(CStompBoxFactory::GetCategoryForStompBoxType(eType)),
                                    uint32_t(eType), uint32_t(v.size()) };
        append(&chunk, sizeof chunk);
        append(v.data(), v.size());
    }
    const uint32_t auEnd[2] = { m_bSimplifyPlugInsForSXMobix ? kSmallHost : kFullHost, 8 };
    append(auEnd, sizeof auEnd);
    const uint32_t uSize = uint32_t(m_vSetting.size());
    std::memcpy(m_vSetting.data(), &uSize, 4);
    return long(uSize);
}

// Valid settings have no more pedals than this board has room for; in simple hosts they can't come from a full one.
// Only an import may contain unknown pedals, which it leaves out.
bool CPedalBoardShell::IsValidSetting(void const* pBlob, long lSize, bool bImport) const
{
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!const_cast<CPedalBoardShell*>(this)->CheckCompatibility(header) || long(header.size) > lSize ||
        ChunksBegin(header) > long(header.size))
        return false;
    long lPedals = 0, lRegular = 0;
    bool bKnown = true, bFull = false;
    ForEachChunk(pBlob, [&](TPedalChunk const& chunk, const char*) {
        bFull = bFull || chunk.tag == kFullHost;
        if (chunk.tag != kPedalChunk)
            return;
        ++lPedals;
        lRegular += chunk.type != uint32_t(eSBBaseTypeSplitter) && chunk.type != uint32_t(eSBBaseTypeMixer);
        bKnown = bKnown && (bImport || IsValidStompboxType(long(chunk.type)));
    });
    return bKnown && lPedals <= m_lSlots && (m_bSimplifyPlugInsForSXMobix ? !bFull : lRegular <= 10);
}

void CPedalBoardShell::LoadController(int iID, float fValue)
{
    C* const p = GetController(iID);
    if (!p || p->CheckFlag(C::kFlagNotSaved))
        return;
    if (fValue == kNoValue)
        ResetControllerToDefaultValue(iID);
    else
        p->SetValue(fValue, C::kModeLoad);
}

bool CPedalBoardShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    if (!IsValidSetting(pBlob, lSize, false))
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    std::vector<float> vValues(size_t(GetNumSavedControllers()), kNoValue);
    std::memcpy(vValues.data(), static_cast<const char*>(pBlob) + sizeof header,
                4 * std::min(size_t(header.count), vValues.size()));
    BroadcastNotification(kImportBegins, nullptr, false);
    m_bLoads = true;
    SetParam(kImportMode, 0.0f);
    for (int i = 1; i < int(vValues.size()); ++i)
        LoadController(i, vValues[size_t(i)]);
    for (long m = 0; m < m_lSlots; ++m)
        SetParam(Module(kModuleType, m), -1.0f);
    ForEachChunk(pBlob, [this](TPedalChunk const& chunk, const char* pChunk) {
        if (chunk.tag != kPedalChunk || long(chunk.module) >= m_lSlots)
            return;
        const auto eType = ESBBaseStompBoxType(chunk.type);
        SetParam(Module(kModuleType, chunk.module),
                 float(eType == eSBBaseTypePhaserSecondary ? eSBBaseTypePhaser : eType), C::kModeHost);
        EnqueueSetting(long(chunk.module), SettingIn(chunk, pChunk), false);
    });
    m_bRequested = true;
    IdleUpdateStompBoxConfig(lFlags & kLoadSound);
    for (int k = 0; k < kMacros; ++k) // their pedals are there now
        LoadController(kMacroTarget + 2 * k, vValues[size_t(kMacroTarget + 2 * k)]);
    m_bLoads = false;
    BroadcastNotification(kImportChanged, nullptr, false);
    UpdateProcessDelayForCompensation();
    return true;
}

// The settings of single pedals aren't swapped here, as they tell their byte order themselves
void CPedalBoardShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    const tSetHeader header = ReadSetHeader(pTo);
    const long lChunks = ChunksBegin(header);
    if (lChunks > lSize)
        return;
    PSwapCopyInt32(pTo + sizeof header, pFrom + sizeof header, long(header.count));
    std::memmove(pTo + lChunks, pFrom + lChunks, size_t(lSize - lChunks));
    for (long i = lChunks; i + 8 <= lSize;) {
        PSwapCopyInt32(pTo + i, pTo + i, 2);
        TPedalChunk chunk{};
        std::memcpy(&chunk, pTo + i, 8);
        if (chunk.size < 8 || long(chunk.size) > lSize - i)
            return;
        if (chunk.tag == kPedalChunk)
            PSwapCopyInt32(pTo + i + 8, pTo + i + 8, long(std::min(size_t(chunk.size), sizeof chunk) - 8) / 4);
        i += long(chunk.size);
    }
}

// Import

bool CPedalBoardShell::SettingImportFileDialog()
{
    if (m_bMustSuppressDialogs || !GetHost())
        return false;
    CFileRef file = m_Bank;
    BroadcastNotification(kImportChanged, nullptr, false);
    if (!GetHost()->OpenFileDialog(4096, 32, "Select Import Setting", PreviewImport, this, &file)) {
        m_bPreview = false;
        if (ImportDataIsEmpty())
            SetParam(kImportMode, 0.0f);
        BroadcastNotification(kImportChanged, nullptr, false);
        return false;
    }
    const std::vector<unsigned char> vSetting = ReadSettingFile(file);
    if (!ImportSettings(vSetting.data(), long(vSetting.size()), false)) {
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
    constexpr int kPreview = 1 << 4;
    if (pContext && pFile && eFlags & kPreview) {
        auto& board = *static_cast<CPedalBoardShell*>(pContext);
        const std::vector<unsigned char> vSetting = board.ReadSettingFile(*pFile);
        board.ImportSettings(vSetting.data(), long(vSetting.size()), true);
    }
    return 0;
}

// In this machine's byte order; empty when it can't be read
std::vector<unsigned char> CPedalBoardShell::ReadSettingFile(CFileRef const& file)
{
    std::vector<unsigned char> v = ReadWholeFile(file);
    if (v.size() < sizeof(tSetHeader))
        return {};
    if (SwapSettingsHeader(v.data(), v.data()))
        SwapSettingsData(v.data(), v.data(), long(v.size()));
    return v;
}

// Takes the pedals in the order of the other board's chain, without splitters and mixers
bool CPedalBoardShell::ImportSettings(void const* pBlob, long lSize, bool bPreview)
{
    m_bPreview = bPreview;
    if (!IsValidSetting(pBlob, lSize, true) || !m_bImportMode)
        return false;
    BroadcastNotification(kImportBegins, nullptr, false);
    std::array<TPoolEntry, kMaxSlots> aModules;
    ForEachChunk(pBlob, [&](TPedalChunk const& chunk, const char* pChunk) {
        const auto eType = ESBBaseStompBoxType(chunk.type == 0 ? uint32_t(eSBBaseTypePhaser) : chunk.type);
        if (chunk.tag == kPedalChunk && chunk.module < kMaxSlots && eType != eSBBaseTypeSplitter &&
            eType != eSBBaseTypeMixer && IsValidStompboxType(eType))
            aModules[chunk.module] = { eType, SettingIn(chunk, pChunk) };
    });
    const tSetHeader header = ReadSetHeader(pBlob);
    std::array<TPoolEntry, kPool> aPool;
    size_t uCount = 0;
    for (long s = 0; s < kMaxSlots && Slot(kSlotModule, s) < int(header.count) && uCount < aPool.size(); ++s) {
        float fModule = -1.0f;
        std::memcpy(&fModule, static_cast<const char*>(pBlob) + sizeof header + 4 * Slot(kSlotModule, s), 4);
        if (fModule >= 0.0f && fModule < kMaxSlots - 0.5f && aModules[size_t(fModule + 0.5f)].m_eType > 0)
            aPool[uCount++] = aModules[size_t(fModule + 0.5f)];
    }
    if (!bPreview)
        m_aImportPool = aPool;
    for (size_t i = 0; i < aPool.size(); ++i)
        m_aePreview[i] = aPool[i].m_eType;
    BroadcastNotification(kImportChanged, nullptr, false);
    return true;
}

ESBBaseStompBoxType CPedalBoardShell::GetStompboxTypeForImportPoolSlot(long lPosition) const
{
    return lPosition < 0 || lPosition >= kPool ? ESBBaseStompBoxType(-1)
           : m_bPreview                        ? m_aePreview[size_t(lPosition)]
                                               : m_aImportPool[size_t(lPosition)].m_eType;
}

__KolxString* CPedalBoardShell::CopyImportSettingName() const
{
    return ImportDataIsEmpty() ? KolxStringCreate("- No Setting Loaded -") : m_Bank.CopyFileName();
}
