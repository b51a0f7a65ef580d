/*
 * Plays the generator's leakage from precomputed loops, one for each group of wheels. MakeLoops
 * sums the sines of a group's wheels at 44.1 kHz, Loops keeps the result for all instances, and
 * Process reads it at a step that follows the sample rate and the speed passed in. Each instance
 * has only its own places in the loops, which carry over from block to block.
 */
#include "instruments/organ/OrganLeakage.h"
#include "dsp/RandomSequence.h"
#include "dsp/Units.h"
#include "instruments/organ/OrganTables.h"
#include "platform/Forever.h"
#include "platform/Memory.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

inline namespace vxdsp {

using TLoops = std::array<std::vector<float>, COrganLeakage::kGroups>;

namespace {
// A sine that begins at a phase and goes on by an angle a sample
struct TSine
{
    TSine(double dPhase, double dAngle)
        : m_dFactor(2.0 * std::cos(dAngle)), m_dLast(std::sin(dPhase - dAngle)), m_dNow(std::sin(dPhase))
    {}
    // Uses sin(x + a) = 2 cos(a) sin(x) - sin(x - a), so a sample costs one multiplication and one
    // subtraction instead of a call of sin.
    double Next()
    {
        const double d = m_dNow;
        m_dNow = m_dFactor * d - std::exchange(m_dLast, d);
        return d;
    }
    double m_dFactor, m_dLast, m_dNow;
};
}

// Every wheel of a group turns a whole number of times, and so does the slow swell of its level: the end meets the
// beginning
static TLoops MakeLoops()
{
    static constexpr size_t kLengths[] = { 61350, 106476, 29130, 36516, 42699, 51193 }; // at 44.1 kHz
    constexpr float kDeepest = -36.0f, kPerWheel = -0.25f, kChance = 4.0f;              // dB
    constexpr double kSwell = 0.2;
    TRandomSequence random{ 45 };
    TLoops loops;
    for (size_t g = 0; g < loops.size(); ++g) {
        const size_t n = kLengths[g];
        std::vector<double> v(n + 1);
        for (int i = 0; i < organ::kWheels; ++i) {
            if (organ::kLeakageGroups[i] != g)
                continue;
            // Rounding the turns shifts the pitch a little: 440 Hz in a loop of 61350 samples
            // would make 612.1 turns, and the 612 that are used give 439.92 Hz.
            const double dLevel = double(GainFromDb(kDeepest + kPerWheel * float(i) + kChance * random())),
                         dTurns = std::round(double(organ::WheelHertz(i)) * double(n) / 44100.0),
                         dCycle = 2.0 * M_PI / double(n);
            TSine tone(double(i), dTurns * dCycle), swell(2.0 * double(i), double(1 + i % 3) * dCycle); // out of step
            for (double& d : v)
                d += dLevel * (1.0 + kSwell * swell.Next()) * tone.Next();
        }
        loops[g].assign(v.begin(), v.end()); // one more sample, to interpolate
    }
    return loops;
}

static const TLoops& Loops()
{
    static const TForever s_Loops = MakeLoops();
    return *s_Loops;
}

// Builds the loops now if no instance has done so yet, so that the first Process doesn't have to.
COrganLeakage::COrganLeakage(float fFs) : m_dStep(44100.0 / double(fFs)) { Loops(); }

void COrganLeakage::Reset() { std::fill_n(m_aPlace, kGroups, 0.0); }

void COrganLeakage::Process(float* pRows, long lFrames, float fSpeed)
{
    const TLoops& loops = Loops();
    // At 48 kHz and speed 1 the step is 0.91875 samples; half the speed halves it and lowers the
    // leakage by an octave.
    const double dStep = m_dStep * double(fSpeed);
    for (size_t g = 0; g < kGroups; ++g) {
        const float* const pLoop = loops[g].data();
        const double dLength = double(loops[g].size() - 1);
        double d = m_aPlace[g];
        for (long i = 0; i < lFrames; ++i) {
            // The place stays below the loop's length, so iAt + 1 is at most the extra sample at
            // the end.
            const int iAt = int(d);
            // A frame takes eight floats in pRows, and each group writes its own column.
            pRows[8 * i + long(g)] = pLoop[iAt] + float(d - double(iAt)) * (pLoop[iAt + 1] - pLoop[iAt]);
            d += dStep;
            // Subtracting the length, rather than going back to 0, keeps the fraction and avoids a
            // jump in phase. One subtraction is enough while a step is shorter than the loop.
            d -= d >= dLength ? dLength : 0.0;
        }
        m_aPlace[g] = d;
    }
}

void COrganLeakage::TickleMemory()
{
    for (const std::vector<float>& vLoop : Loops())
        TickleMemoryRange(vLoop.data(), vLoop.size() * sizeof(float));
}
}
