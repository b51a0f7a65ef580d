#pragma once
#include "params/DEPDependency.h"
#include "platform/MusicTheory.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Keeps a scale's root and type and twelve key buttons in agreement: a scale lights its buttons, and a button makes a
// scale of the user's own, unless a known scale has the same notes
class CDEPScaleToKeyButtons : public CDEPDependency
{
public:
    CDEPScaleToKeyButtons(CPlugInShell* pShell, long lScale, long lRoot, long lFirstKey);

    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    // One bit for each semitone above the root, as settings have it
    int GetCNormalizedCustomScale() const;
    void SetCNormalizedCustomScale(int iMask);               // before the parameters are restored
    unsigned GetCustomKeys() const { return m_uCustomKeys; } // bit 0 is C; any thread

private:
    enum { kScale, kRoot, kFirstKey };
    int Root() const;
    void SetCustom(CMySet<int> const& keys);
    void ShowKeys();

    const long m_lFirstKey;
    TShared<CScaleHeavy> m_Scale;
    TShared<unsigned> m_uCustomKeys{ 0 };
};
}
