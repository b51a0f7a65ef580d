/*
 * Writes for each frame the largest magnitude among all channels within the window that ends
 * there. Magnitudes of earlier blocks stand in front of the current ones, so a window may reach
 * back over block borders. Maxima of growing spans are combined, so the work grows with the
 * logarithm of the window only.
 */
#include "analysis/transients/SlidingWindowMaximum.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CSlidingWindowMaximum::CSlidingWindowMaximum(CProcData& procData, long lChannels, long lMaxWindow)
    : CGen(procData), m_lMaxWindow(std::max(lMaxWindow, 1L)), m_vInputs(size_t(lChannels), m_pNullBuf),
      m_vMagnitudes(size_t(procData.m_lMaxFrames + m_lMaxWindow)), m_vMaxima(m_vMagnitudes.size())
{}

void CSlidingWindowMaximum::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && size_t(lChannel) < m_vInputs.size())
        m_vInputs[lChannel] = In(pBuffer);
}

void CSlidingWindowMaximum::Reset() { std::fill(m_vMagnitudes.begin(), m_vMagnitudes.end(), 0.0f); }

// The history always covers the longest window, so the length may change between blocks without a
// reset.
void CSlidingWindowMaximum::SetWindowFrames(int iFrames)
{
    if (iFrames >= 0)
        m_lWindow = std::clamp(long(iFrames), 1L, m_lMaxWindow);
}

void CSlidingWindowMaximum::Process()
{
    if (!m_pOutput)
        return;
    const long lFrames = m_pProcData.m_lFrames;
    float* const pNew = m_vMagnitudes.data() + m_lMaxWindow;
    std::fill_n(pNew, lFrames, 0.0f);
    for (float const* pIn : m_vInputs)
        for (long i = 0; i < lFrames; ++i)
            pNew[i] = std::max(pNew[i], std::abs(pIn[i]));

    // Maxima of twice as many frames in each pass; the last one joins two parts that overlap
    float* const pMaxima = m_vMaxima.data();
    const long lAll = lFrames + m_lWindow - 1;
    std::copy_n(pNew - (m_lWindow - 1), lAll, pMaxima);
    long lReach = 1;
    // For a window of 5 the spans grow to 2 and 4. The last step joins frames 0 to 3 with 1 to 4;
    // counting frames twice doesn't change a maximum.
    for (; 2 * lReach <= m_lWindow; lReach *= 2)
        Vec::Max(pMaxima, pMaxima + lReach, pMaxima, Vec::TLen(lAll - 2 * lReach + 1));
    Vec::Max(pMaxima, pMaxima + m_lWindow - lReach, m_pOutput, Vec::TLen(lFrames));
    std::copy(pNew + lFrames - m_lMaxWindow, pNew + lFrames, m_vMagnitudes.begin());
}
}
