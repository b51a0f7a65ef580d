#pragma once
#include "framework/ViewDataSourceBase.h"
#include "loops/WaveformDataSource.h"

inline namespace vxdsp {

// A view data source that asks a looper's shell, as long as there is one
template <class TShell> class TLooperViewDataSource : public VXDSPViewDataSourceBase
{
protected:
    using VXDSPViewDataSourceBase::VXDSPViewDataSourceBase;
    template <class F, class T> T Ask(F&& question, T withoutPlugIn)
    {
        const std::shared_lock lock(m_rwPlugInLock);
        auto* const p = dynamic_cast<TShell*>(providingPlugIn());
        return p ? question(*p) : withoutPlugIn;
    }
};
}
