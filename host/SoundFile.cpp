#include "SoundFile.h"
#include "Arguments.h"
#include "Errors.h"
#include "platform/AudioContainer.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

static constexpr long kPiece = 65536; // frames

template <class T> static T ReadAt(char const* p)
{
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Whether the last page of an Ogg file lacks its end, or isn't the last one that there was. Behind that may lie a tag.
static bool IsPageCutOff(std::ifstream& file, uintmax_t uLength)
{
    constexpr uintmax_t kLongest = 65307;
    std::string s(size_t(std::min(uLength, 2 * kLongest)), 0);
    file.seekg(std::streamoff(uLength - s.size())).read(s.data(), std::streamsize(s.size()));
    const size_t uPage = s.rfind("OggS"), uHead = uPage + 27; // its last byte counts those that follow, each a length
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

// Whether the samples of a WAV, AIFF or CAF file lack their end. Where only tags do, or a wrong length is told, they
// are whole.
static bool IsSoundCutOff(std::ifstream& file, uintmax_t uLength)
{
    const auto Read = [&](void* p, int64_t llFrom, int64_t ll) {
        return bool(file.seekg(llFrom).read(static_cast<char*>(p), ll));
    };
    TAudioContainer container;
    container.Parse(Read, int64_t(uLength));
    const uint32_t uLast = container.m_vChunks.empty() ? 0 : container.m_vChunks.back().m_uID;
    return !container.m_bWhole && (uLast == FourCC("data") || uLast == FourCC("SSND"));
}

// Whether a file is shorter than it says; libsndfile takes what is there
static bool IsCutOff(const std::string& sPath)
{
    std::error_code error;
    const uintmax_t uLength = std::filesystem::file_size(sPath, error); // pipes have none
    std::ifstream file(sPath, std::ios::binary);
    char a[28] = {};
    if (error || !file.read(a, sizeof a))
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
    return uSaid > uLength && uSaid < 0x7FFF0000 && // streams' writers leave more
           (sKind == ".snd" || IsSoundCutOff(file, uLength));
}

static void CheckLength(const std::string& sPath, const std::string& sName)
{
    if (IsCutOff(sPath))
        throw TFailure("can't read " + sName + " to its end: it is cut off");
}

static void CheckSamples(float const* pSamples, size_t uCount, const std::string& sName)
{
    constexpr float kLoudest = 1e10f; // the square of what is far beyond that is no number any more
    if (!std::all_of(pSamples, pSamples + uCount, [](float f) { return std::abs(f) < kLoudest; }))
        throw TFailure(sName + " is damaged: it holds samples that are no numbers, or far too large");
}

// ---- What libsndfile reads

CSoundSource::CSoundSource(const std::string& sPath) : m_sPath(sPath) { Open(); }

void CSoundSource::Open()
{
    m_pFile.reset(sf_open(m_sPath.c_str(), SFM_READ, &m_Info));
    if (!m_pFile)
        return;
    std::error_code error;
    if (!std::filesystem::is_regular_file(m_sPath, error)) { // streams' writers leave 2 or 4 GB, or still more
        const double dBytes = double(m_Info.frames) / m_Info.samplerate * sf_current_byterate(m_pFile.get());
        if ((dBytes > 0x7FFF0000 && dBytes < 0x80010000) || (dBytes > 0xFFFF0000 && dBytes < 0x100000000))
            m_llMost = std::exchange(m_Info.frames, SF_COUNT_MAX);
        else if (dBytes > 0x1p60)
            m_Info.frames = SF_COUNT_MAX;
    } else if (IsMP3()) {
        OpenMP3();
    }
}

// As if the file went on for ever, or nobody knew how far
template <bool t_bEndless> static sf_count_t Seek(sf_count_t ll, int iFrom, void* p)
{
    constexpr sf_count_t kFar = sf_count_t(1) << 40;
    FILE* const pFile = static_cast<FILE*>(p);
    if ((iFrom == SEEK_END && !t_bEndless) || fseeko(pFile, ll, iFrom) != 0)
        return -1;
    return ftello(pFile) + (iFrom == SEEK_END ? kFar : 0);
}

// Not all count their frames. libsndfile then guesses from the file's length, and reads no further than that.
void CSoundSource::OpenMP3()
{
    std::unique_ptr<FILE, int (*)(FILE*)> pBytes(std::fopen(m_sPath.c_str(), "rb"), std::fclose);
    if (!pBytes)
        return;
    SF_VIRTUAL_IO io = {};
    io.get_filelen = [](void*) { return SF_COUNT_MAX; };
    io.read = [](void* pTo, sf_count_t ll, void* p) {
        return sf_count_t(std::fread(pTo, 1, size_t(ll), static_cast<FILE*>(p)));
    };
    io.write = [](void const*, sf_count_t, void*) { return sf_count_t(0); };
    io.tell = [](void* p) { return sf_count_t(ftello(static_cast<FILE*>(p))); };
    const auto Open = [&](sf_count_t (*pfnSeek)(sf_count_t, int, void*), SF_INFO& info) {
        std::rewind(pBytes.get());
        io.seek = pfnSeek;
        return TFile(sf_open_virtual(&io, SFM_READ, &info, pBytes.get()), sf_close);
    };
    SF_INFO info = {};
    if (Open(Seek<false>, info) && info.frames == m_Info.frames) // it has counted them
        return;
    m_Info.frames = SF_COUNT_MAX;
    info = {};
    if (TFile pFile = Open(Seek<true>, info)) {
        m_pFile = std::move(pFile);
        m_pBytes = std::move(pBytes);
    }
}

long CSoundSource::Read(float* pTo, long lFrames, const std::string& sName)
{
    constexpr long kMP3Piece = 64;              // an error takes all with it that is asked for at once
    constexpr sf_count_t kMP3Margin = 3 * 1152; // they may count what holds no sound
    constexpr sf_count_t kMargin = 64;          // others may count their header
    constexpr uintmax_t kMostBehind = 16384;    // bytes of padding or odd tags
    long lDone = 0;
    bool bError = false;
    for (long n = 1; n > 0 && lDone < lFrames; lDone += n) {
        const long lPiece = IsMP3() ? std::min(kMP3Piece, lFrames - lDone) : lFrames - lDone;
        n = std::max(long(sf_readf_float(m_pFile.get(), pTo + lDone * m_Info.channels, lPiece)), 0L);
        bError = bError || sf_error(m_pFile.get()) != SF_ERR_NO_ERROR;
    }
    m_llRead += lDone;
    if (lDone < lFrames) {
        std::error_code error;
        const bool bWhole =
            m_pBytes ? uintmax_t(ftello(m_pBytes.get())) + kMostBehind >= std::filesystem::file_size(m_sPath, error)
            : KnowsLength() ? m_llRead + (IsMP3() ? kMP3Margin : kMargin) >= m_Info.frames
                            : !bError;
        if (!bWhole)
            throw TFailure("can't read " + sName + " to its end: it is damaged there, or cut off");
        if (m_llRead == m_llMost)
            throw TFailure("can't read " + sName +
                           " to its end: without its length a pipe's WAV file ends at 2 or 4 GB");
    }
    CheckSamples(pTo, size_t(lDone * m_Info.channels), sName);
    return lDone;
}

bool CSoundSource::Rewind()
{
    m_llRead = 0;
    if (!m_pBytes)
        return sf_seek(m_pFile.get(), 0, SEEK_SET) == 0;
    Open();
    return m_pFile != nullptr;
}

bool CheckSound(const std::string& sPath, const std::string& sName, std::ostream* pCopy)
{
    CheckLength(sPath, sName);
    CSoundSource source(sPath);
    if (!source.Get())
        return true; // the library may read it all the same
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

CSoundReader::CSoundReader(const std::string& sPath)
    : m_sPath(sPath), m_Source((CheckReadable(InputPath(sPath)), InputPath(sPath)))
{
    const SF_INFO& info = m_Source.Info();
    const std::string sWhyNot = m_Source.Get() ? "" : sf_strerror(nullptr);
    const int iKind = info.format & SF_FORMAT_TYPEMASK;
    // Of a pipe, libsndfile misses the beginning of their sound, or all of it
    const bool bFilesOnly =
        iKind == SF_FORMAT_CAF || iKind == SF_FORMAT_RF64 || sWhyNot.find("flac") != std::string::npos;
    if (std::error_code error; bFilesOnly && !std::filesystem::is_regular_file(InputPath(sPath), error))
        throw TFailure("can't read " + sPath + ": FLAC, CAF and RF64 files can't come through a pipe");
    if (!m_Source.Get())
        throw TFailure("can't read " + sPath + ": " + sWhyNot);
    if (info.samplerate < 8000 || info.samplerate > 384000)
        throw TFailure(sPath + " has a sample rate of " + std::to_string(info.samplerate) +
                       " Hz; it takes 8000 to 384000");
    CheckLength(InputPath(sPath), sPath);
    m_vChannels.assign(size_t(info.channels), std::vector<float>(kPiece));
    m_vSpeakers = SpeakersOf(m_Source.Get(), info.channels);
    m_vOrder = ChannelsFor(0, {}, info.channels);
    m_vInterleaved.resize(size_t(info.channels) * kPiece);
    Fill();
    if (m_lEnd == 0)
        throw TFailure(sPath + " holds no sound");
}

void CSoundReader::Fill()
{
    m_lNext = 0;
    m_lEnd = m_Source.Read(m_vInterleaved.data(), kPiece, m_sPath);
    const size_t uChannels = m_vChannels.size();
    for (size_t c = 0; c < uChannels; ++c)
        for (size_t i = 0; i < size_t(m_lEnd); ++i)
            m_vChannels[c][i] = m_vInterleaved[i * uChannels + size_t(m_vOrder[c])];
}

void CSoundReader::ArrangeFor(TAudioBusFormat eLayout)
{
    const std::vector<std::vector<float>> vBefore = m_vChannels;
    const std::vector<long> vOrder = ChannelsFor(eLayout, m_vSpeakers, Channels());
    for (size_t c = 0; c < vOrder.size(); ++c)
        m_vChannels[c] = vBefore[size_t(vOrder[c])];
    m_vOrder = vOrder;
}

long CSoundReader::Read(float* const* ppTo, long lChannels, long lFrames)
{
    long lDone = 0;
    while (lDone < lFrames) {
        if (m_lNext == m_lEnd)
            Fill();
        const long n = std::min(lFrames - lDone, m_lEnd - m_lNext);
        if (n == 0)
            break;
        for (long c = 0; c < lChannels; ++c)
            std::copy_n(m_vChannels[size_t(std::min(c, Channels() - 1))].data() + m_lNext, n, ppTo[c] + lDone);
        m_lNext += n;
        lDone += n;
    }
    for (long c = 0; c < lChannels; ++c)
        std::fill(ppTo[c] + lDone, ppTo[c] + lFrames, 0.0f);
    return lDone;
}

void CSoundReader::Rewind()
{
    if (!m_Source.Rewind())
        throw TFailure("can't read " + m_sPath + " a second time");
    m_lNext = m_lEnd = 0;
}

CSoundWriter::CSoundWriter(const std::string& sPath, double dRate, long lChannels, long lFrames,
                           TAudioBusFormat eLayout)
    : m_File(sPath), m_dRate(dRate), m_uChannels(uint64_t(lChannels)), m_uExpected(uint64_t(lFrames)),
      m_vOrder(ChannelsFor(0, {}, lChannels)), m_sPath(sPath)
{
    if (const std::vector<unsigned> vSpeakers = FileSpeakersFor(eLayout);
        lChannels > 2 && vSpeakers.size() == m_uChannels) {
        m_uSpeakers = MaskOf(vSpeakers);
        std::sort(m_vOrder.begin(), m_vOrder.end(),
                  [&](long a, long b) { return vSpeakers[size_t(a)] < vSpeakers[size_t(b)]; });
    }
    WriteHeader(m_uExpected);
}

void CSoundWriter::WriteHeader(uint64_t uFrames)
{
    const uint64_t uBytes = 4 * m_uChannels * uFrames;
    const uint64_t kHeader = m_uSpeakers ? 116 : 94;
    const bool bUnknown = uFrames == 0 && !m_File.CanGoBack(), bTooLong = uBytes + kHeader > 0xFFFFFFFF;
    const bool bLong = bTooLong && !m_File.IsPipe();
    const auto Short = [=](uint64_t u) { return bUnknown || bTooLong ? 0xFFFFFFFF : uint32_t(u); };
    std::string s;
    const auto Put = [&](auto value) { s.append(reinterpret_cast<char const*>(&value), sizeof value); };
    s += bLong ? "RF64" : "RIFF";
    Put(Short(uBytes + kHeader - 8));
    s += bLong ? "WAVEds64" : "WAVEJUNK"; // room for the long lengths, should they be needed in the end
    Put(uint32_t(28));
    for (uint64_t u : { uBytes + kHeader - 8, uBytes, uFrames })
        Put(bLong ? u : 0);
    Put(uint32_t(0));
    s += "fmt ";
    constexpr uint16_t kFloat = 3, kExtended = 0xFFFE;
    Put(uint32_t(m_uSpeakers ? 40 : 18));
    Put(m_uSpeakers ? kExtended : kFloat);
    Put(uint16_t(m_uChannels));
    Put(uint32_t(m_dRate));
    Put(uint32_t(m_dRate) * uint32_t(4 * m_uChannels));
    Put(uint16_t(4 * m_uChannels));
    Put(uint16_t(32));
    Put(uint16_t(m_uSpeakers ? 22 : 0)); // bytes that follow
    if (m_uSpeakers) {
        Put(uint16_t(32));
        Put(m_uSpeakers);
        Put(kFloat);
        s.append("\0\0\0\0\x10\0\x80\0\0\xAA\0\x38\x9B\x71", 14);
    }
    s += "fact";
    Put(uint32_t(4));
    Put(Short(uFrames));
    s += "data";
    Put(Short(uBytes));
    m_File.Write(s.data(), s.size());
}

void CSoundWriter::Write(float const* const* ppFrom, long lFrames)
{
    for (long i = 0; i < lFrames; ++i)
        for (uint64_t c = 0; c < m_uChannels; ++c)
            m_vInterleaved.push_back(ppFrom[m_vOrder[c]][i]);
    m_uFrames += uint64_t(lFrames);
    if (m_vInterleaved.size() >= m_uChannels * kPiece)
        Flush();
}

void CSoundWriter::Flush()
{
    for (const float f : m_vInterleaved)
        m_fPeak = std::max(m_fPeak, std::abs(f));
    m_File.Write(m_vInterleaved.data(), 4 * m_vInterleaved.size());
    m_vInterleaved.clear();
}

void CSoundWriter::Finish()
{
    Flush();
    if (m_uFrames != m_uExpected && m_File.CanGoBack()) {
        m_File.GoBack();
        WriteHeader(m_uFrames);
    }
    m_File.Finish();
    const float fAbove = 20.0f * std::log10(m_fPeak);
    if (fAbove >= 0.05f) // less would be told as 0.0
        std::fprintf(stderr, "vxhost: %s is up to %.1f dB above full scale; players clip that\n", m_sPath.c_str(),
                     double(fAbove));
}
