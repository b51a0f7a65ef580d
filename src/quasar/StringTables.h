/*
 * Names two separate sets of text tables by number and offers one lookup for both, as two
 * overloads. The type of the number picks the set: 0 means kStringsQualities in the first and
 * kQuickSynthesis in the second, so a number has a meaning only together with its enum.
 */
#pragma once

inline namespace vxdsp {

// Texts of menus and lists, by number. Stored values are positions in them: never reorder.

// clang-format off
enum StringTableType : int {
    kStringsQualities, kStringsPlayModes, kStringsPolyphonies, kStringsGlideModes, kStringsVoicePriorities,
    kStringsPartialViews, kStringsAdditiveModes, kStringsShapeModes, kStringsSpectralModes, kStringsGranularModes,
    kStringsPitchCorrections, kStringsMorphModes, kStringsMorphSources, kStringsLoopModes, kStringsKeyTracking,
    kStringsFilterTypes, kStringsAdditiveEffects, kStringsSpectralEffects, kStringsEffectTypes, kStringsRacks,
    kStringsRolloffs, kStringsSourceRouting, kStringsFilterRouting, kStringsPerformOctaves, kStringsZoneTriggers,
    kStringsFadeModes, kStringsStartTypes, kStringsStartLogic, kStringsStartControllers, kStringsStartKeys,
    kStringsImportModes, kStringsImportMappings, kStringsImportKinds, kStringsImportDetails, kStringsImportAccuracies,
    kStringsHarmonies, kStringsModTypes, kStringsModulators, kStringsNoteProperties, kStringsPerformControls,
    kStringsModWheelTargets, kStringsFollowerSources, kStringsMidiControls, kStringsMidiControllers,
    kStringsMonoModes, kStringsModTriggers, kStringsRates, kStringsLongRates, kStringsMsegModes, kStringsStepModes,
    kStringsArpModes, kStringsArpTriggers, kStringsSimpleArpTriggers, kStringsArpLatches, kStringsArpStepViews,
    kStringsArpSources, kStringsSnaps, kStringsCategories, kStringsSources, kStringsRippleGroups,
    kStringsPresetCommands, kStringsSourceCommands, kStringsModuleCommands, kStringsPresetSections,
    kStringsPresetMilestones,
    // Equals the count of tables because the numbering starts at 0 and leaves no gaps: it has to
    // stay last, and no name above it may get a value of its own.
    kNumStringTables
};

// Tables of the sample instrument
enum QuickStringTableType : int {
    kQuickSynthesis, kQuickAdditiveModes, kQuickSpectralModes, kQuickGranularModes, kQuickPlayModes, kQuickSnaps,
    kQuickPitchModes, kQuickEditModes, kQuickLoopSmooth, kQuickModSources, kQuickCommands, kQuickSampleCommands,
    kQuickViews,
    kNumQuickStringTables
};
// clang-format on

// Null and 0 for a number beyond the last
char const* const* getStringTable(StringTableType eTable, int& iCount);
// An int converts to neither enum by itself, so a call with a plain number needs a cast, and that
// cast decides which set is searched.
char const* const* getStringTable(QuickStringTableType eTable, int& iCount);
}
