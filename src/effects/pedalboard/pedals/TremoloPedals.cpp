// Pulsar, and Grand Tremolo, which also shapes its wave and changes its speed while it plays
#include "dsp/Units.h"
#include "effects/modulation/VibratoTremolo.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "params/GroupRules.h"
#include "platform/VectorDSP.h"

// A common base builds the tremolo, feeds it and keeps it in step with the song, while each pedal
// supplies its own table and turns control values into tremolo settings. Song timing arrives in
// two ways: the rate when the sync duration changes, and the phase at each block. Grand Tremolo
// adds a factor on the rate and a fast or slow state, and that state suspends the phase following.
inline namespace vxdsp {

namespace {
// Ids 2 to 4 are common to both pedals, but kLevel and kWave are both 5. Code that serves both
// pedals must not test for either of them.
enum ETremoloPedalParam : int {
    kSync = 2, kRate, kDepth, kLevel,
    kWave = 5, kSmoothing, kVolume, kSpeedUp, kSlowDown, kSpeed, kHalfSpeed, kDoubleSpeed // Grand Tremolo
};
} // namespace

static constexpr TParamRow kPulsarParams[] = {
    // index  kind                  name     short    unit  min   max  positions preset format
    { kRate,  EParamKind::PolySync, "Rate",  "Rate",  "Hz", 0.5f, 10,  103,      5,     "#3.2f", { .digits = 2, .exponent = 2, .linearShare = 0.1f, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kDepth, EParamKind::Linear,   "Depth", "Depth", "%",  0,    100, 100,      67 },
    { kLevel, EParamKind::Linear,   "Level", "Level", "dB", -6,   6,   120,      2,     "%.1f" },
};

static constexpr TParamRow kGrandParams[] = {
    // index        kind                  name            short           unit  min   max  positions preset format
    { kRate,        EParamKind::PolySync, "Rate",         "Rate",         "Hz", 0.5f, 10,  103,      5,     "#3.2f", { .digits = 2, .exponent = 2, .linearShare = 0.1f, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kDepth,       EParamKind::Linear,   "Depth",        "Depth",        "%",  0,    100, 100,      67 },
    { kWave,        EParamKind::Linear,   "Wave",         "Wave",         "",   0,    100, 100,      67 },
    { kSmoothing,   EParamKind::Linear,   "Smoothing",    "Smoothing",    "",   0,    100, 100,      67 },
    { kVolume,      EParamKind::Linear,   "Volume",       "Volume",       "dB", -6,   6,   120,      3,     "%.2f" },
    { kSpeedUp,     EParamKind::OnOff,    "Speed Up",     "Speed Up",     "",   0,    0,   0,        0 },
    { kSlowDown,    EParamKind::OnOff,    "Slow Down",    "Slow Down",    "",   0,    0,   0,        0 },
    { kSpeed,       EParamKind::Menu,     "Speed",        "Speed",        "",   0,    0,   0,        1,     "%f",    { .menu = { { "Half", 0.5f }, { "Normal", 1 }, { "Double", 2 } } } },
    { kHalfSpeed,   EParamKind::OnOff,    "Half Speed",   "Half Speed",   "",   0,    0,   0,        0 },
    { kDoubleSpeed, EParamKind::OnOff,    "Double Speed", "Double Speed", "",   0,    0,   0,        0 },
};

namespace {
// In stereo the sides swing in turn
class CTremoloPedal : public CStompBoxBaseShell
{
public:
    CTremoloPedal(ESBBaseStompBoxType eType, bool bStandAlone, std::span<TParamRow const> params)
        : CStompBoxBaseShell(eType, bStandAlone), m_Params(params)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kDepth }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 0.0004f);
        // Sized by the outputs, so a mono input that feeds two outputs still gets a swing of its
        // own on each side.
        m_pTremolo = std::make_unique<CVibratoTremolo>(*m_pData, NumOutputChannels());
        m_pTremolo->SetLfoWave(CPolyLfo::kBipolarSquare);
        m_pTremolo->SetLfoSmoothing(0.1f);
        // Half a cycle apart: at 5 Hz a cycle lasts 200 ms, so the second side is 100 ms away from
        // the first.
        m_pTremolo->SetLfoPhaseOffset(1, 0.5f);
        AddPedalState();
        AddControllers(m_Params);
        // kSync has no row in either table; this call is where it gets paired with the rate.
        AddSync(kSync, kRate);
        return 0;
    }
    void OnSyncDurationChange() override { m_pTremolo->SetRate(GetSyncRate()); }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // The phase is handed over before Process so that it counts for this block. During a fast
        // or slow spell this is skipped, since pulling the wave back to the beat would work
        // against the changed speed.
        if (IsSynced() && m_eSpeedMod == CVibratoTremolo::kNormal)
            m_pTremolo->FollowPhase(GetSyncPhase());
        float **const ppIn = pInfo->m_ppInputs, **const ppOut = pInfo->m_ppOutputs;
        m_pData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = NumOutputChannels(); c-- > 0;) {
            const bool bCopy = c >= NumInputChannels(); // the left output may be the only input
            // An output without an input of its own gets a copy of input 0 and is then processed
            // in place. The copy has to be made before Process, which may overwrite input 0 when
            // it shares its buffer with the left output.
            if (bCopy)
                Vec::Copy(ppIn[0], ppOut[c], Vec::TLen(pInfo->m_lFrames));
            m_pTremolo->SetInput(c, bCopy ? ppOut[c] : ppIn[c]);
            m_pTremolo->SetOutput(c, ppOut[c]);
        }
        m_pTremolo->Process();
    }
    void OnReset() override { m_pTremolo->Reset(); }

protected:
    std::unique_ptr<CVibratoTremolo> m_pTremolo;
    CVibratoTremolo::TSpeedMod m_eSpeedMod = CVibratoTremolo::kNormal; // other speeds don't follow the song's beat

private:
    // Only a view of the table, so the array has to outlive the pedal. Both tables are static,
    // which meets this.
    std::span<TParamRow const> m_Params;
    std::unique_ptr<CProcData> m_pData;
};

class CStompBoxTremolo final : public CTremoloPedal
{
public:
    explicit CStompBoxTremolo(bool bStandAlone) : CTremoloPedal(eSBBaseTypeTremolo, bStandAlone, kPulsarParams) {}

    long SubclassSetup() override
    {
        // The base creates m_pTremolo, so it has to run before the shape is set. Curve and
        // asymmetry are fixed in this pedal; Grand Tremolo puts them on its Smoothing and Wave
        // controls.
        CTremoloPedal::SubclassSetup();
        m_pTremolo->SetLfoCurve(0.67f);
        m_pTremolo->SetLfoAsymmetry(0.34f);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kRate) {
            // A result of 0 from FollowSync means there is no rate to set here, and the tremolo
            // keeps the one it has.
            if (const float fRate = FollowSync(kRate, fValue))
                m_pTremolo->SetRate(fRate);
        } else if (lIndex == kDepth)
            m_pTremolo->SetDepth(0.01f * fValue);
        else if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue));
    }
};

class CStompBoxGrandTremolo final : public CTremoloPedal
{
public:
    explicit CStompBoxGrandTremolo(bool bStandAlone) : CTremoloPedal(eSBBaseTypeGrandTremolo, bStandAlone, kGrandParams)
    {}

    long SubclassSetup() override
    {
        using C = CCTRLController;
        // Has to come first: the rule below looks up controllers that the base adds from the
        // table.
        CTremoloPedal::SubclassSetup();
        // Ties the two buttons to the menu. The values 0.5, 1 and 2 must match the menu entries in
        // the table, where 1 is Normal and has no button.
        auto pRule = std::make_unique<CDEPMenuToRadioButton>(this, GetController(kSpeed), 1.0f);
        pRule->RegisterButton(GetController(kHalfSpeed), 0.5f);
        pRule->RegisterButton(GetController(kDoubleSpeed), 2.0f);
        NewDependency(std::move(pRule));
        // The menu is there for hosts, the buttons for the editor
        GetController(kSpeed)->ClrFlag(C::kFlagHidden | C::kFlagTakenOver);
        for (int i : { kHalfSpeed, kDoubleSpeed })
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kRate:
            // The speed factor goes in as its inverse for FollowSync and directly for a rate that
            // comes back. At Double, FollowSync gets 0.5, and a returned 5 Hz becomes 10 Hz.
            if (const float fRate = FollowSync(kRate, fValue, 1.0f / m_fSpeed))
                m_pTremolo->SetRate(m_fSpeed * fRate);
            break;
        case kDepth: m_pTremolo->SetDepth(0.01f * fValue); break;
        case kWave: m_pTremolo->SetLfoAsymmetry(0.01f * fValue); break;
        // This control moves the curve, not SetLfoSmoothing, which stays at the 0.1 given in
        // setup.
        case kSmoothing: m_pTremolo->SetLfoCurve(0.01f * fValue); break;
        case kVolume: SetWetScale(GainFromDb(fValue)); break;
        case kSpeedUp:
        case kSlowDown: { // the last one that was switched on counts
            // bFast is true when Speed Up goes on or Slow Down goes off. Switching Speed Up off
            // while Slow Down is on therefore gives slow, and switching Slow Down off while Speed
            // Up is on gives fast. With both off the speed is normal, whatever bFast says.
            const bool bOther = CtrlValue(lIndex == kSpeedUp ? kSlowDown : kSpeedUp) != 0.0f,
                       bFast = (lIndex == kSpeedUp) == (fValue != 0.0f);
            m_eSpeedMod = fValue == 0.0f && !bOther ? CVibratoTremolo::kNormal
                          : bFast                   ? CVibratoTremolo::kFast
                                                    : CVibratoTremolo::kSlow;
            m_pTremolo->SpeedMod(m_eSpeedMod);
            break;
        }
        case kSpeed:
            m_fSpeed = fValue;
            // Sends the rate through its own case again, after the factor is stored, so that the
            // new speed is heard without a move of the Rate knob.
            PedalChange(kRate, CtrlValue(kRate));
            break;
        }
    }
    // Works out the speed state again from the two switches and sends it to the tremolo after its
    // reset, so that both agree. Slow Down is tested first and wins when both are on, even if
    // Speed Up had been the last one before the reset.
    void OnReset() override
    {
        CTremoloPedal::OnReset();
        // With both on, settings don't tell which one came last
        m_eSpeedMod = CtrlValue(kSlowDown) != 0.0f  ? CVibratoTremolo::kSlow
                      : CtrlValue(kSpeedUp) != 0.0f ? CVibratoTremolo::kFast
                                                    : CVibratoTremolo::kNormal;
        m_pTremolo->SpeedMod(m_eSpeedMod);
    }

private:
    // Must not be 0, because the rate case divides by it. The menu offers 0.5, 1 and 2.
    float m_fSpeed = 1.0f;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxTremolo, 22)
VXDSP_PEDAL(CStompBoxGrandTremolo, 25)
