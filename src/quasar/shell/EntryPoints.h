#pragma once

inline namespace vxdsp {

class CPlugInShell;

// The instruments aren't in the plug-in table: hosts create and release them here. One thread at a time.
#define QUASAR_EXPORT __attribute__((visibility("default")))
extern "C" {
QUASAR_EXPORT CPlugInShell* CreateQ2Instance();
QUASAR_EXPORT CPlugInShell* CreateSampleQuasarInstance();
QUASAR_EXPORT void ReleaseQuasarInstance(CPlugInShell* pShell);

// An open editor window keeps its instrument alive
QUASAR_EXPORT void QuasarPluginSignalOpenUI(CPlugInShell* pShell, void* pView);
QUASAR_EXPORT void QuasarPluginSignalCloseUI(CPlugInShell* pShell);

QUASAR_EXPORT void QuasarPluginRefreshLibrary();
QUASAR_EXPORT void QuasarPluginCancelRefreshLibrary(); // waits for the end
QUASAR_EXPORT bool QuasarPluginDeletePreset(char const* pPath);
}
}
