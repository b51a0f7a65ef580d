// Presets and automation of Brisk FX's predecessor
#include "loops/multifx/BriskFXShell.h"
#include "loops/multifx/LegacyPreset.h"
#include <cmath>

// Loads the predecessor's presets into the present parameters and renumbers its automation. A
// preset's values are read into a TImport, whose Convert maps them one by one; because it also
// stores the converted filter type and cutoff and may change the old resonance, the order of the
// conversions matters. OnSetNonPSTSettings resets the parameters, applies the converted values and
// then fills the three step modulators through ImportLane, which leaves the rates of LFO shapes to
// ImportRate. Automation needs only kParams, where an old index is the position of its new
// parameter.
inline namespace vxdsp {

using namespace Brisk;

// The parameters for a preset's first values
static constexpr short kParams[] = {
    kGateMix, kNone, kNone, kNone, kNone, kNone, kNone, kFilterOn, kFilterMix, kFilterType, kFilterCutoff,
    kFilterResonance, kNone, kNone, kNone, kNone, kNone, kNone, kDistortionOn, kExciter, kDirt, kModFXOn,
    kModFXMix, kModFXDelay, kModFXRate, kModFXDepth, kModFXFeedback, kDelayOn, kDelayMix, kDelayFeedback,
    kDelayLeft, kDelayRight, kDelaySync, kDelayCutoff, kReverbOn, kReverbMix, kReverbTime, kNone, kMix, kOutput,
    kXTarget1, kYTarget1, kAttack, kHold, kRelease, kSwing, kRate, kNone, kNone, kNone, kNone
};
// Targets by their codes in the predecessor's menus
static constexpr short kTargets[] = {
    kFilterMix, kFilterCutoff, kFilterResonance, kDepth, kRate, kExciter, kDirt, kModFXMix, kModFXRate,
    kModFXFeedback, kDelayMix, kDelayFeedback, kDelayCutoff, kReverbMix, kMix, kOutput, Of(1, kAttack), Of(1,
    kHold), Of(1, kRelease), Of(1, kRate), Of(1, kSwing), Of(2, kDepth), Of(2, kRate)
};
namespace {
// Indices of a preset's values. A step modulator's values begin at kOldOn1, 2 or 3; the offsets below are from there.
enum EOld : int {
    // The lane at kOldOn2 has nothing but its switch, as the next index is already kOldOn3. That
    // switch is also the value that kParams maps to kGateMix.
    kOldOn2 = 0, kOldOn3 = 1, kOldFilterType = 9, kOldCutoff = 10, kOldResonance = 11, kOldOn1 = 12, kOldDepth1 = 15,
    kOldDelaySync = 32, kOldSteps = 52, kOldPatterns1 = 315, kOldPatterns3 = 323, kOldPatterns2 = 331, kNumOld = 344
};
} // namespace
static constexpr int kOldOn = 0, kOldHasSteps = 1, kOldShape = 2, kOldDepth = 3, kOldRate = 4, kOldSync = 5;
// The lanes share one bank of patterns, from which each lane chooses with eight switches of its
// own. Pattern b begins at 52 + 33 * b with 16 values, then 16 switches: for b = 1, 85 to 100 and
// 101 to 116.
static constexpr int kOldPatterns = 8, kOldPatternSteps = 16, kOldPatternStride = 33;

// Lengths as parts of a whole note, as the rates of the step modulators have them
static constexpr float kNotes[] = { 3.256f, 1.096f, 1.064f, 3.128f, 1.048f, 1.032f, 3.064f, 1.024f, 1.016f,
                                    3.032f, 1.012f, 1.008f, 3.016f, 1.006f, 1.004f, 3.008f, 1.003f, 1.002f,
                                    3.004f, 2.003f, 1.001f, 3.002f, 4.003f, 2.001f, 3.001f };
// Conversions count positions in kNotes, which isn't strictly sorted by length (3/128 precedes the
// shorter 1/48). Reordering it would change imported rates and delay times.
static constexpr int kFirstNote = 4, kWholeNote = 20; // 1/48 and 1/1
static float WholeNotes(float fRate)
{
    // The integer part is the numerator and the thousandths are the denominator: 3.128 is 3/128.
    // Rounding is needed because floats don't hold such fractions exactly.
    const float fNumerator = std::floor(fRate);
    return fNumerator / std::round(1000.0f * (fRate - fNumerator));
}
// 0 for the shortest note, at f 1; iMost for the longest, at f 0
static int Scaled(float f, int iMost) { return std::clamp(int((1.0f - f) * float(iMost)), 0, iMost); }

struct CBriskFXShell::TImport
{
    std::array<float, kNumOld> m_aOld{};
    float m_fFilterType = 0.0f, m_fCutoff = 0.0f; // converted

    bool HasPatterns(int iFirst) const
    {
        return std::any_of(m_aOld.begin() + iFirst, m_aOld.begin() + iFirst + kOldPatterns,
                           [](float f) { return f > 0.0f; });
    }
    float DelayTime(float f) const;
    float Output(float f) const;
    float Convert(int iParam, float f);
};

// Without sync, times are interpolated between the notes' lengths at 120 quarter notes a minute, in milliseconds
float CBriskFXShell::TImport::DelayTime(float f) const
{
    constexpr int kMost = 21, kLast = 20;
    // Scaled reaches 21 only at f 0; the limit keeps the index within kNotes, whose last entry is
    // 4 + 20.
    const int k = std::min(Scaled(f, kMost), kLast);
    const auto note = [](int i) { return WholeNotes(kNotes[kFirstNote + i]); };
    if (m_aOld[kOldDelaySync] != 0.0f)
        return note(k);
    // At f 0.5, k is 10 and t is 0.5, halfway between 1/4 and 3/8: 2000 * 0.3125 = 625 ms.
    const float t = (1.0f - f) * float(kMost) - float(k);
    return 2000.0f * ((1.0f - t) * note(k) + t * note(std::min(k + 1, kLast)));
}

// With more resonance these filters get softer; the predecessor's didn't
float CBriskFXShell::TImport::Output(float f) const
{
    // Relies on the filter type and the old resonance as Convert left them, so both must have been
    // handled before the output.
    switch (int(m_fFilterType)) {
    case eType_LP2_XP:
    case eType_LP4_XP:
    case eType_BP2_XP:
    case eType_BP4_XP:
    case eType_HP2_XP:
    case eType_HP4_XP: {
        constexpr float kCurve = 2.737f;
        // 1 / the level that OTAFilter.cpp has at this resonance
        const float fGain = 1.0f / (0.5618234f * std::exp(-5.552695f * m_aOld[kOldResonance]) + 0.4370859f);
        // Goes from the control's position to a level, applies the gain there and goes back. At
        // full resonance the gain is about 2.28, which moves f 0.5 to about 0.68.
        return std::min(std::pow(std::pow(1.3f * std::max(f, 0.0f), kCurve) * fGain, 1.0f / kCurve) / 1.3f, 1.0f);
    }
    default: return f;
    }
}

float CBriskFXShell::TImport::Convert(int iParam, float f)
{
    switch (iParam) {
    case kFilterType: {
        const int iCode = LegacyCode(f);
        // Changes the old value itself, so that the later conversions of the resonance and the
        // output both see it tripled.
        if (iCode >= 3 && iCode <= 5)
            m_aOld[kOldResonance] = std::min(3.0f * m_aOld[kOldResonance], 1.0f);
        return m_fFilterType = ConvertOldFilterType(iCode);
    }
    case kFilterCutoff: {
        // The old modulation swung around the cutoff, while the new depth is added from the cutoff
        // upwards. So a moving cutoff starts at the lower end: 0.6 with depth 0.4 becomes 0.4
        // before its conversion.
        const bool bMoves =
            m_aOld[kOldOn1] > 0.0f && (m_aOld[kOldOn1 + kOldHasSteps] == 0.0f || HasPatterns(kOldPatterns1));
        return m_fCutoff = ConvertOldFreqToNew(bMoves ? f - 0.5f * m_aOld[kOldDepth1] : f);
    }
    case kFilterResonance:
        return m_fFilterType == float(eType_Peaking)    ? 0.5f * f + 0.5f
               : m_fFilterType <= float(eType_HP10_SVF) ? 0.9f * f
                                                        : f;
    case kModFXDelay: return 0.33232401f * f; // 10 of 30 ms
    // Both pieces meet at 0.5 for f 0.25; f 1 ends at 6 / 36 + 0.5, about 0.67.
    case kModFXRate: return f < 0.25f ? 2.0f * f : (8.0f * f - 2.0f) / 36.0f + 0.5f;
    case kModFXDepth: return 0.2f * f;
    case kModFXFeedback: return std::min(f, 0.95f);
    case kModFXMix:
    case kDelayMix: return 0.5f * f;
    case kDelayFeedback:
    case kReverbMix: return 0.8f * f;
    case kDelayCutoff: return ConvertOldFreqToNew(f);
    case kDelayLeft:
    case kDelayRight: return DelayTime(f);
    case kReverbTime: {
        // The old control ran from 0.2 to 1 second in its lower half and to 5 seconds in its upper
        // one. f 0.5 gives 1 second and thus 0.8 / 6.4 = 0.125; f 1 gives 0.75.
        const float fSeconds = f <= 0.5f ? 1.6f * f + 0.2f : 8.0f * (f - 0.5f) + 1.0f;
        return fSeconds <= 5.0f ? (fSeconds - 0.2f) / 6.4f : (fSeconds - 5.0f) / 60.0f + 0.75f;
    }
    case kOutput: return Output(f);
    case kXTarget1:
    case kYTarget1: {
        const int iCode = LegacyCode(f);
        // Codes outside the table select no target.
        return iCode >= 0 && size_t(iCode) < std::size(kTargets) ? kTargets[iCode] : float(kNone);
    }
    // The old range goes two positions past the whole note; those become 1/1 as well.
    case kRate: return kNotes[std::min(kFirstNote + Scaled(f, 18), kWholeNote)];
    default: return f;
    }
}

// Sets the rate of a step modulator that replaces an LFO shape: shapes had rates of their own
void CBriskFXShell::ImportRate(int iLane, int iShape, float fRate, bool bSynced)
{
    C const* const pRate = GetController(Of(iLane, kRate));
    float fNote = 0.0f;
    if (!bSynced) { // the note nearest to the frequency
        // Without a known tempo, 120 quarter notes a minute are assumed. A 1/4 note then
        // corresponds to 120 / (240 * 0.25) = 2 Hz.
        const float fHz = fRate == 0.0f ? 16.0f : 128.0f * fRate, fTempo = m_fBPM > 0.0f ? m_fBPM.Get() : 120.0f;
        const auto frequency = [&](long lPosition) {
            pRate->MapFaderPosToValue(lPosition, fNote);
            return fTempo / (240.0f * WholeNotes(fNote));
        };
        long l = 0;
        // Moves on while the frequency is at or above the midpoint between two neighbouring
        // positions, which requires frequencies to rise with the position.
        while (l < pRate->GetMaxPosition() && 0.5f * (frequency(l) + frequency(l + 1)) <= fHz)
            ++l;
        // Called for its side effect: the loop's condition also tried l + 1, so fNote may hold the
        // wrong note.
        frequency(l);
        return SetParam(Of(iLane, kRate), fNote, C::kModeLoad);
    }
    static constexpr struct
    {
        float m_fNote;
        int m_iSteps;
    } kFast[] = { { 1.128f, 4 }, { 1.128f, 4 }, { 3.256f, 4 }, { 1.096f, 4 },
                  { 1.128f, 8 }, { 3.256f, 8 }, { 1.096f, 8 }, { 1.096f, 4 } };
    static constexpr float kSlow[] = { 3.001f, 1.003f, 2.001f, 3.001f };
    constexpr int kNumFast = std::size(kFast), kNumNotes = kWholeNote + 1;
    // Shapes 5 and 6 start at 9, beyond kFast, and therefore keep their full number of steps.
    const int x = std::clamp(int((1.0f - fRate) * 33.0f), 0, 33) + (iShape == 5 || iShape == 6 ? 9 : 0);
    if (x < kNumFast) {
        // Replaces the pattern that ImportLane has just written by one with fewer steps.
        WriteLFO(iLane, iShape + 1, kFast[x].m_iSteps);
        return SetParam(Of(iLane, kRate), kFast[x].m_fNote, C::kModeLoad);
    }
    // For a rate of 0.5, x is 16 and the note is kNotes[8], 1/16. Positions from 21 on continue in
    // kSlow, and larger ones stay at its last entry.
    const int iNote = std::min(x - kNumFast, kNumNotes + int(std::size(kSlow)) - 1);
    SetParam(Of(iLane, kRate), iNote < kNumNotes ? kNotes[iNote] : kSlow[iNote - kNumNotes], C::kModeLoad);
}

// Answers the sign of the depth: a shape may be upside down
float CBriskFXShell::ImportLane(int iLane, TImport const& import, int iFirst, int iPatterns)
{
    float const* const pOld = import.m_aOld.data() + iFirst;
    const bool bOn = pOld[kOldOn] != 0.0f;
    // The lane at kOldOn2 must not read the flag for steps, since that index belongs to the next
    // lane. It has steps in any case.
    if (iFirst == kOldOn2 || pOld[kOldHasSteps] > 0.0f) {
        std::vector<TStep> vSteps;
        for (int b = 0; b < kOldPatterns; ++b)
            for (int j = 0; import.m_aOld[iPatterns + b] > 0.0f && j < kOldPatternSteps; ++j) {
                float const* const p = import.m_aOld.data() + kOldSteps + b * kOldPatternStride + j;
                vSteps.push_back({ p[0], 1.0f, p[kOldPatternSteps] > 0.0f, false });
            }
        // With no pattern chosen, the lane keeps its default steps and switch.
        if (!vSteps.empty()) {
            WriteSteps(iLane, vSteps, int(vSteps.size()));
            SetParam(Of(iLane, kLaneOn), bOn, C::kModeLoad);
        }
        return 1.0f;
    }
    bool bInverted;
    const int iShape = OldLfoShape(LegacyCode(pOld[kOldShape]), bInverted);
    WriteLFO(iLane, iShape + 1, iShape < 5 ? 16 : kMaxSteps);
    SetParam(kPattern + iLane, float(iShape + 1), C::kSnap | C::kFilter);
    SetParam(Of(iLane, kLaneOn), bOn, C::kModeLoad);
    // Must follow WriteLFO above, because fast rates write the shape again with 4 or 8 steps.
    ImportRate(iLane, iShape, pOld[kOldRate], pOld[kOldSync] != 0.0f);
    return bInverted ? -1.0f : 1.0f;
}

bool CBriskFXShell::TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary*)
{
    TImport import;
    float fVersion = 0.0f;
    // The same condition as in OnSetNonPSTSettings, so that a preset accepted here isn't refused
    // there.
    return ReadLegacyPreset(pBlob, lSize, fVersion, import.m_aOld) >= 0 && fVersion == 1.0f;
}

long CBriskFXShell::OnSetNonPSTSettings(void const* pBlob, long lSize, long, __KolxDictionary*)
{
    TImport import;
    auto& aOld = import.m_aOld;
    float fVersion = 0.0f;
    const long lCount = ReadLegacyPreset(pBlob, lSize, fVersion, aOld);
    // Leaves before anything is reset, so a refused preset doesn't alter the current settings.
    if (lCount < 0 || fVersion != 1.0f)
        return kErrSetting;

    const CSettingOperation operation(this);
    const CQuiet quiet(this);
    ResetAllControllersToDefaultValue(); // for parameters that the preset doesn't have
    ResetModuleOrder();
    std::array<float, std::size(kParams)> aNew{};
    // Shorter presets set only the parameters that they have; the others stay at their defaults.
    const int iHas = int(std::min(lCount, long(aNew.size())));
    // Ascending order puts the filter type (9) before the cutoff (10), the resonance (11) and the
    // output (39), which depend on it.
    for (int i = 0; i < iHas; ++i)
        aNew[i] = import.Convert(kParams[i], aOld[i]);
    // Set ahead of its turn, because the delay times at 30 and 31 are notes or milliseconds
    // depending on the sync at 32.
    if (kOldDelaySync < iHas)
        SetParam(kDelaySync, aNew[kOldDelaySync], C::kModeLoad);
    for (int i = 0; i < iHas; ++i)
        if (kParams[i] != kNone)
            SetParam(kParams[i], aNew[i], C::kModeLoad);
    // The predecessor had one set of these for all lanes. They are copied before ImportLane, which
    // may then give a lane with an LFO shape its own rate.
    for (int iLane = 1; iLane < kLanes; ++iLane)
        for (int iParam : { kAttack, kHold, kRelease, kSwing, kRate })
            SetParam(Of(iLane, iParam), CtrlValue(iParam), C::kModeLoad);

    SetParam(kTarget, kFilterCutoff, C::kModeLoad);
    SetParam(Of(1, kTarget), kGateMix, C::kModeLoad);
    SetParam(Of(2, kTarget), kPan, C::kModeLoad);
    const float fSign = ImportLane(0, import, kOldOn1, kOldPatterns1), fCutoff = aOld[kOldCutoff],
                fHalf = 0.5f * aOld[kOldDepth1], fMiddle = ConvertOldFreqToNew(fCutoff);
    // The depth spans the converted ends of the old swing: cutoff 0.6 with depth 0.4 goes from 0.4
    // to 0.8. If the upper end is beyond 1, as with 0.9 and 0.4, twice the lower half from 0.7 to
    // 0.9 is used instead.
    SetParam(kDepth,
             fSign * (fCutoff + fHalf > 1.0f ? 2.0f * (fMiddle - ConvertOldFreqToNew(fCutoff - fHalf))
                                             : ConvertOldFreqToNew(fCutoff + fHalf) - import.m_fCutoff),
             C::kModeLoad);
    // The sign can be ignored, since this lane has steps and these aren't inverted.
    ImportLane(1, import, kOldOn2, kOldPatterns2);
    SetParam(Of(1, kDepth), 1.0f, C::kModeLoad);
    SetParam(Of(2, kDepth), ImportLane(2, import, kOldOn3, kOldPatterns3) * aOld[kOldOn3 + kOldDepth], C::kModeLoad);
    SetParam(kXDepth1, 1.0f, C::kModeLoad);
    SetParam(kYDepth1, 1.0f, C::kModeLoad);
    SetParam(kDelayMode, CCrossfeedDelayMod::kLowPassAbove300, C::kModeLoad);
    // Shows the first lane that is on, or the third if neither of the first two is.
    const float fShown = CtrlValue(kLaneOn) > 0.0f ? 0.0f : CtrlValue(Of(1, kLaneOn)) > 0.0f ? 1.0f : 2.0f;
    SetParam(kShownLane, fShown, C::kModeLoad);
    for (int iLane = 0; iLane < kLanes; ++iLane) {
        KeepSteps(iLane);
        KeepChoice(iLane);
    }
    NormalizeEnvelopes();
    return 0;
}

bool CBriskFXShell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions)
{
    if (CPlugInShell::CheckCompatibility(pBlob, lSize, pConversions))
        return true;
    if (LegacyPresetType(pBlob, lSize, 4096) != ('K' << 24 | 'e' << 16 | 'S' << 8 | '1'))
        return false;
    // The caller may pass null to ask only about compatibility. Otherwise each old index is
    // listed, including those without a new parameter.
    for (long i = 0; pConversions && i < long(std::size(kParams)); ++i)
        pConversions->push_back({ i, 200 });
    return true;
}

bool CBriskFXShell::ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                            void const*, long)
{
    // Each event is a copy, so vIn stays as it is. Events with flag bit 0 set or an index outside
    // kParams don't get into vOut.
    for (TConvertAutoEvent event : vIn)
        if (!(event.flags & 1) && event.index >= 0 && size_t(event.index) < std::size(kParams)) {
            event.index = kParams[event.index];
            vOut.push_back(event);
        }
    return true;
}
}
