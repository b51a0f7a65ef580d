// Synth filters: cost of one voice and of four in a group, and of the modelled filters against the four-pole filter
#include "Timing.h"
#include "dsp/synthfilters/FourPoleTV.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include "dsp/synthfilters/StateVarTV.h"
#include <cstdio>
#include <memory>
#include <vector>

// Each call begins a new block of 512 frames before the filters run, and the time for this is part
// of the result.
template <class F> static double Time(CProcData& procData, F&& run) // nanoseconds a frame
{
    return Nanoseconds([&] {
               procData.BeginBlock(512);
               run();
           }) /
           512.0;
}

// Builds eight equal filters; args are what the constructor takes after procData, such as the 1L
// of the state-variable filter. They share input and output, because only the time matters and not
// the sound.
template <class TFilter, class... TArgs>
static void Group(const char* pName, CProcData& procData, std::vector<float>& vIn, std::vector<float>& vOut,
                  TArgs... args)
{
    std::vector<std::unique_ptr<TFilter>> vFilters;
    ICGen* apFilters[8];
    for (int j = 0; j < 8; ++j) {
        vFilters.push_back(std::make_unique<TFilter>(procData, args...));
        apFilters[j] = vFilters.back().get();
        vFilters.back()->SetInput(0, vIn.data());
        vFilters.back()->SetOutput(0, vOut.data());
        vFilters.back()->SetMode(3);
        vFilters.back()->SetCutoff(0.5f);
    }
    // Not every filter class needs to have a resonance: the call is compiled just for those that
    // offer it.
    if constexpr (requires { vFilters[0]->SetResonance(0.5f); })
        for (auto& pFilter : vFilters)
            pFilter->SetResonance(0.5f);
    // The call goes to the first filter, which also gets the list of the others when there is a
    // group. For eight voices the first number stays 4, and the list is twice as long.
    const double dOne = Time(procData, [&] { apFilters[0]->Process(1, 0, nullptr); });
    const double dFour = Time(procData, [&] { apFilters[0]->Process(4, 4, apFilters); });
    const double dEight = Time(procData, [&] { apFilters[0]->Process(4, 8, apFilters); });
    std::printf("%-16s one voice %5.2f ns/frame, four in a group %5.2f: %.2f times, eight %5.2f\n", pName, dOne, dFour,
                dFour / dOne, dEight);
}

int main()
{
    CProcData procData(512, 48000.0f, 32L);
    std::vector<float> vIn(2048), vOut(2048);
    unsigned u = 1;
    for (float& f : vIn)
        f = float((u = u * 1664525u + 1013904223u) >> 8) / 16777216.0f - 0.5f;
    Group<C4poleTV>("four-pole", procData, vIn, vOut);
    Group<CStateVarTV>("state-variable", procData, vIn, vOut, 1L);

    double dFourPole = 0.0;
    // The four-pole filter has to stay first, because its time is what the others are compared
    // with.
    for (long lKey : { long(eType_4poleTV_LP24dB), long(eType_LP4_MG), long(eType_LP4_XP), long(eType_LP2_K20),
                       long(eType_LP2_SVF), long(eType_LP2_Bee) }) {
        // Lives as long as this pass of the loop; the filter comes from it and isn't deleted here.
        CMMFilterCache cache;
        CMMFilterType* pFilter = cache.GetFilter(lKey, procData, 2, 20.0f, 20000.0f, false, 0);
        pFilter->SetMode(CMMFilterCache::GetFilterSpec(lKey)->mode);
        pFilter->SetCutoff(0.5f);
        pFilter->SetResonance(0.5f);
        for (long c = 0; c < 2; ++c) {
            // The left channel uses frames 0 to 511 and the right one 512 to 1023, so both get
            // different noise.
            pFilter->SetInput(c, vIn.data() + 512 * c);
            pFilter->SetOutput(c, vOut.data() + 512 * c);
        }
        const double dTime = Time(procData, [&] { pFilter->Process(); });
        // 0 means that nothing has been measured yet: the first pass stores its time, and later
        // ones keep it.
        dFourPole = dFourPole ? dFourPole : dTime;
        std::printf("%-20s stereo %6.2f ns/frame: %.2f times the four-pole filter\n", CMMFilterCache::GetName(lKey),
                    dTime, dTime / dFourPole);
    }
}
