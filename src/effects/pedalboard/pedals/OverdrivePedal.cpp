// A thick vintage overdrive: a compressor in front of the clipper
#include "dsp/Units.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"

// Squeezes the signal with a fixed compressor, clips the result, and sets the final loudness
// outside both. AddStages builds the two in that order and keeps a plain pointer to the clipper.
// PedalChange goes through that pointer, so the stages must exist before a knob value arrives.
// Level acts on the wet scale alone, while Drive, Tone and Fat are gathered into one set of
// clipper coefficients.
inline namespace vxdsp {

namespace {
enum EOverdrivePedalParam : int { kDrive = 2, kTone, kLevel, kFat };
} // namespace

static constexpr TParamRow kParams[] = {
    // index  kind                name     short    unit  min  max   positions preset format
    { kDrive, EParamKind::Linear, "Drive", "Drive", "dB", 20,  40,   200,      30,    "%.1f" },
    { kTone,  EParamKind::Log,    "Tone",  "Tone",  "Hz", 410, 4200, 127,      1300,  "%f", { .digits = -2 } },
    { kLevel, EParamKind::Volume, "Level", "Level", "dB", 0,   0,    0,        -10,   "%f", { .scale = { -100, -60, -20, 0, 2.5f, 3.5f, 7.5f } } },
    { kFat,   EParamKind::OnOff,  "Fat",   "Fat",   "",   0,   0,    0,        1 },
};

namespace {
class CStompBoxOverdrive final : public CStagesPedal
{
public:
    explicit CStompBoxOverdrive(bool bStandAlone) : CStagesPedal(eSBBaseTypeOverdrive, bStandAlone, kParams) {}

    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kLevel }; }

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        Add(NewPedalCompressor(*this, lChannels, CCompressor::eLP,
                               { { C::kThresholdDb, -20.0f },
                                 { C::kRatio, 4.1f },
                                 { C::kAttackMs, 13.0f },
                                 { C::kReleaseMs, 48.0f },
                                 { C::kReleaseFactor, 0.5f },
                                 { C::kMakeUpDb, 5.0f },
                                 { C::kKnee, 1.0f },
                                 { C::kDetector, 1.0f },
                                 { C::kAutoGainPointDb, 1.0f },
                                 { C::kClipMode, 2.0f } }));
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
    }

    void PedalChange(long lIndex, float fValue) override
    {
        // Coefficients takes the whole set at once, so a change of Drive, Tone or Fat reads all
        // three back through CtrlValue instead of using fValue. Level needs no new coefficients:
        // its preset of -10 dB simply becomes a gain of about 0.316. Fat is a switch between two
        // tone frequencies, 610 Hz when on and 1200 Hz when off.
        if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
        else
            m_pClipper->Coefficients({ .m_fDriveDb = CtrlValue(kDrive),
                                       .m_fToneHz = CtrlValue(kFat) != 0.0f ? 610.0f : 1200.0f,
                                       .m_fSymmetry = 68.0f,
                                       .m_fClipFilterHz = 3500.0f,
                                       .m_fLowPassHz = CtrlValue(kTone),
                                       .m_fShelfDb = 9.0f,
                                       .m_fShelfHz = 120.0f,
                                       .m_fOutputDb = -4.0f },
                                     GetSampleRate());
    }

private:
    // Set in AddStages and null until then; the object is held by the stage list, not by this
    // pointer.
    CTS9Distortion* m_pClipper = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxOverdrive, 1)
