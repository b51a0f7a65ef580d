/*
 * Loads all notes when it is constructed and then only moves an index through them, so rewinding
 * never reads the file again.
 */
#include "quasar/content/QuasarMidiFileIterator.h"

inline namespace vxdsp {

QuasarMidiFileIterator::QuasarMidiFileIterator(std::string const& sPath)
{
    TMidiFile file;
    // An empty answer means success. The loop stops at the first track that yields notes.
    if (LoadMidiFile(sPath, file).empty())
        for (size_t i = 0; i < file.m_vTracks.size() && m_vNotes.empty(); ++i)
            m_vNotes = file.NotesOf(file.m_vTracks[i]);
}

bool QuasarMidiFileIterator::rewind()
{
    m_uNext = 0;
    return hasNextEvent();
}

std::pair<double, double> QuasarMidiFileIterator::getNextNoteEventAndBeatPos(QuasarMidiEvent& event)
{
    if (!hasNextEvent())
        return { 0.0, 0.0 };
    const TMidiFile::TNote& note = m_vNotes[m_uNext++];
    event = { 0, 0.0f, 0x90, 0, note.m_uNote, note.m_uVelocity };
    return { note.m_dStart, note.m_dStart + note.m_dLength };
}
}
