#include "framework/FileError.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"

inline namespace vxdsp {

void FileError(CPlugInShell& plugIn, CFileRef const& file)
{
    char acName[200] = "";
    file.GetFileName(acName, sizeof acName);
    plugIn.LocalizableAlert(KolxAdopt(KolxStringCreate("The file could not be read.")).Get(),
                            KolxAdopt(KolxStringCreate(acName)).Get(), CPlugInShell::kTextsAsTheyAre);
}
}
