#pragma once
#include "framework/Gen.h"

inline namespace vxdsp {

constexpr int kFirstMLSOrder = 3;

// Maximum length sequence: noise of two levels that repeats after 2^order - 1 samples and holds all frequencies alike,
// for measurements
class CMLSGenerator : public CGen
{
public:
    explicit CMLSGenerator(CProcData& procData) : CGen(procData) { SetOrder(10); }

    using CGen::Process;
    using CGen::SetOutput;
    void SetOutput(long, float* pBuffer) override { m_pOutput = pBuffer; }
    void Reset() override { m_uRegister = kSeed; }
    void Process() override;

    void SetOrder(long lOrder); // 3 to 64
    void SetAmplitude(float f) { m_fAmplitude = f; }
    // Answers the next bit; llForced 0 or 1 enters the register in its place, -1: the bit itself
    int Next(long long llForced);

private:
    static constexpr uint64_t kSeed = 0x1234567812345678; // a register of ones would never change

    uint64_t m_uRegister = kSeed, m_uMask = 0;
    int m_iOrder = 10;
    float* m_pOutput = nullptr;
    float m_fAmplitude = 1.0f;
};
}
