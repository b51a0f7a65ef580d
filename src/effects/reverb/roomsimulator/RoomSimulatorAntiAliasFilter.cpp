/*
 * Builds the FIR filter from a circuit: a netlist is written as text, analysed at evenly spaced
 * frequencies up to half the sample rate, and the complex result is turned into an impulse
 * response. All of this happens once, in the constructor, and one response serves all channels.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorAntiAliasFilter.h"
#include "dsp/filters/ImpulseResponse.h"
#include "effects/analog/circuit/Circuit.h"
#include <string>

inline namespace vxdsp {

// The filter has 2 << order taps: 64 at 48 kHz, 128 at 96 kHz and 256 at 192 kHz, which is 1.33 ms
// each time.
static long OrderForFs(float fFs) { return fFs <= 60000.0f ? 5 : fFs <= 150000.0f ? 6 : 7; }

static std::string Netlist(bool bOutputStage)
{
    // The source of 2 makes up for the divider at the end of the output stage: Ra and Rb are 6800
    // together, as much as Rc, which halves the level at low frequencies.
    std::string s = bOutputStage ? "Uin 1 0 2\n" : "Uin 1 0 1\n";
    // Four equal stages: node n is the input, n + 4 the end of the shunt, n + 5 the output
    for (int n = 1; n <= 16; n += 5) {
        const auto node = [n](int i) { return ' ' + std::to_string(n + i); };
        const std::string sStage = std::to_string(n);
        s += "R1" + sStage + node(0) + node(1) + " 6800\n";
        s += "R2" + sStage + node(1) + node(2) + " 6800\n";
        s += "R3" + sStage + node(2) + node(3) + " 6800\n";
        s += "O" + sStage + node(3) + node(5) + node(5) + "\n";
        s += "C1" + sStage + node(5) + node(2) + " 10e-9\n";
        s += "C2" + sStage + node(1) + node(4) + " 4.7e-9\n";
        s += "C3" + sStage + node(3) + node(4) + " 470e-12\n";
        s += "C4" + sStage + node(4) + " 0 6.8e-9\n";
    }
    return s + (bOutputStage ? "Ra 21 22 1\n"
                               "Rb 22 23 6799\n"
                               "Rc 23 0 6800\n"
                               "Rd 23 24 6800\n"
                               "Ca 24 0 680e-12\n"
                               "Oa 24 25 25\n"
                               "Cb 23 25 15e-9\n"
                               "Re 25 26 350\n"
                               "Cc 26 0 0.1e-6\n"
                               "Iout 26 0 0"
                             : "Iout 21 0 0");
}

RoomSimulatorAntiAliasFilter::RoomSimulatorAntiAliasFilter(CProcData& procData, long lChannels, bool bOutputStage)
    : CFIRFilter(procData, kOneForAll, lChannels, lChannels, 2L << OrderForFs(procData.m_fFs))
{
    const long lOrder = OrderForFs(procData.m_fFs), lTaps = 2L << lOrder;
    std::vector<PlotPoint> vUnused;
    std::vector<std::complex<float>> vSpectrum;
    // Half the taps plus one gives a point at both ends: with 64 taps at 48 kHz, 33 points from 0
    // to 24000 Hz in steps of 750 Hz.
    CCircuit(Netlist(bOutputStage).c_str())
        .Matrix()
        .AC_Analysis(vUnused, false, false, int(lTaps / 2 + 1), 0.0, 0.5 * double(procData.m_fFs), &vSpectrum);
    CImpulseResponse response(procData.m_fFs, lOrder);
    response.SetComplexSpectrum(vSpectrum, CImpulseResponse::eDelayed, 8);
    SetAutoScaleMode(kNone);
    SetRelWindowWidth(0.0f);
    SetIR(0, 0, lTaps, 0, response.GetIRData(), 1.0f);
}
}
