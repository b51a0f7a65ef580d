#pragma once
#include "effects/reverb/roomsimulator/RoomSimulatorLoops.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// 16, 32 or 64 loops of the YardStick: two allpasses and a delay, and two filters of first order. Eight loops run side
// by side, one in each lane.
//
// All loops lie one behind the other in one ring. No sound is moved: the places where the loops read and write advance
// by one frame each frame. Sound from before the last reset counts as silence.
class RoomSimulatorLoopsYS final : public RoomSimulatorLoops
{
public:
    static constexpr long kMaxLoops = 64;

    explicit RoomSimulatorLoopsYS(float fFs);
    void Reset() override;
    void TickleMemory() const override;
    void Process(std::span<float* const> feeds, float* const* ppOut, long lFrames) override;

private:
    enum ECoeff {
        kInput, kMids, kHighs, kHighPassIn, kHighPassBack, kLows, kLowPassIn, kLowPassBack, kFirstAllpass,
        kSecondAllpass, kNumCoeffs
    };
    // The places of a loop in the ring, in reverse order of a sample's way through it
    enum EPlace { kOut, kSecondEnd, kFirstEnd, kIn, kNumPlaces };
    struct TGroup
    {
        std::array<TFloat8, kNumCoeffs> m_avTarget{}, m_avCurrent{}, m_avStep{};
        TFloat8 m_vHighPass{}, m_vLowPass{};
        long m_aalPlaces[kNumPlaces][8] = {}; // positions in the ring at frame 0
        long m_lShortest = 1, m_lLongest = 1; // frames between two places
    };
    struct TPiece // of a block, in which no place meets the end of the ring
    {
        long m_lFrames;
        const float* m_aapRead[kIn][8]; // what is read at the places
        float* m_aapWrite[kNumPlaces][8];
    };

    std::span<TGroup> Groups() { return { m_vGroups.data(), size_t(m_Parameter.m_iLoops / 8) }; }
    long NumFrames(long lLoop, double dPart = 1.0) const;
    void Design(bool bNewRoom) override;
    void SetRoom();
    void SetLoop(long lLoop);
    TPiece NextPiece(const TGroup& group, long lDone, long lFrames);
    template <bool kGlides> void Filter(TGroup& group, long lFrames, const TFloat8* pvIn, TFloat8* pvInOut);
    static void RunAllpasses(const TGroup& group, const TPiece& piece, long lLane, const float* pIn, long lGliding);

    const float m_fFs;
    const int m_iRateFactor; // 1, 2 or 4
    std::vector<TGroup> m_vGroups;
    const long m_lGlide;
    long m_lGlideLeft = 0;

    CAlignedBuffer<float> m_Ring;
    long m_lRing = 0, m_lNow = 0; // length of the part in use, and how far the places have come in it
    long m_lAge = 0;              // frames since the last reset
    CAlignedBuffer<float> m_Silence;
};
}
