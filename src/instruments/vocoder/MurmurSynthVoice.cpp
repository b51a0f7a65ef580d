/*
 * Renders one note: glide, detuning and envelope give a pitch and a level for each control block,
 * two wavetable oscillators or an FM pair give the sound, and Process adds the result to the sum
 * that the voices share. The oscillator buffers belong to the shared block, so the next voice
 * overwrites them, and a voice has to mix its output within the same call.
 */
#include "instruments/vocoder/MurmurSynthVoice.h"
#include "instruments/vocoder/MurmurWaves.h"
#include <cmath>

inline namespace vxdsp {

CMurmurSynthVoice::CMurmurSynthVoice(CProcData& controlBlock, TMurmurSynthBlock& block)
    : m_ControlBlock(controlBlock), m_Block(block), m_Detune(controlBlock, 0), m_Glide(controlBlock, 0),
      m_Envelope(controlBlock), m_Osc1(controlBlock), m_Osc2(controlBlock), m_Carrier(controlBlock)
{
    m_Detune.SetTime(10.0f);
    m_Detune.SetOutput(0, &m_fDetune);
    m_Glide.SetOutput(0, &m_fNote);
    m_Envelope.SetOutput(0, &m_fTarget);
    m_Envelope.SetSustain(1.0f);
    for (CDigiOsc* p : { &m_Osc1, &m_Osc2 }) {
        p->SetWavetable(MurmurWaves::Table(), MurmurWaves::kCount);
        p->SetModulation(0, &m_fPitch);
    }
    m_Osc1.SetOutput(0, block.m_pOsc1);
    m_Osc2.SetOutput(0, block.m_pOsc2);
    m_Carrier.SetModulation(0, &m_fPitch);
    m_Carrier.SetModulation(1, &block.m_fIndex);
    m_Carrier.SetModulation(2, block.m_pOsc2);
    m_Carrier.SetOutput(0, block.m_pOsc1);
    Set({});
}

void CMurmurSynthVoice::Set(TSettings const& s)
{
    m_Glide.SetTime(s.m_fGlide);
    m_Envelope.SetAttack(s.m_fAttack);
    m_Envelope.SetMaxVeloAttack(s.m_fAttack);
    m_Envelope.SetRelease(s.m_fRelease);
    m_Osc1.SetSemitone(s.m_fPitch1);
    m_Carrier.SetSemitone(s.m_fPitch1);
    m_Osc2.SetSemitone(s.m_fPitch2);
    m_Osc1.SetWaveform(s.m_lWave1);
    m_Osc2.SetWaveform(s.m_lWave2);
    m_fInterval = s.m_fPitch2 - s.m_fPitch1;
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc1, &m_Osc2, &m_Carrier })
        p->SetStartPhase(s.m_bFree ? -1.0f : 0.0f);
}

void CMurmurSynthVoice::Reset(float fPhase)
{
    m_Detune.Reset();
    m_Glide.Reset();
    m_Envelope.Reset();
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Osc1, &m_Osc2, &m_Carrier })
        p->OnSetPhase(fPhase);
    m_fLevel = 0.0f;
}

void CMurmurSynthVoice::Start(float fPitch, float fVelocity, long lMode)
{
    if (lMode > kStartLegato)
        return;
    // A restarted voice takes the new pitch at once, the other modes glide to it. For a legato
    // note that is all: envelope and oscillators go on undisturbed.
    m_Glide.SetValue(fPitch, lMode == kStartRestart);
    if (lMode == kStartLegato)
        return;
    const bool bGoesOn = lMode == kStartRestart && GetSignal(); // on from the present level: a jump would click
    m_Envelope.SetStart(fVelocity, !bGoesOn);
    m_Envelope.Start();
    if (bGoesOn)
        return;
    m_Osc1.Start();
    m_Osc2.Start();
    m_Carrier.Start();
    Align();
}

void CMurmurSynthVoice::Align()
{
    const bool bFM = m_Block.m_bFM;
    // The phase is scaled like the frequency: an octave up, exp2(12 / 12) is 2, and a phase of 0.3
    // becomes 0.6.
    if (bFM || std::abs(m_fInterval - std::round(m_fInterval)) < 0.001f) // other intervals beat anyway
        m_Osc2.OnSetPhase(std::exp2(m_fInterval / 12.0f) * (bFM ? m_Carrier.GetPhase() : m_Osc1.GetPhase()));
}

void CMurmurSynthVoice::Process()
{
    m_Detune.Process();
    m_Glide.Process();
    m_Envelope.Process();
    m_fPitch = m_Block.m_fPitch + m_fNote + m_fDetune;
    m_Osc1.SetModulation(1, m_Block.m_fAway1 != 0.0f ? &m_Block.m_fAway1 : nullptr);
    m_Osc2.SetModulation(1, m_Block.m_fAway2 != 0.0f ? &m_Block.m_fAway2 : nullptr);
    // Oscillator 2 has to come before the carrier, which reads this buffer as its modulation.
    m_Osc2.Process();
    if (m_Block.m_bFM)
        m_Carrier.Process();
    else
        m_Osc1.Process();
    const TMurmurSynthBlock b = m_Block;
    const long lFrames = m_ControlBlock.m_lControlBlockSize;
    // The level moves in a straight line to the envelope's new value. From 0 to 0.5 in 50 frames
    // it rises by 0.01 a frame, and i + 1 makes the last frame arrive at 0.5, where the next block
    // goes on without a step.
    const float fFrom = m_fLevel, fStep = (m_fTarget - fFrom) / float(lFrames);
    for (long i = 0; i < lFrames; ++i)
        b.m_pSum[i] += (b.m_pNoise[i] + b.m_pGain1[i] * b.m_pOsc1[i] + b.m_pGain2[i] * b.m_pOsc2[i]) *
                       (fFrom + fStep * float(i + 1));
    m_fLevel = m_fTarget;
}
}
