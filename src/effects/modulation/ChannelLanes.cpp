/*
 * Regroups separate channel buffers into vectors of four lanes, one lane per channel, so that four
 * channels can be processed at once. ReadInputs fills the frames of the groups, the caller changes
 * them in place, and WriteOutputs spreads them to the output buffers again. CopyThrough goes from
 * buffer to buffer without the frames.
 */
#include "effects/modulation/ChannelLanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// The slots are rounded up to whole groups: 5 channels get 8 slots in 2 groups. Slots without a
// buffer are null; they read as silence and aren't written.
CChannelLanes::CChannelLanes(long lChannels, long lMaxFrames)
    : m_lChannels(lChannels), m_vpIn(size_t(lChannels + 3) / 4 * 4), m_vpOut(m_vpIn.size()),
      m_vFrames(m_vpIn.size() / 4 * size_t(lMaxFrames))
{}

void CChannelLanes::ClearConnections()
{
    std::fill(m_vpIn.begin(), m_vpIn.end(), nullptr);
    std::fill(m_vpOut.begin(), m_vpOut.end(), nullptr);
}

void CChannelLanes::ReadInputs(long lFrames)
{
    for (long g = 0; g < GetNumGroups(); ++g) {
        float* const* ppIn = &m_vpIn[size_t(g) * 4];
        TFloat4* const pFrames = Group(g, lFrames);
        long i = 0;
        for (; i + 4 <= lFrames; i += 4) {
            for (int c = 0; c < 4; ++c)
                pFrames[i + c] = ppIn[c] ? Load4(ppIn[c] + i) : TFloat4{};
            // Before this, vector i + c holds four frames of channel c. Afterwards it holds frame
            // i + c of all four channels.
            Transpose4(pFrames + i);
        }
        // The last one to three frames don't fill a square of four by four and are moved one by
        // one.
        for (; i < lFrames; ++i)
            for (int c = 0; c < 4; ++c)
                pFrames[i][c] = ppIn[c] ? ppIn[c][i] : 0.0f;
    }
}

// Transposes the frames in place, so they can't be used as frames afterwards. lFrames should equal
// that of the matching ReadInputs, as Group receives it too.
void CChannelLanes::WriteOutputs(long lFrames)
{
    for (long g = 0; g < GetNumGroups(); ++g) {
        float* const* ppOut = &m_vpOut[size_t(g) * 4];
        TFloat4* const pFrames = Group(g, lFrames);
        long i = 0;
        for (; i + 4 <= lFrames; i += 4) {
            Transpose4(pFrames + i);
            for (int c = 0; c < 4; ++c)
                if (ppOut[c])
                    Store4(ppOut[c] + i, pFrames[i + c]);
        }
        for (; i < lFrames; ++i)
            for (int c = 0; c < 4; ++c)
                if (ppOut[c])
                    ppOut[c][i] = pFrames[i][c];
    }
}

void CChannelLanes::CopyThrough(long lFrames)
{
    for (size_t c = m_vpIn.size(); c-- > 0;) // the first output may be the input of all channels
        if (m_vpIn[c] && m_vpOut[c] && m_vpIn[c] != m_vpOut[c])
            Vec::Copy(m_vpIn[c], m_vpOut[c], Vec::TLen(lFrames));
}
}
