#pragma once
#include "FileSpeakers.h"
#include "ResultFile.h"
#include "SoundSource.h"
#include <string>
#include <vector>

// A sound file, read piece by piece: whatever libsndfile reads. Throws TFailure, also for what CheckSound refuses.
class CSoundReader
{
public:
    explicit CSoundReader(const std::string& sPath);
    double Rate() const { return m_Source.Info().samplerate; }
    long Channels() const { return long(m_vChannels.size()); }
    long Frames() const { return m_Source.KnowsLength() ? long(m_Source.Info().frames) : 0; } // 0: only the end tells
    bool IsMP3() const { return m_Source.IsMP3(); }
    const std::vector<unsigned>& Speakers() const { return m_vSpeakers; } // see FileSpeakers.h

    // Answers how many frames there were; silence follows. Channels beyond the file's repeat its last one.
    long Read(float* const* ppTo, long lChannels, long lFrames);
    void Rewind();
    void ArrangeFor(TAudioBusFormat eLayout); // before the first Read: its channels come as the library wants them

private:
    void Fill(); // the next piece

    std::string m_sPath;
    std::vector<unsigned> m_vSpeakers; // of the file's channels
    std::vector<long> m_vOrder;        // which of them each of ours is
    CSoundSource m_Source;
    std::vector<std::vector<float>> m_vChannels; // one piece of the sound
    std::vector<float> m_vInterleaved;
    long m_lNext = 0, m_lEnd = 0; // of the piece's frames
};

// Writes 32-bit float WAV, or RF64 for what is too long for that. A length that isn't known is all ones, as other
// programs write it; so is one that is too long for a pipe, where libsndfile misreads RF64. Throws TFailure.
class CSoundWriter
{
public:
    // Frames: as many as expected, for a pipe, where the header can't be corrected later; 0: not known. Channels that
    // come in the order of a layout are written in that of files.
    CSoundWriter(const std::string& sPath, double dRate, long lChannels, long lFrames,
                 TAudioBusFormat eLayout = kBusNone);
    void Write(float const* const* ppFrom, long lFrames);
    void FillUp(); // with silence, what a pipe was promised
    void Finish();

private:
    void WriteHeader(uint64_t uFrames);
    void Flush();

    CResultFile m_File;
    double m_dRate;
    uint64_t m_uChannels, m_uFrames = 0, m_uExpected;
    uint32_t m_uSpeakers = 0;   // the channel mask; 0: none
    std::vector<long> m_vOrder; // which of our channels each of the file's is
    std::string m_sPath;
    std::vector<float> m_vInterleaved;
    float m_fPeak = 0.0f;
};
