/*
 * Convolves by overlap-save with equal partitions. Process gathers input in m_pBlock while it
 * plays each output's pTime; a full block goes through FinishBlock into a ring of input spectra,
 * and FinishOutputs turns the finished sums into the next pTime. Spread has by then added the
 * products with older blocks, a few per call. Loaders write partitions and raise a count that
 * TakeChanges reads once per call, and they use WaitForProcess before they reuse or free what
 * Process may be reading. BasicSetup has to come before the other calls, as it fixes the partition
 * size and the outputs.
 */
#include "dsp/spectral/FFTConvolution.h"
#include "dsp/spectral/SplitComplex.h"
#include "dsp/spectral/VectorStatistics.h"
#include "platform/ComplexVectors.h"
#include "platform/Denormals.h"
#include "platform/Lanes.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <thread>

inline namespace vxdsp {

std::atomic<int32_t> CFFTConvolution::m_i32Instances{ 0 };

// The spectra of the latest input blocks and of all responses, in one piece of memory unless the responses are borrowed
struct CFFTConvolution::TResponses
{
    ~TResponses() { std::free(pMemory); }
    // The ring of input spectra lies at the start of pMemory, with one slot per partition. A slot
    // has lStride real parts, then lStride imaginary ones.
    float* Input(long lBlock) const { return pMemory + 2 * lStride * lBlock; }
    float* Response(size_t uOutput, long lPartition) const
    {
        return pSpectra + 2 * lStride * (lPartitions * long(uOutput) + lPartition);
    }

    // pSpectra points behind the ring in pMemory, or into the lender's memory. The destructor
    // frees pMemory alone, so borrowed spectra stay with their owner.
    float *pMemory = nullptr, *pSpectra = nullptr;
    // Keeps the borrowed spectra alive even if the lender's convolution prepares new memory or is
    // destroyed.
    std::shared_ptr<TResponses const> pLender;
    long lPartitions = 0, lStride = 0;
    // Tells Process that the memory is new, which the address can't: a new object may get the old
    // one's.
    uint32_t uGeneration = 0;
    std::unique_ptr<std::atomic<long>[]> pLoaded; // partitions per output that are complete
};

namespace {
// Adds the products of K pairs of packed spectra. Each vector is the real parts, then the imaginary ones.
template <int K>
void MultiplyAdd(const DSPSplitComplex& sum, const float* const* ppA, const float* const* ppB, long lStride)
{
    // A packed spectrum keeps two real values in bin 0, DC in re[0] and Nyquist in im[0]. They
    // must not be multiplied as one complex number, so they are summed apart and written over what
    // the vector loop leaves there.
    float fDC = sum.re[0], fNyquist = sum.im[0];
    for (int k = 0; k < K; ++k) {
        fDC += ppA[k][0] * ppB[k][0];
        fNyquist += ppA[k][lStride] * ppB[k][lStride];
    }
    for (long i = 0; i < lStride; i += 8) {
        TFloat8 re = Load8(sum.re + i), im = Load8(sum.im + i);
        for (int k = 0; k < K; ++k) {
            const TFloat8 aRe = Load8(ppA[k] + i), aIm = Load8(ppA[k] + lStride + i), bRe = Load8(ppB[k] + i),
                          bIm = Load8(ppB[k] + lStride + i);
            re += aRe * bRe;
            im += aRe * bIm;
            re -= aIm * bIm;
            im += aIm * bRe;
        }
        Store8(sum.re + i, re);
        Store8(sum.im + i, im);
    }
    sum.re[0] = fDC;
    sum.im[0] = fNyquist;
}
}

CFFTConvolution::CFFTConvolution(CProcData& procData) : CGen(procData), m_i32Instance(m_i32Instances.fetch_add(1)) {}

CFFTConvolution::~CFFTConvolution() = default;

void CFFTConvolution::BasicSetup(long lLog2n, long lOutputs)
{
    m_lLog2n = std::max(lLog2n, 2L);
    m_lHop = 1L << (m_lLog2n - 1);
    m_lStride = std::max(m_lHop, 8L); // whole vectors
    m_pFFT = std::make_unique<CLibFFT>(unsigned(m_lLog2n));
    // The loader has an FFT of its own, because XformImpulseResponse may run at the same time as
    // Process.
    m_pLoaderFFT = std::make_unique<CLibFFT>(unsigned(m_lLog2n));
    const size_t uOutputs = size_t(std::max(lOutputs, 0L)), uStride = size_t(m_lStride);
    m_vOutputs = std::vector<TOutput>(uOutputs);
    // Two strides hold the input blocks, and three per output hold the real sums, the imaginary
    // sums and the played block, in this order. Order 7 with two outputs takes 8 * 64 = 512
    // floats. TakeChanges relies on the three being adjacent.
    m_Main.Allocate((2 + 3 * uOutputs) * uStride);
    m_pBlock = m_Main.data();
    float* p = m_pBlock + 2 * uStride;
    for (TOutput& output : m_vOutputs) {
        output.pBuffer = m_pDummyBuf;
        output.sum = { p, p + uStride };
        output.pTime = p + 2 * uStride;
        p += 3 * uStride;
    }
}

long CFFTConvolution::CConvSetup(long lLog2n, long lIRLength, long lOutputs)
{
    BasicSetup(lLog2n, lOutputs);
    PrepareIR_Memory(lIRLength);
    return 0;
}

// After this call no Process is running any more that began before the caller's latest changes
void CFFTConvolution::WaitForProcess() const
{
    // The count is odd during a call. An even count needs no wait, since a later call sees the
    // changes. After an odd one, a different count is enough: the old call has ended, and whatever
    // runs now began after the changes.
    const uint32_t uCalls = m_uCalls.load();
    if (uCalls & 1)
        while (m_uCalls.load() == uCalls)
            std::this_thread::yield();
}

long CFFTConvolution::PrepareIR_Memory(long lIRLength)
{
    const std::lock_guard<std::mutex> lock(m_LoaderMutex);
    // Rounds up: 150 samples with a hop of 64 make (149 / 64) + 1 = 3 partitions.
    const long lPartitions = lIRLength > 0 && m_lHop ? (lIRLength - 1) / m_lHop + 1 : 0;
    TResponses* const pOld = m_pResponses.load();
    // Memory of the right size is kept if it is neither borrowed nor lent; otherwise new
    // partitions would change what other convolutions play. The generation stays the same, so
    // Process keeps its input history and a new response is heard with the sound already in the
    // ring.
    if (pOld && pOld->lPartitions == lPartitions && !pOld->pLender && m_pOwned.use_count() == 1) {
        for (size_t o = 0; o < m_vOutputs.size(); ++o)
            pOld->pLoaded[o] = 0;
        WaitForProcess();
        return 0;
    }
    // The old memory goes first: two long responses may not fit
    for (TOutput& output : m_vOutputs)
        output.bReady = false;
    // The order matters: Process must lose the pointer and finish its running call before the
    // memory is released. A borrower that still holds the object keeps the memory alive.
    m_pResponses.store(nullptr);
    WaitForProcess();
    m_pOwned.reset();
    if (!lPartitions)
        return 0;

    // One share more than there are outputs, for the ring of inputs. With a stride of 64, 3
    // partitions and 2 outputs this is 2 * 64 * 3 * 3 = 1152 floats. A count that doesn't fit the
    // allocator's unsigned parameter is treated as a lack of memory.
    const size_t uFloats = 2 * size_t(m_lStride) * size_t(lPartitions) * (m_vOutputs.size() + 1);
    float* const pMemory = uFloats <= std::numeric_limits<unsigned>::max()
                               ? CFloatVec::AllocateIfAvailable(unsigned(uFloats), nullptr)
                               : nullptr;
    if (!pMemory)
        return 1;
    m_pOwned = std::make_shared<TResponses>();
    m_pOwned->pMemory = pMemory;
    m_pOwned->pSpectra = pMemory + 2 * m_lStride * lPartitions;
    m_pOwned->lPartitions = lPartitions;
    m_pOwned->lStride = m_lStride;
    m_pOwned->uGeneration = ++m_uGenerations;
    m_pOwned->pLoaded = std::make_unique<std::atomic<long>[]>(m_vOutputs.size());
    // Published last, because Process may use the object as soon as it sees the pointer.
    m_pResponses.store(m_pOwned.get());
    return 0;
}

bool CFFTConvolution::BorrowResponses(std::shared_ptr<TResponses const> pLender)
{
    // pLender must not be null and must have the same hop and number of outputs. Only a ring for
    // this convolution's own input is allocated; the spectra are shared.
    const std::lock_guard<std::mutex> lock(m_LoaderMutex);
    float* const pMemory =
        CFloatVec::AllocateIfAvailable(unsigned(2 * pLender->lStride * pLender->lPartitions), nullptr);
    if (!pMemory)
        return false;
    const auto pNew = std::make_shared<TResponses>();
    pNew->pMemory = pMemory;
    pNew->pSpectra = pLender->pSpectra;
    pNew->lPartitions = pLender->lPartitions;
    pNew->lStride = pLender->lStride;
    pNew->uGeneration = ++m_uGenerations;
    pNew->pLoaded = std::make_unique<std::atomic<long>[]>(m_vOutputs.size());
    // The counts are a snapshot: partitions that the lender loads later are not played here.
    for (size_t o = 0; o < m_vOutputs.size(); ++o)
        pNew->pLoaded[o] = pLender->pLoaded[o].load();
    pNew->pLender = std::move(pLender);
    // The former object stays in m_pOwned until no call of Process can be using it any more.
    m_pResponses.store(pNew.get());
    WaitForProcess();
    m_pOwned = pNew;
    for (size_t o = 0; o < m_vOutputs.size(); ++o)
        m_vOutputs[o].bReady = pNew->pLoaded[o] > 0;
    return true;
}

void CFFTConvolution::XformImpulseResponse(float* pIR, long lOutput, bool bInvert, long lLength)
{
    const std::lock_guard<std::mutex> lock(m_LoaderMutex);
    TResponses* const pResponses = m_pResponses.load();
    if (!pResponses || lOutput < 0 || lOutput >= long(m_vOutputs.size()))
        return;
    TOutput& output = m_vOutputs[lOutput];
    // Partition k lies beyond the count that Process goes by, so it can be written without a wait.
    const long k = pResponses->pLoaded[lOutput];
    if (k >= pResponses->lPartitions) {
        output.bReady = false;
        return;
    }
    float* const pTo = pResponses->Response(size_t(lOutput), k);
    const DSPSplitComplex data{ pTo, pTo + m_lStride };
    const long n = lLength < 1 ? m_lHop : std::min(lLength, m_lHop);
    // Clearing both halves pads the partition with at least B zeros. This keeps the second half of
    // the later inverse transform free of wrapped-around sound.
    std::fill_n(pTo, 2 * m_lStride, 0.0f);
    CopySamplesToData(pIR, &data, n);
    // The last sample of an odd count has no partner for a pair and goes in as a real part: of 5
    // samples, number 4 goes to re[2].
    if (n & 1)
        data.re[n / 2] = pIR[n - 1];
    m_pLoaderFFT->FwdFFT_R_IP(&data);
    if (bInvert)
        Inverse(&data, &data, unsigned(m_lHop));
    // Makes up for two doubled spectra and the inverse transform without scaling
    Vec::Scale(pTo, 0.25f / float(2 * m_lHop), pTo, Vec::TLen(2 * m_lStride));
    // Raised after the spectrum is complete, so Process can't read a partition that is half
    // written.
    pResponses->pLoaded[lOutput] = k + 1;
    output.bReady = true;
}

void CFFTConvolution::ClearImpulseResponse(long lOutput)
{
    const std::lock_guard<std::mutex> lock(m_LoaderMutex);
    TResponses* const pResponses = m_pResponses.load();
    if (!pResponses)
        return;
    // The memory and the input history stay. An output with a count of 0 goes on running and plays
    // silence until a partition is loaded.
    for (long o = 0; o < long(m_vOutputs.size()); ++o)
        if (lOutput == -1 || lOutput == o)
            pResponses->pLoaded[o] = 0;
    // The next XformImpulseResponse overwrites partition 0, which a running call may still be
    // reading.
    WaitForProcess();
}

void CFFTConvolution::EnableOutput(long lOutput, bool bEnable)
{
    if (lOutput >= 0 && lOutput < long(m_vOutputs.size()))
        m_vOutputs[lOutput].bEnabled = bEnable;
}

bool CFFTConvolution::GetOutputState(long lOutput) const
{
    return lOutput >= 0 && lOutput < long(m_vOutputs.size()) && m_vOutputs[lOutput].bEnabled &&
           m_vOutputs[lOutput].bReady;
}

void CFFTConvolution::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = In(pBuffer);
}

void CFFTConvolution::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < long(m_vOutputs.size()))
        m_vOutputs[lIndex].pBuffer = Out(pBuffer);
}

void CFFTConvolution::ResetWithSize(long lSize)
{
    // Leaves a request that the next Process carries out. The hop is a power of two, so the mask
    // is a remainder: instance 5 with blocks of 16 and a hop of 64 starts at 80 & 63 = 16.
    if (m_lHop)
        m_lRestart = (long(m_i32Instance) * std::max(lSize, 0L)) & (m_lHop - 1);
}

void CFFTConvolution::TickleMemory()
{
    // The lock keeps a loader from freeing the memory during the walk. Of the responses' memory
    // only the ring is touched.
    const std::lock_guard<std::mutex> lock(m_LoaderMutex);
    TickleMemoryRange(m_Main.data(), m_Main.size() * sizeof(float));
    if (const TResponses* const pResponses = m_pResponses.load())
        TickleMemoryRange(pResponses->pMemory, size_t(2 * m_lStride * pResponses->lPartitions) * sizeof(float));
}

void CFFTConvolution::Description(bool bPrint) const
{
    for (size_t o = 0; bPrint && o < m_vOutputs.size(); ++o)
        std::fprintf(stderr, "%d: Out:%s, Ready:%s\n", int(o), m_vOutputs[o].bEnabled ? "1" : "0",
                     m_vOutputs[o].bReady ? "1" : "0");
}

void CFFTConvolution::Restart(long lPosition)
{
    m_lPosition = lPosition;
    m_lRing = m_lHistory = m_lSilent = 0; // without history the old spectra are never read
    m_uNextOutput = 0;
    m_fBudgetRest = 0.0f;
    m_bPending = false;
    m_Main.Clear();
    for (TOutput& output : m_vOutputs)
        output.lNext = 0;
}

// Takes over what other threads have changed since the last block. False: there is no memory for responses.
bool CFFTConvolution::TakeChanges()
{
    // Exchange takes the newest request and leaves -1, so one that arrives between the two
    // accesses isn't lost.
    if (const long lRestart = m_lRestart; lRestart >= 0)
        Restart(m_lRestart.Exchange(-1));
    m_pNow = m_pResponses.load();
    if (!m_pNow)
        return false;
    // New memory holds no input spectra yet, so the history starts again. The position is kept,
    // and with it the offset between instances.
    if (m_pNow->uGeneration != m_uGeneration) {
        m_uGeneration = m_pNow->uGeneration;
        Restart(m_lPosition);
    }
    for (size_t o = 0; o < m_vOutputs.size(); ++o) {
        TOutput& output = m_vOutputs[o];
        const bool bRun = output.bEnabled && output.bReady;
        // The sums and the played block of an output that stood still are out of date; the clear
        // covers all three strides. Its products with the existing history are queued again, and
        // Spread goes back to the first output, as it may have passed this one.
        if (bRun && !output.bRunning) {
            Vec::Clear(output.sum.re, Vec::TLen(3 * m_lStride));
            output.lNext = m_lHistory;
            m_uNextOutput = 0;
        }
        output.bRunning = bRun;
        output.lLoaded = m_pNow->pLoaded[o];
        // After a clear, partitions beyond the new count must not be read, even in the middle of a
        // block.
        output.lNext = std::min(output.lNext, std::max(output.lLoaded - 1, 0L));
    }
    return true;
}

void CFFTConvolution::Process()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    if (lFrames < 1)
        return;
    const CFlushDenormals flush;
    // The count turns odd before TakeChanges reads m_pResponses, and both ways out must make it
    // even again. Otherwise WaitForProcess would hold up a loader.
    m_uCalls.fetch_add(1);

    // The comparison f != f is true for NaN alone, so a block that contains one doesn't pass for
    // silence.
    const bool bSilent = Vec::MaxMagnitude(m_pInput, Vec::TLen(lFrames)) == 0.0f &&
                         !std::any_of(m_pInput, m_pInput + lFrames, [](float f) { return f != f; });
    // A sound has left the ring, the sums and the played blocks after the response's length and three blocks more
    const bool bActive = TakeChanges() && !(bSilent && m_lSilent >= (m_pNow->lPartitions + 3) * m_lHop);
    // The cap keeps the sum from overflowing during long silence. The test above uses the count
    // from before this block: 3 partitions of 64 frames need (3 + 3) * 64 = 384 silent frames.
    m_lSilent = bSilent ? std::min(m_lSilent + lFrames, std::numeric_limits<long>::max() / 2) : 0;
    if (!bActive) {
        for (TOutput& output : m_vOutputs)
            if (output.bEnabled)
                Vec::Clear(output.pBuffer, Vec::TLen(lFrames));
        m_uCalls.fetch_add(1);
        return;
    }

    // The products with earlier blocks are spread evenly over the calls that it takes to fill this one
    long lBudget = 0;
    if (lFrames < m_lHop) {
        long lTotal = 0, lOutputs = 0;
        for (const TOutput& output : m_vOutputs)
            if (output.bRunning) {
                lTotal += output.lLoaded;
                ++lOutputs;
            }
        // One output with 10 partitions, a hop of 64 and 16 frames give (10 - 1 + 2) * 16 / 64 =
        // 2.75: 2 products now, and 0.75 is carried over. The following calls get 3 each.
        const float fBudget =
            std::min(float(lTotal - lOutputs + 2) * float(lFrames) / float(m_lHop) + m_fBudgetRest, float(lTotal));
        lBudget = long(fBudget);
        m_fBudgetRest = fBudget - float(lBudget);
    }
    if (m_bPending) {
        FinishOutputs();
        // The inverse transforms are charged as one product, but a budget of at least 1 keeps 1.
        lBudget = std::max(lBudget - 1, std::min(lBudget, 1L));
    }

    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        if (m_bPending)
            FinishOutputs();
        // Each piece ends at the block's border at the latest. The input is copied before the
        // outputs are written, so an output may share the input's memory.
        n = std::min(m_lHop - m_lPosition, lFrames - lDone);
        Vec::Copy(m_pInput + lDone, m_pBlock + m_lHop + m_lPosition, Vec::TLen(n));
        for (TOutput& output : m_vOutputs)
            if (output.bRunning)
                Vec::Copy(output.pTime + m_lPosition, output.pBuffer + lDone, Vec::TLen(n));
            else if (output.bEnabled)
                Vec::Clear(output.pBuffer + lDone, Vec::TLen(n));
        m_lPosition += n;
        if (m_lPosition == m_lHop)
            FinishBlock();
        else if (lBudget > 0)
            Spread(lBudget);
    }
    m_uCalls.fetch_add(1);
}

// Adds at most lBudget products, each of a response's partition k and the input block that is k blocks old
void CFFTConvolution::Spread(long lBudget)
{
    const long lPartitions = m_pNow->lPartitions, lStride = m_lStride;
    for (; m_uNextOutput < m_vOutputs.size(); ++m_uNextOutput) {
        TOutput& output = m_vOutputs[m_uNextOutput];
        if (!output.bRunning)
            continue;
        while (output.lNext > 0) {
            if (lBudget <= 0)
                return;
            constexpr int kTogether = 4;
            const float* apA[kTogether];
            const float* apB[kTogether];
            const int n = int(std::min({ output.lNext, lBudget, long(kTogether) }));
            for (int i = 0; i < n; ++i, --output.lNext) {
                // m_lRing is the slot of the block being filled, so the block that is k blocks old
                // lies k slots before it, wrapping round: with 10 partitions, slot 2 and k = 5
                // give -3, hence 7.
                const long lBlock = m_lRing - output.lNext;
                apA[i] = m_pNow->Response(m_uNextOutput, output.lNext);
                apB[i] = m_pNow->Input(lBlock < 0 ? lBlock + lPartitions : lBlock);
            }
            // Four pairs in one pass load and store the sum once instead of four times.
            if (n == kTogether)
                MultiplyAdd<kTogether>(output.sum, apA, apB, lStride);
            else
                for (int i = 0; i < n; ++i)
                    MultiplyAdd<1>(output.sum, apA + i, apB + i, lStride);
            lBudget -= n;
        }
    }
}

// The block just filled joins the ring and is multiplied with the first partitions
void CFFTConvolution::FinishBlock()
{
    // Whatever the budget left over must be added now, while m_lRing and lNext still refer to this
    // block.
    Spread(std::numeric_limits<long>::max());
    const float* const pInput = m_pNow->Input(m_lRing);
    const DSPSplitComplex data{ m_pNow->Input(m_lRing), m_pNow->Input(m_lRing) + m_lStride };
    // The transform covers the previous block and the current one. The current one then moves to
    // the front as the next transform's previous block.
    CopySamplesToData(m_pBlock, &data, 2 * m_lHop);
    m_pFFT->FwdFFT_R_IP(&data);
    Vec::Copy(m_pBlock + m_lHop, m_pBlock, Vec::TLen(m_lHop));

    // Partition 0 belongs to the block just filled, so at most lPartitions - 1 older blocks are of
    // use.
    m_lHistory = std::min(m_lHistory + 1, m_pNow->lPartitions - 1);
    for (size_t o = 0; o < m_vOutputs.size(); ++o) {
        TOutput& output = m_vOutputs[o];
        if (output.bRunning && output.lLoaded > 0) {
            const float* const pResponse = m_pNow->Response(o, 0);
            MultiplyAdd<1>(output.sum, &pResponse, &pInput, m_lStride);
        }
        // Counts down from the oldest partition that is loaded and has an input block to go with
        // it. Partition 0 is left to FinishBlock.
        output.lNext = std::clamp(output.lLoaded - 1, 0L, m_lHistory);
    }
    m_lRing = m_lRing + 1 < m_pNow->lPartitions ? m_lRing + 1 : 0;
    m_uNextOutput = 0;
    m_lPosition = 0;
    m_bPending = true;
}

// Transforms the finished blocks back: their second half is free of wrapped-around sound
void CFFTConvolution::FinishOutputs()
{
    const long lHalf = m_lHop / 2;
    for (TOutput& output : m_vOutputs)
        if (output.bRunning) {
            m_pFFT->InvFFT_R_IP(&output.sum);
            // Samples are packed in pairs, so the second half of 128 samples begins at complex
            // index 32, half the hop of 64.
            const DSPSplitComplex late{ output.sum.re + lHalf, output.sum.im + lHalf };
            CopyDataToSamples(&late, output.pTime, m_lHop);
            // The products of the next block are added to this memory, so the clear must come
            // before the next Spread.
            Vec::Clear(output.sum.re, Vec::TLen(2 * m_lStride));
        }
    m_bPending = false;
}
}
