#pragma once
#include <functional>

class CAudioFileIO;

// Sound in one channel, read from any place; only what exists is asked for. One thread at a time.
struct TMonoSound
{
    long m_lFrames;
    float m_fFs;
    std::function<void(float* pTo, long lFrom, long lFrames)> m_fnRead;
};
TMonoSound SoundOfBuffer(float const* pSound, long lFrames, float fFs); // which stays where it is
TMonoSound SoundOfFile(CAudioFileIO& io); // the mean of its channels; others may read the file too
