// Fuzz Machine, Face Fuzz and Monster Fuzz: one or two clippers before a voicing filter
#include "dsp/Units.h"
#include "effects/distortion/Distortion.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"
#include <cmath>

// Builds three distortion pedals out of ready-made stages. In each, AddStages lines up the
// clippers and the voicing filter and keeps pointers to the stages that the knobs steer.
// PedalChange then turns knob values into drive, filter frequencies and gains. The voicing tables
// and PedalChange are tied by position, since the knobs address filter bands by row number.
// AddStages has to run before the first PedalChange, because the stage pointers are null until
// then.
inline namespace vxdsp {

namespace {
enum EFuzzParam : int { kFuzz = 2, kFuzzTone, kFuzzLevel };
enum EFaceFuzzParam : int { kFaceFuzz = 2, kFaceVolume };
enum EMonsterFuzzParam : int { kRoar = 2, kGrowl, kMonsterTone, kTexture, kGrain, kMonsterLevel };
} // namespace

// The Level row leaves min, max and positions at 0 and gives its range as seven dB marks instead,
// from -100 to 7.5.
static constexpr TParamRow kFuzzParams[] = {
    // index      kind                name     short    unit  min max positions preset format
    { kFuzz,      EParamKind::Linear, "Fuzz",  "Fuzz",  "dB", 10, 50, 200,      30,    "%.1f" },
    { kFuzzTone,  EParamKind::Linear, "Tone",  "Tone",  "",   0,  1,  100,      0.5f },
    { kFuzzLevel, EParamKind::Volume, "Level", "Level", "dB", 0,  0,  0,        2,     "%f", { .scale = { -100, -60, -20, 0, 2.5f, 3.5f, 7.5f } } },
};
// Both knobs bend at their middle, position 100 of 200, which is also the preset. Fuzz covers 0 to
// 10 dB in the lower half and 10 to 30 dB in the upper half, so a step is 0.1 dB below the middle
// and 0.2 dB above it.
static constexpr TParamRow kFaceParams[] = {
    // index       kind                   name      short     unit  min  max positions preset format
    { kFaceFuzz,   EParamKind::TwoLinear, "Fuzz",   "Fuzz",   "dB", 0,   30, 200,      10,    "%.2f", { .breakValue = 10, .breakPosition = 100 } },
    { kFaceVolume, EParamKind::TwoLinear, "Volume", "Volume", "dB", -30, 0,  200,      -20,   "%.2f", { .breakValue = -20, .breakPosition = 100 } },
};
static constexpr TParamRow kMonsterParams[] = {
    // index         kind                name       short      unit  min max  positions preset format
    { kRoar,         EParamKind::Linear, "Roar",    "Roar",    "dB", 0,  40,  200,      20,    "%.1f" },
    { kGrowl,        EParamKind::Linear, "Growl",   "Growl",   "dB", 0,  20,  100,      10,    "%.1f" },
    { kMonsterTone,  EParamKind::Linear, "Tone",    "Tone",    "",   0,  100, 100,      50,    "%.0f" },
    { kTexture,      EParamKind::Linear, "Texture", "Texture", "",   0,  100, 100,      50,    "%.0f" },
    { kGrain,        EParamKind::Linear, "Grain",   "Grain",   "",   0,  100, 100,      50,    "%.0f" },
    { kMonsterLevel, EParamKind::Volume, "Level",   "Level",   "dB", 0,  0,   0,        -4,    "%f", { .scale = { -100, -60, -40, -20, -4, -0.6f, 4 } } },
};

// PedalChange moves rows 0 and 6 by index for the Tone knob, so a row added or removed before them
// means changing those indices too.
static constexpr TVoicingBand kFuzzVoicing[] = {
    { eBQHighPass1, 240.0f, 1.0f },
    { eBQLowShelf2, 156.0f, 1.1f, 3.0f },
    { eBQPeak, 200.0f, 0.75f, 0.5f },
    { eBQPeak, 355.0f, 0.88f, -3.0f },
    { eBQPeak, 790.0f, 0.51f, -0.5f },
    { eBQPeak, 1000.0f, 2.8f, -5.5f },
    { eBQHighShelf2, 1020.0f, 0.75f, 2.5f },
};
// No knob reaches these bands and the pedal keeps no pointer to them, so here the row numbers are
// not used elsewhere.
static constexpr TVoicingBand kFaceVoicing[] = {
    { eBQHighPass, 162.0f, 0.54f },
    { eBQLowShelf2, 100.0f, 1.1f, 4.0f },
    { eBQPeak, 190.0f, 1.9f, 2.5f },
    { eBQPeak, 1200.0f, 4.0f, -1.5f },
    { eBQPeak, 2100.0f, 2.3f, -1.5f },
    { eBQLowPass, 20000.0f, 0.71f },
};
// Tone addresses rows 0, 1 and 4 by index, and AddStages adjusts the Q from row 1, so the order of
// the rows must stay in step with both.
static constexpr TVoicingBand kMonsterVoicing[] = {
    { eBQHighPass, 86.0f, 0.0f },
    { eBQHighPass, 86.0f, 0.0f },
    { eBQLowShelf2, 100.0f, 2.0f, 5.0f },
    { eBQPeak, 350.0f, 1.9f, -3.5f },
    { eBQHighShelf2, 600.0f, 0.17f },
};

namespace {
class CStompBoxFuzz final : public CStagesPedal
{
public:
    explicit CStompBoxFuzz(bool bStandAlone) : CStagesPedal(eSBBaseTypeFuzz, bStandAlone, kFuzzParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kFuzz, kFuzzTone }; }

    void AddStages(long lChannels) override
    {
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        // This second clipper is fixed: it gets 24.5 dB of drive and is turned down by 17 dB,
        // whatever the knobs say. That is why its pointer is not kept.
        Add<CDistortion>(GetSampleRate(), lChannels)->Coefficients(24.5f, 20000.0f, -17.0f, 0.0f);
        m_pVoicing = Add(NewVoicing(GetSampleRate(), lChannels, kFuzzVoicing))->GetChain();
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // Fuzz goes straight in as the drive in dB. Fields not named here take their defaults from
        // the struct, so a setting made elsewhere would not survive this call.
        if (lIndex == kFuzz)
            m_pClipper->Coefficients(
                { .m_fDriveDb = fValue, .m_fToneHz = 100.0f, .m_fMix = 99.0f, .m_fClipFilterHz = 2200.0f },
                GetSampleRate());
        else if (lIndex == kFuzzTone) {
            // Equal knob steps give equal frequency ratios: 240 Hz at 0, 360 Hz at 0.5 and 540 Hz
            // at 1.
            m_pVoicing->SetFrequency(-1, 0, 240.0f * std::pow(10.0f, 0.3521825f * fValue), true); // up to 540 Hz
            // The high shelf moves along with the high-pass, from -5 dB at 0 through 1.25 dB at
            // the preset of 0.5 to 7.5 dB at 1, so turning up both thins the bass and lifts the
            // treble.
            m_pVoicing->SetGaindB(-1, 6, 12.5f * fValue - 5.0f, true);
        } else if (lIndex == kFuzzLevel)
            SetWetScale(GainFromDb(fValue));
    }

private:
    // Add hands out a plain pointer; this class uses the stage but never deletes it.
    CTS9Distortion* m_pClipper = nullptr;
    CBiquadChain* m_pVoicing = nullptr;
};

class CStompBoxFaceFuzz final : public CStagesPedal
{
public:
    explicit CStompBoxFaceFuzz(bool bStandAlone) : CStagesPedal(eSBBaseTypeFaceFuzz, bStandAlone, kFaceParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kFaceFuzz }; }

    void AddStages(long lChannels) override
    {
        m_pClipper = Add<CDistortion>(GetSampleRate(), lChannels);
        Add(NewVoicing(GetSampleRate(), lChannels, kFaceVoicing));
    }
    // One call sets both the drive and the output level, so either knob sends both. The arguments
    // are ignored and the values read back with CtrlValue, which must already hold the new
    // setting. At the presets the drive is 10 + 8.5 = 18.5 dB and the level -20 dB.
    void PedalChange(long, float) override
    {
        m_pClipper->Coefficients(CtrlValue(kFaceFuzz) + 8.5f, 5300.0f, CtrlValue(kFaceVolume), 0.0f);
    }

private:
    CDistortion* m_pClipper = nullptr;
};

class CStompBoxMonsterFuzz final : public CStagesPedal
{
public:
    explicit CStompBoxMonsterFuzz(bool bStandAlone) : CStagesPedal(eSBBaseTypeMonsterFuzz, bStandAlone, kMonsterParams)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kRoar, kGrowl }; }

    void AddStages(long lChannels) override
    {
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        m_pDistortion = Add<CDistortion>(GetSampleRate(), lChannels);
        m_pVoicing = Add(NewVoicing(GetSampleRate(), lChannels, kMonsterVoicing))->GetChain();
        // This edits a band of the finished chain, so it has to follow NewVoicing.
        m_pVoicing->SetQ_VariButtN(-1, 1, 0.57f, 4, 1, true);
    }
    // Growl, Tone and Level each have a branch of their own. Roar, Texture and Grain share the
    // last one, because the clipper takes its settings as one set and all three must be read again
    // when one changes. At the presets that gives 20 + 10 = 30 dB of drive, a tone frequency of 20
    // * 10^1.5, about 632 Hz, and a symmetry of 0. Texture spans 20 Hz to 20 kHz.
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kGrowl)
            m_pDistortion->Coefficients(fValue + 20.0f, 3500.0f, 0.0f, 0.0f);
        else if (lIndex == kMonsterTone) {
            // Both high-passes move together; if one stayed behind, the steep common slope would
            // split into two corners. The preset of 50 puts them near 88 Hz.
            for (int b : { 0, 1 })
                m_pVoicing->SetFrequency(-1, b, 35.0f * std::pow(10.0f, 0.007983546f * fValue), true); // up to 220 Hz
            // The shelf runs from -8 to 8 dB and is flat at 50. The band's overall gain falls from
            // -3 to -12 dB meanwhile, so that a brighter tone does not get louder by the full 16
            // dB.
            m_pVoicing->SetGaindB(-1, 4, 0.16f * fValue - 8.0f, false);
            m_pVoicing->SetGain(-1, 4, GainFromDb(-0.09f * fValue - 3.0f), true);
        } else if (lIndex == kMonsterLevel)
            SetWetScale(GainFromDb(fValue));
        else
            m_pClipper->Coefficients({ .m_fDriveDb = CtrlValue(kRoar) + 10.0f,
                                       .m_fToneHz = 20.0f * std::pow(10.0f, 0.03f * CtrlValue(kTexture)),
                                       .m_fSymmetry = 2.0f * CtrlValue(kGrain) - 100.0f, // loudest at 50 on purpose
                                       .m_fClipFilterHz = 160.0f,
                                       .m_fShelfDb = 12.0f,
                                       .m_fShelfHz = 1000.0f },
                                     GetSampleRate());
    }

private:
    CTS9Distortion* m_pClipper = nullptr;
    CDistortion* m_pDistortion = nullptr;
    CBiquadChain* m_pVoicing = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxFuzz, 3)
VXDSP_PEDAL(CStompBoxFaceFuzz, 13)
VXDSP_PEDAL(CStompBoxMonsterFuzz, 14)
