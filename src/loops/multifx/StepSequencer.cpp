#include "loops/multifx/StepSequencer.h"
#include <cmath>
#include <utility>

inline namespace vxdsp {

CStepSequencer::CStepSequencer(CProcData& procData)
    : CGen(procData), m_Data(procData), m_Clock(procData.m_fFs), m_Envelope(m_Data, 5),
      m_vEnvelope(size_t(procData.m_lNumControlBlocks)), m_pOutput(m_pDummyBuf)
{
    m_Clock.SetStepLength(0, 1);
    m_Clock.SetNumSteps(m_lNumSteps);
    m_Envelope.SetOutput(0, m_vEnvelope.data());
    m_Envelope.SetSustainSeg(4);
    m_Envelope.SetMode(CSegEnv::kShapes);
    m_Envelope.SetShape(1, CSegEnv::kCurved);
    m_Envelope.SetShape(3, CSegEnv::kCurved);
    m_Envelope.SetGlobalCurve(0.0f);
    m_Envelope.SetMapDepth(1, 0.0f);
    m_Envelope.SetMapDepth(3, 0.0f);
}

void CStepSequencer::Reset()
{
    m_vEnvelope.Clear();
    m_Envelope.Reset();
    m_fLast = 0.0f;
    m_lLate = -1;
}

void CStepSequencer::SetRate(float fRate)
{
    const float fNumerator = std::floor(fRate);
    SetRate(int(fNumerator), int(std::lround((fRate - fNumerator) * 1000.0f)));
}
void CStepSequencer::SetRate(int iNumerator, int iDenominator)
{
    const float fRate = iDenominator > 0 ? float(iNumerator) / float(iDenominator) : 0.0f;
    if (fRate == m_fRate)
        return;
    m_fRate = fRate;
    m_Clock.SetStepLength(iNumerator, iDenominator);
}

void CStepSequencer::SetNumSteps(long lSteps)
{
    m_lNumSteps = std::clamp(lSteps, 1L, kMaxSteps);
    m_Clock.SetNumSteps(m_lNumSteps);
}

float CStepSequencer::ValueOf(long lStep) const
{
    const TStep& step = m_aSteps[lStep];
    if (step.m_bRest)
        return 0.0f;
    return m_bBipolar ? 2.0f * step.m_fValue - 1.0f : step.m_fValue;
}

float CStepSequencer::Modulated(float fValue, long lModulation, long lIndex, float fMost) const
{
    float const* const p = m_apModulation[lModulation];
    return p ? std::clamp(fValue + p[lIndex], 0.0f, fMost) : fValue;
}

// A step is heard from the next control block on. So steps are searched only up to the start of the last control block:
// the parameters that they begin with may be set until then.
void CStepSequencer::Process(long, long lIndex, ICGen**)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // m_Clock reports one step per call, so a piece is no longer than a step
    const long lStep = long(m_Clock.m_fStepSamples) / lBlock * lBlock,
               lPiece = lStep > 0 && lStep < lFrames ? lStep : std::max(lFrames, 1L), lFrom = 1 - lBlock,
               lTo = lFrom + lFrames;
    m_lRun = 0;
    for (long l = lFrom; l < lTo; l += lPiece)
        RunPiece(l, std::min(lPiece, lTo - l), lIndex);
    RunEnvelope(lFrames);
}

void CStepSequencer::RunPiece(long lFrom, long lFrames, long lIndex)
{
    const auto shapeAt = [=, this](long lFrame) {
        const long l = lIndex + (lFrom + lFrame) / m_pProcData.m_lControlBlockSize;
        return TShape{ Modulated(m_fAttack, 1, l, 1.0f), Modulated(m_fHold, 2, l, 1.0f),
                       Modulated(m_fRelease, 3, l, 1.0f), Modulated(m_fSwing, 4, l, kMostSwing) };
    };
    long lStep, lFrame, lDone = 0;
    if (m_Clock.Process(m_pProcData.m_lPosition + lFrom, lFrames, lStep, lFrame, false, false))
        FollowTempo(); // in the middle of a step, too
    const auto beginLate = [&](long lUntil) {
        if (m_lLate < 0 || m_lLateFrames >= lUntil)
            return;
        lDone = m_lLateFrames;
        RunEnvelope(lFrom + lDone);
        Begin(std::exchange(m_lLate, -1), shapeAt(lDone));
        m_lRun = lFrom + lDone;
    };
    if (lStep >= 0) {
        beginLate(lFrame + 1); // before the next one at the latest
        m_lLate = lStep;
        m_lLateFrames = lFrame;
        if (lStep & 1)
            m_lLateFrames += long(m_Clock.m_fStepSamples * shapeAt(lFrame).m_fSwing);
        m_lLateFrames = std::max(m_lLateFrames, lDone);
    }
    beginLate(lFrames);
    m_lLateFrames -= lFrames;
}

// Runs the envelope up to frame lTo of the block. Each value belongs to the control block that begins at its frame, or
// to the next one if a step starts within a control block.
void CStepSequencer::RunEnvelope(long lTo)
{
    const long lBlock = m_pProcData.m_lControlBlockSize;
    while (m_lRun < lTo) {
        const long lFrom = m_lRun, lAt = (lFrom + lBlock - 1) / lBlock;
        m_lRun = lFrom < lAt * lBlock ? std::min(lAt * lBlock, lTo) : lTo; // keeps to the control blocks
        m_Data.BeginBlock(m_lRun - lFrom, m_pProcData.m_lPosition + lFrom);
        m_Envelope.Process();
        const long lCount = std::min<long>(m_Data.m_lNumSubBlocks, m_pProcData.m_lNumSubBlocks - lAt);
        if (lCount > 0)
            std::copy_n(m_vEnvelope.data(), lCount, m_pOutput + lAt);
        m_fLast = m_vEnvelope[size_t(m_Data.m_lNumSubBlocks) - 1];
    }
}

void CStepSequencer::FollowTempo()
{
    if (m_fRate > 0.0f)
        m_Envelope.SetWholeNoteDuration(1000.0f * m_Clock.m_fStepSamples / (m_fRate * m_pProcData.m_fFs));
}

void CStepSequencer::Begin(long lStep, TShape shape)
{
    m_lStep = lStep;
    const TStep& step = m_aSteps[lStep];
    if (const float fSum = shape.m_fAttack + shape.m_fHold + shape.m_fRelease; fSum > 1.0f) {
        shape.m_fAttack /= fSum;
        shape.m_fHold /= fSum;
        shape.m_fRelease /= fSum;
    }
    FollowTempo();

    // Times are whole notes. Even steps are as much longer as the odd ones come late.
    const float fLength = step.m_fLength * m_fRate * (lStep & 1 ? 1.0f - shape.m_fSwing : 1.0f + shape.m_fSwing);
    const float fAttack = fLength * shape.m_fAttack, fHold = fLength * shape.m_fHold,
                fRelease = fLength * shape.m_fRelease;
    const float fRest = std::max(0.0f, fLength - (fAttack + fHold + fRelease)), fValue = ValueOf(lStep);
    const auto segment = [this](long lPoint, float fLevel, float fTime) {
        m_Envelope.SetLevel(lPoint, fLevel);
        m_Envelope.SetTime(lPoint, fTime, 1);
    };
    m_Envelope.SetLevel(0, m_aSteps[lStep > 0 ? lStep - 1 : m_lNumSteps - 1].m_bTied ? m_fLast : 0.0f);
    segment(1, fValue, fAttack);
    m_Envelope.SetCurve(1, m_fAttackCurve);
    segment(2, fValue, fHold);
    if (step.m_bTied) { // the next step's attack goes on from where this one arrives
        const float fNext = ValueOf(lStep + 1 < m_lNumSteps ? lStep + 1 : 0), fWay = fAttack + fRelease + fRest;
        segment(3, fValue, 0.0f);
        segment(4, fWay > 0.0f ? fValue + (fNext - fValue) * (fRelease + fRest) / fWay : fValue, fRelease + fRest);
    } else {
        segment(3, 0.0f, fRelease);
        segment(4, 0.0f, fRest);
    }
    m_Envelope.SetCurve(3, m_fReleaseCurve);
    m_Envelope.Start();
}
}
