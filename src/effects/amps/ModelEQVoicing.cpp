/*
 * Turns a model number and the positions of the tone knobs into settings for chains of filters.
 * VoiceModelEQ clears the voicing and calls the model's function from a table; that function
 * writes the stages it needs with Set and mostly reads frequencies, Qs and gains off curves
 * through On. Series models fill only kS, while in the parallel ones the bass, middle and treble
 * knobs set the levels of kX, kY and kZ. No sound passes through here and nothing is remembered
 * between calls, so equal knobs give equal settings.
 */
#include "effects/amps/ModelEQVoicing.h"
#include "framework/Interpolator.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using enum TModelEQVoicing::EChain;
static constexpr EBiquadType kBell = eBQPeak, kLowShelf = eBQLowShelf2, kHighShelf = eBQHighShelf2,
                             kMirroredShelf = eBQHighShelfMirrored, kHighPass1 = eBQHighPass1, kLowPass1 = eBQLowPass1,
                             kHighPass2 = eBQHighPass, kLowPass2 = eBQLowPass;

// Knob positions at which curves have their points
static constexpr float kH5[] = { -1.0f, -0.5f, 0.0f, 0.5f, 1.0f };
static constexpr float kT7[] = { -1.0f, -0.666f, -0.333f, 0.0f, 0.333f, 0.666f, 1.0f };
// The steps are uneven, wider below the middle than above it, so a list over this grid has its
// value for the knob's middle in fourth place, not fifth.
static constexpr float kN9[] = { -1.0f, -0.6f, -0.2f, 0.0f, 0.2f, 0.4f, 0.6f, 0.8f, 1.0f };
// Symmetric and closest together around the middle, which is the fifth value.
static constexpr float kW9[] = { -1.0f, -0.7f, -0.4f, -0.2f, 0.0f, 0.2f, 0.4f, 0.7f, 1.0f };
static constexpr float kE11[] = { -1.0f, -0.8f, -0.6f, -0.4f, -0.2f, 0.0f, 0.2f, 0.4f, 0.6f, 0.8f, 1.0f };

// Q and gain in dB of the middle band of two bass amplifiers, over kW9
static constexpr float kQa[] = { 1.6f, 0.83f, 0.19f, 0.1f, 0.1f, 0.1f, 0.21f, 1.1f, 1.9f };
static constexpr float kQb[] = { 2, 1.1f, 0.24f, 0.1f, 0.1f, 0.12f, 0.27f, 1.4f, 2.35f };
static constexpr float kQc[] = { 2.5f, 1.4f, 0.28f, 0.1f, 0.1f, 0.15f, 0.33f, 1.7f, 2.8f };
static constexpr float kQd[] = { 2.65f, 1.4f, 0.31f, 0.12f, 0.1f, 0.15f, 0.35f, 1.8f, 3.1f };
static constexpr float kQe[] = { 2.8f, 1.4f, 0.33f, 0.15f, 0.15f, 0.15f, 0.37f, 1.9f, 3.4f };
// The fifth value of each gain list is 0 dB, so the band is flat with the knob in the middle,
// whatever Q is read there. Boost and cut aren't mirror images: the ends here are -18.5 and 20 dB.
static constexpr float kGainA[] = { -18.5f, -13.5f, -4.5f, -1.5f, 0, 1.5f, 5, 16, 20 };
static constexpr float kGainB[] = { -18.5f, -13.5f, -4.25f, -1.5f, 0, 1.75f, 5.25f, 16.5f, 20.5f };
static constexpr float kGainC[] = { -18.5f, -13.5f, -4, -1.5f, 0, 2, 5.5f, 17, 21 };

// Interpolates between the values, which belong to the grid's positions
template <size_t N> static float On(const float (&grid)[N], float fKnob, const float (&values)[N])
{
    // N is deduced from the grid and from the values, so a list with one value too few or too many
    // doesn't compile. Literals without an f are fine in a list, because a constant within float's
    // range doesn't count as narrowing.
    return CInterpolator::GetInterpolatedValue(grid, values, int(N), fKnob);
}

static float Choose(long lPosition, const float (&values)[5], float fElse)
{
    // The position is signed, so both ends need the test; a number outside the list takes the
    // caller's fallback.
    return lPosition >= 0 && lPosition < 5 ? values[lPosition] : fElse;
}

// From fHz up to ten times as much
static float Sweep(float fHz, float fKnob) { return fHz * (1.0f + (3.6f + 5.4f * fKnob) * fKnob); }

static void Jmp1(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // Each level in this model is a multiple of its knob, so the middle positions are flat. Bass
    // and treble each drive a second bell the other way: full bass gives 10 dB at 55 Hz and -4 dB
    // at 420 Hz.
    v.Set(kS, 0, kBell, 55, 0.48f, 10 * k.m_fLow);
    v.Set(kS, 1, kBell, 420, 1, -4 * k.m_fLow);
    v.Set(kS, 2, kBell, 800, 0.98f, 6 * k.m_fMid);
    v.Set(kS, 3, kHighShelf, 3150, 0.71f, 7 * k.m_fHigh);
    v.Set(kS, 4, kBell, 1400, 1, -2 * k.m_fHigh);
}

static void Vox(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // Turning the bass down takes away the cut that treble brings
    const float fCut = k.m_fLow < 0.0f ? 1.0f - k.m_fLow * k.m_fLow : 1.0f;
    // This shelf only boosts: from 0 dB with the bass all the way down to 16 dB, while its
    // frequency falls from 2000 to 300 Hz.
    v.Set(kS, 0, kLowShelf, On(kH5, k.m_fLow, { 2000, 650, 430, 315, 300 }), 0.5f,
          On(kH5, k.m_fLow, { 0, 8, 11, 14, 16 }));
    // The treble knob moves this bell from 1700 Hz down to 500 Hz and deepens its cut. With the
    // bass at -0.5, fCut is 0.75, so full treble takes off 3.75 dB instead of 5.
    v.Set(kS, 2, kBell, 1100 - 600 * k.m_fHigh, 1, 6 * k.m_fMid + fCut * On(kH5, k.m_fHigh, { 0, -0.5, -1.5, -3, -5 }));
    // The level goes down as the shelf goes up, which holds back the overall rise: at full treble
    // 19 dB of shelf and -8 dB of level leave 11 dB at the top.
    v.Set(kS, 3, kHighShelf, 1800 - 400 * k.m_fHigh, 0.56f, On(kH5, k.m_fHigh, { 0, 2.5, 4.5, 10.5, 19 }))
        .Out(On(kH5, k.m_fHigh, { 0, -1.5, -3.5, -5, -8 }));
}

static void Jtm(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // The middle knob also works ahead of the parallel chains: it moves this shelf from 265 to 950
    // Hz and its gain from -3 to -2 dB, so the shelf is never quite flat.
    v.Set(kS, 2, kLowShelf, 607.5f + 342.5f * k.m_fMid, 0.7f, -2.5f + 0.5f * k.m_fMid);
    v.Set(kS, 3, kHighShelf, 3300, 0.5f, On(kN9, k.m_fHigh, { -4.5, -4.5, -4.5, -4.25, -4, -2.75, -1.5, -0.75, 0 }));
    // Turning the bass down raises the high pass towards 5000 Hz, far above the low pass at 335 Hz
    // in the same chain, so little is left between them; the level drops as well, from 5 to -24
    // dB.
    v.Set(kX, 0, kHighPass1, On(kN9, k.m_fLow, { 5000, 710, 160, 97.5, 35, 30, 25, 22.5, 20 }))
        .Out(On(kN9, k.m_fLow, { -24, 5, 5, 5, 5, 5, 5, 5, 5 }));
    v.Set(kX, 1, kBell, 7500, 0.39f, -9);
    v.Set(kX, 2, kLowPass1, 335);
    // The bell's shape is fixed; the knob only sets how loud this chain is against the others,
    // from -62 dB, practically off, to -9.5 dB.
    v.Set(kY, 0, kBell, 470, 0.57f, 13)
        .Out(On(kN9, k.m_fMid, { -62, -38, -29, -24.25, -19.5, -15.25, -11, -10.25, -9.5 }));
    v.Set(kZ, 0, kHighPass2, 600, 0.57f).Out(On(kN9, k.m_fHigh, { -62, -25, -17, -12, -7, -4, -1, -0.5, 0 }));
}

// The two ProReverb models differ only in the bass knob's high pass. These are the other filters.
static void ProReverbRest(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // Stage 0 of kX is left out here on purpose of the split: each caller has to fill it with its
    // own high pass.
    v.Set(kX, 1, kBell, 1180, 0.39f, -2.5f);
    v.Set(kX, 2, kLowPass2, 300, 0.71f);
    // The bell adds 18 dB to the chain's level at 280 Hz, so its peak is at -24 dB with the knob
    // in the middle and at 1 dB with the knob fully up.
    v.Set(kY, 0, kBell, 280, 0.88f, 18).Out(On(kH5, k.m_fMid, { -80, -47, -42, -26, -17 }));
    v.Set(kZ, 0, kHighPass2, 250, 0.79f).Out(On(kH5, k.m_fHigh, { -50, -22, -10, -3, 0 }));
}

static void ProReverb(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    v.Set(kX, 0, kHighPass1, On(kH5, k.m_fLow, { 4000, 170, 70, 25, 20 })).Out(On(kH5, k.m_fLow, { -3, 3, 3, 3, 3 }));
    ProReverbRest(k, v);
}

static void MBBass400(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // One factor moves the whole middle chain by octaves. Position 0 puts its three filters at
    // 190, 62.5 and 1137.5 Hz, position 4 at 3040, 1000 and 18200 Hz; position 2 and numbers out
    // of range leave the frequencies as written.
    const float fShift = Choose(k.m_lMidSwitch, { 0.25f, 0.5f, 1.0f, 2.0f, 4.0f }, 1.0f);
    v.Set(kS, 0, kLowShelf, 134, 0.5f, 18);
    v.Set(kS, 1, kBell, 850, 0.71f, 1.5f);
    // The bell itself is fixed. The treble knob lowers the level of the series chain from 8 to 3.5
    // dB while it raises that of kZ.
    v.Set(kS, 3, kBell, 6700, 0.71f, -5).Out(On(kH5, k.m_fHigh, { 8, 7.5, 6.5, 4, 3.5 }));
    v.Set(kX, 0, kHighPass1, On(kH5, k.m_fLow, { 1200, 900, 300, 118, 70 }))
        .Out(On(kH5, k.m_fLow, { -17, -9, -9, -9, -9 }));
    v.Set(kX, 1, kBell, 7400, 0.43f, 7.5f);
    v.Set(kX, 2, kLowPass1, 425);
    v.Set(kY, 0, kHighPass1, 760 * fShift).Out(On(kH5, k.m_fMid, { -69.5, -17.5, -12.1, -9.1, -7.5 }));
    v.Set(kY, 1, kBell, 250 * fShift, 0.48f, 4);
    v.Set(kY, 2, kBell, 4550 * fShift, 0.48f, 5);
    v.Set(kZ, 0, kHighPass1, 4250).Out(On(kH5, k.m_fHigh, { -73.5, -37.5, -28.5, -15.1, -11.5 }));
    v.Set(kZ, 1, kMirroredShelf, 116, 0.67f, 24);
    v.Set(kZ, 2, kLowPass1, 14000);
}

static void Svt(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // With all knobs in the middle this model is flat: the gains have their 0 in fourth place over
    // kN9 and in fifth over kW9. Keep that when changing a curve.
    v.Set(kS, 0, kLowShelf, On(kN9, k.m_fLow, { 60, 60, 60, 60, 60, 70, 85, 114, 130 }),
          On(kN9, k.m_fLow, { 0.3, 0.3, 0.3, 0.5, 0.71, 0.71, 0.6, 0.6, 0.5 }),
          On(kN9, k.m_fLow, { -19, -14, -6, 0, 8, 13, 15, 17, 19 }));
    v.Set(kS, 1, kBell, On(kN9, k.m_fLow, { 600, 600, 600, 600, 600, 500, 500, 600, 600 }), 0.51f,
          On(kN9, k.m_fLow, { -1, 0, 0, 0, -1, -1, -1, -1, -1 }));
    // The last case also takes numbers out of range, so the middle band is set whatever the switch
    // says.
    switch (k.m_lMidSwitch) {
    case 0: v.Set(kS, 2, kBell, 210, On(kW9, k.m_fMid, kQa), On(kW9, k.m_fMid, kGainA)); break;
    case 1: v.Set(kS, 2, kBell, 440, On(kW9, k.m_fMid, kQb), On(kW9, k.m_fMid, kGainB)); break;
    // The frequency steps from 830 to 820 Hz at the point where kGainC is 0 dB. The bell is flat
    // there, so the response doesn't jump.
    case 2: v.Set(kS, 2, kBell, k.m_fMid < 0.0f ? 830 : 820, On(kW9, k.m_fMid, kQc), On(kW9, k.m_fMid, kGainC)); break;
    case 3: v.Set(kS, 2, kBell, 1600, On(kW9, k.m_fMid, kQd), On(kW9, k.m_fMid, kGainB)); break;
    default: v.Set(kS, 2, kBell, 2650, On(kW9, k.m_fMid, kQe), On(kW9, k.m_fMid, kGainA));
    }
    v.Set(kS, 3, kHighShelf, On(kN9, k.m_fHigh, { 2500, 1100, 640, 490, 340, 300, 370, 640, 710 }),
          On(kN9, k.m_fHigh, { 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.5, 0.4, 0.4 }),
          On(kN9, k.m_fHigh, { -24, -10, -3.5, 0, 4, 7.5, 10.5, 17.5, 19 }))
        .Out(On(kN9, k.m_fHigh, { 1, 0.5, 0.5, 0, -0.5, -1, -1, -1, -1 }));
}

static void SvtPro(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // The two bands of the middle knob, by switch position
    static constexpr struct
    {
        // The first three describe the main bell, the others a second one of fixed Q whose gain
        // leans the other way. The arrays run over kE11, so they need eleven values, and the sixth
        // gain is 0 dB to keep the middle flat.
        float m_fFreq, m_aQ[11], m_aGain[11], m_fFreq2, m_fQ2, m_aGain2[11];
    } kMiddles[] = {
        { 182,
          { 0.67f, 0.48f, 0.25f, 0.13f, 0.1f, 0.1f, 0.1f, 0.13f, 0.21f, 0.33f, 0.51f },
          { -15.5f, -13, -8, -3, -1.5f, 0, 1.5f, 3, 6, 9, 12 },
          4000,
          0.6f,
          { 1, 1, 0.7f, 0.5f, 0.2f, 0, -0.2f, -0.5f, -0.5f, -0.5f, -0.5f } },
        { 400,
          { 1.4f, 0.79f, 0.54f, 0.3f, 0.3f, 0.3f, 0.3f, 0.3f, 0.41f, 0.71f, 1 },
          { -15.5f, -11, -8, -4, -2, 0, 2, 4, 6, 9, 11.5f },
          4000,
          0.6f,
          { 1, 1, 0.7f, 0.5f, 0, 0, 0, -0.5f, -0.5f, -0.7f, -0.7f } },
        { 740,
          { 1, 0.67f, 0.37f, 0.2f, 0.15f, 0.15f, 0.15f, 0.2f, 0.35f, 0.6f, 0.79f },
          { -15.5f, -12, -8, -3.5f, -1.5f, 0, 1.5f, 3.5f, 6.5f, 10, 12 },
          6000,
          0.71f,
          { 2.5f, 2, 2, 1, 0.5f, 0, -0.5f, -1, -1.5f, -1.5f, -1.5f } },
        { 1420,
          { 1.7f, 1.2f, 0.67f, 0.37f, 0.31f, 0.26f, 0.31f, 0.39f, 0.64f, 0.93f, 1.3f },
          { -15, -12, -8, -4, -2, 0, 1.5f, 3, 6, 9, 11.5f },
          6000,
          0.79f,
          { 2.5f, 2.5f, 2, 1.5f, 0.5f, 0, -0.5f, -1, -1.5f, -1.5f, -2 } },
        { 2350,
          { 1.1f, 0.67f, 0.39f, 0.25f, 0.2f, 0.2f, 0.2f, 0.25f, 0.41f, 0.6f, 0.83f },
          { -15, -11.5f, -7.5f, -4.5f, -2, 0, 2, 4, 7, 9.5f, 11.5f },
          8700,
          0.8f,
          { 3.5f, 3.5f, 3, 2, 1, 0, -1, -2, -2.5f, -3, -3.5f } },
    };
    // A switch position out of range gets the row for 740 Hz, the same as position 2.
    const auto& middle = kMiddles[k.m_lMidSwitch >= 0 && k.m_lMidSwitch < 5 ? k.m_lMidSwitch : 2];
    v.Set(kS, 0, kLowShelf, On(kE11, k.m_fLow, { 85, 85, 85, 85, 85, 85, 85, 85, 85, 116, 150 }),
          On(kE11, k.m_fLow, { 0.5, 0.5, 0.5, 0.5, 0.63, 0.63, 0.63, 0.63, 0.63, 0.63, 0.63 }),
          On(kE11, k.m_fLow, { -15, -11.5, -8, -4.5, -2, 0, 3, 7, 12, 14, 16 }));
    v.Set(kS, 1, kBell, On(kE11, k.m_fLow, { 400, 475, 550, 400, 350, 250, 220, 250, 450, 450, 600 }), 0.48f,
          On(kE11, k.m_fLow, { -0.5, 0, 0.5, 0.5, 0, 0, -0.5, -1, -1, -1, -0.5 }));
    v.Set(kS, 2, kBell, middle.m_fFreq, On(kE11, k.m_fMid, middle.m_aQ), On(kE11, k.m_fMid, middle.m_aGain));
    v.Set(kS, 3, kBell, middle.m_fFreq2, middle.m_fQ2, On(kE11, k.m_fMid, middle.m_aGain2));
    v.Set(kS, 4, kHighShelf,
          On(kE11, k.m_fHigh, { 20000, 20000, 17000, 15000, 15000, 15000, 15000, 15000, 17000, 18800, 20000 }), 0.5f,
          On(kE11, k.m_fHigh, { -24, -16, -2, -2, -1, 0, 0.5, 1.5, 3, 4, 4 }));
    // The treble knob works on three stages. This bell does most of the boosting, up to 18 dB at
    // 9000 Hz, while the shelf before it adds at most 4 dB and the bell after it makes a small
    // correction in the bass.
    v.Set(kS, 5, kBell, On(kE11, k.m_fHigh, { 10800, 7800, 5600, 3000, 2600, 2600, 2600, 2600, 3000, 6000, 9000 }),
          On(kE11, k.m_fHigh, { 1, 0.51, 0.28, 0.2, 0.17, 0.16, 0.15, 0.15, 0.2, 0.25, 0.28 }),
          On(kE11, k.m_fHigh, { -24, -16, -9, -3.5, -1, 0, 1, 3.5, 7.5, 14, 18 }));
    v.Set(kS, 6, kBell, On(kE11, k.m_fHigh, { 270, 220, 190, 80, 80, 80, 80, 80, 80, 80, 80 }), 0.5f,
          On(kE11, k.m_fHigh, { 1, 1, 1, 0.5, 0, 0, -0.5, 0, 0, 0, 0 }));
}

static void U5(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    const float fFreq = Choose(k.m_lMidSwitch, { 220, 450, 800, 1600, 3000 }, 800);
    // The fallback of 0 keeps the Q at 0.1 for a switch position out of range, wherever the middle
    // knob stands.
    const float fNarrow = Choose(k.m_lMidSwitch, { 1.5f, 1.8f, 2.0f, 2.4f, 2.7f }, 0.0f);
    const float fNyquist = 0.5f * k.m_fFs;
    v.Set(kS, 0, kLowShelf, 65, 0.3f, 16 * k.m_fLow);
    // Gain and Q follow the square of the knob, and the absolute value keeps the sign of the gain.
    // At switch position 2 with the knob at -0.5, the Q is 0.1 + 2 * 0.25 = 0.6 and the gain is -3
    // dB.
    v.Set(kS, 2, kBell, fFreq, 0.1f + fNarrow * k.m_fMid * k.m_fMid, 12 * k.m_fMid * std::abs(k.m_fMid));
    v.Set(kS, 3, kHighShelf, 6900, 0.5f, 13.5f * k.m_fHigh);
    // Only turning the treble down moves this low pass, from half the sample rate to 20000 Hz. At
    // 48 kHz a knob at -0.5 gives 24000 - 0.5 * 4000 = 22000 Hz. No other model here depends on
    // the sample rate.
    v.Set(kS, 4, kLowPass1, fNyquist + std::min(k.m_fHigh, 0.0f) * (fNyquist - 20000));
}

static void Tnk4(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // The frequency knob goes from 0 to 1 but kT7 from -1 to 1, so 0.5 has to land on 0, which is
    // 350 Hz in the low range and 3200 Hz in the high one.
    const float fSweep = 2.0f * k.m_fMidFreq - 1.0f;
    const float fFreq = k.m_lMidSwitch == 0 ? On(kT7, fSweep, { 83, 160, 245, 350, 475, 700, 890 })
                                            : On(kT7, fSweep, { 770, 1500, 2350, 3200, 4500, 6500, 8200 });
    // A factor for the Q: 1 at 0, 2.5 at 1 and about 0.35 at -1. Both bases give 1 at 0, so
    // changing from one to the other makes no step.
    const float fNarrow = std::pow(k.m_fMidQ < 0.0f ? 2.85f : 2.5f, k.m_fMidQ);
    v.Set(kS, 0, kLowShelf, 350, 0.89f, On(kT7, k.m_fLow, { -10, -7.5, -3.5, 0, 3.5, 7.5, 10 }));
    v.Set(kS, 1, kBell, On(kT7, k.m_fLow, { 102, 102, 126, 126, 126, 102, 102 }),
          On(kT7, k.m_fLow, { 1, 0.71, 0.71, 0.71, 0.71, 0.71, 1 }),
          On(kT7, k.m_fLow, { -1.5, -1, -0.5, 0, 0.5, 1, 1.5 }));
    v.Set(kS, 2, kBell, On(kT7, k.m_fLow, { 1160, 1000, 850, 850, 850, 1000, 1160 }), 0.71f,
          On(kT7, k.m_fLow, { 0.5, 1, 1, 0, -1, -1, -0.5 }));
    // The band gets narrower towards both ends of the knob: the Q rises from 1.5 in the middle to
    // 3.8, before the factor is applied.
    v.Set(kS, 3, kBell, fFreq, fNarrow * On(kT7, k.m_fMid, { 3.8, 2.9, 2, 1.5, 2, 2.9, 3.8 }),
          On(kT7, k.m_fMid, { -12, -8.5, -4, 0, 4, 8.5, 12 }));
    v.Set(kS, 4, kHighShelf, On(kT7, k.m_fHigh, { 2100, 2000, 1900, 1900, 1900, 2000, 2100 }), 0.63f,
          On(kT7, k.m_fHigh, { -10.5, -7.5, -3.6, 0, 3.6, 7.5, 10.5 }));
    v.Set(kS, 5, kBell, On(kT7, k.m_fHigh, { 660, 620, 580, 580, 580, 620, 660 }), 0.6f,
          On(kT7, k.m_fHigh, { 1.6, 1.2, 0.6, 0, -0.6, -1.2, -1.8 }));
}

static void Eden(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    static constexpr float kQ[] = { 1.4f, 1.4f, 1.1f, 0.93f, 0.71f, 0.5f, 0.71f, 0.98f, 1.1f, 1.4f, 1.4f };
    static constexpr float kGain[] = { -14.5f, -14, -12, -10, -6, 0, 6, 10.5f, 12.5f, 14.5f, 15 };
    // Despite its name this raises Q and gain of the low middle band above the shared curves, by
    // 20% at the lowest frequency and 10% at the highest. Full boost is 1.2 * 15 = 18 dB at the
    // one end and 16.5 dB at the other.
    const float fLess = 1.2f - 0.1f * k.m_fLowMidFreq;
    v.Set(kS, 0, kBell, On(kE11, k.m_fLow, { 23, 23, 23, 24, 24, 28, 31.5, 31.5, 31.5, 31.5, 31.5 }),
          On(kE11, k.m_fLow, { 0.43, 0.41, 0.35, 0.25, 0.18, 0.18, 0.23, 0.35, 0.43, 0.51, 0.51 }),
          On(kE11, k.m_fLow, { -16, -15.5, -13.5, -11, -6.5, 0, 6, 11, 13, 15, 15.5 }));
    v.Set(kS, 1, kBell, On(kE11, k.m_fLow, { 1000, 1000, 1000, 1000, 1000, 825, 650, 650, 650, 750, 750 }), 0.6f,
          On(kE11, k.m_fLow, { 1, 1, 1, 0.75, 0.5, 0, -0.5, -0.5, -0.75, -1, -1 }));
    // Sweep multiplies by 1, 4.15 and 10 with its knob at 0, 0.5 and 1, so this band goes from
    // 31.5 Hz through about 131 Hz to 315 Hz.
    v.Set(kS, 2, kBell, Sweep(31.5f, k.m_fLowMidFreq), fLess * On(kE11, k.m_fLowMid, kQ),
          fLess * On(kE11, k.m_fLowMid, kGain));
    v.Set(kS, 3, kBell, Sweep(215, k.m_fMidFreq), On(kE11, k.m_fMid, kQ), On(kE11, k.m_fMid, kGain));
    v.Set(kS, 4, kBell, Sweep(1200, k.m_fHighMidFreq), On(kE11, k.m_fHighMid, kQ), On(kE11, k.m_fHighMid, kGain));
    v.Set(kS, 5, kHighShelf, On(kE11, k.m_fHigh, { 3600, 3300, 3000, 2500, 2000, 2000, 2000, 2200, 2450, 2550, 2650 }),
          0.5f, On(kE11, k.m_fHigh, { -19, -17, -15, -10, -5, 0, 4.5, 7, 10, 11, 12 }));
}

static void GK200MB(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    v.Set(kS, 0, kLowShelf, On(kT7, k.m_fLow, { 72, 87, 106, 107, 108, 100, 76 }), 0.5f,
          On(kT7, k.m_fLow, { -18, -11.5, -6.5, 0, 4.5, 13, 19 }));
    v.Set(kS, 1, kBell, On(kT7, k.m_fLow, { 340, 340, 420, 320, 320, 320, 340 }), 0.71f,
          On(kT7, k.m_fLow, { 1.5, 1.2, 1, 0, -0.5, -2, -2 }));
    v.Set(kS, 2, kBell, 370, On(kT7, k.m_fLowMid, { 0.79, 0.57, 0.51, 0.51, 0.51, 0.51, 0.51 }),
          On(kT7, k.m_fLowMid, { -7, -4.5, -2, 0, 2, 3.5, 5 }));
    // Flat at six of the seven positions; it takes off half a dB with the knob all the way down.
    v.Set(kS, 3, kBell, 1860, 0.71f, On(kT7, k.m_fLowMid, { -0.5, 0, 0, 0, 0, 0, 0 }));
    v.Set(kS, 4, kBell, On(kT7, k.m_fMid, { 1740, 1740, 1740, 1690, 1660, 1660, 1700 }),
          On(kT7, k.m_fMid, { 0.71, 0.51, 0.41, 0.35, 0.41, 0.48, 0.6 }),
          On(kT7, k.m_fMid, { -10, -6.5, -3.5, 0, 3.5, 6.5, 9.5 }));
    v.Set(kS, 5, kHighShelf, On(kT7, k.m_fHigh, { 400, 300, 275, 220, 275, 290, 420 }), 0.5f,
          On(kT7, k.m_fHigh, { -17, -10, -4.5, 0, 4.5, 9, 16 }));
}

static void ProReverb2(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // Same ends as in ProReverb, but the corner comes down later: it is still at 250 Hz in the
    // middle of the knob, where the other model is at 70 Hz.
    v.Set(kX, 0, kHighPass1, On(kH5, k.m_fLow, { 4000, 1000, 250, 70, 20 }))
        .Out(On(kH5, k.m_fLow, { -3, 0, 1.5, 3, 3 }));
    ProReverbRest(k, v);
}

static void Chieftain(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // The knobs of this model only cut, and it is flat with all of them at 1, not in the middle.
    // At 0 the bass knob takes off 3.5 dB at 200 Hz and the middle knob 11 dB at 395 Hz.
    v.Set(kS, 0, kBell, On(kH5, k.m_fLow, { 83, 116, 200, 430, 500 }), On(kH5, k.m_fLow, { 0.43, 0.54, 0.3, 0.3, 0.3 }),
          On(kH5, k.m_fLow, { -10, -9, -3.5, -2, 0 }));
    v.Set(kS, 1, kBell, On(kH5, k.m_fMid, { 445, 420, 395, 340, 315 }), On(kH5, k.m_fMid, { 2.1, 1.5, 1.1, 0.6, 0.57 }),
          On(kH5, k.m_fMid, { -17.5, -14.5, -11, -4.5, 0 }));
    v.Set(kS, 2, kHighShelf, 1040, 0.71f, On(kH5, k.m_fMid, { -3, -3, -2, -1.5, 0 }));
    v.Set(kS, 3, kHighShelf, On(kH5, k.m_fHigh, { 4050, 910, 340, 340, 340 }), 0.5f,
          On(kH5, k.m_fHigh, { -16, -3, -2, -1, 0 }));
}

static void B15(const TModelEQKnobs& k, TModelEQVoicing& v)
{
    // Boost and cut use different shelves. Both have a gain of 0 dB at 0, so passing through the
    // middle makes no jump; the treble knob below works the same way.
    if (k.m_fLow < 0.0f) {
        v.Set(kS, 0, kLowShelf, 240, 0.45f, 7 * k.m_fLow);
    } else {
        v.Set(kS, 0, kLowShelf, 80, 0.75f, 16 * k.m_fLow);
        v.Set(kS, 1, kBell, 570, 0.37f, -1.5f * k.m_fLow);
    }
    // For positions above 2 stage 2 stays as VoiceModelEQ cleared it, and the middle knob has no
    // effect.
    switch (k.m_lMidSwitch) {
    case 0:
        v.Set(kS, 2, kBell, On(kW9, k.m_fMid, { 300, 270, 260, 255, 250, 240, 230, 220, 210 }), On(kW9, k.m_fMid, kQa),
              On(kW9, k.m_fMid, kGainA));
        break;
    case 1:
        v.Set(kS, 2, kBell, On(kW9, k.m_fMid, { 600, 700, 750, 800, 850, 900, 950, 975, 1000 }), On(kW9, k.m_fMid, kQc),
              On(kW9, k.m_fMid, kGainC));
        break;
    case 2:
        v.Set(kS, 2, kBell, On(kW9, k.m_fMid, { 2000, 2200, 2400, 2500, 2650, 2800, 2900, 3100, 3300 }),
              On(kW9, k.m_fMid, kQe), On(kW9, k.m_fMid, kGainA));
        break;
    }
    if (k.m_fHigh < 0.0f) {
        v.Set(kS, 3, kHighShelf, 6800, 0.45f, 13.5f * k.m_fHigh);
    } else {
        v.Set(kS, 3, kHighShelf, 1320, 0.75f, 18 * k.m_fHigh);
        v.Set(kS, 4, kBell, 210, 0.3f, -2.5f * k.m_fHigh);
    }
}

bool VoiceModelEQ(long lModel, const TModelEQKnobs& knobs, TModelEQVoicing& voicing)
{
    static constexpr struct
    {
        void (*m_pVoice)(const TModelEQKnobs&, TModelEQVoicing&);
        // True for the functions that fill kX, kY and kZ. A function that starts or stops using
        // those chains needs its flag changed too.
        bool m_bParallel;
    } kModels[] = { { Jmp1, false },      { Vox, false },  { Jtm, true },      { ProReverb, true },
                    { MBBass400, true },  { Svt, false },  { SvtPro, false },  { U5, false },
                    { Tnk4, false },      { Eden, false }, { GK200MB, false }, { ProReverb2, true },
                    { Chieftain, false }, { B15, false } };
    // The test comes before the voicing is cleared, so an unknown model leaves the caller's
    // settings as they were.
    if (lModel < 0 || lModel >= long(std::size(kModels)))
        return false;
    // The functions set only the stages they use. Without this, a change from SvtPro to Svt would
    // keep stages 4 to 6 of the former.
    voicing = {};
    voicing.m_bParallel = kModels[lModel].m_bParallel;
    kModels[lModel].m_pVoice(knobs, voicing);
    return true;
}
}
