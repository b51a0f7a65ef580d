#include "SoundFile.h"
#include "Arguments.h"
#include "Errors.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>

static constexpr long kPiece = 65536; // frames

template <class T> static T ReadAt(char const* p)
{
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Whether a WAV or AIFF file is shorter than it says. libsndfile takes what is there; a stream's writer leaves a huge
// length.
static bool IsCutOff(const std::string& sPath)
{
    std::error_code error;
    const uintmax_t uLength = std::filesystem::file_size(sPath, error); // pipes have none
    char a[28] = {};
    if (error || !std::ifstream(sPath, std::ios::binary).read(a, sizeof a))
        return false;
    const std::string sKind(a, a + 4);
    if (sKind == "RF64" && std::memcmp(a + 12, "ds64", 4) == 0)
        return ReadAt<uint64_t>(a + 20) > uLength;
    const uint32_t uSaid = sKind == "RIFF"   ? ReadAt<uint32_t>(a + 4)
                           : sKind == "FORM" ? __builtin_bswap32(ReadAt<uint32_t>(a + 4))
                                             : 0;
    return uSaid > uLength && uSaid < 0x7FFF0000;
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

void CheckSound(const std::string& sPath, const std::string& sName)
{
    CheckLength(sPath, sName);
    SF_INFO info = {};
    const std::unique_ptr<SNDFILE, int (*)(SNDFILE*)> pFile(sf_open(sPath.c_str(), SFM_READ, &info), sf_close);
    if (!pFile)
        return; // the library may read it all the same
    std::vector<float> vPiece(size_t(info.channels) * kPiece);
    while (const sf_count_t n = sf_readf_float(pFile.get(), vPiece.data(), kPiece))
        CheckSamples(vPiece.data(), size_t(n * info.channels), sName);
}

CSoundReader::CSoundReader(const std::string& sPath) : m_sPath(InputPath(sPath)), m_pFile(nullptr, sf_close)
{
    CheckReadable(m_sPath);
    SF_INFO info = {};
    m_pFile.reset(sf_open(m_sPath.c_str(), SFM_READ, &info));
    if (!m_pFile)
        throw TFailure("can't read " + sPath + ": " + sf_strerror(nullptr));
    if (info.samplerate < 8000 || info.samplerate > 384000)
        throw TFailure(sPath + " has a sample rate of " + std::to_string(info.samplerate) +
                       " Hz; it takes 8000 to 384000");
    CheckLength(m_sPath, sPath);
    m_dRate = info.samplerate;
    m_lFrames = info.frames;
    m_vChannels.assign(size_t(info.channels), std::vector<float>(kPiece));
    m_vSpeakers = SpeakersOf(m_pFile.get(), info.channels);
    m_vOrder = ChannelsFor(0, {}, info.channels);
    m_vInterleaved.resize(size_t(info.channels) * kPiece);
    Fill();
    if (m_lEnd == 0)
        throw TFailure(sPath + " holds no sound");
}

void CSoundReader::Fill()
{
    m_lNext = 0;
    m_lEnd = long(sf_readf_float(m_pFile.get(), m_vInterleaved.data(), kPiece));
    if (sf_error(m_pFile.get()) != SF_ERR_NO_ERROR)
        throw TFailure("can't read " + m_sPath + " to its end: " + sf_strerror(m_pFile.get()));
    const size_t uChannels = m_vChannels.size();
    CheckSamples(m_vInterleaved.data(), size_t(m_lEnd) * uChannels, m_sPath);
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
    if (sf_seek(m_pFile.get(), 0, SEEK_SET) != 0)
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
    const bool bLong = uBytes + kHeader > 0xFFFFFFFF; // then the 32-bit lengths are all ones
    const auto Short = [=](uint64_t u) { return bLong ? 0xFFFFFFFF : uint32_t(u); };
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
