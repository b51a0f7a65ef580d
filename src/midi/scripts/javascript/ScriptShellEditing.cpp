// The script in settings and in its editor
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/editor/ScriptEditor.h"
#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "platform/Clocks.h"
#include "platform/Collections.h"
#include "platform/PropertyLists.h"
#include "platform/RealtimeLogger.h"

inline namespace vxdsp {

static constexpr uint32_t kScriptTag = 0x53435354, kEditorTextTag = 0x45445354, kWindowTag = 0x574E4457;

static void AddText(CStoredSetting& setting, uint32_t uTag, std::string const& sText)
{
    const auto pText = KolxAdopt(KolxStringCreate(sText));
    if (const auto pData = KolxAdopt(pText ? KolxPListCreateData(pText.Get(), kPListBinary) : nullptr))
        setting.AddRecord(uTag, pData->Bytes(), size_t(pData->Length()));
}

static std::optional<std::string> FindText(CStoredSetting const& setting, uint32_t uTag)
{
    const auto record = setting.Record(uTag);
    const auto pTree = ReadPList(record.data(), long(record.size()));
    auto const* const pText = KolxCast<__KolxString>(pTree.Get());
    return pText ? std::optional(pText->Text()) : std::nullopt;
}

CStoredSetting CMidiJavaScriptShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    // Until the script has made the parameters for loaded values, others may have their places. The setting keeps the
    // loaded values.
    for (auto const& [lParameter, fValue] : Script()->m_Loaded.m_Values) {
        const long lID = kFirstScriptController + lParameter;
        if (CCTRLController const* const p = GetController(int(lID)); !p || IsAsLoaded(*p))
            setting.Set(lID, fValue);
    }
    AddText(setting, kScriptTag, m_sScript);
    const auto sShown = m_pEditor ? m_pEditor->getScriptString() : std::nullopt;
    if (auto const& sText = sShown ? sShown : m_sEditorText)
        AddText(setting, kEditorTextTag, *sText);
    if (m_bEditorOpen) {
        setting.AddRecord(kWindowTag);
        setting.AddInt32(1);
    }
    AddFaderEventDicts(setting);
    return setting;
}

// The script first: it brings the parameters that the values belong to
bool CMidiJavaScriptShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;
    if (m_pEditor)
        m_pEditor->clearConsoleText();
    if (auto sScript = FindText(setting, kScriptTag))
        UpdateFromScript(std::move(*sScript), true);
    if (const auto sText = FindText(setting, kEditorTextTag)) {
        if (m_pEditor)
            m_pEditor->setScriptString(*sText);
        m_sEditorText = sText;
    }
    if (!(lFlags & kLoadSound) && setting.HasRecord(kWindowTag))
        OpenScriptInEditor(m_sScript);
    ReadLoadedValues(setting);
    LoadValues(setting);
    LoadFaderEventDicts(setting);
    TellLostAutomation();
    const CScriptLock lock(*this);
    Script()->HearLoaded();
    return true;
}

void CMidiJavaScriptShell::ReadLoadedValues(CStoredSetting const& setting)
{
    const CScriptLock lock(*this);
    Script()->m_Loaded = {};
    long lStored = std::min(setting.Count(), GetNumSavedControllers());
    // Older settings have 0 wherever there was no parameter, as at kNever. So zeros at the end may mean that there was
    // none, except for parameters with which the script begins.
    if (constexpr int kNever = kScriptEditing + 1; setting.Get(kNever) != CStoredSetting::kMissing) {
        const long lBegins = m_Keys.empty() ? kFirstScriptController : m_Keys.rbegin()->first + 1;
        while (lStored > lBegins && setting.Get(lStored - 1) == 0.0f)
            --lStored;
    }
    for (long l = kFirstScriptController; l < lStored; ++l)
        if (const float fValue = setting.Get(l); fValue != CStoredSetting::kMissing)
            Script()->m_Loaded.m_Values[l - kFirstScriptController] = fValue;
}

void CMidiJavaScriptShell::OpenScriptInEditor(std::string const& sScript)
{
    if (!m_pEditor)
        m_pEditor = KolxAdopt(new JavaScriptMidiEditorWrapper);
    m_pEditor->openEditor();
    if (std::exchange(m_bEditorOpen, true))
        return;
    Script()->SetConsoleEnabled(true);
    m_pEditor->setScriptString(m_sEditorText ? *m_sEditorText : sScript);
    m_pEditor->setShell(this);
    VXRealtimeLogIngestPeriodic(m_pLogger, 20, [this](char const* pText, int iPending) {
        constexpr int kMost = 20;
        if (iPending > kMost) {
            m_pEditor->appendConsoleText("...console bandwidth exceeded, thinning some traces...\n");
            VXRealtimeLogFlush(m_pLogger);
        }
        m_pEditor->appendConsoleText(pText);
    });
}

CMidiScriptsBaseShell::EScript CMidiJavaScriptShell::TakeScript(std::string const& sScript,
                                                                void (*pfnConsole)(char const* pText))
{
    if (!IsSetUp())
        return EScript::NotTaken;
    // It would run as an empty one. UTF-16 may be valid, but has zeros between its characters.
    if (!IsValidUTF8(sScript) || sScript.find_first_not_of('\0', sScript.find('\0')) != std::string::npos) {
        pfnConsole("The script isn't stored as UTF-8.\n");
        return EScript::Fails;
    }
    VXRealtimeLogIngestPeriodic(m_pLogger, 20, [=](char const* pText, int) { pfnConsole(pText); });
    UpdateFromScript(sScript, false);
    const CScriptLock lock(*this);
    Script()->SetErrorsLogged(false);
    return Script()->LastEvaluationSuccessful() ? EScript::Runs : EScript::Fails;
}

CMidiScriptsBaseShell::TScriptError CMidiJavaScriptShell::GetScriptError()
{
    if (!IsSetUp())
        return {};
    const CScriptLock lock(*this);
    return { Script()->Error(), Script()->HasFailed() };
}

bool CMidiJavaScriptShell::CloseEditor(long)
{
    if (!IsSetUp())
        return false;
    m_bEditorOpen = false;
    Script()->SetConsoleEnabled(false);
    SetEditorString(m_pEditor ? m_pEditor->getScriptString() : std::nullopt);
    SetSettingDirty(true);
    return true;
}

void CMidiJavaScriptShell::EvaluateCommand(char const* pCommand)
{
    if (Script()->m_bStarted)
        m_sCommand = pCommand;
    else
        Script()->ConsoleOutput("error: plugin is not running. try starting the transport\n");
}

void CMidiJavaScriptShell::CheckJSSyntax(std::string const& sScript)
{
    if (!TryLock())
        return;
    Script()->CheckJSSyntax(sScript);
    Unlock();
}

// While the script works for the audio thread, the rest of this waits for the next idle call. But even if it's always
// at work, its console and parameters get a turn now and then.
void CMidiJavaScriptShell::OnIdle()
{
    TellDelay();
    CJavaScriptMidiProcessor& script = *Script();
    IdleRules();
    const double dStart = RealMonotonicSeconds();
    const bool bMayRebuild = dStart >= m_dNextRebuild;
    const bool bAnswers = script.m_bStarted && (m_bKeepsOld || !script.m_Loaded.m_Values.empty() || !m_Awaited.empty());
    if (!(bMayRebuild && script.m_bReconfigured) && !m_sCommand && !script.WantsIdle() && !bAnswers)
        return;
    constexpr int kMostMissed = 10;
    if (!TryLock() && (++m_iMissedIdles < kMostMissed || !LockWithin(0.2)))
        return;
    m_iMissedIdles = 0;
    const bool bReconfigured = bMayRebuild && script.m_bReconfigured.Take();
    if (bReconfigured) {
        RebuildForScript();
        ++m_iRebuilds;
        // The share of time that is spent on parameters, if a script asks for new ones again and again
        constexpr double kShare = 0.05;
        const double dNow = RealMonotonicSeconds();
        m_dNextRebuild = dNow + (dNow - dStart) / kShare;
    }
    if (m_sCommand) {
        const std::string sCommand = std::move(*m_sCommand);
        m_sCommand.reset();
        script.EvaluateCommand(sCommand);
    }
    script.Idle();
    // The script has answered when it knows all values and asks for no new parameters. If it always asks, it has
    // answered when new parameters have brought no new values. A script that goes on renaming its parameters isn't
    // waited for.
    constexpr int kMostRebuilds = 20;
    if (bAnswers && (m_iRebuilds > kMostRebuilds ||
                     (!script.HasChangedParameters() && (bReconfigured || !script.m_bReconfigured)))) {
        m_bKeepsOld = false;
        script.m_Loaded = {};
        ClearSpareTargets();
        TellLostAutomation();
    }
    const bool bNewErrorLine = m_pEditor && script.ErrorLineNeedsUpdate();
    const long lErrorLine = script.ErrorLine();
    Unlock();
    if (bReconfigured)
        TellHost(-1, kHintDescriptionsChanged);
    if (bNewErrorLine)
        m_pEditor->setErrorLine(lErrorLine);
}
}
