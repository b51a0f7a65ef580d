/*
 * Edits modulatable values together with their modulation slots: copying, scaling, inverting and
 * clearing. A slot's depth is a signal again, so these operations walk down the levels until
 * ControlSignalCSD0, whose depth is a plain number. NeedModData creates a signal's slots when they
 * are first needed; reading goes through modData, which may be null. m_uNumModulators bounds the
 * counting of slots, so resizeNumModulators has to follow clearSlot.
 */
#include "quasar/audio/signals/ControlSignal.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <memory>

namespace QuasarAudioLib2 {

// Limits a value or depth. False: it had to
static bool LimitTo01(TShared<float>& f)
{
    const float fWanted = f;
    f = std::clamp(fWanted, 0.0f, 1.0f);
    return f == fWanted;
}

// Written out because the constant m_uMaxModulators rules out a default assignment. Slots are
// copied by the derived classes.
ControlSignal& ControlSignal::operator=(const ControlSignal& other)
{
    m_fValue = other.m_fValue;
    m_fSmoothing = other.m_fSmoothing;
    m_iParamID = other.m_iParamID;
    m_bMovedByType = other.m_bMovedByType;
    m_uNumModulators = other.m_uNumModulators;
    return *this;
}

bool ControlSignal::scale(float fFactor, bool bBipolar)
{
    const float fCentre = bBipolar ? 0.5f : 0.0f;
    m_fValue = fCentre + (m_fValue - fCentre) * fFactor;
    const bool bFits = LimitTo01(m_fValue);
    // scaleDepths comes first, so the depths are scaled even if the value had to be limited.
    return scaleDepths(fFactor) && bFits;
}

// Depths are mirrored too, so that modulation moves the inverted value the opposite way: a depth
// of 0.7 becomes 0.3.
void ControlSignal::invert()
{
    m_fValue = 1 - m_fValue;
    invertDepths();
}

int ControlSignal::getNumSlotsOn() const
{
    int iCount = 0;
    for (int n = 0; n < m_uNumModulators; ++n)
        iCount += isSlotActive(n);
    return iCount;
}

int ControlSignal::getNumSlotsOnOrNone() const
{
    int iCount = 0;
    for (int n = 0; n < m_uNumModulators; ++n)
        iCount += isSlotActive(n) || !getSlotSelector(n);
    return iCount;
}

void ModSlot::SetSelector(int iType)
{
    m_uSelector = uint8_t(std::clamp(iType, 0, kNumModTypes - 1));
    SetID(m_uID); // types have different numbers of modulators
}

void ModSlot::SetID(int iID) { m_uID = uint8_t(std::clamp(iID, 0, getMaxModId(GetType()))); }

// The last level

void ControlSignalCSD0::clearSlot(int)
{
    m_Slot = {};
    m_fDepth = 0.5f;
}

bool ControlSignalCSD0::scaleDepths(float fFactor)
{
    if (!m_Slot.m_uActive)
        return true;
    const float fDepth = 0.5f + (m_fDepth - 0.5f) * fFactor;
    m_fDepth = std::min(fDepth, 1.0f); // below 0 it stays
    return fDepth <= 1;
}

void ControlSignalCSD0::invertDepths()
{
    if (m_Slot.IsUsed())
        m_fDepth = 1 - m_fDepth;
}

// The levels above

template <class Depth, int kSlots>
SlottedSignal<Depth, kSlots>::SlottedSignal(const SlottedSignal& other) : ControlSignal(other)
{
    if (const ModData* const pData = other.modData())
        m_pModData = new ModData(*pData);
}

template <class Depth, int kSlots>
SlottedSignal<Depth, kSlots>& SlottedSignal<Depth, kSlots>::operator=(const SlottedSignal& other)
{
    // Copies into the slots that are there instead of replacing them, so a thread that is reading
    // them keeps a valid pointer.
    if (const ModData* const pData = other.modData())
        NeedModData() = *pData;
    else
        for (int n = 0; n < kSlots; ++n)
            clearSlot(n);
    ControlSignal::operator=(other);
    return *this;
}

template <class Depth, int kSlots>
typename SlottedSignal<Depth, kSlots>::ModData& SlottedSignal<Depth, kSlots>::NeedModData()
{
    // If another thread stores its slots first, the exchange puts that pointer into pData, and
    // pNew frees the ones made here.
    ModData* pData = m_pModData;
    if (!pData)
        if (auto pNew = std::make_unique<ModData>(); m_pModData.compare_exchange_strong(pData, pNew.get()))
            pData = pNew.release();
    return *pData; // if another thread was first, its slots
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::Reset(float fValue)
{
    m_fValue = fValue;
    m_fSmoothing = 0;
    m_iParamID = 0;
    m_bMovedByType = false;
    m_uNumModulators = 0;
    for (int n = 0; n < kSlots; ++n)
        clearSlot(n);
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::clearSlot(int n)
{
    ModData* const pData = m_pModData;
    if (!pData)
        return;
    pData->m_aSlots[n] = {};
    // reset sets the depth's value to 1, which is full depth, so 0.5 has to come after it.
    pData->m_aDepths[n].reset();
    pData->m_aDepths[n].m_fValue = 0.5f;
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::resizeNumModulators()
{
    // Gaps count: with only slots 0 and 3 on, the result is 4.
    int n = modData() ? kSlots : 0;
    while (n > 0 && !isSlotActive(n - 1))
        --n;
    m_uNumModulators = uint8_t(n);
}

template <class Depth, int kSlots> int SlottedSignal<Depth, kSlots>::getFirstFreeSlot() const
{
    for (int n = 0; n < kSlots; ++n)
        if (!getSlotSelector(n))
            return n;
    return -1;
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::setSlotActive(int n, bool bOn)
{
    // Switching off a slot of a signal that has none yet takes no memory.
    if (bOn || modData())
        NeedModData().m_aSlots[n].m_uActive = bOn;
    resizeNumModulators();
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::setSlotId(int n, int iID)
{
    if (modData())
        NeedModData().m_aSlots[n].SetID(iID);
}

template <class Depth, int kSlots> bool SlottedSignal<Depth, kSlots>::scaleDepths(float fFactor)
{
    bool bFits = true;
    for (int n = 0; n < kSlots; ++n) {
        if (!isSlotActive(n))
            continue;
        Depth& depth = *getSlotSignal(n);
        depth.m_fValue = 0.5f + (depth.m_fValue - 0.5f) * fFactor;
        // &= doesn't skip its right side, so every active depth is scaled even after one had to be
        // limited.
        bFits &= LimitTo01(depth.m_fValue);
        bFits &= depth.scaleDepths(fFactor);
    }
    return bFits;
}

template <class Depth, int kSlots> void SlottedSignal<Depth, kSlots>::invertDepths()
{
    // Checking modData first keeps getSlotSignal from creating slots.
    for (int n = 0; modData() && n < kSlots; ++n)
        if (modData()->m_aSlots[n].IsUsed())
            getSlotSignal(n)->invert();
}

// The bodies of the larger template methods are only in here, so another slot count or depth type
// needs a line of its own.
template class SlottedSignal<ControlSignalCSD0, 5>;
template class SlottedSignal<ControlSignalCSD1, 10>;
}
