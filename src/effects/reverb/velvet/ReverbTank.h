#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/velvet/SwingAllpass.h"

inline namespace vxdsp {

// A ring of up to eight paths. Each has an allpass, a delay, four bands of damping, an allpass and a delay, and leads
// into the next one. The input enters every path, and the output is the sum of many taps.
class CReverbTank
{
public:
    static constexpr long kMaxFrames = CReverbLine<float>::kMaxFrames; // of one call
    static constexpr long kMaxPaths = 8, kBands = 4;

    struct TBand
    {
        float m_fHz, m_fQ, m_fRatio; // m_fRatio: of the band's decay time to m_fDecay
        bool operator==(const TBand&) const = default;
    };
    struct TSettings
    {
        long m_lPaths = kMaxPaths;
        float m_fDecay = 1.0f;                 // s
        float m_fDelayFactor = 1.0f;           // up to 1.25
        float m_fAttack = 0.0f;                // 0 to 1: how much later the last paths hear the sound
        float m_fOffset = 0.0f;                // ms, delay before all paths; up to 50
        float m_fFront = 0.7f, m_fBack = 0.5f; // gains of the allpasses
        // Low shelf, two peaks, high shelf
        TBand m_aBands[kBands] = { { 300, 1, 1 }, { 500, 0.7f, 1 }, { 2000, 0.7f, 1 }, { 4000, 1, 1 } };
        bool operator==(const TSettings&) const = default;
    };

    explicit CReverbTank(float fMaxFs);
    void SetRate(float fFs); // also clears the tank
    void Forget();
    void TickleMemory() const;
    void Set(const TSettings& settings) { m_Settings = settings; }
    void SetFreeze(bool bFreeze) { m_bFreeze = bFreeze; } // the tail goes on without decay; new settings wait
    // swing modulates the allpasses, -1 to 1 of their widest swing. The outputs may be the inputs.
    void Process(const float* const (&apIn)[2], float* const (&apOut)[2], const TSwing& swing, long lFrames);

private:
    static constexpr long kTaps = 7;
    struct TPath
    {
        long m_lAttack = 0, m_lFront = 1, m_lFirst = 1, m_lBack = 1, m_lSecond = 1;
        long m_aTaps[kTaps] = {};
    };
    struct TOutput
    {
        const CReverbLine<float>* m_pLine;
        long m_lDelay;
        float m_fGain;
    };
    struct TPlan
    {
        long m_lPaths = 0;
        TOutput m_aaOutputs[2][kMaxPaths * kTaps]; // all taps of a side
        long m_alOutputs[2] = {};                  // how many
        TPath m_aPaths[kMaxPaths];
        float m_fFront = 0.7f, m_fBack = 0.5f, m_fRing = 0.0f, m_fOutput = 0.0f; // gains
    };
    void TakeSettings();
    TPlan Plan();
    void PlanDecay(TPlan& plan, float fLoop);
    void Run(float* const (&apOut)[2], const TSwing& swing, long lFrames);
    void Gather(float* const (&apOut)[2], long lFrames) const;
    void GatherPath(long lPath, const TPlanShare<float>& share, float* const (&apOut)[2], long lFrames) const;

    TSettings m_Settings, m_Playing;
    TPlan m_Old, m_Now;
    CPlanFade m_Fade;
    bool m_bFresh = true, m_bFreeze = false, m_bFrozen = false;

    float m_fFs = 0.0f;
    size_t m_uNow = 0;
    long m_lRing = 1; // frames from the end of a path into the next
    CReverbLine<float> m_aInputs[2], m_aFirst[kMaxPaths], m_aSecond[kMaxPaths];
    CSwingAllpass m_aFront[kMaxPaths], m_aBack[kMaxPaths];
    CProcData m_ProcData;
    CBiquadChain m_Damping;
    CGlide m_Ring;
    float m_aaPaths[kMaxPaths][kMaxFrames];
};
}
