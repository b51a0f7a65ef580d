/*
 * Tests the path from netlist text to circuit to results. The parser is checked row by row and by
 * its error messages, then CCircuit is built from short netlists and its matrix is asked for the
 * response over frequency, the response to a step, and processed sound. Expected values come from
 * circuit formulas worked out beside the calls, not from stored results. Errors in a netlist or an
 * analysis arrive as std::logic_error, which several tests rely on.
 */
#include "Sound.h"
#include <doctest/doctest.h>
#include "effects/analog/circuit/Circuit.h"
#include "effects/analog/circuit/Netlist.h"
#include <cstdio>

using TComplex = std::complex<double>;

// R1 counts as 5 kilohm, so the time constant is 5e3 * 100e-9 = 0.5 ms. The step responses further
// down use this number.
static const char kLowPass[] = "* RC low-pass\n"
                               "Uin   1  0  1            ; input\n"
                               "R1    1  2  10e3  0.5    ; position 0.5: acts as 5 kilohm\n"
                               "C1    2  0  100e-9\n"
                               "Iout  2  0  0            ; output probe at node 2\n";

// Ten resonant circuits between two amplifiers; with all potentiometers in the middle nothing is left of them
static const char kTenBands[] = R"(
    P31 2 3 5 50e3 0.5
    P62 10 11 13 50e3 0.5
    P125 2 3 6 50e3 0.5
    P250 10 11 14 50e3 0.5
    P500 2 3 7 50e3 0.5
    P1k 10 11 15 50e3 0.5
    P2k 2 3 8 50e3 0.5
    P4k 10 11 16 50e3 0.5
    P8k 2 3 9 50e3 0.5
    P16k 10 11 17 50e3 0.5
    * 1st bank
    Uin 1 0 1
    Rin 1 2 10.5e3
    O1 2 3 4
    Ra 3 4 10.5e3
    Z1 5 0 2610 17.19 1.5e-6
    Z3 6 0 2260 4.1638 0.39e-6
    Z5 7 0 2260 1.0238 0.1e-6
    Z7 8 0 2210 0.2339 0.027e-6
    Z9 9 0 2370 0.07039 0.0056e-6
    * 2nd bank
    Rin 4 10 10.5e3
    O2 10 11 12
    Ra 11 12 10.5e3
    Iout 12 0 0
    Z2 13 0 2610 9.5129 0.68e-6
    Z4 14 0 2260 2.2523 0.18e-6
    Z6 15 0 2210 0.4487 0.056e-6
    Z8 16 0 2150 0.1313 0.012e-6
    Z10 17 0 2370 0.0301 0.0033e-6)";

// Asks for a sweep of one point that begins and ends at dHz. If no value came back, at() would
// throw std::out_of_range, which is a std::logic_error too.
static TComplex ResponseOf(CCircuit& circuit, double dHz)
{
    std::vector<PlotPoint> vUnused;
    std::vector<std::complex<float>> vResponse;
    circuit.Matrix().AC_Analysis(vUnused, false, false, 1, dHz, dHz, &vResponse);
    return TComplex(vResponse.at(0));
}

TEST_CASE("Netlist: fields of a line")
{
    const struct { const char *m_pLine, *m_pRow; } aCases[] = {
        { "R1\t1\t \t2\t6800  ",          "R1 1 2 6800" },       // any white space separates
        { "C2 24 0 680e-12 ;comment 5 6", "C2 24 0 6.8e-10" },
        { "R1 1 2 100;x 5",               "R1 1 2 100 5" },      // a comment begins a field
        { "Rin 1 2 10.5k",                "Rin 1 2 10.5" },
        { "Rx 1 foo 2 inf 3",             "Rx 1 2 3" },
        { "R\xC3\xBC\xC2\xA0" "1\xE2\x80\x83" "2 +3",  "R\xC3\xBC 1 2 3" },
        { "*",                            "" },
        { "* 2nd bank",                   "" },
        { "L1 2 22",                      "" },
        { "; 1 2 3",                      "" },
        { "R1 1 2 \xFF 3",                "" },                  // no valid text
        { " \t",                          "" },
    };
    // Each text is parsed and its first row is written back as the name and its numbers. An empty
    // expected row means that the line gave no row at all. Since %g prints six digits at most,
    // 680e-12 comes back as 6.8e-10.
    for (const auto& c : aCases) {
        CAPTURE(c.m_pLine);
        const auto pRows = KolxAdopt(RTSCreateValuesFromText(c.m_pLine));
        std::string sRow;
        if (pRows->Count()) {
            auto const* pRow = KolxCast<__KolxArray>(pRows->At(0));
            sRow = KolxStringUTF8(KolxCast<__KolxString>(pRow->At(0)));
            for (long i = 1; i < pRow->Count(); ++i) {
                char aNumber[32];
                std::snprintf(aNumber, sizeof aNumber, " %g", DoubleFromKolxNumber(pRow->At(i)));
                sRow += aNumber;
            }
        }
        CHECK(sRow == c.m_pRow);
    }
    // Carriage return with line feed counts as one break, the Unicode line separator as another,
    // and the break at the end adds no empty row.
    CHECK(KolxAdopt(RTSCreateValuesFromText("R1 1 2 3\r\nR1 4 5 6\xE2\x80\xA8R2 7 8 9\r"))->Count() == 3);
}

TEST_CASE("Netlist: what is wrong with it is told")
{
    const struct { const char *m_pNetlist, *m_pError; } aCases[] = {
        { "r1 1 0 5",                                     "unknown identifier" },
        { "P1 1 0 2 5",                                   "number of arguments doesn't match an potentiometer element" },
        { "E1 1 0 2 5",                                   "too few numbers: E1" },
        { "R1 1 1 5",                                     "Nodes are identical" },
        { "E1 1 1 2 0 5",                                 "Control Nodes are identical" },
        { "E1 1 0 2 2 5",                                 "Source Nodes are identical" },
        { "P1 1 0 2 1e3 1.5",                             "Position of Potentiometer must be in [0..1]" },
        { "P1 1 0 2 1 1e3 0.5",                           "all nodes must be unique, no shorts allowed with center tapped potentiometer." },
        { "R1 1e12 0 5",                                  "node number out of range" },
        { "R1 1 0 1e999",                                 "number out of range: R1" },
        { "",                                             "There's no input Uin. Please add one." },
        { "uin 1 0 1\nR1 1 0 5",                          "unknown identifier" },
        { "R1 1 0 5\nR1 1 0 5\nIout 1 0 0",               "There's no input Uin. Please add one." },
        { "Uin 1 0 1\nR1 1 0 5",                          "There's no output Iout. Please add one." },
        { "Uin 1 0 1\nR1 1 2 5\nIout 1 0 0",              "Singular node found: 2\n" },
        { "Uin 1 0 1\nR1 1 3 5\nR2 3 5 5\nR3 5 6 1\nR4 6 0 1\nIout 6 0 0", "Nodes are not consecutive: 2,4" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pNetlist);
        // The message has to match as a whole, including the line feed that ends the one about
        // singular nodes.
        CHECK_THROWS_WITH_AS(CCircuit{ c.m_pNetlist }, c.m_pError, std::logic_error);
    }
}

// Each byte in turn is lost or replaced: a circuit or an error, and finite results or an error
TEST_CASE("Netlist: damaged texts")
{
    const std::string sWhole = kLowPass;
    for (size_t i = 0; i < sWhole.size(); ++i)
        for (const char* pInstead : { "", "0", "9", "e", "-", ";", " ", "\n", "\xC3", "L", "P" }) {
            std::string sDamaged = sWhole;
            // The empty string drops the byte; the others put one character in its place, of which
            // \xC3 alone is not valid UTF-8.
            sDamaged.replace(i, 1, pInstead);
            CAPTURE(sDamaged);
            try {
                // Either the constructor or the analysis may refuse the text. Only
                // std::logic_error is caught, so an exception of another kind fails the test.
                CCircuit circuit(sDamaged.c_str());
                float aSound[64] = { 1.0f };
                const double dResponse = std::abs(ResponseOf(circuit, 1000.0)); // may throw
                CHECK(std::isfinite(dResponse));
                circuit.Matrix().AudioProcess(aSound, 64, 1, true);
            } catch (const std::logic_error&) {
            }
        }
}

TEST_CASE("Circuit over frequency: theory")
{
    const TComplex j(0.0, 1.0);
    // All cases are compared at 1 kHz. There the coil of z has about 125.7 ohms and the capacitor
    // about 159.2, so z is roughly 50 - 33.5j.
    const double w = 2.0 * M_PI * 1000.0;
    const TComplex z = 50.0 + j * (w * 20e-3 - 1.0 / (w * 1e-6)); // a resonant circuit
    // The formulas are the transfer from node 1 to node 2. A potentiometer's position is the share
    // of the track between its first node and the wiper: 0.25 leaves 0.75 of the voltage. Position
    // 0 does not give exactly 1, since the position is held 1e-6 away from the ends. With a centre
    // tap at ground only half the track divides: at 0.25 the wiper is midway between the first end
    // and the tap, yet 0.75 is expected, since the tap is loaded with 1e99 ohms and stays free.
    const struct { const char* m_pElements; TComplex m_Expected; } aCases[] = {
        { "R1 1 2 10e3 0.5\nC1 2 0 100e-9",                 1.0 / (1.0 + j * w * 5e3 * 100e-9) },
        { "R1 1 2 1e3\nL1 2 0 0.2",                         j * w * 0.2 / (1e3 + j * w * 0.2) },
        { "R1 1 2 75\nZ1 2 0 50 20e-3 1e-6",                z / (75.0 + z) },
        { "R1 1 2 75\nZ1 2 0 50 20e-3 0",                   (50.0 + j * w * 20e-3) / (125.0 + j * w * 20e-3) },
        { "P1 1 0 2 1e3 0.25",                              0.75 },
        { "P1 1 0 2 1e3 0",                                 1.0 - 1e-6 },
        { "P1 1 1 2 1e3 0.5\nR1 2 0 250",                   0.5 },                    // both ends at one node
        { "P1 3 0 2 4 1e3 0.75\nR1 1 3 500\nR2 4 0 1e99",   0.25 * 1e3 / 1.5e3 },     // centre tap, wiper in the second half
        { "P1 3 0 2 4 1e3 0.25\nR1 1 3 500\nR2 4 0 1e99",   0.75 * 1e3 / 1.5e3 },
        { "R1 1 3 1e3\nR2 3 2 4.7e3\nO1 0 3 2",             -4.7 },                   // inverting amplifier
        { "O1 1 2 2\nR1 2 0 10",                            1.0 },                    // follower
        { "E1 1 0 2 0 3 0.5\nR1 2 0 10",                    1.5 },
        { "E1 1 2 2 0 3\nR1 2 0 10",                        0.75 },                   // controls itself: v = 3 (1 - v)
        { "G1 1 0 0 2 2e-3\nR1 2 0 1e3",                    2.0 },
        { "R1 1 3 1e3\nF1 3 0 0 2 5\nR2 2 0 1e3",           5.0 },
        { "R1 1 3 1e3\nF1 3 0 3 2 1\nR2 2 0 1e3",           0.5 },                    // sensed and given back at one node
        { "R1 1 3 1e3\nH1 3 0 2 0 5e3\nR2 2 0 1e3",         5.0 },
        { "R1 1 2 1e3\nD1 2 0 1\nR2 2 0 1e3",               0.5 },                    // diodes conduct nothing
        { "R1 1 2 1e3\nL1 2 0 25.330295910584443e-3\nC1 2 0 1e-6", 1.0 },             // in resonance nothing flows through the two
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pElements);
        // The source at node 1 and the probe at node 2 are common to all cases and are put in
        // front. The tolerance is relative, so that a gain of 5 and one of 0.5 are held equally
        // tight.
        CCircuit circuit(("Uin 1 0 1\nIout 0 2 0\n" + std::string(c.m_pElements)).c_str());
        CHECK(std::abs(ResponseOf(circuit, 1000.0) - c.m_Expected) < 1e-5 * std::abs(c.m_Expected));
    }
}

TEST_CASE("Circuit over frequency: a whole equaliser")
{
    CCircuit circuit(kTenBands);
    std::vector<PlotPoint> vUnused;
    std::vector<std::complex<float>> vResponse;
    // 2049 points from 0 to 24000 Hz lie 24000 / 2048, about 11.7 Hz, apart.
    circuit.Matrix().AC_Analysis(vUnused, false, false, 2049, 0.0, 24000.0, &vResponse);
    CHECK(vResponse.size() == 2049);
    for (const std::complex<float>& value : vResponse)
        CHECK(std::abs(value - 1.0f) < 1e-5f);

    // Each amplifier holds both ends of its five tracks at one voltage: what the bands draw from its two inputs follows
    const double aBands[10][3] = { { 2610, 17.19, 1.5e-6 },    { 2610, 9.5129, 0.68e-6 },    { 2260, 4.1638, 0.39e-6 },
                                   { 2260, 2.2523, 0.18e-6 },  { 2260, 1.0238, 0.1e-6 },     { 2210, 0.4487, 0.056e-6 },
                                   { 2210, 0.2339, 0.027e-6 }, { 2150, 0.1313, 0.012e-6 },   { 2370, 0.07039, 0.0056e-6 },
                                   { 2370, 0.0301, 0.0033e-6 } };
    // Includes both ends, 0.0 and 1.0, and the middle, where a band should have no effect.
    const double aPositions[10] = { 0.9, 0.3, 0.01, 1.0, 0.5, 0.0, 0.7, 0.2, 0.99, 0.6 };
    // This counts on the ten potentiometers being the first lines of the netlist: elements 0 to 9
    // are P31 to P16k in order of frequency, as in aBands.
    for (size_t i = 0; i < 10; ++i)
        circuit.Element(i).SetPosition(aPositions[i]);
    // The loop below reads from index 0, so the values of the flat run have to go first.
    vResponse.clear();
    circuit.Matrix().AC_Analysis(vUnused, false, true, 301, 20.0, 20000.0, &vResponse);
    for (int k = 0; k < 301; ++k) {
        // The same logarithmic steps as the analysis: k = 0 is 20 Hz, k = 100 is 200 Hz and k =
        // 300 is 20 kHz.
        const double w = 2.0 * M_PI * 20.0 * std::pow(1000.0, k / 300.0);
        TComplex aDrawn[2][2];
        for (int i = 0; i < 10; ++i) {
            // a and b are the two parts of the track on either side of the wiper. Position 0.9
            // gives 45 and 5 kilohm. The clamp keeps both above zero, so the divisions below hold
            // at the ends too.
            const double p = std::clamp(aPositions[i], 1e-6, 1.0 - 1e-6), a = 50e3 * p, b = 50e3 * (1.0 - p);
            const TComplex z(aBands[i][0], w * aBands[i][1] - 1.0 / (w * aBands[i][2]));
            // With both ends at 1 volt, a and b feed the wiper in parallel and z leads from there
            // to ground. The drop over a and b is their share of this divider; divided by a or by
            // b it is the current drawn from that end.
            const TComplex drop = 1.0 / (1.0 + z * (1.0 / a + 1.0 / b)); // from the track's ends to the wiper
            // The bands alternate between the amplifiers, so the lowest bit of i picks the bank:
            // 31, 125, 500 Hz and so on belong to the first.
            aDrawn[i & 1][0] += drop / a;
            aDrawn[i & 1][1] += drop / b;
        }
        // Current drawn at the plus input lowers the voltage behind Rin, hence the divisor;
        // current drawn at the minus input has to come through Ra and raises the output, hence the
        // numerator. In the middle a equals b, both are the same and the gain is 1.
        TComplex expected = 1.0;
        for (const auto& drawn : aDrawn)
            expected *= (1.0 + 10.5e3 * drawn[1]) / (1.0 + 10.5e3 * drawn[0]);
        CHECK(std::abs(TComplex(vResponse[size_t(k)]) - expected) < 1e-5 * std::abs(expected));
    }
}

TEST_CASE("Circuit over frequency: points, cancelling, errors")
{
    CCircuit circuit(kLowPass);
    RTSAdmittanceMatrix& matrix = circuit.Matrix();
    std::vector<PlotPoint> vPoints;
    CHECK(matrix.AC_Analysis(vPoints, false, true, 4, 20.0, 20000.0, nullptr) == 0);
    CHECK(matrix.AC_Analysis(vPoints, false, false, 1025, 0.0, 22050.0, nullptr) == 0);
    CHECK(matrix.AC_Analysis(vPoints, false, false, 0, 0.0, 22050.0, nullptr) == 0);
    // Points are appended to what the vector holds: four logarithmic ones, then 1025 linear ones,
    // while asking for none adds none and is no error.
    CHECK(vPoints.size() == 4 + 1025);
    CHECK(vPoints[2].x == doctest::Approx(2000.0));
    // The linear sweep begins at 0 Hz, but its first point is put at 1e-6. The next is 22050 /
    // 1024 = 21.533203125.
    CHECK(vPoints[4].x == double(1e-6f));
    CHECK(vPoints[5].x == doctest::Approx(21.533203125));
    CHECK(vPoints[2].values.size() == 3); // two nodes, the input's current
    // The input's current has to equal the voltage across R1 divided by its 5 kilohm.
    CHECK(std::abs(vPoints[2].values[2]) ==
          doctest::Approx(std::abs(vPoints[2].values[0] - vPoints[2].values[1]) / 5e3));
    // A logarithmic axis has no place for 0 Hz.
    CHECK_THROWS_AS(matrix.AC_Analysis(vPoints, false, true, 4, 0.0, 20000.0, nullptr), std::logic_error);

    // CancelAnalysis answers whether a request was already pending. The request waits for the next
    // analysis, which gives up with -1 and uses it up, so the one after that runs through.
    CHECK_FALSE(matrix.CancelAnalysis());
    CHECK(matrix.CancelAnalysis());
    CHECK(matrix.AC_Analysis(vPoints, false, false, 5, 0.0, 22050.0, nullptr) == -1);
    CHECK(matrix.AC_Analysis(vPoints, false, false, 5, 0.0, 22050.0, nullptr) == 0);

    // Nothing holds the potential of nodes 2 and 3
    CCircuit singular("Uin 1 0 1\nR1 1 0 5\nC1 2 3 1e-6\nR2 2 3 5\nIout 2 0 0");
    // The circuit itself is built without an error; only the analysis has to find that it cannot
    // be solved.
    CHECK_THROWS_AS(singular.Matrix().AC_Analysis(vPoints, false, false, 5, 0.0, 22050.0, nullptr), std::logic_error);
}

TEST_CASE("Circuit in time: step responses")
{
    // Series resonance: critically damped at 2 sqrt(L / C) = 200 ohms
    CCircuit circuits[] = { CCircuit(kLowPass),
                            CCircuit("Uin 1 0 1\nR1 1 2 200\nL1 2 3 10e-3\nC1 3 0 1e-6\nIout 3 0 0\nR2 2 0 1e9") };
    const auto lowPass = [](double t) { return 1.0 - std::exp(-t / 5e-4); };
    // With 10 mH and 1 uF the resonance is at 1 / sqrt(L * C) = 1e4 radians per second, the factor
    // of t here.
    const auto resonance = [](double t) { return 1.0 - std::exp(-t * 1e4) * (1.0 + t * 1e4); };
    for (int i = 0; i < 2; ++i) {
        std::vector<PlotPoint> vPoints;
        circuits[i].Matrix().Tr_Analysis(vPoints, false, 64, false);
        // The tolerance is relative and allows about three points more or less than 32001.
        CHECK(vPoints.size() == doctest::Approx(500 * 64 + 1).epsilon(1e-4));
        // Node n is at index n - 1, so the output is index 1 in the low-pass (node 2) and index 2
        // in the resonant circuit (node 3).
        for (const PlotPoint& point : vPoints)
            CHECK(std::abs(point.values[size_t(1 + i)].real() - (i ? resonance(point.x) : lowPass(point.x))) < 2e-3);
    }
}

TEST_CASE("Circuit in time: sound")
{
    const std::vector<float> vNoise = Noise(500);
    for (const char* pNetlist :
         { kLowPass, "Uin 1 0 1\nR1 1 2 400\nL1 2 3 10e-3\nC1 3 0 1e-6\nIout 3 0 0\nR2 2 0 1e6" }) {
        CAPTURE(pNetlist);
        CCircuit circuit(pNetlist);
        RTSAdmittanceMatrix& matrix = circuit.Matrix();
        std::vector<float> vReduced = vNoise, vFull = vNoise;
        // Both ways of calculating get the same noise. The state has to carry over from the first
        // 200 samples to the other 300, or the two results would differ at the seam.
        matrix.AudioProcess(vReduced.data(), 200, 8, true); // in pieces
        matrix.AudioProcess(vReduced.data() + 200, 300, 8, true);
        // No samples are processed here. The call only changes the step size, so that the run with
        // 8 steps does not go on from where vReduced ended.
        matrix.AudioProcess(vFull.data(), 0, 7, false); // another step size: from rest
        matrix.AudioProcess(vFull.data(), 500, 8, false);
        CHECK(Peak(vFull) > 0.05f);
        CHECK(Difference(vReduced, vFull) < 1e-5f);

        std::vector<float> vSilence(500), vNothing = vNoise;
        matrix.Reset();
        matrix.AudioProcess(vSilence.data(), 500, 8, true);
        // Exactly zero: after Reset no trace of the noise may remain in the circuit's state.
        CHECK(Peak(vSilence) == 0.0f);
        // With 0 steps per sample the noise has to be overwritten with silence, not left as it
        // was.
        matrix.AudioProcess(vNothing.data(), 500, 0, true);
        CHECK(Peak(vNothing) == 0.0f);
    }

    // The step as above, now as sound, and a turned resistor
    CCircuit circuit(kLowPass);
    // Index 0 is R1 although Uin stands before it in the netlist, so the index is not a line
    // number. An index that does not exist answers 0.
    CHECK(circuit.Matrix().PositionForIdx(0) == 0.5);
    CHECK(circuit.Matrix().PositionForIdx(-1) == 0.0);
    for (double dPosition : { 0.5, 1.0 }) {
        circuit.Matrix().SetPositionForIdx(dPosition, 0);
        std::vector<float> vStep(100, 1.0f);
        circuit.Matrix().AudioProcess(vStep.data(), 100, 16, true);
        // After 100 samples, 2.27 ms, position 0.5 has reached 0.989 and position 1.0, with twice
        // the time constant, 0.896. The second value only comes out if the capacitor starts empty
        // again after the resistor was turned.
        CHECK(vStep[99] == doctest::Approx(1.0 - std::exp(-100.0 / 44100.0 / (dPosition * 1e-3))).epsilon(3e-3));
    }
}
