#pragma once
#include "dsp/filters/FIRFilter.h"
#include "effects/panning/BinauralFilters.h"

inline namespace vxdsp {

// Makes a binaural sound neutral on headphones, on average over all directions; used behind the binaural panners
class CHeadphoneEqualizer
{
public:
    explicit CHeadphoneEqualizer(float fFs)
        : m_vResponse(DesignHeadphoneEqualizer(*CEarMeasurements::ForRate(fFs), 360.0f, 180.0f)),
          m_FX(fFs, 2, 2, 512, long(m_vResponse.size()))
    {
        m_FX.GetFilter()->SetAutoScaleMode(CFIRFilter::kNone);
        m_FX.GetFilter()->SetIR(0, 0, long(m_vResponse.size()), 0, m_vResponse.data(), 1.0f);
    }

    void Reset() { m_FX.Reset(); }
    void ProcessOutputs(TProcessInfo const* pInfo) // in place
    {
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_FX.Process(&info);
    }

private:
    const std::vector<float> m_vResponse;
    CFIRFilterFX m_FX;
};
}
