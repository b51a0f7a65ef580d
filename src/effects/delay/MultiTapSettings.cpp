// Settings of the multi-tap delay: the common parameters, a record about the places, and one for each tap in use
#include "effects/delay/MultiTapDelayShell.h"

inline namespace vxdsp {

using C = CCTRLController;
using namespace MultiTap;

static constexpr uint32_t kInfoTag = 0x496E666F, kFirstTapTag = 0x54617041; // 'Info', 'TapA'
// What the record about the places says of those in surround. Their radius is an amount between equal layouts, a
// diversity from mono and stereo; older settings, and those of stereo tracks, don't say which.
enum ESurroundPlaces : uint32_t { kNoPlaces, kEitherRadius, kRadiusIsAmount, kRadiusIsDiversity };
static ESurroundPlaces RadiusOf(CPlugInShell const& shell)
{
    return shell.NumInputChannels() > 2 ? kRadiusIsAmount : kRadiusIsDiversity;
}
// Globals are stored by their distance from kSync and tap values by their distance from kTime. The
// order of the parameters is therefore part of the format: one inserted in between would shift the
// later ones in stored settings.
static constexpr long kGlobals = kLegacyLevels - kSync + 1, kTapValues = kPitchOn;

CStoredSetting CMultiTapDelayShell::MakeSetting()
{
    CStoredSetting setting = NewSetting(kGlobals);
    for (int i = 0; i < kGlobals; ++i)
        setting.Set(i, CtrlValue(kSync + i));
    setting.AddRecord(kInfoTag);
    for (bool b : { bool(m_Pans.m_bStereoEdited), bool(m_Pans.m_bSurroundEdited), m_Pans.m_bStereoValid })
        setting.AddInt32(b);
    setting.AddInt32(!m_Pans.m_bSurroundValid ? kNoPlaces : IsSurround() ? RadiusOf(*this) : kEitherRadius);
    for (long t = 0; t < kTaps; ++t) {
        // A tap that is off gets no record, and its absence is what switches the tap off in
        // OnSetSettings.
        if (Position(Index(t, kUse)) <= 0)
            continue;
        // The tag counts up with the tap: tap 2 gets 'TapC'.
        setting.AddRecord(kFirstTapTag + uint32_t(t));
        for (int i = 0; i < kTapValues; ++i)
            setting.AddFloat(CtrlValue(Index(t, kTime + i)));
    }
    return setting;
}

void CMultiTapDelayShell::LoadGlobals(CStoredSetting const& setting, std::initializer_list<int> indices)
{
    for (int i : indices) {
        const float fValue = setting.Get(i - kSync);
        // A setting that ends before this parameter leaves it at its default.
        if (i - kSync >= setting.Count())
            SetToDefault(i, C::kModeReset);
        else if (i == kParamShown && fValue == 1.0f && NumOutputChannels() == 1) // no pan there
            Set(i, 0.0f, C::kModeLoad);
        else
            Set(i, fValue, C::kModeLoad);
    }
}

// Reads the next record with this tag, which may be shorter or longer than a: the rest of a stays. Answers how many
// values it had for a; -1: there is no such record.
template <class T, size_t N> static long ReadRecord(CChunkReader& records, uint32_t uTag, T (&a)[N])
{
    if (!records.FindNextChunk(uTag) || records.GetBytesLeft() < 0)
        return -1;
    // Only whole values count, and no more than a can hold: 10 bytes left give 2 floats.
    const long lValues = std::min(records.GetBytesLeft() / long(sizeof(T)), long(N));
    records.ReadStruct(a, sizeof(T) * size_t(lValues));
    return lValues;
}

// The place in stereo for a direction in surround. Directions behind count as in front.
static float StereoPanOf(float fDirection)
{
    // The side is mirrored at 90 degrees and levels off at 45: 30 and 150 both give 66.7, and
    // everything from 45 to 135 gives 100. The sign of the direction is kept.
    const float f = std::abs(fDirection), fFront = f < 135.0f ? std::min(f, 45.0f) : 180.0f - f;
    return std::copysign(fFront, fDirection) / 0.45f;
}

void CMultiTapDelayShell::LoadTap(long lTap, float const* pfValues, long lCount, bool bStereo, bool bSurround)
{
    const bool bSynced = Position(kSync) > 0;
    for (int i = kTime; i < kTime + lCount; ++i) {
        const bool bStereoPlace = i == kPan || i == kSpread,
                   bSurroundPlace = i == kDirection || i == kAngle || i == kRadius;
        // Of time and grid position only the one that leads is loaded; the rules derive the other.
        // Places that the setting doesn't vouch for are skipped and worked out below.
        if (i != (bSynced ? kTime : kGridPosition) && (bStereo || !bStereoPlace) && (bSurround || !bSurroundPlace))
            Set(Index(lTap, i), pfValues[i - kTime], C::kModeLoad);
    }
    const auto value = [&](int i) { return CtrlValue(Index(lTap, i)); };
    // At most one of bStereo and bSurround is false, depending on the track, so neither conversion
    // starts from results of the other.
    if (!bSurround) {
        // Full pan of 100 becomes 45 degrees, and a full spread of 100 becomes an angle of 180.
        Set(Index(lTap, kDirection), 0.45f * value(kPan), C::kModeLoad);
        Set(Index(lTap, kAngle), 1.8f * value(kSpread), C::kModeLoad);
        // Pan 100 with spread 0 gives 50 + 40 = 90; pan 0 with spread 100 gives 0.
        if (NumInputChannels() > 2)
            Set(Index(lTap, kRadius), 0.5f * std::abs(value(kPan)) + 0.4f * (100.0f - std::abs(value(kSpread))),
                C::kModeLoad);
        else
            SetToDefault(Index(lTap, kRadius), C::kModeLoad);
    }
    if (!bStereo) {
        const float fDirection = value(kDirection);
        Set(Index(lTap, kPan), StereoPanOf(fDirection), C::kModeLoad);
        // A direction behind turns the spread negative: direction 150 with angle 90 becomes pan
        // 66.7 and spread -50.
        Set(Index(lTap, kSpread), (std::abs(fDirection) > 90.0f ? -1.0f : 1.0f) * value(kAngle) / 1.8f, C::kModeLoad);
    }
}

bool CMultiTapDelayShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;
    LoadGlobals(setting, { kSync, kGrid, kSwing, kFeedback, kDry, kWet, kParamShown, kLegacyLevels });

    uint32_t auPans[4] = { 1, 0, 1, 0 }; // of settings without their record
    constexpr long kInfoSize = 8 + long(sizeof auPans);
    // Without taps only the record about the places follows the globals, which is exactly
    // kInfoSize. Then nothing more is read, and all taps go off.
    const bool bHasTaps = lSize - long(sizeof(tSetHeader)) - 4 * setting.Count() > kInfoSize;
    CChunkReader records = setting.Records();
    if (bHasTaps)
        ReadRecord(records, kInfoTag, auPans);
    m_Pans = { auPans[0] != 0, auPans[1] != 0, auPans[2] != 0, auPans[3] != 0 };
    // The places of the track's own kind are derived if the setting lacks them. A radius stored
    // with the other meaning can't be converted and goes to its default.
    const bool bStereo = IsSurround() || m_Pans.m_bStereoValid, bSurround = !IsSurround() || m_Pans.m_bSurroundValid,
               bOtherRadius = IsSurround() && auPans[3] > kEitherRadius && auPans[3] != RadiusOf(*this);
    for (long t = 0; t < kTaps; ++t) {
        float afValues[kTapValues];
        const long lValues = bHasTaps ? ReadRecord(records, kFirstTapTag + uint32_t(t), afValues) : -1;
        if (lValues >= 0) {
            LoadTap(t, afValues, lValues, bStereo, bSurround);
            if (bOtherRadius)
                SetToDefault(Index(t, kRadius), C::kModeLoad);
        }
        // Comes after the tap's values, so that the rules find them complete when the tap goes on.
        SetPosition(Index(t, kUse), lValues >= 0, C::kModeLoad);
    }
    m_Pans.m_bStereoValid = m_Pans.m_bStereoValid || !bStereo;
    m_Pans.m_bSurroundValid = m_Pans.m_bSurroundValid || !bSurround;
    // These wait for the taps: each tap that comes on makes itself the displayed one, and the
    // feedback menu lists only taps in use.
    LoadGlobals(setting, { kFeedbackOn, kFeedbackTap, kDisplayedTap, kAutoZoom, kDisplayLeft, kZoom });
    // A setting with fewer globals lacks kLegacyLevels, the last of them, so LoadGlobals has just
    // put it at its default.
    if (lFlags == 0 && IsSurround() && setting.Count() < kGlobals)
        Set(kLegacyLevels, 1.0f, C::kModeHost);

    if (bHasTaps) {
        if (lFlags & kLoadSound && !(lFlags & kLoadAsDefault))
            SetPosition(kAutoZoom, 1, C::kModeLoad);
        m_bZoomRestored = Position(kAutoZoom) > 0;
        m_bSettingRestored = m_bGraphRestored = true;
    }
    // A default counts as unedited, and the places of the other kind of track are marked as not
    // valid, so they will be derived there.
    if (lFlags & kLoadAsDefault) {
        m_Pans.m_bStereoEdited = m_Pans.m_bSurroundEdited = false;
        (IsSurround() ? m_Pans.m_bStereoValid : m_Pans.m_bSurroundValid) = false;
    }
    ControllerChanged();
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    return true;
}
}
