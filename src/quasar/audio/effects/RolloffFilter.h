#pragma once

namespace QuasarAudioLib2 {

// Up to four filters of first order in series. Another kind fades in.
class RolloffFilter
{
public:
    static constexpr int kThrough = 4; // from 0: four low-passes to one; from 5: one high-pass to four
    static constexpr int kKinds = 9;

    void reset() { m_iKind = -1; }
    void process(int iKind, float fFrequency, float fSampleRate, float* pLeft, float* pRight); // 64 frames

private:
    void Run(int iKind, float fWeight, float* pLeft, float* pRight);

    int m_iKind = -1;    // -1: not known yet
    float m_aaLow[4][2]; // what each stage has passed
};

} // namespace QuasarAudioLib2
