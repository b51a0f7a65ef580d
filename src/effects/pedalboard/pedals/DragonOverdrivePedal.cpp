// An overdrive with many tone controls; the tubes in its editor glow with the level
#include "dsp/Units.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/pedalboard/PedalStages.h"
#include <cmath>

// Clips the sound, then compresses it, and shows the resulting loudness as a glow in the editor.
// AddStages builds the two stages and a level meter; PedalChange turns the knobs into
// coefficients, Squash for the compressor and the others for the clipper. SubclassExecute runs a
// block through the stages and then, while HasPlugInUser holds, through the meter, whose reading
// UserIdle later turns into the two hidden glow values. The stage and meter pointers stay null
// until AddStages has run, so it has to come before sound, resets and parameter changes.
inline namespace vxdsp {

using C = CCTRLController;

namespace {
// PedalChange tells sound parameters from readouts by comparing with kGlowLeft, so a new sound
// parameter has to stand before it.
enum EDragonParam : int { kDrive = 2, kTone, kLevel, kInput, kSquash, kContour, kMix, kMode, kGlowLeft, kGlowRight };
} // namespace

// The glow is measured and not set by the user, so it is kept out of the saved settings.
static constexpr TParamMore kGlow = { .flags =
                                          C::kFlagNotSaved | C::kFlagHidden | C::kFlagTakenOver | C::kFlagReadout };
static constexpr TParamRow kParams[] = {
    // index      kind                name          short         unit  min  max  positions preset format
    { kDrive,     EParamKind::Linear, "Drive",      "Drive",      "dB", 0,   30,  150,      15,    "%.1f" },
    { kTone,      EParamKind::Linear, "Tone",       "Tone",       "",   0,   100, 100,      50,    "%.0f" },
    { kLevel,     EParamKind::Volume, "Level",      "Level",      "dB", 0,   0,   0,        0,     "%f", { .scale = { -100, -60, -20, -10, -8, -5, 10 } } },
    { kInput,     EParamKind::Linear, "Input",      "Input",      "dB", -30, 30,  120,      0,     "%.1f" },
    { kSquash,    EParamKind::Linear, "Squash",     "Squash",     "",   0,   100, 100,      50,    "%.0f" },
    { kContour,   EParamKind::Linear, "Contour",    "Contour",    "",   0,   100, 100,      70,    "%.0f" },
    { kMix,       EParamKind::Linear, "Mix",        "Mix",        "%",  0,   100, 100,      100 },
    { kMode,      EParamKind::Menu,   "Mode",       "Mode",       "",   0,   0,   0,        1,     "%f", { .menu = { { "Fat" }, { "Bright" } } } },
    { kGlowLeft,  EParamKind::Linear, "Zora Left",  "Zora Left",  "%",  0,   100, 100,      0,     "%f", kGlow },
    { kGlowRight, EParamKind::Linear, "Zora Right", "Zora Right", "%",  0,   100, 100,      0,     "%f", kGlow },
};

namespace {
class CStompBoxDragonOverdrive final : public CStagesPedal
{
public:
    explicit CStompBoxDragonOverdrive(bool bStandAlone) : CStagesPedal(eSBBaseTypeDragonOverdrive, bStandAlone, kParams)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kTone }; }

    void AddStages(long lChannels) override
    {
        using P = CCompressorBase;
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        // The ratio goes in twice, as 3.5 and as a knob position: 31 / 85 is about 0.365, close to
        // log(3.5) / log(30) = 0.368. The threshold given here lasts only until PedalChange
        // handles Squash.
        m_pCompressor = Add(NewPedalCompressor(*this, lChannels, CCompressor::eSSL,
                                               { { P::kThresholdDb, -25.0f },
                                                 { P::kRatio, 3.5f },
                                                 { P::kRatioPosition, 31.0f / 85 },
                                                 { P::kAttackMs, 17.5f },
                                                 { P::kReleaseMs, 48.0f },
                                                 { P::kReleaseFactor, 0.5f },
                                                 { P::kKnee, 1.0f },
                                                 { P::kDetector, 1.0f },
                                                 { P::kMakeUpDb, -9.0f },
                                                 { P::kAutoGainPointDb, -12.0f },
                                                 { P::kClipMode, 2.0f } }));
        m_lChannels = lChannels;
        m_pMeter = std::make_unique<CLevelMeterFX>(GetSampleRate(), lChannels, 512, false);
        m_pMeter->SetRMSTimes(2, 100.0f, 100.0f);
    }
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kSquash) {
            // Squash 0, 50 and 100 give thresholds of -5, -20 and -35 dB.
            m_pCompressor->Coefficients(-1, CCompressorBase::kThresholdDb, -5.0f - 0.3f * fValue);
        } else if (lIndex < kGlowLeft) {
            // Runs from -1 to 1 with 0 at the middle of the knob, which gives 3100 Hz. Each half
            // has its own exponent because the two ends are not equally far from the middle: Tone
            // 25 gives about 1760 Hz, Tone 75 about 4420 Hz.
            const float fTone = 0.02f * (CtrlValue(kTone) - 50.0f);
            // From 1 to 6.3 kHz
            const float fHz = 3100.0f * std::pow(10.0f, fTone * (fTone < 0.0f ? 0.49136169f : 0.30797886f));
            // The clipper takes its settings as one set, so a change to any of them sends them all
            // again. Drive 0 to 30 arrives here as 10 to 40 dB.
            m_pClipper->Coefficients({ .m_fDriveDb = CtrlValue(kDrive) + 10.0f,
                                       .m_fToneHz = 54.0f,
                                       .m_fSymmetry = CtrlValue(kContour),
                                       .m_fMix = CtrlValue(kMix),
                                       .m_fClipFilterHz = fHz,
                                       .m_fLowPassHz = 7500.0f,
                                       .m_fShelfDb = 10.0f,
                                       .m_fShelfHz = CtrlValue(kMode) != 0.0f ? 690.0f : 100.0f,
                                       .m_fInputDb = CtrlValue(kInput),
                                       .m_fOutputDb = CtrlValue(kLevel) },
                                     GetSampleRate());
        }
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        CStagesPedal::SubclassExecute(pInfo);
        if (!HasPlugInUser())
            return;
        // Outputs stand in for the inputs too, so that the meter reads what the stages have just
        // written.
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_pMeter->Process(&info);
    }
    void OnReset() override
    {
        CStagesPedal::OnReset();
        m_pMeter->Reset();
        m_fGlow = 0.0f;
    }

    void UserIdle() override
    {
        if (!IsSetUp())
            return;
        float fGlow = m_fGlow;
        if (m_pMeter->SecondsSinceProcess() > 3.0) { // nothing plays
            // Loses a tenth per call until it rests at 10: from 100 it goes to 90, 81 and so on,
            // and arrives after 22 calls.
            fGlow = std::max(0.9f * fGlow, 10.0f);
        } else {
            float fdB = -1000.0f;
            for (long c = 0; c < m_lChannels; ++c)
                fdB = std::max(fdB, m_pMeter->GetRMS(c));
            // Two points of glow for each dB of the loudest channel: -50 dB and less give 10, -20
            // dB gives 70, -5 dB and more give 100.
            fGlow = std::clamp(10.0f + 2.0f * (fdB + 50.0f), 10.0f, 100.0f);
        }
        m_fGlow = fGlow;
        // If these values come back through PedalChange, it ignores them, so the glow never
        // recalculates the clipper.
        for (int i : { kGlowLeft, kGlowRight })
            GetController(i)->SetValue(fGlow, C::kSnap | C::kFilter);
    }

private:
    CTS9Distortion* m_pClipper = nullptr;
    CCompressor* m_pCompressor = nullptr;
    std::unique_ptr<CLevelMeterFX> m_pMeter;
    long m_lChannels = 0;
    TShared<float> m_fGlow{ 0.0f };
};
} // namespace
}

VXDSP_PEDAL(CStompBoxDragonOverdrive, 16)
