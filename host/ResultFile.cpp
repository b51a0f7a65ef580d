/*
 * Writes results so that a path gets the whole content or none, and tests paths before a command
 * begins its work. A CResultFile puts the path it writes into a table of atomic pointers, the
 * signal handler deletes what the table holds, and Finish closes the stream before it completes
 * the replacement. Failures go through Check, which takes the reason from errno, so errno has to
 * belong to the step just tried.
 */
#include "ResultFile.h"
#include "Errors.h"
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <deque>
#include <filesystem>

static std::atomic<char const*> s_apGuarded[64]; // place 0 stays empty

static void RemoveAndEnd(int iSignal)
{
    for (std::atomic<char const*>& pPath : s_apGuarded)
        if (char const* p = pPath)
            unlink(p);
    signal(iSignal, SIG_DFL); // only now, because a second signal must not end the program before the files are gone
    raise(iSignal);
    _exit(128 + iSignal); // only a container's first process comes here: it gets no signals without a handler
}

void CatchSignals()
{
    for (int iSignal : { SIGINT, SIGTERM, SIGHUP }) {
        struct sigaction action = {}, before = {};
        action.sa_handler = RemoveAndEnd;
        action.sa_flags = SA_NODEFER; // else `raise` would wait until the handler returns
        // Not if the signal is ignored, as under nohup
        if (sigaction(iSignal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
            sigaction(iSignal, &action, nullptr);
    }
}

void CResultFile::CGuard::Set(char const* pPath)
{
    // The old place is given up and m_uPlace zeroed before the search, so if the search throws,
    // the destructor finds 0 and clears nobody else's place.
    if (m_uPlace)
        s_apGuarded[m_uPlace] = nullptr;
    m_uPlace = 0;
    if (!pPath)
        return;
    size_t u = 1;
    while (u < std::size(s_apGuarded) && s_apGuarded[u])
        ++u;
    if (u == std::size(s_apGuarded))
        throw TFailure("too many files are written at once");
    // A deque leaves its elements where they are as it grows at the end, so the pointers from
    // c_str() in the table stay valid, even for short strings.
    static auto& s_Paths = *new std::deque<std::string>; // never freed: the handler may read them at any time
    s_apGuarded[m_uPlace = u] = s_Paths.emplace_back(pPath).c_str();
}

CResultFile::CResultFile(const std::string& sPath) : m_sPath(sPath), m_pFile(nullptr, std::fclose)
{
    std::error_code error;
    // is_directory reports through its own error code, while Check reads errno, so the reason is
    // put there beforehand.
    errno = EISDIR;
    Check(!std::filesystem::is_directory(sPath, error));
    if (sPath != "-")
        m_File.emplace(sPath);
    // Set before fopen creates the file, so no signal can fall between the two and leave it
    // behind.
    if (CanGoBack())
        m_Guard.Set(m_File->Path().c_str());
    // The duplicate lets fclose end this stream while standard output itself stays open.
    m_pFile.reset(m_File ? std::fopen(m_File->Path().c_str(), "wb") : fdopen(dup(STDOUT_FILENO), "wb"));
    Check(m_pFile != nullptr);
}

void CResultFile::Check(bool bGood) const
{
    if (!bGood)
        throw TFailure("can't write " + m_sPath + ": " + std::strerror(errno));
}

void CResultFile::Write(void const* pBytes, size_t uBytes)
{
    Check(std::fwrite(pBytes, 1, uBytes, m_pFile.get()) == uBytes);
}

bool CResultFile::IsPipe() const
{
    struct stat status = {};
    return fstat(fileno(m_pFile.get()), &status) == 0 && S_ISFIFO(status.st_mode);
}

void CResultFile::GoBack() { Check(std::fseek(m_pFile.get(), 0, SEEK_SET) == 0); }

void CResultFile::Finish()
{
    // release() comes first because fclose ends the stream even when it fails, and the destructor
    // mustn't close it again. Buffered bytes may fail only here, so the replacement waits for this
    // result.
    Check(std::fclose(m_pFile.release()) == 0);
    Check(!m_File || m_File->Finish());
}

std::string InputPath(const std::string& sPath) { return sPath == "-" ? "/dev/stdin" : sPath; }

void CheckReadable(const std::string& sPath)
{
    if (access(sPath.c_str(), R_OK) != 0)
        throw TFailure("can't read " + sPath + ": " + std::strerror(errno));
}

void CheckWritable(const std::string& sPath)
{
    // Not for pipes, because their reader would take the empty file for the result
    if (CFileReplacement(sPath).IsBeside())
        CResultFile file(sPath);
}

bool IsAmong(const std::string& sPath, const std::vector<std::string>& vOthers)
{
    namespace fs = std::filesystem;
    std::error_code error;
    const bool bThere = fs::exists(sPath, error);
    if (sPath == "-" || (bThere && !fs::is_regular_file(sPath, error)))
        return false;
    const auto Folder = [&](const std::string& s) { return fs::absolute(s, error).parent_path(); };
    // A result that exists is compared by the file itself, so links count too, and so does "-"
    // redirected from that file. One that doesn't exist yet can only be compared by name and
    // folder: in /a, "x.wav" and "./x.wav" match.
    return std::any_of(vOthers.begin(), vOthers.end(), [&](const std::string& s) {
        return bThere ? fs::equivalent(sPath, InputPath(s), error)
                      : fs::path(s).filename() == fs::path(sPath).filename() &&
                            fs::equivalent(Folder(s), Folder(sPath), error);
    });
}

void CheckApart(const std::string& sResult, const std::vector<std::string>& vUsed)
{
    if (IsAmong(sResult, vUsed))
        throw TUsageError("can't write " + sResult +
                          ": this command uses that file already; the result needs a name of its own");
}

std::string ReadWholeFile(const std::string& sPath)
{
    std::string sContent;
    if (!ReadUserInput(sPath, sContent))
        throw TFailure("can't read " + sPath + ": " + std::strerror(errno));
    return sContent;
}

void WriteWholeFile(const std::string& sPath, const std::string& sContent)
{
    CResultFile file(sPath);
    file.Write(sContent.data(), sContent.size());
    file.Finish();
}
