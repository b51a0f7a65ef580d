#include "framework/SettingChunks.h"
#include "instruments/larkspur/LarkspurShell.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cstring>

using namespace Larkspur;

using C = CCTRLController;

// Settings: the values of the parameters, and behind them chunks of a tag, their length and what they hold

static constexpr float kNoParameter = 1.0e30f;
static constexpr uint32_t kMarker = 0x58585846, kLegacyMarker = 0x56313161, kTable = 0x57545031, kOrder = 0x574D5031;
// Marks of other synthesizers' settings
static constexpr uint32_t kOthers[] = { 0x58585858, 0x58585859, 0x5858585A, 0x58585841, 0x58585842,
                                        0x58585843, 0x48535831, 0x58585844, 0x58585845 };
static constexpr long kChunkHead = 8, kHeader = long(sizeof(tSetHeader));

template <class T> static T ReadAt(void const* p, long lOffset)
{
    T value;
    std::memcpy(&value, static_cast<char const*>(p) + lOffset, sizeof value);
    return value;
}

// Finds the contents of a chunk; false: there is none
static bool FindChunk(unsigned char const* pChunks, long lBytes, uint32_t uTag, unsigned char const*& pBody,
                      long& lLength)
{
    for (long l = 0; l + kChunkHead <= lBytes;) {
        const long lChunk = ReadAt<int32_t>(pChunks, l + 4);
        if (lChunk < 1 || lChunk > lBytes - l)
            return false;
        if (ReadAt<uint32_t>(pChunks, l) == uTag) {
            pBody = pChunks + l + kChunkHead;
            lLength = std::max(lChunk - kChunkHead, 0L);
            return true;
        }
        l += lChunk;
    }
    return false;
}
static bool HasChunk(unsigned char const* pChunks, long lBytes, uint32_t uTag)
{
    unsigned char const* p;
    long l;
    return FindChunk(pChunks, lBytes, uTag, p, l);
}

long CLarkspurShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer)
        return WriteSetting(pBuffer, m_vSetting, [this] { OnGetSettings(nullptr); });
    const long lCount = GetNumSavedControllers();
    m_vSetting.resize(size_t(CPlugInShell::OnGetSettings(nullptr)));
    CPlugInShell::OnGetSettings(m_vSetting.data());
    for (long i = 1; i < lCount; ++i)
        if (!GetController(int(i)))
            std::memcpy(m_vSetting.data() + kHeader + 4 * i, &kNoParameter, 4);
    const auto append = [this](uint32_t uTag, void const* pBody, long lLength) {
        const int32_t aHead[] = { int32_t(uTag), int32_t(lLength + kChunkHead) };
        for (auto [p, n] : { std::pair<void const*, long>(aHead, kChunkHead), { pBody, lLength } })
            m_vSetting.insert(m_vSetting.end(), static_cast<char const*>(p), static_cast<char const*>(p) + n);
    };
    append(kMarker, nullptr, 0);
    if (!m_bSimplifyPlugInsForSXMobix) {
        if (m_pPlayed) // also while another one is being chosen: so undo brings it back
            if (const auto pList = KolxAdopt(KolxPListCreateData(m_pPlayed.Get(), kPListBinary)))
                append(kTable, pList->Bytes(), pList->Length());
        if (CtrlValue(kReversed) == 1.0f) {
            const int32_t iReversed = -1;
            append(kOrder, &iReversed, sizeof iReversed);
        }
    }
    const uint32_t uSize = uint32_t(m_vSetting.size());
    std::memcpy(m_vSetting.data(), &uSize, sizeof uSize);
    return long(uSize);
}

void CLarkspurShell::RestoreTable(unsigned char const* pChunks, long lBytes)
{
    if (m_pFinder) // what it finds was meant for the sound before
        m_pFinder->Cancel();
    unsigned char const* pBody = nullptr;
    long lLength = 0;
    float fSelected = kDefaultTable;
    TTable pTable;
    if (FindChunk(pChunks, lBytes, kTable, pBody, lLength)) {
        const auto pTree = ReadPList(pBody, lLength);
        pTable = TTable(KolxCast<__KolxDictionary>(pTree.Get()));
    }
    if (pTable) {
        fSelected = FindSameTable(pTable.Get());
        if (fSelected == float(kCustomTable))
            SetCustomTable(pTable);
    }
    PlayTable(pTable);
    SetParam(kWavetables, fSelected, C::kReport); // it plays already
    UpdateTableActions();
    m_bFromFile = false;
    const bool bReversed =
        FindChunk(pChunks, lBytes, kOrder, pBody, lLength) && lLength >= 4 && ReadAt<int32_t>(pBody, 0) == -1;
    SetParam(kReversed, bReversed, C::kModeLoad);
}

bool CLarkspurShell::OnSetSettings(void const* pBlob, long, long lFlags)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const long lCount = long(header.count), lValues = kHeader + 4 * lCount, lBytes = long(header.size) - lValues;
    if (!CheckCompatibility(header) || lBytes < kChunkHead)
        return false;
    auto const* const pChunks = static_cast<unsigned char const*>(pBlob) + lValues;
    const bool bLegacy = HasChunk(pChunks, lBytes, kLegacyMarker);
    if (!bLegacy && (!HasChunk(pChunks, lBytes, kMarker) ||
                     std::any_of(std::begin(kOthers), std::end(kOthers),
                                 [=](uint32_t uTag) { return HasChunk(pChunks, lBytes, uTag); })))
        return false;

    const auto stored = [=](long i) { return i < lCount ? ReadAt<float>(pBlob, kHeader + 4 * i) : kNoParameter; };
    if (!(lFlags & kLoadPlayersPart) && !m_bSimplifyPlugInsForSXMobix)
        RestoreTable(pChunks, lBytes);
    for (long i = 1; i < GetNumSavedControllers(); ++i) {
        C* const p = GetController(int(i));
        if (!p || (i < lCount && p->CheckFlag(C::kFlagFixed | C::kFlagNotSaved)))
            continue;
        if (const float f = stored(i); f != kNoParameter)
            p->SetValue(f, C::kModeLoad);
        else
            ResetControllerToDefaultValue(i);
    }
    if (bLegacy)
        ConvertLegacy(stored(213), stored(kUnison) != 0.0f);
    for (int i : { kLfoVia, kVibVia }) // "off" is no longer a source: the amount is 0 instead
        if (stored(i) == 0.0f)
            SetParam(i + 1, 0.0f, C::kModeLoad);
    ShowAutobend();
    ShowOscillator();
    m_bLoaded = true;
    ControllerChanged();
    return true;
}

// Older settings had one LFO, another glide, and no knobs for the spread
void CLarkspurShell::ConvertLegacy(float fOldGlideTime, bool bUnison)
{
    if (CtrlValue(kGlideOn) == 1.0f && CtrlValue(kGlideType) == 0.0f) {
        SetParam(kGlideMode, 2.0f);
        if (fOldGlideTime != kNoParameter)
            SetParam(kGlideTime, fOldGlideTime);
    }
    for (int i : { kLfoWave, kLfoSync, kLfoRate, kLfoVia, kLfoViaAmount })
        SetParam(i + kVibWave - kLfoWave, CtrlValue(i));
    SetParam(kSpread, bUnison ? 1.0f : 0.0f);
    SetParam(kVoiceDetune, bUnison ? 0.22f : 0.05f);
    if (CtrlValue(kAmpAttack) < 0.4f)
        SetParam(kAmpAttack, 0.4f, C::kModeLoad);
}
