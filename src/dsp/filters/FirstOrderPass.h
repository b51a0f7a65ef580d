#pragma once
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Up to twelve equal first-order low or high passes in series, 6 dB per octave each. The corner of the sections is
// moved so that the whole falls by about 3 dB at the set frequency.
class CFirstOrderPass : public CBasicFX
{
public:
    // Frequency in Hz, number of sections, time constant of the glide in ms. kOutOfRange: something had to be clamped,
    // or the effect hasn't processed yet; until then, and below 10 ms, the time is 10 ms. The same values again: 0.
    long Coefficients(float fFreq, float fOrder, float fTime);
    long RegionGate() const { return long(m_fFs * 0.1f); } // frames that the filter may ring on
    // pOut = pIn times the magnitude; pfSinCos holds the sines, then the cosines, of lCount angles per sample. 0 is
    // success.
    long FrequencyResponse(float* pIn, float* pOut, float* pfSinCos, long lCount);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

protected:
    CFirstOrderPass(float fFs, long lInputs, long lOutputs, bool bHighPass);

private:
    struct TTarget
    {
        float m_fFreq = 0.0f; // corner of the sections
        int m_iOrder = 0;
        float m_fRate = 0.0f; // rate of the exponential glide, per frame
        long m_lGlide = 0;    // frames
    };
    void SetSections(int iOrder, float fFreq);

    bool m_bHighPass;
    CProcData m_ProcData;
    CBiquadChain m_Chain; // bands 0 to 5: two equal sections each; band 6: a single one
    THandOver<TTarget> m_Target;
    TShared<bool> m_bJump{ true }; // the next block begins at the target
    // Written by Coefficients
    float m_aLast[3] = {};
    TShared<float> m_fSectionFreq{ 0.0f };
    TShared<int> m_iOrder{ 0 };
    // The audio thread's
    float m_fFreq = 0.0f;
    int m_iRunningOrder = 0;
    long m_lGlideLeft = 0;
};

class CHighPass : public CFirstOrderPass
{
public:
    CHighPass(float fFs, long lInputs, long lOutputs) : CFirstOrderPass(fFs, lInputs, lOutputs, true) {}
};

class CLowPass : public CFirstOrderPass
{
public:
    CLowPass(float fFs, long lInputs, long lOutputs) : CFirstOrderPass(fFs, lInputs, lOutputs, false) {}
};
}
