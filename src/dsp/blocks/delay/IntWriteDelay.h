#pragma once
#include "dsp/glide/GlideSet.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// A delay whose read position is fixed and whose write position moves, so that the pitch shift of a moving source has
// neither gaps nor clicks; the movement also shapes the level. Adds to what the output holds.
class CIntWriteDelay : public CGen
{
public:
    CIntWriteDelay(CProcData& procData, long lLength);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override; // lIndex: 0 or 1; one value per frame
    void Reset() override;
    void Process() override;
    void TickleMemory() const;

    void SetInPosition(float fSamples); // the delay without modulation, less one sample
    void SetPosModulation(float fSamples) { m_Values.Set(kPosDepth, fSamples); }
    void SetAmpModulation(float fDepth) { m_Values.Set(kAmpDepth, 0.5f * fDepth); }
    void SetAmpModForm(float fForm) { m_Values.Set(kAmpForm, fForm); } // 0 to 1: up to the square of the curve
    void SetAmpModAngle(float fDegrees); // how the modulations mix: 0 the second alone, 90 the first alone
    void SetLevel(float fGain) { m_Values.Set(kLevel, fGain); }

private:
    static constexpr long kPiece = 64;
    static constexpr long kRun = 512; // frames until the line is moved back in its memory
    enum EValue : size_t { kPosition, kPosDepth, kAmpDepth, kAmpForm, kLevel, kSin, kCos, kNumValues };

    void Run(long lFirst, long lFrames);

    float *m_pIn = m_pNullBuf, *m_pOut = m_pDummyBuf;
    float* m_apMod[2] = { m_pNullBuf, m_pNullBuf };
    const long m_lLength;
    CAlignedBuffer<float> m_Line; // the cells in the order in which they are due, the next one at m_lTime
    long m_lTime = 0;
    CGlideSet<kNumValues> m_Values;
    float m_fLastPosition = 0.0f;
    bool m_bStarts = true;
};
}
