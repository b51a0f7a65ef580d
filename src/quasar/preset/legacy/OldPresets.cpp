/*
 * Brings a preset that was read from an older version up to date, in steps that each ask for the
 * version. updateOldPreset runs them in a fixed order: sources come first, because the flags,
 * spectra and morphing depend on what the sources hold, and filters and arpeggiators come last.
 * What can't be converted gets a flag that keeps the old sound. Some of these flags are dropped
 * again when nothing in the preset needs them.
 */
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/AudioInterface.h"
#include "quasar/ElementModes.h"
#include "quasar/Morphing.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/shell/EditorFramework.h"
#include <array>

namespace QuasarSharedLib2 {

template <class Is> static bool AnySource(QuasarPreset const& preset, Is&& is)
{
    return std::any_of(std::begin(preset.sources), std::end(preset.sources), is);
}

// --- Flags for presets that sounded differently

// Sines without symmetry were louder
static bool IsLoudSine(SourceSettings const& source, int iVersion)
{
    const auto isModulated = [](ControlSignalCSD const& signal) { return signal.getNumSlotsOn() > 0; };
    // The meaning of Stereo differs with the version: before 62 it must be on, later off. Any
    // active modulator of pitch or symmetry rules the source out, and the symmetry must be in the
    // middle, apart from rounding.
    return source.On && source.additiveShapeIsSine && source.Stereo == (iVersion < 62) && !isModulated(source.TunCrs) &&
           !isModulated(source.TunFin) && !isModulated(source.AdPtch) && !isModulated(source.AdSym) &&
           std::abs(source.AdSym.m_fValue - 0.5f) < 0.0001f;
}

// A version can only add a flag here; those that the preset brought along remain, apart from
// LegAdGai. The sources must be updated before, since several flags depend on them.
static void SetFlags(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    const int iVersion = load.version;
    preset.LegBtRed = preset.LegBtRed || iVersion < 52;
    preset.LegPorta = preset.LegPorta || iVersion < 55;
    preset.LegClip = preset.LegClip || iVersion < 56;
    preset.LegSpVol = preset.LegSpVol || iVersion < 58;
    preset.LegArpSu = preset.LegArpSu || (iVersion < 59 && load.restoresInstance);
    // A stored true becomes false. A stored false becomes true only if at least one source is such
    // a sine.
    if (iVersion < 77) // presets that have the flag store its opposite
        preset.LegAdGai = !preset.LegAdGai && AnySource(preset, [iVersion](SourceSettings const& source) {
            return IsLoudSine(source, iVersion);
        });
    const auto isGranular = [](SourceSettings const& source) {
        return source.GrOn && source.GrMode == kGranularGrains;
    };
    preset.LegGrFB = preset.LegGrFB || (iVersion < 71 && AnySource(preset, isGranular));
    preset.LegEfAmp = preset.LegEfAmp || iVersion < 131;
    preset.LegModWl = preset.LegModWl || (iVersion < 144 && load.restoresInstance);
    const auto isAdditive = [](SourceSettings const& source) { return source.On && source.AdOn; };
    preset.LegAdOpt = preset.LegAdOpt || (iVersion < 146 && AnySource(preset, isAdditive));
}

// Can only take the flag away: it stays if a source that is on has its noise on.
void QuasarPreset::updateLegacyNoiseVolume()
{
    LegSpVol = LegSpVol && AnySource(*this, [](SourceSettings const& source) { return source.On && source.NsOn; });
}

// --- Spectra of old analyses

// Whether old spectra can be converted while their source is off
static bool CanConvert(QuasarAudioLib2::ZoneSpectralData const& data)
{
    const int iValues = data.legacyFrames.getNumValuesPerPoint() / data.getNumChannels();
    // Without frames there is nothing to convert. Otherwise each channel needs three values for
    // each bin and for one more: with B bins, 3 * (B + 1).
    return data.getNumFrames() == 0 || iValues / 3 - 1 == QuasarAudioLib2::kSpectralBins;
}

// Converts old spectra only when nobody can hear or share them. If a voice is in use it gives up,
// and a zone stays old if its audio is used elsewhere, its source plays spectrally or its data has
// another size. It can be called repeatedly, as finished zones are skipped.
void QuasarPreset::updateSpectralLegacyFlags()
{
    if (CPlayingThread::Here())
        return; // the next change will do
    const std::lock_guard edit(m_EditMutex);
    QuasarAudioInterface const* pAudio = getShellInterface()->getAudio();
    if (pAudio && pAudio->getNumUsedVoices())
        return;
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(*this, s, [&](QuasarZone& zone) {
            QuasarZone::QsaFile const* pQsa = zone.getQsa();
            if (pQsa && pQsa->spectralData->legacyMode && zone.audioAsset->getUseCount() <= 1 &&
                !(sources[s].On && sources[s].SpOn) && CanConvert(*pQsa->spectralData))
                zone.switchOffLegacySpectralMode();
        });
}

// Unlike updateSpectralLegacyFlags this asks neither for voices nor for other users of the audio,
// and converts sources that are on, too.
static void SwitchOffOldSpectra(QuasarPreset& preset)
{
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(preset, s, [](QuasarZone& zone) {
            if (zone.getQsa() && zone.getQsa()->spectralData->legacyMode)
                zone.switchOffLegacySpectralMode();
        });
}

// --- Morphing

static std::array<ControlSignalCSD*, 6> UpAndDown(QuasarPreset& preset)
{
    return { &preset.MorAllY, &preset.MorAddY, &preset.MorFiltY, &preset.MorPtchY, &preset.MorSpecY, &preset.MorTimeY };
}

// Looks through all slots up to the maximum and skips inactive ones. One match in any of the six
// signals is enough.
bool movesMorphingUp(QuasarPreset& preset, int iControl)
{
    for (ControlSignalCSD const* p : UpAndDown(preset))
        for (int n = 0; n < p->m_uMaxModulators; ++n)
            if (p->isSlotActive(n) && p->getSlotSelector(n) == kModPerform && p->getSlotId(n) == iControl)
                return true;
    return false;
}

// Morph positions were upside down. Pads that move them vertically are inverted, too.
static void TurnMorphing(QuasarPreset& preset)
{
    for (ControlSignalCSD* p : UpAndDown(preset))
        p->invert();
    // Each pad is asked about once and so turned once at most, even if it moves several positions;
    // turning it twice would undo the change.
    for (const int iPad : { kXyPad1y - kContrl1, kXyPad2y - kContrl1 })
        if (movesMorphingUp(preset, iPad))
            preset.invertPerformKnob(iPad);
}

// Needs both a source with grains that is being morphed and one of the two element modes.
bool morphsGrains(QuasarPreset& preset)
{
    bool bAny = false;
    for (int s = 0; s < kQuasarSources; ++s)
        bAny |= preset.sources[s].GrOn && preset.isSourceBeingMorphed(s, true);
    return bAny && (preset.MorAll == kMorphElementsLine || preset.MorAll == kMorphElementsPad);
}

static void UpdateMorphing(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    // Has to come first, since morphsGrains looks at the mode that is set here.
    if (load.version < 101 && preset.MorAll >= kMorphElementsLine)
        preset.MorAll = kMorphElementsPad;
    // Before the turn below, because the copied vertical position is upside down as well and must
    // be turned with the others.
    if (load.version < 164 && morphsGrains(preset)) {
        copySignal(preset.MorSpecX, load.granularX);
        copySignal(preset.MorSpecY, load.granularY);
    }
    if (load.version < 155)
        TurnMorphing(preset);
}

// --- All together

static void FindSearchAttributes(QuasarPreset& preset)
{
    const std::shared_ptr<QuasarPresetDatabase> pDatabase = preset.getShellInterface()->getPresetDatabase();
    int aFound[2] = {};
    if (pDatabase)
        pDatabase->legacySearchAttributes(preset.presetAttributes, aFound[0], aFound[1]);
    // 0 means that nothing was found, which is also the result without a database.
    for (const int iAttribute : aFound)
        if (iAttribute)
            preset.searchAttributes.push_back(iAttribute);
}

void QuasarPreset::updateOldPreset(PresetLoad& load)
{
    const int iVersion = load.version;
    const bool bProject = load.loader.getMode() == kLoadModeHostProject;
    useAnalogElements(*this, iVersion);
    if (iVersion < 91) {
        // Rounds to the nearest of five sources: 0.25 gives 1 and 0.75 gives 3. setupLegacyArps
        // needs the result further down.
        ArpSourc = int(getCSValueInInitialState(&ArpSrc) * 4.0f + 0.5f);
        switchArpLegacySource(ArpSourc);
    }
    if (bProject && iVersion >= 71 && iVersion <= 146)
        loadAutomationMaps(load.loader);
    if (bProject && iVersion >= 95 && iVersion <= 158)
        loadMIDIMaps(load.loader);
    // Left out for projects, whose state is newer than their version says.
    if (!bProject) {
        updateFirstVersions(load);
        updateFirstSources(load);
    }
    updateOldSources(load);
    if (bProject && iVersion < 70)
        FindSearchAttributes(*this);
    SetFlags(load);
    // Sources without a file name take that of their first zone.
    if (iVersion < 74)
        for (int s = 0; s < kQuasarSources; ++s)
            if (sources[s].File.empty())
                sources[s].File = getZoneAudioFilename(s, 0);
    // Before the next call, which then only has to deal with spectra that are still old.
    if (iVersion >= 79 && iVersion <= 144 && !load.header.oldSpectralEngine)
        SwitchOffOldSpectra(*this);
    updateSpectralLegacyFlags();
    UpdateMorphing(load);
    if (iVersion < 107)
        LegArpKl = isArpeggiatorOn(0);
    if (iVersion < 115)
        updateSpectralModes(*this);
    if (!bProject) // a song may switch its noise on later
        updateLegacyNoiseVolume();
    updateOldFilters(*this, iVersion);
    // setupLegacyArps leaves the old mode on each of its paths, so only later versions have to be
    // switched off here.
    if (iVersion < 90)
        setupLegacyArps(ArpSourc);
    else if (LegV1Arp)
        switchOffLegacyArpMode();

    // The extensions tell this, if there are any
    for (SourceSettings& source : sources)
        source.LegacySpectralNoiseGain = source.On && source.SpOn && source.SpMode == kSpectralNoise;
    // Projects get this flag in any case, other presets only if they are loaded neither for an
    // instance nor for the randomizer.
    LegMorphLinXF = bProject || !(load.loader.hasFlag(kLoadFlagInstance) || load.loader.hasFlag(kLoadFlagRandomizer));
}
}
