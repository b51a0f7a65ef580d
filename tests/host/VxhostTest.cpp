#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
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
    std::string Read(char const* pName) const
    {
        std::ifstream file(m_Path / pName, std::ios::binary);
        return { std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>() };
    }
    int Run(const std::string& sWords) const
    {
        static const std::string s_sHost = (fs::read_symlink("/proc/self/exe").parent_path() / "vxhost").string();
        return WEXITSTATUS(
            std::system(("cd " + m_Path.string() + " && " + s_sHost + " " + sWords + " >out.txt 2>err.txt").c_str()));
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

TEST_CASE("vxhost sets parameters to what they show")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    const std::string sRender = "render in.wav out.wav --plugin 32764 --save-settings ";
    REQUIRE(folder.Run(sRender + "defaults") == 0);
    // Away from the default and back to it
    for (char const* pSet :
         { "--set Percentage=20 --set Percentage=50", "--set Key=C1 --set Key=C3", "--set Decibel=-6 --set Decibel=0",
           "--set Volume=Mute --set 'Volume=0.0 dB'", "--set 'Prefix=2 kHz' --set Prefix=1500" }) {
        CAPTURE(pSet);
        const std::string sFirst(pSet, std::strstr(pSet, " --"));
        CHECK(folder.Run(sRender + "away " + sFirst) == 0);
        CHECK(folder.Read("away") != folder.Read("defaults"));
        CHECK(folder.Run(sRender + "back " + pSet) == 0);
        CHECK(folder.Read("back") == folder.Read("defaults"));
    }
    CHECK(folder.Run(sRender + "none --set Percentage=200") == 2);
}

TEST_CASE("vxhost refuses what it can't use with one line, and leaves the output as it was")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(2000, 0.5f));
    folder.WriteWav("cut.wav", 48000, std::vector<float>(2000, 0.5f), 30);
    folder.WriteWav("half.wav", 48000, std::vector<float>(2000, 0.5f), 4000);
    folder.WriteWav("slow.wav", 1, std::vector<float>(2000, 0.5f));
    folder.WriteWav("nan.wav", 48000, std::vector<float>(2000, std::numeric_limits<float>::quiet_NaN()));
    struct TCase
    {
        char const* m_pWords;
        int m_iStatus;
    };
    for (const TCase c : { TCase{ "render missing.wav out.wav --plugin 350", 1 },
                           { "render . out.wav --plugin 350", 1 },
                           { "render cut.wav out.wav --plugin 350", 1 },
                           { "render half.wav out.wav --plugin 350", 1 },
                           { "render in.wav out.wav --plugin 32764 --set Adapting=Other", 2 },
                           { "render slow.wav out.wav --plugin 350", 1 },
                           { "render nan.wav out.wav --plugin 350", 1 },
                           { "render in.wav out.wav --plugin 9999", 2 },
                           { "render in.wav out.wav --plugin 350 --set Nothing=1", 2 },
                           { "render in.wav out.wav --plugin 350 --set 2=1.5", 2 },
                           { "render in.wav out.wav --plugin 32766 --set Type=Square", 2 },
                           { "render in.wav out.wav --plugin 350 --settings in.wav", 1 },
                           { "render in.wav out.wav --plugin 350 --settings .", 1 },
                           { "render in.wav out.wav --plugin 350 --block 0", 2 },
                           { "render in.wav nowhere/out.wav --plugin 350", 1 },
                           { "play C3:1e300:1:100 out.wav --plugin 334", 2 } }) {
        CAPTURE(c.m_pWords);
        std::ofstream(folder.m_Path / "out.wav") << "old";
        CHECK(folder.Run(c.m_pWords) == c.m_iStatus);
        const std::string sError = folder.Read("err.txt");
        CHECK(sError.find('\n') + 1 == sError.size());
        CHECK(folder.Read("out.wav") == "old");
        CHECK(std::distance(fs::directory_iterator(folder.m_Path), fs::directory_iterator()) ==
              8); // nothing half-written
    }
    CHECK(folder.Run("list >/dev/full 2>err.txt #") == 1);

    // Links and devices stay what they are
    fs::create_symlink("target.wav", folder.m_Path / "link.wav");
    std::ofstream(folder.m_Path / "target.wav") << "old";
    CHECK(folder.Run("render in.wav link.wav --plugin 350") == 0);
    CHECK(fs::is_symlink(folder.m_Path / "link.wav"));
    CHECK(folder.Read("target.wav").size() > 8000);
    REQUIRE(mkfifo((folder.m_Path / "pipe").c_str(), 0600) == 0);
    const int iPipe = open((folder.m_Path / "pipe").c_str(), O_RDWR); // so that the writer finds a reader
    CHECK(folder.Run("render in.wav out.wav --plugin 350 --save-settings pipe") == 0);
    close(iPipe);
    CHECK(fs::is_fifo(folder.m_Path / "pipe"));
}
