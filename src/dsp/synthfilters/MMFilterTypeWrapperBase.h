#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Makes a filter model for several channels out of engines for one. Two to four channels run through the engines' group
// call on interleaved buffers. In front of them is a soft clipper for the drive; behind them a gain below 1 into it is
// made up for.
class CMMFilterTypeWrapperBase : public CMMFilterType
{
public:
    CMMFilterTypeWrapperBase(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff);

    using CMMFilterType::SetInput;
    using CMMFilterType::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

    // The engine's number for one of the model's modulation inputs, -1 for none
    virtual long GetSpecificModulationMode(long lIndex) = 0;

protected:
    // Subclasses hand over one engine a channel in their constructor
    void AddEngine(std::unique_ptr<CGen> pEngine);

private:
    struct TModulation
    {
        float* m_pSource = nullptr;
        std::vector<float> m_vLanes;
    };
    // Gain into the clipper, and how much of the signal comes through it
    struct TDrive
    {
        float m_fGain, m_fShare;
        float Level() const { return m_fGain < 1.0f ? 1.0f + m_fShare * (1.0f / m_fGain - 1.0f) : 1.0f; }
    };

    bool IsGrouped() const { return m_lNumChannels >= 2 && m_lNumChannels <= 4; }
    bool PrepareDrive(long lFrames); // false: no drive
    void Drive(long lFrames);
    void TakeDriveBack(long lFrames);

    std::vector<std::unique_ptr<CGen>> m_vEngines;
    std::vector<float*> m_vIn, m_vOut;
    std::vector<float> m_vInterleavedIn, m_vInterleavedOut; // four lanes, for groups
    std::vector<float> m_vDriven;                           // one channel after the other
    std::vector<TDrive> m_vDrive;                           // where each control block begins and the last one ends
    bool m_bDriveJumps = true;
    TModulation m_aModulations[2]; // copied into the lanes before each block
};
}
