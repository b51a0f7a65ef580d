#pragma once
#include <cstdint>

// What editors of effects read and send, where the plug-in's class stands in a .cpp file; other plug-ins have it in the
// header of their class. EProperty: for GetProperty and PropertyChanged; ECommand: for Notify; ENews: for Notified.
// guide/editors.md tells the forms.

inline namespace vxdsp {

// ---- Dynamics

// Properties of Adaptive Limiter. They only come with PropertyChanged. Behind the left channel's number comes the
// right one's.
namespace AdaptiveLimiter {
enum EProperty : long {
    kInputLevel = 1000,  // dB
    kOutputLevel = 1002, // dB
    kFirstClears = 1004, // and the next three: false, once at the start
    kInputOver = 1008,   // true when the level reaches 0 dB
    kOutputOver = 1010,
    kInputPeakText = 1012, // the highest level yet, such as "-8.2 dB"
    kOutputPeakText,
    kLastProperty = kOutputPeakText
};
enum ECommand : long { kClearInputPeak = 1000, kClearOutputPeak }; // the highest levels are looked for anew
enum ENews : long { kNewsReset = 1002 };
} // namespace AdaptiveLimiter

// Properties of Compressor
namespace Compressor {
enum EProperty : long {
    // SetProperty asks for the curve with a TCurve. In the next IdleTick, PropertyChanged brings it back, with a float
    // behind it for each point: the gain in dB.
    kCurve = 1008
};
struct TCurve
{
    float m_fFrom = 0.0f, m_fTo = 0.0f; // levels, dB
    long m_lPoints = 0;
};
} // namespace Compressor

// Properties of DeEsser
namespace DeEsser {
enum EProperty : long {
    // "Detector" and "Suppressor": an int32 for each column of the picture but four, from 200 Hz to 20 kHz. That is
    // 14 - height - 4 dB of the detector's filter, and -3 dB of the suppressor's.
    kCurves = 1000,
    kActivity // 1 while it softens an s, else 0; only comes with PropertyChanged
};
enum ECommand : long { kEditorSize = 1000 }; // "width" and "height" of the picture; without them kCurves is empty
} // namespace DeEsser

// Properties of DeEsser 2: none
namespace DeEsser2 {
enum ECommand : long {
    kEditorSize = 1000, // does nothing
    // The new position of "Max Reduction" or "Threshold", whose handle is dragged on the picture
    kDragsReduction = 1002,
    kDragsThreshold = 1004
};
} // namespace DeEsser2

// Properties of Limiter: none
namespace Limiter {
enum ENews : long { kNewsReduction = 1000, kNewsReset }; // kNewsReduction: in dB
} // namespace Limiter

// Properties of Quadrant: heights of bars, from 0 to 1. Bands are sub-identifiers and keys, 0 is the lowest.
namespace Quadrant {
enum EProperty : long {
    kNumBandsProperty = 1000,
    kBandMeters,   // "graph" and "meters": the identifiers of kGraph and kLevels, to be asked for now
    kGraph,        // kBandGain of all bands
    kLevels,       // kBandLevels of all bands
    kBandGain,     // 0: 20 dB softer, 0.5: as it was, 1: 20 dB louder
    kBandLevels,   // "in" and "out". 0.02: -60 dB, 0.14: -40, 0.37: -20, 0.49: -10, 0.73: 0, 0.96: 10
    kMasterMeters, // "left" and "right": kMasterLeft and kMasterRight
    kMasterLeft,   // 0: -60 dB, 0.15: -40, 0.49: -10, 1: 10
    kMasterRight
};
} // namespace Quadrant

// Properties of Surround Compressor
namespace SurroundCompressor {
enum EProperty : long { kMeters = 1000 }; // a TMeterRecord
struct TMeterRecord                       // positions from 0 to 1
{
    float m_afInput[8] = {};                       // 0: -50 dB, 0.32: -20, 0.49: -10, 0.66: -5, 0.83: -2, 1: 0
    float m_afReduction[8] = {};                   // the same from the other end: 0 is no reduction, 1 are 50 dB
    float m_afOutput[8] = {};                      // 0: -20 dB, 1: 20
    float m_fLimits = 0.0f, m_fLFELimits = 0.0f;   // 1 while the limiter works
    float m_fLimiter = 0.0f, m_fLFELimiter = 0.0f; // its threshold, as m_afOutput
    uint32_t m_uDriving = 0; // bits of the channels that determine their group's gain, in the order on the screen
    int32_t m_iChannels = 0, m_iLFE = -1;
};
enum ENews : long { kNewsMode = 1000 }; // 0 for the modes 1 to 3, else 1
} // namespace SurroundCompressor

// Properties of Vovor Compressor
namespace VovorCompressor {
// int64: way of the needle in pixels. 0: no reduction, 24: 1 dB, 84: 6 dB, 128: 13.3 dB, 216: 50 dB
enum EProperty : long { kNeedle = 1000 };
} // namespace VovorCompressor

// ---- Delays, filters and pitch

// Properties of AutoFilter
namespace AutoFilter {
enum EProperty : long {
    kHasTempo = 1000, // whether the host has a song's tempo
    kRateText         // the LFO's rate, such as "0.954Hz"
};
} // namespace AutoFilter

// Properties of Stereo Delay: none
namespace StereoDelay {
enum ENews : long { kNewsTempo = 1000 }; // the song's, in BPM
} // namespace StereoDelay

// Properties of Rizoz Eridaredev
namespace RizozEridaredev {
enum EProperty : long { kNotes = 1000 }; // empty: asking for it brings the live values "Deviation" and "Current Note"
} // namespace RizozEridaredev

// Properties of Vezov Ududarerire: none
namespace VezovUdudarerire {
// The note that is sung, in tenths of a semitone above A 0; the lowest int: none
enum ENews : long { kNewsNote = 1000 };
} // namespace VezovUdudarerire

// ---- Meters

// Properties of Correlation Meter
namespace Correlation {
// Four floats from -1 to 1: now, lowest and highest of the last time, lowest since kResetHold
enum EProperty : long { kReadings = 1000 };
enum ECommand : long { kResetHold = 1000 };
} // namespace Correlation

// Properties of DivazOzade. Its levels are live values.
namespace DivazOzade {
enum EProperty : long {
    // Points of the goniometer since the last call; sub-identifier 1: of the second one. "NumPoints"; "XYPath": x of
    // all
    // points, then y, mostly from 0 to 1, as a VXPlugInUserDataCpp_Data
    kGoniometer = 1000,
    // "NumPairs"; "CorrPairs": 16 TCorrelationPair; "ChannelIDs": 8 uint64, the host's; "LFEChannel": -1 without one.
    // The
    // second and third are a VXPlugInUserDataCpp_Data.
    kPairs
};
enum ECommand : long { // those of peaks and margins with a channel, or without data for all
    kRefresh = 1000,
    kResetAll,
    kResetPeakMargin,
    kResetPeakHold,
    kResetCorrelation,
    kResetAnalyzer,
    kHostResumes, // after a pause
    kResetRMSMargin,
    kRestartLoudness,
    kResetPeak = 1010
};
enum ENews : long { kNewsReset = 1009 };
} // namespace DivazOzade

// Properties of Level Meter: none. Its levels are live values.
namespace LevelMeter {
enum ECommand : long { kResetMargins = 1000, kResetPeakMargin = 1002, kResetRMSMargin };
} // namespace LevelMeter

// ---- Mixing and test signals

// Properties of Stereo Spread
namespace StereoSpread {
enum EProperty : long {
    // SetProperty asks for the curve with three int32: the picture's width and height, and 1. In the next IdleTick,
    // PropertyChanged brings int32s: width, height, width, and for each column how far the sound leans to one side, in
    // pixels.
    kCurve = 1000
};
} // namespace StereoSpread

// Properties of Test Oscillator
namespace TestOscillator {
enum EProperty : long { kSweepFrequency = 1000 }; // a float, Hz
} // namespace TestOscillator

// ---- Modulation

// Properties of Rotor Cabinet
namespace RotorCabinet {
enum EProperty : long { kRotorState = 1000 }; // four floats: see CLeslie::TRotorState
} // namespace RotorCabinet

// Properties of Swiveler. They only come with PropertyChanged.
namespace Swiveler {
enum EProperty : long {
    kShownShift = 1000, // Hz
    // The LFO's shape; SetProperty asks for it again. An int32, 300, and as many floats: a cycle from -1 to 1, and two
    // that are drawn smaller
    kShownLfo,
    kShownLevel // of the envelope follower
};
} // namespace Swiveler

// Properties of Tremolo and Auto-Pan
namespace Tremolo {
enum EProperty : long {
    // Two cycles of the level. "channels": "x" and "y" of each speaker but the LFE, from 0 to 1, and "phaseX", where it
    // begins to fade; "offsetX", "symmetryX" and "symmetryY": places of the handles
    kGraph = 1000,
    kNumChannels // an int32, without the LFE
};
enum ECommand : long { kAskGraph = 1000 }; // with an int32: how many points; without it there is no kGraph
} // namespace Tremolo

// ---- Reverbs

// Properties of Grotto
namespace Grotto {
enum EProperty : long { kEnvelope = 1000 }; // six floats, the parameters from "Predelay" to "Release"
} // namespace Grotto
}
