#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/classic/JVDelay.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"

inline namespace vxdsp {

// A room or a plate: early reflections that depend on the room's shape and size, and a tank of parallel combs and
// allpasses in series whose low tones have a decay time of their own. New settings fade in over 30 ms, while the tail
// goes on.
class CJuniperVerb final : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fDry, m_fWet;               // %
        float m_fPreDelay, m_fInitialDelay; // ms; the initial delay lies between the reflections and the tank
        float m_fRoomSize;                  // m, of the reflections
        float m_fTime;                      // s
        float m_fDensity;                   // %
        float m_fLowRatio;                  // %, decay time of the low tones as a share of m_fTime
        float m_fCrossover, m_fLowLevel;    // Hz, dB; -100 takes the lows away
        float m_fBalance;                   // %, 0: only early reflections
        float m_fHighCut;                   // Hz, up to 6000
        float m_fSpread;                    // %, how long the tank's delays are
        float m_fShape;                     // corners of the room, 3 to 7
        float m_fBase;                      // m, from ear to ear
        float m_fDiffusion;                 // %
    };

    // Throws std::invalid_argument for more inputs than outputs, and for more than two outputs
    CJuniperVerb(float fFs, long lInputs, long lOutputs, long lMaxFrames);

    long Coefficients(TSettings s); // clamps values out of range; answers 0 or kOutOfRange
    static long RegionGate(float fTime, float fFs) { return long(5.0f * fTime * fFs); }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxTaps = 11, kMaxCombs = 7, kMaxAllpasses = 4, kMaxBlock = 256;

    struct TTap
    {
        long m_lDelay = 0;
        float m_fGain = 0.0f;
        bool operator==(const TTap&) const = default;
    };
    // Delays in frames
    struct TPlan
    {
        long m_lPreDelay = 1, m_lToTank = 1;
        long m_lTaps = 0, m_lCombs = 0;
        bool m_bLowCombs = false; // the lows decay in combs of their own
        TTap m_aaTaps[2][kMaxTaps];
        CJVDelay::TLoop m_aCombs[kMaxCombs], m_aLowCombs[kMaxCombs];
        long m_aaAllpasses[2][kMaxAllpasses] = { { 1, 1, 1, 1 }, { 1, 1, 1, 1 } };
        float m_fAllpass = 0.0f;
        bool operator==(const TPlan&) const = default;
    };
    void PlanReflections(const TSettings& s);
    void PlanTank(const TSettings& s);
    void TakePlan();
    void ForgetTank();
    void RunPiece(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames);
    void RunReflections(const TPlanShare<float>& share, long lFrames);
    void RunTank(const TPlanShare<float>& share, long lFrames);

    TPlan m_Next, m_Old, m_Now;
    CPlanFade m_Fade;
    bool m_bFresh = true;
    // Whether the tank runs: also at wet level 0, so that its sound is there when the level rises again
    bool m_bTank = false;

    size_t m_uNow = 0;
    CReverbLine<float> m_aInputs[2], m_aaAllpasses[2][kMaxAllpasses];
    CJVDelay m_aCombs[kMaxCombs], m_aLowCombs[kMaxCombs];
    CProcData m_ProcData;
    CBiquadChain m_HighCut, m_Crossover;
    CGlide m_Dry, m_Reverb, m_Early, m_LowLevel, m_TankInput; // gains

    float m_aaDry[2][kMaxBlock], m_aaInput[2][kMaxBlock];
    float m_aaEarly[2][kMaxBlock], m_aaReverb[2][kMaxBlock], m_aLow[kMaxBlock];
};
}
