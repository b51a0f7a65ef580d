#pragma once
#include "quasar/Types.h"
#include "platform/MidiFile.h"
#include <string>
#include <utility>

inline namespace vxdsp {

// The notes of a MIDI file, one by one: those of the first track that has any. Many files begin with a track for the
// tempo. A file that can't be read has none. For callers outside the library.
class QuasarMidiFileIterator
{
public:
    explicit QuasarMidiFileIterator(std::string const& sPath);
    bool rewind(); // false: no notes
    bool hasNextEvent() const { return m_uNext < m_vNotes.size(); }
    // Stores the note-on, and answers the note's start and end in beats. After the last note: 0 and 0, and event stays
    // as it is.
    std::pair<double, double> getNextNoteEventAndBeatPos(QuasarMidiEvent& event);

private:
    std::vector<TMidiFile::TNote> m_vNotes;
    size_t m_uNext = 0;
};
}
