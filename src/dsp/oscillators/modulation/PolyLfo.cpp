/*
 * Makes one modulation value per control block, from a phase that runs from -1 to 1 once a cycle.
 * Setters leave their values in shared fields, and the next block picks them up. RunPhases writes
 * the raw phase into the output buffer, then Process turns it in place into the wave and applies
 * the fade. Flags in m_vCycleStarts tell the random and sampling waves where to take a new value,
 * and the flag behind the last value carries over to the next block. Skip and CatchUp move the
 * phase on without output, and GetGraphData draws the same waves from states of its own.
 */
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/LaneGroup.h"
#include "framework/ControlSteps.h"
#include "platform/Convert.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

inline namespace vxdsp {

// Wraps any phase into -1 to below 1
static double Wrap(double d)
{
    // 1.25 gives floor(1.125) = 1 and so -0.75.
    const double dWrapped = d - 2.0 * std::floor((d + 1.0) * 0.5);
    // Infinity and NaN fail both comparisons and become -1, so a bad phase can't stay in the
    // oscillator.
    return dWrapped >= -1.0 && dWrapped < 1.0 ? dWrapped : -1.0;
}

// The curve makes smoothing slower (above 0, up to 1 + fMost times) or faster. fNone: the weight if no time is left.
static float WeightForCurve(float fWeight, float fCurve, float fMost, float fNone)
{
    // A curve of 0 leaves the weight as it is and saves the power.
    if (std::abs(fCurve) <= 1e-10f)
        return fWeight;
    // e is the factor for the smoothing time. Curve 1 with fMost 3 gives e = 4, and a weight of
    // 0.5 becomes 1 - 0.5^(1/4) = 0.159: four steps now go as far as one did.
    const float e = fCurve > 0.0f ? 1.0f + fMost * fCurve * fCurve : 1.0f + fCurve;
    // At curve -1 e is 0 and can't be a divisor, so fNone takes over. Squares pass -1 as a mark
    // for hard edges, the other waves pass 1, a jump in one step.
    return e > 1e-10f ? 1.0f - std::pow(1.0f - std::min(fWeight, 1.0f), 1.0f / e) : fNone;
}

// A factor for the rate: 0 gives 1, 3 gives 256 and -3 gives 0, a standstill.
static float Octaves(float f) // ((f + 3) / 3) to the power of 8
{
    f = (f + 3.0f) * (1.0f / 3.0f);
    f *= f;
    f *= f;
    return f * f;
}

// Moves the middle of the cycle to the asymmetry and stretches both halves to fit, while -1 and 1
// stay in place. With 0.5, phase 0.5 becomes 0 and -0.25 becomes -0.75 / 1.5 = -0.5. The limit has
// to be below 1, or a divisor could be 0.
static float Warp(float p, float fAsymmetry, float fLimit)
{
    const float a = std::clamp(fAsymmetry, -fLimit, fLimit);
    return (p - a) / (p < a ? 1.0f + a : 1.0f - a);
}

// Bends a straight line by applying a parabola twice on the range 0 to 1, whose ends stay fixed.
// With c = 1 the middle goes from 0.5 to 0.75 and then 0.9375, so y = 0 becomes 0.875.
static float Bend(float y, float c)
{
    if (std::abs(c) <= 1e-10f)
        return y;
    float u = (y + 1.0f) * 0.5f;
    u = (1.0f + c) * u - c * u * u;
    u = (1.0f + c) * u - c * u * u;
    return 2.0f * u - 1.0f;
}

// The flags need one place more than there are control blocks, since a cycle can begin right
// behind the last value. Until an output is set, m_pDummyBuf stands in, and Process takes it as a
// sign that there is nothing to render.
CPolyLfo::CPolyLfo(CProcData& procData, bool bNegativeConstant)
    : CGen(procData), m_Random{ PlatformRandom32() & 0x7FFFFFFF }, m_GraphRandom{ PlatformRandom32() & 0x7FFFFFFF },
      m_pOutput(m_pDummyBuf), m_vCycleStarts(size_t(procData.m_lNumControlBlocks) + 1),
      m_bNegativeConstant(bNegativeConstant)
{}

// Other indices are ignored. A null pointer means that the input isn't connected.
void CPolyLfo::SetModulation(long lIndex, float* pBuffer)
{
    float** const app[] = { &m_pRateMod, &m_pAsymmetryMod, &m_pCurveMod, &m_pSampled };
    if (lIndex >= 0 && lIndex < 4)
        *app[lIndex] = pBuffer;
}

// Keeps both smoothing weights in step with the rate: one for a whole period, used by
// kSmoothRandom, and one for 0.5 % of it, used by the edges of squares and by kSampledInput.
void CPolyLfo::SetIncrement(float fCyclesPerBlock, float fPeriodMs)
{
    m_fIncrement = fCyclesPerBlock;
    m_fPeriodWeight = WeightOfTime(m_pProcData, fPeriodMs);
    m_fFastWeight = WeightOfTime(m_pProcData, 0.005f * fPeriodMs);
}
void CPolyLfo::SetRate(float fHertz)
{
    if (fHertz > 0.0f) {
        SetIncrement(fHertz / m_pProcData.m_fFs * float(m_pProcData.m_lControlBlockSize), 1000.0f / fHertz);
    } else {
        // An increment of 0 makes Process put out the constant wave, whatever wave is set.
        m_fIncrement = 0.0f;
        m_fPeriodWeight = 1.0f;
        // A phase that is already waiting has priority. Phase 0.999 is near the top of a triangle.
        // A triangle or sine with a negative constant gets the asymmetry instead, which Warp turns
        // into 0, where both waves are at -1.
        if (!m_bNewPhase) { // with a new rate the wave goes on from the constant level of rate 0
            m_fNewPhase =
                m_bNegativeConstant && (m_lWave == kTriangle || m_lWave == kSine) ? float(m_fAsymmetry) : 0.999f;
            m_bNewPhase = true;
        }
    }
}
// Takes cycles per frame, where SetRate takes Hertz. A step of 0 leaves the phase alone, so no new
// one is set for the restart.
void CPolyLfo::SetStep(float f)
{
    if (f > 0.0f)
        SetIncrement(f * float(m_pProcData.m_lControlBlockSize), 1000.0f / (m_pProcData.m_fFs * f));
    else
        m_fIncrement = m_fPeriodWeight = m_fFastWeight = 0.0f;
}

// Just stores the plan: the fade itself gets its first value in Start. Mode 0 rises from 0 to 1,
// mode 1 falls from 1 to 0, and mode 2 turns the fade off in Process.
void CPolyLfo::SetDelay(float fTime)
{
    m_lFadeMode = fTime > 0.0f ? 0 : fTime < 0.0f ? 1 : 2;
    m_fFadeStart = fTime > 0.0f ? 0.0f : 1.0f;
    m_fFadeTarget = fTime < 0.0f ? 0.0f : 1.0f;
    m_fFadeWeight = fTime != 0.0f ? WeightOfTime(m_pProcData, std::abs(fTime)) : 0.0f;
    m_bGraphDirty = true;
}

void CPolyLfo::SetPhaseMode(long lMode)
{
    if (lMode >= 0 && lMode <= 2)
        m_lPhaseMode = lMode;
}

// Converts a phase in cycles, of which the fraction counts, into the inner range. In mode 0
// without asymmetry a triangle gets 0.5 for phase 0, where 2 * 0.5 - 1 = 0 and the wave rises. The
// asymmetry term moves that point so that it is still 0.5 after Warp.
float CPolyLfo::CalcOscFromPhase(float fPhase) const
{
    const double d = double(fPhase) - std::floor(double(fPhase));
    const bool bFromZero = m_lPhaseMode == 0 && (m_lWave == kTriangle || m_lWave == kSine);
    return float(Wrap(m_lPhaseMode == 2 ? 2.0 * d
                      : bFromZero       ? 2.0 * d + 0.5 + 0.5 * double(m_fAsymmetry)
                                        : 2.0 * d - 1.0));
}

// The inverse of CalcOscFromPhase. A phase that waits for the next block counts as the present
// one. In mode 2 the result lies between -0.5 and 0.5, in the other modes the range begins at 0.
float CPolyLfo::GetPhase() const
{
    const double q = m_bNewPhase ? double(m_fNewPhase) : m_dPhase;
    if (m_lPhaseMode == 2)
        return float(q * 0.5);
    if (m_lPhaseMode == 1)
        return float((q + 1.0) * 0.5);
    const double d =
        m_lWave == kTriangle || m_lWave == kSine ? q * 0.5 - 0.25 - 0.25 * double(m_fAsymmetry) : (q + 1.0) * 0.5;
    return float(d - std::floor(d));
}

// Doesn't touch m_dPhase, which belongs to the running block. RunPhases or CatchUp takes the new
// phase over. The value is stored before the flag that announces it.
void CPolyLfo::SetPhase(float fPhase)
{
    m_fNewPhase = CalcOscFromPhase(fPhase);
    m_bNewPhase = true;
}

void CPolyLfo::FollowPhase(float fPhase)
{
    // Whole cycles don't count: 0.9999999 and 0 are the same place, and so are -0.25 and 0.75.
    const float fAway = fPhase - GetPhase();
    if (std::abs(fAway - std::round(fAway)) > 1e-6f)
        SetPhase(fPhase);
}

void CPolyLfo::RandomSeed() { m_Random.m_uState = PlatformRandom32() & 0x7FFFFFFF; }

// Storage for copies is allocated once, by the first table that isn't empty. Longer copies are
// turned down after that, so the vector doesn't move and m_pTable stays valid. Shorter ones fit
// in.
void CPolyLfo::SetTableWaveshape(long lLength, float* pTable, bool bReference)
{
    if (!bReference && !m_vOwnTable.empty() && size_t(lLength) > m_vOwnTable.size())
        return;
    // The length first: a block that runs meanwhile must not read beyond a shorter table
    if (m_lTableLength > lLength)
        m_lTableLength = lLength;
    if (!bReference) {
        if (m_vOwnTable.empty())
            m_vOwnTable.resize(size_t(std::max(lLength, 0L)));
        std::copy_n(pTable, lLength, m_vOwnTable.begin());
        pTable = m_vOwnTable.data();
    }
    m_pTable = pTable;
    m_lTableLength = lLength;
    m_bGraphDirty = true;
}

// Begins a note. With start phase -1 the phase and the smoothing run on from the last note, while
// the fade, the cycle count and the sync state begin anew in any case.
void CPolyLfo::Start()
{
    m_fWatched = 0.0f;
    m_lCyclesLeft = m_lCycles;
    const float fPhase = m_fStartPhase;
    if (const int iRule = ToInt32(fPhase); iRule != -1) {
        // Smoothing begins at 0, and the settled flag keeps the next block from replacing that by
        // a long-running state.
        m_States.m_fSmooth = 0.0f;
        m_bSettled = true;
        if (iRule == -3) {
            // 1.0 is just outside the usual range: RunPhases writes it as the first value, the end
            // of a cycle, then wraps and marks the second value. That mark makes random waves
            // draw.
            m_dPhase = 1.0; // the next cycle begins at the second value
            m_bNewPhase = false;
        } else {
            SetPhase(iRule == -2 ? 0.0f : fPhase);
        }
    }
    m_fFade = m_fFadeStart;
    m_bRecordedPhase = m_bRateModUsed = false;
    // -1 means that no sync point waits.
    m_lSyncPoint = -1;
}

// Brings the oscillator to a fixed state, unlike Start: the random state is 0, the phase is the
// sync phase, and squares and kSampledInput begin settled. The settings stay, and so does the fade
// until Start.
void CPolyLfo::Reset()
{
    m_Random.m_uState = 0;
    m_States = {};
    m_States.m_fSmooth = -1.0f;
    m_bSettled = false;
    m_dPhase = CalcOscFromPhase(m_fSyncPhase);
    m_bNewPhase = false;
    m_bRecordedPhase = m_bRateModUsed = false;
    m_lCyclesLeft = m_lCycles;
    m_vCycleStarts[0] = 0;
}

// Counts a cycle when the values go from below 0 to 0 or above. Once none is left, the output is
// 0. Values have to come in order, since the last one is kept for the next call.
void CPolyLfo::CycleWatch(float* pValue)
{
    if (m_lCyclesLeft < 1) {
        *pValue = 0.0f;
        return;
    }
    if (m_fWatched < 0.0f && *pValue >= 0.0f)
        --m_lCyclesLeft;
    m_fWatched = *pValue;
}

void CPolyLfo::Process()
{
    if (!GetUsed())
        return;
    // The cycles are counted on the finished wave, after asymmetry, curve and fade.
    Process(1, 0, nullptr);
    if (m_lCyclesLeft != m_lCyclesUnlimited && m_pOutput)
        for (long j = 0; j < m_pProcData.m_lNumSubBlocks; ++j)
            CycleWatch(m_pOutput + j);
}

// Rounded so that sums are exact: the phase then doesn't depend on the blocks that led to it
static double OnGrid(double d)
{
    // A double has 53 bits, so multiples of 2^-40 and their sums are exact up to 8192, far beyond
    // what a phase needs.
    constexpr double kGrid = 0x1p40;
    return std::rint(d * kGrid) / kGrid;
}

// If this is true, a block changes nothing but the phase, so that Skip and ProcessLanes can use
// one formula for it. A flag in m_vCycleStarts[0] rules that out, because RunPhases has to report
// that cycle start.
bool CPolyLfo::IsPlain() const
{
    const long lWave = m_lWave;
    return m_lUsed && (lWave <= kRisingRamp || lWave == kSine) && m_fIncrement > 0.0f && m_fAsymmetry == 0.0f &&
           !m_pAsymmetryMod && m_fCurve == 0.0f && !m_pCurveMod && !m_bNewPhase && m_lSyncPoint == -1 &&
           !m_bRateModUsed && m_lFadeMode >= 2 && m_vCycleStarts[0] == 0;
}

// Leaves the object unchanged if it returns false, so the caller can go on with Process.
bool CPolyLfo::Skip()
{
    if (!IsPlain() || m_pRateMod || m_lCyclesLeft != m_lCyclesUnlimited)
        return false;
    const TControlSteps steps(m_pProcData);
    const long lLast = steps.m_lCount - 1;
    // The same sum as in RunPhases: full steps up to the last control block, and for that one its
    // share. So a skipped block ends at the phase that a rendered one would reach.
    const double dPhase =
        OnGrid(m_dPhase) + OnGrid(double(2.0f * m_fIncrement)) * (double(lLast) + double(steps.Share(lLast)));
    if (lLast < 0 || !(dPhase < 1.0)) // a cycle ends
        return false;
    m_dPhase = dPhase;
    m_lCycleStartIndex = -1;
    return true;
}

void CPolyLfo::CatchUp(double dBlocks)
{
    // A waiting phase is used up here, or it would undo the jump in the next block.
    const double dFrom = m_bNewPhase.Take() ? double(m_fNewPhase) : m_dPhase,
                 dTo = dFrom + 2.0 * double(m_fIncrement) * dBlocks;
    // Crossings lie at 0.5, 2.5 and so on. From 0 to 3 the floors are -1 and 1, which makes two
    // cycles.
    const auto cycles = [](double d) { return std::floor(0.5 * d - 0.25); }; // a sine rises through 0 there
    if (m_lCyclesLeft != m_lCyclesUnlimited)
        m_lCyclesLeft = std::max(m_lCyclesLeft - long(cycles(dTo) - cycles(dFrom)), 0L);
    m_dPhase = Wrap(dTo);
    // Many fade steps at once: each leaves 1 - weight of the distance, so with weight 0.1 two
    // blocks leave 0.81 of it.
    m_fFade = m_fFadeTarget + (m_fFade - m_fFadeTarget) * std::pow(1.0f - m_fFadeWeight, float(dBlocks));
    // 0 isn't below 0, so the next value can't count a crossing again that was counted above.
    m_fWatched = 0.0f;
    Forget();
}

// Renders up to four plain LFOs side by side. False: they have to run one by one, also if a cycle ends.
bool CPolyLfo::ProcessLanes(long lCount, ICGen** ppNodes)
{
    const TControlSteps steps(m_pProcData);
    const long lSteps = steps.m_lCount, lWave = m_lWave;
    if (!m_pOutput || m_pOutput == m_pDummyBuf || lSteps < 1)
        return false;
    const double dSteps = double(lSteps - 1) + double(steps.Share(lSteps - 1));
    TDouble4 vPhase, vStep;
    // All tests come before the first write, so that false leaves every node as it was. Lanes
    // without a node of their own repeat the last one, which keeps their numbers valid.
    for (long k = 0; k < 4; ++k) {
        CPolyLfo const& lfo = *static_cast<CPolyLfo*>(ppNodes[std::min(k, lCount - 1)]);
        if (!lfo.IsPlain() || lfo.m_lWave != lWave || lfo.m_pOutput != m_pOutput || lfo.m_pRateMod != m_pRateMod)
            return false;
        vPhase[k] = OnGrid(lfo.m_dPhase);
        vStep[k] = OnGrid(double(2.0f * lfo.m_fIncrement));
        if (!(vPhase[k] + vStep[k] * dSteps < 1.0))
            return false;
    }
    // The rate input may be connected as long as it is silent. One value other than 0 needs the
    // step by step sum in RunPhases.
    for (long i = 0; i < 4 * lSteps && m_pRateMod && m_fRateModDepth != 0.0f; ++i)
        if (m_pRateMod[i] != 0.0f)
            return false;
    WriteLanes(lCount, [&](auto write) {
        for (long j = 0; j < lSteps; ++j) {
            TFloat4 v = __builtin_convertvector(vPhase + vStep * double(int(j)), TFloat4);
            if (lWave == kTriangle) {
                v = 2.0f * Abs4(v) - 1.0f;
            } else if (lWave == kSine) {
                // The sine is a cubic: x goes from -0.5 to 0.5, and 0.5 * (3 - 1) = 1 at the top.
                // Shape has the same formula for curve 0, so a voice sounds alike on either way.
                const TFloat4 x = Abs4(v) - 0.5f;
                v = x * (3.0f - 4.0f * x * x);
            } else if (lWave == kFallingRamp) {
                v = -v;
            }
            write(m_pOutput + 4 * j, v);
        }
    });
    // Repeated lanes are left out here, or the last node would be written again.
    for (long k = 0; k < lCount; ++k) {
        CPolyLfo& lfo = *static_cast<CPolyLfo*>(ppNodes[k]);
        lfo.m_dPhase = vPhase[k] + vStep[k] * dSteps;
        lfo.m_lCycleStartIndex = -1;
    }
    return true;
}

// Writes the phase at every control block and marks those that begin a cycle
void CPolyLfo::RunPhases(long lOffset, long lStride)
{
    const TControlSteps steps(m_pProcData);
    double q = m_bNewPhase.Take() ? double(m_fNewPhase) : m_dPhase;
    const float fStep = 2.0f * m_fIncrement, fDepth = m_fRateModDepth;
    float* const pOut = m_pOutput + lOffset;
    float const* const pRate = m_pRateMod ? m_pRateMod + lOffset : nullptr;

    // Once a value other than 0 has been seen, the flag stays until Start or Reset. From then on
    // the phase no longer follows the set rate alone.
    if (pRate && fDepth != 0.0f && !m_bRateModUsed)
        for (long j = 0; j < steps.m_lCount && !m_bRateModUsed; ++j)
            m_bRateModUsed = pRate[j * lStride] != 0.0f;
    const bool bRateMod = pRate && fDepth != 0.0f && m_bRateModUsed;

    if (const long lSync = bRateMod || m_lSyncPoint == -1 ? -1 : m_lSyncPoint.Exchange(-1); lSync != -1) {
        // How far the phase moves up to the sync frame. Taking it off the wanted phase gives the
        // phase that this block has to begin with.
        const double dAhead = double(fStep) * double(lSync) * double(m_pProcData.m_fInvControlRate), dBefore = q;
        if (!m_bSyncRecorded) {
            q = Wrap(double(CalcOscFromPhase(m_fSyncPhase)) - dAhead);
        } else if (m_bRecordedPhase) {
            q = Wrap(double(m_fRecordedPhase) - dAhead);
        } else {
            // The first recorded sync point doesn't move anything: it notes the phase that the
            // later ones return to.
            m_fRecordedPhase = float(q + dAhead);
            m_bRecordedPhase = true;
        }
        // A jump back by more than half the range is a wrap, such as from 0.9999 to -1. A smaller
        // one is a correction within the cycle and marks nothing.
        if (q < dBefore - 1.0) // the cycle ends here, though by rounding it wasn't quite over
            m_vCycleStarts[0] = 1;
    }

    // The flag at 0 was carried over from the end of the last block.
    m_lCycleStartIndex = m_vCycleStarts[0] ? 0 : -1;
    const auto CycleEnds = [&](long j) { // before value j
        q = Wrap(q);
        m_vCycleStarts[j] = 1;
        // With j equal to the count the cycle belongs to the next block, which reports it as index
        // 0.
        if (j < steps.m_lCount)
            m_lCycleStartIndex = j;
    };
    // Place 0 is left out, since it holds the carried flag.
    std::fill_n(m_vCycleStarts.begin() + 1, steps.m_lCount, uint8_t(0));
    if (!bRateMod) { // straight lines from cycle to cycle
        const double dStep = OnGrid(double(fStep));
        q = OnGrid(q);
        for (long j = 0; j < steps.m_lCount;) {
            // The number of values that still fit below 1: from 0.5 with step 0.2 it is ceil(2.5)
            // = 3, namely 0.5, 0.7 and 0.9. The next would be 1.1 and wraps to -0.9. A step of 0
            // gives infinity, and the rest of the block is one line.
            const double dLeft = std::ceil((1.0 - q) / dStep);
            long lCount = std::max(steps.m_lCount - j, 1L);
            // At least one value, also for the phase 1.0 that Start can leave, or the loop would
            // stand still.
            if (dLeft < double(lCount))
                lCount = std::max(long(dLeft), 1L);
            float* const p = pOut + j * lStride;
            long i = 0;
            TDouble4 vi = { 0.0, 1.0, 2.0, 3.0 };
            for (; lStride == 1 && i + 4 <= lCount; i += 4, vi += 4.0)
                Store4(p + i, __builtin_convertvector(q + dStep * vi, TFloat4));
            for (; i < lCount; ++i)
                p[i * lStride] = float(q + dStep * double(int(i)));
            j += lCount;
            // The last value of the line counts with its share, which can be less than a full step
            // at the end of a block.
            q += dStep * (double(int(lCount - 1)) + double(steps.Share(j - 1)));
            // Written as a negation so that NaN gets in too and Wrap replaces it.
            if (!(q >= -1.0 && q < 1.0))
                CycleEnds(j);
        }
        m_dPhase = q;
        return;
    }
    const bool bLinear = m_eRateModMode != kExponentialRate;
    // Hertz turned into phase per control block; the factor 2 is there because a cycle is 2 long.
    const float fLinear = 2.0f * fDepth * float(m_pProcData.m_lControlBlockSize) / m_pProcData.m_fFs;
    for (long j = 0; j < steps.m_lCount; ++j) {
        pOut[j * lStride] = float(q);
        // A negative sum is held at 0: the phase can stop but doesn't run backwards.
        const float f = bLinear ? std::max(0.0f, fStep + fLinear * pRate[j * lStride])
                                : fStep * Octaves(fDepth * pRate[j * lStride]);
        q += double(f * steps.Share(j));
        if (!(q >= -1.0 && q < 1.0))
            CycleEnds(j + 1);
    }
    m_dPhase = q;
}

float CPolyLfo::Shape(float p, float c) const
{
    switch (m_lWave) {
    case kTriangle: return 2.0f * std::abs(p) - 1.0f;
    case kFallingRamp: return -p;
    case kRisingRamp: return p;
    case kSine: {
        const float x = std::abs(p) - 0.5f;
        if (c == 0.0f)
            return x * (3.0f - 4.0f * x * x);
        if (c > 0.0f) {
            // The steep part is narrowed by (1 + c)^4 and the rest clamped to the peaks. With c =
            // 1 it is 16 times steeper, close to a square.
            const float f = (1.0f + c) * (1.0f + c), u = std::clamp(x * f * f, -0.5f, 0.5f);
            return u * (3.0f - 4.0f * u * u);
        }
        // A polynomial of fifth order with slope 2w in the middle. For each w it reaches 1 at x =
        // 0.5 with slope 0, so the peaks stay. At c = -0.5 the middle is flat, and below that it
        // runs the other way.
        const float w = (2.0f * c + 1.0f) * 1.5707964f, x2 = x * x;
        return x * (2.0f * w + x2 * (8.0f * (2.5f - 2.0f * w) + 32.0f * (w - 1.5f) * x2));
    }
    case kTable: {
        float const* pTable = m_pTable;
        const long lLength = m_lTableLength;
        if (!pTable || lLength < 1)
            return p;
        // Linear interpolation that joins the end to the beginning. With 4 values, phase 0.875
        // gives 3.75: a quarter of the last value and three quarters of the first.
        const float x = (p * 0.5f + 0.5f) * float(lLength), fFloor = std::floor(x), f = x - fFloor;
        const long i = long(std::clamp(fFloor, 0.0f, float(lLength)));
        // The remainder also covers phase 1.0, where i equals the length and means the first
        // value.
        return (1.0f - f) * pTable[i % lLength] + f * pTable[(i + 1) % lLength];
    }
    default: return p;
    }
}

float CPolyLfo::Square(float p, float fTarget, float fWeight, float a, float& fState) const
{
    // With a = 0.5 the second half is half as long, so the exponent is 2 and the edge twice as
    // fast.
    if (a != 0.0f) // an edge takes the same share of its half, however long that is
        fWeight = std::min(0.999f, 1.0f - std::pow(1.0f - fWeight, 1.0f / (p < 0.0f ? 1.0f + a : 1.0f - a)));
    // With the tiny offset a target of 0 settles at 1e-10 and not among denormal numbers.
    return fState += fWeight * (fTarget - fState + 1e-10f);
}

// The value of a smoothed square at this phase after many cycles
float CPolyLfo::SettledSquare(float p, float fLow, float fWeight) const
{
    // Part of a step that is left after half a cycle
    const float fLeft = std::pow(std::max(1.0f - fWeight, 0.0f), 0.5f / m_fIncrement);
    const float fWay = 1.0f - std::pow(fLeft, p < 0.0f ? p + 1.0f : p) / (1.0f + fLeft);
    return p < 0.0f ? fLow + (1.0f - fLow) * fWay : 1.0f - (1.0f - fLow) * fWay;
}

// Noise through a low-pass at the LFO's rate: a state-variable filter whose damping the curve sets
void CPolyLfo::RunNoise(float* pOut, long lStride, long lCount, float fStep, float c, TRandomSequence& random,
                        TStates& states) const
{
    const float fDamping = std::clamp(1.4f - 1.39f * std::abs(c), 0.01f, 1.4f);
    // 0.8: from 1 on the filter rings forever
    const float fHighest = 0.8f * (0.207f * fDamping * fDamping + 2.0f - fDamping);
    // The lower limit keeps the gain below finite when the step is 0.
    const float f =
        std::clamp(2.0f * float(std::sin(std::numbers::pi * double(std::min(fStep, 0.5f)))), 1e-6f, fHighest);
    const float fGain = std::sqrt(fDamping / f);
    // The level of what sounds stays the same when the rate changes
    const float fRescale = states.m_fGain > 0.0f ? states.m_fGain / fGain : 1.0f;
    // Scaled by old gain / new gain: from gain 2 to 4 the states are halved, and their product
    // with the gain stays.
    float fLow = states.m_fLow * fRescale, fBand = states.m_fBand * fRescale;
    states.m_fGain = fGain;
    for (long j = 0; j < lCount; ++j) {
        // The band goes first, since the low-pass adds the band of the same step.
        fBand += f * (random() + 1e-10f - fDamping * fBand - fLow);
        fLow += f * fBand;
        pOut[j * lStride] = fGain * fLow;
    }
    states.m_fLow = fLow;
    states.m_fBand = fBand;
}

void CPolyLfo::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    // With ppNodes, lOffset is the number of nodes. After RunGroup it is the place of this node's
    // first value in the interleaved buffer.
    if (!GetUsed() || (ppNodes && lStride == 4 && lOffset <= 4 && ProcessLanes(lOffset, ppNodes)))
        return;
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    if (!m_pOutput || m_pOutput == m_pDummyBuf)
        return;
    const TControlSteps steps(m_pProcData);
    // Just this local wave turns constant at rate 0. RunPhases still follows m_lWave, so sync
    // points and waiting phases are handled meanwhile.
    const long lCount = steps.m_lCount, lWave = m_fIncrement == 0.0f ? long(kConstant) : long(m_lWave);
    float* const pOut = m_pOutput + lOffset;
    const float fAsymmetry = m_fAsymmetry, fSetCurve = m_fCurve;
    const auto Mod = [&](float const* pMod, long j) { return pMod ? pMod[lOffset + j * lStride] : 0.0f; };
    // An empty block must not read an input. Noise and the smoothing weights use this first curve
    // value for the whole block, stateless waves read it for each value.
    const float fFirstCurve = lCount ? fSetCurve + Mod(m_pCurveMod, 0) : fSetCurve;

    if (m_lWave == kNoise) {
        float fStep = m_fIncrement;
        // Noise has no phase to sum up, so one rate per block is enough, and a cycle of 1 replaces
        // the 2 in RunPhases.
        if (m_pRateMod && m_fRateModDepth != 0.0f && lCount) {
            const float m = m_fRateModDepth * Mod(m_pRateMod, 0);
            fStep = m_eRateModMode == kExponentialRate
                        ? fStep * Octaves(m)
                        : std::max(0.0f, fStep + m * float(m_pProcData.m_lControlBlockSize) / m_pProcData.m_fFs);
        }
        if (lWave == kNoise)
            RunNoise(pOut, lStride, lCount, fStep, fFirstCurve, m_Random, m_States);
        m_vCycleStarts[0] = 0;
    } else {
        RunPhases(lOffset, lStride);
        // Random ramps keep their straight phase: for them the asymmetry sets how much of the old
        // value a draw keeps.
        if (m_lWave != kRandomRamps && (fAsymmetry != 0.0f || m_pAsymmetryMod))
            for (long j = 0; j < lCount; ++j)
                pOut[j * lStride] = Warp(pOut[j * lStride], fAsymmetry + Mod(m_pAsymmetryMod, j), 0.9999f);
    }

    const float fMix = std::clamp(fAsymmetry, 0.0f, 1.0f);
    // Asymmetry 0 takes a wholly new value, 0.25 keeps a quarter of the old one, and 1 holds it
    // for good.
    const auto Draw = [&] { m_States.m_fHeld = fMix * m_States.m_fHeld + (1.0f - fMix) * m_Random(); };
    switch (lWave) {
    case kConstant:
        for (long j = 0; j < lCount; ++j)
            pOut[j * lStride] = m_bNegativeConstant ? -1.0f : 1.0f;
        break;
    case kUnipolarSquare:
    case kBipolarSquare: {
        const float fWeight = WeightForCurve(m_fFastWeight, fFirstCurve, 199.0f, -1.0f);
        // After Forget or Reset the state is calculated from the phase, so no slide from an old
        // level is heard. An empty block leaves this to the next one.
        if (!m_bSettled && lCount && fWeight >= 0.0f)
            m_States.m_fSmooth = SettledSquare(pOut[0], lWave == kUnipolarSquare ? 0.0f : -1.0f, fWeight);
        m_bSettled = m_bSettled || lCount > 0;
        for (long j = 0; j < lCount; ++j) {
            float& p = pOut[j * lStride];
            const float fTarget = p < 0.0f ? 1.0f : lWave == kUnipolarSquare ? 0.0f : -1.0f;
            const float a = std::clamp(fAsymmetry + Mod(m_pAsymmetryMod, j), -0.99f, 0.99f);
            p = fWeight < 0.0f ? fTarget
                               : Square(p, fTarget, WeightOfShare(fWeight, steps.Share(j)), a, m_States.m_fSmooth);
        }
        break;
    }
    case kSampleAndHold:
        for (long j = 0; j < lCount; ++j) {
            if (m_vCycleStarts[j])
                Draw();
            pOut[j * lStride] = m_States.m_fHeld;
        }
        break;
    case kSmoothRandom:
    case kSampledInput: {
        const bool bSampled = lWave == kSampledInput;
        // Without an input the phase stays in the buffer as it is.
        if (bSampled && !m_pSampled)
            break;
        const float fWeight = bSampled ? WeightForCurve(m_fFastWeight, fFirstCurve, 799.0f, 1.0f)
                                       : WeightForCurve(m_fPeriodWeight, fFirstCurve, 3.0f, 1.0f);
        // Both states begin at the input's present value. The order of the conditions matters:
        // kSmoothRandom and empty blocks must not change the flag.
        if (bSampled && lCount && !std::exchange(m_bSettled, true))
            m_States.m_fSmooth = m_States.m_fHeld = Mod(m_pSampled, 0);
        for (long j = 0; j < lCount; ++j) {
            if (m_vCycleStarts[j])
                bSampled ? void(m_States.m_fHeld = Mod(m_pSampled, j)) : Draw();
            pOut[j * lStride] = m_States.m_fSmooth +=
                WeightOfShare(fWeight, steps.Share(j)) * (m_States.m_fHeld - m_States.m_fSmooth);
        }
        break;
    }
    case kRandomRamps:
        for (long j = 0; j < lCount; ++j) {
            if (m_vCycleStarts[j]) {
                // The old goal becomes the new beginning, so ramps join without a jump. From 0.2
                // to 0.8, phase 0 gives 0.5.
                m_States.m_fSmooth = m_States.m_fHeld;
                Draw();
            }
            float& p = pOut[j * lStride];
            p = m_States.m_fSmooth + (p * 0.5f + 0.5f) * (m_States.m_fHeld - m_States.m_fSmooth);
        }
        break;
    case kNoise: break;
    default:
        // Shortcut for the common case, with the results that Shape gives for curve 0.
        if (lStride == 1 && !m_pCurveMod && fSetCurve == 0.0f && (lWave == kTriangle || lWave == kSine)) {
            if (lWave == kTriangle)
                for (long j = 0; j < lCount; ++j)
                    pOut[j] = 2.0f * std::abs(pOut[j]) - 1.0f;
            else
                for (long j = 0; j < lCount; ++j) {
                    const float x = std::abs(pOut[j]) - 0.5f;
                    pOut[j] = x * (3.0f - 4.0f * x * x);
                }
            break;
        }
        for (long j = 0; j < lCount; ++j) {
            float& p = pOut[j * lStride];
            const float c = fSetCurve + Mod(m_pCurveMod, j);
            p = Shape(p, c);
            // Sine has its curve in Shape already, and a table doesn't use it.
            if (lWave <= kRisingRamp)
                p = Bend(p, c);
        }
        break;
    }

    if (const long lFade = m_lFadeMode; lFade < 2)
        for (long j = 0; j < lCount; ++j) {
            m_fFade += WeightOfShare(m_fFadeWeight, steps.Share(j)) * (m_fFadeTarget - m_fFade);
            // The fourth power makes a fade-in begin gently: 0.5 becomes 0.0625. A fade-out uses
            // the plain value.
            pOut[j * lStride] *= lFade == 0 ? m_fFade * m_fFade * m_fFade * m_fFade : m_fFade;
        }
    // Hands a cycle that begins behind the last value to the next block. An empty block copies
    // place 0 onto itself and so keeps the flag.
    if (m_lWave != kNoise)
        m_vCycleStarts[0] = m_vCycleStarts[lCount];
}

// The graph starts all random numbers and smoothing anew, so that the same settings always look the same
long CPolyLfo::GetGraphData(float* pOut, long lPoints, float fRate, float fRandomRate, float fPhase)
{
    // Cleared before the settings are read, so a change during drawing marks the graph again.
    m_bGraphDirty = false;
    long lWave = m_lWave;
    if (lWave < 0 || lPoints < 1)
        return 0;
    const bool bRandom = lWave == kSampleAndHold || lWave == kSmoothRandom || lWave == kNoise || lWave == kRandomRamps;
    const float fShown = bRandom                  ? fRandomRate
                         : lWave == kSampledInput ? 5.0f
                                                  : fRate,
                fStep = 2.0f * fShown / float(lPoints);
    // The width counts as one second with lPoints values, so a cycle lasts 1000 / fShown
    // milliseconds.
    const auto Weight = [&](float fPeriods) {
        return fShown > 0.0f ? SmoothingWeight(fPeriods * 1000.0f / fShown, float(lPoints)) : 1.0f;
    };
    const float fAsymmetry = m_fAsymmetry, c = m_fCurve, a = std::clamp(fAsymmetry, -0.99f, 0.99f),
                fFresh = 1.0f - std::clamp(fAsymmetry, 0.0f, 1.0f);
    // Also true for NaN. Then a straight line is drawn.
    if (!(fStep > 0.0f))
        lWave = kConstant;

    TStates states;
    TRandomSequence& random = m_GraphRandom;
    // The clamp keeps the conversion to an integer in range. With kSmoothRandom the asymmetry
    // picks the sequence: 0.5 gives 364.
    random.m_uState = lWave == kNoise          ? 0
                      : lWave == kSmoothRandom ? uint32_t(int32_t(std::clamp(727.0f * fAsymmetry + 1.0f, -1e6f, 1e6f)))
                                               : 124;
    if (lWave == kNoise) {
        RunNoise(pOut, 1, lPoints, fStep, c, random, states);
        return lPoints;
    }
    const float fSquare = WeightForCurve(Weight(0.005f), c, 199.0f, -1.0f),
                fSmooth = WeightForCurve(Weight(1.0f), c, 3.0f, 1.0f);
    const float fStairs = std::abs(c) <= 1e-10f ? Weight(0.005f)
                          : c <= -1.0f          ? 1.0f
                                                : Weight(0.005f * (c > 0.0f ? 1.0f + 799.0f * c * c : 1.0f + c));
    states.m_fSmooth = lWave == kSampledInput ? -1.0f : 0.0f;
    float fRamp = CalcOscFromPhase(fPhase);
    for (long i = 0; i < lPoints; ++i) {
        // The ramp is set to exactly -1 at each wrap, so this finds the first point of a cycle.
        const bool bStart = fRamp < -0.9999f;
        float p = lWave != kRandomRamps && fAsymmetry != 0.0f ? Warp(fRamp, fAsymmetry, 0.99f) : fRamp;
        switch (lWave) {
        case kConstant: p = m_bNegativeConstant ? -1.0f : 1.0f; break;
        case kUnipolarSquare:
        case kBipolarSquare: {
            const float fTarget = p < 0.0f ? 1.0f : lWave == kUnipolarSquare ? 0.0f : -1.0f;
            p = fSquare < 0.0f ? fTarget : Square(p, fTarget, fSquare, a, states.m_fSmooth);
            break;
        }
        case kSampleAndHold: p = states.m_fHeld = bStart ? fFresh * random() : states.m_fHeld; break;
        case kSmoothRandom:
            states.m_fHeld = bStart ? fFresh * random() : states.m_fHeld;
            p = states.m_fSmooth += fSmooth * (states.m_fHeld - states.m_fSmooth);
            break;
        case kSampledInput: // stairs
            // The sampled signal is a line from -1 to 1 across the graph: point 50 of 100 gives 0.
            states.m_fHeld = fRamp == -1.0f ? 2.0f * float(i) / float(lPoints) - 1.0f : states.m_fHeld;
            p = states.m_fSmooth += fStairs * (states.m_fHeld - states.m_fSmooth);
            break;
        case kRandomRamps:
            if (bStart) {
                states.m_fSmooth = states.m_fHeld;
                states.m_fHeld = (1.0f - fFresh) * states.m_fHeld + fFresh * random();
            }
            p = states.m_fSmooth + (fRamp * 0.5f + 0.5f) * (states.m_fHeld - states.m_fSmooth);
            break;
        default:
            p = Shape(p, c);
            if (lWave <= kRisingRamp)
                p = Bend(p, c);
            break;
        }
        pOut[i] = p;
        fRamp += fStep;
        // The rest beyond 1 is dropped, unlike in RunPhases, because the tests for a cycle's first
        // point need -1.
        fRamp = fRamp >= 1.0f ? -1.0f : fRamp;
    }
    return lPoints;
}
}
