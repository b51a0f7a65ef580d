/*
 * Turns the number of a piano model and a MIDI key into the parameters of one tone. ValuesOf takes
 * the model's row, which describes key 67, and bends it over the keyboard into a TValues. MakeTone
 * then combines such values with the player's voicing, the sample rate and a fixed chance per key
 * into the TTineTone that CTines::Start reads. ThumpShare and EqualizerOf stand beside this path,
 * though the equaliser's choice of bands also decides how hard low keys are struck. The functions
 * keep no state and read constant tables only.
 */
#include "instruments/epiano/PianoModels.h"
#include "dsp/RandomSequence.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>

inline namespace vxdsp {

namespace pianos {

using T = TTineTone;

// The sound of key 67, in the middle of the keyboard. ValuesOf derives the other keys from it.
struct TModel
{
    // The power of time in the hammer's pulse, which peaks at -exponent / ln(fall): with 2 and a
    // fall of 0.55, after 3.3 steps of 1/44100 s.
    int m_iExponent;
    // m_fSoft and m_fHard are the pulse's fall per step for the softest and hardest strike.
    // m_fVelocity is the velocity's share in the force: at 0.85 the softest strike still counts
    // 0.15, which CTines squares.
    float m_fSoft, m_fHard, m_fForce, m_fVelocity; // the hammer
    float m_fDecay, m_fRelease;                    // of the bar: a factor to kDecays, and ms
    float m_fRatio1, m_fRatio2;                    // of the first partial to the bar, and of the second to the first
    float m_fBellDecay, m_fBellRelease, m_fBell;   // ms, level
    // 0 means no damper: after the key is released the partials then ring on. ValuesOf also tells
    // by it which bass keys get the slower hammer.
    float m_fDamper;
    float m_fThumpHz, m_fThumpQ, m_fThump;
    // The coil's frequency holds for key 69 and moves with the key, unlike the rest of the row.
    float m_fOffset, m_fCoilHz, m_fCoilQ, m_fCoilGain;
    // They only take away: a spread of 0.47 leaves a key between 0.53 and 1 times its level.
    float m_fLevelSpread, m_fDecaySpread; // random differences between keys
    bool m_bReed = false;
};

// The values follow the order of TModel's fields, so a new field in the middle shifts them all.
// The partials lie at 7.007 and 7.007 * 2.779 = 19.5 times the bar.
static constexpr TModel kTine = { 2,     0.55f, 0.55f,   0.15f, 1,    1,     15,  7.007f, 2.779f, 72,    4,
                                  0.03f, 0.12f, 176.26f, 1.8f,  0.9f, 0.49f, 400, 1.7f,   1.9f,   0.47f, 0.58f };
// The pickup's output grows more than in proportion to a reed's swing. So the velocity counts less for the hammer, or
// soft notes would be lost beside hard ones.
static constexpr TModel kReed = { 2, 0.56f,   0.56f, 0.41f, 0.85f, 0.45f, 20, 10,   2.858f, 1, 1,   0,
                                  0, 120.73f, 0.3f,  0.34f, 1.8f,  370,   1,  2.2f, 0.5f,   0, true };

static constexpr TModel Bright(TModel m)
{
    // Nearer to the middle of the pickup's field, which is symmetrical, the swing yields more of
    // the octave.
    m.m_fOffset *= 0.7f;
    m.m_fBell *= 1.5f;
    m.m_fVelocity = 0.95f;
    return m;
}
static constexpr TModel Hammer(TModel m, float fTime, float fForce) // factors for its time of contact and its force
{
    // Scales the distance from 1, which roughly sets the pulse's length. For a time of 0.8, 0.55
    // becomes 1 - 0.45 / 0.8 = 0.44, and the peak moves from 3.3 to 2.4 steps.
    const auto fall = [=](float f) { return 1.0f - (1.0f - f) / fTime; };
    m.m_fSoft = fall(m.m_fSoft);
    m.m_fHard = fall(m.m_fHard);
    m.m_fForce *= fForce;
    return m;
}
// fDecay multiplies the base model's decay, while the other three replace its values.
static constexpr TModel With(TModel m, float fDecay, float fRatio, float fBell, float fOffset)
{
    m.m_fDecay *= fDecay;
    m.m_fRatio1 = fRatio;
    m.m_fBell = fBell;
    m.m_fOffset = fOffset;
    return m;
}

// The index is the model's number, so the order must stay, and kEqualizers must keep the same one.
// Rows from kFirstMeasured on are treated differently by ValuesOf and KindOf.
static constexpr TModel kModels[kNumModels] = {
    kTine,                                                    // Suitcase Mark I
    With(kTine, 0.9f, 7.1f, 0.036f, 0.42f),                   // Stage Mark I
    With(kTine, 1.1f, 7.2f, 0.032f, 0.4f),                    // Stage Mark II
    Bright(With(kTine, 1.1f, 7.2f, 0.032f, 0.4f)),            // Stage Mark II Bright
    Hammer(With(kTine, 1.1f, 7.2f, 0.032f, 0.4f), 0.8f, 1),   // Stage Mark II Hard
    With(kTine, 1.2f, 6.9f, 0.026f, 0.55f),                   // Suitcase Mark IV
    kReed,                                                    // Wurlitzer 200A
    Hammer(kReed, 1.25f, 0.8f),                               // Wurlitzer Soft
    Hammer(With(kReed, 0.8f, 10, 0, 1.3f), 0.8f, 0.95f),      // Wurlitzer Funk
    With(kTine, 0.6f, 4.0f, 0.05f, 0.9f),                     // Electra Piano
    With(kTine, 0.8f, 5.4f, 0.09f, 0.6f),                     // Metal Piano
    Hammer(With(kTine, 0.5f, 9.0f, 0.07f, 0.7f), 0.7f, 1.2f), // Attack Piano
    With(kTine, 1.05f, 7.05f, 0.03f, 0.52f),                  // Suitcase Mark II
    Bright(kTine),                                            // Suitcase Mark I Bright
    With(kReed, 1.15f, 10, 0, 1.6f),                          // Wurlitzer 240V
    With(kTine, 1.1f, 7.0f, 0.03f, 0.45f),                    // Deluxe Classic
    With(kReed, 1.1f, 10, 0, 1.0f),                           // Wurlitzer Modern
    With(kReed, 1, 10, 0, 1.05f),                             // Wurlitzer Classic
    With(kTine, 1.2f, 7.0f, 0.036f, 0.42f),                   // Deluxe Modern
    With(kTine, 1.4f, 7.0f, 0.05f, 0.35f),                    // The Bellwether
};

// Measured partials of the bars as multiples of their frequency, from key 15 on. 0: no partial.
struct TRatios
{
    float m_af[4];
};
// Row 0 is key 15 and the last is key 92. MakeTone checks these limits by number, so they must
// change along with the rows.
static constexpr TRatios kRatios[] = {
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } }, { { 8.7348f, 20.3758f, 39.8797f, 64.7116f } },
    { { 7.0585f, 20.7131f, 39.8696f, 63.3876f } }, { { 6.465f, 20.924f, 39.125f, 65.0143f } },
    { { 6.7238f, 20.1304f, 39.7164f, 64.6923f } }, { { 7.2477f, 20.678f, 38.6544f, 61.3847f } },
    { { 7.3608f, 20.3095f, 40.8269f, 68.5584f } }, { { 6.8214f, 20.372f, 40.3054f, 66.2292f } },
    { { 6.8749f, 20.5484f, 40.3438f, 0 } }, { { 6.8127f, 20.5823f, 39.4974f, 0 } },
    { { 6.8256f, 20.7684f, 40.3895f, 0 } }, { { 6.6678f, 20.5996f, 40.6947f, 66.5038f } },
    { { 7.5205f, 20.7181f, 40.9342f, 0 } }, { { 7.5412f, 20.7137f, 40.8071f, 0 } },
    { { 7.4727f, 21.1148f, 39.893f, 0 } }, { { 7.3128f, 21.7274f, 40.8863f, 0 } },
    { { 7.5773f, 20.8426f, 38.4359f, 0 } }, { { 7.6138f, 20.7614f, 37.6738f, 0 } },
    { { 7.2555f, 20.5552f, 38.5411f, 0 } }, { { 7.1422f, 19.8619f, 38.9271f, 0 } },
    { { 7.1853f, 20.1068f, 39.2113f, 0 } }, { { 7.7576f, 21.6421f, 39.8736f, 0 } },
    { { 7.636f, 19.6874f, 36.1203f, 0 } }, { { 7.0118f, 17.5844f, 35.4851f, 0 } },
    { { 6.7718f, 17.2798f, 32.7606f, 0 } }, { { 7.0871f, 20.1585f, 0, 0 } }, { { 7.1946f, 20.659f, 0, 0 } },
    { { 7.233f, 19.8871f, 36.4742f, 0 } }, { { 6.9714f, 17.5452f, 33.3595f, 0 } }, { { 7.0432f, 18.2171f, 0, 0 } },
    { { 6.9428f, 19.1913f, 0, 0 } }, { { 6.8455f, 17.3125f, 0, 0 } }, { { 6.961f, 18.0402f, 0, 0 } },
    { { 7.3292f, 19.2564f, 0, 0 } }, { { 6.7113f, 16.8619f, 0, 0 } }, { { 7.3563f, 20.1457f, 0, 0 } },
    { { 7.4829f, 20.2125f, 0, 0 } }, { { 7.7297f, 19.3018f, 0, 0 } }, { { 7.3595f, 0, 0, 0 } },
    { { 7.2664f, 17.8022f, 0, 0 } }, { { 7.4044f, 0, 0, 0 } }, { { 7.2883f, 0, 0, 0 } },
    { { 7.4106f, 7.3479f, 19.6821f, 0 } }, { { 7.315f, 7.3308f, 18.1871f, 0 } }, { { 7.0708f, 18.3917f, 0, 0 } },
    { { 7.4186f, 0, 0, 0 } }, { { 7.6442f, 23.518f, 0, 0 } }, { { 7.084f, 17.4275f, 0, 0 } },
    { { 7.3466f, 0, 0, 0 } }, { { 7.2738f, 7.3075f, 0, 0 } }, { { 7.3011f, 0, 0, 0 } }, { { 7.2022f, 0, 0, 0 } },
    { { 7.1026f, 0, 0, 0 } }, { { 7.182f, 0, 0, 0 } }, { { 7.282f, 0, 0, 0 } }, { { 7.3361f, 0, 0, 0 } },
    { { 6.7443f, 0, 0, 0 } }, { { 6.7903f, 0, 0, 0 } }, { { 6.7403f, 0, 0, 0 } }, { { 6.7103f, 0, 0, 0 } },
    { { 6.7276f, 0, 0, 0 } }, { { 6.6276f, 0, 0, 0 } }, { { 6.5277f, 0, 0, 0 } }, { { 6.3477f, 0, 0, 0 } },
    { { 6.2377f, 0, 0, 0 } }, { { 6.1485f, 0, 0, 0 } },
};

// Filled in the order of the keys from a fixed seed. Another seed, or one more draw per key, would
// change the sound of existing songs.
static const std::array<float, 128> kChances = [] {
    std::array<float, 128> a{};
    TRandomSequence random{ 14 };
    for (float& f : a) {
        random();
        // The remainder keeps the sign of the state, and is small enough for abs: -1234567 gives
        // -567 and so 0.567. The highest value is 0.999.
        f = float(std::abs(int32_t(random.m_uState) % 1000)) * 0.001f;
    }
    return a;
}();
// The key isn't checked and must be from 0 to 127.
float Chance(int iKey) { return kChances[size_t(iKey)]; }

// Interpolates linearly between values given for six keys. For kDecays, key 61 lies halfway
// between 55 and 67 and gets 1800 ms.
static float OverKeys(float const (&afValues)[6], int iKey)
{
    static constexpr float kKeys[] = { 36, 55, 67, 79, 91, 103 };
    int i = 0;
    while (i < 4 && float(iKey) > kKeys[i + 1])
        ++i;
    // Keys below 36 or above 103 get the value at that end, instead of a line drawn on beyond it.
    return std::lerp(afValues[i], afValues[i + 1],
                     std::clamp((float(iKey) - kKeys[i]) / (kKeys[i + 1] - kKeys[i]), 0.0f, 1.0f));
}

// How much the hammer's force grows towards the top, in octaves (factors of 2) per octave of pitch: short bars need
// more force to swing as far. Where the equaliser takes the bass away, the long ones swing farther. It lifts the
// highest notes, so that they need no more force than those in the middle.
static float OctaveShare(int iModel, int iKey)
{
    // Comes before the test for reeds, so measured reeds have this share in the bass, too. The
    // shares may differ on both sides of key 67 without a jump, since ValuesOf multiplies them by
    // the distance from it.
    if (iModel >= kFirstMeasured && iKey < 67)
        return 1.25f;
    if (kModels[iModel].m_bReed)
        return 0.85f; // low reeds swing a little farther, and growl
    if (iModel >= kFirstMeasured)
        return 0.7f;
    // A smaller share leaves low keys more force: at key 43, two octaves down, 0.5 halves the
    // force while 1 quarters it.
    return iKey > 67 ? 0.0f : EqualizerOf(iModel).m_bLowest ? 0.5f : 1.0f;
}

// At key 67 most values are the row's own. What isn't set stays 0: for models before
// kFirstMeasured that silences the second resonator and lets CTines::PartsOf choose its shorter
// loops.
TValues ValuesOf(int iModel, int iKey)
{
    static constexpr float kDecays[] = { 3000, 2000, 1600, 1500, 500, 200 }; // ms
    iModel = std::clamp(iModel, 0, kNumModels - 1);
    const TModel& m = kModels[iModel];
    const bool bMeasured = iModel >= kFirstMeasured;
    // Key 91 is two octaves up: the bell of kTine gets a quarter of its level and decays in 18
    // instead of 72 ms.
    const float fShorter = std::exp2(-float(std::max(iKey - 67, 0)) / 12.0f), // half with each octave
        fDecay = m.m_fDecay * OverKeys(kDecays, iKey);
    TValues v = {};
    // Bass tines get a later, rounder pulse: with 3 it peaks after 5 steps instead of 3.3. Reeds
    // have no damper and so keep their exponent.
    v[kHammer] = iKey < 46 && !bMeasured && m.m_fDamper > 0.0f ? 3.0f : float(m.m_iExponent);
    v[kSoftFall] = m.m_fSoft;
    v[kHardFall] = m.m_fHard;
    v[kForce] = m.m_fForce * std::exp2(OctaveShare(iModel, iKey) * float(iKey - 67) / 12.0f);
    v[kVelocity] = m.m_fVelocity;
    v[kDecay] = fDecay;
    v[kRelease] = m.m_fRelease;
    v[kRatio1] = m.m_fRatio1;
    v[kRatio2] = m.m_fRatio2;
    v[kBellDecay] = m.m_fBellDecay * fShorter;
    v[kBellRelease] = m.m_fBellRelease;
    v[kBell] = m.m_fBell * fShorter;
    v[kDamper] = m.m_fDamper;
    v[kThumpHz] = m.m_fThumpHz;
    v[kThumpQ] = m.m_fThumpQ;
    v[kThump] = m.m_fThump;
    v[kThumpVelocity] = 7.0f;
    v[kPlace] = m.m_fOffset;
    v[kCoilHz] = m.m_fCoilHz;
    v[kCoilQ] = m.m_fCoilQ;
    v[kCoilGain] = m.m_fCoilGain;
    v[kBellChance] = m.m_fLevelSpread;
    v[kDecayChance] = m.m_fDecaySpread;
    if (bMeasured) {
        // Doubles every 3.5 keys above 42, up to about 26 times from key 59 on. Key 49 gets 4:
        // four times the bell, and a quarter of the damper's push.
        const float fClearer = std::exp2(std::clamp(float(iKey - 42) / 3.5f, 0.0f, 4.7f));
        v[kThump] *= 0.05f; // the firm hammer pushes longer, and hardly strikes the bell of short bars
        v[kBell] *= fClearer;
        // The damper strikes the bell as before
        v[kDamper] /= fClearer;
        v[kCoilGain] *= std::exp2(0.6f * float(std::max(67 - iKey, 0)) / 12.0f); // the coil filter takes the bass away
        // In ms, from 1.2 at key 21 to 0.4 at key 108. CTines::StartHammer spreads its pulse over
        // this time, 57.6 frames for 1.2 ms at 48 kHz.
        v[kContact] = std::lerp(1.2f, 0.4f, std::clamp(float(iKey - 21) / 87.0f, 0.0f, 1.0f));
        v[kSmoothing] = 0.5f * v[kContact];
        v[kSubRatio] = 0.63f;
        v[kSubDecay] = fDecay;
        v[kSubRelease] = m.m_fRelease;
        v[kSub] = 0.01f;
        v[kHighNoise] = v[kLowNoise] = 0.1f;
        // A factor to kDecay, not a time.
        v[kStiffDecay] = 1.0f;
        v[kStiffening] = 10.0f;
        // The hammer pushes less on a bar that moves along with it and more on one that comes
        // towards it. At 44.1 kHz a speed of 0.05 cancels the force or doubles it.
        v[kInteraction] = 20.0f;
    }
    return v;
}

// Pitch comes from fHz, but the chance, the measured ratios and the coil follow iKey, so retuning
// a key doesn't change its character.
TTineTone MakeTone(TValues const& v, TKind kind, int iKey, float fHz, TVoicing const& voicing, float fFs)
{
    // A decay factor per frame that multiplies up to a tenth over fMs. CTines applies it to the
    // speed alone, so the width of the swing falls by its square root, to about 0.32. A time of 0
    // mustn't reach the division.
    const auto factor = [=](float fMs) { return fMs > 0.0f ? std::exp(-2300.0f / (fMs * fFs)) : 0.0f; };
    const float fChance = Chance(iKey), fBellSpread = 1.0f - v[kDecayChance] * (1.0f - fChance);
    TTineTone t;
    t.m_afHz[T::kBar] = fHz;
    t.m_afDecay[T::kBar] = factor(voicing.m_fDecay * v[kDecay]);
    t.m_afRelease[T::kBar] = factor(voicing.m_fRelease * v[kRelease]);
    t.m_afGain[T::kBar] = 1.0f;
    t.m_afHz[T::kSecond] = v[kSubRatio] * fHz;
    t.m_afDecay[T::kSecond] = factor(voicing.m_fDecay * v[kSubDecay]);
    t.m_afRelease[T::kSecond] = factor(voicing.m_fRelease * v[kSubRelease]);
    t.m_afGain[T::kSecond] = v[kSub];
    // The same chance rules level and decay, so a key with a quiet bell also has a short one.
    const float fBell = v[kBell] * voicing.m_fBell * (1.0f - v[kBellChance] * (1.0f - fChance));
    for (int i = 0; i < 4; ++i) {
        const int r = T::kPartials + i;
        // A frequency of 0 makes CTines leave the partial out. Without measured ratios there are
        // two partials: kTine at 440 Hz has them at about 3083 and 8568 Hz.
        t.m_afHz[r] = kind.m_bMeasuredRatios ? (iKey >= 15 && iKey <= 92 ? fHz * kRatios[iKey - 15].m_af[i] : 0.0f)
                      : i == 0               ? fHz * v[kRatio1]
                      : i == 1               ? fHz * v[kRatio1] * v[kRatio2]
                                             : 0.0f;
        // The voicing's decay and release act on the bar and the second resonator, but not on the
        // bell.
        t.m_afDecay[r] = factor(v[kBellDecay] * fBellSpread);
        t.m_afRelease[r] = factor(v[kBellRelease] * fBellSpread);
        t.m_afGain[r] = fBell;
    }
    // Cuts off fractions, which interpolated values may have: 2.9 counts as 2.
    t.m_iExponent = int(v[kHammer]);
    t.m_fSoft = v[kSoftFall];
    t.m_fHard = v[kHardFall];
    t.m_fForce = 0.01f * v[kForce];
    t.m_fVelocity = v[kVelocity];
    t.m_fSoftDelay = voicing.m_fSoftDelay;
    t.m_fHardDelay = voicing.m_fHardDelay;
    // The partials' gain already contains the voicing's bell. Dividing by it keeps the damper's
    // noise the same when the bell is turned up; a bell of 0 is left out of the division.
    t.m_fDamper =
        0.001f * v[kDamper] * (voicing.m_fBell > 0.0f ? voicing.m_fDamper / voicing.m_fBell : voicing.m_fDamper);
    t.m_fThumpHz = v[kThumpHz];
    t.m_fThumpQ = v[kThumpQ];
    t.m_fThump = 10000.0f * v[kThump];
    t.m_fPickupOffset = v[kPlace];
    // An octave lower the coil's frequency halves: 400 Hz at key 69 is 200 Hz at key 57.
    t.m_fCoilHz = std::exp2(float(iKey - 69) / 12.0f) * v[kCoilHz];
    t.m_fCoilQ = v[kCoilQ];
    t.m_fCoilGain = v[kCoilGain];
    t.m_bFirmHammer = kind.m_bFirmHammer;
    t.m_bFieldAdds = kind.m_bFieldAdds;
    t.m_bDifference = kind.m_bDifference;
    t.m_fContact = v[kContact];
    t.m_fSmoothing = v[kSmoothing];
    t.m_fStiffening = v[kStiffening];
    // At 1 this equals the bar's own factor. CTines::Start takes the difference of the two, so
    // only a value below 1 makes wide swings decay faster.
    t.m_fStiffDecay = factor(voicing.m_fDecay * v[kStiffDecay] * v[kDecay]);
    t.m_fInteraction = v[kInteraction];
    // m_iModel, m_fLeft and m_fRight aren't set here. CTines::Start compares the model with that
    // of the key's last strike to decide whether the old sound keeps its lane.
    return t;
}

float ThumpShare(TValues const& v, float fVelocity)
{
    const int i = int(v[kThumpVelocity]);
    // Each step doubles the power: 1 is linear, and 7 gives the 64th power, so a velocity of 0.9
    // leaves 0.001 of the thump and 0.99 about half. From 10 on it stays at 512.
    return i <= 0 ? 1.0f : std::pow(fVelocity, std::exp2(float(std::min(i, 10) - 1)));
}

static constexpr TEqualizer kPlain = {
    1, 4, { -8.5f, -2.5f, -2, 4, 16 }, { 95, 180, 480, 1900, 3200 }, { 0.3f, 0.85f, 1.1f }, true, false, true, -17
};
// The lowest band is off, so the bass control moves band 2. OctaveShare reads the same switch:
// turning the band on would also make low keys swing farther.
static constexpr TEqualizer kBright = {
    2, 4, { -15, -5, -8.9f, 4.5f, 14 }, { 130, 150, 610, 3100, 5000 }, { 1.5f, 3.4f, 2.5f }, false, false, false, -12.5f
};
// The empty braces set all gains to 0 dB, while the frequencies stay for the tone controls to work
// on.
static constexpr TEqualizer kFlat = { 1,     4,    {}, { 95, 180, 480, 1900, 3200 }, { 0.3f, 0.85f, 1.1f }, true,
                                      false, true, -3 };
static constexpr TEqualizer kReeds = {
    1, 4, { -5, -1.5f, -1, 3, 5 }, { 95, 180, 480, 1000, 3200 }, { 0.3f, 0.85f, 1.1f }, true, false, true, -15
};
// Replaces the level of the curve, so those written in the four curves above don't reach
// kEqualizers.
static constexpr TEqualizer At(TEqualizer e, float fLevel)
{
    e.m_fLevel = fLevel;
    return e;
}
// The levels make all models equally loud
static constexpr TEqualizer kEqualizers[kNumModels] = {
    At(kPlain, -11.3f), At(kBright, -10.9f), At(kBright, -10.8f), At(kBright, -9.0f),  At(kBright, -9.8f),
    At(kPlain, -11.7f), At(kReeds, -13.5f),  At(kReeds, -12.8f),  At(kReeds, -13.8f),  At(kPlain, -10.8f),
    At(kPlain, -11.5f), At(kBright, -10.1f), At(kPlain, -11.5f),  At(kBright, -10.0f), At(kReeds, -14.4f),
    At(kFlat, 19.3f),   At(kFlat, 13.6f),    At(kFlat, 14.3f),    At(kFlat, 19.3f),    At(kFlat, 19.3f),
};
// Limits the number as ValuesOf does, so that an unknown model gets the sound and the equaliser of
// the same row.
TEqualizer const& EqualizerOf(int iModel) { return kEqualizers[std::clamp(iModel, 0, kNumModels - 1)]; }
}
}
