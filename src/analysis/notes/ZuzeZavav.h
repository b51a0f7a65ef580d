#pragma once
#include "analysis/notes/PartialTracker.h"
#include <array>

inline namespace vxdsp {

// Polyphonic tuner: hears which of the six open strings of a guitar sound at once, and how each is tuned. Answers come
// with every new spectrum, about every 65536 samples. Only channel 0 counts.
class CZuzeZavav final : public CGen
{
public:
    static constexpr size_t kStrings = 6;
    // Hz, string 1 first
    static constexpr std::array<float, kStrings> m_pStringDefaultBaseFreq = { 329.6f, 246.9f, 196.0f,
                                                                              146.8f, 110.0f, 82.41f };
    static constexpr float m_fMinBaseFreq = 70.0f, m_fMaxBaseFreq = 400.0f;

    explicit CZuzeZavav(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    void SetTuning(float fReferenceHz) { m_fTuning = fReferenceHz / 440.0f; } // of A

    // Measured divided by expected frequency; strings that no longer sound keep their last value
    float* GetTuneResultPointer() { return m_afTuneResults.data(); }
    unsigned GetStringsDetected() const { return m_uDetected; } // bit 0: string 1
    float GetSoundingStrings() const { return m_fSounding; }    // share of the six heard in the last second

private:
    void TakePartials();

    CPartialTracker m_Tracker;
    float* m_pInput = nullptr;
    float m_fTuning = 1.0f, m_fSounding = 0.0f;
    unsigned m_uDetected = 0;
    std::array<float, kStrings> m_afTuneResults;
    std::array<long, kStrings> m_alHold{}; // frames
};
}
