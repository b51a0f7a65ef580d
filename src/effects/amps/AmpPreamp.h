#pragma once
#include "effects/amps/ModelEQ.h"
#include "effects/distortion/WaveShaper.h"
#include <span>

inline namespace vxdsp {

// The three parts of a preamp: before the first distortion, between the two, behind both
enum class EAmpPlace { Before, Between, Behind };

enum class EAmpHighPass { FirstOrder, Soft, Steep, Off };

// How a preamp sounds at one setting of its knobs
struct TAmpVoicing
{
    struct TStage
    {
        float m_fGaindB = 0.0f; // into the distortion that follows, or out of the preamp
        EAmpHighPass m_eHighPass = EAmpHighPass::Off;
        float m_fHighPassHz = 20.0f;
        CWaveShaper::eWSType m_eCurve = CWaveShaper::kOff;
        float m_fShape = 0.0f;
    };
    struct TBand
    {
        bool m_bOn = false;
        EAmpPlace m_ePlace = EAmpPlace::Before;
        EBiquadType m_eType = eBQPeak;
        float m_fFreq = 500.0f, m_fQ = 0.69f, m_fGaindB = 0.0f;
    };
    static constexpr int kBands = 9;

    EAmpPlace m_eToneStack = EAmpPlace::Behind;
    TStage m_aStages[3]; // by EAmpPlace; the last one has no curve
    TBand m_aBands[kBands];
    float m_fOutputdB = 0.0f; // behind the power amp, in guitar amplifiers
};

// A value of the voicing that follows the gain knob
struct TAmpFollower
{
    enum ETarget : long { kNothing, kGain1, kGain2, kGain3, kOutput, kBandGain, kBandFreq = kBandGain + 9 };
    long m_lTarget = kNothing; // bands: plus their number from 0
    float m_aValues[4] = {};   // with the knob at 0, 3.3, 6.6 and 10
};
void FollowGain(std::span<const TAmpFollower> followers, float fKnob, TAmpVoicing& voicing);

// How an amplifier's presence knob, from -1 to 1, filters the sound behind the distortions
enum class EAmpPresence : long { None, Bell, Bright, Shelf, Wide };
TChainStage AmpPresence(EAmpPresence ePresence, float fKnob);

// The preamp of the guitar amplifiers and of Bass Amp Jigsaw: a tone stack and two distortions, with equalisers before,
// between and behind them. One thread sets it and plays it; changes glide.
class CAmpPreamp
{
public:
    CAmpPreamp(CProcData& procData, long lChannels); // one or two

    void Set(const TAmpVoicing& voicing, const TChainStage& presence);
    void SetGlideTime(float fMilliseconds); // of the equalisers; a glide lasts at least one block
    CModelEQ& ToneStack() { return m_ToneStack; }
    void Reset();
    void Process(float* const* ppInputs, float* const* ppOutputs); // also in place; frames as in CProcData
    long GetLatency() { return m_aShapers[0].GetLatency() + m_aShapers[1].GetLatency(); }
    void TickleMemory();

private:
    static constexpr int kStages = 2 + TAmpVoicing::kBands; // high pass with the gain, bands, presence

    void Run(CGen& node, float* const*& ppInputs, float* const* ppOutputs);

    const long m_lChannels;
    CModelEQ m_ToneStack;
    CBiquadChain m_aChains[3];
    CWaveShaper m_aShapers[2];
    TChainStage m_aaApplied[3][kStages];
    EAmpPlace m_eToneStack = EAmpPlace::Behind;
};

// Twofold oversampling at sample rates below 80 kHz; the latency is the same for all curves
void PrepareAmpShaper(CWaveShaper& shaper, float fFs);
}
