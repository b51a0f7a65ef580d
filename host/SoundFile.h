#pragma once
#include "FileSpeakers.h"
#include "ResultFile.h"
#include "SoundSource.h"
#include <string>
#include <vector>

// Reads a sound file piece by piece: whatever libsndfile reads. Throws TFailure, also for files that CheckSound
// refuses.
class CSoundReader
{
public:
    explicit CSoundReader(const std::string& sPath);
    double Rate() const { return m_Source.Info().samplerate; }
    long Channels() const { return long(m_vChannels.size()); }
    // 0: not known before the end
    long Frames() const { return m_Source.KnowsLength() ? long(m_Source.Info().frames) : 0; }
    bool IsMP3() const { return m_Source.IsMP3(); }
    const std::vector<unsigned>& Speakers() const { return m_vSpeakers; } // see FileSpeakers.h
    bool IsSilent() const { return m_bSilent; }                           // as far as it was read

    // Answers how many frames there were; the rest is filled with silence. Channels beyond the file's repeat its last
    // one.
    long Read(float* const* ppTo, long lChannels, long lFrames);
    void Rewind();
    // Call it before the first Read: the channels then come in the library's order
    void ArrangeFor(TAudioBusFormat eLayout);

private:
    void Fill(); // reads the next piece

    std::string m_sPath;
    std::vector<unsigned> m_vSpeakers; // speakers of the file's channels
    std::vector<long> m_vOrder;        // the file's channel for each of ours
    CSoundSource m_Source;
    std::vector<std::vector<float>> m_vChannels; // one piece of the sound
    std::vector<float> m_vInterleaved;
    long m_lNext = 0, m_lEnd = 0; // the next frame in the piece, and the piece's end
    bool m_bSilent = true;
};

// Writes 32-bit float WAV, or RF64 for longer sound. In a pipe, an unknown length is written as all ones, as other
// programs do; so is one that is too long for WAV, because libsndfile misreads RF64 in pipes. Throws TFailure.
class CSoundWriter
{
public:
    // lFrames: the expected number, for pipes, where the header can't be corrected later; 0: not known. Channels in the
    // order of eLayout are written in the order of files.
    CSoundWriter(const std::string& sPath, double dRate, long lChannels, long lFrames,
                 TAudioBusFormat eLayout = kBusNone);
    void Write(float const* const* ppFrom, long lFrames);
    void FillUp(); // with silence, up to the number of frames that a pipe was promised
    void Finish();
    bool IsSilent() const { return m_fPeak == 0.0f; } // once it is finished

private:
    void WriteHeader(uint64_t uFrames);
    void Flush();

    CResultFile m_File;
    double m_dRate;
    uint64_t m_uChannels, m_uFrames = 0, m_uExpected;
    uint32_t m_uSpeakers = 0;   // the channel mask; 0: none
    std::vector<long> m_vOrder; // our channel for each of the file's
    std::string m_sPath;
    std::vector<float> m_vInterleaved;
    float m_fPeak = 0.0f;
};
