#pragma once
#include <cstdint>
#include <string>
#include <vector>

inline namespace vxdsp {

// A standard MIDI file, track by track
struct TMidiFile
{
    struct TEvent
    {
        uint64_t m_uTick;
        uint32_t m_uTempo; // microseconds per quarter note; 0: the event is the message in m_aBytes
        uint8_t m_aBytes[3];
    };
    struct TTrack
    {
        std::vector<TEvent> m_vEvents; // in order of time
        uint64_t m_uEnd = 0;           // ticks
    };
    struct TNote
    {
        double m_dStart, m_dLength; // beats, that is quarter notes
        uint8_t m_uChannel, m_uNote, m_uVelocity;
    };

    struct TSignature
    {
        uint64_t m_uTick;
        // Numerator, denominator as a power of two, MIDI clocks per metronome click, 32nd notes per quarter note
        uint8_t m_aBytes[4];
    };

    uint32_t m_uTicksPerBeat = 0;
    std::vector<TSignature> m_vSignatures; // of all tracks, in order of time
    std::vector<TTrack> m_vTracks;

    double Beats(uint64_t uTicks) const { return double(uTicks) / double(m_uTicksPerBeat); }
    // Sorted by start; notes that are never released end with the track
    std::vector<TNote> NotesOf(const TTrack& track) const;
};

// Reads formats 0 and 1 with times in beats. Answers what is wrong with the file, or an empty text.
std::string LoadMidiFile(const std::string& sPath, TMidiFile& file);
std::string ParseMidiFile(const std::string& sContent, TMidiFile& file);
}
