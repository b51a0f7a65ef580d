/*
 * Defines the console equaliser entirely by tables, which CVintageEQShell receives through
 * kVintageConsoleEQ. Settings of the circuit are linked by kControls, while phase, output mode,
 * drive, volume and the main switch are named by their index. The gain knobs hold positions from
 * -1 to 1, and the knob tables serve to show them in decibels.
 */
#include "effects/eq/vintage/VintageEQShell.h"

inline namespace vxdsp {

namespace {
enum EConsoleEQParam : int {
    kHighGain = 1, kMidGain, kMidFreq, kLowGain, kLowFreq, kLowCut, kHighOn, kMidOn, kLowOn, kLowCutOn,
    kPhase, kOutputMode, kDrive, kOn, kVolume, kNumParams
};
} // namespace

// Knob positions from -1 to 1 for gains from -N to N dB, in steps of 1 dB
static constexpr float kHighShelfKnob[] = {
    -1, -0.95f, -0.92f, -0.88f, -0.84f, -0.8f, -0.76f, -0.71f, -0.66f, -0.6f, -0.56f, -0.49f, -0.42f, -0.36f, -0.3f, -0.22f, -0.14f, -0.08f,
    0, 0.08f, 0.16f, 0.22f, 0.3f, 0.36f, 0.44f, 0.5f, 0.56f, 0.62f, 0.66f, 0.72f, 0.76f, 0.8f, 0.84f, 0.88f, 0.92f, 0.96f, 1
};
// With 41 points the table covers -20 to 20 dB. A knob at 0.46 shows 6 dB and one at 0.54 shows 7
// dB.
static constexpr float kMidPeakKnob[] = {
    -1, -0.98f, -0.96f, -0.94f, -0.92f, -0.9f, -0.86f, -0.82f, -0.78f, -0.74f, -0.7f, -0.64f, -0.58f, -0.52f, -0.46f, -0.4f, -0.32f, -0.24f, -0.16f, -0.08f,
    0, 0.08f, 0.16f, 0.24f, 0.32f, 0.4f, 0.46f, 0.54f, 0.6f, 0.64f, 0.7f, 0.74f, 0.78f, 0.82f, 0.86f, 0.9f, 0.92f, 0.94f, 0.96f, 0.98f, 1
};
// Also -20 to 20 dB, but with another curve: here 0.5 is 8 dB, while it is 7 dB in kHighShelfKnob.
static constexpr float kLowShelfKnob[] = {
    -1, -0.98f, -0.94f, -0.9f, -0.86f, -0.82f, -0.78f, -0.74f, -0.7f, -0.64f, -0.6f, -0.54f, -0.5f, -0.44f, -0.38f, -0.32f, -0.26f, -0.2f, -0.14f, -0.06f,
    0, 0.06f, 0.14f, 0.2f, 0.26f, 0.32f, 0.38f, 0.44f, 0.5f, 0.54f, 0.6f, 0.66f, 0.7f, 0.74f, 0.78f, 0.82f, 0.86f, 0.9f, 0.94f, 0.98f, 1
};

// The table is a template argument, so its size is known when compiling and each table gets a
// function of its own, which fits into the finish field of a row.
template <auto& aKnob> static void ShowDecibels(CCTRLController& c)
{
    // The number of points has to be odd, with knob position 0 in the middle, so that 0 dB falls
    // on it: for 37 points index 18 gives 0, index 0 gives -18 and index 36 gives 18.
    constexpr int kPoints = int(std::size(aKnob));
    float aDecibels[kPoints];
    for (int i = 0; i < kPoints; ++i)
        aDecibels[i] = float(i - kPoints / 2);
    c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, aKnob, aDecibels, kPoints, "%2.1f");
}

// The rows are not in the order of the enum, so the index in each row counts and not its place.
// The middle frequency is in kHz, unlike the other two, because the circuit multiplies it by 1000.
static constexpr TParamRow kParams[] = {
    // index      kind                name                 short     unit   min  max positions preset format
    { kHighGain,  EParamKind::Linear, "High Gain",         "HFGain", "dB",  -1,  1,  200, 0,    "%f", { .finish = ShowDecibels<kHighShelfKnob> } },
    { kMidGain,   EParamKind::Linear, "Mid Gain",          "MFGain", "dB",  -1,  1,  200, 0,    "%f", { .finish = ShowDecibels<kMidPeakKnob> } },
    { kLowGain,   EParamKind::Linear, "Low Gain",          "LFGain", "dB",  -1,  1,  200, 0,    "%f", { .finish = ShowDecibels<kLowShelfKnob> } },
    { kMidFreq,   EParamKind::Points, "Mid Freq",          "HFFreq", "kHz", 0,   0,  0,   0.36f, "%f", { .points = { { 0, 0.36f }, { 30, 0.7f }, { 60, 1.6f }, { 90, 3.2f }, { 120, 4.8f }, { 150, 7.2f } } } },
    { kLowFreq,   EParamKind::Points, "Low Freq",          "MFFreq", "Hz",  0,   0,  0,   35,   "%f", { .points = { { 0, 35 }, { 40, 60 }, { 80, 110 }, { 120, 220 } } } },
    { kLowCut,    EParamKind::Points, "Low Cut",           "LFFreq", "Hz",  0,   0,  0,   50,   "%f", { .points = { { 0, 50 }, { 10, 80 }, { 20, 160 }, { 30, 300 } } } },
    { kHighOn,    EParamKind::OnOff,  "High Frequency On", "HF On",  "",    0,   0,  0,   1 },
    { kMidOn,     EParamKind::OnOff,  "Mid Frequency On",  "MF On",  "",    0,   0,  0,   1 },
    { kLowOn,     EParamKind::OnOff,  "Low Frequency On",  "LF On",  "",    0,   0,  0,   1 },
    { kLowCutOn,  EParamKind::OnOff,  "High Pass On",      "LC On",  "",    0,   0,  0,   1 },
    { kPhase,     EParamKind::Menu,   "Phase",             "Phase",  "",    0,   0,  0,   0,    "%f", kPhaseMenu },
    { kOutputMode, EParamKind::Menu,  "Output Mode",       "OutMde", "",    0,   0,  0,   COutputDrive::kSmooth, "%f", kOutputModeMenu },
    { kDrive,     EParamKind::Linear, "Drive",             "Drive",  "",    0,   11, 110, 0.5f },
    { kVolume,    EParamKind::Linear, "Volume",            "Vol",    "dB",  -24, 24, 480, 0,    "%2.1f", { .plus = true } },
    { kOn,        EParamKind::OnOff,  "EQ",                "EQ",     "",    0,   0,  0,   1 },
};

// Pairs the index of a parameter with the slot that the circuit reads. Both enums use the same
// names, so the ConsoleEQ prefix matters.
static constexpr TCircuitParam kControls[] = {
    { kHighGain, ConsoleEQ::kHighGain }, { kMidGain, ConsoleEQ::kMidGain }, { kMidFreq, ConsoleEQ::kMidKHz },
    { kLowGain, ConsoleEQ::kLowGain },   { kLowFreq, ConsoleEQ::kLowHz },   { kLowCut, ConsoleEQ::kLowCutHz },
    { kHighOn, ConsoleEQ::kHighOn },     { kMidOn, ConsoleEQ::kMidOn },     { kLowOn, ConsoleEQ::kLowOn },
    { kLowCutOn, ConsoleEQ::kLowCutOn },
};

// The 0 at the end is where the graphic equaliser names its detune parameter; this one has none.
static const TVintageEQ kVintageConsoleEQ = {
    "Vintage Console EQ", "Cnsl EQ", "equalizer of a mixing desk, with drive", 286, kConsoleEQ, kParams, kControls, kNumParams,
    kPhase, kOutputMode, kDrive, kVolume, kOn, 0
};
}

CPlugInShell* NewInstanceCVintageConsoleEQShell() { return new CVintageEQShell(kVintageConsoleEQ); }
