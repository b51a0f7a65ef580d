#pragma once
#include "platform/AlignedBuffer.h"
#include <string>

namespace QuasarAudioLib2 {

enum InterpolationType : int { kInterpolateLinear, kInterpolateCubic, kInterpolateCatmullRom, kInterpolateTension };

// One cycle of a wave as a table for oscillators, in frames of 2048 samples. Synthesizer waves have 20 frames, each
// with half an octave fewer harmonics than the one before; LFO waves have one. Behind each frame its first samples are
// repeated (guard samples), so that reading between samples needn't wrap. Nobody may play a wave while it is made or
// loaded.
class SynthWaveform
{
public:
    static constexpr int kFrameSize = 2048;
    static constexpr int kSynthFrames = 20, kGuardSamples = 8;

    // The last frames have so few harmonics that computing a sample is faster than reading it. For a cosine c and a
    // sine s of the phase, a sample (without the frame's mean) is m_aEven(c) + s m_aOdd(c), both being polynomials.
    struct Polynomial
    {
        static constexpr int kMost = 7;
        int m_iHarmonics = 0; // 0: the frame has more, and has to be read
        float m_aEven[kMost + 1] = {}, m_aOdd[kMost + 1] = {};
    };

    void clear(int iFrames, int iGuardSamples);
    void generate(const float* pCycle);
    // False: the file can't be used, and the wave stays as it was
    bool load(const std::string& sPath, int iFrames, int iGuardSamples, bool bNormalise);
    bool save(const std::string& sPath, bool bCompressed) const; // only waves of 20 frames
    void tickleMemory() const;

    int getNumFrames() const { return m_iFrames; }
    int getNumGuardSamples() const { return m_iGuardSamples; }
    // Synthesizer waves have one more frame than they count: with the first harmonic alone, for the highest pitches
    const float* getFrame(int i) const { return m_iFrames ? m_Samples.data() + i * Stride() : nullptr; }
    const float* getHalfMeans(int i) const { return &m_Stats[4 * i]; } // of the cycle's first and second half
    const float* getMinMax(int i) const { return &m_Stats[4 * i + 2]; }
    const Polynomial& getPolynomial(int i) const { return m_aPolynomials[i < kFirstDull ? 0 : i - kFirstDull + 1]; }

    // Between y1 and y2
    static float interpolate(float y0, float y1, float y2, float y3, float t, InterpolationType eType);
    static int getNumFileSamples(int iFrame); // 0: not in compressed files

private:
    int Stride() const { return kFrameSize + m_iGuardSamples; }
    float* Frame(int i) { return m_Samples.data() + i * Stride(); }
    void FinishFrame(int i);
    void FindPolynomial(const float* pFrame, float fMean, Polynomial& polynomial) const;

    static constexpr int kFirstDull = 16; // first frame with few enough harmonics for a polynomial
    CAlignedBuffer<float> m_Samples;
    CAlignedBuffer<float> m_Stats; // for each frame two means, then its lowest and highest sample before normalising
    int m_iFrames = 0, m_iGuardSamples = 0;
    // The first one, which is empty, stands for all frames before kFirstDull
    Polynomial m_aPolynomials[kSynthFrames - kFirstDull + 1];
};
}
