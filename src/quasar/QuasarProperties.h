#pragma once

inline namespace vxdsp {

// Properties that hosts and editors ask both instruments for, besides those of every plug-in. The properties from
// kPropSample on belong to the sample instrument; their values are property lists.
enum EQuasarProperty : long {
    kPropAll = 1, // everything may have changed
    kPropReducedQuality = 1000,
    kPropZoneTime,
    kPropSample,
    kPropPositions,
    kPropImport,
    kPropImportNow,
    kPropConfirmImport,
    kPropModRange,
    kPropSynthHelp,
    kPropHandles,
    kPropFilterHelp
};
}
