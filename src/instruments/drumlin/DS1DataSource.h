#pragma once
#include "framework/ViewDataSourceBase.h"
#include "platform/Bundles.h"

inline namespace vxdsp {

// Lets an editor load a sound file into the drum of a key
class VXDSPDS1DataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPDS1DataSource(VXBaseViewDataSourceConnection* pPlugIn) : VXDSPViewDataSourceBase(pPlugIn)
    {
        setShouldProvideData(true); // so that this object is told when the plug-in goes away
    }
    void loadSample_forNote(__KolxURL const* pURL, long lNote);
};
}
