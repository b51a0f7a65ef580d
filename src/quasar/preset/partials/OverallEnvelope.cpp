// All partials of the current zone as one curve, which is never stored
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::QsaFile;
using QuasarAudioLib2::ZoneAdditiveData;

// The values at ascending times: the sum of the partials' levels (iKind 0), or the mean of their pitches or pans (1,
// 2). With bPitchOffset, 1 gives the pitch offset of the whole sound instead.
std::vector<float> QuasarAdditiveUtils::valuesAt(QuasarZone& zone, std::vector<float> const& vTimes, int iKind,
                                                 bool bPitchOffset)
{
    // Starts at zero, so an unknown iKind gives one 0 for each time and callers can still index
    // the result.
    std::vector<float> vSums(vTimes.size());
    // The pitch offset is a single curve of the analysis. Returning here leaves the partials
    // alone, while the path below may fill empty ones.
    if (iKind == 1 && bPitchOffset) {
        Envelope const& pitch = analysisOf(zone).pitchOffset;
        std::transform(vTimes.begin(), vTimes.end(), vSums.begin(), [&](float x) { return pitch.getValueAt(x); });
        return vSums;
    }
    if (iKind < 0 || iKind > 2)
        return vSums;
    // Reading can change the zone: empty partials get silent points first, so that they enter the
    // mean with pitch 0 and pan 0.5. Callers have to hold the edit lock for that reason.
    fillEmptyPartials(zone);
    ZoneAdditiveData const& data = *analysisOf(zone).additiveData;
    for (int k = 0; k < data.numPartials; ++k) {
        Envelope const& partial = data.partialEnvelopes[size_t(k)];
        if (partial.empty() || partial.getNumValuesPerPoint() != 3)
            continue;
        int iHint = 0, iAtFirst = 0; // of several points at one time the last one counts
        // With points at 0, 0 and 1, iAtFirst becomes 1, and a request for time 0 gets the value
        // of the second point.
        while (iAtFirst + 1 < partial.getNumPoints() && partial.getX(iAtFirst + 1) == partial.getX(0))
            ++iAtFirst;
        for (size_t i = 0; i < vTimes.size(); ++i) {
            float aValues[3];
            if (vTimes[i] == partial.getX(0))
                partial.getValue(iAtFirst, aValues);
            else
                partial.getValueAt(vTimes[i], aValues, iHint, nullptr);
            vSums[i] += aValues[iKind];
        }
    }
    // The mean counts each partial alike, however loud it is: pans of 0.2 and 0.8 give 0.5 even if
    // one of the two is silent. The check for partials avoids a division by zero.
    if (iKind != 0 && data.numPartials > 0)
        for (float& f : vSums)
            f /= float(data.numPartials);
    return vSums;
}

float QuasarAdditiveUtils::getZoneAdditiveOverallEnvelopePoint(float fTime, int iKind, bool bPitchOffset)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    QuasarZone* pZone = currentZone();
    return pZone ? valuesAt(*pZone, { fTime }, iKind, bPitchOffset)[0] : 0.0f;
}

// Reads through a window given by a, b and c instead of at a single time. Kind 1 always means the
// pitch offset here, so it needs no partials.
float QuasarAdditiveUtils::getZoneAdditiveOverallEnvelopePoint(float a, float b, float c, int iKind)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    QuasarZone* pZone = currentZone();
    if (!pZone || iKind < 0 || iKind > 2)
        return 0.0f;
    if (iKind == 1)
        return getWindowedValue(analysisOf(*pZone).pitchOffset, a, b, c, 0);
    // The loop below needs a partial to read, and the mean divides by their number, so a zone
    // without partials is given one first.
    if (analysisOf(*pZone).additiveData->numPartials == 0)
        addPartials(*pZone, 1, 0.15f);
    fillEmptyPartials(*pZone);
    ZoneAdditiveData const& data = *analysisOf(*pZone).additiveData;
    float fSum = 0.0f;
    for (int k = 0; k < data.numPartials; ++k)
        fSum += getWindowedValue(data.partialEnvelopes[size_t(k)], a, b, c, iKind);
    return iKind == 0 ? fSum : fSum / float(data.numPartials);
}

// Rebuilds the view in two steps: choosePoints decides on the times, then valuesAt supplies the
// values. The result is the member m_viewEnvelope itself, so the next call changes what an earlier
// caller still refers to.
Envelope& QuasarAdditiveUtils::getZoneAdditiveOverallEnvelope(int iKind, float fDetail)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    // Remembered because the editing methods rebuild the view with this detail, and addAmplitudes
    // chooses its points by it.
    m_viewDetail = fDetail;
    m_viewEnvelope.clear();
    QuasarZone* pZone = currentZone();
    if (!pZone)
        return m_viewEnvelope;
    choosePoints(*pZone, m_viewEnvelope, fDetail, -1);
    std::vector<float> vTimes; // without the last point, where the sound is over
    for (int i = 0; i < m_viewEnvelope.getNumPoints() - 1; ++i)
        vTimes.push_back(m_viewEnvelope.getX(i));
    // The times were collected from the first point on, so value i belongs to point i. The last
    // point keeps what choosePoints gave it.
    const std::vector<float> vValues = valuesAt(*pZone, vTimes, iKind, true);
    for (size_t i = 0; i < vValues.size(); ++i)
        m_viewEnvelope.setValue(int(i), vValues[i], 0);
    return m_viewEnvelope;
}

float QuasarAdditiveUtils::getZoneAdditiveOverallEnvelope(Envelope& out, bool& bSilent, float fStep, float fFrom,
                                                          bool bAlways)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    QuasarZone* pZone = currentZone();
    return pZone ? addAmplitudes(*pZone, out, bSilent, fStep, fFrom, bAlways) : 0.0f;
}

// Adds evenly spaced points to out and sets the summed level at its inner points, including those
// that were there before. The result is the end of the sound, also when there was nothing to set.
float QuasarAdditiveUtils::addAmplitudes(QuasarZone& zone, Envelope& out, bool& bSilent, float fStep, float fFrom,
                                         bool bAlways)
{
    Envelope points(1); // not the view: somebody may be editing it
    choosePoints(zone, points, m_viewDetail, -1);
    const float fEnd = points.maxX();
    // A longer step keeps a long sound from getting more than about kMostPoints new points.
    fStep = std::max(fStep, (fEnd - fFrom) / kMostPoints);
    // fFrom itself gets no point: from 2 to 3 in steps of 0.5, points arise at 2.5 and 3. Each
    // time is multiplied out, so rounding errors don't add up. A step of 0 would never reach fEnd.
    if ((fEnd > fFrom || bAlways) && fStep > 0.0f)
        for (int i = 1; fFrom + float(i) * fStep <= fEnd; ++i)
            out.insert(fFrom + float(i) * fStep, 0.0f);
    if (out.getNumPoints() < 3)
        return fEnd;
    std::vector<float> vTimes;
    // The first and the last point of out keep their values, which is why fewer than three points
    // leave nothing to do.
    for (int i = 1; i < out.getNumPoints() - 1; ++i)
        vTimes.push_back(out.getX(i));
    const std::vector<float> vValues = valuesAt(zone, vTimes, 0, true);
    for (size_t i = 0; i < vTimes.size(); ++i) {
        // Points of out may lie behind the end of the sound, where the level counts as 0.
        const float f = vTimes[i] <= fEnd ? vValues[i] : 0.0f;
        out.setValue(int(i) + 1, f, 0);
        // Is only ever cleared here, by a level above 0. The caller has to set it to true before
        // the first call and can then collect the answer over several calls.
        bSilent &= !(f > 0.0f);
    }
    return fEnd;
}

// Partials without points

// Fills an empty partial with silent points: at the times of the first partial, or of the markers if that one is empty,
// too
void QuasarAdditiveUtils::fill(PartialEdit& edit, int iPartial)
{
    Envelope& partial = edit.partial(iPartial);
    if (!partial.empty())
        return;
    // Partial 0 is the model for the others, so it has to have its points before they can copy its
    // times. If it has points at 0, 0.5 and 2, an empty partial gets silent points at the same
    // three times.
    Envelope& first = edit.partial(0);
    // Level, pitch and pan, in the order of the kinds 0, 1 and 2.
    const std::vector<float> vSilent = { 0.0f, 0.0f, 0.5f };
    if (first.empty())
        for (int i = 0; i < edit->m_Markers.getNumPoints(); ++i)
            first.insert(i, float(edit->m_Markers.getX(i)), vSilent);
    // Partial 0 is the model itself and is complete by now.
    if (iPartial == 0)
        return;
    partial.resize(first.getNumPoints());
    for (int i = 0; i < first.getNumPoints(); ++i)
        partial.insert(i, first.getX(i), vSilent);
}

void QuasarAdditiveUtils::fillEmptyPartials(QuasarZone& zone)
{
    ZoneAdditiveData const& data = *analysisOf(zone).additiveData;
    const auto isEmpty = [](Envelope const& partial) { return partial.empty() || partial.getNumValuesPerPoint() != 3; };
    // Looks before it opens an edit, since mere reading comes through here, too, and usually finds
    // nothing to fill.
    if (std::none_of(data.partialEnvelopes.begin(), data.partialEnvelopes.begin() + data.numPartials, isEmpty))
        return;
    PartialEdit edit(*this, zone);
    for (int k = 0; edit && k < edit.count(); ++k)
        fill(edit, k);
}

void QuasarAdditiveUtils::addPartials(QuasarZone& zone, int iCount, float fLevel)
{
    if (const PartialEdit edit(*this, zone); edit)
        zone.addPartials(edit->m_Qsa, iCount, fLevel, true);
}

// Works on the zone given, which need not be the current one. A wrong partial number or a refused
// edit changes nothing.
void QuasarAdditiveUtils::populateEmptyAdditivePartial(int iSource, int iZone, int iPartial)
{
    if (PartialEdit edit(*this, iSource, iZone); edit && isPartial(iPartial))
        fill(edit, iPartial);
}

void QuasarAdditiveUtils::populateEmptyAdditivePartial(int iPartial)
{
    populateEmptyAdditivePartial(m_preset->SCur, m_preset->currentZones[m_preset->SCur], iPartial);
}

// The end of the sound

void QuasarAdditiveUtils::endInSilence(PartialEdit& edit)
{
    const float fEnd = edit.duration();
    // Each partial gets a point at the end of the sound, and fadeOut starts from the index of that
    // point. Empty partials are silent anyway and stay empty.
    for (int k = 0; k < edit.count(); ++k)
        if (Envelope& partial = edit.partial(k); !partial.empty())
            fadeOut(partial, partial.insert(fEnd));
}

void QuasarAdditiveUtils::fixZoneAdditiveAllPartialsEndToZeroAmp()
{
    if (PartialEdit edit(*this); edit)
        endInSilence(edit);
}

} // namespace QuasarSharedLib2
