#pragma once
#include <vector>

inline namespace vxdsp {

class CFileRef;
class CPlugInShell;

// Tells the user that a file can't be read
void FileError(CPlugInShell& plugIn, CFileRef const& file);
// The same for files that a setting names, in one alert; its other sounds play all the same. vTold: the files of the
// plug-in's last call, which it doesn't tell again, because an undo loads the setting again.
void TellUnreadableFiles(std::vector<CFileRef> vFiles, std::vector<CFileRef>& vTold);
}
