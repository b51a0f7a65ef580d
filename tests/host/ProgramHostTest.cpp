/*
 * Checks two things that the host does around a plug-in: it lets the plug-in hear the whole song
 * before the result is played, and it finds files that a setting names but that have moved. For
 * the first, a normaliser asks for the song, and its output shows whether the hearing came in
 * time. For the second, the host is asked for one sample after another, and it answers from the
 * old path, the project's folder or the files that the user has named. As it learns of the missing
 * files one by one, MatchAgain may call for a second round.
 */
#include "host/TemporaryFolder.h"
#include "framework/PlugInShell.h"
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include "platform/Progress.h"
#include "../../host/Errors.h"
#include "../../host/HostedPlugIn.h"
#include "../../host/PlugInCatalogue.h"
#include "../../host/SoundFile.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

// Loads something while blocks come, hears the song once, thinks for a while, and then brings its peak to 1
class CNormaliser final : public CPlugInShell
{
public:
    CNormaliser() : CPlugInShell("Normaliser", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        // Stays open until the third block, so whoever waits for it has to play blocks meanwhile.
        PendingTaskStarted();
        return 0;
    }
    long GetNumControllers() const override { return 0; }
    void OnReset() override {}
    void OnIdle() override
    {
        // The first call asks to hear the song and shows progress. The handle is kept after its
        // release, so this happens once.
        if (!m_uProgress) {
            GetHost()->NotifyAutomation(-1, kHintTakeOver, -1, kSourceLibrary);
            m_uProgress = VXAcquireProgressIndicator(nullptr, 5);
        } else if (++m_iIdles == 3) {
            // The song must have been heard by now, as the peak starts at 0 and is the divisor.
            m_fGain = 1.0f / m_fPeak;
            VXReleaseProgressIndicator(m_uProgress);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        if (++m_iBlocks == 3)
            PendingTaskFinished(false);
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            for (long c = 0; c < NumOutputChannels(); ++c) {
                m_fPeak = std::max(m_fPeak, std::abs(pInfo->m_ppInputs[c][i]));
                // The gain is 0 until the peak is known, so a host that did not wait would get
                // silence.
                pInfo->m_ppOutputs[c][i] = m_fGain * pInfo->m_ppInputs[c][i];
            }
    }

private:
    unsigned long m_uProgress = 0;
    int m_iIdles = 0, m_iBlocks = 0;
    float m_fPeak = 0.0f, m_fGain = 0.0f;
};

TEST_CASE("A plug-in may hear the whole song before it is played")
{
    const TFolder folder;
    std::vector<float> vSound(4000, 0.1f);
    // The values are interleaved: 3000 is the left channel of frame 1500.
    vSound[3000] = 0.5f;
    folder.WriteWav("in.wav", 48000, vSound);
    CSoundReader input((folder.m_Path / "in.wav").string());
    TPlugInEntry entry;
    entry.m_pFactory = []() -> CPlugInShell* { return new CNormaliser; };
    for (const bool bSetBefore : { false, true }) {
        CAPTURE(bSetBefore);
        CHostedPlugIn hosted(entry, { .m_lChannels = 2 });
        const CHostedPlugIn::TSong song = { &input, nullptr, 0 };
        // Both rounds share the reader, and the one before has read it.
        input.Rewind();
        if (bSetBefore) // parameters come after what it finds by itself
            hosted.Prepare(song);
        std::vector<float> vLeft;
        hosted.Play(song,
                    [&](float const* const* pp, long lFrames) { vLeft.insert(vLeft.end(), pp[0], pp[0] + lFrames); });
        // As many frames as the song has: what was played for the hearing must not arrive here.
        REQUIRE(vLeft.size() == 2000);
        // 0.1 / 0.5, and at the peak 0.5 / 0.5.
        CHECK(vLeft[0] == doctest::Approx(0.2f));
        CHECK(vLeft[1500] == doctest::Approx(1.0f));
    }
}

TEST_CASE("Files of a setting are found where it says, in the project, or where the user says")
{
    const TFolder folder;
    const std::string sThere = (folder.m_Path / "there.wav").string(), sGone = (folder.m_Path / "gone.wav").string();
    std::ofstream(sThere) << "sound";
    CProgramHost host;
    CFilePathStorage there{ CFileRef(sThere.c_str()) }, gone{ CFileRef(sGone.c_str()) };
    CHECK(host.FindSampleFile(1, there, 3, nullptr, nullptr) == 0);
    CFilePathStorage moved = gone;
    // The files that the user names as answers for missing ones.
    host.m_vFiles = { sThere };
    CHECK(host.FindSampleFile(1, moved, 3, nullptr, nullptr) == 0);
    CHECK(moved == there);
    CHECK_NOTHROW(host.Check());
    moved = gone; // a setting may name it in several places
    CHECK(host.FindSampleFile(1, moved, 3, nullptr, nullptr) == 0);
    CHECK(moved == there);
    CFilePathStorage other{ CFileRef((folder.m_Path / "other.wav").c_str()) };
    CHECK(host.FindSampleFile(1, other, 3, nullptr, nullptr) == -43);
    // One file that was not found is enough for Check to throw, although the others were.
    CHECK_THROWS_AS(host.Check(), TFailure);

    CProgramHost withProject; // that was in another folder
    withProject.m_sProject = (folder.m_Path / "song").string();
    fs::create_directories(folder.m_Path / "song" / "Samples");
    const std::string sMoved = (folder.m_Path / "song" / "Samples" / "there.wav").string();
    std::ofstream(sMoved) << "sound";
    withProject.m_vFiles = { sThere };
    CFilePathStorage sample{ CFileRef("/old/song/Samples/there.wav") };
    // The old path and the project share "song/Samples/there.wav", so the sample is found below
    // the project's folder.
    CHECK(withProject.FindSampleFile(1, sample, 3, nullptr, nullptr) == 0);
    CHECK(sample.GetPath() == sMoved);
    // The project had the sample, so the user's file is not used up.
    CHECK(withProject.m_vFiles.size() == 1);
    withProject.m_vFiles = { sMoved }; // named, too
    sample = CFilePathStorage(CFileRef("/old/song/Samples/there.wav"));
    CHECK(withProject.FindSampleFile(1, sample, 3, nullptr, nullptr) == 0);
    // A named file that the project's folder supplies as well must still count as used.
    CHECK_NOTHROW(withProject.CheckAnswers());
    CProgramHost another; // asks for a file that nobody has first
    another.m_sProject = withProject.m_sProject;
    another.m_vFiles = { sMoved };
    CFilePathStorage lost = gone;
    // The result is left open: at this point the host cannot know yet that the only named file
    // belongs to the next sample.
    another.FindSampleFile(1, lost, 3, nullptr, nullptr);
    sample = CFilePathStorage(CFileRef("/old/song/Samples/there.wav"));
    another.FindSampleFile(1, sample, 3, nullptr, nullptr);
    CHECK(another.MatchAgain());
    lost = gone;
    // In the second round the named file is kept for its own sample, and this one gets nothing.
    CHECK(another.FindSampleFile(1, lost, 3, nullptr, nullptr) != 0);
}

TEST_CASE("Samples that have moved keep their places, in whatever order the user names them")
{
    using TFiles = std::vector<std::string>;
    const TFolder folder;
    // Each found file stands at the place of the missing one, empty for none. The same path and
    // name go first, then the same name without regard to case or extension. What is left is dealt
    // out in order: "clap" and "crash" get "one" and "two" around "tom".
    const struct { TFiles m_vMissing, m_vNamed, m_vFound; } aCases[] = {
        { { "snare.wav", "tom.wav" }, { "tom.wav", "snare.wav" }, { "snare.wav", "tom.wav" } },
        { { "Snare.WAV", "tom.wav", "Snare.WAV" }, { "tom.wav", "snare.wav" }, { "snare.wav", "tom.wav", "snare.wav" } },
        { { "a/hit.wav", "b/hit.wav" }, { "b/hit.wav", "a/hit.wav" }, { "a/hit.wav", "b/hit.wav" } },
        { { "a/hit.wav", "b/hit.wav" }, { "b/hit.wav", "tom.wav" }, { "tom.wav", "b/hit.wav" } },
        { { "clap.wav", "tom.wav", "crash.wav" }, { "tom.wav", "one.wav", "two.wav" }, { "one.wav", "tom.wav", "two.wav" } },
        { { "snare.wav", "tom.wav" }, { "tom.aif", "snare.aif" }, { "snare.aif", "tom.aif" } },
        { { "snare.wav", "tom.wav" }, { "tom.wav" }, { "", "tom.wav" } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_vMissing);
        CAPTURE(c.m_vNamed);
        CProgramHost host;
        for (const std::string& s : c.m_vNamed) {
            const fs::path path = folder.m_Path / "new" / s;
            fs::create_directories(path.parent_path());
            std::ofstream(path) << "sound";
            host.m_vFiles.push_back(path.string());
        }
        // Asks for the samples in the order of the setting, as loading it would, and gives the
        // answers relative to the new folder.
        const auto Load = [&] {
            TFiles vFound;
            for (const std::string& s : c.m_vMissing) {
                CFilePathStorage file{ CFileRef(("/old/" + s).c_str()) };
                const bool bFound = host.FindSampleFile(1, file, 3, nullptr, nullptr) == 0;
                vFound.push_back(bFound ? fs::relative(file.GetPath(), folder.m_Path / "new").string() : "");
            }
            return vFound;
        };
        TFiles vFound = Load();
        // The first round may have given a file away before its real owner asked; now all the
        // missing names are known.
        if (host.MatchAgain())
            vFound = Load();
        CHECK(vFound == c.m_vFound);
        // Each named file has found a place in these cases, so none is left over.
        CHECK(host.m_vFiles.empty());
    }
}
