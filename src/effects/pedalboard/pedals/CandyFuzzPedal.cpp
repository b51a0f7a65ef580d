// Candy Fuzz: a loud, asymmetric clipper, and a distortion that is driven hard
#include "dsp/Units.h"
#include "effects/distortion/Distortion.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
// The shell's switch has number 1, so these start at 2.
enum ECandyFuzzParam : int { kDrive = 2, kLevel };
} // namespace

static constexpr TParamRow kParams[] = {
    // index  kind                name     short    unit  min  max positions preset format
    { kDrive, EParamKind::Linear, "Drive", "Drive", "dB", 0,   30, 300,      15,    "%.2f" },
    { kLevel, EParamKind::Linear, "Level", "Level", "dB", -16, 0,  160,      -8,    "%.2f" },
};

static constexpr TVoicingBand kVoicing[] = {
    { eBQHighPass1, 82.0f, 0.71f },
    { eBQPeak, 485.0f, 9.6f, -3.0f },
    { eBQPeak, 540.0f, 5.0f, 4.0f },
    { eBQHighShelf2, 800.0f, 0.71f, -1.0f },
};

namespace {
class CStompBoxCandyFuzz final : public CStagesPedal
{
public:
    explicit CStompBoxCandyFuzz(bool bStandAlone) : CStagesPedal(eSBBaseTypeCandyFuzz, bStandAlone, kParams) {}

    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kLevel }; }

    // The clipper is remembered because Drive changes it. The distortion and the voicing filter
    // get fixed settings here.
    void AddStages(long lChannels) override
    {
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        Add<CDistortion>(GetSampleRate(), lChannels)->Coefficients(50.0f, 5300.0f, 0.0f, 0.0f);
        Add(NewVoicing(GetSampleRate(), lChannels, kVoicing));
    }

    void PedalChange(long lIndex, float fValue) override
    {
        // Drive adds 6 dB to the knob, so the clipper sees 6 to 36 dB; the other clipper settings
        // are constant but are passed along every time. Level takes off 4 dB and goes to the
        // shell's gain, not to the clipper, so it leaves the character of the distortion alone.
        // The preset of -8 gives -12 dB, a gain of about 0.25.
        if (lIndex == kDrive)
            m_pClipper->Coefficients({ .m_fDriveDb = fValue + 6.0f,
                                       .m_fToneHz = 3100.0f,
                                       .m_fSymmetry = 52.0f,
                                       .m_fClipFilterHz = 1200.0f,
                                       .m_fLowPassHz = 1900.0f },
                                     GetSampleRate());
        else if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue - 4.0f));
    }

private:
    // Set by AddStages, which has to run before Drive can arrive.
    CTS9Distortion* m_pClipper = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxCandyFuzz, 15)
