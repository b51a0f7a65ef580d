#pragma once
#include "platform/FileChannels.h"
#include "platform/MP3Frames.h"
#include <iosfwd>
#include <memory>
#include <string>
#include <vector>

// A sound file that libsndfile reads, to its true end
class CSoundSource
{
public:
    explicit CSoundSource(const std::string& sPath);
    SNDFILE* Get() const { return m_pFile.get(); } // null if libsndfile can't read it
    const SF_INFO& Info() const { return m_Info; }
    bool KnowsLength() const { return m_Info.frames != SF_COUNT_MAX; }         // false: only the end tells it
    const std::vector<int>& Speakers() const { return m_Channels.Speakers(); } // see FileChannels.h
    bool IsMP3() const { return ::IsMP3(m_Info); }
    // Interleaved; fewer than lFrames only at the end. Throws TFailure, with sName in its text, if the sound is damaged
    // or cut off.
    long Read(float* pTo, long lFrames, const std::string& sName);
    bool Rewind();

private:
    using TFile = std::unique_ptr<SNDFILE, int (*)(SNDFILE*)>;
    std::unique_ptr<CMP3Frames> m_pFrames; // for an MP3 that doesn't tell their number
    TFile m_pFile{ nullptr, sf_close };
    SF_INFO m_Info{};
    CFileChannels m_Channels;
    sf_count_t m_llRead = 0, m_llMost = -1; // from a pipe that doesn't tell its length, libsndfile reads no more
};

// Throws TFailure, with sName in its text, if the file is shorter than it says; libsndfile would take what is there
void CheckLength(const std::string& sPath, const std::string& sName);

// Reads the whole file and throws TFailure, with sName in its text, if it is damaged or cut off. Answers whether the
// library can read it as it is: its length is known, and any position can be read. pCopy gets a copy as a WAV file of
// floats. If libsndfile can't open the file, the answer is true, and there is no copy.
bool CheckSound(const std::string& sPath, const std::string& sName, std::ostream* pCopy = nullptr);
