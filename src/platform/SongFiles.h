#pragma once
#include "platform/FileRef.h"

inline namespace vxdsp {

// Whether a song may take along a file that a setting names as its sound. People share songs, and a stranger's setting
// may name any file of the user's, such as a key or a letter. True for all that plug-ins play, here or on other
// systems, and for files that are missing or can't be opened.
bool MayJoinSong(CFileRef const& file);
}
