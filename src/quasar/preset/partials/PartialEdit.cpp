/*
 * Carries edits of a zone's partials from private copies to the live zone. The outermost
 * PartialEdit copies the additive data, the pitch and both marker lists into a draft held by the
 * utils. Nested edits work on that same draft, and analysisOf returns it in place of the zone's
 * live analysis for as long as it exists. When the outermost edit ends, its destructor exchanges
 * draft and zone under the preset's m_Mutex, or drops the draft if an exception is passing
 * through.
 */
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>
#include <exception>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::QsaFile;
using QuasarAudioLib2::ZoneAdditiveData;

QuasarAdditiveUtils::QuasarAdditiveUtils(QuasarPreset* pPreset) : m_preset(pPreset) {}
// Defined here because the header only forward-declares PartialDraft, and destroying the
// unique_ptr needs the complete type.
QuasarAdditiveUtils::~QuasarAdditiveUtils() = default;

// m_Lock is declared before m_bOutermost, so m_pDraft is read with the mutex already held. The
// mutex is recursive, which lets edits nest on one thread.
PartialEdit::PartialEdit(QuasarAdditiveUtils& utils, ELocked)
    : m_Utils(utils), m_Lock(utils.m_preset->m_EditMutex), m_bOutermost(!utils.m_pDraft),
      m_iExceptions(std::uncaught_exceptions())
{}

void PartialEdit::begin(QuasarZone* pZone)
{
    if (!m_bOutermost || !pZone)
        return;
    pZone->setDirtyQsa(true); // from here on the analysis is the zone's own
    QsaFile const& qsa = *pZone->getQsa();
    std::unique_ptr<PartialDraft> pDraft(
        new PartialDraft{ *pZone, QsaFile(std::make_shared<ZoneAdditiveData>(*qsa.additiveData), qsa.spectralData),
                          pZone->markers.times, pZone->otherMarkers.times });
    ZoneAdditiveData& data = *pDraft->m_Qsa.additiveData;
    for (int k = 0; k < ZoneAdditiveData::kMaxPartials; ++k) {
        QuasarAudioLib2::Envelope& partial = data.partialEnvelopes[size_t(k)];
        if (k >= data.numPartials && !(partial.getMax(0) > 0.0f))
            partial.clear();             // edits skip unused partials, and the sound would stay as long as these are
        partial.setNumValuesPerPoint(3); // partials that were never filled have another number
    }
    // The QsaFile constructor above isn't given the pitch; without this copy the exchange would
    // replace the zone's pitch curve.
    pDraft->m_Qsa.pitchOffset = qsa.pitchOffset;
    m_Utils.m_pDraft = std::move(pDraft);
}

static void FitLastMarker(QuasarPreset& preset, QuasarZone const& zone)
{
    for (int s = 0; s < kQuasarSources; ++s)
        for (int z = 0; QuasarZone const* p = findZone(preset, s, z); ++z)
            if (p == &zone)
                return preset.updateZoneEndPoint(s, z, false, false, false);
}

PartialEdit::~PartialEdit()
{
    if (!m_bOutermost || !m_Utils.m_pDraft)
        return;
    // Taking the draft out first makes analysisOf answer with the live zone again. The replaced
    // data is freed after m_Mutex is released but before the edit mutex is.
    const std::unique_ptr<PartialDraft> pDraft = std::move(m_Utils.m_pDraft); // frees the old data in the end
    // Compares counts, so an edit that starts and ends during unwinding (1 and 1) is still
    // applied, while one that an exception cuts short (0, then 1) is dropped.
    if (std::uncaught_exceptions() > m_iExceptions)
        return;
    QuasarPreset& preset = *m_Utils.m_preset;
    QuasarZone& zone = pDraft->m_Zone;
    QsaFile& qsa = *zone.getQsa();
    pDraft->m_Qsa.additiveData->changed();
    const auto exchange = [](auto& live, auto& draft, auto old) {
        live.transfer(old);
        draft.transfer(live);
        old.transfer(draft);
    };
    {
        const std::lock_guard lock(preset.m_Mutex);
        qsa.additiveData.swap(pDraft->m_Qsa.additiveData);
        exchange(qsa.pitchOffset, pDraft->m_Qsa.pitchOffset, QuasarAudioLib2::Envelope());
        exchange(zone.markers.times, pDraft->m_Markers, WarpPoints());
        exchange(zone.otherMarkers.times, pDraft->m_OtherMarkers, WarpPoints());
        if (pDraft->m_bFitEnd) {
            // Needs the exchanged markers in the zone, and comes first because the other markers
            // then take over the new end.
            FitLastMarker(preset, zone);
            if (WarpPoints& others = zone.otherMarkers.times; !others.empty())
                others.setX(others.getNumPoints() - 1, zone.markers.times.maxX());
        }
    }
    zone.audioAsset->forgetAllocSize();
}

float PartialEdit::duration() const
{
    float f = 0.0f;
    for (QuasarAudioLib2::Envelope const& partial : data().partialEnvelopes)
        f = std::max(f, partial.maxX());
    return f;
}

// Only growth counts: from 2.0 to 2.5 s with the last marker at 2.0 asks for a fit, but a marker
// at 3.0 stays.
void PartialEdit::followEnd(float fOldEnd, float fNewEnd) const
{
    PartialDraft& draft = *m_Utils.m_pDraft;
    if (fNewEnd > fOldEnd && draft.m_Markers.maxX() < double(fNewEnd))
        draft.m_bFitEnd = true;
}

void fadeOut(QuasarAudioLib2::Envelope& partial, int iLast)
{
    if (!(partial.getValue(iLast, 0) > 0.0f))
        return;
    const float fEnd = partial.getX(iLast);
    // Keeps the fade short. With points at 1.5 and 2.0 s, one is added at about 1.985, so the
    // level falls over 15 ms instead of half a second.
    if (iLast >= 1 && fEnd - partial.getX(iLast - 1) > 2.0f * kCandidateTime) {
        partial.insert(fEnd - kCandidateTime);
        ++iLast;
    }
    partial.setValue(iLast, 0.0f, 0);
    partial.erase(iLast + 1, partial.getNumPoints());
}

// Access to zones, analyses and the view

QuasarZone* QuasarAdditiveUtils::zoneAt(int iSource, int iZone) const
{
    QuasarZone* pZone = findZone(*m_preset, iSource, iZone);
    return pZone && pZone->getQsa() ? pZone : nullptr;
}

QuasarZone* QuasarAdditiveUtils::currentZone() const
{
    return zoneAt(m_preset->SCur, m_preset->currentZones[m_preset->SCur]);
}

QsaFile& QuasarAdditiveUtils::analysisOf(QuasarZone& zone) const
{
    return m_pDraft && &m_pDraft->m_Zone == &zone ? m_pDraft->m_Qsa : *zone.getQsa();
}

QuasarAdditiveUtils::Envelope& QuasarAdditiveUtils::weightsOf(QuasarZone& zone, int iPartial) const
{
    return iPartial < 0 ? analysisOf(zone).additiveData->overallEnvelope : zone.partialWeight(iPartial);
}

bool QuasarAdditiveUtils::isPartial(int i) const { return i >= 0 && i < ZoneAdditiveData::kMaxPartials; }

bool QuasarAdditiveUtils::hasPoints(int iFirst, int iLast) const
{
    return 0 <= iFirst && iFirst <= iLast && iLast < m_viewEnvelope.getNumPoints();
}

// Clamping gives points at the edge a neighbour: in a view of 5 points, -1 answers the time of
// point 0 and 5 that of point 4.
float QuasarAdditiveUtils::timeOf(int iPoint) const
{
    const int iLast = m_viewEnvelope.getNumPoints() - 1;
    return iLast < 0 ? 0.0f : m_viewEnvelope.getX(std::clamp(iPoint, 0, iLast));
}

} // namespace QuasarSharedLib2
