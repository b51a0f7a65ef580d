#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/LaneGroup.h"
#include <algorithm>
#include <cmath>

float CADSRrc::ModFactor(float f)
{
    f = std::max(f + 3.0f, 0.01f);
    f *= f;
    f *= f;
    return 1.0f / (f * f * 0.00015241579f);             // 3 to the power of -8
}

void CADSRrc::SetDecay(float fTime)
{
    m_aStages[kDecay].m_fWeight = WeightOfTime(m_pProcData, fTime);
    CalcSustain();
    m_bGraphChanged = true;
}
void CADSRrc::SetRelease(float fTime)
{
    m_aStages[kRelease].m_fWeight = WeightOfTime(m_pProcData, fTime);
    m_bGraphChanged = true;
}
void CADSRrc::SetSustain(float fLevel)
{
    m_fSustain = fLevel;
    CalcSustain();
    m_bGraphChanged = true;
}
void CADSRrc::SetSusTime(float fTime)
{
    m_fSustainTime = fTime;
    CalcSustain();
}

void CADSRrc::CalcSustain()
{
    const float fSustain = m_fSustain, fTime = m_fSustainTime;
    m_fDecayTargetFactor = fSustain == 0.0f ? kZeroLevel : fTime != 0.0f ? 0.9f * fSustain : fSustain;
    if (fTime != 0.0f) {
        m_aStages[kSustain].m_fWeight = WeightOfTime(m_pProcData, std::abs(fTime));
        m_fDecayEndFactor = fSustain;
        m_fSustainTargetFactor = fTime > 0.0f ? 1.0f : kZeroLevel;
    } else {                                            // the decay goes on for good, so that a new level is approached at its speed
        m_aStages[kSustain].m_fWeight = m_aStages[kDecay].m_fWeight;
        m_fDecayEndFactor = fSustain == 0.0f ? 0.0f : kNever;
        m_fSustainTargetFactor = m_fDecayTargetFactor;
    }
    AimSustain();
}

void CADSRrc::AimSustain()
{
    m_aStages[kDecay].m_fTarget = m_fDecayTargetFactor * m_fLevel;
    m_aStages[kDecay].m_fEnd = m_fDecayEndFactor * m_fLevel;
    m_aStages[kSustain].m_fTarget = m_fSustainTargetFactor * m_fLevel;
    m_aStages[kSustain].m_fEnd = m_bStopOnSusNull && m_fSustainTargetFactor == kZeroLevel ? 0.0f : kNever;
}

float CADSRrc::SetStart(float fVelocity, bool bRestart)
{
    if (bRestart)
        m_fValue = 0.0f;
    m_fLevel = 1.0f - m_fVeloToLevel + m_fVeloToLevel * fVelocity;
    AimSustain();
    const float fSoft = 1.0f - fVelocity, fSoft3 = fSoft * fSoft * fSoft;
    const float fTime = m_fAttackTime * fSoft3 + m_fMaxVeloAttackTime * (1.0f - fSoft3);
    const float fSteps = fTime * 0.001f * m_pProcData.m_fFs * m_pProcData.m_fInvControlRate;
    TStage& attack = m_aStages[kAttack];
    attack.m_fTarget = m_fLevel * m_fOvershoot;
    attack.m_fEnd = m_fLevel;
    attack.m_fWeight = fSteps > 0.0f ? 1.0f - std::pow(1.0f - 1.0f / m_fOvershoot, 1.0f / fSteps) : 1.0f;
    return fSteps;
}

void CADSRrc::Start()
{
    m_fValue = std::max(m_fValue, 0.0f);
    m_lStage = kAttack;
}
void CADSRrc::Stop()
{
    if (m_lStage != kShutdown)
        m_lStage = kRelease;
}
void CADSRrc::Shutdown(long lSteps)
{
    if (m_lStage == kIdle || (m_lStage == kShutdown && m_fShutdownLeft <= float(lSteps)))
        return;
    m_fShutdownStep = lSteps > 0 ? -m_fValue / float(lSteps) : 0.0f;
    m_fShutdownLeft = float(lSteps);
    m_lStage = kShutdown;
}
void CADSRrc::Reset()
{
    m_fValue = 0.0f;
    m_lStage = kIdle;
}

inline TFloat4 CADSRrc::Course() const
{
    const TStage& stage = m_aStages[m_lStage];
    return TFloat4{ m_fValue, std::min(1.0f, stage.m_fWeight * stage.m_fMod * m_fTimeMod), stage.m_fTarget, stage.m_fEnd };
}

// Where the end is reached or passed on the way to the target
template <class V> static auto IsOver(V next, V target, V end) { return (next - end) * (target - end) >= 0.0f; }

float CADSRrc::Step(float fShare)
{
    if (m_lStage == kIdle)
        return 0.0f;
    if (m_lStage == kShutdown) {
        m_fValue += m_fShutdownStep * std::min(fShare, std::max(m_fShutdownLeft, 0.0f));
        if (m_fShutdownLeft <= 0.0f)
            m_lStage = kIdle;
        m_fShutdownLeft -= fShare;
        return m_fValue = m_fShutdownLeft > 0.0f ? m_fValue : 0.0f;
    }
    // A new level or sustain can lie beyond the value already: it goes on from there instead of jumping
    if (m_lStage == kAttack && m_fValue > m_fLevel)
        m_lStage = kDecay;
    if (m_lStage == kDecay && m_fValue < m_aStages[kDecay].m_fEnd)
        m_lStage = kSustain;
    const TFloat4 vCourse = Course();
    m_fValue += WeightOfShare(vCourse[1], fShare) * (vCourse[2] - m_fValue);
    if (IsOver(m_fValue, vCourse[2], vCourse[3])) {
        m_fValue = vCourse[3];
        m_lStage = m_lStage == kAttack ? kDecay : m_lStage == kDecay ? kSustain : kRelease;
    }
    return m_fValue;
}

void CADSRrc::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const TControlSteps steps(m_pProcData);
    if (!ppNodes)
        return Render(steps, 0, lStride, lOffset);
    const long lDone = lStride == 4 && lOffset <= 4 ? RenderLanes(m_pProcData.m_bWholeSubBlocks ? steps.m_lCount : steps.m_lCount - 1, lOffset, ppNodes) : 0;
    for (long i = 0; i < lOffset && lDone < steps.m_lCount; ++i)
        static_cast<CADSRrc*>(ppNodes[i])->Render(steps, lDone, lStride, i);
}

void CADSRrc::Render(TControlSteps const& steps, long lFirst, long lStride, long lOffset)
{
    if (!m_lUsed)
        return;
    for (long j = lFirst; j < steps.m_lCount; ++j)
        m_pOutput[lOffset + j * lStride] = std::max(0.0f, Step(steps.Share(j)));       // stages that end at 0 aim a little lower
    if (m_lStage == kRelease && m_fValue <= 0.0f)
        m_lStage = kIdle;
}

// Four envelopes side by side until one of them comes to the end of its stage; answers how many control blocks that took
long CADSRrc::RenderLanes(long lSteps, long lCount, ICGen** ppNodes)
{
    const auto Env = [=](long i) -> CADSRrc& { return *static_cast<CADSRrc*>(ppNodes[std::min(i, lCount - 1)]); };
    TFloat4 av[4];
#pragma GCC unroll 4                                    // keeps them in registers
    for (long i = 0; i < 4; ++i) {
        const CADSRrc& env = Env(i);
        if (!env.m_lUsed || env.m_pOutput != m_pOutput || env.m_lStage > kSustain)
            return 0;
        av[i] = env.Course();
    }
    Transpose4(av);
    TFloat4 vValue = av[0];
    long j = 0;
    WriteLanes(lCount, [&](auto write) {
        for (; j < lSteps; ++j) {
            const TFloat4 vNext = vValue + av[1] * (av[2] - vValue);
            if (AnyLane(IsOver(vNext, av[2], av[3])))
                break;
            write(m_pOutput + 4 * j, Max4(vNext, TFloat4{}));
            vValue = vNext;
        }
    });
    for (long i = 0; i < lCount; ++i)
        Env(i).m_fValue = vValue[i];
    return j;
}

long CADSRrc::GetGraphData(float* pOut, long lAttack, long lDecay, long lSustain, long lRelease)
{
    float const* pStart = pOut;
    const auto Draw = [&](float x, float fTarget, long lPoints) {
        const float fWeight = 1.0f - std::exp(-6.908f / float(std::max(lPoints, 1L)));      // 99.9 % of the way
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
    const float fBlock = float(m_vCurve.size()) * 1000.0f / m_pProcData.m_fFs, fTime = std::clamp(fSteps * fBlock, 0.05f, 2.0f * fBlock);
    const float fWeight = 1.0f - std::pow(1.0f - 1.0f / m_fOvershoot, 1.0f / (fTime * m_pProcData.m_fFs * 0.001f));
    float x = 0.0f;
    const auto Next = [&] { return x += fWeight * (m_fOvershoot - x) + 1e-10f; };
    for (float& f : m_vCurve)
        f = std::min(Next(), 1.0f);
    if (x < 1.0f) {                                     // it has to be at 1 where the curve ends
        const float fScale = 1.0f / Next();
        for (float& f : m_vCurve)
            f *= fScale;
    }
    return true;
}
