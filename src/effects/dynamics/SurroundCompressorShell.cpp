/*
 * Compresses up to eight channels of a surround layout, with one set of parameters for the main
 * channels, a second for the LFE and four parameters per channel. OnSetup builds the engine, the
 * controllers and nine fader groups for the current layout. EngineChange passes values to the
 * engine, while ControlChange and UpdateGroups decide which channels' faders move together.
 * Loading takes the channels out of their groups, converts settings of other layouts or of the
 * stereo compressor, and puts the channels back. UserIdle announces new meter values, and
 * OnGetProperty collects them in one record.
 */
#include "framework/Interpolator.h"
#include "effects/EffectProperties.h"
#include "effects/dynamics/Compressor.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "params/GroupRules.h"
#include "platform/Convert.h"
#include "platform/Host.h"
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;
using Param = CCompressorBase;

namespace {
// Stored settings use these indices, so they must not move. Eight channels with four parameters
// from kFirstChannel, 22, end at 22 + 8 * 4 = 54, the fixed kNumParams, even when the layout has
// fewer channels.
enum ESurroundParam : int {
    kLayout = 1, kMode, kAutoGain, kAttack, kRelease, kAutoRelease, kRatio, kSoftknee, kLimiter, kLimiterThreshold,
    kDetector, kLinkMode, kLFEAttack, kLFERelease, kLFEAutoRelease, kLFERatio, kLFESoftknee, kLFELimiter,
    kLFELimiterThreshold, kLFEDetector, kDefeatGroups, kFirstChannel, kNumParams = 54
};
// Offsets within a channel's block of four. ConvertLayout also uses them as positions in
// kChannelRows, so both must keep the same order.
enum EChannelParam : int { kBypass, kLink, kThreshold, kOutputLevel, kNumChannelParams };
} // namespace

static constexpr TParamRow kMainRows[] = {
    { kLayout,           EParamKind::Linear,    "*",                 "*",      "",   0,   85,   85,  0,    "%f", { .flags = C::kFlagFixed } },      // the layout that a setting was made for
    { kMode,             EParamKind::Menu,      "Mode",              "Mode",   "",   0,   0,    0,   0,    "%f",
        { .flags = C::kFlagTakenOver,
          .menu = { { "Juniper", 0 }, { "Studio VCA", 1 }, { "Divuvi DID", 2 }, { "Vintage VCA", 4 }, { "Vintage FET", 5 }, { "Vintage Opto", 6 } } } },
    { kAutoGain,         EParamKind::Menu,      "Auto Gain",         "AutoG",  "",   0,   0,    0,   2,    "%f", { .menu = { { "Off" }, { "0dB" }, { "-12dB" } } } },
    { kAttack,           EParamKind::TwoLinear, "Main Attack",       "Att",    "ms", 0,   200,  100, 10,   "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kRelease,          EParamKind::Log,       "Main Release",      "Rel",    "ms", 5,   5000, 119, 2500, "%f", { .digits = -2 } },
    { kAutoRelease,      EParamKind::OnOff,     "Main Auto Release", "AutRel", "",   0,   0,    0,   1 },
    { kRatio,            EParamKind::Log,       "Main Ratio",        "Ratio",  ":1", 1,   30,   85,  2,    "%f", { .digits = -2 } },
    { kSoftknee,         EParamKind::Linear,    "Main Softknee",     "SK",     "",   0,   1,    10,  0 },
    { kLimiter,          EParamKind::OnOff,     "Main Limiter",      "Lmtr",   "",   0,   0,    0,   1 },
    { kLimiterThreshold, EParamKind::Linear,    "Main Limiter",      "Lmtr",   "",   -10, 0,    100, 0 },
    { kDetector,         EParamKind::Menu,      "Main Peak/RMS",     "Pk/RMS", "",   0,   0,    0,   1,    "%f", { .menu = { { "Peak" }, { "RMS" } } } },
    { kLinkMode,         EParamKind::Menu,      "Main Link Mode",    "LM",     "",   0,   0,    0,   0,    "%f", { .menu = { { "Max" }, { "Sum" } } } },
    { kDefeatGroups,     EParamKind::OnOff,     "Defeat Groups",     "DefGrp", "",   0,   0,    0,   0 },
};
// The ranges match those of the main rows, but the detector starts on Peak instead of RMS. OnSetup
// adds these rows when the layout has an LFE, so code that walks over the indices has to check
// that a controller exists.
static constexpr TParamRow kLFERows[] = {
    { kLFEAttack,           EParamKind::TwoLinear, "LFE Attack",       "L Att",   "ms", 0,   200,  100, 10,   "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kLFERelease,          EParamKind::Log,       "LFE Release",      "L Rel",   "ms", 5,   5000, 119, 2500, "%f", { .digits = -2 } },
    { kLFEAutoRelease,      EParamKind::OnOff,     "LFE Auto Release", "L ARel",  "",   0,   0,    0,   1 },
    { kLFERatio,            EParamKind::Log,       "LFE Ratio",        "L Rtio",  ":1", 1,   30,   85,  2,    "%f", { .digits = -2 } },
    { kLFESoftknee,         EParamKind::Linear,    "LFE Softknee",     "L SK",    "",   0,   1,    10,  0 },
    { kLFELimiter,          EParamKind::OnOff,     "LFE Limiter",      "L Lmtr",  "",   0,   0,    0,   1 },
    { kLFELimiterThreshold, EParamKind::Linear,    "LFE Limiter",      "L LmThr", "",   -10, 0,    100, 0 },
    { kLFEDetector,         EParamKind::Menu,      "LFE Peak/RMS",     "L P/RMS", "",   0,   0,    0,   0,    "%f", { .menu = { { "Peak" }, { "RMS" } } } },
};
// The index column is an offset here, to which OnSetup adds the channel's first index. Link values
// 0 to 2 are the groups A to C, and -1 is none. Threshold positions are 0.75 dB apart up to -20 dB
// and get finer above, down to 0.1 dB near the top.
static constexpr TParamRow kChannelRows[] = {
    { kBypass,      EParamKind::OnOff,  "Bypass",      nullptr, "",   0,   0,  0,   0 },
    { kLink,        EParamKind::Menu,   "Link",        nullptr, "",   0,   0,  0,   0,   "%f", { .menu = { { "A", 0 }, { "B", 1 }, { "C", 2 }, { "- ", -1 } } } },
    { kThreshold,   EParamKind::Points, "Threshold",   nullptr, "dB", 0,   0,  120, -20, "#3.2f",
        { .plus = true, .points = { { 0, -50 }, { 20, -35 }, { 40, -20 }, { 60, -10 }, { 80, -5 }, { 100, -2 }, { 120, 0 } } } },
    { kOutputLevel, EParamKind::Linear, "OutputLevel", nullptr, "dB", -20, 20, 80,  0 },
};

static constexpr tIOConfig const* kConfigs[] = { &kThroughLCRS, &kThroughQuad, &kThrough51,       &kThrough61,
                                                 &kThrough71,   &kThroughSDDS, &kThrough71Legacy, nullptr };

namespace {
// How a setting for another layout is converted: pairs of a channel here and the stored channel that it gets, -1 for
// the defaults. The layouts are given by their IDs.
struct TConversion
{
    long m_lHere, m_lStored;
    std::initializer_list<std::pair<int, int>> m_Moves;
};
} // namespace
// For layout 29 and a setting from 23, channel 4 gets stored channel 2, channel 2 gets 3 and
// channel 5 gets the defaults; channel 3 isn't named and keeps its number. Pairs of layouts
// without an entry keep the channel numbers.
static TConversion const kConversions[] = {
    { 17, 23, { { 2, 3 } } },
    { 23, 29, { { 2, 4 } } },
    { 23, 35, { { 2, 4 }, { 3, 5 } } },
    { 23, 47, { { 2, 6 } } },
    { 29, 17, { { 4, -1 } } },
    { 29, 23, { { 4, 2 }, { 2, 3 }, { 5, -1 } } },
    { 29, 35, { { 5, 6 } } },
    { 29, 47, { { 4, 6 }, { 5, 7 } } },
    { 35, 17, { { 4, -1 }, { 5, -1 }, { 6, -1 } } },
    { 35, 23, { { 4, 2 }, { 2, 3 }, { 5, -1 }, { 6, -1 } } },
    { 35, 29, { { 6, 5 }, { 5, -1 } } },
    { 35, 47, { { 5, -1 }, { 4, 6 }, { 6, 7 } } },
    { 47, 17, { { 4, 3 }, { 6, -1 }, { 7, -1 } } },
    { 47, 23, { { 2, 3 }, { 4, 3 }, { 5, 3 }, { 6, 2 }, { 7, -1 } } },
    { 47, 29, { { 4, 2 }, { 5, 3 }, { 6, 4 }, { 7, 5 } } },
    { 47, 35, { { 4, 2 }, { 5, 3 }, { 6, 4 }, { 7, 6 } } },
};

namespace {
class CSurroundCompressorShell final : public CPlugInShell
{
public:
    CSurroundCompressorShell() : CPlugInShell("Surround Compressor", "S-Comp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(266), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "compressor for surround sound";
    }

    tIOConfig const* const* GetIOConfigList() const override { return kConfigs; }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        const long lChannels = Channels();
        m_vDisplay.clear();
        // Inverted: the position where each channel is shown
        if (long* pMap = CreateChannelMapUItoDSP(GetInputBusFormat(0))) {
            // The map gives a channel for a position and is turned round: pMap[1] = 2 becomes
            // m_vDisplay[2] = 1. After that the map is no longer needed.
            m_vDisplay.resize(size_t(lChannels));
            for (long i = 0; i < lChannels; ++i)
                m_vDisplay[pMap[i]] = i;
            DeleteChannelMap(pMap);
        }
        m_pFX =
            std::make_unique<CCompressor>(GetSampleRate(), lChannels, NumOutputChannels(), this, GetMaxFrames(), false);
        m_pFX->m_bExternalSideChainOff = true;
        AddControllers(kMainRows);
        // Becomes part of a saved setting, so that OnSetSettings can tell which layout the setting
        // came from.
        GetController(kLayout)->SetPresetValue(float(LayoutID()));
        if (!m_bSidechainsAreSupported)
            GetController(kLinkMode)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        m_lLFE = -1;
        // Runs downwards, so the lowest channel wins if several are an LFE; without one, -1 stays.
        for (long c = lChannels - 1; c >= 0; --c)
            if (GetHost()->GetChannelID(GetInputBusFormat(0), c) == kSpeakerLFE)
                m_lLFE = c;
        if (m_lLFE >= 0)
            AddControllers(kLFERows);
        // Three kinds of fader by the three groups A, B and C. NewDependency takes over the
        // ownership, and m_apGroups keeps plain pointers. The comparison with the first row picks
        // out the bypass kind.
        for (auto& aKind : m_apGroups)
            for (CDEPSliderGroup*& pGroup : aKind) {
                int iStatus = 0;
                auto pNew = std::make_unique<CDEPSliderGroup>(this, int(lChannels), &iStatus, &aKind == &m_apGroups[0]);
                if (iStatus == -1)
                    return -1;
                if (&aKind != &m_apGroups[0]) // while bypass is the same in the whole group
                    pNew->LetLanesPart();
                pGroup = pNew.get();
                NewDependency(std::move(pNew));
            }
        // Matches the new groups, which are still empty. A value left from an earlier setup could
        // make UpdateGroups skip a channel.
        std::fill_n(m_aiFaders, 8, -1);
        m_vNames.clear();
        // The reserve keeps push_back from moving the strings, so the name pointers handed out
        // below stay valid.
        m_vNames.reserve(size_t(lChannels) * kNumChannelParams);
        for (long c = 0; c < lChannels; ++c) {
            char const* pChannel = GetHost()->GetChannelName(GetOutputBusFormat(0), c);
            for (TParamRow row : kChannelRows) {
                m_vNames.push_back(std::string(pChannel ? pChannel : "") + " " + row.m_pName);
                row.m_pName = m_vNames.back().c_str();
                AddControllers({ &row, 1 }, Index(c, 0));
            }
            // First, because groups keep the distances that they find
            ResetControllerToDefaultValue(Index(c, kThreshold));
            ResetControllerToDefaultValue(Index(c, kOutputLevel));
            for (int iGroup : { 0, 1, 2, -1 }) // each group once now: later the audio thread may do it
                SetGroup(c, iGroup);
        }
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kMode) {
            // Made once: this may be the audio thread
            static __KolxNumber const* const s_apNumbers[] = { KolxNumberWithLong(0), KolxNumberWithLong(1) };
            // Modes 1 and 2 send the number 0; modes 0, 4, 5 and 6 send 1.
            const float f = CtrlValue(kMode);
            BroadcastNotification(kNewsMode, s_apNumbers[f >= 1.0f && f <= 3.0f ? 0 : 1], false);
        } else if (lIndex == kDefeatGroups ||
                   (lIndex >= kFirstChannel && (lIndex - kFirstChannel) % kNumChannelParams == kLink)) {
            UpdateGroups();
        }
    }

    void EngineChange(long lIndex, float f) override
    {
        const bool bLFE = lIndex >= kLFEAttack && lIndex <= kLFEDetector;
        const auto set = [=, this](long lParam, float fValue) { // of the main channels or the LFE
            // Without an LFE, m_lLFE is -1 and equals no channel, so main values reach all
            // channels and LFE values none.
            for (long c = 0; c < NumOutputChannels(); ++c)
                if ((c == m_lLFE) == bLFE)
                    m_pFX->Coefficients(c, lParam, fValue);
        };
        switch (lIndex) {
        case kLayout: break;
        case kMode: // the new model needs all parameters
            m_pFX->SetType(-1, CCompressor::eCompType(int(f)));
            // Starts above kMode, so the recursion ends after one level. Indices without a
            // controller are passed over.
            for (int i = kAutoGain; i < kNumParams; ++i)
                if (i != kMode && GetController(i))
                    EngineChange(i, CtrlValue(i));
            return;
        case kAutoGain:
            // The menu gives 0, 1 or 2: Off is sent as a point of 1, the other two as 0 and -12.
            m_pFX->Coefficients(-1, Param::kAutoGainPointDb, f == 0.0f ? 1.0f : f == 1.0f ? 0.0f : -12.0f);
            return;
        case kAttack:
        case kLFEAttack: set(Param::kAttackMs, f); return;
        case kRelease:
        case kLFERelease: set(Param::kReleaseMs, f); return;
        case kAutoRelease:
        case kLFEAutoRelease: set(Param::kReleaseFactor, f > 0.0f ? 0.5f : 1.0f); return;
        case kRatio:
        case kLFERatio: {
            C const* const pController = GetController(int(lIndex));
            long lPosition = pController->GetPosition();
            // Several positions show the same ratio: the one that loading it gives
            pController->MapValueToFaderPos(f, lPosition);
            set(Param::kRatioPosition, float(lPosition) / float(pController->GetMaxPosition()));
            set(Param::kRatio, f);
            return;
        }
        case kSoftknee:
        case kLFESoftknee: set(Param::kKnee, f); return;
        case kLimiter:
        case kLFELimiter: set(Param::kLimiterOn, f); return;
        case kLimiterThreshold:
        case kLFELimiterThreshold: set(Param::kLimiterThresholdDb, f); return;
        case kDetector:
        case kLFEDetector: set(Param::kDetector, f); return;
        case kLinkMode: m_pFX->SetLinkMode(-1, f == 0.0f ? CCompressor::kLinkMaximum : CCompressor::kLinkMean); return;
        case kDefeatGroups: return;
        default: {
            // Index 33 is 11 above kFirstChannel: 11 / 4 is channel 2, and 11 % 4 is 3, the output
            // level.
            const long lChannel = (lIndex - kFirstChannel) / kNumChannelParams;
            switch ((lIndex - kFirstChannel) % kNumChannelParams) {
            case kBypass: m_pFX->Coefficients(lChannel, CCompressor::kBypass, f); return;
            case kLink: LinkGroups(); return;
            case kThreshold: m_pFX->Coefficients(lChannel, Param::kThresholdDb, f); break;
            case kOutputLevel: m_pFX->Coefficients(lChannel, Param::kMakeUpDb, f); break;
            }
        }
        }
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->m_bMetersShown = NumPlugInUsers() != 0;
        m_pFX->Process(pInfo);
    }
    void OnReset() override
    {
        // Does the work of OnBegin and also clears the lanes, which OnBegin leaves alone. The
        // group pointers are used without a check, so OnSetup must have succeeded.
        OnBegin();
        for (auto& aKind : m_apGroups)
            for (CDEPSliderGroup* pGroup : aKind)
                pGroup->ForgetLanes();
    }
    void OnBegin() override { m_pFX->Reset(); } // the first block's lanes count

    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override // accepts the stereo compressor's settings, too
    {
        // The base checks a copy that carries this plug-in's ID, so its other checks still apply
        // to the stereo compressor's settings.
        tSetHeader own = header;
        if (own.plugInID == kCompressor)
            own.plugInID = uint32_t(GetPlugInID());
        return CPlugInShell::CheckCompatibility(own);
    }

    using CPlugInShell::OnSetSettings;
    // The order matters: take the faders out of their groups, convert and load, then group them
    // again. Otherwise setting one fader could move others of its group that are already loaded.
    // Once m_bLoading is set there is a single way out, so a failed load gets its groups back,
    // too; an early return would leave the channels ungrouped.
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        CStoredSetting setting(pBlob, lSize);
        if (!CheckCompatibility(setting.Header()))
            return false;
        m_bLoading = true;
        UpdateGroups();
        bool bLoaded = true;
        if (setting.Header().plugInID == kCompressor) {
            ConvertCompressor(setting);
            PushAll(); // also unchanged values
        } else {
            if (setting.Count() > kLayout)
                ConvertLayout(setting, ToInt64(setting.Get(kLayout)));
            // Loads the converted copy, not pBlob. It still holds the ID of the stored layout, so
            // the next line puts the current one back.
            bLoaded = CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags);
            GetController(kLayout)->SetValue(float(LayoutID()), C::kModeLoad);
        }
        ControllerChanged();
        m_bLoading = false;
        UpdateGroups();
        return bLoaded;
    }

    // All meters at once
    void const* GetPropertyInfo(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kMeters
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kMeters)
            return CPlugInShell::OnGetProperty(pID);
        TMeterRecord record;
        const long lChannels = Channels();
        const bool bPlays = Plays();
        for (long c = 0; c < lChannels; ++c) {
            const float fReduction = m_pFX->GetGainReduction(c);
            // When nothing plays, the engine's last reduction doesn't count and 0 dB is shown,
            // which the map turns into 0.
            record.m_afReduction[c] = Map(kReductionMap, bPlays ? fReduction : 0.0f);
            record.m_afInput[c] = Map(kInputMap, m_pFX->GetInputLevel(c));
            record.m_afOutput[c] = OutputMap(m_pFX->GetOutputLevel(c));
            // The small margin above 1 keeps rounding from counting as limiting. The LFE has a
            // flag of its own.
            if (m_pFX->GetLimiterAction(c) > 1.0001f)
                (c == m_lLFE ? record.m_fLFELimits : record.m_fLimits) = 1.0f;
            // Bits go by display position, not by channel: a channel shown at position 3 sets the
            // bit with the value 8.
            if (m_pFX->GetSCAction(c) >= 0.9f)
                record.m_uDriving |= 1u << m_vDisplay[c];
        }
        record.m_fLimiter = OutputMap(CtrlValue(kLimiterThreshold));
        if (m_lLFE >= 0)
            record.m_fLFELimiter = OutputMap(CtrlValue(kLFELimiterThreshold));
        m_pFX->GetSCAction(lChannels);
        record.m_iChannels = int(lChannels);
        record.m_iLFE = int(m_lLFE);
        return VXPlugInUserDataCpp_Data(&record, sizeof record);
    }
    void UserIdle() override
    {
        const bool bPlays = Plays();
        // The exchange must stay on the left of the ||. Behind bPlays it would be skipped during
        // playback, and the drop at the end would be missed.
        if (std::exchange(m_bMetersMove, bPlays) || bPlays) // also once after the end, when they drop
            BroadcastPropertyChange(MakePropertyID(kMeters), nullptr, false);
    }

private:
    using enum SurroundCompressor::EProperty;
    using enum SurroundCompressor::ENews;
    using TMeterRecord = SurroundCompressor::TMeterRecord;
    static constexpr uint32_t kCompressor = 154;
    // Both maps share the levels of kLevels. An input of -5 dB gives about 0.66 and a reduction of
    // -5 dB about 0.49, because the reduction map runs the other way: the deeper the reduction,
    // the higher the value.
    static constexpr float kLevels[] = { -50, -20, -10, -5, -2, 0 },
                           kInputMap[] = { 0, 0.31578946f, 0.4868421f, 0.65789473f, 0.82894737f, 1 },
                           kReductionMap[] = { 1, 0.82894737f, 0.65789473f, 0.4868421f, 0.31578946f, 0 };
    static_assert(sizeof(TMeterRecord) == 124);
    static float Map(float const* pY, float fDB) { return CInterpolator::GetInterpolatedValue(kLevels, pY, 6, fDB); }
    // Linear, with -20 dB at 0, 0 dB at 0.5 and 20 dB at 1, and held at both ends.
    static float OutputMap(float fDB) { return std::clamp(0.5f + fDB / 40.0f, 0.0f, 1.0f); }

    // Channel 7 with kOutputLevel gives 22 + 28 + 3 = 53, the last index below kNumParams.
    static int Index(long lChannel, int iParam) { return int(kFirstChannel + lChannel * kNumChannelParams + iParam); }
    bool Plays() const { return m_pFX && m_pFX->SecondsSinceProcess() < 0.5; }
    // Eight is the size of m_aiFaders and the number of channel blocks that fit below kNumParams.
    long Channels() const { return std::min(NumInputChannels(), 8L); }
    long LayoutID() const
    {
        for (tIOConfig const* pConfig : kConfigs)
            if (pConfig && pConfig->inputs[0] == GetInputBusFormat(0))
                return pConfig->id;
        return 0;
    }

    void PushAll()
    {
        // Begins after kLayout and kMode and skips indices without a controller, such as those of
        // channels that the layout lacks.
        for (int i = kAutoGain; i < kNumParams; ++i)
            if (C* pController = GetController(i))
                pController->PutInEffect();
    }
    void SetGroup(long lChannel, int iGroup) // groups a channel's faders; iGroup -1: none
    {
        static constexpr int kGrouped[] = { kBypass, kThreshold, kOutputLevel };
        for (size_t k = 0; k < std::size(kGrouped); ++k) {
            // Leaves all three groups of this kind before joining one, so a fader is in one group
            // at most. With -1 it stays out.
            for (CDEPSliderGroup* pGroup : m_apGroups[k])
                pGroup->RemoveControllerWithID(Index(lChannel, kGrouped[k]));
            if (iGroup >= 0 && iGroup < 3)
                m_apGroups[k][iGroup]->AddControllerWithID(Index(lChannel, kGrouped[k]));
        }
    }

    // Channels of a group move their faders together, unless kDefeatGroups is on
    void UpdateGroups()
    {
        m_GroupChange.Run([this] {
            for (long c = 0; c < Channels(); ++c) {
                const bool bOff = m_bLoading || CtrlValue(kDefeatGroups) > 0.0f;
                const int iFaders = bOff ? -1 : int(CtrlValue(Index(c, kLink)));
                // Acts when the group in effect changes. A channel linked to A goes from 0 to -1
                // when kDefeatGroups is turned on and leaves; when it is turned off, the channel
                // joins A again.
                if (std::exchange(m_aiFaders[c], iFaders) != iFaders)
                    SetGroup(c, iFaders);
            }
        });
    }
    void LinkGroups() // channels of a group share one gain in the engine
    {
        const auto group = [this](long c) { return int(CtrlValue(Index(c, kLink))); };
        // Builds the links anew from all pairs, so pairs that a changed link has ended disappear.
        // Channels with -1 stay apart although their values are equal. kDefeatGroups isn't looked
        // at: it frees the faders, while the channels of a group go on sharing their gain.
        m_pFX->ClearAllLinks();
        for (long a = 0; a < Channels(); ++a)
            for (long b = a + 1; b < Channels(); ++b)
                if (group(a) >= 0 && group(a) == group(b))
                    m_pFX->SetLink(a, b, false);
        m_pFX->CompileLinkage();
    }

    void ConvertLayout(CStoredSetting& setting, long lStored) const
    {
        const auto same = [](long l) { return l == 53 ? 47 : l; }; // legacy 7.1 has C and LFE where SDDS has them
        // Moves read from this copy because a target can also be a later source. For layout 47
        // from 23, channel 2 is overwritten with channel 3 before channel 6 takes the stored
        // channel 2.
        const CStoredSetting old = setting;
        const auto copy = [&](long lTo, long lFrom) { // a channel, or its defaults
            for (int i = 0; i < kNumChannelParams; ++i)
                setting.Set(Index(lTo, i), lFrom < 0 ? kChannelRows[i].m_fPreset : old.Get(Index(lFrom, i), 0.0f));
        };
        for (tIOConfig const* pConfig : kConfigs) // channels that the stored layout lacks were saved as 0
            if (pConfig && pConfig->id == lStored) {
                const long lChannels = NumChannelsForFormat(pConfig->inputs[0]);
                for (long c = lChannels; c < 8; ++c)
                    copy(c, -1);
                if (lChannels <= 4) // no LFE either
                    for (TParamRow const& row : kLFERows)
                        setting.Set(row.m_iIndex, row.m_fPreset);
            }
        // Has to follow the defaults above, because a move may fill a channel that the stored
        // layout lacked.
        for (TConversion const& conversion : kConversions)
            if (conversion.m_lHere == same(LayoutID()) && conversion.m_lStored == same(lStored))
                for (auto const& [iTo, iFrom] : conversion.m_Moves)
                    copy(iTo, iFrom);
    }

    // Applies the stereo compressor's values to every channel
    void ConvertCompressor(CStoredSetting const& setting)
    {
        // Holds the stored index, the target here and the target for the LFE, where 0 means none.
        // Stored value 3 sets both kAttack and kLFEAttack, while stored value 10 sets kMode alone.
        static constexpr struct { int m_iFrom, m_iTo, m_iToLFE; } kPairs[] = {
            { 10, kMode, 0 }, { 8, kAutoGain, 0 }, { 3, kAttack, kLFEAttack }, { 4, kRelease, kLFERelease }, { 2, kRatio, kLFERatio }, { 6, kSoftknee, kLFESoftknee },
            { 7, kDetector, kLFEDetector }, { 13, kLimiter, kLFELimiter }, { 12, kLimiterThreshold, kLFELimiterThreshold }, { 14, kAutoRelease, kLFEAutoRelease },
            { 11, kLinkMode, 0 }
        };
        // A shorter setting ends before some of these indices; their parameters are then left as
        // they are.
        for (auto const& pair : kPairs)
            if (pair.m_iFrom < setting.Count())
                for (int iTo : { pair.m_iTo, pair.m_iToLFE })
                    if (iTo)
                        SetParam(iTo, setting.Get(pair.m_iFrom));
        for (long c = 0; c < Channels(); ++c) {
            SetParam(Index(c, kBypass), 0.0f);
            // Link 0 is group A, so all channels share one gain, and their faders are grouped once
            // loading has ended, if kDefeatGroups is off.
            SetParam(Index(c, kLink), 0.0f);
            if (setting.Count() > 1)
                SetParam(Index(c, kThreshold), setting.Get(1));
            if (setting.Count() > 5)
                SetParam(Index(c, kOutputLevel), setting.Get(5));
        }
    }

    std::unique_ptr<CCompressor> m_pFX;
    CDEPSliderGroup* m_apGroups[3][3] = {}; // bypass, threshold, output level of A, B, C
    std::vector<std::string> m_vNames;
    std::vector<long> m_vDisplay;
    CRecompute m_GroupChange; // guards m_aiFaders, the group of each channel's faders; -1: none
    int m_aiFaders[8] = { -1, -1, -1, -1, -1, -1, -1, -1 };
    long m_lLFE = -1;
    bool m_bMetersMove = false;
    // Groups are made after loading, because a channel that joins one takes its bypass
    TShared<bool> m_bLoading{ false };
};
} // namespace
}

CPlugInShell* NewInstanceCSurroundCompressorShell() { return new CSurroundCompressorShell; }
