#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/NoiseGen.h"
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include <algorithm>

// Numbers of the analog voice's parameters. Behind a modulated value stand two depths: how much the second envelope and
// the LFO move it.
enum EAnalogParam : int {
    kPitch, kSaw = 3, kTriangle, kPulse, kWidth, kOscillator = 9, // the second one's numbers are so much higher
    kDetune = 18, kNoise, kColour, kCutoff, kResonance = 24, kEnvelope1 = 27, kEnvelope2 = 33, kLfo = 39, kGlide = 42,
    kNumAnalogParams
};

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
            v[size_t(kOscillator * o + i)] = { "eParaOsc" + sLetter + kNames[i].m_pKey,
                                               "Osc " + sLetter + " " + kNames[i].m_pName, sGroup };
    }
    v[kDetune] = { "eParaOscABDetune", "Osc A/B Detune", "Oscillators" };
    v[kNoise] = { "eParaNoiseLevel", "Noise Level", "Oscillators" };
    v[kColour] = { "eParaNoiseColor", "Noise Color", "Oscillators" };
    v[kCutoff] = { "eParaFilterCutoffBase", "Filter Cutoff Base", "Filter" };
    v[kCutoff + 1] = { "eParaFilterCutoffModEnv2", "Filter Cutoff ModEnv2", "Filter" };
    v[kCutoff + 2] = { "eParaFilterCutoffModLfo1", "Filter Cutoff ModLfo1", "Filter" };
    v[kResonance] = { "eParaFilterResonanceBase", "Filter Resonance Base", "Filter" };
    for (int e = 0; e < 2; ++e) {
        const std::string sNumber = std::to_string(e + 1), sGroup = "Envelope " + sNumber + (e ? "" : " (Amplitude)");
        static constexpr struct
        {
            int m_iOffset;
            char const* m_pName;
        } kStages[] = { { 0, "Attack" }, { 1, "Decay" }, { 4, "Sustain" }, { 5, "Release" } };
        for (auto const& stage : kStages)
            v[size_t((e ? kEnvelope2 : kEnvelope1) + stage.m_iOffset)] = {
                "eParaEnv" + sNumber + stage.m_pName, "Env " + sNumber + (e ? " " : " (Ampl) ") + stage.m_pName, sGroup
            };
    }
    v[kLfo] = { "eParaLfo1Rate", "Lfo 1 Rate", "Lfo 1" };
    v[kLfo + 1] = { "eParaLfo1Curve", "Lfo 1 Curve", "Lfo 1" };
    v[kLfo + 2] = { "eParaLfo1Asymmetry", "Lfo 1 Asymmetry", "Lfo 1" };
    v[kGlide] = { "eParaGlideTime", "Glide Time", "Glide" };
    return v;
}

class CZadivavavOvezaVoiceAnalog final : public CZadivavavOvezaVoiceBase
{
public:
    CZadivavavOvezaVoiceAnalog(CProcData& procData, float const* pParameters, long lOutputs)
        : CZadivavavOvezaVoiceBase(procData, pParameters, lOutputs),
          m_Lfo(procData, false), m_aOscs{ CBlitOsc(procData), CBlitOsc(procData), CBlitOsc(procData),
                                           CBlitOsc(procData), CBlitOsc(procData), CBlitOsc(procData) },
          m_Noise(procData), m_Mixer(procData, kSounds, 1, nullptr), m_vSounds(size_t(kSounds * procData.m_lMaxFrames))
    {
        UseEnvelope(0, { kEnvelope1, kEnvelope1 + 1, kEnvelope1 + 4, kEnvelope1 + 5 });
        for (int e = 1; e < 3; ++e) // the third does nothing here
            UseEnvelope(e, { kEnvelope2, kEnvelope2 + 1, kEnvelope2 + 4, kEnvelope2 + 5 });
        SetUpLfo(m_Lfo, &m_fLfo1, kLfo, &m_fRate);
        m_iGlide = kGlide;
        const auto Sound = [&](long i) { return m_vSounds.data() + i * procData.m_lMaxFrames; };
        for (int i = 0; i < kOscs; ++i) {
            static constexpr CBlitOsc::EWaveform kWaves[] = { CBlitOsc::kSaw, CBlitOsc::kTriangle, CBlitOsc::kPulse };
            m_aOscs[i].SetWaveform(kWaves[i % 3]);
            m_aOscs[i].SetModulation(0, m_afPitch + i / 3);
            m_aOscs[i].SetModulation(1, i % 3 == 2 ? m_afWidth + i / 3 : nullptr);
            m_aOscs[i].SetOutput(0, Sound(i));
        }
        m_Noise.SetOutput(0, Sound(kOscs));
        m_Noise.SetModulation(0, &m_fColour);
        for (long i = 0; i < kSounds; ++i) {
            const int iLevel = i == kOscs ? int(kNoise) : kSaw + int(i % 3) + kOscillator * int(i / 3);
            m_Mixer.SetInput(i, Sound(i));
            m_Mixer.SetLevelModOffset(i, 0.0f);
            m_Mixer.SetModulation(i, 0, const_cast<float*>(pParameters + iLevel));
        }
        m_Mixer.SetOutput(0, m_vAudio.data());
        m_Mixer.SetImposeLevel(0.0f);
    }

private:
    static constexpr int kOscs = 6, kSounds = kOscs + 1; // the noise is the last one

    void ResetOscillators() override
    {
        m_Lfo.Reset();
        for (CBlitOsc& osc : m_aOscs)
            osc.Reset();
        m_Mixer.Reset();
    }
    void StartOscillators() override { m_Lfo.Start(); }

    float Modulated(int iFirst) const
    {
        return Value(iFirst) + Value(iFirst + 1) * m_afEnvelope[1] + Value(iFirst + 2) * m_fLfo1;
    }

    void Render() override
    {
        m_fRate = LfoRate(Value(kLfo));
        m_Lfo.Process();
        for (int o = 0; o < 2; ++o) {
            m_afPitch[o] =
                m_fPitch + 24.0f * Modulated(kPitch + kOscillator * o) + (o ? 0.25f : -0.25f) * Value(kDetune);
            m_afWidth[o] = Modulated(kWidth + kOscillator * o);
        }
        m_fCutoff = std::clamp(Modulated(kCutoff), 0.0f, 1.0f);
        m_fResonance = Value(kResonance);
        m_fColour = 2.0f * Value(kColour) - 1.0f;
        for (CBlitOsc& osc : m_aOscs)
            osc.Process();
        m_Noise.Process();
        m_Mixer.Process();
    }

    CPolyLfo m_Lfo;
    CBlitOsc m_aOscs[kOscs];
    CNoiseGen m_Noise;
    CMixer m_Mixer;
    CAlignedBuffer<float> m_vSounds;
    float m_fRate = 0.0f, m_fColour = 0.0f, m_afPitch[2] = {}, m_afWidth[2] = {};
};

std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceAnalog(CProcData& procData, float const* pParameters, long lOutputs)
{
    return std::make_unique<CZadivavavOvezaVoiceAnalog>(procData, pParameters, lOutputs);
}
