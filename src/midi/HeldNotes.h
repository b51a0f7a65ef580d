#pragma once
#include "platform/BoundedList.h"
#include "platform/MidiControllers.h"
#include "platform/MidiEvent.h"

inline namespace vxdsp {

// A note that an effect has sent on, perhaps at another pitch
struct THeldNote
{
    THeldNote() = default;
    THeldNote(CMidiEvent<ZeroExtension> const& event, int iSent)
        : m_uStatus(event.status), m_uArticulation(event.articulation), m_uVelocity(uint8_t(event.GetData2())),
          m_uPort(event.m_uPort), m_bRealtime(event.m_bRealtime), m_iKey(event.GetData1()), m_iSent(iSent)
    {}
    bool IsSameKey(CMidiEvent<ZeroExtension> const& event) const // whatever the channel and the articulation
    {
        return event.GetData1() == m_iKey && event.m_uPort == m_uPort;
    }
    int DifferenceFrom(CMidiEvent<ZeroExtension> const& event) const // 0 to 3: the channel counts 2, the articulation 1
    {
        return 2 * (event.Channel() != (m_uStatus & 0x0F)) + (event.articulation != m_uArticulation);
    }
    // The note's start with a velocity, its end with 0
    CMidiEvent<ZeroExtension> Event(long lTime, int iNote, int iVelocity) const
    {
        CMidiEvent<ZeroExtension> event(lTime, uint8_t((iVelocity ? 0x90 : 0x80) | (m_uStatus & 0x0F)), iNote,
                                        iVelocity);
        event.articulation = m_uArticulation;
        event.m_uPort = m_uPort;
        event.m_bRealtime = m_bRealtime;
        return event;
    }

    uint8_t m_uStatus = 0, m_uArticulation = 0, m_uVelocity = 0, m_uPort = 0;
    bool m_bRealtime = false;
    bool m_bBeforeReset = false; // began before a reset or panic: its end may be lost, its key struck again since
    int m_iKey = 0, m_iSent = 0; // as received, and as sent
};

// Held notes in the order in which they began. A note that finds no room must not be sent, so that none hangs.
template <class T = THeldNote, size_t uRoom = 1024> class CHeldNotes : public TBoundedList<T, uRoom>
{
public:
    template <class F> bool Take(F&& isWanted, T& note) // the first one that is wanted
    {
        T* const p = std::find_if(this->begin(), this->end(), isWanted);
        if (p == this->end())
            return false;
        note = *p;
        this->erase(p);
        return true;
    }
    // Takes the note that an event ends: of the key's notes the one that differs least from the event, and the oldest
    // of these. The articulation may have changed since the note began, with bAnyChannel the channel, too; the event
    // gets back those with which the note began.
    bool TakeEnded(CMidiEvent<ZeroExtension>& event, T& note, bool bAnyChannel = false)
    {
        T* pBest = nullptr;
        int iLeast = bAnyChannel ? 4 : 2;
        for (T& n : *this)
            if (const int i = n.DifferenceFrom(event); n.IsSameKey(event) && i < iLeast) {
                pBest = &n;
                iLeast = i;
            }
        if (!pBest)
            return false;
        note = *pBest;
        this->erase(pBest);
        event.status = uint8_t((event.status & 0xF0) | (note.m_uStatus & 0x0F));
        event.articulation = note.m_uArticulation;
        return true;
    }
    // All notes that the key of an event has started, for pressure on the key. False: there are none.
    template <class F> bool ForEachOf(CMidiEvent<ZeroExtension> const& event, F&& use) const
    {
        bool bHeld = false;
        for (T const& n : *this)
            if (n.IsSameKey(event) && n.DifferenceFrom(event) < 2) {
                use(n);
                bHeld = true;
            }
        return bHeld;
    }
    void NoteReset() // whatever is held sounds on
    {
        for (T& n : *this)
            n.m_bBeforeReset = true;
    }
    // After a panic all keys of its channel count as let go. They stay, since their own ends may still come.
    template <class F> void LetGo(CMidiEvent<ZeroExtension> const& panic, F&& use)
    {
        for (T& n : *this)
            if ((n.m_uStatus & 0x0F) == panic.Channel()) {
                use(n);
                n.m_bBeforeReset = true;
            }
    }
    void ForgetLost(CMidiEvent<ZeroExtension> const& on) // notes without an end, whose key is struck again
    {
        this->erase_if([&](T const& n) { return n.m_bBeforeReset && n.IsSameKey(on) && n.DifferenceFrom(on) < 2; });
    }
    template <class F> void TakeAll(F&& isWanted, auto&& use)
    {
        for (T note; Take(isWanted, note);)
            use(note);
    }
};

// A note-on that makes a sound
inline bool IsNoteOn(CMidiEvent<ZeroExtension> const& event) { return event.Kind() == 0x90 && event.GetData2() > 0; }
inline bool IsNoteOff(CMidiEvent<ZeroExtension> const& event)
{
    return event.Kind() == 0x80 || (event.Kind() == 0x90 && event.GetData2() == 0);
}
inline bool IsKeyPressure(CMidiEvent<ZeroExtension> const& event) { return event.Kind() == 0xA0; }
inline bool IsAllSoundOff(CMidiEvent<ZeroExtension> const& event)
{
    return event.Kind() == 0xB0 && event.GetData1() == kCCAllSoundOff;
}
inline bool IsPanic(CMidiEvent<ZeroExtension> const& event)
{
    return IsAllSoundOff(event) || (event.Kind() == 0xB0 && event.GetData1() == kCCAllNotesOff);
}
// The range includes both ends. With iFirst above iLast, it is everything but what lies between them.
inline bool IsInRange(int i, int iFirst, int iLast)
{
    return iFirst <= iLast ? i >= iFirst && i <= iLast : i >= iFirst || i <= iLast;
}
}
