#pragma once
#include "dsp/blocks/delay/DelayHead.h"
#include "dsp/filters/TwoPole.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/classic/VovorVerb.h"
#include "framework/BasicFX.h"
#include <limits>
#include <vector>

inline namespace vxdsp {

// A tape echo: the head wanders with flutter and an LFO and glides to a new time. The echo is clipped softly and
// filtered before it goes back onto the tape. A frozen tape goes round untouched. Belongs to the audio thread.
class CTapeDelay : public CBasicFX
{
public:
    // How feedback in % becomes a gain. Soft: 63 is 1, 99 nearly 4. Straight: 150 is 1, 600 is 4.
    enum class EFeedbackLaw { Soft, Straight };

    struct TSettings
    {
        float m_fDry = 0.0f, m_fWet = 100.0f; // %
        float m_fTime = 500.0f;               // ms; synced: ms at 1 beat a minute. 5 seconds at most.
        bool m_bSynced = false;
        float m_fFeedback = 0.0f;                       // %
        float m_fHighCut = 1000.0f, m_fLowCut = 100.0f; // Hz, in any order
        float m_fSmoothing = 40.0f;                     // ms until 90 % of the way to a new time
        float m_fFlutterRate = 0.0f, m_fFlutter = 0.0f; // Hz, %
        float m_fLfoRate = 0.0f, m_fLfo = 0.0f;         // Hz, %
        bool m_bFreeze = false;
        bool m_bDiffuse = false;                              // the head smears each echo a little more
        float m_fClip = 0.0f;                                 // dB
        float m_fSpread = 0.0f;                               // -100 to 100 %: turns the phases of left and right apart
        bool m_bStraightFlutter = false;                      // linear between turns; false: eases into each turn
        float m_fFastest = std::numeric_limits<float>::max(); // samples that the head may move in one sample
        bool m_bJumps = false;                                // the head jumps to distant times, with a cross-fade
    };

    CTapeDelay(float fFs, long lChannels, long lMaxFrames, EFeedbackLaw eLaw);

    long Set(const TSettings& settings); // 0, or kOutOfRange when something had to be clamped
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; }
    void Reset() override;              // a frozen tape keeps its sound
    void EraseTape();                   // also a frozen one
    void Jump() { m_bJumpsNow = true; } // to the time that was just set, as with m_bJumps
    long OnProcess(TProcessInfo* pInfo) override;
    // Frames that sound after the input has ended: without feedback and freeze, the longest delay
    static long RegionGate(float fFs, bool bGoesRound)
    {
        return bGoesRound ? std::numeric_limits<long>::max() : long(5.0f * fFs);
    }

private:
    static constexpr long kPiece = 512;

    struct TChannel
    {
        explicit TChannel(long lLongest) : m_Line(lLongest) {}
        CInterpolatedDelayLine m_Line;
        float m_fAllpass1 = 0.0f, m_fAllpass2 = 0.0f;
        CTwoPole m_BandPass;
        CGlide m_Allpass; // coefficient
        float m_aTape[kPiece], m_aEcho[kPiece];
    };
    struct TPiece
    {
        long m_lFrom; // first frame, counted from the start of the head's way
        TRamp m_Jump, m_Dry, m_Wet, m_Feedback, m_Freeze, m_Spread, m_Diffuse, m_Clip;
    };

    bool Flutter(float* pShifts, long lFrames);
    void MoveHead(float* pWay, float* pOldWay, long lFrames);
    void ReadTape(long lChannel, const TPiece& piece, long lFrames);
    void RunBandPass(long lFrames);
    void WriteTape(TChannel& channel, const TPiece& piece, const float* pIn, float* pOut, long lFrames);
    void DesignBand(long lFrames);
    void RunSpread(TChannel& channel, const TRamp& spread, float* p, long lFrames) const;

    EFeedbackLaw m_eLaw;
    TSettings m_Settings;
    bool m_bJumpsNow = false;
    float m_fBPM = 120.0f;
    std::vector<TChannel> m_vChannels;
    CVovorVerb m_Diffuser;
    long m_lDiffuses = 0;             // frames until it has rung out
    long m_lWrite = 0, m_lErased = 0; // sound written before m_lErased is gone
    bool m_bFresh = true;             // nothing was played since the reset

    // The head
    float m_fDepthFactor;
    CDelayHead m_Head, m_OldHead; // m_OldHead: where the head was before it jumped
    CGlide m_Jump;
    uint32_t m_uSeed = 0;
    long m_lFlutterCount = 0;
    float m_fFlutterTarget = 0.0f, m_fFlutter = 0.0f, m_fFlutterStep = 0.0f;
    double m_dLfoPhase = 0.0; // -1 to 1; the steps of slow LFOs are too small for a float

    CGlide m_Dry, m_Wet, m_Feedback, m_Freeze, m_Spread, m_Diffuse, m_Clip; // gains and shares
    CGlide m_HighCut, m_LowCut;                                             // octaves
    bool m_bBandMoves = true;
};
}
