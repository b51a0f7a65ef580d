/*
 * Makes note events from harmonic groups and onsets. With each spectrum OnSpectrum lists in
 * m_Played what sounds, continues or ends the entries of m_Active, and begins new ones if note-ons
 * are wanted. A new note waits in m_Active unreported until Continue has seen it often enough; End
 * then closes it. m_NoteOns keeps copies of the latest reported notes, also after their end, for
 * IsLeftOver and Resume.
 */
#include "analysis/notes/NoteFinderBlind.h"
#include <algorithm>

inline namespace vxdsp {

CNoteFinderBlind::CNoteFinderBlind(CProcData& procData, long lDecimation, bool bTransients)
    : CNoteFinderAlgo(procData, lDecimation, bTransients)
{
    m_Groups.m_lAgeThreshold = 60;
    m_Groups.m_lExtraPartials = 1;
}

void CNoteFinderBlind::SetTypeOfEventsCollected(bool bNoteOns, bool bNoteOffs, bool bPitchTracking)
{
    m_bNoteOns = bNoteOns;
    m_bNoteOffs = bNoteOffs;
    m_bPitchTracking = bPitchTracking;
}

uint8_t CNoteFinderBlind::Velocity(float fLevel) const
{
    return uint8_t(std::clamp(12.7f * (1.0f - std::max(m_fThreshold, fLevel) / m_fThreshold), 0.0f, 127.0f));
}

void CNoteFinderBlind::OnSpectrum()
{
    m_Groups.Find(false);
    m_Groups.Track();
    FindPlayed();
    FindAlso(m_Overtones);
    FindAlso(m_Neighbours);
    for (TActiveNote* p = m_Active.begin(); p != m_Active.end();) {
        // m_iNote is the note a tone came from, so a note finds its tone although the pitch has
        // just changed. With pitch tracking, 60 gliding to 61 matches at 60 and gets an offset of
        // 1, so 61 is looked for next time. Without it, Begin starts 61 at once and a confirmed 60
        // ends with the next spectrum.
        const int iKey = p->m_Event.m_u8Data1 + (m_bPitchTracking ? p->m_iPitchOffset : 0);
        TPlayed const* const pPlayed =
            std::find_if(m_Played.begin(), m_Played.end(), [=](auto const& played) { return played.m_iNote == iKey; });
        if (pPlayed != m_Played.end())
            Continue(*p++, *pPlayed);
        else {
            // The loss of a note shows late, so its end is dated back by the latency, but not
            // before 0.
            End(*p, std::max<int64_t>(HopTime() - GetNoteOffLatency(), 0));
            p = m_Active.erase(p);
        }
    }
    // Comes last because it compares with the keys that Continue has just updated.
    if (m_bNoteOns)
        Begin();
}

void CNoteFinderBlind::FindPlayed()
{
    CHarmonicGroups::TGroups const& tones = m_Groups.Tones();
    m_Played.clear();
    for (size_t i = 0; i < tones.size(); ++i) {
        const int iNote = m_Groups.Note(tones[i].m_fHz);
        // Indices into the tones are used until Begin is through, so the tones must keep their
        // order until then; FindAlso only appends.
        m_Played.push_back({ i, iNote - tones[i].m_iNoteChange, iNote });
    }
}

// Looks for single notes that may hide among the harmonics of others
void CNoteFinderBlind::FindAlso(TBoundedList<int, 32> const& notes)
{
    for (int iNote : notes) {
        CHarmonicGroups::TLoudest loudest;
        const float fHz = m_Groups.NoteFrequency(iNote);
        const bool bKnown = std::any_of(m_Played.begin(), m_Played.end(),
                                        [=](auto const& played) { return played.m_iNoteNow == iNote; });
        if (bKnown || m_Groups.Tones().full() || !m_Groups.IsAt(fHz, false, false, loudest))
            continue;
        CHarmonicGroups::TGroup tone;
        tone.m_fHz = fHz;
        tone.m_fLevel = loudest.m_fLevel;
        tone.m_llOnset = BirthTime();
        m_Played.push_back({ m_Groups.Tones().size(), iNote, iNote });
        m_Groups.Tones().push_back(tone);
    }
}

// Until a note is confirmed it may still change
void CNoteFinderBlind::Continue(TActiveNote& note, TPlayed const& played)
{
    CHarmonicGroups::TGroup const& tone = m_Groups.Tones()[played.m_uTone];
    const int iChange = played.m_iNoteNow - played.m_iNote;
    VXDSPEvent& event = note.m_Event;
    event.m_llLength += kHop;
    if (note.m_lState == kConfirmed) {
        if (!m_bPitchTracking)
            return;
        VXDSPEvent pressure = event;
        pressure.m_llPosition = HopTime() - GetAnalysisSpan();
        pressure.m_llLength = 0;
        pressure.m_u16Status = 0xA0;
        pressure.m_u8Data2 = Velocity(tone.m_fLevel);
        // The key stays that of the note-on; the detune tells how far the pitch is from it now.
        pressure.m_fDetune = m_Groups.Detune(tone.m_fHz, event.m_u8Data1);
        AddEvent(pressure);
        note.m_iPitchOffset += iChange;
    } else if (iChange != 0) {
        event.m_u8Data1 = uint8_t(played.m_iNoteNow);
        note.m_lState = 1;
    } else if (note.m_lState < kSpectraToConfirm)
        ++note.m_lState;
    else {
        // At least 1, since a note-on with velocity 0 means a note-off in MIDI.
        event.m_u8Data2 = std::max<uint8_t>(Velocity(tone.m_fLevel), 1);
        event.m_fDetune = m_bPitchTracking ? m_Groups.Detune(tone.m_fHz, event.m_u8Data1) : 0.0f;
        AddEvent(event);
        if (m_NoteOns.full())
            m_NoteOns.erase(m_NoteOns.begin());
        m_NoteOns.push_back(event);
        note.m_lState = kConfirmed;
    }
}

// A note that only flared up, or has turned out to be an overtone, gets a length of 1
void CNoteFinderBlind::End(TActiveNote const& note, int64_t llEnd)
{
    if (note.m_lState != kConfirmed)
        return;
    // Dated back, the end of a flare falls before its start: seen at 100000 and lost at 120000,
    // with a latency of 26000, it would end at 94000.
    const bool bNote = llEnd > note.m_llSeen && !WasOvertone(note);
    const auto setLength = [&](auto& events) {
        // Goes from the newest event back, as the same key may have been played before.
        for (size_t i = events.size(); i-- > 0;)
            if (events[i].m_u16Status == 0x90 && events[i].m_u8Data1 == note.m_Event.m_u8Data1) {
                events[i].m_llLength = bNote ? llEnd - events[i].m_llPosition : 1;
                return;
            }
    };
    if (!bNote || !m_bNoteOffs) {
        setLength(m_Events);
        setLength(m_NoteOns);
    }
    if (!m_bNoteOffs)
        return;
    VXDSPEvent off = note.m_Event;
    off.m_llPosition = llEnd;
    off.m_llLength = bNote ? off.m_llLength : 1;
    off.m_u16Status = 0x80;
    off.m_u8Data2 = 0;
    AddEvent(off);
}

void CNoteFinderBlind::OnSoundEnds(int64_t llEnd)
{
    // The end is known exactly here, so no latency is taken off as in OnSpectrum.
    for (TActiveNote const& note : m_Active)
        End(note, llEnd);
}

// Partials show up to a quarter of a second after the onset that brought them
int64_t CNoteFinderBlind::OnsetOf(CHarmonicGroups::TGroup const& tone) const
{
    const int64_t llHalf = m_llQuarterSecond / 2;
    // The window reaches from a quarter of a second before the tone's onset up to it: at 48 kHz,
    // from 88000 to 100000 for a tone at 100000. Without a strong enough onset in it, the tone's
    // own time stands.
    CTransient const* const p = FindTransient(tone.m_llOnset - llHalf, llHalf, llHalf, 0.3f * m_fTransientStrength);
    return p ? p->m_llPosition : tone.m_llOnset;
}

// High partials may show before their fundamental does, and be taken for a note until then
bool CNoteFinderBlind::WasOvertone(TActiveNote const& note) const
{
    static constexpr float kUntilThen = 0.2f; // seconds at most
    const float fHz = m_Groups.NoteFrequency(note.m_Event.m_u8Data1);
    CHarmonicGroups::TGroups const& tones = m_Groups.Tones();
    return note.m_Event.m_llLength < int64_t(kUntilThen * m_pProcData.m_fFs) && m_Groups.Lives(fHz) &&
           std::any_of(tones.begin(), tones.end(), [&](CHarmonicGroups::TGroup const& tone) {
               return CHarmonicGroups::MayBeOvertone(fHz, tone.m_fHz) &&
                      std::abs(OnsetOf(tone) - note.m_Event.m_llPosition) < m_Groups.m_llTogether;
           });
}

// Overtones count as tones once the note below them has gone. They are notes only if they began at another time than
// it.
bool CNoteFinderBlind::IsLeftOver(CHarmonicGroups::TGroup const& tone, int64_t llOnset) const
{
    const int iNote = m_Groups.Note(tone.m_fHz);
    const auto isBelow = [=, this](VXDSPEvent const& e) {
        return e.m_u8Data1 < iNote && std::abs(e.m_llPosition - llOnset) < m_Groups.m_llTogether;
    };
    // With a threshold of 60, a tone of age 61 or less passes as a note, whatever began below it.
    return tone.m_lAge > m_Groups.m_lAgeThreshold + 1 &&
           (std::any_of(m_NoteOns.begin(), m_NoteOns.end(), isBelow) ||
            std::any_of(m_Active.begin(), m_Active.end(), [=](auto const& note) { return isBelow(note.m_Event); }));
}

// Continues a note that was lost for a moment
void CNoteFinderBlind::Resume(TActiveNote& note) const
{
    // With note-offs the end has been reported already, so the note has to come anew.
    if (m_bNoteOffs)
        return;
    for (VXDSPEvent const& e : m_NoteOns)
        if (e.m_u8Data1 == note.m_Event.m_u8Data1 && e.m_llPosition == note.m_Event.m_llPosition) {
            // Being confirmed, it isn't reported a second time, and End will rewrite the length of
            // the old event.
            note.m_Event = e;
            note.m_lState = kConfirmed;
        }
}

void CNoteFinderBlind::Begin()
{
    for (TPlayed const& played : m_Played) {
        const bool bKnown = std::any_of(m_Active.begin(), m_Active.end(), [&](TActiveNote const& note) {
            return note.m_Event.m_u8Data1 + note.m_iPitchOffset == played.m_iNoteNow;
        });
        if (bKnown)
            continue;
        CHarmonicGroups::TGroup const& tone = m_Groups.Tones()[played.m_uTone];
        const bool bMoved = played.m_iNoteNow != played.m_iNote;
        TActiveNote note;
        // m_llSeen is when the tone showed, while the position may go back to the onset before it.
        // A tone that has changed its note has an onset from before the change, so both take the
        // present time instead.
        note.m_llSeen = bMoved ? BirthTime() : tone.m_llOnset;
        note.m_Event.m_llPosition = bMoved ? BirthTime() : OnsetOf(tone);
        note.m_Event.m_llLength = 1;
        note.m_Event.m_u16Status = 0x90;
        note.m_Event.m_u8Channel = 1;
        note.m_Event.m_u8Data1 = uint8_t(played.m_iNoteNow);
        note.m_Event.m_u8Data2 = std::max<uint8_t>(Velocity(tone.m_fLevel), 1);
        // A left-over tone isn't stored in m_Active, so it is tested again with each spectrum in
        // which it sounds.
        if (!bMoved && IsLeftOver(tone, note.m_Event.m_llPosition))
            continue;
        Resume(note);
        m_Active.push_back(note);
    }
}
}
