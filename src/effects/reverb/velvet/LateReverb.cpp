/*
 * Collects the host's frames into grids of kGrid, computes a whole grid at once and hands it out
 * one grid later. RunGrid takes a grid to the inner rate, through cuts, allpasses and tank, and
 * back. A change of the rate first fades the output out, then restarts everything at the new rate
 * and fades in again. A change of the allpasses is a crossfade of its own inside RunAllpasses.
 */
#include "effects/reverb/velvet/LateReverb.h"
#include <cmath>

inline namespace vxdsp {

static constexpr double kAllpassMs[] = { 2.7651, 1.5906, 6.7181, 4.2953, 3.4, 3.0, 2.6, 2.2, 1.8, 1.4 };

CLateReverb::CLateReverb(float fFs, bool bMayDouble)
    : m_fFs(fFs), m_Rate(2, 2, kGrid), m_Cuts(fFs, kMaxInner), m_Tank(bMayDouble ? 2.0f * fFs : fFs), m_Swing(fFs)
{
    for (auto& aLines : m_aaAllpasses)
        for (CReverbLine<float>& line : aLines)
            line.Allocate(long(0.007f * 2.0f * fFs) + 1);
    m_Fade.SetLength(CGlide::Frames(20.0f, fFs));
    m_Input.SetLength(CGlide::Frames(20.0f, fFs));
    Reset();
}

// Restarts all that depends on the inner rate. The grid buffers and m_lFilled stay, as they count
// host frames and may be in use.
void CLateReverb::BeginAtRate()
{
    m_bPlaying = m_bWanted;
    m_fInnerFs = m_bPlaying ? 2.0f * m_fFs : m_fFs;
    m_Rate.Reset();
    m_Cuts.SetRate(m_fInnerFs);
    m_Tank.SetRate(m_fInnerFs);
    m_AllpassFade.SetLength(CGlide::Frames(30.0f, m_fInnerFs));
    m_AllpassFade.Stop();
    for (auto& aLines : m_aaAllpasses)
        for (CReverbLine<float>& line : aLines)
            line.Begin(m_uNow);
    m_bFresh = true;
}

void CLateReverb::Reset()
{
    BeginAtRate();
    m_Swing.Set(m_Settings.m_Swing);
    m_Swing.Reset();
    m_Fade.JumpTo(1.0f);
    m_Input.JumpTo(1.0f);
    m_lFilled = 0;
    for (auto& aOut : m_aaOut)
        std::fill_n(aOut, kGrid, 0.0f);
}

void CLateReverb::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, kGrid - m_lFilled);
        for (long c = 0; c < 2; ++c) {
            // Input is saved before output is written to the same place, so in-place calls work.
            // The output is the grid before, since RunGrid runs only after its last frame is out.
            std::copy_n(apIn[c] + lDone, n, m_aaIn[c] + m_lFilled);
            std::copy_n(m_aaOut[c] + m_lFilled, n, apOut[c] + lDone);
        }
        m_lFilled += n;
        if (m_lFilled == kGrid) {
            RunGrid();
            m_lFilled = 0;
        }
    }
}

void CLateReverb::RunGrid()
{
    // The old rate plays on until the output has faded to zero, so the restart can't be heard.
    if (m_bWanted != m_bPlaying && m_Fade.Value() == 0.0f) {
        BeginAtRate();
        m_Input.JumpTo(0.0f); // a sudden start of the input would go round as a click
    }
    const TRamp input = m_Input.To(1.0f, kGrid), fade = m_Fade.To(m_bWanted == m_bPlaying ? 1.0f : 0.0f, kGrid);
    m_Swing.Set(m_Settings.m_Swing);
    m_Cuts.Set(m_Settings.m_fLowCut, m_Settings.m_fHighCut);

    // To the inner rate
    const long lInner = m_bPlaying ? 2 * kGrid : kGrid;
    float* apInner[2];
    for (long c = 0; c < 2; ++c) {
        input.Scale(m_aaIn[c], m_aaIn[c], kGrid);
        apInner[c] = m_bPlaying ? m_Rate.Up(c, m_aaIn[c], kGrid) : m_aaIn[c];
    }

    // The latency of all this counts towards the delay before the tank
    const float fLate = float(kGrid + (m_bPlaying ? m_Rate.GetLatency() : 0));
    CReverbTank::TSettings tank = m_Settings.m_Tank;
    // An offset shorter than the latency becomes 0. If fLate were 100 frames, 2.08 ms would come
    // off at 48 kHz.
    tank.m_fOffset = std::max(tank.m_fOffset - 1000.0f * fLate / m_fFs, 0.0f);
    m_Tank.Set(tank);

    m_Cuts.Process({ apInner[0], apInner[1] }, lInner);
    TSwing swing = m_Swing.Next();
    // One swing spans the whole grid, so at twice the rate each frame takes half the step.
    swing.m_fStep *= float(kGrid) / float(lInner);
    for (long lDone = 0, n; lDone < lInner; lDone += n) {
        n = std::min(lInner - lDone, CReverbTank::kMaxFrames);
        float* const apSides[2] = { apInner[0] + lDone, apInner[1] + lDone };
        RunAllpasses(apSides, n);
        m_Tank.Process({ apSides[0], apSides[1] }, apSides, swing.From(lDone), n);
    }

    for (long c = 0; c < 2; ++c) {
        if (m_bPlaying)
            m_Rate.Down(c, m_aaOut[c], kGrid);
        else
            std::copy_n(apInner[c], kGrid, m_aaOut[c]);
        fade.Scale(m_aaOut[c], m_aaOut[c], kGrid);
    }
}

void CLateReverb::RunAllpasses(float* const (&apSides)[2], long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        if (!m_AllpassFade.Moves()) {
            TAllpasses next;
            next.m_lCount = std::clamp(m_Settings.m_lAllpasses, 0L, kMaxAllpasses);
            // With an odd count the second half is the larger: of 5 allpasses, 2 get the first
            // gain and 3 the second.
            for (long k = 0; k < next.m_lCount; ++k)
                next.m_aGain[k] = -(k < next.m_lCount / 2 ? m_Settings.m_fFirstHalf : m_Settings.m_fSecondHalf);
            if (m_bFresh || next != m_Allpasses) {
                // On a fresh start old and new are equal, so nothing fades.
                m_OldAllpasses = m_bFresh ? next : m_Allpasses;
                m_Allpasses = next;
                if (!m_bFresh)
                    m_AllpassFade.Start();
                // Allpasses that join now may hold sound from earlier use; those below the old
                // count keep playing.
                for (long k = m_OldAllpasses.m_lCount; k < m_Allpasses.m_lCount; ++k)
                    for (auto& aLines : m_aaAllpasses)
                        aLines[k].Begin(m_uNow);
                m_bFresh = false;
            }
        }
        n = m_AllpassFade.Next(lFrames - lDone);
        const TPlanShare<float> share = m_AllpassFade.Share<float>();
        // Runs up to the larger count, so that allpasses that are being removed can still fade
        // out.
        for (long k = 0; k < std::max(m_OldAllpasses.m_lCount, m_Allpasses.m_lCount); ++k) {
            const long lLength = std::max(long(0.001 * kAllpassMs[k] * double(m_fInnerFs)), 1L);
            for (long c = 0; c < 2; ++c)
                RunAllpass(PartOf(k, m_OldAllpasses.m_lCount, m_Allpasses.m_lCount), m_aaAllpasses[c][k], m_uNow,
                           lLength, lLength, m_OldAllpasses.m_aGain[k], m_Allpasses.m_aGain[k], share,
                           apSides[c] + lDone, n);
        }
        m_uNow += size_t(n);
        // Without this, removed allpasses would go on running after the fade.
        if (m_AllpassFade.Advance(n))
            m_OldAllpasses = m_Allpasses;
    }
}
}
