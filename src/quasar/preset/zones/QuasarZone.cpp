/*
 * Manages a zone's link to its audio asset, which for an analysis holds the partials, pitch and
 * spectra. Several zones may share one asset, so edits first call detachQsa, which swaps in a
 * private copy; pointers from getQsa must be fetched again after that. Where both locks are
 * needed, m_EditMutex comes first and m_Mutex is held only for the actual change. New partials get
 * their envelope from the zone's warp markers.
 */
#include "quasar/preset/zones/QuasarZone.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::ZoneAdditiveData;

static AudioAssetManager* AssetsOf(QuasarPreset& preset) { return preset.getShellInterface()->getAudioAssetManager(); }

// Empty if the shell has no asset manager. The zone then has no analysis, which is why the methods
// below test getQsa() first.
static AudioAssetRef NewAsset(QuasarPreset& preset, AudioAssetType eType)
{
    AudioAssetManager* pAssets = AssetsOf(preset);
    return pAssets ? pAssets->newAudioAsset(eType) : AudioAssetRef();
}

QuasarZone::QuasarZone(QuasarPreset& preset, int iSource)
    : KAZone(preset.defaultGroups[iSource]), morphMarkersCurrent(preset.isSourceInMorphMode(iSource)),
      audioAsset(NewAsset(preset, kAssetAnalysis)), m_pPreset(&preset)
{
    // A new zone starts with one partial at level 0.15 and a flat pitch curve, not with an empty
    // analysis.
    if (QsaFile* pQsa = getQsa())
        addPartials(*pQsa, 1, 0.15f, true);
}

void QuasarZone::clear(bool bWholePreset, std::shared_ptr<KAZoneGroup> const& pGroup, int iSource, int iZone,
                       bool bEqualise)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    // Built before m_Mutex is taken, so the lock covers only the swap. The old contents end up in
    // this local and are destroyed after m_Mutex is released.
    QuasarZone fresh(*m_pPreset, iSource);
    fresh.group = pGroup;
    // Clearing a single zone keeps its mask setting; clearing the whole preset resets that too.
    if (QsaFile const* pQsa = getQsa(); pQsa && !bWholePreset && fresh.getQsa())
        fresh.getQsa()->spectralData->hasMask = pQsa->spectralData->hasMask;
    {
        const std::lock_guard lock(m_pPreset->m_Mutex);
        std::swap(*this, fresh);
    }
    // Needs the new markers in place, so it follows the swap. An index of -1 means that there is
    // no zone to equalise.
    if (iZone != -1 && bEqualise && !bWholePreset)
        m_pPreset->equaliseZoneWarpMarkers(iSource, iZone);
}

void QuasarZone::setDefaultGroup(int iSource)
{
    const QuasarPreset::FullLock lock(*m_pPreset);
    group = m_pPreset->getDefaultGroup(iSource);
}

// Files

void QuasarZone::setFilename(std::string const& sPath)
{
    // The asset gets the full path and the zone only the short name. With a shared asset the path
    // changes for all its zones, so callers detach or replace it first.
    if (audioAsset)
        AssetsOf(*m_pPreset)->setAudioAssetFilename(audioAsset, sPath);
    filenameRoot = extractFilenameRoot(sPath);
}

std::string QuasarZone::extractFilenameRoot(std::string const& sPath) const
{
    const std::string sName = VXPathUtils::nameFromPath(sPath);
    if (sName.empty())
        return sName;
    if (isAnalysisFilename(sPath)) {
        QuasarSystemFeatures const* pSystem = m_pPreset->getShellInterface()->getSystemFeatures();
        return extractZoneNameFromQsaFilename(sName, pSystem && pSystem->isInLegacyLocation(sPath, kContentAny));
    }
    const std::string sPrefix = m_pPreset->Name + "-";
    // In a preset called Pad, the name Pad-Choir becomes Choir. With an empty preset name the
    // prefix would be a lone dash, so the first test keeps a name such as -Choir whole.
    return !m_pPreset->Name.empty() && sName.starts_with(sPrefix) ? sName.substr(sPrefix.size()) : sName;
}

std::string QuasarZone::getName() const
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    return m_pPreset->getZoneNameForAudioAsset(audioAsset);
}

void QuasarZone::setAudioAsset(AudioAssetRef asset)
{
    if (asset == audioAsset)
        return;
    // Worked out before locking. After the swaps, the old asset and name sit in asset and sRoot,
    // which outlive the lock, so nothing is freed while m_Mutex is held.
    std::string sRoot = asset ? extractFilenameRoot(asset->getFilename()) : std::string();
    const std::lock_guard lock(m_pPreset->m_Mutex);
    std::swap(audioAsset, asset);
    filenameRoot.swap(sRoot);
}

void QuasarZone::setMissingAudioAsset(std::string const& sPath, AudioAssetType eType)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!audioAsset || audioAsset->getType() != eType || isShared()) { // a shared asset stays as it is for the others
        setAudioAsset(NewAsset(*m_pPreset, eType));
        if (!audioAsset)
            return;
        audioAsset->setFlag(AudioAsset::kAudio, eType != kAssetAnalysis);
    } else if (QsaFile* pQsa = getQsa()) {
        // The zone's own analysis is reused, so traces of its former source have to go before it
        // takes the new name.
        const std::lock_guard lock(m_pPreset->m_Mutex);
        pQsa->sourceFilename.clear();
        pQsa->sourceDetached = false;
        pQsa->additiveData->overallEnvelope.clear();
        audioAsset->setFileTime(-1);
    }
    setFilename(sPath);
    audioAsset->setFlag(AudioAsset::kMissing, true);
}

// State of an analysis: edited, shared, saved

void QuasarZone::setDirtyQsa(bool bDirty)
{
    if (!getQsa())
        return;
    // Detaching first puts the flag on this zone's copy only. Clearing the flag doesn't detach, so
    // it applies to all zones that share the asset.
    if (bDirty)
        detachQsa();
    audioAsset->setFlag(AudioAsset::kEdited, bDirty);
}

void QuasarZone::detachQsa()
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa() || !isShared())
        return;
    AudioAssetRef copy = AssetsOf(*m_pPreset)->copyAudioAsset(audioAsset);
    // The copy no longer stands for a file on disk: it gets no valid file time and counts as
    // edited. Both are set before the zone starts using it.
    copy->setFileTime(-1);
    copy->setFlag(AudioAsset::kEdited, true);
    setAudioAsset(std::move(copy));
}

void QuasarZone::setEditedQsa(bool bEdited)
{
    if (bEdited)
        setDirtyQsa(true);
    // Fetched only now, as setDirtyQsa may have replaced the asset. With false, only
    // sourceDetached is reset and the kEdited flag stays.
    if (QsaFile* pQsa = getQsa())
        pQsa->sourceDetached = bEdited;
}

void QuasarZone::setQsaNotSavedYet(bool bNotSaved)
{
    if (audioAsset)
        audioAsset->setFlag(AudioAsset::kNotSaved, bNotSaved);
}

void QuasarZone::setEditorData()
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    // Returning early if the name is already set avoids a needless copy and edited flag.
    if (!getQsa() || getQsa()->sourceFilename == kEditorData)
        return;
    setDirtyQsa(true);
    getQsa()->sourceFilename = kEditorData;
}

void QuasarZone::setupZoneForEditorData()
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    // An unshared analysis is reused with its data; otherwise the zone gets a new one and other
    // zones keep theirs.
    if (audioAsset && audioAsset->getType() == kAssetAnalysis && !isShared()) {
        setFilename({});
        audioAsset->setFlag(AudioAsset::kMissing, false);
        audioAsset->setFileTime(-1);
    } else
        setAudioAsset(NewAsset(*m_pPreset, kAssetAnalysis));
    savedFilename.clear();
    QsaFile* pQsa = getQsa();
    if (!pQsa)
        return;
    const std::lock_guard lock(m_pPreset->m_Mutex);
    pQsa->sourceFilename = kEditorData;
    // An empty pitch curve gets a point of value 0 at time 0; existing curves are left alone.
    for (Envelope* pPitch : { &pQsa->pitchOffset, &pQsa->originalPitchOffset })
        if (pPitch->empty())
            pPitch->insert(0.0f, 0.0f);
    pQsa->sourceDetached = true;
    setQsaNotSavedYet(true);
}

// Partials

void QuasarZone::clearZoneAdditiveData(bool bClearPitch)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa())
        return;
    // Has to come before the lock, since setAudioAsset takes m_Mutex itself, and before qsa is
    // bound, since it may replace the asset.
    detachQsa();
    const std::lock_guard lock(m_pPreset->m_Mutex);
    QsaFile& qsa = *getQsa();
    if (bClearPitch) {
        qsa.pitchOffset.clear();
        qsa.originalPitchOffset.clear();
    }
    qsa.additiveData->clear();
    m_vPartialWeights.clear();
    addPartials(qsa, 1, 0.15f, bClearPitch);
}

void QuasarZone::createEmptyAdditivePartials(int iCount, float fLevel, bool bSeedPitch, bool bMarkDirty)
{
    const std::lock_guard edit(m_pPreset->m_EditMutex);
    if (!getQsa())
        return;
    // Both ways give the zone its own analysis, but only the first marks one that wasn't shared as
    // edited.
    bMarkDirty ? setDirtyQsa(true) : detachQsa();
    const std::lock_guard lock(m_pPreset->m_Mutex);
    addPartials(*getQsa(), iCount, fLevel, bSeedPitch);
}

void QuasarZone::addPartials(QsaFile& qsa, int iCount, float fLevel, bool bSeedPitch) const
{
    ZoneAdditiveData& data = *qsa.additiveData;
    // Pitch is seeded only when there are no partials yet, with one point of value 0 at each warp
    // marker.
    if (bSeedPitch && data.numPartials == 0) {
        qsa.pitchOffset.clear();
        for (int i = 0; i < markers.times.getNumPoints(); ++i)
            qsa.pitchOffset.insert(float(markers.times.getX(i)), 0.0f);
    }
    Envelope envelope(3);
    envelopeFromWarpMarkers(envelope, fLevel);
    // Only partials above the old count are filled: going from 1 to 4 sets indices 1, 2 and 3,
    // while going from 4 to 2 just lowers the count. The clamp keeps the indices within the
    // arrays.
    const int iOld = std::exchange(data.numPartials, std::clamp(iCount, 0, ZoneAdditiveData::kMaxPartials));
    for (int i = iOld; i < data.numPartials; ++i) {
        data.partialEnvelopes[size_t(i)] = envelope;
        data.initialPhases[size_t(i)] = 0.0f;
    }
    data.changed();
}

void QuasarZone::envelopeFromWarpMarkers(Envelope& envelope, float fLevel) const
{
    constexpr float kFade = 1.0f / 130.0f; // seconds
    const float fFirst = float(markers.times.minX()), fLast = float(markers.times.maxX());
    const auto insert = [&](float fTime, float fAmp) { envelope.insert(fTime, { fAmp, 0.0f, 0.5f }); };
    // With markers from 0 to 1 s the level rises from 0 at 0 s to fLevel at 0.0077 s, holds until
    // 0.9923 s and is 0 at 1 s. If the first marker is at 0.2 s, the rise ends there instead.
    insert(0.0f, 0.0f);
    if (fFirst > 0.0f)
        insert(fFirst, fLevel);
    else if (fLast > kFade)
        insert(kFade, fLevel);
    // Skipped in short zones, where the fade-out would start before the fade-in has ended. With a
    // last marker at 0.01 s, the level peaks at 0.0077 s and falls straight to 0.
    if (fLast - kFade > std::max(fFirst, kFade))
        insert(fLast - kFade, fLevel);
    if (fLast > 0.0f)
        insert(fLast, 0.0f);
    for (int i = 0; i < markers.times.getNumPoints(); ++i)
        envelope.insert(float(markers.times.getX(i)));
}

Envelope& QuasarZone::partialWeight(int iPartial)
{
    // Sized to the maximum in one go, so later calls don't move the envelopes and references stay
    // good until the weights are cleared. iPartial must be below kMaxPartials.
    if (m_vPartialWeights.empty())
        m_vPartialWeights.resize(ZoneAdditiveData::kMaxPartials);
    return m_vPartialWeights[size_t(iPartial)];
}

bool hasSound(QuasarSettings const& settings, int iSource)
{
    bool bAny = false;
    forEachZone(settings, iSource, [&](QuasarZone const& zone) {
        AudioAsset const* const p = zone.audioAsset.get();
        // A name is enough, even if the file is missing. Without one, the asset must be edited or
        // not saved yet.
        bAny |=
            p && (!p->getFilename().empty() || p->hasFlag(AudioAsset::kEdited) || p->hasFlag(AudioAsset::kNotSaved));
    });
    return bAny;
}

} // namespace QuasarSharedLib2
