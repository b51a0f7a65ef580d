#pragma once

// What hosts and editors ask both instruments for, beside what every plug-in answers. Those from kPropSample on belong
// to the sample instrument; their values are property lists.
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
