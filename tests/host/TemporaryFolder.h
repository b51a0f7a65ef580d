/*
 * Gives a test a folder that lives as long as the object, and runs the host inside it through the
 * shell. Run leaves the two output streams in out.txt and err.txt, where Read finds them. Pass a
 * TFolder by reference, since the destructor of a copy removes the same folder.
 */
#pragma once
#include <sys/wait.h>
#include <unistd.h>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace fs = std::filesystem;

// A folder of its own, and vxhost from beside this program
struct TFolder
{
    TFolder()
    {
        char aName[] = "/tmp/vxhost-test-XXXXXX";
        m_Path = mkdtemp(aName);
    }
    ~TFolder() { fs::remove_all(m_Path); }
    // A file that can't be opened reads as an empty string.
    std::string Read(char const* pName) const
    {
        std::ifstream file(m_Path / pName, std::ios::binary);
        return { std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>() };
    }
    // The shell parses sWords, so names with blanks need quotes. sThrough comes right before the
    // host, after the cd.
    int Run(const std::string& sWords, const std::string& sThrough = "") const
    {
        static const std::string s_sHost = (fs::read_symlink("/proc/self/exe").parent_path() / "vxhost").string();
        return WEXITSTATUS(std::system(
            ("cd " + m_Path.string() + " && " + sThrough + " \"" + s_sHost + "\" " + sWords + " >out.txt 2>err.txt")
                .c_str()));
    }
    // Stereo, 32-bit float
    void WriteWav(char const* pName, uint32_t uRate, std::vector<float> vSamples, size_t uCutTo = SIZE_MAX) const
    {
        std::string s = "RIFF____WAVEfmt ";
        const auto Put = [&](auto value) { s.append(reinterpret_cast<char const*>(&value), sizeof value); };
        const uint32_t uBytes = uint32_t(4 * vSamples.size());
        Put(uint32_t(16));
        Put(uint16_t(3));
        Put(uint16_t(2));
        Put(uRate);
        Put(uRate * 8);
        Put(uint16_t(8));
        Put(uint16_t(32));
        s += "data";
        Put(uBytes);
        for (float f : vSamples)
            Put(f);
        const uint32_t uAll = uint32_t(s.size() - 8);
        std::memcpy(&s[4], &uAll, 4);
        std::ofstream(m_Path / pName, std::ios::binary) << s.substr(0, uCutTo);
    }
    fs::path m_Path;
};
