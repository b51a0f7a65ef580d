/*
 * Models the equaliser of a mixing desk as an electrical circuit and turns its settings into
 * component values. The netlist gives the wiring, and Set changes the potentiometers, coils,
 * capacitors and resistors at its top to match the settings in p. Those are found by their
 * position in the netlist, which EElement repeats. Set keeps no state of its own, so the same
 * settings lead to the same values.
 */
#include "effects/analog/circuit/Circuit.h"
#include "effects/eq/vintage/VintageCircuits.h"

inline namespace vxdsp {

// The first 14 elements must stay in this order, since Set reaches them by number. Names would not
// do, as some occur twice, such as Cbass and R1. New fixed parts belong behind them.
static constexpr char kNetlist[] = R"(
    * Controls
    Ptreble   4  3  13  10e3  0.5
    Ppre      14  6  15  1e4  0.5
    Lp1       18  19  2
    Cp1       19  15  100e-9
    Pbass     9  7  8  50e3  0.5
    Cbass     7  12  200e-9
    Cbass     9  12  200e-9
    Chpf      14  21  1e-6              ; low cut
    Chpf      21  22  1e-6              ; low cut
    L1        21  23  10                ; low cut
    Rd        21  0  15e3               ; low cut damping resistor
    Rl1       23  0  1000               ; L1 series resistor
    Rbyp1     14  24  1e9               ; 1: bypass 1e9: active
    Rbyp2     22  24  1                 ; 1e9: bypass 1: active

    * Treble and bass
    Uin       1  0  1
    R1        1  0  39e3
    R2        29  2  620
    C1        2  3  22e-9
    C2        4  5  22e-9
    R3        5  6  620
    R4        29  7  6800
    R5        9  6  6800
    R6        11  10  1e6
    R7        10  6  1e9
    O1        0  10  6
    R8        12  0  12e3
    R9        8  11  12e3
    C3        8  12  10e-9
    C4        11  13  15e-9

    * Presence
    Rp1       6  16  6800
    Rp2       16  14  6800
    Rp3       16  17  8200
    Rp4       17  18  2700
    Rp5       17  20  1e6
    Rp6       20  14  1e9
    Op1       0  20  14

    * Output
    Rout      24  0  5100
    Iout      24  0  0

    * Roll-off at the input
    R1        1  25  1e9
    R2        25  26  1e9
    C1        25  27  0.4e-14  1.0
    R3        27  26  1e9  1.0
    O1        0  25  26
    R4        26  28  1e3
    R5        28  29  1e3
    O2        0  28  29
)";
namespace {
// By their order in the netlist
enum EElement : size_t {
    kPTreble, kPPresence, kLPresence, kCPresence, kPBass, kCBass1, kCBass2, kCLowCut1, kCLowCut2, kLLowCut, kRDamping,
    kRSeries, kRBypass1, kRBypass2
};
} // namespace

// Components that the frequency switches connect: Hz, farads, henries, ohms
static constexpr float kPresenceHz[] = { 360, 700, 1600, 3200, 4800, 7200, 10000 };
// Belongs point by point to kPresenceHz, together with kPresenceL. The coil and the capacitor are
// in series and resonate at 1 / (2 pi sqrt(L C)): 2 H and 100 nF give about 356 Hz for the point
// at 360.
static constexpr float kPresenceC[] = { 100e-9f, 47e-9f, 22e-9f, 12.2e-9f, 4.7e-9f, 2.4e-9f, 1.2e-9f };
static constexpr float kPresenceL[] = { 2, 1.1f, 0.45f, 0.2f, 0.2f, 0.2f, 0.2f };
static constexpr float kBassHz[] = { 35, 60, 110, 220 };
static constexpr float kBassC[] = { 200e-9f, 100e-9f, 47e-9f, 15e-9f };
static constexpr float kCutHz[] = { 50, 80, 160, 300 };
static constexpr float kCutC[] = { 1e-6f, 494e-9f, 220e-9f, 124e-9f };
static constexpr float kCutL[] = { 9.25f, 6.52f, 2.79f, 1.21f };
static constexpr float kCutDamping[] = { 6900, 10000, 17500, 10000 };
static constexpr float kCutSeries[] = { 739, 604, 374, 237 };

static void Set(CCircuit& circuit, const float* p)
{
    using namespace ConsoleEQ;
    // Maps a gain from -1 to 1 onto the wiper: -1 gives 0, 0 gives 0.5 and 1 gives 1.
    const auto wiper = [](float fGain) { return 0.5f * (fGain + 1.0f); };
    const auto set = [&](EElement eElement, float fValue) { circuit.Element(eElement).SetValue(fValue); };

    // A band that is switched off is treated as gain 0, which puts the wiper in the middle.
    circuit.Element(kPTreble).SetPosition(wiper(p[kHighOn] > 0.0f ? p[kHighGain] : 0.0f));
    circuit.Element(kPPresence).SetPosition(wiper(p[kMidOn] > 0.0f ? p[kMidGain] : 0.0f));
    set(kLPresence, BetweenPoints(kPresenceHz, kPresenceL, 1000.0f * p[kMidKHz]));
    set(kCPresence, BetweenPoints(kPresenceHz, kPresenceC, 1000.0f * p[kMidKHz]));

    // If the bass control is off, its potentiometer is a short, with the wiper in the middle
    const bool bBass = p[kLowOn] > 0.0f;
    circuit.Element(kPBass).SetPosition(bBass ? wiper(p[kLowGain]) : 0.5f);
    set(kPBass, bBass ? 50000.0f : 1.0f);
    for (EElement eElement : { kCBass1, kCBass2 })
        set(eElement, BetweenPoints(kBassHz, kBassC, p[kLowHz]));

    // These values follow the frequency even if the low cut is off. The bypass resistors then
    // decide what reaches the output node 24: 1 ohm connects node 14 before the filter or node 22
    // behind it, and 1e9 ohms separates the other.
    for (EElement eElement : { kCLowCut1, kCLowCut2 })
        set(eElement, BetweenPoints(kCutHz, kCutC, p[kLowCutHz]));
    set(kLLowCut, BetweenPoints(kCutHz, kCutL, p[kLowCutHz]));
    set(kRDamping, BetweenPoints(kCutHz, kCutDamping, p[kLowCutHz]));
    set(kRSeries, BetweenPoints(kCutHz, kCutSeries, p[kLowCutHz]));
    set(kRBypass1, p[kLowCutOn] > 0.0f ? 1e9f : 1.0f);
    set(kRBypass2, p[kLowCutOn] > 0.0f ? 1.0f : 1e9f);
}

const TPassiveModel kConsoleEQ = { kNetlist, Set, { 0, 0, 0.36f, 0, 35, 0, 50, 0, 1, 1 } };
}
