#pragma once
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include <atomic>
#include <deque>
#include <functional>
#include <string>
#include <vector>

// What the program offers its plug-in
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

    void Check() const;        // throws TFailure for what went wrong behind these calls
    void CheckAnswers() const; // and for files that nothing asked for

    // After a setting has asked for all that it misses: whether to load it again, because one went to another's place
    bool MatchAgain();

    void FileIsSilent(const std::string& sPath); // where a setting says it is; the plug-in can't read what was found

    std::deque<std::string> m_vFiles; // the answers to file dialogs, in order; without one, they are cancelled
    std::vector<std::string> m_vRead; // what the command reads: no plug-in may write there
    std::string m_sProject;           // the folder for what belongs to the song; none at first
    std::function<void(long lParameter)> m_onChange;    // a parameter has a new position
    std::function<void()> m_onSongWanted;               // the plug-in wants to hear the whole song before this returns
    bool m_bCancelled = false;                          // a file dialog, for want of an answer
    inline static std::atomic<bool> m_bWarned{ false }; // a plug-in has told its user that something went wrong

private:
    bool TakeAnswer(CFileRef* pInOut); // to a dialog
    void FileIsMissing(const std::string& sPath);
    std::string FindInProject(const std::string& sPath); // by the last parts of where it was; empty: not there

    void DropFilesOfProject();
    std::vector<std::string> m_vInProject; // what was found there

    // What settings miss, in the order in which they ask for it
    struct TMissing
    {
        std::string m_sPath;   // where a setting says it is
        std::string m_sAnswer; // where the user says it is; empty: nowhere
        bool operator==(const TMissing&) const = default;
    };
    std::vector<TMissing> m_vMissing;
    void Match();
    std::string Locate(const std::string& sMissing, int iMode); // its answer
    std::string m_sProblem;
    std::atomic<int> m_iNotice{ 0 };
};
