// Automatic mastering as a plug-in: asks the host to play the song, analyses it, and then masters it
#include "effects/eq/match/SpectrumRecord.h"
#include "effects/mastering/DaroVazudoShell.h"
#include "framework/MeterInfo.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/StringMappers.h"
#include "platform/Hardware.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/Progress.h"
#include "platform/RenderThread.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <exception>
#include <functional>
#include <limits>
#include <thread>
#include <vector>

inline namespace vxdsp {

using C = CCTRLController;
using V = CDaroVazudo;

namespace {
// The numbers are also places in saved settings, so changing one breaks stored songs. Frequency
// and gain alternate from 17 to 22, which lets EngineChange find the band by halving a difference,
// and kCustomEQ to kHighGain must stay contiguous for the range test in ControlChange.
enum EMasteringParam : int {
    kReanalyze = 2, kMode = 4, kCompare, kMatchLevel, kBounceMethod, kCharacter = 11, kCustomEQ = 15, kEQFirst,
    kLowFreq, kLowGain, kMidFreq, kMidGain, kHighFreq, kHighGain, kTilt = 25, kWidth, kAutoEQ, kExcite, kLoudness = 30,
    kRunLoudness = 104, kResetLoudness, kNumParams
};
} // namespace

static void ShowHertz(C& c) { c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("Hz", 1.0f, 4); }

// Shared by the parameter table and BuildModelMenu, so that both offer the same names with the
// same engine values.
static constexpr TParamEntry kCharacters[] = {
    { "Clean", V::kClean }, { "Valve", V::kValve }, { "Punch", V::kPunch }, { "Transparent", V::kTransparent }
};

// The preset column counts menu entries from 0: kMode starts at 5, which is "Undefined". Numbers
// without a row, such as 8 and 9, aren't free, because EFoundValue uses some of them in settings.
static constexpr TParamRow kParams[] = {
    // index          kind                name                     short          unit  min   max    positions preset format
    { kMode,          EParamKind::Menu,   "Mode",                  "Mode,",       "",   0,    0,     0,    5,    "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Collect" }, { "Capturing" }, { "Analyzing" }, { "Simulate" }, { "Processing" }, { "Undefined" } } } },
    { kCharacter,     EParamKind::Menu,   "Character",             "Char",        "",   0,    0,     0,    V::kTransparent, "%f",
        { .flags = C::kFlagTakenOver, .sharedMenu = kCharacters } },
    { kReanalyze,     EParamKind::Menu,   "Reanalyze",             "Reanalyze",   "",   0,    0,     0,    0,    "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved | C::kFlagCommand, .menu = { { "" }, { "" } } } },
    { kCompare,       EParamKind::OnOff,  "Bypass",                "Byp,",        "",   0,    0,     0,    0,    "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kMatchLevel,    EParamKind::OnOff,  "Loudness Compensation", "LdCp,",       "",   0,    0,     0,    0,    "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kBounceMethod,  EParamKind::Menu,   "Bounce Method",         "BMethod",     "",   0,    0,     0,    1,    "%f",
        { .flags = C::kFlagsInternal, .menu = { { "all active regions" }, { "cycle preferred if set" } } } },
    { kTilt,          EParamKind::Menu,   "Analyzer tilt",         "tilt",        "",   0,    0,     0,    0,    "%f",
        { .flags = C::kFlagsInternal, .menu = { { "4.5 dB/oct", 4.5f }, { "3.0 dB/oct", 3 }, { "1.5 dB/oct", 1.5f }, { "0.0 dB/oct", 0 } } } },
    { kCustomEQ,      EParamKind::OnOff,  "Custom EQ",             "EQ",          "",   0,    0,     0,    1,    "%f", { .flags = C::kFlagSwitch } },
    { kEQFirst,       EParamKind::OnOff,  "PreDyn",                "PreD",        "",   0,    0,     0,    0,    "%f", { .flags = C::kFlagsInternal | C::kFlagSwitch } },
    { kLowFreq,       EParamKind::Log,    "Low Freq",              "LFreq",       "Hz", 20,   200,   1000, 100,  "%f", { .digits = -4, .finish = ShowHertz } },
    { kMidFreq,       EParamKind::Log,    "Mid Freq",              "MFreq",       "Hz", 200,  8000,  1000, 1000, "%f", { .digits = -4, .finish = ShowHertz } },
    { kHighFreq,      EParamKind::Log,    "High Freq",             "HFreq",       "Hz", 8000, 20000, 1000, 8000, "%f", { .digits = -4, .finish = ShowHertz } },
    { kLowGain,       EParamKind::Linear, "Low Gain",              "LGain",       "dB", -6,   6,     120,  0 },
    { kMidGain,       EParamKind::Linear, "Mid Gain",              "MGain",       "dB", -6,   6,     120,  0 },
    { kHighGain,      EParamKind::Linear, "High Gain",             "HGain",       "dB", -6,   6,     120,  0 },
    { kWidth,         EParamKind::Linear, "Width",                 "Width",       "",   -1,   1,     200,  0,    "%f", { .plus = true } },
    { kAutoEQ,        EParamKind::Linear, "Auto EQ",               "Auto EQ",     "%",  0,    200,   200,  100,  "%f", { .neutral = 100 } },
    { kExcite,        EParamKind::OnOff,  "Excite",                "Excite",      "",   0,    0,     0,    0,    "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver } },
    { kLoudness,      EParamKind::Linear, "Loudness",              "Loudness",    "",   -1,   1,     200,  0,    "%f", { .plus = true } },
    { kRunLoudness,   EParamKind::Menu,   "Start/Pause",           "Start/Pause", "",   0,    0,     0,    0,    "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Pause" }, { "Start" } } } },
    { kResetLoudness, EParamKind::Menu,   "Reset",                 "Reset",       "",   0,    0,     0,    0,    "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "" }, { "" } } } },
};

// The effect needs the sample rate and is made in OnSetup. Until then m_pFX is null, which
// GetProcessDelay, UserIdle and Notify allow for.
CDaroVazudoShell::CDaroVazudoShell() : CPlugInShell("Finisher", "Mastering", nullptr, 0)
{
    SetPluginInfo(EPlugInID(320), kHasEditor, "", nullptr);
    m_pWhat = "automatic mastering of a whole song";
}
// An analysis may still be running when the plug-in goes, and then its progress indicator is still
// held here.
CDaroVazudoShell::~CDaroVazudoShell() { VXReleaseProgressIndicator(m_uProgress); }

tIOConfig const* const* CDaroVazudoShell::GetIOConfigList() const { return s_aptStereo; }
long CDaroVazudoShell::GetNumControllers() const { return kNumParams; }
std::vector<int> CDaroVazudoShell::GetMostImportantParameterIDs() { return { kCharacter }; }

void CDaroVazudoShell::OnReset() { m_pFX->Reset(); }
// Bypass disables the Reanalyze control and leaving bypass enables it again. Both return a tenth
// of a second in samples, for example 4410 at 44100 Hz.
long CDaroVazudoShell::EnableReanalysis(bool b)
{
    if (C* p = GetController(kReanalyze))
        b ? p->ClrFlag(C::kFlagDisabled) : p->SetFlag(C::kFlagDisabled);
    return long(0.1f * GetSampleRate());
}
// Reads the controls rather than the engine, so that the graphs show what the user has set even if
// EngineChange hasn't passed it on yet.
V::TUserEQ CDaroVazudoShell::UserEQ() const
{
    return { CtrlValue(kCustomEQ) > 0.0f,
             { CtrlValue(kLowFreq), CtrlValue(kMidFreq), CtrlValue(kHighFreq) },
             { CtrlValue(kLowGain), CtrlValue(kMidGain), CtrlValue(kHighGain) } };
}

// The effect is made first, because DefineAllUISMMeters and the handlers of control changes reach
// through m_pFX. The controllers must exist before the dependencies that refer to them and before
// the defaults are set.
long CDaroVazudoShell::OnSetup()
{
    m_pFX = std::make_unique<CDaroVazudoFX>(GetSampleRate());
    AddControllers(kParams);
    NewDependency(new CDEPTriggerUndoStepOnTouch(this, kReanalyze));
    NewDependency(new CDEPAutoOff(this, kResetLoudness, 0.0f, false));
    DefineAllUISMMeters();
    ResetAllControllersToDefaultValue();
    SetRegionGate(2 * m_pFX->GetProcessDelay());
    // Lets the first OnIdle ask for an analysis, unless a loaded setting has brought its findings
    // by then.
    m_bFirstIdle = true;
    return 0;
}

// Handles what goes beyond setting a value in the engine: it raises flags that OnIdle, OnCatchUp
// and UserIdle take later. This can run on the thread that plays, so slow work is left to them.
void CDaroVazudoShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    switch (lIndex) {
    // Only notes the wish, since recording and bouncing have to happen in OnIdle. Setting the
    // control back to 0 also withdraws a wish that OnIdle hasn't taken yet.
    case kReanalyze: m_bWanted = fValue > 0.0f; break;
    case kAutoEQ:
        m_bAmountChanged = true; // filters take too long to make for the thread that plays
        // The main thread can make the filters at once, so the graphs follow the control. The flag
        // stays raised even then, and OnCatchUp applies whatever amount the control has when it
        // runs.
        if (IsMainThread())
            Engine().SetMatchAmount(fValue);
        m_bGraphsChanged = true;
        break;
    case kResetLoudness:
        // Acts on the press alone; the return of the control to 0 must not restart the meter
        // again.
        if (fValue > 0.0f)
            m_pFX->m_Loudness.Restart();
        break;
    }
    if (lIndex >= kCustomEQ && lIndex <= kHighGain)
        m_bGraphsChanged = true;
}

// Passes single values on to the engine or the loudness meter. Where one engine call takes two
// controls, a change of either reads both, so that the pair is always complete.
void CDaroVazudoShell::EngineChange(long lIndex, float fValue)
{
    switch (lIndex) {
    case kCompare: Engine().SetComparing(fValue > 0.0f); break;
    case kMatchLevel: Engine().SetLevelMatched(fValue > 0.0f); break;
    case kCharacter:
    case kExcite: Engine().SetModel(int(CtrlValue(kCharacter)), CtrlValue(kExcite) > 0.0f); break;
    case kWidth: Engine().SetWidth(fValue); break;
    case kLoudness: Engine().SetLoudness(fValue); break;
    case kCustomEQ:
    case kEQFirst: Engine().SetUserEQ(CtrlValue(kCustomEQ) > 0.0f, CtrlValue(kEQFirst) > 0.0f); break;
    // The step between bands is 2, because gains lie between the frequencies: kMidFreq gives (19 -
    // 17) / 2 = 1 and kHighFreq gives (21 - 17) / 2 = 2. The gains below work the same way from
    // 18.
    case kLowFreq:
    case kMidFreq:
    case kHighFreq: Engine().SetUserFrequency(V::EUserEQ((lIndex - kLowFreq) / 2), fValue); break;
    case kLowGain:
    case kMidGain:
    case kHighGain: Engine().SetUserGain(V::EUserEQ((lIndex - kLowGain) / 2), fValue); break;
    case kRunLoudness: m_pFX->m_Loudness.SetRunning(fValue > 0.0f); break;
    }
}

// Questions that the editor asks

bool CDaroVazudoShell::ApplyMode() { return Engine().GetMode() == V::kMaster; }
bool CDaroVazudoShell::UndefinedMode() { return Engine().GetMode() == V::kUndefined; }
bool CDaroVazudoShell::BypassMode() { return Engine().GetMode() == V::kCollect; }
bool CDaroVazudoShell::RecordingMode() { return Engine().GetMode() == V::kRecord; }
// Includes kAnalyzed, so that OnExecute also catches an analysis that has ended but whose findings
// TakeAnalysis hasn't taken yet.
bool CDaroVazudoShell::AnalyzeMode() { return Engine().GetMode() == V::kAnalyze || Engine().GetMode() == V::kAnalyzed; }

void CDaroVazudoShell::ReleaseProgress()
{
    // The member is emptied in the same step, so that a second call or the destructor doesn't
    // release the same indicator again.
    VXReleaseProgressIndicator(std::exchange(m_uProgress, kVXProgressIndicatorEmptyID));
}

// Goes back to collecting from any mode. The status is announced because it loses its 2 if the
// engine was mastering.
void CDaroVazudoShell::SetBypassMode()
{
    ReleaseProgress();
    Engine().Collect();
    SetParam(kMode, V::kCollect);
    TellProperty(kStatus);
}

// Starts a new recording. If memory runs out, GiveUpForMemory has returned the engine to
// collecting, so callers must check RecordingMode before they ask for a bounce.
void CDaroVazudoShell::SetRecordMode()
{
    // Each recording may stop its bounce once; without this, UserIdle would never stop a second
    // one.
    m_bStopped = false;
    ReleaseProgress();
    try {
        Engine().Record();
        SetParam(kMode, V::kRecord);
    } catch (const std::bad_alloc&) {
        GiveUpForMemory();
    }
}

// Ends the recording in one of three ways: the analysis starts, too little was played and it
// collects again, or it couldn't start and the user is told as well. The last two both set
// kAsksForAnalysis to 1.
void CDaroVazudoShell::SetAnalyzeMode()
{
    ReleaseProgress();
    bool bEnough = false, bShort = false;
    try {
        // The mode is tested first, because the recording may never have started or may have been
        // left during the bounce.
        bEnough = RecordingMode() && Engine().Analyze();
    } catch (const std::exception&) { // no memory, or none for another thread
        bShort = true;
    }
    m_bAsks = !bEnough;
    if (bEnough) {
        const auto pTitle = KolxAdopt(KolxStringCreate("Creating Mastering Chain..."));
        m_uProgress = VXAcquireProgressIndicator(pTitle.Get(), 5);
        SetParam(kMode, V::kAnalyze);
    } else
        bShort ? GiveUpForMemory() : GiveUp();
    TellProperty(kAsksForAnalysis);
}

// Brings the controls, progress and graphs into line with a mastering engine. OnSetSettings calls
// it after restoring findings, and OnIdle calls it after TakeAnalysis, which has already switched
// the engine but left the display alone.
void CDaroVazudoShell::SetApplyMode()
{
    if (!Engine().Master())
        return;
    ReleaseProgress();
    SetParam(kMode, V::kMaster);
    // The wish is fulfilled, so the button goes back.
    SetParam(kReanalyze, 0.0f);
    TellProperty(kSumGraph);
    TellProperty(kStatus);
}

void CDaroVazudoShell::GiveUp()
{
    SetBypassMode();
    SetParam(kReanalyze, 0.0f);
}

void CDaroVazudoShell::GiveUpForMemory()
{
    // The mode and the controls are put right before the alert appears, so nothing is left half
    // done while the user reads it.
    GiveUp();
    LocalizableAlert(KolxAdopt(KolxStringCreate("Out of memory, not able to analyze the song")).Get(), nullptr,
                     kTextsOfLibrary);
}

// The host plays the song through the plug-in before this returns
void CDaroVazudoShell::InitiateBounce() { AutomationCallback(-1, kHintTakeOver, -1, kSourceLibrary); }
// Called from UserIdle while InitiateBounce is still waiting for the host.
void CDaroVazudoShell::AbortBounce() { AutomationCallback(-1, kStopBounce, -1, kSourceLibrary); }

void CDaroVazudoShell::ClearCompAndLCStatus()
{
    SetParam(kCompare, 0.0f);
    SetParam(kMatchLevel, 0.0f);
}
void CDaroVazudoShell::ActivateReAnalysisButton() { SetParam(kReanalyze, 1.0f); }
void CDaroVazudoShell::DeactivateReAnalysisButton() { SetParam(kReanalyze, 0.0f); }
bool CDaroVazudoShell::ReAnalysisButtonActive() { return CtrlValue(kReanalyze) != 0.0f; }
void CDaroVazudoShell::DeactivateLoudnessMeterButtons()
{
    SetParam(kRunLoudness, 0.0f);
    SetParam(kResetLoudness, 0.0f);
}
// Only raises the flag; the next UserIdle announces all five graphs.
void CDaroVazudoShell::ClearGraphData() { m_bGraphsChanged = true; }
void CDaroVazudoShell::BuildModelMenu(long)
{
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(kCharacter));
    for (int i = 0; i < int(std::size(kCharacters)); ++i)
        pMenu->SetSelectionName(i, kCharacters[i].name, nullptr, nullptr, kCharacters[i].value, true);
}
void CDaroVazudoShell::InitCookBookFeatures() {} // the chain always has its usual stages
void CDaroVazudoShell::ResetPeakMeters()
{
    m_pFX->m_Levels.PeakReset(-1);
    m_pFX->m_Levels.PeakHoldReset(-1);
    m_pFX->m_Levels.MarginReset(-1);
}
void CDaroVazudoShell::UndefineAllUISMMeters() { m_Meters.Undefine(); }
// Compares with the delay last reported and stores the new one in the same step. The stored value
// starts at 0, so a first delay of 512 is reported and a second call with 512 stays silent.
void CDaroVazudoShell::GetAndReportNewProcessDelay()
{
    const long lDelay = GetProcessDelay();
    if (lDelay != std::exchange(m_lReportedDelay, lDelay))
        SetProcessDelayChanged();
}
bool CDaroVazudoShell::Polyglot() { return HVHardwareUtilities::processIsTranslated(); }

// Does the work that is too slow for the thread that plays. m_bAmountChanged starts as true, so
// the first run hands over the Auto EQ amount even if nobody has touched the control.
void CDaroVazudoShell::OnCatchUp()
{
    Engine().LoadModel(int(CtrlValue(kCharacter)), CtrlValue(kExcite) > 0.0f);
    if (m_bAmountChanged.Take())
        Engine().SetMatchAmount(CtrlValue(kAutoEQ));
    TakeAnalysis();
}

// Moves the findings of a finished analysis into use. It is called repeatedly and does nothing
// until FinishAnalysis succeeds; only then is Master tried.
void CDaroVazudoShell::TakeAnalysis()
{
    if (!Engine().FinishAnalysis() || !Engine().Master())
        return;
    // The width that was found becomes the value of the user's control, so it can be adjusted from
    // there and is saved with the other parameters.
    SetParam(kWidth, Engine().GetResult()->m_Findings.m_fWidth);
    // Leaves the display to OnIdle, since this can be reached from OnExecute.
    m_bAnalysed = true;
    SetSettingDirty(true);
}

// A bounce waits for the analysis, so that it doesn't begin with the original. The main thread may idle and save
// meanwhile.
void CDaroVazudoShell::OnExecute(TProcessInfo* pInfo)
{
    // Only offline may this thread wait; in live playing the song goes on and OnCatchUp takes the
    // findings later.
    if (CRenderThread::IsOffline() && AnalyzeMode()) {
        while (Engine().IsAnalysing())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Taken here rather than in OnCatchUp, so that the block processed below is already
        // mastered.
        TakeAnalysis();
        DoControlChange(); // the width
    }
    m_pFX->Process(pInfo);
}

// Drives the whole course on the main thread: it starts the recording on request, lets the host
// play, starts the analysis, and on later calls shows its progress and then its result.
void CDaroVazudoShell::OnIdle()
{
    V& engine = Engine();
    // The exchange comes first, so the flag is used up by the first call whatever the mode. A song
    // restored as mastered is no longer kUndefined and isn't analysed again.
    if (std::exchange(m_bFirstIdle, false) && engine.GetMode() == V::kUndefined)
        SetParam(kReanalyze, 1.0f);
    // All three steps happen within one call, because InitiateBounce returns after the song has
    // been played. If recording couldn't start, SetAnalyzeMode still runs, finds no recording and
    // announces kAsksForAnalysis as 1.
    if (m_bWanted.Take()) {
        SetRecordMode();
        if (RecordingMode())
            InitiateBounce();
        SetAnalyzeMode();
    }
    if (engine.GetMode() == V::kCollect || engine.GetMode() == V::kMaster) {
        // The host's state is polled here, and kStatus is announced only when it differs from the
        // last look.
        const bool bStatus = CMusicalContext(0, 1024, GetSampleRate()).bStatus;
        if (bStatus != std::exchange(m_bHostStatus, bStatus))
            TellProperty(kStatus);
    }
    // The mode is tested before the flag is taken, so that in another mode the flag stays raised
    // for a later call.
    if (engine.GetMode() == V::kMaster && m_bAnalysed.Take())
        SetApplyMode();
    if (engine.GetMode() != V::kAnalyze)
        return;
    VXSetProgressIndicatorValue(m_uProgress, engine.GetProgress());
    TellProperty(kProgress);
    TellProperty(kStatus);
    // The analysis works on another thread, where the catch in SetAnalyzeMode can't see it fail,
    // so failure is polled for here.
    if (engine.FailAnalysis())
        GiveUpForMemory();
}

// Announces changes to the editor. It may be called before OnSetup, when there is no engine to
// ask.
void CDaroVazudoShell::UserIdle()
{
    if (!IsSetUp())
        return;
    if (m_bGraphsChanged.Take())
        for (long l : { kUserGraph, kLowGraph, kMidGraph, kHighGraph, kSumGraph })
            TellProperty(l);
    // A full recording can't take in more of the song, so the rest of the bounce is cut short. The
    // exchange stands last: it marks the bounce as stopped only once the recording really is full,
    // and later calls then don't ask again.
    if (Engine().GetMode() == V::kRecord && Engine().IsRecordingFull() && !std::exchange(m_bStopped, true))
        AbortBounce();
    TellProperty(kSpectrum);
}

// In settings parameter i has place i - 1. Places without a parameter hold findings, and the song's spectrum comes
// behind the values.
static constexpr long kNumValues = kNumParams - 1;
namespace {
// These places must stay clear of the numbers in EMasteringParam. The gains start at 53 and have
// to end before 102, which leaves room for 49.
enum EFoundValue : int { kFoundProgress = 8, kFoundOriginal, kFoundGains = 53, kFoundSoftest = 102, kFoundLoudest };
} // namespace

// Writes each place from its control first and then overwrites the places that hold findings, so
// the order of the two parts matters.
CStoredSetting CDaroVazudoShell::MakeSetting()
{
    const bool bMasters = Engine().GetMode() == V::kMaster;
    const auto pResult = Engine().GetResult();
    const TMasteringFindings& findings = pResult->m_Findings;
    SetParam(kBounceMethod, 1.0f);
    CStoredSetting setting = NewSetting(kNumValues);
    const auto store = [&](int i, float f) { setting.Set(i - 1, f); };
    // A pending wish for analysis isn't saved, and kEQFirst is always written as off, just as
    // OnSetSettings loads it.
    for (int i = 1; i <= kNumValues; ++i)
        store(i, i == kReanalyze || i == kEQFirst ? 0.0f : CtrlValue(i));
    // Only mastering survives saving. A song saved while recording or analysing gets 0 and loads
    // as one without findings.
    store(kMode, bMasters ? float(V::kMaster) : 0.0f);
    store(kFoundProgress, bMasters ? 1.0f : 0.0f);
    store(kFoundOriginal, findings.m_fOriginal);
    for (int i = 0; i < TMasteringFindings::kNumGains; ++i)
        store(kFoundGains + i, findings.m_afGains[i]);
    store(kFoundSoftest, findings.m_fSoftest);
    store(kFoundLoudest, findings.m_fLoudest);
    if (bMasters && pResult->m_pSpectrum)
        AddSpectrumRecord(setting, kSpectrumTags[CMatchEQFX::kCurrent], *pResult->m_pSpectrum);
    return setting;
}

// Checks the whole setting before it touches a control, so a refused one changes nothing. Controls
// are loaded first, then the findings, and the engine masters at once if the setting was saved
// while mastering.
bool CDaroVazudoShell::OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    // Fewer than 105 values are refused; more are accepted, and the surplus is ignored.
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()) || setting.Count() < kNumValues)
        return false;
    // One element more than there are values, so that parameter numbers can be used directly;
    // element 0 stays unused.
    float afValues[kNumValues + 1] = {}; // by parameter
    for (int i = 1; i <= kNumValues; ++i)
        afValues[i] = setting.Get(i - 1);
    // A single NaN or infinity refuses everything, as it would otherwise reach the filters and
    // gains.
    if (!std::all_of(afValues, std::end(afValues), [](float f) { return std::isfinite(f); }))
        return false;
    // kMode and kReanalyze are left alone, because SetApplyMode sets them to match the engine.
    // Places that hold findings have no controller and are passed over.
    for (int i = 1; i <= kNumValues; ++i)
        if (C* pCtrl = i != kMode && i != kReanalyze ? GetController(i) : nullptr)
            pCtrl->SetValue(i == kEQFirst ? 0.0f : afValues[i], C::kModeLoad);
    ControllerChanged();
    m_bGraphsChanged = true;

    // Some hosts load a setting only to show it
    const auto* const pContext = pDictionary && pDictionary->Count() >= 2
                                     ? KolxCast<__KolxNumber>(pDictionary->Get("SettingsContext"))
                                     : nullptr;
    // Without a usable entry in the dictionary the context counts as 2.
    const long lContext = pContext ? LongFromKolxNumber(pContext) : 2;
    // Stops with the controls loaded but the engine's findings untouched. Flags of 0 always go on;
    // other flags without kLoadUpdate stop here in context 2 or 5, and so also when no context was
    // given.
    if (lFlags != 0 && !(lFlags & kLoadUpdate) && (lContext == 2 || lContext == 5))
        return true;
    // The exact comparison works, since MakeSetting writes this same converted value. Without
    // findings, an engine that is still kUndefined gets its analysis from the first OnIdle.
    if (afValues[kMode] != float(V::kMaster))
        return true;
    CSongAnalysis::TResult result;
    TMasteringFindings& findings = result.m_Findings;
    // The width has no place of its own among the findings, so it comes back as the user last set
    // it.
    findings.m_fWidth = afValues[kWidth];
    findings.m_fOriginal = afValues[kFoundOriginal];
    std::copy_n(afValues + kFoundGains, TMasteringFindings::kNumGains, findings.m_afGains);
    findings.m_fSoftest = afValues[kFoundSoftest];
    findings.m_fLoudest = afValues[kFoundLoudest];
    CChunkReader reader = setting.Records();
    result.m_pSpectrum = ReadSpectrumRecord(reader, kSpectrumTags[CMatchEQFX::kCurrent]);
    // The findings must be in the engine before SetApplyMode, which does nothing without them.
    Engine().SetResult(std::move(result));
    SetApplyMode();
    return true;
}

// Answers IDs 1006 to 1014 itself and leaves the others to the base class. Curves are built in
// m_afGraph, which all graphs share, so this must stay on the main thread.
void const* CDaroVazudoShell::OnGetProperty(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kUserGraph || lID > kProgress)
        return CPlugInShell::OnGetProperty(pID);
    const auto number = [](float f) -> void const* { return VXPlugInUserDataCpp_Data(&f, sizeof f); };
    // The two parts add up without ambiguity: 3 means mastering with the host's status true, 1
    // means the status alone.
    const float fStatus = (Engine().GetMode() == V::kMaster ? 2.0f : 0.0f) + (m_bHostStatus ? 1.0f : 0.0f);
    float const* pGraph = m_afGraph;
    switch (lID) {
    case kAsksForAnalysis: return number(m_bAsks ? 1.0f : 0.0f);
    case kStatus: return number(fStatus);
    case kProgress: return number(Engine().GetProgress());
    case kSpectrum: pGraph = m_pFX->GetSpectrum(CtrlValue(kTilt)); break;
    // kNumBands in place of a band's index asks for all bands together; the default case below
    // passes 0 to 2 for a single band.
    case kUserGraph: Engine().GetUserCurve(UserEQ(), V::kNumBands, m_afGraph); break;
    case kSumGraph: {
        Engine().GetMatchCurve(m_afGraph);
        // With the user's equaliser off, the curve of the analysis is the whole sum.
        if (CtrlValue(kCustomEQ) == 0.0f)
            break;
        float afUser[V::kGraphPoints];
        Engine().GetUserCurve(UserEQ(), V::kNumBands, afUser);
        // Adding is right because the curves are in decibels: 0.5 and 0.25 are 6 dB and 3 dB, and
        // their sum 0.75 is 9 dB.
        std::transform(afUser, std::end(afUser), m_afGraph, m_afGraph, std::plus());
        break;
    }
    default: Engine().GetUserCurve(UserEQ(), lID - kLowGraph, m_afGraph); break;
    }
    // GetSpectrum has no curve to give while the analyser delivers too few points.
    if (!pGraph)
        return nullptr;
    const auto pAnswer = KolxAdopt(__KolxDictionary::CreateMutable());
    // The size is in bytes: 800 points of 4 bytes make 3200.
    pAnswer->Set("y", static_cast<KolxObject const*>(
                          static_cast<void const*>(VXPlugInUserDataCpp_Data(pGraph, 4 * unsigned(V::kGraphPoints)))));
    return VXPlugInUserDataCpp_Dictionary(pAnswer.Get());
}

void const* CDaroVazudoShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // Must cover the same range of IDs as OnGetProperty.
    return lID >= kUserGraph && lID <= kProgress ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                 : CPlugInShell::GetPropertyInfo(pID);
}

void CDaroVazudoShell::Notify(long lCode, void const* pData)
{
    // Peaks can't be reset before OnSetup has made the effect, so an early command goes to the
    // base class.
    if (lCode != kResetPeaks || !m_pFX)
        return CPlugInShell::Notify(lCode, pData);
    ResetPeakMeters();
}

namespace {
// Live values. Each has 16 IDs; only the first three values are measured for each channel.
struct TMasteringMeter
{
    char const *m_pName, *m_pDefinition;
    double m_dMin, m_dMax, m_dTop, m_dStart; // m_dMax is for editors, m_dTop for the definition
    UIPostProcessAlg m_eAlg;
    // The last value is returned when no newer one is there, which suits readings that stay valid,
    // such as margins and integrated loudness.
    bool m_bKeepsLast;
};
} // namespace
// The order is fixed in three ways: it must match apIDs in DefineAllUISMMeters, the rows for each
// channel come first, and row 1 is the one that gets the long hold time. A row's index is also the
// index that GetSyncValueInfo is asked for.
static constexpr TMasteringMeter kMeters[] = {
    { "Peak",          "PeakRMSMeterPeak",                -60, 1,   6,   -60, kSyncPeak,    false },
    { "Hold",          "PeakRMSMeterPeakHold",            -60, 1,   6,   -60, kSyncPeak,    false },
    { "Margin",        "PeakRMSMeterPeakMargin",          -60, 1,   6,   -60, kSyncMaximum, true },
    { "Loudness M",    "LoudnessMeterMomentary",          -70, 6,   6,   -70, kSyncMaximum, false },
    { "Loudness S",    "LoudnessMeterShort",              -70, 6,   6,   -70, kSyncMaximum, false },
    { "Loudness I",    "LoudnessMeterIntegrated",         -70, 6,   6,   -70, kSyncMaximum, true },
    { "Loudness R",    "LoudnessMeterRange",              -1,  100, 100, -1,  kSyncMaximum, true },
    { "CorrValue",     "CorrelationMeterCorrelation AM",  -1,  1,   1,   0,   kSyncMean,    true },
    { "CorrHoldMin",   "CorrelationMeterHoldMin AM",      -1,  1,   1,   0,   kSyncMinimum, true },
    { "CorrHoldMax",   "CorrelationMeterHoldMax AM",      -1,  1,   1,   0,   kSyncMaximum, true },
    { "CorrMarginMin", "CorrelationMeterMarginMin AM",    -1,  1,   1,   0,   kSyncMinimum, true },
};
static constexpr unsigned kChannelMeters = 3;

// Defines each live value and writes its ID into the meter that measures it, so the effect must
// exist. For the meters with channels apIDs points to the first of an array, for the others to a
// single ID, which is why c may go beyond 0 only in the first three rows.
void CDaroVazudoShell::DefineAllUISMMeters()
{
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    const UISyncManager::Session session(pManager);
    CLevelMeterFX& levels = m_pFX->m_Levels;
    CLoudnessMeterFX& loudness = m_pFX->m_Loudness;
    CCorrelationMeterFX::TIDs& correlation = m_pFX->m_Correlation.IDs(0);
    UISyncManager::TID* const apIDs[] = {
        levels.m_aPeak.data(),  levels.m_aPeakHold.data(), levels.m_aPeakMargin.data(), &loudness.m_Momentary,
        &loudness.m_ShortTerm,  &loudness.m_Integrated,    &loudness.m_Range,           &correlation.m_Correlation,
        &correlation.m_HoldMin, &correlation.m_HoldMax,    &correlation.m_LongTimeMin,
    };
    for (unsigned i = 0; i < std::size(kMeters); ++i)
        for (unsigned c = 0; c < (i < kChannelMeters ? 2u : 1u); ++c) {
            const TMasteringMeter& meter = kMeters[i];
            // Row 2, channel 1 gets 16 * 2 + 1 = 33; row 7 has just 16 * 7 = 112.
            m_Meters.Define(16 * i + c, meter.m_pDefinition, meter.m_dMin, meter.m_dTop, meter.m_dStart, meter.m_eAlg,
                            meter.m_eAlg == kSyncPeak ? 11.8 : 0.0);
            const UISyncManager::TID id = apIDs[i][c] = m_Meters.ID(16 * i + c);
            if (meter.m_bKeepsLast)
                pManager->SetReturnLastKnownValueForParameterWithID(id, true);
            // The peak hold must not fall by itself, so its time is practically endless.
            if (i == 1)
                pManager->SetHoldTimeForParameterWithID(id, double(std::numeric_limits<float>::max()));
        }
}

// Unknown indices give null, and so do channels other than 0 and 1 for the first three meters. The
// rest ignore the channel: index 7 with channel 1 still leads to 112, the number under which
// DefineAllUISMMeters defined it.
void const* CDaroVazudoShell::GetSyncValueInfo(void const* pID)
{
    const VXSyncValueIDCpp id(pID);
    const long i = id.GetIndex(), c = id.GetChannel();
    if (i < 0 || i >= long(std::size(kMeters)) || (i < long(kChannelMeters) && (c < 0 || c > 1)))
        return nullptr;
    return MeterInfo(kMeters[i].m_pName, kMeters[i].m_dMin, kMeters[i].m_dMax,
                     m_Meters.ID(unsigned(16 * i + (i < long(kChannelMeters) ? c : 0))));
}
}

// The caller owns the new instance.
CPlugInShell* NewInstanceCDaroVazudoShell() { return new CDaroVazudoShell; }
