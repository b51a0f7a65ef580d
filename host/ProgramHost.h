#pragma once
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include <atomic>
#include <deque>
#include <functional>
#include <string>
#include <vector>

// What the program offers its plug-in as a host
class CProgramHost : public CSpeakerHost
{
public:
    long NotifyAutomation(long lID, TAutoCallbackHint eHint, long lValue, EventSource eSource) override;
    void Notice(int iCode) override { m_iNotice = iCode; }
    bool OpenFileDialog(long lKinds, long lOption, char const* pTitle, TPreviewCallback pPreview, void* pContext,
                        CFileRef* pInOut) override;
    bool SaveFileDialog(long lKind, char const* pTitle, CFileRef* pInOut) override;
    bool CheckFile(char const* pPath) override;
    CFileRef* GetProjectFile() override;
    CAudioDataProvider* OpenDiskStream(CFileRef const& file) override;
    int FindSampleFile(int iKind, CFilePathStorage& file, int iMode, bool* pHandled, __KolxDictionary*) override;

    void Check() const;        // throws TFailure for anything that went wrong during these calls
    void CheckAnswers() const; // throws for files that nothing asked for

    // Call it after a setting has asked for all files that it misses. True: load the setting again, because a file was
    // given in another's place.
    bool MatchAgain();

    std::deque<std::string> m_vFiles; // the answers to file dialogs, in order; without one, they are cancelled
    std::vector<std::string> m_vRead; // files that the command reads: no plug-in may write there
    std::string m_sProject;           // the folder for files that belong to the song; none at first
    // Called when the plug-in wants to hear the whole song before the call returns
    std::function<void()> m_onSongWanted;
    bool m_bCancelled = false;                          // a file dialog was cancelled for want of an answer
    inline static std::atomic<bool> m_bWarned{ false }; // a plug-in has told its user that something went wrong

private:
    bool TakeAnswer(CFileRef* pInOut); // answers a dialog
    void FileIsMissing(const std::string& sPath);
    std::string FindInProject(const std::string& sPath); // looks for the last parts of the path; empty: not there

    void DropFilesOfProject();
    std::vector<std::string> m_vInProject; // files that were found there

    // Files that settings miss, in the order in which they ask for them
    struct TMissing
    {
        std::string m_sPath;   // where a setting says it is
        std::string m_sAnswer; // where the user says it is; empty: nowhere
        bool operator==(const TMissing&) const = default;
    };
    std::vector<TMissing> m_vMissing;
    void Match();
    std::string Locate(const std::string& sMissing, int iMode); // the user's answer for a missing file
    std::string m_sProblem;
    std::atomic<int> m_iNotice{ 0 };
};
