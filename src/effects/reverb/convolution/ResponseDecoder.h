#pragma once

class CFileRef;

// Finds the response of a room from a test signal and its recording there, of which up to two channels count, and
// writes it as a sound file. False when one of the files can't be read or written, or the test signal is silent.
bool DecodeResponse(CFileRef const& recording, CFileRef const& testSignal, CFileRef const& output);
