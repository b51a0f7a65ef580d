#pragma once

// What editors of MIDI effects read and set, where the plug-in's class stands in a .cpp file; guide/editors.md tells
// what the words mean, and what holds where a comment says nothing else

inline namespace vxdsp {

// Properties of Chord Trigger. Those by key are dictionaries for the keys from 21 to 108.
namespace ChordTrigger {
enum EProperty : long {
    // In "Multi": by key from 0 to 127, the name of its chord. In "Single": the chord's notes, by semitones from the
    // key that plays it; their names mean nothing.
    kMemory = 1000,
    kInputKeys,  // by key: 1 if it is held, else 0
    kOutputKeys, // by key: 0 if it is silent, 1 if it passes, 2 if a chord has it, 3 for both
    // Set to a dictionary with a code by key: 0x90 (pressed) or 0x80 (let go), plus the keyboard, a
    // CChordLearner::ESource
    kClicks,
    kLearnState, // one entry: a CChordLearner::EState, by whether "Learn" is on
    kShift       // set to "rangeOffset": in "Multi", moves the chords along the keyboard by as many semitones
};
} // namespace ChordTrigger

// Properties of Diduduz
namespace Diduduz {
enum EProperty : long {
    kAvailable = 1000, // whether kRegion has something
    kRegion // what was recorded since the last call, as CMidiArpeggiatorShell::kPropArpeggioRegion; null: nothing
};
} // namespace Diduduz

// Properties of Modulator
namespace Modulator {
enum EProperty : long {
    kLfoGraph = 1000, // two cycles: 512 floats from -1 to 1
    kLfoValues,       // an array of the values since the last call, 16 at most, from 0 to 127
    kEnvValues,
    kLfoRate,    // Hz
    kEnvDuration // ms
};
} // namespace Modulator

// Properties of Monitor. All are dictionaries.
namespace MidiMonitor {
enum EProperty : long {
    kKeyboard = 1000, // by key from 21 to 108: 1 if it is held, else 0
    kDisplay1,        // the last value of "Display 1 Controller", from 0 to 127, with the key 1
    kDisplay2,
    kKnob1,
    kKnob2,
    kVelocities // those that have come since the last call, 128 notes at most: from 0 to 1, both as keys and as values
};
} // namespace MidiMonitor

// Properties of Velocity Processor
namespace VelocityProcessor {
enum EProperty : long {
    // For each velocity from 0 to 127 the one that comes out, as floats: -1 is 0, 1 is 127
    kCurve = 1000,
    // With "Compress or Expand", a dictionary of the notes since the last call: the velocity that came out by the one
    // that went in, both from 0 to 1. For the end of a note, 2 is added to the latter.
    kRecentNotes,
    kThresholdPoint // the velocity that comes out at the threshold, from 0 to 1; announced by kCurve
};
} // namespace VelocityProcessor
}
