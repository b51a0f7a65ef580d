#pragma once
#include "dsp/synthfilters/MMFilter.h"
#include "framework/BasicFX.h"
#include "framework/Source.h"

inline namespace vxdsp {

// One synth filter on a track, with smoothed cutoff, resonance and drive
class CSynthFilterFX : public CBasicFX
{
public:
    enum EParam : long { kType, kCutoff, kResonance, kDrive, kSmoothing };

    CSynthFilterFX(float fFs, long lChannels, long lMaxFrames);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void Coefficients(long lParam, float fValue); // others than EParam are ignored
    void SetModulationSmoothingTime(float fMilliseconds);

private:
    CProcData m_ProcData;
    CMMFilter m_Filter;
    CSource m_aSmoothers[3]{ { m_ProcData, 0 }, { m_ProcData, 0 }, { m_ProcData, 0 } };
    CAlignedBuffer<float> m_aModulation[3];
    TShared<float> m_fSmoothing{ 50.0f };
};
}
