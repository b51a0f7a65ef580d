#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// Clearing, copying and choosing whole sources, and settings that are the same in each of them
namespace QuasarSharedLib2 {

void SampleQuasarPreset::clearSource(int iSource, bool bClearModulation)
{
    const OnlyHere guard(*this);
    const auto clearSignal = [this](int id) {
        if (id != kNoParam)
            clearModulation(QuasarParamID(id), -1, -1, -1, false);
    };
    if (bClearModulation) {
        for (int id : { kAAmp, kAPan, kATunCrs, kATunFin, kAF1Cut, kAF1Res })
            clearSignal(id + iSource);
        for (int id : getQuickQuasarSynthIDs(iSource).ids)
            clearSignal(id);
        forgetSynthControls(iSource);
        updatePerformModulationCache();
    }
    initStoredSynthModeValues(iSource);
    for (QuasarParamID id : { kAAmp, kAPan, kATunCrs, kATunFin, kAF1Cut, kAF1Res }) // but not their modulation
        setFloat(id + iSource, getParamDefaultFloat(id + iSource));
    setParamToDefault(kAF1On + iSource);
    setParamToDefault(kQAS1FilterType + iSource); // and with it the type of the filter itself
    setAllQQValuesFromSynthParams();
    saveSamplePositionOfTouchHandle(iSource);
}

void SampleQuasarPreset::clearQuickQuasarSourceParameters(int iSource)
{
    const OnlyHere guard(*this);
    quick.SourceFilterType[iSource] = 0;
    for (QuasarParamID id : { kAGrSize, kAGrDens, kAGrRPan, kAGrRTim })
        setParamToDefault(id + iSource);
    // No knob will show the modulation of these modes
    for (int iMode : { kQuickGranular, kQuickAdditive, kQuickSpectral })
        clearSynthControlModulationData(iSource, iMode);
    forgetSynthControls(iSource);
    changeSynthMode(kQuickGranular, -1, iSource);
    quick.SynthModeAdd[iSource] = kQuickPartialsLock;
    quick.SynthModeSpec[iSource] = kQuickSpecFormant;
    assignPerformYAxisToFirstSynthParam(iSource);

    // Where recorded motion goes, once there is any. The handles of C and D are also the ends of loops
    const auto prepare = [=](ControlSignal& signal) {
        signal.setSlotSelector(5, kModMseg);
        signal.setSlotId(5, iSource);
        signal.setSlotDepth(5, 1.0f);
        signal.setSlotSelector(6, kModNoteProperty);
        signal.setSlotId(6, 16);
        signal.setSlotDepth(6, 0.25f);
    };
    editSignal(signalOf(kAPos + iSource), prepare);
    if (iSource >= 2)
        editSignal(signalOf(kAEnd + (iSource - 2)), prepare);
    for (int i = 0; i < 3; ++i)
        set(kMsg1Loop + (4 * i + iSource), 0);
    setParamToDefault(kQAS1FilterType + iSource);
}

void SampleQuasarPreset::clearCurrentSource()
{
    const HistoryStep step(*this);
    const int iSource = SCur;
    clearSource(iSource, false);
    clearQuickQuasarSourceParameters(iSource);
    setDefaultConfigurationForSource(iSource);
    set(kQAPlayMode, quick.PlayMode); // connects the source again
    setAllQQValuesFromSynthParams();
    tellProperty(kPropAll);
}

void SampleQuasarPreset::clearSourcesAndModulation()
{
    const HistoryStep step(*this);
    for (int s = 0; s < kQuasarSources; ++s) {
        clearSource(s, true);
        setDefaultSynthParamsForSource(s);
    }
    set(kQAPlayMode, quick.PlayMode); // the volumes take turns and end with the recording again
    tellProperty(kPropAll);
}

// The clipboard: the source's file, and values that the file doesn't hold

void SampleQuasarPreset::copyCurrentSource()
{
    const int s = SCur;
    if (!copySource(s))
        return;
    m_SourceClipboard.control = getParamFloat(getPerformControlForPlayMode(s), true);
    storePlayModeControlModulation();
    m_SourceClipboard.modulation = m_aPlayModeModulation[getPerformControlForPlayMode(s) - kXyPad1x];
    m_SourceClipboard.synthMode = quick.SynthMode[s];
    m_SourceClipboard.additive = quick.SynthModeAdd[s];
    m_SourceClipboard.spectral = quick.SynthModeSpec[s];
    copySynthControlValuesAndModulation(s, quick.SynthMode[s], true);
}

// The elements that play a recording
static constexpr QuasarParamID kElements[] = { kAGrOn, kAAdOn, kAAdMode, kASpOn, kAFmtAOn };

// Loads a source without its recording, because all sources have the same one. The recording stays as it is now, with
// its part, key and tempo, and so do the elements that play it: a new synth mode has it analysed as usual
bool SampleQuasarPreset::loadAllButRecording(int iSource, std::string const& sPath)
{
    int aElements[std::size(kElements)];
    for (size_t i = 0; i < std::size(kElements); ++i)
        aElements[i] = getParamInt(kElements[i] + iSource, true);
    const float fTempo = sources[iSource].SSTempo;
    const bool bFollowWave = sources[iSource].grainsFollowWave;
    const unsigned uSound = m_auSounds[iSource];
    std::vector<std::shared_ptr<KAZone>> vZones;
    if (!getZoneAudioFilename(iSource, 0).empty()) {
        const EditLock lock(*this);
        vZones.push_back(std::make_shared<QuasarZone>(*findZone(*this, iSource, 0)));
    }
    if (!loadSource(iSource, sPath, true))
        return false;
    m_auSounds[iSource] = uSound; // so that a new recording that is being imported comes here, too
    if (vZones.empty()) {
        shareRecording(iSource);
        return true;
    }
    {
        const FullLock lock(*this);
        if (QuasarZone const* const pZone = findZone(*this, iSource, 0))
            vZones[0]->group = pZone->group;
        replaceZones(iSource, vZones);
        sources[iSource].SSTempo = fTempo;
        sources[iSource].grainsFollowWave = bFollowWave;
    }
    for (size_t i = 0; i < std::size(kElements); ++i)
        set(kElements[i] + iSource, aElements[i]);
    return true;
}

// If there was no recording, that of the pasted source comes along, and goes to the other sources, too
void SampleQuasarPreset::shareRecording(int iSource)
{
    QuasarZone const* const pZone = findZone(*this, iSource, 0);
    if (!pZone || getZoneAudioFilename(iSource, 0).empty())
        return;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!getZoneAudioFilename(s, 0).empty())
            continue;
        std::vector<std::shared_ptr<KAZone>> vZones = { std::make_shared<QuasarZone>(*pZone) };
        {
            const FullLock lock(*this);
            QuasarZone const* const pOld = findZone(*this, s, 0);
            vZones[0]->group = pOld ? pOld->group : nullptr;
            replaceZones(s, vZones);
            sources[s].SSTempo = sources[iSource].SSTempo.Get();
            sources[s].grainsFollowWave = sources[iSource].grainsFollowWave.Get();
        }
        for (QuasarParamID id : kElements) // until it is analysed for the source's own mode
            set(id + s, getParamInt(id + iSource, true));
        m_uStaleSources |= 1u << s;
        m_uChanged |= 1u << s;
        m_uModeChanged |= 1u << s;
    }
    quick.RootKey = pZone->rootKey;
    notify(kQARootKey);
    readTransform();
    enableSpeedSyncControl(sources[iSource].SSTempo != 0.0f);
}

void SampleQuasarPreset::pasteCurrentSource()
{
    if (m_sSourceClipboard.empty())
        return;
    const HistoryStep step(*this);
    const OnlyHere guard(*this);
    const int s = SCur;
    if (!loadAllButRecording(s, m_sSourceClipboard))
        return;
    const QuasarParamID idControl = getPerformControlForPlayMode(s);
    setFloat(idControl, m_SourceClipboard.control);
    storePlayModeControlModulation();
    m_aPlayModeModulation[idControl - kXyPad1x] = m_SourceClipboard.modulation;
    recallPlayModeControlModulation();
    const auto eMode = QuickSynthMode(m_SourceClipboard.synthMode);
    changeSynthMode(eMode,
                    eMode == kQuickAdditive   ? m_SourceClipboard.additive
                    : eMode == kQuickSpectral ? m_SourceClipboard.spectral
                                              : -1,
                    s);
    if (!(m_uChanged >> s & 1)) // the source that was copied may have been on its way to its mode
        setSynthMode(eMode, s);
    pasteSynthControlValuesAndModulation(s, eMode, kSynthClipboard);
    adoptHeights(s);
    mapQuasarFilterToQuickQuasar(kAF1Type + s, kQAS1FilterType + s);
    if (m_uStaleSources && (!m_pImport || m_pImport->abandoned))
        analyseStaleSources(nullptr);
    set(kQAPlayMode, quick.PlayMode); // the pasted modulation follows the handles of the source that was copied
    followMotionCurves();
    setAllQQValuesFromSynthParams();
    tellProperty(kPropAll);
}

void SampleQuasarPreset::copyCurrentSourceToAll()
{
    const HistoryStep step(*this);
    const OnlyHere guard(*this);
    const int c = SCur, iMode = quick.SynthMode[c];
    copySynthControlValuesAndModulation(c, iMode, false);
    const auto copy = [this](int idFrom, int idTo) {
        setFloat(idTo, getParamFloat(idFrom, true));
        signalOf(idTo)->m_bMovedByType = signalOf(idFrom)->m_bMovedByType; // so that it goes back as the original does
        copyModulation(signalOf(idFrom), signalOf(idTo), true, true);
    };
    storePlayModeControlModulation();
    if (quick.PlayMode != kQuickArp) // there, all sources have one control
        std::fill(std::begin(m_aPlayModeModulation), std::end(m_aPlayModeModulation), m_aPlayModeModulation[c]);
    recallPlayModeControlModulation(); // a new synth mode chooses the play mode anew, with the modulation that is there
    for (int s = 0; s < kQuasarSources; ++s) {
        if (s == c)
            continue;
        setFloat(getPerformControlForPlayMode(s), getParamFloat(getPerformControlForPlayMode(c), true));
        for (int id : { kAPan, kATunCrs, kATunFin })
            copy(id + c, id + s);
        for (int id : { kAF1On, kAF1Type, kQAS1FilterType })
            set(id + s, getParamInt(id + c, true));
        for (int id : { kAF1Cut, kAF1Res })
            copy(id + c, id + s);
        changeSynthMode(QuickSynthMode(iMode),
                        iMode == kQuickAdditive   ? quick.SynthModeAdd[c].Get()
                        : iMode == kQuickSpectral ? quick.SynthModeSpec[c].Get()
                                                  : -1,
                        s);
        pasteSynthControlValuesAndModulation(s, iMode, c);
        adoptHeights(s);
    }
    recallPlayModeControlModulation();
    for (int s = 0; s < kQuasarSources; ++s)
        assignModmapToPlayModeControlModulation(s);
    updatePerformModulationCache();
    updateModulationIDsAndArcs();
    assignMotionMSEGsToWaveformYTargets();
    setAllQQValuesFromSynthParams();
}

void SampleQuasarPreset::adoptHeights(int iSource)
{
    for (int id = kAAmp; id <= kDEnd; ++id) {
        ParameterInfoRecord const* const pRecord = getParameterInfoRecord(id);
        ControlSignal* const pSignal = pRecord && pRecord->source == iSource ? signalOf(id) : nullptr;
        for (int i = 0; pSignal && i < pSignal->m_uMaxModulators; ++i)
            if (pSignal->getSlotSelector(i) == kModPerform && OfSources(pSignal->getSlotId(i), 4))
                editSignal(pSignal, [=](ControlSignal& signal) { signal.setSlotId(i, 4 + iSource); });
    }
}

// The same in all sources

void SampleQuasarPreset::reassignVelocityToSourceAmps()
{
    disconnect(&Amp, 1);
    for (SourceSettings& source : sources)
        for (int i = 0; i < 4; ++i)
            if (!source.Amp.isSlotActive(i)) {
                editSignal(&source.Amp, [i](ControlSignal& volume) {
                    volume.setSlotActive(i, true);
                    volume.setSlotSelector(i, kModNoteProperty);
                    volume.setSlotId(i, 0);
                    volume.setSlotDepth(i, 0.75f);
                });
                break;
            }
}

void SampleQuasarPreset::setTrimFadeModulation(int iSource)
{
    constexpr int kPlayhead = 31; // that of source A
    connect(signalOf(kAAmp + iSource), 9, kModNoteProperty, kPlayhead + iSource, 1.0f, kMapTrimFade);
}

void SampleQuasarPreset::setCurrentSourceToFirstActive(bool bClearLaterEditFlags)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!sources[s].On)
            continue;
        setAndNotify(kSCur, s);
        setAndNotify(kQAS1Edit + s, 1);
        for (int i = s + 1; i < kQuasarSources && bClearLaterEditFlags; ++i)
            setAndNotify(kQAS1Edit + i, 0);
        break;
    }
}

int SampleQuasarPreset::getNumActiveSources() const
{
    return int(std::count_if(std::begin(sources), std::end(sources), [](SourceSettings const& s) { return s.On; }));
}

// Handles: where a source plays, as a place in the recording

static bool ReadEnds(SampleQuasarPreset& preset, int iSource, double& dFirst, double& dLast)
{
    const std::lock_guard edit(preset.m_EditMutex);
    const std::lock_guard lock(preset.m_Mutex);
    QuasarAudioLib2::WarpPoints const* const pMarkers = preset.getZoneWarpMarkers(iSource, 0);
    if (!pMarkers || pMarkers->empty())
        return false;
    dFirst = pMarkers->minX();
    dLast = pMarkers->maxX();
    return true;
}

void SampleQuasarPreset::saveSamplePositionOfTouchHandle(int iSource)
{
    double dFirst = 0.0, dLast = 0.0;
    ReadEnds(*this, iSource, dFirst, dLast);
    m_adHandlePositions[iSource] = dFirst + double(getParamFloat(kContrl1 + iSource, true)) * (dLast - dFirst);
    tellProperty(kPropHandles);
}

void SampleQuasarPreset::recalculateHandlePositions()
{
    for (int s = 0; s < kQuasarSources; ++s) {
        double dFirst = 0.0, dLast = 0.0;
        const double dPosition = m_adHandlePositions[s];
        const bool bThere = ReadEnds(*this, s, dFirst, dLast) && dLast > dFirst;
        setFloat(kContrl1 + s, bThere ? float(std::clamp((dPosition - dFirst) / (dLast - dFirst), 0.0, 1.0)) : 0.0f);
        notify(kContrl1 + s);
    }
}

void SampleQuasarPreset::selectAppropriateHandles(int iSource)
{
    const bool bOne = std::count(std::begin(quick.Edit), std::end(quick.Edit), true) == 1;
    for (int s = 0; s < kQuasarSources; ++s)
        if (bOne || s == iSource)
            setAndNotify(kQAS1Edit + s, s == iSource);
}

} // namespace QuasarSharedLib2
