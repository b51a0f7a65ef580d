#pragma once
#include "dsp/glide/Glide.h"
#include "effects/reverb/network/ReverbLine.h"
#include <vector>

inline namespace vxdsp {

// Every output gets one of the inputs or their mean, with a delay and a level of its own. When its input or delay
// changes, the old tap fades into the new one.
class DelayNtoM
{
public:
    static constexpr long kMaxFrames = CReverbLine<float>::kMaxFrames; // of one call

    DelayNtoM(float fFs, long lInputs, long lOutputs, float fLongestMs);

    // lInput may be TRoomOutput::kAllInputs; no such input: silence
    void SetTap(long lOutput, long lInput, float fMs);
    void SetLevel(long lOutput, float fLevel);
    void Reset();
    void TickleMemory() const;
    void Process(const float* const* ppIn, float* const* ppOut, long lFrames); // the outputs may be the inputs

private:
    struct TPlace
    {
        long m_lInput = 0, m_lDelay = 0;
        bool operator==(const TPlace&) const = default;
    };
    struct TTap
    {
        TPlace m_Wanted, m_To, m_From;
        CGlide m_Share, m_Level; // share of m_To against m_From; level
    };
    const float* Read(const TPlace& place, float* pScratch, long lFrames) const;

    const float m_fFs;
    std::vector<CReverbLine<float>> m_vLines;
    std::vector<TTap> m_vTaps;
    size_t m_uNow = 0;
};
}
