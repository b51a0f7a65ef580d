#include "framework/Gen.h"
#include <array>
#include <stdexcept>

static constexpr std::array<float, CGen::kSharedBufFrames> MakeOnes()
{
    std::array<float, CGen::kSharedBufFrames> a{};
    for (float& f : a)
        f = 1.0f;
    return a;
}

alignas(64) static constinit std::array<float, CGen::kSharedBufFrames> s_aOnes = MakeOnes();
alignas(64) static float s_aNull[CGen::kSharedBufFrames];

float* const CGen::m_pOnesBuf = s_aOnes.data();
float* const CGen::m_pNullBuf = s_aNull;

CGen::CGen(CProcData& procData) : m_pProcData(procData), m_pDummyBuf(procData.m_pDummyBuf)
{
    if (procData.m_lMaxFrames > kMaxFrames)
        throw std::logic_error("CGen: buffer to large");
}
