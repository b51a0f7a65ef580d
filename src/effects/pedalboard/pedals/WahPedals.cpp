// Zavuzuz Ivo, a wah of the 1960s, and Ridoro Roz, four later ones and a volume pedal
#include "effects/filters/Wah.h"
#include "effects/pedalboard/StompBoxBaseShell.h"

inline namespace vxdsp {

namespace {
enum EWahPedalParam : int { kPosition = 2, kMode, kQ };
enum EWahMode : int { kOpto1, kOpto2, kRidoroRoz, kRetro, kVolume };
} // namespace

static constexpr TParamRow kPositionParam[] = {
    { kPosition, EParamKind::Linear, "Pedal Position", "Position", "", 0, 1, 1000, 0 },
};
// PedalChange compares the number beside each name with EWahMode, so the order of the menu is
// free, but the numbers must stay those of the enum.
static constexpr TParamRow kModernParams[] = {
    // index kind                name    short   unit  min   max  positions preset format
    { kMode, EParamKind::Menu,   "Mode", "Mode", "",   0,    0,   0,        kRetro, "%f", { .flags = CCTRLController::kFlagTakenOver, .softMute = true, .menu = { { "Retro Wah", kRetro }, { "Ridoro Roz", kRidoroRoz }, { "Opto Wah 1", kOpto1 }, { "Opto Wah 2", kOpto2 }, { "Volume", kVolume } } } },
    { kQ,    EParamKind::Linear, "Q",    "Q",    "",   -100, 100, 200,      0 },
};

namespace {
// Runs a CWah over the host's buffers and adds the pedal position, which both pedals below share.
// A subclass must call this SubclassSetup first, since it makes m_pWah, and then turns its own
// controller values into settings of the wah.
class CWahPedal : public CStompBoxBaseShell
{
public:
    using CStompBoxBaseShell::CStompBoxBaseShell;
    std::vector<int> GetMostImportantParameterIDs() override { return { kPosition }; }
    CCTRLController* GetPedalPositionController() const override { return GetController(kPosition); }

    long SubclassSetup() override
    {
        // The wah is made for the number of inputs, but SubclassExecute loops over the outputs and
        // takes the input of the same index, so the two counts have to agree.
        NeedEqualChannels(GetNameText());
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 0.0004f);
        // The wah is built on *m_pData, so the data has to be made first.
        m_pWah = std::make_unique<CWah>(*m_pData, NumInputChannels());
        m_pWah->SetFxLeveldB(0.0f);
        AddPedalState();
        AddControllers(kPositionParam);
        return 0;
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // Process takes no arguments: the block's length and position reach the wah through the
        // shared data, and the buffers through SetInput and SetOutput.
        m_pData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = 0; c < NumOutputChannels(); ++c) {
            m_pWah->SetInput(c, pInfo->m_ppInputs[c]);
            m_pWah->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_pWah->Process();
    }
    void OnReset() override { m_pWah->Reset(); }

protected:
    std::unique_ptr<CWah> m_pWah;

private:
    std::unique_ptr<CProcData> m_pData;
};

class CStompBoxClassicWah final : public CWahPedal
{
public:
    explicit CStompBoxClassicWah(bool bStandAlone) : CWahPedal(eSBBaseTypeClassicWah, bStandAlone) {}

    long SubclassSetup() override
    {
        CWahPedal::SubclassSetup();
        m_pWah->SetWahTypeInUse(CWah::eZavuzuzIvo); // no automatic gain: songs rely on up to 12 dB more
        return 0;
    }
    // The index is ignored because the position is the only parameter that this pedal adds from
    // the tables above. A further one would need a check here.
    void PedalChange(long, float fValue) override { m_pWah->SetPedalPosition(fValue); }
};

class CStompBoxModernWah final : public CWahPedal
{
public:
    explicit CStompBoxModernWah(bool bStandAlone) : CWahPedal(eSBBaseTypeModernWah, bStandAlone) {}

    long SubclassSetup() override
    {
        CWahPedal::SubclassSetup();
        AddControllers(kModernParams);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // The factor 0.02 turns the range into exponents from -2 to 2: -100 gives a quarter of the
        // Q, 0 leaves it alone and 100 gives four times as much.
        if (lIndex == kQ)
            m_pWah->SetQScale(std::exp2(0.02f * fValue));
        else {
            // Mode and position are both read anew whichever of them has changed, since the level
            // depends on the two together. Adding a half makes the cast round to the nearest mode.
            const int iMode = int(CtrlValue(kMode) + 0.5f);
            const float fPosition = CtrlValue(kPosition);
            m_pWah->SetPedalPosition(fPosition);
            // In volume mode the position is the level: 0 gives 0.0001, or -80 dB, and 1 gives
            // full level. The other modes set 1 again, or the wah would keep the last volume.
            SetWetScale(iMode == kVolume ? 0.9999f * fPosition + 0.0001f : 1.0f);
            m_pWah->SetWahType(iMode == kOpto1       ? CWah::eOptoWah1
                               : iMode == kOpto2     ? CWah::eOptoWah2
                               : iMode == kRidoroRoz ? CWah::eRidoroRoz
                               : iMode == kRetro     ? CWah::eRetroWah
                                                     : CWah::eOff);
        }
    }
};
} // namespace
}

VXDSP_PEDAL(CStompBoxClassicWah, 26)
VXDSP_PEDAL(CStompBoxModernWah, 27)
