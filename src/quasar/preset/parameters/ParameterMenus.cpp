/*
 * Finds the fixed list of texts that belongs to a parameter's menu. One table maps ranges of
 * identifiers to string tables, and getMenuTexts searches it by halves, checks that the identifier
 * really falls on one of the row's steps, and then fetches the texts. A parameter gets such a menu
 * by a row in the table alone, as long as the row is put at its sorted place.
 */
#include "quasar/preset/parameters/ParameterMenus.h"
#include "quasar/ParamIDs.h"
#include <algorithm>
#include <iterator>

namespace QuasarSharedLib2 {

// One row covers a run of parameters that share a list. Ranges must not overlap, because the
// lookup tests a single row: the last one that begins at or before the identifier.
struct TMenu
{
    // Both ends belong to the range. Only m_iFirst and every m_iStep-th identifier after it have
    // the menu, which lets a row skip parameters of other kinds in between: with step 2, kSlt1Type
    // + 2 has the list of effect types and kSlt1Type + 1 has none. The step is a divisor in the
    // lookup, so it must not be 0.
    int m_iFirst, m_iLast, m_iStep;
    StringTableType m_eTexts;
    // Must not exceed the length of the string table, since it replaces the table's count without
    // a comparison.
    int m_iCount = 0; // only the first m_iCount items; 0: all
};

// Sorted by identifier
static constexpr TMenu s_aMenus[] = {
    { kArpMode, kArpMode, 1, kStringsArpModes },
    { kArpSrc, kArpSrc, 1, kStringsArpSources },
    { kArpLatch, kArpLatch, 1, kStringsArpLatches },
    { kSAArpMod, kS4ArpMod, 1, kStringsArpModes },
    { kSAArpLat, kS4ArpLat, 1, kStringsArpLatches },
    { kAKeyTrk, kDKeyTrk, 1, kStringsKeyTracking },
    { kALoop, kDLoop, 1, kStringsLoopModes },
    { kAAdMode, kDAdMode, 1, kStringsAdditiveModes },
    { kAAdShMd, kDAdShMd, 1, kStringsShapeModes },
    { kAAdEfT1, kDAdEfT3, 1, kStringsAdditiveEffects },
    { kASpMode, kDSpMode, 1, kStringsSpectralModes },
    { kASpEfT1, kDSpEfT2, 1, kStringsSpectralEffects },
    { kAGrMode, kDGrMode, 1, kStringsGranularModes },
    { kAF1Type, kDF3Type, 1, kStringsFilterTypes },
    { kAPCorMd, kDPCorMd, 1, kStringsPitchCorrections },
    { kPerOctav, kPerOctav, 1, kStringsPerformOctaves },
    { kPerModWl, kPerModWl, 1, kStringsModWheelTargets },
    { kF1Type, kF1Type, 1, kStringsFilterTypes },
    { kF2Type, kF2Type, 1, kStringsFilterTypes },
    { kPlayMode, kS4PlayMd, 1, kStringsPlayModes },
    { kPriority, kS4Priori, 1, kStringsVoicePriorities },
    { kPortMode, kS4PortMd, 1, kStringsGlideModes },
    { kMorAll, kMorAll, 1, kStringsMorphModes },
    { kMorLinMd, kMorLinMd, 1, kStringsMorphSources },
    { kSlt1Type, kSlt16Tp4, 2, kStringsEffectTypes },
    { kSCur, kSCur, 1, kStringsSources },
    { kSKeyTrk, kSKeyTrk, 1, kStringsKeyTracking },
    { kSLoop, kSLoop, 1, kStringsLoopModes },
    { kSAdMode, kSAdMode, 1, kStringsAdditiveModes },
    { kSAdShMd, kSAdShMd, 1, kStringsShapeModes },
    { kSAdEfT1, kSAdEfT3, 1, kStringsAdditiveEffects },
    { kSSpMode, kSSpMode, 1, kStringsSpectralModes },
    { kSSpEfT1, kSSpEfT1, 1, kStringsSpectralEffects },
    { kSSpEfT2, kSSpEfT2, 1, kStringsSpectralEffects },
    { kSGrMode, kSGrMode, 1, kStringsGranularModes },
    { kSF1Type, kSF3Type, 1, kStringsFilterTypes },
    { kSPCorMd, kSPCorMd, 1, kStringsPitchCorrections },
    { kSEfxRout, kSEfxRout, 1, kStringsSourceRouting },
    { kZnFadMod, kZnFadMod, 1, kStringsFadeModes },
    { kZnTrig, kZnTrig, 1, kStringsZoneTriggers },
    { kZnLoopMd, kZnLoopMd, 1, kStringsLoopModes },
    { kStLgcOp, kStLgcOp, 1, kStringsStartLogic },
    { kStKSFrom, kStKSFrom, 1, kStringsStartKeys },
    { kStKSTo, kStKSTo, 1, kStringsStartKeys },
    { kStCtlID, kStCtlID, 1, kStringsStartControllers },
    { kMr1Type, kM10Type, 5, kStringsModTypes },
    { kLfoTrig, kLfoTrig, 1, kStringsModTriggers },
    { kLfo1Trig, kLfo16Trig, 1, kStringsModTriggers },
    { kAhdTrig, kAhdTrig, 1, kStringsModTriggers },
    { kAhd1Trig, kAhd16Trig, 1, kStringsModTriggers },
    { kMsgTrig, kMsgTrig, 1, kStringsModTriggers },
    { kMsgMode, kMsgMode, 1, kStringsMsegModes },
    { kMsgSnap, kMsgSnap, 1, kStringsSnaps },
    { kMsgLoop, kMsgLoop, 1, kStringsLoopModes, 4 },
    { kMsg1Trig, kMsg16Trig, 1, kStringsModTriggers },
    { kMsg1Mode, kMsg16Mode, 1, kStringsMsegModes },
    { kMsg1Snap, kMsg16Snap, 1, kStringsSnaps },
    { kMsg1Loop, kMsg16Loop, 1, kStringsLoopModes, 4 },
    { kArpTrig, kArpTrig, 1, kStringsArpTriggers },
    { kArpQuant, kArpQuant, 1, kStringsSnaps },
    { kSAArpTrig, kS4ArpTrig, 1, kStringsArpTriggers },
    { kSAArpQuant, kS4ArpQuant, 1, kStringsSnaps },
    { kSeqTrig, kSeqTrig, 1, kStringsModTriggers },
    { kSeqQuant, kSeqQuant, 1, kStringsSnaps },
    { kSeqDur, kSeqDur, 1, kStringsRates },
    { kSeq1Trig, kSeq16Trig, 1, kStringsModTriggers },
    { kSeq1Quant, kSeq16Quant, 1, kStringsSnaps },
    { kSeq1Dur, kSeq16Dur, 1, kStringsRates },
    { kEf1Type, kEf16Type, 1, kStringsModTypes },
    { kMmpSnapX, kMmpSnapX, 1, kStringsSnaps },
    { kMmpSnapY, kMmpSnapY, 1, kStringsSnaps },
    { kMmp1SnapX, kMmp32SnapY, 1, kStringsSnaps },
    { kMxyTrig, kMxyTrig, 1, kStringsModTriggers },
    { kMxyLoop, kMxyLoop, 1, kStringsLoopModes, 4 },
    { kMxyMode, kMxyMode, 1, kStringsMsegModes },
    { kImpMode, kImpMode, 1, kStringsImportModes },
    { kImpTFAcc, kImpTFAcc, 1, kStringsImportAccuracies },
    { kImpDetal, kImpDetal, 1, kStringsImportDetails },
    { kSAEfxRot, kSDEfxRot, 1, kStringsSourceRouting },
    { kF1EfxRot, kF1EfxRot, 1, kStringsFilterRouting },
    { kF2EfxRot, kF2EfxRot, 1, kStringsFilterRouting },
    { kQuality, kQuality, 1, kStringsQualities },
    { kMidiMonoMode, kMidiMonoMode, 1, kStringsMonoModes },
    { kMIDICtrlA, kMIDICtrlD, 1, kStringsMidiControllers },
    { kEffectRack, kEffectRack, 1, kStringsRacks },
    { kArpStepViewMode, kArpStepViewMode, 1, kStringsArpStepViews },
    { kPresetFile, kPresetFile, 1, kStringsPresetCommands },
    { kS1SourceFile, kS4SourceFile, 1, kStringsSourceCommands },
    { kEffectFile, kModArpFile, 1, kStringsModuleCommands },
    { kSimplePolyphony, kSimplePolyphony, 1, kStringsPolyphonies },
    { kSimpleArpTrig, kSimpleArpTrig, 1, kStringsSimpleArpTriggers },
    { kGuiImportMapping, kGuiImportMapping, 1, kStringsImportKinds },
    { kGuiImportMaxSize, kGuiImportMaxSize, 1, kStringsImportMappings },
    { kGuiSeqEditMode, kGuiSeqEditMode, 1, kStringsStepModes },
};

char const* const* getMenuTexts(int id, int& iCount)
{
    iCount = 0;
    // Finds the first row that begins after the identifier, so the row before it is the only
    // candidate. This relies on m_iFirst rising through the table: a row in the wrong place raises
    // no error, but its menu, or that of a neighbour, may no longer be found.
    TMenu const* pMenu = std::upper_bound(std::begin(s_aMenus), std::end(s_aMenus), id,
                                          [](int i, TMenu const& menu) { return i < menu.m_iFirst; });
    // The order of the tests matters. If the identifier lies before the first row, there is no row
    // to step back to, and the first test ends the evaluation before the decrement. Otherwise
    // pMenu moves back to the candidate, and the remaining tests use it to reject identifiers in
    // the gap after its range or between its steps. The count is still 0 then.
    if (pMenu == s_aMenus || id > (--pMenu)->m_iLast || (id - pMenu->m_iFirst) % pMenu->m_iStep)
        return nullptr;
    char const* const* ppTexts = getStringTable(pMenu->m_eTexts, iCount);
    // Shortens the list from its end while the pointer stays the same, so the remaining items keep
    // their positions. The loop menus of envelopes offer the first 4 loop modes this way.
    if (pMenu->m_iCount)
        iCount = pMenu->m_iCount;
    return ppTexts;
}
}
