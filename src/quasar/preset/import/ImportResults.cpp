// Puts the results of an import into the preset. Zones and markers are made aside; the preset's mutexes are held for
// their exchange.
#include "analysis/transients/TransientService.h"
#include "dsp/spectral/FloatMatrix.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarImportManager.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarSharedLib2 {

// 255 markers make 254 equal steps, and the last index is 254. EvenMarkers and alignLoopPoints
// have to agree on this.
static constexpr int kAlignMarkers = 255;

// Runs f on the main thread, where hosts and dialogs have to be called. Presets are deleted there, too, so a preset
// that is still there when f begins stays until f is done.
template <class F> static void OnMainThread(QuasarPreset& preset, F f)
{
    // The shell is looked up now, not when f runs. On another thread f may run long after the
    // caller has returned, so it must not hold references to the caller's locals or to the
    // importer.
    QuasarShellInterface* const pShell = preset.getShellInterface();
    if (IsMainThread())
        return f(*pShell);
    MainQueue::Async([=, pLifeSign = std::weak_ptr<void>(preset.m_pLifeSign)] {
        if (!pLifeSign.expired())
            f(*pShell);
    });
}

// Ends an import, whatever its outcome. Only if applyToPreset has really changed the preset do the
// cache entry, the time alignment and the purge follow. The zones that were replaced are released
// by then, since applyToPreset frees them on return. Issues are reported in each case, also after
// a failure. An importer with numSourcesImported == 0 brings no recordings; it only computes
// markers for morphed sources.
void QuasarImportManager::finalise(QuasarImportError eError)
{
    if (eError == kImportCancelled || job.isCancelled()) {
        // A cancelled alignment switches the option off again. The lambda refers to the preset
        // itself and not to the importer, which may be gone when the main thread gets to it.
        if (numSourcesImported == 0)
            OnMainThread(preset, [&preset = preset](QuasarShellInterface&) {
                preset.setParamInt(kMorTimeAlign, 0, true, kSourceLibrary);
            });
    } else if (eError == kImportOK && applyToPreset()) {
        assetManager->addImportCacheEntry(cacheEntry);
        alignIfAskedTo();
        preset.prepareSpectra();
        assetManager->purgeUnusedAudioAssets(false);
    }
    constexpr int kDiskFull = 2;
    if (eError == kImportDiskFull)
        OnMainThread(preset, [](QuasarShellInterface& shell) {
            if (CHost* const pHost = shell.getHost())
                pHost->Notice(kDiskFull);
        });
    reportIssues();
}

// Whether the source plays recordings of this kind already
static bool Plays(QuasarPreset& preset, int iSource, TImportAnalysisType eType)
{
    // Additive sound counts only in resynthesis mode. The flag for formants is just an output that
    // the call asks for; it plays no part in the answer.
    SourceSettings const& source = preset.sources[iSource];
    bool bFormants;
    return ((source.AdOn && source.AdMode == kAdditiveResynthesis) || source.SpOn || source.GrOn) &&
           preset.analysisTypeForSource(iSource, bFormants) == eType;
}

bool QuasarImportManager::isAwaited()
{
    // A source whose sound number has changed since the import noted it has received another sound
    // meanwhile. Its results are dropped by setting its type to kNoImport, which the later steps
    // test. An importer that only aligns is awaited even if no source is left.
    bool bAny = numSourcesImported == 0;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (preset.m_auSounds[s] != soundNumbers[s])
            analysisTypes[s] = kNoImport;
        bAny |= analysisTypes[s] != kNoImport;
    }
    return bAny;
}

bool QuasarImportManager::applyToPreset()
{
    // Asked twice: here to save the work of preparing zones in vain, and again under the lock,
    // because the sounds may change in between.
    if (!isAwaited())
        return false;
    QuasarShellInterface& shell = *preset.getShellInterface();
    std::vector<std::shared_ptr<KAZone>> avOld[kQuasarSources]; // freed when no mutex is held any more
    for (int s = 0; s < kQuasarSources; ++s)
        if (analysisTypes[s] != kNoImport)
            prepareZones(s);
    // Computed before the lock is taken, as this may take long. The markers wait in alignRegions
    // until they are swapped in.
    if (numSourcesImported == 0) {
        alignWarpMarkers();
        alignLoopPoints();
    }

    if (numSourcesImported > 0) // notes that sound go on while only markers change
        shell.clearNotes();
    {
        const QuasarPreset::FullLock lock(preset);
        // Leaves before broadcasts are suppressed, so there is nothing to restore on this way out.
        if (!isAwaited())
            return false;
        const bool bSuppressed = shell.isValueBroadcastSuppressed();
        shell.setValueBroadcastSuppressed(true); // or the host would be told with the mutexes held
        // Has to be known before the loop, which may itself switch formants on.
        const bool bFirstFormants = std::none_of(std::begin(preset.sources), std::end(preset.sources),
                                                 [](SourceSettings const& source) { return bool(source.FmtAOn); });
        for (int s = 0; s < kQuasarSources; ++s) {
            if (analysisTypes[s] == kNoImport)
                continue;
            if (hasFlag(kImportSwitchesOn)) {
                if (preset.sources[s].Solo)
                    preset.switchBehindSolo(s, true); // the source stays on when the solo ends
                else
                    preset.endSolo();
                preset.setParamInt(kAOn + s, 1, true, kSourceLibrary);
            }
            // Asked before placeZones, after which the source would have the new sound in any
            // case.
            addsToSound[s] = hasFlag(kImportAppends) && hasSound(preset, s);
            placeZones(s, avOld[s]);
            // A source that gets its first sound, or one of another kind than it plays, is set up
            // anew. If recordings are added to one that plays this kind already, its settings stay
            // and at most formants are switched on.
            if (!addsToSound[s] || !Plays(preset, s, analysisTypes[s]))
                preset.initSourceForAnalysisType(analysisTypes[s], formantAnalysis[s], s,
                                                 hasFlag(kImportBoostsSpectral), hasFlag(kImportSwitchesOn));
            else if (formantAnalysis[s])
                preset.setParamInt(kAFmtAOn + s, 1, false, kSourceLibrary);
            if (!addsToSound[s]) {
                // Only a single recording has a tempo to pass on. One with a tempo of 120 is
                // stored as 0.12; two or more give 0.
                const float fTempo = results[s].size() == 1 ? results[s][0].tempo : 0.0f;
                preset.setParamFloat(kASSTempo + s, fTempo / 1000.0f, true, kSourceLibrary);
                if (!hasFlag(kImportKeepsMarkers) && !hasFlag(kImportReanalyses)) // a new recording
                    preset.sources[s].grainsFollowWave = true;
            }
            if (formantAnalysis[s] && bFirstFormants) // morphed formants alone may be far too loud
                preset.setParamInt(kMorAutoGain, 1, true, kSourceLibrary);
        }
        // Runs after all sources have their zones, because it compares loops across sources.
        if (!hasFlag(kImportKeepsMarkers))
            matchMorphedLoops();
        // Swapping makes the change short while the mutexes are held, and leaves the old markers
        // in alignRegions. Regions whose zone has been deleted are skipped.
        for (int s = 0; s < kQuasarSources; ++s)
            for (AlignRegion& region : alignRegions[s])
                if (const auto pZone = std::static_pointer_cast<QuasarZone>(region.zone.lock());
                    pZone && !region.markers.times.empty())
                    std::swap(pZone->markers, region.markers);
        for (int s = 0; s < kQuasarSources; ++s)
            if (analysisTypes[s] != kNoImport || morphed[s])
                preset.equaliseZoneWarpMarkers(s, 0);
        // Puts back the former value rather than false, in case a caller had suppressed broadcasts
        // already.
        shell.setValueBroadcastSuppressed(bSuppressed);
        if (numSourcesImported > 0)
            shell.clearFade();
    }
    OnMainThread(preset, [](QuasarShellInterface& s) {
        s.setSettingDirty(true);
        s.requestParameterListRefresh();
    });
    return true;
}

// Zones

void QuasarImportManager::prepareZones(int iSource)
{
    // Builds the new zones without touching the preset's list. Each result gets one entry at the
    // same index, and placeZones relies on this. An entry stays null if the old zone to be
    // analysed again is gone.
    const bool bAllFour = preset.needsFourMarkers(iSource);
    const auto pNew = [&] { // zones begin as its copies, unless old ones are analysed again
        const QuasarPreset::EditLock lock(preset);
        return std::make_shared<QuasarZone>(preset, iSource);
    }();
    zones[iSource].clear();
    for (size_t i = 0; i < results[iSource].size(); ++i) {
        std::shared_ptr<QuasarZone>& pZone = zones[iSource].emplace_back();
        if (hasFlag(kImportReanalyses)) {
            const auto pOld = i < targets[iSource].size() ? targets[iSource][i].lock() : nullptr;
            if (!pOld)
                continue;
            // The old zone may be edited while it is copied, so the copy is made under the edit
            // mutex.
            const std::lock_guard edit(preset.m_EditMutex);
            pZone = std::make_shared<QuasarZone>(static_cast<QuasarZone const&>(*pOld));
            pZone->forgetPartialWeights();
        } else
            pZone = std::make_shared<QuasarZone>(*pNew);
        AnalysisResults const& r = results[iSource][i];
        // A missing file still gives a zone that knows its path, so its place on the keyboard
        // isn't lost. Types from kImportGranular on use samples, the ones below use analyses; the
        // order of the enumeration matters here and in applyResultsToZone.
        if (r.missing) {
            pZone->setMissingAudioAsset(r.path,
                                        analysisTypes[iSource] >= kImportGranular ? kAssetSample : kAssetAnalysis);
            if (r.rootKey != -1)
                pZone->rootKey = r.rootKey;
        } else if (r.sample)
            applyResultsToZone(iSource, *pZone, r, bAllFour);
    }
}

// The zone isn't in the preset yet, so its fields are written without a lock. Only setAsset takes
// one.
void QuasarImportManager::applyResultsToZone(int iSource, QuasarZone& zone, AnalysisResults const& r,
                                             bool bAllFour) const
{
    zone.rootKey = r.rootKey;
    zone.fineTune = r.fineTune;
    zone.pitched = r.pitched;
    if (!hasFlag(kImportKeepsMarkers)) {
        ZoneKeyMarkers markers = r.markers;
        // Equal start and end mean that the sound is held at one point. For samplers, the loop
        // becomes the whole region instead: held at 1 s in a region from 0 to 3 s, it runs from 0
        // to 3 s.
        if (analysisTypes[iSource] == kImportSampler && markers.m_dLoopStart == markers.m_dLoopEnd) {
            markers.m_dLoopStart = markers.m_dRegionStart; // samplers can't hold a sound at one point
            markers.m_dLoopEnd = markers.m_dRegionEnd;
        }
        zone.markers.set(markers, bAllFour);
    }
    zone.pitchLockMode = r.pitchLock;
    zone.reverse = hasFlag(kImportReverses);
    zone.sourceFilename = zone.pitchLockMode != kPitchLockOff || zone.reverse ? r.path : std::string();
    const auto setAsset = [&](AudioAssetRef const& asset) { // locked, because the zone's name depends on the preset's
        const QuasarPreset::EditLock lock(preset);
        zone.setAudioAsset(asset);
    };
    if (analysisTypes[iSource] >= kImportGranular)
        return setAsset(r.sample);
    // A spectral analysis without partials gets a single one, so that there is at least one to
    // play. Its envelope comes from the zone's warp markers, which therefore have to be set above.
    if (auto& partials = *r.analysis->getQsa()->additiveData;
        analysisTypes[iSource] == kImportSpectral && partials.numPartials == 0) {
        QuasarAudioLib2::Envelope quiet(3);
        zone.envelopeFromWarpMarkers(quiet, 0.15f);
        partials.partialEnvelopes[0] = quiet;
        partials.numPartials = 1;
    }
    setAsset(r.analysis);
    r.analysis->setFlag(AudioAsset::kLoaded, true);
    zone.setQsaNotSavedYet(true);
}

// Makes one group that starts on several turns of a round robin. The list must not be empty,
// because its first turn goes to createNewGroup. Each further turn sets the operator of the start
// before it to "or" and adds its own start. With turns 1 and 3, operator 0 becomes "or" and the
// start for 3 follows, so either turn will do.
std::shared_ptr<KAZoneGroup> QuasarImportManager::newGroupForTurns(int iSource, KAZoneTrigger eTrigger,
                                                                   std::vector<int> const& vTurns) const
{
    const auto pGroup = preset.createNewGroup(iSource, eTrigger, vTurns[0], -1);
    for (size_t i = 1; i < vTurns.size(); ++i) {
        pGroup->setLogicOp(int(i) - 1, kStartOr);
        pGroup->addStart(std::make_shared<KAZoneStartRoundRobin>(preset.roundRobinManagers[iSource], vTurns[i]),
                         kStartAnd);
    }
    return pGroup;
}

// Expects the caller to hold the preset's full lock. Afterwards, entries of zones[iSource] that
// found no place are null.
void QuasarImportManager::placeZones(int iSource, std::vector<std::shared_ptr<KAZone>>& vOld)
{
    auto& vNew = zones[iSource];
    std::vector<std::shared_ptr<KAZone>> vZones;
    std::vector<size_t> vPlaces; // indices of the new zones
    if (hasFlag(kImportReanalyses)) {
        vZones = preset.sourceZones[iSource];
        for (size_t i = 0; i < vNew.size(); ++i) {
            // Zones may have been added, removed or moved since the analysis began, so the old
            // zone is looked up by pointer and not by its former index.
            const auto pTarget = i < targets[iSource].size() ? targets[iSource][i].lock() : nullptr;
            const auto it = vNew[i] ? std::find(vZones.begin(), vZones.end(), pTarget) : vZones.end();
            // Without a match this is the size of the list, which is no valid index; the entry is
            // reset below, so the last loop passes over it.
            vPlaces.push_back(size_t(it - vZones.begin()));
            if (it != vZones.end())
                *it = vNew[i];
            else
                vNew[i].reset(); // it was removed meanwhile
        }
    } else {
        if (hasFlag(kImportAppends))
            vZones = preset.sourceZones[iSource];
        else
            preset.clearGroups(iSource);
        for (auto const& pZone : vNew) {
            // Appending two zones to three gives them the places 3 and 4. When the old ones are
            // replaced, places begin at 0.
            vPlaces.push_back(vZones.size());
            vZones.push_back(pZone);
        }
    }
    applyResultsToSource(iSource);
    if (!hasFlag(kImportReanalyses) && !hasFlag(kImportAppends))
        preset.currentZones[iSource] = 0;
    // Carries the new list into replaceZones. The caller counts on finding the former zones in
    // vOld, so that they are freed outside the lock.
    vOld = std::move(vZones);
    preset.replaceZones(iSource, vOld);

    // Comes after replaceZones, because the file names and the other markers are asked for by
    // index in the preset's new list.
    for (size_t i = 0; i < vNew.size(); ++i) {
        AnalysisResults const& r = results[iSource][i];
        if (!vNew[i] || r.missing)
            continue;
        const int z = int(vPlaces[i]);
        if (!r.shared && vNew[i]->getQsa())
            vNew[i]->setFilename(preset.importedQSAFilename(iSource, z, vNew[i]->getQsa()->sourceFilename));
        if (!hasFlag(kImportKeepsMarkers))
            preset.computeOtherWarpMarkers(iSource, z, true);
    }
}

// Morphed recordings move from marker to marker together. If one of them is held at one point and another one loops as
// a whole, they would run at double speed and stand still in turns. So the held ones then loop as a whole, too.
void QuasarImportManager::matchMorphedLoops()
{
    // Collects the held zones first and changes them only when all sources have been seen. One bit
    // per source tells where held and whole loops occur.
    std::vector<ZoneMarkers*> vHeld;
    unsigned uHeld = 0, uWhole = 0; // sources
    for (int s = 0; s < kQuasarSources; ++s) {
        // Sources are compared if they agree on being in morph mode or not. A source that is on
        // but has no imported partner of its own mode is left alone.
        const auto isPartner = [&](int i) {
            return analysisTypes[i] != kNoImport && preset.isSourceInMorphMode(i) == preset.isSourceInMorphMode(s);
        };
        if (!preset.sources[s].On || !(isPartner(0) || isPartner(1) || isPartner(2) || isPartner(3)))
            continue;
        forEachZone(preset, s, [&](QuasarZone& zone) {
            if (!zone.getSample() && !zone.getQsa())
                return;
            constexpr double kNear = 0.06; // seconds: as far as earlier versions moved the end of a file's loop
            // A zone has two sets of markers; the flag tells which of them is the one for
            // morphing.
            ZoneMarkers& markers = zone.morphMarkersCurrent ? zone.markers : zone.otherMarkers;
            const double dFrom = markers.timeOf(markers.loopStart), dTo = markers.timeOf(markers.loopEnd);
            if (dFrom == dTo && markers.times.getNumPoints() == 4) { // more markers are the user's own
                vHeld.push_back(&markers);
                // In a recording from 0 to 2 s, a loop from 0.05 to 1.95 s counts as whole, since
                // both ends are within 0.06 s. One that begins at 0.1 s doesn't.
                uHeld |= 1u << s;
            } else if (dFrom <= markers.times.minX() + kNear && dTo >= markers.times.maxX() - kNear)
                uWhole |= 1u << s;
        });
    }
    // There must be a whole loop, and two sources must be involved. Held zones in source 0 and
    // whole ones in source 2 give the bits 101, a count of 2. Held and whole zones in the same
    // source alone give 1 and change nothing.
    if (!uWhole || std::popcount(uHeld | uWhole) < 2)
        return;
    for (ZoneMarkers* const p : vHeld) {
        const double dStart = p->times.minX(), dEnd = p->times.maxX();
        // Still four markers, but the loop from marker 1 to 2 now spans everything between start
        // and end.
        p->set({ dStart, dStart, dEnd, dEnd }, 1, 2);
    }
}

// Bringing morphed sources in time

void QuasarImportManager::alignIfAskedTo()
{
    // The aligner is finalised like an import and may come back here. The first test keeps an
    // importer that only aligns from starting another one.
    if (numSourcesImported == 0 || !preset.MorTimeAlign || preset.refreshTimeAlignStatus() != 0)
        return;
    // Declared before the aligner, which holds a plain pointer to it and so has to be destroyed
    // first.
    std::unique_ptr<QuasarProgressBar> pBar;
    if (VXProgressIndicatorManager* p = preset.getShellInterface()->getProgressIndicatorManager())
        pBar = std::make_unique<QuasarProgressBar>(*p, job.m_pBar ? job.m_pBar->drawer() : nullptr,
                                                   p->newProgressIndicator("Computing time alignment", 0.1f, 1));
    QuasarTimeAligner aligner(preset, { job.m_pWorker, pBar.get() });
    aligner.finalise(aligner.import());
}

// The first marker is at 0 and the last exactly at dLength. A length of 2.54 s puts them 0.01 s
// apart.
static ZoneMarkers EvenMarkers(double dLength)
{
    ZoneMarkers markers;
    markers.times.clear();
    markers.times.resize(kAlignMarkers);
    for (int k = 0; k < kAlignMarkers; ++k)
        markers.times.insertEvenIfExists(double(k) / double(kAlignMarkers - 1) * dLength);
    return markers;
}

void QuasarImportManager::alignWarpMarkers()
{
    // Morphed sources are aligned in a chain, each to the morphed one before it, whose markers are
    // final by then. With sources 0, 2 and 3 morphed, 2 follows 0 and 3 follows 2. The first one
    // keeps its even markers and so sets the pace.
    std::vector<AlignRegion>* pBefore = nullptr;
    for (int s = 0; s < kQuasarSources; ++s) {
        for (AlignRegion& region : alignRegions[s]) {
            region.markers = EvenMarkers(morphed[s] ? region.duration : 1.0);
            if (!morphed[s] || !pBefore || pBefore->empty())
                continue;
            // Of the source before, the zone whose root key is nearest
            const auto itPartner =
                std::min_element(pBefore->begin(), pBefore->end(), [&](auto const& a, auto const& b) {
                    // On a tie the earlier region wins: if the source before has root keys 48 and
                    // 60 in this order, a region at 54 goes with 48.
                    return std::abs(a.rootKey - region.rootKey) < std::abs(b.rootKey - region.rootKey);
                });
            QuasarAudioLib2::AudioAnalyser::timeAlignWarpMarkers(
                *itPartner->features, *itPartner->transients, itPartner->markers.times, itPartner->duration,
                *region.features, *region.transients, region.markers.times, region.duration);
        }
        // Set after the loop over the regions, so that a source is not aligned to itself.
        if (morphed[s])
            pBefore = &alignRegions[s];
    }
}

// All zones loop between the same two markers: the outermost ones if a zone loops as a whole, else those of the zone
// whose loop is nearest to the mean of all
void QuasarImportManager::alignLoopPoints()
{
    // Regions without a duration are left out, because positions are divided by it. They still
    // receive the common indices at the end.
    std::vector<AlignRegion*> vRegions;
    for (auto& vOfSource : alignRegions)
        for (AlignRegion& region : vOfSource)
            if (region.duration > 0.0)
                vRegions.push_back(&region);
    if (vRegions.empty())
        return;
    const auto start = [](AlignRegion const* p) { return p->loopStart / p->duration; };
    const auto end = [](AlignRegion const* p) { return p->loopEnd / p->duration; };
    double dStart = 0.0, dEnd = 0.0;
    for (AlignRegion const* p : vRegions) {
        dStart += start(p) / double(vRegions.size());
        dEnd += end(p) / double(vRegions.size());
    }
    // The outermost markers are used if some region loops from its first 5 % to its last 5 %.
    int iStart = 0, iEnd = kAlignMarkers - 1;
    if (std::none_of(vRegions.begin(), vRegions.end(),
                     [&](AlignRegion const* p) { return start(p) < 0.05 && end(p) > 0.95; })) {
        const auto distance = [&](AlignRegion const* p) {
            return std::abs(start(p) - dStart) + std::abs(end(p) - dEnd);
        };
        // An existing loop is taken rather than the mean itself. Of loops at 0.2 to 0.6, 0.3 to
        // 0.7 and 0.4 to 0.9, the means are 0.3 and about 0.73, so the second one wins.
        AlignRegion const& best = **std::min_element(
            vRegions.begin(), vRegions.end(), [&](auto const* a, auto const* b) { return distance(a) < distance(b); });
        findBestLoopIndices(best.markers.times, start(&best), end(&best), iStart, iEnd);
    }
    for (auto& vOfSource : alignRegions)
        for (AlignRegion& region : vOfSource) {
            // After the alignment, markers with the same index belong together, so one pair of
            // indices serves regions of different durations.
            region.markers.loopStart = iStart;
            region.markers.loopEnd = iEnd;
        }
}

// dStart and dEnd are fractions of the last marker's time. If both are nearest to the same marker,
// the loop is widened to one step: 100 and 100 become 100 and 101, while 254 and 254 become 253
// and 254 because there is no marker behind. With a single marker both stay 0.
void QuasarImportManager::findBestLoopIndices(WarpPoints const& times, double dStart, double dEnd, int& iStart,
                                              int& iEnd)
{
    const int iLast = std::max(times.getNumPoints() - 1, 0);
    iStart = std::max(times.findNearest(dStart * times.maxX()), 0);
    iEnd = std::max(times.findNearest(dEnd * times.maxX()), 0);
    if (iStart == iEnd) {
        iEnd = std::min(iStart + 1, iLast);
        iStart = std::min(iStart, std::max(iEnd - 1, 0));
    }
}

// Messages for the user

void QuasarImportManager::reportIssues()
{
    if (issues.empty())
        return;
    // Counted in bytes, without the line breaks and the full stop around the issue. The first
    // issue that doesn't fit ends the list, even if a later one would.
    constexpr size_t kMost = 2045;
    std::string sReport = "The following issues were detected during import:\n";
    for (std::string const& sIssue : issues) {
        if (sReport.size() + sIssue.size() >= kMost) {
            sReport += "\n...\n";
            break;
        }
        sReport += "\n" + sIssue + ".\n";
    }
    // The report is copied into the lambda, since this function may have returned before the alert
    // is shown.
    OnMainThread(preset, [sReport](QuasarShellInterface& shell) { shell.showAlert(sReport.c_str(), false); });
}

} // namespace QuasarSharedLib2
