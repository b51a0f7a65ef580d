#pragma once
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include <cmath>

// Finding and changing modulation slots. forEachSlot looks at existing slots only, and makes none.
namespace QuasarSharedLib2 {

// A slot: the signal that has it, and the slots whose depths lead from the parameter's own signal to that signal (-1:
// none)
struct SlotPlace
{
    ControlSignal* m_pSignal;
    int m_iSlot;
    int m_iParamID;
    int m_iSlot0 = -1, m_iSlot1 = -1;

    bool isActive() const { return m_pSignal->isSlotActive(m_iSlot); }
    int type() const { return m_pSignal->getSlotSelector(m_iSlot); }
    int source() const { return m_pSignal->getSlotId(m_iSlot); }
    int modMap() const { return m_pSignal->getSlotOption(m_iSlot); }
};

// Calls f(ControlSignalCSD&, identifier) for each parameter that can be modulated
template <class F> void forEachSignal(QuasarSettings& settings, F&& f)
{
    for (TQuasarParamRange const& range : { kModulatedParams, kPlainParams })
        for (int id = range.m_iFirst; id <= range.m_iLast; ++id)
            if (getParameterInfoRecord(id)->type == kParamModulated)
                if (void* p = settings.getParamStorageRecord(id)->m_pStorage)
                    f(*static_cast<ControlSignalCSD*>(p), id);
}

// Calls f(SlotPlace const&) for each slot of a signal, and for the slots of its depth if f answers true
template <class F> void forEachSlot(ControlSignalCSD& signal, int id, F&& f)
{
    if (!signal.modData())
        return;
    for (int s = 0; s < signal.m_uMaxModulators; ++s) {
        if (!f(SlotPlace{ &signal, s, id }))
            continue;
        auto* pDepth = signal.getSlotSignal(s);
        if (!pDepth->modData())
            continue;
        for (int t = 0; t < pDepth->m_uMaxModulators; ++t)
            if (f(SlotPlace{ pDepth, t, id, s }))
                f(SlotPlace{ pDepth->getSlotSignal(t), 0, id, s, t });
    }
}
template <class F> void forEachSlot(QuasarSettings& settings, F&& f)
{
    forEachSignal(settings, [&](ControlSignalCSD& signal, int id) { forEachSlot(signal, id, f); });
}

// Key follow by pitch, which cutoffs use, has numbers of its own. This answers the plain source.
inline int plainSource(int iType, int iSource)
{
    const bool bByPitch = iSource == kNoteKeyFollowPitchFixed || iSource == kNoteKeyFollowPitch;
    return iType == kModNoteProperty && bByPitch ? iSource - kNoteKeyFollowPitchFixed + kNoteKeyFollowFixed : iSource;
}

// Takes all modulation away; the parameter stays
inline void resetSignal(ControlSignal& signal, float fValue)
{
    const int id = signal.m_iParamID;
    signal.reset();
    signal.m_fValue = fValue;
    signal.m_iParamID = id;
}

// For a slot that loses its modulator: removes also the modulation map and the modulation of its depth, so that the
// next modulator begins without them
inline void forgetModulator(ControlSignal& signal, int iSlot)
{
    signal.setSlotOption(iSlot, 0);
    if (ControlSignal* pDepth = signal.getSlotSignal(iSlot))
        resetSignal(*pDepth, pDepth->m_fValue);
}

// Copies value and modulation; the signal still belongs to its own parameter
inline void copySignal(ControlSignalCSD& to, ControlSignalCSD const& from)
{
    const int id = to.m_iParamID;
    to = from;
    to.m_iParamID = id;
}

inline void connectSlot(ControlSignal& signal, int iSlot, int iType, int iSource, float fDepth)
{
    signal.clearSlot(iSlot); // its depth may still be modulated
    signal.setSlotActive(iSlot, true);
    signal.setSlotSelector(iSlot, iType); // limits the source
    signal.setSlotId(iSlot, iSource);
    signal.setSlotDepth(iSlot, fDepth);
}

// How many modulators of a kind there are, and which one is being edited. Null: the kind has no list
inline TShared<int>* modulatorCount(QuasarSettings& settings, int iType)
{
    switch (iType) {
    case kModLfo: return &settings.LfoNum;
    case kModAhdsr: return &settings.AhdNum;
    case kModMseg: return &settings.MsgNum;
    case kModSequencer: return &settings.SeqNum;
    case kModEnvFollower: return &settings.EfNum;
    default: return nullptr;
    }
}
inline TShared<int>* currentModulator(QuasarSettings& settings, int iType)
{
    switch (iType) {
    case kModLfo: return &settings.LfoCur;
    case kModAhdsr: return &settings.AhdCur;
    case kModMseg: return &settings.MsgCur;
    case kModSequencer: return &settings.SeqCur;
    case kModEnvFollower: return &settings.EfCur;
    default: return nullptr;
    }
}

// Applies a slot to a value. fAmount: -1 to 1. fSource: the modulator, 0 to 1, after the modulation map if there is
// one. fMiddle: where the modulator does nothing, 0 or 0.5; not used if bMultiplies is set.
inline float modulatedValue(float fValue, float fAmount, float fSource, float fMiddle, bool bMultiplies)
{
    if (!bMultiplies)
        return fValue + fAmount * (fSource - fMiddle);
    const float fShare = std::abs(fAmount);
    return fValue * ((1.0f - fShare) + fShare * (fAmount > 0.0f ? fSource : 1.0f - fSource));
}
// Whether modulators scale the parameter, as they do with levels, instead of adding to it
inline bool isMultiplied(int id)
{
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
    return pRecord && pRecord->flags & kParamLevel;
}

} // namespace QuasarSharedLib2
