/*
 * Renders a polyphonic synthesizer in mono, one control block at a time. CMurmurSynth turns the
 * settings into polyphony, unison and keyboard mode and hands them to its backplane, which
 * computes once per block what the voices share: bend and vibrato, gains, noise and the glides
 * between waves, all kept in m_Block. Render has to finish these before the voices run, because
 * each voice in use adds its part to a common sum, and one low-pass filter then works on that sum
 * in place.
 */
#include "instruments/vocoder/MurmurSynth.h"
#include "dsp/oscillators/modulation/Router.h"
#include "instruments/vocoder/MurmurWaves.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kFadeBlocks = 8; // control blocks in which a voice fades out when another note takes it

// All voices

CMurmurSynthBackplane::CMurmurSynthBackplane(CProcData& procData)
    : TGridBackplane(procData, 1), m_Buffers(size_t(5 * m_ControlBlock.m_lControlBlockSize)), m_Noise(m_ControlBlock),
      m_Colour(m_ControlBlock), m_Filter(m_ControlBlock, 1), m_Lfo(m_ControlBlock, 0), m_Cutoff(m_ControlBlock, 0),
      m_Index(m_ControlBlock, 0), m_Gain1(CGlide::Frames(10.0f, procData.m_fFs)), m_Gain2(m_Gain1),
      m_NoiseLevel(m_Gain1), m_Wave1(m_Gain1), m_Wave2(m_Gain1)
{
    // One allocation is cut into five control blocks: the exchange hands out p and moves it on by
    // a block. The sum isn't among them, as it lies in the output itself.
    float* p = m_Buffers.data();
    for (float** pp : { &m_Block.m_pGain1, &m_Block.m_pGain2, &m_Block.m_pNoise, &m_Block.m_pOsc1, &m_Block.m_pOsc2 })
        *pp = std::exchange(p, p + m_ControlBlock.m_lControlBlockSize);
    m_Block.m_pSum = Out(0);
    for (auto& pVoice : m_apVoices)
        pVoice = std::make_unique<CMurmurSynthVoice>(m_ControlBlock, m_Block);
    for (const auto& [pSource, pOutput] : { std::pair(&m_Cutoff, &m_fCutoff), { &m_Index, &m_Block.m_fIndex } }) {
        pSource->SetTime(100.0f);
        pSource->SetOutput(0, pOutput);
    }
    m_Noise.SetOutput(0, m_Block.m_pNoise);
    m_Noise.SetLevel(std::sqrt(procData.m_fFs / 48000.0f)); // equally strong per Hz at every sample rate
    m_Colour.SetInput(0, m_Block.m_pNoise);
    m_Colour.SetOutput(0, m_Block.m_pNoise);
    m_Filter.SetInput(0, m_Block.m_pSum);
    m_Filter.SetOutput(0, m_Block.m_pSum);
    m_Filter.SetModulation(0, &m_fCutoff);
    m_Filter.SetQMode(2);
    m_Filter.StabilityMargin(0.65f);
    m_Filter.SetMode(CStateVarTV::kLowPass);
    Set({});
}

void CMurmurSynthBackplane::Set(TMurmurSynthSettings const& settings)
{
    m_Settings = settings;
    const TMurmurSynthSettings& s = m_Settings;
    CMurmurSynthVoice::TSettings voice = s.m_Voice;
    voice.m_bFree = s.m_fAnalog > 0.0f && !(s.m_bUnison && m_pSynth && !m_pSynth->DriftsApart()); // else in phase
    // With FM the two values form a ratio: 1 and 50 hundredths give 1.5, or 12 * log2(1.5) = 7.02
    // semitones. A ratio of 0 has no logarithm and becomes 36 semitones down, an eighth of the
    // frequency. Without FM, a detuning of 10 cents puts the oscillators 20 cents apart.
    if (s.m_bFM) {
        const float fRatio = 0.01f * s.m_fDetune + s.m_fSemitones;
        voice.m_fPitch1 = s.m_fOctave;
        voice.m_fPitch2 = s.m_fOctave + (fRatio > 0.0f ? 12.0f * std::log2(fRatio) : -36.0f);
    } else {
        voice.m_fPitch1 = s.m_fOctave - 0.01f * s.m_fDetune;
        voice.m_fPitch2 = s.m_fSemitones + 0.01f * s.m_fDetune;
    }
    for (auto& pVoice : m_apVoices)
        pVoice->Set(voice);
    // This comes after the voices have their new intervals, and the exchange stores the new mode
    // first, because Align reads both.
    if (std::exchange(m_Block.m_bFM, s.m_bFM) != s.m_bFM) // only while the output is faded out
        for (auto& pVoice : m_apVoices)
            pVoice->Align();
    m_Gain1.Set(s.m_bFM ? 1.0f : 1.0f - s.m_fMix);
    m_Gain2.Set(s.m_bFM ? 0.0f : s.m_fMix);
    m_Index.SetValue(s.m_fMix, false);
    m_NoiseLevel.Set(s.m_fNoiseLevel);
    m_Wave1.Set(float(s.m_Voice.m_lWave1));
    m_Wave2.Set(float(s.m_Voice.m_lWave2));
    m_Colour.SetParameter(s.m_fNoiseColour, 1.0f, 0.7f, CStateVarFilter::kHighPass);

    // The filter goes as far as it is stable at 48 kHz, and no further at higher rates
    const float d = 1.0f / s.m_fResonance,
                fHighest = 48000.0f / float(M_PI) * std::asin(0.325f * (2.0f - d + 0.207f * d * d));
    // The cutoff is logarithmic, from 20 Hz at 0 to 20 kHz at 1. With a resonance of 1, fHighest
    // is about 6160 Hz, so settings above log10(308) / 3 = 0.83 stay there.
    m_Cutoff.SetValue(std::min(s.m_fCutoff, std::log10(fHighest / 20.0f) / 3.0f), false);
    m_Filter.SetQ(s.m_fResonance);
    m_Lfo.SetRate(s.m_fLfoRate);
    m_Lfo.SetWave(s.m_lLfoWave);
}

void CMurmurSynthBackplane::Reset()
{
    for (size_t v = 0; v < m_apVoices.size(); ++v) {
        const float fPhase = 0.311f * float(v * v); // makes stacked voices as loud as unrelated ones
        m_apVoices[v]->Reset(fPhase - std::floor(fPhase));
    }
    m_Noise.Reset();
    m_Colour.Reset();
    m_Filter.Reset();
    m_Lfo.Reset();
    EndGlides();
    ResetGrid();
}

void CMurmurSynthBackplane::Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
{
    if (m_lNumVoicesInUse == 0) // nothing to glide from
        EndGlides();
    TGridBackplane::Start(lVoice, fTuning, fPitch, fVelocity, lMode);
}

void CMurmurSynthBackplane::EndGlides()
{
    m_Cutoff.Reset();
    m_Index.Reset();
    m_Gain1.Jump();
    m_Gain2.Jump();
    m_NoiseLevel.Jump();
    m_Wave1.Jump();
    m_Wave2.Jump();
}

void CMurmurSynthBackplane::Render()
{
    const long lFrames = m_ControlBlock.m_lControlBlockSize;
    m_Cutoff.Process();
    m_Index.Process();
    const float fLeast = CRouter::PitchAmount(m_Settings.m_fMinVibrato),
                fMost = CRouter::PitchAmount(m_Settings.m_fMaxVibrato);
    m_Block.m_fPitch = m_fBend + (fLeast + (fMost - fLeast) * m_fWheel) * m_Lfo.Next();
    m_Gain1.Next(lFrames).Write(m_Block.m_pGain1, lFrames);
    m_Gain2.Next(lFrames).Write(m_Block.m_pGain2, lFrames);
    // The voices already play the target wave, and this is how far the glide still is from it. On
    // the way from wave 10 to 20, a block that ends at 14 gives -6 / (kCount - 1); 0 means that it
    // has arrived.
    const auto away = [=](CGlide& wave, long lTarget) {
        return (wave.Next(lFrames).m_fTo - float(lTarget)) / float(MurmurWaves::kCount - 1);
    };
    m_Block.m_fAway1 = away(m_Wave1, m_Settings.m_Voice.m_lWave1);
    m_Block.m_fAway2 = away(m_Wave2, m_Settings.m_Voice.m_lWave2);
    const TRamp noise = m_NoiseLevel.Next(lFrames);
    if (noise.Is(0.0f)) {
        std::fill_n(m_Block.m_pNoise, lFrames, 0.0f);
    } else {
        m_Noise.Process();
        m_Colour.Process();
        noise.Scale(m_Block.m_pNoise, m_Block.m_pNoise, lFrames);
    }

    std::fill_n(m_Block.m_pSum, lFrames, 0.0f);
    for (size_t v = 0; v < m_apVoices.size(); ++v)
        if (m_abVoiceInUse[v])
            m_apVoices[v]->Process();
    // After the last voice has ended, the filter runs on for as long as it still has a signal.
    if (m_lNumVoicesInUse > 0 || m_Filter.GetSignal())
        m_Filter.Process();
    else
        m_Filter.Reset(); // the next note begins with its own cutoff
}

// The synthesizer

CMurmurSynth::CMurmurSynth(float fFs, CBasicFXHost* pHost, long lMaxFrames)
    : CSynth(fFs, 0, 1, pHost, lMaxFrames, 1.0f / fFs)
{
    m_lNumVoices = CMurmurSynthBackplane::kVoices;
    m_lShutdownBlocks = kFadeBlocks * CMurmurSynthBackplane::ControlBlockFor(fFs); // frames
    SetBackplane(new CMurmurSynthBackplane(m_ProcData));
    Set({});
    Reset();
}

void CMurmurSynth::Set(TMurmurSynthSettings const& s)
{
    m_fUnisonDetune = 4.0f * s.m_fAnalog;
    Backplane().Set(s);
    m_fTune = s.m_fTune;
    SetBendRange(s.m_fBendRange);
    // The members begin at -1, so the first call, from the constructor, gets past this. Later on a
    // new cutoff, say, ends here and leaves sounding notes alone; a new voice count, keyboard mode
    // or unison restarts them.
    if (s.m_lVoices == m_lVoices && s.m_eKeyboard == m_lKeyboard && s.m_bUnison == m_lUnisonSet)
        return;
    m_lVoices = s.m_lVoices;
    m_lKeyboard = s.m_eKeyboard;
    m_lUnisonSet = s.m_bUnison;
    const bool bPoly = s.m_eKeyboard == TMurmurSynthSettings::kPolyphonic;
    m_eKybdMode = bPoly ? kPoly : s.m_eKeyboard == TMurmurSynthSettings::kMonophonic ? kMono : kLegato;
    m_lPolyphony = bPoly ? std::clamp(s.m_lVoices, 1L, m_lNumVoices) : 1;
    // Unison puts two voices on each note of a chord. When one note plays at a time, it gets as
    // many as m_lVoices says, but at least two.
    m_lUnison = !s.m_bUnison ? 1 : bPoly ? 2 : std::max(s.m_lVoices, 2L);
    if (GetNumVoicesInUse() > 0)
        RestartVoices();
}
}
