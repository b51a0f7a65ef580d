#pragma once
#include "dsp/spectral/LibFFT.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Convolves one input with an impulse response per output, in the frequency domain and in partitions of B frames, half
// the FFT size. The output is late by B frames. When the host's blocks are shorter than B, the work of a block is
// spread over them.
//
// Responses may be prepared, loaded and cleared on another thread while Process runs: it goes on with what is complete,
// and the loader waits before it touches memory that a running Process reads.
class CFFTConvolution : public CGen
{
public:
    explicit CFFTConvolution(CProcData& procData);
    ~CFFTConvolution() override;

    void BasicSetup(long lLog2n, long lOutputs); // once, first
    long PrepareIR_Memory(long lIRLength); // 0 frees it; answers 1 when there is not enough memory, and is silent then
    long CConvSetup(long lLog2n, long lIRLength, long lOutputs);
    // Loads the next partition of an output's response: lLength samples, at most B; 0: B. bInvert takes the reciprocal
    // of the partition's (doubled) spectrum. One partition too many silences the output.
    void XformImpulseResponse(float* pIR, long lOutput, bool bInvert, long lLength);
    void ClearImpulseResponse(long lOutput); // -1: all
    void EnableOutput(long lOutput, bool bEnable);
    bool GetOutputState(long lOutput) const; // enabled and with a response, even a cleared one

    // Convolutions with the same set-up can play one's responses from the same memory. After that none of them may load
    // or clear responses; PrepareIR_Memory gives a convolution memory of its own again.
    struct TResponses;
    std::shared_ptr<TResponses const> GetResponses() const { return m_pOwned; }
    bool BorrowResponses(std::shared_ptr<TResponses const> pLender); // false: there is not enough memory

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override { ResetWithSize(0); }
    // lSize, the host's block size: instances then don't all finish their blocks together
    void ResetWithSize(long lSize);
    void Process() override;
    long GetLatency() override { return m_lHop; }
    void TickleMemory();
    void Description(bool bPrint) const;

    static std::atomic<int32_t> m_i32Instances;

private:
    struct TOutput
    {
        float* pBuffer = nullptr;
        DSPSplitComplex sum{};  // spectrum of the block being built
        float* pTime = nullptr; // the block being played
        long lLoaded = 0;       // partitions that this call of Process may read
        long lNext = 0;         // the partition to multiply next, counting down
        bool bRunning = false;
        TShared<bool> bEnabled{ true }, bReady{ false };
    };

    void WaitForProcess() const;
    void Restart(long lPosition);
    bool TakeChanges();
    void Spread(long lBudget);
    void FinishBlock();
    void FinishOutputs();

    // Set up once
    std::unique_ptr<CLibFFT> m_pFFT, m_pLoaderFFT;
    std::vector<TOutput> m_vOutputs;
    CAlignedBuffer<float> m_Main;
    float* m_pBlock = nullptr; // the previous and the current input block
    long m_lLog2n = 0, m_lHop = 0, m_lStride = 0;
    const int32_t m_i32Instance;

    // Between the loader and Process
    std::mutex m_LoaderMutex; // loaders only
    uint32_t m_uGenerations = 0;
    std::shared_ptr<TResponses> m_pOwned;
    std::atomic<TResponses*> m_pResponses{ nullptr }; // the same, for Process
    std::atomic<uint32_t> m_uCalls{ 0 };              // odd while Process runs
    TShared<long> m_lRestart{ -1 };                   // position in the block to begin at

    // The audio thread's
    float* m_pInput = m_pNullBuf;
    TResponses* m_pNow = nullptr;
    uint32_t m_uGeneration = 0;
    long m_lPosition = 0, m_lRing = 0, m_lHistory = 0, m_lSilent = 0;
    size_t m_uNextOutput = 0;
    float m_fBudgetRest = 0.0f;
    bool m_bPending = false; // a block is complete, but not transformed back yet
};
}
