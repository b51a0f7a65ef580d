// Settings: the parameters in an order of their own, the points of the vector envelope, and chunks
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2Shell.h"
#include "instruments/vela2/shell/Vela2Variants.h"
#include <algorithm>
#include <cmath>

// Turns the instrument's state into a stored setting and back. MakeSetting writes one float for
// each place in kSlots, then the envelope points, then tagged records. OnSetSettings wraps such a
// blob in a TSetting, rejects what does not belong, brings old values up to date and passes them
// to the Restore and Convert methods. Their order is fixed, because later steps can read controls
// that earlier ones have set. The setting's version and its records decide which conversions
// apply.
inline namespace vxdsp {

using C = CCTRLController;
using namespace Vela2Param;

// clang-format off
static constexpr short kSlots[] = { // the parameter in each place; 0: none
    0, 7, 3, 1, 8, 6, 2, 10, 12, 13, 0, 14, 15, 17, 18, 0, 19, 20, 22, 23, 0, 24, 25, 26, 27, 29, 30, 31, 32, 33, 28,
    34, 35, 36, 37, 38, 39, 40, 42, 41, 43, 44, 45, 47, 46, 48, 49, 50, 52, 51, 53, 54, 55, 57, 56, 58, 59, 60, 62,
    61, 63, 64, 65, 67, 66, 68, 69, 70, 72, 71, 73, 74, 75, 77, 76, 78, 79, 80, 82, 81, 83, 84, 85, 87, 86, 88, 89,
    90, 93, 0, 92, 91, 95, 94, 98, 100, 96, 97, 99, 101, 103, 104, 105, 106, 102, 107, 108, 110, 111, 112, 113, 109,
    114, 117, 118, 119, 120, 121, 122, 123, 9, 11, 16, 21, 0, 0, 0, 0, 116, 136, 138, 139, 140, 131, 132, 137, 134,
    133, 129, 128, 141, 142, 124, 125, 126, 127, 115, 143, 144, 145, 146, 130, 135, 4, 5, 147, 148, 149, 150, 151,
    152, 153, 154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 165, 166, 167, 168, 169, 170, 171, 172, 173, 174,
    297, 299, 298, 310, 311, 309, 317
};
// clang-format on
static constexpr long kNumSlots = std::size(kSlots);
// Parameter 7 gives place 1 and parameter 3 gives place 2. A parameter that is not in the table
// gives kNumSlots, one past the last place. Existing places must not move, because a setting
// stores values in this order without their parameter numbers.
static constexpr long SlotOf(long lParam) { return std::find(kSlots, kSlots + kNumSlots, lParam) - kSlots; }

static constexpr uint32_t kMaker = 0x564F524E, kSetting = 0x50505354, kSample = 0x53414D50; // 'VORN', 'PPST', 'SAMP'
static constexpr uint32_t kNewFM = 0x4E50414C, kEasyControls = 0x4D435232, kOldEasyControls = 0x4D414352,
                          kEnvelope = 0x56454E56;
// A point is five floats: X, Y, pad X, pad Y and time. The old block of 15 points therefore takes
// 75 floats.
static constexpr long kOldPoints = 15, kPointFloats = 5, kEasySlots = 121;
// Places 124 to 127 hold 0 in kSlots, so no parameter claims them.
static constexpr long kFixedSlots = 124; // for values that the vector envelope hides: mix X and Y, pad X and Y

// A stored point with its values limited. A time may be longer than the parameter allows: deleted points leave theirs
// to the next one.
static CVela2::TVectorSegData StoredPoint(float const* p)
{
    // Written so that a NaN, which fails the comparison, becomes the lower limit.
    const auto inside = [](float f, float fMin, float fMax) { return f >= fMin ? std::min(f, fMax) : fMin; };
    const float fX = inside(p[0], 0.0f, 1.0f), fLongest = 10000.0f * float(CVela2Controls::kPoints);
    // Y is limited twice: first to its own range, then by InTriangle, which needs the X that has
    // already been limited.
    return { fX, CVela2Controls::InTriangle(fX, inside(p[1], 0.0f, 1.1547f), CVela2Controls::kInTriangle),
             inside(p[2], -1.0f, 1.0f), inside(p[3], -1.0f, 1.0f), inside(p[4], 0.0f, fLongest) };
}

// Old values are brought up to date in it. The points, which stand between the values and the records, count as values.
struct CVela2Shell::TSetting : CStoredSetting
{
    // m_lSlots takes the count before SetCount enlarges it by 75, so it keeps the number of
    // parameter values alone. With 200 stored values the count asked for is 275, and the first
    // point begins at place 200.
    TSetting(void const* pBlob, long lSize) : CStoredSetting(pBlob, lSize), m_lSlots(Count())
    {
        SetCount(m_lSlots + kOldPoints * kPointFloats);
    }
    // A setting that is shorter than the table lacks the parameters at its end, so callers ask
    // this before they trust a 0 from Value().
    bool Has(long lParam) const { return SlotOf(lParam) < m_lSlots; }
    float Value(long lParam) const { return Has(lParam) ? Get(SlotOf(lParam)) : 0.0f; }
    void SetValue(long lParam, float f) { Set(SlotOf(lParam), f); }
    int Version() const { return int16_t(Header().version); }
    // True only if the count took the enlarged size, so that all 15 points can be read.
    bool HasPoints() const { return Count() == m_lSlots + kOldPoints * kPointFloats; }
    TPoint Point(long i) const
    {
        float af[kPointFloats];
        // With 200 parameter values, point 2 occupies places 210 to 214.
        for (long k = 0; k < kPointFloats; ++k)
            af[k] = Get(m_lSlots + kPointFloats * i + k);
        return StoredPoint(af);
    }
    TPoint Fixed() const // zeros, as in older settings, stand for the start values
    {
        float af[kPointFloats] = {};
        // All four places must be stored, which takes at least 128 values. Otherwise the zeros
        // stay.
        if (m_lSlots > kFixedSlots + 3)
            for (long k = 0; k < 4; ++k)
                af[k] = Get(kFixedSlots + k);
        const TPoint start;
        // The negated test also catches a NaN sum. X and Y are replaced as a pair, while the pad
        // values stay as they were read.
        if (!(af[0] + af[1] > 0.0f)) { // both are 0 in no mix
            af[0] = start.fX;
            af[1] = start.fY;
        }
        return StoredPoint(af);
    }
    void BringUpToDate();

    const long m_lSlots;
};

// Either of the two magic numbers will do, but the plug-in ID must match.
static bool IsOfThisKind(tSetHeader const& header, EPlugInID eID)
{
    return (header.magic2 == kSetting || header.magic2 == kSample) && header.plugInID == uint32_t(eID);
}

// A shell with sub-ID 0 takes every subtype, one with another sub-ID only its own.
bool CVela2Shell::CheckCompatibility(tSetHeader const& header)
{
    return header.magic1 == kMaker && IsOfThisKind(header, GetPlugInID()) &&
           (GetPlugInSubID() == 0 || header.subType == GetPlugInSubID());
}

bool CVela2Shell::ComesBackOtherwise(long lIndex) const
{
    return lIndex >= kMacroCutoff && lIndex <= kMacroRelease; // the macros go back to 0
}

void CVela2Shell::ResetAllVela2ControllersToDefaultValue()
{
    // The controls have to be at their defaults before the points are filled, because the points
    // are built from the controls' current values.
    for (long l = kMacroCutoff; l <= kMacroRelease; ++l)
        ResetToDefault(l, C::kModeLoad);
    for (long l : kSlots)
        ResetToDefault(l, C::kModeLoad);
    std::fill_n(m_pSynth->m_atVecSegData, CVela2Controls::kPoints,
                TPoint{ CtrlValue(kOscX), CtrlValue(kOscY), CtrlValue(kPadX), CtrlValue(kPadY), CtrlValue(kTime) });
    m_pSynth->SetVectorData();
    for (long l = kFirstEasy; l <= kLastEasy; ++l)
        ResetToDefault(l, C::kModeHostText);
}

// Writing

CStoredSetting CVela2Shell::MakeSetting()
{
    // Only a small instrument writes the easy controls, and only the full one writes the hidden
    // mix and pad values.
    const bool bSmall = GetPlugInSubID() != 0;
    CStoredSetting setting = NewSetting(kNumSlots);
    for (long i = 0; i < kNumSlots; ++i)
        setting.Set(i, CtrlValue(kSlots[i]));
    // Only the stored copy changes: a control at 11 is saved as 4 and itself stays at 11.
    for (long l = kCtrlA; l <= kCtrlF; ++l)
        if (bSmall && CtrlValue(l) == 11.0f)
            setting.Set(SlotOf(l), 4.0f);
    if (const long lMode = long(CtrlValue(kVectorMode)); !bSmall) {
        const TPoint start, &fixed = m_pSynth->m_Fixed;
        // A mix equal to the start values need not be written, since Fixed() puts those in when
        // the stored X and Y add up to 0.
        if ((lMode == kVectorMix || lMode == kVectorMixAndPad) && (fixed.fX != start.fX || fixed.fY != start.fY)) {
            setting.Set(kFixedSlots, fixed.fX);
            setting.Set(kFixedSlots + 1, fixed.fY);
        }
        if (lMode >= kVectorPad) {
            setting.Set(kFixedSlots + 2, fixed.fPadX);
            setting.Set(kFixedSlots + 3, fixed.fPadY);
        }
    }
    // Flattens the first lCount points. The order of the five floats must match StoredPoint, which
    // reads them by index.
    const auto points = [this](long lCount) {
        std::vector<float> v;
        for (TPoint const& point : std::span(m_pSynth->m_atVecSegData, size_t(lCount)))
            v.insert(v.end(), { point.fX, point.fY, point.fPadX, point.fPadY, point.fTime });
        return v;
    };
    // What older versions read: all points but the last, whose time goes to the one before it
    std::vector<float> vPoints = points(kOldPoints);
    // The last float in the list is the time of point 14. If that is 200 and point 15 has 300,
    // older versions read 500, so the envelope keeps its total length.
    if (m_pSynth->GetVecEnvEndSeg() >= kOldPoints)
        vPoints.back() += m_pSynth->m_atVecSegData[kOldPoints].fTime;
    setting.Append(vPoints.data(), 4 * vPoints.size());

    // An empty record that serves as a mark: where it is present, OnSetSettings skips
    // ConvertFilterFM.
    setting.AddRecord(kNewFM);
    if (bSmall) {
        setting.AddRecord(kEasyControls);
        setting.AddInt32(kEasySlots);
        for (long i = 0; i < kEasySlots; ++i)
            setting.AddFloat(CtrlValue(kFirstEasy + i));
    }
    setting.AddRecord(kEnvelope);
    // The count comes first, so that RestoreEnvelope knows how many points follow and can limit
    // them to what it has room for.
    setting.AddInt32(CVela2Controls::kPoints);
    vPoints = points(CVela2Controls::kPoints);
    setting.Add(vPoints.data(), 4 * vPoints.size());
    return setting;
}

// Reading

bool CVela2Shell::IsInTolerantFixedList(long lIndex) const
{
    // Parameters in the variant's list may differ from their fixed values without counting against
    // a setting in FitsVariant.
    std::initializer_list<long> const& tolerant = Vela2VariantOf(m_lPlugInSubID).m_Tolerant;
    return std::find(tolerant.begin(), tolerant.end(), lIndex) != tolerant.end();
}

// A small instrument takes only settings of its own, which have nearly all of its fixed values
bool CVela2Shell::FitsVariant(TSetting const& setting) const
{
    // Subtype 0 is accepted only together with the old record of easy controls.
    const long lSubType = setting.Header().subType;
    if (lSubType != m_lPlugInSubID && (lSubType != 0 || !setting.HasRecord(kOldEasyControls)))
        return false;
    long lCompared = 0, lDifferent = 0;
    // Compares with the values that the controls have now, so the fixed ones must already be in
    // place. kCtrlA is left out: its stored number can be 4 where the control holds 11.
    for (long i = 1; i < std::min(setting.m_lSlots, kNumSlots); ++i) {
        C const* const p = GetController(kSlots[i]);
        if (kSlots[i] == kCtrlA || !p || !NeedsFixedValueCheck(p) || IsInTolerantFixedList(kSlots[i]))
            continue;
        // The tolerance grows with the larger of the two values but never falls below that for
        // 1.0, so values near 0 are not judged too strictly. Through the negation a NaN counts as
        // different.
        const float a = setting.Get(i), b = p->GetValue(), fDifference = std::abs(a - b);
        ++lCompared;
        lDifferent += !(fDifference <= m_fSameSettingTolerance * std::max({ std::abs(a), std::abs(b), 1.0f }));
    }
    // A tenth may differ: of 25 compared values 2 may, 3 may not. If nothing was compared, the
    // setting fits.
    return float(lDifferent) <= 0.1f * float(lCompared);
}

// Up to version 3 the loop had one more mode, which is now a way to stop
static void ConvertLoop(float& fLoop, float& fStop, bool bLoopBeforeSustain)
{
    // Old mode 1 becomes no loop with stop mode 1, and higher modes move down by one. For example,
    // loop 3 with stop 1 becomes loop 2, and stop stays 1 only if the loop point lies before the
    // sustain point.
    if (fLoop == 0.0f) {
        fStop = 0.0f;
    } else if (fLoop == 1.0f) {
        fLoop = 0.0f;
        fStop = 1.0f;
    } else {
        fLoop -= 1.0f;
        if (fStop != 0.0f)
            fStop = bLoopBeforeSustain ? 1.0f : 0.0f;
    }
}

void CVela2Shell::TSetting::BringUpToDate()
{
    if (Header().subType != 0 && m_lSlots >= SlotOf(kCtrlF) && Value(kCtrlA) == 11.0f) // expression stays the volume
        SetValue(kCtrlA, 4.0f);
    // Only versions 2 and 3 go on from here, and only if they reach as far as the vector mode. For
    // versions below 2 RestoreEnvelope builds the points anew.
    if (Version() < 2 || Version() > 3 || !Has(kVectorMode))
        return;
    // Both values are read before either is written, because ConvertLoop derives each from the old
    // pair.
    float fLoop = Value(kLoopMode), fStop = Value(kStopMode);
    ConvertLoop(fLoop, fStop, Value(kLoopSeg) < Value(kSustainSeg));
    SetValue(kLoopMode, fLoop);
    SetValue(kStopMode, fStop);
    // Old 0 becomes 1 and old 1 becomes 3. Other values stay as they are.
    if (const float fMode = Value(kVectorMode); fMode == 0.0f || fMode == 1.0f)
        SetValue(kVectorMode, fMode == 0.0f ? 1.0f : 3.0f);
    if (Has(kRandomIntensity) && Value(kRandomIntensity) == 0.0f)
        SetValue(kRandomIntensity, 1.0f);
}

bool CVela2Shell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    TSetting setting(pBlob, lSize);
    // Both refusals come before any control is touched, so a rejected setting leaves the current
    // sound alone.
    if (!IsOfThisKind(setting.Header(), GetPlugInID()))
        return false;
    if (GetPlugInSubID() != 0 && !FitsVariant(setting)) // compares the values as they were stored
        return false;
    setting.BringUpToDate();

    // With kLoadPlayersPart the points and the hidden mix and pad values stay as they are.
    const bool bSound = !(lFlags & kLoadPlayersPart);
    RestoreValues(setting, bSound);
    if (m_bSurround && lFlags == 0 && !setting.Has(kLegacySurround))
        SetParam(kLegacySurround, 1.0f);
    // Must follow RestoreValues, since it reads the Analog control and replaces values that were
    // just loaded or reset.
    if (setting.Version() < 3)
        ConvertAnalog(setting);
    if (bSound)
        RestoreEnvelope(setting);
    // Also after RestoreValues: the positions of some easy controls are worked out from parameters
    // loaded there.
    if (GetPlugInSubID() != 0)
        RestoreEasyControls(setting);
    // Needs the restored routes, because it rescales the amounts that the controls now hold.
    if (!setting.HasRecord(kNewFM))
        ConvertFilterFM(setting.Value(kFilterFM));
    RememberControlChange(kOscStart); // so that no phases of the old sound stay
    return true;
}

void CVela2Shell::RestoreValues(TSetting const& setting, bool bSound)
{
    const auto isFixed = [this](long lParam) {
        C const* const p = GetController(int(lParam));
        return !p || p->CheckFlag(C::kFlagFixed);
    };
    const auto load = [&](long lParam) {
        if (setting.Has(lParam))
            SetParam(lParam, setting.Value(lParam), C::kModeLoad);
    };

    // First what others depend on
    for (long l = kMacroCutoff; l <= kMacroRelease; ++l)
        ResetToDefault(l, C::kModeLoad);
    // The end point falls back to its default when an old setting lacks it, so that no length from
    // the previous sound is left.
    for (long l : { kDisplay, kEndSeg })
        if (!isFixed(l)) {
            if (setting.Has(l))
                load(l);
            else
                ResetToDefault(l, C::kModeHostText);
        }
    for (long l : { kKeyboardMode, kUnison })
        if (!isFixed(l))
            load(l);
    if (!isFixed(kVectorMode)) {
        if (bSound)
            m_pSynth->m_Fixed = setting.Fixed(); // first, because the mode may show these values
        load(kVectorMode);
    }

    // The selected point is left out because RestoreEnvelope sets it once the points are there.
    // The other exceptions were loaded above.
    const long lCount = std::min(setting.m_lSlots, kNumSlots);
    for (long i = 1; i < lCount; ++i)
        if (const long l = kSlots[i];
            l != kKeyboardMode && l != kUnison && l != kSelectPoint && l != kVectorMode && l != kDisplay)
            SetParam(l, setting.Get(i), C::kModeLoad);
    // Parameters that the setting is too short to contain get their defaults. The lower limit of 1
    // skips place 0 even when nothing was stored.
    for (long i = std::max(lCount, 1L); i < kNumSlots; ++i)
        ResetToDefault(kSlots[i], C::kModeLoad);
}

// Up to version 2 "Analog" decided how oscillators and filters begin
void CVela2Shell::ConvertAnalog(TSetting const& setting)
{
    // Analog at 0 or below gives filter reset 1 and oscillator start 2, anything above gives 0 for
    // both.
    const bool bHard = CtrlValue(kAnalog) <= 0.0f;
    SetParam(kFilterReset, bHard ? 1.0f : 0.0f, C::kModeLoad);
    SetParam(kOscStart, bHard ? 2.0f : 0.0f, C::kModeLoad);
    // A stored filter reset overrules Analog for the oscillators: 1 gives start mode 2, and 0
    // gives 0.
    if (setting.Has(kFilterReset))
        SetParam(kOscStart, 2.0f * setting.Value(kFilterReset));
}

// Older settings scaled the modulation of the filter's FM by its amount - 1
void CVela2Shell::ConvertFilterFM(float fAmount)
{
    // With an FM amount of 1.5 a modulation of 0.8 becomes 0.4. With an amount of 1 it becomes 0,
    // and below 1 it changes sign.
    const auto convert = [&](long lTarget, long lAmount) {
        if (CtrlValue(lTarget) == float(TVela2Matrix::kFM))
            SetParam(lAmount, (fAmount - 1.0f) * CtrlValue(lAmount), C::kModeLoad);
    };
    for (long l = 0; l < kRoutes * kPerRoute; l += kPerRoute) {
        convert(kTarget + l, kAmount + l);
        convert(kTarget + l, kAmountVia + l);
    }
    convert(kPadXTarget, kPadXAmount);
    convert(kPadYTarget, kPadYAmount);
}

void CVela2Shell::RestoreEnvelope(TSetting const& setting)
{
    TPoint* const pPoints = m_pSynth->m_atVecSegData;
    CChunkReader chunks = setting.Records();
    // There are three sources. Before version 2 all points are made alike from the controls just
    // restored. Otherwise the record is preferred, because the 15 old points lack the last one and
    // may have its time added to theirs.
    if (setting.Version() < 2) {
        std::fill_n(pPoints, CVela2Controls::kPoints,
                    TPoint{ CtrlValue(kOscX), CtrlValue(kOscY), CtrlValue(kPadX), CtrlValue(kPadY), CtrlValue(kTime) });
    } else if (chunks.FindChunk(kEnvelope)) {
        const long lCount = std::min(long(chunks.ReadInt32()), CVela2Controls::kPoints);
        for (long i = 0; i < lCount; ++i) {
            float af[kPointFloats];
            for (float& f : af)
                f = chunks.ReadFloat();
            pPoints[i] = StoredPoint(af);
        }
    } else if (setting.HasPoints()) {
        for (long i = 0; i < kOldPoints; ++i)
            pPoints[i] = setting.Point(i);
    }
    m_pSynth->SetVectorData();
    // Selecting a point makes the knobs show it, so the points must be complete by now. Where the
    // selection cannot be loaded, the knobs are refreshed directly.
    if (C const* const p = GetController(kSelectPoint); !p->CheckFlag(C::kFlagFixed) && setting.Has(kSelectPoint))
        SetParam(kSelectPoint, setting.Value(kSelectPoint), C::kModeLoad);
    else
        m_pSynth->SetVectorFaders();
    if (m_pSynth->GetSelectedPoint() == 0) // point 0 has no time: the knobs keep their own positions
        for (long l : { kTime, kRelTime })
            if (setting.Has(l))
                SetParam(l, setting.Value(l), C::kModeLoad);
    m_pSynth->CheckDoubleSliders();
}

void CVela2Shell::RestoreEasyControls(TSetting const& setting)
{
    CChunkReader chunks = setting.Records();
    if (chunks.FindChunk(kEasyControls)) {
        // The record holds consecutive controls from kFirstEasy on. A longer one is cut at 121, so
        // that no parameter beyond them is written.
        const long lCount = std::min(long(chunks.ReadInt32()), kEasySlots);
        for (long i = 0; i < lCount; ++i)
            SetParam(kFirstEasy + i, chunks.ReadFloat(), C::kModeLoad);
        return;
    }
    if (!chunks.FindChunk(kOldEasyControls))
        return;
    // Order of old settings, by the numbers in m_tMacroPara
    static constexpr short kOrder[] = { 213, 210, 214, 215, 216, 219, 223, 175, 176, 177, 178, 179, 180, 181, 183, 188,
                                        184, 186, 187, 190, 189, 191, 192, 194, 193, 195, 196, 197, 198, 199, 200, 201,
                                        202, 203, 204, 205, 208, 209, 207, 226, 224, 227, 229, 228, 230, 225, 220 };
    // The 47 numbers in kOrder and the nine in the list below cover 175 to 230 without a gap or a
    // repeat.
    const long lCount = std::min(long(chunks.ReadInt32()), long(std::size(kOrder)));
    for (long i = 0; i < lCount; ++i)
        SetParam(kOrder[i], chunks.ReadFloat(), C::kModeLoad);
    // Old settings lack these controls: their positions follow from a parameter that each has moved
    for (auto [lEasy, lMoved] : { std::pair<int, int>(182, kGlide),
                                  { 185, kResonance2 },
                                  { 206, kCutoff2 },
                                  { 211, kSemitone + kOsc2 },
                                  { 212, kTable + kOsc2 },
                                  { 217, kSemitone + kOsc2 },
                                  { 218, kTable + kOsc2 },
                                  { 221, kDecay },
                                  { 222, kAnalog } }) {
        C *const pEasy = GetController(lEasy), *const pMoved = GetController(lMoved);
        // Carries over the relative position: 25 of 100 becomes 50 on a control that goes to 200.
        // A negative position counts as 0, and fractions are cut off.
        if (pEasy && pMoved)
            pEasy->SetFaderPosition(long(float(std::max(pMoved->GetPosition(), 0L)) / float(pMoved->GetMaxPosition()) *
                                         float(pEasy->GetMaxPosition())),
                                    C::kSnap | C::kFilter);
    }
}
}
