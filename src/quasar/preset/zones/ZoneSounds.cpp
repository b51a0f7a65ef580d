// The sounds of zones: their files, how long they are, and the sample behind an analysis. For editors and imports
#include "platform/Paths.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioAnalyser.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <cmath>

using QuasarAudioLib2::AudioFile;
using QuasarAudioLib2::QsaFile;

namespace QuasarSharedLib2 {

// Which sound a zone has

void QuasarPreset::setAudioAsset(int iSource, int iZone, AudioAssetRef asset)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone)) {
        pZone->setAudioAsset(std::move(asset));
        // Weights kept from the former sound don't fit the new one, so they are dropped under the
        // same lock.
        pZone->forgetPartialWeights();
    }
}

void QuasarPreset::setMissingAudioAsset(int iSource, int iZone, std::string const& sPath, AudioAssetType eType)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->setMissingAudioAsset(sPath, eType);
}

void QuasarPreset::setZoneAudioAssetFlag(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->setQsaNotSavedYet(true);
}

void QuasarPreset::setZoneFilename(int iSource, int iZone, std::string const& sPath)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->setFilename(sPath);
}

void QuasarPreset::setZoneTransform(int iSource, int iZone, std::string const& sPath, PitchLockImportMode eMode,
                                    bool bReverse)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone)) {
        // The path is kept only for a sound that was pitch locked or reversed, where the zone's
        // own file is no longer the original. getZoneSourceSampleFilename tests the same condition
        // before it reads the path, so the two have to change together.
        pZone->sourceFilename = eMode != kPitchLockOff || bReverse ? sPath : std::string();
        pZone->pitchLockMode = eMode;
        pZone->reverse = bReverse;
    }
}

// Names

std::string QuasarPreset::getZoneAudioFilename(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    // Returned by value, so the name stays usable once the lock is released.
    return pZone && pZone->audioAsset ? pZone->audioAsset->getFilename() : std::string();
}

std::string QuasarPreset::getZoneNameForAudioAsset(AudioAssetRef asset)
{
    if (!asset)
        return {};
    QsaFile const* pQsa = asset->getQsa();
    // Sounds made in the editor carry this marker in place of a path, so it is answered before any
    // file name is taken apart.
    if (pQsa && pQsa->sourceFilename == kEditorData)
        return kEditorData;
    const std::string sPath = asset->getFilename();
    // Folder and extension go: "/sounds/Pad.wav" becomes "Pad". Names of analysis files hold more
    // than the zone's name, so these are taken apart further below.
    std::string sName = VXPathUtils::deleteFilenameExtension(VXPathUtils::lastPathComponent(sPath));
    if (isAnalysisFilename(sPath)) {
        QuasarSystemFeatures const* pSystem = getShellInterface()->getSystemFeatures();
        sName = extractZoneNameFromQsaFilename(sName, pSystem && pSystem->isInLegacyLocation(sPath, kContentAny));
    }
    // The analysis can help out only if the file gave no name, and without an analysis the empty
    // name is the answer.
    if (!sName.empty() || !pQsa)
        return sName;
    // A source without a slash is a plain name and is used as it stands; a path is reduced to its
    // name.
    return pQsa->sourceFilename.find('/') == std::string::npos ? pQsa->sourceFilename
                                                               : VXPathUtils::nameFromPath(pQsa->sourceFilename);
}

std::string QuasarPreset::importedQSAFilename(int iSource, int iZone, std::string const& sPath)
{
    // Puts the analysis next to the sample, under a name built from the preset, the sample, the
    // source and the zone. It only composes the path and creates nothing.
    return VXPathUtils::addPathComponent(VXPathUtils::deleteLastPathComponent(sPath),
                                         constructQsaFilename(QuasarSaveManager::fileNameFrom(Name),
                                                              VXPathUtils::nameFromPath(sPath), {}, iSource, iZone));
}

// Empty also for a sound that was edited and no longer matches the file
std::string QuasarPreset::getQsaSourceFilename(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    QsaFile const* pQsa = qsaOf(iSource, iZone);
    // sourceFilename may also hold a mere name, so only text with a slash counts as a file.
    const bool bFile = pQsa && !pQsa->sourceDetached && pQsa->sourceFilename.find('/') != std::string::npos;
    return bFile ? pQsa->sourceFilename : std::string();
}

void QuasarPreset::setQsaSourceFilename(int iSource, int iZone, std::string const& sName)
{
    const std::lock_guard edit(m_EditMutex);
    if (QsaFile* pQsa = qsaOf(iSource, iZone))
        pQsa->sourceFilename = sName;
}

static bool HasExtension(std::string const& sPath, QuasarSystemFeatures const* pSystem,
                         std::vector<std::string> QuasarSystemFeatures::*pExtensions)
{
    // The member pointer selects the list of extensions, so one helper serves both callers.
    // Without system features the answer is false.
    return pSystem &&
           VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath), pSystem->*pExtensions, false);
}

static std::string ResolveSample(QuasarPreset& preset, std::string const& sPath)
{
    // An empty path stays empty without asking the shell, so callers can pass on a search that
    // found nothing.
    std::string sResolved;
    if (!sPath.empty())
        preset.getShellInterface()->resolveSamplePath(sPath, sResolved, false, false, false, nullptr);
    return sResolved;
}

std::string QuasarPreset::getZoneSourceSampleFilename(int iSource, int iZone)
{
    std::string sPath;
    {
        const std::lock_guard edit(m_EditMutex);
        QuasarZone const* pZone = findZone(*this, iSource, iZone);
        if (!pZone)
            return {};
        // For a transformed sound the remembered original comes before the zone's own sample,
        // which already has the transformation in it.
        if (pZone->pitchLockMode != kPitchLockOff || pZone->reverse)
            sPath = pZone->sourceFilename;
        else if (pZone->getSample())
            sPath = pZone->audioAsset->getFilename();
        else {
            // This locks m_EditMutex a second time on the same thread, so the mutex has to be
            // recursive. The same holds for other nested calls in this code.
            sPath = getQsaSourceFilename(iSource, iZone);
            if (!QuasarSystemFeatures::doesPathExist(sPath, true))
                sPath.clear();
        }
        QuasarSystemFeatures const* pSystem = getShellInterface()->getSystemFeatures();
        std::string const& sFile = sources[iSource].File;
        if (sPath.empty() && !HasExtension(sFile, pSystem, &QuasarSystemFeatures::m_audioFileExtensions))
            sPath = sFile;
    }
    // Resolved after the block above has released its lock; sPath is a copy, so later edits can't
    // change it.
    return ResolveSample(*this, sPath);
}

// The zone's sample, or the one that its analysis was made from

AudioAssetRef QuasarPreset::getZoneSampleAsset(int iSource, int iZone, bool bNoSearch)
{
    std::string sPath;
    {
        const std::lock_guard edit(m_EditMutex);
        QuasarZone const* pZone = findZone(*this, iSource, iZone);
        if (!pZone)
            return {};
        if (pZone->getSample())
            return pZone->audioAsset;
        // A zone with neither sample nor analysis has nothing to trace back, so the source's file
        // isn't tried for it.
        if (!pZone->getQsa())
            return {};
        // The file named by the analysis comes first here, ahead of the one remembered for a
        // transformation. With bNoSearch it is the only candidate, and if it doesn't exist the
        // path stays empty.
        sPath = getQsaSourceFilename(iSource, iZone);
        if (!QuasarSystemFeatures::doesPathExist(sPath, true))
            sPath.clear();
        if (!bNoSearch && sPath.empty() && (pZone->pitchLockMode != kPitchLockOff || pZone->reverse))
            sPath = pZone->sourceFilename;
        std::string const& sFile = sources[iSource].File;
        if (!bNoSearch && sPath.empty() &&
            !HasExtension(sFile, getShellInterface()->getSystemFeatures(),
                          &QuasarSystemFeatures::m_corvexFileExtensions))
            sPath = sFile;
    }
    // Asked outside the block, so this method doesn't hold m_EditMutex while the manager fetches
    // the sample.
    AudioAssetManager* pAssets = getShellInterface()->getAudioAssetManager();
    return pAssets ? pAssets->getSampleAsset(ResolveSample(*this, sPath)) : AudioAssetRef();
}

// Null when there is nothing to be heard
static AudioFile const* SampleOf(AudioAssetRef const& asset)
{
    AudioFile const* p = asset && !asset->hasFlag(AudioAsset::kMissing) ? asset->getSample() : nullptr;
    // A sample without frames counts as none, which spares callers a check for length 0. The
    // pointer belongs to the asset, so callers keep the asset in a local variable as long as they
    // use it.
    return p && p->numFrames() ? p : nullptr;
}

float QuasarPreset::getZoneSampleRate(int iSource, int iZone)
{
    const AudioAssetRef asset = getZoneSampleAsset(iSource, iZone, false);
    AudioFile const* p = SampleOf(asset);
    return p ? p->getSampleRate() : 0.0f;
}

bool QuasarPreset::getZoneSampleDetails(int iSource, int iZone, std::string& sPath, std::vector<long long>& vPositions)
{
    // Cleared first, so that after a false answer no results of an earlier call are left.
    sPath.clear();
    vPositions.clear();
    const AudioAssetRef asset = getZoneSampleAsset(iSource, iZone, false);
    AudioFile const* p = SampleOf(asset);
    if (!p)
        return false;
    sPath = asset->getFilename();
    // Held during the analysis too: a second caller who wants the same file waits and then finds
    // the finished list.
    const std::lock_guard lock(m_OnsetMutex);
    // One file is remembered, recognised by path, file time and length, so a file that was
    // rewritten is analysed again. Asking for two files in turn analyses each time.
    if (m_Onsets.m_sFile != sPath || m_Onsets.m_llFileTime != asset->getFileTime() ||
        m_Onsets.m_uFrames != p->numFrames()) {
        QuasarAudioLib2::AudioAnalyser analyser(*p, { 0, long(p->numFrames()) }, 0.0f, false, {});
        std::vector<float> vSeconds;
        std::vector<int64_t> vFrames;
        analyser.getOnsetsLists(vSeconds, vFrames);
        m_Onsets = { sPath, asset->getFileTime(), p->numFrames(), { vFrames.begin(), vFrames.end() } };
    }
    vPositions = m_Onsets.m_vFrames;
    return true;
}

bool QuasarPreset::getZoneSamplePositions(int iSource, int iZone, long& lStart, long& lEnd, long& lFrames)
{
    // A zone with a sample but no markers still answers true, with start and end left at 0.
    lStart = lEnd = lFrames = 0;
    const AudioAssetRef asset = getZoneSampleAsset(iSource, iZone, false);
    AudioFile const* p = SampleOf(asset);
    if (!p)
        return false;
    const std::lock_guard edit(m_EditMutex);
    if (WarpPoints const* pMarkers = getZoneWarpMarkers(iSource, iZone)) {
        // Markers are in seconds, the answers in frames: 0.5 seconds at 44100 per second is frame
        // 22050. Fractions are cut off.
        lStart = long(pMarkers->minX() * p->samplerate());
        lEnd = long(pMarkers->maxX() * p->samplerate());
    }
    lFrames = long(p->numFrames());
    return true;
}

bool QuasarPreset::setZoneSamplePositions(int iSource, int iZone, long lStart, long lEnd)
{
    // The rate also tells whether there is a sample: 0 means none, and then nothing is trimmed and
    // the answer is false. Otherwise frames are turned back into seconds, so 22050 at 44100 gives
    // 0.5.
    const double dRate = double(getZoneSampleRate(iSource, iZone));
    if (dRate > 0.0)
        trimZone(iSource, iZone, double(lStart) / dRate, double(lEnd) / dRate);
    return dRate > 0.0;
}

// Tempo detection folds its results into one octave, so a loop of 150 counts as 75, and would play twice as fast in a
// song of 150. The tempo is moved to the octave of the song's tempo if it comes near that there, or if the loop would
// otherwise play more than 1.5 times as fast, or at less than two thirds.
float QuasarPreset::unfoldTempo(float fCounted)
{
    constexpr float kNear = 0.125f, kFar = 0.6f; // octaves
    const float fSong = getShellInterface()->getBPM();
    // Written as a negated test so that NaN, too, returns the count unchanged, before the
    // logarithm could see it.
    if (!(fCounted > 0.0f && fSong > 0.0f))
        return fCounted;
    const float fWay = std::log2(fSong / fCounted), fOctaves = std::round(fWay);
    // In a song of 150, a count of 75 is exactly one octave away and becomes 150. A count of 100
    // is 0.585 octaves away, neither near a whole octave nor beyond kFar, and stays. A count of 90
    // is 0.737 away and becomes 180.
    const bool bMeant = std::abs(fWay - fOctaves) <= kNear || std::abs(fWay) > kFar;
    return bMeant ? std::ldexp(fCounted, int(fOctaves)) : fCounted;
}

// Beats per minute. Without any hint, the first zone is taken to last a power of two of beats.
float QuasarPreset::inferSampleTempo(int iSource)
{
    // Looked up before the lock below is taken, and kept here because pSample points into it.
    const AudioAssetRef sample = getZoneSampleAsset(iSource, 0, false);
    AudioFile const* pSample = SampleOf(sample);
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, iSource, 0);
    if (!pZone)
        return 0.0f;
    if (pZone->audioAsset && !pZone->audioAsset->hasFlag(AudioAsset::kMissing)) {
        QsaFile const* pQsa = pZone->getQsa();
        const float fGiven = pSample ? pSample->getTempo() : 0.0f;
        // The tempo of the analysis goes before that of the sample, and 0 means unknown. It is
        // unfolded only if the sample itself states no tempo.
        if (const float fTempo = pQsa ? pQsa->tempo : fGiven; fTempo != 0.0f)
            return fGiven > 0.0f ? fTempo : unfoldTempo(fTempo);
    }
    WarpPoints const* pMarkers = getZoneWarpMarkers(iSource, 0);
    const float fSeconds = float(pMarkers->maxX() - pMarkers->minX());
    // Also turns away NaN. Very short or empty ranges would give absurd tempos.
    if (!(fSeconds > 0.1f))
        return 0.0f;
    // Starts from 32 beats and moves by octaves: 2 seconds give 960, then 480, 240 and 120, which
    // is four beats.
    float fTempo = 32.0f * 60.0f / fSeconds;
    while (fTempo < 70.0f)
        fTempo *= 2.0f;
    // The upper limit is a little more than twice the lower one, so halving can't bring the tempo
    // back below 70.
    while (fTempo > 140.5f)
        fTempo *= 0.5f;
    return unfoldTempo(fTempo);
}

// Lengths, in seconds

float spectralDuration(QuasarAudioLib2::ZoneSpectralData const& data)
{
    // In the current format each frame advances by half of kSpectralBins samples at kAnalysisRate.
    // Legacy data takes the spacing from its first two frames if their times ascend.
    const int iFrames = data.getNumFrames();
    if (!data.legacyMode)
        return float(iFrames) * (0.5f * float(QuasarAudioLib2::kSpectralBins) / QuasarAudioLib2::kAnalysisRate);
    Envelope const& frames = data.legacyFrames;
    if (iFrames > 1 && frames.getX(1) > frames.getX(0))
        return float(iFrames) * (frames.getX(1) - frames.getX(0));
    // Without usable times the step follows from the size of a frame: 1539 values per channel are
    // 513 groups of three, so 2 * 513 - 2 = 1024, and a frame lasts 256 / kAnalysisRate seconds.
    const int iValues = frames.getNumValuesPerPoint() / data.getNumChannels();
    return iValues < 1 ? 0.0f : float(iFrames) * float(2 * (iValues / 3) - 2) / (4.0f * QuasarAudioLib2::kAnalysisRate);
}

float QuasarPreset::getSoundDuration(int iSource, int iZone)
{
    // Has to match kNewSound in ZoneMarkers.cpp, so that the markers of a new zone end where its
    // sound does.
    constexpr float kNewSound = 1.5f;
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    // A sample's length is exact and wins. An analysis lasts as long as the longer of its additive
    // and spectral parts.
    if (AudioFile const* pSample = pZone ? pZone->getSample() : nullptr)
        return float(pSample->numFrames() / pSample->samplerate());
    float f = 0.0f;
    if (QsaFile const* pQsa = qsaOf(iSource, iZone))
        f = std::max(getZoneAdditiveDuration(iSource, iZone), spectralDuration(*pQsa->spectralData));
    return f > 0.0f ? f : kNewSound;
}

double QuasarPreset::getZoneLength(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    WarpPoints const* pMarkers = getZoneWarpMarkers(iSource, iZone);
    return pMarkers ? pMarkers->maxX() - pMarkers->minX() : 0.0;
}

void QuasarPreset::trimZone(int iSource, int iZone, double dStart, double dEnd)
{
    const EditLock lock(*this);
    WarpPoints* pMarkers = getZoneWarpMarkers(iSource, iZone);
    if (!pMarkers || pMarkers->empty())
        return;
    // The end is limited to the sound first and the start to that end, so the range can't be
    // reversed. In a sound of 2 seconds, 1 to 3 becomes 1 to 2, and markers at 0, 0.5, 1.5, 2
    // become 1, 1, 1.5, 2.
    dEnd = std::min(dEnd, double(getSoundDuration(iSource, iZone)));
    dStart = std::min(dStart, dEnd);
    pMarkers->clampPointsX(dStart, dEnd);
    // Clamping only pulls markers inwards. When the new range is wider than the old one, the outer
    // two have to be moved out to it.
    pMarkers->setX(0, dStart);
    pMarkers->setX(pMarkers->getNumPoints() - 1, dEnd);
}

float QuasarPreset::getSourcePitchOffset(int iSource)
{
    const std::lock_guard edit(m_EditMutex);
    // The spread is measured within each zone, not across them: a curve from -1 to 2 counts as 3,
    // a flat one at 5 as 0.
    float fWidest = 0.0f;
    forEachZone(*this, iSource, [&](QuasarZone& zone) {
        if (QsaFile const* pQsa = zone.getQsa())
            fWidest = std::max(fWidest, pQsa->pitchOffset.getMax(0) - pQsa->pitchOffset.getMin(0));
    });
    return fWidest;
}

// Questions about the sounds of a source

template <class F> static bool AnyZone(QuasarPreset& preset, int iSource, F&& f)
{
    // f runs with the lock held and sees zones only until one fits. A source without zones answers
    // false.
    const std::lock_guard edit(preset.m_EditMutex);
    auto const& vZones = preset.sourceZones[iSource];
    return std::any_of(vZones.begin(), vZones.end(),
                       [&](auto const& pZone) { return f(static_cast<QuasarZone const&>(*pZone)); });
}

bool QuasarPreset::hasSpectralData(int iSource)
{
    return AnyZone(*this, iSource, [](QuasarZone const& zone) {
        QsaFile const* pQsa = zone.getQsa();
        return pQsa && pQsa->spectralData->getNumFrames() > 0;
    });
}

bool QuasarPreset::hasAdditiveData(int iSource)
{
    return AnyZone(*this, iSource, [](QuasarZone const& zone) {
        QsaFile const* pQsa = zone.getQsa();
        return pQsa && pQsa->additiveData->numPartials > 0;
    });
}

bool QuasarPreset::hasMissingData(int iSource)
{
    return AnyZone(*this, iSource, [](QuasarZone const& zone) {
        return zone.audioAsset && zone.audioAsset->hasFlag(AudioAsset::kMissing);
    });
}

bool QuasarPreset::sourceHasAlignableAudio(int iSource)
{
    const std::lock_guard edit(m_EditMutex);
    // The first zone speaks for the whole source here; the others are looked at in
    // refreshTimeAlignStatus.
    QsaFile const* pQsa = qsaOf(iSource, 0);
    return pQsa && getParamInt(kASpOn + iSource, false) && pQsa->spectralData->getNumFrames() > 0;
}

// 0: the morphed sounds can be aligned in time. 1: there are fewer than two, 2: a file is missing, 3: one was edited
int QuasarPreset::refreshTimeAlignStatus()
{
    const std::lock_guard edit(m_EditMutex);
    // Both loops stop at the first problem, so the order of sources and zones decides what is
    // reported: a missing file in zone 0 gives 2 even if zone 1 was edited.
    int iSources = 0, iStatus = 0;
    for (int s = 0; s < kQuasarSources && iStatus == 0; ++s) {
        SourceSettings const& source = sources[s];
        const bool bAnalysis = (source.AdOn && source.AdMode == kAdditiveResynthesis) || sourceHasAlignableAudio(s);
        if (!isSourceBeingMorphed(s, true) || !(bAnalysis || (source.GrOn && source.GrMode == kGranularGrains)))
            continue;
        ++iSources;
        for (int z = 0; z < numZones[s] && iStatus == 0; ++z) {
            QsaFile const* pQsa = qsaOf(s, z);
            if (pQsa && pQsa->sourceDetached)
                return m_iTimeAlignStatus = 3;
            // An analysis is aligned by the file it was made from, a granular source by the file
            // of its own sample.
            const std::string sPath = bAnalysis ? getQsaSourceFilename(s, z) : getZoneAudioFilename(s, z);
            if (sPath.empty() || !QuasarSystemFeatures::doesPathExist(sPath, true))
                iStatus = 2;
        }
    }
    // Counted last, so a single source with a missing file reports 2 and not 1.
    if (iStatus == 0 && iSources < 2)
        iStatus = 1;
    return m_iTimeAlignStatus = iStatus;
}

} // namespace QuasarSharedLib2
