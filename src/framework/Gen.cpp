#include "framework/Gen.h"
#include <array>
#include <stdexcept>

inline namespace vxdsp {

static constexpr std::array<float, CGen::kSharedBufFrames> MakeOnes()
{
    std::array<float, CGen::kSharedBufFrames> a{};
    for (float& f : a)
        f = 1.0f;
    return a;
}

// In read-only memory: a node that writes to them stops its first test instead of disturbing every plug-in
alignas(64) static constexpr std::array<float, CGen::kSharedBufFrames> kOnes = MakeOnes();
alignas(64) static constexpr std::array<float, CGen::kSharedBufFrames> kNull{};

float* const CGen::m_pOnesBuf = const_cast<float*>(kOnes.data());
float* const CGen::m_pNullBuf = const_cast<float*>(kNull.data());

CGen::CGen(CProcData& procData) : m_pProcData(procData), m_pDummyBuf(procData.m_pDummyBuf)
{
    if (procData.m_lMaxFrames > kMaxFrames)
        throw std::logic_error("CGen: buffer to large");
}
}
