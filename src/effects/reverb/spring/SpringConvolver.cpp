/*
 * Plays a mono block through a selected long response by splitting the response between two FFT
 * convolvers, a short-partition head and a long-partition tail. When the outer rate is above 40
 * kHz, the block is first sampled down, convolved at the inner rate and sampled up again. Input
 * and output share m_Outer, so a caller fills Buffer, calls Process and reads Buffer. Responses
 * enter through Load, or come from another convolver through Share and Borrow, after which they
 * are fixed.
 */
#include "effects/reverb/spring/SpringConvolver.h"
#include "dsp/spectral/SRConvert.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kHeadOrder = 8, kTailOrder = 12;

CSpringConvolver::CSpringConvolver(CProcData& procData, long lSlots, long lMaxLength)
    : m_pProcData(&procData), m_lSlots(lSlots), m_lMaxLength(lMaxLength)
{
    // Halves the rate until it is at most 40 kHz: 44100 gives ratio 2 and 22050 inside, 96000
    // gives ratio 4 and 24000.
    long lRatio = 1;
    while (procData.m_fFs / float(lRatio) > 40000.0f)
        lRatio *= 2;
    if (lRatio > 1) {
        m_pInnerData = std::make_unique<CProcData>(long(procData.m_lMaxFrames), procData.m_fFs / float(lRatio), 1L);
        m_pProcData = m_pInnerData.get();
        m_pDown = std::make_unique<CDownSampler>(procData, *m_pInnerData, nullptr, 7, kSamplerSteep);
        m_pUp = std::make_unique<CUpSampler>(*m_pInnerData, procData, nullptr, 7, kSamplerSteep);
    }
    m_pHead = std::make_unique<CFFTConvolution>(*m_pProcData);
    m_pTail = std::make_unique<CFFTConvolution>(*m_pProcData);
    m_pHead->BasicSetup(kHeadOrder, lSlots);
    m_pTail->BasicSetup(kTailOrder, lSlots);
    // The tail answers later than the head by this many frames, so it gets the response from this
    // frame on and the two parts join without a gap.
    m_lHeadLength = m_pTail->GetLatency() - m_pHead->GetLatency(); // the tail comes just after it

    m_Outer.Allocate(size_t(procData.m_lMaxFrames));
    m_Head.Allocate(size_t(procData.m_lMaxFrames));
    if (m_pInnerData) {
        m_Inner.Allocate(size_t(procData.m_lMaxFrames));
        m_pDown->SetInput(0, m_Outer.data());
        m_pDown->SetOutput(0, m_Inner.data());
        m_pUp->SetInput(0, m_Inner.data());
        m_pUp->SetOutput(0, m_Outer.data());
    }
    float* const pInner = m_pInnerData ? m_Inner.data() : m_Outer.data();
    m_pHead->SetInput(0, pInner);
    m_pTail->SetInput(0, pInner);
    // All slots write into the same two buffers, which works only because Select leaves a single
    // slot enabled. The tail's output is also the input buffer of both convolvers.
    for (long i = 0; i < lSlots; ++i) {
        m_pHead->SetOutput(i, m_Head.data());
        m_pTail->SetOutput(i, pInner);
    }
    Select(0);
}

void CSpringConvolver::Load(long lSlot, std::vector<float> vResponse)
{
    if (m_pShared)
        return;
    // Memory is prepared once, at the first load. The tail's share is sized for m_lMaxLength, so a
    // response should not be longer than that.
    if (!m_pTail->GetResponses()) {
        m_pHead->PrepareIR_Memory(m_lHeadLength);
        m_pTail->PrepareIR_Memory(m_lMaxLength - m_lHeadLength);
    }
    // lDone runs on from the head to the tail: the second feed starts where the first stopped. If
    // the response ends within the head, the tail's slot is cleared and gets nothing.
    long lDone = 0;
    const auto feed = [&](CFFTConvolution& convolver, long lEnd) {
        convolver.ClearImpulseResponse(lSlot);
        for (long n; lDone < lEnd; lDone += n) {
            n = std::min(lEnd - lDone, convolver.GetLatency());
            convolver.XformImpulseResponse(vResponse.data() + lDone, lSlot, false, n);
        }
    };
    feed(*m_pHead, std::min(long(vResponse.size()), m_lHeadLength));
    feed(*m_pTail, long(vResponse.size()));
}

std::shared_ptr<CSpringConvolver::TShared const> CSpringConvolver::Share()
{
    // Stays null until responses exist. Once it is set, Load returns early, because other
    // convolvers may be reading the same data.
    if (!m_pShared && m_pHead->GetResponses() && m_pTail->GetResponses())
        m_pShared = std::make_shared<TShared>(m_pHead->GetResponses(), m_pTail->GetResponses());
    return m_pShared;
}
void CSpringConvolver::Borrow(std::shared_ptr<TShared const> pShared)
{
    if (m_pHead->BorrowResponses(pShared->m_pHead) && m_pTail->BorrowResponses(pShared->m_pTail))
        m_pShared = std::move(pShared);
}

void CSpringConvolver::Select(long lSlot)
{
    for (long i = 0; i < m_lSlots; ++i) {
        m_pHead->EnableOutput(i, i == lSlot);
        m_pTail->EnableOutput(i, i == lSlot);
    }
}

void CSpringConvolver::Reset()
{
    m_pHead->Reset();
    m_pTail->Reset();
    if (m_pInnerData) {
        m_pDown->Reset();
        m_pUp->Reset();
    }
}

void CSpringConvolver::Process()
{
    if (m_pInnerData)
        m_pInnerData->BeginBlock(m_pDown->ProcessAndGetLength());
    // The head must run first: the tail writes its output over the input that both read. The sum
    // below then adds the head to the tail in place.
    m_pHead->Process();
    m_pTail->Process();
    float* const pSum = m_pInnerData ? m_Inner.data() : m_Outer.data();
    Vec::Add(pSum, m_Head.data(), pSum, Vec::TLen(m_pProcData->m_lFrames));
    if (m_pInnerData)
        m_pUp->ProcessAndGetLength();
}

void CSpringConvolver::TickleMemory()
{
    m_pHead->TickleMemory();
    m_pTail->TickleMemory();
}

std::vector<float> SpringAtRate(const float* pResponse, long lLength, float fRate, float fNewRate)
{
    // A rate within 1 % gives a plain copy, as does a response too short to convert. Otherwise the
    // length follows the ratio: 55126 frames from 22050 to 24000 Hz become 60001.
    if (lLength < 2 || std::abs(fRate - fNewRate) <= 0.01f * fNewRate)
        return { pResponse, pResponse + std::max(lLength, 0L) };
    const double dRatio = double(fNewRate) / double(fRate);
    std::vector<float> v(size_t(double(lLength) * dRatio));
    CSRConvert().Process(v.data(), long(v.size()), dRatio, pResponse, lLength, 1.0, 0, 1, nullptr, nullptr);
    return v;
}
}
