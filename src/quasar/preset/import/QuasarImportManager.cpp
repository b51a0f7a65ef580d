/*
 * Prepares an import and runs its analysing half. The constructor splits round robin groups from
 * the file paths and notes under the preset's edit lock which sources are to be filled and which
 * zones are analysed anew; if no source is to be filled, it collects the zones of morphed sources
 * instead. import() calls the derived class's analyse(), which goes through analyseSources() to
 * analyseForSource() for one source after another. Imports leave their findings in results, with
 * loadRegion() supplying samples and ranges; QuasarTimeAligner takes the same path but fills
 * alignRegions.
 */
#include "quasar/preset/import/QuasarImportManager.h"
#include "analysis/transients/TransientService.h"
#include "dsp/spectral/FloatMatrix.h"
#include "platform/FileRef.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

using QuasarAudioLib2::AudioAnalyser;
using QuasarAudioLib2::AudioFile;

namespace QuasarSharedLib2 {

// The other sources are reset as well, so -1 for iSource, which matches none of them, clears all.
void QuasarImportManager::initImportModesForSource(int iSource, Settings& settings, TImportAnalysisType eType,
                                                   bool bFormants)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        settings.types[s] = s == iSource ? eType : kNoImport;
        settings.formants[s] = s == iSource && bFormants;
    }
}

void QuasarImportManager::initImportModesForSources(QuasarPreset& preset, uint16_t uSources, Settings& settings)
{
    // Clearing first leaves out the sources whose bit isn't set. Bit 0 is source 0, so uSources 5
    // takes sources 0 and 2.
    initImportModesForSource(-1, settings, kNoImport, false);
    for (int s = 0; s < kQuasarSources; ++s)
        if (uSources >> s & 1)
            settings.types[s] = preset.analysisTypeForSource(s, settings.formants[s]);
}

int QuasarImportManager::numAnalysesForImportMode(TImportAnalysisType eType, bool bFormants)
{
    // Has to agree with the calls of job.step() in SampleAnalysis::run(): tempo and root key are
    // two steps, and spectra, partials and formants add one each. Additive spectral with formants
    // therefore has 4 + 1 = 5. The comparison relies on the order of the enumerators.
    return (eType == kImportAdditiveSpectral ? 4 : eType <= kImportSpectral ? 3 : 2) + bFormants;
}

// Where analyses are kept. Without files there will be none, so the host isn't asked for its project
static std::string CacheFolder(QuasarPreset& preset, QuasarImportManager::Settings const& settings)
{
    return settings.files.empty() ? "" : preset.getShellInterface()->projectDirectory(kProjectImportCache);
}

// kImportReanalyses and kImportToCache are worked out here, whatever the settings say: the first
// follows from firstZone, the second from there being a cache folder.
QuasarImportManager::QuasarImportManager(QuasarPreset& presetGiven, QuasarJob const& jobGiven, Settings const& settings)
    : preset(presetGiven), assetManager(presetGiven.getShellInterface()->getAudioAssetManager()), job(jobGiven),
      targetGroup(settings.targetGroup), pitchLock(settings.pitchLock), maxLength(settings.maxLength),
      flags((settings.flags & ~unsigned(kImportReanalyses | kImportToCache)) |
            (settings.firstZone != -1 ? unsigned(kImportReanalyses) : 0u) |
            (CacheFolder(presetGiven, settings).empty() ? 0u : unsigned(kImportToCache))),
      cacheEntry(CacheFolder(presetGiven, settings))
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    for (std::string const& sFile : settings.files) {
        std::string sPath;
        // Both lists grow together, so a file and its round robin group have the same index.
        roundRobinGroups.push_back(getRoundRobinGroupFromPath(sFile, sPath));
        files.push_back(QuasarSystemFeatures::convertFileReference(sPath));
        shell.addToImportHistory(CFileRef(files.back().c_str()));
    }

    // Comes after the loop above because the search only accepts samples whose path is in files.
    if (!files.empty() && shell.projectDirectory(kProjectFolder19).empty())
        findTransformedSamples();

    const QuasarPreset::EditLock lock(preset);
    for (int s = 0; s < kQuasarSources; ++s) {
        analysisTypes[s] = settings.types[s];
        // Types behind kImportAdditiveSpectral drop the formants here, since their analysis ends
        // before it would get to them.
        formantAnalysis[s] = settings.formants[s] && analysisTypes[s] <= kImportAdditiveSpectral;
        copyFromSource[s] = -1;
        if (analysisTypes[s] == kNoImport)
            continue;
        ++numSourcesImported;
        soundNumbers[s] = preset.m_auSounds[s];
        // Goes on after a match, so the earliest one wins: if sources 0, 1 and 2 are alike, source
        // 2 copies from 0 and not from 1. That source is analysed itself and comes first in
        // analyseSources(), so its results are there in time.
        for (int i = s - 1; i >= 0; --i)
            if (analysisTypes[i] == analysisTypes[s] && formantAnalysis[i] == formantAnalysis[s])
                copyFromSource[s] = i;
        // Entry 0 of both lists is the zone at firstZone, not zone 0. With firstZone 2 and five
        // zones there are three entries, for zones 2, 3 and 4.
        if (hasFlag(kImportReanalyses))
            for (size_t z = size_t(std::max(settings.firstZone, 0)); z < preset.sourceZones[s].size(); ++z) {
                targets[s].push_back(preset.sourceZones[s][z]);
                targetRootKeys[s].push_back(preset.sourceZones[s][z]->rootKey);
            }
    }
    // Only runs when no source is to be filled, as for QuasarTimeAligner, whose default settings
    // leave every type at kNoImport. The edit lock is still held here.
    for (int s = 0; s < kQuasarSources && numSourcesImported == 0; ++s)
        readMorphedSource(s);
}

QuasarImportManager::~QuasarImportManager() = default;

void QuasarImportManager::readMorphedSource(int iSource)
{
    SourceSettings const& source = preset.sources[iSource];
    if (!preset.isSourceBeingMorphed(iSource, true))
        return;
    const bool bAnalysis =
        (source.AdOn && source.AdMode == kAdditiveResynthesis) || preset.sourceHasAlignableAudio(iSource);
    // If this stays false, the zones are recorded below all the same, but analyseSources() passes
    // over the source.
    morphed[iSource] = bAnalysis || (source.GrOn && source.GrMode == kGranularGrains);
    numMorphedSources += morphed[iSource];
    for (int z = 0; z < int(preset.sourceZones[iSource].size()); ++z) {
        QuasarZone const& zone = *findZone(preset, iSource, z);
        AlignRegion region;
        // A weak reference, because the zone may be removed while the analysis runs without a
        // lock. It has to be locked and checked before use.
        region.zone = preset.sourceZones[iSource][size_t(z)];
        region.path = bAnalysis ? preset.getQsaSourceFilename(iSource, z) : preset.getZoneAudioFilename(iSource, z);
        region.sampleStart = zone.sampleOffset;
        region.sampleEnd = zone.sampleEnd;
        region.rootKey = zone.rootKey;
        region.markers.times.clear();
        region.loopStart = zone.markers.timeOf(zone.markers.loopStart);
        region.loopEnd = zone.markers.timeOf(zone.markers.loopEnd);
        alignRegions[iSource].push_back(std::move(region));
    }
}

int QuasarImportManager::rootKeyOfZone(int iSource, int iRegion) const
{
    // iRegion counts from the first zone that is analysed anew. A negative index becomes a huge
    // one in the cast and gives -1 too.
    return size_t(iRegion) < targetRootKeys[iSource].size() ? targetRootKeys[iSource][size_t(iRegion)] : -1;
}

QuasarImportError QuasarImportManager::import()
{
    // An import needs at least one file. An alignment needs two morphed sources that play
    // recordings, since one alone has nothing to be aligned with.
    if (!assetManager || (numSourcesImported ? files.empty() : numMorphedSources < 2))
        return kImportFailed;
    const QuasarImportError eError = analyse();
    return job.isCancelled() ? kImportCancelled : eError; // then files weren't read to their end
}

bool QuasarImportManager::hasFoundSounds() const
{
    // After an alignment this is false, because results is only given entries when sources are
    // imported.
    return std::any_of(std::begin(results), std::end(results), [](auto const& v) {
        return std::any_of(v.begin(), v.end(), [](AnalysisResults const& r) { return bool(r.sample); });
    });
}

QuasarImportError QuasarImportManager::analyseSources(int iCount)
{
    // One step for each region of each source: two sources with ten regions make 20. An alignment
    // passes the sum of its zones as iCount and counts as one source. The lower limits keep the
    // number of steps above zero.
    const QuasarJobContext context(job, unsigned(std::max(numSourcesImported, 1) * std::max(iCount, 1)));
    for (int s = 0; s < kQuasarSources; ++s) {
        if (numSourcesImported ? analysisTypes[s] == kNoImport : !morphed[s])
            continue;
        // Must come before the analysis, which writes to the entries by index. A region that is
        // refused keeps its empty entry, so the indices still match.
        if (numSourcesImported)
            results[s].resize(size_t(std::max(iCount, 0)));
        const int iRegions = numSourcesImported ? iCount : int(alignRegions[s].size());
        // The first error ends the whole analysis, and later sources aren't begun.
        if (const QuasarImportError eError = analyseForSource(s, iRegions); eError != kImportOK)
            return eError;
    }
    return kImportOK;
}

// Samples

static AudioFile const* SampleOf(AudioAssetRef const& asset)
{
    AudioFile const* p = asset ? asset->getSample() : nullptr;
    // A sample without frames counts as missing, so that callers can rely on a length of at least
    // 1.
    return p && p->numFrames() ? p : nullptr;
}

// Range and loop of the result count from the start of the returned sample. For a part cut from a
// held file the loop is moved: samples 1000 to 5000 with a loop from 2000 to 4000 give a loop from
// 1000 to 3000. The range stays 0 to 0 in that case, which is widened to the whole part further
// down.
QuasarImportManager::LoadedRegion QuasarImportManager::loadRegion(ImportRegion const& region)
{
    LoadedRegion loaded;
    const auto itHeld = std::find_if(heldSamples.begin(), heldSamples.end(),
                                     [&](AudioAssetRef const& asset) { return asset->getFilename() == region.path; });
    if (itHeld != heldSamples.end()) {
        loaded.sample = assetManager->getSegmentSampleAsset(*itHeld, int(region.samples.first),
                                                            int(region.samples.second - region.samples.first),
                                                            int(region.loop.first), int(region.loop.second));
        if (region.loop.second > region.loop.first) // the asset may be shared with an import that had another loop
            loaded.loop = { region.loop.first - region.samples.first, region.loop.second - region.samples.first };
    } else {
        loaded.sample = assetManager->getSampleAsset(region.path);
        if (AudioFile const* p = SampleOf(loaded.sample)) {
            // Without this flag the bounds in the region are ignored, and the file's own region
            // counts.
            if (hasFlag(kImportUsesLoopRange)) {
                loaded.range = region.samples;
                loaded.loop = region.loop;
            } else
                loaded.range = { p->getRegionStartSample(), p->getRegionEndSample() };
        }
    }
    AudioFile const* const pSample = SampleOf(loaded.sample);
    if (!pSample)
        return {};
    const auto lFrames = long(pSample->numFrames());
    auto& [lFirst, lEnd] = loaded.range;
    // Keeps at least one frame in the range. An end that is not behind the start or lies beyond
    // the sample becomes the end of the sample, so 0 to 0 means all of it.
    lFirst = std::clamp(lFirst, 0l, lFrames - 1);
    if (lEnd <= lFirst || lEnd > lFrames)
        lEnd = lFrames;
    // Rounded to whole frames: 0.5 seconds at 44100 Hz are 22050. A maxLength of 0 gives 0 and
    // thus no limit.
    const long lMost = long(double(maxLength) * pSample->samplerate() + 0.5);
    if (lMost >= 1)
        lEnd = std::min(lEnd, lFirst + lMost);
    return loaded;
}

// Bringing morphed sources in time

QuasarImportError QuasarTimeAligner::analyse()
{
    size_t uZones = 0;
    // Only counts the zones that analyseForSource() will step through, so that the progress comes
    // out even.
    for (int s = 0; s < kQuasarSources; ++s)
        uZones += morphed[s] ? alignRegions[s].size() : 0;
    return analyseSources(int(uZones));
}

QuasarImportError QuasarTimeAligner::analyseForSource(int iSource, int)
{
    for (AlignRegion& region : alignRegions[iSource]) {
        const auto iStart = int(region.sampleStart), iEnd = int(region.sampleEnd);
        const AudioAssetRef asset =
            iStart == 0 && iEnd == 0
                ? assetManager->getSampleAsset(region.path)
                : assetManager->getSegmentSampleAsset(region.path, heldSamples, iStart, iEnd - iStart, region.loopStart,
                                                      region.loopEnd);
        AudioFile const* const pSample = SampleOf(asset);
        // One unreadable sample ends the alignment of all sources.
        if (!pSample)
            return kImportFailed;
        region.duration = pSample->numFrames() / pSample->samplerate();
        region.features = std::make_shared<CFloatMatrix>();
        AudioAnalyser analyser(*pSample, { 0, long(pSample->numFrames()) }, QuasarAudioLib2::kAnalysisRate, false, job);
        // The results go into the region itself, for the alignment that follows. A false from
        // either call is reported as a cancelled job.
        if (!analyser.computeTimeAlignFeatures(*region.features, region.transients) || !job.step())
            return kImportCancelled;
    }
    return kImportOK;
}

} // namespace QuasarSharedLib2
