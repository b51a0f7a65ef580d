#pragma once
#include "framework/ViewDataSourceBase.h"
#include "platform/Bundles.h"

// Through this an editor puts a sound file on the drum of a key
class VXDSPDS1DataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPDS1DataSource(VXBaseViewDataSourceConnection* pPlugIn) : VXDSPViewDataSourceBase(pPlugIn)
    {
        setShouldProvideData(true); // so that it hears when the plug-in goes
    }
    void loadSample_forNote(__KolxURL const* pURL, long lNote);
};
