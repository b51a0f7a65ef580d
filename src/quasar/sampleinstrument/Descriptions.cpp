/*
 * Gives parameters the names, units, ranges and texts that fit the current play mode and synth
 * modes, and decides which of them are hidden. Most methods first sort out two special kinds of
 * id: synth parameters, which are passed on to the parameter they stand for, and play mode
 * controls, whose meaning follows quick.PlayMode. What remains goes to QuasarPreset. Play mode
 * controls take their modulation from the first control signal of the current source, SCur, and
 * text typed for them is turned back into a position by comparing it with the texts shown.
 */
#include "quasar/AudioInterface.h"
#include "quasar/ControlScales.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/NoteNames.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <cmath>

// Names, units, ranges and texts. The controls of the sources are named after their function in this play mode, synth
// parameters after the parameters that they stand for
namespace QuasarSharedLib2 {

QuasarParamID SampleQuasarPreset::getParamIDFromSynthID(int id)
{
    if (!IsSynthParam(id))
        return kNoParam;
    // The ids run through the four sources first and then through the four parameters. Offset 6 is
    // source 6 % 4 = 2, the third, and its parameter 6 / 4 = 1, the second.
    const int i = id - kQAS1SynthModeParam1;
    return QuasarParamID(getQuickQuasarSynthIDs(i % 4).ids[i / 4]);
}

static std::string WithLetter(char const* pName, int iSource) { return std::string(pName) + ' ' + char('A' + iSource); }

// The name of a parameter that the synthesizer calls otherwise; empty: none of these
static std::string OwnName(int id, bool bLoop)
{
    static constexpr struct
    {
        int id;
        char const* name;
    } kNames[] = {
        { kPorto, "Glide" },       { kVolume, "Volume" },       { kAhd1Attck, "Attack" },
        { kAhd2Attck, "Attack" },  { kAhd1Decay, "Decay" },     { kAhd2Decay, "Decay" },
        { kAhd1Sustn, "Sustain" }, { kAhd2Sustn, "Sustain" },   { kAhd1Relse, "Release" },
        { kAhd2Relse, "Release" }, { kPlayMode, "Play Mode" },  { kNmVoices, "Polyphony" },
        { kPbUp, "Pitch Bend" },   { kZnTunFin, "Root Cents" }, { kMidiMonoPitchbendRange, "Pitch Bend Range" }
    };
    // This has to come before the test for positions, because these two ids also lie among the
    // four that start at kContrl1. In loop play mode they are the loop ends of A and B.
    if (bLoop && In(id, kContrl3, kContrl4))
        return WithLetter("Loop End", id - kContrl3);
    if (OfSources(id, kContrl1))
        return WithLetter("Position", id - kContrl1);
    if (OfSources(id, kContrl5))
        return WithLetter("Expression", id - kContrl5);
    if (OfSources(id, kLfo1Sync))
        return WithLetter("Bow Rate Sync", id - kLfo1Sync);
    for (auto const& name : kNames)
        if (name.id == id)
            return name.name;
    return {};
}

// The order of the tests decides the name: synth parameters take that of their target, then come
// this instrument's own names, the play mode controls, the effects and the filters. What is left
// uses the name in the parameter table, cut down if the source isn't wanted.
std::string SampleQuasarPreset::getParamName(int id, bool bDisplay, bool bShort, bool bWithSource)
{
    ParameterInfoRecord const* const pRecord = getParameterInfoRecord(id);
    if (IsSynthParam(id)) {
        const QuasarParamID idTarget = getParamIDFromSynthID(id);
        return idTarget == kNoParam ? "" : getParamName(idTarget, bDisplay, bShort, bWithSource);
    }
    if (!bDisplay || !pRecord || id == kGuiParamEntry)
        return QuasarPreset::getParamName(id, bDisplay, bShort, bWithSource);
    if (const std::string sName = OwnName(id, quick.PlayMode == kQuickLoop); !sName.empty())
        return sName;
    if (isPlayModeControl(id)) {
        static constexpr char const* kControls[] = { "Dudidava Speed", "Scrub Jitter", "Loop Speed", "Bow Rate",
                                                     "Arp Rate" };
        char const* const pName = kControls[std::clamp<int>(quick.PlayMode, 0, 4)];
        // The arpeggiator's rate gets no letter, as there the control isn't named for a single
        // source.
        return bWithSource && quick.PlayMode != kQuickArp ? WithLetter(pName, id - kXyPad1x) : pName;
    }
    if (OfSources(id, kAPos))
        return bWithSource ? WithLetter("Waveform Position", id - kAPos) : "Waveform Position";
    if (In(id, kASpEP1, kDSpEP8) || In(id, kAAdEP1, kDAdEP12)) {
        const bool bAdditive = id >= kAAdEP1;
        // Sources change fastest, then the four places of a slot, then the slots. Offset 22 is
        // source 22 % 4 = 2, place 22 / 4 % 4 = 1 and slot 22 / 16 = 1.
        const int i = id - (bAdditive ? kAAdEP1 : kASpEP1), iSource = i % 4, iPlace = i / 4 % 4, iSlot = i / 16;
        const std::string sName =
            bAdditive ? getAdditiveEffectParamName(AdditiveEffectType(sources[iSource].AdEfT[iSlot].Get()), iPlace,
                                                   iSource, false, bWithSource)
                      : getSpectralEffectParamName(SpectralEffectType(sources[iSource].SpEfT[iSlot].Get()), iPlace,
                                                   iSource, false, bWithSource);
        // An effect type without a name for this place falls through to the name in the table.
        if (!sName.empty())
            return sName;
    }

    std::string sName = pRecord->name;
    if (bool bOn; getFilterTypeForParam(getParamIDResolvingCurrSource(QuasarParamID(id), true), bOn) >= 0) {
        // Takes out the space and the digit, so that "Filter 1 Cutoff" becomes "Filter Cutoff".
        if (sName.starts_with("Filter 1"))
            sName.erase(6, 2);
        return getFilterDisplayName(sName, id, true, bWithSource);
    }
    if (bWithSource)
        return sName;
    // Without its source a name loses the group at its front and the letter at its end: "Granular
    // Size B" becomes "Size". One prefix at most is removed.
    for (char const* pPrefix : { "Formant Ana ", "Formant Synth ", "Additive ", "Spectral ", "Granular " })
        if (sName.starts_with(pPrefix)) {
            sName.erase(0, std::string(pPrefix).size());
            break;
        }
    const size_t uSize = sName.size();
    // The letter goes if a space stands before it, so a word that merely ends in A to D is kept
    // whole. For the MIDI controls the letter is what tells them apart.
    if (uSize > 2 && sName[uSize - 2] == ' ' && sName[uSize - 1] >= 'A' && sName[uSize - 1] <= 'D' &&
        !In(id, kMIDICtrlA, kMIDICtrlD))
        sName.resize(uSize - 2);
    return sName;
}

std::string SampleQuasarPreset::getParamLabel(int id)
{
    if (IsSynthParam(id)) {
        const QuasarParamID idTarget = getParamIDFromSynthID(id);
        return idTarget == kNoParam ? "" : QuasarPreset::getParamLabel(idTarget);
    }
    // The arpeggiator shows note divisions, which have no unit. The bow does so too when its LFO
    // is synced, and otherwise shows a rate in Hz.
    if (isPlayModeControl(id) && quick.PlayMode == kQuickArp)
        return "";
    if (isPlayModeControl(id) && quick.PlayMode == kQuickBow)
        return lfos[SCur].Sync ? "" : "Hz";
    if (In(id, kEnvAtt, kEnvRel))
        return id == kEnvSust ? "%" : "s";
    return QuasarPreset::getParamLabel(id);
}

std::string SampleQuasarPreset::getCategoryName(QuasarParamCategory eCategory)
{
    std::string sName = QuasarPreset::getCategoryName(eCategory);
    const int i = eCategory;
    const bool bFilter = i == kCategoryFilter1 || i == 11 || i == 23 || i == 35 || i == 47;
    // "Filter 1" becomes "Filter". A name without " 1" stays as it is.
    if (const size_t u = bFilter ? sName.find(" 1") : std::string::npos; u != std::string::npos)
        sName.erase(u, 2);
    return sName;
}

// Parameters that hosts see

bool SampleQuasarPreset::isHiddenHere(QuasarParamID id)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        ParameterInfoRecord const* const pRecord = getParameterInfoRecord(id);
        // When a source is off its parameters are hidden, but not its switch, or it could not be
        // turned on again.
        if (!sources[s].On && pRecord && pRecord->source == s && id != kAOn + s)
            return true;
        const int iMode = quick.SynthMode[s];
        if ((id == kQAS1SynthModeAdd + s && iMode != kQuickAdditive) ||
            (id == kQAS1SynthModeSpec + s && iMode != kQuickSpectral) ||
            (id == kLfo1Sync + s && quick.PlayMode != kQuickBow))
            return true;
        // The filters of the sources and the common filter exclude each other: in global mode
        // those of the sources are hidden here, otherwise the common one is hidden at the end of
        // the method.
        if (quick.FilterGlobalMode &&
            (id == kQAS1FilterType + s || id == kAF1Cut + s || id == kAF1Res + s || id == kAF1On + s))
            return true;
    }
    // These are set through synth parameters
    if (In(id, kAAdSym, kDAdNOsc) || In(id, kASpHp, kDSpLp) || In(id, kAGrSize, kDGrRPan) || In(id, kAFmtASh, kDFmtACe))
        return true;
    return !quick.FilterGlobalMode && (id == kF1Cut || id == kF1Res || id == kF1On || id == kQAFilterType);
}

bool SampleQuasarPreset::isParamHidden(QuasarParamID id)
{
    // For a parameter of an effect rack the flags are looked up with the effect type now in that
    // slot; a parameter outside the racks uses 0.
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    const QuasarParameterInfo info(id, place.m_iRack < 0 ? 0 : SltType[place.m_iRack][place.m_iSlot].Get());
    if (!(info.flags() & kParamSampleInstrument) || isHiddenHere(id))
        return true;
    QuasarParamStorage const* const pStorage = getParamStorageRecord(id);
    if (pStorage && pStorage->m_uState == uint32_t(QuasarParamStorage::kReadOnly))
        return true;
    return QuasarPreset::isParamHidden(id);
}

// Ranges of modulation

void SampleQuasarPreset::getParamMinMax(int id, float& fMin, float& fMax, bool bMaster)
{
    if (isPlayModeControl(id))
        return getPlayModeParamMinMax(id, fMin, fMax);
    ParameterInfoRecord const* const pRecord = getParameterInfoRecord(id);
    // Level parameters get their range from their control signal; those without this flag, or
    // without a signal, leave it to the base class.
    ControlSignal* const pSignal = pRecord && pRecord->flags & kParamLevel
                                       ? getControlSignal(QuasarParamID(id), bMaster, -1, -1, -1, false)
                                       : nullptr;
    if (!pSignal)
        return QuasarPreset::getParamMinMax(id, fMin, fMax, bMaster);
    constexpr int kArpSlot = 7;
    const int iOn = pSignal->getNumSlotsOn();
    // Slot 7 is the one in which recalculateArp puts the arpeggiator's gate. If it is one of just
    // two slots that are on, both ends of the range are 0.
    const bool bGated = iOn == 2 && pSignal->isSlotActive(kArpSlot);
    fMax = bGated ? 0.0f : std::clamp<float>(pSignal->m_fValue, 0.0f, 1.0f);
    // One slot leaves a single point, more let the level fall to zero. A value of 0.8 gives 0.8 to
    // 0.8 with one slot and 0 to 0.8 with three.
    fMin = iOn > 1 ? 0.0f : fMax;
}

void SampleQuasarPreset::getPlayModeParamMinMax(int id, float& fMin, float& fMax)
{
    fMin = fMax = getParamFloat(id, true);
    ControlSignal const* const pSignal = getControlSignalsForPlayModeControl(SCur).signals[0];
    if (const int iType = pSignal->getSlotSelector(kPlayModeModSlot)) {
        const int iSource = pSignal->getSlotId(kPlayModeModSlot);
        // Stretches the stored depth from 0 to 1 into -1 to 1, so 0.5 means no modulation and 0.75
        // gives 0.5.
        const float fWay = 2.0f * pSignal->getSlotDepth(kHiddenDepthSlot) - 1.0f;
        // These modulators swing to both sides, so half the way goes each way: a value of 0.5 with
        // a way of 0.5 covers 0.25 to 0.75. Others move it in one direction and would cover 0.5 to
        // 1.0.
        if (isModBiPolar(iType, iSource) || (iType == kModPerform && iSource <= 11)) {
            fMin -= std::abs(fWay) / 2.0f;
            fMax += std::abs(fWay) / 2.0f;
        } else
            (fWay < 0.0f ? fMin : fMax) += fWay;
    }
    fMin = std::max(fMin, 0.0f);
    fMax = std::min(fMax, 1.0f);
}

float SampleQuasarPreset::calculateDisplayValueForPlayModeControl(QuasarParamID)
{
    ControlSignal const* const pSignal = getControlSignalsForPlayModeControl(SCur).signals[0];
    const int iType = pSignal->getSlotSelector(kPlayModeModSlot), iSource = pSignal->getSlotId(kPlayModeModSlot);
    QuasarAudioInterface* const pEngine = getShellInterface()->getAudio();
    // -1 says that there is no modulated value to show, as real results are clamped to 0 to 1.
    if (iType == kModNone || !pEngine)
        return -1.0f;
    const float fWay = 2.0f * (pSignal->getSlotDepth(kHiddenDepthSlot) - 0.5f);
    float fValue = getParamFloat(getPerformControlForPlayMode(SCur), true) +
                   pEngine->getCurrentModValue(ModType(iType), iSource) * fWay;
    // Centres these modulators on the control's value, as getPlayModeParamMinMax does. With a
    // value and a way of 0.5, a modulator at 0 gives 0.25, at 0.5 gives 0.5 and at 1 gives 0.75.
    if (iType == kModPerform && iSource < 12)
        fValue -= fWay / 2.0f;
    return std::clamp(fValue, 0.0f, 1.0f);
}

QuasarAudioLib2::ControlSignal* SampleQuasarPreset::getControlSignal(QuasarParamID id, bool bTarget, int iIndex,
                                                                     int iSlot, int iSubSlot, bool bNoNesting)
{
    // A play mode control has no signal of its own here, so the request is passed to the parameter
    // that it modulates. In scrub mode the slot asked for is replaced by 1.
    if (isPlayModeControl(id)) {
        id = getModulatedParamIDForPlayModeControl();
        if (quick.PlayMode == kQuickScrub)
            iSlot = 1; // how far the source jumps
    }
    return QuasarPreset::getControlSignal(id, bTarget, iIndex, iSlot, iSubSlot, bNoNesting);
}

// Texts of values

// For speeds and free rates, if a modulator has taken the control's place: the control's position for a typed number,
// which may be finer than the numbers shown. Otherwise -1
float SampleQuasarPreset::convertPlayModeNumber(std::string const& sText)
{
    // Looks for the position whose value, after the modulation map and the curve, is the wanted
    // number. A negative number means that the text couldn't be read and is answered with -1.
    const auto place = [&](int iMap, float fWanted, auto&& curve) {
        return fWanted < 0.0f
                   ? -1.0f
                   : findPlace([&](float f) { return curve(std::clamp(getModMapValue(iMap, f), 0.0f, 1.0f)); },
                               fWanted);
    };
    float x;
    // No modulator is active, so -1 sends convertStringToValue on to its search through the shown
    // texts.
    if (!getControlSignalsForPlayModeControl(SCur).signals[0]->isSlotActive(kPlayModeModSlot))
        return -1.0f;
    if (quick.PlayMode == kQuickClassic || quick.PlayMode == kQuickLoop)
        return place(quick.SpeedSync[SCur] ? kMapClassicSync : kMapClassic, convertValue({ kShowSpeed }, sText),
                     [](float f) { return f; });
    if (quick.PlayMode == kQuickBow && !lfos[SCur].Sync)
        return place(kMapLfoRate, readNumber(sText, x) ? x : -1.0f, RateOfControl);
    return -1.0f;
}

std::string SampleQuasarPreset::playModeValueText(int id, float fValue, bool bMaster)
{
    // -1 stands for the current value.
    if (fValue == -1.0f)
        fValue = getParamFloat(id, true);
    ControlSignal const* const pSignal = getControlSignalsForPlayModeControl(SCur).signals[0];
    const bool bModulated = pSignal->isSlotActive(kPlayModeModSlot);
    const auto through = [&](int iMap) { return std::clamp(getModMapValue(iMap, fValue), 0.0f, 1.0f); };
    // Spreads 0 to 1 over 32 divisions, numbered 0 to 31. The fraction is cut off, so 0.5 gives
    // 15.5 and thus number 15.
    const auto division = [](float f) { return displaySyncRate(int(std::clamp(f, 0.0f, 1.0f) * 31.0f)); };
    switch (quick.PlayMode) {
    case kQuickClassic:
    case kQuickLoop:
        if (bModulated)
            return displayValue({ kShowSpeed }, through(quick.SpeedSync[SCur] ? kMapClassicSync : kMapClassic));
        break;
    case kQuickBow:
        // With a modulator the map alone decides the division. Without one the signal's own value
        // is added to it, and the sum is clamped in the lambda.
        if (lfos[SCur].Sync)
            return division(through(kMapLfoRateSync) + (bModulated ? 0.0f : pSignal->m_fValue.Get()));
        if (bModulated)
            return formatString("%.2f", RateOfControl(through(kMapLfoRate)));
        break;
    case kQuickArp: return division(through(kMapArpRateSync) + (bModulated ? 0.0f : pSignal->m_fValue.Get()));
    default: break;
    }
    return QuasarPreset::getParamString(QuasarParamID(id), fValue, bMaster);
}

std::string SampleQuasarPreset::getParamString(QuasarParamID id, float fValue, bool bMaster)
{
    if (isPlayModeControl(id))
        return playModeValueText(id, fValue, bMaster);
    if (IsSynthParam(id)) {
        const QuasarParamID idTarget = getParamIDFromSynthID(id);
        return idTarget == kNoParam ? "" : getParamString(idTarget, fValue, bMaster);
    }
    const bool bCurrent = fValue == -1.0f;
    if (id == kQASamplePreviewRootKey || id == kQARootKey)
        return midiPitchToString(bCurrent ? getIntParamValue(id) : int(fValue), false);
    if (In(id, kEnvAtt, kEnvRel)) {
        const float f = bCurrent ? getParamFloat(id, true) : fValue;
        if (id != kEnvSust)
            return displayTime(f, false);
        // A sustain of 0.5 reads "50.00", and the unit comes from getParamLabel. Values next to
        // zero, also slightly negative ones, become a plain "0.0".
        return std::abs(f) < 0.00001f ? "0.0" : formatString("%.2f", 100.0f * f);
    }
    // Values aren't in the menu's order
    if (bCurrent && (In(id, kQAS1SynthModeAdd, kQAS4SynthModeSpec) || id == kQAPlayMode))
        fValue = float(mapParamValToPos(id, getIntParamValue(id)));
    return QuasarPreset::getParamString(id, fValue, bMaster);
}

float SampleQuasarPreset::convertStringToValue(QuasarParamID id, std::string const& sText)
{
    if (IsSynthParam(id))
        if (const QuasarParamID idTarget = getParamIDFromSynthID(id); idTarget != kNoParam)
            return convertStringToValue(idTarget, sText);
    // Times are typed in seconds and converted; text that isn't a number gives -1. Sustain is a
    // percentage and takes the general way below.
    if (In(id, kEnvAtt, kEnvRel) && id != kEnvSust) {
        float fSeconds;
        return readNumber(sText, fSeconds) ? convertTimeToParam(fSeconds) : -1.0f;
    }
    if (float f; isPlayModeControl(id) && (f = convertPlayModeNumber(sText)) >= 0.0f)
        return f;
    if (isPlayModeControl(id) && !sText.empty()) { // there is no inverse function, so it tries all positions
        const std::string sNumber = sText.substr(0, sText.find(' ')); // without its unit
        float fBegins = -1.0f;
        // Walks up through 10000 positions, so the lowest one that shows the text wins. An exact
        // match is returned at once, even if a text that merely begins with the number came
        // earlier; that one is kept in fBegins as second choice.
        for (int i = 0; i < 10000; ++i) {
            const std::string sShown = playModeValueText(id, float(i) / 10000.0f, true);
            if (sShown == sNumber || sShown == sText) // "1/4", which "1/4*" begins with, too
                return float(i) / 10000.0f;
            if (fBegins < 0.0f && sShown.starts_with(sNumber))
                fBegins = float(i) / 10000.0f;
        }
        if (fBegins >= 0.0f)
            return fBegins;
    }
    return QuasarPreset::convertStringToValue(id, sText);
}

// Help

bool SampleQuasarPreset::getQuickHelpID(QuasarParamID id, unsigned short& uTable, unsigned short& uGroup,
                                        unsigned short& uEntry, std::string& sFilter)
{
    // Help for a synth parameter is that of its target. Other ids yield kNoParam here and are
    // looked up as they are.
    const QuasarParamID idTarget = getParamIDFromSynthID(id);
    sFilter.clear();
    return QuasarPreset::getQuickHelpID(idTarget == kNoParam ? id : idTarget, uTable, uGroup, uEntry, sFilter);
}

static std::string HelpID(SampleQuasarPreset& preset, QuasarParamID id, bool bFilter)
{
    unsigned short uTable = 0, uGroup = 0, uEntry = 0;
    std::string sFilter;
    preset.getQuickHelpID(id, uTable, uGroup, uEntry, sFilter);
    // Joins the three numbers with underscores, as in "3_2_15", and adds the filter text at the
    // end if it is wanted and not empty.
    std::string s = std::to_string(uTable) + "_" + std::to_string(uGroup) + "_" + std::to_string(uEntry);
    return bFilter && !sFilter.empty() ? s + "_" + sFilter : s;
}

std::vector<std::string> SampleQuasarPreset::getSynthParamQuickHelpIDs()
{
    std::vector<std::string> vIDs;
    // The reverse of the arithmetic in getParamIDFromSynthID: for the second source, SCur = 1, the
    // offsets are 1, 5, 9 and 13.
    for (int k = 0; k < 4; ++k)
        vIDs.push_back(HelpID(*this, kQAS1SynthModeParam1 + (4 * k + SCur), false));
    return vIDs;
}

std::vector<std::string> SampleQuasarPreset::getFilterParamQuickHelpIDs()
{
    std::vector<std::string> vIDs;
    // The order of the result is fixed: cutoff and resonance of the common filter, then those of
    // source A, whichever source is current.
    for (QuasarParamID id : { kF1Cut, kF1Res, kAF1Cut, kAF1Res })
        vIDs.push_back(HelpID(*this, id, true));
    return vIDs;
}

} // namespace QuasarSharedLib2
