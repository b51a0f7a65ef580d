#pragma once
#include "effects/eq/vintage/PassiveEQ.h"

inline namespace vxdsp {

// The output drive of the vintage equalisers without an equaliser, in place. It is type 0; with any other type the
// sound passes unchanged.
class CSaturationFX final : public CPassiveEQFX
{
public:
    CSaturationFX(float fFs, long lChannels, long lMaxFrames);

    void SetType(float fType);
    void SetDrive(float fDrive); // 0 to 1
    void SetVolume(float fDB);
    void SetDriveMode(float fMode); // a mode of COutputDrive; ignored unless the type is 0
    long OnProcess(TProcessInfo* pInfo) override;

private:
    long m_lType = 0;
    float m_fDrive = 0.0f, m_fVolume = 0.0f;
};
}
