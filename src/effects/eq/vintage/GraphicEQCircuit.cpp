/*
 * Models a graphic equaliser with ten bands as a circuit and sets its faders. The bands are shared
 * between two amplifiers in series, the second fed from node 4, the output of the first. The ten
 * potentiometers head the netlist, so Set can use the band number as the element number.
 */
#include "effects/analog/circuit/Circuit.h"
#include "effects/eq/vintage/VintageCircuits.h"

inline namespace vxdsp {

// Each fader connects its resonant circuit to the input or into the feedback of one of two amplifiers
static constexpr char kNetlist[] = R"(
    * The bands in order: the odd ones belong to the first amplifier, the even ones to the second
    P31.25    2  3  5  50e3  0.5
    P62.5     10  11  13  50e3  0.5
    P125      2  3  6  50e3  0.5
    P250      10  11  14  50e3  0.5
    P500      2  3  7  50e3  0.5
    P1kHz     10  11  15  50e3  0.5
    P2kHz     2  3  8  50e3  0.5
    P4k       10  11  16  50e3  0.5
    P8kHz     2  3  9  50e3  0.5
    P16k      10  11  17  50e3  0.5

    * First amplifier
    Uin       1  0  1
    Rin       1  2  10.5e3
    O1        2  3  4
    Ra        3  4  10.5e3
    Z1        5  0  2610  17.19  1.5e-6
    Z3        6  0  2260  4.1638  0.39e-6
    Z5        7  0  2260  1.0238  0.1e-6
    Z7        8  0  2210  0.2339  0.027e-6
    Z9        9  0  2370  0.07039  0.0056e-6

    * Second amplifier
    Rin       4  10  10.5e3
    O2        10  11  12
    Ra        11  12  10.5e3
    Iout      12  0  0
    Z2        13  0  2610  9.5129  0.68e-6
    Z4        14  0  2260  2.2523  0.18e-6
    Z6        15  0  2210  0.4487  0.056e-6
    Z8        16  0  2150  0.1313  0.012e-6
    Z10       17  0  2370  0.0301  0.0033e-6
)";

static constexpr int kBands = 10;
static constexpr float kFader[] = { 0, 0.125f, 0.25f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f, 1 };
// Wiper positions for the points in kFader. The ends and the middle stay where they are, but a
// fader at 0.25 puts the wiper at 0.18 and one at 0.75 at 0.87.
static constexpr float kWiper[] = { 0, 0.04f, 0.18f, 0.3f, 0.5f, 0.74f, 0.87f, 0.98f, 1 };

static void Set(CCircuit& circuit, const float* p)
{
    // The value after the ten bands is the switch. If it is off, all wipers go to the middle.
    for (int i = 0; i < kBands; ++i)
        circuit.Element(size_t(i)).SetPosition(p[kBands] > 0.0f ? BetweenPoints(kFader, kWiper, p[i]) : 0.5f);
}

const TPassiveModel kGraphicEQ = { kNetlist, Set, { 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 1 } };
}
