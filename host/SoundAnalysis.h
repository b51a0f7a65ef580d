#pragma once
#include "Progress.h"
#include "analysis/transients/TransientService.h"
#include "platform/FileRef.h"
#include "platform/Progress.h"
#include <future>
#include <memory>
#include <string>

// Runs an analysis on another thread, while this one shows its progress
template <class F> auto WithProgress(F&& analyse)
{
    CProgress progress;
    auto result = std::async(std::launch::async, analyse);
    while (result.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
        for (const TProgressIndicator& indicator : OpenProgressIndicators())
            progress.Show(double(indicator.m_fValue));
    return result.get();
}

struct TSoundFile
{
    explicit TSoundFile(const std::string& sPath); // throws TFailure for a file without sound
    // The mean of the channels, scaled to this peak, because detectors go by absolute levels. Background noise isn't
    // raised.
    TSoundFile(const TSoundFile& other, float fPeak);
    struct TRate
    {
        double m_d;
    };
    TSoundFile(const TSoundFile& other, TRate rate); // the same sound at another sample rate
    ~TSoundFile();
    TSoundFile(const TSoundFile&) = delete;
    int m_iCopy = -1; // number of a copy in memory, also for sound from a pipe: the analyses read a file several times
    CFileRef m_Ref;
    double m_dFs, m_dGain = 0.0; // m_dGain: dB above the original
};

std::unique_ptr<VXDSPTransientService> FindTransients(const TSoundFile& file);
bool IsOneVoice(const TSoundFile& file); // also true for an instrument that plays one note at a time
