#pragma once
#include "platform/AlignedBuffer.h"
#include <string>

namespace QuasarAudioLib2 {

class FileIO;

enum InterpolationType : int { kInterpolateLinear, kInterpolateCubic, kInterpolateCatmullRom, kInterpolateHermite };

// Single cycles for oscillators. Of a sound there are 20, each with harmonics half an octave less far up than the one
// before; an LFO has one. The first samples follow once more behind each cycle, for those who interpolate.
//
// No lock: nobody may play it while it changes.
class SynthWaveform
{
public:
    static constexpr int kSize = 2048; // samples of a cycle
    static constexpr int kFrames = 20; // of a sound

    SynthWaveform() = default;
    SynthWaveform(SynthWaveform const&) = default;
    SynthWaveform& operator=(SynthWaveform const&) = delete;

    void clear(int iFrames, int iGuardSamples);
    void generate(float const* pCycle); // a sound out of one cycle; its mean comes out doubled
    // Packed or plain floats. Frames that a packed file leaves out are like its first. Normalised to a peak of 1 if
    // asked to. A failure changes nothing.
    bool load(std::string const& sPath, int iFrames, int iGuardSamples, bool bNormalise);
    bool save(std::string const& sPath, bool bPacked) const; // only sounds
    void tickleMemory() const;

    int getNumFrames() const { return m_iFrames; }
    int getNumGuardSamples() const { return m_iGuardSamples; }
    float const* getFrame(int iFrame) const { return m_Block.data() + size_t(iFrame) * Stride(); }
    // Of each frame: the means of both halves; the lowest and highest value, before it was normalised
    float const* getHalfMeans(int iFrame) const { return m_Block.data() + size_t(m_iFrames) * Stride() + 2 * iFrame; }
    float const* getMinMax(int iFrame) const { return getHalfMeans(m_iFrames + iFrame); }
    size_t allocatedMemory() const { return m_Block.size() * sizeof(float); }

    // Between y1 and y2
    static float interpolate(float y0, float y1, float y2, float y3, float t, InterpolationType eType);
    static int getNumFileSamples(int iFrame); // how many points a packed file keeps of it

private:
    size_t Stride() const { return size_t(kSize + m_iGuardSamples); }
    struct TLimits
    {
        float m_fMin = 0.0f, m_fMax = 0.0f;
    };
    static TLimits Measure(float const* pSamples);
    static bool ReadFrame(FileIO& io, float* pSamples, TLimits& limits);
    void SetFrame(int iFrame, float const* pSamples, TLimits const& limits, float fGain);

    CAlignedBuffer<float> m_Block; // frames, means, limits
    int m_iFrames = 0, m_iGuardSamples = 0;
};
}
