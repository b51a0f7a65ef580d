#pragma once
#include "dsp/blocks/delay/DelayLine.h"

inline namespace vxdsp {

// Delays sample by sample by a whole number of samples and a fraction, which a first-order allpass adds. A new delay
// takes over at once or by a cross-fade.
class CFracDelay
{
public:
    explicit CFracDelay(long lLength);
    virtual ~CFracDelay() = default;

    void Setup() { SetDelay(1.0f, 0); }
    void SetDelay(float fSamples, long lFadeFrames); // at least 0.1; a second fade waits for the end of the first
    // Shortens the ring in use or lengthens it again; the newest samples stay
    void SetMaxDelay(long lSamples);
    void Reset();
    // Like Reset, but takes no time however long the delay is. From then on call BeginBlock before each lFrames
    // samples.
    void Forget();
    void BeginBlock(long lFrames);
    void PreloadAPInput(float f); // as if the allpass had always had this input
    void TickleMemory() const;

    float ProcessOneStep(float f)
    {
        m_Ring.data()[m_uWrite] = KeptSample(f); // before reading: the shortest delays need this sample
        const float fOut = ReadAllpassOutput();
        m_uWrite = (m_uWrite - 1) & m_uMask;
        return fOut;
    }
    // ProcessOneStep in two halves, for a loop that makes its input from the output: read once, then write. Delays from
    // 1.1 on.
    float ReadAllpassOutput() { return m_bFading ? ReadFading() : Allpass(Tap(m_lTap), m_fCoeff, m_fState); }
    void Write(float f)
    {
        m_Ring.data()[m_uWrite] = KeptSample(f);
        m_uWrite = (m_uWrite - 1) & m_uMask;
    }
    float Tap(long lAgo) const { return m_Ring.data()[(m_uWrite + size_t(lAgo)) & m_uMask]; } // 1: the newest input

    // Adds a shape to the newest samples of the delay and subtracts its mirror image from the oldest ones
    void AddDisplacement(float* pShape, long lCount);
    float GetDelay() const { return m_fDelay; }
    float GetMaxDelay() const { return float(m_uMask); }

private:
    static float Allpass(float f, float fCoeff, float& fState)
    {
        const float fOld = fState;
        fState = f - fCoeff * fOld + 1e-10f; // never denormal
        return fCoeff * fState + fOld;
    }
    float ReadFading();
    void ClearOld(long lAgo, long lFrames);

    CLazyClearBuffer m_Ring; // written downwards: k samples ago is k above the write index
    size_t m_uWrite = 0, m_uMask;
    long m_lTap = 0;
    float m_fDelay = 0.0f, m_fCoeff = 0.0f, m_fState = 0.0f;
    // A fade blends over to the new tap and, from its middle on, to the allpass for the new fraction
    bool m_bFading = false;
    long m_lNewTap = 0, m_lFade = 0, m_lFadePos = 0;
    float m_fNewDelay = 0.0f, m_fNewCoeff = 0.0f, m_fNewState = 0.0f;
    float m_fNextDelay = -1.0f; // waits for the end of the fade; below 0: none
    long m_lNextFade = 0;
};
}
