#pragma once
#include "platform/Snapshot.h"
#include "quasar/audio/zones/ZoneStart.h"
#include <mutex>
#include <string>

inline namespace vxdsp {

// Zones of a source that start under the same conditions. Conditions are edited on any thread, one after another, and
// read on the audio thread, which never waits and never deletes a condition.
class KAZoneGroup
{
public:
    explicit KAZoneGroup(int iSource); // starts with every note
    KAZoneGroup(int iSource, KAZoneTrigger eTrigger, float fFadeTime, int iPolyphony);
    // With a round robin position, a key switch, or both; -1: none
    KAZoneGroup(int iSource, KAZoneTrigger eTrigger, int iRoundRobinPosition, int iKeyswitchNote,
                std::shared_ptr<KARoundRobinManagerInterface> pRoundRobin,
                std::shared_ptr<KAKeyswitchManagerInterface> pKeyswitch);
    KAZoneGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pOther); // conditions keep pOther's managers
    virtual ~KAZoneGroup();

    std::shared_ptr<KAZoneStartInterface> addStart(std::shared_ptr<KAZoneStartInterface> pStart,
                                                   KAZoneStartLogicOp eOp);
    // Answers pNew; empty if pOld isn't in the list
    std::shared_ptr<KAZoneStartInterface> replaceStart(std::shared_ptr<KAZoneStartInterface> const& pOld,
                                                       std::shared_ptr<KAZoneStartInterface> pNew);
    bool removeStart(std::shared_ptr<KAZoneStartInterface> const& pStart);
    bool removeStart(int iStart);
    void setLogicOp(int iStart, KAZoneStartLogicOp eOp);
    void clear(); // everything but the source; without conditions the trigger alone decides

    int getNumStarts() const;
    std::shared_ptr<KAZoneStartInterface> getStart(int iStart) const; // throws std::out_of_range
    KAZoneStartLogicOp getLogicOp(int iStart) const;                  // throws std::out_of_range

    // Audio thread. eTrigger: what happens, as a set of bits; iValue: the source's key switch parameter, 0 to 9.
    // pKeyswitches: used in place of the current key switches
    bool matches(int iNote, KAZoneTrigger eTrigger, int iValue, KAKeyswitches const* pKeyswitches = nullptr) const;
    bool hasNoteKeyswitch(int iNote) const; // whether a condition has this note as key switch
    // Whether the group has just this trigger and just these conditions; -1: no condition of that kind. False if
    // both are -1
    bool matchesOnly(KAZoneTrigger eTrigger, int iRoundRobinPosition, int iKeyswitchNote) const;

    // These change with the preset's mutex held
    std::string m_sName = "Group 1";
    KAZoneTrigger m_eTrigger = kTriggerNoteStart;
    float m_fFadeTime = 0.0f; // seconds; at a release, sounding zones fade out and new ones in
    int m_iPolyphony = 0;     // zones that may sound at a time; 0: any number
    int m_iSource;

private:
    struct Entry
    {
        std::shared_ptr<KAZoneStartInterface> m_pStart;
        KAZoneStartLogicOp m_eOp; // joins it to the next one
    };
    typedef std::vector<Entry> Starts;

    template <class F> auto Edit(F&& change); // on a copy that takes the list's place

    TSnapshot<Starts> m_Starts;
    std::mutex m_Mutex; // for threads that edit
};
}
