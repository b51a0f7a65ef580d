/*
 * Reads audio files as interleaved floats and writes new ones. Open lets TAudioContainer parse the
 * file: linear samples are then read by position and converted, anything else goes through
 * libsndfile in a TDecoder. For a new file, CreateAndOpenChannels writes a provisional header to
 * the path of a CFileReplacement, Write puts samples behind it, and Close appends the collected
 * chunks, writes the final header and finishes the replacement. m_pNew marks an object that is
 * writing and m_pDecoder one that is decoding; m_Info describes the file in either case.
 */
#include "platform/AudioFileIO.h"
#include "platform/AudioChunks.h"
#include "platform/AudioFileMarks.h"
#include "platform/FileChannels.h"
#include "platform/MP3Frames.h"
#include "platform/SampleFormats.h"
#include "platform/SpeakerLayouts.h"
#include "platform/SystemServices.h"
#include <sndfile.h>
#include <algorithm>
#include <cstring>
#include <new>

inline namespace vxdsp {

// Frames that are read or written at a time: on slow drives each access costs the same, however much it reads
static long PieceFrames(long lChannels) { return std::max((1L << 19) / std::max(lChannels, 1L), 1L); }
// Other rates are damage, and would make later computations explode
static constexpr long kMinRate = 1000, kMaxRate = 1000000;
static constexpr short kDriveFails = -36; // as PosixErrorToOSErr answers

// Keeps m_lNext in step with the place of m_pFile, so that reading on needs no lead. Seek and read
// share this place, so CAudioFileIO::Read holds m_Mutex during both.
struct CAudioFileIO::TDecoder
{
    // This runs before the members are destroyed, so a file opened by m_pFrames is closed while
    // m_pFrames still exists.
    ~TDecoder() { sf_close(m_pFile); }
    long Read(float* pTo, long lStart, long lFrames);
    long ReadThere(float* pTo, long lStart, long lFrames);
    long ReadOn(float* pTo, long lFrames);
    void Take(std::unique_ptr<CMP3Frames> pFrames);
    void GoTo(long lFrame);
    // Called after each seek and read; once set, the flag stays until the next Read clears it.
    void NoteError() { m_bDriveFails = m_bDriveFails || sf_error(m_pFile) == SF_ERR_SYSTEM; }

    CFileRef m_Ref;
    std::unique_ptr<CMP3Frames> m_pFrames; // for an MP3 that libsndfile alone doesn't read completely
    SNDFILE* m_pFile = nullptr;
    SF_INFO m_Info = {};
    CFileChannels m_Channels;
    long m_lNext = 0;           // the next frame that m_pFile reads; -1: not known
    bool m_bDriveFails = false; // during the last Read: also a seek may read, and the next call forgets its error
    std::mutex m_Mutex;
};

// The number of frames that libsndfile may decode wrongly after a seek. The bits of an MP3's frame may begin 9 frames
// before it, and in files with checksums, frames with missing bits spoil 9 more. Below 32 kHz frames are smaller, and
// it may be 85 frames. In a Vorbis file the decoder may be wrong until the next page.
static long LeadOf(SF_INFO const& info)
{
    // That is 49536 frames below 32 kHz and 23040 above.
    if (IsMP3(info))
        return info.samplerate < 32000 ? 86 * 576 : 20 * 1152;
    return (info.format & SF_FORMAT_SUBMASK) == SF_FORMAT_VORBIS ? 50000 : 0;
}

void CAudioFileIO::TDecoder::GoTo(long lFrame)
{
    // sf_seek answers -1 on failure, which is also what m_lNext has for an unknown place.
    m_lNext = long(sf_seek(m_pFile, lFrame, SEEK_SET));
    NoteError();
}

// Reads from wherever the decoder stands. After a short read the place counts as unknown, so the
// next ReadThere seeks again.
long CAudioFileIO::TDecoder::ReadOn(float* pTo, long lFrames)
{
    const long lDone = std::max(long(sf_readf_float(m_pFile, pTo, lFrames)), 0L);
    NoteError();
    m_lNext = lDone == lFrames ? m_lNext + lDone : -1; // an error may have lost more frames
    return lDone;
}

// Formats with a lead are decoded from further ahead, and pTo serves as scratch space until lStart
// is reached. lFrames has to be above 0, or the loop that skips the lead would make no progress.
long CAudioFileIO::TDecoder::ReadThere(float* pTo, long lStart, long lFrames)
{
    if (const long lLead = LeadOf(m_Info); lLead > 0) {
        const long lFrom = std::max(lStart - lLead, 0L);
        // A decoder that already stands between lFrom and lStart just reads on; in sequential
        // reading of an MP3 it stands exactly at lStart. For a jump to 100000 at 44100 Hz, lFrom
        // is 100000 - 23040 = 76960.
        if (m_lNext < lFrom || m_lNext > lStart) {
            if (!IsMP3(m_Info))
                GoTo(0); // in a Vorbis file libsndfile would miss a target less than 2 seconds ahead
            GoTo(lFrom);
        }
        // An error sets m_lNext to -1 and so ends the loop.
        while (m_lNext >= 0 && m_lNext < lStart)
            ReadOn(pTo, std::min(lStart - m_lNext, lFrames));
    }
    // Other formats find their place behind a gap by this seek; for an MP3 it would cause new errors
    if (m_lNext != lStart || !IsMP3(m_Info))
        GoTo(lStart);
    // If the place wasn't reached, no frames are better than frames from somewhere else.
    return m_lNext == lStart ? ReadOn(pTo, lFrames) : 0;
}

long CAudioFileIO::TDecoder::Read(float* pTo, long lStart, long lFrames)
{
    m_bDriveFails = false;
    const long lDone = ReadThere(pTo, lStart, lFrames);
    // The second attempt is for an MP3 that gave too few frames though the drive works. It happens
    // once per file, because m_pFrames is set from then on.
    if (lDone == lFrames || m_bDriveFails || !IsMP3(m_Info) || m_pFrames)
        return lDone;
    Take(std::make_unique<CMP3Frames>(m_Ref)); // the file is damaged, or ends early
    return ReadThere(pTo, lStart, lFrames);
}

void CAudioFileIO::TDecoder::Take(std::unique_ptr<CMP3Frames> pFrames)
{
    // The old decoder is closed only when the new one is open, so a failure here leaves the former
    // one in use. pFrames is kept in both cases.
    if (SNDFILE* const pFile = pFrames->Open(m_Info)) {
        sf_close(m_pFile);
        m_pFile = pFile;
        m_lNext = 0;
    }
    m_pFrames = std::move(pFrames);
}

// What is needed to complete a file that is being written. The samples go to m_Target.Path(), and
// Finish is called only if no error was noted.
struct CAudioFileIO::TNewFile
{
    struct TChunk
    {
        unsigned m_uID;
        std::string m_sBody;
    };
    explicit TNewFile(const std::string& sPath) : m_Target(sPath) {}
    CFileReplacement m_Target;
    TPCMFormat m_Format;
    uint32_t m_uType = 0;
    int64_t m_llStart = 0; // where the samples start
    // Chunks wait here until Close, since the samples in front of them may still grow.
    std::vector<TChunk> m_vChunks;
    short m_sStatus = 0; // status of the first error
};

CAudioFileIO::CAudioFileIO() = default;
CAudioFileIO::CAudioFileIO(CFileRef const& file, unsigned uMode) { Open(file, uMode); }
// The status of Close is lost here. To learn whether a new file was completed, call Close before.
CAudioFileIO::~CAudioFileIO() { Close(); }
bool CAudioFileIO::IsOpen() const { return CFileIO::IsOpen(); }

static bool IsOneOf(std::string sExtension, std::initializer_list<char const*> list)
{
    // Setting bit 0x20 makes ASCII letters lower case and leaves digits alone: W, 0x57, becomes w,
    // 0x77, and 3, 0x33, stays. The list therefore has to be in lower case.
    std::transform(sExtension.begin(), sExtension.end(), sExtension.begin(), [](char c) { return char(c | 0x20); });
    return std::find(list.begin(), list.end(), sExtension) != list.end();
}

static unsigned TypeByContent(CFileIO const& content)
{
    char a[12] = {};
    // A file with fewer than 12 bytes, or one that can't be read, has no type by content; TypeOf
    // then goes by the extension.
    if (content.ReadAt(a, sizeof a, 0) != 0)
        return 0;
    const std::string_view sKind(a, 4), sForm(a + 8, 4);
    if ((sKind == "RIFF" || sKind == "RF64") && sForm == "WAVE")
        return kAudioFileTypeWave;
    if (sKind == "FORM" && (sForm == "AIFF" || sForm == "AIFC"))
        return sForm == "AIFF" ? kAudioFileTypeAIFF : kAudioFileTypeAIFC;
    if (sKind == "caff")
        return kAudioFileTypeNative;
    if (std::string_view(a, 3) == "ID3")
        return kAudioFileTypeMP3;
    return std::string_view(a + 4, 4) == "ftyp" ? kAudioFileTypeMP4 : 0;
}

// A closed file tells by its name alone
static unsigned TypeOf(CFileRef const& file, CFileIO const& content)
{
    const std::string sExtension = file.Extension();
    // Asked before the content, because a response would otherwise get the type of the container
    // it is stored in.
    if (IsOneOf(sExtension, { "sjir", "sir" }))
        return kAudioFileTypeResponse;
    if (const unsigned u = TypeByContent(content))
        return u;
    for (TAudioFileExtension const* p = CFileUtilAudioFileExtensions; *p->m_pExtension; ++p)
        if (IsOneOf(sExtension, { p->m_pExtension }))
            return p->m_uType;
    return 0;
}

// Whatever was open before is closed first, and a new file is completed by that. A failure after
// OpenRead closes the file again.
short CAudioFileIO::Open(CFileRef const& file, unsigned)
{
    Close();
    if (!file.IsFile())
        return file.Exists() ? -50 : -43;
    if (const short s = OpenRead(file))
        return s;
    // The answer isn't needed: a file of another kind has no channels in m_Format and so goes to
    // libsndfile.
    m_Container.Parse([this](void* p, int64_t llFrom, int64_t ll) { return ReadAt(p, ll, llFrom) == 0; }, GetEOF());
    if (m_Container.IsLinear()) {
        ReadAudioFileInfo(*this, m_Container, m_Info);
    } else {
        auto pDecoder = std::make_unique<TDecoder>();
        SF_INFO& info = pDecoder->m_Info;
        pDecoder->m_Ref = file;
        pDecoder->m_pFile = sf_open(file.ExpandedPath().c_str(), SFM_READ, &info);
        // SF_COUNT_MAX stands for an unknown length, but Read needs the number of frames to tell
        // where silence begins.
        if (!pDecoder->m_pFile || info.channels < 1 || info.frames < 0 || info.frames == SF_COUNT_MAX) {
            Close();
            return -50;
        }
        if (IsMP3(info))
            if (auto pFrames = std::make_unique<CMP3Frames>(file); !pFrames->AreCounted())
                pDecoder->Take(std::move(pFrames));
        pDecoder->m_Channels = CFileChannels(pDecoder->m_pFile, info);
        m_pDecoder = std::move(pDecoder);
        // A known container with compressed samples still has information of its own. It is read
        // first, so that rate, channels and length from libsndfile, which does the decoding,
        // replace what it says.
        if (m_Container.m_uType)
            ReadAudioFileInfo(*this, m_Container, m_Info);
        m_Info.m_uSampleRate = uint32_t(info.samplerate);
        m_Info.m_uChannels = uint32_t(info.channels);
        m_Info.m_llFrames = info.frames;
        m_Info.m_bCompressed = true;
        m_Info.m_uBitsPerSample = 16;
    }
    if (GetSampleRate() < kMinRate || GetSampleRate() > kMaxRate) {
        Close();
        return -50;
    }
    m_Info.m_uFileType = TypeOf(file, *this);
    return 0;
}

short CAudioFileIO::CreateAndOpen(CFileRef const& file, long, TAudioBusFormat eFormat, int iBits, long lRate,
                                  unsigned uType)
{
    return CreateAndOpenChannels(file, NumChannelsForFormat(eFormat), iBits, lRate, uType);
}

short CAudioFileIO::CreateAndOpenChannels(CFileRef const& file, long lChannels, int iBits, long lRate, unsigned uType)
{
    Close();
    const bool bType = uType == kAudioFileTypeWave || uType == kAudioFileTypeAIFF || uType == kAudioFileTypeAIFC ||
                       uType == kAudioFileTypeNative;
    // Leaves 8, 16, 24 and 32 bits, so a sample always fills whole bytes.
    if (!bType || lChannels < 1 || lChannels > 64 || lRate < kMinRate || lRate > kMaxRate || iBits < 8 || iBits > 32 ||
        iBits % 8 != 0 || !file.IsValid())
        return -50;
    auto pNew = std::make_unique<TNewFile>(file.ExpandedPath());
    pNew->m_uType = uType;
    // 32 bits are written as floats except in AIFF, whose header has no field that could say so.
    pNew->m_Format = { lRate, lChannels, iBits, iBits == 32 && uType != kAudioFileTypeAIFF,
                       uType != kAudioFileTypeWave };
    // Written for 0 frames at first. The final header has the same length, so m_llStart holds for
    // the whole life of the file.
    const std::string sHeader = MakeAudioHeader(uType, pNew->m_Format, 0, 0);
    pNew->m_llStart = int64_t(sHeader.size());
    if (const short s = OpenReadWrite(CFileRef(pNew->m_Target.Path().c_str())))
        return s;
    Set(file);
    if (const short s = CFileIO::Write(sHeader.data(), long(sHeader.size()), 0)) {
        CFileIO::Close();
        return s;
    }
    m_Info = {};
    m_Info.m_uFileType = uType;
    m_Info.m_uSampleRate = uint32_t(lRate);
    m_Info.m_uChannels = uint32_t(lChannels);
    m_Info.m_uBitsPerSample = uint32_t(iBits);
    // Set last: after an earlier failure there is no new file that Close would try to complete.
    m_pNew = std::move(pNew);
    return 0;
}

// Completes a new file, then resets everything. The answer is the first error since the file was
// created, including those that Write has already reported. Calling it again does nothing more and
// gives 0.
short CAudioFileIO::Close()
{
    short sStatus = 0;
    if (TNewFile* const pNew = m_pNew.get()) {
        TAudioContainer container;
        container.m_uType = pNew->m_uType;
        // m_Info still has to hold the length that Write has counted; it is cleared only at the
        // end.
        const int64_t llBytes = m_Info.m_llFrames * pNew->m_Format.BytesPerFrame();
        // Begins with the padding of the samples: 1001 mono frames of 24 bits are 3003 bytes and
        // get one zero, but none in a native file. Then follow the chunks, each with its own
        // padding.
        std::string sBehind(size_t(container.Padded(llBytes) - llBytes), 0);
        for (TNewFile::TChunk const& chunk : pNew->m_vChunks) {
            const int64_t llSize = int64_t(chunk.m_sBody.size());
            sBehind += container.MakeHeader(chunk.m_uID, llSize) + chunk.m_sBody;
            sBehind.append(size_t(container.Padded(llSize) - llSize), 0);
        }
        // MakeAudioHeader adds the padding of the samples itself, so it is taken off here, or it
        // would count twice.
        const std::string sHeader = MakeAudioHeader(pNew->m_uType, pNew->m_Format, m_Info.m_llFrames,
                                                    int64_t(sBehind.size()) - (container.Padded(llBytes) - llBytes));
        const auto note = [&](short s) { pNew->m_sStatus = pNew->m_sStatus ? pNew->m_sStatus : s; };
        // AIFF and AIFC have lengths of 32 bits; the limit stays 64 KB below their end to leave
        // room for the header. WAVE can turn into RF64, and native lengths have 64 bits.
        if (pNew->m_uType != kAudioFileTypeWave && pNew->m_uType != kAudioFileTypeNative && llBytes > 0xFFFF0000)
            note(-50); // the file is longer than its lengths can tell
        note(CFileIO::Write(sBehind.data(), long(sBehind.size()), long(pNew->m_llStart + llBytes)));
        note(CFileIO::Write(sHeader.data(), long(sHeader.size()), 0));
        // The file is closed before Finish, which comes into play only if everything was written.
        CFileIO::Close();
        if (!pNew->m_sStatus && !pNew->m_Target.Finish())
            note(PosixErrorToOSErr());
        sStatus = pNew->m_sStatus;
        m_pNew.reset();
    }
    m_pDecoder.reset();
    CFileIO::Close();
    m_Container = {};
    m_Info = {};
    return sStatus;
}

// Removes m_pNew before calling Close, which then finds nothing to complete, so the replacement is
// never finished.
void CAudioFileIO::Discard()
{
    CFileIO::Close();
    m_pNew.reset();
    Close();
}

// Whether samples are unsigned: WAVE files have 8 bits that way
static bool IsUnsigned(uint32_t uType, TPCMFormat const& format)
{
    return uType == kAudioFileTypeWave && format.m_iBits <= 8 && !format.m_bFloat;
}

// Fills all lFrames frames, with silence behind the end. In a file of 1000 frames, 300 frames from
// 900 on give 100 of sound and 200 of silence with status 0; from 1000 on it's silence and kEnds.
// If the drive fails, the content of pTo is of no use.
short CAudioFileIO::Read(float* pTo, long lStart, long lFrames)
{
    if (!IsOpen() || m_pNew || lStart < 0 || lFrames < 0)
        return -50;
    const size_t uChannels = m_Info.m_uChannels;
    long lDone = 0, lLeft = std::clamp<long>(long(m_Info.m_llFrames) - lStart, 0, lFrames);
    if (m_pDecoder) {
        // Held until the channels are arranged, because a second reader would move the decoder's
        // place in between.
        const std::lock_guard<std::mutex> lock(m_pDecoder->m_Mutex);
        if (lLeft > 0) {
            lDone = m_pDecoder->Read(pTo, lStart, lLeft);
            if (m_pDecoder->m_bDriveFails) // some formats sound like noise from there on
                return kDriveFails;
        }
        m_pDecoder->m_Channels.Arrange(pTo, lDone);
    } else {
        const long lPiece = PieceFrames(long(uChannels));
        TPCMFormat const& format = m_Container.m_Format;
        const long lBytes = format.BytesPerFrame();
        const int iBytes = (format.m_iBits + 7) / 8;
        // A negative number of bytes stands for big endian: 24 bits from an AIFF file are asked
        // for as -3.
        const TConvertToFloat convert = GetConvertNToFloat(format.m_bBigEndian ? -iBytes : iBytes, format.m_bFloat);
        std::vector<unsigned char> vPiece(size_t(std::min(lLeft, lPiece) * lBytes));
        for (long n; lLeft > 0; lDone += n, lLeft -= n) {
            n = std::min(lLeft, lPiece);
            if (const short s =
                    ReadAt(vPiece.data(), n * lBytes, long(m_Container.m_llData) + (lStart + lDone) * lBytes))
                return s;
            // Flipping the top bit turns unsigned into signed: the middle, 128, becomes 0, and 0
            // becomes -128. The piece may be longer than the last n frames, but what lies behind
            // isn't converted.
            if (IsUnsigned(m_Container.m_uType, format))
                for (unsigned char& u : vPiece)
                    u ^= 0x80;
            convert(pTo + size_t(lDone) * uChannels, vPiece.data(), n * format.m_lChannels, nullptr, 1);
        }
    }
    if (m_Info.m_iSampleKind == 1 || m_pDecoder)
        SilenceDamage(pTo, lDone * long(uChannels));
    std::fill(pTo + size_t(lDone) * uChannels, pTo + size_t(lFrames) * uChannels, 0.0f);
    return lDone > 0 || lFrames == 0 ? 0 : kEnds;
}

// Takes a float buffer for the whole request at once. A negative lFrames gives an empty one, and
// Read refuses it.
short CAudioFileIO::ReadInt16(short* pTo, long lStart, long lFrames)
{
    std::vector<float> v(size_t(std::max(lFrames, 0L)) * m_Info.m_uChannels);
    const short s = Read(v.data(), lStart, lFrames);
    // After other errors pTo is left untouched.
    if (s == 0 || s == -39)
        GetConvertFloatToN(2, 0)(pTo, v.data(), long(v.size()), nullptr, 1);
    return s;
}

// Hands each piece to take with its distance from lStart and its number of frames. The buffer is
// used again for the next piece, so take has to copy what it wants to keep. The first error ends
// the loop, and pieces already handed over stay so.
short CAudioFileIO::ReadInPieces(long lStart, long lFrames, TTake const& take)
{
    constexpr long kDecoded = 16384; // libsndfile has pieces of its own, and ours are silent behind damage
    const long lPiece = std::min(m_pDecoder ? kDecoded : PieceFrames(GetNumChannels()), std::max(lFrames, 0L));
    std::vector<float> v(size_t(lPiece * GetNumChannels()));
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lPiece);
        // Asked before each piece, so that a long read can be ended between two of them.
        if (const short s = IsGivenUp() ? kGivenUp : Read(v.data(), lStart + lDone, n))
            return s;
        take(v.data(), lDone, n);
    }
    return 0;
}

// Takes frames at any place, also over earlier ones; the length is that of the furthest frame
// written.
short CAudioFileIO::Write(float const* pFrom, long lStart, long lFrames)
{
    if (!m_pNew || lStart < 0 || lFrames < 0)
        return -50;
    TPCMFormat const& format = m_pNew->m_Format;
    const long lBytes = format.BytesPerFrame();
    const int iBytes = format.m_iBits / 8;
    const TConvertFromFloat convert = GetConvertFloatToN(format.m_bBigEndian ? -iBytes : iBytes, format.m_bFloat);
    const long lPiece = PieceFrames(format.m_lChannels);
    std::vector<unsigned char> vPiece(size_t(std::min(lFrames, lPiece) * lBytes));
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lPiece);
        convert(vPiece.data(), pFrom + lDone * format.m_lChannels, n * format.m_lChannels, nullptr, 1);
        // The reverse of the step in Read: silence, a signed 0, is stored as 128.
        if (IsUnsigned(m_pNew->m_uType, format))
            for (unsigned char& u : vPiece)
                u ^= 0x80;
        if (const short s =
                CFileIO::Write(vPiece.data(), n * lBytes, long(m_pNew->m_llStart) + (lStart + lDone) * lBytes)) {
            // Kept for Close, which then doesn't finish the file even if the caller ignores this
            // answer.
            m_pNew->m_sStatus = m_pNew->m_sStatus ? m_pNew->m_sStatus : s;
            return s;
        }
        // Counted piece by piece, so that what was written before an error is included. Writing
        // frames 0 to 99 again in a file of 1000 leaves it at 1000.
        m_Info.m_llFrames = std::max<int64_t>(m_Info.m_llFrames, lStart + lDone + n);
    }
    return 0;
}

// Goes through floats and Write, so 16-bit samples can go into a file of any width.
short CAudioFileIO::WriteInt16(short const* pFrom, long lStart, long lFrames)
{
    std::vector<float> v(size_t(std::max(lFrames, 0L)) * m_Info.m_uChannels);
    GetConvertNToFloat(2, 0)(v.data(), pFrom, long(v.size()), nullptr, 1);
    return Write(v.data(), lStart, lFrames);
}

// The caller owns the array and releases it with delete[]. A length of 0 or less means up to the
// end. Null comes with llFrames 0.
float* CAudioFileIO::CreateMonoBuffer(long long& llFrames, long long llStart, long long llLength)
{
    llFrames = 0;
    const long lLeft = long(m_Info.m_llFrames) - long(llStart), lChannels = GetNumChannels();
    const long lFrames = llLength > 0 ? std::min(long(llLength), lLeft) : lLeft;
    // A start at or behind the end leaves lFrames below 1 and is refused here too.
    if (!IsOpen() || m_pNew || llStart < 0 || lFrames < 1 ||
        !HVHardwareUtilities_HasEnoughMemoryFor(sizeof(float) * size_t(lFrames)))
        return nullptr;
    std::unique_ptr<float[]> pMono(new (std::nothrow) float[lFrames]);
    const auto mix = [&](float const* pFrames, long lFrom, long lCount) {
        for (long i = 0; i < lCount; ++i) {
            float f = 0.0f;
            for (long c = 0; c < lChannels; ++c)
                f += pFrames[i * lChannels + c];
            // The mean rather than the sum, so the mix gets no louder than the loudest channel:
            // 1.0 and 0.0 give 0.5.
            pMono[lFrom + i] = f / float(lChannels);
        }
    };
    if (!pMono || ReadInPieces(long(llStart), lFrames, mix) != 0)
        return nullptr;
    llFrames = lFrames;
    return pMono.release();
}

short CAudioFileIO::AddChunk(CChunkData const& chunk, bool b)
{
    return AddChunk(chunk.identifier, chunk.data, chunk.size, b);
}

short CAudioFileIO::AddChunk(unsigned uID, void const* pBody, long lSize, bool)
{
    if (!IsOpen() || !pBody || lSize < 0)
        return -50;
    if (m_pNew) {
        // A chunk replaces an earlier one with the same identifier. The body is copied, so the
        // caller may release it at once.
        std::erase_if(m_pNew->m_vChunks, [=](TNewFile::TChunk const& c) { return c.m_uID == uID; });
        m_pNew->m_vChunks.push_back({ uID, std::string(static_cast<char const*>(pBody), size_t(lSize)) });
        return 0;
    }
    CChunkData chunk;
    chunk.data = static_cast<unsigned char*>(const_cast<void*>(pBody)); // the body is only read
    chunk.size = lSize;
    chunk.identifier = uID;
    // A copy, because Open closes this object before it uses its argument.
    const CFileRef file(*this);
    if (const short s = CFileUtilAddData(file, chunk, nullptr, 0, nullptr))
        return s;
    return Open(file, 0); // opened again, because the file may have been written anew
}

bool CAudioFileIO::FindChunk(unsigned uID, CChunkData& out) const
{
    out.identifier = uID;
    return CFileUtilReadData(*this, out, nullptr, nullptr) == 0;
}

// TypeOf compares in lower case and stops at the empty extension, so entries have to be in lower
// case and the empty one has to stay last.
const TAudioFileExtension CFileUtilAudioFileExtensions[] = {
    { "wav", kAudioFileTypeWave },      { "wal", kAudioFileTypeWave },  { "war", kAudioFileTypeWave },
    { "aif", kAudioFileTypeAIFF },      { "aiff", kAudioFileTypeAIFF }, { "ail", kAudioFileTypeAIFF },
    { "air", kAudioFileTypeAIFF },      { "aifc", kAudioFileTypeAIFC }, { "caf", kAudioFileTypeNative },
    { "sjir", kAudioFileTypeResponse }, { "sir", kAudioFileTypeResponse }, { "mp3", kAudioFileTypeMP3 },
    { "m4a", kAudioFileTypeMP4 },       { "aac", kAudioFileTypeAAC },   { "", 0 },
};

unsigned CFileUtilFileType(CFileRef const& file)
{
    CFileIO io;
    // If the file can't be opened, io stays closed and the name alone decides.
    if (file.IsFile())
        io.OpenRead(file);
    return TypeOf(file, io);
}
}
