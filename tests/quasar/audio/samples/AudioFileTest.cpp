/*
 * Checks how AudioFile loads, reads, changes, saves and copies 16-bit samples together with their
 * loop, root key and level. Sounds come from temporary files or from vectors given to assign(),
 * with values chosen so that each sample tells which frame it came from. Where something is saved,
 * it is loaded again and compared. One AudioFile is often used for several steps in a row, so
 * later checks build on what earlier calls left in it.
 */
#include "TempSoundFile.h"
#include <doctest/doctest.h>
#include "platform/AudioChunks.h"
#include "quasar/audio/samples/AudioFile.h"
#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

using namespace QuasarAudioLib2;

TEST_CASE("Samples: what is read of a file")
{
    std::vector<float> v(2 * 4000);
    for (size_t i = 0; i < 4000; ++i) {
        // Frame i is (i + 1) / 8192 on the left, which is exactly 4 * (i + 1) in 16 bits, and the
        // negative of that on the right. So a sample gives away both its frame and its side.
        v[2 * i] = float(i + 1) / 8192.0f;
        v[2 * i + 1] = -v[2 * i];
    }
    const TTempSoundFile sound(v, 44100, 2);
    // A length of 0 seconds means all, and 0 channels as many as the file has. The last three
    // columns are expected: the frames, the channels held and the frame whose value follows the
    // last one. 0.05 s are 2205 frames; from frame 3990 only 10 are left, though a second is asked
    // for.
    const struct { char m_aWhat[40]; float m_fSeconds; int m_iChannels, m_iStart; bool m_bWrap; int m_iFrames, m_iHeld, m_iGuard; } aCases[] = {
        { "all of it", 0.0f, 0, 0, false, 4000, 2, 4000 },
        { "a beginning, to be looped", 0.05f, 1, 0, true, 2205, 1, 1 },
        { "the rest", 1.0f, 2, 3990, false, 10, 2, 4000 },
        { "nothing behind the end", 0.0f, 2, 4000, false, 0, 0, 0 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        AudioFile file;
        CHECK(file.load(sound.m_sPath, c.m_fSeconds, c.m_iChannels, c.m_iStart, 0.01f, c.m_bWrap) == (c.m_iFrames > 0));
        REQUIRE(int(file.numFrames()) == c.m_iFrames);
        if (c.m_iFrames == 0)
            continue;
        CHECK(file.getNumChannels() == c.m_iHeld);
        // The 0.01 s given to load() are 441 samples at 44100 Hz.
        CHECK(file.getNumTailSamples() == 441);
        CHECK(file.isTruncated() == (c.m_iFrames == 2205));
        // This is the last channel held. Cut down to one channel, the file has the left side,
        // which is positive; a mix of both sides would be 0.
        short const* p = file.getSamples(c.m_iHeld - 1);
        const int iSign = c.m_iHeld == 2 ? -1 : 1;
        CHECK(p[0] == iSign * 4 * (c.m_iStart + 1));
        // One sample behind the end continues the sound: the first frame again if it wraps, else
        // the last one repeated. After that comes silence.
        CHECK(p[c.m_iFrames] == iSign * 4 * c.m_iGuard);
        CHECK(p[c.m_iFrames + 1] == 0);
    }
    AudioFile file;
    CHECK_FALSE(file.load("/nowhere.wav", 0, 0, 0, 0, false));
    REQUIRE(file.load(sound.m_sPath, 0, 0, 0, 0, false));
    float aTo[100];
    float* pTo = aTo;
    // Only 30 of the 100 frames are left from 3970 on. That still succeeds, and the rest of the
    // buffer is filled with zeros.
    CHECK(file.read(&pTo, 1, 3970, 100));
    CHECK(aTo[29] == 4000.0f / 8192.0f);
    CHECK(aTo[30] == 0.0f);
    CHECK(file.read(&pTo, 1, 10, 100, true, false, nullptr));
    // Read backwards, position 10 counts from the end: frame 3999 - 10 = 3989, whose value is 3990
    // / 8192.
    CHECK(aTo[0] == 3990.0f / 8192.0f);
    // The first position behind the last frame has nothing to give, so here the read fails.
    CHECK_FALSE(file.read(&pTo, 1, 4000, 100));

    const std::vector<float> vLoud = { 0.5f, 2.0f, -1.0f }; // above full scale it is neither clipped nor softer
    // The second file only provides a place; its one sample is overwritten by the save.
    const TTempSoundFile loud(vLoud), saved({ 0.0f });
    REQUIRE(file.load(loud.m_sPath, 0, 0, 0, 0, false));
    REQUIRE(file.saveAsFormat(saved.m_sPath, kAudioFileTypeWave, 0, 0) == 0);
    for (bool bSaved : { false, true }) {
        CAPTURE(bSaved);
        REQUIRE(file.load(bSaved ? saved.m_sPath : loud.m_sPath, 0, 0, 0, 0, false));
        // Copying the file into itself has to keep a level above full scale, too. With a peak of
        // 2.0 one step of 16 bits is about 6e-5, so the tolerance of 2e-4 is some three steps.
        REQUIRE(file.copySegment(file, 0, 3, 0, 0, 0.0f, false));
        CHECK(file.read(&pTo, 1, 0, 3));
        for (size_t i = 0; i < vLoud.size(); ++i)
            CHECK(std::abs(aTo[i] - vLoud[i]) < 2e-4f);
    }
    const TTempSoundFile damaged({ 0.5f, 1000.0f }); // the rest can still be heard
    REQUIRE(file.load(damaged.m_sPath, 0, 0, 0, 0, false));
    // 0.5 is 16384 at the usual scale: the absurd 1000 must not turn down the rest.
    CHECK(file.getSamples(0)[0] == 16384);
}

TEST_CASE("Samples: rates, cuts and turns")
{
    std::vector<float> v(44100);
    // 0.05 radians per sample are some 126 samples per cycle. That is slow enough for linear
    // interpolation, whose error of about 0.9 * 0.05 * 0.05 / 8 = 0.0003 stays below the limit of
    // 0.001.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = 0.9f * float(std::sin(0.05 * double(i)));
    float const* p = v.data();
    for (ResampleMode eMode : { kResampleLinear, kResampleLinear3To4, kResampleQuadratic, kResampleCubic }) {
        AudioFileTemplate<float> file;
        REQUIRE(file.assign(&p, 1, 44100, 44100.0f, 0.0f, false));
        file.setLoopEndSample(44100);
        // This mode is for a ratio of 3 to 4, and 44100 * 4 / 3 = 58800.
        const float fRate = eMode == kResampleLinear3To4 ? 58800.0f : 48000.0f;
        file.resample(fRate, eMode);
        CHECK(file.numFrames() == unsigned(fRate));
        CHECK(file.getLoopEndSample() == int(fRate));
        for (int i = 10; i < 40000; i += 777)
            CHECK(std::abs(file.getSamples(0)[i] - 0.9 * std::sin(0.05 * i * 44100.0 / double(fRate))) < 1e-3);
    }

    std::vector<short> vShort(100);
    for (size_t i = 0; i < 100; ++i)
        vShort[i] = short(i * 300);
    short const* pShort = vShort.data();
    AudioFile file;
    REQUIRE(file.assign(&pShort, 1, 100, 44100.0f, 0.0f, true));
    file.setLoopEndSample(50);
    // The loop turns with the samples: 0 to 50 of 100 frames becomes 50 to 100, and the last
    // value, 99 * 300 = 29700, comes first.
    file.reverse(false, true);
    CHECK(file.getSamples(0)[0] == 29700);
    CHECK(file.getLoopStartSample() == 50);
    CHECK(file.getLoopEndSample() == 100);
    file.scale(2.0f);
    CHECK(file.getSamples(0)[0] == 32767); // not the other end
    CHECK(file.getMaxAmp() == 32767);
    // The end at 1000 is cut to the 100 frames there are. Frame 60 of the turned and doubled sound
    // is 2 * 300 * 39, and the loop from 70 to 100 moves down by 60.
    REQUIRE(file.copySegment(file, 60, 1000, 70, 100, 0.0f, false)); // of itself
    CHECK(file.getSamples(0)[0] == 600 * 39);
    CHECK(file.isTruncated());
    CHECK(file.getLoopStartSample() == 10);
    CHECK(file.getLoopEndSample() == 40);
}

TEST_CASE("Samples: under a cymbal, each drum is one hit, and a flute is none")
{
    const auto kick = [](int i) { return i < 0 ? 0.0 : 0.8 * std::exp(-i / 2400.0) * std::sin(i / 80.0); };
    const auto click = [](int i) { return i < 480 ? 0.0 : 0.3 * std::cos(3.0 * i); };
    const auto flute = [](int i) { return 0.8 * std::min(std::exp(i / 350.0), 1.0) * std::sin(i / 16.0); };
    // The hits expected count from i = 0. A click 480 samples, or 10 ms, after the kick takes the
    // hit with it rather than making a second one. The flute swells without a strike, and the
    // crackle of four samples is too short.
    const struct { char m_aWhat[40]; std::function<double(int)> m_Sound; std::vector<int> m_vHits; } aCases[] = {
        { "a kick", kick, { 0 } },
        { "a kick whose click comes later", [&](int i) { return kick(i) + click(i); }, { 480 } },
        { "a flute", flute, {} },
        { "crackle", [](int i) { return i >= 0 && i < 4 ? 0.9 : 0.0; }, {} },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<short> v;
        // The quadratic phase makes the cymbal noise-like but the same in each run. Kick, click
        // and cymbal add up to 1.15 at most, so 16384 keeps them within a short.
        for (int i = -24000; i < 24000; ++i)
            v.push_back(short(16384.0 * (c.m_Sound(i) + 0.05 * std::sin(1e4 * i * i))));
        short const* p = v.data();
        AudioFile file;
        REQUIRE(file.assign(&p, 1, 48000, 48000.0f, 0.0f, false));
        REQUIRE(file.getHits().size() == c.m_vHits.size());
        // The sound starts at i = -24000, so frame 24000 is i = 0.
        for (size_t i = 0; i < c.m_vHits.size(); ++i)
            CHECK(std::abs(file.getHits()[i] - 24000 - c.m_vHits[i]) < file.getHitLength());
    }
}

TEST_CASE("Samples: a saved file has its loop and key again")
{
    std::vector<short> vLeft(3000), vRight(3000, -4096);
    for (size_t i = 0; i < 3000; ++i)
        vLeft[i] = short(10 * i);
    short const* ap[] = { vLeft.data(), vRight.data() };
    const TTempSoundFile place({});
    for (unsigned uType : { kAudioFileTypeWave, kAudioFileTypeAIFF, kAudioFileTypeNative })
        for (int iKey : { -1, 61 })
            for (int iLoopEnd : { 0, 2500, 3000 }) {
                CAPTURE(uType);
                CAPTURE(iKey);
                CAPTURE(iLoopEnd);
                AudioFile file, back;
                REQUIRE(file.assign(ap, 2, 3000, 44100.0f, 0.0f, false));
                file.setLoopStartSample(iLoopEnd ? 1000 : 0);
                file.setLoopEndSample(iLoopEnd);
                file.setRootKey(iKey);
                REQUIRE(file.saveAsFormat(place.m_sPath, uType, 0, 0) == 0);
                REQUIRE(back.load(place.m_sPath, 0, 0, 0, 0, false));
                CHECK(back.getRootKey() == iKey);
                CHECK(back.getLoopStartSample() == (iLoopEnd ? 1000 : 0));
                CHECK(back.getLoopEndSample() == iLoopEnd);
                CHECK(std::equal(vLeft.begin(), vLeft.end(), back.getSamples(0)));
                CHECK(back.getSamples(1)[2999] == -4096);
            }
    AudioFile file;
    REQUIRE(file.assign(ap, 2, 3000, 44100.0f, 0.0f, false));
    REQUIRE(file.saveAsFormat(place.m_sPath, kAudioFileTypeWave, 8, 1) == 0);
    REQUIRE(file.load(place.m_sPath, 0, 0, 0, 0, false));
    CHECK(file.getNumChannels() == 1);
    // Mixed to mono, frame 2000 is (20000 - 4096) / 2 = 7952. Eight bits have steps of 256, hence
    // the tolerance.
    CHECK(std::abs(file.getSamples(0)[2000] - (20000 - 4096) / 2) <= 256);
    // A type that can't be written must be refused before the old file is touched, as the next
    // load shows.
    CHECK(file.saveAsFormat(place.m_sPath, FourCC("MPG3"), 0, 0) == -50);
    CHECK(file.load(place.m_sPath, 0, 0, 0, 0, false)); // the old one is still there
    CHECK(AudioFile().saveAsFormat(place.m_sPath, kAudioFileTypeWave, 0, 0) == -50);
}
