// Hi-Drive: a treble booster
#include "dsp/Units.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"

// A single clipping stage makes the sound, and the level control scales the wet signal apart from
// it. Changing the boost mode loads a full set of coefficients, in which the tone frequency alone
// depends on the mode.
inline namespace vxdsp {

namespace {
enum ETrebleDriverParam : int { kLevel = 2, kBoostMode };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name          short         unit  min max positions preset format
    { kLevel,     EParamKind::Linear, "Level",      "Level",      "dB", 0,  20, 100,      13,    "%.1f" },
    { kBoostMode, EParamKind::Menu,   "Boost Mode", "Boost Mode", "",   0,  0,  0,        1,     "%f", { .menu = { { "Treble" }, { "Full" } } } },
};

namespace {
class CStompBoxTrebleDriver final : public CStagesPedal
{
public:
    explicit CStompBoxTrebleDriver(bool bStandAlone) : CStagesPedal(eSBBaseTypeTrebleDriver, bStandAlone, kParams) {}

    std::vector<int> GetMostImportantParameterIDs() override { return { kLevel, kBoostMode }; }

    void AddStages(long lChannels) override
    {
        m_pClipper = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
    }

    void PedalChange(long lIndex, float fValue) override
    {
        // The knob sits 3.9 dB above the real gain: the preset of 13 gives 9.1 dB, and 0 gives
        // -3.9 dB. In the other branch a mode value of 0 puts the tone at 650 Hz, and another
        // value puts it at 20 Hz.
        if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue - 3.9f));
        else
            m_pClipper->Coefficients({ .m_fDriveDb = 13.0f,
                                       .m_fToneHz = fValue == 0.0f ? 650.0f : 20.0f,
                                       .m_fSymmetry = 26.0f, // pushes the wave off centre: songs rely on it
                                       .m_fClipFilterHz = 3900.0f,
                                       .m_fLowPassHz = 5600.0f,
                                       .m_fShelfDb = 5.0f,
                                       .m_fShelfHz = 2200.0f },
                                     GetSampleRate());
    }

private:
    // Set in AddStages and not deleted by this class. It is null until then, so a mode change must
    // not arrive earlier.
    CTS9Distortion* m_pClipper = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxTrebleDriver, 18)
