/*
 * Changes, clears, swaps and copies the effects in the rack slots, and passes the changes on to
 * the engine if there is one. A slot consists of its type, its on switch, its parameters and
 * settings, and two curves. insertEffect is the common path for a new type: engine first, then the
 * type, the curves and the defaults. m_Mutex guards the slots, while the curves have their own
 * m_CurveMutex, held just long enough to copy or exchange pointers. Changes end with
 * updatePerformModulationCache where assignments can be affected.
 */
#include "quasar/AudioInterface.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <numeric>

// The effects in the slots of the racks, and their parameters. The engine's racks are kept in line.
namespace QuasarSharedLib2 {

// The methods that use this check return without an effect when a place is out of range; the
// others need valid places from their callers.
static bool IsSlot(int iRack, int iSlot)
{
    return iRack >= 0 && iRack < kQuasarRacks && iSlot >= 0 && iSlot < kQuasarRackSlots;
}

// Setting the type a slot already has is not ignored: the effect is inserted again and its
// parameters go back to their defaults, but its curve stays.
void QuasarPreset::setEffectType(int iRack, int iSlot, EffectType eType, bool bLegacy)
{
    if (!IsSlot(iRack, iSlot))
        return;
    QuasarAudioInterface* const pAudio = getShellInterface()->getAudio();
    // Done before the lock is taken, so the time it needs doesn't keep others waiting for m_Mutex.
    if (pAudio && SltType[iRack][iSlot] != eType)
        pAudio->prepareEffect(eType);
    // Both steps under one lock: the engine never runs an effect with the parameters of another one
    const std::lock_guard lock(m_Mutex);
    // Has to come before insertEffect, which reads LegEfAmp when it sets the defaults of the new
    // amplifier.
    if (eType == kEffectAmplifier)
        beforeNewAmplifiers(iRack, iSlot, true);
    insertEffect(iRack, iSlot, eType, bLegacy);
    updatePerformModulationCache();
}

// LegEfAmp can only be switched off here, never on. It survives while loading or if an amplifier
// remains that counts. With bFit all amplifiers count, otherwise those outside the given place:
// for rack 1 and slot -1, an amplifier in rack 0 keeps the flag and one in rack 1 doesn't.
void QuasarPreset::beforeNewAmplifiers(int iRack, int iSlot, bool bFit)
{
    if (CPlayingThread::Here())
        return; // an old song's automation was made for the old law
    bool bOld = false;
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s)
            bOld |=
                SltType[r][s] == kEffectAmplifier && (bFit || (iRack >= 0 && r != iRack) || (iSlot >= 0 && s != iSlot));
    LegEfAmp = LegEfAmp && (bOld || m_bLoading);
}

void QuasarPreset::insertEffect(int iRack, int iSlot, EffectType eType, bool bLegacy)
{
    QuasarAudioInterface* const pAudio = getShellInterface()->getAudio();
    // These slots refer to the first rack, and -1 means none. The effect they stood for is about
    // to be replaced, so the link is cut.
    for (TShared<int>& iLegacySlot : legacyEffectSlots)
        if (iRack == 0 && iLegacySlot == iSlot)
            iLegacySlot = -1;
    TShared<int>& iType = SltType[iRack][iSlot];
    // Needs the old type, so it comes before iType is overwritten. It also runs when one
    // convolution replaces another.
    if (iType == kEffectConvolution)
        convolutionWaveformUnload(iRack, iSlot, true);
    // The last argument numbers the slots across all racks: slot 2 of rack 1 is kQuasarRackSlots +
    // 2.
    if (pAudio)
        pAudio->insertEffect(iRack, iSlot, eType, iSlot + kQuasarRackSlots * iRack);
    if (iType != eType) {
        // Set before the curves are cleared, because the curve setters inform the engine only if
        // the slot already has the matching type.
        iType = eType;
        if (eType == kEffectWaveshaper)
            clearWaveshaperEnv(iRack, iSlot);
        if (eType == kEffectConvolution)
            clearConvRevEnv(iRack, iSlot);
    }
    setEffectParamsToDefault(iRack, iSlot, bLegacy);
}

// The default of a setting as it is stored: 0 to 1 for all types
static float StoredDefault(EffectParameterInfo const& info, bool bLegacy)
{
    if (info.type == kParamInt) {
        // Fewer than two values would mean a division by zero or less below. Settings marked
        // kParamVersion start at 0 for legacy use instead of at their default.
        if (info.valueCount < 2 || (bLegacy && info.flags & kParamVersion))
            return 0.0f;
        // A default of 3 among five values is stored as 0.75.
        return std::clamp(info.defaultValue / float(info.valueCount - 1), 0.0f, 1.0f);
    }
    return info.type == kParamBool ? float(info.defaultValue != 0.0f) : info.defaultValue;
}

// Resets parameters and settings, but neither the type, the switch nor the curves. Places that the
// effect doesn't use have no info and become 0, so nothing of the previous effect is left in them.
void QuasarPreset::setEffectParamsToDefault(int iRack, int iSlot, bool bLegacy)
{
    if (!IsSlot(iRack, iSlot))
        return;
    const int iType = SltType[iRack][iSlot];
    for (int p = 0; p < kQuasarSlotParams; ++p) {
        EffectParameterInfo const* pInfo = getEffectParameterInfo(iType, true, p);
        resetSignal(effectParams[iRack][iSlot][p], pInfo ? pInfo->defaultValue : 0.0f);
    }
    // Converts the value that was just set, so it has to follow the loop above.
    if (iType == kEffectAmplifier && LegEfAmp)
        convertAmplifier(effectParams[iRack][iSlot][kFxAmpAmp], true);
    for (int p = 0; p < kQuasarSlotParams; ++p) {
        EffectParameterInfo const* pInfo = getEffectParameterInfo(iType, false, p);
        setFloatParamValue(QuasarEffectSetting(iRack, iSlot, p), pInfo ? StoredDefault(*pInfo, bLegacy) : 0.0f);
    }
    // Marked only after all values are final, including those of unused places.
    for (int p = 0; p < kQuasarSlotParams; ++p) {
        getShellInterface()->setParamDirty(QuasarEffectParam(iRack, iSlot, p), kSourceLibrary);
        getShellInterface()->setParamDirty(QuasarEffectSetting(iRack, iSlot, p), kSourceLibrary);
    }
}

void QuasarPreset::clearEffect(int iRack, int iSlot)
{
    const std::lock_guard lock(m_Mutex);
    setEffectParamsToDefault(iRack, iSlot, false);
    updatePerformModulationCache();
}

// Leaves every slot of the rack off and empty. insertEffect doesn't touch the curves for
// kEffectNone, so both are cleared here; with the type gone, the engine isn't told about them.
void QuasarPreset::clearEffects(int iRack)
{
    const std::lock_guard lock(m_Mutex);
    for (int s = 0; s < kQuasarRackSlots; ++s) {
        SltOn[iRack][s] = false;
        insertEffect(iRack, s, kEffectNone, false);
        clearConvRevEnv(iRack, s);
        clearWaveshaperEnv(iRack, s);
    }
    updatePerformModulationCache();
}

void QuasarPreset::clearEffects()
{
    // The call below locks m_Mutex again on the same thread, so it has to be a recursive mutex.
    const std::lock_guard lock(m_Mutex);
    for (int r = 0; r < kQuasarRacks; ++r)
        clearEffects(r);
    setParamToDefault(kEfxMastA, kEfxMastD);
    setParamToDefault(kLegSVFCu);
    setParamToDefault(kLegMgGai);
    setParamToDefault(kLegComp);
    setParamToDefault(kLegEfAmp);
    // These two follow the reset of their flags, so that they work from the new values.
    updateLegacySVFCutoff();
    updateLegacyMoogGain();
    std::fill(std::begin(legacyEffectSlots), std::end(legacyEffectSlots), -1);
}

void QuasarPreset::swapEffects(int iRack, int iSlotA, int iSlotB)
{
    if (!IsSlot(iRack, iSlotA) || !IsSlot(iRack, iSlotB) || iSlotA == iSlotB)
        return;
    const auto isReject = [](int iType) { return iType == kEffectBandReject || iType == kEffectOldBandReject; };
    // A band reject belongs only to a band pass of its own generation: an old one is not held back
    // by a new one.
    const auto belong = [](int iA, int iB) {
        return (iA == kEffectBandReject && iB == kEffectBandPass) ||
               (iA == kEffectOldBandReject && iB == kEffectOldBandPass);
    };
    {
        const std::lock_guard lock(m_Mutex);
        TShared<int>& iTypeA = SltType[iRack][iSlotA];
        TShared<int>& iTypeB = SltType[iRack][iSlotB];
        // A band reject adds the signal that a band-pass filter removes. Neither is moved up past the other, and no
        // band reject is moved into the first slot
        if ((iSlotA > iSlotB && (belong(iTypeA, iTypeB) || belong(iTypeB, iTypeA))) ||
            (iSlotB == 0 && isReject(iTypeA)))
            return;
        std::swap(iTypeA, iTypeB);
        std::swap(SltOn[iRack][iSlotA], SltOn[iRack][iSlotB]);
        // The sum minus one slot gives the other: with slots 1 and 4, a link to 1 becomes 5 - 1 =
        // 4.
        for (TShared<int>& iLegacySlot : legacyEffectSlots) // old automation follows its effect
            if (iRack == 0 && (iLegacySlot == iSlotA || iLegacySlot == iSlotB))
                iLegacySlot = iSlotA + iSlotB - iLegacySlot;
        for (int p = 0; p < kQuasarSlotParams; ++p) {
            std::swap(effectParams[iRack][iSlotA][p], effectParams[iRack][iSlotB][p]);
            // The swap exchanges whole signals, including their ids. Each has to get the id of its
            // new place, or it would stand for a parameter of the other slot.
            effectParams[iRack][iSlotA][p].m_iParamID = QuasarEffectParam(iRack, iSlotA, p);
            effectParams[iRack][iSlotB][p].m_iParamID = QuasarEffectParam(iRack, iSlotB, p);
            std::swap(effectSettings[iRack][iSlotA][p], effectSettings[iRack][iSlotB][p]);
        }
        swapConvolutionWaveforms(iRack, iSlotA, iSlotB);
        if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
            pAudio->swapEffects(iRack, iSlotA, iSlotB);
        // Both are fetched before either is handed over, since the first hand-over may overwrite a
        // curve that the second needs. The shared pointers keep the curves alive meanwhile.
        SlotCurves const curvesA = slotCurves(iRack, iSlotA), curvesB = slotCurves(iRack, iSlotB);
        const auto handOver = [&](int iType, int iSlot, SlotCurves const& curves) {
            if (iType == kEffectConvolution && curves.m_pConvRev)
                setConvRevEnv(iRack, iSlot, *curves.m_pConvRev);
            if (iType == kEffectWaveshaper && curves.m_pWaveshaper)
                setWaveshaperEnv(iRack, iSlot, *curves.m_pWaveshaper, true);
        };
        // iTypeA refers to the slot and has already been swapped: slot A now holds the effect from
        // B and therefore takes B's curve.
        handOver(iTypeA, iSlotA, curvesB);
        handOver(iTypeB, iSlotB, curvesA);
        updatePerformModulationCache();
    }
    // The shell is informed after m_Mutex is released by this method.
    QuasarShellInterface* pShell = getShellInterface();
    for (int iSlot : { iSlotA, iSlotB }) {
        for (int p = 0; p < kQuasarSlotParams; ++p)
            pShell->notifyParameterMoved(QuasarEffectParam(iRack, iSlot, p));
        pShell->setParamDirty(QuasarSlotOn(iRack, iSlot), kSourceLibrary);
    }
    pShell->setSettingDirty(true);
}

// Copies values within a rack, not the type or the on switch. Parameters and settings go over even
// if the types differ; a curve goes over only between two convolutions or two waveshapers.
void QuasarPreset::copyEffectParams(int iRack, int iFrom, int iTo)
{
    if (!IsSlot(iRack, iFrom) || !IsSlot(iRack, iTo) || iFrom == iTo)
        return;
    const std::lock_guard lock(m_Mutex);
    for (int p = 0; p < kQuasarSlotParams; ++p) {
        effectParams[iRack][iTo][p] = effectParams[iRack][iFrom][p];
        effectParams[iRack][iTo][p].m_iParamID = QuasarEffectParam(iRack, iTo, p);
        effectSettings[iRack][iTo][p] = effectSettings[iRack][iFrom][p];
    }
    SlotCurves const curves = slotCurves(iRack, iFrom);
    const int iType = SltType[iRack][iFrom];
    if (iType == SltType[iRack][iTo]) {
        if (iType == kEffectConvolution && curves.m_pConvRev)
            setConvRevEnv(iRack, iTo, *curves.m_pConvRev);
        if (iType == kEffectWaveshaper && curves.m_pWaveshaper)
            setWaveshaperEnv(iRack, iTo, *curves.m_pWaveshaper, true);
    }
    updatePerformModulationCache();
}

void QuasarPreset::randomizeEffects(int iRack)
{
    const std::lock_guard lock(m_Mutex);
    // Goes through all places of all slots, empty ones too, so the number of vary calls doesn't
    // depend on which effects are loaded. Settings stay as they are.
    for (auto& slot : effectParams[iRack])
        for (ControlSignalCSD& signal : slot)
            randomizeCS(signal, 0.2f);
}

// Curves. Readers share the current curve, so nobody has to wait while one is copied.

QuasarPreset::SlotCurves QuasarPreset::slotCurves(int iRack, int iSlot)
{
    // Copies two pointers, not the curves. A reader keeps the curve it got, even if another one is
    // set meanwhile.
    const std::lock_guard lock(m_CurveMutex);
    return m_aSlotCurves[iRack][iSlot];
}

void QuasarPreset::setConvRevEnv(int iRack, int iSlot, Envelope const& curve)
{
    // The copy is made before the lock. After the swap, pCurve holds the former curve, so if this
    // was its last owner, it is freed outside the lock as well.
    auto pCurve = std::make_shared<Envelope const>(curve);
    {
        const std::lock_guard lock(m_CurveMutex);
        std::swap(m_aSlotCurves[iRack][iSlot].m_pConvRev, pCurve);
    }
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio();
        pAudio && SltType[iRack][iSlot] == kEffectConvolution)
        pAudio->setEffectEnvelope(iRack, iSlot, &curve, false);
}

void QuasarPreset::getConvRevEnv(int iRack, int iSlot, Envelope& curve)
{
    // If no curve has been set, the caller's curve stays unchanged.
    if (const auto pCurve = slotCurves(iRack, iSlot).m_pConvRev)
        curve = *pCurve;
}

void QuasarPreset::clearConvRevEnv(int iRack, int iSlot)
{
    Envelope curve(1); // the response as it is, with a fade at the end
    curve.insert(0.0f, 1.0f);
    curve.insert(0.9f, 1.0f);
    curve.insert(1.0f, 0.0f);
    setConvRevEnv(iRack, iSlot, curve);
}

// Works like setConvRevEnv, except that the caller decides about the reset that is passed to the
// engine.
void QuasarPreset::setWaveshaperEnv(int iRack, int iSlot, Envelope const& curve, bool bReset)
{
    auto pCurve = std::make_shared<Envelope const>(curve);
    {
        const std::lock_guard lock(m_CurveMutex);
        std::swap(m_aSlotCurves[iRack][iSlot].m_pWaveshaper, pCurve);
    }
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio();
        pAudio && SltType[iRack][iSlot] == kEffectWaveshaper)
        pAudio->setEffectEnvelope(iRack, iSlot, &curve, bReset);
}

void QuasarPreset::getWaveshaperEnv(int iRack, int iSlot, Envelope& curve)
{
    if (const auto pCurve = slotCurves(iRack, iSlot).m_pWaveshaper)
        curve = *pCurve;
}

void QuasarPreset::clearWaveshaperEnv(int iRack, int iSlot)
{
    Envelope curve(2); // a straight line
    curve.insert(0.0f, { 0.0f, 0.5f });
    curve.insert(1.0f, { 1.0f, 0.5f });
    setWaveshaperEnv(iRack, iSlot, curve, true);
}

} // namespace QuasarSharedLib2
