// Settings. Those of all variants are alike, and a mark behind the values tells which variant wrote them.
#include "effects/eq/channel/VariEQBaseShell.h"
#include "params/ScaleControllers.h"
#include <algorithm>

// Decides which stored settings fit a variant, loads them and converts automation recorded with
// older resolutions. The header's identifier and count decide on compatibility and resolution,
// while the mark that MakeSetting adds tells OnSetSettings which variant's gaps to fill. Loading
// depends on its order: defaults for what is not stored, then the coupling, then the values, and
// last the corrections that need those values in place.
inline namespace vxdsp {

using namespace ChannelEQ;

using C = CCTRLController;

static constexpr uint32_t kChannelEQ = 236, kLinearPhaseEQ = 243, kTrackEQ = 283; // identifiers
// The array of 5 admits only texts of four characters and their closing zero. The first character
// ends up in the highest byte.
static constexpr uint32_t Mark(char const (&a)[5])
{
    return uint32_t(a[0]) << 24 | uint32_t(a[1]) << 16 | uint32_t(a[2]) << 8 | uint32_t(a[3]);
}
// In the order of EOrigin from kFromDesk on: MakeSetting subtracts 1 to find its mark, and
// FindOrigin adds 1. Both lists must change together.
static constexpr uint32_t kMarks[] = { Mark("TZ8x"), Mark("TX8x"), Mark("SX4x"), Mark("ZIDe"), Mark("HSXT") };

// Indices of parameters, four apart; each gain of a band directly follows its frequency, as 7
// follows 6.
static constexpr int kGains[] = { 7, 11, 15, 19, 23, 27, kEQMasterGain };
static constexpr int kFreqs[] = { 2, 6, 10, 14, 18, 22, 26, 30 };
static bool IsOneOf(std::span<int const> indices, long lIndex)
{
    return std::find(indices.begin(), indices.end(), int(lIndex)) != indices.end();
}

// Before there were 50 parameters, frequencies had 480 positions, and gains 97 except in linear phase
static bool IsLoFreqResSetting(tSetHeader const& header) { return header.count < 50; }
static bool IsLoGainResSetting(tSetHeader const& header)
{
    return header.count < 50 && header.plugInID != kLinearPhaseEQ;
}

bool CVariEQBaseShell::CheckCompatibility(tSetHeader const& header)
{
    tSetHeader own = header; // for the framework's test, whatever the identifier is
    own.plugInID = uint32_t(GetPlugInID());
    // The Track EQ takes only settings with its own identifier; the other variants also take those
    // of all three listed here.
    const bool bSibling =
        m_Model.m_eVariant != TVariEQModel::kTrack &&
        (header.plugInID == kChannelEQ || header.plugInID == kLinearPhaseEQ || header.plugInID == kTrackEQ);
    return CPlugInShell::CheckCompatibility(own) && (bSibling || header.plugInID == own.plugInID);
}

bool CVariEQBaseShell::CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions)
{
    if (!CheckCompatibility(header))
        return false;
    if (!pConversions || m_Model.m_eVariant == TVariEQModel::kTrack)
        return true;
    // Each pair is an index and the highest old position: 96 for 97 positions, 479 for 480.
    if (IsLoGainResSetting(header))
        for (int i : kGains)
            pConversions->push_back({ i, 96 });
    if (IsLoFreqResSetting(header))
        for (int i : kFreqs)
            pConversions->push_back({ i, 479 });
    return true;
}

CStoredSetting CVariEQBaseShell::MakeSetting()
{
    // The linear variant writes the same mark as the desk one.
    const EOrigin eOrigin = m_Model.m_eVariant == TVariEQModel::kMobile  ? kFromMobile
                            : m_Model.m_eVariant == TVariEQModel::kTrack ? kFromTrack
                                                                         : kFromDesk;
    CStoredSetting setting = PlainSetting();
    setting.AddRecord(kMarks[eOrigin - 1]);
    return setting;
}

// The known mark behind the values, as an EOrigin; the first one in kMarks if there are several; 0: none
static long FindOrigin(CStoredSetting const& setting)
{
    for (size_t i = 0; i < std::size(kMarks); ++i)
        if (setting.HasRecord(kMarks[i]))
            return long(i) + 1;
    return 0;
}

bool CVariEQBaseShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    // Both tests come before the first change, so a rejected setting leaves the parameters as they
    // were.
    if (!CheckCompatibility(setting.Header()))
        return false;
    const EOrigin eOrigin = EOrigin(FindOrigin(setting));
    if (!CheckFixedValuesIfNeeded(setting, eOrigin))
        return false;

    const long lStored = setting.Count(), lSaved = GetNumSavedControllers();
    const auto Load = [&](long i, float fValue, long lMode = C::kModeLoad) {
        if (C* p = GetController(int(i)))
            p->SetValue(fValue, lMode);
    };
    // Parameters that the setting doesn't reach get their defaults: with 40 stored, those from 40
    // on. Index 0 and fixed ones are left alone.
    for (long i = std::max(lStored, 1L); i < lSaved; ++i)
        if (C const* p = GetController(int(i)); p && !p->CheckFlag(C::kFlagFixed))
            ResetControllerToDefaultValue(i);
    // The coupling is loaded first, because the heard Q of the peaks depends on it. Older settings have none.
    Load(kEQGainQ, setting.Get(kEQGainQ, 0.0f));
    if (lStored > kEQGainQMode)
        Load(kEQGainQMode, setting.Get(kEQGainQMode));
    // The loop below ends before lStored and so doesn't overwrite this value.
    if (lStored >= kEQBandSelect && lStored < kEQScaleMode) // the warped scale was a parameter of its own
        Load(kEQScaleMode, setting.Get(kEQWarp) >= 1.0f ? -50.0f : 60.0f, C::kModeHost);

    // The four-band variant wrote zeros for what it didn't have
    const bool bFourBands = eOrigin == kFromFourBands &&
                            (m_Model.m_eVariant == TVariEQModel::kDesk || m_Model.m_eVariant == TVariEQModel::kLinear);
    for (long i = 1; i < std::min(lStored, lSaved); ++i) {
        C const* p = GetController(int(i));
        float fLowest = 0.0f;
        // A zero counts as missing only where the parameter can't be zero. A frequency that starts
        // at 20 Hz gets its default, while a gain of 0 dB stays.
        const bool bMissing =
            bFourBands && p && setting.Get(i) == 0.0f && p->MapFaderPosToValue(0, fLowest) && fLowest > 0.0f;
        Load(i, bMissing ? p->GetPresetValue() : setting.Get(i));
    }
    if (eOrigin == kFromTrack && m_Model.m_eVariant == TVariEQModel::kDesk) // the Track EQ has only one peak
        for (long b : { kEQPeak2, kEQPeak3 })
            if (CtrlValue(EQParam(b, kEQOn)) == 0.0f && CtrlValue(EQParam(b, kEQGain)) == 0.0f)
                Load(EQParam(b, kEQOn), 1.0f);
    // The loop may have given fixed parameters stored values, so they get their own back.
    for (int i : { kEQGainQ, kEQGainQMode })
        if (C const* p = GetController(i); p->CheckFlag(C::kFlagFixed))
            Load(i, p->GetPresetValue());
    Load(kEQBandSelect, GetController(kEQBandSelect)->GetPresetValue()); // a selection is never restored
    ControllerChanged();
    if (IsLinear())
        m_pFX->Linear()->WaitOffline();
    return true;
}

bool CVariEQBaseShell::OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn,
                                                 std::vector<TConvertAutoEvent>& vOut, void const* pBlob, long lSize)
{
    if (!CheckCompatibility(pBlob, lSize, nullptr))
        return false;
    const tSetHeader header = CStoredSetting::FromOutside(*this, pBlob, lSize).Header();
    // Rebuilds the old scale, with position 0 at 20 Hz and 479 at 20 kHz. An old position goes
    // through Hz to the present parameter's position.
    CCTRLLog oldFreq("Freq", "Freq", "Hz", 20.0f, 20000.0f, 479, this, false, "r#3.2f", 2);
    for (TConvertAutoEvent event : vIn) {
        // Frequencies come first, so old ones are converted even with flag 1 set, which drops
        // other events below. An event that can't be mapped is left out.
        if (IsOneOf(kFreqs, event.index) && IsLoFreqResSetting(header)) {
            float fHz = 0.0f;
            C const* p = GetController(int(event.index));
            if (!p || !oldFreq.MapFaderPosToValue(std::clamp(event.position, 0L, 479L), fHz) ||
                !p->MapValueToFaderPos(fHz, event.position))
                continue;
            event.flags = 0;
        } else if (event.flags & 1) {
            continue;
        } else if (IsOneOf(kGains, event.index) && IsLoGainResSetting(header)) {
            // Stretches 0 to 96 to 0 to 480, so the middle 48 becomes 240.
            event.position *= 5;
        }
        vOut.push_back(event);
    }
    return true;
}
}
