#pragma once
#include "framework/ProcData.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include <array>

inline namespace vxdsp {

// The sound of one key. Gains are those at 44.1 kHz, whatever the sample rate; decays are factors per sample.
struct TTineTone
{
    enum EResonator : int { kBar, kSecond, kPartials, kNumResonators = 6 }; // the last four ring like a bell

    float m_afHz[kNumResonators] = {}, m_afDecay[kNumResonators] = {}, m_afRelease[kNumResonators] = {},
          m_afGain[kNumResonators] = {};

    bool m_bFirmHammer = false;                     // true: its force is a parabola of length m_fContact, else a pulse
    int m_iExponent = 2;                            // of the pulse
    float m_fSoft = 0.5f, m_fHard = 0.5f;           // the pulse's decay per sample at 44.1 kHz, for soft and hard notes
    float m_fForce = 0.0f, m_fVelocity = 1.0f;      // the latter: how much the velocity counts for the pulse, 0 to 1
    float m_fContact = 1.0f, m_fSmoothing = 0.5f;   // ms, for a firm hammer
    float m_fSoftDelay = 0.0f, m_fHardDelay = 0.0f; // seconds
    long Delay(float fVelocity, float fFs) const    // of the hammer, in frames
    {
        return long(fFs * (m_fHardDelay * fVelocity + m_fSoftDelay * (1.0f - fVelocity)));
    }
    float m_fStiffening = 0.0f, m_fStiffDecay = 0.0f; // loud notes decay faster: how much, and towards which factor
    float m_fInteraction = 0.0f;                      // how much the bar's speed takes off the hammer's force
    float m_fDamper = 0.0f;                           // 0: the partials ring on after the release
    float m_fThumpHz = 100.0f, m_fThumpQ = 0.7f, m_fThump = 0.0f;
    bool m_bFieldAdds = false; // true: partials are added before the pickup; false: behind it
    float m_fPickupOffset = 0.5f;
    bool m_bDifference = false; // true: the coil differentiates; false: it is a high-pass
    float m_fCoilHz = 300.0f, m_fCoilQ = 1.0f, m_fCoilGain = 1.0f;
    float m_fLeft = 1.0f, m_fRight = 1.0f;
    int m_iModel = -1; // if another model strikes a ringing key, the old sound fades out quickly
};

// The keys of an electric piano: a hammer strikes a bar, a pickup hears it. Eight keys are computed side by side, and
// only those that sound.
class CTines
{
public:
    static constexpr int kKeys = 88;

    explicit CTines(CProcData& procData);

    void Reset();
    void Start(int iKey, TTineTone const& tone, float fVelocity); // also one that still sounds
    void Stop(int iKey);
    void Shutdown(int iKey);               // within a few ms
    void SetBend(int iKey, float fFactor); // of the bar's frequency
    bool Sounds(int iKey) const { return m_aiLane[iKey] >= 0; }
    long Count() const { return m_lSounding; }
    void Process(float* pLeft, float* pRight, long lFrames); // adds

private:
    static constexpr int kLanes = 8, kBanks = kKeys / kLanes;
    static constexpr long kPiece = 128; // frames

    struct THammer
    {
        bool m_bFirm = false, m_bActive = false;
        long m_lDelay = 0; // frames
        int m_iExponent = 2;
        float m_fTime = 0.0f, m_fEnd = 0.0f, m_fStep = 1.0f, m_fForce = 0.0f;
        float m_fFall = 1.0f, m_fLevel = 0.0f; // the former: decay per sample; of a firm hammer a smoothing weight
    };
    struct TResonator
    {
        TFloat8 m_v1 = {}, m_v2 = {}, m_vTurn = {}, m_vDecay = {}, m_vGain = {};
    };
    struct TFilter
    {
        TFloat8 m_vBand = {}, m_vLow = {}, m_vFreq = {}, m_vDamping = {}, m_vGain = {};
    };
    struct TBank
    {
        TResonator m_aResonators[TTineTone::kNumResonators];
        TResonator m_Retired; // the bar before it was struck again
        TFloat8 m_vFade = {}, m_vFadeStep = {};
        TFloat8 m_vStiffening = {}, m_vInteraction = {};
        // m_vDamped: 1 once the damper lies on the bar
        TFloat8 m_vDamped = {}, m_vClamp = {}, m_vPush = {}, m_vPushWeight = {};
        TFilter m_Thump, m_Coil;
        TFloat8 m_vOffset = {}, m_vRest = {}, m_vAdds = {}; // m_vRest: pickup's output at rest; m_vAdds: m_bFieldAdds
        TFloat8 m_vDifference = {}, m_vLast = {};
        TFloat8 m_vLeft = {}, m_vRight = {};
        THammer m_aHammers[kLanes];
        int m_aiKeys[kLanes];
        int m_iUsed = 0;
    };

    float Turn(float fHz) const;
    void SetFilter(TFilter& filter, int iLane, float fHz, float fQ, float fGain);
    void StartHammer(THammer& hammer, TTineTone const& tone, float fVelocity) const;
    bool Strike(TBank& bank, long lFrames);
    TFloat8 Run(TBank& bank, long lFrames);
    enum EParts { kOnlyBar, kWithBell, kAllParts }; // the bell: two partials
    static EParts PartsOf(TBank const& bank, bool bPushed);
    template <EParts eParts, bool bStruck, bool bDamped> TFloat8 Ring8(TBank& bank, long lFrames);
    void AddKeys(TBank const& bank, float* pLeft, float* pRight, long lFrames) const;
    static void Silence(TBank& bank, int iLane);
    void Free(TBank& bank, int iLane);
    int TakeLane();

    const float m_fFs, m_fStep; // the latter: 44.1 kHz over the sample rate
    std::array<TBank, kBanks> m_aBanks;
    std::array<int, kKeys> m_aiLane; // -1: silent
    static constexpr int kNoModel = -2;
    std::array<int, kKeys> m_aiModel{};        // of the last stroke
    std::array<float, kKeys> m_afHz, m_afBend; // of the bar
    std::array<std::array<float, TTineTone::kNumResonators>, kKeys> m_aafRelease;
    CAlignedBuffer<float> m_Frames; // of a bank, all lanes of a frame together: the hammers' force, then the sound
    long m_lSounding = 0;
};
}
