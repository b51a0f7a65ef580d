/*
 * Names the parameters of the FM voice and turns their current values into control signals for one
 * oscillator per voice. The numbers in the enum tie both halves together: the table is filled by
 * them and the voice reads its values by them. Aim() first runs the LFOs, then adds envelopes and
 * LFOs to the base values and puts the results into control lanes. The constructor has connected
 * the oscillator to these lanes, so rendering needs no further copying of parameters.
 */
#include "dsp/oscillators/FFMOsc.h"
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
// Numbers of the FM voice's parameters. A modulated value has its base there, and five depths behind it: how much the
// three envelopes and the two LFOs move it.
enum EFFMParam : int {
    kPitch = 0,                                         // only the depths
    // Each group takes six numbers. With kFormant = 12, the base is 12 and its depths are 13 to
    // 17, in the order Env1, Env2, Env3, Lfo1, Lfo2. Envelopes take six numbers each as well (102,
    // 108, 114), LFOs three.
    kInharmonicity = 6, kFormant = 12, kFMAtoA = 18, kFMAtoB = 24, kFMBtoA = 30, kFMBtoB = 36, kMix = 42, kLevel = 48,
    kAsymmetryA = 54, kSaturationA = 60, kWarpA = 66, kAsymmetryB = 72, kSaturationB = 78, kWarpB = 84, kCutoff = 90,
    kResonance = 96, kEnvelopes = 102, kLfo1 = 120, kLfo2 = 123, kGlide = 126, kNumFFMParams
};
} // namespace

std::vector<TVoiceParameter> FFMParameters()
{
    struct TGroup
    {
        int m_iFirst;
        char const *m_pKey, *m_pName, *m_pGroup;
    };
    static constexpr TGroup kGroups[] = {
        { kPitch, "Pitch", "Pitch", "Pitch" },
        { kInharmonicity, "Inharmonicity", "Inharmonicity", "Inharmonicity" },
        { kFormant, "FormantPosition", "Formant Pos", "Formant Position" },
        { kFMAtoA, "ModulationAtoA", "FM Mod A to A", "FM Mod A to A" },
        { kFMAtoB, "ModulationAtoB", "FM Mod A to B", "FM Mod A to B" },
        { kFMBtoA, "ModulationBtoA", "FM Mod B to A", "FM Mod B to A" },
        { kFMBtoB, "ModulationBtoB", "FM Mod B to B", "FM Mod B to B" },
        { kMix, "OutputMixAB", "Output Mix AB", "Output Mix AB" },
        { kAsymmetryA, "WaveAAsymmetry", "Wave A Asym", "Wave A Asymmetry" },
        { kSaturationA, "WaveASaturation", "Wave A Sat", "Wave A Saturation" },
        { kWarpA, "WaveAWarp", "Wave A Warp", "Wave A Warp" },
        { kAsymmetryB, "WaveBAsymmetry", "Wave B Asym", "Wave B Asymmetry" },
        { kSaturationB, "WaveBSaturation", "Wave B Sat", "Wave B Saturation" },
        { kWarpB, "WaveBWarp", "Wave B Warp", "Wave B Warp" },
        { kCutoff, "FilterCutoff", "Filter Cutoff", "Filter Cutoff" },
        { kResonance, "FilterResonance", "Filter Resonance", "Filter Resonance" },
    };
    // Sized in advance because the entries are set by number, not in order. Slot 0 (pitch has no
    // base) and 49 to 53 (the level has no depths) get no name here.
    std::vector<TVoiceParameter> v(kNumFFMParams);
    for (TGroup const& group : kGroups) {
        static constexpr char const* kSources[] = { "Env1", "Env2", "Env3", "Lfo1", "Lfo2" };
        // The two filter groups come last and leave out the space after "Mod": "Filter Cutoff
        // ModEnv1", but "Formant Pos Mod Env1".
        const std::string sKey = std::string("ePara") + group.m_pKey, sName = group.m_pName,
                          sMod = group.m_iFirst >= kCutoff ? " Mod" : " Mod ";
        if (group.m_iFirst != kPitch)
            v[group.m_iFirst] = { sKey + "Base", sName + " Base", group.m_pGroup };
        // For kFormant and i = 3 this fills slot 12 + 1 + 3 = 16 with the key
        // "eParaFormantPositionModLfo1". The order of kSources must stay the one in which Moved()
        // reads the depths.
        for (size_t i = 0; i < 5; ++i)
            v[size_t(group.m_iFirst) + 1 + i] = { sKey + "Mod" + kSources[i], sName + sMod + kSources[i],
                                                  group.m_pGroup };
    }
    v[kLevel] = { "eParaOutputLevelBase", "Output Level Base", "Output Level" };
    for (int e = 0; e < 3; ++e)
        NameEnvelope(v, kEnvelopes + 6 * e, e + 1);
    NameLfo(v, kLfo1, 1);
    NameLfo(v, kLfo2, 2);
    v[kGlide] = { "eParaGlideTime", "Glide Time", "Glide", true };
    return v;
}

namespace {
class CZadivavavOvezaVoiceFFM final : public CZadivavavOvezaVoiceBase
{
public:
    CZadivavavOvezaVoiceFFM(CProcData& procData, CAttributeLanes& lanes, float const* pParameters)
        : CZadivavavOvezaVoiceBase(procData, lanes, pParameters), m_Lfo1(procData, false), m_Lfo2(procData, false),
          m_Osc(procData)
    {
        // The leading :: looks the name up outside the class, past members of the same name.
        for (int e = 0; e < 3; ++e)
            UseEnvelope(e, ::kEnvelopes + 6 * e);
        SetUpLfo(m_Lfo1, &m_fLfo1, ::kLfo1, m_afRate);
        SetUpLfo(m_Lfo2, &m_fLfo2, ::kLfo2, m_afRate + 1);
        m_iGlide = ::kGlide;
        m_Osc.SetStartPhase(0.0f); // because inharmonic waves have drifted apart
        m_Osc.SetOutput(0, lanes.Sound(CAttributeLanes::kVoice));
        m_Osc.SetStepBuffer(lanes.Control(kStep));
        // Target 0 takes the pitch lane that the lanes already have. So its place among the
        // voice's own lanes, kStep + 0, is left for the step buffer, and the loop begins at 1.
        m_Osc.SetModulation(0, lanes.Control(CAttributeLanes::kPitch));
        for (int i = 1; i < CFFMOsc::kNumTargets; ++i)
            m_Osc.SetModulation(i, lanes.Control(kStep + i));
    }

private:
    static constexpr long kStep = CAttributeLanes::kFirstOwnControl; // the oscillator's targets stand behind it
    // The last lane in use is kStep + kNumTargets - 1, which must still be below kControls.
    static_assert(kStep + CFFMOsc::kNumTargets <= long(CAttributeLanes::kControls));

    void ResetOscillators() override
    {
        m_Lfo1.Reset();
        m_Lfo2.Reset();
        m_Osc.Reset();
    }
    void StartOscillators() override
    {
        // If the voice was still sounding, the oscillator runs on instead of starting anew, while
        // the LFOs start with each call.
        if (m_bFromSilence)
            m_Osc.Start();
        m_Lfo1.Start();
        m_Lfo2.Start();
    }

    // Skips the base at iFirst itself, so it also serves kPitch, which has none. A depth of 40
    // with its envelope at 0.5 adds 20; negative depths subtract.
    float Moved(int iFirst) const // sum of all modulations
    {
        return Value(iFirst + 1) * m_afEnvelope[0] + Value(iFirst + 2) * m_afEnvelope[1] +
               Value(iFirst + 3) * m_afEnvelope[2] + Value(iFirst + 4) * m_fLfo1 + Value(iFirst + 5) * m_fLfo2;
    }

    void Aim() override
    {
        struct TTarget
        {
            CFFMOsc::TModTargets m_eTarget;
            int m_iFirst;
            float m_fScale;
        };
        // Each row names both its target and its parameter group, so the order of the rows doesn't
        // matter. The warps are passed on with the opposite sign.
        static constexpr TTarget kTargets[] = {
            { CFFMOsc::kFormant, kFormant, 1.0f },         { CFFMOsc::kInharmonicity, kInharmonicity, 1.0f },
            { CFFMOsc::kAsymmetryA, kAsymmetryA, 1.0f },   { CFFMOsc::kSaturationA, kSaturationA, 1.0f },
            { CFFMOsc::kWarpA, kWarpA, -1.0f },            { CFFMOsc::kAsymmetryB, kAsymmetryB, 1.0f },
            { CFFMOsc::kSaturationB, kSaturationB, 1.0f }, { CFFMOsc::kWarpB, kWarpB, -1.0f },
            { CFFMOsc::kFMAtoA, kFMAtoA, 1.0f },           { CFFMOsc::kFMAtoB, kFMAtoB, 1.0f },
            { CFFMOsc::kFMBtoB, kFMBtoB, 1.0f },           { CFFMOsc::kFMBtoA, kFMBtoA, 1.0f },
            { CFFMOsc::kMix, kMix, 1.0f },
        };
        // The LFOs were given the addresses of these rates, so they are set before Process().
        // Moved() comes after it, to use the LFO values of this step.
        m_afRate[0] = LfoRate(Value(::kLfo1));
        m_afRate[1] = LfoRate(Value(::kLfo2));
        m_Lfo1.Process();
        m_Lfo2.Process();
        // Adds to the pitch that is already there, so m_fPitch must be set anew before each call.
        // A sum of 0.5 raises it by 6.
        m_fPitch += 12.0f * Moved(kPitch);
        // Clamps before scaling: a base of 90 moved by 30 gives 100, and for a warp then -100.
        for (TTarget const& target : kTargets)
            Put(kStep + target.m_eTarget,
                target.m_fScale * std::clamp(Value(target.m_iFirst) + Moved(target.m_iFirst), 0.0f, 100.0f));
        m_fCutoff = std::clamp(Value(kCutoff) + Moved(kCutoff), 0.0f, 1.0f);
        m_fResonance = std::clamp(Value(kResonance) + Moved(kResonance), 0.0f, 1.0f);
        m_fLevel = Value(kLevel);
    }

    void RenderOscillators(TGroup const& group) override
    {
        // The cast isn't checked, so a group may hold voices of this class only.
        group.Run([](CZadivavavOvezaVoiceBase& voice) -> ICGen& {
            return static_cast<CZadivavavOvezaVoiceFFM&>(voice).m_Osc;
        });
    }

    CPolyLfo m_Lfo1, m_Lfo2;
    CFFMOsc m_Osc;
    // The LFO code holds the addresses of these members, so a voice must stay where it was built.
    float m_fLfo2 = 0.0f, m_afRate[2] = {};
};
} // namespace

std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceFFM(CProcData& procData, CAttributeLanes& lanes,
                                                       float const* pParameters)
{
    return std::make_unique<CZadivavavOvezaVoiceFFM>(procData, lanes, pParameters);
}
}
