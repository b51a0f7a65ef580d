#pragma once
#include "framework/BasicFX.h"
#include "framework/Source.h"
#include <memory>

inline namespace vxdsp {

// The pitch analysis of the pitch shifter. An interface, because the analysers belong to a layer above this folder.
class IPitchAnalyser
{
public:
    virtual ~IPitchAnalyser() = default;
    // Input 0: the sound. Output 1: cycles per sample, one a control block; without a pitch the last guess, 0 if none.
    virtual ICGen& Node() = 0;
    virtual long Latency() = 0; // frames
    virtual void TickleMemory() = 0;

    virtual void SetGlide(float fMilliseconds) = 0;
    virtual void SetQuantizeStrength(float fShare) = 0;
    virtual void CreateQuantizeTable(float fReferenceHz, float* pCents) = 0;
    virtual void SetQuantizeNote(long lPitchClass, bool bOn) = 0;
    virtual void SetMaxFrequency(float fHz) = 0;
    virtual void SetOverlap(int iOverlap) = 0;
};

// Makes the library's autocorrelation analyser
std::unique_ptr<IPitchAnalyser> NewPitchAnalyser(CProcData& procData);

// Shifts the pitch of one or two channels. Two taps move through a delay line at the shifted rate; the one that has
// drifted half a window hands over to the other, one window away. A window is a period of the input, so nothing beats.
class CPS : public CBasicFX
{
public:
    enum ECoefficient : long {
        kGlideMs = 2, kQuantizeStrength, kReferenceHz, kFirstNote, // the first of twelve notes, on or off
        kCrossFade = 21,                                           // % of the window
        kLongestWindow,                                            // ms above 25
        kHighestHz, kOverlap = 25
    };

    CPS(long lMaxFrames, float fFs, long lInputs, long lOutputs,
        std::unique_ptr<IPitchAnalyser> (*pNewAnalyser)(CProcData&) = NewPitchAnalyser);

    void TickleMemory() override;
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override;
    void Core(float* pInL, float* pInR, float* pOutL, float* pOutR, long lFrames) override;
    virtual void SetPitchRatio(double dRatio); // glides there

    void SetTime(float fMilliseconds) { m_fTime = fMilliseconds; } // duration of the ratio's glide
    void SetMix(float fWet) { m_fWet = fWet; }                     // 0 to 1
    void SetInvert(bool bInvert) { m_bInvert = bInvert; }          // shifts the second channel the opposite way
    void SetDryBuffers(float** ppDry) { m_ppDry = ppDry; }         // one per channel; null: the inputs
    void Coefficients(long lIndex, float fValue);
    long RegionGate() const { return 0; }
    long Latency() const { return m_pAnalyser ? m_pAnalyser->Latency() : 0; }

protected:
    void SetMaxWindow(float fFrames);                  // also the delay of a sound that is not shifted
    void SetLead(float fFrames) { m_fLead = fFrames; } // makes the delay shorter, which leaves less room for windows

private:
    struct TTaps
    {
        float aOffset[2] = {};            // from the place that was written a maximum window ago
        float fFade = 0.0f, fStep = 0.0f; // fFade 0: the first tap is heard, 1: the second
        long lWrite = 0;
        int iActive = 0;
    };

    static constexpr float kControlTime = 0.0004f; // seconds, about

    void Analyse(const float* pIn, long lFrames);
    template <int N> void Shift(TTaps& taps, long lFirst, float* const* ppIn, float* const* ppOut, long lFrames);

    CProcData m_ControlData, m_SampleData;
    std::unique_ptr<IPitchAnalyser> m_pAnalyser;
    CSource m_Ratio, m_Mix;
    long m_lLength; // length of a delay line, a power of two
    CAlignedBuffer<float> m_aLines[2], m_Sum, m_Mixes;
    CAlignedBuffer<float> m_Heard;                  // m_lHeard frames that wait for their control block to be full
    CAlignedBuffer<float> m_Pitches, m_Ratios;      // one per control block, after the last one of the call before
    long m_lHeard = 0, m_lBlocks = 0, m_lFirst = 0; // m_lFirst: frames until the first new value counts
    bool m_bFresh = true;
    TTaps m_aTaps[2];
    float** m_ppDry = nullptr;
    TShared<float> m_fRatio{ 1.0f }, m_fTime{ 200.0f }, m_fWet{ 1.0f };
    TShared<float> m_fMaxWindow{ 0.0f }, m_fLead{ 0.0f }, m_fFadeFactor{ 1.0f };
    TShared<bool> m_bInvert{ false };
    bool m_bInverts = false; // in the last block
    float m_fTimeNow = 200.0f;
};
}
