// The library that Quasar comes with: waves, noises, windows, and tables for formants and partials
#include "Recipes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
// Samples in a cycle. It has to stay a power of two, because BandLimited transforms whole cycles.
static constexpr size_t kCycle = 2048;
static constexpr double kNoiseRate = 44100.0;

// Calls f with the index of each value, from 0 to uCount - 1.
static TSignal Fill(size_t uCount, const std::function<double(double)>& f)
{
    TSignal v(uCount);
    for (size_t i = 0; i < uCount; ++i)
        v[i] = f(double(i));
    return v;
}

// ---- Cycles

// 20 times the same cycle, each time without its highest half octave
static TSignal BandLimited(const TSignal& vCycle)
{
    // vCycle has to have kCycle samples, as s.im keeps that length. The result has 20 * 2048
    // samples, one frame behind the other.
    TSpectrum s(kCycle);
    s.re = vCycle;
    Transform(s, false);
    TSignal v;
    for (int f = 0; f < 20; ++f) {
        // The first harmonic to drop. It is 1024 for the first three frames, which are therefore
        // alike, then 724, and 3 for the last one, which keeps harmonics 1 and 2.
        const auto uEnd = std::min(size_t(double(kCycle) / std::pow(2.0, 0.5 * f) + 0.5), kCycle / 2);
        // Clears the harmonics from uEnd on together with their mirror images, n - uEnd included.
        // If one side stayed, the frame would no longer be real.
        std::fill(s.re.begin() + long(uEnd), s.re.end() - long(uEnd) + 1, 0.0);
        std::fill(s.im.begin() + long(uEnd), s.im.end() - long(uEnd) + 1, 0.0);
        // Transform works in place, so each frame is made from a copy; s goes on losing harmonics.
        TSpectrum frame = s;
        Transform(frame, true);
        v.insert(v.end(), frame.re.begin(), frame.re.end());
    }
    return v;
}

static double Saw(double i) // half a sample later, so that its mean is 0
{
    return 1.0 - 2.0 * (i + 0.5) / double(kCycle);
}

static double Sine(double i) { return std::sin(2.0 * M_PI * i / double(kCycle)); }

static double Triangle(double i)
{
    const double x = i / double(kCycle);
    // Starts at 0 and rises like the sine: the distance from a quarter of the cycle is 0 at the
    // top, which gives 1, and 1/2 at three quarters, which gives -1.
    return 1.0 - 4.0 * std::abs(std::remainder(x - 0.25, 1.0));
}

static double Square(double i) { return i < double(kCycle / 2) ? 1.0 : -1.0; }

// 16 steps by chance, as they are or with a smooth way between them
static TSignal Steps(bool bGlide)
{
    // The fixed seed gives the gliding and the held version the same 16 levels.
    CRandom random(16);
    double a[16], dPeak = 0.0;
    for (double& d : a) {
        d = random.Between(-1.0, 1.0);
        // Dividing by the largest level later makes the wave reach 1 or -1 in at least one step.
        dPeak = std::max(dPeak, std::abs(d));
    }
    return Fill(kCycle, [&](double i) {
        const double x = 16.0 * i / double(kCycle);
        const auto u = size_t(x);
        // Each step lasts 128 samples. Gliding, the weight goes from 0 at its start over 0.5 at
        // sample 64 towards 1 at the next step. The last step glides to the first, so the cycle
        // closes.
        const double w = bGlide ? 0.5 - 0.5 * std::cos(M_PI * (x - double(u))) : 0.0;
        return (a[u] + w * (a[(u + 1) % 16] - a[u])) / dPeak;
    });
}

std::vector<TQuasarTable> QuasarWaves()
{
    // Sine, triangle and square are used twice: band-limited in 20 frames for WaveOsc, and as the
    // plain cycle for WaveLfo, which keeps its sharp edges.
    const TSignal vSine = Fill(kCycle, Sine), vTriangle = Fill(kCycle, Triangle), vSquare = Fill(kCycle, Square);
    // Dividing by the last index rather than the length lets the ramps reach both -1 and 1
    // exactly.
    const double dLast = double(kCycle - 1);
    return {
        { "WaveOsc/Basic/Sine.raw", BandLimited(vSine) },
        { "WaveOsc/Basic/Saw.raw", BandLimited(Fill(kCycle, Saw)) },
        { "WaveOsc/Basic/Square.raw", BandLimited(vSquare) },
        { "WaveOsc/Basic/Triangle.raw", BandLimited(vTriangle) },
        { "WaveLfo/Basic/Sine.raw", vSine },
        { "WaveLfo/Basic/Triangle.raw", vTriangle },
        { "WaveLfo/Basic/Square.raw", vSquare },
        { "WaveLfo/Basic/Ramp Up.raw", Fill(kCycle, [=](double i) { return 2.0 * i / dLast - 1.0; }) },
        { "WaveLfo/Basic/Ramp Down.raw", Fill(kCycle, [=](double i) { return 1.0 - 2.0 * i / dLast; }) },
        { "WaveLfo/Basic/Random Glide.raw", Steps(true) },
        { "WaveLfo/Basic/Random Hold.raw", Steps(false) },
    };
}

// ---- Noises

struct TNoise
{
    char const* m_pName;
    double m_dPerSecond; // ticks; 0: goes on all the time
    double m_dGround;    // level of a steady noise below the ticks
    // Level in dB over the frequency in Hz. Loop doesn't call it for 0 Hz.
    TShape m_Shape;
};

static const std::vector<TNoise>& Noises()
{
    // 0 dB at 1 kHz. Below 20 Hz it stays at about 17 dB, as it would otherwise grow without
    // limit. Twice this shape falls by 6 dB an octave.
    static const TShape s_Fall = [](double f) {
        return -10.0 * std::log10(std::max(f, 20.0) / 1000.0);
    }; // 3 dB an octave
    // The place in this list is the index for names and seeds, so a new noise put anywhere but at
    // the end changes the sound of those behind it.
    static const std::vector<TNoise> s_v = {
        { "White", 0, 0, [](double) { return 0.0; } },
        { "Pink", 0, 0, s_Fall },
        { "Brown", 0, 0, [](double f) { return 2.0 * s_Fall(f) + HighPass(f, 20, 2); } },
        { "Carpet", 0, 0, [](double f) { return HighPass(f, 80, 1) + LowPass(f, 700, 2); } },
        { "Fan", 0, 0, [](double f) {
             return LowPass(f, 600, 1) + Bell(f, 96, 16, 12) + Bell(f, 192, 12, 14) + Bell(f, 288, 8, 16);
         } },
        { "Hair", 0, 0, [](double f) {
             return HighPass(f, 300, 1) + LowPass(f, 6000, 1) + Bell(f, 430, 14, 20) + Bell(f, 2400, 9, 2);
         } },
        { "Ocean", 0, 0, [](double f) { return HighPass(f, 60, 1) + LowPass(f, 500, 1) + HighShelf(f, 3000, 4); } },
        { "Radio", 120, 0.3, [](double f) { return HighPass(f, 400, 3) + LowPass(f, 3200, 3) + Bell(f, 1800, 6, 3); } },
        { "Crinkle", 260, 0, [](double f) { return HighPass(f, 1800, 2) + LowPass(f, 9000, 2); } },
        { "Fire", 30, 1.5, [](double f) { return 0.7 * s_Fall(f) + HighPass(f, 60, 1); } },
        { "Liquid", 45, 0, [](double f) {
             return LowPass(f, 2500, 2) + HighPass(f, 250, 2) + Bell(f, 520, 24, 30) + Bell(f, 830, 24, 30) +
                    Bell(f, 1270, 22, 30);
         } },
        { "Straw", 1400, 0, [](double f) { return HighPass(f, 3000, 2) + LowPass(f, 14000, 2); } },
        { "Vinyl", 12, 1.0, [](double f) { return HighPass(f, 500, 1) + LowPass(f, 7000, 1); } },
    };
    return s_v;
}

size_t NumQuasarNoises() { return Noises().size(); }

// Filtered as a circle, so that the end leads into the beginning
static TSignal Loop(const TNoise& noise, uint64_t uSeed)
{
    // 131072 frames; Transform needs a power of two.
    constexpr size_t n = size_t(1) << 17; // 3 seconds
    CRandom random(uSeed);
    TSpectrum s(n);
    // Rounded down: 12 ticks a second make 35 in the loop. With none, the noise is a steady one
    // and m_dGround isn't used.
    const int iTicks = int(noise.m_dPerSecond * double(n) / kNoiseRate);
    for (double& d : s.re)
        d = iTicks ? noise.m_dGround * random.Normal() : random.Normal();
    // Fewer ticks are louder ones: with this factor all ticks together have about the power of a
    // steady noise of variance 1. The maximum avoids a division by 0 for noises without ticks.
    const double dTick = std::sqrt(double(n) / double(std::max(iTicks, 1)));
    for (int i = 0; i < iTicks; ++i)
        s.re[size_t(random.Unit() * double(n)) % n] += dTick * random.Normal();
    Transform(s, false);
    for (size_t i = 0; i < n; ++i) {
        // Bins above n / 2 are the mirror images of those below. Both get the gain of the same
        // frequency, which keeps the signal real.
        const double f = double(std::min(i, n - i)) * kNoiseRate / double(n);
        // Clears the mean, and spares the shapes a logarithm of 0.
        const double a = f > 0.0 ? std::pow(10.0, noise.m_Shape(f) / 20.0) : 0.0;
        s.re[i] *= a;
        s.im[i] *= a;
    }
    Transform(s, true);
    return s.re;
}

std::string QuasarNoiseName(size_t uIndex) { return std::string("WaveNoise/") + Noises()[uIndex].m_pName + ".wav"; }

// uIndex has to be below NumQuasarNoises, as nothing checks it. The result is stereo, with left
// and right taking turns.
TSignal QuasarNoise(size_t uIndex)
{
    const TNoise& noise = Noises()[uIndex];
    // Two seeds that no other noise uses: 1 and 2 for the first noise, 3 and 4 for the second. The
    // sides are thus independent of each other.
    const TSignal vLeft = Loop(noise, 2 * uIndex + 1), vRight = Loop(noise, 2 * uIndex + 2);
    TSignal v;
    for (size_t i = 0; i < vLeft.size(); ++i)
        v.insert(v.end(), { vLeft[i], vRight[i] });
    // 12 dB below full scale. What ticks has peaks that are far louder than that: they are bent, up to a point.
    Scale(v, std::min(std::pow(10.0, -12.0 / 20.0) / std::sqrt(Energy(v) / double(v.size())), 5.0 / Peak(v)));
    // Leaves quiet values almost alone and keeps loud ones below 1: 0.25 becomes 0.2498, and 5,
    // the most that the scaling lets through, becomes 0.9996.
    for (double& d : v)
        d /= std::sqrt(std::sqrt(1.0 + d * d * d * d));
    return v;
}

// ---- Windows of grains

static TSignal Window(const std::function<double(double)>& f) // over 0 to 1
{
    // Divided by n - 1, so that the first value is at exactly 0 and the last at exactly 1.
    constexpr size_t n = 500;
    TSignal v = Fill(n, [&](double i) { return f(i / double(n - 1)); });
    // An even number of points has none in the middle: the triangle would end at 249 / 499 instead
    // of its full height. Scaling brings the highest point of each window to 1.
    Scale(v, 1.0 / Peak(v));
    return v;
}

static double Rise(double x) // half a cosine
{
    // The limits hold the value at 1 once the rise is over, which gives Edges its flat middle.
    return 0.5 - 0.5 * std::cos(M_PI * std::clamp(x, 0.0, 1.0));
}

// dLength is the share of the window that each edge takes. At 0.25 the window is flat from 0.25 to
// 0.75; at 0.5 both edges meet in the middle.
static double Edges(double x, double dLength) { return Rise(std::min(x, 1.0 - x) / dLength); }

static void AddWindows(std::vector<TQuasarTable>& v)
{
    v.push_back({ "Window/Tukey.csv", Window([](double x) { return Edges(x, 0.25); }) });
    v.push_back({ "Window/Hann.csv", Window([](double x) { return Edges(x, 0.5); }) });
    v.push_back({ "Window/Needle.csv", Window([](double x) { return std::pow(Edges(x, 0.5), 4.0); }) });
    // The short edges of a twentieth take the loud end of the ramp down to 0, where it would
    // otherwise stop with a jump.
    v.push_back({ "Window/Ramp Down.csv", Window([](double x) { return (1.0 - x) * Edges(x, 0.05); }) });
    v.push_back({ "Window/Ramp Up.csv", Window([](double x) { return x * Edges(x, 0.05); }) });
    v.push_back({ "Window/Rectangle.csv", Window([](double x) { return Edges(x, 0.01); }) });
    v.push_back({ "Window/Trapezoid.csv", Window([](double x) {
                      // Straight edges of a fifth each, and 1 between them.
                      return std::min({ 5.0 * x, 5.0 * (1.0 - x), 1.0 });
                  }) });
    v.push_back({ "Window/Triangle.csv", Window([](double x) { return std::min(x, 1.0 - x); }) });
}

// ---- Formants: gains over the frequency

static TSignal Gains(const std::function<double(double)>& f)
{
    // 1024 gains that lie 44100 / 2048, or about 21.5 Hz, apart. The first one is for 0 Hz, so f
    // has to cope with that.
    TSignal v = Fill(1024, [&](double b) { return f(b * 44100.0 / 2048.0); });
    Scale(v, 1.0 / Peak(v));
    return v;
}

static double Resonance(double f, double f0, double dWidth)
{
    // dWidth is the whole width at half height: around 1000 with a width of 500, the result is 0.5
    // at 750 and 1250.
    const double x = (f - f0) / (0.5 * dWidth);
    return 1.0 / (1.0 + x * x);
}

static void AddFormants(std::vector<TQuasarTable>& v)
{
    static constexpr struct
    {
        char m_cName;
        double m_aHz[3];
    } kVowels[] = { { 'A', { 700, 1220, 2600 } },
                    { 'E', { 530, 1840, 2480 } },
                    { 'I', { 270, 2290, 3010 } },
                    { 'O', { 570, 840, 2410 } },
                    { 'U', { 300, 870, 2240 } } };
    // By formant, from the lowest up: the higher ones are weaker and wider.
    static constexpr double kLevels[] = { 1.0, 0.6, 0.35 }, kWidths[] = { 80.0, 100.0, 140.0 };
    for (int iVoice = 1; iVoice <= 2; ++iVoice) // the second is smaller and sharper
        for (const auto& vowel : kVowels)
            v.push_back({ "Formant/Vowel" + std::to_string(iVoice) + " " + vowel.m_cName + ".csv", Gains([&](double f) {
                              // A small gain everywhere, so that partials between the formants
                              // don't vanish. For the second voice the formants lie 15 % higher
                              // and are 30 % narrower: the first one of "A" moves from 700 to 805
                              // Hz, and its width from 80 to 56.
                              double d = 0.03;
                              for (int k = 0; k < 3; ++k)
                                  d += kLevels[k] * Resonance(f, vowel.m_aHz[k] * (iVoice == 1 ? 1.0 : 1.15),
                                                              kWidths[k] * (iVoice == 1 ? 1.0 : 0.7));
                              return d;
                          }) });
    // From dB to a gain with a floor of 0.03: 0 dB gives 1, and -200 dB, which the high and band
    // pass use for 0 Hz, gives practically 0.03.
    const auto shape = [](double dB) { return 0.03 + 0.97 * std::pow(10.0, dB / 20.0); };
    const auto comb = [](double f, double dSign) {
        // The gain of a signal plus 0.9 times itself 1 ms later, as 1.81 is 1 + 0.9 * 0.9 and 1.8
        // is 2 * 0.9. It goes from 0.1 to 1.9. With a positive sign the peaks are at multiples of
        // 1000 Hz, with a negative one half-way between them.
        return std::sqrt(1.81 + dSign * 1.8 * std::cos(2.0 * M_PI * f / 1000.0));
    };
    v.push_back({ "Formant/Band Pass.csv", Gains([=](double f) {
                      return shape(f > 0.0 ? HighPass(f, 500, 2) + LowPass(f, 2000, 2) : -200.0);
                  }) });
    v.push_back({ "Formant/Comb Neg.csv", Gains([=](double f) { return comb(f, -1.0); }) });
    v.push_back({ "Formant/Comb Pos.csv", Gains([=](double f) { return comb(f, 1.0); }) });
    v.push_back(
        { "Formant/High Pass.csv", Gains([=](double f) { return shape(f > 0.0 ? HighPass(f, 1000, 2) : -200.0); }) });
    v.push_back({ "Formant/Low Pass.csv", Gains([=](double f) { return shape(LowPass(f, 1000, 2)); }) });
    // Leaves 0.03 at the centre, the same floor as that of the passes.
    v.push_back({ "Formant/Notch.csv", Gains([](double f) { return 1.0 - 0.97 * Resonance(f, 1000, 500); }) });
    v.push_back({ "Formant/Off.csv", Gains([](double) { return 1.0; }) });
    v.push_back({ "Formant/Peak.csv", Gains([](double f) { return 0.1 + 0.9 * Resonance(f, 1000, 250); }) });
}

// ---- Partials: two rows that effects mix, in a file each

static constexpr double kDetune[] = { 0, 31, -29, 17, -19, 44, -43, 8, -9, 37, -36, 24, -23, 49, -48, 12 }; // cents

// The first voice in the middle, then pairs that lie further and further out
static double Spread(int i)
{
    // The integer division gives both voices of a pair the same distance: i = 1 and 2 are at
    // 0.4375 and 0.5625. For 0 to 15 the results go from 0 to 0.9375.
    const double d = double((i + 1) / 2) / 16.0;
    return i & 1 ? 0.5 - d : 0.5 + d;
}

static void AddPartials(std::vector<TQuasarTable>& v)
{
    // Writes the second row only if there is a function for it. Fill counts from 0, hence the + 1.
    const auto add = [&v](const std::string& sName, size_t uCount, const std::function<double(int)>& a,
                          const std::function<double(int)>& b) { // by the partial's number, from 1
        v.push_back({ sName + ".csv", Fill(uCount, [&](double i) { return a(int(i) + 1); }) });
        if (b)
            v.push_back({ sName + ".csv2", Fill(uCount, [&](double i) { return b(int(i) + 1); }) });
    };
    const auto share = [&add](const std::string& sName,
                              const std::function<double(int)>& b) { // half-way, all are equal
        // The first row is 1 less the second, so both add up to 1 for each partial, and b has to
        // stay within 0 to 1.
        add(
            sName, 600, [&](int n) { return 1.0 - b(n); }, b);
    };
    // Rises from 1/17 for the first partial over 1/2 for the 16th towards 1, so the second row
    // favours the high ones.
    share("OscillatorAmp/Brightness", [](int n) { return double(n) / double(n + 16); });
    share("OscillatorAmp/Fifths", [](int n) { return double(n % 3 == 0); });
    share("OscillatorAmp/FiveMul", [](int n) { return double(n % 5 == 0); });
    share("OscillatorAmp/Fundamental", [](int n) { return double(n > 1); });
    // True for powers of two alone, which have a single bit set: 1, 2, 4, 8 and so on.
    share("OscillatorAmp/Octaves", [](int n) { return double((n & (n - 1)) == 0); });
    share("OscillatorAmp/OddEven", [](int n) { return double(n % 2 == 0); });
    // From 1 for the first partial to 0 for the last, in equal steps for each octave. The 600 has
    // to match the count in share.
    share("OscillatorPan/Brightness", [](int n) { return 1.0 - std::log2(double(n)) / std::log2(600.0); });
    share("OscillatorPan/OddEven", [](int n) { return double(n % 2); });
    // In groups of 16, just as OscillatorPitch/Unison forms them, so that each voice of a group
    // has its own place.
    share("OscillatorPan/Unison", [](int n) { return 1.0 - Spread((n - 1) % 16); });

    const auto cents = [](double d) { return std::exp2(d / 1200.0); };
    // Integer division skips every third harmonic: the first row goes 1, 2, 4, 5, 7, 8 and the
    // second 1, 3, 4, 6, 7, 9.
    add(
        "OscillatorPitch/1245-1346", 600, [](int n) { return double(n + (n - 1) / 2); },
        [](int n) { return double(n + n / 2); });
    add(
        "OscillatorPitch/Dbl-Odds", 600, [](int n) { return double(n); }, [](int n) { return double(2 * n - 1); });
    // The second row goes 1, 1.5, 2, 2.5: the partials lie half as far apart, with the first one
    // unchanged.
    add(
        "OscillatorPitch/Harmonic", 600, [](int n) { return double(n); }, [](int n) { return 0.5 * double(n + 1); });
    // 16 partials share each harmonic, and in the second row each has its own detuning from
    // kDetune, 0 for the first. The 600 partials reach harmonic 38, which gets only 8 of them.
    add(
        "OscillatorPitch/Unison", 600, [](int n) { return double(1 + (n - 1) / 16); },
        [&](int n) { return double(1 + (n - 1) / 16) * cents(kDetune[(n - 1) % 16]); });
    add(
        "OscillatorPitch/UnisonWide", 16, [](int) { return 1.0; },
        [&](int n) {
            // Even numbers go up and odd ones down, by 20 cents more for each pair: 0, 20, -20,
            // 40, -40 and so on to -140. The 16th has no partner and gets 150.
            const int iPair = n / 2;
            return cents(n == 16 ? 150.0 : n % 2 ? -20.0 * iPair : 20.0 * iPair);
        });
    // Without a second function there is just the one file. The places match the 16 voices of
    // OscillatorPitch/UnisonWide.
    add(
        "OscillatorPan/UnisonWide", 16, [](int n) { return Spread(n - 1); }, nullptr);
}

// The windows, formants and partials, in that order. Waves and noises come from QuasarWaves and
// QuasarNoise instead.
std::vector<TQuasarTable> QuasarTables()
{
    std::vector<TQuasarTable> v;
    AddWindows(v);
    AddFormants(v);
    AddPartials(v);
    return v;
}
}
}
