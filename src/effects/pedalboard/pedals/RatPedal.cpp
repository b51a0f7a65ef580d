// Grit: one small box, extreme distortion
#include "effects/distortion/ProconRat.h"
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
enum ERatParam : int { kDistortion = 2, kFilter, kVolume };
} // namespace

static constexpr TParamRow kParams[] = {
    // index       kind                name          short         unit  min  max    positions preset format
    { kDistortion, EParamKind::Linear, "Distortion", "Distortion", "dB", 0,   70,    140,      6,     "%f", { .plus = true } },
    { kFilter,     EParamKind::Log,    "Filter",     "Filter",     "Hz", 500, 20000, 127,      5300,  "%f", { .digits = -2 } },
    { kVolume,     EParamKind::Linear, "Volume",     "Volume",     "dB", -16, 0,     160,      0,     "%.2f" }, // begins at the top, and loud: songs rely on it
};

namespace {
class CStompBoxProcoRat final : public CStagesPedal
{
public:
    explicit CStompBoxProcoRat(bool bStandAlone) : CStagesPedal(eSBBaseTypeRat, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kFilter, kDistortion }; }

    void AddStages(long lChannels) override { m_pCircuit = Add<CProconRat>(GetSampleRate(), lChannels, 512L, false); }
    void PedalChange(long, float) override
    {
        m_pCircuit->Coefficients(CtrlValue(kDistortion), CtrlValue(kFilter), CtrlValue(kVolume), 0.0f);
    }

private:
    CProconRat* m_pCircuit = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxProcoRat, 37)
