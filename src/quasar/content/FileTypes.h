#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {

// The kinds of files that dialogs offer, one bit for each, and sets of them. Hosts know the numbers.
enum eAudioFileTypeMask : uint64_t {
    kFileAnalysis = 0x100000,
    kFilePreset = 0x200000,
    kFileSource = 0x1000000,
    kFileEffects = 0x2000000,
    kFileModMap = 0x4000000,
    kFileSequencer = 0x8000000,
    kFileEnvFollower = 0x10000000,
    kFileAhdsr = 0x20000000,
    kFileLfo = 0x40000000,
    kFileMseg = 0x80000000,
    kFileArp = 0x100000000,
    kFileAcousticReverb = 0x200000000,
    kFileDelay = 0x400000000,
    kFileModFx = 0x800000000,
    kFileClassicReverb = 0x1000000000,
    kFileWaveshaper = 0x2000000000,
    kFileConvolutionReverb = 0x4000000000,
    kFilePhaser = 0x8000000000,
    kFileCompressor = 0x10000000000,
    kFileMidi = 0x20000000000,
    kFileImpulseResponse = 0x10000, // the masks of sounds have this bit, too
    kFileSavedSample = 0x347F7,
    kFileImport = 0x348A3, // sounds and instruments
    kFileSound = 0x340A3   // sounds alone
};
}
