#pragma once
#include "platform/FileRef.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// One layer of the samples that a drum sound plays. Copies of this record keep the audio alive through m_pOwner.
struct TSampleShareData
{
    CFileRef m_File;
    float const* m_pSamples = nullptr; // two channels lie interleaved
    float m_fSampleRate = 0.0f;        // 0: the engine's
    int m_iChannels = 1;
    long m_lFrames = 0;
    float m_fVelLow = 0.0f, m_fVelHigh = 1.0f; // the velocities that play it
    int m_iGain = 0;                           // dB
    float m_fTune = 0.0f;                      // semitones
    std::shared_ptr<void const> m_pOwner;
};
using TSampleList = std::vector<TSampleShareData>;

// The sounds that come with the drum instruments. Those whose files are missing are left out.
class CDS1SampleROM
{
public:
    struct TEntry
    {
        TSampleShareData m_Sample;
        char const* m_pName;
    };
    CDS1SampleROM();
    std::vector<TEntry> const& GetEntries() const { return m_vEntries; }

private:
    std::vector<TEntry> m_vEntries;
};
}
