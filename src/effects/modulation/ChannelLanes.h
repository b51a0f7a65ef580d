#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include <vector>

inline namespace vxdsp {

// A triangle: 0 at whole cycles, 1 half-way between them. vCycles: -1024 or more.
inline TFloat4 Triangle4(TFloat4 vCycles)
{
    const TInt4 viNearest = __builtin_convertvector(vCycles + 1024.5f, TInt4) - 1024;
    return 2.0f * Abs4(vCycles - __builtin_convertvector(viNearest, TFloat4));
}

// Channels in groups of four. The four samples of a frame lie side by side, so that a recursion runs on four channels
// at once. Each group's frames follow those of the group before.
class CChannelLanes
{
public:
    CChannelLanes(long lChannels, long lMaxFrames);

    // Null: a silent input, or an output that isn't written
    void SetInput(long lChannel, float* pBuffer) { m_vpIn[lChannel] = pBuffer; }
    void SetOutput(long lChannel, float* pBuffer) { m_vpOut[lChannel] = pBuffer; }
    void ClearConnections();
    long GetNumChannels() const { return m_lChannels; }
    long GetNumGroups() const { return long(m_vpIn.size()) / 4; }

    // All inputs are read before any output is written, so that outputs may be the same buffers as inputs
    void ReadInputs(long lFrames);
    void WriteOutputs(long lFrames);
    void CopyThrough(long lFrames);
    TFloat4* Group(long g, long lFrames) { return m_vFrames.data() + g * lFrames; }

private:
    long m_lChannels;
    std::vector<float*> m_vpIn, m_vpOut;
    CAlignedBuffer<TFloat4> m_vFrames;
};
}
