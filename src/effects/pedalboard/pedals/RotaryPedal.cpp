// Twirl Cab: the organ's rotary speaker, overdriven
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "instruments/organ/rotary/LeslieFX.h"

// Sends each input through a rotary speaker of its own and then distorts what the microphones pick
// up. SubclassSetup builds the speakers and the distortion before the controllers, since
// PedalChange passes values on to them. Drive and Bright concern only the distortion, and the
// other knobs go to every speaker alike. The microphone angle takes a detour: it is stored when
// the layout changes and applied by the next SubclassExecute.
inline namespace vxdsp {

namespace {
enum ERotaryPedalParam : int { kSpeed = 2, kResponse, kDrive, kCabinet, kFastRate, kBright };
} // namespace

static constexpr TParamRow kParams[] = {
    // index     kind                name         short        unit  min max positions preset format
    { kSpeed,    EParamKind::Menu,   "Speed",     "Speed",     "",   0,  0,  0,        0,    "%f",   { .menu = { { "Slow" }, { "Brake" }, { "Fast" } } } },
    { kResponse, EParamKind::Linear, "Response",  "Response",  "",   0,  4,  80,       2 },
    { kDrive,    EParamKind::Linear, "Drive",     "Drive",     "dB", 0,  12, 120,      2.5f, "%.1f" },
    { kCabinet,  EParamKind::Menu,   "Cabinet",   "Cabinet",   "",   0,  0,  0,        1,    "%f",   { .menu = { { "Wood", CLeslie::kWood }, { "Proline", CLeslie::kProline }, { "Single", CLeslie::kSingle }, { "Split", CLeslie::kSplit } } } },
    { kFastRate, EParamKind::Linear, "Fast Rate", "Fast Rate", "",   0,  8,  160,      6 },
    { kBright,   EParamKind::OnOff,  "Bright",    "Bright",    "",   0,  0,  0,        0,    "%f",   { .softMute = true } },
};

namespace {
// Stereo inputs have a speaker for each side, with one microphone
class CStompBoxRotary final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxRotary(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeRotary, bStandAlone) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kSpeed }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        // Setup may find speakers from an earlier run; without clearing, their number would no
        // longer match the inputs.
        m_vSpeakers.clear();
        for (long c = 0; c < NumInputChannels(); ++c) {
            // Each speaker takes one input channel but is built for all output channels, so a mono
            // input can still be heard in stereo.
            auto pFX = std::make_unique<CLeslieFX>(GetMaxFrames(), GetSampleRate(), 1, NumOutputChannels(), false);
            CLeslie& speaker = pFX->GetLeslie();
            speaker.SetUpperAmpMod(0.25f);
            speaker.SetUpperAmpModAngle(90.0f);
            for (long lMic : { 0, 1 }) {
                speaker.SetHornAmpMod(lMic, 0.29f);
                speaker.SetHornAmpForm(lMic, 0.0f);
            }
            speaker.SetRotorMode(CLeslie::kNormal);
            speaker.SetMicDistance(0.0f);
            m_vSpeakers.push_back(std::move(pFX));
        }
        m_fMicAngle = NumOutputChannels() == 1 ? 0.0f : 120.0f;
        // No real angle is negative, so the first block sees a difference and sets the angle on
        // the new speakers.
        m_fSetMicAngle = -1.0f;
        m_pDrive = std::make_unique<CTS9Distortion>(GetSampleRate(), NumOutputChannels(), 512, IsRenderQualityOne());
        AddPedalState();
        AddControllers(kParams);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // The distortion takes its coefficients as a set, hence both knobs are read back. Bright
        // is 0 or 1, which makes the shelf 0 or 10 dB.
        if (lIndex == kDrive || lIndex == kBright) {
            m_pDrive->Coefficients({ .m_fDriveDb = CtrlValue(kDrive),
                                     .m_fToneHz = 120.0f,
                                     .m_fMix = 50.0f,
                                     .m_fClipFilterHz = 4400.0f,
                                     .m_fLowPassHz = 2000.0f,
                                     .m_fShelfDb = 10.0f * CtrlValue(kBright),
                                     .m_fShelfHz = 2000.0f,
                                     .m_fOutputDb = 10.0f },
                                   GetSampleRate());
            return;
        }
        for (const auto& pFX : m_vSpeakers) {
            CLeslie& speaker = pFX->GetLeslie();
            switch (lIndex) {
            case kSpeed: speaker.SetSpeed(fValue); break;
            case kResponse: speaker.SetAccDecScale(fValue); break;
            // The menu entries carry the CLeslie cabinet constants as their values, so the number
            // needs no translation.
            case kCabinet: speaker.SetCabinetType(long(fValue)); break;
            case kFastRate: // the rotors turn at slightly different speeds
                // A Fast Rate of 6 gives 6.06 for the upper rotor and 5.94 for the lower.
                speaker.SetUpperFastRate(1.01f * fValue);
                speaker.SetLowerFastRate(0.99f * fValue);
                break;
            }
        }
    }
    // A mono slot has one microphone
    void IOConfigChanged(long lLayout) override
    {
        // Layout 0 puts the microphones at 0 degrees, 1 and 2 at 120; other numbers leave the
        // angle as it was. The speakers are not touched here.
        if (lLayout >= 0 && lLayout <= 2)
            m_fMicAngle = lLayout == 0 ? 0.0f : 120.0f;
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // The shared value is read once into fAngle, so the comparison, the stored copy and the
        // speakers all use the same angle even if it changes meanwhile.
        if (const float fAngle = m_fMicAngle; fAngle != m_fSetMicAngle) {
            m_fSetMicAngle = fAngle;
            for (const auto& pFX : m_vSpeakers)
                pFX->GetLeslie().SetMicAngle(fAngle);
        }
        float** const ppOut = pInfo->m_ppOutputs;
        if (m_vSpeakers.size() == 2)
            for (long c : { 0, 1 }) {
                // Each speaker gets just the output of its own side and null for the other, so
                // left and right stay apart and neither overwrites the other.
                float* apOut[2] = { c == 0 ? ppOut[0] : nullptr, c == 1 ? ppOut[1] : nullptr };
                TProcessInfo side(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs + c, apOut);
                m_vSpeakers[c]->Process(&side);
            }
        else
            m_vSpeakers[0]->Process(pInfo);
        // Works in place on the outputs, so it must come after the speakers. The clipper therefore
        // receives the swings in level that the rotors make.
        TProcessInfo drive(pInfo->m_lPosition, pInfo->m_lFrames, ppOut, ppOut);
        m_pDrive->Process(&drive);
    }
    void OnReset() override
    {
        for (const auto& pFX : m_vSpeakers)
            pFX->Reset();
        m_pDrive->Reset();
    }

private:
    std::vector<std::unique_ptr<CLeslieFX>> m_vSpeakers;
    std::unique_ptr<CTS9Distortion> m_pDrive;
    TShared<float> m_fMicAngle{ 120.0f }; // degrees
    // The angle last given to the speakers, compared with m_fMicAngle in each block.
    float m_fSetMicAngle = -1.0f;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxRotary, 19)
