#pragma once
#include "analysis/pitch/CepstrumAnalyzer.h"
#include <vector>

inline namespace vxdsp {

// The pitch of single frames, for hosts. One thread at a time.
class CCepstrumService
{
public:
    CCepstrumService(int iFrames, float fFs, int iOrder); // an order of 13 suits best: 8192 frames, fewer are padded
    virtual ~CCepstrumService() = default;

    // In cycles per sample. Answers 0 for a pitch, 1 for none.
    int Analyze(float& fFrequency, float* pFrame);

private:
    CProcData m_ProcData;
    CCepstrumAnalyzer m_Analyzer;
    size_t m_uFrames;
    std::vector<float> m_vFrame, m_vWork;
};

extern "C" int VXDSPCepstrumServiceGetBestOrder();
// Null: not enough memory, or an order that isn't from 3 to 13
extern "C" CCepstrumService* VXDSPCepstrumServiceCreate(int iFrames, int iOrder, float fFs);
extern "C" void VXDSPCepstrumServiceDelete(CCepstrumService* pService);
extern "C" int VXDSPCepstrumServiceAnalyze(CCepstrumService* pService, float* pfFrequency, float* pFrame);
}
