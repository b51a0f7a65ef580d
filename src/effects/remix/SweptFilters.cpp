/*
 * Filters all channels along one cutoff and resonance curve, in groups of up to four. Process
 * spreads the curves over four lanes, interleaves a group's channels into one buffer, filters them
 * in place and takes them apart again. All filters are wired to the same three buffers, so the
 * groups have to be computed one after the other.
 */
#include "effects/remix/SweptFilters.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CSweptFilters::CSweptFilters(CProcData& procData, long lChannels, long lMode, long lQMode, float fQ)
    : m_ProcData(procData), m_vSound(size_t(kLanes * procData.m_lMaxFrames)),
      m_vCutoff(size_t(kLanes * procData.m_lNumControlBlocks)), m_vResonance(m_vCutoff.size())
{
    m_vFilters.reserve(size_t(lChannels));
    for (long c = 0; c < lChannels; ++c) {
        CStateVarTV& filter = m_vFilters.emplace_back(procData, 3);
        filter.SetMode(lMode);
        filter.SetQMode(lQMode);
        filter.SetQ(fQ);
        filter.SetCutoff(0.01f * float(c));
        filter.SetInput(0, m_vSound.data());
        filter.SetOutput(0, m_vSound.data());
        filter.SetModulation(0, m_vCutoff.data());
        filter.SetModulation(1, m_vResonance.data());
    }
}

void CSweptFilters::Reset()
{
    for (CStateVarTV& filter : m_vFilters)
        filter.Reset();
}

void CSweptFilters::Process(float* const* ppIn, float* const* ppOut, float const* pCutoff, float const* pResonance)
{
    const auto uFrames = Vec::TLen(m_ProcData.m_lFrames), uBlocks = Vec::TLen(m_ProcData.m_lNumSubBlocks);
    for (long l = 0; l < kLanes; ++l) {
        Vec::Copy(pCutoff, 1, m_vCutoff.data() + l, kLanes, uBlocks);
        if (pResonance)
            Vec::Copy(pResonance, 1, m_vResonance.data() + l, kLanes, uBlocks);
    }
    for (long c = 0, n; c < long(m_vFilters.size()); c += n) {
        // The last group may be smaller: six channels make groups of 4 and 2. The lanes from n on
        // then hold leftovers, which aren't copied out.
        n = std::min(long(m_vFilters.size()) - c, kLanes);
        ICGen* apGroup[kLanes];
        for (long l = 0; l < n; ++l) {
            apGroup[l] = &m_vFilters[c + l];
            Vec::Copy(ppIn[c + l], 1, m_vSound.data() + l, kLanes, uFrames);
        }
        apGroup[0]->Process(kLanes, n, apGroup);
        for (long l = 0; l < n; ++l)
            Vec::Copy(m_vSound.data() + l, kLanes, ppOut[c + l], 1, uFrames);
    }
}
}
