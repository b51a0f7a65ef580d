#pragma once
#include "dsp/glide/Glide.h"
#include "framework/ProcData.h"

inline namespace vxdsp {

// Mixes an effect's wet sound with the dry one. The wet level is the mix; the dry level stays at 1 up to a mix of 0.5,
// then falls to 0.
class CWetMix
{
public:
    explicit CWetMix(const CProcData& procData)
        : m_ProcData(procData), m_Wet(procData.m_lControlBlockSize), m_Dry(procData.m_lControlBlockSize)
    {}
    void Reset() { m_bStarts = true; } // the next block starts at its mix

    // One value from 0 to 1 per control block. The outputs may be the dry buffers.
    void Process(float const* pMix, float const* const* ppDry, float const* const* ppWet, float* const* ppOut,
                 long lChannels)
    {
        const long lFrames = m_ProcData.m_lFrames, lBlock = m_ProcData.m_lControlBlockSize;
        for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
            const long n = std::min(lBlock, lFrames - lFrom);
            const float fWet = std::clamp(pMix[k], 0.0f, 1.0f), fDry = std::min(2.0f - 2.0f * fWet, 1.0f);
            if (m_bStarts) {
                m_Wet.JumpTo(fWet);
                m_Dry.JumpTo(fDry);
                m_bStarts = false;
            }
            const TRamp wet = m_Wet.To(fWet, n), dry = m_Dry.To(fDry, n);
            for (long c = 0; c < lChannels; ++c) {
                dry.Scale(ppDry[c] + lFrom, ppOut[c] + lFrom, n);
                wet.Add(ppWet[c] + lFrom, ppOut[c] + lFrom, n);
            }
        }
    }

private:
    const CProcData& m_ProcData;
    CGlide m_Wet, m_Dry;
    bool m_bStarts = true;
};
}
