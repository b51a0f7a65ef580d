#pragma once

class CPlugInShell;

// A development aid: lists the quick-help identifiers of a plug-in in a text file on the user's desktop
void WriteFileWithQuickHelpIDsForPlugIn(CPlugInShell* pShell);
