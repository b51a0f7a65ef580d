/*
 * Runs envelopes whose value covers a part of the way to a target in each control block until it
 * passes an end. Settings and stage changes only clear m_pAimed; Aim then computes the course of
 * the current stage just before it is used. SetStart has to come before Start, since it works out
 * the level and the attack's weight. RenderLanes steps four envelopes at once while none of them
 * ends a stage, and hands the rest of the blocks to Render and Step, which also handle fades and
 * partial blocks.
 */
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/LaneGroup.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

float CADSRrc::ModFactor(float f)
{
    // The result multiplies a weight, so a larger f makes a stage slower: 1 gives (4/3)^-8, about
    // 0.1. The lower limit keeps the division finite for f at or below -3.
    f = std::max(f + 3.0f, 0.01f);
    f *= f;
    f *= f;
    return 1.0f / (f * f * 0.00015241579f); // 3 to the power of -8
}

void CADSRrc::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    m_pOutput = Out(pBuffer);
    Changed();
}

void CADSRrc::SetDecay(float fTime)
{
    m_afWeight[kDecay] = WeightOfTime(m_pProcData, fTime);
    Changed();
    m_bGraphChanged = true;
}
void CADSRrc::SetRelease(float fTime)
{
    m_afWeight[kRelease] = WeightOfTime(m_pProcData, fTime);
    Changed();
    m_bGraphChanged = true;
}
void CADSRrc::SetSusTime(float fTime)
{
    m_afWeight[kSustain] = WeightOfTime(m_pProcData, std::abs(fTime));
    m_fSustainTime = fTime;
    Changed();
}

float CADSRrc::SetStart(float fVelocity, bool bRestart)
{
    if (bRestart)
        m_Course.m_fValue = 0.0f;
    // At 0 every end would be reached already
    m_fLevel = std::max(1.0f - m_fVeloToLevel + m_fVeloToLevel * fVelocity, 1e-9f);
    const float fSoft = 1.0f - fVelocity, fSoft3 = fSoft * fSoft * fSoft;
    // At velocity 0.5 the cube is 0.125, so times of 100 and 0 ms give an attack of 12.5 ms.
    const float fTime = m_fAttackTime * fSoft3 + m_fMaxVeloAttackTime * (1.0f - fSoft3);
    const float fSteps = fTime * 0.001f * m_pProcData.m_fFs * m_pProcData.m_fInvControlRate;
    m_fAttackTarget = m_fLevel * m_fOvershoot;
    // An attack from 0 meets m_fLevel after fSteps blocks, when 1 - 1 / m_fOvershoot of the way to
    // the target is left. With 1.1 and 10 steps that is 0.0909, so each block keeps 0.787 of the
    // distance and the weight is 0.213.
    m_afWeight[kAttack] = fSteps > 0.0f ? 1.0f - std::pow(1.0f - 1.0f / m_fOvershoot, 1.0f / fSteps) : 1.0f;
    Changed();
    return fSteps;
}

void CADSRrc::Start()
{
    m_Course.m_fValue = std::max(m_Course.m_fValue, 0.0f);
    SetStage(kAttack);
}
void CADSRrc::Stop()
{
    if (m_lStage != kShutdown && m_lStage != kIdle) // an envelope that has ended stays so
        SetStage(kRelease);
}
void CADSRrc::Shutdown(long lSteps)
{
    if (m_lStage == kIdle || (m_lStage == kShutdown && m_fShutdownLeft <= float(lSteps)))
        return;
    m_fShutdownStep = lSteps > 0 ? -m_Course.m_fValue / float(lSteps) : 0.0f;
    m_fShutdownLeft = float(lSteps);
    SetStage(kShutdown);
}
void CADSRrc::Reset()
{
    m_Course.m_fValue = 0.0f;
    SetStage(kIdle);
}

// Computes m_Course from the settings, for the stages up to kSustain
void CADSRrc::Aim()
{
    m_pAimed.Exchange(m_pOutput); // before the settings are read: a later change then counts in the next call
    const float fLevel = m_fLevel, fSustain = m_fSustain * fLevel, fZero = kZeroLevel * fLevel, fTime = m_fSustainTime;
    const bool bSilent = m_fSustain == 0.0f, bFalls = fTime < 0.0f || (fTime == 0.0f && bSilent);
    // Without a sustain time the decay goes on for good, so that a new level is approached at its speed
    const float fDecayTarget = bSilent ? fZero : fTime != 0.0f ? 0.9f * fSustain : fSustain;
    // Indexed by stage. A stage that has to end needs a target beyond its end: with level 1,
    // sustain 0.5 and a sustain time, the decay heads for 0.45 and ends at 0.5.
    const float afTarget[] = { kZeroLevel, m_fAttackTarget, fDecayTarget,
                               bFalls         ? fZero
                               : fTime > 0.0f ? fLevel
                                              : fSustain };
    // kNever is NaN, for which <, > and >= are false, so neither IsOver nor the tests below can
    // end such a stage.
    const float afEnd[] = { 0.0f, fLevel, bSilent || fTime != 0.0f ? fSustain : kNever,
                            bFalls && m_bStopOnSusNull ? 0.0f : kNever };
    // A new level or sustain can lie beyond the value already: it goes on from there instead of jumping
    const float fValue = m_Course.m_fValue;
    if (m_lStage == kAttack && fValue > fLevel)
        m_lStage = kDecay;
    if (m_lStage == kDecay && fValue < afEnd[kDecay])
        m_lStage = kSustain;
    const long lStage = m_lStage;
    m_Course = { fValue, m_afWeight[lStage == kSustain && fTime == 0.0f ? long(kDecay) : lStage], afTarget[lStage],
                 afEnd[lStage] };
}

// Whether the end is reached or passed on the way to the target
template <class V> static auto IsOver(V next, V target, V end) { return (next - end) * (target - end) >= 0.0f; }

float CADSRrc::Step(float fShare)
{
    float& fValue = m_Course.m_fValue;
    if (m_lStage == kIdle)
        return 0.0f;
    if (m_lStage == kShutdown) {
        // A fade from 1 in four steps gives 0.75, 0.5, 0.25 and 0; the step after that finds
        // nothing left and sets kIdle.
        fValue += m_fShutdownStep * std::min(fShare, std::max(m_fShutdownLeft, 0.0f));
        if (m_fShutdownLeft <= 0.0f)
            m_lStage = kIdle;
        m_fShutdownLeft -= fShare;
        return fValue = m_fShutdownLeft > 0.0f ? fValue : 0.0f;
    }
    if (!m_pAimed)
        Aim();
    const TCourse course = m_Course;
    fValue +=
        WeightOfShare(std::min(1.0f, course.m_fWeight * Mod() * m_fTimeMod), fShare) * (course.m_fTarget - fValue);
    if (IsOver(fValue, course.m_fTarget, course.m_fEnd))
        EndStage();
    return fValue;
}

void CADSRrc::EndStage()
{
    // The value is put exactly on the end and the rest of the block is dropped. Sustain and
    // release end at 0 and both lead to kRelease, where Render and CatchUp turn a value of 0 into
    // kIdle.
    m_Course.m_fValue = m_Course.m_fEnd;
    SetStage(m_lStage == kAttack ? kDecay : m_lStage == kDecay ? kSustain : kRelease);
}

void CADSRrc::CatchUp(float fBlocks)
{
    while (fBlocks > 0.0f && m_lStage <= kSustain) {
        if (!m_pAimed)
            Aim();
        const auto [fValue, fWeight, fTarget, fEnd] = m_Course;
        // Part of the way that is left after each block
        const float fKept = 1.0f - std::min(1.0f, fWeight * Mod() * m_fTimeMod);
        const float fNext = fTarget + std::pow(fKept, fBlocks) * (fValue - fTarget);
        if (!IsOver(fNext, fTarget, fEnd)) {
            m_Course.m_fValue = fNext;
            return;
        }
        // The blocks that this stage has used up, rounded up because a stage ends on a whole
        // block: target 1.1, end 1, value 0 and fKept 0.8 give 10.7, so 11. The limit of 1 covers
        // a value that is past its end already.
        fBlocks -= std::max(std::ceil(std::log((fTarget - fEnd) / (fTarget - fValue)) / std::log(fKept)), 1.0f);
        EndStage();
        if (m_lStage == kRelease && m_Course.m_fValue <= 0.0f)
            SetStage(kIdle);
    }
}

void CADSRrc::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!ppNodes)
        return Render(0, lStride, lOffset);
    if (lStride == 4 && lOffset == 4)
        return RenderLanes(4, ppNodes);
    if (lStride != 4 || lOffset < 2 || lOffset > 4)
        return RenderEach(0, lStride, lOffset, ppNodes);
    // The last one fills the free lanes
    ICGen* apNodes[] = { ppNodes[0], ppNodes[1], ppNodes[lOffset - 1], ppNodes[lOffset - 1] };
    // The true count goes along, not 4, so that RenderEach does not step the repeated envelope
    // more than once.
    RenderLanes(lOffset, apNodes);
}

void CADSRrc::Render(long lFirst, long lStride, long lOffset)
{
    if (!m_lUsed)
        return;
    const TControlSteps steps(m_pProcData);
    for (long j = lFirst; j < steps.m_lCount; ++j)
        // Stages that end at 0 aim a little lower
        m_pOutput[lOffset + j * lStride] = std::max(0.0f, Step(steps.Share(j)));
    // Tested after the loop: a release that ends earlier keeps giving 0, because each further step
    // falls below 0 and is put back on the end.
    if (m_lStage == kRelease && m_Course.m_fValue <= 0.0f)
        SetStage(kIdle);
}

[[gnu::noinline]] void CADSRrc::RenderEach(long lFirst, long lStride, long lCount, ICGen** ppNodes)
{
    for (long i = 0; i < lCount; ++i)
        static_cast<CADSRrc*>(ppNodes[i])->Render(lFirst, lStride, i);
}

// Called after a change in one of the four: goes on side by side if all of them can
[[gnu::noinline]] void CADSRrc::AimLanes(long lCount, ICGen** ppNodes)
{
    for (long i = 0; i < 4; ++i) {
        auto& env = *static_cast<CADSRrc*>(ppNodes[i]);
        if (!env.m_lUsed || env.m_lStage > kSustain || env.m_pOutput != m_pOutput)
            return RenderEach(0, 4, lCount, ppNodes);
        if (!env.m_pAimed)
            env.Aim();
    }
    RenderLanes(lCount, ppNodes);
}

// Four envelopes side by side until one of them comes to the end of its stage, then each on its own
void CADSRrc::RenderLanes(long lCount, ICGen** ppNodes)
{
    const auto Env = [=](long i) -> CADSRrc& { return *static_cast<CADSRrc*>(ppNodes[i]); };
    float* const pOutput = m_pOutput;
    CADSRrc &a = Env(0), &b = Env(1), &c = Env(2), &d = Env(3);
    // One comparison covers several conditions: Aim sets m_pAimed, and only in stages up to
    // kSustain, while a new stage, setting or output clears it. A lane that passes has a valid
    // course and writes to the same buffer.
    if (a.m_pAimed != pOutput || b.m_pAimed != pOutput || c.m_pAimed != pOutput || d.m_pAimed != pOutput)
        return AimLanes(lCount, ppNodes);
    const auto Course = [](const CADSRrc& env) { return Load4(&env.m_Course.m_fValue); };
    TFloat4 av[] = { Course(a), Course(b), Course(c), Course(d) };
    Transpose4(av);
    const TFloat4 vMod = TFloat4{ a.Mod(), b.Mod(), c.Mod(), d.Mod() } *
                         TFloat4{ a.m_fTimeMod, b.m_fTimeMod, c.m_fTimeMod, d.m_fTimeMod };
    const TFloat4 vWeight = Min4(av[1] * vMod, Splat4(1.0f));
    TFloat4 vValue = av[0];
    // A partial last block is left out, as its weight depends on the share that Step takes into
    // account.
    const long lWhole = m_pProcData.m_lNumSubBlocks - !m_pProcData.m_bWholeSubBlocks;
    long j = 0;
    WriteLanes(lCount, [&](auto write) {
        for (; j < lWhole; ++j) {
            const TFloat4 vNext = vValue + vWeight * (av[2] - vValue);
            // Left before this step is written or stored, so RenderEach repeats step j from the
            // values before it.
            if (AnyLane(IsOver(vNext, av[2], av[3])))
                break;
            write(pOutput + 4 * j, Max4(vNext, TFloat4{}));
            vValue = vNext;
        }
    });
    a.m_Course.m_fValue = vValue[0];
    b.m_Course.m_fValue = vValue[1];
    c.m_Course.m_fValue = vValue[2];
    d.m_Course.m_fValue = vValue[3];
    if (j < m_pProcData.m_lNumSubBlocks)
        RenderEach(j, 4, lCount, ppNodes);
}

long CADSRrc::GetGraphData(float* pOut, long lAttack, long lDecay, long lSustain, long lRelease)
{
    float const* pStart = pOut;
    const auto Draw = [&](float x, float fTarget, long lPoints) {
        const float fWeight = 1.0f - std::exp(-6.908f / float(std::max(lPoints, 1L))); // 99.9 % of the way
        // Each point is written before x moves, so a stage begins exactly at its start level and
        // its last point falls short of the target.
        for (long i = 0; i < lPoints; ++i) {
            *pOut++ = x;
            x += fWeight * (fTarget - x);
        }
    };
    m_bGraphChanged = false;
    Draw(0.0f, 1.0f, lAttack);
    Draw(1.0f, m_fSustain, lDecay);
    Draw(m_fSustain, m_fSustain, lSustain);
    Draw(m_fSustain, 0.0f, lRelease);
    return long(pOut - pStart);
}

bool CADSRrcFRAttack::SetStart(float fVelocity, bool bRestart)
{
    const float fSteps = CADSRrc::SetStart(fVelocity, bRestart);
    if (fSteps > m_fMaxSteps) {
        std::fill(m_vCurve.begin(), m_vCurve.end(), 1.0f);
        return false;
    }
    const float fBlock = float(m_vCurve.size()) * 1000.0f / m_pProcData.m_fFs,
                fTime = std::clamp(fSteps * fBlock, 0.05f, 2.0f * fBlock);
    const float fWeight = 1.0f - std::pow(1.0f - 1.0f / m_fOvershoot, 1.0f / (fTime * m_pProcData.m_fFs * 0.001f));
    float x = 0.0f;
    const auto Next = [&] { return x += fWeight * (m_fOvershoot - x) + 1e-10f; };
    for (float& f : m_vCurve)
        f = std::min(Next(), 1.0f);
    if (x < 1.0f) { // the curve has to be at 1 where it ends
        // The attack outlasts the curve here: with two blocks and an overshoot of 1.1, x has come
        // to about 0.77. Dividing by the following frame's value brings the last one just below 1.
        const float fScale = 1.0f / Next();
        for (float& f : m_vCurve)
            f *= fScale;
    }
    return true;
}
}
