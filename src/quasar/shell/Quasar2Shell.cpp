/*
 * Joins the synthesizer to its editor, its preset database and the folders of presets for single
 * modules. Editor and database are reached through functions looked up by name in the editor
 * bundle, and without them the shell still plays. Calls into the editor go through WithEditor,
 * which takes m_EditorMutex shared and skips the call while the editor is being made or deleted,
 * or when there is none. A library scan runs on the thread of a second, hidden shell, which
 * ScanInstance holds until the main queue drops it.
 */
#include "quasar/shell/Quasar2Shell.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include "platform/Paths.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/text/HostDictionaries.h"
#include <cctype>

inline namespace vxdsp {

using namespace QuasarParams;

// Without a bundle the pointers all become null, so callers test a pointer before they call
// through it.
TEditorFramework::TEditorFramework(__KolxBundle const* pBundle)
{
    // The cast takes its type from the member itself. Nothing checks that the function in the
    // bundle has that signature, so a change to a member's type must be matched there.
    const auto bind = [=](auto& pFunction, char const* pName) {
        pFunction = reinterpret_cast<std::remove_reference_t<decltype(pFunction)>>(
            pBundle ? KolxBundleFunction(pBundle, pName) : nullptr);
    };
    bind(m_pCreateEditor, "CreateQuasar2Editor");
    bind(m_pDeleteEditor, "DeleteQuasar2Editor");
    bind(m_pCreateView, "QuasarPluginCreateAndRetainView");
    bind(m_pReleaseView, "QuasarPluginReleaseView");
    bind(m_pInitPresetDB, "InitQuasar2PresetDB");
    bind(m_pGetPresetDB, "GetQuasar2PresetDB");
}

Quasar2Shell::Quasar2Shell()
    : QuasarBaseShell("Quasar", nullptr, "Quasar", s_pSynthesizerPath, "", 0),
      m_Framework(m_SystemFeatures.m_editorBundle.Get())
{
    m_pWhat = "large synth: samples, grains, analog waves";
    // The base's constructor has already counted this shell, so 1 means that it is the first of
    // its kind in the process. The hidden shell that a refresh from OnSetup makes is at least the
    // second and leaves here.
    if (getInstanceCount() != 1 || !hasPresetBrowser())
        return;
    if (m_Framework.m_pInitPresetDB)
        m_Framework.m_pInitPresetDB(this);
    if (const std::shared_ptr<QuasarPresetDatabase> pDatabase = getPresetDatabase())
        pDatabase->initDatabase(this);
}

Quasar2Shell::~Quasar2Shell()
{
    // Both threads work with this shell, so they end before anything they might use is taken down.
    m_ScanThread.joinThread(false, true);
    m_ImportThread.joinThread(false, true);
    {
        // The exclusive lock waits for calls that are still inside the editor. Later ones find
        // null and do nothing. The editor was made with a pointer to the preset, so it goes before
        // ReleaseEngine deletes that.
        const std::lock_guard<std::shared_mutex> lock(m_EditorMutex);
        if (Quasar2EditorInterface* const pEditor = m_pEditor.exchange(nullptr); pEditor && m_Framework.m_pDeleteEditor)
            m_Framework.m_pDeleteEditor(pEditor);
    }
    ReleaseEngine();
}

long Quasar2Shell::OnSetup()
{
    NeedFiles(1); // the waves of its first sound
    if (QuasarBaseShell::OnSetup() != 0)
        return -1;
    // The preset exists only after the base's set-up, and the editor needs it. With the mutex
    // held, calls for the editor from other threads are dropped until it is complete, instead of
    // waiting for it.
    if (m_Framework.m_pCreateEditor) {
        const std::lock_guard<std::shared_mutex> lock(m_EditorMutex);
        m_pEditor = m_Framework.m_pCreateEditor(m_pPreset.get());
    }
    // One instance refreshes on behalf of all. prepareRefresh is done here, before the scan's
    // thread starts.
    if (getInstanceCount() == 1)
        if (const std::shared_ptr<QuasarPresetDatabase> pDatabase = getPresetDatabase();
            pDatabase && pDatabase->needsRefresh()) {
            pDatabase->prepareRefresh();
            RefreshLibrary();
        }
    return 0; // it plays without an editor, too
}

bool Quasar2Shell::hasPresetBrowser() const { return !GlobalIsSkiffleDesko(); }

// The editor

void* Quasar2Shell::MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel)
{
    if (GlobalIsSkiffleMobix())
        return nullptr;
    if (lIndex != 0)
        return MakeEditorViewWithID(KolxLend(KolxNumberWithLong(lIndex)), eChannel);
    // The main view, index 0, is made once and kept until CloseEditor, so asking again gives the
    // same view. It stays null if the framework can't make one. The shell has several bases, whose
    // addresses can differ, so the cast fixes which one is handed over.
    if (!m_pEditorView && m_Framework.m_pCreateView)
        m_pEditorView = m_Framework.m_pCreateView(static_cast<CPlugInShell*>(this));
    return m_pEditorView;
}

bool Quasar2Shell::CloseEditor(long lIndex)
{
    if (GlobalIsSkiffleMobix())
        return false;
    // The member is cleared before the view is released, so GetEditorView no longer gives it out,
    // and a second call goes on to the views with IDs.
    if (void* const pView = std::exchange(m_pEditorView, nullptr)) {
        if (m_Framework.m_pReleaseView)
            m_Framework.m_pReleaseView(pView);
        return true;
    }
    return CloseEditorWithID(KolxLend(KolxNumberWithLong(lIndex)));
}

void Quasar2Shell::DisableEditor(bool)
{
    WithEditor([](Quasar2EditorInterface& editor) { editor.setEnabled(false); });
}
void Quasar2Shell::EnableEditor()
{
    WithEditor([](Quasar2EditorInterface& editor) { editor.setEnabled(true); });
}
void Quasar2Shell::updateEditorGUI()
{
    WithEditor([](Quasar2EditorInterface& editor) { editor.updateGUI(true, false, true); });
}

void Quasar2Shell::setParamDirty(int id, EventSource eSource)
{
    // An editor gets the mark in place of the base, not in addition to it.
    if (GlobalIsSkiffleDesko() || !m_pEditor)
        QuasarBaseShell::setParamDirty(id, eSource);
    else
        WithEditor([=](Quasar2EditorInterface& editor) { editor.paramDirty(id, eSource); });
}

bool Quasar2Shell::isCurrModDifferentFromVisibleMod(int id)
{
    // Stays false if there is no editor to compare with.
    bool bDifferent = false;
    WithEditor([&](Quasar2EditorInterface& editor) {
        bDifferent = m_pPreset->getParamInt(id, true) != editor.getVisibleParamValue(id);
    });
    return bDifferent;
}

void Quasar2Shell::handleNoteEvent(QuasarMidiEvent const& event, int iLow, int iHigh)
{
    const int iNote = event.data1, iVelocity = event.data2;
    WithEditor([&](Quasar2EditorInterface& editor) {
        // Releases come first, so the editor also hears of those within the range below. Of
        // note-ons, that range has precedence: with iLow 24 and iHigh 36, notes 24 to 35 refresh
        // two parameters and can't be learned as a root, while 36 goes on to the next cases.
        if (event.status == 0x80) {
            editor.noteEvent(iNote, 0, true);
        } else if (event.status == 0x90 && iNote >= iLow && iNote < iHigh) {
            editor.paramDirty(kPerCur, kSourceLibrary);
            editor.paramDirty(kRemixX, kSourceLibrary);
        } else if (event.status == 0x90 && editor.getGuiParamValue(kGuiZoneRootLearn) == 1.0f) {
            m_pPreset->setParamInt(kZnKey, iNote, true, kSourceLibrary);
            editor.paramDirty(kZnKey, kSourceLibrary);
            // Learning takes a single note. Switching it off here lets the next note-on reach
            // noteEvent again.
            editor.setGuiParamValue(kGuiZoneRootLearn, 0.0f);
        } else if (event.status == 0x90) {
            editor.noteEvent(iNote, iVelocity, editor.getGuiParamValue(kGuiZoneSelectMIDI) == 1.0f);
        }
    });
}

// Settings

__KolxString const* Quasar2Shell::GetCurrentSettingPath()
{
    bool bManual = false;
    WithEditor([&](Quasar2EditorInterface& editor) { bManual = editor.isManualSetting(); });
    return bManual ? KolxStringCreate("Manual") : QuasarBaseShell::GetCurrentSettingPath();
}

KolxObject const* Quasar2Shell::isPropertyList(char const* pData, long lSize) const
{
    constexpr std::string_view kStart = "<?xml version=", kEnd = "</plist>";
    // Null data or a size of 0 or less becomes an empty text, which fails the test below and gives
    // null. The view carries its length, so the data needs no terminating zero.
    std::string_view s(pData ? pData : "", pData && lSize > 0 ? size_t(lSize) : 0);
    // The cast matters because isspace is undefined for negative characters, which bytes from 0x80
    // up would be where char is signed.
    while (!s.empty() && std::isspace(static_cast<unsigned char>(s[0])))
        s.remove_prefix(1);
    const size_t uEnd = s.find(kEnd);
    if (!s.starts_with(kStart) || uEnd == std::string_view::npos)
        return nullptr;
    // What follows the end tag is left out: if the 8 characters of the tag begin at 100, the
    // parser gets 108 bytes, counted from the first character that is no space.
    return static_cast<KolxObject const*>(KolxPListCreateFromData(s.data(), long(uEnd + kEnd.size()), false));
}

__KolxData const* Quasar2Shell::SettingIn(__KolxDictionary const& wrapper)
{
    // The entry "data" has precedence; "vstdata" counts only if the first gives no data object.
    __KolxData const* const p = KolxCast<__KolxData>(wrapper.Get("data"));
    return p ? p : KolxCast<__KolxData>(wrapper.Get("vstdata"));
}

long Quasar2Shell::OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    // Without a blob, the dictionary may name files to import. They go to the editor and the base
    // sees nothing of this call. A dictionary without files goes on to the base like any other
    // setting.
    if (!pData && pDictionary)
        if (const QuasarSharedLib2::THostImport import(pDictionary); !import.m_vFiles.empty()) {
            // An import needs the editor's view, so it is made here if the host hasn't opened one
            // yet.
            if (m_pEditor && !m_pEditorView)
                MakeEditorView(0, VXPlugInUserCommunicationChannel(1));
            WithEditor([&](Quasar2EditorInterface& editor) {
                if (!editor.hasView() && m_pEditorView)
                    editor.attachView(m_pEditorView);
                editor.importFiles(import.m_vFiles, import.m_eType, import.m_iSource, import.m_bWithFormant,
                                   import.m_iContext == 14);
            });
            return 0;
        }
    // Other hosts wrap settings into a property list
    const auto pList = KolxAdopt(isPropertyList(static_cast<char const*>(pData), lSize));
    if (auto const* const pWrapper = KolxCast<__KolxDictionary>(pList.Get())) {
        __KolxData const* const pInner = SettingIn(*pWrapper);
        // A wrapper without a setting gives null and 0, so that its own XML isn't taken for one.
        pData = pInner ? pInner->Bytes() : nullptr;
        lSize = pInner ? pInner->Length() : 0;
    }
    if (const long lStatus = QuasarBaseShell::OnSetNonPSTSettings(pData, lSize, lFlags, pDictionary))
        return lStatus;
    if (m_pPreset->takeOfSampleInstrument()) // controls of sources that are off get other parameters
        m_pPreset->updatePerformControlsInSampleQuasarPreset();
    return 0;
}

// Presets of single modules

void Quasar2Shell::enumerateResources()
{
    // The base's set-up calls this before it makes the preset. The user's folders are looked
    // through again for each instance, as their files may have changed; the factory's may come
    // from an earlier look.
    for (int i = kResourceLfo; i < kNumResourceTypes; ++i)
        reenumerateResource(ResourceType(i), true);
    for (int i = kResourceLfo; i < kNumResourceTypes; ++i)
        m_apModules[i - kResourceLfo][0] =
            ScanResources(m_SystemFeatures.getResourcePath(
                              QuasarSystemFeatures::subdirectoryForResourceType(ResourceType(i), false), false),
                          ResourceType(i), false);
    // The base has the types below kResourceLfo.
    QuasarBaseShell::enumerateResources();
}

void Quasar2Shell::reenumerateResource(ResourceType eType, bool bUser)
{
    if (eType < kResourceLfo || eType >= kNumResourceTypes) {
        QuasarBaseShell::reenumerateResource(eType, bUser);
        return;
    }
    const std::string sFolder = QuasarSystemFeatures::subdirectoryForResourceType(eType, bUser);
    // getUserLibraryPath would make the folder; the dialogs for loading and saving do that
    const std::string sRoot =
        bUser ? VXPathUtils::addPathComponent(m_SystemFeatures.directoryForUserContent(kContentLibraries), sFolder)
              : m_SystemFeatures.getResourcePath(sFolder, false);
    // The second index is 0 for the factory and 1 for the user, so the user's presets of type
    // kResourceLfo + 1 go to [1][1]. The old folder may be freed here, so trees and lists fetched
    // before must be fetched again.
    m_apModules[eType - kResourceLfo][bUser] = ScanResources(sRoot, eType, true);
}

TResourceFolder const* Quasar2Shell::ModuleFolder(ResourceType eType, bool bUser) const
{
    // Also null for a module type that hasn't been looked through yet; the two functions below
    // then ask the base.
    return eType >= kResourceLfo && eType < kNumResourceTypes ? m_apModules[eType - kResourceLfo][bUser].get()
                                                              : nullptr;
}

KATree const* Quasar2Shell::getResourceFileTree(ResourceType eType, bool bUser) const
{
    TResourceFolder const* const p = ModuleFolder(eType, bUser);
    return p ? &p->m_Tree : QuasarBaseShell::getResourceFileTree(eType, bUser);
}

std::vector<std::string> const* Quasar2Shell::getResourceFileList(ResourceType eType, bool bUser) const
{
    TResourceFolder const* const p = ModuleFolder(eType, bUser);
    return p ? &p->m_vList : QuasarBaseShell::getResourceFileList(eType, bUser);
}

// The database of all presets

std::shared_ptr<QuasarPresetDatabase> Quasar2Shell::getPresetDatabase()
{
    std::shared_ptr<QuasarPresetDatabase> pDatabase;
    // The framework fills the pointer in place. Without that function it stays empty, which
    // callers must expect.
    if (m_Framework.m_pGetPresetDB)
        m_Framework.m_pGetPresetDB(&pDatabase);
    return pDatabase;
}

static std::shared_ptr<Quasar2Shell>& ScanInstance() // changes on the main thread
{
    // Not null means that a scan is running or that its end hasn't been handled yet.
    static std::shared_ptr<Quasar2Shell> s_pShell;
    return s_pShell;
}

void Quasar2Shell::RefreshLibrary()
{
    if (ScanInstance())
        return; // a scan is running
    // The hidden shell isn't set up here; it lends its thread and itself to the scan. If the
    // thread doesn't start, nothing would drop the shell later, so it goes at once.
    ScanInstance() = std::make_shared<Quasar2Shell>();
    if (!ScanInstance()->scan())
        ScanInstance().reset();
}

int Quasar2Shell::presetScanner(void* pShell)
{
    Quasar2Shell& shell = *static_cast<Quasar2Shell*>(pShell);
    const std::shared_ptr<QuasarPresetDatabase> pDatabase = shell.getPresetDatabase();
    // The scan gets the address of the stop flag, so it can notice a request that comes while it
    // runs.
    const int iResult = pDatabase ? pDatabase->scanLibrary(&shell, &shell.m_ScanThread.stopRequested()) : 0;
    // Dropping the shell here could run its destructor, which joins this very thread. The main
    // queue does it instead, and the destructor there waits until this function has returned.
    MainQueue::Async([] { ScanInstance().reset(); });
    return iResult;
}

void Quasar2Shell::CancelRefresh()
{
    // The copy keeps the shell alive during the wait. ScanInstance is cleared only by the reset
    // that the scanner has queued, so until the main queue has run it, RefreshLibrary starts no
    // new scan.
    if (const std::shared_ptr<Quasar2Shell> pShell = ScanInstance())
        pShell->m_ScanThread.joinThread(false, true);
}
}
