// The vocoder whose carrier is played: a synthesizer, the vocoder with the voice on the side chain, and an ensemble
#include "effects/modulation/ModDelay.h"
#include "effects/vocoder/MurmurShellBasis.h"
#include "effects/vocoder/VocoderParams.h"
#include "dsp/Units.h"
#include "framework/SideChainTexts.h"
#include "instruments/vocoder/MurmurSynth.h"
#include "params/LinkRules.h"
#include "platform/Forever.h"

inline namespace vxdsp {

namespace {
// These numbers identify the parameters in GetController and are the indexes into kSettingPlaces.
// 12, 29 and 38 are unused, hence the explicit values after them. A parameter put in between would
// renumber those that follow, up to the next explicit value.
enum EMurmurSynthiParam : int {
    kBands = 1, kLowFrequency, kHighFrequency, kFormantShift, kLfoRate, kLfoWave, kLfoToFormant, kStretch,
    kResonance, kLowBandMode, kHighBandMode, kFreeze = 13, kAttack, kRelease, kStereo, kUnvoiced, kSensitivity,
    kUnvoicedLevel, kVoices, kTune, kAnalog, kBendRange, kGlide, kSynthesis, kKeyboard, kOctave, kDetune,
    kSemitones = 30, kWave1, kWave2, kCutoff, kFilterResonance, kNoiseColour, kNoiseLevel, kMix, kLfo2Rate = 39,
    kLfo2Wave, kMinVibrato, kMaxVibrato, kEnvAttack, kEnvRelease, kUnison, kOut, kOutputLevel, kEnsemble,
    kNumParams
};
} // namespace

// Entry n belongs to parameter n, so kCutoff, number 33, has 99. The numbers without a parameter,
// 0, 12, 29 and 38, have 0 here. A new parameter needs its entry at the same position: if one is
// left out at the end, the compiler fills in 0 without a word.
static constexpr uint8_t kSettingPlaces[kNumParams] = {
    0,  3,  4,  5,  6,  42, 43, 44, 7,  8,  111, 112, 0,   9,   10,  11,  12,  13, 14, 15, 88,  117, 89,  90,  68,
    91, 92, 93, 94, 0,  96, 97, 98, 99, 100, 101, 102, 103, 0,   85,  86,  114, 83, 105, 106, 107, 19, 20, 113
};

static constexpr TParamEntry kWaves[] = { { "TRI" },   { "SAW DN" }, { "SAW UP" },  { "RECT1" },
                                          { "RECT2" }, { "S/H" },    { "LAG S/H" }, { "SINE" } };

// Rows are tied to parameters by the number in front. softMute stands at kVoices, kSynthesis,
// kKeyboard and kUnison, the four whose change restarts sounding voices or swaps the way they are
// made. CMurmurSynthBackplane::Set counts on that silence when it realigns the oscillators.
static constexpr TParamRow kParams[] = {
    { kBands,           EParamKind::Linear,    "Bands",           "Bands",       "",   5,    20,    15,  10 },
    { kLowFrequency,    EParamKind::Log,       "Low Frequency",   "Low Freq",    "Hz", 75,   750,   100, 80,   "%f", { .digits = -2 } },
    { kHighFrequency,   EParamKind::Log,       "High Frequency",  "Hi Freq",     "Hz", 800,  8000,  100, 8000, "%f", { .digits = -2 } },
    { kFormantShift,    EParamKind::Linear,    "Formant Shift",   "Shift",       "",   -1,   1,     100, 0 },
    { kLfoRate,         EParamKind::SyncLfo,   "LFO Rate",        "LFO Rate",    "Hz", 0.1f, 100,   200, 1, "%3.2f", { .digits = 3, .scaledNotes = true } },
    { kLfoWave,         EParamKind::Menu,      "LFO Waveform",    "LFO Wave",    "",   0,    0,     0,   0, "%f", { .sharedMenu = kWaves } },
    { kLfoToFormant,    EParamKind::Linear,    "LFO -> Formant",  "LFO Formant", "",   0,    1,     100, 0 },
    { kStretch,         EParamKind::Log,       "Formant Stretch", "Stretch",     "",   0.5f, 2,     100, 1, "%f", { .digits = -2 } },
    { kResonance,       EParamKind::Log,       "Resonance",       "Resonance",   "",   0.5f, 4,     100, 1, "%f", { .digits = -2 } },
    { kLowBandMode,     EParamKind::Menu,      "LowBand Mode",    "LB Mode",     "",   0,    0,     0,   0, "%f", { .menu = { { " LP ", 1 }, { " BP ", 0 } } } },
    { kHighBandMode,    EParamKind::Menu,      "HiBand Mode",     "HB Mode",     "",   0,    0,     0,   0, "%f", { .menu = { { " HP ", 1 }, { " BP ", 0 } } } },
    { kFreeze,          EParamKind::Menu,      "Freeze",          "Freeze",      "",   0,    0,     0,   0, "%f", { .sharedMenu = kOnOff } },
    { kAttack,          EParamKind::Log,       "Attack",          "Attack",      "ms", 0.2f, 200,   100, 20, "%f", { .digits = -2 } },
    { kRelease,         EParamKind::Log,       "Release",         "Release",     "ms", 2,    2000,  100, 40, "%f", { .digits = -2 } },
    { kStereo,          EParamKind::TwoLinear, "Stereo",          "Stereo",      "",   0,    5,     100, 1, "%f", { .breakValue = 1, .breakPosition = 50 } },
    { kUnvoiced,        EParamKind::Menu,      "U/V Source",      "U/V Src,",    "",   0,    0,     0,   0, "%f",
      { .menu = { { " OFF  " }, { "Noise " }, { "N +Syn" }, { "Blend " } } } },
    { kSensitivity,     EParamKind::Linear,    "U/V Sensivity",   "U/V Sens",    "%",  0,    100,   100, 40 },
    { kUnvoicedLevel,   EParamKind::Linear,    "U/V Level",       "U/V Level",   "%",  0,    100,   100, 30 },
    { kVoices,          EParamKind::Linear,    "Voices",          "Voices",      "",   1,    16,    15,  16, "%f", { .softMute = true } },
    { kTune,            EParamKind::Linear,    "Tune",            "Tune",        " c", -50,  50,    100, 0 },
    { kAnalog,          EParamKind::Poly,      "Analog",          "Analog",      "",   0,    1,     127, 0.1f, "%f", { .digits = 3, .exponent = 2 } },
    { kBendRange,       EParamKind::Linear,    "Bender Range",    "Bender",      "",   1,    12,    11,  5 },
    { kGlide,           EParamKind::Poly,      "Glide",           "Glide",       "ms", 0,    5000,  120, 0, "#3.3f", { .digits = 3, .exponent = 3 } },
    { kSynthesis,       EParamKind::Menu,      "Synthesis",       "Synthesis",   "",   0,    0,     0,   0, "%f", { .softMute = true, .menu = { { "Dual" }, { "FM" } } } },
    { kKeyboard,        EParamKind::Menu,      "Kybd Mode",       "Kybd Mode",   "",   0,    0,     0,   0, "%f", { .softMute = true, .menu = { { "poly" }, { "mono" }, { "Legato" } } } },
    { kOctave,          EParamKind::Menu,      "Osc1 Octave",     "Osc1 Octave", "",   0,    0,     0,   1, "%f", { .menu = { { "16", 0 }, { "8", 1 }, { "4", 2 } } } },
    { kDetune,          EParamKind::Linear,    "Detune",          "Detune",      "",   -50,  50,    100, 0 },
    { kSemitones,       EParamKind::Linear,    "Osc2 Semitone",   "Osc2 Semi",   "",   -24,  24,    48,  0 },
    { kWave1,           EParamKind::Linear,    "Osc 1 Wave",      "Osc1 Wave",   "",   0,    49,    49,  0 },
    { kWave2,           EParamKind::Linear,    "Osc 2 Wave",      "Osc2 Wave",   "",   0,    49,    49,  0 },
    { kCutoff,          EParamKind::Linear,    "Cutoff",          "Cutoff",      "",   0,    1,     100, 0.7f },
    { kFilterResonance, EParamKind::Linear,    "Resonance",       "Resonance",   "",   0.7f, 10,    100, 1 },
    { kNoiseColour,     EParamKind::Log,       "Noise Color",     "NoiseColor",  "Hz", 80,   8000,  100, 800, "%f", { .digits = -2 } },
    { kNoiseLevel,      EParamKind::Linear,    "Noise Volume",    "NoiseVol",    "",   0,    1,     100, 0 },
    { kMix,             EParamKind::Linear,    "Osc Mix / Fmint", "Osc Mix/FM",  "",   0,    1,     100, 0 },
    { kLfo2Rate,        EParamKind::SyncLfo,   "LFO2 Rate",       "LFO Rate",    "Hz", 0.1f, 100,   200, 5, "%3.2f", { .digits = 3, .scaledNotes = true } },
    { kLfo2Wave,        EParamKind::Menu,      "LFO2 Waveform",   "LFO Wave",    "",   0,    0,     0,   0, "%f", { .sharedMenu = kWaves } },
    { kMinVibrato,      EParamKind::Linear,    "Min. Vibrato",    "Min. Vib.",   "",   0,    1,     100, 0 },
    { kMaxVibrato,      EParamKind::Linear,    "Max. Vibrato",    "Max. Vib.",   "",   0,    1,     100, 0.2f },
    { kEnvAttack,       EParamKind::Poly,      "ENV Attack",      "ENV A",       "ms", 0,    10000, 127, 20, "#3.3f", { .digits = 3, .exponent = 4 } },
    { kEnvRelease,      EParamKind::Poly,      "ENV Release",     "ENV R",       "ms", 0,    10000, 127, 20, "#3.3f", { .digits = 3, .exponent = 4 } },
    { kUnison,          EParamKind::Menu,      "Unison",          "Unison",      "",   0,    0,     0,   0, "%f", { .softMute = true, .sharedMenu = kOnOff } },
    { kOut,             EParamKind::Menu,      "Out",             "Out",         "",   0,    0,     0,   1, "%f", { .sharedMenu = kOutModes } },
    { kOutputLevel,     EParamKind::Linear,    "Output Level",    "Out Level",   "dB", -60,  60,    120, -5 },
    { kEnsemble,        EParamKind::Menu,      "Ensemble",        "Ensemble",    "",   0,    0,     0,   1, "%f", { .menu = { { " OFF  " }, { " I    " }, { " II   " } } } },
};

// With frequency modulation these take the places of detuning and semitones
static constexpr TParamRow kRatio[] = {
    { kDetune,    EParamKind::Linear, "Ratio Fine",   "RatFin", "", 0, 99, 99, 0 },
    { kSemitones, EParamKind::Linear, "Ratio Coarse", "RatCrs", "", 0, 32, 32, 1 },
};

// The texts are made on the first call and not at load time, so the constructor below finds them
// ready whenever it runs.
static TSideChainTexts const& Texts()
{
    static const TForever<TSideChainTexts> texts("Murmur");
    return *texts;
}

namespace {
// Joins three processors into one instrument: m_pSynth plays the notes, m_pVocoder shapes that
// sound with the voice from the side chain, and m_pEnsemble widens the result. OnSetup creates
// them and the parameters, ControllerChange translates the parameters into settings for all three,
// and OnExecute runs them one after the other in the output buffers. ControlChange looks after
// parameters that depend on each other. The bend range can also arrive by MIDI and then takes a
// detour through m_iNewBendRange until OnIdle has moved the parameter.
class CMurmurSynthiShell final : public CMurmurShellBasis
{
public:
    CMurmurSynthiShell()
        : CMurmurShellBasis("Murmur 20 PolySynth", "Murmur PS", "Murmur 20 PS (Vocoder Synth)", kSettingPlaces)
    {
        SetPluginInfo(EPlugInID(220), kInstrument | kHasEditor | kFlag17, s_pSynthesizerPath, "",
                      Texts().m_sMenu.c_str(), Texts().m_sItem.c_str());
        m_pWhat = "vocoder synth: your voice makes chords speak";
        // The ratio's two controllers are kept apart from the regular ones but carry the same
        // numbers, kDetune and kSemitones, so that GetController can hand out either. kRatio must
        // keep its order, because GetController takes entry 0 for kDetune and entry 1 for
        // kSemitones.
        for (size_t i = 0; i < m_apRatio.size(); ++i) {
            m_apRatio[i] = MakeController(kRatio[i], this);
            m_apRatio[i]->SetIndex(kRatio[i].m_iIndex);
            m_apRatio[i]->SetPresetValue(kRatio[i].m_fPreset);
            m_apRatio[i]->SetValue(kRatio[i].m_fPreset, CCTRLController::kSnap);
        }
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kFilterResonance }; }
    // The first input bus is empty and the second one, stereo, brings the voice; this is the bus 1
    // that OnSetup asks about. The list ends with nullptr.
    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig kStereoOut = { 11, 2, { kBusNone, kBusStereo }, 1, { kBusStereo } };
        static constexpr tIOConfig const* kList[] = { &kStereoOut, nullptr };
        return kList;
    }
    // While m_bFM is set, whoever asks for kDetune or kSemitones gets the ratio's controller, so
    // code that needs a particular one has to mind when m_bFM changes.
    CCTRLController* GetController(int i) const override
    {
        return m_bFM && i == kDetune      ? m_apRatio[0].get()
               : m_bFM && i == kSemitones ? m_apRatio[1].get()
                                          : CPlugInShell::GetController(i);
    }
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void OnFadeOut(long lFrames) override { m_pSynth->FadeOutBlock(lFrames); }
    void OnReset() override
    {
        for (CBasicFX* p : std::initializer_list<CBasicFX*>{ m_pSynth.get(), m_pVocoder.get(), m_pEnsemble.get() })
            p->Reset();
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        CheckAndHandleRPN(pEvent, -1);
        // Until OnSetup has made the synthesizer the answer is -1, as it is for the voice counts
        // below.
        return m_pSynth ? m_pSynth->MidiEvent(pEvent, false) : -1;
    }
    void SetPBRangeFromRPN(int iRange, bool) override // on the audio thread; OnIdle sets the parameter
    {
        if (m_pSynth)
            m_pSynth->SetBendRange(float(iRange));
        // As long as this isn't negative, SynthSettings takes it in place of the parameter.
        // Otherwise a change of another parameter before the next OnIdle would bring the old range
        // back.
        m_iNewBendRange = iRange;
    }
    void OnIdle() override
    {
        CMurmurShellBasis::OnIdle();
        // Suppose 7 waits: the parameter is set to 7, the exchange takes out the same 7 and leaves
        // -1, and the loop ends. If 9 came in while 7 was being set, the exchange returns 9, which
        // differs, so a second pass sets 9; it then finds -1 and ends. Clearing the value before
        // setting the parameter would let SynthSettings read the old range in between.
        for (int i = m_iNewBendRange; i >= 0;) { // m_iNewBendRange counts until the parameter has its value
            GetController(kBendRange)->SetValue(float(i));
            const int iSet = std::exchange(i, m_iNewBendRange.Exchange(-1));
            i = i == iSet ? -1 : i;
        }
    }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        m_iNewBendRange = -1; // the range in the setting counts
        return CMurmurShellBasis::OnSetSettings(pBlob, lSize, lFlags);
    }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }
    void const* OnGetProperty(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kBandsProperty
                   ? BandsProperty(kLowFrequency, kHighFrequency, kBands, kFormantShift, kStretch)
                   : CPlugInShell::OnGetProperty(pID);
    }

private:
    CMurmur* Vocoder() override { return m_pVocoder.get(); }
    void SwitchSynthesis();
    void FitVoices();
    TMurmurSynthSettings SynthSettings() const;

    std::unique_ptr<CMurmurSynth> m_pSynth;
    std::unique_ptr<CMurmur> m_pVocoder;
    std::unique_ptr<CModDelay> m_pEnsemble;
    std::array<std::unique_ptr<CCTRLController>, 2> m_apRatio;
    TShared<bool> m_bFM{ false };
    TShared<bool> m_bStacked{ false }; // each note of a chord has two voices
    TShared<int> m_iNewBendRange{ -1 };
};
} // namespace

long CMurmurSynthiShell::OnSetup()
{
    m_pSynth = std::make_unique<CMurmurSynth>(GetSampleRate(), this, GetMaxFrames());
    // Without a side chain bus the vocoder is built for 0 voice channels.
    const long lKeys = GetNumInputBusses() > 1 ? GetNumChannelsOnInputBus(1) : 0;
    m_pVocoder = std::make_unique<CMurmur>(GetSampleRate(), 0, lKeys, NumOutputChannels(), this, GetMaxFrames());
    m_pEnsemble =
        std::make_unique<CModDelay>(GetSampleRate(), NumOutputChannels(), NumOutputChannels(), GetMaxFrames(), nullptr);
    // The parameters come after the three processors because ControllerChange uses these without
    // checking for null, and setting the defaults below may already call it.
    AddControllers(kParams);
    OfferFreeRatesOnly({ kLfoRate, kLfo2Rate });
    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kMinVibrato, kMaxVibrato, true, 0));
    ResetAllControllersToDefaultValue();
    return 0;
}

// With FM, the ratio takes the places of detuning and semitones; without it they come back. Each keeps its own value.
void CMurmurSynthiShell::SwitchSynthesis()
{
    const bool bFM = CtrlValue(kSynthesis) == 1.0f;
    if (m_bFM.Exchange(bFM) == bFM)
        return;
    // m_bFM has its new value by now, so GetController returns the controller that takes over, and
    // this is the one put in effect and announced.
    for (const int i : { int(kDetune), int(kSemitones) }) {
        GetController(i)->PutInEffect();
        BroadcastParameterInfoChange(i, nullptr, false);
    }
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Two stacked voices for each note leave half as many notes
void CMurmurSynthiShell::FitVoices()
{
    const bool bStacked = CtrlValue(kKeyboard) == 0.0f && CtrlValue(kUnison) == 1.0f,
               bWasStacked = m_bStacked.Exchange(bStacked);
    const long lVoices = long(CtrlValue(kVoices)), lMost = CMurmurSynthBackplane::kVoices / 2;
    // Switching stacking on turns 16 voices into 8, and switching it off makes them 16 again.
    // While it is on, a request for 12 is cut to 8. Odd numbers lose one: 15 becomes 7 and comes
    // back as 14; a single voice would become 0 and is held at 1. m_bStacked is already up to date
    // here, so if SetValue leads back into this method, the second pass finds nothing more to
    // change.
    const long lFit = bStacked && !bWasStacked   ? lVoices / 2
                      : !bStacked && bWasStacked ? 2 * lVoices
                      : bStacked                 ? std::min(lVoices, lMost)
                                                 : lVoices;
    if (lFit != lVoices)
        GetController(kVoices)->SetValue(float(std::max(lFit, 1L)));
}

void CMurmurSynthiShell::ControlChange(long lIndex)
{
    if (lIndex == kSynthesis) {
        SwitchSynthesis();
    } else if (lIndex == kVoices || lIndex == kKeyboard || lIndex == kUnison) {
        // In kParams, kUnison stands after the other two. As long as it has no controller,
        // FitVoices has nothing to read.
        if (GetController(kUnison))
            FitVoices();
    } else if (CCTRLController* const p = GetController(kStereo); lIndex == kOut && p) {
        const bool bHeard = CtrlValue(kOut) == float(CMurmur::kVocoder); // only the vocoder has it
        if (bHeard ? p->ClrFlag(CCTRLController::kFlagDisabled) : p->SetFlag(CCTRLController::kFlagDisabled))
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
}

TMurmurSynthSettings CMurmurSynthiShell::SynthSettings() const
{
    TMurmurSynthSettings s;
    s.m_lVoices = long(Engine(kVoices));
    s.m_eKeyboard = TMurmurSynthSettings::EKeyboard(int(Engine(kKeyboard)));
    s.m_bUnison = Engine(kUnison) != 0.0f;
    s.m_fTune = 0.01f * Engine(kTune);
    s.m_fAnalog = Engine(kAnalog);
    s.m_fBendRange = m_iNewBendRange >= 0 ? float(m_iNewBendRange) : Engine(kBendRange);
    s.m_Voice.m_fGlide = Engine(kGlide);
    s.m_Voice.m_fAttack = Engine(kEnvAttack);
    s.m_Voice.m_fRelease = Engine(kEnvRelease);
    s.m_Voice.m_lWave1 = long(Engine(kWave1));
    s.m_Voice.m_lWave2 = long(Engine(kWave2));
    s.m_bFM = Engine(kSynthesis) == 1.0f;
    // The menu's values 0, 1 and 2 become -12, 0 and 12 semitones.
    s.m_fOctave = 12.0f * (Engine(kOctave) - 1.0f);
    // Both go on as they are, whether they mean cents and semitones or the two parts of a ratio:
    // the backplane decides that by m_bFM.
    s.m_fDetune = Engine(kDetune);
    s.m_fSemitones = Engine(kSemitones);
    s.m_fMix = Engine(kMix);
    s.m_fCutoff = Engine(kCutoff);
    s.m_fResonance = Engine(kFilterResonance);
    s.m_fNoiseColour = Engine(kNoiseColour);
    s.m_fNoiseLevel = Engine(kNoiseLevel);
    s.m_fLfoRate = Engine(kLfo2Rate);
    s.m_lLfoWave = long(Engine(kLfo2Wave));
    s.m_fMinVibrato = Engine(kMinVibrato);
    s.m_fMaxVibrato = Engine(kMaxVibrato);
    return s;
}

void CMurmurSynthiShell::ControllerChange(CCTRLController*)
{
    // Whichever parameter has changed, everything is set anew. Sounding notes survive this because
    // CMurmurSynth::Set restarts voices just for the settings that need it.
    m_pSynth->Set(SynthSettings());
    CMurmur::TSettings vocoder = VocoderSettings();
    vocoder.m_bVoiceFromSideChain = true;
    // The carrier is read from the output buffers, where OnExecute has put the synthesizer's sound
    // before the vocoder runs.
    vocoder.m_eCarrier = CMurmur::kOutputs;
    // With the carrier alone at the output, the level can lower it but not raise it: 12 dB counts
    // as 0 dB, -5 dB stays.
    if (vocoder.m_eOut == CMurmur::kCarrier)
        vocoder.m_fLevel = std::min(vocoder.m_fLevel, 0.0f);
    m_pVocoder->Set(vocoder);
    // With no note sounding a jump can't be heard, and the next note begins at the right level
    // instead of gliding to it.
    if (Rests() && m_pSynth->GetNumVoicesInUse() == 0)
        m_pVocoder->JumpToLevel();
    // The carrier's level counts a second time, because existing songs rely on it
    SetOutputGain(vocoder.m_eOut == CMurmur::kCarrier ? GainFromDb(vocoder.m_fLevel) : 1.0f);
    // Off means a mix of 0, but the effect still runs. The second type differs from the first by a
    // smaller depth, 20 instead of 23, and by an LFO mix of 20 instead of 0.
    const int iEnsemble = int(Engine(kEnsemble));
    m_pEnsemble->Coefficients({ .m_fMix = iEnsemble ? 50.0f : 0.0f,
                                .m_fDepth = iEnsemble == 2 ? 20.0f : 23.0f,
                                .m_Rates = { 0.633f, 5.3f, 0.633f, 5.3f },
                                .m_fLfoMix = iEnsemble == 2 ? 20.0f : 0.0f,
                                .m_fPhaseSpread = 180.0f,
                                .m_fAllpassFreqL = 100.0f,
                                .m_fAllpassFreqR = 100.0f });
}

void CMurmurSynthiShell::OnExecute(TProcessInfo* pInfo)
{
    m_pSynth->Process(pInfo);
    // The synthesizer is mono and fills the first output; the vocoder's carrier is both outputs.
    // There are always two, since the stereo configuration is the only one offered.
    std::copy_n(pInfo->m_ppOutputs[0], pInfo->m_lFrames, pInfo->m_ppOutputs[1]);
    m_pVocoder->Process(pInfo);
    // The ensemble needs the vocoder's result as its input, so it gets the outputs on both sides.
    // pInfo itself still points to the inputs, which the vocoder needed for the voice.
    TProcessInfo inPlace(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
    m_pEnsemble->Process(&inPlace);
}
}

// The new object has no processors yet. OnSetup makes them, as they need the sample rate and the
// largest number of frames.
CPlugInShell* NewInstanceCMurmurSynthiShell() { return new CMurmurSynthiShell; }
