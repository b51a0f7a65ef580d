/*
 * Hands out a sound file's frames by channel, in blocks of whatever size is asked for, and writes
 * such blocks as interleaved 32-bit float WAV or RF64. The reader holds one piece of up to 65536
 * frames, first filled by its constructor; Read copies from it and refills it once it is used up.
 * The writer gathers at least that much before it measures the peak and passes the samples on. Its
 * header goes out first with the expected length, and Finish, the last call, replaces it if the
 * length differs and the output can go back.
 */
#include "SoundFile.h"
#include "Errors.h"
#include <algorithm>
#include <cmath>
#include <filesystem>

static constexpr long kPiece = 65536; // frames

CSoundReader::CSoundReader(const std::string& sPath)
    : m_sPath(sPath), m_Source((CheckReadable(InputPath(sPath)), InputPath(sPath)))
{
    const SF_INFO& info = m_Source.Info();
    const std::string sWhyNot = m_Source.Get() ? "" : sf_strerror(nullptr);
    const int iKind = info.format & SF_FORMAT_TYPEMASK;
    // From a pipe, libsndfile loses the beginning of these formats' sound, or all of it
    const bool bFilesOnly =
        iKind == SF_FORMAT_CAF || iKind == SF_FORMAT_RF64 || sWhyNot.find("flac") != std::string::npos;
    // A FLAC that can't be opened is known only by libsndfile's error text, so this test comes
    // before the general one, which would report just that text.
    if (std::error_code error; bFilesOnly && !std::filesystem::is_regular_file(InputPath(sPath), error))
        throw TFailure("can't read " + sPath + ": FLAC, CAF and RF64 files can't come through a pipe");
    if (!m_Source.Get())
        throw TFailure("can't read " + sPath + ": " + sWhyNot);
    if (info.samplerate < 8000 || info.samplerate > 384000)
        throw TFailure(sPath + " has a sample rate of " + std::to_string(info.samplerate) +
                       " Hz; it takes 8000 to 384000");
    CheckLength(InputPath(sPath), sPath);
    m_vChannels.assign(size_t(info.channels), std::vector<float>(kPiece));
    m_vSpeakers = SpeakersOf(m_Source.Speakers());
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
    m_bSilent = m_bSilent && std::all_of(m_vInterleaved.data(), m_vInterleaved.data() + uChannels * size_t(m_lEnd),
                                         [](float f) { return f == 0.0f; });
    for (size_t c = 0; c < uChannels; ++c)
        for (size_t i = 0; i < size_t(m_lEnd); ++i)
            m_vChannels[c][i] = m_vInterleaved[i * uChannels + size_t(m_vOrder[c])];
}

// The constructor has already read a piece, so its channels are moved here, and m_vOrder takes
// care of the later ones. A second call would move channels that are already arranged.
void CSoundReader::ArrangeFor(TAudioBusFormat eLayout)
{
    const std::vector<std::vector<float>> vBefore = m_vChannels;
    const std::vector<long> vOrder = ChannelsFor(eLayout, m_vSpeakers, Channels());
    for (size_t c = 0; c < vOrder.size(); ++c)
        m_vChannels[c] = vBefore[size_t(vOrder[c])];
    m_vOrder = vOrder;
}

// With a full piece waiting and enough sound behind it, a request for 70000 frames copies 65536,
// refills and copies 4464 more. Only a Fill that brings nothing ends the loop early.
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
        // Files hold channels in ascending order of their speakers. If our three channels had
        // speakers 1, 4 and 2, m_vOrder would become 0, 2, 1.
        std::sort(m_vOrder.begin(), m_vOrder.end(),
                  [&](long a, long b) { return vSpeakers[size_t(a)] < vSpeakers[size_t(b)]; });
    }
    WriteHeader(m_uExpected);
}

// Has the same length at each call, 94 bytes or 116 with a channel mask, so that a second header
// fits exactly over the first. Stereo fits 32-bit lengths up to 536870900 frames: 8 bytes each and
// the header make 4294967294.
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
    s += bLong ? "WAVEds64" : "WAVEJUNK"; // leaves room for long lengths, in case they are needed at the end
    Put(uint32_t(28));
    // The conditional makes the zeros 64 bits wide too: three values and the 32-bit one after them
    // fill the 28 bytes.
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
    Put(uint16_t(m_uSpeakers ? 22 : 0)); // number of bytes that follow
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

void CSoundWriter::FillUp()
{
    if (m_File.CanGoBack() || m_uFrames >= m_uExpected)
        return;
    // resize appends zeros, which Finish still has to flush. If a pipe was promised 1000 stereo
    // frames and got 900, this adds 200 samples.
    m_vInterleaved.resize(m_vInterleaved.size() + m_uChannels * (m_uExpected - m_uFrames));
    m_uFrames = m_uExpected;
}

void CSoundWriter::Finish()
{
    // Samples still waiting belong at the end, so they go out before GoBack moves to the start.
    Flush();
    if (m_uFrames != m_uExpected && m_File.CanGoBack()) {
        m_File.GoBack();
        WriteHeader(m_uFrames);
    }
    m_File.Finish();
    // Silence gives minus infinity here and so no message; a peak of 2 gives 6.0 dB.
    const float fAbove = 20.0f * std::log10(m_fPeak);
    if (fAbove >= 0.05f) // less would be printed as 0.0
        std::fprintf(stderr, "vxhost: %s is up to %.1f dB above full scale; players clip that\n", m_sPath.c_str(),
                     double(fAbove));
}
