#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "platform/HandOver.h"

inline namespace vxdsp {

// Plays single-cycle waves from a table and can morph through them. The table holds each wave 14 times, with ever fewer
// harmonics; the pitch decides which one sounds.
class CDigiOsc : public COscillator
{
public:
    // Each level ends with its first sample again
    static constexpr long kLevels = 14, kSamples = 512, kLevelSize = kSamples + 1, kWaveSize = kLevels * kLevelSize;

    // pSpectra: iWaves spectra of iHarmonics sine levels each. The caller deletes the table when no oscillator plays it
    // any more.
    static float* CreateWavetable(const float* pSpectra, int iWaves, int iHarmonics);
    static void DeleteWavetable(float* pTable);
    static void DeallocateStaticData() {} // the default table lives as long as the process

    explicit CDigiOsc(CProcData& procData);
    void SetWavetable(const float* pTable, long lWaves); // null: the built-in sine, sawtooth, square ...
    void SetWaveform(long lWave);
    // 1: wave position, added to the selected wave, 1 for the whole table; 2: how sharp the step from wave to wave is,
    // 0 to 1; one value per control block, null turns it off
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Start() override;
    void OnSetPhase(float fPhase) override;
    float GetPhase() override { return float(m_uPhase) * 0x1p-32f; }
    void Process() override;
    void Process(long lStride, long lCount, ICGen** ppOscs) override;
    virtual void TickleMemory();

private:
    struct TTable
    {
        const float* m_pWaves;
        long m_lWaves;
    };
    struct TBlend // of two waves
    {
        const float *m_pFirst, *m_pSecond;
        float m_fSecond; // share of the second wave
    };
    static constexpr long kNone = -1;
    static const float* DefaultTable();
    bool TakeWave();
    TBlend Find(long lWave, float fStep, long lControl);
    void Render(long lStride, long lOffset);
    void RenderLanes(long lCount, ICGen** ppOscs);

    TTable m_Set; // as last set
    THandOver<TTable> m_Table;
    TTable m_Played; // in the current block
    TShared<long> m_lWave{ 0 };
    float* m_pPositionMod = nullptr;
    float* m_pShapeMod = nullptr;
    uint32_t m_uPhase = 0;             // 2^32 is a cycle
    long m_lHeard = kNone, m_lOld = 0; // the wave that sounds, and the one that it replaces
    float m_fOldShare = 0.0f;          // share of the replaced wave, which falls to 0
    float m_fLastStep = 0.0f;          // m_lLevel is the table's level for this step
    long m_lLevel = 0;
};
}
