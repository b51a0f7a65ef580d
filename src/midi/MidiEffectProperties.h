#pragma once

// What editors of MIDI effects read and set, where the plug-in's class stands in a .cpp file

inline namespace vxdsp {

// Properties of Chord Trigger. Keys go from 21 to 108.
namespace ChordTrigger {
enum EProperty : long {
    kMemory = 1000, // names of the chords by key
    kInputKeys,     // by key: whether it is held
    kOutputKeys,    // by key: 1 if it passes, 2 if a chord has it, 3 for both
    kClicks,        // set to what happens to keys: 0x90 (pressed) or 0x80, plus the keyboard, a CChordLearner::ESource
    kLearnState,    // CChordLearner::EState by whether "Learn" is on
    kShift          // set to "rangeOffset": moves the chords by semitones
};
} // namespace ChordTrigger

// Properties of Diduduz
namespace Diduduz {
enum EProperty : long {
    kAvailable = 1000, // whether something was recorded
    kRegion            // what was recorded since the last call, as CMidiArpeggiatorShell::kPropArpeggioRegion
};
} // namespace Diduduz

// Properties of Modulator
namespace Modulator {
enum EProperty : long {
    kLfoGraph = 1000, // two cycles: 512 floats from -1 to 1
    kLfoValues,       // sent since the last call, from 0 to 127
    kEnvValues,
    kLfoRate,    // Hz
    kEnvDuration // ms
};
} // namespace Modulator

// Properties of Velocity Processor
namespace VelocityProcessor {
enum EProperty : long {
    kCurve = 1000, // 128 floats from -1 to 1: the velocity that comes out for each that goes in
    kRecentNotes, // since the last call, velocities from 0 to 1: what came out by what went in, plus 2 for a note's end
    kThresholdPoint // the curve at the threshold, from 0 to 1
};
} // namespace VelocityProcessor
}
