/*
 * Phases each channel with a sweep position made from two shared triangles, shifted by the
 * channel's phase offset, and the channel's envelope. Coefficients stores targets and OnProcess
 * glides towards them block by block. The order within a block matters: FollowEnvelopes fills
 * m_vPosition, RunLfos reads the first channel's envelope from it, and only then do the final
 * positions overwrite it. SetLfoSyncPoint and FollowSong act on the block that follows them.
 */
#include "effects/modulation/PhaserFX.h"
#include "dsp/RangeCheck.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kLoudest = 100.0f;               // level up to which the envelopes follow
static constexpr float kLastPosition = 254.0f / 255.0f; // the sweep ends a little before its stop

static TAudioBusFormat CheckedFormat(long lInputs, long lOutputs, TAudioBusFormat eFormat)
{
    if (!eFormat)
        eFormat = FormatForChannelCount(lOutputs);
    // Any layout into itself is accepted, and mono or stereo into a larger one: 2 into 6 passes, 3
    // into 6 throws. Up to two outputs need no known format.
    if ((lOutputs > 2 && !eFormat) || (lInputs != lOutputs && lInputs != 1 && lInputs != 2))
        throw std::invalid_argument("configuration issue");
    return eFormat;
}

CPhaserFX::CPhaserFX(float fFs, long lInputs, long lOutputs, long, TAudioBusFormat eFormat)
    : CBasicFXPlusNew(fFs, lInputs, lOutputs, nullptr, kPiece, CheckedFormat(lInputs, lOutputs, eFormat)),
      m_Channels(lOutputs, kPiece), m_Stages(fFs, lOutputs), m_SurroundPhase(m_eFormat),
      m_vOldOffset(size_t(m_Stages.GetNumGroups())), m_vOffset(m_vOldOffset), m_vEnvelope(m_vOldOffset)
{
    // One vector for each group and frame, so two groups take 2 * 256 = 512. A block must not be
    // longer than kPiece.
    m_vPosition.Allocate(m_vEnvelope.size() * kPiece);
    m_vWet.Allocate(m_vPosition.size());
    const long lGlide = CGlide::Frames(30.0f, fFs);
    for (TLfo& lfo : m_aLfo) {
        lfo.m_vPhase.Allocate(kPiece);
        lfo.m_Depth.SetLength(lGlide);
        lfo.m_CatchUp.SetLength(lGlide);
    }
    m_MixGlide.SetLength(lGlide);
    m_OffsetGlide.SetLength(lGlide);
    m_EnvelopeGlide.SetLength(lGlide);
}

long CPhaserFX::Coefficients(const TSettings& s)
{
    CRangeCheck clamp;
    const float aRates[] = { clamp(s.m_fRate1, -50.0f, 50.0f), clamp(s.m_fRate2, -50.0f, 50.0f) };
    // A negative rate is within the limits, so it is not reported as clamped; it leaves the step
    // as it is.
    for (int i = 0; i < 2; ++i)
        if (aRates[i] >= 0.0f)
            SetLfoRate(i + 1, aRates[i]);
    m_fLfoMix = 0.01f * clamp(s.m_fLfoMix, 0.0f, 100.0f);
    m_Stages.SetFeedback(0.01f * clamp(s.m_fFeedback, 0.0f, 100.0f));
    const float fStart = clamp(s.m_fSweepStart, 20.0f, 20000.0f);
    m_Stages.SetSweep(fStart, clamp(s.m_fSweepStop, 20.0f, 20000.0f), s.m_bExponential);
    // The fraction is cut off, so 5.9 gives 5 stages.
    m_Stages.SetStages(long(clamp(s.m_fStages, 4.0f, 12.0f)));
    const float fToRate = clamp(s.m_fEnvelopeToRate, -100.0f, 100.0f);
    // 100 % gives 5 and -100 % gives -1. At an envelope of 1, LFO 1 then runs at 1 + 5 = 6 times
    // its rate or stands still.
    m_fEnvelopeToRate = fToRate * (fToRate > 0.0f ? 0.05f : 0.01f); // less downwards: songs rely on it
    m_fMix = 0.01f * clamp(s.m_fMix, -100.0f, 100.0f);
    // 100 % gives about 1.004, so a level of 1 moves the sweep over its whole range.
    m_fEnvelopeDepth = 2.56f / 255.0f * clamp(s.m_fEnvelopeDepth, -100.0f, 100.0f);
    m_Stages.SetWarmth(s.m_bWarmth);
    m_Stages.SetBandLimit(s.m_bFeedbackFilter);
    m_Stages.SetHighCut(s.m_fHighCut);
    m_Stages.SetLowCut(s.m_fLowCut);

    m_SurroundPhase.SetRandomSeed(s.m_lRandomSeed);
    m_SurroundPhase.SetPhaseSpreadDegree(clamp(s.m_fPhaseSpread, -180.0f, 360.0f));
    if (s.m_lPhaseMode >= 0 && s.m_lPhaseMode < CSurroundPhase::ePhaseNone)
        m_SurroundPhase.SetPhaseMode(CSurroundPhase::TPhaseMode(s.m_lPhaseMode));
    TakePhaseOffsets();
    return clamp.Status();
}

// Starts a glide to new phase offsets. Without a change it returns early, so that repeated calls
// of Coefficients don't restart a glide that is under way.
void CPhaserFX::TakePhaseOffsets()
{
    bool bNew = false;
    for (long c = 0; c < m_lNumOutputs; ++c)
        bNew = bNew || m_vOffset[c / 4][c % 4] != 0.5f * m_SurroundPhase.GetChannelPhaseOffset(c);
    if (!bNew)
        return;
    const float fReached = m_OffsetGlide.Value();
    for (size_t g = 0; g < m_vOffset.size(); ++g) {
        // The offset reached so far becomes the new starting point, which avoids a jump. Halfway
        // from 0 to 0.5, for example, the next glide starts at 0.25.
        m_vOldOffset[g] += fReached * (m_vOffset[g] - m_vOldOffset[g]);
        for (long c = 0; c < 4; ++c)
            m_vOffset[g][c] = 0.5f * m_SurroundPhase.GetChannelPhaseOffset(long(g) * 4 + c);
    }
    m_OffsetGlide.JumpTo(0.0f);
}

void CPhaserFX::SetLfoRate(long lLfo, float fHz)
{
    // LFOs count from 1 here; other numbers are ignored. The step is in cycles a sample: 4.8 Hz at
    // 48000 Hz gives 0.0001.
    if (lLfo == 1 || lLfo == 2)
        m_aLfo[lLfo - 1].m_fStep = fHz / m_fFs;
}

void CPhaserFX::FollowSong(long lLfo, float fHz, float fPhase)
{
    SetLfoRate(lLfo, fHz);
    if (lLfo != 1 && lLfo != 2)
        return;
    TLfo& lfo = m_aLfo[lLfo - 1];
    // The song's phase 0 is the middle of the upward sweep, as after Reset. If the sweep is at
    // 0.30 and the song at 0.10, the new phase is 0.35 and the catch-up starts at -0.05, so what
    // is heard goes on from 0.30.
    const double dPhase = 0.25 + double(fPhase);
    if (m_MixGlide.Value() == 0.0f)
        lfo.m_CatchUp.Reset(); // the sweep stood still while nobody heard it, so it may jump
    else
        lfo.m_CatchUp.Follow(lfo.m_dPhase, dPhase);
    lfo.m_dPhase = dPhase;
}

void CPhaserFX::SetLfoSyncPoint(long lLfo, long lOffset)
{
    if (lLfo == 1 || lLfo == 2)
        m_aLfo[lLfo - 1].m_lSyncPoint = lOffset;
}

void CPhaserFX::Reset()
{
    m_Stages.Reset();
    std::fill(m_vEnvelope.begin(), m_vEnvelope.end(), TFloat4{});
    for (TLfo& lfo : m_aLfo) {
        lfo.m_dPhase = 0.25; // in the middle, upwards: songs rely on it
        lfo.m_lSyncPoint = -1;
    }
    // Lets the next block jump to all targets instead of gliding from values before the reset.
    m_bStarts = true;
}

// Follows the level of each channel. The envelopes go to m_vPosition, where the sweep's positions replace them later.
void CPhaserFX::FollowEnvelopes(long lFrames)
{
    for (size_t g = 0; g < m_vEnvelope.size(); ++g) {
        const TFloat4* pIn = m_Channels.Group(long(g), lFrames);
        TFloat4* pOut = m_vPosition.data() + long(g) * lFrames;
        TFloat4 v = m_vEnvelope[g];
        for (long i = 0; i < lFrames; ++i) {
            // A NaN differs from itself and counts as 0 here; otherwise it would stay in the
            // envelope for good.
            const TFloat4 vLevel = pIn[i] == pIn[i] ? Min4(Abs4(pIn[i]), Splat4(kLoudest)) : TFloat4{}, d = vLevel - v;
            // Rises ten times faster than it falls. From 0 towards a steady level of 1 it has 0.01
            // after one frame and about 0.63 after 100. The factors are per sample, so the times
            // depend on the sample rate.
            pOut[i] = v += (d > 0.0f ? Splat4(0.01f) : Splat4(0.001f)) * d;
        }
        m_vEnvelope[g] = v;
    }
}

// Computes the LFO phases that all channels share. The first channel's envelope can change the rate of LFO 1. After
// lHeard frames the phases stand still.
void CPhaserFX::RunLfos(long lFrames, long lHeard)
{
    for (int k = 0; k < 2; ++k) {
        TLfo& lfo = m_aLfo[k];
        // Sets the phase back so that it gets to 0.25 at the sync point: with a step of 0.001 and
        // a point of 100 it starts at 0.15. The point counts for one block and is then cleared.
        if (lfo.m_lSyncPoint >= 0)
            lfo.m_dPhase = 0.25 - double(lfo.m_fStep) * double(lfo.m_lSyncPoint);
        lfo.m_lSyncPoint = -1;
        const double dStep = lfo.m_fStep;
        float* const p = lfo.m_vPhase.data();
        // Without whole cycles the phase stays small, so little precision is lost in the
        // conversion to float.
        double d = lfo.m_dPhase - std::floor(lfo.m_dPhase);
        if (k == 0 && m_fEnvelopeToRate != 0.0f) {
            const double dToRate = double(m_fEnvelopeToRate);
            // The step changes from frame to frame, so the phase has to be summed up. This needs
            // the envelopes of the same block.
            for (long i = 0; i < lHeard; ++i)
                p[i] = float(d += dStep * (1.0 + dToRate * double(m_vPosition[i][0])));
        } else {
            for (long i = 0; i < lHeard; ++i)
                p[i] = float(d + dStep * double(int(i) + 1));
            d += dStep * double(lHeard);
        }
        std::fill(p + lHeard, p + lFrames, float(d));
        lfo.m_dPhase = d;
        // The catch-up is added to the phases that are heard and not to m_dPhase, which stays with
        // the song.
        if (const TRamp away = lfo.m_CatchUp.Next(lFrames); away.Moves())
            for (long i = 0; i < lFrames; ++i)
                p[i] += away.At(i);
    }
}

long CPhaserFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // These calls only lead to Core, which notes the buffers of each channel; the sound is
    // processed further down, for all channels together.
    if (m_lNumInputs == m_lNumOutputs)
        Independent_Channel_Processing(pInfo);
    else if (m_lNumInputs == 2) {
        m_Channels.ClearConnections(); // the LFE is silent
        Independent_Channel_Processing_StereoIn(pInfo);
    } else
        Independent_Channel_Processing_MonoIn(pInfo);
    const long lGroups = m_Stages.GetNumGroups();
    m_Channels.ReadInputs(lFrames);

    if (m_bStarts) {
        m_aLfo[0].m_Depth.JumpTo(1.0f - m_fLfoMix);
        m_aLfo[1].m_Depth.JumpTo(m_fLfoMix);
        m_MixGlide.JumpTo(m_fMix);
        m_EnvelopeGlide.JumpTo(m_fEnvelopeDepth);
        m_OffsetGlide.JumpTo(1.0f);
        for (TLfo& lfo : m_aLfo)
            lfo.m_CatchUp.Reset();
        m_bStarts = false;
    }
    const TRamp depth1 = m_aLfo[0].m_Depth.To(1.0f - m_fLfoMix, lFrames),
                depth2 = m_aLfo[1].m_Depth.To(m_fLfoMix, lFrames),
                envelope = m_EnvelopeGlide.To(m_fEnvelopeDepth, lFrames), mix = m_MixGlide.To(m_fMix, lFrames),
                offset = m_OffsetGlide.To(1.0f, lFrames);
    // The envelope is needed for the sweep or for the rate of LFO 1, even if its depth is 0.
    const bool bFollows = !envelope.Is(0.0f) || m_fEnvelopeToRate != 0.0f;
    if (bFollows)
        FollowEnvelopes(lFrames);
    // If the mix comes to rest at 0 within this block, the LFOs run only as long as it still
    // moved, for example 100 of 256 frames.
    RunLfos(lFrames, mix.m_fTo == 0.0f && !m_MixGlide.Moves() ? mix.m_lMoving : lFrames);
    if (mix.Is(0.0f)) {
        m_Channels.CopyThrough(lFrames);
        // Nothing old may sound when the mix comes up again.
        m_Stages.Reset();
        return lFrames;
    }

    float const *const pPhase1 = m_aLfo[0].m_vPhase.data(), *const pPhase2 = m_aLfo[1].m_vPhase.data();
    for (long g = 0; g < lGroups; ++g) {
        const TFloat4 vOld = m_vOldOffset[g], vMove = m_vOffset[g] - vOld;
        TFloat4* const pPosition = m_vPosition.data() + g * lFrames;
        for (long i = 0; i < lFrames; ++i) {
            const TFloat4 vOffset = vOld + offset.At(i) * vMove;
            // The two depths aim at a sum of 1, so the triangles alone stay within the sweep. The
            // envelope can push beyond it on either side, hence the limits below.
            TFloat4 v = depth1.At(i) * Triangle4(pPhase1[i] + vOffset) + depth2.At(i) * Triangle4(pPhase2[i] + vOffset);
            if (bFollows)
                v += envelope.At(i) * pPosition[i];
            // Overwrites the envelope of this frame, which has just been used.
            pPosition[i] = Max4(Min4(v, Splat4(kLastPosition)), TFloat4{});
        }
    }
    m_Stages.Process(m_Channels.Group(0, lFrames), m_vPosition.data(), m_vWet.data(), lFrames);
    MixPhased(mix, m_vWet.data(), m_Channels, lFrames);
    m_Channels.WriteOutputs(lFrames);
    return lFrames;
}
}
