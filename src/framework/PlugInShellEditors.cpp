// The plug-in's editors: view controllers that the host's user interface makes, kept here so that they can be found and
// closed
#include "framework/PlugInShell.h"
#include "platform/kit/ViewController.h"
#include <algorithm>

// Makes the plug-in's editors through VXPlugInViewLoader and remembers them in m_vEditors, a list
// of pairs of view controller and editor identifier. Lookups by identifier, by view or by user
// walk this list, so they find an editor only between its registration and its removal. Closing
// goes the other way: the entry leaves the list, then the loader closes the controller. The
// variants that take a long wrap it in a number object and pass it on to the variants that take an
// identifier object.
inline namespace vxdsp {

static __KolxNumber const* MainEditorID()
{
    // Made on the first call and kept from then on, so callers get a pointer that they neither own
    // nor release.
    static __KolxNumber const* const s_pID = KolxNumberWithLong(0);
    return s_pID;
}
static KolxRef<KolxObject const> NumberID(long l)
{
    // The temporary that callers get lives until the end of their full expression, so
    // NumberID(l).Get() stays valid during the call it is passed to, but must not be stored.
    return KolxAdopt(static_cast<KolxObject const*>(KolxNumberWithLong(l)));
}
static KitViewController* AsView(KolxRef<KolxObject> const& p) { return dynamic_cast<KitViewController*>(p.Get()); }

void* CPlugInShell::MakeEditorViewControllerWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel)
{
    CheckThread("MakeEditorViewController");
    if (!SupportsEditorViewControllers())
        return nullptr;
    const KolxReleaseScope scope;
    // Declared outside the try block, so that the handler can close a controller that was made
    // before registering it failed. If making it failed, this is still null and closing does
    // nothing.
    void* pController = nullptr;
    try {
        VXPlugInUserDataCpp_Dictionary arguments;
        for (long l : { 4L, 18L, 17L })
            arguments.SetValueForKey(GetProperty(MakePropertyID(l)), l);
        pController = VXPlugInViewLoader::MakeGPlugInViewController(this, pID, eChannel,
                                                                    KolxCast<__KolxDictionary>(arguments), nullptr);
        if (pController)
            RegisterEditorViewController(pController, pID);
        return pController;
    } catch (...) {
        CloseEditorViewController(pController);
        return nullptr;
    }
}

void* CPlugInShell::MakeEditorViewWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel)
{
    void* pController = MakeEditorViewControllerWithID(pID, eChannel);
    // A dynamic_cast can't start from void*, so the pointer first becomes the KolxObject* that it
    // was handed over as.
    KitViewController* pViewController = dynamic_cast<KitViewController*>(static_cast<KolxObject*>(pController));
    void* pView = nullptr;
    try {
        pView = pViewController ? pViewController->View() : nullptr;
    } catch (...) {
    }
    // The caller receives only the view, so a controller without one would stay registered with
    // nobody to close it. An exception from View() ends here too, with pView still null.
    if (!pView)
        CloseEditorViewController(pController);
    return pView;
}

void* CPlugInShell::MakeEditorViewController(long l, VXPlugInUserCommunicationChannel e)
{
    return MakeEditorViewControllerWithID(NumberID(l).Get(), e);
}
void* CPlugInShell::MakeEditorView(long l, VXPlugInUserCommunicationChannel e)
{
    return MakeEditorViewWithID(NumberID(l).Get(), e);
}

void CPlugInShell::RegisterEditorViewController(void* pController, void const* pID)
{
    if (pController && pID)
        m_vEditors.push_back({ KolxRef<KolxObject>(static_cast<KolxObject*>(pController)),
                               KolxRef<KolxObject const>(static_cast<KolxObject const*>(pID)) });
}
void CPlugInShell::UnregisterEditorViewController(void* pController)
{
    // Compares addresses and removes every entry of this controller, even if it was registered
    // more than once. An unknown controller changes nothing.
    std::erase_if(m_vEditors, [=](const TEditor& editor) { return editor.m_pController.Get() == pController; });
}
bool CPlugInShell::HasEditorViewController(void* pController)
{
    return std::any_of(m_vEditors.begin(), m_vEditors.end(),
                       [=](const TEditor& editor) { return editor.m_pController.Get() == pController; });
}

void* CPlugInShell::GetEditorViewControllerWithID(void const* pID)
{
    // If several editors share an identifier, the one registered first wins.
    // GetEditorViewControllersWithID gives them all.
    if (SupportsEditorViewControllers())
        for (const TEditor& editor : m_vEditors)
            if (EditorIDsEqual(editor.m_pID.Get(), pID))
                return editor.m_pController.Get();
    return nullptr;
}
void const* CPlugInShell::GetEditorViewControllersWithID(void const* pID)
{
    // Without a match the result is an empty array, not null.
    __KolxArray* pList = __KolxArray::CreateMutable();
    for (const TEditor& editor : m_vEditors)
        if (EditorIDsEqual(editor.m_pID.Get(), pID))
            pList->Append(editor.m_pController.Get());
    return KolxLend(pList);
}
void* CPlugInShell::GetEditorViewController(long l) { return GetEditorViewControllerWithID(NumberID(l).Get()); }
void* CPlugInShell::GetEditorViewController(long long llUser)
{
    // A user identifier of 0 matches no controller, even one whose own identifier is 0.
    if (SupportsEditorViewControllers())
        for (const TEditor& editor : m_vEditors)
            if (KitViewController const* p = AsView(editor.m_pController);
                p && llUser != 0 && p->PlugInUserID() == llUser)
                return editor.m_pController.Get();
    return nullptr;
}
void* CPlugInShell::GetEditorViewControllerWithView(void* pView)
{
    // The unsigned index is tested before it is lowered, so three entries give 2, 1, 0 and an
    // empty list gives no step. IsViewLoaded() comes before View(), so that a mere search doesn't
    // ask a controller for a view that it hasn't loaded.
    for (size_t i = m_vEditors.size(); i-- > 0;)
        if (KitViewController* p = AsView(m_vEditors[i].m_pController); p && p->IsViewLoaded() && p->View() == pView)
            return m_vEditors[i].m_pController.Get();
    return nullptr;
}
void* CPlugInShell::GetEditorViewWithID(void const* pID)
{
    KitViewController* p =
        dynamic_cast<KitViewController*>(static_cast<KolxObject*>(GetEditorViewControllerWithID(pID)));
    return p ? p->View() : nullptr;
}
void* CPlugInShell::GetEditorView(long l) { return GetEditorViewWithID(NumberID(l).Get()); }
void const* CPlugInShell::GetEditorViewsWithID(void const* pID)
{
    __KolxArray* pViews = __KolxArray::CreateMutable();
    for (const TEditor& editor : m_vEditors)
        if (KitViewController* p = AsView(editor.m_pController);
            p && EditorIDsEqual(editor.m_pID.Get(), pID) && p->IsViewLoaded())
            pViews->Append(p->View());
    return KolxLend(pViews);
}

void const* CPlugInShell::GetEditorInfo(void const* pID) const
{
    if (pID != MainEditorID())
        return nullptr;
    __KolxDictionary* pInfo = __KolxDictionary::CreateMutable();
    const std::string sName = std::string(m_pName) + " Main editor";
    // Set gets an object that is held elsewhere, Put the strings that were created just for this
    // dictionary.
    pInfo->Set("id", MainEditorID());
    pInfo->Put("name", KolxStringCreate(sName));
    pInfo->Put("description", KolxStringCreate(sName));
    return KolxLend(pInfo);
}
void const* CPlugInShell::GetEditorInfos() const
{
    __KolxArray* pInfos = __KolxArray::CreateMutable();
    pInfos->Append(GetEditorInfo(MainEditorID()));
    return KolxLend(pInfos);
}

bool CPlugInShell::CloseEditorViewController(void* pController)
{
    // Lets the other closing methods pass on the result of a lookup without testing it: nothing
    // found means false.
    if (!pController)
        return false;
    const KolxReleaseScope scope;
    // The entry goes first, so that a lookup during the closing no longer finds this controller.
    UnregisterEditorViewController(pController);
    VXPlugInViewLoader::CloseGPlugInViewController(pController);
    return true;
}
bool CPlugInShell::CloseEditorWithID(void const* pID)
{
    return CloseEditorViewController(GetEditorViewControllerWithID(pID));
}
bool CPlugInShell::CloseEditor(long l) { return CloseEditorWithID(NumberID(l).Get()); }
bool CPlugInShell::CloseEditorView(void* pView)
{
    return CloseEditorViewController(GetEditorViewControllerWithView(pView));
}
void CPlugInShell::CloseAllEditorViewControllers()
{
    // Backwards, because each closing shortens the list. With the entries A, B, A, index 2 closes
    // A and leaves only B, index 1 is then past the end and is skipped, and index 0 closes B.
    for (size_t i = m_vEditors.size(); i-- > 0;)
        if (i < m_vEditors.size()) // an editor that was registered twice loses both entries at once
            CloseEditorViewController(m_vEditors[i].m_pController.Get());
}

void CPlugInShell::DisableEditor(bool)
{
    if (SupportsEditorViewControllers())
        BroadcastNotification(kNewsEditorDisabled, nullptr, false);
}
void CPlugInShell::EnableEditor()
{
    if (SupportsEditorViewControllers())
        BroadcastNotification(kNewsEditorEnabled, nullptr, false);
}

void* CPlugInShell::GetCommunicator(VXPlugInUserCommunicationChannel e)
{
    // An existing communicator is preferred; one is created only if the channel has none.
    void* p = VXProxyPlugIn::GetCommunicator(e);
    return p ? p : VXProxyPlugIn::CreateCommunicator(e);
}
void* CPlugInShell::CreateCommunicator(VXPlugInUserCommunicationChannel e)
{
    return VXProxyPlugIn::CreateCommunicator(e);
}

void CPlugInShell::PlugInUserWillDisconnect(long long llUser, bool)
{
    // The controller only leaves the list here and isn't closed through the loader.
    if (void* pController = GetEditorViewController(llUser))
        UnregisterEditorViewController(pController);
}
}
