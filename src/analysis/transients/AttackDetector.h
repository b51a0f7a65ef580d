#pragma once
#include "dsp/FastMath.h"
#include "framework/Gen.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Marks samples with 1 where the level rises steeply, by more than 5.4 dB since it last fell; all others are 0. The
// output may be the input. For callers outside the library.
class CAttackDetector final : public CGen
{
public:
    explicit CAttackDetector(CProcData& procData) : CGen(procData), m_fDecay(35.28f * procData.m_fInvFs) {}

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* pBuffer) override { m_pInput = pBuffer; }
    void SetOutput(float* pBuffer) override { m_pOutput = pBuffer; }
    void Process() override
    {
        static constexpr float kQuietest = -8.0f, kSilence = 1.0f / 256.0f, kSteep = 0.9f; // octaves of level
        if (!m_pInput || !m_pOutput)
            return;
        for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
            const float fMagnitude = std::abs(m_pInput[i]);
            const float fLevel = fMagnitude > kSilence ? std::min(ExactLog2(fMagnitude), 0.0f) : kQuietest;
            float fRise = 0.0f;
            if (fLevel > m_fEnvelope) {
                fRise = fLevel - m_fFloor;
                m_fEnvelope = fLevel;
            } else
                m_fFloor = m_fEnvelope = std::max(m_fEnvelope - m_fDecay, -11.0f);
            m_pOutput[i] = fRise > kSteep ? 1.0f : 0.0f;
        }
    }

private:
    float *m_pInput = nullptr, *m_pOutput = nullptr;
    float m_fDecay;
    float m_fEnvelope = -13.0f;
    float m_fFloor = -13.0f; // where the level was before it rose
};
}
