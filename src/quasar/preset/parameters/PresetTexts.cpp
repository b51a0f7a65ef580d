/*
 * Converts parameter values to the text shown for them, and typed text back to values.
 * getParamString and convertStringToValue resolve the id, look up its record and branch on the
 * display kind to lists, filters, effects, depths or performance controls. Both directions share
 * the same helpers, so a new kind has to be handled in both. A value of -1 asks getParamString for
 * the current value; from a conversion it means that the text couldn't be read. Depths also depend
 * on the target in CSCur, and performance controls on what they modulate at the moment.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/StringTables.h"
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/preset/parameters/PartialEffects.h"
#include <algorithm>

// Texts of parameter values, and the values of texts. Whatever a parameter shows can be typed, too.
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

// Whether the LFO or AHDSR that a time or rate belongs to is synced; envelope followers never are
static bool IsSynced(QuasarPreset& preset, QuasarParamID id)
{
    // Ids that mean "the current modulator" have to become numbered ones first, as the ranges
    // below hold only those.
    id = preset.getParamIDResolvingCurrMod(id);
    // The range holds one block of kQuasarModulators ids for each kind of parameter, so the
    // remainder is the modulator: kLfo1Rate + kQuasarModulators + 2 gives index 2, the third LFO.
    if (id >= kLfo1Rate && id <= kLfo16Attck)
        return preset.lfos[(id - kLfo1Rate) % kQuasarModulators].Sync;
    if (id >= kAhd1Attck && id <= kAhd16Relse)
        return preset.ahdsrs[(id - kAhd1Attck) % kQuasarModulators].Sync;
    return false;
}

// Collects what displayValue and convertValue must know besides the number. Both directions call
// this with the same id, so a typed text is read in the form in which it was shown. An id without
// a record gets kShowByType.
TValueForm paramValueForm(QuasarPreset& preset, int id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    TValueForm form = { pRecord ? pRecord->displayKind : kShowByType };
    switch (form.m_eKind) {
    case kShowTime:
    case kShowRate: form.m_bSync = IsSynced(preset, QuasarParamID(id)); break;
    case kShowArpRate: {
        // kArpRate stands for the arpeggiator chosen in ArpSourc, the other ids for a fixed one.
        // The index is checked before it is used; outside the range, the rate counts as not
        // synced.
        const int iArp = id == kArpRate ? preset.ArpSourc.Get() : id - kSAArpRat;
        form.m_bSync = iArp >= 0 && iArp < kQuasarArps && preset.arps[iArp].Sync;
        break;
    }
    case kShowGlide:
        // QuasarGlide gives the id that belongs to each arpeggiator. If none matches, m_bGlideTime
        // keeps its default.
        for (int iArp = 0; iArp < kQuasarArps; ++iArp)
            if (id == QuasarGlide(iArp))
                form.m_bGlideTime = preset.PortMode[iArp] != 0;
        break;
    case kShowAmplifierGain: form.m_bOldAmplifier = preset.LegEfAmp; break;
    case kShowBeats: form.m_fLoopBeats = preset.getMotionDurationScaled(); break;
    case kShowDelayTime:
    case kShowPhaserRate: { // of old presets; the switch of the effect's slot counts
        // The old id is translated to its place in the rack. A negative rack means that there is
        // no such place, and must be ruled out before effectSettings is indexed. The switch is
        // kept as a float, on above 0.5.
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(preset.convertLegacyEffectParam(QuasarParamID(id)));
        form.m_bSync = place.m_iRack >= 0 && preset.effectSettings[place.m_iRack][place.m_iSlot][kFxDelSync] > 0.5f;
        break;
    }
    default: break;
    }
    return form;
}

// Finds the form in steps that override each other: first the entry of the effect in the slot,
// then its sync switch, and last the form of a filter knob, which replaces all the rest. pUnit is
// set on every path, to an empty text if nothing is known.
TValueForm effectValueForm(QuasarPreset& preset, TQuasarEffectPlace const& place, char const*& pUnit)
{
    pUnit = "";
    const int iEffect = preset.SltType[place.m_iRack][place.m_iSlot];
    EffectParameterInfo const* pInfo = getEffectParameterInfo(iEffect, place.m_bParam, place.m_iPlace);
    // The effect that is now in the slot may have no parameter at this place. The caller then gets
    // a default form and an empty unit.
    if (!pInfo)
        return {};
    pUnit = pInfo->unit;
    TValueForm form = { pInfo->displayKind, pInfo->minValue, pInfo->maxValue };
    form.m_fBase = pInfo->logBase;
    form.m_bOldAmplifier = preset.LegEfAmp;
    // Only places with m_bParam go on: the filter lookup below builds its id with
    // QuasarEffectParam, which numbers those and not the settings.
    if (!place.m_bParam)
        return form;

    if (form.m_eKind == kShowDelayTime || form.m_eKind == kShowPhaserRate) {
        // Delay and phaser keep their sync switch at the same index, so one read serves both. If
        // the indices ever part, this stops the build.
        static_assert(int(kFxDelSync) == int(kFxPhaSync));
        form.m_bSync = preset.effectSettings[place.m_iRack][place.m_iSlot][kFxDelSync] > 0.5f;
        // Only a phaser that runs freely shows Hz. When synced, it keeps the unit of its table
        // entry.
        if (!form.m_bSync && form.m_eKind == kShowPhaserRate)
            pUnit = "Hz";
    }
    const TFilterKnob knob = effectFilterKnobOf(iEffect, place.m_iPlace);
    bool bOn;
    // bOn is required by the call, but its result isn't used here.
    const int iFilter =
        preset.getFilterTypeForParam(QuasarEffectParam(place.m_iRack, place.m_iSlot, place.m_iPlace), bOn);
    // Both are needed: a place that is a filter knob in this effect, and a filter type for it. A
    // negative type means that there is none.
    if (knob.m_eKnob == kNoFilterKnob || iFilter < 0)
        return form;
    const TValueForm knobForm = filterKnobForm(iFilter, knob.m_eKnob, preset.FilterFreqNoteMode);
    // Without a unit of its own, the knob keeps the unit of the effect's entry. Drive is given in
    // octaves whatever unit the filter names.
    if (char const* pKnobUnit = filterKnobUnit(iFilter, knob.m_eKnob, preset.FilterFreqNoteMode))
        pUnit = knob.m_eKnob == kDriveKnob ? "Oct" : pKnobUnit;
    return knobForm;
}

// The text of an item or of a number, both from 0 to iCount - 1
static std::string ItemText(QuasarPreset& preset, QuasarParamID id, int iPosition, int iCount, bool bFromOne)
{
    std::vector<std::string> vItems;
    preset.getParamItemValues(id, vItems);
    // Both assignments belong to the condition. The values 0, 8 and 16 become positions 0, 1 and
    // 2, and the count becomes that of the menu, so that the test below compares like with like.
    if (id == kMidiMonoMode) // at 0, 8 and 16
        iPosition = iPosition == 16 ? 2 : iPosition == 8 ? 1 : iPosition, iCount = int(vItems.size());
    // A menu with fewer texts than iCount isn't used at all, not even for the positions that it
    // has; the number is shown instead.
    if (iPosition >= 0 && iPosition < iCount && iCount <= int(vItems.size()))
        return vItems[iPosition];
    // Position 0 reads "1" if the parameter counts from one, else "0".
    return formatString("%d", iPosition + bFromOne);
}

// The value of the menu item with this text, or of a number; -1: neither
static float ConvertItem(QuasarPreset& preset, QuasarParamID id, std::string const& sText, int iCount, bool bFromOne)
{
    std::vector<std::string> vItems;
    preset.getParamItemValues(id, vItems);
    // At least 1, so that a list with one entry divides by 1 and not by 0.
    const int iHighest = std::max(iCount - 1, 1);
    const bool bController = id >= kMIDICtrlA && id <= kMIDICtrlD; // for "74 Bright", "74" is enough
    // The space is part of the comparison: "74" finds "74 Bright", but "7" doesn't.
    const auto isMeant = [&](std::string const& s) {
        return isSameText(s, sText) || (bController && s.starts_with(sText + ' '));
    };
    // The exact spelling goes first. Otherwise, of two files that differ only in case, the earlier
    // one would be found for both.
    auto it = std::find(vItems.begin(), vItems.end(), sText);
    if (it == vItems.end()) // files may differ only in their case
        it = std::find_if(vItems.begin(), vItems.end(), isMeant);
    // An empty text never chooses an item, even if the menu has an empty one; it goes on to be
    // tried as a number.
    if (it != vItems.end() && !sText.empty()) {
        const int i = int(it - vItems.begin());
        // The position is scaled to 0 to 1. In kMidiMonoMode, items 0, 1 and 2 stand for 0, 8 and
        // 16, the reverse of ItemText: with a count of 17, the second item gives 8 / 16 = 0.5.
        return float(id == kMidiMonoMode ? (i == 2 ? 16 : 8 * i) : i) / float(iHighest);
    }
    float x;
    // A controller must match a menu item; a number that isn't listed is refused instead of being
    // taken as a position.
    if (bController || !readNumber(sText, x))
        return -1;
    // In a list of 9 that counts from one, "5" gives (5 - 1) / 8 = 0.5. Nothing is limited here,
    // so a number outside the list gives a value outside 0 to 1.
    return (x - float(bFromOne)) / float(iHighest);
}

// Takes the words that TextByType shows, or a number, where anything but 0 is on. The two words
// are told apart by their length: "on" has two letters. Other texts give -1.
static float ConvertSwitch(std::string const& sText)
{
    float x;
    if (isSameText(sText, "on") || isSameText(sText, "off"))
        return sText.size() == 2 ? 1.0f : 0.0f;
    return readNumber(sText, x) ? (x != 0 ? 1.0f : 0.0f) : -1.0f;
}

// Files are shown with the extension of their kind, and kept with their folder in the library; menus have neither
static std::string FileItem(int id, std::string sText)
{
    // Both parts are optional in the typed text, so a bare name, a name with extension and a path
    // in the library all end as the same menu item.
    const ResourceType eType = fileListParamToResourceType(id);
    const std::string sFolder = resourceFolder(eType) + "/", sExtension = resourceExtension(eType);
    if (sText.starts_with(sFolder))
        sText.erase(0, sFolder.size());
    if (sText.ends_with(sExtension))
        sText.resize(sText.size() - sExtension.size());
    return sText;
}

// Here fValue isn't scaled to 0 to 1 for integers and texts: it is the position in the menu,
// rounded to the nearest. With -1, the value is read from the preset instead, and the text is
// empty if that fails.
static std::string TextByType(QuasarPreset& preset, ParameterInfoRecord const& record, float fValue)
{
    const QuasarParamID id = QuasarParamID(record.id);
    const bool bCurrent = fValue == -1;
    const int iPosition = bCurrent ? 0 : int(fValue + 0.5f);
    switch (record.type) {
    case kParamInt: {
        int iValue;
        if (bCurrent && !preset.getIntParamValue(id, &iValue))
            return {};
        // A stored value may differ from its position in the menu, so it is converted; fValue is a
        // position already. iValue is read only for the current value, where the call above has
        // set it.
        return ItemText(preset, id, bCurrent ? positionOfParamValue(id, iValue) : iPosition, preset.getValueCount(id),
                        isShownFromOne(record));
    }
    case kParamBool: {
        bool bValue = fValue > 0.5f;
        if (bCurrent && !preset.getBoolParamValue(id, &bValue))
            return {};
        return bValue ? "on" : "off";
    }
    case kParamText: {
        std::vector<std::string> vItems;
        if (!bCurrent)
            preset.getParamItemValues(id, vItems);
        // For the current value, the list is left empty on purpose, which leads past this to the
        // stored text. A position outside the list ends there too. An empty item stays empty and
        // gets no extension.
        if (iPosition >= 0 && iPosition < int(vItems.size()))
            return vItems[iPosition].empty() ? ""
                                             : vItems[iPosition] + resourceExtension(fileListParamToResourceType(id));
        std::string sValue;
        return preset.getStringParamValue(id, &sValue) ? sValue : std::string();
    }
    // Other types have no text for their current value here, only for a given number.
    default: return bCurrent ? std::string() : formatString("%f", fValue);
    }
}

// Effects on partials and spectra, by the type that is in the slot
static TEffectPlace PartialEffectPlace(QuasarPreset& preset, int id)
{
    // In these ids the source changes fastest, then the place, then the slot. An offset of 22 is
    // source 2, place 1, slot 1. The test for additive works because callers pass only ids of the
    // two kinds, and the additive ones lie higher.
    const bool bAdditive = id >= kAAdEP1;
    const int i = id - (bAdditive ? kAAdEP1 : kASpEP1), iSource = i % 4, iSlot = i / 16;
    // The effect type comes from the master source, which may be another one than the id names.
    // Spectral effects have two slots; a higher slot gives no effect and so an empty place.
    TPartialEffect const* pEffect =
        bAdditive   ? getAdditiveEffect(preset.sources[preset.getMasterAdditiveSource(iSource)].AdEfT[iSlot])
        : iSlot < 2 ? getSpectralEffect(preset.sources[preset.getMasterSpectralSource(iSource)].SpEfT[iSlot])
                    : nullptr;
    return pEffect ? pEffect->m_aPlaces[i / 4 % 4] : TEffectPlace();
}

// Shows v, or the current value if v is -1. bMaster redirects the id to the master source, after
// the current source has been put in.
std::string QuasarPreset::getParamString(QuasarParamID idAsked, float v, bool bMaster)
{
    QuasarParamID id = getParamIDResolvingCurrSource(idAsked, false);
    if (bMaster)
        id = getParamIDForMasterSource(id);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord)
        return {};
    // Must come before -1 is replaced below, since TextByType handles -1 itself and expects
    // positions instead of scaled values.
    if (pRecord->displayKind == kShowByType)
        return TextByType(*this, *pRecord, v);
    if (v == -1) // items come as their number, also those of effects
        v = parameterInfo(*this, id).type() == kParamInt ? float(getParamInt(id, false)) : getParamFloat(id, false);

    switch (pRecord->displayKind) {
    case kShowList: {
        // v runs from 0 to 1 over the list: with 5 items, 0.5 gives int(4 * 0.5 + 0.5) = 2, the
        // third. An empty list gives an empty text.
        const int iCount = getValueCount(id);
        return iCount ? ItemText(*this, id, int(float(iCount - 1) * v + 0.5f), iCount, isShownFromOne(*pRecord)) : "";
    }
    case kShowDepth:
    case kShowPerform: {
        // Both functions also give a unit, which is dropped here: the result is the bare value.
        std::string sText, sUnit;
        if (pRecord->displayKind == kShowDepth)
            displayDepth(v, sText, sUnit);
        else
            displayPerformValue(id - kContrl1, v, sText, sUnit);
        return sText;
    }
    case kShowFilter: {
        std::string sText;
        getFilterParamString(idAsked, v, sText, -1); // idAsked leads to the filter that plays in a morph
        return sText;
    }
    case kShowAdditiveEffect:
    case kShowSpectralEffect: return displayEffectPlace(PartialEffectPlace(*this, id), v);
    case kShowEffect:
    case kShowEffectSetting: {
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
        return getEffectParamString(place.m_bParam, place.m_iRack, place.m_iSlot, place.m_iPlace, v);
    }
    // The form is made from the id as asked, so that kArpRate still follows the chosen
    // arpeggiator. kPorto goes in resolved, because glides are recognised by comparing ids with
    // those of QuasarGlide.
    default: return displayValue(paramValueForm(*this, idAsked == kPorto ? id : idAsked), v);
    }
}

// The reverse of getParamString; -1 means that the text can't be converted. Switches, files and
// lists are sorted out before the display kinds, as they match words and not only numbers.
float QuasarPreset::convertStringToValue(QuasarParamID idAsked, std::string const& sText)
{
    const QuasarParamID id = getParamIDResolvingCurrSource(idAsked, false);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord)
        return -1;
    if (pRecord->displayKind == kShowByType && pRecord->type == kParamBool)
        return ConvertSwitch(sText);
    // The text is cut to the form of the menu items first, since the shown text has an extension
    // and the items don't.
    if (pRecord->type == kParamText)
        return ConvertItem(*this, id, FileItem(id, sText), getValueCount(id), false);
    // Integers count as lists whatever their display kind, except notes, which convertValue reads.
    // A count of 0 leaves the list route and falls through to the display kinds.
    const bool bList =
        pRecord->displayKind == kShowList || (pRecord->type == kParamInt && pRecord->displayKind != kShowNote);
    if (const int iCount = bList ? getValueCount(id) : 0; iCount > 0)
        return ConvertItem(*this, id, sText, iCount, isShownFromOne(*pRecord));

    float x = 0;
    const bool bNumber = readNumber(sText, x);
    switch (pRecord->displayKind) {
    // The only kind here that uses the number itself; the others parse the text again.
    case kShowDepth: return bNumber ? convertDepth(x) : -1;
    case kShowPerform: return convertPerformValue(id - kContrl1, sText);
    case kShowFilter: return convertFilterParamString(idAsked, x, sText, -1);
    case kShowAdditiveEffect:
    case kShowSpectralEffect: return convertEffectPlace(PartialEffectPlace(*this, id), sText);
    case kShowEffect:
    case kShowEffectSetting: {
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
        return convertEffectParamValue(place.m_bParam, place.m_iRack, place.m_iSlot, place.m_iPlace, sText);
    }
    default: return convertValue(paramValueForm(*this, idAsked == kPorto ? id : idAsked), sText);
    }
}

// Does nothing for other types than text, or if the old text can't be read. The old text is
// fetched before the store, as afterParamSet is told whether it has changed; it is called in
// either case.
void QuasarPreset::setParamString(QuasarParamID idAsked, std::string const& sText, bool bMaster, EventSource eSource)
{
    QuasarParamID id = getParamIDResolvingCurrSource(idAsked, false);
    if (bMaster)
        id = getParamIDForMasterSource(id);
    std::string sOld;
    if (getParameterType(id) != kParamText || !getStringParamValue(id, &sOld))
        return;
    setStringParamValue(id, sText);
    afterParamSet(*this, id, sOld != sText, eSource);
}

// Filters

static TValueForm FilterForm(QuasarPreset& preset, int id, int iFilterType)
{
    bool bOn;
    // A negative type means: look it up. The id is resolved with true for the type and with false
    // for the knob, so the two lookups may use different ids.
    if (iFilterType < 0)
        iFilterType = preset.getFilterTypeForParam(preset.getParamIDResolvingCurrSource(QuasarParamID(id), true), bOn);
    const EFilterKnob eKnob = filterKnobOf(preset.getParamIDResolvingCurrSource(QuasarParamID(id), false)).m_eKnob;
    return eKnob == kNoFilterKnob ? TValueForm() : filterKnobForm(iFilterType, eKnob, preset.FilterFreqNoteMode);
}

// Leaves sText as it is if the id isn't a filter knob, so callers should pass an empty one.
void QuasarPreset::getFilterParamString(int id, float fValue, std::string& sText, int iFilterType)
{
    const TValueForm form = FilterForm(*this, id, iFilterType);
    if (form.m_eKind != kShowByType)
        sText = displayValue(form, fValue);
}

// The number is ignored; the text is parsed by the form, as it may hold more than a number.
float QuasarPreset::convertFilterParamString(int id, float, std::string const& sText, int iFilterType)
{
    return convertValue(FilterForm(*this, id, iFilterType), sText);
}

// Effects

std::string QuasarPreset::getEffectParamString(bool bAuto, int iRack, int iSlot, int iPlace, float v)
{
    const TQuasarEffectPlace place = { iRack, iSlot, iPlace, bAuto };
    // Settings and parameters of effects have separate ids; bAuto chooses the function that makes
    // them.
    const QuasarParamID id = (bAuto ? QuasarEffectParam : QuasarEffectSetting)(iRack, iSlot, iPlace);
    char const* pUnit;
    const TValueForm form = effectValueForm(*this, place, pUnit);
    EffectParameterInfo const* pInfo = getEffectParameterInfo(SltType[iRack][iSlot], bAuto, iPlace);
    const int iCount = pInfo ? pInfo->valueCount : 0;
    const bool bFromOne = pInfo && pInfo->flags & kParamFromOne;
    switch (form.m_eKind) {
    // Without a display kind, v is a position for integers and is only rounded. For kShowList,
    // below, it is scaled from 0 to 1.
    case kShowByType:
        if (pInfo && pInfo->type == kParamInt)
            return ItemText(*this, id, int(v + 0.5f), iCount, bFromOne);
        if (pInfo && pInfo->type == kParamBool)
            return v > 0.5f ? "on" : "off";
        return formatString("%f", v);
    case kShowList: return iCount ? ItemText(*this, id, int(float(iCount - 1) * v + 0.5f), iCount, bFromOne) : "";
    // In percent, rounded: a stretch factor of 0.5 reads "50".
    case kShowSpeed: return formatString("%d", int(100 * stretchForParam(v) + 0.5f));
    default: return displayValue(form, v);
    }
}

float QuasarPreset::convertEffectParamValue(bool bAuto, int iRack, int iSlot, int iPlace, std::string const& sText)
{
    const TQuasarEffectPlace place = { iRack, iSlot, iPlace, bAuto };
    const QuasarParamID id = (bAuto ? QuasarEffectParam : QuasarEffectSetting)(iRack, iSlot, iPlace);
    char const* pUnit;
    const TValueForm form = effectValueForm(*this, place, pUnit);
    EffectParameterInfo const* pInfo = getEffectParameterInfo(SltType[iRack][iSlot], bAuto, iPlace);
    // The same order of cases as in convertStringToValue: switches, then lists, then the form. An
    // integer without a count is read by the form.
    if (pInfo && pInfo->type == kParamBool)
        return ConvertSwitch(sText);
    if (pInfo && pInfo->valueCount && (form.m_eKind == kShowList || pInfo->type == kParamInt))
        return ConvertItem(*this, id, sText, pInfo->valueCount, pInfo->flags & kParamFromOne);
    return convertValue(form, sText);
}

// Modulation depths read like what they modulate: 0 in the middle

static float SemitonesOfTarget(QuasarPreset& preset, int id) // at full depth; 0: percent
{
    // Both ends belong to the range.
    const auto in = [id](int iFirst, int iLast) { return id >= iFirst && id <= iLast; };
    if (in(kATunCrs, kDTunCrs) || id == kTuneCrs || id == kArpTCrs || id == kSTunCrs)
        return 96;
    if (in(kAFmtASh, kDFmtASh) || in(kAFmtSSh, kDFmtSSh) || id == kSFmtASh || id == kSFmtSSh)
        return 72;
    if (in(kAVASync, kDVASync) || id == kSVASync)
        return 48;
    // Anything that isn't an additive effect has been dealt with above or is shown in percent.
    if (!in(kAAdEP1, kDAdEP12))
        return 0;
    // The layout of ids is that of PartialEffectPlace: an offset of 5 is source 1, place 1, slot
    // 0. Only one place of each effect below is a pitch; its other places stay in percent.
    const int i = id - kAAdEP1, iPlace = i / 4 % 4;
    switch (preset.sources[preset.getMasterAdditiveSource(i % 4)].AdEfT[i / 16]) {
    case kAdditiveAmpVA: return iPlace == 1 ? 48 : 0;
    case kAdditiveDissShift: return iPlace == 0 ? 144 : 0;
    case kAdditiveDissCentroid: return iPlace == 1 ? 120 : 0;
    default: return 0;
    }
}

void QuasarPreset::displayDepth(float fValue, std::string& sText, std::string& sUnit)
{
    // The middle of the range is no modulation: 0.75 becomes a depth of 0.5, which reads 48.0 for
    // a target with 96 semitones and 50.0 for one in percent.
    const float fDepth = 2 * fValue - 1, fSemitones = SemitonesOfTarget(*this, CSCur);
    sUnit = fSemitones ? "st" : "%";
    if (fSemitones) {
        sText = formatString("%.1f", fSemitones * fDepth);
        return;
    }
    const bool bPartials = CSCur >= kAAdEP1 && CSCur <= kDAdEP12;
    // Small depths get a second decimal. Unless the target is a partial effect, that is the range
    // within 10 percent of the middle: 0.52 reads "4.00", 0.75 reads "50.0".
    const bool bFine = bPartials ? fValue < 0.1f : fValue > 0.45 && fValue < 0.55f;
    sText = formatString(bFine ? "%.2f" : "%.1f", 100 * fDepth);
}

// Undoes displayDepth for the same target: 48 of 96 semitones gives (0.5 + 1) * 0.5 = 0.75. The
// result isn't limited.
float QuasarPreset::convertDepth(float fNumber)
{
    const float fSemitones = SemitonesOfTarget(*this, CSCur);
    return (fNumber / (fSemitones ? fSemitones : 100) + 1) * 0.5f;
}

// A performance control shows the value of the first parameter that it drives, of those that have a length, a rate, a
// speed or a mode; without any, percent
namespace {
// Keeps a reference to the preset and a pointer into it, so it is meant for use within one call.
// With kNoParam there is no signal, and At must not be called.
struct TDriven
{
    // The parameter's value if the control is at v
    float At(float v) const
    {
        const float fCurved = m_iMap ? m_Preset.getModMapValue(m_iMap, v) : v;
        // With a value of 0.2 and a depth of 0.75, a control at 1 gives 0.2 + 2 * 0.25 * 1 = 0.7.
        // If no active slot names the control, its position is added in full. The limits keep the
        // result usable as an index later.
        return std::clamp(m_pSignal->m_fValue + (m_bThere ? 2 * (m_fDepth - 0.5f) * fCurved : v), 0.0f, 1.0f);
    }
    QuasarPreset& m_Preset;
    int m_id; // kNoParam: nothing of that kind
    ControlSignal const* m_pSignal = nullptr;
    int m_iMap = 0;        // 0: none
    bool m_bThere = false; // the control modulates the parameter
    float m_fDepth = 0.5f;
};
}

// Takes the first routing entry whose parameter is of a kind listed below; later entries don't
// count. An invalid control has an empty list and ends with kNoParam.
static TDriven FindDriven(QuasarPreset& preset, int iControl)
{
    const bool bThere = iControl >= 0 && iControl < kPerformSources;
    for (std::vector<int> const& entry : bThere ? preset.performModulation(iControl) : RoutingList()) {
        // An entry holds the id and three numbers that getControlSignal needs to find the signal;
        // shorter ones can't be used.
        if (entry.size() < 4)
            continue;
        const int id = entry[0], iIndex = entry[1];
        ControlSignal* const pSignal =
            preset.getControlSignal(QuasarParamID(id), false, iIndex, entry[2], entry[3], false);
        if (!pSignal)
            continue;
        const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
        // m_bParam is tested first, so that SltType is indexed only for a place in an effect.
        const bool bDelay = place.m_bParam && preset.SltType[place.m_iRack][place.m_iSlot] == kEffectDelay &&
                            place.m_iPlace <= kFxDelRRate,
                   bLfo = id == kLfoRate || (id >= kLfo1Rate && id <= kLfo16Rate);
        if (!bDelay && !bLfo && id != kArpMode && id != kArpRate && !(id >= kSAArpMod && id <= kS4ArpMod) &&
            !(id >= kSAArpRat && id <= kS4ArpRat) && !(id >= kAStrtch && id <= kDStrtch))
            continue;
        // kLfoRate is turned into the id of a numbered LFO: index 2 gives kLfo1Rate + 2.
        // displayPerformValue depends on this when it indexes lfos. An index out of range is moved
        // to the nearest LFO.
        TDriven driven = { preset, id == kLfoRate ? kLfo1Rate + std::clamp(iIndex, 0, kQuasarModulators - 1) : id,
                           pSignal };
        // Ends at the first active slot that this control modulates, so a second slot with the
        // same control has no influence on the shown value.
        for (int i = 0; i < pSignal->m_uNumModulators && !driven.m_bThere; ++i)
            if (pSignal->isSlotActive(i) && pSignal->getSlotSelector(i) == kModPerform &&
                pSignal->getSlotId(i) == iControl) {
                // An option outside 1 to kQuasarModMaps means no map, so that At never asks for
                // one that doesn't exist.
                const int iMap = pSignal->getSlotOption(i);
                driven.m_iMap = iMap > 0 && iMap <= kQuasarModMaps ? iMap : 0;
                driven.m_bThere = true;
                driven.m_fDepth = pSignal->getSlotDepth(i);
            }
        return driven;
    }
    return { preset, kNoParam };
}

// Works out where the control would move the driven parameter at v, and shows that. The unit is
// cleared first, so branches without one need not set it.
void QuasarPreset::displayPerformValue(int iControl, float v, std::string& sText, std::string& sUnit)
{
    const TDriven driven = FindDriven(*this, iControl);
    const int id = driven.m_id;
    sUnit.clear();
    if (id == kNoParam) {
        sText = display100(v);
        sUnit = "%";
        return;
    }
    const float x = driven.At(v);
    // x lies between 0 and 1 thanks to At, so the index stays between 0 and 7: 0.5 gives int(3.5 +
    // 0.5) = 4.
    if (id == kArpMode || (id >= kSAArpMod && id <= kS4ArpMod)) {
        int iCount;
        sText = getStringTable(kStringsArpModes, iCount)[int(7 * x + 0.5f)];
    } else if (id >= kLfo1Rate && id <= kLfo16Rate) {
        // The id is a numbered LFO here, never kLfoRate, because FindDriven has replaced it.
        const bool bSync = lfos[id - kLfo1Rate].Sync;
        sText = displayRate(x, bSync, 0);
        sUnit = bSync ? "" : "Hz";
    } else if (const TQuasarEffectPlace place = QuasarEffectPlaceOf(id); place.m_bParam) {
        // FindDriven lets only the times of a delay through, so any effect place that arrives here
        // is one of those.
        sText = displayDelaySec(x, effectSettings[place.m_iRack][place.m_iSlot][kFxDelSync] > 0.5f);
    } else {
        sText = getParamString(QuasarParamID(id), x, true);
        sUnit = id >= kAStrtch && id <= kDStrtch ? getParamLabel(id) : "";
    }
}

// "50" gives 0.5 if nothing is driven. Otherwise the text is read as a value of the driven
// parameter, and then the position of the control is looked for that leads to it.
float QuasarPreset::convertPerformValue(int iControl, std::string const& sText)
{
    const TDriven driven = FindDriven(*this, iControl);
    float x;
    if (driven.m_id == kNoParam)
        return readNumber(sText, x) ? x / 100 : -1;
    const float fWanted = convertStringToValue(QuasarParamID(driven.m_id), sText);
    // At may pass through a map and limits its result, so it isn't inverted by a formula;
    // findPlace gets it as a function. A negative value means that the text had no meaning for the
    // parameter.
    return fWanted < 0 ? -1 : findPlace([&](float v) { return driven.At(v); }, fWanted);
}

// Where a control stands with its modulation, or -1 if there is nothing to show.
float QuasarPreset::getParamModulatedDisplayValue(int id, bool bWithoutVoices)
{
    QuasarShellInterface& shell = *getShellInterface();
    if (!shell.hasModDisplayValues())
        return -1;
    QuasarAudioInterface* const pEngine = shell.getAudio();
    // Comes before the test for voices, so the engine is told of the interest even while nothing
    // sounds.
    if (pEngine)
        pEngine->watch();
    // Without an engine there are no voices either, so this gives -1 unless the caller does
    // without them.
    if (!bWithoutVoices && !(pEngine && pEngine->getNumUsedVoices()))
        return -1;
    if (id <= kXyPad2y)
        return calculateDisplayValueForPlayModeControl(QuasarParamID(id));
    // The signal leads to the record of its parameter by m_iParamID, which getCSParamValue keeps
    // up to date.
    ControlSignal const* pSignal = getControlSignal(QuasarParamID(id), false, -1, -1, -1, false);
    QuasarParamStorage const* pStorage = pSignal ? getParamStorageRecord(pSignal->m_iParamID) : nullptr;
    return pStorage ? pStorage->m_fModulatedValue.Get() : -1.0f;
}
}
