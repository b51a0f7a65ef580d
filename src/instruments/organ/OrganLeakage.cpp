#include "instruments/organ/OrganLeakage.h"
#include "instruments/organ/OrganTables.h"
#include "platform/Memory.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

using TLoops = std::array<std::vector<float>, COrganLeakage::kGroups>;

// Every wheel of a group turns a whole number of times, so the end meets the beginning
static TLoops MakeLoops()
{
    static constexpr size_t kLengths[] = { 61350, 106476, 29130, 36516, 42699, 51193 }; // at 44.1 kHz
    constexpr double kLevel = 0.01;
    TLoops loops;
    for (size_t g = 0; g < loops.size(); ++g) {
        const size_t n = kLengths[g];
        std::vector<double> v(n + 1);
        for (int i = 0; i < organ::kWheels; ++i) {
            if (organ::kLeakageGroups[size_t(i)] != g)
                continue;
            const double dTurns = std::round(double(organ::WheelHertz(i)) * double(n) / 44100.0);
            const double dAngle = 2.0 * M_PI * dTurns / double(n), dFactor = 2.0 * std::cos(dAngle);
            double a = std::sin(double(i) - dAngle), b = std::sin(double(i)); // phases far apart
            for (double& d : v) {
                d += kLevel * b;
                const double dNext = dFactor * b - a;
                a = b;
                b = dNext;
            }
        }
        loops[g].assign(v.begin(), v.end()); // one more sample, to interpolate
    }
    return loops;
}

static const TLoops& Loops()
{
    static const TLoops s_Loops = MakeLoops();
    return s_Loops;
}

COrganLeakage::COrganLeakage(float fFs) : m_dStep(44100.0 / double(fFs)) { Loops(); }

void COrganLeakage::Reset() { std::fill_n(m_aPlace, kGroups, 0.0); }

void COrganLeakage::Process(float* pRows, long lFrames, float fSpeed)
{
    const TLoops& loops = Loops();
    const double dStep = m_dStep * double(fSpeed);
    for (size_t g = 0; g < kGroups; ++g) {
        const float* const pLoop = loops[g].data();
        const double dLength = double(loops[g].size() - 1);
        double d = m_aPlace[g];
        for (long i = 0; i < lFrames; ++i) {
            const int iAt = int(d);
            pRows[8 * i + long(g)] = pLoop[iAt] + float(d - double(iAt)) * (pLoop[iAt + 1] - pLoop[iAt]);
            d += dStep;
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
