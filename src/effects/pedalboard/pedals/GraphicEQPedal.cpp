// Graphic EQ: seven octaves and a level
#include "dsp/Units.h"
#include "effects/pedalboard/PedalStages.h"

// Runs the sound through a chain of seven peak filters, one for each band knob, and scales the
// result with the level knob. Parameter numbers, table rows and filter bands all follow the same
// order, so a knob finds its filter by subtraction alone. AddStages creates the chain that
// PedalChange needs.
inline namespace vxdsp {

namespace {
// The bands take the numbers 2 to 8, so kLevel must stay above them at 9; another band would need
// it moved.
enum EGraphicEQParam : int { kFirstBand = 2, kLevel = 9 };
} // namespace

static constexpr TParamRow kParams[] = {
    // index            kind                name       short    unit  min  max positions preset
    { kFirstBand,       EParamKind::Linear, "0.1 kHz", "0.1 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 1,   EParamKind::Linear, "0.2 kHz", "0.2 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 2,   EParamKind::Linear, "0.4 kHz", "0.4 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 3,   EParamKind::Linear, "0.8 kHz", "0.8 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 4,   EParamKind::Linear, "1.6 kHz", "1.6 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 5,   EParamKind::Linear, "3.2 kHz", "3.2 k", "dB", -12, 12, 1000,     0 },
    { kFirstBand + 6,   EParamKind::Linear, "6.4 kHz", "6.4 k", "dB", -12, 12, 1000,     0 },
    { kLevel,           EParamKind::Linear, "Level",   "Level", "dB", -12, 12, 1000,     0 },
};

// The centres double from row to row and must match the knob names above. Gains are absent because
// the knobs supply them.
static constexpr TVoicingBand kBands[] = {
    { eBQPeak, 100.0f, 0.91f },  { eBQPeak, 200.0f, 0.91f },  { eBQPeak, 400.0f, 0.91f },  { eBQPeak, 800.0f, 0.91f },
    { eBQPeak, 1600.0f, 0.91f }, { eBQPeak, 3200.0f, 0.91f }, { eBQPeak, 6400.0f, 0.91f },
};

namespace {
class CStompBoxGraphicEQ final : public CStagesPedal
{
public:
    explicit CStompBoxGraphicEQ(bool bStandAlone) : CStagesPedal(eSBBaseTypeGraphicEQ, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kLevel }; }

    void AddStages(long lChannels) override
    {
        m_pBands = Add(NewVoicing(GetSampleRate(), lChannels, kBands))->GetChain();
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // Whatever is not the level counts as a band: the 1.6 kHz knob has number 6, which gives
        // filter 4.
        if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
        else
            m_pBands->SetGaindB(-1, int(lIndex - kFirstBand), fValue, true);
    }

private:
    CBiquadChain* m_pBands = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxGraphicEQ, 35)
