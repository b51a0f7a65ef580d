#include "ProgramHost.h"
#include "Errors.h"
#include "ResultFile.h"
#include "loops/RAMPlayer.h"
#include "platform/MainLoop.h"
#include <filesystem>

long CProgramHost::NotifyAutomation(long lID, TAutoCallbackHint eHint, long, EventSource)
{
    if (!IsMainThread())
        return 0;
    if (lID >= 0 && m_onChange)
        m_onChange(lID);
    else if (lID == -1 && eHint == kHintTakeOver && m_onSongWanted)
        m_onSongWanted();
    return 0;
}

bool CProgramHost::OpenFileDialog(long, long, char const* pTitle, TPreviewCallback, void*, CFileRef* pInOut)
{
    if (!TakeAnswer(pInOut))
        return false;
    m_vRead.push_back(pInOut->GetPath());
    const bool bThere = pInOut->Exists();
    if (!bThere || pInOut->IsFolder())
        m_sProblem =
            std::string("can't read ") + pInOut->GetPath() + (bThere ? ": it is a folder" : ": there is no such file");
    return m_sProblem.empty();
}

bool CProgramHost::SaveFileDialog(long, char const*, CFileRef* pInOut)
{
    if (!TakeAnswer(pInOut))
        return false;
    if (IsAmong(pInOut->GetPath(), m_vRead))
        m_sProblem = std::string("can't write ") + pInOut->GetPath() + ": this command reads that file";
    return m_sProblem.empty();
}

bool CProgramHost::TakeAnswer(CFileRef* pInOut)
{
    m_bCancelled = m_bCancelled || m_vFiles.empty();
    if (m_vFiles.empty() || !pInOut)
        return false;
    std::error_code error;
    pInOut->Set(std::filesystem::absolute(m_vFiles.front(), error).c_str()); // settings keep it
    m_vFiles.pop_front();
    return true;
}

// A project may have moved with all that belongs to it
std::string CProgramHost::FindInProject(const std::string& sPath)
{
    namespace fs = std::filesystem;
    const fs::path path = fs::path(sPath).lexically_normal().relative_path();
    std::error_code error;
    for (auto it = path.begin(); it != path.end() && !m_sProject.empty(); ++it) {
        fs::path found = m_sProject;
        for (auto part = it; part != path.end(); ++part)
            found /= *part;
        if (!fs::is_regular_file(found, error))
            continue;
        if (!m_vFiles.empty() && fs::equivalent(found, m_vFiles.front(), error))
            m_vFiles.pop_front(); // the user has named it, too
        return found.string();
    }
    return "";
}

// A plug-in asks for it in a dialog next
bool CProgramHost::CheckFile(char const* pPath)
{
    if (const std::string s = FindInProject(pPath); !s.empty())
        m_vFiles.push_front(s);
    if (m_vFiles.empty())
        FileIsMissing(pPath);
    return false;
}

void CProgramHost::FileIsMissing(const std::string& sPath)
{
    m_sProblem = "can't find " + sPath + ", which the setting refers to; --file says where it is now";
}

CFileRef* CProgramHost::GetProjectFile() { return m_sProject.empty() ? nullptr : new CFileRef(m_sProject.c_str()); }

// The program has time to read it all
CAudioDataProvider* CProgramHost::OpenDiskStream(CFileRef const& file)
{
    auto pStream = std::make_unique<CRAMPlayer>(file);
    return pStream->numFrames() ? pStream.release() : nullptr;
}

// Where the reference says it is, or else in the project, or where the next answer to a dialog says
int CProgramHost::FindSampleFile(int, CFilePathStorage& file, int iMode, bool* pHandled, __KolxDictionary*)
{
    constexpr int kMayAsk = 1, kQuiet = 4, kNotFound = -43;
    if (pHandled)
        *pHandled = false;
    if (!file.IsFile() && file.HasPathText())
        file = CFilePathStorage(CFileRef(file.PathText()), file.PathText());
    const std::string sWanted = file.GetPath() ? file.GetPath() : "";
    if (const auto it = m_Found.find(sWanted); !file.IsFile() && it != m_Found.end())
        file = it->second;
    if (!file.IsFile())
        if (const std::string s = FindInProject(sWanted); !s.empty())
            file = CFilePathStorage(CFileRef(s.c_str()), s.c_str());
    if (!file.IsFile() && iMode & kMayAsk && OpenFileDialog(0, 0, nullptr, nullptr, nullptr, &file))
        m_Found[sWanted] = file = CFilePathStorage(file, file.GetPath());
    if (file.IsFile())
        return 0;
    if (!(iMode & kQuiet))
        FileIsMissing(sWanted);
    return kNotFound;
}

void CProgramHost::Check() const
{
    if (!m_sProblem.empty())
        throw TFailure(m_sProblem);
    if (m_bWarned)
        throw TFailure("");
    if (m_iNotice == 1)
        throw TFailure("the plug-in could not load an impulse response");
    if (m_iNotice == 2)
        throw TFailure("the plug-in found the disk full");
}

void CProgramHost::CheckAnswers() const
{
    if (!m_vFiles.empty())
        throw TFailure("the plug-in asked for no file: " + m_vFiles.front() + " is left over");
}
