/*
 * Makes a plug-in of the test oscillator: OnSetup creates the engine and its parameters, and
 * EngineChange passes their values down. Two things travel the other way, because the engine
 * changes them by itself: the frequency of a played note and the end of a sweep. The engine keeps
 * both until OnCatchUp copies them into the parameters, which also happens right before the
 * frequency or the trigger is set by hand. Changes of waveform or sweep decide which controls are
 * enabled.
 */
#include "effects/EffectProperties.h"
#include "framework/PlugInShell.h"
#include "instruments/testosc/TestOscillator.h"
#include "params/ScaleControllers.h"
#include "platform/Preferences.h"
#include "synth/SynthMenus.h"
#include <cfloat>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using O = CTestOscillator;

using enum TestOscillator::EProperty;

// This holds only as long as kDecorrelated is the highest index; a parameter added behind it has
// to take its place here.
static constexpr int kNumParams = O::kDecorrelated + 1;

// The numbers have to agree with the constants of CTestOscillator, because ShowWhatCounts compares
// the value with those, whichever of the two menus is in use.
static constexpr TParamEntry kWaveforms[] = {
    { "Sine" }, { "White Noise", 1, "White" }, { "Pink Noise", 2, "Pink" }, { "Square", 3, "Sq" }, { "Dirac" }
};
// Offered only when the preference read in OnSetup is set, as it contains signals such as NaN and
// infinities. The chirps and the MLS signals double in length with each step: kFirstChirp + 3 is
// 2048 * 8 = 16384.
static constexpr TParamEntry kAllWaveforms[] = {
    { "Sine", O::kSine },
    { "White Noise", O::kWhiteNoise },
    { "Pink Noise", O::kPinkNoise },
    { "Square", O::kSquare },
    { "Dirac", O::kImpulses },
    { "Saw", O::kSaw },
    { "+inf", O::kPlusInfinity },
    { "-inf", O::kMinusInfinity },
    { "alt. FLT_MIN", O::kSmallestSquare },
    { "NaN", O::kNaN },
    { "0.0", O::kZero },
    { "1.0", O::kOne },
    { "denorm", O::kDenormal },
    { "Chirp 2048", O::kFirstChirp },
    { "Chirp 4096", O::kFirstChirp + 1 },
    { "Chirp 8192", O::kFirstChirp + 2 },
    { "Chirp 16384", O::kFirstChirp + 3 },
    { "Chirp 32768", O::kFirstChirp + 4 },
    { "Chirp 65536", O::kFirstChirp + 5 },
    { "MLS 2048", O::kFirstMLS },
    { "MLS 4096", O::kFirstMLS + 1 },
    { "MLS 8192", O::kFirstMLS + 2 },
    { "MLS 16384", O::kFirstMLS + 3 },
    { "MLS 32768", O::kFirstMLS + 4 },
    { "MLS 65536", O::kFirstMLS + 5 },
};

static constexpr int kSwitch = C::kFlagSwitch;
// The sweep time has two slopes: 90 positions from 1 to 10 s make steps of 0.1 s, and the
// remaining 40 up to 30 s make steps of 0.5 s. The start and end frequencies cover a factor of
// 1000 in 119 steps, each about 6 percent, close to a semitone. Waveform and frequency are missing
// here because OnSetup builds them from the preference and the sample rate.
static constexpr TParamRow kParams[] = {
    // index            kind                   name         short     unit  min     max       positions preset format
    { O::kAntiAlias,    EParamKind::Menu,      "AntiAlias", "AAlias", "",   0.0f,   0.0f,     0,        1.0f, "%f", { .flags = kSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
    { O::kSweep,        EParamKind::Menu,      "On/Off",    "Sweep",  "",   0.0f,   0.0f,     0,        0.0f, "%f", { .flags = kSwitch, .path = "Sweep", .softMute = true, .sharedMenu = kOnOffMenu } },
    { O::kSweepTime,    EParamKind::TwoLinear, "Time",      "Time",   "s",  1.0f,   30.0f,    130,     10.0f, "#3.1f", { .path = "Sweep", .breakValue = 10.0f, .breakPosition = 90 } },
    { O::kSweepStart,   EParamKind::Log,       "Start Freq", "Start", "Hz", 20.0f,  20000.0f, 119,     20.0f, "%f", { .digits = -2, .path = "Sweep" } },
    { O::kSweepEnd,     EParamKind::Log,       "End Freq",  "End",    "Hz", 20.0f,  20000.0f, 119,  20000.0f, "%f", { .digits = -2, .path = "Sweep" } },
    { O::kSweepTrigger, EParamKind::Menu,      "Trigger",   "Trig",   "",   0.0f,   0.0f,     0,        0.0f, "%f", { .flags = kSwitch, .path = "Sweep", .sharedMenu = kOnOffMenu } },
    { O::kSweepRepeat,  EParamKind::Menu,      "Repeat",    "Repeat", "",   0.0f,   0.0f,     0,        0.0f, "%f", { .path = "Sweep", .menu = { { "Single", 0, "Single" }, { "Continuous", 1, "\u221e" } } } },
    { O::kLogarithmic,  EParamKind::Menu,      "Mode",      "Mode",   "",   0.0f,   0.0f,     0,        0.0f, "%f", { .path = "Sweep", .menu = { { "Linear", 0, "Lin" }, { "Logarithmic", 1, "Log" } } } },
    { O::kLevel,        EParamKind::Linear,    "Level",     "Lvl",    "dB", -96.0f, 6.0f,     102,    -12.0f, "%f", { .plus = true } },
    { O::kDim,          EParamKind::Menu,      "Dim",       "Dim",    "",   0.0f,   0.0f,     0,        0.0f, "%f", { .flags = kSwitch, .sharedMenu = kOnOffMenu } },
    { O::kDecorrelated, EParamKind::Menu,      "Decorrelated Noise", "DcRnd", "", 0.0f, 0.0f, 0,        0.0f, "%f", { .flags = kSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
};

namespace {
// Sub-identifier 0 is an effect that replaces its input; 1 is an instrument that takes its frequency from the last key
class CTestOscShell final : public CPlugInShell
{
public:
    explicit CTestOscShell(long lSubID) : CPlugInShell("Test Oscillator", "TestOsc", nullptr, lSubID)
    {
        SetPluginInfo(EPlugInID(253), lSubID ? kHasEditor | kInstrument : long(kHasEditor), s_pUtilityPath, nullptr);
        m_pWhat = lSubID ? "endless test tones at the last key's pitch" : "test tones, noise and sweeps";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        return m_lPlugInSubID ? s_aptMonoAndStereoOut : s_aptMonoAndStereo;
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { O::kFrequency, O::kWaveform, O::kLevel }; }
    // Impulses are equally high at any sample rate, and noise is equally strong per frame. The last key's frequency and
    // a sweep's end outlast a reset.
    unsigned GetPeculiarities() const override { return kMeasuresInFrames | kGoesOnThroughReset; }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override
    {
        // Otherwise an older parameter value that arrives late would overwrite the pitch of the
        // key just played.
        if (lIndex != O::kFrequency || !m_pFX->HasNewNote()) // the frequency of a newer note counts
            m_pFX->Coefficients(int(lIndex), fValue);
    }
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void OnCatchUp() override;
    void UserIdle() override
    {
        // The sweep moves inside the engine without touching a parameter, so editors have to be
        // told to read its frequency again.
        if (HasPlugInUser() && CtrlGetFaderPosIntern(O::kSweep) > 0)
            BroadcastPropertyChange(MakePropertyID(kSweepFrequency), nullptr, false);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kSweepFrequency)
            return CPlugInShell::OnGetProperty(pID);
        // Before OnSetup there is no engine, and the answer is 0 Hz.
        const float fHertz = m_pFX ? m_pFX->GetSweepFrequency() : 0.0f;
        return VXPlugInUserDataCpp_Data(&fHertz, sizeof fHertz);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    void ShowWhatCounts();
    void ReleaseTrigger() { GetController(O::kSweepTrigger)->SetValue(0.0f); }

    // Null until OnSetup. Methods that may be called earlier test it, while EngineChange,
    // OnExecute and OnReset rely on it.
    std::unique_ptr<CTestOscillator> m_pFX;
};
} // namespace

long CTestOscShell::OnSetup()
{
    SetNeedPermanentProcess(true);
    // The engine comes before the controllers, since EngineChange uses it without a test as soon
    // as values arrive. It is made for at most 4096 frames, even if the host announces longer
    // blocks.
    m_pFX = std::make_unique<CTestOscillator>(GetSampleRate(), NumInputChannels(), NumOutputChannels(),
                                              int(std::min(GetMaxFrames(), 4096l)), this);
    bool bExists = false;
    // Brings in what other programs have written, so a changed preference counts from the next
    // setup on.
    PrefsSynchronize();
    const bool bAll = PrefsGetBool("ZivuzUdiru", bExists) && bExists;
    const TParamRow waveform = { O::kWaveform, EParamKind::Menu, "Waveform", "Wave", "", 0.0f, 0.0f, 0, 0.0f, "%f",
                                 { .flags = bAll ? C::kFlagUnrestricted : 0,
                                   .softMute = true,
                                   .sharedMenu = bAll ? std::span<TParamEntry const>(kAllWaveforms) : kWaveforms } };
    AddControllers(kParams);
    AddControllers({ &waveform, 1 });
    // The table of frequencies is built for the current sample rate, which is why this parameter
    // can't stand in kParams.
    AddController(O::kFrequency, 1000.0f,
                  std::unique_ptr<CCTRLController>(CCTRLTable::CreateTestOscTable(this, GetSampleRate())));
    ResetAllControllersToDefaultValue();
    return 0;
}

void CTestOscShell::ControlChange(long lIndex)
{
    // This happens when the sweep is switched off as well. Releasing the trigger changes neither
    // of the two parameters tested here, so it can't lead back into this method.
    if (lIndex == O::kSweep)
        ReleaseTrigger(); // once switched on, the sweep waits for its trigger
    if (lIndex == O::kWaveform || lIndex == O::kSweep)
        ShowWhatCounts();
}

void CTestOscShell::ShowWhatCounts()
{
    const int iWaveform = int(CtrlValue(O::kWaveform));
    // Three groups decide: with a square, anti-aliasing and frequency count but decorrelation
    // doesn't, and with pink noise it is the reverse. Waveforms of the long menu such as the saw
    // belong to no group and keep all three enabled. A running sweep disables these and the
    // waveform.
    const bool bSweep = CtrlValue(O::kSweep) > 0.0f, bNoise = iWaveform == O::kWhiteNoise || iWaveform == O::kPinkNoise,
               bSine = iWaveform == O::kSine, bEdges = iWaveform == O::kSquare || iWaveform == O::kImpulses;
    SetControllerEnabled(O::kWaveform, !bSweep);
    SetControllerEnabled(O::kAntiAlias, !bSweep && !bSine && !bNoise);
    SetControllerEnabled(O::kFrequency, !bSweep && !bNoise);
    SetControllerEnabled(O::kDecorrelated, !bSweep && !bSine && !bEdges);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

long CTestOscShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    // A note-on with velocity 0 is a note-off in MIDI. It is ignored like any other release, so
    // the tone goes on at the last pitch. A fixed frequency parameter shuts out the keys too.
    if (!m_pFX || pEvent->Kind() != 0x90 || pEvent->GetData2() < 1 ||
        GetController(O::kFrequency)->CheckFlag(C::kFlagFixed))
        return 0;
    // Both tunings are in cents and add up; 0.01 turns them into semitones. Key 81 without
    // detuning gives 880 Hz, and key 69 with 50 cents about 452.9 Hz.
    const float fCents = float(pEvent->m_iDetune) + GetNoteTuning(pEvent->index, pEvent->m_lTime);
    // The engine gets the pitch with the event's time, and the parameter is left alone here; it
    // follows in OnCatchUp.
    m_pFX->PlayAt(pEvent->m_lTime, 440.0f * std::exp2((float(pEvent->index) - 69.0f + 0.01f * fCents) / 12.0f));
    return 0;
}

// First the parameters catch up with what the engine has done by itself: else a value like their outdated one would be
// no change
void CTestOscShell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    if (m_pFX && (lIndex == O::kFrequency || lIndex == O::kSweepTrigger))
        OnCatchUp();
    // A sweep that is about to end still holds its trigger at 1, and setting 1 again would be no
    // change. Released first, the trigger goes from 0 to 1 and starts a new sweep.
    if (m_pFX && lIndex == O::kSweepTrigger && m_pFX->SweepEndsSoon())
        ReleaseTrigger();
    CPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
}

void CTestOscShell::OnCatchUp()
{
    // 0 Hz means that no note has come since the last call. The note is taken from the engine
    // before the parameter is set, so that HasNewNote no longer makes EngineChange hold the
    // frequency back.
    if (const float fHertz = m_pFX->TakeNewNote(); fHertz != 0.0f)
        CtrlSetValue(O::kFrequency, fHertz);
    if (m_pFX->TakeSweepEnd())
        ReleaseTrigger();
}
}

CPlugInShell* NewInstanceCTestOscShell() { return new CTestOscShell(0); }
// The 1 makes it an instrument, with configurations that have outputs only; everything else, the
// handling of keys included, is the same code as for the effect.
CPlugInShell* NewInstanceCTestOscShell_1() { return new CTestOscShell(1); }
