#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include <algorithm>
#include <climits>

// Parameters as hosts and editors read and set them: as floats from 0 to 1, or as integers. New values are limited to
// what the engine expects, apply the parameter's rule, and mark the setting as changed if they come from a user, from
// automation or from the library.
namespace QuasarSharedLib2 {

using QuasarAudioLib2::ControlSignal;

bool isBendDown(int id) { return id >= kPbDown && id <= kS4PbDown; }

bool isShownFromOne(ParameterInfoRecord const& record)
{
    const int id = record.id;
    return record.flags & kParamFromOne || id == kArpCur || (id >= kSAArpCur && id <= kS4ArpCur) || id == kSIntKSw ||
           (id >= kAIntKSw && id <= kDIntKSw);
}

// Menus of MIDI controllers have four items between "Off" and the first controller; 1 stands for controller 2
static constexpr int kMidiItems = 4;

int positionOfParamValue(int id, int iValue)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (pRecord && pRecord->flags & kParamFromOne)
        return iValue - 1;
    if (isBendDown(id))
        return -iValue;
    if (id == kRmOctKey || id == kZnGroup)
        return iValue + 1;
    if (id == kMidiMonoMode)
        return iValue == 1 ? 8 : iValue;
    if (id >= kMIDICtrlA && id <= kMIDICtrlD)
        return iValue ? iValue + kMidiItems : 0;
    return iValue;
}

int paramValueAtPosition(int id, int iPosition)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (pRecord && pRecord->flags & kParamFromOne)
        return iPosition + 1;
    if (isBendDown(id))
        return -iPosition;
    if (id == kRmOctKey || id == kZnGroup)
        return iPosition - 1;
    if (id == kMidiMonoMode)
        return iPosition == 8 ? 1 : iPosition;
    if (id >= kMIDICtrlA && id <= kMIDICtrlD)
        return std::max(iPosition - kMidiItems, 0);
    return iPosition;
}

static QuasarParamID ResolveMaster(QuasarPreset& preset, int id, bool bMaster)
{
    const QuasarParamID eID = QuasarParamID(id);
    return bMaster ? preset.getParamIDForMasterSource(preset.getParamIDResolvingCurrSource(eID, false)) : eID;
}

static bool IsModDepth(int id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord && pRecord->flags & kParamModDepth;
}

float QuasarPreset::getParamFloat(int idAsked, bool bMaster)
{
    const QuasarParamID id = ResolveMaster(*this, idAsked, bMaster);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    switch (pRecord ? pRecord->type : kParamEditor) {
    case kParamModulated: {
        if (IsModDepth(id)) {
            ControlSignal* pSignal = editedSignal(*this);
            const int iSlot = (id - kMr1Depth) / 5;
            if (!pSignal)
                return 0.0f;
            if (iSlot >= pSignal->m_uMaxModulators)
                return 1.0f;
            // In the sample instrument, a row's next modulator begins with 1
            const bool bFree = getPlugInSubID() == kSampleInstrument && iSlot >= pSignal->m_uNumModulators &&
                               !pSignal->getSlotSelector(iSlot);
            return bFree ? 1.0f : getSlotDepth(*this, *pSignal, iSlot);
        }
        ControlSignal const* pSignal = getCSParamValue(id, false);
        return pSignal ? pSignal->m_fValue.Get() : 0.0f;
    }
    case kParamFloat: return getFloatParamValue(id);
    case kParamBool: return getBoolParamValue(id) ? 1.0f : 0.0f;
    case kParamInt:
    case kParamText: {
        int iValue;
        const int iHighest = getValueCount(id) - 1;
        if (iHighest < 1 || !getIntParamValue(id, &iValue))
            return 0;
        const int iPosition = positionOfParamValue(id, iValue);
        return std::clamp(float(iPosition == iValue ? mapParamValToPos(id, iValue) : iPosition) / float(iHighest), 0.0f,
                          1.0f);
    }
    default: return 0;
    }
}

// For fewer modulators than before: those that are removed modulate nothing any more, and envelope followers take the
// last one that is left
static void RemoveModulatorsAbove(QuasarPreset& preset, int id, int iNewCount)
{
    static constexpr struct
    {
        QuasarParamID m_eNum;
        ModType m_eType;
    } kCounts[] = { { kLfoNum, kModLfo },
                    { kAhdNum, kModAhdsr },
                    { kMsgNum, kModMseg },
                    { kSeqNum, kModSequencer },
                    { kEfNum, kModEnvFollower } };
    for (const auto& count : kCounts)
        if (count.m_eNum == id)
            for (int n = preset.getIntParamValue(count.m_eNum); n > iNewCount; --n)
                preset.deleteLastModulatorOfType(count.m_eType);
}

// Whether a parameter decides which sources are morphed, or which of them leads
static bool ChoosesMorphedSources(int id)
{
    return id == kMorAll || id == kMorLinMd || (id >= kAOn && id <= kDOn) || (id >= kS1Solo && id <= kS4Solo) ||
           (id >= kAAdOn && id <= kDAdOn) || (id >= kAAdMode && id <= kDAdMode) || (id >= kASpOn && id <= kDSpOn);
}

// Whether a switch or menu changes how other parameters read, or which of them apply. Some more do so by their rule
static bool ChangesOthers(int id)
{
    return (id >= kAAdShMd && id <= kDAdShMd) || id == kPerSrcVc || id == kSimplePolyphony ||
           (id >= kPortMode && id <= kS4PortMd) || (id >= kLfo1Sync && id <= kLfo16Sync) ||
           (id >= kAhd1Sync && id <= kAhd16Sync) || (id >= kSAArpSync && id <= kS4ArpSync) ||
           (id >= kS1Solo && id <= kS4Solo);
}

void afterParamSet(QuasarPreset& preset, QuasarParamID id, bool bChanged, EventSource eSource)
{
    if (getParameterInfoRecord(id)->flags & kParamHasRule)
        preset.postSetParam(id, bChanged);
    if (bChanged && ChangesOthers(id))
        preset.updateHostParameterList();
    const bool bSolo = id >= kS1Solo && id <= kS4Solo; // "off" ends the solo of any source
    // Zones have other markers while they are morphed, and sources the effects of the one that leads
    if (bool bAny; (bChanged || bSolo) && ChoosesMorphedSources(id)) {
        if (CPlayingThread::Here())
            preset.m_bMorphDue = true;
        else
            preset.updateMorphingWarpMarkers(bAny);
        if (!preset.m_bLoading)
            preset.joinMorphedEffects();
    }
    const bool bByUser = eSource == kSourceUser || eSource == kSourceAutomation || eSource == kSourceLibrary;
    QuasarShellInterface& shell = *preset.getShellInterface();
    if (bChanged && bByUser && id != kGuiMode && id != kModWheel && !shell.isValueBroadcastSuppressed())
        shell.setSettingDirty(true);
}

// False: the signal had this value already
static bool Turn(QuasarPreset& preset, ControlSignal& signal, float fValue)
{
    const bool bChanged = signal.m_fValue != fValue;
    const CStoreLock lock(preset.m_Mutex);
    signal.m_fValue = fValue;
    signal.m_bMovedByType = false;
    return bChanged;
}

static bool IsCoarseTune(int id)
{
    return (id >= kATunCrs && id <= kDTunCrs) || id == kTuneCrs || (id >= kANsTun && id <= kDNsTun);
}

static bool IsSlotType(int id) { return id >= kSlt1On && id <= kSlt16Tp4 && (id - kSlt1On) % 2; }

void QuasarPreset::setParamFloat(int idAsked, float fValue, bool bMaster, EventSource eSource)
{
    const QuasarParamID id = ResolveMaster(*this, idAsked, bMaster);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord || std::isnan(fValue))
        return;
    fValue = std::clamp(fValue, 0.0f, 1.0f); // the engine doesn't check the value

    bool bChanged = false;
    switch (pRecord->type) {
    case kParamModulated:
        if (IsModDepth(id)) {
            ControlSignal* pSignal = editedSignal(*this);
            const int iSlot = (id - kMr1Depth) / 5;
            if (!pSignal || iSlot >= pSignal->m_uMaxModulators)
                return;
            const CStoreLock lock(m_Mutex);
            bChanged = pSignal->getSlotDepth(iSlot) != fValue;
            setSlotDepth(*this, *pSignal, iSlot, fValue);
        } else {
            ControlSignal* pSignal = getCSParamValue(id, false);
            if (!pSignal)
                return;
            if (IsCoarseTune(id))
                fValue = quantizeCoarseTune(fValue);
            bChanged = Turn(*this, *pSignal, fValue);
        }
        break;
    case kParamFloat: {
        float fOld;
        if (!getFloatParamValue(id, &fOld))
            return;
        setFloatParamValue(id, fValue);
        bChanged = fOld != fValue;
        break;
    }
    case kParamBool: {
        bool bOld;
        if (!getBoolParamValue(id, &bOld))
            return;
        setBoolParamValue(id, fValue > 0.5f);
        bChanged = bOld != (fValue > 0.5f);
        break;
    }
    case kParamInt: {
        int iOld;
        const int iCount = getValueCount(id);
        if (IsSlotType(id) || iCount < 1 || !getIntParamValue(id, &iOld))
            return;
        const int iPosition = int(float(iCount - 1) * fValue + 0.5f), iAtPosition = paramValueAtPosition(id, iPosition);
        if (id == kMidiMonoMode && iAtPosition == 1 && !getShellInterface()->canChangeMIDIMonoMode())
            return;
        const int iNew = iAtPosition == iPosition ? mapParamPosToVal(id, iPosition) : iAtPosition;
        RemoveModulatorsAbove(*this, id, iNew);
        setIntParamValue(id, iNew);
        if (const int i = id - kPbUp; i >= 0 && i < kQuasarArps && PbDownLk[i])
            setIntParamValue(kPbDown + i, -iNew);
        bChanged = iOld != iNew;
        break;
    }
    default: return;
    }
    afterParamSet(*this, id, bChanged, eSource);
}

static bool IsFromOne(QuasarPreset& preset, int id) { return parameterInfo(preset, id).flags() & kParamFromOne; }

int QuasarPreset::getParamInt(int idAsked, bool bMaster)
{
    const QuasarParamID id = ResolveMaster(*this, idAsked, bMaster);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    switch (pRecord ? pRecord->type : kParamEditor) {
    case kParamInt:
    case kParamText: return getIntParamValue(id);
    case kParamBool: return getBoolParamValue(id);
    case kParamFloat:
    case kParamModulated: {
        const int iCount = getValueCount(id);
        if (!iCount)
            return 0;
        const float fValue = getParamFloat(id, false);
        if (id >= kAAdNOsc && id <= kDAdNOsc)
            return numPartialsForParam(fValue);
        if (id >= kAVANOsc && id <= kDVANOsc)
            return int(15 * fValue + 1);
        const int iPosition = int(float(iCount - 1) * fValue + 0.5f);
        return iPosition + IsFromOne(*this, id);
    }
    default: return 0;
    }
}

int limitParamInt(QuasarPreset& preset, ParameterInfoRecord const& record, int iValue)
{
    const int id = record.id, iCount = record.valueCount ? record.valueCount : preset.getValueCount(QuasarParamID(id));
    for (QuasarParamID eCurrent : { kLfoCur, kAhdCur, kMsgCur, kSeqCur, kEfCur, kMxyCurX, kMxyCurY, kMmpCur })
        if (id == eCurrent) // presets may set the current one before the number of modulators
            return std::clamp(iValue, 0, (id == kMmpCur ? kQuasarModMaps : kQuasarModulators) - 1);
    if (id >= kMIDICtrlA && id <= kMIDICtrlD)
        return std::clamp(iValue, 0, 118);
    if ((id >= kMr1Id && id <= kM10Id && (id - kMr1Id) % 5 == 0) || (id >= kEf1Src && id <= kEf16Src) || id == kEfSrc)
        return std::clamp(iValue, 0,
                          QuasarAudioLib2::getMaxModId(kModNoteProperty)); // other types have fewer; readers check it
    if ((id >= kMsg1LoopS && id <= kMsg16LoopE) || id == kMsgLoopS || id == kMsgLoopE)
        return std::max(iValue, 0); // points of a curve that may still grow
    if (iCount < 1 || record.type != kParamInt)
        return iValue;
    const int iFirst = paramValueAtPosition(id, 0), iHighest = preset.mapParamPosToVal(QuasarParamID(id), iCount - 1);
    // Menus may offer only some of the values
    const int iLast = iHighest > iCount - 1 ? iHighest : paramValueAtPosition(id, iCount - 1);
    return std::clamp(iValue, std::min(iFirst, iLast), std::max(iFirst, iLast));
}

// Whether a value can be ignored because it is set already. A user who chooses it again means it: an effect begins
// anew, a filter is switched on. Automation only repeats it. In the sample instrument it always counts, since a change
// in between may still wait to be stored.
static bool OnlyRepeats(QuasarPreset const& preset, bool bChanged, EventSource eSource)
{
    return !bChanged && eSource == kSourceAutomation && preset.getPlugInSubID() != kSampleInstrument;
}

// Whether automation comes from one snapshot to another. PerCur may have the new value already, since it is always the
// snapshot nearest to the transform pad; but the song has chosen this one now.
static bool ComesToSnapshot(QuasarPreset& preset, int id, int iValue, EventSource eSource)
{
    if (id != kPerCur || eSource != kSourceAutomation)
        return false;
    const int iBefore = preset.m_iSongSnapshot;
    preset.m_iSongSnapshot = iValue;
    return iBefore >= 0 && iBefore != iValue;
}

void QuasarPreset::setParamInt(int idAsked, int iValue, bool bMaster, EventSource eSource)
{
    const QuasarParamID id = ResolveMaster(*this, idAsked, bMaster);
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    if (!pRecord)
        return;
    bool bChanged = false;
    switch (pRecord->type) {
    case kParamInt:
    case kParamText: {
        int iOld;
        if (!getIntParamValue(id, &iOld))
            return;
        iValue = limitParamInt(*this, *pRecord, iValue);
        bChanged = iOld != iValue;
        if (!ComesToSnapshot(*this, id, iValue, eSource) && OnlyRepeats(*this, bChanged, eSource))
            return;
        RemoveModulatorsAbove(*this, id, iValue);
        setIntParamValue(id, iValue);
        break;
    }
    case kParamBool: {
        bool bOld;
        if (!getBoolParamValue(id, &bOld))
            return;
        bChanged = bOld != (iValue != 0);
        if (eSource == kSourceAutomation && id >= kAOn && id <= kDOn && switchBehindSolo(id - kAOn, iValue != 0))
            return;
        if (OnlyRepeats(*this, bChanged, eSource))
            return;
        setBoolParamValue(id, iValue != 0);
        break;
    }
    case kParamFloat:
    case kParamModulated: {
        const int iCount = getValueCount(id);
        if (!iCount)
            return;
        float fValue;
        if (id >= kAAdNOsc && id <= kDAdNOsc)
            fValue = convertNumPartialsToParam(iValue);
        else {
            const bool bFromOne = IsFromOne(*this, id);
            const bool bOscillators = id >= kAVANOsc && id <= kDVANOsc;
            const int iHighest = bOscillators ? 15 : iCount - 1;
            fValue = iHighest ? (float(iValue) - float(bFromOne || bOscillators)) / float(iHighest) : 0.0f;
        }
        fValue = std::clamp(fValue, 0.0f, 1.0f);
        if (pRecord->type == kParamModulated) {
            ControlSignal* pSignal = getCSParamValue(id, false);
            if (!pSignal)
                return;
            bChanged = Turn(*this, *pSignal, fValue);
        } else {
            float fOld;
            if (!getFloatParamValue(id, &fOld))
                return;
            setFloatParamValue(id, fValue);
            bChanged = fOld != fValue;
        }
        break;
    }
    default: return;
    }
    afterParamSet(*this, id, bChanged, eSource);
}

float QuasarPreset::convertParamToAhdsrLfoTimeWithSync(float fValue, float fBPM)
{
    return ahdsrLfoTimeWithSync(fValue, fBPM);
}

float QuasarPreset::getMappedFrequencyFromMidiPitch(float fPitch)
{
    const int i = std::clamp(int(fPitch), 0, 127);
    return noteFrequencies[i] + (noteFrequencies[i + 1] - noteFrequencies[i]) * (fPitch - float(i));
}
}
