#pragma once
#include "dsp/filters/OnePole.h"
#include "dsp/glide/Glide.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// One channel through two inverting gain stages with an uneven curve. The tone is lifted before them and taken back
// behind, so it changes the distortion more than the sound. Small sounds keep their level, whatever the drive.
class CVariDistortion final : public CGen
{
public:
    enum EType : long { kGrowl, kBity, kNasty };

    explicit CVariDistortion(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long, float* pBuffer) override { m_pInput = pBuffer ? pBuffer : m_pNullBuf; }
    void SetOutput(long, float* pBuffer) override { m_pOutput = pBuffer ? pBuffer : m_pDummyBuf; }
    void Reset() override;
    void Process() override;

    void SetType(long lType); // an EType; starts anew
    void SetDrive(float f);   // 0 to 1, over both stages
    void SetMix(float f) { m_Mix.Set(Clamp(f, 0.0f, 1.0f)); }
    void SetPreGain(float fDB);
    void SetTone(float fDB);
    void SetLevel(float fDB); // in place of the level that belongs to the drive, until that changes again

    // The stages by themselves: gains from 0 on, and how unevenly they bend, -1 to 1
    void SetDrive1(float f) { SetStage(0, std::max(f, 0.0f), m_aStages[0].m_fBias); }
    void SetDrive2(float f) { SetStage(1, std::max(f, 0.0f), m_aStages[1].m_fBias); }
    void SetBias1(float f) { SetStage(0, m_aStages[0].m_fDrive, 0.25f * Clamp(f, -1.0f, 1.0f)); }
    void SetBias2(float f) { SetStage(1, m_aStages[1].m_fDrive, 0.25f * Clamp(f, -1.0f, 1.0f)); }
    void CalcGain();

private:
    struct TStage
    {
        float m_fDrive = 1.0f, m_fBias = 0.0f;
        float Bend(float x) const; // 0 stays 0
        CGlide m_Gain;
        COnePole m_HighPass;
    };
    struct TShelf // lifts or lowers frequencies above 1 kHz
    {
        CGlide m_Lift, m_Weight;
        COnePole m_HighPass;
        void Set(float fGain, float fFs);
        void Run(const float* pIn, float* pOut, float* pWork, long lFrames); // pOut may be pIn
    };
    static float Clamp(float f, float fMin, float fMax) { return f > fMin ? std::min(f, fMax) : fMin; }
    void SetStage(int i, float fDrive, float fBias);
    float GainOf(int i) const { return -m_aStages[i].m_fDrive * (i == 0 ? m_fPreGain : 1.0f); }

    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    const float m_fHighPass; // weight of 20 Hz
    TStage m_aStages[2];
    TShelf m_Emphasis, m_DeEmphasis;
    long m_lType = kGrowl;
    float m_fDrive = 0.0f, m_fPreGain = 1.0f;
    CGlide m_Mix, m_Level;
    CAlignedBuffer<float> m_Wet, m_Work;
};
}
