#pragma once
#include "dsp/glide/DelayFade.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/blocks/dynamics/DynDetect.h"
#include "dsp/blocks/dynamics/DynTarget.h"
#include "effects/dynamics/DynEQGain.h"
#include <algorithm>
#include <vector>

inline namespace vxdsp {

// One band of a dynamic equaliser, mono or stereo. It listens to a filtered copy of the signal or of a key and turns
// the dB above a threshold into the gain of one filter. The audio is delayed by the attack, so that the gain has
// arrived when the peak plays. A new gain is computed for each control block of the context, 16 or 32 frames; a call
// processes one control block or a part of it.
class CDynEQ : public CGen
{
public:
    enum EParam : int {
        kMonitor = 0,       // the output is what the detector hears
        kHeldLevel = 1,     // only read, dB
        kCurrentGain = 10,  // only read, dB
        kDetectorType = 2,  // see CDynDetect
        kDetectorFreq = 3,  // Hz
        kDetectorQ = 4,
        kThreshold = 5,     // dB
        kTargetType = 6,    // see CDynTarget
        kTargetFreq = 7,    // Hz
        kTargetQ = 9,
        kRatio = 11,        // dB of gain for each dB above the threshold
        kRange = 12,        // the largest gain in dB; below 0 it cuts
        kLookahead = 13,    // ms, up to 40
        kRelease = 14       // ms, above 0
    };

    CDynEQ(CProcData& procData, int iChannels, int iGraphPoints = 0);

    // Channels, then keys, set in this order: after a null key the detector still listens to the signal
    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override
    {
        ProcessDetect();
        ProcessTarget();
    }
    void ProcessDetect();
    void ProcessTarget();
    void ReadDelayed(); // instead of ProcessTarget: outputs the delayed signal without the filter

    // On any thread. Numbers that aren't in EParam do nothing.
    void SetParam(int iID, float fValue);
    float GetParam(int iID) const; // threshold, range and what is only read; 0 for all others
    void SetZeroLatency(bool bOn); // on: no delay, and the gain comes after the peak
    long GetDelay() const { return m_lDelay; }
    static long DelayWith(float fFs, float fLookahead, bool bZeroLatency) // the delay with other settings
    {
        return bZeroLatency ? 0 : Frames(fFs, std::min(fLookahead, kMaxLookahead));
    }
    long GetAttack() const { return m_lAttack; } // frames
    long GetRelease() const { return m_lRelease; }

    // Only with graph points: half the response in dB from 20 Hz to 20 kHz, of the detector (0) or the target. With a
    // preview gain other than 0 the target is drawn with that gain.
    float* GetGraphData(int iWhich, int iCount, float fScale, float fPreviewGaindB);
    float* GetFreqTable() { return m_vFreqs.data(); }

private:
    static constexpr float kMaxLookahead = 40.0f; // ms
    static long Frames(float fFs, float fMilliseconds) { return std::max(long(fFs * fMilliseconds * 0.001f), 1L); }
    static constexpr float kSilence = -1000.0f; // dB
    struct TPeak
    {
        float m_fLevel; // dB
        int64_t m_llUntil;
    };

    void FollowPeak(float fLevel, int64_t llUntil);
    void UpdateDelay();

    const int m_iChannels;
    std::vector<float> m_vFreqs, m_vaCurves[2];
    std::vector<double> m_vSineTable;
    CDynDetect m_Detector;
    CDynTarget m_Target;
    float *m_apIn[2] = { m_pNullBuf, m_pNullBuf }, *m_apOut[2];
    CHistoryBuffer m_aHistory[2];
    CDelayFade m_Delay;

    TShared<float> m_fThreshold{ -6.0f }, m_fRatio{ 1.0f }, m_fRange{ 0.0f }, m_fGain{ 0.0f };
    TShared<long> m_lAttack{ 1 }, m_lRelease{ 1 }, m_lDelay{ 0 }, m_lLookahead{ 0 }; // frames
    TShared<bool> m_bMonitor{ false }, m_bZeroLatency{ false };

    // The level above the threshold, held for the attack and then followed on straight lines
    std::vector<TPeak> m_vPeaks; // a ring: each is lower than the one before
    size_t m_uFirst = 0, m_uPeaks = 0;
    int64_t m_llNow = 0;
    long m_lInStep = 0;                       // frames of the present step that are done
    float m_fStepLevel = kSilence;            // peak of the present step so far
    float m_fEnvelope = 0.0f, m_fHeld = 0.0f; // dB
    int m_iFalling = -1;                      // -1: idle
    TDynEQGain m_Curve;
    // Gain in dB from before the last change of settings; its share, which fades
    float m_fOldGain = 0.0f, m_fOldShare = 0.0f;
    const float m_fGlide;
};
}
