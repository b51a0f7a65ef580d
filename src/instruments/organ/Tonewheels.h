#pragma once
#include "instruments/organ/KeyClick.h"
#include "instruments/organ/OrganTables.h"
#include "platform/Lanes.h"
#include <algorithm>

inline namespace vxdsp {

// The generator of a tonewheel organ: 91 wheels that always turn. Keys only close contacts, which lead a wheel's tone
// to busbars; drawbars set how much of a busbar is heard. Two wheels share each compartment and hear each other.
// Audio thread.
class CTonewheels
{
public:
    enum EBus : int { kUpperBus, kLowerBus, kPedalBus, kPercussionBus, kBuses };
    // Wheels below 48 and from 48 on, which leave the generator on separate outputs
    enum ERange : int { kLow, kHigh, kRanges };
    static constexpr long kPiece = 64;
    using TSound = float[kBuses][kRanges][kPiece];

    // bSimple: pure sines, without anything that an old organ adds
    CTonewheels(float fFs, bool bSimple);

    void Reset();
    bool IsSilent() const;                                    // no wheel is heard, and no level moves
    bool IsHeard(EBus eBus) const { return m_abHeard[eBus]; } // in the last piece
    // Frames until the wheels' speeds change: Process takes no more at once
    long NextPiece(long lFrames) const { return std::min(lFrames, m_lToWobble > 0 ? m_lToWobble : kPiece); }
    // The leakage has a row of eight floats for each frame, one for every group of wheels.
    void Process(TSound& sound, const float* pLeakage, long lFrames);

    // Keys: a row of the contact table, or a pedal key
    void SetKey(organ::EManual eManual, int iKey, float fVelocity, bool bDown);
    void SetBusbar(organ::EManual eManual, int iBusbar, float fLevel);
    void ApplyBusbars();                            // after changes: held keys take the new levels
    void TriggerPercussion(int iRow, float fLevel); // polyphonic: strikes the wheel that the key reaches
    void EndPercussion() { std::fill_n(m_aDecays, organ::kWheels, TDecay()); }

    void SetHertz(int iWheel, float fHz);
    void SetLevel(int iWheel, float fLevel);
    void SetShape(int iWheel, float f); // 0 a sine, -1 to 1
    void SetCrosstalk(float f);
    void SetLeakage(float f) { m_fLeakage = f; }
    void SetFilterDeviation(float fRatio); // of the pick-ups' filters, 1 in a new organ
    void SetRandomFM(float f);
    void SetMostWheels(int i) { m_iMostWheels = i; }    // heard at a time, from the deepest compartment on
    void SetAttack(float fSlowestMs, float fFastestMs); // at the lowest and the highest velocity
    void SetRelease(organ::EManual eManual, float fMs);
    void CutTails(organ::EManual eManual); // notes of earlier keys that still fade end soon
    void SetReleaseClick(organ::EManual eManual, bool b) { m_aManuals[eManual].m_bReleaseClick = b; }
    void SetPercussionBusbar(int iBusbar);                      // 5 or 6; heard at any position of the drawbar
    void SetPolyphonicPercussion(bool b, float fDecay);         // fDecay: part of the level that is lost in a frame
    void SetFirstWheelsDown(bool b) { m_bFirstWheelsDown = b; } // the deepest octave of the 16' gets wheels of its own

    TContactClicks m_Clicks;

private:
    static constexpr int kPlaces = 48, kGroups = kPlaces / 8;
    // All that a wheel needs in every frame. Wheels that share a compartment have the same place in the two ranges.
    struct alignas(32) TLanes
    {
        float m_aPhase[kPlaces] = {}, m_aStep[kPlaces] = {};   // half cycles; -1 to 1
        float m_aShape[3][kPlaces] = {};                       // coefficients of the wave's polynomial, with the level
        float m_aWobble[kPlaces] = {}, m_aDepth[kPlaces] = {}; // random change of the frequency, and how deep it is
        float m_aCrosstalk[kPlaces] = {}, m_aLeakage[kPlaces] = {};
        int32_t m_aLeakageGroup[kPlaces] = {};
        float m_aCoeff[kPlaces] = {}, m_aDamping[kPlaces] = {}, m_aBand[kPlaces] = {}, m_aLow[kPlaces] = {};
        float m_aLevel[kBuses][kPlaces] = {};
    };
    struct TWheel
    {
        float m_aaContacts[organ::kManuals][organ::kBusbars] = {};
        float m_fHertz = 1000.0f, m_fLevel = 1.0f, m_fShape = 0.0f;
        int m_iClosed = 0;
    };
    // A level that moves
    struct TMove
    {
        enum EKind : uint8_t { kNone, kRamp, kFall, kClick } m_eKind = kNone;
        float m_fTarget = 0.0f, m_fStep = 0.0f;
        long m_lLeft = 0;
        CContactClick m_Click;
    };
    struct TManual
    {
        float m_aBusbars[organ::kBusbars] = {};
        float m_fRelease = 0.0f; // factor per frame
        bool m_bReleaseClick = false, m_bNewLevels = false;
    };
    // Polyphonic percussion: the tone of a wheel dies away until its next key
    struct TDecay
    {
        float m_fLevel = 0.0f, m_fSmooth = 0.0f;
    };
    enum EReason { kCloses, kOpens, kDrawbar };

    static int PlaceOf(int iWheel);
    static ERange RangeOf(int iWheel) { return iWheel < kPlaces ? kLow : kHigh; }
    float& LevelOf(int iWheel, EBus eBus) { return m_aLanes[RangeOf(iWheel)].m_aLevel[eBus][PlaceOf(iWheel)]; }
    organ::TContact ContactOf(int iRow, int iBusbar) const;
    void SetContact(organ::EManual eManual, int iWheel, int iBusbar, float fValue, float fVelocity, int iNumber);
    void CalcLevels(organ::EManual eManual, int iWheel, EReason eReason, float fVelocity, int iNumber);
    void MoveLevel(EBus eBus, int iWheel, float fTarget, EReason eReason, float fVelocity, int iNumber);
    int PercussionWheel(int iRow) const; // the wheel whose tone percussion takes for a key; -1: none
    float PercussionContact(const TWheel& wheel) const;
    void SetWave(int iWheel);
    template <class F> void ForTails(organ::EManual eManual, F&& f); // calls f for the levels that fall

    void Wobble();
    void RunMoves(long lFrames);
    void LimitWheels(long lFrames);
    void RunMove(TMove& move, float& fLevel, float* pGains, long lFrames);
    float* GainsOf(int iWheel, EBus eBus, long lFrames);
    template <bool SIMPLE> void RunGroup(int iGroup, TFloat8 (*pTones)[kPiece], const float* pLeakage, long lFrames);
    void Turn(int iGroup, float fFrames); // unheard
    void Wake(int iGroup);

    const float m_fFs;
    const bool m_bSimple;
    TLanes m_aLanes[kRanges];
    TWheel m_aWheels[organ::kWheels];
    TMove m_aaMoves[organ::kWheels][kBuses];
    int m_iMoving = 0, m_iMostWheels = organ::kWheels;
    bool m_abLeftOut[organ::kWheels] = {}, m_bLimited = false;
    TFloat8 m_aGains[kBuses][kRanges][kGroups][kPiece]; // frame by frame, for groups in which a level moves
    bool m_abMoving[kBuses][kRanges][kGroups] = {};
    TDecay m_aDecays[organ::kWheels];
    TManual m_aManuals[organ::kManuals];
    bool m_abHeard[kBuses] = {}, m_abRests[kGroups] = {};

    float m_fLeakage = 0.0f, m_fCrosstalk = 0.0f;
    float m_fRobbing = 5.0f; // the higher, the less contacts on one wheel take from each other
    float m_fSlowAttack = 0.004f, m_fFastAttack = 0.002f; // s
    int m_iPercussionBusbar = 6;
    bool m_bPolyPercussion = false;
    float m_fPercussionDecay = 0.0f; // per frame; 0: none
    bool m_bFirstWheelsDown = false;
    long m_lToWobble = 0;
    uint32_t m_uRandom = 14;
};
}
