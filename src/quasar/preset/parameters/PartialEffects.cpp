/*
 * Describes effect types by rows of two constant tables, indexed by type number, and turns control
 * positions from 0 to 1 into text and back. A row comes from getAdditiveEffect or
 * getSpectralEffect, and one of its four places then goes to displayEffectPlace or
 * convertEffectPlace. Both pick their formula by the place's form, so a change to a form has to be
 * made in both directions. Forms that other parameters share pass through SharedKind and
 * SharedForm to the general functions. The name functions build their texts from the same rows, so
 * a label or place name is changed only in the table.
 */
#include "quasar/preset/parameters/PartialEffects.h"
#include "quasar/ControlScales.h"
#include <iterator>

namespace QuasarSharedLib2 {

// Both are control positions, not rates. ShimmerHz(0.91817) is 0.01 + 0.110 + 29.880 = 30.00, so
// kShimmer30Hz has to be worked out anew if that curve changes. kRate10Hz is the default of places
// with neither name nor form, for which displayEffectPlace gives an empty text.
static constexpr float kRate10Hz = 0.59668f, kShimmer30Hz = 0.91817f; // values that are shown as "10.00" and "30"

// clang-format off
static constexpr TPartialEffect s_aAdditive[] = {
    {},
    { "Harmonic: ", { { "Fundamental", EPlaceForm::Percent, "%", 0.5f },
                      { "Octaves",     EPlaceForm::Percent, "%", 0.5f },
                      { "Odd/Even",    EPlaceForm::Percent, "%", 0.5f },
                      { "Fifths",      EPlaceForm::Percent, "%", 0.5f } } },
    { "Pulse/Saw: ", { { "Pulse/Saw", EPlaceForm::Percent,   "%",     1.0f },
                       { "Sync",      EPlaceForm::Semitones, "semis", 0.0f },
                       { "Odd/Even",  EPlaceForm::Bipolar,   "%",     0.5f },
                       { "Tone",      EPlaceForm::Bipolar,   "%",     0.5f } } },
    { "Amp: ", { { "Bright", EPlaceForm::Percent, "%", 0.5f },
                 { nullptr, EPlaceForm::None, "", 0.5f }, { nullptr, EPlaceForm::None, "", 0.5f }, { nullptr, EPlaceForm::None, "", 0.5f } } },
    { "Amp 5: ", { { "Mul", EPlaceForm::Percent, "%", 0.5f },
                   { nullptr, EPlaceForm::None, "", 0.5f }, { nullptr, EPlaceForm::None, "", 0.5f }, { nullptr, EPlaceForm::None, "", 0.5f } } },
    { "Beating: ", { { "Amount",  EPlaceForm::Bipolar, "%", 0.5f },
                     { "Partial", EPlaceForm::Whole,   "",  0.0f, 2, 12 },
                     { "Tuned",   EPlaceForm::Switch,  "",  0.0f } } },
    { "Stretch: ", { { "Amount", EPlaceForm::Linear,  "%", 0.5f, -80, 80 },
                     { "String", EPlaceForm::Percent, "%", 0.0f } } },
    { "Shift: ", { { "Pitch", EPlaceForm::Linear,    "semis", 0.5f, -72, 72 },
                   { "Freq",  EPlaceForm::BipolarHz, "Hz",    0.5f } } },
    { "Magnet: ", { { "Amount", EPlaceForm::Percent, "%",     0.0f },
                    { "Pitch",  EPlaceForm::Whole,   "semis", 0.0f, 12, 132 } } },
    { "Diss: ", { { "Amount", EPlaceForm::Percent, "%", 0.0f } } },
    { "Diss: ", { { "Amount", EPlaceForm::Percent, "%", 0.0f } } },
    { "Diss: ", { { "Amount", EPlaceForm::Percent, "%", 0.0f } } },
    { "Diss: ", { { "1245-1346", EPlaceForm::Percent, "%", 0.0f } } },
    { "Spread: ", { { "Amount", EPlaceForm::Percent, "%", 1.0f },
                    { "Ramp",   EPlaceForm::Percent, "%", 0.0f },
                    { "Rate",   EPlaceForm::Rate,    "",  0.5f },
                    { "Cycles", EPlaceForm::Linear,  "",  0.5f, 0, 128 } } },
    { "Auto Pan: ", { { "Amount", EPlaceForm::Percent, "%", 1.0f },
                      { "Ramp",   EPlaceForm::Percent, "%", 0.0f },
                      { "Rate",   EPlaceForm::Rate,    "",  0.5f },
                      { "Cycles", EPlaceForm::Linear,  "",  0.5f, 0, 128 } } },
    { "Pan: ", { { "Bright", EPlaceForm::Percent, "%", 0.5f },
                 {}, { nullptr, EPlaceForm::None, "", kRate10Hz }, { nullptr, EPlaceForm::None, "", 0.5f } } },
    { "Pan: ", { { "Odd/Even", EPlaceForm::Percent, "%", 0.5f },
                 {}, { nullptr, EPlaceForm::None, "", kRate10Hz }, { nullptr, EPlaceForm::None, "", 0.5f } } },
    { "Pan: ", { { "Unison", EPlaceForm::Percent, "%", 0.5f },
                 {}, { nullptr, EPlaceForm::None, "", kRate10Hz }, { nullptr, EPlaceForm::None, "", 0.5f } } },
    { "Saw+Noise: ", { { "Noise",  EPlaceForm::Percent, "%", 0.5f },
                       { "Rate",   EPlaceForm::Sync,    "",  0.5f },
                       { "Smooth", EPlaceForm::Percent, "%", 1.0f },
                       { "Tone",   EPlaceForm::Bipolar, "%", 0.5f } } },
    { "Simplify: ", { { "Amount", EPlaceForm::Percent, "%", 0.5f },
                      { "Tilt",   EPlaceForm::Bipolar, "%", 0.5f },
                      { "Fade",   EPlaceForm::Time,    "",  0.5f },
                      { nullptr,  EPlaceForm::None,    "",  0.5f } } },
    { "Noise: ", { { "Amount",      EPlaceForm::Percent, "%", 0.5f },
                   { "Rate",        EPlaceForm::Sync,    "",  0.5f },
                   { "Smooth",      EPlaceForm::Percent, "%", 0.0f },
                   { "Min Partial", EPlaceForm::Square,  "",  0.35f, 1, 127 } } },
    { "Strum: ", { { "Amount",  EPlaceForm::Percent, "%", 1.0f },
                   { "Partial", EPlaceForm::Whole,   "",  0.0f, 1, 64 },
                   { "Release", EPlaceForm::Time,    "",  0.5f },
                   { "Width",   EPlaceForm::Linear,  "",  0.5f, 1, 16 } } },
    { "EQ: ", { { "Low",      EPlaceForm::Linear, "dB", 0.5f, -6, 6 },
                { "Low Mid",  EPlaceForm::Linear, "dB", 0.5f, -6, 6 },
                { "High Mid", EPlaceForm::Linear, "dB", 0.5f, -6, 6 },
                { "High",     EPlaceForm::Linear, "dB", 0.5f, -6, 6 } } },
    { "Comb: ", { { "Amount",   EPlaceForm::Percent, "%",  1.0f },
                  { "Damp",     EPlaceForm::Percent, "",   0.0f },
                  { "Freq",     EPlaceForm::Hz,      "Hz", 0.5f },
                  { "Feedback", EPlaceForm::Bipolar, "%",  0.875f } } },
    { "Filter: ", { { "Amount",  EPlaceForm::Percent, "%",  1.0f },
                    { "LP - HP", EPlaceForm::Percent, "",   0.0f },
                    { "Cutoff",  EPlaceForm::Hz,      "Hz", 1.0f },
                    { "Res",     EPlaceForm::Percent, "%",  0.0f } } },
    { "Ripple: ", { { "Amount", EPlaceForm::Percent,     "%", 1.0f },
                    { "Group",  EPlaceForm::RippleGroup, "",  0.0f },
                    { "Period", EPlaceForm::Square,      "",  0.5f, 2, 64 },
                    { "Phase",  EPlaceForm::Percent,     "%", 0.0f } } },
};
// The type number is the index, so a new type needs its row at the same position as its number.
// This compares only the counts, not the order. The getters test against kNumAdditiveEffects and
// rely on the table being that long. Places left out of a row get a null name and the form None.
static_assert(std::size(s_aAdditive) == kNumAdditiveEffects);

// First place of all spectral rows except Metallize, which starts at 0.5, so a new default here
// changes the others together.
static constexpr TEffectPlace kMix = { "Mix", EPlaceForm::Percent, "%", 0.8f };
// Defaults are positions within the range, not shown values: 5 / 7 from -76 to 8 is -76 + 84 * 5 /
// 7 = -16 dB, and 1 / 11 from 0.1 to 10 is 1. A range may run downwards, as Cloud's threshold from
// 50 to 0 does, where 0.34 means 33. Row 0 has empty names rather than null ones and the form
// Percent, so its places still give a value text.
static constexpr TPartialEffect s_aSpectral[] = {
    { "", { kMix, { "", EPlaceForm::Percent }, { "", EPlaceForm::Percent }, { "", EPlaceForm::Percent } } },
    { "Smear: ", { kMix, { "Smooth",   EPlaceForm::Percent,     "%", 4 / 29.0f },
                         { "Bright",   EPlaceForm::Percent,     "%", 0.0f },
                         { "Phase On", EPlaceForm::SmallSwitch, "",  1.0f } } },
    { "Freq Shift: ", { kMix, { "Shift",     EPlaceForm::Whole,   "",  0.35f, -200, 200 },
                              { "Feedback",  EPlaceForm::Limited, "",  0.0f, 0, 99 },
                              { "LP Cutoff", EPlaceForm::Percent, "%", 1.0f } } },
    { "Blur: ", { kMix, { "Length",   EPlaceForm::Limited, "",   1 / 11.0f, 0.1f, 10 },
                        { "Variance", EPlaceForm::Limited, "",   0.1f, 0.1f, 10 },
                        { "Gate",     EPlaceForm::Limited, "dB", 0.0f, -96, -12 } } },
    { "Bloom: ", { kMix, { "Threshold", EPlaceForm::Limited, "dB",  5 / 7.0f, -76, 8 },
                         { "Attack",    EPlaceForm::Limited, "sec", 0.2f, 0, 5 },
                         { "Shift",     EPlaceForm::Limited, "",    0.5f, -100, 100 } } },
    { "Cloud: ", { kMix, { "Threshold", EPlaceForm::Limited, "",    0.34f, 50, 0 },
                         { "Attack",    EPlaceForm::Limited, "sec", 0.36f, 0, 5 },
                         { "Simplify",  EPlaceForm::Percent, "",    0.0f } } },
    { "Gate: ", { kMix, { "Threshold", EPlaceForm::Limited, "dB",  25 / 42.0f, -76, 8 },
                        { "Attack",    EPlaceForm::Limited, "sec", 0.2f, 0, 5 },
                        { "Decay",     EPlaceForm::Limited, "sec", 0.2f, 0, 5 } } },
    { "Glide: ", { kMix, { "Freq",  EPlaceForm::Hz,      "Hz", 0.39965466f },
                         { "Width", EPlaceForm::Whole,   "",   19 / 49.0f, 1, 50 },
                         { "Shift", EPlaceForm::Percent, "%",  1.0f } } },
    { "Metallize: ", { { "Mix",      EPlaceForm::Percent, "%", 0.5f },
                       { "Interval", EPlaceForm::Linear,  "",  1.0f, 0, 24 },
                       { "Simplify", EPlaceForm::Percent, "%", 0.6f },
                       { "Feedback", EPlaceForm::Percent, "%", 0.95f } } },
    { "Shimmer: ", { kMix, { "Rate",     EPlaceForm::Shimmer, "Hz", kShimmer30Hz },
                           { "Shimmer",  EPlaceForm::Percent, "%",  0.28f },
                           { "Feedback", EPlaceForm::Limited, "%",  0.0f, 0, 98 } } },
    { "Shuffle ", { kMix, { "Factor", EPlaceForm::Percent, "%", 0.05f },
                          { "Range",  EPlaceForm::Percent, "%", 0.1f },
                          { "Bins",   EPlaceForm::Linear,  "",  0.0f, 1, 50 } } },
    { "Freq Stretch: ", { kMix, { "Alpha",    EPlaceForm::Limited, "",  0.6f, 0, 2 },
                                { "Beta",     EPlaceForm::Limited, "",  0.45f, 0.5f, 1.5f },
                                { "Variance", EPlaceForm::Percent, "%", 0.0f } } },
};
static_assert(std::size(s_aSpectral) == kNumSpectralEffects);
// clang-format on

TPartialEffect const* getAdditiveEffect(int iType)
{
    // Negative and too high numbers give null, so callers have to test the result. The pointer
    // leads into a constant table: it stays valid and must not be deleted.
    return iType >= 0 && iType < kNumAdditiveEffects ? &s_aAdditive[iType] : nullptr;
}

// Type 0 gives a real row here, so a result that isn't null doesn't mean that there is an effect.
TPartialEffect const* getSpectralEffect(int iType)
{
    return iType >= 0 && iType < kNumSpectralEffects ? &s_aSpectral[iType] : nullptr;
}

static float ShimmerHz(float fValue) { return 0.01f + 0.12f * fValue + 49.87f * std::pow(fValue, 6.0f); }

// The display kind of forms that other parameters have, too
static ParamDisplay SharedKind(EPlaceForm eForm)
{
    // kShowByType also serves as the mark for "not shared": convertEffectPlace reads such forms
    // itself. A new form needs either a case here or its own case in both displayEffectPlace and
    // convertEffectPlace.
    switch (eForm) {
    case EPlaceForm::Percent: return kShowPercent;
    case EPlaceForm::Bipolar: return kShowBipolar;
    case EPlaceForm::Hz: return kShowHz;
    case EPlaceForm::Rate:
    case EPlaceForm::Sync: return kShowRate;
    case EPlaceForm::Time: return kShowTime;
    // Easily mixed up: Semitones takes kShowSync, while the form called Sync is shown as a rate.
    case EPlaceForm::Semitones: return kShowSync;
    default: return kShowByType;
    }
}

// Rate and Sync have the same display kind, so the last member is what tells them apart.
static TValueForm SharedForm(EPlaceForm eForm) { return { SharedKind(eForm), 0, 0, eForm == EPlaceForm::Sync }; }

// Expects v from 0 to 1. The place's m_pUnit isn't read here.
std::string displayEffectPlace(TEffectPlace const& place, float v)
{
    switch (place.m_eForm) {
    case EPlaceForm::None: return {};
    case EPlaceForm::Linear:
    case EPlaceForm::Limited: return displayMinMax(v, place.m_fMin, place.m_fMax);
    case EPlaceForm::Whole: return displayMinMaxInt(v, int(place.m_fMin), int(place.m_fMax));
    // m_fMax is a factor here, not the upper end: 2 and 64 give 18 at 0.5 and 66 at 1. The cast
    // cuts off decimals, so the small addition keeps a 20 that was rounded to 19.99999 from being
    // shown as 19.
    case EPlaceForm::Square: return formatString("%d", int(place.m_fMin + place.m_fMax * v * v + 0.001f));
    case EPlaceForm::Switch: return v >= 0.5f ? "On" : "Off";
    case EPlaceForm::SmallSwitch: return v >= 0.5f ? "on" : "off";
    case EPlaceForm::BipolarHz: return displayHzBipolar(v);
    case EPlaceForm::Shimmer: return formatString("%.2g", ShimmerHz(v));
    case EPlaceForm::RippleGroup: return displayAdditiveRippleGroup(v);
    default: return displayValue(SharedForm(place.m_eForm), v);
    }
}

// Gives the position for a typed text. The order of the tests matters: forms with their own reader
// come first, and only what is left is read as a plain number.
float convertEffectPlace(TEffectPlace const& place, std::string const& sText)
{
    if (place.m_eForm == EPlaceForm::None)
        return -1;
    // Has to come before the number is read, since SharedKind doesn't know this form and the
    // switch below has no case for it.
    if (place.m_eForm == EPlaceForm::RippleGroup)
        return convertAdditiveRippleGroup(sText);
    if (SharedKind(place.m_eForm) != kShowByType)
        return convertValue(SharedForm(place.m_eForm), sText);

    const bool bSwitch = place.m_eForm == EPlaceForm::Switch || place.m_eForm == EPlaceForm::SmallSwitch;
    // The text is known to be one of the two words here, so its length is enough: two letters are
    // "on". Other texts go on to be read as a number, so "1" works as well.
    if (bSwitch && (isSameText(sText, "on") || isSameText(sText, "off")))
        return sText.size() == 2 ? 1.0f : 0.0f;
    float x;
    if (!readNumber(sText, x))
        return -1;
    // Also right for ranges that run downwards: 33 from 50 to 0 is -17 / -50 = 0.34. Switches,
    // BipolarHz and Shimmer have no range and use x itself below.
    const float fLinear = (x - place.m_fMin) / (place.m_fMax - place.m_fMin);
    switch (place.m_eForm) {
    case EPlaceForm::Linear:
    // Not limited, so the result can lie outside 0 to 1: 100 in a range from -80 to 80 gives
    // 1.125.
    case EPlaceForm::Whole: return fLinear;
    case EPlaceForm::Limited: return std::fmin(std::fmax(fLinear, 0.0f), 1.0f);
    // Inverse of the display: 18 with 2 and 64 is the root of 16 / 64, or 0.5. Numbers below
    // m_fMin would give the root of a negative number, so they become 0.
    case EPlaceForm::Square: return std::sqrt(std::fmax((x - place.m_fMin) / place.m_fMax, 0.0f));
    case EPlaceForm::Switch: return x != 0 ? 1.0f : 0.0f;
    // Uses the same threshold as the display, while Switch takes any number but 0 as on: 0.3 is
    // off here and on there.
    case EPlaceForm::SmallSwitch: return x >= 0.5f ? 1.0f : 0.0f;
    case EPlaceForm::BipolarHz: return findParam(HzOfBipolarControl, x, 0.001f);
    // Searches with the function that the display uses, so typed and shown rates follow one curve.
    case EPlaceForm::Shimmer: return findParam(ShimmerHz, x, 0.0001f);
    // The present forms have all returned by now. A new one without a case ends here, and its
    // texts count as unreadable.
    default: return -1;
    }
}

// Joins the parts that are asked for and exist, for example "Additive FX " + "Beating: " +
// "Amount" + " B" for source 1. Labels bring their own colon and space, so none are added. A null
// pEffect leaves just the family and the letter.
static std::string Name(TPartialEffect const* pEffect, char const* pFamily, int iPlace, int iSource, bool bPrefix,
                        bool bLetter)
{
    std::string sName;
    if (bPrefix)
        sName = std::string(pFamily) + (pEffect ? pEffect->m_pLabel : "");
    if (pEffect && iPlace >= 0 && iPlace < 4 && pEffect->m_aPlaces[iPlace].m_pName)
        sName += pEffect->m_aPlaces[iPlace].m_pName;
    // A source outside the range, such as -1, gets no letter even if bLetter is set.
    if (bLetter && iSource >= 0 && iSource < kQuasarSources)
        sName += { ' ', char('A' + iSource) };
    return sName;
}

std::string additiveEffectParamName(int iType, int iPlace, int iSource, bool bPrefix, bool bLetter)
{
    TPartialEffect const* pEffect = getAdditiveEffect(iType);
    const bool bThere = pEffect && iPlace >= 0 && iPlace < 4 && pEffect->m_aPlaces[iPlace].m_pName;
    // These types keep their prefix and letter even for a place without a name, where others
    // return an empty text.
    const bool bFourPlaces =
        iType == kAdditiveAmpHarmonic || iType == kAdditiveEffSpread || iType == kAdditiveEffAutopan;
    // Without this, an unused place, such as the second one of "Diss: ", would be named by its
    // bare prefix. Unknown types pass, as pEffect is null, and get the family name.
    if (iType == kAdditiveNone || (pEffect && !bThere && !bFourPlaces))
        return {};
    return Name(pEffect, "Additive FX ", iPlace, iSource, bPrefix, bLetter);
}

std::string spectralEffectParamName(int iType, int iPlace, int iSource, bool bPrefix, bool bLetter)
{
    // Type none has to be tested by itself, because its row exists and would otherwise give
    // "Spectral FX " with nothing behind it. Places need no such test as in the additive version,
    // since the spectral rows fill all four.
    return iType == kSpectralNone ? std::string()
                                  : Name(getSpectralEffect(iType), "Spectral FX ", iPlace, iSource, bPrefix, bLetter);
}
}
