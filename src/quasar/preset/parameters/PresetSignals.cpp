/*
 * Finds the concrete parameter behind an id that stands for the current source, modulator or
 * arpeggiator, and from there its control signal. Two sets of current indices take part: LfoCur
 * and its like for the modulator being edited, and CSLfoCur and its like for the one whose
 * modulation is shown; bSecond chooses the second set. getControlSignal resolves the source, lets
 * getCSParamValue find the signal of the parameter, and may then descend through slotSignal into
 * the depths of its slots. CSCur, CSCurDep and CSCurDp2 hold the target and the depth being
 * edited. Several of these steps return null, so callers have to check the result.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>

// Which parameter another one stands for, and the control signals of parameters
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

// Parameters of the current modulator of a kind
struct TModulatorAliases
{
    // Both ends belong to the range.
    QuasarParamID m_eFirst, m_eLast;
    QuasarParamID m_eCurrent; // the parameter that chooses the current modulator
    // A pointer to a member lets one constant table serve every preset; the index is read from the
    // preset at the time of the call.
    TShared<int> QuasarSettings::*m_pCurrent;
    int m_iMembers;
};
// The first range that contains the id is taken, so ranges must not overlap.
static constexpr TModulatorAliases kModulatorAliases[] = {
    { kLfoTrig, kLegLfRGS, kLfoCur, &QuasarSettings::LfoCur, kQuasarModulators },
    { kAhdTrig, kAhdRelsS, kAhdCur, &QuasarSettings::AhdCur, kQuasarModulators },
    { kMsgTrig, kMsgLoopE, kMsgCur, &QuasarSettings::MsgCur, kQuasarModulators },
    { kSeqTrig, kSeqRelse, kSeqCur, &QuasarSettings::SeqCur, kQuasarModulators },
    { kEfType, kEfRelse, kEfCur, &QuasarSettings::EfCur, kQuasarModulators },
    { kMmpSnapX, kMmpMode, kMmpCur, &QuasarSettings::MmpCur, kQuasarModMaps },
};

static TModulatorAliases const* FindModulatorAliases(int id)
{
    for (TModulatorAliases const& aliases : kModulatorAliases)
        if (id >= aliases.m_eFirst && id <= aliases.m_eLast)
            return &aliases;
    return nullptr;
}

QuasarParamID QuasarPreset::getParamIDResolvingCurrMod(QuasarParamID id)
{
    TModulatorAliases const* pAliases = FindModulatorAliases(id);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    // The table tells the kind of modulator, the record whether this parameter has a copy for each
    // one. Both must agree, or the id stands for itself.
    if (!pAliases || !pRecord->currentSourceBaseID || !(pRecord->flags & kParamOfModulator))
        return id;
    const int iCurrent = this->*pAliases->m_pCurrent;
    // The copies lie side by side: with a current index of 2 the result is the base id + 2. An
    // index out of range leaves the id unresolved.
    return iCurrent >= 0 && iCurrent < pAliases->m_iMembers ? QuasarParamID(pRecord->currentSourceBaseID + iCurrent)
                                                            : id;
}

// Parameters that stand for one of the current arpeggiator, and the first one of the family that each stands for
static constexpr struct
{
    // Adding the number of the arpeggiator to m_eFirst gives its parameter, so the ids of a family
    // must follow one another in that order.
    QuasarParamID m_eAlias, m_eFirst;
} kArpAliases[] = {
    { kArpMode, kSAArpMod },
    { kArpOct, kSAArpOct },
    { kArpKVel, kSAArpKVl },
    { kArpSplit, kSAArpSpl },
    { kArpLatch, kSAArpLat },
    { kArpCur, kSAArpCur },
    { kArpRate, kSAArpRat },
    { kArpShuff, kSAArpShf },
    { kArpSustn, kSAArpSus },
    { kArpTrig, kSAArpTrig },
    { kArpQuant, kSAArpQuant },
    { kArpSync, kSAArpSync },
    { kArpCycleReset, kSAArpCycleReset },
};

// With bMorphMaster the result belongs to the master of the current source in morphing, otherwise
// to the current source itself. Parameters of the current modulator are not resolved here;
// getParamIDResolvingCurrMod does that.
QuasarParamID QuasarPreset::getParamIDResolvingCurrSource(QuasarParamID id, bool bMorphMaster)
{
    // kArpCycleReset is left out of this loop and goes on to the record below.
    for (const auto& alias : kArpAliases)
        if (alias.m_eAlias == id && id != kArpCycleReset)
            return alias.m_eFirst + ArpSourc;
    // The steps depend on two choices, the arpeggiator and its current pattern, so a simple offset
    // from a first id is not enough.
    if (id == kArpNStep)
        return QuasarArpSteps(ArpSourc, getParamInt(kArpCur, true));
    if (id == kPorto)
        return QuasarGlide(PerSrcVc);

    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord || !pRecord->currentSourceBaseID || pRecord->flags & kParamOfModulator)
        return id;
    return QuasarParamID(pRecord->currentSourceBaseID + (bMorphMaster ? getMasterMorphSource(SCur) : SCur.Get()));
}

// Gives the id under which a value is really kept. Reading and writing differ for the triggers of
// arpeggiators, hence bWrite.
QuasarParamID storedParamID(QuasarPreset& preset, QuasarParamID id, bool bWrite)
{
    // The two curves of the XY modulator are MSEGs
    static constexpr struct
    {
        QuasarParamID m_eAlias, m_eFirst;
    } kXYAliases[] = { { kMxyTrig, kMsg1Trig }, { kMxySync, kMsg1Sync },   { kMxyLoop, kMsg1Loop },
                       { kMxyMode, kMsg1Mode }, { kMxyLoopS, kMsg1LoopS }, { kMxyLoopE, kMsg1LoopE } };
    // MxyCurEn decides between the index of the Y curve and that of the X curve. Clamping keeps
    // the result inside the family of MSEG parameters.
    for (const auto& alias : kXYAliases)
        if (alias.m_eAlias == id)
            return alias.m_eFirst +
                   std::clamp<int>(preset.MxyCurEn ? preset.MxyCurY : preset.MxyCurX, 0, kQuasarModulators - 1);

    if (id < kArpNum || id > kS4ArpCycleReset)
        return preset.getParamIDResolvingCurrMod(id);

    // While an old preset has a single arpeggiator, it is read in place of all
    if (id == kArpNStep)
        return QuasarArpSteps(preset.arpIndex(preset.ArpSourc), preset.getParamInt(kArpCur, true));
    if (id >= kSAArp1NStep && id <= kS4Arp16NStep) {
        // Patterns change faster than arpeggiators: if there are 16 patterns, i = 35 is pattern 3
        // of arpeggiator 2. Only the arpeggiator is redirected, the pattern stays.
        const int i = id - kSAArp1NStep;
        return QuasarArpSteps(preset.arpIndex(i / kQuasarArpPatterns), i % kQuasarArpPatterns);
    }
    // A write goes to the arpeggiator's own trigger, a read to the one that arpIndex names.
    if (id >= kSAArpTrig && id <= kS4ArpTrig)
        return bWrite ? id : kSAArpTrig + preset.arpIndex(id - kSAArpTrig);
    // A write of kArpTrig passes on to the table below and ends at the trigger of ArpSourc itself.
    if (id == kArpTrig && !bWrite)
        return kSAArpTrig + preset.arpIndex(preset.ArpSourc);
    for (const auto& alias : kArpAliases)
        if (alias.m_eAlias == id)
            return alias.m_eFirst + preset.ArpSourc;
    return id;
}

ControlSignal* QuasarPreset::getCSParamValue(QuasarParamID id, bool bSecond)
{
    // Arpeggiator aliases are turned into members of their family first, as the range checks below
    // expect concrete ids.
    for (const auto& alias : kArpAliases)
        if (alias.m_eAlias == id)
            id = alias.m_eFirst + arpIndex(ArpSourc);
    if (id >= kSAArpCur && id <= kS4ArpLat) {
        // Splits the offset into family and arpeggiator, and redirects the arpeggiator alone. If
        // there were 5 of them, i = 13 would stay in the family at 10 and use arpIndex(3).
        const int i = id - kSAArpCur;
        id = kSAArpCur + (i / kQuasarArps * kQuasarArps + arpIndex(i % kQuasarArps));
    }

    if (id >= kMr1On && id <= kM10Depth) {
        // Each slot has five parameters, so offset 12 is in slot 2. Of the five only the depth has
        // a signal; the others give null.
        const int iSlot = (id - kMr1On) / 5;
        if ((id - kMr1On) % 5 != kMr1Depth - kMr1On)
            return nullptr;
        // Zero for both means that the slots of the parameter itself are edited. One level down
        // just the first five slots count.
        const int iDepth = CSCurDep, iDepth2 = CSCurDp2; // depths have fewer slots, the third level has no signals
        if ((iDepth && iDepth2) || (iDepth && iSlot >= 5))
            return nullptr;
        // Finds the signal that owns the slots. With bSecond this call already descends to the
        // depth being edited, so only the last step to the slot remains.
        ControlSignal* pTarget = getControlSignal(QuasarParamID(CSCur.Get()), bSecond, -1, -1, -1, false);
        return slotSignal(*this, pTarget, iSlot);
    }

    // Replaces a knob of the current modulator by the copy of that modulator. Parameters that are
    // not modulated keep their id and end in null below.
    if (const int iCurrent = getCurrentParamIndex(id, bSecond); iCurrent >= 0)
        if (ParameterInfoRecord const* pRecord = getParameterInfoRecord(id); pRecord->type == kParamModulated)
            id = QuasarParamID(pRecord->currentSourceBaseID + std::min(iCurrent, kQuasarModulators - 1));

    // Old effect ids have no signal of their own and are converted first; 0 means that there is no
    // counterpart.
    if (effectTypeForLegacyEffectParam(id) != kEffectNone) {
        id = convertLegacyEffectParam(id);
        if (!id)
            return nullptr;
    }
    // The type check makes the cast below valid: it relies on modulated parameters keeping a
    // ControlSignalCSD in their storage.
    QuasarParamStorage* pStorage = getParameterType(id) == kParamModulated ? getParamStorageRecord(id) : nullptr;
    return pStorage ? static_cast<QuasarAudioLib2::ControlSignalCSD*>(pStorage->m_pStorage) : nullptr;
}

ControlSignal* QuasarPreset::getEffectControlSignal(int id) { return getCSParamValue(QuasarParamID(id)); }

// iIndex: number of the modulator, if the parameter stands for the current one; -1: the current one. iSlot, iSubSlot:
// descends to the depth of a slot, and from there to the depth of a slot of that depth. With bSecond and without a
// slot: descends to the depth that is being edited.
ControlSignal* QuasarPreset::getControlSignal(QuasarParamID id, bool bSecond, int iIndex, int iSlot, int iSubSlot,
                                              bool bNoNesting)
{
    // The current source is used here rather than its morph master, so the signal is that of the
    // source being edited.
    id = getParamIDResolvingCurrSource(id, false);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord)
        return nullptr;
    // iIndex counts only where the parameter has a copy for each modulator; elsewhere it is
    // ignored when the signal is looked up.
    const bool bMember = iIndex >= 0 && iIndex < kQuasarModulators && getCurrentParamIndex(id, false) >= 0 &&
                         pRecord->type == kParamModulated;
    ControlSignal* pSignal =
        getCSParamValue(bMember ? QuasarParamID(pRecord->currentSourceBaseID + iIndex) : id, bSecond);
    if (!pSignal)
        return nullptr;
    const bool bDepth = pRecord->flags & kParamModDepth;
    // The signal carries the id by which it was last requested. Comparing first avoids taking the
    // lock when nothing changes. Depths are not relabelled.
    if (!bDepth && pSignal->m_iParamID != id) {
        const CStoreLock lock(m_Mutex);
        pSignal->m_iParamID = id;
    }

    // slotSignal passes null through, so a second descent after a failed first one simply stays
    // null.
    const auto descend = [&](int i) { pSignal = slotSignal(*this, pSignal, i); };
    if (iSlot >= 0) {
        descend(iSlot);
        // Has an effect only together with iSlot, since it names a slot within that slot's depth.
        if (iSubSlot >= 0)
            descend(iSubSlot);
    } else if (iIndex < 0 && bSecond && !bNoNesting && !bDepth && CSCurDep >= 1) {
        // CSCurDep and CSCurDp2 count from 1, with 0 for no descent: CSCurDep = 3 leads to slot 2.
        descend(CSCurDep - 1);
        if (CSCurDp2 >= 1)
            descend(CSCurDp2 - 1);
    }
    return pSignal;
}

ControlSignal* slotSignal(QuasarPreset& preset, ControlSignal* pSignal, int iSlot)
{
    // Null, a negative slot and one beyond the signal's maximum all give null, so callers may pass
    // on an unchecked result.
    if (!pSignal || iSlot < 0 || iSlot >= pSignal->m_uMaxModulators)
        return nullptr;
    const auto* pParam = dynamic_cast<QuasarAudioLib2::ControlSignalCSD const*>(pSignal);
    const auto* pDepth = dynamic_cast<QuasarAudioLib2::ControlSignalCSD1 const*>(pSignal);
    // When the modulation data already exists the slot is fetched without the lock. Otherwise, or
    // for a signal of neither type, the fetch is done under m_Mutex, which is recursive and may
    // already be held by this thread.
    if ((pParam && pParam->modData()) || (pDepth && pDepth->modData()))
        return pSignal->getSlotSignal(iSlot);
    const std::lock_guard<std::recursive_mutex> lock(preset.m_Mutex);
    return pSignal->getSlotSignal(iSlot);
}

// The signal whose slots are being edited: that of the parameter in CSCur, or the depth reached
// from it through CSCurDep and CSCurDp2.
ControlSignal* editedSignal(QuasarPreset& preset)
{
    return preset.getControlSignal(QuasarParamID(preset.CSCur.Get()), true, -1, -1, -1, false);
}

// The modulator that a parameter stands for: the current one, or with bSecond the one whose modulation is shown
static TShared<int> QuasarSettings::*CurrentIndexMember(QuasarParamID id, bool bSecond)
{
    // These ranges are narrower than those in kModulatorAliases, and MSEGs have no case here. A
    // null result means that the parameter has no current index.
    if (id >= kLfoRate && id <= kLfoPhase)
        return bSecond ? &QuasarSettings::CSLfoCur : &QuasarSettings::LfoCur;
    if (id >= kAhdAttck && id <= kAhdRelsS)
        return bSecond ? &QuasarSettings::CSAhdCur : &QuasarSettings::AhdCur;
    // The trigger is tested on its own because it lies outside the range that starts at kSeqShuff.
    if (id == kSeqTrig || (id >= kSeqShuff && id <= kSeqRelse))
        return bSecond ? &QuasarSettings::CSSeqCur : &QuasarSettings::SeqCur;
    if (id >= kEfGain && id <= kEfRelse)
        return bSecond ? &QuasarSettings::CSEfCur : &QuasarSettings::EfCur;
    return nullptr;
}

int QuasarPreset::getCurrentParamIndex(QuasarParamID id, bool bSecond)
{
    // -1 tells callers that the parameter does not stand for a current modulator; getControlSignal
    // and getCSParamValue test for that.
    TShared<int> QuasarSettings::*pMember = CurrentIndexMember(id, bSecond);
    return pMember ? (this->*pMember).Get() : -1;
}

void QuasarPreset::setCurrentParamIndex(QuasarParamID id, int iIndex, bool bSecond)
{
    // Out of range indices are clamped, and parameters without a current index are ignored.
    if (TShared<int> QuasarSettings::*pMember = CurrentIndexMember(id, bSecond))
        this->*pMember = std::clamp(iIndex, 0, kQuasarModulators - 1);
}

void QuasarPreset::updateAllIndexedParams()
{
    // Makes the modulation shown follow the modulators being edited. Afterwards both values of
    // bSecond lead to the same index.
    CSLfoCur = LfoCur;
    CSAhdCur = AhdCur;
    CSSeqCur = SeqCur;
    CSEfCur = EfCur;
    CSArpCur = getParamInt(kArpCur, true);
}

// Turns knobs of the current modulator, and all parameters of the current MSEG, into that modulator's own; others stay
// `id`. iIndexParam: the parameter that chooses the modulator, if the
// editor shows another one; else 0.
QuasarParamID QuasarPreset::checkModulationIndex(QuasarParamID id, int& iIndexParam)
{
    // Set before any test, so the caller gets 0 whenever no modulator is watched or the visible
    // one matches.
    iIndexParam = 0;
    int iWatched = 0;
    // Arpeggiator parameters are merely watched; their id is returned unchanged.
    if (id >= kArpQuant && id <= kArpSustn) {
        iWatched = kArpCur;
    } else if (TModulatorAliases const* pAliases = FindModulatorAliases(id);
               pAliases && pAliases->m_eCurrent != kMmpCur && id != kLegLfoRG && id != kLegLfRGS) {
        iWatched = pAliases->m_eCurrent;
        // Knobs are resolved because they are modulated separately for each modulator; for MSEGs
        // this is done with unmodulated parameters too.
        if (getParameterType(id) == kParamModulated || pAliases->m_eCurrent == kMsgCur)
            id = getParamIDResolvingCurrMod(id);
    }
    if (iWatched && getShellInterface()->isCurrModDifferentFromVisibleMod(iWatched))
        iIndexParam = iWatched;
    return id;
}

bool QuasarPreset::isModBiPolar(int iType, int iIndex) const
{
    bool aMidi[4], aLfos[kQuasarModulators];
    getMidiCtrlBiPolar(aMidi);
    for (int i = 0; i < kQuasarModulators; ++i)
        aLfos[i] = lfos[i].BiPol;
    // An index beyond the highest one of the modulator type counts as unipolar instead of being
    // passed on.
    if (iIndex < 0 || iIndex > QuasarAudioLib2::getMaxModId(ModType(iType)))
        return false;
    return QuasarAudioLib2::isModBiPolar(ModType(iType), iIndex, aLfos, aMidi);
}

// pFlags must have room for four entries. With MIDICtrlBipolar off they all become false.
void QuasarPreset::getMidiCtrlBiPolar(bool* pFlags) const
{
    constexpr int kFirst = 71, kLast = 78; // numbers of MIDI controllers; stored numbers are one less
    // Adding 1 turns the stored number into the controller number: stored 70 to 77 match 71 to 78.
    for (int i = 0; i < 4; ++i)
        pFlags[i] = MIDICtrlBipolar && MIDICtrl[i] + 1 >= kFirst && MIDICtrl[i] + 1 <= kLast;
}

bool QuasarPreset::isEffectParmAControlSignal(QuasarParamID id)
{
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    // m_bParam is tested first, so the rack is indexed only for a parameter of an effect. The hold
    // of the ambience effect is the one parameter excluded.
    return place.m_bParam &&
           !(SltType[place.m_iRack][place.m_iSlot] == kEffectAmbience && place.m_iPlace == kFxAcoHold);
}
}
