#pragma once
#include "platform/AudioFileIO.h"

// What the chunks of an open file tell: its format, loops, keys, tempo and how many marks of each kind there are
void ReadAudioFileInfo(CFileIO const& io, TAudioContainer const& file, AudioFileInfo& info);
