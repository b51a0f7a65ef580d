/*
 * Joins two pitch shifting engines to one set of parameters and lets the mode choose which of them
 * is heard. ControllerChange() turns the controllers into settings for both engines and for the
 * delay of the dry sound. OnExecute() runs that delay, whose result both engines are given, and
 * then the engine in use, or both while ChangeEngine() fades from one to the other. Convert()
 * translates settings and automation from before the mode menu. OnSetup() has to come first, since
 * processing uses the objects it makes.
 */
#include "dsp/spectral/PitchShifter.h"
#include "effects/delay/SampleDelay.h"
#include "effects/pitch/PitchShift.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EPitchShiftParam : int {
    // kOldPreset and kOldMode have no row in kParams, but stored settings are still read by these
    // indices, so the numbers must stay as they are.
    kMix = 1, kSemitones, kCents, kOldPreset, kOldMode, kDelay, kCrossfade, kLink, kMode = 11, kCompensation, kNumParams
};

// The order counts: Settings() works out the grain of the first three from their number, and from
// kManual on takes it from the controller.
enum EPitchShiftMode : long { kDrums, kSpeech, kVocals, kManual, kEachPeriod, kTracking };
// Values of kOldMode. With kOldPresets, kOldPreset chooses the mode.
enum EOldPitchShiftMode : long { kOldPresets, kOldManual, kOldTracking = 3 };
} // namespace

// Songs that are older than this menu may need "Each Period"
static constexpr TParamEntry kModes[] = {
    { "Drums", kDrums }, { "Speech", kSpeech }, { "Vocals", kVocals }, { "-", -1 }, { "Manual", kManual }, { "-", -1 },
    { "Pitch Tracking", kTracking }, { "Each Period", kEachPeriod }
};

static constexpr TParamRow kParams[] = {
    // index         kind                name                    short     unit  min  max  positions preset format
    { kMix,          EParamKind::Linear, "Mix",                  "Mix",    "%",  0,   100, 100,      50 },
    { kSemitones,    EParamKind::Linear, "Semitones",            "Semi",   "",   -12, 12,  24,       0 },
    { kCents,        EParamKind::Linear, "Cents",                "Cents",  "",   -50, 50,  100,      0 },
    { kMode,         EParamKind::Menu,   "Mode",                 "Mode",   "",   0,   0,   0,        kManual, "%f", { .sharedMenu = kModes } },
    { kCompensation, EParamKind::OnOff,  "Latency Compensation", "LatCmp", "",   0,   0,   0,        0 },
    { kDelay,        EParamKind::Log,    "Delay",                "Delay",  "ms", 2,   60,  38,       10, "%f", { .digits = -2 } },
    { kCrossfade,    EParamKind::Linear, "Crossfade",            "Xfade",  "%",  0,   100, 100,      1 },
    { kLink,         EParamKind::Menu,   "Stereo Link",          "Link",   "",   0,   0,   0,        0, "%f", { .menu = { { "Normal" }, { "Invert" } } } },
};

namespace {
// The delay and the crossfade can only be turned in the manual mode
class CDEPPitchShiftReadOnly final : public CDEPDependency
{
public:
    explicit CDEPPitchShiftReadOnly(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
    {
        // The order gives the indices for Watched(): 0 is the mode, 1 and 2 are the controllers
        // that depend on it.
        for (long l : { kMode, kDelay, kCrossfade })
            Watch(Need(l), l == kMode ? C::kUpdateRules + 0L : 0L, 0);
    }
    void UpdateRequest(long, long, long, EventSource) override
    {
        const bool bManual = Watched(0) && Watched(0)->GetValue() == float(kManual);
        for (int i : { 1, 2 })
            if (C* const p = Watched(i))
                bManual ? p->ClrFlag(C::kFlagDisabled) : p->SetFlag(C::kFlagDisabled);
        m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
};

class CPitchShiftShell final : public CPlugInShell
{
public:
    CPitchShiftShell() : CPlugInShell("Dozav Eziduvi", "PShft", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(159), kHasEditor, s_pPitchPath, nullptr);
        m_pWhat = "pitch shifter";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kSemitones, kCents, kMix }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.push_back(kMode); }
    bool SupportsEditorViewControllers() override { return true; }
    // The taps' positions depend on all sound before
    unsigned GetPeculiarities() const override { return kRemembersLoudness; }
    long SetControlsForBusUsage() override // sets the mix to 100 %
    {
        GetController(kMix)->SetValue(100.0f);
        return 1;
    }

    long OnSetup() override
    {
        const long lChannels = NumOutputChannels();
        const float fFs = GetSampleRate();
        // ControllerChange() uses the delay and both engines without checking for null, so they
        // are made before the controllers.
        m_pDryDelay = std::make_unique<CSampleDelay>(fFs, lChannels == 1, lChannels, long(fFs));
        m_pFX = std::make_unique<CPitchShift>(fFs, lChannels);
        m_pTracking = std::make_unique<CPS>(GetMaxFrames(), fFs, lChannels, lChannels);
        m_pTracking->SetTime(10.0f);
        m_Dry.Allocate(size_t(lChannels * GetMaxFrames()));
        m_Next.Allocate(size_t(lChannels * GetMaxFrames()));
        m_vpDry.clear();
        m_vpNext.clear();
        for (long c = 0; c < lChannels; ++c) {
            // Channel c begins at c * GetMaxFrames(), so a longer block would run into the next
            // channel.
            m_vpDry.push_back(m_Dry.data() + c * GetMaxFrames());
            m_vpNext.push_back(m_Next.data() + c * GetMaxFrames());
        }
        // CPitchShift keeps this address, not a copy of the pointers, so m_vpDry must not grow
        // afterwards.
        m_pFX->SetDryBuffers(m_vpDry.data());
        m_pTracking->SetDryBuffers(m_vpDry.data());
        AddControllers(kParams);
        auto* const pModes = static_cast<CCTRLMenu*>(GetController(kMode));
        // These are positions in kModes, not values: the two separators and "Each Period", which
        // Convert() can still set.
        for (int i : { 3, 5, 7 })
            pModes->EnableSelection(i, false, false);
        // Inverting spares the first channel, so with a single one the link would change nothing.
        if (lChannels < 2)
            GetController(kLink)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        NewDependency(std::make_unique<CDEPPitchShiftReadOnly>(this));
        ResetAllControllersToDefaultValue();
        SetRegionGate(m_pFX->RegionGate());
        return 0;
    }

    long GetProcessDelay() override
    {
        // Without compensation this is 0, and the dry sound isn't delayed either. "Drums" shifted
        // up at 48000 Hz has a grain of 480 frames and 50 % crossfade, which gives 10 + 480 *
        // 2.379, or 1152 frames. Tracking reports at least 0.05 s, 2400 frames at that rate.
        return !IsSetUp() || CtrlValue(kCompensation) == 0.0f ? 0
               : Mode() == kTracking ? std::max(long(0.05f * m_fSampleRate), m_pTracking->Latency())
                                     : CPitchShift::Latency(Settings(), m_fSampleRate);
    }
    void ControlChange(long) override
    {
        // Exchange() gives back the delay reported before, so the host hears only of real changes.
        if (const long lDelay = GetProcessDelay(); m_lReportedDelay.Exchange(lDelay) != lDelay) {
            SetProcessDelayChanged();
            AutomationCallback(-1, kHintProcessDelay, -1, kSourceLibrary);
        }
    }

    void ControllerChange(CCTRLController*) override
    {
        const CPitchShift::TSettings settings = Settings();
        // Both engines get the values, also the one that isn't heard, so that it is up to date
        // when the mode changes.
        m_pFX->Set(settings);
        // Twelve semitones double the frequency: 7 semitones and 50 cents are 7.5, a ratio of
        // about 1.542.
        m_pTracking->SetPitchRatio(std::exp2(double(settings.m_fSemitones) / 12.0));
        m_pTracking->SetMix(0.01f * settings.m_fMix);
        m_pTracking->SetInvert(settings.m_bInvert);
        // The dry sound waits as long as the reported delay, to stay in line with the shifted one.
        for (long c = 0; c < NumOutputChannels(); ++c)
            m_pDryDelay->Coefficients(c, float(GetProcessDelay()));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        TProcessInfo dry(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, m_vpDry.data());
        // This comes before the engines, because the outputs may be the input buffers and would
        // overwrite what the delay has to read.
        m_pDryDelay->Process(&dry);
        const bool bTracks = Mode() == kTracking;
        // The first block after a reset takes the chosen engine at once, as there is nothing to
        // fade from.
        if (m_bFresh)
            m_bTracks = bTracks;
        m_bFresh = false;
        // A change under way is finished first. If the mode was switched back meanwhile, the
        // comparison fails again afterwards and a new change begins.
        if (m_lChange < 0 && m_bTracks != bTracks) {
            m_lChange = 0;
            // The engine may have stood still for long, and its old sound must not come back.
            Engine(!m_bTracks).Reset();
        }
        if (m_lChange < 0)
            Engine(m_bTracks).Process(pInfo);
        else
            ChangeEngine(pInfo);
    }
    void OnReset() override
    {
        m_bFresh = true;
        m_lChange = -1;
        m_pFX->Reset();
        m_pTracking->Reset();
        m_pDryDelay->Reset();
    }

    // Older settings have an operating mode and a preset in place of the menu
    static constexpr long kOldCount = 13;
    static EPitchShiftMode Convert(long lMode, long lPreset)
    {
        // Mode 0 with preset 1 becomes kSpeech, with preset 3 or more kEachPeriod. An old mode of
        // 2 has no name here and becomes kEachPeriod too.
        return lMode == kOldPresets    ? lPreset <= kVocals ? EPitchShiftMode(lPreset) : kEachPeriod
               : lMode == kOldManual   ? kManual
               : lMode == kOldTracking ? kTracking
                                       : kEachPeriod;
    }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        if (!CheckCompatibility(header))
            return false;
        if (pConversions && header.count < kOldCount)
            pConversions->insert(pConversions->end(), { { kOldPreset, 3 }, { kOldMode, 4 } });
        return true;
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        const CStoredSetting setting(pBlob, lSize);
        // Six to twelve values mean old settings that do contain kOldMode. The base class has
        // loaded them by now, so the mode set here is the one that stays.
        if (setting.Count() > kOldMode && setting.Count() < kOldCount)
            GetController(kMode)->SetValue(float(Convert(long(setting.Get(kOldMode)), long(setting.Get(kOldPreset)))),
                                           C::kModeLoad);
        return true;
    }
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const*, long) override
    {
        // The new mode depends on both old parameters, but an event carries only one, so the last
        // value of each is kept. Preset 2 gives kVocals at first; a later event with mode 1 turns
        // that into kManual.
        long lMode = 0, lPreset = 0;
        for (TConvertAutoEvent event : vIn) {
            if (event.flags & 1)
                continue;
            if (event.index == kOldMode)
                lMode = event.position;
            else if (event.index == kOldPreset)
                lPreset = event.position;
            event.index = kMode;
            GetController(kMode)->MapValueToFaderPos(float(Convert(lMode, lPreset)), event.position);
            vOut.push_back(event);
        }
        return true;
    }

private:
    long Mode() const { return long(CtrlValue(kMode)); }
    CPitchShift::TSettings Settings() const
    {
        const long lMode = Mode();
        const bool bManual = lMode >= kManual;
        // "Speech" gets 20 ms, "Vocals" 30 ms. m_fReserve keeps its default of 12.5, the sum of
        // the highest semitones and cents, so the latency is the same for every shift up with
        // equal grain and crossfade.
        return { .m_fMix = CtrlValue(kMix),
                 .m_fSemitones = CtrlValue(kSemitones) + 0.01f * CtrlValue(kCents),
                 .m_fGrain = bManual ? CtrlValue(kDelay) : 10.0f * float(lMode + 1),
                 .m_fCrossfade = bManual            ? CtrlValue(kCrossfade)
                                 : lMode == kVocals ? 66.0f
                                                    : 50.0f,
                 .m_bEachPeriod = lMode == kEachPeriod,
                 .m_bInvert = CtrlValue(kLink) != 0.0f };
    }

    CBasicFX& Engine(bool bTracks) { return bTracks ? static_cast<CBasicFX&>(*m_pTracking) : *m_pFX; }

    // The other engine first plays unheard, so that its delay line fills, then takes over
    void ChangeEngine(TProcessInfo* pInfo)
    {
        TProcessInfo next(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, m_vpNext.data());
        Engine(!m_bTracks).Process(&next); // first: outputs may be inputs
        Engine(m_bTracks).Process(pInfo);
        // For 0.15 s only the old engine is heard, then the new one fades in over 1/50 s. At 48000
        // Hz that is 7200 frames and about 960 more. m_lChange counts across blocks, so their
        // length doesn't alter the fade.
        const float fStart = 0.15f * m_fSampleRate, fStep = 50.0f / m_fSampleRate;
        for (long c = 0; c < NumOutputChannels(); ++c)
            if (float* const pOut = pInfo->m_ppOutputs[c])
                for (long i = 0; i < pInfo->m_lFrames; ++i)
                    pOut[i] +=
                        std::clamp((float(m_lChange + i) - fStart) * fStep, 0.0f, 1.0f) * (m_vpNext[c][i] - pOut[i]);
        m_lChange += pInfo->m_lFrames;
        // The new engine has reached full level by now, so playing it alone from the next block on
        // makes no jump.
        if ((float(m_lChange) - fStart) * fStep >= 1.0f) {
            m_bTracks = !m_bTracks;
            m_lChange = -1;
        }
    }

    std::unique_ptr<CPitchShift> m_pFX;
    std::unique_ptr<CPS> m_pTracking;
    std::unique_ptr<CSampleDelay> m_pDryDelay;
    CAlignedBuffer<float> m_Dry, m_Next;
    std::vector<float*> m_vpDry, m_vpNext;
    bool m_bTracks = false; // which engine plays
    bool m_bFresh = true;
    // -1 means that no change is under way.
    long m_lChange = -1; // frames since a change of the engine began
    TShared<long> m_lReportedDelay{ 0 };
};
} // namespace
}

CPlugInShell* NewInstanceCPitchShiftShell() { return new CPitchShiftShell; }
