/*
 * Turns the bytes of a standard MIDI file into tracks of timed events, and a track into notes with
 * start and length in beats. ParseMidiFile walks the chunks with one reader and gives each track
 * chunk a second one, confined to that chunk, which ReadTrack empties. Errors are kept in the
 * reader and not thrown, so callers must look at Fault after reading. NotesOf works later on a
 * parsed track and needs the file's ticks per beat.
 */
#include "platform/MidiFile.h"
#include "platform/FileTools.h"
#include <algorithm>
#include <deque>

inline namespace vxdsp {

namespace {
// Reads big-endian numbers and never beyond its end. After an error it reads only 0, and nothing is left.
class CTrackReader
{
public:
    CTrackReader(const std::string& s, size_t uStart, size_t uEnd)
        : m_s(s), m_u(uStart), m_uEnd(std::min(uEnd, s.size()))
    {}
    bool AtEnd() const { return m_u >= m_uEnd; }
    size_t Position() const { return m_u; }
    char const* Fault() const { return m_pFault; }
    // The first fault stays, since later ones are mere consequences. Jumping to the end stops the
    // loops that test AtEnd.
    void Fail(char const* pFault)
    {
        m_pFault = m_pFault ? m_pFault : pFault;
        m_u = m_uEnd;
    }
    uint8_t Byte()
    {
        if (!AtEnd())
            return uint8_t(m_s[m_u++]);
        Fail("it ends in the middle of an event");
        return 0;
    }
    uint32_t Number(int iBytes)
    {
        uint32_t u = 0;
        while (iBytes-- > 0)
            u = u << 8 | Byte();
        return u;
    }
    // Seven bits per byte, the highest first; a set top bit announces another byte. 0x81 0x48
    // gives 1 * 128 + 72 = 200. Four bytes are the limit.
    uint32_t Variable()
    {
        uint32_t u = 0;
        for (int i = 0; i < 4; ++i) {
            const uint8_t b = Byte();
            u = u << 7 | (b & 0x7F);
            if (!(b & 0x80))
                return u;
        }
        Fail("it has a number that is too long");
        return 0;
    }
    void Skip(uint32_t u)
    {
        // Compares with what is left, because adding a huge length to the position first could
        // wrap on a 32-bit size_t.
        if (u > m_uEnd - m_u)
            Fail("it ends in the middle of an event");
        else
            m_u += u;
    }

private:
    const std::string& m_s;
    size_t m_u, m_uEnd;
    char const* m_pFault = nullptr;
};
} // namespace

static void ReadTrack(CTrackReader& in, TMidiFile::TTrack& track, std::vector<TMidiFile::TSignature>& vSignatures)
{
    uint8_t uStatus = 0;
    while (!in.AtEnd()) {
        // Times in the file are distances from the previous event. The sum runs over skipped
        // events too, and ends as the track's length.
        track.m_uEnd += in.Variable();
        const uint8_t b = in.Byte();
        if (b == 0xFF) {
            const uint8_t uKind = in.Byte();
            const uint32_t uLength = in.Variable();
            if (uKind == 0x2F)
                return;
            // A tempo of 0 would mark the event as a message, hence at least 1. The bytes 07 A1 20
            // give 500000.
            if (uKind == 0x51 && uLength == 3)
                track.m_vEvents.push_back({ track.m_uEnd, std::max(in.Number(3), 1u), {} });
            else if (uKind == 0x58 && uLength == 4)
                vSignatures.push_back({ track.m_uEnd, { in.Byte(), in.Byte(), in.Byte(), in.Byte() } });
            else
                in.Skip(uLength);
        } else if (b == 0xF0 || b == 0xF7) {
            in.Skip(in.Variable());
        } else {
            // Running status: a byte below 0x80 is already the first data byte of a message that
            // reuses the last status. After 90 3C 40, the bytes 00 3E 40 are a distance of 0 and
            // another note-on, for note 0x3E.
            const bool bRunning = b < 0x80;
            if (!bRunning)
                uStatus = b;
            if (uStatus < 0x80 || uStatus >= 0xF0)
                return in.Fail("it has data without a status");
            TMidiFile::TEvent event{ track.m_uEnd, 0, { uStatus, bRunning ? b : in.Byte(), 0 } };
            // 0xC0 and 0xD0, program change and channel pressure, have a single data byte; the
            // mask catches both.
            if ((uStatus & 0xE0) != 0xC0)
                event.m_aBytes[2] = in.Byte();
            // NotesOf uses this byte as an index into 128 entries, so it must stay below 128.
            event.m_aBytes[1] &= 0x7F;
            event.m_aBytes[2] &= 0x7F;
            track.m_vEvents.push_back(event);
        }
    }
}

std::string ParseMidiFile(const std::string& s, TMidiFile& midi)
{
    midi = {};
    if (s.compare(0, 4, "MThd") != 0)
        return "it has no MIDI header";
    CTrackReader file(s, 4, s.size());
    const uint32_t uHeader = file.Number(4), uFormat = file.Number(2);
    file.Number(2); // the number of tracks; the tracks that are there count
    midi.m_uTicksPerBeat = file.Number(2);
    // A header that is cut short is refused here as well, because the reader then delivers zeros.
    // A set top bit in the division means time-code frames instead of beats.
    if (uHeader < 6 || uFormat > 1 || midi.m_uTicksPerBeat == 0 || midi.m_uTicksPerBeat & 0x8000)
        return "only formats 0 and 1 with beats are read";
    file.Skip(uHeader - 6);
    while (!file.AtEnd()) {
        const bool bTrack = s.compare(file.Position(), 4, "MTrk") == 0;
        file.Skip(4);
        const uint32_t uLength = file.Number(4);
        const size_t uStart = file.Position();
        // Moves past the whole chunk before parsing it, so the next one is found even if ReadTrack
        // stops early. A chunk longer than the file sets the fault, isn't parsed and ends the
        // loop.
        file.Skip(uLength);
        if (!bTrack || file.Fault())
            continue;
        CTrackReader in(s, uStart, uStart + uLength);
        ReadTrack(in, midi.m_vTracks.emplace_back(), midi.m_vSignatures);
        if (in.Fault())
            return in.Fault();
    }
    // Signatures were gathered track by track. Those on the same tick keep the order of the file.
    std::stable_sort(
        midi.m_vSignatures.begin(), midi.m_vSignatures.end(),
        [](const TMidiFile::TSignature& a, const TMidiFile::TSignature& b) { return a.m_uTick < b.m_uTick; });
    return file.Fault() ? file.Fault() : "";
}

std::string LoadMidiFile(const std::string& sPath, TMidiFile& file)
{
    std::string sContent;
    return ReadFileContent(sPath, sContent) ? ParseMidiFile(sContent, file) : "it can't be opened";
}

std::vector<TMidiFile::TNote> TMidiFile::NotesOf(const TTrack& track) const
{
    std::vector<TNote> vNotes;
    // For each channel and key, the positions in vNotes of the notes still held. Positions survive
    // when the vector grows; pointers wouldn't.
    std::deque<size_t> aSounding[16][128];
    for (const TEvent& event : track.m_vEvents) {
        const uint8_t uKind = event.m_aBytes[0] & 0xF0, uChannel = event.m_aBytes[0] & 0x0F;
        if (event.m_uTempo || (uKind != 0x80 && uKind != 0x90))
            continue;
        std::deque<size_t>& sounding = aSounding[uChannel][event.m_aBytes[1]];
        // A note-on of velocity 0 falls through to the release. At 480 ticks per beat, two equal
        // notes starting at 0 and 480 with releases at 960 and 1440 both last 2 beats.
        if (uKind == 0x90 && event.m_aBytes[2]) {
            const double dStart = Beats(event.m_uTick);
            sounding.push_back(vNotes.size());
            // The length up to the track's end is provisional; a release replaces it.
            vNotes.push_back({ dStart, Beats(track.m_uEnd) - dStart, uChannel, event.m_aBytes[1], event.m_aBytes[2] });
        } else if (!sounding.empty()) { // ends the note that has sounded longest
            TNote& note = vNotes[sounding.front()];
            note.m_dLength = Beats(event.m_uTick) - note.m_dStart;
            sounding.pop_front();
        }
    }
    return vNotes;
}
}
