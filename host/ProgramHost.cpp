/*
 * Answers a plug-in's questions about files from a queue that is filled beforehand. A missing file
 * is looked for under the project folder, then among the queued answers, and what is found there
 * for a sample or a checked file is handed on through the same queue or reference. Trouble with
 * files is noted during these calls, and Check throws it later. Once a setting has asked for its
 * files, MatchAgain deals the answers out anew, because only then is the list of missing files
 * complete.
 */
#include "ProgramHost.h"
#include "Errors.h"
#include "ResultFile.h"
#include "loops/RAMPlayer.h"
#include "platform/Bundles.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <utility>

static constexpr int kMayAsk = 1, kQuiet = 4; // flags by which a plug-in says how it looks for files

long CProgramHost::NotifyAutomation(long lID, TAutoCallbackHint eHint, long, EventSource)
{
    if (lID == -1 && eHint == kHintTakeOver && m_onSongWanted && IsMainThread())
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
    // A problem noted earlier also makes this false, even if this file can be read.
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
    // Once true, this stays true until WithItsFile resets it before it sets a value. A null pInOut
    // while answers are left neither counts as cancelled nor uses one up.
    m_bCancelled = m_bCancelled || m_vFiles.empty();
    if (m_vFiles.empty() || !pInOut)
        return false;
    std::error_code error;
    pInOut->Set(std::filesystem::absolute(m_vFiles.front(), error).c_str()); // absolute, because settings store it
    m_vFiles.pop_front();
    return true;
}

// Drops answers that are files of the project, which were found already
void CProgramHost::DropFilesOfProject()
{
    // Left in the queue, they would answer a later dialog or be reported by CheckAnswers.
    std::erase_if(m_vFiles, [&](const std::string& s) { return IsAmong(s, m_vInProject); });
}

// Finds a file although the project has moved with everything that belongs to it
std::string CProgramHost::FindInProject(const std::string& sPath)
{
    namespace fs = std::filesystem;
    // The root is removed because /= with an absolute path would replace the project folder
    // instead of extending it.
    const fs::path path = fs::path(sPath).lexically_normal().relative_path();
    std::error_code error;
    // Drops leading folders one by one, so the longest matching end wins: for /old/song/kick.wav
    // and the project /p it tries /p/old/song/kick.wav, /p/song/kick.wav, then /p/kick.wav.
    // Without a project nothing is tried.
    for (auto it = path.begin(); it != path.end() && !m_sProject.empty(); ++it) {
        fs::path found = m_sProject;
        for (auto part = it; part != path.end(); ++part)
            found /= *part;
        if (!fs::is_regular_file(found, error))
            continue;
        m_vInProject.push_back(found.string());
        DropFilesOfProject();
        return found.string();
    }
    return "";
}

// How much of their ends two paths have in common: 2 for each whole name, and 1 more if case matches, too; 1 if only
// the file's extension differs
static int Likeness(const std::string& a, const std::string& b)
{
    int iLikeness = 0;
    bool bSameCase = true;
    for (auto itA = a.rbegin(), itB = b.rbegin();; ++itA, ++itB) {
        const bool bEnd = itA == a.rend() || itB == b.rend();
        // A whole name ends here in both paths. Halving and doubling drops the earlier point for
        // case before the new one is added: /x/Drums/kick.wav and /y/drums/kick.wav get 3 for the
        // file, then 2 + 2 + 0 = 4 with the folder, and stop at x and y.
        if ((itA == a.rend() || *itA == '/') && (itB == b.rend() || *itB == '/'))
            iLikeness = iLikeness / 2 * 2 + 2 + bSameCase;
        if (bEnd || std::tolower((unsigned char)*itA) != std::tolower((unsigned char)*itB))
            return iLikeness ? iLikeness : std::filesystem::path(a).stem() == std::filesystem::path(b).stem();
        bSameCase = bSameCase && *itA == *itB;
    }
}

// Answers with the same name as a missing file are taken for it, from the most similar folder. The others are given in
// order.
void CProgramHost::Match()
{
    constexpr int kMost = 64;
    std::error_code error;
    std::vector<std::string> vPaths;
    for (const std::string& s : m_vFiles)
        vPaths.push_back(std::filesystem::absolute(s, error).lexically_normal().string());
    // Goes from the best likeness down, so that a poor match can't take an answer that fits
    // another file better. At 0 everything fits, which hands out the rest in order: for the
    // missing /old/kick.wav and /old/snare.wav, the answers /new/a.wav and /new/kick.wav give
    // kick.wav to the first at 3 and a.wav to the second at 0.
    for (int iLikeness = kMost; iLikeness >= 0; --iLikeness)
        for (TMissing& missing : m_vMissing)
            for (size_t u = 0; u < vPaths.size() && missing.m_sAnswer.empty(); ++u)
                if (Likeness(vPaths[u], missing.m_sPath) >= iLikeness) {
                    missing.m_sAnswer = m_vFiles[u];
                    // Both lists lose the same position, because u must mean the same file in
                    // each.
                    m_vFiles.erase(m_vFiles.begin() + long(u));
                    vPaths.erase(vPaths.begin() + long(u));
                }
}

std::string CProgramHost::Locate(const std::string& sMissing, int iMode)
{
    auto it = std::find_if(m_vMissing.begin(), m_vMissing.end(), [&](auto& m) { return m.m_sPath == sMissing; });
    // A quiet search leaves no entry for an unknown path, as Match would otherwise spend an answer
    // on it.
    if (it == m_vMissing.end() && iMode & kQuiet)
        return "";
    if (it == m_vMissing.end())
        it = m_vMissing.insert(it, { sMissing, "" });
    // Without kMayAsk the path is only entered, and a later Match may still find its answer.
    if (it->m_sAnswer.empty() && iMode & kMayAsk)
        Match();
    return it->m_sAnswer;
}

bool CProgramHost::MatchAgain()
{
    const std::vector<TMissing> vBefore = m_vMissing;
    // Goes backwards because each answer is put in front: b, then a, leaves a before b again,
    // ahead of the answers not yet used.
    for (auto it = m_vMissing.rbegin(); it != m_vMissing.rend(); ++it)
        if (!it->m_sAnswer.empty())
            m_vFiles.push_front(std::exchange(it->m_sAnswer, ""));
    DropFilesOfProject();
    Match();
    if (m_vMissing == vBefore)
        return false;
    // The caller loads the setting again, which notes afresh whatever is still missing.
    m_sProblem.clear();
    return true;
}

// The plug-in asks for the file in a dialog next
bool CProgramHost::CheckFile(char const* pPath)
{
    std::string s = FindInProject(pPath);
    if (s.empty())
        s = Locate(pPath, kMayAsk);
    // With kMayAsk, Locate finds nothing only when the answers have run out, so a dialog that
    // follows is cancelled. Otherwise the file goes in front, so that the dialog gets this one.
    if (s.empty())
        FileIsMissing(pPath);
    else
        m_vFiles.push_front(s);
    return false;
}

void CProgramHost::FileIsMissing(const std::string& sPath)
{
    if (m_sProblem.empty()) // the first problem counts
        m_sProblem = "can't find " + sPath + ", which the setting refers to; --file says where it is now";
}

// The host keeps no pointer to the new object, so the caller has to delete it.
CFileRef* CProgramHost::GetProjectFile() { return m_sProject.empty() ? nullptr : new CFileRef(m_sProject.c_str()); }

// Reads the whole file, because the program has time
CAudioDataProvider* CProgramHost::OpenDiskStream(CFileRef const& file)
{
    auto pStream = std::make_unique<CRAMPlayer>(file);
    return pStream->numFrames() ? pStream.release() : nullptr;
}

// Looks where the reference says, then in the project, then at the user's answers
int CProgramHost::FindSampleFile(int, CFilePathStorage& file, int iMode, bool* pHandled, __KolxDictionary*)
{
    constexpr int kNotFound = -43;
    if (pHandled)
        *pHandled = false;
    if (!file.IsFile() && file.HasPathText())
        file = CFilePathStorage(CFileRef(file.PathText()), file.PathText());
    // Kept before file changes, because Locate and the message need the path that the setting
    // gave.
    const std::string sWanted = file.GetPath() ? file.GetPath() : "";
    if (!file.IsFile())
        if (const std::string s = FindInProject(sWanted); !s.empty())
            file = CFilePathStorage(CFileRef(s.c_str()), s.c_str());
    if (!file.IsFile()) {
        const std::string s = Locate(sWanted, iMode);
        if (!s.empty())
            m_vFiles.push_front(s);
        // Also called without an answer if asking is allowed: the empty queue then sets
        // m_bCancelled, by which WithItsFile notices that a file was wanted.
        if ((!s.empty() || iMode & kMayAsk) && OpenFileDialog(0, 0, nullptr, nullptr, nullptr, &file))
            file = CFilePathStorage(file, file.GetPath());
    }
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
    // The text is empty because the user has been told already. m_bWarned is shared by all hosts,
    // so a warning from another instance counts, too.
    if (m_bWarned || LibraryFilesAreMissed())
        throw TFailure("");
    // Notice keeps only the latest code; others than 1 and 2 don't fail here.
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
