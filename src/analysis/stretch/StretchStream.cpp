/*
 * Serves frames of a loop file to the engines, or of a 16-bit stretched copy of it. Setting a
 * factor stores the range of factors that suit and asks the file for a copy; reads change over
 * only when CheckForStretch has found one, and a new file drops it.
 */
#include "analysis/stretch/StretchStream.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

void CStretchStreamAudio::setData(FileData* pFile)
{
    m_pCopy.reset();
    m_pFile = pFile ? pFile->shared_from_this() : nullptr;
}

void CStretchStreamAudio::SetHostStretchFactor(double dFactor, eElasticPreRenderMode eMode)
{
    static constexpr double kMargin = 1e-5;
    m_dHostStretchFactor = std::max(dFactor, 1.0);
    if (eMode == PreRenderOff)
        return;
    // With a tolerance of 0.5, a factor of 1.5 accepts copies from 1.49999 to 3.00001. The margin
    // keeps rounding from excluding a copy at either limit.
    m_dSearchFrom = dFactor - kMargin;
    m_dSearchWidth = dFactor / __dTempoTolerance + kMargin - m_dSearchFrom;
    if (m_pFile && m_dHostStretchFactor > 1.0)
        m_pFile->PreRender(m_dHostStretchFactor, m_dSearchFrom, m_dSearchWidth, eMode);
}

double CStretchStreamAudio::CheckForStretch()
{
    if (!m_pFile || m_dHostStretchFactor == 1.0)
        m_pCopy.reset(); // the file's cache keeps it
    else
        m_pFile->PreRenders().TryFind(m_dSearchFrom, m_dSearchWidth, m_pCopy);
    return m_pCopy ? m_pCopy->StretchFactor() : 1.0;
}

bool CStretchStreamAudio::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool, bool b,
                               unsigned* puTransient)
{
    if (!m_pCopy)
        return m_pFile && m_pFile->read(ppTo, uChannels, uStart, uFrames, m_bReverse, b, puTransient);
    const unsigned uLength = m_pCopy->NumFrames(), uLeft = uStart < uLength ? std::min(uFrames, uLength - uStart) : 0;
    // Backwards, positions count from the copy's end: of 1000 frames, 50 from position 100 are
    // read at 850 to 899 and then turned round.
    const size_t uFrom = m_bReverse ? uLength - uStart - uLeft : uStart, uOwn = m_pCopy->Channels().size();
    for (unsigned c = 0; c < uChannels; ++c) {
        if (uLeft) {
            Vec::Int16ToFloat(m_pCopy->Channels()[std::min<size_t>(c, uOwn - 1)].data() + uFrom, ppTo[c], uLeft);
            Vec::Scale(ppTo[c], m_pCopy->FullScale() / 32767.0f, ppTo[c], uLeft);
        }
        if (m_bReverse)
            Vec::Reverse(ppTo[c], uLeft);
        Vec::Clear(ppTo[c] + uLeft, uFrames - uLeft);
    }
    return uLeft > 0;
}
}
