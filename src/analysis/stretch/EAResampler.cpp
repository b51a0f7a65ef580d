/*
 * Plays the source like a tape, at the speed that each range of the time map asks for. Render
 * splits a block where ranges end or rests lie, sets the resampler's factor for each piece and
 * lets it pull its input through getData. m_iPlayed decides whether the sound goes on or begins
 * anew.
 */
#include "analysis/stretch/EAResampler.h"
#include "analysis/stretch/SourceReading.h"
#include "platform/Convert.h"
#include "platform/VectorDSP.h"
#include <cmath>

inline namespace vxdsp {

CEAResampler::CEAResampler(eElasticAudioType eType, int iChannels, int iMaxFrames)
    : CEAPropertyCtrl(eType), m_uChannels(unsigned(iChannels)), m_Resampler(m_uChannels, unsigned(iMaxFrames), this),
      m_vpOut(m_uChannels)
{
    SubClassConstructionFinished();
}

int CEAResampler::Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs)
{
    static constexpr int64_t kDrift = 48; // frames: further from the host's position, the sound begins anew there
    const bool bReady = m_Source.Source() && m_Source.Map();
    if (bStarts || !bReady)
        m_iPlayed = kNowhere;
    if (!bReady) {
        SilenceChannels(ppOutputs, m_uChannels, uFrames);
        return 0;
    }
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n, dPosition += double(n)) {
        for (unsigned c = 0; c < m_uChannels; ++c)
            m_vpOut[c] = ppOutputs[c] + uDone;
        const int64_t iPosition = ToInt64(dPosition);
        // kNowhere lies so far below usual positions that a start or the end of a rest exceeds
        // kDrift. A host position that is 10 frames off stays within it, and the resampler runs on
        // without a click.
        const bool bAnew = std::abs(iPosition - m_iPlayed) > kDrift; // also behind a rest
        if (bAnew)
            m_Source.Reset(false);
        m_Source.MoveTo(iPosition);
        tMarkerRange range = m_Source.LookAt(dPosition);
        m_WarpMarkerChecker.SetAndCheckNewMarker(range, false);
        if (range.IsVoid()) {
            n = std::min(uFrames - uDone, m_Source.Map()->RestLength(dPosition));
            SilenceChannels(m_vpOut.data(), m_uChannels, n);
            m_iPlayed = kNowhere;
            continue;
        }
        if (bAnew) {
            m_Resampler.reset();
            // The map gives the read position just here. Afterwards getData moves it by what the
            // resampler takes, so rounded host positions leave no gaps or repeats in the input.
            m_iRead = m_Source.ToCut(ToInt64(std::floor(range.OriginalPosForWarpPos(dPosition))));
            m_iPlayed = iPosition;
        }
        n = unsigned(std::min<int64_t>(range.WarpEnd() - iPosition, uFrames - uDone));
        m_Resampler.setResampleFactor(range.StretchFactor(), true);
        m_Resampler.resample(dPosition, n, m_vpOut.data(), false);
        m_iPlayed += n;
    }
    return 0;
}

void CEAResampler::getData(double, unsigned uFrames, float** ppTo)
{
    m_Source.Read(ppTo, m_uChannels, m_Source.ToSource(m_iRead), uFrames);
    m_iRead += uFrames;
}
}
