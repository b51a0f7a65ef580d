/*
 * Renders an amplifier's tremolo or one of two vibratos, and crossfades when the model changes.
 * Process first moves the shares of the models towards their targets and runs the allpass networks
 * that are heard, then RunLfos fills the modulation buffers, and Render makes each audible model,
 * whose parts are summed by share. The setters mostly store targets that the next block glides to.
 * After Reset the m_bStarts flag makes the first block take depth, shares and smoothing at once,
 * so nothing fades in from old values.
 */
#include "effects/modulation/VibratoTremolo.h"
#include "framework/Smoothing.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// These are the frequencies of the two networks of each order; the first fills the path called
// pHigh in Render, the second pLow.
static constexpr float kFrequencies[2] = { 700.0f, 140.0f };

CVibratoTremolo::CVibratoTremolo(CProcData& procData, long lChannels)
    : CGen(procData), m_LfoData(procData.m_lMaxFrames, procData.m_fFs, 1L),
      m_aNetworks{ { { kMaxChannels, 1, procData, false, false }, { kMaxChannels, 1, procData, false, false } },
                   { { kMaxChannels, 1, procData, false, false }, { kMaxChannels, 1, procData, false, false } } },
      m_Speed(m_LfoData, 0), m_vSpeed(size_t(procData.m_lMaxFrames)), m_vPart(m_vSpeed.size()), m_vSum(m_vSpeed.size())
{
    lChannels = std::clamp(lChannels, 0L, kMaxChannels);
    // With the room reserved, the channels stay in place while the LFOs and networks receive
    // pointers to their buffers.
    m_vChannels.reserve(size_t(lChannels));
    for (long c = 0; c < lChannels; ++c) {
        TChannel& channel = m_vChannels.emplace_back(m_LfoData);
        channel.m_vLfo.Allocate(m_vSpeed.size());
        // A channel that never gets an output writes here, so Process needs no test for null.
        channel.m_pOutput = m_pDummyBuf;
        channel.m_Lfo.SetOutput(0, channel.m_vLfo.data());
        channel.m_Lfo.SetWave(CPolyLfo::kSine);
    }
    for (int iOrder = 0; iOrder < 2; ++iOrder)
        for (int k = 0; k < 2; ++k) {
            CBiquadChain& network = m_aNetworks[iOrder][k];
            network.SetNumChannels(int(lChannels));
            network.SetType(-1, 0, iOrder == 0 ? eBQAllPass1 : eBQAllPass2, false);
            network.SetQ(-1, 0, 0.707f, -3.0f, false);
            network.SetFrequency(-1, 0, kFrequencies[k], true);
            for (long c = 0; c < lChannels; ++c) {
                CAlignedBuffer<float>& vPath = m_vChannels[c].m_aavPath[iOrder][k];
                vPath.Allocate(m_vSpeed.size());
                network.SetOutput(c, vPath.data());
            }
        }
    m_Speed.SetOutput(0, m_vSpeed.data());
    m_Speed.SetUsed(false);
    const long lGlide = CGlide::Frames(20.0f, procData.m_fFs);
    m_DepthGlide.SetLength(lGlide);
    for (CGlide& share : m_aShare)
        share.SetLength(lGlide);
    Reset();
}

void CVibratoTremolo::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || size_t(lChannel) >= m_vChannels.size())
        return;
    // The networks read the input themselves, so they have to get the same pointer as the channel.
    // Null becomes the null buffer.
    float* p = m_vChannels[lChannel].m_pInput = pBuffer ? pBuffer : m_pNullBuf;
    for (auto& aOrder : m_aNetworks)
        for (CBiquadChain& network : aOrder)
            network.SetInput(lChannel, p);
}

void CVibratoTremolo::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_pOutput = pBuffer ? pBuffer : m_pDummyBuf;
}

void CVibratoTremolo::SetModel(long lModel)
{
    if (lModel >= kTremolo && lModel <= kDeepVibrato)
        m_lModel = lModel;
}

void CVibratoTremolo::SetDepth(float fDepth) { m_fDepth = std::clamp(fDepth, -1.0f, 1.0f); }

void CVibratoTremolo::SetRate(float fHz)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Lfo.SetRate(fHz);
    // The smoothing is meant for control blocks, and is converted to a weight for samples
    const float fWeight = fHz > 0.0f ? SmoothingWeight(m_fLfoSmoothing / fHz, m_pProcData.m_fFs) : 1.0f;
    m_fSmoothing = WeightOfShare(fWeight, 1.0f / float(m_pProcData.m_lControlBlockSize));
}

void CVibratoTremolo::SpeedMod(TSpeedMod eSpeed)
{
    // Speeding up takes twice the time of slowing down. The time is chosen from the present value,
    // so it has to be set before the new target.
    m_Speed.SetTime(eSpeed == kFast && m_Speed.GetValue(false) < 0.5f ? 4000.0f : 2000.0f);
    m_Speed.SetValue(eSpeed == kFast ? 0.5f : eSpeed == kSlow ? -0.25f : 0.0f, false);
    // The LFOs are connected with the first slow or fast speed and stay so for kNormal; otherwise
    // the way back to normal would jump instead of glide. Reset disconnects them.
    if (eSpeed != kNormal)
        for (TChannel& channel : m_vChannels)
            channel.m_Lfo.SetModulation(0, m_vSpeed.data());
    m_Speed.SetUsed(true);
}

void CVibratoTremolo::SetLfoWave(long lWave)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Lfo.SetWave(lWave);
}

void CVibratoTremolo::SetLfoCurve(float fCurve)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Lfo.SetCurve(fCurve);
}

void CVibratoTremolo::SetLfoAsymmetry(float fAsymmetry)
{
    for (TChannel& channel : m_vChannels)
        channel.m_Lfo.SetAsymmetry(fAsymmetry);
}

void CVibratoTremolo::SetLfoPhaseOffset(long lChannel, float fCycles)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vChannels.size())
        m_vChannels[lChannel].m_fPhaseOffset = fCycles;
}

void CVibratoTremolo::FollowPhase(float fPhase) // the other channels follow the first
{
    if (m_vChannels.empty())
        return;
    CPolyLfo& lfo = m_vChannels[0].m_Lfo;
    // The remainder measures the shorter way around the cycle: 0.9998 and 0.0002 are 0.0004 apart
    // and count as the same phase. RunLfos hands the flag to the glide and clears it.
    m_bJumps = std::abs(std::remainder(fPhase - lfo.GetPhase(), 1.0f)) > 0.001f; // more than rounding
    lfo.FollowPhase(fPhase);
}

void CVibratoTremolo::TickleMemory()
{
    for (TChannel& channel : m_vChannels) {
        TickleMemoryRange(channel.m_vLfo.data(), channel.m_vLfo.size() * sizeof(float));
        for (auto& avOrder : channel.m_aavPath)
            for (auto& v : avOrder)
                TickleMemoryRange(v.data(), v.size() * sizeof(float));
    }
    for (auto& aOrder : m_aNetworks)
        for (CBiquadChain& network : aOrder)
            network.TickleMemory();
}

void CVibratoTremolo::Reset()
{
    for (auto& aOrder : m_aNetworks)
        for (CBiquadChain& network : aOrder)
            network.Reset();
    for (TChannel& channel : m_vChannels) {
        channel.m_Lfo.Reset();
        channel.m_Lfo.SetModulation(0, nullptr);
        channel.m_fSmoothed = 0.0f;
        channel.m_Glide.Reset();
    }
    m_Speed.Reset();
    m_vSpeed.Clear();
    m_bStarts = true;
    // Whether the bypass applies is decided here, so its switch and the depth must be set before
    // the reset. Process ends the idle state at the first depth other than 0, and only another
    // reset can bring it back.
    m_bIdle = m_bBypassAtZeroDepth && m_fDepth == 0.0f;
}

// All channels swing together, some with a phase offset
void CVibratoTremolo::RunLfos(long lFrames)
{
    m_LfoData.BeginBlock(lFrames, m_pProcData.m_lPosition);
    // The speed comes first because the LFOs read m_vSpeed as their modulation.
    m_Speed.Process();
    // The phase is read before the first LFO runs, as the other channels need the one at the start
    // of the block.
    const float fPhase = m_vChannels[0].m_Lfo.GetPhase();
    for (TChannel& channel : m_vChannels) {
        const float fOffset = channel.m_fPhaseOffset - m_vChannels[0].m_fPhaseOffset;
        if (&channel != &m_vChannels[0]) {
            // This channel swings like the first one, so its own buffer is not filled. Process
            // must use the same comparison of offsets and read the first channel's buffer instead.
            if (fOffset == 0.0f)
                continue;
            channel.m_Lfo.FollowPhase(fPhase + fOffset);
            // The floor brings the offset into one cycle, so -0.25 becomes 0.75.
            channel.m_Lfo.SetSyncPhase(fOffset - std::floor(fOffset));
        }
        channel.m_Lfo.Process();
        if (m_fSmoothing == 1.0f) {
            channel.m_Glide.Run(channel.m_vLfo.data(), 1, lFrames, m_bJumps);
            continue;
        }
        const float fWeight = m_fSmoothing;
        // A start takes the first LFO value as the smoothed one, as a rise from 0 would be heard
        // as a wrong swing.
        float f = m_bStarts ? channel.m_vLfo[0] : channel.m_fSmoothed;
        for (long i = 0; i < lFrames; ++i)
            channel.m_vLfo[i] = f += fWeight * (channel.m_vLfo[i] - f);
        channel.m_fSmoothed = f;
    }
    m_bJumps = false;
}

// Renders one model into m_vPart; kNumModels: the unchanged sound
void CVibratoTremolo::Render(long lModel, const TChannel& channel, const float* pLfo, const TRamp& depth, long lFrames)
{
    const float* const pIn = channel.m_pInput;
    float* const pOut = m_vPart.data();
    if (lModel == kNumModels) {
        Vec::Copy(pIn, pOut, Vec::TLen(lFrames));
    } else if (lModel == kTremolo) {
        for (long i = 0; i < lFrames; ++i) {
            // At depth 1 the gain is 0.5 + 0.5 * LFO, from 0 to 1 for an LFO of -1 to 1. At depth
            // 0.5 it runs from 0.5 to 1. A negative depth turns the swing over, and the gain stays
            // at 1 or below.
            const float d = 0.5f * depth.At(i);
            pOut[i] = pIn[i] * (1.0f - std::abs(d) + d * pLfo[i]);
        }
    } else {
        const auto& av = channel.m_aavPath[lModel - kVibrato];
        const float *const pHigh = av[0].data(), *const pLow = av[1].data();
        for (long i = 0; i < lFrames; ++i) {
            // At depth 1 an LFO of 1 leaves only the lower network and -1 only the higher one; at
            // 0 each has a weight of 0.5.
            const float d = 0.5f * depth.At(i), fMiddle = 1.0f - std::abs(d), fSwing = d * pLfo[i];
            pOut[i] = pHigh[i] * (fMiddle - fSwing) + pLow[i] * (fMiddle + fSwing);
        }
    }
}

void CVibratoTremolo::Process(long lStride, long lCount, ICGen** ppNodes)
{
    RunGroup(lStride, lCount, ppNodes);
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_lUsed || m_vChannels.empty() || lFrames < 1)
        return;
    m_bIdle = m_bIdle && m_fDepth == 0.0f;
    // The unchanged sound counts as one more model, so leaving the idle state is a crossfade like
    // any other.
    const long lPlaying = m_bIdle ? long(kNumModels) : m_lModel;
    if (m_bStarts)
        m_DepthGlide.JumpTo(m_fDepth);
    const TRamp depth = m_DepthGlide.To(m_fDepth, lFrames);
    TRamp aShares[kNumModels + 1];
    for (long k = 0; k <= kNumModels; ++k) {
        // The old share is read before the jump or glide changes it. A network that was silent has
        // not run lately and would start with the remains of old sound, so it is reset before it
        // is heard again.
        const bool bSilent = m_aShare[k].Value() == 0.0f;
        if (m_bStarts)
            m_aShare[k].JumpTo(float(k == lPlaying));
        aShares[k] = m_aShare[k].To(float(k == lPlaying), lFrames);
        // Tremolo and the unchanged sound work on the input directly and have no network. Vibratos
        // that are silent for the whole block are skipped.
        if (k == kTremolo || k == kNumModels || aShares[k].Is(0.0f))
            continue;
        for (CBiquadChain& network : m_aNetworks[k - kVibrato]) {
            if (bSilent)
                network.Reset();
            network.Process();
        }
    }
    // This must run before m_bStarts is cleared, since it starts the smoothing by that flag.
    RunLfos(lFrames);
    m_bStarts = false;

    for (TChannel& channel : m_vChannels) {
        const bool bOwnLfo = channel.m_fPhaseOffset != m_vChannels[0].m_fPhaseOffset;
        const float* const pLfo = (bOwnLfo ? channel : m_vChannels[0]).m_vLfo.data();
        Vec::Clear(m_vSum.data(), Vec::TLen(lFrames));
        for (long k = 0; k <= kNumModels; ++k)
            if (!aShares[k].Is(0.0f)) {
                Render(k, channel, pLfo, depth, lFrames);
                aShares[k].Add(m_vPart.data(), m_vSum.data(), lFrames);
            }
        // The output may be the input buffer, and during a crossfade several models read that
        // input. So the sum is gathered elsewhere and copied only when all of them are done.
        Vec::Copy(m_vSum.data(), channel.m_pOutput, Vec::TLen(lFrames));
    }
}
}
