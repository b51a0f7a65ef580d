#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Power spectra of up to 16 channels from overlapping windows, with falling peaks and, on request, long-term averages.
// A full-scale sine has 0 dB with the rectangular window and -6 dB with the Hann window. Settings and queries are for
// any thread; what they change takes effect with the next block.
class CSpectrumAnalyzer : public CGen
{
public:
    CSpectrumAnalyzer(CProcData& procData, long lChannels, long lDisplayPoints, long lMaxOrder);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override { m_bReset = true; }
    // The next input doesn't follow the last one: windows and peaks start anew, but averages go on
    void Interrupt() { m_bInterrupted = true; }
    void Process() override;

    bool SetOrder(long lOrder);      // of the FFT, up to the maximum; starts anew
    bool SetWindowType(long lType);  // 1 Hann, 0 rectangular
    void SetOverlap(long lAnalyses); // per window: 1, 2, 4, 8 or 16
    void SetPeakDecay(float fdBPerSecond) { m_fPeakDecay = fdBPerSecond; }
    void SetAverageDecay(float fdBPerSecond) { m_fAverageDecay = fdBPerSecond; } // 0 forgets nothing
    void SetAverageMode(long lMode);                                             // 0 none, 1 mean power, 2 mean level
    void StartAveraging();
    void StopAveraging() // the averages stay
    {
        m_bStartAveraging = false;
        m_bStopAveraging = true;
    }
    void ResetAveraging() { m_bResetAverages = true; }

    bool HasAnalysed() const { return m_bAnalysed; } // whether the last block completed an analysis
    long GetNumBins() const { return (1L << m_lOrder) / 2 + 1; }

    // Averages of all channels, as amplitudes or in dB: how many bins, or 0 when there are none or no room
    long GetAveragedSpectrum(long lCapacity, float** ppOut) { return GetAverages(lCapacity, ppOut, false); }
    long GetAveragedSpectrum_dB(long lCapacity, float** ppOut) { return GetAverages(lCapacity, ppOut, true); }

    // Display curves in dB at the frequencies of a table, which the caller keeps alive: interpolated where the table is
    // denser than the bins, else the loudest bin. lKind 0: the peaks, 1: the averages; lChannel -1: at each point
    // the loudest channel.
    void SetFrequencyTable(float const* pHz) { m_pFrequencies = pHz; }
    long GetGraphData(long lKind, long lChannel, float* pOut, long lCapacity);
    float* GetSpectrumGraph(long lPoints, long lChannel)
    {
        return lChannel == -2 ? GetSpectrumGraph(lPoints, -1, 1) : GetSpectrumGraph(lPoints, lChannel, 0);
    }
    float* GetSpectrumGraph(long lPoints, long lChannel, long lKind); // null on failure; valid until the next call

private:
    struct TChannel
    {
        float* pInput = nullptr;
        CAlignedBuffer<float> ring, peaks;       // the audio thread's
        CAlignedBuffer<double> sums;             // double, since they add up hours of a signal
        CAlignedBuffer<float> display, averages; // protected by m_Mutex
    };
    void StartAnew();
    void Analyse(long lOldest, size_t uEnd);
    void PowerSpectrum(const TChannel& channel, long lOldest);
    void Publish();
    long GetAverages(long lCapacity, float** ppOut, bool bdB);

    const long m_lMaxOrder, m_lDisplayPoints;
    std::vector<TChannel> m_vChannels;
    CLibFFT m_FFT;
    // m_Window has the largest size: smaller ones skip values
    CAlignedBuffer<float> m_Window, m_Frame, m_Power, m_Graph;
    float const* m_pFrequencies = nullptr;

    TShared<long> m_lOrder, m_lWindowType{ 1 }, m_lOverlap{ 16 }, m_lAverageMode{ 1 };
    TShared<float> m_fPeakDecay{ 30.0f }, m_fAverageDecay{ 0.0f };
    TShared<bool> m_bReset{ true }, m_bInterrupted{ false }, m_bResetAverages{ false }, m_bStartAveraging{ false },
        m_bStopAveraging{ false }, m_bAnalysed{ false };

    // The audio thread's
    long m_lNowOrder, m_lPosition = 0;
    size_t m_uNext = 0;                         // channel to analyse; behind the last one until the next window is full
    long m_lHeard = 0;                          // frames of the window that were heard since the last start
    bool m_bAveraging = false, m_bAdds = false; // m_bAdds: the current window counts
    bool m_bWaiting = false, m_bNewAverages = false; // not published to the displays yet
    double m_dAverageWeight = 0.0;

    std::mutex m_Mutex; // the audio thread only tries to lock it; if it can't, it publishes later
    long m_lAveragedBins = 0;
};
}
