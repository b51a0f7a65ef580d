#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "framework/BasicFX.h"
#include <array>

inline namespace vxdsp {

// Folds a surround bus into one with fewer speakers. Every channel goes to the speakers on its side, by its angle. Each
// group of channels has a level; changes glide for 20 ms.
class CDownMixerFX : public CBasicFX
{
public:
    enum EGroup : int { kMain, kCenter, kLcRc, kLR, kLmRm, kLsRs, kSurround, kLFE, kNumGroups };
    struct TSpeakers
    {
        TAudioBusFormat m_eFormat = kBusNone;
        std::array<float, 16> m_aAngles{}; // degrees, by channel; above 360: LFE
    };

    CDownMixerFX(float fFs, TSpeakers const& from, TSpeakers const& to);

    void SetLevel(EGroup eGroup, float fDB);
    void Reset() override { m_Mixer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

    static EGroup GroupAt(float fAngle);

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up
    // Kinds of speakers; m_aiPlaces holds the output of each, -1: none
    enum EPlace : int {
        kPlaceCenter,
        kPlaceFront,
        kPlaceRear = kPlaceFront + 2,
        kPlaceRearCenter = kPlaceRear + 2,
        kPlaceLFE,
        kNumPlaces
    };

    void FindPlaces();
    float WeightOf(float fAngle) const;
    void Route(long lChannel);
    void SetGains();

    const TSpeakers m_From, m_To;
    std::array<int, kNumPlaces> m_aiPlaces;
    std::array<float, kNumPlaces> m_afPlaceAngles{};
    std::array<std::array<float, 16>, 16> m_aafGains{}; // from input to output, without the groups' levels
    std::array<float, kNumGroups> m_aLevels;
    bool m_bChanged = true;
    CProcData m_ProcData;
    CMixNtoM m_Mixer;
};
}
