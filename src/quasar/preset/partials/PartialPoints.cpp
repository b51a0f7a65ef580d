// One partial of the current zone, by the points of its view
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::ZoneAdditiveData;

// The point that is nearest, if it is near enough; else -1
static int PointNear(Envelope const& envelope, float fTime)
{
    // kSamePoint is 1/130 s, so a point up to about 7.7 ms away counts as the same one.
    const int i = envelope.findNearest(fTime);
    return i >= 0 && std::abs(envelope.getX(i) - fTime) <= kSamePoint ? i : -1;
}

// Derives the view anew: choosePoints picks the times, then the row's values are read from the
// partial. fDetail is remembered so that later edits can refresh the view at the same detail.
// Invalid arguments leave an empty view.
Envelope& QuasarAdditiveUtils::getZoneAdditivePartialWithDetail(int iPartial, int iRow, float fDetail)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    m_viewDetail = fDetail;
    m_viewEnvelope.clear();
    QuasarZone* pZone = currentZone();
    if (!pZone || !isPartial(iPartial) || iRow < 0 || iRow > 2)
        return m_viewEnvelope;
    // Asking for a view can change the zone: an analysis without partials gets a first one with
    // level 0.15, and any others up to iPartial are added with level 0.
    if (analysisOf(*pZone).additiveData->numPartials == 0)
        addPartials(*pZone, 1, 0.15f);
    if (analysisOf(*pZone).additiveData->numPartials <= iPartial)
        addPartials(*pZone, iPartial + 1, 0.0f);
    choosePoints(*pZone, m_viewEnvelope, fDetail, iPartial);
    // Looked up only after addPartials, because an edit that ends swaps the zone's additiveData
    // and an earlier reference would be to the old copy.
    Envelope const& partial = analysisOf(*pZone).additiveData->partialEnvelopes[size_t(iPartial)];
    // Outside an edit a partial that was never filled may have fewer rows, and iRow would then
    // index past the end of vValues.
    if (partial.empty() || partial.getNumValuesPerPoint() != 3)
        return m_viewEnvelope;
    std::vector<float> vValues(size_t(partial.getNumValuesPerPoint()));
    for (int i = 0; i < m_viewEnvelope.getNumPoints() - 1; ++i) { // without the last point, where the sound is over
        partial.getValueAt(m_viewEnvelope.getX(i), vValues);
        m_viewEnvelope.setValue(i, vValues[size_t(iRow)], 0);
    }
    return m_viewEnvelope;
}

// Moves points in time first, unless bKeepTime is set, and then changes their value. The nested
// calls share this edit's draft, so the reference to the partial stays valid throughout.
Envelope& QuasarAdditiveUtils::moveZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, float fTime, int iRow,
                                                             float fNew, float fOld, bool bWholePartial, bool bKeepTime)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || !hasPoints(iFirst, iLast) || iRow < 0 || iRow > 2)
        return m_viewEnvelope;
    Envelope& partial = edit.partial(iPartial);
    const float fOldEnd = partial.maxX();
    const int iBefore = std::max(iFirst - 1, 0), iAfter = std::min(iLast + 1, m_viewEnvelope.getNumPoints() - 1);
    if (!bKeepTime)
        stretchZoneAdditivePartialPoints(iPartial, iBefore, iFirst, iLast, iAfter, fTime, iRow);
    fill(edit, iPartial);

    const auto [fMin, fMax] = kRowRanges[iRow];
    // The change is bounded by the neighbouring points of the view. Levels are multiplied where
    // possible, so 0.2 to 0.3 means a factor of 1.5; from a level of 0 there is no ratio, and the
    // difference is added instead.
    if (!bWholePartial)
        addWindowedVector(partial, timeOf(iBefore), timeOf(iFirst), timeOf(iLast), timeOf(iAfter), iRow, 0.0f,
                          fOld != 0.0f ? fNew / fOld : fNew, fNew - fOld, fMin, fMax, iRow == 0 && fOld != 0.0f,
                          iRow == 0);
    else if (iRow == 0) {
        // fNew is the wanted mean level here: with a mean of 0.4 and fNew 0.2 the whole curve is
        // halved. A silent partial can't be scaled, so it is first set to 1 everywhere and ends up
        // flat at fNew.
        float fMean = partial.getMean(0);
        if (fMean == 0.0f) {
            for (int i = 0; i < partial.getNumPoints(); ++i)
                partial.setValue(i, 1.0f, 0);
            fMean = 1.0f;
        }
        partial.scale(fNew / fMean, 0, fMin, fMax);
    } else
        for (int i = 0; i < partial.getNumPoints(); ++i)
            partial.setValue(i, std::clamp(partial.getValue(i, iRow) + fNew - fOld, fMin, fMax), iRow);
    getZoneAdditivePartialWithDetail(iPartial, iRow, m_viewDetail);
    edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    return m_viewEnvelope;
}

Envelope& QuasarAdditiveUtils::stretchZoneAdditivePartialPoints(int iPartial, int iLow, int iFirst, int iLast,
                                                                int iHigh, float fTime, int iRow)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || !hasPoints(iLow, iFirst) || !hasPoints(iFirst, iLast) ||
        !hasPoints(iLast, iHigh))
        return m_viewEnvelope;
    // Read before the loop, since the view is itself one of the envelopes that get stretched.
    const float fLow = timeOf(iLow), fFirst = timeOf(iFirst), fLast = timeOf(iLast), fHigh = timeOf(iHigh);
    // The range has no room on either side, so there is nothing to stretch.
    if (fFirst == fLow && fLast == fHigh)
        return m_viewEnvelope;
    // The weights get the same stretch as the partial, so that they still mark the moved points
    // when the view is derived again.
    for (Envelope* p : { &edit.partial(iPartial), &m_viewEnvelope, &edit.weights(iPartial) })
        p->stretchPointsXAroundRange(fLow, fFirst, fLast, fHigh, fTime);
    return getZoneAdditivePartialWithDetail(iPartial, iRow, m_viewDetail);
}

Envelope& QuasarAdditiveUtils::stretchZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, float fTime,
                                                                int iRow)
{
    // Locked here already because the number of points is read before the inner call makes its
    // edit.
    const std::lock_guard edit(m_preset->m_EditMutex);
    return stretchZoneAdditivePartialPoints(iPartial, 0, iFirst, iLast, m_viewEnvelope.getNumPoints() - 1, fTime, iRow);
}

Envelope& QuasarAdditiveUtils::slideZoneAdditivePartialPoints(int iPartial, int iPoint, float fTime, int iRow)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || !hasPoints(iPoint, iPoint))
        return m_viewEnvelope;
    Envelope& partial = edit.partial(iPartial);
    // Both times are taken before the loop slides the view. The first point has no predecessor, so
    // its range starts at 0.
    const float fOldEnd = partial.maxX(), fFrom = iPoint > 0 ? timeOf(iPoint - 1) : 0.0f, fTo = timeOf(iPoint);
    for (Envelope* p : { &partial, &m_viewEnvelope, &edit.weights(iPartial) })
        p->slidePointsX(fFrom, fTo, fTime);
    getZoneAdditivePartialWithDetail(iPartial, iRow, m_viewDetail);
    edit.followEnd(fOldEnd, partial.maxX());
    fixZoneAdditivePartialEndToZeroAmp(iPartial);
    return m_viewEnvelope;
}

Envelope& QuasarAdditiveUtils::insertZoneAdditivePartialPoint(int iPartial, float fTime, int iRow, float fValue)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || iRow < 0 || iRow > 2)
        return m_viewEnvelope;
    const float fOldEnd = m_viewEnvelope.maxX();
    // New points go strictly between the ends of the view and never exactly onto an existing one.
    if (fTime > m_viewEnvelope.minX() && fTime < fOldEnd && !m_viewEnvelope.hasPointAt(fTime, 0.0f)) {
        fill(edit, iPartial);
        Envelope& partial = edit.partial(iPartial);
        std::vector<float> vValues(size_t(partial.getNumValuesPerPoint()));
        // Inserting the value that the curve already has there leaves the sound unchanged; the
        // move below then brings the point from fOld to fValue.
        partial.getValueAt(fTime, vValues);
        partial.insert(fTime, vValues);
        const float fOld = vValues[size_t(iRow)];
        const int iNew = m_viewEnvelope.insert(fTime, fOld);

        // The new point is seen at any detail. If the overall view has no weights yet, it finds its points by itself
        // later.
        Envelope& weights = edit.weights(iPartial);
        // Raises a weight that is close by instead of adding a second one within kSamePoint.
        if (const int i = PointNear(weights, fTime); i >= 0)
            weights.setValue(i, 1.0f, 0);
        else
            weights.insert(fTime, 1.0f);
        if (Envelope& all = edit.weights(-1); !all.empty() && PointNear(all, fTime) < 0)
            all.insert(fTime, 1.0f);
        // The view must already contain iNew, since the move takes the times of the point and its
        // neighbours from it. Time is kept, so the 0.0f has no effect.
        moveZoneAdditivePartialPoints(iPartial, iNew, iNew, 0.0f, iRow, fValue, fOld, false, true);
    }
    fixZoneAdditivePartialEndToZeroAmp(iPartial);
    return m_viewEnvelope;
}

// Makes the curve straight between the neighbouring points of the view; the partial keeps its own points
Envelope& QuasarAdditiveUtils::eraseZoneAdditivePartialPoint(int iPartial, int iPoint, int iRow)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || iRow < 0 || iRow > 2)
        return m_viewEnvelope;
    // Needs a neighbour on both sides, so the first and last points can't be erased.
    if (hasPoints(iPoint - 1, iPoint + 1)) {
        const float fTime = timeOf(iPoint), fBefore = timeOf(iPoint - 1), fAfter = timeOf(iPoint + 1);
        if (fBefore < fAfter) {
            const float fWay = (fTime - fBefore) / (fAfter - fBefore);
            const float fOld = m_viewEnvelope.getValue(iPoint, 0), fFrom = m_viewEnvelope.getValue(iPoint - 1, 0),
                        fTo = m_viewEnvelope.getValue(iPoint + 1, 0);
            // Levels are interpolated on the cubic scale: halfway between 0.001 and 0.125 the
            // roots 0.1 and 0.5 give 0.3, and so a level of 0.027, where a linear mean would give
            // 0.063.
            const float fNew = iRow == 0 ? cube(cubeRoot(fFrom) + fWay * (cubeRoot(fTo) - cubeRoot(fFrom)))
                                         : fFrom + fWay * (fTo - fFrom);
            const bool bMultiply = iRow == 0 && fOld != 0.0f;
            fill(edit, iPartial);
            addWindowedVector(edit.partial(iPartial), fBefore, fTime, fTime, fAfter, iRow, 0.0f,
                              bMultiply ? fNew / fOld : 0.0f, fNew - fOld, kRowRanges[iRow].m_fMin,
                              kRowRanges[iRow].m_fMax, bMultiply, false);
            // The view isn't derived anew here, so it keeps the point, now on the straight line,
            // and its indices stay the same.
            m_viewEnvelope.setValue(iPoint, fNew, 0);
            if (Envelope& weights = edit.weights(iPartial); !weights.empty())
                weights.erase(weights.findNearest(fTime));
        }
    }
    fixZoneAdditivePartialEndToZeroAmp(iPartial);
    return m_viewEnvelope;
}

// Extends the partial to the end of the longest one and makes it silent there: if it ends at 1.2 s
// and another at 2.0, it gets its silent point at 2.0. An empty partial stays empty.
void QuasarAdditiveUtils::fixZoneAdditivePartialEndToZeroAmp(int iPartial)
{
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial))
        return;
    if (Envelope& partial = edit.partial(iPartial); !partial.empty())
        fadeOut(partial, partial.insert(edit.duration()));
}

// Copies of other partials

void QuasarAdditiveUtils::copyZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, Envelope& data,
                                                        Envelope& weights)
{
    // Nothing changes, so the lock is enough and no draft is made. Within an edit, analysisOf
    // reads the draft.
    const std::lock_guard edit(m_preset->m_EditMutex);
    QuasarZone* pZone = currentZone();
    if (!pZone || !isPartial(iPartial) || !hasPoints(iFirst, iLast))
        return;
    getRangeOfPoints(analysisOf(*pZone).additiveData->partialEnvelopes[size_t(iPartial)], timeOf(iFirst), timeOf(iLast),
                     data);
    getRangeOfPoints(weightsOf(*pZone, iPartial), timeOf(iFirst), timeOf(iLast), weights);
}

Envelope& QuasarAdditiveUtils::pasteZoneAdditivePartialPoints(int iPartial, int iFirst, int iLast, Envelope& data,
                                                              Envelope const& weights, int iMode)
{
    if (data.empty())
        return m_viewEnvelope;
    PartialEdit edit(*this);
    if (!edit || !isPartial(iPartial) || !hasPoints(iFirst, iLast))
        return m_viewEnvelope;
    const float fStart = timeOf(iFirst), fEnd = timeOf(iLast);
    fill(edit, iPartial);
    // At the edge of the view timeOf answers the edge itself, so the outer boundary then coincides
    // with fStart or fEnd.
    insertWindowedRange(edit.partial(iPartial), timeOf(iFirst - 1), fStart, fEnd, timeOf(iLast + 1), data, iMode, true);
    // Weights are pasted only along with the levels (0) or all rows (-1); pasting just pitch or
    // pan keeps the present choice of points.
    if (iMode <= 0 && !weights.empty()) {
        insertWindowedRange(edit.weights(iPartial), fStart, fStart, fEnd, fEnd, weights, -1, false);
        eraseConcurrentPoints(edit.weights(iPartial), 0, 0.5f * kSamePoint);
    }
    // Times in the copied data count from its start. Data of 0.5 s over a range from 2.0 to 2.3 s
    // therefore moves the last marker, while equal lengths leave it alone.
    if (data.maxX() != fEnd - fStart)
        edit->m_bFitEnd = true;
    fixZoneAdditivePartialEndToZeroAmp(iPartial);
    return m_viewEnvelope;
}

// Answers true if the partial already sounds or got a copy of one that does. Lower partials win
// over nearer higher ones: for partial 5, with only 3 and 6 sounding, 3 is copied.
bool QuasarAdditiveUtils::setPartialFromNearestNonZeroOne(int iSource, int iZone, int iPartial)
{
    const std::lock_guard lock(m_preset->m_EditMutex);
    QuasarZone* pZone = zoneAt(iSource, iZone);
    if (!pZone || !isPartial(iPartial))
        return false;
    ZoneAdditiveData const& data = *analysisOf(*pZone).additiveData;
    const auto sounds = [&](int k) { // partials behind the count were removed
        return k < data.numPartials && data.partialEnvelopes[size_t(k)].getMax(0) > 0.0f;
    };
    int iFound = iPartial; // lower partials are tried first
    while (iFound >= 0 && !sounds(iFound))
        --iFound;
    if (iFound < 0) {
        for (iFound = iPartial; iFound < data.numPartials && !sounds(iFound);)
            ++iFound;
        if (iFound >= data.numPartials)
            return false;
    }
    // A partial that sounds already needs no edit, which saves the copies and doesn't mark the
    // analysis as changed.
    if (iFound != iPartial)
        if (PartialEdit edit(*this, *pZone); edit)
            edit.partial(iPartial) = edit.partial(iFound);
    return true;
}

bool QuasarAdditiveUtils::setPartialFromNearestNonZeroOne(int iPartial)
{
    // Held from here on so that the current source and zone can't change, under the same mutex,
    // between being read and being edited.
    const std::lock_guard edit(m_preset->m_EditMutex);
    return setPartialFromNearestNonZeroOne(m_preset->SCur, m_preset->currentZones[m_preset->SCur], iPartial);
}

} // namespace QuasarSharedLib2
