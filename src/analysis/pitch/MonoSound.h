#pragma once
#include <functional>

inline namespace vxdsp {

class CAudioFileIO;

// A mono sound that can be read from any position; callers stay within its length. One thread at a time.
struct TMonoSound
{
    long m_lFrames;
    float m_fFs;
    std::function<void(float* pTo, long lFrom, long lFrames)> m_fnRead;
};
TMonoSound SoundOfBuffer(float const* pSound, long lFrames, float fFs); // refers to pSound, without a copy
// The mean of its channels; others may read the file too. *pbFailed becomes true if the file can't be read.
TMonoSound SoundOfFile(CAudioFileIO& io, bool* pbFailed = nullptr);
}
