#pragma once

namespace Arpeggiator {
enum EArpeggiatorParam : int {
    kDudidava = 1, kSilentCapture, kLatch, kLatchMode, kRate, kInputSnap, kNoteOrder, kOrderVariation, kLockOrder,
    kOctaveRange, kOctavingMode, kGridControl, kCapture, kPatternLength, kCycleLength, kNoteLength, kNoteLengthRandom,
    kSwing = 19, kVelocityBase, kVelocityRange, kVelocityAlteration, kCrescendo, kVelocityRandom, kRootNote = 26,
    kScaleType = 28, kAddTie, kAddRest, kAddChord, kDeleteLast, kClear, kPatternSave, kPatterns, kSplit = 38,
    kArpStart, kArpEnd, kRemoteStart, kRemoteEnd, kMidiControllerA = 45, kDestinationA, kControllerStride = 4,
    kNumMidiControllers = 4, kViewSelect = 61, kRemoteZoom, kDoubleRate, kHalveRate, kNumSavedParams = 65,
    kNextPattern, kPreviousPattern, kNumArpeggiatorParams
};
} // namespace Arpeggiator
