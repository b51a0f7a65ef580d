#pragma once
#include "analysis/transients/TransientDetect.h"
#include "framework/ProcData.h"
#include "platform/BoundedList.h"

// Keeps the onsets of a live sound until they are played
class COnsetListener
{
public:
    static constexpr double kKnownAfter = 0.25; // seconds after which an onset is told for sure
    static constexpr float kSpacing = 0.08f;    // seconds, at least, between two: quick sixteenths
    static constexpr long kMaxBlock = 512;

    explicit COnsetListener(float fFs)
        : m_Context(kMaxBlock, fFs, 0.0004f), m_Detector(m_Context, 8, true, 0.0f, true, false),
          m_lSpacing(long(kSpacing * fFs))
    {
        m_Detector.SetTimeLock(1000.0f * kSpacing, 0.0f, 1.0f);
    }
    void Reset()
    {
        m_Detector.Reset();
        m_Onsets.clear();
        m_llReceived = 0;
    }
    void Listen(float const* pIn, long lFrames)
    {
        m_Context.BeginBlock(lFrames, long(m_llReceived));
        m_Detector.SetInput(0, const_cast<float*>(pIn)); // it only reads
        for (long lDone = 0; lDone < lFrames;) {
            lDone += m_Detector.ProcessStep(lDone);
            CTransient const* pFound = m_Detector.GetTransient(m_Detector.NumBands(), true); // of the whole sound
            if (pFound && pFound->IsFound() &&
                (m_Onsets.empty() || pFound->m_llPosition - m_Onsets.back() > m_lSpacing))
                m_Onsets.push_back(int64_t(pFound->m_llPosition)); // a copy: the record is packed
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
    CProcData m_Context;
    CTransientDetect m_Detector;
    TBoundedList<int64_t, 64> m_Onsets;
    const long m_lSpacing;
    int64_t m_llReceived = 0;
};
