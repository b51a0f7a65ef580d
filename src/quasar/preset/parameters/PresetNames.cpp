/*
 * Builds the texts under which parameters are shown: names, units and categories. The name and
 * unit of a knob in an effect rack, of a partial or spectral effect, or of a filter follow the
 * type now chosen in the preset, so these cases are tried before the fixed record of the id, which
 * serves as the fallback. Ids that stand for the current source are resolved through
 * getParamIDResolvingCurrSource, so results depend on the present SCur as well. Labels and
 * category names stored in the preset win over the fixed ones. An id without a record gives an
 * empty string.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/ShellInterface.h"
#include "quasar/StringTables.h"
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/preset/parameters/PartialEffects.h"

// Names, units and categories. Knobs of filters and effects are named after their present function.
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

// Both ranges are laid out alike: the source changes fastest, then the place within the effect,
// then the slot. PartialEffectName and getParamLabel take ids apart on that basis.
static bool IsAdditiveEffectParam(int id) { return id >= kAAdEP1 && id <= kDAdEP12; }
static bool IsSpectralEffectParam(int id) { return id >= kASpEP1 && id <= kDSpEP12; }

// Name of a parameter of the effects on partials and spectra; empty where there is no such effect
static std::string PartialEffectName(QuasarPreset& preset, int id, bool bPrefix, bool bLetter)
{
    const bool bAdditive = IsAdditiveEffectParam(id);
    // With i = 22 this gives source 2, place 1 and slot 1: 22 % 4 = 2, 22 / 4 % 4 = 1, 22 / 16 =
    // 1.
    const int i = id - (bAdditive ? kAAdEP1 : kASpEP1), iSource = i % 4, iPlace = i / 4 % 4, iSlot = i / 16;
    if (bAdditive) {
        // The type comes from the master of the source, while iSource itself is passed on, so a
        // letter in the name is still that of the source asked for.
        const int iType = preset.sources[preset.getMasterAdditiveSource(iSource)].AdEfT[iSlot];
        return preset.getAdditiveEffectParamName(AdditiveEffectType(iType), iPlace, iSource, bPrefix, bLetter);
    }
    if (iSlot > 1)
        return {}; // there is no third slot
    const int iType = preset.sources[preset.getMasterSpectralSource(iSource)].SpEfT[iSlot];
    return preset.getSpectralEffectParamName(SpectralEffectType(iType), iPlace, iSource, bPrefix, bLetter);
}

// Tries the special names in turn and returns the first that is not empty. Without bDisplay the
// result is a key instead of a text for display, and bShort matters for a single parameter.
std::string QuasarPreset::getParamName(int id, bool bDisplay, bool bShort, bool bWithContext)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord || id == kGuiParamEntry)
        return {};
    if (id == kMidiMonoPitchbendRange && bShort)
        return "Mono PB Range";
    std::string sName;
    // An empty label is no error: the name then comes from the record further down.
    if (bDisplay && id >= kContrl1 && id <= kXyPad2y)
        sName = labels[id - kContrl1];
    if (!sName.empty())
        return sName;

    // A rack index below zero means that the id is not in an effect rack. An empty slot leaves
    // sName empty, so the lookup goes on to the record.
    if (const TQuasarEffectPlace place = QuasarEffectPlaceOf(id); place.m_iRack >= 0) {
        if (bDisplay)
            sName =
                getEffectParamDisplayName(place.m_bParam, place.m_iRack, place.m_iSlot, place.m_iPlace, bWithContext);
        else if (EffectParameterInfo const* pInfo = parameterInfo(*this, id).effectInfo)
            sName = pInfo->key;
    } else if (IsAdditiveEffectParam(id) || IsSpectralEffectParam(id))
        sName = PartialEffectName(*this, id, bDisplay, bDisplay && bWithContext);
    if (!sName.empty())
        return sName;

    if (!bDisplay)
        return pRecord->key;
    sName = pRecord->name;
    // Needed as an output argument; the name does not depend on whether the filter is on.
    bool bOn;
    if (getFilterTypeForParam(getParamIDResolvingCurrSource(QuasarParamID(id), true), bOn) >= 0)
        return getFilterDisplayName(sName, id, bWithContext, bWithContext);
    return sName;
}

// Bypasses labels and effect types, so the key stays the same whatever the preset contains.
std::string QuasarPreset::getUnmodifiedParamName(int id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord ? pRecord->key : "";
}

// Returns the first prefix that matches and cuts it from sName: "Filter 1 Cutoff" returns "Filter
// 1" and leaves "Cutoff". Without a match sName stays as it is and the result is empty.
std::string QuasarPreset::getPrefixAndRemoveFromName(std::string& sName)
{
    for (char const* pPrefix :
         { "Additive", "Spectral", "Granular", "Sampler", "Formant", "Pitch", "VA", "Noise", "Filter 1", "Filter 2",
           "Filter 3", "LFO", "AHDSR", "MSEG", "Sequencer", "EnvFollow", "Arp" }) {
        // A name that is no longer than the prefix is skipped, which also keeps the index
        // sPrefix.size() below within the name.
        const std::string sPrefix = pPrefix;
        if (sName.size() <= sPrefix.size() || sName.compare(0, sPrefix.size(), sPrefix))
            continue;
        // The comparison counts as 1 or 0, so one space after the prefix goes too, if there is
        // one.
        sName.erase(0, sPrefix.size() + (sName[sPrefix.size()] == ' '));
        return sPrefix;
    }
    return {};
}

// The name as a target of modulation: with the letter of its source and the number of its modulator
std::string QuasarPreset::getParamCSDisplayName(int id, int iModulator)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord || id > kMIDICtrlBipolar)
        return {};
    const TFilterKnob knob = filterKnobOf(id);
    std::string sName = pRecord->name;
    // These names depend on the effect in the slot, so getParamName builds them, with their
    // context.
    if (QuasarEffectPlaceOf(id).m_iRack >= 0 || IsAdditiveEffectParam(id) || IsSpectralEffectParam(id))
        sName = getParamName(id, true, false, true);
    else if (bool bOn; getFilterTypeForParam(getParamIDResolvingCurrSource(QuasarParamID(id), true), bOn) >= 0)
        sName = getFilterDisplayName(sName, id, true, false);

    // A base id without the modulator flag marks a parameter of the current source: SCur = 2
    // appends " C". Otherwise a knob of a particular source's filter gets the letter of that
    // source.
    if (pRecord->currentSourceBaseID && !(pRecord->flags & kParamOfModulator))
        sName += { ' ', char('A' + SCur) };
    else if (knob.m_iSource >= 0)
        sName += { ' ', char('A' + knob.m_iSource) };

    // Indices count from 0 but are shown from 1, so modulator 4 turns "%d" into "5". A negative
    // iModulator means the one whose modulation is shown.
    if (const size_t uPlace = sName.find("%d"); uPlace != std::string::npos) {
        const int iNumber = iModulator >= 0 ? iModulator : getCurrentParamIndex(QuasarParamID(id), true);
        sName.replace(uPlace, 2, std::to_string(iNumber + 1));
    }
    return sName;
}

// Units

std::string QuasarPreset::getParamLabel(int id)
{
    // Goes from the most specific unit to the most general: rack effect, partial or spectral
    // effect, glide, then filters and the record.
    if (id > kMIDICtrlBipolar)
        return {};
    if (const TQuasarEffectPlace place = QuasarEffectPlaceOf(id); place.m_iRack >= 0) {
        char const* pUnit;
        effectValueForm(*this, place, pUnit);
        return pUnit;
    }
    // Takes the current source itself, not its morph master; the master is looked up below just to
    // read the effect type.
    const int idHere = getParamIDResolvingCurrSource(QuasarParamID(id), false);
    if (IsAdditiveEffectParam(idHere) || IsSpectralEffectParam(idHere)) {
        const bool bAdditive = IsAdditiveEffectParam(idHere);
        const int i = idHere - (bAdditive ? kAAdEP1 : kASpEP1), iSource = i % 4, iSlot = i / 16;
        TPartialEffect const* pEffect =
            bAdditive   ? getAdditiveEffect(sources[getMasterAdditiveSource(iSource)].AdEfT[iSlot])
            : iSlot < 2 ? getSpectralEffect(sources[getMasterSpectralSource(iSource)].SpEfT[iSlot])
                        : nullptr;
        // An empty unit does not end the search; the general lookup at the end then decides.
        if (pEffect && pEffect->m_aPlaces[i / 4 % 4].m_pUnit[0])
            return pEffect->m_aPlaces[i / 4 % 4].m_pUnit;
    }
    // The unit of a glide time depends on the mode of its own arpeggiator, so the id has to be
    // matched to an index first.
    for (int iArp = 0; iArp < kQuasarArps; ++iArp)
        if (idHere == QuasarGlide(iArp))
            return PortMode[iArp] ? "ms" : "%";
    return getLabelStringWithFilterCheck(id);
}

std::string QuasarPreset::getLabelStringWithFilterCheck(int id)
{
    bool bOn;
    // The filter type is read with the id of the morph master, whereas knob, value and record
    // belong to the current source.
    const int iFilter = getFilterTypeForParam(getParamIDResolvingCurrSource(QuasarParamID(id), true), bOn);
    const QuasarParamID idHere = getParamIDResolvingCurrSource(QuasarParamID(id), false);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(idHere);
    if (!pRecord)
        return {};
    // A null unit means that this filter type has none of its own for the knob, and the record is
    // asked instead.
    if (const TFilterKnob knob = filterKnobOf(idHere); iFilter >= 0 && knob.m_eKnob != kNoFilterKnob)
        if (char const* pUnit = filterKnobUnit(iFilter, knob.m_eKnob, FilterFreqNoteMode))
            return pUnit;
    // Singular for a value of exactly 1; other values take the unit from the record.
    if (idHere >= kAGrDens && idHere <= kDGrDens && getParamInt(idHere, true) == 1)
        return "grain";
    if (pRecord->unit[0])
        return pRecord->unit;

    std::string sText, sUnit;
    switch (pRecord->displayKind) {
    // A time or rate that is synced shows no unit, because it is not in seconds or Hertz then.
    case kShowTime: return paramValueForm(*this, id).m_bSync ? "" : "s";
    case kShowRate: return paramValueForm(*this, id).m_bSync ? "" : "Hz";
    // Formats a value of 0 just to obtain the unit; the text is dropped.
    case kShowDepth: displayDepth(0, sText, sUnit); return sUnit;
    case kShowPerform: displayPerformValue(idHere - kContrl1, 0, sText, sUnit); return sUnit;
    default: return {};
    }
}

// Filters

int QuasarPreset::getFilterTypeForParam(int id, bool& bFilterOn)
{
    // Returns -1 for anything but a filter knob. On that path bFilterOn may be left unset, so
    // callers should read it only after a result of 0 or more.
    if (const TQuasarEffectPlace place = QuasarEffectPlaceOf(id); place.m_iRack >= 0) {
        bFilterOn = true;
        const int iEffect = SltType[place.m_iRack][place.m_iSlot];
        const TFilterKnob knob = place.m_bParam ? effectFilterKnobOf(iEffect, place.m_iPlace) : TFilterKnob();
        if (knob.m_eKnob == kNoFilterKnob)
            return -1;
        // The type is stored as a fraction of 38 and rounded to the nearest whole number: 0.5
        // gives 19 + 0.5, cut to 19.
        return int(38 * effectSettings[place.m_iRack][place.m_iSlot][knob.m_iTypePlace] + 0.5f);
    }
    const TFilterKnob knob = filterKnobOf(getParamIDResolvingCurrSource(QuasarParamID(id), false));
    if (knob.m_eKnob == kNoFilterKnob)
        return -1;
    // A negative source denotes one of the main filters, which belong to no source.
    FilterSettings const& filter =
        knob.m_iSource < 0 ? mainFilters[knob.m_iFilter] : sources[knob.m_iSource].F[knob.m_iFilter];
    bFilterOn = filter.On;
    return filter.Type;
}

// "Filter 1 Cutoff A" becomes "Filter 1 Note A"; without the prefix "Note A", without the letter "Filter 1 Note"
std::string QuasarPreset::getFilterDisplayName(std::string& sName, int id, bool bKeepPrefix, bool bWithSource)
{
    // Changes sName in place and returns a copy of it. A parameter that is no filter knob keeps
    // its name.
    bool bOn;
    const QuasarParamID idHere = getParamIDResolvingCurrSource(QuasarParamID(id), true);
    const int iType = getFilterTypeForParam(idHere, bOn);
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    const EFilterKnob eKnob =
        (place.m_iRack < 0 ? filterKnobOf(idHere)
                           : effectFilterKnobOf(SltType[place.m_iRack][place.m_iSlot], place.m_iPlace))
            .m_eKnob;
    if (iType < 0 || eKnob == kNoFilterKnob)
        return sName;

    // The last two characters are the space and the letter, as in " A". They are set aside first,
    // or the step below would take the letter for the last word.
    const bool bOfSource = filterKnobOf(id).m_iSource >= 0 && sName.size() > 2;
    const std::string sLetter = bOfSource ? sName.substr(sName.size() - 2) : "";
    if (bOfSource)
        sName.resize(sName.size() - 2);
    // "Filter 1 Cutoff" has its last space at 8 and is cut to the 9 characters "Filter 1 ".
    // Without a space, npos + 1 wraps to 0 and the whole name is replaced.
    sName.resize(bKeepPrefix ? sName.rfind(' ') + 1 : 0); // keeps all words but the last
    sName += filterKnobName(iType, eKnob);
    if (bWithSource)
        sName += sLetter;
    return sName;
}

// Effects

std::string QuasarPreset::getEffectParamDisplayName(bool bAuto, int iRack, int iSlot, int iPlace, bool bWithPrefix)
{
    // Checked before SltType is indexed; a place outside the racks gives an empty name.
    const bool bThere = iRack >= 0 && iRack < kQuasarRacks && iSlot >= 0 && iSlot < kQuasarRackSlots;
    EffectParameterInfo const* pInfo = bThere ? getEffectParameterInfo(SltType[iRack][iSlot], bAuto, iPlace) : nullptr;
    if (!pInfo)
        return {};
    if (!bWithPrefix)
        return pInfo->name;
    // Rack 0 is M, rack 1 is A, and slots are shown from 1: rack 1, slot 2 becomes "FX A03 " and
    // the name.
    return std::string("FX ") + "MABCD"[iRack] + formatString("%02d", iSlot + 1) + " " + pInfo->name;
}

std::string QuasarPreset::getAdditiveEffectParamName(AdditiveEffectType eType, int iPlace, int iSource,
                                                     bool bWithPrefix, bool bWithSource)
{
    return additiveEffectParamName(eType, iPlace, iSource, bWithPrefix, bWithSource);
}

std::string QuasarPreset::getSpectralEffectParamName(SpectralEffectType eType, int iPlace, int iSource,
                                                     bool bWithPrefix, bool bWithSource)
{
    return spectralEffectParamName(eType, iPlace, iSource, bWithPrefix, bWithSource);
}

// iType -1: the type in the slot
float QuasarPreset::getAdditiveEffectParamDefaultValue(int iSource, int iParam, int iType) const
{
    // iParam runs through three slots of four places, so 6 is place 2 of slot 1.
    if (iParam < 0 || iParam >= 12)
        return 0;
    const int iHere = iType < 0 ? sources[iSource].AdEfT[iParam / 4].Get() : iType;
    // With no effect in the slot the default comes from the record. The offset follows the layout
    // of the ids: four sources for each place.
    if (iHere == kAdditiveNone)
        return getParameterInfoRecord(kAAdEP1 + (4 * iParam + iSource))->defaultValue.m_f;
    TPartialEffect const* pEffect = getAdditiveEffect(iHere);
    return pEffect ? pEffect->m_aPlaces[iParam % 4].m_fDefault : 0;
}

float QuasarPreset::getSpectralEffectParamDefaultValue(int iSource, int iParam, int iType) const
{
    // Spectral effects have two slots, hence 8 parameters instead of 12.
    if (iParam < 0 || iParam >= 8)
        return 0;
    const int iHere = iType < 0 ? sources[iSource].SpEfT[iParam / 4].Get() : iType;
    // Place 0 is excepted: even without an effect its default comes from the effect table, or is 0
    // if there is no entry.
    if (iHere == kSpectralNone && iParam % 4)
        return getParameterInfoRecord(kASpEP1 + (4 * iParam + iSource))->defaultValue.m_f;
    TPartialEffect const* pEffect = getSpectralEffect(iHere);
    return pEffect ? pEffect->m_aPlaces[iParam % 4].m_fDefault : 0;
}

// Categories

std::string QuasarPreset::getCategoryName(QuasarParamCategory eCategory)
{
    int iCount;
    char const* const* ppNames = getStringTable(kStringsCategories, iCount);
    if (eCategory <= kCategoryNone || eCategory >= iCount)
        return {};
    // A name set in the preset wins. Setting an empty one therefore brings back the name from the
    // table.
    const std::string sName = m_aCategoryNames[eCategory];
    return sName.empty() ? ppNames[eCategory] : sName;
}

void QuasarPreset::setCategoryName(QuasarParamCategory eCategory, std::string const& sName)
{
    if (eCategory >= 0 && eCategory < kNumQuasarCategories)
        m_aCategoryNames[eCategory] = sName;
}

void QuasarPreset::setEffectCategoryName(int iRack, int iSlot, std::string const& sEffect)
{
    // Every rack takes one category more than it has slots, so the next rack begins
    // kQuasarRackSlots + 1 further on.
    const auto eCategory = QuasarParamCategory(kCategoryEffects + 1 + iRack * (kQuasarRackSlots + 1) + iSlot);
    const std::string sOld = getCategoryName(eCategory);
    // Keeps the part up to the colon and renews the rest: for slot 2, "X:old" becomes "X:03 " and
    // the effect. A name without a colon is left alone.
    if (const size_t uColon = sOld.find(':'); uColon != std::string::npos)
        setCategoryName(eCategory, sOld.substr(0, uColon + 1) + formatString("%02d", iSlot + 1) + " " + sEffect);
}

std::vector<std::string> QuasarPreset::getModulatableParameterNames()
{
    // The position in the list equals the id, so entries must not be dropped or moved. Each id
    // from 1 to kDEnd needs a record, as it is read without a check.
    std::vector<std::string> vNames(kDEnd + 1); // 0 is no parameter
    for (int id = 1; id <= kDEnd; ++id) {
        const std::string sCategory = getCategoryName(QuasarParamCategory(getParameterInfoRecord(id)->category));
        vNames[id] = (sCategory.empty() ? "" : sCategory + ":") + getParamName(id, true, false, true);
    }
    return vNames;
}

void QuasarPreset::updateModulatableParameterNames() { getShellInterface()->broadcastParameterMenuItemsChange(kCSCur); }

// A performance control is named after the first parameter that it modulates
std::string QuasarPreset::getAutoGeneratedName(int iControl)
{
    // Looks for an active slot whose selector is a performance control with this index. A null
    // signal ends the loop at once and counts as not modulated.
    const auto modulates = [&](ControlSignal const* pSignal) {
        for (int i = 0; pSignal && i < pSignal->m_uNumModulators; ++i)
            if (pSignal->isSlotActive(i) && pSignal->getSlotSelector(i) == kModPerform &&
                pSignal->getSlotId(i) == iControl)
                return true;
        return false;
    };
    // After kDEnd the search jumps to kAOn and leaves out the ids between. The lowest matching id
    // decides the name; depths of modulation are passed over.
    for (int id = 1; id <= kMIDICtrlBipolar; id = id == kDEnd ? int(kAOn) : id + 1)
        if (getParameterType(id) == kParamModulated && !(getParameterInfoRecord(id)->flags & kParamModDepth) &&
            modulates(getCSParamValue(QuasarParamID(id), false)))
            return getParamName(id, false, false, true);
    return {};
}

void QuasarPreset::updateHostParameterList()
{
    // While broadcasts of values are suppressed no refresh is requested, and none is queued here
    // for later.
    if (!getShellInterface()->isValueBroadcastSuppressed())
        getShellInterface()->requestParameterListRefresh();
}
}
