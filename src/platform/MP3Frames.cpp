/*
 * Recognizes MPEG audio frames by their headers and presents them to libsndfile as one unbroken
 * virtual file. The constructor narrows the search to the sound of a WAV file, finds the first
 * frame and keeps its header, with which later frames are compared. Open lets Gather walk through
 * the file and list the usable stretches in m_vPieces. libsndfile then fetches its bytes through
 * Seek and Read, which translate positions in that list to positions in the file.
 */
#include "platform/MP3Frames.h"
#include "platform/AudioContainer.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

bool IsMP3(SF_INFO const& info)
{
    const int iCoding = info.format & SF_FORMAT_SUBMASK;
    return iCoding >= SF_FORMAT_MPEG_LAYER_I && iCoding <= SF_FORMAT_MPEG_LAYER_III;
}

// ---- Headers, as big-endian numbers

static bool IsMono(uint32_t u) { return (u >> 6 & 3) == 3; }
// 3: version 1; 2: version 2, with half the sample rates; 0: version 2.5
static uint32_t VersionOf(uint32_t u) { return u >> 19 & 3; }
// The two bits count down: 3 is layer 1, 1 is layer 3. The reserved 0 gives 4, which SizeOf
// rejects.
static uint32_t LayerOf(uint32_t u) { return 4 - (u >> 17 & 3); }
static int SamplesOf(uint32_t u) { return LayerOf(u) == 1 ? 384 : LayerOf(u) == 2 || VersionOf(u) == 3 ? 1152 : 576; }

// Size of a frame in bytes; 0: this is no header, or it leaves the size open
static int SizeOf(uint32_t u)
{
    static constexpr int kRates[] = { 44100, 48000, 32000 };
    static constexpr int kKilobits[][14] = {
        { 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448 }, // version 1, layers 1 to 3
        { 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384 },
        { 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320 },
        // Other versions: layer 1, then layers 2 and 3
        { 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256 },
        { 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160 },
    };
    const uint32_t uVersion = VersionOf(u), uLayer = LayerOf(u), uBitrate = u >> 12 & 15, uRate = u >> 10 & 3;
    // Besides a missing sync pattern and the reserved values, this rejects bit rate 0, which
    // leaves the size open. The 0 that HeaderAt answers at the end of the data fails here too.
    if (u >> 21 != 0x7FF || uVersion == 1 || uLayer == 4 || uBitrate == 0 || uBitrate == 15 || uRate == 3)
        return 0;
    const int iBits = 1000 * kKilobits[uVersion == 3 ? uLayer - 1 : uLayer == 1 ? 3 : 4][uBitrate - 1];
    const int iRate = kRates[uRate] >> (uVersion == 3 ? 0 : uVersion == 2 ? 1 : 2), iSlot = uLayer == 1 ? 4 : 1;
    // Version 1, layer 3, 128 kbit/s at 44100 Hz: 1152 / 8 * 128000 / 44100 = 417 after rounding
    // down, 418 with the padding bit. Layer 1 counts in slots of 4 bytes, so rounding and padding
    // happen before the last multiplication.
    return (SamplesOf(u) / 8 / iSlot * iBits / iRate + int(u >> 9 & 1)) * iSlot;
}

// ---- What lies in the file

CMP3Frames::CMP3Frames(CFileRef const& file) : m_File(file, 0), m_llEnd(m_File.GetEOF())
{
    TAudioContainer container;
    container.Parse([this](void* p, int64_t llFrom, int64_t ll) { return m_File.ReadAt(p, ll, llFrom) == 0; }, m_llEnd);
    int64_t llStart = 0;
    if (TAudioContainer::TChunk const* const p = container.Find(FourCC("data"))) {
        llStart = p->m_llBody;
        if (p->m_llSize > 0) // size 0: the recording was interrupted, and its sound goes on to the file's end
            m_llEnd = llStart + p->m_llSize;
    }
    // m_uFirst is still 0 here, so Find takes the header at each position as its own model. Once
    // m_uFirst is set, only frames of that kind count.
    m_llFirst = Find(llStart);
    m_uFirst = HeaderAt(m_llFirst);
    m_bCounted = FindCount();
}

// Answers the four bytes at ll from a buffered block, which is read anew, starting at ll, when
// they lie outside it. Answers 0 where fewer than four bytes are left. The block is zeroed before
// reading, so that a failed read doesn't leave bytes of the previous block.
uint32_t CMP3Frames::HeaderAt(int64_t ll)
{
    constexpr int64_t kBlock = 65536;
    if (ll + 4 > m_llEnd)
        return 0;
    if (ll < m_llBlock || ll + 4 > m_llBlock + int64_t(m_vBlock.size())) {
        m_llBlock = ll;
        m_vBlock.assign(size_t(std::min(kBlock, m_llEnd - ll)), 0);
        m_File.ReadAt(m_vBlock.data(), long(m_vBlock.size()), ll);
    }
    uint32_t u;
    std::memcpy(&u, &m_vBlock[size_t(ll - m_llBlock)], sizeof u);
    return __builtin_bswap32(u);
}

// Bit rate and padding may differ between frames of one kind, so they aren't compared. A frame
// that is cut off by the end of the data counts as none.
int64_t CMP3Frames::SizeAt(int64_t ll, uint32_t uLike)
{
    constexpr uint32_t kKind = 0xFFFE0C00; // version, layer and sample rate
    const uint32_t u = HeaderAt(ll);
    const int iSize = (u & kKind) == (uLike & kKind) && IsMono(u) == IsMono(uLike) ? SizeOf(u) : 0;
    return ll + iSize <= m_llEnd ? iSize : 0;
}

// Answers the length of the tag that starts at ll, or 0 if there is none.
int64_t CMP3Frames::TagAt(int64_t ll)
{
    const uint32_t u = HeaderAt(ll);
    if (u >> 8 == FourCC("\0ID3")) {
        // The size lies in bytes 6 to 9 and leaves out the 10 bytes of the tag's header. Size
        // bytes 0, 0, 2, 1 mean 2 * 128 + 1 = 257, so the tag takes 267 bytes.
        const uint32_t uSize = HeaderAt(ll + 6); // 7 bits in each byte
        return 10 + ((uSize >> 24) << 21 | (uSize >> 16 & 127) << 14 | (uSize >> 8 & 127) << 7 | (uSize & 127));
    }
    if (u >> 8 == FourCC("\0TAG"))
        return 128;
    // This size is little-endian, so the swap in HeaderAt is undone. It doesn't include the header
    // of 32 bytes.
    if (u == FourCC("APET") && HeaderAt(ll + 4) == FourCC("AGEX"))
        return 32 + int64_t(__builtin_bswap32(HeaderAt(ll + 12)));
    return 0;
}

// The next frame that is followed by two of its kind; the end if there is none
int64_t CMP3Frames::Find(int64_t ll, int64_t* pllJunk)
{
    while (ll < m_llEnd) {
        const uint32_t uLike = m_uFirst ? m_uFirst : HeaderAt(ll);
        int64_t llBehind = ll, llSize = 1;
        // Sound data can look like a header by chance; three frames that each end where the next
        // begins hardly arise so.
        for (int i = 0; i < 3 && llSize > 0; ++i)
            llBehind += llSize = SizeAt(llBehind, uLike);
        if (llSize > 0)
            return ll;
        const int64_t llTag = TagAt(ll);
        // Skips a tag as a whole, anything else byte by byte. Only the latter counts as junk.
        ll += std::max<int64_t>(llTag, 1);
        if (pllJunk)
            *pllJunk += llTag == 0;
    }
    return m_llEnd;
}

// Looks for the frame count, which lies behind the first frame's side information
bool CMP3Frames::FindCount()
{
    // The length of the side information depends on version and channels. For version 1 in stereo,
    // the mark is expected 4 + 32 = 36 bytes into the frame.
    const int64_t llSideInfo = VersionOf(m_uFirst) == 3 ? (IsMono(m_uFirst) ? 17 : 32) : IsMono(m_uFirst) ? 9 : 17;
    const int64_t ll = m_llFirst + 4 + llSideInfo;
    const uint32_t u = HeaderAt(ll);
    // Behind the mark come the flags, whose lowest bit says that a frame count follows, and then
    // the count. A count of 0 is treated like a missing one.
    return (u == FourCC("Xing") || u == FourCC("Info")) && (HeaderAt(ll + 4) & 1) && HeaderAt(ll + 8) > 0;
}

// Alternates between a run of adjoining frames and the gap behind it. Example with frames of 417
// bytes: three frames, 100 bytes of junk, more frames. The first piece covers 0 to 834, without
// the third frame, the zeros 834 to 850, and the next piece starts at 850 but reads from 1351
// bytes behind the first frame.
int64_t CMP3Frames::Gather()
{
    constexpr int64_t kMostBetween = 1024, kMostBehind = 16384, kSeam = 16; // bytes
    const auto Add = [&](int64_t llBytes, int64_t llFrom) {
        m_vPieces.push_back({ Size(), Size() + llBytes, llFrom });
    };
    int64_t llFrames = 0;
    m_vPieces.clear();
    for (int64_t ll = m_llFirst; ll < m_llEnd;) {
        const int64_t llFrom = ll;
        int64_t llLast = 0;
        for (int64_t n; (n = SizeAt(ll, m_uFirst)) > 0; llLast = n, ++llFrames)
            ll += n;
        int64_t llJunk = 0;
        const int64_t llNext = Find(ll, &llJunk);
        // A gap of tags alone is no damage: the pieces around it then adjoin without zeros.
        const bool bDamage = llJunk > 0 && llNext < m_llEnd;
        const bool bOtherKind = SizeOf(HeaderAt(ll)) > 0; // a frame with a damaged header, or another recording
        m_bWhole = m_bWhole && (bDamage ? llJunk <= kMostBetween && !bOtherKind : llJunk <= kMostBehind);
        // Leaves out the last frame before damage: its end may be lost, which would sound as loud noise
        Add(ll - llFrom - (bDamage ? llLast : 0), llFrom);
        // Find guarantees at least three frames in a run before damage, so there is one to take
        // off.
        llFrames -= bDamage;
        if (bDamage)
            Add(kSeam, kNowhere);
        ll = llNext;
    }
    return llFrames;
}

// ---- What libsndfile reads, in place of the file

sf_count_t CMP3Frames::Seek(sf_count_t ll, int iFrom)
{
    const int64_t llTo = ll + (iFrom == SEEK_END ? Size() : iFrom == SEEK_CUR ? m_llNext : 0);
    if (llTo < 0)
        return -1;
    m_llNext = llTo;
    // The position is set relative to the real end, but the answer includes m_llBehind, so that
    // seeking to the end tells the same length as get_filelen.
    return llTo + (iFrom == SEEK_END ? m_llBehind : 0);
}

sf_count_t CMP3Frames::Read(char* pTo, sf_count_t llBytes)
{
    // A position beyond the real bytes gives 0 bytes read, which is how libsndfile meets the end
    // despite the larger length it was told.
    const int64_t llStart = m_llNext, llEnd = std::min(llStart + llBytes, Size());
    while (m_llNext < llEnd) {
        // Finds the first piece that ends behind the position. Empty pieces are passed over, and
        // one is always found because the position is below Size().
        const auto it = std::upper_bound(m_vPieces.begin(), m_vPieces.end(), m_llNext,
                                         [](int64_t ll, TPiece const& piece) { return ll < piece.m_llEnd; });
        const int64_t n = std::min(llEnd, it->m_llEnd) - m_llNext;
        char* const p = pTo + (m_llNext - llStart);
        if (it->m_llFrom == kNowhere)
            std::memset(p, 0, size_t(n));
        else if (m_File.ReadAt(p, n, it->m_llFrom + m_llNext - it->m_llStart) != 0)
            break;
        m_llNext += n;
    }
    return m_llNext - llStart;
}

SNDFILE* CMP3Frames::Open(SF_INFO& info)
{
    const int64_t llFrames = Gather();
    if (llFrames == 0)
        return nullptr;
    using T = CMP3Frames;
    m_llBehind = m_bCounted ? 0 : int64_t(1) << 40; // so that libsndfile's guess is never too low
    SF_VIRTUAL_IO io = {};
    io.get_filelen = [](void* p) { return sf_count_t(static_cast<T*>(p)->Size() + static_cast<T*>(p)->m_llBehind); };
    io.seek = [](sf_count_t ll, int iFrom, void* p) { return static_cast<T*>(p)->Seek(ll, iFrom); };
    io.read = [](void* pTo, sf_count_t ll, void* p) { return static_cast<T*>(p)->Read(static_cast<char*>(pTo), ll); };
    io.tell = [](void* p) { return sf_count_t(static_cast<T*>(p)->m_llNext); };
    // libsndfile fills its own structure, so the caller's info stays as it is except for the frame
    // count.
    SF_INFO mine = {};
    SNDFILE* const pFile = sf_open_virtual(&io, SFM_READ, &mine, this);
    if (pFile && (mine.channels != info.channels || mine.samplerate != info.samplerate)) {
        sf_close(pFile);
        return nullptr;
    }
    // Frames left out at damage aren't in llFrames: 1000 remaining frames of 1152 samples give
    // 1152000.
    if (pFile && !m_bCounted)
        info.frames = llFrames * SamplesOf(m_uFirst);
    return pFile;
}
}
