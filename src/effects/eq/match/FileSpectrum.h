#pragma once
#include "platform/FileRef.h"
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

class CWorker;

// The average spectrum of a sound file, found on a thread of its own. All calls belong to the main thread.
class CFileSpectrum
{
public:
    static constexpr long kMaxChannels = 16;
    struct TResult
    {
        float m_fFs = 0.0f;
        long m_lOrder = 0; // of the transform; each channel has half as many bins and one, in dB
        std::vector<std::vector<float>> m_vChannels;
    };

    CFileSpectrum();
    ~CFileSpectrum(); // stops

    // False while another file is read, or when this one can't be. A file to delete is deleted when the work ends,
    // however it does.
    bool Start(CFileRef const& file, float fResolution, bool bDelete);
    bool IsBusy() const { return m_eState != kIdle; }
    void Stop();                                   // without a result; another file may start at once
    float Progress() const { return m_fProgress; } // 0 to 1

    // Call it now and then: it tells the user, and hears of a cancel. True when the work has ended; the result is empty
    // unless it succeeded.
    bool Idle(TResult& result);

private:
    // The reader ends its work by taking the state away from kRunning, so that a cancel comes either before or too late
    enum EState : int { kIdle, kRunning, kCancelled, kFailed, kFinished };
    struct TFile;

    void Read();
    bool Analyze();

    std::atomic<EState> m_eState{ kIdle };
    std::atomic<float> m_fProgress{ 0.0f };
    std::unique_ptr<TFile> m_pFile; // the reader's while it runs
    TResult m_Result;
    unsigned long m_uIndicator = 0;
    double m_dLastTold = 0.0;
    std::unique_ptr<CWorker> m_pReader;
};
