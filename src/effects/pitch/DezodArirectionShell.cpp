/*
 * Wraps the pitch corrector as a plug-in and keeps root, scale, note switches and bypasses in
 * agreement. ControlChange rewrites the related controls through Turn, while EngineChange hands
 * values to the engine. Following the song's key is split in two: OnExecute stores the key, and
 * OnCatchUp turns root and scale to it. Results go the other way: UserIdle announces a property, a
 * request for it reaches ShowNotes, and that posts the notes and deviations as live values.
 * OnSetup has to come first, as it makes the engine that processing and parameter changes use
 * without a check.
 */
#include "effects/EffectProperties.h"
#include "effects/pitch/DezodArirection.h"
#include "effects/pitch/ScaleMenu.h"
#include "framework/MeterInfo.h"
#include "params/CTRLMenu.h"
#include "platform/Clocks.h"
#include "platform/MusicalContext.h"
#include "platform/RenderThread.h"
#include "platform/SyncValues.h"
#include "platform/Shared.h"

inline namespace vxdsp {

using C = CCTRLController;
using FX = CDezodArirection;

namespace {
// EngineChange passes the index on unchanged, so the numbers taken from FX must stay the engine's
// own, and the others must not collide with indices to which it reacts.
enum EDezodArirectionParam : int {
    kReference = FX::kReference, kUse = FX::kUse, kRoot = 17, kScale, kDetune = FX::kDetune, kResponse = FX::kResponse,
    kBypassAll = FX::kBypassAll, kTolerance = FX::kTolerance, kGlobalTuning = 44, kBypass = FX::kBypass,
    kRange = FX::kLowRange, kShowPitch, kFollowSongKey, kAlternative, kNeural = FX::kNeural, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                  name              short       unit  min   max  positions preset
    { kDetune,        EParamKind::Linear,   "Detune",         "Detune",   "ct", -50,  50,  100, 0 },
    { kReference,     EParamKind::Linear,   "Reference",      "Ref",      "ct", -100, 100, 200, 0 },
    { kRoot,          EParamKind::RootNote, "Root Note",      "Root",     "",   0,    0,   0,   0 },
    { kRange,         EParamKind::Menu,     "Pitch Range",    "Range",    "",   0,    0,   0,   0, "%f", { .menu = { { "Normal" }, { "Low" } } } },
    { kBypassAll,     EParamKind::OnOff,    "Bypass All",     "bypall",   "",   0,    0,   0,   0 },
    { kGlobalTuning,  EParamKind::OnOff,    "Global Tuning",  "GlobTune", "",   0,    0,   0,   1 },
    { kShowPitch,     EParamKind::Menu,     "Show Pitch",     "Show Pitch", "", 0,    0,   0,   0, "%f", { .menu = { { "Input" }, { "Output" } } } },
    { kFollowSongKey, EParamKind::OnOff,    "Follow Song Key", "FSK",     "",   0,    0,   0,   0 },
    { kAlternative,   EParamKind::Fix,      "",               "",         "",   0,    0,   0,   0 },
};
static constexpr TParamRow kFullParams[] = {
    { kScale,    EParamKind::Menu, "Scale/Chord Type", "Scale/Chord", "",   0, 0,   0,   1 },
    { kResponse, EParamKind::Poly, "Response",         "Rspons",      "ms", 0, 999, 100, 0, "#3.2f", { .digits = 3, .exponent = 2, .linearShare = 0.028f } },
};
static constexpr TParamRow kNotFixed[] = {
    { kTolerance, EParamKind::Linear, "Tolerance",              "Tlrnce", "Cent", 0, 50, 50, 10 },
    { kNeural,    EParamKind::OnOff,  "Neural Pitch Detection", "Neural", "",     0, 0,  0,  0, "%f", { .softMute = true } },
};
// Stands in for kNotFixed on the simplified platforms. The two parameters still exist there, so
// reading them works, but the tolerance stays at 10 and neural detection stays off.
static constexpr TParamRow kFixed[] = {
    { kTolerance, EParamKind::Fix, "Tolerance",              "Tlrnce", "Cent", 0, 0, 0, 10 },
    { kNeural,    EParamKind::Fix, "Neural Pitch Detection", "Neural", "",     0, 0, 0, 0 },
};
static constexpr char const* kPitchClasses[][2] = {
    { "Use C", "UseC" }, { "Use C#", "UseC#" }, { "Use D", "UseD" }, { "Use D#", "UseD#" }, { "Use E", "UseE" }, { "Use F", "UseF" },
    { "Use F#", "UseF#" }, { "Use G", "UseG" }, { "Use G#", "UseG#" }, { "Use A", "UseA" }, { "Use A#", "UseA#" }, { "Use B", "UseB" },
};
static constexpr char const* kBypassNames[][2] = {
    { "Bypass C", "BypC" }, { "Bypass C#", "BypC#" }, { "Bypass D", "BypD" }, { "Bypass D#", "BypD#" }, { "Bypass E", "BypE" }, { "Bypass F", "BypF" },
    { "Bypass F#", "BypF#" }, { "Bypass G", "BypG" }, { "Bypass G#", "BypG#" }, { "Bypass A", "BypA" }, { "Bypass A#", "BypA#" }, { "Bypass B", "BypB" },
};

namespace {
// Bypassing a note also puts it to use, until the bypass ends
class CDEPAutoOn final : public CDEPDependency
{
public:
    CDEPAutoOn(CPlugInShell* pShell, long lBypass, long lUse) : CDEPDependency(Need(pShell))
    {
        // The order matters: UpdateRequest takes the bypass as Watched(0) and the use switch as
        // Watched(1).
        for (long l : { lBypass, lUse })
            Watch(Need(l), C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
    }
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override
    {
        C *const pBypass = Watched(0), *const pUse = Watched(1);
        if (!pBypass || !pUse)
            return;
        const auto set = [&](C* p, long lNew) {
            p->SetFaderPosition(lNew, lMode, this, lIndex, eSource, false);
            m_pShell->RememberControlChange(p->GetIndex()); // the engine needs the value, whoever has set it
        };
        // The use switch itself was turned, so the end of the bypass must no longer switch the
        // note off. If it was turned off, the bypass ends too, since a bypassed note has to be in
        // use.
        if (lIndex != pBypass->GetIndex()) {
            m_bSwitchedOn = false;
            if (lPosition == 0 && pBypass->GetPosition() == 1)
                set(pBypass, 0);
        } else if (lPosition == 1) {
            // A note that is in use already is left alone and not marked, so it stays in use when
            // the bypass ends.
            if (pUse->GetPosition() <= 0) {
                set(pUse, 1);
                // Marked only after the switch, because an update for the use switch clears the
                // mark in the first branch.
                m_bSwitchedOn = true;
            }
        } else if (m_bSwitchedOn.Take()) {
            set(pUse, 0);
        }
    }

private:
    TShared<bool> m_bSwitchedOn{ false };
};

// Neural detection disables the parameter for the pitch range
class CDEPRangeUnlessNeural final : public CDEPDependency
{
public:
    explicit CDEPRangeUnlessNeural(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
    {
        Watch(Need(kNeural), C::kUpdateRules, 0);
    }
    void UpdateRequest(long, long lPosition, long, EventSource) override
    {
        m_pShell->SetControllerEnabled(kRange, lPosition == 0);
    }
};

class CDezodArirectionShell final : public CPlugInShell
{
public:
    CDezodArirectionShell()
        : CPlugInShell(IsFull() ? "Rizoz Eridaredev" : "Zozudav Izero", IsFull() ? "DezodAri" : "RidAdi", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(235), kHasEditor, s_pPitchPath, nullptr);
        m_pWhat = "pitch correction: tunes a voice to a scale";
    }
    static bool IsFull() { return !m_bSimplifyPlugInsForSXMobix; }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRoot, kScale, kResponse }; }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kOwnTimeGrid; } // the neural tracker has a thread of its own
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pFX.get(); }
    long GetProcessDelay() override
    {
        // Reads the control rather than the engine, so the answer fits the chosen detection even
        // before the engine has got the value. Before setup there is nothing to ask, and the delay
        // is 0.
        return IsSetUp() ? FX::LatencyOf(CtrlValue(kNeural) != 0.0f, GetSampleRate()) : 0;
    }

    long OnSetup() override
    {
        // The engine takes a single channel count for input and output, so unequal counts are
        // refused before it is made.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        m_pFX = std::make_unique<FX>(GetSampleRate(), NumOutputChannels(), this, GetMaxFrames());
        {
            const UISyncManager::Session session(UISyncManager::SharedInstance(0));
            // ShowNotes posts two of each: the raw deviation and the input's note at 0, the
            // smoothed deviation and the output's note at 1.
            for (unsigned c : { 0u, 1u }) {
                m_Shown.Define(kDeviation + c, "Deviation", -100.0, 100.0, 0.0, kSyncLatest);
                m_Shown.Define(kCurrentNote + c, "Current note", -100.0, 100.0, -1.0, kSyncLatest);
            }
        }
        // Keeps ControlChange from acting on root, scale and notes while the controls are being
        // made and set to their defaults one after another.
        m_bSettingUp = true;
        MakeControllers();
        ResetAllControllersToDefaultValue();
        // The defaults have all twelve notes in use, so this is what the user's own scale brings
        // back until a note is switched.
        KeepUserNotes();
        m_bSettingUp = false;
        if (!IsFull()) {
            static constexpr long kAllowed[] = { kResponse, kRoot, kScale, kBypassAll, kFollowSongKey };
            ApplyFaderRestrictions({ std::size(kAllowed), kAllowed, 0, nullptr, nullptr });
        }
        // Added after the controls, as the rule needs the one for neural detection to exist.
        NewDependency(std::make_unique<CDEPRangeUnlessNeural>(this));
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kGlobalTuning) {
            SetControllerEnabled(kReference, CtrlValue(kGlobalTuning) == 0.0f);
            // EngineChange sends 0 instead of the reference while global tuning is on. The
            // reference has not changed itself, so it must be sent again for the engine to get the
            // right one of the two.
            RememberControlChange(kReference);
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        } else if (lIndex == kNeural) {
            // The two trackers have different latencies, so GetProcessDelay now gives another
            // value.
            SetProcessDelayChanged();
        } else if (lIndex == kFollowSongKey) {
            FollowAnew();
        }
        if (m_bSettingUp || SettingOperation()) // in settings root, scale and notes agree already
            return;
        if (lIndex >= kUse && lIndex < kUse + 12)
            OnNoteSwitched();
        else if (lIndex == kScale)
            OnScaleChosen();
        else if (lIndex == kRoot)
            OnRootChosen();
    }
    void OnSettingDidChange() override
    {
        CPlugInShell::OnSettingDidChange();
        // The setting may have turned root and scale away from the song's key. Forgetting the
        // followed key makes OnCatchUp turn both again, even if the song's key is the same as
        // before.
        FollowAnew();
        KeepUserNotes();
        // The empty root can be chosen where the setting has no root, or where its scale does not
        // need one.
        AllowNoRoot(CtrlValue(kRoot) == 0.0f || CtrlValue(kScale) <= float(kAllNotes));
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The host's reference is part of its notes' tuning
        m_pFX->Coefficients(lIndex, lIndex == kReference && CtrlValue(kGlobalTuning) != 0.0f ? 0.0f : fValue);
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        // The key is only stored here; turning controls is left to OnCatchUp.
        if (CtrlValue(kFollowSongKey) != 0.0f)
            m_lSongKey = CMusicalContext(pInfo->m_lPosition, pInfo->m_lFrames, GetSampleRate()).lKey;
        m_pFX->Process(pInfo);
        // ShowNotes stamps the live values with this time, the end of the latest block.
        m_lBlockEnd = pInfo->m_lPosition + pInfo->m_lFrames;
    }
    void OnReset() override
    {
        // The offline mode is set before the reset, so the neural tracker starts afresh in the
        // mode in which it will run.
        m_pFX->SetOffline(IsOffline());
        m_pFX->Reset();
    }

    void OnIdle() override
    {
        // While global tuning is on, the reference only displays the tuning from outside.
        // Comparing first avoids turning it again at each idle call.
        if (CtrlValue(kGlobalTuning) != 0.0f && CtrlValue(kReference) != GetTuningReference())
            Turn(kReference, GetTuningReference());
    }
    void OnCatchUp() override
    {
        if (CRenderThread::IsOffline()) // the key where the next block begins
            m_lSongKey = GetTransportState().lKey;
        // A negative key means that none is known, and a key already followed is not applied
        // again. Thus the user can turn root or scale away, and they stay there until the song's
        // key changes.
        if (const long lKey = m_lSongKey; CtrlValue(kFollowSongKey) != 0.0f && lKey >= 0 && lKey != m_lFollowedKey) {
            const long lOld = std::exchange(m_lFollowedKey, lKey);
            // The low 32 bits are the pitch class and the upper ones the mode. Root 0 means none,
            // so 1 is added: pitch class 9 in a mode other than 0 gives root 10 and the minor
            // scale. Only the part that changed is turned, unless no key was followed before.
            if (lOld < 0 || int32_t(lOld) != int32_t(lKey))
                Turn(kRoot, float(int32_t(lKey) + 1));
            if (lOld < 0 || lOld >> 32 != lKey >> 32)
                Turn(kScale, lKey >> 32 == 0 ? kMajorNotes : kMinorNotes);
        }
    }

    // The notes for the editor, which asks for them again and again
    void UserIdle() override
    {
        if (IsFull())
            BroadcastPropertyChange(MakePropertyID(kNotes), nullptr, false);
    }
    void const* GetPropertyInfo(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kNotes ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                          : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kNotes)
            return CPlugInShell::OnGetProperty(pID);
        // The request itself is the occasion to post the values. They travel through m_Shown, so
        // the dictionary returned stays empty.
        ShowNotes();
        return VXPlugInUserDataCpp_Dictionary();
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        const VXSyncValueIDCpp id(pID);
        const long lChannel = id.GetChannel();
        if (lChannel < 0 || lChannel > 1)
            return nullptr;
        // The ID's index picks the kind of value and its channel one of the two that OnSetup
        // defined; other combinations get no answer.
        if (id.GetIndex() == 0)
            return MeterInfo("Deviation", -100.0, 100.0, m_Shown.ID(kDeviation + unsigned(lChannel)), "Cent");
        if (id.GetIndex() == 1)
            return MeterInfo("Current Note", -100.0, 100.0, m_Shown.ID(kCurrentNote + unsigned(lChannel)));
        return nullptr;
    }

    void SetValueForKey(void const* pKey, void const* pValue) override
    {
        CPlugInShell::SetValueForKey(pKey, pValue);
        auto const* const pData = IsKey(pKey, kLimitedToKey) ? KolxCast<__KolxData>(pValue) : nullptr;
        // Two bytes are read below, so shorter data is dropped, as is a value that comes before
        // the controls exist.
        if (!pData || pData->Length() < 2 || !IsSetUp())
            return;
        auto const* const p = static_cast<unsigned char const*>(pData->Bytes());
        // The second byte picks from this list, and values from 4 upwards count as 0, the user's
        // notes. The first byte is a pitch class, to which 1 is added because root 0 means none.
        static constexpr int kScales[] = { kUserNotes, kMajorNotes, kMinorNotes, kAllNotes };
        Turn(kRoot, float(p[0] + 1));
        Turn(kScale, float(kScales[p[1] < 4 ? p[1] : 0]));
    }
    void const* GetValueForKey(void const* pKey) override
    {
        // The sound counts as limited to a key with each scale but the one that allows all notes.
        if (IsKey(pKey, kLimitedToKey))
            return CtrlValue(kScale) == float(kAllNotes) ? kKolxFalse : kKolxTrue;
        if (IsKey(pKey, kOfflineKey))
            return IsOffline() ? kKolxTrue : kKolxFalse;
        return nullptr;
    }

private:
    using enum RizozEridaredev::EProperty;
    enum : unsigned { kDeviation = 0, kCurrentNote = 16 }; // live values, two of each
    static constexpr char const* kLimitedToKey = "EnhancePitchIsLimitedToKey";
    static constexpr long kQuiet = C::kSnap | C::kFilter; // tells neither rules nor the host
    static constexpr long kWithRules = kQuiet | C::kUpdate | C::kReport;

    void MakeControllers()
    {
        AddControllers(kParams);
        for (int i = 0; i < 12; ++i) {
            // Both switches have to exist before the rule that ties them is made. Notes start in
            // use and without bypass.
            AddController(
                kUse + i, 1.0f,
                std::make_unique<CCTRLMenuToggle>(kPitchClasses[i][0], kPitchClasses[i][1], this, "Off", "use", 0));
            AddController(kBypass + i, 0.0f,
                          std::make_unique<CCTRLMenuToggle>(kBypassNames[i][0], kBypassNames[i][1], this, "correct",
                                                            "bypass", 0));
            NewDependency(std::make_unique<CDEPAutoOn>(this, kBypass + i, kUse + i));
        }
        if (m_bSimplifyPlugInsForSXMobix || m_bSimplifyPlugInsForSXdeskoOS)
            AddControllers(kFixed);
        else
            AddControllers(kNotFixed);
        MakeScaleMenu();
        if (IsFull()) {
            AddControllers({ &kFullParams[1], 1 });
            return;
        }
        // 400 ms down to 100 in steps of 6, then in steps of 2
        auto pResponse = std::make_unique<CCTRLMenu>("Response", "Rspons", "ms", 101L, this, 0L, true);
        for (int i = 0; i <= 100; ++i) {
            // The entry's value is the time itself: entry 47 gives 118 ms, the default set below,
            // entry 50 gives 100 and entry 100 gives 0.
            const int iMs = i < 50 ? 400 - 6 * i : 200 - 2 * i;
            pResponse->SetSelectionName(i, std::to_string(iMs).c_str(), nullptr, nullptr, float(iMs), true);
        }
        pResponse->ClrFlag(C::kFlagMenu);
        AddController(kResponse, 118.0f, std::move(pResponse));
    }
    void MakeScaleMenu()
    {
        static constexpr TParamEntry kSimple[] = { { "Chromatic", 1 },
                                                   { "Maj Scale", 2 },
                                                   { "Min Scale", 3 },
                                                   { "Major Pentatonic", 41 },
                                                   { "Minor Pentatonic", 42 } };
        // The simplified version offers five scales under the same values that SwitchNotes passes
        // to NotesOfScale, so both menus share the code behind them.
        const long lEntries = IsFull() ? std::size(kScaleMenu) : std::size(kSimple);
        auto pMenu = std::make_unique<CCTRLMenu>(IsFull() ? "Scale/Chord Type" : "Scale",
                                                 IsFull() ? "Scale/Chord" : "Scale", "", lEntries, this, 0L, true);
        for (int i = 0; i < lEntries; ++i)
            if (IsFull())
                pMenu->SetSelectionName(i, kScaleMenu[i].m_pName, kScaleMenu[i].m_pShortName, nullptr,
                                        float(kScaleMenu[i].m_iValue), true);
            else
                pMenu->SetSelectionName(i, kSimple[i].name, nullptr, nullptr, kSimple[i].value, true);
        AddController(kScale, 1.0f, std::move(pMenu));
    }

    // Follows the song's key anew: root and scale, or the key, may have changed meanwhile
    void FollowAnew() { m_lSongKey = m_lFollowedKey = -1; }

    void Turn(long lIndex, float fValue, long lMode = C::kModeHost)
    {
        GetController(int(lIndex))->SetValue(fValue, lMode);
        if (!(lMode & C::kChange))
            RememberControlChange(lIndex); // without kChange the engine would miss the value
    }

    // Root, scale and the switches of the twelve notes agree with each other
    void OnNoteSwitched()
    {
        // The switches as they now stand become the user's own scale, which OnScaleChosen can
        // bring back after another scale was tried.
        KeepUserNotes();
        // The simplified menu has no entry for the user's notes, so the scale is left as it is
        // there.
        if (IsFull())
            Turn(kScale, kUserNotes, kQuiet | C::kReport);
        if (CtrlValue(kRoot) > 0.0f)
            ForgetRoot();
    }
    void OnScaleChosen()
    {
        // The user's notes are put back first, and the root is forgotten before SwitchNotes runs.
        // With no root and the user's scale, SwitchNotes returns at once and leaves these notes
        // alone.
        const float fScale = CtrlValue(kScale);
        if (fScale == float(kUserNotes))
            for (int i = 0; i < 12; ++i)
                Turn(kUse + i, m_afUserNotes[i], kWithRules);
        if (fScale <= float(kAllNotes)) {
            AllowNoRoot(true);
            if (CtrlValue(kRoot) > 0.0f)
                ForgetRoot();
        } else if (CtrlValue(kRoot) == 0.0f) {
            // This scale needs a root, so the one that was last forgotten returns. If none ever
            // was, it is 1, the initial value.
            Turn(kRoot, m_fRememberedRoot, kQuiet);
        }
        SwitchNotes();
    }
    void OnRootChosen()
    {
        if (CtrlValue(kRoot) > 0.0f)
            AllowNoRoot(false);
        SwitchNotes();
    }
    void ForgetRoot()
    {
        // Saved before it is cleared, for OnScaleChosen to restore. The empty entry is enabled
        // before the root is set to it.
        m_fRememberedRoot = CtrlValue(kRoot);
        AllowNoRoot(true);
        Turn(kRoot, 0.0f, kQuiet);
    }
    void AllowNoRoot(bool b) { static_cast<CCTRLMenu*>(GetController(kRoot))->EnableSelection(0, b, true); }
    void KeepUserNotes()
    {
        for (int i = 0; i < 12; ++i)
            m_afUserNotes[i] = CtrlValue(kUse + i);
    }
    void SwitchNotes()
    {
        const int iRoot = int(CtrlValue(kRoot)), iScale = int(CtrlValue(kScale));
        // There is no scale to derive the notes from, so the switches stay as the user has set
        // them.
        if (iRoot == 0 && iScale == kUserNotes)
            return;
        if (iScale == kUserNotes) // once a root is chosen: all notes
            Turn(kScale, kAllNotes, kWithRules);
        // Root 1 is pitch class 0, so 10 becomes 9. Having no root counts from 0 as well.
        const CMySet<int> notes = NotesOfScale(iScale, std::max(iRoot - 1, 0));
        for (int i = 0; i < 12; ++i) {
            // The bypass is lifted first and set again last. If it stayed on, switching the note
            // out of use would end it through CDEPAutoOn. Set last, it puts a note outside the
            // scale to use and marks it, so that the note goes out of use again when the bypass
            // ends.
            const bool bBypassed = CtrlValue(kBypass + i) > 0.0f;
            Turn(kBypass + i, 0.0f, kWithRules);
            Turn(kUse + i, notes.contains(i), kWithRules);
            if (bBypassed)
                Turn(kBypass + i, 1.0f, kWithRules);
        }
    }

    void ShowNotes()
    {
        // The time since the last call sets the amount of smoothing, so the display moves at the
        // same speed however often the editor asks.
        const double dNow = MonotonicSeconds(), dPassed = dNow - std::exchange(m_dLastShown, dNow);
        const TPitchNote in = m_pFX->GetLastInputNote(), out = m_pFX->GetLastOutputNote();
        // Taking the answer clears it, so it is asked for once and kept for the rest of the
        // method.
        const bool bPitch = m_pFX->TakeHeardPitch();
        // The shown deviation nears the measured one with a time constant of about 1.6 seconds:
        // after 0.1 seconds it has covered some 6 % of the way. Without a pitch it stands still.
        if (bPitch)
            m_dShownDeviation +=
                (1.0 - std::exp(-0.2 * M_PI * dPassed)) * (double(in.m_iCorrection) - m_dShownDeviation);
        m_dShownDeviation = std::clamp(m_dShownDeviation, -100.0, 100.0);
        // When no block has been processed for more than 0.3 seconds, the resting values are
        // posted, or the last note would stay on display after the sound has stopped.
        const bool bPlays = m_pFX->SecondsSinceProcess() <= 0.3;
        const auto post = [&](unsigned uIndex, double dValue, double dResting) {
            m_Shown.Post(uIndex, bPlays ? dValue : dResting, m_lBlockEnd);
        };
        post(kDeviation, in.m_iCorrection, 0.0);
        post(kDeviation + 1, std::round(m_dShownDeviation), 0.0);
        // -1 stands for no note. The engine keeps its last notes, so they are shown only if a
        // pitch was heard since the last call.
        post(kCurrentNote, bPitch ? in.m_iNote : -1, -1.0);
        post(kCurrentNote + 1, bPitch ? out.m_iNote : -1, -1.0);
    }

    std::unique_ptr<FX> m_pFX;
    CSyncValues m_Shown{ this };
    std::array<TShared<float>, 12> m_afUserNotes{};
    TShared<float> m_fRememberedRoot{ 1.0f };
    bool m_bSettingUp = true;
    TShared<long> m_lSongKey{ -1 }, m_lFollowedKey{ -1 }, m_lBlockEnd{ 0 };
    double m_dLastShown = MonotonicSeconds(), m_dShownDeviation = 0.0;
};
} // namespace
}

CPlugInShell* NewInstanceCDezodArirectionShell() { return new CDezodArirectionShell; }
