#pragma once
#include "dsp/spectral/LevelMeter.h"
#include "framework/BasicFX.h"
#include <array>
#include <atomic>
#include <vector>

inline namespace vxdsp {

// A point of level automation, as editors get it
#pragma pack(push, 4)
struct TLevelEvent
{
    int64_t m_llPosition = 0;
    float m_fLevel = 0.0f; // dB
    int32_t m_iUnused1 = 0;
    float m_fMark = 0.000001f;
    int64_t m_llUnused2 = 0;
    int32_t m_iFlags = 0, m_iUnused3 = 0;
};
#pragma pack(pop)
static_assert(sizeof(TLevelEvent) == 36);

// Passes up to 8 channels through, finds peaks between the samples that would clip, and makes level automation that
// ducks them
class CInterSamplePeakDetectorFX final : public CBasicFX
{
public:
    enum ESetting : int { kAttack = 1, kRelease, kMaxAttenuation, kPeakAmount }; // ms, ms, dB, share

    CInterSamplePeakDetectorFX(float fFs, long lChannels, long lMaxFrames);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void SetLA(int iWhich, float fValue);
    void SetRMSTimes(long lMode, float fAttackMs, float fReleaseMs);

    // For the main thread; each call makes the list anew
    std::vector<TLevelEvent>* GetClippedISPListPointer();

private:
    static constexpr long kMaxChannels = 8;
    static constexpr size_t kMaxPeaks = 4096; // more than anybody mends by hand
    struct TPeak
    {
        TShared<long> m_lPosition;
        TShared<float> m_fLevel;
    };

    void Record(long lPosition, float fPeak);

    CProcData m_ProcData;
    std::array<std::unique_ptr<CLevelMeter>, kMaxChannels> m_apMeters;
    std::vector<TPeak> m_vPeaks = std::vector<TPeak>(kMaxPeaks);
    std::atomic<size_t> m_uPeaks{ 0 };
    bool m_bClips = false; // whether the last piece was too loud
    std::vector<TLevelEvent> m_vAutomation;
    TShared<long> m_lAttack{ 0 }, m_lRelease{ 0 }; // frames
    TShared<float> m_fMaxAttenuation{ 0.0f }, m_fAmount{ 0.0f };
};
}
