#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/KnobArrival.h"
#include "quasar/audio/filters/KAFilterBiquad.h"

namespace QuasarAudioLib2 {

// The classic reverb: for each side eight parallel combs with damped treble, then four all-passes, a low cut, a high
// cut and a predelay
class Reverb final : public KAEffect
{
public:
    struct TSettings
    {
        float m_fSize = 0.5f, m_fDamp = 0.5f;           // 0 to 1
        float m_fPredelay = 0.0f;                       // seconds
        float m_fMix = 0.3f;                            // 0 to 1
        float m_fLowCut = 20.0f, m_fHighCut = 20000.0f; // Hz
    };

    Reverb() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, float* pLeft, float* pRight); // 64 frames
    void rest() override;

private:
    static constexpr int kCombs = 8, kAllPasses = 4, kLines = kCombs + kAllPasses; // for each side

    struct TGains // at a block's end
    {
        float m_fFeedback, m_fDry, m_aWet[2];
    };
    struct TCut
    {
        float m_fFrequency = -1.0f; // of the present design
        KAFilterBiquad m_aFilters[2];
    };

    float* Line(int iSide, int iLine) { return m_Lines.data() + size_t(iSide * kLines + iLine) * m_uStride; }
    // A line's output for this block, to be read before the new input is written
    const float* Delayed(int iSide, int iLine)
    {
        return Line(iSide, iLine) + ((m_uWrite - unsigned(m_aaiLengths[iSide][iLine])) & m_uMask);
    }
    void RunCombs(int iSide, const float* pIn, const float* pFeedback, float* pOut);
    void RunAllPass(int iSide, int iLine, float* pInOut);

    // Rings of equal length, all written at m_uWrite. Behind each ring its first block is repeated, so that every block
    // can be read in one piece
    CAlignedBuffer<float> m_Lines;
    size_t m_uStride = 0;
    unsigned m_uMask = 0, m_uWrite = 0;
    int m_aaiLengths[2][kLines];
    TFloat4 m_aaDamped[2][kCombs / 4]; // the combs' low-passes
    float m_fDamp = 0.0f;
    TCut m_LowCut, m_HighCut;
    CFadingDelay m_aPredelays[2] = { { 1, 1 }, { 1, 1 } };
    KnobArrival m_PredelayKnob;
    TGains m_Gains;
    bool m_bFresh = true;
    int m_iSilentFrames = 0;
};

} // namespace QuasarAudioLib2
