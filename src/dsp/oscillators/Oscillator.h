#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Shared.h"
#include <bit>

inline namespace vxdsp {

// Buffers that oscillators share if they are rendered side by side. One struct, so that one comparison is enough.
struct TOscBuffers
{
    float* m_pStepBuf = nullptr;
    float* m_pPitchMod = CGen::m_pNullBuf;
    float* m_pOutput = nullptr;
    float* m_pSyncOut = nullptr; // the dummy buffer if there is no sync output
};

// Base of the pitched oscillators: turns the pitch into one phase step per control block, which the subclass renders
// from, and can tell other oscillators where its cycles start. Renders no sound itself.
class COscillator : public CGen, protected TOscBuffers
{
public:
    explicit COscillator(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;     // 0: the sound
    void SetModulation(long lIndex, float* pBuffer) override; // 0: semitones, one value per control block
    void Process() override { Process(1, 0); }
    void Process(long lStride, long lOffset);
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

    virtual void OnSetPhase(float) {} // usually in cycles
    virtual float GetPhase() { return 0.0f; }
    virtual void RandomizePhase(float fAmount); // forward by up to fAmount cycles
    // Moves the phase as if the oscillator had begun earlier. fCycles: of the note that the modulation plays, without
    // the oscillator's own transposition.
    void SkipCycles(float fCycles) { SkipCycles(fCycles, *this); }
    void SkipCycles(float fCycles, const COscillator& pitch); // pitch: the oscillator that has the pitch

    void SetSemitone(float fNote) { m_fSemitone = (fNote + 100.0f) - 69.0f; } // 69 is 440 Hz
    void SetCents(float fCents) { m_fCents = fCents * 0.01f; }
    void SetHertz(float fHertz) { m_fHertz = fHertz; } // added to the frequency of note and cents
    void SetBase(float fPhaseRange) { m_fPhaseRange = fPhaseRange; }
    // Where Start begins. 0 or more: at this phase; -1 to below 0: the oscillator runs on; below -1: at the waveform's
    // own place.
    void SetStartPhase(float fPhase) { m_fStartPhase = fPhase; }
    void AllowStepCalc(bool bAllow) { m_bAllowStepCalc = bAllow; } // false: the owner fills the step buffer
    float* GetStepBuffer() { return m_pStepBuf; }
    void SetStepBuffer(float* pBuffer) { m_pStepBuf = pBuffer ? pBuffer : m_OwnSteps.data(); }
    // One value per frame: 0, or if a cycle started since the last frame, 1 plus the fraction of a frame since then
    void SetSyncOutput(float* pBuffer);

    float GetFrequency(float fSemitones) const;
    float Step(long lControlBlock) const; // below 0: without modulation
    void ProcessSyncOut() { ProcessSyncOut(1, 0); }
    void ProcessSyncOut(long lStride, long lOffset);

    // Frequency of a pitch in semitones: m_afSemiTune has whole semitones in Hz, where 100 is 440 Hz, m_afCentTune the
    // factors for ten-thousandths of a semitone
    static const float* const m_afSemiTune; // 256 values
    static const float* const m_afCentTune; // 10001 values

protected:
    bool HasOutput() const { return m_pOutput && m_pOutput != m_pDummyBuf; }
    // Finds the phase that Start has to set; below a start phase of -1 that is fOwnPlace. False: the oscillator runs
    // on.
    bool PhaseAtStart(float fOwnPlace, float& fPhase);
    void GoToStartPhase(float fOwnPlace = 0.25f) // 0.25: the peak of a sine
    {
        if (float fPhase; PhaseAtStart(fOwnPlace, fPhase))
            OnSetPhase(fPhase);
    }
    // Whether a group can be rendered as lanes: two to four oscillators that share this one's buffers, interleaved by
    // four
    bool IsLaneGroup(long lStride, long lCount, ICGen** ppOscs) const
    {
        const auto Buffers = [](const TOscBuffers& buffers) { return std::bit_cast<TInt8>(buffers); };
        const auto Fits = [=, this](long k) {
            return Buffers(*this) == Buffers(*static_cast<COscillator*>(ppOscs[k]));
        };
        return ppOscs && lStride == 4 && lCount >= 2 && lCount <= 4 &&
               !AnyNegative8(TFloat8(~(Fits(1) & Fits(ThirdLane(lCount)) & Fits(lCount - 1))));
    }
    // Lanes without a voice repeat the last oscillator: the four lanes are 0, 1, ThirdLane and lCount - 1
    static long ThirdLane(long lCount) { return (lCount + 1) >> 1; }
    void ProcessLaneGroup(long lCount, ICGen** ppOscs) // Process for a lane group
    {
        FindLaneSteps(lCount, ppOscs);
        if (m_bSyncOut)
            ProcessSyncOuts(lCount, ppOscs);
    }

    CAlignedBuffer<float> m_OwnSteps; // four per control block, for a group of four
    float m_fPhaseRange = 0.0f;       // phase units per cycle, set by the subclass
    bool m_bAllowStepCalc = true;
    bool m_bSyncOut = false;
    TShared<float> m_fSemitone{ 31.0f }, m_fCents{ 0.0f }, m_fHertz{ 0.0f }, m_fStartPhase{ -1.0f };
    double m_dSyncPhase = 0.0;
    // The last pitches and their frequencies, since usually the next ones are the same. A group uses those of its first
    // oscillator.
    float m_aLastPitch[4] = {}, m_aLastFrequency[4] = {}; // pitch 0 has the frequency 0

private:
    float Pitch() const { return m_fSemitone + m_fCents; }
    void FindLaneSteps(long lCount, ICGen** ppOscs);
    void ProcessSyncOuts(long lCount, ICGen** ppOscs);
    void MarkCycles(long lStride, long lOffset); // the sync output has to be cleared before
};
}
