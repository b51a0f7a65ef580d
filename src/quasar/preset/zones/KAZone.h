#pragma once
#include "quasar/Types.h"
#include "quasar/audio/zones/KAZoneInterface.h"

inline namespace vxdsp {

// The data of a zone that the engine reads. Levels, tunings and pan are 0 to 1, as the parameters of the same names
class KAZone : public KAZoneInterface
{
public:
    explicit KAZone(std::shared_ptr<KAZoneGroup> pFallbackGroup) : fallbackGroup(std::move(pFallbackGroup)) {}

    int getRootKey() const final { return rootKey; }
    int getLoKey() const final { return loKey; }
    int getHiKey() const final { return hiKey; }
    int getLoVel() const final { return loVel; }
    int getHiVel() const final { return hiVel; }
    int getFadeLeft() const final { return fadeLeft; }
    int getFadeRight() const final { return fadeRight; }
    int getFadeTop() const final { return fadeTop; }
    int getFadeBottom() const final { return fadeBottom; }
    int getFadeMode() const final { return fadeMode; }
    float getVolume() const final { return volume; }
    float getFineTune() const final { return fineTune; }
    float getCoarseTune() const final { return coarseTune; }
    float getPan() const final { return pan; }
    int getLoopMode() const final { return loopMode; }
    std::shared_ptr<KAZoneGroup> const& getGroup() const final { return group; }
    std::shared_ptr<KAZoneGroup> const& getFallbackGroup() const final { return fallbackGroup; }
    bool isInKeyAndVelocityRange(int iKey, int iVelocity) const final
    {
        return loKey <= iKey && iKey <= hiKey && loVel <= iVelocity && iVelocity <= hiVel;
    }

    // Writers hold the preset's mutex
    int rootKey = 60, loKey = 0, hiKey = 127, loVel = 0, hiVel = 127;
    int fadeLeft = 0, fadeRight = 0, fadeTop = 0, fadeBottom = 0, fadeMode = 1;
    float volume = 0.6309573f, fineTune = 0.5f, coarseTune = 0.5f, pan = 0.5f; // volume: 0 dB
    int loopMode = kLoopContinuous;
    float loopCrossfade = 0.1f;
    bool loopCrossfadeOn = false;
    unsigned sampleOffset = 0, sampleEnd = 0; // frames of a longer file; both 0: the whole
    std::shared_ptr<KAZoneGroup> group;       // empty: fallbackGroup applies
    std::shared_ptr<KAZoneGroup> fallbackGroup;
};
}
