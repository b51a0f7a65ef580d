#pragma once
#include "framework/Archiver.h"
#include "framework/Interpolator.h"
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <memory>

inline namespace vxdsp {

// Keeps a parameter between two limits, which the plug-in sets
class CDEPLimits : public CDEPDependency
{
public:
    CDEPLimits(CPlugInShell* pShell, long lIndex);
    void SetLimits(float fMin, float fMax); // moves the parameter into them
    long GetMin() const { return m_lMin; }  // positions
    long GetMax() const { return m_lMax; }
    long FilterRequest(long lIndex, long lPosition, long lMode) override;

private:
    TShared<long> m_lMin{ 0 }, m_lMax;
};

// First reflections can't come before the sound itself: delay, offset and both spreads must add up to 0 or more. A
// delay or spread that would break this pushes the offset along; without an offset, they push each other. Parameters
// that don't exist count as 0.
class CDEPDelaySpreadLimit : public CDEPDependency
{
public:
    CDEPDelaySpreadLimit(CPlugInShell* pShell, long lDelay, long lSpread, long lOffset, long lPairSpread);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kDelay, kSpread, kOffset, kPairSpread, kNumParts };
    float Value(int iPart) const;
    float Total() const;
};

// One or two parameters move many others along curves, on top of what each of them was set to
class CDEPSurroundMacro : public CDEPDependency
{
public:
    // From one end of the master to the other; the values are shares of the moved parameter's range
    using TCurve = std::vector<float>;

    CDEPSurroundMacro(CPlugInShell* pShell, std::vector<long> const& vMasters);
    void AddController(long lIndex, std::vector<TCurve> const& vCurves); // one for each master
    void Start();                                                        // takes the present positions as the start
    void SetOffset(long lPosition);                                      // for all moved parameters
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    void Store(CArchiver& archive) const;
    void Recall(CUnArchiver& archive); // ignored if stored with another number of parameters

private:
    struct TSlave
    {
        int m_iWatched;
        std::vector<CInterpolator> m_vCurves;
        TShared<int> m_iOffset{ 0 };
    };
    float Moved(TSlave const& slave) const; // how far the masters move it

    const int m_iMasters;
    std::vector<std::unique_ptr<TSlave>> m_vSlaves;
    TShared<bool> m_bStarted{ false };
};
}
