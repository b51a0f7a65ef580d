#pragma once
#include <functional>
#include <string>
#include <string_view>

inline namespace vxdsp {

// False for devices and pipes: some never end, others let their reader wait for ever. Settings may come from strangers,
// so whoever opens a file that a setting names asks this first.
bool IsFile(const std::string& sPath);
bool ReadFileContent(const std::string& sPath, std::string& sContent); // asks IsFile
bool ReadUserInput(const std::string& sPath, std::string& sContent);   // for what the user names: also pipes
// Throws if the process can't open iCount more files. Plug-ins that would crash or stay silent without their files call
// this first in their set-up.
void NeedFiles(int iCount);
// A file that is written beside its target and replaces it at the end, so that a failure or a power cut leaves the old
// one as it was. A device, such as /dev/null, or a pipe is written directly, and a link stays a link.
class CFileReplacement
{
public:
    explicit CFileReplacement(const std::string& sPath);
    ~CFileReplacement(); // without Finish the target stays as it was
    CFileReplacement(const CFileReplacement&) = delete;
    CFileReplacement& operator=(const CFileReplacement&) = delete;
    const std::string& Path() const { return m_sPath; }    // the file to write
    bool IsBeside() const { return m_sPath != m_sTarget; } // false: the target is written directly
    bool Finish();                                         // after the file was closed

private:
    std::string m_sTarget, m_sPath;
};
bool ReplaceFile(const std::string& sPath, const std::function<bool(const std::string& sTemporary)>& write);
bool ReplaceFileContent(const std::string& sPath, std::string_view sContent);

std::string FileExtension(const std::string& sPath); // without the dot
}
