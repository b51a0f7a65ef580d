/*
 * Multiplies every channel with one common sine carrier, so that the channels stay in phase. Once
 * per control block the smoothed modulation of cutoff and resonance is turned into a phase step
 * and a mixing amount; the sample loop then moves the phase on, shapes the carrier and writes the
 * product. The phase and the smoothed modulation carry over from one call to the next, until Reset
 * restarts them.
 */
#include "dsp/oscillators/SineTables.h"
#include "dsp/synthfilters/MMFilterType.h"
#include "framework/ControlSteps.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// Multiplies with a sine whose frequency is the cutoff. In the older mapping the resonance mixes the signal back in,
// and the drive makes the sine a ramp.
class CRingMod final : public CMMFilterType
{
public:
    CRingMod(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff, bool bSmooth)
        : CMMFilterType(procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, 0),
          m_fSmoothing(bSmooth ? WeightOfTime(procData, 5.0f) : 1.0f)
    {}

    void Reset() override
    {
        m_fPhase = 0.0f;
        m_bReset = true;
    }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override
    {
        const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
        lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
        for (long lStart = 0, k = lOffset; lStart < lFrames; lStart += lBlock, k += lStride) {
            // A weight of 1 in the first block after a reset makes the smoothed value equal to the
            // modulation at once, so nothing glides in from before the reset.
            const float fWeight = m_bReset ? 1.0f : m_fSmoothing;
            m_bReset = false;
            // Each call moves the smoother of its index on by one step, so it may run just once
            // per index and control block.
            const auto modulated = [=, this](int iMod, float fValue, float fMost) {
                // Without a modulation buffer the setting is returned as it is, neither clamped
                // nor smoothed.
                if (!m_pfMod[iMod])
                    return fValue;
                float& fState = m_aSmoothed[iMod];
                fState += fWeight * (m_pfMod[iMod][k] - fState);
                fState = std::isfinite(fState) ? fState : 0.0f; // NaN or infinity doesn't stay
                return std::clamp(fValue + fState, 0.0f, fMost);
            };
            const float fCutoff = modulated(0, m_fCutoff, 1.0f),
                        fDry = 0.5f * modulated(1, m_fResonance, m_fResonanceClamp),
                        fRamp = Modulated(2, m_fDrive, 1.0f, k);
            // In the older mapping note 69 gives 440 Hz, since 69 / 12 is 5.75.
            const float fHz = m_lCompatMode ? 440.0f * std::exp2(NoteOfCutoff(fCutoff) / 12.0f - 5.75f)
                                            : m_fFreqMin * std::pow(10.0f, fCutoff * m_fLogFreqRatio);
            // NaN becomes 0
            const float fStep = std::min(std::max(0.0f, fHz * kCycle * m_pProcData.m_fInvFs), kCycle - 1.0f);
            for (long i = lStart; i < std::min(lStart + lBlock, lFrames); ++i) {
                m_fPhase += fStep;
                // One subtraction is enough, because the phase was below 2048 and a step is at
                // most 2047: 2000 + 100 becomes 52.
                m_fPhase -= m_fPhase >= kCycle ? kCycle : 0.0f;
                float fCarrier = m_Sine.getValue(m_fPhase);
                if (m_lCompatMode) {
                    // A quarter of the phase covers just the first quarter of the sine, which
                    // rises from 0 to 1 and then jumps back.
                    fCarrier += fRamp * (m_Sine.getValue(0.25f * m_fPhase) - fCarrier);
                    // Moves the carrier towards 1, which is the unchanged input. At fDry = 0.5 its
                    // range of -1 to 1 becomes 0 to 1.
                    fCarrier += fDry * (1.0f - fCarrier);
                }
                for (long c = 0; c < m_lNumChannels; ++c)
                    m_pfOut[c][lOffset + i * lStride] = m_pfIn[c][lOffset + i * lStride] * fCarrier;
            }
        }
    }

private:
    static constexpr float kCycle = 2048.0f;
    SineLutTemplate<2048> m_Sine;
    const float m_fSmoothing; // of cutoff and resonance modulation, per control block
    // For cutoff and resonance, in this order. The settings themselves are not smoothed, just what
    // modulates them.
    float m_aSmoothed[2] = {};
    float m_fPhase = 0.0f; // in steps of the table
};
} // namespace

CMMFilterType* NewFilterModelRingMod(const TMMFilterArgs& args)
{
    return new CRingMod(args.m_ProcData, args.m_lChannels, 20.0f, 20000.0f, false, true);
}
}
