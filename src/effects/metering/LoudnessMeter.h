#pragma once
#include "dsp/filters/BiquadChain.h"
#include "platform/AlignedBuffer.h"
#include "platform/SpeakerLayouts.h"
#include <array>
#include <vector>

inline namespace vxdsp {

constexpr float kNoLoudness = -70.0f, kNoLoudnessRange = -1.0f;

// Loudness as ITU-R BS.1770 and EBU R 128 measure it: of the last 400 ms and 3 s, and the gated mean and the range of
// the whole measurement. Values may be read, and the measurement started and stopped, on any thread.
class CLoudnessMeter : public CGen
{
public:
    static constexpr long kMaxChannels = 16;

    CLoudnessMeter(CProcData& procData, TAudioBusFormat eLayout);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Restart(); // starts again with the next block; the values are cleared at once

    float GetMomentary() const { return m_fMomentary; } // LUFS
    float GetShortTerm() const { return m_fShortTerm; }
    float GetIntegrated() const { return m_fIntegrated; }
    float GetRange() const { return m_fRange; } // LU

    static float LoudnessLinearToDb(double dPower);
    bool IsLFEChannel(long lChannel) const;
    bool IsSideChannel(long lChannel) const; // side channels count more

    TShared<bool> m_bIntegrates{ true }, m_bRanges{ false };

private:
    static constexpr long kMomentaryParts = 16, kShortTermParts = 120; // of 25 ms
    static constexpr long kBins = 10000;                               // from -70 LUFS on, 0.01 dB each

    // How often each loudness came, and the mean power of all
    struct THistogram
    {
        std::vector<float> m_vBins = std::vector<float>(size_t(kBins));
        long m_lTop = 0; // the highest bin that holds something
        double m_dSum = 0.0;
        long m_lCount = 0;

        void Clear();
        bool Add(double dPower); // false: below the absolute gate
        long Gate(float fOffset) const;
        float Percentile(float p, long lFirst, double dTotal) const;
    };

    void Analyse();
    double Power(std::vector<float> const& vParts, long lParts) const;
    void UpdateIntegrated();
    void UpdateRange();

    const TAudioBusFormat m_eLayout;
    const long m_lChannels, m_lPartFrames;
    CBiquadChain m_Filter;
    std::array<CAlignedBuffer<float>, kMaxChannels> m_aFiltered;
    std::array<float, kMaxChannels> m_afWeights{}; // 0 for the LFE
    std::array<double, kMaxChannels> m_adSums{};   // sums of squares in the present part
    std::vector<float> m_vMomentary, m_vShortTerm; // mean squares of the last parts, channel by channel
    long m_lFilled = 0, m_lMomentary = 0, m_lShortTerm = 0, m_lParts = 0;
    long m_lHeard = 0;                             // parts since the last reset, up to a whole window
    double m_dMomentary = 0.0, m_dShortTerm = 0.0; // powers
    THistogram m_Integration, m_Range;
    TShared<bool> m_bRestart{ false };
    TShared<float> m_fMomentary{ kNoLoudness }, m_fShortTerm{ kNoLoudness }, m_fIntegrated{ kNoLoudness },
        m_fRange{ kNoLoudnessRange };
};
}
