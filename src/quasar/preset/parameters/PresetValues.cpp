/*
 * Reads and stores parameter values by type, and supplies their defaults. Getters with only an id
 * first try a table, built once, that leads straight to the member; if it has no entry, they fall
 * back to the getters with a result pointer. Those, like the setters, first sort out zones,
 * modulation slots and computed values, then resolve the id and look up its storage. Many stores
 * go through Store, which holds the preset's mutex. An id that needs special handling must
 * therefore be known both to the getters and to the table.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "platform/Forever.h"
#include "quasar/FilterInfo.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/parameters/ParameterMenus.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <climits>
#include <cmath>

// Plain reads and stores of parameters, by type of value. Most are members of the settings; others belong to the
// current zone or to a modulation slot of the current target, or are computed. Stores apply no rules and limit nothing:
// the operations in PresetAccess.cpp do.
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

// Holds the mutex just for the assignment. The types of place and value may differ, as long as one
// can be assigned to the other.
template <class T, class V> static void Store(QuasarPreset& preset, T& place, V value)
{
    const CStoreLock lock(preset.m_Mutex);
    place = value;
}

// The storage is an untyped pointer, and nothing checks T against it: callers must pass the T that
// belongs to eType. An id of another type gives null and no wrong cast.
template <class T> static T* StorageOf(QuasarPreset& preset, int id, ParamType eType)
{
    QuasarParamStorage* pStorage = getParameterType(id) == eType ? preset.getParamStorageRecord(id) : nullptr;
    return pStorage ? static_cast<T*>(pStorage->m_pStorage) : nullptr;
}

// Covers zone parameters of several types, so callers that want integers test the type as well.
static bool IsZoneParam(int id)
{
    return (id >= kZnNum && id <= kZnLegSp) || id == kZnSmpOff || id == kZnSmpEnd ||
           (id >= kZnFileSrc && id <= kZnPitched);
}

// Null on the thread that plays: hosts don't see zone parameters, so it needn't wait for a lock
static std::shared_ptr<QuasarZone> CurrentZone(QuasarPreset& preset)
{
    return CPlayingThread::Here() ? nullptr : preset.getCurrentZone();
}

// Integers that lie in the zone itself
static int KAZone::*ZoneInt(int id)
{
    // Null means that the id isn't a plain integer of the zone; GetZoneInt and SetZoneInt then go
    // on to those that need a conversion or a call.
    switch (id) {
    case kZnKey: return &KAZone::rootKey;
    case kZnLoKey: return &KAZone::loKey;
    case kZnHiKey: return &KAZone::hiKey;
    case kZnLoVel: return &KAZone::loVel;
    case kZnHiVel: return &KAZone::hiVel;
    case kZnFadeL: return &KAZone::fadeLeft;
    case kZnFadeR: return &KAZone::fadeRight;
    case kZnFadeT: return &KAZone::fadeTop;
    case kZnFadeB: return &KAZone::fadeBottom;
    case kZnFadMod: return &KAZone::fadeMode;
    case kZnLoopMd: return &KAZone::loopMode;
    default: return nullptr;
    }
}

// Serves as the test, too: getFloatParamValue and setFloatParamValue take an id for a zone
// parameter if this isn't null.
static float KAZone::*ZoneFloat(int id)
{
    switch (id) {
    case kZnVolume: return &KAZone::volume;
    case kZnTunFin: return &KAZone::fineTune;
    case kZnTunCrs: return &KAZone::coarseTune;
    case kZnPan: return &KAZone::pan;
    case kZnLoopXF: return &KAZone::loopCrossfade;
    default: return nullptr;
    }
}

// These lie in QuasarZone itself and not in KAZone, hence the other type of pointer.
static bool QuasarZone::*ZoneSwitch(int id)
{
    switch (id) {
    case kZnReverse: return &QuasarZone::reverse;
    case kZnPitched: return &QuasarZone::pitched;
    default: return nullptr;
    }
}

// Without a current zone the result is false, and bValue stays as it was.
static bool GetZoneBool(QuasarPreset& preset, int id, bool& bValue)
{
    const auto pZone = CurrentZone(preset);
    if (!pZone)
        return false;
    // The last branch is kZnLoopXE: callers ask IsZoneBool first, which admits nothing else. A
    // zone without analysis data counts as having no mask.
    if (bool QuasarZone::*pMember = ZoneSwitch(id))
        bValue = (*pZone).*pMember;
    else if (id == kZnMaskOn)
        bValue = pZone->getQsa() && pZone->getQsa()->spectralData->hasMask;
    else
        bValue = pZone->loopCrossfadeOn;
    return true;
}

// Does nothing without a current zone. The mask isn't simply stored but switched by the zone, and
// the remaining id is kZnLoopXE, as in GetZoneBool.
static void SetZoneBool(QuasarPreset& preset, int id, bool bValue)
{
    const auto pZone = CurrentZone(preset);
    if (!pZone)
        return;
    if (bool QuasarZone::*pMember = ZoneSwitch(id))
        (*pZone).*pMember = bValue;
    else if (id == kZnMaskOn)
        pZone->enableSpectralMask(bValue);
    else
        Store(preset, pZone->loopCrossfadeOn, bValue);
}

static bool IsZoneBool(int id) { return id == kZnLoopXE || id == kZnMaskOn || ZoneSwitch(id); }

static bool GetZoneInt(QuasarPreset& preset, int id, int& iValue)
{
    // These three belong to the source and not to a zone, so they are answered before a zone is
    // needed: they work for a source without zones, and on the playing thread.
    const int iSource = preset.SCur, iZone = preset.currentZones[iSource];
    switch (id) {
    case kZnNum: iValue = preset.numZones[iSource]; return true;
    case kZnCur: iValue = iZone; return true;
    case kZnPage: iValue = preset.zonePages[iSource]; return true;
    default: break;
    }
    const auto pZone = CurrentZone(preset);
    if (!pZone)
        return false;
    if (int KAZone::*pMember = ZoneInt(id)) {
        iValue = (*pZone).*pMember;
        return true;
    }
    switch (id) {
    // Group and loop points are reached by index through the preset, the others directly through
    // the zone.
    case kZnGroup: iValue = preset.getZoneGroupIndex(iSource, iZone); return true;
    case kZnLoopS: iValue = preset.getZoneLoopStartIndex(iSource, iZone); return true;
    case kZnLoopE: iValue = preset.getZoneLoopEndIndex(iSource, iZone); return true;
    case kZnSmpOff: iValue = int(pZone->sampleOffset); return true;
    case kZnSmpEnd: iValue = int(pZone->sampleEnd); return true;
    case kZnPitchLk: iValue = pZone->pitchLockMode; return true;
    default: return false;
    }
}

static void SetZoneInt(QuasarPreset& preset, int id, int iValue)
{
    const int iSource = preset.SCur, iZone = preset.currentZones[iSource];
    switch (id) {
    case kZnNum: preset.setNumZones(iSource, iValue, true); return;
    case kZnCur:
        // Kept within the zones that exist: with 3 zones, 5 becomes 2. Without zones, the inner
        // maximum keeps the upper limit at 0, as clamp needs limits in the right order.
        preset.currentZones[iSource] = std::clamp(iValue, 0, std::max(preset.numZones[iSource] - 1, 0));
        return;
    case kZnPage: preset.zonePages[iSource] = iValue; return;
    default: break;
    }
    // Read after the cases above, which must work without a zone; from here on, a store without
    // one is dropped.
    const auto pZone = CurrentZone(preset);
    if (!pZone)
        return;
    if (int KAZone::*pMember = ZoneInt(id)) {
        Store(preset, (*pZone).*pMember, iValue);
        return;
    }
    switch (id) {
    case kZnGroup: preset.setZoneGroupIndex(iSource, iZone, iValue); break;
    case kZnLoopS: preset.setZoneLoopStartIndex(iSource, iZone, iValue); break;
    case kZnLoopE: preset.setZoneLoopEndIndex(iSource, iZone, iValue); break;
    // Sample positions can't be negative; lower values become 0. There is no upper limit here.
    case kZnSmpOff: Store(preset, pZone->sampleOffset, std::max(iValue, 0)); break;
    case kZnSmpEnd: Store(preset, pZone->sampleEnd, std::max(iValue, 0)); break;
    case kZnPitchLk: pZone->pitchLockMode = iValue; break;
    default: break;
    }
}

// Ten slots of the edited signal, five parameters each
static bool IsModSlotParam(int id) { return id >= kMr1On && id <= kM10Depth; }
// An offset of 12 from kMr1On is slot 2, and FirstModSlotParam turns it into offset 2, the same
// parameter of the first slot. This lets one switch serve all slots.
static int ModSlotOf(int id) { return (id - kMr1On) / 5; }
static QuasarParamID FirstModSlotParam(int id) { return kMr1On + (id - kMr1On) % 5; }

// Whether a depth is that of a cleared slot, which holds 0.5; its next modulator begins with 1. Where a host sets 0.5,
// a slightly higher value is stored. In the sample instrument, depths count without a modulator, too.
static bool IsCleared(QuasarPreset const& preset, ControlSignal const& signal, int iSlot, float fDepth)
{
    // Compares exactly, as the mark is the precise value 0.5; a depth next to it counts as set.
    return fDepth == 0.5f && signal.getSlotSelector(iSlot) == kModNone && preset.getPlugInSubID() != kSampleInstrument;
}
float getSlotDepth(QuasarPreset const& preset, ControlSignal const& signal, int iSlot)
{
    const float fDepth = signal.getSlotDepth(iSlot);
    return IsCleared(preset, signal, iSlot, fDepth) ? 1.0f : fDepth;
}
// Looks at the modulator that the slot has now, so when both change, the modulator has to be set
// first.
void setSlotDepth(QuasarPreset const& preset, ControlSignal& signal, int iSlot, float fDepth)
{
    signal.setSlotDepth(iSlot, IsCleared(preset, signal, iSlot, fDepth) ? std::nextafter(fDepth, 1.0f) : fDepth);
}

static int GetModSlotInt(QuasarPreset& preset, int id)
{
    ControlSignal* pSignal = editedSignal(preset);
    const int iSlot = ModSlotOf(id);
    // A signal may have fewer slots than there are ids. Those beyond, or without an edited signal,
    // read as 0.
    if (!pSignal || iSlot >= pSignal->m_uMaxModulators)
        return 0;
    switch (FirstModSlotParam(id)) {
    case kMr1On: return pSignal->isSlotActive(iSlot);
    case kMr1Type: return pSignal->getSlotSelector(iSlot);
    case kMr1ModMp: return pSignal->getSlotOption(iSlot);
    // Undoes the shift that setSource in SetModSlotInt may have applied, so that menus see their
    // own numbers.
    case kMr1Id: return plainSource(pSignal->getSlotSelector(iSlot), pSignal->getSlotId(iSlot)); // numbered as in menus
    default: return 0;
    }
}

static void SetModSlotInt(QuasarPreset& preset, QuasarParamID id, int iValue)
{
    ControlSignal* pSignal = editedSignal(preset);
    const int iSlot = ModSlotOf(id);
    if (!pSignal || iSlot >= pSignal->m_uMaxModulators)
        return;
    // Stores into the slot of the signal being edited; without one, or beyond its slots, nothing
    // happens.
    QuasarShellInterface& shell = *preset.getShellInterface();
    std::unique_lock<std::recursive_mutex> lock(preset.m_Mutex); // the engine relies on indices that fit their type
    const auto setSource = [&](int iSource) { // cutoffs follow keys by their pitch, but not the depths there
        // Depends on the modulator type already in the slot, so the type has to be set before this
        // is called. For a cutoff, sources 1 and 2 of the note properties are kept as 26 and 27.
        const bool bByPitch = pSignal->getSlotSelector(iSlot) == kModNoteProperty && (iSource == 1 || iSource == 2) &&
                              !preset.CSCurDep && parameterInfo(preset, preset.CSCur).flags() & kParamCutoff;
        pSignal->setSlotId(iSlot, bByPitch ? iSource + 25 : iSource);
    };
    switch (FirstModSlotParam(id)) {
    case kMr1On: pSignal->setSlotActive(iSlot, iValue != 0); break;
    case kMr1Type: {
        // Filling an empty slot switches it on. A modulator that was switched off stays off.
        const bool bWasOn = pSignal->isSlotActive(iSlot), bWasEmpty = pSignal->getSlotSelector(iSlot) == kModNone;
        // Must be read before the type changes. An empty slot gives 1 here, which is how a new
        // modulator gets its full depth; otherwise the old depth is carried over to the new type.
        const float fDepth = getSlotDepth(preset, *pSignal, iSlot);
        if (bWasEmpty || iValue == kModNone)
            pSignal->setSlotActive(iSlot, iValue != kModNone);
        const bool bSwitched = pSignal->isSlotActive(iSlot) != bWasOn;
        // The order matters from here: the type first, then the depth and the source, which both
        // look at it.
        pSignal->setSlotSelector(iSlot, iValue);
        if (iValue == kModNone)
            forgetModulator(*pSignal, iSlot);
        // Put back after forgetModulator, which comes in between if the slot is emptied.
        setSlotDepth(preset, *pSignal, iSlot, fDepth);
        const QuasarParamID idIndex = id + 1;
        // The count is that of the new type, which may have fewer sources. With 4 sources, an old
        // index of 9 falls back to 0.
        const bool bBeyond = pSignal->getSlotId(iSlot) >= preset.getValueCount(idIndex);
        // Also done for an index that stays, because the new type decides whether it is stored
        // shifted.
        setSource(bBeyond ? 0 : pSignal->getSlotId(iSlot));
        // Released before the shell is told, so that this function's lock isn't held during the
        // notifications. The flags above were worked out while it was.
        lock.unlock();
        if (bSwitched)
            shell.notifyControlChanged(QuasarModSlotParam(kMr1On, iSlot), kSourceLibrary, -1);
        if (bBeyond)
            shell.notifyControlChanged(idIndex, kSourceLibrary, -1);
        // Sent even if the index stays, as the same numbers now stand for other sources.
        shell.notifyParameterListChanged(idIndex);
        if (!shell.isValueBroadcastSuppressed())
            shell.requestParameterListRefresh();
        break;
    }
    case kMr1Id: setSource(iValue); break;
    case kMr1ModMp: pSignal->setSlotOption(iSlot, iValue); break;
    default: break;
    }
    // Each change above can add or remove an envelope follower, so this follows all of them.
    preset.updateEnvFollowerUse();
}

static bool IsFilePicker(int id) { return id >= kEffectFileFactory && id <= kModArpFileUser; }

// Returns whether the id has a value that can be read as an integer; if not, *pValue may be
// untouched. The special cases come first, because they have no plain storage or need the id as it
// was asked.
bool QuasarPreset::getIntParamValue(QuasarParamID id, int* pValue)
{
    // The type is tested too, since the range of zone ids also holds floats, switches and texts.
    if (IsZoneParam(id) && getParameterType(id) == kParamInt)
        return GetZoneInt(*this, id, *pValue);
    // Reports success even without an edited signal; the value is then 0.
    if (IsModSlotParam(id)) {
        *pValue = GetModSlotInt(*this, id);
        return true;
    }
    if (id >= kALoop && id <= kDLoop) {
        const std::lock_guard edit(m_EditMutex);
        *pValue = getSourceLoopMode(id - kALoop);
        return true;
    }
    if (isParamCommand(id)) { // shows its last item, which is empty
        // The call leaves the number of items in *pValue, and the decrement makes it the last
        // position: 4 items give 3.
        getMenuTexts(id, *pValue);
        --*pValue;
        return true;
    }
    switch (id) {
    case kArpNum: *pValue = kQuasarArpPatterns; return true;
    case kSimplePolyphony: *pValue = getSimplePolyphonyMode(); return true;
    case kSimpleArpTrig: *pValue = getSimpleArpTriggerMode(); return true;
    default: break;
    }

    // From here on, the id is the one under which the value is stored. The last argument tells
    // reads, with false, from stores, with true.
    id = storedParamID(*this, id, false);
    if (getParameterType(id) == kParamText) {
        // A text reads as its position in the list of files. Texts without such a list, and the
        // file pickers of the sample instrument, read as 0.
        const bool bPicker = IsFilePicker(id), bSample = bPicker && getPlugInSubID() == kSampleInstrument;
        *pValue =
            fileListParamToResourceType(id) != kNumResourceTypes && !bSample ? getIntFromFileList(id, !bPicker) : 0;
        return true;
    }
    // Switches can be read as integers, too, and give 0 or 1.
    if (TShared<bool> const* pBool = StorageOf<TShared<bool>>(*this, id, kParamBool)) {
        *pValue = *pBool;
        return true;
    }
    // Editor parameters are kept as integers, but StorageOf compares types exactly, so it has to
    // be asked for the type that the id really has.
    TShared<int> const* pInt =
        StorageOf<TShared<int>>(*this, id, getParameterType(id) == kParamEditor ? kParamEditor : kParamInt);
    if (pInt)
        *pValue = *pInt;
    return pInt;
}

// Follows the order of the getter, with one group more: effect types. Each special case returns,
// so the plain store at the end is reached only by ids that have no other effect than their value.
void QuasarPreset::setIntParamValue(QuasarParamID id, int iValue)
{
    QuasarShellInterface& shell = *getShellInterface();
    if (IsZoneParam(id) && getParameterType(id) == kParamInt)
        return SetZoneInt(*this, id, iValue);
    if (IsModSlotParam(id))
        return SetModSlotInt(*this, id, iValue);
    if (id >= kALoop && id <= kDLoop)
        return setSourceLoopMode(id - kALoop, LoopMode(iValue));
    if (isParamCommand(id))
        return runParamCommand(*this, id, iValue);

    // Effect types aren't just numbers: the effects have to be exchanged
    const bool bAdditive = id >= kAAdEfT1 && id <= kDAdEfT3, bSpectral = id >= kASpEfT1 && id <= kDSpEfT2;
    // Switch and type of a rack slot alternate, so the odd offsets are the types.
    const bool bRack = id >= kSlt1On && id <= kSlt16Tp4 && (id - kSlt1On) % 2;
    if (bAdditive || bSpectral || bRack) {
        // For partials, the source changes fastest: with four sources, an offset of 6 is source 2,
        // slot 1. For racks, half the offset is the number of the slot: 11 gives 5, which is then
        // split into rack and place.
        const int i = id - (bAdditive ? kAAdEfT1 : bSpectral ? kASpEfT1 : kSlt1On);
        if (bAdditive)
            setAdditiveEffectType(i % kQuasarSources, i / kQuasarSources, AdditiveEffectType(iValue), false);
        else if (bSpectral)
            setSpectralEffectType(i % kQuasarSources, i / kQuasarSources, SpectralEffectType(iValue));
        else
            setEffectType(i / 2 / kQuasarRackSlots, i / 2 % kQuasarRackSlots, EffectType(iValue), false);
        // Another effect brings other parameters with other names, so lists and names are renewed,
        // unless broadcasts are held back at the moment.
        if (!shell.isValueBroadcastSuppressed()) {
            shell.requestParameterListRefresh();
            updateModulatableParameterNames();
        }
        return;
    }

    switch (id) {
    // Not settable: kArpNum, for example, reads as a constant.
    case kArpNum:
    case kRemixCellNames: return;
    case kSimplePolyphony: return setSimplePolyphonyMode(SimplePolyphonyMode(iValue));
    case kSimpleArpTrig: return setSimpleArpTriggerMode(SimpleArpTriggerMode(iValue));
    default: break;
    }

    id = storedParamID(*this, id, true);
    if (getParameterType(id) == kParamText) {
        const bool bPicker = IsFilePicker(id);
        // The same condition as in the getter: what reads as 0 there can't be set here.
        if (fileListParamToResourceType(id) != kNumResourceTypes && !(bPicker && getPlugInSubID() == kSampleInstrument))
            setIntViaFileList(id, iValue, !bPicker);
        return;
    }
    TShared<int>* pInt =
        StorageOf<TShared<int>>(*this, id, getParameterType(id) == kParamEditor ? kParamEditor : kParamInt);
    if (!pInt)
        return;
    // Compared before and after the store, so no list of the parameters that influence the quality
    // is needed. Only a real change resets the shell, and it does so under the mutex.
    const int iQuality = qualityLevel();
    Store(*this, *pInt, iValue);
    if (qualityLevel() != iQuality) {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        shell.reset(false);
    }
}

// True if the id has a value of this type; slots give true even without an edited signal, and then
// read as off.
bool QuasarPreset::getBoolParamValue(QuasarParamID id, bool* pValue)
{
    if (IsModSlotParam(id)) {
        *pValue = GetModSlotInt(*this, id) != 0;
        return true;
    }
    // Both are worked out from the preset and have no storage of their own to read.
    if (id == kIsArpeggiated || id == kIsLayered) {
        *pValue = id == kIsArpeggiated ? isArpeggiated() : isLayered();
        return true;
    }
    if (IsZoneBool(id))
        return GetZoneBool(*this, id, *pValue);
    TShared<bool> const* pBool = StorageOf<TShared<bool>>(*this, storedParamID(*this, id, false), kParamBool);
    if (pBool)
        *pValue = *pBool;
    return pBool;
}

void QuasarPreset::setBoolParamValue(QuasarParamID id, bool bValue)
{
    if (IsModSlotParam(id))
        return SetModSlotInt(*this, id, bValue);
    // kSSolo means the current source, the ids after it a fixed one. Solo isn't just stored, as
    // the state of the sources has to be worked out with it.
    if (id >= kSSolo && id <= kS4Solo)
        return updateSoloState(id == kSSolo ? SCur.Get() : id - kS1Solo, bValue);
    if (IsZoneBool(id))
        return SetZoneBool(*this, id, bValue);
    if (id == kLegV1Arp)
        return; // ends with switchOffLegacyArpMode
    // An id without storage for a switch is ignored without notice.
    if (TShared<bool>* pBool = StorageOf<TShared<bool>>(*this, storedParamID(*this, id, true), kParamBool))
        Store(*this, *pBool, bValue);
}

// Ids of old effects are translated to their present place first. Null if the place doesn't hold a
// float.
static TShared<float>* FloatStorage(QuasarPreset& preset, QuasarParamID id)
{
    if (effectTypeForLegacyEffectParam(id) != kEffectNone)
        id = preset.convertLegacyEffectParam(id);
    return StorageOf<TShared<float>>(preset, id, kParamFloat);
}

// Returns false, and leaves *pValue alone, if there is no current zone, no edited signal or no
// storage for the id.
bool QuasarPreset::getFloatParamValue(QuasarParamID id, float* pValue)
{
    if (float KAZone::*pMember = ZoneFloat(id)) {
        const auto pZone = CurrentZone(*this);
        if (pZone)
            *pValue = (*pZone).*pMember;
        return bool(pZone);
    }
    // Smoothing belongs to the signal that is being edited, so the same id reads another value
    // when the target changes.
    if (id == kModSmoth) {
        ControlSignal const* pSignal = editedSignal(*this);
        if (pSignal)
            *pValue = pSignal->m_fSmoothing;
        return pSignal;
    }
    TShared<float> const* pFloat = FloatStorage(*this, id);
    if (pFloat)
        *pValue = *pFloat;
    return pFloat;
}

// The same three places as in the getter. If the zone, the signal or the storage doesn't exist,
// the value is dropped.
void QuasarPreset::setFloatParamValue(QuasarParamID id, float fValue)
{
    if (float KAZone::*pMember = ZoneFloat(id)) {
        if (const auto pZone = CurrentZone(*this))
            Store(*this, (*pZone).*pMember, fValue);
        return;
    }
    if (id == kModSmoth) {
        if (ControlSignal* pSignal = editedSignal(*this))
            Store(*this, pSignal->m_fSmoothing, fValue);
        return;
    }
    if (TShared<float>* pFloat = FloatStorage(*this, id))
        Store(*this, *pFloat, fValue);
}

// Where parameters lie whose place doesn't depend on what is being edited: by far the most. The engine reads some
// hundred of them in each block, so they skip everything that the others need.
struct QuasarPreset::TPlace
{
    uint16_t m_uIndex = 0; // ParameterIndex
    // One is added because 0 has to stay free for "elsewhere", which is also what a new entry
    // holds.
    uint16_t m_uType = 0;  // ParamType + 1; 0: the value is stored elsewhere
};
// The table ends before this id; inPlace sends any id from here on to the slower getters.
static constexpr int kPlaces = 12314;

// Built on the first call and shared by all presets afterwards: it holds indices, not addresses,
// so it doesn't depend on a preset.
QuasarPreset::TPlace const* QuasarPreset::places()
{
    static const TForever s_vPlaces = [] {
        std::vector<TPlace> v(kPlaces);
        for (int id = 1; id < kPlaces; ++id) {
            ParameterInfoRecord const* const p = getParameterInfoRecord(id);
            // Lists what the slower getters treat specially. An id that gets a special case there
            // must be added here as well, or the fast getters will read its plain storage and pass
            // the special case by.
            const bool bElsewhere =
                IsZoneParam(id) || IsModSlotParam(id) || isParamCommand(id) || (id >= kALoop && id <= kDLoop) ||
                (id >= kSAArpCur && id <= kS4ArpLat) || // old presets may have one arpeggiator for all
                (id >= kArpNum && id <= kS4ArpCycleReset && id != kArpSourc) || (id >= kMxyTrig && id <= kMxyLoopE) ||
                id == kSimplePolyphony || id == kSimpleArpTrig || id == kModSmoth ||
                effectTypeForLegacyEffectParam(id) != kEffectNone;
            // Parameters that stand for the current source or modulator are left out as well, as
            // their place changes with what is chosen. So are types beyond kParamModulated.
            if (p && !bElsewhere && p->currentSourceBaseID == 0 && !(p->flags & kParamOfModulator) &&
                p->type <= kParamModulated)
                v[size_t(id)] = { uint16_t(ParameterIndex(id)), uint16_t(p->type + 1) };
        }
        return v;
    }();
    return s_vPlaces->data();
}

template <class T> inline T* QuasarPreset::inPlace(int id, int eType) const
{
    // The cast to unsigned also turns negative ids away: -1 becomes the highest number and fails
    // the comparison.
    const TPlace place = unsigned(id) < kPlaces ? m_pPlaces[id] : TPlace();
    // A value of another type gives null. The caller then tries another type or the slower way,
    // which may convert.
    return place.m_uType == eType + 1 ? storedAt<T>(place.m_uIndex) : nullptr;
}

// Kept out of line, like the three below, so that the short getters stay small where they are
// called. The signal learns under which id it was asked for; getParamModulatedDisplayValue finds
// its record by that.
[[gnu::noinline]] static ControlSignal* SignalElsewhere(QuasarPreset& preset, QuasarParamID id)
{
    ControlSignal* const pSignal = preset.getCSParamValue(id, false);
    if (pSignal && pSignal->m_iParamID != id)
        pSignal->m_iParamID = id;
    return pSignal;
}

[[gnu::noinline]] static int IntElsewhere(QuasarPreset& preset, QuasarParamID id)
{
    // If the id can't be read, the result is 0; the caller can't tell this from a stored 0.
    int iValue = 0;
    return preset.getIntParamValue(id, &iValue) ? iValue : 0;
}

[[gnu::noinline]] static bool BoolElsewhere(QuasarPreset& preset, QuasarParamID id)
{
    bool bValue = false;
    return preset.getBoolParamValue(id, &bValue) && bValue;
}

[[gnu::noinline]] static float FloatElsewhere(QuasarPreset& preset, QuasarParamID id)
{
    float fValue = 0;
    return preset.getFloatParamValue(id, &fValue) ? fValue : 0;
}

// Null only if the slower way finds no signal either. On both ways the signal ends up with the
// asked id, and is written to only if that differs.
ControlSignal* QuasarPreset::getCSParamValue(QuasarParamID id)
{
    ControlSignal* const pSignal = inPlace<ControlSignalCSD>(id, kParamModulated);
    if (!pSignal)
        return SignalElsewhere(*this, id);
    if (pSignal->m_iParamID != id)
        pSignal->m_iParamID = id;
    return pSignal;
}

int QuasarPreset::getIntParamValue(QuasarParamID id)
{
    if (TShared<int> const* p = inPlace<TShared<int>>(id, kParamInt))
        return *p;
    // A switch counts as 0 or 1, as in the slower getter, without the detour.
    if (TShared<bool> const* p = inPlace<TShared<bool>>(id, kParamBool))
        return *p;
    return IntElsewhere(*this, id);
}

bool QuasarPreset::getBoolParamValue(QuasarParamID id)
{
    // Unlike the integer getter, this tries one type only; other ids are left to BoolElsewhere,
    // which gives false if it finds nothing.
    TShared<bool> const* const p = inPlace<TShared<bool>>(id, kParamBool);
    return p ? p->Get() : BoolElsewhere(*this, id);
}

float QuasarPreset::getFloatParamValue(QuasarParamID id)
{
    TShared<float> const* const p = inPlace<TShared<float>>(id, kParamFloat);
    return p ? p->Get() : FloatElsewhere(*this, id);
}

// Defaults

static float DefaultOfSignal(QuasarPreset& preset, QuasarParamID id, QuasarParameterInfo const& info)
{
    // The first match decides: a tuned filter, then the effect's own entry, then partial effects,
    // and last the record. The id is resolved first, as the filter type depends on the source.
    bool bOn;
    id = preset.getParamIDResolvingCurrSource(id, true);
    const int iFilter = preset.getFilterTypeForParam(id, bOn);
    if (isTuned(iFilter))
        return 0.5f;
    if (info.effectInfo)
        return info.effectInfo->defaultValue;
    // The offset holds source, parameter and slot as in PartialEffectPlace: 22 is source 2,
    // parameter 5, slot 1. The effect type is read from the master source, the source itself is
    // passed on unchanged.
    if (iFilter < 0) {
        // In a morph, all sources play the effects of the leading one
        if (const int i = id - kAAdEP1; id >= kAAdEP1 && id <= kDAdEP12)
            return preset.getAdditiveEffectParamDefaultValue(
                i % 4, i / 4, preset.sources[preset.getMasterAdditiveSource(i % 4)].AdEfT[i / 16]);
        if (const int i = id - kASpEP1; id >= kASpEP1 && id <= kDSpEP8)
            return preset.getSpectralEffectParamDefaultValue(
                i % 4, i / 4, preset.sources[preset.getMasterSpectralSource(i % 4)].SpEfT[i / 16]);
    }
    return info.record->defaultValue.m_f;
}

static float DefaultOfEffect(EffectParameterInfo const& info)
{
    // Integers are scaled to 0 to 1: a default of 2 among 5 values gives 2 / 4 = 0.5. With one
    // value or none, the result is 0 and nothing is divided.
    const int iHighest = info.valueCount - 1;
    if (info.type == kParamBool)
        return info.defaultValue != 0 ? 1.0f : 0.0f;
    if (info.type != kParamInt)
        return info.defaultValue;
    return iHighest > 0 ? std::clamp(info.defaultValue / float(iHighest), 0.0f, 1.0f) : 0.0f;
}

// Gives the default on the scale from 0 to 1 for lists, switches and files; floats and signals
// come as their entries hold them. Unknown ids and other types give 0.
float QuasarPreset::getParamDefaultFloat(QuasarParamID id)
{
    const QuasarParameterInfo info = parameterInfo(*this, id);
    if (!info.record)
        return 0;
    const ParamDefault value = info.record->defaultValue;
    switch (info.record->type) {
    case kParamInt: {
        const int iHighest = getValueCount(id) - 1;
        int iPosition = positionOfParamValue(id, value.m_i);
        // If the first conversion has changed nothing, the second one gets its chance. A value
        // that neither of them changes is its own position.
        if (iPosition == value.m_i)
            iPosition = mapParamValToPos(id, value.m_i);
        return iHighest > 0 ? std::clamp(float(iPosition) / float(iHighest), 0.0f, 1.0f) : 0.0f;
    }
    case kParamBool: return value.m_i ? 1.0f : 0.0f;
    case kParamFloat: return info.effectInfo ? DefaultOfEffect(*info.effectInfo) : value.m_f;
    case kParamModulated: return DefaultOfSignal(*this, id, info);
    case kParamText: {
        const int iHighest = getValueCount(id) - 1; // of a list of files
        // The default is a file name, so its place depends on which files the list holds now.
        return iHighest > 0 ? float(placeInFileList(id, value.m_p, !IsFilePicker(id))) / float(iHighest) : 0.0f;
    }
    default: return 0;
    }
}

void QuasarPreset::setParamToDefault(QuasarParamID idFirst, QuasarParamID idLast)
{
    // An idLast of 0 means just idFirst. Ids without a record within the range are skipped.
    for (int id = idFirst; id <= (idLast ? idLast : idFirst); ++id) {
        const QuasarParameterInfo info = parameterInfo(*this, id);
        if (!info.record)
            continue;
        const QuasarParamID idHere = QuasarParamID(id);
        const ParamDefault value = info.record->defaultValue;
        switch (info.record->type) {
        case kParamInt: setIntParamValue(idHere, value.m_i); break;
        case kParamBool: setBoolParamValue(idHere, value.m_i != 0); break;
        // Floats go through getParamDefaultFloat, because for an effect the default depends on
        // what is in the slot; the others take the record's value as it is.
        case kParamFloat: setFloatParamValue(idHere, getParamDefaultFloat(idHere)); break;
        case kParamModulated:
            if (ControlSignal* pSignal = getCSParamValue(idHere, false)) {
                // One lock for the whole change, so that no other holder of the mutex finds the
                // slots cleared but the old value still there.
                const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
                // Goes over all slots that the signal can have, not just those in use; only then
                // is the number in use worked out again.
                for (int i = 0; i < pSignal->m_uMaxModulators; ++i)
                    pSignal->clearSlot(i);
                pSignal->resizeNumModulators();
                pSignal->m_fValue = info.effectInfo ? info.effectInfo->defaultValue : value.m_f;
            }
            break;
        case kParamText: setStringParamValue(idHere, value.m_p); break;
        default: break;
        }
    }
}
}
