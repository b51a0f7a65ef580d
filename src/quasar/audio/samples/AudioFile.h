#pragma once
#include "analysis/stretch/AudioDataProvider.h"
#include "platform/AlignedBuffer.h"
#include "quasar/Types.h"
#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace QuasarAudioLib2 {

enum ResampleMode : int {
    kResampleLinear,
    kResampleLinear3To4,
    kResampleLinear3To4IfExact,
    kResampleQuadratic,
    kResampleCubic
};

// Frames at which something is struck in a sample, or begins as suddenly
struct SampleHits
{
    std::vector<int> m_vAll;
    std::vector<int> m_vDrums; // hits, but for consonants and the like
    std::vector<int> m_vTones; // hits that sound on
};

// A sample in memory: a plane for each channel, and what its file tells of pitch, tempo and loops. Behind the last
// frame of a channel stands one more for interpolation: a copy of the first frame if the sample is to be looped
// (bWrap), else of the last. Then comes the tail, some silence for code that reads on.
//
// Markers are frames of this object. They may lie beyond its end, so callers limit them before they read there.
//
// Filled on a loader's thread and only read after that.
template <class T> class AudioFileTemplate : public CAudioDataProvider
{
public:
    AudioFileTemplate() = default;
    void clear() { *this = AudioFileTemplate(); }
    void clearSamples() { m_Samples.Clear(); }

    // Reads the file from iStartFrame on: all of it, or only so many seconds and channels (0: all). The first channels
    // are kept. A failure changes nothing.
    bool load(std::string const& sPath, float fMaxSeconds, int iMaxChannels, int iStartFrame, float fTailSeconds,
              bool bWrap);
    bool assign(T const* const* ppChannels, int iChannels, int iFrames, float fRate, float fTailSeconds, bool bWrap);
    // The loop is given in frames of the source; iLoopEnd 0: there is none. The source may be this object.
    bool copySegment(AudioFileTemplate const& source, int iStart, int iLength, int iLoopStart, int iLoopEnd,
                     float fTailSeconds, bool bWrap);

    // Saves the loop and the root key, too. iBits: 8, 16, 24 or 32 (floats), at most as in memory; 0: as in memory, or
    // floats if some are above full scale. Several channels are mixed into one, if only one is wanted. Answers 0, -34
    // when the disk is full, or another status; then there is no new file.
    short saveAsFormat(std::string const& sPath, unsigned uFileType, int iBits, int iMaxChannels) const;

    static bool isSupportedFileType(unsigned uType);
    static std::vector<std::string> supportedFileExtensions();

    void resample(float fRate, ResampleMode eMode); // no effect if the length would stay the same
    void scale(float fGain);
    void reverse(bool bWrap, bool bReverseMarkers);
    bool flattenPitch(float fPitch, bool bWrap, PitchLockImportMode eMode); // false: no notes were found

    unsigned numFrames() const override { return m_iSamples > 0 ? unsigned(m_iSamples - 1) : 0; }
    double samplerate() const override { return double(m_fRate); }
    unsigned numChannels() const override { return unsigned(m_iChannels); }
    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
              unsigned* puTransient) override;

    T const* getSamples(int iChannel) const { return m_Samples.data() + size_t(iChannel) * Stride(); }
    T* getSamples(int iChannel) { return m_Samples.data() + size_t(iChannel) * Stride(); }
    int getNumSamples() const { return m_iSamples; } // of a channel, one more than frames
    int getNumChannels() const { return m_iChannels; }
    int getNumTailSamples() const { return int(m_fTailSeconds * m_fRate); }
    float getSampleRate() const { return m_fRate; }
    T getMaxAmp() const;
    float getGain() const { return m_fGain; } // by which samples sound louder than they are in memory
    void setGain(float fGain) { m_fGain = fGain; }
    size_t allocatedMemory() const { return m_Samples.size() * sizeof(T); }
    void tickleMemory() const;

    int getRootKey() const { return m_iRootKey; } // -1: none
    void setRootKey(int iKey) { m_iRootKey = iKey; }
    float getBeatCount() const { return m_fBeats; }
    float getTempo() const { return m_fTempo; }             // 0: not known
    bool isOneShot() const { return m_bOneShot; }           // its file says so: it follows no tempo
    int getOrigStartSample() const { return m_iOrigStart; } // where in its source the first frame was
    int getRegionStartSample() const { return m_iRegionStart; }
    int getRegionEndSample() const { return m_iRegionEnd; }
    int getLoopStartSample() const { return m_iLoopStart; }
    int getLoopEndSample() const { return m_iLoopEnd; } // 0: no loop
    void setRegionStartSample(int i) { m_iRegionStart = i; }
    void setRegionEndSample(int i) { m_iRegionEnd = i; }
    void setLoopStartSample(int i) { m_iLoopStart = i; }
    void setLoopEndSample(int i) { m_iLoopEnd = i; }
    bool isTruncated() const { return m_bTruncated; } // load left out the end; copySegment: the source was too short
    // SampleHits. The sound mostly sets in within getHitLength() frames from there.
    std::vector<int> const& getHits() const { return m_Hits.m_vAll; }
    std::vector<int> const& getDrums() const { return m_Hits.m_vDrums; }
    std::vector<int> const& getTones() const { return m_Hits.m_vTones; }
    int getHitLength() const { return std::max(int(m_fRate / 345.0f), 1); }

private:
    // Silence of that size, without markers
    AudioFileTemplate(int iChannels, int iFrames, float fRate, float fTailSeconds);
    size_t Stride() const { return size_t(m_iSamples) + size_t(getNumTailSamples()); }
    void Complete(bool bWrap); // fills the frame behind the last one, and finds hits

    CAlignedBuffer<T> m_Samples;
    int m_iSamples = 0, m_iChannels = 1;
    float m_fRate = 44100.0f, m_fTailSeconds = 0.0f;
    int m_iRootKey = -1;
    float m_fBeats = 0.0f, m_fTempo = 0.0f;
    int m_iOrigStart = 0, m_iRegionStart = 0, m_iRegionEnd = 0, m_iLoopStart = 0, m_iLoopEnd = 0;
    bool m_bTruncated = false, m_bOneShot = false;
    float m_fGain = 1.0f;
    SampleHits m_Hits;
};

SampleHits FindHits(AudioFileTemplate<short> const& file);

// The samples that zones play
class AudioFile : public AudioFileTemplate<short>
{
public:
    void getSamplesFloat(float* pTo, int iChannel, int iStart, int iFrames) const; // within the sample
};
}
