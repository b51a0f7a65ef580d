#pragma once
#include "framework/Archiver.h"
#include "framework/Interpolator.h"
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <memory>

// Holds a parameter between two values, which others set
class CDEPLimits : public CDEPDependency
{
public:
    CDEPLimits(CPlugInShell* pShell, long lIndex);
    void SetLimits(float fMin, float fMax); // moves the parameter there
    long GetMin() const { return m_lMin; }  // positions
    long GetMax() const { return m_lMax; }
    long FilterRequest(long lIndex, long lPosition, long lMode) override;

private:
    TShared<long> m_lMin{ 0 }, m_lMax;
};

// First reflections can't come before their sound: delay, offset and both spreads add up to 0 or more. What would go
// below pushes the offset along, or without one the delay and the spread each other. Parameters that don't exist count
// as 0.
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
    using TCurve = std::vector<float>; // from one end of the macro to the other, in shares of the moved one's range

    CDEPSurroundMacro(CPlugInShell* pShell, std::vector<long> const& vMasters);
    void AddController(long lIndex, std::vector<TCurve> const& vCurves); // one for each master
    void Start();                                                        // from where everything stands
    void SetOffset(long lPosition);                                      // of all
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    void Store(CArchiver& archive) const;
    void Recall(CUnArchiver& archive); // nothing changes when it was stored with other parameters

private:
    struct TSlave
    {
        int m_iWatched;
        std::vector<CInterpolator> m_vCurves;
        TShared<int> m_iOffset{ 0 };
    };
    float Moved(TSlave const& slave) const; // by the masters

    const int m_iMasters;
    std::vector<std::unique_ptr<TSlave>> m_vSlaves;
    TShared<bool> m_bStarted{ false };
};
