#pragma once
#include "params/DEPDependency.h"

// Shows a transposition as whole semitones and cents, which can be turned in its place
class CDEPPitchCoarseFine final : public CDEPDependency
{
public:
    CDEPPitchCoarseFine(CPlugInShell* pShell, long lTransposition, long lCoarse, long lFine);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override; // a touch of the transposition

private:
    enum { kTransposition, kCoarse, kFine };
};
