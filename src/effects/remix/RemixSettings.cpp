// Settings of Tumble FX, also those of older versions and from other hosts
#include "effects/remix/LiveRemixerShell.h"
#include "framework/Archiver.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

using namespace Tumble;

// OnSetSettings looks the pads' state up under this key, and SetValueForKey compares keys with it
// by content. It is not freed.
__KolxString const* const kTumbleFxState = new __KolxString("QuiltworkTumbleFxState");

// Parameters that had other numbers
static constexpr struct
{
    // Automation moves from m_lOld to m_lNew, so 457 becomes kPlayedFilterCutoff, which is 2001.
    long m_lOld, m_lNew;
} kLegacyParams[] = { { 456, kPlayedFilterOn },      { 457, kPlayedFilterCutoff }, { 458, kPlayedFilterResonance },
                      { 459, kPlayedWobbleOn },      { 460, kPlayedWobbleRate },   { 461, kPlayedWobbleDepth },
                      { 462, kPlayedOrbitOn },       { 463, kPlayedOrbitRate },    { 464, kPlayedOrbitDepth },
                      { 465, kPlayedRepeaterOn },    { 466, kPlayedRepeaterRate }, { 467, kPlayedRepeaterMix },
                      { 468, kPlayedReverbOn },      { 469, kPlayedReverbTime },   { 470, kPlayedReverbMix },
                      { 471, kPlayedDelayOn },       { 472, kPlayedDelayRate },    { 473, kPlayedDelayFeedback },
                      { 289, kPlayedGaterRate },     { 290, kPlayedGaterOn },      { 291, kPlayedDownsamplerFrequency },
                      { 292, kPlayedDownsamplerOn }, { 293, kPlayedReverseRate },  { 294, kPlayedReverseOn },
                      { 295, kPlayedScratcherRate }, { 296, kPlayedScratcherOn },  { 297, kPlayedTapeStopSpeed },
                      { 298, kPlayedTapeStopOn } };

bool CLiveRemixerShell::CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions)
{
    // Every old number is announced here, and ConvertLegacyAutomation later translates its events.
    // Without a list to fill, only the header is checked.
    if (pConversions && !GlobalIsSkiffleMobix())
        for (auto const& param : kLegacyParams)
            pConversions->push_back({ param.m_lOld, 127, true, true });
    return CPlugInShell::CheckCompatibility(header);
}

bool CLiveRemixerShell::ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn,
                                                std::vector<TConvertAutoEvent>& vOut, void const*, long)
{
    // Works on a copy, because number and position may change. Events whose number isn't in the
    // table pass through as they are, and the order stays.
    for (TConvertAutoEvent event : vIn) {
        for (auto const& param : kLegacyParams)
            if (param.m_lOld == event.index) {
                event.index = param.m_lNew;
                // Touches are only on or off: position 5 becomes 1, and everything below 1 becomes
                // 0.
                if (IsTouch(event.index))
                    event.position = event.position >= 1;
                break;
            }
        vOut.push_back(event);
    }
    return true;
}

// Behind the header: an archive with the state of the pads' effects, and the values
CStoredSetting CLiveRemixerShell::MakeSetting()
{
    const CStoredSetting plain = PlainSetting();
    CArchiver archiver(1);
    // OnSetSettings reads the rows in this same order and skips the same missing ones. Whoever
    // changes one side has to change the other, or all that follows in the archive is misread.
    for (auto const& pRow : m_apPadRows)
        if (pRow)
            pRow->StoreInArchiver(archiver);
    // The values have to stay last, since GetValueFromSetting counts back from the end to find
    // one. Touches are written as 0, so that no saved setting holds a pad or a fader down.
    for (long i = 0; i < plain.Count(); ++i)
        archiver << (IsTouch(i) ? 0.0f : plain.Get(i));
    std::vector<char> vArchive;
    archiver.CreateData(vArchive);

    CStoredSetting setting;
    setting.SetHeader(plain.Header()); // it counts the values in the archive
    setting.Append(vArchive.data(), vArchive.size());
    return setting;
}

// An archive knows its byte order itself
void CLiveRemixerShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    const long lHeader = long(sizeof(tSetHeader));
    // The version comes from the destination, so the caller must have put the header there
    // already, in native byte order. Version 1 is plain values, which the base class swaps; later
    // bodies are copied as they are. The two buffers may overlap.
    if (ReadSetHeader(pTo).version == 1)
        CPlugInShell::SwapSettingsData(pTo, pFrom, lSize);
    else if (lSize > lHeader)
        std::memmove(pTo + lHeader, pFrom + lHeader, size_t(lSize - lHeader));
}

// The values stand last
bool CLiveRemixerShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    if (!CPlugInShell::GetValueFromSetting(pBlob, lSize, lIndex, fValue))
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    // The base class reads as if the values followed the header, which is true of version 1 only.
    // In an archive they end the blob: with 100 values, number 98 begins 4 * (100 - 98) = 8 bytes
    // before the end.
    if (header.version != 1)
        std::memcpy(&fValue, static_cast<char const*>(pBlob) + header.size - 4 * (long(header.count) - lIndex), 4);
    return true;
}

bool CLiveRemixerShell::OnSetSettings(void const* pBlob, long, long, __KolxDictionary* pDictionary)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CPlugInShell::CheckCompatibility(header))
        return false;
    // Settings may hold fewer or more values than there are parameters now; only those that both
    // have are loaded.
    const long lSaved = GetNumSavedControllers(), lCount = std::min(lSaved, long(header.count));
    auto const* const pBody = static_cast<char const*>(pBlob) + sizeof header;
    // header.size counts the header too, so the body is what remains after it.
    std::vector<char> vArchive(pBody, pBody + header.size - sizeof header);
    std::vector<float> vValues(size_t(lCount), 0.0f);
    if (header.version == 1) {
        // Version 1 has the floats directly behind the header and no state of the pad rows.
        std::memcpy(vValues.data(), vArchive.data(), 4 * size_t(lCount));
    } else {
        CUnArchiver archive(vArchive);
        for (auto const& pRow : m_apPadRows)
            if (pRow)
                pRow->InitWithUnArchiver(archive);
        for (float& f : vValues)
            archive >> f;
        for (long i = lCount; i < lSaved; ++i) // older settings don't have these
            if (GetController(int(i)))
                ResetControllerToDefaultValue(i);
    }
    // First the choices between the surface's mappings, then the surface, and at last the engine, which it moves.
    // Touches are gone, and with them the effects that they held. The oldest settings know no touches. Whether the song
    // plays is seen, not loaded.
    const bool bTouches = lCount > kPadEffects;
    // Clips each range to the values that were saved: with 3000 of them, the range from kReverseL,
    // which is 3000, loads nothing. The switches of the engine stay out when the settings know
    // touches, because the touches work them.
    const auto load = [&](long lFrom, long lTo) {
        for (long i = lFrom; i < std::min(lTo, lCount); ++i)
            if (C* const p = GetController(int(i)); p && !(bTouches && IsPlayedSwitch(i)))
                p->SetValue(vValues[i], C::kModeLoad);
    };
    load(kOrbitMode, kOrbitMode + 1);
    load(kReverseL, kGaterGrid + 1);
    load(kReset, kReverseL);
    // This range takes in kOrbitMode once more, which does no harm as the value is the same.
    load(1, kReset);
    ControllerChanged();
    // Comes last, so the effects and locks in the dictionary win over those just loaded from the
    // values.
    if (void const* const pState = pDictionary ? pDictionary->Get(kTumbleFxState) : nullptr)
        SetValueForKey(kTumbleFxState, pState);
    return true;
}

// In the state, the pads' effects are counted from 1 and multiplied by 16
void CLiveRemixerShell::ShowGridState(__KolxDictionary const* pState)
{
    // kPads are the keys of the left and the right pad, and kUsual are the effects, counted from
    // 0, that they show when the state has none.
    constexpr long kCode = 16, kPads[] = { 20000, 20001 }, kUsual[] = { 0, 3 };
    const VXPlugInUserDataCpp_Dictionary state(pState);
    const VXPlugInUserDataCpp_Dictionary locks(state.GetObject("LatchStateDict")),
        selected(state.GetObject("SelectedFxDict"));
    long alEffects[2];
    for (int i = 0; i < 2; ++i) {
        const bool bHas = selected.GetObject(kPads[i]) != nullptr;
        // 48 gives 48 / 16 - 1 = 2, the third effect. 0 gives -1 and 112 gives 6; both are out of
        // range and fall back to the usual effect.
        alEffects[i] = bHas ? selected.GetLong(kPads[i]) / kCode - 1 : kUsual[i];
        if (alEffects[i] < 0 || alEffects[i] >= kPadEffectCount)
            alEffects[i] = kUsual[i];
    }
    SetParam(kEffectL, float(alEffects[0]));
    SetParam(kEffectR, float(alEffects[1]));
    // Locks are kept for each effect, not for each pad: a pad that shows effect 2 takes the lock
    // stored under 16 * 3 = 48.
    SetParam(kLockL, locks.GetBool(kCode * (alEffects[0] + 1)));
    SetParam(kLockR, locks.GetBool(kCode * (alEffects[1] + 1)));
}
}
