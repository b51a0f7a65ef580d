#pragma once

// Numbers of MIDI controllers that mean something of their own here
enum EMidiController : int {
    kCCModWheel = 1,
    kCCDataEntry = 6,
    kCCVolume = 7,
    kCCPan = 10,
    kCCExpression = 11,
    kCCFine = 32, // from here on the fine parts of the first ones
    kCCSustain = 64,
    // The number of a parameter beyond the controllers, which data entry then sets: a plug-in's own, or a registered
    // one
    kCCNrpnFine = 98,
    kCCNrpn = 99,
    kCCRpnFine = 100,
    kCCRpn = 101,
    kCCAllSoundOff = 120,
    kCCAllNotesOff = 123
};
