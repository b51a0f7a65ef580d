#pragma once
#include "platform/FileTools.h"
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// The program calls it first. A signal that ends the program then removes what is half-written.
void CatchSignals();

// A file that the program writes. It appears whole or not at all, whatever ends the program: an error, Ctrl-C or
// another signal. Throws TFailure with the reason.
class CResultFile
{
public:
    explicit CResultFile(const std::string& sPath); // "-" is standard output
    void Write(void const* pBytes, size_t uBytes);
    bool CanGoBack() const { return m_File && m_File->IsBeside(); } // false: a device, a pipe or "-"
    bool IsPipe() const;
    void GoBack(); // to the start, to write over it
    void Finish();

private:
    // While a path is set, a signal that ends the program removes that file
    class CGuard
    {
    public:
        ~CGuard() { Set(nullptr); }
        void Set(char const* pPath);

    private:
        size_t m_uPlace = 0;
    };

    void Check(bool bGood) const; // throws TFailure with the text for errno

    std::string m_sPath; // as the user named it
    CGuard m_Guard;      // outlives the file
    std::optional<CFileReplacement> m_File;
    std::unique_ptr<FILE, int (*)(FILE*)> m_pFile;
};

std::string InputPath(const std::string& sPath); // "-" is standard input
void CheckReadable(const std::string& sPath);    // throws TFailure with the reason
void CheckWritable(const std::string& sPath);    // the same, before there is anything to write
// Whether the path leads to one of the other files, by whatever name; always false for a pipe, a device and "-"
bool IsAmong(const std::string& sPath, const std::vector<std::string>& vOthers);
// Throws TUsageError if the result would replace a file that the same command uses
void CheckApart(const std::string& sResult, const std::vector<std::string>& vUsed);
std::string ReadWholeFile(const std::string& sPath);
void WriteWholeFile(const std::string& sPath, const std::string& sContent);
