/*
 * Puts CVela2 behind the plug-in interface, so that tests can play the engine by itself. OnSetup
 * builds the engine for the current rate and outputs, registers the parameters and then sets them
 * to their defaults. From then on parameter changes, audio and MIDI go straight to the engine, so
 * OnSetup has to come before any of them. SetStartSound then turns the neutral defaults into a
 * fuller sound by setting parameters like any other user of the plug-in.
 */
#pragma once
#include "../Player.h"
#include "instruments/vela2/Vela2.h"
#include "instruments/vela2/Vela2Params.h"

// Just enough of a plug-in to play the engine: every parameter on a plain scale, and a sound to start with
class CEngineShell final : public CPlugInShell
{
public:
    // With bMenus the target, source and via of a route become menus instead of linear parameters.
    // OnSetup reads the flag, so it has to be known this early.
    explicit CEngineShell(bool bMenus = false) : CPlugInShell("Engine", nullptr, nullptr, 0), m_bMenus(bMenus) {}

    tIOConfig const* const* GetIOConfigList() const override
    {
        // Static, because the caller gets bare pointers to them. The null pointer ends the list.
        static constexpr tIOConfig kStereo = { 8, 2, { kBusNone, kBusMono }, 1, { kBusStereo } },
                                   kSurround = { 27, 2, { kBusNone, kBusMono }, 1, { kBus51 } };
        static constexpr tIOConfig const* kList[] = { &kStereo, &kSurround, nullptr };
        return kList;
    }
    DrvPlugInType GetPlugInType() const override { return kPlugInInstrument; }
    // A plain number, not counted from the tables in OnSetup, so it has to be kept in step with
    // them by hand.
    long GetNumControllers() const override { return 318; }
    long GetNumUsedVoices() override { return m_pSynth->GetNumVoicesInUse(); }
    long GetMaxNumUsedVoices(bool b) override { return m_pSynth->GetMaxNumVoicesInUse(b); }

    long OnSetup() override
    {
        using namespace Vela2Param;
        // Comes first, since the handlers below use the engine without asking whether it is there,
        // and setting the defaults may call them. More than two outputs mean 5.1. A repeated setup
        // destroys the former engine once the new one is built.
        m_pSynth = std::make_unique<CVela2>(GetSampleRate(), 1L, NumOutputChannels(), this,
                                            NumOutputChannels() > 2 ? kBus51 : kBusStereo, 512L, 32L);
        // One row gives the same range to the parameters from m_lFirst to m_lLast, both included.
        struct TRange
        {
            long m_lFirst, m_lLast;
            float m_fMin, m_fMax;
            long m_lSteps;
            float m_fPreset;
        };
        // Rows with two different names rely on the order of the parameter numbers: one that is
        // inserted between them gets their range too. The steps set the resolution, such as 134 /
        // 13400 = 0.01 for kLfo2Rate. The presets of kOscX and kOscY are the centre of the
        // triangle with the corners (0, 0.577), (1, 0) and (1, 1.1547), equally far from all
        // three.
        static constexpr TRange kRanges[] = {
            { kVoices, kVoices, 1, 32, 31, 8 },
            { kTune, kTune, -50, 50, 100, 0 },
            { kAnalog, kAnalog, 0, 1, 100, 0 },
            { kFilterReset, kOscStart, 0, 2, 2, 0 },
            { kBendUp, kBendUp, 0, 36, 36, 2 },
            { kGlide, kGlide, 0, 5000, 5000, 0 },
            { kKeyboardMode, kBeatDetune, 0, 4, 4, 0 },
            { kOscX, kOscX, 0, 1, 200, 0.66667f },
            { kOscY, kOscY, 0, 1.1547f, 200, 0.57735f },
            { kDrive, kFilterRouting, 0, 1, 100, 0 },
            { kFilterBlend, kFilterBlend, -1, 1, 200, -1 },
            { kFilter1Mode, kFilter1Mode, 0, 4, 4, 0 },
            { kCutoff1, kCutoff1, 0, 1, 500, 0.5f },
            { kResonance1, kResonance1, 0, 1, 100, 0 },
            { kFilter2Mode, kFilter2Mode, 0, 2, 2, 2 },
            { kFatness, kFatness, 0, 1, 1, 0 },
            { kCutoff2, kCutoff2, 0, 1, 500, 0.5f },
            { kResonance2, kSineLevel, 0, 1, 100, 0 },
            { kVolume, kVolume, -84, 6, 90, 0 },
            { kLfo1Wave, kLfo1Wave, 0, 6, 6, 0 },
            { kLfo1Rate, kLfo1Rate, 0, 100, 10000, 6 },
            { kLfo1Delay, kLfo1Delay, -10000, 10000, 20000, 0 },
            { kLfo2Wave, kLfo2Wave, 0, 6, 6, 0 },
            { kLfo2Rate, kLfo2Rate, -34, 100, 13400, 6 },
            { kEnv1Mode, kEnv1Trigger, 0, 2, 2, 0 },
            { kEnv1AttackSoft, kEnv1Attack, 0, 10000, 10000, 1 },
            { kEnv1Decay, kEnv1Decay, 0, 10000, 10000, 100 },
            { kFilterActivity, kDistType, 0, 1, 1, 0 },
            { kDistGain, kDistGain, 0, 20, 100, 0 },
            { kDistTone, kDistTone, 2000, 20000, 100, 6000 },
            { kModType, kModType, 0, 2, 2, 0 },
            { kModRate, kModRate, 0, 10, 100, 0.7f },
            { kModIntensity, kModIntensity, 0, 100, 100, 0 },
            { kPadX, kPadY, -1, 1, 200, 0 },
            { kPadXTarget, kPadXTarget, 0, 41, 41, 0 },
            { kPadXAmount, kPadXAmount, -1, 1, 200, 0 },
            { kPadYTarget, kPadYTarget, 0, 41, 41, 0 },
            { kPadYAmount, kPadYAmount, -1, 1, 200, 0 },
            { kTimeScale, kTimeScale, 10, 1000, 990, 100 },
            { kTime, kLoopSmooth, 0, 10000, 10000, 500 },
            { kLoopRate, kLoopRate, -34, 20, 5400, 0 },
            { kSelectPoint, kSelectPoint, 0, 15, 15, 1 },
            { kPointSolo, kPointSolo, 0, 1, 1, 1 },
            { kEndSeg, kEndSeg, 2, 15, 13, 2 },
            { kSustainSeg, kSustainSeg, 0, 15, 15, 1 },
            { kStopMode, kLoopMode, 0, 3, 3, 0 },
            { kLoopCount, kFixTimeScale, 0, 15, 15, 0 },
            { kVectorMode, kVectorMode, 0, 3, 3, 3 },
            { kRandomize, kRandomize, 0, 1, 1, 0 },
            { kRandomIntensity, kRandomIntensity, 1, 100, 99, 1 },
            { kRandomGroup, kRandomGroup, 0, 17, 17, 0 },
            { kDisplay, kDisplay, 0, 1, 1, 0 },
            { kRouteBypass, kBendDown - 1, 0, 1, 1, 0 },
            { kBendDown, kBendDown, -1, 36, 37, -1 },
            { kVectorCurve, kVectorCurve, -1, 1, 20, 0 },
            { kCtrlA, kCtrlF, -1, 127, 128, -1 },
            { kSurroundRange, kSurroundRange, 0, 360, 72, 120 },
            { kSurroundDiversity, kSurroundDiversity, 0, 1, 100, 0.3f },
            { kLegacySurround, kLegacySurround, 0, 1, 1, 0 },
            { kMidiMonoMode, kMidiMonoMode, -1, 15, 16, -1 },
            { kMonoModeBendRange, kMonoModeBendRange, 0, 96, 96, 48 },
        };
        // Name, unit and format are the same for whatever comes this way, as the engine gets
        // nothing but numbers and values.
        const auto add = [this](long l, float fMin, float fMax, long lSteps, float fPreset) {
            AddControllers(std::array{
                TParamRow{ int(l), EParamKind::Linear, "P", "P", "", fMin, fMax, int(lSteps), fPreset, "%.3f" } });
        };
        for (TRange const& r : kRanges)
            for (long l = r.m_lFirst; l <= r.m_lLast; ++l)
                add(l, r.m_fMin, r.m_fMax, r.m_lSteps, r.m_fPreset);
        // An oscillator's parameters repeat after kPerOsc numbers. The first oscillator starts
        // with wave 2, the other two with 5.
        for (long i = 0; i < 3; ++i) {
            const long l = i * kPerOsc;
            add(kOscOn + l, 0, 1, 1, 1);
            add(kSemitone + l, -36, 36, 72, 0);
            add(kDetune + l, -50, 50, 100, 0);
            add(kWave + l, 0, 104, 104, i == 0 ? 2 : 5);
            add(kTable + l, 0, 99, 99, 0);
        }
        // These two envelopes repeat after kPerEnv numbers; the one with names of its own, such as
        // kEnv1Attack, has its rows in the table above. The preset depends on the number before
        // the offset is added, so it is the same for both: 1 for times numbered before kDecay, 100
        // from there on.
        for (long i = 0; i < 2; ++i) {
            const long l = i * kPerEnv;
            for (long lTime : { long(kAttackSoft), long(kAttack), long(kDecay), long(kRelease) })
                add(lTime + l, 0, 10000, 10000, lTime < kDecay ? 1 : 100);
            add(kSustainTime + l, -10000, 10000, 20000, 0);
            add(kSustain + l, 0, 1, 100, 1);
            add(kVelocity + l, 0, 1, 100, 0.5f);
        }
        // 42 entries make the positions 0 to 41, the range of the linear target. Source and via
        // share the list, so as menus they have more positions than the 0 to 22 of their linear
        // form.
        static const std::vector<TParamEntry> s_vEntries(42, TParamEntry{ "Entry" });
        for (long r = 0; r < kRoutes; ++r) {
            const long l = r * kPerRoute;
            if (m_bMenus) {
                for (long k : { long(kTarget), long(kSource), long(kVia) })
                    AddControllers(std::array{ TParamRow{ int(k + l),
                                                          EParamKind::Menu,
                                                          "P",
                                                          "P",
                                                          "",
                                                          0,
                                                          0,
                                                          0,
                                                          k == kSource ? 5.0f : 0.0f,
                                                          "%.0f",
                                                          { .sharedMenu = s_vEntries } } });
            } else {
                add(kTarget + l, 0, 41, 41, 0);
                add(kSource + l, 0, 22, 22, 5);
                add(kVia + l, 0, 22, 22, 0);
            }
            add(kAmount + l, -1, 1, 200, 0);
            add(kAmountVia + l, -1, 1, 200, 0);
        }
        // Has to follow the last AddControllers, or the parameters added later would be left out.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Hands over the value in the parameter's own units, not the position of its fader.
    void ControlChange(long l) override { m_pSynth->ControlChange(l, CtrlValue(l)); }
    void EngineChange(long l, float f) override { m_pSynth->Coefficients(l, f); }
    void ControllerChange(CCTRLController*) override { m_pSynth->ApplyChanges(); }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override { return m_pSynth->MidiEvent(pEvent, false); }

    // Null until OnSetup has run.
    std::unique_ptr<CVela2> m_pSynth;
    bool m_bMenus;
};

// The sound that the instrument starts with: three saws, a filter that an envelope and the keys move, and a vibrato
inline void SetStartSound(CPlugInShell& plugIn)
{
    using namespace Vela2Param;
    // Takes the source before the target, though it sets the target first. r counts from 0, fMin
    // goes to kAmount and fMax to kAmountVia.
    const auto route = [&](long r, float fSource, float fTarget, float fVia, float fMin, float fMax) {
        const long l = r * kPerRoute;
        for (auto [lParam, f] : { std::pair(long(kTarget), fTarget),
                                  { long(kSource), fSource },
                                  { long(kVia), fVia },
                                  { long(kAmount), fMin },
                                  { long(kAmountVia), fMax } })
            plugIn.CtrlSetValue(lParam + l, f);
    };
    plugIn.CtrlSetValue(kDetune + kPerOsc, 3.0f);
    plugIn.CtrlSetValue(kDetune + 2 * kPerOsc, -3.0f);
    plugIn.CtrlSetValue(kCutoff2, 0.0f);
    plugIn.CtrlSetValue(kSustain, 0.5f);
    // This amount goes from 0 to 0.2 with the via source, so the route does nothing until that
    // moves. The two below have equal amounts at both ends and therefore stay at 0.5 and 0.25.
    route(0, 1, 1, 3, 0.0f, 0.2f);
    route(5, 3, 19, 0, 0.5f, 0.5f);
    route(6, 6, 19, 0, 0.25f, 0.25f);
}
