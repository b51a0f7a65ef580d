// DovuZaru: an asymmetric clipper doubles the pitch, and a filter with the resonances of a small speaker gives it its
// voice
#include "dsp/Units.h"
#include "dsp/filters/FIRFilter.h"
#include "dsp/filters/ImpulseResponse.h"
#include "effects/distortion/Distortion.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"
#include <array>
#include <cmath>

// Chains a fixed clipper, an adjustable asymmetric clipper and a long FIR filter. The filter is
// computed once, when the stages are added, from a table of gains over frequency, and no knob
// changes it afterwards. Fuzz and Tone both act on the second clipper, while Level only scales the
// finished sound. AddStages must come before PedalChange, which uses the second clipper's pointer.
inline namespace vxdsp {

namespace {
enum EOctaFuzzParam : int { kFuzz = 2, kLevel, kTone };
} // namespace

// Fuzz bends at its middle: the lower 100 positions cover 0 to 20 dB in steps of 0.2 dB, the upper
// 100 cover 20 to 30 dB in steps of 0.1 dB, so the strong settings can be set more finely.
static constexpr TParamRow kParams[] = {
    // index  kind                   name     short    unit  min max  positions preset format
    { kFuzz,  EParamKind::TwoLinear, "Fuzz",  "Fuzz",  "dB", 0,  30,  200,      20,    "%.1f", { .breakValue = 20, .breakPosition = 100 } },
    { kLevel, EParamKind::Linear,    "Level", "Level", "dB", -6, 6,   120,      0,     "%.1f" },
    { kTone,  EParamKind::Linear,    "Tone",  "Tone",  "",   0,  100, 100,      50,    "%.0f" },
};

// Gains at 0 Hz, and from 20 Hz on at 100 frequencies a decade
// clang-format off
static constexpr std::array<float, 306> kVoice = {
    1.0f, 0.953f, 0.915f, 0.891f, 0.879f, 0.862f, 0.846f, 0.829f, 0.81f, 0.793f, 0.776f, 0.76f, 0.745f, 0.731f, 0.718f,
    0.706f, 0.695f, 0.685f, 0.676f, 0.668f, 0.661f, 0.656f, 0.653f, 0.652f, 0.652f, 0.655f, 0.659f, 0.665f, 0.673f, 0.682f,
    0.694f, 0.708f, 0.725f, 0.745f, 0.768f, 0.797f, 0.83f, 0.868f, 0.913f, 0.963f, 1.018f, 1.075f, 1.13f, 1.179f, 1.216f,
    1.238f, 1.243f, 1.233f, 1.212f, 1.182f, 1.147f, 1.11f, 1.071f, 1.031f, 0.991f, 0.952f, 0.917f, 0.886f, 0.863f, 0.847f,
    0.84f, 0.84f, 0.845f, 0.856f, 0.868f, 0.88f, 0.886f, 0.881f, 0.861f, 0.823f, 0.77f, 0.707f, 0.645f, 0.59f, 0.548f,
    0.522f, 0.51f, 0.511f, 0.523f, 0.548f, 0.583f, 0.632f, 0.694f, 0.772f, 0.866f, 0.973f, 1.088f, 1.208f, 1.334f, 1.469f,
    1.615f, 1.772f, 1.933f, 2.078f, 2.173f, 2.197f, 2.151f, 2.058f, 1.953f, 1.877f, 1.863f, 1.926f, 2.068f, 2.283f, 2.551f,
    2.834f, 3.074f, 3.228f, 3.301f, 3.323f, 3.315f, 3.292f, 3.281f, 3.291f, 3.282f, 3.189f, 2.99f, 2.712f, 2.41f, 2.14f,
    1.942f, 1.842f, 1.855f, 1.98f, 2.196f, 2.454f, 2.682f, 2.784f, 2.698f, 2.467f, 2.179f, 1.894f, 1.651f, 1.486f, 1.411f,
    1.404f, 1.429f, 1.476f, 1.547f, 1.646f, 1.736f, 1.775f, 1.775f, 1.767f, 1.737f, 1.65f, 1.538f, 1.461f, 1.42f, 1.379f,
    1.342f, 1.344f, 1.401f, 1.491f, 1.597f, 1.712f, 1.815f, 1.865f, 1.856f, 1.8f, 1.727f, 1.68f, 1.69f, 1.75f, 1.818f,
    1.862f, 1.864f, 1.811f, 1.717f, 1.626f, 1.573f, 1.57f, 1.616f, 1.709f, 1.826f, 1.904f, 1.884f, 1.775f, 1.613f, 1.42f,
    1.256f, 1.185f, 1.232f, 1.391f, 1.68f, 2.15f, 2.769f, 3.323f, 3.593f, 3.608f, 3.483f, 3.249f, 2.958f, 2.719f, 2.62f,
    2.616f, 2.606f, 2.561f, 2.516f, 2.514f, 2.533f, 2.542f, 2.565f, 2.63f, 2.748f, 2.899f, 3.046f, 3.175f, 3.272f, 3.32f,
    3.317f, 3.263f, 3.18f, 3.084f, 2.983f, 2.902f, 2.844f, 2.777f, 2.693f, 2.613f, 2.548f, 2.48f, 2.38f, 2.254f, 2.112f,
    1.962f, 1.819f, 1.686f, 1.568f, 1.471f, 1.385f, 1.308f, 1.241f, 1.185f, 1.138f, 1.096f, 1.064f, 1.032f, 0.974f, 0.885f,
    0.781f, 0.684f, 0.6f, 0.532f, 0.487f, 0.464f, 0.456f, 0.451f, 0.44f, 0.418f, 0.391f, 0.365f, 0.34f, 0.318f, 0.3f,
    0.286f, 0.271f, 0.257f, 0.245f, 0.238f, 0.239f, 0.251f, 0.272f, 0.296f, 0.314f, 0.323f, 0.32f, 0.308f, 0.292f, 0.278f,
    0.273f, 0.28f, 0.297f, 0.32f, 0.353f, 0.399f, 0.455f, 0.515f, 0.578f, 0.643f, 0.704f, 0.757f, 0.8f, 0.832f, 0.858f,
    0.876f, 0.883f, 0.881f, 0.873f, 0.864f, 0.855f, 0.849f, 0.848f, 0.854f, 0.867f, 0.886f, 0.909f, 0.935f, 0.965f, 0.997f,
    1.028f, 1.05f, 1.061f, 1.052f, 1.03f, 1.0f,
};
// clang-format on

static std::unique_ptr<CFIRFilterFX> NewVoice(float fFs, long lChannels)
{
    // Frequencies for the gains in kVoice, one for one. Entry 0 keeps the 0 Hz it is initialised
    // with, because a logarithmic scale never reaches it; the loop therefore starts at 1. Entry 1
    // is 20 Hz, entry 101 is 200 Hz, and the last, 305, is about 21.9 kHz, just under half of a
    // 44.1 kHz sample rate.
    std::array<float, kVoice.size()> aHz{};
    for (size_t i = 1; i < aHz.size(); ++i)
        aHz[i] = 20.0f * std::pow(10.0f, 0.01f * float(i - 1));
    // The length doubles with the rate so that the filter spans the same time: 1024 samples at 48
    // kHz, 2048 at 96 kHz and 4096 at 192 kHz are 21.3 ms each. With a fixed length, higher rates
    // would blur the narrow low resonances.
    const long lOrder = fFs < 60000.0f ? 10 : fFs < 120000.0f ? 11 : 12; // the same resonances at any rate
    CImpulseResponse response(fFs, lOrder);
    response.SetMagResponse(long(aHz.size()), aHz.data(), kVoice.data(), true);
    auto pFX = std::make_unique<CFIRFilterFX>(fFs, lChannels, lChannels, 512, 1L << lOrder);
    CFIRFilter& filter = *pFX->GetFilter();
    // The gains in the table are meant as they stand, up to 3.608 or about 11 dB, so the filter
    // must not rescale them.
    filter.SetAutoScaleMode(CFIRFilter::kNone);
    filter.SetRelWindowWidth(0.25f);
    // Only the part of the response above -60 dB is used, which leaves out a tail too quiet to
    // matter and saves work in the convolution. The filter was created with room for the full 1 <<
    // lOrder samples.
    filter.SetIR(0, 0, response.GetIRLengthAboveThreshold(-60.0f), 0, response.GetIRData(), 1.0f);
    return pFX;
}

namespace {
class CStompBoxDovuZaru final : public CStagesPedal
{
public:
    explicit CStompBoxDovuZaru(bool bStandAlone) : CStagesPedal(eSBBaseTypeDovuZaru, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kFuzz }; }

    // The stages run in the order they are added. The first clipper drives the input by 30 dB and
    // takes 31.5 dB off again, so notes reach the octave stage at a more even level; the voice
    // comes last and so also shapes the harmonics of both clippers.
    void AddStages(long lChannels) override
    {
        Add<CDistortion>(GetSampleRate(), lChannels)->Coefficients(30.0f, 20000.0f, -31.5f, 0.0f);
        m_pOctave = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        Add(NewVoice(GetSampleRate(), lChannels));
    }
    // Fuzz and Tone share a branch because the clipper takes all its settings at once, the fixed
    // ones included. At the presets the drive is 20 + 20 = 40 dB and the mix 0.4 * 50 = 20; Tone
    // can raise the mix to 40 at most. The symmetry stays at 100, since the doubled pitch depends
    // on the clipping being lopsided.
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
        else
            m_pOctave->Coefficients({ .m_fDriveDb = CtrlValue(kFuzz) + 20.0f,
                                      .m_fToneHz = 1200.0f,
                                      .m_fSymmetry = 100.0f,
                                      .m_fMix = 0.4f * CtrlValue(kTone),
                                      .m_fClipFilterHz = 3900.0f,
                                      .m_fLowPassHz = 5000.0f,
                                      .m_fShelfDb = 7.5f,
                                      .m_fShelfHz = 2200.0f,
                                      .m_fInputDb = -14.0f,
                                      .m_fOutputDb = 18.0f },
                                    GetSampleRate());
    }

private:
    // The only stage that the knobs change, hence the only pointer kept; this class does not
    // delete it.
    CTS9Distortion* m_pOctave = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxDovuZaru, 12)
