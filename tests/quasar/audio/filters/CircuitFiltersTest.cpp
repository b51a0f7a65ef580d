/*
 * Runs each circuit filter beside a plain double-precision model of the same circuit and compares
 * their outputs. CheckCircuit picks the knobs, feeds both with the same two sines and takes the
 * error's energy relative to the model's. The subcases only say which model belongs to which
 * filter and how many modes it has.
 */
#include "Circuits.h"
#include "quasar/audio/filters/CircuitFilters.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

template <typename TFilter, typename TCircuit, typename... TArgs> static void CheckCircuit(int iModes, TArgs... args)
{
    for (int i = 0; i < 36; ++i) {
        const double dNote = 30.0 + 2.5 * i, dRate = i % 2 ? 96000.0 : 88200.0;
        // 7 and 5 share no factor, so the 36 runs meet every pair of resonance (0 to 0.9) and
        // drive (1 to 13).
        const TKnobs k{ std::tan(M_PI * 440.0 * std::pow(2.0, (dNote - 69.0) / 12.0) / dRate), 0.15 * (i % 7),
                        1.0 + 3.0 * (i % 5), dRate, i % iModes };
        CAPTURE(i);
        TFilter filter;
        filter.setSampleRate(float(dRate));
        filter.setMode(unsigned(k.m_iMode));
        filter.setCutoff(float(dNote));
        filter.setResonance(float(k.m_dResonance));
        filter.setDrive(float(k.m_dDrive));
        filter.clearHistory();
        TCircuit circuit(k, args...);
        double dError = 0.0, dSum = 0.0;
        for (int b = 0; b < 50; ++b) {
            float af[64];
            double ad[64];
            for (int j = 0; j < 64; ++j) {
                const double t = 64 * b + j;
                af[j] = float(0.5 * std::sin(0.02 * t) + std::sin(0.11 * t));
                // The model has to read af[j] here, as process() overwrites the block.
                ad[j] = circuit.Process(double(af[j]));
            }
            filter.process(af, 64);
            for (int j = 0; j < 64; ++j) {
                dError += std::pow(ad[j] - double(af[j]), 2);
                dSum += ad[j] * ad[j];
            }
        }
        CHECK(std::sqrt(dError / dSum) < 1e-3);
    }
}

TEST_CASE("Circuit filters: each solves its circuit, whatever the knobs say")
{
    SUBCASE("OTA") { CheckCircuit<OTATFilter, OtaCircuit>(1); }
    SUBCASE("ladder") { CheckCircuit<MoogTFilter, LadderCircuit>(1); }
    SUBCASE("MS-20") { CheckCircuit<MS20TFilter, Ms20Circuit>(3); }
    SUBCASE("smooth") { CheckCircuit<SVFTFilter, StateVariableCircuit>(3, false); }
    SUBCASE("Bee") { CheckCircuit<BeeFilter, StateVariableCircuit>(3, true); }
}
