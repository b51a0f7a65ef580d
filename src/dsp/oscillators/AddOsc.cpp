/*
 * Sums a row of sine partials, each with its own ratio, level and phase, into one lane of an
 * interleaved output. Process goes through the frames in control blocks, works out each partial's
 * step and gain, and has AddPartial compute the sines. A partial's phase is held in two forms: an
 * integer for the polynomial and table generators, a sine and cosine for the resonators.
 * OnSetPhase writes both, while AddPartial moves on just the one in use, from which GetPhase
 * reads.
 */
#include "dsp/oscillators/AddOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/Convert.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CAddOsc::CAddOsc(CProcData& procData, long lPartials)
    : COscillator(procData), m_vPartials(size_t(std::max(lPartials, 0L)))
{
    SetBase(1.0f);
    for (size_t i = 0; i < m_vPartials.size(); ++i) {
        m_vPartials[i].m_fRatio = float(i + 1);
        m_vPartials[i].m_fLevel = 1.0f / float(i + 1);
    }
}

// Switching a partial off also silences those above it, as Process stops at the first inactive
// one.
void CAddOsc::SetActive(long lPartial, bool bActive)
{
    if (IsPartial(lPartial))
        m_vPartials[lPartial].m_bActive = bActive;
}
void CAddOsc::SetFreq(long lPartial, float fRatio)
{
    if (IsPartial(lPartial))
        m_vPartials[lPartial].m_fRatio = fRatio;
}
void CAddOsc::SetLevel(long lPartial, float fLevel)
{
    if (IsPartial(lPartial))
        m_vPartials[lPartial].m_fLevel = fLevel;
}
void CAddOsc::SetPhaseOffset(long lPartial, float fCycles)
{
    if (IsPartial(lPartial))
        m_vPartials[lPartial].m_fOffset = fCycles;
}
void CAddOsc::SetWaveformByValue(float fValue) { SetWaveform(ToInt32(4.0f * fValue)); }

void CAddOsc::SetModulation(long lIndex, float* pBuffer)
{
    float* const p = In(pBuffer);
    switch (lIndex) {
    case 0: COscillator::SetModulation(0, p); break;
    case 1: m_pRatioMod = p; break;
    case 3: m_pTiltMod = p; break;
    }
}

void CAddOsc::Reset()
{
    if (m_bSyncOut)
        m_dSyncPhase = 0.0;
    OnSetPhase(0.0f);
}

void CAddOsc::Start()
{
    float fPhase;
    if (!PhaseAtStart(0.25f, fPhase)) {
        fPhase = GetPhase(); // goes on at the first partial's phase, and aligns the others to it
        if (m_bSyncOut)
            m_dSyncPhase = fPhase;
    }
    OnSetPhase(fPhase);
}

void CAddOsc::OnSetPhase(float fPhase)
{
    for (TPartial& partial : m_vPartials) {
        // The phase isn't multiplied by the ratio: with fPhase 0.25 and no offsets, every partial
        // begins at its crest.
        const double dPhase = AdvancePhase(double(fPhase) + partial.m_fOffset);
        partial.m_uPhase = PhaseToInt(dPhase);
        partial.m_dSine = std::sin(2.0 * M_PI * dPhase);
        partial.m_dCosine = std::cos(2.0 * M_PI * dPhase);
    }
}

float CAddOsc::GetPhase()
{
    const long lGenerator = m_lGenerator;
    if (m_vPartials.empty() || lGenerator < kPolynomial || lGenerator > kResonator)
        return 0.0f;
    const TPartial& partial = m_vPartials[0];
    const double dPhase = lGenerator <= kTable ? double(partial.m_uPhase) * 0x1p-32
                                               : std::atan2(partial.m_dSine, partial.m_dCosine) / (2.0 * M_PI);
    return float(AdvancePhase(dPhase - partial.m_fOffset));
}

// The amplitude ramps to its target through the block
void CAddOsc::AddPartial(TPartial& partial, float fStep, float fTarget, float* pOut, long lStride, long lFrames) const
{
    // Frame i is i + 1 moves along, so the last one reaches the target and the next block
    // continues from there: 0 to 1 over four frames gives 0.25, 0.5, 0.75, 1.
    const float fFrom = partial.m_fAmplitude, fMove = (fTarget - fFrom) / float(lFrames);
    const long lGenerator = m_lGenerator;
    partial.m_fAmplitude = fTarget;
    if (lGenerator <= kTable) {
        // A cycle is 2^32, so integer overflow wraps the phase without loss.
        const uint32_t uPhase = partial.m_uPhase, uStep = PhaseToInt(AdvancePhase(fStep));
        const auto add = [&](auto&& sine) {
            for (int32_t i = 0; i < int32_t(lFrames); ++i)
                pOut[i * lStride] += (fFrom + float(i + 1) * fMove) * sine(uPhase + uint32_t(i + 1) * uStep);
        };
        if (lGenerator == kPolynomial)
            add([](uint32_t u) { return SineOfHalfTurns(std::abs(PhaseToFloat(u + (1u << 30))) - 0.5f); });
        else
            add([p = CSineOsc::m_pSine](uint32_t u) {
                // The top 10 bits choose a place and the other 22 the fraction: 0x80200000 gives
                // place 512 and 0.5. Place 1023 also reads p[1024], so the table needs 1025
                // values.
                const uint32_t i = u >> 22;
                return p[i] + float(int32_t(u & 0x3FFFFF)) * 0x1p-22f * (p[i + 1] - p[i]);
            });
        partial.m_uPhase = uPhase + uint32_t(lFrames) * uStep;
        return;
    }
    // The resonators: two values that rotate each other, the sine and the cosine half a step before it
    const int iSubSteps = lGenerator == kFineResonator ? 4 : 1;
    const double dHalf = M_PI * double(fStep) / iSubSteps, dSin = std::sin(dHalf), dCos = std::cos(dHalf),
                 dTurn = 2.0 * dSin;
    double s = partial.m_dSine, c = partial.m_dCosine * dCos + s * dSin;
    for (long i = 0; i < lFrames; ++i) {
        for (int k = 0; k < iSubSteps; ++k) {
            // The order matters: the sine has to move on with the cosine just updated, or the
            // amplitude would grow.
            c -= dTurn * s;
            s += dTurn * c;
        }
        pOut[i * lStride] += (fFrom + float(i + 1) * fMove) * float(s);
    }
    partial.m_dSine = s;
    // Back to the cosine at the sine's own time, so that the next block may use another step. A
    // step of 0.5 would make dCos zero; Process stops before that.
    partial.m_dCosine = (c - s * dSin) / dCos;
}

void CAddOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    // In a call for a group lCount is the number of oscillators; in the call for a single one it
    // is the lane.
    for (long k = 0; ppOscs && k < lCount; ++k)
        static_cast<CAddOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
    if (ppOscs || !GetUsed() || !HasOutput())
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lCount);
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lGenerator = m_lGenerator;
    const float fCount = float(m_vPartials.size());
    // Steps and modulation have one value per control block and lane: with a stride of 4, block 3
    // of lane 2 reads index 14.
    long j = lCount;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const long lPart = std::min(lBlock, lFrames - lStart);
        float* const pOut = m_pOutput + lCount + lStart * lStride;
        Vec::Clear(pOut, lStride, Vec::TLen(lPart));
        if (lGenerator < kPolynomial || lGenerator > kResonator)
            continue;
        const float fRatio = m_pRatioMod ? m_pRatioMod[j] : 0.0f, fTilt = m_pTiltMod ? m_pTiltMod[j] : 1.0f;
        for (size_t i = 0; i < m_vPartials.size(); ++i) {
            TPartial& partial = m_vPartials[i];
            // Steps are in cycles per frame, so 0.5 is the Nyquist limit: with 1/64 in the step
            // buffer, ratio 32 is the first left out.
            const float fStep = m_pStepBuf[j] * (fRatio + partial.m_fRatio), fPlace = float(i) / fCount;
            if (!partial.m_bActive || !(fStep < 0.5f))
                break; // this partial and all above it
            // With a tilt of -0.5 and 8 partials, the first has gain 0.5, the third 0.25, and from
            // the fifth on it is 0. The default of 1 leaves all at full level.
            const float fGain = std::clamp(fTilt - fPlace + 1.0f, 0.0f, 1.0f);
            AddPartial(partial, fStep, fGain * partial.m_fLevel, pOut, lStride, lPart);
        }
    }
}
}
