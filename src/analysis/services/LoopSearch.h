#pragma once
#include "analysis/services/LoopSpectra.h"
#include <atomic>

inline namespace vxdsp {

// Finds a loop in a sound: the two positions behind which the sound is most alike. All positions are frames.
class CLoopSearch
{
public:
    // How much sound is compared behind the loop's start and end. kWholeLoop: the loop's length; without enough sound
    // behind it, the loop doesn't count. kLoopOrRest, kQuarterLoop: the loop's length or a quarter of it, or only the
    // rest of the ranges searched, but at least the length or a quarter of the shortest loop.
    enum EMatch { kWholeLoop, kLoopOrRest, kQuarterLoop };

    struct TRequest
    {
        long m_lStartFrom, m_lStartTo, m_lEndFrom, m_lEndTo;
        long m_lLeastLength;
        long m_lCompare = 0;           // frames to compare instead of the loop's length; 0: none given
        bool m_bEndBehindStart = true; // by m_lLeastLength; false: the end may also lie before the start
        float m_fLowHz = 0.0f, m_fHighHz = 1e6f;
    };

    // Analyses one channel, whose samples lie lStride floats apart. fnStop answers whether to stop, here and in
    // searches.
    CLoopSearch(float fFs, const float* pSound, long lFrames, long lStride, long lWindow, long lOverlap, EMatch eMatch,
                std::function<bool()> fnStop = nullptr);

    double Search(TRequest const& request, long& lStart, long& lEnd); // the score: the lower the better; 1e19: no loop
    // The phase at the loop's start, 0 to 1, of 48 sine waves in the loop whose crests fit its beats best. Only right
    // after the search that found the loop.
    float FindBeatPhase(long lStart, long lEnd) const;
    double ContinuationScore(long lStart, long lEnd, long lCompare, float fLowHz, float fHighHz);
    // Chooses the spectra, by index, and the band to compare; Search and ContinuationScore do this, too
    void Select(long lFirst, long lEnd, float fLowHz, float fHighHz);

private:
    bool IsStopped() const { return m_fnStop && m_fnStop(); }

    const float m_fFs;
    const long m_lLength, m_lWindow, m_lHop;
    const EMatch m_eMatch;
    const std::function<bool()> m_fnStop;
    CLoopSpectra m_Spectra;
};

// The search for hosts, with settings that stay
class VXDSPLoopSearch
{
public:
    // fLowHz and fHighHz have no effect: all frequencies are compared
    VXDSPLoopSearch(float fFs, float fLowHz, float fHighHz, int iWindow, int iOverlap);
    ~VXDSPLoopSearch();

    void SetSampleRate(float fFs);                     // then set both lengths again: they are kept in frames
    void SetMinLoopLength(long long llFrames);         // 0: 3 seconds, the default
    void SetLoopSearchAnalyzeSize(long long llFrames); // how much is analysed; 0: 32 seconds, the default
    void SetOverlap(int iOverlap);
    void Cancel(); // any thread, while a search runs: it answers the best loop so far, if there is one

    // True: there is a loop. The first compares the whole loop, the second a quarter of it.
    bool CalcLoopLength(const float* pSound, long long llFrames, long long& llStart, long long& llLength);
    bool CalcLoopLengthKeymap(const float* pSound, long long llFrames, long long& llStart, long long& llLength);

private:
    bool Search(const float* pSound, long long llFrames, long long& llStart, long long& llLength,
                CLoopSearch::EMatch eMatch);

    float m_fFs;
    long m_lWindow, m_lOverlap;
    long long m_llAnalysed, m_llLeastLength;
    std::atomic<int> m_iCancelled{ 0 };
};
}
