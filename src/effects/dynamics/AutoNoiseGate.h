#pragma once
#include "framework/Gen.h"
#include "framework/ProcessInfo.h"

inline namespace vxdsp {

namespace FX {
// A gate for places that only offer a threshold, a button to learn the threshold, and a choice of releases
class AutoNoiseGate
{
public:
    enum ReleaseMode : int { kFast = 0, kSlow = 1, kAutomatic = 2 };

    virtual ~AutoNoiseGate() = default;
    virtual void Process(TProcessInfo const& info) = 0;
    virtual void Reset() = 0;
    virtual void SetThreshold(float fDB) = 0;
    virtual float GetThreshold() = 0;
    virtual void StartLearnMode() = 0; // the threshold follows the noise until learning stops
    virtual void StopLearnMode() = 0;
    virtual void SetReleaseMode(ReleaseMode eMode) = 0;
};
}

struct TGateSettings;

// The gate inside AutoNoiseGate: a node with main inputs followed by key inputs
class INoisegate : public ICGen
{
public:
    virtual bool IsOpen() = 0;
    virtual void SetThreshold(float fDB) = 0;
    virtual float GetThreshold() = 0;
    virtual void SetReleaseTime(float fMilliseconds) = 0;
    virtual void Coefficients(const TGateSettings& settings) = 0; // see CNoisegateFX
};
}
