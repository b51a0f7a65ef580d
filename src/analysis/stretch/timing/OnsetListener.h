#pragma once
#include "analysis/transients/TransientDetect.h"
#include "framework/ProcData.h"
#include "platform/BoundedList.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

// Keeps the onsets of a live sound until they are played
class COnsetListener
{
public:
    static constexpr double kKnownAfter = 0.25; // seconds after which an onset has been reported for sure
    static constexpr float kSpacing = 0.08f;    // seconds, at least, between two: quick sixteenths
    static constexpr long kMaxBlock = 512;

    explicit COnsetListener(float fFs)
        : m_Context(kMaxBlock, fFs, 0.0004f), m_Detector(m_Context, 8, true, 0.0f, true, false),
          m_lSpacing(long(kSpacing * fFs)), m_lSameHit(long(kSameHit * fFs))
    {
        m_Detector.SetTimeLock(1000.0f * kSameHit, 0.0f, 1.0f);
        m_Detector.SetThresholddB(kThreshold, kThreshold);
        Reset();
    }
    void Reset()
    {
        m_Detector.Reset();
        m_Onsets.clear();
        m_llLast = -m_lSpacing;
        m_fLast = 0.0f;
        m_llReceived = 0;
    }
    void Listen(float const* const* ppIn, size_t uChannels, long lFrames) // at most kMaxBlock
    {
        std::copy_n(ppIn[0], lFrames, m_aMix);
        for (size_t c = 1; c < uChannels; ++c)
            Vec::Add(m_aMix, ppIn[c], m_aMix, Vec::TLen(lFrames));
        m_Context.BeginBlock(lFrames, long(m_llReceived));
        m_Detector.SetInput(0, m_aMix);
        for (long lDone = 0; lDone < lFrames;) {
            lDone += m_Detector.ProcessStep(lDone);
            if ((m_llReceived + lDone) % CTransientLanes::kStep != 0)
                continue; // only after a whole step: its onsets come in the same order, whatever the block
            // Of all bands: in the whole sound hats are lost
            for (CTransient const& found : *m_Detector.GetTransients(-1, true))
                Take(found.m_llPosition, found.m_fStrength);
        }
        m_llReceived += lFrames;
    }
    void Forget(int64_t llUpTo)
    {
        m_Onsets.erase_if([=](int64_t ll) { return ll <= llUpTo; });
    }
    TBoundedList<int64_t, 64> const& Onsets() const { return m_Onsets; } // in frames since the reset, in order
    int64_t Received() const { return m_llReceived; }

private:
    static constexpr float kSameHit = 0.02f, kThreshold = 0.3f; // seconds; strength

    // Of two that are too close, a much stronger second one counts: the drum behind a stick's tick
    void Take(int64_t ll, float fStrength)
    {
        const bool bNew = ll - m_llLast > m_lSpacing;
        if (!bNew && !(ll - m_llLast > m_lSameHit && fStrength > 1.5f * m_fLast))
            return;
        if (!bNew && !m_Onsets.empty() && m_Onsets.back() == m_llLast)
            m_Onsets.back() = ll;
        else
            m_Onsets.push_back(ll);
        m_llLast = ll;
        m_fLast = fStrength;
    }

    CProcData m_Context;
    CTransientDetect m_Detector;
    float m_aMix[kMaxBlock];
    TBoundedList<int64_t, 64> m_Onsets;
    const long m_lSpacing, m_lSameHit;
    int64_t m_llReceived = 0, m_llLast = 0;
    float m_fLast = 0.0f; // strength of the last onset
};
}
