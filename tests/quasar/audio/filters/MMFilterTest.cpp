/*
 * Tests MMFilter from outside through its settings: frequency responses, level and spectrum of the
 * effects, agreement with a circuit model, processing in groups, and behaviour while knobs or
 * types change. TSettings bundles a type with its knob values, Process() hands them to a filter
 * for one block of 64, and Response() and PartAt() build on that with a fresh filter per
 * measurement. The tests of transitions and of broken input judge only steps, peaks and finite
 * output, so they need no prototype per type.
 */
#include "Circuits.h"
#include "FilterResponse.h"
#include "quasar/audio/filters/MMFilter.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <functional>
#include <memory>
#include <string>
#include <utility>

using namespace QuasarAudioLib2;
using TComplex = std::complex<double>;

// The knob spans notes 12 to 132: 0.4 is note 60 or 262 Hz, 0.475 is note 69 or 440 Hz.
static double CutoffHz(double c) { return NoteHz(12.0 + 120.0 * c); }

// Keeps the knobs beside the settings, because process() takes them as separate values. The
// version stays as the base leaves it unless a test sets it.
struct TSettings : TMMFilterSettings
{
    TSettings(int iType, float fCutoff, float fResonance = 0.0f, float fDrive = 0.0f)
        : m_cutoff(fCutoff), m_resonance(fResonance), m_drive(fDrive)
    {
        // m_type belongs to the base, so the initialiser list can't set it.
        m_type = iType;
    }
    float m_cutoff, m_resonance, m_drive;
};

static void Process(MMFilter& filter, const TSettings& s, float* pLeft, float* pRight)
{
    filter.process(s, s.m_cutoff, s.m_resonance, s.m_drive, pLeft, pRight);
}

static double Response(const TSettings& s, double dFs, double dFreq, float fLevel = 0.001f)
{
    // A new filter each time, so no state of an earlier measurement gets in.
    MMFilter filter{ float(dFs) };
    return ResponseAt(
        dFs, dFreq, [&](float* p) { Process(filter, s, p, nullptr); }, fLevel);
}

// Small signals without resonance: circuits are linear there, with poles and zeros of their prototypes
TEST_CASE("Multimode filter: the pass filters' responses at several rates and cutoffs")
{
    const auto pole = [](int n, TComplex s) { return std::pow(1.0 / (1.0 + s), n); };
    const auto steep = [](TComplex s) {
        TComplex h = 1.0;
        // Five pairs of poles: 10 * 6 = 60 dB per octave. At the cutoff the dampings multiply to
        // 4, which is -12 dB.
        for (const double d : { 1.0, 2.0, 1.0, M_SQRT2, M_SQRT2 })
            h /= s * s + d * s + 1.0;
        return h;
    };
    // The bias of the gritty one: its band and low outputs pass saturations that are at -0.5 already
    constexpr double kBee = 0.9273;
    // A double pole at 0.9273 of the cutoff: a damping of 2 with both saturations at kBee.
    const auto bee = [](TComplex s) { return 1.0 / (s * s + 2.0 * kBee * s + kBee * kBee); };
    const struct
    {
        int m_iType;
        std::string m_Name;
        // Constant gain on top of the prototype. The circuits' own scaling shows here, such as
        // 0.9333 for the edgy ones, times 1.5 or 3 in their band-passes.
        double m_dLevel;
        std::function<TComplex(TComplex)> m_Prototype; // s in units of the cutoff
    } aCases[] = {
        { 0, "LP 12dB Smooth", 0.9086, [&](TComplex s) { return pole(2, s); } },
        { 1, "LP 12dB Edgy", 0.9333, [&](TComplex s) { return pole(2, s); } },
        { 2, "LP 12dB Rich", 1.0, [&](TComplex s) { return pole(2, s); } },
        { 3, "LP 12dB Sharp", 1.095, [&](TComplex s) { return pole(2, s); } },
        { 5, "LP 12dB Gritty", 1.0, [&](TComplex s) { return kBee * kBee * bee(s); } },
        { 6, "LP 24dB Edgy", 0.9333, [&](TComplex s) { return pole(4, s); } },
        { 7, "LP 24dB Rich", 1.0, [&](TComplex s) { return pole(4, s); } },
        { 8, "LP 60dB Smooth", 1.0, [&](TComplex s) { return steep(s); } },
        { 9, "BP 6dB Smooth", 0.9086, [&](TComplex s) { return s * pole(2, s); } },
        { 10, "BP 6dB Edgy", 1.4, [&](TComplex s) { return s * pole(2, s); } },
        { 11, "BP 6dB Rich", 1.5, [&](TComplex s) { return s * pole(2, s); } },
        { 12, "BP 6dB Sharp", 1.095, [&](TComplex s) { return s * pole(2, s); } },
        { 14, "BP 6dB Gritty", 1.0, [&](TComplex s) { return kBee * s * bee(s); } },
        { 15, "BP 12dB Edgy", 2.8, [&](TComplex s) { return s * s * pole(4, s); } },
        { 16, "BP 12dB Rich", 3.0, [&](TComplex s) { return s * s * pole(4, s); } },
        { 17, "HP 12dB Smooth", 0.9086, [&](TComplex s) { return s * s * pole(2, s); } },
        { 18, "HP 12dB Edgy", 0.9333, [&](TComplex s) { return s * s * pole(2, s); } },
        { 19, "HP 12dB Rich", 1.0, [&](TComplex s) { return s * s * pole(2, s); } },
        { 20, "HP 6dB Sharp", 1.095, [&](TComplex s) { return s * pole(1, s); } },
        { 22, "HP 12dB Gritty", 1.0, [&](TComplex s) { return s * s * bee(s); } },
        { 23, "HP 24dB Edgy", 0.9333, [&](TComplex s) { return std::pow(s, 4) * pole(4, s); } },
        { 24, "HP 24dB Rich", 1.0, [&](TComplex s) { return std::pow(s, 4) * pole(4, s); } },
        { 25, "HP 60dB Smooth", 1.0, [&](TComplex s) { return std::pow(s, 10) * steep(s); } },
    };
    for (const auto& c : aCases)
        for (const double dFs : { 44100.0, 96000.0 })
            for (const float fCutoff : { 0.4f, 0.8f }) { // 262 and 4186 Hz
                const double f0 = CutoffHz(double(fCutoff));
                for (const double dRatio : { 0.5, 1.0, 2.0 }) {
                    CAPTURE(c.m_Name);
                    CAPTURE(dFs);
                    CAPTURE(f0);
                    CAPTURE(dRatio);
                    // At twice the rate: the signal and the image that its repeated samples make
                    const double f = f0 * dRatio, dAngle = M_PI * f / (2.0 * dFs);
                    // Scaled so that s = i at the cutoff.
                    const double dScale = 1.0 / std::tan(M_PI * f0 / (2.0 * dFs));
                    // Repeating each sample weights signal and image by the cosine and sine of the
                    // angle, and averaging pairs on the way out does so again, hence the squares.
                    // At 8372 Hz and a rate of 44100 the signal has a weight of 0.914 and the
                    // image one of 0.086.
                    const TComplex h =
                        std::pow(std::cos(dAngle), 2) * c.m_Prototype(TComplex(0.0, dScale * std::tan(dAngle))) +
                        std::pow(std::sin(dAngle), 2) *
                            c.m_Prototype(TComplex(0.0, dScale * std::tan(dAngle + 0.5 * M_PI)));
                    const double dGot = ToDb(Response(TSettings(c.m_iType, fCutoff), dFs, f));
                    CHECK(std::abs(dGot - ToDb(c.m_dLevel * std::abs(h))) < 0.4);
                }
            }
}

TEST_CASE("Multimode filter: clean filters, peaks, notches and combs at their cutoff")
{
    const struct
    {
        std::string m_What;
        TSettings m_Settings;
        // Frequency as a multiple of the cutoff, the level wanted there and how far off it may be,
        // both in dB.
        double m_dRatio, m_dDb, m_dTolerance;
    } aCases[] = {
        { "LP 12dB Clean", TSettings(4, 0.5f), 1.0, 0.0, 0.1 },
        { "LP 12dB Clean", TSettings(4, 0.5f), 8.0, -36.1, 0.5 },
        { "LP 12dB Clean, resonant", TSettings(4, 0.5f, 0.5f), 1.0, 12.04, 0.1 },
        { "HP 12dB Clean", TSettings(21, 0.5f), 0.125, -36.0, 0.5 },
        { "HP 12dB Clean", TSettings(21, 0.5f), 4.0, 0.5, 0.6 },
        { "BP 6dB Clean", TSettings(13, 0.5f), 1.0, 1.0, 0.1 },
        { "BP 6dB Clean, narrower than the rest", TSettings(13, 0.5f), 4.0, -15.0, 1.5 },
        { "Formant", TSettings(32, 0.5f, 0.75f), 1.0, 3.52, 0.1 },
        { "Formant, outside", TSettings(32, 0.5f, 0.75f), 2.0, -14.0, 3.0 },
        { "Peaking up", TSettings(35, 0.5f, 0.75f, 0.5f), 1.0, 12.0, 0.2 },
        { "Peaking down", TSettings(35, 0.5f, 0.25f, 0.5f), 1.0, -12.0, 0.2 },
        { "Peaking, far away", TSettings(35, 0.5f, 0.75f, 0.0f), 4.0, 0.0, 0.2 },
        { "Notch, far away", TSettings(34, 0.5f, 0.1f), 4.0, 0.0, 1.0 },
        { "Comb Pos: a peak of 1 / (1 - 0.99 r)", TSettings(29, 0.4f, 0.5f), 3.0, 5.93, 0.3 },
        { "Comb Pos: between peaks", TSettings(29, 0.4f, 0.5f), 2.5, -3.49, 0.3 },
        { "Comb Neg: peaks between", TSettings(28, 0.4f, 0.5f), 2.5, 5.93, 0.3 },
        { "Comb Neg: at the cutoff", TSettings(28, 0.4f, 0.5f), 3.0, -3.49, 0.3 },
        { "Comb PM: open in the middle", TSettings(27, 0.4f, 0.5f), 2.3, 0.0, 0.3 },
        { "Comb PM: positive above", TSettings(27, 0.4f, 0.65f), 2.0, 24.0, 0.5 },
        { "Comb PM: negative below", TSettings(27, 0.4f, 0.35f), 2.5, 24.0, 0.5 },
    };
    // Where the numbers come from: at r = 0.5 a comb's loop gain is 0.495, so a peak has 1 / 0.505
    // or 5.93 dB and the middle between two 1 / 1.495 or -3.49 dB. The clean low-pass is three
    // octaves above its cutoff at a ratio of 8, and 12 dB for each make about -36 dB.
    for (const auto& c : aCases)
        for (const double dFs : { 44100.0, 96000.0 }) {
            CAPTURE(c.m_What);
            CAPTURE(dFs);
            const double f = CutoffHz(double(c.m_Settings.m_cutoff)) * c.m_dRatio;
            CHECK(std::abs(ToDb(Response(c.m_Settings, dFs, f)) - c.m_dDb) < c.m_dTolerance);
        }
    // Rounding decides how deep the middle of a notch gets, so there is only a bound.
    CHECK(ToDb(Response(TSettings(34, 0.5f, 0.1f), 48000.0, CutoffHz(0.5))) < -60.0);
    TSettings old = TSettings(34, 0.5f, 0.1f); // of presets without versions
    old.m_version = 0;
    CHECK(ToDb(Response(old, 48000.0, CutoffHz(0.5))) < -60.0);
    old = TSettings(29, 0.475f, 0.5f); // only the delayed signal, whole samples late
    old.m_version = 0;
    // A period of 440 Hz is 100.2 samples, taken as 100, so this comb sits at 441 Hz: 882 is twice
    // that, a peak, and 1102.5 is 2.5 times that, midway between two.
    CHECK(std::abs(ToDb(Response(old, 44100.0, 882.0)) - 5.93) < 0.1);
    CHECK(std::abs(ToDb(Response(old, 44100.0, 1102.5)) + 3.49) < 0.1);
}

// Level of one frequency in what comes out
static double PartAt(const TSettings& s, double dIn, float fLevel, double dOut)
{
    // The first 750 blocks let the filter settle. The other 750 last exactly one second at this
    // rate, so a frequency that is a whole number of Hz completes its periods and doesn't leak
    // into others. That stands in for a window, so dIn and dOut have to be whole numbers, or
    // nearly so.
    constexpr double kFs = 48000.0;
    MMFilter filter{ float(kFs) };
    TComplex sum;
    long i = 0;
    for (long b = 0; b < 1500; ++b) {
        float af[64];
        for (long k = 0; k < 64; ++k)
            af[k] = fLevel * float(std::sin(2.0 * M_PI * dIn / kFs * double(i + k)));
        Process(filter, s, af, nullptr);
        for (long k = 0; k < 64; ++k, ++i)
            if (b >= 750) // one second of 48000 frames
                sum += double(af[k]) * std::polar(1.0, -2.0 * M_PI * dOut / kFs * double(i));
    }
    return 2.0 * std::abs(sum) / 48000.0;
}

TEST_CASE("Multimode filter: types that are no filters do what they are called")
{
    const double f = 440.0; // at a cutoff of 0.475
    const auto near = [](double a, double b, double dTolerance) { return std::abs(a - b) < dTolerance; };
    // Ring modulator: sum and difference of both, nothing of the input
    CHECK(near(PartAt(TSettings(36, 0.475f, 1.0f), 1000.0, 0.5f, 1440.0), 0.25, 0.005));
    // A product of two sines splits evenly between sum and difference: 0.5 / 2 = 0.25 each.
    CHECK(near(PartAt(TSettings(36, 0.475f, 1.0f), 1000.0, 0.5f, 560.0), 0.25, 0.005));
    CHECK(PartAt(TSettings(36, 0.475f, 1.0f), 1000.0, 0.5f, 1000.0) < 0.002);
    // FM: a sine at the cutoff, as loud as the input; with resonance sidebands
    CHECK(near(PartAt(TSettings(31, 0.475f, 0.0f), 1000.0, 0.5f, f), 0.5, 0.05));
    CHECK(PartAt(TSettings(31, 0.475f, 0.0f), 1000.0, 0.5f, f + 1000.0) < 0.01);
    // Resonance lets the input modulate the frequency, which shows 1000 Hz away from the carrier.
    CHECK(PartAt(TSettings(31, 0.475f, 0.2f), 1000.0, 0.5f, f + 1000.0) > 0.05);
    // Compressor: threshold -20 dB, ratio nearly 10. The detector hears the mean level of low notes
    const double dQuiet = ToDb(PartAt(TSettings(30, 0.5f, 1.0f), 60.0, 0.01f, 60.0) / 0.01);
    // The quiet sine is at -40 dB, below the threshold. Full scale is 20 dB above it, and a ratio
    // of 10 leaves 2 of those, so a steady level would end near -18 dB; the bounds are wide
    // because the detector doesn't see a sine as its peak.
    const double dLoud = ToDb(PartAt(TSettings(30, 0.5f, 1.0f), 60.0, 1.0f, 60.0));
    CHECK(near(dQuiet, 0.0, 0.1));
    CHECK(dLoud < -10.0);
    CHECK(dLoud > -20.0);
    // Mech and Tube: louder and with harmonics as the cutoff rises
    for (const int iType : { 33, 37 }) {
        CAPTURE(iType);
        CHECK(near(PartAt(TSettings(iType, 0.0f, 1.0f, 0.0f), 1000.0, 0.1f, 1000.0), 0.15, 0.002)); // a level of 1.5
        // The third harmonic tells whether the curve bends.
        CHECK(PartAt(TSettings(iType, 0.0f, 1.0f), 1000.0, 0.1f, 3000.0) < 1e-4);
        CHECK(PartAt(TSettings(iType, 1.0f, 1.0f), 1000.0, 0.5f, 3000.0) > 0.03);
    }
    // Bits: at the end only 0 and full scale are left
    MMFilter bits(48000.0f), held(48000.0f);
    float af[64];
    for (int i = 0; i < 64; ++i)
        af[i] = float(i) / 64.0f;
    Process(bits, TSettings(26, 1.0f, 1.0f), af, nullptr);
    for (const float x : af)
        CHECK((x == 0.0f || near(double(x), 0.75, 1e-3) || near(double(x), 1.5, 1e-3)));
    // Downsampling: at a cutoff of 1500 Hz 16 samples are held
    const float fCutoff = float((69.0 + 12.0 * std::log2(1500.5 / 440.0) - 12.0) / 120.0);
    int iSteps = 0;
    for (int b = 0; b < 4; ++b) {
        // Steps at block borders count too, and af still holds the last output until the new ramp
        // goes in. For block 0 it holds the result of the bits test instead, hence b > 0 below.
        const float fLast = af[63];
        // The ramp rises with each sample, so every newly held value differs from the last: 256 /
        // 16 = 16 steps.
        for (int i = 0; i < 64; ++i)
            af[i] = float(64 * b + i);
        Process(held, TSettings(38, fCutoff, 1.0f), af, nullptr);
        iSteps += b > 0 && af[0] != fLast;
        for (int i = 1; i < 64; ++i)
            iSteps += af[i] != af[i - 1];
    }
    CHECK(std::abs(iSteps - 16) <= 1);
}

TEST_CASE("Multimode filter: the smooth one solves its circuit, quiet or loud")
{
    for (const float fLevel : { 0.1f, 1.0f, 3.0f, 10.0f, 50.0f })
        for (const float fResonance : { 0.0f, 0.7f }) {
            CAPTURE(fLevel);
            CAPTURE(fResonance);
            MMFilter filter(48000.0f);
            // The model runs at 96000, twice the filter's rate. Its drive factor of 1.0 belongs to
            // the filter's drive knob at 0.
            StateVariableCircuit circuit(
                { std::tan(M_PI * CutoffHz(0.6) / 96000.0), double(fResonance), 1.0, 96000.0, 0 }, false);
            double dError = 0.0, dSum = 0.0;
            for (int b = 0; b < 100; ++b) {
                float af[64];
                double ad[64];
                for (int i = 0; i < 64; ++i) {
                    af[i] = fLevel * float(std::sin(0.02 * double(64 * b + i)) + std::sin(0.11 * double(64 * b + i)));
                    ad[i] = circuit.Process(double(af[i]));
                    // Each sample goes in twice and the two outputs are averaged, the same way up
                    // to twice the rate and back that the responses above assume.
                    ad[i] = 0.5 * (ad[i] + circuit.Process(double(af[i])));
                }
                Process(filter, TSettings(0, 0.6f, fResonance), af, nullptr);
                for (int i = 0; i < 64; ++i) {
                    dError += std::pow(ad[i] - double(af[i]), 2);
                    dSum += ad[i] * ad[i];
                }
            }
            // Relative to the model's level, so quiet and loud runs are held to the same standard.
            CHECK(std::sqrt(dError / dSum) < 1e-3);
        }
}

// The caller's u is the whole state, so each run gets the same sequence. Unsigned arithmetic wraps
// by definition, and the top 24 bits fit a float exactly; results go from -0.5 to just below 0.5.
static float Noise(unsigned& u) { return float((u = u * 1664525u + 1013904223u) >> 8) / 16777216.0f - 0.5f; }

TEST_CASE("Multimode filter: filters that run together do what each does alone")
{
    constexpr int kFilters = 21;
    std::vector<std::unique_ptr<MMFilter>> vAlone, vTogether;
    for (int i = 0; i < kFilters; ++i) {
        vAlone.push_back(std::make_unique<MMFilter>(48000.0f));
        vTogether.push_back(std::make_unique<MMFilter>(48000.0f));
    }
    unsigned u = 1;
    double dWorst = 0.0;
    for (int b = 0; b < 40; ++b) {
        // Index 0 of s_aaa is what the filters alone work on, index 1 the copy for those that run
        // together.
        static float s_aaa[2][kFilters][2][64];
        static float s_aaPoints[3][kFilters][5];
        std::vector<TSettings> vSettings;
        for (int i = 0; i < kFilters; ++i) {
            for (int c = 0; c < 2; ++c)
                for (int k = 0; k < 64; ++k)
                    s_aaa[0][i][c][k] = s_aaa[1][i][c][k] = Noise(u);
            // Most alike, some of other types, one that changes; mono and stereo
            const int iType = i == 5 ? 6 : i == 7 ? 4 : i == 9 && b > 20 ? 8 : 0;
            // Cutoffs differ between filters and move with every block; resonance goes up to 0.8.
            const TSettings s =
                TSettings(iType, 0.3f + 0.02f * float(i) + 0.01f * float(b % 7), 0.04f * float(i), 0.3f);
            float* const pRight = i % 3 ? s_aaa[0][i][1] : nullptr;
            Process(*vAlone[size_t(i)], s, s_aaa[0][i][0], pRight);
            vSettings.push_back(s);
        }
        std::vector<MMFilter::TJob> vJobs;
        for (int i = 0; i < kFilters; ++i) {
            const TSettings& s = vSettings[size_t(i)];
            // All points of a curve hold the same value, so a job has to give what the single
            // values give in Process(), whether it says 5 or 2.
            for (int k = 0; k < 5; ++k) {
                s_aaPoints[0][i][k] = s.m_cutoff;
                s_aaPoints[1][i][k] = s.m_resonance;
                s_aaPoints[2][i][k] = s.m_drive;
            }
            vJobs.push_back({ vTogether[size_t(i)].get(), s, i % 2 ? 5 : 2, s_aaPoints[0][i], s_aaPoints[1][i],
                              s_aaPoints[2][i], s_aaa[1][i][0], i % 3 ? s_aaa[1][i][1] : nullptr });
        }
        // By now each filter in vAlone has had the same block, so both sides keep in step and
        // their states stay comparable from block to block.
        MMFilter::processTogether(vJobs);
        // Right channels of mono filters are compared as well: no job gets a pointer to them, so
        // both copies must still hold the same noise.
        for (int i = 0; i < kFilters; ++i)
            for (int c = 0; c < 2; ++c)
                for (int k = 0; k < 64; ++k)
                    dWorst = std::max(dWorst, std::abs(double(s_aaa[0][i][c][k] - s_aaa[1][i][c][k])));
    }
    CHECK(dWorst < 1e-4);
}

TEST_CASE("Multimode filter: resonance and drive move without a step, and drop without a bang")
{
    for (int iType = 0; iType < 39; ++iType)
        for (const bool bDrive : { false, true })
            for (const int iBlocks : { 20, 1 }) { // in which the knob goes all the way
                CAPTURE(iType);
                CAPTURE(bDrive);
                CAPTURE(iBlocks);
                MMFilter filter(48000.0f);
                // Index 0 collects blocks in which the knob stands still, index 1 those around its
                // move. aLast keeps the previous value for each of four orders of difference.
                float aLast[4] = {}, aPeaks[2] = {}, aSharp[2] = {}; // standing still, moving
                for (int b = 0; b < 600; ++b) {
                    float af[64];
                    for (int i = 0; i < 64; ++i)
                        af[i] = 0.25f * float(std::sin(2.0 * M_PI * 150.0 / 48000.0 * double(64 * b + i)));
                    // 0.7 up to block 300, then down to 0.3, either over 20 blocks or from one
                    // block to the next.
                    const float fKnob = 0.7f - 0.4f * std::clamp(float(b - 300) / float(iBlocks), 0.0f, 1.0f);
                    Process(filter, TSettings(iType, 0.4f, bDrive ? 0.5f : fKnob, bDrive ? fKnob : 0.5f), af, nullptr);
                    // 30 blocks, so that the 20 of the slow move and what rings after them both
                    // fall in.
                    const bool bMoves = b >= 300 && b < 330;
                    for (float f : af) {
                        // Blocks up to 200 don't count, which keeps the start from silence out of
                        // the peaks. The peak has to be taken before the loop below overwrites f.
                        aPeaks[bMoves] = std::max(aPeaks[bMoves], b > 200 ? std::abs(f) : 0.0f);
                        // Each pass replaces f by its difference from the previous sample's, so f
                        // ends as a fourth difference. That scales a sine of 150 Hz by about 0.02
                        // each time, 1.5e-7 in all, while a step of height h still shows with up
                        // to 3h.
                        for (float& fLast : aLast)
                            f -= std::exchange(fLast, f);
                        aSharp[bMoves] = std::max(aSharp[bMoves], b > 200 ? std::abs(f) : 0.0f);
                    }
                }
                CHECK(aPeaks[1] < 2.0f * aPeaks[0]);
                // A knob that jumps within one block may sharpen the sound, so only its peak is
                // judged. The 0.1 keeps the allowance from vanishing for a type that is nearly
                // silent.
                if (iBlocks > 1)
                    CHECK(aSharp[1] < aSharp[0] + 0.03f * std::max(aPeaks[0], 0.1f));
            }
}

TEST_CASE("Multimode filter: every change of type under a held note is smooth, and none stays broken")
{
    for (int iFrom = 0; iFrom < 39; ++iFrom)
        for (const int iTo : { 0, 4, 13, 27, 28, 29, 30, (iFrom + 7) % 39 }) {
            // These types make steps or new frequencies by themselves, which would hide the jump
            // looked for.
            const auto noisy = [](int i) { return i == 26 || i == 31 || i == 36 || i == 38; };
            if (iFrom == iTo || noisy(iFrom) || noisy(iTo))
                continue;
            CAPTURE(iFrom);
            CAPTURE(iTo);
            MMFilter filter(48000.0f);
            float fLast = 0.0f, fJump = 0.0f, fSmooth = 0.0f;
            for (int b = 0; b < 60; ++b) {
                float af[64];
                for (int k = 0; k < 64; ++k)
                    af[k] = 0.1f * float(std::sin(2.0 * M_PI * 110.0 / 48000.0 * double(64 * b + k)));
                // The type changes at block 40 while the sine runs on in phase, so a jump can only
                // come from the filter.
                Process(filter, TSettings(b < 40 ? iFrom : iTo, 0.6f, 0.3f), af, nullptr);
                for (const float f : af) {
                    // Blocks 40 to 42 hold the change. The others, before and after, tell how
                    // steep the output is anyway.
                    float& fStep = b >= 40 && b < 43 ? fJump : fSmooth;
                    if (b > 20)
                        fStep = std::max(fStep, std::abs(f - fLast));
                    // Updated in the skipped blocks too, so that the first counted step and those
                    // across block borders are real ones.
                    fLast = f;
                }
            }
            // 0.1 * 2 * pi * 110 / 48000 = 0.00144. It keeps the bound above zero where both types
            // are nearly silent.
            CHECK(fJump < 3.0f * (fSmooth + 0.00144f)); // steps of the input itself
        }

    for (int iType = 0; iType < 39; ++iType) {
        CAPTURE(iType);
        MMFilter filter(48000.0f);
        unsigned u = 1;
        bool bFinite = true, bHeard = false;
        for (int b = 0; b < 60; ++b) {
            float aaf[2][64];
            // Both channels get a whole block of NaN and, after one of plain noise, a whole block
            // of 1e20.
            for (auto& af : aaf)
                for (float& f : af)
                    f = b == 10 ? NAN : b == 12 ? 1e20f : Noise(u);
            Process(filter, TSettings(iType, 1.0f, 1.0f, 1.0f), aaf[0], aaf[1]);
            for (const auto& af : aaf)
                for (const float f : af) {
                    // Holds for every block, also for those with the broken input: NaN may not
                    // pass, and nothing may exceed 1000.
                    bFinite &= std::isfinite(f) && std::abs(f) <= 1000.0f;
                    // Finite output alone would also come from a filter stuck at silence, so after
                    // block 50 something other than 0 has to come out.
                    bHeard |= b > 50 && f != 0.0f;
                }
        }
        CHECK(bFinite);
        CHECK(bHeard);
    }
}
