#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"

// A delay whose read point stands and whose write point moves, so that the pitch shift of a moving source has neither
// gaps nor clicks; the movement also shapes the level. Adds to what the output holds.
class CIntWriteDelay : public CGen
{
public:
    CIntWriteDelay(CProcData& procData, long lLength);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override; // 0 and 1, one value per frame
    void Reset() override;
    void Process() override;

    void SetInPosition(float fSamples); // the delay without modulation, less one sample
    void SetPosModulation(float fSamples) { m_fPosDepth = fSamples; }
    void SetAmpModulation(float fDepth) { m_fAmpDepth = 0.5f * fDepth; }
    void SetAmpModForm(float fForm) { m_fAmpForm = fForm; } // 0 to 1: up to the square of the curve
    void SetAmpModAngle(float fDegrees); // how the modulations mix: 0 the second alone, 90 the first alone
    void SetLevel(float fGain) { m_fLevel = fGain; }

private:
    float *m_pIn = m_pNullBuf, *m_pOut = m_pDummyBuf;
    float* m_apMod[2] = { m_pNullBuf, m_pNullBuf };
    CAlignedBuffer<float> m_Ring;
    TShared<float> m_fBase{ 0.0f }, m_fPosDepth{ 0.0f }, m_fAmpDepth{ 0.0f }, m_fAmpForm{ 0.0f }, m_fLevel{ 1.0f };
    TShared<float> m_fSin{ 0.0f }, m_fCos{ 0.0f };
    float m_fLastPos = 0.0f;
    size_t m_uRead = 0; // read, then cleared for the next round
};
