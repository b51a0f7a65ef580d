#pragma once
#include "platform/AudioContainer.h"
#include "platform/FileRef.h"
#include "platform/FileTools.h"
#include "platform/SpeakerLayouts.h"
#include <functional>
#include <memory>
#include <mutex>

inline namespace vxdsp {

struct CChunkData;

// What a sound file says about itself
struct AudioFileInfo
{
    uint32_t m_uFileType = 0, m_uSampleRate = 0, m_uChannels = 0, m_uBitsPerSample = 0;
    int64_t m_llFrames = 0;
    // For callers that map the file into memory: where linear samples begin, and their format
    int64_t m_llDataOffset = 0;
    int m_iSampleKind = 0; // 0 integers, 1 floats
    bool m_bSwapped = false, m_bCompressed = false;

    int m_iTransientMarks = 0;
    uint32_t m_uBeats = 0;     // 0: not known
    uint16_t m_uBeatValue = 4; // 8: the file counts eighths
    bool m_bNoStretch = false; // the file says that it is no loop; it may still have a tempo
    double m_dTempo = 0.0;     // beats per minute; 0: not known
    int m_iTempoMarkers = 0, m_iMarkers = 0;
    uint8_t m_uRootKey = 0; // 0: none
    int64_t m_llLoopStart = 0, m_llLoopLength = 0, m_llRegionStart = 0, m_llRegionLength = 0;

    double Quarters() const { return 4.0 * double(m_uBeats) / double(m_uBeatValue); }
    int QuillonLoopTempo() const; // beats per minute times 10000; 0 without beats
};

enum eGetDataType : int { kGetInfo = 0, kGetTransientMarks = 1, kGetMarkers = 11, kGetTempoMarkers = 12 };
struct TAudioFileMarker
{
    int64_t m_llFrame;
    char m_acName[256]; // UTF-8
};
struct TAudioFileTempo
{
    int64_t m_llFrame;
    double m_dTempo;
};
// Fills the info, and for the kinds from 1 on the buffer with as many records as fit. 0 on success.
short GetAudioFileInfo(CFileRef const& file, unsigned uCode, AudioFileInfo* pInfo, void* pBuffer, long lBytes,
                       eGetDataType eKind);

// A sound file, read from any place and written in order. 0 is success, -39 the end of the file. Not for the audio
// thread. Several threads may read one open file.
class CAudioFileIO : public CFileIO
{
public:
    CAudioFileIO();
    CAudioFileIO(CFileRef const& file, unsigned uMode);
    ~CAudioFileIO();

    short Open(CFileRef const& file, unsigned uMode); // 0 read, 2 read for playing, 8 import; all work alike here
    // A new file appears when it is closed, and only if it is complete. lFrames is a guess. 32 bits are floats, in AIFF
    // files integers.
    short CreateAndOpen(CFileRef const& file, long lFrames, TAudioBusFormat eFormat, int iBits, long lRate,
                        unsigned uType);
    short CreateAndOpenChannels(CFileRef const& file, long lChannels, int iBits, long lRate, unsigned uType);
    short Close();  // not 0: a new file wasn't written completely
    void Discard(); // closes; a new file doesn't appear
    bool IsOpen() const;

    // Interleaved, full scale 1.0. Frames behind the end read as silence.
    short Read(float* pTo, long lStart, long lFrames);
    short ReadInt16(short* pTo, long lStart, long lFrames);
    // For long sounds: gives take one large piece after the other, until one can't be read. Answers kEnds if the sound
    // is damaged from there on, kGivenUp if nobody needs it any more (IsGivenUp), or the drive's error.
    static constexpr short kEnds = -39, kGivenUp = -128;
    static bool HasSound(short sStatus) { return sStatus == 0 || sStatus == kEnds; }  // else another try may read more
    using TTake = std::function<void(float const* pFrames, long lFrom, long lCount)>; // lFrom counts from lStart on
    short ReadInPieces(long lStart, long lFrames, TTake const& take);
    short Write(float const* pFrom, long lStart, long lFrames);
    short WriteInt16(short const* pFrom, long lStart, long lFrames);
    // The mean of the channels, released with delete[]; null if nothing was read. llLength 0: all from llStart on.
    float* CreateMonoBuffer(long long& llFrames, long long llStart, long long llLength);

    short AddChunk(CChunkData const& chunk, bool b);
    short AddChunk(unsigned uID, void const* pBody, long lSize, bool b); // replaces a chunk with this identifier
    bool FindChunk(unsigned uID, CChunkData& out) const;                 // out gets a copy

    AudioFileInfo const& Info() const { return m_Info; }
    long GetSampleRate() const { return long(m_Info.m_uSampleRate); }
    long GetNumChannels() const { return long(m_Info.m_uChannels); }
    long GetNumFrames() const { return long(m_Info.m_llFrames); }

private:
    struct TDecoder; // what libsndfile decodes
    struct TNewFile; // a file that is being written

    AudioFileInfo m_Info;
    TAudioContainer m_Container;
    std::unique_ptr<TDecoder> m_pDecoder;
    std::unique_ptr<TNewFile> m_pNew;
};

// By content or extension. 0: another type, which CAudioFileIO may read nevertheless, such as FLAC and Ogg
unsigned CFileUtilFileType(CFileRef const& file);
struct TAudioFileExtension
{
    char const* m_pExtension;
    unsigned m_uType;
};
extern const TAudioFileExtension CFileUtilAudioFileExtensions[]; // ended by an empty one
}
