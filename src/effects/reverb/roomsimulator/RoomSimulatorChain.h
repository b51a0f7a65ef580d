#pragma once
#include "dsp/spectral/VariSamplerateConverter.h"
#include "effects/reverb/roomsimulator/RoomSimulatorAntiAliasFilter.h"
#include "effects/reverb/roomsimulator/RoomSimulatorFX.h"

inline namespace vxdsp {

// The whole sound: the two units, of which one runs, and the dry sound. The QRS runs at its own rate, between the
// filters of its converters.
class RoomSimulatorChain final : public CBasicFX
{
public:
    static constexpr float kQRSFs = 20000.0f;

    RoomSimulatorChain(float fFs, long lInputs, long lOutputs);

    void Set(const TRoomSettings& settings);
    void Reset() override;
    void TickleMemory() override { Unit().TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kFrames = 512;

    RoomSimulatorFX& Unit() { return m_eMode == kRoomQRS ? m_QRS : m_YardStick; }
    void RunQRS(float** ppOut, long lFrames);
    static void Filter(RoomSimulatorAntiAliasFilter& filter, long lChannels, float** ppIn, float** ppOut);

    CProcData m_ProcData;
    ERoomMode m_eMode = kRoomQRS;
    bool m_bFresh = true; // nothing sounds yet
    RoomSimulatorFX m_QRS, m_YardStick;
    RoomSimulatorAntiAliasFilter m_InputFilter, m_OutputFilter;
    VariSamplerateConverter m_Converter;
    CGlidingMatrix m_DryMixer;
    CAlignedBuffer<float> m_Buffers;
    std::vector<float*> m_vDry, m_vUnitIn, m_vUnitOut; // the last two at the rate of the QRS
};
}
