#include "SoundSource.h"
#include "Errors.h"
#include "platform/AudioContainer.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>
#include <vector>

static constexpr long kPiece = 65536; // frames

template <class T> static T ReadAt(char const* p)
{
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Whether an Ogg file ends within a page. A tag may follow the last page.
static bool IsPageCutOff(std::ifstream& file, uintmax_t uLength)
{
    constexpr uintmax_t kLongest = 65307;
    std::string s(size_t(std::min(uLength, 2 * kLongest)), 0);
    file.seekg(std::streamoff(uLength - s.size())).read(s.data(), std::streamsize(s.size()));
    // The header's last byte is the number of bytes that follow, each of them a length
    const size_t uPage = s.rfind("OggS"), uHead = uPage + 27;
    if (uPage == std::string::npos)
        return false;
    if (uHead > s.size() || uHead + uint8_t(s[uHead - 1]) > s.size())
        return true;
    size_t uEnd = uHead + uint8_t(s[uHead - 1]);
    for (size_t u = uHead, n = uEnd; u < n; ++u)
        uEnd += uint8_t(s[u]);
    const bool bLast = s[uPage + 5] & 4;
    return uEnd > s.size() || (uEnd < s.size() && !bLast);
}

// Whether the samples of a WAV, AIFF or CAF file are incomplete. If only tags are, or a length is wrong, the samples
// are whole.
static bool IsSoundCutOff(std::ifstream& file, uintmax_t uLength)
{
    const auto Read = [&](void* p, int64_t llFrom, int64_t ll) {
        return bool(file.seekg(llFrom).read(static_cast<char*>(p), ll));
    };
    TAudioContainer container;
    container.Parse(Read, int64_t(uLength));
    if (container.m_bWhole || container.m_vChunks.empty())
        return false;
    TAudioContainer::TChunk const& last = container.m_vChunks.back();
    uint32_t uSaid = 0;
    const bool bCountsHeader = // some simple recorders count the header, with or without its first 8 bytes
        container.m_uType == kAudioFileTypeWave && Read(&uSaid, last.m_llHeader + 4, 4) &&
        (uSaid == uLength || uSaid + 8 == uLength);
    return (last.m_uID == FourCC("data") || last.m_uID == FourCC("SSND")) && !bCountsHeader;
}

// Whether a file's sound is cut off; libsndfile wouldn't tell
static bool IsCutOff(const std::string& sPath)
{
    std::error_code error;
    const uintmax_t uLength = std::filesystem::file_size(sPath, error);
    if (error) // a pipe, where opening it again may wait for another writer
        return false;
    std::ifstream file(sPath, std::ios::binary);
    char a[28] = {};
    if (!file.read(a, sizeof a))
        return false;
    const std::string sKind(a, a + 4);
    if (sKind == "RF64" && std::memcmp(a + 12, "ds64", 4) == 0)
        return ReadAt<uint64_t>(a + 20) > uLength;
    if (sKind == "riff") // W64
        return ReadAt<uint64_t>(a + 16) > uLength && int64_t(ReadAt<uint64_t>(a + 16)) > 0;
    if (sKind == "OggS")
        return IsPageCutOff(file, uLength);
    if (sKind == "caff")
        return IsSoundCutOff(file, uLength);
    const auto Big = [&](int i) { return uint64_t(__builtin_bswap32(ReadAt<uint32_t>(a + i))); };
    const uint64_t uSaid = sKind == "RIFF"   ? ReadAt<uint32_t>(a + 4)
                           : sKind == "FORM" ? Big(4)
                           : sKind == ".snd" ? Big(4) + Big(8)
                                             : 0;
    // Programs that write streams leave at least this length
    const uint64_t uStream = sKind == "FORM" ? 0x7F000000 : 0x7FFF0000;
    return uSaid > uLength && uSaid < uStream && (sKind == ".snd" || IsSoundCutOff(file, uLength));
}

void CheckLength(const std::string& sPath, const std::string& sName)
{
    if (IsCutOff(sPath))
        throw TFailure("can't read " + sName + " to its end: it is cut off");
}

static void CheckSamples(float const* pSamples, size_t uCount, const std::string& sName)
{
    constexpr float kLoudest = 1e10f; // the squares of much larger samples are infinite
    if (!std::all_of(pSamples, pSamples + uCount, [](float f) { return std::abs(f) < kLoudest; }))
        throw TFailure(sName + " is damaged: it holds samples that are no numbers, or far too large");
}

CSoundSource::CSoundSource(const std::string& sPath)
{
    m_pFile.reset(sf_open(sPath.c_str(), SFM_READ, &m_Info));
    if (!m_pFile)
        return;
    m_Channels = CFileChannels(m_pFile.get(), m_Info);
    std::error_code error;
    // Programs that write streams leave a length of about 2 or 4 GB, or much more
    if (!std::filesystem::is_regular_file(sPath, error)) {
        const double dBytes = double(m_Info.frames) / m_Info.samplerate * sf_current_byterate(m_pFile.get());
        const auto IsNear = [=](double d) { return std::abs(dBytes - d) < 0x10000; };
        if (IsNear(0x7F000000) || IsNear(0x80000000) || IsNear(0x100000000))
            m_llMost = std::exchange(m_Info.frames, SF_COUNT_MAX);
        else if (dBytes > 0x1p60)
            m_Info.frames = SF_COUNT_MAX;
    } else if (IsMP3()) {
        auto pFrames = std::make_unique<CMP3Frames>(sPath.c_str());
        if (SNDFILE* const pFile = pFrames->AreCounted() ? nullptr : pFrames->Open(m_Info)) {
            m_pFile.reset(pFile);
            m_pFrames = std::move(pFrames);
        } else if (!pFrames->AreCounted()) {
            m_Info.frames = SF_COUNT_MAX; // libsndfile guesses it from the file's length, which may include a picture
        }
    }
}

long CSoundSource::Read(float* pTo, long lFrames, const std::string& sName)
{
    constexpr long kMP3Piece = 64;              // an error loses everything that is read in the same call
    constexpr sf_count_t kMP3Margin = 3 * 1152; // MP3 files may count frames without sound
    constexpr sf_count_t kMargin = 64;          // other files may count their header
    long lDone = 0;
    bool bError = false;
    for (long n = 1; n > 0 && lDone < lFrames; lDone += n) {
        const long lPiece = IsMP3() ? std::min(kMP3Piece, lFrames - lDone) : lFrames - lDone;
        n = std::max(long(sf_readf_float(m_pFile.get(), pTo + lDone * m_Info.channels, lPiece)), 0L);
        bError = bError || sf_error(m_pFile.get()) != SF_ERR_NO_ERROR;
    }
    m_Channels.Arrange(pTo, lDone);
    m_llRead += lDone;
    if (lDone < lFrames) {
        const bool bWhole = KnowsLength() ? m_llRead + (IsMP3() ? kMP3Margin : kMargin) >= m_Info.frames : !bError;
        if (!bWhole || (m_pFrames && !m_pFrames->AreWhole()))
            throw TFailure("can't read " + sName + " to its end: it is damaged there, or cut off");
        if (m_llRead == m_llMost)
            throw TFailure("can't read " + sName +
                           " to its end: without its length a pipe's WAV or AIFF file ends at 2 or 4 GB");
    }
    CheckSamples(pTo, size_t(lDone * m_Info.channels), sName);
    return lDone;
}

bool CSoundSource::Rewind()
{
    m_llRead = 0;
    return sf_seek(m_pFile.get(), 0, SEEK_SET) == 0;
}

bool CheckSound(const std::string& sPath, const std::string& sName, std::ostream* pCopy)
{
    CheckLength(sPath, sName);
    CSoundSource source(sPath);
    if (!source.Get())
        return true; // the library may still be able to read it
    const SF_INFO& info = source.Info();
    const auto WriteHeader = [&](long long llFrames) {
        if (pCopy)
            pCopy->seekp(0) << MakeAudioHeader(kAudioFileTypeWave, { info.samplerate, info.channels, 32, true },
                                               llFrames, 0);
    };
    WriteHeader(0);
    std::vector<float> vPiece(size_t(info.channels) * kPiece);
    long long llFrames = 0;
    while (const long n = source.Read(vPiece.data(), kPiece, sName)) {
        if (pCopy)
            pCopy->write(reinterpret_cast<char const*>(vPiece.data()), std::streamsize(4) * n * info.channels);
        llFrames += n;
    }
    WriteHeader(llFrames);
    return source.KnowsLength() && info.seekable;
}
