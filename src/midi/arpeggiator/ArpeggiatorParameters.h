/*
 * Numbers the arpeggiator's parameters and the entries of its menus. The numbers are explicit
 * where they leave gaps, so a parameter can be missing at an index below kNumSavedParams. The MIDI
 * controller slots repeat with kControllerStride: the second slot's controller is 45 + 4 = 49 and
 * its destination 50. kNextPattern and kPreviousPattern lie beyond the saved range.
 */
#pragma once

inline namespace vxdsp {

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
// Entries of menus
enum ELatchMode : int {
    kLatchReset, kLatchTranspose, kLatchGatedTranspose, kLatchAdd, kLatchAddTemporarily, kLatchThrough
};
enum ENoteOrder : int { kOrderUp, kOrderDown, kOrderUpDown, kOrderOutsideIn, kOrderRandom, kOrderAsPlayed };
enum EPatternAction : int { kSavePattern, kDeletePattern = 2, kRecallPattern = 4, kNoPatternAction };
} // namespace Arpeggiator
}
