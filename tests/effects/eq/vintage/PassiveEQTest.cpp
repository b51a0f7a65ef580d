/*
 * Holds the passive equalizer and the saturation effect to what can be computed or measured
 * independently. The main test sets the same controls on the effect and on a circuit built from
 * the model's netlist, then compares the effect's impulse response with the circuit's AC analysis.
 * ImpulseResponse() resets the effect and plays through Play(), which works in place and keeps the
 * state, so tests of changes during playback call Play() directly. Levels are compared with the
 * output stage off, because an impulse response describes a linear system only.
 */
#include "Sound.h"
#include "effects/analog/circuit/Circuit.h"
#include "effects/eq/vintage/SaturationFX.h"
#include "effects/eq/vintage/VintageCircuits.h"
#include <doctest/doctest.h>

using FX = CPassiveEQFX;

// The range has to be a multiple of 64 frames, or the last block would run past uTo. Positions
// continue from uFrom, so two calls with adjoining ranges are one uninterrupted sound to the
// effect. A CSaturationFX can be passed as well, since it converts to FX&.
static void Play(FX& fx, std::vector<float>& v, size_t uFrom, size_t uTo)
{
    for (size_t i = uFrom; i < uTo; i += 64) {
        float* p = &v[i];
        TProcessInfo info(long(i), 64, &p, &p, nullptr);
        fx.Process(&info);
    }
}

static std::vector<float> ImpulseResponse(FX& fx, size_t uFrames = 16384)
{
    fx.Reset();
    std::vector<float> v(uFrames);
    v[0] = 1.0f;
    Play(fx, v, 0, uFrames);
    return v;
}

static double Decibels(std::complex<double> h) { return 20.0 * std::log10(std::abs(h)); }

TEST_CASE("Passive EQ: sounds as its circuit computes, up to 20 kHz")
{
    // The controls are pairs of index and value, and what a case leaves out stays at the model's
    // preset. The tolerance is in dB and can be widened for a single case, as for the lowest
    // graphic band.
    const struct { char m_aWhat[40]; TPassiveModel const& m_Model; std::vector<std::pair<int, float>> m_vControls; double m_dTolerance = 0.1; } aCases[] = {
        { "graphic, some bands",  kGraphicEQ, { { 1, 0.8f }, { 5, 0.2f }, { 9, 1.0f } } },
        { "graphic, lowest band", kGraphicEQ, { { 0, 0.0f } }, 0.22 }, // it rings for longer than the response lasts
        { "tube, boost and cut",  kTubeEQ,    { { TubeEQ::kLowBoost, 8 }, { TubeEQ::kLowAttenuation, 6 }, { TubeEQ::kHighBoost, 0.8f }, { TubeEQ::kHighBoostHz, 12000 } } },
        { "tube, the middle",     kTubeEQ,    { { TubeEQ::kLowPeak, 1 }, { TubeEQ::kDip, 7 }, { TubeEQ::kDipHz, 1000 }, { TubeEQ::kHighPeak, 1 } } },
        { "console, all of it",   kConsoleEQ, { { ConsoleEQ::kHighGain, 0.8f }, { ConsoleEQ::kMidGain, -0.8f }, { ConsoleEQ::kMidKHz, 3.2f }, { ConsoleEQ::kLowGain, 0.8f }, { ConsoleEQ::kLowOn, 1 }, { ConsoleEQ::kLowCutHz, 80 }, { ConsoleEQ::kLowCutOn, 1 } } },
    };
    for (const auto& c : aCases)
        for (float fFs : { 44100.0f, 96000.0f })
            for (float fLinear : { 0.0f, 1.0f }) {
                CAPTURE(c.m_aWhat);
                CAPTURE(fFs);
                CAPTURE(fLinear);
                FX fx(fFs, 512, 1, 1, false, &c.m_Model);
                float aControls[TPassiveModel::kMaxControls];
                // The circuit gets a complete set of controls, starting from the presets. This
                // matches the effect only as long as a new FX starts from the same presets.
                std::copy_n(c.m_Model.m_aPresets, TPassiveModel::kMaxControls, aControls);
                for (auto [iControl, fValue] : c.m_vControls) {
                    // Each value goes to both sides, the array for the circuit and the effect
                    // itself, whose model controls are numbered from kModel on.
                    aControls[iControl] = fValue;
                    fx.Coefficients(FX::kModel + iControl, fValue);
                }
                fx.Coefficients(FX::kPhase, fLinear);
                fx.Coefficients(FX::kOutputMode, COutputDrive::kOff);
                const std::vector<float> v = ImpulseResponse(fx);

                CCircuit circuit(c.m_Model.m_pNetlist);
                c.m_Model.m_pfnSet(circuit, aControls);
                double dWorst = 0.0;
                // Steps of 6 percent are about a semitone. At 44100 Hz the sweep ends at 0.45 *
                // 44100 = 19845 Hz, a little below half the sample rate; at 96000 Hz the limit of
                // 20000 Hz applies.
                for (double dHz = 20.0; dHz < std::min(20000.0, 0.45 * double(fFs)); dHz *= 1.06) {
                    std::vector<PlotPoint> vUnused;
                    std::vector<std::complex<float>> vExpected;
                    // Start and end are the same frequency, so the one result is in vExpected[0].
                    circuit.Matrix().AC_Analysis(vUnused, false, false, 1, dHz, dHz, &vExpected);
                    KeepLargest(dWorst, Decibels(ResponseAt(v, dHz / fFs)) - Decibels(vExpected[0]));
                }
                CHECK(dWorst < c.m_dTolerance);
            }
}

TEST_CASE("Passive EQ: an editor's curve is what is heard")
{
    FX fx(48000.0f, 512, 1, 1, true, &kGraphicEQ);
    fx.Coefficients(FX::kModel + 5, 1.0f);
    fx.Coefficients(FX::kOutputMode, COutputDrive::kOff);
    const std::vector<float> v = ImpulseResponse(fx);
    float aCurve[30];
    // The last argument moves the whole curve by -3 dB, which the check adds back. Point i lies at
    // 20 * 10^(i / 10) Hz: point 10 at 200 Hz, point 29 at about 15.9 kHz.
    fx.GetGraphData(aCurve, 30, -3.0f);
    for (int i = 0; i < 30; ++i)
        CHECK(std::abs(aCurve[i] + 3.0 - Decibels(ResponseAt(v, 20.0 * std::pow(10.0, 0.1 * i) / 48000.0))) < 0.05);
}

TEST_CASE("Passive EQ: detune moves all bands, the switch makes it flat, and latency is as reported")
{
    FX fx(48000.0f, 512, 1, 1, false, &kGraphicEQ);
    fx.Coefficients(FX::kModel + 5, 1.0f); // 1 kHz
    fx.Coefficients(FX::kOutputMode, COutputDrive::kOff);
    const double dPlain = Decibels(ResponseAt(ImpulseResponse(fx), 1000.0 / 48000.0));
    // 1200 cents are an octave, so the boost measured at 1 kHz has to turn up unchanged at 2 kHz.
    fx.Coefficients(FX::kDetune, 1200.0f);
    CHECK(Decibels(ResponseAt(ImpulseResponse(fx), 2000.0 / 48000.0)) == doctest::Approx(dPlain).epsilon(0.002));
    // The band keeps its gain and detune here, so 0 dB at 2 kHz can come only from the switch.
    fx.Coefficients(FX::kEQOn, 0.0f);
    CHECK(std::abs(Decibels(ResponseAt(ImpulseResponse(fx), 2000.0 / 48000.0))) < 0.01);

    for (float fPhase : { 0.0f, 1.0f })
        for (float fOn : { 0.0f, 1.0f })
            for (float fMode : { 0.0f, 1.0f, 2.0f, 3.0f }) {
                CAPTURE(fPhase);
                CAPTURE(fOn);
                CAPTURE(fMode);
                // No band is touched, so the impulse stays a single clear peak, and its position
                // is the delay. The search is for the largest signed value: an output with
                // reversed polarity would fail too.
                FX flat(48000.0f, 512, 1, 1, false, &kGraphicEQ);
                flat.Coefficients(FX::kPhase, fPhase);
                flat.Coefficients(FX::kEQOn, fOn);
                flat.Coefficients(FX::kOutputMode, fMode);
                const std::vector<float> v = ImpulseResponse(flat);
                const auto loudest = std::max_element(v.begin(), v.end());
                CHECK(loudest - v.begin() == flat.GetDelay());
            }
}

TEST_CASE("Passive EQ: nothing that is turned while it plays clicks")
{
    const std::vector<float> vSine = Sine(48000, 100.0f, 0.1f);
    for (long lParameter : { long(FX::kPhase), long(FX::kDetune), long(FX::kDrive), long(FX::kEQOn),
                             long(FX::kOutputVolume), long(FX::kOutputMode), FX::kModel + 1L }) {
        CAPTURE(lParameter);
        FX fx(48000.0f, 512, 1, 1, false, &kGraphicEQ);
        // The mode itself is tested from off to 1. The other parameters start with the silky
        // output stage running, so that a change of drive has something to act on.
        fx.Coefficients(FX::kOutputMode, lParameter == FX::kOutputMode ? COutputDrive::kOff : COutputDrive::kSilky);
        fx.Reset();
        std::vector<float> v = vSine;
        Play(fx, v, 0, 24000);
        // Most parameters go to 1; the switch has to go to 0 to change anything, and the detune
        // moves by 400 cents, a major third.
        fx.Coefficients(lParameter, lParameter == FX::kEQOn ? 0.0f : lParameter == FX::kDetune ? 400.0f : 1.0f);
        Play(fx, v, 24000, 48000);
        // The sine itself bends by 0.1 (2 pi 100 / 48000)^2 = 1.7e-5
        CHECK(LargestBend(v, 20000) < 2e-4f);
    }
}

TEST_CASE("Saturation: colours loud sounds with the drive, and lets everything through when another type is chosen")
{
    // Returns the second and third partials together, relative to the first. The first half second
    // is left out as settling time, and the 24000 frames after it hold 500 whole periods of 1 kHz,
    // so the partials do not leak into each other.
    const auto overtones = [](float fDrive, float fMode) {
        CSaturationFX fx(48000.0f, 1, 512);
        fx.SetDriveMode(fMode);
        fx.SetDrive(fDrive);
        fx.Reset();
        std::vector<float> v = Sine(48000, 1000.0f, 0.5f);
        Play(fx, v, 0, 48000);
        const double dFirst = std::abs(Partial(&v[24000], 24000, 1.0 / 48.0));
        // Also keeps the division below from blowing up a ratio when hardly any sound comes
        // through.
        CHECK(dFirst > 0.3);
        return std::hypot(std::abs(Partial(&v[24000], 24000, 2.0 / 48.0)),
                          std::abs(Partial(&v[24000], 24000, 3.0 / 48.0))) /
               dFirst;
    };
    for (float fMode : { 0.0f, 1.0f, 2.0f }) {
        CAPTURE(fMode);
        CHECK(overtones(1.0f, fMode) > 2.0 * overtones(0.2f, fMode));
        CHECK(overtones(1.0f, fMode) < 0.3);
    }

    CSaturationFX fx(48000.0f, 1, 512);
    fx.SetType(1.0f);
    const std::vector<float> vNoise = Noise(4800);
    std::vector<float> v = vNoise;
    Play(fx, v, 0, 4800);
    // Compared bit for bit, so neither a delay nor a gain that is off by a rounding error would
    // pass.
    CHECK(v == vNoise);
}

TEST_CASE("Passive EQ: a new output mode sounds as if it had always been there")
{
    for (bool bEQ : { false, true })
        for (float fMode : { 1.0f, 2.0f }) {
            CAPTURE(fMode);
            FX fresh(48000.0f, 512, 1, 1, false, bEQ ? &kGraphicEQ : nullptr),
                changed(48000.0f, 512, 1, 1, false, bEQ ? &kGraphicEQ : nullptr);
            changed.Coefficients(FX::kOutputMode, 0.0f);
            // The outputs of this run and the next are dropped. They take the effect through mode
            // 0 and then through the change, so that anything left over from the old mode would
            // show in the third run.
            ImpulseResponse(changed);
            changed.Coefficients(FX::kOutputMode, fMode);
            ImpulseResponse(changed);
            fresh.Coefficients(FX::kOutputMode, fMode);
            // Set on one side only, so the comparison also needs the other effect to play as with
            // phase 0.
            fresh.Coefficients(FX::kPhase, 0.0f);
            CHECK(Difference(ImpulseResponse(changed), ImpulseResponse(fresh)) < 1e-4f);
        }
}
