#include "effects/remix/Scratcher.h"
#include "framework/Smoothing.h"
#include <cmath>

inline namespace vxdsp {

static constexpr double kShift = 0.5;  // the lines lie in the middle of the sweeps
static constexpr long kNeedleLate = 3; // frames that interpolation needs behind the needle

// A sweep lasts half a whole note at most
CLiveRemixerFX_Scratcher::CLiveRemixerFX_Scratcher(TRemixStage& stage)
    : CLiveRemixerFX(stage, true),
      m_Memory(stage.m_lChannels, long((0.5 * CLiveRemixerLFObank::kLongestNote + 0.5) * double(stage.m_fFs))),
      m_lJoin(CGlide::Frames(5.0f, stage.m_fFs)), m_Mix(CGlide::Frames(20.0f, stage.m_fFs), 1.0f),
      m_Slope(CGlide::Frames(20.0f, stage.m_fFs))
{}

void CLiveRemixerFX_Scratcher::SetRate(float fNotes)
{
    if (fNotes > 0.0f)
        m_dSweeps = 2.0 * double(fNotes);
}

void CLiveRemixerFX_Scratcher::FXStart()
{
    StartSweep();
    ChooseStart(KnowsFrom(m_Memory));
    Remember(m_Memory, m_lStart - 2 * m_lJoin);
    m_bEnters = true;
    m_bBackwards = false;
    m_fLoudness = 1.0f;
    m_lJoinLeft = 0;
    m_Mix.Jump();
    m_Slope.Jump();
}

void CLiveRemixerFX_Scratcher::StartSweep()
{
    m_Passes.Start(m_Stage.m_Song, m_dSweeps, m_Stage.Now(), kShift);
    m_dSweep = double(m_Stage.Now() - m_Passes.From()) / double(m_Passes.Frames());
}

// If the sound isn't known from the sweep's start on, the record begins with the next sweep
void CLiveRemixerFX_Scratcher::ChooseStart(long lKnowsFrom)
{
    const bool bNext = m_Passes.From() < lKnowsFrom || m_Stage.m_Song.IsForNext(m_Passes.Pass());
    m_lStart = bNext ? m_Passes.To() : m_Passes.From();
    m_lWindow = m_Passes.Frames();
}

void CLiveRemixerFX_Scratcher::NextSweep(long lFrame)
{
    constexpr long kTolerance = 2; // frames between two ways to compute the same line
    const bool bWhole = m_Passes.From() >= m_lStart - kTolerance;
    m_Passes.Next(m_Stage.m_Song);
    m_dSweep = 0.0;
    m_bBackwards = !m_bBackwards;
    if (m_bEnters && bWhole) {
        m_bEnters = false;
        Join(lFrame, double(m_Stage.Now() + lFrame - 1), 1.0);
        m_lWindow = std::min(m_lWindow, m_Stage.Now() + lFrame - m_lStart); // only what was heard
        m_dNeedle = double(m_lStart + m_lWindow);
    } else if (m_bEnters) {
        m_bBackwards = false;
        m_lStart = m_Passes.From();
    } else if (!m_bBackwards) { // the needle is at the window's start, where a new length doesn't move it
        FitWindow(lFrame);
    }
}

// The window is as long as a sweep, as far as this sound has been heard
void CLiveRemixerFX_Scratcher::FitWindow(long lFrame)
{
    m_lWindow = std::min(m_Passes.Frames(), m_Stage.Now() + lFrame - kNeedleLate - m_lStart);
}

void CLiveRemixerFX_Scratcher::Join(long lFrame, double dNeedle, double dSpeed)
{
    m_lJoinFrom = lFrame;
    m_lJoinLeft = m_lJoin;
    m_dBefore = dNeedle;
    m_dSpeedBefore = dSpeed;
    m_fLoudnessBefore = m_fLoudness;
}

double CLiveRemixerFX_Scratcher::Position(float fSlope) const
{
    const double x = m_bBackwards ? 1.0 - m_dSweep : m_dSweep, s = double(fSlope);
    const double y = x <= 0.5 ? 0.5 - 0.5 * (1.0 - 2.0 * x) / (1.0 - 2.0 * s * x)
                              : 0.5 + 0.5 * (2.0 * x - 1.0) / (1.0 - s * (2.0 - 2.0 * x));
    return double(m_lStart) + y * double(m_lWindow);
}

// Where the needle is at each frame, and how loud: a record that stands is silent
void CLiveRemixerFX_Scratcher::PlanNeedle(TRamp const& slope)
{
    // New tempos change how fast the sweep goes on, and the loudness with it
    const float fWeight = SmoothingWeight(3.0f, m_Stage.m_fFs);
    const auto stepFrom = [this](long lAt) { return (1.0 - m_dSweep) / double(m_Passes.To() - lAt); };
    double dStep = m_Stage.Now() < m_Passes.To() ? stepFrom(m_Stage.Now()) : 0.0;
    for (long i = 0; i < m_Stage.Frames(); ++i) {
        const long lAt = m_Stage.Now() + i;
        if (lAt >= m_Passes.To()) {
            NextSweep(i);
            dStep = stepFrom(lAt);
        }
        m_dSweep += dStep;
        double dNeedle = double(lAt); // follows the input
        if (m_bEnters) {
            m_dSpeed = 1.0;
        } else {
            dNeedle = Position(slope.At(i));
            m_dSpeed = dNeedle - m_dNeedle;
        }
        m_aNeedle[i] = m_dNeedle = dNeedle;
        m_aLoudness[i] = m_fLoudness += fWeight * (float(std::min(std::abs(m_dSpeed), 1.0)) - m_fLoudness);
    }
}

void CLiveRemixerFX_Scratcher::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    m_Memory.Write(m_Stage.m_vpIn.data(), lFrames);
    m_lJoinFrom = 0;
    const bool bInTime = m_Passes.Notes() == m_dSweeps && m_Passes.Follow(m_Stage.m_Song);
    if (!bInTime && m_lJoinLeft == 0) {
        StartSweep();
        if (m_bEnters) {
            ChooseStart(m_Memory.KnowsFrom());
        } else {
            Join(0, m_dNeedle, m_dSpeed);
            FitWindow(0);
        }
    }

    const TRamp mix = m_Mix.Next(lFrames), slope = m_Slope.Next(lFrames);
    PlanNeedle(slope);
    const long lJoin = std::min(m_lJoinLeft, lFrames - m_lJoinFrom);
    for (long i = 0; i < lJoin; ++i)
        m_aNeedleBefore[i] = m_dBefore += m_dSpeedBefore;
    const float fStep = 1.0f / float(m_lJoin);

    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float* const pOut = m_Stage.Out(c);
        m_Memory.ReadBetween(c, m_aNeedle, lFrames, pOut);
        for (long i = 0; i < lFrames; ++i)
            pOut[i] *= m_aLoudness[i];
        if (lJoin > 0) {
            m_Memory.ReadBetween(c, m_aNeedleBefore, lJoin, m_aBefore);
            for (long i = 0; i < lJoin; ++i)
                pOut[m_lJoinFrom + i] +=
                    fStep * float(m_lJoinLeft - i) * (m_fLoudnessBefore * m_aBefore[i] - pOut[m_lJoinFrom + i]);
        }
        mix.Mix(m_Stage.In(c), pOut, pOut, lFrames);
    }
    m_lJoinLeft -= lJoin;
}
}
