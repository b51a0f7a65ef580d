/*
 * Makes the sound of a voice from two oscillators, each with a saw, a triangle and a pulse, and
 * from noise. Aim works for a single voice and control block: it writes pitches and widths to the
 * voice's lane and sets goals for the levels. RenderOscillators then runs the sounds for the whole
 * group, fading each from the level last heard to its goal, and adds them up for the filter. A
 * sound at level 0 in all voices is not run, so each voice counts phases itself to bring a wave
 * back in place.
 */
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/NoiseGen.h"
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// Numbers of the analog voice's parameters. Behind a modulated value stand two depths: how much the second envelope and
// the LFO move it.
enum EAnalogParam : int {
    // Oscillator B repeats the places of A, 9 further on: its pulse width is 6 + 9 = 15, with the
    // depths at 16 and 17.
    kPitch, kSaw = 3, kTriangle, kPulse, kWidth, kOscillator = 9, // distance to the second oscillator's numbers
    kDetune = 18, kNoise, kColour, kCutoff, kResonance = 24, kEnvelope1 = 27, kEnvelope2 = 33, kLfo = 39, kGlide = 42,
    kNumAnalogParams
};
} // namespace

std::vector<TVoiceParameter> AnalogParameters()
{
    std::vector<TVoiceParameter> v(kNumAnalogParams);
    for (int o = 0; o < 2; ++o) {
        const std::string sLetter = o ? "B" : "A", sGroup = "Oscillator " + sLetter;
        static constexpr struct
        {
            char const *m_pKey, *m_pName;
        } kNames[kOscillator] = {
            { "PitchBase", "Pitch Base" },
            { "PitchModEnv2", "Pitch Mod Env2" },
            { "PitchModLfo1", "Pitch Mod Lfo1" },
            { "SawLevel", "Saw Level" },
            { "TriLevel", "Tri Level" },
            { "PulseLevel", "Pulse Level" },
            { "PulseWidthBase", "Pulse Width Base" },
            { "PulseWidthModEnv2", "Pulse Width Mod Env2" },
            { "PulseWidthModLfo1", "Pulse Width Mod Lfo1" },
        };
        for (int i = 0; i < kOscillator; ++i)
            v[kOscillator * o + i] = { "eParaOsc" + sLetter + kNames[i].m_pKey,
                                       "Osc " + sLetter + " " + kNames[i].m_pName, sGroup };
    }
    v[kDetune] = { "eParaOscABDetune", "Osc A/B Detune", "Oscillators" };
    v[kNoise] = { "eParaNoiseLevel", "Noise Level", "Oscillators" };
    v[kColour] = { "eParaNoiseColor", "Noise Color", "Oscillators" };
    v[kCutoff] = { "eParaFilterCutoffBase", "Filter Cutoff Base", "Filter" };
    v[kCutoff + 1] = { "eParaFilterCutoffModEnv2", "Filter Cutoff ModEnv2", "Filter" };
    v[kCutoff + 2] = { "eParaFilterCutoffModLfo1", "Filter Cutoff ModLfo1", "Filter" };
    v[kResonance] = { "eParaFilterResonanceBase", "Filter Resonance Base", "Filter" };
    NameEnvelope(v, kEnvelope1, 1);
    NameEnvelope(v, kEnvelope2, 2);
    NameLfo(v, kLfo, 1);
    v[kGlide] = { "eParaGlideTime", "Glide Time", "Glide", true };
    return v;
}

namespace {
// Sound i belongs to oscillator i / 3 and wave i % 3, so 4 is the triangle of B; 6 is the noise.
class CZadivavavOvezaVoiceAnalog final : public CZadivavavOvezaVoiceBase
{
public:
    CZadivavavOvezaVoiceAnalog(CProcData& procData, CAttributeLanes& lanes, float const* pParameters)
        : CZadivavavOvezaVoiceBase(procData, lanes, pParameters),
          m_Lfo(procData, false), m_aOscs{ CBlitOsc(procData), CBlitOsc(procData), CBlitOsc(procData),
                                           CBlitOsc(procData), CBlitOsc(procData), CBlitOsc(procData) },
          m_Noise(procData)
    {
        UseEnvelope(0, kEnvelope1);
        UseEnvelope(1, kEnvelope2);
        SetUpLfo(m_Lfo, &m_fLfo1, kLfo, &m_fRate);
        m_iGlide = kGlide;
        for (int i = 0; i < kOscs; ++i) {
            static constexpr CBlitOsc::EWaveform kWaves[] = { CBlitOsc::kSaw, CBlitOsc::kTriangle, CBlitOsc::kPulse };
            m_aOscs[i].SetWaveform(kWaves[i % 3]);
            // The three waves of an oscillator share their pitch and step lanes, which is why Aim
            // asks just the first of them for a step.
            m_aOscs[i].SetStepBuffer(lanes.Control(kSteps + i / 3));
            m_aOscs[i].SetModulation(0, lanes.Control(kPitches + i / 3));
            m_aOscs[i].SetModulation(1, i % 3 == 2 ? lanes.Control(kWidths + i / 3) : nullptr);
            m_aOscs[i].SetOutput(0, lanes.Sound(CAttributeLanes::kFirstOwnSound + i));
        }
        m_Noise.SetOutput(0, lanes.Sound(CAttributeLanes::kFirstOwnSound + kOscs));
        m_Noise.SetModulation(0, lanes.Control(kNoiseColour));
    }

private:
    static constexpr int kOscs = 6, kSounds = kOscs + 1; // the noise is the last one
    // These take control lanes 4 to 10, below the lanes' kControls. The seven sounds take sound
    // lanes 3 to 9, which uses up the ten there are.
    static constexpr long kPitches = CAttributeLanes::kFirstOwnControl, kWidths = kPitches + 2, kSteps = kWidths + 2,
                          kNoiseColour = kSteps + 2;

    void ResetOscillators() override
    {
        m_Lfo.Reset();
        std::fill_n(m_afHeard, kSounds, 0.0f);
        m_adPhases[0] = m_adPhases[1] = 0.0;
    }
    void StartOscillators() override
    {
        m_Lfo.Start();
        // The pitches are not known until Aim, so aligning waits for it. A voice that still sounds
        // keeps its phases, as a jump would click.
        m_bAligns = m_bFromSilence;
    }

    float Modulated(int iFirst) const
    {
        return Value(iFirst) + Value(iFirst + 1) * m_afEnvelope[1] + Value(iFirst + 2) * m_fLfo1;
    }

    void Aim() override
    {
        // The LFO reads m_fRate through a pointer, and Modulated needs its new output, so both
        // lines come before the loop.
        m_fRate = LfoRate(Value(kLfo));
        m_Lfo.Process();
        for (int o = 0; o < 2; ++o) {
            // A modulated value of 1 is 24 semitones. Detune 1 moves A down and B up by a quarter,
            // half a semitone in all.
            const float fPitch =
                m_fPitch + 24.0f * Modulated(kPitch + kOscillator * o) + (o ? 0.25f : -0.25f) * Value(kDetune);
            Put(kPitches + o, fPitch);
            // Put comes first, as the oscillator takes its pitch from that lane. The NAN start
            // values differ from any pitch, so the first block sets the step too.
            if (std::exchange(m_afPitches[o], fPitch) != fPitch)
                m_adSteps[o] = double(m_aOscs[3 * o].Step(m_lLane)) * double(m_ProcData.m_lFrames);
            Put(kWidths + o, Modulated(kWidth + kOscillator * o));
        }
        Put(kNoiseColour, 2.0f * Value(kColour) - 1.0f);
        for (int i = 0; i < kOscs; ++i)
            m_afLevels[i] = Value(kSaw + i % 3 + kOscillator * (i / 3));
        m_afLevels[kOscs] = Value(kNoise);
        if (std::exchange(m_bAligns, false))
            Align();
        for (int o = 0; o < 2; ++o)
            RunOn(o);
        m_fCutoff = std::clamp(Modulated(kCutoff), 0.0f, 1.0f);
        m_fResonance = Value(kResonance);
    }

    // Waves that all jump in the same frame are too bright, so each has a place of its own
    void SetPhase(int i, double dPhase)
    {
        static constexpr double kOwn[kOscs] = { 0.0, 0.035, 0.015, 0.011, 0.005, 0.045 };
        dPhase += kOwn[i];
        // The triangle of A at 0.98 gets 0.98 + 0.035 = 1.015, which wraps to 0.015.
        m_aOscs[i].OnSetPhase(float(dPhase - std::floor(dPhase)));
    }

    // Puts the oscillators in phase as a note starts: after the second one was detuned for a while, the old sound is
    // back
    void Align()
    {
        const float fInterval = m_afPitches[1] - m_afPitches[0];
        if (std::abs(fInterval - std::round(fInterval)) > 0.001f)
            return; // they beat anyway
        // An octave gives a ratio of 2, so A at 0.3 puts B at 0.6, as if both had left 0 together.
        // A at 0.7 gives 1.4, which SetPhase and RunOn wrap.
        m_adPhases[1] = std::exp2(double(fInterval) / 12.0) * m_adPhases[0];
        for (int i = 3; i < kOscs; ++i)
            SetPhase(i, m_adPhases[1]);
    }

    // A wave rests while its level is 0, and comes back where its oscillator is in the cycle by then
    void RunOn(int o)
    {
        double& dPhase = m_adPhases[o];
        // m_afHeard still holds the last block's levels here. The phase is that of the block's
        // start, so it must be used before the step is added.
        for (int i = 3 * o; i < 3 * o + 3; ++i)
            if (m_afHeard[i] == 0.0f && m_afLevels[i] != 0.0f)
                SetPhase(i, dPhase);
        dPhase += m_adSteps[o];
        dPhase -= std::floor(dPhase);
    }

    void RenderOscillators(TGroup const& group) override
    {
        const auto analog = [](CZadivavavOvezaVoiceBase& voice) -> CZadivavavOvezaVoiceAnalog& {
            return static_cast<CZadivavavOvezaVoiceAnalog&>(voice);
        };
        const long lFrames = 4 * m_ProcData.m_lFrames;
        float* const pVoice = m_Lanes.Sound(CAttributeLanes::kVoice);
        // The sounds are added up in this lane, and the filter left its last output in it.
        std::fill_n(pVoice, lFrames, 0.0f);
        for (int i = 0; i < kSounds; ++i) {
            TFloat4 gain = {}, to = {};
            for (long k = 0; k < group.m_lCount; ++k) {
                CZadivavavOvezaVoiceAnalog& voice = analog(*group.m_apVoices[k]);
                to[k] = voice.m_afLevels[i];
                gain[k] = std::exchange(voice.m_afHeard[i], voice.m_afLevels[i]);
            }
            // A sound fading to 0 still has a gain, so it runs for one more block.
            if (Sum4(gain + to) == 0.0f)
                continue; // silent in all voices
            group.Run([=](CZadivavavOvezaVoiceBase& voice) -> ICGen& {
                return i < kOscs ? static_cast<ICGen&>(analog(voice).m_aOscs[i]) : analog(voice).m_Noise;
            });
            // lFrames / 4 is the number of frames: over 64 of them, a rise from 0 to 0.64 adds
            // 0.01 a frame. The step is added before the gain is used, so the last frame reaches
            // the goal.
            const TFloat4 step = (to - gain) * (4.0f / float(lFrames));
            float const* const pSound = m_Lanes.Sound(CAttributeLanes::kFirstOwnSound + i);
            for (long l = 0; l < lFrames; l += 4) {
                gain += step;
                Store4(pVoice + l, Load4(pVoice + l) + gain * Load4(pSound + l));
            }
        }
    }

    CPolyLfo m_Lfo;
    CBlitOsc m_aOscs[kOscs];
    CNoiseGen m_Noise;
    double m_adPhases[2] = {}, m_adSteps[2] = {}; // of the oscillators, in cycles; cycles per control block
    float m_afPitches[2] = { NAN, NAN };          // pitches that the steps belong to
    bool m_bAligns = false;                       // a note starts from silence
    float m_fRate = 0.0f;
    float m_afLevels[kSounds] = {}, m_afHeard[kSounds] = {}; // of the sounds: goals, and where they are
};
} // namespace

// The voice keeps references to procData and lanes and the pointer to the parameters, so all three
// must outlive it.
std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceAnalog(CProcData& procData, CAttributeLanes& lanes,
                                                          float const* pParameters)
{
    return std::make_unique<CZadivavavOvezaVoiceAnalog>(procData, lanes, pParameters);
}
}
