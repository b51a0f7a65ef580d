#pragma once
#include "dsp/RandomSequence.h"
#include "framework/Gen.h"
#include <array>

inline namespace vxdsp {

// Gives a vocoder its consonants: where high frequencies prevail in the modulator (input 0), noise takes the place of
// the carriers or is added to them. Or it makes a bright copy of the modulator, whose level follows the carriers.
class CUnvDetector : public CGen
{
public:
    enum EMode : long { kNoise, kNoiseAdded, kBrightCopy };

    explicit CUnvDetector(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    // Input 1 has one value per control block: with SetRemote, noise sounds where it is 0
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override; // 0, 1: the carriers, in place; 2, 3: the copy
    void Reset() override;
    void Process() override;

    void SetMode(long lMode); // EMode; before the first call nothing is written
    void SetSensivity(float f) { m_fSensitivity = 0.05f * f; }
    void SetLevel(float f) { m_fLevel = f; }
    void SetRemote(bool bOn) { m_bRemote = bOn; }
    bool m_bFixedEnvelope = false; // noise at a level of its own; set by owners

private:
    // A second-order section, w = b x - a1 w1 - a2 w2
    struct TSection
    {
        float m_fB = 0.0f, m_fA1 = 0.0f, m_fA2 = 0.0f, m_fW1 = 0.0f, m_fW2 = 0.0f;
        float Step(float x, float fZero) // answers w + fZero w1 + w2
        {
            const float w = m_fB * x - m_fA1 * m_fW1 - m_fA2 * m_fW2 + 1e-10f;
            const float y = w + fZero * m_fW1 + m_fW2;
            m_fW2 = m_fW1;
            m_fW1 = w;
            return y;
        }
        float BandPass(float x)
        {
            const float w = m_fB * x - m_fA1 * m_fW1 - m_fA2 * m_fW2, y = w - m_fW2;
            m_fW2 = m_fW1;
            m_fW1 = w;
            return y;
        }
    };
    void MakeNoise(float fEnvelope, long i);

    float *m_pModulator, *m_pGate;
    std::array<float*, 4> m_apOutputs;
    TSection m_Low, m_High, m_NoiseFilter;
    std::array<TSection, 3> m_aBright;
    const float m_fSlow, m_fFast; // weights per sample
    float m_fLowLevel = 0.0f, m_fHighLevel = 0.0f, m_fEnvelope = 0.0f;
    float m_fLevel = 0.0f, m_fSensitivity = 0.0f;
    // Fades in after a change of mode, because the filters start in the middle of the sound
    float m_fFadeIn = 1.0f;
    TRandomSequence m_Random;
    long m_lMode = -1;
    bool m_bRemote = false;
};
}
