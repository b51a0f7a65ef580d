// Analyses the regions of an import, and keeps the results in files
#include "analysis/transients/TransientService.h"
#include "dsp/Units.h"
#include "platform/AudioContainer.h"
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarImportManager.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <iterator>

using QuasarAudioLib2::AudioAnalyser;
using QuasarAudioLib2::AudioFile;
using QuasarAudioLib2::Envelope;
using QuasarAudioLib2::QsaFile;

namespace QuasarSharedLib2 {

// Values for AnalysisResults::error. analyseRegions() turns kDiskFull into kImportDiskFull, and
// any other status except 0 into kImportFailed.
static constexpr int kDiskFull = -34, kNotWritten = -36;
static constexpr float kRhythmic = 0.55f; // confidence in a tempo

// kImportAdditiveSpectral is in both of these lists, so it takes partials as well as spectra.
static bool NeedsPartials(TImportAnalysisType e) { return e == kImportAdditive || e == kImportAdditiveSpectral; }
static bool NeedsSpectra(TImportAnalysisType e) { return e == kImportSpectral || e == kImportAdditiveSpectral; }

// Analyses a sample step by step. Most steps only analyse what isn't known from an earlier import.
struct QuasarImportManager::SampleAnalysis
{
    // The braces in analyseRegion() fill the members in this order, up to withFormants. The ones
    // after that use their initialisers.
    QuasarImportManager& importer;
    AnalysisResults& r;
    std::unique_ptr<AudioAnalyser> analyser;
    const std::pair<long, long> range;
    const TImportAnalysisType type;
    const bool withFormants;

    // Refers to the sample that r has when the analysis is created, so r.sample must be set before
    // and not be exchanged until it is done.
    AudioFile const& audio = *r.sample->getSample();
    // The loudness over time. findLoop() fills it, and adjustLoop() uses it again or replaces it.
    Envelope levels = Envelope();
    bool canBeHeld = false; // there is a loop, or a point at which the sound can be held

    // False: cancelled. The results until then are kept.
    bool run()
    {
        const QuasarJobContext context(importer.job, unsigned(numAnalysesForImportMode(type, withFormants)));
        // The order matters: the root key depends on tempo and pitch, and the loop on the pitch
        // and the number of onsets. The first step that returns false ends the run.
        if (!findTempo() || !findPitch() || !findRootKey())
            return false;
        findLoop();
        // Relies on the order of the enumerators. The types behind this one need no more than
        // tempo, pitch, key and loop.
        if (type > kImportAdditiveSpectral)
            return true;
        if (NeedsSpectra(type) && !findSpectra())
            return false;
        // Comes after the spectra, because it prefers to take the loudness from them.
        adjustLoop();
        if (NeedsPartials(type) && !findPartials())
            return false;
        return !withFormants || findFormants();
    }

    bool findTempo()
    {
        if (!known().tempoAnalysed) {
            // own() may put a copy in the place of r.analysis, so the reference is taken from its
            // result. Later calls of known() read that copy.
            QsaFile& qsa = own();
            qsa.tempo = audio.getTempo();
            // A tempo that the file states itself counts as certain, as 4 is far above kRhythmic.
            // Only if the file has none is the tempo estimated.
            qsa.tempoConfidence = 4.0f;
            if (qsa.tempo <= 0.0f)
                qsa.tempo = analyser->getTempo(qsa.tempoConfidence);
            qsa.onsetCount = unsigned(std::distance(analyser->getOnsets().begin(), analyser->getOnsets().end()));
            qsa.tempoAnalysed = true;
        }
        // An uncertain tempo, or one outside 5 to 990, becomes 0 in the result. The analysis keeps
        // the value that was found, and findRootKey() still looks at it.
        r.tempo = isRhythmic() && known().tempo >= 5.0f && known().tempo <= 990.0f ? known().tempo : 0.0f;
        // Only an estimated tempo is unfolded; one that the file states is used as it is.
        if (audio.getTempo() <= 0.0f)
            r.tempo = importer.preset.unfoldTempo(r.tempo);
        return importer.job.step();
    }

    bool findPitch()
    {
        if (!known().pitchAnalysed) {
            bool bPitched;
            int iNote;
            float fCents;
            // Nothing has been stored at this point, so a cancelled analysis leaves the pitch
            // marked as unknown and a later import tries again.
            if (!analyser->analysePitch(bPitched, iNote, fCents))
                return false;
            QsaFile& qsa = own();
            qsa.soundIsPitched = bPitched;
            qsa.additiveAnalysisPitch = iNote;
            qsa.analysisPitchCents = fCents;
            std::vector<float> const& vNotes = analyser->getPitchCurve();
            // The notes are spread evenly over the length of the sound: 100 notes in 2 seconds are
            // 0.02 seconds apart. The lower limit avoids a division by zero when there are none.
            const double dStep = double(analyser->getNumSamples()) / double(analyser->getSampleRate()) /
                                 double(std::max<size_t>(vNotes.size(), 1));
            qsa.pitchOffset.clear();
            qsa.pitchOffset.resize(int(vNotes.size()));
            for (size_t k = 0; k < vNotes.size(); ++k)
                qsa.pitchOffset.insert(float(double(k) * dStep), vNotes[k] - float(iNote));
            // Spectra and partials are computed from this copy and not from pitchOffset.
            qsa.originalPitchOffset = qsa.pitchOffset;
            qsa.pitchAnalysed = true;
        }
        r.pitched = known().soundIsPitched;
        return true;
    }

    bool findRootKey()
    {
        const int iNote = known().additiveAnalysisPitch;
        // An uncertain tempo also counts if the pitch is that of a bass drum
        const bool bTempo = r.tempo > 0.0f || (known().tempo > 0.0f && iNote < 40);
        const bool bAlone = importer.files.size() == 1; // several need keys of their own
        const bool bInTime = bTempo && known().onsetCount > 1 && bAlone;
        // Only a pitched sound that isn't pitch locked may get another key than its own note.
        const int iKey = r.pitched && r.pitchLock == kPitchLockOff
                             ? analyser->findRootKey(iNote, known().analysisPitchCents, bInTime)
                             : iNote;
        // The cents belong to the note that was analysed, and mean nothing for a different key.
        const float fCents = iKey == iNote ? known().analysisPitchCents : 0.0f;
        // Turns the deviation around, with 0.5 as the centre: 0 cents give 0.5, 20 cents give 0.4
        // and -100 cents give 1.
        r.fineTune = std::clamp((fCents + 100.0f) / -200.0f + 1.0f, 0.0f, 1.0f);
        if (r.pitchLock != kPitchLockOff)
            r.rootKey = iKey; // names and files tell the pitch before it was changed
        // Without a pitch lock, the first of these that knows a key wins: the region itself, a
        // file that states its number of beats, the name of the file, and last the analysis. A
        // value of -1 passes the question on to the next.
        if (r.rootKey == -1 && audio.getBeatCount() >= 1.0f)
            r.rootKey = audio.getRootKey();
        if (int iVelocity, iTrailing; r.rootKey == -1)
            r.rootKey = getMidiNoteFromFilename(r.path, iVelocity, iTrailing);
        if (r.rootKey == -1)
            r.rootKey = iKey;
        r.rootKey = std::clamp(r.rootKey, 0, 127);
        return importer.job.step();
    }

    void findLoop()
    {
        // Starts with a new envelope on each call, so that nothing is left of the first channel
        // when the second one is tried.
        const auto hears = [&](int iChannel) {
            levels = Envelope();
            return AudioAnalyser::setEnvShapeFromAudioFile(levels, audio, 64.0f / 44100.0f, false, iChannel,
                                                           unsigned(range.first), unsigned(range.second));
        };
        // The second channel is only used if the first one yields no envelope.
        if (!hears(0) && audio.getNumChannels() > 1)
            hears(1);
        r.peakLevel = levels.getMax(0);
        // The last argument only holds for a pitched sound with fewer than two onsets, so not for
        // a phrase or a rhythm.
        canBeHeld = analyser->analyseLoopMarkers(r.loopMode, levels, r.peakLevel,
                                                 known().soundIsPitched && known().onsetCount < 2);
        r.markers = analyser->getKeyMarkers();
        // Grains at the held point mustn't reach the end
        if (type == kImportGranular && canBeHeld && r.loopMode == kLoopNone) {
            constexpr double kLongestGrain = 0.23;
            // With a region from 0 to 2 s and a loop end at 1.95 s, the point moves to 2 - 0.23 =
            // 1.77 s. In a sound of 0.3 s that would be 0.07 s, so the middle at 0.15 s is taken
            // instead. Start and end of the loop become the same point.
            const double dHalf = 0.5 * (r.markers.m_dRegionStart + r.markers.m_dLoopEnd);
            r.markers.m_dLoopStart = r.markers.m_dLoopEnd =
                std::min(r.markers.m_dLoopEnd, std::max(r.markers.m_dRegionEnd - kLongestGrain, dHalf));
        }
    }

    bool findSpectra()
    {
        // Empty data means that no import has analysed the spectra yet.
        if (known().spectralData->getNumFrames() == 0) {
            const auto pData = importer.assetManager->createNewSpectralData();
            // Gets fresh data, which only goes into the analysis on success. A failure isn't an
            // error of its own: the analysis stays without spectra, and job.step() tells whether
            // the job was cancelled.
            if (spectralAnalyser().analyseSpectral(*pData, known().originalPitchOffset,
                                                   float(known().additiveAnalysisPitch),
                                                   type == kImportAdditiveSpectral))
                own().spectralData = pData;
        }
        return importer.job.step();
    }

    // A file's own loop keeps its length, which may fit the tempo
    void adjustLoop()
    {
        // Also leaves alone sounds that can't be held, and rhythmic ones.
        if (!canBeHeld || isRhythmic() || r.loopMode != kLoopNone)
            return;
        // With spectra at hand the loudness is computed anew from them; otherwise the envelope
        // from findLoop() is still in levels.
        if (known().spectralData->getNumFrames() > 0) {
            levels.clear();
            AudioAnalyser::computeAmpEnvFromSpectralData(levels, *known().spectralData, 1024);
        }
        analyser->adjustLoopMarkers(levels);
        r.markers = analyser->getKeyMarkers();
    }

    bool findPartials()
    {
        if (known().additiveData->numPartials == 0) {
            const auto fNote = float(known().additiveAnalysisPitch);
            // The highest note that the pitch curve reaches, plus a semitone: note 60 with a
            // largest offset of 0.5 gives 61.5. The limit is the highest MIDI note.
            const float fTop = std::min(fNote + known().originalPitchOffset.getMax(0) + 1.0f, 127.0f);
            const auto pData = importer.assetManager->createNewAdditiveData();
            // As with the spectra, a failure leaves the analysis unchanged.
            if (spectralAnalyser().analyseAdditive(
                    *pData,
                    { HzOfNote(fNote), known().soundIsPitched, HzOfNote(fTop), type == kImportAdditiveSpectral },
                    known().originalPitchOffset))
                own().additiveData = pData;
        }
        return importer.job.step();
    }

    bool findFormants()
    {
        // The order of the conditions saves work: formants are only extracted if the analysis has
        // none.
        if (Envelope formants; known().formantEnvelope.empty() && spectralAnalyser().extractFormants(formants)) {
            QsaFile& qsa = own();
            qsa.formantEnvelope = std::move(formants);
            // The inverse filter is made from the envelope and stored along with it, so that the
            // two fit together. An empty envelope gets no filter.
            if (!qsa.formantEnvelope.empty())
                QuasarAudioLib2::computeInverseFilterCompressed(qsa.formantEnvelope, qsa.inverseFilter);
        }
        return importer.job.step();
    }

    // Don't keep the reference across a call of own(), which may exchange r.analysis.
    QsaFile const& known() const { return *r.analysis->getQsa(); }
    QsaFile& own() // a copy if the analysis comes from the cache, where others may be reading it
    {
        // updateImportCache() sets kLoaded when it has stored an analysis, and from then on it
        // counts as shared.
        if (r.analysis->hasFlag(AudioAsset::kLoaded))
            r.analysis = importer.assetManager->copyAudioAsset(r.analysis);
        // Makes updateImportCache() write the analysis; without a change it leaves the file alone.
        r.analysisChanged = true;
        return *r.analysis->getQsa();
    }
    bool isRhythmic() const { return known().tempoConfidence >= kRhythmic; }

    // The analyser at the sample rate that spectra, partials and formants need
    AudioAnalyser& spectralAnalyser()
    {
        if (analyser->getSampleRate() != QuasarAudioLib2::kAnalysisRate) {
            // The new analyser knows nothing of the loop found so far, so the markers are carried
            // over. They are in seconds and hold at any sample rate. References into the old
            // analyser are invalid afterwards.
            const ZoneKeyMarkers markers = analyser->getKeyMarkers();
            analyser =
                std::make_unique<AudioAnalyser>(audio, range, QuasarAudioLib2::kAnalysisRate, true, importer.job);
            analyser->getKeyMarkers() = markers;
        }
        return *analyser;
    }
};

QuasarImportError QuasarImportManager::analyseRegions(int iSource, int iCount)
{
    // The other source has a lower number and was analysed to its end, since an error or a
    // cancelled job would have stopped analyseSources() before this one.
    if (const int iOther = copyFromSource[iSource]; iOther != -1) {
        for (int i = 0; i < iCount; ++i) {
            AnalysisResults& r = results[iSource][size_t(i)] = results[iOther][size_t(i)];
            r.shared = !r.missing;
            // Copying counts as one step for each region, just like analysing, so the progress
            // still adds up.
            job.step();
        }
        return kImportOK;
    }
    for (int i = 0; i < iCount; ++i) {
        const QuasarJobContext context(job, 1); // one step of the job, whatever there is to do
        ImportRegion region;
        // A region that is refused leaves its result untouched, with an empty path.
        if (shouldImportRegion(iSource, i, region)) {
            AnalysisResults& r = results[iSource][size_t(i)];
            analyseRegion(iSource, region, r);
            if (r.error != 0)
                return r.error == kDiskFull ? kImportDiskFull : kImportFailed;
        }
        // analyseRegion() returns nothing when it is cancelled, so this is where it shows.
        if (job.isCancelled())
            return kImportCancelled;
    }
    return kImportOK;
}

void QuasarImportManager::analyseRegion(int iSource, ImportRegion const& region, AnalysisResults& r)
{
    const TImportAnalysisType eType = analysisTypes[iSource];
    const bool bStereo = eType <= kImportAdditiveSpectral;
    // Set before anything can fail, since an empty path means that the region was never looked at.
    r.path = region.path;
    r.rootKey = region.rootKey;
    LoadedRegion loaded = loadRegion(region);
    // Kept beside r.sample, which may be exchanged for a transformed copy. The names of derived
    // files and the one-shot setting come from the original.
    const AudioAssetRef original = loaded.sample;
    r.sample = original;
    r.missing = !original;
    if (r.missing) { // the region still gets a zone
        // The key comes from the region or else from the name of the file, as there is nothing to
        // analyse.
        if (int iVelocity, iTrailing; r.rootKey == -1)
            r.rootKey = getMidiNoteFromFilename(r.path, iVelocity, iTrailing);
        return;
    }

    std::unique_ptr<AudioAnalyser> pAnalyser;
    // Reads r.sample and the range at the time of the call, so calling it after a transformation
    // gives an analyser for the new sample.
    const auto newAnalyser = [&] {
        pAnalyser = std::make_unique<AudioAnalyser>(*r.sample->getSample(), loaded.range, 0.0f, bStereo, job);
    };
    if (pitchLock != kPitchLockOff) { // only sounds with a pitch can be brought to another one
        newAnalyser();
        bool bPitched;
        int iNote;
        float fCents;
        // Only a cancelled job ends here, and analyseRegions() finds that out from the job.
        if (!pAnalyser->analysePitch(bPitched, iNote, fCents))
            return;
        r.pitchLock = bPitched ? pitchLock : kPitchLockOff;
    }

    // An empty suffix means that the sample is used as it is.
    const std::string sTransform = suffixForTransformedFile(r.pitchLock, hasFlag(kImportReverses));
    if (!sTransform.empty()) {
        const std::string sFolder = preset.getShellInterface()->projectDirectory(kProjectFolder19);
        const auto itPlaying = std::find_if(transformedSamples.begin(), transformedSamples.end(), [&](auto const& t) {
            return t.path == r.path && t.pitchLock == r.pitchLock && t.reverse == hasFlag(kImportReverses);
        });
        // Without a project folder no file can be written, so only a copy that the preset plays
        // already will do. It must match in path, pitch lock and direction.
        if (sFolder.empty() && itPlaying == transformedSamples.end()) {
            addIssue("Samples that are reversed or brought to one pitch need a project that has been saved");
            r.error = kNotWritten;
            return;
        }
        // This analyser was made for the untransformed sample, so another one is created below.
        pAnalyser.reset();
        r.sample = sFolder.empty() ? itPlaying->sample
                                   : transformSample(r, original->getDerivedFilename(sFolder, sTransform, "caf", true),
                                                     loaded.range.second);
        if (r.error != 0)
            return;
        const auto lFrames = long(r.sample->getSample()->numFrames());
        if (hasFlag(kImportReverses)) { // the part that was left out at the start is at the end now
            // With 1000 frames, a range that began at 100 now goes from 0 to 900, and a loop from
            // 200 to 600 becomes 400 to 800. Start and end change places, because the sound runs
            // backwards.
            loaded.range = { 0, lFrames - loaded.range.first };
            if (loaded.loop.second > 0)
                loaded.loop = { lFrames - loaded.loop.second, lFrames - loaded.loop.first };
        }
        // A copy that was found in the preset may be shorter than the range.
        loaded.range.second = std::clamp(loaded.range.second, 1l, lFrames);
    }
    if (!pAnalyser)
        newAnalyser();
    // Gives the loop of the region to the analyser, in seconds: frame 22050 at 44100 Hz is 0.5.
    // The limits keep it inside the region, and its end can't lie before its start.
    if (loaded.loop.second > loaded.loop.first) {
        ZoneKeyMarkers& markers = pAnalyser->getKeyMarkers();
        const double dRate = r.sample->getSample()->samplerate();
        markers.m_dLoopStart =
            std::clamp(double(loaded.loop.first) / dRate, markers.m_dRegionStart, markers.m_dRegionEnd);
        markers.m_dLoopEnd = std::clamp(double(loaded.loop.second) / dRate, markers.m_dLoopStart, markers.m_dRegionEnd);
    }

    // Without a folder the name serves to find the analysis in memory
    r.analysis =
        getAnalysisQsa(r.sample,
                       original->getDerivedFilename(
                           cacheEntry.folder, suffixForImportCacheFile(eType, r.rootKey, sTransform), "qsa", true),
                       loaded.range);
    // run() fills in r.rootKey, so the name of the cache file had to be formed before. It holds a
    // key only if that was known without an analysis, and a later import with the same settings
    // arrives at the same name.
    const bool bDone =
        SampleAnalysis{ *this, r, std::move(pAnalyser), loaded.range, eType, formantAnalysis[iSource] }.run();
    if (original->getSample()->isOneShot())
        r.tempo = 0.0f;
    // Also called after a cancelled run, so that the steps that were completed needn't be repeated
    // next time.
    const int iStatus = updateImportCache(r);
    if (!bDone) {
        r.analysis = {};
        return;
    }
    r.error = iStatus;
    // Other types don't need an analysis in the zone; what was found out is in r already.
    if (iStatus == 0 && eType <= kImportAdditiveSpectral)
        assignAnalysisQsa(r, eType, formantAnalysis[iSource]);
    else
        r.analysis = {};
}

// Transformed samples and analyses. Their files get the date of the sample that they are made from, which shows later
// whether it is still the same sample.

static void SetFileTime(std::string const& sPath, int64_t llTime)
{
    // llTime counts seconds on the system clock, while the file system has a clock of its own,
    // hence the conversion below.
    const std::chrono::sys_seconds time{ std::chrono::seconds(llTime) };
    std::error_code error; // on disks that can't keep it, the next import does all the work again
    std::filesystem::last_write_time(sPath, std::chrono::file_clock::from_sys(time), error);
}

std::string QuasarImportManager::suffixForTransformedFile(PitchLockImportMode eMode, bool bReverse)
{
    // The direction comes first: a reversed sample with kPitchLockAll gives "rp", and one that is
    // neither reversed nor locked gives an empty text. The letters are picked by position, so the
    // enumerators from kPitchLockAll on must stay consecutive.
    std::string s = bReverse ? "r" : "";
    if (eMode >= kPitchLockAll && eMode <= kPitchLockOctaveAndFifth)
        s += "po5"[eMode - kPitchLockAll];
    return s;
}

std::string QuasarImportManager::suffixForImportCacheFile(TImportAnalysisType eType, int iRootKey,
                                                          std::string const& sTransform)
{
    // A reversed sample with key 60 and additive spectral analysis gives "r2k3c". The key always
    // takes two hexadecimal digits, and one outside 0 to 127 adds nothing.
    std::string s = sTransform;
    if (eType == kImportAdditiveSpectral)
        s += "2";
    if (iRootKey >= 0 && iRootKey <= 127) {
        constexpr char kHex[] = "0123456789abcdef";
        s += { 'k', kHex[iRootKey >> 4], kHex[iRootKey & 15] };
    }
    return s;
}

// Finds transformed samples that the preset plays already; a sound may have brought them along from another project
void QuasarImportManager::findTransformedSamples()
{
    for (int s = 0; s < kQuasarSources; ++s)
        for (int z = 0; z < preset.numZones[s]; ++z) {
            QuasarZone const* const pZone = findZone(preset, s, z);
            const std::string sPath = preset.getZoneSourceSampleFilename(s, z);
            // Passes over zones that play their sample unchanged, and those whose original isn't
            // among the files of this import. The test for null has to stand first.
            if (!pZone || (pZone->pitchLockMode == kPitchLockOff && !pZone->reverse) ||
                std::find(files.begin(), files.end(), sPath) == files.end())
                continue;
            const AudioAssetRef sample = preset.getZoneSampleAsset(s, z, true);
            if (sample && sample->getSample() && sample->getSample()->numFrames())
                transformedSamples.push_back({ sPath, pZone->pitchLockMode, pZone->reverse, sample });
        }
}

// Writes the first lFrames of the sample, with its pitch locked or reversed, as a file of the project
AudioAssetRef QuasarImportManager::transformSample(AnalysisResults& r, std::string const& sPath, long lFrames)
{
    const AudioAssetRef found = assetManager->getDerivedSampleAsset(r.sample, sPath);
    // The length has to agree because the copy ends where the range ends. With another maximum
    // length, a copy from an earlier import doesn't fit.
    if (found && long(found->getSample()->numFrames()) == lFrames)
        return found;
    AudioFile const& from = *r.sample->getSample();
    const AudioAssetRef asset = assetManager->newAudioAsset(kAssetSample);
    AudioFile& to = *asset->getSample();
    const int iChannels = std::min(from.getNumChannels(), 2);
    // With one channel both pointers are the same, and further channels than two are left out.
    short const* const apChannels[] = { from.getSamples(0), from.getSamples(iChannels - 1) };
    if (!to.assign(apChannels, iChannels, int(lFrames), from.getSampleRate(), 0.575f, false)) {
        r.error = kNotWritten;
        return {};
    }
    to.setGain(from.getGain());
    // The copy may be shorter than the original, so positions behind its end move to the end: with
    // 4000 frames, a loop end at 5000 becomes 4000.
    const auto limited = [=](int i) { return int(std::clamp(long(i), 0l, lFrames)); };
    to.setRegionStartSample(limited(from.getRegionStartSample()));
    to.setRegionEndSample(limited(from.getRegionEndSample()));
    to.setLoopStartSample(limited(from.getLoopStartSample()));
    to.setLoopEndSample(limited(from.getLoopEndSample()));
    if (r.pitchLock != kPitchLockOff)
        to.flattenPitch(60.0f, false, r.pitchLock);
    if (hasFlag(kImportReverses))
        to.reverse(false, true);
    VXFSUtils::createDirectory(VXPathUtils::deleteLastPathComponent(sPath), true);
    // Written before the asset gets its name and flags, so a failure leaves no asset that claims
    // to have a file.
    r.error = to.saveAsFormat(sPath, kAudioFileTypeNative, 0, 0);
    if (r.error != 0)
        return {};
    asset->setFileTime(r.sample->getFileTime());
    SetFileTime(sPath, asset->getFileTime());
    assetManager->setAudioAssetFilename(asset, sPath);
    asset->setFlag(AudioAsset::kAudio, true);
    asset->setFlag(AudioAsset::kLoaded, true);
    return asset;
}

// The analysis of an earlier import, if it was of the same part of the sample; else an empty one
AudioAssetRef QuasarImportManager::getAnalysisQsa(AudioAssetRef const& sample, std::string const& sPath,
                                                  std::pair<long, long> range)
{
    const auto fRate = float(sample->getSample()->samplerate());
    // Computed in float just like the values stored below, so the exact comparison works when the
    // range is the same.
    const float fStart = float(range.first) / fRate, fEnd = float(range.second) / fRate;
    AudioAssetRef asset =
        assetManager->getImportCacheQsaAsset(sample, sPath, QuasarAudioLib2::QsaLoadCallbacks::Standard());
    // Positions 0 and 3 are the start and end of the analysed part. If maxLength has changed, for
    // example, the end differs and the analysis isn't used again.
    if (asset && asset->getQsa()->markers.m_aPositions[0] == fStart && asset->getQsa()->markers.m_aPositions[3] == fEnd)
        return asset;
    asset = assetManager->newAudioAsset(kAssetCachedAnalysis);
    // Only the name is given here; the file is written by updateImportCache() once there are
    // results.
    assetManager->setAudioAssetFilename(asset, sPath);
    asset->getQsa()->sourceFilename = sample->getFilename();
    asset->getQsa()->markers = { { fStart, fStart, fEnd, fEnd } };
    return asset;
}

int QuasarImportManager::updateImportCache(AnalysisResults& r)
{
    if (r.analysisChanged) {
        const std::string sPath = r.analysis->getFilename();
        if (hasFlag(kImportToCache)) {
            VXFSUtils::createDirectory(cacheEntry.folder, true);
            // save() only reports success or failure, so a value left over from an earlier call
            // could be taken for the reason.
            errno = 0;
            if (!r.analysis->getQsa()->save(sPath, {}, nullptr, true, true, true, 0, false, false)) {
                const int iStatus = errno != 0 ? PosixErrorToOSErr() : kNotWritten;
                assetManager->setAudioAssetFilename(r.analysis, {}); // so nobody looks for its file
                return iStatus;
            }
            // Needs the finished file, since writing would set the date anew.
            SetFileTime(sPath, r.sample->getFileTime());
            r.analysis->setFlag(AudioAsset::kOwnsFile, true);
        }
        r.analysis->setFileTime(r.sample->getFileTime());
        r.analysis->forgetAllocSize();
        // From here on others may read this analysis, and own() makes a copy before it changes
        // anything.
        r.analysis->setFlag(AudioAsset::kLoaded, true);
    }
    // Also done without a cache folder and for an analysis that didn't change, but not after a
    // failed save.
    cacheEntry.addAudioAsset(r.analysis);
    return 0;
}

// Gives a zone an analysis of its own, with only the data that its source plays. The data is shared with the cached
// analysis until one of them changes it.
void QuasarImportManager::assignAnalysisQsa(AnalysisResults& r, TImportAnalysisType eType, bool bFormants)
{
    // Holds on to the cached analysis while r.analysis gets the new one.
    const AudioAssetRef cached = r.analysis;
    r.analysis = assetManager->newAudioAsset(kAssetAnalysis);
    QsaFile& qsa = *r.analysis->getQsa();
    // Where the type doesn't need the data, the new analysis passes its own back in. A spectral
    // import thus shares the cached spectra but not the partials.
    qsa.copyFrom(*cached->getQsa(), NeedsPartials(eType) ? cached->getQsa()->additiveData : qsa.additiveData,
                 NeedsSpectra(eType) ? cached->getQsa()->spectralData : qsa.spectralData, bFormants);
}

} // namespace QuasarSharedLib2
