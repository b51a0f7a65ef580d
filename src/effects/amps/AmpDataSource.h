#pragma once
#include "framework/ViewDataSourceBase.h"

class CBassAmp2Shell;
class CGuitarAmp2Shell;

// What the editors of the amplifiers ask beside the parameters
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
