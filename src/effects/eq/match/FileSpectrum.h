#pragma once
#include "platform/FileRef.h"
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

inline namespace vxdsp {

class CWorker;

// The average spectrum of a sound file, found on a thread of its own. All calls belong to the main thread.
class CFileSpectrum
{
public:
    static constexpr long kMaxChannels = 16;
    struct TResult
    {
        float m_fFs = 0.0f;
        long m_lOrder = 0; // of the transform; each channel has 2^order / 2 + 1 bins, in dB
        std::vector<std::vector<float>> m_vChannels;
    };

    CFileSpectrum();
    ~CFileSpectrum(); // stops

    // False while another file is read, or if this one can't be read. bDelete: the file is deleted when the work ends,
    // also if it fails or is stopped.
    bool Start(CFileRef const& file, float fResolution, bool bDelete);
    bool IsBusy() const { return m_eState != kIdle; }
    void Stop();                                   // without a result; another file may start at once
    float Progress() const { return m_fProgress; } // 0 to 1

    // Call it regularly: it shows the progress to the user, who may cancel. True when the work has ended; the result is
    // empty unless the work succeeded.
    bool Idle(TResult& result);

private:
    // The reading thread ends its work by changing the state from kRunning, so that it never overwrites a cancel
    enum EState : int { kIdle, kRunning, kCancelled, kFailed, kFinished };
    struct TFile;

    void Read();
    bool Analyze();

    std::atomic<EState> m_eState{ kIdle };
    std::atomic<float> m_fProgress{ 0.0f };
    std::unique_ptr<TFile> m_pFile; // for the reading thread while it runs
    TResult m_Result;
    unsigned long m_uIndicator = 0;
    double m_dLastTold = 0.0;
    std::unique_ptr<CWorker> m_pReader;
};
}
