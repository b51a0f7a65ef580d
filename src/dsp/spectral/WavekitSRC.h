#pragma once
#include "platform/AudioConverter.h"
#include <vector>

inline namespace vxdsp {

class CWavekitSRC_DataSource
{
public:
    virtual ~CWavekitSRC_DataSource() = default;
    // Writes up to uFrames frames to each channel's buffer and answers how many; 0 at the end
    virtual unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) = 0;
    virtual unsigned int ChannelCount() = 0;
};

// Converts a stream to another rate as it is pulled, without delay. After the source's end comes silence.
class CWavekitSRC
{
public:
    CWavekitSRC(double dInFs, double dOutFs, CWavekitSRC_DataSource* pSource, unsigned int uComplexity,
                unsigned int uQuality);
    virtual ~CWavekitSRC();
    CWavekitSRC(const CWavekitSRC&) = delete;
    CWavekitSRC& operator=(const CWavekitSRC&) = delete;

    long SetupForRealtime(); // fast; answers how far the filter reaches, both sides together, in output frames
    void SetInitialPhase(double dPhase); // in input frames; outside 0 to 1 it is 0
    void Reset();
    unsigned long RenderOutput(float* pOut, unsigned long uFrames) { return RenderOutput(&pOut, 1, uFrames); }
    unsigned long RenderOutput(float** ppOut, unsigned long uChannels, unsigned long uFrames);
    double Ratio() const { return m_dInFs / m_dOutFs; }
    static unsigned int CheckForBogusBuffers(AudioBufferList const* pList); // reads both ends of each buffer

private:
    static constexpr unsigned kChunk = 2048;
    static int FloatInputProc(AudioConverter*, unsigned& uPackets, AudioBufferList& list, void**, void* pContext);

    double m_dInFs, m_dOutFs;
    CWavekitSRC_DataSource* m_pSource;
    std::vector<std::vector<float>> m_vBuffers;
    AudioBufferList* m_pOutput = nullptr;
    AudioConverter* m_pConverter = nullptr;
};

// Frames of a file, all channels together
class IFileFrames
{
public:
    virtual ~IFileFrames() = default;
    virtual unsigned ChannelCount() = 0;
    virtual long ReadFrames(float* pInterleaved, long lStart, long lFrames) = 0; // how many were read
};

// The context of FromFloatInputProcSD: one channel of a file, from a position on. What can't be read is silence.
struct TFileChannelInput
{
    IFileFrames* pFile;
    long lLength;       // length of the file in frames
    long lPosition = 0; // the next frame to read
    unsigned uChannel = 0;
    std::vector<float> vChunk = std::vector<float>(2048), vInterleaved = {};
    long lDelivered = -1; // frames of vChunk that have been delivered; -1: read a chunk first
};
int FromFloatInputProcSD(AudioConverter*, unsigned& uPackets, AudioBufferList& list, void**, void* pContext);
}
