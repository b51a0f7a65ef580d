#pragma once
#include <memory>

inline namespace vxdsp {

class KAZoneGroup;

// A zone as voices see it: which keys and velocities it is for, how it is tuned, and the group that says when it
// starts. Asked on the audio thread, for each zone at each note: answers take constant time and touch no reference
// count.
class KAZoneInterface
{
public:
    virtual ~KAZoneInterface() = default;

    virtual int getRootKey() const = 0;
    virtual int getLoKey() const = 0;
    virtual int getHiKey() const = 0;
    virtual int getLoVel() const = 0;
    virtual int getHiVel() const = 0;
    // How wide the zone fades at its edges: in keys, then in steps of velocity (top: at the low end)
    virtual int getFadeLeft() const = 0;
    virtual int getFadeRight() const = 0;
    virtual int getFadeTop() const = 0;
    virtual int getFadeBottom() const = 0;
    virtual int getFadeMode() const = 0; // 0: linear, 1: a quarter of a sine; the cube is the gain
    // 0 to 1, as the parameters of the same names
    virtual float getVolume() const = 0;
    virtual float getFineTune() const = 0;
    virtual float getCoarseTune() const = 0;
    virtual float getPan() const = 0;
    virtual int getLoopMode() const = 0;                                      // LoopMode
    virtual std::shared_ptr<KAZoneGroup> const& getGroup() const = 0;         // may be empty
    virtual std::shared_ptr<KAZoneGroup> const& getFallbackGroup() const = 0; // used if getGroup is empty
    virtual bool isInKeyAndVelocityRange(int iKey, int iVelocity) const = 0;
};
}
