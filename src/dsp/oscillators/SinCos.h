#pragma once
#include "dsp/oscillators/SineShape.h"
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <cmath>

inline namespace vxdsp {

// The rotation of a speaker's horn or drum: its angle, and cosines of it. Speeds up and slows down as if it had mass,
// and can come to rest at a set angle.
class CSinCos : public CGen
{
public:
    enum ESpeed : long { kSlow, kStop, kFast };

    explicit CSinCos(CProcData& procData);

    using CGen::SetOutput;
    // Output 0: the cosine a quarter cycle ahead, 1: the cosine of the angle, 2: the angle, 0 to 1
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    void SetFrequency(float fHz) { m_fFrequency = m_fTarget = fHz * m_pProcData.m_fInvFs; }
    float Frequency() const { return m_fFrequency * m_pProcData.m_fFs; }
    void SetAmplitude(float fAmplitude) { m_fAmplitude = fAmplitude; }
    // Speed at which the rotation creeps to the stop position
    void SetCrawlToStopFrequency(float fHz) { m_fCrawl = fHz * m_pProcData.m_fInvFs; }
    void SetStopAtPosition(bool bStop);
    void SetStopPosition(float fAngle) { m_fStopPosition = fAngle; }
    // Seconds for 90 % of a change of speed; takes effect at the next change
    void SetAcceleration(float fSeconds) { m_fAcceleration = fSeconds; }
    void SetDeceleration(float fSeconds) { m_fDeceleration = fSeconds; }
    void SetAccDecScale(float fScale) { m_fTimeScale = fScale; }
    void SetSlowFrequency(float fHz); // also sets the crawl to half of it
    void SetFastFrequency(float fHz);
    void ChooseSpeed(long lSpeed); // an ESpeed

    static float SineFromOsc(float fAngle) { return SineOfHalfTurns(std::abs(2.0f * fAngle - 1.0f) - 0.5f); }
    static float CosineFromOsc(float fAngle)
    {
        return SineFromOsc(fAngle + 0.25f >= 1.0f ? fAngle - 0.75f : fAngle + 0.25f);
    }

private:
    float Smoothing(float fSeconds) const;
    void Turn(float* pAngles, long lFrames);

    float* m_apOutputs[3];
    double m_dAngle = 0.0;                                  // cycles, 0 to 1
    TShared<float> m_fFrequency{ 0.0f }, m_fTarget{ 0.0f }; // cycles per frame
    TShared<float> m_fSmoothing{ 0.0f };                    // part of the way to the target per frame
    TShared<float> m_fAmplitude{ 1.0f }, m_fCrawl, m_fStopPosition{ 0.0f };
    float m_fAcceleration = 0.0f, m_fDeceleration = 0.0f, m_fTimeScale = 1.0f;
    float m_fFastHz = 6.2f, m_fSlowHz = 0.65f;
    long m_lSpeed = kSlow;
    TShared<bool> m_bStopAtPosition{ false }, m_bStopping{ false };
};
}
