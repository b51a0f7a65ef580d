/*
 * Runs a borrowed effect in place and blends its result with a copy of the sound from before it,
 * by a share that glides between 0 and 1. Process() cuts the block into pieces that fit m_Before,
 * and ProcessPiece() decides for each whether to skip the effect, blend it or play it alone.
 */
#pragma once
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <algorithm>

inline namespace vxdsp {

// Switches an effect on and off with a cross-fade. The effect works in place and starts from silence; while it is off
// it costs nothing.
class CSwitchedFX
{
public:
    CSwitchedFX(CBasicFX& fx, float fFs, long lMaxFrames)
        : m_FX(fx), m_Share(CGlide::Frames(15.0f, fFs)), m_lMaxFrames(lMaxFrames),
          m_Before(size_t(fx.GetNumOutputs() * lMaxFrames))
    {}

    void Set(bool bOn) { m_Share.Set(bOn ? 1.0f : 0.0f); }
    void Reset()
    {
        m_Share.Jump();
        m_FX.Reset();
    }
    void Process(long lPosition, long lFrames, float** ppSound)
    {
        float* apPiece[kMaxChannels];
        // With m_lMaxFrames = 512, a block of 1200 frames goes as 512, 512 and 176.
        for (long lDone = 0; lDone < lFrames; lDone += m_lMaxFrames) {
            for (long c = 0; c < m_FX.GetNumOutputs(); ++c)
                apPiece[c] = ppSound[c] + lDone;
            ProcessPiece(lPosition + lDone, std::min(lFrames - lDone, m_lMaxFrames), apPiece);
        }
    }

private:
    static constexpr long kMaxChannels = 64;

    void ProcessPiece(long lPosition, long lFrames, float** ppSound)
    {
        // Read before Next() moves the glide; afterwards the first piece after a rest could not be
        // told from the others, and the effect would start with its old state.
        const bool bStarts = m_Share.Value() == 0.0f;
        const TRamp share = m_Share.Next(lFrames);
        if (share.Is(0.0f))
            return;
        if (bStarts)
            m_FX.Reset();
        const long lChannels = share.Is(1.0f) ? 0 : m_FX.GetNumOutputs();
        // The copy has to come before the fade-in below, which overwrites the input.
        for (long c = 0; c < lChannels; ++c)
            std::copy_n(ppSound[c], lFrames, &m_Before[c * m_lMaxFrames]);
        for (long c = 0; c < lChannels && share.m_fStep > 0.0f; ++c) // filters that start in the middle of a tone click
            share.Scale(ppSound[c], ppSound[c], lFrames);
        TProcessInfo info(lPosition, lFrames, ppSound, ppSound);
        m_FX.Process(&info);
        for (long c = 0; c < lChannels; ++c)
            share.Mix(&m_Before[c * m_lMaxFrames], ppSound[c], ppSound[c], lFrames);
    }

    CBasicFX& m_FX;
    CGlide m_Share;
    const long m_lMaxFrames;
    CAlignedBuffer<float> m_Before;
};
}
