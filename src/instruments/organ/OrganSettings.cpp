// Settings of both organ plug-ins: the positions of the drawbars behind the preset keys, and the parameters. Older ones
// had their parameters in another order.
#include "instruments/organ/OrganShell.h"
#include <algorithm>
#include <cstddef>
#include <cstring>

inline namespace vxdsp {

using namespace organ;

using C = CCTRLController;

namespace {
// Stored and loaded as raw bytes, so the order of the members is the file format. The values come
// last: a setting with fewer parameters is just a shorter blob, and its header and positions stay
// where they are.
struct TSetting
{
    tSetHeader m_Head;
    int32_t m_aPositions[2][organ::kPresets][organ::kDrawbars];
    float m_afValues[kNumParams];
};
// A new parameter or preset changes this size and stops the build here, as a reminder that stored
// blobs change too. The positions alone take 2 * 13 * 9 * 4 = 936 bytes.
static_assert(sizeof(TSetting) == 1640);
constexpr long kValuesAt = offsetof(TSetting, m_afValues);

// The parameter in each place of versions 0 and 1; 0: none
constexpr uint8_t kOldPlaces[] = {
    0, 104, 103, 2, 3, 4, 5, 0, 0, 12, 13, 14, 15, 16, 17, 18, 19, 20, 22, 23, 24, 25, 26, 27, 28, 29, 30, 32, 33, 36,
    37, 38, 47, 50, 86, 95, 99, 96, 87, 0, 0, 94, 0, 39, 97, 98, 102, 88, 51, 52, 75, 76, 77, 80, 83, 81, 82, 55, 56,
    57, 58, 34, 0, 0, 0, 0, 0, 68, 85, 60, 61, 62, 0, 63, 0, 0, 70, 42, 43, 44, 45, 49, 40, 78, 79, 106, 107, 108, 71,
    53, 90, 91, 92, 72, 73, 0, 6, 7, 10, 8, 9, 105, 109, 110, 111, 112, 0, 0, 100, 66, 67, 64, 89, 119, 120, 122, 123,
    124, 125, 126, 127, 121, 93, 48, 0, 136, 133, 134, 132, 135, 131, 130, 129, 137, 138, 139, 0, 158, 159, 0, 141,
    142, 143, 0, 0, 144, 145, 0, 146, 147, 148, 149, 150, 151, 152, 153, 156, 155, 157, 154
};

// The value that a setting has for each parameter. Parameters that the setting doesn't know take their defaults.
class CValues
{
public:
    // Collects what the blob holds, then converts it to today's meaning. lCount includes place 0,
    // which is skipped because parameters start at 1. Whatever isn't passed to Set stays unknown.
    CValues(TSetting const& setting, long lCount, bool bSimple)
    {
        const bool bOld = setting.m_Head.version < 2, bOldest = setting.m_Head.version == 0;
        // From version 2 on, a value's place is its parameter. Before that the table translates:
        // place 1 goes to parameter 104, and place 7 holds 0 and is dropped.
        for (long i = 1; i < std::min(lCount, bOld ? std::ssize(kOldPlaces) : long(kNumParams)); ++i)
            if (const long lParam = bOld ? kOldPlaces[i] : i)
                Set(lParam, setting.m_afValues[i]);
        if (bSimple) {
            // The table has 0 at place 136, so only this line reads it. At least 137 values must
            // be there.
            if (bOld && lCount > 136)
                Set(kSimplePercussion, setting.m_afValues[136]);
            if (bOldest)
                m_abKnown[kEQLevel] = false;
            return;
        }
        // Older values had other scales: a click of 5 is now 1, and a maximum of 0.5 is now 1.
        if (bOld) {
            m_afValues[kClickOn] *= 0.2f;
            m_afValues[kClickOff] *= 0.2f;
            m_afValues[kClickMax] *= 2.0f;
        }
        if (bOldest) { // lower manual and pedal take the next channels
            // Channels wrap after 16: upper 15 gives lower 16 and pedal 1. An upper channel of 0
            // counts as 1.
            const long lChannel = std::max(long(m_afValues[kUpperChannel]), 1L);
            Set(kLowerChannel, float(lChannel % 16 + 1));
            Set(kPedalChannel, float((lChannel + 1) % 16 + 1));
        }
        if (!bOld && setting.m_Head.subType == 25 && lCount >= 158)
            TakeSimple();
        // Comes after TakeSimple, whose switches are then known, so that they aren't derived from
        // the menus again.
        FillNew();
    }
    bool Knows(long lParam) const { return m_abKnown[lParam]; }
    float operator[](long lParam) const { return m_afValues[lParam]; }

private:
    void Set(long lParam, float fValue)
    {
        m_afValues[lParam] = fValue;
        m_abKnown[lParam] = true;
    }
    void TakeSimple()
    {
        for (const long i : { kMasterFX, kEqualizerOn, kDistortionOn, kReverbOn })
            Set(i, 1.0f);
        Set(kWahOn, 0.0f);
        Set(kPercSoft, m_afValues[kPercLevel]);
        Set(kPercNormal, 4.0f);
        Set(kPercFast, m_afValues[kPercTime]);
        Set(kPercSlow, 500.0f);
    }
    // Some switches were entries of menus once, and two pairs of values were one value each
    void FillNew()
    {
        // A reverb mode of 6 turns kReverbOn off and leaves mode 7; mode 3 turns it on and stays.
        // A switch that the setting holds keeps its value, but the menu's old "off" entry is
        // replaced even then.
        const auto split = [this](long lSwitch, long lMode, float fOff, float fInstead) {
            const bool bOff = m_afValues[lMode] == fOff;
            if (m_abKnown[lMode] && !m_abKnown[lSwitch])
                Set(lSwitch, !bOff);
            if (bOff)
                m_afValues[lMode] = fInstead;
        };
        split(kReverbOn, kReverbMode, 6.0f, 7.0f);
        split(kWahOn, kWahMode, -1.0f, 5.0f);
        // Needs the two values right behind their toggle in the enumeration. A kPercTime of 300
        // reaches the limit of 250, so kPercDecay becomes 1 and the second value behind it gets
        // 300; 200 would go to the first.
        const auto vary = [this](long lToggle, long lSource, float fLimit) {
            if (!m_abKnown[lSource] || m_abKnown[lToggle])
                return;
            const bool bSecond = m_afValues[lSource] >= fLimit;
            Set(lToggle, bSecond);
            Set(lToggle + (bSecond ? 2 : 1), m_afValues[lSource]);
        };
        vary(kPercDecay, kPercTime, 250.0f);
        vary(kPercVolume, kPercLevel, 1.0f);
    }

    float m_afValues[kNumParams] = {};
    bool m_abKnown[kNumParams] = {};
};

template <class T> void ForEachPosition(T const& call)
{
    for (long m = 0; m < 2; ++m)
        for (long p = 0; p < organ::kPresets; ++p)
            for (long d = 0; d < organ::kDrawbars; ++d)
                call(m, p, d);
}
}

// The count includes the unused place 0, which stays 0, so that a value's place equals its
// parameter.
CStoredSetting COrganShellBase::MakeSetting()
{
    TSetting s{ NewSetting(0).Header(), {}, {} };
    s.m_Head.size = sizeof s;
    s.m_Head.count = kNumParams;
    for (long i = 1; i < kNumParams; ++i)
        s.m_afValues[i] = CtrlValue(i);
    ForEachPosition([&](long m, long p, long d) { s.m_aPositions[m][p][d] = int32_t(m_pPresets->Position(m, p, d)); });
    return { &s, sizeof s };
}

bool COrganShellBase::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header) || lSize < kValuesAt)
        return false;
    TSetting setting{};
    // A short blob leaves the rest of the setting at zero, and a longer one is cut off.
    std::memcpy(&setting, pBlob, size_t(std::min(lSize, long(sizeof setting))));
    // The header's count isn't enough: the values must also lie within the blob and fit into the
    // array. 40 bytes behind kValuesAt make ten values at most, whatever the header says.
    const CValues values(setting, std::min({ long(header.count), (lSize - kValuesAt) / 4, long(kNumParams) }),
                         GetPlugInSubID() != 0);

    // Parameters without a controller and fixed ones are left alone. Those that the setting
    // doesn't know go back to their defaults, so nothing remains of the previous song.
    const auto load = [&](long i) {
        C const* const p = GetController(int(i));
        if (p && !p->CheckFlag(C::kFlagFixed))
            values.Knows(i) ? SetParam(i, values[i], C::kModeHost & ~C::kSnap) : ResetControllerToDefaultValue(i);
    };
    const auto loadPresets = [&] {
        if (lFlags & kLoadPlayersPart)
            return;
        ForEachPosition(
            [&](long m, long p, long d) { m_pPresets->SetPosition(m, p, d, setting.m_aPositions[m][p][d]); });
        m_pPresets->ForgetStep();
    };
    loadPresets();
    // Parameters that change others come before them
    static constexpr long kFirst[] = { kDrawbarAffects, kMorph, kSpeedControl }, kLast[] = { kPercTime, kPercLevel },
                          kViews[] = { kViewSelect, kSubViewSelect };
    const auto in = [](auto const& list, long i) {
        return std::find(std::begin(list), std::end(list), i) != std::end(list);
    };
    for (const long i : kFirst)
        load(i);
    loadPresets(); // the morph has moved its drawbars
    // The views are left out here and aren't loaded anywhere else, so the editor stays on the page
    // that it shows.
    for (long i = 1; i < kNumParams; ++i)
        if (!in(kFirst, i) && !in(kLast, i) && !in(kViews, i))
            load(i);
    // These two are tied to the percussion's toggles and their pairs of values. Loaded after them,
    // the stored values have the last word.
    for (const long i : kLast)
        load(i);
    // Makes ControllerChange send the rotors' speed to the engine again, and keeps OnCatchUp from
    // showing the old speed until then.
    m_bLoaded = true;
    ControllerChanged();
    return true;
}

// Reads one value without loading the setting. Nothing is converted here, so versions before 2,
// with their other order and scales, are refused. fValue is untouched when the result is false.
bool COrganShellBase::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return false;
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!CheckCompatibility(header) || header.version < 2 || lIndex < 0 || lIndex >= long(header.count) ||
        kValuesAt + 4 * (lIndex + 1) > lSize)
        return false;
    std::memcpy(&fValue, static_cast<char const*>(pBlob) + kValuesAt + 4 * lIndex, 4);
    return true;
}
}
