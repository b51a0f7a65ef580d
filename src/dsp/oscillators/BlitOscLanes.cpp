/*
 * Integrates the impulses of four voices at once, one voice per vector lane. Each exported kernel
 * fixes the waveform's stage at compile time; Run has WriteLanes supply the store operation for
 * the lane count, wraps the lanes in TFourVoices and stores the integrators back for the next
 * block. The impulses lie voice by voice but the output frame by frame, so they are transposed on
 * loading.
 */
#include "dsp/oscillators/BlitOscLanes.h"
#include "dsp/oscillators/LaneGroup.h"

inline namespace vxdsp {

namespace {
template <class TWrite> struct TFourVoices
{
    using TValue = TFloat4;

    TFourVoices(const TBlitOscLanes& lanes, TWrite write)
        : m_vOnce(Load4(lanes.m_aOnce)), m_vTwice(Load4(lanes.m_aTwice)), m_Anew{ lanes.m_aAnew[0], lanes.m_aAnew[1],
                                                                                  lanes.m_aAnew[2], lanes.m_aAnew[3] },
          m_apImpulses{ lanes.m_apImpulses[0], lanes.m_apImpulses[1], lanes.m_apImpulses[2], lanes.m_apImpulses[3] },
          m_pSteps(lanes.m_pSteps), m_pOutput(lanes.m_pOutput), m_Write(write)
    {}

    TFloat4 Step(long j) const { return Load4(m_pSteps + 4 * j); }
    void Impulses(long i, TFloat4* pFrames) const
    {
        for (long k = 0; k < 4; ++k)
            pFrames[k] = Load4(m_apImpulses[k] + i);
        // From four frames of one voice to one frame of four voices.
        Transpose4(pFrames);
    }
    void Impulses(long i, TFloat8* pFrames) const
    {
        for (long k = 0; k < 4; ++k)
            pFrames[k] = Load8(m_apImpulses[k] + i);
        // Transposes both halves separately: with i = 16, pFrames[1] holds frames 17 and 21.
        Transpose4(pFrames);
    }
    void Put(long i, TFloat4 v) const { m_Write(m_pOutput + 4 * i, v); }
    void PutTwo(long i, TFloat8 v) const // frames i and i + 4
    {
        Put(i, __builtin_shufflevector(v, v, 0, 1, 2, 3));
        Put(i + 4, __builtin_shufflevector(v, v, 4, 5, 6, 7));
    }
    // One voice changing its step ends the stretch for all four. Reads block j + 1, so another
    // block must follow.
    bool KeepsStep(long j) const { return !AnyLane(Step(j + 1) != Step(j)); }
    bool IsAnyNew() const { return AnyLane(m_Anew); }

    TFloat4 m_vOnce, m_vTwice;
    TInt4 m_Anew;

private:
    const float* m_apImpulses[4];
    const float* m_pSteps;
    float* m_pOutput;
    TWrite m_Write;
};
}

template <EBlitStage eStage> static void Run(TBlitOscLanes* pLanes)
{
    WriteLanes(pLanes->m_iLanes, [=](auto write) {
        TFourVoices voices(*pLanes, write);
        IntegrateBlits<eStage>(voices, pLanes->m_iFrames, pLanes->m_iControlBlockSize);
        // IntegrateBlits updates the copies in voices, which would be lost here.
        Store4(pLanes->m_aOnce, voices.m_vOnce);
        Store4(pLanes->m_aTwice, voices.m_vTwice);
    });
}

void ZUDOrarivo_CBlitOsc_Triangle(TBlitOscLanes* pLanes) { Run<EBlitStage::kTriangle>(pLanes); }
// Serves the synced saw too, which differs in its impulses alone.
void ZUDOrarivo_CBlitOsc_Saw(TBlitOscLanes* pLanes) { Run<EBlitStage::kSaw>(pLanes); }
void ZUDOrarivo_CBlitOsc_Pulse(TBlitOscLanes* pLanes) { Run<EBlitStage::kPulse>(pLanes); }
}
