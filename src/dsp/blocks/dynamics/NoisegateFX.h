#pragma once
#include "dsp/glide/DelayFade.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/FilterGlide.h"
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

struct TGateSettings
{
    // dB; the gate opens at the threshold and closes at the sum of both
    float m_fThreshold = -12.0f, m_fHysteresis = 0.0f;
    float m_fReduction = 0.0f; // dB
    float m_fAttackMs = 1.0f, m_fHoldMs = 1.0f, m_fReleaseMs = 1.0f;
    float m_fHighCut = 20000.0f, m_fLowCut = 20.0f; // Hz, of the key's filter; these values switch a band-pass off
    float m_fLookAheadMs = 0.0f;
    float m_fKeyListen = 0.0f; // above 0: the output is the filtered key
    int m_iFilterMode = 0;     // 0 band-pass, 1 band-reject
};

// Opens and closes a gain by the level of a key, which is the signal itself or a side chain. The key passes a filter
// and a peak follower; opening and closing have thresholds of their own, a hold time, a straight attack and a release.
// A reduction below 0 dB works while the gate is closed, one above while it is open (ducking).
class CNoisegateFX : public CBasicFX
{
public:
    // bKeyMix: the key is added to the output
    CNoisegateFX(float fFs, long lKeys, long lChannels, long lMaxFrames, bool bKeyMix);

    void Reset() override; // closed
    long OnProcess(TProcessInfo* pInfo) override;
    long RegionGate() const { return 2 * m_lLookAhead; } // frames that the output goes on after the input

    virtual void Coefficients(const TGateSettings& settings);
    void SetThreshold(float fThreshold, float fHysteresis);
    void SetReduction(float fDB);
    void SetAttack(float fMilliseconds);
    void SetHoldTime(float fMilliseconds);
    void SetReleaseTime(float fMilliseconds);
    void SetLookahead(float fMilliseconds);
    static long LookaheadFrames(float fMilliseconds, float fFs) { return long(fMilliseconds * 0.001f * fFs); }
    void SetKeylisten(float fAmount) { m_bKeyListen = fAmount > 0.0f; }
    void SetKeyFilter(float fHighCut, float fLowCut, int iMode); // band-pass: 20 and 20000 Hz switch their edge off
    void DoDirectMix(bool bOn) { m_bDirectMix = bOn; } // with bKeyMix: the output is input and key, without a gate
    float GetEnv() const { return m_fGain; }
    long GetEnvState() const { return m_bOpen; }
    float GetThreshold() const { return m_fOpenAbove; } // linear

protected:
    // Turns the filtered key in place into the level that the thresholds are compared with
    virtual void PeakTracking(float* pKey, long lFrames);

private:
    void MoveKeyFilter(long lFrames);
    void CalcEnvelope(float** ppKeys, long lKeys, long lFrames);
    void RunGate(long lFrames);

    long m_lChannels, m_lKeys;
    CProcData m_ProcData;
    // Band-pass: high-pass and low-pass; band-reject: a low-pass for what lies below the band
    CBiquadChain m_KeyFilter;
    CBiquadChain m_KeyBranch;         // band-reject: a high-pass for what lies above the band
    CFilterGlide m_LowCut, m_HighCut; // frequencies of both key filters
    CAlignedBuffer<float> m_Envelope, m_Branch;
    struct TStream
    {
        CHistoryBuffer m_History;
        CAlignedBuffer<float> m_Faded;
    };
    std::vector<TStream> m_vStreams; // the signals, then the keys if they are added to the output
    CDelayFade m_Delay;

    TShared<float> m_fOpenAbove{ 1.0f }, m_fCloseBelow{ 1.0f }, m_fRelease{ 1.0f }, m_fClosedGain{ 1.0f },
        m_fOpenGain{ 1.0f };
    TShared<long> m_lHold{ 0 }, m_lAttack{ 1 }, m_lLookAhead{ 0 };
    TShared<bool> m_bKeyListen{ false }, m_bDirectMix{ false }, m_bReject{ false };
    // Carried from block to block
    float m_fPeak = 0.0f, m_fStep = 0.0f, m_fOpenBefore = 1.0f, m_fClosedBefore = 1.0f;
    // Key listen: the last sample; the sample that a new filter mode fades in from, and how far it is
    float m_fHeardKey = 0.0f, m_fHeardRest = 0.0f, m_fHeardShare = 1.0f;
    bool m_bHeardReject = false, m_bFilterRejects = false;
    TShared<float> m_fGain{ 0.0f };
    TShared<bool> m_bOpen{ false };
    long m_lHoldLeft = 0, m_lAttackLeft = 0, m_lClosedGlide = 0;
};
}
