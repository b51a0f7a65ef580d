/*
 * Turns pitch in semitones into phase steps, one per control block, and handles what oscillators
 * share: start phases and a sync output that marks where cycles end. Pitch plus modulation goes
 * through two tables to a frequency, then to m_pStepBuf. The sync marks are derived from those
 * steps, so the steps must be filled first. The last pitch and its frequency are cached, to look
 * up the tables only on a change.
 */
#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/PhaseWalk.h"
#include "platform/Convert.h"
#include "platform/Random.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kSemitones = 256, kCentSteps = 10000;

namespace {
struct TTuning
{
    TTuning()
    {
        // Entry 100 is 440 Hz. Entry 0 stays 0, so that pitches below the table are silent in
        // frequency: 0 Hz.
        for (long i = 1; i < kSemitones; ++i)
            m_aSemi[i] = float(440.0 * std::exp2(double(i - 100) / 12.0));
        for (long i = 0; i <= kCentSteps; ++i)
            m_aCent[i] = float(std::exp2(double(i) / (12.0 * kCentSteps)));
    }
    float m_aSemi[kSemitones]{};
    float m_aCent[kCentSteps + 1];
};
} // namespace

static const TTuning s_Tuning;
const float* const COscillator::m_afSemiTune = s_Tuning.m_aSemi;
const float* const COscillator::m_afCentTune = s_Tuning.m_aCent;

// Not inlined: the compiler would merge its product with the additions that follow, and each caller would round
// differently
[[gnu::noinline]] static float PitchToFrequency(float fPitch)
{
    const int32_t n = ToInt32(fPitch);
    const bool bInside = n >= 1 && n < kSemitones;
    // The fraction is rounded to a 10000th of a semitone. 0.99997 gives 10000, which is why the
    // table has one entry more than kCentSteps. Outside the range the fraction is dropped, and
    // high pitches stay at the last semitone.
    const long lCent = bInside ? long((fPitch - float(n)) * float(kCentSteps) + 0.5f) : 0;
    return s_Tuning.m_aSemi[std::clamp<int32_t>(n, 0, kSemitones - 1)] * s_Tuning.m_aCent[lCent];
}

// Room for four interleaved lanes, as FindLaneSteps writes them.
COscillator::COscillator(CProcData& procData) : CGen(procData), m_OwnSteps(size_t(4 * procData.m_lNumControlBlocks))
{
    m_pStepBuf = m_OwnSteps.data();
    m_pOutput = m_pSyncOut = m_pDummyBuf;
}

void COscillator::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = pBuffer;
}

void COscillator::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pPitchMod = In(pBuffer);
}

void COscillator::SetSyncOutput(float* pBuffer)
{
    m_bSyncOut = pBuffer != nullptr;
    m_pSyncOut = Out(pBuffer); // a running call may still find m_bSyncOut set
}

float COscillator::GetFrequency(float fSemitones) const { return PitchToFrequency(Pitch() + fSemitones) + m_fHertz; }

float COscillator::Step(long lControlBlock) const
{
    // A negative block number leaves the modulation out.
    const float fMod = lControlBlock >= 0 ? m_pPitchMod[lControlBlock] : 0.0f;
    return std::min(GetFrequency(fMod) * (m_fPhaseRange * m_pProcData.m_fInvFs), 0.499f * m_fPhaseRange);
}

void COscillator::Process(long lStride, long lOffset)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fPitch = Pitch(), fHertz = m_fHertz;
    const float fScale = m_fPhaseRange * m_pProcData.m_fInvFs, fMax = 0.499f * m_fPhaseRange;
    float fLast = m_aLastPitch[0], fFrequency = m_aLastFrequency[0];
    long k = lOffset;
    for (long i = 0; i < lFrames; i += lBlock, k += lStride) {
        if (const float f = fPitch + m_pPitchMod[k]; f != fLast) {
            fLast = f;
            fFrequency = PitchToFrequency(f);
        }
        const float fStep = (fFrequency + fHertz) * fScale;
        // The comparison also turns NaN into 0. The upper limit stays just below half a cycle per
        // frame; 440 Hz at 48 kHz with a range of 1 gives about 0.00917.
        m_pStepBuf[k] = fStep > 0.0f ? std::min(fStep, fMax) : 0.0f;
    }
    m_aLastPitch[0] = fLast;
    m_aLastFrequency[0] = fFrequency;
    if (m_bSyncOut)
        ProcessSyncOut(lStride, lOffset);
}

void COscillator::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!ppOscs)
        return Process(lStride, lCount);
    if (IsLaneGroup(lStride, lCount, ppOscs))
        return ProcessLaneGroup(lCount, ppOscs);
    // The qualified call finds the steps alone, whatever a derived class overrides.
    for (long k = 0; k < lCount; ++k)
        static_cast<COscillator*>(ppOscs[k])->COscillator::Process(lStride, k);
}

[[gnu::noinline]] static void FindFrequencies(TFloat4 vPitch, float* pPitch, float* pFrequency)
{
    Store4(pPitch, vPitch);
    Store4(pFrequency, TFloat4{ PitchToFrequency(vPitch[0]), PitchToFrequency(vPitch[1]), PitchToFrequency(vPitch[2]),
                                PitchToFrequency(vPitch[3]) });
}

void COscillator::FindLaneSteps(long lCount, ICGen** ppOscs)
{
    const auto Osc = [=](long k) -> const COscillator& { return *static_cast<COscillator*>(ppOscs[k]); };
    // Lanes without a voice repeat an existing one: with two voices, the last lane reads voice 1.
    // Reading Osc(1) needs a count of at least 2. Buffers, range and pitch cache are this
    // oscillator's, for all lanes.
    const COscillator &a = *this, &b = Osc(1), &c = Osc(ThirdLane(lCount)), &d = Osc(lCount - 1);
    const TFloat4 vPitch = { a.Pitch(), b.Pitch(), c.Pitch(), d.Pitch() };
    const TFloat4 vHertz = { a.m_fHertz, b.m_fHertz, c.m_fHertz, d.m_fHertz };
    const float fScale = m_fPhaseRange * m_pProcData.m_fInvFs, fMax = 0.499f * m_fPhaseRange;
    const float* const pMod = m_pPitchMod;
    float* const pStep = m_pStepBuf;
    for (long k = 0, n = 4 * m_pProcData.m_lNumSubBlocks; k < n; k += 4) {
        // A change in one lane looks up all four again, which keeps the cached pitches and
        // frequencies in pairs.
        if (const TFloat4 v = vPitch + Load4(pMod + k); AnyLane(v != Load4(m_aLastPitch)))
            FindFrequencies(v, m_aLastPitch, m_aLastFrequency);
        Store4(pStep + k, Min4(Max4((Load4(m_aLastFrequency) + vHertz) * fScale, TFloat4{}), Splat4(fMax)));
    }
}

void COscillator::ProcessSyncOuts(long lCount, ICGen** ppOscs)
{
    // MarkCycles writes just the frames where a cycle ends, so the others must be zero beforehand.
    WriteLanes(lCount, [this](auto write) {
        for (long i = 0; i < m_pProcData.m_lFrames; ++i)
            write(m_pSyncOut + 4 * i, TFloat4{});
    });
    for (long k = 0; k < lCount; ++k)
        static_cast<COscillator*>(ppOscs[k])->MarkCycles(4, k);
}

void COscillator::ProcessSyncOut(long lStride, long lOffset)
{
    Vec::Clear(m_pSyncOut + lOffset, lStride, Vec::TLen(m_pProcData.m_lFrames));
    MarkCycles(lStride, lOffset);
}

void COscillator::MarkCycles(long lStride, long lOffset)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // A range of 2 means phases from -1 to 1, so they wrap at 1 and fall back to -1. A range of 1
    // wraps at 1 and a larger one at its own size, both back to 0.
    const double dRange = m_fPhaseRange, dWrap = dRange > 2.0 ? dRange : 1.0;
    double dPhase = m_dSyncPhase;
    float* pOut = m_pSyncOut + lOffset;
    long k = lOffset;
    for (long lStart = 0, lCount; lStart < lFrames; lStart += lCount, k += lStride) {
        const float fStep = m_pStepBuf[k];
        lCount = std::min(lBlock, lFrames - lStart);
        // Joins blocks of equal step into one walk; the frame test comes first, so that no step
        // past the call is read.
        for (; lStart + lCount < lFrames && m_pStepBuf[k + lStride] == fStep; k += lStride)
            lCount = std::min(lCount + lBlock, lFrames - lStart);
        CPhaseWalk walk(dPhase, fStep);
        while (walk.GoTo(dWrap, lCount)) {
            // The mark is 1 plus the lateness, and 0 means no cycle end. The cap is the largest
            // fraction whose sum with 1 stays below 2 in single precision.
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
    // Exactly 1 is let through, as a tiny negative phase rounds to it when wrapped; NaN becomes 0.
    if (!(fPhase >= 0.0f && fPhase <= 1.0f))
        fPhase = 0.0f;
    if (m_bSyncOut)
        m_dSyncPhase = fPhase;
    OnSetPhase(fPhase);
}

void COscillator::SkipCycles(float fCycles, const COscillator& pitch)
{
    // Cycles are counted at 440 Hz and scaled to the other pitch: 1.25 cycles at 880 Hz become
    // 2.5, and the remaining 0.5 is a phase of 1 for a range of 2.
    const double dCycles = double(fCycles) * double(pitch.GetFrequency(69.0f)) / 440.0, dRange = m_fPhaseRange,
                 dPhase = (dCycles - std::floor(dCycles)) * dRange;
    if (m_bSyncOut)
        m_dSyncPhase = std::fmod(m_dSyncPhase + dPhase, dRange);
    // The sum isn't wrapped here, so OnSetPhase can receive more than a full range.
    OnSetPhase(float(GetPhase() + dPhase));
}

bool COscillator::PhaseAtStart(float fOwnPlace, float& fPhase)
{
    const float fStart = m_fStartPhase;
    // A start phase from -1 to below 0 lets the phase run on, and fPhase stays untouched. Lower
    // values choose fOwnPlace, and values from 0 up are used themselves, wrapped if above 1: 1.25
    // starts at 0.25.
    if (fStart >= -1.0f && fStart < 0.0f)
        return false;
    fPhase = fStart >= 0.0f ? fStart : fOwnPlace;
    if (!(fPhase >= 0.0f && fPhase <= 1.0f))
        fPhase = float(AdvancePhase(fPhase));
    if (m_bSyncOut)
        m_dSyncPhase = fPhase;
    return true;
}
}
