/*
 * A plug-in in which makers of electric pianos set the values of single keys, hear them and save
 * them. The parameters show the values of one key, while m_Values holds those of all breakpoints
 * and interpolates between them. A turned parameter only sets flags; Follow later stores the
 * values as a breakpoint and publishes a model for all keys, which the piano takes over with the
 * next key struck. ShowKey goes the other way, and m_Shows keeps it from storing what it shows.
 * The breakpoints are kept as a block of bytes, used both by the dump files and at the end of the
 * settings.
 */
#include "framework/DynInterpolator.h"
#include "framework/PlugInShell.h"
#include "instruments/epiano/EPiano.h"
#include "platform/FileRef.h"
#include "platform/Host.h"
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>

inline namespace vxdsp {

using C = CCTRLController;

// clang-format off
namespace {
// The order matters in three places: a key's values are reached as kHammer + i, the rows of
// kParams are found by number minus 1, and settings store the values by number.
enum EModelerParam : int {
    kLowerStretch = 1, kUpperStretch, kStereo, kVoices, kTune, kBreakpoint, kFollow, kCommand, kHammer,
    kDurationPP, kDurationFF, kAmplitude, kVelocitySens, kMainDecay, kMainRelease, kPing1Freq, kPing2Freq,
    kPingDecay, kPingRelease, kPingVolume, kDamperVolume, kBumpFrequency, kBumpQ, kBumpVolume, kBumpCurve,
    kTinePosition, kCoilFrequency, kCoilQ, kCoilVolume, kPingVolumeRnd, kPingReleaseRnd, kH2Duration,
    kH2TimeConstant, kSubFreq, kSubDecay, kSubRelease, kSubVolume, kHfResLevel, kHfResPitch, kLfResLevel,
    kLfResPitch, kDecayAD, kScaleAD, kInteraction, kCoilMode, kBellMode, kHammerMode, kHarp, kRatioTable,
    kNumParams
};
} // namespace
// One row for each number from 1 on, in the same order. ReadImage takes the limits of a key's
// values from here, so a row out of place would clamp them to another parameter's range.
static constexpr TParamRow kParams[] = {
    { kLowerStretch,   EParamKind::Linear, "Lower Stretch", " ", "", 0, 1, 100, 0 },
    { kUpperStretch,   EParamKind::Linear, "Upper Stretch", " ", "", 0, 1, 100, 0 },
    { kStereo,         EParamKind::Linear, "Stereo", " ", "", 0, 100, 100, 0 },
    { kVoices,         EParamKind::Linear, "Voices", " ", "", 1, 73, 72, 20 },
    { kTune,           EParamKind::Linear, "Tune", " ", "ct", -50, 50, 100, 0 },
    { kBreakpoint,     EParamKind::Linear, "Breakpoint", " ", "", 0, 127, 127, 60 },
    { kFollow,         EParamKind::OnOff, "Follow Midi", " ", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagSwitch } },
    { kCommand,        EParamKind::Menu, "Breakpoint Mngmt", " ", "", 0, 0, 0, 0, "%f", { .menu = { { "--" }, { "Description" }, { "Clear" }, { "Clear all" }, { "Hex Dump" }, { "Save Dump" }, { "Load Dump" }, { "Load Preset Deluxe Classic" }, { "Load Preset Deluxe Modern" }, { "Load Preset Wurly Classic" }, { "Load Preset Wurly Modern" } } } },
    { kHammer,         EParamKind::Linear, "Hammer", " ", "", 1, 6, 5, 3, "%f", { .flags = C::kFlagHidden } },
    { kDurationPP,     EParamKind::Linear, "DurationPP", " ", "", 0, 1, 1000, 0.46f, "%f", { .flags = C::kFlagHidden } },
    { kDurationFF,     EParamKind::Linear, "DurationFF", " ", "", 0, 1, 1000, 0.46f, "%f", { .flags = C::kFlagHidden } },
    { kAmplitude,      EParamKind::Linear, "Amplitude", " ", "", 0, 4, 4000, 0.3f },
    { kVelocitySens,   EParamKind::Linear, "Velocity Sens", " ", "", 0, 1, 1000, 1 },
    { kMainDecay,      EParamKind::Log, "Main Decay", " ", "", 1, 10000, 1000, 1500, "%f", { .digits = -2 } },
    { kMainRelease,    EParamKind::Log, "Main Release", " ", "", 1, 10000, 1000, 10, "%f", { .digits = -2 } },
    { kPing1Freq,      EParamKind::Linear, "Ping1Freq", " ", "", 6, 22, 2000, 7 },
    { kPing2Freq,      EParamKind::Linear, "Ping2Freq", " ", "", 1, 3, 1270, 2.8f },
    { kPingDecay,      EParamKind::Log, "Ping Decay", " ", "", 1, 10000, 1000, 100, "%f", { .digits = -2 } },
    { kPingRelease,    EParamKind::Log, "Ping Release", " ", "", 1, 10000, 1000, 15, "%f", { .digits = -2 } },
    { kPingVolume,     EParamKind::Poly, "Ping Volume", " ", "", 0, 1, 2000, 0.2f, "%f", { .exponent = 3 } },
    { kDamperVolume,   EParamKind::Linear, "Damper Volume", " ", "", 0, 1, 1000, 0.04f },
    { kBumpFrequency,  EParamKind::Log, "Bump Frequency", " ", "", 2, 2000, 1000, 50, "%f", { .digits = -2 } },
    { kBumpQ,          EParamKind::Linear, "Bump Q", " ", "Q", 0.5f, 200.5f, 1000, 0.7f },
    { kBumpVolume,     EParamKind::Linear, "Bump Volume", " ", "", 0, 10, 1000, 0 },
    { kBumpCurve,      EParamKind::Linear, "Bump Curve", " ", "", 0, 10, 1000, 7 },
    { kTinePosition,   EParamKind::Linear, "Tine Position", " ", "", 0, 2, 1000, 0.3f },
    { kCoilFrequency,  EParamKind::Log, "Coil Frequency", " ", "Hz", 20, 10000, 1000, 300, "%f", { .digits = -2, .flags = C::kFlagHidden } },
    { kCoilQ,          EParamKind::Linear, "Coil Q", " ", "Q", 1, 5, 100, 1, "%f", { .flags = C::kFlagHidden } },
    { kCoilVolume,     EParamKind::Linear, "Coil Volume", " ", "", 1, 50, 1000, 1 },
    { kPingVolumeRnd,  EParamKind::Linear, "Ping Volume Rnd", " ", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagHidden } },
    { kPingReleaseRnd, EParamKind::Linear, "Ping Release Rnd", " ", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagHidden } },
    { kH2Duration,     EParamKind::Linear, "H2 Duration", " ", "ms", 0.03f, 3, 999, 3 },
    { kH2TimeConstant, EParamKind::Linear, "H2 TimeConstant", " ", "ms", 0.03f, 3, 999, 3 },
    { kSubFreq,        EParamKind::Linear, "Sub Freq", " ", "", 0, 2, 400, 0.63f },
    { kSubDecay,       EParamKind::Log, "Sub Decay", " ", "", 1, 10000, 1000, 1500, "%f", { .digits = -2 } },
    { kSubRelease,     EParamKind::Log, "Sub Release", " ", "", 1, 10000, 1000, 10, "%f", { .digits = -2 } },
    { kSubVolume,      EParamKind::Linear, "Sub Volume", " ", "", 0, 0.1f, 100, 0 },
    { kHfResLevel,     EParamKind::Linear, "Hf Res Level", " ", "", 0, 1, 1000, 0 },
    { kHfResPitch,     EParamKind::Linear, "Hf Res Pitch", " ", "", -48, 12, 240, 0 },
    { kLfResLevel,     EParamKind::Linear, "Lf Res Level", " ", "", 0, 1, 1000, 0 },
    { kLfResPitch,     EParamKind::Linear, "Lf Res Pitch", " ", "", -48, 12, 240, 0 },
    { kDecayAD,        EParamKind::Linear, "Decay AD", " ", "", 0, 1, 100, 1 },
    { kScaleAD,        EParamKind::Linear, "Scale AD", " ", "", 0, 100, 100, 0 },
    { kInteraction,    EParamKind::Linear, "Interaction", " ", "", 0, 100, 100, 0 },
    { kCoilMode,       EParamKind::Menu, "Coil Filter Mode", " ", "", 0, 0, 0, 0, "%f", { .menu = { { "HPF 12dB", 0 }, { "d/dt", 1 } } } },
    { kBellMode,       EParamKind::Menu, "Ping Add Mode", " ", "", 0, 0, 0, 0, "%f", { .menu = { { "After Pickup", 0 }, { "Before Pickup", 1 } } } },
    { kHammerMode,     EParamKind::Menu, "Hammer Mode", " ", "", 0, 0, 0, 0, "%f", { .menu = { { "old Hammer", 0 }, { "Parabola Hammer", 1 } } } },
    { kHarp,           EParamKind::Log, "HarpCutoff", " ", "", 100, 20000, 200, 1000, "%f", { .digits = -2 } },
    { kRatioTable,     EParamKind::OnOff, "Use Ping Freq Table", " ", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch } },
};
// clang-format on

namespace {
// For makers of electric pianos: every key's values can be set, heard, and kept in a file and in the settings
class CRhodesShell final : public CPlugInShell
{
public:
    CRhodesShell() : CPlugInShell("EP-modeler", "EPmod", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(200), kInstrument, nullptr, nullptr);
        m_pWhat = "for sound makers: electric piano, key by key";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return {}; }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pPiano.get(); }
    long OnSetup() override;
    void OnExecute(TProcessInfo* pInfo) override { m_pPiano->Process(pInfo); }
    void OnReset() override { m_pPiano->Reset(); }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // The piano doesn't exist before OnSetup.
        return m_pPiano ? m_pPiano->MidiEvent(pEvent, false) : -1;
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnIdle() override;

    short GetCurrentSettingsVersion() override { return 6; }
    bool CheckSettingVersion(short) override { return true; }
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;

private:
    struct TSetting // the breakpoints follow
    {
        tSetHeader m_Head;
        int32_t m_iImage; // bytes of the breakpoints
        // More room than the 49 parameters need, so that new ones don't move the breakpoints
        // behind them.
        float m_afValues[128];
    };
    // 24 bytes of header, 4 for the size and 128 * 4 for the values. The breakpoints of stored
    // settings begin at this offset, so it must not change.
    static_assert(sizeof(TSetting) == 540);
    static constexpr int kValues = pianos::kNumValues;

    std::vector<char> Image() const;
    // kUnknown is data that is empty or has another format, kDamaged a readable one with a number
    // that isn't finite. Settings are refused only for the second; a dump has to give kRead.
    enum EImage { kRead, kUnknown, kDamaged };
    static EImage ReadImage(void const* pData, size_t uSize, CDynInterpolator& to);
    void Follow();
    void Publish();
    void StoreBreakpoint();
    void ShowKey(int iKey);
    void Command(int iCommand);
    void LoadModel(int iModel);

    std::unique_ptr<CEPiano> m_pPiano;
    CDynInterpolator m_Values{ kValues, 0.0f };
    CFileRef m_File;
    // False while OnSetup fills the parameters, so that their defaults neither set flags nor get
    // published one by one.
    bool m_bReady = false;
    TShared<std::thread::id> m_Shows; // thread that shows a key's values in the parameters; others may turn these
    // Set by ControlChange on any thread, taken and cleared by Follow.
    TShared<bool> m_bStores{ false }, m_bChanged{ false };
};
} // namespace

long CRhodesShell::OnSetup()
{
    // Comes before the parameters, because EngineChange uses the piano without a check.
    m_pPiano = std::make_unique<CEPiano>(GetSampleRate(), this);
    // MIDI controllers would look up the electric piano's own parameter numbers, which mean
    // something else here.
    m_pPiano->Keys().m_bTurnsParameters = false;
    m_pPiano->m_fBendUp = m_pPiano->m_fBendDown = 0.0f;
    AddControllers(kParams);
    ResetAllControllersToDefaultValue();
    // Has to be set before StoreBreakpoint, as Publish does nothing until then. The defaults
    // become the first breakpoint, at key 60, so there are values for all keys from the start.
    m_bReady = true;
    StoreBreakpoint();
    ShowKey(60);
    return 0;
}

// Hands every key's values to the piano, interpolated between the breakpoints
void CRhodesShell::Publish()
{
    if (!m_pPiano || !m_bReady)
        return;
    CEPianoBackplane::TOwnModel model;
    for (int i = 0; i < CTines::kKeys; ++i) {
        // Values that the interpolator doesn't fill in are 0 rather than undefined.
        model.m_aKeys[i].fill(0.0f);
        // Breakpoints are MIDI key numbers, while the model counts from the lowest key: index 39
        // is key 60.
        m_Values.GetValuesForPoint(float(i + 21), model.m_aKeys[i].data(), kValues);
    }
    const auto on = [this](int i) { return CtrlValue(i) != 0.0f; };
    // Modes and harp cutoff are not part of a breakpoint; they apply to the whole keyboard and
    // come straight from the parameters.
    model.m_Kind = { on(kHammerMode), on(kBellMode), on(kCoilMode), on(kRatioTable) };
    model.m_fHarpHz = CtrlValue(kHarp);
    m_pPiano->Keys().m_OwnModels.Publish(model);
}

// Stores the shown values at the breakpoint parameter, cut to a whole key.
void CRhodesShell::StoreBreakpoint()
{
    float af[kValues];
    for (int i = 0; i < kValues; ++i)
        af[i] = CtrlValue(kHammer + i);
    m_Values.SetValuesForBreakPoint(af, kValues, std::trunc(CtrlValue(kBreakpoint)));
    Publish();
}

// Shows a key's interpolated values without making a breakpoint of them.
void CRhodesShell::ShowKey(int iKey)
{
    float af[kValues] = {};
    m_Values.GetValuesForPoint(float(iKey), af, kValues);
    // Setting the parameters leads back to ControlChange on this thread, which then ignores it.
    // Without this, each key shown would be stored as a new breakpoint. Changes from other threads
    // still count.
    m_Shows = std::this_thread::get_id();
    GetController(kBreakpoint)->SetValue(float(iKey));
    for (int i = 0; i < kValues; ++i)
        GetController(kHammer + i)->SetValue(af[i], C::kSnap | C::kFilter);
    // An empty id equals that of no running thread, so changes count again.
    m_Shows = std::thread::id();
}

void CRhodesShell::ControlChange(long lIndex)
{
    CPlugInShell::ControlChange(lIndex);
    if (!m_bReady || m_Shows == std::this_thread::get_id())
        return;
    // Only a key's own values call for a breakpoint. Moving the breakpoint parameter alone, or
    // changing a mode, just publishes again. This flag is set before m_bChanged because Follow
    // takes them the other way round, and would else publish without storing.
    m_bStores = m_bStores || (lIndex >= kHammer && lIndex < kHammer + kValues);
    m_bChanged = true;
}

// Takes over what was changed since the last call, on any thread
void CRhodesShell::Follow()
{
    if (!m_bChanged.Exchange(false))
        return;
    // StoreBreakpoint publishes as well, so one of the two is enough.
    if (m_bStores.Exchange(false))
        StoreBreakpoint();
    else
        Publish();
    if (const int i = int(CtrlValue(kCommand)); i != 0) {
        // The menu returns to its first entry before the command starts; otherwise the nested call
        // would start the same command again.
        GetController(kCommand)->SetValue(0.0f);
        Command(i); // may show a dialog, during which this is called again
    }
}

// Only settings that the synth reads directly are handled here. The values of the keys, the modes
// and the harp cutoff reach it through Publish. Percent and cents are divided by 100, so a tune of
// 50 ct becomes 0.5.
void CRhodesShell::EngineChange(long lIndex, float f)
{
    switch (lIndex) {
    case kLowerStretch: m_pPiano->m_fStretchBelow = f; break;
    case kUpperStretch: m_pPiano->m_fStretchAbove = f; break;
    case kStereo: m_pPiano->Keys().m_fSpread = 0.01f * f; break;
    case kVoices: m_pPiano->m_lPolyphony = long(f); break;
    case kTune: m_pPiano->m_fTune = 0.01f * f; break;
    }
}

void CRhodesShell::OnIdle()
{
    // Comes first, so that values just turned are stored before ShowKey overwrites the parameters
    // with those of another key. The struck key is taken even if following is off, so it doesn't
    // show up later when that is switched on.
    Follow();
    // Also the same key again: its values or the breakpoint may have changed since
    if (const int iKey = m_pPiano->Keys().m_iLastKey.Exchange(-1); iKey >= 0 && CtrlValue(kFollow) != 0.0f)
        ShowKey(iKey);
}

// Replaces all breakpoints by seven samples of a built-in model. Keys between them are
// interpolated and may differ a little from the model itself; modes and harp cutoff stay as the
// parameters have them.
void CRhodesShell::LoadModel(int iModel)
{
    m_Values.Clear(kValues);
    for (const int iKey : { 21, 36, 55, 67, 79, 91, 108 })
        m_Values.SetValuesForBreakPoint(pianos::ValuesOf(iModel, iKey).data(), kValues, float(iKey));
    Publish();
}

void CRhodesShell::Command(int iCommand)
{
    // The numbers are positions in the menu of kCommand, counted from 0: "Clear" is the third
    // entry, hence 2, and "Load Preset Wurly Modern" the last, 10. A new menu entry has to be
    // added at the same place in both.
    enum { // as the menu has them
        kClear = 2, kClearAll, kHexDump, kSaveDump, kLoadDump,
        kDeluxeClassic, kDeluxeModern, kWurlyClassic, kWurlyModern
    };
    const std::vector<char> vImage = Image();
    switch (iCommand) {
    case kClear:
        m_Values.ClearBreakpoint(CtrlValue(kBreakpoint));
        Publish();
        break;
    case kClearAll:
        m_Values.Clear(kValues);
        // The shown values become the only breakpoint, so the keyboard isn't left without any.
        StoreBreakpoint();
        break;
    case kHexDump:
        std::fprintf(stderr, "number of bytes: %zu\n{\n  ", vImage.size());
        // Sixteen bytes to a line, with a line break after the last one, too.
        for (size_t i = 0; i < vImage.size(); ++i)
            std::fprintf(stderr, "0x%02x, %s", unsigned(uint8_t(vImage[i])),
                         i % 16 == 15 || i + 1 == vImage.size() ? "\n  " : "");
        std::fprintf(stderr, "}");
        break;
    case kSaveDump:
        if (GetHost() && GetHost()->SaveFileDialog(0, "Save Interpolator data", &m_File)) {
            if (CFileIO file(m_File, 1); !file.IsOpen() || file.Write(vImage.data(), long(vImage.size())) != 0)
                std::fprintf(stderr, "The values could not be saved\n");
        }
        break;
    case kLoadDump:
        if (GetHost() && GetHost()->OpenFileDialog(0, 0, "Load Interpolator data", nullptr, nullptr, &m_File)) {
            const std::vector<unsigned char> v = ReadWholeFile(m_File);
            // m_Values changes only if the whole file could be read, so a wrong file does no harm
            // to the current work.
            if (ReadImage(v.data(), v.size(), m_Values) == kRead)
                Publish();
            else
                std::fprintf(stderr, "The file holds no values\n");
        }
        break;
    case kDeluxeClassic: LoadModel(15); break;
    case kDeluxeModern: LoadModel(18); break;
    case kWurlyClassic: LoadModel(17); break;
    case kWurlyModern: LoadModel(16); break;
    }
}

// The breakpoints as bytes, or nothing if the interpolator gives none.
std::vector<char> CRhodesShell::Image() const
{
    void* p = nullptr;
    unsigned long uSize = 0;
    std::vector<char> v;
    if (m_Values.Data(p, uSize))
        v.assign(static_cast<char*>(p), static_cast<char*>(p) + uSize);
    // Data hands over memory that the caller has to free. If there was none, p is still null,
    // which free accepts.
    std::free(p);
    return v;
}

// Data that can't be read leaves everything as it is. Values are limited to the parameters' ranges.
CRhodesShell::EImage CRhodesShell::ReadImage(void const* pData, size_t uSize, CDynInterpolator& to)
{
    // The data is read into one interpolator and its limited values are collected in a second one.
    // The target is assigned only after the last breakpoint has passed.
    CDynInterpolator read(kValues, 0.0f), values(kValues, 0.0f);
    if (uSize == 0 || !read.InitWithData(pData, uSize, kValues))
        return kUnknown;
    for (auto& breakpoint : read.m_Breakpoints) {
        bool bFinite = std::isfinite(breakpoint.m_fBreakpoint);
        for (int i = 0; i < kValues; ++i) {
            float& f = breakpoint.m_Values[size_t(i)];
            // Tested before the clamp, which would turn an infinite value into an ordinary limit
            // and hide the damage.
            bFinite = bFinite && std::isfinite(f);
            // Rows start with parameter 1, so value 0, the hammer, is row kHammer - 1. An
            // amplitude of 5, for example, becomes 4.
            TParamRow const& row = kParams[kHammer - 1 + i];
            f = std::clamp(f, row.m_fMin, row.m_fMax);
        }
        if (!bFinite)
            return kDamaged;
        values.SetValuesForBreakPoint(breakpoint.m_Values.data(), kValues, breakpoint.m_fBreakpoint);
    }
    to = values;
    return kRead;
}

CStoredSetting CRhodesShell::MakeSetting()
{
    // Takes in what was turned since the last idle call; the breakpoints would otherwise be older
    // than the parameters stored beside them.
    Follow();
    const std::vector<char> vImage = Image();
    TSetting s{ NewSetting(0).Header(), int32_t(vImage.size()), {} };
    // Tells OnSetSettings how many parameters were known when this was stored. Entry 0 of the
    // values is unused and stays 0.
    s.m_Head.count = kNumParams;
    s.m_Head.size = sizeof s;
    for (int i = 1; i < kNumParams; ++i)
        s.m_afValues[i] = CtrlValue(i);
    CStoredSetting setting(&s, sizeof s);
    setting.Append(vImage.data(), vImage.size());
    return setting;
}

// Everything is checked before anything is changed, so settings that are refused leave the sound
// as it was.
bool CRhodesShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    TSetting stored;
    // The size is checked before the copy, which reads the whole fixed part.
    if (ReadSetHeader(pBlob).plugInID != uint32_t(GetPlugInID()) || lSize < long(sizeof stored))
        return false;
    std::memcpy(&stored, pBlob, sizeof stored);
    // The breakpoints must fit into what follows the fixed part: of 600 bytes, at most 60 can
    // belong to them.
    if (stored.m_iImage < 0 || stored.m_iImage > lSize - long(sizeof stored))
        return false;
    // Starts as a copy of the current breakpoints, which therefore stay if the settings hold none
    // that can be read.
    CDynInterpolator values = m_Values;
    if (ReadImage(static_cast<char const*>(pBlob) + sizeof stored, size_t(stored.m_iImage), values) == kDamaged)
        return false;
    // Older settings lack the last of a key's values: version 5 one, earlier versions three
    const int iVersion = int16_t(stored.m_Head.version), iMissing = iVersion >= 6 ? 0 : iVersion == 5 ? 1 : 3;
    m_bStores = false;
    m_bChanged = false; // forgets changes from before
    // As in ShowKey, the parameters set here must not be stored as a breakpoint over the loaded
    // ones.
    m_Shows = std::this_thread::get_id();
    // iStored stands still at a missing value, so the later ones are shifted into place. In
    // version 5, kInteraction gets its default and stored entry 44 goes to parameter 45,
    // kCoilMode. In version 6, parameters from the stored count on get defaults. Of a later
    // version only the breakpoints are used.
    for (int i = 1, iStored = 1; i < kNumParams && iVersion <= 6; ++i)
        if ((i >= kCoilMode - iMissing && i < kCoilMode) || (iVersion == 6 && i >= int(stored.m_Head.count)))
            ResetControllerToDefaultValue(i);
        else
            GetController(i)->SetValue(stored.m_afValues[iStored++]);
    m_Shows = std::thread::id();
    m_Values = values;
    // Comes last, because it reads the modes and the harp cutoff from the parameters just set.
    Publish();
    return true;
}

// The breakpoints have the same byte order everywhere
void CRhodesShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    // Header, size and the values in use are 24 + 4 + 50 * 4 = 228 bytes, or fewer if the data is
    // shorter. The rest is copied unchanged.
    const long lValues = std::min(long(offsetof(TSetting, m_afValues[kNumParams])), lSize);
    CPlugInShell::SwapSettingsData(pTo, pFrom, lValues);
    // memmove also works if both pointers are the same or the ranges overlap.
    std::memmove(pTo + lValues, pFrom + lValues, size_t(lSize - lValues));
}
}

// The new shell has no piano yet; OnSetup makes it once the sample rate is needed.
CPlugInShell* NewInstanceCRhodesShell() { return new CRhodesShell; }
