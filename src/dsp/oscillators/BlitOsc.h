#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/oscillators/PhaseWalk.h"

inline namespace vxdsp {

// The classic waveforms without audible aliasing: a band-limited impulse at every jump of the waveform, at its exact
// place between two frames, and integrators that turn the impulses into the wave. The sound comes 3 to 4 frames late.
class CBlitOsc : public COscillator
{
public:
    enum EWaveform : long {
        kTriangle, kSaw, kPulse, kSyncedSaw, kSyncedPulse, kImpulses, kSkewedTriangle, kBipolarImpulses
    };

    explicit CBlitOsc(CProcData& procData);
    static void DeallocateStaticData() {} // the tables serve other classes too

    void SetWaveform(long lWaveform); // an EWaveform; takes effect with the next block
    long GetWaveform() const { return m_lRequested; }
    void SetPW(float fWidth) { m_fWidth = fWidth; } // part of the cycle in which the pulse is high
    // 1: added to the pulse width, or the skew (-1 to 1) of kSkewedTriangle; one value per control block
    void SetModulation(long lIndex, float* pBuffer) override;
    // Another oscillator's sync output: the synced waveforms start a cycle where it marks one
    void SetSyncInput(float* pBuffer) { m_pSyncIn = In(pBuffer); }
    // A sync sets the phase this far before the cycle's start
    void SetSyncOffset(float fCycles) { m_fSyncOffset = fCycles > 0.0f ? fCycles : 0.0f; }
    bool GetSyncUsed() { return GetUsed() && IsSynced(m_lRequested); }

    void Reset() override { RandomizePhase(0.05f); }
    void Start() override;
    void OnSetPhase(float fPhase) override { m_fNewPhase = fPhase; } // takes effect with the next block
    void SetPhaseNow(float fPhase);
    float GetPhase() override;
    void Process() override;
    // Impulse waveforms and the skewed triangle stay silent
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

private:
    static constexpr long kTaps = 8, kRows = 129;
    static constexpr long kCleared = 32; // frames of the impulse buffer that are cleared at once
    static constexpr float kNoPhase = std::numeric_limits<float>::quiet_NaN();

    bool BeginBlock() // applies what was set; true when the wave starts anew
    {
        const float fNewPhase = m_fNewPhase;
        if (fNewPhase != fNewPhase && m_lRequested == m_lActive) // usually nothing was set
            return false;
        SetPhaseNow(fNewPhase == fNewPhase ? m_fNewPhase.Exchange(kNoPhase) : GetPhase());
        return true;
    }
    struct TSyncFrames;
    void FindSyncs(long lStride, long lLane, TSyncFrames* pLanes) const;
    void Render(long lStride, long lOffset);
    void RenderLanes(long lCount, ICGen** ppOscs);
    // All voices of a context place their impulses in the same memory, since they are only needed until they are
    // integrated. Each voice's part begins at a cache line.
    long ImpulseLine() const { return (m_pProcData.m_lFrames + kTaps + kCleared + 15) & ~15L; }
    float* ImpulsesOf(long lLane) const
    {
        const auto u = (reinterpret_cast<uintptr_t>(m_pDummyBuf) + 63) & ~uintptr_t(63);
        return reinterpret_cast<float*>(u) + lLane * ImpulseLine();
    }
    bool HasRoomForLanes() const { return 4 * ImpulseLine() + 16 <= kSharedBufFrames; }
    void ClearImpulses(float* pImpulses) const;
    void KeepTail(float const* pImpulses);
    void PlaceImpulses(float* pImpulses, long lStride, long lOffset, TSyncFrames const& syncs);
    void PlaceStretch(long lCount, float* pImpulses, float fStep, float fWidthMod);
    template <class F> void PlaceEdges(CPhaseWalk& walk, long lEnd, float* pImpulses, F&& next);
    void PlaceCycles(long lCount, float* pImpulses);
    // True: no impulse reaches into the stretch, and only the phase has moved
    bool PassStretch(long lCount, float fStep);
    void PlacePulses(long lCount, float* pImpulses, float fWidth);
    bool SetStep(float fStep);
    void PlaceSynced(long lFrom, long lCount, float* pImpulses, TSyncFrames const& syncs, const float* pSync,
                     long lStride);
    void SyncSaw(float* pImpulse, float fLate, float fStep);
    void SyncPulse(float* pImpulse, float fLate, float fStep);
    void PutBlit(float* pImpulse, float fHeight, float fLate) const;
    static bool IsSynced(long lWaveform) { return lWaveform == kSyncedSaw || lWaveform == kSyncedPulse; }
    static bool PlaysInGroup(long lWaveform) { return lWaveform <= kSyncedPulse; }

    const float* const m_pBlit;
    float* m_pWidthMod = m_pNullBuf;
    float* m_pSyncIn = m_pNullBuf;

    // Set from outside
    TShared<long> m_lRequested{ kTriangle };
    TShared<float> m_fWidth{ 0.0f }, m_fSyncOffset{ 0.0f };
    TShared<float> m_fNewPhase{ kNoPhase };

    // Carried from block to block
    long m_lActive = kTriangle;
    double m_dPhase = 0.0;     // 0 to 1; the triangles run a quarter ahead
    float m_aTail[kTaps] = {}; // taps of the last impulses that reach into the next block
    bool m_bTail = true;       // m_aTail may hold some
    double m_dInvStep = 0.0;   // 1 / m_fLastStep
    float m_fLastStep = 0.0f;
    bool m_bHigh = false;                   // the next edge falls
    float m_fEdge = 0.0f, m_fHeight = 1.0f; // phase and height of the falling edge
    float m_fOnce = 0.5f, m_fTwice = 0.0f;  // the first and the second integrator
};
}
