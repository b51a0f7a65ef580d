#pragma once

inline namespace vxdsp {

// Properties of Quasar and Sample Quasar, which hosts ask for, too. Those from kPropSample on are only Sample Quasar's.
enum EQuasarProperty : long {
    kPropAll = 1, // everything may have changed
    kPropReducedQuality = 1000,
    kPropZoneTime,  // the place in the recording that plays, from 0 to 1; -1: none
    kPropSample,    // the recording's URL, its name, and a list of its onsets, in frames
    kPropPositions, // of the part that plays: "startSamplePos", "endSamplePos"; "numSamples", frames. Can be set.
    kPropImport,    // set to a list: the URL of a sound file, and whether the host copies it into the project
    kPropImportNow, // set to the URL of a sound file: imports it without kPropConfirmImport
    kPropConfirmImport, // a question for the user and the file's path: answer by kPropImportNow
    kPropModRange,      // lowest and highest value of a modulated parameter; sub-identifier: which, from 0 on
    kPropSynthHelp,     // identifiers of help texts
    kPropHandles,       // places of the four handles in the recording, s
    kPropFilterHelp     // identifiers of help texts
};
}
