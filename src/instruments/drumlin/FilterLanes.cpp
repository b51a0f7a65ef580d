/*
 * Filters up to four sounds in one pass by weaving them into a single buffer, four values for each
 * frame. Run interleaves sounds and modulation, lets the first filter process the lanes for all of
 * them, and writes the results back over the sounds. Filters are pointed at their buffers anew on
 * every run, and a single job skips the weaving through RunAlone.
 */
#include "instruments/drumlin/FilterLanes.h"
#include "platform/Lanes.h"
#include <algorithm>

inline namespace vxdsp {

// Keeps a reference to procData, which must outlive this object.
CFilterLanes::CFilterLanes(CProcData const& procData) : m_ProcData(procData), m_Sound(size_t(4 * procData.m_lMaxFrames))
{
    for (auto& mod : m_aMod)
        mod.Allocate(size_t(4 * procData.m_lNumControlBlocks));
}

void CFilterLanes::RunAlone(TFilterJob const& job)
{
    job.m_pFilter->SetInput(0, job.m_pSound);
    job.m_pFilter->SetOutput(0, job.m_pSound);
    for (long m = 0; m < 2; ++m)
        job.m_pFilter->SetModulation(m, job.m_apMod[m]);
    job.m_pFilter->Process();
}

// Lanes without a sound repeat the first one
static void Interleave(float const* const* ppFrom, float* pTo, long lFrames)
{
    // Ten frames go as two blocks of four, then two one by one. Frame i of lane k lands at 4 * i +
    // k.
    long i = 0;
    for (; i + 4 <= lFrames; i += 4) {
        TFloat4 av[4] = { Load4(ppFrom[0] + i), Load4(ppFrom[1] + i), Load4(ppFrom[2] + i), Load4(ppFrom[3] + i) };
        Transpose4(av);
        for (long k = 0; k < 4; ++k)
            Store4(pTo + 4 * (i + k), av[k]);
    }
    for (; i < lFrames; ++i)
        for (long k = 0; k < 4; ++k)
            pTo[4 * i + k] = ppFrom[k][i];
}

// Writes only the first lCount lanes; the others are repeats of job 0, whose result comes from
// lane 0.
static void Separate(float const* pFrom, float* const* ppTo, long lCount, long lFrames)
{
    long i = 0;
    for (; i + 4 <= lFrames; i += 4) {
        TFloat4 av[4] = { Load4(pFrom + 4 * i), Load4(pFrom + 4 * i + 4), Load4(pFrom + 4 * i + 8),
                          Load4(pFrom + 4 * i + 12) };
        Transpose4(av);
        for (long k = 0; k < lCount; ++k)
            Store4(ppTo[k] + i, av[k]);
    }
    for (; i < lFrames; ++i)
        for (long k = 0; k < lCount; ++k)
            ppTo[k][i] = pFrom[4 * i + k];
}

void CFilterLanes::Run(TFilterJob const* pJobs, long lJobs)
{
    if (lJobs == 1)
        RunAlone(pJobs[0]);
    if (lJobs < 2)
        return;
    // With two jobs, lanes 2 and 3 read job 0 again, so Interleave has a source for each lane.
    // lJobs must not exceed 4.
    const auto job = [=](long k) -> TFilterJob const& { return pJobs[k < lJobs ? k : 0]; };
    float* const apSounds[4] = { job(0).m_pSound, job(1).m_pSound, job(2).m_pSound, job(3).m_pSound };
    Interleave(apSounds, m_Sound.data(), m_ProcData.m_lFrames);
    for (long m = 0; m < 2; ++m) {
        float const* apMods[4];
        for (long k = 0; k < 4; ++k)
            apMods[k] = CGen::In(job(k).m_apMod[m]);
        const bool bAny =
            std::any_of(pJobs, pJobs + lJobs, [=](TFilterJob const& j) { return j.m_apMod[m] != nullptr; });
        if (bAny)
            Interleave(apMods, m_aMod[m].data(), m_ProcData.m_lNumSubBlocks);
        // One modulated job is enough for all filters to get the woven buffer; they get null only
        // when no job has modulation.
        for (long k = 0; k < lJobs; ++k)
            pJobs[k].m_pFilter->SetModulation(m, bAny ? m_aMod[m].data() : nullptr);
    }
    ICGen* apFilters[4];
    for (long k = 0; k < lJobs; ++k) {
        pJobs[k].m_pFilter->SetInput(0, m_Sound.data());
        pJobs[k].m_pFilter->SetOutput(0, m_Sound.data());
        apFilters[k] = pJobs[k].m_pFilter;
    }
    pJobs[0].m_pFilter->Process(4, lJobs, apFilters);
    Separate(m_Sound.data(), apSounds, lJobs, m_ProcData.m_lFrames);
}
}
