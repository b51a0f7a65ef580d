/*
 * Describes an equaliser of two sections as a netlist and translates its controls into component
 * values. Set receives the controls in the order of TubeEQ::EControl, moves the wipers for the
 * knobs and replaces capacitors, inductors and resistors for the frequencies. kTubeEQ bundles the
 * netlist, Set and the presets for CPassiveEQFX, whose worker calls Set before it analyses the
 * circuit. Elements are found by their place in the netlist, so its text and EElement have to
 * change together.
 */
#include "effects/analog/circuit/Circuit.h"
#include "effects/eq/vintage/VintageCircuits.h"

inline namespace vxdsp {

// The values of the parts that Set drives hold only until its first call; the others stay. In the
// amplifier Ra and Rb set a gain of 1 + 262e3 / 1e3 = 263, about 48 dB.
static constexpr char kNetlist[] = R"(
    * Program equaliser
    Uin       1  0  1
    PBoostHi  3  1  2  10e3  0.0
    PBoostQ   10  3  10  2.5e3  0.0
    PCutHi    5  3  4  1e3  0.0
    PBoostLo  0  5  5  10e3  0.0
    R1        4  6  75
    CHiCut    5  6  47e-9
    PCutLo    7  3  3  100e3  0.0
    R2        7  8  1e3
    R3        8  5  10e3
    C1LF      7  3  47e-9
    C2LF      5  0  1e-6
    CBoostHi  2  9  10e-9
    LBoostHi  9  23  90e-3
    RBoostHi  23  10  1
    Rout      0  8  1e6

    * Amplifier
    O1        8  22  21
    Ra        21  22  262e3
    Rb        22  0  1e3

    * Mid-range equaliser
    PLowBoost 11  21  12  2500  0
    Lm1       12  24  280e-3
    Cm1       13  11  470e-9
    Rm1       0  11  1e3
    Rm2       11  14  510
    PMidCut   0  14  15  2500  0
    RMidQ     16  15  300
    Lm2       16  17  100e-3
    Cm2       17  0  170e-9
    PHiBoost  18  14  19  10e3  0
    Lm3       19  25  477e-3
    Cm3       20  18  3.9e-9
    Rm3       18  0  5100
    Iout      0  18  0
    Rout      0  18  15e3
    RLm1      24  13  100
    RLm3      25  20  100
)";
namespace {
// By their order in the netlist
enum EElement : size_t {
    // Counts from 0 at Uin, leaving out comments and blank lines: PBoostHi is 1 and RLm3 is 35. An
    // element inserted in the netlist shifts those after it, and their numbers here must follow.
    kPBoostHi = 1, kPBoostQ, kPCutHi, kPBoostLo, kCHiCut = 6, kPCutLo, kC1LF = 10, kC2LF, kCBoostHi, kLBoostHi,
    kRBoostHi, kPLowBoost = 19, kLm1, kCm1, kPMidCut = 24, kRMidQ, kLm2, kCm2, kPHiBoost, kLm3, kCm3, kRLm1 = 34, kRLm3
};
} // namespace

// Components that the frequency switches connect: Hz, farads, henries, ohms
static constexpr float kLowPoints[] = { 20, 30, 60, 100 };
// One value for each of kLowPoints: at 60 Hz the attenuation gets 20 nF and the boost 0.55 uF.
static constexpr float kLowAttenuateC[] = { 68e-9f, 39e-9f, 20e-9f, 12e-9f };
static constexpr float kLowBoostC[] = { 1.83e-6f, 1.15e-6f, 0.55e-6f, 0.33e-6f };
static constexpr float kHighCutPoints[] = { 5000, 10000, 20000 };
static constexpr float kHighCutC[] = { 288e-9f, 136e-9f, 68e-9f };

static constexpr float kHighBoostPoints[] = { 1000, 2000, 3000, 4000, 5000, 6000, 8000, 10000, 12000, 16000 };
// Capacitor and inductor are in series and resonate near the chosen frequency: at 2000 Hz, 42 nF
// and 0.145 H give 1 / (2 * pi * sqrt(L * C)) = 2039 Hz. Changing one of them alone moves the
// boost away from its label.
static constexpr float kHighBoostC[] = { 151e-9f,  42e-9f,   18e-9f,   18e-9f,  10.2e-9f,
                                         12.2e-9f, 7.35e-9f, 7.35e-9f, 5.2e-9f, 3.3e-9f };
static constexpr float kHighBoostL[] = { 0.145f, 0.145f, 0.145f,  0.0807f, 0.0957f,
                                         0.05f,  0.05f,  0.0314f, 0.0314f, 0.027f };
static constexpr float kHighBoostR[] = { 30.8f, 30.8f, 30.8f, 22, 24.3f, 17.1f, 17.1f, 13.6f, 13.6f, 10 };

static constexpr float kLowPeakPoints[] = { 200, 300, 500, 700, 1000 };
static constexpr float kLowPeakC[] = { 1.06e-6f, 0.63e-6f, 0.339e-6f, 0.171e-6f, 0.17e-6f };
static constexpr float kLowPeakL[] = { 0.58f, 0.43f, 0.287f, 0.287f, 0.144f };
static constexpr float kLowPeakR[] = { 128, 110, 87, 87, 60 };

static constexpr float kDipPoints[] = { 200, 300, 500, 700, 1000, 1500, 2000, 3000, 4000, 5000, 7000 };
// These lie in series from the wiper of PMidCut to ground. For 200 Hz, 0.457 H and 1.42 uF
// resonate at 198 Hz, where only the resistance from kDipR remains of the branch.
static constexpr float kDipC[] = { 1.42e-6f,  0.933e-6f, 0.733e-6f, 0.378e-6f, 0.248e-6f, 0.197e-6f,
                                   0.197e-6f, 85e-9f,    48e-9f,    30e-9f,    15e-9f };
static constexpr float kDipL[] = { 0.457f,  0.305f,  0.124f,  0.124f,  0.0915f, 0.0508f,
                                   0.0294f, 0.0294f, 0.0294f, 0.0294f, 0.034f };
static constexpr float kDipR[] = { 370, 350, 327, 327, 320, 310, 300, 300, 300, 300, 300 };

static constexpr float kHighPeakPoints[] = { 1500, 2000, 3000, 4000, 5000 };
static constexpr float kHighPeakC[] = { 18.5e-9f, 11.2e-9f, 6.45e-9f, 3.61e-9f, 2.4e-9f };
static constexpr float kHighPeakL[] = { 0.595f, 0.595f, 0.439f, 0.439f, 0.439f };
static constexpr float kHighPeakR[] = { 132, 132, 112, 112, 112 };

// Where the wiper stands for a knob from 0 to 10: logarithmic tracks, one of them reversed
static constexpr float kKnob[] = { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10 };
// Knob 3 puts the wiper at 0.04 here and at 0.606 on the reversed track. Both begin at 0, which
// lets Set switch a section off through its knobs.
static constexpr float kLogTrack[] = { 0, 0, 0.008f, 0.04f, 0.072f, 0.118f, 0.118f, 0.208f, 0.38f, 0.64f, 1 };
static constexpr float kReverseLogTrack[] = {
    0, 0.244f, 0.421f, 0.606f, 0.8f, 0.827f, 0.866f, 0.906f, 0.933f, 0.965f, 1
};

static void Set(CCircuit& circuit, const float* p)
{
    using namespace TubeEQ;
    const auto turn = [&](EElement eElement, float fPosition) { circuit.Element(eElement).SetPosition(fPosition); };
    // Both tables must have the same length, since BetweenPoints takes a single N for them; a
    // mismatch does not compile.
    const auto component = [&](EElement eElement, const auto& aHz, const auto& aValues, EControl eHz) {
        circuit.Element(eElement).SetValue(BetweenPoints(aHz, aValues, p[eHz]));
    };
    // A section that is off has its boosts and cuts at 0
    const float fProgram = p[kProgramOn] > 0.0f ? 1.0f : 0.0f, fMid = p[kMidRangeOn] > 0.0f ? 1.0f : 0.0f;

    turn(kPBoostLo, BetweenPoints(kKnob, kLogTrack, fProgram * p[kLowBoost]));
    turn(kPCutLo, BetweenPoints(kKnob, kLogTrack, fProgram * p[kLowAttenuation]));
    component(kC1LF, kLowPoints, kLowAttenuateC, kLowHz);
    component(kC2LF, kLowPoints, kLowBoostC, kLowHz);
    // Goes straight to the wiper, so it has to arrive as 0 to 1, unlike the knobs looked up in
    // kKnob.
    turn(kPCutHi, fProgram * p[kHighAttenuation]);
    component(kCHiCut, kHighCutPoints, kHighCutC, kHighAttenuationHz);
    turn(kPBoostHi, fProgram * p[kHighBoost]);
    component(kCBoostHi, kHighBoostPoints, kHighBoostC, kHighBoostHz);
    component(kLBoostHi, kHighBoostPoints, kHighBoostL, kHighBoostHz);
    component(kRBoostHi, kHighBoostPoints, kHighBoostR, kHighBoostHz);
    turn(kPBoostQ, p[kHighBandwidth]);

    turn(kPLowBoost, fMid * p[kLowPeak]);
    component(kCm1, kLowPeakPoints, kLowPeakC, kLowPeakHz);
    component(kLm1, kLowPeakPoints, kLowPeakL, kLowPeakHz);
    component(kRLm1, kLowPeakPoints, kLowPeakR, kLowPeakHz);
    turn(kPMidCut, BetweenPoints(kKnob, kReverseLogTrack, fMid * p[kDip]));
    component(kCm2, kDipPoints, kDipC, kDipHz);
    component(kLm2, kDipPoints, kDipL, kDipHz);
    component(kRMidQ, kDipPoints, kDipR, kDipHz);
    turn(kPHiBoost, fMid * p[kHighPeak]);
    component(kCm3, kHighPeakPoints, kHighPeakC, kHighPeakHz);
    component(kLm3, kHighPeakPoints, kHighPeakL, kHighPeakHz);
    component(kRLm3, kHighPeakPoints, kHighPeakR, kHighPeakHz);
}

// The 17 presets follow TubeEQ::EControl: both sections on, their boosts and cuts at 0. Built from
// constants, this is complete before kVintageTubeEQ in another file is initialised.
const TPassiveModel kTubeEQ = { kNetlist, Set, { 0, 0, 20, 0, 20000, 0, 1000, 1, 1, 0, 200, 0, 200, 0, 0, 1500, 1 } };
}
