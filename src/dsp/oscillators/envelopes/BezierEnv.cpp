/*
 * Runs an envelope of two cubic Bezier curves, attack and decay, with one value per control block.
 * A clock goes from 0 to 1 through each segment, and the curve parameter m_t is moved until the
 * curve's x has caught up with it; y at that parameter is the output. While the gate is held, the
 * clock waits at the sustain place within the decay, and a release goes on from there. Start
 * copies steps and inner points for the note and lets the velocity change the copies, so new
 * settings of these wait for the next Start.
 */
#include "dsp/oscillators/envelopes/BezierEnv.h"
#include "framework/ControlSteps.h"
#include <algorithm>

inline namespace vxdsp {

static float Bezier(float p0, float p1, float p2, float p3, float t)
{
    const double u = 1.0 - double(t), d = t;
    return float(u * u * u) * p0 + float(3.0 * d * u * u) * p1 + float(3.0 * d * d * u) * p2 + float(d * d * d) * p3;
}

// Finds the t with x(t) = fWanted by bisection: x never falls between 0 and 1
template <class F> static float FindX(F&& x, float fWanted, float fTolerance, float fLow = 0.0f)
{
    // A caller that knows a t before the wanted one passes it as fLow, which shortens the search
    // and keeps t from going back. After 30 halvings the last middle is taken, whatever its error.
    float fHigh = 1.0f, t = 0.5f * (fLow + fHigh);
    for (int i = 0; i < 30; ++i, t = 0.5f * (fLow + fHigh)) {
        const float f = x(t);
        if (std::abs(fWanted - f) <= fTolerance)
            break;
        (f < fWanted ? fLow : fHigh) = t;
    }
    return t;
}

CBezierEnv::CBezierEnv(CProcData& procData, long lIndex) : CGen(procData), m_lIndex(lIndex)
{
    m_afStep[0] = m_afNoteStep[0] = StepOf(m_afTime[0]);
    m_afStep[1] = m_afNoteStep[1] = StepOf(m_afTime[1]);
    std::fill_n(m_afNoteP1x, 2, 0.5f);
    std::fill_n(m_afNoteP2x, 2, 0.5f);
    std::fill_n(m_afNoteP1y, 2, 0.5f);
    std::fill_n(m_afNoteP2y, 2, 0.5f);
}

float CBezierEnv::StepOf(float fTime) const
{
    const float fBlock = float(m_pProcData.m_lControlBlockSize) * 1000.0f / m_pProcData.m_fFs;
    // The part of a segment that one block covers: 32 frames at 48000 Hz last 0.667 ms, so 10 ms
    // give 0.0667. A time no longer than a block, 0 included, takes one step and is not divided
    // by.
    return fBlock < fTime ? fBlock / fTime : 1.0f;
}

void CBezierEnv::SetEnvTime(long lWhich, float fTime)
{
    if (!(fTime >= 0.0f))
        return;
    switch (lWhich) {
    case 0:
    case 4:
        m_afTime[0] = fTime;
        m_afStep[0] = StepOf(fTime);
        return;
    case 1:
    case 5:
        // Index 5 counts from the start of the attack: 300 ms after an attack of 100 ms leave a
        // decay of 200. It uses the attack time of this moment, so the attack has to be set first.
        m_afTime[1] = lWhich == 1 ? fTime : std::max(0.0f, fTime - m_afTime[0]);
        m_afStep[1] = StepOf(m_afTime[1]);
        break;
    case 2:
    case 6: m_afTime[2] = lWhich == 2 ? fTime : std::max(0.0f, fTime - m_afTime[0]); break;
    case 3: m_afTime[3] = fTime; return;
    default: return;
    }
    SetSustainPlace();
}

void CBezierEnv::SetSustainPlace()
{
    // The shortened time is stored: a longer decay set afterwards does not bring the former
    // sustain time back.
    m_afTime[2] = std::min(m_afTime[2], m_afTime[1]);
    m_fSustainPlace = m_afTime[1] > 0.0f ? m_afTime[2] / m_afTime[1] : 1.0f;
}

void CBezierEnv::SetEnvAD(float* pPair, float x) const
{
    const float fAttack = m_afTime[0], fDecay = m_afTime[1], fBoth = fAttack + fDecay;
    x = std::clamp(x, 0.0f, 1.0f);
    if (fBoth == 0.0f) {
        pPair[0] = pPair[1] = 0.0f;
        return;
    }
    if (fAttack == 0.0f)
        pPair[0] = 0.0f;
    if (fDecay == 0.0f)
        pPair[1] = 0.0f;
    // With an attack of 100 ms and a decay of 300 the split is at 0.25, so x = 0.5 becomes 400 *
    // 0.25 / 300 = 0.333 of the decay, and the attack's value stays.
    const float fSplit = fAttack / fBoth;
    if (x <= fSplit && fAttack > 0.0f)
        pPair[0] = std::clamp(x * fBoth / fAttack, 0.0f, 1.0f);
    else if (x > fSplit && fDecay > 0.0f)
        pPair[1] = std::clamp(fBoth * (x - fSplit) / fDecay, 0.0f, 1.0f);
}

float CBezierEnv::SetInnerX(float* pX, long lWhich, float x)
{
    x = std::clamp(x, 0.0f, 1.0f);
    if (lWhich == 0 || lWhich == 1)
        pX[lWhich] = x;
    else if (lWhich == 4)
        SetEnvAD(pX, x);
    return x;
}

// Turns the four points into coefficients of 1, t, t^2 and t^3; their sum is p3, the value at t =
// 1.
CBezierEnv::TCubic::TCubic(float p0, float p1, float p2, float p3)
    : m_a{ p0, 3.0f * (p1 - p0), 3.0f * (p0 - 2.0f * p1 + p2), p3 - p0 + 3.0f * (p1 - p2) }
{}

CBezierEnv::TCurve CBezierEnv::CurveOf(long s) const
{
    return { { m_afP0x[s], m_afNoteP1x[s], m_afNoteP2x[s], m_afP3x[s] },
             { m_afP0y[s], m_afNoteP1y[s], m_afNoteP2y[s], m_afP3y[s] } };
}

void CBezierEnv::ApplyVelocity()
{
    const float v = m_fVelocity, a = m_fVelocityAmount;
    if (v == 0.0f || a == 0.0f)
        return;
    const bool bHard = v > 0.75f;
    const float fRise = 4.0f * a * (v - 0.75f);
    // The limits matter most for x: between ends at 0 and 1, inner points in this range give an x
    // that never falls, as FindX requires.
    const auto Scale = [](float& f, float fFactor) { f = std::clamp(f * fFactor, 0.0f, 1.0f); };
    switch (m_lVelocityMode) {
    case kAttackTime:
    case kDecayTime: {
        const float fSoft = (0.75f - v) * (a <= 1.0f ? a : 0.25f * (a - 1.0f) + 1.0f);
        // Velocity 0.75 changes nothing. With an amount of 1, velocity 1 doubles the attack's step
        // and 0.25 takes two thirds of it, so the attack lasts 1.5 times as long. The decay is
        // divided by the factor and so goes the other way. The lower limit keeps the step above 0
        // for large amounts.
        const float f = std::max(bHard ? 1.0f + fRise : 1.0f - 2.0f / 3.0f * fSoft, 0.001f);
        if (m_lVelocityMode == kAttackTime)
            m_afNoteStep[0] *= f;
        else
            m_afNoteStep[1] /= f;
        break;
    }
    case kAttackCurve: {
        const float f = bHard ? -fRise : v * a * (4.0f / 3.0f);
        Scale(m_afNoteP1x[0], 1.0f + f);
        Scale(m_afNoteP2x[0], 1.0f + f);
        Scale(m_afNoteP1y[0], 1.0f - f);
        Scale(m_afNoteP2y[0], 1.0f - f);
        break;
    }
    case kDecayCurve: {
        const float f = bHard ? 1.0f + fRise : 1.0f - 2.0f / 3.0f * (0.75f - v) * a;
        for (float* p : { &m_afNoteP1x[1], &m_afNoteP2x[1], &m_afNoteP1y[1], &m_afNoteP2y[1] })
            Scale(*p, f);
        break;
    }
    }
}

void CBezierEnv::Start()
{
    m_lSegment = kAttack;
    m_lGate = kHeld;
    m_t = m_fClock = 0.0f;
    m_y = m_afP0y[0];
    m_fReleaseRatio = 1.0f;
    for (int s = 0; s < 2; ++s) {
        m_afNoteStep[s] = m_afStep[s];
        m_afNoteP1x[s] = m_afP1x[s];
        m_afNoteP2x[s] = m_afP2x[s];
        m_afNoteP1y[s] = m_afP1y[s];
        m_afNoteP2y[s] = m_afP2y[s];
    }
    // Has to follow the copying, since it scales the copies in place.
    ApplyVelocity();
}

void CBezierEnv::Reset()
{
    m_lSegment = kFinished;
    m_lGate = kOff;
    m_t = m_fClock = m_y = 0.0f;
    m_fReleaseRatio = 1.0f;
}

float CBezierEnv::GetSustainLevel() const
{
    const auto x = [&](float t) { return Bezier(m_afP0x[1], m_afP1x[1], m_afP2x[1], m_afP3x[1], t); };
    const float t = FindX(x, m_fSustainPlace, std::max(0.001f, 0.1f * m_afStep[1]));
    return std::max(0.0f, Bezier(m_afP0y[1], m_afP1y[1], m_afP2y[1], m_afP3y[1], t));
}

void CBezierEnv::Process(long lCount, long, ICGen** ppEnvelopes)
{
    for (long i = 0; ppEnvelopes && i < std::min(lCount, 4L); ++i)
        static_cast<CBezierEnv*>(ppEnvelopes[i])->BezierProcess(false);
}

// Goes on along the decay from its sustain point
void CBezierEnv::Release()
{
    if (m_lSegment == kAttack) {
        m_lSegment = kDecay;
        m_t = m_fClock = 0.0f;
    }
    // A release before the sustain point jumps ahead to it; the gate then goes to kOff, so this
    // happens once per note.
    m_fClock = std::max(m_fClock, m_fSustainPlace);
    m_lGate = kOff;
}

void CBezierEnv::Skip(float fBlocks)
{
    if (!(fBlocks > 0.0f))
        return;
    if (GetSignal() && !m_lFreeRunning && m_lGate == kReleased)
        Release();
    while (GetSignal()) {
        const float fStep = m_afNoteStep[m_lSegment];
        const bool bHolds = m_lSegment == kDecay && !m_lFreeRunning && m_lGate == kHeld;
        // Blocks until the segment ends or the sustain place is reached. With a step of 0.1 and
        // the clock at 0.4, an attack has 6 left, so 10 blocks end it and carry 4 into the decay.
        const float fLeft = std::max((bHolds ? m_fSustainPlace : 1.0f) - m_fClock, 0.0f) / fStep;
        if (bHolds || fBlocks < fLeft) {
            m_fClock += std::min(fBlocks, fLeft) * fStep;
            const TCubic x = CurveOf(m_lSegment).x;
            m_t = FindX(x, m_fClock, 0.1f * fStep, m_t);
            return;
        }
        fBlocks -= fLeft;
        m_lSegment = m_lSegment == kAttack ? kDecay : kFinished;
        m_t = m_fClock = 0.0f;
    }
}

void CBezierEnv::BezierProcess(bool bOnesWhenStraight)
{
    if (!GetUsed() || !m_pOutput)
        return;
    const TControlSteps steps(m_pProcData);
    if (!GetSignal()) {
        m_y = m_bHoldEnd ? m_afP3y[1] : 0.0f;
        std::fill_n(m_pOutput, steps.m_lCount, m_y);
        return;
    }
    if (m_lSegment == kAttack && m_afTime[0] == 0.0f)
        m_lSegment = kDecay;
    TCurve curve = CurveOf(m_lSegment);
    const auto X = [&](float t) { return curve.x(t); };
    const auto Y = [&](float t) { return curve.y(t); };
    // The clock, the gate and m_y stay as they are in this case, so the decay does not move on.
    if (bOnesWhenStraight && m_lSegment == kDecay && m_afP1x[1] == m_afP2x[1]) {
        std::fill_n(m_pOutput, steps.m_lCount, 1.0f);
        return;
    }
    for (long j = 0; j < steps.m_lCount; ++j) {
        bool bRelease = false;
        if (GetSignal() && !m_lFreeRunning) {
            if (m_lGate == kReleased) {
                Release();
                curve = CurveOf(kDecay);
                bRelease = true;
            } else if (m_lGate == kHeld && m_lSegment == kDecay && m_fClock >= m_fSustainPlace) {
                // The clock is not advanced, so the level holds until the gate changes.
                m_pOutput[j] = m_y = Y(m_t);
                continue;
            }
        }
        // The curve's parameter follows the clock in steps of equal size, and after 16 of them, where x hardly rises,
        // by bisection
        int iSteps = 0;
        while (GetSignal() && X(m_t) < m_fClock) {
            const float fStep = m_afNoteStep[m_lSegment];
            m_t = ++iSteps < 16 ? m_t + fStep : FindX(X, m_fClock, 0.1f * fStep, m_t);
            if (iSteps >= 16 && m_t < 1.0f)
                break;
            if (!(m_t < 1.0f)) { // also for NaN: the envelope has to end
                m_lSegment = m_lSegment == kAttack ? kDecay : kFinished;
                curve = CurveOf(kDecay);
                // What the clock had beyond the end is dropped here, whereas Skip carries it into
                // the next segment.
                m_t = m_fClock = 0.0f;
            }
        }
        if (!GetSignal()) {
            m_pOutput[j] = m_y = m_bHoldEnd ? m_afP3y[1] : 0.0f;
            continue;
        }
        const float y = Y(m_t);
        // m_y still holds the value before the release. Released at 0.8 onto a curve at 0.5, the
        // ratio is 1.6, the factor that joins the two; the output itself is not scaled by it.
        // Below 0.0001, y counts as 0.0001 to keep the ratio bounded.
        if (bRelease && y > 0.0f)
            m_fReleaseRatio = y > 0.0001f ? m_y / y : m_y * 10000.0f;
        m_pOutput[j] = m_y = y;
        m_fClock += m_afNoteStep[m_lSegment] * steps.Share(j);
    }
}

float CBezier::GetValue(float x, float fTolerance) const
{
    // The negated test also sends NaN to the first value. The second part leaves x from 1 on to
    // the next test, even if the tolerance is that large.
    if (!(x > 0.0f) || (x < 1.0f && x <= fTolerance))
        return m_afY[0];
    if (x >= 1.0f)
        return m_afY[3];
    const float t = FindX([&](float u) { return Bezier(0.0f, m_afX[1], m_afX[2], 1.0f, u); }, x, fTolerance);
    return Bezier(m_afY[0], m_afY[1], m_afY[2], m_afY[3], t);
}
}
