#pragma once
#include "platform/FileRef.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// The sample files of an instrument's voices. Each file is loaded once, however many clients use it. After it was
// edited, it is loaded again for new clients. Its audio stays in memory until the last client has let go. Main thread;
// only the audio itself is read on the audio thread.
class CFileServer
{
public:
    struct FileInfo
    {
        CFileRef file;
        float* data; // interleaved; null if it isn't a sound file, such as an instrument of several samples
        float rate;
        int channels;
        long frames;
    };

    explicit CFileServer(int iMaxFiles);
    ~CFileServer();

    unsigned CreateNewClientId();                              // counts from 1, never the same twice
    int Register(unsigned uClient, CFileRef const* pFile);     // negative if it can't be loaded
    void UnRegister(unsigned uClient);                         // lets go of all its files
    std::vector<FileInfo> GetFileInfoVector(unsigned uClient); // in order of registration
    FileInfo const* GetFileInfo(CFileRef const* pFile);        // null if nobody has registered it
    bool GetFileNameFromFirstRef(unsigned uClient, char* pName, long lSize);
    // A file has moved: its audio stays, under the new name. Answers the clients that use it.
    std::vector<unsigned> UpdateAudioFileInfo(CFileRef const& now, CFileRef const& before);

private:
    struct TFile;
    TFile* Find(CFileRef const& file); // the version that was loaded last

    std::vector<std::unique_ptr<TFile>> m_vFiles;
    size_t m_uMaxFiles;
    unsigned m_uLastClient = 0, m_uRegistrations = 0;
};
}
