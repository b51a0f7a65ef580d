/*
 * Checks how AudioAssetManager shares loaded files, tells similar requests apart and lets unused
 * assets go. Callers hold an AudioAssetRef; as long as one exists, a purge must leave its asset
 * alone. After that, age, memory in use and a forced purge decide when it is deleted, and the
 * import cache adds owners of its own through its entries. The tests use short temporary sound
 * files and compare references to see whether two requests met the same asset.
 */
#include "TempSoundFile.h"
#include "platform/FileTools.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/assets/CityHash.h"
#include <doctest/doctest.h>
#include <atomic>
#include <chrono>
#include <thread>

TEST_CASE("Assets: a file is loaded once for all who use it")
{
    const TTempSoundFile sound(std::vector<float>(2000, 0.25f), 44100);
    AudioAssetManager manager;
    AudioAssetRef first = manager.getSampleAsset(sound.m_sPath), second = manager.getSampleAsset(sound.m_sPath);
    REQUIRE(first);
    CHECK(first == second);
    // One for each reference: what the manager itself keeps doesn't count as a use.
    CHECK(first->getUseCount() == 2);
    // The tail is a time, 0.575 s, so it depends on the sample rate: 25357 samples here.
    CHECK(first->getSample()->getNumTailSamples() == int(0.575f * 44100.0f));
    CHECK_FALSE(manager.getSampleAsset("/nowhere.wav"));
    CHECK_FALSE(manager.getSynthWaveformAsset(sound.m_sPath)); // too short

    // Noises are kept for each rate
    const AudioAssetRef noise44 = manager.getNoiseSampleAsset(sound.m_sPath, 44100.0f),
                        noise48 = manager.getNoiseSampleAsset(sound.m_sPath, 48000.0f);
    CHECK_FALSE(noise44 == noise48);
    CHECK(noise48 == manager.getNoiseSampleAsset(sound.m_sPath, 48000.0f));

    // Segments for each place
    std::vector<AudioAssetRef> vWhole;
    // The numbers are start and length: 100 and 500 reach up to frame 600, as the derived name
    // below shows. vWhole holds the whole file, and later calls must use it instead of adding
    // another.
    const AudioAssetRef a = manager.getSegmentSampleAsset(sound.m_sPath, vWhole, 100, 500, 0.0, 0.01),
                        b = manager.getSegmentSampleAsset(sound.m_sPath, vWhole, 100, 600, 0.0, 0.0);
    // Found although it asks for another loop. The loop isn't part of the lookup, and the asset
    // keeps its first one, which ends at 0.01 s, or sample 441.
    CHECK(a == manager.getSegmentSampleAsset(first, 100, 500, 0, 0));
    CHECK_FALSE(a == b);
    CHECK(vWhole.size() == 1);
    CHECK(a->getSample()->getLoopEndSample() == 441);
    // A length beyond the end is cut to what is there, 2000 - 100 = 1900 frames. Adding start and
    // length first would overflow.
    const AudioAssetRef rest = manager.getSegmentSampleAsset(sound.m_sPath, vWhole, 100, INT32_MAX, 0.0, 0.0);
    CHECK(rest->getSample()->numFrames() == 1900);
    // The uncut length must lead to the asset made with the cut one, or each such request would
    // load another.
    CHECK(rest == manager.getSegmentSampleAsset(sound.m_sPath, vWhole, 100, INT32_MAX, 0.0, 0.0));
    const std::string sName = std::filesystem::path(sound.m_sPath).stem();
    CHECK(a->getDerivedFilename("/x", "rev", "caf", false) == "/x/" + sName + "-100-600_rev.caf");

    // A changed file is another sound; what has it already keeps the old one
    std::filesystem::last_write_time(sound.m_sPath,
                                     std::filesystem::last_write_time(sound.m_sPath) + std::chrono::seconds(5));
    CHECK_FALSE(manager.getSampleAsset(sound.m_sPath) == first);

    // A copy is the owner's alone, until it says otherwise
    const AudioAssetRef copy = manager.copyAudioAsset(first);
    CHECK(copy->getFilename() == sound.m_sPath);
    CHECK_FALSE(manager.findAudioAsset(sound.m_sPath, -1, kAssetSample, 0, 0, 0.0f) == copy);
    const AudioAssetRef analysis = manager.newAudioAsset(kAssetAnalysis),
                        analysisCopy = manager.copyAudioAsset(analysis);
    // A shared additiveData would let changes to the copy reach the original.
    CHECK(analysis->getQsa()->additiveData != analysisCopy->getQsa()->additiveData);
}

TEST_CASE("Assets: how long unused ones stay")
{
    const TTempSoundFile sound(std::vector<float>(2000, 0.25f), 44100);
    AudioAssetManager usual, none(0, 0);
    // The values fit 60 * (1 - x³), rounded, with x the used share of 20 << 20. Half of it gives
    // 52.5, so 53; nine tenths give 16.26, so 16.
    CHECK(usual.maxAgeBeforePurge(0) == 60);
    CHECK(usual.maxAgeBeforePurge(10 << 20) == 53);
    CHECK(usual.maxAgeBeforePurge(18 << 20) == 16);
    CHECK(usual.maxAgeBeforePurge(20 << 20) == 0);
    CHECK(none.maxAgeBeforePurge(5) == 0);

    AudioAssetRef used = usual.getSampleAsset(sound.m_sPath);
    // The reference is gone after this line, so the asset is unused but still kept. The bare
    // pointer is compared before the forced purge and not read through.
    AudioAsset const* p = usual.getImpulseResponseAsset(sound.m_sPath).get();
    CHECK(usual.purgeUnusedAudioAssets(false) == 0);
    CHECK(usual.getImpulseResponseAsset(sound.m_sPath).get() == p);
    CHECK(usual.purgeUnusedAudioAssets(true) == 1);
    CHECK(usual.findAudioAsset(sound.m_sPath, -1, kAssetSample, 0, 0, 0.0f) == used);
    CHECK_FALSE(usual.findAudioAsset(sound.m_sPath, -1, kAssetImpulseResponse, 0, 0, 0.0f));

    // Nobody holds the result, and with limits of zero it goes without a call to purge.
    none.getSampleAsset(sound.m_sPath);
    none.newAudioAsset(kAssetAnalysis);
    CHECK_FALSE(none.findAudioAsset(sound.m_sPath, -1, kAssetSample, 0, 0, 0.0f));
}

TEST_CASE("Assets: files of the import cache go with their last asset")
{
    // The process ID keeps test runs at the same time out of each other's folder.
    const auto folder = std::filesystem::temp_directory_path() / ("vxdsp-cache-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    const std::string sPath = (folder / "a.qsa").string();
    {
        AudioAssetManager manager;
        AudioAssetRef source = manager.newAudioAsset(kAssetSample), asset;
        REQUIRE(manager.newAudioAsset(kAssetAnalysis)
                    ->getQsa()
                    ->save(sPath, "", nullptr, true, true, true, 0, false, false));
        source->setFileTime(int64_t(time(nullptr)) + 100);
        CHECK_FALSE(manager.getImportCacheQsaAsset(source, sPath, {})); // older than its source
        source->setFileTime(0);
        // Source and cache file now both have time zero. Only an older cache file is refused, so
        // this one is taken.
        std::filesystem::last_write_time(sPath, std::chrono::file_clock::from_sys(std::chrono::sys_seconds()));
        asset = manager.getImportCacheQsaAsset(source, sPath, {});
        REQUIRE(asset);
        ImportCacheEntry entry(folder.string());
        entry.addAudioAsset(asset);
        // A second time changes nothing: the count stays at two, one for asset and one for the
        // entry.
        entry.addAudioAsset(asset);
        CHECK(asset->getUseCount() == 2);
        manager.addImportCacheEntry(entry);
        // The manager has taken over the entry's assets, and from here on its own entry keeps them
        // alive.
        CHECK(entry.assets.empty());
        asset = {};
        CHECK(manager.purgeUnusedAudioAssets(true) == 0);
        CHECK(std::filesystem::exists(sPath));
        // The fourth new entry pushes out the first, the last user of a.qsa. The purge then
        // deletes that asset, its file and the emptied folder, while the other four stay in use.
        for (int i = 0; i < 4; ++i) { // there is room for four
            entry = ImportCacheEntry(folder.string());
            const AudioAssetRef other = manager.newAudioAsset(kAssetAnalysis);
            manager.setAudioAssetFilename(other, "x");
            entry.addAudioAsset(other);
            manager.addImportCacheEntry(entry);
        }
        CHECK(manager.purgeUnusedAudioAssets(true) == 1);
        CHECK_FALSE(std::filesystem::exists(folder));
    }
    std::filesystem::remove_all(folder);
}

TEST_CASE("Assets: many threads take and give back the same one")
{
    const TTempSoundFile sound(std::vector<float>(2000, 0.25f), 44100);
    AudioAssetManager manager(60, 0); // deletes at once
    std::atomic<int> iWrong{ 0 };
    std::vector<std::thread> vThreads;
    for (int t = 0; t < 4; ++t)
        vThreads.emplace_back([&] {
            for (int i = 0; i < 300; ++i) {
                // Copying the reference while other threads purge tests the count as well as the
                // lookup.
                const AudioAssetRef a = manager.getSampleAsset(sound.m_sPath), b = a;
                // 0.25 of full scale is 0.25 * 32768 = 8192. Errors are counted here and checked
                // once all threads have been joined.
                iWrong += !b || b->getSample()->getSamples(0)[1000] != 8192;
                manager.purgeUnusedAudioAssets(i % 10 == 0);
            }
        });
    for (std::thread& thread : vThreads)
        thread.join();
    CHECK(iWrong == 0);
}

TEST_CASE("The hash in names of stored files")
{
    // Fixed values pin the function down: with other results, files already stored under a hash
    // would no longer be found by name.
    CHECK(uint32_t(CityHash64("/samples/drums/Kick.wav")) == 2395510760u);
    CHECK(CityHash64("") == 0x9ae16a3b2f90404fu);
}
