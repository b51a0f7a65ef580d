#pragma once
#include "platform/FileRef.h"
#include <memory>
#include <vector>

// The sample files of an instrument's voices. Each is loaded once, however many clients use it, and anew for those that
// come after it was edited. Its audio stays where it is until the last client has let go. Main thread; the audio itself
// is read on the audio thread.
class CFileServer
{
public:
    struct FileInfo
    {
        CFileRef file;
        float* data; // interleaved; null for what is no sound file, as an instrument of several samples
        float rate;
        int channels;
        long frames;
    };

    explicit CFileServer(int iMaxFiles);
    ~CFileServer();

    unsigned CreateNewClientId();                              // from 1 on, none twice
    int Register(unsigned uClient, CFileRef const* pFile);     // negative when it can't be loaded
    void UnRegister(unsigned uClient);                         // all its files
    std::vector<FileInfo> GetFileInfoVector(unsigned uClient); // in order of registration
    FileInfo const* GetFileInfo(CFileRef const* pFile);        // null when nobody has registered it
    bool GetFileNameFromFirstRef(unsigned uClient, char* pName, long lSize);
    // A file has moved: its audio stays, under the new name. Answers the clients that use it.
    std::vector<unsigned> UpdateAudioFileInfo(CFileRef const& now, CFileRef const& before);

private:
    struct TFile;
    TFile* Find(CFileRef const& file); // as it was read last

    std::vector<std::unique_ptr<TFile>> m_vFiles;
    size_t m_uMaxFiles;
    unsigned m_uLastClient = 0, m_uRegistrations = 0;
};
