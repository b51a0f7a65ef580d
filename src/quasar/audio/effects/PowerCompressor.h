#pragma once

namespace QuasarAudioLib2 {

// A compressor with one gain for both channels and a soft knee. bPeaks: it reacts to each sample, else to a smoothed
// level. Serves an effect and a filter type.
class PowerCompressor
{
public:
    void reset(float fSampleRate);
    // Times in ms, threshold in dB. Up to 64 frames in place
    void process(bool bPeaks, float fAttack, float fRelease, float fThreshold, float fRatio, float fKnee, int iFrames,
                 float* pLeft, float* pRight);

private:
    float m_fSampleRate = 44100.0f;
    double m_a1 = 0.0, m_a2 = 0.0, m_b0 = 0.0; // the detector's low-pass
    double m_aHistory[2][4] = {};              // x1, x2, y1, y2
    float m_fEnvelope = 0.0f;
    float m_fLow = 0.0f, m_fSlope = 0.0f; // of the curve at the end of the last block
    bool m_bFresh = true;
};

} // namespace QuasarAudioLib2
