#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// Shows a transposition as whole semitones and cents. Turning these changes the transposition.
class CDEPPitchCoarseFine final : public CDEPDependency
{
public:
    CDEPPitchCoarseFine(CPlugInShell* pShell, long lTransposition, long lCoarse, long lFine);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override; // touching them touches the transposition

private:
    enum { kTransposition, kCoarse, kFine };
};
}
