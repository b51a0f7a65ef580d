#pragma once
#include "effects/distortion/Bitcrusher.h"
#include "effects/reverb/roomsimulator/DelayNtoM.h"
#include "effects/reverb/roomsimulator/GlidingMatrix.h"
#include "effects/reverb/roomsimulator/RoomSettings.h"
#include "effects/reverb/roomsimulator/RoomSimulatorBWFilter.h"
#include "effects/reverb/roomsimulator/RoomSimulatorBassBoost.h"
#include "effects/reverb/roomsimulator/RoomSimulatorNonLinear.h"
#include "framework/BasicFX.h"
#include <memory>

inline namespace vxdsp {

// The reverb of one of the two emulated units, without the dry sound: first reflections straight from the inputs, and a
// bank of loops that the inputs feed. The QRS also has converters.
class RoomSimulatorFX final : public CBasicFX
{
public:
    RoomSimulatorFX(float fFs, long lInputs, long lOutputs, bool bQRS);
    ~RoomSimulatorFX() override;

    void Set(const TRoomSettings& settings); // the mode is one of this unit
    void Reset() override;
    void Restart(); // while it plays: the input fades in
    void TickleMemory() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kFrames = RoomSimulatorLoops::kMaxFrames;

    bool IsQRS() const { return m_pDrive != nullptr; }
    long NumLoops() const { return IsQRS() ? 16 : m_Settings.m_Loops.m_iLoops; }
    long NumRoomInputs() const; // from which loops are fed
    bool HasInputStage() const { return m_lNumInputs > 2; }
    void SetLoops();
    void SetFeeds();
    void SetInputs();
    void SetOutputs();
    void SetLoopMixer();
    void SetConverters();
    void RunInputStage(long lFrames);
    void RunConverter(CBitcrusher& converter, float** ppInOut, long lFrames);

    TRoomSettings m_Settings;
    bool m_bFlushes = false;
    long m_lFlushLeft = 0; // frames for which the loops still stay empty after a clear

    // In the order of the sound
    CGlide m_FadeIn;
    std::unique_ptr<RoomSimulatorNonLinear> m_pDrive; // these three only for the QRS
    std::unique_ptr<CBitcrusher> m_pADConverter, m_pDAConverter;
    DelayNtoM m_FirstReflections;
    std::vector<RoomSimulatorBWFilter> m_vInputFilters;
    DelayNtoM m_PreDelay;
    RoomSimulatorBassBoost m_BassBoost;
    CGlidingMatrix m_Feeds;
    std::unique_ptr<RoomSimulatorLoops> m_pLoops;
    CGlidingMatrix m_LoopMixer;
    std::vector<RoomSimulatorBWFilter> m_vOutputFilters;
    DelayNtoM m_ReverbDelay;

    CAlignedBuffer<float> m_Buffers;
    std::vector<float*> m_vInputs, m_vFeeds, m_vLoops, m_vReverb;
};
}
