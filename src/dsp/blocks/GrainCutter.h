#pragma once
#include "dsp/blocks/PeriodicityAnalyzer.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Cuts a grain of two periods around every pitch mark that an analyser finds, windows it and keeps the last 512, in 10
// seconds of memory, for a player to overlap at another pitch
class CGrainCutter : public CGen, public CGrainCutterDelegate
{
public:
    static constexpr int kMaxChannels = 16, kMaxGrains = 512;

    struct tGrain
    {
        float* m_apData[kMaxChannels] = {};                 // overwritten by later grains
        double m_dStart = 0.0, m_dPeak = 0.0, m_dEnd = 0.0; // in the stream; GetAndLockGrain finds grains by their end
        int m_iLength = 0;                                  // 0: no grain
        int m_iLocks = 0;
        unsigned m_uIndex = 0;
        bool m_bUnvoiced = false;
    };

    CGrainCutter(CProcData& procData, int iChannels, CPeriodicityAnalyzer* pAnalyzer);

    using CGen::Process;
    void Reset() override;
    void Process() override { m_pAnalyzer->Process(); }
    void CutGrain(int iBufferPos, double dPeak, double dStart, double dEnd, bool bUnvoiced) override;
    void SetGrainSize(float fSize) { m_pAnalyzer->SetGrainSize(fSize); }
    // The grain whose end is nearest to dPosition. False: there is none yet, or it is no longer kept.
    bool GetAndLockGrain(tGrain& grain, double dPosition, bool bUnused);
    bool UnLockGrain(tGrain grain) { return grain.m_iLocks > 0; }
    CPeriodicityAnalyzer& GetAnalyzer() const { return *m_pAnalyzer; }

    // The owner's switches
    bool m_bWindow = true;
    bool m_bOutputOff = false; // no grain is found
    bool m_bCuttingOff = false;

private:
    CPeriodicityAnalyzer* m_pAnalyzer;
    std::vector<CAlignedBuffer<float>> m_vMemory; // per channel; a grain is never split
    size_t m_uWrite = 0;
    tGrain m_aGrains[kMaxGrains];
    unsigned m_uNext = 0;
};
}
