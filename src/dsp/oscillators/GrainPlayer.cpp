/*
 * Adds grains from a cutter into one ring per channel, at a rate set by the pitch. Process notes
 * the pitch and voicing of each control block, looks them up at the shifted time, counts cycles in
 * m_fCycle and calls PutGrain when one ends. PutGrain fetches the grain, resamples it if the ratio
 * isn't 1 and adds it to the rings from the current frame on. The rings are emptied into the
 * outputs last, since grains of this call may already sound in it.
 */
#include "dsp/oscillators/GrainPlayer.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Convert.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

static constexpr long kGuard = 8; // samples around a grain in the work buffers, for interpolation

// Some initialisers build on earlier ones: m_vRings takes its size from m_vpOutputs and
// m_Resampled from m_Grain, so these members must keep their order in the class.
CGrainPlayer::CGrainPlayer(CProcData& procData, CGrainCutter& cutter, bool bOwnPitch)
    : COscillator(procData), m_Cutter(cutter), m_vpOutputs(size_t(cutter.GetAnalyzer().GetNumChannels()), m_pDummyBuf),
      m_vRings(m_vpOutputs.size(), CDelayLine(long(2.0f * procData.m_fFs), 0)),
      m_Grain(size_t(0.25f * procData.m_fFs) + 2 * kGuard), m_Resampled(m_Grain.size()),
      m_vHistory(std::bit_ceil(size_t(2.0f * procData.m_fFs)) / size_t(procData.m_lControlBlockSize)),
      m_iLatency(int(procData.m_fFs / 20.0f))
{
    SetBase(1.0f);
    AllowStepCalc(bOwnPitch);
}

void CGrainPlayer::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vpOutputs.size())
        m_vpOutputs[lChannel] = Out(pBuffer);
}

void CGrainPlayer::SetModulation(long lIndex, float* pBuffer)
{
    float** const app[] = { &m_pRatioMod, &m_pShift, &m_pVoicing, &m_pGain };
    if (lIndex == 0)
        COscillator::SetModulation(0, pBuffer);
    else if (lIndex >= 1 && lIndex <= 4)
        *app[lIndex - 1] = In(pBuffer);
}

void CGrainPlayer::Reset()
{
    for (auto& ring : m_vRings)
        ring.Clear();
    // Cleared entries have voicing 0, so a time shift that reaches back before the reset finds
    // unvoiced input.
    std::fill(m_vHistory.begin(), m_vHistory.end(), TBlock{});
    m_uHistory = 0;
    m_fCycle = 0.0f;
}

void CGrainPlayer::Process()
{
    if (!GetUsed())
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(1, 0);
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fUnvoicedStep = m_Cutter.GetAnalyzer().GetUnvoicedStep();
    for (long j = 0, i = 0; i < lFrames; ++j) {
        const int iShift = std::clamp(ToInt32(m_pShift[j]), -int(m_vHistory.size() - 1) * int(lBlock), 0);
        // Stored before the lookup, so that a shift of 0 finds the current block. With blocks of
        // 32 frames, a shift of -100 reads the entry 100 / 32 = 3 blocks back; the clamp keeps
        // this within the history.
        m_vHistory[m_uHistory] = { m_pStepBuf[j], m_pVoicing[j] };
        // Pitch and voicing at the shifted time
        const TBlock past = m_vHistory[(m_uHistory + m_vHistory.size() - size_t(-iShift / lBlock)) % m_vHistory.size()];
        m_uHistory = (m_uHistory + 1) % m_vHistory.size();
        const bool bUnvoiced = past.m_fVoicing == 0.0f;
        const float fStep = bUnvoiced ? fUnvoicedStep : past.m_fStep;
        if (bUnvoiced && !m_bWasUnvoiced)
            m_fCycle = 0.0f;
        // Voiced input begins with a grain at once, and the next follows after half a cycle.
        if (!bUnvoiced && m_bWasUnvoiced) {
            PutGrain(int(i), iShift, 0.0f, m_pRatioMod[j], m_pGain[j]);
            m_fCycle = 0.5f;
        }
        m_bWasUnvoiced = bUnvoiced;
        const long lEnd = std::min(i + lBlock, lFrames);
        if (!(fStep > 0.0f)) { // without a step there are no cycles
            i = lEnd;
            continue;
        }
        for (; i < lEnd; ++i) {
            if (m_fCycle >= 1.0f) {
                m_fCycle -= std::floor(m_fCycle);
                // The overshoot tells how long ago the cycle ended: a count of 1.004 at a step of
                // 0.01 gives 0.4 frames, passed on as -0.4.
                PutGrain(int(i), iShift, -std::min(m_fCycle / fStep, 1.0f), m_pRatioMod[j], m_pGain[j]);
            }
            m_fCycle += fStep;
        }
    }
    for (size_t c = 0; c < m_vRings.size(); ++c)
        m_vRings[c].ForEachStretch(long(Time()), lFrames, [&](float* p, long lFirst, long lPart) {
            std::copy_n(p, lPart, m_vpOutputs[c] + lFirst);
            // Leaves zeros for the grains that are added here when the ring comes round again.
            std::fill_n(p, lPart, 0.0f);
        });
}

// Resamples m_Grain into m_Resampled; both begin after kGuard samples
void CGrainPlayer::Resample(long lLength, long lOut, float fRatio)
{
    float const* const pIn = m_Grain.data() + kGuard;
    float* const pOut = m_Resampled.data() + kGuard;
    for (long i = 0; i < lOut; ++i) {
        const float y = float(i) * fRatio;
        const long n = std::min(long(y), lLength);
        pOut[i] = Lagrange(pIn[n - 1], pIn[n], pIn[n + 1], pIn[n + 2], y - float(n));
    }
    std::fill_n(pOut - 1, 1, 0.0f);
    std::fill_n(pOut + lOut, 4, 0.0f);
}

void CGrainPlayer::PutGrain(int iFrame, int iShift, float fFraction, float fRatio, float fGain)
{
    CPeriodicityAnalyzer& analyzer = m_Cutter.GetAnalyzer();
    const double dPosition =
        double(iFrame) + double(iShift) + double(analyzer.GetOptOffset()) + Time() + double(fFraction);
    CGrainCutter::tGrain grain;
    if (m_Cutter.m_bOutputOff || !m_Cutter.GetAndLockGrain(grain, dPosition, false))
        return;
    // The ends of the grain and of the cycle both fall between two samples
    const double dShift = std::floor(grain.m_dEnd) - grain.m_dEnd + double(fFraction), dWhole = std::floor(dShift);
    const float fShift = float(dShift - dWhole);
    // dShift lies above -2 and at most at 0, so adding 2 keeps the start from falling before
    // iFrame. A grain end of 100.25 and a fraction of -0.5 give -0.75: dWhole is -1, fShift 0.25,
    // and the start is iFrame + 1.
    const int64_t i64Start = int64_t(iFrame) + 2 + int64_t(dWhole);

    fRatio += m_fRatio;
    if (!(fRatio > 0.0f) || (grain.m_bUnvoiced && m_bKeepUnvoiced))
        fRatio = 1.0f;
    const long lMost = long(m_Grain.size()) - 2 * kGuard - 4, lLength = std::min(long(grain.m_iLength), lMost);
    const long lOut = fRatio == 1.0f ? lLength : long(std::min(std::ceil(float(lLength) / fRatio), float(lMost)));
    // Grains shorter than the latency are delayed so that, at their recorded length, they end
    // together: at 48 kHz the latency is 2400 frames, and a grain of 1000 starts after 1400.
    const long lWrite = std::max(m_iLatency - lLength, 0L) + i64Start + long(Time());
    for (size_t c = 0; c < m_vRings.size(); ++c) {
        float* const pGrain = m_Grain.data() + kGuard;
        std::fill_n(pGrain - 1, 1, 0.0f);
        std::copy_n(grain.m_apData[c], lLength, pGrain);
        std::fill_n(pGrain + lLength, 4, 0.0f);
        float const* pFrom = pGrain;
        if (fRatio != 1.0f) {
            Resample(lLength, lOut, fRatio);
            pFrom = m_Resampled.data() + kGuard;
        }
        m_vRings[c].ForEachStretch(lWrite, lOut + 4, [=](float* p, long lFirst, long lPart) {
            for (long i = 0; i < lPart; ++i)
                p[i] += fGain * ((1.0f - fShift) * pFrom[lFirst + i] + fShift * pFrom[lFirst + i - 1]);
        });
    }
}
}
