#pragma once

namespace QuasarAudioLib2 {

// Up to four filters of first order in series. A new kind fades in.
class RolloffFilter
{
public:
    // Kinds 0 to 3: four low-passes to one; 4: no filter; 5 to 8: one high-pass to four
    static constexpr int kThrough = 4;
    static constexpr int kKinds = 9;

    void reset() { m_iKind = -1; }
    void process(int iKind, float fFrequency, float fSampleRate, float* pLeft, float* pRight); // 64 frames

private:
    void Run(int iKind, float fWeight, float* pLeft, float* pRight);

    int m_iKind = -1;    // -1: not known yet
    float m_aaLow[4][2]; // each stage's low-pass, left and right
};

} // namespace QuasarAudioLib2
