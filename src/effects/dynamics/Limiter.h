#pragma once
#include "dsp/Units.h"
#include "dsp/glide/DelayFade.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/SoftGlide.h"
#include "dsp/blocks/dynamics/TruePeak.h"
#include "effects/dynamics/HSXLimiter.h"
#include "framework/Gen.h"
#include "framework/ProcessInfo.h"
#include "platform/Shared.h"
#include <algorithm>
#include <vector>

inline namespace vxdsp {

// Peak limiter with look-ahead and one gain for all channels. "Precision" searches the whole look-ahead for peaks and
// lowers its gain on a straight line in dB, which arrives when the peak plays; it can find peaks between the samples
// (true peaks), too. "Legacy" follows an envelope.
class CLimiter : public CGen
{
public:
    enum eCoeffIndex : int {
        eCoeffInputGain, eCoeffLookahead, eCoeffSoftKnee, eCoeffRelease, eCoeffReleaseAux, eCoeffOutputCeiling,
        eCoeffTruePeak, eCoeffMode
    };

    // Throws std::logic_error for a block size of 0 or above 8192
    CLimiter(CProcData& procData, int iChannels, bool bAllowTruePeak);

    // In the order of eCoeffIndex: dB, ms, 0 or 1, ms, ms (without effect), dB, above 0: on, 0 Legacy or 1 Precision.
    // Values out of range are clamped, and the answer is kOutOfRange.
    long Coefficients(eCoeffIndex eIndex, float fValue);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_vChannels[lChannel].m_pIn = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_vChannels[lChannel].m_pOut = Out(pBuffer); }
    void Reset() override;
    void Process() override;
    void MobixProcess(TProcessInfo* pInfo); // instead of Process, in the mobile host: a simpler limiter

    // Frames from input to output, at present and with other parameters. DelayWith may be called on any thread.
    long GetDelay() const { return m_lDelay; }
    long DelayWith(float fLookaheadMs, bool bTruePeak, long lMode) const;
    long GetMobixDelay() const { return m_vChannels.size() == 2 ? m_Stereo.GetDelay() : long(m_lDelay); }
    long RegionGate() const { return m_lRegionGate; } // frames that the release needs
    // The highest level behind the input gain since the last call
    float GetInputLevel_dB(int iChannel) { return FastLinToDB(m_vChannels[iChannel].m_fPeak.Exchange(0.0f)); }
    float GetBlockMinGain() const { return m_fBlockMinGain; }
    float GetHeldMinGain() const { return m_fHeldMinGain; }       // since Reset, only of "Precision"
    float GetReductionFloor() const { return m_fReductionFloor; } // dB; smaller reductions are rounding

private:
    struct TChannel
    {
        float *m_pIn = m_pNullBuf, *m_pOut = nullptr;
        CHistoryBuffer m_History; // after the input gain
        float* m_pNew = nullptr;  // the present block in m_History
        TShared<float> m_fPeak{ 0.0f };
    };

    long LookAheadFrames(float fMs) const { return long(std::clamp(fMs, 0.0f, 10.0f) * m_pProcData.m_fFs / 1000.0f); }
    long DelayFor(long lLookAhead, bool bTruePeak) const;
    void UpdateDelay() { m_lDelay = DelayFor(m_lLookAhead, UsesTruePeak()); }
    bool UsesTruePeak() const { return m_bTruePeakCapable && m_bTruePeak && m_lMode >= 1; }
    void TakeInputs(long lFrames);
    void AlignPeaks(bool bTruePeak);
    bool FindTargets(long lFrames, bool bTruePeak, long lAttack);
    void FollowTargets(long lFrames, long lAttack);
    void FollowEnvelope(const float* pPeaks, long lFrames, bool bSoftKnee);
    void WriteOutputs(long lFrames, float fMargin, bool bReduces);

    std::vector<TChannel> m_vChannels;
    const long m_lMaxDelay;
    const bool m_bTruePeakCapable;
    const CTruePeak m_TruePeak;
    const float m_fGlide, m_fEnvelopeRelease; // weights per sample, for 20 and 160 ms

    TShared<float> m_fInputGain{ 1.0f }, m_fCeiling{ 1.0f }, m_fAttack{ 1.0f }, m_fRelease{ 1.0f },
        m_fReductionFloor{ 0.0f };
    TShared<long> m_lLookAhead{ 0 }, m_lDelay{ 1 }, m_lRegionGate{ 0 }, m_lMode{ 1 };
    TShared<bool> m_bSoftKnee{ false }, m_bTruePeak{ false };

    CSoftGlide m_InputGlide, m_CeilingGlide;
    CHistoryBuffer m_Peaks; // the highest of all channels
    float* m_pNewPeaks = nullptr;
    bool m_bPeaksAreTrue = false; // true peaks are found later: then m_Peaks is late by CTruePeak::kDelay
    CAlignedBuffer<float> m_Gains, m_Ramp;
    float m_fGain = 1.0f, m_fEnvelope = 0.0f;
    float m_fRatio = 1.0f, m_fStep = 1.0f; // of the present descent: its whole factor, and the factor per sample
    CDelayFade m_Delay;
    TShared<float> m_fBlockMinGain{ 1.0f }, m_fHeldMinGain{ 1.0f };
    CHSXLimiter m_Stereo;
};
}
