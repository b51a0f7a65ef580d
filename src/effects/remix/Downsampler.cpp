/*
 * Multiplies the input by a train of impulses and then sums as many of the last products as a
 * sample is to be held, which stretches each impulse into a step. The note curve must be ready
 * first, since both the oscillator and PlanHold read it. Each channel then goes through the
 * product, Hold in place, and at last the bass, which is filtered from the untouched input.
 */
#include "effects/remix/Downsampler.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <cmath>

inline namespace vxdsp {

static constexpr float kBassHz = 150.0f;

CLiveRemixerFX_Downsampler::CLiveRemixerFX_Downsampler(TRemixStage& stage)
    : CLiveRemixerFX(stage, false), m_lHistory(long(kLongestHold * stage.m_fFs) + 2), m_Note(stage.m_ProcData, 0),
      m_Impulses(stage.m_ProcData), m_BassFilter(int(stage.m_lChannels), 2, stage.m_ProcData, false, false),
      m_Bass(CGlide::Frames(20.0f, stage.m_fFs)), m_vNote(size_t(stage.m_ProcData.m_lNumControlBlocks)),
      m_vImpulses(size_t(stage.kMaxFrames)), m_vHold(m_vImpulses.size()), m_vBass(stage.m_vOut),
      m_vSums(size_t(stage.m_lChannels), CAlignedBuffer<double>(size_t(m_lHistory + stage.kMaxFrames)))
{
    m_Note.SetOutput(0, m_vNote.data());
    m_Note.SetTime(100.0f);
    m_Impulses.SetOutput(0, m_vImpulses.data());
    m_Impulses.SetModulation(0, m_vNote.data());
    m_Impulses.SetPW(0.5f);
    for (int i = 0; i < 2; ++i) {
        m_BassFilter.SetType(-1, i, eBQLowPass, false);
        m_BassFilter.SetQ(-1, i, 0.71f, -3.0f, false);
        m_BassFilter.SetFrequency(-1, i, kBassHz, true);
    }
    for (long c = 0; c < stage.m_lChannels; ++c) {
        m_BassFilter.SetInput(c, stage.In(c));
        m_BassFilter.SetOutput(c, m_vBass[c].data());
    }
    SetRingModMode(false);
}

// In this mode the oscillator makes two impulses per period, so it runs at half the frequency
void CLiveRemixerFX_Downsampler::SetRingModMode(bool bOn)
{
    m_Impulses.SetWaveform(bOn ? CBlitOsc::kBipolarImpulses : CBlitOsc::kImpulses);
    m_Impulses.SetSemitone(bOn ? -12.0f : 0.0f);
    // Samples of alternating sign cancel slow movements of the sound, so the bass is added from
    // the filter.
    m_Bass.Set(float(bOn));
}

void CLiveRemixerFX_Downsampler::FXStart()
{
    m_Note.Reset();
    m_Impulses.SetPhaseNow(0.0f);
    m_BassFilter.Reset();
    m_Bass.Jump();
    m_fHold = 0.0f;
    for (auto& vSums : m_vSums)
        vSums.Clear();
}

// Each sample is held until the next one, but for kLongestHold at most
void CLiveRemixerFX_Downsampler::PlanHold()
{
    const long lFrames = m_Stage.Frames(), lControl = m_Stage.m_ProcData.m_lControlBlockSize;
    for (long k = 0, lFrom = 0, lEnd; lFrom < lFrames; ++k, lFrom = lEnd) {
        lEnd = std::min(lFrom + lControl, lFrames);
        // Note 69 gives 440 Hz, at 44100 Hz about 100.2 frames. Below about 173 Hz the limit of
        // 255 frames applies, and the rest of the period is silent.
        const float fHertz = HzOfNote(m_vNote[k]), fHold = std::min(1.0f / fHertz, kLongestHold) * m_Stage.m_fFs;
        // The first block after a start takes its length at once instead of gliding up from 0.
        if (m_fHold == 0.0f)
            m_fHold = fHold;
        const float fStep = (fHold - m_fHold) / float(lEnd - lFrom);
        for (long i = lFrom; i < lEnd; ++i)
            m_vHold[i] = m_fHold += fStep;
        // Sets the exact target, so that rounding errors of the steps don't add up.
        m_fHold = fHold;
    }
}

// Sums the last samples, as many as one is held; the oldest counts in part
void CLiveRemixerFX_Downsampler::Hold(size_t c)
{
    const long lFrames = m_Stage.Frames();
    double* const pSums = m_vSums[c].data();
    // This is the sum at the end of the last block. With it subtracted the history ends at 0,
    // where dSum starts, and differences between sums stay the same.
    const double dBase = pSums[m_lHistory - 1]; // subtracted, so that the sums stay small
    for (long i = 0; i < m_lHistory; ++i)
        pSums[i] -= dBase;
    float* const pOut = m_Stage.Out(long(c));
    double dSum = 0.0;
    for (long i = 0; i < lFrames; ++i) {
        dSum += double(pOut[i]);
        double* const p = pSums + m_lHistory + i;
        *p = dSum;
        // With a hold of 2.25 frames the result is the last two samples plus a quarter of the
        // third last. This reads lWhole + 1 sums back, so m_lHistory must be larger than the
        // longest hold.
        const long lWhole = long(m_vHold[i]);
        const double dPart = double(m_vHold[i] - float(lWhole));
        pOut[i] = float(dSum - p[-lWhole] + dPart * (p[-lWhole] - p[-lWhole - 1]));
    }
    // Keeps the newest m_lHistory sums for the next block. The ranges may overlap, as the target
    // lies before the source.
    std::copy(pSums + lFrames, pSums + lFrames + m_lHistory, pSums);
}

void CLiveRemixerFX_Downsampler::FXProcess()
{
    const long lFrames = m_Stage.Frames();
    m_Note.Process();
    m_Impulses.Process();
    PlanHold();
    const TRamp bass = m_Bass.Next(lFrames);
    if (!bass.Is(0.0f))
        m_BassFilter.Process();
    else
        m_BassFilter.Reset(); // starts from silence when it is used again
    for (long c = 0; c < m_Stage.m_lChannels; ++c) {
        float* const pOut = m_Stage.Out(c);
        Vec::Mul(m_Stage.In(c), m_vImpulses.data(), pOut, Vec::TLen(lFrames));
        Hold(size_t(c));
        bass.Add(m_vBass[c].data(), pOut, lFrames);
    }
}
}
