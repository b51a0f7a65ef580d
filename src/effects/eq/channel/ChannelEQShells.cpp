// The plug-ins, and the parameters that two of them leave fixed
#include "effects/eq/channel/VariEQBaseShell.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using TValue = CPlugInShell::EFaderRestrictions::TValue;

// Runs from the low cut's switch, 1, to the high cut's Q, EQParam(kEQHighCut, kEQQ) = 32, and ends
// with kEQMasterGain. These stay adjustable in the mobile model.
static constexpr long kBandsAndGain[] = { 1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17,
                                          18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33 };
// Pairs of parameter number and fixed value. For kEQAnalyzerResolution, 12.2 means order 12 and,
// from the digit behind the point, an overlap of 1 << 2 = 4.
static constexpr TValue kMobileFixed[] = { { 34, 0 }, { 35, 12.2f }, { 36, 0 }, { 37, 0 }, { 42, 1 }, { 43, 1 } };
static constexpr CPlugInShell::EFaderRestrictions kMobile = { std::size(kBandsAndGain), kBandsAndGain,
                                                              std::size(kMobileFixed), nullptr, kMobileFixed };

// By EQParam, 14 is 1 + 4 * 3 + 1, the frequency of kEQPeak2, and 15 its gain. 6, 7 and 26, 27 are
// the same for the two shelves; 33 and 34 are kEQMasterGain and kEQAnalyzer.
static constexpr long kThreeBands[] = { 6, 7, 14, 15, 26, 27, 33, 34 };
// Shares no number with kThreeBands, and both together cover 1 to 37, 42 and 43. A parameter that
// becomes adjustable has to move from here to there. The third value of a cut is its order, so 4
// at number 3 means 24 dB per octave.
static constexpr TValue kTrackFixed[] = {
    { 1, 0 },  { 2, 20 },   { 3, 4 },  { 4, 0.707f },                     // low cut
    { 5, 1 },  { 8, 0.71f },                                              // low shelf
    { 9, 0 },  { 10, 100 },  { 11, 0 }, { 12, 0.6f },                     // peaks
    { 13, 1 }, { 16, 0.6f },
    { 17, 0 }, { 18, 750 }, { 19, 0 }, { 20, 0.6f },
    { 21, 0 }, { 22, 2500 }, { 23, 0 }, { 24, 0.6f },
    { 25, 1 }, { 28, 0.5f },                                              // high shelf
    { 29, 0 }, { 30, 20000 }, { 31, 2 }, { 32, 0.707f },                  // high cut
    { 35, 12.2f }, { 36, 0 }, { 37, 0 }, { 42, 1 }, { 43, 1 },            // analyser and coupling
};
static constexpr CPlugInShell::EFaderRestrictions kTrack = { std::size(kThreeBands), kThreeBands,
                                                             std::size(kTrackFixed), nullptr, kTrackFixed };

using enum CPlugInShell::EInfoFlags;
static constexpr long kEditors = kHasEditor | kHasSimpleEditor;
static constexpr TVariEQModel kChannelEQ = {
    "Channel EQ", "Chan EQ", "equalizer with eight bands", 236, kFlag17 | kEditors, TVariEQModel::kDesk, true, 480,
    20,           20000
};
// Has the names and the number 236 of kChannelEQ but no analyser, so OnSetup hides the parameters
// that belong to one.
static constexpr TVariEQModel kMobileEQ = {
    "Channel EQ", "Chan EQ", "equalizer with eight bands", 236, kFlag17 | kEditors, TVariEQModel::kMobile, false, 480,
    20,           20000
};
static constexpr TVariEQModel kLinearEQ = { "Linear Phase EQ",
                                            "Linear EQ",
                                            "equalizer for mastering, keeps the phase",
                                            243,
                                            kFlag17 | kHasEditor,
                                            TVariEQModel::kLinear,
                                            true,
                                            528,
                                            10,
                                            40000 };
static constexpr TVariEQModel kTrackEQ = {
    "Track EQ", "Track EQ", "equalizer: bass, middle, treble", 283, 0, TVariEQModel::kTrack, true, 480, 20, 20000
};

namespace {
struct TPreset
{
    int m_iIndex;
    float m_fValue;
};
} // namespace
// Each number must belong to an existing parameter, since the result of GetController is used
// untested. The reset has to come second, because it moves the parameter to the value just stored.
static void SetPresets(CVariEQBaseShell& eq, std::span<TPreset const> presets) // also sets the parameters to them
{
    for (TPreset const& preset : presets) {
        eq.GetController(preset.m_iIndex)->SetPresetValue(preset.m_fValue);
        eq.ResetControllerToDefaultValue(preset.m_iIndex);
    }
}

namespace {
class CChannelEQShell final : public CVariEQBaseShell
{
public:
    // The model is chosen from the shared flag, because the base class is built before m_bMobile
    // has its value.
    CChannelEQShell()
        : CVariEQBaseShell(m_bSimplifyPlugInsForSXMobix ? kMobileEQ : kChannelEQ),
          m_bMobile(m_bSimplifyPlugInsForSXMobix)
    {}

private:
    void ApplyFaderRestrictionsIfNeeded() override
    {
        if (!m_bMobile)
            return;
        // Both shelves get a gain of 0 dB, for which IsHeard is false, so they change nothing
        // until their gain is moved.
        static constexpr TPreset kPresets[] = {
            { 6, 80 }, { 7, 0 }, { 8, 0.71f }, { 26, 9000 }, { 27, 0 }, { 28, 0.5f }
        };
        SetPresets(*this, kPresets);
        ApplyFaderRestrictions(kMobile);
    }

    const bool m_bMobile;
};

class CLinearEQShell final : public CVariEQBaseShell
{
public:
    CLinearEQShell() : CVariEQBaseShell(kLinearEQ) {}
};

// Two shelves and a peak. It only loads its own settings, and only if their fixed values are the same as here.
class CHSXTrackEQShell final : public CVariEQBaseShell
{
public:
    CHSXTrackEQShell() : CVariEQBaseShell(kTrackEQ) {}

private:
    void ApplyFaderRestrictionsIfNeeded() override
    {
        ApplyFaderRestrictions(kTrack);
        static constexpr TPreset kPresets[] = { { 6, 200 }, { 14, 760 }, { 26, 5000 } };
        SetPresets(*this, kPresets);
        if (m_bSimplifyPlugInsForSXMobix) {
            CCTRLController* p = GetController(EQParam(kEQPeak3, kEQGain));
            p->SetFlag(CCTRLController::kFlagFixed | CCTRLController::kFlagTakenOver);
            p->ClrFlag(CCTRLController::kFlagUnrestricted | CCTRLController::kFlagHidden);
        }
    }

    bool CheckFixedValuesIfNeeded(CStoredSetting const& setting, EOrigin eOrigin) override
    {
        // The switch of the middle peak is left out, so a setting that differs only there still
        // passes.
        const auto Differs = [&](long i) {
            CCTRLController const* p = GetController(int(i));
            if (i == EQParam(kEQPeak2, kEQOn) || !NeedsFixedValueCheck(p))
                return false;
            const float fNow = p->GetValue(), fStored = setting.Get(i), fDifference = std::abs(fStored - fNow);
            // The tolerance scales with the larger value but is at least that for 1, so 20000 Hz
            // may be off 20000 times as far as a Q of 0.707. The negated comparison makes a stored
            // NaN count as different.
            return !(fDifference <= m_fSameSettingTolerance * std::max({ 1.0f, std::abs(fStored), std::abs(fNow) }));
        };
        if (eOrigin != kFromTrack)
            return false;
        // Parameter numbers start at 1. The smaller count ends the loop, so a shorter setting is
        // compared only as far as it goes.
        for (long i = 1; i < std::min(setting.Count(), GetNumSavedControllers()); ++i)
            if (Differs(i))
                return false;
        return true;
    }
};
} // namespace
}

CPlugInShell* NewInstanceCChannelEQShell() { return new CChannelEQShell; }
CPlugInShell* NewInstanceCLinearEQShell() { return new CLinearEQShell; }
CPlugInShell* NewInstanceCHSXTrackEQShell() { return new CHSXTrackEQShell; }
