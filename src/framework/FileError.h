#pragma once

inline namespace vxdsp {

class CFileRef;
class CPlugInShell;

// Tells the user that a file can't be read
void FileError(CPlugInShell& plugIn, CFileRef const& file);
}
