#pragma once
#include "platform/MidiEvent.h"
#include <vector>

// When something leaves: at a frame, which counts on where the host's position jumps, or at a place in the song, which
// counts on behind the cycle's end
struct TDue
{
    static constexpr long kUnknown = 1L << 60;
    long m_lWhen = kUnknown;
    bool m_bInSong = false; // the latter
    bool m_bNever = false;  // the song doesn't come there
    long m_lLater = 0;      // until the next pass of the cycle, if the song has been there in this one
};

// A start that a processor has sent, and its end. They are sent apart, mostly the start first. Whichever comes second
// looks for its note here, and from then on the end is the note's: it leaves behind the start, and not without it.
struct TSentNote
{
    TDue m_Start, m_End;                           // when it last was known: places become frames as the events leave
    long m_lSent = 0, m_lDelay = 0, m_lLength = 0; // frames; it was sent so long before it begins
    bool m_bLetGo = false;                         // its key has ended it
    bool m_bEndAlone = false;                      // an end was sent, and no start yet
    uint8_t m_uPort = 0;
    bool HasEnd() const { return m_End.m_lWhen < TDue::kUnknown; }
    bool Begins() const { return !m_Start.m_bNever && !m_bEndAlone; }
};

// Notes that a processor has sent, by number. Each stands in the row of its key, in front of those that begin later.
// When the key is next used, those that have ended leave the row. A number is free again when its note has left the
// row, and nothing of it waits for the song.
class CSentNotes
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    static constexpr int kNone = 0; // a note that nobody reads

    CSentNotes()
    {
        m_vNotes.reserve(kMost);
        m_vLinks.reserve(kMost);
        Clear();
    }
    void Clear()
    {
        m_vNotes.assign(1, {});
        m_vLinks.clear();
        for (int i = 0; i < kFirstNote; ++i)
            m_vLinks.push_back({ i, i });
    }

    TSentNote& operator[](int i) { return m_vNotes[i ? size_t(i - kFirstNote + 1) : 0]; }
    int First(TEvent const& event) { return Find<&TLinks::m_iNext>(RowOf(event), event.m_uPort); }
    int Last(TEvent const& event) { return Find<&TLinks::m_iPrevious>(RowOf(event), event.m_uPort); }
    int Next(int i) { return Find<&TLinks::m_iNext>(i, (*this)[i].m_uPort); }
    int Previous(int i) { return Find<&TLinks::m_iPrevious>(i, (*this)[i].m_uPort); }

    int Add() // into no row; kNone: there is no room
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
    void Use(int i) { ++Links(i).m_iUses; } // by its row, and each event that waits
    void Release(int i)
    {
        if (i != kNone && --Links(i).m_iUses == 0)
            Move(i, kSpare);
    }
    template <class F> void ForAll(F&& use) // in the rows; with channel and key
    {
        for (int iRow = kFirstRow; iRow < kSpare; ++iRow)
            for (int i = Links(iRow).m_iNext; i != iRow; i = Links(i).m_iNext)
                use((*this)[i], (iRow - kFirstRow) >> 7, (iRow - kFirstRow) & 127);
    }

private:
    // A row is a ring that begins and ends with an element of its own. The last one holds what is free.
    static constexpr int kFirstRow = 1, kSpare = kFirstRow + 16 * 128, kFirstNote = kSpare + 1;
    static constexpr size_t kMost = 1 << 16;
    struct TLinks
    {
        int m_iPrevious, m_iNext, m_iUses = 0;
    };
    static int RowOf(TEvent const& event) { return kFirstRow + (event.Channel() << 7 | (event.index & 127)); }
    TLinks& Links(int i) { return m_vLinks[size_t(i)]; }
    template <int TLinks::*pNext> int Find(int i, uint8_t uPort)
    {
        do
            i = Links(i).*pNext;
        while (i >= kFirstNote && (*this)[i].m_uPort != uPort);
        return i >= kFirstNote ? i : kNone;
    }
    void Move(int i, int iBefore) // behind that one; behind itself: into no ring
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
