#pragma once
#include "analysis/stretch/AudioDataProvider.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

class CAudioFileIO;
class CFileRef;

// A stretch of frames
template <class T> struct Range
{
    T start = 0, length = 0;
    T end() const { return start + length; }
    bool Holds(Range const& other) const { return other.start >= start && other.end() <= end(); }
};

// Sound in memory: a file, another provider, or a part of either. Set up by one thread; any number may read it then.
class CRAMPlayer : public CAudioDataProvider
{
public:
    CRAMPlayer() = default;
    CRAMPlayer(int iChannels, int iFrames, double dFs); // silent
    explicit CRAMPlayer(CFileRef const& file);          // whole
    CRAMPlayer(CFileRef const& file, Range<long long>& range) { InitWithSoundfile(file, range); }
    CRAMPlayer(CAudioFileIO& io, Range<long long>& range) { InitWithOpenFile(io, range); }
    CRAMPlayer(CAudioDataProvider* pSource, Range<long long>& range) { InitWithAudioProvider(pSource, range); }

    bool SetupRAM(int iChannels, int iFrames); // silent; false without channels or frames
    // Answer 0; -1 without a source, or if the file can't be read. The range moves to where there is sound; a length
    // of 0 means all.
    int InitWithSoundfile(CFileRef const& file, Range<long long>& range);
    int InitWithOpenFile(CAudioFileIO& io, Range<long long>& range);
    int InitWithAudioProvider(CAudioDataProvider* pSource, Range<long long>& range);
    bool FillRAM(CAudioDataProvider* pSource, long long llStart, bool bAhead); // all of it, from there on
    void SetLoop(bool bLoop) { m_bLoop = bLoop; }                              // the end is followed by the beginning
    void TickleMemory() const;

    unsigned numFrames() const override { return m_uFrames; }
    double samplerate() const override { return m_dFs; }
    unsigned numChannels() const override { return m_uChannels; }
    using CAudioDataProvider::read;
    // If uChannels is more than there are, the others get the last one, too. Without buffers nothing happens.
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool, bool, unsigned*) override;

private:
    CAlignedBuffer<float> m_Samples; // one channel after the other
    unsigned m_uFrames = 0, m_uChannels = 0;
    double m_dFs = 0.0;
    bool m_bLoop = false;
};
}
