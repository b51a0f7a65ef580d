/*
 * Weights the inputs per set with a triangle around that set's centre and sums the convolutions of
 * the sets the modulation reaches or has lately left. Process first makes one modulation value per
 * frame, then copies the inputs and clears the outputs, then runs the sets one after another. A
 * set has a convolution per input, and all of them write to the same m_vWet buffers, so a result
 * must be added to the outputs before the next convolution runs. The constructor fixes the numbers
 * of sets, inputs and outputs; SetIR gives a set its responses and the length of its tail.
 */
#include "dsp/spectral/DynamicConvolver.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

CDynamicConvolver::CDynamicConvolver(CProcData& procData, int iSets, eMode, int iInputs, int iOutputs)
    : CGen(procData), m_fSlope(float(iSets - 1))
{
    if (iSets < 2)
        throw std::invalid_argument("CDynamicConvolver: iNumConvolvers < 2");
    if (procData.m_lMaxFrames < 1)
        throw std::invalid_argument("CDynamicConvolver: iBufferSize too low");
    const size_t uFrames = size_t(procData.m_lMaxFrames);
    m_vInputs.assign(size_t(std::max(iInputs, 0)), m_pNullBuf);
    m_vOutputs.assign(size_t(std::max(iOutputs, 0)), m_pDummyBuf);
    m_vCopies.assign(m_vInputs.size(), CAlignedBuffer<float>(uFrames));
    m_vWet.assign(m_vOutputs.size(), CAlignedBuffer<float>(uFrames));
    m_Ramp.Allocate(uFrames);
    m_Weighted.Allocate(uFrames);
    m_vSets.resize(size_t(iSets));
    for (size_t s = 0; s < m_vSets.size(); ++s) {
        // The centres are spread evenly from 0 to 1: three sets give a slope of 2 and the centres
        // 0, 0.5 and 1.
        m_vSets[s].fCentre = float(s) / m_fSlope;
        for (size_t i = 0; i < m_vInputs.size(); ++i) {
            auto pConvolution = std::make_unique<CFFTConvolution>(procData);
            // Order 7 is an FFT of 128, hence partitions of 64 frames, which kHop must match.
            pConvolution->BasicSetup(kFFTOrder, iOutputs);
            for (size_t o = 0; o < m_vWet.size(); ++o)
                pConvolution->SetOutput(long(o), m_vWet[o].data());
            m_vSets[s].vConvolutions.push_back(std::move(pConvolution));
        }
    }
}

void CDynamicConvolver::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < long(m_vInputs.size()))
        m_vInputs[lIndex] = In(pBuffer);
}

void CDynamicConvolver::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < long(m_vOutputs.size()))
        m_vOutputs[lIndex] = Out(pBuffer);
}

void CDynamicConvolver::Reset()
{
    for (TSet& set : m_vSets) {
        for (auto& pConvolution : set.vConvolutions)
            pConvolution->Reset();
        set.lRemaining = 0;
    }
    m_fLast = 0.0f;
}

void CDynamicConvolver::TickleMemory()
{
    for (TSet& set : m_vSets)
        for (auto& pConvolution : set.vConvolutions)
            pConvolution->TickleMemory();
}

void CDynamicConvolver::SetIR(float** ppIR, int iCount, int, int iSet, int iLength)
{
    if (iSet < 0 || iSet >= int(m_vSets.size()))
        return;
    TSet& set = m_vSets[iSet];
    for (auto& pConvolution : set.vConvolutions) {
        // When the memory is refused, the calls of XformImpulseResponse below return at once and
        // the set is silent.
        pConvolution->PrepareIR_Memory(iLength);
        for (long o = 0; o < std::min(long(m_vOutputs.size()), long(iCount)); ++o)
            for (long i = 0; i < iLength; i += kHop)
                pConvolution->XformImpulseResponse(ppIR[o] + i, o, false, std::min(kHop, iLength - i));
        pConvolution->Reset();
    }
    // The restart drops the sound that was still ringing, so there is nothing left to count down.
    set.lRemaining = 0;
    set.lTail = std::max(iLength, 0) + 4 * kHop; // until the convolutions' own blocks are empty, too
}

void CDynamicConvolver::Process()
{
    const long lFrames = long(m_pProcData.m_lFrames), lBlock = m_pProcData.m_lControlBlockSize;
    const Vec::TLen n = Vec::TLen(lFrames);
    if (lFrames < 1)
        return;
    const float* pModulation = In(m_pModulation);
    // The modulation holds one value per control block, so it is drawn as lines from the last
    // value to the new one. With blocks of 32 and m_fLast at 0, a value of 0.32 gives steps of
    // 0.01. For control blocks below 2 it already has a value per frame.
    if (lBlock >= 2) {
        for (long k = 0; k * lBlock < lFrames; ++k) {
            const float fStep = (pModulation[k] - m_fLast) / float(lBlock);
            Vec::Ramp(m_fLast, fStep, m_Ramp.data() + k * lBlock, Vec::TLen(std::min(lBlock, lFrames - k * lBlock)));
            m_fLast = pModulation[k];
        }
        pModulation = m_Ramp.data();
    }
    const float fLowest = Vec::MinValue(pModulation, n), fHighest = Vec::MaxValue(pModulation, n);

    // This must come before the outputs are cleared.
    for (size_t i = 0; i < m_vInputs.size(); ++i)
        Vec::Copy(m_vInputs[i], m_vCopies[i].data(), n);
    for (float* p : m_vOutputs)
        Vec::Clear(p, n);
    for (TSet& set : m_vSets) {
        // A set counts as active if its triangle meets the range that this block covers. With
        // three sets, a modulation from 0.1 to 0.2 reaches the first two; the third begins at 0.5.
        const bool bActive = fHighest >= set.fCentre - 1.0f / m_fSlope && fLowest <= set.fCentre + 1.0f / m_fSlope;
        if (!bActive && !set.lRemaining)
            continue;
        // The tail is refilled while the set is active and runs down by the block's frames
        // afterwards.
        set.lRemaining = bActive ? set.lTail : std::max(set.lRemaining - lFrames, 0L);
        for (size_t i = 0; i < m_vInputs.size(); ++i) {
            CFFTConvolution& convolution = *set.vConvolutions[i];
            if (bActive)
                for (long k = 0; k < lFrames; ++k) { // triangular weights; those of two neighbours add up to 1
                    // With a slope of 2, a modulation of 0.6 gives 0.8 to the set at 0.5 and 0.2
                    // to the one at 1.
                    const float fWeight = 1.0f - m_fSlope * std::abs(pModulation[k] - set.fCentre);
                    m_Weighted[k] = fWeight > 0.0f ? fWeight * m_vCopies[i][k] : 0.0f;
                }
            convolution.SetInput(0, bActive ? m_Weighted.data() : nullptr);
            convolution.Process();
            for (size_t o = 0; o < m_vOutputs.size(); ++o)
                Vec::Add(m_vOutputs[o], m_vWet[o].data(), m_vOutputs[o], n);
        }
    }
}
}
