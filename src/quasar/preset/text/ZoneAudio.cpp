/*
 * Gives zones their sound, from a file through the asset manager or from an analysis inside a
 * preset, and brings old analyses up to date. loadZoneAudioData and loadQsa first set the asset on
 * the zone and then run UpdateAnalysis, which works on the analysis that the zone has by then.
 * updateFormantAnalysis judges a source by all its zones, so their sounds must be loaded before.
 * soundsOf and bringBackSounds match sounds and zones by order alone, so the order of the zones
 * must be the same both times.
 */
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include <cmath>
#include <exception>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::QsaLoadCallbacks;

// Gives each marker full weight in the editor's view of the whole sound, which analyses of version 7 don't have yet
static void AddMarkerWeights(Envelope& weights, WarpPoints const& markers)
{
    constexpr float kNear = 1.0f / 130.0f; // seconds
    for (int i = 0; i < markers.getNumPoints(); ++i) {
        // A point within about 7.7 ms of the marker is raised to 1 instead of adding another. For
        // a marker at 1.000 s, a nearest point at 1.005 s is used, while one at 1.010 s is too far
        // and a new point is inserted.
        const float fTime = float(markers.getX(i));
        const int n = weights.empty() ? -1 : weights.findNearest(fTime);
        if (n < 0 || std::abs(weights.getX(n) - fTime) > kNear)
            weights.insert(fTime, 1.0f);
        else
            weights.setValue(n, 1.0f, 0);
    }
}

static void EndAt(Envelope& partial, float fLast)
{
    if (partial.getNumPoints() < 2 || partial.maxX() <= fLast)
        return;
    // The point at fLast becomes the last one, as everything behind it is erased. If its value
    // isn't 0, a second point at the same time takes the partial down to 0: one that runs to 3 s
    // with fLast 2.5 ends with a drop at 2.5 s.
    const int n = partial.insert(fLast);
    partial.erase(n + 1, partial.getNumPoints());
    if (partial.getValue(n, 0) != 0)
        partial.setValue(partial.insertEvenIfExists(fLast), 0.0f, 0);
}

// Updates analyses of old versions
static void UpdateAnalysis(QuasarPreset& preset, QuasarZone& zone, bool bOpenPartials)
{
    const QuasarPreset::EditLock lock(preset);
    if (!zone.getQsa())
        return;
    const auto isEmpty = [&] {
        return zone.getQsa()->pitchOffset.empty() && !zone.getQsa()->additiveData->numPartials;
    };
    // A pitch of -1 is just filled in. With 60 in the analysis and root key 62, the zone first
    // gets an analysis of its own, then 62 is set.
    if (zone.getQsa()->version < 12 && zone.getQsa()->additiveAnalysisPitch != zone.rootKey) {
        if (zone.getQsa()->additiveAnalysisPitch != -1)
            zone.detachQsa(); // other zones may play this analysis with another root key
        zone.getQsa()->additiveAnalysisPitch = zone.rootKey;
    }
    if (!isEmpty() && (zone.getQsa()->version == 7 || bOpenPartials)) {
        zone.setDirtyQsa(true); // makes a copy if other zones share the analysis
        // Take this reference after setDirtyQsa, which may exchange the analysis for a copy. An
        // earlier one could still lead to the shared data. For the same reason getQsa is called
        // afresh throughout.
        auto& data = *zone.getQsa()->additiveData;
        if (zone.getQsa()->version == 7)
            AddMarkerWeights(data.overallEnvelope, zone.markers.times);
        for (int i = 0; bOpenPartials && i < data.numPartials; ++i)
            EndAt(data.partialEnvelopes[size_t(i)], float(zone.markers.times.maxX()));
    }
    auto& qsa = *zone.getQsa();
    // A bare file name has no folder to resolve and stays as it is.
    if (qsa.sourceFilename.find('/') != std::string::npos) {
        std::string sFound = qsa.sourceFilename;
        preset.getShellInterface()->resolveSamplePath(qsa.sourceFilename, sFound, false, false, true, nullptr);
        if (sFound != qsa.sourceFilename)
            qsa.sourceFilename = sFound;
    }
    // Bringing an analysis up to date doesn't count as an edit, so this comes after all changes.
    zone.audioAsset->setFlag(AudioAsset::kEdited, false);
}

void updateFormantAnalysis(QuasarPreset& preset, int iSource)
{
    const std::lock_guard edit(preset.m_EditMutex);
    bool bAnalyses = false, bFormants = false;
    forEachZone(preset, iSource, [&](QuasarZone const& zone) {
        QuasarAudioLib2::QsaFile const* const pQsa = zone.getQsa();
        if (!pQsa || (zone.audioAsset->getFilename().empty() && !zone.audioAsset->hasFlag(AudioAsset::kNotSaved)))
            return; // nothing was loaded
        bAnalyses = true;
        bFormants |= !pQsa->formantEnvelope.empty() || zone.audioAsset->hasFlag(AudioAsset::kMissing);
    });
    // A source without any loaded analysis keeps its switch as it is.
    if (bAnalyses && !bFormants)
        preset.sources[iSource].FmtAOn = false;
}

bool loadZoneAudioData(QuasarPreset& preset, QuasarZone& zone, int iSource, std::string const& sFound,
                       std::string const& sStored, std::vector<AudioAssetRef>& vWholeFiles,
                       ZoneAudioOptions const& options)
{
    // No path is no failure: the zone is simply left without a file, and the result is true.
    if (sFound.empty()) {
        if (zone.audioAsset)
            zone.setFilename({});
        return true;
    }
    AudioAssetManager* pAssets = preset.getShellInterface()->getAudioAssetManager();
    if (sFound.size() < 5 || !pAssets)
        return false;

    const bool bAnalysis = isAnalysisFilename(sStored);
    AudioAssetRef asset;
    if (bAnalysis)
        asset = pAssets->getQsaAsset(sFound, QsaLoadCallbacks::Standard());
    else if (zone.sampleOffset == 0 && zone.sampleEnd == 0)
        asset = pAssets->getSampleAsset(sFound);
    else if (zone.sampleEnd > zone.sampleOffset) {
        // Offset 1000 and end 5000 ask for 4000 frames. If the segment has only 3500, the end
        // becomes 4500 below. An end at or before the offset gets no asset, and the zone is marked
        // as missing.
        asset = pAssets->getSegmentSampleAsset(
            sFound, vWholeFiles, int(zone.sampleOffset), int(zone.sampleEnd - zone.sampleOffset),
            zone.markers.timeOf(zone.markers.loopStart), zone.markers.timeOf(zone.markers.loopEnd));
        if (asset)
            zone.sampleEnd = zone.sampleOffset + asset->getSample()->numFrames();
    }
    if (!asset) {
        zone.setMissingAudioAsset(sStored, bAnalysis ? kAssetAnalysis : kAssetSample);
        return false;
    }
    zone.setAudioAsset(asset);
    if (bAnalysis)
        UpdateAnalysis(preset, zone, options.m_bOpenPartials);
    else {
        if (options.m_bLoopFromSample)
            zone.setLoopMarkersFromSample();
        if (options.m_bLegacyLoop && preset.isSamplerOn(iSource))
            zone.adjustLoopMarkersForLegacyPreset();
    }
    // The manager may also return an asset that is flagged as missing. The zone keeps it, but the
    // caller hears false.
    return !asset->hasFlag(AudioAsset::kMissing);
}

bool loadQsa(QuasarPreset& preset, QuasarZone& zone, QuasarAudioLib2::FileIO& io, bool bOpenPartials)
{
    AudioAssetManager* pAssets = preset.getShellInterface()->getAudioAssetManager();
    if (!pAssets)
        return false;
    AudioAssetRef asset = pAssets->newAudioAsset(kAssetAnalysis);
    bool bRead = false;
    try {
        bRead = asset->getQsa()->load(io, QsaLoadCallbacks::Standard());
    } catch (std::exception const&) { // a damaged file may ask for any amount of memory
    }
    // Until here only the new asset was touched, so the zone still has its former sound.
    if (!bRead)
        return false;
    asset->getQsa()->tickleMemory();
    zone.setAudioAsset(asset);
    UpdateAnalysis(preset, zone, bOpenPartials);
    return true;
}

std::vector<AudioAssetRef> soundsOf(QuasarPreset const& preset, int iSource)
{
    const std::lock_guard edit(preset.m_EditMutex); // an import may replace the sounds
    std::vector<AudioAssetRef> v;
    // Every zone adds an entry, even one without a sound, because bringBackSounds goes by
    // position.
    forEachZone(preset, iSource, [&](QuasarZone const& zone) { v.push_back(zone.audioAsset); });
    return v;
}

void bringBackSounds(QuasarPreset& preset, int iSource, std::vector<AudioAssetRef> const& vSounds)
{
    const std::lock_guard edit(preset.m_EditMutex);
    size_t i = 0;
    forEachZone(preset, iSource, [&](QuasarZone& zone) {
        // If there are more zones than sounds, the remaining zones keep what they have.
        if (i < vSounds.size())
            zone.setAudioAsset(vSounds[i++]);
    });
}
}
