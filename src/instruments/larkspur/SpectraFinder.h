#pragma once
#include "dsp/spectral/LibFFT.h"
#include "instruments/larkspur/HarmonicSpectra.h"
#include "platform/FileRef.h"
#include <atomic>
#include <memory>

inline namespace vxdsp {

// Makes a wavetable of a sound file: finds its pitched sections, and in them the spectra that differ from each other.
// While it works, other threads may read the progress and cancel.
class CSpectraFinder
{
public:
    enum EResult { kFound, kNothing, kCancelled };
    struct TLimits
    {
        float m_fInharmonicity, m_fChange; // a spectrum has to be below the former, and above the latter
    };
    static TLimits LimitsFor(int iSelectivity); // 0 to 4

    explicit CSpectraFinder(TLimits limits) : m_Limits(limits) {}
    EResult Find(CFileRef const& file, std::unique_ptr<CHarmonicSpectra>& pFound);
    // vSound: mono
    EResult Find(std::vector<float> vSound, float fFs, std::unique_ptr<CHarmonicSpectra>& pFound);

    void Cancel() { m_bCancelled = true; }
    bool IsCancelled() const { return m_bCancelled; } // also when it was done already
    float Progress() const { return m_fProgress; }
    char const* ProgressText() const { return m_pText; }

private:
    struct TSection
    {
        long m_lStart, m_lEnd;
        float m_fPeriod;
        int m_iRepeats;
        std::vector<float> m_vSound; // with 2^m_iOrder samples per period
    };
    struct TExcerpt
    {
        std::vector<float> m_vLevels;
        float m_fInharmonicity = 1.0f;
        bool m_bHeard = false;
    };

    void Work(char const* pText, float fProgress)
    {
        m_pText = pText;
        m_fProgress = fProgress;
    }
    void FindSections();
    void FindPeriod(TSection& section) const;
    void FindPeriods();
    void Resample(TSection& section) const;
    TExcerpt Analyze(TSection const& section, float fPosition);
    void AddCandidates(TSection const& section, int iMost, CHarmonicSpectra& spectra);

    static constexpr int kMaxOrder = 13; // log2 of the samples per period

    const TLimits m_Limits;
    CLibFFT m_FFT{ kMaxOrder + 2 };
    std::vector<float> m_vSound;
    float m_fFs = 0.0f;
    int m_iOrder = 0; // log2 of the samples per period
    std::vector<TSection> m_vSections;
    std::atomic<bool> m_bCancelled{ false };
    std::atomic<float> m_fProgress{ 0.0f };
    std::atomic<char const*> m_pText{ "" };
};
}
