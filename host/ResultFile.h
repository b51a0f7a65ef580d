#pragma once
#include "platform/FileTools.h"
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// A file that the program makes. It appears whole or not at all, whatever ends the program: an error, Ctrl-C or another
// signal. Throws TFailure with the reason.
class CResultFile
{
public:
    explicit CResultFile(const std::string& sPath); // "-" is standard output
    void Write(void const* pBytes, size_t uBytes);
    bool CanGoBack() const { return m_File && m_File->IsBeside(); } // else it is a device or a pipe
    bool IsPipe() const;
    void GoBack(); // to the start, to write over it
    void Finish();

private:
    // While it lives, a signal that ends the program removes the file
    class CGuard
    {
    public:
        ~CGuard() { Set(nullptr); }
        void Set(char const* pPath);

    private:
        size_t m_uPlace = 0;
    };

    void Check(bool bGood) const; // throws with what errno says

    std::string m_sPath; // as the user named it
    CGuard m_Guard;      // outlives the file
    std::optional<CFileReplacement> m_File;
    std::unique_ptr<FILE, int (*)(FILE*)> m_pFile;
};

std::string InputPath(const std::string& sPath); // "-" is standard input
void CheckReadable(const std::string& sPath);    // throws TFailure with the reason
void CheckWritable(const std::string& sPath);    // the same before there is something to write
// Whether a file is one of others, by whatever name; what is no file isn't
bool IsAmong(const std::string& sPath, const std::vector<std::string>& vOthers);
// Throws TUsageError when the result would replace a file that the same command uses
void CheckApart(const std::string& sResult, const std::vector<std::string>& vUsed);
std::string ReadWholeFile(const std::string& sPath);
void WriteWholeFile(const std::string& sPath, const std::string& sContent);
