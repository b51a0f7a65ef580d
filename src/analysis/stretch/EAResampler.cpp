#include "analysis/stretch/EAResampler.h"
#include "analysis/stretch/SourceReading.h"
#include "platform/Convert.h"
#include "platform/VectorDSP.h"
#include <cmath>

CEAResampler::CEAResampler(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAPropertyCtrl(eType), m_uChannels(unsigned(iChannels)), m_Resampler(m_uChannels, unsigned(iMaxFrames), this),
      m_vpOut(m_uChannels), m_vpRead(m_uChannels)
{
    SubClassConstructionFinished();
}

void CEAResampler::reset()
{
    m_Resampler.reset();
    m_WarpMarkerChecker.Reset();
    m_bStarted = false;
}

int CEAResampler::renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs)
{
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        tMarkerRange range = m_pMap && m_pSource ? m_pMap->RangeAt(dPosition) : tMarkerRange{};
        m_WarpMarkerChecker.SetAndCheckNewMarker(range, false);
        const int64_t iLeft = range.WarpEnd() - ToInt64(dPosition);
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppOutputs[c] + uDone;
        if (range.IsVoid() || iLeft < 1) {
            SilenceChannels(m_vpOut.data(), m_uChannels, uFrames - uDone);
            return 0;
        }
        if (!m_bStarted) {
            m_ReadRange = range;
            m_iRead = ToInt64(std::floor(range.OriginalPosForWarpPos(dPosition)));
            m_bStarted = true;
        }
        n = unsigned(std::min<int64_t>(iLeft, uFrames - uDone));
        m_Resampler.setResampleFactor(range.StretchFactor(), true);
        m_Resampler.resample(dPosition, n, m_vpOut.data(), false);
        dPosition += double(n);
    }
    return 0;
}

// Reads range after range, so that a loop's start follows its end without a seam
void CEAResampler::getData(double, unsigned uFrames, float** ppTo)
{
    for (unsigned uDone = 0; uDone < uFrames;) {
        if (m_iRead >= m_ReadRange.OriginalEnd()) {
            const tMarkerRange next = m_pMap->RangeAt(double(m_ReadRange.WarpEnd()));
            if (!next.IsVoid() && next.iWarpPos >= m_ReadRange.WarpEnd()) {
                m_ReadRange = next;
                m_iRead = next.iOriginalPos;
            } else {
                m_ReadRange.iOriginalLength = tMarkerRange::kEndless - std::max<int64_t>(m_ReadRange.iOriginalPos, 0);
            }
        }
        const unsigned n = unsigned(std::min<int64_t>(uFrames - uDone, m_ReadRange.OriginalEnd() - m_iRead));
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpRead[c] = ppTo[c] + uDone;
        ReadSource(*m_pSource, m_vpRead.data(), m_uChannels, m_iRead, n);
        m_iRead += n;
        uDone += n;
    }
}
