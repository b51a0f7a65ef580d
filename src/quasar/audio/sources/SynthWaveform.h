#pragma once
#include "platform/AlignedBuffer.h"
#include <string>

namespace QuasarAudioLib2 {

enum InterpolationType : int { kInterpolateLinear, kInterpolateCubic, kInterpolateCatmullRom, kInterpolateTension };

// One cycle of a wave as table for oscillators, in frames of 2048 samples. Synthesizer waves have 20, each half an
// octave duller than the one before; LFO waves have one. The first samples follow once more behind the last, so that
// reading between samples needn't wrap. Nobody may play a wave while it is made or loaded.
class SynthWaveform
{
public:
    static constexpr int kFrameSize = 2048;
    static constexpr int kSynthFrames = 20, kGuardSamples = 8;

    void clear(int iFrames, int iGuardSamples);
    void generate(const float* pCycle);
    // False: nothing has changed
    bool load(const std::string& sPath, int iFrames, int iGuardSamples, bool bNormalise);
    bool save(const std::string& sPath, bool bCompressed) const; // 20 frames only
    void tickleMemory() const;

    int getNumFrames() const { return m_iFrames; }
    int getNumGuardSamples() const { return m_iGuardSamples; }
    const float* getFrame(int i) const { return m_iFrames ? m_Samples.data() + i * Stride() : nullptr; }
    const float* getHalfMeans(int i) const { return &m_Stats[4 * i]; } // of the cycle's first and second half
    const float* getMinMax(int i) const { return &m_Stats[4 * i + 2]; }

    // Between y1 and y2
    static float interpolate(float y0, float y1, float y2, float y3, float t, InterpolationType eType);
    static int getNumFileSamples(int iFrame); // 0: not in compressed files

private:
    int Stride() const { return kFrameSize + m_iGuardSamples; }
    float* Frame(int i) { return m_Samples.data() + i * Stride(); }
    void FinishFrame(int i);

    CAlignedBuffer<float> m_Samples;
    CAlignedBuffer<float> m_Stats; // for each frame two means, then its smallest and largest sample
    int m_iFrames = 0, m_iGuardSamples = 0;
};
}
