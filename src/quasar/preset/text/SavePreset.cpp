// A whole preset becomes text, and its files are written
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <tuple>

namespace QuasarSharedLib2 {

// Decides for all files at once what becomes of them, since some are shared
static void ChooseFiles(QuasarSaveManager& saver)
{
    QuasarPreset& preset = saver.getPreset();
    // A zone counts here whether or not its source is switched on.
    for (int s = 0; s < kQuasarSources; ++s)
        for (int z = 0; z < preset.numZones[s]; ++z)
            chooseZoneFile(saver, s, z);
    // Only slots that hold a convolution effect with a waveform get a record. Origin and names
    // stay empty because impulse responses aren't renamed.
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int i = 0; i < kQuasarRackSlots; ++i)
            if (preset.SltType[r][i] == kEffectConvolution)
                if (ConvolutionWaveformInfo const* pInfo = preset.getConvolutionWaveformInfo(r, i))
                    saver.computeSavedFile(r, i, false, pInfo->m_Asset, "", "", "");
}

// During a load it returns false before any text is written. Otherwise all sections are written,
// and false means that the effects or a source reported a failure.
bool QuasarPreset::save(QuasarSaveManager& saver)
{
    // The engine plays on. A load that is under way ends first
    const std::scoped_lock groups(m_GroupMutex);
    const std::scoped_lock zones(m_EditMutex);
    if (m_bLoading)
        return false; // the host asks during a load
    preSaveCustom();
    // Copied after preSaveCustom, so what that call changes in these fields is kept even when the
    // copies are put back at the end.
    const auto identity = std::tuple(Name, Comments, Stars, presetTags, presetAttributes);
    // Must run before the sections, because referenceFilename gives an empty name as long as a
    // file has no record.
    ChooseFiles(saver);

    SectionLines text(saver, true);
    text.section(getPlugInSubID() == kSampleInstrument ? kSectionQuickQuasarPreset : kSectionQuasarPreset);
    saver.saveIntValue("Version", kPresetVersion);
    PresetHeader header;
    fillHeader(saver, header);
    headerSection(text, *this, header);
    performSection(text, *this, nullptr);
    filtersSection(text, *this);
    masterSection(text, *this);
    saveArps(saver, true);
    morphSection(text, *this, nullptr);
    bool bAll = saveEffects(saver, true, false, -1);
    // &= calls saveSource even if bAll is already false, so one failing source doesn't keep the
    // next ones out of the text.
    for (int s = 0; s < kQuasarSources; ++s)
        bAll &= saveSource(s, saver, true);
    saveModulators(saver);
    extensionsSection(text, *this, nullptr);
    saveCustom(saver);
    oldSoundSection(text, *this);
    for (const auto& [sCategory, sName] : textPairs) {
        text.section(kSectionTagging);
        saver.saveStringValue("Name", sName);
        saver.saveStringValue("Category", sCategory);
    }
    if (saver.hasFlag(kSaveFlagKeepReferences))
        std::tie(Name, Comments, Stars, presetTags, presetAttributes) = identity;
    return bAll;
}
}
