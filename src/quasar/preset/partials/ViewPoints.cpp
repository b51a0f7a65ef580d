// Chooses the moments of a sound that its views show. Each candidate has a weight, and the level of detail decides how
// much weight a point needs.
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::QsaFile;
using QuasarAudioLib2::ZoneAdditiveData;

// Fills out with the times at which a view shows a point, each with the value 0. If there is no
// such zone, out keeps what it held before.
void QuasarAdditiveUtils::setZoneAdditiveOverallEnvelopePointPositions(int iSource, int iZone, Envelope& out,
                                                                       float fDetail, int, int iPartial)
{
    // choosePoints and weighPoints don't lock by themselves and may change the zone, so the mutex
    // is held for the whole call.
    const std::lock_guard edit(m_preset->m_EditMutex);
    if (QuasarZone* pZone = zoneAt(iSource, iZone))
        choosePoints(*pZone, out, fDetail, iPartial);
}

void QuasarAdditiveUtils::populateAdditiveEnvelopeWeights(int iSource, int iZone, int iPartial)
{
    const std::lock_guard edit(m_preset->m_EditMutex);
    if (QuasarZone* pZone = zoneAt(iSource, iZone))
        weighPoints(*pZone, iPartial);
}

void QuasarAdditiveUtils::choosePoints(QuasarZone& zone, Envelope& out, float fDetail, int iPartial)
{
    out.clear();
    if (analysisOf(zone).additiveData->numPartials == 0)
        addPartials(zone, 1, 0.15f);
    // Weights stay stored between calls, so a new level of detail needs only the loop below. When
    // the data changes, they have to be weighed again.
    if (weightsOf(zone, iPartial).empty())
        weighPoints(zone, iPartial);
    Envelope const& weights = weightsOf(zone, iPartial);
    // The cube of 1 - weight must not exceed this. With fDetail 0 it is 1, and a weight of 0 is
    // enough; with fDetail 1 it is 1/3, and a weight needs about 0.31.
    const float fThreshold = (1.5f - fDetail * fDetail * fDetail) / 1.5f;
    const int iLast = weights.getNumPoints() - 1; // always shown, or edits would leave the end of the sound behind
    for (int i = 0; i <= iLast; ++i) {
        const float f = 1.0f - weights.getValue(i, 0);
        if (fThreshold >= f * f * f || i == iLast)
            out.insert(weights.getX(i), 0.0f);
    }
    if (out.getNumPoints() == 1)
        out.insertEvenIfExists(out.getX(0));
}

// Weights 2 / n, 4 / n ... 1 for the loudest and the quietest moment of ever longer windows, and for the one with
// the highest or lowest pitch, whichever is nearer to the mean
static void WeighWindows(std::vector<float>& vWeights, std::vector<float> const& vAmps,
                         std::vector<float> const& vPitches)
{
    const int iSteps = int(vWeights.size()) - 1;
    // Doubled before its first use, so the weight is iWindow / iSteps: with 8 steps the windows 2,
    // 4 and 8 give 0.25, 0.5 and 1. It ends at 1 only because weighPoints makes iSteps a power of
    // two.
    float fWeight = 1.0f / float(iSteps);
    for (int iWindow = 2; iWindow <= iSteps; iWindow *= 2) {
        fWeight *= 2.0f;
        const int iHalf = iWindow / 2;
        for (int i = 0; i <= iSteps; i += iWindow) {
            // The window lies around i, is cut off at the ends of the sound and excludes iTo. With
            // 8 steps, a window of 4 covers 0 to 1, 2 to 5 and 6 to 7, so the last candidate gets
            // no weight here.
            const int iFrom = i > iHalf ? i - iHalf : i, iTo = i < iSteps - iHalf ? i + iHalf : iSteps;
            int iLoudest = iFrom, iQuietest = iFrom, iHighest = iFrom, iLowest = iFrom;
            float fSum = vPitches[size_t(iFrom)];
            for (int n = iFrom + 1; n < iTo; ++n) {
                const auto beyond = [n](std::vector<float> const& v, int iOther) {
                    return v[size_t(n)] - v[size_t(iOther)];
                };
                if (beyond(vAmps, iLoudest) > 0.0f)
                    iLoudest = n;
                if (beyond(vAmps, iQuietest) < 0.0f)
                    iQuietest = n;
                // Both searches start at the same point, so a pitch below the lowest can't also be
                // above the highest, and the else loses nothing.
                if (beyond(vPitches, iLowest) < 0.0f)
                    iLowest = n;
                else if (beyond(vPitches, iHighest) > 0.0f)
                    iHighest = n;
                fSum += vPitches[size_t(n)];
            }
            const float fMean = fSum / float(std::max(iTo - iFrom - 1, 1));
            const bool bHigh =
                std::abs(vPitches[size_t(iHighest)] - fMean) < std::abs(fMean - vPitches[size_t(iLowest)]);
            // Longer windows come later and overwrite smaller weights, so a point ends up with the
            // weight of the longest window that picked it.
            for (int n : { iLoudest, iQuietest, bHigh ? iHighest : iLowest })
                vWeights[size_t(n)] = fWeight;
        }
    }
}

// Gives full weight to both sides of a sudden change of level
static void WeighJumps(std::vector<float>& vWeights, std::vector<float> const& vAmps)
{
    float fPrevious = 0.0f;
    for (size_t i = 1; i + 1 < vWeights.size(); ++i) {
        const float f = vAmps[i];
        const bool bSilence = f == 0.0f || fPrevious == 0.0f;
        // Silence is handled apart, since a ratio would divide by 0. Otherwise the level must
        // change by more than a factor of 3: 0.1 to 0.4 counts, 0.1 to 0.25 doesn't.
        if (bSilence ? f != fPrevious : f / fPrevious > 3.0f || fPrevious / f > 3.0f)
            vWeights[i - 1] = vWeights[i] = 1.0f;
        fPrevious = f;
    }
}

// An iPartial below 0 stands for the zone as a whole. Evenly spaced candidates get weights first,
// then move to real points, and the markers join them last.
void QuasarAdditiveUtils::weighPoints(QuasarZone& zone, int iPartial)
{
    if (iPartial < 0) {
        fillEmptyPartials(zone);
        // These weights are stored in the analysis, so the zone needs one of its own. This doesn't count as an edit.
        if (!m_pDraft) {
            const bool bDirty = zone.audioAsset->hasFlag(AudioAsset::kEdited);
            zone.detachQsa();
            zone.audioAsset->setFlag(AudioAsset::kEdited, bDirty);
        }
    }
    // Taken only after detachQsa, which may give the zone another analysis.
    QsaFile const& qsa = analysisOf(zone);
    ZoneAdditiveData const& data = *qsa.additiveData;
    // The longest partial sets the time even when just one is weighed, so the candidates lie at
    // the same times for each of them.
    float fDuration = 0.0f;
    for (Envelope const& partial : data.partialEnvelopes)
        fDuration = std::max(fDuration, partial.maxX());

    const float fCandidates = fDuration / kCandidateTime;
    // Rounded down to a power of two for WeighWindows: 100 candidates give 64 steps. Up to the
    // limit of 2^24, float still holds each integer exactly, which the times below rely on.
    const int iSteps = fCandidates >= 1.0f ? 1 << std::min(std::ilogb(fCandidates), 24) : 1;
    const float fStep = fDuration / float(iSteps);
    std::vector<float> vTimes(size_t(iSteps) + 1), vWeights(vTimes.size(), 1.0f / float(iSteps));
    for (int i = 0; i <= iSteps; ++i)
        vTimes[size_t(i)] = float(i) * fStep;

    Envelope const* const pPartial = iPartial < 0 ? nullptr : &data.partialEnvelopes[size_t(iPartial)];
    if (iSteps >= 2 && !(pPartial && pPartial->empty())) {
        std::vector<float> vAmps, vPitches; // read once for all windows
        if (pPartial) {
            // Has at least two entries, because vValues[1] is read even if the partial stores one
            // value per point.
            std::vector<float> vValues(size_t(std::max(pPartial->getNumValuesPerPoint(), 2)));
            for (float fTime : vTimes) {
                pPartial->getValueAt(fTime, vValues);
                vAmps.push_back(vValues[0]);
                vPitches.push_back(vValues[1]);
            }
        } else {
            vAmps = valuesAt(zone, vTimes, 0, true);
            vPitches = valuesAt(zone, vTimes, 1, false);
        }
        WeighWindows(vWeights, vAmps, vPitches);
        WeighJumps(vWeights, vAmps);
    }
    // With a single step these are the indices 0, 1 and 0, which the two entries of vWeights just
    // cover.
    vWeights[0] = vWeights[1] = vWeights[size_t(iSteps) - 1] = 1.0f;

    // Each candidate moves to the nearest point of the data; without one nearby it is left out
    std::vector<float> vNearest(vTimes.size()), vDistances(vTimes.size(), 0.5f * fStep);
    std::vector<bool> vFound(vTimes.size());
    const auto look = [&](Envelope const& envelope) {
        for (size_t i = 0; i < vTimes.size() && !envelope.empty(); ++i) {
            const float fTime = envelope.getX(envelope.findNearest(vTimes[i]));
            const float fDistance = std::abs(fTime - vTimes[i]);
            // A distance of exactly half a step counts while nothing else is found. Without this,
            // a zone of length 0, where step and distances are 0, would find no point.
            if (fDistance < vDistances[i] || (!vFound[i] && fDistance == vDistances[i])) {
                vNearest[i] = fTime;
                vDistances[i] = fDistance;
                vFound[i] = true;
            }
        }
    };
    if (pPartial)
        look(*pPartial);
    else {
        for (int k = 0; k < data.numPartials; ++k)
            look(data.partialEnvelopes[size_t(k)]);
        look(qsa.pitchOffset);
    }
    Envelope weights(1);
    weights.resize(int(vTimes.size()));
    // Points are appended at the end, so max() keeps a time from falling before the one already
    // there.
    for (size_t i = 0; i < vTimes.size(); ++i)
        if (vFound[i])
            weights.insert(weights.getNumPoints(), std::max(vNearest[i], weights.maxX()), { vWeights[i] });

    // While there is a draft, its markers count and not those of the zone. Their weight of 1
    // passes any threshold from 0 up.
    WarpPoints const& markers = m_pDraft ? m_pDraft->m_Markers : zone.markers.times;
    for (int i = 0; i < markers.getNumPoints(); ++i) {
        const float fTime = float(markers.getX(i));
        if (weights.hasPointAt(fTime, 1e-4f)) // partials end a little behind the recording
            weights.setValue(weights.findNearest(fTime), 1.0f, 0);
        else
            weights.insert(fTime, 1.0f);
    }
    weights.transfer(weightsOf(zone, iPartial));
}

} // namespace QuasarSharedLib2
