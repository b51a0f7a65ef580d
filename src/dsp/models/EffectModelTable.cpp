#include "dsp/models/EffectModelTable.h"

inline namespace vxdsp {

using enum EModelCurve;

static constexpr TEffectModelRow kRows[] = {
    // |low cut, peak     |compressor |gain        |curve          |body, high cut
    {  0,  20,    0,  0,   0,     0,    0,   22,   0.20f, Soft,    120,  1.0f, 15000 }, // tube, gentle
    {  1,  20,  250,  2,   0,     0,    3,   25,   0.30f, Soft,    180,  2.0f, 11000 }, // tube, fuller
    {  2,  15,    0,  0,   0,     0,    0,   20,   0.08f, Firm,      0,  0.0f,     0 }, // newer tube, cleaner
    {  3,  15, 3000,  3,   0,     0,    2,   24,   0.12f, Firm,   7000,  1.5f,     0 }, // newer tube, brighter
    {  4,  25,    0,  0,   0,     0,   -2,   18,   0.00f, Soft,     90,  1.0f, 18000 }, // tape, clean
    {  5,  30, 6000,  4,   0,     0,    2,   22,   0.02f, Soft,   6000, -4.0f, 14000 }, // tape, coloured
    {  6,  15,    0,  0,   0.70f, -14, -4,   16,   0.05f, Soft,      0,  0.0f,     0 }, // compressor, soft
    {  7,  15,    0,  0,   0.95f, -16, -2,   16,   0.10f, Firm,      0,  0.0f,     0 }, // compressor, hard
    {  8,  15,    0,  0,   0,     0,   -2,   22,   0.05f, Firm,      0,  0.0f,     0 }, // preamplifier, clean
    {  9,  20,  700,  2,   0,     0,    2,   28,   0.15f, Hard,    150,  1.0f, 17000 }, // preamplifier, coloured

    { 10,  12,    0,  0,   0.67f, -26, -1,    0,   0.25f, Soft,    100,  1.2f,     0 }, // mastering: tubes, full
    { 11,  12,    0,  0,   0.67f, -26, -4,    0,   0.18f, Soft,    100,  0.8f,     0 }, //   light
    { 12,  12,    0,  0,   0.67f, -26, -6,    0,   0.04f, Firm,  12000,  1.2f,     0 }, // mastering: transparent, full
    { 13,  12,    0,  0,   0.67f, -26, -10,   0,   0.02f, Firm,      0,  0.0f,     0 }, //   light
    { 14,  12,    0,  0,   0.67f, -26,  0,    0,   0.10f, Firm,   2500,  1.2f,     0 }, // mastering: forward, full
    { 15,  12,    0,  0,   0.67f, -26, -4,    0,   0.06f, Firm,   2500,  0.8f,     0 }, //   light

    { 24,  60,    0,  0,   0,     0,   38,    0,   0.45f, Hard,    500,  2.0f,  6000 }, // fuzz, round
    { 25,  90,  800,  4,   0,     0,   40,    0,   0.30f, Hard,   1500,  3.0f,  7000 }, // fuzz, nasal
    { 26,  60,    0,  0,   0.40f, -20, 14,    0,   0.15f, Soft,    300,  1.5f,  8000 }, // echo's preamplifier
    { 27, 100, 1200,  3,   0,     0,   36,    0,   0.05f, Hard,    500, -4.0f,  6500 }, // distortion, scooped
    { 28,  90,  900,  4,   0,     0,   26,    0,   0.15f, Firm,    110,  2.0f,  7000 }, // high-gain amplifier, crunch
    { 29, 110, 1000,  6,   0,     0,   34,    0,   0.15f, Firm,    110,  2.5f,  6500 }, //   lead
    { 30, 130, 1100,  8,   0,     0,   42,    0,   0.12f, Firm,    110,  3.0f,  6000 }, //   more
    { 31,  80,  600,  3,   0,     0,   30,    0,   0.35f, Firm,    700,  2.0f,  6500 }, // fuzz, light
    { 32, 120,  800,  4,   0,     0,   22,    0,   0.15f, Soft,    600,  1.0f,  8000 }, // overdrive, open
    { 33,  60,  500, -3,   0,     0,   10,    0,   0.20f, Soft,    100,  1.0f,  7500 }, // small amplifier, scooped
    { 34,  80,    0,  0,   0,     0,   14,    0,   0.25f, Soft,    400,  1.5f,  6500 }, // smaller amplifier, boxy
    { 35, 150,    0,  0,   0,     0,   46,    0,   0.80f, Hard,   2000,  4.0f,  8000 }, // fuzz, starved
    { 36, 140, 1000,  6,   0,     0,   20,    0,   0.05f, Hard,   1000,  2.0f,  9000 }, // overdrive, clear
    { 37,  70,    0,  0,   0,     0,   42,    0,   0.05f, Firm,    900, -6.0f,  5000 }, // fuzz, sustained
    { 38,  90, 1500,  6,   0,     0,   44,    0,   0.20f, Hard,    250,  3.0f,  6000 }, // fuzz, heavy
    { 39, 100,    0,  0,   0,     0,   30,    0,   0.00f, Octave, 1200,  3.0f,  6500 }, // octave fuzz
    { 40, 100, 1000,  5,   0,     0,   38,    0,   0.00f, Hard,    700,  1.0f,  4500 }, // distortion, dark
    { 41,  40,    0,  0,   0,     0,   12,    0,   0.12f, Soft,   3000,  2.0f, 12000 }, // boost, bright
    { 42, 300,  720,  6,   0,     0,   22,    0,   0.00f, Soft,    720,  3.0f,  5500 }, // overdrive, mid push
    { 43,  70,    0,  0,   0,     0,    8,    0,   0.15f, Soft,    120,  4.0f,  5000 }, // clean amplifier and speaker
    { 44,  70, 2500,  3,   0,     0,    6,    0,   0.10f, Soft,    120,  3.0f,  5000 }, //   clearer
    { 45,  80, 1500,  4,   0,     0,   16,    0,   0.25f, Soft,    120,  4.0f,  5000 }, //   close to breaking up
    { 46, 110,  900,  5,   0,     0,   26,    0,   0.10f, Firm,    400,  1.0f,  7000 }, // overdrive, thick
    { 47,  40,    0,  0,   0.80f, -32, -6,    0,   0.03f, Soft,      0,  0.0f, 14000 }, // compressor
    { 48,  60,  400,  2,   0,     0,   16,    0,   0.10f, Soft,   2000,  1.5f, 10000 }, // boost, warm
    { 49, 130,  700,  5,   0,     0,   24,    0,   0.20f, Soft,    500,  2.0f,  6500 }, // overdrive, vocal
};

const TEffectModelRow* FindEffectModelRow(int iModel)
{
    for (const TEffectModelRow& row : kRows)
        if (row.m_iModel == iModel)
            return &row;
    return nullptr;
}
}
