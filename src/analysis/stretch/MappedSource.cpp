#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/SourceReading.h"
#include <algorithm>

static constexpr int kMaxSteps = 100; // from range to range

void CMappedSource::Reset()
{
    m_Range = m_Before = {};
    m_iShift = 0;
}

tMarkerRange CMappedSource::Enter(double dPosition)
{
    const tMarkerRange range = m_pMap->RangeAt(dPosition);
    if (range.IsVoid() || range.SamePositions(m_Range))
        return range;
    // Goes through the ranges in between, to know how far the source has jumped
    for (int i = 0; i < kMaxSteps && !m_Range.IsVoid() && range.iWarpPos >= m_Range.WarpEnd(); ++i) {
        m_Before = m_Range;
        m_Range = range.iWarpPos == m_Before.WarpEnd() ? range : m_pMap->RangeAt(double(m_Before.WarpEnd()));
        m_iShift += m_Before.OriginalEnd() - m_Range.iOriginalPos;
        if (m_Range.SamePositions(range))
            return range;
    }
    m_Before = {};
    m_Range = range;
    return range;
}

int64_t CMappedSource::ReadPiece(float** ppTo, unsigned uChannels, unsigned uAt, int64_t iStart, unsigned uFrames) const
{
    float* apTo[kMaxChannels];
    for (unsigned c = 0; c < uChannels; ++c)
        apTo[c] = ppTo[c] + uAt;
    return ReadSource(*m_pSource, apTo, uChannels, iStart, uFrames);
}

int64_t CMappedSource::Read(float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames) const
{
    unsigned uAt = 0;
    if (iStart < m_Range.iOriginalPos && !m_Before.IsVoid() && m_Before.OriginalEnd() != m_Range.iOriginalPos) {
        uAt = unsigned(std::min<int64_t>(m_Range.iOriginalPos - iStart, uFrames));
        ReadPiece(ppTo, uChannels, 0, m_Before.OriginalEnd() - (m_Range.iOriginalPos - iStart), uAt);
    }
    int64_t iTransient = -1;
    tMarkerRange range = m_Range;
    for (int64_t iFrom = iStart + uAt; uAt < uFrames;) {
        unsigned n = uFrames - uAt;
        tMarkerRange next;
        if (!range.IsVoid() && iFrom + int64_t(n) > range.OriginalEnd() && range.WarpEnd() != tMarkerRange::kEndless) {
            next = m_pMap->RangeAt(double(range.WarpEnd()));
            if (!next.IsVoid() && next.iWarpPos == range.WarpEnd())
                n = unsigned(std::max<int64_t>(range.OriginalEnd() - iFrom, 0));
        }
        iTransient = std::max(iTransient, ReadPiece(ppTo, uChannels, uAt, iFrom, n));
        uAt += n;
        iFrom = next.iOriginalPos + (n ? 0 : iFrom - range.OriginalEnd());
        range = next;
    }
    return iTransient;
}
