#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

class CHost;

// Links an oscillator's frequency with its note and its detune in cents: a change on either side sets the other. The
// host's tuning counts. lDetune 0: there is no detune.
class CDEPNoteToHertz : public CDEPDependency
{
public:
    CDEPNoteToHertz(CPlugInShell* pShell, long lHertz, long lNote, long lDetune);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    static void HertzToSemiCent(float fHertz, float& fNote, float& fCents, CHost* pHost); // cents within +-50
    static void SemiCentToHertz(float fNote, float fCents, float& fHertz, CHost* pHost);

private:
    enum { kHertz, kNote, kDetune };
};
}
