#pragma once
#include "params/DEPDependency.h"

class CHost;

// An oscillator's pitch as a frequency beside its note and, unless that is 0, its detune in cents: each follows the
// others. The host's tuning counts.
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
