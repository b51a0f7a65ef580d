/*
 * Asks a preset for the sound file behind a zone's analysis, and for the impulse responses that
 * its effects refer to. A temporary sound file is written first, and the shell here answers a path
 * request with the path it was given. What the preset returns then has to follow later edits,
 * failed loads, swaps and unloads.
 */
#include "TempSoundFile.h"
#include "ZoneRig.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include <doctest/doctest.h>

struct FileRig : ZoneRig
{
    struct Shell : ZoneRig::Shell
    {
        int resolveSamplePath(std::string const& s, std::string& sResult, bool, bool, bool, __KolxDictionary*) override
        {
            sResult = s;
            return 0;
        }
    };
    // The base constructor has set managers on an earlier preset; this one takes its place, made
    // with the shell that resolves paths.
    FileRig() { m_p = std::make_unique<QuasarPreset>(&m_Files); }
    ~FileRig() { m_p.reset(); } // before its sounds
    Shell m_Files;
};

TEST_CASE("Quasar zones: the sample behind an analysis")
{
    std::vector<float> vClicks(48000);
    // Three bursts that flip sign every 16 frames and fade to nothing over 2000, so halfway
    // through one the level is 0.4.
    for (size_t u : { 5000u, 20000u, 35000u })
        for (size_t i = 0; i < 2000; ++i)
            vClicks[u + i] = (i & 16 ? 0.8f : -0.8f) * (1.0f - float(i) / 2000.0f);
    const TTempSoundFile file(vClicks);
    FileRig rig;
    QuasarZone& zone = rig.zone(0, 0);
    std::string sPath;
    std::vector<long long> vOnsets;
    CHECK_FALSE(rig->getZoneSampleDetails(0, 0, sPath, vOnsets));

    rig->setQsaSourceFilename(0, 0, file.m_sPath);
    CHECK(rig->getZoneSampleRate(0, 0) == 48000.0f);
    CHECK(rig->getZoneSourceSampleFilename(0, 0) == file.m_sPath);
    for (int i = 0; i < 2; ++i) { // the second time from what is remembered
        CHECK(rig->getZoneSampleDetails(0, 0, sPath, vOnsets));
        CHECK(sPath == file.m_sPath);
        REQUIRE(vOnsets.size() >= 3);
        CHECK(std::abs(vOnsets[vOnsets.size() - 1] - 35000) < 1000);
    }
    rig->setZoneSamplePositions(0, 0, 12000, 24000);
    // 12000 frames at 48000 per second are 0.25 seconds.
    CHECK(rig->getZoneLength(0, 0) == doctest::Approx(0.25));

    zone.setEditedQsa(true); // sounds different now
    CHECK(rig->getZoneSampleRate(0, 0) == 0.0f);
    rig->setZoneTransform(0, 0, file.m_sPath, kPitchLockOff, false);
    CHECK(zone.sourceFilename.empty());
    rig->setZoneTransform(0, 0, file.m_sPath, kPitchLockOff, true);
    CHECK(rig->getZoneSampleAsset(0, 0, false));
    CHECK_FALSE(rig->getZoneSampleAsset(0, 0, true));

    rig->Name = "Pad";
    rig->setZoneImportImageFilename("/a/Sun.png");
    CHECK(rig->getZoneAudioFilename(0, 0) == "/a/PadA0000-Sun.qsa");
    CHECK(rig->getZoneName(0, 0) == "Sun");
}

TEST_CASE("Quasar: impulse responses stay with their effects")
{
    const TTempSoundFile file(std::vector<float>(100, 0.5f));
    FileRig rig;
    CHECK(rig->convolutionWaveformLoad(1, 3, file.m_sPath, "a"));
    // A load that fails returns false but still replaces what slot 3 held, so the reference is "b"
    // afterwards.
    CHECK_FALSE(rig->convolutionWaveformLoad(1, 3, "/none.wav", "b"));
    CHECK_FALSE(rig->convolutionWaveformLoad(1, 4, "/none.wav", "c"));
    CHECK(rig->getConvolutionWaveformInfo(1, 3)->m_sReference == "b"); // is saved again
    rig->swapConvolutionWaveforms(1, 3, 5);
    CHECK_FALSE(rig->getConvolutionWaveformInfo(1, 3));
    CHECK(rig->getConvolutionWaveformInfo(1, 5)->m_Asset->getFilename() == "/none.wav");
    rig->convolutionWaveformUnload(1, 5, true);
    CHECK_FALSE(rig->getConvolutionWaveformInfo(1, 5));
    // Slot 4 names the same file as the slot just unloaded, yet stays.
    CHECK(rig->getConvolutionWaveformInfo(1, 4));
}
