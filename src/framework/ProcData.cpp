#include "framework/ProcData.h"
#include "framework/Gen.h"
#include <algorithm>
#include <cstdlib>
#include <new>

inline namespace vxdsp {

// Each context has a dummy of its own: nodes that work in place read back what they wrote, and two threads sharing it
// would disturb each other. Untouched pages of it cost no memory.
static float* NewDummyBuf()
{
    void* p = std::calloc(CGen::kSharedBufFrames, sizeof(float));
    if (!p)
        throw std::bad_alloc();
    return static_cast<float*>(p);
}

CProcData::CProcData(long lMaxFrames, float fFs, float fTimeResolution)
{
    Init(lMaxFrames, fFs, ControlRateForFsAndTimeResolution(fFs, fTimeResolution), false);
}

CProcData::CProcData(long lMaxFrames, float fFs, long lControlRate, bool bVariable)
{
    Init(lMaxFrames, fFs, lControlRate, bVariable && lControlRate == 1);
}

CProcData::CProcData(long lMaxFrames, float fFs, long lControlRate) { Init(lMaxFrames, fFs, lControlRate, false); }

CProcData::CProcData(const CProcData& other)
{
    *this = other;
    m_pDummyBuf = NewDummyBuf();
}

CProcData& CProcData::operator=(const CProcData& other)
{
    m_lControlBlockSize = other.m_lControlBlockSize;
    m_lMaxFrames = other.m_lMaxFrames;
    m_lNumControlBlocks = other.m_lNumControlBlocks;
    m_bVariableControlRate = other.m_bVariableControlRate;
    m_fFs = other.m_fFs;
    m_fInvFs = other.m_fInvFs;
    m_lFrames = other.m_lFrames;
    m_lNumSubBlocks = other.m_lNumSubBlocks;
    m_bWholeSubBlocks = other.m_bWholeSubBlocks;
    m_lPosition = other.m_lPosition;
    m_fInvControlRate = other.m_fInvControlRate;
    m_lTotalFrames = other.m_lTotalFrames;
    m_lTotalBlocks = other.m_lTotalBlocks;
    return *this;
}

CProcData::~CProcData() { std::free(m_pDummyBuf); }

void CProcData::Init(long lMaxFrames, float fFs, long lControlRate, bool bVariable)
{
    m_lMaxFrames = lMaxFrames;
    m_bVariableControlRate = bVariable;
    SetFs(fFs);
    SetControlRateInternal(lControlRate);
    // A variable rate may become 1 at any time
    const long lSmallest = bVariable ? 1 : long(m_lControlBlockSize);
    m_lNumControlBlocks = std::max(1L, (lMaxFrames + lSmallest - 1) / lSmallest);
    m_pDummyBuf = NewDummyBuf();
}

long CProcData::ControlRateForFsAndTimeResolution(float fFs, float fTimeResolution)
{
    const long n = long(fFs * fTimeResolution + 0.5f);
    long lRate = 1;
    while (lRate * 2 <= n)
        lRate *= 2;
    return lRate;
}

void CProcData::SetControlRateInternal(long lRate)
{
    m_lControlBlockSize = m_lMaxFrames != 0 && m_lMaxFrames < lRate ? m_lMaxFrames : lRate;
    m_fInvControlRate = 1.0f / float(m_lControlBlockSize); // of the real length, so that times hold
}

long CProcData::GetFrames() const { return m_lFrames; }
long CProcData::GetControlBlockSize() const { return m_lControlBlockSize; }
}
