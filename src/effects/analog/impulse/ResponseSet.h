#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>
#include <memory>

inline namespace vxdsp {

class CFileRef;

// Impulse responses at equal steps along a closed cycle, as a turning loudspeaker's, for one or more channels
class CResponseSet
{
public:
    static long MaxFrames(float fFs) { return long(1000.0f * std::max(fFs / 44100.0f, 1.0f)); } // longer ones are cut
    static constexpr long kMargin = 64; // zeros around each response, so that loops may run over its ends
    enum EStereoMode { kLeftRight = 0, kRightLeft = 1, kMidSide = 2, kSideMid = 3 };

    CResponseSet(long lChannels, long lResponses, long lFrames);

    // From a property list with the responses of all channels. Null for a file that cannot be used.
    static std::unique_ptr<CResponseSet> Load(const CFileRef& file, float fFs);

    long NumChannels() const { return m_lChannels; }
    long NumResponses() const { return m_lResponses; } // of each channel
    long NumFrames() const { return m_lFrames; }
    long NumAudibleFrames() const { return m_lAudible; } // the later ones are 70 dB softer than the loudest
    float* Response(long lChannel, long lIndex) { return m_Frames.data() + Offset(lChannel, lIndex); }
    const float* Response(long lChannel, long lIndex) const { return m_Frames.data() + Offset(lChannel, lIndex); }
    void TickleMemory() const;
    void FindAudibleFrames(); // call it when all responses are there

    float m_fGain = 1.0f;
    float m_fDirection = -30.0f; // degrees, for middle and side at full width
    EStereoMode m_eStereoMode = kLeftRight;

private:
    long Offset(long lChannel, long lIndex) const
    {
        return (lChannel * m_lResponses + lIndex) * (m_lFrames + kMargin) + kMargin;
    }

    const long m_lChannels, m_lResponses, m_lFrames;
    long m_lAudible = m_lFrames;
    CAlignedBuffer<float> m_Frames;
};
}
