#pragma once
#include "platform/FileRef.h"
#include <cstdint>

inline namespace vxdsp {

// The library's own files, and old forms of file references

__KolxBundle const* VXDSPFrameworkBundle();
__KolxBundle const* VXDSPFrameworkBundleRef(); // the same
void SetOverrideBundle(__KolxBundle* pBundle); // files are then read from there, but not texts; null: from the library
void VXDSPSetOverrideBundle(void* pBundle);    // the same
__KolxBundle const* GetCurrentBundle();
// False if there is no such file; the reference then stays as it was. pSubFolder may be null.
bool SetFileRefToDataFileInBundle(CFileRef& file, char const* pName, char const* pExtension, char const* pSubFolder);

// How old settings name a file
#pragma pack(push, 1)
struct TFSSpec
{
    int16_t m_i16Volume;
    int32_t m_i32Folder;
    uint8_t m_u8Length;
    char m_acName[63];
};
#pragma pack(pop)
static_assert(sizeof(TFSSpec) == 70);
bool ConvertToSpecFromRef(TFSSpec* pSpec, CFileRef const* pFile);
bool ConvertToRefFromSpec(CFileRef* pFile, TFSSpec const* pSpec); // uses the name alone

int PlatformID(int);                             // always 0
uint64_t VXDSP_Microseconds();                   // monotonic
void MySwapFunction(void*, long, unsigned char); // does nothing, for readers whose data is never swapped

class KolxDictionaryTools
{
public:
    // The caller releases it; empty if the file can't be read
    static __KolxDictionary* CreateDictionaryFromDisk(__KolxURL const* pURL);
    static void SaveDictionaryToDisk(__KolxDictionary const* pDictionary, __KolxURL const* pURL);
};
}
