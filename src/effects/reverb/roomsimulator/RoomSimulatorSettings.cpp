// Settings of the room simulator: all values, and then the offsets of the surround macros
#include "effects/reverb/roomsimulator/RoomRules.h"
#include "effects/reverb/roomsimulator/RoomSimulatorShell.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

using namespace Room;

// The macros' offsets take a fixed space at the end of a setting, so its size alone tells whether
// they are there.
static constexpr long kMacroBytes = 1024;

namespace {
// Routing for a setting from another layout, by format from quad on: for the three modes of the YardStick, of which the
// QRS uses the first
struct TRouting
{
    // The first index is the kind of room, the second the block in m_vInputs. Places that a row
    // doesn't fill are 0.
    uint8_t m_aaRoomInputs[3][7];                  // by input block
    // Indexed by channel, counted through all output blocks in their order, and not by block.
    uint8_t m_aaSame[3][12], m_aaFromOther[3][12]; // patterns by output: with the same inputs, or mono and stereo ones
};
} // namespace
// Convert finds a row by the format's distance from kFirstRouting, so the rows must keep the order
// of the TAudioBusFormat values without a gap.
static constexpr TRouting kRoutings[] = {
    { { { 0, 0 }, { 0, 1 }, { 0, 1 } },
      { { 5, 6, 7, 11 }, { 16, 17, 18, 26 }, { 22, 23, 24, 25 } },
      { { 5, 6, 7, 11 }, { 6, 7, 8, 9 }, { 7, 8, 9, 10 } } },
    { { { 0, 0, 0 }, { 2, 0, 3 }, { 2, 0, 3 } },
      { { 7, 5, 6, 11 }, { 18, 16, 17, 26 }, { 24, 22, 23, 25 } },
      { { 7, 5, 6, 11 }, { 8, 6, 7, 9 }, { 9, 7, 8, 10 } } },
    { { { 0, 0, 0, 8 }, { 0, 0, 1, 8 }, { 4, 0, 1, 8 } },
      { { 13, 5, 6, 7, 11, 16 }, { 27, 16, 17, 18, 26, 32 }, { 57, 22, 42, 43, 44, 64 } },
      { { 13, 5, 6, 7, 11, 16 }, { 16, 6, 7, 8, 9, 32 }, { 11, 7, 8, 9, 10, 64 } } },
    { { { 0, 0, 0, 1, 8 }, { 0, 0, 1, 2, 8 }, { 4, 0, 1, 5, 8 } },
      { { 14, 5, 6, 7, 11, 15, 16 }, { 28, 16, 17, 18, 26, 31, 32 }, { 57, 22, 42, 43, 44, 58, 64 } },
      { { 14, 5, 6, 7, 11, 15, 16 }, { 16, 6, 7, 8, 9, 17, 32 }, { 11, 7, 8, 9, 10, 22, 64 } } },
    { { { 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 8 }, { 6, 0, 1, 2, 8 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 31, 16, 17, 18, 26, 27, 28, 32 }, { 59, 22, 42, 43, 44, 57, 58, 64 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 32 }, { 61, 7, 8, 9, 10, 11, 22, 64 } } },
    { { { 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 8 }, { 6, 0, 1, 2, 8 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 31, 16, 17, 18, 26, 27, 28, 32 }, { 59, 22, 42, 43, 44, 57, 58, 64 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 32 }, { 61, 7, 8, 9, 10, 11, 22, 64 } } },
    { { { 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 8 }, { 6, 0, 1, 2, 8 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 31, 16, 17, 18, 26, 27, 28, 32 }, { 59, 22, 42, 43, 44, 57, 58, 64 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 32 }, { 61, 7, 8, 9, 10, 11, 22, 64 } } },
    { { { 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 8 }, { 6, 0, 1, 2, 8 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 31, 16, 17, 18, 26, 27, 28, 32 }, { 59, 22, 42, 43, 44, 57, 58, 64 } },
      { { 15, 5, 6, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 32 }, { 61, 7, 8, 9, 10, 11, 22, 64 } } },
    { { { 0, 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 1, 8 }, { 0, 0, 1, 2, 3, 8 } },
      { { 15, 5, 6, 5, 6, 7, 11, 13, 14, 16 }, { 31, 16, 17, 16, 17, 18, 26, 27, 28, 32 }, { 64, 22, 42, 43, 44, 57, 58, 59, 63, 64 } },
      { { 15, 5, 6, 5, 6, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 18, 19, 32 }, { 61, 7, 8, 9, 10, 11, 22, 23, 24, 64 } } },
    { { { 0, 0, 0, 0, 0, 8 }, { 0, 0, 1, 1, 0, 8 }, { 0, 0, 1, 2, 3, 8 } },
      { { 15, 5, 6, 7, 11, 7, 11, 13, 14, 16 }, { 31, 16, 17, 18, 26, 18, 26, 27, 28, 32 }, { 64, 22, 42, 43, 44, 57, 58, 59, 63, 64 } },
      { { 15, 5, 6, 7, 11, 7, 11, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 18, 19, 32 }, { 61, 7, 8, 9, 10, 11, 22, 24, 25, 64 } } },
    { { { 0, 0, 0, 0, 0, 0, 8 }, { 0, 0, 0, 1, 1, 1, 8 }, { 0, 0, 0, 1, 2, 3, 8 } },
      { { 15, 5, 6, 5, 6, 7, 11, 13, 14, 13, 14, 16 }, { 31, 16, 17, 16, 17, 18, 26, 27, 28, 27, 28, 32 }, { 64, 22, 42, 22, 42, 43, 44, 57, 58, 59, 63, 64 } },
      { { 15, 5, 6, 5, 6, 7, 11, 13, 14, 13, 14, 16 }, { 29, 6, 7, 8, 9, 16, 17, 18, 19, 20, 21, 32 }, { 61, 7, 8, 9, 10, 11, 22, 24, 25, 26, 27, 64 } } },
};
static constexpr TAudioBusFormat kFirstRouting = kBusQuad;

// The offsets follow the header and the parameters, which take 4 bytes each.
static long MacrosAt(CStoredSetting const& setting) { return long(sizeof(tSetHeader)) + 4 * setting.Count(); }

// Writes the parameters first and the macros' offsets behind them. The macros are stored in the
// order of m_apMacros, and ReadMacros must recall them in the same order, since nothing here marks
// which data belongs to which macro.
CStoredSetting RoomSimulatorShell::MakeSetting()
{
    CArchiver archive(-1);
    for (CDEPSurroundMacro const* pMacro : m_apMacros)
        if (pMacro)
            pMacro->Store(archive);
    std::vector<char> vMacros;
    archive.CreateData(vMacros);
    // Fills the rest with zeros up to the fixed size. Without macros, as in mono and stereo, the
    // space is still there.
    vMacros.resize(size_t(kMacroBytes));
    CStoredSetting setting = PlainSetting();
    setting.Append(vMacros.data(), vMacros.size());
    return setting;
}

void RoomSimulatorShell::GetSyncCtrlIDs(std::vector<int>& vIDs) // they limit others
{
    // ControlChange calls LimitTimes for these three, as the range of the reverb time depends on
    // them.
    vIDs = { kModel, kMode, kRoomSize };
}

bool RoomSimulatorShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    // The layout is read below, so a setting too short to hold it is refused.
    if (!CheckCompatibility(setting.Header()) || setting.Count() <= kLayoutID)
        return false;
    constexpr long kLastStereo = 10;
    const long lSaved = ToInt64(setting.Get(kLayoutID)), lCurrent = LayoutID();
    // Mono and stereo layouts can exchange settings as they are. A setting saved in layout 3 loads
    // unchanged into layout 9, but one going from 3 to 12 has to be converted, and so has one
    // going from 12 to 3.
    const bool bSame = lSaved == lCurrent || std::max(lSaved, lCurrent) <= kLastStereo;
    if (!bSame && !Convert(setting))
        return false;
    // Passes on the local copy and not pBlob, because Convert may have replaced its contents.
    if (!CReverbBaseShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
        return false;
    // The limits depend on the mode and room size that have just been loaded, so this can't come
    // earlier.
    LimitTimes();
    // A converted setting has lost its offsets and ends with the parameters, so it takes the
    // second way. The size check also keeps ReadMacros from reading past the end.
    if (setting.Size() >= MacrosAt(setting) + kMacroBytes)
        ReadMacros(setting);
    else
        RestartMacros();
    return true;
}

// The caller has to make sure that kMacroBytes follow the parameters.
void RoomSimulatorShell::ReadMacros(CStoredSetting const& setting)
{
    char const* const pMacros = static_cast<char const*>(setting.Data()) + MacrosAt(setting);
    std::vector<char> vMacros(pMacros, pMacros + kMacroBytes);
    CUnArchiver archive(vMacros);
    for (CDEPSurroundMacro* pMacro : m_apMacros)
        if (pMacro)
            pMacro->Recall(archive);
}

// For settings without the macros' offsets: moves all parameters from their neutral positions to where the macros put
// them
void RoomSimulatorShell::RestartMacros()
{
    // Without surround outputs there are no macros. Where the first exists, the loop below counts
    // on the others too.
    if (!m_apMacros[0])
        return;
    // There is one master parameter more than there are macros, hence the extra place.
    std::array<float, kNumMacros + 1> aValues{};
    const auto masters = [&](auto&& visit) {
        for (int i = 0; i <= kNumMacros; ++i)
            if (GetController(kMacroFirstDelay + i))
                visit(kMacroFirstDelay + i, aValues[i]);
    };
    // The masters are parked at 0 while the offsets change and get their values back at the end,
    // so that this last step moves the outputs away from neutral. Setting the offsets with the
    // masters still turned up would start from the wrong place.
    masters([this](int iMaster, float& fValue) {
        fValue = CtrlValue(iMaster);
        SetParam(iMaster, 0.0f);
    });
    // Turns a value into a fader position by asking the first output block, which stands for all
    // the others.
    const auto neutral = [this](int iParam, float fValue) {
        long lPosition = 0;
        GetController(OutputParam(0, iParam))->MapValueToFaderPos(fValue, lPosition);
        return lPosition;
    };
    // Neutral is 0 for both delays and for the three levels, but 1 for the high cut.
    for (int i = 0; i < kNumMacros; ++i)
        m_apMacros[i]->SetOffset(i <= kDelayMacro     ? neutral(kOutFirstDelay, 0.0f)
                                 : i == kHighCutMacro ? neutral(kOutHighCut, 1.0f)
                                                      : neutral(kOutDryLevel, 0.0f));
    masters([this](int iMaster, float fValue) { SetParam(iMaster, fValue); });
}

// Converts a setting from another layout: its channels are others, so in surround their routing gets defaults. False:
// there are none for this format.
bool RoomSimulatorShell::Convert(CStoredSetting& setting) const
{
    const TAudioBusFormat eFormat = GetOutputBusFormat(0);
    // Formats before quad end up at 0 here and pass the check, but the test for kFirstRouting
    // below keeps them from using that row. Their parameters are only copied.
    const size_t uRouting = size_t(std::max(eFormat - kFirstRouting, 0));
    if (uRouting >= std::size(kRoutings))
        return false;
    CStoredSetting converted(setting.Header(), kNumRoomParams); // without the macros' offsets
    // Parameters that the saved setting doesn't have yet become 0.
    for (long i = 0; i < kNumRoomParams; ++i)
        converted.Set(i, setting.Get(i, 0.0f));

    if (eFormat >= kFirstRouting) {
        const TRouting& routing = kRoutings[uRouting];
        // With more than two input channels there are input blocks, and the patterns for equal
        // inputs apply. Mono and stereo inputs have none and get the other set.
        const bool bSame = !m_vInputs.empty();
        for (int iMenu = 0; iMenu < 4; ++iMenu) {
            // Menus 0, 1 and 2 use their own kind, and menu 3 wraps round to kind 0.
            const int iKind = iMenu % 3; // the QRS comes last
            for (size_t k = 0; k < m_vInputs.size(); ++k)
                converted.Set(InputParam(k, kInRoomInput + iMenu), routing.m_aaRoomInputs[iKind][k]);
            uint8_t const* pPattern = bSame ? routing.m_aaSame[iKind] : routing.m_aaFromOther[iKind];
            for (size_t k = 0; k < m_vOutputs.size(); ++k)
                for (int i = 0; i < int(m_vOutputs[k].Channels().size()); ++i)
                    converted.Set(OutputParam(k, kOutPatterns + 2 * iMenu) + i, *pPattern++);
        }
        for (size_t k = 0; k < m_vOutputs.size(); ++k)
            for (int i : { OutputParam(k, kOutDrySource), OutputParam(k, kOutFirstSource) })
                if (CCTRLController const* const p = GetController(i)) // a mono input is the only source
                    converted.Set(i, p->GetPresetValue());
    }
    // The caller's setting is replaced only at the end, so it is unchanged when the result is
    // false.
    setting = converted;
    return true;
}
}
