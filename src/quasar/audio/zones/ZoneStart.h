#pragma once
#include "quasar/audio/zones/ZoneStartManager.h"
#include <memory>

inline namespace vxdsp {

// Presets store the numbers of these enumerations

// When a zone may start; a set of bits
enum KAZoneTrigger : int {
    kTriggerNoteStart = 1,
    kTriggerRelease = 2,
    kTriggerFirstNote = 4, // no other note is held, or only by the pedal
    kTriggerLegatoNote = 8
};

// Joins a condition to the one after it
enum KAZoneStartLogicOp : int { kStartAnd, kStartOr, kStartAndNot };

enum KAZoneStartKind : int {
    kStartAlways,
    kStartRoundRobin,
    kStartRandomRoundRobin,
    kStartKeyswitch,
    kStartController
};

// Below kFirstMidiController a performance control (its parameter's number - 1), from there on a MIDI controller
enum KAZoneStartControllerID : int { kFirstMidiController = 16 };

// Key switches are stored as numbers: 0 to 7 are performance snapshots, then the ten values of the source's own key
// switch parameter, then MIDI notes
constexpr int kFirstSourceKeyswitch = 8;
constexpr int kFirstNoteKeyswitch = 18;
constexpr int kLastNoteKeyswitch = kFirstNoteKeyswitch + 127;

// A condition that a zone group sets for the start of its zones. Its values change with the preset's mutex held.
class KAZoneStartInterface
{
public:
    virtual ~KAZoneStartInterface() = default;
    KAZoneStartInterface& operator=(KAZoneStartInterface const&) = delete;

    virtual int getType() const = 0; // KAZoneStartKind
    // Audio thread. iValue: the source's key switch parameter, 0 to 9
    virtual bool matches(int iNote, int iValue) const = 0;
    // Whether this asks for just this position, or for just this note as key switch; never for -1
    virtual bool matchesExactly(int iRoundRobinPosition, int iKeyswitchNote) const;
    virtual std::shared_ptr<KAZoneStartInterface> clone() const = 0; // reads the same manager
};

class KAZoneStartAlways final : public KAZoneStartInterface
{
public:
    int getType() const override { return kStartAlways; }
    bool matches(int, int) const override { return true; }
    std::shared_ptr<KAZoneStartInterface> clone() const override;
};

// Registers its position for as long as it lives, as does the random one below
class KAZoneStartRoundRobin final : public KAZoneStartInterface
{
public:
    KAZoneStartRoundRobin(std::shared_ptr<KARoundRobinManagerInterface> pManager, int iPosition);
    ~KAZoneStartRoundRobin() override;

    int getPosition() const { return m_iPosition; }
    void setPosition(int iPosition);
    int getType() const override { return kStartRoundRobin; }
    bool matches(int iNote, int iValue) const override;
    bool matchesExactly(int iRoundRobinPosition, int iKeyswitchNote) const override;
    std::shared_ptr<KAZoneStartInterface> clone() const override;

private:
    const std::shared_ptr<KARoundRobinManagerInterface> m_pManager;
    int m_iPosition;
};

class KAZoneStartRandomRoundRobin final : public KAZoneStartInterface
{
public:
    explicit KAZoneStartRandomRoundRobin(std::shared_ptr<KARoundRobinManagerInterface> pManager);
    ~KAZoneStartRandomRoundRobin() override;

    int getType() const override { return kStartRandomRoundRobin; }
    bool matches(int iNote, int iValue) const override;
    std::shared_ptr<KAZoneStartInterface> clone() const override;

private:
    const std::shared_ptr<KARoundRobinManagerInterface> m_pManager;
};

// The state of everything that can be a key switch of a source
struct KAKeyswitches
{
    int m_iSnapshot = 0, m_iNote = -1; // as the manager answers them
    int m_iValue = 0;                  // the source's parameter, 0 to 9
};

class KAZoneStartKeyswitch final : public KAZoneStartInterface
{
public:
    KAZoneStartKeyswitch(std::shared_ptr<KAKeyswitchManagerInterface> pManager, int iFrom, int iTo)
        : m_iFrom(iFrom), m_iTo(iTo), m_pManager(std::move(pManager))
    {}

    int getType() const override { return kStartKeyswitch; }
    bool matches(int iNote, int iValue) const override;
    bool matches(KAKeyswitches const& keyswitches) const;
    bool matchesExactly(int iRoundRobinPosition, int iKeyswitchNote) const override;
    std::shared_ptr<KAZoneStartInterface> clone() const override;

    int m_iFrom, m_iTo; // both included; m_iFrom decides which kind of key switch it is

private:
    const std::shared_ptr<KAKeyswitchManagerInterface> m_pManager;
};

class KAZoneStartController final : public KAZoneStartInterface
{
public:
    KAZoneStartController(std::shared_ptr<KAControllerManagerInterface> pManager, KAZoneStartControllerID eController,
                          float fFrom, float fTo)
        : m_eController(eController), m_fFrom(fFrom), m_fTo(fTo), m_pManager(std::move(pManager))
    {}

    int getType() const override { return kStartController; }
    bool matches(int iNote, int iValue) const override;
    std::shared_ptr<KAZoneStartInterface> clone() const override;

    KAZoneStartControllerID m_eController;
    float m_fFrom, m_fTo; // in any order

private:
    const std::shared_ptr<KAControllerManagerInterface> m_pManager;
};
}
