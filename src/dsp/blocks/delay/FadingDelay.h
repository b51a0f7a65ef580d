#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/glide/DelayFade.h"
#include <algorithm>

inline namespace vxdsp {

// A delay of whole samples that cross-fades to every new length; the fade takes the same time for blocks of any size.
// The first length after a reset holds from the start.
class CFadingDelay
{
public:
    static constexpr long kMaxFrames = 512; // longest block that may be written or read at once

    CFadingDelay(long lLongest, long lFadeFrames, CDelayFade::ECurve eCurve = CDelayFade::kLinear)
        : m_Line(lLongest + kMaxFrames, 0), m_Fade(eCurve), m_lLongest(lLongest), m_lFadeFrames(lFadeFrames)
    {}
    // For another sample rate: leaves the delay as if newly built. Allocates only for a longer delay than ever before.
    void Prepare(long lLongest, long lFadeFrames)
    {
        if (m_Line.Size() < lLongest + kMaxFrames)
            m_Line = CDelayLine(lLongest + kMaxFrames, 0);
        m_lLongest = lLongest;
        m_lFadeFrames = lFadeFrames;
        m_lDelay = 0;
        Reset();
    }

    void Reset() // takes no time, however long the delay may be
    {
        m_lWritten = 0;
        m_bFresh = true;
    }
    void SetDelay(long lFrames) { m_lDelay = std::clamp(lFrames, 0L, m_lLongest); }
    long Delay() const { return m_lDelay; }

    void Write(const float* pIn, long lFrames)
    {
        m_Line.Write(pIn, lFrames);
        m_lWritten = std::min(m_lWritten + lFrames, m_Line.Size());
    }
    // Delayed sound for the frames of the last Write
    void ReadWritten(float* pOut, long lFrames) { Read(-lFrames, pOut, lFrames); }
    // For feedback loops, delayed sound for the frames of the next Write: no more than Ahead() frames
    void ReadAhead(float* pOut, long lFrames) { Read(0, pOut, lFrames); }
    long Ahead() const { return m_bFresh ? m_lDelay : std::min(m_Fade.ShorterDelay(), m_lDelay); }

private:
    void Read(long lFrom, float* pOut, long lFrames)
    {
        if (m_bFresh)
            m_Fade.Reset(m_lDelay);
        m_bFresh = false;
        m_Fade.Begin(m_lDelay, m_lFadeFrames);
        ReadLine(lFrom - m_Fade.Delay(), pOut, lFrames);
        if (m_Fade.Fades()) {
            float aOld[kMaxFrames];
            ReadLine(lFrom - m_Fade.OldDelay(), aOld, lFrames);
            m_Fade.Mix(aOld, pOut, pOut, lFrames);
            m_Fade.End(lFrames);
        }
    }
    void ReadLine(long lFrom, float* pOut, long lFrames) // lFrom: counted from the next frame to be written
    {
        m_Line.ReadAtPosition(m_Line.GetWritePosition() + lFrom, pOut, lFrames);
        if (const long lSilent = -lFrom - m_lWritten; lSilent > 0)
            std::fill_n(pOut, std::min(lSilent, lFrames), 0.0f);
    }

    CDelayLine m_Line;
    long m_lWritten = 0; // since the last reset; before it there was silence
    CDelayFade m_Fade;
    long m_lLongest, m_lFadeFrames, m_lDelay = 0;
    bool m_bFresh = true; // nothing has been read since the last reset
};
}
