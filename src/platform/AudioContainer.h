#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

inline namespace vxdsp {

// Four characters as a number, the first one in the highest byte
constexpr uint32_t FourCC(char const (&a)[5])
{
    return uint32_t((unsigned char)a[0]) << 24 | uint32_t((unsigned char)a[1]) << 16 |
           uint32_t((unsigned char)a[2]) << 8 | uint32_t((unsigned char)a[3]);
}
constexpr uint32_t kAudioFileTypeWave = FourCC("WAVE"), kAudioFileTypeAIFF = FourCC("AIFF"),
                   kAudioFileTypeAIFC = FourCC("AIFC"), kAudioFileTypeNative = FourCC("caff"),
                   kAudioFileTypeResponse = FourCC("SJIR"), kAudioFileTypeMP3 = FourCC("MPG3"),
                   kAudioFileTypeMP4 = FourCC("M4A "), kAudioFileTypeAAC = FourCC("adts");

// How samples lie in a file
struct TPCMFormat
{
    long m_lRate = 0, m_lChannels = 0;
    int m_iBits = 0;
    bool m_bFloat = false, m_bBigEndian = false;
    long BytesPerFrame() const { return m_lChannels * ((m_iBits + 7) / 8); }
};

// The content of a WAVE (RF64 too), AIFF, AIFC or native file: its chunks and, if we can read them, its linear samples.
// All sizes are cut to the file, whatever it claims.
struct TAudioContainer
{
    struct TChunk
    {
        uint32_t m_uID;
        int64_t m_llHeader, m_llBody, m_llSize; // positions in the file; the size is without padding
    };
    using TReader = std::function<bool(void* pTo, int64_t llFrom, int64_t llBytes)>;

    bool Parse(const TReader& read, int64_t llFileSize); // false: none of these containers
    TChunk const* Find(uint32_t uID) const;              // if there are several, the last one
    bool IsLinear() const { return m_Format.m_lChannels > 0; }

    uint32_t m_uType = 0; // kAudioFileType...
    std::vector<TChunk> m_vChunks;
    TPCMFormat m_Format;  // no channels: compressed, or damaged
    bool m_bWhole = true; // false: the size of a chunk was wrong, or the drive failed
    int64_t m_llData = 0, m_llFrames = 0;
    int64_t m_llEnd = 0; // behind the last chunk and its padding, which some files lack

    bool IsBigEndian() const { return m_uType != kAudioFileTypeWave; }
    uint32_t Filler() const { return m_uType == kAudioFileTypeNative ? FourCC("free") : FourCC("JUNK"); }
    int64_t HeaderSize() const { return m_uType == kAudioFileTypeNative ? 12 : 8; }
    int64_t Padded(int64_t llSize) const { return m_uType == kAudioFileTypeNative ? llSize : llSize + (llSize & 1); }
    std::string MakeHeader(uint32_t uID, int64_t llSize) const; // the header of a chunk
};

// The start of a new file up to its first sample, for llFrames frames; WAVE becomes RF64 if 4 GB are not enough
std::string MakeAudioHeader(uint32_t uType, TPCMFormat const& format, int64_t llFrames, int64_t llBytesBehind);
}
