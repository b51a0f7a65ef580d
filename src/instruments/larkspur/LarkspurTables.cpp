/*
 * Keeps the wavetable that the voices play in step with a menu of default, library and custom
 * tables, and makes new tables of sound files. A choice goes through FindTable and PlayTable to
 * the synth, while m_pPlayed keeps the stored form for settings. Sound files are searched in a
 * background task: StartFinding launches it, m_iWork carries its state, and WatchFinding must be
 * called repeatedly to show progress and take over the result. Replaced tables wait in
 * m_vOldTables for DeleteOldTables, since voices may still hold them.
 */
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "instruments/larkspur/LarkspurShell.h"
#include "params/CTRLMenu.h"
#include "params/DEPValueString.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "platform/AudioFileIO.h"
#include "platform/Host.h"
#include "platform/Progress.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include <algorithm>

inline namespace vxdsp {

using namespace Larkspur;

using C = CCTRLController;

// The shell's wavetables: the menu, the user's own ones, and those made of sound files

// Hidden until the oscillator has tables
static constexpr int kTableFlags = C::kFlagCommand | C::kFlagHidden | C::kFlagTakenOver | C::kFlagMomentary;
// The value of the action menu's last, empty entry, to which the menu falls back after an action.
static constexpr float kNoAction = 4.0f;
namespace {
// These are positions in apNames. Position 2 is the separator, which is why kDelete is 3.
enum ETableAction : int { kCreate, kSave, kDelete = 3 };
} // namespace

void CLarkspurShell::AddTableMenus()
{
    if (!m_bSimplifyPlugInsForSXMobix)
        m_Library.Open("Plug-In Settings/Larkspur", "LarkspurWavetable", nullptr, !AmIBeingTested());
    auto pNames = std::make_unique<CDEPValueString>(this);
    // The plain pointer stays usable after NewDependency has taken ownership below.
    m_pTableNames = pNames.get();
    AddController(kWavetables, kDefaultTable, MakeTableMenu());
    m_pTableNames->RegisterStringServer(GetController(kWavetables), "Delete Selected User Wavetable", " (", ")",
                                        m_aDeleteText, sizeof m_aDeleteText);
    // The default table is selected at first, and it can't be deleted, so its name stays out of
    // the delete text.
    m_pTableNames->EnableStringServer(GetController(kWavetables), false);
    auto pActions = std::make_unique<CCTRLMenu>("Wavetable Action", "Wavetable Action", "", 5, this,
                                                kTableFlags | C::kFlagNotSaved, false);
    char const* const apNames[] = { "Create Wavetable from Audio File ...", "Save Wavetable as ...", "-", m_aDeleteText,
                                    "" };
    for (int i = 0; i < 5; ++i)
        pActions->SetSelectionName(i, apNames[i], nullptr, nullptr, float(i), false);
    AddController(kTableAction, kNoAction, std::move(pActions));
    m_pTableNames->RegisterStringUser(GetController(kTableAction));
    NewDependency(std::move(pNames));
    NewDependency(std::make_unique<CDEPAutoOff>(this, long(kTableAction), kNoAction, false));
}

// Positions and values differ here: entry 0 has the value 2 (custom), entry 1 the value 0
// (default), and entry 2 is a separator with the value 1. With two tables in the library the menu
// has five entries, and theirs are 3 and 4.
std::unique_ptr<CCTRLMenu> CLarkspurShell::MakeTableMenu()
{
    const auto vTables = Tables();
    auto pMenu =
        std::make_unique<CCTRLMenu>("Wavetables", "Wavetables", "", long(3 + vTables.size()), this, kTableFlags, true);
    const std::string sCustom =
        m_sSoundName.empty() ? "Custom Wavetable" : "Custom Wavetable (\"" + m_sSoundName + "\")";
    pMenu->SetSelectionName(0, sCustom.c_str(), "Custom Table", nullptr, kCustomTable, false);
    pMenu->EnableSelection(0, bool(m_pCustom), false);
    pMenu->SetSelectionName(1, "Default Wavetable", "Default Table", kSuppliedMenu, kDefaultTable, false);
    pMenu->SetSelectionName(2, "-", nullptr, kSuppliedMenu, 1.0f, false);
    int i = 3;
    for (auto const& table : vTables)
        pMenu->SetSelectionName(i++, table.m_sName.c_str(), nullptr, table.m_sSubmenu.c_str(), table.m_fValue, false);
    return pMenu;
}

// The number of entries is fixed when a menu is made, so a changed library or custom table needs a
// new controller. That one starts hidden and without the old path, so both are carried over from
// the old controller.
void CLarkspurShell::RefreshTableMenu(char const* pSelected)
{
    const bool bHidden = GetController(kWavetables)->CheckFlag(C::kFlagHidden);
    char const* const pPath = GetController(kWavetables)->m_pPath;
    {
        const CSettingOperation operation(this); // keeps the audio thread from the parameters
        ReplaceControllerAtID(kWavetables, kDefaultTable, MakeTableMenu());
    }
    C* const p = GetController(kWavetables);
    p->m_pPath = pPath;
    if (!bHidden)
        p->ClrFlag(C::kFlagHidden);
    const float fSelected = CPatternLibrary::ValueOfUserPattern(Tables(), pSelected ? pSelected : "", kCustomTable);
    SetParam(kWavetables, fSelected, C::kReport); // it plays already
    UpdateTableActions();
    ParameterMenuItemsChanged(kWavetables, nullptr, false);
}

// Adding 0.5 rounds to the nearest value, so 1.9999 counts as 2. The user's tables are tested
// first because their values also pass the test for the supplied ones. Smaller values are returned
// as they are.
int CLarkspurShell::SelectedTables() const
{
    const int i = int(CtrlValue(kWavetables) + 0.5f);
    return i >= kUserTables ? int(kUserTables) : i >= kSuppliedTables ? int(kSuppliedTables) : i;
}

std::string CLarkspurShell::SelectedTableName()
{
    if (SelectedTables() == kCustomTable)
        return m_sSoundName.empty() ? "untitled" : m_sSoundName;
    char acText[256] = "";
    CtrlGetValueStringIntern(kWavetables, acText, sizeof acText, GetController(kWavetables)->GetPosition());
    return acText;
}

// Null can mean the default table, the separator, a value that is no longer in the library, or a
// custom entry without a table. Callers that need the difference have to look at the value.
CLarkspurShell::TTable CLarkspurShell::FindTable(float fValue)
{
    if (fValue == float(kCustomTable))
        return m_pCustom;
    for (auto const& table : Tables())
        if (table.m_fValue == fValue)
            return TTable(table.m_pPattern);
    return {};
}

// Compares contents, not names, so a table from a song is found even if the library has it under
// another name. The first match wins.
float CLarkspurShell::FindSameTable(__KolxDictionary const* pTable)
{
    for (auto const& table : Tables())
        if (CHarmonicSpectra::AreSame(pTable, table.m_pPattern))
            return table.m_fValue;
    return kCustomTable;
}

void CLarkspurShell::UpdateTableActions()
{
    const int iKind = SelectedTables();
    auto* const pActions = static_cast<CCTRLMenu*>(GetController(kTableAction));
    pActions->EnableValue(float(kDelete), iKind == kUserTables, true, false);
    pActions->EnableValue(float(kSave), iKind == kUserTables || iKind == kCustomTable, true, false);
    m_pTableNames->EnableStringServer(GetController(kWavetables), iKind == kUserTables);
}

void CLarkspurShell::SelectTable(float fValue)
{
    // If nothing is found for a value other than the default's, the present table goes on playing
    // and no undo step is made. The undo step comes before PlayTable because MakeSetting stores
    // m_pPlayed, which must still be the old table then.
    if (const TTable pTable = FindTable(fValue); pTable || int(fValue) == kDefaultTable) {
        TriggerFullSettingUndoStep();
        PlayTable(pTable);
    }
    if (int(fValue) != kCustomTable)
        m_bFromFile = false;
    UpdateTableActions();
}

// The table that plays

// The default table, one for the whole process, as are those of the oscillators. It is large, so it is made only when
// somebody needs it.
static std::atomic<CDigiOscWavetable*> s_pDefaultTable{ nullptr };

void CLarkspurShell::MakeDefaultTable()
{
    // The static makes the table once, even if several threads arrive together: the others wait
    // for the first. The pointer is published after that, so readers see either null or a finished
    // table.
    static CDigiOscWavetable* const s_pTable = [] {
        CDigiOscWavetable* const p =
            CRovuDuviGenerator::CreateDigiOsc2Wavetable(CRovuDuviGenerator::kStandard, CLarkspurVoice::kTableOrder);
        p->Retain();
        return p;
    }();
    s_pDefaultTable = s_pTable;
}

void CLarkspurShell::PlayTable(TTable pTable)
{
    // A table without spectra is treated like none, and the default one plays.
    if (pTable)
        if (const CHarmonicSpectra spectra(pTable.Get()); spectra.GetNumSpectra() > 0) {
            m_pPlayed = pTable;
            return PlaySpectra(spectra);
        }
    m_pPlayed = {};
    PlayDefaultTable();
    // The old table is put aside after the synth has got its successor, and not deleted, as voices
    // may still hold it.
    if (m_pTable)
        m_vOldTables.push_back(std::exchange(m_pTable, nullptr));
}

void CLarkspurShell::PlayDefaultTable()
{
    // The table is requested here just if the oscillator uses it. If it isn't there yet, the synth
    // gets null for now, and m_bTableComes tells PrepareDefaultTable to hand it over later.
    if (CtrlValue(kOscType) == float(TLarkspurSettings::kTable) && !s_pDefaultTable)
        m_DefaultTable->Request();
    CDigiOscWavetable* const p = s_pDefaultTable; // read once: it may come at any moment
    m_pSynth->SetWavetable(p);
    m_bTableComes = !p;
}

// Automation may choose the default table at any moment, and making it takes longer than a block: so it is made as soon
// as this instrument plays
void CLarkspurShell::PrepareDefaultTable()
{
    // The exchange lets just the first block through, so this makes one request at most.
    if (!std::exchange(m_bPlays, true) && !s_pDefaultTable && CRenderThread::IsLive())
        m_DefaultTable->Request();
    // The pointer is tested first, so the flag isn't taken before there is a table to hand over.
    if (s_pDefaultTable && m_bTableComes.Take())
        m_pSynth->SetWavetable(s_pDefaultTable);
}

void CLarkspurShell::PlaySpectra(CRovuDuviData const& spectra)
{
    CDigiOscWavetable* const pTable = CDigiOsc2::CreateWavetable(&spectra, CLarkspurVoice::kTableOrder, 0);
    // Cleared before the synth gets the new table, or PrepareDefaultTable could put the default
    // one in its place.
    m_bTableComes = false;
    m_pSynth->SetWavetable(pTable);
    if (m_pTable)
        m_vOldTables.push_back(m_pTable);
    m_pTable = pTable;
}

void CLarkspurShell::DeleteOldTables()
{
    // Tables for which DeleteWavetable returns false stay in the list for the next call.
    std::erase_if(m_vOldTables, [](CDigiOscWavetable* p) { return CDigiOsc2::DeleteWavetable(p); });
}

void CLarkspurShell::SetCustomTable(TTable pTable)
{
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(kWavetables));
    // The comparison needs the old m_pCustom, so it comes before the assignment. If the contents
    // are the same, the name of the sound file is kept.
    if (!CHarmonicSpectra::AreSame(pTable.Get(), m_pCustom.Get())) { // it comes from a song, without its file's name
        m_sSoundName.clear();
        pMenu->SetSelectionName(0, "Custom Wavetable", "Custom Table", nullptr, kCustomTable, true);
    }
    m_pCustom = std::move(pTable);
    pMenu->EnableValue(kCustomTable, bool(m_pCustom), true, false);
}

// Actions

void CLarkspurShell::DoTableAction(int iAction)
{
    if (iAction == kCreate) {
        if (m_iWork != kIdle)
            ShowMessage(kBusy);
        else if (!m_bMustSuppressDialogs && GetHost() &&
                 GetHost()->OpenFileDialog(0x340A3, 1, "Load audio file", nullptr, this, &m_SoundFile))
            StartFinding(m_SoundFile, false);
    } else if (iAction == kSave && m_pPlayed) {
        // The editor asks for the final name, and answers with a property
        const std::string sName = m_Library.FreeName(SelectedTableName());
        // Keeps hold of the table to be saved, so the user may choose another one while the name
        // is being asked for. The name is cleared before the broadcast, because an answer may come
        // during that call.
        m_pToSave = m_pPlayed;
        m_sNewName.clear();
        BroadcastNotification(kAskTableName, KolxAdopt(KolxStringCreate(sName)).Get(), false);
    } else if (iAction == kDelete && SelectedTables() == kUserTables) {
        const std::string sName = SelectedTableName();
        // Looked up before the library changes, since the entry can't be found by its value
        // afterwards.
        const TTable pTable = FindTable(CtrlValue(kWavetables));
        if (!pTable || !m_Library.ChangeOrAlert(this, sName, nullptr))
            return;
        // The deleted table takes the place of the previous custom one, and its name appears in
        // the custom entry when the menu is made again.
        m_pCustom = pTable; // can still be heard, and saved again
        m_sSoundName = sName;
        RefreshTableMenu(nullptr);
    }
}

void CLarkspurShell::SetProperty(void const* pID, void const* pValue)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID != kTableName && lID != kSoundFile && lID != kTemporarySoundFile)
        return CPlugInShell::SetProperty(pID, pValue);
    auto const* const pText = KolxCast<__KolxString>(pValue);
    if (!pText)
        return;
    if (lID == kTableName) {
        m_sNewName = pText->Text();
        return;
    }
    CFileRef file;
    if (!file.SetFromURLString(pText->Text()) || !file.IsFile())
        return;
    const bool bTemporary = lID == kTemporarySoundFile;
    // One search runs at a time. A temporary file that is turned away is deleted here, as no task
    // will do it.
    if (m_iWork != kIdle) {
        if (bTemporary)
            CFileUtilDelete(file);
        return ShowMessage(kBusy);
    }
    // Left empty for a temporary file, so TakeOverFound neither shows its name nor regards it as
    // the table's source.
    m_SoundFile = bTemporary ? CFileRef() : file;
    StartFinding(file, bTemporary);
}

void CLarkspurShell::ShowMessage(EMessage eMessage, int iWaves)
{
    // The rows must follow the order of EMessage, which is the index.
    static constexpr char const* kTexts[][2] = {
        { "Wavetable Being Created", "A wavetable is currently being created. Please try again after the creation "
                                     "process has finished." },
        { "Wavetable Not Created", "To create a wavetable, the audio file must have a constant pitch, several pitched "
                                   "sections separated by silence, or one or more single cycle sections." },
        { "Wavetable Created With a Single Waveform",
          "Timbral information for a single waveform was detected. Formant modulation is available, by switching the "
          "Modulation knob to “Formant”. The Shape 1 and Shape 2 knobs are not functional." },
        { "Wavetable Created", "The new wavetable contains %d waveforms." },
    };
    const auto localized = [=](int i) {
        const auto pKey = KolxAdopt(KolxStringCreate(kTexts[eMessage][i]));
        __KolxString const* const pText = LocalizedString(pKey.Get(), nullptr, kTextsOfLibrary);
        return pText ? pText->Text() : pKey->Text();
    };
    // The number is put in after the translation, because the text with %d is the key and a
    // translation may have it elsewhere.
    std::string sInfo = localized(1);
    if (const size_t u = sInfo.find("%d"); u != std::string::npos)
        sInfo.replace(u, 2, std::to_string(iWaves));
    const auto pMessage = KolxAdopt(__KolxDictionary::CreateMutable());
    pMessage->Put("title", KolxStringCreate(localized(0)));
    pMessage->Put("info", KolxStringCreate(sInfo));
    BroadcastPropertyChange(MakePropertyID(kMessage), pMessage.Get(), false);
    if (eMessage == kNothingFound && NumPlugInUsers() == 0) // no editor shows it
        LocalizableAlert(KolxAdopt(KolxStringCreate(localized(0))).Get(), KolxAdopt(KolxStringCreate(sInfo)).Get(),
                         kTextsAsTheyAre);
}

// Sound files

void CLarkspurShell::StartFinding(CFileRef const& file, bool bTemporary)
{
    char acName[256] = "", acRate[32];
    file.GetFileName(acName, sizeof acName);
    const CAudioFileIO sound(file, 0);
    // A rate of at least 1 avoids a division by zero when the file gives none. At 44100 Hz,
    // 8820000 frames are 200 seconds, shown as 3:20 min @ 44.1 kHz.
    const long lRate = std::max(sound.GetSampleRate(), 1L), lSeconds = sound.GetNumFrames() / lRate;
    PrintNumber(acRate, sizeof acRate, "%.1f", 0.001 * double(lRate));
    m_pWorkTitle = KolxAdopt<__KolxString const>(
        KolxStringFormat("%s (%d:%d min @ %s kHz)", acName, int(lSeconds / 60), int(lSeconds % 60), acRate));
    m_pFinder = std::make_unique<CSpectraFinder>(CSpectraFinder::LimitsFor(int(CtrlValue(kAnalysis))));
    // Set before the task starts: a quick task could otherwise finish first and have its final
    // state overwritten, and WatchFinding would wait forever.
    m_iWork = kRunning;
    SetControllerEnabled(kWavetables, false);
    SetControllerEnabled(kTableAction, false);
    // The file is captured by value because the caller's reference may be gone when the task runs.
    // The task uses m_pFinder and m_pFound, so the main thread mustn't replace them while m_iWork
    // is kRunning.
    m_Tasks.Async(TaskQueue::Global(), [this, file, bTemporary] {
        // Indexed by EResult, so both orders must agree. If memory runs out, eResult is still
        // kNothing.
        static constexpr EWork kEnds[] = { kDone, kFailed, kStopped };
        CSpectraFinder::EResult eResult = CSpectraFinder::kNothing;
        try {
            eResult = m_pFinder->Find(file, m_pFound);
        } catch (std::bad_alloc const&) {
            // The file doesn't fit into the memory
        }
        if (bTemporary)
            CFileUtilDelete(file);
        m_iWork = kEnds[eResult]; // last: from here on the main thread has what was found
    });
}

void CLarkspurShell::WatchFinding()
{
    // Read once, so that all the tests below see the same state even if the task ends meanwhile.
    const int iWork = m_iWork;
    if (iWork == kIdle)
        return;
    if (iWork == kRunning) {
        const auto pText = KolxAdopt(KolxStringCreate(m_pFinder->ProgressText()));
        if (m_uProgress == kVXProgressIndicatorEmptyID)
            m_uProgress = VXAcquireProgressIndicator(m_pWorkTitle.Get(), 7);
        VXSetProgressIndicatorInfoText(m_uProgress, pText.Get());
        // Cancelling is just a request. The state stays kRunning until the task ends, and a later
        // call cleans up.
        if (VXSetProgressIndicatorValue(m_uProgress, m_pFinder->Progress()) == 1)
            m_pFinder->Cancel();
        return;
    }
    VXReleaseProgressIndicator(std::exchange(m_uProgress, kVXProgressIndicatorEmptyID));
    // The finder is asked before it is destroyed at the end of this statement. A search may have
    // been cancelled after it had succeeded, for instance by loading another sound, and its result
    // is then dropped.
    const bool bWanted = !std::exchange(m_pFinder, {})->IsCancelled();
    m_iWork = kIdle;
    SetControllerEnabled(kWavetables, true);
    SetControllerEnabled(kTableAction, true);
    if (iWork == kFailed && bWanted)
        ShowMessage(kNothingFound);
    else if (iWork == kDone && bWanted)
        TakeOverFound();
}

void CLarkspurShell::TakeOverFound()
{
    // Comes first, while m_pPlayed is still the table from before.
    TriggerFullSettingUndoStep();
    const std::unique_ptr<CHarmonicSpectra> pFound = std::move(m_pFound);
    // The stored form goes to the settings and the menu, while the spectra themselves go straight
    // to the synth without being read back.
    m_pPlayed = m_pCustom = TTable(pFound->Store());
    PlaySpectra(*pFound);
    m_bFromFile = m_SoundFile.IsValid() && m_SoundFile.Exists();
    char acName[256] = "";
    if (m_bFromFile)
        m_SoundFile.GetFileName(acName, sizeof acName);
    // Name and custom table must be set before the menu is made again, as MakeTableMenu reads
    // both. An empty name gives plain "Custom Wavetable".
    m_sSoundName = acName;
    RefreshTableMenu(nullptr);
    const int iWaves = pFound->GetNumSpectra();
    ShowMessage(iWaves == 1 ? kOneWave : kWaves, iWaves);
}
}
