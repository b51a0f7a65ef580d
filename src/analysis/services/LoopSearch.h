#pragma once
#include "analysis/services/LoopSpectra.h"
#include <atomic>

// Finds a loop in a sound: where its end is followed by what follows its start. All positions are frames.
class CLoopSearch
{
public:
    // How much has to be alike: all of the loop; or as much of it, or of its first quarter, as the sound has behind it,
    // but no less than of the shortest loop
    enum EMatch { kWholeLoop, kLoopOrRest, kQuarterLoop };

    struct TRequest
    {
        long m_lStartFrom, m_lStartTo, m_lEndFrom, m_lEndTo;
        long m_lLeastLength;
        long m_lCompare = 0;           // how much has to be alike; 0: what the match says
        bool m_bEndBehindStart = true; // by the least length; else it may come before it
        float m_fLowHz = 0.0f, m_fHighHz = 1e6f;
    };

    // Analyses one channel: its samples lie lStride floats apart. The function answers whether to stop this, or a
    // search.
    CLoopSearch(float fFs, const float* pSound, long lFrames, long lStride, long lWindow, long lOverlap, EMatch eMatch,
                std::function<bool()> fnStop = nullptr);

    double Search(TRequest const& request, long& lStart, long& lEnd); // the lower the better; 1e19 for none
    // Where within a 48th of a loop that was just found its beats lie: 0 to 1
    float FindBeatPhase(long lStart, long lEnd) const;
    double ContinuationScore(long lStart, long lEnd, long lCompare, float fLowHz, float fHighHz);
    void Select(long lFirst, long lEnd, float fLowHz, float fHighHz); // spectra and bands that count; both do it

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
    // Whatever the band, all of the sound is compared
    VXDSPLoopSearch(float fFs, float fLowHz, float fHighHz, int iWindow, int iOverlap);
    ~VXDSPLoopSearch();

    void SetSampleRate(float fFs);
    void SetMinLoopLength(long long llFrames);         // 0: 3 seconds, as at first
    void SetLoopSearchAnalyzeSize(long long llFrames); // how much is analysed; 0: 32 seconds, as at first
    void SetOverlap(int iOverlap);
    void Cancel(); // any thread, while a search runs

    // True when there is a loop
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
