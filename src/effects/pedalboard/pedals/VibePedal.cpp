// DEzor: a phaser around a pulsing lamp
#include "effects/modulation/UnivibePhaserFX.h"
#include "effects/pedalboard/PedalStages.h"
#include "params/StringMappers.h"

// One phaser stage makes the sound and takes the control values unscaled; percent and degrees
// exist only in the display. A free rate comes from the Rate control, while a synced one is passed
// on with the song's phase at each block, before the stage runs.
inline namespace vxdsp {

namespace {
enum EVibePedalParam : int { kRate = 2, kSync, kIntensity, kStereoWidth, kRange, kOffset };
} // namespace

using C = CCTRLController;
// The limits are template arguments so that a table row can name a ready function that needs just
// the controller. The value keeps its own range: Intensity at 0.5 reads 100, and Stereo Width at
// -0.5 reads -180.
template <int iMin, int iMax> static void ShowAs(C& c)
{
    c.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&c, float(iMin), float(iMax));
}

static constexpr TParamRow kParams[] = {
    // index        kind                  name            short        unit  min    max   positions preset format
    { kOffset,      EParamKind::Linear,   "Offset",       "Offset",    "%",  -1,    1,    100,      0,     "%f",    { .finish = ShowAs<-100, 100> } },
    { kIntensity,   EParamKind::Linear,   "Intensity",    "Intensity", "%",  0,     0.5f, 100,      0.5f,  "%f",    { .finish = ShowAs<0, 100> } },
    { kRate,        EParamKind::PolySync, "Rate",         "Rate",      "Hz", 0.02f, 10,   200,      0.2f,  "#4.3f", { .digits = 2, .exponent = 5, .linearShare = 0.025f, .notes = 25, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up + 3, .notesBackwards = true } },
    { kRange,       EParamKind::Linear,   "Range",        "Range",     "%",  0,     1,    100,      1,     "%f",    { .finish = ShowAs<0, 100> } },
    { kStereoWidth, EParamKind::Linear,   "Stereo Width", "Stereo",    "°",  -0.5f, 0.5f, 100,      0,     "%f",    { .finish = ShowAs<-180, 180> } },
};

namespace {
class CStompBoxDEzor final : public CStagesPedal
{
public:
    explicit CStompBoxDEzor(bool bStandAlone) : CStagesPedal(eSBBaseTypeDEzor, bStandAlone, kParams) {}

    long SubclassSetup() override
    {
        // The base was given the table and sets up its controls, so it goes before AddSync, which
        // refers to kRate.
        CStagesPedal::SubclassSetup();
        AddSync(kSync, kRate);
        return 0;
    }
    void AddStages(long lChannels) override { m_pPhaser = Add<CUnivibePhaserFX>(GetSampleRate(), lChannels, 512L); }
    void PedalChange(long lIndex, float fValue) override
    {
        using FX = CUnivibePhaserFX;
        switch (lIndex) {
        case kRate:
            // A result of 0 leaves the phaser's rate as it is.
            if (const float fRate = FollowSync(kRate, fValue))
                m_pPhaser->Coefficients(FX::kRate, fRate);
            break;
        case kIntensity: m_pPhaser->Coefficients(FX::kIntensity, fValue); break;
        case kStereoWidth: m_pPhaser->Coefficients(FX::kStereoWidth, fValue); break;
        case kRange: m_pPhaser->Coefficients(FX::kRange, fValue); break;
        case kOffset: m_pPhaser->Coefficients(FX::kOffset, fValue); break;
        }
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // Comes before the stages run so that this block already uses the song's rate and phase.
        if (IsSynced())
            m_pPhaser->FollowSong(GetSyncRate(), GetSyncPhase());
        CStagesPedal::SubclassExecute(pInfo);
    }

private:
    // Null until AddStages has run.
    CUnivibePhaserFX* m_pPhaser = nullptr;
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxDEzor)
