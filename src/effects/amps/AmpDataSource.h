#pragma once
#include "framework/ViewDataSourceBase.h"

inline namespace vxdsp {

class CBassAmp2Shell;
class CGuitarAmp2Shell;

// For the editors of Amp Jigsaw and Bass Amp Jigsaw: what they need beside the parameters
class VXDSPGuitarAmp2DataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPGuitarAmp2DataSource(VXBaseViewDataSourceConnection* p);
    CGuitarAmp2Shell* plugIn();
    void bypass(int iBypass);
    void* editorWithPage(long lPage);
};

class VXDSPBassAmp2DataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPBassAmp2DataSource(VXBaseViewDataSourceConnection* p);
    CBassAmp2Shell* plugIn();
    void bypass(int iBypass);
    void* editorWithPage(long lPage);
};
}
