/*
 * Holds one scale in m_Scale and brings the scale selector, the root and the key buttons in line
 * with it. A change of scale or root rebuilds m_Scale and lights the buttons; a button adds or
 * removes its key, makes the result a custom scale and then picks the matching entry in the
 * selector. SetCustom also keeps the keys as a bit mask.
 */
#include "midi/DEPScaleToKeyButtons.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

CDEPScaleToKeyButtons::CDEPScaleToKeyButtons(CPlugInShell* pShell, long lScale, long lRoot, long lFirstKey)
    : CDEPDependency(Need(pShell)), m_lFirstKey(lFirstKey)
{
    C* const pScale = Need(lScale);
    C* const pRoot = Need(lRoot);
    // Scale, root and keys must be watched in this order, since the enum's values serve as indices
    // for Watched.
    for (C* p : { pScale, pRoot })
        Watch(p, C::kUpdateRules, 0);
    for (long k = 0; k < 12; ++k)
        Watch(Need(lFirstKey + k), C::kUpdateRules, 0);
}

int CDEPScaleToKeyButtons::Root() const { return int(Watched(kRoot)->GetValue() + 0.5f); }

static CKeyEnh KeyOf(int iRoot) { return CNote(iRoot, kSharps).KeyEnh(); }

void CDEPScaleToKeyButtons::SetCustom(CMySet<int> const& keys)
{
    CScaleHeavy scale = m_Scale;
    scale.SetFromRootKeyEnhAndCustomScaleKeyNrSet_ResetCustomScaleData(KeyOf(Root()), keys);
    m_Scale = scale;
    unsigned uKeys = 0;
    for (int k : keys)
        uKeys |= 1u << k;
    m_uCustomKeys = uKeys;
}

void CDEPScaleToKeyButtons::ShowKeys()
{
    // The rules are left out so that lighting a button doesn't count as a press of it.
    constexpr long kWithoutRules = C::kSnap | C::kFilter | C::kReport;
    const CMySet<int> keys = m_Scale.Get().ToKeyNrSet();
    for (int k = 0; k < 12; ++k)
        Watched(kFirstKey + k)->SetValue(keys.contains(k) ? 1.0f : 0.0f, kWithoutRules);
}

void CDEPScaleToKeyButtons::UpdateRequest(long lIndex, long lPosition, long, EventSource eSource)
{
    if (IsWatched(kScale, lIndex) || IsWatched(kRoot, lIndex)) {
        const TScaleType type = TScaleType(Watched(kScale)->GetValue());
        CScaleHeavy scale = m_Scale;
        scale.SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(KeyOf(Root()), type);
        m_Scale = scale;
        // A new root can move the user's scale to other keys, so the mask is made anew.
        if (type == kUserScale)
            SetCustom(scale.ToKeyNrSet());
        return ShowKeys();
    }
    const int k = int(lIndex - m_lFirstKey);
    if (k < 0 || k >= 12)
        return;
    CMySet<int> keys = m_Scale.Get().ToKeyNrSet();
    lPosition ? keys.insert(k) : keys.erase(k);
    SetCustom(keys);
    m_pShell->SetSettingDirty(true); // the keys' own values aren't saved
    ShowKeys();
    const TScaleType type = m_Scale.Get().FindScaleTypeForCustomScale();
    long lEntry;
    // A known scale is chosen only if the selector has an entry for it; otherwise the user scale
    // is shown.
    const bool bOffered = type > 0 && Watched(kScale)->MapValueToFaderPos(float(type), lEntry);
    Watched(kScale)->SetValue(float(bOffered ? type : kUserScale), C::kModeHostText, this, lIndex, eSource);
}

int CDEPScaleToKeyButtons::GetCNormalizedCustomScale() const
{
    int iMask = 0;
    for (int k : m_Scale.Get().ToKeyNrSet())
        iMask |= 1 << KeyOfNote(k - Root());
    return iMask;
}

// Reverses GetCNormalizedCustomScale, using the root at the time of the call. Bits above 11 are
// ignored, and the buttons aren't lit here.
void CDEPScaleToKeyButtons::SetCNormalizedCustomScale(int iMask)
{
    CMySet<int> keys;
    for (int k = 0; k < 12; ++k)
        if (iMask >> KeyOfNote(k - Root()) & 1)
            keys.insert(k);
    SetCustom(keys);
}
}
