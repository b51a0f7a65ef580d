#pragma once
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// A small reverb: one loop per channel, in which the sound passes a modulated delay, four allpasses and a band-pass,
// and goes round again. All of it lies in one delay line. Everything here belongs to the audio thread.
class CVovorVerb final : public CBasicFX
{
public:
    // IDs of the values that Coefficients sets
    enum ECoefficient : long {
        kRate,         // Hz, of the modulation
        kIntensity,    // 0 to 1
        kPhase,        // of the second channel, degrees
        kMix,          // %, sets dry and wet
        kPreDelay,     // ms, lies within the loop
        kRoomSize,     // %: at 100 the rest of the loop is 250 ms long
        kDensity,      // %
        kLowCut,       // Hz
        kDamping,      // Hz, the high cut
        kReflectivity, // %, gain from the end of the loop back to its start
        kWet,          // %
        kDry           // %
    };

    // Throws std::invalid_argument for more inputs than outputs. bOnlyDiffuses: for Diffuse, without Process
    CVovorVerb(float fFs, long lInputs, long lOutputs, bool bOnlyDiffuses = false);

    // Answers 0. With a new pre-delay or size, the sound so far rings out within four seconds, or 0.3 if others follow.
    long Coefficients(long lID, float fValue);
    void SetUsed(bool bUsed) { m_bUsed = bUsed; } // false: only dry; the reverb fades out, forgets its sound and rests
    void SetDualMono(bool bDualMono);             // false: the second channel's loop is 1 % longer

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    // Instead of Process, for effects that smear one channel's sound: it passes the allpasses once, with the density of
    // the last Reset
    void Diffuse(float* pInOut, long lFrames, long lChannel);
    void TickleMemory() override;
    static long RegionGate(float fReflectivity, float fFs); // how long it rings, in frames

private:
    static constexpr long kStages = 4, kMaxChunk = 128;

    struct TLoop
    {
        CAlignedBuffer<float> m_Line;
        size_t m_uPosition = 0; // counts on; masked, the index where the next sample is written
        // Each allpass lies between two taps, given as frames behind the position; the sound passes the last element
        // first. m_aToEnd: frames that the output of an allpass takes at least to the end of the loop.
        long m_aNear[kStages] = {}, m_aFar[kStages] = {}, m_aToEnd[kStages] = {};
        long m_lChunk = 1; // frames until the input reaches the end of the loop: so many are computed at once
        long m_lValid = 0; // samples behind the position that were written since the last clearing, or are silence
        float m_fFeedback = 0.0f, m_fDamping = 0.0f, m_fLowCut = 0.0f;
    };
    struct TChannel
    {
        TLoop m_Loop, m_Old; // m_Old rings out with the delays before
        float m_fDry = 0.0f, m_fWet = 1.0f;
    };
    // Values that all channels share for some frames
    struct TChunk
    {
        long m_lFrames;
        bool m_bSwings, m_bOld;
        float m_aAllpass[kMaxChunk], m_aFeedback[kMaxChunk], m_aDamping[kMaxChunk], m_aLowCut[kMaxChunk];
        float m_aInput[kMaxChunk], m_aOld[kMaxChunk]; // gains of the loop's input, and of the old loop's output
        float m_aDelay[2][kMaxChunk];                 // of the modulation, for the even and the odd channels
    };
    void RunChunk(TChannel& c, const TChunk& chunk, const float* pDelays, const float* pIn, float* pOut);
    void RunLoop(TLoop& c, const TChunk& chunk, const float* pDelays, const float* pIn, float* pOut);
    void Forget(TLoop& c, long lFrames);
    float Wet() const { return m_bUsed ? m_fWet : 0.0f; }
    void CalcDelays();
    void ClearLoops();
    void JumpToTargets();

    const long m_lSwing; // samples, the largest depth of the modulation
    std::vector<TChannel> m_vChannels;
    size_t m_uMask;
    float m_aApproach[kMaxChunk + 1]; // share of a gain's change that is still to come after so many frames

    float m_fPreDelay = 0.0f, m_fRoomSize = 0.0f, m_fSpread = 0.01f;
    float m_fDry = 0.0f, m_fWet = 1.0f;
    float m_fAllpass = 0.0f, m_fFeedback = 0.0f, m_fDamping = 0.0f, m_fLowCut = 0.0f;
    float m_fDepth = 0.0f, m_fPhaseStep = 0.0f, m_fPhaseOffset = 0.0f;
    CGlide m_AllpassGlide, m_FeedbackGlide, m_DampingGlide, m_LowCutGlide, m_DepthGlide, m_OffsetGlide, m_InputGlide,
        m_OldGlide;        // gain of the old loops
    float m_fPhase = 0.0f; // of the modulation, -1 to 1
    bool m_bNewDelays = false, m_bUsed = true;
    bool m_bFresh = true;   // nothing sounds yet
    bool m_bSilent = false; // nothing in the loops
};
}
