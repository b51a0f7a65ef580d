/*
 * Sings one part of the choir by replaying the input as grains, moved to its own pitch, time and
 * loudness. Process first lets the glides and the envelope write into members, then has Interval
 * turn bend, wander and scoop into one distance in semitones, and only then runs the grain player.
 * The player reads its inputs through pointers to members that the constructor sets, so a voice
 * must keep its address.
 */
#include "instruments/choir/UnisonChoirVoice.h"
#include "framework/ControlSteps.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kFade = 20.0f;                        // milliseconds in which a voice fades in or out
static constexpr float kWanderTime = 300.0f, kWander = 0.4f; // milliseconds, semitones
static constexpr float kScoopTime = 200.0f, kScoop = -3.0f;
static constexpr float kLatest = 0.06f; // seconds that a voice may lag behind

CUnisonChoirVoice::CUnisonChoirVoice(CProcData& controlBlock, CGrainCutter& cutter, TChoirBlock const& block,
                                     uint32_t uSeed)
    : m_ControlBlock(controlBlock), m_Block(block), m_uSeed(uSeed), m_Glide(controlBlock, 0), m_Offset(controlBlock, 0),
      m_Envelope(controlBlock), m_Player(controlBlock, cutter, false), m_Out(size_t(controlBlock.m_lControlBlockSize)),
      m_fLateness(0.618034f * float(uSeed) - std::floor(0.618034f * float(uSeed)))
{
    m_Glide.SetTime(10.0f);
    m_Glide.SetMode(false);
    m_Glide.SetOutput(0, &m_fBend);
    m_Offset.SetTime(50.0f);
    m_Offset.SetMode(false);
    m_Offset.SetOutput(0, &m_fShift);
    m_Envelope.SetOutput(0, &m_fTarget);
    m_Envelope.SetAttack(kFade);
    m_Envelope.SetMaxVeloAttack(kFade);
    m_Envelope.SetSustain(1.0f);
    m_Envelope.SetRelease(kFade);
    m_Player.SetStepBuffer(&m_fStep);
    m_Player.SetModulation(1, &m_fRatio);
    m_Player.SetModulation(2, &m_fShift);
    m_Player.SetModulation(3, &m_fVoicing);
    m_Player.SetOutput(0, m_Out.data());
    Reset();
}

void CUnisonChoirVoice::Reset()
{
    m_Glide.Reset();
    m_Offset.Reset();
    m_Envelope.Reset();
    m_Player.Reset();
    // The same seed brings the same wandering after each reset.
    m_Random = { m_uSeed };
    m_fLevel = m_fWander = m_fWanderTo = m_fScoop = m_fDetune = 0.0f;
    m_fNote = 69.0f; // silent voices keep following the input at this note
    m_lWanderLeft = 0;
}

void CUnisonChoirVoice::Start(float fPitch, float fVelocity, long lMode)
{
    if (lMode > kStartLegato)
        return;
    m_fNote = fPitch;
    // A legato note only changes the pitch: neither the scoop nor the fade begins again.
    if (lMode == kStartLegato)
        return;
    m_fScoop = 1.0f;
    m_Envelope.SetStart(fVelocity, !GetSignal());
    m_Envelope.Start();
}

float CUnisonChoirVoice::Interval()
{
    // A goal holds for 300 ms, varied by up to half: 150 to 450 ms, counted in control blocks.
    if (--m_lWanderLeft < 0) {
        m_fWanderTo = m_Random();
        m_lWanderLeft = long(kWanderTime * 0.001f * m_ControlBlock.m_fFs * m_ControlBlock.m_fInvControlRate *
                             (1.0f + 0.5f * m_Random()));
    }
    m_fWander += WeightOfTime(m_ControlBlock, kWanderTime) * (m_fWanderTo - m_fWander);
    m_fScoop -= WeightOfTime(m_ControlBlock, kScoopTime) * m_fScoop;
    float f = m_fBend + kWander * m_Block.m_fFluctuation * m_fWander + kScoop * m_Block.m_fScooping * m_fScoop;
    // A singer at 220 Hz is note 57, so key 64 gives 64 - 69 + 12 = 7 semitones. A pitch of 0 has
    // no logarithm and is left out.
    if (m_Block.m_bHarmonizes && m_Block.m_fPitch > 0.0f)
        f += m_fNote + m_fDetune - 69.0f - 12.0f * std::log2(m_Block.m_fPitch * m_ControlBlock.m_fFs / 440.0f);
    return std::clamp(f, -36.0f, 36.0f);
}

void CUnisonChoirVoice::Process()
{
    m_Glide.SetValue(m_Block.m_fBend, false);
    // With full random time, a lateness of 0.618 at 48 kHz adds 0.618 * 0.06 * 48000, about 1780
    // samples of delay.
    m_Offset.SetValue(-m_Block.m_fOffset - m_Block.m_fRandomTime * m_fLateness * kLatest * m_ControlBlock.m_fFs, false);
    m_Glide.Process();
    m_Offset.Process();
    m_Envelope.Process();
    const float fInterval = Interval();
    m_fStep = std::min(m_Block.m_fPitch * std::exp2(fInterval / 12.0f), 0.25f);
    m_fRatio = std::exp2(m_Block.m_fFormantFollow * fInterval / 12.0f);
    m_fVoicing = m_Block.m_fVoicing;
    m_Player.Process();
    const float fStep = (m_fTarget - m_fLevel) / float(m_Out.size());
    // The ramp ends exactly on the envelope's new value, where the next block goes on without a
    // click.
    for (size_t i = 0; i < m_Out.size(); ++i)
        m_Out[i] *= m_fLevel + fStep * float(i + 1);
    m_fLevel = m_fTarget;
}
}
