/*
 * Describes the tube equaliser as data for CVintageEQShell: its controls, how they reach the
 * circuit, and which of them steer the phase and the output stage. A value goes from a control in
 * kParams through kControls, which scales it, to a control of TubeEQ::EControl. Phase, output
 * mode, drive and volume are missing from kControls and reach the effect through the index fields
 * of kVintageTubeEQ. Several enumerators share their names with the circuit's, which are therefore
 * written with their namespace.
 */
#include "effects/eq/vintage/VintageEQShell.h"

inline namespace vxdsp {

namespace {
// Starts at 1, because CVintageEQShell takes index 0 for a control that the equaliser lacks.
// kNumParams is therefore 24 for the 23 rows of kParams.
enum ETubeEQParam : int {
    kProgram = 1,
    kProgramIn,
    kLowBoost,
    kLowAtten,
    kLowFreq,
    kHighAtten,
    kHighAttenSel,
    kHighBoost,
    kHighFreq,
    kHighBandwidth,
    kMidRange,
    kMidRangeIn,
    kLowPeak,
    kLowPeakFreq,
    kDip,
    kDipFreq,
    kDipQ,
    kHighPeak,
    kHighPeakFreq,
    kPhase,
    kOutputMode,
    kDrive,
    kVolume,
    kNumParams
};
} // namespace

static constexpr char kProgramGroup[] = "Program Equalizer", kMidRangeGroup[] = "Mid-Range Equalizer",
                      kOutputGroup[] = "Output";

// Shows kHz for a control that works in Hz: 300 reads 0.300. The control itself has to keep Hz, as
// kControls passes it on without a factor. The tables are static, so they outlive this call.
static void ShowKHz(CCTRLController& c)
{
    static constexpr float kHz[] = { 200, 300, 700, 1000 }, kKHz[] = { 0.2f, 0.3f, 0.7f, 1.0f };
    c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, kHz, kKHz, 4, "%1.3f");
}

// The rows stand in another order than the indices, and each carries its own. For Points the pairs
// are position and value: in the first Low Freq, 20 positions lead from 20 to 30 Hz and the next
// 20 to 60 Hz. Program EQ and Mid-Range EQ are neither in kControls nor in kVintageTubeEQ, so
// EngineChange does nothing with them. Drive ends at 11, which EngineChange divides out to get 0
// to 1.
static constexpr TParamRow kParams[] = {
    // index          kind                name              short     unit   min  max positions preset format
    { kProgram,       EParamKind::Plain,  "Program EQ",     "",       "",    0,   0,  0,   0 },
    { kMidRange,      EParamKind::Plain,  "Mid-Range EQ",   "",       "",    0,   0,  0,   0 },
    { kLowBoost,      EParamKind::Linear, "Low Boost",      "LowBst", "",    0,   10, 100, 0,   "%f", { .path = kProgramGroup } },
    { kLowAtten,      EParamKind::Linear, "Low Atten",      "LowAtt", "",    0,   10, 100, 0,   "%f", { .path = kProgramGroup } },
    { kLowFreq,       EParamKind::Points, "Low Freq",       "LowFrq", "Hz",  0,   0,  0,   100, "%f", { .path = kProgramGroup, .points = { { 0, 20 }, { 20, 30 }, { 40, 60 }, { 60, 100 } } } },
    { kHighAtten,     EParamKind::Linear, "High Atten",     "Hi Att", "",    0,   10, 100, 0,   "%f", { .path = kProgramGroup } },
    { kHighAttenSel,  EParamKind::Log,    "High Atten Sel", "HiAttS", "kHz", 5,   20, 150, 20,  "%f", { .digits = -2, .path = kProgramGroup } },
    { kHighBoost,     EParamKind::Linear, "High Boost",     "Hi Bst", "",    0,   10, 100, 0,   "%f", { .path = kProgramGroup } },
    { kHighFreq,      EParamKind::Points, "High Freq",      "HiFreq", "kHz", 0,   0,  0,   1,   "%f", { .path = kProgramGroup, .points = { { 0, 1 }, { 75, 6 }, { 150, 16 } } } },
    { kHighBandwidth, EParamKind::Linear, "High Bandwidth", "Hi BW",  "",    0,   10, 100, 0,   "%f", { .path = kProgramGroup } },
    { kLowPeak,       EParamKind::Linear, "Low Peak",       "Low Pk", "",    0,   10, 100, 0,   "%f", { .path = kMidRangeGroup } },
    { kLowPeakFreq,   EParamKind::Points, "Low Freq",       "LowFrq", "kHz", 0,   0,  0,   200, "%f", { .path = kMidRangeGroup, .points = { { 0, 200 }, { 20, 300 }, { 60, 700 }, { 80, 1000 } }, .finish = ShowKHz } },
    { kDip,           EParamKind::Linear, "Dip",            "Dip",    "",    0,   10, 100, 0,   "%f", { .path = kMidRangeGroup } },
    { kDipFreq,       EParamKind::Points, "Dip Freq",       "DipFrq", "kHz", 0,   0,  0,   0.2f, "%f", { .path = kMidRangeGroup, .points = { { 0, 0.2f }, { 10, 0.3f }, { 30, 0.7f }, { 40, 1 }, { 60, 2 }, { 90, 5 }, { 100, 7 } } } },
    { kDipQ,          EParamKind::Linear, "Dip Q",          "Dip Q",  "",    0,   1,  100, 0,   "%f", { .path = kMidRangeGroup } },
    { kHighPeak,      EParamKind::Linear, "High Peak",      "HighPk", "",    0,   10, 100, 0,   "%f", { .path = kMidRangeGroup } },
    { kHighPeakFreq,  EParamKind::Points, "High Freq",      "HiFreq", "kHz", 0,   0,  0,   1.5f, "%f", { .path = kMidRangeGroup, .points = { { 0, 1.5f }, { 20, 2 }, { 80, 5 } } } },
    { kPhase,         EParamKind::Menu,   "Phase",          "Phase",  "",    0,   0,  0,   0,   "%f", { .path = kOutputGroup, .softMute = true, .sharedMenu = kPhases } },
    { kOutputMode,    EParamKind::Menu,   "Output Mode",    "OutMde", "",    0,   0,  0,   0,   "%f", { .path = kOutputGroup, .softMute = true, .sharedMenu = COutputDrive::kModes } },
    { kDrive,         EParamKind::Linear, "Drive",          "Drive",  "",    0,   11, 110, 0.5f, "%f", { .path = kOutputGroup } },
    { kVolume,        EParamKind::Linear, "Volume",         "Vol",    "dB",  -24, 24, 480, 0,   "%2.1f", { .plus = true } },
    { kProgramIn,     EParamKind::OnOff,  "In",             "PEQ",    "",    0,   0,  0,   1,   "%f", { .path = kProgramGroup } },
    { kMidRangeIn,    EParamKind::OnOff,  "In",             "MEQ",    "",    0,   0,  0,   1,   "%f", { .path = kMidRangeGroup } },
};

// The circuit gets factor * value + offset. Frequencies in kHz take 1000: High Freq 6 becomes 6000
// Hz. Knobs with 0.1 go straight to a wiper, 5 becoming 0.5, while Low Boost, Low Atten and Dip
// stay at 0 to 10 because Set looks them up in its knob table. High Bandwidth runs backwards: 0
// gives 1 and 10 gives 0.
static constexpr TCircuitParam kControls[] = {
    { kProgramIn, TubeEQ::kProgramOn },
    { kLowBoost, TubeEQ::kLowBoost },
    { kLowAtten, TubeEQ::kLowAttenuation },
    { kLowFreq, TubeEQ::kLowHz },
    { kHighAtten, TubeEQ::kHighAttenuation, 0.1f },
    { kHighAttenSel, TubeEQ::kHighAttenuationHz, 1000.0f },
    { kHighBoost, TubeEQ::kHighBoost, 0.1f },
    { kHighFreq, TubeEQ::kHighBoostHz, 1000.0f },
    { kHighBandwidth, TubeEQ::kHighBandwidth, -0.1f, 1.0f },
    { kMidRangeIn, TubeEQ::kMidRangeOn },
    { kLowPeak, TubeEQ::kLowPeak, 0.1f },
    { kLowPeakFreq, TubeEQ::kLowPeakHz },
    { kDip, TubeEQ::kDip },
    { kDipFreq, TubeEQ::kDipHz, 1000.0f },
    { kDipQ, TubeEQ::kDipQ },
    { kHighPeak, TubeEQ::kHighPeak, 0.1f },
    { kHighPeakFreq, TubeEQ::kHighPeakHz, 1000.0f },
};

// The two zeros at the end say that there is no on switch and no detune; without a switch the
// equaliser counts as on.
static const TVintageEQ kVintageTubeEQ = {
    "Vintage Tube EQ", "Tube EQ", "equalizer with tubes: warm bass, soft highs", 284, kTubeEQ, kParams, kControls, kNumParams,
    kPhase, kOutputMode, kDrive, kVolume, 0, 0
};
}

CPlugInShell* NewInstanceCVintageTubeEQShell() { return new CVintageEQShell(kVintageTubeEQ); }
