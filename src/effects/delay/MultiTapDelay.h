#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/DelayFade.h"
#include "dsp/glide/Glide.h"
#include "effects/pitch/PitchShift.h"
#include "framework/BasicFX.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Up to 26 echoes of one delay line of ten seconds, each with its level, place, filters and pitch. One of them may be
// fed back. Belongs to the audio thread.
class CMultiTapDelay : public CBasicFX
{
public:
    static constexpr long kTaps = 26;

    struct TTap
    {
        bool m_bOn = false;
        float m_fTime = 1000.0f;                          // ms
        float m_fLevel = 0.0f;                            // dB; below -62.5 it is off
        float m_fPan = 0.0f, m_fSpread = 100.0f;          // %, for stereo outputs; m_fSpread: of a stereo input
        float m_fDirection = 0.0f, m_fAngle = 90.0f;      // degrees, for surround; m_fAngle: spread of a stereo input
        float m_fRadius = 70.0f;                          // %; 100: a point; of surround inputs, the opposite is silent
        bool m_bFlip = false;                             // left and right change places
        bool m_bFilter = false, m_bSteep = false;         // m_bSteep: 12 dB per octave instead of 6
        float m_fHighPass = 20.0f, m_fLowPass = 20000.0f; // Hz; m_fHighPass above m_fLowPass: a band stop
        float m_fResonance = 5.0f;                        // %
        bool m_bPitch = false;
        float m_fSemitones = 0.0f;
    };
    struct TLevels
    {
        float m_fDry = 0.0f, m_fWet = 0.0f; // dB
        float m_fFeedback = -6.0f;          // dB; below -62.5 there is none
        long m_lFeedbackTap = -1;           // -1: none. The tap feeds back whether it is heard or not.
        bool m_bLegacyLevels = false;       // surround panning without constant power
    };

    // pfAngles: azimuths of a surround output's speakers in degrees, above 360 for the LFE; null for mono and stereo.
    // The inputs are one or two, or as many as the outputs.
    CMultiTapDelay(float fFs, long lInputs, long lOutputs, const float* pfAngles);

    void SetTap(long lTap, const TTap& tap);
    void SwitchOff(long lTap); // it fades out with its last settings
    void SetTime(long lTap, float fMs);
    void SetLevels(const TLevels& levels);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 512;
    static constexpr long kNearest = 4;       // frames, the shortest delay
    static constexpr long kShortestLoop = 32; // frames, of the tap that is fed back; its delay limits the loop's pieces
    // High pass and low pass run one behind the other, or side by side as a band stop
    enum EBranch { kHigh, kLow };

    struct TFiltered
    {
        TFiltered(float fFs, long lChannels, CProcData& procData);
        void Start(); // without any old sound
        bool GivesBack() const;

        TTap m_Set;
        long m_lDelay = kNearest; // frames
        CDelayFade m_Fade;
        CBiquadChain m_aFilters[2];                    // by EBranch
        bool m_bBandStop = false, m_bParallel = false; // m_bBandStop: as set; m_bParallel: as it runs
        CGlide m_Open;                                 // closes while m_bParallel changes
        CPitchShift m_Pitch;
        CGlide m_Shifted;                       // share of the shifted sound
        CGlide m_aaBack[8][2];                  // gains by which each channel feeds itself and the other side
        bool m_bRuns = false, m_bFeeds = false; // set by ChooseTaps
    };

    bool IsLfe(long lChannel) const { return !m_vAngles.empty() && m_vAngles[lChannel] > 360.0f; }
    bool FeedsBack(long lTap) const;
    void PlaceAtSpeaker(long lInput, long lChannel, bool bFlip);
    float Pan(const TTap& set, long lChannel) const;
    void SetDelay(long lTap);
    static void SetFilters(TFiltered& tap);
    void SetPlace(long lTap);
    void SetFeedback(long lTap);
    float* Buffer(long lTap, long lChannel) { return m_Buffers.data() + (lTap * m_lNumInputs + lChannel) * kPiece; }
    void RunLoop(const TProcessInfo& info);
    void RunTap(long lTap, long lFrom, long lFrames);
    void ChooseTaps();
    void Filter(TFiltered& tap, float* const* ppInOut, long lFrames);
    void Shift(TFiltered& tap, float* const* ppInOut, long lFrames);

    std::vector<std::unique_ptr<TFiltered>> m_vTaps;
    std::vector<long> m_vRunning; // the taps that are needed
    TLevels m_Levels;
    std::vector<float> m_vAngles; // of the outputs
    std::vector<long> m_vMirror;  // the channel on the other side
    std::vector<CDelayLine> m_vLines;
    CAlignedBuffer<float> m_Buffers, m_Scratch;
    CProcData m_TapData, m_MixData;
    CMixer m_Mixer;                              // the taps' channels, then the dry ones
    std::vector<float*> m_vpWired;               // the host's buffers that m_Mixer has
    std::unique_ptr<CSurroundGain> m_pDirection; // for a surround input
    long m_lWrite = 0;
    bool m_bFresh = true;  // nothing was played since the reset
    bool m_bChoose = true; // m_vRunning may have changed
};
}
