/*
 * Wraps a sound buffer or an audio file in a TMonoSound, whose function fetches mono samples on
 * demand. Neither source is copied, so the buffer, the file and the flag must outlive the returned
 * sound.
 */
#include "analysis/pitch/MonoSound.h"
#include "platform/AudioFileIO.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

TMonoSound SoundOfBuffer(float const* pSound, long lFrames, float fFs)
{
    return { lFrames, fFs, [=](float* pTo, long lFrom, long lCount) { std::copy_n(pSound + lFrom, lCount, pTo); } };
}

TMonoSound SoundOfFile(CAudioFileIO& io, bool* pbFailed)
{
    return { io.GetNumFrames(), float(io.GetSampleRate()),
             [&io, pbFailed, vRead = std::vector<float>()](float* pTo, long lFrom, long lFrames) mutable {
                 const long lChannels = io.GetNumChannels();
                 vRead.resize(size_t(lFrames * lChannels));
                 if (!io.HasSound(io.Read(vRead.data(), lFrom, lFrames)) && pbFailed)
                     *pbFailed = true;
                 // The channels are interleaved: with 2 of them, frame 3 is the mean of values 6
                 // and 7.
                 for (long l = 0; l < lFrames; ++l)
                     pTo[l] = Vec::Mean(vRead.data() + l * lChannels, Vec::TLen(lChannels));
             } };
}
}
