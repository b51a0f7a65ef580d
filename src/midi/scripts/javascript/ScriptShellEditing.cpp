// The script in settings and in its editor
#include "framework/SettingChunks.h"
#include "midi/DEPFaderEventLearn.h"
#include "midi/scripts/editor/ScriptEditor.h"
#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "platform/Clocks.h"
#include "platform/PropertyLists.h"
#include "platform/RealtimeLogger.h"
#include <cstring>

static constexpr uint32_t kScriptTag = 0x53435354, kEditorTextTag = 0x45445354, kWindowTag = 0x574E4457;

static KolxRef<__KolxData> Pack(std::string const& sText)
{
    const auto pText = KolxAdopt(KolxStringCreate(sText));
    return KolxAdopt(pText ? KolxPListCreateData(pText.Get(), kPListBinary) : nullptr);
}

static std::optional<std::string> FindText(CChunkReader& reader, uint32_t uTag)
{
    unsigned char const* pBody;
    int iLength;
    if (!reader.FindChunk(uTag, &pBody, iLength) || iLength <= 8)
        return std::nullopt;
    const auto pTree = ReadPList(pBody, iLength - 8);
    auto const* const pText = KolxCast<__KolxString>(pTree.Get());
    return pText ? std::optional(pText->Text()) : std::nullopt;
}

void CMidiJavaScriptShell::BuildSetting()
{
    struct TChunk
    {
        uint32_t m_uTag;
        KolxRef<__KolxData> m_pData;
    };
    std::vector<TChunk> vChunks = { { kScriptTag, Pack(m_sScript) } };
    const auto sShown = m_pEditor ? m_pEditor->getScriptString() : std::nullopt;
    if (auto const& sText = sShown ? sShown : m_sEditorText)
        vChunks.push_back({ kEditorTextTag, Pack(*sText) });
    if (m_bEditorOpen) {
        constexpr uint32_t kOpen = 1;
        vChunks.push_back({ kWindowTag, KolxAdopt(__KolxData::Create(&kOpen, 4)) });
    }
    std::erase_if(vChunks, [](TChunk const& chunk) { return !chunk.m_pData; });

    const size_t uValues = size_t(CMidiScriptsBaseShell::OnGetSettings(nullptr));
    size_t uSize = uValues + size_t(SizeOfFaderEventDicts());
    for (TChunk const& chunk : vChunks)
        uSize += 8 + size_t(chunk.m_pData->Length());
    m_vSetting.assign(uSize, 0);
    CMidiScriptsBaseShell::OnGetSettings(m_vSetting.data());
    FinishSetting(m_vSetting.data(), long(uSize));
    // Until the script has made the parameters for loaded values, others may have their places. The setting keeps the
    // loaded values.
    for (auto const& [lParameter, fValue] : Script()->m_Loaded.m_Values) {
        const long lID = kFirstScriptController + lParameter;
        if (CCTRLController const* const p = GetController(int(lID)); !p || IsAsLoaded(*p))
            std::memcpy(&m_vSetting[sizeof(tSetHeader) + 4 * size_t(lID)], &fValue, 4);
    }
    CChunkWriter writer(m_vSetting.data() + uValues, uSize - uValues);
    for (TChunk const& chunk : vChunks) {
        writer.WriteChunkHeader(chunk.m_uTag, int(8 + chunk.m_pData->Length()));
        writer.WriteStruct(chunk.m_pData->Bytes(), (unsigned long)chunk.m_pData->Length());
    }
    WriteFaderEventDictsToSetting(writer);
}

long CMidiJavaScriptShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer)
        return WriteSetting(pBuffer, m_vSetting, [this] { BuildSetting(); });
    BuildSetting();
    return long(m_vSetting.size());
}

// The script first: it brings the parameters that the values belong to
bool CMidiJavaScriptShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    if (!CheckCompatibility(ReadSetHeader(pBlob)))
        return false;
    if (m_pEditor)
        m_pEditor->clearConsoleText();
    CChunkReader reader = ChunksOfSetting(pBlob);
    if (auto sScript = FindText(reader, kScriptTag))
        UpdateFromScript(std::move(*sScript), true);
    if (const auto sText = FindText(reader, kEditorTextTag)) {
        if (m_pEditor)
            m_pEditor->setScriptString(*sText);
        m_sEditorText = sText;
    }
    if (!(lFlags & kLoadSound) && reader.FindChunk(kWindowTag))
        OpenScriptInEditor(m_sScript);
    ReadLoadedValues(pBlob);
    LoadValues(pBlob);
    ReadFaderEventDictsFromSetting(pBlob);
    TellLostAutomation();
    const CScriptLock lock(*this);
    Script()->HearLoaded();
    return true;
}

void CMidiJavaScriptShell::ReadLoadedValues(void const* pBlob)
{
    const CScriptLock lock(*this);
    Script()->m_Loaded = {};
    const auto valueAt = [=](long l) {
        float fValue;
        std::memcpy(&fValue, static_cast<char const*>(pBlob) + sizeof(tSetHeader) + 4 * l, 4);
        return fValue;
    };
    long lStored = std::min(long(ReadSetHeader(pBlob).count), GetNumSavedControllers());
    // Older settings have 0 wherever there was no parameter, as at kNever. So zeros at the end may mean that there was
    // none, except for parameters with which the script begins.
    if (constexpr int kNever = kScriptEditing + 1; lStored > kNever && valueAt(kNever) != kMissing) {
        const long lBegins = m_Keys.empty() ? kFirstScriptController : m_Keys.rbegin()->first + 1;
        while (lStored > lBegins && valueAt(lStored - 1) == 0.0f)
            --lStored;
    }
    for (long l = kFirstScriptController; l < lStored; ++l)
        if (const float fValue = valueAt(l); fValue != kMissing)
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
