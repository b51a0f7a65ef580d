#pragma once
#include "platform/MidiEvent.h"
#include <vector>

// When something leaves
struct TDue
{
    long m_l;               // a frame; or a place in the song, which counts on behind the cycle's end
    bool m_bInSong = false; // the latter
    bool m_bNever = false;  // the song doesn't come there
    long m_lLater = 0;      // until the next pass of the cycle, if the song has been there in this one
};

struct TSentNote
{
    static constexpr TDue kUnknown = { 1L << 60 };
    TDue m_Start, m_End;
    long m_lSent, m_lDelay; // frames: when its start was sent, and for how much later
    uint8_t m_uPort;
    long m_lLength = 0;
    bool m_bEndAlone = false; // that was sent without a start
    bool m_bLetGo = false;
    int m_iUses = 0;
    bool HasEnd() const { return m_End.m_l < kUnknown.m_l; }
};

// Notes that a processor has sent, by number. Each stands in the row of its key until it has ended, in front of those
// that begin later. It is kept as long as it does, and as its start or its end waits.
class CSentNotes
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    static constexpr int kNone = 0;

    CSentNotes()
    {
        m_vNotes.reserve(kMost);
        m_vLinks.reserve(kMost);
        Clear();
    }
    void Clear()
    {
        m_vNotes.clear();
        m_vLinks.clear();
        for (int i = 0; i < kRings; ++i)
            m_vLinks.push_back({ i, i });
    }

    TSentNote& operator[](int i) { return m_vNotes[size_t(i - kRings)]; }
    int First(TEvent const& event) { return Find<&TLinks::m_iNext>(RingOf(event), event.m_uPort); }
    int Last(TEvent const& event) { return Find<&TLinks::m_iPrevious>(RingOf(event), event.m_uPort); }
    int Next(int i) { return Find<&TLinks::m_iNext>(i, (*this)[i].m_uPort); }
    int Previous(int i) { return Find<&TLinks::m_iPrevious>(i, (*this)[i].m_uPort); }

    template <class F> int Add(TEvent const& event, TSentNote const& note, F&& isLater) // kNone: there is no room
    {
        int i = Links(kSpare).m_iNext;
        if (i == kSpare) {
            if (m_vLinks.size() == kMost)
                return kNone;
            i = int(m_vLinks.size());
            m_vLinks.push_back({ i, i });
            m_vNotes.push_back(note);
        }
        (*this)[i] = note;
        Use(i);
        Put(i, event, isLater);
        return i;
    }
    template <class F> void Put(int i, TEvent const& event, F&& isLater)
    {
        Move(i, i);
        int iBefore = Links(RingOf(event)).m_iPrevious;
        while (iBefore >= kRings && isLater((*this)[iBefore]))
            iBefore = Links(iBefore).m_iPrevious;
        Move(i, iBefore);
    }
    void LeaveRow(int i)
    {
        if (Links(i).m_iNext == i)
            return;
        Move(i, i);
        Release(i);
    }
    void Use(int i) { ++(*this)[i].m_iUses; }
    void Release(int i)
    {
        if (--(*this)[i].m_iUses == 0)
            Move(i, kSpare);
    }
    template <class F> void ForAll(F&& use) // in the rows; with channel and key
    {
        for (int iRing = 0; iRing < kSpare; ++iRing)
            for (int i = Links(iRing).m_iNext; i != iRing; i = Links(i).m_iNext)
                use((*this)[i], iRing >> 7, iRing & 127);
    }

private:
    // A row is a ring that begins and ends with an element of its own. The last one holds what is free.
    static constexpr int kSpare = 16 * 128, kRings = kSpare + 1;
    static constexpr size_t kMost = 1 << 16;
    struct TLinks
    {
        int m_iPrevious, m_iNext;
    };
    static int RingOf(TEvent const& event) { return event.Channel() << 7 | (event.index & 127); }
    TLinks& Links(int i) { return m_vLinks[size_t(i)]; }
    template <int TLinks::*pNext> int Find(int i, uint8_t uPort)
    {
        do
            i = Links(i).*pNext;
        while (i >= kRings && (*this)[i].m_uPort != uPort);
        return i >= kRings ? i : kNone;
    }
    void Move(int i, int iBefore) // behind that one; behind itself: into no ring
    {
        TLinks& links = Links(i);
        Links(links.m_iPrevious).m_iNext = links.m_iNext;
        Links(links.m_iNext).m_iPrevious = links.m_iPrevious;
        links = { iBefore, iBefore == i ? i : Links(iBefore).m_iNext };
        Links(links.m_iNext).m_iPrevious = Links(iBefore).m_iNext = i;
    }

    std::vector<TSentNote> m_vNotes;
    std::vector<TLinks> m_vLinks;
};
