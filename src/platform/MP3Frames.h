#pragma once
#include "platform/FileRef.h"
#include <sndfile.h>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

bool IsMP3(SF_INFO const& info); // MPEG audio, layer 1 to 3, also within a WAV file

// The frames of an MPEG audio file, laid end to end for libsndfile. By itself, libsndfile guesses their number if the
// file doesn't tell it, and reads no further; and it stops at damage that looks like a frame of another kind.
class CMP3Frames
{
public:
    explicit CMP3Frames(CFileRef const& file);
    bool AreCounted() const { return m_bCounted; } // the file itself tells how many there are
    // Close the answer before this object is deleted. info: what libsndfile says about the file; its number of frames
    // is corrected unless they are counted. Null if no frames fit it.
    SNDFILE* Open(SF_INFO& info);
    bool AreWhole() const { return m_bWhole; } // after Open: only tags and padding lie between and behind the frames

private:
    struct TPiece // a part of the data that libsndfile reads
    {
        int64_t m_llStart, m_llEnd;
        int64_t m_llFrom; // position in the file
    };
    // Not in the file but zeros, which tell the decoder that something is missing
    static constexpr int64_t kNowhere = -1;

    uint32_t HeaderAt(int64_t ll);
    int64_t SizeAt(int64_t ll, uint32_t uLike); // of a frame of the same kind as uLike; 0: there is none
    int64_t TagAt(int64_t ll);
    int64_t Find(int64_t ll, int64_t* pllJunk = nullptr);
    bool FindCount();
    int64_t Gather(); // answers the number of frames
    int64_t Size() const { return m_vPieces.empty() ? 0 : m_vPieces.back().m_llEnd; }
    sf_count_t Seek(sf_count_t ll, int iFrom);
    sf_count_t Read(char* pTo, sf_count_t llBytes);

    CFileIO m_File;
    int64_t m_llEnd; // end of the file, or of the sound in a WAV file, where other chunks may follow
    std::vector<unsigned char> m_vBlock; // the part of the file that was read last
    int64_t m_llBlock = 0;
    int64_t m_llFirst = 0;
    uint32_t m_uFirst = 0; // header of the first frame
    bool m_bCounted = false, m_bWhole = true;
    std::vector<TPiece> m_vPieces;
    int64_t m_llNext = 0;   // where libsndfile reads next
    int64_t m_llBehind = 0; // bytes that libsndfile is told to expect beyond the real ones
};
}
