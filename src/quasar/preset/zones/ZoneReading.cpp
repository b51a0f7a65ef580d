// The data of zones that the engine plays. The engine asks in each block and voice, so answers have to be found in a
// few steps; a voice may ask for a zone that was removed meanwhile.
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

using QuasarAudioLib2::QsaFile;

namespace QuasarSharedLib2 {

// The common way to an analysis: null if the zone is gone or has none, which each getter below
// turns into a neutral answer. It takes neither m_Mutex nor m_EditMutex itself, so editors that
// need a steady state hold m_EditMutex around it.
QsaFile* QuasarPreset::qsaOf(int iSource, int iZone) const
{
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone ? pZone->getQsa() : nullptr;
}

std::shared_ptr<QuasarPreset::ZoneAdditiveData> QuasarPreset::getZoneAdditiveData(int iSource, int iZone)
{
    // The answer is a shared_ptr, so whoever holds it keeps the data alive even if the zone lets
    // go of it afterwards.
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->additiveData : nullptr;
}

int QuasarPreset::getZoneAdditiveNumPartials(int iSource, int iZone) const
{
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->additiveData->numPartials : 0;
}

Envelope* QuasarPreset::getZoneAdditivePartial(int iSource, int iZone, int iPartial) const
{
    // Only the zone is checked here. iPartial must be a valid index of partialEnvelopes, and the
    // raw pointer doesn't keep the envelope alive.
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? &pQsa->additiveData->partialEnvelopes[size_t(iPartial)] : nullptr;
}

Envelope* QuasarPreset::getZoneAdditivePartials(int iSource, int iZone)
{
    return getZoneAdditivePartial(iSource, iZone, 0);
}

float QuasarPreset::getZoneAdditiveStartPhase(int iSource, int iZone, int iPartial) const
{
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->additiveData->initialPhases[size_t(iPartial)] : 0.0f;
}

int QuasarPreset::getZoneAdditiveAnalysisPitch(int iSource, int iZone) const
{
    // -1 means that there is no analysis, since 0 could be taken for a pitch.
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->additiveAnalysisPitch : -1;
}

float QuasarPreset::getZoneAdditiveDuration(int iSource, int iZone) const
{
    // The sound lasts as long as its longest partial: ends at 1.2 and 2.0 seconds give 2.0. It
    // goes through the whole of partialEnvelopes, whatever numPartials says.
    float f = 0.0f;
    if (QsaFile const* pQsa = qsaOf(iSource, iZone))
        for (Envelope const& partial : pQsa->additiveData->partialEnvelopes)
            f = std::max(f, partial.maxX());
    return f;
}

float QuasarPreset::getZoneAnalysisCents(int iSource, int iZone) const
{
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->analysisPitchCents : 0.0f;
}

Envelope* QuasarPreset::getZonePitchOffset(int iSource, int iZone) const
{
    QsaFile* pQsa = qsaOf(iSource, iZone);
    return pQsa ? &pQsa->pitchOffset : nullptr;
}

Envelope* QuasarPreset::getZoneOriginalPitchOffset(int iSource, int iZone) const
{
    QsaFile* pQsa = qsaOf(iSource, iZone);
    return pQsa ? &pQsa->originalPitchOffset : nullptr;
}

std::shared_ptr<QuasarPreset::ZoneSpectralData> QuasarPreset::getZoneSpectralData(int iSource, int iZone)
{
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa ? pQsa->spectralData : nullptr;
}

bool QuasarPreset::isZoneLegacySpectral(int iSource, int iZone)
{
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    return pQsa && pQsa->spectralData->legacyMode;
}

Envelope* QuasarPreset::getZoneFormants(int iSource, int iZone, float** ppData)
{
    QsaFile* pQsa = qsaOf(iSource, iZone);
    // ppData is written only when an envelope is returned, so callers have to check the result
    // before they use the filter.
    if (!pQsa || pQsa->formantEnvelope.empty())
        return nullptr;
    *ppData = pQsa->inverseFilter.data();
    return &pQsa->formantEnvelope;
}

QuasarAudioLib2::AudioFile* QuasarPreset::getGranularData(int iSource, int iZone)
{
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone ? pZone->getSample() : nullptr;
}

// What the engine reports about the sound that plays

bool QuasarPreset::getRealTimeDisplayData(int iSource, int* pSpectral, float const** ppSpectral, int* pAdditive,
                                          float* pFirst, float* pSecond)
{
    // Without an audio interface the answer is false and none of the outputs has been touched.
    QuasarAudioInterface* pAudio = getShellInterface()->getAudio();
    if (!pAudio)
        return false;
    *pAdditive = pAudio->getAdditiveDisplayData(iSource, pFirst, pSecond);
    *ppSpectral = pAudio->getSpectralDisplayData(iSource, *pSpectral);
    // The count has to agree with the pointer, so that nobody reads values through null. The
    // answer is still true, because the additive part was filled in.
    if (!*ppSpectral)
        *pSpectral = 0;
    return true;
}

// Changes of an analysis. The caller marks it as edited, except for new spectra.

static QsaFile* OwnQsa(QuasarPreset& preset, int iSource, int iZone) // a copy, if it was loaded or is shared
{
    // Callers hold m_EditMutex. Detaching must come before getQsa(), since it may give the zone
    // another object; a pointer fetched earlier could still be the shared one, and the edit would
    // show in other zones.
    QuasarZone* pZone = findZone(preset, iSource, iZone);
    if (pZone)
        pZone->detachQsa();
    return pZone ? pZone->getQsa() : nullptr;
}

void QuasarPreset::setZonePitchOffset(int iSource, int iZone, Envelope const& envelope)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone))
        replaceCurve(pQsa->pitchOffset, Envelope(envelope));
}

void QuasarPreset::setZoneOriginalPitchOffset(int iSource, int iZone, Envelope const& envelope)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone)) {
        // Both curves get the same envelope, so the current curve starts out equal to the
        // original. setZonePitchOffset changes the current one alone.
        replaceCurve(pQsa->pitchOffset, Envelope(envelope));
        replaceCurve(pQsa->originalPitchOffset, Envelope(envelope));
    }
}

void QuasarPreset::setZoneSoundIsPitched(int iSource, int iZone, bool bPitched)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone))
        pQsa->soundIsPitched = bPitched;
}

void QuasarPreset::setZoneAdditiveStartPhase(int iSource, int iZone, int iPartial, float fPhase)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone)) {
        // Where a setter here needs both mutexes, m_EditMutex comes first and m_Mutex second; the
        // opposite order elsewhere could deadlock. m_Mutex is held just for the write, not while
        // the analysis is being copied.
        const std::lock_guard lock(m_Mutex);
        pQsa->additiveData->initialPhases[size_t(iPartial)] = fPhase;
    }
}

void QuasarPreset::setZoneAdditivePartial(int iSource, int iZone, int iPartial, Envelope const& envelope)
{
    const std::lock_guard edit(m_EditMutex);
    // The copy has to be made before OwnQsa(), which may replace the data that the reference
    // points into.
    Envelope copy = envelope; // envelope may be the zone's own partial
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone)) {
        replaceCurve(pQsa->additiveData->partialEnvelopes[size_t(iPartial)], std::move(copy));
        const std::lock_guard lock(m_Mutex);
        // Comes after the new curve is in place, so that whatever changed() updates is based on
        // that curve.
        pQsa->additiveData->changed();
    }
}

void QuasarPreset::setZoneAdditiveNumPartials(int iSource, int iZone, int iPartials)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = OwnQsa(*this, iSource, iZone)) {
        const std::lock_guard lock(m_Mutex);
        // Out of range counts are limited, so -3 becomes 0. Just the count changes: the envelopes
        // stay, and raising it again brings them back.
        pQsa->additiveData->numPartials = std::clamp(iPartials, 0, ZoneAdditiveData::kMaxPartials);
        pQsa->additiveData->changed();
    }
}

void QuasarPreset::createEmptyAdditivePartials(int iSource, int iZone, int iCount, float fLevel)
{
    const std::lock_guard edit(m_EditMutex);
    // The zone does this work itself, so there is no call of OwnQsa() here, nor in the two methods
    // below.
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->createEmptyAdditivePartials(iCount, fLevel, true, true);
}

void QuasarPreset::clearZoneAdditiveData(int iSource, int iZone, bool bClearPitch)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->clearZoneAdditiveData(bClearPitch);
}

void QuasarPreset::setZoneSpectralData(int iSource, int iZone, std::shared_ptr<ZoneSpectralData>& pData, bool bAddSpec,
                                       bool bLeaveEditedFlag)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->setZoneSpectralData(pData, bAddSpec, bLeaveEditedFlag);
}

} // namespace QuasarSharedLib2
