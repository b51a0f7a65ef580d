/*
 * Adds ten faders and a detune to the vintage equaliser shell and names each band after the
 * frequency it has at present. OnSetup adds the band rows, then leaves the rest to the base class.
 * When the detune changes, ControlChange renames the bands at once on the main thread; on another
 * thread it sets m_bNewNames, and UserIdle does the renaming later. The names come from a table of
 * finished texts, so renaming just exchanges pointers.
 */
#include "effects/eq/vintage/VintageEQShell.h"
#include "params/NumberText.h"
#include "platform/MainLoop.h"
#include <cmath>

inline namespace vxdsp {

static constexpr int kBands = 10; // from the highest down
namespace {
enum EGraphicEQParam : int { kPhase = kBands + 1, kDetune, kOutputMode, kDrive, kIn, kVolume, kNumParams };
} // namespace

// Affects the displayed number, not the sound: a fader at 6 reads 4 dB and one at 9 reads 10 dB.
static void ShowGain(CCTRLController& c)
{
    static constexpr float kFader[] = { -12, -9, -6, -3, 0, 3, 6, 9, 12 },
                           kGain[] = { -12, -8, -3, -1.5f, 0, 2, 4, 10, 12 };
    c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, kFader, kGain, 9, "%2.1f");
}

// A template: OnSetup fills in the index and the names. The range is tied to the factor 1/24 and
// the offset 0.5 in kControls, which turn -12 into 0, 0 into 0.5 and 12 into 1.
static constexpr TParamRow kBand = {
    0, EParamKind::Linear, "", "", "dB", -12, 12, 120, 0, "%f", { .finish = ShowGain }
};
static constexpr TParamRow kOutput[] = {
    // index       kind                name           short     unit  min  max positions preset format
    { kPhase,      EParamKind::Menu,   "Phase",       "Phase",  "",   0,   0,  0,   0,    "%f", kPhaseMenu },
    { kDetune,     EParamKind::Linear, "Detune",      "Detune", "",   -12, 12, 24,  0,    "%f", { .plus = true } },
    { kOutputMode, EParamKind::Menu,   "Output Mode", "OutMde", "",   0,   0,  0,   COutputDrive::kPunchy, "%f", kOutputModeMenu },
    { kDrive,      EParamKind::Linear, "Drive",       "Drive",  "",   0,   11, 110, 0.5f },
    { kVolume,     EParamKind::Linear, "Volume",      "Vol",    "dB", -24, 24, 480, 0,    "%2.1f", { .plus = true } },
    { kIn,         EParamKind::OnOff,  "In",          "In",     "",   0,   0,  0,   1 },
};

// Control 0 is the lowest band
static constexpr TCircuitParam kControls[] = {
    { 10, 0, 1 / 24.0f, 0.5f }, { 9, 1, 1 / 24.0f, 0.5f }, { 8, 2, 1 / 24.0f, 0.5f }, { 7, 3, 1 / 24.0f, 0.5f },
    { 6, 4, 1 / 24.0f, 0.5f },  { 5, 5, 1 / 24.0f, 0.5f }, { 4, 6, 1 / 24.0f, 0.5f }, { 3, 7, 1 / 24.0f, 0.5f },
    { 2, 8, 1 / 24.0f, 0.5f },  { 1, 9, 1 / 24.0f, 0.5f },
};

static const TVintageEQ kVintageGraphicEQ = {
    "Vintage Graphic EQ", "Graph EQ", "equalizer with ten faders, and drive", 285, kGraphicEQ, kOutput, kControls, kNumParams,
    kPhase, kOutputMode, kDrive, kVolume, kIn, kDetune
};

namespace {
// The bands are named after their frequencies, which follow the detune
struct TBandNames
{
    static constexpr int kSteps = 24; // semitones from -12 to 12
    // Prints all 25 x 10 names in advance, so that controllers can hold plain pointers to them.
    TBandNames()
    {
        for (int d = 0; d <= kSteps; ++d)
            for (int i = 0; i < kBands; ++i) {
                static constexpr float kKHz[kBands] = { 16, 8, 4, 2, 1, 0.5f, 0.25f, 0.125f, 0.063f, 0.031f };
                const float fKHz = kKHz[i] * std::exp2(float(d - kSteps / 2) / 12.0f);
                // The band at 1 kHz changes its unit: without detune it reads "1.0K", a semitone
                // lower "944". The next band stays in Hz even at 12 semitones up and then reads
                // "1000".
                const bool bKHz = i < 4 || (i == 4 && fKHz >= 1.0f); // the lower ones stay in Hz
                PrintNumber(m_aaText[d][i], sizeof m_aaText[d][i], bKHz ? "%.1fK" : "%.0f",
                            double(bKHz ? fKHz : 1000.0f * fKHz));
            }
    }
    char m_aaText[kSteps + 1][kBands][8];
};
} // namespace
// Needs a detune from -12 to 12, the range of the controller, and a band from 1 to 10. The detune
// is rounded to whole semitones, and 0 selects row 12. The table is static, so the text returned
// stays valid.
static char const* BandName(int iBand, float fDetune) // bands from 1
{
    static const TBandNames names;
    return names.m_aaText[int(std::lround(fDetune)) + TBandNames::kSteps / 2][iBand - 1];
}

namespace {
class CVintageGraphicEQShell final : public CVintageEQShell
{
public:
    CVintageGraphicEQShell() : CVintageEQShell(kVintageGraphicEQ) {}

    long OnSetup() override
    {
        TParamRow row = kBand;
        for (row.m_iIndex = kBands; row.m_iIndex > 0; --row.m_iIndex) {
            row.m_pName = row.m_pShortName = BandName(row.m_iIndex, 0.0f);
            AddControllers({ &row, 1 });
        }
        return CVintageEQShell::OnSetup();
    }

    void ControlChange(long lIndex) override
    {
        CVintageEQShell::ControlChange(lIndex);
        if (lIndex == kDetune && IsMainThread())
            NameBands();
        else if (lIndex == kDetune)
            m_bNewNames = true; // automation: names are read on the main thread
    }
    // The flag carries no value. NameBands reads the detune at this moment, so several changes in
    // between need one renaming.
    void UserIdle() override
    {
        if (m_bNewNames.Take())
            NameBands();
    }

    // Old settings have a frequency in place of the detune: that of the 1 kHz band
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The base class loads first, so that the converted detune below is set on top of what it
        // has loaded.
        if (!CVintageEQShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        float fDetune = 0.0f;
        // A detune reaches 12 at most, so a value above 500 must be a frequency: 1000 becomes 0
        // and 2000 becomes 12 semitones.
        if (GetValueFromSetting(pBlob, lSize, kDetune, fDetune) && fDetune > 500.0f)
            GetController(kDetune)->SetValue(12.0f * std::log2(0.001f * fDetune), CCTRLController::kModeLoad);
        return true;
    }

private:
    void NameBands()
    {
        for (int i = kBands; i > 0; --i) {
            CCTRLController& band = *GetController(i);
            band.m_pName = band.m_pShortName = BandName(i, CtrlValue(kDetune));
            BroadcastParameterInfoChange(i, nullptr, false);
        }
        // Follows the loop, when all bands have their new names.
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }

    TShared<bool> m_bNewNames{ false };
};
} // namespace
}

CPlugInShell* NewInstanceCVintageGraphicEQShell() { return new CVintageGraphicEQShell; }
