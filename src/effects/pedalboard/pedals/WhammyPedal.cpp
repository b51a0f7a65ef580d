// Dude: a pedal that bends the pitch
#include "dsp/spectral/PitchShifter.h"
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
enum EWhammyParam : int { kPosition = 2, kTune, kMix };
} // namespace

static constexpr TParamRow kParams[] = {
    // index     kind                name              short       unit min max  positions preset format
    { kPosition, EParamKind::Linear, "Pedal Position", "Position", "",  0,  1,   1000,     0 },
    { kMix,      EParamKind::Linear, "Mix",            "Mix",      "",  0,  100, 1000,     50 },
    { kTune,     EParamKind::Menu,   "Tune",           "Tune",     "",  0,  0,   0,        12, "%f",
      { .menu = { { "-24", -24 }, { "-12", -12 }, { "-11", -11 }, { "-10", -10 }, { "-9", -9 }, { "-8", -8 }, { "-7", -7 },
                  { "-6", -6 }, { "-5", -5 }, { "-4", -4 }, { "-3", -3 }, { "-2", -2 }, { "-1", -1 }, { "-0.5", -0.5f },
                  { "-0.25", -0.25f }, { "-0.1", -0.1f }, { "0.1", 0.1f }, { "0.25", 0.25f }, { "0.5", 0.5f }, { "1", 1 },
                  { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 }, { "7", 7 }, { "8", 8 }, { "9", 9 },
                  { "10", 10 }, { "11", 11 }, { "12", 12 }, { "24", 24 } } } },
};

namespace {
// Follows the pedal quickly rather than smoothly. The shifted sound is up to 43 ms late, but no latency is told,
// because the dry sound is in time: songs rely on it.
class CWhammy final : public CPS
{
public:
    CWhammy(long lMaxFrames, float fFs, long lInputs, long lOutputs) : CPS(lMaxFrames, fFs, lInputs, lOutputs)
    {
        SetMaxWindow(std::max(Shortest(), float(Latency())));
        SetTime(10.0f);
    }
    // When shifting up, the taps approach the newest input and need more delay
    void SetPitchDirection(bool bUp) { SetLead(bUp ? 0.0f : std::max(float(Latency()) - Shortest(), 0.0f)); }

private:
    float Shortest() const { return m_fFs / 57.5f; }
};

class CStompBoxWhammy final : public CStagesPedal
{
public:
    explicit CStompBoxWhammy(bool bStandAlone) : CStagesPedal(eSBBaseTypeWhammy, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kPosition, kMix }; }
    unsigned GetPeculiarities() const override // the taps' positions depend on all sound before
    {
        return kIsDelay | kRemembersLoudness;
    }
    CCTRLController* GetPedalPositionController() const override { return GetController(kPosition); }

    void AddStages(long lChannels) override
    {
        m_pShifter = Add<CWhammy>(GetMaxFrames(), GetSampleRate(), lChannels, lChannels);
    }
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kMix) {
            m_pShifter->SetMix(0.01f * fValue);
            return;
        }
        const float fTune = CtrlValue(kTune);
        m_pShifter->SetPitchDirection(fTune > 0.0f);
        m_pShifter->SetPitchRatio(std::exp2(fTune * CtrlValue(kPosition) / 12.0f));
    }
    void OnTickleMemory() override { m_pShifter->TickleMemory(); }

private:
    CWhammy* m_pShifter = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxWhammy, 36)
