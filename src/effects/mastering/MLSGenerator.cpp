/*
 * Makes a maximum-length sequence of two levels with a shift register, whose next bit comes from
 * the parity of a few tapped bits. SetOrder picks the taps, Next makes one bit, and Process writes
 * a block of them as plus or minus the amplitude.
 */
#include "effects/mastering/MLSGenerator.h"
#include <bit>

inline namespace vxdsp {

// Feedback taps for the orders from 3 on: the bits whose parity makes the next bit, counted from 1
// clang-format off
static constexpr uint8_t kTaps[][6] = {
    { 3, 2 }, { 4, 3 }, { 5, 3 }, { 6, 5 }, { 7, 6 }, { 8, 6, 5, 4 }, { 9, 5 }, { 10, 7 }, { 11, 9 },
    { 12, 6, 4, 1 }, { 13, 4, 3, 1 }, { 14, 5, 3, 1 }, { 15, 14 }, { 16, 15, 13, 4 }, { 17, 14 }, { 18, 11 },
    { 19, 6, 2, 1 }, { 20, 17 }, { 21, 19 }, { 22, 21 }, { 23, 18 }, { 24, 23, 22, 17 }, { 25, 22 }, { 26, 6, 2, 1 },
    { 27, 5, 2, 1 }, { 28, 25 }, { 29, 27 }, { 30, 6, 4, 1 }, { 31, 28 }, { 32, 22, 2, 1 }, { 33, 20 },
    { 34, 27, 2, 1 }, { 35, 33 }, { 36, 25 }, { 37, 5, 4, 3, 2, 1 }, { 38, 6, 5, 1 }, { 39, 35 }, { 40, 38, 21, 19 },
    { 41, 38 }, { 42, 41, 20, 19 }, { 43, 42, 38, 37 }, { 44, 43, 18, 17 }, { 45, 44, 42, 41 }, { 46, 45, 26, 25 },
    { 47, 42 }, { 48, 47, 21, 20 }, { 49, 40 }, { 50, 49, 24, 23 }, { 51, 50, 36, 35 }, { 52, 49 },
    { 53, 52, 38, 37 }, { 54, 53, 18, 17 }, { 55, 31 }, { 56, 55, 35, 34 }, { 57, 50 }, { 58, 39 },
    { 59, 58, 38, 37 }, { 60, 59 }, { 61, 60, 46, 45 }, { 62, 61, 6, 5 }, { 63, 62 }, { 64, 63, 61, 60 },
};
// clang-format on

static uint64_t MaskFor(int iOrder)
{
    uint64_t u = 0;
    // Shorter rows are padded with 0, which is no tap.
    for (uint8_t uTap : kTaps[iOrder - kFirstMLSOrder])
        if (uTap > 0)
            u |= uint64_t(1) << (uTap - 1);
    return u;
}

void CMLSGenerator::SetOrder(long lOrder)
{
    m_iOrder = lOrder < kFirstMLSOrder ? kFirstMLSOrder : lOrder > 63 ? 64 : int(lOrder);
    m_uMask = MaskFor(m_iOrder);
}

int CMLSGenerator::Next(long long llForced)
{
    // Even parity gives 1, so a register of zeros is a valid start: order 3 then yields 1, 1, 0,
    // 1, 0, 0, 0 and repeats after 7 bits.
    const int iBit = !(std::popcount(m_uRegister & m_uMask) & 1);
    // Old bits above the order stay in the register, but the mask ignores them. A forced bit
    // replaces the new one in the register only; the predicted bit is still returned.
    m_uRegister = m_uRegister << 1 | uint64_t(llForced == -1 ? iBit : llForced == 1);
    return iBit;
}

void CMLSGenerator::Process()
{
    // Without an output the loop does not run, and the sequence stays where it is.
    for (long i = 0; m_pOutput && i < m_pProcData.m_lFrames; ++i)
        m_pOutput[i] = Next(-1) ? m_fAmplitude : -m_fAmplitude;
}
}
