/*
 * Loads sample files into memory and shares them among numbered clients. Register finds or loads
 * an entry and notes the client in it; UnRegister strikes the client out everywhere and frees the
 * entries that this leaves without clients. FileInfo carries a raw pointer to audio that the entry
 * owns, so a copy of it must not be used once the last client of that entry has gone.
 */
#include "platform/FileServer.h"
#include "platform/AudioFileIO.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <filesystem>
#include <map>
#include <new>

inline namespace vxdsp {

struct CFileServer::TFile
{
    FileInfo m_Info;
    std::filesystem::file_time_type m_Written;
    std::unique_ptr<float[]> m_pAudio;
    std::map<unsigned, unsigned> m_Clients; // clients, and the number of their registration
};

// Answers 0, or a status if there is no audio
static short Load(CFileRef const& file, CFileServer::FileInfo& info, std::unique_ptr<float[]>& pAudio)
{
    CAudioFileIO io;
    if (const short s = io.Open(file, 0))
        return s;
    const size_t uSamples = size_t(io.GetNumFrames()) * size_t(io.GetNumChannels());
    if (uSamples == 0)
        return -50;
    // The nothrow form answers null if the allocation fails, so a huge file ends in -108 below
    // instead of an exception.
    if (HVHardwareUtilities_HasEnoughMemoryFor(sizeof(float) * uSamples))
        pAudio.reset(new (std::nothrow) float[uSamples]);
    if (!pAudio)
        return -108;
    info.data = pAudio.get();
    info.rate = float(io.GetSampleRate());
    info.channels = int(io.GetNumChannels());
    info.frames = io.GetNumFrames();
    return io.Read(info.data, 0, info.frames);
}

CFileServer::CFileServer(int iMaxFiles) : m_uMaxFiles(size_t(std::max(iMaxFiles, 0))) {}
CFileServer::~CFileServer() = default;
unsigned CFileServer::CreateNewClientId() { return ++m_uLastClient; }

CFileServer::TFile* CFileServer::Find(CFileRef const& file)
{
    // Searched from the back, because an edited file is appended behind its older version, which
    // may still be in use.
    const auto i = std::find_if(m_vFiles.rbegin(), m_vFiles.rend(),
                                [&](auto const& pFile) { return pFile->m_Info.file == file; });
    return i != m_vFiles.rend() ? i->get() : nullptr;
}

int CFileServer::Register(unsigned uClient, CFileRef const* pFile)
{
    if (!pFile || !pFile->IsFile())
        return -43;
    std::error_code error;
    const auto written = std::filesystem::last_write_time(pFile->ExpandedPath(), error);
    TFile* p = Find(*pFile);
    if (!p || p->m_Written != written) {
        // Older versions that are still in use count too, so an edited file can be refused here.
        if (m_vFiles.size() >= m_uMaxFiles)
            return -108;
        auto pNew = std::make_unique<TFile>(TFile{ { *pFile, nullptr, 0.0f, 0, 0 }, written, nullptr, {} });
        // The new entry joins the list only after loading, so a failure leaves nothing behind. A
        // file of type 0 is kept without audio.
        if (CFileUtilFileType(*pFile) != 0)
            if (const short s = Load(*pFile, pNew->m_Info, pNew->m_pAudio))
                return s;
        p = m_vFiles.emplace_back(std::move(pNew)).get();
    }
    // A client that registers the same version again keeps its first number, and so its place in
    // GetFileInfoVector.
    p->m_Clients.try_emplace(uClient, ++m_uRegistrations);
    return 0;
}

void CFileServer::UnRegister(unsigned uClient)
{
    // The map is tested after the erase, so an entry goes only with its last client.
    std::erase_if(m_vFiles,
                  [=](auto const& pFile) { return pFile->m_Clients.erase(uClient) && pFile->m_Clients.empty(); });
}

std::vector<CFileServer::FileInfo> CFileServer::GetFileInfoVector(unsigned uClient)
{
    std::map<unsigned, FileInfo> files; // by number of registration
    for (auto const& pFile : m_vFiles)
        if (const auto i = pFile->m_Clients.find(uClient); i != pFile->m_Clients.end())
            files.emplace(i->second, pFile->m_Info);
    std::vector<FileInfo> v;
    for (auto const& [uWhen, info] : files)
        v.push_back(info);
    return v;
}

CFileServer::FileInfo const* CFileServer::GetFileInfo(CFileRef const* pFile)
{
    TFile const* const p = pFile ? Find(*pFile) : nullptr;
    return p ? &p->m_Info : nullptr;
}

bool CFileServer::GetFileNameFromFirstRef(unsigned uClient, char* pName, long lSize)
{
    const std::vector<FileInfo> v = GetFileInfoVector(uClient);
    return !v.empty() && v[0].file.GetFileName(pName, lSize);
}

std::vector<unsigned> CFileServer::UpdateAudioFileInfo(CFileRef const& now, CFileRef const& before)
{
    std::vector<unsigned> vClients;
    for (auto const& pFile : m_vFiles)
        if (now.IsValid() && before.IsValid() && pFile->m_Info.file == before) {
            // The entry keeps its write time, so registering the file under its new name finds
            // this audio again if the move didn't change that time.
            pFile->m_Info.file = now;
            for (auto const& [uClient, uWhen] : pFile->m_Clients)
                vClients.push_back(uClient);
        }
    return vClients;
}
}
