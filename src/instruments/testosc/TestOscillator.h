#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/filters/FFTFilter.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/ChirpOscillator.h"
#include "effects/mastering/MLSGenerator.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include "platform/Shared.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Signals to measure with, which replace the input
class CTestOscillator final : public CBasicFX
{
public:
    enum EParam : int {
        kWaveform = 1, kAntiAlias, kFrequency, kSweep, kSweepTime, kSweepStart, kSweepEnd, kSweepTrigger, kSweepRepeat,
        kLevel, kLogarithmic, kDim, kDecorrelated
    };
    enum EWaveform : int {
        kSine, kWhiteNoise, kPinkNoise, kSquare, kImpulses, kSaw,
        kPlusInfinity, kMinusInfinity, kNaN, kZero, kDenormal, kOne, // to see what a plug-in makes of them
        kFirstChirp, kFirstMLS = kFirstChirp + 6,                    // 2^11 to 2^16 frames long, the MLS 1 less
        kSmallestSquare = kFirstMLS + 6                              // a square of the smallest normal numbers
    };
    static constexpr int kFirstOrder = 11;

    CTestOscillator(float fFs, long lInputs, long lOutputs, int iMaxFrames, CBasicFXHost* pHost);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void Coefficients(int iParam, float fValue);
    void PlayAt(long lTime, float fHertz); // sets the frequency from the position lTime on

    // Any thread
    float GetSweepFrequency() const { return SecondsSinceProcess() < 0.3 ? m_fSweepFrequency.Get() : 0.0f; } // 0: none
    bool TakeSweepEnd() { return m_bSweepEnded.Take(); } // a single sweep has come to its end
    // The sweep ends in the next block. If it is triggered again now, another one follows.
    bool SweepEndsSoon() const { return m_bEndsSoon; }
    bool HasNewNote() const { return m_fPlayed != 0.0f; }
    float TakeNewNote() { return m_fPlayed.Exchange(0.0f); } // the frequency of the last one; 0: none

private:
    static constexpr long kMaxNotes = 64; // waiting for their time
    struct TNote
    {
        long m_lTime;
        float m_fHertz;
    };

    void SeedNoise();
    void Render(float** ppOut, long lFrames);
    void RenderWave(float* pOut, long lFrames);
    void RenderSweep(float* pOut, long lFrames);
    void RenderNoise(float** ppOut, long lFrames);
    template <class F> void Walk(float* pOut, long lFrames, F&& value);
    float const* ConstantBits() const;
    bool IsNoise() const { return m_iWaveform == kWhiteNoise || m_iWaveform == kPinkNoise; }

    CProcData m_ProcData;
    CBlitOsc m_Blit;
    CChirpOscillator m_Chirp;
    CMLSGenerator m_MLS;
    std::vector<std::unique_ptr<CFFTFilter>> m_vPink; // of each channel
    std::vector<TRandomSequence> m_vNoise;
    CGlide m_Level;

    int m_iWaveform = kSine;
    bool m_bAntiAlias = true, m_bSweep = false, m_bRunning = false, m_bRepeat = false, m_bLogarithmic = false,
         m_bDim = false, m_bDecorrelated = false;
    float m_fLevel = -12.0f;
    double m_dWeight;                                          // of the frequency's glide
    double m_dPhase = 0.0, m_dStep = 0.0, m_dStepTarget = 0.0; // cycles, and cycles per frame
    bool m_bHeard = false;                                     // a block was rendered: now frequencies glide
    double m_dStart = 0.0, m_dEnd = 0.0;                       // the sweep's steps
    long m_lSweepFrames = 1, m_lFadeFrames = 0, m_lSwept = 0;
    TNote m_aNotes[kMaxNotes];
    long m_lNotes = 0, m_lLeftOver = 0; // the latter: notes that the last block didn't reach
    long m_lExpectedPosition = 0;       // where the next block begins, unless the host jumps
    TShared<float> m_fSweepFrequency{ 0.0f };
    TShared<bool> m_bSweepEnded{ false }, m_bEndsSoon{ false };
    bool m_bAgain = false; // another single sweep follows the one that ends
    TShared<float> m_fPlayed{ 0.0f };
};
}
