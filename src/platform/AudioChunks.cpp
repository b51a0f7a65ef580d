/*
 * Stores named data inside a sound file, or in a file beside it if the sound file can't be opened
 * as a carrier. A writer locks the folder, parses the file and then lets ChangeChunk place the
 * chunk; the order matters, since the parsed positions hold only while nobody else writes. Readers
 * try without the lock first and fall back to the side file if the chunk isn't found. Body and
 * byte order are handled on a private copy, so the caller's data stays unchanged.
 */
#include "platform/AudioChunks.h"
#include "platform/AudioFileIO.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <unistd.h>
#include <vector>

inline namespace vxdsp {

static constexpr int64_t kMaxFillers = 1 << 20; // bytes; beyond that the file is written anew without them
static constexpr int64_t kMaxChunk = 1 << 30;
static constexpr int64_t kLongLengths = 28; // the filler behind a WAVE file's header that leaves room for long lengths

// The result refers to io and must not outlive it. Note that it takes the position before the
// length, while ReadAt wants them the other way round.
static TAudioContainer::TReader Reader(CFileIO& io)
{
    return [&io](void* p, int64_t llFrom, int64_t llBytes) { return io.ReadAt(p, llBytes, llFrom) == 0; };
}

// Corrects the length in the file's header, which says where its chunks end
static short WriteFormSize(CFileIO& io, TAudioContainer const& file, int64_t llEnd)
{
    if (file.m_uType == kAudioFileTypeNative)
        return 0;
    // A "ds64" chunk begins with the 64-bit length of the whole file, which then counts instead of
    // the 32-bit one in the header. Both leave out the first 8 bytes.
    if (TAudioContainer::TChunk const* pLong = file.Find(FourCC("ds64"))) {
        const int64_t llSize = llEnd - 8;
        return io.Write(&llSize, sizeof llSize, long(pLong->m_llBody));
    }
    if (llEnd - 8 > 0xFFFFFFFF)
        return -50;
    // Only the length field of this made-up header is used: its bytes 4 to 7 go to the same place
    // in the file.
    std::string const s = file.MakeHeader(0, llEnd - 8);
    return io.Write(s.data() + 4, 4, 4);
}

// Writes the file anew without its fillers
static short WriteCompact(CFileIO& io, TAudioContainer const& file)
{
    // The source is only read here; the new content replaces it at Finish, so an error before that
    // leaves it as it was.
    CFileReplacement target(io.ExpandedPath());
    CFileIO to(CFileRef(target.Path().c_str()), 1);
    const int64_t llHead = file.m_uType == kAudioFileTypeNative ? 8 : 12;
    int64_t llPlace = 0;
    std::vector<char> vPiece(1 << 16);
    // Appends a range of the source to the target in pieces of 64 KiB; llPlace is the target's end
    // so far.
    const auto copy = [&](int64_t llFrom, int64_t llBytes) -> short {
        for (int64_t n; llBytes > 0; llFrom += n, llBytes -= n, llPlace += n) {
            n = std::min<int64_t>(llBytes, int64_t(vPiece.size()));
            if (const short s = io.ReadAt(vPiece.data(), n, llFrom))
                return s;
            if (const short s = to.Write(vPiece.data(), n, long(llPlace)))
                return s;
        }
        return 0;
    };
    if (const short s = copy(0, llHead))
        return s;
    // Keeps the filler of 28 bytes, which has a purpose. The limit at the end of the file matters
    // if the last chunk lacks its padding.
    for (TAudioContainer::TChunk const& chunk : file.m_vChunks)
        if (chunk.m_uID != file.Filler() || chunk.m_llSize == kLongLengths)
            if (const short s = copy(chunk.m_llHeader,
                                     std::min(chunk.m_llBody + file.Padded(chunk.m_llSize), int64_t(io.GetEOF())) -
                                         chunk.m_llHeader))
                return s;
    // The chunks have moved, so the target is parsed again to find where its length belongs; the
    // copied header still has the old one.
    TAudioContainer written;
    written.Parse(Reader(to), llPlace);
    if (const short s = WriteFormSize(to, written, llPlace))
        return s;
    to.Close();
    return target.Finish() ? 0 : PosixErrorToOSErr();
}

// Puts a chunk into a filler or behind the last chunk, and turns its predecessor into a filler; without a body it does
// only the latter. Lengths are written last, so that the file is whole at any time.
static short ChangeChunk(CFileIO& io, TAudioContainer const& file, unsigned uID, void const* pBody, int64_t llSize)
{
    TAudioContainer::TChunk const* const pOld = file.Find(uID);
    // Counts the bytes that fillers will take up afterwards, beginning with the old chunk, which
    // is about to become one.
    int64_t llFillers = pOld ? pOld->m_llSize : 0;
    if (pBody) {
        const int64_t llHeader = file.HeaderSize(), llNeed = file.Padded(llSize);
        TAudioContainer::TChunk const* pRoom = nullptr;
        for (TAudioContainer::TChunk const& chunk : file.m_vChunks) {
            if (chunk.m_uID != file.Filler() || chunk.m_llSize == kLongLengths)
                continue;
            llFillers += chunk.m_llSize;
            const int64_t llHas = file.Padded(chunk.m_llSize);
            // A filler must fit exactly or leave room for another header. For 40 bytes with
            // headers of 8, a filler of 40 or 48 will do, the latter leaving an empty filler, but
            // 44 won't.
            if (!pRoom && (llHas == llNeed || llHas >= llNeed + llHeader))
                pRoom = &chunk;
        }
        std::vector<char> vBody(size_t(llNeed), 0);
        std::memcpy(vBody.data(), pBody, size_t(llSize));
        const int64_t llPlace = pRoom ? pRoom->m_llHeader : file.m_llEnd;
        if (pRoom)
            llFillers -= llNeed;
        // The header of the remaining filler is written together with the body. An exact fit gives
        // a negative rest and needs none.
        if (const int64_t llRest = pRoom ? file.Padded(pRoom->m_llSize) - llNeed - llHeader : -1; llRest >= 0) {
            std::string const s = file.MakeHeader(file.Filler(), llRest);
            vBody.insert(vBody.end(), s.begin(), s.end());
        }
        std::string const sHeader = file.MakeHeader(uID, llSize);
        const int64_t llWhole = io.GetEOF();
        // Until the chunk's own header is written, the filler's old header still spans the whole
        // place, and an appended body lies beyond the length that the file states.
        short sStatus = io.Write(vBody.data(), long(vBody.size()), long(llPlace + llHeader));
        if (!sStatus)
            sStatus = io.Write(sHeader.data(), llHeader, long(llPlace));
        if (!sStatus && !pRoom)
            sStatus = WriteFormSize(io, file, llPlace + llHeader + llNeed);
        // An appended chunk is cut off again; inside a filler the length of the file hasn't
        // changed.
        if (sStatus) {
            if (!pRoom && truncate(io.ExpandedPath().c_str(), llWhole) != 0)
                SystemLog(1, "A chunk was left half written: %s", io.ExpandedPath().c_str());
            return sStatus;
        }
    }
    // Overwrites just the four bytes of the identifier, so the length stays valid. It comes after
    // the new chunk is in place: an interruption leaves two chunks and not none.
    if (pOld) {
        std::string const sFiller = file.MakeHeader(file.Filler(), 0);
        if (const short s = io.Write(sFiller.data(), 4, long(pOld->m_llHeader)))
            return s;
    }
    if (llFillers <= kMaxFillers)
        return 0;
    // The container passed in describes the file before the change, so it has to be parsed again.
    // If that fails, the chunk is stored all the same.
    TAudioContainer now;
    return now.Parse(Reader(io), io.GetEOF()) ? WriteCompact(io, now) : 0;
}

// Opens a file that can carry chunks; false for a damaged one
static bool OpenCarrier(CFileRef const& file, bool bWrite, CFileIO& io, TAudioContainer& container)
{
    return file.IsFile() && (bWrite ? io.OpenReadWrite(file) : io.OpenRead(file)) == 0 &&
           container.Parse(Reader(io), io.GetEOF()) && container.m_bWhole;
}

namespace {
// Held by whoever writes chunks: others, also in other programs, would choose the same place in the file. It locks the
// folder: on network drives a locked file can't be written, and a file that is written anew is another one.
class CWritingLock
{
public:
    explicit CWritingLock(CFileRef const& file)
        : m_iFolder(open(std::filesystem::path(file.ExpandedPath()).parent_path().c_str(), O_RDONLY | O_CLOEXEC))
    {
        // Waits until the present holder is done. If the folder couldn't be opened, there is no
        // lock, and the destructor has nothing to release.
        if (m_iFolder >= 0)
            flock(m_iFolder, LOCK_EX);
    }
    ~CWritingLock()
    {
        if (m_iFolder < 0)
            return;
        flock(m_iFolder, LOCK_UN); // closing isn't enough if the process has forked meanwhile
        close(m_iFolder);
    }
    CWritingLock(CWritingLock const&) = delete;
    CWritingLock& operator=(CWritingLock const&) = delete;

private:
    const int m_iFolder;
};
} // namespace

// A file looks damaged while somebody appends a chunk to it. So such a file is opened again once nobody writes.
static bool OpenForReading(CFileRef const& file, CFileIO& io, TAudioContainer& container)
{
    if (OpenCarrier(file, false, io, container))
        return true;
    const CWritingLock lock(file);
    return OpenCarrier(file, false, io, container);
}

// For "kick.wav" and the name "abc" this is "kick.wav.abc". Without a name or a path the reference
// is empty.
static CFileRef SideFile(CFileRef const& file, char const* pName)
{
    const std::string sPath = file.ExpandedPath();
    return pName && *pName && !sPath.empty() ? CFileRef((sPath + "." + pName).c_str()) : CFileRef();
}

// A time that can't be read counts as the earliest possible. Files of the same time aren't older.
static bool IsOlder(CFileRef const& file, CFileRef const& other)
{
    const auto time = [](CFileRef const& f) {
        std::error_code error;
        return std::filesystem::last_write_time(f.ExpandedPath(), error);
    };
    return time(file) < time(other);
}

short CFileUtilReadData(CFileRef const& file, CChunkData& chunk, char const* pName, TSwapChunk pSwap)
{
    chunk.data = nullptr;
    chunk.size = 0;
    CFileIO io;
    TAudioContainer container;
    // -1 means not found, which differs from a chunk that is there but has no bytes.
    int64_t llFrom = 0, llSize = -1;
    if (OpenForReading(file, io, container)) {
        if (TAudioContainer::TChunk const* p = container.Find(chunk.identifier)) {
            llFrom = p->m_llBody;
            llSize = p->m_llSize;
        }
    }
    if (llSize < 0) {
        const CFileRef side = SideFile(file, pName);
        if (!side.IsFile() || IsOlder(side, file) || io.OpenRead(side) != 0)
            return -43;
        llFrom = 0;
        llSize = io.GetEOF();
    }
    if (llSize > kMaxChunk)
        return -108;
    // Freed by itself if reading fails; only a complete and converted body is released to the
    // caller.
    std::unique_ptr<unsigned char[]> pBody(new unsigned char[llSize]);
    if (const short s = io.ReadAt(pBody.get(), llSize, llFrom))
        return s;
    if (pSwap)
        pSwap(pBody.get(), long(llSize), 0);
    chunk.data = pBody.release();
    chunk.size = long(llSize);
    return 0;
}

short CFileUtilAddData(CFileRef const& file, CChunkData const& chunk, char const* pName, long, TSwapChunk pSwap)
{
    if (!chunk.data || chunk.size < 0 || chunk.size > kMaxChunk || !file.IsFile())
        return file.IsFile() ? -50 : -43;
    std::vector<unsigned char> vBody(chunk.data, chunk.data + chunk.size);
    // ChangeChunk takes a null body as an order to remove the chunk, so an empty one must still
    // have an address.
    vBody.reserve(1); // so that an empty body has memory, too
    if (pSwap)
        pSwap(vBody.data(), chunk.size, 1);
    // Taken before the file is opened and held until the chunk is written, as the place chosen
    // depends on what was parsed.
    const CWritingLock lock(file);
    CFileIO io;
    TAudioContainer container;
    if (OpenCarrier(file, true, io, container))
        return ChangeChunk(io, container, chunk.identifier, vBody.data(), chunk.size);
    const CFileRef side = SideFile(file, pName);
    if (!side.IsValid())
        return -50;
    return ReplaceFileContent(side.ExpandedPath(), { reinterpret_cast<char const*>(vBody.data()), vBody.size() })
               ? 0
               : PosixErrorToOSErr();
}

short CFileUtilRemoveData(CFileRef const& file, CChunkData const& chunk, char const* pName)
{
    // The side file goes first, or a later read could still find the data there after the chunk is
    // gone.
    const CFileRef side = SideFile(file, pName);
    if (side.IsFile())
        if (const short s = CFileUtilDelete(side))
            return s;
    const CWritingLock lock(file);
    CFileIO io;
    TAudioContainer container;
    // Opened for reading at first, so that a file without the chunk needs no write access to
    // succeed.
    if (!OpenCarrier(file, false, io, container) || !container.Find(chunk.identifier))
        return 0;
    return OpenCarrier(file, true, io, container) ? ChangeChunk(io, container, chunk.identifier, nullptr, 0) : -54;
}

void tagging::SwapBasicTaggingChunkToBig(void* pBody)
{
    // Three fields of 4 bytes and three of 2, so the first 18 bytes.
    static constexpr int kWidths[] = { 4, 4, 4, 2, 2, 2 };
    SwapData(pBody, kWidths, 6);
}
}
