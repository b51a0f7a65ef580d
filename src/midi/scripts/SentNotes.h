#pragma once
#include "platform/MidiEvent.h"
#include <vector>

inline namespace vxdsp {

// When an event leaves: at a frame or at a place in the song. Frames count on when the host's position jumps, and
// places when the cycle begins again.
struct TDue
{
    static constexpr long kUnknown = 1L << 60;
    long m_lFrameOrPlace = kUnknown;
    bool m_bInSong = false; // m_lFrameOrPlace is a place
    bool m_bNever = false;  // the song won't come there
    long m_lToNextPass = 0; // the cycle's length if the song has already passed this place, else 0
};

// A note that a processor has sent: its start, and its end once that is known. The end never leaves before the start,
// or without it.
struct TSentNote
{
    TDue m_Start, m_End;         // as last known: places become frames when the events leave
    long m_lLength = 0;          // frames
    long m_lNumber = 0;          // of the start, among all events that were sent
    long m_lStroke = 0;          // the number of the first event that was sent together with it
    int m_iKey = -1;             // the key whose press sent it, until that stroke ends
    long m_lKeyDown = 0;         // the frame of that press, counted as in TDue
    bool m_bKeyWasUp = false;    // the key has come up since, maybe for another stroke
    bool m_bEndsWithKey = false; // it ends at the latest when the key comes up
    uint8_t m_uPort = 0;
    bool HasEnd() const { return m_End.m_lFrameOrPlace < TDue::kUnknown; }
    bool Begins() const { return !m_Start.m_bNever; }
};

// Notes that a processor has sent, by number. Each stands in the row of its pitch, before those that begin later. When
// the pitch is next used, notes that have ended leave the row. A number is free again when its note has left the row
// and none of its events waits for the song.
class CSentNotes
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    static constexpr int kNone = 0; // the number for ends without a note: a note that began long ago

    CSentNotes()
    {
        m_vNotes.reserve(kMost);
        m_vLinks.reserve(kMost);
        Clear();
    }
    void Clear()
    {
        m_vNotes.assign(1, {});
        m_vNotes[kNone].m_Start.m_lFrameOrPlace = -TDue::kUnknown;
        m_vLinks.clear();
        for (int i = 0; i < kFirstNote; ++i)
            m_vLinks.push_back({ i, i });
    }

    TSentNote& operator[](int i) { return m_vNotes[i ? size_t(i - kFirstNote + 1) : 0]; }
    int First(TEvent const& event) { return NextOfPort(RowOf(event), event.m_uPort); }
    int Next(int i) { return NextOfPort(i, (*this)[i].m_uPort); }

    int Add() // in no row yet; kNone: there is no room
    {
        int i = Links(kSpare).m_iNext;
        if (i == kSpare) {
            if (m_vLinks.size() == kMost)
                return kNone;
            i = int(m_vLinks.size());
            m_vLinks.push_back({ i, i });
            m_vNotes.push_back({});
        }
        Move(i, i);
        (*this)[i] = {};
        return i;
    }
    template <class F> void Put(int i, TEvent const& event, F&& isLater)
    {
        if (Links(i).m_iNext == i)
            Use(i);
        Move(i, i);
        (*this)[i].m_uPort = event.m_uPort;
        int iBefore = Links(RowOf(event)).m_iPrevious;
        while (iBefore >= kFirstNote && isLater((*this)[iBefore]))
            iBefore = Links(iBefore).m_iPrevious;
        Move(i, iBefore);
    }
    void LeaveRow(int i)
    {
        Move(i, i);
        Release(i);
    }
    void Use(int i) { ++Links(i).m_iUses; } // once for its row, and once for each event that waits
    void Release(int i)
    {
        if (i != kNone && --Links(i).m_iUses == 0)
            Move(i, kSpare);
    }
    template <class F> void ForAll(F&& use) // all notes in rows, each with a note-off that would end it
    {
        for (int iRow = kFirstRow; iRow < kSpare; ++iRow)
            for (int i = Links(iRow).m_iNext; i != iRow; i = Links(i).m_iNext) {
                TEvent end(0, uint8_t(0x80 | (iRow - kFirstRow) >> 7), (iRow - kFirstRow) & 127, 64);
                end.m_uPort = (*this)[i].m_uPort;
                use(i, end);
            }
    }

private:
    // A row is a ring that begins and ends with an element of its own. The last ring holds the free elements.
    static constexpr int kFirstRow = 1, kSpare = kFirstRow + 16 * 128, kFirstNote = kSpare + 1;
    static constexpr size_t kMost = 1 << 16;
    struct TLinks
    {
        int m_iPrevious, m_iNext, m_iUses = 0;
    };
    static int RowOf(TEvent const& event) { return kFirstRow + (event.Channel() << 7 | (event.index & 127)); }
    TLinks& Links(int i) { return m_vLinks[size_t(i)]; }
    int NextOfPort(int i, uint8_t uPort)
    {
        do
            i = Links(i).m_iNext;
        while (i >= kFirstNote && (*this)[i].m_uPort != uPort);
        return i >= kFirstNote ? i : kNone;
    }
    void Move(int i, int iBefore) // to the place after iBefore; if that is i: out of all rings
    {
        TLinks& links = Links(i);
        Links(links.m_iPrevious).m_iNext = links.m_iNext;
        Links(links.m_iNext).m_iPrevious = links.m_iPrevious;
        links.m_iPrevious = iBefore;
        links.m_iNext = iBefore == i ? i : Links(iBefore).m_iNext;
        Links(links.m_iNext).m_iPrevious = Links(iBefore).m_iNext = i;
    }

    std::vector<TSentNote> m_vNotes;
    std::vector<TLinks> m_vLinks;
};
}
