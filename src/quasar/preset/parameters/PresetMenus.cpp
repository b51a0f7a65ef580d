/*
 * Answers what hosts and menus should show for a parameter in the present state of the sound: its
 * texts, the number of values, whether it or one of its items appears, the range of its modulation
 * and its help entry. Many answers depend on another setting, such as the type chosen for a
 * modulation slot or the effect in a rack's slot, so they change when that setting does.
 * isParamItemVisible uses getValueCount to leave out modulators that aren't in use, without
 * renumbering the rest.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/preset/parameters/ParameterMenus.h"
#include <algorithm>

// Items and value counts that depend on the sound, hidden parameters, and help texts
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

// Parameters that choose a modulator for a slot or for an envelope follower, and the type of modulators that they
// choose from
static bool IsModSlotIndex(int id) { return id >= kMr1Id && id <= kM10Id && (id - kMr1Id) % 5 == 0; }
static bool IsFollowerSource(int id) { return id >= kEf1Src && id <= kEf16Src; }
// A slot's type is the parameter just before its index, and slots repeat every five ids; followers
// keep their types in a separate block, so kEf1Src + 3 belongs to kEf1Type + 3. Ids of other kinds
// mustn't get here.
static int ChosenModType(QuasarPreset& preset, int id)
{
    return preset.getParamInt(IsModSlotIndex(id) ? id - 1 : kEf1Type + (id - kEf1Src), false);
}

// The number of modulators of a type, as menus list them
static int CountOfModulators(QuasarPreset& preset, int iType)
{
    switch (iType) {
    case kModLfo: return preset.LfoNum;
    case kModAhdsr: return preset.AhdNum;
    case kModMseg: return preset.MsgNum;
    case kModSequencer: return preset.SeqNum;
    case kModNoteProperty: return 35;
    case kModPerform: return 17;
    case kModEnvFollower: return preset.EfNum;
    case kModArpSequencer: return 0;
    case kModMidi: return 4;
    default: return 16;
    }
}

static int Texts(StringTableType eTable, char const* const** ppTable)
{
    int iCount;
    *ppTable = getStringTable(eTable, iCount);
    return iCount;
}

int QuasarPreset::getParamStringTable(QuasarParamID id, char const* const** ppTable)
{
    *ppTable = nullptr;
    if (IsModSlotIndex(id) || IsFollowerSource(id)) {
        switch (ChosenModType(*this, id)) {
        case kModLfo:
        case kModAhdsr:
        case kModMseg:
        case kModSequencer: return Texts(kStringsModulators, ppTable);
        case kModNoteProperty: return Texts(kStringsNoteProperties, ppTable);
        case kModPerform: return Texts(kStringsPerformControls, ppTable);
        // For an envelope follower's source this type has a table of its own, while slots list it
        // like any other modulator; getValueCount makes the same distinction and answers 9.
        case kModEnvFollower:
            return Texts(IsFollowerSource(id) ? kStringsFollowerSources : kStringsModulators, ppTable);
        case kModMidi: return Texts(kStringsMidiControls, ppTable);
        default: return 0;
        }
    }
    if (IsQuasarEffectSetting(id)) {
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
        // What a setting means depends on the effect now in its slot, so the same id can have
        // filter types, rolloffs or no texts at all.
        const int iType = SltType[place.m_iRack][place.m_iSlot];
        if (isEffectNonAutoParamAFilter(EffectType(iType), place.m_iPlace))
            return Texts(kStringsFilterTypes, ppTable);
        if (iType == kEffectWaveshaper && (place.m_iPlace == kFxWSPrRoll || place.m_iPlace == kFxWSPoRoll))
            return Texts(kStringsRolloffs, ppTable);
        return 0;
    }
    int iCount;
    *ppTable = getMenuTexts(id, iCount);
    return iCount;
}

static bool IsFilePicker(int id) { return id >= kEffectFileFactory && id <= kModArpFileUser; }

// Names of files without their extension; null: the parameter has no list
static std::vector<std::string> const* FileListOf(QuasarPreset& preset, int id)
{
    const ResourceType eType = fileListParamToResourceType(id);
    if (eType == kNumResourceTypes || (IsFilePicker(id) && preset.getPlugInSubID() == kSampleInstrument))
        return nullptr;
    return preset.getShellInterface()->getResourceFileList(eType, id >= kEffectFileUser && id <= kModArpFileUser);
}

void QuasarPreset::getParamItemValues(QuasarParamID id, std::vector<std::string>& vItems)
{
    char const* const* ppTexts;
    // Sources are tried in turn: a table, the names of parameters, a file list. vItems is replaced
    // in each case, so nothing from an earlier call remains.
    const int iCount = getParamStringTable(id, &ppTexts);
    if (iCount > 0)
        vItems.assign(ppTexts, ppTexts + iCount);
    else if (id == kCSCur)
        vItems = getModulatableParameterNames();
    else if (std::vector<std::string> const* pFiles = FileListOf(*this, id))
        vItems = *pFiles;
    else
        vItems.clear();
}

int QuasarPreset::getValueCount(QuasarParamID id)
{
    if (IsModSlotIndex(id) || IsFollowerSource(id)) {
        const int iType = ChosenModType(*this, id);
        return IsFollowerSource(id) && iType == kModEnvFollower ? 9 : CountOfModulators(*this, iType);
    }
    // One more than the maps in use: 4 values with 3 maps.
    if (id >= kMr1ModMp && id <= kM10ModMp && (id - kMr1ModMp) % 5 == 0)
        return MmpNum + 1;
    if (id >= kMIDICtrlA && id <= kMIDICtrlD)
        return 123;
    if (fileListParamToResourceType(id) != kNumResourceTypes) {
        std::vector<std::string> const* pFiles = FileListOf(*this, id);
        return pFiles ? int(pFiles->size()) : 0;
    }
    switch (id) {
    case kCSCur: return kDEnd + 1; // parameters by their numbers, from 0 on
    case kMmpCur: return MmpNum;
    case kLfoCur: return LfoNum;
    case kAhdCur: return AhdNum;
    case kMsgCur:
    case kMxyCurX:
    case kMxyCurY: return MsgNum;
    case kSeqCur: return SeqNum;
    case kEfCur: return EfNum;
    case kZnCur: return numZones[SCur];
    default: break;
    }
    const QuasarParameterInfo info = parameterInfo(*this, id);
    return info.effectInfo ? info.effectInfo->valueCount : info.record ? info.record->valueCount : 0;
}

// Which parameters and items hosts and menus show

static bool In(int id, int iFirst, int iLast) { return id >= iFirst && id <= iLast; }

// Whether a parameter has no effect because its element, or another feature that it needs, is off in its source
static bool IsOfSilentElement(QuasarPreset& preset, int id, int iSource)
{
    SourceSettings const& source = preset.sources[iSource];
    if (In(id, kAAdSym, kDAdSym) && !source.AdShMd)
        return true; // a sine has none
    if (In(id, kAIntKSw, kDIntKSw) && !preset.hasIntKeyswitches(iSource))
        return true;
    // An element's ids lie in several ranges, and all of them have to be listed. A parameter added
    // outside them would still be shown while its element is off.
    if (!source.AdOn && (In(id, kAAdVol, kDAdDet) || In(id, kAAdEP1, kDAdEP12) || In(id, kAAdMode, kDAdEfT3)))
        return true;
    if (!source.VAOn && (In(id, kAVAVol, kDVANOsc) || In(id, kAVAShpe, kDVAShpe)))
        return true;
    if (!source.NsOn && (In(id, kANsVol, kDNsHp) || In(id, kANsShpe, kDNsShpe)))
        return true;
    if (!source.GrOn && (In(id, kAGrVol, kDGrRPan) || In(id, kAGrTaps, kDGrStOf) || In(id, kAGrSpac, kDGrSpac) ||
                         In(id, kAGrMode, kDGrSRev)))
        return true;
    if (!source.SpOn && (In(id, kASpVol, kDSpLp) || In(id, kASpEP1, kDSpEP8) || In(id, kASpMode, kDSpEfT2)))
        return true;
    if (!source.FmtAOn && (In(id, kAFmtASh, kDFmtASm) || In(id, kAFmtAKT, kDFmtACe)))
        return true;
    return !source.FmtSOn && (In(id, kAFmtSSh, kDFmtSSe) || In(id, kAFmtSS1, kDFmtSS4));
}

// Whether a parameter belongs to a modulator beyond those in use
static bool IsOfUnusedModulator(QuasarPreset& preset, int id)
{
    static constexpr struct
    {
        QuasarParamID m_eFirst, m_eLast;
        TShared<int> QuasarSettings::*m_pCount;
        // How many ids one setting takes, one for each modulator; the modulation maps have their
        // own number.
        int m_iMembers = kQuasarModulators;
    } kFamilies[] = {
        { kLfo1Rate, kLfo16Phase, &QuasarSettings::LfoNum },
        { kLfo1Trig, kLfo16Sync, &QuasarSettings::LfoNum },
        { kAhd1Attck, kAhd16Relse, &QuasarSettings::AhdNum },
        { kAhd1Trig, kAhd16RelsS, &QuasarSettings::AhdNum },
        { kMsg1Trig, kMsg16Loop, &QuasarSettings::MsgNum },
        { kSeq1Shuff, kSeq16Relse, &QuasarSettings::SeqNum },
        { kSeq1Trig, kSeq16NStep, &QuasarSettings::SeqNum },
        { kEf1Gain, kEf16Relse, &QuasarSettings::EfNum },
        { kEf1Type, kEf16Src, &QuasarSettings::EfNum },
        { kMmp1SnapX, kMmp32Mode, &QuasarSettings::MmpNum, kQuasarModMaps },
    };
    // With 16 modulators, kLfo1Rate + 18 is the second setting of LFO 18 % 16 = 2, the third one;
    // it is unused if LfoNum is 2 or less.
    for (const auto& family : kFamilies)
        if (In(id, family.m_eFirst, family.m_eLast))
            return (id - family.m_eFirst) % family.m_iMembers >= preset.*family.m_pCount;
    return false;
}

static int ArpOf(int id) // -1: not a parameter of one arpeggiator
{
    if (In(id, kSAArpCur, kS4ArpLat))
        return (id - kSAArpCur) % kQuasarArps;
    if (In(id, kSAArpTrig, kS4ArpQuant))
        return (id - kSAArpTrig) % kQuasarArps;
    // Here the patterns of one arpeggiator follow each other, so a division finds it; in the other
    // ranges neighbouring ids belong to different arpeggiators, so the remainder does. With 16
    // patterns, offset 18 is arpeggiator 1.
    if (In(id, kSAArp1NStep, kS4Arp16NStep))
        return (id - kSAArp1NStep) / kQuasarArpPatterns;
    if (In(id, kSAArpSync, kS4ArpCycleReset))
        return (id - kSAArpSync) % kQuasarArps;
    return -1;
}

bool QuasarPreset::isParamHidden(QuasarParamID id)
{
    const QuasarParameterInfo info = parameterInfo(*this, id);
    if (!info.record || info.flags() & kParamHidden)
        return true;
    // The switches of the sources stay visible while a source is off, or it couldn't be turned on
    // again from there. They must pass before the test of On below.
    if (In(id, kAOn, kDOn))
        return false;
    if (info.type() == kParamText && fileListParamToResourceType(id) == kNumResourceTypes)
        return true;

    const int iSource = info.record->source;
    const bool bMain = In(id, 1, kDEnd) || In(id, kQAS1SynthModeParam1, kQAS4SynthModeParam4);
    if (iSource >= 0 && (!sources[iSource].On || IsOfSilentElement(*this, id, iSource)))
        return true;
    if (bMain && info.record->category == kCategoryNone)
        return true;
    // Portamento exists once for each source and once for all. With PerSrcVc at 0 only kPorto
    // shows, with 1 only the four others.
    if (In(id, kS1Porta, kS4Porta) ? !PerSrcVc : id == kPorto && PerSrcVc > 0)
        return true;
    if (In(id, kZnNum, kStCtlTo) || IsOfUnusedModulator(*this, id))
        return true;
    // Arpeggiator 0 and the others exclude each other. With ArpSourc at 0 only arpeggiator 0
    // shows; at 2, arpeggiator 0 is hidden and this test lets all the others through, not just
    // one.
    if (const int iArp = ArpOf(id); iArp >= 0 && (iArp == 0) != (ArpSourc == 0))
        return true;

    if (In(id, kContrl1, kXyPad2y)) // users name them, so the name isn't checked
        return false;
    const std::string sName = getParamName(id, true, false, true); // checked last, because it takes longest
    return sName.empty() || (sName.size() > 6 && sName.find("(empty)") != std::string::npos) ||
           (!bMain && sName.find("Leg") != std::string::npos);
}

bool QuasarPreset::isParamItemEnabled(QuasarParamID id, int iItem)
{
    // Type parameters are every second id in this range. The items from kEffectOldDelay to
    // kEffectOldBandReject can't be chosen, though this function doesn't hide them.
    if (In(id, kSlt1Type, kSlt16Tp4) && (id - kSlt1Type) % 2 == 0)
        return iItem < kEffectOldDelay || iItem > kEffectOldBandReject;
    if (In(id, kMIDICtrlA, kMIDICtrlD)) // between "Off", "Learn" and the controllers are lines and a title
        return iItem != 1 && iItem != 3 && iItem != 4;
    return !(id == kSimplePolyphony && iItem == kPolyphonyCustomized);
}

static bool IsOneOf(int iItem, std::initializer_list<int> items)
{
    return std::find(items.begin(), items.end(), iItem) != items.end();
}

bool QuasarPreset::isParamItemVisible(QuasarParamID id, int iItem)
{
    if (id == kCSCur) // its items are parameters
        return getParameterInfoRecord(iItem) && getParameterType(iItem) == kParamModulated &&
               !isParamHidden(QuasarParamID(iItem));
    if (getParamString(id, float(iItem), true).empty())
        return false;
    if ((In(id, kMr1Type, kM10Type) && (id - kMr1Type) % 5 == 0) || In(id, kEf1Type, kEf16Type))
        return iItem != kModArpSequencer;
    if (In(id, kAAdEfT1, kDAdEfT1))
        return IsOneOf(iItem, { 0, kAdditiveAmpHarmonic, kAdditiveAmpVA, kAdditiveAmpNoise });
    if (In(id, kAAdEfT2, kDAdEfT2))
        return IsOneOf(iItem, { 0, kAdditiveDissBeating, kAdditiveDissStretch, kAdditiveDissShift,
                                kAdditiveDissCentroid, kAdditiveDissNoise });
    if (In(id, kAAdEfT3, kDAdEfT3))
        return IsOneOf(iItem, { 0, kAdditiveEffSpread, kAdditiveEffAutopan, kAdditiveEffStrum, kAdditiveEffEq,
                                kAdditiveEffComb, kAdditiveEffFilter, kAdditiveEffReverb });
    if (IsModSlotIndex(id) || IsFollowerSource(id)) {
        const int iType = ChosenModType(*this, id);
        switch (iType) {
        case kModNone: return false;
        // Items 26 and 27 are left out without moving the later ones: item 28 keeps its number.
        case kModNoteProperty: return iItem < 35 && iItem != 26 && iItem != 27;
        case kModArpSequencer: return true;
        default: return iItem < getValueCount(id);
        }
    }
    // Has to match RunModuleCommand: items 5 to 7 work only for the sequencer and 8 only for the
    // arpeggiator, and item 4 does nothing for kModLfoFile and kModMmpFile.
    switch (id) { // module menus; all have the same items
    case kModArpFile: return !In(iItem, 5, 7);
    case kEffectFile:
    case kModAhdFile:
    case kModMsgFile:
    case kModEfFile: return !In(iItem, 5, 8);
    case kModLfoFile:
    case kModMmpFile: return !In(iItem, 4, 8);
    case kModSeqFile: return iItem != 8;
    default: return true;
    }
}

// How far modulation moves a parameter. Only for display: the widths of all slots add up
void QuasarPreset::getParamMinMax(int id, float& fMin, float& fMax, bool bMaster)
{
    fMin = fMax = 0;
    ControlSignal* pSignal = getControlSignal(QuasarParamID(id), bMaster, -1, -1, -1, false);
    if (!pSignal)
        return;
    fMin = fMax = pSignal->m_fValue;
    const int iSlots = pSignal->m_uNumModulators;
    // A level shows the range from 0 up to its set value as soon as it has a slot, whatever the
    // depths are.
    if (parameterInfo(*this, id).flags() & kParamLevel) {
        if (iSlots)
            fMin = 0;
    } else {
        // If the parameter is itself the depth of a slot, its modulators count half; those of a
        // via signal keep the full factor.
        const bool bDepth = In(id, kMr1Depth, kM10Depth) && (id - kMr1Depth) % 5 == 0;
        const auto widen = [&](ControlSignal const& signal, int i, float fFactor) {
            // A slot's depth is centred on 0.5: at factor 1, 0.75 gives 2 * 0.25 = 0.5. A bipolar
            // modulator spreads that as 0.25 to each side, any other moves only the upper end by
            // 0.5. A depth of 0.25 gives -0.5, which lowers the minimum instead.
            const float fDepth = 2 * (signal.getSlotDepth(i) - 0.5f) * fFactor;
            if (isModBiPolar(signal.getSlotSelector(i), signal.getSlotId(i))) {
                fMin -= std::abs(fDepth) / 2;
                fMax += std::abs(fDepth) / 2;
            } else
                (fDepth < 0 ? fMin : fMax) += fDepth;
        };
        for (int i = 0; i < iSlots; ++i) {
            if (!pSignal->isSlotActive(i) || !pSignal->getSlotSelector(i))
                continue;
            widen(*pSignal, i, bDepth ? 0.5f : 1.0f);
            // The modulators of the slot's own signal widen the range by their full depth, one
            // level down and no further. The signal may be null.
            ControlSignal const* pVia = pSignal->getSlotSignal(i);
            for (int j = 0; pVia && j < pVia->m_uNumModulators; ++j)
                if (pVia->isSlotActive(j) && pVia->getSlotSelector(j))
                    widen(*pVia, j, 1.0f);
        }
    }
    fMin = std::clamp(fMin, 0.0f, 1.0f);
    fMax = std::clamp(fMax, 0.0f, 1.0f);
}

// Help

bool QuasarPreset::getQuickHelpID(QuasarParamID id, unsigned short& uTable, unsigned short& uGroup,
                                  unsigned short& uEntry, std::string& sFilter)
{
    const bool bSample = getPlugInSubID() == kSampleInstrument;
    uTable = 313;
    // Effects come first, because their help depends on the type in the slot and not on the id
    // alone. Kind 3 gives group 34; place 2 gives entry 3 for a parameter and 35 otherwise. Kind 0
    // has no help.
    if (const TQuasarEffectPlace place = QuasarEffectPlaceOf(id); place.m_iRack >= 0) {
        const int iKind = getEffectTypeIndex(SltType[place.m_iRack][place.m_iSlot]);
        if (!iKind)
            return false;
        uGroup = uint16_t(iKind + 31);
        uEntry = uint16_t(place.m_iPlace + (place.m_bParam ? 1 : 33));
        createQuickHelpFilterExtension(id, sFilter);
        return true;
    }

    // Replaces an id that stands for the current source by that source's own, so the ranges below
    // can be compared.
    const int idHere = getParamIDResolvingCurrSource(id, false);
    if (In(idHere, kAAdEP1, kDAdEP12) || In(idHere, kASpEP1, kDSpEP8)) {
        const bool bAdditive = In(idHere, kAAdEP1, kDAdEP12);
        // The source changes fastest, then the place, then the slot: offset 27 is source 3, place
        // 2, slot 1.
        const int i = idHere - (bAdditive ? kAAdEP1 : kASpEP1), iSource = i % 4, iPlace = i / 4 % 4, iSlot = i / 16;
        const int iType = bAdditive ? sources[getMasterAdditiveSource(iSource)].AdEfT[iSlot]
                                    : sources[getMasterSpectralSource(iSource)].SpEfT[iSlot];
        uGroup = bAdditive ? (bSample ? 367 : 16) : (bSample ? 368 : 17);
        // Four entries for each type: type 1 begins at entry 1, and type 2 with place 2 gives 2 +
        // 8 - 3 = 7. Type 0 has none, so the result is false and the entry is meaningless.
        uEntry = uint16_t(iPlace + 4 * iType - 3);
        return iType != 0;
    }

    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    const int idHelp = pRecord ? int(pRecord->quickHelpID) : 0;
    if (!idHelp)
        return false;
    // Help ids from kGuiPageCur on have a group of their own, counted from 1, in both instruments;
    // smaller ones are used as they are.
    const bool bEditor = idHelp >= kGuiPageCur;
    uGroup = bEditor ? 1 : bSample ? 366 : 0;
    uEntry = uint16_t(bEditor ? idHelp - kGuiPageCur + 1 : idHelp);
    createQuickHelpFilterExtension(id, sFilter);
    return true;
}

static std::string WithoutSpaces(std::string s)
{
    s.erase(std::remove(s.begin(), s.end(), ' '), s.end());
    return s;
}

// Knobs that do something special have a help text for the filter's type
void QuasarPreset::createQuickHelpFilterExtension(QuasarParamID id, std::string& sExtension)
{
    bool bOn;
    const int iType = getFilterTypeForParam(getParamIDResolvingCurrSource(id, true), bOn);
    int iCount;
    char const* const* ppTypes = getStringTable(kStringsFilterTypes, iCount);
    if (iType < 0 || iType >= iCount)
        return;
    std::string sName = getParamName(id, false, false, true);
    const std::string sKnob = WithoutSpaces(getFilterDisplayName(sName, id, false, false));
    const std::string sType = WithoutSpaces(ppTypes[iType]);
    // Type Peaking with knob Res gives "PeakingRes", while the three common knobs of other
    // filters, Formant aside, leave sExtension as it was. Any other knob gets the type's name in
    // front for every filter.
    const bool bUsual = sKnob == "Res" || sKnob == "Drive" || sKnob == "Cutoff";
    if (!bUsual || sType == "Formant" || sType == "Peaking")
        sExtension = sType + sKnob;
}
}
