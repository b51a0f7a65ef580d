#pragma once
#include "platform/AudioFileIO.h"

inline namespace vxdsp {

// Reads from the chunks of an open file its format, loops, keys, tempo and how many marks of each kind there are
void ReadAudioFileInfo(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info);

// Gives a file that is being written its loop (none if the end isn't behind the start) and its root key, at which it
// sounds as recorded (-1: none), in the way of its file type
short WriteLoopAndKey(CAudioFileIO& file, int64_t llLoopStart, int64_t llLoopEnd, int iRootKey);
}
