/*
 * Turns the overlapping pieces of a subclass into a continuous stream: each round adds pieces
 * until the next one would begin at or behind the end of the round, then takes the finished sums
 * out and moves on.
 */
#include "analysis/stretch/EAFrames.h"
#include "platform/Convert.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr unsigned kPiece = 1024; // rendered at once

CEAFrames::CEAFrames(eElasticAudioType eType, int iChannels, int iMaxFrames, unsigned uMaxSize)
    : CEATransposed(eType, iChannels, iMaxFrames), m_vpFrame(m_uChannels), m_Sums(m_uChannels, uMaxSize + kPiece),
      m_vpOut(m_uChannels)
{
    for (unsigned c = 0; c < m_uChannels; ++c) {
        m_vFrame.emplace_back(uMaxSize);
        m_vpFrame[c] = m_vFrame[c].data();
    }
}

void CEAFrames::getData(double dPosition, unsigned uFrames, float** ppTo)
{
    if (StartsAt(ToInt64(dPosition))) {
        m_Sums.Clear();
        m_iFrame = StartAt(Played());
    }
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        n = std::min(uFrames - uDone, kPiece);
        // A piece begins less than kPiece frames after Played(), hence the extra room in m_Sums. A
        // distance of 0 counts as 1, or the loop would not end.
        while (m_iFrame < Played() + int64_t(n))
            m_iFrame += std::max(RenderFrame(m_iFrame), 1u);
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppTo[c] + uDone;
        m_Sums.Read(m_vpOut.data(), m_uChannels, n);
        Advance(n);
    }
}
}
