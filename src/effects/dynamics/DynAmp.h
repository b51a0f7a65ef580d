#pragma once
#include <vector>

inline namespace vxdsp {

// An amplitude that follows the peak of the last few samples: it reaches a new peak within the attack and then falls.
// For callers outside the library.
class CDynAmp
{
public:
    CDynAmp(float fFs, float fAttackMs, float fReleaseMs); // the attack can only become shorter later

    void SetAttackTime(float fMs) { SetAttackFrames((long long)(m_fFs * 0.001f * fMs)); }
    void SetAttackFrames(long long llFrames);
    void SetReleaseTime(float fMs);
    void SetReleaseFrames(long long llFrames) { SetReleaseTime(float(llFrames) * 1000.0f / m_fFs); }
    void SetReleaseTimeMin(float fMs) { m_fMinReleaseMs = fMs; }
    // The shortest release divided by the present one
    float GetReleaseRatio() const { return m_fReleaseMs > 0.0f ? m_fMinReleaseMs / m_fReleaseMs : 0.0f; }
    void SetDefaultCurve(int iType, float fExponent)
    {
        m_iCurve = iType;
        m_fExponent = fExponent;
    }
    void Reset();

    void PushNew(float f);
    float PullMax() const;
    float PushNewAndPullMax(float f)
    {
        PushNew(f);
        return PullMax();
    }
    int State() const { return m_iState; } // -1 idle, 0 attack, 1 release
    bool StateAttack() const { return m_iState == 0; }
    bool StateRelease() const { return m_iState == 1; }

    float Calc(long long llSteps, float f); // as many steps of Calc1, which moves on straight lines
    float Calc1(float f);
    float CalcSlope1(float f);  // up by a constant factor, down exponentially
    long EstimateReleaseTime(); // the larger, the sooner the signal fell to 30 % after its peak
    // Curve from 0 to 1; iType or fExponent below 0: the default
    float FuncY(float x, int iType, float fExponent) const;

private:
    void AmpInit();

    const float m_fFs;
    long m_lAttack = 1, m_lRelease = 1;
    float m_fReleaseMs = 0.0f, m_fMinReleaseMs = 0.0f, m_fReleaseWeight = 1.0f;
    float m_fAmp = 0.0f, m_fHeldPeak = 0.0f, m_fRatio = 0.0f, m_fFactor = 1.0f, m_fExponent = 0.0f;
    int m_iState = -1, m_iCurve = 0;
    std::vector<float> m_vRing;
    long m_lWrite = 0;
};
}
