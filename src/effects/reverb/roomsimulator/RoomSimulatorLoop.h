#pragma once
#include "effects/reverb/roomsimulator/RoomSimulatorLoops.h"
#include "platform/AlignedBuffer.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// One loop of the QRS: a delay, an allpass, and between them a filter of three taps for the highs and a low pass for
// the lows. Everything but its lengths glides.
class RoomSimulatorLoop
{
public:
    RoomSimulatorLoop(float fFs, int iIndex);

    void Set(const RoomSimulator::Parameter& parameter);
    void SetRoom(const RoomSimulator::Parameter& parameter); // sets its lengths; Reset must follow
    void Reset();
    void TickleMemory() const;
    void Process(const float* pIn, float* pOut, long lFrames);

private:
    enum ECoeff { kOuterTaps, kMiddleTap, kLows, kAllpass, kInput, kNumCoeffs };
    using TCoeffs = std::array<float, kNumCoeffs>;

    TCoeffs Design(const RoomSimulator::Parameter& parameter) const;
    TCoeffs DesignEnhanced(const RoomSimulator::Parameter& parameter) const;
    template <bool kGlides> void Run(const float* pIn, float* pOut, long lFrames);

    const float m_fFs;
    const int m_iIndex;
    float m_fLowPassGain, m_fLowPassBack;

    long m_lAllpass = 1, m_lDelay = 1; // frames
    CAlignedBuffer<float> m_AllpassRing, m_DelayRing;
    size_t m_uMask = 0, m_uNow = 0; // for the part of the rings that is in use; counts frames

    TCoeffs m_aTarget{}, m_aCurrent{}, m_aStep{};
    const long m_lGlide;
    long m_lGlideLeft = 0;
    float m_fX1 = 0.0f, m_fX2 = 0.0f, m_fLow = 0.0f;
};

// All sixteen loops
class RoomSimulatorLoopsQRS final : public RoomSimulatorLoops
{
public:
    static constexpr long kLoops = 16;

    explicit RoomSimulatorLoopsQRS(float fFs);
    void Reset() override;
    void TickleMemory() const override;
    void Process(std::span<float* const> feeds, float* const* ppOut, long lFrames) override;

private:
    void Design(bool bNewRoom) override;

    std::vector<RoomSimulatorLoop> m_vLoops;
};
}
