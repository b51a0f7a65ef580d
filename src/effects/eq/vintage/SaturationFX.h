#pragma once
#include "effects/eq/vintage/PassiveEQ.h"

// The output drive of the vintage equalisers without an equaliser, in place. It has type 0; while another one is chosen
// it lets everything through.
class CSaturationFX final : public CPassiveEQFX
{
public:
    CSaturationFX(float fFs, long lChannels, long lMaxFrames);

    void SetType(float fType);
    void SetDrive(float fDrive); // 0 to 1
    void SetVolume(float fDB);
    void SetDriveMode(float fMode); // of COutputDrive; heard when it is set while the type is 0
    long OnProcess(TProcessInfo* pInfo) override;

private:
    long m_lType = 0;
    float m_fDrive = 0.0f, m_fVolume = 0.0f;
};
