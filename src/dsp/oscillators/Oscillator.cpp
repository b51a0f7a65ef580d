#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/PhaseWalk.h"
#include "platform/Convert.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

static constexpr long kSemitones = 256, kCentSteps = 10000;

struct TTuning
{
    TTuning()
    {
        for (long i = 1; i < kSemitones; ++i)
            m_aSemi[i] = float(440.0 * std::exp2(double(i - 100) / 12.0));
        for (long i = 0; i <= kCentSteps; ++i)
            m_aCent[i] = float(std::exp2(double(i) / (12.0 * kCentSteps)));
    }
    float m_aSemi[kSemitones]{};
    float m_aCent[kCentSteps + 1];
};

static const TTuning s_Tuning;
const float* const COscillator::m_afSemiTune = s_Tuning.m_aSemi;
const float* const COscillator::m_afCentTune = s_Tuning.m_aCent;

static inline float PitchToFrequency(float fPitch, float fHertz)
{
    const int32_t n = ToInt32(fPitch);
    const bool bInside = n >= 1 && n < kSemitones;
    const long lCent = bInside ? long((fPitch - float(n)) * float(kCentSteps) + 0.5f) : 0;
    return s_Tuning.m_aSemi[std::clamp<int32_t>(n, 0, kSemitones - 1)] * s_Tuning.m_aCent[lCent] + fHertz;
}

COscillator::COscillator(CProcData& procData)
    : CGen(procData), m_OwnSteps(size_t(4 * procData.m_lNumControlBlocks)), m_pStepBuf(m_OwnSteps.data())
    , m_pOutput(m_pDummyBuf) {}

void COscillator::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = pBuffer;
}

void COscillator::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pPitchMod = pBuffer ? pBuffer : m_pNullBuf;
}

void COscillator::SetSyncOutput(float* pBuffer)
{
    m_bSyncOut = pBuffer != nullptr;
    if (pBuffer)
        m_pSyncOut = pBuffer;
}

float COscillator::GetFrequency(float fSemitones) const
{
    return PitchToFrequency((m_fSemitone + m_fCents) + fSemitones, m_fHertz);
}

float COscillator::Step(long lControlBlock) const
{
    const float fMod = m_pPitchMod && lControlBlock >= 0 ? m_pPitchMod[lControlBlock] : 0.0f;
    return std::min(m_fPhaseRange * GetFrequency(fMod) * m_pProcData.m_fInvFs, 0.499f * m_fPhaseRange);
}

void COscillator::Process(long lStride, long lOffset)
{
    if (!m_pStepBuf || !m_pPitchMod)
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fPitch = m_fSemitone + m_fCents, fHertz = m_fHertz, fRange = m_fPhaseRange;
    const float fInvFs = m_pProcData.m_fInvFs, fMax = 0.499f * fRange;
    if (fHertz != m_fStepHertz) {
        m_fStepHertz = fHertz;
        m_fStepPitch = std::nanf("");
    }
    float fLast = m_fStepPitch, fStep = m_fStep;
    long k = lOffset;
    for (long i = 0; i < lFrames; i += lBlock, k += lStride) {
        if (const float f = fPitch + m_pPitchMod[k]; f != fLast) {          // mostly it stays the same
            fLast = f;
            fStep = fRange * PitchToFrequency(f, fHertz) * fInvFs;
            fStep = fStep > 0.0f ? std::min(fStep, fMax) : 0.0f;
        }
        m_pStepBuf[k] = fStep;
    }
    m_fStepPitch = fLast;
    m_fStep = fStep;
    if (m_bSyncOut)
        ProcessSyncOut(lStride, lOffset);
}

void COscillator::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!ppOscs)
        return Process(lStride, lCount);
    for (long k = 0; k < lCount; ++k)
        static_cast<COscillator*>(ppOscs[k])->COscillator::Process(lStride, k);
}

void COscillator::ProcessSyncOut(long lStride, long lOffset)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const double dRange = m_fPhaseRange, dWrap = dRange > 2.0 ? dRange : 1.0;
    double dPhase = m_dSyncPhase;
    float* pOut = m_pSyncOut + lOffset;
    long k = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, k += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        for (long i = 0; i < lCount; ++i)
            pOut[i * lStride] = 0.0f;
        CPhaseWalk walk(dPhase, m_pStepBuf[k]);
        while (walk.GoTo(dWrap, lCount)) {
            walk.m_dPhase -= dRange;
            pOut[walk.m_lFrame * lStride] = 1.0f + std::min(walk.m_fLate, 0.9999999f);
        }
        dPhase = walk.m_dPhase;
        pOut += lCount * lStride;
    }
    m_dSyncPhase = dPhase;
}

void COscillator::RandomizePhase(float fAmount)
{
    const float fRandom = float(double(PlatformRandom32() & 0x7FFFFFFF) / 2147483647.0);
    float fPhase = fAmount * fRandom + GetPhase();
    fPhase -= std::floor(fPhase);
    if (!(fPhase >= 0.0f && fPhase <= 1.0f))
        fPhase = 0.0f;
    if (m_bSyncOut)
        m_dSyncPhase = fPhase;
    OnSetPhase(fPhase);
}

bool COscillator::PhaseAtStart(float fOwnPlace, float& fPhase)
{
    const float fStart = m_fStartPhase;
    if (fStart >= -1.0f && fStart < 0.0f)
        return false;
    fPhase = fStart >= 0.0f ? fStart : fOwnPlace;
    if (!(fPhase >= 0.0f && fPhase <= 1.0f))
        fPhase = float(AdvancePhase(fPhase));
    if (m_bSyncOut)
        m_dSyncPhase = fPhase;
    return true;
}

bool COscillator::IsLaneGroup(long lStride, long lCount, ICGen** ppOscs) const
{
    if (!ppOscs || lStride != 4 || lCount < 2 || lCount > 4)
        return false;
    return std::all_of(ppOscs, ppOscs + lCount, [this](ICGen* p) {
        const auto* const pOsc = static_cast<COscillator*>(p);
        return pOsc->m_pStepBuf == m_pStepBuf && pOsc->m_pOutput == m_pOutput;
    });
}
