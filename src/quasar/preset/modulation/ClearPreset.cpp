/*
 * Puts the whole preset back to its starting state while a FullLock is held. Broadcasts are
 * suppressed during most of the work, and one refresh of the parameter list can stand in for them
 * at the end. The options decide whether search, quality and MIDI settings are reset as well.
 * Values that concern the host are noted at the start and compared at the end, and the host is
 * told only after the lock is gone.
 */
#include "quasar/ShellInterface.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <optional>

namespace QuasarSharedLib2 {

static constexpr int kSampleInstrument = 366; // plug-in number of the sample instrument

void QuasarPreset::clear(ClearOptions const& options)
{
    QuasarShellInterface* pShell = getShellInterface();
    // An optional, so that the lock can be given up before the method ends.
    std::optional<FullLock> lock(std::in_place, *this);
    m_iPlugInSubID = int(pShell->getPlugInSubID());
    // Both settings are reset further down, so their old values have to be kept here for the
    // comparison at the end.
    const bool bThreeQuarterSR = isMobixThreeQuarterSR();
    const bool bLimiter = OutputLimiterOn;
    ArpSourc = 0;

    // Hundreds of parameters change, and nobody needs to be told of each
    const bool bSuppressed = pShell->isValueBroadcastSuppressed();
    // The former state is put back later instead of plain false, so a caller that had suppressed
    // broadcasts itself keeps them off. A return in between would leave them off for good.
    pShell->setValueBroadcastSuppressed(true);
    pShell->setSampleSearchBudget(-1);
    pShell->enableInteractiveSampleSearch();
    pShell->setReportMissingSample(false);

    const auto reset = [this](std::initializer_list<QuasarParamID> ids) {
        for (QuasarParamID id : ids)
            setParamToDefault(id);
    };

    // About the preset
    reset({ kPresetId, kComments, kStars, kName, kDataLoc, kPrsetLoc, kUserData });
    // Has to follow the reset of the fields about the preset, so that the artist is what remains.
    Author = m_sArtist;
    Product.clear();
    textPairs.clear();
    presetAttributes.clear();
    presetTags.clear();
    if (options.m_bSearch) {
        searchAttributes.clear();
        searchColumns.clear();
        reset({ kSrchText, kPrstSrt });
    }
    if (options.m_bQuality)
        Quality = m_bMobileHost ? 0 : 3;

    forgetModuleNames();
    // Smoothing, which setParamToDefault leaves as it is
    forEachSignal(*this, [](ControlSignalCSD& signal, int) { signal.m_fSmoothing = 0.0f; });

    // Output. Notes fade in and out with the first envelope and follow velocity
    setParamToDefault(kF1Cut, kVolume);
    connectSlot(Amp, 0, kModAhdsr, 0, 1.0f);
    connectSlot(Amp, 1, kModNoteProperty, 0, 0.75f);
    setParamToDefault(kS1Porta, kS4Porta);
    for (int i = 0; i < 128; ++i)
        resetPolyPB(i);
    clearArp();
    clearMorph();

    // Sources. Only the first one is on
    reset({ kSCur, kCSCur, kCSCurDep, kCSCurDp2, kCSLfoCur, kCSAhdCur, kCSSeqCur, kCSEfCur, kCSArpCur });
    for (int s = 0; s < kQuasarSources; ++s)
        clearGroups(s);
    for (int s = 0; s < kQuasarSources; ++s)
        clearSource(s, true, options.m_bDefaultGroups, true);
    // Comes after clearSource, so the final state of On doesn't depend on what that call leaves
    // there.
    for (int s = 1; s < kQuasarSources; ++s)
        sources[s].On = false;

    setParamToDefault(kF1On, kF2Fat);
    setParamToDefault(kF1EfxRot, kF2EfxRot);
    setParamToDefault(kPerSrcVc, kS4PbDLk);
    setParamToDefault(kNmViKra3, kNmViVel2);
    if (options.m_bMidi)
        reset({ kMidiMonoMode, kMidiMonoPitchbendRange, kMIDICtrlA, kMIDICtrlB, kMIDICtrlC, kMIDICtrlD,
                kMIDICtrlBipolar });

    // Modulators
    reset({ kLfoNum, kLfoCur, kAhdNum, kAhdCur, kMsgNum, kMsgCur, kSeqNum, kSeqCur, kEfNum, kEfCur, kMmpNum, kMmpCur,
            kMxyCurX, kMxyCurY, kMxyCurEn });
    for (int i = 0; i < kQuasarModulators; ++i) {
        clearLfo(i);
        clearAhdsr(i);
        clearMseg(i);
        clearSeq(i);
        clearEnvFollower(i);
    }
    for (int i = 0; i < kQuasarModMaps; ++i)
        clearModMap(i);

    // Flags for the behaviour of old presets, and settings of small devices
    reset({ kLegSpGai, kLegBtRed, kLegGrFB, kLegMorphLinXF, kLegPorta, kLegModWl, kLegAdOpt, kLegClip, kLegSpVol,
            kLegArpSu, kLegAdGai, kLegLogN, kLegXfad });
    reset({ kImpMode, kImpModeF, kImpTFAcc, kImpDetal, kZPMAudioDataLimitMB, kMaxPartials, kMobixMaxVoices,
            kMobixStereoVoices, kMobixFilterOversampling, kMobixAcousticReverbMaxQuality, kMobixGranularMaxDensity,
            kMobixGranularMaxTaps, kMobixPhaserMaxPoles, kMobixThreeQuarterSR, kOutputLimiterOn });
    // Must stay below the reset of kMobixMaxVoices, which would put the default back over the 0.
    if (m_iPlugInSubID == kSampleInstrument)
        MobixMaxVoices = 0;

    clearPerform(options.m_bPerformOctave, false, options.m_bSnapshotMode);
    pShell->setValueBroadcastSuppressed(bSuppressed);
    // Runs with the caller's broadcast state already restored. It also resets the legacy flags
    // that belong to effects, which is why they are absent from the list above.
    clearEffects();
    for (CSharedText& sName : m_aCategoryNames)
        sName.clear();
    autoAssignMidiCtrlToLPFilters(74, 0.6f);
    // Follows the last assignment, so the cache is built from the final connections.
    updatePerformModulationCache();
    if (options.m_bRefresh && !bSuppressed)
        pShell->requestParameterListRefresh();
    forgetUndo();
    purgeUnusedAssets();

    // Drops what is left of earlier modulation in the parameter records. Parameters without a
    // record are skipped.
    for (ParameterInfoRecord const& info : g_parameterInfo.m_aRecords)
        if (QuasarParamStorage* pRecord = getParamStorageRecord(info.id)) {
            pRecord->m_fModulatedValue = -1.0f;
            pRecord->m_uState = 0u;
        }
    pShell->clearImportHistory();
    resetSoloStates();
    // Decided while the lock is still held, into locals that can be used without it. If the
    // limiter was on and its default is off, bNewDelay is true; during loading both stay false.
    const bool bNewDelay = OutputLimiterOn != bLimiter && !m_bLoading,
               bNewRate = isMobixThreeQuarterSR() != bThreeQuarterSR && !m_bLoading;

    lock.reset(); // the host may ask back from another thread
    if (bNewDelay)
        pShell->setProcessDelayChanged();
    if (bNewRate)
        pShell->reset(false);
}

} // namespace QuasarSharedLib2
