#pragma once
#include "platform/AudioFileIO.h"

// What the chunks of an open file tell: its format, loops, keys, tempo and how many marks of each kind there are
void ReadAudioFileInfo(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info);

// Gives a new file, while it is being written, its loop (none when the end isn't behind the start) and the key at which
// it sounds as it was recorded (-1: none), as its kind of file keeps them
short WriteLoopAndKey(CAudioFileIO& file, int64_t llLoopStart, int64_t llLoopEnd, int iRootKey);
