// Loads a preset from its text. The steps have the order of the text, and updates of old presets rely on it.
#include "platform/Paths.h"
#include "quasar/ElementModes.h"
#include "quasar/ProgressBar.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <cmath>
#include <exception>
#include <optional>

namespace QuasarSharedLib2 {

// Opens the file and prepares the loader; the other load then does the work under the lock. The
// preset gets the file's name only if everything went well.
QuasarLoadError QuasarPreset::load(std::string const& sPath, bool bForRandomizer, QuasarProgressBarDrawer* pDrawer)
{
    // Declared before the text, and so destroyed after it: the text is built on a pointer to this
    // object's data.
    QuasarAudioLib2::FileIO io;
    if (!io.openRead(sPath) || io.getRemaining() <= 0)
        return kLoadNoFile;
    const uint32_t uFlags = kLoadFlagDataLocation | (bForRandomizer ? kLoadFlagRandomizer : 0u);
    QuasarSettingsLoader text(io.peek(), size_t(io.getRemaining()));
    QuasarLoadManager loader(sPath, this, kLoadModePresetFile, uFlags);
    QuasarLoadError eError = loader.initialise(text);
    if (eError == kLoadOK)
        eError = load(loader, pDrawer);
    if (eError == kLoadOK)
        Name = VXPathUtils::nameFromPath(sPath);
    // Runs after a failure, too, also one of initialise, and is told the result.
    loader.finalise(eError);
    return eError;
}

// Versions 83 to 109 have the groups before the sources; until 107 all sources share those of the first
static void LoadOldGroups(PresetLoad& load)
{
    if (load.version < 83 || load.version > 109)
        return;
    QuasarPreset& preset = load.loader.getPreset();
    // Version 107 reads one list and copies it to the other sources; 108 and 109 read a list for
    // each source.
    for (int s = 0; s < (load.version < 108 ? 1 : kQuasarSources); ++s)
        loadGroups(load.loader, s);
    if (load.version < 108)
        for (int s = 1; s < kQuasarSources; ++s)
            for (const auto& pGroup : preset.sourceGroups[0])
                preset.addGroup(s, copyGroupFor(preset, s, *pGroup));
}

static QuasarLoadError LoadSources(PresetLoad& load, QuasarProgressBarDrawer* pDrawer)
{
    QuasarPreset& preset = load.loader.getPreset();
    // Stays empty if the shell has no manager for progress, and loadSource then gets null. As a
    // local it also goes away when a source fails.
    std::optional<QuasarProgressBar> bar;
    if (VXProgressIndicatorManager* pManager = preset.getShellInterface()->getProgressIndicatorManager())
        bar.emplace(*pManager, pDrawer,
                    pManager->newProgressIndicator(load.loader.hasFlag(kLoadFlagUpdating) ? "Updating" : "Loading",
                                                   0.1f, kQuasarSources));
    for (int s = 0; s < kQuasarSources; ++s) {
        const QuasarLoadError eError = preset.loadSource(load.loader, s, bar ? &*bar : nullptr, load.version < 27);
        // The first error ends the loop. Later sources can't be read, as the reader no longer
        // stands at their beginning.
        if (eError != kLoadOK)
            return eError;
        if (bar)
            bar->increment();
    }
    return kLoadOK;
}

// A resynthesis without analyses is silent: it is switched off, and becomes an oscillator
static void CheckResynthesis(QuasarPreset& preset)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        SourceSettings& source = preset.sources[s];
        // A source without zones counts as if it had analyses and is left alone. Otherwise one
        // zone with partials is enough to keep the resynthesis.
        bool bAny = preset.numZones[s] == 0; // some may be silent recordings, or samples
        for (int z = 0; z < preset.numZones[s]; ++z)
            bAny |= preset.getZoneAdditiveNumPartials(s, z) > 0;
        if (bAny || !source.AdOn || source.AdMode != kAdditiveResynthesis)
            continue;
        source.AdOn = false;
        source.AdMode = kAdditiveVA;
        source.File.clear();
    }
}

// Removes small rounding errors only. If quantizeCoarseTune gives 7 for 7.00003, the value becomes
// 7, as the difference is below 0.00006; 7.01 is off by more and stays as it was set.
void tuneToSemitones(QuasarPreset& preset)
{
    const auto tune = [](ControlSignalCSD& signal) {
        const float f = quantizeCoarseTune(signal.m_fValue);
        if (std::abs(f - signal.m_fValue) < 0.00006f)
            signal.m_fValue = f;
    };
    tune(preset.TuneCrs);
    for (SourceSettings& source : preset.sources) {
        tune(source.TunCrs);
        tune(source.NsTun);
    }
}

// Values of today's texts are limited line by line, those of older texts after they were updated
static void LimitValues(QuasarPreset& preset)
{
    // Only int parameters with a valueCount are limited, and those from kNmViKra3 to kNmViVel2,
    // both included, are left out. A parameter without storage in this preset is passed over.
    for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
        if (record.type == kParamInt && record.valueCount && (record.id < kNmViKra3 || record.id > kNmViVel2))
            if (QuasarParamStorage const* p = preset.getParamStorageRecord(record.id); p && p->m_pStorage) {
                // The storage has no type of its own, so this cast relies on kParamInt records
                // pointing to a TShared<int>.
                auto& i = *static_cast<TShared<int>*>(p->m_pStorage);
                i = limitParamInt(preset, record, i);
            }
}

// All steps read from the same reader, each starting where the one before stopped. A new section
// must therefore be read at its place in the text, and a failed one ends the load.
static QuasarLoadError LoadSections(PresetLoad& load, QuasarProgressBarDrawer* pDrawer)
{
    QuasarLoadManager& loader = load.loader;
    QuasarPreset& preset = loader.getPreset();
    SectionLines text(loader);
    headerSection(text, preset, load.header);
    if (!performSection(text, preset, &load))
        return kLoadBadText;
    applyHeader(load);
    tellDatabase(load);
    // The chain stops at the first section that fails, so the later ones don't read from a wrong
    // place. Texts before version 6 have no arpeggiators, and for them that step is left out.
    if (!filtersSection(text, preset) || !masterSection(text, preset) ||
        (load.version >= 6 && !preset.loadArps(loader)) || !morphSection(text, preset, &load))
        return kLoadBadText;
    const bool bEffects = load.version < 75 ? preset.loadEffectsCompatibility(loader, load.lfoPeaks, -1, false, 0)
                                            : preset.loadEffects(loader, load.lfoPeaks, -1, false, false, 0);
    if (!bEffects)
        return kLoadBadText;
    LoadOldGroups(load);
    if (const QuasarLoadError eError = LoadSources(load, pDrawer); eError != kLoadOK)
        return eError;
    // Needs the zones of all sources, so it comes after LoadSources, as does the check of the
    // resynthesis, which counts their partials.
    for (int s = 0; s < kQuasarSources; ++s)
        for (int z = 0; z < preset.numZones[s]; ++z)
            preset.computeOtherWarpMarkers(s, z, false);
    preset.fixAllLoopMarkers();
    CheckResynthesis(preset);
    if (!preset.loadModulators(loader, load.lfoPeaks, load.oldPatterns) || loader.getText().brokeOff())
        return kLoadBadText; // what follows may be missing
    preset.updateOldPreset(load);
    loadExtensions(load);
    // Zero means that all went well; any other number is passed on as the error.
    if (const int iError = preset.loadCustom(loader))
        return QuasarLoadError(iError);
    oldSoundSection(text, preset);
    updateByCapabilities(load);
    if (load.version < kPresetVersion)
        LimitValues(preset);
    // Comes last, so that tunings which the updates above have changed are rounded as well.
    tuneToSemitones(preset);
    return kLoadOK;
}

QuasarLoadError QuasarPreset::load(QuasarLoadManager& loader, QuasarProgressBarDrawer* pDrawer)
{
    // Taken before the try block and held to the end, so the steps after loading are covered, too.
    const FullLock lock(*this);
    try {
        // Lives inside the try block, so its constructor is covered as well, and it is gone before
        // the steps below begin.
        PresetLoad load(loader);
        if (const QuasarLoadError eError = LoadSections(load, pDrawer); eError != kLoadOK)
            return eError;
    } catch (std::exception const&) { // a damaged file may ask for any amount of memory
        return kLoadNotCleared;
    }
    m_bOfSampleInstrument = loader.getSummary().has(QuasarPresetSummary::kOfSampleInstrument);
    forgetModuleNames();
    updatePerformModulationCache();
    resetSoloStates();
    for (int s = 0; s < kQuasarSources; ++s)
        findGivenEffects(s, isSourceInMorphMode(s));
    // The random numbers start from the same value after each load, so a reproducible preset
    // doesn't depend on what ran before.
    if (m_bReproducible)
        m_uRandom = 2222;
    loader.forgetOldPreset();
    purgeUnusedAssets();
    // From the object to the address just behind it: the preset's own bytes, without the memory
    // that its pointers and containers lead to.
    QuasarSystemFeatures::pageInMemory(this, this + 1);
    prepareSpectra();
    return kLoadOK;
}
}
