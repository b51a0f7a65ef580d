/*
 * Hands the callers' buffers on to a single sampler that serves both directions, so Reset applies
 * to both streams at once and neither can be started anew alone.
 */
#include "analysis/transients/HalfDoubleRateService.h"

inline namespace vxdsp {

VXDSPHalfDoubleRateService::VXDSPHalfDoubleRateService(int) {}
VXDSPHalfDoubleRateService::~VXDSPHalfDoubleRateService() = default;
void VXDSPHalfDoubleRateService::DownsampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut)
{
    m_Sampler.DownSampleBuffers(iChannels, iFrames, ppIn, ppOut);
}
void VXDSPHalfDoubleRateService::UpsampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut)
{
    m_Sampler.UpSampleBuffers(iChannels, iFrames, ppIn, ppOut);
}
void VXDSPHalfDoubleRateService::Reset() { m_Sampler.Reset(); }
}
