/*
 * Connects the choir to the host: parameters in percent, semitones and samples become one
 * TUnisonChoirSettings for the engine. EngineChange merely stores a value under its id;
 * ControllerChange then builds the complete settings from all stored values and hands them over.
 * OnSetup has to succeed before either is used, because it creates the engine.
 */
#include "framework/PlugInShell.h"
#include "instruments/choir/UnisonChoir.h"

inline namespace vxdsp {

namespace {
// The ids also index m_afEngine, whose element 0 stays unused. Here kVoices is a parameter's id,
// not the number of voices of the same name in the backplane.
enum EChoirParam : int {
    kVoices = 1, kMode, kBendUp, kBendDown, kVoicesLevel, kPanSpread, kFluctuation, kRandomTime, kScooping,
    kFormantFollow, kDirectLevel, kMaxOffset, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    { kVoices,        EParamKind::Linear, "Voices",         "Voices", "",  1, 6,   5,   5 },
    { kMode,          EParamKind::Menu,   "Mode",           "Mode",   "",  0, 0,   0,   0, "%f", { .softMute = true, .menu = { { "vocoding" }, { "harmonizing" } } } },
    { kBendUp,        EParamKind::Linear, "Pitchbend Up",   "PB Up",  "",  0, 12,  12,  0 },
    { kBendDown,      EParamKind::Linear, "Pitchbend Down", "PB Dn",  "",  0, 12,  12,  0 },
    { kVoicesLevel,   EParamKind::Linear, "Voices Level",   "VcsLvl", "%", 0, 100, 100, 100 },
    { kPanSpread,     EParamKind::Linear, "Pan Spread",     "PnSprd", "%", 0, 100, 100, 0 },
    { kFluctuation,   EParamKind::Linear, "Follow Flux",    "FlFLux", "%", 0, 100, 100, 0 },
    { kRandomTime,    EParamKind::Linear, "Random Time",    "RndTim", "%", 0, 100, 100, 0 },
    { kScooping,      EParamKind::Linear, "Scooping",       "Scoop",  "%", 0, 100, 100, 0 },
    { kFormantFollow, EParamKind::Linear, "Formant Follow", "FmtFlw", "%", 0, 100, 100, 0 },
    { kDirectLevel,   EParamKind::Linear, "Direct Level",   "DirLvl", "%", 0, 100, 100, 100 },
};

namespace {
class CUnisonChoirShell final : public CPlugInShell
{
public:
    CUnisonChoirShell() : CPlugInShell("DeravAzari", "RuvUva", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(250), kInstrument, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "turns one singer into a choir";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kMonoIn = { 7, 1, { kBusMono }, 1, { kBusStereo } };
        // The null pointer ends the list.
        static constexpr tIOConfig const* kList[] = { &kMonoIn, nullptr };
        return kList;
    }
    long OnSetup() override
    {
        // Checked before anything is built: a refused layout leaves m_pSynth empty.
        if (NumInputChannels() != 1 || NumOutputChannels() != 2)
            return kErrLayout;
        m_pSynth = std::make_unique<CUnisonChoir>(GetSampleRate(), 2, this, GetMaxFrames());
        AddControllers(kParams);
        // Not in the table because its maximum depends on the sample rate. It reaches one second
        // into the past: at 44100 Hz that is 44100 samples in 100 steps of 441.
        const TParamRow offset = { kMaxOffset, EParamKind::Linear, "Max. Offset", "MaxOff", "sam",
                                   0,          GetSampleRate(),    100,           0 };
        AddControllers({ &offset, 1 });
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override { m_afEngine[lIndex] = fValue; }
    // Ignores which controller changed, as the engine takes its settings only as a whole.
    void ControllerChange(CCTRLController*) override
    {
        const auto& f = m_afEngine;
        // Percent to a factor: 50 becomes 0.5.
        const auto share = [&](int i) { return 0.01f * f[i]; };
        TUnisonChoirSettings s;
        s.m_lVoices = long(f[kVoices]);
        s.m_fBendUp = f[kBendUp];
        s.m_fBendDown = f[kBendDown];
        s.m_fVoicesLevel = share(kVoicesLevel);
        s.m_fDirectLevel = share(kDirectLevel);
        s.m_fPanSpread = share(kPanSpread);
        s.m_fMaxOffset = f[kMaxOffset];
        // The second menu entry, harmonizing, has the value 1.
        s.m_Voices.m_bHarmonizes = f[kMode] == 1.0f;
        s.m_Voices.m_fFormantFollow = share(kFormantFollow);
        s.m_Voices.m_fFluctuation = share(kFluctuation);
        s.m_Voices.m_fRandomTime = share(kRandomTime);
        s.m_Voices.m_fScooping = share(kScooping);
        m_pSynth->Set(s);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        // Events before a successful setup are answered with -1.
        return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
    }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    // Equals the delay of the direct sound, so a host that compensates for it brings that sound
    // back into time. Being a constant, it can be asked for without an engine.
    long GetProcessDelay() override { return CUnisonChoirBackplane::kDirectDelay; }

private:
    std::unique_ptr<CUnisonChoir> m_pSynth;
    std::array<float, kNumParams> m_afEngine{}; // the audio thread's values
};
} // namespace
}

// The caller owns the new shell, whose class is hidden from other files.
CPlugInShell* NewInstanceCUnisonChoirShell() { return new CUnisonChoirShell; }
