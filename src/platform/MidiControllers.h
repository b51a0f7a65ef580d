#pragma once

inline namespace vxdsp {

// Numbers of MIDI controllers that have a fixed meaning here
enum EMidiController : int {
    kCCModWheel = 1,
    kCCDataEntry = 6,
    kCCVolume = 7,
    kCCPan = 10,
    kCCExpression = 11,
    kCCFine = 32, // from here on, the low 7 bits of controllers 0 to 31
    kCCSustain = 64,
    // These select a parameter by number, which data entry then sets: NRPN for a plug-in's own parameters, RPN for
    // registered ones
    kCCNrpnFine = 98,
    kCCNrpn = 99,
    kCCRpnFine = 100,
    kCCRpn = 101,
    kCCAllSoundOff = 120,
    kCCAllNotesOff = 123
};
}
