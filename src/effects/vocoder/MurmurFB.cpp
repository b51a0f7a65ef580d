/*
 * Splits the input into bands, scales each by its level and sums them into two outputs. OnProcess
 * cuts the host's blocks at the borders of a fixed control block: BeginControlBlock moves shift,
 * fade and levels one step, and Render then works on the audio up to the next border. m_lDone
 * carries the place within a control block from call to call, so the control steps don't depend on
 * the host's block length. Set gives new targets that levels, shift and fade approach; after Reset
 * they jump there.
 */
#include "effects/vocoder/MurmurFB.h"
#include "dsp/FiniteSound.h"
#include "dsp/Units.h"
#include "framework/ControlSteps.h"
#include "platform/Memory.h"
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds
static constexpr float kShiftScale = 0.25f;

static long ControlBlockFor(float fFs) { return CProcData::ControlRateForFsAndTimeResolution(fFs, kControlTime); }

// m_ControlBlock has to stay declared ahead of the LFOs and sources, since they are built from it.
CMurmurFB::CMurmurFB(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames),
      m_ControlBlock(ControlBlockFor(fFs), fFs, ControlBlockFor(fFs)),
      m_aSynthesis{ CMurmurSynthesis(fFs, ControlBlockFor(fFs)), CMurmurSynthesis(fFs, ControlBlockFor(fFs)) },
      m_ToShift(m_ControlBlock, 1), m_ToFade(m_ControlBlock, 1), m_Shift(m_ControlBlock, 0), m_Fade(m_ControlBlock, 0),
      m_Level(CGlide::Frames(10.0f, fFs)), m_fLevelWeight(WeightOfTime(m_ControlBlock, 50.0f))
{
    if ((lInputs != 1 && lInputs != 2) || lOutputs != 2)
        throw std::invalid_argument("configuration issue");
    m_Shift.SetTime(50.0f);
    m_Shift.SetOutput(0, &m_fShift);
    m_Fade.SetTime(200.0f);
    m_Fade.SetOutput(0, &m_fFade);
    const size_t uBlock = size_t(m_ControlBlock.m_lControlBlockSize);
    m_Levels.Allocate(uBlock * TMurmurBands::kLanes);
    for (CAlignedBuffer<float>* p : { &m_Left, &m_Right, &m_LeftSum, &m_RightSum })
        p->Allocate(uBlock);
    // Set comes first, so that Reset jumps to its values.
    Set({});
    Reset();
}

void CMurmurFB::Set(TSettings const& settings)
{
    const bool bWasStereo = m_Settings.m_bStereo;
    TSettings& s = m_Settings = settings;
    // With one input, stereo falls back to mono.
    s.m_bStereo = s.m_bStereo && m_lNumInputs > 1;
    for (size_t i = 0; i < 2; ++i) {
        const float fGain = GainFromDb(s.m_aSets[i].m_fBoost);
        // The boost is part of the targets, so it glides along with the levels. Band 13 goes to
        // group 1, lane 5; the last four lanes stay 0.
        for (size_t b = 0; b < s.m_aSets[i].m_aLevels.size(); ++b)
            m_aTargets[i][b / 8][b % 8] = fGain * s.m_aSets[i].m_aLevels[b];
    }
    s.m_Bands.m_fCentre = s.m_bStereo ? 0.0f : 0.5f;
    m_aSynthesis[0].Set(s.m_Bands);
    CMurmurSynthesis::TSettings right = s.m_Bands;
    right.m_fCentre = 1.0f;
    m_aSynthesis[1].Set(right);
    // The second synthesis doesn't run in mono, so it would otherwise go on with sound from the
    // last time that stereo was on.
    if (s.m_bStereo && !bWasStereo)
        m_aSynthesis[1].Reset();
    m_ToShift.SetRate(s.m_ToShift.m_fRate);
    m_ToShift.SetWave(s.m_ToShift.m_lWave);
    m_ToFade.SetRate(s.m_ToFade.m_fRate);
    m_ToFade.SetWave(s.m_ToFade.m_lWave);
    m_Shift.SetValue(kShiftScale * s.m_fShift, false);
    m_Fade.SetValue(s.m_fFade, false);
    m_Level.Set(GainFromDb(s.m_fLevel));
}

void CMurmurFB::Reset()
{
    for (CMurmurSynthesis& synthesis : m_aSynthesis)
        synthesis.Reset();
    m_ToShift.Reset();
    m_ToFade.Reset();
    m_Shift.Reset();
    m_Fade.Reset();
    m_Level.Jump();
    m_bJumps = true;
    m_lDone = 0;
}

void CMurmurFB::TickleMemory()
{
    TickleMemoryRange(this, sizeof *this);
    TickleMemoryRange(m_Levels.data(), m_Levels.size() * sizeof(float));
}

long CMurmurFB::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lBlock = m_ControlBlock.m_lControlBlockSize;
    // The LFOs are told how many frames pass before the next control block: 0 if one begins at
    // once.
    for (CMurmurLfo* p : { &m_ToShift, &m_ToFade })
        p->BeginBlock(m_lPosition, lFrames, m_lDone > 0 ? lBlock - m_lDone : 0);
    for (long l = 0; l < lFrames;) {
        if (m_lDone == 0)
            BeginControlBlock();
        // Never past the end of a control block. If that has 16 frames and 10 are done, a call for
        // 20 renders 6, then 14.
        const long n = std::min(lBlock - m_lDone, lFrames - l);
        Render(*pInfo, l, n);
        l += n;
        m_lDone = (m_lDone + n) % lBlock;
    }
    return lFrames;
}

void CMurmurFB::BeginControlBlock()
{
    m_ControlBlock.BeginBlock(m_ControlBlock.m_lControlBlockSize);
    // The sources write m_fShift and m_fFade, which are read below.
    m_Shift.Process();
    m_Fade.Process();
    const float fShift = m_fShift + kShiftScale * m_Settings.m_ToShift.m_fDepth * m_ToShift.Next();
    const float fFade = m_fFade + m_Settings.m_ToFade.m_fDepth * m_ToFade.Next();
    const float fInvBlock = 1.0f / float(m_ControlBlock.m_lControlBlockSize);
    // After a reset nothing glides: the levels start at their targets and the step becomes 0.
    if (m_bJumps)
        m_aLevels = m_aTargets;
    for (size_t g = 0; g < m_Now.size(); ++g) {
        for (size_t i = 0; i < 2; ++i)
            m_aLevels[i][g] += m_fLevelWeight * (m_aTargets[i][g] - m_aLevels[i][g]);
        // A fade of 0.25 between levels of 0.8 and 0.4 gives 0.7.
        const TFloat8 to = (1.0f - fFade) * m_aLevels[0][g] + fFade * m_aLevels[1][g];
        m_Now[g] = m_bJumps ? to : m_Now[g];
        // Starts from the level really reached, so rounding errors don't add up from block to
        // block.
        m_Step[g] = fInvBlock * (to - m_Now[g]);
    }
    m_bJumps = false;
    m_aSynthesis[0].Aim(fShift);
    if (m_Settings.m_bStereo)
        m_aSynthesis[1].Aim(fShift);
}

void CMurmurFB::Render(TProcessInfo const& info, long lOffset, long lFrames)
{
    float const* const pRight = m_lNumInputs > 1 ? info.m_ppInputs[1] : nullptr;
    const auto read = [=](float const* p, CAlignedBuffer<float>& to) {
        if (p)
            CopyFinite(p + lOffset, to.data(), lFrames);
        else
            std::fill_n(to.data(), lFrames, 0.0f);
    };
    // Both inputs are copied before an output is written, so they may share memory with the
    // outputs.
    read(info.m_ppInputs[0], m_Left);
    read(pRight ? pRight : info.m_ppInputs[0], m_Right);
    // In mono, one synthesis gets the mean of both channels.
    if (!m_Settings.m_bStereo && pRight)
        for (size_t i = 0; i < size_t(lFrames); ++i)
            m_Left[i] = 0.5f * (m_Left[i] + m_Right[i]);

    TLanes now = m_Now;
    for (float *p = m_Levels.data(), *const pEnd = p + lFrames * TMurmurBands::kLanes; p < pEnd;
         p += TMurmurBands::kLanes)
        for (size_t g = 0; g < now.size(); ++g)
            Store8(p + 8 * g, now[g] += m_Step[g]);
    m_Now = now;

    std::fill_n(m_LeftSum.data(), lFrames, 0.0f);
    std::fill_n(m_RightSum.data(), lFrames, 0.0f);
    m_aSynthesis[0].Process(m_Left.data(), m_Levels.data(), lFrames, m_LeftSum.data(), m_RightSum.data());
    if (m_Settings.m_bStereo)
        m_aSynthesis[1].Process(m_Right.data(), m_Levels.data(), lFrames, m_LeftSum.data(), m_RightSum.data());
    // Taken once per piece, so that both channels follow the same ramp.
    const TRamp level = m_Level.Next(lFrames);
    for (size_t c = 0; c < 2; ++c)
        if (float* const pOut = info.m_ppOutputs[c])
            level.Scale(c ? m_RightSum.data() : m_LeftSum.data(), pOut + lOffset, lFrames);
}
}
