#pragma once

inline namespace vxdsp {

class KAZoneStartRandomRoundRobin;
class VXRandomnessSource;

// Knows what changes from note to note and decides which zones start. Each source has one manager of each kind; the
// engine feeds it, and the start conditions of that source read it on the audio thread.
class KAZoneStartManagerInterface
{
public:
    virtual ~KAZoneStartManagerInterface() = default;
    virtual bool noteOn(int iNote, int iVelocity, VXRandomnessSource& random) = 0; // false: the note was a key switch
    virtual void noteOff(int iNote) = 0;
    virtual void controllerChanged(int iController, int iValue) = 0; // a MIDI controller, 0 to 127
    virtual void reset() = 0;
};

// Conditions are added and removed on any thread; the audio thread never waits for that
class KARoundRobinManagerInterface : public KAZoneStartManagerInterface
{
public:
    virtual int getMaxRoundRobinPosition() const = 0; // -1: none
    virtual int getNumRoundRobinPositions() const = 0;
    virtual int getCurrentRoundRobinPosition() const = 0;
    virtual void addRoundRobinPosition(int iPosition) = 0; // once for each condition that has it
    virtual void removeRoundRobinPosition(int iPosition) = 0;
    virtual int getNumRandomRoundRobinStarts() const = 0;
    virtual int getRandomRoundRobinIndex() const = 0; // drawn with the latest note; -1: none
    virtual int getRandomRoundRobinPosition(KAZoneStartRandomRoundRobin const* pStart) const = 0; // -1: unknown
    virtual void addRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart) = 0;
    virtual void removeRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart) = 0;
};

class KAKeyswitchManagerInterface : public KAZoneStartManagerInterface
{
public:
    virtual int getPerformKeyswitch() const = 0;
    virtual int getLastKeyswitch() const = 0; // the latest note that was a key switch; -1: none
};

class KAControllerManagerInterface : public KAZoneStartManagerInterface
{
public:
    virtual float getControllerValue(int iController) const = 0; // 0 to 1
    virtual float getPerformControlValue(int id) const = 0;
};
}
