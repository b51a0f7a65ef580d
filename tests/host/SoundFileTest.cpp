/*
 * Starts vxhost as a child process on sound files that libsndfile writes or that are patched byte
 * by byte, and judges it by its exit status, its error text and the size or samples of its output.
 * Run builds a shell line, whose second argument can set a variable or feed a pipe. Each Run
 * replaces out.txt and err.txt, so a test reads or renames them before the next one.
 */
#include "host/TemporaryFolder.h"
#include "platform/AudioFileIO.h"
#include <doctest/doctest.h>
#include <sndfile.h>
#include <algorithm>
#include <cmath>
#include <cstdlib>

static constexpr long kFrames = 4 * 44100;

// Stereo: a second of noise, then silence
static void WriteSound(const TFolder& folder, const std::string& sName, int iFormat)
{
    SF_INFO info = {};
    info.samplerate = 44100;
    info.channels = 2;
    info.format = iFormat;
    SNDFILE* const pFile = sf_open((folder.m_Path / sName).c_str(), SFM_WRITE, &info);
    REQUIRE(pFile);
    int iVariable = SF_BITRATE_MODE_VARIABLE;
    sf_command(pFile, SFC_SET_BITRATE_MODE, &iVariable, sizeof iVariable); // for MP3
    std::vector<float> v(2 * kFrames);
    for (size_t i = 0; i < 2 * 44100; ++i)
        v[i] = 0.5f * float(std::rand()) / float(RAND_MAX);
    sf_writef_float(pFile, v.data(), kFrames);
    sf_close(pFile);
}

TEST_CASE("vxhost reads whole recordings to their end, and refuses damaged ones")
{
    const TFolder folder;
    const auto Put = [&](const std::string& sName, const std::string& s) {
        std::ofstream(folder.m_Path / sName, std::ios::binary) << s;
    };
    // Two float channels take 8 bytes a frame after a header of 94 bytes: 176400 * 8 + 94 =
    // 1411294 bytes give 176400. It measures whatever out.wav lies there, so call it only after a
    // Run that succeeded.
    const auto Frames = [&] { return (long(fs::file_size(folder.m_Path / "out.wav")) - 94) / 8; };
    const struct
    {
        char const* m_pName;
        int m_iFormat;
        bool m_bPacked; // of samples nobody can tell that they are damaged
    } aCases[] = {
        { "a.wav", SF_FORMAT_WAV | SF_FORMAT_PCM_16, false },
        { "a.aiff", SF_FORMAT_AIFF | SF_FORMAT_PCM_24, false },
        { "a.caf", SF_FORMAT_CAF | SF_FORMAT_PCM_16, false },
        { "a.w64", SF_FORMAT_W64 | SF_FORMAT_FLOAT, false },
        { "a.au", SF_FORMAT_AU | SF_FORMAT_PCM_16, false },
        { "a.flac", SF_FORMAT_FLAC | SF_FORMAT_PCM_16, true },
        { "a.ogg", SF_FORMAT_OGG | SF_FORMAT_VORBIS, true },
        { "a.mp3", SF_FORMAT_MPEG | SF_FORMAT_MPEG_LAYER_III, true },
    };
    const std::string asCommands[] = { "render $F out.wav --plugin Gain", "stretch $F out.wav --ratio 1 --type 2" };
    for (auto const& c : aCases) {
        CAPTURE(std::string(c.m_pName));
        WriteSound(folder, c.m_pName, c.m_iFormat);
        const std::string sWhole = folder.Read(c.m_pName), sEnd = fs::path(c.m_pName).extension();
        Put("half" + sEnd, sWhole.substr(0, sWhole.size() / 2));
        std::string sHole = sWhole;
        // The zeros cover an eighth of the file from its middle on. Length and header stay right,
        // so only packed data that no longer decodes can give the damage away.
        std::fill_n(sHole.begin() + long(sHole.size()) / 2, sHole.size() / 8, '\0');
        Put("hole" + sEnd, sHole);
        for (const std::string& s : asCommands) {
            CAPTURE(s);
            // The semicolon makes F a shell variable before $F is expanded. As a mere prefix of
            // the command it would come too late.
            CHECK(folder.Run(s, "F=" + std::string(c.m_pName) + ";") == 0);
            CHECK(Frames() == kFrames);
            CHECK(folder.Run(s, "F=half" + sEnd + ";") == 1);
            CHECK(folder.Run(s, "F=hole" + sEnd + ";") == int(c.m_bPacked));
        }
    }
    // They don't tell their length
    std::string sMP3 = folder.Read("a.mp3"), sFLAC = folder.Read("a.flac");
    // find gives npos, the greatest value, for a name that is absent, so min picks the one that is
    // there. With neither, the REQUIRE ends the test.
    const size_t uTag = std::min(sMP3.find("Xing"), sMP3.find("Info"));
    REQUIRE(uTag < 1000);
    // Four bytes of name and four of flags precede the big-endian count of frames, so its lowest
    // byte is at 11. The tag now promises one frame too many.
    ++sMP3[uTag + 11];
    Put("counted.mp3", sMP3);
    std::fill_n(sMP3.begin() + long(uTag), 150, '\0'); // now a frame of silence
    // Three letters and 125 blanks make the 128 bytes of an ID3v1 tag, which follows the last
    // frame and isn't sound.
    Put("streamed.mp3", sMP3 + "TAG" + std::string(125, ' '));
    Put("padded.mp3", std::string(3000, '\0') + sMP3);
    Put("zeros.mp3", sMP3.substr(0, sMP3.size() / 4) + std::string(50000, '\0')); // a download that has ended early
    const std::string sFormat("fmt \x1E\0\0\0\x55\0\2\0\x44\xAC\0\0\x80\x3E\0\0\1\0\0\0\x0C\0\1\0\2\0\0\0\0\4\1\0\0\0",
                              38);
    // After the RIFF length come WAVE with 4 bytes, the format with 38 and the head of the data
    // chunk with 8, together 50.
    const uint32_t uMP3 = uint32_t(sMP3.size()), uRIFF = uMP3 + 50;
    Put("mp3.wav", "RIFF" + std::string(reinterpret_cast<char const*>(&uRIFF), 4) + "WAVE" + sFormat + "data" +
                       std::string(reinterpret_cast<char const*>(&uMP3), 4) + sMP3);
    fs::copy_file(folder.m_Path / "mp3.wav", folder.m_Path / "drawn.wav"); // a plug-in has stored its waveform in it
    const std::string sOverview(0x8000, '\0');
    REQUIRE(CAudioFileIO(CFileRef((folder.m_Path / "drawn.wav").c_str()), 0)
                .AddChunk(FourCC("OVRV"), sOverview.data(), long(sOverview.size()), true) == 0);
    // These are the low 32 bits of the sample count in STREAMINFO. Zero there means that the
    // length is unknown.
    std::fill_n(sFLAC.begin() + 22, 4, '\0');
    Put("streamed.flac", sFLAC);
    std::string sWAV = folder.Read("a.wav");
    sWAV[5] = char(sWAV[5] + 100); // 25 kB more than there are, but not of samples
    Put("miscounted.wav", sWAV);
    sWAV = folder.Read("a.wav");
    // Both lengths, of RIFF and of data, now count a header of 44 bytes too. The data seem 11
    // frames longer than they are, yet the result must have exactly kFrames.
    for (const size_t u : { 4, 40 })
        sWAV[u] = char(sWAV[u] + 44);
    Put("header.wav", sWAV);
    std::string sAIFF = folder.Read("a.aiff");
    for (const size_t u : { size_t(4), sAIFF.find("SSND") + 4 })
        sAIFF.replace(u, 4, std::string("\x7F\0\0\x08", 4)); // as those who don't know it write the length
    // The 8 in the chunk length stands for the two fields ahead of the samples. The frame count
    // must agree with the rest, at 6 bytes for two 24-bit channels, and AIFF wants it big-endian.
    constexpr uint32_t kBytes = 0x7F000000, kPerFrame = 6;
    const uint32_t uFrames = __builtin_bswap32(kBytes / kPerFrame);
    std::memcpy(&sAIFF[sAIFF.find("COMM") + 10], &uFrames, sizeof uFrames);
    Put("streamed.aiff", sAIFF);
    for (const std::string& s : asCommands) {
        // Without the tag nothing tells how much the encoder has added at both ends, so up to four
        // MP3 frames of 1152 samples may come on top.
        for (const std::string sFile : { "streamed.mp3", "mp3.wav", "drawn.wav", "padded.mp3" }) {
            CAPTURE(sFile);
            CHECK(folder.Run(s, "F=" + sFile + ";") == 0);
            CHECK(Frames() >= kFrames);
            CHECK(Frames() < kFrames + 4 * 1152);
        }
        CHECK(folder.Run(s, "F=zeros.mp3;") == 1);
        for (const std::string sFile : { "streamed.flac", "streamed.aiff", "miscounted.wav", "header.wav" }) {
            CAPTURE(sFile);
            CHECK(folder.Run(s, "F=" + sFile + ";") == 0);
            CHECK(Frames() == kFrames);
        }
    }
    CHECK(folder.Run("render - out.wav --plugin Gain", "cat streamed.aiff |") == 0);
    CHECK(Frames() == kFrames);
    REQUIRE(folder.Run("render counted.mp3 - --plugin Gain") == 0);
    // Sound sent to standard output lands in out.txt, which the next Run would empty before cat
    // could read it.
    fs::rename(folder.m_Path / "out.txt", folder.m_Path / "next");
    CHECK(folder.Run("render - out.wav --plugin Gain", "cat next |") == 0);
    CHECK(folder.Run("render - out.wav --plugin Pedalboard", "cat next |") == 0); // heard once
    CHECK(folder.Run("render a.wav out.wav --plugin 'Space Jigsaw' --file half.wav --set 'Load IR=Load IR...'") == 1);
}

TEST_CASE("vxhost refuses what it would misread from a pipe")
{
    const TFolder folder;
    // Each file is refused through the pipe and then accepted by its name, which shows that the
    // pipe is the reason and not the format.
    for (const int iFormat : { SF_FORMAT_FLAC | SF_FORMAT_PCM_16, SF_FORMAT_CAF | SF_FORMAT_PCM_16,
                               SF_FORMAT_RF64 | SF_FORMAT_PCM_24 }) { // that one became noise
        CAPTURE(iFormat);
        WriteSound(folder, "in", iFormat);
        CHECK(folder.Run("render - out.wav --plugin Gain", "cat in |") == 1);
        CHECK(folder.Read("err.txt").find("can't come through a pipe") != std::string::npos);
        CHECK(folder.Run("render in out.wav --plugin Gain") == 0);
    }
}

TEST_CASE("vxhost hands a sound of unknown length from pipe to pipe")
{
    const TFolder folder;
    folder.WriteWav("in.wav", 48000, std::vector<float>(20000, 0.1f));
    std::string s = folder.Read("in.wav");
    for (const std::string& sLength : { std::string("\xFF\xFF\xFF\xFF"), std::string("\0\0\0\x80", 4) }) {
        // WriteWav has a header of 44 bytes, with the RIFF length at 4 and the data length at 40.
        s.replace(4, 4, sLength).replace(40, 4, sLength); // as other programs write them
        std::ofstream(folder.m_Path / "stream", std::ios::binary) << s;
        REQUIRE(folder.Run("render - - --plugin Gain", "cat stream |") == 0);
        fs::rename(folder.m_Path / "out.txt", folder.m_Path / "next");
        CHECK(folder.Read("next").substr(0, 8) == "RIFF\xFF\xFF\xFF\xFF");
        REQUIRE(folder.Run("render - out.wav --plugin Gain", "cat next |") == 0);
        CHECK(folder.Read("out.wav").substr(94) == s.substr(44));
    }
    folder.WriteWav("short.wav", 48000, std::vector<float>(2000, 0.1f)); // so that its writer ends before it is read
    // The timeout turns a host that waits forever into a failed check instead of a test that
    // hangs.
    CHECK(folder.Run("render pipe out.wav --plugin Gain", "mkfifo pipe && (cat short.wav >pipe &) && timeout 9") == 0);
}

// The CRC of Ogg pages: highest bit first, starting from 0, with nothing inverted at the end. A
// single byte 0x01 reaches the top bit after seven shifts, and the eighth gives 0x04C11DB7. The
// page's own checksum field must be zero while it is computed.
static uint32_t ChecksumOf(const std::string& sOggPage)
{
    uint32_t u = 0;
    for (const char c : sOggPage) {
        u ^= uint32_t(uint8_t(c)) << 24;
        for (int i = 0; i < 8; ++i)
            u = u << 1 ^ (u >> 31 ? 0x04C11DB7 : 0);
    }
    return u;
}

TEST_CASE("vxhost finds the centre of surround OGG files, and leaves channels that are for no speakers")
{
    const TFolder folder;
    constexpr long kLength = 48000;
    const struct
    {
        char const* m_pName;
        // m_iPlace is the channel where the tone must come out. Vorbis and Opus family 1 put the
        // centre second, WAV puts it third, so it moves from 1 to 2; family 255 names no speakers,
        // and the tone stays at 1.
        int m_iCoding, m_iFamily, m_iPlace;
    } aCases[] = {
        { "Vorbis", SF_FORMAT_VORBIS, 1, 2 },
        { "Opus", SF_FORMAT_OPUS, 1, 2 },
        { "Opus, no speakers", SF_FORMAT_OPUS, 255, 1 },
    };
    for (auto const& c : aCases) {
        CAPTURE(std::string(c.m_pName));
        SF_INFO info = { 0, 48000, 6, SF_FORMAT_OGG | c.m_iCoding, 0, 0 };
        SNDFILE* const pFile = sf_open((folder.m_Path / "in.ogg").c_str(), SFM_WRITE, &info);
        REQUIRE(pFile);
        std::vector<float> v(6 * kLength);
        for (size_t i = 0; i < kLength; ++i)
            v[6 * i + 1] = 0.5f * std::sin(0.1f * float(i)); // libsndfile writes them as they come
        sf_writef_float(pFile, v.data(), kLength);
        sf_close(pFile);
        if (c.m_iFamily != 1) {
            std::string s = folder.Read("in.ogg");
            // The search starts at 4 to skip the first page's own mark. The family byte is in that
            // page, so its checksum, at 22, must be made anew or the page would be rejected.
            const size_t uSecond = s.find("OggS", 4);
            s[s.find("OpusHead") + 18] = char(c.m_iFamily);
            std::fill_n(s.begin() + 22, 4, '\0');
            const uint32_t u = ChecksumOf(s.substr(0, uSecond));
            std::memcpy(&s[22], &u, sizeof u);
            std::ofstream(folder.m_Path / "in.ogg", std::ios::binary) << s;
        }
        for (char const* pWords :
             { "render in.ogg out.wav --plugin Tuner", "stretch in.ogg out.wav --ratio 1 --type 2" }) {
            CAPTURE(std::string(pWords));
            REQUIRE(folder.Run(pWords) == 0);
            const std::string s = folder.Read("out.wav");
            std::memcpy(v.data(), &s[s.size() - 4 * v.size()], 4 * v.size());
            // The codecs lose precision, so the loudest sample is looked for instead of equal
            // ones; its index modulo 6 is its channel.
            CHECK((std::max_element(v.begin(), v.end()) - v.begin()) % 6 == c.m_iPlace);
        }
    }
}
