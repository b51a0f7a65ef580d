/*
 * Passes its settings on to CPassiveEQFX only while the type is 0, and keeps drive and volume for
 * a return to it.
 */
#include "effects/eq/vintage/SaturationFX.h"

inline namespace vxdsp {

CSaturationFX::CSaturationFX(float fFs, long lChannels, long lMaxFrames)
    : CPassiveEQFX(fFs, lMaxFrames, lChannels, lChannels, false)
{
    Coefficients(kPhase, 1.0f);
    // Reaches COutputDrive::SetMode, one of the calls that the drive needs before it gives any
    // sound.
    Coefficients(kOutputMode, COutputDrive::kSilky);
}

void CSaturationFX::SetType(float fType)
{
    m_lType = long(fType);
    // Sends the stored values again, since changes under another type were only kept here.
    SetDrive(m_fDrive);
    SetVolume(m_fVolume);
}

void CSaturationFX::SetDrive(float fDrive)
{
    m_fDrive = fDrive;
    if (m_lType == 0)
        Coefficients(kDrive, fDrive);
}

void CSaturationFX::SetVolume(float fDB)
{
    m_fVolume = fDB;
    if (m_lType == 0)
        Coefficients(kOutputVolume, fDB);
}

void CSaturationFX::SetDriveMode(float fMode)
{
    if (m_lType == 0)
        Coefficients(kOutputMode, fMode);
}

long CSaturationFX::OnProcess(TProcessInfo* pInfo)
{
    return m_lType == 0 ? CPassiveEQFX::OnProcess(pInfo) : pInfo->m_lFrames;
}
}
