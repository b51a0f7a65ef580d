// Grinder and Rawk: a compressor, a clipper that keeps the highs, and a voicing filter with a movable cut
#include "dsp/Units.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// Both pedals share these numbers, though only Grinder has a row for kScoop.
enum EDistortionPedalParam : int { kDrive = 2, kFilter, kLevel, kScoop };
} // namespace

static constexpr TParamRow kGrinderParams[] = {
    // index   kind                name          short         unit  min  max   positions preset format
    { kDrive,  EParamKind::Linear, "Grind",      "Grind",      "dB", 10,  50,   200,      30,    "%.1f" },
    { kFilter, EParamKind::Log,    "Filter",     "Filter",     "Hz", 200, 1600, 127,      590,   "%f", { .digits = -2 } },
    { kLevel,  EParamKind::Volume, "Level",      "Level",      "dB", 0,   0,    0,        -5,    "%f", { .scale = { -100, -60, -20, 0, 2.5f, 3.5f, 7.5f } } },
    { kScoop,  EParamKind::Menu,   "Full/Scoop", "Full/Scoop", "",   0,   0,    0,        0,     "%f", { .menu = { { "Full" }, { "Scoop" } } } },
};
static constexpr TParamRow kRawkParams[] = {
    // index   kind                name      short     unit  min max  positions preset format
    { kDrive,  EParamKind::Linear, "Crunch", "Crunch", "dB", 0,  50,  100,      25,    "%.1f" },
    { kFilter, EParamKind::Linear, "Tone",   "Tone",   "",   0,  100, 100,      25,    "%.0f" },
    { kLevel,  EParamKind::Linear, "Level",  "Level",  "dB", 0,  10,  100,      5,     "%.1f" },
};

// The code refers to these bands by position: 0 is the cut that Filter and Full/Scoop change, 2
// and 3 are the low-pass sections whose Q is set in AddStages. Moving a row means changing those
// calls too.
static constexpr TVoicingBand kGrinderVoicing[] = {
    { eBQPeak, 475.0f, 0.71f, -9.0f },
    { eBQHighPass, 100.0f, 1.4f },
    { eBQLowPass, 3200.0f, 0.0f }, // two sections of one steep filter
    { eBQLowPass, 3200.0f, 0.0f },
};
// The cut must stay first here as well, since Tone moves band 0.
static constexpr TVoicingBand kRawkVoicing[] = {
    { eBQPeak, 1000.0f, 2.1f, -8.0f },
    { eBQHighPass, 180.0f, 1.3f },
    { eBQLowPass1, 4450.0f, 0.71f },
};

namespace {
// Holds what the two pedals share: the chain of stages and the clipper's settings. A derived pedal
// hands in its parameters, its voicing table and the compressor's make-up gain, and turns its
// knobs into calls of SetDrive, m_pVoicing and SetWetScale.
class CDistortionPedal : public CStagesPedal
{
public:
    CDistortionPedal(ESBBaseStompBoxType eType, bool bStandAlone, std::span<TParamRow const> params,
                     std::span<TVoicingBand const> voicing, float fMakeUpdB)
        : CStagesPedal(eType, bStandAlone, params), m_Voicing(voicing), m_fMakeUpdB(fMakeUpdB)
    {}

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        // No knob reaches the compressor, so its pointer is not kept. The make-up gain is the one
        // setting in which the two pedals differ, -7.5 dB for Grinder and 0 for Rawk.
        Add(NewPedalCompressor(*this, lChannels, CCompressor::eLP,
                               { { C::kThresholdDb, -15.5f },
                                 { C::kRatio, 4.6f },
                                 { C::kAttackMs, 65.0f },
                                 { C::kReleaseMs, 160.0f },
                                 { C::kReleaseFactor, 1.0f },
                                 { C::kMakeUpDb, m_fMakeUpdB },
                                 { C::kKnee, 0.4f },
                                 { C::kDetector, 0.0f },
                                 { C::kAutoGainPointDb, 0.0f },
                                 { C::kClipMode, 0.0f } }));
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        // Keeps the chain of filters inside the voicing stage, not the stage itself, so that
        // single bands can be changed later.
        m_pVoicing = Add(NewVoicing(GetSampleRate(), lChannels, m_Voicing))->GetChain();
    }

protected:
    // The clipper takes its settings as a whole, so the fixed tone and symmetry are passed again
    // with each change of the drive.
    void SetDrive(float fdB, float fShelfdB, float fShelfHz)
    {
        m_pClipper->Coefficients({ .m_fDriveDb = fdB,
                                   .m_fToneHz = 85.0f,
                                   .m_fSymmetry = 48.0f,
                                   .m_fShelfDb = fShelfdB,
                                   .m_fShelfHz = fShelfHz },
                                 GetSampleRate());
    }

    CBiquadChain* m_pVoicing = nullptr;

private:
    // A view, not a copy: the table handed to the constructor must live as long as the pedal. The
    // static tables above do.
    std::span<TVoicingBand const> m_Voicing;
    float m_fMakeUpdB;
    CTS9Distortion* m_pClipper = nullptr;
};

class CStompBoxDistortion final : public CDistortionPedal
{
public:
    explicit CStompBoxDistortion(bool bStandAlone)
        : CDistortionPedal(eSBBaseTypeDistortion, bStandAlone, kGrinderParams, kGrinderVoicing, -7.5f)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kFilter }; }

    void AddStages(long lChannels) override
    {
        // The base has to go first, because it creates the filter chain that the next two lines
        // change.
        CDistortionPedal::AddStages(lChannels);
        // Bands 2 and 3 get the same values except for their section, 1 and 2, and so work as one
        // steep low-pass at 3200 Hz.
        m_pVoicing->SetQ_VariButtN(-1, 2, 1.5f, 3, 1, true);
        m_pVoicing->SetQ_VariButtN(-1, 3, 1.5f, 3, 2, true);
    }
    // Filter moves the cut between 200 and 1600 Hz, in place of the table's 475 Hz. Level acts
    // through the shell's gain, behind the clipper's settings, and so does not change the drive.
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kDrive)
            SetDrive(fValue, 6.0f, 2300.0f);
        else if (lIndex == kFilter)
            m_pVoicing->SetFrequency(-1, 0, fValue, true);
        else if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
        else if (lIndex == kScoop) {
            // Full and Scoop differ in both the width and the depth of the cut, so Q and gain
            // change together: Scoop deepens it from -9 to -18 dB.
            m_pVoicing->SetQ(-1, 0, fValue == 0.0f ? 5.0f : 3.6f, -3.0f, false);
            m_pVoicing->SetGaindB(-1, 0, fValue == 0.0f ? -9.0f : -18.0f, true);
        }
    }
};

class CStompBoxRawkDistortion final : public CDistortionPedal
{
public:
    explicit CStompBoxRawkDistortion(bool bStandAlone)
        : CDistortionPedal(eSBBaseTypeRawkDistortion, bStandAlone, kRawkParams, kRawkVoicing, 0.0f)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kLevel }; }

    // Tone moves the cut down as it goes up, by an octave for every 25 steps: 0 gives 2000 Hz, the
    // preset of 25 gives 2000 * 10^-0.301, about 1000 Hz, and 100 gives about 125 Hz. The drive
    // comes with a higher and stronger shelf than Grinder's, 8 dB at 2900 Hz.
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kDrive)
            SetDrive(fValue, 8.0f, 2900.0f);
        else if (lIndex == kFilter)
            m_pVoicing->SetFrequency(-1, 0, 2000.0f * std::pow(10.0f, -0.01204f * fValue), true);
        else if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
    }
};
} // namespace
}

// Each pedal needs its own line, as the macro defines functions named after the class and the
// number.
VXDSP_PEDAL(CStompBoxDistortion, 2)
VXDSP_PEDAL(CStompBoxRawkDistortion, 17)
