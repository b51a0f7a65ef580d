// Settings, properties, the files a setting uses, and the main thread's idle work
#include "framework/BundleTools.h"
#include "platform/Clocks.h"
#include "quasar/QuasarProperties.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <bit>
#include <cstring>

inline namespace vxdsp {

using QuasarAudioLib2::FileIO;
using namespace QuasarSharedLib2;

// The host asks for the size first and then for the bytes
long QuasarBaseShell::OnGetSettings(void* pBuffer, __KolxDictionary* pDictionary)
{
    // The second call copies the bytes that the size call made and saves nothing again, so the
    // buffer must have room for the size returned then.
    if (pBuffer) {
        std::memcpy(pBuffer, m_sHostChunk.data(), m_sHostChunk.size());
        m_bChangeReported = false;
        return long(m_sHostChunk.size());
    }
    m_sHostChunk.clear();
    if (!m_pPreset)
        return 0;
    try {
        m_sHostChunk =
            QuasarAudioLib2::WrittenBytes([&](FileIO& io) { return m_pPreset->saveToHost(io, pDictionary); });
        // Pads with spaces to a multiple of four: 13 bytes give (13 + 3) & ~3 = 16, and 16 stay
        // 16.
        m_sHostChunk.resize((m_sHostChunk.size() + 3) & ~size_t(3), ' ');
    } catch (const std::bad_alloc&) {
        m_sHostChunk.clear();
    }
    return long(m_sHostChunk.size());
}

long QuasarBaseShell::OnSetNonPSTSettings(void const* pData, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    if (!pData || lSize < 1 || lSize > INT32_MAX || !m_pPreset)
        return kErrSetting;
    {
        const std::lock_guard edit(m_pPreset->m_EditMutex); // waits for an import that is being put in place
        if (m_bSuppressBroadcasts)                          // the preset is replacing all of its content
            return 0;
    }
    // Cleared before the load and taken after it, so the editor is updated once at the end, and
    // only if something asked for it meanwhile.
    m_bEditorUpdatePending = false;
    m_iLearnSlot = -1; // the controller was for the sound before
    long lResult = 1;
    try {
        FileIO io;
        clearNotes();
        io.openReadMemory(static_cast<char const*>(pData), int(lSize));
        const QuasarLoadError eError = m_pPreset->loadFromHost(io, lFlags, pDictionary);
        // kLoadNotCleared gives 1, the same as running out of memory, and other errors give
        // kErrSetting. With any of them the announcements below are skipped.
        lResult = eError == kLoadOK ? 0 : eError == kLoadNotCleared ? 1 : long(kErrSetting);
    } catch (const std::bad_alloc&) {
    }
    if (m_bEditorUpdatePending.exchange(false))
        updateEditorGUI();
    if (lResult != 0)
        return lResult;
    {
        const CSettingOperation operation(this); // hosts record what is edited, not what is loaded
        for (int i = 1; i < GetNumControllers(); ++i)
            if (!(CtrlGetFlags(i) & CCTRLController::kFlagHidden)) {
                notifyControlChanged(i, kSourceLibrary, -1);
                broadcastParameterInfoChange(i);
            }
    }
    m_pPreset->postSetParam(kMidiMonoMode, true);
    SetSettingDirty(false);
    return 0;
}

void const* QuasarBaseShell::GetPropertyInfo(void const* pID)
{
    const long l = VXPropertyIDCpp(pID).GetMainID();
    if (l < kPropReducedQuality || l > kPropFilterHelp || l == kPropHandles)
        return CPlugInShell::GetPropertyInfo(pID);
    // The import ids give (true, false), kPropPositions gives (true, true) and the others give
    // (false, true).
    const bool bImport = l == kPropImport || l == kPropImportNow;
    return VXPlugInUserDataCpp_PropertyInfo(bImport || l == kPropPositions, !bImport);
}

static KolxRef<__KolxArray> BuildTree(QuasarBaseShell& shell)
{
    VXPlugInParameterTreeCreator creator;
    char aName[64];
    for (TQuasarParamRange const& range : kQuasarParamRanges)
        for (long i = range.m_iFirst; i <= std::min<long>(range.m_iLast, shell.GetNumControllers()); ++i) {
            shell.CtrlGetName(i, aName, sizeof aName);
            creator.AddParameter(KolxAdopt(KolxStringCreate(aName)).Get(), i, shell.CtrlGetFlags(i));
        }
    // The creator is gone when this returns, so the caller gets a copy with a reference of its
    // own.
    return KolxAdopt(__KolxArray::CreateMutableCopy(creator.ParameterTree()));
}

void const* QuasarBaseShell::OnGetProperty(void const* pID)
{
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kPropReducedQuality: return KolxNumberWithBool(isRenderQualityOne());
    case kPropZoneTime: return KolxLend(KolxNumberWithFloat(m_pAudio ? m_pAudio->getZoneTime() : -1.0f));
    // The first tree found wins: the library's, which Notify writes, then the bundle's, and only
    // then one built from the controllers.
    case kPropParameterTree: {
        __KolxArray* pTree = PlugInPListHandler::ReadLibraryPlist(m_pName);
        if (!pTree)
            pTree = PlugInPListHandler::ReadPlist(m_pName, GetCurrentBundle());
        // Detach gives up the hold of BuildTree's temporary result, so that the tree isn't
        // released before KolxLend has it.
        return KolxLend(pTree ? pTree : BuildTree(*this).Detach());
    }
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void QuasarBaseShell::Notify(long lCode, void const* pData)
{
    constexpr long kStoreTree = 16;
    switch (lCode) {
    case kNewsTouchBegins:
    case kNewsTouchEnds:
        if (pData && m_pPreset) {
            const int id = int(LongFromKolxNumber(pData));
            lCode == kNewsTouchBegins ? m_pPreset->beginEdit(id) : m_pPreset->endEdit(id);
        }
        break;
    case kStoreTree:
        // Written first and announced after, so that a listener who asks OnGetProperty at once can
        // read the new tree.
        PlugInPListHandler::WriteLibraryPlist(BuildTree(*this).Get(), m_pName);
        BroadcastPropertyChange(MakePropertyID(kPropParameterTree), nullptr, false);
        break;
    default: CPlugInShell::Notify(lCode, pData);
    }
}

long QuasarBaseShell::OnGetUsedFiles(std::vector<CFileRef>& vFiles)
{
    std::vector<std::string> vPaths;
    if (m_pPreset)
        m_pPreset->getAllFilePaths(vPaths);
    for (std::string const& s : vPaths)
        vFiles.emplace_back(s.c_str());
    return long(vFiles.size());
}

long QuasarBaseShell::OnSetUsedFiles(std::vector<CFileRef> const& vNew, std::vector<CFileRef> const& vOld,
                                     bool bRenameOnly)
{
    const auto paths = [](std::vector<CFileRef> const& vFiles) {
        std::vector<std::string> v;
        // An invalid file becomes an empty path instead of being left out, so that every path
        // keeps its place in the list.
        for (CFileRef const& file : vFiles)
            v.push_back(file.IsValid() ? file.GetPath() : "");
        return v;
    };
    // Lists of unequal length can't be paired and change nothing, though the result is 0 then,
    // too.
    if (m_pPreset && vNew.size() == vOld.size())
        m_pPreset->setAllFilePaths(paths(vNew), paths(vOld), bRenameOnly);
    return 0;
}

__KolxString const* QuasarBaseShell::GetCurrentSettingPath()
{
    const std::string s = m_pPreset ? m_pPreset->PrsetLoc : "";
    return KolxStringCreate(s.empty() ? "Default" : s);
}

// Pending changes that the sound depends on. In a bounce, the thread that renders calls this
void QuasarBaseShell::OnCatchUp()
{
    // exchange clears the request before the work is done, so one that arrives during the work
    // stays for the next call.
    if (m_pPreset->m_bRoutingsDue.exchange(false))
        m_pPreset->updatePerformModulationCache();
    if (bool bAny; m_pPreset->m_bMorphDue.exchange(false)) {
        m_pPreset->updateMorphingWarpMarkers(bAny);
        m_pPreset->joinMorphedEffects();
    }
}

void QuasarBaseShell::OnIdle()
{
    // The flag goes down before the words are read, so a flag raised during the loops is seen by
    // the next call. Each bit stands for a controller: bit 3 of word 1 is 64 * 1 + 3 = 67, and u
    // &= u - 1 drops the lowest set bit once it is handled.
    if (m_bMoved.exchange(false))
        for (const bool bByHost : { false, true })
            for (int i = 0; i < kMovedWords; ++i)
                for (uint64_t u = m_auMoved[bByHost][i].exchange(0, std::memory_order_acq_rel); u != 0; u &= u - 1)
                    notifyControlChanged(64 * i + std::countr_zero(u), bByHost ? kSourceAutomation : kSourceLibrary,
                                         -1);
    if (m_bPadMoved.exchange(false))
        setParamDirty(QuasarParams::kRemixX, kSourceLibrary);
    m_ImportThread.joinThread(true, false);
    m_ProgressIndicators.refreshAll();
    m_pAssetManager->purgeUnusedAudioAssets(false);
    m_pAudio->cleanup();

    constexpr double kPatience = 20.0; // seconds
    // Taking the controller also clears it, so it is used once. Controller 7 for slot 2 sets
    // kMIDICtrlA + 2 to position 10. If learning was called off meanwhile, the slot is -1 and the
    // controller is dropped.
    if (const int iController = m_iLearned.exchange(-1); iController != -1) {
        if (const int iSlot = m_iLearnSlot; iSlot != -1)
            CtrlSetFaderPosition(kMIDICtrlA + iSlot, iController + 3, kSourceLibrary);
    } else if (const int iSlot = m_iLearnSlot; iSlot != -1 && MonotonicSeconds() > m_dLearnStart + kPatience) {
        // No controller came in time: learning ends, and the slot's control is announced although
        // its value is the same.
        m_iLearnSlot = -1;
        notifyControlChanged(kMIDICtrlA + iSlot, kSourceLibrary, -1);
    }
    if (m_bRefreshList.exchange(false))
        notifyParameterListChanged(-1);
}
}
