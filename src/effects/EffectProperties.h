#pragma once
#include <cstdint>

// What editors of effects read and send, where the plug-in's class stands in a .cpp file; other plug-ins have it in the
// header of their class. EProperty: for GetProperty and PropertyChanged; ECommand: for Notify; ENews: for Notified.
// guide/editors.md tells what the words mean, and what holds where a comment says nothing else.

inline namespace vxdsp {

// ---- Dynamics

// Properties of Adaptive Limiter. They only come with PropertyChanged, in each IdleTick. Levels and overs have two
// numbers: the given one is the left channel's, the next one the right channel's.
namespace AdaptiveLimiter {
enum EProperty : long {
    kInputLevel = 1000, // dB; -100 or less: silence
    kOutputLevel = 1002,
    kFirstClears = 1004, // this and the next three: false, once at the start
    kInputOver = 1008,   // true whenever the level is 0 dB or more; never false
    kOutputOver = 1010,
    kInputPeakText = 1012, // the highest level of both channels yet, such as "-8.2 dB", whenever it rises
    kOutputPeakText,
    kLastProperty = kOutputPeakText
};
enum ECommand : long { kClearInputPeak = 1000, kClearOutputPeak }; // begin to look for the highest level anew
enum ENews : long { kNewsReset = 1002 };                           // the plug-in was reset
} // namespace AdaptiveLimiter

// Properties of Compressor
namespace Compressor {
enum EProperty : long {
    // Set it to a TCurve to ask for the curve. In the next IdleTick, PropertyChanged brings the TCurve back. Behind it
    // comes a float for each point, the gain in dB with the make-up gain, and one more float, 0.
    kCurve = 1008
};
struct TCurve
{
    float m_fFrom = 0.0f, m_fTo = 0.0f; // input levels of the first and the last point, dB
    long m_lPoints = 0;                 // 2 to 65536
};
} // namespace Compressor

// Properties of DeEsser
namespace DeEsser {
enum EProperty : long {
    // "Detector" and "Suppressor": an int32 for each column from 200 Hz to 20 kHz, four fewer than the picture is wide.
    // They are pixels, counted downwards: 14 - height - 4 * dB for the detector's filter, and -3 * dB for the
    // suppressor's. Never announced.
    kCurves = 1000,
    kActivity // 1 while it softens an s, else 0; only comes with PropertyChanged, in each IdleTick
};
enum ECommand : long { kEditorSize = 1000 }; // "width" and "height" of the picture; without them kCurves has no bytes
} // namespace DeEsser

// Properties of DeEsser 2: none
namespace DeEsser2 {
enum ECommand : long {
    kEditorSize = 1000, // does nothing
    // The new position of "Max Reduction" or "Threshold", whose handle is dragged in the picture
    kDragsReduction = 1002,
    kDragsThreshold = 1004
};
} // namespace DeEsser2

// Properties of Limiter: none
namespace Limiter {
enum ENews : long {
    kNewsReduction = 1000, // dB, from 0 on; in each IdleTick
    kNewsReset             // the plug-in was reset
};
} // namespace Limiter

// Properties of Quadrant. Bands are sub-identifiers and keys, from 0, the lowest, to 3. Gains and levels are heights of
// bars from 0 to 1. While sound comes, and once afterwards, each IdleTick announces kBandMeters and kMasterMeters.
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
enum EProperty : long { kMeters = 1000 }; // a TMeterRecord; announced in each IdleTick while sound comes
struct TMeterRecord                       // positions from 0 to 1; arrays are in the order of the DSP channels
{
    float m_afInput[8] = {};                       // 0: -50 dB, 0.32: -20, 0.49: -10, 0.66: -5, 0.83: -2, 1: 0
    float m_afReduction[8] = {};                   // 0: none, 0.32: 2 dB, 0.49: 5, 0.66: 10, 0.83: 20, 1: 50
    float m_afOutput[8] = {};                      // 0: -20 dB, 1: 20
    float m_fLimits = 0.0f, m_fLFELimits = 0.0f;   // 1 while the limiter works
    float m_fLimiter = 0.0f, m_fLFELimiter = 0.0f; // the limiter's threshold, with the scale of m_afOutput
    uint32_t m_uDriving = 0; // a bit for each channel that determines its group's gain, in the order on the screen
    int32_t m_iChannels = 0, m_iLFE = -1; // m_iLFE -1: there is none
};
enum ENews : long { kNewsMode = 1000 }; // "Mode" has changed. 0: it is 1 to 3, 1: another one
} // namespace SurroundCompressor

// Properties of Vovor Compressor
namespace VovorCompressor {
enum EProperty : long {
    // An int64 in a VXPlugInUserDataCpp_Data: by how many pixels the needle has moved. 0: no reduction, 24: 1 dB,
    // 84: 6 dB, 128: 13.3 dB, 216: 50 dB. Announced in each IdleTick.
    kNeedle = 1000
};
} // namespace VovorCompressor

// ---- Delays, filters and pitch

// Properties of AutoFilter. Never announced.
namespace AutoFilter {
enum EProperty : long {
    kHasTempo = 1000, // whether the host has songs with a tempo
    kRateText // with "Beat Sync" the LFO's note value; else a rate of old settings, which isn't heard: see "LFO Rate"
};
} // namespace AutoFilter

// Properties of Stereo Delay: none
namespace StereoDelay {
enum ENews : long { kNewsTempo = 1000 }; // the song's new tempo, in BPM
} // namespace StereoDelay

// Properties of Rizoz Eridaredev
namespace RizozEridaredev {
enum EProperty : long {
    // An empty dictionary, announced in each IdleTick. Asking for it updates the live values "Deviation" and "Current
    // Note".
    kNotes = 1000
};
} // namespace RizozEridaredev

// Properties of Vezov Ududarerire: none
namespace VezovUdudarerire {
// The note that is sung has changed: an int, tenths of a semitone above key 33 (55 Hz); the lowest int: none
enum ENews : long { kNewsNote = 1000 };
} // namespace VezovUdudarerire

// ---- Meters

// Properties of Correlation Meter
namespace Correlation {
enum EProperty : long {
    kReadings = 1000 // four floats from -1 to 1: now, lowest and highest held, lowest since kResetHold
};
enum ECommand : long { kResetHold = 1000 };
} // namespace Correlation

// Properties of DivazOzade. Never announced. Its levels are live values.
namespace DivazOzade {
enum EProperty : long {
    // New points of the goniometer since the last call; null: none. Sub-identifier 1: of the second goniometer, if
    // there is one. "NumPoints"; "XYPath", a VXPlugInUserDataCpp_Data: a float x for each point, then a float y for
    // each, mostly from 0 to 1.
    kGoniometer = 1000,
    // Which channels are compared. "NumPairs"; "CorrPairs", a VXPlugInUserDataCpp_Data of 16 TCorrelationPair;
    // "ChannelIDs", one of 8 uint64, the host's identifiers; "LFEChannel", -1: none.
    kPairs
};
enum ECommand : long { // peaks and margins: with a channel's number, or without data for all channels
    kRefresh = 1000,   // changes nothing that an editor sees
    kResetAll,
    kResetPeakMargin,
    kResetPeakHold,
    kResetCorrelation,
    kResetAnalyzer,
    kHostResumes, // the host goes on after a pause: levels begin anew
    kResetRMSMargin,
    kRestartLoudness,
    kResetPeak = 1010
};
enum ENews : long { kNewsReset = 1009 }; // the plug-in was reset
} // namespace DivazOzade

// Properties of Level Meter: none. Its levels are live values.
namespace LevelMeter {
enum ECommand : long {
    kResetMargins = 1000, // of peak and RMS
    kResetPeakMargin = 1002,
    kResetRMSMargin
};
} // namespace LevelMeter

// Properties of ZaziVed. Graphs are "y", 800 floats.
namespace ZaziVed {
enum EProperty : long {
    kOverview = 1001, // the captured voice: peaks from 0 to 1. Once it is long enough, every second one is 0.
    kTilt,            // the equaliser's tilt: dB from 20 Hz to 20 kHz, evenly spaced in octaves; never announced
    kTiltToo,         // the same
    kTiltAsWell,      // the same; never announced
    kCaptureFile      // set to the URL of a sound file: analyses it in place of a captured voice
};
} // namespace ZaziVed

// ---- Mixing and test signals

// Properties of Stereo Spread
namespace StereoSpread {
enum EProperty : long {
    // Set it to three int32 to ask for the curve: the picture's width and height, and 1. In the next IdleTick,
    // PropertyChanged brings int32s: width, height, width again; for each column how many pixels the sound leans to one
    // side; and two that mean nothing.
    kCurve = 1000
};
} // namespace StereoSpread

// Properties of Test Oscillator
namespace TestOscillator {
enum EProperty : long { kSweepFrequency = 1000 }; // a float, Hz; announced in each IdleTick while the sweep is on
} // namespace TestOscillator

// ---- Modulation

// Properties of Rotor Cabinet
namespace RotorCabinet {
enum EProperty : long { kRotorState = 1000 }; // four floats: a CLeslie::TRotorState; announced in each IdleTick
} // namespace RotorCabinet

// Properties of Swiveler. They only come with PropertyChanged, when they have changed.
namespace Swiveler {
enum EProperty : long {
    kShownShift = 1000, // Hz
    // The LFO's shape: an int32, 300, and as many floats. The first 100 are a cycle from -1 to 1, the others two more
    // cycles, drawn smaller. Set it to anything to get it again.
    kShownLfo,
    kShownLevel // of the envelope follower, from 0 on; 1: full
};
} // namespace Swiveler

// Properties of Tremolo and Auto-Pan
namespace Tremolo {
enum EProperty : long {
    // Two cycles of the level, after kAskGraph; before, it is null. All values go from 0 to 1. "channels" has a
    // dictionary for each speaker but the LFE, from left to right: "x" and "y", and "phaseX", an array of the places
    // where the level begins to fall. "offsetX" and "symmetryX", two arrays, and "symmetryY" are places of handles.
    kGraph = 1000,
    kNumChannels // an int32, without the LFE; never announced
};
// With an int32, the number of points: the next IdleTick announces kGraph. Send it again after parameters have changed.
enum ECommand : long { kAskGraph = 1000 };
} // namespace Tremolo

// ---- Reverbs

// Properties of Grotto
namespace Grotto {
enum EProperty : long { kEnvelope = 1000 }; // six floats: the values of the parameters from "Predelay" to "Release"
} // namespace Grotto
}
