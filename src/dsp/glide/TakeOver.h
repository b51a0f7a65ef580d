#pragma once
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// Replaces a running filter or engine by a new one: the new one runs unheard until its memory is full, then the two
// cross-fade. Both have to play while Runs().
class CTakeOver
{
public:
    explicit CTakeOver(long lFadeFrames) : m_Share(lFadeFrames, 1.0f) {}

    void Begin(long lToFill) // frames that the new one has to hear before it is faded in
    {
        m_lToFill = lToFill;
        m_Share.JumpTo(0.0f);
    }
    void Stop() // at once: from now on only one plays
    {
        m_lToFill = 0;
        m_Share.JumpTo(1.0f);
    }
    bool Runs() const { return m_Share.Value() != 1.0f; }
    bool Fills() const { return m_lToFill > 0; } // true: the new one is still unheard

    TRamp Next(long lFrames) // share of the new one; call it once a block
    {
        const float fTarget = Fills() ? 0.0f : 1.0f;
        m_lToFill -= std::min(m_lToFill, lFrames);
        return m_Share.To(fTarget, lFrames);
    }

private:
    CGlide m_Share;
    long m_lToFill = 0;
};
}
