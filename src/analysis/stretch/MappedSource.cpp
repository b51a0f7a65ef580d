#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/SourceReading.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/Convert.h"
#include <algorithm>

static constexpr int kMaxSteps = 100; // from range to range

int64_t CMappedSource::FadeLength() const { return ToInt64(0.002 * m_pSource->samplerate()); }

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
    if (m_Before.IsVoid() || range.iOriginalPos < m_Range.iOriginalPos) {
        m_Before = {};
        m_Range = range;
    } else { // the map has changed while m_Range plays, which still begins where m_Before ends
        m_Range.iOriginalLength = tMarkerRange::Add(range.OriginalEnd(), -m_Range.iOriginalPos);
        m_Range.iWarpPos = range.iWarpPos;
        m_Range.iWarpLength = range.iWarpLength;
    }
    return range;
}

int64_t CMappedSource::ReadPiece(float** ppTo, unsigned uChannels, unsigned uAt, int64_t iStart, unsigned uFrames) const
{
    float* apTo[kMaxChannels];
    for (unsigned c = 0; c < uChannels; ++c)
        apTo[c] = ppTo[c] + uAt;
    return ReadSource(*m_pSource, apTo, uChannels, iStart, uFrames);
}

// At frame iJump the source jumps from the end of one range to the start of the next. The fade ends there, so that an
// attack behind it stays whole; it blends in what the source holds before the new place. At the source's start there is
// nothing to blend in: the old sound goes on and fades out, unless an attack follows or the source ends as well. So
// loop files repeat sample to sample.
void CMappedSource::FadeAtJump(float** ppTo, unsigned uChannels, unsigned uFrames, int64_t iJump,
                               tMarkerRange const& before, tMarkerRange const& range) const
{
    static constexpr unsigned kPiece = 32;
    const int64_t iFade = FadeLength(), iOld = before.OriginalEnd(), iNew = range.iOriginalPos;
    const bool bAtStart = iNew < iFade;
    if (iOld == iNew || (bAtStart && (range.bStartAtTransient || iOld + iFade > int64_t(m_pSource->numFrames()))))
        return;
    const int64_t iFrom = bAtStart ? iJump : iJump - iFade, iTo = std::min<int64_t>(iFrom + iFade, uFrames);
    const int64_t iOther = (bAtStart ? iOld : iNew) - iJump;
    float aaOther[kMaxChannels][kPiece], *apOther[kMaxChannels];
    for (unsigned c = 0; c < uChannels; ++c)
        apOther[c] = aaOther[c];
    for (int64_t iAt = std::max<int64_t>(iFrom, 0); iAt < iTo; iAt += kPiece) {
        const int n = int(std::min<int64_t>(iTo - iAt, kPiece));
        ReadSource(*m_pSource, apOther, uChannels, iOther + iAt, unsigned(n));
        for (unsigned c = 0; c < uChannels; ++c)
            for (int i = 0; i < n; ++i) {
                float& f = ppTo[c][iAt + i];
                f += RaisedCosine(float(iAt - iJump + i) / float(iFade)) * (aaOther[c][i] - f);
            }
    }
}

int64_t CMappedSource::Read(float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames) const
{
    tMarkerRange before = m_Before, range = m_Range;
    int64_t iBegin = range.iOriginalPos - iStart; // the frame of ppTo where the range begins
    unsigned uAt = 0;
    if (iBegin > 0 && !before.IsVoid() && before.OriginalEnd() != range.iOriginalPos) {
        uAt = unsigned(std::min<int64_t>(iBegin, uFrames));
        ReadPiece(ppTo, uChannels, 0, before.OriginalEnd() - iBegin, uAt);
    }
    for (int64_t iTransient = -1;;) {
        const int64_t iEnd = tMarkerRange::Add(iBegin, range.iOriginalLength);
        tMarkerRange next;
        // A jump that comes soon fades here already. One range ahead is enough: maps may have very short ones.
        if (iBegin < int64_t(uFrames) && iEnd < int64_t(uFrames) + FadeLength() && !range.IsVoid() &&
            range.WarpEnd() != tMarkerRange::kEndless)
            next = m_pMap->RangeAt(double(range.WarpEnd()));
        const bool bGoesOn = !next.IsVoid() && next.iWarpPos == range.WarpEnd();
        const unsigned n = (bGoesOn ? unsigned(std::clamp<int64_t>(iEnd, uAt, uFrames)) : uFrames) - uAt;
        iTransient = std::max(iTransient, ReadPiece(ppTo, uChannels, uAt, range.iOriginalPos + uAt - iBegin, n));
        if (!before.IsVoid())
            FadeAtJump(ppTo, uChannels, uFrames, iBegin, before, range);
        if (!bGoesOn)
            return iTransient;
        uAt += n;
        iBegin = iEnd;
        before = range;
        range = next;
    }
}
