#pragma once
#include "platform/FileRef.h"
#include <sndfile.h>
#include <cstdint>
#include <vector>

bool IsMP3(SF_INFO const& info); // or its sisters, also within a WAV file

// The frames of such a file, laid end to end for libsndfile. By itself that guesses how many there are where the file
// doesn't tell, and reads no further; and damage that looks like a frame of another kind is the end to it.
class CMP3Frames
{
public:
    explicit CMP3Frames(CFileRef const& file);
    bool AreCounted() const { return m_bCounted; } // the file tells how many there are
    // To be closed before this. The info is the file's, and gets their true number unless they are counted. Null when
    // there are none that fit it.
    SNDFILE* Open(SF_INFO& info);
    bool AreWhole() const { return m_bWhole; } // once opened: only tags and padding lie between and behind them

private:
    struct TPiece // of what libsndfile reads
    {
        int64_t m_llStart, m_llEnd;
        int64_t m_llFrom; // its place in the file
    };
    static constexpr int64_t kNowhere = -1; // zeros, which tell the decoder that something is missing

    uint32_t HeaderAt(int64_t ll);
    int64_t SizeAt(int64_t ll, uint32_t uLike); // of a frame of that kind; 0: there is none
    int64_t TagAt(int64_t ll);
    int64_t Find(int64_t ll, int64_t* pllJunk = nullptr);
    bool FindCount();
    int64_t Gather(); // answers how many they are
    int64_t Size() const { return m_vPieces.empty() ? 0 : m_vPieces.back().m_llEnd; }
    sf_count_t Seek(sf_count_t ll, int iFrom);
    sf_count_t Read(char* pTo, sf_count_t llBytes);

    CFileIO m_File;
    int64_t m_llEnd;                     // of the file, or of the sound in a WAV file: other chunks may follow it
    std::vector<unsigned char> m_vBlock; // the part of the file that was looked at last
    int64_t m_llBlock = 0;
    int64_t m_llFirst = 0;
    uint32_t m_uFirst = 0; // its header
    bool m_bCounted = false, m_bWhole = true;
    std::vector<TPiece> m_vPieces;
    int64_t m_llNext = 0;   // what libsndfile reads next
    int64_t m_llBehind = 0; // bytes that it believes to follow
};
