#pragma once
#include "framework/PlugInShell.h"
#include "framework/ViewDataSourceBase.h"

// What the editors of the amplifiers ask beside the parameters. T is the plug-in.
template <class T> class VXDSPAmpDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPAmpDataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}

    T* plugIn() { return dynamic_cast<T*>(providingPlugIn()); }
    void bypass(int iBypass)
    {
        const std::shared_lock lock(m_rwPlugInLock);
        if (T* p = plugIn())
            p->BypassFromEditor(iBypass != 0);
    }
    void* editorWithPage(long lPage)
    {
        const std::shared_lock lock(m_rwPlugInLock);
        T* p = plugIn();
        void* pView = p ? p->GetEditorView(lPage) : nullptr;
        return pView || !p ? pView : p->MakeEditorView(lPage, kChannelEditor);
    }
};
