#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/editor/ScriptEditor.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include "platform/RealtimeLogger.h"
#include <algorithm>

inline namespace vxdsp {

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
    : CMidiScriptsBaseShell("Inkwell", "Inkwell", 0), m_Block{ 0, 0, CMusicalContext(0, 0, 0.0f), 0, false, 0, 0 }
{
    SetPluginInfo(EPlugInID(302), kMidiEffect, "", nullptr);
    m_pWhat = "note effects that you write in JavaScript";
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
    NeedFiles(8); // the engine ends the process if it can't open its own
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
        if (fValue != 0.0f || !p->CheckFlag(C::kFlagMomentary)) // a button that is released changes nothing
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
        m_bResetPending = true; // since the last reset, the script has still worked on an old block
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

// If blocks differ in length, events stay in order and in time only with the same delay for all. It gets shorter again
// when the host has changed to shorter blocks and no event is on its way.
void CMidiJavaScriptShell::ChooseDelay(CMidiEventQueue& out, long lFrames)
{
    constexpr int kBlocks = 100;
    if (m_lDelay == 0) // after a render, the delay is the same as before it
        m_lDelay = m_lLiveDelay;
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

void CMidiJavaScriptShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const TBlock block = NextBlock(lPosition, lFrames);
    const bool bLive = !IsOffline() && !IsMainThread();
    // Events that are left from live playing come without the delay, before those that are no longer late
    if (!bLive && m_lDelay > 0)
        out.Move(-std::exchange(m_lDelay, 0));
    if (m_bAtWork) {
        if (!bLive)
            m_Done.Wait();
        else if (!m_Done.TryWait())
            return MoveAll(in, m_Missed);
        TakeSent(out, m_lDelay + block.m_lJumped - m_Block.m_lJumped);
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
    m_pWorker->Request(); // the script's thread releases the lock after the block
    if (bLive)
        return;
    m_Done.Wait();
    TakeSent(out, 0);
}

void CMidiJavaScriptShell::RunBlock()
{
    if (m_iPolicy != SCHED_OTHER) { // right below the audio thread, whose next block needs the result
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
    // The new script is made while the old one plays
    auto pNew = std::make_unique<CJavaScriptMidiProcessor>(sScript, m_pLogger);
    std::unique_ptr<CMidiProcessor> pOld;
    const bool bSame = std::exchange(m_sScript, sScript) == sScript && !bFromSetting;
    {
        const CScriptLock lock(*this);
        const CRebuild rebuild(*this);
        DeleteControllers();
        m_bKeepsOld = !bFromSetting;
        m_iRebuilds = 0;
        if (bSame) // the same script may still make parameters for loaded values
            pNew->m_Loaded = Script()->m_Loaded;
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
    TOldParameter old = { c.GetMaxPosition(), std::max(c.GetPosition(), 0L),   0.0f,  0.0f,
                          c.GetIndex(),       !c.CheckFlag(C::kFlagTakenOver), false, {} };
    c.MapFaderPosToValue(0, old.m_fLow);
    c.MapFaderPosToValue(old.m_lMaxPosition, old.m_fHigh);
    return old;
}
bool CMidiJavaScriptShell::TOldParameter::HasRangeOf(C const& controller) const
{
    const TOldParameter other = Remember(controller);
    return m_lMaxPosition == other.m_lMaxPosition && m_fLow == other.m_fLow && m_fHigh == other.m_fHigh;
}

// Buttons and texts hold no value that could have changed
bool CMidiJavaScriptShell::IsAsLoaded(C const& controller) const
{
    auto const& loaded = Script()->m_Loaded.m_Values;
    const auto it = loaded.find(controller.GetIndex() - kFirstScriptController);
    long lPosition;
    return it != loaded.end() &&
           (controller.CheckFlag(C::kFlagMomentary) || !controller.MapValueToFaderPos(it->second, lPosition) ||
            lPosition == controller.GetPosition());
}

void CMidiJavaScriptShell::DeleteControllers()
{
    if (m_bLastEvaluation && !m_bKeepsOld) // after a failed evaluation they are kept: the mistake will be mended
        m_OldParameters.clear();
    for (auto const& [lID, key] : m_Keys) {
        C const& controller = *GetController(int(lID));
        TOldParameter old = Remember(controller);
        if (const auto it = m_Targets.find(lID); it != m_Targets.end())
            old.m_pKnob = KolxRef(GetFaderEventDict(m_pFaderLearn->GetIndexOfRegisteredMIDICtrlSelect(it->second)));
        old.m_bAsLoaded = IsAsLoaded(controller);
        m_OldParameters[key] = old;
    }
    if (m_bLastEvaluation)
        m_KeysBefore = m_Keys;
    RemoveScriptControllers();
    m_Keys.clear();
}

void CMidiJavaScriptShell::UpdateControllers(bool bFromSetting)
{
    CJavaScriptMidiProcessor& script = *Script();
    const unsigned long uAll = script.GetNumParameters();
    const long lCount = long(std::min(uAll, script.kMostParameters));
    if (long(uAll) > lCount)
        script.ConsoleOutput("Warning: cannot create more than " + std::to_string(lCount) + " parameters\n");
    script.ClearParaNames();
    std::map<std::string, int> names;
    TChanges changes;
    for (long i = 0; i < lCount; ++i) {
        const long lID = kFirstScriptController + i;
        if (CreateAndAddController(lID)) {
            const std::string sName = GetController(int(lID))->m_pName;
            script.RegisterParaNameForKey(int(i), sName);
            m_Keys[lID] = { sName, names[sName]++ };
            if (size_t(i) < m_KeysBefore.size())
                CompareWithBefore(lID, bFromSetting, changes);
        }
    }
    m_bLastEvaluation = script.LastEvaluationSuccessful();
    // The script may make the missing ones as soon as it hears of its parameters
    const bool bMayMakeThem = bFromSetting || m_sScript.find("UpdatePluginParameters") != std::string::npos;
    for (auto it = m_KeysBefore.lower_bound(kFirstScriptController + lCount);
         m_bLastEvaluation && it != m_KeysBefore.end(); ++it)
        if (bMayMakeThem) {
            m_Awaited.emplace(it->second, m_OldParameters.at(it->second));
        } else {
            DropAutomation(it->first);
            changes.m_bReduced = true;
        }
    TellChanges(changes, bFromSetting);
    ResetAllControllersToDefaultValue();
    SetControllerHidden(kScriptHeading, m_Keys.empty());
    RestoreValues();
}

void CMidiJavaScriptShell::CompareWithBefore(long lID, bool bFromSetting, TChanges& changes)
{
    C const& controller = *GetController(int(lID));
    const auto it = m_OldParameters.find(m_Keys[lID]);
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

// Parameters of the same name and range keep their values, and targets what they have learned. While the script is
// still answering to a setting, parameters that nobody has turned since get their values from the setting, which has
// them in their last order.
void CMidiJavaScriptShell::RestoreValues()
{
    auto const& loaded = Script()->m_Loaded;
    const bool bForget = Script()->ResetParameterDefaults();
    for (auto const& [lID, key] : m_Keys) {
        C& controller = *GetController(int(lID));
        float const* const pLoaded = loaded.Find(lID - kFirstScriptController, key.first);
        const auto itOld = m_OldParameters.find(key);
        const bool bOld = !bForget && itOld != m_OldParameters.end() && itOld->second.HasRangeOf(controller) &&
                          !(itOld->second.m_bAsLoaded && loaded.m_Values.contains(lID - kFirstScriptController));
        const bool bLoaded = !bOld && pLoaded;
        if (const auto it = m_Targets.find(lID); it != m_Targets.end()) {
            const int iSlot = m_pFaderLearn->GetIndexOfRegisteredMIDICtrlSelect(it->second);
            const KolxRef pKnob(bOld ? itOld->second.m_pKnob.Get() : bLoaded ? GetFaderEventDict(iSlot) : nullptr);
            SetFaderEventDict(iSlot, pKnob.Get());
        }
        if (bOld)
            controller.SetFaderPosition(itOld->second.m_lPosition);
        else if (bLoaded)
            controller.SetValue(*pLoaded, C::kModeLoad);
    }
    ClearSpareTargets();
}

// A setting may hold learned parameters for targets that the script has yet to make
int CMidiJavaScriptShell::GetFaderEventDictCount() const
{
    int iCount = kMaxFaderSlots;
    for (TEvent event; iCount > CMidiScriptsBaseShell::GetFaderEventDictCount(); --iCount)
        if (GetFaderEventPrototype(iCount - 1, &event))
            break;
    return iCount;
}

void CMidiJavaScriptShell::ClearSpareTargets()
{
    if (Script()->m_Loaded.m_Values.empty())
        for (int i = GetFaderEventDictCount(); --i >= CMidiScriptsBaseShell::GetFaderEventDictCount();)
            SetFaderEventDict(i, nullptr);
}

// Automation is lost where a parameter is gone, or another one has taken its place
void CMidiJavaScriptShell::TellLostAutomation()
{
    TChanges changes;
    std::erase_if(m_Awaited, [&](auto const& missing) {
        auto const& [key, old] = missing;
        if (Script()->m_Loaded.m_Values.contains(old.m_lID - kFirstScriptController))
            return false; // the script may still make it
        const auto it = m_Keys.find(old.m_lID);
        if (it == m_Keys.end() || it->second != key || !old.HasRangeOf(*GetController(int(old.m_lID)))) {
            DropAutomation(old.m_lID);
            (it == m_Keys.end() ? changes.m_bReduced : changes.m_bDeleted) = true;
        }
        return true;
    });
    TellChanges(changes, false);
}

// The script has asked for this, maybe because a parameter has changed. So it isn't told the same values again: it
// might ask again, without end.
void CMidiJavaScriptShell::RebuildForScript()
{
    CJavaScriptMidiProcessor& script = *Script();
    script.ReadParameters();
    const CRebuild rebuild(*this);
    const bool bHasHeardAll = !script.HasChangedParameters();
    const auto before = m_Keys;
    DeleteControllers();
    script.AllocateParameterCaches();
    UpdateControllers(false);
    for (auto const& [lID, key] : m_Keys) {
        C const& controller = *GetController(int(lID));
        const auto it = before.find(lID);
        if (!bHasHeardAll || it == before.end() || it->second != key)
            continue;
        TOldParameter const& old = m_OldParameters.at(key);
        if (old.HasRangeOf(controller) && old.m_lPosition == controller.GetPosition())
            script.ForgetChange(lID - kFirstScriptController);
    }
}
}

CPlugInShell* NewInstanceCMidiJavaScriptShell() { return new CMidiJavaScriptShell; }
