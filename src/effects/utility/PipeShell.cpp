// "Pipe": the input excites strings, which are heard in its place
#include "dsp/FiniteSound.h"
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/blocks/mixing/Scaler.h"
#include "dsp/blocks/mixing/Xfader.h"
#include "dsp/strings/FDString.h"
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"
#include "framework/Source.h"
#include <utility>

inline namespace vxdsp {

namespace {
enum EPipeParam : int {
    kMix = 1, kModes, kTune, kRelativeTune, kStretch, kDamp, kHighDamp, kPickupA, kPickupB, kSpread, kAutoGain,
    kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                name               short       unit min  max  positions preset format
    { kMix,          EParamKind::Linear, "Mix",             "Mix",      "",  0,   1,   100, 1 },
    { kModes,        EParamKind::Linear, "Modes",           "Modes",    "",  1,   128, 127, 20 },
    { kTune,         EParamKind::Linear, "basic Tune",      "Tune",     "",  0,   120, 120, 60 },
    { kRelativeTune, EParamKind::Linear, "rel. Tune",       "relTune",  "",  -60, 36,  96,  0 },
    { kStretch,      EParamKind::Linear, "Stretch",         "Stretch",  "",  0,   1,   100, 0 },
    { kDamp,         EParamKind::Linear, "Damp",            "Damp",     "",  0,   1,   100, 0.4f },
    { kHighDamp,     EParamKind::Linear, "HFDamp",          "HFDamp",   "",  0,   1,   100, 0.4f },
    { kPickupA,      EParamKind::Linear, "Pickup A Pos",    "PickAPos", "",  0,   1,   100, 0 },
    { kPickupB,      EParamKind::Linear, "Pickup B Pos",    "PickBPos", "",  0,   1,   100, 0 },
    { kSpread,       EParamKind::Linear, "Stereo Spread",   "Stereo",   "",  0,   1,   100, 0 },
    { kAutoGain,     EParamKind::Linear, "Auto Gain Depth", "AutoGain", "",  0,   1,   100, 0, "%f", { .flags = CCTRLController::kFlagPlayed } },
};

namespace {
// A string that a sound excites at its left end, with pickups in two places
struct TDrivenString
{
    // The string receives pointers to the exciter and the pickups beside it, so the object has to
    // keep its address; CPipeFX holds it by unique_ptr for that.
    explicit TDrivenString(CProcData& procData);
    void Start(float fNote);
    void Reset();

    CFDString m_String;
    CFDExcite m_Exciter;
    CFDPickup m_aPickups[2];
};
} // namespace

// Joins the parts so that processing m_String is enough: CPipeFX never processes the exciter or
// the pickups itself. The exciter takes its sound from outside and sits at position 0, the left
// end.
TDrivenString::TDrivenString(CProcData& procData)
    : m_String(procData, nullptr, 0, 128),
      m_Exciter(procData, nullptr), m_aPickups{ CFDPickup(procData), CFDPickup(procData) }
{
    CFDExcite* pExciter = &m_Exciter;
    CFDPickup* apPickups[] = { &m_aPickups[0], &m_aPickups[1] };
    m_String.SetExciters(1, &pExciter);
    m_String.SetPickups(2, apPickups);
    m_Exciter.SetType(CFDExcite::kExternal);
    m_Exciter.SetRelPosition(0.0f);
    for (CFDPickup& pickup : m_aPickups)
        pickup.SetRelPosition(0.0f);
}

// A string that still rings goes on with the new note
void TDrivenString::Start(float fNote)
{
    // The string comes first, because it returns its number of elements, which the exciter and the
    // pickups need for their own start.
    const long lElements = m_String.SetStart(1.0f, fNote, 1.0f, 0.0f);
    m_String.Start();
    m_Exciter.SetStart(1.0f, fNote, lElements);
    m_Exciter.Start();
    for (CFDPickup& pickup : m_aPickups) {
        pickup.SetStart(fNote, lElements);
        pickup.Start();
    }
}

// Both callers follow this with Start, which sets the string up again for the current note.
void TDrivenString::Reset()
{
    m_String.Reset();
    m_Exciter.Reset();
}

namespace {
// Each input excites a string of its own, and each string has two pickups. m_Mixer pans these up
// to four signals to stereo, m_AutoGain can then compare their level with that of the input, and
// m_aMix fades between the input and the result. The blocks are wired once in the constructor
// through m_Controls and m_Sounds, so OnProcess only has to run them in the right order.
class CPipeFX final : public CBasicFX
{
public:
    CPipeFX(float fFs, long lInputs);

    void Set(int iParam, float fValue);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512;
    // Values that glide; the first four in the order of a string's modulations
    enum EControl : int {
        // kPlaces takes two slots, one for each pickup, which is why kMixControl comes two later.
        // Slots 0 to 6 are filled by m_vpSources and the two levels by the envelope followers.
        kPitch, kStiffness, kHighLoss, kLoss, kPlaces, kMixControl = kPlaces + 2, kInputLevel, kOutputLevel,
        kNumControls
    };
    // Slots 0 to 3 hold the pickups of up to two strings, 4 and 5 the copied inputs. With a mono
    // input 2, 3 and 5 stay unused.
    enum ESound : int { kStrings, kInputs = kStrings + 4, kNumSounds = kInputs + 2 }; // m_Mixer writes to the first two

    float* Control(int i) { return &m_Controls[i * m_ProcData.m_lNumControlBlocks]; }
    float* Sound(int i) { return &m_Sounds[i * kMaxFrames]; }

    // Declared first, because the buffers and blocks below are constructed from it.
    CProcData m_ProcData;
    CAlignedBuffer<float> m_Controls, m_Sounds;
    std::vector<std::unique_ptr<CSource>> m_vpSources; // for the controls up to kMixControl
    std::vector<std::unique_ptr<TDrivenString>> m_vpStrings;
    CMixer m_Mixer;
    CEnvFollower m_InputLevel, m_OutputLevel;
    CScaler m_AutoGain;
    CXfader m_aMix[2];
    float m_fNote = 60.0f, m_fRelativeNote = 0.0f;
    // 0 lies below the controller's smallest value of 1, so the first number of modes that arrives
    // always starts the strings.
    long m_lModes = 0;
    bool m_bAutoGain = false;
};
} // namespace

CPipeFX::CPipeFX(float fFs, long lInputs)
    : CBasicFX(fFs, lInputs, 2, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Controls(size_t(kNumControls * m_ProcData.m_lNumControlBlocks)), m_Sounds(kNumSounds * kMaxFrames),
      m_Mixer(m_ProcData, 2 * lInputs, 2, nullptr), m_InputLevel(m_ProcData), m_OutputLevel(m_ProcData),
      m_AutoGain(m_ProcData), m_aMix{ CXfader(m_ProcData), CXfader(m_ProcData) }
{
    // Up to and including kMixControl: one source for each control that a parameter sets.
    for (int i = 0; i <= kMixControl; ++i) {
        m_vpSources.push_back(std::make_unique<CSource>(m_ProcData, 0));
        m_vpSources.back()->SetOutput(0, Control(i));
        m_vpSources.back()->SetTime(50.0f);
    }
    for (int i = 0; i < int(lInputs); ++i) {
        m_vpStrings.push_back(std::make_unique<TDrivenString>(m_ProcData));
        TDrivenString& string = *m_vpStrings.back();
        // The number of the control doubles as the number of the modulation, so the first four
        // values of EControl cannot be reordered alone.
        for (int m = kPitch; m <= kLoss; ++m)
            string.m_String.SetModulation(m, Control(m));
        string.m_Exciter.SetInput(0, Sound(kInputs + i));
        m_InputLevel.SetInput(i, Sound(kInputs + i));
        for (int c = 0; c < 2; ++c) {
            string.m_aPickups[c].SetModulation(0, Control(kPlaces + c));
            // String i and pickup c share slot 2 * i + c, which is also the mixer's input: the
            // right string's pickup B is 3. The pans in Set count the same way.
            string.m_String.SetOutput(c, Sound(2 * i + c));
            m_Mixer.SetInput(2 * i + c, Sound(2 * i + c));
        }
    }
    m_InputLevel.SetOutput(0, Control(kInputLevel));
    m_OutputLevel.SetOutput(0, Control(kOutputLevel));
    for (CEnvFollower* p : { &m_InputLevel, &m_OutputLevel }) {
        p->SetAttack(100.0f);
        p->SetRelease(200.0f);
    }
    m_AutoGain.SetModulation(0, Control(kInputLevel));
    m_AutoGain.SetModulation(1, Control(kOutputLevel));
    // From the mixer on, the work is done in place in slots 0 and 1. The mixer overwrites the
    // first string's pickups there, the follower measures the result, and the gain changes it.
    for (int c = 0; c < 2; ++c) {
        m_Mixer.SetOutput(c, Sound(c));
        m_OutputLevel.SetInput(c, Sound(c));
        m_AutoGain.SetInput(c, Sound(c));
        m_AutoGain.SetOutput(c, Sound(c));
        m_aMix[c].SetMode(1);
        m_aMix[c].SetModulation(0, Control(kMixControl));
        // Input 1 is the sound of the strings. Input 0, the dry sound, changes with the host's
        // buffers and is set in OnProcess.
        m_aMix[c].SetInput(1, Sound(c));
    }
}

void CPipeFX::Set(int iParam, float fValue)
{
    const auto glide = [&](int iControl) { m_vpSources[iControl]->SetValue(fValue, false); };
    switch (iParam) {
    case kMix: glide(kMixControl); break;
    case kModes:
        // The exchange stores the new number and returns the old one. Fractions are cut off first,
        // so going from 20.2 to 20.7 restarts nothing.
        if (std::exchange(m_lModes, long(fValue)) == long(fValue)) // only a new number restarts the strings
            break;
        for (auto& pString : m_vpStrings) {
            pString->m_String.SetNumElements(long(fValue));
            pString->Reset();
            pString->Start(m_fNote);
        }
        break;
    case kTune:
        m_fNote = fValue;
        for (auto& pString : m_vpStrings)
            pString->Start(m_fNote);
        // Both tunings meet in one control that holds their sum: a note of 60 and a relative
        // tuning of -12 give 48. Only the basic tune starts the strings anew; the relative one
        // bends them while they ring.
        m_vpSources[kPitch]->SetValue(m_fNote + m_fRelativeNote, true);
        break;
    case kRelativeTune:
        m_fRelativeNote = fValue;
        m_vpSources[kPitch]->SetValue(m_fNote + m_fRelativeNote, false);
        break;
    case kStretch: glide(kStiffness); break;
    case kDamp: glide(kLoss); break;
    case kHighDamp: glide(kHighLoss); break;
    case kPickupA: glide(kPlaces); break;
    case kPickupB: glide(kPlaces + 1); break;
    case kSpread: // in stereo the left string's pickup A and the right one's B stay outside
        if (m_lNumInputs == 2) {
            m_Mixer.SetPan(0, -1.0f);
            // A spread of 0 puts both pickups of a string on its own side, 0.5 moves the inner two
            // to the middle, and 1 carries them over to the opposite side.
            m_Mixer.SetPan(1, 2.0f * fValue - 1.0f);
            m_Mixer.SetPan(2, 1.0f - 2.0f * fValue);
            m_Mixer.SetPan(3, 1.0f);
        } else {
            // One string lies in the middle at 0, and its pickups move apart to 1 and -1.
            m_Mixer.SetPan(0, fValue);
            m_Mixer.SetPan(1, -fValue);
        }
        break;
    case kAutoGain:
        m_AutoGain.SetDepth(fValue);
        // At a depth of 0 OnProcess skips the followers and the gain altogether.
        m_bAutoGain = fValue != 0.0f;
        break;
    default: break;
    }
}

void CPipeFX::Reset()
{
    for (auto& pSource : m_vpSources)
        pSource->Reset();
    for (auto& pString : m_vpStrings) {
        pString->Reset();
        // Uses the basic note alone; the relative tuning comes back through the control kPitch.
        pString->Start(m_fNote);
    }
    m_Mixer.Reset();
    m_InputLevel.Reset();
    m_OutputLevel.Reset();
    m_AutoGain.Reset();
}

long CPipeFX::OnProcess(TProcessInfo* pInfo)
{
    // The blocks share m_ProcData, so the length of this block has to be set before the first of
    // them runs.
    m_ProcData.BeginBlock(pInfo->m_lFrames);
    // The sources go first, because they fill the controls that the strings, pickups and faders
    // read in this block.
    for (auto& pSource : m_vpSources)
        pSource->Process();
    for (long i = 0; i < m_lNumInputs; ++i) {
        // The strings and m_InputLevel work on this copy, while the dry side of the mix reads the
        // host's buffer directly.
        CopyFinite(pInfo->m_ppInputs[i], Sound(kInputs + int(i)), pInfo->m_lFrames);
        m_vpStrings[i]->m_String.Process();
    }
    m_Mixer.Process();
    // Needs the mixer's output, and both levels before the gain that compares them.
    if (m_bAutoGain) {
        m_InputLevel.Process();
        m_OutputLevel.Process();
        m_AutoGain.Process();
    }
    for (long c = 1; c >= 0; --c) { // backwards, because a mono input may be the left output's buffer
        // With a mono input both outputs take channel 0, since min(1, 0) is 0.
        m_aMix[c].SetInput(0, pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)]);
        m_aMix[c].SetOutput(0, pInfo->m_ppOutputs[c]);
        m_aMix[c].Process();
    }
    return pInfo->m_lFrames;
}

namespace {
class CPipeShell final : public CPlugInShell
{
public:
    CPipeShell() : CPlugInShell("Pipe", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(218), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "strings that ring along with a sound";
    }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long GetNumControllers() const override { return kNumParams; }
    // A string without losses never ends, and the frequencies of its upper modes differ a little between sample rates
    unsigned GetPeculiarities() const override { return kRemembersLoudness | kMeasuresInFrames; }

    long OnSetup() override
    {
        // CPipeFX writes to outputs 0 and 1 without a check, so any other layout is refused before
        // it is made.
        if (NumOutputChannels() != 2)
            return kErrLayout;
        m_pFX = std::make_unique<CPipeFX>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Set switches on EPipeParam, so the controller's index is passed on unchanged.
    void EngineChange(long lIndex, float fValue) override { m_pFX->Set(int(lIndex), fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CPipeFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCPipeShell() { return new CPipeShell; }
