#pragma once
#include <cstdint>

inline namespace vxdsp {

// The processing context that the nodes of one engine share: sample rate, maximum block, control rate and the current
// block's length and position. One thread at a time.
class CProcData
{
public:
    // fTimeResolution: about the seconds per control block
    CProcData(long lMaxFrames, float fFs, float fTimeResolution);
    CProcData(long lMaxFrames, float fFs, long lControlRate, bool bVariable);
    CProcData(long lMaxFrames, float fFs, long lControlRate);
    CProcData(const CProcData& other);
    CProcData& operator=(const CProcData& other);
    virtual ~CProcData();

    // The largest power of two not above fFs * fTimeResolution (rounded), at least 1
    static long ControlRateForFsAndTimeResolution(float fFs, float fTimeResolution);

    void SetFs(float fFs)
    {
        m_fFs = fFs;
        m_fInvFs = 1.0f / fFs;
    }
    void SetControlRate(long lRate)
    {
        if (m_bVariableControlRate)
            SetControlRateInternal(lRate);
    }
    void SetControlRateInternal(long lRate);
    long GetFrames() const;
    long GetControlBlockSize() const;

    // The owner calls this before its nodes run on a block
    void BeginBlock(long lFrames)
    {
        m_lFrames = lFrames;
        const long lWhole = lFrames / m_lControlBlockSize;
        m_bWholeSubBlocks = lWhole * m_lControlBlockSize == lFrames;
        m_lNumSubBlocks = lWhole + !m_bWholeSubBlocks;
        m_lTotalFrames += uint64_t(lFrames);
        ++m_lTotalBlocks;
    }
    void BeginBlock(long lFrames, long lPosition)
    {
        m_lPosition = lPosition;
        BeginBlock(lFrames);
    }

    int64_t m_lControlBlockSize; // frames per control block: the control rate, at most the maximum block
    int64_t m_lMaxFrames;
    int64_t m_lNumControlBlocks; // the most control blocks that a block can have, at least 1: sizes control buffers
    bool m_bVariableControlRate;
    float m_fFs, m_fInvFs;
    int64_t m_lFrames = 0;       // of the current block
    int64_t m_lNumSubBlocks = 0; // control blocks in the current block, the last one possibly short
    bool m_bWholeSubBlocks = true;
    int64_t m_lPosition = 0; // of the block's first frame, as the owner counts
    float m_fInvControlRate;
    uint64_t m_lTotalFrames = 0, m_lTotalBlocks = 0; // since construction
    float* m_pDummyBuf; // 32768 floats, where this context's nodes write output that nobody reads

private:
    void Init(long lMaxFrames, float fFs, long lControlRate, bool bVariable);
};
}
