#pragma once

inline namespace vxdsp {

class CFileRef;

// Computes the response of a room from a test signal and its recording in the room, of which up to two channels are
// used, and writes it as a sound file. False: one of the files can't be read or written, or the test signal is silent.
bool DecodeResponse(CFileRef const& recording, CFileRef const& testSignal, CFileRef const& output);
}
