/*
 * Checks marker-based audio caching, a read-ahead buffer and marker editing against predictable
 * data. A sample's value gives its frame number, so a misplaced read shows up in the numbers. The
 * fake stream also logs its calls, which tells a read from disk from a mere notice that memory
 * served the frames. The log is emptied when taken, so the order of reads and log checks matters.
 * The marker test needs no stream, only a silent file whose length fixes the relation between
 * frames, seconds and beats.
 */
#include "TempSoundFile.h"
#include "loops/AudioTank.h"
#include "loops/LoopPlaybackFXMarkers.h"
#include "loops/MarkerCache.h"
#include <doctest/doctest.h>
#include <string>

namespace {
// A ramp from disk, on the right three times as steep, which notes who reads it
class CTestStream : public CAudioDataProvider
{
public:
    explicit CTestStream(unsigned uFrames, unsigned uChannels = 1) : m_uFrames(uFrames), m_uChannels(uChannels) {}
    unsigned numFrames() const override { return m_uFrames; }
    double samplerate() const override { return 48000.0; }
    unsigned numChannels() const override { return m_uChannels; }
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool, bool, unsigned*) override
    {
        // A null ppTo is logged with "~": no samples are wanted, the stream only learns which
        // frames were played or are coming.
        m_sLog += (ppTo ? "" : "~") + std::to_string(uStart) + "+" + std::to_string(uFrames) + " ";
        for (unsigned c = 0; ppTo && c < uChannels; ++c)
            for (unsigned i = 0; i < uFrames; ++i)
                ppTo[c][i] = float((1 + 2 * c) * (uStart + i));
        return true;
    }
    // Empties the log as well, so a check sees only the reads since the previous one.
    std::string TakeLog() { return std::exchange(m_sLog, ""); }

private:
    unsigned m_uFrames, m_uChannels;
    std::string m_sLog;
};

// Floats hold whole numbers exactly up to 2^24, so the tests can compare samples with ==.
std::vector<float> Ramp(size_t uFrames)
{
    std::vector<float> v(uFrames);
    for (size_t i = 0; i < uFrames; ++i)
        v[i] = float(i);
    return v;
}
}

TEST_CASE("What lies around a marker comes from memory, everything else from disk, and the stream hears of both")
{
    // File and stream hold the same ramp, so the samples can't show where they came from; only the
    // log can.
    const TTempSoundFile file(Ramp(100000));
    CTestStream stream(100000);
    CMarkerCacheAudioProvider cache;
    std::vector<float> vL(512), vR(512);
    float* apTo[] = { vL.data(), vR.data() };
    // Without a stream, read must report failure.
    CHECK(!cache.read(apTo, 1, 0, 512));
    cache.setDiscStream(&stream);
    cache.commitDiscStream();
    cache.UpdateCache(file.m_Ref, { 50000, 95000, 0 });

    struct TCase
    {
        unsigned uStart;
        bool bLoop;
        char const* pReads;
        float fFirst, fLast;
    };
    // The window for 50000 begins 2048 frames earlier, at 47952, so a read from 47951 goes to disk
    // as a whole. At 99800 only 200 frames remain: looping takes the other 312 from frame 0 and
    // ends on 311, while without looping the rest is zero and read still succeeds.
    for (const TCase& c : { TCase{ 47952, true, "~47952+512 ", 47952, 48463 }, // just inside
                            { 47951, true, "47951+512 ", 47951, 48462 },
                            { 83616, true, "~83616+512 ", 83616, 84127 }, // a window moves back from the end
                            { 99800, true, "~99800+200 ~0+312 ", 99800, 311 },
                            { 99800, false, "~99800+200 ", 99800, 0 },
                            { 100000, false, "", 0, 0 },
                            { 100000, true, "~0+512 ", 0, 511 } }) {
        CAPTURE(c.uStart);
        cache.setLoopInfinitely(c.bLoop);
        CHECK(cache.read(apTo, 2, c.uStart, 512));
        CHECK(stream.TakeLog() == c.pReads);
        CHECK(vL.front() == c.fFirst);
        CHECK(vL.back() == c.fLast);
        CHECK(vR == vL); // a mono file on both sides
    }

    // A new marker list replaces the old one, so frame 50000 comes from disk again.
    cache.UpdateCache(file.m_Ref, { 0 });
    cache.read(apTo, 1, 50000, 512);
    CHECK(stream.TakeLog() == "50000+512 ");
    cache.ClearCache();
    cache.read(apTo, 1, 0, 512);
    CHECK(stream.TakeLog() == "0+512 ");
}

TEST_CASE("A mono track hears half of both sides, from memory and from disk")
{
    std::vector<float> vBoth, v(3000);
    // Interleaved left and right, f and 3f, whose mean is the 2f expected below.
    for (float f : Ramp(100000))
        vBoth.insert(vBoth.end(), { f, 3.0f * f });
    const TTempSoundFile file(vBoth, 48000, 2);
    CTestStream stream(100000, 2);
    CMarkerCacheAudioProvider cache;
    cache.setDiscStream(&stream);
    cache.commitDiscStream();
    cache.UpdateCache(file.m_Ref, { 50000 });
    // In turn: outside the window, inside it, and across the end, where frame 100000 wraps to 0
    // without looping having been set.
    for (const unsigned uStart : { 10000u, 49000u, 98000u }) {
        CAPTURE(uStart);
        float* p = v.data();
        CHECK(cache.read(&p, 1, uStart, 3000));
        for (unsigned i = 0; i < 3000; ++i)
            REQUIRE(v[i] == float(2 * ((uStart + i) % 100000)));
    }
}

TEST_CASE("A tank reads ahead into the window that isn't played")
{
    CTestStream stream(100000);
    AudioTank tank(8192, 1, 48000.0);
    tank.SetProvider(&stream);
    // Both windows are filled as soon as the provider is set.
    CHECK(stream.TakeLog() == "0+8192 8192+8192 ");
    std::vector<float> v(512);
    float* p = v.data();
    // The third window is fetched at 15360, 1024 frames before the second runs out, and overwrites
    // the first, already played.
    for (unsigned u = 0; u < 20480; u += 512) {
        tank.read(&p, 1, u, 512);
        REQUIRE(v[511] == float(u + 511));
        CHECK(stream.TakeLog() == (u == 15360 ? "16384+8192 " : ""));
    }
    // Idle passes no buffer, only announcing the two windows' worth of frames after the last one
    // loaded, 16384 + 8192 = 24576.
    tank.Idle();
    CHECK(stream.TakeLog() == "~24576+16384 ");
}

TEST_CASE("Markers are added, deleted, renamed and found by frames, seconds and beats, and travel in settings")
{
    const TTempSoundFile file(std::vector<float>(48000 * 8));
    CAudioFileIO io(file.m_Ref, 0);
    const auto name = [](char const* p) { return KolxAdopt(KolxStringCreate(p)); };
    // 16 beats in 8 seconds make 2 beats a second, and 48000 frames are one second.
    CLoopPlaybackFXMarkers markers(name("Song").Get(), file.m_Ref, &io, 16.0, 8.0);
    const auto shown = [](CLoopPlaybackFXMarkers const& m) {
        std::string s;
        for (int i = 0; i < m.GetNumberOfMarkers(); ++i)
            s += std::string(m.MarkerName(i) ? KolxStringUTF8(m.MarkerName(i)) : "-") + " ";
        return s;
    };
    markers.AddMarker(name("B").Get(), 192000);
    markers.AddMarker(name("A").Get(), 48000);
    markers.AddMarker(nullptr, 379200);
    // Markers are sorted by position, and a "[Start]" appears though none was added.
    CHECK(shown(markers) == "[Start] A B - ");
    CHECK(std::string(KolxStringUTF8(markers.MarkerName(-1))) == "Song");
    CHECK(std::string(KolxStringUTF8(markers.MarkerName(4))) == "[End]");
    CHECK(markers.MarkerIndexForSeconds(4.0) == 2);
    // Beat 7.9 is 3.95 s, just before B at 4 s, so A is still the current marker.
    CHECK(markers.MarkerIndexForBeats(7.9) == 1);
    // An index past the end falls back to the last marker: 7.9 s is 15.8 beats.
    CHECK(markers.MarkerTimeForIndex(9, true) == doctest::Approx(15.8));
    CHECK(markers.timeForNextMarker(1.0f, false) == 4.0f);
    CHECK(markers.timeForNextMarker(5.0f, false) == 8.0f); // 7.9 s counts as the end
    CHECK(markers.timeForNextMarker(0.0f, true) == 2.0f);
    CHECK(markers.timeForPrevMarker(4.0f, false) == 1.0f);

    const auto pData = KolxAdopt(markers.CreateDataFromMarker());
    CLoopPlaybackFXMarkers restored(nullptr, file.m_Ref, &io, 16.0, 8.0);
    restored.MarkerFromData(pData.Get());
    CHECK(KolxEqual(KolxAdopt(restored.CreateMarkerArray()).Get(), KolxAdopt(markers.CreateMarkerArray()).Get()));
    // Unreadable data returns an error text and also drops the markers restored before.
    CHECK(std::string(restored.MarkerFromData(KolxAdopt(__KolxData::Create("bad", 3)).Get())) ==
          "Error creating marker data");
    CHECK(restored.GetNumberOfMarkers() == 0);

    // One frame past A, the marker renamed is the following one, B.
    markers.RenameMarkerAtPosition(name("C").Get(), 48001);
    CHECK(shown(markers) == "[Start] A C - ");
    markers.DeleteMarker(192000); // the one before
    CHECK(shown(markers) == "[Start] C - ");
    // No marker lies before 0, so this removes nothing; the next call takes the last one.
    markers.DeleteMarker(0);
    markers.DeleteMarker(999999);
    CHECK(shown(markers) == "[Start] C ");
    markers.DeleteMarker(999999);
    markers.DeleteMarker(0); // a single one goes wherever it stands
    CHECK(shown(markers) == "");
}
