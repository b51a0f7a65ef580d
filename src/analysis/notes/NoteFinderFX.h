/*
 * Passes audio through unchanged while a mono mix of each block goes to the finder, with the
 * frames counted since the last reset added to the host's offset so that notes come out in song
 * positions.
 */
#pragma once
#include "analysis/notes/NoteFinderBlind.h"
#include "analysis/notes/NoteFinderMatch.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A note finder as an effect, which leaves the sound as it is
template <class TFinder> class CNoteFinderFX final : public CBasicFX
{
public:
    CNoteFinderFX(float fFs, long lChannels)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Finder(m_ProcData, TFinder::UsualDecimation(fFs), true)
    {}

    void Reset() override
    {
        m_llDone = 0;
        m_Finder.Reset();
    }
    long OnProcess(TProcessInfo* pInfo) override
    {
        const long lFrames = pInfo->m_lFrames;
        m_ProcData.BeginBlock(lFrames, m_llFrameOffset + m_llDone);
        m_llDone += lFrames;
        // First and last input: with one channel both are the same pointer, and half the doubled
        // sample is that sample again.
        float const *const pLeft = pInfo->m_ppInputs[0], *const pRight = pInfo->m_ppInputs[m_lNumInputs - 1];
        for (long i = 0; i < lFrames; ++i)
            m_afMono[i] = 0.5f * (pLeft[i] + pRight[i]);
        Bypass(pInfo, -1);
        m_Finder.ProcessBuffer(m_afMono);
        return lFrames;
    }

    TFinder& Finder() { return m_Finder; }
    // Song position of the first frame after a reset; the host writes it
    long long* GetFrameOffsetPointer() { return &m_llFrameOffset; }

private:
    static constexpr long kMaxFrames = 256;

    // Declared before m_Finder, whose constructor takes a reference to it.
    CProcData m_ProcData;
    TFinder m_Finder;
    long long m_llFrameOffset = 0, m_llDone = 0;
    float m_afMono[kMaxFrames];
};
}
