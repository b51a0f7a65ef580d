#pragma once
#include "platform/Shared.h"
#include "quasar/Types.h"
#include <atomic>

namespace QuasarAudioLib2 {

// A modulatable value from 0 to 1, and what modulates it. Each parameter is a ControlSignalCSD with ten slots. The
// depth of a slot is a signal itself, with five slots whose depths can be modulated once more. Depths are stored from 0
// to 1, 0.5 being none. Presets hold thousands of signals, few of which are modulated: slots take no memory before one
// of them is written, or getSlotSignal is called. Nothing is locked in here: writers hold the preset's mutex, but a
// signal can be copied without it, for saving, because slots are never freed while it lives. Slots' numbers aren't
// checked.
class ControlSignal
{
public:
    virtual ~ControlSignal() = default;

    virtual void reset() = 0;          // clears all slots and m_iParamID, too
    virtual void clearSlot(int n) = 0; // resizeNumModulators is left to the caller
    virtual void resizeNumModulators() = 0;
    virtual int getFirstFreeSlot() const = 0; // without a modulator. -1: none
    virtual bool isSlotActive(int n) const = 0;
    virtual void setSlotActive(int n, bool bOn) = 0;
    virtual int getSlotSelector(int n) const = 0; // a ModType
    virtual void setSlotSelector(int n, int iType) = 0;
    virtual int getSlotId(int n) const = 0;     // number of the modulator within its type
    virtual void setSlotId(int n, int iID) = 0; // set the type first
    virtual int getSlotOption(int n) const = 0; // 0, or the number of a modulation map from 1 on
    virtual void setSlotOption(int n, int iOption) = 0;
    virtual float getSlotDepth(int n) const = 0; // before any slot was written: 1, for ControlSignalCSD0 0.5
    virtual void setSlotDepth(int n, float fDepth) = 0;
    virtual ControlSignal* getSlotSignal(int n) = 0; // the depth; null: it can't be modulated

    // Scales the value around 0, or around 0.5 if bipolar, and the depths of active slots around 0.5. False: something
    // had to be limited
    bool scale(float fFactor, bool bBipolar);
    virtual bool scaleDepths(float fFactor) = 0;
    void invert();
    virtual void invertDepths() = 0; // of slots that are on and have a modulator

    int getNumSlotsOn() const;
    int getNumSlotsOnOrNone() const; // slots that are on or empty, of the first m_uNumModulators

    TShared<float> m_fValue = 0.0f;
    TShared<float> m_fSmoothing = 0.0f; // 0: none; see ControlSignalRenderer
    TShared<int> m_iParamID = 0;
    // True for a filter's resonance that the choice of the filter's type has set, and that nobody has turned since
    TShared<bool> m_bMovedByType = false;
    const uint8_t m_uMaxModulators;
    TShared<uint8_t> m_uNumModulators = 0; // the last slot that is on, plus one

protected:
    ControlSignal(int iSlots, float fValue) : m_fValue(fValue), m_uMaxModulators(uint8_t(iSlots)) {}
    ControlSignal(const ControlSignal& other) = default;
    ControlSignal& operator=(const ControlSignal& other);
};

struct ModSlot
{
    TShared<uint8_t> m_uActive = 0;
    TShared<uint8_t> m_uSelector = kModNone;
    TShared<uint8_t> m_uID = 0;
    TShared<uint8_t> m_uOption = 0;

    bool IsUsed() const { return m_uActive && m_uSelector; }
    ModType GetType() const { return ModType(m_uSelector.Get()); }
    void SetSelector(int iType);
    void SetID(int iID);
};

// The depth of a depth's modulation: one slot, whose own depth is a plain number
class ControlSignalCSD0 final : public ControlSignal
{
public:
    ControlSignalCSD0() : ControlSignal(1, 1.0f) {}

    void reset() override { *this = ControlSignalCSD0(); }
    void clearSlot(int) override;
    void resizeNumModulators() override { m_uNumModulators = m_Slot.m_uActive; }
    int getFirstFreeSlot() const override { return m_Slot.m_uSelector ? -1 : 0; }
    bool isSlotActive(int) const override { return m_Slot.m_uActive; }
    void setSlotActive(int, bool bOn) override { m_uNumModulators = m_Slot.m_uActive = bOn; }
    int getSlotSelector(int) const override { return m_Slot.m_uSelector; }
    void setSlotSelector(int, int iType) override { m_Slot.SetSelector(iType); }
    int getSlotId(int) const override { return m_Slot.m_uID; }
    void setSlotId(int, int iID) override { m_Slot.SetID(iID); }
    int getSlotOption(int) const override { return m_Slot.m_uOption; }
    void setSlotOption(int, int iOption) override { m_Slot.m_uOption = uint8_t(iOption); }
    float getSlotDepth(int) const override { return m_fDepth; }
    void setSlotDepth(int, float fDepth) override { m_fDepth = fDepth; }
    ControlSignal* getSlotSignal(int) override { return nullptr; }
    bool scaleDepths(float fFactor) override;
    void invertDepths() override;

    ModSlot m_Slot;
    TShared<float> m_fDepth = 0.5f;
};

template <class Depth, int kSlots> class SlottedSignal : public ControlSignal
{
public:
    struct ModData
    {
        ModSlot m_aSlots[kSlots];
        Depth m_aDepths[kSlots];
    };

    SlottedSignal(const SlottedSignal& other);
    ~SlottedSignal() override { delete m_pModData; }
    SlottedSignal& operator=(const SlottedSignal& other); // keeps its slots, cleared, if the other has none

    void clearSlot(int n) override;
    void resizeNumModulators() override;
    int getFirstFreeSlot() const override;
    bool isSlotActive(int n) const override { return modData() && modData()->m_aSlots[n].m_uActive; }
    void setSlotActive(int n, bool bOn) override;
    int getSlotSelector(int n) const override { return modData() ? modData()->m_aSlots[n].m_uSelector.Get() : 0; }
    void setSlotSelector(int n, int iType) override { NeedModData().m_aSlots[n].SetSelector(iType); }
    int getSlotId(int n) const override { return modData() ? modData()->m_aSlots[n].m_uID.Get() : 0; }
    void setSlotId(int n, int iID) override;
    int getSlotOption(int n) const override { return modData() ? modData()->m_aSlots[n].m_uOption.Get() : 0; }
    void setSlotOption(int n, int iOption) override { NeedModData().m_aSlots[n].m_uOption = uint8_t(iOption); }
    float getSlotDepth(int n) const override { return modData() ? modData()->m_aDepths[n].m_fValue.Get() : 1.0f; }
    void setSlotDepth(int n, float fDepth) override { NeedModData().m_aDepths[n].m_fValue = fDepth; }
    Depth* getSlotSignal(int n) override { return &NeedModData().m_aDepths[n]; }
    bool scaleDepths(float fFactor) override;
    void invertDepths() override;

    const ModData* modData() const { return m_pModData; } // null: the slots take no memory yet

protected:
    explicit SlottedSignal(float fValue) : ControlSignal(kSlots, fValue) {}
    void Reset(float fValue);

private:
    ModData& NeedModData();

    std::atomic<ModData*> m_pModData{ nullptr }; // stays once it is there
};

class ControlSignalCSD1 final : public SlottedSignal<ControlSignalCSD0, 5>
{
public:
    ControlSignalCSD1() : SlottedSignal(1.0f) {}
    void reset() override { Reset(1.0f); }
};

class ControlSignalCSD final : public SlottedSignal<ControlSignalCSD1, 10>
{
public:
    ControlSignalCSD() : SlottedSignal(0.0f) {}
    void reset() override { Reset(0.0f); }
};

extern template class SlottedSignal<ControlSignalCSD0, 5>;
extern template class SlottedSignal<ControlSignalCSD1, 10>;
}
