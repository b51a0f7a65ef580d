/*
 * Writes sound files in several formats, reads them back and compares samples, chunks, loops and
 * markers. Further tests damage the files, let the drive fail or take away room, and check that an
 * error is told and that earlier content stays. TFile names a file and removes it at the end,
 * while Chunk and Find put chunks in and look them up. A failing drive, a size limit or low memory
 * is set for more than one object, so a test takes it back as soon as the call is over. The file
 * server and the sample converters come last.
 */
#include "FailingDrive.h"
#include "Sound.h"
#include "platform/AudioChunks.h"
#include "platform/AudioFileIO.h"
#include "platform/FileServer.h"
#include "platform/SampleFormats.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <sndfile.h>
#include <atomic>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace {
struct TFile
{
    // The process ID keeps test runs at the same time apart. No file is created here. m_Ref is
    // made from m_sPath, which therefore has to be declared first.
    explicit TFile(const std::string& sName)
        : m_sPath(
              (std::filesystem::temp_directory_path() / ("vxdsp-" + std::to_string(getpid()) + "-" + sName)).string()),
          m_Ref(m_sPath.c_str())
    {}
    ~TFile()
    {
        std::filesystem::remove(m_sPath);
        std::filesystem::remove(m_sPath + ".side");
    }
    std::string Content() const
    {
        std::ifstream in(m_sPath, std::ios::binary);
        return { std::istreambuf_iterator<char>(in), {} };
    }
    void SetContent(const std::string& s) const { std::ofstream(m_sPath, std::ios::binary) << s; }
    std::string m_sPath;
    CFileRef m_Ref;
};

// A stereo ramp that no format rounds
std::vector<float> Frames(long lFrames)
{
    std::vector<float> v(size_t(2 * lFrames));
    // Multiples of 1/128 from -1 to 127/128, which 8 bits hold exactly, so tests can compare with
    // ==. Sample 1 is (37 - 128) / 128.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = float(long(i * 37 % 256) - 128) / 128.0f;
    return v;
}

std::vector<float> ReadAll(CFileRef const& file)
{
    CAudioFileIO io(file, 0);
    std::vector<float> v(size_t(io.GetNumFrames() * io.GetNumChannels()));
    io.Read(v.data(), 0, io.GetNumFrames());
    return v;
}

void WriteCompressed(TFile const& file, int iFormat, int iRate, int iChannels, std::vector<float> const& vSound)
{
    SF_INFO info = {};
    info.samplerate = iRate;
    info.channels = iChannels;
    info.format = iFormat;
    SNDFILE* const pFile = sf_open(file.m_sPath.c_str(), SFM_WRITE, &info);
    REQUIRE(pFile);
    int iVariable = SF_BITRATE_MODE_VARIABLE;
    sf_command(pFile, SFC_SET_BITRATE_MODE, &iVariable, sizeof iVariable); // for MP3
    sf_writef_float(pFile, vSound.data(), long(vSound.size()) / iChannels);
    sf_close(pFile);
}

// The chunk points into sBody without a copy, so the string must live and stay unchanged while the
// chunk is in use. The non-const reference keeps temporaries out.
CChunkData Chunk(unsigned uID, std::string& sBody)
{
    CChunkData chunk;
    chunk.identifier = uID;
    chunk.data = reinterpret_cast<unsigned char*>(sBody.data());
    chunk.size = long(sBody.size());
    return chunk;
}

std::string Find(CFileRef const& file, unsigned uID, char const* pName = nullptr)
{
    CChunkData chunk;
    chunk.identifier = uID;
    if (CFileUtilReadData(file, chunk, pName, nullptr) != 0)
        return "-";
    const std::string s(chunk.data, chunk.data + chunk.size);
    // CFileUtilReadData allocates the data and leaves it to the caller.
    delete[] chunk.data;
    return s;
}
}

TEST_CASE("Sound files: every container gives back what was written, with its chunks")
{
    const std::vector<float> vFrames = Frames(1001);
    for (uint32_t uType : { kAudioFileTypeWave, kAudioFileTypeAIFF, kAudioFileTypeAIFC, kAudioFileTypeNative })
        for (int iBits : { 8, 16, 24, 32 }) {
            CAPTURE(uType);
            CAPTURE(iBits);
            TFile file("round");
            {
                CAudioFileIO io;
                REQUIRE(io.CreateAndOpen(file.m_Ref, 0, 2, iBits, 44100, uType) == 0);
                CHECK(io.Write(vFrames.data(), 0, 500) == 0);
                // It comes between two writes but must not land in the middle of the sound, and
                // its odd length must not shift what follows.
                CHECK(io.AddChunk(FourCC("odd "), "abc", 3, true) == 0);
                CHECK(io.Write(vFrames.data() + 1000, 500, 501) == 0);
                CHECK_FALSE(file.m_Ref.Exists()); // whole or not at all
                CHECK(io.Close() == 0);
            }
            CAudioFileIO io(file.m_Ref, 0);
            REQUIRE(io.IsOpen());
            CHECK(io.Info().m_uFileType == uType);
            CHECK(io.GetSampleRate() == 44100);
            CHECK(io.GetNumFrames() == 1001);
            CHECK(ReadAll(file.m_Ref) == vFrames);
            CHECK(Find(file.m_Ref, FourCC("odd ")) == "abc");
            // Filled with ones, so the zeros behind the last frame have to come from Read.
            std::vector<float> v(20, 1.0f);
            CHECK(io.Read(v.data(), 1000, 10) == 0); // one frame, then silence
            CHECK(v[1] == vFrames[2001]);
            CHECK(v[2] == 0.0f);
            CHECK(io.Read(v.data(), 1001, 10) == -39);
        }
}

TEST_CASE("Sound files: chunks come, grow, shrink and go, and the sound stays")
{
    const std::vector<float> vFrames = Frames(3333);
    for (uint32_t uType : { kAudioFileTypeWave, kAudioFileTypeAIFF, kAudioFileTypeNative }) {
        CAPTURE(uType);
        TFile file("chunks");
        CAudioFileIO io;
        io.CreateAndOpen(file.m_Ref, 0, 2, 24, 48000, uType);
        io.Write(vFrames.data(), 0, 3333);
        io.Close();
        // The fixed seed gives the same 300 steps in each run. aBodies holds what the file should
        // contain, with the - that Find answers for a missing chunk.
        std::mt19937 random(1);
        std::string aBodies[3] = { "-", "-", "-" };
        for (int i = 0; i < 300; ++i) {
            const unsigned uWhich = random() % 3;
            std::string sBody(random() % 60000 + 1, char('a' + i % 26));
            const CChunkData chunk = Chunk(FourCC("tst0") + uWhich, sBody);
            if (random() % 4 == 0) {
                CHECK(CFileUtilRemoveData(file.m_Ref, chunk, nullptr) == 0);
                aBodies[uWhich] = "-";
            } else {
                REQUIRE(CFileUtilAddData(file.m_Ref, chunk, nullptr, 0, nullptr) == 0);
                aBodies[uWhich] = sBody;
            }
            for (unsigned u = 0; u < 3; ++u)
                REQUIRE(Find(file.m_Ref, FourCC("tst0") + u) == aBodies[u]);
        }
        CHECK(ReadAll(file.m_Ref) == vFrames);
        // The sound takes 19998 bytes and the three chunks at most 180000. Some 225 additions of
        // about 30000 bytes would make more than 6 MB if no room were given back.
        CHECK(std::filesystem::file_size(file.m_sPath) < 3000000); // what lies idle is thrown out now and then
    }
}

TEST_CASE("Sound files: several may write chunks at once")
{
    TFile file("shared");
    CAudioFileIO io;
    REQUIRE(io.CreateAndOpen(file.m_Ref, 0, 1, 16, 44100, kAudioFileTypeWave) == 0);
    REQUIRE(io.Close() == 0);
    std::vector<std::thread> vThreads;
    std::atomic<int> iLost{ 0 };
    // Each thread has an ID of its own and looks at once for what it wrote. If one wrote back a
    // state read before another's change, that change would be lost and counted here.
    for (unsigned u = 0; u < 3; ++u)
        vThreads.emplace_back([&, u] {
            for (size_t n = 1; n < 100; ++n) {
                std::string sBody(10 * n, char('0' + u));
                CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst0") + u, sBody), nullptr, 0, nullptr);
                iLost += Find(file.m_Ref, FourCC("tst0") + u) != sBody;
            }
        });
    for (std::thread& thread : vThreads)
        thread.join();
    CHECK(iLost == 0);
}

TEST_CASE("Sound files: a chunk behind samples whose padding is missing")
{
    TFile file("odd");
    CAudioFileIO io;
    io.CreateAndOpen(file.m_Ref, 0, 1, 24, 48000, kAudioFileTypeWave);
    // 333 frames of 3 bytes make 999, an odd number, so a padding byte follows. It is cut off
    // below, and the sound must still keep its 333 frames when a chunk comes behind it.
    io.Write(Frames(500).data(), 0, 333);
    io.Close();
    const std::string sPadded = file.Content();
    file.SetContent(sPadded.substr(0, sPadded.size() - 1));
    // Set on purpose, to see at the end that they outlast the file being written anew.
    std::filesystem::permissions(file.m_sPath,
                                 std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
    for (size_t uSize : { 3, 2000000, 4 }) { // the second time what lies idle is thrown out
        std::string sBody(uSize, 'x');
        REQUIRE(CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst0"), sBody), nullptr, 0, nullptr) == 0);
        // The bool keeps doctest from printing both texts, up to 2 MB, if they differ.
        CHECK(bool(Find(file.m_Ref, FourCC("tst0")) == sBody));
        CHECK(ReadAll(file.m_Ref).size() == 333);
    }
    CHECK(int(std::filesystem::status(file.m_sPath).permissions()) == 0600);
}

TEST_CASE("Sound files: where the drive fails, no chunk is written over another")
{
    TFile file("failing");
    CAudioFileIO io;
    io.CreateAndOpen(file.m_Ref, 0, 2, 16, 48000, kAudioFileTypeWave);
    io.Write(Frames(3000).data(), 0, 3000);
    io.Close();
    const long lEnd = long(file.Content().size());
    std::string sBody = "chunk";
    REQUIRE(CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst0"), sBody), nullptr, 0, nullptr) == 0);
    const std::string sBefore = file.Content();
    // lEnd was measured before the first chunk came, so that chunk now lies where the drive fails.
    // Its place must not be taken for free room: adding has to fail and change nothing.
    s_lDriveFails = lEnd;
    CHECK(CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst1"), sBody), nullptr, 0, nullptr) != 0);
    // Taken back before the file is read for the comparison, and because later tests share the
    // variable.
    s_lDriveFails = kNeverFails;
    CHECK(bool(file.Content() == sBefore));
}

TEST_CASE("Sound files: a chunk that finds no room leaves the file as it was")
{
    TFile file("full");
    for (uint32_t uType : { kAudioFileTypeWave, kAudioFileTypeNative }) {
        CAudioFileIO io;
        io.CreateAndOpen(file.m_Ref, 0, 2, 16, 48000, uType);
        io.Write(Frames(1000).data(), 0, 1000);
        io.Close();
        const std::string sBefore = file.Content();
        std::string sBody(100000, 'x');
        rlimit old = {};
        getrlimit(RLIMIT_FSIZE, &old);
        // The chunk's 100000 bytes can't fit into 50000. The hard limit stays as it is, or the old
        // soft one couldn't be set again.
        const rlimit tight = { 50000, old.rlim_max };
        // By default this signal ends the process when a write passes the limit. Ignored, it lets
        // the write fail with an error instead.
        const auto pOldHandler = std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &tight);
        const short s = CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst0"), sBody), nullptr, 0, nullptr);
        setrlimit(RLIMIT_FSIZE, &old);
        std::signal(SIGXFSZ, pOldHandler);
        CHECK(s != 0);
        CHECK(bool(file.Content() == sBefore));
        CHECK(CFileUtilAddData(file.m_Ref, Chunk(FourCC("tst0"), sBody), nullptr, 0, nullptr) == 0);
    }
}

TEST_CASE("Sound files: what can't carry chunks has them beside it")
{
    TFile file("other");
    file.SetContent("no sound at all");
    std::string sBody = "beside";
    const CChunkData chunk = Chunk(FourCC("side"), sBody);
    // The text is no sound format, so without a name there is no place for the chunk. With one it
    // goes into a companion file whose name ends in .side.
    CHECK(CFileUtilAddData(file.m_Ref, chunk, nullptr, 0, nullptr) != 0);
    CHECK(CFileUtilAddData(file.m_Ref, chunk, "side", 0, nullptr) == 0);
    CHECK(Find(file.m_Ref, FourCC("side"), "side") == "beside");
    CHECK(file.Content() == "no sound at all");
    namespace fs = std::filesystem;
    const std::string sSide = std::string(file.m_sPath) + ".side";
    // The file is now a second newer than its companion, so the chunks there belong to older
    // content and must not be found.
    fs::last_write_time(file.m_sPath, fs::last_write_time(sSide) + std::chrono::seconds(1)); // another take
    CHECK(Find(file.m_Ref, FourCC("side"), "side") == "-");
    CHECK(CFileUtilAddData(file.m_Ref, chunk, "side", 0, nullptr) == 0);
    // The file's time was put a second ahead and may still be later than the new companion's.
    // Equal times belong together.
    fs::last_write_time(file.m_sPath, fs::last_write_time(sSide));
    CHECK(Find(file.m_Ref, FourCC("side"), "side") == "beside");
    CHECK(CFileUtilRemoveData(file.m_Ref, chunk, "side") == 0);
    CHECK(Find(file.m_Ref, FourCC("side"), "side") == "-");
}

TEST_CASE("Sound files: loops, keys and markers")
{
    TFile file("marks");
    CAudioFileIO io;
    io.CreateAndOpen(file.m_Ref, 0, 1, 16, 48000, kAudioFileTypeWave);
    io.Write(Frames(1000).data(), 0, 2000);
    uint32_t aSampler[15] = {}; // note at 3, number of loops at 7, its first and last frame at 11 and 12
    aSampler[3] = 57;
    aSampler[7] = 1;
    aSampler[11] = 100;
    aSampler[12] = 299;
    io.AddChunk(FourCC("smpl"), aSampler, sizeof aSampler, true);
    // The count, then six numbers for each cue: ID 1 at frame 900 and ID 7 at frame 50. They come
    // out sorted by frame.
    const uint32_t aCues[13] = { 2, 1, 0, 0, 0, 0, 900, 7, 0, 0, 0, 0, 50 };
    io.AddChunk(FourCC("cue "), aCues, sizeof aCues, true);
    // The label belongs to cue 7. Its length of 10 covers the ID's 4 bytes and Verse with its
    // closing zero; with the 12 bytes before that it makes 22.
    io.AddChunk(FourCC("LIST"), "adtllabl\x0a\0\0\0\x07\0\0\0Verse", 22, true);
    const TAudioFileTempo tempo = { 0, 120.0 };
    // A count of 1, lowest byte first, then one entry. memcpy is used because its place in the
    // array needn't be aligned for a double.
    char aTempos[4 + sizeof tempo] = { 1 };
    std::memcpy(aTempos + 4, &tempo, sizeof tempo);
    io.AddChunk(FourCC("TMPO"), aTempos, sizeof aTempos, true);
    REQUIRE(io.Close() == 0);
    AudioFileInfo info;
    TAudioFileMarker aMarkers[3] = {};
    REQUIRE(GetAudioFileInfo(file.m_Ref, 0, &info, aMarkers, sizeof aMarkers, kGetMarkers) == 0);
    CHECK(info.m_uRootKey == 57);
    CHECK(info.m_llLoopStart == 100);
    // The last frame belongs to the loop: 299 - 100 + 1.
    CHECK(info.m_llLoopLength == 200);
    CHECK(info.m_iMarkers == 2);
    CHECK(info.m_dTempo == 120.0);
    CHECK(aMarkers[0].m_llFrame == 50);
    CHECK(std::string(aMarkers[0].m_acName) == "Verse");
    CHECK(aMarkers[1].m_llFrame == 900);
}

TEST_CASE("Sound files: damaged ones open with what is there, or not at all")
{
    TFile file("damaged");
    for (uint32_t uType : { kAudioFileTypeWave, kAudioFileTypeAIFC, kAudioFileTypeNative }) {
        CAudioFileIO io;
        io.CreateAndOpen(file.m_Ref, 0, 2, 16, 48000, uType);
        io.Write(Frames(1000).data(), 0, 1000);
        // The numbers in this chunk have their highest byte first, so bytes 3 and 7 make a 1 and
        // the 8 beats checked below.
        std::string sTags(84, 0);
        sTags[3] = 1;
        sTags[7] = 8;
        io.AddChunk(FourCC("basc"), sTags.data(), 84, true);
        REQUIRE(io.Close() == 0);
        AudioFileInfo info;
        CHECK(GetAudioFileInfo(file.m_Ref, 0, &info, nullptr, 0, kGetInfo) == 0);
        CHECK(info.m_uBeats == 8);
        // 1000 frames at 48 kHz last 1/48 s, so 8 beats make 8 * 48 * 60 BPM, given here in
        // ten-thousandths.
        CHECK(info.QuillonLoopTempo() == 8 * 48 * 60 * 10000);

        const std::string sWhole = file.Content();
        file.SetContent(sWhole.substr(0, 2000));
        CHECK(io.Open(file.m_Ref, 0) == 0);
        CHECK(io.GetNumFrames() > 400);
        CHECK(io.GetNumFrames() < 500);
        std::mt19937 random(uType);
        for (int i = 0; i < 3000; ++i) {
            std::string s = sWhole;
            // One to four bytes among the first 120, where the header lies, are changed, about a
            // third of them to 0xFF, which makes for huge lengths. One file in three is also cut.
            for (unsigned n = random() % 4 + 1; n > 0; --n)
                s[random() % 120] = char(random() % 3 ? random() : 0xFF);
            if (i % 3 == 0)
                s.resize(random() % s.size());
            file.SetContent(s);
            long long llFrames = 0;
            if (io.Open(file.m_Ref, 0) == 0)
                delete[] io.CreateMonoBuffer(llFrames, 0, 0);
            // A damaged header may turn the 4000 bytes of sound into more and smaller frames, but
            // a length that goes beyond what the file holds must not be believed.
            CHECK(llFrames <= 5000);
            TAudioFileMarker aMarkers[4];
            GetAudioFileInfo(file.m_Ref, 0, nullptr, aMarkers, sizeof aMarkers, kGetMarkers);
        }
        io.Close();
    }
}

TEST_CASE("Sound files: compressed ones sound the same in pieces, wherever these lie")
{
    const struct
    {
        char const* m_pWhat;
        int m_iFormat, m_iRate, m_iChannels;
    } aCases[] = {
        { "MP3", SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 44100, 1 },
        { "MP3 of small frames", SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 24000, 2 },
        { "Vorbis", SF_FORMAT_OGG | SF_FORMAT_VORBIS, 44100, 2 },
        { "FLAC", SF_FORMAT_FLAC | SF_FORMAT_PCM_16, 44100, 2 },
    };
    for (const auto& c : aCases) {
        CAPTURE(std::string(c.m_pWhat));
        TFile file("compressed");
        const long lChannels = c.m_iChannels, lFrames = 8L * c.m_iRate;
        std::vector<float> vWhole = Noise(size_t(lFrames * lChannels), 0.5f);
        for (long i = 0; i < lFrames * lChannels; ++i) // hits, and silence between them
            vWhole[i] *= std::exp(-30.0f * std::fmod(float(i / lChannels) / float(c.m_iRate), 1.7f));
        WriteCompressed(file, c.m_iFormat, c.m_iRate, c.m_iChannels, vWhole);

        // From here on this is what the file gives when read in one go. Lossy formats change the
        // sound, so the original would be no measure for the pieces.
        vWhole = ReadAll(file.m_Ref);
        CAudioFileIO io(file.m_Ref, 0);
        REQUIRE(io.GetNumFrames() == lFrames);
        const auto Difference = [&](long lStart, long l) {
            std::vector<float> v(size_t(l * lChannels));
            CHECK(io.Read(v.data(), lStart, l) == 0);
            return Largest(0, v.size(), [&](size_t i) { return v[i] - vWhole[size_t(lStart * lChannels) + i]; });
        };
        // Read in order, then backwards, then in leaps of 35000 frames. An MP3 frame depends on
        // those before it, so after a leap the decoder has to begin earlier than the place asked
        // for.
        constexpr long kPiece = 5000;
        float fInOrder = 0.0f, fBackwards = 0.0f, fAhead = 0.0f;
        for (long l = 0; l + kPiece <= lFrames; l += kPiece)
            KeepLargest(fInOrder, Difference(l, kPiece));
        for (long l = lFrames - kPiece; l >= 0; l -= kPiece)
            KeepLargest(fBackwards, Difference(l, kPiece));
        for (long l = 0; l + kPiece <= lFrames; l += 7 * kPiece)
            KeepLargest(fAhead, Difference(l, 100));
        CHECK(fInOrder < 1e-4f);
        CHECK(fBackwards < 1e-4f);
        CHECK(fAhead < 1e-4f);
    }
}

TEST_CASE("Sound files: a drive that fails isn't taken for a damaged file, which may keep what was heard of it")
{
    for (const int iFormat : { SF_FORMAT_WAV | SF_FORMAT_ULAW, SF_FORMAT_WAV | SF_FORMAT_IMA_ADPCM,
                               SF_FORMAT_CAF | SF_FORMAT_ALAC_16, SF_FORMAT_FLAC | SF_FORMAT_PCM_16 }) {
        CAPTURE(iFormat);
        TFile file("failing");
        WriteCompressed(file, iFormat, 44100, 1, Noise(441000, 0.5f));
        const auto uBytes = std::filesystem::file_size(file.m_sPath);
        // Both are opened while the file is whole and the drive works, so they meet the trouble
        // when reading, not when opening.
        CAudioFileIO failing(file.m_Ref, 0), damaged(file.m_Ref, 0);
        const auto hasSound = [](CAudioFileIO& io) {
            return io.HasSound(io.ReadInPieces(0, io.GetNumFrames(), [](float const*, long, long) {}));
        };
        s_lDriveFails = long(uBytes / 2);
        CHECK(!hasSound(failing));
        std::vector<float> vLate(1000);
        CHECK(failing.Read(vLate.data(), 400000, 1000) != 0); // some formats read this by the seek alone
        s_lDriveFails = kNeverFails;
        // Now the second half is missing instead of unreadable. This counts as damage, and what
        // was read before it may be kept.
        std::filesystem::resize_file(file.m_sPath, uBytes / 2);
        CHECK(hasSound(damaged));
    }
}

TEST_CASE("Sound files: an MP3 sounds on behind damage")
{
    constexpr long kPiece = 16384, kPieces = 40;
    constexpr size_t kHole = 8000;
    TFile file("hole");
    WriteCompressed(file, SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 44100, 1, Noise(size_t(kPieces * kPiece), 0.5f));
    const std::string sWhole = file.Content(), sZeros(kHole, '\0');
    std::string sOtherRate = sZeros; // as if frames of one began there
    for (size_t u = 3000; u < kHole; u += 1200)
        sOtherRate.replace(u, 4, "\xff\xfb\x94\xc4");
    // The 8000 bytes become zeros, zeros with a header at 3000, 4200 and so on, or are taken out
    // altogether.
    for (const std::string& sHole : { sZeros, sOtherRate, std::string() }) {
        std::string s = sWhole;
        file.SetContent(s.replace(s.size() / 3, kHole, sHole));
        CAudioFileIO io(file.m_Ref, 0);
        int iSilent = 0;
        float fLargest = 0.0f;
        for (long l = 0; l < kPieces; ++l) {
            // It starts as zeros, so a piece that can't be read counts as silent.
            std::vector<float> v(kPiece);
            io.Read(v.data(), l * kPiece, kPiece);
            const float f = Largest(0, v.size(), [&](size_t i) { return v[i]; });
            iSilent += f == 0.0f;
            KeepLargest(fLargest, f);
        }
        CHECK(iSilent <= 2); // at its end: what is lost makes it shorter
        CHECK(fLargest < 2.0f);
    }
}

TEST_CASE("Sound files: one that only begins like an MP3 isn't searched again for each piece")
{
    const auto BytesRead = [] { // by this process so far
        std::string sName;
        long l = 0;
        // On Linux the first entry here is the number of bytes read, behind its name. If it can't
        // be read, l stays 0 and the REQUIRE below stops the test.
        std::ifstream("/proc/self/io") >> sName >> l;
        return l;
    };
    constexpr long kPiece = 4096;
    // The length of 4 is needed, as the text would otherwise end before its zero byte. The whole
    // frame has 417 bytes.
    const std::string sFrame = std::string("\xFF\xFB\x90\0", 4) + std::string(413, '\0');
    std::string s = sFrame + sFrame;
    std::mt19937 random(3); // what follows looks like a frame here and there
    std::generate_n(std::back_inserter(s), 1000000, [&] { return char(random()); });
    TFile file("beginning.mp3");
    file.SetContent(s);
    const long lBefore = BytesRead();
    REQUIRE(lBefore > 0);
    CAudioFileIO io(file.m_Ref, 0);
    REQUIRE(io.GetNumFrames() > 100 * kPiece);
    std::vector<float> v(2 * kPiece);
    for (long l = 0; l < io.GetNumFrames(); l += kPiece)
        io.Read(v.data(), l, kPiece);
    // About 3 MB for a file of 1 MB. With more than 100 pieces, searching the file again for each
    // would read far more.
    CHECK(BytesRead() - lBefore < 3 * long(s.size()));
}

TEST_CASE("Sound files: an MP3 that doesn't tell its length is read to its end")
{
    constexpr long kFrames = 10 * 44100;
    std::vector<float> vSound = Noise(size_t(kFrames), 0.5f);
    std::fill_n(vSound.begin(), kFrames / 2, 0.0f); // so that its first frames are smaller than others
    TFile file("uncounted.mp3");
    WriteCompressed(file, SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, 44100, 1, vSound);
    std::string s = file.Content();
    const size_t uCount = s.find("Xing");
    REQUIRE(uCount != std::string::npos);
    // Blanks the mark of the header that tells the number of frames, so the length has to come
    // from the frames themselves. Guessing it from the size of the first ones would go wrong,
    // since silence makes them smaller.
    s.replace(uCount, 4, 4, '\0');
    // A tag with 1920 bytes of content: ID3 sizes have 7 bits to a byte, so this 15 counts 128s.
    // The 0xFF bytes resemble the start of frames and must be skipped.
    const std::string sPicture = "ID3\x04" + std::string(4, '\0') + '\x0F' + '\0' + std::string(15 * 128, '\xFF');
    // Also cut from a longer one, padded, or with tags
    for (const std::string& sFile : { s, s.substr(50), std::string(3000, '\0') + s, sPicture + s + sPicture + s }) {
        CAPTURE(sFile.size());
        file.SetContent(sFile);
        CAudioFileIO io(file.m_Ref, 0);
        // Just the last of the four files is that long: it holds the sound twice.
        const long lFrames = sFile.size() > 2 * s.size() ? 2 * kFrames : kFrames;
        CHECK(io.GetNumFrames() >= lFrames);
        // Encoders add some silence at the ends, so up to 8 frames of 1152 samples are allowed.
        CHECK(io.GetNumFrames() < lFrames + 8 * 1152);
        float a[1000] = {};
        CHECK(io.Read(a, lFrames - 1000, 1000) == 0);
        CHECK(Largest(0, 1000, [&](size_t i) { return a[i]; }) > 0.1f);
    }
}

TEST_CASE("Sound files: more than 4 GB")
{
    const std::vector<float> vFrames = Frames(100);
    // At 8 bytes a frame this lies at 4.8 GB, beyond what 32 bits can count.
    const long lFar = 600000000; // the file has a hole, so it takes no room
    TFile file("huge");
    CAudioFileIO io;
    REQUIRE(io.CreateAndOpen(file.m_Ref, 0, 2, 32, 48000, kAudioFileTypeWave) == 0);
    CHECK(io.Write(vFrames.data(), 0, 100) == 0);
    CHECK(io.Write(vFrames.data(), lFar, 100) == 0);
    CHECK(io.AddChunk(FourCC("odd "), "abc", 3, true) == 0);
    REQUIRE(io.Close() == 0);
    REQUIRE(io.Open(file.m_Ref, 0) == 0);
    CHECK(io.GetNumFrames() == lFar + 100);
    CHECK(io.AddChunk(FourCC("new "), "behind", 6, true) == 0);
    CHECK(Find(file.m_Ref, FourCC("odd ")) == "abc");
    CHECK(Find(file.m_Ref, FourCC("new ")) == "behind");
    std::vector<float> v(200);
    CHECK(io.Read(v.data(), lFar, 100) == 0);
    CHECK(v == vFrames);
    long long llFrames = 1;
    // There is no memory for the mono buffer, so the caller gets null and a count of 0 in place of
    // the 1 set before.
    SimulateLowMemory(true);
    CHECK(io.CreateMonoBuffer(llFrames, 0, 0) == nullptr);
    SimulateLowMemory(false);
    CHECK(llFrames == 0);

    // A new file takes the old one's place when Close succeeds. Here it fails, so the wave file
    // must still open at its full length.
    REQUIRE(io.CreateAndOpen(file.m_Ref, 0, 2, 32, 48000, kAudioFileTypeAIFC) == 0);
    io.Write(vFrames.data(), lFar, 100);
    CHECK(io.Close() != 0);             // its lengths end at 4 GB
    CHECK(io.Open(file.m_Ref, 0) == 0); // the old file stands
    CHECK(io.GetNumFrames() == lFar + 100);
}

TEST_CASE("Sound files: what is no number or absurd is silence, and a full disk is told")
{
    TFile file("nan");
    CAudioFileIO io;
    io.CreateAndOpen(file.m_Ref, 0, 1, 32, 48000, kAudioFileTypeWave);
    // NaN, the infinity and -1e30 become 0. 2 and -32768 are kept, since 32-bit samples may lie
    // beyond full scale.
    const float aIn[] = { 0.5f, NAN, INFINITY, -1e30f, 2.0f, -32768.0f };
    io.Write(aIn, 0, 6);
    io.Close();
    CHECK(ReadAll(file.m_Ref) == std::vector<float>{ 0.5f, 0.0f, 0.0f, 0.0f, 2.0f, -32768.0f });
    CHECK(io.CreateAndOpen(CFileRef("/dev/full"), 0, 1, 32, 48000, kAudioFileTypeWave) == -34);
}

TEST_CASE("File server: each file is loaded once and stays until its last client has gone")
{
    TFile sound("sample.wav"), moved("moved.wav"), kit("kit.drs"), broken("broken.wav");
    CAudioFileIO io;
    io.CreateAndOpen(sound.m_Ref, 0, 2, 16, 44100, kAudioFileTypeWave);
    io.Write(Frames(100).data(), 0, 100);
    io.Close();
    kit.SetContent("several");
    broken.SetContent("no sound");
    CFileServer server(2);
    const unsigned uA = server.CreateNewClientId(), uB = server.CreateNewClientId();
    // This failure and the next must not use up the server's two places, or the kit and the sound
    // wouldn't both fit.
    CHECK(server.Register(uA, &broken.m_Ref) < 0);
    CHECK(server.Register(uA, &moved.m_Ref) < 0); // not there yet
    CHECK(server.Register(uA, &kit.m_Ref) >= 0);
    CHECK(server.Register(uB, &sound.m_Ref) >= 0);
    CHECK(server.Register(uA, &sound.m_Ref) >= 0);
    std::filesystem::copy_file(sound.m_sPath, moved.m_sPath);
    CHECK(server.Register(uA, &moved.m_Ref) < 0); // full
    const auto vInfo = server.GetFileInfoVector(uA);
    REQUIRE(vInfo.size() == 2);
    CHECK(vInfo[0].data == nullptr);
    CHECK(vInfo[1].frames == 100);
    CHECK(vInfo[1].channels == 2);
    CHECK(std::equal(vInfo[1].data, vInfo[1].data + 200, Frames(100).data()));

    // The loaded sound goes on under its new name, and both clients of it are named. Its data
    // stays at the same address, so a client that plays it isn't disturbed.
    CHECK(server.UpdateAudioFileInfo(moved.m_Ref, sound.m_Ref) == std::vector<unsigned>{ uA, uB });
    server.UnRegister(uA);
    CHECK(server.GetFileInfo(&kit.m_Ref) == nullptr);
    CHECK(server.GetFileInfo(&sound.m_Ref) == nullptr);
    REQUIRE(server.GetFileInfo(&moved.m_Ref) != nullptr);
    CHECK(server.GetFileInfo(&moved.m_Ref)->data == vInfo[1].data);
    server.UnRegister(uB);
    CHECK(server.GetFileInfo(&moved.m_Ref) == nullptr);

    // Edited in another program: who plays the old one keeps it
    REQUIRE(server.Register(uA, &sound.m_Ref) >= 0);
    float const* const pOld = server.GetFileInfo(&sound.m_Ref)->data;
    // The later time tells the server that the file has changed. B gets the sound loaded anew,
    // while A's pointer must stay good.
    std::filesystem::last_write_time(sound.m_sPath,
                                     std::filesystem::file_time_type::clock::now() + std::chrono::seconds(1));
    REQUIRE(server.Register(uB, &sound.m_Ref) >= 0);
    CHECK(server.GetFileInfo(&sound.m_Ref)->data != pOld);
    CHECK(server.GetFileInfoVector(uA)[0].data == pOld);
    CHECK(std::equal(pOld, pOld + 200, Frames(100).data()));
}

TEST_CASE("Sample formats: rounded, held at full scale, in both byte orders")
{
    const float aIn[] = { 0.0f, 0.5f, -0.25f, 1.0f, -1.0f, 2.0f, -2.0f, NAN };
    // A negative size stands for the other byte order, and kind 1 for floating point.
    for (const auto& [iBytes, iKind] : { std::pair(1, 0),
                                         { 2, 0 },
                                         { -2, 0 },
                                         { 3, 0 },
                                         { -3, 0 },
                                         { 4, 0 },
                                         { -4, 0 },
                                         { 4, 1 },
                                         { -4, 1 },
                                         { 8, 1 },
                                         { -8, 1 } }) {
        CAPTURE(iBytes);
        CAPTURE(iKind);
        unsigned char aBytes[16 * 8] = {};
        float aLeft[8], aRight[8];
        GetConvertFloatToN(iBytes, iKind)(aBytes, aIn, 8, aIn, 2);
        GetConvertNToFloat(iBytes, iKind)(aLeft, aBytes, 8, aRight, 2);
        // One step of the integer format: 2^-15 for 2 bytes, so full scale is 32767 / 32768. For 4
        // bytes the step is too small for a float, and 1 - fStep is 1 again.
        const float fStep = iKind ? 0.0f : std::ldexp(1.0f, 1 - 8 * std::abs(iBytes));
        // The NaN at the end is left out, as it equals nothing, not even itself. Integer formats
        // have to make 0 of it.
        for (int i = 0; i < 7; ++i) {
            const float fExpected = iKind ? aIn[i] : std::min(std::max(aIn[i], -1.0f), 1.0f - fStep);
            CHECK(aLeft[i] == fExpected);
            CHECK(aRight[i] == fExpected);
        }
        if (!iKind)
            CHECK(aLeft[7] == 0.0f);
    }
    CHECK_FALSE(bool(GetConvertNToFloat(5, 0)));
    CHECK_FALSE(bool(GetConvertNToFloat(2, 1)));
}
