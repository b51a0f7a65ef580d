#pragma once
#include "dsp/filters/BiquadChain.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include <vector>

inline namespace vxdsp {

// Rides the gain of a sound so that it becomes as loud as a reference; the levels are compared band by band. Both may
// be mono or stereo; without outputs it only measures. Setters and GetGainDb may be called on any thread.
class CLoudnessAnalyzer : public CGen
{
public:
    static constexpr long kGraphPoints = 100; // from 20 Hz to 20 kHz, evenly in octaves

    CLoudnessAnalyzer(CProcData& procData, long lBands);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { Set(m_apInputs, lChannel, pBuffer); }
    void SetInputA(long lChannel, float* pBuffer) { Set(m_apReferences, lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { Set(m_apOutputs, lChannel, pBuffer); }
    void Reset() override;
    void Process() override;

    void SetGainRange(float fDB) { m_fGainRange = fDB; }        // the gain stays within plus and minus this; at first 0
    void SetGainTimes(float fRiseMs, float fFallMs);            // at first 100 and 1000
    void SetEnvelopeTimes(float fRiseMs, float fFallMs);        // at first 20 and 200
    float GetGainDb() const { return m_fGainDb; }               // the gain that is aimed at
    void SetFiltersOnly(bool bOnly) { m_bFiltersOnly = bOnly; } // measures no levels, writes no outputs

    // SetFilter: a filter equally steep on both sides; SetFilter2: the one that all bands have at first. Band -1: all
    // bands.
    void SetFilter(long lBand, float fHz, float fWidth, bool bReference);
    void SetFilter2(long lBand, float fHz, bool bReference);
    void GetFilterBankGraphData(bool bReference, int iBand, float* pOut, long lPoints, long lScale); // dB / 2 / lScale

    long NumBands() const { return m_lBands; }
    // The highest level of each band in the last block, squared
    float* GetBandLevels(bool bReference) { return m_vLevels.data() + (bReference ? m_lBands : 0); }
    float* GetBandFrequencies() { return m_vFrequencies.data(); }
    // The filters' outputs; squared, unless SetFiltersOnly is on
    float** GetBandBuffers(bool bReference) { return m_vpSignals.data() + (bReference ? m_lBands : 0); }

private:
    using TChannels = float* [2];
    static void Set(TChannels& ap, long lChannel, float* pBuffer)
    {
        if (lChannel == 0 || lChannel == 1)
            ap[lChannel] = pBuffer;
    }
    void MakeMono(const TChannels& ap, float* pMono) const;
    void FollowLevels();
    float WantedGain() const;
    void ApplyGain();
    CBiquadChain& Chain(bool bReference) { return bReference ? m_ReferenceChain : m_Chain; }

    const long m_lBands;
    CBiquadChain m_Chain, m_ReferenceChain; // a channel for every band
    std::vector<double> m_vSineTable;
    std::vector<float> m_vFrequencies;
    TShared<bool> m_bFiltersOnly{ false };
    TShared<float> m_fGainRange{ 0.0f }, m_fGainDb{ 0.0f };
    TShared<float> m_fGainRise, m_fGainFall, m_fLevelRise, m_fLevelFall; // weights of smoothers

    // Used by the audio thread
    TChannels m_apInputs{}, m_apReferences{}, m_apOutputs{};
    // All bands of the sound, all bands of the reference, the mono sum of each; then silence, up to a multiple of 8
    std::vector<CAlignedBuffer<float>> m_vBuffers;
    std::vector<float*> m_vpSignals;
    std::vector<TFloat8> m_vEnvelopes;
    std::vector<float> m_vLevels; // the envelopes' largest values in the block: squares
    CAlignedBuffer<float> m_Gains;
    float m_fGain = 1.0f;
};

// The analyser for hosts, which draw its bands
class VXDSPLoudnessAnalyzerService
{
public:
    static constexpr long kMaxFrames = 1024;

    VXDSPLoudnessAnalyzerService(float fFs, int iBands);
    virtual ~VXDSPLoudnessAnalyzerService();

    void SetInput(long lChannel, float* pBuffer);
    void SetInputA(long lChannel, float* pBuffer);
    void ProcessFiltersOnly(bool bOnly);
    void Process(long lFrames); // at most kMaxFrames
    float* GetEnvAmplitudes(bool bReference);
    float* GetFilterFrequencies();
    float** GetFilterOutputBuffers(bool bReference);
    void GetFilterBankGraphData(long lReference, int iBand, float* pOut, long lPoints, long lScale);

private:
    CProcData m_ProcData;
    CLoudnessAnalyzer m_Analyzer;
};
}
