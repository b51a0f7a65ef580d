#pragma once
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include "instruments/organ/rotary/Leslie.h"

inline namespace vxdsp {

// The rotary speaker as an effect. Several inputs are heard as their mean, as if all stood in front of one microphone.
class CLeslieFX final : public CBasicFX
{
public:
    CLeslieFX(long lMaxFrames, float fFs, long lInputs, long lOutputs, bool bResponses = true);

    void Reset() override { m_Leslie.Reset(); }
    void TickleMemory() override { m_Leslie.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;
    CLeslie& GetLeslie() { return m_Leslie; }

private:
    CProcData m_ProcData;
    CLeslie m_Leslie;
    CAlignedBuffer<float> m_Input; // the outputs may be the same memory as the inputs
};
}
