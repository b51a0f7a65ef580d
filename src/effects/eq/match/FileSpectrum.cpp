/*
 * Averages the spectrum of a sound file on a worker thread while the main thread polls. Start
 * opens the file and hands it over, Read runs Analyze and posts how it ended, and Idle shows the
 * progress, takes the result and calls Stop to return to kIdle. The atomic state is the handshake:
 * both threads leave kRunning by compare-exchange, so whichever comes first decides the outcome.
 * Until its work has ended, the worker alone uses the open file and fills m_Result.
 */
#include "effects/eq/match/FileSpectrum.h"
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "effects/eq/match/MatchEQGrid.h"
#include "platform/AudioFileIO.h"
#include "platform/MainLoop.h"
#include "platform/Progress.h"
#include "platform/Worker.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

static constexpr long kPiece = 8192, kRead = 16 * kPiece; // frames

struct CFileSpectrum::TFile
{
    TFile(CFileRef const& file, bool bDelete) : m_Ref(file), m_bDelete(bDelete) {}
    ~TFile()
    {
        m_IO.Close();
        if (m_bDelete)
            CFileUtilDelete(m_Ref);
    }

    CFileRef m_Ref;
    bool m_bDelete;
    CAudioFileIO m_IO;
};

CFileSpectrum::CFileSpectrum() = default;

CFileSpectrum::~CFileSpectrum() { Stop(); }

void CFileSpectrum::Stop()
{
    // Only a running job becomes kCancelled, which ends the loop in Analyze at its next piece. The
    // reader is released before the file because its thread uses m_pFile.
    EState eRunning = kRunning;
    m_eState.compare_exchange_strong(eRunning, kCancelled);
    m_pReader.reset(); // the thread may still be ending
    m_pFile.reset();   // still there if the work was cancelled before it began
    VXReleaseProgressIndicator(std::exchange(m_uIndicator, kVXProgressIndicatorEmptyID));
    m_eState = kIdle;
}

bool CFileSpectrum::Start(CFileRef const& file, float fResolution, bool bDelete)
{
    if (IsBusy())
        return false;
    m_pReader.reset(); // its work has ended
    m_pFile = std::make_unique<TFile>(file, false);
    if (m_pFile->m_IO.Open(file, 2) != 0) {
        m_pFile.reset();
        return false;
    }
    // Set only after opening, so a file that can't be opened stays on disk. From here on,
    // releasing m_pFile also deletes the file if bDelete is set.
    m_pFile->m_bDelete = bDelete;
    CAudioFileIO const& io = m_pFile->m_IO;
    if (io.GetNumFrames() < 1 || io.GetNumChannels() < 1 || io.GetNumChannels() > kMaxChannels ||
        io.GetSampleRate() < 1) {
        m_pFile.reset();
        return false;
    }
    m_Result = {};
    m_Result.m_fFs = float(io.GetSampleRate());
    m_Result.m_lOrder = CMatchEQGrid::OrderForResolution(m_Result.m_fFs, fResolution);
    m_fProgress = 0.0f;
    m_uIndicator = VXAcquireProgressIndicator(KolxAdopt(KolxStringCreate("Match EQ - Analyzing ...")).Get(), 5);
    VXSetProgressIndicatorInfoText(m_uIndicator, KolxAdopt(file.CopyFileName()).Get());
    m_dLastTold = MainLoop::Now();
    // Must come before Request: Analyze loops only in kRunning and Read can only replace that
    // state, so setting it later could leave the job running forever.
    m_eState = kRunning;
    m_pReader = std::make_unique<CWorker>("Match EQ file", [this] { Read(); });
    m_pReader->Request();
    return true;
}

void CFileSpectrum::Read()
{
    bool bDone = false;
    try {
        bDone = Analyze();
    } catch (...) { // no memory
    }
    // Released before the state changes, so the file is closed when the main thread sees kFinished
    // or kFailed.
    m_pFile.reset();
    EState eRunning = kRunning;
    m_eState.compare_exchange_strong(eRunning, bDone ? kFinished : kFailed);
}

bool CFileSpectrum::Analyze()
{
    CAudioFileIO& io = m_pFile->m_IO;
    const long lTotal = io.GetNumFrames(), lChannels = io.GetNumChannels(), lWindow = 1L << m_Result.m_lOrder;
    CProcData procData(kPiece, m_Result.m_fFs, 1L);
    CSpectrumAnalyzer analyzer(procData, lChannels, 0, m_Result.m_lOrder);
    analyzer.SetOverlap(4);
    analyzer.StartAveraging();
    std::vector<float> vRead(size_t(kRead * lChannels)), vPiece(size_t(kPiece * lChannels));
    for (long c = 0; c < lChannels; ++c)
        analyzer.SetInput(c, &vPiece[c * kPiece]);

    // A file shorter than a window is padded with zeros
    for (long lDone = 0; lDone < std::max(lTotal, lWindow) && m_eState == kRunning; lDone += kPiece) {
        // One read serves 16 pieces: at lDone = 139264 the remainder is 8192, the second piece of
        // the second read.
        if (lDone % kRead == 0 && lDone < lTotal) {
            const long lFrames = std::min(lTotal - lDone, kRead);
            std::fill(vRead.begin(), vRead.end(), 0.0f);
            if (io.Read(vRead.data(), lDone, lFrames) != 0)
                return false;
        }
        for (long c = 0; c < lChannels; ++c)
            for (long i = 0; i < kPiece; ++i)
                vPiece[c * kPiece + i] = vRead[(lDone % kRead + i) * lChannels + c];
        // The last block may be shorter: 20000 frames with a smaller window give 8192, 8192 and
        // 3616.
        procData.BeginBlock(std::min(std::max(lTotal, lWindow) - lDone, kPiece));
        analyzer.Process();
        m_fProgress = std::min(float(lDone + kPiece) / float(lTotal), 1.0f);
    }

    const long lBins = lWindow / 2 + 1;
    m_Result.m_vChannels.assign(size_t(lChannels), std::vector<float>(size_t(lBins)));
    std::vector<float*> vpBins;
    for (auto& vBins : m_Result.m_vChannels)
        vpBins.push_back(vBins.data());
    // A cancelled run gets here too, but the exchange in Read then fails and its partial average
    // is dropped.
    return analyzer.GetAveragedSpectrum_dB(lBins, vpBins.data()) == lBins;
}

bool CFileSpectrum::Idle(TResult& result)
{
    result = {};
    if (!IsBusy())
        return false;
    const double dNow = MainLoop::Now();
    // A running job is reported at most ten times a second; one that has ended passes at once.
    if (m_eState == kRunning && dNow - m_dLastTold < 0.1)
        return false;
    m_dLastTold = dNow;
    EState eRunning = kRunning;
    const bool bCancelled = VXSetProgressIndicatorValue(m_uIndicator, m_fProgress) == 1;
    if (bCancelled)
        m_eState.compare_exchange_strong(eRunning, kCancelled);
    if (m_eState == kRunning)
        return false;
    // The worker may finish just before the user cancels. The exchange above then fails, but
    // bCancelled still withholds the result.
    if (m_eState == kFinished && !bCancelled)
        result = std::move(m_Result);
    Stop();
    return true;
}
}
