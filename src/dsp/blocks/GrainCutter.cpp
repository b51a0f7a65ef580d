/*
 * Cuts windowed grains out of the analyzer's input and finds them again by position. CutGrain
 * copies samples into m_vMemory and describes them in the next slot of m_aGrains; both are reused
 * in a circle. GetAndLockGrain hands out a copy of such a description, whose pointers still lead
 * into m_vMemory, so the samples last only until CutGrain comes round to them again.
 */
#include "dsp/blocks/GrainCutter.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

inline namespace vxdsp {

CGrainCutter::CGrainCutter(CProcData& procData, int iChannels, CPeriodicityAnalyzer* pAnalyzer)
    : CGen(procData), m_pAnalyzer(pAnalyzer)
{
    // Ten seconds, rounded up to a power of 2: 480000 samples at 48 kHz become 524288.
    const size_t uSize = std::bit_ceil(size_t(procData.m_fFs * 10.0f));
    m_vMemory.resize(size_t(std::clamp(std::min(iChannels, pAnalyzer->GetNumChannels()), 0, kMaxChannels)));
    for (auto& memory : m_vMemory)
        memory.Allocate(uSize);
    Reset();
}

void CGrainCutter::Reset()
{
    // The constructor gets here too, so creating a cutter also resets the analyzer it is given.
    m_pAnalyzer->Reset();
    std::fill_n(m_aGrains, kMaxGrains, tGrain());
    m_uNext = 0;
    m_uWrite = 0;
}

// Multiplies by a + b cos(angle), the angle growing by a step per sample
static void MulCosine(float* p, long lCount, double a, double b, double dAngle, double dStep)
{
    const double dStepCos = std::cos(dStep), dStepSin = std::sin(dStep);
    double dCos = std::cos(dAngle), dSin = std::sin(dAngle);
    for (long i = 0; i < lCount; ++i) {
        p[i] *= float(a + b * dCos);
        // Turns the pair by one step with the angle sum formulas, which spares a cosine per
        // sample. The sine needs the old dCos, hence dNext.
        const double dNext = dCos * dStepCos - dSin * dStepSin;
        dSin = dSin * dStepCos + dCos * dStepSin;
        dCos = dNext;
    }
}

void CGrainCutter::CutGrain(int iBufferPos, double dPeak, double dStart, double dEnd, bool bUnvoiced)
{
    if (m_bCuttingOff || m_vMemory.empty())
        return;
    // The first sample lies up to one before the start
    const size_t uSize = m_vMemory[0].size();
    const double dFirst = std::floor(dStart);
    // A start of 100.25 and an end of 110.5 give 11 samples, 100 to 110.
    const auto lLength = long(std::clamp(std::ceil(dEnd - dFirst), 0.0, double(uSize)));
    // A grain has to lie in one piece, so one that doesn't fit before the end starts at the front.
    if (m_uWrite + size_t(lLength) > uSize)
        m_uWrite = 0;

    tGrain& grain = m_aGrains[m_uNext];
    grain = tGrain();
    grain.m_dStart = dStart;
    grain.m_dPeak = dPeak;
    grain.m_dEnd = dEnd;
    grain.m_iLength = int(lLength);
    grain.m_uIndex = m_uNext;
    grain.m_bUnvoiced = bUnvoiced;
    for (size_t c = 0; c < m_vMemory.size(); ++c)
        grain.m_apData[c] = m_vMemory[c].data() + m_uWrite;
    m_uNext = (m_uNext + 1) % kMaxGrains;
    m_uWrite += size_t(lLength);
    m_pAnalyzer->CopyFromInputBuffer(grain.m_apData, int(m_vMemory.size()), iBufferPos, int(lLength));
    if (!m_bWindow)
        return;

    // Up from the start to the peak and down to the end, each half a cosine
    const double dRise = dPeak - dStart, dFall = dEnd - dPeak;
    const auto lSilent = std::min(long(dFirst < dStart), lLength);
    // In the example above with a peak at 105, sample 0 is silent, 1 to 4 rise, and 5, at full
    // gain, begins the fall. If the peak is at the start or the end, that side has no samples, and
    // the conditions below avoid a division by 0.
    const auto lPeak = std::clamp(long(std::ceil(dPeak - dFirst)), lSilent, lLength);
    for (size_t c = 0; c < m_vMemory.size(); ++c) {
        float* p = grain.m_apData[c];
        std::fill_n(p, lSilent, 0.0f);
        if (lPeak > lSilent)
            MulCosine(p + lSilent, lPeak - lSilent, 0.5, -0.5, M_PI * (dFirst + double(lSilent) - dStart) / dRise,
                      M_PI / dRise);
        if (lLength > lPeak)
            MulCosine(p + lPeak, lLength - lPeak, 0.5, 0.5, M_PI * (dFirst + double(lPeak) - dPeak) / dFall,
                      M_PI / dFall);
    }
}

bool CGrainCutter::GetAndLockGrain(tGrain& grain, double dPosition, bool)
{
    if (m_bOutputOff)
        return false;
    dPosition = m_pAnalyzer->TimeModifiedPosition(dPosition);
    double dBest = std::numeric_limits<double>::max();
    const tGrain* pBest = nullptr;
    // With ends at 300, 200 and 100, position 180 is 120, 20 and 80 away: the search stops at the
    // third and returns the second. This relies on ends that grow from grain to grain. An unused
    // slot stops it too; if that is the newest, the result is false and grain stays unchanged.
    for (unsigned i = 1; i <= kMaxGrains; ++i) { // from the newest back, as long as they come nearer
        const tGrain& g = m_aGrains[(m_uNext + kMaxGrains - i) % kMaxGrains];
        const double d = std::abs(dPosition - g.m_dEnd);
        if (g.m_iLength < 1 || d >= dBest) {
            if (pBest)
                grain = *pBest;
            return pBest;
        }
        dBest = d;
        pBest = &g;
    }
    return false; // dPosition is older than all grains that are kept
}
}
