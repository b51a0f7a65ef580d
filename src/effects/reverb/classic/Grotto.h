#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/network/ReverbLine.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"

inline namespace vxdsp {

// A reverb with an envelope: trains of echoes whose level follows attack, decay, hold and release. Then come a
// crossover, whose low band has a level of its own, and allpasses. The dry sound may be delayed, so that the reverb
// comes first.
class CGrotto final : public CBasicFX
{
public:
    struct TSettings
    {
        float m_fDry, m_fDryDelay, m_fWet;      // %, ms, %
        float m_fPreDelay, m_fAttack, m_fDecay; // ms
        float m_fSustain;                       // %, the level that the decay leads to
        float m_fHold, m_fRelease;              // ms
        float m_fDensity;                       // %
        float m_fCrossover, m_fLowLevel;        // Hz, dB
        float m_fHighCut;                       // Hz, up to 6000
        float m_fSpread;                        // %, how far the allpasses spread the echoes

        float Length() const { return m_fPreDelay + m_fAttack + m_fDecay + m_fHold + m_fRelease; }
    };

    // Throws std::invalid_argument for more inputs than outputs, and for more than two outputs
    CGrotto(float fFs, long lInputs, long lOutputs);

    long Coefficients(TSettings s); // clamps values out of range; answers 0 or kOutOfRange
    // How long the reverb rings, in frames. After a short envelope the allpasses ring longest, and longer with more
    // spread.
    static long RegionGate(const TSettings& s, float fFs)
    {
        return long(0.002f * fFs * std::max({ s.m_fDryDelay, s.Length(), 0.5f * (s.Length() + 450.0f + s.m_fSpread) }));
    }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxTrains = 7, kCorners = 5, kAllpasses = 4, kMaxBlock = 256;

    // A train of equidistant echoes. The input enters it once for each corner of the envelope.
    struct TTrain
    {
        long m_aAt[kCorners] = {}; // frames from the input to each corner of the envelope
        float m_aGain[kCorners] = {};
        bool operator==(const TTrain&) const = default;
    };
    struct TEnvelope
    {
        long m_lTrains = 0, m_lLength = 0; // m_lLength: frames until all its echoes have rung out
        TTrain m_aTrains[kMaxTrains];
        bool operator==(const TEnvelope&) const = default;
    };
    struct TEchoes
    {
        TEnvelope m_Envelope;
        CReverbLine<float> m_aInputs[2], m_aaFirst[2][kMaxTrains], m_aaSecond[2][kMaxTrains];
    };
    struct TDelays // frames
    {
        long m_lDry = 0, m_aaAllpasses[2][kAllpasses] = {};
        bool operator==(const TDelays&) const = default;
    };
    void PlanTrain(const TSettings& s, long k);
    void Forget(TEchoes& echoes, size_t uNow);
    void CatchUp(long lFrames); // the next echoes, while lFrames are played
    void RunTrains(TEchoes& echoes, size_t uFrom, long lInput, const float* pIn, float* pOut, long lFrames);
    void RunPiece(TProcessInfo* pInfo, long lFrom, long lFrames);

    long m_aDistances[kMaxTrains]; // frames between a train's echoes
    TEnvelope m_NextEnvelope;
    TDelays m_NextDelays, m_OldDelays, m_Delays;
    CPlanFade m_DelayFade;
    bool m_bFresh = true; // nothing sounds yet

    size_t m_uNow = 0;
    TEchoes m_aEchoes[2]; // the present ones, and those of the envelope before or of the next one
    long m_lPresent = 0;  // index of the present ones
    long m_lBehind = 0;   // frames that the next ones haven't heard yet
    CReverbLine<float> m_aDry[2], m_aaAllpasses[2][kAllpasses];
    CProcData m_ProcData;
    CBiquadChain m_HighCut, m_Lows, m_Highs;
    CGlide m_DryGain, m_WetGain, m_LowGain;
    CGlide m_PresentShare; // of the present echoes; the rest are those before
    CGlide m_NextInput;    // gain with which the next ones begin to hear

    float m_aaDelayed[2][kMaxBlock], m_aaWet[2][kMaxBlock], m_aaLow[2][kMaxBlock], m_aaHigh[2][kMaxBlock];
    float m_aInput[kMaxBlock], m_aOut[kMaxBlock];
};
}
