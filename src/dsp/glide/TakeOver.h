#pragma once
#include "dsp/glide/Glide.h"

// Something new takes over from the old: it plays unheard until it is full, then fades in. Both play while this Runs.
class CTakeOver
{
public:
    explicit CTakeOver(long lFadeFrames) : m_Share(lFadeFrames, 1.0f) {}

    void Begin(long lToFill) // the frames that the new one has to hear first
    {
        m_lToFill = lToFill;
        m_Share.JumpTo(0.0f);
    }
    void Stop() // at once: only one plays
    {
        m_lToFill = 0;
        m_Share.JumpTo(1.0f);
    }
    bool Runs() const { return m_Share.Value() != 1.0f; }
    bool Fills() const { return m_lToFill > 0; } // nothing of the new one has been heard yet

    TRamp Next(long lFrames) // the share of the new one; once a block
    {
        const float fTarget = Fills() ? 0.0f : 1.0f;
        m_lToFill -= std::min(m_lToFill, lFrames);
        return m_Share.To(fTarget, lFrames);
    }

private:
    CGlide m_Share;
    long m_lToFill = 0;
};
