#pragma once
#include "dsp/filters/FIRFilter.h"
#include "effects/panning/BinauralFilters.h"

// What makes a binaural sound neutral on headphones, whatever its directions: stands behind the panners
class CHeadphoneEqualizer
{
public:
    explicit CHeadphoneEqualizer(float fFs) : m_FX(fFs, 2, 2, 512, 1L << Order(fFs))
    {
        CFIRFilter& filter = *m_FX.GetFilter();
        filter.SetAutoScaleMode(CFIRFilter::kNone);
        const std::vector<float> v =
            DesignHeadphoneEqualizer(*CEarMeasurements::ForRate(fFs), 360.0f, 180.0f, Order(fFs));
        filter.SetIR(0, 0, long(v.size()), 0, v.data(), 1.0f);
    }

    void Reset() { m_FX.Reset(); }
    void ProcessOutputs(TProcessInfo const* pInfo) // in place
    {
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        m_FX.Process(&info);
    }

private:
    static unsigned Order(float fFs) { return fFs < 60000.0f ? 6 : fFs < 120000.0f ? 7 : 8; } // 1.3 ms

    CFIRFilterFX m_FX;
};
