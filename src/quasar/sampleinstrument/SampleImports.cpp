#include "platform/AudioFileIO.h"
#include "platform/FileRef.h"
#include "platform/MainLoop.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>

// One recording for all sources, analysed as each source's synth mode needs it. There is one job at a time: a new one
// ends the old one first, and takes over its remaining work.
namespace QuasarSharedLib2 {

TImportAnalysisType SampleQuasarPreset::analysisTypeForSource(int iSource, bool& bFormants)
{
    const int iMode = quick.SynthMode[iSource];
    bFormants = (iMode == kQuickAdditive && quick.SynthModeAdd[iSource] == kQuickAddFormant) ||
                (iMode == kQuickSpectral && quick.SynthModeSpec[iSource] == kQuickSpecFormant);
    return iMode == kQuickAdditive ? kImportAdditive : iMode == kQuickSpectral ? kImportSpectral : kImportGranular;
}

bool SampleQuasarPreset::isSoundPitched(int iSource) const
{
    QuasarZone const* const pZone = findZone(*this, iSource, 0);
    return pZone && pZone->pitched;
}

// Jobs

// The end of the part that plays, in seconds of the file: it may lie anywhere in a long recording
float SampleQuasarPreset::getEndOfPart(SampleImport const& import)
{
    if (import.isNew()) {
        AudioFileInfo info;
        const bool bRate = import.order.end > 0 &&
                           GetAudioFileInfo(CFileRef(import.order.path.c_str()), 0, &info, nullptr, 0, kGetInfo) == 0 &&
                           info.m_uSampleRate != 0;
        return bRate ? float(double(import.order.end) / double(info.m_uSampleRate)) : 0.0f;
    }
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* const pZone = findZone(*this, 0, 0);
    WarpPoints const* const pMarkers = getZoneWarpMarkers(0, 0);
    return float(pZone && pZone->reverse ? getLengthOfRecording() : pMarkers ? pMarkers->maxX() : 0.0);
}

void SampleQuasarPreset::startImport(std::shared_ptr<SampleImport> const& pImport)
{
    while (m_pImport) // an abandoned job, or one that the end of another has begun
        finishPendingImport();
    QuasarShellInterface& shell = *getShellInterface();
    VXWorkerThread* const pThread = shell.getImportThread();
    if (VXProgressIndicatorManager* p = shell.getProgressIndicatorManager()) {
        const bool bOne = std::popcount(pImport->sources) == 1;
        const std::string sTitle =
            bOne ? std::string("Analyzing audio - Source ") + char('A' + std::countr_zero(pImport->sources))
                 : "Analyzing audio";
        pImport->bar = std::make_unique<QuasarProgressBar>(*p, nullptr, p->newProgressIndicator(sTitle, 0.1f, 1));
    }
    QuasarImportManager::Settings settings;
    settings.files = { pImport->order.path };
    QuasarImportManager::initImportModesForSources(*this, uint16_t(pImport->sources), settings);
    settings.pitchLock = quick.PitchLock ? kPitchLockAll : kPitchLockOff;
    settings.maxLength = std::max(60.0f, std::ceil(getEndOfPart(*pImport)));
    settings.flags = (pImport->isNew() ? 0u : unsigned(kImportKeepsMarkers)) |
                     (quick.SampleReverse ? unsigned(kImportReverses) : 0u);
    pImport->importer = std::make_unique<QuasarAudioFileImporter>(*this, QuasarJob{ pThread, pImport->bar.get() },
                                                                  settings, kMapByPitch);
    m_pImport = pImport;
    shell.pendingTaskStarted();

    struct Job
    {
        std::shared_ptr<SampleImport> m_pImport;
        SampleQuasarPreset& m_Preset;
        std::weak_ptr<void> m_pLifeSign;
    };
    constexpr auto run = [](void* p) {
        const std::unique_ptr<Job> pJob(static_cast<Job*>(p));
        SampleImport& import = *pJob->m_pImport;
        import.error = import.importer->import();
        if (import.error == kImportOK && !import.importer->hasFoundSounds())
            import.error = kImportFailed;
        import.ended = true;
        MainQueue::Async([pImport = pJob->m_pImport, &preset = pJob->m_Preset, pLifeSign = pJob->m_pLifeSign] {
            if (pLifeSign.expired())
                return;
            const std::lock_guard change(preset.m_ChangeMutex);
            preset.endImport(pImport);
        });
        return 0;
    };
    auto pJob = std::make_unique<Job>(Job{ pImport, *this, m_pLifeSign });
    if (shell.isTestHost() || !pThread) {
        run(pJob.release());
        endImport(pImport);
        return;
    }
    pThread->joinThread(false, true);
    if (Job* const p = pJob.release(); !pThread->start(run, p))
        run(p);
}

void SampleQuasarPreset::endImport(std::shared_ptr<SampleImport> const& pImport)
{
    if (m_pImport != pImport)
        return; // ended already, because somebody couldn't wait
    m_pImport.reset();
    const bool bOuter = std::exchange(m_bEndingImport, true); // the end of one import may begin and end another
    QuasarShellInterface& shell = *getShellInterface();
    // Stores the modulation of the sources' knobs: the new sound may bring effects without any
    for (int s = 0; s < kQuasarSources && !pImport->abandoned; ++s)
        storeSynthControlModulationData(s, quick.SynthMode[s], false);
    if (pImport->abandoned || !pImport->ended) {
        pImport->importer.reset();
        pImport->bar.reset();
    } else {
        if (pImport->error == kImportFailed && !pImport->importer->hasIssues()) // else the reason is known
            pImport->importer->addIssue("The sound of " + pImport->order.path + " cannot be read");
        applyImport(*pImport);
    }
    if (!pImport->abandoned) {
        // Reversing a recording or bringing it to one pitch needs a song that has been saved. Modes that waited for
        // such a recording get their sound all the same
        if (pImport->error == kImportFailed && !pImport->isForMode() && m_uStaleSources)
            analyseStaleSources(nullptr);
        else
            endSynthModeChanges(15);
        if (pImport->done)
            pImport->done();
        else if (pImport->error != kImportCancelled && !pImport->isForMode())
            postImportNewFile(true, pImport->isNew(), false);
    }
    m_bEndingImport = bOuter;
    shell.pendingTaskFinished(false);
}

// Ends the present import. Answers it if it was still at work on a new recording, or on the same one in another
// direction or pitch; null: otherwise
std::shared_ptr<SampleImport> SampleQuasarPreset::finishPendingImport()
{
    const std::shared_ptr<SampleImport> pImport = m_pImport;
    if (!pImport)
        return nullptr;
    const bool bLock = quick.PitchLock, bReverse = quick.SampleReverse;
    const bool bFound = pImport->ended && !pImport->abandoned; // its results only have to be taken over
    if (VXWorkerThread* const pThread = getShellInterface()->getImportThread())
        pThread->joinThread(false, !bFound);
    if (!bFound)
        pImport->error = kImportCancelled;
    // New modes that wait for this import come with the next one
    const unsigned uChanged = bFound ? 0 : std::exchange(m_uChanged, 0);
    const unsigned uModeChanged = bFound ? 0 : std::exchange(m_uModeChanged, 0);
    endImport(pImport);
    m_uChanged |= uChanged;
    m_uModeChanged |= uModeChanged;
    if (pImport->isForMode() || pImport->abandoned || pImport->error != kImportCancelled)
        return nullptr;
    quick.PitchLock = bLock; // as they were asked for, not as it still sounds
    quick.SampleReverse = bReverse;
    return pImport;
}

// Before saving: waits for a recording that was just chosen or reversed, so that the setting has it. It takes less than
// a second
void SampleQuasarPreset::awaitNewRecording()
{
    const std::shared_ptr<SampleImport> pImport = m_pImport;
    if (!pImport || pImport->isForMode() || pImport->abandoned)
        return;
    if (VXWorkerThread* const pThread = getShellInterface()->getImportThread())
        pThread->joinThread(false, false);
    if (pImport->ended)
        endImport(pImport);
}

std::string SampleQuasarPreset::getRecording()
{
    const bool bNew = m_pImport && m_pImport->isNew() && !m_pImport->abandoned;
    return bNew ? m_pImport->order.path : getZoneSourceSampleFilename(0, 0);
}

void SampleQuasarPreset::awaitImport()
{
    while (const std::shared_ptr<SampleImport> pImport = m_pImport) { // the end of one import may begin another
        if (VXWorkerThread* const pThread = getShellInterface()->getImportThread())
            pThread->joinThread(false, false);
        endImport(pImport);
    }
}

void SampleQuasarPreset::abandonImport()
{
    m_uStaleSources = m_uChanged = m_uModeChanged = 0;
    if (!m_pImport)
        return;
    m_pImport->abandoned = true;
    if (VXWorkerThread* const pThread = getShellInterface()->getImportThread())
        pThread->joinThread(true, true); // doesn't wait
}

// Taking over the results

// In seconds. Long recordings are cut before they are reversed
double SampleQuasarPreset::getLengthOfRecording()
{
    long lStart, lEnd, lFrames;
    const double dRate = double(getZoneSampleRate(0, 0));
    return getZoneSamplePositions(0, 0, lStart, lEnd, lFrames) && dRate > 0.0 ? double(lFrames) / dRate : 0.0;
}

// Values from before an import, which may outlast it
struct SampleQuasarPreset::BeforeImport
{
    struct Source
    {
        WarpPoints markers;
        int loopMode; // -1: its zones differ
        float variation, tempo, fineTune = 0.5f;
    } sources[kQuasarSources];
    int rootKey;
    bool sameTuning; // the recording stays, and is brought to one pitch or not, as before
    bool wasReversed, turnsRound;
    double length;
};

SampleQuasarPreset::BeforeImport SampleQuasarPreset::readBeforeImport(SampleImport const& import)
{
    BeforeImport before;
    QuasarZone const* const pFirst = findZone(*this, std::countr_zero(import.sources), 0);
    before.rootKey = quick.RootKey;
    before.sameTuning = !import.isNew() && pFirst && (pFirst->pitchLockMode != kPitchLockOff) == quick.PitchLock;
    before.wasReversed = pFirst && pFirst->reverse;
    before.turnsRound = pFirst && pFirst->reverse != quick.SampleReverse;
    before.length = getLengthOfRecording();
    for (int s = 0; s < kQuasarSources; ++s) {
        BeforeImport::Source& source = before.sources[s];
        const std::lock_guard edit(m_EditMutex);
        if (QuasarZone const* const pZone = findZone(*this, s, 0)) {
            source.markers = pZone->markers.times;
            source.fineTune = pZone->fineTune;
        }
        source.loopMode = getSourceLoopMode(s);
        source.variation = sources[s].AdPVar.m_fValue;
        source.tempo = sources[s].SSTempo;
    }
    return before;
}

void SampleQuasarPreset::applyImport(SampleImport& import)
{
    const BeforeImport before = readBeforeImport(import);
    m_bApplyingStoredValues = true; // values that the import sets aren't the user's choice
    import.importer->finalise(import.error);
    m_bApplyingStoredValues = false;
    import.importer.reset();
    import.bar.reset();
    if (import.error != kImportOK)
        return readTransform();
    m_uStaleSources &= ~import.sources;

    for (int s = 0; s < kQuasarSources; ++s) {
        if (import.sources >> s & 1)
            bringBack(s, import, before);
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        sources[s].AdPVar.m_fValue = before.sources[s].variation;
    }
    if (import.isForMode() || before.sameTuning)
        set(kQARootKey, before.rootKey);
    else
        readRootKey();
    readTransform();
    playPart(import.order.start, import.order.end);
    followNewTempo(import);
    getShellInterface()->reset(true);
}

// The loop mode stays in any case, the rest only with the same recording
void SampleQuasarPreset::bringBack(int iSource, SampleImport const& import, BeforeImport const& before)
{
    BeforeImport::Source const& source = before.sources[iSource];
    if (!import.isNew()) {
        if (!source.markers.empty() && !before.turnsRound)
            setZoneWarpMarkers(iSource, 0, source.markers);
        else if (!source.markers.empty())
            reverseZoneWarpMarkers(iSource, 0, source.markers,
                                   before.wasReversed ? before.length : getLengthOfRecording());
        setFloat(kASSTempo + iSource, source.tempo);
    }
    if (QuasarZone* const pZone = findZone(*this, iSource, 0); pZone && before.sameTuning) {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        pZone->fineTune = source.fineTune;
    }
    if (source.loopMode >= 0)
        setSourceLoopMode(iSource, LoopMode(source.loopMode));
}

// Moves the root key by octaves, into the middle of the keyboard
void SampleQuasarPreset::readRootKey()
{
    QuasarZone const* const pZone = findZone(*this, 0, 0);
    if (!pZone)
        return;
    int iKey = pZone->rootKey;
    while (iKey < 48)
        iKey += 12;
    while (iKey > 84)
        iKey -= 12;
    setAndNotify(kQARootKey, iKey);
    set(kQASamplePreviewRootKey, iKey);
}

// lStart, lEnd: frames of the recording as it lies in its file, not reversed
void SampleQuasarPreset::playPart(long lStart, long lEnd)
{
    if (!isPartOfSample(lStart, lEnd))
        return;
    QuasarZone const* const pZone = findZone(*this, 0, 0);
    long lOldStart, lOldEnd, lFrames;
    if (pZone && pZone->reverse && getZoneSamplePositions(0, 0, lOldStart, lOldEnd, lFrames))
        std::tie(lStart, lEnd) = std::pair(lFrames - lEnd, lFrames - lStart);
    for (int s = 0; s < kQuasarSources; ++s)
        setZoneSamplePositions(s, 0, lStart, lEnd);
}

// Without a tempo, nothing can follow beats
void SampleQuasarPreset::followNewTempo(SampleImport const& import)
{
    const bool bTempo = sources[0].SSTempo != 0.0f;
    constexpr int kAuto = 0, kBeat = 3;
    if (!bTempo && !import.isForMode() && quick.HorizontalSnap == kBeat)
        setAndNotify(kQAHorizontalSnap, kAuto);
    for (int s = 0; s < kQuasarSources && !bTempo && import.isNew(); ++s) // nobody could switch it off any more
        setAndNotify(kQAS1SpeedSync + s, 0);
    enableSpeedSyncControl(bTempo);
}

// The switches show whether the recording is reversed and at one pitch
void SampleQuasarPreset::readTransform()
{
    QuasarZone const* const pZone = findZone(*this, 0, 0);
    quick.PitchLock = pZone && pZone->pitchLockMode != kPitchLockOff;
    quick.SampleReverse = pZone && pZone->reverse;
    notify(kQAPitchLock);
    notify(kQASampleReverse);
    enablePitchLockControl(pZone && pZone->pitched);
}

// A new recording, or the same one anew

void SampleQuasarPreset::importToAllSources(std::string const& sPath, bool bFresh, long lStart, long lEnd)
{
    finishPendingImport();
    m_sImportPath = sPath;
    const auto eKind = bFresh ? SampleImport::kNewRecording : SampleImport::kTransformed;
    startImport(std::make_shared<SampleImport>(SampleImport::Order{ sPath, eKind, lStart, lEnd }));
}

// Has the recording analysed for sources whose mode needs another analysis. pUnfinished: an import that was ended
// early, which begins again instead, for all sources
void SampleQuasarPreset::analyseStaleSources(std::shared_ptr<SampleImport> const& pUnfinished)
{
    if (pUnfinished)
        return startImport(std::make_shared<SampleImport>(pUnfinished->order));
    bool bShared = false;
    for (int s = 0; s < kQuasarSources; ++s)
        if (m_uStaleSources >> s & 1 && shareAnalysis(s)) {
            m_uStaleSources &= ~(1u << s);
            bShared = true;
        }
    if (bShared)
        getShellInterface()->reset(true);
    const std::string sPath = getZoneSourceSampleFilename(0, 0);
    if (sPath.empty())
        m_uStaleSources = 0; // there is nothing to analyse
    // The other sources don't wait for these: their old mode has no sound any more
    endSynthModeChanges(~m_uStaleSources);
    if (m_uStaleSources)
        startImport(
            std::make_shared<SampleImport>(SampleImport::Order{ sPath, SampleImport::kForMode }, m_uStaleSources));
}

// Another source may have the same analysis already
bool SampleQuasarPreset::shareAnalysis(int iSource)
{
    bool bFormants, bOther;
    const TImportAnalysisType eType = analysisTypeForSource(iSource, bFormants);
    QuasarZone* const pZone = findZone(*this, iSource, 0);
    for (int s = 0; s < kQuasarSources && pZone; ++s) {
        QuasarZone const* const pFrom = findZone(*this, s, 0);
        if (s == iSource || m_uStaleSources >> s & 1 || !pFrom || analysisTypeForSource(s, bOther) != eType ||
            bOther != bFormants || getZoneSourceSampleFilename(s, 0) != getZoneSourceSampleFilename(iSource, 0) ||
            !(eType == kImportGranular ? pFrom->getSample() != nullptr : pFrom->getQsa() != nullptr))
            continue;
        setAudioAsset(iSource, 0, pFrom->audioAsset);
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        sources[iSource].FmtAOn = bFormants;
        return true;
    }
    return false;
}

bool SampleQuasarPreset::isPartOfSample(long lStart, long lEnd)
{
    long lOldStart, lOldEnd, lFrames;
    return lStart >= 0 && lStart < lEnd && getZoneSamplePositions(0, 0, lOldStart, lOldEnd, lFrames) && lEnd <= lFrames;
}

// Values that depend on the recording

void SampleQuasarPreset::postImportNewFile(bool bRefreshModMaps, bool bReapplyPlayMode, bool bAnnounceEffects)
{
    QuasarShellInterface& shell = *getShellInterface();
    if (bRefreshModMaps)
        recalculateTempoBasedInfo();
    if (bReapplyPlayMode)
        set(kQAPlayMode, quick.PlayMode);
    quick.CurrentSample =
        m_sImportPath.empty() ? 0 : std::max(shell.isInImportHistory(CFileRef(m_sImportPath.c_str())), 0);
    if (bAnnounceEffects)
        for (const auto& [idFirst, idLast] : { std::pair(kASpEP1, kDSpEP8), { kAAdEP1, kDAdEP12 } })
            for (int id = idFirst; id <= idLast; ++id)
                shell.broadcastParameterInfoChange(id);
    for (int i = 0; i < kNumModulatedParams; ++i)
        tellProperty(kPropModRange, i);
    for (int s = 0; s < kQuasarSources; ++s)
        saveSamplePositionOfTouchHandle(s);
    if (long lStart, lEnd, lFrames; bRefreshModMaps && getZoneSamplePositions(0, 0, lStart, lEnd, lFrames)) {
        setAndNotify(kQAZoomSampleStart, 0);
        setAndNotify(kQAZoomSampleEnd, 0);
    }
    for (int id : { kSSTempo, kZnTunFin, kQAPitchLock, kQAZoomSampleStart, kQAZoomSampleEnd })
        notify(id);
    tellProperty(kPropSample);
    tellProperty(kPropPositions);
    shell.broadcastParameterMenuItemsChange(kQAHorizontalSnap);
    shell.broadcastParameterMenuItemsChange(kQACurrentSample);
    notify(kQACurrentSample);
    shell.broadcastParameterMenuItemsChange(kQASampleCommands);
}

} // namespace QuasarSharedLib2
