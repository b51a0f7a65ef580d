#pragma once
#include "framework/PlugInShell.h"
#include "platform/OfflineRender.h"

// A plug-in that hears from its host of a bounce: then its sound waits for what workers make, on any thread
template <class TShell> class TOfflineShell final : public TShell
{
public:
    void SetValueForKey(void const* pKey, void const* pValue) override
    {
        auto const* const pText = KolxCast<__KolxString>(static_cast<KolxObject const*>(pKey));
        if (pText && pText->Text() == "OfflineRendering")
            m_bOffline = pValue == kKolxTrue;
        else
            TShell::SetValueForKey(pKey, pValue);
    }
    long Execute(TProcessInfo* pInfo) override
    {
        const COfflineRender offline(m_bOffline);
        return TShell::Execute(pInfo);
    }
    void Reset() override
    {
        const COfflineRender offline(m_bOffline);
        TShell::Reset();
    }

private:
    TShared<bool> m_bOffline{ false };
};
