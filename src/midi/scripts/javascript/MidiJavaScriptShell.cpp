#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/editor/ScriptEditor.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "platform/MainLoop.h"
#include "platform/RealtimeLogger.h"
#include <algorithm>

using C = CCTRLController;

static constexpr char kExample[] = R"(//************************************************
// example: simple pass through and MIDI monitor
//************************************************

function HandleMIDI(event)
{
	event.trace();
	event.send();
}
)";

CMidiJavaScriptShell::CMidiJavaScriptShell()
    : CMidiScriptsBaseShell("Inkwell", "Inkwell", 0), m_Block{ 0, 0, CMusicalContext(0, 0, 0.0f), false, false }
{
    SetPluginInfo(EPlugInID(302), kMidiEffect, "", nullptr);
}

CMidiJavaScriptShell::~CMidiJavaScriptShell()
{
    m_pWorker.reset();
    if (m_pEditor) {
        m_pEditor->setShell(nullptr);
        m_pEditor->closeEditor();
    }
    ClearDependencies();
    DeleteDependenciesForScriptControls();
    m_pProcessor.reset();
    if (m_pLogger)
        VXRealtimeLoggerRelease(m_pLogger);
}

long CMidiJavaScriptShell::OnSetup()
{
    AddController(kGlobalHeading, 0.0f, new C("Global Parameters", this));
    AddController(kScriptEditing, 0.0f,
                  new CCTRLMenuToggle("Script Editing", "Script", this, "Open", "Open Script in Editor",
                                      C::kFlagTakenOver | C::kFlagMomentary));
    AddController(kScriptHeading, 0.0f, new C("Script Parameters", this));
    NewDependency(std::make_unique<CDEPAutoOff>(this, kScriptEditing, 0.0f, false));
    SetControllerHidden(kScriptHeading, true);
    MakeLearnRules();
    if (!m_pLogger)
        m_pLogger = VXRealtimeLoggerCreate(24);
    if (!m_pWorker)
        m_pWorker = std::make_unique<CWorker>("script", [this] { RunBlock(); });
    UpdateFromScript(kExample, true);
    VXRealtimeLogFlush(m_pLogger);
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMidiJavaScriptShell::ControlChange(long lIndex)
{
    C const* const p = GetController(int(lIndex));
    if (!p)
        return;
    const float fValue = p->GetValue();
    if (lIndex >= kFirstScriptController) {
        if (fValue != 0.0f || !p->CheckFlag(C::kFlagMomentary)) // a button that goes back says nothing
            CacheValue(lIndex, fValue);
    } else if (lIndex == kScriptEditing && fValue != 0.0f && IsMainThread()) {
        OpenScriptInEditor(m_sScript);
    }
}

// Blocks

void CMidiJavaScriptShell::OnReset()
{
    CMidiScriptsBaseShell::OnReset();
    m_bForget = m_bAtWork;
}

void CMidiJavaScriptShell::TakeSent(CMidiEventQueue& out, long lLater)
{
    m_bAtWork = !m_bAnswered.Take();
    if (std::exchange(m_bForget, false)) {
        m_Sent.Reset();
        m_bResetPending = true; // the script has been at it since
        return;
    }
    if (m_lNotesEnded != CMidiEventQueue::kNever)
        DropStarts(out, m_lNotesEnded + lLater);
    for (TEvent event; m_Sent.Out(event, true) == CMidiEventQueue::kDone;) {
        event.m_lTime += lLater;
        if (out.In(event, false) == CMidiEventQueue::kFull) {
            out.Reset();
            m_Sent.Reset();
            m_bFlooded = true;
        }
    }
}

// Where blocks differ, events stay in order and in time only with the same delay for all. It gets shorter again when
// the host has changed to shorter blocks and nothing is on its way.
void CMidiJavaScriptShell::ChooseDelay(CMidiEventQueue& out, long lFrames)
{
    constexpr int kBlocks = 100;
    m_iShorter = lFrames < m_lDelay ? m_iShorter + 1 : 0;
    if (lFrames > m_lDelay || (m_iShorter > kBlocks && out.Size() == 0))
        m_lDelay = lFrames;
    m_lLiveDelay = m_lDelay;
}

void CMidiJavaScriptShell::TellDelay()
{
    const long lDelay = GetProcessDelay();
    if (std::exchange(m_lToldDelay, lDelay) == lDelay)
        return;
    SetProcessDelayChanged();
    AutomationCallback(-1, kHintProcessDelay, -1, kSourceLibrary);
}

void CMidiJavaScriptShell::SetValueForKey(void const* pKey, void const* pValue)
{
    CMidiScriptsBaseShell::SetValueForKey(pKey, pValue);
    TellDelay(); // a render has none
}

void CMidiJavaScriptShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const TBlock block = NextBlock(lPosition, lFrames);
    const bool bLive = !IsOffline() && !IsMainThread();
    if (!bLive && m_lDelay > 0) // what is left of live playing comes at once, in front of what isn't late any more
        out.Move(-std::exchange(m_lDelay, 0));
    if (m_bAtWork) {
        if (!bLive)
            m_Done.Wait();
        else if (!m_Done.TryWait())
            return MoveAll(in, m_Missed);
        TakeSent(out, m_lDelay + m_lJump);
    }
    if (!LockForBlock())
        return MoveAll(in, m_Missed);
    if (bLive)
        ChooseDelay(out, lFrames);
    SetPlayed(block);
    if (in.Size() == 0 && m_Missed.Size() == 0 && !HasWork()) {
        if (m_pProcessor)
            m_pProcessor->m_bStarted = true;
        Unlock();
        return;
    }
    MoveAll(m_Missed, m_In);
    MoveAll(in, m_In);
    m_Block = block;
    m_bAtWork = true;
    if (bLive && !std::exchange(m_bPriorityKnown, true))
        pthread_getschedparam(pthread_self(), &m_iPolicy, &m_Priority);
    m_pWorker->Request(); // the lock goes with the block
    if (bLive)
        return;
    m_Done.Wait();
    TakeSent(out, 0);
}

void CMidiJavaScriptShell::RunBlock()
{
    if (m_iPolicy != SCHED_OTHER) { // right below the audio thread, whose next block wants the answer
        --m_Priority.sched_priority;
        pthread_setschedparam(pthread_self(), std::exchange(m_iPolicy, SCHED_OTHER), &m_Priority);
    }
    if (CJavaScriptMidiProcessor* const p = Script()) {
        p->SetPlaying(!m_bLiveContext || !GetBypass());
        p->BeginBlock();
    }
    PlayBlock(m_In, m_Sent, m_Block);
    Unlock();
    m_bAnswered.Exchange(true); // for sanitizers, which don't see all ways to wait
    m_Done.Post();
}

// The script and its parameters

bool CMidiJavaScriptShell::UpdateFromScript(std::string sScript, bool bFromSetting)
{
    // Made aside, while the old one plays
    std::unique_ptr<CMidiProcessor> pNew = std::make_unique<CJavaScriptMidiProcessor>(sScript, m_pLogger), pOld;
    m_sScript = std::move(sScript);
    {
        const CScriptLock lock(*this);
        const CRebuild rebuild(*this);
        DeleteControllers();
        pOld = std::move(m_pProcessor);
        SetProcessor(std::move(pNew));
        UpdateControllers(bFromSetting);
    }
    if (!m_bEditorOpen)
        m_sEditorText.reset();
    if (m_pEditor)
        m_pEditor->setScriptString(m_sScript);
    TellHost(-1, kHintDescriptionsChanged);
    BroadcastPropertyChange(MakePropertyID(kPropParameterTree), nullptr, false);
    return true;
}

CMidiJavaScriptShell::TOldParameter CMidiJavaScriptShell::Remember(C const& c)
{
    TOldParameter old = {
        c.GetMaxPosition(), std::max(c.GetPosition(), 0L), 0.0f, 0.0f, c.GetIndex(), -1, !c.CheckFlag(C::kFlagTakenOver)
    };
    c.MapFaderPosToValue(0, old.m_fLow);
    c.MapFaderPosToValue(old.m_lMaxPosition, old.m_fHigh);
    return old;
}
bool CMidiJavaScriptShell::TOldParameter::HasRangeOf(C const& controller) const
{
    const TOldParameter other = Remember(controller);
    return m_lMaxPosition == other.m_lMaxPosition && m_fLow == other.m_fLow && m_fHigh == other.m_fHigh;
}

void CMidiJavaScriptShell::DeleteControllers()
{
    m_OldParameters.clear();
    m_vOldTargets.clear();
    for (long i = kFirstScriptController; i < GetNumControllers(); ++i)
        if (C const* const p = GetController(int(i))) {
            TOldParameter old = Remember(*p);
            if (const auto it = m_Targets.find(i); it != m_Targets.end())
                old.m_iFaderSlot = m_pFaderLearn->GetIndexOfRegisteredMIDICtrlSelect(it->second);
            m_OldParameters[p->m_pName] = old;
        }
    for (int i = 0; i < GetFaderEventDictCount(); ++i)
        m_vOldTargets.emplace_back(GetFaderEventDict(i));
    if (m_bLastEvaluation)
        m_uPreviousCount = m_OldParameters.size();
    RemoveScriptControllers();
}

void CMidiJavaScriptShell::UpdateControllers(bool bFromSetting)
{
    CJavaScriptMidiProcessor& script = *Script();
    const unsigned long uAll = script.GetNumParameters();
    const long lCount = long(std::min(uAll, script.kMostParameters));
    if (long(uAll) > lCount)
        script.ConsoleOutput("Warning: cannot create more than " + std::to_string(lCount) + " parameters\n");
    script.ClearParaNames();
    bool bAny = false;
    TChanges changes;
    for (long i = 0; i < lCount; ++i) {
        const long lID = kFirstScriptController + i;
        if (CreateAndAddController(lID)) {
            script.RegisterParaNameForKey(int(i), GetController(int(lID))->m_pName);
            bAny = true;
            if (size_t(i) < m_uPreviousCount)
                CompareWithBefore(lID, bFromSetting, changes);
        }
    }
    m_bLastEvaluation = script.LastEvaluationSuccessful();
    for (long i = lCount; m_bLastEvaluation && i < long(m_uPreviousCount); ++i) {
        TellHost(kFirstScriptController + i, kHintDropAutomation);
        TellHost(kFirstScriptController + i, kHintReadAutomation);
        changes.m_bReduced = true;
    }
    TellChanges(changes, bFromSetting);
    ResetAllControllersToDefaultValue();
    SetControllerHidden(kScriptHeading, !bAny);
    RestoreValues();
}

void CMidiJavaScriptShell::CompareWithBefore(long lID, bool bFromSetting, TChanges& changes)
{
    C const& controller = *GetController(int(lID));
    const auto it = m_OldParameters.find(controller.m_pName);
    const bool bSameRange = it != m_OldParameters.end() && it->second.HasRangeOf(controller);
    const bool bWasAutomatable = it != m_OldParameters.end() && it->second.m_bAutomatable;
    const auto dropAutomation = [&] {
        TellHost(lID, kHintDropAutomation);
        changes.m_bDeleted = true;
    };
    if (bSameRange && it->second.m_lID != lID) {
        changes.m_bRearranged = true;
        changes.m_bAffected = changes.m_bAffected || bWasAutomatable;
    } else if (bSameRange) {
        if (bWasAutomatable && controller.CheckFlag(C::kFlagTakenOver)) {
            changes.m_bChanged = true;
            dropAutomation();
        }
    } else {
        changes.m_bChanged = true;
        if (bFromSetting) {
            if (it == m_OldParameters.end() || bWasAutomatable)
                dropAutomation();
            TellHost(lID, kHintReadAutomation);
        } else {
            changes.m_bAffected = changes.m_bAffected || bWasAutomatable;
        }
    }
}

void CMidiJavaScriptShell::TellChanges(TChanges const& c, bool bFromSetting)
{
    constexpr char kMayBeDeleted[] = " Existing automation data may have been deleted.";
    constexpr char kMayBeAffected[] = " This may have affected existing automation data.";
    std::string sText;
    if (bFromSetting)
        sText = std::string("Setting changed.") + (c.m_bDeleted ? kMayBeDeleted : "");
    else if (c.m_bDeleted || (c.m_bChanged && c.m_bAffected))
        sText = std::string("Parameters were changed.") + kMayBeAffected;
    else if (c.m_bReduced)
        sText = std::string("Number of plugin parameters reduced.") + kMayBeDeleted;
    else if (c.m_bChanged)
        sText = "Parameters were changed.";
    else if (c.m_bRearranged)
        sText = std::string("Parameters were rearranged.") + (c.m_bAffected ? kMayBeAffected : "");
    if (!sText.empty())
        Script()->ConsoleOutput(sText + "\n");
}

// Parameters of the same name and range keep their values, and targets what they had learned
void CMidiJavaScriptShell::RestoreValues()
{
    const bool bForget = Script()->ResetParameterDefaults();
    for (long i = kFirstScriptController; i < GetNumControllers(); ++i) {
        C* const p = GetController(int(i));
        if (!p)
            continue;
        const auto it = m_OldParameters.find(p->m_pName);
        TOldParameter const* const pOld =
            !bForget && it != m_OldParameters.end() && it->second.HasRangeOf(*p) ? &it->second : nullptr;
        if (const auto itTarget = m_Targets.find(i); itTarget != m_Targets.end())
            SetFaderEventDict(m_pFaderLearn->GetIndexOfRegisteredMIDICtrlSelect(itTarget->second),
                              pOld && pOld->m_iFaderSlot >= 0 ? m_vOldTargets[pOld->m_iFaderSlot].Get() : nullptr);
        if (pOld)
            p->SetFaderPosition(pOld->m_lPosition, C::kModeHost, nullptr, -1, kSourceLibrary, false);
    }
    for (int i = GetFaderEventDictCount(); i < int(m_vOldTargets.size()); ++i)
        SetFaderEventDict(i, nullptr);
    m_vOldTargets.clear();
}

// The script has asked for it, maybe because a parameter has changed: to hear of the same one again would never end
void CMidiJavaScriptShell::RebuildForScript()
{
    CJavaScriptMidiProcessor& script = *Script();
    script.ReadParameters();
    const CRebuild rebuild(*this);
    const bool bHasHeardAll = !script.HasChangedParameters();
    DeleteControllers();
    script.AllocateParameterCaches();
    UpdateControllers(false);
    for (auto const& [sName, old] : m_OldParameters)
        if (C const* const p = GetController(int(old.m_lID));
            bHasHeardAll && p && sName == p->m_pName && old.HasRangeOf(*p) && old.m_lPosition == p->GetPosition())
            script.ForgetChange(old.m_lID - kFirstScriptController);
}

CPlugInShell* NewInstanceCMidiJavaScriptShell() { return new CMidiJavaScriptShell; }
