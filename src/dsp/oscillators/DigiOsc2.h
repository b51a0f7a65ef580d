#pragma once
#include "dsp/oscillators/DigiOscWavetable.h"
#include "dsp/oscillators/Oscillator.h"
#include <atomic>

inline namespace vxdsp {

// Plays and morphs a shared wavetable, smoothly from control block to control block. A sync ratio reads the wave faster
// than the oscillator's own cycle and restarts it with each cycle, cross-faded, so that it sounds synced but not harsh.
class CDigiOsc2 : public COscillator
{
public:
    enum TWaveOrder { kForward, kReversed };

    static CDigiOscWavetable* CreateWavetable(const float* pSpectra, int iSpectra, int iHarmonics, int iOrder);
    static CDigiOscWavetable* CreateWavetable(const CRovuDuviData* pData, int iOrder, int iHarmonicLimit);
    static bool DeleteWavetable(CDigiOscWavetable* pTable); // false: an oscillator still holds it, try later
    static void DeallocateStaticData() {}                   // the default tables live as long as the process

    CDigiOsc2(CProcData& procData, int iOrder);
    ~CDigiOsc2() override;
    CDigiOsc2(const CDigiOsc2&) = delete;
    CDigiOsc2& operator=(const CDigiOsc2&) = delete;

    // Sounds from the next block on. Null, or a table of another order: the built-in sine, sawtooth, square ...
    void SetWavetable(CDigiOscWavetable* pTable);
    virtual void SetWaveform(long lWave);
    virtual void SetWaveOrdering(TWaveOrder eOrder) { m_eOrder = eOrder; }
    virtual long GetNumTablesPerWaveform() { return m_pSet->NumLevels(); }
    virtual void TickleMemory() { m_pSet->TickleMemory(); }

    // 1: wave position, added to the selected wave, 1 for the whole table; 2: how sharp the step from wave to wave is,
    // 0 to 1; 3: sync, 0 for none to 3 for 64 times; one value per control block, null turns it off
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override { RandomizePhase(0.05f); }
    void Start() override;
    void OnSetPhase(float fPhase) override;
    float GetPhase() override { return float(m_uPhase) * 0x1p-32f; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

private:
    static constexpr float kUnset = -1.0f;
    static CDigiOscWavetable* DefaultTable(int iOrder);

    void TakeOverTable();
    void Render(long lStride, long lOffset);

    const int m_iOrder;
    CDigiOscWavetable* const m_pDefault;
    CDigiOscWavetable* m_pSet;               // retained; changes under the lock
    CDigiOscWavetable* m_pPlaying = nullptr; // the audio thread's, retained once more
    std::atomic_flag m_Lock;
    TShared<long> m_lWave{ 0 };
    TShared<TWaveOrder> m_eOrder{ kForward };
    float* m_pPositionMod = nullptr;
    float* m_pShapeMod = nullptr;
    float* m_pSyncMod = nullptr;

    // Carried from block to block
    uint32_t m_uPhase = 0;                         // 2^32 is a cycle
    float m_fPosition = kUnset, m_fRatio = kUnset; // reached so far; kUnset: begins at the target
};
}
