// Edits all partials of the current zone at once, by the points of the overall view. Partials, weights, pitch and
// markers keep a common time line.
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::ZoneAdditiveData;

// Slides a point of the view in time and does the same to partials, weights, pitch and both kinds
// of markers, because one curve left behind would no longer fit the others. For point 0 the range
// begins at time 0.
Envelope& QuasarAdditiveUtils::slideZoneAdditiveOverallEnvelopePoints(int iPoint, float fTime, int iKind)
{
    PartialEdit edit(*this);
    if (!edit || !hasPoints(iPoint, iPoint))
        return m_viewEnvelope;
    // Read before anything moves, since the view slides along with the rest below and is then
    // rebuilt.
    const float fOldEnd = m_viewEnvelope.maxX(), fFrom = iPoint > 0 ? timeOf(iPoint - 1) : 0.0f, fTo = timeOf(iPoint);
    const auto slide = [&](Envelope& envelope) {
        // Gives the curve points of its own at both ends of the range, as it need not have any
        // where the view has them.
        envelope.insert(fFrom);
        envelope.insert(fTo);
        envelope.slidePointsX(fFrom, fTo, fTime);
    };
    for (int k = 0; k < edit.count(); ++k) {
        if (!edit.partial(k).empty())
            slide(edit.partial(k));
        edit.weights(k).slidePointsX(fFrom, fTo, fTime);
    }
    slide(edit.pitch());
    m_viewEnvelope.slidePointsX(fFrom, fTo, fTime);
    edit.weights(-1).slidePointsX(fFrom, fTo, fTime);
    edit->forBothMarkers([&](WarpPoints& markers) { markers.slidePointsX(fFrom, fTo, fTime); });
    // The order matters: the view is rebuilt from the moved curves, followEnd compares its new end
    // with the old one, and only then is the silence put at the duration that results.
    getZoneAdditiveOverallEnvelope(iKind, m_viewDetail);
    edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    endInSilence(edit);
    return m_viewEnvelope;
}

// Moves the points from iFirst to iLast by the distance fTime, while iLow and iHigh bound the
// stretch around them.
Envelope& QuasarAdditiveUtils::stretchZoneAdditiveOverallEnvelopePoints(int iLow, int iFirst, int iLast, int iHigh,
                                                                        float fTime, int iKind)
{
    PartialEdit edit(*this);
    if (!edit || !hasPoints(iLow, iFirst) || !hasPoints(iFirst, iLast) || !hasPoints(iLast, iHigh))
        return m_viewEnvelope;
    const float fOldEnd = m_viewEnvelope.maxX();
    const float fLow = timeOf(iLow), fFirst = timeOf(iFirst), fLast = timeOf(iLast), fHigh = timeOf(iHigh);
    // If the moved range fills the whole stretch, there is nothing around it that could give way,
    // and no time changes.
    if (fFirst != fLow || fLast != fHigh) {
        // Generic because it serves envelopes and markers alike.
        const auto stretch = [&](auto& points) { points.stretchPointsXAroundRange(fLow, fFirst, fLast, fHigh, fTime); };
        const auto stretchWithEnds = [&](Envelope& envelope) {
            // Partials and pitch get points at all four borders, so that their shape bends there
            // and not at some point farther away. Weights, markers and the view only have their
            // existing points moved.
            for (float x : { fLow, fFirst, fLast, fHigh })
                envelope.insert(x);
            stretch(envelope);
        };
        for (int k = 0; k < edit.count(); ++k) {
            if (!edit.partial(k).empty())
                stretchWithEnds(edit.partial(k));
            stretch(edit.weights(k));
        }
        stretchWithEnds(edit.pitch());
        edit->forBothMarkers(stretch);
        stretch(m_viewEnvelope);
        stretch(edit.weights(-1));
        getZoneAdditiveOverallEnvelope(iKind, m_viewDetail);
        edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    }
    // Also done if nothing was stretched.
    endInSilence(edit);
    return m_viewEnvelope;
}

Envelope& QuasarAdditiveUtils::stretchZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, float fTime, int iKind)
{
    // Protects the count of the view's points, which is read before the other overload opens its
    // edit. The mutex is locked again further down by getZoneAdditiveOverallEnvelope, so it has to
    // be recursive.
    const std::lock_guard edit(m_preset->m_EditMutex);
    return stretchZoneAdditiveOverallEnvelopePoints(0, iFirst, iLast, m_viewEnvelope.getNumPoints() - 1, fTime, iKind);
}

// Takes fTime as the new time of the point, and fNew and fOld as its value after and before. Only
// the difference or the ratio of the two is applied, so a wrong fOld gives a wrong result.
Envelope& QuasarAdditiveUtils::moveZoneAdditiveOverallEnvelopePoint(int iPoint, float fTime, int iKind, float fNew,
                                                                    float fOld, bool bKeepTime, bool bRefresh)
{
    PartialEdit edit(*this);
    if (!edit || !hasPoints(iPoint, iPoint))
        return m_viewEnvelope;
    const float fOldEnd = m_viewEnvelope.maxX();
    const int iBefore = std::max(iPoint - 1, 0), iAfter = std::min(iPoint + 1, m_viewEnvelope.getNumPoints() - 1);
    // The stretch wants a distance: a point at 1.5 with fTime 2 moves by 0.5. The neighbours bound
    // it and stay in place.
    if (!bKeepTime)
        stretchZoneAdditiveOverallEnvelopePoints(iBefore, iPoint, iPoint, iAfter, fTime - timeOf(iPoint), iKind);

    // The stretch has rebuilt the view, so the times are read only now.
    const float fBefore = timeOf(iBefore), fAt = timeOf(iPoint), fAfter = timeOf(iAfter), fChange = fNew - fOld;
    // Also guards the access to kRowRanges, which has an entry for each kind.
    if (fChange != 0.0f && iKind >= 0 && iKind <= 2) {
        const auto [fMin, fMax] = kRowRanges[iKind];
        const auto add = [&](Envelope& envelope, int iRow) {
            addWindowedVector(envelope, fBefore, fAt, fAt, fAfter, iRow, 0.0f, 0.0f, fChange, fMin, fMax, false, false);
        };
        // Empty partials need points before a change can act on them. Pitch is changed in its own
        // curve and leaves the partials alone.
        for (int k = 0; iKind != 1 && k < edit.count(); ++k)
            fill(edit, k);
        // Levels are scaled, which keeps the balance between the partials: from 0.2 to 0.3 the
        // factor is 1.5. A sum of 0 can't be scaled, so then the factor is 0, its flag is false
        // and the difference has to do.
        if (iKind == 0)
            addWindowedVectorToScaledSummedEnvelopes(edit.data().partialEnvelopes.data(), edit.count(), fBefore, fAt,
                                                     fAfter, 0, fOld != 0.0f ? fNew / fOld : 0.0f, fChange,
                                                     fOld != 0.0f, fMin, fMax, true);
        else if (iKind == 1)
            add(edit.pitch(), 0);
        else
            for (int k = 0; k < edit.count(); ++k)
                add(edit.partial(k), 2);
    }
    // Callers that make several changes in a row pass false, work on with the unchanged view and
    // rebuild it themselves at the end.
    if (bRefresh) {
        getZoneAdditiveOverallEnvelope(iKind, m_viewDetail);
        edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    }
    return m_viewEnvelope;
}

// Moves a range of points by the distance fTime and shifts their values together, by what takes
// fOld to fNew.
Envelope& QuasarAdditiveUtils::moveZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, float fTime, int iKind,
                                                                     float fNew, float fOld, bool bKeepTime,
                                                                     bool bRefresh)
{
    PartialEdit edit(*this);
    if (!edit || !hasPoints(iFirst, iLast))
        return m_viewEnvelope;
    // The method for a single point wants a time instead of a distance. A point at 1 with a
    // distance of -1.5 would land before the start and is held at 0.
    if (iFirst == iLast)
        return moveZoneAdditiveOverallEnvelopePoint(iFirst, std::max(timeOf(iFirst) + fTime, 0.0f), iKind, fNew, fOld,
                                                    bKeepTime, bRefresh);
    const float fOldEnd = m_viewEnvelope.maxX();
    const int iBefore = std::max(iFirst - 1, 0), iAfter = std::min(iLast + 1, m_viewEnvelope.getNumPoints() - 1);
    if (!bKeepTime)
        stretchZoneAdditiveOverallEnvelopePoints(iBefore, iFirst, iLast, iAfter, fTime, iKind);
    // Each change fades out towards the neighbouring points, so the view still has their right values
    for (int i = iBefore + 1; fNew != fOld && i < std::min(iAfter, m_viewEnvelope.getNumPoints()); ++i) {
        const float f = m_viewEnvelope.getValue(i, 0);
        // Levels are shifted by their cube roots, so quiet points move as far as loud ones on that
        // scale. From 0.125 to 1 the root grows by 0.5; a point at 0.027 goes from 0.3 to 0.8 and
        // ends at 0.512.
        const float fTo = iKind == 0 ? cube(cubeRoot(f) + cubeRoot(fNew) - cubeRoot(fOld)) : f + fNew - fOld;
        // The time is to be kept, so the 0 has no effect. Without a refresh the next round still
        // finds the old value of its point.
        moveZoneAdditiveOverallEnvelopePoint(i, 0.0f, iKind, fTo, f, true, false);
    }
    if (bRefresh) {
        getZoneAdditiveOverallEnvelope(iKind, m_viewDetail);
        edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    }
    return m_viewEnvelope;
}

static void AddWeight(Envelope& weights, float fTime)
{
    // The tolerance prevents two weights at practically the same time.
    if (!weights.hasPointAt(fTime, kSamePoint))
        weights.insert(fTime, 1.0f);
}

Envelope& QuasarAdditiveUtils::insertZoneAdditiveOverallEnvelopePoint(float fTime, int iKind, float fValue)
{
    PartialEdit edit(*this);
    // Only times strictly inside the view are accepted, and none that has a point already. Written
    // as a negation, the test turns down a NaN as well.
    if (!edit || !(fTime > m_viewEnvelope.minX() && fTime < m_viewEnvelope.maxX()) ||
        m_viewEnvelope.hasPointAt(fTime, 0.0f))
        return m_viewEnvelope;
    for (int k = 0; k < edit.count(); ++k) {
        fill(edit, k);
        edit.partial(k).insert(fTime);
        // A partial without weights stays without them, whereas the overall weights get one in any
        // case.
        if (!edit.weights(k).empty())
            AddWeight(edit.weights(k), fTime);
    }
    // Has to be the value before the change, because the move below works with the difference from
    // it. For kind 1 this is the pitch offset, the same curve that the move edits.
    const float fOld = getZoneAdditiveOverallEnvelopePoint(fTime, iKind, true);
    // The view needs the point, too: the move finds it by its index and takes its neighbours from
    // there.
    const int iNew = m_viewEnvelope.insert(fTime, fOld);
    edit.pitch().insert(fTime);
    AddWeight(edit.weights(-1), fTime);
    return moveZoneAdditiveOverallEnvelopePoint(iNew, fTime, iKind, fValue, fOld, true, true);
}

// Erases the points near fTime, but not those that belong to the neighbouring points
static void EraseNear(Envelope& envelope, float fTime, float fBefore, float fAfter)
{
    // Fixes the curve at both neighbours, so erasing between them can't change it outside.
    envelope.insert(fBefore);
    envelope.insert(fAfter);
    // Runs backwards, so an erased point doesn't shift those still to be visited. The strict
    // comparisons spare the neighbours even if they lie within kSamePoint of fTime.
    for (int i = envelope.getNumPoints() - 1; i >= 0; --i)
        if (const float x = envelope.getX(i); x > fBefore && x < fAfter && std::abs(x - fTime) <= kSamePoint)
            envelope.erase(i);
}

Envelope& QuasarAdditiveUtils::eraseZoneAdditiveOverallEnvelopePoint(int iPoint, int iKind)
{
    PartialEdit edit(*this);
    // Both neighbours are needed, as the point is first moved onto the line between them.
    if (!edit || !hasPoints(iPoint - 1, iPoint + 1))
        return m_viewEnvelope;
    const float fTime = timeOf(iPoint), fBefore = timeOf(iPoint - 1), fAfter = timeOf(iPoint + 1);
    // Neighbours at the same time leave no way between them to divide by.
    if (fBefore < fAfter) {
        const float fWay = (fTime - fBefore) / (fAfter - fBefore);
        // Brings level and then pitch offset to where they would be without the point, so that
        // erasing it leaves no jump. A quarter of the way between levels 0.001 and 0.125, the cube
        // roots 0.1 and 0.5 give 0.2, hence 0.008.
        for (int k = 0; k < 2; ++k) {
            const std::vector<float> v = valuesAt(edit->m_Zone, { fBefore, fTime, fAfter }, k, true);
            const float fNew =
                k == 0 ? cube(cubeRoot(v[0]) + fWay * (cubeRoot(v[2]) - cubeRoot(v[0]))) : v[0] + fWay * (v[2] - v[0]);
            // No refresh, because iPoint has to mean the same point in the second round.
            moveZoneAdditiveOverallEnvelopePoint(iPoint, fTime, k, fNew, v[1], true, false);
        }
        for (int k = 0; k < edit.count(); ++k) {
            fill(edit, k);
            EraseNear(edit.partial(k), fTime, fBefore, fAfter);
            Envelope& weights = edit.weights(k);
            if (weights.hasPointAt(fTime, kSamePoint))
                weights.erase(weights.findNearest(fTime));
        }
        EraseNear(edit.pitch(), fTime, fBefore, fAfter);
    }
    if (Envelope& weights = edit.weights(-1); !weights.empty())
        weights.erase(weights.findNearest(fTime));
    getZoneAdditiveOverallEnvelope(iKind, m_viewDetail);
    endInSilence(edit);
    return m_viewEnvelope;
}

// Copying and pasting stretches of the whole sound, also from other zones

void QuasarAdditiveUtils::copyZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast, std::vector<Envelope>& partials,
                                                                Envelope& pitch, Envelope& weights)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    QuasarZone* pZone = currentZone();
    if (!pZone || !hasPoints(iFirst, iLast))
        return;
    QuasarAudioLib2::QsaFile& qsa = analysisOf(*pZone);
    // The view only supplies the limits; within them each curve is copied with its own points.
    const float fFrom = timeOf(iFirst), fTo = timeOf(iLast);
    // Replaces what the caller had in the list, so its size tells the paste how many partials were
    // copied.
    partials.assign(size_t(qsa.additiveData->numPartials), Envelope(1));
    for (size_t k = 0; k < partials.size(); ++k)
        getRangeOfPoints(qsa.additiveData->partialEnvelopes[k], fFrom, fTo, partials[k]);
    getRangeOfPoints(qsa.pitchOffset, fFrom, fTo, pitch);
    getRangeOfPoints(qsa.additiveData->overallEnvelope, fFrom, fTo, weights);
}

// Replaces the points from iFirst to iLast in each partial by the copied range, whose length may
// differ. Depending on iMode, pitch, markers and weights follow.
Envelope& QuasarAdditiveUtils::pasteZoneAdditiveOverallEnvelopePoints(int iFirst, int iLast,
                                                                      std::vector<Envelope>& partials,
                                                                      Envelope const& pitch, Envelope const& weights,
                                                                      float fDetail, int iMode, int iKind)
{
    PartialEdit edit(*this);
    const int iPasted = int(std::min(partials.size(), size_t(ZoneAdditiveData::kMaxPartials)));
    if (!edit || iPasted == 0 || !hasPoints(iFirst, iLast))
        return m_viewEnvelope;
    // Level 0 keeps added partials silent outside the pasted range.
    if (edit.count() < iPasted)
        addPartials(edit->m_Zone, iPasted, 0.0f);
    // The end of the first copied partial counts as the length of the whole copy, so copied ranges
    // have to begin at time 0.
    const float fOldEnd = m_viewEnvelope.maxX(), fLength = partials[0].maxX();
    const float fBefore = timeOf(iFirst - 1), fStart = timeOf(iFirst), fEnd = timeOf(iLast), fAfter = timeOf(iLast + 1);
    // Asked now, as the index no longer fits once the view is rebuilt.
    const bool bToEnd = iLast == m_viewEnvelope.getNumPoints() - 1;

    // Partials beyond the copied ones get silence of the same length. Otherwise their old sound
    // would go on under the pasted one, and their time line would part from that of the others.
    Envelope silence(3);
    silence.insert(0, 0.0f, { 0.0f, 0.0f, 0.5f });
    silence.insert(1, fLength, { 0.0f, 0.0f, 0.5f });
    for (int k = 0; k < edit.count(); ++k) {
        fill(edit, k);
        insertWindowedRange(edit.partial(k), fBefore, fStart, fEnd, fAfter, k < iPasted ? partials[size_t(k)] : silence,
                            iMode, true);
    }
    if (iMode == 1 || iMode == -1)
        insertWindowedRange(edit.pitch(), fBefore, fStart, fEnd, fAfter, pitch, -1, true);
    if (iMode <= 0) {
        // Three seconds pasted over the range from 1 to 3 give a dLonger of 1: its markers spread
        // to between 1 and 4, and the later ones move back by 1.
        const double dStart = fStart, dEnd = fEnd, dLonger = double(fLength) - (dEnd - dStart);
        edit->forBothMarkers([&](WarpPoints& markers) {
            const double dLast = markers.maxX();
            const auto stretch = [&] { markers.stretchPointsX(dStart, dEnd, dStart, dEnd + dLonger); };
            // A shorter range shrinks before the later markers close up; a longer one spreads only
            // after they have made room. The other way round, markers would pass each other.
            if (dLonger < 0.0)
                stretch();
            if (dLonger != 0.0 && dEnd <= dLast)
                markers.movePointsX(dEnd, dLast, dLonger, dLonger < 0.0);
            if (dLonger > 0.0)
                stretch();
        });
        if (!weights.empty()) {
            // Start and end are given twice, so the weights get no transition at the borders.
            // Points may then coincide there, and the extra ones are erased.
            insertWindowedRange(edit.weights(-1), fStart, fStart, fEnd, fEnd, weights, -1, false);
            eraseConcurrentPoints(edit.weights(-1), 0, kSamePoint);
        }
        for (int k = 0; bToEnd && k < edit.count(); ++k)
            if (Envelope& partial = edit.partial(k); !partial.empty())
                fadeOut(partial, partial.getNumPoints() - 1);
    }
    // From iMode 2 on the view stays as it is, and followEnd gets the same end twice.
    if (iMode < 2)
        getZoneAdditiveOverallEnvelope(iKind, fDetail);
    edit.followEnd(fOldEnd, m_viewEnvelope.maxX());
    endInSilence(edit);
    return m_viewEnvelope;
}

// Each partial gets the mean value of the copied partial with its number, whatever their lengths
Envelope& QuasarAdditiveUtils::pasteZoneAdditiveOverallEnvelopeAllPoints(std::vector<Envelope>& partials,
                                                                         Envelope& pitch, float fDetail, int iKind)
{
    PartialEdit edit(*this);
    if (!edit || partials.empty() || iKind < 0 || iKind > 2)
        return m_viewEnvelope;
    ZoneAdditiveData& data = edit.data();
    const int iOld = data.numPartials;
    data.numPartials = int(std::min(partials.size(), size_t(ZoneAdditiveData::kMaxPartials)));
    // Clears the partials between the old and the new count in either direction: from 5 to 3 as
    // well as from 3 to 5, these are numbers 3 and 4. Added ones thus start empty and get fresh
    // points from fill.
    for (int k = std::min(iOld, data.numPartials); k < std::max(iOld, data.numPartials); ++k)
        edit.partial(k).clear();
    // Points at the very end are left out, since the sound has to end in silence.
    const float fLimit = edit.duration() - kSamePoint;
    for (int k = 0; k < data.numPartials; ++k) {
        fill(edit, k);
        Envelope& partial = edit.partial(k);
        const float fMean = partials[size_t(k)].getMean(iKind);
        for (int i = 0; i < partial.getNumPoints() && partial.getX(i) <= fLimit; ++i)
            partial.setValue(i, fMean, iKind);
    }
    // The pitch offset is a curve of its own beside the pitches of the partials and gets its own
    // mean.
    if (iKind == 1) {
        const float fMean = pitch.getMean(0);
        for (int i = 0; i < edit.pitch().getNumPoints(); ++i)
            edit.pitch().setValue(i, fMean, 0);
    }
    endInSilence(edit);
    // For pans the view is returned as it was.
    return iKind <= 1 ? getZoneAdditiveOverallEnvelope(iKind, fDetail) : m_viewEnvelope;
}

} // namespace QuasarSharedLib2
