/*
 * Hosts drive the instrument through these C functions, each handing an opaque shell pointer on to
 * the shell's own methods. Opening a window retains the shell and closing it releases it again, so
 * every open needs exactly one close.
 */
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"

inline namespace vxdsp {

static QuasarBaseShell* Of(CPlugInShell* pShell) { return static_cast<QuasarBaseShell*>(pShell); }

static Quasar2EditorInterface* EditorOf(CPlugInShell* pShell)
{
    return pShell ? static_cast<Quasar2EditorInterface*>(Of(pShell)->getEditorInterface()) : nullptr;
}

extern "C" {

CPlugInShell* CreateQ2Instance() { return new Quasar2Shell; }

void ReleaseQuasarInstance(CPlugInShell* pShell)
{
    if (pShell)
        Of(pShell)->Release();
}

void QuasarPluginSignalOpenUI(CPlugInShell* pShell, void* pView)
{
    if (!pShell)
        return;
    // Retained even when there is no editor, because closing releases in either case.
    Of(pShell)->Retain();
    if (Quasar2EditorInterface* const pEditor = EditorOf(pShell))
        pEditor->attachView(pView);
}

void QuasarPluginSignalCloseUI(CPlugInShell* pShell)
{
    if (Quasar2EditorInterface* const pEditor = EditorOf(pShell))
        pEditor->detachView();
    // Comes after the detaching, since this may drop the last reference and the editor is reached
    // through the shell.
    ReleaseQuasarInstance(pShell);
}

void QuasarPluginRefreshLibrary() { Quasar2Shell::RefreshLibrary(); }
void QuasarPluginCancelRefreshLibrary() { Quasar2Shell::CancelRefresh(); }

bool QuasarPluginDeletePreset(char const* pPath)
{
    Quasar2Shell shell; // because there may be no other instance
    const std::shared_ptr<QuasarPresetDatabase> pDatabase = shell.getPresetDatabase();
    return pDatabase && pPath && pDatabase->deletePreset(pPath);
}
}
}
