#pragma once
#include "effects/filters/Wah.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The wah as a block effect. If side chains are connected, they control the auto wah instead of the sound itself.
class CWahFX final : public CBasicFX
{
public:
    CWahFX(float fFs, long lSideChains, long lChannels, long lMaxFrames);

    void Reset() override { m_Wah.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    void SetPedalPosition(float f) { m_Wah.SetPedalPosition(f); }
    CWah& Wah() { return m_Wah; }

private:
    CProcData m_ProcData;
    CWah m_Wah;
};
}
