// Markers, loops, tempo and keys in the chunks of sound files
#include "platform/AudioFileMarks.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <type_traits>

// Reads markers, loops, root key, tempo and beats from the chunks of WAVE, AIFF and native sound
// files, and writes a loop and a key back into such files. ReadAudioFileInfo starts with the
// reader for the file's type, checks the loop it found against the length of the sound, then reads
// chunks looked up in files of every type, which can replace earlier values. GetAudioFileInfo
// opens a file and hands out its info and, if asked, the records themselves. WriteLoopAndKey
// chooses a writer by file type, and the writers put fields at the offsets where the readers look
// for them.
inline namespace vxdsp {

static constexpr int64_t kMaxBody = 1 << 24;
static constexpr size_t kRegionMark = 28; // bytes of a marker within a region of a native file

namespace {
// Reads numbers in the file's byte order from a chunk's body; behind its end it reads 0
class CBody
{
public:
    // A chunk that is absent, longer than kMaxBody or unreadable leaves the body empty. Callers
    // therefore need no error path: they test Size() or work with the zeros from Get.
    CBody(CFileIO const& io, TAudioContainer const& file, uint32_t uID) : m_bBig(file.IsBigEndian())
    {
        TAudioContainer::TChunk const* p = file.Find(uID);
        if (!p || p->m_llSize > kMaxBody)
            return;
        m_v.resize(size_t(p->m_llSize));
        if (io.ReadAt(m_v.data(), p->m_llSize, p->m_llBody) != 0)
            m_v.clear();
    }
    size_t Size() const { return m_v.size(); }
    uint64_t Get(size_t uAt, int iBytes) const { return Get(uAt, iBytes, m_bBig); }
    // A number that lies only partly within the body gives 0 as a whole, not its leading bytes.
    // Passing bBig overrides the file's order, for four-character codes, which read as text, and
    // for chunks with a fixed order.
    uint64_t Get(size_t uAt, int iBytes, bool bBig) const
    {
        uint64_t u = 0;
        for (int i = 0; i < iBytes && uAt + size_t(iBytes) <= m_v.size(); ++i)
            u = u << 8 | m_v[uAt + size_t(bBig ? i : iBytes - 1 - i)];
        return u;
    }
    unsigned char const* Bytes() const { return m_v.data(); }

private:
    std::vector<unsigned char> m_v;
    bool m_bBig;
};
} // namespace

// The name needn't end with a zero in the chunk, so it goes through a string of its exact length
// first. It is cut to fit the 256 bytes of the record, and also ends at a zero inside it.
static TAudioFileMarker Marker(int64_t llFrame, unsigned char const* pName, size_t uLength)
{
    TAudioFileMarker marker = { llFrame, "" };
    const std::string s(reinterpret_cast<char const*>(pName), uLength);
    utf8_strlcpy(marker.m_acName, s.c_str(), sizeof marker.m_acName);
    return marker;
}

// Markers by their identifiers, which loops refer to
static std::map<uint32_t, TAudioFileMarker> ReadMarkers(CFileIO const& io, TAudioContainer const& file)
{
    std::map<uint32_t, TAudioFileMarker> markers;
    if (file.m_uType == kAudioFileTypeWave) {
        const CBody cues(io, file, FourCC("cue ")), list(io, file, FourCC("LIST"));
        // A record has 24 bytes after the 4 of the count, so the size limits a count that is too
        // large: a body of 52 bytes holds 2 records, whatever it claims. Of records with the same
        // identifier the last one stays.
        const size_t uCount = std::min<size_t>(cues.Get(0, 4), cues.Size() / 24);
        for (size_t i = 0; i < uCount; ++i)
            markers[uint32_t(cues.Get(4 + 24 * i, 4))] = { int64_t(cues.Get(4 + 24 * i + 20, 4)), "" };
        if (list.Get(0, 4, true) == FourCC("adtl"))
            for (size_t u = 4; u + 12 <= list.Size();) {
                const size_t uSize = size_t(list.Get(u + 4, 4));
                // The loop's condition guarantees that at least 12 bytes follow u, so this
                // subtraction can't wrap around. A size that reaches behind the list ends the
                // search, and the names found so far remain.
                if (uSize > list.Size() - u - 8)
                    break;
                const auto i = markers.find(uint32_t(list.Get(u + 8, 4)));
                // A label starts with the 4 bytes of its cue's identifier, hence the text has
                // uSize - 4 bytes. Labels without a cue are passed over, and the frame from the
                // cue is kept.
                if (list.Get(u, 4, true) == FourCC("labl") && uSize > 4 && i != markers.end())
                    i->second = Marker(i->second.m_llFrame, list.Bytes() + u + 12, uSize - 4);
                u += 8 + uSize + (uSize & 1);
            }
    } else {
        const CBody marks(io, file, FourCC("MARK"));
        size_t u = 2;
        for (size_t i = 0; i < marks.Get(0, 2) && u + 7 <= marks.Size(); ++i) {
            const size_t uLength = size_t(marks.Get(u + 6, 1));
            if (u + 7 + uLength > marks.Size())
                break;
            markers[uint32_t(marks.Get(u, 2))] = Marker(int64_t(marks.Get(u + 2, 4)), marks.Bytes() + u + 7, uLength);
            // A name of 5 bytes takes 7 + 5 = 12 bytes without padding, one of 4 bytes takes 7 + 4
            // + 1 = 12 too.
            u += 7 + uLength + !(uLength & 1); // the name with its length is padded to an even number of bytes
        }
    }
    return markers;
}

// The count is little-endian in all files, and the records are copied as they lie in memory, so T
// must be trivially copyable. The count is limited to whole records: a body of 36 bytes gives at
// most (36 - 4) / 16 = 2 tempos.
template <class T> static std::vector<T> ReadRecords(CFileIO const& io, TAudioContainer const& file, uint32_t uID)
{
    const CBody body(io, file, uID);
    const size_t uCount = body.Size() < 4 ? 0 : std::min<size_t>(body.Get(0, 4, false), (body.Size() - 4) / sizeof(T));
    std::vector<T> v(uCount);
    if (uCount > 0)
        std::memcpy(v.data(), body.Bytes() + 4, uCount * sizeof(T));
    return v;
}

static void ReadWaveMusic(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info)
{
    const CBody sampler(io, file, FourCC("smpl")), instrument(io, file, FourCC("inst")), acid(io, file, FourCC("acid"));
    // The fixed part has 36 bytes and each loop 24, so the first loop needs 60; further loops are
    // ignored. The instrument chunk gives the key only if this chunk is too short or absent.
    if (sampler.Size() >= 36) {
        info.m_uRootKey = uint8_t(sampler.Get(12, 4) & 127);
        if (sampler.Get(28, 4) > 0 && sampler.Size() >= 60) { // the end is the last frame that is played
            info.m_llLoopStart = int64_t(sampler.Get(44, 4));
            // A loop from 100 to 199 has 199 + 1 - 100 = 100 frames.
            info.m_llLoopLength = int64_t(sampler.Get(48, 4)) + 1 - info.m_llLoopStart;
        }
    } else if (instrument.Size() >= 7) {
        info.m_uRootKey = uint8_t(instrument.Get(0, 1) & 127);
    }
    constexpr uint64_t kOneShot = 1;
    info.m_bNoStretch = acid.Get(0, 4) & kOneShot;
    if (const auto u = uint32_t(acid.Get(20, 4)); acid.Size() >= 24) {
        float fTempo;
        std::memcpy(&fTempo, &u, sizeof fTempo);
        // A NaN fails both comparisons and so counts as not known, like a tempo out of range.
        info.m_dTempo = fTempo > 0.0f && fTempo < 1000.0f ? double(fTempo) : 0.0;
    }
}

static void ReadAIFFMusic(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info)
{
    const CBody instrument(io, file, FourCC("INST"));
    if (instrument.Size() < 20)
        return;
    info.m_uRootKey = uint8_t(instrument.Get(0, 1) & 127);
    const auto markers = ReadMarkers(io, file);
    const auto begin = markers.find(uint32_t(instrument.Get(10, 2))),
               end = markers.find(uint32_t(instrument.Get(12, 2)));
    // The loop is taken only if its play mode isn't 0 and both markers exist. An end before the
    // start gives a negative length here, which ReadAudioFileInfo turns into no loop.
    if (instrument.Get(8, 2) != 0 && begin != markers.end() && end != markers.end()) {
        info.m_llLoopStart = begin->second.m_llFrame; // markers stand between frames
        info.m_llLoopLength = end->second.m_llFrame - begin->second.m_llFrame;
    }
}

// Reads a region with the two markers of its loop, to which the instrument refers
static bool ReadNativeMusic(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info)
{
    const CBody instrument(io, file, FourCC("inst")), regions(io, file, FourCC("regn"));
    if (instrument.Size() < 28)
        return false;
    // The second argument only selects the type: 0.0f takes 32 bits, 0.0 takes 64.
    const auto real = [](uint64_t u, auto value) {
        const auto bits = std::conditional_t<sizeof value == 4, uint32_t, uint64_t>(u);
        std::memcpy(&value, &bits, sizeof value);
        return value;
    };
    const float fKey = real(instrument.Get(0, 4), 0.0f);
    info.m_uRootKey = fKey > 0.0f && fKey < 128.0f ? uint8_t(fKey) : 0;
    size_t u = 8;
    for (uint64_t i = 0; i < regions.Get(4, 4) && u + 12 <= regions.Size(); ++i) {
        const size_t uMarks = size_t(regions.Get(u + 8, 4));
        // Dividing the remaining bytes instead of multiplying the count keeps a huge count from
        // overflowing, and the step to the next region stays within the body.
        if (uMarks > (regions.Size() - u - 12) / kRegionMark)
            break;
        if (regions.Get(u, 4) == instrument.Get(16, 4) && regions.Get(u + 4, 4) & 1 && uMarks >= 2) {
            // The position stands 4 bytes into a marker, and the markers start 12 bytes into the
            // region, hence u + 16. The first marker is the start, the second the end.
            const double dStart = real(regions.Get(u + 16, 8), 0.0),
                         dEnd = real(regions.Get(u + 16 + kRegionMark, 8), 0.0);
            // The limit keeps both values well within int64_t before the conversion; NaN is
            // refused as well.
            if (dStart >= 0.0 && dEnd > dStart && dEnd < 1e15) {
                info.m_llLoopStart = int64_t(dStart);
                info.m_llLoopLength = int64_t(dEnd) - info.m_llLoopStart;
            }
        }
        u += 12 + uMarks * kRegionMark;
    }
    return true;
}

void ReadAudioFileInfo(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info)
{
    TPCMFormat const& format = file.m_Format;
    info = {};
    info.m_uFileType = file.m_uType;
    info.m_uSampleRate = uint32_t(format.m_lRate);
    info.m_uChannels = uint32_t(format.m_lChannels);
    info.m_uBitsPerSample = uint32_t(format.m_iBits);
    info.m_llFrames = file.m_llFrames;
    info.m_llDataOffset = file.m_llData;
    info.m_iSampleKind = format.m_bFloat;
    info.m_bSwapped = format.m_bBigEndian;
    info.m_bCompressed = !file.IsLinear();

    if (file.m_uType == kAudioFileTypeWave)
        ReadWaveMusic(io, file, info);
    else if (file.m_uType != kAudioFileTypeNative || !ReadNativeMusic(io, file, info))
        ReadAIFFMusic(io, file, info);
    // All readers leave their loop unchecked, so it is tested here once for all types. Start and
    // length both 0 mean no loop.
    if (info.m_llLoopStart < 0 || info.m_llLoopLength < 1 || info.m_llLoopStart + info.m_llLoopLength > info.m_llFrames)
        info.m_llLoopStart = info.m_llLoopLength = 0;

    info.m_iMarkers = int(ReadMarkers(io, file).size());
    info.m_iTransientMarks = int(ReadRecords<int64_t>(io, file, FourCC("TRNS")).size());
    const auto vTempos = ReadRecords<TAudioFileTempo>(io, file, FourCC("TMPO"));
    info.m_iTempoMarkers = int(vTempos.size());
    // This comes after the type's own reader, so the first tempo marker takes precedence over a
    // tempo from the acid chunk.
    if (!vTempos.empty())
        info.m_dTempo = vTempos[0].m_dTempo;
    // The chunk has the same byte order in all files
    if (const CBody tags(io, file, FourCC("basc")); tags.Size() >= 12) {
        info.m_uBeats = uint32_t(tags.Get(4, 4, true));
        // Only powers of two are accepted, which also keeps out the 0 read from a body shorter
        // than 16 bytes. The default 4 then stays, and Quarters never divides by 0 because of this
        // chunk.
        if (const auto uValue = uint16_t(tags.Get(14, 2, true)); std::has_single_bit(uValue))
            info.m_uBeatValue = uValue;
        info.m_bNoStretch = tags.Get(0, 4, true) == 0;
    }
}

int AudioFileInfo::QuillonLoopTempo() const
{
    if (m_llFrames < 1)
        return 0;
    // With 4 quarters in 88200 frames at 44100 Hz this is 600000 * 4 * 44100 / 88200 = 1200000, or
    // 120 beats per minute. The limit of 2e9 keeps the result within an int, and 0.5 rounds it.
    return int(std::min(10000.0 * 60.0 * Quarters() * double(m_uSampleRate) / double(m_llFrames), 2e9) + 0.5);
}

short GetAudioFileInfo(CFileRef const& file, unsigned, AudioFileInfo* pInfo, void* pBuffer, long lBytes,
                       eGetDataType eKind)
{
    CAudioFileIO io;
    if (const short s = io.Open(file, 0))
        return s;
    // The info is filled before the buffer is checked, so the caller has it even if the answer is
    // -50.
    if (pInfo)
        *pInfo = io.Info();
    if (eKind == kGetInfo)
        return 0;
    if (!pBuffer || lBytes < 0)
        return -50;
    TAudioContainer container;
    container.Parse([&](void* p, int64_t llFrom, int64_t ll) { return io.ReadAt(p, ll, llFrom) == 0; }, io.GetEOF());
    const auto give = [&](auto const& v) {
        // Records that don't fit are dropped without an error; the counts in the info tell how
        // many there are. A buffer of 600 bytes takes 2 markers of 264.
        const size_t uCount = std::min(v.size(), size_t(lBytes) / sizeof v[0]);
        if (uCount > 0)
            std::memcpy(pBuffer, v.data(), uCount * sizeof v[0]);
        return short(0);
    };
    switch (eKind) {
    case kGetTransientMarks: return give(ReadRecords<int64_t>(io, container, FourCC("TRNS")));
    case kGetTempoMarkers: return give(ReadRecords<TAudioFileTempo>(io, container, FourCC("TMPO")));
    case kGetMarkers: {
        std::vector<TAudioFileMarker> v;
        for (auto const& [uID, marker] : ReadMarkers(io, container))
            v.push_back(marker);
        // The map is ordered by identifier, but callers get markers by time. Markers on the same
        // frame stay in the order of their identifiers.
        std::stable_sort(v.begin(), v.end(), [](auto const& a, auto const& b) { return a.m_llFrame < b.m_llFrame; });
        return give(v);
    }
    default: return -50;
    }
}

namespace {
// Builds a chunk's body in the byte order of its file
class CNewBody
{
public:
    explicit CNewBody(bool bBig) : m_bBig(bBig) {}
    // Appends the lowest iBytes bytes of u, at most 8. 258 in 2 bytes becomes 1, 2 in big-endian
    // order and 2, 1 otherwise.
    CNewBody& Add(uint64_t u, int iBytes)
    {
        for (int i = 0; i < iBytes; ++i)
            m_s += char(u >> 8 * (m_bBig ? iBytes - 1 - i : i));
        return *this;
    }
    CNewBody& Text(char const* p)
    {
        m_s += p;
        return *this;
    }
    template <class T> CNewBody& Real(T value)
    {
        std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t> u;
        std::memcpy(&u, &value, sizeof u);
        return Add(u, sizeof u);
    }
    short AddTo(CAudioFileIO& file, uint32_t uID) const
    {
        return file.AddChunk(uID, m_s.data(), long(m_s.size()), true);
    }

private:
    std::string m_s;
    bool m_bBig;
};
} // namespace

// The loop is written twice, as two cue points and as a sampler loop, of which ReadWaveMusic uses
// the latter. Without a key the sampler chunk holds 0, which reads back as none, and no instrument
// chunk is written.
static short WriteWaveMusic(CAudioFileIO& file, bool bLoop, uint32_t uStart, uint32_t uEnd, int iRootKey)
{
    const auto uKey = uint64_t(std::max(iRootKey, 0));
    if (bLoop) {
        CNewBody marks(false), sampler(false);
        marks.Add(2, 4);
        for (uint32_t i : { 0u, 1u })
            marks.Add(i + 1, 4).Add(i ? uEnd : uStart, 4).Text("data").Add(0, 8).Add(i ? uEnd : uStart, 4);
        sampler.Add(0, 8)
            .Add(1000000000u / file.Info().m_uSampleRate, 4)
            .Add(uKey, 4)
            .Add(0, 8)
            .Add(0, 4)
            .Add(1, 4)
            .Add(0, 4);
        // uEnd - 1: the last frame that is played
        sampler.Add(1, 4).Add(0, 4).Add(uStart, 4).Add(uEnd - 1, 4).Add(0, 8);
        if (const short s = marks.AddTo(file, FourCC("cue ")))
            return s;
        if (const short s = sampler.AddTo(file, FourCC("smpl")))
            return s;
    }
    if (iRootKey < 0)
        return 0;
    return CNewBody(false).Add(uKey, 1).Add(0, 3).Add(127, 1).Add(0, 1).Add(127, 1).AddTo(file, FourCC("inst"));
}

static short WriteAIFFMusic(CAudioFileIO& file, bool bLoop, uint32_t uStart, uint32_t uEnd, int iRootKey)
{
    if (bLoop) {
        CNewBody marks(true);
        // Both names have an odd length, so with their length byte they are even and need no
        // padding.
        marks.Add(2, 2).Add(1, 2).Add(uStart, 4).Add(5, 1).Text("start").Add(2, 2).Add(uEnd, 4).Add(3, 1).Text("end");
        if (const short s = marks.AddTo(file, FourCC("MARK")))
            return s;
    }
    CNewBody instrument(true);
    instrument.Add(uint64_t(std::max(iRootKey, 0)), 1).Add(0, 2).Add(127, 1).Add(0, 1).Add(127, 1).Add(0, 2);
    // The loop refers to markers 1 and 2 from above; without a loop the play mode and both
    // references are 0.
    instrument.Add(bLoop, 2).Add(bLoop ? 1 : 0, 2).Add(bLoop ? 2 : 0, 2).Add(0, 6);
    return instrument.AddTo(file, FourCC("INST"));
}

static short WriteNativeMusic(CAudioFileIO& file, bool bLoop, uint32_t uStart, uint32_t uEnd, int iRootKey)
{
    if (bLoop) {
        CNewBody regions(true);
        regions.Add(0, 4).Add(1, 4).Add(1, 4).Add(3, 4).Add(2, 4); // one region that loops forward, with two markers
        for (uint32_t i : { 0u, 1u })
            regions.Text(i ? "slen" : "slbg").Real(double(i ? uEnd : uStart)).Add(i + 1, 4).Add(~0ull, 8).Add(0, 4);
        if (const short s = regions.AddTo(file, FourCC("regn")))
            return s;
    }
    CNewBody instrument(true);
    instrument.Real(float(std::max(iRootKey, 0))).Add(0, 1).Add(127, 1).Add(0, 1).Add(127, 1).Real(0.0f);
    // The region's identifier stands at byte 16, where ReadNativeMusic compares it. Without a loop
    // all its bits are set, so that it doesn't refer to region 1.
    return instrument.Add(0, 4).Add(bLoop ? 1 : ~0u, 4).Add(0, 8).AddTo(file, FourCC("inst"));
}

short WriteLoopAndKey(CAudioFileIO& file, int64_t llLoopStart, int64_t llLoopEnd, int iRootKey)
{
    // llLoopEnd is the frame behind the loop, and it must fit the 32 bits of the WAVE and AIFF
    // fields. An unusable loop is left out while a key is still written; a negative key means
    // none.
    const bool bLoop = llLoopStart >= 0 && llLoopEnd > llLoopStart && llLoopEnd <= 0xffffffff;
    if (!bLoop && iRootKey < 0)
        return 0;
    const uint32_t uType = file.Info().m_uFileType;
    const auto write = uType == kAudioFileTypeWave     ? WriteWaveMusic
                       : uType == kAudioFileTypeNative ? WriteNativeMusic
                                                       : WriteAIFFMusic;
    // Without a loop the conversions may cut the positions, but the writers use them only if bLoop
    // is set.
    return write(file, bLoop, uint32_t(llLoopStart), uint32_t(llLoopEnd), iRootKey);
}
}
