#pragma once
#include "platform/FileChannels.h"
#include "platform/MP3Frames.h"
#include <iosfwd>
#include <memory>
#include <string>
#include <vector>

// What libsndfile reads, to its true end
class CSoundSource
{
public:
    explicit CSoundSource(const std::string& sPath);
    SNDFILE* Get() const { return m_pFile.get(); } // null when it can't
    const SF_INFO& Info() const { return m_Info; }
    bool KnowsLength() const { return m_Info.frames != SF_COUNT_MAX; }         // else only the end tells
    const std::vector<int>& Speakers() const { return m_Channels.Speakers(); } // see FileChannels.h
    bool IsMP3() const { return ::IsMP3(m_Info); }
    // Interleaved; fewer frames only at the end. Throws TFailure, with this name, for what is damaged or cut off.
    long Read(float* pTo, long lFrames, const std::string& sName);
    bool Rewind();

private:
    using TFile = std::unique_ptr<SNDFILE, int (*)(SNDFILE*)>;
    std::unique_ptr<CMP3Frames> m_pFrames; // of an MP3 that doesn't count them
    TFile m_pFile{ nullptr, sf_close };
    SF_INFO m_Info{};
    CFileChannels m_Channels;
    sf_count_t m_llRead = 0, m_llMost = -1; // libsndfile reads no more of a pipe that doesn't tell its length
};

// Throws TFailure, with this name, when the file is shorter than it says; libsndfile takes what is there
void CheckLength(const std::string& sPath, const std::string& sName);

// Reads the whole file and throws TFailure when it is damaged or cut off. The name is for people. Answers whether the
// library can read it as it is: its length is known, and any place can be read. Where a copy is wanted, that is a
// WAV file of floats.
bool CheckSound(const std::string& sPath, const std::string& sName, std::ostream* pCopy = nullptr);
