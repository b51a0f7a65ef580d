/*
 * Finds out where the samples of a WAVE, AIFF, AIFC or native file lie, and builds the start of
 * new files in these formats. Parse pulls bytes through the caller's reader, walks from chunk to
 * chunk and hands a format chunk to the reading function of its container, but stores the
 * resulting format only after the walk, once it has passed the checks. MakeAudioHeader goes the
 * opposite way: it picks a builder by type, and the builders append their numbers through Put. The
 * byte order follows from m_uType, so this has to be set before MakeHeader is called.
 */
#include "platform/AudioContainer.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

static constexpr long kMaxChannels = 64, kMaxChunks = 10000;

namespace {
// Reads numbers of either byte order from a piece of the file
class CFields
{
public:
    // A failed read leaves no bytes at all, so Has then refuses every field and Get answers 0.
    CFields(const TAudioContainer::TReader& read, int64_t llFrom, int64_t llSize, bool bBigEndian)
        : m_sData(size_t(std::clamp<int64_t>(llSize, 0, 4096)), 0), m_bBig(bBigEndian)
    {
        if (!read(m_sData.data(), llFrom, int64_t(m_sData.size())))
            m_sData.clear();
    }
    bool Has(size_t uBytes) const { return m_sData.size() >= uBytes; }
    // Takes the highest byte first in either order; for little endian the index runs backwards.
    // The bytes 44 AC become 0xAC << 8 | 0x44 = 44100. A field that reaches beyond the data gives
    // 0.
    uint64_t Get(size_t uAt, int iBytes) const
    {
        uint64_t u = 0;
        for (int i = 0; i < iBytes && uAt + size_t(iBytes) <= m_sData.size(); ++i)
            u = u << 8 | (unsigned char)m_sData[uAt + size_t(m_bBig ? i : iBytes - 1 - i)];
        return u;
    }
    // Identifiers have their first character highest whatever the byte order, as FourCC builds
    // them, so the two can be compared directly.
    uint32_t ID(size_t uAt) const
    {
        uint32_t u = 0;
        for (size_t i = 0; i < 4 && uAt + 4 <= m_sData.size(); ++i)
            u = u << 8 | (unsigned char)m_sData[uAt + i];
        return u;
    }

private:
    std::string m_sData;
    bool m_bBig;
};
} // namespace

static void ReadWaveFormat(const CFields& fields, TPCMFormat& format)
{
    uint64_t uTag = fields.Get(0, 2);
    if (uTag == 0xFFFE && fields.Has(26)) // an extensible format has its tag further behind
        uTag = fields.Get(24, 2);
    // Tag 1 is integer PCM and 3 is float. With another tag the format stays as it was, and
    // without channels Parse won't accept it.
    if (uTag != 1 && uTag != 3)
        return;
    format = { long(fields.Get(4, 4)), long(fields.Get(2, 2)), int(fields.Get(14, 2)), uTag == 3, false };
    // BytesPerFrame counts packed samples: 2 channels of 24 bits take 6 bytes. A file that states
    // 8 is refused here, one that states 0 is taken as packed.
    if (const uint64_t uFrame = fields.Get(12, 2); uFrame && uFrame != uint64_t(format.BytesPerFrame()))
        format = {}; // there are gaps between samples: unknown
}

// A sample rate in AIFF's format: 80 bits, 64 of them mantissa
static double Extended(const CFields& fields, size_t uAt)
{
    // The mantissa is an integer whose top bit counts as 1.0, hence the 63 besides the bias 16383.
    // For 44100 the exponent is 16398 and the mantissa 44100 << 48; the power of two is then 16398
    // - 16446 = -48, which gives 44100 again.
    return std::ldexp(double(fields.Get(uAt + 2, 8)), int(fields.Get(uAt, 2) & 0x7FFF) - 16383 - 63);
}

static void ReadAIFFFormat(const CFields& fields, bool bAIFC, TPCMFormat& format)
{
    // The range is tested before rounding, because a damaged exponent can give a number that
    // doesn't fit a long. A rate of 0 makes Parse refuse the format.
    const double dRate = Extended(fields, 8);
    format = { dRate >= 1.0 && dRate < 1e7 ? std::lround(dRate) : 0, long(fields.Get(0, 2)), int(fields.Get(6, 2)),
               false, true };
    if (!bAIFC || !fields.Has(22))
        return;
    switch (fields.ID(18)) {
    case FourCC("NONE"):
    case FourCC("twos"):
    case FourCC("in24"):
    case FourCC("in32"): break;
    case FourCC("sowt"): format.m_bBigEndian = false; break;
    // For floats the type decides about the width, whatever the bits field of the chunk says.
    case FourCC("fl32"):
    case FourCC("FL32"):
        format.m_bFloat = true;
        format.m_iBits = 32;
        break;
    case FourCC("fl64"):
    case FourCC("FL64"):
        format.m_bFloat = true;
        format.m_iBits = 64;
        break;
    // Compressed samples: without channels the format counts as not linear.
    default: format.m_lChannels = 0;
    }
}

static void ReadNativeFormat(const CFields& fields, TPCMFormat& format)
{
    const uint64_t uRate = fields.Get(0, 8);
    double dRate;
    std::memcpy(&dRate, &uRate, sizeof dRate);
    // The comparison is negated so that a rate that is not a number fails as well.
    if (fields.ID(8) != FourCC("lpcm") || !(dRate >= 1.0 && dRate < 1e7))
        return;
    const uint64_t uFlags = fields.Get(12, 4);
    // Bit 0 of the flags marks floats, bit 1 little endian, so the byte order is big while bit 1
    // is clear.
    format = { std::lround(dRate), long(fields.Get(24, 4)), int(fields.Get(28, 4)), (uFlags & 1) != 0, !(uFlags & 2) };
    if (const uint64_t uFrame = fields.Get(16, 4); uFrame && uFrame != uint64_t(format.BytesPerFrame()))
        format = {};
}

// False only means that the kind of file isn't known. Damage still gives true, with m_bWhole false
// and the chunks found so far.
bool TAudioContainer::Parse(const TReader& readFile, int64_t llFileSize)
{
    *this = {};
    // Headers are small and lie side by side, so one access to the file gets several
    std::vector<char> vAhead;
    int64_t llAhead = 0;
    const TReader read = [&](void* pTo, int64_t llFrom, int64_t llBytes) {
        // Requests here stay inside the file and take at most 64 bytes, so a buffer that was just
        // filled from llFrom on holds the whole range.
        if (llFrom < llAhead || llFrom + llBytes > llAhead + int64_t(vAhead.size())) {
            llAhead = llFrom;
            vAhead.resize(size_t(std::min<int64_t>(llFileSize - llFrom, 4096)));
            if (!readFile(vAhead.data(), llFrom, int64_t(vAhead.size()))) {
                vAhead.clear();
                return readFile(pTo, llFrom, llBytes); // the drive may fail only behind these
            }
        }
        std::copy_n(vAhead.data() + (llFrom - llAhead), llBytes, static_cast<char*>(pTo));
        return true;
    };
    const CFields head(read, 0, std::min<int64_t>(llFileSize, 12), true);
    const uint32_t uKind = head.ID(0), uForm = head.ID(8);
    const bool bRF64 = uKind == FourCC("RF64");
    if ((uKind == FourCC("RIFF") || bRF64) && uForm == FourCC("WAVE"))
        m_uType = kAudioFileTypeWave;
    else if (uKind == FourCC("FORM") && (uForm == kAudioFileTypeAIFF || uForm == kAudioFileTypeAIFC))
        m_uType = uForm;
    else if (uKind == kAudioFileTypeNative)
        m_uType = kAudioFileTypeNative;
    else
        return false;

    const bool bNative = m_uType == kAudioFileTypeNative;
    // The first chunk follows 8 bytes of native header, or 12 bytes of RIFF or FORM with its kind.
    int64_t llLongData = 0, llPlace = bNative ? 8 : 12;
    TPCMFormat format;
    // The limit keeps the list small in a file of zeros, where 8 bytes at a time look like an
    // empty chunk.
    while (llPlace + HeaderSize() <= llFileSize && long(m_vChunks.size()) < kMaxChunks) {
        const CFields chunk(read, llPlace, HeaderSize(), IsBigEndian());
        if (!chunk.Has(8)) { // the drive fails there: whoever wrote behind it would spoil the file
            m_bWhole = false;
            break;
        }
        const uint32_t uID = chunk.ID(0);
        int64_t llSize = int64_t(chunk.Get(4, bNative ? 8 : 4));
        const int64_t llBody = llPlace + HeaderSize(), llRest = llFileSize - llBody;
        const bool bData = uID == FourCC("data") || uID == FourCC("SSND");
        // The real length stands in ds64, which has to come before the samples to be known here.
        if (bRF64 && bData && llSize == 0xFFFFFFFF)
            llSize = llLongData;
        // If a body begins at 44 in a file of 1000 bytes and claims 2000, it is cut to 956 and the
        // file no longer counts as whole.
        if (llSize < 0 || llSize > llRest) {
            m_bWhole = m_bWhole && bNative && bData && llSize == -1; // -1 stands for the rest of the file
            llSize = llRest;
        }
        m_vChunks.push_back({ uID, llPlace, llBody, llSize });
        const CFields fields(read, llBody, std::min<int64_t>(llSize, 64), IsBigEndian());
        if (uID == FourCC("ds64") && fields.Has(24))
            llLongData = int64_t(fields.Get(8, 8));
        else if (uID == FourCC("fmt ") && fields.Has(16))
            ReadWaveFormat(fields, format);
        else if (uID == FourCC("COMM") && fields.Has(18))
            ReadAIFFFormat(fields, m_uType == kAudioFileTypeAIFC, format);
        else if (uID == FourCC("desc") && fields.Has(32))
            ReadNativeFormat(fields, format);
        else if (bData) {
            // Samples begin behind the 4 bytes of the edit count in a native file, and behind
            // offset and block size, 8 bytes, plus the offset itself in SSND. With offset 0 and a
            // size of 408, 400 bytes of samples remain. The minimum below keeps m_llData inside
            // the chunk.
            const int64_t llSkip = bNative ? 4 : m_uType == kAudioFileTypeWave ? 0 : 8 + int64_t(fields.Get(0, 4));
            m_llData = llBody + std::min(llSkip, llSize);
            m_llFrames = std::max<int64_t>(llSize - llSkip, 0); // in bytes; converted to frames below
        }
        llPlace = llBody + Padded(llSize);
    }
    m_llEnd = llPlace;
    const int iBytes = (format.m_iBits + 7) / 8;
    const bool bKnown = format.m_bFloat ? format.m_iBits == 32 || format.m_iBits == 64 : iBytes >= 1 && iBytes <= 4;
    // Checked after the walk, because the format chunk may come behind the samples. If it fails,
    // m_Format keeps its zero channels while the chunks stay usable.
    if (bKnown && format.m_lChannels > 0 && format.m_lChannels <= kMaxChannels && format.m_lRate > 0) {
        m_Format = format;
        // An incomplete last frame is dropped: 1003 bytes with 4 per frame are 250 frames.
        m_llFrames /= format.BytesPerFrame();
    } else {
        m_llFrames = 0;
    }
    return true;
}

// The pointer leads into m_vChunks and holds until that changes, for example by another Parse.
TAudioContainer::TChunk const* TAudioContainer::Find(uint32_t uID) const
{
    const auto i = std::find_if(m_vChunks.rbegin(), m_vChunks.rend(), [=](TChunk const& c) { return c.m_uID == uID; });
    return i == m_vChunks.rend() ? nullptr : &*i;
}

// Appends the low iBytes bytes of u and drops higher ones silently, so the caller has to see to it
// that a length fits.
static void Put(std::string& s, uint64_t u, int iBytes, bool bBigEndian)
{
    for (int i = 0; i < iBytes; ++i)
        s += char(u >> (8 * (bBigEndian ? iBytes - 1 - i : i)));
}

std::string TAudioContainer::MakeHeader(uint32_t uID, int64_t llSize) const
{
    std::string s;
    Put(s, uID, 4, true);
    Put(s, uint64_t(llSize), m_uType == kAudioFileTypeNative ? 8 : 4, IsBigEndian());
    return s;
}

// The result has 80 bytes as RIFF and as RF64, so a header with the final lengths can replace the
// first one without moving samples.
static std::string MakeWaveHeader(TPCMFormat const& format, uint64_t uFrames, uint64_t uBehind)
{
    // The RIFF length leaves out its own first 8 bytes, hence 72. One mono frame of 24 bits gives
    // 72 + 3 + 1 for padding = 76.
    const uint64_t uBytes = uFrames * uint64_t(format.BytesPerFrame()), uRiff = 72 + uBytes + (uBytes & 1) + uBehind;
    const bool bLong = uRiff > 0xFFFFFFFF; // the short lengths are then all ones
    std::string s = bLong ? "RF64" : "RIFF";
    const auto put = [&s](uint64_t u, int iBytes) { Put(s, u, iBytes, false); };
    put(bLong ? 0xFFFFFFFF : uRiff, 4);
    s += bLong ? "WAVEds64" : "WAVEJUNK"; // leaves room for long lengths, in case they are needed at the end
    // Three lengths of 8 bytes and a 4-byte count of further entries, which is 0.
    put(28, 4);
    for (uint64_t u : { uRiff, uBytes, uFrames })
        put(bLong ? u : 0, 8);
    put(0, 4);
    s += "fmt ";
    put(16, 4);
    put(format.m_bFloat ? 3 : 1, 2);
    put(uint64_t(format.m_lChannels), 2);
    put(uint64_t(format.m_lRate), 4);
    put(uint64_t(format.m_lRate * format.BytesPerFrame()), 4);
    put(uint64_t(format.BytesPerFrame()), 2);
    put(uint64_t(format.m_iBits), 2);
    s += "data";
    put(bLong ? 0xFFFFFFFF : uBytes, 4);
    return s;
}

static std::string MakeAIFFHeader(uint32_t uType, TPCMFormat const& format, uint64_t uFrames, uint64_t uBehind)
{
    const uint64_t uBytes = uFrames * uint64_t(format.BytesPerFrame());
    const bool bAIFC = uType == kAudioFileTypeAIFC;
    std::string sForm;
    const auto put = [&sForm](uint64_t u, int iBytes) { Put(sForm, u, iBytes, true); };
    put(uType, 4);
    if (bAIFC) {
        put(FourCC("FVER"), 4);
        put(4, 4);
        put(0xA2805140, 4);
    }
    put(FourCC("COMM"), 4);
    // AIFC has 6 bytes more: the compression type and the empty name.
    put(bAIFC ? 24 : 18, 4);
    put(uint64_t(format.m_lChannels), 2);
    put(uFrames, 4);
    put(uint64_t(format.m_iBits), 2);
    int iExponent = 0;
    // frexp gives a mantissa from 0.5 to below 1, so the exponent is one higher than in the file's
    // format, and 16382 makes up for it. 44100 gives 16 and thus 16398, as Extended expects.
    const double dMantissa = std::frexp(double(format.m_lRate), &iExponent);
    put(uint64_t(16382 + iExponent), 2);
    put(uint64_t(std::ldexp(dMantissa, 64)), 8);
    if (bAIFC) {
        put(format.m_bFloat ? FourCC("fl32") : FourCC("NONE"), 4);
        put(0, 2); // an empty name
    }
    put(FourCC("SSND"), 4);
    // The 8 are offset and block size, written as zeros next.
    put(8 + uBytes, 4);
    put(0, 8);
    std::string s = "FORM";
    Put(s, sForm.size() + uBytes + (uBytes & 1) + uBehind, 4, true);
    return s + sForm;
}

// This format states no length for the whole file, so the bytes behind the samples don't matter
// here.
static std::string MakeNativeHeader(TPCMFormat const& format, uint64_t uFrames)
{
    std::string s = "caff";
    const auto put = [&s](uint64_t u, int iBytes) { Put(s, u, iBytes, true); };
    put(1, 2);
    put(0, 2);
    s += "desc";
    put(32, 8);
    const double dRate = double(format.m_lRate);
    uint64_t uRate;
    std::memcpy(&uRate, &dRate, sizeof uRate);
    put(uRate, 8);
    s += "lpcm";
    put((format.m_bFloat ? 1 : 0) | (format.m_bBigEndian ? 0 : 2), 4);
    put(uint64_t(format.BytesPerFrame()), 4);
    put(1, 4);
    put(uint64_t(format.m_lChannels), 4);
    put(uint64_t(format.m_iBits), 4);
    s += "data";
    put(4 + uFrames * uint64_t(format.BytesPerFrame()), 8);
    put(0, 4); // number of edits
    return s;
}

// For a given type the length of the result doesn't depend on the number of frames. CAudioFileIO
// relies on this when it writes the header again at the end.
std::string MakeAudioHeader(uint32_t uType, TPCMFormat const& format, int64_t llFrames, int64_t llBytesBehind)
{
    if (uType == kAudioFileTypeNative)
        return MakeNativeHeader(format, uint64_t(llFrames));
    if (uType == kAudioFileTypeWave)
        return MakeWaveHeader(format, uint64_t(llFrames), uint64_t(llBytesBehind));
    return MakeAIFFHeader(uType, format, uint64_t(llFrames), uint64_t(llBytesBehind));
}
}
