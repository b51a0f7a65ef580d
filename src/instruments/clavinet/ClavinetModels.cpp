/*
 * Turns a model, a key and the player's voicing into the numbers with which a string sounds: how
 * it is struck, how it loses sound and how the pickups hear it. Values that vary over the keyboard
 * come from tables for one model, which Family scales with factors for the others; the rest stands
 * in kModels. MakeTangent and PitchFall serve the start and release of a note, while MakeString is
 * also called for strings that already sound. The functions keep no state, so equal arguments give
 * equal results.
 */
#include "instruments/clavinet/ClavinetModels.h"
#include "dsp/RandomSequence.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"
#include <algorithm>
#include <array>
#include <cmath>

inline namespace vxdsp {

namespace clavinet {

// What a model has of its own beside the tables over the keyboard. The model's number is the index
// to kModels, kFactors and kFalls alike, so their rows must stay in the same order.
struct TModel
{
    float m_fRubber, m_fSupport, m_fDent, m_fShapeSoft, m_fShapeHard, m_fNoiseVelocity, m_fClick, m_fClickTone;
    // The two leaks belong to keys 24 and 96, with OverStrings in between.
    float m_fSpreadSlope, m_fLeakLow, m_fLeakHigh;
    float m_afToneDamper[2], m_afHoldDamper[2]; // taken by the full damper, on the lowest and the highest string
    // An exponent for the extra loss of tone after the release; at 0 the release leaves the tone
    // as it is.
    float m_fToneDamping;
};
// clang-format off
static constexpr TModel kModels[kNumModels] = {
    { 0.1f, 0.09f, 0.75f, 0, 0.96f, 2.5f, 0.69f, 1, 0.6f, 0.01f, 0.23f, { 0.863f, 0.387f }, { 0.016f, 0.003f }, 7.05f }, // Classic I
    { 0.67f, 0, 0.79f, 0, 1, 3.3f, 1, 0.88f, 0.18f, 0.1f, 0.64f, { 0.737f, 0.181f }, { 0.036f, 0.003f }, 8 }, // Vintage I
    { 0.03f, 0.18f, 1, 1, 0, 0, 0.63f, 0.88f, 0, 0.18f, 0.01f, { 0.764f, 0.48f }, { 0.223f, 0 }, 2.95f }, // Harpsitone I
    { 0, 0, 0.5f, 0.94f, 1, 2.1f, 0.42f, 0.33f, 0.64f, 1, 0.54f, { 0.56f, 0.377f }, { 0, 0.027f }, 1 }, // Mellotone
    { 0.87f, 0.04f, 0.5f, 0.05f, 1, 2, 0.1f, 0.7f, 0.2f, 0.01f, 0.01f, { 0.502f, 0.502f }, { 0, 0 }, 4 }, // Classic II
    { 0.29f, 0.33f, 1, 0, 1, 2.1f, 0.88f, 0.88f, 0.86f, 0.01f, 0.73f, { 0.723f, 0.155f }, { 0.002f, 0.025f }, 8 }, // Vintage II
    { 0, 0, 0.53f, 0.36f, 1, 0.3f, 0, 0.6f, 0.2f, 0.01f, 0.01f, { 0.583f, 0.658f }, { 0.005f, 0 }, 1 }, // Funktone
    { 0.51f, 0.53f, 0.48f, 0.49f, 0.53f, 1, 0.5f, 0.78f, 0.2f, 0.01f, 0.01f, { 0.502f, 0.502f }, { 0.039f, 0.036f }, 1 }, // Harpsitone II
    { 0, 0, 0.53f, 0.36f, 1, 0.3f, 0, 0.6f, 0.2f, 0.01f, 0.01f, { 0, 0 }, { 0.231f, 0.27f }, 1 }, // Plectratone II
    { 1, 1, 0, 0, 0.54f, 2, 0, 0, 0.39f, 0.01f, 0.01f, { 0.525f, 0.368f }, { 0, 0 }, 1 }, // Woodtone
    { 0.16f, 0.08f, 1, 0.2f, 0.545f, 0, 0, 0.5f, 0.95f, 0.18f, 0.01f, { 0.525f, 0.321f }, { 0, 0 }, 0 }, // Sitartone
    { 0.45f, 0.69f, 0.53f, 1, 0.78f, 0, 0.27f, 0.6f, 0.92f, 1, 0.56f, { 0, 0 }, { 0.397f, 0.304f }, 7.3f }, // Belltone
    { 1, 1, 0.66f, 1, 1, 0, 0, 0.36f, 0.26f, 0.06f, 0.06f, { 0.039f, 0.039f }, { 0.216f, 0.209f }, 5.7f }, // Dulcitone
    { 0.29f, 0.29f, 0, 0, 0.54f, 2, 0, 0, 0.39f, 0.01f, 0.01f, { 0.525f, 0.368f }, { 0, 0 }, 1 }, // Plectratone I
};

// Values that change over the keyboard, interpolated between these keys
static constexpr int kZones = 10;
// Neighbours such as 51 and 52 allow a sharp break between two keys: there the stiffness drops
// from 0.86 to 0.25.
static constexpr float kKeys[kZones] = { 24, 37, 38, 42, 43, 51, 52, 64, 76, 88 };
enum EFamily { kLevel, kNoise, kTension, kInnerLoss, kMediaLoss, kStiffness, kSpread, kDamping, kPitchFall, kFamilies };
// The rows follow EFamily, and so do the columns of kFactors. There kPitchFall serves as the
// number of columns, so it must stay behind all families that have a factor, and Family must not
// be called with it.
static constexpr float kClassic[kFamilies][kZones] = {
    { 1.96f, 1.99f, 2.02f, 1.87f, 1.75f, 1.78f, 1.75f, 1.69f, 2.38f, 2.05f }, // level scale
    { 0.19f, 0.23f, 0.37f, 0.27f, 0.3f, 0.52f, 0.84f, 0.89f, 0.85f, 0.8f }, // noise-excite scale
    { 0.001f, 0, 0.018f, 0.002f, 0.005f, 0.014f, 0.01f, 0.018f, 0.003f, 0.063f }, // tension-modulation scale
    { 0.543f, 0.264f, 0.313f, 0.201f, 0.201f, 0.157f, 0.069f, 0.043f, 0.02f, 0.024f }, // inner-loss scale
    { 0.008f, 0.008f, 0.008f, 0.006f, 0.005f, 0.005f, 0.007f, 0.005f, 0.003f, 0.002f }, // media-loss scale
    { 0.9f, 0.85f, 0.85f, 0.88f, 0.84f, 0.86f, 0.25f, 0.18f, 0.19f, 0.16f }, // stiffness scale
    { 10, 15, 15, 17, 14.5f, 12, 8.5f, 8.5f, 12, 5 }, // stiffness-cut scale
    { 0.313f, 0.313f, 0.3f, 0.275f, 0.326f, 0.191f, 0.201f, 0.191f, 0.142f, 0.135f }, // damping scale
    { 0.54f, 0.42f, 0.38f, 0.27f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f }, // pitch-fall scale
};

// All models as factors to kClassic. Their pitch fall isn't a factor: it has its own values.
static constexpr float kFactors[kNumModels][kPitchFall] = {
    // level  noise  tension inner  media  stiff  spread damping
    {  1.01f,    1,     1,      1,     1,     1,     1,     1 },     // Classic I
    {  1.43f,    1.2f,  1.5f,   0.8f,  1.2f,  1.1f,  0.9f,  1 },     // Vintage I
    {  0.89f,    0.5f,  0.5f,   0.4f,  0.6f,  0.6f,  1.2f,  0.8f },  // Harpsitone I
    {  2.46f,    0.3f,  0.5f,   2,     1,     0.5f,  0.8f,  0.9f },  // Mellotone
    {  0.60f,    0.8f,  1,      0.9f,  1.1f,  0.9f,  1.1f,  1 },     // Classic II
    {  1.10f,    1.3f,  1.3f,   1.1f,  1.4f,  1,     0.9f,  1.1f },  // Vintage II
    {  0.73f,    0.6f,  4,      0.7f,  1.6f,  0.8f,  1,     1.3f },  // Funktone
    {  0.42f,    0.7f,  0.5f,   0.3f,  0.8f,  0.5f,  1.3f,  0.8f },  // Harpsitone II
    {  0.89f,    0.4f,  0.6f,   0.5f,  2.5f,  0.7f,  1,     1 },     // Plectratone II
    {  0.75f,    0.3f,  0,      1.4f,  4,     0.9f,  0.4f,  1.4f },  // Woodtone
    {  0.90f,    0.5f,  10,     0.25f, 0.7f,  0.7f,  0.7f,  0.5f },  // Sitartone
    {  1.05f,    0.2f,  0,      0.3f,  0.5f,  1.1f,  0,     0.3f },  // Belltone
    {  0.69f,    0.2f,  0,      1.5f,  2,     1.1f,  0.3f,  0.7f },  // Dulcitone
    {  0.97f,    0.4f,  0.6f,   0.6f,  3,     0.7f,  0.9f,  1 },     // Plectratone I
};
// Empty rows and those left out at the end are zeros. Such models have no fall of their own; only
// a knob above 1 gives them one.
static constexpr float kFalls[kNumModels][kZones] = {
    { 0.54f, 0.42f, 0.38f, 0.27f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f },
    { 0.81f, 0.43f, 0.28f, 0.4f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f },
    {},
    { 0.17f, 0.18f, 0.2f, 0.2f, 0.18f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f },
    { 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f, 0.2f },
    { 0.54f, 0.4f, 0.39f, 0.27f, 0.2f, 0.2f, 0.24f, 0.2f, 0.2f, 0.2f },
};

// The index is the state of the four colour switches, so the order of the rows is fixed. Row 0,
// without any switch, has no bands. In the other rows the fifth band carries the level of the
// whole colour, while the others have a gain of 1.
TColor const kColors[16] = {
    { { {}, {}, {}, {}, {} } },
    { { { 2, 240, 0.5f, 0, 1 }, { 4, 260, 1, 4.5f, 1 }, {}, {}, { 9, 650, 1, 0, 0.473f } } },
    { { { 2, 610, 0.5f, 0, 1 }, { 4, 770, 0.46f, -3.5f, 1 }, {}, {}, { 9, 650, 1, 0, 2.511f } } },
    { { { 2, 520, 0.5f, 0, 1 }, { 4, 770, 0.46f, -3.5f, 1 }, {}, {}, { 9, 770, 1, 0, 2.511f } } },
    { { { 2, 1500, 0.5f, 0, 1 }, { 4, 1400, 1, 2, 1 }, {}, {}, { 9, 730, 1, 0, 5.309f } } },
    { { { 2, 870, 0.5f, 0, 1 }, { 4, 360, 5.4f, -15, 1 }, { 4, 410, 1.2f, -8, 1 }, {}, { 9, 730, 1, 0, 5.957f } } },
    { { { 2, 1000, 0.5f, 0, 1 }, { 4, 650, 1.2f, -8.5f, 1 }, { 4, 1400, 1, 2, 1 }, {}, { 9, 730, 1, 0, 5.957f } } },
    { { { 2, 550, 0.5f, 0, 1 }, { 8, 1000, 1.6f, -7, 1 }, { 4, 580, 1, -6, 1 }, {}, { 9, 730, 1, 0, 5.957f } } },
    { { { 2, 1600, 0.5f, 0, 1 }, { 4, 4400, 1, 3.5f, 1 }, { 6, 15900, 1, 7, 1 }, {}, { 0, 7900, 0.5f, 0, 1.778f } } },
    { { { 2, 610, 0.5f, 0, 1 }, { 4, 610, 6.3f, -18, 1 }, { 4, 730, 1.2f, -14, 1 }, { 6, 8900, 1, -5.5f, 1 }, { 9, 5900, 1, 0, 3.162f } } },
    { { { 2, 460, 0.5f, 0, 1 }, { 4, 1600, 1.4f, -11, 1 }, { 6, 1700, 1, 10, 1 }, {}, { 0, 4700, 0.5f, 0, 1.334f } } },
    { { { 2, 390, 0.5f, 0, 1 }, { 4, 1700, 1.8f, -12.5f, 1 }, { 4, 3900, 0.74f, 8, 1 }, {}, { 9, 7000, 1, 0, 1.334f } } },
    { { { 2, 870, 0.5f, 0, 1 }, { 4, 3100, 10, -18, 1 }, { 4, 7000, 0.54f, 5, 1 }, { 6, 15900, 1, 13, 1 }, { 0, 4400, 0.5f, 0, 2.511f } } },
    { { { 2, 580, 0.5f, 0, 1 }, { 4, 310, 6.3f, -18, 1 }, { 4, 3100, 10, -18, 1 }, { 4, 5600, 1, 8, 1 }, { 9, 2900, 1, 0, 2.511f } } },
    { { { 2, 650, 0.5f, 0, 1 }, { 4, 580, 1.6f, -6, 1 }, { 4, 3300, 8.6f, -18, 1 }, { 4, 5600, 1, 8, 1 }, { 9, 2900, 1, 0, 2.511f } } },
    { { { 2, 580, 0.5f, 0, 1 }, { 4, 580, 1.4f, -6.5f, 1 }, { 4, 3300, 8.6f, -18, 1 }, { 4, 5600, 1, 8, 1 }, { 9, 2900, 1, 0, 2.511f } } },
};
// clang-format on

static float Over(float const (&af)[kZones], float fKey)
{
    return CInterpolator::GetInterpolatedValue(kKeys, af, kZones, fKey);
}
static float Family(int iModel, EFamily e, float fKey) { return kFactors[iModel][e] * Over(kClassic[e], fKey); }
static float OverStrings(float fLow, float fHigh, float fKey)
{
    // Key 24 gives the low value, key 96 the high one, and keys beyond them the nearer of the two.
    // Key 60 lies halfway: a leak from 0.1 to 0.64 becomes 0.37.
    return std::lerp(fLow, fHigh, std::clamp((fKey - 24.0f) / 72.0f, 0.0f, 1.0f));
}
// fAmount, scaled by a knob's factor. Above 1 the factor adds a little, also to an amount of 0.
static float Stronger(float f, float fAmount)
{
    // A factor of 2 turns an amount of 0.3 into 0.6 + 0.125 = 0.725, and an amount of 0 into
    // 0.125. Up to 1 it is a plain product.
    return f * fAmount + (f > 1.0f ? 0.125f * (f - 1.0f) * (f - 1.0f) : 0.0f);
}

// A random number from -1 to 1 for each key, always the same, because songs depend on it
static const std::array<float, 256> kChances = [] {
    // The order of the draws decides which key gets which number, so neither the seed nor the loop
    // may change.
    std::array<float, 256> a{};
    TRandomSequence random{ 0x12345678 };
    for (float& f : a)
        f = random();
    return a;
}();
static float Chance(float fKey)
{
    // Key 60 takes entry 91. Fractions are cut off, so a detuned key shares the number of its
    // whole key, and keys outside the table get 0, which means no deviation.
    const int i = int(fKey + 31.0f);
    return i >= 0 && i < int(kChances.size()) ? kChances[size_t(i)] : 0.0f;
}

TTangentTone MakeTangent(int iModel, float fKey, TVoicing const& voicing)
{
    TModel const& m = kModels[iModel];
    // With a chance of 0.2 the factor lies between 0.8 and 1.2. Since Chance is fixed for each
    // key, the strike and the release of a note get the same one. A large setting can make the
    // factor negative, which is why the release level is limited to 0 below.
    const float fChance = 1.0f + voicing.m_fChance * Chance(fKey);
    return { .m_fLevel = Family(iModel, kLevel, fKey),
             .m_fShapeSoft = m.m_fShapeSoft,
             .m_fShapeHard = m.m_fShapeHard,
             .m_fRubber = m.m_fRubber * voicing.m_fHardness,
             .m_fSupport = m.m_fSupport * voicing.m_fHardness,
             .m_fDent = m.m_fDent * fChance,
             .m_fNoise = Stronger(voicing.m_fNoise, Family(iModel, kNoise, fKey)),
             .m_fNoiseVelocity = m.m_fNoiseVelocity,
             .m_fReleaseLevel = std::max(Stronger(voicing.m_fClick, m.m_fClick) * fChance, 0.0f),
             .m_fReleaseVelocity = voicing.m_fClickVelocity,
             .m_fReleaseTone = m.m_fClickTone };
}

float PitchFall(int iModel, float fKey, TVoicing const& voicing)
{
    const float f = voicing.m_fPitchFall, fMore = std::max(f - 1.0f, 0.0f);
    return 12.0f * (f * Over(kFalls[iModel], fKey) + 0.0625f * fMore * fMore);
}

TStringTone MakeString(int iModel, float fKey, TVoicing const& voicing, bool bHeld, float fDamper, float fPan,
                       float fFs)
{
    TModel const& m = kModels[iModel];
    TStringTone t;
    // A stiff string: the higher a partial, the less it is delayed
    const float fHighest = std::min(8820.0f / fFs, 0.45f), fCycle = HzOfNote(fKey) / fFs;
    const int n = std::min(int(20.0f * voicing.m_fStiffness * Family(iModel, kStiffness, fKey)), TStringTone::kStages);
    const float fFirst = std::min(fCycle * std::max(voicing.m_fSpread * Family(iModel, kSpread, fKey), 1.0f), fHighest);
    for (int i = 0; i < n; ++i) {
        // The slope spreads the stages upwards: with 0 all share the first frequency. With 0.6 and
        // three stages from 2800 Hz, below a limit of 8820 Hz, they lie at about 2800, 4000 and
        // 5200 Hz.
        const float f = fFirst + float(i) * m.m_fSpreadSlope * (fHighest - fFirst) / float(n),
                    fDelay = 0.6436f / std::tan(3.14159265f * f);
        // As f stays between 0 and 0.45, fDelay is positive and the coefficient lies between -1
        // and 1. An f of 0.1 gives a delay of 1.98 and a coefficient of -0.33.
        t.m_afSpread[i] = (1.0f - fDelay) / (1.0f + fDelay);
    }
    t.m_iStages = n;

    // The string's losses
    const auto left = [](float fLoss, float fPower) { return std::pow(std::clamp(1.0f - fLoss, 0.0f, 1.0f), fPower); };
    // The damper is squared, so its first half does little: at 0.5 it has a quarter of its full
    // effect.
    const float fDamping = std::min(Family(iModel, kDamping, fKey), 1.0f), d2 = fDamper * fDamper;
    const auto reach = [=](float const(&af)[2]) {
        return 1.0f - d2 * std::lerp(af[0], af[1], std::clamp((fKey - 24.0f) / 64.0f, 0.0f, 1.0f));
    };
    // The factors of the inner loss are exponents: so they never take all of a low string's sound
    t.m_fTone = left(Over(kClassic[kInnerLoss], fKey), kFactors[iModel][kInnerLoss] * voicing.m_fInnerLoss) *
                reach(m.m_afToneDamper);
    // Here the model's factor scales the loss itself, and only the knob is an exponent: a loss of
    // 0.005 leaves 0.995, and about 0.99 with the knob at 2.
    t.m_fHold = left(Family(iModel, kMediaLoss, fKey), voicing.m_fMediaLoss) * reach(m.m_afHoldDamper);
    if (!bHeld) {
        t.m_fTone *= left(fDamping, voicing.m_fDamping * m.m_fToneDamping);
        t.m_fHold *= left(fDamping, voicing.m_fDamping);
    }
    t.m_fTension = 0.001f * Stronger(voicing.m_fTension, Family(iModel, kTension, fKey));

    // The pickups
    const float fLeak = std::min(OverStrings(m.m_fLeakLow, m.m_fLeakHigh, fKey), 0.998f), fRate = 44100.0f / fFs;
    // Mellotone and Belltone reach a leak of 1 at the lowest key, where the limit of 0.998 takes
    // effect.
    t.m_fLeak = fLeak;
    // The leak is above 0 and below 1, so the logarithm exists and is negative, and the factor
    // -0.5 makes the gain positive. At 44.1 kHz the power is 1, and a leak of 0.37 gives about
    // 0.55. A larger leak gives a smaller gain.
    const float fGain = std::pow(fRate, std::pow(fLeak, fRate)) * std::log(0.9f * fLeak) * -0.5f;
    // 0 is the first pickup alone and 1 the second alone. Other values use both, and 2 turns the
    // second one's sign, so that the difference is heard.
    const bool abOn[2] = { voicing.m_iPickups != 1, voicing.m_iPickups != 0 };
    // Keys move away from the middle at 60: with m_fKeyStereo at 1, key 90 reaches one side and
    // key 30 the other.
    const float fMiddle = fPan + voicing.m_fKeyStereo * (fKey - 60.0f) / 30.0f;
    for (int p = 0; p < 2; ++p) {
        t.m_afPlace[p] = OverStrings(voicing.m_aafPlaces[p][0], voicing.m_aafPlaces[p][1], fKey);
        // The pickups are moved apart only if both are on; a single one stays in the middle of its
        // key.
        const float fAt = fMiddle + (abOn[0] && abOn[1] ? (p == 0 ? 1.0f : -1.0f) * voicing.m_fPickupStereo : 0.0f),
                    x = std::clamp(0.5f * fAt + 0.5f, 0.0f, 1.0f);
        const float f = abOn[p] ? (p == 1 && voicing.m_iPickups == 2 ? -fGain : fGain) : 0.0f;
        // In the middle, with x at 0.5, both channels get 0.75 of the gain; at either end one gets
        // all of it and the other nothing.
        t.m_aafGains[p][0] = (1.0f - x * x) * f;
        t.m_aafGains[p][1] = (1.0f - (1.0f - x) * (1.0f - x)) * f;
    }
    // Follows the smaller of the two places and is rounded down: a place of 0.2 with 18 stages
    // gives 1.
    t.m_iBehind = int(0.5f * std::min(t.m_afPlace[0], t.m_afPlace[1]) * float(n));
    return t;
}
}
}
