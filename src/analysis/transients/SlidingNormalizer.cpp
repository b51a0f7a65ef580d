/*
 * Collects the input in overlapping windows, scales each to a fixed peak and adds them up in
 * m_Sum, from which the output is read. A window is added at the place in the block where it
 * became full, hence the delay of one window. Channels are scaled separately, so their balance
 * isn't kept.
 */
#include "analysis/transients/SlidingNormalizer.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CSlidingNormalizer::CSlidingNormalizer(CProcData& procData, int iChannels, int iWindow)
    : CGen(procData), m_lWindow(std::max(iWindow, 2)), m_lHop(m_lWindow / 2), m_lFill(m_lWindow - m_lHop),
      m_Sum(unsigned(iChannels), unsigned(procData.m_lMaxFrames + m_lWindow)), m_vInputs(size_t(iChannels)),
      m_vOutputs(size_t(iChannels)), m_vFrames(size_t(iChannels), std::vector<float>(size_t(m_lWindow))),
      m_vScaled(m_vFrames), m_vHann(size_t(m_lWindow))
{
    Vec::Hann(m_vHann.data(), m_vHann.size(), true);
    for (std::vector<float>& scaled : m_vScaled)
        m_vScaledPointers.push_back(scaled.data());
}

void CSlidingNormalizer::Reset()
{
    m_Sum.Clear();
    for (std::vector<float>& frame : m_vFrames)
        std::fill(frame.begin(), frame.end(), 0.0f);
    m_lFill = m_lWindow - m_lHop;
}

void CSlidingNormalizer::SetHopFrames(int iHop)
{
    m_lHop = std::clamp(long(iHop), 1L, m_lWindow);
    // At a quarter of a window 4 windows overlap and their Hann curves add up to 2, so each gets a
    // gain of 0.5.
    m_fGain = 2.0f / float(m_lWindow / m_lHop);
    Reset();
}

void CSlidingNormalizer::Process()
{
    const auto IsMissing = [](float* p) { return p == nullptr; };
    if (std::any_of(m_vInputs.begin(), m_vInputs.end(), IsMissing) ||
        std::any_of(m_vOutputs.begin(), m_vOutputs.end(), IsMissing))
        return;
    const long lFrames = m_pProcData.m_lFrames;
    for (long lDone = 0; lDone < lFrames;) {
        const long lPart = std::min(lFrames - lDone, m_lWindow - m_lFill);
        for (size_t c = 0; c < m_vFrames.size(); ++c)
            std::copy_n(m_vInputs[c] + lDone, lPart, m_vFrames[c].begin() + m_lFill);
        lDone += lPart;
        m_lFill += lPart;
        if (m_lFill == m_lWindow)
            AddWindow(lDone);
    }
    // Read only after all input has been copied, so input and output may share a buffer.
    m_Sum.Read(m_vOutputs.data(), unsigned(m_vOutputs.size()), unsigned(lFrames));
}

void CSlidingNormalizer::AddWindow(long lOffset)
{
    const auto uWindow = Vec::TLen(m_lWindow);
    for (size_t c = 0; c < m_vFrames.size(); ++c) {
        std::vector<float>&frame = m_vFrames[c], &scaled = m_vScaled[c];
        Vec::Mul(frame.data(), m_vHann.data(), scaled.data(), uWindow);
        const float fPeak = Vec::MaxMagnitude(scaled.data(), uWindow);
        // Silence has no peak to divide by and stays silent.
        Vec::Scale(scaled.data(), fPeak > 0.0f ? m_fGain / fPeak : 0.0f, scaled.data(), uWindow);
        // The unweighted frames are kept, because the next window weights the overlap differently.
        std::copy(frame.begin() + m_lHop, frame.end(), frame.begin());
    }
    m_Sum.Sum(m_vScaledPointers.data(), unsigned(m_vScaledPointers.size()), unsigned(m_lWindow), int(lOffset));
    m_lFill = m_lWindow - m_lHop;
}
}
