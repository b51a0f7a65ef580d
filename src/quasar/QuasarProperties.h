#pragma once

inline namespace vxdsp {

// Properties of Quasar and Sample Quasar, which hosts ask for, too. Those from kPropSample on are only Sample Quasar's.
// Only kPropSample, kPropPositions, kPropConfirmImport, kPropModRange and kPropHandles are announced.
enum EQuasarProperty : long {
    kPropAll = 1,               // everything may have changed; only comes with PropertyChanged
    kPropReducedQuality = 1000, // whether it was set up with kReducedQuality
    kPropZoneTime, // of the newest note, the place in the current source's recording, from 0 to 1; -1: none plays
    kPropSample,   // an array of the recording's URL, its name, and an array of its onsets in frames; empty: none
    // The part of the recording that plays, in frames: "startSamplePos" and "endSamplePos", which can be set, and
    // "numSamples", the recording's length
    kPropPositions,
    kPropImport,    // set to an array: a sound file as below, and whether the host copies it into the project
    kPropImportNow, // set to a sound file, a __KolxURL or a path as text: imports it without kPropConfirmImport
    // An array of a question for the user and the path of a long file. Comes with its value; answer by kPropImportNow.
    kPropConfirmImport,
    kPropModRange,  // an array of a modulated parameter's lowest and highest value; sub-identifier: which, from 0 to 13
    kPropSynthHelp, // an array of identifiers of help texts for the synthesis
    kPropHandles,   // an array of the places of four handles in the recording, s
    kPropFilterHelp // an array of identifiers of help texts for the filter
};
}
