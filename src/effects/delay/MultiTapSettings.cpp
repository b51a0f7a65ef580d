// Settings of the multi-tap delay: a head, the common parameters, and tagged blocks: one about the places, and one for
// each tap in use
#include "effects/delay/MultiTapDelayShell.h"
#include <cstring>

using C = CCTRLController;
using namespace MultiTap;

static constexpr uint32_t kInfoTag = 0x496E666F, kFirstTapTag = 0x54617041; // 'Info', 'TapA'
static constexpr long kHeader = sizeof(tSetHeader), kGlobals = kLegacyLevels - kSync + 1, kTapValues = kPitchOn;

namespace {
struct TBlock
{
    uint32_t m_uTag, m_uSize; // including these eight bytes
};
struct TInfoBlock
{
    TBlock m_Head;
    uint32_t m_auPans[4]; // edited and valid: stereo edited, surround edited, stereo valid, surround valid
};
struct TTapBlock
{
    TBlock m_Head;
    float m_afValues[kTapValues]; // from the time on
};
} // namespace

long CMultiTapDelayShell::OnGetSettings(void* pBuffer)
{
    if (!pBuffer) { // remembers the taps, because the setting that is written later must not be longer
        m_vSavedTaps.clear();
        for (long t = 0; t < kTaps; ++t)
            if (Position(Index(t, kUse)) > 0)
                m_vSavedTaps.push_back(t);
    }
    const long lSize =
        kHeader + 4 * kGlobals + long(sizeof(TInfoBlock)) + long(m_vSavedTaps.size() * sizeof(TTapBlock));
    if (!pBuffer)
        return lSize;
    auto* p = static_cast<char*>(pBuffer);
    const auto write = [&p](auto const& data) {
        std::memcpy(p, &data, sizeof data);
        p += sizeof data;
    };
    write(tSetHeader{ uint32_t(lSize), uint16_t(GetCurrentSettingsVersion()), 0, 0, uint32_t(kGlobals), 0x564F524E,
                      0x50505354, uint32_t(GetPlugInID()) });
    for (int i = kSync; i <= kLegacyLevels; ++i)
        write(CtrlValue(i));
    write(TInfoBlock{
        { kInfoTag, sizeof(TInfoBlock) },
        { m_Pans.m_bStereoEdited, m_Pans.m_bSurroundEdited, m_Pans.m_bStereoValid, m_Pans.m_bSurroundValid } });
    for (long t : m_vSavedTaps) {
        TTapBlock block = { { kFirstTapTag + uint32_t(t), sizeof(TTapBlock) }, {} };
        for (int i = 0; i < kTapValues; ++i)
            block.m_afValues[i] = CtrlValue(Index(t, i + kTime));
        write(block);
    }
    return lSize;
}

void CMultiTapDelayShell::LoadGlobals(std::vector<float> const& vValues, std::initializer_list<int> indices)
{
    for (int i : indices) {
        const size_t u = size_t(i - kSync);
        if (u >= vValues.size())
            SetToDefault(i, C::kModeReset);
        else if (i == kParamShown && vValues[u] == 1.0f && NumOutputChannels() == 1) // no pan there
            Set(i, 0.0f, C::kModeLoad);
        else
            Set(i, vValues[u], C::kModeLoad);
    }
}

// Blocks may be shorter or longer than ours; one that reaches beyond the data ends the search
template <class T> static bool FindBlock(char const*& p, char const* pEnd, uint32_t uTag, T& found)
{
    for (char const* pNext = p; pEnd - pNext >= long(sizeof(TBlock));) {
        TBlock head;
        std::memcpy(&head, pNext, sizeof head);
        if (head.m_uSize < sizeof head || long(head.m_uSize) > pEnd - pNext)
            return false;
        if (head.m_uTag == uTag) {
            std::memcpy(&found, pNext, std::min(size_t(head.m_uSize), sizeof found));
            p = pNext + head.m_uSize;
            return true;
        }
        pNext += head.m_uSize;
    }
    return false;
}

// The place in stereo for a direction in surround. Directions behind count as in front.
static float StereoPanOf(float fDirection)
{
    const float f = std::abs(fDirection), fFront = f < 135.0f ? std::min(f, 45.0f) : 180.0f - f;
    return std::copysign(fFront, fDirection) / 0.45f;
}

void CMultiTapDelayShell::LoadTap(long lTap, float const* pfValues, long lCount, bool bStereo, bool bSurround)
{
    const bool bSynced = Position(kSync) > 0;
    for (int i = kTime; i < kTime + lCount; ++i) {
        const bool bStereoPlace = i == kPan || i == kSpread,
                   bSurroundPlace = i == kDirection || i == kAngle || i == kRadius;
        if (i != (bSynced ? kTime : kGridPosition) && (bStereo || !bStereoPlace) && (bSurround || !bSurroundPlace))
            Set(Index(lTap, i), pfValues[i - kTime], C::kModeLoad);
    }
    const auto value = [&](int i) { return CtrlValue(Index(lTap, i)); };
    if (!bSurround) {
        Set(Index(lTap, kDirection), 0.45f * value(kPan), C::kModeLoad);
        Set(Index(lTap, kAngle), 1.8f * value(kSpread), C::kModeLoad);
        if (NumInputChannels() > 2)
            Set(Index(lTap, kRadius), 0.5f * std::abs(value(kPan)) + 0.4f * (100.0f - std::abs(value(kSpread))),
                C::kModeLoad);
        else
            SetToDefault(Index(lTap, kRadius), C::kModeLoad);
    }
    if (!bStereo) {
        const float fDirection = value(kDirection);
        Set(Index(lTap, kPan), StereoPanOf(fDirection), C::kModeLoad);
        Set(Index(lTap, kSpread), (std::abs(fDirection) > 90.0f ? -1.0f : 1.0f) * value(kAngle) / 1.8f, C::kModeLoad);
    }
}

bool CMultiTapDelayShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header))
        return false;
    std::vector<float> vGlobals(std::min(size_t(header.count), size_t(lSize - kHeader) / 4));
    char const *const pBytes = static_cast<char const*>(pBlob), *const pEnd = pBytes + lSize;
    std::memcpy(vGlobals.data(), pBytes + kHeader, 4 * vGlobals.size());
    const bool bOld = vGlobals.size() < size_t(kGlobals);
    LoadGlobals(vGlobals, { kSync, kGrid, kSwing, kFeedback, kDry, kWet, kParamShown, kLegacyLevels });

    char const* p = pBytes + kHeader + 4 * vGlobals.size();
    const bool bHasTaps = pEnd - p > 24;
    TInfoBlock info = { {}, { 1, 0, 1, 0 } };
    char const* pInfo = p;
    if (bHasTaps && FindBlock(pInfo, pEnd, kInfoTag, info))
        p = pInfo;
    m_Pans = { info.m_auPans[0] != 0, info.m_auPans[1] != 0, info.m_auPans[2] != 0, info.m_auPans[3] != 0 };
    const bool bStereo = IsSurround() || m_Pans.m_bStereoValid, bSurround = !IsSurround() || m_Pans.m_bSurroundValid;
    for (long t = 0; t < kTaps; ++t) {
        TTapBlock tap{};
        const bool bFound = bHasTaps && FindBlock(p, pEnd, kFirstTapTag + uint32_t(t), tap);
        if (bFound)
            LoadTap(t, tap.m_afValues, std::min(long(tap.m_Head.m_uSize - sizeof(TBlock)) / 4, kTapValues), bStereo,
                    bSurround);
        SetPosition(Index(t, kUse), bFound, C::kModeLoad);
    }
    m_Pans.m_bStereoValid = m_Pans.m_bStereoValid || !bStereo;
    m_Pans.m_bSurroundValid = m_Pans.m_bSurroundValid || !bSurround;
    LoadGlobals(vGlobals, { kFeedbackOn, kFeedbackTap, kDisplayedTap, kAutoZoom, kDisplayLeft, kZoom });
    if (lFlags == 0 && IsSurround() && bOld)
        Set(kLegacyLevels, 1.0f, C::kModeHost);

    if (bHasTaps) {
        if (lFlags & kLoadSound && !(lFlags & kLoadAsDefault))
            SetPosition(kAutoZoom, 1, C::kModeLoad);
        m_bZoomRestored = Position(kAutoZoom) > 0;
        m_bSettingRestored = m_bGraphRestored = true;
    }
    if (lFlags & kLoadAsDefault) {
        m_Pans.m_bStereoEdited = m_Pans.m_bSurroundEdited = false;
        (IsSurround() ? m_Pans.m_bStereoValid : m_Pans.m_bSurroundValid) = false;
    }
    ControllerChanged();
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    return true;
}
