/*
 * Builds small trees under a test home and checks the path, file and folder helpers against them,
 * from splitting strings to scanning and classifying folders. The string tests touch no disk; the
 * others create their files and links first, since links, contents and nesting decide the results.
 * A replacement for fsync lets one test make the disk fail on demand.
 */
#include "TestHome.h"
#include "platform/ContentFolders.h"
#include "platform/FileTools.h"
#include "platform/Folders.h"
#include "platform/Paths.h"
#include <doctest/doctest.h>
#include <sys/syscall.h>
#include <atomic>
#include <cerrno>

// Turned on just around the call that shall fail; while it is off, fsync does its usual work.
static std::atomic<bool> s_bDiskFails{ false };
// A definition in the program takes the place of the C library's function of this name, so the
// code under test calls it unknowingly. The real work goes through the raw system call, because
// calling fsync here would recurse.
extern "C" int fsync(int iFile)
{
    if (!s_bDiskFails)
        return int(syscall(SYS_fsync, iFile));
    errno = EIO;
    return -1;
}

TEST_CASE("Files: an old one stays until the new one is on the disk")
{
    const CTestHome home("");
    const std::string sPath = home.Path() + "/song";
    std::string sContent;
    REQUIRE(ReplaceFileContent(sPath, "old"));
    s_bDiskFails = true;
    CHECK_FALSE(ReplaceFileContent(sPath, "new"));
    s_bDiskFails = false;
    CHECK(ReadFileContent(sPath, sContent));
    CHECK(sContent == "old");
}

TEST_CASE("Paths: their parts")
{
    // Trailing slashes don't count, and the last dot splits name and extension: "/a/b.c.d//" has
    // the last component "b.c.d", the name "b.c" and the extension "d". A dot at the very start
    // begins no extension, so ".hidden" is all name.
    const struct
    {
        char const *m_pPath, *m_pFolder, *m_pLast, *m_pName, *m_pExtension;
    } aCases[] = {
        { "a/Random Glide.raw", "a", "Random Glide.raw", "Random Glide", "raw" },
        { "/x.y/z", "/x.y", "z", "z", "" },
        { "/x", "/", "x", "x", "" },
        { "x", "", "x", "x", "" },
        { "/a/.hidden", "/a", ".hidden", ".hidden", "" },
        { "/a/b.c.d//", "/a", "b.c.d", "b.c", "d" },
        { "/", "/", "", "", "" },
        { "", "", "", "", "" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pPath);
        CHECK(VXPathUtils::lastPathComponent(c.m_pPath) == c.m_pLast);
        CHECK(VXPathUtils::nameFromPath(c.m_pPath) == c.m_pName);
        CHECK(VXPathUtils::filenameExtension(VXPathUtils::lastPathComponent(c.m_pPath)) == c.m_pExtension);
        CHECK(VXPathUtils::deleteLastPathComponent(c.m_pPath) == c.m_pFolder);
    }
    CHECK(VXPathUtils::addPathComponent("/a/", "/b") == "/a/b");
    CHECK(VXPathUtils::addPathComponent("/", "b") == "/b");
    CHECK(VXPathUtils::addPathComponent("", "b") == "b");
}

TEST_CASE("Paths: only what lies below a folder is inside, by whole components")
{
    const struct
    {
        char const *m_pPath, *m_pFolder;
        // Where the part below the folder begins, or 0 if the path isn't inside: "/a/b" in "/a"
        // gives 3, the index of "b". A folder isn't inside itself, and "/ab" only shares letters
        // with "/a".
        size_t m_uInside;
    } aCases[] = { { "/a/b", "/a", 3 },   { "/a/b", "/a/", 3 }, { "/ab", "/a", 0 },
                   { "/a", "/a", 0 },     { "/a/", "/a", 0 },   { "/a", "/", 1 },
                   { "Q/L/x", "Q/L", 4 }, { "/a/b", "", 0 },    { "", "/a", 0 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pPath);
        CAPTURE(c.m_pFolder);
        CHECK(VXPathUtils::isPathWithinDirectory(c.m_pPath, c.m_pFolder) == c.m_uInside);
    }
}

TEST_CASE("Paths: links are followed, homes abbreviated, and no home or root is deleted")
{
    const CTestHome home("real/inner");
    std::filesystem::create_directory_symlink(home.Path() + "/real", home.Path() + "/link");
    std::string s;
    // The file needn't exist, but its folder must. With links followed, "link" becomes "real"; the
    // next call keeps the link and just drops ".", "inner/.." and the doubled slash.
    CHECK(VXFSUtils::resolvePath("~/link/new.txt", s, false, true, true, 2));
    CHECK(s == std::filesystem::canonical(home.Path()).string() + "/real/new.txt");
    CHECK(VXFSUtils::resolvePath("~/link/./inner/..//x", s, false, false, true, 2));
    CHECK(s == home.Path() + "/link/x");
    CHECK_FALSE(VXFSUtils::resolvePath("~/missing/x", s, false, true, true, 2));
    // A failed call leaves the earlier result in the string.
    CHECK(s == home.Path() + "/link/x");

    VXFSUtils::abbrevPathWithTilde(s, "");
    CHECK(s == "~/link/x");
    // After expansion these are an empty path, the root and the home itself. All must be refused
    // even though the last argument allows folders with content.
    for (char const* pKept : { "", "/", "~" }) {
        std::string sPath = pKept;
        VXFSUtils::expandTildeInPath(sPath);
        CHECK_FALSE(VXFSUtils::deleteDirectory(sPath, false, true));
    }
    CHECK_FALSE(VXFSUtils::deleteDirectory(home.Path() + "/real", false, false)); // not empty
    CHECK(VXFSUtils::deleteDirectory(home.Path() + "/real", false, true));
}

TEST_CASE("Folders: what is listed, in which order")
{
    const CTestHome home("Sounds.bundle/deep/deeper");
    // Each file holds its own name as content, which the search for an identical file below relies
    // on.
    for (char const* pName : { "b.WAV", "A.wav", "c.txt", ".d.wav", "e consolidated 1.caf" })
        ReplaceFileContent(home.Path() + "/" + pName, pName);
    ReplaceFileContent(home.Path() + "/Sounds.bundle/deep/deeper/f.wav", "b.WAV");
    const auto Names = [&](std::vector<std::string> vExtensions, unsigned uOptions) {
        std::vector<VXDirEntry> vEntries;
        VXDirEntry::scanDirectory(home.Path(), vEntries, "", "*consolidated*.caf", vExtensions, 1, 0, uOptions);
        std::string s;
        for (const VXDirEntry& entry : vEntries)
            s += entry.name + (entry.flags & VXDirEntry::kPackage ? "(package) " : " ");
        return s;
    };
    // The extension matches in either case, so "wav" admits b.WAV. The .caf file is missing
    // although its extension is allowed, because the pattern for excluded names matches it.
    CHECK(Names({ "wav", "caf" }, 0x2C5) == "A.wav b.WAV ");
    CHECK(Names({ "wav" }, 0x645) == ".d.wav A.wav b.WAV Sounds.bundle ");
    CHECK(Names({}, 0x745) == ".d.wav A.wav b.WAV c.txt Sounds.bundle(package) ");

    // f.wav lies three levels down, counting the bundle itself, so a depth of 3 finds it and 2
    // doesn't.
    CHECK(VXDirEntry::directoryContainsSupportedFiles(home.Path() + "/Sounds.bundle", { "wav" }, 3, 0, 1, 1, false));
    CHECK_FALSE(
        VXDirEntry::directoryContainsSupportedFiles(home.Path() + "/Sounds.bundle", { "wav" }, 2, 0, 1, 1, false));
    std::vector<VXDirEntry> vEntries;
    VXDirEntry::scanDirectory(home.Path(), vEntries, "", "", {}, 1, 0, 0x200);
    // The two files differ in name and share their content. A.wav and c.txt are just as long, so
    // size alone can't decide.
    const VXDirEntry* pSame =
        VXDirEntry::findFirstIdenticalFile(home.Path() + "/Sounds.bundle/deep/deeper/f.wav", vEntries);
    REQUIRE(pSame);
    CHECK(pSame->name == "b.WAV");
}

TEST_CASE("Content folders: the longest known root decides, and components are consumed")
{
    const CTestHome home("x");
    VXPathClassifier c;
    c.classify(home.Path() + "/Music/Audio Tunerack/Plug-In Settings/Quasar/Pad.pst");
    CHECK(c.location == VXPathClassifier::kHostContent);
    CHECK(c.domain == VXPathClassifier::kUser);
    CHECK(VXContentIdentifier().identifyContentDir(c) == VXContentIdentifier::kPlugInSettings);
    // Whole components are compared, without regard to case. A failed match consumes nothing, or
    // the next line couldn't succeed.
    CHECK_FALSE(c.nextComponentIs("Quas"));
    CHECK(c.nextComponentIs("quasar"));

    const std::string sShared = GetPlatformConfig().sharedContent;
    c.classify(sShared + "/Audio/Impulse Responses/Quillon/Hall.wav");
    CHECK(c.location == VXPathClassifier::kSystemAudio);
    // The position stands behind the root that was recognized, here the shared folder and the 6
    // characters of "/Audio".
    CHECK(c.nextComponentPos() == sShared.size() + 6);
    c.classify(sShared + "/Quasar Samples/x.wav");
    CHECK(c.location == VXPathClassifier::kHostContent);
    CHECK(VXContentIdentifier().identifyContentDir(c) == VXContentIdentifier::kSamples);
    // Here the folder's own name told the kind, and it stays unconsumed, unlike "Plug-In Settings"
    // above.
    CHECK(c.nextComponentIs("Quasar Samples"));
    c.classify("/elsewhere/x");
    CHECK(c.location == VXPathClassifier::kElsewhere);
    CHECK(c.nextComponentPos() == 0);
}
