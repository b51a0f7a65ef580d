/*
 * Declares the managers that follow a source's notes and controllers so that start conditions can
 * query them. The engine feeds them through noteOn, controllerChanged and reset, and the getters
 * report the state this leaves behind. Only the round robin manager has lists that other threads
 * edit, hence its snapshots and mutex; the plain indices and values have no lock and rely on being
 * written and read on the same thread.
 */
#pragma once
#include "platform/Snapshot.h"
#include "quasar/audio/zones/ZoneStartManager.h"
#include <mutex>

inline namespace vxdsp {

class QuasarPresetInterface;

// Each note takes the next of the positions that conditions have registered, and draws one of the random conditions
class KARoundRobinManager final : public KARoundRobinManagerInterface
{
public:
    bool noteOn(int iNote, int iVelocity, VXRandomnessSource& random) override;
    void noteOff(int) override {}
    void controllerChanged(int, int) override {}
    // The random draw stays as it is until the next noteOn replaces it.
    void reset() override { m_iCurrent = -1; } // the next note takes the first position

    int getMaxRoundRobinPosition() const override;
    int getNumRoundRobinPositions() const override;
    int getCurrentRoundRobinPosition() const override;
    void addRoundRobinPosition(int iPosition) override;
    void removeRoundRobinPosition(int iPosition) override;
    int getNumRandomRoundRobinStarts() const override;
    int getRandomRoundRobinIndex() const override { return m_iRandom; }
    int getRandomRoundRobinPosition(KAZoneStartRandomRoundRobin const* pStart) const override;
    void addRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart) override;
    void removeRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart) override;

private:
    // Two conditions for 0 and one for 2 give 0, 0, 2; when one of the first two goes, 0, 2
    // remains and position 0 still has its turn.
    typedef std::vector<int> Positions; // ascending, once for each condition
    // Not owned, and only compared, never dereferenced. The conditions hold a shared_ptr to the
    // manager and remove themselves in their destructors, so owning them here would form a cycle.
    typedef std::vector<KAZoneStartRandomRoundRobin const*> RandomStarts;

    TSnapshot<Positions> m_Positions;
    TSnapshot<RandomStarts> m_RandomStarts;
    // Guards the edits of both lists; readers don't take it.
    std::mutex m_Mutex;  // for threads that add or remove conditions
    // Can lie beyond the end after a removal, so its users check it against the current size.
    int m_iCurrent = -1; // index of a position
    int m_iRandom = -1;  // index of a random condition
};

class KAKeyswitchManager final : public KAKeyswitchManagerInterface
{
public:
    KAKeyswitchManager(QuasarPresetInterface* pPreset, int iSource) : m_pPreset(pPreset), m_iSource(iSource) {}

    bool noteOn(int iNote, int iVelocity, VXRandomnessSource& random) override;
    void noteOff(int) override {}
    void controllerChanged(int, int) override {}
    void reset() override { m_iLast = -1; }

    int getPerformKeyswitch() const override;
    int getLastKeyswitch() const override { return m_iLast; }

private:
    // Not owned: the preset has to outlive the manager, which calls it at each note.
    QuasarPresetInterface* const m_pPreset;
    const int m_iSource;
    // A plain MIDI note or -1; KAZoneStartKeyswitch adds the offset of the stored numbers.
    int m_iLast = -1;
};

class KAControllerManager final : public KAControllerManagerInterface
{
public:
    explicit KAControllerManager(QuasarPresetInterface* pPreset) : m_pPreset(pPreset) {}

    // Controllers never use up a note.
    bool noteOn(int, int, VXRandomnessSource&) override { return true; }
    void noteOff(int) override {}
    void controllerChanged(int iController, int iValue) override;
    void reset() override;

    float getControllerValue(int iController) const override;
    float getPerformControlValue(int id) const override;

private:
    static constexpr int kControllers = 128;

    QuasarPresetInterface* const m_pPreset;
    // From 0 to 1, indexed by MIDI controller number; a controller that hasn't sent anything reads
    // as 0.
    float m_aValues[kControllers] = {};
};
}
