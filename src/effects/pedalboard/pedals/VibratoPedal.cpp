// The Quiver: an organ's scanner vibrato, added to the dry sound
#include "effects/modulation/ScannerVibFX.h"
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
enum EVibratoPedalParam : int { kSync = 2, kRate, kDepth, kType };
} // namespace

// PedalChange casts the value of Type straight to eVibratoMode, so the numbers 1 to 6 beside the
// names must keep matching that enum.
static constexpr TParamRow kParams[] = {
    // index  kind                  name     short    unit  min   max  positions preset format
    { kRate,  EParamKind::PolySync, "Rate",  "Rate",  "Hz", 0.1f, 12,  119,      4,     "#3.2f", { .digits = 2, .exponent = 1, .linearShare = 1, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kDepth, EParamKind::Linear,   "Depth", "Depth", "%",  0,    100, 100,      53 },
    { kType,  EParamKind::Menu,     "Type",  "Type",  "",   0,    0,   0,        1,     "%f",    { .flags = CCTRLController::kFlagTakenOver, .menu = { { "V1", 1 }, { "C1", 2 }, { "V2", 3 }, { "C2", 4 }, { "V3", 5 }, { "C3", 6 } } } },
};

namespace {
class CStompBoxVibrato final : public CStagesPedal
{
public:
    explicit CStompBoxVibrato(bool bStandAlone) : CStagesPedal(eSBBaseTypeVibrato, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kDepth }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        CStagesPedal::SubclassSetup();
        // Ties the sync control to the rate. FollowSync in PedalChange and the sync queries in
        // SubclassExecute work on this pair.
        AddSync(kSync, kRate);
        return 0;
    }
    void AddStages(long lChannels) override
    {
        // The dry sound stays at full level at any depth. kDepth scales only the scanner's share,
        // so the preset of 53 % adds it at 0.53.
        SetDryScale(1.0f);
        // PedalChange and SubclassExecute use this pointer without a check, so the stages must be
        // added before a parameter change or a block arrives.
        m_pScanner = Add<CScannerVibFX>(GetSampleRate(), NumInputChannels(), lChannels, GetMaxFrames());
        m_pScanner->SetStereoPhase(0.5f);
    }
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kRate) {
            // A rate of zero from FollowSync leaves the scanner's rate as it is. While synced,
            // SubclassExecute sets the rate for each block instead.
            if (const float fRate = FollowSync(kRate, fValue))
                m_pScanner->SetRate(fRate);
        } else if (lIndex == kDepth)
            SetWetScale(0.01f * fValue);
        else if (lIndex == kType)
            m_pScanner->SetMode(eVibratoMode(fValue));
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        if (IsSynced()) {
            // Rate and phase must be set before the base class runs the stages, or this block
            // would still sound with the values of the last one.
            m_pScanner->SetRate(GetSyncRate());
            m_pScanner->GetScanner(0).SetPhase(GetSyncPhase());
        }
        CStagesPedal::SubclassExecute(pInfo);
    }

private:
    CScannerVibFX* m_pScanner = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxVibrato, 6)
