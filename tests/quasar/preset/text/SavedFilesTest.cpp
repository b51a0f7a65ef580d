#include "TestHome.h"
#include "platform/AudioContainer.h"
#include "platform/FileTools.h"
#include "quasar/EmptyShell.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;
namespace fs = std::filesystem;

TEST_CASE("Saved samples: another file of the same name stays, the same sound is there once")
{
    const CTestHome home("from/a");
    const std::string sHome = home.Path();
    fs::create_directories(sHome + "/from/b");
    fs::create_directories(sHome + "/to");
    for (const bool b : { false, true }) {
        const std::vector<short> v(2000, b ? 1000 : 2000);
        short const* p = v.data();
        QuasarAudioLib2::AudioFileTemplate<short> sound;
        REQUIRE(sound.assign(&p, 1, int(v.size()), 44100, 0, false));
        REQUIRE(sound.saveAsFormat(sHome + (b ? "/from/b/Kick.wav" : "/from/a/Kick.wav"), kAudioFileTypeWave, 16, 0) ==
                0);
    }
    REQUIRE(ReplaceFileContent(sHome + "/to/Kick.wav", "somebody else's"));

    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    AudioAssetManager manager;
    const auto count = [&] { return std::distance(fs::directory_iterator(sHome + "/to"), fs::directory_iterator()); };
    for (const bool bConvert : { false, true, true }) {
        CAPTURE(bConvert);
        const uint32_t uFlags = kSaveFlagCopySamples | (bConvert ? kSaveFlagConvertSamples : 0u);
        QuasarSaveManager saver(sHome + "/to/Drums.src", pPreset.get(), kSaveModeSource, uFlags);
        const auto save = [&](int iZone, char const* pPath) {
            const auto pFile =
                saver.computeSavedFile(0, iZone, true, manager.getSampleAsset(sHome + pPath), "", "", "");
            CHECK(saver.saveAudio(pFile, nullptr));
            const std::string s = saver.referenceFilename(pFile);
            return s.substr(s.rfind('/') + 1);
        };
        const std::string sName = bConvert ? "Kick.caf" : "Kick_2.wav", sOther = bConvert ? "Kick_2.caf" : "Kick_3.wav";
        CHECK(save(1, "/from/a/Kick.wav") == sName);
        CHECK(save(2, "/from/b/Kick.wav") == sOther);
        CHECK(save(3, "/from/a/Kick.wav") == sName);
        CHECK(count() == (bConvert ? 5 : 3));
    }
    std::string sContent;
    CHECK((ReadFileContent(sHome + "/to/Kick.wav", sContent) && sContent == "somebody else's"));
    CHECK(manager.getSampleAsset(sHome + "/to/Kick_2.caf")->getSample()->getSamples(0)[100] == 1000);
}

TEST_CASE("Saved files: names from presets don't leave their folder")
{
    CHECK(QuasarSaveManager::fileNameFrom("../../x") == "___.._x");
    CHECK(QuasarSaveManager::fileNameFrom("Pad 1.2\n") == "Pad 1.2_");
}

TEST_CASE("Saved files: folders of the library that small devices share")
{
    const struct
    {
        char const *m_pPath, *m_pMapped;
        bool m_bToOld;
    } aCases[] = {
        { "Application Support/Tessera/Samples/a.wav", "Application Support/Rozerorazo Didozad/Samples/a.wav", false },
        { "/Audio/Quillon Loops/Quillon/x/b.caf", "Audio/Quillon Loops/x/b.caf", false },
        { "Application Support/Rozerorazo Didozad/Sampler/Sampler Files/c.wav",
          "Application Support/Tessera/Corvex Factory Samples/c.wav", true },
        { "Music/d.wav", "", false },
    };
    for (const auto& c : aCases)
        CHECK(QuasarSaveManager::mapDirPrefix(c.m_pPath, c.m_bToOld) == c.m_pMapped);
}
