#pragma once
#include "dsp/oscillators/Oscillator.h"

inline namespace vxdsp {

// Two sines with an adjustable phase difference, for frequency shifters. Only modulation moves them: the pitch that is
// set is the reference at which they stand still. For callers outside the library.
class CQuadOsc : public COscillator
{
public:
    static constexpr int kCycle = 1024; // table steps

    explicit CQuadOsc(CProcData& procData);
    static void DeallocateStaticData() {} // the table is part of the library

    using COscillator::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override; // 0: the sine, 1: the shifted one, at first a cosine
    // 1: table steps per frame; 2: semitones that scale the speed; one value per control block
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void OnSetPhase(float fPhase) override; // cycles by which output 1 is ahead
    void Process() override;
    void Process(long, long, ICGen**) override { Process(); }

    void SetSemitone(float fNote)
    {
        COscillator::SetSemitone(fNote);
        CalcOffset();
    }
    void SetCents(float fCents)
    {
        COscillator::SetCents(fCents);
        CalcOffset();
    }
    void SetHertz(float fHertz)
    {
        COscillator::SetHertz(fHertz);
        CalcOffset();
    }
    void CalcOffset();

private:
    float* m_pOther;
    float* m_pLinearMod = m_pNullBuf;
    float* m_pExponentialMod = m_pNullBuf;
    TShared<float> m_fAheadCos{ 0.0f }, m_fAheadSin{ 1.0f };
    TShared<float> m_fReference{ 0.0f }; // the step of the pitch without modulation
    double m_dPhase = 0.0;               // table steps, 0 to below kCycle
};
}
