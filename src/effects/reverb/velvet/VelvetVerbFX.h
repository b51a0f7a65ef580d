#pragma once
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "effects/reverb/network/SchroederReverb.h"
#include "effects/reverb/velvet/LowRateVerb.h"
#include "effects/reverb/velvet/MonoMaker.h"
#include "effects/reverb/velvet/PreDelay.h"
#include "effects/reverb/velvet/RoomTypes.h"
#include "framework/BasicFX.h"
#include <memory>

inline namespace vxdsp {

// A reverb with fourteen rooms: some are made by the tank, some by the network. An equaliser, mono lows and more width
// follow; then the dry sound is added.
class CVelvetVerbFX final : public CBasicFX
{
public:
    static constexpr long kEQBands = 6; // low cut, low shelf, two peaks, high shelf, high cut
    static const long kEQTypes[kEQBands];

    enum EQuality : int { kLow, kHigh, kUltra };
    struct TSettings
    {
        float m_fDry = 1.0f, m_fWet = 0.7f; // 0 to 1
        float m_fPreDelay = 8.0f;           // ms
        long m_lRoom = 0;
        TRoomMacros m_Macros;
        float m_fBalance = 0.5f; // 0 early reflections only, 1 late ones only
        bool m_bMonoLows = false;
        float m_fMonoHz = 20.0f;
        bool m_bFreeze = false;
        EQuality m_eQuality = kHigh;
        CSwingSource::TSettings m_Swing;
        CReverbTank::TBand m_aDamping[CReverbTank::kBands];
    };

    // Throws std::invalid_argument for more inputs than outputs, and for more than two outputs
    CVelvetVerbFX(float fFs, long lInputs, long lOutputs);

    void Set(const TSettings& settings);
    CBiquadChain& GetOutputEQ() { return m_OutputEQ; }
    void SetEQOn(bool bOn) { m_EQShare.Set(bOn ? 1.0f : 0.0f); }
    // Frames by which the reverb is delayed. Below 0: it is late by itself, so the dry sound is delayed instead.
    static long WetDelay(float fPreDelay, bool bMonoLows, long lRoom, EQuality eQuality, float fFs);

    void Reset() override;
    void TickleMemory() override
    {
        for (const CReverbLine<float>& line : m_aInputs)
            line.TickleMemory();
        for (const CPreDelay& delay : m_aPreDelays)
            delay.TickleMemory();
        m_Tank.TickleMemory();
        m_LowTank.TickleMemory();
    }
    long OnProcess(TProcessInfo* pInfo) override;

    // The input's spectrum, at about the time when it enters the reverb; any thread
    static constexpr long kSpectrumPoints = 480;
    void SetAnalysing(bool bOn) { m_bAnalyses = bOn; }
    bool HasNewSpectrum() const { return m_bNewSpectrum; }
    float const* TakeSpectrum(float const* pHz); // dB at these frequencies, or null

private:
    static constexpr long kMaxFrames = CVelvetVerb::kMaxFrames;
    struct TDelays // frames
    {
        long m_lWet = 0, m_lDry = 0, m_lAnalyzer = 0;
        bool operator==(const TDelays&) const = default;
    };
    void SetNetwork(const TSettings& s, const TRoomType& room, const TRoomSound& sound);
    void SetTank(const TSettings& s, const TRoomType& room, const TRoomSound& sound);
    void ReadInputs(long TDelays::*pDelay, const TPlanShare<float>& share, float* const (&apOut)[2], long lFrames);
    void RunTank(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames);
    void RunRooms(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames);
    void Analyse(const TPlanShare<float>& share, long lFrames);
    void RunPiece(TProcessInfo* pInfo, long lFrom, long lFrames);

    CProcData m_ProcData;
    CReverbLine<float> m_aInputs[2]; // for the dry sound and the analyser
    CPreDelay m_aPreDelays[2];
    CGlide m_Open;  // 0 while frozen: the input of that time never enters the tank
    CGlide m_Joins; // level of the pre-delay's output
    size_t m_uNow = 0;
    TDelays m_NextDelays, m_OldDelays, m_Delays;
    CPlanFade m_DelayFade;
    bool m_bFresh = true;

    CVelvetVerb m_Tank;
    CLowRateVerb m_LowTank; // replaces m_Tank at low quality
    CSchroederReverb m_Network;
    CGlide m_TankShare, m_LowShare;                 // of both tanks in the wet sound; of m_LowTank in theirs
    CGlide m_TankInput, m_LowInput, m_NetworkInput; // fade in the input of an engine that begins to play
    CBiquadChain m_OutputEQ, m_SideEQ;
    std::unique_ptr<CMonoMaker> m_pMonoMaker;
    CGlide m_Dry, m_Wet, m_EQShare;

    CSpectrumAnalyzer m_Analyzer;
    TShared<bool> m_bAnalyses{ false }, m_bNewSpectrum{ false };
    float m_aaWet[2][kMaxFrames], m_aaIn[2][kMaxFrames], m_aaOther[2][kMaxFrames];
};
}
